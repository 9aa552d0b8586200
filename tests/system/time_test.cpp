// Calendar time.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <random>
#include <string>

#include "temporary_folder.h"

// Compares conversions between times, calendar fields and file times of Windows with the `date`
// program, known dates and the limits of the number range. A time is a signed 64-bit count of
// nanoseconds from 1970, which reaches about 292 years to either side; kSecond leads from seconds
// to it. The test of zones works through the TZ variable of the process, so tzset has to follow
// each change.
static constexpr int64_t kSecond = 1'000'000'000;

// `date` in another process is the judge, in zones with and without summer time, on both sides of 1970.
TEST(Time, AgreesWithDateInEveryZone) {
  const char *former = getenv("TZ");
  // A copy, because setenv may change or move the text that getenv points to.
  std::string kept = former ? former : "";
  std::mt19937_64 random(4);
  TemporaryFolder folder;
  for (const char *zone : {"UTC", "Europe/Berlin", "America/New_York", "Asia/Kolkata", "Australia/Lord_Howe"}) {
    setenv("TZ", zone, 1);
    tzset();
    std::string list = folder / "instants", expected;
    // Each pair lies on both sides of a change in Berlin: 01:59:59 is followed by 03:00:00 in
    // March, and 02:59:59 by 02:00:00 in October.
    std::vector<int64_t> instants = {0, -1, 1774745999, 1774746000, 1792889999, 1792890000};  // summer time 2026
    // From -4,000,000,000 to 3,999,999,999 seconds, about the years 1843 to 2096.
    for (int i = 0; i < 200; ++i) instants.push_back(int64_t(random() % 8'000'000'000) - 4'000'000'000);
    std::ofstream file(list);
    for (int64_t instant : instants) file << '@' << instant << '\n';
    // `date` opens the file by its name, so everything buffered must be written by now.
    file.close();
    FILE *date = popen(("date -f " + list + " '+%Y-%-m-%-d %-H:%-M:%-S %w %z'").c_str(), "r");
    ASSERT_TRUE(date);
    for (int64_t instant : instants) {
      char line[100] = "", ours[100];
      ASSERT_TRUE(fgets(line, sizeof line, date));
      VYR_DateTime dt;
      // The 5 nanoseconds show wrong rounding before 1970: instant -1 becomes -999,999,995, which
      // is still second 59 with 5 nanoseconds, not second 0.
      ASSERT_TRUE(VYR_TimeToDateTime(instant * kSecond + 5, &dt, true)) << VYR_GetError();
      // The sign is printed apart from the digits. Kolkata's 19,800 seconds are 330 minutes,
      // printed as +0530.
      int minutes = abs(dt.utc_offset) / 60;
      snprintf(ours, sizeof ours, "%d-%d-%d %d:%d:%d %d %c%02d%02d\n", dt.year, dt.month, dt.day, dt.hour, dt.minute,
               dt.second, dt.day_of_week, dt.utc_offset < 0 ? '-' : '+', minutes / 60, minutes % 60);
      ASSERT_STREQ(ours, line) << zone << " @" << instant;
      VYR_Time back;
      // In October the same local hour comes twice; utc_offset in dt tells which one is meant.
      ASSERT_TRUE(VYR_DateTimeToTime(&dt, &back));
      ASSERT_EQ(back, instant * kSecond + 5);
      ASSERT_EQ(VYR_GetDayOfWeek(dt.year, dt.month, dt.day), dt.day_of_week);
    }
    pclose(date);
  }
  // An empty TZ means UTC, so a variable that wasn't set must be removed rather than emptied.
  if (former)
    setenv("TZ", kept.c_str(), 1);
  else
    unsetenv("TZ");
  tzset();
}

TEST(Time, KnowsTheCalendar) {
  // 1900 is divisible by 100 but not by 400, so it is no leap year, unlike 2000.
  EXPECT_EQ(VYR_GetDaysInMonth(1900, 2), 28);
  EXPECT_EQ(VYR_GetDaysInMonth(2000, 2), 29);
  EXPECT_EQ(VYR_GetDayOfYear(2024, 12, 31), 365);
  // Days count from 0: 31 in January and 29 in February come before this one.
  EXPECT_EQ(VYR_GetDayOfYear(2000, 3, 1), 60);
  EXPECT_EQ(VYR_GetDayOfYear(2023, 1, 1), 0);
  EXPECT_EQ(VYR_GetDayOfWeek(1970, 1, 1), 4);
  EXPECT_EQ(VYR_GetDaysInMonth(2026, 13), -1);
  EXPECT_STREQ(VYR_GetError(), "Month out of range [1-12], requested: 13");
  EXPECT_EQ(VYR_GetDayOfYear(2026, 2, 29), -1);
  EXPECT_STREQ(VYR_GetError(), "Day out of range [1-28], requested: 29");
}

TEST(Time, RefusesWhatIsNoDate) {
  // All fields of the clock are at their upper ends; second 60 is allowed for leap seconds.
  VYR_DateTime good = {2026, 2, 28, 23, 59, 60, 999'999'999, 0, 0};
  VYR_Time ticks;
  EXPECT_TRUE(VYR_DateTimeToTime(&good, &ticks));
  struct {
    // The loop spoils one field at a time in a copy of good, so the error can come only from that
    // field.
    int VYR_DateTime::*field;
    int value;
    const char *error;
  } cases[] = {
      {&VYR_DateTime::month, 0, "Malformed VYR_DateTime: month out of range [1-12], current: 0"},
      {&VYR_DateTime::day, 29, "Malformed VYR_DateTime: day of month out of range [1-28], current: 29"},
      {&VYR_DateTime::hour, -1, "Malformed VYR_DateTime: hour out of range [0-23], current: -1"},
      {&VYR_DateTime::minute, 60, "Malformed VYR_DateTime: minute out of range [0-59], current: 60"},
      {&VYR_DateTime::second, 61, "Malformed VYR_DateTime: second out of range [0-60], current: 61"},
      {&VYR_DateTime::nanosecond, 1'000'000'000,
       "Malformed VYR_DateTime: nanosecond out of range [0-999999999], current: 1000000000"},
  };
  for (auto &[field, value, error] : cases) {
    VYR_DateTime bad = good;
    bad.*field = value;
    EXPECT_FALSE(VYR_DateTimeToTime(&bad, &ticks));
    EXPECT_STREQ(VYR_GetError(), error);
  }
  VYR_DateTime far = good;
  for (int year : {2263, INT32_MAX}) {
    far.year = year;
    EXPECT_FALSE(VYR_DateTimeToTime(&far, &ticks));
    // The range ends in 2262. Later years give this limit and a failure; 9,223,372,035,999,999,999
    // is still below the largest 64-bit number.
    EXPECT_EQ(ticks, 9'223'372'035 * kSecond + 999'999'999);
  }
  far.year = INT32_MIN;
  EXPECT_FALSE(VYR_DateTimeToTime(&far, &ticks));
  EXPECT_EQ(ticks, -9'223'372'035 * kSecond + 999'999'999);
}

TEST(Time, ConvertsFileTimesOfWindows) {
  uint32_t low, high;
  VYR_TimeToWindows(0, &low, &high);
  // File times count steps of 100 ns from 1601; this is their number up to 1970.
  EXPECT_EQ(uint64_t{high} << 32 | low, 116'444'736'000'000'000u);
  EXPECT_EQ(VYR_TimeFromWindows(low, high), 0);
  // 1601 is too far back for nanoseconds, so the result stops at the last multiple of 100 within
  // the range.
  EXPECT_EQ(VYR_TimeFromWindows(0, 0), -9'223'372'036'854'775'800);
  EXPECT_EQ(VYR_TimeFromWindows(~0u, ~0u), 9'223'372'036'854'775'800);
  VYR_Time now;
  ASSERT_TRUE(VYR_GetCurrentTime(&now));
  EXPECT_NEAR(double(now / kSecond), double(time(nullptr)), 3600);
}
