// The whole record of a surface, with its blit map, and what the pixel modules share. One thread a surface.
#pragma once
#include <vyr3/surface.h>

#include "base/errors.h"
#include "base/surface.h"
#include "pixels/format_p.h"

struct ColorMemo;
struct SurfaceRecord;

// Bits of BlitInfo::flags: how the source surface wants to be copied.
enum : uint32_t {
  VYR_BLITFLAG_MODULATE_COLOR = 0x1,
  VYR_BLITFLAG_MODULATE_ALPHA = 0x2,
  VYR_BLITFLAG_BLEND = 0x10,
  VYR_BLITFLAG_BLEND_PREMULTIPLIED = 0x20,
  VYR_BLITFLAG_ADD = 0x40,
  VYR_BLITFLAG_ADD_PREMULTIPLIED = 0x80,
  VYR_BLITFLAG_MOD = 0x100,
  VYR_BLITFLAG_MUL = 0x200,
  VYR_BLITFLAG_COLORKEY = 0x400,
  VYR_BLITFLAG_NEAREST = 0x800,
  VYR_BLITFLAG_RLE_WANTED = 0x1000,
  VYR_BLITFLAG_RLE_COLORKEY = 0x2000,
  VYR_BLITFLAG_RLE_ALPHA = 0x4000,

  kModulateFlags = 0x3,
  kBlendFlags = 0x3F0,
  kRLEFlags = 0x6000,
};

// One blit, as a blit function sees it: dst_h rows of dst_w pixels. The function may use src, dst and dst_h as its
// running cursor. dst_w and dst_h are at least 1.
struct VYR_BlitInfo {
  SurfaceRecord *src_surface;
  uint8_t *src;
  int src_w, src_h, src_pitch, src_skip;
  int src_pixel_offset;  // sources below 8 bits: the pixels of the first byte that come before the first one
  SurfaceRecord *dst_surface;
  uint8_t *dst;
  int dst_w, dst_h, dst_pitch, dst_skip;
  const VYR_PixelFormatDetails *src_fmt;
  const VYR_Palette *src_pal;
  const VYR_PixelFormatDetails *dst_fmt;  // null: the map has to be made anew
  const VYR_Palette *dst_pal;
  uint8_t *palette_map;       // indexed sources: 256 pixels of the destination
  ColorMemo *palette_lookup;  // indexed destinations
  uint32_t flags;             // from here on: settings of the source surface, kept for good
  uint32_t colorkey;
  uint8_t r, g, b, a;
};

using VYR_BlitFunc = void (*)(VYR_BlitInfo *info);
using BlitEntry = bool (*)(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                           const VYR_Rect *destination_rect);

// The choice made for the last destination.
struct VYR_BlitMap {
  int identity;  // the pixels can be copied as they are
  BlitEntry blit;
  void *data;  // the VYR_BlitFunc
  VYR_BlitInfo info;
  PaletteState dst_palette, src_palette;
  VYR_Colorspace dst_colorspace, src_colorspace;
  BlitEntry other_blit;  // the choice for the other state of VYR_BLITFLAG_NEAREST, or null
  void *other_data;
};

enum : uint32_t {
  kSurfaceOfSystem = 0x1,  // a window's framebuffer: VYR_DestroySurface leaves it alone
  kSurfaceOnStack = 0x2,   // the record itself is not freed
  kSurfaceRLEEncoded = 0x4,
};

struct SurfaceRecord : VYR_Surface {
  uint32_t internal_flags;
  VYR_PropertiesID props;
  const VYR_PixelFormatDetails *fmt;
  VYR_Colorspace colorspace;
  VYR_Palette *palette;
  int num_images;
  VYR_Surface **images;
  int locked;
  VYR_Rect clip_rect;  // inside the surface
  VYR_BlitMap map;
  void *saved_pixels;  // while the surface is encoded
  uint8_t *runs;       // the encoded picture
};

inline SurfaceRecord *Inside(VYR_Surface *surface) { return static_cast<SurfaceRecord *>(surface); }

// The pixels for reading, of an encoded surface too. A blit reads its source through this and never locks it: a lock
// would drop the encoding. Who writes pixels needs a SurfaceLock.
inline uint8_t *PixelsOf(const SurfaceRecord *surface) {
  return static_cast<uint8_t *>(surface->pixels ? surface->pixels : surface->saved_pixels);
}

// A second record over a surface's pixels: reads them without the surface's copy settings, and leaves it alone.
class SurfaceView : public SurfaceRecord {
 public:
  explicit SurfaceView(const SurfaceRecord *surface);
  ~SurfaceView();
  SurfaceView(const SurfaceView &) = delete;

 private:
  VYR_PropertiesID borrowed_;
};

void VYR_QuitSurfaces();

bool VYR_SurfaceValid(const VYR_Surface *surface);
bool VYR_InvalidSurfaceError();  // always false

bool VYR_CalculateSurfaceSize(VYR_PixelFormat format, int width, int height, size_t *size, size_t *pitch, bool minimal);
bool VYR_InitializeSurface(SurfaceRecord *record, int width, int height, VYR_PixelFormat format,
                           VYR_Colorspace colorspace, VYR_PropertiesID properties, void *pixels, int pitch,
                           bool on_stack);
// VYR_CreateSurface, for pixels that are written at once: they need no clearing.
VYR_Surface *CreateSurface(int width, int height, VYR_PixelFormat format, bool cleared);
// A new surface with a copy of the pixels.
VYR_Surface *VYR_DuplicatePixels(int width, int height, VYR_PixelFormat format, VYR_Colorspace colorspace,
                                 const void *pixels, int pitch);
void VYR_UpdateSurfaceLockFlag(VYR_Surface *surface);

// The property owns the surface: destroyed when the property goes, also if it can't be set.
bool VYR_SetSurfaceProperty(VYR_PropertiesID properties, const char *name, VYR_Surface *surface);

VYR_Surface *VYR_ConvertSurfaceToFormat(VYR_Surface *surface, const VYR_Rect *rect, VYR_PixelFormat format);

// For pictures whose pixels will be mixed with their neighbours. What a colour key made transparent gets the colour of
// a visible pixel beside it: else the key's own colour would shine through at all edges.
void SpreadVisibleColors(VYR_Surface *picture);
// Gives the colour key of source to a picture that was made of it. filtered: the same in RGBA8888, with transparency in
// place of the key.
bool RestoreKey(VYR_Surface *source, const VYR_Surface *filtered, VYR_Surface *result);

bool VYR_ConvertPixelsAndColorspaceCore(int width, int height, VYR_PixelFormat source_format,
                                        VYR_Colorspace source_colorspace, VYR_PropertiesID source_properties,
                                        const void *source, int source_pitch, VYR_PixelFormat destination_format,
                                        VYR_Colorspace destination_colorspace, VYR_PropertiesID destination_properties,
                                        void *destination, int destination_pitch);

// The image (the surface, an alternate or a reduced copy) that fits a display scale. Destroy it.
VYR_Surface *VYR_GetSurfaceImage(VYR_Surface *surface, float display_scale);

// The rows that a list of rectangles touches; false when there are none.
bool VYR_GetSpanEnclosingRect(int width, int height, int numrects, const VYR_Rect *rects, VYR_Rect *span);

// The checks that every clipped blit begins with.
bool CheckBlit(VYR_Surface *source, VYR_Surface *destination);

// The blit map.
bool VYR_MapSurface(VYR_Surface *source, VYR_Surface *destination);
void VYR_InvalidateMap(VYR_BlitMap *map);
// Switches VYR_BLITFLAG_NEAREST. The map stays valid and keeps its choices for both states.
void SetNearestFlag(VYR_Surface *source, bool nearest);
bool VYR_ChooseBlit(VYR_Surface *source, VYR_Surface *destination);

// Run-length encoding, made and dropped behind the user's back.
bool VYR_RLESurface(VYR_Surface *surface);
void VYR_UnRLESurface(VYR_Surface *surface);
