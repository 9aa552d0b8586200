// Stretching: scaled copies without blending. Sampling is 16.16 fixed point; linear weights have 7 bits, so that all
// products fit 16 bits. The owner's thread.
#include "pixels/stretch_p.h"

#include <algorithm>

#include "pixels/stretch_rows.h"

StretchAxis VYR_StretchSetupAxis(int source_size, int destination_size, bool linear) {
  int64_t step = (int64_t(source_size) << 16) / destination_size;
  return {source_size, destination_size, linear ? ((step + 1) >> 1) - 32768 : step / 2, step};
}

StretchAxis PartOfAxis(const StretchAxis &axis, int first, int count) {
  return {axis.size, count, axis.start + first * axis.step, axis.step};
}

int TrimAxis(StretchAxis *axis, bool linear) {
  int64_t last = axis->start + (axis->count - 1) * axis->step;
  int first_pixel = int(std::clamp<int64_t>(axis->start >> 16, 0, axis->size - 1));
  int last_pixel = int(std::clamp<int64_t>((last >> 16) + linear, 0, axis->size - 1));
  axis->size = last_pixel - first_pixel + 1;
  axis->start -= int64_t(first_pixel) << 16;
  return first_pixel;
}

bool SamePixels(const SurfaceRecord *a, const SurfaceRecord *b) {
  return a->format == b->format && a->colorspace == b->colorspace &&
         (!a->palette || !b->palette || VYR_PaletteMatches(a->palette, b->palette));
}

// Pixels of 1, 2 and 4 bits.
static void StretchBits(const SurfaceRecord *source, int from_x, int from_y, const StretchAxis &x, const StretchAxis &y,
                        SurfaceRecord *destination, int to_x, int to_y) {
  bool to_bytes = BitsOf(destination->format) == 8;
  for (int j = 0; j < y.count; j++) {
    const uint8_t *from = PixelsOf(source) + ptrdiff_t(from_y + NearestPlace(y, j)) * source->pitch;
    uint8_t *to = static_cast<uint8_t *>(destination->pixels) + ptrdiff_t(to_y + j) * destination->pitch;
    for (int i = 0; i < x.count; i++) {
      int index = IndexBits(source->format, from_x + NearestPlace(x, i)).Get(from);
      if (to_bytes)
        to[to_x + i] = uint8_t(index);
      else
        IndexBits(destination->format, to_x + i).Set(to, index);
    }
  }
}

// ---- Pixels from 8 bits on

// The memory for the columns of a row: of the whole row, or of a piece of it when there is too little.
class ColumnMemory {
 public:
  ColumnMemory(const StretchAxis &x, bool linear) : capacity_(x.count), source_capacity_(linear ? x.size : 0) {
    size_t bytes = (size_t(capacity_) * 2 + size_t(source_capacity_) + kSpareColumns) * sizeof(uint32_t);
    memory_ = here_;
    if (bytes <= sizeof here_) return;
    held_.Reset(static_cast<uint32_t *>(VYR_AllocateMemory(bytes)));
    if (held_)
      memory_ = held_.Get();
    else
      capacity_ = kPiece, source_capacity_ = linear ? 2 * kPiece : 0;
  }

  // Fills in the piece of a row that begins at a destination pixel; returns its first source pixel.
  int Find(const StretchAxis &x, int start, bool linear, Columns *columns) const {
    int first = linear ? PlaceBetween(x, start).first : NearestPlace(x, start);
    columns->place = memory_;
    columns->share = memory_ + capacity_;
    columns->mixed = reinterpret_cast<uint8_t *>(memory_ + capacity_ * 2);
    columns->room = x.size - first;
    columns->spread = int((7 * x.step + 65535) >> 16);
    columns->stride = x.step & 0xFFFF ? 0 : int(x.step >> 16);
    columns->count = std::min(capacity_, x.count - start);
    if (source_capacity_ < x.size && linear)  // a piece must not need more than that
      columns->count = int(std::clamp<int64_t>((int64_t(source_capacity_ - 2) << 16) / x.step, 1, columns->count));
    StretchAxis rest = {columns->room, columns->count, x.start + start * x.step - (int64_t(first) << 16), x.step};
    if (linear)
      FindBetween(rest, columns);
    else
      FindNearest(rest, columns);
    columns->doubled = rest.step == 32768 && rest.start < 32768;
    columns->pairs = columns->stride == 2 && (!linear || columns->share[0] == columns->share[columns->count - 1]);
    return first;
  }

 private:
  static void FindNearest(const StretchAxis &x, Columns *columns) {
    uint32_t position = uint32_t(x.start), step = uint32_t(x.step);
    for (int i = 0; i < x.count; i++, position += step) columns->place[i] = position >> 16;
  }

  static void FindBetween(const StretchAxis &x, Columns *columns) {
    int64_t position = x.start, end = int64_t(x.size - 1) << 16;
    uint32_t *place = columns->place, *share = columns->share;
    int i = 0;
    for (; i < x.count && position < 0; i++, position += x.step) place[i] = share[i] = 0;
    for (; i < x.count && position < end; i++, position += x.step)
      place[i] = uint32_t(position >> 16), share[i] = uint32_t(position >> 9 & 127);
    for (; i < x.count; i++) place[i] = uint32_t(x.size - 1), share[i] = 0;
    columns->last = int(place[x.count - 1] + (share[x.count - 1] != 0));
  }

  static constexpr int kPiece = 256;
  uint32_t here_[4 * kPiece + kSpareColumns];
  uint32_t *memory_;
  OwnedMemory<uint32_t> held_;
  int capacity_, source_capacity_;
};

// Whether no sample needs a neighbour, as in a third of the size.
static bool HitsPixels(const StretchAxis &axis) {
  int64_t last = axis.start + (axis.count - 1) * axis.step;
  return !(axis.step & 0xFFFF) && !(axis.start & 0xFFFF) && axis.start >= 0 && last < int64_t(axis.size) << 16;
}

void StretchRows(const StretchedRows &rows, int bytes, const StretchAxis &x, bool linear) {
  linear = linear && !(HitsPixels(x) && HitsPixels(rows.y));
  StretchFunction stretch = linear ? LinearFunction(x.step) : NearestFunction(bytes);
  ColumnMemory memory(x, linear);
  Columns columns;
  for (int start = 0; start < x.count; start += columns.count) {
    StretchedRows piece = rows;
    piece.from += ptrdiff_t(memory.Find(x, start, linear, &columns)) * bytes;
    piece.to += ptrdiff_t(start) * bytes;
    stretch(piece, columns);
  }
}

// Rows of the same width: only the height may change.
static void CopyRows(const uint8_t *from, int from_pitch, uint8_t *to, int to_pitch, size_t bytes,
                     const StretchAxis &y) {
  if (y.step == 65536 && from_pitch == to_pitch && bytes == size_t(to_pitch)) {
    memmove(to, from + (y.start >> 16) * from_pitch, bytes * size_t(y.count));
    return;
  }
  for (int j = 0; j < y.count; j++, to += to_pitch)
    memmove(to, from + ptrdiff_t(NearestPlace(y, j)) * from_pitch, bytes);
}

void StretchPixels(const SurfaceRecord *source, int from_x, int from_y, const StretchAxis &x, const StretchAxis &y,
                   SurfaceRecord *destination, int to_x, int to_y, bool linear) {
  if (BitsOf(source->format) < 8) return StretchBits(source, from_x, from_y, x, y, destination, to_x, to_y);
  int bytes = BytesOf(source->format);
  const uint8_t *from = PixelsOf(source) + ptrdiff_t(from_y) * source->pitch + ptrdiff_t(from_x) * bytes;
  uint8_t *to = RowOf(destination, to_y) + ptrdiff_t(to_x) * bytes;
  if (linear || x.step != 65536) return StretchRows({from, source->pitch, to, destination->pitch, y}, bytes, x, linear);
  CopyRows(from + (x.start >> 16) * bytes, source->pitch, to, destination->pitch, size_t(x.count) * size_t(bytes), y);
}

// ---- The public function

static bool Contains(const VYR_Surface *surface, const VYR_Rect &r) {
  return r.x >= 0 && r.y >= 0 && int64_t(r.x) + r.w <= surface->w && int64_t(r.y) + r.h <= surface->h;
}

bool VYR_StretchSurface(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                        const VYR_Rect *destination_rect, VYR_ScaleMode scale_mode) {
  if (!VYR_SurfaceValid(source)) return InvalidParameter("src");
  if (!VYR_SurfaceValid(destination)) return InvalidParameter("dst");
  if (scale_mode < VYR_SCALEMODE_NEAREST || scale_mode > VYR_SCALEMODE_PIXELART) return InvalidParameter("scaleMode");
  bool linear = scale_mode == VYR_SCALEMODE_LINEAR;
  if (linear && !CanFilter(destination->format) && !IsFourCC(destination->format)) return VYR_SetError("Wrong format");
  VYR_Rect from = source_rect ? *source_rect : VYR_Rect{0, 0, source->w, source->h};
  VYR_Rect to = destination_rect ? *destination_rect : VYR_Rect{0, 0, destination->w, destination->h};
  if (!Contains(source, from)) return VYR_SetError("Invalid source blit rectangle");
  if (!Contains(destination, to)) return VYR_SetError("Invalid destination blit rectangle");
  if (to.w <= 0 || to.h <= 0 || from.w <= 0 || from.h <= 0) return true;
  if (!PixelsOf(Inside(source))) return InvalidParameter("src");
  if (!PixelsOf(Inside(destination))) return InvalidParameter("dst");
  if (std::max({from.w, from.h, to.w, to.h}) >= 65536) return VYR_SetError("Size too large for scaling");

  SurfaceView plain(Inside(source));
  return DrawScaled(&plain, from, destination, to, to, scale_mode);
}
