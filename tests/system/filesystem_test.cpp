// Directories, searches and whole files, on the host's paths and on the system's.
#include <control.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <vyr3/vyr3.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include "temporary_folder.h"
#include "tests/sweep.h"

using Names = std::vector<std::string>;

// Sorted; "?" stands for a failure.
static Names Glob(const std::string &path, const char *pattern, VYR_GlobFlags flags = 0) {
  int count = -1;
  char **found = VYR_GlobDirectory(path.c_str(), pattern, flags, &count);
  // Null means that the search failed, while an empty result comes as a list with a count of 0.
  if (!found) return {"?"};
  // Copied before the free below, which releases the list and its names together.
  Names names(found, found + count);
  EXPECT_EQ(found[count], nullptr);
  VYR_FreeMemory(found);
  // Directories give their names in no fixed order.
  std::sort(names.begin(), names.end());
  return names;
}

TEST(Glob, FindsWhatMatches) {
  TemporaryFolder folder;
  for (auto name : {"a.txt", "B.TXT", "abc", "ab/c", "ab/c.txt", "deep/er/x.txt", "Stra\u00DFe"})
    folder.Write(name, "");
  // Neither * nor ? matches a slash: a*c finds abc but not ab/c, and *.txt finds nothing in
  // folders below. Without a pattern everything is found, directories included. Capitals sort
  // first in the expected names.
  struct {
    const char *pattern;
    VYR_GlobFlags flags;
    Names found;
  } cases[] = {
      {"*.txt", 0, {"a.txt"}},
      {"*.txt", VYR_GLOB_CASEINSENSITIVE, {"B.TXT", "a.txt"}},
      {"*/*.txt", 0, {"ab/c.txt"}},
      {"AB/C", VYR_GLOB_CASEINSENSITIVE, {"ab/c"}},
      {"STRASSE", VYR_GLOB_CASEINSENSITIVE, {"Stra\u00DFe"}},
      {"a*c", 0, {"abc"}},
      {"ab?c", 0, {}},
      {"deep/*/*", 0, {"deep/er/x.txt"}},
      {"nothing", 0, {}},
      {nullptr,
       0,
       {"B.TXT", "Stra\u00DFe", "a.txt", "ab", "ab/c", "ab/c.txt", "abc", "deep", "deep/er", "deep/er/x.txt"}}};
  for (auto &c : cases) {
    EXPECT_EQ(Glob(folder.Path(), c.pattern, c.flags), c.found) << (c.pattern ? c.pattern : "all");
    // Extra slashes at the end of the path must not get into the names or shorten them.
    EXPECT_EQ(Glob(folder.Path() + "//", c.pattern, c.flags), c.found);
  }
  EXPECT_EQ(Glob(folder / "missing", nullptr), Names({"?"}));
  // Any name in the root will do. The root's path already ends in a slash, unlike that of other
  // folders.
  const std::string name = std::filesystem::directory_iterator("/")->path().filename();
  EXPECT_EQ(Glob("/", name.c_str()), Names({name}));  // once each name there lost its first letter
}

// Such a folder was taken for a volume, and nothing in it could be found.
TEST(Glob, KnowsAColonInANameFromAVolume) {
  TemporaryFolder folder;
  // Makes a folder whose name ends in a colon, with a file in it whose name has one in the middle.
  folder.Write("Notes:/12:30", "");
  EXPECT_EQ(Glob(folder.Path(), nullptr), Names({"Notes:", "Notes:/12:30"}));
  EXPECT_EQ(Glob(folder / "Notes:", "*"), Names({"12:30"}));
  // Now Notes: at the start of a path is a volume that stands for the outer folder. Searching it
  // finds the folder Notes:, while the full path above led into that folder and found 12:30.
  SetAssign("Notes", folder.Path().c_str());
  EXPECT_EQ(Glob("Notes:", "*"), Names({"Notes:"}));
  SetAssign("Notes", nullptr);
  const std::string file = folder / "Notes:/12:30";
  // Renaming a path to itself succeeds and must keep the file.
  EXPECT_TRUE(VYR_RenamePath(file.c_str(), file.c_str()));
  EXPECT_TRUE(folder.Has("Notes:/12:30"));
}

TEST(Glob, EndsWhereLinksLeadBack) {
  TemporaryFolder folder;
  folder.Write("a/file", "");
  // Links are relative to where they lie, so up leads to the folder that is searched and self to
  // a. Both are listed but not entered, otherwise the search would go round in circles.
  std::filesystem::create_directory_symlink("..", folder / "a/up");
  std::filesystem::create_directory_symlink(".", folder / "a/self");
  EXPECT_EQ(Glob(folder.Path(), nullptr), Names({"a", "a/file", "a/self", "a/up"}));
}

TEST(Glob, FailsAsAWhole) {
  TemporaryFolder folder;
  folder.Write("a/b/c", "");
  // A link that leads nowhere is listed like any other name and is no failure.
  std::filesystem::create_symlink("nowhere", folder / "a/link");
  EXPECT_EQ(Glob(folder.Path(), nullptr), Names({"a", "a/b", "a/b/c", "a/link"}));
  // An error while opening, reading or examining has to fail the whole search; a shorter list
  // would look like a complete one.
  for (const char *call : {"opendir", "readdir", "stat"}) {
    FailCalls(call, 1, 1);
    EXPECT_EQ(Glob(folder.Path(), nullptr), Names({"?"})) << call;
    StopFailures();
  }
}

// One that was listed and then removed once made the whole search fail.
TEST(Glob, PassesOverWhatVanishes) {
  TemporaryFolder folder;
  std::atomic<bool> done = false;
  std::thread other([&] {
    // Makes and removes three directories for as long as the searches run, so that names disappear
    // between being listed and being examined.
    while (!done) {
      for (auto name : {"a", "b", "c"}) std::filesystem::create_directory(folder / name);
      for (auto name : {"a", "b", "c"}) std::filesystem::remove(folder / name);
    }
  });
  int failures = 0;
  // Counts failures alone, since any selection of the three names is a right answer here.
  for (int i = 0; i < 5000; ++i) failures += Glob(folder.Path(), nullptr) == Names({"?"});
  // Has to come before the join, which would otherwise wait for ever.
  done = true;
  other.join();
  EXPECT_EQ(failures, 0) << VYR_GetError();
}

TEST(Directory, IsEnumeratedUntilTheCallbackHasEnough) {
  TemporaryFolder folder;
  for (auto name : {"a", "b", "c"}) folder.Write(name, "");
  struct Count {
    int calls;
    // What the callback answers on its second call; all others continue.
    VYR_EnumerationResult second;
    std::string directory;
  };
  auto callback = [](void *userdata, const char *directory, const char *) {
    auto *count = static_cast<Count *>(userdata);
    // Copied, as the string is looked at after the enumeration has ended.
    count->directory = directory;
    return ++count->calls == 2 ? count->second : VYR_ENUM_CONTINUE;
  };
  // Continuing visits all three files. Success and failure both stop after two, and the result
  // tells them apart: stopping early with success still counts as true.
  for (auto second : {VYR_ENUM_CONTINUE, VYR_ENUM_SUCCESS, VYR_ENUM_FAILURE}) {
    Count count = {0, second, ""};
    EXPECT_EQ(VYR_EnumerateDirectory(folder.Path().c_str(), callback, &count), second != VYR_ENUM_FAILURE);
    EXPECT_EQ(count.calls, second == VYR_ENUM_CONTINUE ? 3 : 2);
    // The callback gets the directory with a slash at its end, ready for a name to be appended,
    // though it was passed without one.
    EXPECT_EQ(count.directory, folder.Path() + "/");
  }
  Count unused = {};
  EXPECT_FALSE(VYR_EnumerateDirectory((folder / "a").c_str(), callback, &unused));
  EXPECT_STREQ(VYR_GetError(), "Can't open directory: Not a directory");
}

static VYR_PathType TypeOf(const std::string &path) {
  // Starts unset and the result of the call is ignored, so a missing path must get its type filled
  // in as well; the check after a rename relies on that.
  VYR_PathInfo info;
  VYR_GetPathInfo(path.c_str(), &info);
  return info.type;
}

TEST(Directory, IsMadeWithItsParents) {
  TemporaryFolder folder;
  SetAssign("RAM", folder.Path().c_str());
  // First a path of the host whose folder x is missing too, then a volume, whose root must not be
  // created.
  for (std::string base : {folder / "x/", std::string("RAM:")}) {
    EXPECT_TRUE(VYR_CreateDirectory((base + "a/b/c/").c_str()));
    // A directory that exists already counts as success, and so does a path with or without a
    // slash at its end.
    EXPECT_TRUE(VYR_CreateDirectory((base + "a/b/c").c_str()));
    EXPECT_EQ(TypeOf(base + "a/b/c"), VYR_PATHTYPE_DIRECTORY);
  }
  EXPECT_TRUE(folder.Has("a/b/c"));
  folder.Write("file", "");
  // A file in the way is an error, both as the directory itself and as a parent of it.
  EXPECT_FALSE(VYR_CreateDirectory("RAM:file"));
  EXPECT_FALSE(VYR_CreateDirectory("RAM:file/below"));
  EXPECT_STREQ(VYR_GetError(), "Can't create directory: File exists");
  EXPECT_FALSE(VYR_CreateDirectory(""));
  SetAssign("RAM", nullptr);
}

TEST(Path, IsDescribedRenamedAndRemoved) {
  TemporaryFolder folder;
  folder.Write("file", "12345");
  std::string file = folder / "file", moved = folder / "moved";
  VYR_PathInfo info;
  ASSERT_TRUE(VYR_GetPathInfo(file.c_str(), &info));
  EXPECT_EQ(info.type, VYR_PATHTYPE_FILE);
  EXPECT_EQ(info.size, 5u);
  // Times are in nanoseconds since 1970; an hour of difference is allowed.
  EXPECT_NEAR(double(info.modify_time), double(time(nullptr)) * 1e9, 3600e9);
  // 10^10 seconds are 10^19 nanoseconds, more than the 9.22 * 10^18 that fit into 64 bits with a
  // sign, so the time has to stop at the largest value.
  timespec far[] = {{10'000'000'000, 0}, {10'000'000'000, 0}};  // a date beyond VYR_Time once became one long past
  utimensat(AT_FDCWD, file.c_str(), far, 0);
  VYR_GetPathInfo(file.c_str(), &info);
  EXPECT_EQ(info.modify_time, INT64_MAX);
  EXPECT_FALSE(VYR_RemovePath(folder.Path().c_str()));
  EXPECT_STREQ(VYR_GetError(), "Can't remove path: Directory not empty");
  EXPECT_TRUE(VYR_RenamePath(file.c_str(), moved.c_str()));
  EXPECT_EQ(TypeOf(file), VYR_PATHTYPE_NONE);
  // The first rename has already moved the file, so there is nothing left to rename.
  EXPECT_FALSE(VYR_RenamePath(file.c_str(), moved.c_str()));
  EXPECT_TRUE(VYR_RemovePath(moved.c_str()));
  EXPECT_TRUE(VYR_RemovePath(moved.c_str()));  // there is none any more

  // On a volume both are the same name, and this once did nothing.
  SetAssign("RAM", folder.Path().c_str());
  folder.Write("save.dat", "");
  EXPECT_TRUE(VYR_RenamePath("RAM:save.dat", "RAM:Save.dat"));
  // Checks both names, as the host tells them apart even though the volume doesn't.
  EXPECT_TRUE(folder.Has("Save.dat") && !folder.Has("save.dat"));
  SetAssign("RAM", nullptr);
  EXPECT_FALSE(folder.Has("moved"));
}

TEST(CopyFile, CopiesAllOrLeavesNothing) {
  TemporaryFolder folder;
  // With the end added below the text has 10003 bytes, an odd length whose last bytes would be
  // missing if a final short block got lost.
  std::string text(10000, 'x'), from = folder / "from", to = folder / "to", link = folder / "link";
  text += "end";
  folder.Write("from", text);
  EXPECT_TRUE(VYR_CopyFile(from.c_str(), to.c_str()));
  EXPECT_EQ(folder.Read("to"), text);
  // A private file's copy is private, a program's is one, and what was read-only can be changed.
  for (auto [mode, copied] : {std::pair(0700, 0700), {0400, 0600}, {0600, 0600}}) {
    // The old copy has to go first, so that the permissions are those of a newly made file. The
    // owner can write to each copy: 0400 becomes 0600.
    std::filesystem::remove(to);
    std::filesystem::permissions(from, std::filesystem::perms(mode));
    EXPECT_TRUE(VYR_CopyFile(from.c_str(), to.c_str()));
    EXPECT_EQ(int(std::filesystem::status(to).permissions()), copied);
  }
  std::filesystem::remove(to);

  // A file copied onto itself was once emptied.
  std::filesystem::create_hard_link(from, link);
  EXPECT_FALSE(VYR_CopyFile(from.c_str(), from.c_str()));
  EXPECT_FALSE(VYR_CopyFile(from.c_str(), link.c_str()));
  EXPECT_EQ(folder.Read("from"), text);

  // An error at any stage, even in the final flush or close, must be reported and must not leave a
  // partial copy.
  for (const char *call : {"Read", "Write", "Flush", "Close"}) {
    FailCalls(call, 1, call[0] == 'R' || call[0] == 'W' ? 1 : 0);
    EXPECT_FALSE(VYR_CopyFile(from.c_str(), to.c_str())) << call;
    EXPECT_STRNE(VYR_GetError(), "") << call;
    StopFailures();
    EXPECT_FALSE(folder.Has("to")) << call;
  }
  // Room for 5000 bytes can't hold 10003. Without a target none may remain, and an existing one
  // must keep its contents.
  SetFreeSpace(5000);
  EXPECT_FALSE(VYR_CopyFile(from.c_str(), to.c_str()));
  EXPECT_FALSE(folder.Has("to"));
  folder.Write("to", "old");
  EXPECT_FALSE(VYR_CopyFile(from.c_str(), to.c_str()));
  EXPECT_EQ(folder.Read("to"), "old");
  SetFreeSpace(-1);
  // Every write to this device fails for lack of space. Cleaning up afterwards must not remove it,
  // since it is no regular file.
  EXPECT_FALSE(VYR_CopyFile(from.c_str(), "/dev/full"));
  EXPECT_EQ(TypeOf("/dev/full"), VYR_PATHTYPE_OTHER);
}

TEST(Locations, AreWhereTheSystemSays) {
  TemporaryFolder folder;
  SetAssign("ENVARC", folder.Path().c_str());
  EXPECT_STREQ(VYR_GetBasePath(), "PROGDIR:");
  // Folder 2 has a place here, 1 is a valid number without one, and 11 is no valid number; the
  // last two give different messages.
  EXPECT_STREQ(VYR_GetUserFolder(2), "PROGDIR:");
  EXPECT_FALSE(VYR_GetUserFolder(1));
  EXPECT_STREQ(VYR_GetError(), "Unsupported user folder");
  EXPECT_FALSE(VYR_GetUserFolder(11));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'folder' is invalid");
  // Also creates the folders on the way, as checked below. The caller frees the path. Without an
  // organisation that part is left out.
  char *path = VYR_GetPrefPath("Makers", "Game");
  EXPECT_STREQ(path, "ENVARC:Makers/Game/");
  VYR_FreeMemory(path);
  path = VYR_GetPrefPath(nullptr, "Game");
  EXPECT_STREQ(path, "ENVARC:Game/");
  VYR_FreeMemory(path);
  EXPECT_TRUE(folder.Has("Makers/Game") && folder.Has("Game"));
  EXPECT_FALSE(VYR_GetPrefPath("Makers", ""));
  // Nothing can be created there. A missing parent is expected and gets made, so the message has
  // to give the reason why making it failed.
  SetAssign("ENVARC", "/sys/none/settings");
  EXPECT_FALSE(VYR_GetPrefPath("Makers", "Game"));
  EXPECT_STRNE(VYR_GetError(), "Can't create directory: No such file or directory") << "why is there none?";
  SetAssign("ENVARC", nullptr);

  char *current = VYR_GetCurrentDirectory();
  EXPECT_EQ(current, std::filesystem::current_path().string() + "/");
  VYR_FreeMemory(current);
}

TEST(Files, SurviveEveryLackOfMemory) {
  TemporaryFolder folder;
  SetAssign("ENVARC", folder.Path().c_str());
  // Static, so that the scene can use them without capturing anything.
  static std::string name, copy;
  name = folder / "file", copy = folder / "copy";
  SweepAllocations([] {
    char text[3000] = "text", back[4];
    if (!VYR_SaveFile(name.c_str(), text, sizeof text)) return false;
    void *data = VYR_LoadFile(name.c_str(), nullptr);
    // Freed before the check, so that a failure on the next line loses no block.
    VYR_FreeMemory(data);
    if (!data || !VYR_CopyFile(name.c_str(), copy.c_str())) return false;

    VYR_IOStream *memory = VYR_IOFromDynamicMem();
    bool written = memory && VYR_GetIOProperties(memory) && VYR_WriteIO(memory, text, 3000) == 3000;
    // A second block of 3000 bytes makes 6000 in all, so the stream has to grow.
    if (written) written = VYR_WriteIO(memory, text, 3000) == 3000;
    // Closed before a failed run returns, as the sweep counts every block.
    VYR_CloseIO(memory);
    if (!written) return false;

    char **found = VYR_GlobDirectory("ENVARC:", "F*", VYR_GLOB_CASEINSENSITIVE, nullptr);
    VYR_FreeMemory(found);
    VYR_Storage *storage = found ? VYR_OpenUserStorage("Makers", "Game", 0) : nullptr;
    // Removes its file again, so that the next run starts without it. A failed call skips the
    // others but not the close below.
    bool stored = storage && VYR_WriteStorageFile(storage, "file", text, 4) &&
                  VYR_ReadStorageFile(storage, "file", back, 4) && VYR_RemoveStoragePath(storage, "file");
    if (storage) VYR_CloseStorage(storage);
    return stored;
  });
  SetAssign("ENVARC", nullptr);
}
