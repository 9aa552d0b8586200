// Threads that wait for something, served first come, first served: the inside of semaphores and conditions.
#pragma once
#include <proto/exec.h>
#include <vyr3/atomic.h>

#include "base/semaphore.h"

// A message port on the stack of the thread that waits at it.
void VYR_SYS_InitStackPort(MsgPort *port);
void VYR_SYS_FreeStackPort(MsgPort *port);

// One waiting thread: a message on its stack, which whoever serves it replies.
struct Waiter : Message {
  bool served = false;  // guarded by the queue's guard; the reply follows
};

class WaitQueue {
 public:
  Semaphore guard;  // whoever calls the functions below holds it

  // Takes out the thread that has waited longest; null when none waits. Serve it when the guard is free: it would run
  // into the guard at once.
  Waiter *TakeOldest();
  static void Serve(Waiter *waiter);  // null is ignored

  // Serves all who wait now, and gives the guard back.
  void ServeAllAndRelease();

  // Waits to be served; timeout in nanoseconds, below 0 without limit. False when the time ran out.
  // entered(data) runs once this thread has its place. Returns without the guard.
  bool Wait(int64_t timeout, void (*entered)(void *data) = nullptr, void *data = nullptr);

  bool Empty() const { return IsListEmpty(&waiters_); }

  // Returns when nobody is left inside Wait. Call it without the guard, before the queue goes.
  void WaitUntilLeft();

 private:
  bool WaitAtMost(int64_t timeout, Waiter *waiter, MsgPort *port);
  bool GiveUp(Waiter *waiter);

  ExecList waiters_;  // oldest first
  VYR_AtomicInt inside_ = {0};
};
