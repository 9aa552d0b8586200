// The queue as applications see it: order, ranges, filters, watchers, and who owns the texts.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <functional>
#include <string>
#include <vector>

#include "../sweep.h"

// Checks the event queue through the public calls alone, with a number in user.code as the mark by
// which events are told apart. The fixture starts the event system before each of its tests and
// quits the library behind it, even where a test has already stopped one or the other. Push
// reports what the library answered, and TakeCodes empties a range of types into a list, so that
// order and loss show in one comparison. The last test does without the fixture, because starting
// the library is part of what it tries.
class Queue : public testing::Test {
 protected:
  Queue() { EXPECT_TRUE(VYR_Init(VYR_INIT_EVENTS)) << VYR_GetError(); }
  ~Queue() { VYR_Quit(); }

  static VYR_Event Make(uint32_t type, int code = 0) {
    VYR_Event event = {};
    event.type = VYR_EventType(type);
    event.user.code = code;
    return event;
  }
  static bool Push(uint32_t type, int code = 0) {
    VYR_Event event = Make(type, code);
    return VYR_PushEvent(&event);
  }
  // The codes of all events, which are taken.
  static std::vector<int> TakeCodes(uint32_t min_type = 0, uint32_t max_type = VYR_EVENT_LAST) {
    std::vector<int> codes;
    // Both 0, for nothing left, and -1, for an error, end the loop, so a stopped queue gives an
    // empty list as well.
    VYR_Event event;
    while (VYR_PeepEvents(&event, 1, VYR_GET_EVENTS, min_type, max_type) == 1) codes.push_back(event.user.code);
    return codes;
  }
};
using Codes = std::vector<int>;

TEST_F(Queue, GivesEventsInOrderAndOnce) {
  // Types alternate between two values while codes count from 0 to 4, so order has to hold across
  // types and not just within one.
  for (int i = 0; i < 5; ++i) ASSERT_TRUE(Push(VYR_EVENT_USER + i % 2, i));
  VYR_Event event;
  for (int i = 0; i < 5; ++i) {
    ASSERT_TRUE(VYR_PollEvent(&event));
    EXPECT_EQ(event.user.code, i);
    // Make leaves the timestamp at zero; a greater one was filled in on the way through the queue.
    EXPECT_GT(event.common.timestamp, 0u);
  }
  EXPECT_FALSE(VYR_PollEvent(&event));
}

TEST_F(Queue, PeeksAndTakesRangesOfTypes) {
  VYR_Event batch[4] = {Make(VYR_EVENT_USER, 0), Make(VYR_EVENT_USER + 1, 1), Make(VYR_EVENT_USER + 2, 2),
                        Make(VYR_EVENT_USER + 1, 3)};
  // The bounds of 0 don't matter for adding: all four events get in though their types lie above.
  EXPECT_EQ(VYR_PeepEvents(batch, 4, VYR_ADD_EVENTS, 0, 0), 4);
  VYR_Event seen[4];
  // Both bounds belong to the range, so equal ones select a single type. Codes 1 and 3 match, and
  // seen[1] is the second match, not the second event in the queue.
  EXPECT_EQ(VYR_PeepEvents(seen, 4, VYR_PEEK_EVENTS, VYR_EVENT_USER + 1, VYR_EVENT_USER + 1), 2);
  EXPECT_EQ(seen[1].user.code, 3);
  EXPECT_EQ(VYR_PeepEvents(nullptr, 0, VYR_GET_EVENTS, 0, VYR_EVENT_LAST), 4);  // only counts
  EXPECT_TRUE(VYR_HasEvent(VYR_EVENT_USER + 2));
  // Taking from the middle leaves 0 and 2 in place; the flush then removes 0.
  EXPECT_EQ(TakeCodes(VYR_EVENT_USER + 1, VYR_EVENT_USER + 1), Codes({1, 3}));
  VYR_FlushEvent(VYR_EVENT_USER);
  EXPECT_EQ(TakeCodes(), Codes({2}));
  EXPECT_EQ(VYR_PeepEvents(nullptr, 1, VYR_ADD_EVENTS, 0, 0), -1);
  EXPECT_STREQ(VYR_GetError(), "Parameter 'events' is invalid");
}

TEST_F(Queue, HoldsACertainNumber) {
  for (int i = 0; i < 65535; ++i) ASSERT_TRUE(Push(VYR_EVENT_USER, i));
  EXPECT_FALSE(Push(VYR_EVENT_USER));
  EXPECT_STREQ(VYR_GetError(), "Event queue is full (65535 events)");
  VYR_Event event;
  // One event taken makes room for exactly the one pushed next.
  EXPECT_EQ(VYR_PeepEvents(&event, 1, VYR_GET_EVENTS, 0, VYR_EVENT_LAST), 1);
  EXPECT_TRUE(Push(VYR_EVENT_USER));
}

TEST_F(Queue, SaysThatItHasStopped) {
  VYR_QuitSubSystem(VYR_INIT_EVENTS);
  VYR_Event event = {};
  // PeepEvents answers -1 on failure and 0 for an empty queue; comparing with >= 0 keeps the two
  // apart, so that only the error becomes false.
  const std::function<bool()> calls[] = {
      [&] { return Push(VYR_EVENT_USER); },
      [&] { return VYR_PeepEvents(&event, 1, VYR_ADD_EVENTS, 0, VYR_EVENT_LAST) >= 0; },
      [&] { return VYR_PeepEvents(&event, 1, VYR_PEEK_EVENTS, 0, VYR_EVENT_LAST) >= 0; },
      [&] { return VYR_PeepEvents(&event, 1, VYR_GET_EVENTS, 0, VYR_EVENT_LAST) >= 0; },
  };
  for (auto &call : calls) {
    // Without this, the message of the call before could pass for that of the next.
    VYR_ClearError();
    EXPECT_FALSE(call());
    EXPECT_STREQ(VYR_GetError(), "The event system has been shut down");
  }
  EXPECT_FALSE(VYR_WaitEvent(&event));
  EXPECT_FALSE(VYR_HasEvents(0, VYR_EVENT_LAST));
}

TEST_F(Queue, RegistersTypesWhileThereAreSome) {
  EXPECT_EQ(VYR_RegisterEvents(0), 0u);
  uint32_t first = VYR_RegisterEvents(10);
  EXPECT_EQ(VYR_RegisterEvents(10), first + 10);
  // A request for more than there are once succeeded.
  EXPECT_EQ(VYR_RegisterEvents(100000), 0u);
  // The refused request used nothing up: two blocks of ten were given, so the next type is first +
  // 20.
  EXPECT_EQ(VYR_RegisterEvents(1), first + 20);
}

TEST_F(Queue, DisabledTypesAreFlushedAndGamepadsNeedJoysticks) {
  Push(VYR_EVENT_JOYSTICK_HAT_MOTION);
  VYR_SetEventEnabled(VYR_EVENT_JOYSTICK_HAT_MOTION, false);
  EXPECT_FALSE(VYR_EventEnabled(VYR_EVENT_JOYSTICK_HAT_MOTION));
  EXPECT_FALSE(VYR_HasEvent(VYR_EVENT_JOYSTICK_HAT_MOTION));
  // The hat type is still disabled from above. Disabling the gamepad type leaves it so, but
  // enabling the gamepad type brings the joystick type back with it.
  VYR_SetEventEnabled(VYR_EVENT_GAMEPAD_BUTTON_UP, false);
  EXPECT_FALSE(VYR_EventEnabled(VYR_EVENT_JOYSTICK_HAT_MOTION));
  VYR_SetEventEnabled(VYR_EVENT_GAMEPAD_BUTTON_UP, true);
  EXPECT_TRUE(VYR_EventEnabled(VYR_EVENT_JOYSTICK_HAT_MOTION));
}

// The filter and the watchers.

TEST_F(Queue, FilterDecidesAndWatchersSee) {
  Push(VYR_EVENT_USER, 1);
  Push(VYR_EVENT_USER, 2);
  // Static, because a lambda that becomes a plain function pointer can't capture; it is set to
  // zero apart so that a repeated run starts afresh.
  static int watched;
  watched = 0;
  auto odd = [](void *, VYR_Event *event) { return event->user.code % 2 == 1; };
  // Setting a filter also sifts what is already queued: 2 goes and 1 stays.
  VYR_SetEventFilter(odd, nullptr);
  // The watcher returns false, yet event 3 is queued: its answer decides nothing. It sees neither
  // the earlier events nor 4, which the filter stops first, so the sum is 3.
  VYR_AddEventWatch([](void *, VYR_Event *event) { return watched += event->user.code, false; }, nullptr);
  EXPECT_TRUE(Push(VYR_EVENT_USER, 3));
  EXPECT_FALSE(Push(VYR_EVENT_USER, 4));
  EXPECT_STREQ(VYR_GetError(), "");
  EXPECT_EQ(TakeCodes(), Codes({1, 3}));
  EXPECT_EQ(watched, 3);
  VYR_EventFilter filter;
  EXPECT_TRUE(VYR_GetEventFilter(&filter, nullptr));
  EXPECT_EQ(filter, +odd);
}

// A watcher that removed another one while a nested push ran once made the list skip or repeat the others.
struct Watchers {
  // Each entry is code * 10 + number: 23 means that watcher 3 saw event 2.
  std::vector<int> calls;
  struct One {
    Watchers *all;
    int number;
  } ones[4] = {{this, 0}, {this, 1}, {this, 2}, {this, 3}};

  static bool Call(void *userdata, VYR_Event *event) {
    auto [all, number] = *static_cast<One *>(userdata);
    all->calls.push_back(event->user.code * 10 + number);
    // True for a single call, so the nested push of event 2 can't start another round of changes.
    if (event->user.code == 1 && number == 1) {
      VYR_RemoveEventWatch(Call, all->ones + 0);
      VYR_RemoveEventWatch(Call, all->ones + 1);
      VYR_AddEventWatch(Call, all->ones + 3);
      VYR_Event nested = {};
      nested.type = VYR_EVENT_USER;
      nested.user.code = 2;
      VYR_PushEvent(&nested);
    }
    return true;
  }
};

TEST_F(Queue, WatchersMayComeAndGoWhileTheyAreCalled) {
  Watchers watchers;
  for (int i = 0; i < 3; ++i) VYR_AddEventWatch(Watchers::Call, watchers.ones + i);
  Push(VYR_EVENT_USER, 1);
  Push(VYR_EVENT_USER, 3);
  // Event 1 reaches 0 and 1; the nested event 2 reaches 2 and the new 3; then event 1 goes on to
  // 2, but not to 3, which was added during its round. Event 3 meets the remaining two.
  EXPECT_EQ(watchers.calls, Codes({10, 11, 22, 23, 12, 32, 33}));
  // Watchers run before their event is queued, so the nested 2 comes ahead of 1.
  EXPECT_EQ(TakeCodes(), Codes({2, 1, 3}));
}

TEST_F(Queue, AFilterMayChangeTheQueueUnderItself) {
  for (int i = 0; i < 6; ++i) Push(VYR_EVENT_USER + i, i);
  VYR_FilterEvents(
      [](void *, VYR_Event *event) {
        // Copied first, because the flush below removes the very event that the pointer refers to.
        int code = event->user.code;
        if (code == 1) VYR_FlushEvents(VYR_EVENT_USER + 1, VYR_EVENT_USER + 3);  // itself and the next ones
        if (code == 4) VYR_PumpEvents(), Push(VYR_EVENT_USER, 7);
        EXPECT_NE(code, 7) << "what is added meanwhile is not asked about";
        return code != 4 && code != 1;
      },
      nullptr);
  EXPECT_EQ(TakeCodes(), Codes({0, 5, 7}));
}

TEST_F(Queue, QuittingInAWatcherDoesNoHarm) {
  VYR_AddEventWatch([](void *, VYR_Event *) { return VYR_Quit(), true; }, nullptr);
  // Must not be reached: once the first watcher has quit the library, the push stops calling
  // watchers and fails.
  VYR_AddEventWatch([](void *, VYR_Event *) { return ADD_FAILURE(), true; }, nullptr);
  EXPECT_FALSE(Push(VYR_EVENT_USER));
  EXPECT_FALSE(Push(VYR_EVENT_USER));
}

// Texts.

TEST_F(Queue, DescribesEvents) {
  auto describe = [](const VYR_Event &event) {
    char text[256];
    int length = VYR_GetEventDescription(&event, text, sizeof text);
    // Holds only while the text fits; the short buffer at the end covers the other case.
    EXPECT_EQ(length, int(strlen(text)));
    return std::string(text);
  };
  VYR_Event key = {};
  key.key = {VYR_EVENT_KEY_DOWN, 0, 7, 1, 2, 4, 'a', 1, 0, true, false};
  EXPECT_EQ(describe(key),
            "VYR_EVENT_KEY_DOWN (timestamp=7 windowid=1 which=2 state=pressed repeat=false scancode=4 "
            "keycode=97 mod=0x1)");
  VYR_Event pen = {};
  pen.pen_axis = {VYR_EVENT_PEN_AXIS, 0, 7, 1, 2, 3, 1.5f, 2, 6, 0.25f, 0};
  EXPECT_EQ(describe(pen),
            "VYR_EVENT_PEN_AXIS (timestamp=7 windowid=1 which=2 pen_state=3 x=1.5 y=2 "
            "axis=TANGENTIAL_PRESSURE value=0.25)");
  VYR_Event drop = {};
  drop.drop = {VYR_EVENT_DROP_FILE, 0, 7, 1, 2, 3, nullptr, nullptr};
  EXPECT_EQ(describe(drop), "VYR_EVENT_DROP_FILE (data='(null)' timestamp=7 windowid=1 x=2.000000 y=3.000000)");

  const std::pair<uint32_t, const char *> names[] = {
      {0, "VYR_EVENT_FIRST (THIS IS PROBABLY A BUG!)"},       {0x201, "UNKNOWN 0x201"},      {0x10000, "USER 0x10000"},
      {VYR_EVENT_KEYMAP_CHANGED, "VYR_EVENT_KEYMAP_CHANGED"}, {VYR_EVENT_POLL_SENTINEL, ""},
  };
  for (auto [type, text] : names) EXPECT_EQ(describe(Make(type)), text);
  // Only the beginning is compared, since the printed form of a pointer depends on the platform.
  EXPECT_EQ(describe(Make(0x8003)).find("VYR_EVENT_USER+3 (timestamp=0 windowid=0 code=0 data1="), 0u);

  char few[8];
  // The result is the full length even when the text is cut: eight bytes hold seven characters and
  // the terminator.
  EXPECT_EQ(VYR_GetEventDescription(&key, few, sizeof few), int(describe(key).size()));
  EXPECT_STREQ(few, "VYR_EVE");
}

TEST_F(Queue, LogsWhatTheLevelAsksFor) {
  std::vector<std::string> lines;
  VYR_SetLogOutputFunction([](void *userdata, int, VYR_LogPriority,
                              const char *line) { static_cast<std::vector<std::string> *>(userdata)->push_back(line); },
                           &lines);
  VYR_SetLogPriority(VYR_LOG_CATEGORY_APP, VYR_LOG_PRIORITY_INFO);
  auto count = [&](const char *level) {
    VYR_SetHint("VYR_EVENT_LOGGING", level);
    lines.clear();
    Push(VYR_EVENT_MOUSE_MOTION);
    Push(VYR_EVENT_KEYMAP_CHANGED);
    VYR_Event event;
    while (VYR_PollEvent(&event)) {
    }
    return lines.size();
  };
  EXPECT_EQ(count("0"), 0u);
  EXPECT_EQ(count("1"), 1u);
  // Has to be read before the next count, which clears the lines.
  EXPECT_EQ(lines[0], "VYR EVENT: VYR_EVENT_KEYMAP_CHANGED");
  EXPECT_EQ(count("9"), 2u);
  // The list is local and the fixture quits the library after it is gone, so no later message may
  // still be written there.
  VYR_SetLogOutputFunction(VYR_GetDefaultLogOutputFunction(), nullptr);
}

TEST_F(Queue, FindsNoWindowInEventsWithoutOne) {
  VYR_ClearError();
  VYR_Event event = Make(VYR_EVENT_KEYMAP_CHANGED);
  EXPECT_EQ(VYR_GetWindowFromEvent(&event), nullptr);
  // Both types give null; only the error tells an event without a window from a type the lookup
  // doesn't know.
  EXPECT_STREQ(VYR_GetError(), "");
  event = Make(VYR_EVENT_SCREEN_KEYBOARD_SHOWN);
  EXPECT_EQ(VYR_GetWindowFromEvent(&event), nullptr);
  EXPECT_STREQ(VYR_GetError(), "Unknown event type");
}

TEST(QueueMemory, SurvivesEveryLackOfIt) {
  SweepAllocations([] {
    if (!VYR_Init(VYR_INIT_EVENTS)) return false;
    VYR_Event event = {};
    event.type = VYR_EVENT_USER;
    auto watch = [](void *, VYR_Event *) { return true; };
    return VYR_AddEventWatch(watch, nullptr) && VYR_PushEvent(&event) && VYR_PollEvent(&event);
  });
}
