// A driver with a camera on a cable. The camera has four buffers and a clock of its own. Its frames come late or
// several at once, it loses those for which no buffer is free, and it can be pulled out at any time.
#pragma once
#include <gtest/gtest.h>
#include <vyr3/memory.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <thread>
#include <vector>

#include "camera/camera_p.h"

namespace cable {
// Plays a camera and its driver for the tests. Send runs on a thread of its own as the hardware
// and paints numbered frames into free buffers; Acquire lends out the oldest filled one and
// Release takes it back. PlugIn and PullOut move the cable, and Start hands all this to the camera
// subsystem. The settings are made before the start, while the state after them is shared by
// several threads under one lock, with news to wake those who wait.
constexpr int kBuffers = 4;
// In nanoseconds: about a thirtieth of a second, and 77000 seconds. Timestamps are computed from
// the frame's number, so they stay regular however unevenly Send delivers.
constexpr uint64_t kPeriod = 33'333'333, kStart = 77'000'000'000'000;  // of the camera's clock

using Paint = void(const VYR_CameraSpec &spec, int number, std::vector<uint8_t> *bytes);

struct Buffer {
  std::vector<uint8_t> bytes;
  enum { kFree, kFilled, kOut } state = kFree;
  int number = 0;
};

// Set before the start.
inline std::vector<VYR_CameraSpec> formats;
inline Paint *paint;
inline bool asks_user;  // who then answers by VYR_ReportCameraPermission
inline bool own_thread, refuse_to_open, waits_itself;

inline std::mutex lock;  // guards what follows
inline std::condition_variable news;
inline Buffer buffers[kBuffers];
inline VYR_CameraSpec spec;  // what it was opened with
inline bool plugged, streaming;
inline std::atomic<bool> handle_freed;
inline int waits, asked;
inline std::thread camera;            // the hardware
inline VYR_Thread *thread = nullptr;  // the driver's own
inline VYR_Camera *device;

inline void Send() {
  std::unique_lock held(lock);
  // The number also grows when a frame is lost, which leaves a gap in the timestamps.
  for (int number = 0; streaming && plugged; ++number) {
    constexpr int pauses[] = {1, 0, 0, 7, 2, 0, 0, 0, 0, 15, 1, 3};
    // Waiting gives up the lock, so the others can get at the buffers. Pauses of zero make several
    // frames come at once.
    news.wait_for(held, std::chrono::milliseconds(pauses[number % 12]), [] { return !streaming || !plugged; });
    Buffer *free = nullptr;
    for (Buffer &buffer : buffers)
      if (buffer.state == Buffer::kFree) free = &buffer;
    if (!free) continue;
    paint(spec, number, &free->bytes);
    free->state = Buffer::kFilled;
    free->number = number;
    news.notify_all();
  }
}

// Goes by the number, because Send fills whichever buffer is free. The caller has to hold the
// lock.
inline Buffer *Oldest() {
  Buffer *oldest = nullptr;
  for (Buffer &buffer : buffers)
    if (buffer.state == Buffer::kFilled && (!oldest || buffer.number < oldest->number)) oldest = &buffer;
  return oldest;
}

inline bool Wait(VYR_Camera *) {
  std::unique_lock held(lock);
  ++waits;
  // The condition is looked at before waiting, so a frame that is already there isn't missed.
  // After 100 ms without one the answer is still true: only a pulled cable gives false.
  news.wait_for(held, std::chrono::milliseconds(100), [] { return !plugged || Oldest(); });
  return plugged;
}

// Ends when the subsystem has had enough. When the cable is pulled it reports the loss and then
// serves on in the subsystem's own loop.
inline int RunOwnThread(void *) {
  while (Wait(device))
    if (!VYR_CameraThreadIterate(device)) return 0;
  VYR_CameraDisconnected(device);
  return VYR_CameraThread(device);
}

inline bool Open(VYR_Camera *opened, const VYR_CameraSpec *wanted) {
  if (refuse_to_open) return VYR_SetError("The cable is broken");
  if (!asks_user) VYR_ReportCameraPermission(opened, true);
  std::lock_guard held(lock);
  EXPECT_FALSE(streaming);
  spec = *wanted;
  streaming = true;
  waits = 0;
  // Send needs the lock first, so it can't begin before Open is through.
  camera = std::thread(Send);
  if (own_thread) thread = VYR_CreateThread(RunOwnThread, "driver", nullptr);
  return true;
}

inline void Close(VYR_Camera *) {
  {
    // Let go before the joins below: Send must take the lock again to see that streaming has
    // ended.
    std::lock_guard held(lock);
    streaming = false;
    news.notify_all();
  }
  // The exchange leaves null, so the next Close doesn't wait for the same thread again.
  if (thread) VYR_WaitThread(std::exchange(thread, nullptr), nullptr);
  if (camera.joinable()) camera.join();
  for (Buffer &buffer : buffers) {
    EXPECT_NE(buffer.state, Buffer::kOut) << "a frame didn't come back";
    buffer.state = Buffer::kFree;
  }
}

inline CameraFrameResult Acquire(VYR_Camera *, VYR_Surface *frame, uint64_t *timestamp, float *rotation) {
  std::lock_guard held(lock);
  EXPECT_TRUE(streaming);
  if (!plugged) return kFrameFailed;
  Buffer *buffer = Oldest();
  // Every seventh time a frame is there it is denied, and stays filled for the next call.
  if (!buffer || ++asked % 7 == 0) return kNoFrameYet;  // news may be false
  buffer->state = Buffer::kOut;
  frame->pixels = buffer->bytes.data();
  // Rows include their padding. YUY2 of 64 by 48 has 160 * 48 bytes, which gives a pitch of 160. A
  // JPEG has no rows, so its whole size stands there.
  frame->pitch = int(spec.format == VYR_PIXELFORMAT_MJPG ? buffer->bytes.size() : buffer->bytes.size() / spec.height);
  *timestamp = kStart + buffer->number * kPeriod;
  *rotation = 90;
  return kFrameReady;
}

inline void Release(VYR_Camera *, VYR_Surface *frame) {
  std::lock_guard held(lock);
  for (Buffer &buffer : buffers) {
    // The surface carries no buffer number, so the address of the pixels has to tell which one it
    // is.
    if (buffer.bytes.data() != frame->pixels) continue;
    EXPECT_EQ(buffer.state, Buffer::kOut) << "a frame came back twice";
    buffer.state = Buffer::kFree;
    return;
  }
  ADD_FAILURE() << "a frame came back that isn't the camera's";
}

inline void PlugIn() {
  {
    std::lock_guard held(lock);
    plugged = true;
    handle_freed = false;
  }
  device = VYR_AddCamera("Cable", VYR_CAMERA_POSITION_FRONT_FACING, formats.data(), int(formats.size()), &camera);
  if (!device) handle_freed = true;  // it never left
}

// What it has to say comes from its thread, or from here.
inline void PullOut(bool noticed) {
  {
    // Without a report from here, the loss shows only when Wait or Acquire is called next.
    std::lock_guard held(lock);
    plugged = false;
    news.notify_all();
  }
  if (noticed) VYR_CameraDisconnected(device);
}

inline bool Start(VYR_CameraDriverImpl *operations) {
  operations->detect_devices = PlugIn;
  operations->open_device = Open;
  operations->close_device = Close;
  if (waits_itself) operations->wait_device = Wait;
  operations->acquire_frame = Acquire;
  operations->release_frame = Release;
  operations->free_device_handle = [](VYR_Camera *) {
    std::lock_guard held(lock);
    // The handle may go only once, and only after Close has stopped the stream.
    EXPECT_FALSE(streaming || handle_freed);
    handle_freed = true;
  };
  operations->deinitialize = [] { EXPECT_TRUE(handle_freed); };
  operations->provides_own_thread = own_thread;
  return true;
}
constexpr VYR_CameraBootstrap kDriver = {"cable", "A camera on a cable", Start};
}  // namespace cable
