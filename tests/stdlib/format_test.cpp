// Formatted text.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cmath>
#include <cstdarg>
#include <random>
#include <string>

using namespace std::string_literals;

#pragma GCC diagnostic ignored "-Wformat"
#pragma GCC diagnostic ignored "-Wformat-extra-args"
#pragma GCC diagnostic ignored "-Wformat-overflow"

// Formats through a pointer, so that the compiler does not check the formats that only this library has.
template <class... A>
static std::string Format(const char *format, A... arguments) {
  int (*function)(char *, size_t, const char *, ...) = VYR_FormatString;
  char text[1000];
  // The returned length is that of the whole text, so this helper suits only output shorter than
  // 1000 characters with no null character inside.
  int length = function(text, sizeof text, format, arguments...);
  EXPECT_EQ(length, int(strlen(text)));
  // Without a destination the call only measures, even when the size given is not 0.
  EXPECT_EQ(function(nullptr, 50, format, arguments...), length);
  char *allocated = nullptr;
  int (*allocate)(char **, const char *, ...) = VYR_FormatAllocString;
  // The allocating variant must agree in length and text. Its memory belongs to the caller, who
  // hands it back through VYR_FreeMemory.
  EXPECT_EQ(allocate(&allocated, format, arguments...), length);
  EXPECT_STREQ(allocated, text);
  VYR_FreeMemory(allocated);
  return text;
}

TEST(Format, Integers) {
  // A zero flag still pads on the left when a minus stands before it: %-05d gives 00042, where C
  // would give 42 and three spaces.
  EXPECT_EQ(Format("%5d|%-5d|%05d|%+d|%.3d|%-05d", 42, 42, -42, 0, 7, 42), "   42|42   |-0042|+0|007|00042");
  EXPECT_EQ(Format("%x %X %o %#x %+u %+x", 255, 255, 8, 255, 3, 3), "ff FF 10 ff 3 3");
  // hh does not narrow a signed value here: 300 stays 300, where C would print 44.
  EXPECT_EQ(Format("%lld %I64u %Id %hhd", INT64_MIN, UINT64_MAX, -5, 300),
            "-9223372036854775808 18446744073709551615 -5 300");
  // The unsigned forms do narrow: -28 is promoted to an int, and its low byte is 256 - 28 = 228,
  // or e4.
  EXPECT_EQ(Format("%02hhx %hu %hd %hs", int8_t(-28), short(-1), short(-1), "text"), "e4 65535 -1 text");
  // Read as 32 signed bits, the second number would print as -1.
  EXPECT_EQ(Format("%zu %zd", size_t(4294967295), size_t(4294967295)), "4294967295 4294967295");
  EXPECT_EQ(Format("%ld %lu", -7L, ~0UL), "-7 "s + std::to_string(~0UL));
  // A negative width or precision from an argument is dropped, so 3 prints without padding. In C a
  // width of -4 would mean left-justified in 4.
  EXPECT_EQ(Format("%*d|%-*d|%*d|%.*d", 4, 1, 4, 2, -4, 3, -2, 4), "   1|2   |3|4");
  // The sign counts towards the width but not the precision, and a precision turns zero padding
  // into spaces.
  EXPECT_EQ(Format("%+.3d|%+05d|%6.3d|%06.3d", 5, 5, -5, 5), "+005|+0005|  -005|   005");
  // Numbers are padded as far as their buffer goes.
  EXPECT_EQ(Format("%.129d", 1), std::string(128, '0') + "1");
  // One digit above the limit the zeros are dropped altogether, not cut to 129. For the width
  // below, the sign counts as one of the 129.
  EXPECT_EQ(Format("%.130d", 1), "1");
  EXPECT_EQ(Format("%0129d", -1), "-" + std::string(127, '0') + "1");
  EXPECT_EQ(Format("%0130d", -1), "-1");
}

TEST(Format, Text) {
  EXPECT_EQ(Format("%s|%.2s|%-6.2s|%5.1s|%05s", static_cast<char *>(nullptr), "hello", "hello", "hello", "ab"),
            "(null)|he|he    |    h|   ab");
  EXPECT_EQ(Format("%c%5c%%%c", 'a', 'b', 'c'), "ab%c");
  EXPECT_EQ(Format("%ls|%S|%.2ls|%4ls", L"gr\u00FCn", L"\U0001F600", L"abc", L"x"), "gr\u00FCn|\U0001F600|ab|   x");
  const char open[3] = {'a', 'b', 'c'};  // no terminator: a byte more would be one too many
  EXPECT_EQ(Format("%.3s%.*s", open, 2, open), "abcab");
  EXPECT_EQ(Format("%p|%8p", nullptr, nullptr), "(null)|  (null)");
  EXPECT_EQ(Format("%p", reinterpret_cast<void *>(0xABC123)), "0xabc123");
}

// Some once left their argument to the next conversion, which crashed when that was a text.
TEST(Format, WhatCompilersAcceptTakesItsArgument) {
  // Plus wins over space, and the apostrophe is accepted without grouping the digits. The text at
  // the end shows that each conversion before it took exactly one argument.
  EXPECT_EQ(Format("% d|% d|%+ d|%'d %s", 5, -5, 5, 1000, "end"), " 5|-5|+5|1000 end");
  EXPECT_EQ(Format("%td %jd %qd %s", ptrdiff_t(-3), intmax_t(-4), -5LL, "end"), "-3 -4 -5 end");
  // %e, %G and %a print in the short form of %g, without an exponent.
  EXPECT_EQ(Format("%e %G %F %a %s", 1.5, 2.5, 3.5, 4.5, "end"), "1.5 2.5 3.500000 4.5 end");
  EXPECT_EQ(Format("%b %Zd %s", 5u, size_t(6), "end"), "101 6 end");
  EXPECT_EQ(Format("%lc%C", wint_t(0x20AC), wint_t(0xE4)), "\u20AC\u00E4");
  int count = 7;
  EXPECT_EQ(Format("%Lf%n %Cs", 1.5L, &count, 'x'), "1.500000 xs");
  // Eight characters stand before %n, so a stored count would be 8. The 7 from above shows that %n
  // takes its pointer but writes nothing through it.
  EXPECT_EQ(count, 7);
}

TEST(Format, UnknownConversionsPrintNothingAndTakeNothing) {
  EXPECT_EQ(Format("<%y%!%k>%d", 5), "<>5");
  EXPECT_EQ(Format("100%"), "100");
  EXPECT_EQ(Format("%5"), "");
  EXPECT_EQ(Format(""), "");
}

TEST(Format, Floats) {
  EXPECT_EQ(Format("%f %.2f %g", 3.14159, 3.14159, 3.14159), "3.141590 3.14 3.14159");
  // %g never turns to an exponent here: C would print 1.23457e+06 for the first number.
  EXPECT_EQ(Format("%g %f %g %g", 1234567.0, -0.0, 100.0, 0.5), "1234567 -0.000000 100 0.5");
  // An exact half goes away from zero, so 0.125 gives 0.13, and a carry may add a digit, as from
  // 9.996 to 10.00.
  EXPECT_EQ(Format("%.2f %.2f %.2f %.1f", 0.125, 9.996, -9.996, 99.96), "0.13 10.00 -10.00 100.0");
  // With a precision of 0 the fraction is cut off, not rounded: 2.7 gives 2.
  EXPECT_EQ(Format("%.0f %#.0f %.3g", 2.7, 2.7, 1.23456), "2 2. 1.23");
  EXPECT_EQ(Format("%08.2f|%8.2f|%-8.2f|%+.1f|%+08.1f", -1.5, -1.5, -1.5, 2.0, 2.0),
            "-0001.50|   -1.50|-1.50   |+2.0|+00002.0");
  // Infinity is padded with spaces even under the zero flag.
  EXPECT_EQ(Format("%f %06f %5g", INFINITY, -INFINITY, std::nan("")), "inf   -inf   nan");
  // 2 to the 64th is one more than a uint64_t holds, so the whole part cannot simply go through
  // one.
  EXPECT_EQ(Format("%.1f", 0x1p64), "18446744073709551616.0");
  EXPECT_EQ(Format("%g", 1e22), "10000000000000000000000");
  EXPECT_EQ(Format("%.0f", -1.7976931348623157e308).substr(0, 24), "-17976931348623157081452");
  EXPECT_EQ(Format("%.0f", 1.7976931348623157e308).size(), 309u);
  EXPECT_EQ(Format("%.999f", 0.5).substr(0, 20), "0.500000000000000000");  // cut to the buffer
}

// Conversions that the C library has as well.
TEST(Format, AgreesWithTheCLibrary) {
  std::mt19937_64 random(5);
  char expected[200];
  for (const char *format :
       {"%d", "%5d", "%-12d|", "%012d", "%+d", "%.7d", "%9.4d", "%u", "%x", "%X", "%o", "%08x", "%-9o|"})
    for (int i = 0; i < 200; ++i) {
      // The shift by 32 to 63 keeps the sign and varies the size, from full 32-bit numbers down to
      // 0 and -1.
      int value = int(int64_t(random()) >> (32 + random() % 32));
      snprintf(expected, sizeof expected, format, value);
      ASSERT_EQ(Format(format, value), expected) << format;
    }
  for (const char *format : {"%lld", "%25lld", "%llu", "%llx", "%llo", "%+021lld", "%.20llu"})
    for (int i = 0; i < 200; ++i) {
      auto value = (long long)(random()) >> random() % 64;
      snprintf(expected, sizeof expected, format, value);
      ASSERT_EQ(Format(format, value), expected) << format;
    }
  for (const char *format : {"%f", "%.2f", "%12.3f", "%-12.1f|", "%012.4f", "%+.3f"})
    for (int i = 0; i < 500; ++i) {
      // 4099 is an odd prime, so a quotient that is not whole never lies exactly halfway between
      // two decimals. There the two libraries could round differently.
      double value = double(int32_t(random())) / 4099;
      snprintf(expected, sizeof expected, format, value);
      ASSERT_EQ(Format(format, value), expected) << format;
    }
}

TEST(Format, NeverWritesPastTheBuffer) {
  char text[6] = "?????";
  EXPECT_EQ(VYR_FormatString(text, 4, "abcdef"), 6);
  // Room for 4 holds three characters and the terminator; the question mark behind them must
  // survive.
  EXPECT_EQ(std::string(text, 6), "abc\0?\0"s);
  EXPECT_EQ(VYR_FormatString(text, 1, "%5d", 1), 5);
  // With room for 1 only the terminator is written, and with room for 0 below nothing is.
  EXPECT_EQ(std::string(text, 3), "\0bc"s);
  EXPECT_EQ(VYR_FormatString(text, 0, "abcdef"), 6);
  EXPECT_EQ(std::string(text, 3), "\0bc"s);
  EXPECT_EQ(VYR_FormatString(text, 2, "%s%c%d", "abc", 'x', 12), 6);  // arguments are taken without room, too
  EXPECT_STREQ(text, "a");
  EXPECT_EQ(VYR_FormatString(nullptr, 6, "%10s", "a"), 10);
  // Padding with spaces is not bound by the limit that holds for zeros.
  EXPECT_EQ(Format("%250d", 1), std::string(249, ' ') + "1");
}

TEST(Format, WideText) {
  wchar_t text[300];
  // The length counts wchar_t units, 7 where the last character fits in one. %s takes UTF-8 text
  // even in a wide format.
  EXPECT_EQ(VYR_FormatWideString(text, 300, L"\u20AC %d %s %ls", 5, "\u00E9", L"\U0001F600"), 7);
  EXPECT_STREQ(text, L"\u20AC 5 \u00E9 \U0001F600");
  // The size counts wide characters too, terminator included, so three digits fit.
  EXPECT_EQ(VYR_FormatWideString(text, 4, L"%d", 123456), 6);
  EXPECT_STREQ(text, L"123");
  EXPECT_EQ(VYR_FormatWideString(nullptr, 0, L"%200d", 1), 200);
  EXPECT_EQ(VYR_FormatWideString(text, 300, L"%200d", 1), 200);
  EXPECT_EQ(text[199], L'1');
}
