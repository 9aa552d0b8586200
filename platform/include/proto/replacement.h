// New files that take the places of older ones, so that a failure costs nothing. Any task; each is used by one at a
// time.
//
// On MorphOS itself these two write beside the name and rename.
#pragma once
#include <cstdint>

inline namespace morphos {

struct Replacement {
  const char *path;  // where the new contents are to be written, with MODE_NEWFILE
};

#pragma GCC visibility push(default)

// mode: who may do what with the file if there is no older one, as far as the user's settings allow it. Null: IoErr()
// says why.
Replacement *BeginReplacement(const char *name, uint32_t mode);

// Call it when the file at the path is closed. Unless it is whole, the older one stays. False: the name doesn't show
// the new contents, and IoErr() says why. The replacement is gone in any case.
bool EndReplacement(Replacement *replacement, bool whole);

#pragma GCC visibility pop
}  // namespace morphos
