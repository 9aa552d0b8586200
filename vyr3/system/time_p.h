// Inside vyr3 only.
#pragma once
#include <cstdint>

// Days since 1970-01-01, and, where the pointers are not null, the day's place in its week (0 Sunday) and year (0
// first).
int64_t VYR_CivilToDays(int year, int month, int day, int *day_of_week, int *day_of_year);
