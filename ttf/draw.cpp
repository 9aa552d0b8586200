// Draws strings into new surfaces. One thread a font.
#include <vyr3/utf8.h>

#include <algorithm>
#include <cstring>

#include "base/errors.h"
#include "base/surface.h"
#include "bidi.h"
#include "extent.h"
#include "glyph.h"

namespace {
// The order is also the index into kLooks in LookOf, so both must change together.
enum class Mode { kSolid, kShaded, kBlended, kLCD };

struct Colors {
  VYR_Color foreground, background = {};
};

// How a mode puts a row of a glyph onto the surface.
using RowFunction = void (*)(const uint8_t *from, uint8_t *to, int width, VYR_Color color);

// A surface that lines are drawn into.
struct Page {
  VYR_Surface *surface;
  Mode mode;
  VYR_Color color;
  uint32_t line_value;  // of underline and strikethrough
};
}  // namespace

// Divides a product of two bytes by 255, rounding down, without a division: 65025 + 254 + 1 is
// 65280, which shifts to 255, while 254 + 0 + 1 shifts to 0.
static int Divide255(int value) { return (value + (value >> 8) + 1) >> 8; }

// Alpha is given apart from the color, as pages and row functions need the same color at other
// strengths.
static uint32_t WordOf(VYR_Color color, int alpha) {
  return uint32_t(alpha) << 24 | uint32_t(color.r << 16 | color.g << 8 | color.b);
}

// Surfaces

static VYR_Surface *TTF_CreateTextSurface(int width, int height, VYR_PixelFormat format, uint32_t fill) {
  OwnedSurface surface(VYR_CreateSurface(width, height, format));
  if (!surface) return nullptr;
  if (format == VYR_PIXELFORMAT_INDEX8 && !VYR_CreateSurfacePalette(surface.Get())) return nullptr;
  if (fill && !VYR_FillSurfaceRect(surface.Get(), nullptr, fill)) return nullptr;
  return surface.Take();
}

static VYR_Surface *CreateSolidSurface(int width, int height, VYR_Color color) {
  OwnedSurface surface(TTF_CreateTextSurface(width, height, VYR_PIXELFORMAT_INDEX8, 0));
  if (!surface) return nullptr;
  VYR_Palette *palette = VYR_GetSurfacePalette(surface.Get());
  // Entry 0 is the color key and entry 1 the text. Inverting makes the two differ in each channel:
  // red 255, 0, 0 gets the key 0, 255, 255.
  const VYR_Color colors[] = {{uint8_t(~color.r), uint8_t(~color.g), uint8_t(~color.b), palette->colors[0].a}, color};
  bool made = VYR_SetPaletteColors(palette, colors, 0, 2) && VYR_SetSurfaceColorKey(surface.Get(), true, 0);
  return made ? surface.Take() : nullptr;
}

// Builds a ramp from background to foreground, so that a coverage byte can be stored as the pixel
// itself: 0 shows the background, 255 the foreground.
static VYR_Surface *TTF_CreateShadedSurface(int width, int height, const Colors &given) {
  OwnedSurface surface(TTF_CreateTextSurface(width, height, VYR_PIXELFORMAT_INDEX8, 0));
  if (!surface) return nullptr;
  const VYR_Color &front = given.foreground, &back = given.background;
  auto step = [](int i, int difference) {
    int value = i * difference;
    // Divides by 255 towards zero for either sign, so both ends of the ramp are met exactly. From
    // 200 down to 100, step 255 gives -25500 - 100 + 255 = -25345, which shifts to -100.
    return (value + (value >> 8) + (difference < 0 ? 255 : 1)) >> 8;
  };
  VYR_Color colors[256];
  for (int i = 0; i < 256; ++i) {
    colors[i] = {uint8_t(back.r + step(i, front.r - back.r)), uint8_t(back.g + step(i, front.g - back.g)),
                 uint8_t(back.b + step(i, front.b - back.b)), uint8_t(back.a + step(i, front.a - back.a))};
  }
  const bool opaque = front.a == 255 && back.a == 255;
  bool made = VYR_SetPaletteColors(VYR_GetSurfacePalette(surface.Get()), colors, 0, 256) &&
              (opaque || VYR_SetSurfaceBlendMode(surface.Get(), VYR_BLEND_ALPHA));
  return made ? surface.Take() : nullptr;
}

// Pairs a surface, null on failure, with the value its underlines need: a palette index in the
// first two modes, a pixel word in the others. A blended page starts as the text color with alpha
// 0, so drawing coverage only has to raise alpha. An LCD page starts as the background, and its
// lines take the background's alpha because DrawLCD keeps that too.
static Page CreatePage(Mode mode, int width, int height, const Colors &colors) {
  const VYR_Color &front = colors.foreground, &back = colors.background;
  switch (mode) {
    case Mode::kSolid:
      return {CreateSolidSurface(width, height, front), mode, front, 1};
    case Mode::kShaded:
      return {TTF_CreateShadedSurface(width, height, colors), mode, front, 255};
    case Mode::kBlended:
      return {TTF_CreateTextSurface(width, height, VYR_PIXELFORMAT_ARGB8888, WordOf(front, 0)), mode, front,
              WordOf(front, front.a)};
    default:
      return {TTF_CreateTextSurface(width, height, VYR_PIXELFORMAT_ARGB8888, WordOf(back, back.a)), mode, front,
              WordOf(front, back.a)};
  }
}

// Glyphs

static void DrawBytes(const uint8_t *from, uint8_t *to, int width, VYR_Color) {
  // Where glyphs overlap, the result never falls below either value and stays within the palette:
  // 0 and 1 give 0 or 1, and 0x80 with 0x40 gives 0xC0.
  for (int x = 0; x < width; ++x) to[x] |= from[x];
}

// The page already holds the color, so only alpha is added. This serves opaque colors;
// DrawThinCoverage scales for the others.
static void DrawCoverage(const uint8_t *from, uint8_t *to, int width, VYR_Color) {
  auto *pixels = reinterpret_cast<uint32_t *>(to);
  for (int x = 0; x < width; ++x) pixels[x] |= uint32_t(from[x]) << 24;
}

static void DrawThinCoverage(const uint8_t *from, uint8_t *to, int width, VYR_Color color) {
  auto *pixels = reinterpret_cast<uint32_t *>(to);
  for (int x = 0; x < width; ++x) pixels[x] |= uint32_t(Divide255(from[x] * color.a)) << 24;
}

// The nearest edge counts.
static void DrawDistances(const uint8_t *from, uint8_t *to, int width, VYR_Color color) {
  auto *pixels = reinterpret_cast<uint32_t *>(to);
  // Alpha fills the top byte and so decides the comparison. A bitwise or would mix two distances
  // into one that neither glyph has.
  for (int x = 0; x < width; ++x) pixels[x] = std::max(pixels[x], WordOf(color, Divide255(from[x] * color.a)));
}

// What the glyph doesn't cover stays.
static void DrawColors(const uint8_t *from, uint8_t *to, int width, VYR_Color color) {
  auto *source = reinterpret_cast<const uint32_t *>(from);
  auto *pixels = reinterpret_cast<uint32_t *>(to);
  for (int x = 0; x < width; ++x) {
    uint32_t alpha = source[x] >> 24;
    if (color.a != 255) alpha = uint32_t(Divide255(int(alpha) * color.a));
    // Replaces the pixel instead of blending, so a later glyph hides an earlier one even where it
    // is translucent.
    if (alpha) pixels[x] = alpha << 24 | (source[x] & 0xFFFFFF);
  }
}

// Mixes each channel by its own coverage and keeps the alpha of the page; the alpha of the color
// isn't used.
static void DrawLCD(const uint8_t *from, uint8_t *to, int width, VYR_Color color) {
  auto *source = reinterpret_cast<const uint32_t *>(from);
  auto *pixels = reinterpret_cast<uint32_t *>(to);
  const int front[] = {color.b, color.g, color.r};
  for (int x = 0; x < width; ++x) {
    if (!source[x]) continue;
    uint32_t mixed = pixels[x] & 0xFF000000;
    for (int part = 0; part < 3; ++part) {
      int coverage = source[x] >> (8 * part) & 255, there = pixels[x] >> (8 * part) & 255;
      // Adding 127 rounds to the nearest: coverage 100 of 150 over 0 gives 15127 / 255, so 59 for
      // 58.8.
      mixed |= uint32_t(Divide255((255 - coverage) * there + front[part] * coverage + 127)) << (8 * part);
    }
    pixels[x] = mixed;
  }
}

// Distances are asked for before color, so on a blended page such an image goes to DrawDistances
// whatever its color flag says.
static RowFunction RowFunctionFor(const Page &page, const TTF_GlyphImage &image) {
  if (page.mode == Mode::kLCD) return DrawLCD;
  if (page.mode != Mode::kBlended) return DrawBytes;
  if (image.distances) return DrawDistances;
  return image.color ? DrawColors : page.color.a == 255 ? DrawCoverage : DrawThinCoverage;
}

// Cuts the image to the surface and draws the rest row by row. Positions stay 64 bits wide until
// they are clamped, so glyphs far outside don't overflow.
static void DrawImage(const Page &page, const TTF_GlyphImage &image, int64_t x, int64_t y) {
  VYR_Surface *surface = page.surface;
  int pixel = surface->format == VYR_PIXELFORMAT_INDEX8 ? 1 : 4;
  int image_pixel = image.color || page.mode == Mode::kLCD ? 4 : 1;
  auto left = int(std::clamp<int64_t>(-x, 0, image.width)), top = int(std::clamp<int64_t>(-y, 0, image.rows));
  // With x = -3, an image 10 wide and a surface 5 wide, left is 3 and right 8, so columns 3 to 7
  // land on 0 to 4. The lower bound keeps right from falling below left when the glyph lies wholly
  // outside.
  auto right = int(std::clamp<int64_t>(surface->w - x, left, image.width));
  auto bottom = int(std::clamp<int64_t>(surface->h - y, top, image.rows));
  if (left == right) return;
  RowFunction draw = RowFunctionFor(page, image);
  for (int row = top; row < bottom; ++row) {
    const uint8_t *from = image.pixels.Get() + (ptrdiff_t(row) * image.width + left) * image_pixel;
    draw(from, RowOf(surface, int(y + row)) + (x + left) * pixel, right - left, page.color);
  }
}

static Look LookOf(Mode mode) {
  constexpr Look kLooks[] = {Look::kMono, Look::kCoverage, Look::kColor, Look::kLCD};
  return kLooks[int(mode)];
}

// Lines

static bool TTF_RenderLineCore(const Page &page, const TTF_Font *font, const TextExtent &extent, int x, int y) {
  for (const TTF_GlyphPosition &glyph : extent.layout->glyphs) {
    // Positions are in 64ths of a pixel: 200 is pixel 3 and a shift of 8, which has to go into the
    // glyph image itself. Without a shift the fraction is dropped.
    int shift = font->subpixel && page.mode != Mode::kSolid ? glyph.x & 63 : 0;
    const TTF_GlyphImage *image = TTF_GetGlyph(glyph.font, glyph.index, LookOf(page.mode), shift);
    if (!image) return false;
    if (!image->pixels) continue;
    DrawImage(page, *image, int64_t(glyph.x >> 6) + x + extent.x + image->left,
              int64_t(glyph.y >> 6) + y + extent.y - image->top);
  }
  return true;
}

static void TTF_DrawLine(const Page &page, int x, int y, int width, int thickness) {
  const VYR_Rect rect = {x, y, width, thickness};
  VYR_FillSurfaceRect(page.surface, &rect, page.line_value);
}

// The lines come after the glyphs and replace their pixels where they cross. They span the whole
// width from x, so extent.x doesn't count, and vertical text gets none.
static bool DrawLine(const Page &page, const TTF_Font *font, const TextExtent &extent, int x, int y) {
  if (!TTF_RenderLineCore(page, font, extent, x, y)) return false;
  bool vertical = IsVertical(font->direction);
  auto draw = [&](TTF_FontStyleFlags style, int top) {
    if (!vertical && font->style & style) TTF_DrawLine(page, x, y + extent.y + top, extent.width, font->line_thickness);
  };
  draw(TTF_STYLE_UNDERLINE, font->underline_top);
  draw(TTF_STYLE_STRIKETHROUGH, font->strikethrough_top);
  return true;
}

// The whole

static bool CheckMode(TTF_Font *font, Mode mode) {
  if (mode != Mode::kLCD || FT_IS_SCALABLE(font->face)) return true;
  return VYR_SetError("LCD rendering is not available for non-scalable font");
}

// Takes over the page's surface: the caller gets it, or it is destroyed. The ErrorKeeper spans
// that destruction, so that the error of the drawing is the one reported.
static VYR_Surface *Finish(const Page &page, bool drawn) {
  if (drawn) return page.surface;
  ErrorKeeper error;
  VYR_DestroySurface(page.surface);
  return nullptr;
}

static VYR_Surface *Render(Mode mode, TTF_Font *font, const char *text, size_t length, Colors colors) {
  TextRun run;
  if (!MakeRun(font, text, length, &run) || !CheckMode(font, mode)) return nullptr;
  // Alpha 0 means opaque here, so a fully transparent foreground can't be asked for.
  if (!colors.foreground.a) colors.foreground.a = 255;
  // Distances are drawn in blended mode alone. The switch comes before measuring and stays off on
  // the font afterwards.
  if (mode != Mode::kBlended) TTF_SetFontSDF(font, false);
  TextExtent extent;
  if (!TTF_GetTextExtent(run, Margin::kKept, &extent)) return nullptr;
  if (!extent.width) return VYR_SetError("Text has zero width"), nullptr;
  if (!MayBeSoLarge(font, run.length, extent.width, extent.height)) return VYR_SetError("Text too large"), nullptr;
  Page page = CreatePage(mode, extent.width, extent.height, colors);
  return page.surface ? Finish(page, DrawLine(page, font, extent, 0, 0)) : nullptr;
}

static bool DrawLines(const Page &page, const TextRun &run, const WrappedText &wrapped) {
  const TTF_Font *font = run.font;
  TextParts parts(run);
  int room;
  if (!FindRoomAbove(&parts, wrapped, Margin::kKept, &room)) return false;
  for (size_t i = 0; i < wrapped.lines.Count(); ++i) {
    const TTF_TextLine &line = wrapped.lines[i];
    TextRun part;
    TextExtent extent;
    if (!parts.Get(line.start, line.length, &part) || !TTF_GetTextExtent(part, Margin::kKept, &extent)) return false;
    // One room above serves all lines; with each line's own value the baselines would be spaced
    // unevenly.
    extent.y = room;
    const VYR_Point place = PlaceLine(font, wrapped, IsVertical(run.direction), int(i), extent.width);
    if (!DrawLine(page, font, extent, place.x, place.y)) return false;
  }
  return true;
}

static VYR_Surface *TTF_RenderWrappedText(Mode mode, TTF_Font *font, const char *text, size_t length, Colors colors,
                                          int wrap_width) {
  TextRun run;
  WrappedText wrapped;
  if (!MakeRun(font, text, length, &run) || !CheckMode(font, mode)) return nullptr;
  if (!TTF_WrapText(run, {0, wrap_width, true, Margin::kKept}, &wrapped)) return nullptr;
  // With em 20 and a wrapped width of 2000, only 160 goes into the check. The page below still has
  // the full width.
  const int width = wrap_width ? std::min(wrapped.width, 8 * font->em) : wrapped.width;  // more isn't the font's fault
  if (!MayBeSoLarge(font, run.length, width, wrapped.height)) return VYR_SetError("Text too large"), nullptr;
  if (!colors.foreground.a) colors.foreground.a = 255;
  Page page = CreatePage(mode, wrapped.width, wrapped.height, colors);
  return page.surface ? Finish(page, DrawLines(page, run, wrapped)) : nullptr;
}

static VYR_Surface *RenderGlyph(Mode mode, TTF_Font *font, uint32_t ch, Colors colors) {
  // Room for the four bytes that UTF-8 may need and a zero, which ends the text since its length
  // is given as 0.
  char text[5] = {};
  VYR_EncodeUTF8(ch, text);
  return Render(mode, font, text, 0, colors);
}

// The background stays zero, as CreateSolidSurface derives its key from the foreground.
VYR_Surface *TTF_RenderTextSolid(TTF_Font *font, const char *text, size_t length, VYR_Color fg) {
  return Render(Mode::kSolid, font, text, length, {fg});
}
VYR_Surface *TTF_RenderTextSolidWrapped(TTF_Font *font, const char *text, size_t length, VYR_Color fg, int wrap_width) {
  return TTF_RenderWrappedText(Mode::kSolid, font, text, length, {fg}, wrap_width);
}
VYR_Surface *TTF_RenderGlyphSolid(TTF_Font *font, uint32_t ch, VYR_Color fg) {
  return RenderGlyph(Mode::kSolid, font, ch, {fg});
}

// Both alphas shape the ramp. The background's may be 0, and the edges of the text then fade out.
VYR_Surface *TTF_RenderTextShaded(TTF_Font *font, const char *text, size_t length, VYR_Color fg, VYR_Color bg) {
  return Render(Mode::kShaded, font, text, length, {fg, bg});
}
VYR_Surface *TTF_RenderTextShadedWrapped(TTF_Font *font, const char *text, size_t length, VYR_Color fg, VYR_Color bg,
                                         int wrap_width) {
  return TTF_RenderWrappedText(Mode::kShaded, font, text, length, {fg, bg}, wrap_width);
}
VYR_Surface *TTF_RenderGlyphShaded(TTF_Font *font, uint32_t ch, VYR_Color fg, VYR_Color bg) {
  return RenderGlyph(Mode::kShaded, font, ch, {fg, bg});
}

VYR_Surface *TTF_RenderTextBlended(TTF_Font *font, const char *text, size_t length, VYR_Color fg) {
  return Render(Mode::kBlended, font, text, length, {fg});
}
VYR_Surface *TTF_RenderTextBlendedWrapped(TTF_Font *font, const char *text, size_t length, VYR_Color fg,
                                          int wrap_width) {
  return TTF_RenderWrappedText(Mode::kBlended, font, text, length, {fg}, wrap_width);
}
VYR_Surface *TTF_RenderGlyphBlended(TTF_Font *font, uint32_t ch, VYR_Color fg) {
  return RenderGlyph(Mode::kBlended, font, ch, {fg});
}

// The alpha of bg becomes that of the whole surface, text included.
VYR_Surface *TTF_RenderTextLCD(TTF_Font *font, const char *text, size_t length, VYR_Color fg, VYR_Color bg) {
  return Render(Mode::kLCD, font, text, length, {fg, bg});
}
VYR_Surface *TTF_RenderTextLCDWrapped(TTF_Font *font, const char *text, size_t length, VYR_Color fg, VYR_Color bg,
                                      int wrap_width) {
  return TTF_RenderWrappedText(Mode::kLCD, font, text, length, {fg, bg}, wrap_width);
}
VYR_Surface *TTF_RenderGlyphLCD(TTF_Font *font, uint32_t ch, VYR_Color fg, VYR_Color bg) {
  return RenderGlyph(Mode::kLCD, font, ch, {fg, bg});
}
