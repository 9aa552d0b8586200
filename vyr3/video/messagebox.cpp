// Message boxes: shown by the running driver, or by any that can without having been started. Any thread may ask how
// many are up.
#include <vyr3/cursor.h>
#include <vyr3/hints.h>
#include <vyr3/keyboard.h>

#include <atomic>

#include "base/owner.h"
#include "drivers_p.h"
#include "events/mouse_p.h"
#include "events/window_ref_p.h"
#include "frame/opener.h"
#include "window_p.h"

struct MessageBoxState {
  std::atomic<int> message_box_count = 0;
};
static PerOpener<MessageBoxState> boxes;

int VYR_IsShowingMessageBox() { return boxes->message_box_count; }

// Short texts are copied without an allocation: a box may have to tell that memory has run out.
class TextCopy {
 public:
  explicit TextCopy(const char *text) {
    if (!text) text = "";
    if (VYR_CopyStringBounded(short_, text, sizeof short_) < sizeof short_) return;
    long_.Reset(VYR_DuplicateString(text));
    failed_ = !long_;
  }
  bool Failed() const { return failed_; }
  const char *Get() const { return long_ ? long_.Get() : short_; }

 private:
  char short_[128];
  OwnedMemory<char> long_;
  bool failed_ = false;
};

// While a box is up, the application's windows let go of mouse and keyboard.
class InputRelease {
 public:
  InputRelease() : focus_(VYR_GetKeyboardFocus()) {
    ++boxes->message_box_count;
    VYR_UpdateMouseCapture(false);
    VYR_SetRelativeMouseMode(false);
    cursor_visible_ = VYR_CursorVisible();
    VYR_ShowCursor();
    VYR_ResetKeyboard();
  }
  ~InputRelease() {
    ErrorKeeper error;
    --boxes->message_box_count;
    if (VYR_Window *window = focus_.Get()) VYR_RaiseWindow(window);
    if (!cursor_visible_) VYR_HideCursor();
    VYR_UpdateRelativeMouseMode();
    VYR_UpdateMouseCapture(false);
  }

 private:
  const WindowRef focus_;
  bool cursor_visible_;
};

static bool ShowWithDriver(const VYR_MessageBoxData *data, int *button) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (device && device->show_message_box) return device->show_message_box(device, data, button);
  return TryVideoDrivers(VYR_GetHint("VYR_VIDEO_DRIVER"), [&](const VYR_VideoBootstrap *driver) {
    return driver->show_message_box && driver->show_message_box(data, button);
  });
}

bool VYR_ShowMessageBox(const VYR_MessageBoxData *data, int *button) {
  int unused;
  if (!button) button = &unused;
  *button = -1;
  if (!data) return InvalidParameter("messageboxdata");
  if (data->numbuttons < 0 || (data->numbuttons && !data->buttons)) return VYR_SetError("Invalid number of buttons");
  // The texts may be ones that change meanwhile, as that of VYR_GetError does.
  const TextCopy title(data->title), message(data->message);
  if (title.Failed() || message.Failed()) return false;
  VYR_MessageBoxData copy = *data;
  copy.title = title.Get();
  copy.message = message.Get();

  InputRelease release;
  VYR_ClearError();
  if (ShowWithDriver(&copy, button)) return VYR_ClearError();
  if (!*VYR_GetError()) VYR_SetError("No message system available");
  return false;
}

bool VYR_ShowSimpleMessageBox(uint32_t flags, const char *title, const char *message, VYR_Window *window) {
  constexpr VYR_MessageBoxButtonData okay = {
      VYR_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT | VYR_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT, 0, "OK"};
  const VYR_MessageBoxData data = {flags, window, title, message, 1, &okay, nullptr};
  return VYR_ShowMessageBox(&data, nullptr);
}
