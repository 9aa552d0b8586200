// The dos layer as the libraries meet it: paths, folders of a task, files of any size, variables, failures.
#include <control.h>
#include <gtest/gtest.h>
#include <proto/dos.h>
#include <proto/posix.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

namespace {
namespace fs = std::filesystem;

// Creates the file or empties an old one. If it can't be opened, ASSERT_TRUE leaves only this
// function, and the test goes on.
void Put(const char *name, const std::string &text) {
  FileHandle *file = Open(name, MODE_NEWFILE);
  ASSERT_TRUE(file) << name << ": " << IoErr();
  EXPECT_EQ(Write(file, text.data(), text.size()), int32_t(text.size()));
  EXPECT_TRUE(Close(file));
}

// Gives the first 100 bytes, or the code of a failed Open() as text such as "error 205", so that
// one comparison covers both. A failed Read() looks like an empty file.
std::string Get(const char *name) {
  FileHandle *file = Open(name, MODE_OLDFILE);
  if (!file) return "error " + std::to_string(IoErr());
  char text[100];
  int32_t count = Read(file, text, sizeof text);
  Close(file);
  return std::string(text, std::max(count, 0));
}

std::string NameOf(FileLock *lock) {
  char name[1000] = "";
  NameFromLock(lock, name, sizeof name);
  UnLock(lock);
  return name;
}

// CreateDir() hands out a lock; if it were kept, the folder would stay in use and couldn't be
// deleted.
void MakeFolder(const char *name) {
  FileLock *lock = CreateDir(name);
  EXPECT_TRUE(lock) << name;
  UnLock(lock);
}

class Dos : public testing::Test {
 protected:
  void SetUp() override {
    MakeFolder("RAM:Work");
    MakeFolder("RAM:Work/Inner");
    SetAssign("WORK", HostPath("RAM:Work").c_str());
  }
  // Injected failures and the limit on space could otherwise reach the next test, so they are
  // lifted first. The folder is removed through the host's path, which needs no WORK: any more.
  void TearDown() override {
    StopFailures();
    SetFreeSpace(-1);
    SetAssign("WORK", nullptr);
    fs::remove_all(HostPath("RAM:Work"));
  }
};

TEST_F(Dos, PathsLeadWhereTheSystemSaysSo) {
  Put("WORK:Note.txt", "note");
  std::string host = HostPath("WORK:");
  struct {
    const char *path;
    std::string text;
  } cases[] = {
      {"ram:work/note.TXT", "note"},                                          // names match in any case
      {"WORK:Inner//Note.txt", "note"},                                       // an empty part is the parent
      {"WORK:/Work/Note.txt", "note"},  {"RAM:/Work/Note.txt", "error 205"},  // a volume has none
      {"NOSUCH:Note.txt", "error 218"}, {"WORK:None", "error 205"},
      {"WORK:Inner", "error 212"},  // a folder is no file
  };
  for (auto &c : cases) EXPECT_EQ(Get(c.path), c.text) << c.path;
  // Here a double slash is a mere separator, so it takes Inner/.. to reach Note.txt.
  EXPECT_EQ(Get((host + "//Inner/..//Note.txt").c_str()), "note");  // the host's paths keep the host's rules
  EXPECT_EQ(Get((host + "/note.txt").c_str()), "error 205");
  EXPECT_FALSE(Open("NOSUCH:New", MODE_NEWFILE));
  EXPECT_FALSE(fs::exists("NOSUCH:New"));

  // The exact name comes first.
  Put((host + "/note.txt").c_str(), "other");
  EXPECT_EQ(Get("WORK:note.txt"), "other");
  EXPECT_EQ(Get("WORK:Note.txt"), "note");
  // The name comes back with the spelling on the disk and with RAM: in place of the assign.
  EXPECT_EQ(NameOf(Lock("work:inner", ACCESS_READ)), "RAM:Work/Inner");
  EXPECT_EQ(HostPath("PROGDIR:"), fs::read_symlink("/proc/self/exe").parent_path());
}

TEST_F(Dos, EachTaskHasItsDirectory) {
  Put("WORK:Inner/file", "inner");
  Put("WORK:file", "outer");
  // CurrentDir() returns the lock that was set before; that one has to be put back before inner
  // can be unlocked.
  FileLock *inner = Lock("WORK:Inner", ACCESS_READ), *old = CurrentDir(inner);
  char name[100];
  EXPECT_STREQ(posix::getcwd(name, sizeof name), "RAM:Work/Inner");
  std::thread([] {
    FileLock *outer = Lock("WORK:", ACCESS_READ), *old = CurrentDir(outer);
    EXPECT_EQ(Get("file"), "outer");
    UnLock(CurrentDir(old));
    // With the thread's first directory back, the name leads nowhere, while the main thread still
    // finds its own file below.
    EXPECT_EQ(Get("file"), "error 205");
  }).join();
  EXPECT_EQ(Get("FILE"), "inner");
  posix::FileStatus here;
  EXPECT_EQ(posix::stat("", &here), 0);
  EXPECT_EQ(here.kind, posix::FileStatus::kDirectory);
  FileLock *copy = DupLock(inner), *parent = ParentDir(inner);
  EXPECT_EQ(SameLock(inner, copy), 0);
  EXPECT_EQ(SameLock(inner, parent), 1);
  UnLock(copy), UnLock(parent);
  EXPECT_EQ(CurrentDir(old), inner);
  UnLock(inner);

  FileLock *program = Lock("WORK:Inner", ACCESS_READ);
  old = SetProgramDir(program);
  EXPECT_EQ(Get("PROGDIR:file"), "inner");
  UnLock(SetProgramDir(old));
}

TEST_F(Dos, FoldersAreListed) {
  // File i holds i bytes, so the sizes add up to 0 + 1 + ... + 299 = 44850 and show whether one
  // was left out or came twice.
  for (int i = 0; i < 300; ++i) Put(("WORK:Inner/" + std::to_string(i)).c_str(), std::string(i, 'x'));
  MakeFolder("WORK:Inner/Folder");
  symlink("nowhere", HostPath("WORK:Inner/Broken").c_str());
  FileLock *lock = Lock("WORK:Inner", ACCESS_READ);
  auto *info = static_cast<FileInfoBlock *>(AllocDosObject(DOS_FIB));
  ASSERT_TRUE(Examine(lock, info));
  EXPECT_GT(info->entry_type, 0);
  EXPECT_STREQ(info->name, "Inner");
  int64_t bytes = 0;
  int files = 0, folders = 0;
  while (ExNext(lock, info)) {
    (info->entry_type > 0 ? folders : files)++;
    if (isdigit(info->name[0])) {
      EXPECT_EQ(info->size, atoi(info->name));
      bytes += info->size;
      // Deleting while listing must not make ExNext() skip or repeat entries.
      EXPECT_TRUE(DeleteFile((std::string("WORK:Inner/") + info->name).c_str()));
    }
  }
  EXPECT_EQ(IoErr(), ERROR_NO_MORE_ENTRIES);
  // The 300 numbered ones and the broken link, which counts as a file.
  EXPECT_EQ(files, 301);
  EXPECT_EQ(folders, 1);
  EXPECT_EQ(bytes, 299 * 300 / 2);
  // The lock still holds the folder. Once it is given back, the reason changes: Folder and Broken
  // are still in it.
  EXPECT_FALSE(DeleteFile("WORK:Inner"));
  EXPECT_EQ(IoErr(), ERROR_OBJECT_IN_USE);
  UnLock(lock);
  EXPECT_FALSE(DeleteFile("WORK:Inner"));
  EXPECT_EQ(IoErr(), ERROR_DIRECTORY_NOT_EMPTY);
  FreeDosObject(DOS_FIB, info);
}

TEST_F(Dos, AFileInUseIsNotEmptied) {
  Put("WORK:file", "precious");
  FileHandle *reader = Open("WORK:file", MODE_OLDFILE);
  // Refused before anything is cut off: the text is still whole after the reader has closed.
  EXPECT_FALSE(Open("WORK:file", MODE_NEWFILE));
  EXPECT_EQ(IoErr(), ERROR_OBJECT_IN_USE);
  EXPECT_EQ(posix::remove("WORK:file"), -1);
  EXPECT_EQ(errno, EBUSY);
  Close(reader);
  EXPECT_EQ(Get("WORK:file"), "precious");
  FileHandle *writer = Open("WORK:file", MODE_NEWFILE);
  // While a file is being written, it can't be opened even for reading; 202 is
  // ERROR_OBJECT_IN_USE.
  EXPECT_EQ(Get("WORK:file"), "error 202");
  Close(writer);
  EXPECT_EQ(posix::remove("WORK:file"), 0);
}

TEST_F(Dos, AnOldFileIsWrittenInPlace) {
  Put("WORK:file", "0123456789");
  FileHandle *file = Open("WORK:file", MODE_OLDFILE);
  char three[3];
  EXPECT_EQ(Read(file, three, 3), 3);
  // Reading and writing share one position: 3 after the first read, 6 after abc, 9 after 678.
  EXPECT_EQ(Write(file, "abc", 3), 3);
  EXPECT_EQ(Read(file, three, 3), 3);
  EXPECT_EQ(std::string(three, 3), "678");
  EXPECT_EQ(Seek64(file, 11, OFFSET_BEGINNING), -1);
  EXPECT_EQ(IoErr(), ERROR_SEEK_ERROR);
  // Returns the position before the move, 9, which also shows that the failed seek changed
  // nothing. One byte is left to read from the new place.
  EXPECT_EQ(Seek64(file, -1, OFFSET_END), 9);  // where it was
  EXPECT_EQ(Read(file, three, 3), 1);
  Close(file);
  EXPECT_EQ(Get("WORK:file"), "012abc6789");
}

// Two programs that kept one log wrote over each other's lines.
TEST_F(Dos, TheEndMovesWithWhatOthersWrite) {
  Put("WORK:log", "first ");
  FileHandle *file = Open("WORK:log", MODE_READWRITE);
  EXPECT_EQ(Seek64(file, 0, OFFSET_END), 0);
  std::ofstream(HostPath("WORK:log"), std::ios::app) << "other ";
  // The file had 6 bytes when the handle went to its end, and 12 after the other writer. The text
  // must land at 12, not at 6, which leaves the position at 16.
  EXPECT_EQ(Write(file, "last", 4), 4);
  EXPECT_EQ(Seek64(file, 0, OFFSET_CURRENT), 16);
  Close(file);
  EXPECT_EQ(Get("WORK:log"), "first other last");
}

TEST_F(Dos, PipesWaitForTheirOtherEnd) {
  ASSERT_EQ(mkfifo(HostPath("WORK:pipe").c_str(), 0600), 0);
  char text[7] = "";
  // Opening a pipe waits until its other end is opened too, so the two ends need a thread each.
  std::thread reader([&] {
    FileHandle *file = Open("WORK:pipe", MODE_OLDFILE);
    EXPECT_EQ(Read(file, text, 6), 6);  // once only what the first write brought
    Close(file);
  });
  FileHandle *file = Open("WORK:pipe", MODE_NEWFILE);
  EXPECT_EQ(Write(file, "abc", 3), 3);
  // Gives the reader time to take abc alone, so that it has to wait for the rest of its 6 bytes.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  EXPECT_EQ(Write(file, "def", 3), 3);
  reader.join();
  EXPECT_STREQ(text, "abcdef");
  // Nobody reads any more: the write has to fail without a signal ending the program.
  EXPECT_EQ(Write(file, "lost", 4), -1);
  Close(file);
}

TEST_F(Dos, FilesGrowBeyond4GiB) {
  constexpr int64_t kSize = 5'000'000'000;
  FileHandle *file = Open("WORK:big", MODE_READWRITE);
  ASSERT_TRUE(file);
  // Sets the length without writing 5 GB of data. 5,000,000,000 is above 4,294,967,296, so sizes
  // and positions from here on don't fit 32 bits.
  fs::resize_file(HostPath("WORK:big"), kSize);
  EXPECT_EQ(Seek64(file, 0, OFFSET_END), 0);
  EXPECT_EQ(Write(file, "end", 3), 3);
  EXPECT_EQ(Seek64(file, -3, OFFSET_CURRENT), kSize + 3);
  char text[4] = "";
  EXPECT_EQ(Read(file, text, 4), 3);
  EXPECT_STREQ(text, "end");
  auto *info = static_cast<FileInfoBlock *>(AllocDosObject(DOS_FIB));
  EXPECT_TRUE(ExamineFH64(file, info));
  EXPECT_EQ(info->size, kSize + 3);
  FreeDosObject(DOS_FIB, info);
  Close(file);
  posix::FileStatus status;
  EXPECT_EQ(posix::stat("WORK:big", &status), 0);
  EXPECT_EQ(status.size, kSize + 3);
}

TEST_F(Dos, FailuresAreReported) {
  FileHandle *file = Open("WORK:file", MODE_NEWFILE);
  SetFreeSpace(5);
  // Five bytes still fit, so a short count comes back along with the error; with no room left, the
  // next call gives -1.
  EXPECT_EQ(Write(file, "0123456789", 10), 5);
  EXPECT_EQ(IoErr(), ERROR_DISK_FULL);
  EXPECT_EQ(Write(file, "0123456789", 10), -1);
  SetFreeSpace(-1);
  FailCalls("Write", 1, 1);
  // One call passes, the next fails, the one after passes again: the file ends up with 01234 and
  // two zeros.
  EXPECT_EQ(Write(file, "0", 1), 1);
  EXPECT_EQ(Write(file, "0", 1), -1);
  EXPECT_EQ(Write(file, "0", 1), 1);
  FailCalls("Close");
  EXPECT_FALSE(Close(file));
  EXPECT_EQ(Get("WORK:file"), "0123400");  // the handle is gone all the same
  FailCalls("mkdir");
  EXPECT_EQ(posix::mkdir("WORK:new", 0770), -1);
  EXPECT_EQ(errno, ENOSPC);
  EXPECT_EQ(posix::mkdir("WORK:new", 0770), 0);
  FailCalls("AllocDosObject");
  EXPECT_FALSE(AllocDosObject(DOS_FIB));
  // Half of a folder once looked like all of it.
  FileLock *folder = Lock("WORK:", ACCESS_READ);
  auto *info = static_cast<FileInfoBlock *>(AllocDosObject(DOS_FIB));
  EXPECT_TRUE(Examine(folder, info));
  FailCalls("readdir", 1, 2);
  EXPECT_FALSE(ExNext(folder, info));
  EXPECT_NE(IoErr(), ERROR_NO_MORE_ENTRIES);
  // The listing can go on after the failure and still finds Inner, file and new.
  int entries = 0;
  while (ExNext(folder, info)) ++entries;
  EXPECT_EQ(entries, 3);
  FreeDosObject(DOS_FIB, info);
  UnLock(folder);
  rlimit former, few;
  getrlimit(RLIMIT_NOFILE, &former);
  // Leaves only the descriptors 0 to 2, so that no further one can be opened; the former limit
  // must come back for later tests.
  few = {3, former.rlim_max};
  setrlimit(RLIMIT_NOFILE, &few);
  EXPECT_FALSE(Open("WORK:file", MODE_OLDFILE));
  EXPECT_EQ(IoErr(), ERROR_TASK_TABLE_FULL) << "too many open files";
  setrlimit(RLIMIT_NOFILE, &former);
}

// A program that was forked once lost RAM: as soon as the first one ended.
TEST(Forked, ProgramsShareRamToTheEnd) {
#if defined __powerpc__
  GTEST_SKIP() << "an emulated program can't start itself again";
#endif
  const std::string ram = testing::TempDir() + "forked";
  auto run = [&] {
    // Written under another name first: the test waits for the final name, which appears only if
    // the child could still use RAM: after its parent had ended.
    std::ofstream(ram + ".new") << HostPath("RAM:");
    const pid_t first = getpid();
    if (!fork()) {
      while (getppid() == first) usleep(1000);
      if (Lock("RAM:T", ACCESS_READ)) fs::rename(ram + ".new", ram);
    }
    exit(0);
  };
  // This style starts the test program anew for the child, instead of going on in a fork that
  // lacks the other threads.
  testing::GTEST_FLAG(death_test_style) = "threadsafe";
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
  std::string path;
  // Waits at most 3000 times 10 ms, about 30 seconds, for the path to arrive and its folder to
  // vanish.
  for (int i = 0; i < 3000 && (path.empty() || fs::exists(path)); ++i, usleep(10000)) std::ifstream(ram) >> path;
  EXPECT_FALSE(path.empty());
  EXPECT_FALSE(fs::exists(path)) << "nobody cleaned up";
  fs::remove(ram), fs::remove(ram + ".new");
}

class Variables : public testing::Test {
 protected:
  void SetUp() override {
    MakeFolder("RAM:Settings");
    SetAssign("ENVARC", HostPath("RAM:Settings").c_str());
  }
  void TearDown() override {
    SetAssign("ENVARC", nullptr);
    fs::remove_all(HostPath("RAM:Settings"));
  }
  // The buffer holds 7 characters and the zero byte, so longer values come back cut. A missing
  // variable gives "none".
  static std::string Value(const char *name, uint32_t flags = 0) {
    char value[8];
    int32_t length = GetVar(name, value, sizeof value, flags);
    return length < 0 ? "none" : std::string(value, length);
  }
};

TEST_F(Variables, OwnOnesHideGlobalOnes) {
  EXPECT_EQ(Value("Tea"), "none");
  EXPECT_TRUE(SetVar("Tea", "green", -1, GVF_GLOBAL_ONLY));
  EXPECT_EQ(Value("tea"), "green");
  EXPECT_TRUE(SetVar("Tea", "black", -1, 0));
  EXPECT_EQ(Value("Tea"), "black");
  EXPECT_EQ(Value("Tea", GVF_GLOBAL_ONLY), "green");
  std::thread([] { EXPECT_EQ(Value("Tea"), "green"); }).join();
  // The first call removes the task's own variable, the second the global one behind it.
  EXPECT_TRUE(DeleteVar("Tea", 0));
  EXPECT_EQ(Value("Tea"), "green");
  EXPECT_TRUE(DeleteVar("Tea", 0));
  EXPECT_EQ(Value("Tea"), "none");
  setenv("PLATFORM_TEST", "host", 1);
  EXPECT_EQ(Value("PLATFORM_TEST"), "host");
  EXPECT_EQ(Value("PLATFORM_TEST", GVF_GLOBAL_ONLY), "none");
}

TEST_F(Variables, ShortBuffersAndLines) {
  SetVar("Long", "0123456789\nmore", -1, GVF_GLOBAL_ONLY);
  EXPECT_EQ(Value("Long", GVF_GLOBAL_ONLY), "0123456");
  // IoErr() tells the full length even when the value was cut: 10 up to the line break, 15 with
  // GVF_BINARY_VAR, which goes past it.
  EXPECT_EQ(IoErr(), 10);
  EXPECT_EQ(Value("Long", GVF_GLOBAL_ONLY | GVF_BINARY_VAR), "0123456");
  EXPECT_EQ(IoErr(), 15);
}

// The user's character set and DEBUG_INVOCATION once never arrived.
TEST_F(Variables, ThoseForProgramsComeFromTheHost) {
  constexpr struct {
    const char *name, *seen;
  } kCases[] = {{"VYR_TEA", "green"}, {"DEBUG_INVOCATION", "green"}, {"LC_CTYPE", "green"}, {"TEAPOT", "none"}};
  for (auto &c : kCases) {
    const char *former = getenv(c.name);
    // Copied, since setenv() may overwrite or free what getenv() returned.
    const std::string kept = former ? former : "";
    setenv(c.name, "green", 1);
    // Setting ENVARC has the variables read anew, so it must follow setenv().
    SetAssign("ENVARC", HostPath("RAM:Settings").c_str());
    EXPECT_EQ(Value((std::string("VYR3/") + c.name).c_str(), GVF_GLOBAL_ONLY), c.seen) << c.name;
    former ? setenv(c.name, kept.c_str(), 1) : unsetenv(c.name);
  }
}

TEST_F(Variables, SavedOnesOutliveTheProgram) {
  EXPECT_TRUE(SetVar("VYR3/Kept", "yes", -1, GVF_GLOBAL_ONLY | GVF_SAVE_VAR));
  EXPECT_TRUE(SetVar("VYR3/Lost", "yes", -1, GVF_GLOBAL_ONLY));
  EXPECT_EQ(Get("ENVARC:VYR3/Kept"), "yes");
  SetAssign("ENVARC", HostPath("RAM:Settings").c_str());  // as a new program would find them
  EXPECT_EQ(Value("VYR3/Kept", GVF_GLOBAL_ONLY), "yes");
  EXPECT_EQ(Value("VYR3/Lost", GVF_GLOBAL_ONLY), "none");
  // Without GVF_SAVE_VAR only the running value goes; the file in ENVARC: stays.
  EXPECT_TRUE(DeleteVar("VYR3/Kept", GVF_GLOBAL_ONLY));
  EXPECT_EQ(Value("VYR3/Kept"), "none");
  EXPECT_EQ(Get("ENVARC:VYR3/Kept"), "yes");
}

TEST(Notification, TellsOfChanges) {
  const int bit = AllocSignal(-1), last_bit = AllocSignal(-1);
  ASSERT_TRUE(bit >= 0 && last_bit >= 0);
  const uint32_t mask = 1u << bit, last_mask = 1u << last_bit;
  NotifyRequest request = {"ENV:NotifyTest/Folder/prefs", NRF_SEND_SIGNAL, FindTask(nullptr), uint8_t(bit), nullptr};
  NotifyRequest last = {"ENV:NotifyTest/Folder/last", NRF_SEND_SIGNAL, FindTask(nullptr), uint8_t(last_bit), nullptr};
  // Changes are told in their order: who hears of this one has heard of all before it.
  auto heard = [&] {
    Put(last.name, "");
    Wait(last_mask);
    // SetSignal() returns the signals as they were and clears the one in the mask, so each call
    // tells only of changes since the last.
    return SetSignal(0, mask) & mask;
  };
  // Neither folder exists yet: the request has to take hold once they are made.
  ASSERT_TRUE(StartNotify(&request));
  MakeFolder("ENV:NotifyTest");
  MakeFolder("ENV:NotifyTest/Folder");
  ASSERT_TRUE(StartNotify(&last));
  Put("ENV:NotifyTest/Folder/prefs", "1");
  EXPECT_EQ(heard(), mask);
  Put("ENV:NotifyTest/Folder/other", "1");
  EXPECT_EQ(heard(), 0u);
  Put("ENV:NotifyTest/Folder/prefs", "2");
  EXPECT_EQ(heard(), mask);
  EndNotify(&request);
  Put("ENV:NotifyTest/Folder/prefs", "3");
  EXPECT_EQ(heard(), 0u);
  EndNotify(&last);
  FreeSignal(bit), FreeSignal(last_bit);
}

// Sanitizers start no threads in a process that was forked, or have locks of their own, which may stay taken there.
#if !defined __SANITIZE_THREAD__ && !defined __SANITIZE_ADDRESS__
// The thread that hears of changes is its parent's.
TEST(Notification, ReachesAForkedProcess) {
  const int bit = AllocSignal(-1);
  NotifyRequest request = {"RAM:ForkedPrefs", NRF_SEND_SIGNAL, FindTask(nullptr), uint8_t(bit), nullptr};
  // Gets the parent's thread for changes running before the fork, which copies only the calling
  // thread.
  ASSERT_TRUE(StartNotify(&request));
  EndNotify(&request);
  const pid_t child = fork();
  if (!child) {
    // Kills a child that would wait in vain, so that the parent sees a status other than 0.
    alarm(100);
    StartNotify(&request);
    Put("RAM:ForkedPrefs", "1");
    _exit(Wait(1u << bit) != 1u << bit);
  }
  int status;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  FreeSignal(bit);
}
#endif

#if !defined __SANITIZE_THREAD__ && !defined __SANITIZE_ADDRESS__
// Whoever looked for a file in a process that was forked could wait for ever, if another thread had done so just then.
TEST(Forked, ProgramsFindFiles) {
  auto look = [] { UnLock(Lock("ENV:VYR3", ACCESS_READ)); };
  std::atomic<bool> stop = false;
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i)
    threads.emplace_back([&] {
      // Keeps lookups going nearly all the time, so that some fork is likely to fall into the
      // midst of one.
      for (; !stop; usleep(20)) look();
    });
  int status = 0;
  for (int i = 0; i < 100 && !status; ++i) {
    const pid_t child = fork();
    if (!child) alarm(60), look(), _exit(0);
    waitpid(child, &status, 0);
  }
  EXPECT_EQ(status, 0);
  stop = true;
  for (auto &thread : threads) thread.join();
}
#endif

TEST(Names, PartsOfPaths) {
  for (const char *path : {"RAM:a/b", "RAM:b", "/b", "b"}) EXPECT_STREQ(FilePart(path), "b") << path;
  EXPECT_STREQ(FilePart("a/b/"), "");
  EXPECT_STREQ(FilePart("/a/b:c"), "b:c");
  char path[10] = "RAM:";
  EXPECT_TRUE(AddPart(path, "ab", sizeof path));
  EXPECT_TRUE(AddPart(path, "c", sizeof path));
  EXPECT_STREQ(path, "RAM:ab/c");
  // RAM:ab/c with its zero byte takes 9 of the 10; with /d it would need 11, and the path must
  // then stay as it was.
  EXPECT_FALSE(AddPart(path, "d", sizeof path));
  EXPECT_STREQ(path, "RAM:ab/c");
}

TEST(Arguments, FollowTheTemplate) {
  const char *pattern = "Pointer/K,Quiet/S,DoubleClickS/N/K,DoubleClickM/N/K,/F";
  // On success the caller owns the result and must call FreeArgs() before deleting it; after a
  // failure it is deleted here.
  auto read = [&](const std::string &text, intptr_t *words) {
    auto *from = new ReadArguments{text.data(), int32_t(text.size()), 0, nullptr};
    return ReadArgs(pattern, words, from) ? from : (delete from, nullptr);
  };
  intptr_t words[5] = {};
  ReadArguments *arguments =
      read("doubleclicks=1 DOUBLECLICKM 250000 quiet Pointer \"a *\"b*\"\" rest of it\nPointer=no", words);
  ASSERT_TRUE(arguments);
  EXPECT_STREQ(reinterpret_cast<char *>(words[0]), "a \"b\"");
  EXPECT_TRUE(words[1]);
  EXPECT_EQ(*reinterpret_cast<int32_t *>(words[2]), 1);
  EXPECT_EQ(*reinterpret_cast<int32_t *>(words[3]), 250000);
  // The rest ends at the line break, so Pointer=no isn't seen.
  EXPECT_STREQ(reinterpret_cast<char *>(words[4]), "rest of it");
  FreeArgs(arguments);
  delete arguments;
  EXPECT_FALSE(read("DoubleClickS=soon", words));
  EXPECT_EQ(IoErr(), ERROR_BAD_NUMBER);
  EXPECT_FALSE(read("DoubleClickS", words));
  EXPECT_EQ(IoErr(), ERROR_KEY_NEEDS_ARG);
}
}  // namespace
