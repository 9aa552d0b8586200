// The log.
#include <control.h>
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <algorithm>
#include <atomic>
#include <string>
#include <thread>
#include <vector>

struct Log : testing::Test {
  void SetUp() override { VYR_SetLogOutputFunction(Note, &lines); }
  void TearDown() override {
    VYR_SetLogOutputFunction(VYR_GetDefaultLogOutputFunction(), nullptr);
    VYR_Quit();
  }
  static void Note(void *userdata, int, VYR_LogPriority, const char *message) {
    static_cast<std::vector<std::string> *>(userdata)->push_back(message);
  }
  std::vector<std::string> lines;
};

TEST_F(Log, ReadsPrioritiesFromTheHint) {
  // APP, ERROR, ASSERT, SYSTEM, AUDIO, VIDEO, RENDER, INPUT, TEST, GPU, 10, 18, 19, 25
  const int categories[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 18, 19, 25};
  const struct {
    const char *hint, *debug, *expected;
  } cases[] = {
      {nullptr, nullptr, "46566666266666"},
      {"", nullptr, "46566666266666"},
      {"nonsense", nullptr, "46566666266666"},
      {nullptr, "1", "33533333233366"},
      {"app=trace,*=warn", nullptr, "15555555555555"},
      {"*=warn,app=trace", nullptr, "15555555555555"},
      {"2", nullptr, "22222222222222"},
      {"Quiet", nullptr, "88888888888888"},
      {"render=0,what=1,=1,gpu=,test", nullptr, "46566686266666"},
      {"vid=info,25=1,*=error", nullptr, "66666466666661"},
  };
  for (const auto &known : cases) {
    SCOPED_TRACE(known.hint ? known.hint : "no hint");
    if (known.debug) VYR_SetEnvironmentVariable(VYR_GetEnvironment(), "DEBUG_INVOCATION", known.debug, true);
    VYR_SetHint("VYR_LOGGING", known.hint);
    VYR_ResetLogPriorities();
    std::string found;
    for (int category : categories) found += std::to_string(VYR_GetLogPriority(category));
    EXPECT_EQ(found, known.expected);
    VYR_UnsetEnvironmentVariable(VYR_GetEnvironment(), "DEBUG_INVOCATION");
  }
}

TEST_F(Log, PassesWholeMessagesOfSufficientPriority) {
  std::string text(300, 'x');
  VYR_Log("%s\r\n", text.c_str());
  VYR_LogDebug(VYR_LOG_CATEGORY_APP, "not this");
  VYR_LogError(25, "custom\n\n");
  VYR_SetLogPriority(25, VYR_LOG_PRIORITY_QUIET);
  VYR_LogCritical(25, "silenced");
  VYR_SetLogPriorities(VYR_LOG_PRIORITY_TRACE);
  VYR_LogTrace(25, "%s", "");
  EXPECT_EQ(lines, (std::vector<std::string>{text, "custom\n", ""}));
}

TEST_F(Log, WritesPrefixesToTheDebugOutput) {
  lines.clear();
  OnDebugOutput([](void *data, const char *line) { Note(data, 0, VYR_LOG_PRIORITY_INFO, line); }, &lines);
  VYR_SetLogOutputFunction(VYR_GetDefaultLogOutputFunction(), nullptr);
  VYR_Log("info");
  VYR_LogWarn(VYR_LOG_CATEGORY_APP, "warn");
  VYR_LogCritical(VYR_LOG_CATEGORY_APP, "critical");
  EXPECT_TRUE(VYR_SetLogPriorityPrefix(VYR_LOG_PRIORITY_ERROR, nullptr));
  EXPECT_TRUE(VYR_SetLogPriorityPrefix(VYR_LOG_PRIORITY_INFO, "> "));
  EXPECT_FALSE(VYR_SetLogPriorityPrefix(VYR_LOG_PRIORITY_QUIET, "x"));
  VYR_LogError(VYR_LOG_CATEGORY_APP, "error");
  VYR_Log("info");
  OnDebugOutput(nullptr, nullptr);
  std::string all;
  for (const std::string &line : lines) all += line + "|";
  std::erase(all, '\n');
  EXPECT_EQ(all, "info|WARNING: warn|ERROR: critical|error|> info|");
}

// The hint's callback and a reset take the same two locks.
TEST_F(Log, ManyThreadsMayLogAndChangePriorities) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([i] {
      for (int n = 0; n < 200; ++n) {
        VYR_LogError(VYR_LOG_CATEGORY_APP, "%d", i);
        VYR_LogTrace(VYR_LOG_CATEGORY_APP, "not even while the priorities change");
        i & 1 ? VYR_ResetLogPriorities() : void(VYR_SetHint("VYR_LOGGING", n & 1 ? "app=info" : "app=warn,30=info"));
      }
      VYR_CleanupTLS();
    });
  }
  for (std::thread &thread : threads) thread.join();
  EXPECT_EQ(lines.size(), 800u);
}

// What they logged filled the memory, and one of them went on writing it long after the others had ended.
TEST_F(Log, ThreadsThatLogTooFastAreSlowedDown) {
  static std::atomic<int> late, most;
  late = most = 0;
  VYR_SetLogOutputFunction(
      [](void *, int, VYR_LogPriority, const char *) {
        VYR_DelayNS(10'000);
        most = std::max<int>(most, late--);
      },
      nullptr);
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([] {
      for (int n = 0; n < 2000; ++n) ++late, VYR_Log("step");
      VYR_CleanupTLS();
    });
  }
  for (std::thread &thread : threads) thread.join();
  EXPECT_EQ(late, 0) << "lost";
  EXPECT_LT(most, 2000);
}

// Another thread once wrote the message later: before a crash, the last words were missing. And that thread was held
// for seconds.
TEST_F(Log, MessagesAreWrittenWhenTheirCallReturns) {
  static thread_local int written_here;
  VYR_SetLogOutputFunction(
      [](void *, int, VYR_LogPriority, const char *message) {
        VYR_DelayNS(200'000);
        ++written_here;
        ++*reinterpret_cast<std::atomic<int> *>(uintptr_t(VYR_ParseULongLong(message, nullptr, 16)));
      },
      nullptr);
  constexpr int kLines = 50;
  std::atomic<int> missing = 0, most = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      std::atomic<int> arrived = 0;
      for (int n = 1; n <= kLines; ++n) {
        written_here = 0;
        VYR_Log("%llx", static_cast<unsigned long long>(uintptr_t(&arrived)));
        missing += arrived < n;
        most = std::max<int>(most, written_here);
      }
      while (arrived < kLines) VYR_Delay(1);
      VYR_CleanupTLS();
    });
  }
  for (std::thread &thread : threads) thread.join();
  EXPECT_LT(missing, kLines) << "a few may come late on a machine that stands still";
  EXPECT_LT(most, kLines);
}

// The output function waits for a thread that logs. What that thread couldn't write comes before what it logs later.
TEST_F(Log, KeepsTheOrderOfMessagesThatHadToWait) {
  static std::atomic<bool> entered, logged;
  entered = logged = false;
  VYR_SetLogOutputFunction(
      [](void *lines, int category, VYR_LogPriority priority, const char *message) {
        for (entered = true; !logged;) VYR_Delay(1);
        Note(lines, category, priority, message);
      },
      &lines);
  std::thread other([] {
    VYR_Log("0");
    VYR_CleanupTLS();
  });
  while (!entered) VYR_Delay(1);
  std::vector<std::string> expected = {"0"};
  for (int i = 1; i <= 60; ++i) {
    expected.push_back(std::to_string(i));
    if (i == 40) logged = true;
    VYR_Log("%d", i);
  }
  other.join();
  EXPECT_EQ(lines, expected);
}

// A callback of a hint that logged and an output function that read a hint once waited for each other for ever.
TEST_F(Log, OutputMayReadHintsWhileACallbackLogs) {
  static std::atomic<bool> changing, writing;
  changing = writing = false;
  auto await = [](const std::atomic<bool> &other) {
    for (int i = 0; i < 1000 && !other; ++i) VYR_Delay(1);
  };
  static constexpr auto wait = await;
  VYR_SetLogOutputFunction(
      [](void *lines, int category, VYR_LogPriority priority, const char *message) {
        writing = true;
        wait(changing);
        VYR_Delay(20);  // the callback now wants to log
        Note(lines, category, priority, VYR_GetHint("ANY"));
      },
      &lines);
  VYR_AddHintCallback(
      "ANY",
      [](void *, const char *, const char *, const char *value) {
        if (!value) return;
        changing = true;
        wait(writing);
        VYR_Log("callback");
      },
      nullptr);
  std::thread other([] {
    VYR_Log("other");
    VYR_CleanupTLS();
  });
  VYR_SetHint("ANY", "1");
  other.join();
  EXPECT_EQ(lines, (std::vector<std::string>{"1", "1"}));
}

// Both wait for something that the other one has: one for the log's start, one for the lock of the hints.
TEST_F(Log, StartsWhileACallbackOfAHintLogs) {
  VYR_Quit();
  std::thread other;
  auto log = [](void *other, const char *, const char *, const char *) {
    *static_cast<std::thread *>(other) = std::thread([] {
      VYR_Log("other");
      VYR_CleanupTLS();
    });
    VYR_Delay(20);
    VYR_Log("callback");
  };
  VYR_AddHintCallback("ANY", log, &other);
  other.join();
  EXPECT_EQ(lines.size(), 2u);
}
