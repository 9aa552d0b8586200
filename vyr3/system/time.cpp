// Calendar time, on the Gregorian calendar of all years. Any thread.
#include <vyr3/time.h>

#include <proto/posix.h>

#include <algorithm>

#include "base/errors.h"
#include "time_p.h"

static constexpr int64_t kSecond = 1'000'000'000;
static constexpr int64_t kMostSeconds = INT64_MAX / kSecond - 1;   // also with nanoseconds added
static constexpr int64_t kWindowsEpoch = 116'444'736'000'000'000;  // from 1601 to 1970, in steps of 100 ns

static bool IsLeapYear(int64_t year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }

// Counts in eras of 400 years that begin on 1 March, so that the leap day comes last.
int64_t VYR_CivilToDays(int year, int month, int day, int *day_of_week, int *day_of_year) {
  int64_t y = int64_t{year} - (month <= 2);
  int64_t era = (y >= 0 ? y : y - 399) / 400;
  int64_t year_of_era = y - era * 400;
  int64_t since_march = (153 * (month > 2 ? month - 3 : month + 9) + 2) / 5 + day - 1;
  int64_t day_of_era = year_of_era * 365 + year_of_era / 4 - year_of_era / 100 + since_march;
  int64_t days = era * 146'097 + day_of_era - 719'468;
  if (day_of_week) *day_of_week = int(days >= -4 ? (days + 4) % 7 : (days + 5) % 7 + 6);
  if (day_of_year) *day_of_year = int(month > 2 ? since_march + 59 + IsLeapYear(year) : since_march - 306);
  return days;
}

int VYR_GetDaysInMonth(int year, int month) {
  static constexpr int8_t kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  if (month < 1 || month > 12) return VYR_SetError("Month out of range [1-12], requested: %i", month), -1;
  return kDays[month - 1] + (month == 2 && IsLeapYear(year));
}

static bool IsDate(int year, int month, int day) {
  int days = VYR_GetDaysInMonth(year, month);
  if (days < 0) return false;
  return (day >= 1 && day <= days) || VYR_SetError("Day out of range [1-%i], requested: %i", days, day);
}

int VYR_GetDayOfYear(int year, int month, int day) {
  int result = -1;
  if (IsDate(year, month, day)) VYR_CivilToDays(year, month, day, nullptr, &result);
  return result;
}

int VYR_GetDayOfWeek(int year, int month, int day) {
  int result = -1;
  if (IsDate(year, month, day)) VYR_CivilToDays(year, month, day, &result, nullptr);
  return result;
}

// One field of a date: its name, its range and what it holds.
static bool InRange(const char *name, int lowest, int highest, int value) {
  return (value >= lowest && value <= highest) ||
         VYR_SetError("Malformed VYR_DateTime: %s out of range [%i-%i], current: %i", name, lowest, highest, value);
}

static bool IsWellFormed(const VYR_DateTime &dt) {
  return InRange("month", 1, 12, dt.month) &&
         InRange("day of month", 1, VYR_GetDaysInMonth(dt.year, dt.month), dt.day) && InRange("hour", 0, 23, dt.hour) &&
         InRange("minute", 0, 59, dt.minute) && InRange("second", 0, 60, dt.second) &&
         InRange("nanosecond", 0, kSecond - 1, dt.nanosecond);
}

bool VYR_DateTimeToTime(const VYR_DateTime *dt, VYR_Time *ticks) {
  if (!dt) return InvalidParameter("dt");
  if (!ticks) return InvalidParameter("ticks");
  if (!IsWellFormed(*dt)) return false;
  int64_t days = VYR_CivilToDays(dt->year, dt->month, dt->day, nullptr, nullptr);
  int64_t seconds = days * 86'400 + (dt->hour * 60 + dt->minute) * 60 + dt->second - dt->utc_offset;
  int64_t stored = std::clamp(seconds, -kMostSeconds, kMostSeconds);
  *ticks = stored * kSecond + dt->nanosecond;
  return stored == seconds || VYR_SetError("Date out of range for VYR_Time representation; VYR_Time value clamped");
}

bool VYR_TimeToDateTime(VYR_Time ticks, VYR_DateTime *dt, bool local_time) {
  if (!dt) return InvalidParameter("dt");
  int64_t seconds = ticks / kSecond, nanosecond = ticks % kSecond;
  if (nanosecond < 0) nanosecond += kSecond, --seconds;
  posix::CalendarTime fields;
  if (!(local_time ? posix::localtime_r(&seconds, &fields) : posix::gmtime_r(&seconds, &fields)))
    return VYR_SetError("VYR_DateTime conversion failed (%i)", errno);
  *dt = {fields.year + 1900, fields.month + 1, fields.day,     fields.hour,      fields.minute,
         fields.second,      int(nanosecond),  fields.weekday, fields.utc_offset};
  return true;
}

bool VYR_GetCurrentTime(VYR_Time *ticks) {
  if (!ticks) return InvalidParameter("ticks");
  posix::TimeSpec now;
  if (posix::clock_gettime(&now)) return VYR_SetError("Failed to retrieve system time (%i)", errno);
  *ticks = now.seconds * kSecond + now.nanoseconds;
  return true;
}

bool VYR_GetDateTimeLocalePreferences(VYR_DateFormat *date_format, VYR_TimeFormat *time_format) {
  if (date_format) *date_format = VYR_DATE_FORMAT_YEAR_MONTH_DAY;
  if (time_format) *time_format = VYR_TIME_FORMAT_24_HOURS;
  return true;
}

void VYR_TimeToWindows(VYR_Time ticks, uint32_t *low, uint32_t *high) {
  uint64_t steps = uint64_t(ticks / 100 + kWindowsEpoch);
  if (low) *low = uint32_t(steps);
  if (high) *high = uint32_t(steps >> 32);
}

VYR_Time VYR_TimeFromWindows(uint32_t low, uint32_t high) {
  constexpr uint64_t most = INT64_MAX / 100;
  uint64_t steps = uint64_t{high} << 32 | low;
  return (int64_t(std::clamp(steps, kWindowsEpoch - most, kWindowsEpoch + most)) - kWindowsEpoch) * 100;
}
