// Case folding against its source, and the locale's character set.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include "base/bytes.h"
#include "stdlib/case_folding.h"
#include "stdlib/charset_p.h"
#include "stdlib/utf8_p.h"

TEST(CaseFolding, AllOfUnicode) {
  uint32_t crc = 0;
  for (uint32_t character = 0; character < 0x110000; ++character) {
    // Surrogates are not characters of their own.
    if (character >= 0xD800 && character < 0xE000) continue;
    uint32_t folded[3];
    int count = VYR_CaseFoldCodePoint(character, folded);
    // Turned to big-endian in place, so that the checksum does not depend on the machine's byte
    // order.
    for (int i = 0; i < count; ++i) WriteU32BE(&folded[i], folded[i]);
    crc = VYR_ComputeCRC32(crc, folded, count * 4);
  }
  // One checksum covers every folding, so a mismatch does not tell which character changed.
  EXPECT_EQ(crc, kFoldChecksum);
}

TEST(Charset, ComesFromTheLocale) {
  const struct {
    const char *all, *messages, *language, *charset;
  } cases[] = {
      {nullptr, nullptr, "de_DE.ISO-8859-1@euro", "ISO-8859-1"},
      {nullptr, nullptr, "C", "ASCII"},
      {nullptr, nullptr, nullptr, "ASCII"},
      {nullptr, "en_GB.UTF-8", "C", "UTF-8"},
      {"", "en_GB.UTF-8", nullptr, "ASCII"},
      {"POSIX", nullptr, nullptr, "ASCII"},  // there was once no converter for it
  };
  for (auto &c : cases) {
    const char *names[] = {"LC_ALL", "LC_CTYPE", "LC_MESSAGES", "LANG"},
               *values[] = {c.all, nullptr, c.messages, c.language};
    for (int i = 0; i < 4; ++i) {
      // Each variable is cleared first, so that neither the real environment nor the case before
      // shows through. An empty LC_ALL still counts as set: it hides the UTF-8 of LC_MESSAGES and
      // gives ASCII.
      VYR_UnsetEnvironmentVariable(VYR_GetEnvironment(), names[i]);
      if (values[i]) VYR_SetEnvironmentVariable(VYR_GetEnvironment(), names[i], values[i], true);
    }
    char buffer[64];
    EXPECT_STREQ(VYR_GetLocaleCharset(buffer), c.charset);
  }
}
