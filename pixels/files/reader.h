// Bytes of a picture file, from a stream or from memory. Behind their end everything reads as 0. One thread at a time.
#pragma once
#include <vyr3/iostream.h>

#include <cstring>

#include "base/bytes.h"

class VYR_ImageReader {
 public:
  explicit VYR_ImageReader(VYR_IOStream *stream) : stream_(stream), next_(block_), end_(block_) {}
  VYR_ImageReader(const void *data, size_t size)
      : next_(static_cast<const uint8_t *>(data)), end_(next_ + size) {}

  uint8_t Get8() { return next_ < end_ || Refill() ? *next_++ : 0; }
  uint16_t Get16BE() {
    int high = Get8();
    return uint16_t(high << 8 | Get8());
  }
  uint32_t Get32BE() {
    uint32_t high = Get16BE();
    return high << 16 | Get16BE();
  }
  bool AtEnd() { return next_ == end_ && !Refill(); }

  // The next count bytes, if they are at hand.
  const uint8_t *Ahead(size_t count) const { return size_t(end_ - next_) >= count ? next_ : nullptr; }

  // How many bytes there were.
  size_t Read(void *to, size_t size);
  void Skip(size_t count);
  // Puts the stream right behind the last byte that was taken.
  void GiveBack();

 private:
  bool Refill();

  VYR_IOStream *stream_ = nullptr;
  const uint8_t *next_, *end_;
  uint8_t block_[4096];
};
