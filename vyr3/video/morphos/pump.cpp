// What the system reports becomes events; and the wait for it. The thread that started video, but for
// MOS_SendWakeupEvent.
#include <proto/locale.h>
#include <vyr3/keyboard.h>
#include <vyr3/text_input.h>

#include <algorithm>
#include <cstring>
#include <iterator>

#include "events/event_sources_p.h"
#include "events/keyboard_p.h"
#include "system/resources_p.h"
#include "morphos_p.h"

// The mouse.

// Where the pointer was then: it may have gone on since.
static void SendPosition(VYR_Window *window, const IntuiMessage *message) {
  const Window *win = message->IDCMPWindow;
  VYR_SendMouseMotion(0, window, 0, false, float(message->MouseX - win->BorderLeft),
                      float(message->MouseY - win->BorderTop));
}

static void SendButton(MOS_VideoData *driver, VYR_Window *window, uint8_t button, bool down) {
  driver->buttons[button] = {down, down ? SystemWindow(window) : nullptr};
  VYR_SendMouseButton(0, window, 0, button, down);
}

// The next click would else be taken for the old one.
static void ReleaseLostButtons(MOS_VideoData *driver) {
  for (uint8_t button = 1; button < std::size(driver->buttons); ++button) {
    const HeldButton &held = driver->buttons[button];
    if (held.down && !held.window) SendButton(driver, nullptr, button, false);
  }
}

static void HandleButton(MOS_VideoData *driver, VYR_Window *window, const IntuiMessage *message) {
  constexpr uint8_t kButtons[] = {1, 3, 2};  // left, right, middle
  const uint16_t code = message->Code;
  const unsigned index = (code & ~IECODE_UP_PREFIX) - SELECTDOWN;
  if (index >= std::size(kButtons)) return;
  const WindowRef ref(window);
  if (!VYR_MouseRelativeModeEnabled()) SendPosition(window, message);
  if (!ref.Gone()) SendButton(driver, window, kButtons[index], !(code & IECODE_UP_PREFIX));
}

static void HandleMotion(MOS_VideoData *driver, VYR_Window *window, const IntuiMessage *message) {
  MOS_WindowData *data = DriverData(window);
  VYR_Rect bounds = {};
  if (const VYR_DisplayID display = MOS_GetDisplayForWindow(VYR_GetVideoDevice(), window))
    VYR_GetDisplayBounds(display, &bounds);
  driver->mouse_x = float(bounds.x + data->win->screen->MouseX);
  driver->mouse_y = data->win->screen->MouseY;
  if (!VYR_MouseRelativeModeEnabled()) return SendPosition(window, message);
  if (!data->skip_relative_motion)
    VYR_SendMouseMotion(0, window, 0, true, message->MouseX, message->MouseY);
  else
    data->skip_relative_motion = false;
}

// Keys, and what mice report like keys.

static void HandleWheel(VYR_Window *window, uint16_t code) {
  constexpr int8_t kSteps[][2] = {{0, 1}, {0, -1}, {-1, 0}, {1, 0}};
  const int8_t(&step)[2] = kSteps[code - 0x7A];
  VYR_SendMouseWheel(0, window, 0, step[0], step[1], 0);
}

static void HandleKey(MOS_VideoData *driver, VYR_Window *window, const IntuiMessage *message) {
  constexpr uint16_t kCapsLock = 0x62, kLastKey = 0x71, kFirstWheel = 0x7A, kLastWheel = 0x7D, kFourthButton = 0x7E;
  const WindowRef ref(window);
  const uint16_t code = message->Code, raw = code & ~IECODE_UP_PREFIX;
  const auto character = uint32_t(MOS_GetAttr(message, IMSGA_UCS4));
  MOS_SyncModifiers(message->Qualifier);
  const bool down = raw == code;
  if (ref.Gone()) return;
  if (down && raw >= kFirstWheel && raw <= kLastWheel) return HandleWheel(window, raw);
  if (raw == kFourthButton) return SendButton(driver, window, 4, down);
  if (raw > kLastKey) return;
  const uint8_t scancode = kRawKeyScancodes[raw];
  // It counts as released since its window opened anew: that is no new press.
  if (message->Qualifier & IEQUALIFIER_REPEAT && scancode && !VYR_GetKeyboardState(nullptr)[scancode]) return;
  if (down) MOS_FollowKeymap(uint8_t(raw));
  if (ref.Gone()) return;
  // The qualifiers know already what caps lock did.
  const auto send = raw == kCapsLock ? VYR_SendKeyboardKeyIgnoreModifiers : VYR_SendKeyboardKey;
  send(0, 0, raw, scancode, down);
  if (!down || !character || ref.Gone() || !VYR_TextInputActive(window)) return;
  char text[5] = {};
  if (UTF8_Encode(character, text) > 0) VYR_SendKeyboardText(text);
}

// Gadgets.

static void MoveToNextDisplay(VYR_VideoDevice *device, VYR_Window *window) {
  const WindowRef ref(window);
  VYR_DisplayID current = VYR_GetDisplayForWindow(window);
  if (!current) current = window->pending_displayID;
  int index = 0;
  while (index < device->num_displays && device->displays[index]->id != current) ++index;
  VYR_DisplayID next = device->displays[index + 1 < device->num_displays ? index + 1 : 0]->id;
  if (next == current) return;
  const int centre = VYR_WINDOWPOS_CENTERED_DISPLAY(next);
  VYR_SetWindowPosition(window, centre, centre);
  if (!ref.Gone()) VYR_SyncWindow(window);
}

static void HandleGadget(VYR_VideoDevice *device, VYR_Window *window, uint16_t id) {
  if (id == ETI_Iconify) MOS_IconifyWindow(device, window);
  if (id == ETI_Jump && device->num_displays) MoveToNextDisplay(device, window);
}

static void Refresh(VYR_Window *window, Window *win) {
  BeginRefresh(win);
  EndRefresh(win, true);
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_EXPOSED, 0, 0);
}

// The message may be replied, and the window gone, as soon as an event is sent.
static void HandleMessage(VYR_VideoDevice *device, const IntuiMessage *message) {
  auto *data = static_cast<MOS_WindowData *>(message->IDCMPWindow->UserData.load());
  if (!data || !data->win) return;
  MOS_VideoData *driver = DriverData(device);
  VYR_Window *window = data->window;
  const bool minimized = window->flags & VYR_WINDOW_MINIMIZED;
  switch (message->Class) {
    case IDCMP_CLOSEWINDOW:
      VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_CLOSE_REQUESTED, 0, 0);
      return;
    case IDCMP_REFRESHWINDOW:
      return Refresh(window, data->win);
    case IDCMP_MOUSEBUTTONS:
      return minimized ? void() : HandleButton(driver, window, message);
    case IDCMP_MOUSEMOVE:
      return minimized ? void() : HandleMotion(driver, window, message);
    case IDCMP_RAWKEY:
      if (!minimized) HandleKey(driver, window, message);
      return;
    case IDCMP_GADGETUP:
      return HandleGadget(device, window, static_cast<const Gadget *>(message->IAddress)->GadgetID);
    case IDCMP_MENUPICK:
      return MOS_HandleMenu(device, window, message->Code);
    case IDCMP_ACTIVEWINDOW:
    case IDCMP_INACTIVEWINDOW:
      return MOS_HandleActivation(device, window, message->Class == IDCMP_ACTIVEWINDOW);
    case IDCMP_CHANGEWINDOW:
      return MOS_ReportGeometry(device, window);
  }
}

static void PumpWindows(VYR_VideoDevice *device) {
  MOS_VideoData *driver = DriverData(device);
  ReleaseLostButtons(driver);
  while (auto *message = static_cast<IntuiMessage *>(GetMsg(&driver->user_port))) {
    MessageInHand hand = {message, driver->in_hand};
    driver->in_hand = &hand;
    HandleMessage(device, message);
    driver->in_hand = hand.outer;
    if (hand.message) ReplyMsg(hand.message);
    ReleaseLostButtons(driver);
  }
  MOS_LeaveDeactivatedWindow(driver);
  if (VYR_Window *focus = VYR_GetMouseFocus())
    MOS_TrackPointer(driver, DriverData(focus));
  else
    MOS_ReleaseTrackedPointerWindow(driver);
}

static uint32_t PortSignals(const MOS_VideoData *driver) {
  return SignalMask(driver->user_port) | SignalMask(driver->app_port) | SignalMask(driver->notify_port) |
         SignalMask(driver->broker_port);
}

static void HandleBreak(MOS_VideoData *driver, bool pressed) {
  bool first = pressed && !driver->break_seen;
  driver->break_seen = pressed;
  if (first) VYR_SendAppEvent(VYR_EVENT_QUIT);
}

// Signals are cleared before the ports are emptied, so none is lost: what comes later raises its signal again. All
// ports are looked at even without a signal, since an outer pump may have taken it.
static void PumpAll(VYR_VideoDevice *device) {
  MOS_VideoData *driver = DriverData(device);
  const uint32_t signals = SetSignal(0, PortSignals(driver) | kBreakSignals);
  if (!driver->app_hidden) {
    MOS_FollowDesktopSize(device);
    PumpWindows(device);
    bool adopted = false;
    for (VYR_Window *window = device->windows; window; window = window->next) {
      if (SystemWindow(window) && DriverData(window)->grab_wanted) MOS_UpdateWindowGrabState(DriverData(window));
      adopted |= bool(window->flags & VYR_WINDOW_EXTERNAL);
    }
    if (adopted)
      ForEachWindow([device](VYR_Window *window) {  // no message tells of changes of the application's own
        const Window *win = window->flags & VYR_WINDOW_EXTERNAL ? SystemWindow(window) : nullptr;
        const VYR_Rect inner = win ? InnerBox(win) : VYR_Rect{};
        if (win && memcmp(&inner, &DriverData(window)->reported, sizeof inner)) MOS_ReportGeometry(device, window);
      });
  }
  if (driver->workbench_client) MOS_HandleScreenNotify(device);
  MOS_HandleBrokerMessages(device);
  MOS_CheckWBEvents(device);
  MOS_ReportClipboard(device);
  HandleBreak(driver, signals & kBreakSignals);
}

void MOS_PumpEvents(VYR_VideoDevice *device) {
  MOS_VideoData *driver = DriverData(device);
  if (FindTask(nullptr) != driver->owner_task) return;
  ++driver->pumps;
  PumpAll(device);
  if (!--driver->pumps && driver->ended) device->free_device(device);
}

// Waiting.

static uint32_t WaitAtMost(MOS_VideoData *driver, uint32_t signals, int64_t timeout) {
  constexpr int64_t kLongest = 1'000'000'000'000'000'000;  // some decades
  const int64_t microseconds = (std::min(timeout, kLongest) + 999) / 1000;
  const uint32_t alarm = SignalMask(driver->timer_port);
  TimeRequest &request = driver->timer_request;
  request.device = resources->timer.device;
  request.unit = resources->timer.unit;
  request.command = TR_ADDREQUEST;
  request.seconds = uint32_t(microseconds / 1'000'000);
  request.microseconds = uint32_t(microseconds % 1'000'000);
  SetSignal(0, alarm);
  SendIO(&request);
  const uint32_t got = Wait(signals | alarm);
  if (!CheckIO(&request)) AbortIO(&request);
  WaitIO(&request);
  SetSignal(0, alarm);
  return got;
}

int MOS_WaitEventTimeout(VYR_VideoDevice *device, int64_t timeout) {
  MOS_VideoData *driver = DriverData(device);
  if (FindTask(nullptr) != driver->owner_task) return -1;
  const uint32_t for_pump = PortSignals(driver) | kBreakSignals;
  const uint32_t news = for_pump | 1u << driver->wakeup_signal | JoystickSignals();
  if (!timeout) return bool(SetSignal(0, 0) & for_pump);
  if (timeout > 0 && !resources->timer.device) return -1;
  const uint32_t got = timeout < 0 ? Wait(news) : WaitAtMost(driver, news, timeout);
  SetSignal(got & for_pump, got & for_pump);
  return bool(got & news);
}

void MOS_SendWakeupEvent(VYR_VideoDevice *device, VYR_Window *) {
  const MOS_VideoData *driver = DriverData(device);
  Signal(driver->owner_task, 1u << driver->wakeup_signal);
}
