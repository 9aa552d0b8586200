// Property sets.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <climits>
#include <cmath>
#include <set>
#include <string>
#include <thread>
#include <vector>

// Checks property sets: how values convert, when cleanups run, what copying and listing do, and
// how threads share a set. The fixture makes a fresh set for each test and destroys it afterwards.
// Several tests destroy it themselves or use a set of their own, so destroying an ID a second time
// has to be harmless. Cleanups and callbacks are plain function pointers; they reach the test's
// state through userdata or static variables.
struct Properties : testing::Test {
  // The assignment is meant: an ID of 0 stands for failure and ends the test here.
  void SetUp() override { ASSERT_TRUE(set = VYR_CreateProperties()); }
  void TearDown() override { VYR_DestroyProperties(set); }
  VYR_PropertiesID set;
};

static void CountCall(void *userdata, void *) { ++*static_cast<int *>(userdata); }

TEST_F(Properties, ConvertBetweenTypes) {
  VYR_SetPointerProperty(set, "pointer", &set);
  VYR_SetNumberProperty(set, "number", 42);
  VYR_SetFloatProperty(set, "float", -2.5f);
  VYR_SetFloatProperty(set, "huge", INFINITY);
  VYR_SetBooleanProperty(set, "truth", true);
  VYR_SetStringProperty(set, "hex", "0x10");
  VYR_SetStringProperty(set, "word", "abc");
  // The defaults asked for below are "?", 7, 7 and false, so a row with these values shows that
  // nothing was converted. The float -2.5 becomes -3, rounded away from zero, and infinity is held
  // at INT64_MAX. The string "0x10" counts as 16 but gives false, while "abc" counts as 0 and
  // gives true.
  const struct {
    const char *name;
    VYR_PropertyType type;
    const char *string;
    int64_t number;
    float real;
    bool boolean;
  } cases[] = {
      {"pointer", VYR_PROPERTY_POINTER, "?", 7, 7, false},
      {"number", VYR_PROPERTY_NUMBER, "42", 42, 42, true},
      {"float", VYR_PROPERTY_FLOAT, "-2.500000", -3, -2.5f, true},
      {"huge", VYR_PROPERTY_FLOAT, nullptr, INT64_MAX, INFINITY, true},
      {"truth", VYR_PROPERTY_BOOLEAN, "true", 1, 1, true},
      {"hex", VYR_PROPERTY_STRING, "0x10", 16, 16, false},
      {"word", VYR_PROPERTY_STRING, "abc", 0, 0, true},
      {"none", VYR_PROPERTY_INVALID, "?", 7, 7, false},
  };
  for (const auto &known : cases) {
    SCOPED_TRACE(known.name);
    EXPECT_EQ(VYR_GetPropertyType(set, known.name), known.type);
    EXPECT_EQ(VYR_HasProperty(set, known.name), known.type != VYR_PROPERTY_INVALID);
    EXPECT_EQ(VYR_GetNumberProperty(set, known.name, 7), known.number);
    EXPECT_EQ(VYR_GetFloatProperty(set, known.name, 7), known.real);
    EXPECT_EQ(VYR_GetBooleanProperty(set, known.name, false), known.boolean);
    const char *text = VYR_GetStringProperty(set, known.name, "?");
    // A null in the table leaves the spelling of infinity open.
    if (known.string) {
      EXPECT_STREQ(text, known.string);
    }
    // This compares addresses, not letters: asking twice must give the same text, so a pointer
    // from the first call still holds after the second.
    EXPECT_EQ(VYR_GetStringProperty(set, known.name, "?"), text);
  }
  EXPECT_EQ(VYR_GetPointerProperty(set, "pointer", nullptr), &set);
  // A number isn't turned into a pointer, so the default comes back.
  EXPECT_EQ(VYR_GetPointerProperty(set, "number", &set), &set);
}

TEST_F(Properties, ReleaseWhatTheyOwnExactlyOnce) {
  int count = 0, value;
  // The first call only stores the value. The second replaces it and so releases the old one,
  // which makes 1.
  EXPECT_TRUE(VYR_SetPointerPropertyWithCleanup(set, "a", &value, CountCall, &count));
  EXPECT_TRUE(VYR_SetPointerPropertyWithCleanup(set, "a", &value, CountCall, &count));
  EXPECT_EQ(count, 1);
  // Setting null removes the property. It releases the old value and also calls the cleanup that
  // came with the null, hence 3.
  EXPECT_TRUE(VYR_SetPointerPropertyWithCleanup(set, "a", nullptr, CountCall, &count));
  EXPECT_EQ(count, 3);
  EXPECT_FALSE(VYR_HasProperty(set, "a"));
  // A call that fails has taken the value over all the same and must release it, or the caller
  // would leak it. The two failures bring the count from 3 to 5.
  EXPECT_FALSE(VYR_SetPointerPropertyWithCleanup(0, "a", &value, CountCall, &count));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'props' is invalid");
  EXPECT_FALSE(VYR_SetPointerPropertyWithCleanup(set, "", &value, CountCall, &count));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'name' is invalid");
  EXPECT_EQ(count, 5);
  VYR_SetPointerPropertyWithCleanup(set, "a", &value, CountCall, &count);
  VYR_SetPointerPropertyWithCleanup(set, "b", &value, CountCall, &count);
  // Clearing "b" makes 6, and destroying the set releases "a", which makes 7.
  VYR_ClearProperty(set, "b");
  VYR_DestroyProperties(set);
  EXPECT_EQ(count, 7);
  EXPECT_FALSE(VYR_LockProperties(set));
}

// A cleanup that used the set it came from once found the table half changed.
TEST_F(Properties, CleanupsMayUseTheSet) {
  // Forty new names in the midst of a cleanup are meant to make the table change its layout. None
  // of them is "a", so the value being set isn't touched.
  auto meddle = [](void *userdata, void *) {
    VYR_PropertiesID set = *static_cast<VYR_PropertiesID *>(userdata);
    for (int i = 0; i < 40; ++i) VYR_SetNumberProperty(set, std::to_string(i).c_str(), i);
  };
  int value;
  VYR_SetPointerPropertyWithCleanup(set, "a", &value, meddle, &set);
  VYR_SetNumberProperty(set, "a", 5);
  EXPECT_EQ(VYR_GetNumberProperty(set, "a", 0), 5);
  EXPECT_EQ(VYR_GetNumberProperty(set, "39", 0), 39);
  // This time the cleanup runs while the set is being destroyed, and adds to it even then.
  VYR_SetPointerPropertyWithCleanup(set, "a", &value, meddle, &set);
  VYR_DestroyProperties(set);
}

TEST_F(Properties, CopyAllButOwnedPointers) {
  static int count;  // the set outlives this function
  // A static keeps its value when the test is repeated in one process, so it is set anew.
  count = 0;
  VYR_SetStringProperty(set, "text", "x");
  VYR_SetNumberProperty(set, "number", 1);
  VYR_SetPointerPropertyWithCleanup(set, "owned", &count, CountCall, &count);
  VYR_PropertiesID copy = VYR_CreateProperties();
  // The copy starts with a number under "text", which the string must replace along with its type.
  VYR_SetNumberProperty(copy, "text", 5);
  EXPECT_TRUE(VYR_CopyProperties(set, copy));
  EXPECT_TRUE(VYR_CopyProperties(set, set));
  EXPECT_STREQ(VYR_GetStringProperty(copy, "text", ""), "x");
  // Addresses again: the copy holds a string of its own, which doesn't depend on the source.
  EXPECT_NE(VYR_GetStringProperty(copy, "text", ""), VYR_GetStringProperty(set, "text", ""));
  EXPECT_FALSE(VYR_HasProperty(copy, "owned"));
  VYR_DestroyProperties(copy);
  // The source is checked before the destination, so two bad IDs name 'src'. By now copy has been
  // destroyed, and its old ID must be refused like 0.
  const struct {
    VYR_PropertiesID source, destination;
    const char *message;
  } cases[] = {{0, 0, "Parameter 'src' is invalid"},
               {set, 0, "Parameter 'dst' is invalid"},
               {copy, copy, "Parameter 'src' is invalid"},
               {set, copy, "Parameter 'dst' is invalid"}};
  for (const auto &bad : cases) {
    EXPECT_FALSE(VYR_CopyProperties(bad.source, bad.destination));
    EXPECT_STREQ(VYR_GetError(), bad.message);
  }
  // The owned pointer stayed with its set, so neither the copying nor the end of the copy released
  // it.
  EXPECT_EQ(count, 0);
}

TEST_F(Properties, CanAllBeClearedWhileTheyAreListed) {
  std::set<std::string> names, seen;
  for (int i = 0; i < 100; ++i) names.insert("p" + std::to_string(i));
  for (const std::string &name : names) VYR_SetNumberProperty(set, name.c_str(), 1);
  auto clear = [](void *userdata, VYR_PropertiesID set, const char *name) {
    // The name is stored before the property goes, so the callback doesn't need the pointer after
    // that.
    static_cast<std::set<std::string> *>(userdata)->insert(name);
    VYR_ClearProperty(set, name);
  };
  EXPECT_TRUE(VYR_EnumerateProperties(set, clear, &seen));
  EXPECT_EQ(seen, names);
  // The second listing finds an empty set, which is a success without a call.
  seen.clear();
  EXPECT_TRUE(VYR_EnumerateProperties(set, clear, &seen));
  EXPECT_TRUE(seen.empty());
  EXPECT_FALSE(VYR_EnumerateProperties(set, nullptr, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'callback' is invalid");
}

// A callback that clears its property and sets it again was once called for ever.
TEST_F(Properties, ListsEachNameOnceWhateverTheCallbackDoes) {
  // This set hides the one of the fixture.
  VYR_PropertiesID set = VYR_CreateProperties();
  for (const char *name : {"a", "b", "c"}) VYR_SetNumberProperty(set, name, 1);
  int calls = 0;
  auto renew = [](void *calls, VYR_PropertiesID set, const char *name) {
    // The limit lets the test fail rather than hang if the listing doesn't end.
    if (++*static_cast<int *>(calls) > 100) return;
    VYR_ClearProperty(set, name);
    VYR_SetNumberProperty(set, name, 2);
    // Names that are added during the listing, such as "new a", must not be listed by it, so three
    // names give three calls.
    VYR_SetNumberProperty(set, ("new " + std::string(name)).c_str(), 2);
  };
  EXPECT_TRUE(VYR_EnumerateProperties(set, renew, &calls));
  EXPECT_EQ(calls, 3);
}

// The cleanup of an old value that cleared its name once took the new value with it.
TEST_F(Properties, CleansAnOldValueUpBeforeTheNewOneComes) {
  // The cleanup gets a null userdata and can't capture, so it reaches the set through a static.
  static VYR_PropertiesID set;
  static int cleaned;
  set = VYR_CreateProperties();
  cleaned = 0;
  auto clear = [](void *, void *) { ++cleaned, VYR_ClearProperty(set, "x"); };
  VYR_SetPointerPropertyWithCleanup(set, "x", &set, clear, nullptr);
  // Setting 5 runs the cleanup of the pointer, which clears "x". The 5 must be there afterwards,
  // and the cleanup must have run once.
  EXPECT_TRUE(VYR_SetNumberProperty(set, "x", 5));
  EXPECT_EQ(VYR_GetNumberProperty(set, "x", 0), 5);
  EXPECT_EQ(cleaned, 1);
}

// While an old value was cleaned up, the property was missing for other threads. And what a cleanup did to its
// neighbours mustn't undo a copy.
TEST_F(Properties, NewValuesAreThereWhileOldOnesAreCleanedUp) {
  static VYR_PropertiesID set;
  static int64_t seen;
  static bool clears;
  set = VYR_CreateProperties();
  auto look = [](void *, void *) {
    // The cleanup waits for another thread that reads the set. If the set were still locked at
    // this point, neither would go on. The thread must already find the new value, 5.
    std::thread([] { seen = VYR_GetNumberProperty(set, "x", 0), VYR_CleanupTLS(); }).join();
    for (const char *name : {"x", "y", "z"})
      clears ? VYR_ClearProperty(set, name) : VYR_SetNumberProperty(set, name, 9);
  };
  VYR_PropertiesID source = VYR_CreateProperties();
  for (const char *name : {"x", "y"}) VYR_SetNumberProperty(source, name, 5);
  // Four rounds: a single value or a copy, each with a cleanup that sets its neighbours to 9 or
  // clears them.
  for (bool copy : {false, true}) {
    for (bool clear : {false, true}) {
      clears = clear;
      seen = 0;
      VYR_SetPointerPropertyWithCleanup(set, "x", &set, look, nullptr);
      // Starting from 1, "z" shows that the cleanup did its work: it ends as 9, or as the default
      // 0 once cleared.
      VYR_SetNumberProperty(set, "z", 1);
      EXPECT_TRUE(copy ? VYR_CopyProperties(source, set) : VYR_SetNumberProperty(set, "x", 5));
      EXPECT_EQ(seen, 5);
      EXPECT_EQ(VYR_GetNumberProperty(set, "x", 0), 5);
      // The cleanup changes "y" too, but the copy brought a 5 for it, and that has to win.
      if (copy) EXPECT_EQ(VYR_GetNumberProperty(set, "y", 0), 5);
      EXPECT_EQ(VYR_GetNumberProperty(set, "z", 0), clear ? 0 : 9) << "cleanups may change others";
    }
  }
  // After these rounds an ordinary change must take effect as usual.
  EXPECT_TRUE(VYR_SetNumberProperty(set, "x", 6));
  EXPECT_EQ(VYR_GetNumberProperty(set, "x", 0), 6);
}

TEST_F(Properties, ManyThreadsMayUseThem) {
  VYR_Quit();  // the global set is made by several at once
  VYR_PropertiesID globals[4], a = VYR_CreateProperties(), b = VYR_CreateProperties();
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    // Everything but globals is copied into the thread, as i changes while the threads run. Each
    // writes its own element of globals, so they need no lock.
    threads.emplace_back([=, &globals] {
      globals[i] = VYR_GetGlobalProperties();
      std::string name = "counter" + std::to_string(i);
      for (int n = 0; n < 300; ++n) {
        VYR_SetNumberProperty(a, name.c_str(), n);
        // Odd threads copy from a to b and even ones from b to a. If a copy locked its source and
        // then its destination, two threads could wait for each other for ever.
        EXPECT_TRUE(i & 1 ? VYR_CopyProperties(a, b) : VYR_CopyProperties(b, a));
        // The lock must keep the copies of other threads out until it is released, or "total"
        // could change before it is read back. The calls in between lock the same set again from
        // the same thread, which has to work.
        VYR_LockProperties(b);
        int64_t before = VYR_GetNumberProperty(b, "shared", 0);
        VYR_SetNumberProperty(b, "total", before + 1);
        VYR_SetNumberProperty(b, "shared", before + 1);
        EXPECT_EQ(VYR_GetNumberProperty(b, "total", 0), before + 1);
        VYR_UnlockProperties(b);
      }
      VYR_CleanupTLS();
    });
  }
  for (std::thread &thread : threads) thread.join();
  // However the threads raced, they must have got one and the same global set.
  for (VYR_PropertiesID global : globals) EXPECT_EQ(global, globals[0]);
  VYR_DestroyProperties(a);
  VYR_DestroyProperties(b);
}
