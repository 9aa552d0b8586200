// How a library that builds on vyr3 reaches it: each of its openers has vyr3 open for itself, and the functions of the
// public headers call that base.
#pragma once
#include <cstdint>

// For the frame's open hook: version 3 with at least this revision, or a later version.
bool OpenMainLibrary(uint16_t revision);
// For its close hook, as the last step.
void CloseMainLibrary();
// For its stop hook: the main library may then stop, too, but late threads still find it.
void LeaveMainLibrary();
