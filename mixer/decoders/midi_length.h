// How long a MIDI file plays. Any thread.
#pragma once
#include <cstddef>
#include <cstdint>

// In seconds; 0 when that can't be told.
double MeasureMidi(const uint8_t *file, size_t size);
