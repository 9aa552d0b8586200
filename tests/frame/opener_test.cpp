// Openers. In this program every task that calls the library opens it for itself.
#include <control_exec.h>
#include <gtest/gtest.h>
#include <unistd.h>
#include <vyr3/vyr3.h>

#include <atomic>
#include <cstring>
#include <string>
#include <thread>

#include "frame/library.h"

namespace {
struct OwnBase {
  Library *base = nullptr;
  Library *Get() { return base ? base : base = OpenLibrary("vyr3.library", 3); }
  void Close() { CloseLibrary(base), base = nullptr; }
  ~OwnBase() { Close(); }
};
thread_local OwnBase own;

// Opens it again at the end, for the tests that follow.
struct NobodyHasIt {
  NobodyHasIt() {
    own.Close();
    ExpungeLibraries();
  }
  ~NobodyHasIt() { VYR_SetMainReady(); }
};

const char *const kSystem[] = {
    "graphics.library",     "dos.library",       "intuition.library", "utility.library",    "cybergraphics.library",
    "keymap.library",       "workbench.library", "icon.library",      "muimaster.library",  "commodities.library",
    "screennotify.library", "locale.library",    "sensors.library",   "iffparse.library",   "charsets.library",
    "gadtools.library",     "openurl.library",   "asl.library",       "threadpool.library", "input.device",
    "timer.device"};

std::string StillOpen() {
  std::string open;
  for (const char *name : kSystem)
    if (CountOpens(name) > 0) open += std::string(name) + " ";
  return open;
}
}  // namespace

extern "C" Library *VYR_Base();
Library *VYR_Base() { return own.Get(); }

TEST(Opener, HasItsOwnStateAndOneBase) {
  Library *mine = VYR_Base();
  EXPECT_EQ(OpenLibrary("vyr3.library", 3), mine);
  CloseLibrary(mine);
  VYR_SetHint("VYR_TEST", "mine");
  VYR_SetError("mine");
  std::thread([=] {
    EXPECT_NE(VYR_Base(), mine);
    EXPECT_EQ(VYR_GetHint("VYR_TEST"), nullptr);
    EXPECT_STREQ(VYR_GetError(), "");
    EXPECT_NE(VYR_GetGlobalProperties(), 0u);
    VYR_SetHint("VYR_TEST", "yours");
  }).join();
  EXPECT_STREQ(VYR_GetHint("VYR_TEST"), "mine");
  EXPECT_STREQ(VYR_GetError(), "mine");
}

TEST(Frame, LeavesAtTheLastCloseAfterAnExpunge) {
  NobodyHasIt nobody;
  EXPECT_EQ(CountOpens("vyr3.library"), -1);
  EXPECT_EQ(StillOpen(), "");
  Library *first = OpenLibrary("vyr3.library", 3), *second = OpenLibrary("vyr3.library", 3);
  EXPECT_NE(StillOpen(), "");
  ExpungeLibraries();
  CloseLibrary(first);
  EXPECT_EQ(CountOpens("vyr3.library"), 1);
  CloseLibrary(second);
  EXPECT_EQ(CountOpens("vyr3.library"), -1);
  EXPECT_EQ(StillOpen(), "");

  first = OpenLibrary("vyr3.library", 3);
  ExpungeLibraries();
  second = OpenLibrary("vyr3.library", 3);  // a new open takes the expunge back
  CloseLibrary(first);
  CloseLibrary(second);
  EXPECT_EQ(CountOpens("vyr3.library"), 0);
}

// A plugin that was unloaded and loaded again once got a library that was still ending; later one that was new, but the
// old ones stayed, and after ten of them no signals were left for its windows.
TEST(FrameDeathTest, StartsAnewForAPluginThatComesAgain) {
  auto come_again = [] {
    std::atomic<bool> at_work = false;
    std::thread other([&] {
      for (at_work = true;;) VYR_Delay(1);
    });
    while (!at_work) VYR_Delay(1);
    for (int i = 0; i < 20; ++i) {
      VYR_SetMainReady();
      if (VYR_GetHint("VYR_TEST") || !VYR_Init(VYR_INIT_VIDEO)) _exit(1);
      VYR_SetHint("VYR_TEST", "used");
      if (!VYR_AddTimer(
              1000, [](void *, VYR_TimerID, uint32_t) -> uint32_t { return 0; }, nullptr))
        _exit(2);
      own.Get()->flags |= kCodeEnds;
      own.Close();
    }
    _exit(0);
  };
  EXPECT_EXIT((own.Close(), come_again()), testing::ExitedWithCode(0), "");
}

TEST(Frame, NeedsAllButThreeOfTheSystem) {
  NobodyHasIt nobody;
  for (const char *name : kSystem) {
    SCOPED_TRACE(name);
    bool optional = strstr("openurl.library asl.library threadpool.library timer.device", name);
    SetMissing(name, true);
    Library *base = OpenLibrary("vyr3.library", 3);
    EXPECT_EQ(base != nullptr, optional);
    CloseLibrary(base);
    SetMissing(name, false);
    ExpungeLibraries();
    EXPECT_EQ(StillOpen(), "");
  }
  EXPECT_EQ(OpenLibrary("vyr3.library", 4), nullptr);
  EXPECT_EQ(OpenLibrary("nothing.library", 0), nullptr);
}

TEST(Frame, SurvivesALackOfMemory) {
  NobodyHasIt nobody;
  for (const char *function : {"AllocMem", "AllocVec"}) {
    FailCalls(function);
    EXPECT_EQ(OpenLibrary("vyr3.library", 3), nullptr) << function;
    StopFailures();
    ExpungeLibraries();
    EXPECT_EQ(StillOpen(), "");
  }
}
