// Streams over files: their modes, their positions beside other handles, and all that can fail.
#include <control.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <proto/dos.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>
#include <unistd.h>
#include <vyr3/vyr3.h>

#include <atomic>
#include <cstring>
#include <functional>
#include <map>
#include <random>
#include <string>
#include <thread>

#include "base/save_file.h"
#include "temporary_folder.h"

// The bytes follow from their positions, so misplaced ones show up: at 5 it is 25 >> 3 = 3, and 3
// ^ 5 = 6. The byte at 0 is a zero, so nothing may treat the text as a C string.
static std::string Text(size_t size) {
  std::string text;
  for (size_t n = 0; n < size; ++n) text += char(n * n >> 3 ^ n);
  return text;
}

TEST(FileStream, OpensAsTheModeSays) {
  TemporaryFolder folder;
  folder.Write("old", "0123456789");
  std::string old = folder / "old", missing = folder / "missing";
  VYR_IOStream *stream = morphos_file_open(old.c_str(), "r");
  EXPECT_EQ(VYR_WriteIO(stream, "x", 1), 0u);
  EXPECT_EQ(VYR_GetIOStatus(stream), VYR_IO_STATUS_READONLY);
  EXPECT_STREQ(VYR_GetError(), "Read-only file");
  VYR_CloseIO(stream);

  stream = morphos_file_open(old.c_str(), "a+");
  char byte = 0;
  EXPECT_EQ(VYR_ReadIO(stream, &byte, 1), 1u);
  EXPECT_EQ(byte, '0');
  EXPECT_EQ(VYR_WriteIO(stream, "A", 1), 1u);
  // The seek doesn't move the place where an appending stream writes: "B" still lands behind "A",
  // not at 3.
  VYR_SeekIO(stream, 3, VYR_IO_SEEK_START);
  EXPECT_EQ(VYR_WriteIO(stream, "B", 1), 1u);
  EXPECT_TRUE(VYR_CloseIO(stream));
  EXPECT_EQ(folder.Read("old"), "0123456789AB");

  // "x" must refuse before "w" empties anything; the contents are compared a few lines below.
  EXPECT_FALSE(morphos_file_open(old.c_str(), "wx"));
  EXPECT_EQ(VYR_GetError(), "Failed to open file: '" + old + "' already exists");
  EXPECT_FALSE(morphos_file_open(old.c_str(), "b"));  // neither to read nor to write: once it emptied the file
  EXPECT_EQ(folder.Read("old"), "0123456789AB");
  EXPECT_FALSE(morphos_file_open(missing.c_str(), "rb"));
  EXPECT_STREQ(VYR_GetError(), "Failed to open file (error 205)");
  EXPECT_FALSE(morphos_file_open("", "rb"));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'file' is invalid");

  stream = morphos_file_open(missing.c_str(), "wxb");
  ASSERT_TRUE(stream);
  // The file is new and empty, so a count of 0 alone would prove little. The status tells a
  // refused read from the end of the file.
  EXPECT_EQ(VYR_ReadIO(stream, &byte, 1), 0u);
  EXPECT_EQ(VYR_GetIOStatus(stream), VYR_IO_STATUS_WRITEONLY);
  VYR_CloseIO(stream);
  EXPECT_TRUE(folder.Has("missing"));
}

// Two programs that made a file with "x" at once both succeeded, and the later one emptied it.
TEST(FileStream, MakesANewFileOnce) {
  TemporaryFolder folder;
  for (int round = 0; round < 300; ++round) {
    static std::string path;
    static std::atomic<int> ready, made;
    path = folder / std::to_string(round);
    // Reset before the threads start: each waits until `ready` is 2, so that both try to open the
    // file at nearly the same moment.
    ready = made = 0;
    auto make = [](void *) {
      ++ready;
      while (ready < 2) std::this_thread::yield();
      VYR_IOStream *stream = morphos_file_open(path.c_str(), "wx");
      // A thread counts only if it opened, wrote and closed the file. The order matters, as the
      // loser has no stream to write to.
      made += stream && VYR_WriteIO(stream, "x", 1) && VYR_CloseIO(stream);
      return 0;
    };
    VYR_Thread *first = VYR_CreateThread(make, "a", nullptr), *second = VYR_CreateThread(make, "b", nullptr);
    VYR_WaitThread(first, nullptr);
    VYR_WaitThread(second, nullptr);
    ASSERT_EQ(made, 1);
    ASSERT_EQ(folder.Read(std::to_string(round)), "x");
  }
}

// Two streams over one file, and what a file without any buffer would answer.
TEST(FileStream, ReadsAheadUnnoticed) {
  TemporaryFolder folder;
  std::string model = Text(20000);
  folder.Write("file", model);
  VYR_IOStream *streams[2] = {morphos_file_open((folder / "file").c_str(), "r+b"),
                              morphos_file_open((folder / "file").c_str(), "r+b")};
  // The test keeps the position of each stream and the expected contents itself, and checks every
  // step against them.
  size_t positions[2] = {};
  // The fixed seed gives the same steps in each run, so the step number in a failure's message can
  // be found again.
  std::mt19937 random(1);
  std::string got;
  for (int n = 0; n < 20000; ++n) {
    int which = random() % 2;
    VYR_IOStream *stream = streams[which];
    size_t &position = positions[which];
    // Fifteen of sixteen sizes are 0 to 8 bytes, which a buffer can serve many times over; the
    // others go up to 5999. `left` is what remains before the end of the file.
    size_t size = random() % 16 ? random() % 9 : random() % 6000, left = model.size() - position;
    switch (random() % 16) {
      case 0: {
        int whence = int(random() % 3);
        size_t target = random() % (model.size() + 1);
        // The offset is counted back from the wanted target. From position 500 to target 200 with
        // `whence` 1 it is -300. The target may be the end itself, where reads then yield nothing.
        int64_t base = whence == 0 ? 0 : whence == 1 ? int64_t(position) : int64_t(model.size());
        ASSERT_EQ(VYR_SeekIO(stream, int64_t(target) - base, whence), int64_t(target));
        position = target;
        break;
      }
      case 1: {
        // Writes stop at the end of the file, so it keeps its 20,000 bytes and the model never has
        // to grow.
        std::string text(std::min(size, left), char(random()));
        ASSERT_EQ(VYR_WriteIO(stream, text.data(), text.size()), text.size());
        model.replace(position, text.size(), text);
        position += text.size();
        break;
      }
      case 2:
        ASSERT_EQ(VYR_TellIO(stream), int64_t(position));
        break;
      case 3:
        ASSERT_TRUE(VYR_FlushIO(stream));
        break;
      default:
        got.resize(size);
        ASSERT_EQ(VYR_ReadIO(stream, got.data(), size), std::min(size, left));
        // A read of no bytes says nothing about the status. Otherwise the end is reported only
        // when more was asked for than is left: a read that stops exactly at the end is still
        // ready.
        if (size) {
          ASSERT_EQ(VYR_GetIOStatus(stream), size > left ? VYR_IO_STATUS_EOF : VYR_IO_STATUS_READY);
        }
        got.resize(std::min(size, left));
        // The model holds the writes of both streams, so what one stream has read ahead must not
        // hide what the other wrote since, whether flushed or not.
        ASSERT_EQ(got, model.substr(position, got.size())) << "at " << position << " in step " << n;
        position += got.size();
    }
  }
  EXPECT_TRUE(VYR_CloseIO(streams[0]) && VYR_CloseIO(streams[1]));
  EXPECT_EQ(folder.Read("file"), model);
}

TEST(FileStream, SharesItsHandle) {
  TemporaryFolder folder;
  folder.Write("file", "0123456789");
  VYR_IOStream *stream = morphos_file_open((folder / "file").c_str(), "rb");
  uint8_t first, second;
  char direct;
  VYR_ReadU8(stream, &first);
  auto *handle = static_cast<FileHandle *>(
      VYR_GetPointerProperty(VYR_GetIOProperties(stream), VYR_PROP_IOSTREAM_MORPHOS_POINTER, nullptr));
  ASSERT_TRUE(handle);
  // The stream may have read ahead, yet whoever takes its handle must find it where the stream's
  // user is. The direct read gets "1", and the stream then goes on with "2".
  EXPECT_EQ(Read(handle, &direct, 1), 1);
  VYR_ReadU8(stream, &second);
  EXPECT_EQ(std::string({char(first), direct, char(second)}), "012");
  VYR_CloseIO(stream);
}

TEST(FileStream, GoesBeyondFourGigabytes) {
  TemporaryFolder folder;
  std::string name = folder / "large";
  folder.Write("large", "");
  // 5 GiB and 5 bytes. Cut to 32 bits it would be 0x40000005, so a size or position that loses its
  // upper half shows at once.
  constexpr int64_t size = 0x140000005;
  std::filesystem::resize_file(name, uint64_t(size));
  VYR_IOStream *stream = morphos_file_open(name.c_str(), "r+b");
  ASSERT_TRUE(stream);
  EXPECT_EQ(VYR_GetIOSize(stream), size);
  EXPECT_EQ(VYR_SeekIO(stream, -4, VYR_IO_SEEK_END), size - 4);
  EXPECT_TRUE(VYR_WriteU32BE(stream, 0x12345678));
  EXPECT_EQ(VYR_SeekIO(stream, size - 4, VYR_IO_SEEK_START), size - 4);
  uint16_t half = 0;
  // The second read replaces the result of the first: big-endian, 0x12345678 gives 0x1234 and then
  // 0x5678, and the position ends up at the size again.
  EXPECT_TRUE(VYR_ReadU16BE(stream, &half) && VYR_ReadU16BE(stream, &half));
  EXPECT_EQ(half, 0x5678);
  EXPECT_EQ(VYR_TellIO(stream), size);
  EXPECT_TRUE(VYR_CloseIO(stream));
  EXPECT_FALSE(VYR_LoadFile(name.c_str(), nullptr));
}

TEST(WholeFile, ComesBackAsItWasSaved) {
  TemporaryFolder folder;
  for (size_t size : {0, 1, 4096, 100000}) {
    std::string name = folder / "file", text = Text(size);
    ASSERT_TRUE(VYR_SaveFile(name.c_str(), text.data(), size));
    size_t loaded;
    auto *data = static_cast<char *>(VYR_LoadFile(name.c_str(), &loaded));
    ASSERT_TRUE(data);
    // One byte more than the size is compared, as the loader puts a zero behind the contents. An
    // empty file thus still yields memory, with this zero alone.
    EXPECT_EQ(std::string(data, loaded + 1), text + '\0');
    VYR_FreeMemory(data);
  }
}

// It says that its size is 0.
TEST(WholeFile, LoadsWhatTheSystemMakesUp) {
  size_t size;
  VYR_FreeMemory(VYR_LoadFile("/proc/self/status", &size));
  // The loader therefore can't trust the size it is told, but must read on until nothing more
  // comes.
  EXPECT_GT(size, 0u);
}

// A full disk once took the old savegame too, and two programs that saved at once left a mixture.
TEST(WholeFile, IsSeenWholeOrNotAtAll) {
  TemporaryFolder folder;
  const std::string name = folder / "save", text = Text(100000);
  VYR_Storage *storage = VYR_OpenFileStorage(folder.Path().c_str());
  auto in_storage = [&] { return VYR_WriteStorageFile(storage, "save", text.data(), text.size()); };
  auto by_name = [&] { return VYR_SaveFile(name.c_str(), text.data(), text.size()); };
  for (const std::function<bool()> &save : {std::function<bool()>(in_storage), std::function<bool()>(by_name)}) {
    folder.Write("save", "old");
    std::filesystem::permissions(name, std::filesystem::perms(0600));
    // Half of the 100,000 bytes fit, so the save fails midway and not at its start.
    SetFreeSpace(50000);
    EXPECT_FALSE(save());
    EXPECT_EQ(folder.Read("save"), "old");
    std::filesystem::remove(name);
    EXPECT_FALSE(save());
    SetFreeSpace(-1);
    // The last failed save had no older file to fall back on. Neither a part of the new one nor a
    // helper file may remain.
    EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));
  }

  FileToSave first, second;
  ASSERT_TRUE(BeginFile(&first, name.c_str()) && BeginFile(&second, name.c_str()));
  VYR_WriteIO(first.stream, "1111", 4);
  VYR_WriteIO(second.stream, "22", 2);
  // The second save ends first, and the first one then replaces its result. If both had written to
  // one common file, "22" over "1111" would have left "2211".
  EXPECT_TRUE(EndFile(second, true) && EndFile(first, true));
  EXPECT_EQ(folder.Read("save"), "1111");
  VYR_CloseStorage(storage);
}

// Who may do what with a file, and what else others keep beside its contents.
static std::map<std::string, std::string> RightsOf(const std::string &name) {
  struct stat file = {};
  char names[1000], value[1000];
  stat(name.c_str(), &file);
  std::map<std::string, std::string> rights = {{"owner", std::to_string(file.st_uid)},
                                               {"group", std::to_string(file.st_gid)},
                                               {"mode", std::to_string(file.st_mode)}};
  // The names come one after another, each with its zero, so the loop steps by length plus one.
  // After a failure the size is -1 and the loop doesn't begin.
  const ssize_t size = listxattr(name.c_str(), names, sizeof names);
  for (const char *at = names; at < names + size; at += strlen(at) + 1)
    rights[at].assign(value, getxattr(name.c_str(), at, value, sizeof value));
  return rights;
}

// Access lists were once lost, other names went on showing the old contents, and links became files.
TEST(WholeFile, ChangesNothingButItsContents) {
  TemporaryFolder folder;
  const std::string name = folder / "save", link = folder / "link", second = folder / "second";
  folder.Write("save", "old");
  chmod(name.c_str(), 0640);
  chown(name.c_str(), 1234, 1235);  // who may give files away leaves them to their owners
  setxattr(name.c_str(), "user.note", "mine", 4, 0);
  // Its owner reads and writes, user 7 reads, its group does nothing.
  const uint8_t access_list[] = {2, 0, 0,   0,   1,   0,   6,  0, 255, 255, 255, 255, 2,   0,  4,
                                 0, 7, 0,   0,   0,   4,   0,  0, 0,   255, 255, 255, 255, 16, 0,
                                 4, 0, 255, 255, 255, 255, 32, 0, 0,   0,   255, 255, 255, 255};
  setxattr(name.c_str(), "system.posix_acl_access", access_list, sizeof access_list, 0);
  // Taken after all the changes above, whose results aren't checked: some need privileges or a
  // file system that knows them. Whatever took hold is what a save must keep.
  const auto rights = RightsOf(name);
  EXPECT_TRUE(VYR_SaveFile(name.c_str(), "newer", 5));
  EXPECT_EQ(folder.Read("save"), "newer");
  EXPECT_EQ(RightsOf(name), rights);

  std::filesystem::create_symlink("save", link);
  std::filesystem::create_hard_link(name, second);
  // The shorter text comes second, so the rest of the longer one must be cut off. Otherwise
  // "shortr than before" would remain.
  for (const std::string &text : {std::string("longer than before"), std::string("short")}) {
    EXPECT_TRUE(VYR_SaveFile(link.c_str(), text.data(), text.size())) << VYR_GetError();
    // The second name shows the new contents only if the file itself was written, not replaced by
    // another under the first name.
    EXPECT_EQ(folder.Read("second"), text);
    EXPECT_TRUE(std::filesystem::is_symlink(link));
    EXPECT_EQ(RightsOf(name), rights);
  }
}

// A full disk once took the file behind a link, whose contents were overwritten.
TEST(WholeFile, IsReplacedBehindLinks) {
  TemporaryFolder folder;
  folder.Write("real/save", "0");
  folder.Write("there/other", "");
  std::filesystem::create_symlink("real", folder / "folder");
  // A relative target counts from the folder of its link, here `there`. The way leads on through
  // `folder`, itself a link, to real/save.
  std::filesystem::create_symlink("../folder/save", folder / "there/chain");
  const std::pair<const char *, std::string> kLinks[] = {
      {"relative", "real/save"}, {"absolute", folder / "real/save"}, {"chain", "there/chain"}};
  std::string expected = "0";
  // Each link's name is also the text saved through it. `expected` holds the text of the round
  // before, which the reader opened before the save must still see in full.
  for (auto &[link, target] : kLinks) {
    std::filesystem::create_symlink(target, folder / link);
    std::ifstream reader(folder / "real/save");  // who has the older file open keeps it whole
    const std::string text = link;
    EXPECT_TRUE(VYR_SaveFile((folder / link).c_str(), text.data(), text.size())) << VYR_GetError();
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(reader), {}), expected) << link;
    EXPECT_EQ(folder.Read("real/save"), expected = text);
    EXPECT_TRUE(std::filesystem::is_symlink(folder / link));
  }

  // The target doesn't exist yet. The save must create it there and not put a file in the link's
  // place.
  std::filesystem::create_symlink("real/new", folder / "dangling");
  EXPECT_TRUE(VYR_SaveFile((folder / "dangling").c_str(), "new", 3));
  EXPECT_EQ(folder.Read("real/new"), "new");
  // This link leads to itself, so following links has to end with a failure and not go on forever.
  std::filesystem::create_symlink("loop", folder / "loop");
  EXPECT_FALSE(VYR_SaveFile((folder / "loop").c_str(), "new", 3));

  // Links in /proc, as /dev/stdout is one, lead to what somebody has open: that gets the contents.
  const int file = ::open((folder / "real/save").c_str(), O_RDWR);
  EXPECT_TRUE(VYR_SaveFile(("/proc/self/fd/" + std::to_string(file)).c_str(), "out", 3)) << VYR_GetError();
  char text[4] = "";
  // Read through the descriptor and not by name: had the save replaced real/save, this file would
  // still hold the older text.
  EXPECT_EQ(pread(file, text, 3, 0), 3);
  EXPECT_STREQ(text, "out");
  close(file);
}

// They did the work first, and then learned that it was in vain.
TEST(WholeFile, RefusesAtOnceWhoMayNotWrite) {
  TemporaryFolder folder;
  folder.Write("save", "old");
  // Others may enter the folder, so the refusal comes from the file's own mode. An owner who isn't
  // root could replace the file by means of the folder's rights, and must be refused as well.
  chmod(folder.Path().c_str(), 0755);
  chmod((folder / "save").c_str(), 0444);
  std::thread([&] {
    if (!geteuid()) syscall(SYS_setresuid, -1, 65534, -1);  // root may; this changes the thread alone
    FileToSave file;
    // The refusal has to come from BeginFile, before there is a stream to write the contents to.
    EXPECT_FALSE(BeginFile(&file, (folder / "save").c_str()));
  }).join();
  EXPECT_EQ(folder.Read("save"), "old");
}

// They were once given by name: the folder's owner laid a link there, and could read a file that was none of his
// business.
TEST(WholeFile, GivesRightsToNoOtherFile) {
  TemporaryFolder folder, elsewhere;
  const std::string name = folder / "save", secret = elsewhere / "secret";
  folder.Write("save", "old");
  elsewhere.Write("secret", "mine");
  chmod(name.c_str(), 0644);
  chmod(secret.c_str(), 0600);
  const auto rights = RightsOf(secret);
  FileToSave file;
  ASSERT_TRUE(BeginFile(&file, name.c_str()));
  // Apart from `save`, the folder holds only what BeginFile put there. It must be closed to others
  // until the end, though the old file is open to all with 0644. A link to the secret then takes
  // its place.
  for (auto &entry : std::filesystem::directory_iterator(folder.Path())) {
    if (entry.path() == name) continue;
    EXPECT_EQ(int(entry.status().permissions()), 0600);
    std::filesystem::remove(entry);
    std::filesystem::create_symlink(secret, entry);
  }
  VYR_WriteIO(file.stream, "new", 3);
  // The result isn't checked, as the save may well fail now. What counts is that the secret keeps
  // its 0600 and doesn't get the 0644 meant for the saved file.
  EndFile(file, true);
  EXPECT_EQ(RightsOf(secret), rights);
  EXPECT_EQ(elsewhere.Read("secret"), "mine");
}

// A file that can't be replaced, as it has two names, once lost its contents when there was no room for the new ones.
TEST(WholeFile, SurvivesAFullDiskInPlace) {
  TemporaryFolder folder;
  // Mounting takes privileges that many runs lack, so the test is then skipped.
  if (mount("none", folder.Path().c_str(), "tmpfs", 0, "size=1m")) GTEST_SKIP() << "no small disk can be had here";
  // The disk has 1024 KiB. The old 300 and a separate copy of the new 600 fit, but growing the old
  // file to 600 as well would take 1200. The lack thus shows only when the copy is to go into
  // place, and must be noticed before the old contents are touched.
  const std::string old(300 << 10, 'o'), longer(600 << 10, 'n');
  folder.Write("save", old);
  std::filesystem::create_hard_link(folder / "save", folder / "second");
  EXPECT_FALSE(VYR_SaveFile((folder / "save").c_str(), longer.data(), longer.size()));
  EXPECT_STREQ(VYR_GetError(), "Couldn't replace the file (error 221)");
  // Compared inside EXPECT_TRUE, so that a failure doesn't print 300 KiB of text.
  EXPECT_TRUE(folder.Read("save") == old);
  // A folder can't be removed while a disk is mounted on it, so this comes before `folder` goes
  // out of scope.
  umount(folder.Path().c_str());
}

// Where the contents are copied into place, another thread once loaded some of both.
TEST(WholeFile, IsInUseWhileItIsWrittenInPlace) {
  TemporaryFolder folder;
  const std::string name = folder / "second";
  folder.Write("save", "");
  std::filesystem::create_hard_link(folder / "save", name);
  std::atomic<bool> done = false;
  std::thread other([&] {
    for (int i = 0; i < 300; ++i) {
      // Each save has one letter throughout and the same length, so a load that met two saves
      // holds both letters.
      const std::string text(200000, char('a' + i % 2));
      VYR_SaveFile(name.c_str(), text.data(), text.size());
    }
    done = true;
  });
  int mixtures = 0;
  while (!done) {
    size_t size;
    auto *text = static_cast<char *>(VYR_LoadFile(name.c_str(), &size));
    // XOR with both letters turns "a" into "b" and "b" into "a", so memchr looks for the letter
    // that doesn't belong. A refused load and the empty file from the start don't count as
    // mixtures.
    mixtures += text && size && (size != 200000 || memchr(text, text[0] ^ 'a' ^ 'b', size));
    VYR_FreeMemory(text);
  }
  other.join();
  EXPECT_EQ(mixtures, 0);
}

// One of two that wrote a file in place at once was refused.
TEST(WholeFile, IsWrittenInPlaceInTurns) {
  TemporaryFolder folder;
  folder.Write("save", "");
  std::filesystem::create_hard_link(folder / "save", folder / "second");
  std::atomic<int> failures = 0;
  auto save = [&](char letter) {
    const std::string text(200000, letter);
    // Both threads save 50 times, and each save must wait for its turn and succeed, not report
    // that the file is in use.
    for (int i = 0; i < 50; ++i) failures += !VYR_SaveFile((folder / "save").c_str(), text.data(), text.size());
  };
  std::thread other(save, 'a');
  save('b');
  other.join();
  EXPECT_EQ(failures, 0) << VYR_GetError();
}

// Who saved a file that another one had just replaced once wrote into that, while others still read it.
TEST(WholeFile, StaysWholeWhenManySaveIt) {
  TemporaryFolder folder;
  static std::string name;
  name = folder / "save";
  folder.Write("save", std::string(1, '1'));
  static std::atomic<int> left;
  // The threads are detached, so this count alone tells the reader when the last has finished. It
  // is set here, before any of them starts.
  left = 4;
  auto save = [](void *) {
    for (int i = 0; i < 1000; ++i) {
      // The first character gives away the length: "1" stands alone, and "4" comes 30,001 times.
      // The reader rebuilds the whole text from it and so notices a cut, a rest or a mixture.
      const std::string text(i % 9 * 10000 + 1, char('1' + i % 9));
      VYR_SaveFile(name.c_str(), text.data(), text.size());
    }
    return --left;
  };
  for (int i = 0; i < 4; ++i) VYR_DetachThread(VYR_CreateThread(save, "saver", nullptr));
  int mixtures = 0;
  while (left) {
    const std::string text = folder.Read("save");
    mixtures += text.empty() || text != std::string((text[0] - '1') * 10000 + 1, text[0]);
  }
  EXPECT_EQ(mixtures, 0);
}

// Its failures once had no message.
TEST(OwnStream, MayFailWithoutAMessage) {
  // Its functions fail without setting an error, so the messages expected below must come from the
  // library's own calls.
  VYR_IOStreamInterface iface;
  VYR_INIT_INTERFACE(&iface);
  iface.write = [](void *, const void *, size_t, VYR_IOStatus *) -> size_t { return 0; };
  iface.seek = [](void *, int64_t, int) -> int64_t { return -1; };
  iface.close = [](void *) { return false; };
  VYR_IOStream *stream = VYR_OpenIO(&iface, nullptr);
  // With `false` the stream stays open after the failure, as the calls below need it.
  EXPECT_FALSE(VYR_SaveFileToStream(stream, "text", 4, false));
  EXPECT_STREQ(VYR_GetError(), "Error writing to datastream");
  // Cleared each time, so that an older message can't pass for that of the next call.
  VYR_ClearError();
  EXPECT_EQ(VYR_SeekIO(stream, 0, VYR_IO_SEEK_START), -1);
  EXPECT_STREQ(VYR_GetError(), "Error seeking in datastream");
  VYR_ClearError();
  EXPECT_FALSE(VYR_CloseIO(stream));
  EXPECT_STREQ(VYR_GetError(), "Error closing datastream");
}

TEST(WholeFile, ReportsEachFault) {
  TemporaryFolder folder;
  std::string name = folder / "file", text = Text(100000);
  auto save = [&] { return VYR_SaveFile(name.c_str(), text.data(), text.size()); };
  auto load = [&] {
    size_t size;
    void *data = VYR_LoadFile(name.c_str(), &size);
    VYR_FreeMemory(data);
    return data != nullptr;
  };
  ASSERT_TRUE(save() && load());

  SetFreeSpace(50000);
  EXPECT_FALSE(save());
  EXPECT_STREQ(VYR_GetError(), "Error writing to datastream (error 221)");
  SetFreeSpace(-1);
  FailCalls("Write");
  EXPECT_FALSE(save());
  // It must succeed without StopFailures: the fault asked for above hits a single call, and
  // nothing of it may linger.
  ASSERT_TRUE(save());
  EXPECT_FALSE(VYR_SaveFile(name.c_str(), nullptr, 1));
  EXPECT_TRUE(folder.Read("file") == text);  // once such a call emptied it
  // The write has succeeded by then, but a failing close must still make the whole save fail.
  FailCalls("Close");
  EXPECT_FALSE(save());
  // Only the beginning is compared, as the message may go on with an error number.
  EXPECT_EQ(std::string(VYR_GetError()).find("Error closing datastream"), 0u);
  ASSERT_TRUE(save());
  FailCalls("Read");
  EXPECT_FALSE(load());
  EXPECT_EQ(std::string(VYR_GetError()).find("Error reading from datastream"), 0u);
  EXPECT_TRUE(load());
}

// What was read ahead still counts when the disk fails behind it.
TEST(FileStream, TellsWhereReadingFails) {
  TemporaryFolder folder;
  folder.Write("file", std::string(10000, 'x'));
  VYR_IOStream *stream = morphos_file_open((folder / "file").c_str(), "rb");
  // Two reads of the system succeed and the later ones fail, so the error comes after some bytes
  // have arrived but before the end of the 10,000.
  FailCalls("Read", 1000000, 2);
  int count = 0;
  while (VYR_ReadU8(stream, nullptr)) ++count;
  EXPECT_EQ(VYR_GetIOStatus(stream), VYR_IO_STATUS_ERROR);
  // The position must equal the number of bytes handed out: none lost, none counted for the read
  // that failed.
  EXPECT_EQ(VYR_TellIO(stream), count);
  StopFailures();
  EXPECT_TRUE(VYR_ReadU8(stream, nullptr));
  VYR_CloseIO(stream);
}

TEST(FileStream, AppendsAtTheEndOrNotAtAll) {
  TemporaryFolder folder;
  std::string text(5000, 'x');
  // The number says how many seeks work before they fail. Appending after reading needs two, so
  // only the last round may write.
  for (int working_seeks = 0; working_seeks < 3; ++working_seeks) {
    folder.Write("file", text);
    VYR_IOStream *stream = morphos_file_open((folder / "file").c_str(), "a+");
    // Four bytes are read first, so that the stream has a position of its own, and perhaps bytes
    // read ahead, when the append begins.
    EXPECT_TRUE(VYR_ReadU16BE(stream, nullptr) && VYR_ReadU16BE(stream, nullptr));
    FailCalls("Seek", 1000, working_seeks);
    bool written = VYR_WriteU8(stream, 'A');
    StopFailures();
    EXPECT_EQ(written, working_seeks == 2);
    // After success it stands behind the new byte, at 5000 + 1. After a failure it is still at 4,
    // as if nothing had been tried.
    EXPECT_EQ(VYR_TellIO(stream), written ? 5001 : 4);
    VYR_CloseIO(stream);
    EXPECT_TRUE(folder.Read("file") == text + (written ? "A" : ""));
  }
}

// Two threads that found the same end once wrote over each other.
TEST(FileStream, KeepsWhatSeveralThreadsAppend) {
  TemporaryFolder folder;
  std::string name = folder / "log";
  constexpr int kLines = 10000;
  // Each thread opens a stream of its own, so they share only the file, and each write has to find
  // the end anew.
  auto append = [](void *name) {
    VYR_IOStream *stream = morphos_file_open(static_cast<char *>(name), "a");
    for (int i = 0; i < kLines; ++i) VYR_WriteIO(stream, "a line\n", 7);
    return int(VYR_CloseIO(stream));
  };
  VYR_Thread *threads[3];
  for (VYR_Thread *&thread : threads) thread = VYR_CreateThread(append, "appender", name.data());
  for (VYR_Thread *thread : threads) VYR_WaitThread(thread, nullptr);
  // Three threads with 10,000 lines of 7 bytes make 210,000. A line written over another would
  // leave the file shorter.
  EXPECT_EQ(folder.Read("log").size(), 7u * kLines * std::size(threads));
}
