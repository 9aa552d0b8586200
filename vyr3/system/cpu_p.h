// Inside vyr3 only.
#pragma once
#include <vyr3/cpu.h>

#include <cstdint>

constexpr uint32_t kHasAltiVec = 1;

uint32_t VYR_GetCPUFeatures();  // a bit for each vector unit, in the order of the table in cpu.cpp
void VYR_QuitCPUInfo();         // forgets them: the next question reads the hint again
