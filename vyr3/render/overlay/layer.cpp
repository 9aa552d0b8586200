// The video layer itself: making it, placing it in the window, and painting around it. One thread a renderer.
#include <proto/cybergraphics.h>
#include <vyr3/timer.h>

#include <algorithm>

#include "overlay_p.h"

// Makes the video layer, keeps it at its place in the window and paints the window so that the
// layer shows through. For a frame, OVL_SetupOverlay comes first and keeps, replaces or refuses a
// layer; OVL_PlaceOverlay then sets its indents and paints around it, and the picture is written
// between OVL_LockOverlay and OVL_UnlockAndSwap. The repaint flag ties these together: whatever
// makes the window's own pixels stale sets it, and OVL_PaintWindowBackground clears it. Window
// events go through the same functions between frames.
static const char *NameOf(LayerMode mode) { return mode == kDirect ? "direct" : "composed"; }
static const char *NameOfFormat(uint32_t format) {
  return format == VSRC_YCbCr16 ? "YCbCr16" : format == VSRC_RGB16 ? "RGB16" : "YCbCr420";
}

// Works without a layer too, and then only resets the state. Forgetting the textures and the fill
// makes the next frame write its picture anew, since a new layer holds nothing of the old one. The
// plan stays as it was, so it means something only while layer is set.
void OVL_DestroyOverlay(VYR_OverlayData *data) {
  if (data->layer) {
    const LayerPlan &plan = data->plan;
    MOS_TRACE("%s %s overlay %dx%d", NameOf(plan.mode), NameOfFormat(plan.format), plan.w, plan.h);
    DetachVLayer(data->layer);
    DeleteVLayerHandle(data->layer);
  }
  data->layer = nullptr;
  data->layer_window = nullptr;
  data->color_key_used = false;
  data->direct_texture = data->direct_update_texture = nullptr;
  data->layer_filled = false;
  data->repaint = true;
}

namespace {
// What the screen's display can do; 0 is not known, and then worth a try.
struct Abilities {
  explicit Abilities(Screen *screen)
      : features(OVL_QueryScreen(screen, VSCR_Features)),
        formats(OVL_QueryScreen(screen, VSCR_Formats)),
        max_width(OVL_QueryScreen(screen, VSCR_MaxWidth)) {}

  // A mask of 0 passes every test here, so an unknown display is simply asked for the layer, and
  // its refusal is handled like any other.
  bool Has(uint32_t feature) const { return !features || features & feature; }
  bool Allow(const LayerPlan &plan) const {
    return Has(VFEATURE_LAYERS) && (!formats || formats >> (plan.format - 1) & 1) &&
           (!max_width || uint32_t(plan.w) <= max_width);
  }
  uint32_t features, formats, max_width;
};
}  // namespace

static VLayer *MakeLayer(Window *win, const LayerPlan &plan, bool double_buffer, bool color_key, uint32_t *error) {
  const TagItem tags[] = {Tag(VOA_SourceFormat, plan.format),
                          Tag(VOA_SourceWidth, plan.w),
                          Tag(VOA_SourceHeight, plan.h),
                          Tag(VOA_DoubleBuffer, double_buffer),
                          Tag(VOA_Filter, plan.filter),
                          Tag(VOA_UseColorKey, color_key),
                          Tag(VOA_Error, reinterpret_cast<intptr_t>(error)),
                          {TAG_DONE}};
  VLayer *layer = CreateVLayerHandleTagList(win->screen, tags);
  const TagItem indents[] = {
      Tag(VOA_LeftIndent, 0), Tag(VOA_RightIndent, 0), Tag(VOA_TopIndent, 0), Tag(VOA_BottomIndent, 0), {TAG_DONE}};
  // Attaching gives 0 on success. A layer that can't be attached is deleted here, so the caller
  // gets either a layer that is in the window or null.
  if (!layer || !AttachVLayerTagList(layer, win, indents)) return layer;
  DeleteVLayerHandle(layer);
  return nullptr;
}

// The two flags lead OVL_ChooseSourceFormat to the next simpler format, while the entry in
// failures stops the same request from being repeated each frame. Returns false so that the caller
// can pass it on.
static bool RememberFailure(VYR_OverlayData *data, const Window *win, const LayerPlan &plan) {
  if (plan.format == VSRC_YCbCr420) data->ycbcr420_failed = true;
  if (plan.format == VSRC_YCbCr16) data->ycbcr16_failed = true;
  data->failures[plan.mode] = {win, plan.format, plan.w, plan.h, VYR_GetTicks()};
  return false;
}

// A screen that refused a layer isn't asked for the same one again and again.
static bool FailedLately(const VYR_OverlayData *data, const Window *win, const LayerPlan &plan) {
  constexpr uint64_t kPatience = 2000;
  const FailedLayer &failure = data->failures[plan.mode];
  if (failure.win != win || failure.format != plan.format || failure.w != plan.w || failure.h != plan.h) return false;
  // While the window has another layer, the refusal holds for as long as that layer lives, since
  // trying again would destroy a working one. With no layer there is nothing to lose, so the same
  // request is allowed again after 2000 ms.
  return (data->layer && data->layer_window == win) || VYR_GetTicks() < failure.tick + kPatience;
}

// The mode is left out: a composed picture and a texture of the same size, format and filter can
// use the same layer.
static bool IsSameLayer(const LayerPlan &a, const LayerPlan &b) {
  return a.format == b.format && a.w == b.w && a.h == b.h && a.filter == b.filter;
}

// True means that data->layer fits the plan. False has several reasons: the change is put off, the
// size is empty, the request failed lately, or the display refused. Only in the last case has the
// old layer been destroyed as well.
bool OVL_SetupOverlay(VYR_OverlayData *data, Window *win, const LayerPlan &plan, bool defer) {
  constexpr int kFramesToChange = 8;
  if (data->layer && data->layer_window == win) {
    if (IsSameLayer(data->plan, plan)) {
      if (data->plan.mode != plan.mode) MOS_TRACE("%dx%d overlay now %s", plan.w, plan.h, NameOf(plan.mode));
      data->plan.mode = plan.mode;
      // Only a direct match ends the count. While a change to direct mode is put off, the frames
      // are composed and match the present layer here; resetting for them would keep the count
      // from ever reaching its limit.
      if (plan.mode == kDirect) data->retry_count = 0;
      return true;
    }
    // With defer, the first seven calls count 1 to 7 and return false; the eighth goes on and
    // replaces the layer. A single odd frame thus doesn't cost a new layer.
    if (defer && ++data->retry_count < kFramesToChange) return false;
  }
  data->retry_count = 0;
  if (!win->screen || plan.w <= 0 || plan.h <= 0 || FailedLately(data, win, plan)) return false;
  OVL_DestroyOverlay(data);

  Abilities able(win->screen);
  bool double_buffer = able.Has(VFEATURE_DOUBLE_BUFFER), color_key = able.Has(VFEATURE_COLOR_KEY);
  MOS_TRACE("new %s %s overlay %dx%d, filter %d, double buffer %d, color key %d, screen 0x%08lx %dx%d",
            NameOf(plan.mode), NameOfFormat(plan.format), plan.w, plan.h, plan.filter, double_buffer, color_key,
            long(win->screen), int(win->screen->Width), int(win->screen->Height));
  uint32_t error = 0;
  VLayer *layer = able.Allow(plan) ? MakeLayer(win, plan, double_buffer, color_key, &error) : nullptr;
  if (!layer) {
    MOS_TRACE("no %dx%d overlay: error %u, features 0x%08x, formats 0x%08x, max width %u", plan.w, plan.h, error,
              able.features, able.formats, able.max_width);
    return RememberFailure(data, win, plan);
  }
  data->layer = layer;
  data->layer_window = win;
  data->plan = plan;
  data->double_buffer = double_buffer;
  data->color_key_used = color_key;
  // The key gets full alpha, as it is used as a fill colour for the window.
  data->color_key = color_key ? Opaque(uint32_t(GetVLayerAttr(layer, VOA_ColorKey))) : 0;
  MOS_TRACE("key color 0x%08x", data->color_key);
  // The left and top indents are never below 0, so four times -1 can't match and the first
  // OVL_SetGeometry sets them for certain.
  std::fill_n(data->indents, 4, -1);
  data->window_x = data->window_y = INT16_MIN;
  data->repaint = true;
  data->lock_traced = false;
  // The best times start at the maximum, so that any measured one is better. The way of writing
  // that was chosen for the former layer is kept to begin with.
  data->upload = {0, UINT64_MAX, UINT64_MAX, data->upload.in_place};
  return true;
}

// Tells the layer its place as distances from the window's inner edges, and only when these or the
// window's position changed. In a window 640 wide, a rect at 0 that is 600 wide leaves 40, which
// gives a right indent of 39. With the full 640 it is -1 if there is a right border, and 0 if
// there is none, where the last column stays uncovered.
static void OVL_SetGeometry(VYR_OverlayData *data, Window *win, const VYR_Rect &rect) {
  VYR_Rect inner = InnerBox(win);
  int right = inner.w - (rect.x + rect.w), bottom = inner.h - (rect.y + rect.h);
  // These two count to the layer's last pixel. Where the window has no border, nothing lies behind its last one.
  const int indents[] = {std::max(rect.x, 0), std::max(rect.y, 0),
                         std::max(right, 0) - (right > 0 || win->BorderRight > 0),
                         std::max(bottom, 0) - (bottom > 0 || win->BorderBottom > 0)};
  // In a window that grew, the indents may be the same, and it was painted for the former place.
  if (!SameRect(rect, data->layer_rect)) data->repaint = true;
  data->layer_rect = rect;
  if (!std::equal(indents, indents + 4, data->indents)) {
    MOS_TRACE("window %dx%d, overlay at %d,%d %dx%d", inner.w, inner.h, rect.x, rect.y, rect.w, rect.h);
    std::copy_n(indents, 4, data->indents);
    data->repaint = true;
  } else if (data->window_x == win->LeftEdge && data->window_y == win->TopEdge) {
    return;
  }
  // Reached with equal indents too when the window has moved: the layer is then told its place
  // again.
  data->window_x = win->LeftEdge, data->window_y = win->TopEdge;
  const TagItem tags[] = {Tag(VOA_LeftIndent, indents[0]),
                          Tag(VOA_TopIndent, indents[1]),
                          Tag(VOA_RightIndent, indents[2]),
                          Tag(VOA_BottomIndent, indents[3]),
                          {TAG_DONE}};
  SetVLayerAttrTagList(data->layer, tags);
}

// A non-null result leaves the layer locked, and the caller must unlock it, as OVL_UnlockAndSwap
// does. On null it is not locked.
uint8_t *OVL_LockOverlay(VYR_OverlayData *data, size_t *modulo) {
  data->direct_update_texture = nullptr;  // what it wrote will be written over
  *modulo = size_t(data->plan.w) * 2;
  if (!LockVLayer(data->layer)) {
    MOS_TRACE("LockVLayer() failed");
    return nullptr;
  }
  auto *base = reinterpret_cast<uint8_t *>(GetVLayerAttr(data->layer, VOA_BaseAddress));
  // The width times two, set above, is only a guess for when the layer gives no modulo: 320 pixels
  // would make 640 bytes a row.
  if (size_t answer = GetVLayerAttr(data->layer, VOA_Modulo)) *modulo = answer;
  if (!base) {
    MOS_TRACE("no VOA_BaseAddress");
    UnlockVLayer(data->layer);
    return nullptr;
  }
  if (!data->lock_traced) {
    MOS_TRACE("%dx%d %s overlay: VOA_Width %d, VOA_Height %d, VOA_Modulo %d, base 0x%08lx in %s", data->plan.w,
              data->plan.h, NameOfFormat(data->plan.format), int(GetVLayerAttr(data->layer, VOA_Width)),
              int(GetVLayerAttr(data->layer, VOA_Height)), int(*modulo), long(base),
              TypeOfMem(base) ? "system RAM" : "video memory");
  }
  data->lock_traced = true;
  return base;
}

// Also serves for a picture that was written and unlocked earlier. The wait comes before the swap,
// so that the buffers change at the start of a display frame.
void OVL_SwapOverlay(VYR_OverlayData *data) {
  data->direct_update_texture = nullptr;
  if (data->vsync) WaitTOF();
  if (data->double_buffer) SwapVLayerBuffers(data->layer);
  if (data->drawing_into_window) MOS_TRACE("back to the overlay");
  data->drawing_into_window = false;
}

void OVL_UnlockAndSwap(VYR_OverlayData *data) {
  UnlockVLayer(data->layer);
  OVL_SwapOverlay(data);
}

// Goes from the best format to the simplest: planar video tries YCbCr420, then YCbCr16, then
// RGB16, moving on as refusals are noted. Packed video starts at YCbCr16, and textures without a
// video format always get RGB16.
uint32_t OVL_ChooseSourceFormat(VYR_OverlayData *data, const Window *win, const RenderTexture *texture) {
  constexpr int kFullRange = 2;  // layers know only the limited one
  if (!IsFourCC(texture->format) || data->ycbcr16_failed || ColorspaceRange(texture->colorspace) == kFullRange)
    return VSRC_RGB16;
  if (!HasPlanes(texture->format) || data->ycbcr420_failed) return VSRC_YCbCr16;
  // This runs for each frame with a texture, so the screen is asked only when it is another one
  // than last time.
  if (data->format_screen != win->screen) {
    data->format_screen = win->screen;
    data->format_screen_formats = OVL_QueryScreen(win->screen, VSCR_Formats);
  }
  uint32_t formats = data->format_screen_formats;
  return !formats || formats >> (VSRC_YCbCr420 - 1) & 1 ? VSRC_YCbCr420 : VSRC_YCbCr16;
}

// Nothing when it is empty.
static void FillWindowRect(Window *win, int x, int y, int w, int h, uint32_t color) {
  // Callers pass strips that may be empty or negative, and a negative width would become a huge
  // one in 16 bits. The borders are added because the window's RastPort starts at its outer
  // corner.
  if (w <= 0 || h <= 0) return;
  FillPixelArray(win->RPort, uint16_t(x + win->BorderLeft), uint16_t(y + win->BorderTop), uint16_t(w), uint16_t(h),
                 color);
}

void OVL_FillWindow(Window *win, uint32_t color) {
  VYR_Rect inner = InnerBox(win);
  if (win->RPort) FillWindowRect(win, 0, 0, inner.w, inner.h, color);
}

// The layer's place gets the colour key; what lies around it, the colour of the last clear.
void OVL_PaintWindowBackground(VYR_OverlayData *data, Window *win, const VYR_Rect &rect, bool with_layer) {
  uint32_t color = Opaque(data->clear_color);
  bool keyed = with_layer && data->color_key_used;
  if (!data->repaint && color == data->painted_color && with_layer == data->painted_with_layer) return;
  data->painted_color = color;
  data->painted_with_layer = with_layer;
  data->repaint = false;
  if (!win->RPort) return;
  VYR_Rect inner = InnerBox(win);
  int left = std::max(rect.x, 0), top = std::max(rect.y, 0);
  // With a key and no right border, the layer lacks the last column, so the key must stop before
  // it. For a rect that fills a window of 640, right is 639, and column 639 gets the background
  // colour until PaintEdges draws the picture there.
  int right = std::min(rect.x + rect.w, inner.w - (keyed && !win->BorderRight));
  int bottom = std::min(rect.y + rect.h, inner.h - (keyed && !win->BorderBottom));
  // A layer without a key needs no hole in the window, and a rect wholly outside leaves nothing to
  // spare. Otherwise the four strips go around the rect; without a layer its inside is left alone,
  // since the picture is drawn there next.
  if ((with_layer && !keyed) || right <= left || bottom <= top) return OVL_FillWindow(win, color);
  FillWindowRect(win, 0, 0, inner.w, top, color);
  FillWindowRect(win, 0, bottom, inner.w, inner.h - bottom, color);
  FillWindowRect(win, 0, top, left, bottom - top, color);
  FillWindowRect(win, right, top, inner.w - right, bottom - top, color);
  if (keyed) FillWindowRect(win, left, top, right - left, bottom - top, data->color_key);
}

void OVL_PlaceOverlay(VYR_OverlayData *data, Window *win, const VYR_Rect &rect) {
  // Has to come first: it sets repaint when the place changed, and the painting looks at that.
  OVL_SetGeometry(data, win, rect);
  OVL_PaintWindowBackground(data, win, rect, true);
}

// Some displays forget the layer's picture when it moves.
static void Refill(VYR_OverlayData *data) {
  VYR_Surface *composition = data->composition;
  if (data->plan.mode == kComposed) {
    // The composition is written again only if it still is the picture on show. Once
    // composition_drawn is set it holds part of the next frame, and with another size it doesn't
    // fit the layer.
    if (!composition || data->composition_drawn || composition->w != data->plan.w || composition->h != data->plan.h)
      return;
    OVL_UploadRGB(data, composition, {0, 0, composition->w, composition->h});
  } else if (data->direct_texture) {
    RenderTexture *texture = data->direct_texture;
    if (OVL_UploadTexture(data, texture, data->direct_source)) data->direct_generation = DataOf(texture)->generation;
  } else if (data->layer_filled) {
    OVL_FillOverlay(data, data->layer_fill_color);
  }
}

void OVL_WindowEvent(VYR_Renderer *renderer, const VYR_WindowEvent *event) {
  VYR_OverlayData *data = DataOf(renderer);
  Window *win = SystemWindow(renderer->window);
  // While the picture is drawn into the window itself, a layer that is still there must not be
  // placed or painted for.
  bool active = win && data->layer && data->layer_window == win && !data->drawing_into_window;
  switch (event->type) {
    case VYR_EVENT_WINDOW_EXPOSED:
      data->repaint = true;
      if (active) OVL_PlaceOverlay(data, win, data->layer_rect);
      return;
    case VYR_EVENT_WINDOW_MOVED:
      MOS_TRACE("window moved to %d,%d, overlay %s", int(event->data1), int(event->data2),
                active ? "shown again" : "not shown");
      // Forgets the position so that OVL_SetGeometry sets the indents again even though a move
      // leaves them the same.
      data->window_x = data->window_y = INT16_MIN;
      if (!active) return;
      OVL_SetGeometry(data, win, data->layer_rect);
      return Refill(data);
    case VYR_EVENT_WINDOW_RESIZED:
    case VYR_EVENT_WINDOW_PIXEL_SIZE_CHANGED:
      // Only noted here: the new rect comes with the next frame, which places the layer.
      data->repaint = true;
      return;
    default:
      return;
  }
}
