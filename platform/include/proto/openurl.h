// openurl.library: shows an address in the user's browser, mail program, ... Any task.
#pragma once
#include <cstdint>
#include <proto/tags.h>

inline namespace morphos {
#pragma GCC visibility push(default)

int16_t URL_OpenA(const char *url, const TagItem *tags);  // 0: nothing could open it

#pragma GCC visibility pop
}  // namespace morphos
