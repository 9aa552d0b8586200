// workbench.library: windows on which the user drops icons, and icons of programs. Any task.
#pragma once
#include <proto/dos.h>
#include <proto/icon.h>
#include <proto/tags.h>

inline namespace morphos {

struct Window;
struct AppWindow;
struct AppIcon;

struct WBArg {
  FileLock *lock;    // the folder, or what was dropped itself if that is a folder or volume
  const char *name;  // in it; may be ""
};

enum : uint16_t { AMTYPE_APPWINDOW = 7, AMTYPE_APPICON = 8 };

// Reply it. What it points to is the Workbench's.
struct AppMessage : Message {
  uint16_t kind = 0;  // AMTYPE_...
  uintptr_t user_data = 0, id = 0;
  int32_t argument_count = 0;  // 0 for an AppIcon: a double click
  const WBArg *arguments = nullptr;
  int16_t mouse_x = 0, mouse_y = 0;  // from the window's left top corner
};

#pragma GCC visibility push(default)

// id and user_data come with each message. Null when there is no memory.
AppWindow *AddAppWindowA(uintptr_t id, uintptr_t user_data, Window *window, MsgPort *port, const TagItem *tags);
bool RemoveAppWindow(AppWindow *window);  // no more messages; those already sent still want their reply
AppIcon *AddAppIconA(uintptr_t id, uintptr_t user_data, const char *text, MsgPort *port, FileLock *lock,
                     DiskObject *icon, const TagItem *tags);
bool RemoveAppIcon(AppIcon *icon);

#pragma GCC visibility pop
}  // namespace morphos
