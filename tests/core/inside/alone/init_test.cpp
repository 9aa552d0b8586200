// The order in which subsystems start and end, seen by stand-ins that write it down.
#include "core/init_p.h"

#include <gtest/gtest.h>
#include <vyr3/error.h>

#include <string>

static std::string calls;
static char failing;

template <char Name>
static bool Start() {
  calls += Name;
  return Name != failing || VYR_SetError("%c fails", Name);
}
template <char Name>
static void Stop() {
  calls += char(Name + 'a' - 'A');
  VYR_SetError("an error of the end");
}
// Like the real ones, these hold the events once more themselves.
template <char Name>
static bool StartWithEvents() {
  return VYR_InitSubSystem(VYR_INIT_EVENTS) && Start<Name>();
}
template <char Name>
static void StopWithEvents() {
  Stop<Name>();
  VYR_QuitSubSystem(VYR_INIT_EVENTS);
}

const SubsystemTable kSubsystems = {
    .events = {Start<'E'>, Stop<'E'>},
    .video = {StartWithEvents<'V'>, StopWithEvents<'V'>},
    .audio = {Start<'A'>, Stop<'A'>},
    .joystick = {StartWithEvents<'J'>, StopWithEvents<'J'>},
    .gamepad = {Start<'G'>, Stop<'G'>},
    .haptic = {Start<'H'>, Stop<'H'>},
    .sensor = {StartWithEvents<'S'>, StopWithEvents<'S'>},
    .destroy_all_renderers = [] { calls += '*'; },
};

struct Subsystems : testing::Test {
  void TearDown() override {
    VYR_Quit();
    calls.clear();
    failing = 0;
  }
};

TEST_F(Subsystems, StartAndEndWithThoseThatTheyNeed) {
  constexpr uint32_t all = VYR_INIT_AUDIO | VYR_INIT_VIDEO | VYR_INIT_JOYSTICK | VYR_INIT_HAPTIC | VYR_INIT_GAMEPAD |
                           VYR_INIT_EVENTS | VYR_INIT_SENSOR;
  const struct {
    uint32_t flags, running;
    const char *start, *end;
  } cases[] = {
      {VYR_INIT_VIDEO, VYR_INIT_VIDEO | VYR_INIT_EVENTS, "EV", "ve"},
      {VYR_INIT_GAMEPAD, VYR_INIT_GAMEPAD | VYR_INIT_JOYSTICK | VYR_INIT_EVENTS, "EJG", "gje"},
      {VYR_INIT_HAPTIC, VYR_INIT_HAPTIC, "H", "h"},
      {all, all, "EVAJGHS", "sgjhave"},
  };
  for (bool quit : {false, true}) {
    for (const auto &known : cases) {
      ASSERT_TRUE(VYR_Init(known.flags));
      EXPECT_EQ(VYR_WasInit(0), known.running);
      EXPECT_EQ(VYR_WasInit(VYR_INIT_EVENTS), known.running & VYR_INIT_EVENTS);
      EXPECT_EQ(calls, known.start);
      calls.clear();
      quit ? VYR_Quit() : VYR_QuitSubSystem(known.flags);
      EXPECT_EQ(calls, std::string(known.end) + (quit ? "*" : ""));
      EXPECT_EQ(VYR_WasInit(0), 0u);
      calls.clear();
    }
  }
}

TEST_F(Subsystems, CountTheirReferences) {
  for (int i = 0; i < 300; ++i) ASSERT_TRUE(VYR_Init(VYR_INIT_AUDIO));
  for (int i = 0; i < 299; ++i) VYR_QuitSubSystem(VYR_INIT_AUDIO);
  EXPECT_EQ(calls, "EA");
  VYR_QuitSubSystem(VYR_INIT_AUDIO | VYR_INIT_VIDEO);
  EXPECT_EQ(calls, "EAae");
}

// A haptic or sensor start that failed once left its subsystem counted as running.
TEST_F(Subsystems, AFailureEndsWhatItsCallStarted) {
  ASSERT_TRUE(VYR_Init(VYR_INIT_AUDIO));
  const struct {
    uint32_t flags;
    char failing;
    const char *calls, *message;
  } cases[] = {
      {VYR_INIT_VIDEO, 'V', "V", "V fails"},
      {VYR_INIT_VIDEO | VYR_INIT_HAPTIC, 'H', "VHv", "H fails"},
      {VYR_INIT_GAMEPAD, 'J', "J", "J fails"},
      {VYR_INIT_HAPTIC | VYR_INIT_VIDEO | VYR_INIT_CAMERA, 0, "VHhv", "VYR not built with camera support"},
  };
  for (const auto &known : cases) {
    calls.clear();
    failing = known.failing;
    EXPECT_FALSE(VYR_Init(known.flags));
    EXPECT_STREQ(VYR_GetError(), known.message);
    EXPECT_EQ(calls, known.calls);
    EXPECT_EQ(VYR_WasInit(0), VYR_INIT_AUDIO | VYR_INIT_EVENTS);
  }
}
