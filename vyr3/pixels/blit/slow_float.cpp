// The blit between colour spaces and wide formats: each pixel is decoded to linear light, in which 1 is the white of
// SDR pictures, and encoded again. One thread a source surface.
#include <vyr3/number.h>
#include <vyr3/properties.h>
#include <vyr3/string.h>

#include <algorithm>
#include <bit>

#include "pixels/blit/choose.h"
#include "pixels/blit/pixel.h"

// Blits through floating point: each pixel is decoded to linear light, brought to the
// destination's range and primaries by Converter, modulated, combined if a blend flag is set, and
// encoded again. Side knows how one surface stores its colours and holds a table of decoded levels
// that fills as it reads. When Converter has nothing to do and colours are neither blended nor
// modulated, equal encodings can pass without decoding. Keyed pixels are skipped, and without
// blending a repeated pixel is copied from the last result. The half float functions serve the
// 16-bit float formats.
uint16_t VYR_FloatToHalf(float value) {
  const uint32_t bits = std::bit_cast<uint32_t>(value);
  const uint32_t sign = bits >> 16 & 0x8000, fraction = bits & 0x7FFFFF;
  const int exponent = int(bits >> 23 & 0xFF) - 127;
  // Rounds to the nearest; ties go to the even one. A carry into the exponent is right as it is.
  auto round = [](uint32_t number, int shift) {
    const uint32_t half = 1u << (shift - 1), rest = number & (half * 2 - 1);
    number >>= shift;
    return number + (rest > half || (rest == half && number & 1));
  };
  // A NaN keeps its sign and its upper fraction bits. The bit 0x200 is set as well, since a
  // fraction cut to zero would read as infinity.
  if (exponent == 128 && fraction) return uint16_t(sign | 0x7E00 | fraction >> 13);
  // Infinity goes this way too. Numbers just under 65536 do not, but reach the same through the
  // carry: 65520 rounds up from 0x7BFF to 0x7C00.
  if (exponent > 15) return uint16_t(sign | 0x7C00);
  if (exponent >= -14) return uint16_t(sign | round(uint32_t(exponent + 15) << 23 | fraction, 13));
  // A subnormal half has no hidden bit, so it is written out here and shifted to units of 2^-24:
  // 2^-15 has a shift of 14 and becomes 0x200. At exponent -25 only the rounding can give 1; 2^-25
  // itself is a tie and goes to 0.
  if (exponent >= -25) return uint16_t(sign | round(fraction | 0x800000, -exponent - 1));
  return uint16_t(sign);
}

float VYR_HalfToFloat(uint16_t half) {
  const uint32_t sign = uint32_t(half & 0x8000) << 16, exponent = half >> 10 & 31, fraction = half & 0x3FF;
  if (!exponent) {  // subnormal: a multiple of 2^-24
    const float value = float(fraction) * 0x1p-24f;
    return sign ? -value : value;
  }
  // The exponent moves from a bias of 15 to one of 127: 0x3C00 has 15, gets 127 and is 1.0.
  // Exponent 31 becomes 255, which keeps infinities and NaNs what they are.
  return std::bit_cast<float>(sign | (exponent == 31 ? 255 : exponent + 112) << 23 | fraction << 13);
}

namespace {

enum Transfer { kStored = 0, kLinear = 8, kSRGB = 13, kPQ = 16 };
constexpr int kBT2020 = 9;

float Limited(float value) { return value > 0 ? std::min(value, 1.0f) : 0; }  // 0 to 1; not a number is 0
uint32_t Rounded(float value, float most) {                                   // halves go up
  value = Limited(value) * most;
  // Adding 0.5 before the cut could itself round up in a float, so the remainder is compared
  // instead. Half of 255 is 127.5 and gives 128.
  const uint32_t whole = uint32_t(value);
  return whole + (value - float(whole) >= 0.5f);
}

// The curves of video are so close to that of sRGB that screens show both alike.
int TransferOf(VYR_Colorspace colorspace) {
  const int transfer = ColorspaceTransfer(colorspace);
  return transfer == kLinear || transfer == kPQ ? transfer : kSRGB;
}

// One channel between what pixels store and linear light.
float Decode(float value, int transfer, float white) {
  // PQ and linear values are measured against white: with a white of 200, PQ light of 400 nits
  // decodes to 2. kStored falls to the default and passes unchanged.
  switch (transfer) {
    case kSRGB:
      return VYR_sRGBtoLinear(value);
    case kPQ:
      return VYR_PQtoNits(value) / white;
    case kLinear:
      return value / white;
    default:
      return value;
  }
}
float Encode(float value, int transfer, float white) {
  switch (transfer) {
    case kSRGB:
      return VYR_sRGBfromLinear(value);
    case kPQ:
      return VYR_PQfromNits(value * white);
    case kLinear:
      return value * white;
    default:
      return value;
  }
}

// Where the memory of an array format has red, green, blue and alpha. -1: nowhere.
struct Places {
  int8_t r, g, b, a;
};
// The table is indexed by OrderOf, and its places count components, not bytes. An order past its
// end is taken as the first.
Places PlacesOf(uint32_t format) {
  static constexpr Places kPlaces[] = {{0, 1, 2, -1}, {0, 1, 2, -1}, {0, 1, 2, 3}, {1, 2, 3, 0},
                                       {2, 1, 0, -1}, {2, 1, 0, 3},  {3, 2, 1, 0}};
  return kPlaces[OrderOf(format) < 7 ? OrderOf(format) : 0];
}

// A surface of the blit, and its pixels as colours of linear light.
class Side {
 public:
  Side(SurfaceRecord *surface, const VYR_PixelFormatDetails &format, const VYR_Palette *palette)
      : format_(format),
        palette_(palette),
        kind_(VYR_GetSlowBlitPixelType(format.format)),
        transfer_(TransferOf(surface->colorspace)),
        white_(VYR_GetSurfaceSDRWhitePoint(surface, surface->colorspace)) {
    // A negative level is one not decoded yet.
    std::fill(levels_, levels_ + 256, -1.0f);
  }

  // Between equal encodings there is no need for linear light.
  static void StayEncoded(Side &a, Side &b) {
    // This has to come before the first Read, as the table of levels would otherwise mix decoded
    // and stored values. An indexed destination is left out because Write encodes to sRGB for it
    // in any case and so needs linear light.
    if (a.transfer_ == b.transfer_ && a.white_ == b.white_ && !b.indexed()) a.transfer_ = b.transfer_ = kStored;
  }

  int bytes() const { return format_.bytes_per_pixel; }
  bool indexed() const { return kind_ == VYR_BLITPIXEL_INDEX8 || IsIndexed(format_.format); }

  VYR_FColor Read(const uint8_t *from) {
    if (indexed()) return Color(palette_->colors[*from]);
    if (kind_ == VYR_BLITPIXEL_WIDE) return ReadWide(from);
    const uint32_t pixel = LoadPixel(from, bytes());
    if (kind_ == VYR_BLITPIXEL_2101010) return ReadTenBit(pixel);
    auto channel = [pixel](uint32_t mask, int shift, int bits) {
      return VYR_BitExpansionTables[bits][(pixel & mask) >> shift];
    };
    const auto &f = format_;
    return Color({channel(f.Rmask, f.Rshift, f.Rbits), channel(f.Gmask, f.Gshift, f.Gbits),
                  channel(f.Bmask, f.Bshift, f.Bbits), channel(f.Amask, f.Ashift, f.Abits)});
  }

  void Write(uint8_t *to, VYR_FColor c, IndexFinder &finder) const {
    if (indexed()) {  // palettes hold sRGB colours, whatever the surface says
      auto level = [](float value) { return uint8_t(Rounded(VYR_sRGBfromLinear(value), 255)); };
      *to = finder.Find({level(c.r), level(c.g), level(c.b), uint8_t(Rounded(c.a, 255))});
      return;
    }
    // Alpha is a plain share throughout: it is neither encoded nor decoded.
    c = {Encode(c.r, transfer_, white_), Encode(c.g, transfer_, white_), Encode(c.b, transfer_, white_), c.a};
    if (kind_ == VYR_BLITPIXEL_WIDE) return WriteWide(to, c);
    const auto &f = format_;
    if (kind_ == VYR_BLITPIXEL_2101010) {
      const uint32_t alpha = f.Amask ? Rounded(c.a, 3) : 3;
      return StoreWord(to, alpha << 30 | Rounded(c.r, 1023) << f.Rshift | Rounded(c.g, 1023) << f.Gshift |
                               Rounded(c.b, 1023) << f.Bshift);
    }
    // Rounded to eight bits first, then cut to the field: 0.5 becomes 128, and 16 in five bits.
    auto field = [](float value, int shift, int bits) { return Rounded(value, 255) >> (8 - bits) << shift; };
    StorePixel(to, bytes(),
               field(c.r, f.Rshift, f.Rbits) | field(c.g, f.Gshift, f.Gbits) | field(c.b, f.Bshift, f.Bbits) |
                   field(c.a, f.Ashift, f.Abits));
  }

 private:
  // The same few levels come again and again.
  float Level(uint8_t level) {
    float &known = levels_[level];
    if (known < 0) known = Decode(float(level) / 255, transfer_, white_);
    return known;
  }
  VYR_FColor Color(VYR_Color c) { return {Level(c.r), Level(c.g), Level(c.b), float(c.a) / 255}; }

  VYR_FColor Decoded(VYR_FColor c) const {
    return {Decode(c.r, transfer_, white_), Decode(c.g, transfer_, white_), Decode(c.b, transfer_, white_), c.a};
  }

  VYR_FColor ReadTenBit(uint32_t pixel) const {
    auto channel = [pixel](int shift) { return float(pixel >> shift & 1023) / 1023; };
    return Decoded({channel(format_.Rshift), channel(format_.Gshift), channel(format_.Bshift),
                    format_.Amask ? float(pixel >> 30) / 3 : 1});
  }

  float ReadComponent(const uint8_t *from, int place) const {
    switch (TypeOf(format_.format)) {
      case kArrayF16:
        return VYR_HalfToFloat(LoadWord<uint16_t>(from + place * 2));
      case kArrayF32:
        return LoadWord<float>(from + place * 4);
      default:
        return float(LoadWord<uint16_t>(from + place * 2)) / 65535;
    }
  }
  VYR_FColor ReadWide(const uint8_t *from) const {
    const Places p = PlacesOf(format_.format);
    return Decoded({ReadComponent(from, p.r), ReadComponent(from, p.g), ReadComponent(from, p.b),
                    p.a < 0 ? 1 : ReadComponent(from, p.a)});
  }

  void WriteComponent(uint8_t *to, int place, float value) const {
    switch (TypeOf(format_.format)) {
      case kArrayF16:
        // Float formats get the value without a limit, so light above 1 survives; the integers
        // below are held to 0 to 1.
        return StoreWord(to + place * 2, VYR_FloatToHalf(value));
      case kArrayF32:
        return StoreWord(to + place * 4, value);
      default:
        return StoreWord(to + place * 2, uint16_t(Rounded(value, 65535)));
    }
  }
  void WriteWide(uint8_t *to, VYR_FColor c) const {
    const Places p = PlacesOf(format_.format);
    WriteComponent(to, p.r, c.r);
    WriteComponent(to, p.g, c.g);
    WriteComponent(to, p.b, c.b);
    // A place of -1 would lie before the pixel.
    if (p.a >= 0) WriteComponent(to, p.a, c.a);
  }

  const VYR_PixelFormatDetails &format_;
  const VYR_Palette *palette_;
  VYR_BlitPixelKind kind_;
  int transfer_;
  float white_;
  float levels_[256];
};

// Brings colours from the range and primaries of one surface to those of the other.
class Converter {
 public:
  Converter(SurfaceRecord *source, SurfaceRecord *destination) {
    int from = ColorspacePrimaries(source->colorspace);
    const int to = ColorspacePrimaries(destination->colorspace);
    const float bright = VYR_GetSurfaceHDRHeadroom(source, source->colorspace),
                limit = VYR_GetSurfaceHDRHeadroom(destination, destination->colorspace);
    if (limit == 0) {
      // A destination with a headroom of 0 takes over that of the source, as a property that
      // outlasts the blit, and nothing is toned down.
      VYR_SetFloatProperty(VYR_GetSurfaceProperties(destination), VYR_PROP_SURFACE_HDR_HEADROOM, bright);
    } else if (bright > limit) {
      const char *how = VYR_GetStringProperty(VYR_GetSurfaceProperties(source), VYR_PROP_SURFACE_TONEMAP, nullptr);
      // A text such as *=0.5 is a plain factor for red, green and blue. With no text, or with
      // chrome, the curve below is used; other texts tone nothing down.
      if (how && how[0] == '*' && how[1] == '=') {
        scale_ = float(VYR_StringToDouble(how + 2));
      } else if (!how || VYR_CompareStringsCaseless(how, "chrome") == 0) {
        chrome_ = true;
        // These bring the brightest source light exactly to the limit. With bright 4 and limit 2
        // they are 0.125 and 0.5, so light of 4 is scaled by (1 + 0.5) / (1 + 2) = 0.5 and becomes
        // 2, while dark colours change little.
        chrome_a_ = limit / (bright * bright);
        chrome_b_ = 1 / limit;
        tone_matrix_ = VYR_GetColorPrimariesConversionMatrix(from, kBT2020);
        // The colours are in BT.2020 after the curve, so the last matrix has to start from there.
        // Without a tone matrix they stay in the source's primaries.
        if (tone_matrix_) from = kBT2020;
      }
    }
    if (from != to) matrix_ = VYR_GetColorPrimariesConversionMatrix(from, to);
  }

  bool does_nothing() const { return scale_ == 1 && !chrome_ && !matrix_; }

  VYR_FColor operator()(VYR_FColor c) const {
    if (scale_ != 1) Scale(c, scale_);
    if (chrome_) {
      if (tone_matrix_) VYR_ConvertColorPrimaries(&c.r, &c.g, &c.b, tone_matrix_);
      // One factor, taken from the largest channel, keeps the proportions of the three. Black
      // needs none.
      const float most = std::max({c.r, c.g, c.b});
      if (most > 0) Scale(c, (1 + chrome_a_ * most) / (1 + chrome_b_ * most));
    }
    if (matrix_) VYR_ConvertColorPrimaries(&c.r, &c.g, &c.b, matrix_);
    return c;
  }

 private:
  static void Scale(VYR_FColor &c, float factor) { c.r *= factor, c.g *= factor, c.b *= factor; }

  float scale_ = 1, chrome_a_ = 0, chrome_b_ = 0;
  bool chrome_ = false;
  const float *tone_matrix_ = nullptr, *matrix_ = nullptr;
};

VYR_FColor Modulate(VYR_FColor c, const VYR_BlitInfo &info) {
  if (info.flags & VYR_BLITFLAG_MODULATE_COLOR)
    c.r = float(info.r) * c.r / 255, c.g = float(info.g) * c.g / 255, c.b = float(info.b) * c.b / 255;
  if (info.flags & VYR_BLITFLAG_MODULATE_ALPHA) c.a = float(info.a) * c.a / 255;
  return c;
}

VYR_FColor Combine(VYR_FColor s, VYR_FColor d, uint32_t flags) {
  if (flags & (VYR_BLITFLAG_BLEND | VYR_BLITFLAG_ADD) && s.a < 1) s.r *= s.a, s.g *= s.a, s.b *= s.a;
  const float rest = 1 - s.a;
  auto each = [&](auto combine) { return VYR_FColor{combine(s.r, d.r), combine(s.g, d.g), combine(s.b, d.b), d.a}; };
  switch (flags & kBlendFlags) {
    case VYR_BLITFLAG_BLEND:
    case VYR_BLITFLAG_BLEND_PREMULTIPLIED:
      // Sums may pass 1 here; Write limits them for the integer formats.
      d = each([rest](float a, float b) { return a + rest * b; });
      d.a = s.a + rest * d.a;
      return d;
    case VYR_BLITFLAG_ADD:
    case VYR_BLITFLAG_ADD_PREMULTIPLIED:
      return each([](float a, float b) { return a + b; });
    case VYR_BLITFLAG_MOD:
      return each([](float a, float b) { return a * b; });
    case VYR_BLITFLAG_MUL:
      // The same as b * (a + rest): 0.5 with alpha 0.75 over 0.8 gives 0.4 + 0.2 = 0.6.
      return each([rest](float a, float b) { return a * b + b * rest; });
    default:
      return s;
  }
}

}  // namespace

void VYR_Blit_SlowFloat(VYR_BlitInfo *info) {
  const VYR_PixelFormatDetails &format = *info->src_fmt;
  const Converter convert(info->src_surface, info->dst_surface);
  Side source(info->src_surface, format, info->src_pal), destination(info->dst_surface, *info->dst_fmt, info->dst_pal);
  IndexFinder finder(info->palette_lookup, info->dst_pal);
  const int bits = format.bits_per_pixel, bytes = source.bytes();
  const bool blended = info->flags & kBlendFlags;
  // Modulating alpha does not stand in the way, since alpha has no encoding. Blending and colour
  // modulation are done in linear light and need the decoding.
  if (convert.does_nothing() && !blended && !(info->flags & VYR_BLITFLAG_MODULATE_COLOR))
    Side::StayEncoded(source, destination);
  // Colour keys are 32-bit pixel values: wider pixels have none.
  const bool keyed = info->flags & VYR_BLITFLAG_COLORKEY && bytes <= 4;
  const uint32_t key_mask = source.indexed() ? ~0u : format.Rmask | format.Gmask | format.Bmask;

  // A pixel that comes again gives the same result again, unless it is blended.
  uint8_t last[16];
  // Points into the destination at the pixel written for last, so the result needs no copy of its
  // own. Null until the first pixel is done; it stays good from row to row.
  const uint8_t *result = nullptr;

  Stepper rows(info->src_h, info->dst_h);
  uint8_t *row_to = info->dst;
  for (int y = 0; y < info->dst_h; ++y, row_to += info->dst_pitch) {
    const uint8_t *row = info->src + rows.Next() * info->src_pitch;
    uint8_t *to = row_to;
    Stepper columns(info->src_w, info->dst_w);
    for (int x = 0; x < info->dst_w; ++x, to += destination.bytes()) {
      const int64_t column = columns.Next();
      const uint8_t *from = row + column * bytes;
      uint8_t index;
      if (bits < 8) {
        // An index smaller than a byte is taken out into a byte of its own, so that the key test,
        // the comparison and Read see it whole. The offset counts pixels, not bytes.
        index = uint8_t(IndexBits(format.format, info->src_pixel_offset + column).Get(row));
        from = &index;
      }
      if (keyed && !((LoadPixel(from, bytes) ^ info->colorkey) & key_mask)) continue;
      if (!blended) {
        if (result && memcmp(last, from, size_t(bytes)) == 0) {
          memcpy(to, result, size_t(destination.bytes()));
          continue;
        }
        memcpy(last, from, size_t(bytes));
        result = to;
      }
      VYR_FColor color = Modulate(convert(source.Read(from)), *info);
      if (blended) color = Combine(color, destination.Read(to), info->flags);
      destination.Write(to, color, finder);
    }
  }
}
