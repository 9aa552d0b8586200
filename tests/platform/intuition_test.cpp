// Screens, windows and their messages, with the user's hands from control_intuition.h.
#include <control.h>
#include <control_intuition.h>
#include <control_workbench.h>
#include <gtest/gtest.h>
#include <proto/clipboard.h>
#include <proto/cybergraphics.h>
#include <proto/dos.h>
#include <proto/gadtools.h>
#include <proto/input.h>
#include <proto/intuition.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <random>
#include <string>
#include <thread>
#include <vector>

namespace {
constexpr uint32_t kFlags = WFLG_SIZEGADGET | WFLG_DRAGBAR | WFLG_DEPTHGADGET | WFLG_CLOSEGADGET | WFLG_SIZEBBOTTOM |
                            WFLG_SIMPLE_REFRESH | WFLG_REPORTMOUSE | WFLG_ACTIVATE | WFLG_RMBTRAP;
constexpr uint32_t kClasses = IDCMP_NEWSIZE | IDCMP_REFRESHWINDOW | IDCMP_MOUSEBUTTONS | IDCMP_MOUSEMOVE |
                              IDCMP_GADGETUP | IDCMP_MENUPICK | IDCMP_CLOSEWINDOW | IDCMP_RAWKEY | IDCMP_ACTIVEWINDOW |
                              IDCMP_INACTIVEWINDOW | IDCMP_CHANGEWINDOW;

intptr_t Word(const void *pointer) { return reinterpret_cast<intptr_t>(pointer); }

struct Seen {
  uint32_t message_class;
  uint16_t code;
  Window *window;
  int x, y;
  uint16_t gadget;
  uintptr_t character;
};

class Intuition : public testing::Test {
 protected:
  void SetUp() override { port = CreateMsgPort(); }
  void TearDown() override {
    DelayWindowChanges(0);
    AdjustWindowSizes(0, 0);
    while (!windows.empty()) Close(windows.back());
    DeleteMsgPort(port);
    MoveMouse(nullptr, 0, 0);
  }

  Window *Open(const char *title, int x, int y, int width, int height, std::vector<TagItem> more = {}) {
    std::vector<TagItem> tags = {{WA_Left, x},
                                 {WA_Top, y},
                                 {WA_InnerWidth, width},
                                 {WA_InnerHeight, height},
                                 {WA_Title, Word(title)},
                                 {WA_UserPort, Word(port)},
                                 {WA_ExtraTitlebarGadgets, ETG_ICONIFY | ETG_JUMP}};
    bool has_flags = false, has_classes = false;
    for (TagItem &tag : more) has_flags |= tag.tag == WA_Flags, has_classes |= tag.tag == WA_IDCMP;
    if (!has_flags) tags.push_back({WA_Flags, kFlags});
    if (!has_classes) tags.push_back({WA_IDCMP, kClasses});
    tags.insert(tags.end(), more.begin(), more.end());
    tags.push_back({TAG_DONE, 0});
    Window *window = OpenWindowTagList(nullptr, tags.data());
    if (window) windows.push_back(window);
    return window;
  }

  void Close(Window *window) {
    std::erase(windows, window);
    CloseWindow(window);
  }

  std::vector<Seen> Read() {
    std::vector<Seen> all;
    while (auto *m = static_cast<IntuiMessage *>(GetMsg(port))) {
      uintptr_t character = 0;
      GetAttr(IMSGA_UCS4, m, &character);
      uint16_t gadget = m->IAddress ? static_cast<Gadget *>(m->IAddress)->GadgetID : 0;
      all.push_back({m->Class, m->Code, m->IDCMPWindow, m->MouseX, m->MouseY, gadget, character});
      ReplyMsg(m);
    }
    return all;
  }
  std::vector<uint32_t> Classes() {
    std::vector<uint32_t> all;
    for (const Seen &seen : Read()) all.push_back(seen.message_class);
    return all;
  }
  using List = std::vector<uint32_t>;

  MsgPort *port;
  std::vector<Window *> windows;
};

int InnerWidth(const Window *w) { return w->Width - w->BorderLeft - w->BorderRight; }
int InnerHeight(const Window *w) { return w->Height - w->BorderTop - w->BorderBottom; }

void Fill(Window *window, uint32_t color) {
  FillPixelArray(window->RPort, 0, 0, uint16_t(window->Width), uint16_t(window->Height), color);
}

TEST_F(Intuition, WindowsAreUsedWithTheMouse) {
  const TagItem classes = {WA_IDCMP, kClasses & ~IDCMP_MOUSEMOVE};
  Window *back = Open("back", 100, 100, 300, 200, {classes});
  Window *front = Open("front", 300, 150, 300, 200, {classes});
  ASSERT_TRUE(back && front);
  EXPECT_EQ(Classes(), (List{IDCMP_ACTIVEWINDOW, IDCMP_INACTIVEWINDOW, IDCMP_ACTIVEWINDOW}));
  EXPECT_TRUE(front->Flags & WFLG_WINDOWACTIVE);

  // A click activates the window under the pointer, and the program gets it too.
  MoveMouseInWindow(back, 10, 20);
  Read();
  PressButton(SELECTDOWN), ReleaseButton(SELECTDOWN);
  std::vector<Seen> seen = Read();
  ASSERT_EQ(seen.size(), 4u);
  EXPECT_TRUE(seen[0].message_class == IDCMP_INACTIVEWINDOW && seen[0].window == front);
  EXPECT_TRUE(seen[1].message_class == IDCMP_ACTIVEWINDOW && seen[1].window == back);
  EXPECT_TRUE(seen[2].code == SELECTDOWN && seen[2].window == back && seen[2].x == back->BorderLeft + 10);
  EXPECT_TRUE(seen[3].code == SELECTUP && seen[3].window == back);

  EXPECT_TRUE(DragWindow(back, WindowPart::kTitleBar, 20, -30));
  EXPECT_EQ(back->LeftEdge, 120);
  EXPECT_EQ(back->TopEdge, 70);
  EXPECT_EQ(Classes(), List{IDCMP_CHANGEWINDOW});
  ASSERT_TRUE(WindowLimits(back, 50, 50, 400, -1));
  EXPECT_TRUE(DragWindow(back, WindowPart::kSizeGadget, 200, 50));
  EXPECT_EQ(back->Width, 400);
  EXPECT_EQ(InnerHeight(back), 250);
  EXPECT_EQ(Classes(), (List{IDCMP_NEWSIZE, IDCMP_CHANGEWINDOW, IDCMP_REFRESHWINDOW}));

  EXPECT_TRUE(ClickWindow(back, WindowPart::kClose));
  EXPECT_TRUE(ClickWindow(back, WindowPart::kIconify));
  EXPECT_TRUE(ClickWindow(back, WindowPart::kNextDisplay));
  seen = Read();
  ASSERT_EQ(seen.size(), 3u);
  EXPECT_EQ(seen[0].message_class, IDCMP_CLOSEWINDOW);
  EXPECT_EQ(seen[1].gadget, ETI_Iconify);
  EXPECT_EQ(seen[2].gadget, ETI_Jump);
  Window *bare = Open("bare", 0, 0, 50, 50, {{WA_Flags, WFLG_BORDERLESS}});
  EXPECT_FALSE(ClickWindow(bare, WindowPart::kClose));
  EXPECT_EQ(bare->Width, 50);

  // What a closed window still had to say is gone.
  ActivateWindow(back);
  TypeText("x");
  Close(back);
  for (const Seen &rest : Read()) EXPECT_NE(rest.window, back);
  EXPECT_TRUE(front->Flags & WFLG_WINDOWACTIVE);
}

TEST_F(Intuition, KeysComeWithQualifiersAndCharacters) {
  Window *window = Open("keys", 0, 50, 100, 100);
  Read();
  TypeText("aB\u20AC");
  std::vector<Seen> seen = Read();
  ASSERT_EQ(seen.size(), 8u);  // with the shift key
  EXPECT_TRUE(seen[0].code == 0x20 && seen[0].character == 'a' && seen[1].code == 0xA0);
  EXPECT_TRUE(seen[2].code == 0x60 && seen[3].code == 0x35 && seen[3].character == 'B' && seen[5].code == 0xE0);
  EXPECT_EQ(seen[6].character, 0x20ACu);

  PressKey(0x63);
  EXPECT_EQ(PeekQualifier(), IEQUALIFIER_CONTROL);
  ReleaseKey(0x63);
  EXPECT_EQ(PeekQualifier(), 0);
  Read();
  TurnWheel(1, -2);
  seen = Read();
  ASSERT_EQ(seen.size(), 3u);
  EXPECT_TRUE(seen[0].code == 0x7B && seen[1].code == 0x7B && seen[2].code == 0x7D);
  EXPECT_EQ(seen[0].window, window);
}

TEST_F(Intuition, WaysOfTheMouseAddUp) {
  Window *window = Open("mouse", 100, 100, 200, 200, {{WA_IDCMP, kClasses | IDCMP_DELTAMOVE}});
  MoveMouseInWindow(window, 0, 0);
  Read();
  for (int i = 0; i < 1000; ++i) MoveMouseBy(-3, 1);  // beyond the left edge
  std::vector<Seen> seen = Read();
  ASSERT_EQ(seen.size(), 1u) << "a slow program gets one message";
  EXPECT_EQ(seen[0].x, -3000);
  EXPECT_EQ(seen[0].y, 1000);
  EXPECT_EQ(window->screen->MouseX, 0);
  EXPECT_EQ(window->MouseX, -100);

  ModifyIDCMP(window, kClasses);
  MoveMouseInWindow(window, 5, 6);
  seen = Read();
  ASSERT_EQ(seen.size(), 1u);
  EXPECT_EQ(seen[0].x, 5 + window->BorderLeft);

  // All events: also a click elsewhere.
  DoMethod(window, WM_ObtainEvents);
  MoveMouse(nullptr, 600, 600);
  PressButton(SELECTDOWN), ReleaseButton(SELECTDOWN);
  EXPECT_EQ(Classes(), (List{IDCMP_MOUSEMOVE, IDCMP_MOUSEBUTTONS, IDCMP_MOUSEBUTTONS}));
  DoMethod(window, WM_ReleaseEvents);
  PressButton(SELECTDOWN), ReleaseButton(SELECTDOWN);
  EXPECT_EQ(Classes(), List{IDCMP_INACTIVEWINDOW});
}

TEST_F(Intuition, SizesAreGrantedLateOrAdjusted) {
  AdjustWindowSizes(8, 10);
  Window *window = Open("late", 10, 30, 325, 239);
  EXPECT_EQ(InnerWidth(window), 320);
  EXPECT_EQ(InnerHeight(window), 230);
  AdjustWindowSizes(0, 0);
  DelayWindowChanges(600'000);
  const TagItem size[] = {{WA_InnerWidth, 400}, {WA_InnerHeight, 300}, {TAG_DONE}},
                left[] = {{WA_Left, 77}, {TAG_DONE}};
  EXPECT_EQ(SetAttrsA(window, size), 0u);
  EXPECT_EQ(SetAttrsA(window, left), 0u);
  EXPECT_EQ(InnerWidth(window), 320);
  DelayWindowChanges(0);  // from now on, also for those that wait
  auto is_granted = [=] { return InnerWidth(window) == 400 && InnerHeight(window) == 300 && window->LeftEdge == 77; };
  for (int ticks = 0; !is_granted() && ticks < 1000; ++ticks) Delay(1);
  EXPECT_TRUE(is_granted());
  Window *large = Open("large", -50, 0, 5000, 100);
  EXPECT_EQ(large->Width, large->screen->Width);
}

TEST_F(Intuition, CustomScreensStayWhileTheyHaveWindows) {
  int number = AddMonitor("Second", 800, 600, "Other");
  ASSERT_GT(number, 0);
  Object **monitors = GetMonitorList(nullptr);
  Object *second = nullptr;
  for (int i = 0; monitors[i]; ++i) {
    uintptr_t name = 0;
    ASSERT_TRUE(GetAttr(MA_MonitorName, monitors[i], &name));
    if (std::string("Second") == reinterpret_cast<const char *>(name)) second = monitors[i];
  }
  FreeMonitorList(monitors);
  ASSERT_TRUE(second);
  Object **modes = GetDisplayModeList(second, nullptr);
  uintptr_t id = 0;
  DimensionInfo size;
  for (Object **mode = modes; *mode; ++mode) {
    MonitorInfo timing;
    ASSERT_TRUE(GetAttr(DMA_ModeID, *mode, &id));
    ASSERT_TRUE(GetDisplayInfoData(FindDisplayInfo(uint32_t(id)), &size, sizeof size, DTAG_DIMS, 0));
    ASSERT_TRUE(GetDisplayInfoData(nullptr, &timing, sizeof timing, DTAG_MNTR, uint32_t(id)));
    EXPECT_NEAR(1 / (timing.TotalRows * timing.TotalColorClocks * 280e-9), 60, 0.005) << size.Nominal.MaxY + 1;
  }
  ASSERT_TRUE(GetAttr(DMA_ModeID, modes[1], &id));
  FreeDisplayModeList(modes);
  ASSERT_TRUE(GetDisplayInfoData(FindDisplayInfo(uint32_t(id)), &size, sizeof size, DTAG_DIMS, 0));

  int32_t error = 0;
  TagItem tags[] = {{SA_Width, size.Nominal.MaxX + 1},
                    {SA_Height, size.Nominal.MaxY + 1},
                    {SA_DisplayID, intptr_t(id)},
                    {SA_Monitor, Word(second)},
                    {SA_Quiet, 1},
                    {SA_ErrorCode, Word(&error)},
                    {TAG_DONE}};
  Window *behind = Open("behind", 0, 0, 100, 100, {{WA_PubScreenName, Word("Other")}});
  Screen *screen = OpenScreenTagList(nullptr, tags);
  ASSERT_TRUE(screen);
  EXPECT_EQ(TakePicture(number).width, size.Nominal.MaxX + 1);
  Window *window = Open("full", 0, 0, screen->Width, screen->Height,
                        {{WA_CustomScreen, Word(screen)}, {WA_Flags, WFLG_BORDERLESS | WFLG_ACTIVATE}});
  EXPECT_FALSE(CloseScreen(screen));
  EXPECT_FALSE(RemoveMonitor("Second"));
  Close(window);
  EXPECT_TRUE(CloseScreen(screen));
  EXPECT_EQ(TakePicture(number).width, 800);
  EXPECT_EQ(ActiveWindow(), behind) << "else the keyboard is dead until the next click";
  Close(behind);

  tags[2].data = 0x12345678;
  EXPECT_FALSE(OpenScreenTagList(nullptr, tags));
  EXPECT_EQ(error, OSERR_UNKNOWNMODE);
  Screen *other = LockPubScreen("Other");
  ASSERT_TRUE(other);
  EXPECT_FALSE(RemoveMonitor("Second"));
  UnlockPubScreen(nullptr, other);
  EXPECT_TRUE(RemoveMonitor("Second"));
  EXPECT_FALSE(LockPubScreen("Other"));
}

TEST_F(Intuition, PicturesShowWhatIsSeen) {
  Window *below = Open("below", 100, 100, 200, 100);
  Window *above = Open("above", 200, 120, 200, 100);
  Fill(below, 0x00112233), Fill(above, 0x00CC8844);
  MoveMouse(nullptr, 0, 0);
  int x = above->LeftEdge + 20, y = above->TopEdge + 50;
  EXPECT_EQ(TakePicture().At(x, y), 0xFFCC8844);
  Picture picture = TakePicture();
  EXPECT_NE(picture.At(above->LeftEdge + 1, y), 0xFFCC8844) << "programs don't draw on borders";
  TagItem opaqueness[] = {{WA_Opaqueness, 0x7FFFFFFF}, {TAG_DONE}};
  EXPECT_EQ(SetAttrsA(above, opaqueness), 0u);
  EXPECT_EQ(TakePicture().At(x, y), 0xFF6E553B);
  opaqueness[0].data = 0;
  SetAttrsA(above, opaqueness);
  EXPECT_EQ(TakePicture().At(x, y), 0xFF112233);

  Window *top = Open("top", x, y, 50, 50, {{WA_StayTop, 1}, {WA_Flags, WFLG_BORDERLESS}});
  Window *bottom = Open("bottom", x, y, 50, 50, {{WA_Flags, WFLG_BORDERLESS | WFLG_BACKDROP}});
  Fill(top, 0xAAAAAA), Fill(bottom, 0xBBBBBB);
  WindowToFront(below), WindowToFront(bottom);
  EXPECT_EQ(TakePicture().At(x, y), 0xFFAAAAAA);
  Close(top);
  EXPECT_EQ(TakePicture().At(x, y), 0xFF112233);

  // The pointer of the program, with its hot spot.
  BitMap *bitmap = AllocBitMap(16, 16, 32, BMF_CLEAR, nullptr);
  RastPort rastport;
  InitRastPort(&rastport);
  rastport.BitMap = bitmap;
  FillPixelArray(&rastport, 3, 4, 1, 1, 0xFF00FF00);
  const TagItem tags[] = {{POINTERA_BitMap, Word(bitmap)}, {POINTERA_XOffset, -3}, {POINTERA_YOffset, -4}, {TAG_DONE}};
  Object *pointer = NewObjectA(nullptr, "pointerclass", tags);
  const TagItem use[] = {{WA_Pointer, Word(pointer)}, {TAG_DONE}}, hide[] = {{WA_PointerType, 2}, {TAG_DONE}};
  SetWindowPointerA(above, use);
  MoveMouse(nullptr, x, y);
  EXPECT_EQ(TakePicture().At(x, y), 0xFF00FF00);
  EXPECT_EQ(TakePicture().At(x + 1, y), 0xFF112233);
  SetWindowPointerA(above, hide);
  EXPECT_EQ(TakePicture().At(x, y), 0xFF112233);
  SetWindowPointerA(above, use);
  DisposeObject(pointer);
  FreeBitMap(bitmap);
  EXPECT_NE(TakePicture().At(x, y), 0xFF00FF00);
}

// Whoever draws only what changed sees the same as one who draws all.
TEST_F(Intuition, ChangesLeaveNothingBehind) {
  int number = AddMonitor("Third", 320, 240, "Small");
  Screen *screen = LockPubScreen("Small");
  ASSERT_TRUE(screen);
  Picture picture = TakePicture(number);
  RefreshPicture(&picture, number);

  for (int i = 0; i < 4; ++i) Open("random", i * 40, i * 30, 90, 70, {{WA_PubScreenName, Word("Small")}});
  std::mt19937 random(7);
  auto below = [&](int limit) { return int(random() % uint32_t(limit)); };
  for (int i = 0; i < 600; ++i) {
    Window *window = windows[size_t(below(4))];
    const TagItem box[] = {{WA_Left, below(400) - 60}, {WA_Top, below(300) - 40}, {TAG_DONE}};
    const TagItem size[] = {{WA_InnerWidth, below(200) + 1}, {WA_InnerHeight, below(200) + 1}, {TAG_DONE}};
    const TagItem opaqueness[] = {{WA_Opaqueness, below(3) ? intptr_t(UINT32_MAX) : below(2) << 30}, {TAG_DONE}};
    switch (below(8)) {
      case 0:
        SetAttrsA(window, box);
        break;
      case 1:
        SetAttrsA(window, size);
        break;
      case 2:
        SetAttrsA(window, opaqueness);
        break;
      case 3:
        WindowToFront(window);
        break;
      case 4:
        ActivateWindow(window);
        break;
      case 5:
        MoveMouse(screen, below(320), below(240));
        break;
      default:
        FillPixelArray(window->RPort, uint16_t(below(90)), uint16_t(below(90)), 30, 30, random());
    }
    if (below(3)) continue;
    RefreshPicture(&picture, number);
    for (uint32_t &pixel : picture.pixels) pixel |= 0xFF000000;
    ASSERT_TRUE(picture.pixels == TakePicture(number).pixels) << "after step " << i;
  }
  FillPixelArray(windows[0]->RPort, 10, 30, 5, 5, 0);
  RefreshPicture(&picture, number);
  EXPECT_EQ(RefreshPicture(&picture, number), 0u);
  while (!windows.empty()) Close(windows.back());
  UnlockPubScreen(nullptr, screen);
  EXPECT_TRUE(RemoveMonitor("Third"));
}

// The user makes the desktop's window small for a moment: windows without a size gadget once stayed small for ever.
TEST_F(Intuition, WindowsReturnToTheirPlaceWithTheScreensSize) {
  const Window *window = Open("kept", 500, 300, 400, 200);
  auto box = [&] { return std::vector<int>{window->LeftEdge, window->TopEdge, window->Width, window->Height}; };
  std::vector<int> before = box();
  int width = window->screen->Width, height = window->screen->Height;
  SetMonitorSize(0, 320, 200);
  EXPECT_LE(window->Width, 320);
  SetMonitorSize(0, width, height);
  EXPECT_EQ(box(), before);
}

TEST_F(Intuition, MenusArePickedByHandAndByKey) {
  Window *window = Open("menus", 200, 200, 200, 100);
  const NewMenu entries[] = {{NM_TITLE, "Project"},
                             {NM_ITEM, "About", "A"},
                             {NM_ITEM, NM_BARLABEL},
                             {NM_ITEM, "Mute", "M", CHECKIT | MENUTOGGLE, 0, port},
                             {}};
  Menu *menu = CreateMenusA(entries, nullptr);
  ASSERT_TRUE(menu && SetMenuStrip(window, menu));
  Read();
  auto picked = [&]() -> MenuItem * {
    for (const Seen &seen : Read())
      if (seen.message_class == IDCMP_MENUPICK) return ItemAddress(menu, seen.code);
    return nullptr;
  };
  EXPECT_TRUE(ChooseMenuItem(window, "Mute"));
  MenuItem *mute = picked();
  ASSERT_TRUE(mute);
  EXPECT_EQ(mute->UserData, port);
  EXPECT_TRUE(mute->Flags & CHECKED);
  PressKey(0x67), PressKey(0x37), ReleaseKey(0x37), ReleaseKey(0x67);
  EXPECT_EQ(picked(), mute);
  EXPECT_FALSE(mute->Flags & CHECKED);

  // With the menu button, when the program doesn't want it for itself.
  MoveMouse(nullptr, 20, 5);
  PressButton(MENUDOWN);
  EXPECT_EQ(picked(), nullptr);
  ReleaseButton(MENUDOWN);
  window->Flags &= ~WFLG_RMBTRAP;
  PressButton(MENUDOWN);
  int y = window->screen->BarHeight + 12;
  MoveMouse(nullptr, 20, y);
  ReleaseButton(MENUDOWN);
  EXPECT_EQ(picked(), menu->FirstItem);
  ClearMenuStrip(window);
  FreeMenus(menu);
}

TEST_F(Intuition, RequestersWaitForTheUser) {
  Window *window = Open("parent", 100, 100, 200, 100);
  EasyStruct request;
  request.es_Title = "Question";
  request.es_TextFormat = "%s: %ld %%";
  request.es_GadgetFormat = "Yes|No|Cancel";
  const uintptr_t arguments[] = {uintptr_t(Word("Disk")), 95};
  std::string text;
  OnRequester(
      [](void *data, const ShownRequester &shown) {
        *static_cast<std::string *>(data) = shown.text;
        return 2;
      },
      &text);
  EXPECT_EQ(EasyRequestArgs(window, &request, nullptr, arguments), 2);
  EXPECT_EQ(text, "Disk: 95 %");
  // Programs once waited for ever where nobody can see them.
  OnRequester(nullptr, nullptr);
  EXPECT_EQ(EasyRequestArgs(window, &request, nullptr, arguments), 0);
  OnRequester([](void *, const ShownRequester &) { return -1; }, nullptr);

  std::atomic<int> answer = -1;
  std::thread asker([&] { answer = EasyRequestArgs(window, &request, nullptr, arguments); });
  while (!FindWindow("Question")) std::this_thread::yield();
  EXPECT_FALSE(window->Flags & WFLG_WINDOWACTIVE);
  PressKey(0x45), ReleaseKey(0x45);  // Escape is the rightmost button
  asker.join();
  EXPECT_EQ(answer, 0);
  EXPECT_TRUE(window->Flags & WFLG_WINDOWACTIVE);
  OnRequester(nullptr, nullptr);
}

// Programs draw while the user sizes their windows.
TEST_F(Intuition, TasksDrawWhileTheUserWorks) {
  Window *window = Open("busy", 50, 50, 300, 200);
  std::atomic<bool> stop = false;
  std::vector<std::thread> tasks;
  for (int i = 0; i < 2; ++i)
    tasks.emplace_back([&, i] {
      std::vector<uint32_t> pixels(300 * 200, uint32_t(i));
      while (!stop)
        WritePixelArray(pixels.data(), 0, 0, 1200, window->RPort, uint16_t(window->BorderLeft),
                        uint16_t(window->BorderTop), 300, 200, RECTFMT_ARGB);
    });
  for (int i = 0; i < 100; ++i) {
    DragWindow(window, WindowPart::kSizeGadget, i % 2 ? 60 : -60, i % 2 ? 30 : -30);
    TakePicture();
    Read();
  }
  stop = true;
  for (auto &task : tasks) task.join();
  EXPECT_EQ(InnerWidth(window), 300);
}

// Sanitizers want no threads beside a fork, or have locks of their own, which may stay taken in the new process.
#if !defined __SANITIZE_THREAD__ && !defined __SANITIZE_ADDRESS__
// A lock that another thread held at that moment once was never free again in the new process.
TEST_F(Intuition, ForkedProcessesFindItsLocksFree) {
  void (*const uses[])() = {
      [] { Forbid(), Permit(); },
      [] { TakePicture(); },
      [] { UnlockPubScreen(nullptr, LockPubScreen(nullptr)); },
      [] { SendBrokerCommand(nullptr, 0); },
      [] { OpenAppIcon(nullptr); },
      [] {  // as a library that is closed
        IOClipReq request = {};
        OpenDevice("clipboard.device", 0, &request, 0);
        request.command = CBD_CHANGEHOOK;
        Forbid();
        DoIO(&request);
        Permit();
        CloseDevice(&request);
      },
  };
  std::atomic<bool> stop = false;
  std::vector<std::thread> threads;
  for (auto *use : uses) {
    threads.emplace_back([&stop, use] {
      // Who never pauses may keep a lock from the fork for minutes.
      for (; !stop; std::this_thread::sleep_for(std::chrono::microseconds(100))) use();
    });
  }
  int status = 0;
  for (int i = 0; i < 50 && !status; ++i) {
    const pid_t child = fork();
    if (!child) {
      alarm(60);
      for (auto *use : uses) use();
      _exit(0);
    }
    waitpid(child, &status, 0);
  }
  EXPECT_EQ(status, 0);
  stop = true;
  for (auto &thread : threads) thread.join();
}
#endif
}  // namespace
