// What drivers report of windows, displays and drops, and what becomes of it.
#include "screen.h"

// Plays the part of a driver: it reports on windows, displays, drops and pinches, then reads the
// queue and the window's own fields. The Send calls return whether a report was passed on, and
// many tests check that along with the events. Reports act at once on the calling thread, and
// event watchers run in the middle of them, which is why some tests destroy a window or pump from
// inside a watcher. Two tests use a second thread to push or read events.
class WindowEvents : public Screen {};

TEST_F(WindowEvents, RepeatsAreDroppedAndNewerReportsReplaceOlderOnes) {
  VYR_Window *window = Open(), *other = Open();
  EXPECT_TRUE(VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_MOVED, 10, 20));
  EXPECT_FALSE(VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_MOVED, 10, 20));
  EXPECT_TRUE(VYR_SendWindowEvent(other, VYR_EVENT_WINDOW_MOVED, 1, 2));
  EXPECT_TRUE(VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_FOCUS_GAINED, 0, 0));
  // Replaces the queued move to 10, 20 even though a focus event came in between. The other
  // window's move stays, so the queue holds that one first and then 11, 20.
  EXPECT_TRUE(VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_MOVED, 11, 20));
  auto events = Take(VYR_EVENT_WINDOW_MOVED, VYR_EVENT_WINDOW_MOVED);
  ASSERT_EQ(events.size(), 2u);
  EXPECT_EQ(events[0].window.windowid, other->id);
  EXPECT_EQ(events[1].window.data1, 11);
  EXPECT_EQ(window->x, 11);
  EXPECT_EQ(window->floating.y, 20);
}

TEST_F(WindowEvents, TheRecordFollowsTheReports) {
  // Each case puts the flags of before on the window, sends type, and expects the result passes
  // and the flags of after.
  struct {
    VYR_WindowFlags before;
    uint32_t type;
    bool passes;
    VYR_WindowFlags after;
  } const cases[] = {
      {VYR_WINDOW_HIDDEN | VYR_WINDOW_MINIMIZED, VYR_EVENT_WINDOW_SHOWN, true, 0},
      {0, VYR_EVENT_WINDOW_SHOWN, false, 0},
      {0, VYR_EVENT_WINDOW_HIDDEN, true, VYR_WINDOW_HIDDEN},
      {VYR_WINDOW_MAXIMIZED, VYR_EVENT_WINDOW_MINIMIZED, true, VYR_WINDOW_MINIMIZED},
      {VYR_WINDOW_MINIMIZED, VYR_EVENT_WINDOW_MAXIMIZED, true, VYR_WINDOW_MAXIMIZED},
      {VYR_WINDOW_MAXIMIZED, VYR_EVENT_WINDOW_RESTORED, true, 0},
      {0, VYR_EVENT_WINDOW_RESTORED, false, 0},
      {VYR_WINDOW_OCCLUDED, VYR_EVENT_WINDOW_EXPOSED, true, 0},
      {0, VYR_EVENT_WINDOW_ENTER_FULLSCREEN, true, VYR_WINDOW_FULLSCREEN},
      {VYR_WINDOW_INPUT_FOCUS, VYR_EVENT_WINDOW_FOCUS_GAINED, false, VYR_WINDOW_INPUT_FOCUS},
      {0, VYR_EVENT_WINDOW_CLOSE_REQUESTED, true, 0},
  };
  VYR_Window *window = Open();
  Open();  // so that closing one doesn't end the program
  // Only these flags are set and compared; the window keeps its other flags throughout.
  constexpr VYR_WindowFlags looked_at = VYR_WINDOW_HIDDEN | VYR_WINDOW_MINIMIZED | VYR_WINDOW_MAXIMIZED |
                                        VYR_WINDOW_OCCLUDED | VYR_WINDOW_FULLSCREEN | VYR_WINDOW_INPUT_FOCUS;
  for (const auto &item : cases) {
    // Written straight into the window, so that setting up a case sends no report of its own.
    window->flags = (window->flags & ~looked_at) | item.before;
    // Without this, VYR_HasEvent could find an event of an earlier case.
    Take();
    EXPECT_EQ(VYR_SendWindowEvent(window, item.type, 0, 0), item.passes) << std::hex << item.type;
    EXPECT_EQ(window->flags & looked_at, item.after) << std::hex << item.type;
    EXPECT_EQ(VYR_HasEvent(item.type), item.passes) << std::hex << item.type;
  }
  window->flags &= ~looked_at;
}

TEST_F(WindowEvents, ClosingTheLastVisibleWindowAsksToQuit) {
  VYR_Window *window = Open(), *other = Open();
  auto asks_to_quit = [=] {
    // A quit event from the call before would otherwise be found again.
    Take();
    VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_CLOSE_REQUESTED, 0, 0);
    return VYR_HasEvent(VYR_EVENT_QUIT);
  };
  EXPECT_FALSE(asks_to_quit());
  // Hidden windows don't count, so the first one is now the last visible window.
  other->flags |= VYR_WINDOW_HIDDEN;
  EXPECT_TRUE(asks_to_quit());
  VYR_SetEventEnabled(VYR_EVENT_WINDOW_CLOSE_REQUESTED, false);
  // The wish to quit comes from the report, not from the queued event, so switching that event off
  // doesn't stop it.
  EXPECT_TRUE(asks_to_quit());
  VYR_SetHint("VYR_QUIT_ON_LAST_WINDOW_CLOSE", "0");
  EXPECT_FALSE(asks_to_quit());
}

// A program may destroy the window in the middle of any report about it.
TEST_F(WindowEvents, WatchersMayDestroyTheWindow) {
  // Destroying a window sends events too, so the watcher leaves out the last of them; otherwise it
  // would destroy the window again from within. Once the window has gone, its ID finds nothing and
  // later events of the same report do no harm.
  VYR_EventFilter destroy = [](void *, VYR_Event *event) {
    if (event->type != VYR_EVENT_WINDOW_DESTROYED)
      if (VYR_Window *window = FindWindow(event->window.windowid)) VYR_DestroyWindow(window);
    return true;
  };
  using Report = void (*)(VYR_Window * window);
  for (Report report : {
           Report([](VYR_Window *window) { VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_RESIZED, 100, 100); }),
           Report([](VYR_Window *window) { VYR_SendMouseMotion(0, window, 0, false, 5, 5); }),
           Report([](VYR_Window *window) { VYR_SendMouseButton(0, window, 0, 1, true); }),
           Report([](VYR_Window *window) { VYR_SendMouseWheel(0, window, 0, 0, 1, 0); }),
           Report([](VYR_Window *window) { VYR_SetKeyboardFocus(window); }),
           Report([](VYR_Window *window) { VYR_SendDropfile(window, nullptr, "file"); }),
           Report([](VYR_Window *window) { VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_CLOSE_REQUESTED, 0, 0); }),
       }) {
    VYR_Window *window = Open();
    // Added after Open and removed before the next round, or it would destroy the window while it
    // is being created.
    VYR_AddEventWatch(destroy, nullptr);
    report(window);
    VYR_RemoveEventWatch(destroy, nullptr);
    EXPECT_EQ(Device()->windows, nullptr);
    EXPECT_EQ(VYR_GetKeyboardFocus(), nullptr);
  }
  // Open empties the queue in each round, so this quit comes from the last report, the close
  // request, whose window was destroyed along the way.
  EXPECT_TRUE(VYR_HasEvent(VYR_EVENT_QUIT));
}

TEST_F(WindowEvents, DropsBeginAndEnd) {
  VYR_Window *window = Open();
  auto drop_file = [=] { return VYR_SendDropfile(window, nullptr, "a file"); };
  // The first file also begins the drop; the second finds it begun. With the position and the
  // completion that makes five events.
  EXPECT_TRUE(drop_file());
  EXPECT_TRUE(VYR_SendDropPosition(window, 3, 4));
  EXPECT_TRUE(drop_file());
  EXPECT_TRUE(VYR_SendDropComplete(window));
  auto events = Take();
  ASSERT_EQ(events.size(), 5u);
  EXPECT_EQ(events[0].type, VYR_EVENT_DROP_BEGIN);
  // No position had been reported when the first file came, so it lies at 0. The second takes the
  // 4 from the report before it.
  EXPECT_EQ(events[1].drop.x, 0);
  EXPECT_STREQ(events[3].drop.data, "a file");
  EXPECT_EQ(events[3].drop.y, 4);
  EXPECT_EQ(events[4].type, VYR_EVENT_DROP_COMPLETE);

  // A completion that did not reach the queue once left the next drop without a beginning.
  drop_file();
  VYR_SetEventEnabled(VYR_EVENT_DROP_COMPLETE, false);
  // The disabled event isn't queued, hence false, but the drop still ends and the next file begins
  // a new one.
  EXPECT_FALSE(VYR_SendDropComplete(window));
  Take();
  drop_file();
  EXPECT_EQ(TakeTypes(), Types({VYR_EVENT_DROP_BEGIN, VYR_EVENT_DROP_FILE}));
}

TEST_F(WindowEvents, DisplaysTellOnlyOfNewOrientations) {
  // Belongs to no device; the sender works on the record it is handed.
  VYR_VideoDisplay display = {};
  display.id = 5;
  VYR_SendDisplayEvent(&display, VYR_EVENT_DISPLAY_ORIENTATION, VYR_ORIENTATION_PORTRAIT, 0);
  VYR_SendDisplayEvent(&display, VYR_EVENT_DISPLAY_ORIENTATION, VYR_ORIENTATION_PORTRAIT, 0);
  // An orientation of 0 is dropped as well and doesn't overwrite the portrait.
  VYR_SendDisplayEvent(&display, VYR_EVENT_DISPLAY_ORIENTATION, 0, 0);
  EXPECT_EQ(Take().size(), 1u);
  EXPECT_EQ(display.current_orientation, VYR_ORIENTATION_PORTRAIT);
}

// A driver that waits for its own messages, here for a semaphore.
TEST_F(WindowEvents, ASleepingDriverIsWoken) {
  // Static because the two driver callbacks are plain function pointers and can't capture it.
  static VYR_Semaphore *messages;
  messages = VYR_CreateSemaphore(0);
  Device()->wait_event_timeout = [](VYR_VideoDevice *, int64_t timeout) {
    // The driver gets nanoseconds and the semaphore takes milliseconds: 20,000,000 becomes 20. Any
    // negative time means to wait without end, which is -1 here.
    return int(VYR_WaitSemaphoreTimeout(messages, timeout < 0 ? -1 : int32_t(timeout / 1'000'000)));
  };
  Device()->send_wakeup_event = [](VYR_VideoDevice *, VYR_Window *) { VYR_SignalSemaphore(messages); };
  Open();
  Take();
  // Starts at 1 so that the pusher can send its first event. After that it waits until each event
  // was received, so no second event can cover up a lost wake-up.
  VYR_Semaphore *received = VYR_CreateSemaphore(1);
  VYR_Thread *thread = VYR_CreateThread(
      [](void *semaphore) {
        for (int i = 0; i < 3000; ++i) {
          VYR_WaitSemaphore(static_cast<VYR_Semaphore *>(semaphore));
          // Spreads the pauses over 0 to 2999 turns, so that pushes fall before, during and after
          // the moment the main thread goes to sleep.
          for (std::atomic<int> pause = i * 7 % 3000; pause > 0;) --pause;
          VYR_Event event = {};
          event.type = VYR_EVENT_USER;
          VYR_PushEvent(&event);
        }
        return 0;
      },
      "pusher", received);
  VYR_Event event;
  for (int i = 0; i < 3000; ++i) {
    // Has no timeout, so a wake-up that got lost would hang the test here.
    ASSERT_TRUE(VYR_WaitEvent(&event));
    VYR_SignalSemaphore(received);
  }
  // All events are taken, so wake-ups left in the semaphore must not pass for an event.
  EXPECT_FALSE(VYR_WaitEventTimeout(&event, 20));
  // The pusher uses both semaphores, so it has to end before they are destroyed.
  VYR_WaitThread(thread, nullptr);
  VYR_DestroySemaphore(received);
  VYR_DestroySemaphore(messages);
}

// A watcher that pumped in the middle of a text event once freed the text that was on its way.
TEST_F(WindowEvents, TextsLiveUntilTheirReaderPumps) {
  // Pumps inside the sending of each event, while the text is still on its way to the queue.
  VYR_AddEventWatch([](void *, VYR_Event *) { return VYR_PumpEvents(), true; }, nullptr);
  std::string text(100, 'x');
  VYR_SendDropfile(nullptr, "source", text.c_str());
  // One more pump on this thread, with the event still queued: its text has to survive until the
  // reader takes it.
  VYR_PumpEvents();
  struct Reader {
    std::string expected;
  } reader = {text};
  VYR_Thread *thread = VYR_CreateThread(
      [](void *userdata) {
        auto events = Take(VYR_EVENT_DROP_FILE, VYR_EVENT_DROP_FILE);
        // Compares the characters and not the pointers, as one side is a std::string.
        EXPECT_EQ(events.at(0).drop.data, static_cast<Reader *>(userdata)->expected);
        EXPECT_STREQ(events.at(0).drop.source, "source");
        return 0;
      },
      "reader", &reader);
  // The reader looks into a local variable of this test, so it must end before the test does.
  VYR_WaitThread(thread, nullptr);
}

// What no driver here reports yet.
TEST_F(WindowEvents, PinchesAndDroppedTextsArrive) {
  VYR_Window *window = Open();
  // Begins a drop just as a file does, so the text comes second in the queue.
  EXPECT_TRUE(VYR_SendDroptext(window, "text"));
  EXPECT_TRUE(VYR_SendPinch(VYR_EVENT_PINCH_UPDATE, 5, window, 1.5f));
  VYR_SendLocaleChangedEvent();
  auto events = Take();
  ASSERT_EQ(events.size(), 4u);
  EXPECT_EQ(events[1].type, VYR_EVENT_DROP_TEXT);
  EXPECT_STREQ(events[1].drop.data, "text");
  EXPECT_EQ(events[2].pinch.scale, 1.5f);
  EXPECT_EQ(events[2].pinch.windowid, window->id);
  EXPECT_EQ(events[3].type, VYR_EVENT_LOCALE_CHANGED);
}
