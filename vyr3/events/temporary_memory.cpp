// Temporary memory: each thread's own, until it pumps again. Events carry it from one thread to another. Any thread.
#include "temporary_memory_p.h"

#include <vyr3/memory.h>
#include <vyr3/string.h>
#include <vyr3/thread.h>

#include <cstring>

#include "base/owner.h"
#include "events_p.h"
#include "frame/opener.h"
#include "system/thread_p.h"

void TemporaryList::Append(TemporaryBlock *block) {
  block->previous = last;
  block->next = nullptr;
  (last ? last->next : first) = block;
  last = block;
}

void TemporaryList::Remove(TemporaryBlock *block) {
  (block->previous ? block->previous->next : first) = block->next;
  (block->next ? block->next->previous : last) = block->previous;
}

void TemporaryList::MoveTo(TemporaryList *list) {
  if (!first) return;
  first->previous = list->last;
  (list->last ? list->last->next : list->first) = first;
  list->last = last;
  first = last = nullptr;
}

void TemporaryList::Free() {
  while (TemporaryBlock *block = first) {
    first = block->next;
    VYR_FreeMemory(block->memory);
    VYR_FreeMemory(block);
  }
  last = nullptr;
}

struct TemporaryState {
  VYR_TLSID list = {0};  // each thread's TemporaryList
};
static PerOpener<TemporaryState> state;

static void EndThread(void *value) {
  auto *list = static_cast<TemporaryList *>(value);
  list->Free();
  VYR_FreeMemory(list);
}

static TemporaryList *FindList() { return static_cast<TemporaryList *>(VYR_GetTLS(&state->list)); }

// Null with an error.
static TemporaryList *FindOrMakeList() {
  TemporaryList *list = FindList();
  if (list) return list;
  list = AllocateRecord<TemporaryList>();
  if (!list || SetOwnTLS(&state->list, list, EndThread)) return list;
  VYR_FreeMemory(list);
  return nullptr;
}

// The newest come first: it is mostly one of them that is wanted.
static TemporaryBlock *Find(const TemporaryList *list, const void *memory) {
  TemporaryBlock *block = list && memory ? list->last : nullptr;
  while (block && block->memory != memory) block = block->previous;
  return block;
}

static bool Claim(void *memory) {
  TemporaryList *list = memory ? FindOrMakeList() : nullptr;
  auto *block = list ? AllocateRecord<TemporaryBlock>() : nullptr;
  if (!block) return false;
  block->memory = memory;
  list->Append(block);
  return true;
}

// Null when there was no memory, for the block itself or for its place in the list.
static void *ClaimOrFree(void *memory) {
  if (Claim(memory)) return memory;
  VYR_FreeMemory(memory);
  return nullptr;
}

void *VYR_AllocateTemporaryMemory(size_t size) { return ClaimOrFree(VYR_AllocateMemory(size)); }

const char *VYR_CreateTemporaryString(const char *string) {
  return string ? static_cast<char *>(ClaimOrFree(VYR_DuplicateString(string))) : nullptr;
}

void VYR_FreeTemporaryMemory() {
  if (TemporaryList *list = FindList()) list->Free();
}

static void Take(const void *memory, TemporaryList *owned) {
  TemporaryList *list = FindList();
  TemporaryBlock *block = Find(list, memory);
  if (!block) return;
  list->Remove(block);
  owned->Append(block);
}

// The place of the pointer in a window message.
static void **WindowMessage(const VYR_Event *event) {
  return reinterpret_cast<void **>(const_cast<uint8_t *>(event->padding) + 16);
}

void CopyWindowMessage(VYR_Event *event) {
  constexpr size_t kSize = 12;
  void **message = WindowMessage(event);
  void *copy = *message ? VYR_AllocateTemporaryMemory(kSize) : nullptr;
  if (copy) *message = memcpy(copy, *message, kSize);
}

void TakeEventMemory(const VYR_Event *event, TemporaryList *owned) {
  switch (uint32_t(event->type)) {
    case kWindowMessageEvent:
      return Take(*WindowMessage(event), owned);
    case VYR_EVENT_TEXT_EDITING:
      return Take(event->text_editing.text, owned);
    case VYR_EVENT_TEXT_INPUT:
      return Take(event->text.text, owned);
    case VYR_EVENT_TEXT_EDITING_CANDIDATES:
      return Take(event->candidates.candidates, owned);
    case VYR_EVENT_CLIPBOARD_UPDATE:
      return Take(event->clipboard.mime_types, owned);
    case VYR_EVENT_DROP_FILE:
    case VYR_EVENT_DROP_TEXT:
    case VYR_EVENT_DROP_BEGIN:
    case VYR_EVENT_DROP_COMPLETE:
    case VYR_EVENT_DROP_POSITION:
      Take(event->drop.source, owned);
      Take(event->drop.data, owned);
  }
}

void GiveToThisThread(TemporaryList *owned) {
  if (owned->Empty()) return;
  if (TemporaryList *list = FindOrMakeList()) owned->MoveTo(list);
}
