// Windows as applications use them, on the driver without a screen: one display of 1024 x 768.
#include <control_intuition.h>
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "../sweep.h"

// Opens, moves, sizes, hides and destroys windows and compares their places, flags, surfaces and
// events with what is expected. SetUp names the dummy driver before it starts video, as the choice
// is made at the start; PlaceOf and TakeEvents read the results, and CreateAt opens a window at a
// given place. The later tests register watchers that run in the middle of a call and destroy
// windows or end video there, so pointers held across such a call may be dead. Windows that a test
// leaves open end with VYR_Quit in TearDown.
class Windows : public testing::Test {
 protected:
  void SetUp() override {
    VYR_SetHint("VYR_VIDEO_DRIVER", "dummy");
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
  }
  void TearDown() override {
    VYR_Quit();
    VYR_ResetHints();
  }

  struct Place {
    int x, y, w, h;
    bool operator==(const Place &) const = default;
  };
  static Place PlaceOf(VYR_Window *window) {
    Place place = {};
    VYR_GetWindowPosition(window, &place.x, &place.y);
    VYR_GetWindowSize(window, &place.w, &place.h);
    return place;
  }
  static std::vector<uint32_t> TakeEvents() {
    std::vector<uint32_t> types;
    VYR_Event event;
    while (VYR_PeepEvents(&event, 1, VYR_GET_EVENTS, VYR_EVENT_WINDOW_SHOWN, VYR_EVENT_WINDOW_HDR_STATE_CHANGED) == 1)
      types.push_back(event.type);
    return types;
  }
  static VYR_Window *CreateAt(int x, int y, int w, int h) {
    VYR_PropertiesID properties = VYR_CreateProperties();
    VYR_SetNumberProperty(properties, "VYR.window.create.x", x);
    VYR_SetNumberProperty(properties, "VYR.window.create.y", y);
    VYR_SetNumberProperty(properties, "VYR.window.create.width", w);
    VYR_SetNumberProperty(properties, "VYR.window.create.height", h);
    VYR_Window *window = VYR_CreateWindowWithProperties(properties);
    VYR_DestroyProperties(properties);
    return window;
  }
};

TEST_F(Windows, OpenWhereTheyShould) {
  const int centred = VYR_WINDOWPOS_CENTERED, undefined = VYR_WINDOWPOS_UNDEFINED;
  VYR_SetHint("VYR_DISPLAY_USABLE_BOUNDS", "0,100,1024,600");
  // Centred in the usable part, 200 x 100 gives x = (1024 - 200) / 2 = 412 and y = 100 + (600 -
  // 100) / 2 = 350. On the whole display, 1000 x 700 gives (1024 - 1000) / 2 = 12 and (768 - 700)
  // / 2 = 34. Display 999 doesn't exist and gives way to the one there is, and sizes below 1
  // become 1.
  const struct {
    int x, y, w, h;
    Place expected;
  } cases[] = {
      {centred, 7, 200, 100, {412, 7, 200, 100}},
      {undefined, undefined, 200, 100, {412, 350, 200, 100}},
      {VYR_WINDOWPOS_CENTERED_DISPLAY(999), centred, 200, 100, {412, 350, 200, 100}},
      {centred, centred, 1000, 700, {12, 34, 1000, 700}},  // too high for the usable part: on the whole display
      {-5, -6, 0, -3, {-5, -6, 1, 1}},
  };
  for (const auto &c : cases) {
    VYR_Window *window = CreateAt(c.x, c.y, c.w, c.h);
    ASSERT_TRUE(window) << VYR_GetError();
    EXPECT_EQ(PlaceOf(window), c.expected) << c.x;
    // Moved away first, so that the next call has to work out the same place again and can't pass
    // by doing nothing.
    EXPECT_TRUE(VYR_SetWindowPosition(window, 3, 4));
    EXPECT_TRUE(VYR_SetWindowPosition(window, c.x, c.y));
    if (c.x != undefined) {
      EXPECT_EQ(PlaceOf(window), c.expected) << c.x;
    }
    VYR_DestroyWindow(window);
  }
}

TEST_F(Windows, RefuseWhatCannotBe) {
  const struct {
    VYR_WindowFlags flags;
    const char *message;
  } cases[] = {
      {VYR_WINDOW_MODAL, "Modal windows must specify a parent window"},
      {VYR_WINDOW_TOOLTIP, "That operation is not supported"},
      {VYR_WINDOW_OPENGL | VYR_WINDOW_VULKAN, "Conflicting window graphics flags specified: 0x10000002"},
      {VYR_WINDOW_METAL,
       "Metal support is either not configured in VYR or not available in current VYR video driver (dummy) or "
       "platform"},
  };
  for (const auto &c : cases) {
    EXPECT_FALSE(VYR_CreateWindow("", 10, 10, c.flags));
    EXPECT_STREQ(VYR_GetError(), c.message);
  }
  EXPECT_FALSE(VYR_CreatePopupWindow(nullptr, 0, 0, 10, 10, 0));
  EXPECT_FALSE(VYR_GetWindowFromID(0));
  EXPECT_STREQ(VYR_GetError(), "Invalid window ID");
  EXPECT_FALSE(VYR_SetWindowTitle(nullptr, ""));
  EXPECT_STREQ(VYR_GetError(), "Invalid window");
  VYR_Quit();
  EXPECT_FALSE(VYR_SetWindowTitle(nullptr, ""));
  EXPECT_STREQ(VYR_GetError(), "Video subsystem has not been initialized");
}

TEST_F(Windows, AreFound) {
  int count = -1;
  // The list is a block that the caller frees. Without windows it still exists and holds just the
  // null that ends it.
  std::unique_ptr<VYR_Window *, decltype(&VYR_FreeMemory)> none(VYR_GetWindows(&count), VYR_FreeMemory);
  EXPECT_EQ(count, 0);
  EXPECT_FALSE(none.get()[0]);
  VYR_Window *first = VYR_CreateWindow("Ä title", 10, 10, 0), *second = VYR_CreateWindow(nullptr, 10, 10, 0);
  std::unique_ptr<VYR_Window *, decltype(&VYR_FreeMemory)> both(VYR_GetWindows(&count), VYR_FreeMemory);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(both.get()[0], second);
  EXPECT_EQ(both.get()[1], first);
  EXPECT_EQ(VYR_GetWindowFromID(VYR_GetWindowID(first)), first);
  EXPECT_STREQ(VYR_GetWindowTitle(first), "Ä title");
  EXPECT_STREQ(VYR_GetWindowTitle(second), "");
}

TEST_F(Windows, KeepToTheirLimits) {
  VYR_Window *window = VYR_CreateWindow("", 300, 300, VYR_WINDOW_RESIZABLE);
  // An aspect is width / height, and 0 sets no limit. 800 x 200 has 4, so a maximum of 2 cuts the
  // width to 200 * 2 = 400; 100 x 100 has 1, so a minimum of 2 cuts the height to 100 / 2 = 50.
  // With 0.01 the width would be 10 * 0.01 = 0.1, but it stays at least 1.
  const struct {
    float min_aspect, max_aspect;
    int min_w, min_h, max_w, max_h, w, h;
    Place expected;
  } cases[] = {
      {0, 0, 0, 0, 0, 0, 800, 200, {0, 0, 800, 200}},   {0, 2, 0, 0, 0, 0, 800, 200, {0, 0, 400, 200}},
      {2, 0, 0, 0, 0, 0, 100, 100, {0, 0, 100, 50}},    {0, 0, 50, 60, 70, 0, 10, 10, {0, 0, 50, 60}},
      {0, 0, 50, 60, 70, 0, 900, 900, {0, 0, 70, 900}}, {0, 0.01f, 0, 0, 0, 0, 10, 10, {0, 0, 1, 10}},
  };
  for (const auto &c : cases) {
    EXPECT_TRUE(VYR_SetWindowMinimumSize(window, 0, 0));
    EXPECT_TRUE(VYR_SetWindowMaximumSize(window, c.max_w, c.max_h));
    EXPECT_TRUE(VYR_SetWindowMinimumSize(window, c.min_w, c.min_h));
    EXPECT_TRUE(VYR_SetWindowAspectRatio(window, c.min_aspect, c.max_aspect));
    EXPECT_TRUE(VYR_SetWindowSize(window, c.w, c.h));
    Place place = PlaceOf(window);
    EXPECT_EQ(place.w, c.expected.w);
    EXPECT_EQ(place.h, c.expected.h);
  }
  EXPECT_TRUE(VYR_SetWindowMaximumSize(window, 5, 0));
  EXPECT_FALSE(VYR_SetWindowMinimumSize(window, 10, 10));
  EXPECT_STREQ(VYR_GetError(), "VYR_SetWindowMinimumSize(): Tried to set minimum size larger than maximum size");
  EXPECT_FALSE(VYR_SetWindowSize(window, 10, 0));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'h' is invalid");
}

TEST_F(Windows, GoAndComeWithTheirParent) {
  VYR_PropertiesID properties = VYR_CreateProperties();
  VYR_Window *parent = VYR_CreateWindow("", 10, 10, 0), *children[3];
  VYR_SetPointerProperty(properties, "VYR.window.create.parent", parent);
  for (VYR_Window *&child : children) child = VYR_CreateWindowWithProperties(properties);
  VYR_DestroyProperties(properties);
  VYR_HideWindow(children[1]);
  // One letter for each child in order, h for hidden and s for shown.
  auto hidden = [&] {
    std::string flags;
    for (VYR_Window *child : children) flags += VYR_GetWindowFlags(child) & VYR_WINDOW_HIDDEN ? 'h' : 's';
    return flags;
  };
  EXPECT_EQ(hidden(), "shs");
  VYR_HideWindow(parent);
  EXPECT_EQ(hidden(), "hhh");
  // With the parent hidden, nothing changes at once: the calls only settle who comes back with it.
  // The second child now does, the third doesn't, hence ssh below.
  VYR_ShowWindow(children[1]);
  VYR_HideWindow(children[2]);
  EXPECT_EQ(hidden(), "hhh");
  VYR_ShowWindow(parent);
  EXPECT_EQ(hidden(), "ssh");

  VYR_SetHint("VYR_INVALID_PARAM_CHECKS", "1");  // the MorphOS driver does so
  VYR_DestroyWindow(parent);
  VYR_DestroyWindow(children[0]);  // once it was freed twice
  int destroyed = 0;
  for (uint32_t type : TakeEvents()) destroyed += type == VYR_EVENT_WINDOW_DESTROYED;
  EXPECT_EQ(destroyed, 4);
}

TEST_F(Windows, FillTheScreenAndReturn) {
  VYR_Window *window = CreateAt(30, 40, 200, 100);
  // Drops the events of the opening, so that the first one left below comes from the change to
  // full screen.
  TakeEvents();
  EXPECT_TRUE(VYR_SetWindowFullscreen(window, true));
  EXPECT_TRUE(VYR_GetWindowFlags(window) & VYR_WINDOW_FULLSCREEN);
  EXPECT_EQ(PlaceOf(window), (Place{0, 0, 1024, 768}));
  EXPECT_EQ(TakeEvents().front(), uint32_t(VYR_EVENT_WINDOW_ENTER_FULLSCREEN));
  EXPECT_TRUE(VYR_SetWindowFullscreen(window, false));
  EXPECT_EQ(PlaceOf(window), (Place{30, 40, 200, 100}));

  VYR_HideWindow(window);
  // A hidden window only remembers the wish: it keeps its place until it is shown, and then fills
  // the display.
  EXPECT_TRUE(VYR_SetWindowFullscreen(window, true));
  EXPECT_EQ(PlaceOf(window), (Place{30, 40, 200, 100}));
  VYR_ShowWindow(window);
  EXPECT_EQ(PlaceOf(window), (Place{0, 0, 1024, 768}));

  VYR_DisplayMode mode = {};
  mode.w = 640, mode.h = 480;
  EXPECT_FALSE(VYR_SetWindowFullscreenMode(window, &mode));
  EXPECT_STREQ(VYR_GetError(), "Invalid fullscreen display mode");

  VYR_Window *other = VYR_CreateWindow("", 10, 10, VYR_WINDOW_FULLSCREEN);
  EXPECT_EQ(PlaceOf(other), (Place{0, 0, 1024, 768}));
  VYR_SetWindowFullscreen(other, false);
  // It was opened without a place of its own, so it goes to the middle: (1024 - 10) / 2 = 507 and
  // (768 - 10) / 2 = 379.
  EXPECT_EQ(PlaceOf(other), (Place{507, 379, 10, 10}));
}

// On real screens, side by side.
TEST_F(Windows, GoToOtherMonitorsAndReturn) {
  VYR_Quit();
  VYR_SetHint("VYR_VIDEO_DRIVER", "MorphOS");
  morphos::AddMonitor("Beside", 1024, 768, "Beside");
  ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
  int count;
  std::unique_ptr<VYR_DisplayID, decltype(&VYR_FreeMemory)> displays(VYR_GetDisplays(&count), VYR_FreeMemory);
  VYR_DisplayID other = displays.get()[count - 1];
  VYR_Rect bounds;
  VYR_GetDisplayBounds(other, &bounds);

  VYR_Window *window = CreateAt(30, 40, 200, 100);
  // There and back: x = 30 lies on the first display again. A move between displays still has to
  // give one moved event, not one for each step.
  for (int x : {bounds.x + 50, 30}) {
    TakeEvents();
    EXPECT_TRUE(VYR_SetWindowPosition(window, x, 40));
    EXPECT_EQ(PlaceOf(window), (Place{x, 40, 200, 100}));
    EXPECT_EQ(VYR_GetDisplayForWindow(window) == other, x != 30);
    auto events = TakeEvents();
    EXPECT_EQ(std::count(events.begin(), events.end(), VYR_EVENT_WINDOW_MOVED), 1);
  }
  VYR_DisplayMode mode;
  ASSERT_TRUE(VYR_GetClosestFullscreenDisplayMode(other, 640, 480, 0, false, &mode)) << VYR_GetError();
  EXPECT_TRUE(VYR_SetWindowFullscreenMode(window, &mode));
  EXPECT_TRUE(VYR_SetWindowFullscreen(window, true)) << VYR_GetError();
  EXPECT_EQ(PlaceOf(window), (Place{bounds.x, bounds.y, 640, 480}));
  EXPECT_TRUE(VYR_SetWindowFullscreen(window, false)) << VYR_GetError();
  EXPECT_EQ(PlaceOf(window), (Place{30, 40, 200, 100}));

  // While its monitor shows a small picture, the other one is nearer to where it came from.
  EXPECT_TRUE(VYR_SetWindowPosition(window, bounds.x - 210, 40));
  // The window is 200 wide and ends 10 left of the other display. If that starts at 1024, x is
  // 814, which lies outside a picture 640 wide, yet the window has to come back there.
  ASSERT_TRUE(VYR_GetClosestFullscreenDisplayMode(VYR_GetPrimaryDisplay(), 640, 480, 0, false, &mode));
  EXPECT_TRUE(VYR_SetWindowFullscreenMode(window, &mode));
  EXPECT_TRUE(VYR_SetWindowFullscreen(window, true)) << VYR_GetError();
  EXPECT_TRUE(VYR_SetWindowFullscreen(window, false)) << VYR_GetError();
  EXPECT_EQ(PlaceOf(window), (Place{bounds.x - 210, 40, 200, 100}));
  VYR_Quit();
  EXPECT_TRUE(morphos::RemoveMonitor("Beside"));
}

TEST_F(Windows, HidingOneLeavesTheOthersFocus) {
  VYR_Window *first = VYR_CreateWindow("", 10, 10, 0), *second = VYR_CreateWindow("", 10, 10, 0);
  EXPECT_EQ(VYR_GetKeyboardFocus(), second);
  VYR_HideWindow(first);
  VYR_DestroyWindow(first);
  EXPECT_EQ(VYR_GetKeyboardFocus(), second);
  VYR_HideWindow(second);
  EXPECT_FALSE(VYR_GetKeyboardFocus());
}

TEST_F(Windows, HaveASurface) {
  VYR_Window *window = VYR_CreateWindow("", 40, 30, 0);
  EXPECT_FALSE(VYR_UpdateWindowSurface(window));
  VYR_Surface *surface = VYR_GetWindowSurface(window);
  ASSERT_TRUE(surface) << VYR_GetError();
  EXPECT_EQ(surface->w, 40);
  EXPECT_EQ(surface->h, 30);
  VYR_DestroySurface(surface);  // not the application's
  EXPECT_TRUE(VYR_ClearSurface(surface, 1, 1, 1, 1));
  EXPECT_TRUE(VYR_UpdateWindowSurface(window));
  EXPECT_EQ(VYR_GetWindowSurface(window), surface);

  VYR_SetWindowSize(window, 50, 60);
  // The old surface is still there but has the wrong size: the window says it has one, yet refuses
  // to show it until a new one is asked for.
  EXPECT_TRUE(VYR_WindowHasSurface(window));
  EXPECT_FALSE(VYR_UpdateWindowSurface(window));
  EXPECT_STREQ(VYR_GetError(), "Window surface is invalid, please call VYR_GetWindowSurface() to get a new surface");
  surface = VYR_GetWindowSurface(window);
  EXPECT_EQ(surface->w, 50);

  // Who draws while the event is on its way gets the new one, and keeps it.
  auto draw = [](void *drawn, VYR_Event *event) {
    if (event->type == VYR_EVENT_WINDOW_RESIZED)
      *static_cast<VYR_Surface **>(drawn) = VYR_GetWindowSurface(VYR_GetWindowFromID(event->window.windowid));
    return true;
  };
  // The watcher runs inside VYR_SetWindowSize and asks for the surface there. The rest of that
  // call must not drop it again, so it is still current and 70 wide afterwards.
  VYR_AddEventWatch(draw, &surface);
  VYR_SetWindowSize(window, 70, 80);
  VYR_RemoveEventWatch(draw, &surface);
  EXPECT_EQ(surface->w, 70);
  EXPECT_TRUE(VYR_UpdateWindowSurface(window));
  EXPECT_EQ(VYR_GetWindowSurface(window), surface);

  EXPECT_TRUE(VYR_DestroyWindowSurface(window));
  EXPECT_FALSE(VYR_WindowHasSurface(window));

  // Their clean-ups once freed them twice, or the window that was at work.
  for (auto *clean_up : {+[](VYR_Window *window) { VYR_DestroyWindowSurface(window); }, +VYR_DestroyWindow}) {
    // Two clean-ups with three uses make six pairs. The first use needs the new size, or it would
    // get the same surface back and free nothing. The + turns a lambda without captures into a
    // plain function pointer, so that the list has one type.
    for (auto *use : {+[](VYR_Window *window) { VYR_SetWindowSize(window, 30, 30), VYR_GetWindowSurface(window); },
                      +[](VYR_Window *window) { VYR_DestroyWindowSurface(window); }, +VYR_DestroyWindow}) {
      window = VYR_CreateWindow("", 20, 20, 0);
      auto call = [](void *clean_up, void *window) {
        reinterpret_cast<void (*)(VYR_Window *)>(clean_up)(static_cast<VYR_Window *>(window));
      };
      // Runs when the surface is freed, thus in the middle of the use below, and calls into the
      // same window again.
      VYR_SetPointerPropertyWithCleanup(VYR_GetSurfaceProperties(VYR_GetWindowSurface(window)), "own", window, call,
                                        reinterpret_cast<void *>(clean_up));
      use(window);
    }
  }
}

// A watcher that destroys a window in the middle of what sends the event.
struct Killer {
  uint32_t type;
  VYR_Window *victim = nullptr;  // null: the window of the event
  int calls = 0;

  // Watches for as long as it lives, with its own address as the watcher's data, so it must stay
  // where it was made.
  Killer(uint32_t t, VYR_Window *window = nullptr) : type(t), victim(window) { VYR_AddEventWatch(Watch, this); }
  ~Killer() { VYR_RemoveEventWatch(Watch, this); }
  static bool Watch(void *userdata, VYR_Event *event) {
    auto *killer = static_cast<Killer *>(userdata);
    // Only the first event of the type destroys; later ones are just counted. Destroying sends
    // events itself, so without the count a killer for destroyed windows could call itself on and
    // on.
    if (event->type != killer->type || killer->calls++) return true;
    VYR_DestroyWindow(killer->victim ? killer->victim : VYR_GetWindowFromID(event->window.windowid));
    return true;
  }
};

TEST_F(Windows, MayBeDestroyedByWatchers) {
  for (uint32_t type : {VYR_EVENT_WINDOW_SHOWN, VYR_EVENT_WINDOW_FOCUS_GAINED, VYR_EVENT_WINDOW_PIXEL_SIZE_CHANGED,
                        VYR_EVENT_WINDOW_ENTER_FULLSCREEN}) {
    Killer killer(type);
    // Each of these events is sent while the window is still being created. It is gone before the
    // call returns, so the call has to return null instead of its pointer.
    EXPECT_FALSE(VYR_CreateWindow("", 10, 10, VYR_WINDOW_FULLSCREEN)) << std::hex << type;
    EXPECT_EQ(killer.calls, 1);
  }
  for (uint32_t type : {VYR_EVENT_WINDOW_ENTER_FULLSCREEN, VYR_EVENT_WINDOW_MOVED, VYR_EVENT_WINDOW_RESIZED}) {
    VYR_Window *window = VYR_CreateWindow("", 10, 10, 0);
    VYR_WindowID id = VYR_GetWindowID(window);
    Killer killer(type);
    VYR_SetWindowFullscreen(window, true);
    EXPECT_FALSE(VYR_GetWindowFromID(id)) << std::hex << type;
  }
  VYR_Window *parent = VYR_CreateWindow("", 10, 10, 0);
  VYR_PropertiesID properties = VYR_CreateProperties();
  VYR_SetPointerProperty(properties, "VYR.window.create.parent", parent);
  for (VYR_Window *victim : {static_cast<VYR_Window *>(nullptr), parent}) {
    VYR_Window *window = VYR_CreateWindowWithProperties(properties);
    Killer killer(VYR_EVENT_WINDOW_DESTROYED, victim);
    VYR_DestroyWindow(window);
    // In the first round the child's own event destroys it once more, which sends no second one.
    // In the next the parent is destroyed in the child's event and sends its own, which makes 2.
    EXPECT_EQ(killer.calls, victim ? 2 : 1);
  }
  // A child that came so late once outlived its parent.
  auto bear = [](void *data, VYR_Event *event) {
    if (event->type == VYR_EVENT_WINDOW_DESTROYED)
      EXPECT_FALSE(VYR_CreateWindowWithProperties(*static_cast<VYR_PropertiesID *>(data)));
    return true;
  };
  parent = VYR_CreateWindow("", 10, 10, 0);
  VYR_SetPointerProperty(properties, "VYR.window.create.parent", parent);
  VYR_AddEventWatch(bear, &properties);
  // The watcher tries to open a child while the parent is on its way out, and that has to fail.
  VYR_DestroyWindow(parent);
  VYR_RemoveEventWatch(bear, &properties);
  VYR_DestroyProperties(properties);
  int count;
  VYR_FreeMemory(VYR_GetWindows(&count));
  EXPECT_EQ(count, 0);
}

TEST_F(Windows, MayTakeAllOfVideoWithThem) {
  auto quit = [](void *type, VYR_Event *event) {
    if (event->type == *static_cast<uint32_t *>(type)) VYR_QuitSubSystem(VYR_INIT_VIDEO);
    return true;
  };
  // Keeps events running on their own account, so that they and the watcher outlast the end of
  // video.
  VYR_Init(VYR_INIT_EVENTS);
  for (uint32_t type : {VYR_EVENT_WINDOW_DESTROYED, VYR_EVENT_WINDOW_SHOWN, VYR_EVENT_WINDOW_ENTER_FULLSCREEN}) {
    VYR_Window *window = VYR_CreateWindow("", 10, 10, 0);
    VYR_HideWindow(window);
    VYR_AddEventWatch(quit, &type);
    VYR_ShowWindow(window);
    // Each step runs only while video does, as the window goes with it. The shown event ends it in
    // the step above, the full screen event here and the destroyed event in the last step.
    if (VYR_GetCurrentVideoDriver()) VYR_SetWindowFullscreen(window, true);
    if (VYR_GetCurrentVideoDriver()) VYR_DestroyWindow(window);
    EXPECT_FALSE(VYR_GetCurrentVideoDriver()) << std::hex << type;
    VYR_RemoveEventWatch(quit, &type);
    VYR_Init(VYR_INIT_VIDEO);
  }
}

TEST_F(Windows, SurviveEveryLackOfMemory) {
  SweepAllocations([] {
    // Setting the hint can fail for lack of memory too, so its result counts.
    if (!VYR_SetHint("VYR_VIDEO_DRIVER", "dummy") || !VYR_Init(VYR_INIT_VIDEO)) return false;
    VYR_Window *window = VYR_CreateWindow("title", 64, 48, 0);
    bool done = window && VYR_GetWindowSurface(window) && VYR_UpdateWindowSurface(window);
    VYR_DestroyWindow(window);
    return done;
  });
}
