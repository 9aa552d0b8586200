// The row functions for machines with wide vectors: the build compiles this file for them. Any thread.
#include "pixels/blit/row_code.h"

constexpr RowFunctions kWideRows = AllRows();
