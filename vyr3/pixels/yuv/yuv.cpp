// Layouts of video frames, and conversion from one to another without a detour through RGB. Any thread.
#include <algorithm>

#include "base/numbers.h"
#include "base/owner.h"
#include "planes.h"

#include "base/errors.h"

// Says where the samples of each video format lie, how much memory a frame takes, and turns one
// layout into another of the same colour space. DescribeYUV reduces a format and a pitch to a
// YUVPlanes, and the copying and converting code works from that description instead of the
// format. VYR_ConvertPixels_YUV_to_YUV first refuses what it can't do, then copies equal formats
// with CopyFrame and sends different ones through FrameConverter. A planar frame converted in
// place needs its chroma set aside before that. Calls share no state.
static bool IsPlanar(VYR_PixelFormat format) {
  return format == VYR_PIXELFORMAT_YV12 || format == VYR_PIXELFORMAT_IYUV || format == VYR_PIXELFORMAT_NV12 ||
         format == VYR_PIXELFORMAT_NV21 || format == VYR_PIXELFORMAT_P010;
}
static bool IsPackedYUV(VYR_PixelFormat format) {
  return format == VYR_PIXELFORMAT_YUY2 || format == VYR_PIXELFORMAT_UYVY || format == VYR_PIXELFORMAT_YVYU;
}

// Only works out addresses and touches no sample. The const is cast away so that one struct serves
// sources and destinations; whoever passes a source must not write through it.
bool DescribeYUV(int width, int height, VYR_PixelFormat format, const void *pixels, int pitch, YUVPlanes *planes) {
  auto *base = static_cast<uint8_t *>(const_cast<void *>(pixels));
  uint8_t *chroma = base + ptrdiff_t(pitch) * height;
  // Chroma strides and rows are rounded up. With a pitch of 5 and 3 rows, the first chroma plane
  // starts at byte 15, has 2 rows of 3 bytes, and the second starts at 21.
  int half = (pitch + 1) / 2;
  uint8_t *second = chroma + ptrdiff_t(half) * ((height + 1) / 2);
  switch (format) {
    // Here v lies before u, the other way round than in IYUV.
    case VYR_PIXELFORMAT_YV12:
      *planes = {base, second, chroma, pitch, half, 1, 1, false};
      return true;
    case VYR_PIXELFORMAT_IYUV:
      *planes = {base, chroma, second, pitch, half, 1, 1, false};
      return true;
    // Both chroma samples share one plane, whose stride is the pitch rounded up to an even number:
    // 5 becomes 6.
    case VYR_PIXELFORMAT_NV12:
      *planes = {base, chroma, chroma + 1, pitch, half * 2, 1, 2, false};
      return true;
    case VYR_PIXELFORMAT_NV21:
      *planes = {base, chroma + 1, chroma, pitch, half * 2, 1, 2, false};
      return true;
    // Samples have 2 bytes and chroma pairs 4. For an odd width the chroma row may need more than
    // the pitch: a width of 5 with a pitch of 10 gives a chroma stride of 12.
    case VYR_PIXELFORMAT_P010:
      *planes = {base, chroma, chroma + 2, pitch, std::max((width + 1) / 2 * 4, pitch), 2, 4, false};
      return true;
    // Four bytes hold two pixels: in this format luma is at 0 and 2, u at 1 and v at 3. The two
    // cases below only move these places.
    case VYR_PIXELFORMAT_YUY2:
      *planes = {base, base + 1, base + 3, pitch, pitch, 2, 4, true};
      return true;
    case VYR_PIXELFORMAT_UYVY:
      *planes = {base + 1, base, base + 2, pitch, pitch, 2, 4, true};
      return true;
    case VYR_PIXELFORMAT_YVYU:
      *planes = {base, base + 3, base + 1, pitch, pitch, 2, 4, true};
      return true;
    default:
      return VYR_SetError("GetYUVPlanes(): Unsupported YUV format: %s", VYR_GetPixelFormatName(format));
  }
}

// Hands out no steps, so the caller must know from the format how far apart samples lie. On
// failure the outputs stay as they were.
bool GetYUVPlanes(int width, int height, VYR_PixelFormat format, const void *pixels, int pitch, const uint8_t **y,
                  const uint8_t **u, const uint8_t **v, int *y_stride, int *uv_stride) {
  YUVPlanes planes;
  if (!DescribeYUV(width, height, format, pixels, pitch, &planes)) return false;
  *y = planes.y;
  *u = planes.u;
  *v = planes.v;
  *y_stride = planes.y_stride;
  *uv_stride = planes.uv_stride;
  return true;
}

// Pitch and size in 32 bits, as surfaces hold them.
bool VYR_CalculateYUVSize(VYR_PixelFormat format, int width, int height, size_t *size, size_t *pitch) {
  bool planar = IsPlanar(format);
  uint32_t w = uint32_t(width), h = uint32_t(height), luma = 0, chroma, total;
  // Only planar formats have a luma plane to count. For 5 x 3 pixels it has 15 samples and each
  // chroma plane 3 * 2 = 6, together 27, which agrees with DescribeYUV at a pitch of 5.
  if (planar && !CheckedMultiply(w, h, &luma)) return VYR_SetError("width * height would overflow");
  // Must come before the rounding below, where w + 1 would wrap to 0.
  if (w == ~0u) return VYR_SetError("width + 1 would overflow");
  if (planar && h == ~0u) return VYR_SetError("height + 1 would overflow");
  uint32_t groups = (w + 1) / 2;
  if (!CheckedMultiply(groups, planar ? (h + 1) / 2 : h, &chroma)) return VYR_SetError("width * height would overflow");
  if (IsPackedYUV(format)) {
    // Either output may be null, and the limits that concern just one of them are tested only when
    // it is wanted.
    if (pitch && groups > INT32_MAX / 4) return VYR_SetError("width * 4 would overflow");
    if (size && chroma >= 0x40000000) return VYR_SetError("plane * 4 would overflow");
    if (pitch) *pitch = groups * 4;
    if (size) *size = chroma * 4;
    return true;
  }
  // P010 and formats that are not YUV end here, after the checks on width and height.
  if (!planar || format == VYR_PIXELFORMAT_P010) return NotSupported();
  if (size && !CheckedAdd(luma, chroma, &total)) return VYR_SetError("Y + U would overflow");
  if (size && !CheckedAdd(total, chroma, &total)) return VYR_SetError("Y + U + V would overflow");
  if (pitch) *pitch = w;
  if (size) *size = total;
  return true;
}

namespace {

// Converts row by row through lines of its own, so that a packed frame may be its own destination.
class FrameConverter {
 public:
  // Keeps references to both descriptions and borrows the lines, so all three must outlive it. The
  // lines need 6 * groups bytes: 0 and 1 for u and v, 2 and 3 for those of a second row, 4 and 5
  // together for luma.
  FrameConverter(const YUVPlanes &from, const YUVPlanes &to, int width, int height, uint8_t *lines)
      : from_(from), to_(to), width_(width), height_(height), groups_((width + 1) / 2), lines_(lines) {}

  // Both reads of a row come before its writes. In place, YUY2 to UYVY puts chroma where luma was,
  // so writing earlier would destroy samples still to be read.
  void Run() {
    for (int y = 0; y < height_; ++y) {
      bool chroma = to_.packed || y % 2 == 0;
      uint8_t *luma = Line(4);
      // When luma already lies where it belongs, as in a change from NV12 to NV21 in place with
      // one pitch, it is neither read nor written.
      if (!SameLuma()) ReadLuma(y, luma);
      if (chroma) ReadChroma(y);
      if (!SameLuma()) WriteLuma(y, luma);
      if (chroma) WriteChroma(to_, y, Line(0), Line(1), groups_);
    }
  }

 private:
  uint8_t *Line(int index) const { return lines_ + size_t(index) * groups_; }
  bool SameLuma() const { return from_.y == to_.y && from_.y_stride == to_.y_stride && from_.y_step == to_.y_step; }

  // The last group of a packed row has two samples in any case.
  void ReadLuma(int y, uint8_t *luma) {
    GatherSamples(from_.y + ptrdiff_t(y) * from_.y_stride, from_.y_step, luma, from_.packed ? 2 * groups_ : width_);
    // A packed destination wants a whole last group, so the last sample is repeated. The line has
    // room for 2 * groups.
    if (!from_.packed && width_ % 2) luma[width_] = luma[width_ - 1];
  }
  void WriteLuma(int y, const uint8_t *luma) {
    // A planar row gets just width samples; the repeated one is not written, as it could lie
    // beyond the row.
    ScatterSamples(luma, to_.y + ptrdiff_t(y) * to_.y_stride, to_.y_step, to_.packed ? 2 * groups_ : width_);
  }

  void ReadChroma(int y) {
    ReadChromaRow(y, 0);
    // Two rows are averaged only from packed to planar, where they must share one chroma row. The
    // last row of an odd height has no partner and is taken alone. A planar source gives both
    // packed rows the same chroma.
    if (!from_.packed || to_.packed || y + 1 == height_) return;
    ReadChromaRow(y + 1, 2);
    uint8_t *first = Line(0), *second = Line(2);
    for (int i = 0; i < 2 * groups_; ++i) first[i] = uint8_t((first[i] + second[i]) >> 1);
  }
  void ReadChromaRow(int y, int line) {
    ptrdiff_t offset = ptrdiff_t(from_.ChromaRow(y)) * from_.uv_stride;
    GatherSamples(from_.u + offset, from_.uv_step, Line(line), groups_);
    GatherSamples(from_.v + offset, from_.uv_step, Line(line + 1), groups_);
  }

  const YUVPlanes &from_, &to_;
  int width_, height_, groups_;
  uint8_t *lines_;
};

void CopyRows(const uint8_t *from, int from_stride, uint8_t *to, int to_stride, int bytes, int rows) {
  // memmove allows a row to overlap its own destination. Bytes between the end of a row and the
  // stride are left alone.
  for (; rows > 0; --rows, from += from_stride, to += to_stride) memmove(to, from, size_t(bytes));
}

// Both frames must have the same format, since the steps of the source are used for the
// destination too.
void CopyFrame(const YUVPlanes &from, const YUVPlanes &to, int width, int height) {
  int groups = (width + 1) / 2, chroma_rows = (height + 1) / 2;
  if (from.packed) {
    // The lowest of the three pointers is the start of the row, whichever sample comes first in
    // the format.
    uint8_t *source = std::min({from.y, from.u, from.v}), *target = std::min({to.y, to.u, to.v});
    return CopyRows(source, from.y_stride, target, to.y_stride, 4 * groups, height);
  }
  CopyRows(from.y, from.y_stride, to.y, to.y_stride, width * from.y_step, height);
  if (from.uv_step == 1) {
    CopyRows(from.u, from.uv_stride, to.u, to.uv_stride, groups, chroma_rows);
    CopyRows(from.v, from.uv_stride, to.v, to.uv_stride, groups, chroma_rows);
  } else {
    // Interleaved chroma is moved as whole pairs, 2 bytes each in NV12 and NV21 and 4 in P010.
    CopyRows(std::min(from.u, from.v), from.uv_stride, std::min(to.u, to.v), to.uv_stride, groups * from.uv_step,
             chroma_rows);
  }
}

// Planes that get another order in place are read from a copy.
bool SetChromaAside(YUVPlanes *from, int height, OwnedMemory<uint8_t> *copy) {
  uint8_t *chroma = std::min(from->u, from->v);
  // Covers both chroma planes, or the one with pairs: a pitch of 5 and 3 rows give 3 * 2 * 2 = 12
  // bytes. P010 doesn't come here, as its conversions are refused earlier.
  size_t size = size_t((from->y_stride + 1) / 2) * 2 * ((height + 1) / 2);
  copy->Reset(static_cast<uint8_t *>(VYR_AllocateMemory(size + 1)));
  if (!*copy) return false;
  memcpy(copy->Get(), chroma, size);
  // Keeps the distance of each pointer from the start of the chroma, so strides and steps still
  // hold. Luma goes on pointing into the frame.
  from->u = copy->Get() + (from->u - chroma);
  from->v = copy->Get() + (from->v - chroma);
  return true;
}

}  // namespace

bool VYR_ConvertPixels_YUV_to_YUV(int width, int height, VYR_PixelFormat source_format,
                                  VYR_Colorspace source_colorspace, VYR_PropertiesID, const void *source,
                                  int source_pitch, VYR_PixelFormat destination_format,
                                  VYR_Colorspace destination_colorspace, VYR_PropertiesID, void *destination,
                                  int destination_pitch) {
  if (source_colorspace != destination_colorspace) {
    return VYR_SetError("VYR_ConvertPixels_YUV_to_YUV: colorspace conversion not supported");
  }
  bool in_place = source == destination, same = source_format == destination_format;
  if (in_place && same) return true;
  auto is_known = [](VYR_PixelFormat format) { return IsPlanar(format) || IsPackedYUV(format); };
  const char *from_name = VYR_GetPixelFormatName(source_format), *to_name = VYR_GetPixelFormatName(destination_format);
  if (same && !is_known(source_format)) {
    return VYR_SetError("VYR_ConvertPixels_YUV_to_YUV_Copy: Unsupported YUV format: %s", from_name);
  }
  bool deep = source_format == VYR_PIXELFORMAT_P010 || destination_format == VYR_PIXELFORMAT_P010;
  // P010 can be copied but not changed into another layout, because the converter moves samples of
  // one byte.
  if (!same && (deep || !is_known(source_format) || !is_known(destination_format))) {
    bool planar = IsPlanar(source_format) && IsPlanar(destination_format);
    return VYR_SetError("%s: Unsupported YUV conversion: %s -> %s",
                        planar ? "VYR_ConvertPixels_Planar2x2_to_Planar2x2" : "VYR_ConvertPixels_YUV_to_YUV", from_name,
                        to_name);
  }
  YUVPlanes from, to;
  if (!DescribeYUV(width, height, source_format, source, source_pitch, &from) ||
      !DescribeYUV(width, height, destination_format, destination, destination_pitch, &to)) {
    return false;
  }
  if (same) return CopyFrame(from, to, width, height), true;
  if (in_place && from.packed != to.packed) return VYR_SetError("Can't change YUV plane types in-place");
  // The owner of the copied chroma is declared here because from points into it until Run is done.
  // The size covers the six lines of the converter: for a width of 5 they need 18 bytes of the 20.
  OwnedMemory<uint8_t> chroma, lines(static_cast<uint8_t *>(VYR_AllocateMemory(size_t(width + 1) / 2 * 6 + 2)));
  // Packed frames in place need no copy, since the converter holds a whole row in its lines before
  // it writes.
  if (!lines || (in_place && !from.packed && !SetChromaAside(&from, height, &chroma))) return false;
  FrameConverter(from, to, width, height, lines.Get()).Run();
  return true;
}
