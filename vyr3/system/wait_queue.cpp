// Waiting threads. Each lays a message into the queue, and is served when that is replied. Any thread.
#include "wait_queue_p.h"

#include "system/resources_p.h"
#include "timer_p.h"

static constexpr int kBorrowedSignal = 4;  // serves a task that has no signal left

void VYR_SYS_InitStackPort(MsgPort *port) {
  int signal = AllocSignal(-1);
  port->signal = signal < 0 ? kBorrowedSignal : signal;
  port->task = FindTask(nullptr);
}

void VYR_SYS_FreeStackPort(MsgPort *port) {
  if (port->signal == kBorrowedSignal)
    SetSignal(0, 1 << kBorrowedSignal);
  else
    FreeSignal(port->signal);
  port->task = nullptr;
}

Waiter *WaitQueue::TakeOldest() {
  auto *oldest = static_cast<Waiter *>(RemHead(&waiters_));
  if (oldest) oldest->served = true;
  return oldest;
}

void WaitQueue::Serve(Waiter *waiter) {
  if (waiter) ReplyMsg(waiter);
}

void WaitQueue::ServeAllAndRelease() {
  ExecList all;
  while (Waiter *waiter = TakeOldest()) AddTail(&all, waiter);
  ReleaseSemaphore(&guard);
  while (ExecNode *waiter = RemHead(&all)) Serve(static_cast<Waiter *>(waiter));
}

bool WaitQueue::Wait(int64_t timeout, void (*entered)(void *data), void *data) {
  MsgPort port;
  VYR_SYS_InitStackPort(&port);
  Waiter waiter;
  waiter.type = NT_MESSAGE;
  waiter.reply_port = &port;
  AddTail(&waiters_, &waiter);
  VYR_AddAtomicInt(&inside_, 1);
  ReleaseSemaphore(&guard);
  if (entered) entered(data);
  bool served = timeout < 0 || WaitAtMost(timeout, &waiter, &port);
  if (served) WaitPort(&port);  // the reply may still be on its way
  VYR_SYS_FreeStackPort(&port);
  VYR_AddAtomicInt(&inside_, -1);  // from here on the queue may be gone
  return served;
}

bool WaitQueue::WaitAtMost(int64_t timeout, Waiter *waiter, MsgPort *port) {
  TimeRequest alarm;
  if (timeout < 1000 || !VYR_SYS_PrepareTimeRequest(&alarm, port, timeout / 1000)) return GiveUp(waiter);
  SendIO(&alarm);
  bool served = WaitPort(port) == waiter || GiveUp(waiter);
  AbortIO(&alarm);
  WaitIO(&alarm);
  return served;
}

// The time ran out. Whoever was served meanwhile says so, else the service would be lost.
bool WaitQueue::GiveUp(Waiter *waiter) {
  ObtainSemaphore(&guard);
  bool served = waiter->served;
  if (!served) Remove(waiter);
  ReleaseSemaphore(&guard);
  return served;
}

void WaitQueue::WaitUntilLeft() {
  while (VYR_GetAtomicInt(&inside_)) VYR_Delay(1);
}
