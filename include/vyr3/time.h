/* Calendar time. */
#ifndef VYR_TIME_H
#define VYR_TIME_H
#include <stdbool.h>
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Nanoseconds since 1970-01-01 UTC. */
typedef int64_t VYR_Time;

typedef struct VYR_DateTime {
  int year;        /* 2026 */
  int month;       /* 1 to 12 */
  int day;         /* 1 to 31 */
  int hour;        /* 0 to 23 */
  int minute;      /* 0 to 59 */
  int second;      /* 0 to 60: a leap second */
  int nanosecond;  /* 0 to 999999999 */
  int day_of_week; /* 0 is Sunday; not read */
  int utc_offset;  /* seconds east of UTC */
} VYR_DateTime;

typedef enum VYR_DateFormat {
  VYR_DATE_FORMAT_YEAR_MONTH_DAY,
  VYR_DATE_FORMAT_DAY_MONTH_YEAR,
  VYR_DATE_FORMAT_MONTH_DAY_YEAR
} VYR_DateFormat;
typedef enum VYR_TimeFormat { VYR_TIME_FORMAT_24_HOURS, VYR_TIME_FORMAT_12_HOURS } VYR_TimeFormat;

/* Each bool is false with an error. */

bool VYR_GetCurrentTime(VYR_Time *ticks);

/* In local time or in UTC. */
bool VYR_TimeToDateTime(VYR_Time ticks, VYR_DateTime *dt, bool local_time);

/* A date beyond the range of VYR_Time (the years 1677 to 2262) stores the nearest time that fits, and gives false. */
bool VYR_DateTimeToTime(const VYR_DateTime *dt, VYR_Time *ticks);

/* How to show them: here always with the year first, and 24 hours. Either may be NULL. */
bool VYR_GetDateTimeLocalePreferences(VYR_DateFormat *date_format, VYR_TimeFormat *time_format);

/* The two halves of a Windows file time: steps of 100 ns since 1601-01-01 UTC. Either may be NULL. */
void VYR_TimeToWindows(VYR_Time ticks, uint32_t *low, uint32_t *high);
VYR_Time VYR_TimeFromWindows(uint32_t low, uint32_t high);

/* -1 with an error when there is no such date. A year's first day is 0, and so is Sunday. */
int VYR_GetDaysInMonth(int year, int month);
int VYR_GetDayOfYear(int year, int month, int day);
int VYR_GetDayOfWeek(int year, int month, int day);

#ifdef __cplusplus
}
#endif
#endif
