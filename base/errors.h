// The messages that every module uses. Any thread.
#pragma once
#include <vyr3/error.h>
#include <vyr3/memory.h>
#include <vyr3/string.h>

#include <cstring>

// Each sets the message and returns false, so that a failing function can return the result.
inline bool InvalidParameter(const char *name) { return VYR_SetError("Parameter '%s' is invalid", name); }
inline bool NotSupported() { return VYR_SetError("That operation is not supported"); }

// Whether VYR_SetOutOfMemoryError set the caller's last error.
inline bool WasOutOfMemory() { return !strcmp(VYR_GetError(), "Out of memory"); }

// Keeps the message of what failed while the clean-up sets others.
class ErrorKeeper {
 public:
  ErrorKeeper() : text_(VYR_DuplicateString(VYR_GetError())) {}
  ~ErrorKeeper() {
    text_ ? VYR_SetError("%s", text_) : VYR_SetOutOfMemoryError();
    VYR_FreeMemory(text_);
  }
  ErrorKeeper(const ErrorKeeper &) = delete;

 private:
  char *text_;
};
