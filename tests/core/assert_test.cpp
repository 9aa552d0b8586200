// Assertions.
#include <control_intuition.h>
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cstdlib>
#include <string>

// Checks how a failed assertion gets its answer: from a hint, from a requester, from a handler, or
// by ending the program. Each test reports the fixture's one record through Report(), and the
// library counts and marks in that record, so the calls within a test build on each other. A new
// fixture for each test starts with a record not yet triggered. The tests that end the program do
// so in a child process and look at its exit status.
struct Assertions : testing::Test {
  void TearDown() override {
    // The library keeps a pointer to the record, which is part of the fixture, so the report is
    // emptied before the fixture goes.
    VYR_SetAssertionHandler(nullptr, nullptr);
    VYR_ResetAssertionReport();
    VYR_Quit();
  }
  VYR_AssertionAnswer Report() { return VYR_ReportAssertion(&record, "function", "file.c", 12); }
  VYR_AssertionRecord record = {false, 0, "1 > 2", nullptr, 0, nullptr, nullptr};
};

TEST_F(Assertions, FollowTheHint) {
  // The order counts: "always_ignore" marks the record, so the second "retry" is no longer
  // followed and gives IGNORE. Ignored failures count as well, hence 5 triggers.
  const struct {
    const char *hint;
    VYR_AssertionAnswer answer;
  } cases[] = {{"retry", VYR_ASSERTION_RETRY},
               {"break", VYR_ASSERTION_BREAK},
               {"ignore", VYR_ASSERTION_IGNORE},
               {"always_ignore", VYR_ASSERTION_IGNORE},
               {"retry", VYR_ASSERTION_IGNORE}};
  for (const auto &known : cases) {
    VYR_SetHint("VYR_ASSERT", known.hint);
    EXPECT_EQ(Report(), known.answer) << known.hint;
  }
  EXPECT_EQ(record.trigger_count, 5u);
  EXPECT_TRUE(record.always_ignore);
  EXPECT_EQ(VYR_GetAssertionReport(), &record);
}

TEST_F(Assertions, AskTheUserWithoutTheHint) {
  struct Question {
    int answer;
    std::string text;
  } question;
  // It captures nothing, so that it can be passed as a plain function pointer; the question comes
  // in through data.
  auto answer = [](void *data, const morphos::ShownRequester &requester) {
    auto *question = static_cast<Question *>(data);
    question->text = requester.text;
    return question->answer;
  };
  morphos::OnRequester(answer, &question);
  const int cases[][2] = {{1, VYR_ASSERTION_RETRY}, {2, VYR_ASSERTION_BREAK}, {4, VYR_ASSERTION_IGNORE}};
  for (auto [button, expected] : cases) {
    question.answer = button;
    EXPECT_EQ(Report(), expected);
  }
  // Each requester replaces the text, so this is that of the third one.
  EXPECT_EQ(question.text, "Assertion failure at function (file.c:12), triggered 3 times:\n  '1 > 2'");
  EXPECT_FALSE(record.always_ignore);
  question.answer = 0;  // the rightmost button
  EXPECT_EQ(Report(), VYR_ASSERTION_IGNORE);
  EXPECT_TRUE(record.always_ignore);
  // The requester function points to a local variable and must be gone before that is.
  morphos::OnRequester(nullptr, nullptr);
}

static VYR_AssertionAnswer Retry(const VYR_AssertionRecord *, void *count) {
  ++*static_cast<int *>(count);
  return VYR_ASSERTION_RETRY;
}

TEST_F(Assertions, AreReportedAtTheEnd) {
  int count = 0;
  std::string lines;
  auto note = [](void *lines, int, VYR_LogPriority, const char *line) {
    *static_cast<std::string *>(lines) += std::string(line) + "|";
  };
  VYR_SetLogOutputFunction(note, &lines);
  VYR_SetAssertionHandler(Retry, &count);
  EXPECT_EQ(Report(), VYR_ASSERTION_RETRY);
  EXPECT_EQ(Report(), VYR_ASSERTION_RETRY);
  // The end of the library writes the report, so the lines are complete only after this call. The
  // log function stays set until then and goes before its string does.
  VYR_Quit();
  VYR_SetLogOutputFunction(VYR_GetDefaultLogOutputFunction(), nullptr);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(
      lines,
      "\n\nVYR assertion report.|All VYR assertions between last init/quit:\n|'1 > 2'\n    * function (file.c:12)\n"
      "    * triggered 2 times.\n    * always ignore: no.||");
  // The end also empties the list and sets the record's counter back, though the record itself
  // lives on.
  EXPECT_FALSE(VYR_GetAssertionReport());
  EXPECT_EQ(record.trigger_count, 0u);
}

static VYR_AssertionAnswer FailAgain(const VYR_AssertionRecord *, void *) {
  // Static, because the library may still list the record after the handler has returned.
  static VYR_AssertionRecord inner = {false, 0, "inner", nullptr, 0, nullptr, nullptr};
  return VYR_ReportAssertion(&inner, "f", "g", 1);
}

// The end of the library once waited for threads that never end: on another thread than the main one for all, on the
// main one for those that had failed an assertion meanwhile, and waited for its answer. Then it says that it stopped
// them.
TEST_F(Assertions, EndTheProgramOnAnyThread) {
  constexpr char kNoneStopped[] = "^(.*still run\\.\n)?$";
  VYR_SetLogOutputFunction(nullptr, nullptr);
  // _Exit leaves at once, without exit handlers or static destructors, and passes on the status
  // that EXPECT_EXIT compares with 20.
  VYR_LibSetExitHook([](int status) { _Exit(status); });
  static constexpr auto report = [](void *test) { return int(static_cast<Assertions *>(test)->Report()); };
  auto fail = [&] {
    VYR_SetHint("VYR_ASSERT", "abort");
    auto endless = [](void *) -> int {
      for (;;) VYR_Delay(100);
    };
    VYR_DetachThread(VYR_CreateThread(endless, "endless", nullptr));
    // The main thread only waits here, so the program is ended from the failing thread while the
    // endless one still runs.
    VYR_WaitThread(VYR_CreateThread(report, "failing", this), nullptr);
  };
  EXPECT_EXIT(fail(), testing::ExitedWithCode(20), kNoneStopped);

  auto fail_twice = [&] {
    auto answer = [](const VYR_AssertionRecord *, void *test) {
      // The main thread is still within its own report, so this second failure has to wait until
      // the handler returns ABORT.
      VYR_CreateThread(report, "failing", test);
      VYR_Delay(50);  // it waits for its answer now
      return VYR_ASSERTION_ABORT;
    };
    VYR_SetAssertionHandler(answer, this);
    Report();
  };
  EXPECT_EXIT(fail_twice(), testing::ExitedWithCode(20), kNoneStopped);
  VYR_SetLogOutputFunction(VYR_GetDefaultLogOutputFunction(), nullptr);
}

// An abort once destroyed the lock that it held, and then hung instead of ending the program.
TEST_F(Assertions, EndTheProgram) {
  VYR_LibSetExitHook([](int status) { _Exit(status); });
  // The plain case ends through a hint that names no answer. In the nested one, the handler fails
  // an assertion itself while the first is still open.
  for (bool nested : {false, true}) {
    auto fail = [&] {
      VYR_SetHint("VYR_ASSERT", "something else");
      if (nested) VYR_SetAssertionHandler(FailAgain, nullptr);
      Report();
    };
    EXPECT_EXIT(fail(), testing::ExitedWithCode(20), "");
  }
}
