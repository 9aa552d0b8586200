// Tag lists: pairs of a tag and its value, for calls with many options. They end with the tag 0.
#pragma once
#include <cstdint>

inline namespace morphos {

struct TagItem {
  uint32_t tag;
  intptr_t data;  // a number or a pointer, as the tag says
};
enum : uint32_t { TAG_DONE = 0, TAG_IGNORE = 1 };

}  // namespace morphos
