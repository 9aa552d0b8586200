// Start, end, and what the library says of itself.
#include <gtest/gtest.h>
#include <proto/exec.h>
#include <unistd.h>
#include <vyr3/vyr3.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <thread>

extern "C" Library *VYR_Base();

TEST(Init, AFailureStartsNothingAndKeepsItsMessage) {
  EXPECT_FALSE(VYR_Init(VYR_INIT_CAMERA));
  EXPECT_STREQ(VYR_GetError(), "VYR not built with camera support");
  EXPECT_EQ(VYR_WasInit(0), 0u);
  VYR_SetError("old");
  EXPECT_TRUE(VYR_Init(0));
  EXPECT_STREQ(VYR_GetError(), "");
  VYR_Quit();
}

// The message of a failed start was once cut at 1,023 bytes.
TEST(Init, KeepsLongMessagesWhole) {
  std::string drivers(3000, 'x');
  VYR_SetHint("VYR_VIDEO_DRIVER", drivers.c_str());
  EXPECT_FALSE(VYR_Init(VYR_INIT_VIDEO));
  EXPECT_EQ(VYR_GetError(), drivers + " not available");
  VYR_Quit();
}

// Two threads that started and stopped a subsystem at once lost a start.
TEST(Init, CountsStartsOfAllThreads) {
  ASSERT_TRUE(VYR_Init(VYR_INIT_EVENTS));
  auto use = [](void *) {
    for (int i = 0; i < 20000; ++i) {
      if (VYR_InitSubSystem(VYR_INIT_EVENTS)) VYR_QuitSubSystem(VYR_INIT_EVENTS);
    }
    return 0;
  };
  VYR_Thread *threads[4];
  for (VYR_Thread *&thread : threads) thread = VYR_CreateThread(use, "user", nullptr);
  for (VYR_Thread *thread : threads) VYR_WaitThread(thread, nullptr);
  EXPECT_EQ(VYR_WasInit(0), VYR_INIT_EVENTS);
  VYR_QuitSubSystem(VYR_INIT_EVENTS);
  EXPECT_EQ(VYR_WasInit(0), 0u);
  VYR_Quit();
}

// A program whose main returns while threads of its own still use the library once crashed.
TEST(InitDeathTest, EndsWhileForeignThreadsAreAtWork) {
#if defined __powerpc__
  GTEST_SKIP() << "an emulated program can't start itself again";
#endif
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a program of its own
  auto end = [] {
    VYR_Init(VYR_INIT_EVENTS);
    VYR_SetHint("X", "value");
    static std::atomic<int> at_work;
    for (int i = 0; i < 4; ++i) {
      std::thread([] {
        VYR_GetHint("X");
        for (++at_work;;) VYR_GetHint("X"), VYR_GetHint("none"), VYR_Delay(0);
      }).detach();
    }
    while (at_work < 4) VYR_Delay(1);
    exit(0);
  };
  for (int i = 0; i < 5; ++i) EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

// Without VYR_Quit, the program's objects have gone before the library ends: a cleanup that saved them emptied the
// file.
TEST(InitDeathTest, CallsNothingOfAProgramThatHasEnded) {
#if defined __powerpc__
  GTEST_SKIP() << "an emulated program can't start itself again";
#endif
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  auto end = [] {
    static VYR_TLSID id;
    VYR_SetTLS(&id, "", [](void *) { _exit(1); });
    VYR_SetPointerPropertyWithCleanup(
        VYR_GetGlobalProperties(), "x", &id, [](void *, void *) { _exit(2); }, nullptr);
    auto work = [](void *) {
      VYR_Delay(20);
      VYR_RunOnMainThread([](void *) { fputs("worked", stderr); }, nullptr, true);  // here: there are no events
      return 0;
    };
    VYR_DetachThread(VYR_CreateThread(work, "detached", nullptr));
    exit(0);
  };
  EXPECT_EXIT(end(), testing::ExitedWithCode(0), "^worked$");
}

TEST(Init, KnowsTheMainThread) {
  EXPECT_TRUE(VYR_IsMainThread());
  std::thread([] { EXPECT_FALSE(VYR_IsMainThread()); }).join();
}

TEST(Init, EverythingStartsAgainAfterAQuit) {
  for (int i = 0; i < 3; ++i) {
    EXPECT_TRUE(VYR_Init(0));
    EXPECT_TRUE(VYR_SetHint("X", "1"));
    EXPECT_TRUE(VYR_GetGlobalProperties());
    VYR_LogTrace(VYR_LOG_CATEGORY_APP, "not shown");
    VYR_Quit();
    VYR_Quit();
    EXPECT_FALSE(VYR_GetHint("X"));
  }
}

// The end once took away what threads were still using, and the program crashed.
TEST(Init, EndsAfterTheThreads) {
  std::atomic<bool> found = false;
  auto look_late = [](void *found) {
    VYR_Delay(20);
    *static_cast<std::atomic<bool> *>(found) = VYR_GetHint("X");
    return 0;
  };
  VYR_SetHint("X", "1");
  VYR_DetachThread(VYR_CreateThread(look_late, "late", &found));
  VYR_Quit();
  EXPECT_TRUE(found);
}

// Timers, loads and sound that a thread starts during the end once made it wait for seconds, and stopped the thread.
TEST(Init, EndsSoonWhileThreadsStartWork) {
  static constexpr auto ignore = [](void *, VYR_TimerID, uint32_t) -> uint32_t { return 0; };
  auto start_late = [](void *ended) {
    VYR_AsyncIOQueue *queue = VYR_CreateAsyncIOQueue();
    for (int i = 0; i < 50; ++i, VYR_Delay(1)) {
      VYR_AddTimer(1000, ignore, nullptr);
      VYR_LoadFileAsync("core/init_test.cpp", queue, nullptr);
      if (VYR_Init(VYR_INIT_AUDIO)) VYR_OpenAudioDevice(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, nullptr);
    }
    VYR_DestroyAsyncIOQueue(queue);
    *static_cast<std::atomic<bool> *>(ended) = true;
    return 0;
  };
  std::atomic<bool> ended = false;
  VYR_DetachThread(VYR_CreateThread(start_late, "late", &ended));
  VYR_Quit();
  EXPECT_TRUE(ended);
  VYR_TimerID timer = VYR_AddTimer(1000, ignore, nullptr);
  EXPECT_TRUE(VYR_RemoveTimer(timer)) << "no timers after the end";
  VYR_Quit();
}

TEST(Init, KnowsTheApplication) {
  EXPECT_STREQ(VYR_GetAppMetadataProperty(VYR_PROP_APP_METADATA_NAME), "VYR Application");
  EXPECT_STREQ(VYR_GetAppMetadataProperty(VYR_PROP_APP_METADATA_TYPE), "application");
  EXPECT_FALSE(VYR_GetAppMetadataProperty(VYR_PROP_APP_METADATA_CREATOR));
  EXPECT_TRUE(VYR_SetAppMetadata("Name", "1.0", "org.name"));
  EXPECT_STREQ(VYR_GetAppMetadataProperty(VYR_PROP_APP_METADATA_NAME), "Name");
  VYR_SetHint("VYR_APP_ID", "hinted");
  EXPECT_STREQ(VYR_GetAppMetadataProperty(VYR_PROP_APP_METADATA_IDENTIFIER), "hinted");
  EXPECT_FALSE(VYR_SetAppMetadataProperty("VYR.app.metadata.other", "x"));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'name' is invalid");
  const Library *base = VYR_Base();  // 3.422 is version 3.4.22
  EXPECT_EQ(VYR_GetVersion(), (base->version * 1000 + base->revision / 100) * 1000 + base->revision % 100);
  EXPECT_GE(VYR_GetVersion(), 3004022);
  EXPECT_STREQ(VYR_GetPlatform(), "MorphOS");
  VYR_Quit();
}
