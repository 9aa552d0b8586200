// Lists of temporary memory, and how the texts of events move between threads. Only the queue needs this.
#pragma once
#include <vyr3/events.h>

struct TemporaryBlock {
  void *memory;
  TemporaryBlock *previous, *next;
};

struct TemporaryList {
  TemporaryBlock *first = nullptr, *last = nullptr;

  bool Empty() const { return !first; }
  void Append(TemporaryBlock *block);
  void Remove(TemporaryBlock *block);
  void MoveTo(TemporaryList *list);
  void Free();
};

// Moves what an event points at from this thread's memory into a list. Memory of other kinds stays with its owner.
void TakeEventMemory(const VYR_Event *event, TemporaryList *owned);

// An event that carries a pointer to twelve bytes, which may lie on its sender's stack: this copies them.
constexpr uint32_t kWindowMessageEvent = 0x201;
void CopyWindowMessage(VYR_Event *event);

// Moves a list into this thread's memory. Without memory for that it stays where it is.
void GiveToThisThread(TemporaryList *owned);
