// The end of the library while asynchronous files are in use.
#include <control_exec.h>
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include "system/asyncio_p.h"
#include "tests/system/temporary_folder.h"

// The members are made in this order, as `path` is built from `folder`, and the constructor's body
// then writes 100,000 bytes for the tests to load.
struct AsyncIOInside : testing::Test {
  AsyncIOInside() { folder.Write("file", std::string(100'000, 'q')); }
  TemporaryFolder folder;
  std::string path = folder / "file";
};

// A cancelled close once left its file open.
TEST_F(AsyncIOInside, EndCancelsWhatHasNotBegun) {
  VYR_AsyncIOQueue *queue = VYR_CreateAsyncIOQueue();
  VYR_AsyncIO *file = VYR_AsyncIOFromFile(path.c_str(), "r+");
  ASSERT_TRUE(file) << VYR_GetError();
  constexpr int kReads = 500;
  // The reads need 500 * 1000 = 500,000 bytes together. As static memory they stay off the stack
  // and valid until the last read has ended.
  static char buffer[kReads][1000];
  for (auto &part : buffer) ASSERT_TRUE(VYR_ReadAsyncIO(file, part, 0, sizeof part, queue, nullptr));
  ASSERT_TRUE(VYR_CloseAsyncIO(file, false, queue, nullptr));
  VYR_QuitAsyncIO();
  // The count is compared first, so the loop stops after 500 outcomes without asking again, and
  // the close's own outcome stays in the queue for the wait below.
  int outcomes = 0;
  VYR_AsyncIOOutcome outcome;
  while (outcomes < kReads && VYR_GetAsyncIOResult(queue, &outcome)) ++outcomes;
  EXPECT_EQ(outcomes, kReads);
  ASSERT_TRUE(VYR_WaitAsyncIOResult(queue, &outcome, 10000));  // the close began with the last of them
  EXPECT_EQ(outcome.type, VYR_ASYNCIO_TASK_CLOSE);
  VYR_DestroyAsyncIOQueue(queue);
  EXPECT_TRUE(VYR_SaveFile(path.c_str(), "free", 4)) << VYR_GetError();
}

TEST_F(AsyncIOInside, WorksWithoutThreads) {
  VYR_QuitAsyncIO();
  FailCalls("QueueWorkItem", 1000);
  VYR_AsyncIOQueue *queue = VYR_CreateAsyncIOQueue();
  EXPECT_TRUE(VYR_LoadFileAsync(path.c_str(), queue, nullptr));
  VYR_AsyncIOOutcome outcome;
  // This asks once and doesn't wait: with no work item to be had, the load must already be done
  // when the call that began it returns.
  ASSERT_TRUE(VYR_GetAsyncIOResult(queue, &outcome));
  EXPECT_EQ(outcome.bytes_transferred, 100'000u);
  VYR_FreeMemory(outcome.buffer);
  StopFailures();
  VYR_DestroyAsyncIOQueue(queue);
}
