// The mouse: where it is, what it points at, what is pressed. The thread that pumps the video driver.
#include "mouse_p.h"

#include <vyr3/hints.h>
#include <vyr3/math.h>
#include <vyr3/number.h>
#include <vyr3/timer.h>

#include <algorithm>
#include <cmath>

#include "base/errors.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "core/hints_p.h"
#include "core/objects.h"
#include "device_list_p.h"
#include "events_p.h"
#include "frame/opener.h"
#include "touch_p.h"
#include "video/video_p.h"
#include "window_ref_p.h"

static constexpr VYR_FingerID kMouseFinger = 1;

struct MouseState {
  VYR_Mouse mouse = {};
  bool initialised = false, emulated_finger_down = false;
  DeviceList devices;
};
static PerOpener<MouseState> state;

VYR_Mouse *VYR_GetMouse() { return &state->mouse; }
bool VYR_MouseRelativeModeEnabled() { return state->mouse.relative_mode; }

static bool IsEmulated(VYR_MouseID id) { return id == VYR_MOUSEID_TOUCH || id == VYR_MOUSEID_PEN; }

// Hints.

static void SetScale(const char *value, bool *scaled, float *scale) {
  *scaled = value && *value;
  *scale = *scaled ? float(VYR_StringToDouble(value)) : 1.0f;
}

static void SetMouseTouchEvents(VYR_Mouse *mouse, bool on) {
  mouse->mouse_touch_events = on;
  if (on == mouse->mouse_touch_device_added) return;
  if (on)
    VYR_AddTouch(VYR_TOUCHID_MOUSE, 0, "mouse_input");
  else
    VYR_DelTouch(VYR_TOUCHID_MOUSE);
  mouse->mouse_touch_device_added = on;
}

struct MouseHint {
  const char *name;
  void (*apply)(VYR_Mouse *mouse, const char *value);
};
constexpr MouseHint kHints[] = {
    {"VYR_MOUSE_DOUBLE_CLICK_TIME",
     [](VYR_Mouse *mouse, const char *value) {
       mouse->double_click_time = value && *value ? std::max(VYR_StringToInt(value), 0) : 500;
     }},
    {"VYR_MOUSE_DOUBLE_CLICK_RADIUS",
     [](VYR_Mouse *mouse, const char *value) {
       mouse->double_click_radius = value && *value ? VYR_StringToInt(value) : 32;
     }},
    {"VYR_MOUSE_NORMAL_SPEED_SCALE",
     [](VYR_Mouse *mouse, const char *value) {
       SetScale(value, &mouse->normal_speed_scaled, &mouse->normal_speed_scale);
     }},
    {"VYR_MOUSE_RELATIVE_SPEED_SCALE",
     [](VYR_Mouse *mouse, const char *value) {
       SetScale(value, &mouse->relative_speed_scaled, &mouse->relative_speed_scale);
     }},
    {"VYR_MOUSE_RELATIVE_SYSTEM_SCALE",
     [](VYR_Mouse *mouse, const char *value) { mouse->relative_system_scale = VYR_GetStringBoolean(value, false); }},
    {"VYR_MOUSE_RELATIVE_MODE_CENTER",
     [](VYR_Mouse *mouse, const char *value) { mouse->relative_mode_center = VYR_GetStringBoolean(value, true); }},
    {"VYR_MOUSE_EMULATE_WARP_WITH_RELATIVE",
     [](VYR_Mouse *mouse, const char *value) {
       mouse->warp_emulation_allowed = VYR_GetStringBoolean(value, true);
       if (!mouse->warp_emulation_allowed && mouse->warp_emulation_active) VYR_SetRelativeMouseMode(false);
     }},
    {"VYR_TOUCH_MOUSE_EVENTS",
     [](VYR_Mouse *mouse, const char *value) { mouse->touch_mouse_events = VYR_GetStringBoolean(value, true); }},
    {"VYR_MOUSE_TOUCH_EVENTS",
     [](VYR_Mouse *mouse, const char *value) { SetMouseTouchEvents(mouse, VYR_GetStringBoolean(value, false)); }},
    {"VYR_PEN_MOUSE_EVENTS",
     [](VYR_Mouse *mouse, const char *value) { mouse->pen_mouse_events = VYR_GetStringBoolean(value, true); }},
    {"VYR_MOUSE_AUTO_CAPTURE",
     [](VYR_Mouse *mouse, const char *value) {
       bool on = VYR_GetStringBoolean(value, true), changed = on != mouse->auto_capture;
       mouse->auto_capture = on;
       if (changed) VYR_UpdateMouseCapture(false);
     }},
    {"VYR_MOUSE_RELATIVE_WARP_MOTION",
     [](VYR_Mouse *mouse, const char *value) { mouse->relative_warp_motion = VYR_GetStringBoolean(value, false); }},
    {"VYR_MOUSE_RELATIVE_CURSOR_VISIBLE",
     [](VYR_Mouse *mouse, const char *value) {
       mouse->relative_mode_hides_cursor = !VYR_GetStringBoolean(value, false);
       VYR_RedrawCursor();
     }},
    {"VYR_MOUSE_INTEGER_MODE",
     [](VYR_Mouse *mouse, const char *value) {
       mouse->integer_mode = value && *value ? uint8_t(VYR_StringToInt(value)) : 0;
     }},
};

void RunOnVideoThread(VYR_MainThreadCallback callback, void *userdata) {
  const VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device || device->thread_id == VYR_GetCurrentThreadID())
    callback(userdata);
  else
    VYR_RunOnMainThread(callback, userdata, false);
}

// Cursors and modes belong to the video thread, and any thread may set a hint.
static void ApplyHint(void *rule) {
  const auto *hint = static_cast<const MouseHint *>(rule);
  if (state->initialised) hint->apply(&state->mouse, VYR_GetHint(hint->name));
}
static void HintChanged(void *rule, const char *, const char *, const char *) { RunOnVideoThread(ApplyHint, rule); }
static void ForgetHints() {
  for (const MouseHint &hint : kHints) VYR_RemoveHintCallback(hint.name, HintChanged, const_cast<MouseHint *>(&hint));
}

bool VYR_InitMouse() {
  state->mouse = {};
  state->initialised = true;
  for (const MouseHint &hint : kHints) {
    if (VYR_AddHintCallback(hint.name, HintChanged, const_cast<MouseHint *>(&hint))) continue;
    VYR_QuitMouse();
    return false;
  }
  return state->mouse.cursor_visible = true;
}

static void RemoveEmulatedTouch(bool *added, VYR_TouchID id) {
  if (*added) VYR_DelTouch(id);
  *added = false;
}

static void FreeSources(VYR_Mouse *mouse) {
  for (int i = 0; i < mouse->num_sources; ++i) VYR_FreeMemory(mouse->sources[i].clicks);
  VYR_FreeMemory(mouse->sources);
  mouse->sources = nullptr;
  mouse->num_sources = 0;
}

void VYR_QuitMouse() {
  VYR_Mouse *mouse = &state->mouse;
  state->initialised = false;
  RemoveEmulatedTouch(&mouse->mouse_touch_device_added, VYR_TOUCHID_MOUSE);
  RemoveEmulatedTouch(&mouse->pen_touch_device_added, VYR_TOUCHID_PEN);
  if (mouse->capture_mouse) {
    VYR_CaptureMouse(false);
    VYR_UpdateMouseCapture(true);
  }
  VYR_SetRelativeMouseMode(false);
  VYR_ShowCursor();
  VYR_DestroyAllCursors();
  FreeSources(mouse);
  ForgetHints();
  state->devices.Clear();
  VYR_FreeMemory(mouse->driverdata);
  state->mouse = {};
}

// Devices.

void VYR_AddMouse(VYR_MouseID id, const char *name) {
  if (state->devices.Add(id, name ? name : "Mouse")) SendDeviceEvent(VYR_EVENT_MOUSE_ADDED, id);
}

void VYR_RemoveMouse(VYR_MouseID id) {
  if (!state->devices.Remove(id)) return;
  VYR_Mouse *mouse = &state->mouse;
  VYR_MouseSource *end = mouse->sources + mouse->num_sources;
  auto *source = std::find_if(mouse->sources, end, [id](const VYR_MouseSource &other) { return other.id == id; });
  if (source != end) {
    VYR_FreeMemory(source->clicks);
    std::copy(source + 1, end, source);
    --mouse->num_sources;
  }
  if (state->initialised) SendDeviceEvent(VYR_EVENT_MOUSE_REMOVED, id);
}

bool VYR_HasMouse() { return state->devices.Count(); }
VYR_MouseID *VYR_GetMice(int *count) { return state->devices.Copy(count); }

static const char *NameOfTouch() {
  OwnedMemory<VYR_TouchID> devices(VYR_GetTouchDevices(nullptr));
  return devices && devices[0] ? VYR_GetTouchDeviceName(devices[0]) : "Touch";
}

const char *VYR_GetMouseNameForID(VYR_MouseID id) {
  if (id == VYR_MOUSEID_PEN) return "Pen";
  if (id == VYR_MOUSEID_TOUCH) return NameOfTouch();
  if (!id) return "Mouse";
  const char *name = state->devices.FindName(id);
  if (!name) VYR_SetError("Mouse %u not found", id);
  return VYR_GetPersistentString(name);
}

// Buttons of one source, or of all.

static VYR_MouseSource *FindSource(VYR_MouseID id) {
  VYR_Mouse *mouse = &state->mouse;
  for (int i = 0; i < mouse->num_sources; ++i) {
    if (mouse->sources[i].id == id) return mouse->sources + i;
  }
  return nullptr;
}

static VYR_MouseSource *FindOrAddSource(VYR_MouseID id) {
  if (VYR_MouseSource *source = FindSource(id)) return source;
  VYR_Mouse *mouse = &state->mouse;
  void *grown = VYR_ReallocateMemory(mouse->sources, (mouse->num_sources + 1) * sizeof(VYR_MouseSource));
  if (!grown) return nullptr;
  mouse->sources = static_cast<VYR_MouseSource *>(grown);
  VYR_MouseSource *source = mouse->sources + mouse->num_sources++;
  *source = {id, 0, 0, nullptr};
  return source;
}

static uint32_t AllButtons() {
  uint32_t buttons = 0;
  for (int i = 0; i < state->mouse.num_sources; ++i) buttons |= state->mouse.sources[i].buttons;
  return buttons;
}

static uint32_t ButtonsOf(VYR_MouseID id) {
  if (id == VYR_MOUSEID_GLOBAL || id == VYR_MOUSEID_TOUCH) return AllButtons();
  VYR_MouseSource *source = FindSource(id);
  return source ? source->buttons : 0;
}

VYR_Window *VYR_GetMouseFocus() { return state->mouse.focus; }

uint32_t VYR_GetMouseState(float *x, float *y) {
  if (x) *x = state->mouse.x;
  if (y) *y = state->mouse.y;
  return AllButtons();
}

uint32_t VYR_GetRelativeMouseState(float *x, float *y) {
  if (x) *x = state->mouse.x_accu;
  if (y) *y = state->mouse.y_accu;
  state->mouse.x_accu = state->mouse.y_accu = 0;
  return AllButtons();
}

uint32_t VYR_GetGlobalMouseState(float *x, float *y) {
  if (!state->mouse.get_global_mouse_state) return VYR_GetMouseState(x, y);
  float ignored_x, ignored_y;
  x = x ? x : &ignored_x;
  y = y ? y : &ignored_y;
  *x = *y = 0;
  return state->mouse.get_global_mouse_state(x, y);
}

// Focus.

static VYR_WindowID FocusID() { return state->mouse.focus ? state->mouse.focus->id : 0; }

void VYR_SetMouseFocus(VYR_Window *window) {
  VYR_Mouse *mouse = &state->mouse;
  if (window && window->is_destroying) window = nullptr;
  if (window == mouse->focus) return;
  const WindowRef wanted(window);
  if (VYR_Window *old = mouse->focus) {
    mouse->focus = nullptr;
    VYR_SendWindowEvent(old, VYR_EVENT_WINDOW_MOUSE_LEAVE, 0, 0);
    if (mouse->focus) return;  // a watcher moved the pointer on
  }
  mouse->focus = wanted.Get();
  mouse->has_position = false;
  if (mouse->focus) VYR_SendWindowEvent(mouse->focus, VYR_EVENT_WINDOW_MOUSE_ENTER, 0, 0);
  VYR_RedrawCursor();
}

bool VYR_MousePositionInWindow(VYR_Window *window, float x, float y) {
  if (!window) return false;
  return window->flags & VYR_WINDOW_MOUSE_CAPTURE || (x >= 0 && y >= 0 && x < window->w && y < window->h);
}

bool VYR_UpdateMouseFocus(VYR_Window *window, bool send_motion, float x, float y) {
  const VYR_Mouse *mouse = &state->mouse;
  bool inside = VYR_MousePositionInWindow(window, x, y);
  const WindowRef ref(window);
  if (inside && window != mouse->focus) {
    VYR_SetMouseFocus(window);
    if (VYR_Window *still_there = send_motion ? ref.Get() : nullptr)
      VYR_SendMouseMotionInternal(0, still_there, VYR_MOUSEID_GLOBAL, false, x, y);
  } else if (!inside && window == mouse->focus) {
    if (send_motion && window) VYR_SendMouseMotionInternal(0, window, VYR_MOUSEID_GLOBAL, false, x, y);
    if (mouse->focus == window) VYR_SetMouseFocus(nullptr);
  }
  return inside;
}

// Motion.

// Where the pointer may be on one axis. It may stay on the last fraction of a pixel where it already is.
static float ConstrainAxis(float value, float first, float end, float last_value) {
  if (value >= end) return last_value < end ? std::max(end - 1, last_value) : end - 1;
  return value < first ? first : value;
}

void VYR_ConstrainMousePosition(VYR_Window *window, float *x, float *y) {
  VYR_Rect box = {0, 0, window->w, window->h}, part;
  const VYR_Rect *limit = window->mouse_rect.w > 0 && window->mouse_rect.h > 0 ? &window->mouse_rect : nullptr;
  if (limit && VYR_GetRectIntersection(limit, &box, &part)) box = part;
  const VYR_Mouse *mouse = &state->mouse;
  *x = ConstrainAxis(*x, float(box.x), float(box.x + box.w), mouse->last_x);
  *y = ConstrainAxis(*y, float(box.y), float(box.y + box.h), mouse->last_y);
}

static void ConstrainUnlessCaptured(VYR_Window *window, float *x, float *y) {
  if (window && !(window->flags & VYR_WINDOW_MOUSE_CAPTURE)) VYR_ConstrainMousePosition(window, x, y);
}

// The whole part of what came in all; the rest waits for more.
static float TakeWhole(float value, float *residual) {
  float whole;
  *residual = VYR_SplitFractionFloat(value + *residual, &whole);
  return whole;
}

static void ScaleSteps(uint64_t timestamp, VYR_Window *window, VYR_MouseID id, float *x, float *y) {
  VYR_Mouse *mouse = &state->mouse;
  auto scale = [=](bool scaled, float factor) {
    if (scaled) *x *= factor, *y *= factor;
  };
  if (!mouse->relative_mode) return scale(mouse->normal_speed_scaled, mouse->normal_speed_scale);
  if (mouse->input_transform) return mouse->input_transform(mouse->input_transform_data, timestamp, window, id, x, y);
  if (mouse->relative_system_scale && mouse->apply_system_scale)
    mouse->apply_system_scale(mouse->system_scale_data, timestamp, window, id, x, y);
  scale(mouse->relative_speed_scaled, mouse->relative_speed_scale);
}

static void SendMotionEvent(uint64_t timestamp, VYR_MouseID id, bool relative, float xrel, float yrel) {
  const VYR_Mouse *mouse = &state->mouse;
  if (!VYR_EventEnabled(VYR_EVENT_MOUSE_MOTION)) return;
  // In relative mode, only steps count; a place comes from a warp.
  if (!relative && mouse->focus && mouse->focus->flags & VYR_WINDOW_MOUSE_RELATIVE_MODE) {
    if (!mouse->relative_warp_motion) return;
    xrel = yrel = 0;
  }
  if ((!mouse->relative_mode || mouse->warp_emulation_active) && !IsEmulated(id)) id = VYR_MOUSEID_GLOBAL;
  VYR_Event event = {};
  event.motion = {VYR_EVENT_MOUSE_MOTION, 0, timestamp, FocusID(), id, ButtonsOf(id), mouse->x, mouse->y, xrel, yrel};
  VYR_PushEvent(&event);
}

// The mouse as a finger, and fingers as the mouse: false when a report goes no further.
static bool EmulateTouchMotion(uint64_t timestamp, VYR_Window *window, VYR_MouseID id, bool relative, float x,
                               float y) {
  const VYR_Mouse *mouse = &state->mouse;
  if (mouse->mouse_touch_events && !IsEmulated(id)) {
    if (!relative && window && state->emulated_finger_down)
      VYR_SendTouchMotion(timestamp, VYR_TOUCHID_MOUSE, kMouseFinger, window, x / window->w, y / window->h, 1.0f);
    return true;
  }
  return mouse->touch_mouse_events || id != VYR_MOUSEID_TOUCH;
}

void VYR_SendMouseMotionInternal(uint64_t timestamp, VYR_Window *window, VYR_MouseID id, bool relative, float x,
                                 float y) {
  VYR_Mouse *mouse = &state->mouse;
  const WindowRef ref(window);
  if (!EmulateTouchMotion(timestamp, window, id, relative, x, y)) return;
  float xrel = 0, yrel = 0;
  if (relative) {
    ScaleSteps(timestamp, ref.Get(), id, &x, &y);
    if (mouse->integer_mode & 1) {
      x = TakeWhole(x, &mouse->residual_motion_x);
      y = TakeWhole(y, &mouse->residual_motion_y);
    }
    xrel = x;
    yrel = y;
    x += mouse->last_x;
    y += mouse->last_y;
  } else if (mouse->integer_mode & 1) {
    x = VYR_TruncateFloat(x);
    y = VYR_TruncateFloat(y);
  }
  if (ref.Gone()) return;
  ConstrainUnlessCaptured(window, &x, &y);
  if (!relative && mouse->has_position) {
    xrel = x - mouse->last_x;
    yrel = y - mouse->last_y;
  }
  if (mouse->has_position && !xrel && !yrel) return;
  if (id == VYR_MOUSEID_TOUCH && !AllButtons()) xrel = yrel = 0;  // the first touch only places the pointer

  mouse->x_accu += xrel;
  mouse->y_accu += yrel;
  if (relative && mouse->has_position) {
    x = mouse->x + xrel;
    y = mouse->y + yrel;
    ConstrainUnlessCaptured(window, &x, &y);
  }
  mouse->x = mouse->last_x = x;
  mouse->y = mouse->last_y = y;
  mouse->has_position = true;
  mouse->click_motion_x += xrel;
  mouse->click_motion_y += yrel;
  if (mouse->cursor_visible && !mouse->relative_mode && mouse->move_cursor && mouse->current_cursor)
    mouse->move_cursor(mouse->current_cursor);
  SendMotionEvent(timestamp, id, relative, xrel, yrel);
}

void VYR_SendMouseMotion(uint64_t timestamp, VYR_Window *window, VYR_MouseID id, bool relative, float x, float y) {
  const WindowRef ref(window);
  if (window && !relative && !VYR_UpdateMouseFocus(window, !IsEmulated(id), x, y)) return;
  if (!ref.Gone()) VYR_SendMouseMotionInternal(timestamp, window, id, relative, x, y);
}

void VYR_SendMouseWarp(uint64_t timestamp, VYR_Window *window, VYR_MouseID id, float x, float y) {
  VYR_Mouse *mouse = &state->mouse;
  mouse->has_position = false;
  mouse->last_x = x;
  mouse->last_y = y;
  if (!mouse->relative_mode || mouse->relative_warp_motion)
    return VYR_SendMouseMotion(timestamp, window, id, false, x, y);
  mouse->x = x;
  mouse->y = y;
  mouse->has_position = true;
}

// Buttons.

// Whose button goes up: the mouse's own, else that of any mouse that holds it.
static VYR_MouseID FindReleased(VYR_MouseID id, uint32_t bit) {
  VYR_MouseSource *own = FindSource(id);
  if (own && own->buttons & bit) return id;
  const VYR_Mouse *mouse = &state->mouse;
  for (int i = 0; i < mouse->num_sources; ++i) {
    if (mouse->sources[i].buttons & bit) return mouse->sources[i].id;
  }
  return id;
}

static VYR_MouseClickState *GetClickState(VYR_MouseSource *source, uint8_t button) {
  if (button >= source->num_clicks) {
    void *grown = VYR_ReallocateMemory(source->clicks, (button + 1) * sizeof(VYR_MouseClickState));
    if (!grown) return nullptr;
    source->clicks = static_cast<VYR_MouseClickState *>(grown);
    std::fill(source->clicks + source->num_clicks, source->clicks + button + 1, VYR_MouseClickState());
    source->num_clicks = button + 1;
  }
  return source->clicks + button;
}

// A press soon after the last one, and near it, counts on.
static int CountClicks(VYR_MouseSource *source, uint8_t button, bool down) {
  const VYR_Mouse *mouse = &state->mouse;
  VYR_MouseClickState *click = GetClickState(source, button);
  if (!click) return 1;
  if (!down) return click->count;
  uint64_t now = VYR_GetTicks();
  auto near = [=](double a, double b) { return std::abs(a - b) <= mouse->double_click_radius; };
  bool again = click->count && now < click->time + mouse->double_click_time &&
               near(mouse->click_motion_x, click->click_motion_x) && near(mouse->click_motion_y, click->click_motion_y);
  click->count = !again ? 1 : click->count == 255 ? 255 : click->count + 1;
  click->time = now;
  click->click_motion_x = mouse->click_motion_x;
  click->click_motion_y = mouse->click_motion_y;
  return click->count;
}

static bool EmulateTouchButton(uint64_t timestamp, VYR_Window *window, VYR_MouseID id, uint8_t button, bool down) {
  const VYR_Mouse *mouse = &state->mouse;
  if (mouse->mouse_touch_events && !IsEmulated(id) && button == VYR_BUTTON_LEFT) {
    state->emulated_finger_down = down;
    VYR_EventType type = down ? VYR_EVENT_FINGER_DOWN : VYR_EVENT_FINGER_UP;
    if (window)
      VYR_SendTouch(timestamp, VYR_TOUCHID_MOUSE, kMouseFinger, window, type, mouse->x / window->w,
                    mouse->y / window->h, 1.0f);
    return true;
  }
  return mouse->touch_mouse_events || id != VYR_MOUSEID_TOUCH;
}

// clicks below 0: counted here.
static void VYR_SendMouseButtonInternal(uint64_t timestamp, VYR_Window *window, VYR_MouseID id, uint8_t button,
                                        bool down, int clicks) {
  VYR_Mouse *mouse = &state->mouse;
  if (!state->initialised || button < 1 || button > 32) return;
  const uint32_t bit = VYR_BUTTON_MASK(button);
  const VYR_MouseID source_id = down ? id : FindReleased(id, bit);
  const WindowRef ref(window);
  if (!EmulateTouchButton(timestamp, window, id, button, down)) return;
  if (down && ref.Get()) VYR_UpdateMouseFocus(ref.Get(), true, mouse->x, mouse->y);

  // The application has had its say: from here to the event nothing moves.
  VYR_MouseSource *source = state->initialised ? FindOrAddSource(source_id) : nullptr;
  if (!source || bool(source->buttons & bit) == down) return;
  source->buttons ^= bit;
  if (clicks < 0) clicks = CountClicks(source, button, down);
  VYR_EventType type = down ? VYR_EVENT_MOUSE_BUTTON_DOWN : VYR_EVENT_MOUSE_BUTTON_UP;
  if (VYR_EventEnabled(type)) {
    bool tells_source = (mouse->relative_mode && !mouse->warp_emulation_active) || IsEmulated(id);
    VYR_MouseID which = tells_source ? source_id : VYR_MOUSEID_GLOBAL;
    VYR_Event event = {};
    event.button = {type, 0,        timestamp, FocusID(), which, button, down, uint8_t(std::min(clicks, 255)),
                    0,    mouse->x, mouse->y};
    VYR_PushEvent(&event);
  }
  if (!down && ref.Get()) VYR_UpdateMouseFocus(ref.Get(), true, mouse->x, mouse->y);
  if (mouse->auto_capture) VYR_UpdateMouseCapture(false);
}

void VYR_SendMouseButton(uint64_t timestamp, VYR_Window *window, VYR_MouseID id, uint8_t button, bool down) {
  VYR_SendMouseButtonInternal(timestamp, window, id, button, down, -1);
}
void VYR_SendMouseButtonClicks(uint64_t timestamp, VYR_Window *window, VYR_MouseID id, uint8_t button, bool down,
                               int clicks) {
  VYR_SendMouseButtonInternal(timestamp, window, id, button, down, std::max(clicks, 0));
}

// The wheel.

void VYR_SendMouseWheel(uint64_t timestamp, VYR_Window *window, VYR_MouseID id, float x, float y, uint32_t direction) {
  VYR_Mouse *mouse = &state->mouse;
  if (window) VYR_SetMouseFocus(window);
  if ((!x && !y) || !VYR_EventEnabled(VYR_EVENT_MOUSE_WHEEL)) return;
  if (!mouse->relative_mode || mouse->warp_emulation_active) id = VYR_MOUSEID_GLOBAL;
  float whole_x = TakeWhole(x, &mouse->residual_scroll_x), whole_y = TakeWhole(y, &mouse->residual_scroll_y);
  bool whole = mouse->integer_mode & 2;
  VYR_Event event = {};
  event.wheel = {VYR_EVENT_MOUSE_WHEEL,
                 0,
                 timestamp,
                 FocusID(),
                 id,
                 whole ? whole_x : x,
                 whole ? whole_y : y,
                 direction,
                 mouse->x,
                 mouse->y,
                 SaturateToInt<int32_t>(whole_x),
                 SaturateToInt<int32_t>(whole_y)};
  VYR_PushEvent(&event);
}
