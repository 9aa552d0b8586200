// Message boxes: Intuition's requester on a window, else one without. Works before video starts. Any thread that may
// wait for the user.
#include <proto/charsets.h>
#include <proto/muimaster.h>
#include <vyr3/keyboard.h>

#include <cstring>

#include "base/numbers.h"
#include "base/owner.h"
#include "system/resources_p.h"
#include "morphos_p.h"

static char *ToSystem(const char *text) { return MOS_ConvertFromUTF8(text, MIBENUM_UTF8, MIBENUM_SYSTEM); }

// The buttons' texts with "|" between them. On a window they are a format; without one, "*" marks the default button.
class ButtonTexts {
 public:
  explicit ButtonTexts(bool on_window) : on_window_(on_window) {}

  // A text that can't be converted leaves the button empty.
  bool Add(const VYR_MessageBoxButtonData &button) {
    OwnedMemory<char> text(ToSystem(button.text));
    size_t length = text ? strlen(text.Get()) : 0, size = length_ + 2 * length + 3;
    void *grown = VYR_ReallocateMemory(text_.Get(), size);
    if (!grown) return false;
    const bool first = !text_;
    text_.Take();
    text_.Reset(static_cast<char *>(grown));
    if (!first) Put('|');
    if (!on_window_ && button.flags & VYR_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT) Put('*');
    for (size_t i = 0; i < length; ++i) {
      Put(text[i] == '|' ? '/' : text[i]);
      if (text[i] == '%' && on_window_) Put('%');
    }
    text_[length_] = 0;
    return true;
  }
  const char *Get() const { return text_ ? text_.Get() : "OK"; }

 private:
  void Put(char character) { text_[length_++] = character; }

  bool on_window_;
  OwnedMemory<char> text_;
  size_t length_ = 0;
};

// The first button with this mark, counted from 1; 0: none.
static int FindMarked(const VYR_MessageBoxData *data, uint32_t mark) {
  for (int i = 0; i < data->numbuttons; ++i) {
    if (data->buttons[i].flags & mark) return i + 1;
  }
  return 0;
}

static int Ask(Window *win, const char *title, const char *buttons, const char *message, uint32_t keys) {
  const uintptr_t parameters[] = {uintptr_t(message)};
  if (!win) return MUI_RequestA(nullptr, nullptr, keys, title, buttons, "%s", parameters);
  EasyStruct request;
  request.es_Flags = keys;
  request.es_Title = title;
  request.es_TextFormat = "%s";
  request.es_GadgetFormat = buttons;
  return EasyRequestArgs(win, &request, nullptr, parameters);
}

bool MOS_ShowMessageBox(const VYR_MessageBoxData *data, int *button) {
  MOS_TRACE_ENTRY();
  Window *win = SystemWindow(data->window ? data->window : VYR_GetKeyboardFocus());
  if (!win && !resources->base->muimaster)
    return VYR_SetError("No window and no muimaster.library for the message box");
  OwnedMemory<char> title(ToSystem(data->title)), message(ToSystem(data->message));
  if (!title || !message) return false;
  ButtonTexts buttons(win);
  for (int i = 0; i < data->numbuttons; ++i) {
    if (!buttons.Add(data->buttons[i])) return false;
  }
  const uint32_t keys = EasyRequestKeys(win ? FindMarked(data, VYR_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT) : 0,
                                        FindMarked(data, VYR_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT));
  int chosen = Ask(win, title.Get(), buttons.Get(), message.Get(), keys);
  if (chosen < 0) return VYR_SetError("The desktop has gone: nobody can answer");
  int index = chosen ? chosen - 1 : data->numbuttons - 1;
  *button = index >= 0 && index < data->numbuttons ? data->buttons[index].buttonID : -1;
  return true;
}
