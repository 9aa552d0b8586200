// The overlay driver: a picture goes into a video layer, which the display itself stretches over the window. A frame
// that shows nothing but one texture goes there as it is (direct mode); any other is drawn in memory first (composed).
// Without a layer, the picture is written into the window. One thread a renderer.
#pragma once
#include <proto/cgxvideo.h>

#include <cmath>

#include "render/software/software.h"
#include "render/yuv_texture.h"
#include "video/morphos/morphos_p.h"

struct VYR_OverlayTexture {
  VYR_Surface *surface;  // for video frames RGB565, and made when the frame is drawn
  VYR_SW_YUVTexture *yuv;
  uint32_t generation;  // changes whenever the pixels do
  uint32_t converted_generation;
};

enum LayerMode : int { kComposed, kDirect };

// What a layer is made for.
struct LayerPlan {
  LayerMode mode;
  uint32_t format;  // VSRC_...
  int w, h;         // of its source
  bool filter;
};

struct FailedLayer {
  const Window *win;
  uint32_t format;
  int w, h;
  uint64_t tick;  // milliseconds
};

// The copy that makes up a whole frame, as long as nothing else is drawn.
struct PendingCopy {
  RenderTexture *texture;  // null: there is none
  VYR_ScaleMode scale_mode;
  VYR_Rect source, window_rect;
  VYR_FRect place;  // the same, not yet rounded
};

// What a frame is drawn in: units, and the part of the window that they fill.
struct FrameView {
  VYR_FPoint unit;  // in pixels of the window; 0: nothing was drawn yet
  VYR_FRect area;
  bool logical;    // a logical picture
  bool in_pixels;  // something is drawn in other units or in parts of them, or beside that picture
};

// How positions get onto a surface.
struct Transform {
  VYR_FPoint offset, scale;
  VYR_FPoint end = {};  // of the window, which may show only a part of the last pixel: what gets there covers all of it
  // Points are in one pixel; areas have edges.
  float X(float x) const { return x * scale.x + offset.x; }
  float Y(float y) const { return y * scale.y + offset.y; }
  float EdgeX(float x) const { return Edge(X(x), end.x); }
  float EdgeY(float y) const { return Edge(Y(y), end.y); }

 private:
  static float Edge(float place, float end) { return place >= end && place < std::ceil(end) ? std::ceil(end) : place; }
};

// How long composed frames took to write, for the better of two ways.
struct UploadTest {
  int frames;
  uint64_t best_ram, best_in_place;
  bool in_place;
};

enum ProfileKind {
  kProfileClear,
  kProfilePoints,
  kProfileLines,
  kProfileRects,
  kProfileCopy,
  kProfileCopyEx,
  kProfileGeometry,
  kProfileTexturedGeometry,
  kProfilePresent,
  kProfileKinds
};
struct Profile {
  uint64_t time[kProfileKinds];
  uint32_t count[kProfileKinds];
  uint32_t triangles, slow_triangles, frames;
  uint64_t last_log;
};

struct VYR_OverlayData {
  VYR_Window *window;

  VLayer *layer;
  Window *layer_window;
  LayerPlan plan;
  bool double_buffer;
  int indents[4];            // left, top, right, bottom
  int window_x, window_y;    // where the window was when they were set
  VYR_Rect layer_rect;       // in the window
  int retry_count;           // frames in a row that wanted another layer
  FailedLayer failures[2];   // by mode
  bool drawing_into_window;  // for want of a layer
  bool lock_traced;
  bool color_key_used;
  uint32_t color_key;
  const Screen *format_screen;  // whose formats these are
  uint32_t format_screen_formats;
  bool ycbcr420_failed, ycbcr16_failed;

  // What the layer shows in direct mode: a texture or a colour.
  RenderTexture *direct_texture;
  VYR_Rect direct_source;
  uint32_t direct_generation;
  bool layer_filled;
  uint32_t layer_fill_color;
  RenderTexture *direct_update_texture;  // its latest update is in the layer, but not shown yet
  uint32_t direct_update_generation;

  uint8_t *row_buffer;
  size_t row_buffer_size;
  bool altivec;
  UploadTest upload;

  VYR_Surface *composition;
  VYR_OverlayTexture *target;  // of the texture that is drawn into; null: the window
  VYR_Rect composition_area;   // of the window
  VYR_FPoint composition_scale;
  FrameView view;
  bool former_in_pixels;  // the former frame, by its end: this one is begun like that
  bool compose_filter, compose_filter_set;
  int compose_filter_count;                // frames in a row that wanted the other one
  uint64_t linear_pixels, nearest_pixels;  // drawn by copies in this frame
  bool composition_drawn;                  // it holds this frame
  bool clear_pending;
  uint32_t clear_color;
  PendingCopy pending;

  bool repaint;  // what the window shows around the layer is out of date
  uint32_t painted_color;
  bool painted_with_layer;
  bool vsync;
  Profile profile;
};

inline VYR_OverlayData *DataOf(VYR_Renderer *renderer) { return static_cast<VYR_OverlayData *>(renderer->internal); }
inline VYR_OverlayTexture *DataOf(const RenderTexture *texture) {
  return static_cast<VYR_OverlayTexture *>(texture->internal);
}
inline bool SameRect(const VYR_Rect &a, const VYR_Rect &b) {
  return a.x == b.x && a.y == b.y && a.w == b.w && a.h == b.h;
}
constexpr uint32_t Opaque(uint32_t color) { return color | 0xFF000000; }

// driver.cpp
uint32_t OVL_QueryScreen(Screen *screen, uint32_t attribute);  // 0: not known

// layer.cpp
bool OVL_SetupOverlay(VYR_OverlayData *data, Window *win, const LayerPlan &plan, bool defer);
void OVL_DestroyOverlay(VYR_OverlayData *data);
void OVL_PlaceOverlay(VYR_OverlayData *data, Window *win, const VYR_Rect &rect);  // and paints around it
uint8_t *OVL_LockOverlay(VYR_OverlayData *data, size_t *modulo);                  // null when it can't be written now
void OVL_SwapOverlay(VYR_OverlayData *data);                                      // shows what was written
void OVL_UnlockAndSwap(VYR_OverlayData *data);
uint32_t OVL_ChooseSourceFormat(VYR_OverlayData *data, const Window *win, const RenderTexture *texture);
void OVL_FillWindow(Window *win, uint32_t color);
void OVL_PaintWindowBackground(VYR_OverlayData *data, Window *win, const VYR_Rect &rect, bool with_layer);
void OVL_WindowEvent(VYR_Renderer *renderer, const VYR_WindowEvent *event);

// upload.cpp. False when the layer couldn't be written.
bool OVL_FillOverlay(VYR_OverlayData *data, uint32_t color);
bool OVL_UploadRGB(VYR_OverlayData *data, VYR_Surface *surface, const VYR_Rect &rect);
bool OVL_UploadTexture(VYR_OverlayData *data, RenderTexture *texture, const VYR_Rect &rect);
// A whole new frame, into the texture and the layer at once; false when the layer doesn't show this texture.
bool OVL_UpdateDirectYUV(VYR_OverlayData *data, RenderTexture *texture, const uint8_t *y, int y_pitch, const uint8_t *u,
                         int u_pitch, const uint8_t *v, int v_pitch);

// textures.cpp
bool OVL_CreateTexture(VYR_Renderer *renderer, RenderTexture *texture, VYR_PropertiesID properties);
void OVL_DestroyTexture(VYR_Renderer *renderer, RenderTexture *texture);
bool OVL_UpdateTexture(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, const void *pixels,
                       int pitch);
bool OVL_UpdateTextureYUV(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, const uint8_t *y,
                          int y_pitch, const uint8_t *u, int u_pitch, const uint8_t *v, int v_pitch);
bool OVL_UpdateTextureNV(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, const uint8_t *y,
                         int y_pitch, const uint8_t *uv, int uv_pitch);
bool OVL_LockTexture(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, void **pixels, int *pitch);
bool OVL_SetRenderTarget(VYR_Renderer *renderer, RenderTexture *texture);
VYR_Surface *OVL_RenderReadPixels(VYR_Renderer *renderer, const VYR_Rect *rect);
VYR_Surface *OVL_GetTextureSurface(RenderTexture *texture);  // to draw it

// commands.cpp
bool OVL_QueueDrawPoints(VYR_Renderer *renderer, VYR_RenderCommand *command, const VYR_FPoint *points, int count);
bool OVL_QueueFillRects(VYR_Renderer *renderer, VYR_RenderCommand *command, const VYR_FRect *rects, int count);
bool OVL_QueueCopy(VYR_Renderer *renderer, VYR_RenderCommand *command, RenderTexture *texture, const VYR_FRect *source,
                   const VYR_FRect *destination);
bool OVL_QueueCopyEx(VYR_Renderer *renderer, VYR_RenderCommand *command, RenderTexture *texture,
                     const VYR_FRect *source, const VYR_FRect *destination, double angle, const VYR_FPoint *center,
                     VYR_FlipMode flip, float scale_x, float scale_y);
bool OVL_QueueGeometry(VYR_Renderer *renderer, VYR_RenderCommand *command, RenderTexture *texture,
                       const GeometryData &geometry);
bool OVL_RunCommandQueue(VYR_Renderer *renderer, VYR_RenderCommand *first, void *vertices, size_t size);

// composition.cpp
void OVL_NoteView(VYR_Renderer *renderer);                   // before each command that draws
VYR_Surface *OVL_UpdateComposition(VYR_Renderer *renderer);  // of the right size; null without memory
Transform OVL_FromWindow(const VYR_OverlayData *data);       // to the composition
VYR_Rect OVL_TransformRect(const Transform &to, const VYR_FRect &rect);
void OVL_FlushPending(VYR_OverlayData *data);  // draws what waited for the direct mode
void OVL_CountScaledPixels(VYR_OverlayData *data, VYR_ScaleMode mode, float w, float h);

// present.cpp
bool OVL_PresentComposed(VYR_Renderer *renderer);
// Adds the time since start, which is 0 when nobody wants to know.
void AddProfile(Profile *profile, ProfileKind kind, uint64_t start);
uint64_t StartProfile();
