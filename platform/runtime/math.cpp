// The runtime library's angles on PowerPC. Any thread.
//
// The C library changes the rounding mode in these functions with an instruction that the emulated processor does not
// have. Its functions for long doubles do without, so these take the place of the others in every program.
#ifdef __powerpc__
#include <math.h>

#define EXPORTED extern "C" __attribute__((visibility("default")))

EXPORTED double sin(double x) { return double(sinl(x)); }
EXPORTED double cos(double x) { return double(cosl(x)); }
EXPORTED double tan(double x) { return double(tanl(x)); }
EXPORTED double atan(double x) { return double(atanl(x)); }
EXPORTED double atan2(double y, double x) { return double(atan2l(y, x)); }
EXPORTED void sincos(double x, double *sine, double *cosine) {
  long double precise_sine, precise_cosine;
  sincosl(x, &precise_sine, &precise_cosine);
  *sine = double(precise_sine);
  *cosine = double(precise_cosine);
}
#endif
