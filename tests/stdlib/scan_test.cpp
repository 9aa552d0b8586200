// Values out of text.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cmath>
#include <random>
#include <string>

#pragma GCC diagnostic ignored "-Wformat"

static int (*const Scan)(const char *, const char *, ...) = VYR_ScanString;  // unchecked formats

TEST(Scan, Integers) {
  // Numbers out of range stay at the limit of the type. A width counts the prefix as well: %3x
  // takes 0x1 out of 0x1F and gives 1.
  const struct {
    const char *text, *format;
    long long value;
  } cases[] = {
      {"99999999999", "%d", INT32_MAX},
      {"-99999999999", "%d", INT32_MIN},
      {"-1", "%u", 4294967295},
      {"0x1A", "%i", 26},
      {"017", "%i", 15},
      {"-0x10", "%i", -16},
      {"0", "%i", 0},
      {" \n 7", "%d", 7},
      {"99999999999", "%u", 4294967295},
      {"1234", "%2d", 12},
      {"ff", "%x", 255},
      {"0xFfg", "%X", 255},
      {"777", "%o", 511},
      {"0x1F", "%3x", 1},
      {"0x", "%x", 0},
      {"+5", "%d", 5},
  };
  for (auto &c : cases) {
    // No case expects -77, so a value that was never stored is noticed.
    int value = -77;
    EXPECT_EQ(Scan(c.text, c.format, &value), 1) << c.text;
    // The cast lets one table serve both signs: 4294967295 is compared as the int with the same
    // bits, -1.
    EXPECT_EQ(value, int(c.value)) << c.text;
  }
  long long wide = 0;
  EXPECT_EQ(Scan("99999999999", "%lld", &wide), 1);
  EXPECT_EQ(wide, 99999999999);
  EXPECT_EQ(Scan("-99999999999999999999", "%I64d", &wide), 1);
  EXPECT_EQ(wide, INT64_MIN);
  short small[2] = {5, 5};
  // A short gets the low 16 bits and is not clamped: 70000 - 65536 is 4464. The second element
  // shows that nothing wider was written.
  EXPECT_EQ(Scan("70000", "%hd", &small[0]), 1);
  EXPECT_EQ(small[0], 70000 - 65536);
  EXPECT_EQ(small[1], 5);
  // The fourth byte stands guard: it must still be 5 after three conversions of one byte each.
  uint8_t color[4] = {0, 0, 0, 5};
  EXPECT_EQ(Scan("ff8001", "%2hhx%2hhx%2hhx", &color[0], &color[1], &color[2]), 3);
  EXPECT_EQ(color[0] << 24 | color[1] << 16 | color[2] << 8 | color[3], int(0xFF800105));
  size_t size = 0;
  long number = 0;
  EXPECT_EQ(Scan("123 -456", "%zu %ld", &size, &number), 2);
  EXPECT_EQ(size, 123u);
  EXPECT_EQ(number, -456);
  void *pointer = nullptr;
  EXPECT_EQ(Scan("0xabc", "%p", &pointer), 1);
  EXPECT_EQ(pointer, reinterpret_cast<void *>(0xABC));
}

TEST(Scan, Text) {
  int a = 0, b = 0, c = 0, d = 0;
  char text[20], other[20];
  EXPECT_EQ(Scan("12 abc 7", "%d %s %d", &a, text, &b), 3);
  EXPECT_EQ(a, 12);
  EXPECT_STREQ(text, "abc");
  EXPECT_EQ(b, 7);
  EXPECT_EQ(Scan("1,-2,3,4", "%d,%d,%d,%d", &a, &b, &c, &d), 4);
  EXPECT_EQ(b, -2);
  EXPECT_EQ(d, 4);
  EXPECT_EQ(Scan("abc123", "%[a-z]%d", text, &a), 2);
  EXPECT_STREQ(text, "abc");
  EXPECT_EQ(a, 123);
  // A set that matches nothing is not counted, yet it leaves an empty text behind.
  EXPECT_EQ(Scan("123", "%[a-z]", text), 0);
  EXPECT_STREQ(text, "");
  // The range z-a works backwards too, and the minus before the bracket stands for itself, so the
  // set takes all of "a-b".
  EXPECT_EQ(Scan("a-b=c", "%[z-a-]=%[^x]", text, other), 2);
  EXPECT_STREQ(text, "a-b");
  EXPECT_STREQ(other, "c");
  // The width leaves out the terminator, so %3s needs room for 4 characters.
  EXPECT_EQ(Scan("hello", "%3s", text), 1);
  EXPECT_STREQ(text, "hel");
  // The star takes no argument and is not counted, and neither is %n, which stores the 5
  // characters read so far.
  EXPECT_EQ(Scan("hello", "%*s%n", &a), 0);
  EXPECT_EQ(a, 5);
  memset(text, '?', sizeof text);
  EXPECT_EQ(Scan("ab", "%c", text), 1);
  EXPECT_EQ(Scan("ab", "%2c", text + 2), 1);
  // %c writes no terminator, so the question marks behind the characters remain.
  EXPECT_EQ(std::string(text, 5), "a?ab?");
  EXPECT_EQ(Scan("5%", "%d%%%n", &a, &b), 1);
  EXPECT_EQ(b, 2);
}

TEST(Scan, Floats) {
  float value = 9;
  int rest = 0;
  EXPECT_EQ(Scan("3.25", "%f", &value), 1);
  EXPECT_EQ(value, 3.25f);
  // %f reads no exponent: it stops after the 1, the e of the format matches the text, and %d gets
  // the 5.
  EXPECT_EQ(Scan("1e5", "%fe%d", &value, &rest), 2);
  EXPECT_EQ(value, 1);
  EXPECT_EQ(rest, 5);
  // A digit is needed before the point.
  EXPECT_EQ(Scan(".5", "%f", &value), 0);
  double precise = 0;
  EXPECT_EQ(Scan("-2.016", "%lf", &precise), 1);
  EXPECT_EQ(precise, -2.016);  // once the last digits were off
}

TEST(Scan, GoesOnAfterAConversionThatFindsNothing) {
  int first = -1, second = -1;
  // The first %d finds no number, takes its argument without storing, and the scan goes on with x.
  // The C library would stop there and return 0.
  EXPECT_EQ(Scan("x5", "%dx%d", &first, &second), 1);
  EXPECT_EQ(first, -1);  // each conversion has its own argument
  EXPECT_EQ(second, 5);
  // A plain character that does not match does end the scan.
  EXPECT_EQ(Scan("a", "b%d", &first), 0);
  EXPECT_EQ(Scan("", ""), -1);
  EXPECT_EQ(Scan(nullptr, "%d", &first), -1);
}

TEST(Scan, StopsAtTheEndOfTextAndFormat) {
  char text[10];
  memset(text, '?', sizeof text);
  EXPECT_EQ(Scan("ab", "%5c", text), 1);
  // Two characters satisfy %5c when the text ends there, and nothing is written beyond them.
  EXPECT_EQ(std::string(text, 3), "ab?");
  EXPECT_EQ(Scan("a", "%c%c", text, text + 1), 1);
  // A set without its closing bracket converts nothing, nor does a format that ends after the
  // width.
  EXPECT_EQ(Scan("abc", "%[a-z", text), 0);
  EXPECT_EQ(Scan("abc", "%5", text), 0);
  EXPECT_EQ(Scan("abc", nullptr), 0);
}

TEST(Scan, AgreesWithTheCLibrary) {
  std::mt19937_64 random(5);
  const char *formats[] = {"%d%n", "%i%n", "%u%n", "%x%n", "%o%n", "%3d%n", "%5x%n"};
  const char *texts[] = {"%d", "%u", "0x%x", "0%o", "-%u", "  %dx"};
  for (const char *format : formats)
    for (const char *pattern : texts)
      for (int i = 0; i < 50; ++i) {
        char text[40];
        // Numbers stay below 100000, so no conversion overflows; for that the C library promises
        // no result.
        snprintf(text, sizeof text, pattern, int(random() % 100000));
        int ours = 0, standard = 0, ours_end = 0, standard_end = 0;
        int count = sscanf(text, format, &standard, &standard_end);
        ASSERT_EQ(Scan(text, format, &ours, &ours_end), count) << text << ' ' << format;
        if (!count) continue;  // here this library goes on
        ASSERT_EQ(ours, standard) << text << ' ' << format;
        ASSERT_EQ(ours_end, standard_end) << text << ' ' << format;
      }
}
