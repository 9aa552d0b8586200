// Events that drivers report from threads and under locks of their own: they wait for the next pump. Any thread.
#pragma once
#include "base/list.h"
#include "base/semaphore.h"
#include "events_p.h"
#include "system/lock_p.h"

struct PendingEvent {
  uint32_t type, device;
};

class PendingEvents {
 public:
  void Add(uint32_t type, uint32_t device) {
    {
      SemaphoreLock lock(&lock_);
      events_.Push({type, device});
    }
    AskForPump();
  }
  // Calls post(event) for each, in their order.
  template <class Post>
  void Take(Post post) {
    List<PendingEvent> taken;
    {
      SemaphoreLock lock(&lock_);
      taken.Swap(&events_);
    }
    for (const PendingEvent &event : taken) post(event);
  }

 private:
  Semaphore lock_;
  List<PendingEvent> events_;
};
