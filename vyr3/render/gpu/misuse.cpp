// Misuse of graphics hardware, told through the assertion service. Any thread.
#include "misuse.h"

#include <vyr3/assert.h>
#include <vyr3/atomic.h>

#include <iterator>

#include "frame/opener.h"

// Each function has a record for each of its messages, so that one can be ignored for good. A program that finds more
// ways than these to go wrong shares the last: what that one was to ignore is forgotten when the next comes along.
struct MisuseState {
  VYR_AssertionRecord records[64] = {};
  VYR_SpinLock lock = 0;
};
static PerOpener<MisuseState> state;

static VYR_AssertionRecord *FindRecord(const char *condition, const char *function) {
  VYR_LockSpinlock(&state->lock);
  VYR_AssertionRecord *found = state->records, *last = std::end(state->records) - 1;
  while (found < last && found->condition && (found->condition != condition || found->function != function)) ++found;
  if (found->condition != condition || found->function != function) found->always_ignore = false;
  found->condition = condition;
  found->function = function;
  VYR_UnlockSpinlock(&state->lock);
  return found;
}

void ReportGPUMisuse(const char *condition, const char *function, const char *file, int line) {
  VYR_AssertionRecord *record = FindRecord(condition, function);
  VYR_AssertionAnswer answer;
  do answer = VYR_ReportAssertion(record, function, file, line);
  while (answer == VYR_ASSERTION_RETRY);
  if (answer != VYR_ASSERTION_BREAK) return;
#ifdef __powerpc__
  __asm__ volatile("trap");
#elif defined __aarch64__
  __asm__ volatile("brk 0");
#else
  __asm__ volatile("int3");
#endif
}
