// The threads that have called this library and still live. Any thread.
#pragma once
#include <atomic>

// A thread, for as long as it lives or somebody wants to know about it.
struct Visitor {
  std::atomic<int> holders;
  std::atomic<bool> gone;
};

// This thread's own; null until its first call.
extern constinit thread_local Visitor *this_visitor __attribute__((tls_model("initial-exec")));
Visitor *BecomeVisitor();  // null without memory

// Whether its thread-local objects are gone. A program that ends has destroyed those of the main thread first.
bool ThisThreadEnds();

// To be asked later whether this thread is gone. Release it with LetGo; both take null for "can't say".
Visitor *HoldThisVisitor();
void LetGo(Visitor *visitor);
