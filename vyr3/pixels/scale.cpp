// Scaled blits. Only what will be seen is scaled, piece by piece, so that zooming costs no more than the visible part.
// The source's thread.
#include <algorithm>

#include "base/numbers.h"
#include "pixels/stretch_p.h"
#include "pixels/yuv/planes.h"

// The settings that need more than a copy.
constexpr uint32_t kComplexFlags = kModulateFlags | kBlendFlags | VYR_BLITFLAG_COLORKEY;
// A piece of a picture on its way stays in the cache.
constexpr int kPieceBytes = 256 * 1024;

// One scaled blit: an area of a surface, and the samples of it that will be seen.
struct ScaledArea {
  const SurfaceRecord *source;
  int x, y;
  // Both axes count from x and y, so whoever moves the one must adapt the other, as ConvertNeeded
  // does.
  StretchAxis columns, rows;
  bool linear;
};

// What the blit of a scaled piece has to do.
struct CopySettings {
  uint32_t flags, colorkey;
  uint8_t r, g, b, a;
};
// Flags outside kept are dropped, but the key and the colour values always come along; without
// their flags they have no effect.
static CopySettings SettingsOf(const SurfaceRecord *surface, uint32_t kept) {
  const VYR_BlitInfo &info = surface->map.info;
  return {info.flags & kept, info.colorkey, info.r, info.g, info.b, info.a};
}
static void GiveSettings(SurfaceRecord *surface, const CopySettings &settings) {
  VYR_BlitInfo &info = surface->map.info;
  info.flags = settings.flags, info.colorkey = settings.colorkey;
  info.r = settings.r, info.g = settings.g, info.b = settings.b, info.a = settings.a;
}

// Writes the scaled pixels right into the destination, with no blit in between. Callers must have
// made sure that both have the same kind of pixels and that no key, modulation or blending is left
// to apply.
static bool StretchStraight(const ScaledArea &area, VYR_Surface *destination, const VYR_Rect &visible) {
  SurfaceLock lock(destination);
  StretchPixels(area.source, area.x, area.y, area.columns, area.rows, Inside(destination), visible.x, visible.y,
                area.linear);
  return true;
}

// Scales into a small surface and blits that, until all rows are done.
static bool DrawInPieces(const ScaledArea &area, const CopySettings &settings, VYR_Surface *destination,
                         const VYR_Rect &visible) {
  const SurfaceRecord *source = area.source;
  VYR_PixelFormat format = BitsOf(source->format) < 8 ? VYR_PIXELFORMAT_INDEX8 : source->format;
  // At 1920 pixels of 4 bytes a row takes 7680 bytes, so a piece has 262144 / 7680 = 34 rows. Rows
  // larger than the limit give 0, which is raised to 1. DrawScaled has ruled out a width of 0.
  int height = std::clamp(kPieceBytes / (visible.w * BytesOf(format)), 1, visible.h);
  OwnedSurface piece(CreateSurface(visible.w, height, format, false));
  if (!piece || (source->palette && !VYR_SetSurfacePalette(piece.Get(), source->palette))) return false;
  SurfaceRecord *record = Inside(piece.Get());
  record->colorspace = source->colorspace;
  record->props = source->props;  // borrowed: brightness and tone mapping
  GiveSettings(record, settings);

  bool drawn = true;
  for (int y = 0; drawn && y < visible.h; y += height) {
    int rows = std::min(height, visible.h - y);
    // The same piece is filled from its top each time, while PartOfAxis moves on through the
    // source rows. The last round may be shorter: 100 rows in pieces of 34 make 34, 34 and 32.
    StretchPixels(source, area.x, area.y, area.columns, PartOfAxis(area.rows, y, rows), record, 0, 0, area.linear);
    VYR_Rect from = {0, 0, visible.w, rows}, to = {visible.x, visible.y + y, visible.w, rows};
    // The blit applies the settings given to the piece. When it fails the loop ends, and what was
    // drawn before stays.
    drawn = VYR_BlitSurfaceUnchecked(piece.Get(), &from, destination, &to);
  }
  // The properties still belong to the source, so the piece must let go of them before it is
  // destroyed. Nothing between borrowing and here may return early.
  if (record->props == source->props) record->props = 0;
  return drawn;
}

// ---- Linear filtering

// The part of the source that is needed, in another format.
static VYR_Surface *ConvertNeeded(ScaledArea *area, VYR_PixelFormat format) {
  VYR_Rect needed;
  // TrimAxis also changes the axis, so the sizes below are right only after both calls.
  needed.x = area->x + TrimAxis(&area->columns, area->linear);
  needed.y = area->y + TrimAxis(&area->rows, area->linear);
  needed.w = area->columns.size, needed.h = area->rows.size;
  SurfaceView view(area->source);
  const VYR_BlitInfo &info = area->source->map.info;
  // Only the key takes part in the conversion, where it turns into transparency. Modulation and
  // blending wait for the final blit; otherwise they would be applied twice.
  view.map.info.flags = info.flags & VYR_BLITFLAG_COLORKEY;
  view.map.info.colorkey = info.colorkey;
  VYR_Surface *converted = VYR_ConvertSurfaceToFormat(&view, &needed, format);
  if (!converted) return nullptr;
  // From now on area points into the converted picture and counts from its corner. The caller has
  // to keep that picture until the drawing is done.
  area->source = Inside(converted);
  area->x = area->y = 0;
  return converted;
}

// Makes keyed pixels, which are transparent now, harmless to their neighbours: else the key's colour would shine
// through at all edges.
static bool PrepareKeyed(VYR_Surface *picture, CopySettings *settings) {
  uint32_t mode = settings->flags & kBlendFlags;
  if (mode == VYR_BLITFLAG_MOD || mode == VYR_BLITFLAG_MUL) {
    // The colour that changes nothing beneath it in each of the two modes. The top byte is the
    // alpha, since keyed sources always arrive here as ARGB8888.
    uint32_t neutral = mode == VYR_BLITFLAG_MOD ? 0x00FFFFFF : 0;
    for (int y = 0; y < picture->h; y++) {
      auto *row = reinterpret_cast<uint32_t *>(RowOf(picture, y));
      for (int x = 0; x < picture->w; x++)
        if (!(row[x] >> 24)) row[x] = neutral;
    }
    return true;
  }
  if (!(mode & (VYR_BLITFLAG_BLEND_PREMULTIPLIED | VYR_BLITFLAG_ADD_PREMULTIPLIED))) {
    // Has to come before the three lines below, or the colours would be darkened by an alpha that
    // doesn't count.
    if (!mode) settings->a = 255;  // without blending there is no fading either
    // With colours multiplied by alpha in advance, fading must dim the colours as well: red 200 at
    // alpha 128 becomes 200 * 128 / 255 = 100.
    settings->r = uint8_t(settings->r * settings->a / 255);
    settings->g = uint8_t(settings->g * settings->a / 255);
    settings->b = uint8_t(settings->b * settings->a / 255);
    // No blending becomes blending too: the keyed pixels are transparent now, and a plain copy
    // would draw them.
    mode = mode == VYR_BLITFLAG_ADD ? VYR_BLITFLAG_ADD_PREMULTIPLIED : VYR_BLITFLAG_BLEND_PREMULTIPLIED;
  }
  settings->flags = mode;
  // The flags were just replaced by the mode alone, so modulation is asked for again, and only
  // where a value differs from 255.
  if (settings->a != 255) settings->flags |= VYR_BLITFLAG_MODULATE_ALPHA;
  // The three values joined by & give 255 only if each of them is 255.
  if ((settings->r & settings->g & settings->b) != 255) settings->flags |= VYR_BLITFLAG_MODULATE_COLOR;
  return VYR_PremultiplySurfaceAlpha(picture, false);
}

// Takes area by value because ConvertNeeded redirects it. A source that can't be filtered as it
// is, or has a key, is converted first; then the pixels go straight to the destination if nothing
// else is to be done, and otherwise through pieces.
static bool DrawLinear(ScaledArea area, VYR_Surface *destination, const VYR_Rect &visible) {
  const SurfaceRecord *source = area.source;
  CopySettings settings = SettingsOf(source, kModulateFlags | kBlendFlags);
  bool keyed = source->map.info.flags & VYR_BLITFLAG_COLORKEY, plain = !settings.flags && !keyed;
  OwnedSurface converted;
  if (keyed || !CanFilter(source->format)) {
    // Converting to the destination's own format spares the second conversion. That isn't possible
    // with a key, which needs ARGB8888, nor when modulation or blending would lose the alpha in a
    // format without one.
    bool fits = CanFilter(destination->format) && !keyed && (plain || HasAlpha(destination->format));
    converted.Reset(ConvertNeeded(&area, fits ? destination->format : VYR_PIXELFORMAT_ARGB8888));
    if (!converted || (keyed && !PrepareKeyed(converted.Get(), &settings))) return false;
  }
  // Compares area.source, not source: after a conversion to the destination's format the pixels
  // can match even if they didn't before.
  if (plain && SamePixels(area.source, Inside(destination))) return StretchStraight(area, destination, visible);
  return DrawInPieces(area, settings, destination, visible);
}

// ---- Nearest pixels

static bool DrawNearest(const ScaledArea &area, VYR_Surface *source, const VYR_Rect &source_rect,
                        VYR_Surface *destination, const VYR_Rect &rect, const VYR_Rect &visible) {
  if (!(area.source->map.info.flags & kComplexFlags) && SamePixels(area.source, Inside(destination)))
    return StretchStraight(area, destination, visible);
  // When nothing is cut off, the blit can scale by itself. A clipped picture goes through pieces
  // instead, so that the visible part keeps the positions it has in the full rectangle.
  if (BitsOf(source->format) >= 8 && visible.w == rect.w && visible.h == rect.h) {
    SetNearestFlag(source, true);
    return VYR_BlitSurfaceUnchecked(source, &source_rect, destination, &rect);
  }
  // The key can stay a key here: nearest scaling leaves pixel values as they are, so the pieces
  // still match it.
  CopySettings settings = SettingsOf(area.source, kComplexFlags);
  if (BitsOf(source->format) >= 8) settings.flags |= VYR_BLITFLAG_NEAREST;  // the same function as above
  return DrawInPieces(area, settings, destination, visible);
}

// ---- Video frames

// Copies one kind of sample into the area of a larger frame. One sample serves across x down pixels.
static void CopySamples(const uint8_t *from, int from_stride, uint8_t *to, int to_stride, int step,
                        const VYR_Rect &area, int across, int down) {
  // With x 3, a width of 4 and one sample for two pixels, the frame has samples 0 and 1 but the
  // area touches 1, 2 and 3. last_x is 3 / 2 = 1, so the third takes sample 1 again.
  int left = area.x / across, right = (area.x + area.w - 1) / across, last_x = (area.w - 1) / across;
  int top = area.y / down, bottom = (area.y + area.h - 1) / down, last_y = (area.h - 1) / down;
  for (int y = top; y <= bottom; y++) {
    const uint8_t *row = from + ptrdiff_t(std::min(y - top, last_y)) * from_stride;
    // An area that begins between two samples touches one more than the frame has.
    for (int x = left; x <= right; x++)
      to[ptrdiff_t(y) * to_stride + x * step] = row[std::min(x - left, last_x) * step];
  }
}

// Copies a whole frame into a part of another one of the same format.
static bool CopyFrame(const SurfaceRecord *frame, VYR_Surface *destination, const VYR_Rect &area) {
  YUVPlanes from, to;
  if (!DescribeYUV(frame->w, frame->h, frame->format, frame->pixels, frame->pitch, &from) ||
      !DescribeYUV(destination->w, destination->h, frame->format, destination->pixels, destination->pitch, &to))
    return false;
  // Planar frames share colour samples between two rows as well as two columns, packed ones only
  // between two columns.
  int down = to.packed ? 1 : 2;
  CopySamples(from.y, from.y_stride, to.y, to.y_stride, to.y_step, area, 1, 1);
  CopySamples(from.u, from.uv_stride, to.u, to.uv_stride, to.uv_step, area, 2, down);
  CopySamples(from.v, from.uv_stride, to.v, to.uv_stride, to.uv_step, area, 2, down);
  return true;
}

// Scales in RGB and writes the result back as video. Frames take no keys and no blending, as in a blit without scaling.
static bool DrawVideo(VYR_Surface *source, const VYR_Rect &source_rect, VYR_Surface *destination, const VYR_Rect &rect,
                      const VYR_Rect &visible, VYR_ScaleMode mode) {
  if (Inside(source)->map.info.flags & kComplexFlags) return VYR_SetError("Blit combination not supported");
  OwnedSurface scaled(CreateSurface(visible.w, visible.h, VYR_PIXELFORMAT_XRGB8888, false));
  // The same rectangle seen from the corner of the visible part: at x -100 with the visible part
  // at 0 it stays at -100, and the scaled picture holds just what is seen.
  VYR_Rect moved = {rect.x - visible.x, rect.y - visible.y, rect.w, rect.h}, whole = {0, 0, visible.w, visible.h};
  // The target is RGB now, so this second pass through DrawScaled can't come back here. It also
  // converts a source that is video itself.
  if (!scaled || !DrawScaled(source, source_rect, scaled.Get(), moved, whole, mode)) return false;
  // Takes the colour space and properties of the destination, so that the samples mean the same as
  // those around them.
  OwnedSurface frame(VYR_ConvertSurfaceAndColorspace(scaled.Get(), destination->format, nullptr,
                                                     Inside(destination)->colorspace, Inside(destination)->props));
  SurfaceLock lock(destination);
  return frame && CopyFrame(Inside(frame.Get()), destination, visible);
}

// A surface on its way over itself: the rows that are read come from a copy.
static bool DrawOntoItself(const SurfaceRecord *source, VYR_Rect source_rect, VYR_Surface *destination,
                           const VYR_Rect &rect, const VYR_Rect &visible, VYR_ScaleMode mode) {
  SurfaceView view(source);
  // The last row counts only with its pixels, not with the whole pitch, as the memory may end
  // there: 10 rows of 500 bytes at a pitch of 512 take 9 * 512 + 500 = 5108.
  size_t size = size_t(source_rect.h - 1) * size_t(source->pitch) + RowBytes(source->format, size_t(source->w));
  OwnedMemory<uint8_t> rows(static_cast<uint8_t *>(VYR_AllocateMemory(size)));
  if (!rows) return false;
  view.pixels = memcpy(rows.Get(), PixelsOf(source) + ptrdiff_t(source_rect.y) * source->pitch, size);
  view.h = source_rect.h;
  // The copy begins at the first row needed, so y starts again at 0. Whole rows were copied, so x
  // stays.
  source_rect.y = 0;
  GiveSettings(&view, SettingsOf(source, kComplexFlags));
  // The pixels lie elsewhere now, so the overlap test doesn't hold again. The copy lives until
  // this returns.
  return DrawScaled(&view, source_rect, destination, rect, visible, mode);
}

bool DrawScaled(VYR_Surface *source, const VYR_Rect &source_rect, VYR_Surface *destination, const VYR_Rect &rect,
                const VYR_Rect &visible, VYR_ScaleMode mode) {
  // Nothing to draw counts as success. The code after this relies on sizes of at least 1, for
  // instance when DrawInPieces divides by the width.
  if (source_rect.w < 1 || source_rect.h < 1 || visible.w < 1 || visible.h < 1) return true;
  if (std::max({source_rect.w, source_rect.h, rect.w, rect.h}) >= 65536)
    return VYR_SetError("Size too large for scaling");
  // Comes before the test of the source, because DrawVideo takes care of both sides being video.
  if (IsFourCC(destination->format)) return DrawVideo(source, source_rect, destination, rect, visible, mode);
  if (IsFourCC(source->format)) {
    OwnedSurface picture(VYR_ConvertSurface(source, VYR_PIXELFORMAT_ARGB8888));
    return picture && DrawScaled(picture.Get(), source_rect, destination, rect, visible, mode);
  }
  // Rows written first could be read again later, so overlapping areas of the same pixels need a
  // copy. Apart from each other they can be scaled in place.
  if (PixelsOf(Inside(source)) == PixelsOf(Inside(destination)) && VYR_HasRectIntersection(&source_rect, &visible))
    return DrawOntoItself(Inside(source), source_rect, destination, rect, visible, mode);
  // Every mode but the linear one picks nearest pixels.
  bool linear = mode == VYR_SCALEMODE_LINEAR;
  // The axes are set up for the full rectangles and only then cut to the visible part, so clipping
  // never shifts the picture: with rect.x at -10 and the visible part at 0, drawing starts at
  // column 10 of the scaled row.
  StretchAxis columns = VYR_StretchSetupAxis(source_rect.w, rect.w, linear);
  StretchAxis rows = VYR_StretchSetupAxis(source_rect.h, rect.h, linear);
  ScaledArea area = {Inside(source),
                     source_rect.x,
                     source_rect.y,
                     PartOfAxis(columns, visible.x - rect.x, visible.w),
                     PartOfAxis(rows, visible.y - rect.y, visible.h),
                     linear};
  return linear ? DrawLinear(area, destination, visible)
                : DrawNearest(area, source, source_rect, destination, rect, visible);
}

// ---- The public functions

bool VYR_BlitSurfaceUncheckedScaled(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                                    const VYR_Rect *destination_rect, VYR_ScaleMode scale_mode) {
  // The destination rectangle also serves as the visible part, so nothing is clipped; it must lie
  // within the destination.
  return DrawScaled(source, *source_rect, destination, *destination_rect, *destination_rect, scale_mode);
}

// The source rectangle cut to the source, and the destination in proportion. False when nothing is left.
static bool CutToSource(const VYR_Surface *source, const VYR_Rect &wanted, VYR_Rect *from, VYR_Rect *to) {
  VYR_Rect whole = {0, 0, source->w, source->h}, r = wanted;
  // Sizes below 1 count as 1, which also keeps the divisions below from dividing by zero.
  r.w = std::max(r.w, 1), r.h = std::max(r.h, 1);
  if (!VYR_GetRectIntersection(&r, &whole, from)) return false;
  int64_t w = to->w, h = to->h;
  // Moves an edge by the cut, scaled like the picture. For a wanted x of -10 and width of 40,
  // drawn 80 wide at 0, the source keeps 30 columns: x becomes 0 + 10 * 80 / 40 = 20 and the width
  // 80 - 10 * 80 / 40 = 60.
  auto moved = [](int value, int64_t cut, int64_t scaled, int size) {
    return SaturateToInt<int>(value + cut * scaled / size);
  };
  to->x = moved(to->x, int64_t(from->x) - r.x, w, r.w);
  to->y = moved(to->y, int64_t(from->y) - r.y, h, r.h);
  to->w = moved(to->w, int64_t(from->w) - r.w, w, r.w);
  to->h = moved(to->h, int64_t(from->h) - r.h, h, r.h);
  return true;
}

bool VYR_BlitSurfaceScaled(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                           const VYR_Rect *destination_rect, VYR_ScaleMode scale_mode) {
  if (!CheckBlit(source, destination)) return false;
  if (scale_mode < VYR_SCALEMODE_NEAREST || scale_mode > VYR_SCALEMODE_PIXELART) return InvalidParameter("scaleMode");
  VYR_Rect from = source_rect ? *source_rect : VYR_Rect{0, 0, source->w, source->h};
  VYR_Rect to = destination_rect ? *destination_rect : VYR_Rect{0, 0, destination->w, destination->h};
  // Plain blits don't write pixels of fewer than eight bits.
  if (from.w == to.w && from.h == to.h && BitsOf(destination->format) >= 8)
    return VYR_BlitSurface(source, source_rect, destination, destination_rect);
  if (source_rect && !CutToSource(source, *source_rect, &from, &to)) return true;
  VYR_Rect visible;
  // Only visible is clipped. The full rectangle goes along unchanged, since the scale is worked
  // out from it.
  if (!VYR_GetRectIntersection(&to, &Inside(destination)->clip_rect, &visible)) return true;
  return DrawScaled(source, from, destination, to, visible, scale_mode);
}

// Smoothly, with transparency in place of the colour key until the end.
static bool ScaleKeyed(SurfaceRecord *source, SurfaceRecord *destination) {
  constexpr VYR_PixelFormat kFormat = VYR_PIXELFORMAT_RGBA8888;
  OwnedSurface picture(VYR_ConvertSurface(source, kFormat)),
      scaled(VYR_CreateSurface(destination->w, destination->h, kFormat));
  if (!picture || !scaled) return false;
  SpreadVisibleColors(picture.Get());
  // The views carry no settings of the two pictures, so the blits copy alpha along with colour
  // instead of blending. RestoreKey needs that alpha in the scaled picture and must run last, when
  // the destination has its colours.
  SurfaceView plain(Inside(picture.Get())), plain_scaled(Inside(scaled.Get()));
  return VYR_BlitSurfaceScaled(&plain, nullptr, scaled.Get(), nullptr, VYR_SCALEMODE_LINEAR) &&
         VYR_BlitSurface(&plain_scaled, nullptr, destination, nullptr) && RestoreKey(source, scaled.Get(), destination);
}

VYR_Surface *VYR_ScaleSurface(VYR_Surface *surface, int width, int height, VYR_ScaleMode scale_mode) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError(), nullptr;
  SurfaceRecord *source = Inside(surface);
  // Palette indices can't be mixed, so indexed surfaces never go the linear way.
  if (IsIndexed(surface->format)) scale_mode = VYR_SCALEMODE_NEAREST;
  // A surface without pixels gives another one without pixels, with the new size and the same
  // settings.
  bool filled = PixelsOf(source), linear = scale_mode == VYR_SCALEMODE_LINEAR;
  bool mixes_key = linear && VYR_SurfaceHasColorKey(surface) && IsPacked(surface->format);
  // Only straight copies write every bit.
  bool straight =
      linear ? CanFilter(surface->format) && !mixes_key : IsPacked(surface->format) && BitsOf(surface->format) >= 8;
  OwnedSurface scaled(filled ? CreateSurface(width, height, surface->format, !straight)
                             : VYR_CreateSurfaceFrom(width, height, surface->format, nullptr, 0));
  if (!scaled) return nullptr;
  SurfaceRecord *record = Inside(scaled.Get());
  if (source->palette && !VYR_SetSurfacePalette(record, source->palette)) return nullptr;
  record->colorspace = source->colorspace;
  if (filled) {
    // Scaled without the source's settings, as they are handed on to the result below; otherwise
    // they would act once now and again when the result is drawn.
    SurfaceView plain(source);
    if (!(mixes_key ? ScaleKeyed(source, record) : VYR_BlitSurfaceScaled(&plain, nullptr, record, nullptr, scale_mode)))
      return nullptr;
  }
  // All flags are handed on except the RLE ones and the nearest flag, which DrawNearest sets on a
  // source for its own blits.
  GiveSettings(record, SettingsOf(source, ~uint32_t(kRLEFlags | VYR_BLITFLAG_NEAREST)));
  return scaled.Take();
}
