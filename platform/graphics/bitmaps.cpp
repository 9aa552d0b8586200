// Bitmaps and drawing into rastports. Any thread; a bitmap that isn't shown belongs to whoever made it.
#include <cstring>
#include <vector>

#include <proto/cybergraphics.h>
#include <proto/exec.h>

#include "platform/exec/inside.h"
#include "platform/graphics/graphics_p.h"

// Allocates bitmaps of 32-bit pixels, and fills, copies and scales into the bitmap of a rastport.
// The drawing calls end in DrawInto, which takes pixels_lock, cuts the wanted area to the bitmap
// and to the clip of the layer's surface, lets a lambda write the pixels and then tells the
// surface what changed. Callers therefore pass unclipped areas, and their lambdas work out from
// the clipped one which source pixels belong there.
inline namespace morphos {

constinit std::mutex pixels_lock;
static const bool forks_hold = HoldInForks<pixels_lock>(kPixels);

// The depth is merely noted for GetBitMapAttr: a pixel takes four bytes whatever it says.
BitMap *AllocBitMap(uint32_t width, uint32_t height, uint32_t depth, uint32_t flags, const BitMap *) {
  constexpr uint32_t kMost = 32767;
  if (!width || !height || width > kMost || height > kMost || Fails("AllocBitMap")) return nullptr;
  // Rounds the row up to a multiple of 64 bytes: a width of 100 needs 400 bytes and gets 448.
  uint32_t pitch = (width * 4 + 63) & ~63u;
  void *pixels = AllocVecAligned(size_t(pitch) * height, flags & BMF_CLEAR ? MEMF_CLEAR : MEMF_ANY, 64);
  if (!pixels) return nullptr;
  return new BitMap{pitch, uint16_t(width), uint16_t(height), uint8_t(depth), static_cast<uint32_t *>(pixels)};
}

void FreeBitMap(BitMap *bitmap) {
  if (!bitmap) return;
  FreeVec(bitmap->Pixels);
  delete bitmap;
}

uint32_t GetBitMapAttr(const BitMap *bitmap, uint32_t attribute) {
  switch (attribute) {
    case BMA_WIDTH:
      return bitmap->Width;
    case BMA_HEIGHT:
      return bitmap->Rows;
    case BMA_DEPTH:
      return bitmap->Depth;
  }
  return 0;
}

void InitRastPort(RastPort *port) { *port = {}; }

void SetRPAttrsA(RastPort *port, const TagItem *tags) {
  for (; tags && tags->tag != TAG_DONE; ++tags)
    if (tags->tag == RPTAG_FgColor) port->Foreground = uint32_t(tags->data);
}

// Calls draw(bitmap, area) with what of the area may be drawn, and returns the number of its pixels.
template <class Draw>
static uint32_t DrawInto(RastPort *port, const Area &wanted, Draw draw) {
  // Held while draw and changed run. The mutex isn't recursive, so neither may draw through these
  // functions or take the lock itself.
  std::lock_guard lock(pixels_lock);
  if (!port->BitMap) return 0;
  auto *surface = static_cast<Surface *>(port->Layer);
  Area area = Intersect(wanted, Whole(port->BitMap));
  if (surface) area = Intersect(area, surface->clip);
  if (area.IsEmpty()) return 0;
  draw(port->BitMap, area);
  if (surface) surface->changed(surface, area);
  return uint32_t(area.Width()) * uint32_t(area.Height());
}

static uint32_t Fill(RastPort *port, const Area &wanted, uint32_t argb) {
  return DrawInto(port, wanted, [=](BitMap *bitmap, const Area &area) {
    for (int y = area.top; y < area.bottom; ++y) std::fill_n(PixelAt(bitmap, area.left, y), area.Width(), argb);
  });
}

// The source begins with what belongs to the left top of the area.
static uint32_t Copy(const void *source, size_t pitch, RastPort *port, const Area &wanted) {
  return DrawInto(port, wanted, [&](BitMap *bitmap, const Area &area) {
    // Skips what was clipped away at the top and left: if wanted begins at column -3 and the area
    // at 0, the copy starts 12 bytes into the row.
    auto *from =
        static_cast<const char *>(source) + size_t(area.top - wanted.top) * pitch + size_t(area.left - wanted.left) * 4;
    for (int y = area.top; y < area.bottom; ++y, from += pitch)
      memcpy(PixelAt(bitmap, area.left, y), from, size_t(area.Width()) * 4);
  });
}

void RectFill(RastPort *port, int left, int top, int right, int bottom) {
  // The caller's right and bottom are still inside, while an Area ends before its own: 0, 0, 9, 9
  // fills 100 pixels.
  Fill(port, {left, top, right + 1, bottom + 1}, port->Foreground);
}

void BltBitMapRastPort(const BitMap *source, int source_x, int source_y, RastPort *port, int x, int y, int width,
                       int height, uint32_t minterm) {
  constexpr uint32_t kCopy = 0xC0;
  if (minterm != kCopy) return;
  Area from = Intersect({source_x, source_y, source_x + width, source_y + height}, Whole(source));
  if (from.IsEmpty()) return;
  // Follows the clipping of the source: with source_x -5, x 10 and width 20, from covers columns 0
  // to 15 and lands on 15 to 30, not on 10.
  const Area wanted = Move(from, x - source_x, y - source_y);
  auto *owner = static_cast<PixelSource *>(source->Source);
  if (!owner) return void(Copy(PixelAt(source, from.left, from.top), source->BytesPerRow, port, wanted));
  // The pixels come from the bitmap's owner, which writes them straight to their destination; the
  // area is moved back into the source's coordinates for it.
  DrawInto(port, wanted, [=](BitMap *bitmap, const Area &area) {
    owner->copy(owner, Move(area, source_x - x, source_y - y), PixelAt(bitmap, area.left, area.top),
                bitmap->BytesPerRow);
  });
}

static Area Box(int x, int y, int width, int height) { return {x, y, x + width, y + height}; }

uint32_t WritePixelArray(const void *source, uint16_t source_x, uint16_t source_y, uint16_t source_modulo,
                         RastPort *port, uint16_t x, uint16_t y, uint16_t width, uint16_t height, uint8_t format) {
  if (format != RECTFMT_ARGB) return 0;
  auto *first = static_cast<const char *>(source) + size_t(source_y) * source_modulo + size_t(source_x) * 4;
  // Returns the number of pixels left after clipping, which may be less than width times height.
  return Copy(first, source_modulo, port, Box(x, y, width, height));
}

uint32_t FillPixelArray(RastPort *port, uint16_t x, uint16_t y, uint16_t width, uint16_t height, uint32_t argb) {
  return Fill(port, Box(x, y, width, height), argb);
}

uint32_t ScalePixelArray(const void *source, uint16_t source_width, uint16_t source_height, uint16_t source_modulo,
                         RastPort *port, uint16_t x, uint16_t y, uint16_t width, uint16_t height, uint8_t format) {
  if (format != RECTFMT_ARGB || !source_width || !source_height) return 0;
  std::vector<uint32_t> columns(width);
  // Takes the nearest source column to the left: 3 columns stretched to 6 give 0, 0, 1, 1, 2, 2.
  // The product of two 16-bit numbers still fits in 32 bits.
  for (uint32_t i = 0; i < width; ++i) columns[i] = i * source_width / width;
  return DrawInto(port, Box(x, y, width, height), [&](BitMap *bitmap, const Area &area) {
    // No line has this number, so the first row is read from the source even when clipping starts
    // in the middle.
    uint32_t drawn = UINT32_MAX;
    for (int row = area.top; row < area.bottom; ++row) {
      uint32_t *to = PixelAt(bitmap, area.left, row);
      uint32_t line = uint32_t(row - y) * source_height / height;
      if (line == drawn) {
        // When enlarging, neighbouring rows often show the same source line; the row above in the
        // bitmap was just written with the same columns and can be copied.
        memcpy(to, reinterpret_cast<char *>(to) - bitmap->BytesPerRow, size_t(area.Width()) * 4);
        continue;
      }
      auto *from = reinterpret_cast<const uint32_t *>(static_cast<const char *>(source) + size_t(line) * source_modulo);
      for (int column = area.left; column < area.right; ++column) *to++ = from[columns[size_t(column - x)]];
      drawn = line;
    }
  });
}
}  // namespace morphos
