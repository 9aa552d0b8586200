// Renderers: the choice of a driver, creation, properties and the end. One thread a renderer.
#include <vyr3/hints.h>
#include <vyr3/log.h>
#include <vyr3/number.h>
#include <vyr3/string.h>

#include <cstring>
#include <span>

#include "base/owner.h"
#include "core/drivers.h"
#include "core/hash_table.h"
#include "core/objects.h"
#include "events/events_p.h"
#include "render_p.h"
#include "software/software.h"
#include "video/video_p.h"

// Creates renderers, publishes what they are as properties, and ends them. Each way of creating
// one leads to VYR_CreateRendererWithProperties, which registers the handle and lets FillRenderer
// pick a driver, set defaults, publish properties and tie the renderer to its window. A window
// refers to its renderer through a property and a renderer list, and an event watch keeps size and
// HDR state current. Ending has two stages: VYR_DestroyRendererWithoutFreeing releases the
// contents and marks the record destroyed, and VYR_DestroyRenderer also frees the record.
// CheckRenderer refuses a record between the two.
constexpr char kWindowRenderer[] = "VYR.internal.window.renderer";
// Set by Request::ShowSurface and read by CanServe, to keep out drivers that themselves draw
// through the window's surface.
constexpr char kShowsSurface[] = "VYR.internal.renderer.create.shows_surface";

static bool CheckHandle(VYR_Renderer *renderer) { return CheckObject(renderer, VYR_OBJECT_RENDERER, "renderer"); }

// Tells two failures apart: a handle that isn't a renderer, and a valid one whose contents have
// already been released. The second can still be passed to VYR_DestroyRenderer.
bool CheckRenderer(VYR_Renderer *renderer) {
  if (!CheckHandle(renderer)) return false;
  return !renderer->destroyed || VYR_SetError("Renderer's window has been destroyed, can't use further");
}

// Made on first use, since a driver may publish texture formats before Publish runs. Gives 0 if
// creation fails, and the next call then tries again.
static VYR_PropertiesID PropertiesOf(VYR_Renderer *renderer) {
  if (!renderer->props) renderer->props = VYR_CreateProperties();
  return renderer->props;
}

int VYR_GetNumRenderDrivers() { return kRenderDrivers.count; }

// Indexes run from 0 to the count less one, in the order of the table that CreateForWindow hands
// to TryDrivers.
const char *VYR_GetRenderDriverName(int index) {
  if (index < 0 || index >= kRenderDrivers.count) return InvalidParameter("index"), nullptr;
  return kRenderDrivers.drivers[index]->name;
}

// Must run before Publish and UpdateHDR, which read output_colorspace. Without the property the
// choice is sRGB.
void VYR_SetupRendererColorspace(VYR_Renderer *renderer, VYR_PropertiesID properties) {
  renderer->output_colorspace = VYR_Colorspace(
      VYR_GetNumberProperty(properties, VYR_PROP_RENDERER_CREATE_OUTPUT_COLORSPACE, VYR_COLORSPACE_SRGB));
}

bool VYR_AddSupportedTextureFormat(VYR_Renderer *renderer, VYR_PixelFormat format) {
  size_t count = size_t(renderer->num_texture_formats);
  // Two more slots than formats: one for the new format, one for the UNKNOWN that ends the list.
  // With 2 formats stored, 4 slots are asked for, the new one goes to index 2 and the end mark to
  // index 3. On failure the old list stays as it was.
  void *grown = VYR_ReallocateMemory(renderer->texture_formats, (count + 2) * sizeof(VYR_PixelFormat));
  if (!grown) return false;
  renderer->texture_formats = static_cast<VYR_PixelFormat *>(grown);
  renderer->texture_formats[count] = format;
  renderer->texture_formats[count + 1] = VYR_PIXELFORMAT_UNKNOWN;
  renderer->num_texture_formats = int(count + 1);
  // Set again after each addition, because reallocation may have moved the array.
  return VYR_SetPointerProperty(PropertiesOf(renderer), VYR_PROP_RENDERER_TEXTURE_FORMATS, grown);
}

void UpdateColorScale(VYR_Renderer *renderer) {
  // Only in linear colour spaces does brightness grow with the numbers.
  const RenderTexture *target = renderer->target;
  bool linear = target && target->colorspace == VYR_COLORSPACE_SRGB_LINEAR;
  // A linear target brings its own white point, other targets use 1, and without a target the
  // renderer's value counts, which UpdateHDR has already set to 1 for an output that isn't linear.
  float white = linear ? target->SDR_white_point : target ? 1 : renderer->SDR_white_point;
  float scale = renderer->desired_color_scale * white;
  // A colour queued under the old scale no longer fits, so it must not count as queued.
  if (scale != renderer->color_scale) renderer->color_queued = false;
  renderer->color_scale = scale;
}

static void UpdateHDR(VYR_Renderer *renderer) {
  VYR_PropertiesID window = VYR_GetWindowProperties(renderer->window), properties = PropertiesOf(renderer);
  // Without either set of properties the earlier values stay; for a new renderer these are the
  // ones FillRenderer put there.
  if (!window || !properties) return;
  bool linear = renderer->output_colorspace == VYR_COLORSPACE_SRGB_LINEAR;
  renderer->SDR_white_point = linear ? VYR_GetFloatProperty(window, "VYR.window.SDR_white_level", 1) : 1;
  renderer->HDR_headroom = linear ? VYR_GetFloatProperty(window, "VYR.window.HDR_headroom", 1) : 1;
  // A headroom of exactly 1 means no range above SDR white, so HDR counts as off.
  VYR_SetBooleanProperty(properties, VYR_PROP_RENDERER_HDR_ENABLED, renderer->HDR_headroom > 1);
  VYR_SetFloatProperty(properties, VYR_PROP_RENDERER_SDR_WHITE_POINT, renderer->SDR_white_point);
  VYR_SetFloatProperty(properties, VYR_PROP_RENDERER_HDR_HEADROOM, renderer->HDR_headroom);
  UpdateColorScale(renderer);
}

static bool WatchWindowEvent(void *data, VYR_Event *event) {
  auto *renderer = static_cast<VYR_Renderer *>(data);
  // The watch sees events of other windows too; they pass through untouched.
  if (event->window.windowid != VYR_GetWindowID(renderer->window)) return true;
  // The driver hears of the change first, so the logical presentation below is worked out after
  // the driver has reacted.
  renderer->ops.window_event(renderer, &event->window);
  switch (event->type) {
    case VYR_EVENT_WINDOW_RESIZED:
    case VYR_EVENT_WINDOW_PIXEL_SIZE_CHANGED:
    case VYR_EVENT_WINDOW_METAL_VIEW_RESIZED:
      VYR_UpdateLogicalPresentation(renderer, &renderer->main_view);
      break;
    case VYR_EVENT_WINDOW_DISPLAY_CHANGED:
    case VYR_EVENT_WINDOW_HDR_STATE_CHANGED:
      UpdateHDR(renderer);
      break;
    default:
      break;
  }
  return true;
}

static bool CanServe(const VYR_RenderDriver &driver, VYR_PropertiesID properties) {
  return !driver.draws_window_surface || !VYR_GetBooleanProperty(properties, kShowsSurface, false);
}

// What a driver began must not meet the next one.
static bool TryDriver(VYR_Renderer *renderer, const VYR_RenderDriver &driver, VYR_Window *window,
                      VYR_PropertiesID properties) {
  // Event watchers may destroy the window while a driver changes it.
  auto lives = [window] { return !window || VYR_ObjectValid(window, VYR_OBJECT_WINDOW); };
  // An earlier driver's attempt may already have cost the window its life.
  if (!lives()) return VYR_SetError("Invalid window");
  renderer->driver = &driver;
  renderer->name = driver.name;
  renderer->window = window;
  // Success alone isn't enough: a driver may report it although the window went away meanwhile.
  if (driver.create(renderer, window, properties) && lives()) return true;
  // Keeps the clean-up from calling LeaveWindow on a window that is gone.
  if (!lives()) renderer->window = nullptr;
  // Runs the driver's destroy_renderer even after a failed create, so drivers must cope with a
  // half-built state. It also sets the destroyed flag, which the reset below takes back for the
  // next driver.
  VYR_DestroyRendererWithoutFreeing(renderer);
  *renderer = {};
  return false;
}

// names are separated by commas; null stands for all drivers.
static bool CreateForWindow(VYR_Renderer *renderer, VYR_Window *window, const char *names,
                            VYR_PropertiesID properties) {
  // Names given by the caller win over the hint. If the hint is unset too, names stays null.
  if (!names) names = VYR_GetHint("VYR_RENDER_DRIVER");
  OwnedMemory<char> problem;  // of the last driver that was asked for by name; it says more than that none was found
  auto create = [&](const VYR_RenderDriver *driver, bool by_name) {
    // A driver passed over here leaves no problem text, so asking only for it by name ends in "not
    // available".
    if (!CanServe(*driver, properties)) return false;
    if (TryDriver(renderer, *driver, window, properties)) return true;
    if (by_name) {
      // Copied, since the attempts that follow may replace the current error text.
      problem.Reset(VYR_DuplicateString(VYR_GetError()));
      VYR_LogWarn(VYR_LOG_CATEGORY_RENDER, "Couldn't create renderer %s: %s\n", driver->name, VYR_GetError());
    }
    return false;
  };
  if (!TryDrivers(std::span(kRenderDrivers.drivers, size_t(kRenderDrivers.count)), names, create)) {
    if (problem) return VYR_SetError("%s", problem.Get());
    return names ? VYR_SetError("%s not available", names) : VYR_SetError("Couldn't find matching render driver");
  }
  VYR_LogChosenBackend("render", renderer->name);
  return true;
}

// Has to follow the driver's creation, because TryDriver resets the whole record after each
// failure. Scales start at 1, as the zeros of a reset record would shrink everything to nothing.
static void PrepareViews(VYR_Renderer *renderer) {
  VYR_RenderView &view = renderer->main_view;
  view.viewport.w = view.viewport.h = -1;
  view.scale = view.logical_scale = view.current_scale = renderer->dpi_scale = {1, 1};
  renderer->view = &view;
  VYR_UpdateLogicalPresentation(renderer, &view);
}

// A driver with lines of its own ignores the hint. Otherwise a hint of 2 gives method 1, 3 gives
// method 2, and other numbers or no hint give 0.
static int ChooseLineMethod(const VYR_Renderer *renderer) {
  if (renderer->has_own_lines) return 1;
  const char *hint = VYR_GetHint("VYR_RENDER_LINE_METHOD");
  int wanted = hint ? VYR_StringToInt(hint) : 0;
  return wanted == 2 ? 1 : wanted == 3 ? 2 : 0;
}

// Only a missing property set or a failure of the last call counts as failure; the results of the
// calls between are not looked at.
static bool Publish(VYR_Renderer *renderer, VYR_Surface *surface) {
  VYR_PropertiesID properties = PropertiesOf(renderer);
  if (!properties) return false;
  VYR_SetStringProperty(properties, "VYR.renderer.name", renderer->name);
  if (renderer->window) VYR_SetPointerProperty(properties, "VYR.renderer.window", renderer->window);
  if (surface) VYR_SetPointerProperty(properties, VYR_PROP_RENDERER_SURFACE, surface);
  VYR_SetNumberProperty(properties, VYR_PROP_RENDERER_OUTPUT_COLORSPACE, renderer->output_colorspace);
  return VYR_SetBooleanProperty(properties, VYR_PROP_RENDERER_TEXTURE_WRAPPING,
                                !renderer->npot_texture_wrap_unsupported);
}

// Stops at the first step that fails and undoes nothing itself: FillRenderer then fails, and
// VYR_DestroyRenderer removes the watch and the window's references.
static bool JoinWindow(VYR_Renderer *renderer) {
  VYR_Window *window = renderer->window;
  renderer->transparent_window = VYR_GetWindowFlags(window) & VYR_WINDOW_TRANSPARENT;
  // Reads the state once by hand, since the watch reports only later changes.
  UpdateHDR(renderer);
  return VYR_SetPointerProperty(VYR_GetWindowProperties(window), kWindowRenderer, renderer) &&
         VYR_AddWindowRenderer(window, renderer) && VYR_AddWindowEventWatch(1, WatchWindowEvent, renderer);
}

// Nanoseconds per frame of the window's display, or of the primary one if there is no window or
// its display is unknown. A rate of 60000/1001 gives 1,000,000,000 * 1001 / 60000 = 16,683,333.
static uint64_t FrameInterval(VYR_Window *window) {
  VYR_DisplayID display = window ? VYR_GetDisplayForWindow(window) : 0;
  const VYR_DisplayMode *mode = VYR_GetDesktopDisplayMode(display ? display : VYR_GetPrimaryDisplay());
  // Without a usable rate this assumes 60 frames a second; the test also keeps the division below
  // from dividing by zero.
  if (!mode || mode->refresh_rate_numerator < 1 || mode->refresh_rate_denominator < 1) return 16'666'666;
  return UINT64_C(1'000'000'000) * uint64_t(mode->refresh_rate_denominator) / uint64_t(mode->refresh_rate_numerator);
}

// Frees the value only: the table compares keys as bare pointers and doesn't own them.
static void FreePalette(void *, const void *, const void *value) { VYR_FreeMemory(const_cast<void *>(value)); }

// Surfaces are served by the software driver alone, so no list of names is consulted. Clean-up
// after a failure is left to VYR_DestroyRenderer.
static bool CreateForSurface(VYR_Renderer *renderer, VYR_Surface *surface, VYR_PropertiesID properties) {
  renderer->driver = &SW_RenderDriver;
  renderer->name = SW_RenderDriver.name;
  return SW_CreateRendererForSurface(renderer, surface, properties);
}

static bool FillRenderer(VYR_Renderer *renderer, VYR_Window *window, VYR_Surface *surface, const char *names,
                         VYR_PropertiesID properties) {
  if (surface ? !CreateForSurface(renderer, surface, properties)
              : !CreateForWindow(renderer, window, names, properties)) {
    return false;
  }
  // From here on the driver is settled and the record is no longer reset, so fields set now will
  // last.
  renderer->target_mutex = VYR_CreateMutex();
  PrepareViews(renderer);
  renderer->palettes = VYR_CreateHashTable(0, false, VYR_HashPointer, VYR_KeyMatchPointer, FreePalette, nullptr);
  if (!renderer->target_mutex || !renderer->palettes) return false;
  renderer->render_command_generation = 1;
  renderer->line_method = ChooseLineMethod(renderer);
  renderer->scale_mode = VYR_SCALEMODE_LINEAR;
  // Must come before JoinWindow, whose UpdateHDR replaces these neutral values with the window's
  // own.
  renderer->SDR_white_point = renderer->HDR_headroom = renderer->desired_color_scale = renderer->color_scale = 1;
  if (!Publish(renderer, surface) || (window && !JoinWindow(renderer))) return false;
  // The result is ignored on purpose of the flow: a driver that refuses the interval still gives a
  // usable renderer, and the error is cleared at the end of creation.
  VYR_SetRenderVSync(renderer, int(VYR_GetNumberProperty(properties, VYR_PROP_RENDERER_CREATE_PRESENT_VSYNC, 0)));
  renderer->simulate_vsync_interval_ns = FrameInterval(window);
  return true;
}

VYR_Renderer *VYR_CreateRendererWithProperties(VYR_PropertiesID properties) {
  auto *window =
      static_cast<VYR_Window *>(VYR_GetPointerProperty(properties, VYR_PROP_RENDERER_CREATE_WINDOW, nullptr));
  auto *surface =
      static_cast<VYR_Surface *>(VYR_GetPointerProperty(properties, VYR_PROP_RENDERER_CREATE_SURFACE, nullptr));
  const char *names = VYR_GetStringProperty(properties, VYR_PROP_RENDERER_CREATE_NAME, nullptr);
  if (window && surface) return VYR_SetError("A renderer can't target both a window and surface"), nullptr;
  // Only the exact name "gpu" may go without window and surface; a list such as "gpu,software" is
  // refused.
  if (!window && !surface && (!names || strcmp(names, "gpu"))) return InvalidParameter("window"), nullptr;
  if (window && !CheckWindow(window)) return nullptr;
  // A window has either a surface or a renderer. This holds for ShowSurface requests too, so such
  // a renderer must be made before the window counts as having its surface.
  if (window && VYR_WindowHasSurface(window)) return VYR_SetError("Surface already associated with window"), nullptr;
  if (window && VYR_GetWindowRenderer(window)) return VYR_SetError("Renderer already associated with window"), nullptr;

  auto *renderer = AllocateRecord<VYR_Renderer>();
  if (!renderer) return nullptr;
  *renderer = {};
  const char *vsync = VYR_GetHint("VYR_RENDER_VSYNC");
  // A hint that isn't empty overrides the caller's choice. It is written into the caller's own
  // properties, and so remains there after the call.
  if (vsync && *vsync) {
    VYR_SetNumberProperty(properties, VYR_PROP_RENDERER_CREATE_PRESENT_VSYNC,
                          VYR_GetHintBoolean("VYR_RENDER_VSYNC", true));
  }
  // Registered before it is filled, because VYR_DestroyRenderer, which cleans up after a failed
  // FillRenderer, accepts registered handles only.
  if (!VYR_SetObjectValid(renderer, VYR_OBJECT_RENDERER, true)) {
    VYR_FreeMemory(renderer);
    return nullptr;
  }
  if (!FillRenderer(renderer, window, surface, names, properties)) {
    VYR_DestroyRenderer(renderer);
    return nullptr;
  }
  VYR_LogInfo(VYR_LOG_CATEGORY_RENDER, "Created renderer: %s", renderer->name);
  // Drops errors left by drivers that failed before one succeeded.
  VYR_ClearError();
  return renderer;
}

namespace {
// The properties of one creation.
class Request {
 public:
  ~Request() { VYR_DestroyProperties(properties_); }
  Request &Point(const char *name, void *value) { return VYR_SetPointerProperty(properties_, name, value), *this; }
  Request &Name(const char *name) {
    return VYR_SetStringProperty(properties_, VYR_PROP_RENDERER_CREATE_NAME, name), *this;
  }
  Request &ShowSurface() { return VYR_SetBooleanProperty(properties_, kShowsSurface, true), *this; }
  VYR_Renderer *Create() { return VYR_CreateRendererWithProperties(properties_); }

 private:
  VYR_PropertiesID properties_ = VYR_CreateProperties();
};
}  // namespace

VYR_Renderer *VYR_CreateRenderer(VYR_Window *window, const char *name) {
  return Request().Point(VYR_PROP_RENDERER_CREATE_WINDOW, window).Name(name).Create();
}

VYR_Renderer *CreateRendererForWindowSurface(VYR_Window *window, const char *names) {
  return Request().Point(VYR_PROP_RENDERER_CREATE_WINDOW, window).Name(names).ShowSurface().Create();
}

VYR_Renderer *VYR_CreateSoftwareRenderer(VYR_Surface *surface) {
  // Checked here because the general path would report the window as the invalid parameter.
  if (!surface) return InvalidParameter("surface"), nullptr;
  return Request().Point(VYR_PROP_RENDERER_CREATE_SURFACE, surface).Create();
}

// The fixed name "gpu" is what allows a null window here.
VYR_Renderer *VYR_CreateGPURenderer(VYR_GPUDevice *device, VYR_Window *window) {
  return Request()
      .Point("VYR.renderer.create.gpu.device", device)
      .Point(VYR_PROP_RENDERER_CREATE_WINDOW, window)
      .Name("gpu")
      .Create();
}

// The window starts hidden and is shown only once its renderer exists, unless the caller asked for
// a hidden one. On failure neither object is left behind.
bool VYR_CreateWindowAndRenderer(const char *title, int width, int height, VYR_WindowFlags window_flags,
                                 VYR_Window **window, VYR_Renderer **renderer) {
  if (!window) return InvalidParameter("window");
  if (!renderer) return InvalidParameter("renderer");
  *renderer = nullptr;
  *window = VYR_CreateWindow(title, width, height, window_flags | VYR_WINDOW_HIDDEN);
  if (!*window) return false;
  *renderer = VYR_CreateRenderer(*window, nullptr);
  if (!*renderer) {
    VYR_DestroyWindow(*window);
    *window = nullptr;
    return false;
  }
  if (!(window_flags & VYR_WINDOW_HIDDEN)) VYR_ShowWindow(*window);
  return true;
}

VYR_Renderer *VYR_GetWindowRenderer(VYR_Window *window) {
  return static_cast<VYR_Renderer *>(VYR_GetPointerProperty(VYR_GetWindowProperties(window), kWindowRenderer, nullptr));
}

VYR_Window *VYR_GetRenderWindow(VYR_Renderer *renderer) { return CheckRenderer(renderer) ? renderer->window : nullptr; }

const char *VYR_GetRendererName(VYR_Renderer *renderer) {
  return CheckRenderer(renderer) ? VYR_GetPersistentString(renderer->name) : nullptr;
}

VYR_PropertiesID VYR_GetRendererProperties(VYR_Renderer *renderer) {
  return CheckRenderer(renderer) ? PropertiesOf(renderer) : 0;
}

VYR_GPUDevice *VYR_GetGPURendererDevice(VYR_Renderer *renderer) {
  if (!CheckRenderer(renderer)) return nullptr;
  void *device = VYR_GetPointerProperty(PropertiesOf(renderer), "VYR.renderer.gpu.device", nullptr);
  if (!device) VYR_SetError("Renderer isn't a GPU renderer");
  return static_cast<VYR_GPUDevice *>(device);
}

bool VYR_SetDefaultTextureScaleMode(VYR_Renderer *renderer, VYR_ScaleMode mode) {
  if (!CheckRenderer(renderer)) return false;
  renderer->scale_mode = mode;
  return true;
}
bool VYR_GetDefaultTextureScaleMode(VYR_Renderer *renderer, VYR_ScaleMode *mode) {
  // Written before the check, so the caller gets a defined value even when the call fails. A null
  // mode is accepted.
  if (mode) *mode = VYR_SCALEMODE_LINEAR;
  if (!CheckRenderer(renderer)) return false;
  if (mode) *mode = renderer->scale_mode;
  return true;
}

// The member pointer selects which driver function to ask. A driver without that function yields
// null, with no error set here.
static void *AskPlatform(VYR_Renderer *renderer, void *(*RenderOperations::*question)(VYR_Renderer *)) {
  if (!CheckRenderer(renderer) || !(renderer->ops.*question)) return nullptr;
  // Hands over the commands queued so far, so that what the caller does with the layer or encoder
  // comes after them.
  VYR_RunRenderCommandQueue(renderer);
  return (renderer->ops.*question)(renderer);
}
void *VYR_GetRenderPlatformLayer(VYR_Renderer *renderer) {
  return AskPlatform(renderer, &RenderOperations::get_platform_layer);
}
void *VYR_GetRenderPlatformEncoder(VYR_Renderer *renderer) {
  return AskPlatform(renderer, &RenderOperations::get_platform_encoder);
}
bool VYR_AddRenderPlatformWaitSignal(VYR_Renderer *renderer, uint32_t wait_stage, int64_t wait_signal,
                                     int64_t done_signal) {
  if (!CheckRenderer(renderer)) return false;
  return renderer->ops.add_platform_wait_signal(renderer, wait_stage, wait_signal, done_signal);
}

static void LeaveWindow(VYR_Renderer *renderer) {
  VYR_PropertiesID properties = VYR_GetWindowProperties(renderer->window);
  // A renderer may be ended before JoinWindow has run, so the property is cleared only if it names
  // this one.
  if (VYR_GetPointerProperty(properties, kWindowRenderer, nullptr) == renderer)
    VYR_ClearProperty(properties, kWindowRenderer);
  VYR_RemoveWindowRenderer(renderer->window, renderer);
}

static void FreeCommands(VYR_RenderCommand *command) {
  while (command) {
    VYR_RenderCommand *next = command->next;
    VYR_FreeMemory(command);
    command = next;
  }
}

// Releases all but the record itself. The order matters: queued work needs the textures, and
// textures need the driver, so the driver goes after both.
void VYR_DestroyRendererWithoutFreeing(VYR_Renderer *renderer) {
  renderer->destroyed = true;
  // Taken off early, so that no window event reaches a renderer that is half gone.
  VYR_RemoveWindowEventWatch(1, WatchWindowEvent, renderer);
  if (renderer->window) LeaveWindow(renderer);
  if (renderer->output_remains) VYR_RunRenderCommandQueue(renderer);
  FreeCommands(renderer->render_commands);
  FreeCommands(renderer->render_commands_pool);
  // Emptied, so that nothing in the later steps comes upon freed commands.
  renderer->render_commands = renderer->render_commands_tail = renderer->render_commands_pool = nullptr;
  renderer->vertex_data_used = 0;
  // The loop after this takes the list's head each time, so it relies on
  // VYR_DestroyTextureInternal to unlink the texture it ends.
  if (renderer->debug_char_texture_atlas) VYR_DestroyTextureInternal(Inside(renderer->debug_char_texture_atlas), true);
  while (renderer->textures) VYR_DestroyTextureInternal(renderer->textures, true);
  VYR_DestroySurface(renderer->shape_surface);
  VYR_DestroyHashTable(renderer->palettes);
  renderer->ops.destroy_renderer(renderer);
  VYR_DestroyMutex(renderer->target_mutex);
  VYR_FreeMemory(renderer->vertex_data);
  VYR_FreeMemory(renderer->texture_formats);
  // Last, as clean-ups may destroy anything, this record too.
  VYR_PropertiesID properties = renderer->props;
  // Records of textures that ended earlier are kept until now. The next pointer is read before its
  // record is freed.
  for (RenderTexture *texture = renderer->ended_textures, *next; texture; texture = next) {
    next = texture->next;
    FreeTextureRecord(texture);
  }
  VYR_DestroyProperties(properties);
}

// Many programs end their objects in an order of their own, after VYR_Quit even: so this checks more than the hint
// asks.
void VYR_DestroyRenderer(VYR_Renderer *renderer) {
  if (!VYR_ObjectValid(renderer, VYR_OBJECT_RENDERER)) return void(InvalidParameter("renderer"));
  VYR_SetObjectValid(renderer, VYR_OBJECT_RENDERER, false);  // first: a clean-up of its properties may destroy it, too
  // Already done if the contents were released earlier; then only the record is left to free.
  if (!renderer->destroyed) VYR_DestroyRendererWithoutFreeing(renderer);
  VYR_FreeMemory(renderer);
}

void VYR_DestroyAllRenderers() {
  // Asks for one handle at a time, since ending a renderer may run clean-ups that end others and
  // would leave a longer list stale. The loop finishes because VYR_DestroyRenderer unregisters
  // each handle first.
  for (void *renderer; VYR_GetObjects(VYR_OBJECT_RENDERER, &renderer, 1);) {
    VYR_DestroyRenderer(static_cast<VYR_Renderer *>(renderer));
  }
}
