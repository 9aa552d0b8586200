// Watchers of events. They may add and remove watchers, push events and pump while they are called. Any thread.
#include "watch_list_p.h"

#include <vyr3/memory.h>

#include "system/lock_p.h"

static void NoteUse(VYR_EventWatchList *list) { list->in_use = list->filter.callback || list->count; }

static void DropRemoved(VYR_EventWatchList *list) {
  int kept = 0;
  for (int i = 0; i < list->count; ++i) {
    if (!list->watchers[i].removed) list->watchers[kept++] = list->watchers[i];
  }
  list->count = kept;
  list->removal_pending = false;
  if (!kept) {
    VYR_FreeMemory(list->watchers);
    list->watchers = nullptr;
    list->capacity = 0;
  }
  NoteUse(list);
}

bool VYR_DispatchEventWatchers(VYR_EventWatchList *list, VYR_Event *event) {
  if (!list->in_use.load(std::memory_order_acquire)) return true;
  SemaphoreLock lock(&list->lock, kEventWatcherLock);
  EventWatcher filter = list->filter;
  if (filter.callback && !filter.callback(filter.userdata, event)) return false;
  int count = list->count;  // those that come meanwhile wait for the next event
  ++list->calls;
  for (int i = 0; i < count; ++i) {
    EventWatcher watcher = list->watchers[i];
    if (!watcher.removed) watcher.callback(watcher.userdata, event);
  }
  if (!--list->calls && list->removal_pending) DropRemoved(list);
  return true;
}

bool VYR_AddEventWatchToList(VYR_EventWatchList *list, VYR_EventFilter callback, void *userdata) {
  SemaphoreLock lock(&list->lock, kEventWatcherLock);
  if (list->count == list->capacity) {
    int capacity = list->capacity ? list->capacity * 2 : 4;
    void *grown = VYR_ReallocateMemory(list->watchers, capacity * sizeof(EventWatcher));
    if (!grown) return false;
    list->watchers = static_cast<EventWatcher *>(grown);
    list->capacity = capacity;
  }
  list->watchers[list->count++] = {callback, userdata, false};
  NoteUse(list);
  return true;
}

void VYR_RemoveEventWatchFromList(VYR_EventWatchList *list, VYR_EventFilter callback, void *userdata) {
  SemaphoreLock lock(&list->lock, kEventWatcherLock);
  for (int i = 0; i < list->count; ++i) {
    EventWatcher &watcher = list->watchers[i];
    if (watcher.removed || watcher.callback != callback || watcher.userdata != userdata) continue;
    watcher.removed = list->removal_pending = true;
    break;
  }
  if (!list->calls && list->removal_pending) DropRemoved(list);
}

void SetFilter(VYR_EventWatchList *list, VYR_EventFilter filter, void *userdata) {
  SemaphoreLock lock(&list->lock, kEventWatcherLock);
  list->filter = {filter, userdata, false};
  NoteUse(list);
}

void EmptyWatchList(VYR_EventWatchList *list) {
  SemaphoreLock lock(&list->lock, kEventWatcherLock);
  list->filter = {};
  for (int i = 0; i < list->count; ++i) list->watchers[i].removed = true;
  list->removal_pending = true;
  if (!list->calls) DropRemoved(list);
}
