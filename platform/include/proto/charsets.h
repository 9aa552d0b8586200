// charsets.library: text from one character set to another. Sets have their IANA numbers; the system's own texts are in
// UTF-8. Any task.
#pragma once
#include <cstdint>
#include <proto/tags.h>

inline namespace morphos {

enum : int32_t { MIBENUM_SYSTEM = -1, MIBENUM_LATIN1 = 4, MIBENUM_UTF8 = 106 };
enum : uint32_t { CST_DestinationBytes = 0x80000001 };  // a uint32_t *: the bytes that all the text needs, without NUL

#pragma GCC visibility push(default)

// Writes what fits into size bytes, with a NUL, and never half a character. What a set lacks becomes '?'. length -1: up
// to the source's NUL. A null destination only measures. False: unknown character set.
bool ConvertTagList(const char *source, int32_t length, char *destination, int32_t size, int32_t from, int32_t to,
                    const TagItem *tags);

#pragma GCC visibility pop
}  // namespace morphos
