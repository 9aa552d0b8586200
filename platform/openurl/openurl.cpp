// Addresses go to the desktop's opener. Any task.
#include <control.h>
#include <fcntl.h>
#include <proto/openurl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <time.h>

#include <cerrno>
#include <mutex>

#include "platform/exec/inside.h"

extern char **environ;

inline namespace morphos {
namespace {
std::mutex lock;
bool (*handler)(void *data, const char *url);  // a test's; guarded by lock, as its data
void *handler_data;

// An opener may be the browser itself, which stays: one that runs for so long has found the address good.
constexpr int kPatience = 1000;  // ms; the program waits too

bool Start(const char *url, pid_t *child) {
  char opener[] = "xdg-open";
  char *arguments[] = {opener, const_cast<char *>(url), nullptr};
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  for (int handle : {0, 1, 2}) posix_spawn_file_actions_addopen(&files, handle, "/dev/null", O_RDWR, 0);
  posix_spawnattr_t apart;  // the browser outlives this program and its terminal, and has only its caller's rights
  posix_spawnattr_init(&apart);
  posix_spawnattr_setflags(&apart, POSIX_SPAWN_SETSID | POSIX_SPAWN_RESETIDS);
  int error = posix_spawnp(child, opener, &files, &apart, arguments, environ);
  posix_spawnattr_destroy(&apart);
  posix_spawn_file_actions_destroy(&files);
  return !error;
}
}  // namespace

int16_t URL_OpenA(const char *url, const TagItem *) {
  {
    std::lock_guard guard(lock);
    if (handler) return handler(handler_data, url);
  }
  pid_t child;
  if (!url || !*url || *url == '-' || !Start(url, &child)) return 0;
  for (int waited = 0; waited < kPatience; waited += 20) {
    int status;
    pid_t ended = waitpid(child, &status, WNOHANG);
    if (ended == child) return WIFEXITED(status) && !WEXITSTATUS(status);
    if (ended < 0 && errno != EINTR) return 1;  // the application collects its children itself
    timespec moment = {0, 20'000'000};
    nanosleep(&moment, nullptr);
  }
  StartThread([child] { waitpid(child, nullptr, 0); });  // without it, the child's record stays until this program ends
  return 1;
}

void OnOpenUrl(bool (*new_handler)(void *data, const char *url), void *data) {
  std::lock_guard guard(lock);
  handler = new_handler;
  handler_data = data;
}
}  // namespace morphos
