// The display's beat: 60 pictures a second, for all monitors alike. Any thread.
#include <ctime>

#include <proto/graphics.h>

inline namespace morphos {

// Sleeps until the next moment that lies so far into a picture.
static void SleepUntil(int64_t part) {
  constexpr int64_t kSecond = 1'000'000'000, kPicture = kSecond / 60;
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  int64_t time = now.tv_sec * kSecond + now.tv_nsec;
  int64_t next = (time - part) / kPicture * kPicture + kPicture + part;
  timespec until = {time_t(next / kSecond), long(next % kSecond)};
  while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &until, nullptr)) {
  }
}

void WaitTOF() { SleepUntil(0); }
void WaitBOVP(const ViewPort *) { SleepUntil(15'800'000); }
}  // namespace morphos
