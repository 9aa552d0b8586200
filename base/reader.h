// Numbers and bytes of a file, read from a stream in blocks. Behind the end everything reads as 0, and Failed() tells.
// One thread at a time.
#pragma once
#include <algorithm>

#include "bytes.h"
#include "stream.h"

class BlockReader {
 public:
  explicit BlockReader(VYR_IOStream *stream) : stream_(stream), next_(block_), end_(block_) {}
  BlockReader(const BlockReader &) = delete;

  uint8_t Get8() {
    if (!AtEnd()) return *next_++;
    failed_ = true;
    return 0;
  }
  uint16_t Get16BE() {
    int high = Get8();
    return uint16_t(high << 8 | Get8());
  }
  uint32_t Get32BE() {
    uint32_t high = Get16BE();
    return high << 16 | Get16BE();
  }
  uint16_t Get16LE() { return SwapBytes(Get16BE()); }
  uint32_t Get32LE() { return SwapBytes(Get32BE()); }

  bool AtEnd() { return next_ == end_ && !Refill(); }
  // Whether anything was asked for that isn't there.
  bool Failed() const { return failed_; }

  // How many bytes there were.
  size_t Read(void *to, size_t size) {
    size_t here = std::min(size, size_t(end_ - next_));
    if (here) memcpy(to, next_, here);
    next_ += here;
    if (here < size) here += ReadUpTo(stream_, static_cast<uint8_t *>(to) + here, size - here);
    if (here < size) failed_ = true, AskWhy();
    return here;
  }

  // Where the next byte lies in the stream; -1 when it can't tell.
  int64_t Place() const {
    int64_t place = VYR_TellIO(stream_);
    return place < 0 ? -1 : place - (end_ - next_);
  }
  bool MoveTo(int64_t place) {
    next_ = end_ = block_;
    if (place >= 0 && VYR_SeekIO(stream_, place, VYR_IO_SEEK_START) == place) return true;
    failed_ = broken_ = true;
    return false;
  }
  void Skip(size_t count) {
    size_t here = std::min(count, size_t(end_ - next_));
    next_ += here;
    if (here < count && VYR_SeekIO(stream_, int64_t(count - here), VYR_IO_SEEK_CURRENT) < 0) failed_ = broken_ = true;
  }
  // Puts the stream right behind the last byte that was taken. False when the stream has failed, even if it went on
  // afterwards: a file that is cut off just ends.
  bool GiveBack() {
    if (next_ < end_ && VYR_SeekIO(stream_, next_ - end_, VYR_IO_SEEK_CURRENT) < 0) failed_ = broken_ = true;
    next_ = end_;
    return !broken_;
  }

 private:
  bool Refill() {
    next_ = block_;
    end_ = block_ + VYR_ReadIO(stream_, block_, sizeof block_);
    if (next_ == end_) AskWhy();
    return next_ < end_;
  }
  void AskWhy() {
    const VYR_IOStatus status = VYR_GetIOStatus(stream_);
    broken_ |= status != VYR_IO_STATUS_READY && status != VYR_IO_STATUS_EOF;
  }

  VYR_IOStream *stream_;
  const uint8_t *next_, *end_;
  bool failed_ = false, broken_ = false;
  uint8_t block_[4096];
};
