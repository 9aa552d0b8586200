// Text from one character set to another.
#include <gtest/gtest.h>
#include <iconv.h>
#include <vyr3/vyr3.h>

#include <random>
#include <string>

using namespace std::string_literals;

// Checks conversion between character sets, in single calls, in pieces and as whole strings.
// Convert makes one call on a converter with limited room and returns what was written and what
// input is left, which lets a test feed the rest in again. The last test takes random text and
// uses the C library's iconv as the judge.
struct Result {
  // The number of characters converted, replaced ones included, or a negative value when the
  // conversion stopped early.
  ptrdiff_t code;
  std::string output;
  size_t input_left;
};

static Result Convert(VYR_CharsetConverter *converter, const std::string &input, size_t room = 400) {
  std::string output(room, '?');
  const char *from = input.data();
  char *to = output.data();
  size_t input_left = input.size();
  ptrdiff_t code = VYR_ConvertCharset(converter, &from, &input_left, &to, &room);
  // Each pointer must move by as much as its count falls, or a caller couldn't resume.
  EXPECT_EQ(from + input_left, input.data() + input.size());
  EXPECT_EQ(to + room, output.data() + output.size());
  // The call lowered room to what is left: with 2 bytes written into 400 it is 398, and the output
  // becomes 2 long.
  output.resize(output.size() - room);
  return {code, output, input_left};
}

TEST(Charset, ConvertsCharacters) {
  // What a set can't hold becomes ? or U+FFFD and still counts. ASCII input loses its top bit:
  // 0xE9 gives 0x69, an i. A character cut off at the end gives -4 and stays in the input, while
  // the text before it is delivered. A high surrogate in UTF-16 takes a wrong unit after it along,
  // so D800 0041 gives a single U+FFFD.
  const struct {
    const char *from, *to;
    // Texts with zero bytes need the s suffix; a plain literal would end at the first zero.
    std::string input, output;
    ptrdiff_t code;
    size_t left = 0;
  } cases[] = {
      {"ISO-8859-1", "utf-8", "\xE9", "\xC3\xA9", 1},
      {"UTF-8", "8859-1", "\u20AC\u00E9", "?\xE9", 2},
      {"ASCII", "UTF-8", "\xE9", "i", 1},
      {"UTF-8", "US-ASCII", "a\u00E9", "a?", 2},
      {"UTF-8", "UTF-8", "\xE2\x82", "", -4, 2},
      {"UTF-8", "UTF-8", "ab\xC3", "ab", -4, 1},
      {"UTF-8", "UTF-8", "\xC0\x80", "\uFFFD", 1},
      {"UTF-8", "UTF-8", "\xEF\xBF\xBF\xF4\x90\x80\x80\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD", 3},
      {"UTF-8", "UTF-8",
       "\x80\xF8"
       "a\xE2\x82"
       "bc",
       "\uFFFD\uFFFDa\uFFFD"
       "bc",
       6},
      {"UTF-8", "UTF-16", "A\U0001F600", "\xFE\xFF\0A\xD8\x3D\xDE\0"s, 2},
      {"UTF-8", "UTF-32", "A", "\0\0\xFE\xFF\0\0\0A"s, 1},
      {"UTF-8", "UTF-16", "", "\xFE\xFF", 0},
      {"UTF-16", "UTF-8",
       "\xFF\xFE"
       "A\0"s,
       "\uFEFFA", 2},
      {"UTF-16", "UTF-8", "\0A"s, "A", 1},
      {"UTF-16", "UTF-8", "A\0\xFF\xFE"s, "A\uFEFF", 2},
      {"UTF-32", "UTF-8", "\xFF\xFE\0\0A\0\0\0"s, "\uFEFFA", 2},
      {"UTF-16BE", "UTF-8", "\xDC\0\xD8\0\0A\xD8\0"s, "\uFFFD\uFFFD", -4, 2},
      {"UTF-16LE", "UTF-8", "A"s, "", -4, 1},
      {"UCS-2", "UTF-8", "\xD8\x3D"s, "\xED\xA0\xBD", 1},
      {"UTF-8", "UCS-2LE", "\U0001F600A",
       "\xFD\xFF"
       "A\0"s,
       2},
      {"UCS-4", "UTF-16BE", "\0\x11\0\0\0\0\0A"s, "\xFF\xFD\0A"s, 2},
      {"UCS-4LE", "UCS-4", "\1\2\3\x84"s, "\0\0\xFF\xFD"s, 1},
      {"UCS-4", "UCS-4LE", "\x74\1\2\3"s, "\3\2\1\x74"s, 1},
  };
  for (auto &c : cases) {
    // Each case needs a new converter, as one that has written its byte order mark doesn't repeat
    // it.
    VYR_CharsetConverter *converter = VYR_OpenCharsetConverter(c.to, c.from);
    ASSERT_NE(converter, VYR_NO_CHARSET_CONVERTER);
    Result result = Convert(converter, c.input);
    EXPECT_EQ(result.code, c.code) << c.from << " to " << c.to << ": " << c.input;
    EXPECT_EQ(result.output, c.output) << c.from << " to " << c.to;
    EXPECT_EQ(result.input_left, c.left);
    EXPECT_EQ(VYR_CloseCharsetConverter(converter), 0);
  }
  EXPECT_EQ(VYR_OpenCharsetConverter("ISO-8859-2", "UTF-8"), VYR_NO_CHARSET_CONVERTER);
  EXPECT_EQ(VYR_CloseCharsetConverter(VYR_NO_CHARSET_CONVERTER), -1);
  EXPECT_EQ(Convert(VYR_NO_CHARSET_CONVERTER, "a").code, -1);
}

TEST(Charset, ResumesWhereTheRoomEnded) {
  const std::string text = "ab\u00E9\u20AC\U0001F600z";
  for (const char *to : {"UTF-8", "UTF-16", "UTF-32", "ASCII", "UCS-2LE"}) {
    VYR_CharsetConverter *whole = VYR_OpenCharsetConverter(to, "UTF-8");
    const std::string expected = Convert(whole, text).output;
    VYR_CloseCharsetConverter(whole);
    // Less than four bytes could stop all progress: U+1F600 takes that many in UTF-8, UTF-16 and
    // UTF-32.
    for (size_t room = 4; room < 12; ++room) {
      VYR_CharsetConverter *converter = VYR_OpenCharsetConverter(to, "UTF-8");
      std::string output, rest = text;
      // The limit ends the loop if no more input is taken. UTF-32 with room for 4 bytes needs 7
      // calls, for the mark and 6 characters.
      for (int calls = 0; !rest.empty() && calls < 20; ++calls) {
        Result result = Convert(converter, rest, room);
        EXPECT_EQ(result.code<0, result.input_left> 0);
        EXPECT_TRUE(!result.input_left || result.code == VYR_CHARSET_NO_ROOM);
        output += result.output;
        rest = rest.substr(rest.size() - result.input_left);
      }
      EXPECT_EQ(output, expected) << to << ' ' << room;
      VYR_CloseCharsetConverter(converter);
    }
  }
  VYR_CharsetConverter *converter = VYR_OpenCharsetConverter("UTF-16", "UTF-8");
  EXPECT_EQ(Convert(converter, "a", 1).code, VYR_CHARSET_NO_ROOM);
  EXPECT_EQ(Convert(converter, "a", 0).code, VYR_CHARSET_NO_ROOM);
  // The two failures before must not have used up the mark, which now fills the room alone.
  EXPECT_EQ(Convert(converter, "a", 2).output, "\xFE\xFF");
  VYR_CloseCharsetConverter(converter);
}

TEST(Charset, WholeStrings) {
  // The 12 bytes are H, i and the terminator at 4 bytes each. That zero is converted too, and four
  // more zero bytes end the block: 2 + 1 + 4 = 7.
  char *text = VYR_ConvertCharsetString("UTF-8", "WCHAR_T", reinterpret_cast<const char *>(L"Hi"), 12);
  EXPECT_EQ(std::string(text, 7), "Hi\0\0\0\0\0"s);
  VYR_FreeMemory(text);
  text = VYR_ConvertCharsetString("WCHAR_T", nullptr, "\u20ACx", 4);
  EXPECT_STREQ(reinterpret_cast<wchar_t *>(text), L"\u20ACx");
  VYR_FreeMemory(text);
  text = VYR_ConvertCharsetString("", "UTF-8", "\xE2\x82", 2);
  EXPECT_EQ(std::string(text, 4), "\0\0\0\0"s);
  VYR_FreeMemory(text);
  // Empty input gives no mark here, unlike a call on a converter, which writes FE FF.
  text = VYR_ConvertCharsetString("UTF-16", "ASCII", "", 0);
  EXPECT_EQ(std::string(text, 4), "\0\0\0\0"s);
  VYR_FreeMemory(text);
  EXPECT_EQ(VYR_ConvertCharsetString("KOI8-R", "UTF-8", "a", 1), nullptr);
}

// All pairs of the sets that the C library knows under the same name, over random text.
TEST(Charset, AgreesWithIconv) {
  std::mt19937 random(7);
  std::string text;
  for (int i = 0; i < 3000; ++i) {
    static const uint32_t limits[] = {0x80, 0x80, 0x800, 0xD800, 0x10000, 0x110000};
    uint32_t c = 1 + random() % (limits[random() % 6] - 1);
    char bytes[5];
    if ((c >= 0xD800 && c < 0xE000) || c >= 0xFFFE || c == 0xFEFF) continue;
    text.append(bytes, VYR_EncodeUTF8(c, bytes) - bytes);
  }
  const char *names[] = {"UTF-8", "UTF-16BE", "UTF-16LE", "UTF-32BE", "UTF-32LE", "UCS-4", "UCS-4LE", "WCHAR_T"};
  // Converts both as a whole string and through a converter, and checks that the two agree.
  auto convert = [](const char *to, const char *from, const std::string &input) {
    char *block = VYR_ConvertCharsetString(to, from, input.data(), input.size());
    // One byte of UTF-8 can become four in UTF-32.
    std::string output(4 * input.size() + 4, 0);
    const char *in = input.data();
    char *out = output.data();
    size_t in_left = input.size(), out_left = output.size();
    VYR_CharsetConverter *converter = VYR_OpenCharsetConverter(to, from);
    EXPECT_GT(VYR_ConvertCharset(converter, &in, &in_left, &out, &out_left), 0);
    VYR_CloseCharsetConverter(converter);
    output.resize(output.size() - out_left);
    EXPECT_EQ(output, std::string(block, output.size()));
    VYR_FreeMemory(block);
    return output;
  };
  int compared = 0;
  for (const char *from : names) {
    std::string input = convert(from, "UTF-8", text);
    for (const char *to : names) {
      iconv_t standard = iconv_open(to, from);
      if (standard == iconv_t(-1)) continue;  // the cross compiler's library has only some
      std::string expected(4 * input.size(), 0);
      char *in = input.data(), *out = expected.data();
      size_t in_left = input.size(), out_left = expected.size();
      ASSERT_EQ(iconv(standard, &in, &in_left, &out, &out_left), 0u) << from << ' ' << to;
      iconv_close(standard);
      expected.resize(expected.size() - out_left);
      ASSERT_EQ(convert(to, from, input), expected) << from << ' ' << to;
      ++compared;
    }
  }
  // Of 64 pairs at least 12 must have been compared, or a library that knows few names would let
  // the test pass with little checked.
  EXPECT_GE(compared, 12);
}
