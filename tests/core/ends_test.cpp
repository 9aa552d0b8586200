// Who waits for whom, and what outlives what, among the parts of the core.
#include <gtest/gtest.h>
#include <unistd.h>
#include <vyr3/vyr3.h>

#include <atomic>
#include <functional>
#include <string>
#include <thread>

// Two threads that wait for each other end the program.
struct Ends : testing::Test {
  void SetUp() override {
    // If a test hangs, the alarm's signal ends the program after 100 seconds; TearDown cancels it.
    alarm(100);
    ASSERT_TRUE(VYR_Init(VYR_INIT_EVENTS));
    set = VYR_CreateProperties();
  }
  void TearDown() override {
    VYR_SetLogOutputFunction(VYR_GetDefaultLogOutputFunction(), nullptr);
    VYR_Quit();
    alarm(0);
  }
  // Static, so that callbacks without captures, which become plain function pointers, can reach
  // it.
  static inline VYR_PropertiesID set;
};

static void Push() {
  VYR_Event event = {};
  event.type = VYR_EVENT_USER;
  VYR_PushEvent(&event);
}

// A callback of each kind pushes an event. On another thread, a watcher of events does meanwhile what such a callback
// once kept others from.
TEST_F(Ends, CallbacksKeepNobodyOut) {
  static std::atomic<bool> called, watching;
  // It gives up after 2000 naps of 1 ms, so a thread that never comes leads to a failed check
  // instead of an endless wait.
  static auto await = [](const std::atomic<bool> &other) {
    for (int i = 0; i < 2000 && !other; ++i) VYR_Delay(1);
  };
  // Only the first call does something. Later ones, such as that from the watcher's own
  // VYR_Log("two"), return at once and cannot wait in a circle.
  static constexpr auto push = [] {
    if (called.exchange(true)) return;
    await(watching);
    Push();
  };
  // call makes the library run the callback, and use enters the same part from the watcher. The
  // rows build on each other: "cleanup" leaves the number "x", without which "listing" would have
  // nothing to list.
  const struct {
    const char *name;
    void (*call)(), (*use)();
  } cases[] = {
      {"log",
       [] {
         VYR_SetLogOutputFunction([](void *, int, VYR_LogPriority, const char *) { push(); }, nullptr);
         VYR_Log("one");
       },
       [] { VYR_Log("two"); }},
      {"hint",
       [] {
         auto changed = [](void *, const char *, const char *, const char *value) {
           // Without a value there is nothing to test yet: a hint's callback also runs when it is
           // added.
           if (value) push();
         };
         VYR_AddHintCallback("ENDS", changed, nullptr);
         VYR_SetHint("ENDS", "1");
       },
       [] { VYR_SetHint("ENDS", "2"), VYR_SetHint("OTHER", "1"); }},
      {"cleanup",
       [] {
         VYR_SetPointerPropertyWithCleanup(
             set, "x", &called, [](void *, void *) { push(); }, nullptr);
         // Replacing the pointer by a number is what runs its cleanup.
         VYR_SetNumberProperty(set, "x", 1);
       },
       [] { VYR_GetNumberProperty(set, "x", 0); }},
      {"listing",
       [] {
         VYR_EnumerateProperties(
             set, [](void *, VYR_PropertiesID, const char *) { push(); }, nullptr);
       },
       [] { VYR_SetNumberProperty(set, "x", 2); }},
  };
  for (auto &known : cases) {
    SCOPED_TRACE(known.name);
    called = watching = false;
    // The first event comes from the other thread, as the callback pushes its own only once
    // watching is set. The watcher then holds up the events until the callback has begun, and uses
    // the part that called it.
    auto watch = [](void *use, VYR_Event *) {
      if (watching.exchange(true)) return true;
      await(called);
      VYR_Delay(20);  // the other thread now wants to push its event
      return reinterpret_cast<void (*)()>(use)(), true;
    };
    VYR_AddEventWatch(watch, reinterpret_cast<void *>(known.use));
    // The library did not start this thread, so the thread frees its own local data of the
    // library.
    std::thread other([] { Push(), VYR_CleanupTLS(); });
    known.call();
    other.join();
    EXPECT_TRUE(called && watching);
    VYR_RemoveEventWatch(watch, reinterpret_cast<void *>(known.use));
  }
}

// The start of a subsystem and a callback of a hint that starts one once waited for each other.
TEST_F(Ends, HintsMayStartWhatStarts) {
  // Each successful start is paired with an end, so the count of the subsystem's users stays
  // balanced.
  auto start = [](void *rounds, const char *, const char *, const char *) {
    if (VYR_InitSubSystem(VYR_INIT_JOYSTICK)) VYR_QuitSubSystem(VYR_INIT_JOYSTICK);
    ++*static_cast<std::atomic<int> *>(rounds);
  };
  std::atomic<int> rounds = 0;
  VYR_AddHintCallback("ENDS", start, &rounds);
  std::atomic<bool> done = false;
  std::thread other([&] {
    // The value alternates, so that each call is a change and runs the callback.
    for (int i = 0; !done; ++i) VYR_SetHint("ENDS", i & 1 ? "1" : "2");
    VYR_CleanupTLS();
  });
  // It goes on until both sides have had at least 100 rounds, so that starts and callbacks really
  // meet.
  for (int i = 0; i < 100 || rounds < 100; ++i) {
    EXPECT_TRUE(VYR_InitSubSystem(VYR_INIT_JOYSTICK));
    VYR_QuitSubSystem(VYR_INIT_JOYSTICK);
  }
  // The other thread has to stop before the callback is removed, and both before rounds, a local
  // variable, goes.
  done = true;
  other.join();
  VYR_RemoveHintCallback("ENDS", start, &rounds);
}

// Who removes a callback may free what it uses.
TEST_F(Ends, RemovedCallbacksNoLongerRun) {
  static std::atomic<int> inside;
  static std::atomic<bool> entered, removing;
  // It stays inside until the removal is about to start and for 20 ms more. A removal that did not
  // wait would return while inside is still 1.
  static auto linger = [] {
    ++inside;
    entered = true;
    while (!removing) VYR_Delay(1);
    VYR_Delay(20);
    --inside;
  };
  auto changed = [](void *, const char *, const char *, const char *) { linger(); };
  auto write = [](void *, int, VYR_LogPriority, const char *) { linger(); };
  const struct {
    std::function<void()> add, call, remove;
  } cases[] = {{[&] { VYR_AddHintCallback("ENDS", changed, nullptr); }, [] { VYR_SetHint("ENDS", "1"); },
                [&] { VYR_RemoveHintCallback("ENDS", changed, nullptr); }},
               {[&] { VYR_SetLogOutputFunction(write, nullptr); }, [] { VYR_Log("x"); },
                [] { VYR_SetLogOutputFunction(nullptr, nullptr); }}};
  for (auto &known : cases) {
    removing = true;  // that of a hint is called at once
    known.add();
    entered = removing = false;
    std::thread other([&] { known.call(), VYR_CleanupTLS(); });
    while (!entered) VYR_Delay(1);
    // Set before the removal, not after: the callback waits for this flag and the removal for the
    // callback.
    removing = true;
    known.remove();
    EXPECT_EQ(inside, 0);
    other.join();
  }
}

// Each callback ends what called it, or the library, and then goes back into it.
TEST_F(Ends, CallbacksMayEndWhatCallsThem) {
  static std::function<void()> end;
  // end is emptied before it is called, so callbacks that it sets off find nothing to do and do
  // not recurse. The local copy keeps the function alive while it runs.
  static auto once = [] {
    if (auto now = std::exchange(end, nullptr)) now();
  };
  const auto clean = [](void *, void *) { once(); };
  const auto changed = [](void *, const char *, const char *, const char *) { once(); };
  const auto write = [](void *, int, VYR_LogPriority, const char *) { once(); };
  const auto list = [](void *, VYR_PropertiesID, const char *) { once(); };
  // The false drops the event.
  const auto filter = [](void *, VYR_Event *) { return once(), false; };
  const std::function<void()> quit = VYR_Quit, destroy = [] { VYR_DestroyProperties(set); };
  // call makes the library run one of the callbacks above, and that runs end. What the interrupted
  // call then finds is gone, so replacing and copying into the destroyed set return false.
  const struct {
    const char *name;
    std::function<void()> call, end;
  } cases[] = {
      {"clear", [] { VYR_ClearProperty(set, "x"); }, destroy},
      {"replace", [] { EXPECT_FALSE(VYR_SetNumberProperty(set, "x", 1)); }, destroy},
      {"destroy", [] { VYR_DestroyProperties(set); }, destroy},
      {"list", [=] { VYR_EnumerateProperties(set, list, nullptr); }, destroy},
      {"copy",
       [] {
         VYR_PropertiesID other = VYR_CreateProperties();
         VYR_SetNumberProperty(other, "x", 1);
         EXPECT_FALSE(VYR_CopyProperties(other, set));
       },
       destroy},
      {"clear, quit", [] { VYR_ClearProperty(set, "x"); }, quit},
      {"list, quit", [=] { VYR_EnumerateProperties(set, list, nullptr); }, quit},
      {"hint", [] { VYR_SetHint("ENDS", "1"); }, [=] { VYR_RemoveHintCallback("ENDS", changed, nullptr); }},
      {"hint, quit", [] { VYR_SetHint("ENDS", "1"); }, quit},
      {"hints, quit", [] { VYR_SetHint("ENDS", "1"), VYR_ResetHints(); }, quit},
      {"log", [] { VYR_Log("x"); }, [] { VYR_SetLogOutputFunction(nullptr, nullptr); }},
      {"log, quit", [] { VYR_Log("x"); }, quit},
      {"watcher", [] { Push(); }, [=] { VYR_RemoveEventWatch(filter, nullptr); }},
      {"watcher, quit", [] { Push(); }, quit},
      {"filter, quit", [=] { Push(), VYR_FilterEvents(filter, nullptr); }, quit},
      {"thread's own, quit",
       [] {
         // Leaving the thread's data runs the destructor given here, which ends the library from
         // within.
         static VYR_TLSID id;
         VYR_SetTLS(&id, &set, [](void *) { once(); });
         VYR_CleanupTLS();
       },
       quit},
  };
  for (auto &known : cases) {
    SCOPED_TRACE(known.name);
    // The row before has ended the library, so each one sets up everything anew.
    ASSERT_TRUE(VYR_Init(VYR_INIT_EVENTS));
    set = VYR_CreateProperties();
    VYR_SetPointerPropertyWithCleanup(set, "x", &set, clean, nullptr);
    VYR_SetNumberProperty(set, "y", 1);
    VYR_AddHintCallback("ENDS", changed, nullptr);
    VYR_SetLogOutputFunction(write, nullptr);
    // Only for these rows: in "filter, quit" the watcher would use up end at Push(), before
    // VYR_FilterEvents runs.
    if (strstr(known.name, "watcher")) VYR_AddEventWatch(filter, nullptr);
    // Filled last, because adding the hint's callback already calls it, and that call must find
    // end empty.
    end = known.end;
    known.call();
    EXPECT_FALSE(end) << "not called";
    VYR_SetLogOutputFunction(VYR_GetDefaultLogOutputFunction(), nullptr);
    VYR_Quit();
  }
}

// The library has ended, and the program still has something of it: it may use it, and give it back.
TEST_F(Ends, HandlesOutliveTheLibrary) {
  static VYR_TimerID timer;
  static VYR_AsyncIOQueue *queue;
  static VYR_AsyncIO *file;
  static VYR_Thread *thread;
  // make runs before the library ends and use after it. The handles are static, so that both can
  // reach them without captures.
  const struct {
    const char *name;
    void (*make)(), (*use)();
  } cases[] = {
      {"timer",
       [] {
         timer = VYR_AddTimer(
             100000, [](void *, VYR_TimerID, uint32_t) -> uint32_t { return 0; }, nullptr);
       },
       [] { EXPECT_FALSE(VYR_RemoveTimer(timer)); }},
      {"file",
       [] {
         queue = VYR_CreateAsyncIOQueue();
         // The path is relative, so the tests have to run in the folder that holds core.
         file = VYR_AsyncIOFromFile("core/ends_test.cpp", "r");
       },
       [] {
         static char text[10];
         VYR_AsyncIOOutcome outcome;
         EXPECT_TRUE(VYR_ReadAsyncIO(file, text, 0, sizeof text, queue, nullptr));
         // With -1 it waits without a limit until the read is done.
         EXPECT_TRUE(VYR_WaitAsyncIOResult(queue, &outcome, -1));
         EXPECT_TRUE(VYR_CloseAsyncIO(file, false, queue, nullptr));
         VYR_DestroyAsyncIOQueue(queue);
       }},
      {"thread", [] { thread = VYR_CreateThread([](void *) { return 7; }, "ends", nullptr); },
       [] { VYR_WaitThread(thread, nullptr); }},
      {"properties", [] {},
       [] {
         // The set went with the library, so writing fails, while unlocking and destroying its old
         // number must do no harm.
         EXPECT_FALSE(VYR_SetNumberProperty(set, "x", 1));
         VYR_UnlockProperties(set);
         VYR_DestroyProperties(set);
       }},
      {"callbacks", [] {},
       [] {
         // These functions were never added, so the removals find nothing.
         VYR_RemoveHintCallback(
             "ENDS", [](void *, const char *, const char *, const char *) {}, nullptr);
         VYR_RemoveEventWatch([](void *, VYR_Event *) { return true; }, nullptr);
       }},
  };
  for (auto &known : cases) {
    SCOPED_TRACE(known.name);
    set = VYR_CreateProperties();
    known.make();
    VYR_Quit();
    known.use();
    VYR_Quit();
  }
}
