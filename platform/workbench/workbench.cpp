// Windows and icons of programs that take what the user drops on them or double-clicks. Any task.
#include <control_workbench.h>
#include <proto/workbench.h>

#include <algorithm>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/exec/inside.h"
#include "platform/workbench/icons.h"
#include "platform/workbench/outbox.h"

inline namespace morphos {
struct AppWindow {
  uintptr_t id, user_data;
  const Window *window;
  MsgPort *port;
};
struct AppIcon {
  uintptr_t id, user_data;
  std::string text;
  MsgPort *port;
  Window *picture;  // null when it could not be shown
};

namespace {
struct Letter : AppMessage {
  std::vector<WBArg> list;
  std::deque<std::string> names;

  ~Letter() {
    for (const WBArg &argument : list) UnLock(argument.lock);
  }
  bool Add(const char *path);
  template <class Receiver>
  void SendTo(const Receiver *receiver, uint16_t what);
};

std::mutex lock;  // guards all
auto &windows = *new std::vector<AppWindow *>;
auto &icons = *new std::vector<AppIcon *>;
auto &outbox = *new Outbox<Letter>;
const bool forks_hold = HoldInForks<lock>(kBehindPixels);

// A folder is its own lock, a file lies in one.
bool Letter::Add(const char *path) {
  if (!path) return list.push_back({nullptr, ""}), true;
  FileLock *object = Lock(path, ACCESS_READ);
  if (!object) return false;
  auto *info = static_cast<FileInfoBlock *>(AllocDosObject(DOS_FIB));
  bool known = info && Examine(object, info);
  if (known && info->entry_type > 0) {
    list.push_back({object, ""});
  } else {
    FileLock *folder = known ? ParentDir(object) : nullptr;
    known = folder;
    if (folder) list.push_back({folder, names.emplace_back(info->name).c_str()});
    UnLock(object);
  }
  FreeDosObject(DOS_FIB, info);
  return known;
}

template <class Record>
bool Forget(std::vector<Record *> &records, Record *record) {
  std::lock_guard guard(lock);
  outbox.Collect();
  return std::erase(records, record);
}

// With the lock.
template <class Receiver>
void Letter::SendTo(const Receiver *receiver, uint16_t what) {
  kind = what;
  user_data = receiver->user_data;
  id = receiver->id;
  outbox.Send(receiver->port, this);
}

template <class Record, class Test>
Record *Find(const std::vector<Record *> &records, Test test) {
  auto found = std::find_if(records.begin(), records.end(), test);
  return found == records.end() ? nullptr : *found;
}

template <class Test>
bool Use(Test test) {
  std::lock_guard guard(lock);
  AppIcon *icon = Find(icons, test);
  if (icon) (new Letter)->SendTo(icon, AMTYPE_APPICON);
  return icon;
}
}  // namespace

AppWindow *AddAppWindowA(uintptr_t id, uintptr_t user_data, Window *window, MsgPort *port, const TagItem *) {
  if (!window || !port || Fails("AddAppWindowA")) return nullptr;
  std::lock_guard guard(lock);
  return windows.emplace_back(new AppWindow{id, user_data, window, port});
}

bool RemoveAppWindow(AppWindow *window) {
  if (!Forget(windows, window)) return false;
  delete window;
  return true;
}

AppIcon *AddAppIconA(uintptr_t id, uintptr_t user_data, const char *text, MsgPort *port, FileLock *,
                     DiskObject *picture, const TagItem *) {
  if (!text || !port || !picture || Fails("AddAppIconA")) return nullptr;
  auto *icon = new AppIcon{id, user_data, text, port, ShowIcon(text)};
  std::lock_guard guard(lock);
  return icons.emplace_back(icon);
}

bool RemoveAppIcon(AppIcon *icon) {
  if (!Forget(icons, icon)) return false;
  HideIcon(icon->picture);
  delete icon;
  return true;
}

void UseIcon(const Window *picture) {
  Use([&](AppIcon *icon) { return icon->picture == picture; });
}
bool OpenAppIcon(const char *text) {
  return Use([&](AppIcon *icon) { return !text || icon->text == text; });
}

bool DropFiles(const Window *window, const char *const *paths, int count, int x, int y) {
  auto letter = std::make_unique<Letter>();
  for (int i = 0; i < count; ++i) letter->Add(paths[i]);  // one that is gone keeps no other away
  if (letter->list.empty()) return false;
  letter->argument_count = int(letter->list.size());
  letter->arguments = letter->list.data();
  letter->mouse_x = int16_t(x);
  letter->mouse_y = int16_t(y);
  std::lock_guard guard(lock);
  AppWindow *receiver = Find(windows, [&](AppWindow *other) { return other->window == window; });
  if (receiver) letter.release()->SendTo(receiver, AMTYPE_APPWINDOW);
  return receiver;
}

int CountAppIcons() {
  std::lock_guard guard(lock);
  return int(icons.size());
}
}  // namespace morphos
