/* Mathematical functions. Those without a comment are the standard functions that their names say. */
#ifndef VYR_MATH_H
#define VYR_MATH_H
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Angles in radians. */
double VYR_Sine(double x);
float VYR_SineFloat(float x);
double VYR_Cosine(double x);
float VYR_CosineFloat(float x);
double VYR_Tangent(double x);
float VYR_TangentFloat(float x);
double VYR_ArcSine(double x);
float VYR_ArcSineFloat(float x);
double VYR_ArcCosine(double x);
float VYR_ArcCosineFloat(float x);
double VYR_ArcTangent(double x);
float VYR_ArcTangentFloat(float x);
double VYR_ArcTangent2(double y, double x);
float VYR_ArcTangent2Float(float y, float x);

double VYR_Exponential(double x);
float VYR_ExponentialFloat(float x);
double VYR_Logarithm(double x);
float VYR_LogarithmFloat(float x);
double VYR_Logarithm10(double x);
float VYR_Logarithm10Float(float x);
double VYR_Power(double x, double y);
float VYR_PowerFloat(float x, float y);
double VYR_SquareRoot(double x);
float VYR_SquareRootFloat(float x);

/* x times 2 to the power of exponent. */
double VYR_ScaleByPowerOfTwo(double x, int exponent);
float VYR_ScaleByPowerOfTwoFloat(float x, int exponent);

/* The remainder of x / y, with the sign of x. */
double VYR_Modulo(double x, double y);
float VYR_ModuloFloat(float x, float y);

double VYR_Floor(double x);
float VYR_FloorFloat(float x);
double VYR_Ceiling(double x);
float VYR_CeilingFloat(float x);

/* Towards zero. */
double VYR_Truncate(double x);
float VYR_TruncateFloat(float x);

/* Halves go away from zero. */
double VYR_Round(double x);
float VYR_RoundFloat(float x);

/* The same as an integer; values beyond 32 bits give the nearest limit. */
int32_t VYR_RoundToLong(double x);
int32_t VYR_RoundFloatToLong(float x);

/* The fraction; the part before the point goes to *whole. Both have the sign of x. */
double VYR_SplitFraction(double x, double *whole);
float VYR_SplitFractionFloat(float x, float *whole);

double VYR_AbsoluteValue(double x);
float VYR_AbsoluteValueFloat(float x);

/* The absolute value; the most negative int stays as it is. */
int VYR_AbsoluteInt(int x);

/* x with the sign of y. */
double VYR_CopySign(double x, double y);
float VYR_CopySignFloat(float x, float y);

/* 1 and -1 for the two infinities, else 0. */
int VYR_IsInfinity(double x);
int VYR_IsInfinityFloat(float x);

/* 1 when x is not a number, else 0. */
int VYR_IsNaN(double x);
int VYR_IsNaNFloat(float x);

#ifdef __cplusplus
}
#endif
#endif
