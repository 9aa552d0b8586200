#include "visitors.h"

#include <proto/exec.h>

#include <new>

constinit thread_local Visitor *this_visitor = nullptr;
// Stands for all threads that call again after their thread-local objects are gone, as the main one does while the
// program ends.
static constinit Visitor late = {1, false};

namespace {
struct EndOfThread {
  ~EndOfThread() {
    if (!visitor) return;
    this_visitor = &late;
    visitor->gone = true;
    LetGo(visitor);
  }
  Visitor *visitor = nullptr;
};
}  // namespace
static thread_local EndOfThread end_of_thread;

Visitor *BecomeVisitor() {
  void *memory = AllocVec(sizeof(Visitor), MEMF_ANY);
  if (!memory) return nullptr;
  return this_visitor = end_of_thread.visitor = new (memory) Visitor{1, false};
}

bool ThisThreadEnds() { return this_visitor == &late; }

Visitor *HoldThisVisitor() {
  Visitor *visitor = this_visitor ? this_visitor : BecomeVisitor();
  if (visitor) ++visitor->holders;
  return visitor;
}

void LetGo(Visitor *visitor) {
  if (visitor && !--visitor->holders) FreeVec(visitor);
}
