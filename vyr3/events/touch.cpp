// Touch devices and their fingers. Any thread; the lock is free whenever the application is called.
#include "touch_p.h"

#include <vyr3/memory.h>
#include <vyr3/string.h>

#include <algorithm>

#include "base/owner.h"
#include "base/semaphore.h"
#include "core/objects.h"
#include "events_p.h"
#include "frame/opener.h"
#include "system/lock_p.h"
#include "mouse_p.h"
#include "video/video_p.h"
#include "window_ref_p.h"

struct VYR_Touch {
  VYR_TouchID id;
  int type;
  int num_fingers;
  VYR_Finger *fingers;  // those that are down
  int capacity;
  char *name;
};

struct TouchState {
  Semaphore lock;  // guards all that follow
  int count = 0;
  VYR_Touch **devices = nullptr;

  // The finger that moves the mouse.
  VYR_TouchID mouse_finger_touch_id = 0;
  VYR_FingerID mouse_finger_id = 0;
  bool mouse_finger_down = false;
};
static PerOpener<TouchState> state;

static bool IsVirtual(VYR_TouchID id) { return id == VYR_TOUCHID_MOUSE || id == VYR_TOUCHID_PEN; }

// The functions with Locked in their names need the lock.

static VYR_Touch **FindPlaceLocked(VYR_TouchID id) {
  VYR_Touch **end = state->devices + state->count;
  VYR_Touch **place = std::find_if(state->devices, end, [id](const VYR_Touch *touch) { return touch->id == id; });
  return place == end ? nullptr : place;
}
static VYR_Touch *FindLocked(VYR_TouchID id) {
  VYR_Touch **place = FindPlaceLocked(id);
  return place ? *place : nullptr;
}

static void ReportUnknown(VYR_TouchID id) {
  if (!IsVirtual(id)) VYR_SetError("Unknown touch device id %d, cannot reset", int(uint32_t(id)));
}

// Does something with a device under the lock. False, and an error, for an unknown one.
template <class Work>
static bool WithTouch(VYR_TouchID id, Work &&work) {
  {
    SemaphoreLock lock(&state->lock);
    if (VYR_Touch *touch = FindLocked(id)) return work(touch), true;
  }
  ReportUnknown(id);
  return false;
}

static void Free(VYR_Touch *touch) {
  VYR_FreeMemory(touch->fingers);
  VYR_FreeMemory(touch->name);
  VYR_FreeMemory(touch);
}

bool VYR_InitTouch() { return true; }

void VYR_QuitTouch() {
  SemaphoreLock lock(&state->lock);
  while (state->count) Free(state->devices[--state->count]);
  VYR_FreeMemory(state->devices);
  state->devices = nullptr;
  state->mouse_finger_down = false;
}

bool VYR_TouchDevicesAvailable() {
  SemaphoreLock lock(&state->lock);
  return state->count;
}

int VYR_AddTouch(VYR_TouchID id, int type, const char *name) {
  SemaphoreLock lock(&state->lock);
  if (VYR_Touch **place = FindPlaceLocked(id)) return int(place - state->devices);
  void *grown = VYR_ReallocateMemory(state->devices, (state->count + 1) * sizeof(VYR_Touch *));
  if (!grown) return -1;
  state->devices = static_cast<VYR_Touch **>(grown);
  Owner<VYR_Touch, Free> touch(AllocateRecord<VYR_Touch>());
  if (!touch || !(touch->name = VYR_DuplicateString(name ? name : ""))) return -1;
  touch->id = id;
  touch->type = type;
  state->devices[state->count] = touch.Take();
  return state->count++;
}

void VYR_DelTouch(VYR_TouchID id) {
  if (!VYR_TouchDevicesAvailable()) return;
  bool held_mouse = false;
  WithTouch(id, [&](VYR_Touch *touch) {
    VYR_Touch **place = FindPlaceLocked(id);
    *place = state->devices[--state->count];
    Free(touch);
    held_mouse = state->mouse_finger_down && state->mouse_finger_touch_id == id;
    if (held_mouse) state->mouse_finger_down = false;
  });
  if (held_mouse) VYR_SendMouseButton(0, nullptr, VYR_MOUSEID_TOUCH, VYR_BUTTON_LEFT, false);
}

VYR_TouchID *VYR_GetTouchDevices(int *count) {
  if (count) *count = 0;
  SemaphoreLock lock(&state->lock);
  auto *ids = static_cast<VYR_TouchID *>(VYR_AllocateMemory((state->count + 1) * sizeof(VYR_TouchID)));
  if (!ids) return nullptr;
  for (int i = 0; i < state->count; ++i) ids[i] = state->devices[i]->id;
  ids[state->count] = 0;
  if (count) *count = state->count;
  return ids;
}

const char *VYR_GetTouchDeviceName(VYR_TouchID id) {
  const char *name = nullptr;
  WithTouch(id, [&](VYR_Touch *touch) { name = VYR_GetPersistentString(touch->name); });
  return name;
}

int VYR_GetTouchDeviceType(VYR_TouchID id) {
  int type = -1;
  WithTouch(id, [&](VYR_Touch *touch) { type = touch->type; });
  return type;
}

// One block: the pointers, a null pointer, the fingers.
static VYR_Finger **CopyFingers(const VYR_Touch *touch) {
  int count = touch->num_fingers;
  size_t table = ((count + 1) * sizeof(VYR_Finger *) + alignof(VYR_Finger) - 1) & ~(alignof(VYR_Finger) - 1);
  auto *block = static_cast<char *>(VYR_AllocateMemory(table + count * sizeof(VYR_Finger)));
  if (!block) return nullptr;
  auto **pointers = reinterpret_cast<VYR_Finger **>(block);
  auto *copies = reinterpret_cast<VYR_Finger *>(block + table);
  std::copy(touch->fingers, touch->fingers + count, copies);
  for (int i = 0; i < count; ++i) pointers[i] = copies + i;
  pointers[count] = nullptr;
  return pointers;
}

VYR_Finger **VYR_GetTouchFingers(VYR_TouchID id, int *count) {
  if (count) *count = 0;
  VYR_Finger **fingers = nullptr;
  WithTouch(id, [&](VYR_Touch *touch) {
    fingers = CopyFingers(touch);
    if (fingers && count) *count = touch->num_fingers;
  });
  return fingers;
}

// Reports.

static VYR_Finger *FindFinger(VYR_Touch *touch, VYR_FingerID id) {
  VYR_Finger *end = touch->fingers + touch->num_fingers;
  VYR_Finger *finger = std::find_if(touch->fingers, end, [id](const VYR_Finger &other) { return other.id == id; });
  return finger == end ? nullptr : finger;
}

static bool AddFinger(VYR_Touch *touch, const VYR_Finger &finger) {
  if (touch->num_fingers == touch->capacity) {
    int capacity = touch->capacity + 4;
    void *grown = VYR_ReallocateMemory(touch->fingers, capacity * sizeof(VYR_Finger));
    if (!grown) return false;
    touch->fingers = static_cast<VYR_Finger *>(grown);
    touch->capacity = capacity;
  }
  touch->fingers[touch->num_fingers++] = finger;
  return true;
}

static void RemoveFinger(VYR_Touch *touch, VYR_Finger *finger) {
  std::copy(finger + 1, touch->fingers + touch->num_fingers, finger);
  --touch->num_fingers;
}

// What a report says, on its way through the functions below.
struct Report {
  uint64_t timestamp;
  VYR_TouchID touch;
  WindowRef window;
  VYR_Finger finger;
};

static void SendFingerEvent(uint32_t type, const Report &report, const VYR_Finger &finger, float dx, float dy) {
  if (!VYR_EventEnabled(type)) return;
  VYR_Event event = {};
  event.finger = {VYR_EventType(type),
                  0,
                  report.timestamp,
                  report.touch,
                  finger.id,
                  finger.x,
                  finger.y,
                  dx,
                  dy,
                  report.finger.pressure,
                  report.window.ID()};
  VYR_PushEvent(&event);
}

static void MoveMouse(const Report &report) {
  VYR_Window *window = report.window.Get();
  if (!window) return;
  float x = std::clamp(report.finger.x * window->w, 0.0f, std::max(window->w - 1.0f, 0.0f));
  float y = std::clamp(report.finger.y * window->h, 0.0f, std::max(window->h - 1.0f, 0.0f));
  VYR_SendMouseMotion(report.timestamp, window, VYR_MOUSEID_TOUCH, false, x, y);
}

// The window may have gone when the finger goes up.
static void PressMouse(const Report &report, bool down) {
  VYR_Window *window = report.window.Get();
  if (window || !down) VYR_SendMouseButton(report.timestamp, window, VYR_MOUSEID_TOUCH, VYR_BUTTON_LEFT, down);
}

static bool IsMouseFingerLocked(const Report &report) {
  return state->mouse_finger_down && state->mouse_finger_touch_id == report.touch &&
         state->mouse_finger_id == report.finger.id;
}
static bool MovesMouse(const Report &report) {
  SemaphoreLock lock(&state->lock);
  return IsMouseFingerLocked(report);
}

// The first finger on a real device is the mouse until it goes up.
static bool BecomesMouse(const Report &report) {
  SemaphoreLock lock(&state->lock);
  if (state->mouse_finger_down) return false;
  state->mouse_finger_touch_id = report.touch;
  state->mouse_finger_id = report.finger.id;
  return state->mouse_finger_down = true;
}
static bool StopsBeingMouse(const Report &report) {
  SemaphoreLock lock(&state->lock);
  if (!IsMouseFingerLocked(report)) return false;
  state->mouse_finger_down = false;
  return true;
}

static void EmulateMouse(const Report &report, bool down) {
  if (down && BecomesMouse(report)) {
    MoveMouse(report);
    PressMouse(report, true);
  } else if (!down && StopsBeingMouse(report)) {
    PressMouse(report, false);
  }
}

// The end of a finger that is down; else nothing.
static void LiftFinger(uint32_t type, const Report &report) {
  VYR_Finger finger;
  bool was_down = false;
  WithTouch(report.touch, [&](VYR_Touch *touch) {
    VYR_Finger *place = FindFinger(touch, report.finger.id);
    if (!place) return;
    finger = *place;
    RemoveFinger(touch, place);
    was_down = true;
  });
  if (was_down) SendFingerEvent(type, report, finger, 0, 0);
}

static void PutFingerDown(const Report &report) {
  bool added = false;
  WithTouch(report.touch,
            [&](VYR_Touch *touch) { added = !FindFinger(touch, report.finger.id) && AddFinger(touch, report.finger); });
  if (added) SendFingerEvent(VYR_EVENT_FINGER_DOWN, report, report.finger, 0, 0);
}

static bool IsFingerDown(const Report &report) {
  SemaphoreLock lock(&state->lock);
  VYR_Touch *touch = FindLocked(report.touch);
  return touch && FindFinger(touch, report.finger.id);
}

void VYR_SendTouch(uint64_t timestamp, VYR_TouchID id, VYR_FingerID finger, VYR_Window *window, uint32_t type, float x,
                   float y, float pressure) {
  if (!WithTouch(id, [](VYR_Touch *) {})) return;
  const VYR_Mouse *mouse = VYR_GetMouse();
  if (id == VYR_TOUCHID_MOUSE && !mouse->mouse_touch_events) return;
  if (id == VYR_TOUCHID_PEN && !mouse->pen_touch_events) return;
  const Report report = {timestamp, id, WindowRef(window), {finger, x, y, pressure}};
  bool down = type == VYR_EVENT_FINGER_DOWN;
  if (!IsVirtual(id) && mouse->touch_mouse_events) EmulateMouse(report, down);
  if (!down) return LiftFinger(type, report);
  if (IsFingerDown(report))
    VYR_SendTouch(timestamp, id, finger, report.window.Get(), VYR_EVENT_FINGER_CANCELED, x, y, pressure);
  PutFingerDown(report);
}

void VYR_SendTouchMotion(uint64_t timestamp, VYR_TouchID id, VYR_FingerID finger, VYR_Window *window, float x, float y,
                         float pressure) {
  if (!WithTouch(id, [](VYR_Touch *) {})) return;
  const VYR_Mouse *mouse = VYR_GetMouse();
  if (id == VYR_TOUCHID_MOUSE && !mouse->mouse_touch_events) return;
  const Report report = {timestamp, id, WindowRef(window), {finger, x, y, pressure}};
  if (!IsVirtual(id) && mouse->touch_mouse_events && MovesMouse(report)) MoveMouse(report);
  if (!IsFingerDown(report))
    return VYR_SendTouch(timestamp, id, finger, report.window.Get(), VYR_EVENT_FINGER_DOWN, x, y, pressure);

  VYR_Finger before = report.finger;
  WithTouch(id, [&](VYR_Touch *touch) {
    VYR_Finger *place = FindFinger(touch, finger);
    if (place) std::swap(before, *place), *place = report.finger;
  });
  float dx = x - before.x, dy = y - before.y;
  if (dx || dy || pressure != before.pressure) SendFingerEvent(VYR_EVENT_FINGER_MOTION, report, report.finger, dx, dy);
}
