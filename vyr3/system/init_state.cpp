// The safe start and end of a module that several threads may use at once. Any thread.
// It polls, so that it works before any lock exists.
#include <vyr3/mutex.h>
#include <vyr3/thread.h>
#include <vyr3/timer.h>

enum Status { kStopped, kStarting, kRunning, kStopping };

// Moves the state from one status to the next. False when the module has come to rest in the other one.
static bool Claim(VYR_InitState *state, Status from, Status to, Status other) {
  while (VYR_GetAtomicInt(&state->status) != other) {
    if (VYR_CompareAndSwapAtomicInt(&state->status, from, to)) {
      state->thread = VYR_GetCurrentThreadID();
      return true;
    }
    VYR_Delay(1);
  }
  return false;
}

bool VYR_ShouldInit(VYR_InitState *state) { return Claim(state, kStopped, kStarting, kRunning); }
bool VYR_ShouldQuit(VYR_InitState *state) { return Claim(state, kRunning, kStopping, kStopped); }

void VYR_SetInitialized(VYR_InitState *state, bool initialized) {
  VYR_SetAtomicInt(&state->status, initialized ? kRunning : kStopped);
}
