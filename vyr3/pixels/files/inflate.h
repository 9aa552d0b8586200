// Decompresses deflate data. Any thread.
#pragma once
#include <cstddef>
#include <cstdint>

// Bytes behind both buffers that Inflate may touch: it reads and writes in wide steps.
constexpr size_t kInflateSlack = 320;

// Fills output with size bytes from the raw deflate data, and ignores what the data holds beyond them. False when the
// data is damaged or ends early. Behind the input kInflateSlack bytes must be readable, behind the output writable.
bool Inflate(const uint8_t *input, size_t input_size, uint8_t *output, size_t size);
