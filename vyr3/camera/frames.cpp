// The frames of an open camera: its thread takes them from the driver, and makes them what the application asked for.
#include <vyr3/timer.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/bytes.h"
#include "base/pixel_format.h"
#include "base/surface.h"
#include "camera_p.h"
#include "pixels/stretch_p.h"
#include "system/lock_p.h"
#include "system/thread_p.h"

// ---- Black frames

// A grey JPEG picture with codes of its own: a first value is 0 or 10, then 4 bits; a block ends with 0. Only the first
// block says that it is black. The others are like the one before, and so all their bits are 0.
struct BlackJPEG {
  uint8_t quantiser[7] = {0xFF, 0xD8, 0xFF, 0xDB, 0, 67, 0}, factors[64];  // all 128
  uint8_t frame[5] = {0xFF, 0xC0, 0, 11, 8}, height[2], width[2], component[4] = {1, 1, 0x11, 0};
  uint8_t first[5] = {0xFF, 0xC4, 0, 21, 0}, first_counts[16] = {1, 1}, first_symbols[2] = {0, 4};
  uint8_t others[5] = {0xFF, 0xC4, 0, 20, 0x10}, other_counts[16] = {1}, other_symbols[1] = {0};
  uint8_t scan[10] = {0xFF, 0xDA, 0, 8, 1, 1, 0, 0, 63, 0}, black = 0b10'0111'0'0;
};

static VYR_Surface *CreateBlackJPEG(int width, int height) {
  BlackJPEG head;
  memset(head.factors, 128, sizeof head.factors);
  WriteU16BE(head.width, uint16_t(width));
  WriteU16BE(head.height, uint16_t(height));
  const size_t blocks = size_t(width + 7) / 8 * (size_t(height + 7) / 8);
  const size_t size = sizeof head + (blocks + 2) / 4 + 2;
  OwnedSurface frame(VYR_CreateSurfaceFrom(width, height, VYR_PIXELFORMAT_MJPG, nullptr, 0));
  auto *bytes = frame ? static_cast<uint8_t *>(VYR_AllocateZeroedMemory(size, 1)) : nullptr;
  if (!bytes) return nullptr;
  memcpy(bytes, &head, sizeof head);
  memcpy(bytes + size - 2, "\xFF\xD9", 2);
  frame->pixels = bytes;
  frame->pitch = int(size);
  frame->flags &= ~VYR_SURFACE_CALLER_PIXELS;  // they go with it
  return frame.Take();
}

static VYR_Surface *CreateFrame(const VYR_CameraSpec &spec, bool with_pixels) {
  OwnedSurface frame(with_pixels ? VYR_CreateSurface(spec.width, spec.height, spec.format)
                                 : VYR_CreateSurfaceFrom(spec.width, spec.height, spec.format, nullptr, 0));
  if (!frame) return nullptr;
  VYR_SetSurfaceColorspace(frame.Get(), spec.colorspace);
  VYR_SetSurfaceBlendMode(frame.Get(), VYR_BLEND_NONE);
  return frame.Take();
}

// A black frame as the camera would deliver it. False with an error.
static bool MakeBlank(VYR_Camera *camera) {
  if (camera->blank) return true;
  const VYR_CameraSpec &spec = camera->actual_spec;
  OwnedSurface blank(spec.format == VYR_PIXELFORMAT_MJPG ? CreateBlackJPEG(spec.width, spec.height)
                                                         : CreateFrame(spec, true));
  if (!blank || (spec.format != VYR_PIXELFORMAT_MJPG && !VYR_ClearSurface(blank.Get(), 0, 0, 0, 1))) return false;
  camera->blank = blank.Take();
  return true;
}

// ---- What the application asked for

static bool ConvertSameSize(VYR_Surface *from, VYR_Surface *to) {
  return VYR_ConvertPixelsAndColorspace(from->w, from->h, from->format, VYR_GetSurfaceColorspace(from), 0, from->pixels,
                                        from->pitch, to->format, VYR_GetSurfaceColorspace(to), 0, to->pixels,
                                        to->pitch);
}

// The acquired frame to one for the application. False with an error, as when it is damaged.
static bool Convert(VYR_Camera *camera, VYR_Surface *to) {
  VYR_Surface *from = camera->acquired;
  if (from->w == to->w && from->h == to->h) return ConvertSameSize(from, to);
  if (camera->converted) {
    if (!ConvertSameSize(from, camera->converted)) return false;
    from = camera->converted;
  }
  const VYR_Rect all = {0, 0, from->w, from->h}, place = {0, 0, to->w, to->h};
  return VYR_BlitSurfaceUncheckedScaled(from, &all, to, &place, VYR_SCALEMODE_LINEAR);
}

// ---- Places for frames

bool PrepareFrames(VYR_Camera *camera) {
  const VYR_CameraSpec &from = camera->actual_spec, &to = camera->application_spec;
  const bool scales = from.width != to.width || from.height != to.height;
  camera->hands_over = !scales && from.format == to.format;
  camera->frames_to_drop = 1;  // cameras begin with a dark one
  if (!(camera->acquired = CreateFrame(from, false))) return false;
  if (scales && IsFourCC(from.format)) {
    VYR_CameraSpec picture = from;
    picture.format = CanFilter(to.format) ? to.format : VYR_PIXELFORMAT_XRGB8888;
    picture.colorspace = VYR_COLORSPACE_SRGB;
    if (!(camera->converted = CreateFrame(picture, true))) return false;
  }
  for (CameraFrame &frame : camera->frames) {
    if (!(frame.surface = CreateFrame(to, !camera->hands_over))) return false;
    Inside(frame.surface)->internal_flags |= kSurfaceOfSystem;  // the application may try to destroy it
    PushFrame(&camera->empty, &frame);
  }
  if (camera->hands_over) return true;
  // Not every format becomes every other one. The application shall hear of that now, and not wait for frames.
  if (!MakeBlank(camera)) return !WasOutOfMemory();  // a rare format
  camera->acquired->pixels = camera->blank->pixels;
  camera->acquired->pitch = camera->blank->pitch;
  if (Convert(camera, camera->empty->surface)) return true;
  return !WasOutOfMemory() && VYR_SetError("The camera's frames can't become %s", VYR_GetPixelFormatName(to.format));
}

void ReturnPixels(VYR_Camera *camera, VYR_Surface *frame) {
  SurfaceLock lock(frame);  // the application may have had it encoded
  if (frame->pixels && (!camera->blank || frame->pixels != camera->blank->pixels))
    CameraOperations().release_frame(camera, frame);
  frame->pixels = nullptr;
  frame->pitch = 0;
}

void ReturnFrames(VYR_Camera *camera) {
  for (CameraFrame **list : {&camera->filled, &camera->in_use})
    while (CameraFrame *frame = TakeFrame(list))
      if (camera->hands_over) ReturnPixels(camera, frame->surface);
}

void DestroyFrames(VYR_Camera *camera) {
  auto destroy = [](VYR_Surface **surface) {
    if (*surface) Inside(*surface)->internal_flags &= ~kSurfaceOfSystem;
    VYR_DestroySurface(std::exchange(*surface, nullptr));
  };
  for (CameraFrame &frame : camera->frames) destroy(&frame.surface);
  destroy(&camera->acquired);
  destroy(&camera->converted);
  destroy(&camera->blank);
  camera->empty = camera->filled = camera->in_use = nullptr;
}

// ---- The thread

static uint64_t FrameTime(const VYR_Camera *camera) {
  const double rate = FrameRate(camera->actual_spec);
  return uint64_t(1e9 / (rate > 0 ? rate : 30));
}

bool WaitForFrameTime(VYR_Camera *camera) {
  VYR_WaitSemaphoreTimeoutNS(camera->wake, int64_t(FrameTime(camera)));
  return true;
}

static CameraFrameResult AcquireBlank(VYR_Camera *camera, VYR_Surface *frame, uint64_t *timestamp) {
  if (!MakeBlank(camera)) return kNoFrameYet;
  frame->pixels = camera->blank->pixels;
  frame->pitch = camera->blank->pitch;
  // The clocks may have drifted apart, but time goes on.
  const uint64_t now = std::max(VYR_GetTicksNS(), camera->last_timestamp + 1);
  *timestamp = now - camera->base_timestamp + camera->first_timestamp;
  return kFrameReady;
}

static uint64_t OnOurClock(VYR_Camera *camera, uint64_t timestamp) {
  if (!camera->base_timestamp) {
    camera->first_timestamp = timestamp;
    camera->base_timestamp = VYR_GetTicksNS();
  }
  return camera->last_timestamp = timestamp - camera->first_timestamp + camera->base_timestamp;
}

// Gets the driver's next frame, and a place for it. Null when there is none, or nobody wants it.
static CameraFrame *AcquireFrame(VYR_Camera *camera) {
  VYR_Surface *acquired = camera->acquired;
  uint64_t timestamp = 0;
  float rotation = 0;
  const CameraFrameResult result = camera->lost
                                       ? AcquireBlank(camera, acquired, &timestamp)
                                       : CameraOperations().acquire_frame(camera, acquired, &timestamp, &rotation);
  if (result == kFrameFailed) VYR_CameraDisconnected(camera);
  if (result != kFrameReady) return nullptr;
  const bool dropped = camera->frames_to_drop > 0 && camera->frames_to_drop--;
  CameraFrame *frame = dropped ? nullptr : TakeFrame(&camera->empty);
  if (!frame) return ReturnPixels(camera, acquired), nullptr;
  frame->timestamp = OnOurClock(camera, timestamp);
  VYR_SetFloatProperty(VYR_GetSurfaceProperties(frame->surface), VYR_PROP_SURFACE_ROTATION, rotation);
  return frame;
}

bool VYR_CameraThreadIterate(VYR_Camera *camera) {
  CameraFrame *frame;
  {
    MutexLock lock(camera->lock);
    if (camera->shutdown || camera->permission < 0) return false;
    frame = camera->permission ? AcquireFrame(camera) : nullptr;
    if (!frame) return true;
    if (camera->hands_over) {
      frame->surface->pixels = std::exchange(camera->acquired->pixels, nullptr);
      frame->surface->pitch = camera->acquired->pitch;
      PushFrame(&camera->filled, frame);
      return true;
    }
  }
  // The application needn't wait for this: until the frame is in a list, only this thread knows it.
  const bool good = Convert(camera, frame->surface);
  MutexLock lock(camera->lock);
  ReturnPixels(camera, camera->acquired);
  PushFrame(good ? &camera->filled : &camera->empty, frame);
  return true;
}

int VYR_CameraThread(void *data) {
  auto *camera = static_cast<VYR_Camera *>(data);
  VYR_SetCurrentThreadPriority(VYR_THREAD_PRIORITY_HIGH);
  do {
    const bool there = camera->lost ? WaitForFrameTime(camera) : CameraOperations().wait_device(camera);
    if (!there && !camera->shutdown) VYR_CameraDisconnected(camera);  // a closing camera may fail as it likes
    if (!camera->permission && !camera->shutdown)
      WaitForFrameTime(camera);  // frames may be there already, so that the driver doesn't wait
  } while (VYR_CameraThreadIterate(camera));
  return 0;
}
