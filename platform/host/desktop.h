// The connection to the user's desktop (X11). One thread alone uses it, the viewer's: it shows the picture, takes the
// events, and runs the requests of others. It starts when somebody first wants something of the desktop, and ends
// before the process takes its libraries apart.
#pragma once
#include <functional>
#include <vector>

#include "platform/host/keys.h"
#include "platform/host/x11.h"
#include "platform/intuition/viewer.h"

inline namespace morphos {

struct HostDesktop {
  x11::Library x;
  x11::Display *display = nullptr;
  HostKeyboard keyboard;
  // Each is called with every event that comes. Requests may add to them; what is added stays.
  std::vector<std::function<void(const x11::Event &)>> listeners;
};

// Requests run in their order, between two events, and must not wait for other programs: who needs an answer of one
// asks for it in a request and takes it in a listener. Large things go in parts that way, too. A window for the answers
// is best one of its own, never shown.
using HostRequest = std::function<void(HostDesktop *desktop)>;

// Hands over a request and returns at once. False without a desktop. When the desktop goes away or the process ends,
// requests that still wait are dropped. Any thread, under any lock.
bool PostToDesktop(HostRequest request);

// Runs a request and waits until it is done. False when it was dropped; if the desktop went away meanwhile, it may have
// run in part, and doesn't go on. Any thread but the viewer's, and not under pixels_lock, for which that may wait.
bool CallDesktop(const HostRequest &request);

// What is read once, when the connection is made. Waits for that, under whatever lock. Null without a desktop.
struct HostFacts {
  MonitorSize monitor;
};
const HostFacts *FindDesktop();

// For the viewer.

void WakeViewer();                           // any thread; starts it, too
bool SleepForDesktop(HostDesktop *desktop);  // until there are events or somebody woke it; false: it shall end
void RunRequests(HostDesktop *desktop);
// Its own part: shows the desk until it shall end, or at once returns when this desktop can't.
void ViewDesktop(HostDesktop *desktop);
void GoOnWithoutDesktop(const char *why);  // it can't be shown
void LoseDesktop();                        // it was shown, but no more: the user has logged out, say

}  // namespace morphos
