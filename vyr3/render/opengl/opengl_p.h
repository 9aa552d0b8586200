// The OpenGL driver from within: its context with the functions found there, its textures, and the state that GL is in.
// One thread a renderer.
#pragma once
#include <vyr3/opengl.h>

#include <initializer_list>
#include <iterator>

#include "base/owner.h"
#include "pixels/format_p.h"
#include "render/render_p.h"
#include "video/gl_names.h"

// Those that the driver calls: their results, their arguments.
#define FOR_EACH_GL_FUNCTION(DO)                                                                                    \
  DO(void, glBindTexture, unsigned target, unsigned name)                                                           \
  DO(void, glBlendEquation, unsigned mode)                                                                          \
  DO(void, glBlendFuncSeparate, unsigned source, unsigned destination, unsigned source_alpha, unsigned alpha)       \
  DO(void, glClear, unsigned mask)                                                                                  \
  DO(void, glClearColor, float r, float g, float b, float a)                                                        \
  DO(void, glColor4f, float r, float g, float b, float a)                                                           \
  DO(void, glColorPointer, int size, unsigned type, int stride, const void *pointer)                                \
  DO(void, glDeleteTextures, int count, const unsigned *names)                                                      \
  DO(void, glDisable, unsigned capability)                                                                          \
  DO(void, glDisableClientState, unsigned array)                                                                    \
  DO(void, glDrawArrays, unsigned mode, int first, int count)                                                       \
  DO(void, glEnable, unsigned capability)                                                                           \
  DO(void, glEnableClientState, unsigned array)                                                                     \
  DO(void, glGenTextures, int count, unsigned *names)                                                               \
  DO(unsigned, glGetError, )                                                                                        \
  DO(void, glGetIntegerv, unsigned name, int *values)                                                               \
  DO(void, glGetPointerv, unsigned name, void **pointer)                                                            \
  DO(const char *, glGetString, unsigned name)                                                                      \
  DO(void, glLoadIdentity, )                                                                                        \
  DO(void, glMatrixMode, unsigned mode)                                                                             \
  DO(void, glOrtho, double left, double right, double bottom, double top, double near, double far)                  \
  DO(void, glPixelStorei, unsigned name, int value)                                                                 \
  DO(void, glReadBuffer, unsigned buffer)                                                                           \
  DO(void, glReadPixels, int x, int y, int w, int h, unsigned format, unsigned type, void *pixels)                  \
  DO(void, glScissor, int x, int y, int w, int h)                                                                   \
  DO(void, glTexCoordPointer, int size, unsigned type, int stride, const void *pointer)                             \
  DO(void, glTexImage2D, unsigned target, int level, int internal, int w, int h, int border, unsigned format,       \
     unsigned type, const void *pixels)                                                                             \
  DO(void, glTexParameteri, unsigned target, unsigned name, int value)                                              \
  DO(void, glTexSubImage2D, unsigned target, int level, int x, int y, int w, int h, unsigned format, unsigned type, \
     const void *pixels)                                                                                            \
  DO(void, glVertexPointer, int size, unsigned type, int stride, const void *pointer)                               \
  DO(void, glViewport, int x, int y, int w, int h)

#define FOR_EACH_GL_FRAMEBUFFER_FUNCTION(DO)                                                                         \
  DO(void, glGenFramebuffersEXT, int count, unsigned *names)                                                         \
  DO(void, glDeleteFramebuffersEXT, int count, const unsigned *names)                                                \
  DO(void, glFramebufferTexture2DEXT, unsigned target, unsigned attachment, unsigned kind, unsigned name, int level) \
  DO(void, glBindFramebufferEXT, unsigned target, unsigned name)                                                     \
  DO(unsigned, glCheckFramebufferStatusEXT, unsigned target)

#define DECLARE_GL_FUNCTION(result, name, ...) result (*name)(__VA_ARGS__);

template <class Function>
bool FindGLFunction(const char *name, Function *&function) {
  function = reinterpret_cast<Function *>(VYR_GL_GetProcAddress(name));
  return function;
}

// Programs that fragments go through. Textures are drawn with that of their format.
enum GLShader {
  kNoShader,
  kSolidShader,
  kPaletteShader,
  kPalettePixelArtShader,
  kRGBShader,
  kRGBPixelArtShader,
  kRGBAShader,
  kRGBAPixelArtShader,
  kYUVShader,
  kNV12Shader,
  kNV21Shader,
  kShaderCount
};
struct GL_ShaderContext;
GL_ShaderContext *GL_CreateShaderContext(bool rectangles);  // null when there are no programs
void GL_DestroyShaderContext(GL_ShaderContext *context);
bool GL_HasShader(const GL_ShaderContext *context, GLShader shader);
// params: what the program's uniforms are, or null; remembered by content.
void GL_SelectShader(GL_ShaderContext *context, GLShader shader, const float *params);

// Target textures of one size share it.
struct GL_Framebuffer {
  int width, height;
  unsigned name;
  GL_Framebuffer *next;
};

// Of what GL is known to be in, so that only changes reach it.
struct GL_DrawState {
  bool viewport_dirty, cliprect_enabled_dirty, cliprect_enabled, cliprect_dirty;
  VYR_Rect viewport, cliprect;
  int drawable_w, drawable_h;
  RenderTexture *texture, *target;  // bound; drawn into
  unsigned palette;                 // the palette bound with the texture; 0: its colours, or none
  uint32_t blend;
  int shader;
  const float *shader_params;
  bool texturing, texturing_dirty;
  bool vertex_array, color_array, texture_array;
  bool color_dirty, clear_color_dirty;
  VYR_FColor color, clear_color;
};

struct GL_RenderData {
  VYR_GLContext context;
  bool debug_enabled, GL_ARB_debug_output_supported, pixelart_supported;
  char **error_messages;
  int num_errors;
  void *next_error_callback, *next_error_userparam;
  void (*glDebugMessageCallbackARB)(void *callback, const void *userparam);
  unsigned textype;
  bool GL_ARB_texture_non_power_of_two_supported, GL_ARB_texture_rectangle_supported;
  GL_Framebuffer *framebuffers;
  FOR_EACH_GL_FUNCTION(DECLARE_GL_FUNCTION)
  FOR_EACH_GL_FRAMEBUFFER_FUNCTION(DECLARE_GL_FUNCTION)
  void (*glActiveTextureARB)(unsigned unit);  // null: there is one unit
  int num_texture_units;
  uint32_t palette_versions;  // given so far
  GL_ShaderContext *shaders;
  GL_DrawState state;
};
inline GL_RenderData *GL_DataOf(VYR_Renderer *renderer) { return static_cast<GL_RenderData *>(renderer->internal); }

struct GL_Plane {
  unsigned name;
  bool external;     // the application's
  int end_x, end_y;  // where the pixels end before GL's texture does; 0: they fill it
};
struct GL_TextureData {
  GL_Plane planes[3];  // pixels or Y; U or both; V
  int plane_count;
  float texw, texh;  // the texture's far corner in GL's coordinates
  int texture_w, texture_h;
  unsigned format, formattype;
  int bytes;  // a pixel
  GLShader shader;
  float texel_size[4];
  const float *shader_params;
  uint8_t *pixels;  // of a streaming texture
  int pitch;
  VYR_Rect locked_rect;
  VYR_ScaleMode scale_mode;  // that GL has now, like the next two
  VYR_TextureAddressMode address_mode_u, address_mode_v;
  GL_Framebuffer *fbo;
  // Indexed textures that are scaled smoothly are drawn in colours.
  unsigned shadow_texture;
  uint8_t *shadow_pixels, *index_pixels;
  uint32_t shadow_palette;  // the version of its colours
  bool shadow_valid;
};
// A palette as the commands that wait see it: the application's may have changed since.
struct GL_PaletteData {
  unsigned name;
  uint32_t version;  // no two of a renderer are the same; 0: there are no colours yet
  VYR_Color colors[256];
};
inline GL_PaletteData *GL_DataOf(VYR_TexturePalette *palette) {
  return static_cast<GL_PaletteData *>(palette->internal);
}
inline GL_TextureData *GL_DataOf(RenderTexture *texture) { return static_cast<GL_TextureData *>(texture->internal); }

// How pixels lie in memory, for GL. False with an error for other formats.
struct GL_PixelKind {
  int internal;
  unsigned format, type;
};
bool GL_ConvertFormat(VYR_PixelFormat format, GL_PixelKind *kind);

// driver.cpp
extern const VYR_RenderDriver GL_RenderDriver;
bool GL_ActivateRenderer(VYR_Renderer *renderer);  // each operation begins with it
// Whether all went well since then; always, without a context for debugging.
bool GL_CheckAllErrors(const char *prefix, VYR_Renderer *renderer, int line, const char *function);
#define GL_CHECK(prefix, renderer, function) GL_CheckAllErrors(prefix, renderer, __LINE__, function)

// textures.cpp
bool GL_CreateTexture(VYR_Renderer *renderer, RenderTexture *texture, VYR_PropertiesID properties);
void GL_DestroyTexture(VYR_Renderer *renderer, RenderTexture *texture);
bool GL_UpdateTexture(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, const void *pixels,
                      int pitch);
bool GL_UpdateTextureYUV(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, const uint8_t *y,
                         int y_pitch, const uint8_t *u, int u_pitch, const uint8_t *v, int v_pitch);
bool GL_UpdateTextureNV(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, const uint8_t *y,
                        int y_pitch, const uint8_t *uv, int uv_pitch);
bool GL_LockTexture(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, void **pixels, int *pitch);
void GL_UnlockTexture(VYR_Renderer *renderer, RenderTexture *texture);
bool GL_CreatePalette(VYR_Renderer *renderer, VYR_TexturePalette *palette);
bool GL_UpdatePalette(VYR_Renderer *renderer, VYR_TexturePalette *palette, int count, VYR_Color *colors);
void GL_DestroyPalette(VYR_Renderer *renderer, VYR_TexturePalette *palette);
// The colours of an indexed texture; rect null: all that changed. False when there are none.
bool GL_MOS_RefreshLinearShadow(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect);
bool GL_SetFilter(VYR_Renderer *renderer, VYR_PixelFormat format, VYR_ScaleMode mode);  // of the bound texture
void GL_SetWrapping(GL_RenderData *data, VYR_TextureAddressMode u, VYR_TextureAddressMode v);

// commands.cpp
void GL_InvalidateCachedState(VYR_Renderer *renderer);
bool GL_SupportsBlendMode(VYR_Renderer *renderer, VYR_BlendMode mode);
bool GL_QueueDrawPoints(VYR_Renderer *renderer, VYR_RenderCommand *command, const VYR_FPoint *points, int count);
bool GL_QueueDrawLines(VYR_Renderer *renderer, VYR_RenderCommand *command, const VYR_FPoint *points, int count);
bool GL_QueueGeometry(VYR_Renderer *renderer, VYR_RenderCommand *command, RenderTexture *texture,
                      const GeometryData &geometry);
bool GL_RunCommandQueue(VYR_Renderer *renderer, VYR_RenderCommand *first, void *vertices, size_t size);
