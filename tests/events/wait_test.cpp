// Waiting for events, and waking those who wait. Run these under the thread sanitizer.
#include <control_exec.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <vyr3/vyr3.h>

#include <atomic>
#include <string>
#include <thread>
#include <utility>
#include <vector>

static bool Push(int code) {
  VYR_Event event = {};
  event.type = VYR_EVENT_USER;
  event.user.code = code;
  return VYR_PushEvent(&event);
}

class Waiting : public testing::Test {
 protected:
  Waiting() { EXPECT_TRUE(VYR_Init(VYR_INIT_EVENTS)) << VYR_GetError(); }
  ~Waiting() {
    VYR_Quit();
    VYR_ResetHints();
  }
  // How often the program went to sleep.
  static long CountSleeps() {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_nvcsw;
  }
};

// Each event comes only when the one before was received, so that the other thread mostly sleeps: a single wake-up that
// is lost would last for ever.
static void ReceiveOneByOne() {
  constexpr int kRounds = 20000;
  std::atomic<int> received = -1;
  VYR_Thread *thread = VYR_CreateThread(
      [](void *userdata) {
        auto &done = *static_cast<std::atomic<int> *>(userdata);
        for (int i = 0; i < kRounds; ++i) {
          while (done != i - 1) std::this_thread::yield();  // the receiver may need this processor
          // At another moment each time: before, while and after the receiver falls asleep.
          for (std::atomic<int> pause = i * 7 % 5000; pause > 0;) --pause;
          EXPECT_TRUE(Push(i));
        }
        return 0;
      },
      "pusher", &received);
  VYR_Event event;
  for (int i = 0; i < kRounds; ++i) {
    ASSERT_TRUE(VYR_WaitEvent(&event));
    ASSERT_EQ(event.user.code, i);
    received = i;
  }
  VYR_WaitThread(thread, nullptr);
}

TEST_F(Waiting, NoWakeUpIsLost) { ReceiveOneByOne(); }

// Here the video driver waits.
TEST_F(Waiting, NoWakeUpIsLostWithAWindow) {
  ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
  VYR_CreateWindow("", 100, 100, 0);
  VYR_PumpEvents();
  VYR_FlushEvents(0, VYR_EVENT_LAST);
  ReceiveOneByOne();
}

TEST_F(Waiting, EveryEventOfManyThreadsArrivesOnceAndInOrder) {
  constexpr int kThreads = 4, kEach = 5000;
  struct Pusher {
    int number;
    VYR_Thread *thread;
  } pushers[kThreads];
  for (int i = 0; i < kThreads; ++i) {
    pushers[i].number = i;
    pushers[i].thread = VYR_CreateThread(
        [](void *userdata) {
          int number = static_cast<Pusher *>(userdata)->number;
          for (int n = 0; n < kEach; ++n) EXPECT_TRUE(Push(number * kEach + n));
          return 0;
        },
        "pusher", pushers + i);
  }
  int next[kThreads] = {};
  VYR_Event event;
  for (int i = 0; i < kThreads * kEach; ++i) {
    ASSERT_TRUE(VYR_WaitEvent(&event));
    int thread = event.user.code / kEach;
    ASSERT_EQ(event.user.code % kEach, next[thread]++);
  }
  EXPECT_FALSE(VYR_PollEvent(&event));
  for (Pusher &pusher : pushers) VYR_WaitThread(pusher.thread, nullptr);
}

// Two threads wait, and share what comes.
TEST_F(Waiting, SeveralThreadsMayWait) {
  constexpr int kEvents = 2000;
  std::atomic<int> taken = 0;
  auto take = [](void *userdata) {
    VYR_Event event;
    while (VYR_WaitEvent(&event) && event.user.code >= 0) ++*static_cast<std::atomic<int> *>(userdata);
    return 0;
  };
  VYR_Thread *threads[] = {VYR_CreateThread(take, "taker", &taken), VYR_CreateThread(take, "taker", &taken)};
  for (int i = 0; i < kEvents; ++i) Push(i);
  for (VYR_Thread *thread : threads) Push(-1), (void)thread;
  for (VYR_Thread *thread : threads) VYR_WaitThread(thread, nullptr);
  EXPECT_EQ(taken, kEvents);
}

// Who waited when the events stopped once slept for ever.
TEST_F(Waiting, EndsWithTheEvents) {
  auto wait = [](void *) {
    VYR_Event event;
    return int(VYR_WaitEvent(&event));
  };
  VYR_Thread *threads[] = {VYR_CreateThread(wait, "waiter", nullptr), VYR_CreateThread(wait, "waiter", nullptr)};
  VYR_Delay(30);
  VYR_QuitSubSystem(VYR_INIT_EVENTS);
  for (VYR_Thread *thread : threads) {
    int came = 1;
    VYR_WaitThread(thread, &came);
    EXPECT_EQ(came, 0);
  }
}

TEST_F(Waiting, EndsInTimeAndSleepsMeanwhile) {
  long before = CountSleeps();
  uint64_t start = VYR_GetTicks();
  EXPECT_FALSE(VYR_WaitEventTimeout(nullptr, 300));
  uint64_t passed = VYR_GetTicks() - start;
  EXPECT_GE(passed, 299u);
  EXPECT_LT(passed, 10000u);
  EXPECT_LT(CountSleeps() - before, 30);
  Push(1);
  EXPECT_TRUE(VYR_WaitEventTimeout(nullptr, 300));  // it stays
  EXPECT_TRUE(VYR_WaitEventTimeout(nullptr, 0));
  VYR_Event event;
  EXPECT_TRUE(VYR_WaitEventTimeout(&event, 0));
  EXPECT_FALSE(VYR_WaitEventTimeout(nullptr, 0));
}

// A loop that polls has to come to an end, even if each event brings a new one.
TEST_F(Waiting, PollingEndsBehindWhatOnePumpBrought) {
  Push(0);
  VYR_Event event;
  int count = 0;
  while (VYR_PollEvent(&event)) {
    ASSERT_LT(++count, 100);
    Push(count);
  }
  EXPECT_EQ(count, 1);
  EXPECT_TRUE(VYR_PollEvent(&event));
}

TEST_F(Waiting, WithoutSentinelPollingGoesOn) {
  VYR_SetHint("VYR_POLL_SENTINEL", "0");
  VYR_Event event;
  EXPECT_FALSE(VYR_PollEvent(&event));
  EXPECT_FALSE(VYR_HasEvents(0, VYR_EVENT_LAST));
  for (int i = 0; i < 10; ++i) {
    Push(i);
    EXPECT_TRUE(VYR_PollEvent(&event));
  }
}

// What came since the last wait once had to wait for the next loop.
TEST_F(Waiting, PollsFindWhatCameAfterAWait) {
  static VYR_Event event;
  const std::pair<const char *, bool (*)()> waits[] = {
      {"wait", [] { return VYR_WaitEvent(&event); }},
      {"wait in time", [] { return VYR_WaitEventTimeout(&event, 60000); }},
      {"look, and take", [] { return VYR_WaitEvent(nullptr) && VYR_PollEvent(&event) && !VYR_PollEvent(&event); }},
  };
  for (const char *sentinel : {"0", "1"}) {
    VYR_SetHint("VYR_POLL_SENTINEL", sentinel);
    for (auto [name, wait] : waits) {
      SCOPED_TRACE(std::string(name) + ", sentinel " + sentinel);
      Push(0);
      ASSERT_TRUE(wait());
      EXPECT_FALSE(VYR_HasEvents(0, VYR_EVENT_LAST)) << "who now waits would do so for ever";
      for (int i = 0; i < 10; ++i) Push(i);
      int count = 0;
      while (VYR_PollEvent(&event)) ASSERT_EQ(event.user.code, count++);
      EXPECT_EQ(count, 10);
    }
  }
}

// A loop that waits while there are events once froze.
TEST_F(Waiting, NothingStaysBehindTheLastEventWithVideo) {
  ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
  Push(0);
  VYR_Event event;
  for (event.type = 0; event.type != VYR_EVENT_USER;) ASSERT_TRUE(VYR_PollEvent(&event));
  EXPECT_FALSE(VYR_HasEvents(0, VYR_EVENT_LAST));
}

// Some pads have news whenever they are asked.
TEST_F(Waiting, KeepsUpWithBusyPads) {
  static VYR_Joystick *pad;
  ASSERT_TRUE(VYR_Init(VYR_INIT_JOYSTICK)) << VYR_GetError();
  VYR_VirtualJoystickDesc description;
  VYR_INIT_INTERFACE(&description);
  description.naxes = 1;
  description.Update = [](void *) { VYR_SetJoystickVirtualAxis(pad, 0, int16_t(VYR_GetJoystickAxis(pad, 0) + 1)); };
  pad = VYR_OpenJoystick(VYR_AttachVirtualJoystick(&description));
  ASSERT_TRUE(pad) << VYR_GetError();
  VYR_Event event;
  for (const char *sentinel : {"0", "1"}) {
    VYR_SetHint("VYR_POLL_SENTINEL", sentinel);
    int polls = 0;
    while (polls < 1000 && VYR_PollEvent(&event)) ++polls;
    EXPECT_LT(polls, 1000) << "a loop of polls never ends";
    for (polls = 0; polls < 1000 && VYR_PollEvent(nullptr); ++polls)
      VYR_PeepEvents(&event, 1, VYR_GET_EVENTS, 0, VYR_EVENT_LAST);
    EXPECT_LT(polls, 1000) << "a loop of looks never ends";
    for (int i = 0; i < 1000; ++i) ASSERT_TRUE(VYR_WaitEvent(&event));
    EXPECT_LT(VYR_PeepEvents(nullptr, 0, VYR_PEEK_EVENTS, 0, VYR_EVENT_LAST), 100);
  }
}

TEST_F(Waiting, HearsOfTheUserWhileItsOwnEventsNeverEnd) {
  VYR_SetHint("VYR_POLL_SENTINEL", "0");
  VYR_Event event = {};
  Push(0);
  int count = 0;
  for (; event.type != VYR_EVENT_QUIT && count < 1000; ++count) {
    ASSERT_TRUE(VYR_PollEvent(&event));
    Push(count);
    if (!count) Signal(FindTask(nullptr), 0x1000);
  }
  EXPECT_LT(count, 1000);
}

// Who looks at the queue, and takes only some events, once heard of nothing more.
TEST_F(Waiting, HearsOfTheUserThoughAnEventStays) {
  Push(0);
  ASSERT_TRUE(VYR_PollEvent(nullptr));
  Signal(FindTask(nullptr), 0x1000);
  ASSERT_TRUE(VYR_PollEvent(nullptr));
  EXPECT_TRUE(VYR_HasEvent(VYR_EVENT_QUIT));
}

// Main-thread callbacks.

struct Call {
  std::atomic<int> runs = 0;
  int elsewhere = 0;

  static void Run(void *userdata) {
    auto *call = static_cast<Call *>(userdata);
    call->elsewhere += !VYR_IsMainThread();
    ++call->runs;
  }
};

TEST_F(Waiting, CallbacksRunOnTheMainThreadAndWakeIt) {
  Call call;
  VYR_Thread *thread = VYR_CreateThread(
      [](void *userdata) {
        for (int i = 0; i < 500; ++i) EXPECT_TRUE(VYR_RunOnMainThread(Call::Run, userdata, true));
        EXPECT_TRUE(VYR_RunOnMainThread(Call::Run, userdata, false));
        Push(0);
        return 0;
      },
      "worker", &call);
  // Callbacks once ran on any thread that pumped.
  std::atomic<bool> done = false;
  auto pump = [](void *done) {
    while (!*static_cast<std::atomic<bool> *>(done)) VYR_PumpEvents();
    return 0;
  };
  VYR_Thread *other = VYR_CreateThread(pump, "other", &done);
  VYR_Event event;
  ASSERT_TRUE(VYR_WaitEvent(&event));
  VYR_WaitThread(thread, nullptr);
  VYR_PumpEvents();
  done = true;
  VYR_WaitThread(other, nullptr);
  EXPECT_EQ(call.runs, 501);
  EXPECT_EQ(call.elsewhere, 0);
}

// The end once waited five seconds for the thread that waited for it, and then stopped that for good.
TEST_F(Waiting, CallbacksMayEndTheLibrary) {
  std::atomic<bool> told = false;
  auto ask = [](void *told) {
    bool ran = VYR_RunOnMainThread([](void *) { VYR_Quit(); }, nullptr, true);
    *static_cast<std::atomic<bool> *>(told) = !ran && !strcmp(VYR_GetError(), "Callback canceled");
    return 0;
  };
  VYR_DetachThread(VYR_CreateThread(ask, "asker", &told));
  while (VYR_WasInit(VYR_INIT_EVENTS)) VYR_WaitEventTimeout(nullptr, 10);
  EXPECT_TRUE(told);  // else the end gave up
}

// Behind the end of events they once ran on the thread that wanted them run, with renderers that were gone.
TEST_F(Waiting, CallbacksDontRunWhileTheLibraryEnds) {
  Call call;
  auto draw = [](void *call) {
    while (VYR_RunOnMainThread(Call::Run, call, true)) {
    }
    for (int i = 0; i < 5; ++i) EXPECT_FALSE(VYR_RunOnMainThread(Call::Run, call, i & 1));
    return 0;
  };
  VYR_DetachThread(VYR_CreateThread(draw, "draws", &call));
  while (call.runs < 5) VYR_WaitEventTimeout(nullptr, 1);
  VYR_Quit();
  EXPECT_EQ(call.elsewhere, 0);
}

// A callback that was queued just as the events ended once waited for ever.
TEST_F(Waiting, CallbacksEndWithTheEvents) {
  Call call;
  std::atomic<bool> started = false;
  struct Job {
    Call *call;
    std::atomic<bool> *started;
  } job = {&call, &started};
  VYR_Thread *thread = VYR_CreateThread(
      [](void *userdata) {
        auto [counted, running] = *static_cast<Job *>(userdata);
        *running = true;
        int cancelled = 0;
        while (VYR_RunOnMainThread(Call::Run, counted, true) && counted->runs < 1000) {
        }
        if (counted->runs < 1000) cancelled = !strcmp(VYR_GetError(), "Callback canceled");
        return cancelled;
      },
      "worker", &job);
  while (!started) VYR_Delay(1);
  VYR_Delay(20);
  VYR_QuitSubSystem(VYR_INIT_EVENTS);
  int cancelled = 0;
  VYR_WaitThread(thread, &cancelled);
  EXPECT_TRUE(cancelled || call.runs == 1000);
}

TEST_F(Waiting, CtrlCAsksTheProgramToQuit) {
  VYR_Event event;
  Signal(FindTask(nullptr), 0x1000);
  ASSERT_TRUE(VYR_WaitEventTimeout(&event, 1000));
  EXPECT_EQ(event.type, VYR_EVENT_QUIT);
  EXPECT_FALSE(VYR_PollEvent(&event));

  VYR_Thread *thread = VYR_CreateThread(
      [](void *task) {
        VYR_Delay(30);
        Signal(static_cast<Task *>(task), 0x1000);
        return 0;
      },
      "ctrl-c", FindTask(nullptr));
  ASSERT_TRUE(VYR_WaitEvent(&event));
  EXPECT_EQ(event.type, VYR_EVENT_QUIT);
  VYR_WaitThread(thread, nullptr);

  VYR_Quit();
  VYR_SetHint("VYR_NO_SIGNAL_HANDLERS", "1");
  VYR_Init(VYR_INIT_EVENTS);
  Signal(FindTask(nullptr), 0x1000);
  EXPECT_FALSE(VYR_WaitEventTimeout(&event, 20));
  SetSignal(0, 0x1000);
}
