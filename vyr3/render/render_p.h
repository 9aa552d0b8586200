// The renderer, its textures and its queue of commands, and what a driver does for it. One thread a renderer.
#pragma once
#include <vyr3/mutex.h>
#include <vyr3/render.h>

#include <algorithm>

#include "base/bytes.h"
#include "base/errors.h"

struct VYR_HashTable;
struct VYR_TexturePalette;
struct VYR_SW_YUVTexture;
struct VYR_GPURenderState;
struct RenderTexture;

// What is drawn into, and how positions get there: one for the output, one for each target texture.
struct VYR_RenderView {
  int pixel_w, pixel_h;
  VYR_Rect viewport;  // a width or height of -1: all of the output
  VYR_Rect pixel_viewport;
  VYR_Rect clip_rect, pixel_clip_rect;
  bool clipping_enabled;
  VYR_FPoint scale;  // the application's
  VYR_LogicalPresentation logical_presentation_mode;
  int logical_w, logical_h;
  VYR_FRect logical_src_rect, logical_dst_rect;
  VYR_FPoint logical_scale, logical_offset;
  VYR_FPoint current_scale;  // scale times logical_scale
};

enum VYR_RenderCommandKind : uint32_t {
  VYR_RENDER_COMMAND_NONE,  // skipped
  VYR_RENDER_COMMAND_SET_VIEWPORT,
  VYR_RENDER_COMMAND_SET_CLIP_RECT,
  VYR_RENDER_COMMAND_SET_DRAW_COLOR,
  VYR_RENDER_COMMAND_CLEAR,
  VYR_RENDER_COMMAND_POINTS,
  VYR_RENDER_COMMAND_LINES,
  VYR_RENDER_COMMAND_FILL_RECTS,
  VYR_RENDER_COMMAND_COPY,
  VYR_RENDER_COMMAND_COPY_EX,
  VYR_RENDER_COMMAND_GEOMETRY,
};

struct VYR_RenderCommand {
  VYR_RenderCommandKind command;
  union {
    struct {
      size_t first;
      VYR_Rect rect;  // pixels of the output; not far beyond it
    } viewport;
    struct {
      bool enabled;
      VYR_Rect rect;  // the same, from the viewport's corner
    } cliprect;
    struct {
      size_t first;
      float color_scale;
      VYR_FColor color;
    } color;  // draw colour and clear
    struct {
      size_t first;  // where the driver put the command's data in the vertex buffer
      size_t count;
      float color_scale;
      VYR_FColor color;
      VYR_BlendMode blend;
      RenderTexture *texture;
      VYR_ScaleMode texture_scale_mode;
      VYR_TextureAddressMode texture_address_mode_u, texture_address_mode_v;
      VYR_GPURenderState *gpu_render_state;
    } draw;
  } data;
  VYR_RenderCommand *next;
};

// Triangles as the application gave them; strides in bytes.
struct GeometryData {
  const float *xy;
  int xy_stride;
  const VYR_FColor *color;
  int color_stride;
  const float *uv;
  int uv_stride;
  int num_vertices;
  const void *indices;  // null: 0, 1, 2, ...
  int num_indices, size_indices;
  float scale_x, scale_y;

  int Count() const { return indices ? num_indices : num_vertices; }
  int Vertex(int i) const {
    auto *bytes = static_cast<const uint8_t *>(indices);
    if (!indices) return i;
    if (size_indices == 4) return int(LoadWord<uint32_t>(bytes + 4 * size_t(i)));
    return size_indices == 2 ? LoadWord<uint16_t>(bytes + 2 * size_t(i)) : bytes[i];
  }
  const float *Position(int vertex) const { return At(xy, xy_stride, vertex); }
  const VYR_FColor &Color(int vertex) const { return *At(color, color_stride, vertex); }
  const float *Texel(int vertex) const { return At(uv, uv_stride, vertex); }

 private:
  template <class T>
  static const T *At(const T *first, int stride, int i) {
    return reinterpret_cast<const T *>(reinterpret_cast<const char *>(first) + ptrdiff_t(i) * stride);
  }
};

// What a driver does. One that leaves an operation out gets the one that stands here; where that is null, the core
// finds another way. Textures and palettes that a driver failed to create are destroyed like others, and so is the
// renderer.
struct RenderOperations {
  void (*window_event)(VYR_Renderer *renderer, const VYR_WindowEvent *event) = [](auto...) {};
  bool (*get_output_size)(VYR_Renderer *renderer, int *w, int *h) = GetWindowOutputSize;
  bool (*supports_blend_mode)(VYR_Renderer *renderer, VYR_BlendMode mode) = [](auto...) { return false; };  // composed

  // Each queue operation stores what its command needs with VYR_AllocateRenderVertices.
  bool (*queue_set_viewport)(VYR_Renderer *renderer, VYR_RenderCommand *command) = [](auto...) { return true; };
  bool (*queue_set_draw_color)(VYR_Renderer *renderer, VYR_RenderCommand *command) = [](auto...) { return true; };
  bool (*queue_draw_points)(VYR_Renderer *renderer, VYR_RenderCommand *command, const VYR_FPoint *points,
                            int count) = Refuse;
  bool (*queue_draw_lines)(VYR_Renderer *renderer, VYR_RenderCommand *command, const VYR_FPoint *points,
                           int count) = Refuse;
  bool (*queue_fill_rects)(VYR_Renderer *renderer, VYR_RenderCommand *command, const VYR_FRect *rects,
                           int count) = nullptr;  // drawn as triangles
  bool (*queue_copy)(VYR_Renderer *renderer, VYR_RenderCommand *command, RenderTexture *texture,
                     const VYR_FRect *source, const VYR_FRect *destination) = nullptr;  // drawn as triangles
  bool (*queue_copy_ex)(VYR_Renderer *renderer, VYR_RenderCommand *command, RenderTexture *texture,
                        const VYR_FRect *source, const VYR_FRect *destination, double angle, const VYR_FPoint *center,
                        VYR_FlipMode flip, float scale_x, float scale_y) = nullptr;  // drawn as triangles
  bool (*queue_geometry)(VYR_Renderer *renderer, VYR_RenderCommand *command, RenderTexture *texture,
                         const GeometryData &geometry) = nullptr;  // applications are told that there is none
  bool (*run_command_queue)(VYR_Renderer *renderer, VYR_RenderCommand *first, void *vertices, size_t size) = Refuse;
  void (*invalidate_cached_state)(VYR_Renderer *renderer) = [](auto...) {};  // others may have drawn in between

  // Only for formats that the driver named with VYR_AddSupportedTextureFormat; the core converts the others.
  bool (*create_texture)(VYR_Renderer *renderer, RenderTexture *texture, VYR_PropertiesID properties) = Refuse;
  void (*destroy_texture)(VYR_Renderer *renderer, RenderTexture *texture) = [](auto...) {};  // internal may be null
  bool (*update_texture)(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, const void *pixels,
                         int pitch) = Refuse;
  bool (*update_texture_yuv)(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, const uint8_t *y,
                             int y_pitch, const uint8_t *u, int u_pitch, const uint8_t *v, int v_pitch) = Refuse;
  bool (*update_texture_nv)(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, const uint8_t *y,
                            int y_pitch, const uint8_t *uv, int uv_pitch) = Refuse;
  bool (*lock_texture)(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, void **pixels,
                       int *pitch) = Refuse;
  void (*unlock_texture)(VYR_Renderer *renderer, RenderTexture *texture) = [](auto...) {};

  // For drivers with indexed formats.
  bool (*create_palette)(VYR_Renderer *renderer, VYR_TexturePalette *palette) = Refuse;
  bool (*update_palette)(VYR_Renderer *renderer, VYR_TexturePalette *palette, int count, VYR_Color *colors) = Refuse;
  void (*destroy_palette)(VYR_Renderer *renderer, VYR_TexturePalette *palette) = [](auto...) {};  // as for textures
  bool (*change_texture_palette)(VYR_Renderer *renderer, RenderTexture *texture) = [](auto...) { return true; };

  bool (*set_render_target)(VYR_Renderer *renderer, RenderTexture *texture) = Refuse;  // null: the output
  VYR_Surface *(*render_read_pixels)(VYR_Renderer *renderer, const VYR_Rect *rect) = RefuseNull;
  bool (*render_present)(VYR_Renderer *renderer) = Refuse;            // false: it didn't wait for the display
  bool (*set_vsync)(VYR_Renderer *renderer, int vsync) = Refuse;      // then the core keeps the pace, for 0 and 1
  void (*destroy_renderer)(VYR_Renderer *renderer) = [](auto...) {};  // internal may be null

  void *(*get_platform_layer)(VYR_Renderer *renderer) = nullptr;
  void *(*get_platform_encoder)(VYR_Renderer *renderer) = nullptr;
  bool (*add_platform_wait_signal)(VYR_Renderer *renderer, uint32_t stage, int64_t wait, int64_t done) = Refuse;

 private:
  static bool GetWindowOutputSize(VYR_Renderer *renderer, int *w, int *h);
  static bool Refuse(auto...) { return NotSupported(); }
  static VYR_Surface *RefuseNull(VYR_Renderer *, const VYR_Rect *) { return NotSupported(), nullptr; }
};

struct VYR_Renderer {
  RenderOperations ops;
  const struct VYR_RenderDriver *driver;
  const char *name;
  VYR_PixelFormat *texture_formats;  // ends with 0
  int num_texture_formats;
  // What the driver can do, for the core to choose the best way. All false: a usual driver of graphics hardware.
  bool npot_texture_wrap_unsupported;  // repeats only textures with sides that are powers of two
  bool texture_wrap_unsupported;       // repeats none
  bool tiles_by_copies;                // many copies are better than one texture that repeats
  bool prefers_rects;                  // draws rectangles faster than triangles, and without seams
  bool has_own_lines;                  // good ones, whatever VYR_RENDER_LINE_METHOD says
  bool output_remains;                 // the output is the application's: what still waits at the end is drawn
  VYR_Window *window;
  bool wanted_vsync, simulate_vsync;
  uint64_t simulate_vsync_interval_ns, last_present_ns;
  VYR_RenderView *view;
  VYR_RenderView main_view;
  VYR_FPoint dpi_scale;
  int line_method;  // 0 points, 1 lines, 2 geometry
  VYR_ScaleMode scale_mode;
  RenderTexture *textures;
  RenderTexture *ended_textures;  // only their records and properties are left
  RenderTexture *target;
  VYR_Mutex *target_mutex;
  VYR_HashTable *palettes;  // VYR_Palette to its VYR_TexturePalette
  VYR_Colorspace output_colorspace;
  float SDR_white_point, HDR_headroom, desired_color_scale, color_scale;
  VYR_FColor color;
  VYR_BlendMode blendMode;
  VYR_TextureAddressMode texture_address_mode_u, texture_address_mode_v;
  VYR_GPURenderState *gpu_render_state;

  VYR_RenderCommand *render_commands, *render_commands_tail, *render_commands_pool;
  // A texture whose last_command_generation equals it is read or drawn into by a command that waits.
  uint32_t render_command_generation;
  VYR_FColor last_queued_color;
  VYR_Rect last_queued_viewport, last_queued_cliprect;
  bool last_queued_cliprect_enabled, color_queued, viewport_queued, cliprect_queued;
  void *vertex_data;  // moves when it grows: commands hold offsets
  size_t vertex_data_used, vertex_data_allocation;

  bool transparent_window;
  VYR_Surface *shape_surface;  // held, so that another one can't lie there
  VYR_Texture *shape_texture;
  VYR_PropertiesID props;
  VYR_Texture *debug_char_texture_atlas;
  bool destroyed;  // its window is gone; only VYR_DestroyRenderer is left to do
  void *internal;  // the driver's
};

// The whole record of a texture. Formats that the driver doesn't have are kept here and drawn through a companion in
// one that it has.
struct RenderTexture : VYR_Texture {
  VYR_Renderer *renderer;
  VYR_Colorspace colorspace;
  float SDR_white_point, HDR_headroom;
  VYR_TextureAccess access;
  VYR_BlendMode blendMode;
  VYR_ScaleMode scaleMode;
  VYR_FColor color;
  VYR_RenderView view;  // while it is drawn into
  VYR_Palette *public_palette;
  VYR_TexturePalette *palette;
  uint32_t palette_version;      // the companion's; 0: none of it has its colours
  VYR_Surface *palette_surface;  // indexes whose colours are in the companion
  VYR_Rect new_indexes;          // the part that isn't there yet
  RenderTexture *native;         // the companion
  VYR_SW_YUVTexture *yuv;
  void *pixels;
  int pitch;
  VYR_Rect locked_rect;
  VYR_Surface *locked_surface;
  uint32_t last_command_generation;
  VYR_PropertiesID props;
  void *internal;  // the driver's
  RenderTexture *prev, *next;
};
inline RenderTexture *Inside(VYR_Texture *texture) { return static_cast<RenderTexture *>(texture); }

struct VYR_TexturePalette {
  int refcount;
  uint32_t version;
  uint32_t last_command_generation;
  void *internal;  // the driver's
};

// A driver, in a folder of its own and named in drivers.cpp. create gets a renderer with name and window, and adds ops,
// internal, the texture formats and what it can do. False with an error when it can't serve this window; the next
// driver then finds the renderer empty again, but the window as this one left it.
struct VYR_RenderDriver {
  bool (*create)(VYR_Renderer *renderer, VYR_Window *window, VYR_PropertiesID properties);
  const char *name;
  bool draws_window_surface = false;  // so it can't be what shows that surface
};

// Weak, so that tests can bring drivers of their own.
struct RenderDrivers {
  const VYR_RenderDriver *const *drivers;
  int count;
};
extern const RenderDrivers kRenderDrivers;

// For drivers.
void VYR_SetupRendererColorspace(VYR_Renderer *renderer, VYR_PropertiesID properties);
bool VYR_AddSupportedTextureFormat(VYR_Renderer *renderer, VYR_PixelFormat format);
// Room in the vertex buffer, valid until the next call; *offset goes into the command. Null without memory.
void *VYR_AllocateRenderVertices(VYR_Renderer *renderer, size_t size, size_t alignment, size_t *offset);

// The checks at the start of every public function; false with an error.
bool CheckRenderer(VYR_Renderer *renderer);
bool CheckTexture(VYR_Texture *texture);
bool CheckTextureOf(VYR_Renderer *renderer, VYR_Texture *texture);  // both, and that they belong together

// The queue.
VYR_RenderCommand *VYR_AllocateRenderCommand(VYR_Renderer *renderer);
VYR_RenderCommand *VYR_PrepareDrawCommand(VYR_Renderer *renderer, VYR_RenderCommandKind kind, RenderTexture *texture);
bool VYR_RunRenderCommandQueue(VYR_Renderer *renderer);
bool VYR_QueueCmdSetViewport(VYR_Renderer *renderer);
bool VYR_QueueCmdSetClipRect(VYR_Renderer *renderer);
bool VYR_QueueDrawPoints(VYR_Renderer *renderer, const VYR_FPoint *points, int count);
bool QueueLines(VYR_Renderer *renderer, const VYR_FPoint *points, int count);
bool VYR_QueueFillRects(VYR_Renderer *renderer, const VYR_FRect *rects, int count);
bool VYR_QueueCopy(VYR_Renderer *renderer, RenderTexture *texture, const VYR_FRect *source,
                   const VYR_FRect *destination);
bool VYR_QueueGeometry(VYR_Renderer *renderer, RenderTexture *texture, const GeometryData &geometry,
                       VYR_TextureAddressMode u_mode, VYR_TextureAddressMode v_mode);
// A texture, or a part of it, on any four corners: upper left, upper right, lower right, lower left.
bool QueueQuad(VYR_Renderer *renderer, RenderTexture *texture, const VYR_FRect &source, const VYR_FPoint *corners);
bool QueueQuad(VYR_Renderer *renderer, RenderTexture *texture, const VYR_FPoint *uv, const VYR_FPoint *corners,
               VYR_TextureAddressMode mode);
// Turned and flipped, by the driver or as a quad. Rectangles in units of the view.
bool QueueRotated(VYR_Renderer *renderer, RenderTexture *texture, const VYR_FRect &source, const VYR_FRect &destination,
                  double angle, const VYR_FPoint &center, VYR_FlipMode flip);
// The texture that the driver draws: this one or its companion, marked as in use. Null with an error.
RenderTexture *PrepareTexture(VYR_Renderer *renderer, VYR_Texture *texture);
// Whether the driver repeats textures with a side of this size.
bool CanRepeat(const VYR_Renderer *renderer, int size);

// Points and lines are drawn with squares the size of the view's unit, but never smaller than a pixel: where a unit is,
// these points are in pixels of the output. points is null, with an error, if there is no memory.
struct VisiblePoints {
  VisiblePoints(const VYR_RenderView &view, const VYR_FPoint *points, int count);
  ~VisiblePoints();
  VisiblePoints(const VisiblePoints &) = delete;

  const VYR_FPoint *points;
  VYR_FPoint size;  // of a square in pixels, and the scale of the points

 private:
  VYR_FPoint *own_ = nullptr;
};
bool VYR_RenderPointsWithRects(VYR_Renderer *renderer, const VYR_FPoint *points, int count, const VYR_FPoint &scale);
bool VYR_RenderLinesWithRects(VYR_Renderer *renderer, const VYR_FPoint *points, int count, const VYR_FPoint &scale);
bool RenderLinesWithGeometry(VYR_Renderer *renderer, const VYR_FPoint *points, int count, const VYR_FPoint &scale);

bool VYR_IsSupportedBlendMode(VYR_Renderer *renderer, VYR_BlendMode mode);
uint32_t VYR_ExpandBlendMode(VYR_BlendMode mode);

// Before something changes that a waiting command may read: runs the queue if one does. False when that fails.
bool FinishCommandsOf(VYR_Renderer *renderer, uint32_t last_command_generation);

// After a change of the application's colour scale or of the target.
void UpdateColorScale(VYR_Renderer *renderer);

// The whole viewport, in the view's own units.
VYR_FRect WholeViewport(const VYR_Renderer *renderer);

// What lies far outside any output comes near enough to calculate with.
inline int Bounded(int value) { return std::clamp(value, -(1 << 27), 1 << 27); }
inline VYR_Rect Bounded(const VYR_Rect &rect) {  // by its edges: what covers everything still does
  auto length = [](int64_t start, int length) {
    constexpr int64_t kFar = 1 << 27;
    return int(std::clamp(start + length, -kFar, kFar) - Bounded(int(start)));
  };
  return {Bounded(rect.x), Bounded(rect.y), length(rect.x, rect.w), length(rect.y, rect.h)};
}

// What of a viewport lies inside the output, in pixels of the output. False when nothing does.
bool GetVisibleViewport(VYR_Renderer *renderer, const VYR_Rect &viewport, VYR_Rect *area);

// Views, after something they depend on has changed.
void VYR_UpdatePixelViewport(VYR_RenderView *view);
void VYR_UpdatePixelClipRect(VYR_RenderView *view);
void VYR_UpdateMainViewDimensions(VYR_Renderer *renderer);
void VYR_UpdateLogicalPresentation(VYR_Renderer *renderer, VYR_RenderView *view);  // the main view or the current one

// Textures.
struct TextureRequest {
  // Of the usual brightness of its colour space.
  TextureRequest(VYR_PixelFormat format, VYR_TextureAccess access, int w, int h, VYR_Colorspace colorspace);

  VYR_PixelFormat format;
  VYR_TextureAccess access;
  int w, h;
  VYR_Colorspace colorspace;
  float SDR_white_point, HDR_headroom;
};
// A new texture, or null with an error. properties are for the driver.
RenderTexture *MakeTexture(VYR_Renderer *renderer, const TextureRequest &request, VYR_PropertiesID properties);
bool HasTextureFormat(const VYR_Renderer *renderer, VYR_PixelFormat format);
// The driver's format that keeps most of a picture in another one; bytes is the size of pixel to prefer.
VYR_PixelFormat ClosestTextureFormat(const VYR_Renderer *renderer, VYR_PixelFormat format, int bytes, bool alpha,
                                     bool indexed);
// Before every drawing with a texture: brings its colours up to date. False with an error when it has no palette.
bool VYR_UpdateTexturePalette(RenderTexture *texture);
// With its renderer (is_destroying), the record stays: the renderer frees it when nothing else is left to do.
void VYR_DestroyTextureInternal(RenderTexture *texture, bool is_destroying);
void FreeTextureRecord(RenderTexture *texture);

// A renderer to show what is drawn into a window's surface: never by a driver that draws there itself. names may be
// empty, for any.
VYR_Renderer *CreateRendererForWindowSurface(VYR_Window *window, const char *names);

// The end. The second one leaves the record for the application to destroy: its window has gone.
void VYR_DestroyAllRenderers();
void VYR_DestroyRendererWithoutFreeing(VYR_Renderer *renderer);
