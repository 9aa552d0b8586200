// Threads and their storage, as applications use them.
#include <gtest/gtest.h>
#include <malloc.h>
#include <vyr3/vyr3.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

// Checks threads, values kept per thread and starting a module once, through the public calls
// only. The thread bodies are lambdas without captures, which get at shared data through the
// userdata pointer or through statics, and the tests wait for them before they compare results.
// Static counters and lists are reset first, as they keep their contents when a test is repeated
// in one process.
static int Answer(void *) { return 42; }

TEST(Thread, GivesItsResultAndItsName) {
  VYR_Thread *thread = VYR_CreateThread(Answer, "adviser", nullptr);
  ASSERT_TRUE(thread) << VYR_GetError();
  EXPECT_STREQ(VYR_GetThreadName(thread), "adviser");
  int status = 0;
  VYR_WaitThread(thread, &status);
  EXPECT_EQ(status, 42);
  EXPECT_EQ(VYR_GetThreadState(thread), VYR_THREAD_UNKNOWN);
  VYR_WaitThread(thread, &status);  // gone: no second result
  EXPECT_EQ(status, -1);
}

TEST(Thread, RefusesWhatItCannotStart) {
  EXPECT_FALSE(VYR_CreateThread(nullptr, "nothing", nullptr));
  EXPECT_STREQ(VYR_GetError(), "Thread entry function is NULL");
  EXPECT_FALSE(VYR_CreateThreadRuntime(
      Answer, "foreign", nullptr, [] {}, nullptr));
  EXPECT_STREQ(VYR_GetError(), "_beginthreadex/_endthreadex not supported on this platform");
}

// Takes at least 4096 bytes of stack in each of its depth + 1 calls: about 16 MB for 4000, about
// 12 KB for 2. The volatile array is read again after the inner call, so no frame can be dropped
// and the recursion can't become a loop. The product with 0 adds nothing, so the result is 7 at
// any depth.
static int Dive(int depth) {
  volatile char room[4096];
  room[depth % sizeof room] = char(depth);
  return depth ? Dive(depth - 1) + room[depth % sizeof room] * 0 : 7;
}

TEST(Thread, HasTheStackThatItsPropertiesAskFor) {
  VYR_PropertiesID properties = VYR_CreateProperties();
  auto dive = [](void *depth) { return Dive(*static_cast<int *>(depth)); };
  int depth, status;
  // The plus turns the lambda into a plain function pointer; the cast can't take the lambda
  // itself.
  VYR_SetPointerProperty(properties, VYR_PROP_THREAD_CREATE_ENTRY_FUNCTION, reinterpret_cast<void *>(+dive));
  // The thread gets the address, not the number, so depth may change only while no thread runs.
  // Each round waits for its thread before the next one sets it.
  VYR_SetPointerProperty(properties, VYR_PROP_THREAD_CREATE_USERDATA, &depth);
  // The second is more than 32 bits can have, and once gave none at all.
  const struct {
    // 64 << 20 is 67,108,864 bytes, about four times what a depth of 4000 takes.
    int64_t stack;
    int depth;
  } cases[] = {{64 << 20, 4000}, {sizeof(void *) == 4 ? -1 : 0, 2}};
  for (auto &known : cases) {
    depth = known.depth;
    status = 0;
    VYR_SetNumberProperty(properties, VYR_PROP_THREAD_CREATE_STACKSIZE, known.stack);
    VYR_Thread *thread = VYR_CreateThreadWithProperties(properties);
    ASSERT_TRUE(thread) << VYR_GetError();
    EXPECT_FALSE(VYR_GetThreadName(thread));
    VYR_WaitThread(thread, &status);
    EXPECT_EQ(status, 7);
  }
  VYR_DestroyProperties(properties);
}

TEST(Thread, EndsByItselfWhenDetached) {
  struct Gate {
    // Both start at 0, so each thread stops at open until the test signals, once for each of the
    // two.
    VYR_Semaphore *open = VYR_CreateSemaphore(0), *passed = VYR_CreateSemaphore(0);
  } gate;
  auto pass = [](void *userdata) {
    auto *gate = static_cast<Gate *>(userdata);
    VYR_WaitSemaphore(gate->open);
    VYR_SignalSemaphore(gate->passed);
    return 0;
  };
  VYR_Thread *running = VYR_CreateThread(pass, "running", &gate), *ended = VYR_CreateThread(pass, "ended", &gate);
  // Certain at this point: no thread gets past open before the signals below.
  EXPECT_EQ(VYR_GetThreadState(running), VYR_THREAD_ALIVE);
  VYR_DetachThread(running);
  VYR_SignalSemaphore(gate.open);
  VYR_SignalSemaphore(gate.open);
  while (VYR_GetThreadState(ended) != VYR_THREAD_COMPLETE) VYR_Delay(1);
  // This thread has completed but nobody waited for it, so detaching is what lets go of it, and
  // its state is unknown afterwards.
  VYR_DetachThread(ended);
  EXPECT_EQ(VYR_GetThreadState(ended), VYR_THREAD_UNKNOWN);
  // A detached thread can't be waited for. The two signals of passed tell that both have come
  // through, and gate, a local variable, must last until then.
  VYR_WaitSemaphore(gate.passed);
  VYR_WaitSemaphore(gate.passed);
  VYR_DestroySemaphore(gate.open);
  VYR_DestroySemaphore(gate.passed);
}

// Detaching races with the thread's end: exactly one of both frees it.
TEST(Thread, MayEndWhileItIsDetached) {
  // Answer returns at once, so its end falls close to the detaching, and 2000 rounds give both
  // orders a chance. Nothing is compared; the test fails by crashing.
  for (int i = 0; i < 2000; ++i) VYR_DetachThread(VYR_CreateThread(Answer, "short", nullptr));
}

TEST(ThreadStorage, DestroysItsValuesInOrderWhenTheThreadEnds) {
  static VYR_TLSID ids[7];
  static std::vector<std::string> destroyed;
  destroyed.clear();
  auto body = [](void *) {
    auto note = [](void *value) { destroyed.push_back(static_cast<const char *>(value)); };
    EXPECT_FALSE(VYR_GetTLS(&ids[0]));
    EXPECT_TRUE(VYR_SetTLS(&ids[0], "first", note));
    // Without a destructor this value leaves no trace in destroyed.
    EXPECT_TRUE(VYR_SetTLS(&ids[1], "plain", nullptr));
    EXPECT_TRUE(VYR_SetTLS(&ids[2], "third", note));
    for (int i = 3; i < 7; ++i) EXPECT_TRUE(VYR_SetTLS(&ids[i], "late", note));
    // Replacing a value doesn't call its destructor: "third" is missing from the expected list.
    EXPECT_TRUE(VYR_SetTLS(&ids[2], "changed", note));
    EXPECT_STREQ(static_cast<char *>(VYR_GetTLS(&ids[0])), "first");
    return 0;
  };
  VYR_WaitThread(VYR_CreateThread(body, "owner", nullptr), nullptr);
  // "changed" was set last but stands second, so the order is that of the ids and not that of the
  // calls.
  EXPECT_EQ(destroyed, (std::vector<std::string>{"first", "changed", "late", "late", "late", "late"}));
  EXPECT_FALSE(VYR_GetTLS(&ids[0]));  // another thread's
  EXPECT_FALSE(VYR_GetTLS(nullptr));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'id' is invalid");
}

// A destructor that reports an error once found the thread's error record freed already.
TEST(ThreadStorage, DestructorsMayUseTheLibrary) {
  static VYR_TLSID id;
  static std::atomic<int> runs;
  runs = 0;
  auto body = [](void *) {
    VYR_SetError("before");
    VYR_SetTLS(&id, &id, [](void *) {
      VYR_SetError("%s, and a message that is long enough to make its buffer grow", VYR_GetError());
      // On the first run runs is 0, so the destructor stores a new value while the thread is
      // ending. That one needs another pass over the values, whose destructor raises runs from 1
      // to 2.
      if (!runs++) VYR_SetTLS(&id, &id, [](void *) { ++runs; });
    });
    return 0;
  };
  VYR_WaitThread(VYR_CreateThread(body, "owner", nullptr), nullptr);
  EXPECT_EQ(runs, 2);
}

// Each ended std::thread that had read a hint or failed once left what it stored behind.
TEST(ThreadStorage, LeavesNothingOfForeignThreads) {
  // The long message makes a loss visible: 100 threads that each left 100,000 bytes behind would
  // add 10 MB, ten times what the check allows.
  auto use = [] { std::thread([] { VYR_GetHint("X"), VYR_SetError("%s", std::string(100000, 'x').c_str()); }).join(); };
  VYR_SetHint("X", "value");
  // What is allocated once and then kept should be there before the first measurement.
  use();
  // hblkhd adds the blocks that malloc maps singly, which uordblks leaves out.
  size_t before = mallinfo2().uordblks + mallinfo2().hblkhd;
  for (int i = 0; i < 100; ++i) use();
  EXPECT_LT(mallinfo2().uordblks + mallinfo2().hblkhd, before + 1'000'000);
}

TEST(ThreadStorage, NumbersAnIdOnce) {
  for (int round = 0; round < 200; ++round) {
    static VYR_TLSID id;
    // Takes the number away again, so that each round has a first use to race for.
    id.value = 0;
    static std::atomic<int> ready;
    ready = 0;
    auto body = [](void *value) {
      // Each thread waits here until both have arrived, so that they set their values at nearly
      // the same time.
      ++ready;
      while (ready < 2) std::this_thread::yield();
      VYR_SetTLS(&id, value, nullptr);
      // Gives the id's number if the thread finds its own value, else 0. Equal results above 0
      // mean one number for both threads, with a separate value in each.
      return VYR_GetTLS(&id) == value ? VYR_GetAtomicInt(&id) : 0;
    };
    int a = 0, b = 0;
    VYR_Thread *first = VYR_CreateThread(body, "a", &a), *second = VYR_CreateThread(body, "b", &b);
    VYR_WaitThread(first, &a);
    VYR_WaitThread(second, &b);
    ASSERT_GT(a, 0);
    ASSERT_EQ(a, b);
  }
}

TEST(InitState, StartsAModuleOnce) {
  static VYR_InitState state;
  static std::atomic<int> starts, users;
  starts = users = 0;
  auto use = [](void *) {
    if (VYR_ShouldInit(&state)) {
      // Keeps the module half started for a while, so that the other threads meet it in that
      // state.
      VYR_Delay(5);
      ++starts;
      // Must come after the counting, since it lets the waiting threads go on to their check of
      // starts.
      VYR_SetInitialized(&state, true);
    }
    EXPECT_EQ(starts, 1);  // whoever comes later waits until the module runs
    ++users;
    return 0;
  };
  std::vector<VYR_Thread *> threads;
  for (int i = 0; i < 4; ++i) threads.push_back(VYR_CreateThread(use, "user", nullptr));
  for (VYR_Thread *thread : threads) VYR_WaitThread(thread, nullptr);
  EXPECT_EQ(users, 4);
  // Quitting has the same two steps: a true answer, then the report that it is done. After that
  // there is nothing left to quit.
  EXPECT_TRUE(VYR_ShouldQuit(&state));
  VYR_SetInitialized(&state, false);
  EXPECT_FALSE(VYR_ShouldQuit(&state));
}
