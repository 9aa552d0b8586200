// Inside vyr3 only. See vyr3/app.h.
#pragma once
#include <vyr3/app.h>

bool VYR_HasMainCallbacks();  // from the start of such a program on

// One turn: events, then the program's iterate function. pump: gather new events first.
VYR_AppResult VYR_IterateMainCallbacks(bool pump);
