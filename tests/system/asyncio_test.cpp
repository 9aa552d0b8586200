// Files that are read and written while the application goes on.
#include <control.h>
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <atomic>
#include <filesystem>
#include <string>
#include <vector>

#include "temporary_folder.h"
#include "tests/sleeping_thread.h"

namespace {
// Waits for an outcome; the test fails without one.
VYR_AsyncIOOutcome Collect(VYR_AsyncIOQueue *queue) {
  // Zeroed, so that after a wait of 20 seconds without an outcome the caller still compares
  // defined values.
  VYR_AsyncIOOutcome outcome = {};
  EXPECT_TRUE(VYR_WaitAsyncIOResult(queue, &outcome, 20000));
  return outcome;
}
}  // namespace

TEST(AsyncIO, TransfersAtAnyPlace) {
  constexpr size_t kBlock = 1000, kBlocks = 300;
  TemporaryFolder folder;
  std::string path = folder / "file";
  VYR_AsyncIOQueue *queue = VYR_CreateAsyncIOQueue();
  VYR_AsyncIO *file = VYR_AsyncIOFromFile(path.c_str(), "w+");
  ASSERT_TRUE(file) << VYR_GetError();
  // Has its full length from the start, so the addresses of the blocks that travel as userdata
  // stay valid.
  std::vector<std::vector<char>> blocks(kBlocks);
  for (size_t i = 0; i < kBlocks; ++i) {
    blocks[i].assign(kBlock, char(i));
    ASSERT_TRUE(VYR_WriteAsyncIO(file, blocks[i].data(), i * kBlock, kBlock, queue, &blocks[i]));
  }
  for (size_t i = 0; i < kBlocks; ++i) {
    // The writes may finish in any order, so userdata tells which block an outcome belongs to.
    VYR_AsyncIOOutcome outcome = Collect(queue);
    EXPECT_EQ(outcome.result, VYR_ASYNCIO_COMPLETE);
    EXPECT_EQ(outcome.bytes_transferred, kBlock);
    EXPECT_EQ(outcome.type, VYR_ASYNCIO_TASK_WRITE);
    EXPECT_EQ(outcome.asyncio, file);
    // The write is done with this block, so it can be overwritten; the later read then has to
    // bring the contents back. The length stays 1000, so the buffer doesn't move.
    static_cast<std::vector<char> *>(outcome.userdata)->assign(kBlock, 'x');
  }
  EXPECT_EQ(VYR_GetAsyncIOSize(file), int64_t{kBlock * kBlocks});
  // All reads are started before one is collected, which leaves plenty of work pending when the
  // close is asked for.
  for (size_t i = 0; i < kBlocks; ++i)
    ASSERT_TRUE(VYR_ReadAsyncIO(file, blocks[i].data(), i * kBlock, kBlock, queue, nullptr));

  // The close comes last, whenever it is asked for, and nothing starts after it.
  EXPECT_TRUE(VYR_CloseAsyncIO(file, true, queue, &path));
  EXPECT_FALSE(VYR_ReadAsyncIO(file, blocks[0].data(), 0, 1, queue, nullptr));
  EXPECT_STREQ(VYR_GetError(), "VYR_AsyncIO is closing, can't start new tasks");
  EXPECT_FALSE(VYR_CloseAsyncIO(file, true, queue, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Already closing");
  for (size_t i = 0; i < kBlocks; ++i) {  // in order, so that they can be written in order
    VYR_AsyncIOOutcome outcome = Collect(queue);
    EXPECT_EQ(outcome.type, VYR_ASYNCIO_TASK_READ);
    EXPECT_EQ(outcome.offset, i * kBlock);
  }
  // Collected after all 300 reads, although it was asked for while they could still be running.
  VYR_AsyncIOOutcome closed = Collect(queue);
  EXPECT_EQ(closed.type, VYR_ASYNCIO_TASK_CLOSE);
  EXPECT_EQ(closed.result, VYR_ASYNCIO_COMPLETE);
  EXPECT_EQ(closed.userdata, &path);
  // char(i) repeats after 256 blocks, so block 256 holds the same bytes as block 0.
  for (size_t i = 0; i < kBlocks; ++i) EXPECT_EQ(blocks[i], std::vector(kBlock, char(i))) << i;
  // Refused tasks leave no outcome behind.
  EXPECT_FALSE(VYR_GetAsyncIOResult(queue, &closed));
  VYR_DestroyAsyncIOQueue(queue);
}

TEST(AsyncIO, TellsTheEndOfAFileFromAFailure) {
  TemporaryFolder folder;
  folder.Write("short", std::string(40, 's'));
  std::string path = folder / "short";
  VYR_AsyncIOQueue *queue = VYR_CreateAsyncIOQueue();
  VYR_AsyncIO *file = VYR_AsyncIOFromFile(path.c_str(), "r");
  ASSERT_TRUE(file) << VYR_GetError();
  char buffer[100];
  // Asks for 100 bytes of a file with 40. Reaching the end is a complete read with fewer bytes,
  // not a failure.
  VYR_ReadAsyncIO(file, buffer, 0, sizeof buffer, queue, nullptr);
  VYR_AsyncIOOutcome outcome = Collect(queue);
  EXPECT_EQ(outcome.result, VYR_ASYNCIO_COMPLETE);
  EXPECT_EQ(outcome.bytes_transferred, 40u);
  // The file is open for reading alone; the failure arrives as the outcome of the task.
  VYR_WriteAsyncIO(file, buffer, 0, 10, queue, nullptr);
  EXPECT_EQ(Collect(queue).result, VYR_ASYNCIO_FAILURE);
  VYR_CloseAsyncIO(file, false, queue, nullptr);
  VYR_DestroyAsyncIOQueue(queue);  // drops the outcome of the close

  // Modes with a b are refused, and the caller gets no file.
  EXPECT_FALSE(VYR_AsyncIOFromFile(path.c_str(), "rb"));
  EXPECT_STREQ(VYR_GetError(), "Unsupported file mode");
}

TEST(AsyncIO, LoadsWholeFilesWithOneOutcomeEach) {
  constexpr int kFiles = 40;
  TemporaryFolder folder;
  VYR_AsyncIOQueue *queue = VYR_CreateAsyncIOQueue();
  std::vector<std::string> contents;
  // Filled completely before the next loop hands out addresses, since push_back can move the
  // strings. The lengths run from 0 to 39 * 997 = 38883, so an empty file is among them.
  for (int i = 0; i < kFiles; ++i) contents.push_back(std::string(i * 997, char('a' + i % 26)));
  for (int i = 0; i < kFiles; ++i) {
    std::string name = std::to_string(i);
    folder.Write(name, contents[i]);
    ASSERT_TRUE(VYR_LoadFileAsync((folder / name).c_str(), queue, &contents[i])) << VYR_GetError();
  }
  // A file that can't be opened fails at once and adds no outcome to the queue.
  EXPECT_FALSE(VYR_LoadFileAsync((folder / "no such file").c_str(), queue, nullptr));
  for (int i = 0; i < kFiles; ++i) {
    VYR_AsyncIOOutcome outcome = Collect(queue);
    // The caller has no handle to such a file, so the outcome names none.
    EXPECT_FALSE(outcome.asyncio);
    ASSERT_TRUE(outcome.buffer);
    // Read as a C string, so the buffer needs a terminator after the contents, and the empty file
    // needs a buffer too.
    EXPECT_EQ(std::string(static_cast<char *>(outcome.buffer)), *static_cast<std::string *>(outcome.userdata));
    VYR_FreeMemory(outcome.buffer);
  }
  // Nothing more may arrive within 20 ms; opening and closing the files is not reported
  // separately.
  VYR_AsyncIOOutcome none;
  EXPECT_FALSE(VYR_WaitAsyncIOResult(queue, &none, 20));

  // It says that its size is 0, and once came back empty.
  EXPECT_TRUE(VYR_LoadFileAsync("/proc/self/status", queue, nullptr));
  VYR_AsyncIOOutcome made_up = Collect(queue);
  EXPECT_GT(made_up.bytes_transferred, 0u);
  VYR_FreeMemory(made_up.buffer);
  VYR_LoadFileAsync((folder / "1").c_str(), queue, nullptr);  // nobody collects this
  VYR_DestroyAsyncIOQueue(queue);
}

TEST(AsyncIO, ReachesBeyondFourGigabytes) {
  // 5 GiB is 5368709120. Cut to 32 bits it would be 1 GiB, so a truncated offset would write
  // inside the file and leave its size unchanged.
  constexpr uint64_t kFar = 5ull << 30;
  TemporaryFolder folder;
  folder.Write("far", "");
  std::string path = folder / "far";
  std::filesystem::resize_file(path, kFar);
  VYR_AsyncIOQueue *queue = VYR_CreateAsyncIOQueue();
  VYR_AsyncIO *file = VYR_AsyncIOFromFile(path.c_str(), "r+");
  // The text has 9 bytes with its terminator, which is written and read back too.
  char text[] = "far away", back[9] = "";
  VYR_WriteAsyncIO(file, text, kFar, 9, queue, nullptr);
  EXPECT_EQ(Collect(queue).result, VYR_ASYNCIO_COMPLETE);
  EXPECT_EQ(VYR_GetAsyncIOSize(file), int64_t(kFar + 9));
  VYR_ReadAsyncIO(file, back, kFar, 9, queue, nullptr);
  EXPECT_EQ(Collect(queue).bytes_transferred, 9u);
  EXPECT_STREQ(back, text);
  VYR_CloseAsyncIO(file, false, queue, nullptr);
  VYR_DestroyAsyncIOQueue(queue);
}

// A queue that went before the close that it was to report once left that close nowhere to go.
TEST(AsyncIO, CloseOutlivesItsQueue) {
  TemporaryFolder folder;
  folder.Write("two", "queues");
  std::string path = folder / "two";
  // The read and the close report to different queues, so the queue of the close can go while the
  // read is pending.
  VYR_AsyncIOQueue *reads = VYR_CreateAsyncIOQueue(), *closes = VYR_CreateAsyncIOQueue();
  VYR_AsyncIO *file = VYR_AsyncIOFromFile(path.c_str(), "r");
  char buffer[6];
  VYR_ReadAsyncIO(file, buffer, 0, sizeof buffer, reads, nullptr);
  VYR_CloseAsyncIO(file, false, closes, nullptr);
  VYR_DestroyAsyncIOQueue(closes);
  // Destroying the other queue must not lose the read, which still delivers all 6 bytes.
  EXPECT_EQ(Collect(reads).bytes_transferred, 6u);
  // The same path must be writable again, though nobody received the outcome of the close.
  EXPECT_TRUE(VYR_SaveFile(path.c_str(), "free", 4)) << VYR_GetError();
  VYR_DestroyAsyncIOQueue(reads);
}

// Nobody had asked the disk.
TEST(AsyncIO, FlushTellsWhetherTheDiskHasIt) {
  TemporaryFolder folder;
  VYR_AsyncIOQueue *queue = VYR_CreateAsyncIOQueue();
  for (bool flush : {false, true}) {
    VYR_AsyncIO *file = VYR_AsyncIOFromFile((folder / "file").c_str(), "w");
    // Every round makes the disk flush fail. A close without a flush must not notice, and one with
    // it must report the failure in its outcome.
    FailCalls("FlushDisk");
    VYR_CloseAsyncIO(file, flush, queue, nullptr);
    EXPECT_EQ(Collect(queue).result, flush ? VYR_ASYNCIO_FAILURE : VYR_ASYNCIO_COMPLETE);
    // Ended in each round, before the next file is opened.
    StopFailures();
  }
  VYR_DestroyAsyncIOQueue(queue);
}

// Waits without a time limit. The result becomes the exit code of a thread: 1 for an outcome, 0
// when the wait ended without one.
static int WaitForOutcome(void *queue) {
  VYR_AsyncIOOutcome outcome;
  return VYR_WaitAsyncIOResult(static_cast<VYR_AsyncIOQueue *>(queue), &outcome, -1);
}

// They once slept for ever.
TEST(AsyncIO, TheEndOfAQueueWakesWhoeverWaits) {
  VYR_AsyncIOQueue *queue = VYR_CreateAsyncIOQueue();
  auto wait = [=] { EXPECT_EQ(WaitForOutcome(queue), 0); };
  // Two threads wait on one queue, so waking a single one is not enough.
  SleepingThread first(wait), second(wait);
  VYR_DestroyAsyncIOQueue(queue);
}

// The end of the library waited five seconds for such a thread, and then stopped it where it was.
TEST(AsyncIO, TheEndOfTheLibraryWakesWhoeverWaits) {
  VYR_AsyncIOQueue *queue = VYR_CreateAsyncIOQueue();
  // Static, since a lambda that serves as a thread function can't capture; set to 0 for repeated
  // runs.
  static std::atomic<int> ended;
  ended = 0;
  auto wait = [](void *queue) { return WaitForOutcome(queue) + ++ended; };
  for (int i = 0; i < 2; ++i) VYR_DetachThread(VYR_CreateThread(wait, "waiter", queue));
  // Gives both threads time to fall asleep, so that VYR_Quit finds them waiting.
  VYR_Delay(50);
  VYR_Quit();
  EXPECT_EQ(ended, 2);
  // The queue is still the test's to destroy after the library has quit.
  VYR_DestroyAsyncIOQueue(queue);
}

TEST(AsyncIO, SignalEndsAWait) {
  VYR_AsyncIOQueue *queue = VYR_CreateAsyncIOQueue();
  VYR_Thread *thread = VYR_CreateThread(WaitForOutcome, "waiter", queue);
  // Signals again and again until the thread has ended, as one signal alone could come too early.
  while (VYR_GetThreadState(thread) != VYR_THREAD_COMPLETE) {  // a signal before the wait is lost
    VYR_Delay(5);
    VYR_SignalAsyncIOQueue(queue);
  }
  int collected;
  VYR_WaitThread(thread, &collected);
  // A signal ends the wait without bringing an outcome.
  EXPECT_EQ(collected, 0);
  VYR_DestroyAsyncIOQueue(queue);
}
