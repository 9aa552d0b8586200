// Two threads hand each other the ball with semaphores; then semaphores and locks that nobody else wants.
#include <pthread.h>
#include <semaphore.h>
#include <vyr3/vyr3.h>

#include <atomic>
#include <shared_mutex>
#include <thread>

#include "bench.h"

// One round trip to a partner and back. The partner ends when stop is set.
template <class Semaphore, auto Post, auto Wait>
class PingPong {
 public:
  // The thread starts in this initialiser and reads the other members at once, so partner_ must
  // stay the last one declared.
  PingPong(Semaphore *ping, Semaphore *pong) : ping_(ping), pong_(pong), partner_([this] { Play(); }) {}
  ~PingPong() {
    // Set before the post: the partner wakes, sees it and returns. The other way round it could
    // answer and then wait for ever, and join would hang.
    stop_ = true;
    Post(ping_);
    partner_.join();
  }
  void Round() {
    Post(ping_);
    Wait(pong_);
  }

 private:
  void Play() {
    for (;;) {
      Wait(ping_);
      // The partner is a std::thread, so it cleans up the library's thread-local data itself
      // before it ends.
      if (stop_) return VYR_CleanupTLS();
      Post(pong_);
    }
  }
  Semaphore *ping_, *pong_;
  std::atomic<bool> stop_ = false;
  std::thread partner_;
};

int main() {
  sem_t ping, pong;
  sem_init(&ping, 0, 0);
  sem_init(&pong, 0, 0);
  VYR_Semaphore *our_ping = VYR_CreateSemaphore(0), *our_pong = VYR_CreateSemaphore(0);
  {
    // The block ends both partners before the semaphores are used alone below; a living partner
    // would take the posts meant for this thread.
    PingPong<VYR_Semaphore, VYR_SignalSemaphore, VYR_WaitSemaphore> ours(our_ping, our_pong);
    PingPong<sem_t, sem_post, sem_wait> peer(&ping, &pong);
    Compare(
        "semaphore ping-pong", [&] { ours.Round(); }, "sem_t", [&] { peer.Round(); });
  }
  // The post comes first, so the count is 1 and the wait returns without blocking.
  Compare(
      "semaphore post and wait alone", [&] { VYR_SignalSemaphore(our_ping), VYR_WaitSemaphore(our_ping); }, "sem_t",
      [&] { sem_post(&ping), sem_wait(&ping); });

  VYR_Mutex *our_mutex = VYR_CreateMutex();
  pthread_mutex_t mutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
  Compare(
      "mutex lock and unlock", [&] { VYR_LockMutex(our_mutex), VYR_UnlockMutex(our_mutex); }, "pthread (recursive)",
      [&] { pthread_mutex_lock(&mutex), pthread_mutex_unlock(&mutex); });

  VYR_RWLock *our_lock = VYR_CreateRWLock();
  std::shared_mutex lock;
  Compare(
      "read lock and unlock", [&] { VYR_LockRWLockForReading(our_lock), VYR_UnlockRWLock(our_lock); },
      "std::shared_mutex", [&] { lock.lock_shared(), lock.unlock_shared(); });

  VYR_DestroyRWLock(our_lock);
  VYR_DestroyMutex(our_mutex);
  VYR_DestroySemaphore(our_pong);
  VYR_DestroySemaphore(our_ping);
}
