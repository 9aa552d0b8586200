// Colour spaces: transfer curves, matrices, and what a surface says about its brightness. Any thread.
#include <vyr3/math.h>

#include "pixels/format_p.h"
#include "pixels/surface_p.h"

// Answers what the numbers in a picture mean: which colour space a format has by default, how
// stored values turn into light and back, and which matrix leads from one set of primaries or from
// YCbCr to RGB. The curves and matrices are pure functions or constant tables, so they share no
// state. Surfaces come in only at the end, where the brightness getters read a property if the
// transfer is linear or PQ and otherwise answer 1. The default getters run the same code with a
// null surface.
VYR_Colorspace VYR_GetDefaultColorspaceForFormat(VYR_PixelFormat format) {
  if (IsTenBit(format) || format == VYR_PIXELFORMAT_P010) return VYR_COLORSPACE_HDR10;
  if (IsFloat(format)) return VYR_COLORSPACE_SRGB_LINEAR;
  if (IsFourCC(format) && format != VYR_PIXELFORMAT_MJPG) return VYR_COLORSPACE_BT601_LIMITED;
  return VYR_COLORSPACE_SRGB;
}

// The short straight piece near black joins the power curve. Negative values take it too, so the
// power never sees a negative base. For example, 0.5 gives about 0.214.
float VYR_sRGBtoLinear(float value) {
  return value <= 0.04045f ? value / 12.92f : VYR_PowerFloat((value + 0.055f) / 1.055f, 2.4f);
}

// The inverse: the exponent is 1 / 2.4, and the limit 0.0031308 is 0.04045 / 12.92.
float VYR_sRGBfromLinear(float value) {
  return value <= 0.0031308f ? value * 12.92f : 1.055f * VYR_PowerFloat(value, 0.41666666f) - 0.055f;
}

// The constants of SMPTE ST 2084.
static constexpr float kM1 = 0.1593017578125f, kM2 = 78.84375f, kC1 = 0.8359375f, kC2 = 18.8515625f, kC3 = 18.6875f;

float VYR_PQtoNits(float value) {
  float p = VYR_PowerFloat(value, 1 / kM2);
  // Very small values would give a negative base for the power, so they count as 0 nits. At the
  // other end, 1 makes both parts of the fraction 0.1640625, which gives 10000 nits.
  float above = p - kC1 > 0 ? p - kC1 : 0;
  return 10000 * VYR_PowerFloat(above / (kC2 - kC3 * p), 1 / kM1);
}

float VYR_PQfromNits(float nits) {
  float y = nits / 10000;
  // The curve is defined for 0 to 10000 nits only, so darker and brighter input is clamped.
  y = y < 0 ? 0 : y > 1 ? 1 : y;
  float p = VYR_PowerFloat(y, kM1);
  return VYR_PowerFloat((kC1 + kC2 * p) / (1 + kC3 * p), kM2);
}

const float *VYR_GetYCbCRtoRGBConversionMatrix(VYR_Colorspace colorspace, int width, int height, int bits) {
  // Offsets for Y, Cb and Cr, then a row each for R, G and B. First limited, then full range.
  static constexpr float kBT601[2][16] = {
      {-16 / 255.f, -128 / 255.f, -128 / 255.f, 0, 1.1644f, 0, 1.596f, 0, 1.1644f, -0.3918f, -0.813f, 0, 1.1644f,
       2.0172f, 0, 0},
      {0, -128 / 255.f, -128 / 255.f, 0, 1, 0, 1.4075f, 0, 1, -0.3455f, -0.7169f, 0, 1, 1.779f, 0, 0}};
  static constexpr float kBT709[2][16] = {
      {-16 / 255.f, -128 / 255.f, -128 / 255.f, 0, 1.1644f, 0, 1.7927f, 0, 1.1644f, -0.2132f, -0.5329f, 0, 1.1644f,
       2.1124f, 0, 0},
      {0, -128 / 255.f, -128 / 255.f, 0, 1, 0, 1.581f, 0, 1, -0.1881f, -0.47f, 0, 1, 1.8629f, 0, 0}};
  // Offsets in ten-bit steps: limited white is 940, and (940 - 64) / 1023 * 1.1678 is 1.
  static constexpr float kBT2020[2][16] = {
      {-64 / 1023.f, -512 / 1023.f, -512 / 1023.f, 0, 1.1678f, 0, 1.6836f, 0, 1.1678f, -0.1879f, -0.6523f, 0, 1.1678f,
       2.1481f, 0, 0},
      {0, -512 / 1023.f, -512 / 1023.f, 0, 1, 0, 1.476f, 0, 1, -0.1647f, -0.5719f, 0, 1, 1.8832f, 0, 0}};

  int matrix = ColorspaceMatrix(colorspace), range = ColorspaceRange(colorspace);
  if (matrix == 2) {  // unspecified: what such pictures usually are
    // A height of 576 still gives BT.601, 577 gives BT.709. At depths not named here the matrix
    // stays 2 and the result is null.
    if (bits == 8) matrix = height > 576 ? 1 : 6;
    if (bits == 10 || bits == 16) matrix = 9;
  }
  // Range 2 is full; 0 and 1 both take the limited row.
  if (range > 2) return nullptr;
  int full = range == 2;
  if (matrix == 1) return kBT709[full];
  if (matrix == 5 || matrix == 6) return kBT601[full];
  return matrix == 9 ? kBT2020[full] : nullptr;
}

const float *VYR_GetColorPrimariesConversionMatrix(int source, int destination) {
  struct Conversion {
    int source, destination;
    float matrix[9];
  };
  // Row by row, for linear values. The caller gets a pointer into this constant table and must not
  // free it. In most rows white stays white: 1.660496 - 0.587656 - 0.07284 is 1.
  static constexpr Conversion kConversions[] = {
      {1, 6, {1.065379f, -0.055401f, -0.009978f, -0.019633f, 1.036363f, -0.016731f, 0.001632f, 0.004412f, 0.993956f}},
      {9, 6, {1.776133f, -0.68782f, -0.088313f, -0.161376f, 1.187315f, -0.02594f, -0.015881f, -0.095931f, 1.111812f}},
      {6, 1, {0.939542f, 0.050181f, 0.010277f, 0.017772f, 0.965793f, 0.016435f, -0.001622f, -0.00437f, 1.005991f}},
      {9, 1, {1.660496f, -0.587656f, -0.07284f, -0.124547f, 1.132895f, -0.008348f, -0.018154f, -0.100597f, 1.118751f}},
      {11, 1, {1.120713f, -0.234649f, 0, -0.038478f, 1.087034f, 0, -0.017967f, -0.08203f, 0.954576f}},
      {12, 1, {1.22494f, -0.22494f, 0, -0.042057f, 1.042057f, 0, -0.019638f, -0.078636f, 1.098273f}},
      {1, 9, {0.627404f, 0.329283f, 0.043313f, 0.069097f, 0.919541f, 0.011362f, 0.016391f, 0.088013f, 0.895595f}},
      {6, 9, {0.595254f, 0.349314f, 0.055432f, 0.081244f, 0.891503f, 0.027253f, 0.015512f, 0.081912f, 0.902576f}},
      {11, 9, {0.689691f, 0.207169f, 0.041346f, 0.041852f, 0.982426f, 0.010846f, -0.001107f, 0.018362f, 0.854914f}},
      {12, 9, {0.753833f, 0.198597f, 0.04757f, 0.045744f, 0.941777f, 0.012479f, -0.00121f, 0.017602f, 0.983609f}},
  };
  // 7 has the same primaries as 6, so it shares the entries of 6.
  if (source == 7) source = 6;
  if (destination == 7) destination = 6;
  for (const Conversion &known : kConversions)
    if (known.source == source && known.destination == destination) return known.matrix;
  // Equal primaries end here as well, so null can also mean that there is nothing to convert.
  return nullptr;
}

void VYR_ConvertColorPrimaries(float *r, float *g, float *b, const float *matrix) {
  // The capture copies all three inputs first; otherwise the new red would leak into the rows for
  // green and blue.
  auto row = [=, red = *r, green = *g, blue = *b](const float *m) {
    return __builtin_fmaf(m[2], blue, __builtin_fmaf(m[1], green, m[0] * red));
  };
  *r = row(matrix), *g = row(matrix + 3), *b = row(matrix + 6);
}

bool VYR_SetSurfaceColorspace(VYR_Surface *surface, VYR_Colorspace colorspace) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError();
  // Changes the label only; the pixels keep their values.
  Inside(surface)->colorspace = colorspace;
  return true;
}

VYR_Colorspace VYR_GetSurfaceColorspace(VYR_Surface *surface) {
  return VYR_SurfaceValid(surface) ? Inside(surface)->colorspace : VYR_COLORSPACE_UNKNOWN;
}

static bool HasOwnBrightness(VYR_Colorspace colorspace) {
  int transfer = ColorspaceTransfer(colorspace);
  return transfer == 8 || transfer == 16;  // linear and PQ
}

static float SurfaceNumber(VYR_Surface *surface, const char *name, float fallback) {
  VYR_PropertiesID properties = VYR_SurfaceValid(surface) ? Inside(surface)->props : 0;
  return properties ? VYR_GetFloatProperty(properties, name, fallback) : fallback;
}

float VYR_GetSurfaceSDRWhitePoint(VYR_Surface *surface, VYR_Colorspace colorspace) {
  if (!HasOwnBrightness(colorspace)) return 1;
  // PQ counts in nits, with 203 as its usual white; linear values count in shares, with white at
  // 1.
  return SurfaceNumber(surface, VYR_PROP_SURFACE_SDR_WHITE_POINT, ColorspaceTransfer(colorspace) == 16 ? 203.f : 1.f);
}

float VYR_GetSurfaceHDRHeadroom(VYR_Surface *surface, VYR_Colorspace colorspace) {
  return HasOwnBrightness(colorspace) ? SurfaceNumber(surface, VYR_PROP_SURFACE_HDR_HEADROOM, 0) : 1;
}

float VYR_GetDefaultSDRWhitePoint(VYR_Colorspace colorspace) {
  return VYR_GetSurfaceSDRWhitePoint(nullptr, colorspace);
}

float VYR_GetDefaultHDRHeadroom(VYR_Colorspace colorspace) { return VYR_GetSurfaceHDRHeadroom(nullptr, colorspace); }
