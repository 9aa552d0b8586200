// What the number of a pixel format says. Any thread.
#pragma once
#include <vyr3/pixels.h>

// These are the values of bits 24 to 27 of a format. HasAlpha compares them as ranges, so the
// order matters; kIndex2 stands last, apart from the other indexed types.
enum PixelType {
  kIndex1 = 1,
  kIndex4,
  kIndex8,
  kPacked8,
  kPacked16,
  kPacked32,
  kArrayU8,
  kArrayU16,
  kArrayU32,
  kArrayF16,
  kArrayF32,
  kIndex2
};

// The top four bits are 1 here, whereas a printable ASCII character in the top byte makes them at
// least 2.
constexpr bool IsPacked(uint32_t format) { return format >> 28 == 1; }  // not a FourCC
constexpr bool IsFourCC(uint32_t format) { return format && !IsPacked(format); }
constexpr int TypeOf(uint32_t format) { return format >> 24 & 15; }
constexpr int OrderOf(uint32_t format) { return format >> 20 & 15; }
constexpr int LayoutOf(uint32_t format) { return format >> 16 & 15; }
constexpr int BitsOf(uint32_t format) { return format >> 8 & 255; }
// The low byte holds the size, and 0 gives 0. For a FourCC that byte is a character, so the size
// comes from the list.
constexpr int BytesOf(uint32_t format) {
  if (IsPacked(format) || !format) return format & 255;
  return format == VYR_PIXELFORMAT_YUY2 || format == VYR_PIXELFORMAT_UYVY || format == VYR_PIXELFORMAT_YVYU ||
                 format == VYR_PIXELFORMAT_P010
             ? 2
             : 1;
}
// The test for a FourCC is needed: a top byte of 0x32 would otherwise read as type 2, kIndex4.
constexpr bool IsIndexed(uint32_t format) {
  int type = TypeOf(format);
  return IsPacked(format) && (type == kIndex1 || type == kIndex2 || type == kIndex4 || type == kIndex8);
}
constexpr bool IsFloat(uint32_t format) {
  return IsPacked(format) && (TypeOf(format) == kArrayF16 || TypeOf(format) == kArrayF32);
}
constexpr bool IsTenBit(uint32_t format) {
  return IsPacked(format) && TypeOf(format) == kPacked32 && LayoutOf(format) == 7;
}
// The order numbers mean different things for packed and array types: 4 has alpha only in the
// former, 2 only in the latter. Indexed types give false.
constexpr bool HasAlpha(uint32_t format) {
  if (!IsPacked(format)) return false;
  int type = TypeOf(format), order = OrderOf(format);
  if (type >= kPacked8 && type <= kPacked32) return order == 3 || order == 4 || order == 7 || order == 8;
  return type >= kArrayU8 && type <= kArrayF32 && (order == 2 || order == 3 || order == 5 || order == 6);
}
