// How large a window may be on the user's desktop. The thread that has the connection.
#pragma once
#include "platform/host/x11.h"
#include "platform/intuition/viewer.h"

inline namespace morphos {

// Of the main monitor. The room is for the inside of a window that has a frame, without what panels take.
MonitorSize FindRoom(const x11::Library &x, x11::Display *display);
Area FindMonitor(const x11::Library &x, x11::Display *display);  // the same monitor's place on the desktop

// Whether somebody manages the desktop's windows who knows this state or message.
bool ManagerKnows(const x11::Library &x, x11::Display *display, const char *name);

}  // namespace morphos
