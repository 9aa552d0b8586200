// The desktop around the windows: what programs hear of the user's drops, icons, commands and closing screens, and the
// small libraries that turn keys, texts and lists into what Intuition shows.
#include <control_exec.h>
#include <control_intuition.h>
#include <control_workbench.h>
#include <gtest/gtest.h>
#include <proto/charsets.h>
#include <proto/commodities.h>
#include <proto/gadtools.h>
#include <proto/input.h>
#include <proto/keymap.h>
#include <proto/muimaster.h>
#include <proto/screennotify.h>
#include <proto/workbench.h>

#include <memory>
#include <string>
#include <thread>

namespace {
using Port = std::unique_ptr<MsgPort, decltype(&DeleteMsgPort)>;
Port MakePort() { return Port(CreateMsgPort(), DeleteMsgPort); }

template <class Record>
Record *Next(const Port &port) {
  return static_cast<Record *>(GetMsg(port.get()));
}

struct OpenWindow {
  Window *window;
  OpenWindow() {
    const TagItem tags[] = {{WA_Left, 50}, {WA_Top, 50}, {WA_InnerWidth, 200}, {WA_InnerHeight, 100}, {TAG_DONE, 0}};
    window = OpenWindowTagList(nullptr, tags);
  }
  ~OpenWindow() { CloseWindow(window); }
};

TEST(Workbench, DropsArriveAsLocksAndNames) {
  FileLock *folder = CreateDir("RAM:Dropped");
  ASSERT_TRUE(folder);
  UnLock(folder);
  Close(Open("RAM:Dropped/12:30.txt", MODE_NEWFILE));
  OpenWindow target, other;
  Port port = MakePort();
  AppWindow *drop = AddAppWindowA(5, 77, target.window, port.get(), nullptr);
  ASSERT_TRUE(drop);

  const char *missing = "RAM:Dropped/none", *paths[] = {"RAM:Dropped/12:30.txt", "RAM:Dropped", nullptr, missing};
  EXPECT_FALSE(DropFiles(target.window, &missing, 1, 0, 0));
  EXPECT_FALSE(DropFiles(other.window, paths, 4, 0, 0));
  ASSERT_TRUE(DropFiles(target.window, paths, 4, 11, 12));
  auto *message = Next<AppMessage>(port);
  ASSERT_TRUE(message);
  EXPECT_EQ(message->kind, AMTYPE_APPWINDOW);
  EXPECT_EQ(message->user_data, 77u);
  EXPECT_EQ(message->mouse_x, 11);
  ASSERT_EQ(message->argument_count, 3);
  for (int i = 0; i < 2; ++i) {
    char path[1000];
    ASSERT_TRUE(NameFromLock(message->arguments[i].lock, path, sizeof path));
    ASSERT_TRUE(AddPart(path, message->arguments[i].name, sizeof path));
    FileLock *dropped = Lock(paths[i], ACCESS_READ), *named = Lock(path, ACCESS_READ);
    EXPECT_EQ(SameLock(dropped, named), 0) << path;
    UnLock(dropped);
    UnLock(named);
  }
  EXPECT_FALSE(message->arguments[2].lock);
  ReplyMsg(message);

  EXPECT_TRUE(RemoveAppWindow(drop));
  EXPECT_FALSE(DropFiles(target.window, paths, 4, 0, 0));
  EXPECT_TRUE(DeleteFile("RAM:Dropped/12:30.txt"));  // the lock went back with the message
  EXPECT_TRUE(DeleteFile("RAM:Dropped"));
}

TEST(Workbench, IconsAreUsedByDoubleClick) {
  Port port = MakePort();
  EXPECT_FALSE(GetDiskObject("RAM:NoSuchProgram"));
  DiskObject *picture = GetDiskObject("ENVARC:Sys/def_Any");
  ASSERT_TRUE(picture);
  MoveMouse(nullptr, 0, 0);  // where it is at the end
  Picture before = TakePicture();
  AppIcon *icon = AddAppIconA(3, 99, "Painter", port.get(), nullptr, picture, nullptr);
  ASSERT_TRUE(icon);
  EXPECT_EQ(CountAppIcons(), 1);
  EXPECT_FALSE(OpenAppIcon("Writer"));
  EXPECT_TRUE(OpenAppIcon("Painter"));
  auto *message = Next<AppMessage>(port);
  ASSERT_TRUE(message);
  EXPECT_EQ(message->kind, AMTYPE_APPICON);
  EXPECT_EQ(message->user_data, 99u);
  EXPECT_EQ(message->argument_count, 0);
  ReplyMsg(message);

  Picture with = TakePicture();  // where the user sees it
  size_t place = 0;
  while (place < with.pixels.size() && with.pixels[place] == before.pixels[place]) ++place;
  ASSERT_LT(place, with.pixels.size());
  MoveMouse(nullptr, int(place) % with.width + 4, int(place) / with.width + 4);
  for (int i = 0; i < 2; ++i) PressButton(SELECTDOWN), ReleaseButton(SELECTDOWN);
  WaitPort(port.get());
  ReplyMsg(Next<AppMessage>(port));
  MoveMouse(nullptr, 0, 0);
  EXPECT_TRUE(RemoveAppIcon(icon));
  EXPECT_EQ(CountAppIcons(), 0);
  EXPECT_EQ(TakePicture().pixels, before.pixels);
  FreeDiskObject(picture);
}

TEST(Workbench, ExchangeCommandsReachTheirBroker) {
  Port port = MakePort();
  NewBroker wanted;
  wanted.name = "Painter";
  wanted.port = port.get();
  int32_t error = -1;
  CxObj *broker = CxBroker(&wanted, &error);
  ASSERT_TRUE(broker);
  EXPECT_EQ(error, 0);
  ActivateCxObj(broker, 1);
  EXPECT_EQ(SendBrokerCommand("Writer", CXCMD_KILL), 0);
  EXPECT_EQ(SendBrokerCommand("Painter", CXCMD_DISAPPEAR), 1);
  auto *message = static_cast<CxMsg *>(WaitPort(port.get()));
  EXPECT_EQ(CxMsgType(message), CXM_COMMAND);
  EXPECT_EQ(CxMsgID(message), CXCMD_DISAPPEAR);
  ReplyMsg(GetMsg(port.get()));
  DeleteCxObjAll(broker);
  EXPECT_EQ(SendBrokerCommand(nullptr, CXCMD_KILL), 0);
}

bool IsWorkbenchOpen() {
  Screen *screen = LockPubScreen(nullptr);
  UnlockPubScreen(nullptr, screen);
  return screen;
}

TEST(Workbench, ClosesWhenAllClientsLetItGo) {
  Port late = MakePort(), early = MakePort();
  WorkbenchClient *second = AddWorkbenchClient(late.get(), -20), *first = AddWorkbenchClient(early.get(), 0);
  Screen *screen = LockPubScreen(nullptr);
  CloseWorkbench();
  OpenWorkbench();
  auto *message = static_cast<ScreenNotifyMessage *>(WaitPort(early.get()));
  EXPECT_EQ(message->value, 0u);
  EXPECT_FALSE(GetMsg(late.get()));  // told after the first has answered
  EXPECT_FALSE(RemWorkbenchClient(first));
  ReplyMsg(GetMsg(early.get()));
  WaitPort(late.get());
  EXPECT_TRUE(IsWorkbenchOpen());
  UnlockPubScreen(nullptr, screen);
  ReplyMsg(GetMsg(late.get()));
  for (const Port *port : {&early, &late}) {
    message = static_cast<ScreenNotifyMessage *>(WaitPort(port->get()));
    EXPECT_EQ(message->value, 1u);
  }
  EXPECT_TRUE(IsWorkbenchOpen());
  EXPECT_FALSE(RemWorkbenchClient(second));
  ReplyMsg(GetMsg(early.get()));
  ReplyMsg(GetMsg(late.get()));
  EXPECT_TRUE(RemWorkbenchClient(first));
  EXPECT_TRUE(RemWorkbenchClient(second));

  CloseWorkbench();
  WaitForWorkbench();
  EXPECT_FALSE(IsWorkbenchOpen());
  OpenWorkbench();
  WaitForWorkbench();
  EXPECT_TRUE(IsWorkbenchOpen());
}

TEST(Desktop, TextsChangeTheirCharacterSet) {
  struct {
    const char *source;
    int32_t from, to, size;
    const char *result;
    uint32_t needed;
  } cases[] = {
      {"na\xC3\xAFve", MIBENUM_UTF8, MIBENUM_LATIN1, 20, "na\xEFve", 5},
      {"na\xEFve", MIBENUM_LATIN1, MIBENUM_UTF8, 20, "na\xC3\xAFve", 6},
      {"na\xEFve", MIBENUM_LATIN1, MIBENUM_UTF8, 4, "na", 6},  // no half characters
      {"\xE2\x82\xAC", MIBENUM_UTF8, MIBENUM_LATIN1, 20, "?", 1},
      {"a\xFF\xC3", MIBENUM_UTF8, MIBENUM_UTF8, 20, "a??", 3},
      {"\xE2\x82\xAC", MIBENUM_UTF8, MIBENUM_SYSTEM, 20, "\xE2\x82\xAC", 3},
      {"", MIBENUM_SYSTEM, MIBENUM_UTF8, 1, "", 0},
  };
  for (auto &c : cases) {
    uint32_t needed = 99;
    char result[20] = "unchanged";
    const TagItem tags[] = {{CST_DestinationBytes, reinterpret_cast<intptr_t>(&needed)}, {TAG_DONE, 0}};
    EXPECT_TRUE(ConvertTagList(c.source, -1, nullptr, -1, c.from, c.to, tags));
    EXPECT_EQ(needed, c.needed) << c.source;
    EXPECT_TRUE(ConvertTagList(c.source, -1, result, c.size, c.from, c.to, nullptr));
    EXPECT_STREQ(result, c.result);
  }
  EXPECT_FALSE(ConvertTagList("", -1, nullptr, -1, 2000, MIBENUM_UTF8, nullptr));
}

TEST(Desktop, KeysTypeWhatTheQualifiersMakeOfThem) {
  struct {
    uint8_t raw;
    uint16_t qualifier;
    int16_t count;
    char character;
  } cases[] = {{0x10, 0, 1, 'q'},
               {0x10, IEQUALIFIER_RSHIFT, 1, 'Q'},
               {0x10, IEQUALIFIER_CAPSLOCK, 1, 'Q'},
               {0x02, 0, 1, '2'},
               {0x02, IEQUALIFIER_LSHIFT, 1, '@'},
               {0x02, IEQUALIFIER_CAPSLOCK, 1, '2'},
               {0x3A, 0, 1, '/'},
               {0x44, 0, 1, '\r'},
               {0x4C, 0, 0, 0},
               {0x90, 0, 0, 0}};
  for (auto &c : cases) {
    InputEvent event;
    event.event_class = IECLASS_RAWKEY;
    event.code = c.raw;
    event.qualifier = c.qualifier;
    char character = 0;
    EXPECT_EQ(MapRawKey(&event, &character, 1, nullptr), c.count);
    EXPECT_EQ(character, c.character) << int(c.raw);
  }
}

TEST(Desktop, InputDeviceActsForTheUser) {
  Port port = MakePort();
  IEPointerPixel place = {nullptr, 123, 45};
  InputEvent event;
  event.event_class = IECLASS_NEWPOINTERPOS;
  event.subclass = IESUBCLASS_PIXEL;
  event.address = &place;
  auto *request = static_cast<IOStdReq *>(CreateIORequest(port.get(), sizeof(IOStdReq)));
  ASSERT_EQ(OpenDevice("input.device", 0, request, 0), 0);
  request->command = IND_WRITEEVENT;
  request->data = &event;
  EXPECT_EQ(DoIO(request), 0);
  Screen *screen = LockPubScreen(nullptr);
  EXPECT_EQ(screen->MouseX, 123);
  EXPECT_EQ(screen->MouseY, 45);
  UnlockPubScreen(nullptr, screen);
  request->command = 99;
  EXPECT_NE(DoIO(request), 0);
  CloseDevice(request);
  DeleteIORequest(request);

  PressKey(0x60);
  EXPECT_EQ(PeekQualifier(), IEQUALIFIER_LSHIFT);
  ReleaseKey(0x60);
  EXPECT_EQ(PeekQualifier(), 0);
}

TEST(Desktop, MenusKeepTheOrderOfTheirList) {
  char about = 0;
  const NewMenu list[] = {{NM_TITLE, "Project"},
                          {NM_ITEM, "About", "A", 0, 0, &about},
                          {NM_ITEM, NM_BARLABEL},
                          {NM_ITEM, "Mute", "M", CHECKIT | MENUTOGGLE | CHECKED},
                          {NM_TITLE, "Edit"},
                          {NM_ITEM, "Sort"},
                          {NM_SUB, "Up"},
                          {NM_SUB, "Down"},
                          {}};
  Menu *menu = CreateMenusA(list, nullptr);
  ASSERT_TRUE(menu);
  MenuItem *item = menu->FirstItem;
  EXPECT_STREQ(item->Label, "About");
  EXPECT_EQ(item->UserData, &about);
  EXPECT_EQ(item->Command, 'A');
  EXPECT_FALSE(item->NextItem->Label);
  EXPECT_EQ(item->NextItem->NextItem->Flags, CHECKIT | MENUTOGGLE | CHECKED | ITEMENABLED);
  EXPECT_STREQ(menu->NextMenu->FirstItem->SubItem->NextItem->Label, "Down");
  FreeMenus(menu);
  EXPECT_FALSE(CreateMenusA(list + 1, nullptr));
  const NewMenu lost_sub[] = {{NM_TITLE, "Project"}, {NM_SUB, "Up"}, {}};
  EXPECT_FALSE(CreateMenusA(lost_sub, nullptr));
}

TEST(Desktop, QuestionsNeedNoWindow) {
  ShownRequester seen;
  OnRequester([](void *data, const ShownRequester &shown) { return *static_cast<ShownRequester *>(data) = shown, 2; },
              &seen);
  const char *words[] = {"100% done"};
  EXPECT_EQ(MUI_RequestA(nullptr, nullptr, 0, "Copy", "Yes|*No|Can*cel", "%s", words), 2);
  OnRequester(nullptr, nullptr);
  EXPECT_EQ(seen.title, "Copy");
  EXPECT_EQ(seen.text, "100% done");
  EXPECT_EQ(seen.buttons, (std::vector<std::string>{"Yes", "No", "Can*cel"}));
}
}  // namespace
