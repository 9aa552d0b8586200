// Paints a drawing, shape by shape. One thread a picture.
#include "render.h"

#include <algorithm>
#include <cstring>

#include "stroke.h"

// Goes through the shapes in their order, so later ones cover earlier ones, and paints the fill of
// each before its stroke. The outliner turns the paths into edges, which gather in the rasterizer
// until a fill uses them up with a brush made from the paint. Colours stay multiplied by their
// alpha until the last step, which is therefore skipped only on failure.
constexpr uint64_t kStopWork = 20;

static void SetColor(uint8_t *to, Color color, float opacity) {
  // Opacity counts in 256ths, so 1 leaves the alpha as it is, and 0.5 turns 255 into 127.
  uint32_t alpha = (color >> 24) * uint32_t(std::clamp(opacity, 0.0f, 1.0f) * 256) >> 8;
  const uint8_t bytes[] = {uint8_t(color), uint8_t(color >> 8), uint8_t(color >> 16), uint8_t(alpha)};
  memcpy(to, bytes, 4);
}

// Needs at least one stop. Entries before the first stop and from the last one on take that stop's
// colour; those between are mixed.
static void FillGradient(IMG_SVGBrush &brush, const IMG_SVGStop *stops, uint32_t count, float opacity) {
  auto entry_of = [&](uint32_t stop) { return int(fmaxf(0, fminf(stops[stop].offset, 1)) * 255); };
  int next = 0;
  for (; next < entry_of(0); ++next) SetColor(brush.colors[next], stops[0].color, opacity);
  for (uint32_t stop = 0; stop + 1 < count; ++stop) {
    uint8_t from[4], to[4];
    SetColor(from, stops[stop].color, opacity);
    SetColor(to, stops[stop + 1].color, opacity);
    int start = entry_of(stop), steps = entry_of(stop + 1) - start;
    // Stops at the same place, or going backwards, give no steps, which also avoids dividing by 0.
    for (int i = 0; i < steps; ++i) {
      int part = int(float(i) / float(steps) * 256);
      for (int byte = 0; byte < 4; ++byte)
        brush.colors[start + i][byte] = uint8_t((from[byte] * (256 - part) + to[byte] * part) >> 8);
    }
  }
  for (next = entry_of(count - 1); next < 256; ++next) SetColor(brush.colors[next], stops[count - 1].color, opacity);
}

static void IMG_SVGInitPaint(IMG_SVGBrush &brush, const IMG_SVGImage &image, const IMG_SVGPaint &paint, float opacity) {
  brush.type = paint.type == PaintType::kColor    ? IMG_SVGBrush::kPlain
               : paint.type == PaintType::kLinear ? IMG_SVGBrush::kAlongY
                                                  : IMG_SVGBrush::kFromMiddle;
  brush.transform = paint.transform;
  if (paint.type == PaintType::kColor)
    SetColor(brush.colors[0], paint.color, opacity);
  else
    FillGradient(brush, image.stops.Data() + paint.first_stop, paint.stop_count,
                 opacity * float(paint.color >> 24) / 255);
}

bool IMG_SVGRasterize(IMG_SVGImage &image, uint8_t *pixels, int width, int height) {
  IMG_SVGRasterizer rasterizer(image.work);
  IMG_SVGOutliner outliner(rasterizer);
  if (!rasterizer.Start(pixels, width, height)) return false;
  for (const IMG_SVGShape &shape : image.shapes) {
    if (!shape.visible) continue;
    for (bool stroke : {false, true}) {
      const IMG_SVGPaint &paint = stroke ? shape.stroke : shape.fill;
      if (paint.type == PaintType::kNone || (stroke && !(shape.stroke_width > 0.01f))) continue;
      for (uint32_t i = 0; i < shape.path_count; ++i) {
        const IMG_SVGPath &path = image.paths[shape.first_path + i];
        const Point *points = image.points.Data() + path.first_point;
        if (stroke)
          outliner.AddStroke(shape, points, path.point_count, path.closed);
        else
          outliner.AddInside(points, path.point_count);
      }
      // Filling the table costs time for each stop, even if the polygon is tiny.
      image.work.Add(uint64_t(paint.stop_count) * kStopWork);
      IMG_SVGBrush brush;
      IMG_SVGInitPaint(brush, image, paint, shape.opacity);
      // Strokes never use the even-odd rule: where a stroke overlaps itself, it would leave holes.
      if (!rasterizer.Fill(brush, !stroke && shape.even_odd) || outliner.Failed()) return false;
    }
  }
  rasterizer.Finish();
  return true;
}
