// Numbers to text and back.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <clocale>
#include <cmath>
#include <cstdlib>
#include <string>

TEST(Number, ToText) {
  // The longest result needs 66: a sign, 64 binary digits and the terminator.
  char text[66];
  EXPECT_STREQ(VYR_ULongToString(255, text, 16), "FF");
  // The smallest number cannot be negated within its own type, so it needs care here and in 64
  // bits below.
  EXPECT_STREQ(VYR_LongToString(INT32_MIN, text, 10), "-2147483648");
  // The minus sign is kept in any radix, not only in 10.
  EXPECT_STREQ(VYR_IntToString(-35, text, 36), "-Z");
  EXPECT_STREQ(VYR_UIntToString(0, text, 3), "0");
  EXPECT_STREQ(VYR_LongLongToString(INT64_MIN, text, 10), "-9223372036854775808");
  EXPECT_STREQ(VYR_ULongLongToString(UINT64_MAX, text, 2), std::string(64, '1').c_str());
  EXPECT_STREQ(VYR_ULongLongToString(UINT64_MAX, text, 10), "18446744073709551615");
  // Every radix is read back by the C library. 4294967296 is the first value that needs more than
  // 32 bits.
  for (uint64_t value : {uint64_t(1), uint64_t(99), uint64_t(4294967296), UINT64_MAX / 7, UINT64_MAX})
    for (int radix = 2; radix <= 36; ++radix)
      EXPECT_EQ(strtoull(VYR_ULongLongToString(value, text, radix), nullptr, radix), value) << radix;
}

TEST(Number, ParsesIntegers) {
  // consumed counts from the start of the text, with blanks, sign and prefix: in the first case
  // two blanks, the minus and 0x1 make 6. It is 0 when there is no number or the base is not
  // valid. Digits beyond the range are still consumed while the value stays at the limit. In "0x"
  // without a digit after it only the 0 counts, and in "0178" the 8 ends the octal number 017,
  // which is 15.
  const struct {
    const char *text;
    int base;
    int32_t value;
    uint32_t unsigned_value;
    int64_t long_value;
    size_t consumed;
  } cases[] = {
      {" \t-0x1G", 0, -1, UINT32_MAX, -1, 6},
      {"0x", 16, 0, 0, 0, 1},
      {"0xg", 0, 0, 0, 0, 1},
      {"99999999999", 10, INT32_MAX, UINT32_MAX, 99999999999, 11},
      {"-99999999999", 10, INT32_MIN, UINT32_MAX, -99999999999, 12},
      {"-2147483648", 10, INT32_MIN, 2147483648, INT32_MIN, 11},
      {"99999999999999999999", 10, INT32_MAX, UINT32_MAX, INT64_MAX, 20},
      {"-99999999999999999999", 10, INT32_MIN, UINT32_MAX, INT64_MIN, 21},
      {"0178", 0, 15, 15, 15, 3},
      {"09", 0, 0, 0, 0, 1},
      {"+zZ", 36, 1295, 1295, 1295, 3},
      {"-", 10, 0, 0, 0, 0},
      {"  x", 10, 0, 0, 0, 0},
      {"12", 37, 0, 0, 0, 0},
      {"12", 1, 0, 0, 0, 0},
  };
  for (auto &c : cases) {
    char *end;
    EXPECT_EQ(VYR_ParseLong(c.text, &end, c.base), c.value) << c.text;
    EXPECT_EQ(end - c.text, ptrdiff_t(c.consumed)) << c.text;
    // A minus sign wraps an unsigned value around, so -1 becomes UINT32_MAX, but a magnitude that
    // does not fit gives UINT32_MAX whatever the sign.
    EXPECT_EQ(VYR_ParseULong(c.text, nullptr, c.base), c.unsigned_value) << c.text;
    EXPECT_EQ(VYR_ParseLongLong(c.text, nullptr, c.base), c.long_value) << c.text;
    // The texts are all ASCII, so widening each char gives the same text and the same positions.
    std::wstring wide(c.text, c.text + strlen(c.text));
    wchar_t *wide_end;
    EXPECT_EQ(VYR_ParseWideLong(wide.c_str(), &wide_end, c.base), c.value) << c.text;
    EXPECT_EQ(wide_end - wide.c_str(), ptrdiff_t(c.consumed)) << c.text;
    if (c.base == 1 || c.base > 36) continue;  // there the C library differs
    char *standard_end;
    EXPECT_EQ(VYR_ParseULongLong(c.text, &end, c.base), strtoull(c.text, &standard_end, c.base)) << c.text;
    EXPECT_EQ(end, standard_end) << c.text;
  }
  EXPECT_EQ(VYR_StringToInt(" 42abc"), 42);
}

TEST(Number, ParsesFloatsLikeTheCLocale) {
  for (const char *text : {"3.25",
                           " -1.5e3x",
                           "+.5",
                           ".",
                           "",
                           "abc",
                           "1e",
                           "1e+",
                           "0x1.8p3",
                           "0x",
                           "0x.8",
                           "0xg",
                           "0xinf",
                           "0xnan",
                           "--1",
                           "+-1",
                           "-0.0",
                           "inf",
                           "-INFINITY",
                           "1e999",
                           "-1.5e999",
                           "1.5e-999",
                           "1e-320",
                           "0.1",
                           "123456789012345678901234567890",
                           "1e22",
                           "5e-324",
                           "1.7976931348623157e308",
                           "179769313486231580793728971405301e276",
                           "0x1p9999",
                           "0x1p-9999",
                           "1,5",
                           "\n7"}) {
    char *end, *standard_end;
    // strtod follows the locale of the program, which is "C" until setlocale is called. Only then
    // do both stop at the comma of "1,5".
    double value = VYR_ParseDouble(text, &end), standard = strtod(text, &standard_end);
    EXPECT_EQ(value, standard) << text;
    // The comparison above takes -0.0 and 0.0 for equal.
    EXPECT_EQ(std::signbit(value), std::signbit(standard)) << text;
    // Where there is no number, both ends must be the start of the text, before any blanks.
    EXPECT_EQ(end, standard_end) << text;
  }
  // NaN differs from itself, so it cannot go through the loop above.
  EXPECT_TRUE(std::isnan(VYR_StringToDouble("nan")));
  // The 400 digits alone are about 1.1e399, beyond any double, but the exponent brings the number
  // back to 1.1e9. Overflow must not be decided before the exponent is read.
  EXPECT_EQ(VYR_StringToDouble((std::string(400, '1') + "e-390").c_str()), 1.1111111111111111e9);
  EXPECT_EQ(VYR_StringToDouble((std::string(400, '1')).c_str()), HUGE_VAL);
  // 400 hexadecimal digits reach about 2 to the 1596th; less 500 that is still above the limit of
  // 2 to the 1024th.
  EXPECT_EQ(VYR_StringToDouble(("0x" + std::string(400, '1') + "p-500").c_str()), HUGE_VAL);
  // 1e-401 lies far below the smallest double, about 5e-324.
  EXPECT_EQ(VYR_StringToDouble(("0." + std::string(400, '0') + "1").c_str()), 0);
}
