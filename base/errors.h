// The messages that every module uses. Any thread.
#pragma once
#include <vyr3/error.h>

// Each sets the message and returns false, so that a failing function can return the result.
inline bool InvalidParameter(const char *name) { return VYR_SetError("Parameter '%s' is invalid", name); }
inline bool NotSupported() { return VYR_SetError("That operation is not supported"); }
