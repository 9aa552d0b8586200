// locale.library: the user's languages and country. Any task.
#pragma once
#include <cstdint>

inline namespace morphos {

struct Locale {
  const char *language_name;            // "english", "deutsch", "français", ...
  const char *preferred_languages[10];  // the same, the dearest first; null after the last
  uint32_t country_code;                // up to four letters, the first in the highest byte: 'D', 'CH', 'USA'
};

#pragma GCC visibility push(default)

Locale *OpenLocale(const char *name);  // null: what the user has chosen. Null if there is none of this name.
void CloseLocale(Locale *locale);
int32_t UTF8_Encode(uint32_t character, char *bytes);  // writes 1 to 4 bytes and says how many

#pragma GCC visibility pop
}  // namespace morphos
