// timer.device.
#include <gtest/gtest.h>
#include <proto/timer.h>
#include <sys/wait.h>
#include <unistd.h>

#include <memory>
#include <random>
#include <vector>

static uint64_t Microseconds() {
  uint64_t count;
  uint32_t frequency = ReadCPUClock(&count);
  return count / (frequency / 1000000);
}

class Timer : public testing::Test {
 protected:
  Timer() : port(CreateMsgPort()) { EXPECT_EQ(OpenDevice("timer.device", 0, &opened, 0), 0); }
  ~Timer() {
    CloseDevice(&opened);
    DeleteMsgPort(port);
  }
  void Prepare(TimeRequest *request, uint32_t microseconds) {
    request->device = opened.device;
    request->unit = opened.unit;
    request->reply_port = port;
    request->command = TR_ADDREQUEST;
    request->seconds = microseconds / 1000000;
    request->microseconds = microseconds % 1000000;
  }
  MsgPort *port;
  TimeRequest opened;
};

TEST_F(Timer, SleepsAtLeastAsLongAsAsked) {
  TimeRequest request;
  Prepare(&request, 3000);
  uint64_t start = Microseconds();
  EXPECT_EQ(DoIO(&request), 0);
  EXPECT_GE(Microseconds() - start, 3000u);
  EXPECT_EQ(GetMsg(port), nullptr);
}

TEST_F(Timer, AbortsARequestOnce) {
  TimeRequest request;
  Prepare(&request, 60000000);
  uint64_t start = Microseconds();
  SendIO(&request);
  EXPECT_EQ(CheckIO(&request), nullptr);
  AbortIO(&request);
  EXPECT_NE(WaitIO(&request), 0);
  EXPECT_LT(Microseconds() - start, 10000000u);
  EXPECT_EQ(GetMsg(port), nullptr);  // WaitIO took the answer
  AbortIO(&request);                 // an ended one stays ended
  EXPECT_NE(CheckIO(&request), nullptr);
}

#if !defined __SANITIZE_THREAD__  // it starts no threads in a process that was forked
// Whoever used the library, ended it and forked, as services do, once waited for ever.
TEST_F(Timer, ServesAForkedProcess) {
  auto wait = [this] {
    TimeRequest request;
    Prepare(&request, 1000);
    SendIO(&request);
    return WaitIO(&request);
  };
  EXPECT_EQ(wait(), 0);
  const pid_t child = fork();
  if (!child) alarm(100), _exit(wait());
  int status;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}
#endif

TEST_F(Timer, BringsManyRequestsBackInOrder) {
  constexpr int kCount = 5000;
  std::vector<std::unique_ptr<TimeRequest>> requests;
  std::mt19937 random(1);
  for (int i = 0; i < kCount; ++i) {
    requests.push_back(std::make_unique<TimeRequest>());
    Prepare(requests.back().get(), 30000 + random() % 50000);
    SendIO(requests.back().get());
  }
  int aborted = 0;
  for (int i = 0; i < kCount; i += 3, ++aborted) {
    AbortIO(requests[i].get());
    WaitIO(requests[i].get());
  }
  uint64_t last = 0;
  for (int i = 0; i < kCount - aborted; ++i) {
    WaitPort(port);
    auto *request = static_cast<TimeRequest *>(GetMsg(port));
    EXPECT_GE(request->due, last);
    last = request->due;
  }
  EXPECT_EQ(GetMsg(port), nullptr);
}
