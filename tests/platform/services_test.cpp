// The small services: shared objects, the user's language, the browser, batteries.
#include <control.h>
#include <gtest/gtest.h>
#include <proto/dynload.h>
#include <proto/locale.h>
#include <proto/openurl.h>
#include <proto/sensors.h>

#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

namespace {
TEST(DynLoad, FindsFunctionsAndSaysWhyNot) {
  void *math = DynLoadOpen("libm.so.6", DYNLOAD_NOW);
  ASSERT_TRUE(math) << DynLoadError();
  EXPECT_FALSE(DynLoadError());
  auto *cosine = reinterpret_cast<double (*)(double)>(DynLoadSymbol(math, "cos"));
  ASSERT_TRUE(cosine);
  EXPECT_EQ(cosine(0), 1);
  EXPECT_FALSE(DynLoadSymbol(math, "no_such_function"));
  EXPECT_TRUE(strstr(DynLoadError(), "no_such_function"));
  EXPECT_FALSE(DynLoadError());
  DynLoadClose(math);
  for (const char *name : {"libnosuch.so", "RAM:libnosuch.so", "NOSUCH:libm.so.6"}) {
    EXPECT_FALSE(DynLoadOpen(name, DYNLOAD_NOW));
    EXPECT_TRUE(DynLoadError()) << name;
  }
}

TEST(Locale, ComesFromTheEnvironment) {
  struct {
    const char *lang, *language;
    std::vector<std::string> names;
    const char *country;
  } cases[] = {
      {"de_CH.UTF-8", "", {"deutsch"}, "CH"},
      {"en_US.UTF-8", "fr:en_GB:en", {"français", "english"}, "USA"},
      {"C.UTF-8", "de", {"english"}, ""},
      {"ja_JP.UTF-8", "", {"ja"}, "JP"},
      {"nb_NO", "nn:nb:::xx:da", {"norsk", "dansk"}, "N"},
  };
  std::string old_lang = getenv("LANG") ? getenv("LANG") : "";
  unsetenv("LC_ALL"), unsetenv("LC_MESSAGES");
  for (auto &c : cases) {
    setenv("LANG", c.lang, 1), setenv("LANGUAGE", c.language, 1);
    Locale *locale = OpenLocale(nullptr);
    ASSERT_TRUE(locale);
    std::vector<std::string> names;
    for (const char *name : locale->preferred_languages)
      if (name) names.push_back(name);
    if (names.empty()) names.push_back(locale->language_name);
    EXPECT_EQ(names, c.names) << c.lang;
    char country[5] = {char(locale->country_code >> 24), char(locale->country_code >> 16),
                       char(locale->country_code >> 8), char(locale->country_code)};
    EXPECT_STREQ(country, c.country);
    CloseLocale(locale);
  }
  unsetenv("LANGUAGE"), setenv("LANG", old_lang.c_str(), 1);
}

TEST(Locale, EncodesCharacters) {
  struct {
    uint32_t character;
    const char *bytes;
  } cases[] = {{'a', "a"}, {0xe4, "ä"}, {0x20ac, "€"}, {0x1f600, "😀"}};
  for (auto &c : cases) {
    char bytes[4];
    EXPECT_EQ(std::string(bytes, UTF8_Encode(c.character, bytes)), c.bytes);
  }
}

TEST(OpenUrl, HandsTheAddressOn) {
  std::string opened;
  OnOpenUrl([](void *data, const char *url) { return *static_cast<std::string *>(data) = url, true; }, &opened);
  EXPECT_TRUE(URL_OpenA("http://localhost/", nullptr));
  EXPECT_EQ(opened, "http://localhost/");
  OnOpenUrl(nullptr, nullptr);
  EXPECT_FALSE(URL_OpenA("--version", nullptr));  // no address, but an option of the opener
}

TEST(Sensors, ListBatteries) {
  Battery batteries[] = {{50, 100, false, 3600}, {20, 80, true, -1}};
  SetBatteries(batteries, 2);
  TagItem filter[] = {{SENSORS_Class, SENSORS_ClassPower}, {TAG_DONE, 0}};
  SensorList *list = ObtainSensorsList(filter);
  int32_t charge, left, sum = 0, count = 0;
  TagItem wanted[] = {
      {SENSORS_BatteryCharge, intptr_t(&charge)}, {SENSORS_BatterySecondsLeft, intptr_t(&left)}, {TAG_DONE, 0}};
  for (Sensor *sensor = nullptr; (sensor = NextSensor(sensor, list, nullptr)); ++count) {
    EXPECT_EQ(GetSensorAttr(sensor, wanted), 2);
    sum += charge + left;
  }
  EXPECT_EQ(count, 2);
  EXPECT_EQ(sum, 50 + 3600 + 20 - 1);
  ReleaseSensorsList(list, nullptr);
  SetBatteries(nullptr, 0);
  ReleaseSensorsList(ObtainSensorsList(filter), nullptr);  // whatever this machine has
}
}  // namespace
