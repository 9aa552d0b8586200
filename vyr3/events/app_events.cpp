// Events of the application as a whole, of the clipboard, and of what is dropped on windows. The thread that pumps the
// video driver.
#include "events_p.h"
#include "frame/opener.h"
#include "queue_p.h"
#include "temporary_memory_p.h"
#include "video/clipboard_p.h"
#include "window_ref_p.h"

void VYR_SendAppEvent(uint32_t type) {
  if (VYR_EventEnabled(type)) VYR_PostAppEvent(type);
}
void VYR_SendKeymapChangedEvent() { VYR_SendAppEvent(VYR_EVENT_KEYMAP_CHANGED); }
void VYR_SendLocaleChangedEvent() { VYR_SendAppEvent(VYR_EVENT_LOCALE_CHANGED); }
void VYR_SendSystemThemeChangedEvent() { VYR_SendAppEvent(VYR_EVENT_SYSTEM_THEME_CHANGED); }
void VYR_SendQuit() { VYR_SendAppEvent(VYR_EVENT_QUIT); }

void VYR_SendClipboardUpdate(bool owner, const char **mime_types, int num_mime_types) {
  VYR_Event event = {};
  event.clipboard = {VYR_EVENT_CLIPBOARD_UPDATE, 0, 0, owner, num_mime_types, mime_types};
  if (!owner) {
    TemporaryList list;  // the application is called, and may pump
    TakeEventMemory(&event, &list);
    VYR_CancelClipboardData(0);
    VYR_SaveClipboardMimeTypes(mime_types, num_mime_types);
    GiveToThisThread(&list);
  }
  if (VYR_EventEnabled(VYR_EVENT_CLIPBOARD_UPDATE)) VYR_PushEvent(&event);
}

struct DropState {
  bool begun = false;  // of what is dropped on no window
  float x = 0, y = 0;  // the last position
};
static PerOpener<DropState> drop;

static bool *DropBegun(const WindowRef &target) {
  if (!target.ID()) return &drop->begun;
  VYR_Window *window = target.Get();
  return window ? &window->drop_begun : nullptr;
}

static bool PushDropEvent(const WindowRef &target, uint32_t type, const char *source, const char *data) {
  VYR_Event event = {};
  event.drop = {VYR_EventType(type), 0, 0, target.ID(), 0, 0, source, data};
  if (type != VYR_EVENT_DROP_BEGIN) {
    event.drop.x = drop->x;
    event.drop.y = drop->y;
  }
  return VYR_PushEvent(&event);
}

static bool BeginDrop(const WindowRef &target) {
  bool *begun = DropBegun(target);
  if (!begun) return false;
  if (*begun) return true;
  if (!PushDropEvent(target, VYR_EVENT_DROP_BEGIN, nullptr, nullptr)) return false;
  begun = DropBegun(target);
  return begun && (*begun = true);
}

// An empty copy is as good as none only when there was no text.
static bool Copy(const char **text) {
  if (!*text) return true;
  *text = VYR_CreateTemporaryString(*text);
  return *text;
}

static bool SendDropContent(const WindowRef &target, uint32_t type, const char *source, const char *data) {
  return VYR_EventEnabled(type) && BeginDrop(target) && Copy(&source) && Copy(&data) &&
         PushDropEvent(target, type, source, data);
}

bool VYR_SendDropfile(VYR_Window *window, const char *source, const char *file) {
  return SendDropContent(WindowRef(window), VYR_EVENT_DROP_FILE, source, file);
}

bool VYR_SendDroptext(VYR_Window *window, const char *text) {
  return SendDropContent(WindowRef(window), VYR_EVENT_DROP_TEXT, nullptr, text);
}

bool VYR_SendDropPosition(VYR_Window *window, float x, float y) {
  const WindowRef target(window);
  if (!VYR_EventEnabled(VYR_EVENT_DROP_POSITION) || !BeginDrop(target)) return false;
  drop->x = x;
  drop->y = y;
  return PushDropEvent(target, VYR_EVENT_DROP_POSITION, nullptr, nullptr);
}

// The drop is over, whether or not the application hears of it.
bool VYR_SendDropComplete(VYR_Window *window) {
  const WindowRef target(window);
  bool sent = SendDropContent(target, VYR_EVENT_DROP_COMPLETE, nullptr, nullptr);
  if (bool *begun = DropBegun(target)) *begun = false;
  drop->x = drop->y = 0;
  return sent;
}

bool VYR_SendPinch(uint32_t type, uint64_t timestamp, VYR_Window *window, float scale) {
  if (!VYR_EventEnabled(type)) return false;
  VYR_Event event = {};
  event.pinch = {VYR_EventType(type), 0, timestamp, scale, window ? window->id : 0};
  return VYR_PushEvent(&event);
}
