// The user's languages: from a hint, the system's settings, or the environment. Any thread.
#include <vyr3/locale.h>

#include <proto/dos.h>
#include <proto/locale.h>
#include <vyr3/character.h>
#include <vyr3/format.h>
#include <vyr3/hints.h>
#include <vyr3/memory.h>
#include <vyr3/string.h>

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "core/debug_trace.h"
#include "locale_p.h"

namespace {
struct Language {
  const char *name;  // locale.library's; each '?' stands for one character beyond ASCII, in any character set
  char code[3], country[3];
};
constexpr Language kLanguages[] = {
    {"english", "en", "GB"},  {"deutsch", "de", "DE"}, {"fran?ais", "fr", "FR"},  {"italiano", "it", "IT"},
    {"espa?ol", "es", "ES"},  {"catal?", "ca", "ES"},  {"dansk", "da", "DK"},     {"greek", "el", "GR"},
    {"hrvatski", "hr", "HR"}, {"magyar", "hu", "HU"},  {"malti", "mt", "MT"},     {"nederlands", "nl", "NL"},
    {"norsk", "nb", "NO"},    {"polski", "pl", "PL"},  {"portugu?s", "pt", "PT"}, {"shqipja", "sq", "AL"},
    {"suomi", "fi", "FI"},    {"svenska", "sv", "SE"}, {"t?rk?e", "tr", "TR"},    {"?e?tina", "cs", "CZ"},
    {"?slenska", "is", "IS"},
};

struct Country {
  char system_code[5];  // locale.library's
  char code[3];
  char languages[7];  // their codes, one after the other
};
constexpr Country kCountries[] = {
    {"F", "FR", "fr"},   {"D", "DE", "de"},   {"GB", "GB", "en"},     {"UK", "GB", "en"},    {"USA", "US", "en"},
    {"I", "IT", "it"},   {"E", "ES", "esca"}, {"CH", "CH", "defrit"}, {"A", "AT", "de"},     {"B", "BE", "nlfrde"},
    {"L", "LU", "frde"}, {"NL", "NL", "nl"},  {"CDN", "CA", "enfr"},  {"AUS", "AU", "en"},   {"NZ", "NZ", "en"},
    {"IRL", "IE", "en"}, {"AL", "AL", "sq"},  {"AND", "AD", "ca"},    {"BG", "BG", ""},      {"BIH", "BA", "hr"},
    {"BR", "BR", "pt"},  {"CZ", "CZ", "cs"},  {"DK", "DK", "da"},     {"FIN", "FI", "fisv"}, {"SF", "FI", "fisv"},
    {"FL", "LI", "de"},  {"GR", "GR", "el"},  {"H", "HU", "hu"},      {"HR", "HR", "hr"},    {"IR", "IR", ""},
    {"IS", "IS", "is"},  {"LT", "LT", ""},    {"M", "MT", "mten"},    {"MC", "MC", "fr"},    {"N", "NO", "nb"},
    {"P", "PT", "pt"},   {"PL", "PL", "pl"},  {"RO", "RO", ""},       {"RSM", "SM", "it"},   {"RUS", "RU", ""},
    {"S", "SE", "sv"},   {"SK", "SK", ""},    {"SLO", "SI", ""},      {"T", "TH", ""},       {"TR", "TR", "tr"},
    {"UA", "UA", ""},
};

bool Speaks(const Country &country, const Language &language) {
  for (const char *spoken = country.languages; *spoken; spoken += 2)
    if (!strncmp(spoken, language.code, 2)) return true;
  return false;
}

// Null for a country that is not in the table.
const Country *FindCountry(uint32_t system_code) {
  for (const Country &country : kCountries) {
    uint32_t code = 0;
    for (int i = 0; i < 4; ++i) code = code << 8 | uint8_t(country.system_code[i]);
    if (code == system_code) return &country;
  }
  return nullptr;
}
}  // namespace

static bool MatchesName(const char *pattern, const char *name) {
  for (; *pattern; ++pattern) {
    if (*pattern != '?') {
      if (VYR_ToLower(uint8_t(*name++)) != *pattern) return false;
      continue;
    }
    if (!(*name & 0x80)) return false;
    while (*name & 0x80) ++name;
  }
  return !*name || !VYR_CompareStringsCaseless(name, ".language");
}

int VYR_SYS_MatchLanguageName(const char *name) {
  for (size_t i = 0; name && i < std::size(kLanguages); ++i)
    if (MatchesName(kLanguages[i].name, name)) return int(i);
  return -1;
}

// Adds a language, once, with the user's country when it is spoken there.
static void VYR_SYS_AppendLocale(char *buffer, size_t size, int row, const Country *country) {
  if (row < 0) return;
  const Language &language = kLanguages[row];
  char item[6];
  bool at_home = country && Speaks(*country, language);
  VYR_FormatString(item, sizeof item, "%s_%s", language.code, at_home ? country->code : language.country);
  if (strstr(buffer, item)) return;
  if (*buffer) VYR_AppendStringBounded(buffer, ",", size);
  VYR_AppendStringBounded(buffer, item, size);
}

static void AskSystem(char *buffer, size_t size) {
  Locale *locale = OpenLocale(nullptr);
  if (!locale) return;
  const Country *country = FindCountry(locale->country_code);
  for (const char *name : locale->preferred_languages) {
    if (!name) break;
    VYR_SYS_AppendLocale(buffer, size, VYR_SYS_MatchLanguageName(name), country);
  }
  if (!*buffer) VYR_SYS_AppendLocale(buffer, size, VYR_SYS_MatchLanguageName(locale->language_name), country);
  CloseLocale(locale);
}

void VYR_SYS_GetPreferredLocales(char *buffer, size_t size) {
  *buffer = 0;
  AskSystem(buffer, size);
  char name[80];
  if (!*buffer && GetVar("LANGUAGE", name, sizeof name, 0) > 0)
    VYR_SYS_AppendLocale(buffer, size, VYR_SYS_MatchLanguageName(name), nullptr);
  if (!*buffer) VYR_CopyStringBounded(buffer, "en_GB", size);
  if (DebugTraceEnabled()) VYR_SYS_DebugTrace(__func__, "'%s'", buffer);
}

// Takes the next item of a list apart, in place; false at its end. Empty items don't count.
static bool NextLocale(char **list, VYR_Locale *locale) {
  char *at = *list;
  while (VYR_IsSpace(uint8_t(*at)) || *at == ',') ++at;
  *locale = {at, nullptr};
  for (; *at && *at != ','; ++at) {
    if (*at == '_' && at > locale->language)
      locale->country = at + 1;
    else if (!VYR_IsSpace(uint8_t(*at)))
      continue;
    *at = 0;
  }
  *list = *at ? at + 1 : at;
  *at = 0;
  return *locale->language;
}

VYR_Locale **VYR_GetPreferredLocales(int *count) {
  if (count) *count = 0;
  char text[128];
  if (const char *hint = VYR_GetHint("VYR_PREFERRED_LOCALES"))
    VYR_CopyStringBounded(text, hint, sizeof text);
  else
    VYR_SYS_GetPreferredLocales(text, sizeof text);

  // One block holds the pointers, the records and the text that they point into.
  size_t most = 1 + std::count(text, text + strlen(text), ',');
  size_t head = (most + 1) * sizeof(VYR_Locale *) + most * sizeof(VYR_Locale);
  auto **locales = static_cast<VYR_Locale **>(VYR_AllocateZeroedMemory(1, head + strlen(text) + 1));
  if (!locales) return nullptr;
  auto *records = reinterpret_cast<VYR_Locale *>(locales + most + 1);
  char *list = strcpy(reinterpret_cast<char *>(records + most), text);
  int found = 0;
  for (VYR_Locale next; NextLocale(&list, &next); ++found) {
    records[found] = next;
    locales[found] = &records[found];
  }
  if (count) *count = found;
  if (found) return locales;
  VYR_FreeMemory(locales);
  return nullptr;
}
