// Random numbers. The shared sequence has no lock: threads that need their own keep a state.
#include <vyr3/random.h>
#include <vyr3/timer.h>

#include "frame/opener.h"

// Makes random numbers by stepping a 64-bit state with a multiplication and an addition. The
// functions without a state argument use a shared one, which is seeded from the performance
// counter at first use or when the seed is 0.
struct RandomState {
  uint64_t state = 0;
  bool seeded = false;
};
static PerOpener<RandomState> shared;

static uint64_t *SeededState() {
  if (!shared->seeded) VYR_SeedRandom(0);
  return &shared->state;
}

void VYR_SeedRandom(uint64_t seed) {
  shared->state = seed ? seed : VYR_GetPerformanceCounter();
  shared->seeded = true;
}

uint32_t VYR_RandomBits() { return VYR_RandomBitsWithState(SeededState()); }
int32_t VYR_RandomInRange(int32_t limit) { return VYR_RandomInRangeWithState(SeededState(), limit); }
float VYR_RandomFloat() { return VYR_RandomFloatWithState(SeededState()); }

uint32_t VYR_RandomBitsWithState(uint64_t *state) {
  if (!state) return 0;
  *state = *state * 0xFF1CD035 + 5;
  // The low bits of such a sequence repeat after few steps, so only the high half is given out.
  return uint32_t(*state >> 32);
}
int32_t VYR_RandomInRangeWithState(uint64_t *state, int32_t limit) {
  // Scales instead of taking a remainder: the bits 0x80000000 and a limit of 10 give 5. The limit
  // itself is never reached.
  return limit < 0 ? 0 : int32_t(uint64_t(VYR_RandomBitsWithState(state)) * uint32_t(limit) >> 32);
}
// A float holds 24 bits exactly, so the result cannot round up to 1.
float VYR_RandomFloatWithState(uint64_t *state) { return float(VYR_RandomBitsWithState(state) >> 8) * 0x1p-24f; }
