// The times of a MIDI file. Any thread.
#pragma once
#include <cstddef>
#include <cstdint>

// In seconds; 0 when that can't be told.
double MeasureMidi(const uint8_t *file, size_t size);

struct MidiTick {
  int number;
  double seconds;  // where it begins
};
// The last one that has begun by then; the first when that can't be told.
MidiTick FindMidiTick(const uint8_t *file, size_t size, double seconds);
