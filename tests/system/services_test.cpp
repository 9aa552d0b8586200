// What the system knows and does for the application: languages, batteries, addresses, shared objects.
#include <control.h>
#include <gtest/gtest.h>
#include <proto/locale.h>
#include <vyr3/vyr3.h>

#include <string>
#include <vector>

// The list as one text, "de_CH fr".
static std::string PreferredLocales() {
  // No number of entries seen can equal -1, so a count that was never set shows below.
  int count = -1;
  VYR_Locale **locales = VYR_GetPreferredLocales(&count);
  std::string text;
  int seen = 0;
  // A null pointer ends the list. If there is no list at all, the text stays empty and the count
  // must be 0.
  for (; locales && locales[seen]; ++seen) {
    text += (seen ? " " : "") + std::string(locales[seen]->language);
    if (locales[seen]->country) text += std::string("_") + locales[seen]->country;
  }
  EXPECT_EQ(seen, count);
  // One call frees the list; its entries are not freed one by one.
  VYR_FreeMemory(locales);
  return text;
}

TEST(Locale, TakesTheHintsListApart) {
  const char *cases[][2] = {
      {" de_CH , fr ", "de_CH fr"}, {"de,,fr,", "de fr"},           {",", ""}, {"", ""}, {"sr_Latn_RS,en", "sr_RS en"},
      {"en_GB", "en_GB"},           {"a,b,c,d,e,f", "a b c d e f"},
  };
  // Blanks around entries and empty entries are dropped, and of sr_Latn_RS the middle part goes,
  // which leaves sr_RS.
  for (auto &[hint, expected] : cases) {
    VYR_SetHint("VYR_PREFERRED_LOCALES", hint);
    EXPECT_EQ(PreferredLocales(), expected) << '"' << hint << '"';
  }
  // The next test needs the system's own languages, which a hint would override.
  VYR_ResetHint("VYR_PREFERRED_LOCALES");
}

TEST(Locale, KnowsTheSystemsNames) {
  using morphos::Locale;
  // Packs up to four letters into a word, the first one highest, and fills up with zeros: "CH"
  // becomes 0x43480000.
  auto code = [](const char *letters) {
    uint32_t word = 0;
    for (int i = 0; i < 4; ++i) word = word << 8 | uint8_t(*letters ? *letters++ : 0);
    return word;
  };
  struct {
    // The country goes to the first language alone: deutsch and english with CH give de_CH and
    // en_GB. A repeated language is listed once, and an unknown one gives way to the locale's main
    // language. Some names are split after an escape, because a following a or e would be read as
    // another hex digit.
    Locale locale;
    const char *expected;
  } cases[] = {
      {{"english", {"deutsch", "english"}, code("CH")}, "de_CH en_GB"},
      {{"english", {"english", "deutsch", "english"}, code("USA")}, "en_US de_DE"},
      {{"fran\xE7"
        "ais.language",
        {},
        code("B")},
       "fr_BE"},
      {{"fran\xC3\xA7"
        "ais.language",
        {},
        0},
       "fr_FR"},
      {{"\xC4\x8D"
        "e\xC5\xA1tina",
        {"klingon"},
        code("CZ")},
       "cs_CZ"},
  };
  for (auto &[locale, expected] : cases) {
    SetLocale(&locale);
    EXPECT_EQ(PreferredLocales(), expected);
  }
  // The rows end with this test, so the system must not keep a pointer to one.
  SetLocale(nullptr);
}

TEST(Power, SumsAllBatteries) {
  struct {
    std::vector<Battery> batteries;
    VYR_PowerState state;
    // A value of -1 stands for unknown. Charges are summed before dividing: 50 and 25 of 100 each
    // give 75 of 200, cut to 37 percent. More than full, 120 of 100, counts as 100.
    int seconds, percent;
  } cases[] = {
      {{}, VYR_POWERSTATE_NO_BATTERY, -1, -1},
      {{{50, 100, false, 3600}}, VYR_POWERSTATE_ON_BATTERY, 3600, 50},
      {{{120, 100, false, -1}}, VYR_POWERSTATE_CHARGED, -1, 100},
      {{{50, 100, true, -1}, {25, 100, false, 600}}, VYR_POWERSTATE_CHARGING, 600, 37},
      {{{50, 100, true, -2}}, VYR_POWERSTATE_ON_BATTERY, -1, 50},
      {{{50, 100, false, 60, false}}, VYR_POWERSTATE_NO_BATTERY, -1, -1},
      {{{1'500'000'000, 2'000'000'000, false, 60}}, VYR_POWERSTATE_ON_BATTERY, 60, 75},
  };
  for (auto &[batteries, state, expected_seconds, expected_percent] : cases) {
    // An empty vector may have a null address, and null is what takes the batteries away below.
    // This gives the call a real address with a count of 0.
    Battery none;
    SetBatteries(batteries.empty() ? &none : batteries.data(), int(batteries.size()));
    int seconds, percent;
    EXPECT_EQ(VYR_GetPowerInfo(&seconds, &percent), state);
    EXPECT_EQ(seconds, expected_seconds);
    EXPECT_EQ(percent, expected_percent);
  }
  SetBatteries(nullptr, 0);
  VYR_GetPowerInfo(nullptr, nullptr);
}

TEST(URL, GoesToTheSystem) {
  // Static, so that the callback can use both without capturing; it has to be a plain function
  // pointer.
  static std::string shown;
  static bool can_open;
  OnOpenUrl([](void *, const char *url) { return shown = url, can_open; }, nullptr);
  can_open = true;
  EXPECT_TRUE(VYR_OpenURL("https://example.org/?a=1&b='2'"));
  EXPECT_EQ(shown, "https://example.org/?a=1&b='2'");
  can_open = false;
  EXPECT_FALSE(VYR_OpenURL("nothing:"));
  EXPECT_STREQ(VYR_GetError(), "URL open failed");
  EXPECT_FALSE(VYR_OpenURL(nullptr));
  OnOpenUrl(nullptr, nullptr);
}

TEST(SharedObject, FindsItsFunctions) {
  VYR_SharedObject *object = VYR_LoadObject("libm.so.6");
  ASSERT_TRUE(object) << VYR_GetError();
  auto *root = reinterpret_cast<double (*)(double)>(VYR_LoadFunction(object, "sqrt"));
  ASSERT_TRUE(root);
  EXPECT_EQ(root(9), 3);
  EXPECT_FALSE(VYR_LoadFunction(object, "no_such_function"));
  // Compares the beginning only, since the rest is the system's own text.
  EXPECT_EQ(std::string(VYR_GetError()).find("Failed loading no_such_function: "), 0u) << VYR_GetError();
  VYR_UnloadObject(object);

  // Loaded ten times and never unloaded; the last handle must still find functions.
  for (int i = 0; i < 10; ++i) object = VYR_LoadObject("libc.so.6");  // left to the library
  // The C library exports _IO_puts, so this succeeds only if the lookup also tries the name with
  // an underscore before it.
  EXPECT_TRUE(VYR_LoadFunction(object, "IO_puts")) << "its name begins with an underscore";

  EXPECT_FALSE(VYR_LoadObject("no_such_object.so"));
  EXPECT_EQ(std::string(VYR_GetError()).find("Failed loading no_such_object.so: "), 0u) << VYR_GetError();
}

TEST(Process, CantBeStartedHere) {
  const char *args[] = {"true", nullptr}, *nothing[] = {"", nullptr};
  EXPECT_FALSE(VYR_CreateProcess(args, true));
  EXPECT_STREQ(VYR_GetError(), "That operation is not supported");
  // An empty program name is reported as a bad argument, ahead of the answer that processes are
  // not supported.
  EXPECT_FALSE(VYR_CreateProcess(nothing, false));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'args' is invalid");
  EXPECT_FALSE(VYR_KillProcess(nullptr, true));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'process' is invalid");
}
