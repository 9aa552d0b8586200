// The overlay driver's beginning and end, and its hold on cgxvideo.library. One thread a renderer.
#include <vyr3/cpu.h>

#include "base/owner.h"
#include "frame/opener.h"
#include "overlay_p.h"

namespace {
// Sets up and takes down the overlay renderer, and answers what a screen's display can do.
// OVL_CreateRenderer checks the driver, the window and the colorspace, takes a use of the library,
// and has FillData allocate the renderer's data and hook the window's closing. OVL_DestroyRenderer
// unhooks the window, removes the layer, frees the data and gives the library back last, since the
// layer needs it. Renderers share the library base and its count of users.
struct VideoLibrary {
  Library *base = nullptr;
  int users = 0;
};
PerOpener<VideoLibrary> video;
}  // namespace

// The library is opened for the first user and only counted for later ones. A failed open leaves
// users at 0 and base null, so a later renderer can try again.
static bool OpenVideoLibrary() {
  if (!video->base) video->base = OpenLibrary("cgxvideo.library", 43);
  if (!video->base) return false;
  ++video->users;
  return true;
}

// To be called once for each successful open and not after a failed one. With two renderers, the
// first call takes users from 2 to 1 and returns; the second reaches 0 and closes the library.
static void CloseVideoLibrary() {
  if (--video->users) return;
  CloseLibrary(video->base);
  video->base = nullptr;
}

// Gives 0 without a screen, without an open library, or when the library is older than version 50.
// Callers read 0 as not known, not as a no.
uint32_t OVL_QueryScreen(Screen *screen, uint32_t attribute) {
  constexpr int kCanAnswer = 50;
  return screen && video->base && video->base->version >= kCanAnswer ? GetVideoScreenAttr(screen, attribute) : 0;
}

static bool OVL_SetVSync(VYR_Renderer *renderer, int vsync) {
  if (vsync != 0 && vsync != 1) return NotSupported();
  DataOf(renderer)->vsync = vsync;
  return true;
}

// The layer must be gone before its window.
static void OVL_WindowClosing(void *hook_data) {
  auto *data = static_cast<VYR_OverlayData *>(hook_data);
  MOS_TRACE("Intuition window closing");
  OVL_DestroyOverlay(data);
  // Refusals are kept by window address, and a later window may get the same one.
  for (FailedLayer &failure : data->failures) failure = {};
}

static void OVL_DestroyRenderer(VYR_Renderer *renderer) {
  VYR_OverlayData *data = DataOf(renderer);
  // Without data, OVL_CreateRenderer has already given back its use of the library; another
  // CloseVideoLibrary would take one too many.
  if (!data) return;
  MOS_WindowData *window = DriverData(renderer->window);
  // The window may outlive the renderer, and its hook must not be called with freed data.
  if (window && window->close_hook_data == data) window->close_hook = nullptr, window->close_hook_data = nullptr;
  OVL_DestroyOverlay(data);
  VYR_DestroySurface(data->composition);
  VYR_FreeAligned(data->row_buffer);
  VYR_FreeMemory(data);
  renderer->internal = nullptr;
  CloseVideoLibrary();
}

static constexpr RenderOperations kOverlayOperations = {
    .window_event = OVL_WindowEvent,
    .queue_draw_points = OVL_QueueDrawPoints,
    .queue_draw_lines = OVL_QueueDrawPoints,
    .queue_fill_rects = OVL_QueueFillRects,
    .queue_copy = OVL_QueueCopy,
    .queue_copy_ex = OVL_QueueCopyEx,
    .queue_geometry = OVL_QueueGeometry,
    .run_command_queue = OVL_RunCommandQueue,
    .create_texture = OVL_CreateTexture,
    .destroy_texture = OVL_DestroyTexture,
    .update_texture = OVL_UpdateTexture,
    .update_texture_yuv = OVL_UpdateTextureYUV,
    .update_texture_nv = OVL_UpdateTextureNV,
    .lock_texture = OVL_LockTexture,
    .set_render_target = OVL_SetRenderTarget,
    .render_read_pixels = OVL_RenderReadPixels,
    .render_present = OVL_PresentComposed,
    .set_vsync = OVL_SetVSync,
    .destroy_renderer = OVL_DestroyRenderer,
};

static constexpr VYR_PixelFormat kFormats[] = {
    VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_ABGR8888, VYR_PIXELFORMAT_XBGR8888,
    VYR_PIXELFORMAT_RGBA8888, VYR_PIXELFORMAT_RGBX8888, VYR_PIXELFORMAT_BGRA8888, VYR_PIXELFORMAT_BGRX8888,
    VYR_PIXELFORMAT_RGB565,   VYR_PIXELFORMAT_XRGB1555, VYR_PIXELFORMAT_YV12,     VYR_PIXELFORMAT_IYUV,
    VYR_PIXELFORMAT_NV12,     VYR_PIXELFORMAT_NV21,     VYR_PIXELFORMAT_YUY2,     VYR_PIXELFORMAT_UYVY,
    VYR_PIXELFORMAT_YVYU};

static bool CanShow(Screen *screen) {
  uint32_t features = OVL_QueryScreen(screen, VSCR_Features), formats = OVL_QueryScreen(screen, VSCR_Formats);
  if (DebugTraceEnabled()) {
    VYR_SYS_DebugTrace("OVL_CreateRenderer", "screen 0x%08lx: features 0x%08x, formats 0x%08x, max width %d",
                       long(screen), features, formats, int(OVL_QueryScreen(screen, VSCR_MaxWidth)));
  }
  constexpr uint32_t kRGB16 = 1 << (VSRC_RGB16 - 1);
  // A mask of 0 is not known and passes, so only a definite no refuses the screen. Source format n
  // is bit n - 1 of the formats.
  return (!features || features & VFEATURE_LAYERS) && (!formats || formats & kRGB16);
}

static bool FillData(VYR_Renderer *renderer, VYR_Window *window, VYR_PropertiesID properties) {
  auto *data = AllocateRecord<VYR_OverlayData>();
  if (!data) return false;
  renderer->internal = data;
  renderer->ops = kOverlayOperations;  // from here on, the core destroys what is there
  renderer->tiles_by_copies = renderer->prefers_rects = renderer->has_own_lines = true;
  data->window = window;
  data->clear_color = 0xFF000000;
  data->repaint = true;
  data->window_x = data->window_y = INT16_MIN;
  data->vsync = VYR_GetNumberProperty(properties, VYR_PROP_RENDERER_CREATE_PRESENT_VSYNC, 0);
  data->altivec = VYR_HasAltiVec();
  for (VYR_PixelFormat format : kFormats)
    if (!VYR_AddSupportedTextureFormat(renderer, format)) return false;
  // The hook also marks the window as taken: OVL_CreateRenderer refuses a window that has one.
  DriverData(window)->close_hook_data = data;
  DriverData(window)->close_hook = OVL_WindowClosing;
  return true;
}

static bool OVL_CreateRenderer(VYR_Renderer *renderer, VYR_Window *window, VYR_PropertiesID properties) {
  const char *driver = VYR_GetCurrentVideoDriver();
  if (!driver || VYR_CompareStringsCaseless(driver, "MorphOS") || !DriverData(window))
    return VYR_SetError("The overlay renderer needs the MorphOS video driver");
  if (DriverData(window)->close_hook) return VYR_SetError("The window already has an overlay renderer");
  VYR_SetupRendererColorspace(renderer, properties);
  if (renderer->output_colorspace != VYR_COLORSPACE_SRGB) return VYR_SetError("Unsupported output colorspace");
  if (!OpenVideoLibrary()) {
    MOS_TRACE("no cgxvideo.library 43+");
    return VYR_SetError("Couldn't open cgxvideo.library 43+");
  }
  const Window *win = SystemWindow(window);
  // Without a system window there is no screen to ask yet; OVL_SetupOverlay asks it when a layer
  // is made.
  bool able = !win || CanShow(win->screen);
  if (!able || !FillData(renderer, window, properties)) {
    // Once internal is set, OVL_DestroyRenderer gives the library back; closing it here too would
    // count down twice.
    if (!renderer->internal) CloseVideoLibrary();
    return able ? false : VYR_SetError("No 16-bit RGB overlay on this screen");
  }
  MOS_TRACE("cgxvideo.library %d.%d, window %dx%d, vsync %d, altivec %d", video->base->version, video->base->revision,
            window->w, window->h, DataOf(renderer)->vsync, DataOf(renderer)->altivec);
  return true;
}

extern const VYR_RenderDriver OVL_RenderDriver;
const VYR_RenderDriver OVL_RenderDriver = {OVL_CreateRenderer, "overlay"};
