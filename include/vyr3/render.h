/* The renderer: textures, lines, rectangles and triangles, drawn into a window or a surface. A bool is false with an
   error when the call failed. All on one thread, for a window the one that takes its events. */
#ifndef VYR_RENDER_H
#define VYR_RENDER_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/blend_mode.h>
#include <vyr3/events.h>
#include <vyr3/pixels.h>
#include <vyr3/properties.h>
#include <vyr3/rect.h>
#include <vyr3/surface.h>
#include <vyr3/window.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_Renderer VYR_Renderer;

/* The fields are for reading. */
typedef struct VYR_Texture {
  VYR_PixelFormat format;
  int w, h;
  int refcount;
} VYR_Texture;

typedef enum VYR_TextureAccess {
  VYR_TEXTUREACCESS_STATIC,    /* changes seldom */
  VYR_TEXTUREACCESS_STREAMING, /* changes often: can be locked */
  VYR_TEXTUREACCESS_TARGET     /* can be drawn into */
} VYR_TextureAccess;

typedef enum VYR_TextureAddressMode {
  VYR_TEXTURE_ADDRESS_INVALID = -1,
  VYR_TEXTURE_ADDRESS_AUTO,
  VYR_TEXTURE_ADDRESS_CLAMP,
  VYR_TEXTURE_ADDRESS_WRAP
} VYR_TextureAddressMode;

/* How a picture of a fixed logical size fills the output. */
typedef enum VYR_LogicalPresentation {
  VYR_LOGICAL_PRESENTATION_DISABLED,
  VYR_LOGICAL_PRESENTATION_STRETCH,      /* whatever its shape becomes */
  VYR_LOGICAL_PRESENTATION_LETTERBOX,    /* all of it is seen, with bars beside it */
  VYR_LOGICAL_PRESENTATION_OVERSCAN,     /* without bars: two of its edges are cut */
  VYR_LOGICAL_PRESENTATION_INTEGER_SCALE /* as large as a whole number makes it */
} VYR_LogicalPresentation;

typedef struct VYR_Vertex {
  VYR_FPoint position;
  VYR_FColor color;
  VYR_FPoint tex_coord; /* from 0 to 1 */
} VYR_Vertex;

/* The drivers that there are, best first. */
int VYR_GetNumRenderDrivers(void);
const char *VYR_GetRenderDriverName(int index);

/* Keys for VYR_CreateRendererWithProperties: a window or a surface, and what else differs from the usual. */
#define VYR_PROP_RENDERER_CREATE_WINDOW "VYR.renderer.create.window"
#define VYR_PROP_RENDERER_CREATE_SURFACE "VYR.renderer.create.surface"
#define VYR_PROP_RENDERER_CREATE_NAME "VYR.renderer.create.name"
#define VYR_PROP_RENDERER_CREATE_PRESENT_VSYNC "VYR.renderer.create.present_vsync" /* a number */
#define VYR_PROP_RENDERER_CREATE_OUTPUT_COLORSPACE "VYR.renderer.create.output_colorspace"

/* Found in VYR_GetRendererProperties. */
#define VYR_PROP_RENDERER_SURFACE "VYR.renderer.surface"
#define VYR_PROP_RENDERER_TEXTURE_FORMATS "VYR.renderer.texture_formats" /* a pointer to the fast ones, then 0 */
#define VYR_PROP_RENDERER_TEXTURE_WRAPPING "VYR.renderer.texture_wrapping"
#define VYR_PROP_RENDERER_MAX_TEXTURE_SIZE "VYR.renderer.max_texture_size" /* none: no limit */
#define VYR_PROP_RENDERER_OUTPUT_COLORSPACE "VYR.renderer.output_colorspace"
#define VYR_PROP_RENDERER_HDR_ENABLED "VYR.renderer.HDR_enabled"
#define VYR_PROP_RENDERER_SDR_WHITE_POINT "VYR.renderer.SDR_white_point"
#define VYR_PROP_RENDERER_HDR_HEADROOM "VYR.renderer.HDR_headroom"

/* Keys for VYR_CreateTextureWithProperties. A film in HD has another colour space than the usual one, for example. */
#define VYR_PROP_TEXTURE_CREATE_FORMAT "VYR.texture.create.format"
#define VYR_PROP_TEXTURE_CREATE_ACCESS "VYR.texture.create.access"
#define VYR_PROP_TEXTURE_CREATE_WIDTH "VYR.texture.create.width"
#define VYR_PROP_TEXTURE_CREATE_HEIGHT "VYR.texture.create.height"
#define VYR_PROP_TEXTURE_CREATE_PALETTE "VYR.texture.create.palette"
#define VYR_PROP_TEXTURE_CREATE_COLORSPACE "VYR.texture.create.colorspace"
#define VYR_PROP_TEXTURE_CREATE_SDR_WHITE_POINT "VYR.texture.create.SDR_white_point"
#define VYR_PROP_TEXTURE_CREATE_HDR_HEADROOM "VYR.texture.create.HDR_headroom"

/* Names (numbers) of OpenGL's textures to use instead of new ones, for the OpenGL driver. They have the texture's size,
   belong to the renderer's context, and keep their pictures. Planes of video are half as large. */
#define VYR_PROP_TEXTURE_CREATE_OPENGL_TEXTURE "VYR.texture.create.opengl.texture"
#define VYR_PROP_TEXTURE_CREATE_OPENGL_TEXTURE_U "VYR.texture.create.opengl.texture_u"
#define VYR_PROP_TEXTURE_CREATE_OPENGL_TEXTURE_V "VYR.texture.create.opengl.texture_v"
#define VYR_PROP_TEXTURE_CREATE_OPENGL_TEXTURE_UV "VYR.texture.create.opengl.texture_uv"

/* Found in VYR_GetTextureProperties. */
#define VYR_PROP_TEXTURE_FORMAT "VYR.texture.format"
#define VYR_PROP_TEXTURE_ACCESS "VYR.texture.access"
#define VYR_PROP_TEXTURE_WIDTH "VYR.texture.width"
#define VYR_PROP_TEXTURE_HEIGHT "VYR.texture.height"
#define VYR_PROP_TEXTURE_COLORSPACE "VYR.texture.colorspace"
#define VYR_PROP_TEXTURE_SDR_WHITE_POINT "VYR.texture.SDR_white_point"
#define VYR_PROP_TEXTURE_HDR_HEADROOM "VYR.texture.HDR_headroom"

/* The same with the OpenGL driver: what it draws with, for your own OpenGL. The last two are the texture's far corner
   in OpenGL's coordinates. */
#define VYR_PROP_TEXTURE_OPENGL_TEXTURE "VYR.texture.opengl.texture"
#define VYR_PROP_TEXTURE_OPENGL_TEXTURE_U "VYR.texture.opengl.texture_u"
#define VYR_PROP_TEXTURE_OPENGL_TEXTURE_V "VYR.texture.opengl.texture_v"
#define VYR_PROP_TEXTURE_OPENGL_TEXTURE_UV "VYR.texture.opengl.texture_uv"
#define VYR_PROP_TEXTURE_OPENGL_TARGET "VYR.texture.opengl.target"
#define VYR_PROP_TEXTURE_OPENGL_TEX_W "VYR.texture.opengl.tex_w"
#define VYR_PROP_TEXTURE_OPENGL_TEX_H "VYR.texture.opengl.tex_h"

/* A new renderer, or NULL with an error. name picks drivers (comma-separated; NULL: the best that works). Destroy it
   with VYR_DestroyRenderer, before or after its window. */
VYR_Renderer *VYR_CreateRenderer(VYR_Window *window, const char *name);
VYR_Renderer *VYR_CreateRendererWithProperties(VYR_PropertiesID properties);

/* One that draws into a surface. The caller may destroy the surface first: the renderer holds it. */
VYR_Renderer *VYR_CreateSoftwareRenderer(VYR_Surface *surface);
bool VYR_CreateWindowAndRenderer(const char *title, int width, int height, VYR_WindowFlags window_flags,
                                 VYR_Window **window, VYR_Renderer **renderer);
void VYR_DestroyRenderer(VYR_Renderer *renderer);

/* A renderer on a GPU device. No driver offers one here: both calls fail. */
typedef struct VYR_GPUDevice VYR_GPUDevice;
VYR_Renderer *VYR_CreateGPURenderer(VYR_GPUDevice *device, VYR_Window *window);
VYR_GPUDevice *VYR_GetGPURendererDevice(VYR_Renderer *renderer);

VYR_Renderer *VYR_GetWindowRenderer(VYR_Window *window);
VYR_Window *VYR_GetRenderWindow(VYR_Renderer *renderer);
const char *VYR_GetRendererName(VYR_Renderer *renderer);
VYR_PropertiesID VYR_GetRendererProperties(VYR_Renderer *renderer);

/* Hooks of platform graphics layers; none has them here. */
void *VYR_GetRenderPlatformLayer(VYR_Renderer *renderer);
void *VYR_GetRenderPlatformEncoder(VYR_Renderer *renderer);
bool VYR_AddRenderPlatformWaitSignal(VYR_Renderer *renderer, uint32_t wait_stage, int64_t wait_signal,
                                     int64_t done_signal);

/* The size of the output in pixels; the second: of what is drawn into now, a texture for example. */
bool VYR_GetRenderOutputSize(VYR_Renderer *renderer, int *w, int *h);
bool VYR_GetCurrentRenderOutputSize(VYR_Renderer *renderer, int *w, int *h);

/* A new texture, or NULL with an error. Destroy it with VYR_DestroyTexture; at the latest it ends with its renderer or
   the renderer's window, and may not be used after that. Surfaces may have any format: those with 1, 2 or 4 bits a
   pixel can't be blended, tinted or turned themselves, but their textures can. */
VYR_Texture *VYR_CreateTexture(VYR_Renderer *renderer, VYR_PixelFormat format, VYR_TextureAccess access, int w, int h);
VYR_Texture *VYR_CreateTextureFromSurface(VYR_Renderer *renderer, VYR_Surface *surface);
VYR_Texture *VYR_CreateTextureWithProperties(VYR_Renderer *renderer, VYR_PropertiesID properties);
void VYR_DestroyTexture(VYR_Texture *texture);
VYR_PropertiesID VYR_GetTextureProperties(VYR_Texture *texture);
VYR_Renderer *VYR_GetRendererFromTexture(VYR_Texture *texture);
bool VYR_GetTextureSize(VYR_Texture *texture, float *w, float *h);
bool VYR_SetTexturePalette(VYR_Texture *texture, VYR_Palette *palette);
VYR_Palette *VYR_GetTexturePalette(VYR_Texture *texture);

/* How a texture is drawn: its colours are multiplied by color and alpha mod. At first these change nothing, textures
   with alpha are blended, and enlarged ones are smoothed. Getters write to outputs that are not NULL. */
bool VYR_SetTextureColorMod(VYR_Texture *texture, uint8_t r, uint8_t g, uint8_t b);
bool VYR_SetTextureColorModFloat(VYR_Texture *texture, float r, float g, float b);
bool VYR_GetTextureColorMod(VYR_Texture *texture, uint8_t *r, uint8_t *g, uint8_t *b);
bool VYR_GetTextureColorModFloat(VYR_Texture *texture, float *r, float *g, float *b);
bool VYR_SetTextureAlphaMod(VYR_Texture *texture, uint8_t alpha);
bool VYR_SetTextureAlphaModFloat(VYR_Texture *texture, float alpha);
bool VYR_GetTextureAlphaMod(VYR_Texture *texture, uint8_t *alpha);
bool VYR_GetTextureAlphaModFloat(VYR_Texture *texture, float *alpha);
bool VYR_SetTextureBlendMode(VYR_Texture *texture, VYR_BlendMode mode);
bool VYR_GetTextureBlendMode(VYR_Texture *texture, VYR_BlendMode *mode);
bool VYR_SetTextureScaleMode(VYR_Texture *texture, VYR_ScaleMode mode);
bool VYR_GetTextureScaleMode(VYR_Texture *texture, VYR_ScaleMode *mode);
bool VYR_SetDefaultTextureScaleMode(VYR_Renderer *renderer, VYR_ScaleMode mode);
bool VYR_GetDefaultTextureScaleMode(VYR_Renderer *renderer, VYR_ScaleMode *mode);

/* New pixels for a texture or a part of it. They must be there for all of rect, even where it leaves the texture. */
bool VYR_UpdateTexture(VYR_Texture *texture, const VYR_Rect *rect, const void *pixels, int pitch);
bool VYR_UpdateYUVTexture(VYR_Texture *texture, const VYR_Rect *rect, const uint8_t *y_plane, int y_pitch,
                          const uint8_t *u_plane, int u_pitch, const uint8_t *v_plane, int v_pitch);
bool VYR_UpdateNVTexture(VYR_Texture *texture, const VYR_Rect *rect, const uint8_t *y_plane, int y_pitch,
                         const uint8_t *uv_plane, int uv_pitch);

/* Memory to write new pixels to (it need not hold the old ones); they count from the unlock on. Streaming textures.
   Video with planes is locked as a whole: they follow one another, U and V with half the pitch (rounded up), pairs of
   them with all of it. Video without (YUY2, UYVY, YVYU) can only be updated. The surface belongs to the texture, and is
   gone after the unlock. */
bool VYR_LockTexture(VYR_Texture *texture, const VYR_Rect *rect, void **pixels, int *pitch);
bool VYR_LockTextureToSurface(VYR_Texture *texture, const VYR_Rect *rect, VYR_Surface **surface);
void VYR_UnlockTexture(VYR_Texture *texture);

/* Draws into a texture from now on; NULL: into the output again. */
bool VYR_SetRenderTarget(VYR_Renderer *renderer, VYR_Texture *texture);
VYR_Texture *VYR_GetRenderTarget(VYR_Renderer *renderer);

/* The part of the output that is drawn to, its scale and its clip rectangle. Every target has its own. */
bool VYR_SetRenderLogicalPresentation(VYR_Renderer *renderer, int w, int h, VYR_LogicalPresentation mode);
bool VYR_GetRenderLogicalPresentation(VYR_Renderer *renderer, int *w, int *h, VYR_LogicalPresentation *mode);
bool VYR_GetRenderLogicalPresentationRect(VYR_Renderer *renderer, VYR_FRect *rect);
bool VYR_SetRenderViewport(VYR_Renderer *renderer, const VYR_Rect *rect);
bool VYR_GetRenderViewport(VYR_Renderer *renderer, VYR_Rect *rect);
bool VYR_RenderViewportSet(VYR_Renderer *renderer);
bool VYR_GetRenderSafeArea(VYR_Renderer *renderer, VYR_Rect *rect);
bool VYR_SetRenderClipRect(VYR_Renderer *renderer, const VYR_Rect *rect);
bool VYR_GetRenderClipRect(VYR_Renderer *renderer, VYR_Rect *rect);
bool VYR_RenderClipEnabled(VYR_Renderer *renderer);
bool VYR_SetRenderScale(VYR_Renderer *renderer, float scale_x, float scale_y);
bool VYR_GetRenderScale(VYR_Renderer *renderer, float *scale_x, float *scale_y);

/* Between positions in the window and those that are drawn with. */
bool VYR_RenderCoordinatesFromWindow(VYR_Renderer *renderer, float window_x, float window_y, float *x, float *y);
bool VYR_RenderCoordinatesToWindow(VYR_Renderer *renderer, float x, float y, float *window_x, float *window_y);
bool VYR_ConvertEventToRenderCoordinates(VYR_Renderer *renderer, VYR_Event *event);

/* What points, lines and rectangles are drawn with: at first black, and VYR_BLEND_NONE, which ignores alpha. */
bool VYR_SetRenderDrawColor(VYR_Renderer *renderer, uint8_t r, uint8_t g, uint8_t b, uint8_t a);
bool VYR_SetRenderDrawColorFloat(VYR_Renderer *renderer, float r, float g, float b, float a);
bool VYR_GetRenderDrawColor(VYR_Renderer *renderer, uint8_t *r, uint8_t *g, uint8_t *b, uint8_t *a);
bool VYR_GetRenderDrawColorFloat(VYR_Renderer *renderer, float *r, float *g, float *b, float *a);
bool VYR_SetRenderColorScale(VYR_Renderer *renderer, float scale);
bool VYR_GetRenderColorScale(VYR_Renderer *renderer, float *scale);
bool VYR_SetRenderDrawBlendMode(VYR_Renderer *renderer, VYR_BlendMode mode);
bool VYR_GetRenderDrawBlendMode(VYR_Renderer *renderer, VYR_BlendMode *mode);
bool VYR_SetRenderTextureAddressMode(VYR_Renderer *renderer, VYR_TextureAddressMode u_mode,
                                     VYR_TextureAddressMode v_mode);
bool VYR_GetRenderTextureAddressMode(VYR_Renderer *renderer, VYR_TextureAddressMode *u_mode,
                                     VYR_TextureAddressMode *v_mode);

/* Drawing is collected, and shown by VYR_RenderPresent. NULL rectangles mean the whole viewport or texture. Clearing
   fills all that is drawn into, whatever the viewport and the clip rectangle. Points and lines grow with the scale, but
   are never thinner than a pixel. VYR_RenderTexture and VYR_RenderTextureRotated mirror the texture where the size of
   destination_rect is negative; the tiled ones and the grids need a positive one. */
bool VYR_RenderClear(VYR_Renderer *renderer);
bool VYR_RenderPoint(VYR_Renderer *renderer, float x, float y);
bool VYR_RenderPoints(VYR_Renderer *renderer, const VYR_FPoint *points, int count);
bool VYR_RenderLine(VYR_Renderer *renderer, float x1, float y1, float x2, float y2);
bool VYR_RenderLines(VYR_Renderer *renderer, const VYR_FPoint *points, int count);
bool VYR_RenderRect(VYR_Renderer *renderer, const VYR_FRect *rect);
bool VYR_RenderRects(VYR_Renderer *renderer, const VYR_FRect *rects, int count);
bool VYR_RenderFillRect(VYR_Renderer *renderer, const VYR_FRect *rect);
bool VYR_RenderFillRects(VYR_Renderer *renderer, const VYR_FRect *rects, int count);
bool VYR_RenderTexture(VYR_Renderer *renderer, VYR_Texture *texture, const VYR_FRect *source_rect,
                       const VYR_FRect *destination_rect);

/* Turned clockwise by degrees about center, which counts from the corner of destination_rect (NULL: its middle). */
bool VYR_RenderTextureRotated(VYR_Renderer *renderer, VYR_Texture *texture, const VYR_FRect *source_rect,
                              const VYR_FRect *destination_rect, double angle, const VYR_FPoint *center,
                              VYR_FlipMode flip);

/* With its upper left corner at origin, the upper right one at right, the lower left one at down. */
bool VYR_RenderTextureAffine(VYR_Renderer *renderer, VYR_Texture *texture, const VYR_FRect *source_rect,
                             const VYR_FPoint *origin, const VYR_FPoint *right, const VYR_FPoint *down);
bool VYR_RenderTextureTiled(VYR_Renderer *renderer, VYR_Texture *texture, const VYR_FRect *source_rect, float scale,
                            const VYR_FRect *destination_rect);
bool VYR_RenderTexture9Grid(VYR_Renderer *renderer, VYR_Texture *texture, const VYR_FRect *source_rect,
                            float left_width, float right_width, float top_height, float bottom_height, float scale,
                            const VYR_FRect *destination_rect);
bool VYR_RenderTexture9GridTiled(VYR_Renderer *renderer, VYR_Texture *texture, const VYR_FRect *source_rect,
                                 float left_width, float right_width, float top_height, float bottom_height,
                                 float scale, const VYR_FRect *destination_rect, float tile_scale);

/* Triangles, three indices each (NULL: the vertices in their order). The software renderer draws their textures without
   smoothing; VYR_RenderTextureRotated smooths, and is faster for turned pictures. */
bool VYR_RenderGeometry(VYR_Renderer *renderer, VYR_Texture *texture, const VYR_Vertex *vertices, int num_vertices,
                        const int *indices, int num_indices);
bool VYR_RenderGeometryRaw(VYR_Renderer *renderer, VYR_Texture *texture, const float *xy, int xy_stride,
                           const VYR_FColor *color, int color_stride, const float *uv, int uv_stride, int num_vertices,
                           const void *indices, int num_indices, int size_indices);

/* Small text in a built-in font, 8 by 8 a letter, for messages while you develop. */
bool VYR_RenderDebugText(VYR_Renderer *renderer, float x, float y, const char *text);

/* The pixels drawn so far, as a new surface. Slow. */
VYR_Surface *VYR_RenderReadPixels(VYR_Renderer *renderer, const VYR_Rect *rect);

/* Shows what was drawn. Draw everything anew afterwards. */
bool VYR_RenderPresent(VYR_Renderer *renderer);

/* Draws what is collected now, for code that draws beside the renderer. */
bool VYR_FlushRenderer(VYR_Renderer *renderer);

/* 1 waits for the display before each picture, 0 doesn't. */
bool VYR_SetRenderVSync(VYR_Renderer *renderer, int vsync);
bool VYR_GetRenderVSync(VYR_Renderer *renderer, int *vsync);

#ifdef __cplusplus
}
#endif
#endif
