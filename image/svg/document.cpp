// Documents: their elements, and how a drawing's view fits into its picture. One thread a document.
#include "document.h"

#include <algorithm>

#include "base/owner.h"
#include "parser.h"

namespace {
// How a view lies in an area of other proportions.
struct Fit {
  // Stretching scales both directions on their own. Meet takes the smaller scale for both, so that
  // the whole view is seen; slice takes the larger, so that the area is covered.
  enum { kStretch, kMeet, kSlice } type = kStretch;
  float x = 0, y = 0;  // 0: at the low end, 1: at the high one

  // Empty text stretches, like "none". What is neither Min nor Mid counts as Max: "xMidYMax slice"
  // gives 0.5, 1 and kSlice.
  explicit Fit(std::string_view text) {
    if (Trim(text).empty() || Has(text, "none")) return;
    x = Has(text, "xMin") ? 0 : Has(text, "xMid") ? 0.5f : 1;
    y = Has(text, "YMin") ? 0 : Has(text, "YMid") ? 0.5f : 1;
    type = Has(text, "slice") ? kSlice : kMeet;
  }

 private:
  static bool Has(std::string_view text, std::string_view word) { return text.find(word) != text.npos; }
};

// Meeting an area of 200 by 200, a view of 100 by 50 could grow by 2 or 4 and gets 2. That leaves
// room for 100 below it, and with y = 0.5 it moves down by 50.
Transform FitView(const Box &view, Point area, Fit fit) {
  // A side without length gets the scale 0 instead of a division by it.
  float sx = view.size.x > 0 ? area.x / view.size.x : 0, sy = view.size.y > 0 ? area.y / view.size.y : 0;
  if (fit.type != Fit::kStretch) sx = sy = fit.type == Fit::kMeet ? std::min(sx, sy) : std::max(sx, sy);
  Point room = {area.x - view.size.x * sx, area.y - view.size.y * sy};
  return {sx, 0, 0, sy, room.x * fit.x - view.origin.x * sx, room.y * fit.y - view.origin.y * sy};
}

Box ParseViewBox(std::string_view text) {
  float numbers[4] = {};
  for (float &number : numbers) {
    std::string_view word = TakeWord(text, " \t\n\v\f\r,%");
    number = IMG_SVGParseNumber(word);
  }
  // A size of 0 stands for an unknown one, which StartDrawing or Place fills in; negative ones
  // join them.
  return {{numbers[0], numbers[1]}, {std::max(numbers[2], 0.0f), std::max(numbers[3], 0.0f)}};
}

struct Document : IMG_SVGParser {
  std::string_view fit;  // of the drawing as a whole
  Box outer_views[8];    // around drawings inside drawings
  // Those begun and not yet ended, with the outermost.
  int drawings = 0;

  void Parse(std::string_view text);
  void Place(int width, int height);

 private:
  void StartDrawing(std::string_view attributes);
  void EndDrawing();
  void StartElement(std::string_view name, std::string_view attributes);
  void EndElement(std::string_view name);
  void ParseElement(std::string_view tag);
  Bounds AllBounds() const;
};

// The outermost one gives the picture its size. One inside it is a group with a view of its own.
void Document::StartDrawing(std::string_view attributes) {
  bool inner = drawings++ > 0;
  Push();
  IMG_SVGApplyAttributes(*this, Top(), attributes);
  std::string_view width = FindAttribute(attributes, "width"), height = FindAttribute(attributes, "height");
  std::string_view box = FindAttribute(attributes, "viewBox"), how = FindAttribute(attributes, "preserveAspectRatio");
  if (!inner) {
    image->size = {IMG_SVGParseCoordinate(width, Top().font_size, 0, 0),
                   IMG_SVGParseCoordinate(height, Top().font_size, 0, 0)};
    view = ParseViewBox(box);
    // A side that the view box lacks takes the drawing's own. If that is missing too it stays 0,
    // and Place measures the curves.
    for (float Point::*side : {&Point::x, &Point::y})
      if (!(view.size.*side > 0)) view.size.*side = std::max(image->size.*side, 0.0f);
    fit = how;
    return;
  }
  // This drawing is counted already, so the first inner one has drawings == 2 and saves to slot 0,
  // where EndDrawing finds it after counting down to 1. Below eight levels the view is neither
  // saved nor brought back.
  if (drawings - 2 < 8) outer_views[drawings - 2] = view;
  // Place and size are measured by the outer view, so they must be read before view changes.
  Point place = {X(FindAttribute(attributes, "x")), Y(FindAttribute(attributes, "y"))};
  Point size = {width.empty() ? view.size.x : Width(width), height.empty() ? view.size.y : Height(height)};
  Transform inside = {1, 0, 0, 1, place.x, place.y};
  if (!box.empty()) {
    view = ParseViewBox(box);
    inside = Then(FitView(view, size, Fit(how)), inside);
  } else {
    view = {{}, size};
  }
  // The content goes through its own view first, then through what surrounds it. With x="10", a
  // width of 100 and a view box 50 wide, 5 becomes 10, then 20.
  Top().transform = Then(inside, Top().transform);
}

void Document::EndDrawing() {
  // An end without a start must not pop an entry that belongs to something else.
  if (!drawings) return;
  if (--drawings > 0 && drawings - 1 < 8) view = outer_views[drawings - 1];
  Pop();
}

// What these hold is only drawn where others ask for it, which we don't do.
bool IsHidden(std::string_view name) {
  static constexpr std::string_view kNames[] = {"defs", "clipPath", "mask", "symbol", "marker", "pattern"};
  return std::find(std::begin(kNames), std::end(kNames), name) != std::end(kNames);
}

void Document::StartElement(std::string_view name, std::string_view attributes) {
  // Gradients, stops and styles often stand inside defs, so they come before the test for hidden
  // elements, which would drop them.
  if (name == "linearGradient") return IMG_SVGParseGradient(*this, attributes, PaintType::kLinear);
  if (name == "radialGradient") return IMG_SVGParseGradient(*this, attributes, PaintType::kRadial);
  if (name == "stop") return IMG_SVGParseStop(*this, attributes);
  if (name == "style") in_style = true;
  // A count, not a flag, as these can lie in one another: the end of a mask inside defs must not
  // show the rest of the defs.
  if (IsHidden(name)) ++hidden;
  if (hidden) return;
  if (name == "svg") return StartDrawing(attributes);
  if (name == "g") {
    Push();
    IMG_SVGApplyAttributes(*this, Top(), attributes);
  }
  IMG_SVGParseShape(*this, name, attributes);
}

void Document::EndElement(std::string_view name) {
  if (name == "style") in_style = false;
  // Stays at 0 for an end tag that has no start.
  if (IsHidden(name)) hidden -= hidden > 0;
  if (hidden) return;
  if (name == "svg") EndDrawing();
  if (name == "g") Pop();
}

void Document::ParseElement(std::string_view tag) {
  tag = Trim(tag);
  if (tag.empty()) return;
  bool ends = tag.back() == '/';
  if (ends) tag.remove_suffix(1);
  std::string_view name = TakeUntil(tag, kSpace);
  if (name.substr(0, 1) == "/") return EndElement(name.substr(1));
  StartElement(name, tag);
  // Without this, "<g/>" would leave its entry on the stack, and "<defs/>" would hide all that
  // follows.
  if (ends) EndElement(name);
}

// Takes what lies before the end mark off the text, and the mark.
std::string_view TakeSection(std::string_view &text, size_t start, std::string_view mark) {
  // Without the mark, the section is all the rest, and the text becomes empty.
  size_t end = std::min(text.find(mark, start), text.size());
  std::string_view section = text.substr(start, end - start);
  text.remove_prefix(std::min(end + mark.size(), text.size()));
  return section;
}

void Document::Parse(std::string_view text) {
  while (!text.empty()) {
    std::string_view content = TakeUntil(text, "<");
    if (text.substr(0, 8) == "![CDATA[") content = TakeSection(text, 8, "]]>");
    if (in_style) IMG_SVGParseStylesheet(*this, content);
    if (text.substr(0, 3) == "!--") {
      // Comments may hold whole tags, so the next ">" needn't be their end.
      TakeSection(text, 3, "-->");
      continue;
    }
    std::string_view tag = TakeUntil(text, ">");
    if (!tag.empty() && tag[0] != '!' && tag[0] != '?') ParseElement(tag);
  }
}

// Neighbouring curves share a point: a path of 7 points has two, from 0 and from 3. Without curves
// the bounds stay empty, and their size is 0.
Bounds Document::AllBounds() const {
  Bounds all;
  for (const IMG_SVGPath &path : image->paths)
    for (uint32_t i = 0; i + 3 < path.point_count; i += 3)
      IMG_SVGCurveBounds(all, image->points.Data() + path.first_point + i);
  return all;
}

// Needs a size above 0 both ways. To fit 100 by 100, a drawing of 200 by 100 gets the smaller of
// 0.5 and 1, and becomes 100 by 50.
float ScaleFor(Point size, int width, int height) {
  float x = float(width) / size.x, y = float(height) / size.y;
  if (width > 0 && height > 0) return std::min(x, y);
  return width > 0 ? x : height > 0 ? y : 1;
}

// Moves and scales everything to where it lies in the picture.
void Document::Place(int width, int height) {
  Point &size = image->size;
  // Going through all curves is only needed when the view lacks a side.
  Bounds bounds = view.size.x > 0 && view.size.y > 0 ? Bounds() : AllBounds();
  auto complete = [](float *origin, float *length, float wanted, float low, float extent) {
    if (*length > 0) return;
    if (wanted > 0) {
      *length = wanted;
    } else {
      *origin = low;
      *length = extent;
    }
  };
  complete(&view.origin.x, &view.size.x, size.x, bounds.low.x, bounds.Size().x);
  complete(&view.origin.y, &view.size.y, size.y, bounds.low.y, bounds.Size().y);
  if (!(size.x > 0)) size.x = view.size.x;
  if (!(size.y > 0)) size.y = view.size.y;
  // With a side still at 0 there is nothing to show, and IMG_SVGParse tells so by the size.
  if (!(size.x > 0 && size.y > 0)) return;
  size = size * ScaleFor(size, width, height);

  Transform place = FitView(view, size, Fit(fit));
  // Widths and dashes have one scale for both directions, so a stretch by 2 and 4 makes them 3
  // times as large.
  float scale = (place.a + place.d) / 2;
  for (Point &p : image->points) p = Map(place, p);
  for (IMG_SVGShape &shape : image->shapes) {
    // Until here a paint's transform leads from the gradient to the drawing. The painter goes the
    // other way, from pixels to the gradient, so the way to the picture is added before it is
    // inverted.
    for (IMG_SVGPaint *paint : {&shape.fill, &shape.stroke})
      paint->transform = IMG_SVGInvertTransform(Then(paint->transform, place));
    shape.stroke_width *= scale;
    shape.dash_offset *= scale;
    for (float &dash : shape.dashes) dash *= scale;
  }
}

// The document was built in memory from VYR_AllocateMemory, so delete would not fit it.
void DeleteDocument(Document *document) {
  document->~Document();
  VYR_FreeMemory(document);
}
}  // namespace

bool IMG_SVGParse(std::string_view text, int width, int height, IMG_SVGImage *image) {
  void *memory = VYR_AllocateMemory(sizeof(Document));
  if (!memory) return false;
  Owner<Document, DeleteDocument> document(new (memory) Document());
  document->image = image;
  document->Parse(text);
  // Lists and work remember their failures, so reading goes on without a test at each step and
  // this one covers them all.
  bool failed = image->Failed() || document->points.Failed() || document->rules.Failed() || image->work.TooMuch();
  // Shapes may name gradients that come later in the text, so this waits for its end. It must also
  // precede Place, which inverts the paints' transforms.
  if (failed || !IMG_SVGResolveGradients(*document)) return false;
  document->Place(width, height);
  return image->size.x > 0 && image->size.y > 0;
}
