// Tells tasks when files change. One thread waits for the host's word and sends the signals; any task may ask.
#include <sys/inotify.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/dos/dos_p.h"
#include "platform/exec/inside.h"

inline namespace morphos {
using namespace dos;

namespace {
constexpr uint32_t kChanges =
    IN_CLOSE_WRITE | IN_MOVED_FROM | IN_MOVED_TO | IN_DELETE | IN_CREATE | IN_DELETE_SELF | IN_MOVE_SELF;

// The host tells what happens in folders. While the file's own folder is missing, the nearest one above is watched.
struct Watch {
  NotifyRequest *request;
  std::string path;
  int folder = -1;       // the host's number of the folder
  bool nearest = false;  // it is the file's own
  bool present = false;
};

struct Watches {
  std::mutex lock;
  std::vector<std::unique_ptr<Watch>> all;  // guarded by lock
  int host = -1;                            // guarded by lock
  pid_t process = 0;                        // where the thread runs; guarded by lock
};
Watches &watches = *new Watches;
const bool forks_hold = HoldInForks(
    kBehindPixels, [] { watches.lock.lock(); }, [] { watches.lock.unlock(); });

bool Exists(const std::string &path) { return !access(path.c_str(), F_OK); }

std::string FolderOf(const std::string &path) {
  size_t slash = path.rfind('/');
  return slash == std::string::npos ? "." : path.substr(0, std::max<size_t>(slash, 1));
}

// When nobody watches the folder any more, its changes needn't wake the thread.
void Leave(int folder) {
  if (watches.process != getpid()) return;  // a parent's
  bool used = std::any_of(watches.all.begin(), watches.all.end(), [=](auto &watch) { return watch->folder == folder; });
  if (!used) inotify_rm_watch(watches.host, folder);
}

std::string NearestFolder(const std::string &path) {
  std::string folder = FolderOf(path);
  while (!Exists(folder) && folder.size() > 1) folder = FolderOf(folder);
  return folder;
}

void Settle(Watch *watch) {
  int former = watch->folder;
  std::string folder;
  do {  // again, if one came or went before the host began to look
    folder = NearestFolder(watch->path);
    watch->folder = inotify_add_watch(watches.host, folder.c_str(), kChanges | IN_ONLYDIR);
  } while (folder != NearestFolder(watch->path));
  watch->nearest = folder == FolderOf(watch->path);
  if (former >= 0 && former != watch->folder) Leave(former);
  watch->present = watch->nearest && Exists(watch->path);  // what came meanwhile is told with its folder
}

void Tell(const NotifyRequest *request) {
  if (request->flags & NRF_SEND_SIGNAL) Signal(request->task, 1u << request->signal_number);
}

// A new file counts when it is written and closed; a folder as soon as it is there.
bool Concerns(const Watch &watch, const inotify_event &event) {
  if (!watch.nearest || !event.len || watch.path.substr(watch.path.rfind('/') + 1) != event.name) return false;
  return !(event.mask & IN_CREATE) || event.mask & IN_ISDIR;
}

void Handle(const inotify_event &event) {
  std::lock_guard guard(watches.lock);
  for (auto &watch : watches.all) {
    if (watch->folder != event.wd) continue;
    bool changed = Concerns(*watch, event), was_nearest = watch->nearest, was_present = watch->present;
    Settle(watch.get());  // folders may have come or gone
    // In a folder that has just come, the file may be there already.
    if (changed || (was_nearest != watch->nearest && was_present != watch->present)) Tell(watch->request);
  }
}

void Listen(int host) {
  alignas(inotify_event) char events[8192];
  for (;;) {
    ssize_t size = read(host, events, sizeof events);
    for (ssize_t at = 0; at < size;) {
      auto *event = reinterpret_cast<inotify_event *>(events + at);
      Handle(*event);
      at += sizeof *event + event->len;
    }
    if (size < 0 && errno != EINTR) return;
  }
}

// A process that was forked has no such thread, and what the host tells there is its parent's: it begins anew.
bool Start() {
  if (watches.process == getpid()) return true;
  const int host = inotify_init1(IN_CLOEXEC);
  if (host < 0) return FailFromHost();
  if (!StartThread([host] { Listen(host); })) return close(host), Fail(ERROR_NO_FREE_STORE);
  if (watches.host >= 0) close(watches.host);
  watches.host = host;
  watches.process = getpid();
  for (auto &watch : watches.all) watch->folder = -1, Settle(watch.get());
  return true;
}
}  // namespace

bool StartNotify(NotifyRequest *request) {
  request->watch = nullptr;
  Place place = Find(request->name);
  if (!place) return false;
  std::lock_guard guard(watches.lock);
  if (!Start()) return false;
  auto watch = std::make_unique<Watch>(Watch{request, place.path});
  Settle(watch.get());
  if (watch->folder < 0) return FailFromHost();
  if (request->flags & NRF_NOTIFY_INITIAL) Tell(request);
  request->watch = watch.get();
  watches.all.push_back(std::move(watch));
  return true;
}

void EndNotify(NotifyRequest *request) {
  if (!request || !request->watch) return;
  std::lock_guard guard(watches.lock);
  int folder = static_cast<Watch *>(request->watch)->folder;
  std::erase_if(watches.all, [&](auto &watch) { return watch->request == request; });
  Leave(folder);
  request->watch = nullptr;
}

void Delay(int32_t ticks) {
  if (ticks <= 0) return;
  timespec rest = {ticks / 50, ticks % 50 * 20'000'000L};
  while (nanosleep(&rest, &rest) && errno == EINTR) {
  }
}
}  // namespace morphos
