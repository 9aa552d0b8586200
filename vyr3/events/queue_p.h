// The queue itself, for the pump and the senders beside it. Any thread.
#pragma once
#include <vyr3/events.h>

// What VYR_InitEvents starts and VYR_QuitEvents stops. Before and after, nothing is queued.
bool VYR_StartEventQueue();
void VYR_StopEventQueue();

enum NextEvent { kNoEvent, kEvent, kPollSentinel, kQueueStopped };

// Takes the next event; with event null it stays, and only a look is taken. With stop_at_sentinel, the end of what the
// last pump brought counts as an event, is taken and reported. kQueueStopped comes with an error.
NextEvent TakeNextEvent(VYR_Event *event, bool stop_at_sentinel);
bool MayTakeEvent();  // something else than the sentinel waits, or the queue has stopped

// Events have numbers that count up along the queue.
uint32_t LastEventNumber();
uint32_t NextEventNumber();  // 0: there is none

// The sentinel marks the end of what one pump brought, so that a loop that polls comes to an end.
void MovePollSentinelToEnd();

// An older report of the same kind for the same window is no longer needed.
void DropQueuedWindowEvents(uint32_t type, uint32_t window_id);

// An event without a payload: some only reach the watchers.
bool VYR_PostAppEvent(uint32_t type);

void WakeEventWaiters();  // after an event, or a callback for the main thread, was added

// Logging.
void SetEventLogging(int level);
int EventLogging();
bool DescribeForLog(const VYR_Event *event, char *text, int size);  // false when the level leaves it out
void VYR_LogEvent(const VYR_Event *event);

// The watchers of all window events.
void VYR_QuitWindowEventWatch();
