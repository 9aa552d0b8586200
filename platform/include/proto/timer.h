// timer.device: requests that come back after a time, and the machine's counter. Any thread.
#pragma once
#include <proto/exec.h>

inline namespace morphos {
#pragma GCC visibility push(default)

enum : uint16_t { TR_ADDREQUEST = 9 };

struct TimeRequest : IORequest {
  uint32_t seconds = 0, microseconds = 0;  // from now on

  // The device's.
  uint64_t due = 0, order = 0;
  size_t place = 0;
};

// Writes the counter and returns its steps a second.
uint32_t ReadCPUClock(uint64_t *count);

#pragma GCC visibility pop
}  // namespace morphos
