// The plain blit: any flags between any formats of up to four bytes, a pixel at a time. The judge of the faster ones.
// One thread a source surface.
#include "pixels/blit/choose.h"
#include "pixels/blit/pixel.h"

// Draws a blit one pixel at a time: each source pixel is loaded, tested against the colour key,
// turned into an 8-bit colour, modulated, combined with the destination if a blend flag is set,
// and stored. The kind found from the format decides how Side reads and writes, and each surface
// has a Side of its own. Modulation must come before combining, which works with the modulated
// alpha. The loop uses up dst and dst_h of the info it is given.
VYR_BlitPixelKind VYR_GetSlowBlitPixelType(uint32_t format) {
  if (!IsPacked(format)) return VYR_BLITPIXEL_RGB;
  if (BytesOf(format) > 4) return VYR_BLITPIXEL_WIDE;
  if (IsTenBit(format)) return VYR_BLITPIXEL_2101010;
  if (format == VYR_PIXELFORMAT_INDEX8) return VYR_BLITPIXEL_INDEX8;
  return HasAlpha(format) ? VYR_BLITPIXEL_RGBA : VYR_BLITPIXEL_RGB;
}

namespace {

uint32_t Over255(uint32_t value) { return value / 255; }
uint8_t Limit(uint32_t value) { return uint8_t(value > 255 ? 255 : value); }

// What one surface of the blit looks like, and its pixels as colours.
struct Side {
  const VYR_PixelFormatDetails *format;
  const VYR_Palette *palette;
  VYR_BlitPixelKind kind;
  int bytes;

  Side(const VYR_PixelFormatDetails *details, const VYR_Palette *colors)
      : format(details),
        palette(colors),
        kind(VYR_GetSlowBlitPixelType(details->format)),
        bytes(details->bytes_per_pixel) {}

  VYR_Color Read(uint32_t pixel) const {
    auto channel = [pixel](uint32_t mask, int shift, int bits) {
      return VYR_BitExpansionTables[bits][(pixel & mask) >> shift];
    };
    const auto &f = *format;
    switch (kind) {
      case VYR_BLITPIXEL_INDEX8:
        return palette->colors[pixel];
      case VYR_BLITPIXEL_RGB:
      case VYR_BLITPIXEL_RGBA:
        return {channel(f.Rmask, f.Rshift, f.Rbits), channel(f.Gmask, f.Gshift, f.Gbits),
                channel(f.Bmask, f.Bshift, f.Bbits), channel(f.Amask, f.Ashift, f.Abits)};
      case VYR_BLITPIXEL_2101010:
        // The upper eight of ten bits are kept, and the cast drops the channels above them: 1023
        // reads as 255.
        return {uint8_t(pixel >> (f.Rshift + 2)), uint8_t(pixel >> (f.Gshift + 2)), uint8_t(pixel >> (f.Bshift + 2)),
                channel(f.Amask, f.Ashift, f.Abits)};
      default:
        return {};
    }
  }

  uint32_t Write(VYR_Color c) const {
    // Low bits are cut, not rounded: 200 in five bits is 200 >> 3 = 25. A channel of no bits is
    // shifted out whole and adds nothing.
    auto channel = [](uint8_t value, int shift, int bits) { return uint32_t(value >> (8 - bits)) << shift; };
    // Sets the two new low bits unless the value is 0, so that 255 fills all ten bits as 1023 and
    // black stays 0. Read gets the same eight bits back.
    auto wide = [](uint8_t value, int shift) { return uint32_t(value ? value << 2 | 3 : 0) << shift; };
    const auto &f = *format;
    if (kind == VYR_BLITPIXEL_2101010) {
      // The division rounds down, so 84 gives 0, 85 gives 1 and only 255 gives 3.
      uint32_t alpha = f.Amask ? Over255(c.a * 3u) : 3;
      return alpha << 30 | wide(c.r, f.Rshift) | wide(c.g, f.Gshift) | wide(c.b, f.Bshift);
    }
    return channel(c.r, f.Rshift, f.Rbits) | channel(c.g, f.Gshift, f.Gbits) | channel(c.b, f.Bshift, f.Bbits) |
           channel(c.a, f.Ashift, f.Abits);
  }
};

VYR_Color Modulate(VYR_Color c, const VYR_BlitInfo &info) {
  if (info.flags & VYR_BLITFLAG_MODULATE_COLOR) {
    c.r = uint8_t(Over255(c.r * info.r));
    c.g = uint8_t(Over255(c.g * info.g));
    c.b = uint8_t(Over255(c.b * info.b));
  }
  if (info.flags & VYR_BLITFLAG_MODULATE_ALPHA) c.a = uint8_t(Over255(c.a * info.a));
  return c;
}

VYR_Color Combine(VYR_Color s, VYR_Color d, uint32_t flags) {
  if (flags & (VYR_BLITFLAG_BLEND | VYR_BLITFLAG_ADD)) {
    // With colours multiplied by alpha here, the plain modes can share the formulas of the
    // premultiplied ones below.
    s.r = uint8_t(Over255(s.r * s.a));
    s.g = uint8_t(Over255(s.g * s.a));
    s.b = uint8_t(Over255(s.b * s.a));
  }
  uint32_t rest = 255u - s.a;
  auto each = [&](auto combine) { return VYR_Color{combine(s.r, d.r), combine(s.g, d.g), combine(s.b, d.b), d.a}; };
  switch (flags & kBlendFlags) {
    case VYR_BLITFLAG_BLEND:
    case VYR_BLITFLAG_BLEND_PREMULTIPLIED:
      // Red 200 with alpha 128 has become 100 above; over red 100 it gives 100 + 100 * 127 / 255 =
      // 149. The limit matters for premultiplied colours that are larger than their alpha.
      d = each([rest](uint32_t a, uint32_t b) { return Limit(a + Over255(b * rest)); });
      d.a = Limit(s.a + Over255(d.a * rest));
      return d;
    case VYR_BLITFLAG_ADD:
    case VYR_BLITFLAG_ADD_PREMULTIPLIED:
      return each([](uint32_t a, uint32_t b) { return Limit(a + b); });
    case VYR_BLITFLAG_MOD:
      return each([](uint32_t a, uint32_t b) { return Limit(Over255(a * b)); });
    case VYR_BLITFLAG_MUL:
      // The sum passes 255 where a colour is larger than its alpha, hence the limit. Colour 100
      // with alpha 128 over 200 gives (100 + 127) * 200 / 255 = 178.
      return each([rest](uint32_t a, uint32_t b) { return Limit(Over255((a + rest) * b)); });
    default:
      return s;
  }
}

}  // namespace

void VYR_Blit_Slow(VYR_BlitInfo *info) {
  const Side source(info->src_fmt, info->src_pal), destination(info->dst_fmt, info->dst_pal);
  IndexFinder index(info->palette_lookup, info->dst_pal);
  // A pixel of an indexed source is its key as a whole.
  const uint32_t key_mask =
      source.kind == VYR_BLITPIXEL_INDEX8 ? ~0u : source.format->Rmask | source.format->Gmask | source.format->Bmask;
  // The key loses its alpha bits too, or else it might never equal a masked pixel.
  const uint32_t key = info->colorkey & key_mask;
  const bool keyed = info->flags & VYR_BLITFLAG_COLORKEY, blended = info->flags & kBlendFlags;

  Stepper rows(info->src_h, info->dst_h);
  for (; info->dst_h > 0; --info->dst_h, info->dst += info->dst_pitch) {
    const uint8_t *row = info->src + rows.Next() * info->src_pitch;
    uint8_t *to = info->dst;
    Stepper columns(info->src_w, info->dst_w);
    for (int x = 0; x < info->dst_w; ++x, to += destination.bytes) {
      uint32_t pixel = LoadPixel(row + columns.Next() * source.bytes, source.bytes);
      // The column has been stepped already, so a skipped pixel keeps the destination as it was
      // without shifting those after it.
      if (keyed && (pixel & key_mask) == key) continue;
      VYR_Color color = Modulate(source.Read(pixel), *info);
      if (blended) color = Combine(color, destination.Read(LoadPixel(to, destination.bytes)), info->flags);
      if (destination.kind == VYR_BLITPIXEL_INDEX8)
        *to = index.Find(color);
      else
        StorePixel(to, destination.bytes, destination.Write(color));
    }
  }
}
