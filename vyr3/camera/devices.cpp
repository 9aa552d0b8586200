// The start and end of cameras, the list of those that the driver found, and the events about them. Cameras start and
// end on the main thread; the rest is for any thread.
#include <proto/exec.h>
#include <vyr3/events.h>
#include <vyr3/hints.h>
#include <vyr3/sort.h>
#include <vyr3/timer.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <span>
#include <utility>

#include "base/pixel_format.h"
#include "base/semaphore.h"
#include "camera_p.h"
#include "core/drivers.h"
#include "core/objects.h"
#include "events/pending_p.h"
#include "frame/opener.h"
#include "system/lock_p.h"

struct CameraState {
  std::atomic<const char *> driver_name = nullptr;  // null: not started
  VYR_CameraDriverImpl operations = {};
  Semaphore lock;                 // guards what follows; taken last, and no operation of the driver runs with it
  VYR_Camera *cameras = nullptr;  // in the order in which they came
  PendingEvents pending;
};
static PerOpener<CameraState> state;

const VYR_CameraDriverImpl &CameraOperations() { return state->operations; }

static bool Started() { return state->driver_name || VYR_SetError("Camera subsystem is not initialized"); }

// ---- References

// The first camera that matches, with a reference, or null. One without references is just going.
template <class Match>
static VYR_Camera *Find(Match matches) {
  SemaphoreLock lock(&state->lock);
  VYR_Camera *camera = state->cameras;
  while (camera && !(camera->references && matches(camera))) camera = camera->next;
  if (camera) ++camera->references;
  return camera;
}

VYR_Camera *NoSuchCamera() { return VYR_SetError("Invalid camera device instance ID"), nullptr; }

VYR_Camera *VYR_GetCameraFromID(VYR_CameraID id) {
  if (!Started()) return nullptr;
  VYR_Camera *found = Find([id](VYR_Camera *camera) { return camera->id == id; });
  return found ? found : NoSuchCamera();
}

VYR_Camera *VYR_RefCamera(const VYR_Camera *wanted) {
  return wanted ? Find([wanted](VYR_Camera *camera) { return camera == wanted; }) : nullptr;
}

OpenCamera::OpenCamera(const VYR_Camera *camera) : camera_(VYR_RefCamera(camera)) {
  if (camera_) VYR_LockMutex(camera_->lock);
}
OpenCamera::~OpenCamera() {
  if (camera_) VYR_UnlockMutex(camera_->lock);
}

static void FreeCamera(VYR_Camera *camera) {
  VYR_DestroySemaphore(camera->wake);
  VYR_DestroyMutex(camera->lock);
  VYR_FreeMemory(camera->specs);
  VYR_FreeMemory(camera->name);
  VYR_FreeMemory(camera);
}

void VYR_UnrefCamera(VYR_Camera *camera) {
  {
    SemaphoreLock lock(&state->lock);
    if (--camera->references) return;
  }
  state->operations.free_device_handle(camera);
  {
    SemaphoreLock lock(&state->lock);  // the driver may end when the list is empty
    VYR_Camera **place = &state->cameras;
    while (*place != camera) place = &(*place)->next;
    *place = camera->next;
  }
  FreeCamera(camera);
}

// ---- Events

void VYR_UpdateCamera() {
  state->pending.Take([](const PendingEvent &news) {
    VYR_Event event = {};
    event.type = VYR_EventType(news.type);
    event.device.which = news.device;
    if (VYR_EventEnabled(news.type)) VYR_PushEvent(&event);
  });
}

// ---- What drivers report

// Of two formats the greater one comes first. Only equal ones have the same rank.
static std::array<double, 7> RankOf(const VYR_CameraSpec &spec) {
  const int bits = IsFourCC(spec.format) ? 256 : BitsOf(spec.format);
  return {double(bits),
          double(spec.width),
          double(spec.height),
          FrameRate(spec),
          -double(spec.format),
          double(spec.colorspace),
          double(spec.framerate_numerator)};
}
static int CompareSpecs(const void *first, const void *second) {
  const auto a = RankOf(*static_cast<const VYR_CameraSpec *>(first));
  const auto b = RankOf(*static_cast<const VYR_CameraSpec *>(second));
  return a > b ? -1 : a < b;
}

static bool CopySpecs(VYR_Camera *camera, const VYR_CameraSpec *specs, int count) {
  if (count <= 0) return true;
  camera->specs = static_cast<VYR_CameraSpec *>(VYR_AllocateMemory(size_t(count) * sizeof *specs));
  if (!camera->specs) return false;
  std::copy_n(specs, count, camera->specs);
  VYR_Sort(camera->specs, size_t(count), sizeof *specs, CompareSpecs);
  auto equal = [](const VYR_CameraSpec &a, const VYR_CameraSpec &b) { return !memcmp(&a, &b, sizeof a); };
  camera->spec_count = int(std::unique(camera->specs, camera->specs + count, equal) - camera->specs);
  return true;
}

static bool Enter(VYR_Camera *camera) {
  SemaphoreLock lock(&state->lock);
  if (!Started()) return false;
  VYR_Camera **place = &state->cameras;
  while (*place) place = &(*place)->next;
  *place = camera;
  return true;
}

VYR_Camera *VYR_AddCamera(const char *name, VYR_CameraPosition position, const VYR_CameraSpec *specs, int count,
                          void *handle) {
  Owner<VYR_Camera, FreeCamera> camera(AllocateRecord<VYR_Camera>());
  if (!camera) return nullptr;
  camera->id = VYR_GetNextObjectID();
  camera->position = position;
  camera->handle = handle;
  camera->references = 1;
  const VYR_CameraID id = camera->id;
  if (!(camera->name = VYR_DuplicateString(name)) || !(camera->lock = VYR_CreateMutex()) ||
      !(camera->wake = VYR_CreateSemaphore(0)) || !CopySpecs(camera.Get(), specs, count) || !Enter(camera.Get()))
    return nullptr;
  state->pending.Add(VYR_EVENT_CAMERA_DEVICE_ADDED, id);
  return camera.Take();
}

// An answer holds until the camera is closed, but permission may be taken back.
void VYR_ReportCameraPermission(VYR_Camera *camera, bool approved) {
  OpenCamera open(camera);
  const int permission = approved ? 1 : -1;
  if (!open || open->permission < 0 || open->permission == permission) return;
  open->permission = permission;
  state->pending.Add(approved ? VYR_EVENT_CAMERA_DEVICE_APPROVED : VYR_EVENT_CAMERA_DEVICE_DENIED, open->id);
}

void VYR_CameraDisconnected(VYR_Camera *camera) {
  CameraReference there(VYR_RefCamera(camera));
  if (!there || there->lost.exchange(true)) return;
  if (!there->permission) VYR_ReportCameraPermission(camera, false);  // nobody will answer any more
  state->pending.Add(VYR_EVENT_CAMERA_DEVICE_REMOVED, there->id);
  VYR_UnrefCamera(camera);  // that of being there
}

VYR_Camera *VYR_FindCameraByCallback(bool (*matches)(VYR_Camera *camera, void *userdata), void *userdata) {
  if (!Started()) return nullptr;
  CameraReference found(Find([&](VYR_Camera *camera) { return matches(camera, userdata); }));
  if (!found) VYR_SetError("Device not found");
  return found.Get();
}

// ---- Start and end

static constexpr VYR_CameraDriverImpl kDefaultOperations = {
    .detect_devices = [] {},
    .open_device = [](VYR_Camera *, const VYR_CameraSpec *) { return NotSupported(); },
    .close_device = [](VYR_Camera *) {},
    .wait_device = WaitForFrameTime,
    .acquire_frame = [](VYR_Camera *, VYR_Surface *, uint64_t *, float *) { return kFrameFailed; },
    .release_frame = [](VYR_Camera *, VYR_Surface *) {},
    .free_device_handle = [](VYR_Camera *) {},
    .deinitialize = [] {},
};

static std::span<const VYR_CameraBootstrap *const> Drivers() {
  return {kCameraDrivers.drivers, size_t(kCameraDrivers.count)};
}

bool VYR_InitCamera(const char *driver_name) {
  VYR_QuitCamera();
  if (!driver_name) driver_name = VYR_GetHint("VYR_CAMERA_DRIVER");
  bool tried = false;
  auto start = [&](const VYR_CameraBootstrap *driver, bool) {
    tried = true;
    state->operations = kDefaultOperations;
    if (!driver->init(&state->operations)) return false;
    state->driver_name = driver->name;
    return true;
  };
  if (TryDrivers(Drivers(), driver_name, start)) {
    VYR_LogChosenBackend("camera", state->driver_name);
    state->operations.detect_devices();
    return true;
  }
  if (tried) return false;  // the driver has said why
  return driver_name ? VYR_SetError("Camera driver '%s' not available", driver_name)
                     : VYR_SetError("No available camera driver");
}

static bool AnyCameras() {
  SemaphoreLock lock(&state->lock);
  return state->cameras;
}

void VYR_QuitCamera() {
  if (!state->driver_name.exchange(nullptr)) return;  // from now on nobody finds a camera, or adds one
  while (AnyCameras()) {
    CameraReference camera(Find([](VYR_Camera *) { return true; }));
    if (camera) CloseCamera(camera.Get());
    if (camera && !camera->lost.exchange(true))
      VYR_UnrefCamera(camera.Get());  // that of being there
    else
      VYR_Delay(1);  // calls of other threads are about to return
  }
  state->operations.deinitialize();
  state->pending.Take([](const PendingEvent &) {});
}

int VYR_GetNumCameraDrivers() { return kCameraDrivers.count; }
const char *VYR_GetCameraDriver(int index) {
  if (index < 0 || index >= kCameraDrivers.count) return InvalidParameter("index"), nullptr;
  return kCameraDrivers.drivers[index]->name;
}
const char *VYR_GetCurrentCameraDriver() { return state->driver_name; }

VYR_CameraID *VYR_GetCameras(int *count) {
  if (count) *count = 0;
  if (!Started()) return nullptr;
  SemaphoreLock lock(&state->lock);
  size_t room = 1, found = 0;
  for (VYR_Camera *camera = state->cameras; camera; camera = camera->next) ++room;
  auto *ids = static_cast<VYR_CameraID *>(VYR_AllocateZeroedMemory(room, sizeof(VYR_CameraID)));
  if (!ids) return nullptr;
  for (VYR_Camera *camera = state->cameras; camera; camera = camera->next)
    if (!camera->lost) ids[found++] = camera->id;
  if (count) *count = int(found);
  return ids;
}
