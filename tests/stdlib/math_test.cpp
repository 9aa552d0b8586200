// Mathematical functions and classes of characters.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cmath>
#include <cstring>
#include <limits>

static const double kInfinity = std::numeric_limits<double>::infinity(), kNaN = std::nan("");

// Equal to the last bit, so that -0.0 differs from 0.0.
static bool Same(double a, double b) { return std::isnan(a) ? std::isnan(b) : !memcmp(&a, &b, sizeof a); }

// The last two rows catch rounding done by adding 0.5 and cutting: just below 0.5 the sum becomes
// 1, and 2 to the 52nd plus 1 would move on to the next even number. The conversion to an integer
// clamps what does not fit and turns NaN into 0.
TEST(Math, RoundsHalvesAwayFromZero) {
  const struct {
    double x, rounded, truncated;
    int32_t integer;
  } cases[] = {
      {2.5, 3, 2, 3},
      {-2.5, -3, -2, -3},
      {-0.4, -0.0, -0.0, 0},
      {1.7, 2, 1, 2},
      {-1.7, -2, -1, -2},
      {0.0, 0.0, 0.0, 0},
      {1e10, 1e10, 1e10, INT32_MAX},
      {-1e10, -1e10, -1e10, INT32_MIN},
      {kNaN, kNaN, kNaN, 0},
      {kInfinity, kInfinity, kInfinity, INT32_MAX},
      {0x1.fffffffffffffp-2, 0, 0, 0},                                                // the number just below 0.5
      {0x1.0000000000001p52, 0x1.0000000000001p52, 0x1.0000000000001p52, INT32_MAX},  // already whole
  };
  for (auto &c : cases) {
    // Plain equality would take -0.0 for 0.0 and would never accept NaN.
    EXPECT_TRUE(Same(VYR_Round(c.x), c.rounded)) << c.x << " gave " << VYR_Round(c.x);
    EXPECT_TRUE(Same(VYR_Truncate(c.x), c.truncated)) << c.x;
    EXPECT_EQ(VYR_RoundToLong(c.x), c.integer) << c.x;
  }
  EXPECT_EQ(VYR_RoundFloat(-2.5f), -3);
  EXPECT_EQ(VYR_TruncateFloat(-2.5f), -2);
  EXPECT_EQ(VYR_RoundFloatToLong(3e9f), INT32_MAX);
}

// The fraction keeps the sign of x even when it is zero, so -5 gives -0.0, and an infinity leaves
// a zero rather than NaN.
TEST(Math, SplitsOffTheFraction) {
  const double cases[][3] = {
      // x, fraction, whole
      {-3.25, -0.25, -3}, {5, 0.0, 5},        {-5, -0.0, -5},     {-kInfinity, -0.0, -kInfinity},
      {0.75, 0.75, 0.0},  {-0.0, -0.0, -0.0}, {kNaN, kNaN, kNaN}, {0x1.8p51, 0.0, 0x1.8p51},
  };
  for (auto &c : cases) {
    // No case has 77 as its whole part, so a result that was never stored is noticed.
    double whole = 77;
    EXPECT_TRUE(Same(VYR_SplitFraction(c[0], &whole), c[1])) << c[0];
    EXPECT_TRUE(Same(whole, c[2])) << c[0] << " gave " << whole;
  }
  float whole;
  EXPECT_EQ(VYR_SplitFractionFloat(-3.25f, &whole), -0.25f);
  EXPECT_EQ(whole, -3);
}

TEST(Math, KnowsSignsAndSpecialNumbers) {
  // The result carries the sign of the infinity, not just yes or no.
  EXPECT_EQ(VYR_IsInfinity(-kInfinity), -1);
  EXPECT_EQ(VYR_IsInfinity(kInfinity), 1);
  EXPECT_EQ(VYR_IsInfinity(kNaN), 0);
  EXPECT_EQ(VYR_IsInfinityFloat(float(-kInfinity)), -1);
  EXPECT_EQ(VYR_IsNaN(-kNaN), 1);
  EXPECT_EQ(VYR_IsNaN(kInfinity), 0);
  EXPECT_EQ(VYR_IsNaNFloat(float(-kNaN)), 1);
  // The sign of -0.0 lies only in its sign bit; a comparison with 0 would miss it.
  EXPECT_EQ(VYR_CopySign(3, -0.0), -3);
  // The sign of a NaN counts as well. NAN itself may come with either sign, so it is made positive
  // first.
  EXPECT_EQ(VYR_CopySignFloat(-3, std::copysign(NAN, 1.f)), 3);
  EXPECT_EQ(VYR_AbsoluteInt(-7), 7);
  // INT32_MIN has no positive counterpart in 32 bits and comes back unchanged.
  EXPECT_EQ(VYR_AbsoluteInt(INT32_MIN), INT32_MIN);
}

TEST(Math, ForwardsToTheStandardFunctions) {
  const struct {
    // The types of these members pick the double or the float overload of each standard function
    // in the table.
    double (*ours)(double), (*standard)(double);
    float (*ours_float)(float), (*standard_float)(float);
  } cases[] = {
      {VYR_Sine, std::sin, VYR_SineFloat, std::sin},
      {VYR_Cosine, std::cos, VYR_CosineFloat, std::cos},
      {VYR_Tangent, std::tan, VYR_TangentFloat, std::tan},
      {VYR_ArcSine, std::asin, VYR_ArcSineFloat, std::asin},
      {VYR_ArcCosine, std::acos, VYR_ArcCosineFloat, std::acos},
      {VYR_ArcTangent, std::atan, VYR_ArcTangentFloat, std::atan},
      {VYR_Exponential, std::exp, VYR_ExponentialFloat, std::exp},
      {VYR_Logarithm, std::log, VYR_LogarithmFloat, std::log},
      {VYR_Logarithm10, std::log10, VYR_Logarithm10Float, std::log10},
      {VYR_SquareRoot, std::sqrt, VYR_SquareRootFloat, std::sqrt},
      {VYR_Floor, std::floor, VYR_FloorFloat, std::floor},
      {VYR_Ceiling, std::ceil, VYR_CeilingFloat, std::ceil},
      {VYR_AbsoluteValue, std::fabs, VYR_AbsoluteValueFloat, std::fabs},
  };
  for (size_t i = 0; i < std::size(cases); ++i) {
    // Being volatile, x is not known to the compiler, so the calls cannot be worked out in
    // advance. The value has to lie within the domain of every function: up to 1 for the arc sine,
    // above 0 for the logarithms.
    volatile double x = 0.4321;
    EXPECT_DOUBLE_EQ(cases[i].ours(x), cases[i].standard(x)) << i;
    EXPECT_FLOAT_EQ(cases[i].ours_float(float(x)), cases[i].standard_float(float(x))) << i;
  }
  // The negative second argument puts the angle in the second quadrant, which the arc tangent of
  // the quotient alone would miss.
  EXPECT_DOUBLE_EQ(VYR_ArcTangent2(1, -2), std::atan2(1, -2));
  EXPECT_FLOAT_EQ(VYR_ArcTangent2Float(1, -2), std::atan2(1.f, -2.f));
  EXPECT_EQ(VYR_Power(2, 10), 1024);
  EXPECT_EQ(VYR_PowerFloat(2, 10), 1024);
  // The remainder takes the sign of the dividend: -7.5 is -3 times 2, less 1.5.
  EXPECT_EQ(VYR_Modulo(-7.5, 2), -1.5);
  EXPECT_EQ(VYR_ModuloFloat(-7.5f, 2), -1.5f);
  EXPECT_EQ(VYR_ScaleByPowerOfTwo(3, -1), 1.5);
  EXPECT_EQ(VYR_ScaleByPowerOfTwoFloat(3, 4), 48);
}

// The classes of ASCII are those of the C locale; everything outside ASCII belongs to none.
TEST(Character, ClassesAreThoseOfTheCLocale) {
  const struct {
    const char *name;
    int (*ours)(int), (*standard)(int);
  } cases[] = {
      {"alpha", VYR_IsAlpha, isalpha},   {"alnum", VYR_IsAlnum, isalnum},     {"digit", VYR_IsDigit, isdigit},
      {"hex", VYR_IsHexDigit, isxdigit}, {"punct", VYR_IsPunct, ispunct},     {"space", VYR_IsSpace, isspace},
      {"upper", VYR_IsUpper, isupper},   {"lower", VYR_IsLower, islower},     {"print", VYR_IsPrint, isprint},
      {"graph", VYR_IsGraph, isgraph},   {"control", VYR_IsControl, iscntrl}, {"blank", VYR_IsBlank, isblank},
  };
  for (auto &c : cases) {
    // The standard functions may return any number but 0 for yes, while these return exactly 1.
    for (int i = 0; i < 128; ++i) EXPECT_EQ(c.ours(i), c.standard(i) ? 1 : 0) << c.name << ' ' << i;
    // The standard functions are not defined for most of these, so the expected 0 is written out.
    // -191 and 0x141 have the low byte of 'A' and would pass if only that byte were looked at.
    for (int i : {-1, -128, -191, 128, 0xC9, 0xE9, 0x141, INT32_MIN, INT32_MAX}) EXPECT_EQ(c.ours(i), 0) << c.name << i;
  }
  for (int i = -300; i < 300; ++i) {
    bool ascii = i >= 0 && i < 128;
    // The standard function is called only within ASCII; other values must come back unchanged.
    EXPECT_EQ(VYR_ToUpper(i), ascii ? toupper(i) : i);
    EXPECT_EQ(VYR_ToLower(i), ascii ? tolower(i) : i);
  }
}
