// Everything that is written into the video layer. Layers may lie in slow memory: they are written in whole rows or
// large blocks, and never read. One thread a renderer.
#include <vyr3/cpu.h>
#include <vyr3/timer.h>

#include <algorithm>
#include <cstring>

#include "base/bytes.h"
#include "base/wide.h"
#include "overlay_p.h"
#include "rgb16_rows.h"

// Fills the video layer with one colour, or writes pictures into it: surfaces converted to 16 bits
// a pixel, and YCbCr frames that are copied, reordered or packed. Each public function locks the
// layer, writes from its base address on and unlocks it, with a swap except in
// OVL_UpdateDirectYUV. The row buffer in data is scratch memory that they share; the writers of
// frames use it without a check, so OVL_UploadTexture makes it large enough first. Two ways of
// writing converted pixels are timed, and data->upload keeps the result.
static bool OVL_EnsureRowBuffer(VYR_OverlayData *data, size_t size) {
  if (data->row_buffer_size >= size) return true;
  auto *grown = static_cast<uint8_t *>(VYR_AllocateAligned(VYR_GetSIMDAlignment(), size));
  if (!grown) return false;
  // The old buffer goes only once the new one exists, so a failure leaves data as it was. The
  // contents aren't carried over.
  VYR_FreeAligned(data->row_buffer);
  data->row_buffer = grown;
  data->row_buffer_size = size;
  return true;
}

// With a pitch of 0 the same source row is written again and again, which is how OVL_FillOverlay
// paints.
static void OVL_CopyRows(const uint8_t *from, size_t pitch, uint8_t *to, size_t to_pitch, size_t bytes, int rows) {
  // Without gaps on either side all rows go as one block. A negative count must not get here: as
  // size_t it would be huge.
  if (pitch == bytes && to_pitch == bytes && rows > 0) return CopyMem(from, to, bytes * size_t(rows));
  for (; rows > 0; --rows, from += pitch, to += to_pitch) CopyMem(from, to, bytes);
}

namespace {
// The locked layer of 4:2:0 frames.
struct LayerPlanes {
  // The modulo is that of two bytes a pixel, so Y takes half of it, Cb and Cr a quarter each. For
  // 640x480 and a modulo of 1280, Cb starts at 480 * 640 = 307200 and Cr at 307200 + 240 * 320 =
  // 384000.
  LayerPlanes(uint8_t *base, size_t modulo, const LayerPlan &plan)
      : y(base), y_pitch(modulo / 2), pitch(modulo / 4), columns(size_t(plan.w) / 2), rows(plan.h / 2) {
    cb = base + size_t(plan.h) * y_pitch;
    cr = cb + size_t(rows) * pitch;
  }
  uint8_t *y, *cb, *cr;
  size_t y_pitch, pitch, columns;  // the last two of Cb and Cr
  int rows;
};

// Where the samples of a 4:2:0 texture lie. Those of Cb and Cr are step bytes apart.
struct FramePlanes {
  // In the paired formats the second sample lies one byte after the first; otherwise it is in
  // planes[2], with the pitch of planes[1]. For NV21 at left 10 and top 6 the offset is 3 * pitch
  // + 10: cr points there, cb to the next byte.
  FramePlanes(const VYR_SW_YUVTexture &frame, int left, int top) : pitch(size_t(frame.pitches[1])) {
    bool pairs = frame.format == VYR_PIXELFORMAT_NV12 || frame.format == VYR_PIXELFORMAT_NV21;
    bool cb_first = frame.format == VYR_PIXELFORMAT_NV12 || frame.format == VYR_PIXELFORMAT_IYUV;
    step = pairs ? 2 : 1;
    // Dividing before multiplying keeps to whole pairs: a left of 11 gives 5 * 2 = 10.
    size_t offset = size_t(top / 2) * pitch + size_t(left / 2 * step);
    const uint8_t *first = frame.planes[1] + offset, *second = pairs ? first + 1 : frame.planes[2] + offset;
    cb = cb_first ? first : second;
    cr = cb_first ? second : first;
  }
  const uint8_t *cb, *cr;
  size_t pitch;
  int step;
};
}  // namespace

bool OVL_FillOverlay(VYR_OverlayData *data, uint32_t color) {
  const LayerPlan &plan = data->plan;
  size_t row = size_t(plan.w) * 2, modulo;
  // The loop for packed pixels writes four bytes at a time: with a width of 3 the row has 6 bytes,
  // but 8 are written. Done before the lock, so that a failure leaves nothing to unlock.
  if (!OVL_EnsureRowBuffer(data, row + 4)) return false;
  uint8_t *base = OVL_LockOverlay(data, &modulo);
  if (!base) return false;
  int r = color >> 16 & 255, g = color >> 8 & 255, b = color & 255;
  // Fixed point with 8 bits of fraction, 128 being the half that rounds. White gives (220 * 255 +
  // 128) >> 8 = 219, plus 16 is 235; black gives 16. Greys have 128 for Cb and Cr.
  auto y = uint8_t(((66 * r + 129 * g + 25 * b + 128) >> 8) + 16);
  auto cb = uint8_t(((-38 * r - 74 * g + 112 * b + 128) >> 8) + 128);
  auto cr = uint8_t(((112 * r - 94 * g - 18 * b + 128) >> 8) + 128);
  auto fill = [&](uint8_t value, uint8_t *to, size_t pitch, size_t bytes, int rows) {
    memset(data->row_buffer, value, bytes);
    OVL_CopyRows(data->row_buffer, 0, to, pitch, bytes, rows);
  };
  if (plan.format == VSRC_YCbCr420) {
    LayerPlanes planes(base, modulo, plan);
    fill(y, planes.y, planes.y_pitch, size_t(plan.w), plan.h);
    fill(cb, planes.cb, planes.pitch, planes.columns, planes.rows);
    fill(cr, planes.cr, planes.pitch, planes.columns, planes.rows);
  } else {
    // Five bits of red, six of green, five of blue: 0xFF8000 becomes 31 << 11 | 32 << 5 = 0xFC00.
    uint32_t pixel = uint32_t(r >> 3 << 11 | g >> 2 << 5 | b >> 3);
    // Two pixels in one word, lowest byte first, so the packed layer gets Y Cb Y Cr.
    uint32_t pair = plan.format == VSRC_RGB16 ? pixel | pixel << 16 : uint32_t(y | cb << 8 | y << 16 | cr << 24);
    for (size_t i = 0; i < row; i += 4) WriteU32LE(data->row_buffer + i, pair);
    OVL_CopyRows(data->row_buffer, 0, base, modulo, row, plan.h);
  }
  OVL_UnlockAndSwap(data);
  return true;
}

namespace {
// Source and target of one conversion. pitch and modulo are the bytes from one row to the next,
// width is in pixels.
struct Rows {
  VYR_PixelFormat format;
  const uint8_t *from;
  size_t pitch;
  uint8_t *to;
  size_t modulo;
  int width, height;
};
}  // namespace

static void ConvertInPlace(const Rows &rows, decltype(OVL_ConvertRowToRGB16) *convert) {
  for (int y = 0; y < rows.height; ++y)
    convert(rows.format, rows.from + size_t(y) * rows.pitch, rows.to + size_t(y) * rows.modulo, rows.width);
}

// By way of a block that stays in the processor's cache.
static bool ConvertThroughRAM(VYR_OverlayData *data, Rows rows) {
  constexpr size_t kBlock = 16384;
  // Rows in the block start at multiples of 4, as OVL_UploadRGB also demands of a layer that this
  // converter writes to directly. A width of 3 has 6 bytes and a stride of 8.
  size_t bytes = size_t(rows.width) * 2, stride = (bytes + 3) & ~size_t{3};
  // 640 pixels need 1280 bytes, so 12 rows fit. A row longer than the block still goes alone, in a
  // larger buffer. The height must be at least 1, or the bounds of the clamp would cross.
  int most = std::clamp(int(kBlock / stride), 1, rows.height);
  if (!OVL_EnsureRowBuffer(data, size_t(most) * stride)) return false;
  while (rows.height > 0) {
    int count = std::min(most, rows.height);
    ConvertInPlace({rows.format, rows.from, rows.pitch, data->row_buffer, stride, rows.width, count},
                   OVL_ConvertRowToRGB16);
    // Equal distances allow one copy, padding included. The last row ends with its pixels, so that
    // nothing is written past them.
    if (rows.modulo == stride)
      CopyMem(data->row_buffer, rows.to, stride * size_t(count - 1) + bytes);
    else
      OVL_CopyRows(data->row_buffer, stride, rows.to, rows.modulo, bytes, count);
    rows.from += size_t(count) * rows.pitch, rows.to += size_t(count) * rows.modulo, rows.height -= count;
  }
  return true;
}

// The first frames of a layer try both ways in turn; then the faster one stays.
static constexpr int kTestedFrames = 16;
// Keeps the shortest time of each way, so that a frame that was interrupted doesn't decide.
static void CountUpload(VYR_OverlayData *data, bool in_place, uint64_t time) {
  UploadTest &test = data->upload;
  uint64_t &best = in_place ? test.best_in_place : test.best_ram;
  best = std::min(best, time);
  // On a tie the way through RAM stays.
  if (++test.frames == kTestedFrames) test.in_place = test.best_ram > test.best_in_place;
}

// rect chooses the part of the surface; it lands in the layer's upper left corner, unscaled and
// unclipped, so it has to fit the layer.
bool OVL_UploadRGB(VYR_OverlayData *data, VYR_Surface *surface, const VYR_Rect &rect) {
  size_t modulo;
  uint8_t *base = OVL_LockOverlay(data, &modulo);
  if (!base) return false;
  auto *from = static_cast<const uint8_t *>(surface->pixels) + size_t(rect.y) * size_t(surface->pitch) +
               size_t(rect.x) * size_t(BytesOf(surface->format));
  Rows rows = {surface->format, from, size_t(surface->pitch), base, modulo, rect.w, rect.h};
  // The vector converter always writes in place and takes no part in the test.
  if (data->altivec && OVL_HasVectorConverter(surface->format)) {
    ConvertInPlace(rows, OVL_ConvertRowToRGB16Vector);
  } else {
    // Or-ing address and modulo checks both at once: if either isn't a multiple of 4, some row
    // would start unaligned.
    bool testing = data->upload.frames < kTestedFrames, aligned = !((reinterpret_cast<uintptr_t>(base) | modulo) & 3);
    // During the test even frames go through RAM and odd ones in place.
    bool in_place = aligned && (testing ? data->upload.frames & 1 : data->upload.in_place);
    uint64_t start = VYR_GetPerformanceCounter();
    if (in_place) {
      ConvertInPlace(rows, OVL_ConvertRowToRGB16);
    } else if (!ConvertThroughRAM(data, rows)) {
      // This failure comes before the first row is written. The layer must be unlocked all the
      // same, but isn't swapped.
      UnlockVLayer(data->layer);
      return false;
    }
    // testing dates from before the count went up, so the sixteenth frame is still counted, and
    // the choice is traced just once.
    if (testing) CountUpload(data, in_place, VYR_GetPerformanceCounter() - start);
    if (testing && data->upload.frames == kTestedFrames)
      MOS_TRACE("%dx%d written %s", rect.w, rect.h, data->upload.in_place ? "in place" : "through RAM");
  }
  OVL_UnlockAndSwap(data);
  return true;
}

// Y0 Cb Y1 Cr from two pixels in another order.
static void CopyPacked(VYR_OverlayData *data, const VYR_SW_YUVTexture &frame, const VYR_Rect &rect, uint8_t *to,
                       size_t modulo) {
  // Two pixels share four bytes, so rect.x and rect.w have to be even.
  size_t pitch = size_t(frame.pitches[0]), bytes = size_t(rect.w) * 2;
  const uint8_t *from = frame.planes[0] + size_t(rect.y) * pitch + size_t(rect.x) * 2;
  if (frame.format == VYR_PIXELFORMAT_YUY2) return OVL_CopyRows(from, pitch, to, modulo, bytes, rect.h);
  uint8_t *row = data->row_buffer;
  for (int y = 0; y < rect.h; ++y, from += pitch, to += modulo) {
    if (frame.format == VYR_PIXELFORMAT_UYVY) {
      // Cb Y0 Cr Y1: swapping the bytes of each 16 bits gives the layer's order.
      for (size_t i = 0; i < bytes; i += 2) StoreWord(row + i, SwapBytes(LoadWord<uint16_t>(from + i)));
    } else {
      // Y0 Cr Y1 Cb: only the second and fourth bytes change places.
      for (size_t i = 0; i < bytes; i += 4)
        row[i] = from[i], row[i + 1] = from[i + 3], row[i + 2] = from[i + 2], row[i + 3] = from[i + 1];
    }
    CopyMem(row, to, bytes);
  }
}

// Y takes its size from rect, Cb and Cr from the plan, so the two must agree.
static void CopyPlanes(VYR_OverlayData *data, const VYR_SW_YUVTexture &frame, const VYR_Rect &rect, uint8_t *base,
                       size_t modulo) {
  size_t pitch = size_t(frame.pitches[0]);
  const uint8_t *y = frame.planes[0] + size_t(rect.y) * pitch + rect.x;
  FramePlanes from(frame, rect.x, rect.y);
  LayerPlanes to(base, modulo, data->plan);
  OVL_CopyRows(y, pitch, to.y, to.y_pitch, size_t(rect.w), rect.h);
  if (from.step == 1) {
    OVL_CopyRows(from.cb, from.pitch, to.cb, to.pitch, to.columns, to.rows);
    OVL_CopyRows(from.cr, from.pitch, to.cr, to.pitch, to.columns, to.rows);
    return;
  }
  // Both separated rows share the buffer: for a width of 640, Cb takes bytes 0 to 319 and Cr 320
  // to 639.
  uint8_t *cb = data->row_buffer, *cr = cb + to.columns;
  for (int row = 0; row < to.rows; ++row) {
    // FramePlanes has already set cb and cr to their own first samples, so one index serves both
    // orders of a pair.
    for (size_t i = 0; i < to.columns; ++i) cb[i] = from.cb[2 * i], cr[i] = from.cr[2 * i];
    CopyMem(cb, to.cb, to.columns);
    CopyMem(cr, to.cr, to.columns);
    from.cb += from.pitch, from.cr += from.pitch, to.cb += to.pitch, to.cr += to.pitch;
  }
}

// Samples of Cb and Cr are step bytes apart: 1 or 2, for which the compiler finds vectors when it knows them.
WIDE_VECTORS static void PackRow(const uint8_t *y, const uint8_t *cb, const uint8_t *cr, int step,
                                 uint8_t *__restrict to, int pairs) {
  // This step hides the outer one: each call below gets its own loop with a constant.
  auto pack = [&](int step) __attribute__((always_inline)) {
    for (int i = 0; i < pairs; ++i) {
      to[4 * i] = y[2 * i], to[4 * i + 1] = cb[step * i];
      to[4 * i + 2] = y[2 * i + 1], to[4 * i + 3] = cr[step * i];
    }
  };
  step == 1 ? pack(1) : pack(2);
}

// Each row of Cb and Cr serves two rows of the layer.
static void PackPlanes(VYR_OverlayData *data, const VYR_SW_YUVTexture &frame, const VYR_Rect &rect, uint8_t *to,
                       size_t modulo) {
  size_t pitch = size_t(frame.pitches[0]);
  const uint8_t *y = frame.planes[0] + size_t(rect.y) * pitch + rect.x;
  FramePlanes from(frame, rect.x, rect.y);
  for (int row = 0; row < rect.h; ++row, y += pitch, to += modulo) {
    // Rows 0 and 1 read the first row of Cb and Cr, rows 2 and 3 the second. An even rect.y keeps
    // this in line with the frame's own pairs.
    const uint8_t *cb = from.cb + size_t(row / 2) * from.pitch, *cr = from.cr + size_t(row / 2) * from.pitch;
    uint8_t *packed = data->row_buffer;
    PackRow(y, cb, cr, from.step, packed, rect.w / 2);
    CopyMem(packed, to, size_t(rect.w) * 2);
  }
}

bool OVL_UploadTexture(VYR_OverlayData *data, RenderTexture *texture, const VYR_Rect &rect) {
  const VYR_SW_YUVTexture *frame = DataOf(texture)->yuv;
  if (!frame || data->plan.format == VSRC_RGB16) return OVL_UploadRGB(data, OVL_GetTextureSurface(texture), rect);
  size_t modulo;
  // Two bytes a pixel are enough for each of the three writers. The buffer comes first, so that
  // its failure leaves no lock behind.
  uint8_t *base = OVL_EnsureRowBuffer(data, size_t(rect.w) * 2) ? OVL_LockOverlay(data, &modulo) : nullptr;
  if (!base) return false;
  // Planes stay planes on a 4:2:0 layer and are woven together for a packed one.
  auto *write = !HasPlanes(frame->format) ? CopyPacked : data->plan.format == VSRC_YCbCr420 ? CopyPlanes : PackPlanes;
  write(data, *frame, rect, base, modulo);
  OVL_UnlockAndSwap(data);
  return true;
}

// Writes new planes into the texture and into the layer that shows it, in one pass. False means
// that neither was touched, and the caller has to update the texture in another way.
bool OVL_UpdateDirectYUV(VYR_OverlayData *data, RenderTexture *texture, const uint8_t *y, int y_pitch, const uint8_t *u,
                         int u_pitch, const uint8_t *v, int v_pitch) {
  // The layer must show this whole texture, since the planes are written from their first samples
  // on, without an offset.
  bool shown = data->layer && data->plan.mode == kDirect && data->plan.format == VSRC_YCbCr420 &&
               !data->drawing_into_window && !data->composition_drawn && texture == data->direct_texture &&
               SameRect(data->direct_source, {0, 0, texture->w, texture->h});
  if (!shown || (texture->format != VYR_PIXELFORMAT_IYUV && texture->format != VYR_PIXELFORMAT_YV12)) return false;
  size_t modulo;
  uint8_t *base = OVL_LockOverlay(data, &modulo);
  if (!base) return false;
  LayerPlanes to(base, modulo, data->plan);
  // A row at a time into both, while it is in the cache.
  auto copy = [](const uint8_t *from, int from_pitch, uint8_t *staged, int staged_pitch, uint8_t *shown, size_t pitch,
                 size_t bytes, int rows) {
    for (; rows > 0; --rows, from += from_pitch, staged += staged_pitch, shown += pitch) {
      memcpy(staged, from, bytes);
      CopyMem(from, shown, bytes);
    }
  };
  const VYR_SW_YUVTexture &frame = *DataOf(texture)->yuv;
  // IYUV keeps u in planes[1] and v in planes[2], YV12 the reverse; 3 - plane is the other one.
  int plane = texture->format == VYR_PIXELFORMAT_IYUV ? 1 : 2, chroma = frame.pitches[1];
  copy(y, y_pitch, frame.planes[0], frame.pitches[0], to.y, to.y_pitch, size_t(texture->w), texture->h);
  copy(u, u_pitch, frame.planes[plane], chroma, to.cb, to.pitch, to.columns, to.rows);
  copy(v, v_pitch, frame.planes[3 - plane], chroma, to.cr, to.pitch, to.columns, to.rows);
  // Unlocked without a swap. The texture and its generation record what was written.
  UnlockVLayer(data->layer);
  data->direct_update_texture = texture;
  data->direct_update_generation = DataOf(texture)->generation;
  return true;
}
