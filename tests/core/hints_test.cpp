// Hints and their callbacks.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <atomic>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

static std::string Text(const char *text) { return text ? text : "-"; }

struct Hints : testing::Test {
  void TearDown() override { VYR_Quit(); }
};

// Writes down each call as "old>new".
struct Notes {
  std::vector<std::string> calls;
  static void Call(void *userdata, const char *, const char *old_value, const char *new_value) {
    static_cast<Notes *>(userdata)->calls.push_back(Text(old_value) + ">" + Text(new_value));
  }
};

TEST_F(Hints, TheHigherPriorityWins) {
  EXPECT_FALSE(VYR_GetHint("A"));
  EXPECT_TRUE(VYR_SetHintWithPriority("A", "low", VYR_HINT_DEFAULT));
  EXPECT_TRUE(VYR_SetHint("A", "normal"));
  EXPECT_FALSE(VYR_SetHintWithPriority("A", "low", VYR_HINT_DEFAULT));
  EXPECT_STREQ(VYR_GetHint("A"), "normal");
  EXPECT_FALSE(VYR_SetHint("", "x"));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'name' is invalid");
}

TEST_F(Hints, TheEnvironmentWinsButForOverrides) {
  VYR_SetEnvironmentVariable(VYR_GetEnvironment(), "VYR_VIDEODRIVER", "dummy", true);
  EXPECT_STREQ(VYR_GetHint("VYR_VIDEO_DRIVER"), "dummy");
  EXPECT_FALSE(VYR_SetHint("VYR_VIDEO_DRIVER", "x"));
  EXPECT_STREQ(VYR_GetError(), "An environment variable is taking priority");
  EXPECT_TRUE(VYR_SetHintWithPriority("VYR_VIDEO_DRIVER", "x", VYR_HINT_OVERRIDE));
  EXPECT_STREQ(VYR_GetHint("VYR_VIDEO_DRIVER"), "x");
  EXPECT_TRUE(VYR_ResetHint("VYR_VIDEO_DRIVER"));
  EXPECT_STREQ(VYR_GetHint("VYR_VIDEO_DRIVER"), "dummy");
}

TEST_F(Hints, ReadsBooleans) {
  const struct {
    const char *text;
    bool with_true, with_false;
  } cases[] = {{nullptr, true, false},  {"", true, false},      {"0", false, false}, {"0x1", false, false},
               {"FaLSe", false, false}, {"false ", true, true}, {"no", true, true},  {"1", true, true}};
  for (const auto &known : cases) {
    VYR_SetHint("B", known.text);
    EXPECT_EQ(VYR_GetHintBoolean("B", true), known.with_true) << Text(known.text);
    EXPECT_EQ(VYR_GetHintBoolean("B", false), known.with_false) << Text(known.text);
  }
}

TEST_F(Hints, CallsBackOnChangesOnly) {
  Notes notes;
  EXPECT_TRUE(VYR_AddHintCallback("C", Notes::Call, &notes));
  EXPECT_TRUE(VYR_AddHintCallback("C", Notes::Call, &notes));  // replaces the first
  VYR_SetHint("C", "1");
  VYR_SetHint("C", "1");
  VYR_SetHint("C", "2");
  VYR_ResetHints();
  VYR_ResetHint("C");
  VYR_RemoveHintCallback("C", Notes::Call, &notes);
  VYR_SetHint("C", "3");
  EXPECT_EQ(notes.calls, (std::vector<std::string>{"->-", "->-", "->1", "1>2", "2>-"}));
}

// Everything that a callback may do to the list that is being walked.
struct Meddler {
  Notes *other;
  bool active = false;
  static void Call(void *userdata, const char *name, const char *old_value, const char *new_value) {
    auto *self = static_cast<Meddler *>(userdata);
    if (!self->active) return;
    self->active = false;
    VYR_RemoveHintCallback(name, Notes::Call, self->other);
    VYR_RemoveHintCallback(name, Call, self);
    VYR_AddHintCallback(name, Notes::Call, self->other);
    for (int i = 0; i < 50; ++i) VYR_SetHint(("new" + std::to_string(i)).c_str(), "x");
    VYR_ResetHint(name);
    VYR_SetHint(name, "newest");
    EXPECT_EQ(Text(old_value) + Text(new_value), self->expected);
  }
  std::string expected;
};

TEST_F(Hints, CallbacksMayChangeHintsAndCallbacks) {
  for (bool reset : {false, true}) {
    Notes first, last;
    Meddler meddler = {&first, false, reset ? "old-" : "oldnew"};
    VYR_SetHint("D", "old");
    VYR_AddHintCallback("D", Notes::Call, &last);
    VYR_AddHintCallback("D", Meddler::Call, &meddler);
    VYR_AddHintCallback("D", Notes::Call, &first);
    meddler.active = true;
    reset ? VYR_ResetHints() : void(VYR_SetHint("D", "new"));
    EXPECT_STREQ(VYR_GetHint("D"), "newest");
    // Whoever hears of changes knows the newest value in the end.
    for (const Notes *notes : {&first, &last}) EXPECT_EQ(notes->calls.back(), "->newest") << reset;
    VYR_Quit();
  }
}

// While another thread was in the callback, a setter once went on before the callback knew the new value.
TEST_F(Hints, AreToldWhenSettersGoOn) {
  struct Known {
    std::atomic<int> value = 0;
    static void Hear(void *userdata, const char *name, const char *, const char *value) {
      const int heard = value ? atoi(value) : 0;
      if (heard & 1)  // until the other value is set
        for (int i = 0; i < 1000 && atoi(VYR_GetHint(name)) == heard; ++i) VYR_Delay(1);
      VYR_Delay(3);
      static_cast<Known *>(userdata)->value = heard;
    }
  } known;
  VYR_AddHintCallback("F", Known::Hear, &known);
  int told = 0;
  for (int i = 1; i < 40; i += 2) {
    std::thread other([i] {
      VYR_SetHint("F", std::to_string(i).c_str());
      VYR_CleanupTLS();
    });
    while (Text(VYR_GetHint("F")) != std::to_string(i)) VYR_Delay(1);
    VYR_SetHint("F", std::to_string(i + 1).c_str());
    told += known.value == i + 1;
    other.join();
  }
  EXPECT_GE(told, 10) << "of 20: it doesn't wait for ever where the machine stands still";
}

TEST_F(Hints, ManyThreadsMaySetAndRead) {
  Notes notes;
  VYR_AddHintCallback("E", Notes::Call, &notes);
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([i] {
      for (int n = 0; n < 200; ++n) {
        VYR_SetHint("E", std::to_string(i).c_str());
        EXPECT_LT(Text(VYR_GetHint("E")), "4");
      }
      VYR_CleanupTLS();
    });
  }
  for (std::thread &thread : threads) thread.join();
  for (size_t i = 2; i < notes.calls.size(); ++i) EXPECT_EQ(notes.calls[i][0], notes.calls[i - 1].back());
}
