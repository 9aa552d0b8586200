// See altivec.h. The build compiles this file for the AltiVec unit. One thread a source surface.
#ifdef __ALTIVEC__
#include "pixels/blit/altivec.h"

#include "base/bytes.h"

#include <altivec.h>
#undef vector
#undef pixel
#undef bool

namespace {

using U8 = __vector unsigned char;
using U16 = __vector unsigned short;
using U32 = __vector unsigned int;

// For each byte of four destination pixels: the byte of the four source pixels that it takes, or 16 for the filling.
U8 VYR_AltiVecBlitPermute(const VYR_PixelFormatDetails &from, const VYR_PixelFormatDetails &to) {
  union {
    uint8_t byte[16];
    U8 all;
  } control;
  // Byte 0 of a big-endian word holds its top bits, so a channel at shift s is byte 3 - s / 8.
  // Moving red from shift 16 to shift 0 writes pixel + 1 into control byte pixel + 3.
  for (int pixel = 0; pixel < 16; pixel += 4) {
    auto move = [&](int source, int destination) {
      control.byte[pixel + 3 - destination / 8] = uint8_t(pixel + 3 - source / 8);
    };
    // Indices from 16 up pick from the second operand of vec_perm. Its bytes are all equal here,
    // so any of them will do. The moves below overwrite the bytes that do have a source.
    for (int i = 0; i < 4; ++i) control.byte[pixel + i] = uint8_t(16 + pixel);
    move(from.Rshift, to.Rshift);
    move(from.Gshift, to.Gshift);
    move(from.Bshift, to.Bshift);
    if (from.Amask && to.Amask) move(from.Ashift, to.Ashift);
  }
  return control.all;
}

// Reads 16 bytes from any address by joining the two aligned blocks around them. The offset is 15,
// not 16, so that an aligned address loads its own block twice and doesn't touch the next one.
U8 Load(const uint8_t *from) { return vec_perm(vec_ld(0, from), vec_ld(15, from), vec_lvsl(0, from)); }

// Fetches the source and the destination ahead, for as long as this lives.
template <bool active>
struct Prefetch {
  static constexpr int kHow = 0x02200400;  // 32 blocks of 32 bytes, 1024 apart
  void operator()(const uint8_t *from, uint8_t *to, int ahead) {
    if (active) vec_dst(from + ahead, kHow, 1), vec_dstst(to + ahead, kHow, 2);
  }
  // The streams would run on after the blit, so they are stopped when the object goes out of
  // scope.
  ~Prefetch() {
    if (active) vec_dss(1), vec_dss(2);
  }
};

uint32_t Word(const uint8_t *from) { return LoadWord<uint32_t>(from); }

// One pixel, for the ends of rows.
uint32_t Convert(uint32_t pixel, const VYR_PixelFormatDetails &from, const VYR_PixelFormatDetails &to, uint8_t a) {
  // The opacity stands in for alpha that the source lacks. The mask in the return drops it again
  // when the destination has none, which leaves the padding zero, as the vector path does.
  const uint32_t alpha = from.Amask ? pixel >> from.Ashift & 0xFF : a;
  return (pixel >> from.Rshift & 0xFF) << to.Rshift | (pixel >> from.Gshift & 0xFF) << to.Gshift |
         (pixel >> from.Bshift & 0xFF) << to.Bshift | (alpha << to.Ashift & to.Amask);
}

template <bool keyed, bool fetches>
void Copy(VYR_BlitInfo *info) {
  const VYR_PixelFormatDetails &from = *info->src_fmt, &to = *info->dst_fmt;
  const U8 control = VYR_AltiVecBlitPermute(from, to);
  // Bytes without a source get the opacity if they are new alpha, and 0 if they are padding. This
  // has to agree with Convert, or the ends of a row would differ from its middle.
  const U8 filling = vec_splats(uint8_t(to.Amask && !from.Amask ? info->a : 0));
  // The key is compared by colour alone, so alpha or padding bits can't hide a match.
  const uint32_t colors = from.Rmask | from.Gmask | from.Bmask, key = info->colorkey & colors;
  const U32 all_colors = vec_splats(colors), all_key = vec_splats(key);
  Prefetch<fetches> fetch;

  for (int y = 0; y < info->dst_h; ++y) {
    const uint8_t *source = info->src + y * info->src_pitch;
    uint8_t *destination = info->dst + y * info->dst_pitch;
    int count = info->dst_w;
    auto single = [&] {
      const uint32_t pixel = Word(source);
      if (!keyed || (pixel & colors) != key) StoreWord(destination, Convert(pixel, from, to, info->a));
      source += 4, destination += 4, --count;
    };
    // vec_st ignores the low four bits of the address, so single pixels lead up to a 16-byte
    // boundary. A destination that isn't aligned to 4 bytes never reaches one, and its whole row
    // goes through here.
    while (count && reinterpret_cast<uintptr_t>(destination) & 15) {
      fetch(source, destination, 64);
      single();
    }
    for (; count >= 4; count -= 4, source += 16, destination += 16) {
      fetch(source, destination, 256);
      const U8 pixels = Load(source);
      U8 result = vec_perm(pixels, filling, control);
      if (keyed) {
        // The comparison gives a word of ones for each key pixel, and vec_sel then takes the
        // destination's old bits there.
        const auto is_key = vec_cmpeq(vec_and(U32(pixels), all_colors), all_key);
        result = vec_sel(result, vec_ld(0, destination), U8(is_key));
      }
      vec_st(result, 0, destination);
    }
    while (count) single();
  }
}

}  // namespace

void VYR_Blit_32_32_AltiVec(VYR_BlitInfo *info) { Copy<false, true>(info); }
void VYR_Blit_32_32_AltiVecG5(VYR_BlitInfo *info) { Copy<false, false>(info); }

void VYR_Blit_32_32_KeyAltiVec(VYR_BlitInfo *info) {
  if (info->dst_w <= 15)
    VYR_Blit_N_N_Key(info);
  else
    Copy<true, true>(info);
}

void VYR_Blit_32_RGB565_AltiVec(VYR_BlitInfo *info) {
  const VYR_PixelFormatDetails &from = *info->src_fmt;
  // The masks stay zero, so the top byte of each word is filled with 0. Blue is at shift 0
  // already.
  VYR_PixelFormatDetails argb = {};
  argb.Rshift = 16, argb.Gshift = 8;
  const U8 control = VYR_AltiVecBlitPermute(from, argb), nothing = vec_splats(uint8_t(0));
  const U32 red = vec_splats(0xF800u), green = vec_splats(0x07E0u), blue = vec_splats(0x001Fu);
  const U32 by8 = vec_splats(8u), by5 = vec_splats(5u), by3 = vec_splats(3u);
  auto reduce = [&](const uint8_t *source) {
    const U32 p = U32(vec_perm(Load(source), nothing, control));
    // Each channel moves down to its place in 5-6-5 and loses its low bits. The word 0x00FF8040
    // gives 0xF800, 0x0400 and 0x0008, together 0xFC08.
    return vec_or(vec_or(vec_and(vec_sr(p, by8), red), vec_and(vec_sr(p, by5), green)), vec_and(vec_sr(p, by3), blue));
  };

  for (int y = 0; y < info->dst_h; ++y) {
    const uint8_t *source = info->src + y * info->src_pitch;
    uint8_t *destination = info->dst + y * info->dst_pitch;
    int count = info->dst_w;
    auto single = [&] {
      const uint32_t p = Convert(Word(source), from, argb, 0);
      StoreWord(destination, uint16_t((p >> 8 & 0xF800) | (p >> 5 & 0x07E0) | (p >> 3 & 0x001F)));
      source += 4, destination += 2, --count;
    };
    while (count && reinterpret_cast<uintptr_t>(destination) & 15) single();
    // Eight source pixels are two vectors of words. vec_pack keeps the low half of each word,
    // which makes one vector of 16-bit pixels.
    for (; count >= 8; count -= 8, source += 32, destination += 16)
      vec_st(vec_pack(reduce(source), reduce(source + 16)), 0, reinterpret_cast<uint16_t *>(destination));
    while (count) single();
  }
}
#endif
