// The viewer's thread, and the queue of what others want of it.
#include "platform/host/desktop.h"

#include <poll.h>
#include <pthread.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <deque>
#include <mutex>
#include <utility>

#include "platform/exec/inside.h"
#include "platform/host/room.h"

inline namespace morphos {
namespace {
enum State : uint32_t { kUnused, kConnecting, kOpen, kGone };
constinit std::atomic<uint32_t> state = kUnused;
constinit std::atomic<bool> ending = false;
constinit std::atomic<int> alarm_handle = -1;
HostFacts facts;  // written before kOpen

enum Outcome : uint32_t { kWaits, kDone, kDropped };
struct Request {
  HostRequest run;
  std::atomic<uint32_t> *outcome;  // null: nobody waits
};
struct Queue {
  HostDesktop desktop;  // the viewer's; never closed: the process ends with it
  std::mutex awake;     // the viewer's, but while it sleeps
  std::mutex lock;      // guards what follows
  std::deque<Request> requests;
  std::atomic<uint32_t> *current = nullptr;  // whose request runs
  Queue *parent = nullptr;                   // that of the process that forked this one: left alone, maybe locked
};
Queue *queue = new Queue;  // programs may end late

// A process that was forked has none of the threads, and makes a connection of its own when it wants one.
void StartAnew() {
  if (state == kGone) return;
  auto *parent = std::exchange(queue, new Queue);
  queue->parent = parent;
  state = kUnused;
}
const int is_told_of_forks = pthread_atfork(nullptr, nullptr, StartAnew);

// The desktop's library has locks of its own, which would stay taken in the new process. A desktop that hangs keeps
// nobody from forking.
thread_local std::mutex *held_in_fork;  // several threads may fork at once
void HoldDesktop() {
  held_in_fork = nullptr;
  for (int tries = 0; !held_in_fork && tries < 1000; ++tries) {
    if (queue->awake.try_lock())
      held_in_fork = &queue->awake;
    else
      usleep(1000);
  }
}
const bool forks_hold = HoldInForks(kBeforeForbid, HoldDesktop, [] {
  if (held_in_fork) held_in_fork->unlock();
});

// Who waits may be gone as soon as it knows; then waking its address does no harm.
void Tell(std::atomic<uint32_t> *outcome, Outcome what) {
  if (!outcome) return;
  *outcome = what;
  WakeSleepers(outcome);
}

void SetState(State now) {
  state = now;
  WakeSleepers(&state, INT32_MAX);
}

// The thread uses the desktop no more.
void Leave() {
  std::deque<Request> dropped;
  {
    std::lock_guard guard(queue->lock);
    dropped.swap(queue->requests);
    Tell(std::exchange(queue->current, nullptr), kDropped);
    SetState(kGone);
  }
  for (Request &request : dropped) Tell(request.outcome, kDropped);
}

void LoseConnection() {
  Leave();
  queue->awake.unlock();
  if (!ending) LoseDesktop();
}

void Run() {
  queue->awake.lock();
  HostDesktop &desktop = queue->desktop;
  const char *problem = "There is no libX11.so.6 to reach the desktop with";
  if (x11::Load(&desktop.x)) {
    problem = "The desktop that DISPLAY names can't be reached";
    desktop.display = x11::Connect(&desktop.x, LoseConnection);
  }
  if (desktop.display) {
    desktop.keyboard.Open(&desktop.x, desktop.display);
    SetLayout(desktop.keyboard.ReadLayout(0));
    facts.monitor = FindRoom(desktop.x, desktop.display);
    SetState(kOpen);
    ViewDesktop(&desktop);
    problem = "The desktop that DISPLAY names has too few colours";
  }
  Leave();
  queue->awake.unlock();
  if (!ending) GoOnWithoutDesktop(problem);
}

bool Start() {
  uint32_t found = kUnused;
  if (!state.compare_exchange_strong(found, kConnecting)) return found != kGone;
  const char *name = getenv("DISPLAY");
  if (name && *name) alarm_handle = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  if (alarm_handle >= 0 && StartThread(Run)) return true;
  Leave();
  return false;
}

bool Post(Request request) {
  if (!Start()) return false;
  {
    std::lock_guard guard(queue->lock);
    if (state == kGone) return false;
    queue->requests.push_back(std::move(request));
  }
  WakeViewer();
  return true;
}

// The end of the process takes the desktop's libraries apart, so the thread must be out of them. A desktop that hangs
// doesn't keep the program.
struct Owner {
  ~Owner() {
    constexpr int64_t kPatience = 1'000'000'000, kStep = kPatience / 100;
    ending = true;
    uint32_t found = kUnused;
    if (state.compare_exchange_strong(found, kGone)) return;
    WakeViewer();
    for (int64_t waited = 0; state != kGone && waited < kPatience; waited += kStep) SleepOn(&state, state, kStep);
  }
} the_owner;
}  // namespace

bool PostToDesktop(HostRequest request) { return Post({std::move(request), nullptr}); }

bool CallDesktop(const HostRequest &request) {
  std::atomic<uint32_t> outcome = kWaits;
  if (!Post({request, &outcome})) return false;
  LetOthersIn others;
  while (outcome == kWaits) SleepOn(&outcome, kWaits);
  return outcome == kDone;
}

const HostFacts *FindDesktop() {
  if (!Start()) return nullptr;
  // It may not answer. Who wants to end the program meanwhile is heard.
  constexpr uint32_t kControlC = 0x1000;
  constexpr int64_t kMoment = 50'000'000;
  while (state == kConnecting && !(SetSignal(0, 0) & kControlC)) SleepOn(&state, kConnecting, kMoment);
  return state == kOpen ? &facts : nullptr;
}

void WakeViewer() {
  uint64_t one = 1;
  if (Start() && alarm_handle >= 0) (void)!write(alarm_handle, &one, sizeof one);
}

bool SleepForDesktop(HostDesktop *desktop) {
  pollfd sources[] = {{desktop->x.ConnectionNumber(desktop->display), POLLIN, 0}, {alarm_handle, POLLIN, 0}};
  desktop->x.Flush(desktop->display);
  if (!ending && !desktop->x.Pending(desktop->display)) {
    queue->awake.unlock();
    poll(sources, 2, -1);
    queue->awake.lock();
  }
  uint64_t count;
  if (sources[1].revents) (void)!read(alarm_handle, &count, sizeof count);
  return !ending;
}

void RunRequests(HostDesktop *desktop) {
  for (;;) {
    Request request;
    {
      std::lock_guard guard(queue->lock);
      if (queue->requests.empty()) return;
      request = std::move(queue->requests.front());
      queue->requests.pop_front();
      queue->current = request.outcome;
    }
    request.run(desktop);
    std::lock_guard guard(queue->lock);
    Tell(std::exchange(queue->current, nullptr), kDone);
  }
}
}  // namespace morphos
