/* Pixel formats, colour spaces, palettes and colours. */
#ifndef VYR_PIXELS_H
#define VYR_PIXELS_H
#include <stdbool.h>
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Packed formats name their channels from the most significant end of the word; 24-bit and wider ones, from 48 bits
   on, in the order of their memory. X is padding. */
typedef enum VYR_PixelFormat {
  VYR_PIXELFORMAT_UNKNOWN = 0,
  VYR_PIXELFORMAT_INDEX1LSB = 0x11100100,
  VYR_PIXELFORMAT_INDEX1MSB = 0x11200100,
  VYR_PIXELFORMAT_INDEX2LSB = 0x1C100200,
  VYR_PIXELFORMAT_INDEX2MSB = 0x1C200200,
  VYR_PIXELFORMAT_INDEX4LSB = 0x12100400,
  VYR_PIXELFORMAT_INDEX4MSB = 0x12200400,
  VYR_PIXELFORMAT_INDEX8 = 0x13000801,
  VYR_PIXELFORMAT_RGB332 = 0x14110801,
  VYR_PIXELFORMAT_XRGB4444 = 0x15120C02,
  VYR_PIXELFORMAT_XBGR4444 = 0x15520C02,
  VYR_PIXELFORMAT_XRGB1555 = 0x15130F02,
  VYR_PIXELFORMAT_XBGR1555 = 0x15530F02,
  VYR_PIXELFORMAT_ARGB4444 = 0x15321002,
  VYR_PIXELFORMAT_RGBA4444 = 0x15421002,
  VYR_PIXELFORMAT_ABGR4444 = 0x15721002,
  VYR_PIXELFORMAT_BGRA4444 = 0x15821002,
  VYR_PIXELFORMAT_ARGB1555 = 0x15331002,
  VYR_PIXELFORMAT_RGBA5551 = 0x15441002,
  VYR_PIXELFORMAT_ABGR1555 = 0x15731002,
  VYR_PIXELFORMAT_BGRA5551 = 0x15841002,
  VYR_PIXELFORMAT_RGB565 = 0x15151002,
  VYR_PIXELFORMAT_BGR565 = 0x15551002,
  VYR_PIXELFORMAT_XRGB8888 = 0x16161804,
  VYR_PIXELFORMAT_RGBX8888 = 0x16261804,
  VYR_PIXELFORMAT_XBGR8888 = 0x16561804,
  VYR_PIXELFORMAT_BGRX8888 = 0x16661804,
  VYR_PIXELFORMAT_ARGB8888 = 0x16362004,
  VYR_PIXELFORMAT_RGBA8888 = 0x16462004,
  VYR_PIXELFORMAT_ABGR8888 = 0x16762004,
  VYR_PIXELFORMAT_BGRA8888 = 0x16862004,
  VYR_PIXELFORMAT_XRGB2101010 = 0x16172004,
  VYR_PIXELFORMAT_XBGR2101010 = 0x16572004,
  VYR_PIXELFORMAT_ARGB2101010 = 0x16372004,
  VYR_PIXELFORMAT_ABGR2101010 = 0x16772004,
  VYR_PIXELFORMAT_RGB24 = 0x17101803,
  VYR_PIXELFORMAT_BGR24 = 0x17401803,
  VYR_PIXELFORMAT_RGB48 = 0x18103006,
  VYR_PIXELFORMAT_BGR48 = 0x18403006,
  VYR_PIXELFORMAT_RGBA64 = 0x18204008,
  VYR_PIXELFORMAT_ARGB64 = 0x18304008,
  VYR_PIXELFORMAT_BGRA64 = 0x18504008,
  VYR_PIXELFORMAT_ABGR64 = 0x18604008,
  VYR_PIXELFORMAT_RGB48_FLOAT = 0x1A103006,
  VYR_PIXELFORMAT_BGR48_FLOAT = 0x1A403006,
  VYR_PIXELFORMAT_RGBA64_FLOAT = 0x1A204008,
  VYR_PIXELFORMAT_ARGB64_FLOAT = 0x1A304008,
  VYR_PIXELFORMAT_BGRA64_FLOAT = 0x1A504008,
  VYR_PIXELFORMAT_ABGR64_FLOAT = 0x1A604008,
  VYR_PIXELFORMAT_RGB96_FLOAT = 0x1B10600C,
  VYR_PIXELFORMAT_BGR96_FLOAT = 0x1B40600C,
  VYR_PIXELFORMAT_RGBA128_FLOAT = 0x1B208010,
  VYR_PIXELFORMAT_ARGB128_FLOAT = 0x1B308010,
  VYR_PIXELFORMAT_BGRA128_FLOAT = 0x1B508010,
  VYR_PIXELFORMAT_ABGR128_FLOAT = 0x1B608010,
  VYR_PIXELFORMAT_YV12 = 0x32315659,
  VYR_PIXELFORMAT_IYUV = 0x56555949,
  VYR_PIXELFORMAT_YUY2 = 0x32595559,
  VYR_PIXELFORMAT_UYVY = 0x59565955,
  VYR_PIXELFORMAT_YVYU = 0x55595659,
  VYR_PIXELFORMAT_NV12 = 0x3231564E,
  VYR_PIXELFORMAT_NV21 = 0x3132564E,
  VYR_PIXELFORMAT_P010 = 0x30313050,
  VYR_PIXELFORMAT_EXTERNAL_OES = 0x2053454F,
  VYR_PIXELFORMAT_MJPG = 0x47504A4D
} VYR_PixelFormat;

/* The same 32-bit formats by the order of their bytes in memory, on every machine. */
#if defined(__BYTE_ORDER__) && __BYTE_ORDER__ == __ORDER_BIG_ENDIAN__
#define VYR_PIXELFORMAT_RGBA32 VYR_PIXELFORMAT_RGBA8888
#define VYR_PIXELFORMAT_ARGB32 VYR_PIXELFORMAT_ARGB8888
#define VYR_PIXELFORMAT_BGRA32 VYR_PIXELFORMAT_BGRA8888
#define VYR_PIXELFORMAT_ABGR32 VYR_PIXELFORMAT_ABGR8888
#define VYR_PIXELFORMAT_RGBX32 VYR_PIXELFORMAT_RGBX8888
#define VYR_PIXELFORMAT_XRGB32 VYR_PIXELFORMAT_XRGB8888
#define VYR_PIXELFORMAT_BGRX32 VYR_PIXELFORMAT_BGRX8888
#define VYR_PIXELFORMAT_XBGR32 VYR_PIXELFORMAT_XBGR8888
#else
#define VYR_PIXELFORMAT_RGBA32 VYR_PIXELFORMAT_ABGR8888
#define VYR_PIXELFORMAT_ARGB32 VYR_PIXELFORMAT_BGRA8888
#define VYR_PIXELFORMAT_BGRA32 VYR_PIXELFORMAT_ARGB8888
#define VYR_PIXELFORMAT_ABGR32 VYR_PIXELFORMAT_RGBA8888
#define VYR_PIXELFORMAT_RGBX32 VYR_PIXELFORMAT_XBGR8888
#define VYR_PIXELFORMAT_XRGB32 VYR_PIXELFORMAT_BGRX8888
#define VYR_PIXELFORMAT_BGRX32 VYR_PIXELFORMAT_XRGB8888
#define VYR_PIXELFORMAT_XBGR32 VYR_PIXELFORMAT_RGBX8888
#endif

/* Type (1 RGB, 2 video), range (1 limited, 2 full) and chroma location in four bits each, then from bit 10, 5 and 0 on
   the ITU-T H.273 numbers of the primaries, the transfer and the matrix. Others than these can be made so: HD video
   (BT.709, limited) is (VYR_Colorspace)0x21100421. */
typedef enum VYR_Colorspace {
  VYR_COLORSPACE_UNKNOWN = 0,
  VYR_COLORSPACE_SRGB = 0x120005A0,
  VYR_COLORSPACE_SRGB_LINEAR = 0x12000500,
  VYR_COLORSPACE_HDR10 = 0x12002600,
  VYR_COLORSPACE_JPEG = 0x220004C6,
  VYR_COLORSPACE_BT601_LIMITED = 0x211018C6
} VYR_Colorspace;

/* What a format looks like. One shared record for each format: compare the pointers. */
typedef struct VYR_PixelFormatDetails {
  VYR_PixelFormat format;
  uint8_t bits_per_pixel;
  uint8_t bytes_per_pixel;
  uint32_t Rmask, Gmask, Bmask, Amask;
  uint8_t Rbits, Gbits, Bbits, Abits;
  uint8_t Rshift, Gshift, Bshift, Ashift;
} VYR_PixelFormatDetails;

typedef struct VYR_Color {
  uint8_t r, g, b, a;
} VYR_Color;

typedef struct VYR_FColor {
  float r, g, b, a;
} VYR_FColor;

/* Change the colours with VYR_SetPaletteColors, or surfaces won't notice. */
typedef struct VYR_Palette {
  int ncolors;
  VYR_Color *colors;
  uint32_t version;
  int refcount;
} VYR_Palette;

/* "VYR_PIXELFORMAT_RGB565" and so on. */
const char *VYR_GetPixelFormatName(VYR_PixelFormat format);

/* A format's size and channel masks, and back. False or VYR_PIXELFORMAT_UNKNOWN when there is none. */
bool VYR_GetMasksForPixelFormat(VYR_PixelFormat format, int *bits_per_pixel, uint32_t *red, uint32_t *green,
                                uint32_t *blue, uint32_t *alpha);
VYR_PixelFormat VYR_GetPixelFormatForMasks(int bits_per_pixel, uint32_t red, uint32_t green, uint32_t blue,
                                           uint32_t alpha);

/* The format's record, or NULL with an error. The library keeps it. */
const VYR_PixelFormatDetails *VYR_GetPixelFormatDetails(VYR_PixelFormat format);

/* A palette of white colours, or NULL with an error. Surfaces that use it hold references of their own. */
VYR_Palette *VYR_CreatePalette(int ncolors);
void VYR_DestroyPalette(VYR_Palette *palette);

/* Copies colours into a palette; false when not all fit. Copies of a surface share its palette: no other thread may use
   one of them meanwhile. */
bool VYR_SetPaletteColors(VYR_Palette *palette, const VYR_Color *colors, int first, int count);

/* A colour as a pixel value of a format; with a palette, the index of the nearest colour. */
uint32_t VYR_MapRGB(const VYR_PixelFormatDetails *format, const VYR_Palette *palette, uint8_t r, uint8_t g, uint8_t b);
uint32_t VYR_MapRGBA(const VYR_PixelFormatDetails *format, const VYR_Palette *palette, uint8_t r, uint8_t g, uint8_t b,
                     uint8_t a);

/* A pixel value as a colour. Any output may be NULL. */
void VYR_GetRGB(uint32_t value, const VYR_PixelFormatDetails *format, const VYR_Palette *palette, uint8_t *r,
                uint8_t *g, uint8_t *b);
void VYR_GetRGBA(uint32_t value, const VYR_PixelFormatDetails *format, const VYR_Palette *palette, uint8_t *r,
                 uint8_t *g, uint8_t *b, uint8_t *a);

#ifdef __cplusplus
}
#endif
#endif
