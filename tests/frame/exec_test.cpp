// exec: signals, messages, semaphores, tasks, stacks.
#include <gtest/gtest.h>
#include <proto/exec.h>
#include <sched.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <chrono>
#include <cstring>
#include <list>
#include <string>
#include <thread>
#include <vector>

#include "tests/sleeping_thread.h"

using namespace std::chrono_literals;

TEST(Signals, LatchAndAreTakenByTheirMask) {
  int a = AllocSignal(-1), b = AllocSignal(-1);
  ASSERT_GE(a, 0);
  ASSERT_GE(b, 0);
  ASSERT_NE(a, b);
  Task *self = FindTask(nullptr);
  std::thread([=] { Signal(self, 1u << a | 1u << b); }).join();
  EXPECT_EQ(Wait(1u << a), 1u << a);
  EXPECT_EQ(SetSignal(0, 0) & (1u << a | 1u << b), 1u << b);
  EXPECT_EQ(Wait(1u << b), 1u << b);

  std::thread late([=] { std::this_thread::sleep_for(5ms), Signal(self, 1u << b); });
  EXPECT_EQ(Wait(1u << a | 1u << b), 1u << b);
  late.join();
  FreeSignal(a);
  FreeSignal(b);
}

TEST(Messages, ComeInOrderAndGoBackToTheirSender) {
  MsgPort *replies = CreateMsgPort();
  Message messages[3];
  std::atomic<MsgPort *> address = nullptr;
  std::thread receiver([&] {
    MsgPort port;  // on the stack, gone as soon as the last message is answered
    port.signal = AllocSignal(-1);
    port.task = FindTask(nullptr);
    address = &port;
    for (Message &expected : messages) {
      EXPECT_EQ(WaitPort(&port), &expected);
      EXPECT_EQ(WaitPort(&port), &expected);  // it stays until it is taken
      EXPECT_EQ(GetMsg(&port), &expected);
      EXPECT_EQ(expected.type, NT_MESSAGE);
      ReplyMsg(&expected);
    }
  });
  while (!address) std::this_thread::yield();
  for (Message &message : messages) {
    message.reply_port = replies;
    PutMsg(address, &message);
  }
  for (Message &message : messages) {
    EXPECT_EQ(WaitPort(replies), &message);
    EXPECT_EQ(GetMsg(replies)->type, NT_REPLYMSG);
  }
  EXPECT_EQ(GetMsg(replies), nullptr);
  receiver.join();
  DeleteMsgPort(replies);
}

// Once the terminal's CTRL-C, the end of the session, or that of the terminal ended a program in the middle of its
// work, though it would have answered.
TEST(Signals, ControlCReachesWhoLooksForIt) {
  constexpr uint32_t kControlC = 0x1000;
  auto *former = signal(SIGINT, SIG_DFL), *former_end = signal(SIGTERM, SIG_DFL),
       *former_hangup = signal(SIGHUP, SIG_DFL);
  std::thread([&] {
    SetSignal(0, kControlC);
    for (int number : {SIGINT, SIGTERM, SIGINT}) {
      raise(number);
      EXPECT_EQ(Wait(kControlC), kControlC);
    }
    raise(SIGHUP), raise(SIGHUP);  // the shell tells its programs, and so does the kernel
    EXPECT_EQ(Wait(kControlC), kControlC);
#if !defined __SANITIZE_THREAD__  // it handles signals in its own way
    EXPECT_EXIT(raise(SIGINT) || raise(SIGINT), testing::KilledBySignal(SIGINT), "");  // nobody looked in between
#endif
  }).join();
  signal(SIGINT, former);
  signal(SIGTERM, former_end);
  signal(SIGHUP, former_hangup);
}

TEST(Semaphores, AreRecursiveAndKeepOthersOut) {
  SignalSemaphore semaphore;
  InitSemaphore(&semaphore);
  ObtainSemaphore(&semaphore);
  EXPECT_TRUE(AttemptSemaphore(&semaphore));
  auto others_get_it = [&] {
    bool got = false;
    std::thread([&] {
      if ((got = AttemptSemaphore(&semaphore))) ReleaseSemaphore(&semaphore);
    }).join();
    return got;
  };
  ReleaseSemaphore(&semaphore);
  EXPECT_FALSE(others_get_it());
  ReleaseSemaphore(&semaphore);
  EXPECT_TRUE(others_get_it());
}

TEST(Semaphores, ServeInTheOrderOfArrival) {
  SignalSemaphore semaphore;
  std::string order;
  std::list<SleepingThread> threads;
  ObtainSemaphore(&semaphore);
  for (char name : {'a', 'b', 'c', 'd'}) {
    threads.emplace_back([&, name] {
      ObtainSemaphore(&semaphore);
      order += name;
      ReleaseSemaphore(&semaphore);
    });
  }
  ReleaseSemaphore(&semaphore);
  threads.clear();
  EXPECT_EQ(order, "abcd");
}

// A task that releases and obtains again at once keeps the others out for a moment only.
TEST(Semaphores, LetNobodyStarve) {
  SignalSemaphore semaphore;
  std::atomic<bool> end = false;
  long greedy = 0;
  std::thread hog([&] {
    while (!end) {
      ObtainSemaphore(&semaphore);
      for (int i = 0; i < 1000; ++i) ++greedy;
      ReleaseSemaphore(&semaphore);
    }
  });
  for (int i = 0; i < 300; ++i) {
    ObtainSemaphore(&semaphore);
    ++greedy;
    ReleaseSemaphore(&semaphore);
  }
  end = true;
  hog.join();
}

TEST(Tasks, NeverGetTheRecordOfADeadOne) {
  Task *first = nullptr, *second = nullptr;
  std::thread([&] { first = FindTask(nullptr); }).join();
  std::thread([&] { second = FindTask(nullptr); }).join();
  EXPECT_NE(first, second);
}

// Priorities were once only remembered. What any user may do shows that the host gets them.
TEST(Tasks, TellTheHostTheirPriority) {
  std::thread([] {
    Task *self = FindTask(nullptr);
    EXPECT_EQ(SetTaskPri(self, -1), 0);
    EXPECT_EQ(sched_getscheduler(0), SCHED_BATCH);
    for (int priority : {5, 25, 0}) SetTaskPri(self, priority);
    EXPECT_EQ(sched_getscheduler(0) & ~SCHED_RESET_ON_FORK, SCHED_OTHER);
    EXPECT_EQ(getpriority(PRIO_PROCESS, 0), getpriority(PRIO_PROCESS, getpid()));
  }).join();
}

__attribute__((noinline)) static int Recurse(int depth) {
  volatile char used[1024];
  used[0] = char(depth);
  return depth ? Recurse(depth - 1) + used[0] : 0;
}

// A stack that overflowed once went on in the memory below it.
TEST(TasksDeathTest, EndWhereTheirStackEnds) {
  constexpr size_t kSize = 256 * 1024;
  char *block = static_cast<char *>(AllocVecAligned(4 * kSize, MEMF_ANY, 16)), *upper = block + 4 * kSize;
  StackSwap stack = {upper - kSize, upper, upper};
  StackArguments arguments = {{1000}};
  auto body = [](uintptr_t depth, uintptr_t, uintptr_t, uintptr_t, uintptr_t, uintptr_t, uintptr_t, uintptr_t) {
    return uintptr_t(Recurse(int(depth)));
  };
  EXPECT_DEATH(NewPPCStackSwap(&stack, body, &arguments), "");
  arguments = {{100}};
  NewPPCStackSwap(&stack, body, &arguments);
  memset(block, 1, 4 * kSize);
  FreeVec(block);
}

TEST(Tasks, RunOnAStackOfTheirOwn) {
  constexpr size_t kSize = 256 * 1024;
  char *block = static_cast<char *>(AllocVecAligned(kSize, MEMF_ANY, 16));
  StackSwap stack = {block, block + kSize, block + kSize};
  StackArguments arguments = {{reinterpret_cast<uintptr_t>(&stack), 2, 3, 4, 5, 6, 7, 8}};
  auto body = [](uintptr_t swap, uintptr_t b, uintptr_t, uintptr_t, uintptr_t, uintptr_t, uintptr_t, uintptr_t h) {
    volatile char here = 0;
    auto *s = reinterpret_cast<StackSwap *>(swap);
    auto *address = const_cast<char *>(&here);
    bool inside = address >= s->lower && address < s->upper;
#if defined __SANITIZE_ADDRESS__
    inside = true;  // it moves such variables away
#endif
    EXPECT_NE(std::to_string(b * 1.5), "");  // needs an aligned stack
    return inside ? b * 10 + h : 0;
  };
  EXPECT_EQ(NewPPCStackSwap(&stack, body, &arguments), 28u);
  FreeVec(block);
}
