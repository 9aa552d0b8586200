// Cameras as their drivers see them, and what the files of this room share.
//
// A driver fills in the table of operations and reports its cameras with VYR_AddCamera. All else is done for it: the
// choice of a format, the thread, the conversion of frames, the events.
#pragma once
#include <vyr3/camera.h>
#include <vyr3/mutex.h>
#include <vyr3/thread.h>

#include <atomic>

#include "base/errors.h"
#include "base/owner.h"

// ---- For drivers

enum CameraFrameResult { kFrameFailed, kNoFrameYet, kFrameReady };

// What a driver does. Start-up fills in what it leaves out, but open_device and acquire_frame.
struct VYR_CameraDriverImpl {
  void (*detect_devices)();  // adds those that are there

  // Starts the frames; the camera is locked. What the camera delivers goes into actual_spec, which is *spec at first;
  // that is the application's wish, perhaps all 0, when the camera was added without formats. The format and size must
  // be known when this returns. Whoever opens a camera gets no frames before VYR_ReportCameraPermission, which may be
  // called in here. False with an error.
  bool (*open_device)(VYR_Camera *camera, const VYR_CameraSpec *spec);

  // Also follows an open_device that failed. All frames are back; the camera isn't locked.
  void (*close_device)(VYR_Camera *camera);

  // Waits for the next frame, but not much longer than 0.1 s: closing waits for it. False when the camera is lost.
  // Without it, frames are asked for at the camera's rate.
  bool (*wait_device)(VYR_Camera *camera);

  // Gives the next frame by its pixels and pitch (of VYR_PIXELFORMAT_MJPG: the size in bytes), its time in nanoseconds
  // on any clock, and by how many degrees it has to be turned clockwise. Doesn't wait; the camera is locked.
  // kFrameFailed means that the camera is lost.
  CameraFrameResult (*acquire_frame)(VYR_Camera *camera, VYR_Surface *frame, uint64_t *timestamp, float *rotation);

  // Each frame comes back once, in any order, in whatever surface: its pixels tell which it is. The camera is locked.
  // Applications may keep eight of them: while they have all of the driver's buffers, there is no frame yet.
  void (*release_frame)(VYR_Camera *camera, VYR_Surface *frame);

  void (*free_device_handle)(VYR_Camera *camera);  // the end of the camera; nobody has it open
  void (*deinitialize)();

  // No thread is made for open cameras. One of the driver's calls VYR_CameraThreadIterate for each frame until that is
  // false. When the camera is lost it calls VYR_CameraThread instead, which goes on until the camera is closed.
  // close_device waits for that thread.
  bool provides_own_thread;
};

struct VYR_CameraBootstrap {
  const char *name, *description;
  bool (*init)(VYR_CameraDriverImpl *operations);  // false with an error when the driver can't run
};

// Weak, so that tests can bring drivers of their own.
struct CameraDrivers {
  const VYR_CameraBootstrap *const *drivers;
  int count;
};
extern const CameraDrivers kCameraDrivers;

// Any thread may call these, but without a lock that an operation takes. A camera that has gone is ignored.

// Null with an error; the handle is still the caller's then. specs is what the camera can deliver, if that is known.
VYR_Camera *VYR_AddCamera(const char *name, VYR_CameraPosition position, const VYR_CameraSpec *specs, int count,
                          void *handle);
void VYR_CameraDisconnected(VYR_Camera *camera);
void VYR_ReportCameraPermission(VYR_Camera *camera, bool approved);  // for an open camera
// The first camera for which matches(camera, userdata) is true; that must not call anything here. Null with an error.
VYR_Camera *VYR_FindCameraByCallback(bool (*matches)(VYR_Camera *camera, void *userdata), void *userdata);

int VYR_CameraThread(void *camera);
bool VYR_CameraThreadIterate(VYR_Camera *camera);  // false: the thread has to end

// ---- The records

// A place for a frame on its way to the application.
struct CameraFrame {
  VYR_Surface *surface;
  uint64_t timestamp;
  CameraFrame *next;
};

struct VYR_Camera {
  // These stay.
  VYR_CameraID id;
  char *name;
  VYR_CameraPosition position;
  VYR_CameraSpec *specs;  // what it can deliver, the best first
  int spec_count;
  void *handle;     // the driver's
  VYR_Mutex *lock;  // guards what follows, up to the list's part
  VYR_Semaphore *wake;

  bool open;                   // until it is closed entirely
  std::atomic<bool> shutdown;  // the thread shall end
  std::atomic<bool> lost;
  std::atomic<int> permission;           // as applications see it
  VYR_CameraSpec actual_spec;            // what the driver delivers
  VYR_CameraSpec application_spec;       // what the application gets
  VYR_Surface *acquired;                 // the driver's frame
  VYR_Surface *converted;                // the same in another format, on its way to another size
  VYR_Surface *blank;                    // what the camera shows when it is lost
  CameraFrame frames[8];                 // each is in one of the lists, or on its way; the newest come first
  CameraFrame *empty, *filled, *in_use;  // the application has those in use
  bool hands_over;                       // frames keep the driver's pixels, until the application gives them back
  int frames_to_drop;
  uint64_t first_timestamp, base_timestamp;  // the same moment, on the driver's clock and on ours
  uint64_t last_timestamp;                   // of the newest frame, on ours
  VYR_PropertiesID properties;
  VYR_Thread *thread;
  void *driver_data;

  int references;  // guarded by the list, like next: of being there, of being open, and of each call
  VYR_Camera *next;
};

// ---- devices.cpp: the start and end of cameras, and their list

bool VYR_InitCamera(const char *driver_name);  // null: the hint's, or the first that runs
void VYR_QuitCamera();
void VYR_UpdateCamera();                         // posts the pending events
const VYR_CameraDriverImpl &CameraOperations();  // the driver's

// A reference keeps the record. Both give one, or null: the first with an error, the other when the camera has gone.
VYR_Camera *VYR_GetCameraFromID(VYR_CameraID id);
VYR_Camera *VYR_RefCamera(const VYR_Camera *camera);
void VYR_UnrefCamera(VYR_Camera *camera);
VYR_Camera *NoSuchCamera();  // null with the error
using CameraReference = Owner<VYR_Camera, VYR_UnrefCamera>;

// What an application or a driver calls an open camera: false when it isn't, or has gone. Else it stays open, and
// locked, as long as this lives.
class OpenCamera {
 public:
  explicit OpenCamera(const VYR_Camera *camera);
  ~OpenCamera();
  OpenCamera(const OpenCamera &) = delete;
  explicit operator bool() const { return camera_ && camera_->open && !camera_->shutdown; }
  VYR_Camera *operator->() const { return camera_.Get(); }

 private:
  CameraReference camera_;
};

// ---- camera.cpp

void CloseCamera(VYR_Camera *camera);  // referenced by the caller; does nothing when it isn't open

// ---- frames.cpp: their way from the driver to the application; the camera is locked, or not open yet

bool PrepareFrames(VYR_Camera *camera);  // for actual_spec and application_spec. False with an error.
void ReturnFrames(VYR_Camera *camera);   // to the driver, all of them
void DestroyFrames(VYR_Camera *camera);
bool WaitForFrameTime(VYR_Camera *camera);  // or until the camera closes; true

// Frames a second; 0 when that isn't known.
inline double FrameRate(const VYR_CameraSpec &spec) {
  return spec.framerate_denominator > 0 ? double(spec.framerate_numerator) / spec.framerate_denominator : 0;
}

inline void PushFrame(CameraFrame **list, CameraFrame *frame) {
  frame->next = *list;
  *list = frame;
}
// Takes out the frame of a place in a list. Null when there is none.
inline CameraFrame *TakeFrame(CameraFrame **place) {
  CameraFrame *frame = *place;
  if (frame) *place = frame->next;
  return frame;
}
void ReturnPixels(VYR_Camera *camera, VYR_Surface *frame);  // to the driver
