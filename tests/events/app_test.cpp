// Programs that consist of callbacks.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <chrono>
#include <functional>
#include <string>
#include <thread>

// A program whose parts are set by the test. It notes what is called.
struct Program {
  // The order matters: iterate starts as a copy of init, which must have its value by then.
  std::function<VYR_AppResult()> init = [] { return VYR_APP_CONTINUE; }, iterate = init;
  std::function<VYR_AppResult(VYR_Event *event)> event = [](VYR_Event *) { return VYR_APP_CONTINUE; };
  std::string calls;
  int iterations = 0;

  int Run() {
    // The first callback has no userdata yet, so it finds the program through this static. From
    // then on appstate carries it.
    current = this;
    return VYR_EnterAppMainCallbacks(
        0, nullptr,
        [](void **appstate, int argc, char *argv[]) {
          // Run passes no arguments at all, and the library makes up a program name for them.
          EXPECT_EQ(argc, 1);
          EXPECT_STREQ(argv[0], "VYR_app");
          *appstate = current;
          current->calls += "init ";
          return current->init();
        },
        [](void *appstate) {
          auto *program = static_cast<Program *>(appstate);
          ++program->iterations;
          return program->iterate();
        },
        [](void *appstate, VYR_Event *event) {
          auto *program = static_cast<Program *>(appstate);
          // Only user events are noted by number. Others, such as the terminating one, still go to
          // the test's own handler, which may note them.
          if (event->type >= VYR_EVENT_USER) program->calls += std::to_string(event->user.code) + " ";
          return program->event(event);
        },
        [](void *appstate, VYR_AppResult result) {
          EXPECT_EQ(appstate, current);
          // The result appears as 1 for success and 2 for failure, whereas Run returns 0 and 1 for
          // them.
          current->calls += "quit " + std::to_string(result);
        });
  }
  inline static Program *current;
};

static void Push(uint32_t type, int code) {
  VYR_Event event = {};
  event.type = VYR_EventType(type);
  event.user.code = code;
  VYR_PushEvent(&event);
}

// For programs that wait for events: without a first one, nothing would lead to an iteration.
static VYR_AppResult StartWithAnEvent() {
  VYR_Init(VYR_INIT_EVENTS);
  Push(VYR_EVENT_USER, 1);
  return VYR_APP_CONTINUE;
}

TEST(App, EndsAtOnceWhenTheStartSaysSo) {
  Program program;
  program.init = [] { return VYR_APP_SUCCESS; };
  EXPECT_EQ(program.Run(), 0);
  EXPECT_EQ(program.calls, "init quit 1");
  EXPECT_EQ(program.iterations, 0);
}

TEST(App, GetsEventsInOrderUntilOneEndsIt) {
  Program program;
  program.iterate = [] {
    // All three events are queued in the first iteration. The second ends the program, so 3 is not
    // delivered and no further iteration comes.
    for (int i = 1; i <= 3; ++i) Push(VYR_EVENT_USER, i);
    return VYR_APP_CONTINUE;
  };
  program.event = [](VYR_Event *event) {
    // Pumping while an event is being handled must neither repeat events nor change their order.
    VYR_PumpEvents();
    return event->user.code == 2 ? VYR_APP_FAILURE : VYR_APP_CONTINUE;
  };
  EXPECT_EQ(program.Run(), 1);
  EXPECT_EQ(program.calls, "init 1 2 quit 2");
  EXPECT_EQ(program.iterations, 1);
}

TEST(App, WaitsForEventsOrKeepsARate) {
  VYR_SetHint("VYR_MAIN_CALLBACK_RATE", "waitevent");
  Program waiting;
  waiting.init = StartWithAnEvent;
  waiting.iterate = [&] {
    // The first event leads to iteration 1, which pushes 2, and so on until iteration 4 pushes 5.
    // Iteration 5 ends the program, so each turn was brought about by one event.
    if (waiting.iterations < 5) Push(VYR_EVENT_USER, waiting.iterations + 1);
    return waiting.iterations < 5 ? VYR_APP_CONTINUE : VYR_APP_SUCCESS;
  };
  EXPECT_EQ(waiting.Run(), 0);
  EXPECT_EQ(waiting.calls, "init 1 2 3 4 5 quit 1");

  VYR_SetHint("VYR_MAIN_CALLBACK_RATE", "100");
  Program paced;
  auto start = std::chrono::steady_clock::now();
  paced.iterate = [&] { return paced.iterations < 6 ? VYR_APP_CONTINUE : VYR_APP_SUCCESS; };
  paced.Run();
  // At 100 iterations a second they are 10 ms apart, and six iterations have five gaps, which
  // makes 50 ms.
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(50));
  VYR_ResetHints();
}

TEST(App, HearsOfItsEndAtOnce) {
  Program program;
  program.iterate = [&] {
    Push(VYR_EVENT_USER, 1);
    // The terminating event is handled inside this very call, after the 1 that was queued before
    // it and before "after" is noted. The program then ends with success although iterate asked to
    // continue.
    Push(VYR_EVENT_TERMINATING, 0);
    program.calls += "after ";
    return VYR_APP_CONTINUE;
  };
  program.event = [&](VYR_Event *event) {
    if (event->type == VYR_EVENT_TERMINATING) program.calls += "terminating ";
    return VYR_APP_CONTINUE;
  };
  EXPECT_EQ(program.Run(), 0);
  EXPECT_EQ(program.calls, "init 1 terminating after quit 1");
}

// A program that waited for events once slept on when another thread told of its end, or wanted it to go on.
TEST(App, WakesUpForOtherThreads) {
  // The plus turns the lambdas into plain function pointers, so that both fit into one list.
  for (auto *wake : {+[] { VYR_SendAppTerminating(); }, +[] { VYR_SetHint("VYR_MAIN_CALLBACK_RATE", "1000"); }}) {
    VYR_SetHint("VYR_MAIN_CALLBACK_RATE", "waitevent");
    Program program;
    program.init = StartWithAnEvent;
    std::thread other;
    program.iterate = [&] {
      // The first iteration starts the thread, and the 20 ms give the program time to fall asleep.
      // Then either the end is announced or the new rate carries it to the fifth iteration. Both
      // ways end alike.
      if (!other.joinable()) other = std::thread([=] { VYR_Delay(20), wake(), VYR_CleanupTLS(); });
      return program.iterations < 5 ? VYR_APP_CONTINUE : VYR_APP_SUCCESS;
    };
    EXPECT_EQ(program.Run(), 0);
    EXPECT_EQ(program.calls, "init 1 quit 1");
    // A thread must be joined before its variable goes, or the process is terminated.
    other.join();
  }
  VYR_ResetHints();
}
