// Eight pixels at a time for processors with AltiVec. The build compiles this file for that unit. Any thread.
#include "rgb16_rows.h"

#ifdef __ALTIVEC__
#include <algorithm>
#include <cstdint>

#include <altivec.h>
#undef vector
#undef pixel
#undef bool

namespace {
using U8 = __vector unsigned char;
using U16 = __vector unsigned short;
using U32 = __vector unsigned int;

// Which bytes of a pixel in memory are alpha, red, green and blue.
constexpr uint8_t kOrders[][4] = {{0, 1, 2, 3}, {0, 3, 2, 1}, {3, 0, 1, 2}, {3, 2, 1, 0}};

int OrderOf(VYR_PixelFormat format) {
  switch (format) {
    case VYR_PIXELFORMAT_XRGB8888:
    case VYR_PIXELFORMAT_ARGB8888:
      return 0;
    case VYR_PIXELFORMAT_XBGR8888:
    case VYR_PIXELFORMAT_ABGR8888:
      return 1;
    case VYR_PIXELFORMAT_RGBX8888:
    case VYR_PIXELFORMAT_RGBA8888:
      return 2;
    case VYR_PIXELFORMAT_BGRX8888:
    case VYR_PIXELFORMAT_BGRA8888:
      return 3;
    default:
      return -1;
  }
}

U8 Load(const uint8_t *from) { return vec_perm(vec_ld(0, from), vec_ld(15, from), vec_lvsl(0, from)); }

U8 PixelOrder(int order) {
  union {
    uint8_t byte[16];
    U8 all;
  } places;
  for (int i = 0; i < 16; ++i) places.byte[i] = uint8_t(i / 4 * 4 + kOrders[order][i % 4]);
  return places.all;
}

U32 Pack(U32 argb) {
  const U32 red = {0xF800, 0xF800, 0xF800, 0xF800}, green = {0x7E0, 0x7E0, 0x7E0, 0x7E0}, blue = {31, 31, 31, 31};
  const U32 eight = {8, 8, 8, 8}, five = {5, 5, 5, 5}, three = {3, 3, 3, 3};
  return vec_or(vec_or(vec_and(vec_sr(argb, eight), red), vec_and(vec_sr(argb, five), green)),
                vec_and(vec_sr(argb, three), blue));
}

void Convert8888(const uint8_t *from, uint8_t *to, int blocks, int order) {
  const U8 places = PixelOrder(order), low_bytes = {3, 2, 7, 6, 11, 10, 15, 14, 19, 18, 23, 22, 27, 26, 31, 30};
  for (; blocks; --blocks, from += 32, to += 16) {
    U8 first = Load(from), second = Load(from + 16);
    U32 left = Pack(U32(vec_perm(first, first, places))), right = Pack(U32(vec_perm(second, second, places)));
    vec_st(vec_perm(U8(left), U8(right), low_bytes), 0, to);
  }
}

void Convert565(const uint8_t *from, uint8_t *to, int blocks) {
  const U16 eight = {8, 8, 8, 8, 8, 8, 8, 8};
  for (; blocks; --blocks, from += 16, to += 16) vec_st(U8(vec_rl(U16(Load(from)), eight)), 0, to);
}
}  // namespace

bool OVL_HasVectorConverter(VYR_PixelFormat format) { return format == VYR_PIXELFORMAT_RGB565 || OrderOf(format) >= 0; }

void OVL_ConvertRowToRGB16Vector(VYR_PixelFormat format, const void *source, void *destination, int count) {
  auto *from = static_cast<const uint8_t *>(source);
  auto *to = static_cast<uint8_t *>(destination);
  int order = OrderOf(format), bytes = order < 0 ? 2 : 4;
  // Whole blocks are stored where memory has its own.
  int before = std::min(int(-reinterpret_cast<uintptr_t>(to) & 15) / 2, count), blocks = (count - before) / 8;
  if (reinterpret_cast<uintptr_t>(to) & 1) before = count, blocks = 0;
  OVL_ConvertRowToRGB16(format, from, to, before);
  from += before * bytes, to += before * 2;
  if (blocks) order < 0 ? Convert565(from, to, blocks) : Convert8888(from, to, blocks, order);
  OVL_ConvertRowToRGB16(format, from + blocks * 8 * bytes, to + blocks * 16, count - before - blocks * 8);
}

#else

bool OVL_HasVectorConverter(VYR_PixelFormat) { return false; }
void OVL_ConvertRowToRGB16Vector(VYR_PixelFormat format, const void *from, void *to, int count) {
  OVL_ConvertRowToRGB16(format, from, to, count);
}

#endif
