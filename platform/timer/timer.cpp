// timer.device: one thread keeps the requests in a heap, the earliest first. Any thread.
#include <proto/timer.h>

#include <time.h>
#include <unistd.h>

#include <optional>
#include <vector>

#include "platform/exec/inside.h"
#include "platform/timer/clock.h"

inline namespace morphos {

constexpr uint64_t kSecond = 1000000000;

static std::atomic<uint64_t> skipped = 0;  // by SkipTime

static uint64_t HostTime() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * kSecond + now.tv_nsec;
}

uint64_t Now() { return HostTime() + skipped.load(std::memory_order_relaxed); }

uint32_t ReadCPUClock(uint64_t *count) {
  *count = Now();
  return kSecond;
}

namespace {
class TimerDevice : public Device {
 public:
  TimerDevice() : Device("timer.device") {}

  int8_t Open(IORequest *request, uint32_t, uint32_t) override {
    request->unit = this;
    return 0;
  }

  void Begin(IORequest *base) override {
    auto *request = static_cast<TimeRequest *>(base);
    if (request->command != TR_ADDREQUEST) return FinishIO(request, IOERR_NOCMD);
    uint64_t length = request->seconds * kSecond + request->microseconds * uint64_t{1000};
    if (request->flags & IOF_QUICK) {
      SleepUntil(Now() + length);
      FinishIO(request);
    } else if (!length) {
      FinishIO(request);
    } else {
      Add(request, length);
    }
  }

  void Abort(IORequest *base) override {
    auto *request = static_cast<TimeRequest *>(base);
    {
      ShortLock lock(guard);
      if (!request->place) return;  // it is coming back just now
      TakeOut(request->place);
    }
    FinishIO(request, IOERR_ABORTED);
  }

  std::atomic<uint32_t> guard = 0;  // of all that is private

  void LookAgain() {
    ++changes_;
    WakeSleepers(&changes_);
  }

 private:
  // Who waits for nothing else sleeps by itself, on a word that nobody changes.
  static void SleepUntil(uint64_t due) {
    LetOthersIn others;
    std::atomic<uint32_t> word = 0;
    due -= skipped;
    for (uint64_t now; (now = HostTime()) < due;) SleepOn(&word, 0, int64_t(due - now));
  }

  void Add(TimeRequest *request, uint64_t length) {
    if (!Start()) return FinishIO(request, IOERR_OPENFAIL);
    bool earlier;
    {
      ShortLock lock(guard);
      request->due = Now() + length;  // with the lock: none that is due later comes back before it
      request->order = ++order_;
      heap_.push_back(request);
      Rise(heap_.size() - 1);
      earlier = request->due < wakes_at_;
      if (earlier) ++changes_;
    }
    if (earlier) WakeSleepers(&changes_);
  }

  // A process that was forked has to start the thread again.
  bool Start() {
    ShortLock lock(guard);
    const pid_t self = getpid();
    if (process_ != self && StartThread([this] { Run(); })) process_ = self;
    return process_ == self;
  }

  void Run() {
    for (;;) {
      TimeRequest *finished = nullptr;
      uint32_t seen;
      int64_t pause = -1;
      {
        ShortLock lock(guard);
        seen = changes_;
        uint64_t now = Now();
        if (heap_.size() > 1 && heap_[1]->due <= now) {
          finished = heap_[1];
          TakeOut(1);
        }
        wakes_at_ = finished ? 0 : heap_.size() > 1 ? heap_[1]->due : ~uint64_t{0};
        if (wakes_at_ != ~uint64_t{0}) pause = wakes_at_ - now;
      }
      if (finished)
        FinishIO(finished);
      else
        SleepOn(&changes_, seen, pause);
    }
  }

  static bool Before(const TimeRequest *a, const TimeRequest *b) {
    return a->due != b->due ? a->due < b->due : a->order < b->order;
  }
  void Put(TimeRequest *request, size_t place) {
    heap_[place] = request;
    request->place = place;
  }
  void Rise(size_t place) {
    TimeRequest *request = heap_[place];
    for (; place > 1 && Before(request, heap_[place / 2]); place /= 2) Put(heap_[place / 2], place);
    Put(request, place);
  }
  void Sink(size_t place) {
    TimeRequest *request = heap_[place];
    for (size_t child; (child = place * 2) < heap_.size(); place = child) {
      if (child + 1 < heap_.size() && Before(heap_[child + 1], heap_[child])) ++child;
      if (!Before(heap_[child], request)) break;
      Put(heap_[child], place);
    }
    Put(request, place);
  }
  void TakeOut(size_t place) {
    heap_[place]->place = 0;
    TimeRequest *last = heap_.back();
    heap_.pop_back();
    if (place == heap_.size()) return;
    Put(last, place);
    Rise(place);
    Sink(last->place);
  }

  std::vector<TimeRequest *> &heap_ = *new std::vector<TimeRequest *>(1);  // places begin at 1
  uint64_t order_ = 0, wakes_at_ = 0;
  pid_t process_ = 0;  // where the thread runs
  std::atomic<uint32_t> changes_ = 0;
};
}  // namespace

static TimerDevice &timer = *new TimerDevice;  // never destroyed: its thread runs to the end
static std::optional<ShortLock> held_in_forks;
static const bool forks_hold = HoldInForks(
    kBehindPixels, [] { held_in_forks.emplace(timer.guard); }, [] { held_in_forks.reset(); });

void SkipTime(uint64_t nanoseconds) {
  skipped += nanoseconds;
  timer.LookAgain();
}
}  // namespace morphos
