// Cameras as applications use them. Any thread.
#include <vyr3/format.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/pixel_format.h"
#include "base/surface.h"
#include "camera_p.h"
#include "core/objects.h"
#include "pixels/format_p.h"
#include "system/lock_p.h"

// ---- What cameras are like

VYR_CameraSpec **VYR_GetCameraSupportedFormats(VYR_CameraID id, int *count) {
  if (count) *count = 0;
  CameraReference camera(VYR_GetCameraFromID(id));
  if (!camera) return nullptr;
  const size_t total = size_t(camera->spec_count), list = (total + 1) * sizeof(VYR_CameraSpec *);
  auto *pointers = static_cast<VYR_CameraSpec **>(VYR_AllocateMemory(list + total * sizeof(VYR_CameraSpec)));
  if (!pointers) return nullptr;
  auto *specs = reinterpret_cast<VYR_CameraSpec *>(pointers + total + 1);
  std::copy_n(camera->specs, total, specs);
  for (size_t i = 0; i < total; ++i) pointers[i] = specs + i;
  pointers[total] = nullptr;
  if (count) *count = int(total);
  return pointers;
}

const char *VYR_GetCameraName(VYR_CameraID id) {
  CameraReference camera(VYR_GetCameraFromID(id));
  return camera ? VYR_GetPersistentString(camera->name) : nullptr;
}
VYR_CameraPosition VYR_GetCameraPosition(VYR_CameraID id) {
  CameraReference camera(VYR_GetCameraFromID(id));
  return camera ? camera->position : VYR_CAMERA_POSITION_UNKNOWN;
}

// ---- Opening

static double Shape(const VYR_CameraSpec &spec) { return double(spec.width) / spec.height; }

// The entry whose size comes nearest to the wish: by its shape, and then by its width.
static const VYR_CameraSpec *NearestSize(const VYR_Camera *camera, const VYR_CameraSpec &wish) {
  constexpr double kSameShape = 1e-6;
  const VYR_CameraSpec *best = camera->specs;
  if (wish.width <= 0 || wish.height <= 0) return best;
  auto distance = [&](const VYR_CameraSpec *spec) { return std::fabs(Shape(*spec) - Shape(wish)); };
  for (const VYR_CameraSpec *spec = best + 1; spec < camera->specs + camera->spec_count; ++spec) {
    const double gain = distance(best) - distance(spec);
    const bool nearer_width = std::abs(spec->width - wish.width) < std::abs(best->width - wish.width);
    if (gain > kSameShape || (gain >= -kSameShape && nearer_width)) best = spec;
  }
  return best;
}

// What the camera can deliver and comes nearest to the wish: first the size, then the format, then the rate.
static VYR_CameraSpec ChooseSpec(const VYR_Camera *camera, const VYR_CameraSpec &wish) {
  if (!camera->spec_count) return wish;
  const VYR_CameraSpec *first = NearestSize(camera, wish), *end = camera->specs + camera->spec_count;
  auto matches = [first](const VYR_CameraSpec &spec, VYR_PixelFormat format) {
    return spec.width == first->width && spec.height == first->height && spec.format == format;
  };
  const VYR_CameraSpec *best = std::find_if(first, end, [&](auto &spec) { return matches(spec, wish.format); });
  if (best == end) best = first;
  const double rate = FrameRate(wish);
  for (const VYR_CameraSpec *spec = best + 1; rate > 0 && spec < end; ++spec) {
    if (matches(*spec, best->format) && std::fabs(FrameRate(*spec) - rate) < std::fabs(FrameRate(*best) - rate))
      best = spec;
  }
  return *best;
}

// The application gets the format and the size that it asked for. Rate and, between video formats, colours are not
// converted, so they stay the camera's.
static VYR_CameraSpec ApplicationSpec(const VYR_CameraSpec &camera, const VYR_CameraSpec &wish) {
  VYR_CameraSpec spec = camera;
  if (wish.width > 0 && wish.height > 0) spec.width = wish.width, spec.height = wish.height;
  const bool scales = spec.width != camera.width || spec.height != camera.height;
  VYR_PixelFormat format = wish.format;
  if (!format && scales && camera.format == VYR_PIXELFORMAT_MJPG) format = VYR_PIXELFORMAT_XRGB8888;
  if (!format || format == camera.format) return spec;
  spec.format = format;
  if (!IsFourCC(camera.format) || !IsFourCC(format))
    spec.colorspace = wish.colorspace ? wish.colorspace : VYR_GetDefaultColorspaceForFormat(format);
  else if (camera.format == VYR_PIXELFORMAT_MJPG)
    spec.colorspace = VYR_COLORSPACE_JPEG;
  return spec;
}

static bool StartThread(VYR_Camera *camera) {
  if (CameraOperations().provides_own_thread) return true;
  char name[32];
  VYR_FormatString(name, sizeof name, "VYRCamera%d", int(camera->id));
  camera->thread = VYR_CreateThread(VYR_CameraThread, name, camera);
  return camera->thread || VYR_SetError("Couldn't create camera thread");
}

// The camera is locked. After a failure it has to be closed.
static bool Open(VYR_Camera *camera, const VYR_CameraSpec &wish) {
  VYR_RefCamera(camera);  // until it is closed
  camera->open = true;
  camera->shutdown = false;
  const VYR_CameraSpec spec = camera->actual_spec = ChooseSpec(camera, wish);
  if (!CameraOperations().open_device(camera, &spec)) return false;
  if (!camera->actual_spec.colorspace)
    camera->actual_spec.colorspace = VYR_GetDefaultColorspaceForFormat(camera->actual_spec.format);
  camera->application_spec = ApplicationSpec(camera->actual_spec, wish);
  return PrepareFrames(camera) && StartThread(camera);
}

VYR_Camera *VYR_OpenCamera(VYR_CameraID id, const VYR_CameraSpec *spec) {
  CameraReference camera(VYR_GetCameraFromID(id));
  if (!camera) return nullptr;
  {
    MutexLock lock(camera->lock);
    if (camera->open) return VYR_SetError("Camera already opened"), nullptr;
    if (camera->lost) return NoSuchCamera();
    if (Open(camera.Get(), spec ? *spec : VYR_CameraSpec{})) return camera.Get();
  }
  ErrorKeeper error;
  CloseCamera(camera.Get());
  return nullptr;
}

// ---- Closing

void CloseCamera(VYR_Camera *camera) {
  {
    MutexLock lock(camera->lock);
    if (!camera->open || camera->shutdown.exchange(true)) return;
  }
  // Other calls take it for closed now.
  VYR_SignalSemaphore(camera->wake);
  if (camera->thread) VYR_WaitThread(camera->thread, nullptr);
  {
    MutexLock lock(camera->lock);  // a thread of the driver may still be handing on a frame
    ReturnFrames(camera);
  }
  CameraOperations().close_device(camera);
  DestroyFrames(camera);
  VYR_DestroyProperties(camera->properties);  // without the lock: the application may clean up after them
  {
    MutexLock lock(camera->lock);
    camera->properties = 0;
    camera->thread = nullptr;
    camera->driver_data = nullptr;
    camera->permission = 0;
    camera->first_timestamp = camera->base_timestamp = camera->last_timestamp = 0;
    while (VYR_TryWaitSemaphore(camera->wake)) continue;  // a driver that waits by itself has left the signal there
    camera->open = false;
  }
  VYR_UnrefCamera(camera);
}

void VYR_CloseCamera(VYR_Camera *camera) {
  CameraReference there(VYR_RefCamera(camera));
  if (there) CloseCamera(camera);
}

// ---- Open cameras

static bool NoCamera() { return InvalidParameter("camera"); }

int VYR_GetCameraPermissionState(VYR_Camera *camera) {
  OpenCamera open(camera);
  return open ? open->permission.load() : (NoCamera(), -1);
}
VYR_CameraID VYR_GetCameraID(VYR_Camera *camera) {
  OpenCamera open(camera);
  return open ? open->id : (NoCamera(), 0);
}
VYR_PropertiesID VYR_GetCameraProperties(VYR_Camera *camera) {
  OpenCamera open(camera);
  if (!open) return NoCamera(), 0;
  if (!open->properties) open->properties = VYR_CreateProperties();
  return open->properties;
}

static bool MayBeSeen(const OpenCamera &camera) {
  return camera->permission > 0 || VYR_SetError("Camera permission has not been granted");
}

bool VYR_GetCameraFormat(VYR_Camera *camera, VYR_CameraSpec *spec) {
  OpenCamera open(camera);
  if (!open) return NoCamera();
  if (!spec) return InvalidParameter("spec");
  *spec = {};
  if (!MayBeSeen(open)) return false;
  *spec = open->application_spec;
  return true;
}

VYR_Surface *VYR_AcquireCameraFrame(VYR_Camera *camera, uint64_t *timestamp) {
  if (timestamp) *timestamp = 0;
  OpenCamera open(camera);
  if (!open) return NoCamera(), nullptr;
  if (!MayBeSeen(open)) return nullptr;
  CameraFrame **oldest = &open->filled;
  while (*oldest && (*oldest)->next) oldest = &(*oldest)->next;
  CameraFrame *frame = TakeFrame(oldest);
  if (!frame) return nullptr;
  PushFrame(&open->in_use, frame);
  if (timestamp) *timestamp = frame->timestamp;
  return frame->surface;
}

void VYR_ReleaseCameraFrame(VYR_Camera *camera, VYR_Surface *surface) {
  OpenCamera open(camera);
  if (!open || !surface) return;
  CameraFrame **place = &open->in_use;
  while (*place && (*place)->surface != surface) place = &(*place)->next;
  CameraFrame *frame = TakeFrame(place);
  if (!frame) return;
  if (open->hands_over) ReturnPixels(camera, surface);
  SurfaceLock decoded(surface);  // the next picture goes there
  frame->timestamp = 0;
  PushFrame(&open->empty, frame);
}
