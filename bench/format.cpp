// Formatted text beside the C library's.
#include <vyr3/vyr3.h>

#include "bench.h"

// Times VYR_FormatString and snprintf on the same format and arguments, through pointers of one
// variadic type. The format is also the title of the measurement, and the returned length is used
// so that the calls count.
template <class... A>
static void CompareFormat(const char *format, A... arguments) {
  static int (*const ours)(char *, size_t, const char *, ...) = VYR_FormatString;
  static int (*const standard)(char *, size_t, const char *, ...) = snprintf;
  char text[200];
  Compare(
      format, [&] { Use(ours(text, sizeof text, format, arguments...)); }, "snprintf",
      [&] { Use(standard(text, sizeof text, format, arguments...)); });
}

int main() {
  CompareFormat("%d", 12345);
  CompareFormat("Parameter '%s' is invalid", "surface");
  CompareFormat("%08x-%04X", 0xABCDEF, 77);
  CompareFormat("%s: %d of %lld (%5u)", "progress", 5, 123456789012345LL, 42);
  CompareFormat("%f", 3.14159);
  CompareFormat("%.2f x %.2f", 1234.5, 0.75);
}
