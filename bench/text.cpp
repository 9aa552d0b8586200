// Text without regard to case, and its characters, beside ICU and the C library.
// peer: icu-uc
#include <unicode/uchar.h>
#include <unicode/ustring.h>
#include <vyr3/vyr3.h>

#include <clocale>
#include <cstdlib>
#include <string>

#include "bench.h"

// Times caseless comparison and character counting on long English and Greek texts. ICU gets its
// UTF-16 from Widen beforehand, so the conversion is not measured; Widen makes one unit of each
// character, which is enough for these two scripts.
static std::u16string Widen(const std::string &text) {
  std::u16string wide;
  const char *p = text.c_str();
  while (uint32_t character = VYR_StepUTF8(&p, nullptr)) wide += char16_t(character);
  return wide;
}

int main() {
  // mbstowcs decodes by this locale, and the one at program start does not promise UTF-8.
  setlocale(LC_CTYPE, "C.UTF-8");
  const char *texts[][3] = {
      {"English", "The quick brown fox jumps over the lazy dog. ", "THE QUICK BROWN FOX JUMPS OVER THE LAZY DOG. "},
      {"Greek", "ξεσκεπάζω την ψυχοφθόρα βδελυγμία. ", "ΞΕΣΚΕΠΆΖΩ ΤΗΝ ΨΥΧΟΦΘΌΡΑ ΒΔΕΛΥΓΜΊΑ. "},
  };
  for (auto [language, small, capital] : texts) {
    std::string a, b;
    // The two differ in case alone, so a comparison has to read them to the end.
    for (int i = 0; i < 300; ++i) a += small, b += capital;
    std::u16string wide_a = Widen(a), wide_b = Widen(b);
    std::string name = std::string("compare ") + language + " without case";
    Compare(
        name.c_str(), [&] { Use(VYR_CompareStringsCaseless(a.c_str(), b.c_str())); }, "ICU on UTF-16",
        [&] { Use(u_strcasecmp(wide_a.c_str(), wide_b.c_str(), U_FOLD_CASE_DEFAULT)); });
    name = std::string("count characters of ") + language;
    Compare(
        name.c_str(), [&] { Use(VYR_CountUTF8Chars(a.c_str())); }, "mbstowcs",
        [&] { Use(mbstowcs(nullptr, a.c_str(), 0)); });
  }
}
