// The clock of the machine, in nanoseconds. Any thread.
#pragma once
#include <cstdint>

inline namespace morphos {
uint64_t Now();

// Lets time pass at once, for devices that simulate it. Requests that are due come back; who sleeps in a quick request
// or waits for a signal notices nothing.
void SkipTime(uint64_t nanoseconds);
}  // namespace morphos
