// Bytes of a picture file, read from a stream in blocks. Behind their end everything reads as 0. One thread at a time.
#pragma once
#include <vyr3/iostream.h>

#include <cstring>

#include "base/bytes.h"

class VYR_ImageReader {
 public:
  explicit VYR_ImageReader(VYR_IOStream *stream) : stream_(stream), next_(block_), end_(block_) {}

  uint8_t Get8() { return AtEnd() ? 0 : *next_++; }
  uint16_t Get16BE() {
    int high = Get8();
    return uint16_t(high << 8 | Get8());
  }
  uint32_t Get32BE() {
    uint32_t high = Get16BE();
    return high << 16 | Get16BE();
  }
  bool AtEnd() { return next_ == end_ && !Refill(); }

  // How many bytes there were.
  size_t Read(void *to, size_t size);
  void Skip(size_t count);
  // Puts the stream right behind the last byte that was taken.
  void GiveBack();

 private:
  bool Refill();

  VYR_IOStream *stream_;
  const uint8_t *next_, *end_;
  uint8_t block_[4096];
};
