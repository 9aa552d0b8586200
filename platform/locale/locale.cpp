// The user's languages and country, from the host's environment. Any task.
#include <control.h>
#include <proto/locale.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <string>
#include <string_view>

inline namespace morphos {
namespace {
std::atomic<const Locale *> chosen;

struct Name {
  std::string_view code;
  const char *name;
};
constexpr Name kLanguages[] = {
    {"en", "english"}, {"de", "deutsch"},    {"fr", "français"}, {"it", "italiano"}, {"es", "español"},
    {"ca", "català"},  {"da", "dansk"},      {"el", "greek"},    {"hr", "hrvatski"}, {"hu", "magyar"},
    {"mt", "malti"},   {"nl", "nederlands"}, {"nb", "norsk"},    {"no", "norsk"},    {"nn", "norsk"},
    {"pl", "polski"},  {"pt", "português"},  {"sq", "shqipja"},  {"fi", "suomi"},    {"sv", "svenska"},
    {"tr", "türkçe"},  {"cs", "čeština"},    {"is", "íslenska"},
};
// Countries that the system names otherwise than ISO 3166.
constexpr Name kCountries[] = {
    {"FR", "F"},   {"DE", "D"},   {"US", "USA"}, {"IT", "I"},   {"ES", "E"},   {"AT", "A"},
    {"BE", "B"},   {"LU", "L"},   {"CA", "CDN"}, {"AU", "AUS"}, {"IE", "IRL"}, {"AD", "AND"},
    {"BA", "BIH"}, {"FI", "FIN"}, {"LI", "FL"},  {"HU", "H"},   {"MT", "M"},   {"NO", "N"},
    {"PT", "P"},   {"SM", "RSM"}, {"RU", "RUS"}, {"SE", "S"},   {"SI", "SLO"}, {"TH", "T"},
};

// A locale of the host, "de_CH.UTF-8@euro".
struct HostLocale {
  std::string language, country;
  explicit HostLocale(std::string_view name) {
    name = name.substr(0, name.find_first_of(".@"));
    if (name == "C" || name == "POSIX") name = "";
    size_t line = std::min(name.find('_'), name.size());
    language = name.substr(0, line);
    if (line < name.size()) country = name.substr(line + 1);
  }
};

struct OwnLocale : Locale {
  std::string unknown;  // the code of a language that the system has no name for
};

std::string_view Environment(const char *name) {
  const char *value = getenv(name);
  return value ? value : "";
}

HostLocale ChosenLocale() {
  for (const char *name : {"LC_ALL", "LC_MESSAGES", "LANG"})
    if (!Environment(name).empty()) return HostLocale(Environment(name));
  return HostLocale("C");
}

const char *LanguageName(std::string_view code) {
  for (const Name &language : kLanguages)
    if (language.code == code) return language.name;
  return nullptr;
}

uint32_t CountryCode(std::string_view iso) {
  for (const Name &country : kCountries)
    if (country.code == iso) iso = country.name;
  uint32_t code = 0;
  for (size_t i = 0; i < 4; ++i) code = code << 8 | (i < iso.size() ? uint8_t(iso[i]) : 0);
  return code;
}

void AddLanguage(Locale *locale, std::string_view code) {
  const char *name = LanguageName(code);
  auto *end = std::end(locale->preferred_languages), *place = std::find(locale->preferred_languages, end, nullptr);
  if (name && place != end && std::find(locale->preferred_languages, place, name) == place) *place = name;
}
}  // namespace

Locale *OpenLocale(const char *name) {
  if (name) return nullptr;
  if (const Locale *locale = chosen) return const_cast<Locale *>(locale);
  auto *locale = new OwnLocale{};
  HostLocale host = ChosenLocale();
  if (host.language.empty()) return locale->language_name = "english", locale;  // nobody has chosen
  std::string_view list = Environment("LANGUAGE");
  while (!list.empty()) {
    HostLocale next(list.substr(0, list.find(':')));
    AddLanguage(locale, next.language);
    list.remove_prefix(std::min(list.find(':'), list.size() - 1) + 1);
  }
  AddLanguage(locale, host.language);
  locale->unknown = host.language;
  locale->language_name = LanguageName(host.language);
  if (!locale->language_name) locale->language_name = locale->unknown.c_str();
  locale->country_code = CountryCode(host.country);
  return locale;
}

void CloseLocale(Locale *locale) {
  if (locale != chosen) delete static_cast<OwnLocale *>(locale);
}

int32_t UTF8_Encode(uint32_t character, char *bytes) {
  if (character < 0x80) return *bytes = character, 1;
  int count = character < 0x800 ? 2 : character < 0x10000 ? 3 : 4;
  for (int i = count - 1; i; --i, character >>= 6) bytes[i] = 0x80 | (character & 0x3f);
  bytes[0] = (0xf00 >> count) | character;
  return count;
}

void SetLocale(const Locale *locale) { chosen = locale; }
}  // namespace morphos
