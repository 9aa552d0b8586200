// The event queue, the pump and the senders of window, display, application, clipboard and drop events, as the rest of
// the library sees them. Any thread may push; the senders belong to the thread that pumps the video driver.
#pragma once
#include <vyr3/events.h>
#include <vyr3/hints.h>
#include <vyr3/mutex.h>
#include <vyr3/window.h>

struct VYR_VideoDisplay;

// Start and end, for the core. The queue and the senders may be called before and after: they then do nothing.
bool VYR_InitEvents();
void VYR_QuitEvents();

// Senders say true only when an event was queued. A disabled type or a report of nothing new is no error.

// Brings the window's record up to date, tells the watchers, queues the event, and calls the video core's handler.
bool VYR_SendWindowEvent(VYR_Window *window, uint32_t type, int data1, int data2);
void VYR_SendDisplayEvent(VYR_VideoDisplay *display, uint32_t type, int data1, int data2);

// Events without a payload. The six of the application's life (VYR_EVENT_TERMINATING to _DID_ENTER_FOREGROUND) reach
// only the watchers, at once.
void VYR_SendAppEvent(uint32_t type);
void VYR_SendKeymapChangedEvent();
void VYR_SendLocaleChangedEvent();
void VYR_SendSystemThemeChangedEvent();
void VYR_SendQuit();

// owner: this program set the clipboard. A list from temporary memory passes to the queue.
void VYR_SendClipboardUpdate(bool owner, const char **mime_types, int num_mime_types);

// What is dropped on a window, or on the program (window null). The begin event is sent by itself.
bool VYR_SendDropfile(VYR_Window *window, const char *source, const char *file);
bool VYR_SendDroptext(VYR_Window *window, const char *text);
bool VYR_SendDropPosition(VYR_Window *window, float x, float y);
bool VYR_SendDropComplete(VYR_Window *window);

bool VYR_SendPinch(uint32_t type, uint64_t timestamp, VYR_Window *window, float scale);

// Watchers of all window events, also of those that are not queued. List 0 is called before list 1, the renderers'.
bool VYR_AddWindowEventWatch(int list, VYR_EventFilter callback, void *userdata);
void VYR_RemoveWindowEventWatch(int list, VYR_EventFilter callback, void *userdata);

// The pump's second half: audio, cameras, sensors, joysticks, pens, cursors, break signals.
void VYR_PumpEventMaintenance();

// Lets a thread that waits for events pump again: there is news that the next pump turns into events. Any thread.
void AskForPump();

// Memory that belongs to this thread until it pumps again; in an event, until the reader's thread does. Any thread.
void *VYR_AllocateTemporaryMemory(size_t size);
const char *VYR_CreateTemporaryString(const char *string);  // null stays null
void VYR_FreeTemporaryMemory();
