// Storage containers, and the paths that they refuse.
#include <control.h>
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <string>
#include <vector>

#include "temporary_folder.h"

using namespace std::literals;

// Checks which paths a storage container accepts, and what its calls do to files on disk. Most of
// the tests here build a temporary folder, open a container over it and compare what the container
// reports with what the folder holds. User and title storage are led there by assigns, which must
// be set before opening and are taken back at the end. The last two tests need no folder: one
// chooses a driver by hint, the other puts callbacks in place of files.
TEST(Storage, LetsNoPathOut) {
  TemporaryFolder folder;
  folder.Write("root/sub/.hidden", "");
  // Lies beside the root, where the paths that climb out would find it.
  folder.Write("secret", "1234");
  VYR_Storage *storage = VYR_OpenFileStorage((folder / "root").c_str());
  ASSERT_TRUE(storage);
  char data[4];
  const char *relative = "Relative paths not permitted";
  struct {
    // Paths are judged by their form, not by where they lead: a/./b would stay inside and is
    // refused all the same.
    const char *path, *error;
  } refused[] = {{"../secret", relative},
                 {"sub/../../secret", relative},
                 {"a/./b", relative},
                 {"a/..", relative},
                 {".", relative},
                 {"..", relative},
                 {"/", relative},
                 {"/secret", relative},
                 {"sub//.hidden", relative},
                 {"sub//", relative},
                 {"..\\secret", "Windows-style path separators ('\\') not permitted, use '/' instead."}};
  for (auto &r : refused) {
    SCOPED_TRACE(r.path);
    auto expect_refusal = [&](bool result) {
      EXPECT_FALSE(result);
      EXPECT_STREQ(VYR_GetError(), r.error);
      // Cleared so that each call must set the message itself; otherwise the text of the call
      // before would satisfy the check.
      VYR_ClearError();
    };
    expect_refusal(VYR_ReadStorageFile(storage, r.path, data, 4));
    expect_refusal(VYR_WriteStorageFile(storage, r.path, data, 4));
    expect_refusal(VYR_GetStoragePathInfo(storage, r.path, nullptr));
    expect_refusal(VYR_CreateStorageDirectory(storage, r.path));
    expect_refusal(VYR_RemoveStoragePath(storage, r.path));
    // Here the refused path is the target, while the copy below has it as the source.
    expect_refusal(VYR_RenameStoragePath(storage, "sub", r.path));
    expect_refusal(VYR_CopyStorageFile(storage, r.path, "copy"));
    expect_refusal(VYR_GlobStorageDirectory(storage, r.path, nullptr, 0, nullptr));
  }
  // One slash at the end is fine, two are not. A name may begin with a dot, as long as it is not
  // just "." or "..".
  for (const char *allowed : {"", "sub", "sub/", "sub/.hidden"}) {
    EXPECT_TRUE(VYR_GetStoragePathInfo(storage, allowed, nullptr)) << allowed;
  }
  // A container once refused names that it had listed itself.
  for (const char *name : {"12:30.txt", "RAM:x", ":secret"}) {
    EXPECT_TRUE(VYR_WriteStorageFile(storage, name, "mine", 4)) << VYR_GetError();
    // Reads around the container, to prove that a name with a colon became a plain file inside the
    // root and not a path to some volume.
    EXPECT_EQ(folder.Read("root/"s + name), "mine");
  }
  EXPECT_EQ(folder.Read("secret"), "1234");
  EXPECT_TRUE(VYR_CloseStorage(storage));

  storage = VYR_OpenTitleStorage("", 0);  // nothing stands before its paths
  EXPECT_FALSE(VYR_GetStoragePathInfo(storage, "RAM:", nullptr));
  EXPECT_STREQ(VYR_GetError(), "Absolute paths not permitted");
  VYR_CloseStorage(storage);
}

TEST(Storage, KeepsFilesOfTheUser) {
  TemporaryFolder folder;
  // User storage is kept below this assign, so the files land in the temporary folder under
  // Makers/Game.
  SetAssign("ENVARC", folder.Path().c_str());
  VYR_Storage *storage = VYR_OpenUserStorage("Makers", "Game", 0);
  ASSERT_TRUE(storage);
  EXPECT_TRUE(VYR_StorageReady(storage));
  // Makes the missing parent "saves" in the same call.
  EXPECT_TRUE(VYR_CreateStorageDirectory(storage, "saves/old"));
  EXPECT_TRUE(VYR_WriteStorageFile(storage, "saves/one", "12345", 5));
  EXPECT_TRUE(VYR_CopyStorageFile(storage, "saves/one", "saves/old/two"));
  EXPECT_TRUE(VYR_RenameStoragePath(storage, "saves/one", "three"));
  EXPECT_EQ(folder.Read("Makers/Game/three"), "12345");

  uint64_t length;
  EXPECT_TRUE(VYR_GetStorageFileSize(storage, "three", &length));
  EXPECT_EQ(length, 5u);
  char data[10] = "";
  // Reading less than the file holds is allowed and gives its beginning, 3 of 5 bytes. Asking for
  // 6 fails.
  EXPECT_TRUE(VYR_ReadStorageFile(storage, "three", data, 3));
  EXPECT_STREQ(data, "123");
  EXPECT_FALSE(VYR_ReadStorageFile(storage, "three", data, 6));
  EXPECT_STREQ(VYR_GetError(), "File length did not exactly match the destination length");
  // This is 2 to the power of 32, which would turn into 0 if cut to 32 bits. It must be refused
  // before the small array is touched.
  EXPECT_FALSE(VYR_ReadStorageFile(storage, "three", data, 0x100000000));
  EXPECT_STREQ(VYR_GetError(), "Read size exceeds VYR_SIZE_MAX");

  int count;
  // A star does not match a slash, so the pattern finds names exactly three levels deep, and there
  // is one.
  char **found = VYR_GlobStorageDirectory(storage, nullptr, "*/*/*", 0, &count);
  ASSERT_TRUE(found && count == 1);
  EXPECT_STREQ(found[0], "saves/old/two");
  VYR_FreeMemory(found);
  // The names found are relative to the directory that was searched, and the search goes down into
  // "old".
  found = VYR_GlobStorageDirectory(storage, "saves/", nullptr, 0, &count);
  ASSERT_TRUE(found && count == 2);
  EXPECT_STREQ(found[0], "old");
  EXPECT_STREQ(found[1], "old/two");
  VYR_FreeMemory(found);
  std::vector<std::string> directories;
  EXPECT_TRUE(VYR_EnumerateStorageDirectory(
      storage, "saves",
      [](void *userdata, const char *directory, const char *name) {
        static_cast<std::vector<std::string> *>(userdata)->push_back(std::string(directory) + "|" + name);
        return VYR_ENUM_CONTINUE;
      },
      &directories));
  // Enumeration stays on one level, so old/two is missing. The directory arrives with a slash
  // added, ready for the name to be put behind it.
  EXPECT_EQ(directories, std::vector<std::string>{"saves/|old"});

  // Closing can fail after all bytes have been written, and the write has to report that too.
  for (const char *call : {"Write", "Close"}) {
    FailCalls(call);
    EXPECT_FALSE(VYR_WriteStorageFile(storage, "three", "123", 3)) << call;
    StopFailures();
  }
  EXPECT_TRUE(VYR_RemoveStoragePath(storage, "three"));
  EXPECT_FALSE(folder.Has("Makers/Game/three"));
  EXPECT_EQ(VYR_GetStorageSpaceRemaining(storage), UINT64_MAX);
  VYR_CloseStorage(storage);
  SetAssign("ENVARC", nullptr);
}

// With two such links the search once took for ever.
TEST(Storage, SearchEndsWhereLinksLeadBack) {
  TemporaryFolder folder;
  folder.Write("a/file", "");
  // This link leads back to the folder itself, and the next one to "a". Followed, they would open
  // ever longer paths to the same files.
  std::filesystem::create_directory_symlink("..", folder / "a/up");
  std::filesystem::create_directory_symlink(".", folder / "a/self");
  VYR_Storage *storage = VYR_OpenFileStorage(folder.Path().c_str());
  int count;
  VYR_FreeMemory(VYR_GlobStorageDirectory(storage, nullptr, nullptr, 0, &count));
  // These are a, a/file, a/up and a/self: the links are listed but not entered.
  EXPECT_EQ(count, 4);
  VYR_CloseStorage(storage);
}

TEST(Storage, GivesTheTitleItsData) {
  TemporaryFolder folder;
  folder.Write("data/level", "map");
  SetAssign("DATA", (folder / "data").c_str());
  // Three ways to name one directory: with no slash at the end, with two, and as an assign.
  // "level" must be found through each of them.
  for (std::string path : {folder / "data", folder / "data//", std::string("DATA:")}) {
    VYR_Storage *storage = VYR_OpenTitleStorage(path.c_str(), 0);
    ASSERT_TRUE(storage);
    char data[4] = "";
    EXPECT_TRUE(VYR_ReadStorageFile(storage, "level", data, 3)) << path;
    EXPECT_STREQ(data, "map");
    int count = 0;
    char **found = VYR_GlobStorageDirectory(storage, nullptr, nullptr, 0, &count);
    ASSERT_TRUE(found && count == 1);
    EXPECT_STREQ(found[0], "level");
    VYR_FreeMemory(found);
    // Title storage can be read but not written, even though the folder itself could be.
    EXPECT_FALSE(VYR_WriteStorageFile(storage, "level", data, 3));
    EXPECT_STREQ(VYR_GetError(), "That operation is not supported");
    VYR_CloseStorage(storage);
  }
  SetAssign("DATA", nullptr);
}

TEST(Storage, AsksTheHintForItsDriver) {
  struct {
    // The hint is a list tried in turn: "other" is passed over and GENERIC matches without regard
    // to case. A mere beginning such as "gen" does not match, and the error then repeats the whole
    // hint.
    const char *hint, *error;
  } cases[] = {{nullptr, nullptr}, {"", nullptr}, {"other,GENERIC", nullptr}, {"other,gen", "other,gen not available"}};
  for (auto &c : cases) {
    VYR_SetHint("VYR_STORAGE_TITLE_DRIVER", c.hint);
    VYR_Storage *storage = VYR_OpenTitleStorage(nullptr, 0);
    EXPECT_EQ(!storage, !!c.error);
    if (storage)
      VYR_CloseStorage(storage);
    else
      EXPECT_STREQ(VYR_GetError(), c.error);
  }
  VYR_ResetHint("VYR_STORAGE_TITLE_DRIVER");
}

TEST(Storage, CallsTheApplicationsOwnFunctions) {
  VYR_StorageInterface iface;
  VYR_INIT_INTERFACE(&iface);
  iface.space_remaining = [](void *userdata) { return *static_cast<uint64_t *>(userdata); };
  // Fails for the very value that the test passes in, 7, to show that the answer of the callback
  // comes back from VYR_CloseStorage.
  iface.close = [](void *userdata) { return *static_cast<uint64_t *>(userdata) != 7; };
  uint64_t space = 7;
  VYR_Storage *storage = VYR_OpenStorage(&iface, &space);
  ASSERT_TRUE(storage);
  EXPECT_EQ(VYR_GetStorageSpaceRemaining(storage), 7u);
  // No callback was set for removing, so the call fails with a message instead of calling through
  // null.
  EXPECT_FALSE(VYR_RemoveStoragePath(storage, "x"));
  EXPECT_STREQ(VYR_GetError(), "That operation is not supported");
  EXPECT_FALSE(VYR_CloseStorage(storage));
  iface.version = 28;
  EXPECT_FALSE(VYR_OpenStorage(&iface, &space));
  EXPECT_FALSE(VYR_CloseStorage(nullptr));
  EXPECT_STREQ(VYR_GetError(), "Invalid storage container");
}
