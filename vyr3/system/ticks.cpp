// The clock: time since the library started. Any thread.
#include <vyr3/atomic.h>

#include <atomic>
#include <numeric>

#include "frame/opener.h"
#include "system/resources_p.h"
#include "timer_p.h"

// Counts times the ratio are units of time.
struct Ratio {
  uint32_t numerator, denominator;

  static Ratio Of(uint64_t units, uint64_t frequency) {
    uint64_t common = std::gcd(units, frequency);
    return {uint32_t(units / common), uint32_t(frequency / common)};
  }
  // The remainder is converted apart, so that the product fits at any uptime.
  uint64_t Convert(uint64_t counts) const {
    return counts / denominator * numerator + counts % denominator * numerator / denominator;
  }
};

struct TickState {
  VYR_SpinLock lock = 0;
  std::atomic<bool> ready{false};  // the fields below are written before it, and then only read
  uint64_t start = 0;
  Ratio nanoseconds = {}, milliseconds = {};
};
static PerOpener<TickState> ticks;

void VYR_EnsureTicksInitialized() {
  if (ticks->ready.load(std::memory_order_acquire)) return;
  VYR_LockSpinlock(&ticks->lock);
  if (!ticks->ready.load(std::memory_order_relaxed)) {
    uint64_t frequency = VYR_GetPerformanceFrequency();
    ticks->nanoseconds = Ratio::Of(1'000'000'000, frequency);
    ticks->milliseconds = Ratio::Of(1'000, frequency);
    ticks->start = VYR_GetPerformanceCounter();
    ticks->ready.store(true, std::memory_order_release);
  }
  VYR_UnlockSpinlock(&ticks->lock);
}

void VYR_QuitTicks() { ticks->ready.store(false, std::memory_order_release); }

uint64_t VYR_GetTicksNS() {
  VYR_EnsureTicksInitialized();
  return ticks->nanoseconds.Convert(VYR_GetPerformanceCounter() - ticks->start);
}

uint64_t VYR_GetTicks() {
  VYR_EnsureTicksInitialized();
  return ticks->milliseconds.Convert(VYR_GetPerformanceCounter() - ticks->start);
}

uint64_t VYR_GetPerformanceCounter() {
  uint64_t count = 0;
  ReadCPUClock(&count);
  return count;
}

uint64_t VYR_GetPerformanceFrequency() {
  uint64_t count;
  return ReadCPUClock(&count);
}
