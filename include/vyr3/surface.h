/* Surfaces: pictures in memory, and the ways to copy, convert and scale them. Any thread, but one at a time for each
   surface, even if it is only copied from. A bool is false with an error when the call failed.

   Surfaces of 1, 2 or 4 bits a pixel, which picture files of few colours become, can't be mirrored, turned, tinted or
   blended as they are. Convert them first (VYR_ConvertSurface to VYR_PIXELFORMAT_ARGB8888), or use a texture. */
#ifndef VYR_SURFACE_H
#define VYR_SURFACE_H
#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <vyr3/iostream.h>
#include <vyr3/pixels.h>
#include <vyr3/properties.h>
#include <vyr3/rect.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Bits of VYR_Surface.flags. */
#define VYR_SURFACE_CALLER_PIXELS 0x1u /* the pixels belong to the application */
#define VYR_SURFACE_MUST_LOCK 0x2u     /* lock the surface before you touch its pixels */
#define VYR_SURFACE_LOCKED 0x4u
#define VYR_SURFACE_ALIGNED 0x8u

/* The fields are for reading. What lies behind them belongs to the library. */
typedef struct VYR_Surface {
  uint32_t flags;
  VYR_PixelFormat format;
  int w, h;
  int pitch; /* bytes from one row to the next */
  void *pixels;
  int refcount;
  void *reserved;
} VYR_Surface;

/* What a colour d becomes when a colour s with the alpha a is drawn on it. The alpha of d changes with VYR_BLEND_NONE
   and the two named ALPHA only. */
typedef enum VYR_BlendMode {
  VYR_BLEND_NONE = 0,                 /* s */
  VYR_BLEND_ALPHA = 1,                /* s * a + d * (1 - a) */
  VYR_BLEND_ADD = 2,                  /* s * a + d */
  VYR_BLEND_MODULATE = 4,             /* s * d */
  VYR_BLEND_MULTIPLY = 8,             /* s * d + d * (1 - a) */
  VYR_BLEND_ALPHA_PREMULTIPLIED = 16, /* s + d * (1 - a) */
  VYR_BLEND_ADD_PREMULTIPLIED = 32,   /* s + d */
  VYR_BLEND_INVALID = 0x7FFFFFFF
} VYR_BlendMode;

typedef enum VYR_ScaleMode {
  VYR_SCALEMODE_INVALID = -1,
  VYR_SCALEMODE_NEAREST,
  VYR_SCALEMODE_LINEAR,
  VYR_SCALEMODE_PIXELART
} VYR_ScaleMode;

/* Both together turn a picture by 180 degrees. */
typedef enum VYR_FlipMode {
  VYR_FLIP_NONE,
  VYR_FLIP_HORIZONTAL,
  VYR_FLIP_VERTICAL,
  VYR_FLIP_HORIZONTAL_AND_VERTICAL
} VYR_FlipMode;

#define VYR_PROP_SURFACE_SDR_WHITE_POINT "VYR.surface.SDR_white_point"
#define VYR_PROP_SURFACE_HDR_HEADROOM "VYR.surface.HDR_headroom"
#define VYR_PROP_SURFACE_TONEMAP "VYR.surface.tonemap"
#define VYR_PROP_SURFACE_ROTATION "VYR.surface.rotation"

/* A new surface with all pixels 0, or NULL with an error. Destroy it with VYR_DestroySurface. */
VYR_Surface *VYR_CreateSurface(int width, int height, VYR_PixelFormat format);

/* The same over pixels of the caller, who frees them after the surface. */
VYR_Surface *VYR_CreateSurfaceFrom(int width, int height, VYR_PixelFormat format, void *pixels, int pitch);

/* Drops one reference; the last one frees the surface. NULL is ignored. */
void VYR_DestroySurface(VYR_Surface *surface);

/* The surface's own properties, or 0 with an error. */
VYR_PropertiesID VYR_GetSurfaceProperties(VYR_Surface *surface);

/* Between these two, pixels may be read and written. Only needed with VYR_SURFACE_MUST_LOCK. */
bool VYR_LockSurface(VYR_Surface *surface);
void VYR_UnlockSurface(VYR_Surface *surface);

bool VYR_SetSurfaceColorspace(VYR_Surface *surface, VYR_Colorspace colorspace);
VYR_Colorspace VYR_GetSurfaceColorspace(VYR_Surface *surface);

/* Indexed surfaces need a palette; the surface takes a reference of its own. */
VYR_Palette *VYR_CreateSurfacePalette(VYR_Surface *surface);
bool VYR_SetSurfacePalette(VYR_Surface *surface, VYR_Palette *palette);
VYR_Palette *VYR_GetSurfacePalette(VYR_Surface *surface);

/* The same picture in other sizes, for other display scales. */
bool VYR_AddSurfaceAlternateImage(VYR_Surface *surface, VYR_Surface *image);
bool VYR_SurfaceHasAlternateImages(VYR_Surface *surface);
/* The surface and its alternates, then NULL. Free the array with VYR_FreeMemory, but not the images. */
VYR_Surface **VYR_GetSurfaceImages(VYR_Surface *surface, int *count);
void VYR_RemoveSurfaceAlternateImages(VYR_Surface *surface);

/* How the surface is copied to others: without the pixels that have the key's value, and with its colours multiplied by
   color and alpha mod. Getters write to outputs that are not NULL. */
bool VYR_SetSurfaceRLE(VYR_Surface *surface, bool enabled);
bool VYR_SurfaceHasRLE(VYR_Surface *surface);
bool VYR_SetSurfaceColorKey(VYR_Surface *surface, bool enabled, uint32_t key);
bool VYR_SurfaceHasColorKey(VYR_Surface *surface);
bool VYR_GetSurfaceColorKey(VYR_Surface *surface, uint32_t *key);
bool VYR_SetSurfaceColorMod(VYR_Surface *surface, uint8_t r, uint8_t g, uint8_t b);
bool VYR_GetSurfaceColorMod(VYR_Surface *surface, uint8_t *r, uint8_t *g, uint8_t *b);
bool VYR_SetSurfaceAlphaMod(VYR_Surface *surface, uint8_t alpha);
bool VYR_GetSurfaceAlphaMod(VYR_Surface *surface, uint8_t *alpha);
bool VYR_SetSurfaceBlendMode(VYR_Surface *surface, VYR_BlendMode mode);
bool VYR_GetSurfaceBlendMode(VYR_Surface *surface, VYR_BlendMode *mode);

/* Where the surface may be drawn on; NULL: everywhere. False when nothing is left. */
bool VYR_SetSurfaceClipRect(VYR_Surface *surface, const VYR_Rect *rect);
bool VYR_GetSurfaceClipRect(VYR_Surface *surface, VYR_Rect *rect);

/* Copies a part of one surface to another, neither of them locked. NULL rectangles mean the whole surface. The unscaled
   copy takes only the place from destination_rect. */
bool VYR_BlitSurface(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                     const VYR_Rect *destination_rect);
bool VYR_BlitSurfaceScaled(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                           const VYR_Rect *destination_rect, VYR_ScaleMode scale_mode);
bool VYR_BlitSurfaceTiled(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                          const VYR_Rect *destination_rect);
bool VYR_BlitSurfaceTiledWithScale(VYR_Surface *source, const VYR_Rect *source_rect, float scale,
                                   VYR_ScaleMode scale_mode, VYR_Surface *destination,
                                   const VYR_Rect *destination_rect);

/* Copies a frame of nine parts: the corners keep their size times scale, edges and centre stretch. */
bool VYR_BlitSurface9Grid(VYR_Surface *source, const VYR_Rect *source_rect, int left_width, int right_width,
                          int top_height, int bottom_height, float scale, VYR_ScaleMode scale_mode,
                          VYR_Surface *destination, const VYR_Rect *destination_rect);

/* Without checks and clipping: the rectangles must lie inside the surfaces. */
bool VYR_BlitSurfaceUnchecked(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                              const VYR_Rect *destination_rect);
bool VYR_BlitSurfaceUncheckedScaled(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                                    const VYR_Rect *destination_rect, VYR_ScaleMode scale_mode);

/* Scales without blending, keys and clip rectangles. Linear only for formats of four bytes with 8-bit channels. */
bool VYR_StretchSurface(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                        const VYR_Rect *destination_rect, VYR_ScaleMode scale_mode);

/* New surfaces, or NULL with an error. properties: the new one's VYR_PROP_SURFACE_SDR_WHITE_POINT and HDR_HEADROOM, or
   0. */
VYR_Surface *VYR_DuplicateSurface(VYR_Surface *surface);
VYR_Surface *VYR_ScaleSurface(VYR_Surface *surface, int width, int height, VYR_ScaleMode scale_mode);
VYR_Surface *VYR_ConvertSurface(VYR_Surface *surface, VYR_PixelFormat format);
VYR_Surface *VYR_ConvertSurfaceAndColorspace(VYR_Surface *surface, VYR_PixelFormat format, const VYR_Palette *palette,
                                             VYR_Colorspace colorspace, VYR_PropertiesID properties);
/* Clockwise by degrees; as large as that takes. Indices of fewer than 8 bits become VYR_PIXELFORMAT_INDEX8. */
VYR_Surface *VYR_RotateSurface(VYR_Surface *surface, float angle);

/* Converts a block of pixels in memory. */
bool VYR_ConvertPixels(int width, int height, VYR_PixelFormat source_format, const void *source, int source_pitch,
                       VYR_PixelFormat destination_format, void *destination, int destination_pitch);
bool VYR_ConvertPixelsAndColorspace(int width, int height, VYR_PixelFormat source_format,
                                    VYR_Colorspace source_colorspace, VYR_PropertiesID source_properties,
                                    const void *source, int source_pitch, VYR_PixelFormat destination_format,
                                    VYR_Colorspace destination_colorspace, VYR_PropertiesID destination_properties,
                                    void *destination, int destination_pitch);
bool VYR_PremultiplyAlpha(int width, int height, VYR_PixelFormat source_format, const void *source, int source_pitch,
                          VYR_PixelFormat destination_format, void *destination, int destination_pitch, bool linear);
bool VYR_PremultiplySurfaceAlpha(VYR_Surface *surface, bool linear);

/* Fill with a pixel value of the surface's format, NULL: the whole clip rectangle. Surfaces with more than 4 bytes or
   1 bit a pixel are refused, and parts of those with 4 bits. VYR_ClearSurface fills all of any surface with a colour,
   whatever the clip rectangle. */
bool VYR_FillSurfaceRect(VYR_Surface *surface, const VYR_Rect *rect, uint32_t color);
bool VYR_FillSurfaceRects(VYR_Surface *surface, const VYR_Rect *rects, int count, uint32_t color);
bool VYR_ClearSurface(VYR_Surface *surface, float r, float g, float b, float a);

/* In place. */
bool VYR_FlipSurface(VYR_Surface *surface, VYR_FlipMode mode);

uint32_t VYR_MapSurfaceRGB(VYR_Surface *surface, uint8_t r, uint8_t g, uint8_t b);
uint32_t VYR_MapSurfaceRGBA(VYR_Surface *surface, uint8_t r, uint8_t g, uint8_t b, uint8_t a);

/* One pixel, in any format. Slow: for a few of them. */
bool VYR_ReadSurfacePixel(VYR_Surface *surface, int x, int y, uint8_t *r, uint8_t *g, uint8_t *b, uint8_t *a);
bool VYR_ReadSurfacePixelFloat(VYR_Surface *surface, int x, int y, float *r, float *g, float *b, float *a);
bool VYR_WriteSurfacePixel(VYR_Surface *surface, int x, int y, uint8_t r, uint8_t g, uint8_t b, uint8_t a);
bool VYR_WriteSurfacePixelFloat(VYR_Surface *surface, int x, int y, float r, float g, float b, float a);

/* Pictures from BMP and PNG files, or NULL with an error. The forms for streams close the stream if close_stream.
   The numbers in errors of files stand in vyr3/iostream.h. */
VYR_Surface *VYR_LoadSurface(const char *file);
VYR_Surface *VYR_LoadSurfaceFromStream(VYR_IOStream *stream, bool close_stream);
VYR_Surface *VYR_LoadBMP(const char *file);
VYR_Surface *VYR_LoadBMPFromStream(VYR_IOStream *stream, bool close_stream);
VYR_Surface *VYR_LoadPNG(const char *file);
VYR_Surface *VYR_LoadPNGFromStream(VYR_IOStream *stream, bool close_stream);

/* And back; false with an error. VYR_SaveBMP takes no surfaces of 1 or 4 bits a pixel. A palette's colours of alpha 0
   are transparent there, unless the surface has no blend mode and would be invisible as a whole. */
bool VYR_SaveBMP(VYR_Surface *surface, const char *file);
bool VYR_SaveBMPToStream(VYR_Surface *surface, VYR_IOStream *stream, bool close_stream);
bool VYR_SavePNG(VYR_Surface *surface, const char *file);
bool VYR_SavePNGToStream(VYR_Surface *surface, VYR_IOStream *stream, bool close_stream);

#ifdef __cplusplus
}
#endif
#endif
