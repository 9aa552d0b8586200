// How large a window may be on the user's desktop. The thread that has the connection.
#pragma once
#include "platform/host/x11.h"

inline namespace morphos {

// Of the inside of a window that has a frame, on one monitor, without what panels take.
void FindRoom(const x11::Library &x, x11::Display *display, int *width, int *height);

}  // namespace morphos
