// Mathematical functions. Any thread.
#include <vyr3/math.h>

#include <cmath>

#include "base/numbers.h"

// Gives the C++ library's mathematical functions a plain interface, mostly as a double and a float
// version of each. A float argument picks the float overload, so such a call is not worked out in
// double. Nothing is kept between calls, and arguments outside a function's domain give what the
// library gives, such as NaN for the square root of -1.
double VYR_Sine(double x) { return std::sin(x); }
float VYR_SineFloat(float x) { return std::sin(x); }
double VYR_Cosine(double x) { return std::cos(x); }
float VYR_CosineFloat(float x) { return std::cos(x); }
double VYR_Tangent(double x) { return std::tan(x); }
float VYR_TangentFloat(float x) { return std::tan(x); }
double VYR_ArcSine(double x) { return std::asin(x); }
float VYR_ArcSineFloat(float x) { return std::asin(x); }
double VYR_ArcCosine(double x) { return std::acos(x); }
float VYR_ArcCosineFloat(float x) { return std::acos(x); }
double VYR_ArcTangent(double x) { return std::atan(x); }
float VYR_ArcTangentFloat(float x) { return std::atan(x); }
// The signs of both arguments choose the quadrant: y 1 and x -1 give three quarters of pi, where
// the arc tangent of their quotient gives minus one quarter.
double VYR_ArcTangent2(double y, double x) { return std::atan2(y, x); }
float VYR_ArcTangent2Float(float y, float x) { return std::atan2(y, x); }

double VYR_Exponential(double x) { return std::exp(x); }
float VYR_ExponentialFloat(float x) { return std::exp(x); }
double VYR_Logarithm(double x) { return std::log(x); }
float VYR_LogarithmFloat(float x) { return std::log(x); }
double VYR_Logarithm10(double x) { return std::log10(x); }
float VYR_Logarithm10Float(float x) { return std::log10(x); }
double VYR_Power(double x, double y) { return std::pow(x, y); }
float VYR_PowerFloat(float x, float y) { return std::pow(x, y); }
double VYR_SquareRoot(double x) { return std::sqrt(x); }
float VYR_SquareRootFloat(float x) { return std::sqrt(x); }
double VYR_ScaleByPowerOfTwo(double x, int exponent) { return std::scalbn(x, exponent); }
float VYR_ScaleByPowerOfTwoFloat(float x, int exponent) { return std::scalbn(x, exponent); }

// The result has the sign of x: -7 and 3 give -1, not 2. A y of 0 gives NaN.
double VYR_Modulo(double x, double y) { return std::fmod(x, y); }
float VYR_ModuloFloat(float x, float y) { return std::fmod(x, y); }
double VYR_Floor(double x) { return std::floor(x); }
float VYR_FloorFloat(float x) { return std::floor(x); }
double VYR_Ceiling(double x) { return std::ceil(x); }
float VYR_CeilingFloat(float x) { return std::ceil(x); }
// Cuts towards zero: -1.5 gives -1, where VYR_Floor gives -2.
double VYR_Truncate(double x) { return std::trunc(x); }
float VYR_TruncateFloat(float x) { return std::trunc(x); }

// Not floor(x + 0.5): that sum is rounded itself, which spoils the number just below 0.5 and odd ones above 2^52.
double VYR_Round(double x) { return std::round(x); }
float VYR_RoundFloat(float x) { return std::round(x); }
// Rounds before it converts, as a conversion alone would cut 2.7 down to 2. Halves go away from
// zero: 2.5 gives 3 and -2.5 gives -3.
int32_t VYR_RoundToLong(double x) { return SaturateToInt<int32_t>(std::round(x)); }
// Every float is exact as a double, so the detour changes no result.
int32_t VYR_RoundFloatToLong(float x) { return VYR_RoundToLong(x); }

// Both parts keep the sign of x: -3.25 gives -0.25 and stores -3. The pointer must not be null.
double VYR_SplitFraction(double x, double *whole) { return std::modf(x, whole); }
float VYR_SplitFractionFloat(float x, float *whole) { return std::modf(x, whole); }

double VYR_AbsoluteValue(double x) { return std::fabs(x); }
float VYR_AbsoluteValueFloat(float x) { return std::fabs(x); }
// The negation is done unsigned because -INT_MIN overflows an int. INT_MIN therefore comes back as
// it is, still negative.
int VYR_AbsoluteInt(int x) { return x < 0 ? int(0u - unsigned(x)) : x; }
double VYR_CopySign(double x, double y) { return std::copysign(x, y); }
float VYR_CopySignFloat(float x, float y) { return std::copysign(x, y); }

// Gives 1 for positive and -1 for negative infinity, so test the result against 0, not against 1.
int VYR_IsInfinity(double x) { return __builtin_isinf_sign(x); }
int VYR_IsInfinityFloat(float x) { return __builtin_isinf_sign(x); }
int VYR_IsNaN(double x) { return std::isnan(x); }
int VYR_IsNaNFloat(float x) { return std::isnan(x); }
