// The hand from outside on exec: what a test or a tool may arrange and see. The libraries never use it.
#pragma once
#include <proto/exec.h>

inline namespace morphos {
#pragma GCC visibility push(default)

// Libraries and devices that are declared missing can't be opened, wherever they come from.
void SetMissing(const char *name, bool missing);
// How often a library or device is open; -1 when it isn't in memory.
int CountOpens(const char *name);
// Asks all libraries to leave, as a lack of memory does.
void ExpungeLibraries();

// Lets the next calls of a function fail, after some that succeed: FailCalls("AllocVec", 1, 2) fails the third.
// Functions that can: CreateMsgPort, AllocSignal, AllocMem, AllocVec, CreateThreadPool, QueueWorkItem, ...
void FailCalls(const char *function, int times = 1, int after = 0);
void StopFailures();

// Called when a task begins to wait for nothing, Wait(0), which never returns.
void OnWaitForever(void (*handler)(void *data), void *data);

// Takes the debug output instead of the terminal, a line at a time; null gives it back.
void OnDebugOutput(void (*sink)(void *data, const char *line), void *data);

// Replaces a system attribute that is a number; -1 restores it.
void SetSystemAttribute(uint32_t attribute, int64_t value);

#pragma GCC visibility pop
}  // namespace morphos
