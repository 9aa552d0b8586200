// Tasks, their signals, and how they sleep. Any thread.
#include <control_exec.h>

#include "platform/exec/inside.h"

#include <errno.h>
#include <linux/futex.h>
#include <pthread.h>
#include <sched.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <system_error>
#include <utility>
#include <vector>

#if defined __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#endif

inline namespace morphos {

#if __SIZEOF_POINTER__ == 4  // where SYS_futex expects shorter seconds than ours
constexpr long kFutexWithTime = SYS_futex_time64;
#else
constexpr long kFutexWithTime = SYS_futex;
#endif

void SleepOn(std::atomic<uint32_t> *word, uint32_t value, int64_t timeout) {
  timespec limit = {time_t(timeout / 1000000000), long(timeout % 1000000000)};
  syscall(kFutexWithTime, word, FUTEX_WAIT_PRIVATE, value, timeout < 0 ? nullptr : &limit, nullptr, 0);
}

void WakeSleepers(std::atomic<uint32_t> *word, int most) {
  syscall(SYS_futex, word, FUTEX_WAKE_PRIVATE, most, nullptr, nullptr, 0);
}

void ShortLock::Contend() {
  for (int tries = 0; tries < 100; ++tries) {
    PauseProcessor();
    uint32_t free = 0;
    if (word_.load(std::memory_order_relaxed)) continue;
    if (word_.compare_exchange_weak(free, 1, std::memory_order_acquire)) return;
  }
  while (word_.exchange(2, std::memory_order_acquire)) SleepOn(&word_, 2);
}

// Forbid. Never destroyed: libraries are closed while the program ends.
struct Arbitration : std::recursive_mutex {
  Arbitration *parent = nullptr;  // that of the process that forked this one
};
static auto *arbitration = new Arbitration;
static constinit thread_local int held = 0;

void Forbid() { arbitration->lock(), ++held; }
void Permit() { --held, arbitration->unlock(); }

LetOthersIn::LetOthersIn() : times_(held) {
  for (int i = 0; i < times_; ++i) Permit();
}
LetOthersIn::~LetOthersIn() {
  for (int i = 0; i < times_; ++i) Forbid();
}

namespace {
struct ForkLock {
  ForkOrder order;
  void (*take)(), (*free)();
};
std::vector<ForkLock> &ForkLocks() {
  static auto &all = *new std::vector<ForkLock>;
  return all;
}

void BeforeFork() {
  for (const ForkLock &lock : ForkLocks()) lock.take();
}
void AfterFork() {
  for (size_t i = ForkLocks().size(); i--;) ForkLocks()[i].free();
}
// The host knows the owner of a recursive lock by its thread's number, which is another one now.
void InForkedProcess() {
  AfterFork();
  auto *parent = std::exchange(arbitration, new Arbitration);
  arbitration->parent = parent;
  for (int i = 0; i < held; ++i) arbitration->lock();
}
}  // namespace

bool HoldInForks(ForkOrder order, void (*take)(), void (*free)()) {
  static const int refused = pthread_atfork(BeforeFork, AfterFork, InForkedProcess);
  auto &all = ForkLocks();
  auto later = std::find_if(all.begin(), all.end(), [=](const ForkLock &other) { return other.order > order; });
  all.insert(later, {order, take, free});
  return !refused;
}
static const bool forks_hold = HoldInForks(kForbid, Forbid, Permit);

std::thread MakeThread(std::function<void()> work) {
  if (Fails("MakeThread")) return {};
  try {
    return std::thread(std::move(work));
  } catch (const std::system_error &) {
    return {};
  }
}

bool StartThread(std::function<void()> work) {
  std::thread thread = MakeThread(std::move(work));
  if (!thread.joinable()) return false;
  thread.detach();
  return true;
}

struct TaskRecord : Task {
  TaskRecord *older;
};
static constinit std::atomic<TaskRecord *> all_tasks = nullptr;  // keeps the records of ended tasks
static constinit thread_local Task *self __attribute__((tls_model("initial-exec"))) = nullptr;

static Task *BecomeTask() {
  auto *task = new TaskRecord;
  if (getpid() == syscall(SYS_gettid)) {
    task->name = program_invocation_short_name;
    task->command_line = program_invocation_name;
  }
  task->older = all_tasks.load();
  while (!all_tasks.compare_exchange_weak(task->older, task)) {
  }
  return self = task;
}

Task *FindTask(const char *) { return self ? self : BecomeTask(); }

void ContinueTask(Task *ended) {
  ended->priority = 0;
  ended->name = "";
  ended->current_directory = ended->program_directory = nullptr;
  ended->received = ended->sleeping = 0;
  ended->allocated = Task().allocated;
  self = ended;
}

bool RunInRealTime() {
  constexpr sched_param kLowest = {1};
  return !sched_setscheduler(0, SCHED_RR | SCHED_RESET_ON_FORK, &kLowest);
}

// As far as this user may. From 20 on stand those that make sound.
static void TellHost(int priority) {
  static const int usual = getpriority(PRIO_PROCESS, getpid());
  if (priority >= 20 && RunInRealTime()) return;
  const int reset = sched_getscheduler(0) & SCHED_RESET_ON_FORK;  // few may take it back
  constexpr sched_param kNone = {};
  sched_setscheduler(0, (priority < 0 ? SCHED_BATCH : SCHED_OTHER) | reset, &kNone);
  setpriority(PRIO_PROCESS, 0, usual - std::clamp(priority, 0, 15));
}

int8_t SetTaskPri(Task *task, int priority) {
  int8_t former = task->priority;
  task->priority = int8_t(priority);
  if (task == self && priority != former) TellHost(priority);
  return former;
}

int AllocSignal(int bit) {
  Task *task = FindTask(nullptr);
  if (Fails("AllocSignal")) return -1;
  if (bit < 0) {
    if (!~task->allocated) return -1;
    bit = 31 - __builtin_clz(~task->allocated);
  }
  uint32_t mask = 1u << bit;
  if (task->allocated & mask) return -1;
  task->allocated |= mask;
  task->received &= ~mask;
  return bit;
}

void FreeSignal(int bit) {
  if (bit >= 0) FindTask(nullptr)->allocated &= ~(1u << bit);
}

// CTRL-C in the terminal, its end, and the host's wish that the program ends, signal the task that looks for it. Where
// none does, or not since the last time, they end the program as usual. A terminal's end is told several times at once,
// and then never again: so whoever hasn't looked for long won't.
static constexpr uint32_t kControlC = 0x1000;
static std::atomic<Task *> listener = nullptr;
static std::atomic<time_t> last_look = 0;  // of the listener, in seconds

static time_t Seconds() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  return now.tv_sec;
}

std::atomic<int> questions = 0;

static void TakeInterrupt(int number) {
  constexpr time_t kPatience = 5;
  int error = errno;
  Task *task = listener;
  const bool looks = number == SIGHUP ? task->sleeping & kControlC || questions || Seconds() - last_look <= kPatience
                                      : !(task->received & kControlC);
  if (!looks) signal(number, SIG_DFL), raise(number);
  Signal(task, kControlC);
  errno = error;
}

static void LookForControlC(Task *task) {
  last_look.store(Seconds(), std::memory_order_relaxed);
  if (listener.load(std::memory_order_relaxed) == task) return;
  listener = task;
  struct sigaction former;
  for (int number : {SIGINT, SIGTERM, SIGHUP})
    if (!sigaction(number, nullptr, &former) && former.sa_handler == SIG_DFL) signal(number, TakeInterrupt);
}

uint32_t SetSignal(uint32_t signals, uint32_t mask) {
  Task *task = FindTask(nullptr);
  auto &received = task->received;
  uint32_t former = received.load();
  if (!mask) return former;
  if (mask & kControlC) LookForControlC(task);
  while (!received.compare_exchange_weak(former, (former & ~mask) | (signals & mask))) {
  }
  return former;
}

void Signal(Task *task, uint32_t mask) {
  task->received.fetch_or(mask);
  if (task->sleeping.load() & mask) WakeSleepers(&task->received);
}

static std::atomic<void (*)(void *)> forever_handler;
static std::atomic<void *> forever_data;

void OnWaitForever(void (*handler)(void *data), void *data) {
  forever_data = data;
  forever_handler = handler;
}

uint32_t Wait(uint32_t mask) {
  Task *task = FindTask(nullptr);
  if (!mask)
    if (auto *handler = forever_handler.load()) handler(forever_data);
  if (mask & kControlC) LookForControlC(task);
  for (;;) {
    if (uint32_t came = task->received.load() & mask) {
      task->received.fetch_and(~came);
      return came;
    }
    LetOthersIn others;
    task->sleeping = mask;
    uint32_t seen = task->received.load();
    if (!(seen & mask)) SleepOn(&task->received, seen);
    task->sleeping = 0;
  }
}

#if __has_include(<valgrind/valgrind.h>)
#include <valgrind/valgrind.h>  // who uses it has this, and is spared a flood of errors about the other stack
#else
#define VALGRIND_STACK_REGISTER(start, end) 0
#define VALGRIND_STACK_DEREGISTER(id) void(id)
#endif

// Calls function(data) with the stack pointer at top. The frame pointer (on PowerPC the back chain) leads from there to
// the caller's stack, so debuggers see through it. Link-time optimization may part it from its caller, so it is global.
extern "C" void morphos_call_on_stack(void *data, void *top, void (*function)(void *));
asm(R"(
  .text
  .globl morphos_call_on_stack
  .hidden morphos_call_on_stack
  .type morphos_call_on_stack, @function
morphos_call_on_stack:
)"
#if defined __x86_64__
    R"(
  .cfi_startproc
  push %rbp
  .cfi_def_cfa_offset 16
  .cfi_offset %rbp, -16
  mov %rsp, %rbp
  .cfi_def_cfa_register %rbp
  mov %rsi, %rsp
  call *%rdx
  leave
  .cfi_def_cfa %rsp, 8
  ret
  .cfi_endproc
)"
#elif defined __aarch64__
    R"(
  .cfi_startproc
  stp x29, x30, [sp, -16]!
  .cfi_def_cfa_offset 16
  .cfi_offset x29, -16
  .cfi_offset x30, -8
  mov x29, sp
  .cfi_def_cfa_register x29
  mov sp, x1
  blr x2
  mov sp, x29
  .cfi_def_cfa_register sp
  ldp x29, x30, [sp], 16
  .cfi_def_cfa_offset 0
  .cfi_restore x29
  .cfi_restore x30
  ret
  .cfi_endproc
)"
#elif defined __powerpc__ && !defined __powerpc64__
    R"(
  mflr 0
  stw 0, 4(1)
  stw 1, -16(4)
  addi 1, 4, -16
  mtctr 5
  bctrl
  lwz 1, 0(1)
  lwz 0, 4(1)
  mtlr 0
  blr
)"
#else
#error "Say here how to call a function on another stack."
#endif
    R"(
  .size morphos_call_on_stack, .-morphos_call_on_stack
)");

namespace {
struct StackCall {
  StackFunction function;
  const uintptr_t *words;
  uintptr_t result;
#if defined __SANITIZE_ADDRESS__
  const void *former_stack;
  size_t former_size;
#endif

  static void Run(void *data) {
    auto *call = static_cast<StackCall *>(data);
    const uintptr_t *w = call->words;
#if defined __SANITIZE_ADDRESS__
    __sanitizer_finish_switch_fiber(nullptr, &call->former_stack, &call->former_size);
#endif
    call->result = call->function(w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7]);
#if defined __SANITIZE_ADDRESS__
    __sanitizer_start_switch_fiber(nullptr, call->former_stack, call->former_size);
#endif
  }
};

// The lowest whole page of a large stack: who uses more than the stack has ends there, and not in others' memory. It
// may be read, as tools do that look for leaks.
class StackGuard {
 public:
  explicit StackGuard(const StackSwap *stack) : size_(size_t(sysconf(_SC_PAGESIZE))) {
    auto lower = reinterpret_cast<uintptr_t>(stack->lower), upper = reinterpret_cast<uintptr_t>(stack->upper);
    uintptr_t page = (lower + size_ - 1) / size_ * size_;
    if (upper - lower >= 16 * size_) page_ = reinterpret_cast<void *>(page);
    if (page_ && mprotect(page_, size_, PROT_READ)) page_ = nullptr;
  }
  ~StackGuard() {
    if (page_) mprotect(page_, size_, PROT_READ | PROT_WRITE);
  }
  StackGuard(const StackGuard &) = delete;

 private:
  const size_t size_;
  void *page_ = nullptr;
};
}  // namespace

// How a new thread begins its work: it has its name by now, which the host's tools show too.
uintptr_t NewPPCStackSwap(StackSwap *stack, StackFunction function, StackArguments *arguments) {
  const char *name = FindTask(nullptr)->name;
  if (*name && getpid() != syscall(SYS_gettid)) prctl(PR_SET_NAME, name);
  const StackGuard guard(stack);
  StackCall call = {};
  call.function = function;
  call.words = arguments->words;
  void *top = reinterpret_cast<void *>(reinterpret_cast<uintptr_t>(stack->pointer) & ~uintptr_t{15});
#if defined __SANITIZE_ADDRESS__
  void *fake_stack;
  __sanitizer_start_switch_fiber(&fake_stack, stack->lower,
                                 static_cast<char *>(stack->upper) - static_cast<char *>(stack->lower));
#endif
  const unsigned known = VALGRIND_STACK_REGISTER(stack->lower, stack->upper);
  morphos_call_on_stack(&call, top, StackCall::Run);
  VALGRIND_STACK_DEREGISTER(known);
#if defined __SANITIZE_ADDRESS__
  __sanitizer_finish_switch_fiber(fake_stack, nullptr, nullptr);
#endif
  return call.result;
}
}  // namespace morphos
