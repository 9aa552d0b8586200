// File dialogs: what the system is asked, and what the application hears.
#include <control.h>
#include <control_intuition.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <vyr3/vyr3.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

namespace {
using Strings = std::vector<std::string>;

// Runs the file dialog calls and checks both ends: what reaches the system's requester and what
// comes back to the application's callback. SetUp installs a hook that copies each request to
// shown and returns answer, so no window opens. A test therefore sets answer, shows a dialog and
// waits in Heard() before it looks at shown or files. The last test takes the hook away and types
// into requester windows that list a temporary folder.
class Dialogs : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
    OnFileRequester(
        [](void *data, const ShownFileRequester &requester) {
          auto *test = static_cast<Dialogs *>(data);
          test->shown = requester;
          return test->answer;
        },
        this);
  }
  void TearDown() override {
    OnFileRequester(nullptr, nullptr);
    VYR_Quit();
  }

  // A null list means failure and is kept as "(none)" with the error text; an empty list means
  // that nothing was chosen and leaves files empty. The flag is set last, so whoever sees it also
  // sees the finished list.
  static void Hear(void *data, const char *const *files, int filter) {
    auto *test = static_cast<Dialogs *>(data);
    test->files.clear();
    if (!files) test->files = {"(none)", VYR_GetError()};
    for (; files && *files; ++files) test->files.push_back(*files);
    EXPECT_EQ(filter, -1);
    test->heard = true;
  }
  // Polls without a limit, so a callback that never comes hangs the test. It has to be called once
  // for each dialog: a flag left set would let the next wait return early, with old files.
  const Strings &Heard() {
    while (!heard) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    heard = false;
    return files;
  }

  ShownFileRequester shown;
  FileAnswer answer;
  Strings files;
  // Atomic, so that the wait stays correct when Hear runs on another thread. The plain members
  // have no lock and rely on this flag for their order.
  std::atomic<bool> heard = false;
};
}  // namespace

TEST_F(Dialogs, AnswerWithPaths) {
  const VYR_DialogFileFilter filters[] = {{"Pictures", "png;jpg"}, {"All", "*"}, {"Drawings", "svg"}};
  answer = {"Work:Art", {"a.png", "b.svg"}};
  // The start path is cut after its last slash, into the drawer "Work:Art/" and the file
  // "old.png". The answer's drawer has no slash at its end, so one is put before each name.
  VYR_ShowOpenFileDialog(Hear, this, nullptr, filters, 3, "Work:Art/old.png", true);
  EXPECT_EQ(Heard(), (Strings{"Work:Art/a.png", "Work:Art/b.svg"}));
  EXPECT_EQ(shown.title, "Open file...");
  EXPECT_EQ(shown.drawer, "Work:Art/");
  EXPECT_EQ(shown.file, "old.png");
  EXPECT_EQ(shown.pattern, "#?") << "the second filter is for all files";
  EXPECT_TRUE(shown.many && shown.patterns && !shown.save && !shown.drawers_only);
  // Without the filter for all files, the rest are joined into one pattern: "png;jpg" and "svg"
  // become #?.(png|jpg|svg).
  const VYR_DialogFileFilter graphics[] = {filters[0], filters[2]};
  VYR_ShowOpenFileDialog(Hear, this, nullptr, graphics, 2, nullptr, false);
  // The paths don't matter here, but shown may not be read before the dialog has answered.
  Heard();
  EXPECT_EQ(shown.pattern, "#?.(png|jpg|svg)");

  // After the colon of a volume no slash is added: "RAM:" and "new" give "RAM:new".
  answer = {"RAM:", {"new"}};
  VYR_ShowSaveFileDialog(Hear, this, nullptr, nullptr, 0, nullptr);
  EXPECT_EQ(Heard(), Strings{"RAM:new"});
  EXPECT_TRUE(shown.save && !shown.many && !shown.patterns);
  EXPECT_EQ(shown.pattern, "#?");

  answer = {"/home/Notes:", {"12:30.txt"}};  // a folder, and no volume
  VYR_ShowSaveFileDialog(Hear, this, nullptr, nullptr, 0, "/home/Notes:/9:00.txt");
  // This drawer ends in a colon too, but here a slash must be added. Nor is the colon in
  // "9:00.txt" taken for the end of a drawer.
  EXPECT_EQ(Heard(), Strings{"/home/Notes:/12:30.txt"});
  EXPECT_EQ(shown.file, "9:00.txt");

  // A folder dialog answers with the drawer itself, so there are no file names to join.
  answer = {"/tmp/folder/", {}};
  VYR_ShowOpenFolderDialog(Hear, this, nullptr, "/tmp/folder", false);
  EXPECT_EQ(Heard(), Strings{"/tmp/folder/"});
  EXPECT_EQ(shown.drawer, "/tmp/folder");
  EXPECT_TRUE(shown.drawers_only);

  // Cancelling gives an empty list, not the null one that stands for an error.
  answer.accepted = false;
  VYR_ShowOpenFolderDialog(Hear, this, nullptr, nullptr, false);
  EXPECT_EQ(Heard(), Strings());
}

TEST_F(Dialogs, TellWhyThereIsNone) {
  const struct {
    const char *pattern, *error;
  } kCases[] = {
      {"", "Empty pattern not allowed"},
      {nullptr, "Empty pattern not allowed"},
      {"png;", "Empty pattern not allowed"},
      {";png", "Empty pattern not allowed"},
      {"*.png", "Invalid character in pattern (Only [a-zA-Z0-9_.-] allowed, or a single *)"},
  };
  for (const auto &each : kCases) {
    // Each part between semicolons must have text, so one at either end is refused, as is a null
    // pattern. A star is allowed alone, but not within "*.png".
    const VYR_DialogFileFilter filter = {"Files", each.pattern};
    VYR_ShowOpenFileDialog(Hear, this, nullptr, &filter, 1, nullptr, false);
    EXPECT_EQ(Heard(), (Strings{"(none)", std::string("Invalid dialog file filters: ") + each.error}));
  }
  // A number that is no dialog type also ends in the callback, so the application hears of it in
  // the same way.
  VYR_ShowFileDialogWithProperties(VYR_FileDialogType(7), Hear, this, 0);
  EXPECT_EQ(Heard(), (Strings{"(none)", "Unsupported file dialog type: 7"}));
}

// The real requester, used by hand.
TEST_F(Dialogs, AreUsedWithTheKeyboard) {
  namespace fs = std::filesystem;
  OnFileRequester(nullptr, nullptr);
  // Nobody sees it. It once stayed for ever, and the application waited.
  VYR_ShowOpenFileDialog(Hear, this, nullptr, nullptr, 0, nullptr, false);
  EXPECT_EQ(Heard(), Strings());

  std::atomic<bool> asked = false;
  // The comma lets the lambda set asked first and then return -1. The loop at the end of the test
  // waits for that flag.
  OnRequester([](void *data, const ShownRequester &) { return *static_cast<std::atomic<bool> *>(data) = true, -1; },
              &asked);
  const fs::path folder = fs::path(testing::TempDir()) / "dialog_test";
  // A run that broke off may have left files behind, and more names could change which one the
  // typed letters find.
  fs::remove_all(folder);
  fs::create_directories(folder / "inner");
  for (const char *name : {"apple.png", "bread.txt", "cherry.png", "disk:name.png", "inner/deep.png"})
    std::ofstream(folder / name) << "x";
  const timespec absurd[2] = {{}, {time_t(int64_t{1} << 60), 0}};  // where the disk can hold such a date
  // The result isn't checked, because a file system may refuse the date. The dialogs must work
  // either way.
  utimensat(AT_FDCWD, (folder / "bread.txt").c_str(), absurd, 0);
  const std::string start = folder.string() + "/";
  const auto type = [](const char *title, const std::string &text) {
    // Keys go to the active window, so typing waits for the right one. Without the test for null,
    // no active window and no window of that title would compare equal, and typing would begin too
    // early.
    while (!ActiveWindow() || ActiveWindow() != FindWindow(title))
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    for (char c : text) {
      if (c != '\n') TypeText(std::string(1, c).c_str());
      if (c == '\n') PressKey(0x44), ReleaseKey(0x44);
    }
  };
  const VYR_DialogFileFilter filter = {"Pictures", "png"};
  VYR_ShowOpenFileDialog(Hear, this, nullptr, &filter, 1, start.c_str(), false);
  // The first letters are enough to find a name in the list.
  type("Open file...", "ch\n");
  EXPECT_EQ(Heard(), Strings{start + "cherry.png"});

  VYR_ShowOpenFileDialog(Hear, this, nullptr, &filter, 1, start.c_str(), false);
  type("Open file...", "disk\n");  // a file here, not one on a volume of that name
  EXPECT_EQ(Heard(), Strings{start + "disk:name.png"});

  VYR_ShowOpenFileDialog(Hear, this, nullptr, &filter, 1, start.c_str(), false);
  // The first return enters the drawer "inner", the second takes the file found in it.
  type("Open file...", "inn\nde\n");
  EXPECT_EQ(Heard(), Strings{start + "inner/deep.png"});

  VYR_ShowSaveFileDialog(Hear, this, nullptr, nullptr, 0, start.c_str());
  type("Save file...", "new name\n");
  EXPECT_EQ(Heard(), Strings{start + "new name"});

  // The given file is ready to be opened, or to get another name.
  VYR_ShowOpenFileDialog(Hear, this, nullptr, nullptr, 0, (start + "cherry.png").c_str(), false);
  type("Open file...", "\n");
  EXPECT_EQ(Heard(), Strings{start + "cherry.png"});
  VYR_ShowSaveFileDialog(Hear, this, nullptr, nullptr, 0, (start + "bread.txt").c_str());
  // What is typed replaces the suggested name; it isn't added to "bread.txt".
  type("Save file...", "cake\n");
  EXPECT_EQ(Heard(), Strings{start + "cake"});

  // The given drawer is the answer, not the first one in it.
  VYR_ShowOpenFolderDialog(Hear, this, nullptr, start.c_str(), false);
  type("Open folder...", "\n");
  EXPECT_EQ(Heard(), Strings{start});
  VYR_ShowOpenFolderDialog(Hear, this, nullptr, start.c_str(), false);
  // One return enters the drawer, and another, with nothing typed, accepts it.
  type("Open folder...", "inn\n\n");
  EXPECT_EQ(Heard(), Strings{start + "inner/"});

  // The window it belongs to may go at once.
  VYR_Window *window = VYR_CreateWindow("Parent", 200, 100, 0);
  VYR_ShowOpenFileDialog(Hear, this, window, nullptr, 0, start.c_str(), false);
  VYR_DestroyWindow(window);
  type("Open file...", "br\n");
  EXPECT_EQ(Heard(), Strings{start + "bread.txt"});

  // So may video, whether the dialog is on its way, open, or asks whether a file may be replaced.
  for (const char *typed : {"", "r", "\n"}) {
    VYR_ShowSaveFileDialog(Hear, this, nullptr, nullptr, 0, (start + "bread.txt").c_str());
    if (*typed) type("Save file...", typed);
    while (*typed == '\n' && !asked) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    // The list may be empty from the round before. This mark shows that the callback really
    // delivered an empty one.
    files = {"nothing yet"};
    VYR_QuitSubSystem(VYR_INIT_VIDEO);
    EXPECT_EQ(Heard(), Strings());
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO));
  }
  // The hook holds a pointer to asked, a local variable, and must not outlive it.
  OnRequester(nullptr, nullptr);
  fs::remove_all(folder);
}
