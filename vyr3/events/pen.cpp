// Pens: where they are, what is pressed, and what that does to the mouse. One thread sends, any thread may ask; the
// lock is free whenever the application is called.
#include "pen_p.h"

#include <vyr3/hints.h>
#include <vyr3/memory.h>
#include <vyr3/string.h>

#include <algorithm>
#include <atomic>

#include "base/errors.h"
#include "base/owner.h"
#include "base/semaphore.h"
#include "core/hints_p.h"
#include "core/objects.h"
#include "events_p.h"
#include "frame/opener.h"
#include "system/lock_p.h"
#include "mouse_p.h"
#include "touch_p.h"
#include "video/video_p.h"
#include "window_ref_p.h"

// Keeps the list of known pens and turns what drivers report about them into pen events, and into
// mouse and finger events where the mouse settings ask for it. A report changes the stored pen
// under the lock through ChangePen, which hands back a copy; events are then built from that copy
// with the lock free. A report that changes nothing sends nothing. The first pen to go down is
// kept as the touching one, and until it lifts no other pen moves the mouse or acts as the finger.
// A deferred departure waits for VYR_SendPendingPenProximityOut, and any motion or button before
// that cancels it.
static constexpr VYR_FingerID kPenFinger = 1;
static constexpr int kButtons = 5;

struct VYR_Pen {
  VYR_PenID id;
  // Owned by the entry and freed when the pen is removed.
  char *name;
  VYR_PenInfo info;
  float axes[VYR_PEN_AXIS_COUNT];
  float x, y;
  uint32_t state;          // the bits of VYR_PEN_INPUT_...
  // Uses the same bits as state, so a release can be matched to the press that the mouse heard of.
  uint32_t mouse_buttons;  // those that it holds as the mouse
  bool proximity_out_pending;
  // An ID instead of a pointer, as the window may be gone when the departure is told. It has
  // meaning only while proximity_out_pending is set.
  VYR_WindowID pending_window;
  // The caller's own; it is handed to callbacks and never freed here.
  void *handle;
};

struct PenState {
  Semaphore lock;  // guards the pens
  int count = 0;
  VYR_Pen *pens = nullptr;
  // Set when some pen may have a departure waiting, so that a pump can tell without taking the
  // lock.
  std::atomic<bool> proximity_out_pending = false;
  VYR_PenID touching = 0;  // the pen that is the mouse, for the sending thread
};
static PerOpener<PenState> state;

static void UpdatePenTouchDevice() {
  int count;
  {
    // Held only for reading the count, so the touch device is added or removed with the lock free.
    SemaphoreLock lock(&state->lock);
    count = state->count;
  }
  VYR_Mouse *mouse = VYR_GetMouse();
  bool wanted = mouse->pen_touch_events && count;
  // The device is added once for all pens: the first pen brings it, a second changes nothing, and
  // it goes with the last pen or when pen touch events are turned off.
  if (wanted == mouse->pen_touch_device_added) return;
  if (wanted)
    VYR_AddTouch(VYR_TOUCHID_PEN, 0, "pen_input");
  else
    VYR_DelTouch(VYR_TOUCHID_PEN);
  mouse->pen_touch_device_added = wanted;
}

static void ApplyTouchEvents(void *) {
  // Reads the hint when it runs instead of taking the value from the hint callback, so a call that
  // had to wait still applies the latest setting.
  VYR_GetMouse()->pen_touch_events = VYR_GetHintBoolean("VYR_PEN_TOUCH_EVENTS", true);
  UpdatePenTouchDevice();
}
// A hint may change on any thread, while the mouse fields and the touch device belong to the video
// thread.
static void TouchEventsChanged(void *, const char *, const char *, const char *) {
  RunOnVideoThread(ApplyTouchEvents, nullptr);
}

bool VYR_InitPen() { return VYR_AddHintCallback("VYR_PEN_TOUCH_EVENTS", TouchEventsChanged, nullptr); }

void VYR_QuitPen() {
  VYR_RemoveHintCallback("VYR_PEN_TOUCH_EVENTS", TouchEventsChanged, nullptr);
  // Without a callback the handles are not reported to anyone; only the names and the array are
  // freed.
  VYR_RemoveAllPenDevices(nullptr, nullptr);
}

// Null with an error. Needs the lock.
static VYR_Pen *VYR_FindPenByInstanceID(VYR_PenID id) {
  VYR_Pen *end = state->pens + state->count;
  VYR_Pen *pen = std::find_if(state->pens, end, [id](const VYR_Pen &other) { return other.id == id; });
  // ID 0 stands for no pen and is refused. The pointer holds only under the lock, since adding a
  // pen may move the array and removing one shifts it.
  return id && pen != end ? pen : (VYR_SetError("Invalid pen instance ID"), nullptr);
}

// Changes a pen under the lock, and copies it for the event. False when the pen is unknown, or change says so.
template <class Change>
static bool ChangePen(VYR_PenID id, VYR_Pen *copy, Change &&change) {
  SemaphoreLock lock(&state->lock);
  VYR_Pen *pen = VYR_FindPenByInstanceID(id);
  // A false from change does not undo what it wrote; it only tells the caller that there is
  // nothing to send. SettleProximity relies on this.
  if (!pen || !change(pen)) return false;
  *copy = *pen;
  return true;
}

// False when the bits are like that already.
static bool SetBits(VYR_Pen *pen, uint32_t bits, bool on) {
  uint32_t before = pen->state;
  pen->state = on ? before | bits : before & ~bits;
  return pen->state != before;
}

int VYR_GetPenDeviceType(VYR_PenID id) {
  SemaphoreLock lock(&state->lock);
  VYR_Pen *pen = VYR_FindPenByInstanceID(id);
  return pen ? pen->info.device_type : -1;
}

// Returns 0 for an unknown pen, and then leaves axes untouched. Axes beyond those known here are
// filled with 0, so a caller may pass a longer array.
uint32_t VYR_GetPenStatus(VYR_PenID id, float *axes, int num_axes) {
  SemaphoreLock lock(&state->lock);
  VYR_Pen *pen = VYR_FindPenByInstanceID(id);
  if (!pen) return 0;
  for (int i = 0; axes && i < num_axes; ++i) axes[i] = i < VYR_PEN_AXIS_COUNT ? pen->axes[i] : 0;
  return pen->state;
}

uint32_t VYR_GetPenCapabilityFromAxis(uint32_t axis) { return axis <= VYR_PEN_AXIS_SLIDER ? 1u << axis : 0; }

// Gives the first match in the order of adding, or 0. The callback runs with the lock held, so it
// should only compare handles and not call back into the pen functions.
VYR_PenID VYR_FindPenByCallback(VYR_PenMatchCallback callback, void *userdata) {
  SemaphoreLock lock(&state->lock);
  VYR_Pen *end = state->pens + state->count;
  VYR_Pen *pen = std::find_if(state->pens, end, [=](const VYR_Pen &other) { return callback(other.handle, userdata); });
  return pen == end ? 0 : pen->id;
}
VYR_PenID VYR_FindPenByHandle(void *handle) {
  return VYR_FindPenByCallback([](void *other, void *wanted) { return other == wanted; }, handle);
}

// Adding and removing.

static VYR_PenID AppendPen(char *name, const VYR_PenInfo *info, void *handle) {
  SemaphoreLock lock(&state->lock);
  void *grown = VYR_ReallocateMemory(state->pens, (state->count + 1) * sizeof(VYR_Pen));
  // On failure the old array is still in place and the name still belongs to the caller.
  if (!grown) return 0;
  state->pens = static_cast<VYR_Pen *>(grown);
  // Starts with everything zero, so a new pen is out of proximity, up, and without held buttons
  // until it reports otherwise.
  VYR_Pen &pen = state->pens[state->count++] = {};
  pen.id = VYR_GetNextObjectID();
  pen.name = name;
  if (info) pen.info = *info;
  pen.handle = handle;
  return pen.id;
}

VYR_PenID VYR_AddPenDevice(uint64_t timestamp, const char *name, VYR_Window *window, const VYR_PenInfo *info,
                           void *handle, bool in_proximity) {
  OwnedMemory<char> copy(VYR_DuplicateString(name ? name : "Unnamed pen"));
  VYR_PenID id = copy ? AppendPen(copy.Get(), info, handle) : 0;
  if (!id) return 0;
  // Only now does the list own the name; on the earlier return the copy is freed by its owner.
  copy.Take();
  const WindowRef ref(window);
  // AppendPen has let go of the lock by now, which this needs because it takes the lock itself.
  UpdatePenTouchDevice();
  if (in_proximity) VYR_SendPenProximity(timestamp, id, ref.Get(), true, true);
  return id;
}

// Releases are sent in the order buttons, tip, proximity, while the pen is still in the list,
// because each of them looks it up by ID. For an unknown pen the status is 0 and nothing is sent.
void VYR_RemovePenDevice(uint64_t timestamp, VYR_Window *window, VYR_PenID id) {
  if (!id) return;
  const WindowRef ref(window);
  // Else the mouse buttons that it holds would stay down, and no other pen could become the mouse.
  uint32_t held = VYR_GetPenStatus(id, nullptr, 0);
  for (uint8_t button = 1; button <= kButtons; ++button) {
    if (held & VYR_PEN_INPUT_BUTTON(button)) VYR_SendPenButton(timestamp, id, ref.Get(), button, false);
  }
  // Passes the eraser bit as it stands, so the event for going up names the same end that went
  // down.
  if (held & VYR_PEN_INPUT_DOWN) VYR_SendPenTouch(timestamp, id, ref.Get(), held & VYR_PEN_INPUT_ERASER_TIP, false);
  VYR_SendPenProximity(timestamp, id, ref.Get(), false, true);
  {
    SemaphoreLock lock(&state->lock);
    VYR_Pen *pen = VYR_FindPenByInstanceID(id);
    if (!pen) return;
    VYR_FreeMemory(pen->name);
    // Moves the later pens down one place: of A, B, C without A, B and C land in places 0 and 1.
    // The name has to be freed before this, as the entry is overwritten.
    std::copy(pen + 1, state->pens + state->count, pen);
    --state->count;
  }
  UpdatePenTouchDevice();
}

// Sends no events for the pens. The callback, which may be null, runs with the lock held and gets
// each handle before its entry is gone.
void VYR_RemoveAllPenDevices(VYR_PenRemovedCallback callback, void *userdata) {
  SemaphoreLock lock(&state->lock);
  for (int i = 0; i < state->count; ++i) {
    if (callback) callback(state->pens[i].id, state->pens[i].handle, userdata);
    VYR_FreeMemory(state->pens[i].name);
  }
  VYR_FreeMemory(state->pens);
  state->pens = nullptr;
  state->count = 0;
  state->touching = 0;
}

// Proximity.

// Leaves it to the next pump: the pen may be back by then.
static void DeferProximityOut(VYR_PenID id, VYR_WindowID window) {
  VYR_Pen pen;
  bool known = ChangePen(id, &pen, [=](VYR_Pen *leaving) {
    leaving->pending_window = window;
    return leaving->proximity_out_pending = true;
  });
  if (!known) return;
  // Set after the pen's own flag. The other way round, a pump in between could clear this one,
  // find no pen, and leave the departure waiting.
  state->proximity_out_pending = true;
  AskForPump();
}

void VYR_SendPenProximity(uint64_t timestamp, VYR_PenID id, VYR_Window *window, bool in, bool immediate) {
  const VYR_WindowID window_id = window ? window->id : 0;
  if (!in && !immediate) return DeferProximityOut(id, window_id);
  VYR_Pen pen;
  bool changed = ChangePen(id, &pen, [in](VYR_Pen *changing) {
    // Either direction settles a waiting departure. If the pen returns before the pump, its
    // proximity bit is still set, SetBits finds no change, and the application hears of neither
    // leaving nor returning.
    changing->proximity_out_pending = false;
    return SetBits(changing, VYR_PEN_INPUT_IN_PROXIMITY, in);
  });
  VYR_EventType type = in ? VYR_EVENT_PEN_PROXIMITY_IN : VYR_EVENT_PEN_PROXIMITY_OUT;
  if (!changed || !VYR_EventEnabled(type)) return;
  VYR_Event event = {};
  event.pen_proximity = {type, 0, timestamp, window_id, id, pen.state, pen.info.device_type};
  VYR_PushEvent(&event);
}

// Takes one that waits to be told of. The lock is free when it is told.
static VYR_PenID TakePendingPen(VYR_WindowID *window) {
  SemaphoreLock lock(&state->lock);
  VYR_Pen *end = state->pens + state->count;
  VYR_Pen *pen = std::find_if(state->pens, end, [](const VYR_Pen &other) { return other.proximity_out_pending; });
  if (pen == end) return 0;
  pen->proximity_out_pending = false;
  *window = pen->pending_window;
  return pen->id;
}

void VYR_SendPendingPenProximityOut() {
  // Cleared before the pens are searched, so a departure deferred during the loop sets it again
  // for the next pump.
  if (!state->proximity_out_pending.exchange(false)) return;
  VYR_WindowID window = 0;
  while (VYR_PenID pen = TakePendingPen(&window)) VYR_SendPenProximity(0, pen, FindWindow(window), false, true);
}

// A pen that does something is near, or has come back.
static void SettleProximity(uint64_t timestamp, VYR_PenID id, VYR_Window *window) {
  VYR_Pen pen;
  bool is_away = ChangePen(id, &pen, [](VYR_Pen *settling) {
    bool pending = settling->proximity_out_pending;
    settling->proximity_out_pending = false;
    // A pen with a waiting departure still has its proximity bit, so dropping the flag is enough.
    // Only one that was really away needs the event.
    return !pending && !(settling->state & VYR_PEN_INPUT_IN_PROXIMITY);
  });
  if (is_away) VYR_SendPenProximity(timestamp, id, window, true, true);
}

// What pens do.

static void SendFinger(uint64_t timestamp, const VYR_Pen &pen, VYR_Window *window, uint32_t type) {
  // Fingers are placed as fractions of the window: x 200 in a window 800 wide gives 0.25. Without
  // a window it is 0.
  float x = window ? pen.x / window->w : 0, y = window ? pen.y / window->h : 0;
  float pressure = pen.axes[VYR_PEN_AXIS_PRESSURE];
  if (type == VYR_EVENT_FINGER_MOTION)
    VYR_SendTouchMotion(timestamp, VYR_TOUCHID_PEN, kPenFinger, window, x, y, pressure);
  else
    VYR_SendTouch(timestamp, VYR_TOUCHID_PEN, kPenFinger, window, type, x, y, pressure);
}

// The pen that touches a window first is the mouse, and a finger, until it goes up.
static void PutDown(uint64_t timestamp, const VYR_Pen &pen, const WindowRef &window) {
  const VYR_Mouse *mouse = VYR_GetMouse();
  // The value from before this touch decides below: 0 means that this pen becomes the mouse,
  // another pen's ID that it stays a pen only.
  const VYR_PenID touching = state->touching;
  if (!touching) state->touching = pen.id;
  if (!touching && mouse->pen_mouse_events && window.Get()) {
    // Motion goes first so that the press happens where the pen is. The window is asked for again
    // after it, as sending may have changed the answer.
    VYR_SendMouseMotion(timestamp, window.Get(), VYR_MOUSEID_PEN, false, pen.x, pen.y);
    if (window.Get()) VYR_SendMouseButton(timestamp, window.Get(), VYR_MOUSEID_PEN, VYR_BUTTON_LEFT, true);
  }
  bool is_finger = !touching || touching == pen.id;
  if (is_finger && mouse->pen_touch_events && window.Get())
    SendFinger(timestamp, pen, window.Get(), VYR_EVENT_FINGER_DOWN);
}

// With or without a window, or the button would stay down.
static void LiftUp(uint64_t timestamp, const VYR_Pen &pen, const WindowRef &window) {
  if (state->touching != pen.id) return;
  const VYR_Mouse *mouse = VYR_GetMouse();
  // Another pen that is still down does not take over; it has to touch anew.
  state->touching = 0;
  if (mouse->pen_mouse_events) VYR_SendMouseButton(timestamp, window.Get(), VYR_MOUSEID_PEN, VYR_BUTTON_LEFT, false);
  if (mouse->pen_touch_events) SendFinger(timestamp, pen, window.Get(), VYR_EVENT_FINGER_UP);
}

void VYR_SendPenTouch(uint64_t timestamp, VYR_PenID id, VYR_Window *window, bool eraser, bool down) {
  const WindowRef ref(window);
  VYR_Pen pen;
  bool changed = ChangePen(id, &pen, [=](VYR_Pen *touching) {
    // Kept in a variable because both bits must be written; with both calls in one ||, a change of
    // the tip would skip the eraser.
    bool tip = SetBits(touching, VYR_PEN_INPUT_DOWN, down);
    return SetBits(touching, VYR_PEN_INPUT_ERASER_TIP, eraser) || tip;
  });
  if (!changed) return;
  VYR_EventType type = down ? VYR_EVENT_PEN_DOWN : VYR_EVENT_PEN_UP;
  if (VYR_EventEnabled(type)) {
    VYR_Event event = {};
    event.pen_touch = {type,  0,     timestamp, ref.ID(), id, pen.state,
                       pen.x, pen.y, eraser,    down,     {}, pen.info.device_type};
    VYR_PushEvent(&event);
  }
  if (down)
    PutDown(timestamp, pen, ref);
  else
    LiftUp(timestamp, pen, ref);
}

void VYR_SendPenMotion(uint64_t timestamp, VYR_PenID id, VYR_Window *window, float x, float y) {
  const WindowRef ref(window);
  SettleProximity(timestamp, id, window);
  VYR_Pen pen;
  bool moved = ChangePen(id, &pen, [=](VYR_Pen *moving) {
    // Drivers may repeat a position; an exact match ends here without events.
    if (moving->x == x && moving->y == y) return false;
    moving->x = x;
    moving->y = y;
    return true;
  });
  if (!moved || !VYR_EventEnabled(VYR_EVENT_PEN_MOTION)) return;
  VYR_Event event = {};
  event.pen_motion = {VYR_EVENT_PEN_MOTION, 0, timestamp, ref.ID(), id, pen.state, x, y, pen.info.device_type};
  VYR_PushEvent(&event);

  const VYR_Mouse *mouse = VYR_GetMouse();
  const VYR_PenID touching = state->touching;
  // While one pen is down, others still send their own motion but leave the mouse alone. With none
  // down, any pen moves the mouse by hovering, but sends no finger motion.
  if (touching && touching != id) return;
  if (mouse->pen_mouse_events && ref.Get()) VYR_SendMouseMotion(timestamp, ref.Get(), VYR_MOUSEID_PEN, false, x, y);
  if (touching && mouse->pen_touch_events && ref.Get()) SendFinger(timestamp, pen, ref.Get(), VYR_EVENT_FINGER_MOTION);
}

static bool MayBeMouse(VYR_PenID id) {
  return VYR_GetMouse()->pen_mouse_events && (!state->touching || state->touching == id);
}

void VYR_SendPenButton(uint64_t timestamp, VYR_PenID id, VYR_Window *window, uint8_t button, bool down) {
  if (button < 1 || button > kButtons) return;
  const WindowRef ref(window);
  SettleProximity(timestamp, id, window);
  VYR_Pen pen;
  // Indexed by pen button: 1 is the right button, 2 the middle, 3 and 4 the extra ones. Button 5
  // has no counterpart, and the left one belongs to the tip.
  constexpr uint8_t mouse_buttons[] = {0, VYR_BUTTON_RIGHT, VYR_BUTTON_MIDDLE, VYR_BUTTON_X1, VYR_BUTTON_X2, 0};
  const bool may_press = mouse_buttons[button] && ref.Get() && MayBeMouse(id);
  bool is_mouse = false;  // the mouse hears of the release if it heard of the press
  auto press = [&](VYR_Pen *pressing) {
    const uint32_t bit = VYR_PEN_INPUT_BUTTON(button);
    if (!SetBits(pressing, bit, down)) return false;
    // A press needs a window and the right to be the mouse; a release needs only the recorded bit.
    // So a button pressed while another pen was touching is not released on the mouse later, and
    // one that the mouse holds is released even without a window.
    is_mouse = down ? may_press : pressing->mouse_buttons & bit;
    // Sets the bit on a press and clears it on the release, as SetBits has already turned away
    // repeats.
    if (is_mouse) pressing->mouse_buttons ^= bit;
    return true;
  };
  VYR_EventType type = down ? VYR_EVENT_PEN_BUTTON_DOWN : VYR_EVENT_PEN_BUTTON_UP;
  if (!ChangePen(id, &pen, press) || !VYR_EventEnabled(type)) return;
  VYR_Event event = {};
  event.pen_button = {type,  0,     timestamp, ref.ID(), id, pen.state,
                      pen.x, pen.y, button,    down,     {}, pen.info.device_type};
  VYR_PushEvent(&event);
  if (is_mouse) VYR_SendMouseButton(timestamp, ref.Get(), VYR_MOUSEID_PEN, mouse_buttons[button], down);
}

void VYR_SendPenAxis(uint64_t timestamp, VYR_PenID id, VYR_Window *window, uint32_t axis, float value) {
  // Guards the array index below; axis is unsigned, so there is no lower bound to check.
  if (axis >= VYR_PEN_AXIS_COUNT) return;
  const WindowRef ref(window);
  VYR_Pen pen;
  bool changed = ChangePen(id, &pen, [=](VYR_Pen *changing) {
    bool differs = changing->axes[axis] != value;
    changing->axes[axis] = value;
    return differs;
  });
  if (!changed || !VYR_EventEnabled(VYR_EVENT_PEN_AXIS)) return;
  VYR_Event event = {};
  event.pen_axis = {VYR_EVENT_PEN_AXIS,  0, timestamp, ref.ID(), id, pen.state, pen.x, pen.y, axis, value,
                    pen.info.device_type};
  VYR_PushEvent(&event);
  // Finger events carry the pressure, so a new pressure is sent as a finger motion in place, and
  // only for the pen that is the finger.
  if (axis == VYR_PEN_AXIS_PRESSURE && state->touching == id && VYR_GetMouse()->pen_touch_events && ref.Get())
    SendFinger(timestamp, pen, ref.Get(), VYR_EVENT_FINGER_MOTION);
}
