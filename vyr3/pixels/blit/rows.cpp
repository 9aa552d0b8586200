// The row functions for every machine, and which machines may have the wide ones. Any thread.
#include "pixels/blit/row_code.h"

#include <vyr3/cpu.h>

constexpr RowFunctions kPlainRows = AllRows();

bool HasWideRows() {
#if defined __x86_64__
  return __builtin_cpu_supports("avx2");
#else
  return VYR_HasAltiVec();
#endif
}
