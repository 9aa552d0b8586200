// Events through the queue, and the way from another thread to a loop that sleeps.
// peer: glib-2.0
// peer: libuv
#include <glib.h>
#include <semaphore.h>
#include <uv.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>

#include <atomic>
#include <thread>

#include "bench.h"

// Whoever is asked sends a wake-up from a thread of its own.
template <class Send>
class Partner {
 public:
  explicit Partner(Send send) : send_(send) {
    // The semaphore must be ready before the thread starts, since Run waits on it at once.
    sem_init(&asked_, 0, 0);
    thread_ = std::thread([this] { Run(); });
  }
  ~Partner() {
    // The flag goes up before the last Ask, so the woken thread sees it and returns instead of
    // sending once more. Otherwise it would wait again and the join would not end.
    stop_ = true;
    Ask();
    thread_.join();
  }
  void Ask() { sem_post(&asked_); }

 private:
  void Run() {
    for (;;) {
      sem_wait(&asked_);
      if (stop_) return VYR_CleanupTLS();
      send_();
    }
  }
  Send send_;
  sem_t asked_;
  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

static void CompareQueues() {
  VYR_Event event = {};
  event.type = VYR_EVENT_USER;
  GAsyncQueue *queue = g_async_queue_new();
  auto push = [&] {
    event.common.timestamp = 0;  // now
    VYR_PushEvent(&event);
  };
  auto push_peer = [&] {
    event.common.timestamp = g_get_monotonic_time();
    // The queue carries only pointers, so each event gets a copy on the heap, which pop_peer
    // frees.
    g_async_queue_push(queue, g_memdup2(&event, sizeof event));
  };
  auto pop_peer = [&] {
    // An empty queue would give null here, so each pop needs a push_peer before it.
    auto *popped = static_cast<VYR_Event *>(g_async_queue_try_pop(queue));
    VYR_Event copy = *popped;
    g_free(popped);
    Use(copy.type);
  };
  VYR_Event taken;
  Compare(
      "push and poll an event",
      [&] {
        push();
        while (!VYR_PollEvent(&taken)) {  // now and then a poll ends what the last pump brought
        }
      },
      "GAsyncQueue", [&] { push_peer(), pop_peer(); });

  constexpr int kMany = 1000;
  Compare(
      "push and poll 1000 events",
      [&] {
        for (int i = 0; i < kMany; ++i) push();
        while (VYR_PollEvent(&taken)) {
        }
      },
      "GAsyncQueue",
      [&] {
        for (int i = 0; i < kMany; ++i) push_peer();
        for (int i = 0; i < kMany; ++i) pop_peer();
      });
  g_async_queue_unref(queue);
}

static void CompareWakeUps() {
  VYR_Event event = {};
  Partner ours([] {
    VYR_Event wake = {};
    wake.type = VYR_EVENT_USER;
    VYR_PushEvent(&wake);
  });

  uv_loop_t loop;
  uv_async_t async;
  uv_loop_init(&loop);
  // The callback has nothing to do: the open handle alone keeps the loop alive, so that uv_run
  // blocks until the partner's send.
  uv_async_init(&loop, &async, [](uv_async_t *) {});
  Partner peer([&] { uv_async_send(&async); });

  Compare(
      "wake a loop that sleeps", [&] { ours.Ask(), VYR_WaitEvent(&event); }, "uv_async_send",
      [&] { peer.Ask(), uv_run(&loop, UV_RUN_ONCE); });
  // uv_close only begins to close the handle. The loop has to run again to finish that, or
  // uv_loop_close would find it busy.
  uv_close(reinterpret_cast<uv_handle_t *>(&async), nullptr);
  uv_run(&loop, UV_RUN_DEFAULT);
  uv_loop_close(&loop);
}

int main() {
  VYR_Init(VYR_INIT_EVENTS);
  CompareQueues();
  CompareWakeUps();
  VYR_Quit();
}
