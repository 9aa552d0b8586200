// How much work a drawing makes: a few bytes can ask for hours of it.
#pragma once
#include <cstdint>

// One for each drawing. Its parts count in about nanoseconds, and stop when it is too much.
class IMG_SVGWork {
 public:
  // Large pictures may take longer.
  void AllowPixels(uint64_t count) { most_ += count * 60; }
  // False when it is too much.
  bool Add(uint64_t amount) {
    done_ += amount;
    return !TooMuch();
  }
  bool TooMuch() const { return done_ > most_; }

 private:
  uint64_t done_ = 0, most_ = 3000000000;
};
