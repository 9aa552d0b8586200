// For tests in which others already wait: a thread that is asleep when its constructor returns.
#pragma once
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <functional>
#include <string>
#include <thread>

// Runs wait(), which is to sleep until somebody wakes it. The destructor waits for its end.
class SleepingThread {
 public:
  explicit SleepingThread(std::function<void()> wait) {
    std::atomic<pid_t> number = 0;
    thread_ = std::thread([&number, wait = std::move(wait)] {
      number = gettid();
      wait();
    });
    while (!number) std::this_thread::yield();
    // What runs in between, such as a sanitizer, may sleep for a moment, too.
    for (int asleep = 0; asleep < 5; usleep(1000)) asleep = Sleeps(number) ? asleep + 1 : 0;
  }
  ~SleepingThread() { thread_.join(); }
  SleepingThread(const SleepingThread &) = delete;

 private:
  static bool Sleeps(pid_t thread) {
    std::string line;
    std::getline(std::ifstream("/proc/self/task/" + std::to_string(thread) + "/stat"), line);
    const size_t name_end = line.rfind(')');
    return name_end != std::string::npos && line[name_end + 2] == 'S';
  }

  std::thread thread_;
};
