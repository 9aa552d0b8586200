// Pixel formats: names, masks, and one shared record for each format. Any thread.
#include "pixels/format_p.h"

#include <vyr3/memory.h>
#include <vyr3/mutex.h>

#include <array>
#include <bit>

#include "base/errors.h"
#include "core/hash_table.h"
#include "frame/opener.h"

struct FormatState {
  VYR_InitState started = {};
  VYR_HashTable *details = nullptr;  // of formats without a name -> VYR_PixelFormatDetails
};
static PerOpener<FormatState> formats;

struct Masks {
  uint32_t red, green, blue, alpha;
};

// 8-bit arrays, by the order of their bytes.
static constexpr bool ArrayMasks(uint32_t format, Masks *masks) {
  switch (BytesOf(format) << 4 | OrderOf(format)) {
    case 0x31:
      *masks = {0xFF0000, 0xFF00, 0xFF, 0};
      return true;
    case 0x34:
      *masks = {0xFF, 0xFF00, 0xFF0000, 0};
      return true;
    case 0x42:
      *masks = {0xFF000000, 0xFF0000, 0xFF00, 0xFF};
      return true;
    case 0x43:
      *masks = {0xFF0000, 0xFF00, 0xFF, 0xFF000000};
      return true;
    case 0x45:
      *masks = {0xFF00, 0xFF0000, 0xFF000000, 0xFF};
      return true;
    case 0x46:
      *masks = {0xFF, 0xFF00, 0xFF0000, 0xFF000000};
      return true;
  }
  return false;
}

// Packed formats: the layout says where four channels lie, the order which they are.
static constexpr uint32_t kLayouts[9][4] = {
    {},
    {0, 0xE0, 0x1C, 0x03},
    {0xF000, 0x0F00, 0x00F0, 0x000F},
    {0x8000, 0x7C00, 0x03E0, 0x001F},
    {0xF800, 0x07C0, 0x003E, 0x0001},
    {0, 0xF800, 0x07E0, 0x001F},
    {0xFF000000, 0x00FF0000, 0x0000FF00, 0x000000FF},
    {0xC0000000, 0x3FF00000, 0x000FFC00, 0x000003FF},
    {0xFFC00000, 0x003FF000, 0x00000FFC, 0x00000003},
};
static constexpr bool PackedMasks(uint32_t format, Masks *masks) {
  int layout = LayoutOf(format);
  if (layout < 1 || layout > 8) return false;
  const uint32_t *c = kLayouts[layout];
  switch (OrderOf(format)) {
    case 1:
      *masks = {c[1], c[2], c[3], 0};
      return true;
    case 2:
      *masks = {c[0], c[1], c[2], 0};
      return true;
    case 3:
      *masks = {c[1], c[2], c[3], c[0]};
      return true;
    case 4:
      *masks = {c[0], c[1], c[2], c[3]};
      return true;
    case 5:
      *masks = {c[3], c[2], c[1], 0};
      return true;
    case 6:
      *masks = {c[2], c[1], c[0], 0};
      return true;
    case 7:
      *masks = {c[3], c[2], c[1], c[0]};
      return true;
    case 8:
      *masks = {c[2], c[1], c[0], c[3]};
      return true;
  }
  return false;
}

// False for a packed format that cannot be.
static constexpr bool FindMasks(uint32_t format, int *bits, Masks *masks) {
  *bits = format == VYR_PIXELFORMAT_YUY2 || format == VYR_PIXELFORMAT_UYVY || format == VYR_PIXELFORMAT_YVYU ? 32 : 0;
  *masks = {};
  if (!IsPacked(format)) return true;
  *bits = BytesOf(format) <= 2 ? BitsOf(format) : BytesOf(format) * 8;
  int type = TypeOf(format);
  if (type == kArrayU8) return ArrayMasks(format, masks);
  return type < kPacked8 || type > kPacked32 || PackedMasks(format, masks);
}

bool VYR_GetMasksForPixelFormat(VYR_PixelFormat format, int *bits_per_pixel, uint32_t *red, uint32_t *green,
                                uint32_t *blue, uint32_t *alpha) {
  Masks masks;
  bool known = FindMasks(format, bits_per_pixel, &masks);
  *red = masks.red, *green = masks.green, *blue = masks.blue, *alpha = masks.alpha;
  return known || VYR_SetError("Unknown pixel format");
}

VYR_PixelFormat VYR_GetPixelFormatForMasks(int bits_per_pixel, uint32_t red, uint32_t green, uint32_t blue,
                                           uint32_t alpha) {
  struct Known {
    int bits;
    Masks masks;
    VYR_PixelFormat format;
  };
  static constexpr Known kKnown[] = {
      {8, {0xE0, 0x1C, 0x03, 0}, VYR_PIXELFORMAT_RGB332},
      {12, {0x0F00, 0x00F0, 0x000F, 0}, VYR_PIXELFORMAT_XRGB4444},
      {12, {0x000F, 0x00F0, 0x0F00, 0}, VYR_PIXELFORMAT_XBGR4444},
      {16, {0x7C00, 0x03E0, 0x001F, 0}, VYR_PIXELFORMAT_XRGB1555},
      {16, {0x7C00, 0x03E0, 0x001F, 0x8000}, VYR_PIXELFORMAT_ARGB1555},
      {16, {0x001F, 0x03E0, 0x7C00, 0}, VYR_PIXELFORMAT_XBGR1555},
      {16, {0x001F, 0x03E0, 0x7C00, 0x8000}, VYR_PIXELFORMAT_ABGR1555},
      {16, {0x0F00, 0x00F0, 0x000F, 0xF000}, VYR_PIXELFORMAT_ARGB4444},
      {16, {0xF000, 0x0F00, 0x00F0, 0x000F}, VYR_PIXELFORMAT_RGBA4444},
      {16, {0x000F, 0x00F0, 0x0F00, 0xF000}, VYR_PIXELFORMAT_ABGR4444},
      {16, {0x00F0, 0x0F00, 0xF000, 0x000F}, VYR_PIXELFORMAT_BGRA4444},
      {16, {0xF800, 0x07C0, 0x003E, 0x0001}, VYR_PIXELFORMAT_RGBA5551},
      {16, {0x003E, 0x07C0, 0xF800, 0x0001}, VYR_PIXELFORMAT_BGRA5551},
      {16, {0xF800, 0x07E0, 0x001F, 0}, VYR_PIXELFORMAT_RGB565},
      {16, {0x001F, 0x07E0, 0xF800, 0}, VYR_PIXELFORMAT_BGR565},
      {16, {0x003F, 0x07C0, 0xF800, 0}, VYR_PIXELFORMAT_RGB565},
      {30, {0x3FF00000, 0x000FFC00, 0x000003FF, 0}, VYR_PIXELFORMAT_XRGB2101010},
      {30, {0x000003FF, 0x000FFC00, 0x3FF00000, 0}, VYR_PIXELFORMAT_XBGR2101010},
      {32, {0xFF0000, 0xFF00, 0xFF, 0}, VYR_PIXELFORMAT_XRGB8888},
      {32, {0xFF0000, 0xFF00, 0xFF, 0xFF000000}, VYR_PIXELFORMAT_ARGB8888},
      {32, {0xFF000000, 0xFF0000, 0xFF00, 0}, VYR_PIXELFORMAT_RGBX8888},
      {32, {0xFF000000, 0xFF0000, 0xFF00, 0xFF}, VYR_PIXELFORMAT_RGBA8888},
      {32, {0xFF, 0xFF00, 0xFF0000, 0}, VYR_PIXELFORMAT_XBGR8888},
      {32, {0xFF, 0xFF00, 0xFF0000, 0xFF000000}, VYR_PIXELFORMAT_ABGR8888},
      {32, {0xFF00, 0xFF0000, 0xFF000000, 0}, VYR_PIXELFORMAT_BGRX8888},
      {32, {0xFF00, 0xFF0000, 0xFF000000, 0xFF}, VYR_PIXELFORMAT_BGRA8888},
      {32, {0x3FF00000, 0x000FFC00, 0x000003FF, 0}, VYR_PIXELFORMAT_XRGB2101010},
      {32, {0x3FF00000, 0x000FFC00, 0x000003FF, 0xC0000000}, VYR_PIXELFORMAT_ARGB2101010},
      {32, {0x000003FF, 0x000FFC00, 0x3FF00000, 0}, VYR_PIXELFORMAT_XBGR2101010},
      {32, {0x000003FF, 0x000FFC00, 0x3FF00000, 0xC0000000}, VYR_PIXELFORMAT_ABGR2101010},
  };
  int bits = bits_per_pixel == 15 && red ? 16 : bits_per_pixel;
  for (const Known &known : kKnown)
    if (known.bits == bits && known.masks.red == red && known.masks.green == green && known.masks.blue == blue &&
        known.masks.alpha == alpha)
      return known.format;
  switch (bits_per_pixel) {
    case 1:
      return VYR_PIXELFORMAT_INDEX1MSB;
    case 2:
      return VYR_PIXELFORMAT_INDEX2MSB;
    case 4:
      return VYR_PIXELFORMAT_INDEX4MSB;
    case 8:
      return VYR_PIXELFORMAT_INDEX8;
    case 24:
      if (red == 0xFF) return VYR_PIXELFORMAT_BGR24;
      return red == 0xFF0000 || !red ? VYR_PIXELFORMAT_RGB24 : VYR_PIXELFORMAT_UNKNOWN;
  }
  if (red) return VYR_PIXELFORMAT_UNKNOWN;
  switch (bits_per_pixel) {
    case 12:
      return VYR_PIXELFORMAT_XRGB4444;
    case 15:
      return VYR_PIXELFORMAT_XRGB1555;
    case 16:
      return VYR_PIXELFORMAT_RGB565;
    case 32:
      return VYR_PIXELFORMAT_XRGB8888;
  }
  return VYR_PIXELFORMAT_UNKNOWN;
}

static constexpr void DescribeChannel(uint32_t mask, uint8_t *bits, uint8_t *shift) {
  *shift = mask ? uint8_t(std::countr_zero(mask)) : 0;
  *bits = mask ? uint8_t(std::countr_one(mask >> *shift)) : 0;
}

static constexpr bool Describe(VYR_PixelFormat format, VYR_PixelFormatDetails *details) {
  int bits = 0;
  Masks masks = {};
  if (!FindMasks(format, &bits, &masks)) return false;
  details->format = format;
  details->bits_per_pixel = uint8_t(bits);
  details->bytes_per_pixel = uint8_t((bits + 7) / 8);
  details->Rmask = masks.red, details->Gmask = masks.green, details->Bmask = masks.blue, details->Amask = masks.alpha;
  DescribeChannel(masks.red, &details->Rbits, &details->Rshift);
  DescribeChannel(masks.green, &details->Gbits, &details->Gshift);
  DescribeChannel(masks.blue, &details->Bbits, &details->Bshift);
  DescribeChannel(masks.alpha, &details->Abits, &details->Ashift);
  return true;
}

// The formats that have a name. Their records are there for good: a surface may outlive VYR_Quit.
struct NamedFormat {
  VYR_PixelFormatDetails details;
  const char *name;
  constexpr NamedFormat(VYR_PixelFormat format, const char *text) : details(), name(text) {
    Describe(format, &details);
  }
};
#define NAMED(format) \
  { format, #format }
static constexpr NamedFormat kNamedFormats[] = {
    NAMED(VYR_PIXELFORMAT_INDEX1LSB),     NAMED(VYR_PIXELFORMAT_INDEX1MSB),     NAMED(VYR_PIXELFORMAT_INDEX2LSB),
    NAMED(VYR_PIXELFORMAT_INDEX2MSB),     NAMED(VYR_PIXELFORMAT_INDEX4LSB),     NAMED(VYR_PIXELFORMAT_INDEX4MSB),
    NAMED(VYR_PIXELFORMAT_INDEX8),        NAMED(VYR_PIXELFORMAT_RGB332),        NAMED(VYR_PIXELFORMAT_XRGB4444),
    NAMED(VYR_PIXELFORMAT_XBGR4444),      NAMED(VYR_PIXELFORMAT_XRGB1555),      NAMED(VYR_PIXELFORMAT_XBGR1555),
    NAMED(VYR_PIXELFORMAT_ARGB4444),      NAMED(VYR_PIXELFORMAT_RGBA4444),      NAMED(VYR_PIXELFORMAT_ABGR4444),
    NAMED(VYR_PIXELFORMAT_BGRA4444),      NAMED(VYR_PIXELFORMAT_ARGB1555),      NAMED(VYR_PIXELFORMAT_RGBA5551),
    NAMED(VYR_PIXELFORMAT_ABGR1555),      NAMED(VYR_PIXELFORMAT_BGRA5551),      NAMED(VYR_PIXELFORMAT_RGB565),
    NAMED(VYR_PIXELFORMAT_BGR565),        NAMED(VYR_PIXELFORMAT_XRGB8888),      NAMED(VYR_PIXELFORMAT_RGBX8888),
    NAMED(VYR_PIXELFORMAT_XBGR8888),      NAMED(VYR_PIXELFORMAT_BGRX8888),      NAMED(VYR_PIXELFORMAT_ARGB8888),
    NAMED(VYR_PIXELFORMAT_RGBA8888),      NAMED(VYR_PIXELFORMAT_ABGR8888),      NAMED(VYR_PIXELFORMAT_BGRA8888),
    NAMED(VYR_PIXELFORMAT_XRGB2101010),   NAMED(VYR_PIXELFORMAT_XBGR2101010),   NAMED(VYR_PIXELFORMAT_ARGB2101010),
    NAMED(VYR_PIXELFORMAT_ABGR2101010),   NAMED(VYR_PIXELFORMAT_RGB24),         NAMED(VYR_PIXELFORMAT_BGR24),
    NAMED(VYR_PIXELFORMAT_RGB48),         NAMED(VYR_PIXELFORMAT_BGR48),         NAMED(VYR_PIXELFORMAT_RGBA64),
    NAMED(VYR_PIXELFORMAT_ARGB64),        NAMED(VYR_PIXELFORMAT_BGRA64),        NAMED(VYR_PIXELFORMAT_ABGR64),
    NAMED(VYR_PIXELFORMAT_RGB48_FLOAT),   NAMED(VYR_PIXELFORMAT_BGR48_FLOAT),   NAMED(VYR_PIXELFORMAT_RGBA64_FLOAT),
    NAMED(VYR_PIXELFORMAT_ARGB64_FLOAT),  NAMED(VYR_PIXELFORMAT_BGRA64_FLOAT),  NAMED(VYR_PIXELFORMAT_ABGR64_FLOAT),
    NAMED(VYR_PIXELFORMAT_RGB96_FLOAT),   NAMED(VYR_PIXELFORMAT_BGR96_FLOAT),   NAMED(VYR_PIXELFORMAT_RGBA128_FLOAT),
    NAMED(VYR_PIXELFORMAT_ARGB128_FLOAT), NAMED(VYR_PIXELFORMAT_BGRA128_FLOAT), NAMED(VYR_PIXELFORMAT_ABGR128_FLOAT),
    NAMED(VYR_PIXELFORMAT_YV12),          NAMED(VYR_PIXELFORMAT_IYUV),          NAMED(VYR_PIXELFORMAT_YUY2),
    NAMED(VYR_PIXELFORMAT_UYVY),          NAMED(VYR_PIXELFORMAT_YVYU),          NAMED(VYR_PIXELFORMAT_NV12),
    NAMED(VYR_PIXELFORMAT_NV21),          NAMED(VYR_PIXELFORMAT_P010),          NAMED(VYR_PIXELFORMAT_EXTERNAL_OES),
    NAMED(VYR_PIXELFORMAT_MJPG),
};
#undef NAMED

static const NamedFormat *FindNamed(VYR_PixelFormat format) {
  for (const NamedFormat &named : kNamedFormats)
    if (named.details.format == format) return &named;
  return nullptr;
}

// Packed codes without a name: blits can read them when only the order differs from a named one, or when four bytes
// stand side by side. Others, such as colours of 10 bits with the alpha below them, would lead them astray.
static bool IsReadable(VYR_PixelFormat format) {
  constexpr uint32_t kOrder = 0xF00000, kFourBytes = 0x17002004;
  for (const NamedFormat &named : kNamedFormats)
    if (!((named.details.format ^ format) & ~kOrder)) return true;
  return (format & ~kOrder) == kFourBytes;
}

const char *VYR_GetPixelFormatName(VYR_PixelFormat format) {
  const NamedFormat *named = FindNamed(format);
  return named ? named->name : "VYR_PIXELFORMAT_UNKNOWN";
}

static const VYR_PixelFormatDetails *FindDetails(VYR_PixelFormat format) {
  const void *found = nullptr;
  VYR_FindInHashTable(formats->details, HashNumber(format), &found);
  return static_cast<const VYR_PixelFormatDetails *>(found);
}

const VYR_PixelFormatDetails *VYR_GetPixelFormatDetails(VYR_PixelFormat format) {
  if (const NamedFormat *named = FindNamed(format)) return &named->details;
  if (VYR_ShouldInit(&formats->started)) {
    formats->details = VYR_CreateHashTable(0, true, VYR_HashID, VYR_KeyMatchID, VYR_DestroyHashValue, nullptr);
    VYR_SetInitialized(&formats->started, formats->details != nullptr);
  }
  if (!formats->details) return nullptr;
  if (const VYR_PixelFormatDetails *found = FindDetails(format)) return found;

  auto *details = static_cast<VYR_PixelFormatDetails *>(VYR_AllocateZeroedMemory(1, sizeof(VYR_PixelFormatDetails)));
  if (!details) return nullptr;
  if ((IsPacked(format) && !IsReadable(format)) || !Describe(format, details)) {
    VYR_FreeMemory(details);
    VYR_SetError("Unknown pixel format");
    return nullptr;
  }
  if (VYR_InsertIntoHashTable(formats->details, HashNumber(format), details, false)) return details;
  VYR_FreeMemory(details);  // another thread was faster, or there is no memory
  return FindDetails(format);
}

void VYR_QuitPixelFormatDetails() {
  if (!VYR_ShouldQuit(&formats->started)) return;
  VYR_DestroyHashTable(formats->details);
  formats->details = nullptr;
  VYR_SetInitialized(&formats->started, false);
}

// Repeats the bits of each value from the top down until 8 bits are full.
template <int Bits>
static constexpr auto kExpansion = [] {
  std::array<uint8_t, 1 << Bits> table{};
  for (int value = 0; value < 1 << Bits; value++) {
    int wide = Bits ? 0 : 255;
    for (int shift = 8 - Bits; Bits && shift > -Bits; shift -= Bits)
      wide |= shift >= 0 ? value << shift : value >> -shift;
    table[value] = uint8_t(wide);
  }
  return table;
}();

const uint8_t *const VYR_BitExpansionTables[9] = {kExpansion<0>.data(), kExpansion<1>.data(), kExpansion<2>.data(),
                                                  kExpansion<3>.data(), kExpansion<4>.data(), kExpansion<5>.data(),
                                                  kExpansion<6>.data(), kExpansion<7>.data(), kExpansion<8>.data()};
