// A list of watchers and one filter, called for each event. Any thread: a call that removes a watcher returns when it
// no longer runs, unless a watcher makes it.
#pragma once
#include <proto/exec.h>
#include <vyr3/events.h>

#include <atomic>

#include "base/semaphore.h"

struct EventWatcher {
  VYR_EventFilter callback = nullptr;
  void *userdata = nullptr;
  bool removed = false;  // while the list is being called; it then goes at the end of the call
};

struct VYR_EventWatchList {
  Semaphore lock;                    // guards all that follows; taken before the queue's
  std::atomic<bool> in_use = false;  // there is a filter or a watcher; read without the lock
  EventWatcher filter;
  EventWatcher *watchers = nullptr;
  int count = 0, capacity = 0;
  int calls = 0;  // a watcher that pushes an event calls the list again
  bool removal_pending = false;
};

// False when the filter refuses the event; the watchers then don't see it.
bool VYR_DispatchEventWatchers(VYR_EventWatchList *list, VYR_Event *event);
bool VYR_AddEventWatchToList(VYR_EventWatchList *list, VYR_EventFilter callback, void *userdata);  // false: no memory
void VYR_RemoveEventWatchFromList(VYR_EventWatchList *list, VYR_EventFilter callback, void *userdata);
void SetFilter(VYR_EventWatchList *list, VYR_EventFilter filter, void *userdata);
void EmptyWatchList(VYR_EventWatchList *list);  // no filter, no watchers, no memory
