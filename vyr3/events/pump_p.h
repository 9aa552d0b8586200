// The pump, the waits and the main thread's callbacks, between the files of this room.
#pragma once
#include <vyr3/events.h>

constexpr uint32_t kBreakSignal = 0x1000;  // CTRL-C
constexpr int64_t kMillisecond = 1'000'000;

void VYR_PumpEventsInternal(bool push_sentinel);
bool VYR_WaitEventTimeoutNS(VYR_Event *event, int64_t timeout);  // below 0: without limit

// Main-thread callbacks. Those that are queued when they stop are cancelled; later ones run at once.
void StartMainThreadCallbacks();
void StopMainThreadCallbacks();
void RunMainThreadCallbacks();
bool AnyMainThreadCallbackWaits();

// Whether CTRL-C is ours: while no video driver runs, and unless VYR_NO_SIGNAL_HANDLERS says no.
bool WatchesBreakSignal();

// Sleeps until there is news for the pump, or for a time in nanoseconds (below 0: without limit).
void SleepUntilNews(int64_t timeout);
int64_t LongestPause();  // how long the pump may rest; below 0: until there is news
