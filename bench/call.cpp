// What the way through the jump table costs, beside a direct call into another shared object.
#include <cstdlib>

#include <vyr3/vyr3.h>

#include "bench.h"

int main() {
  Compare(
      "VYR_GetVersion", [] { Use(VYR_GetVersion()); }, "getenv of the C library", [] { Use(getenv("")); });
}
