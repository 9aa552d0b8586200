// Inside vyr3 only.
#pragma once
#include <vyr3/assert.h>

void VYR_GenerateAssertionReport();  // at the library's end
