// Strings of bytes, of UTF-8 characters and of wide characters.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

using namespace std::string_literals;

TEST(Memory, CopiesFillsAndCompares) {
  unsigned char block[80], expected[80];
  // The furthest write ends at 3 + 4 * 17 = 71 of 80 bytes, so the nines around the filled part
  // show a write outside it, at aligned and unaligned starts.
  for (size_t count = 0; count < 18; ++count)
    for (size_t offset = 0; offset < 4; ++offset) {
      memset(block, 9, sizeof block), memset(expected, 9, sizeof expected);
      uint32_t value = 0x12345678;
      for (size_t i = 0; i < count; ++i) memcpy(expected + offset + 4 * i, &value, 4);
      EXPECT_EQ(VYR_FillMemory32(block + offset, value, count), block + offset);
      EXPECT_EQ(memcmp(block, expected, sizeof block), 0) << count;
    }
  for (size_t place = 0; place < 70; ++place) {
    memset(block, 5, sizeof block), memset(expected, 5, sizeof expected);
    // Two differences of opposite sign: the first must decide, with 250 - 5 = 245 as unsigned
    // bytes. Comparing just the bytes before it gives 0.
    block[place] = 250, block[place + 5] = 0;
    EXPECT_EQ(VYR_CompareMemory(block, expected, 75), 245);
    EXPECT_EQ(VYR_CompareMemory(expected, block, 75), -245);
    EXPECT_EQ(VYR_CompareMemory(block, expected, place), 0);
  }
  // The ranges overlap. The last round left 250 at index 69, which must arrive at 70; a plain
  // forward copy would spread the first byte over everything.
  EXPECT_EQ(VYR_MoveMemory(block + 1, block, 70), block + 1);
  EXPECT_EQ(block[70], 250);
  // Both calls return their destination, so they can be nested.
  EXPECT_EQ(VYR_FillMemory(VYR_CopyMemory(block, "abc", 3), 'x', 2), block);
  EXPECT_EQ(memcmp(block, "xxc", 3), 0);
}

TEST(String, BoundedCopiesReturnTheLengthThatTheyWanted) {
  char text[8] = "zzzzzzz";
  // A size of 0 leaves not even room for a terminator, so the text stays as it is, but the wanted
  // length is still returned.
  EXPECT_EQ(VYR_CopyStringBounded(text, "abcdef", 0), 6u);
  EXPECT_STREQ(text, "zzzzzzz");
  EXPECT_EQ(VYR_CopyStringBounded(text, "abcdef", 4), 6u);
  EXPECT_STREQ(text, "abc");
  // The size counts the whole buffer: 3 characters, 2 appended and the terminator make 6. The
  // result is the length without a limit, 3 + 6 = 9.
  EXPECT_EQ(VYR_AppendStringBounded(text, "ghijkl", 6), 9u);
  EXPECT_STREQ(text, "abcgh");
  // No terminator is found within 3 bytes, so the text counts as 3 long and the result is 3 + 1,
  // not 5 + 1.
  EXPECT_EQ(VYR_AppendStringBounded(text, "x", 3), 4u);  // full already
  EXPECT_STREQ(text, "abcgh");

  char *copy = VYR_DuplicateString(text);
  EXPECT_STREQ(copy, "abcgh");
  VYR_FreeMemory(copy);
  const char open[3] = {'a', 'b', 'c'};  // no terminator
  copy = VYR_DuplicateStringBounded(open, 3);
  EXPECT_STREQ(copy, "abc");
  EXPECT_STREQ(VYR_ReverseString(copy), "cba");
  VYR_FreeMemory(copy);
  // The bytes of the accented letter and the characters right after Z and z must stay, as just
  // ASCII letters are converted.
  char mixed[] = "aZ\xC3\xA9[{";
  EXPECT_STREQ(VYR_UpperCaseString(mixed), "AZ\xC3\xA9[{");
  EXPECT_STREQ(VYR_LowerCaseString(mixed), "az\xC3\xA9[{");
}

TEST(String, Searches) {
  const char *text = "abcdef";
  // The match has to end within the limit: "cd" takes bytes 2 and 3, so 3 is too few and 4 is
  // enough.
  EXPECT_EQ(VYR_FindSubstringBounded(text, "cd", 3), nullptr);
  EXPECT_EQ(VYR_FindSubstringBounded(text, "cd", 4), text + 2);
  EXPECT_EQ(VYR_FindSubstringBounded(text, "", 0), text);
  // The terminator ends the search even when the limit goes on.
  EXPECT_EQ(VYR_FindSubstringBounded("ab\0cd", "cd", 5), nullptr);
  EXPECT_EQ(VYR_FindSubstring(text, "ef"), text + 4);
  // The terminator can be searched for like any other character.
  EXPECT_EQ(VYR_FindChar(text, 0), text + 6);
  EXPECT_EQ(VYR_FindLastChar("abab", 'x'), nullptr);
  // The earliest place in the text wins, not the first character of the set: d at 3 comes before f
  // at 5.
  EXPECT_EQ(VYR_FindAnyChar(text, "xfd"), text + 3);
  EXPECT_EQ(VYR_FindAnyChar("", "x"), nullptr);
  // Bytes compare as unsigned; as a signed char 0xC3 would be negative and sort before z.
  EXPECT_GT(VYR_CompareStrings("\xC3", "z"), 0);
  EXPECT_EQ(VYR_CompareStringsBounded("abX", "abY", 2), 0);
  EXPECT_EQ(VYR_GetStringLengthBounded(text, 4), 4u);
}

TEST(String, TokenizesReentrantly) {
  // Delimiters form a set, runs of them yield no empty tokens, and an empty set yields the whole
  // text.
  const struct {
    std::string text, delimiters;
    std::vector<std::string> tokens;
  } cases[] = {
      {",a,,b,", ",", {"a", "b"}}, {"one two", "", {"one two"}}, {"", ",", {}}, {",,", ",", {}},
      {"a; b", "; ", {"a", "b"}},
  };
  // Copies, not references, because the tokenizer writes into the text.
  for (auto [text, delimiters, tokens] : cases) {
    std::vector<std::string> found;
    char *save = nullptr;
    for (char *t = VYR_TokenizeString(text.data(), delimiters.c_str(), &save); t;
         t = VYR_TokenizeString(nullptr, delimiters.c_str(), &save))
      found.push_back(t);
    EXPECT_EQ(found, tokens);
    // Once the text is used up, asking again must keep giving null.
    EXPECT_EQ(VYR_TokenizeString(nullptr, ",", &save), nullptr);
  }
  char *save = nullptr, text[] = "a";
  EXPECT_EQ(VYR_TokenizeString(nullptr, ",", &save), nullptr);
  EXPECT_EQ(VYR_TokenizeString(text, nullptr, &save), nullptr);
  EXPECT_EQ(VYR_TokenizeString(text, ",", nullptr), nullptr);
  EXPECT_STREQ(VYR_TokenizeString(const_cast<char *>("constant"), ",", &save), "constant");  // nothing to cut
}

static std::u32string Decode(const std::string &text) {
  std::u32string characters;
  const char *p = text.data();
  // Ends at a 0, which VYR_StepUTF8 returns when no bytes are left. Malformed bytes come back as
  // U+FFFD and so don't end the loop.
  for (size_t left = text.size(); uint32_t c = VYR_StepUTF8(&p, &left);) characters += char32_t(c);
  return characters;
}

// Among them the malformed sequences that decoders are known to stumble over.
TEST(Utf8, EachStrayByteIsOneReplacement) {
  const struct {
    std::string text;
    std::u32string characters;
  } cases[] = {
      {"a\u00E9\u20AC\U0001F600", U"a\u00E9\u20AC\U0001F600"},
      {"\xC2\x80\xDF\xBF\xE0\xA0\x80\xEF\xBF\xBF\xF0\x90\x80\x80\xF4\x8F\xBF\xBF",
       U"\u0080\u07FF\u0800\uFFFF\U00010000\U0010FFFF"},
      {"\xC0\x80", U"\uFFFD\uFFFD"},                                // an overlong NUL
      {"\xC1\xBF\xE0\x9F\xBF", U"\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD"},  // other overlong forms
      {"\xF0\x8F\xBF\xBF", U"\uFFFD\uFFFD\uFFFD\uFFFD"},
      {"\xED\xA0\x80", U"\uFFFD\uFFFD\uFFFD"},            // a surrogate
      {"\xF4\x90\x80\x80", U"\uFFFD\uFFFD\uFFFD\uFFFD"},  // above the last character
      {"\xF8\x88\x80\x80\x80", U"\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD"},
      {"\xE2\x82", U"\uFFFD\uFFFD"},
      {"\xE2\x82"
       "A\xFE\xFF\x80"
       "B",
       U"\uFFFD\uFFFDA\uFFFD\uFFFD\uFFFDB"},
      {"\xE2\xE2\x82\xAC", U"\uFFFD\u20AC"},
  };
  for (auto &[text, characters] : cases) {
    EXPECT_EQ(Decode(text), characters) << text;
    EXPECT_EQ(VYR_CountUTF8Chars(text.c_str()), characters.size()) << text;
    // Ten characters before the text and nine of the eleven after it lie inside the limit, which
    // makes 19 more. Malformed bytes must not swallow their neighbours.
    std::string long_text = "0123456789" + text + "abcdefghijk";
    EXPECT_EQ(VYR_CountUTF8CharsBounded(long_text.c_str(), 10 + text.size() + 9), characters.size() + 19) << text;
    const char *unterminated = text.c_str();
    // Without a length the terminator has to stop the decoder, even inside a character that was
    // cut short.
    EXPECT_EQ(VYR_StepUTF8(&unterminated, nullptr), characters[0]);
  }
}

TEST(Utf8, EncodesWhatItDecodes) {
  // Goes through every value below 0x3000, then in steps of 97 past the last character, 0x10FFFF.
  for (uint32_t c = 1; c < 0x110400; c += c < 0x3000 ? 1 : 97) {
    char text[5] = {};
    char *end = VYR_EncodeUTF8(c, text);
    // Surrogates and values above 0x10FFFF have no encoding and become U+FFFD.
    bool valid = c < 0x110000 && (c < 0xD800 || c >= 0xE000);
    const char *p = text;
    ASSERT_EQ(VYR_StepUTF8(&p, nullptr), valid ? c : 0xFFFD);
    // Decoding must end where encoding ended, and stepping back must return to the start, so all
    // three agree on the length.
    ASSERT_EQ(p, end);
    ASSERT_EQ(VYR_StepBackUTF8(text, &p), valid ? c : 0xFFFD);
    ASSERT_EQ(p, text);
  }
  EXPECT_EQ(VYR_EncodeUTF8('a', nullptr), nullptr);
}

TEST(Utf8, StepsBack) {
  const char text[] =
      "\x80\x80"
      "a\xE2\x82\xAC";
  // Behind the last byte: two stray bytes, the a and three bytes of the euro sign.
  const char *p = text + 6;
  EXPECT_EQ(VYR_StepBackUTF8(text, &p), 0x20ACu);
  EXPECT_EQ(VYR_StepBackUTF8(text, &p), 'a');
  // One step back takes both stray bytes together and stops at the start of the text, although
  // stepping forward would count them as two characters.
  EXPECT_EQ(VYR_StepBackUTF8(text, &p), 0xFFFDu);
  EXPECT_EQ(p, text);
  EXPECT_EQ(VYR_StepBackUTF8(text, &p), 0u);
  EXPECT_EQ(VYR_StepBackUTF8(text, nullptr), 0u);
}

TEST(Utf8, CopiesWholeCharacters) {
  // The size includes the terminator: h and the euro sign have 4 bytes and need 5, so with 4 just
  // the h is copied. An incomplete character at the end is dropped even when there is room.
  const struct {
    std::string source;
    size_t size;
    std::string copy;
  } cases[] = {
      {"h\u20AC", 3, "h"},
      {"h\u20AC", 4, "h"},
      {"h\u20AC", 5, "h\u20AC"},
      {"\u20AC", 3, ""},
      {"\u20AC", 1, ""},
      {"h\u20ACx", 5, "h\u20AC"},
      {"\U0001F600", 4, ""},
      {"\U0001F600", 5, "\U0001F600"},
      {"\x80\x80", 2, "\x80"},
      {"a\xC3", 9, "a"},
      // A stray byte at the end takes nothing else with it.
      {"\u00E9 and more\x80", 99, "\u00E9 and more\x80"},
      {"\u20AC\x80", 99, "\u20AC\x80"},
  };
  for (auto &[source, size, copy] : cases) {
    char text[100];
    // Filled with question marks so that a missing terminator shows in the comparison.
    memset(text, '?', sizeof text);
    EXPECT_EQ(VYR_CopyUTF8Bounded(text, source.c_str(), size), copy.size()) << source;
    EXPECT_EQ(text, copy);
  }
  char text[] = "x";
  EXPECT_EQ(VYR_CopyUTF8Bounded(text, "abc", 0), 0u);
  EXPECT_STREQ(text, "x");
}

// Puts one character into each wchar_t, so those above U+FFFF need a wchar_t of 32 bits.
static std::wstring Widen(const std::string &text) {
  std::u32string characters = Decode(text);
  return std::wstring(characters.begin(), characters.end());
}

TEST(String, ComparesWithoutRegardToCase) {
  // Folding can change the length, as a sharp s equals ss. It goes towards small letters, which
  // puts [ before a, and changes letters alone, so @ and ` stay different.
  const struct {
    std::string a, b;
    int order;
  } cases[] = {
      {"STRASSE", "stra\u00DFe", 0},
      {"a", "ab", -1},
      {"", "", 0},
      {"Zebra", "aardvark", 1},
      {"\u0130", "i\u0307", 0},
      {"\u0390", "\u03B9\u0308\u0301", 0},
      {"\uFB03", "FFI", 0},
      {"\u03A3\u0391\u03A3", "\u03C3\u03B1\u03C2", 0},  // both small sigmas
      {"\U00010400", "\U00010428", 0},
      {"\u212A", "k", 0},  // the sign for kelvin
      {"\u00E9x", "\u00C9Y", -1},
      {"[", "a", -1},
      {"@", "`", -1},
  };
  for (auto &[a, b, order] : cases) {
    EXPECT_EQ(VYR_CompareStringsCaseless(a.c_str(), b.c_str()), order) << a << ' ' << b;
    // The result is exactly -1, 0 or 1, so swapping the arguments must negate it.
    EXPECT_EQ(VYR_CompareStringsCaseless(b.c_str(), a.c_str()), -order) << a << ' ' << b;
    EXPECT_EQ(VYR_CompareWideStringsCaseless(Widen(a).c_str(), Widen(b).c_str()), order) << a << ' ' << b;
  }
  EXPECT_EQ(VYR_CompareStringsCaselessBounded("ABx", "aby", 2), 0);
  EXPECT_EQ(VYR_CompareStringsCaselessBounded("ABx", "aby", 3), -1);
  // The limit counts bytes and cuts the euro sign after two of its three.
  EXPECT_EQ(VYR_CompareStringsCaselessBounded("\u20AC", "\u20AC", 2), 0);
  EXPECT_EQ(VYR_CompareWideStringsCaselessBounded(L"ABx", L"aby", 2), 0);

  const char *text = "Die Stra\u00DFe";
  EXPECT_EQ(VYR_FindSubstringCaseless(text, "STR"), text + 4);
  EXPECT_EQ(VYR_FindSubstringCaseless(text, "\u00DFE"), text + 8);
  EXPECT_EQ(VYR_FindSubstringCaseless(text, "strand"), nullptr);
  // The sharp s folds to ss, and a match must not end between the two.
  EXPECT_EQ(VYR_FindSubstringCaseless(text, "stras"), nullptr);  // half a letter
  // The result points into the original text, so it shows the match there in its own spelling and
  // length.
  EXPECT_STREQ(VYR_FindSubstringCaseless("DIE STRA\u1E9EE HIER", "stra\u00DFe"), "STRA\u1E9EE HIER");
  EXPECT_STREQ(VYR_FindSubstringCaseless("DIE STRASSE HIER", "stra\u00DFe"), "STRASSE HIER");
  EXPECT_EQ(VYR_FindSubstringCaseless("", ""), ""s);
}

TEST(WideString, CopiesSearchesAndCompares) {
  wchar_t text[8] = L"zzzzzzz";
  EXPECT_EQ(VYR_CopyWideStringBounded(text, L"abcdef", 4), 6u);
  EXPECT_STREQ(text, L"abc");
  EXPECT_EQ(VYR_AppendWideStringBounded(text, L"ghijkl", 6), 9u);
  EXPECT_STREQ(text, L"abcgh");
  // Unlike the version for bytes, this counts the whole text, 5 + 1, although the size is just 3.
  EXPECT_EQ(VYR_AppendWideStringBounded(text, L"x", 3), 6u);
  EXPECT_STREQ(text, L"abcgh");
  EXPECT_EQ(VYR_GetWideStringLengthBounded(text, 3), 3u);
  wchar_t *copy = VYR_DuplicateWideString(text);
  EXPECT_STREQ(copy, L"abcgh");
  VYR_FreeMemory(copy);

  const wchar_t *haystack = L"ababcd";
  // The match that starts at 0 breaks at the third character, and the right one starts inside it
  // at 2.
  EXPECT_EQ(VYR_FindWideSubstring(haystack, L"abc"), haystack + 2);
  // The match ends exactly at the limit, 2 + 3 = 5; one less must miss it.
  EXPECT_EQ(VYR_FindWideSubstringBounded(haystack, L"abc", 5), haystack + 2);
  EXPECT_EQ(VYR_FindWideSubstringBounded(haystack, L"abc", 4), nullptr);
  EXPECT_EQ(VYR_FindWideSubstringBounded(haystack, L"", 0), haystack);
  // The result is the difference of the first unequal characters, b - d = -2.
  EXPECT_EQ(VYR_CompareWideStrings(L"ab", L"ad"), -2);
  EXPECT_EQ(VYR_CompareWideStringsBounded(L"ab", L"ad", 1), 0);
  // As a signed 32-bit wchar_t the first value is the lowest there is; subtracting the other would
  // overflow and could turn the sign round.
  const wchar_t wild[] = {wchar_t(0x80000000), 0}, other[] = {0x7FFFFFFF, 0};
  EXPECT_LT(VYR_CompareWideStrings(wild, other), 0);
}
