// What a JPEG picture is read through: its bytes, the markers between them, and the bits of the Huffman codes. Behind
// the end everything reads as 0. Copies are small: a loop works on its own and keeps it in registers. Any thread.
#pragma once
#include <algorithm>

#include "base/bytes.h"

constexpr int kNoMarker = 0xFF;

class HuffmanTable {
 public:
  static constexpr int kFastBits = 11;

  HuffmanTable() { limit_[17] = ~0u; }  // ends the search
  // counts: how many codes of each length from 1 to 16; symbols: what they stand for, in the order of the codes.
  bool Build(const uint8_t *counts, const uint8_t *symbols);
  bool Built() const { return built_; }

  // The next 16 bits to length << 8 | symbol; 0 when they are no code.
  int Find(uint32_t bits) const {
    if (int entry = fast_[bits >> (16 - kFastBits)]) return entry;
    int length = kFastBits + 1;
    while (bits >= limit_[length]) ++length;
    if (length > 16) return 0;
    int index = int(bits >> (16 - length)) + offset_[length];
    return index >= 0 && index < 256 ? length << 8 | symbols_[index] : 0;
  }
  // A short code and the number behind it in one step: value << 8 | zeros before it << 4 | bits of both. Value 0 ends
  // the block; all 0: not so short.
  int FindValue(uint32_t bits) const { return values_[bits >> (16 - kFastBits)]; }

 private:
  uint16_t fast_[1 << kFastBits] = {};
  int16_t values_[1 << kFastBits] = {};
  uint8_t symbols_[256];
  uint32_t limit_[18] = {};
  int offset_[17] = {};
  bool built_ = false;
};

// A number of so many bits: those that begin with 0 are negative.
constexpr int ExtendSign(int bits, int count) {
  return count && bits < 1 << (count - 1) ? bits - (1 << count) + 1 : bits;
}

class JPEGInput {
 public:
  JPEGInput(const void *data, size_t size) : next_(static_cast<const uint8_t *>(data)), end_(next_ + size) {}

  int Get8() { return next_ < end_ ? *next_++ : 0; }
  int Get16() {
    int high = Get8();
    return high << 8 | Get8();
  }
  bool AtEnd() const { return next_ == end_; }
  const uint8_t *Skip(size_t count) {  // where it stood before
    const uint8_t *here = next_;
    next_ += std::min(count, size_t(end_ - next_));
    return here;
  }

  // The one that ended the bits, or the one that stands here; kNoMarker when there is none.
  int NextMarker();
  // After a scan: looks for the marker behind it. Restarts without a scan mean nothing.
  void SkipToMarker();
  // At the end of an interval: whether a restart follows, which it takes.
  bool TakeRestart();

  void ResetBits() { bits_ = 0, count_ = 0; }
  // Bits come from the most significant end. Behind a marker there are only zeros.
  void Need(int count) {
    if (count_ < count) Fill();
  }
  uint32_t Peek16() const { return uint32_t(bits_ >> 48); }
  void Drop(int count) {
    bits_ <<= count;
    count_ -= count;
  }
  int Take(int count) {  // needs as many
    if (!count) return 0;
    int taken = int(bits_ >> (64 - count));
    Drop(count);
    return taken;
  }
  // -1: no symbol has these bits. Leaves at least 16 bits for what follows.
  int TakeSymbol(const HuffmanTable &table) {
    Need(32);
    int entry = table.Find(Peek16());
    if (!entry) return -1;
    Drop(entry >> 8);
    return entry & 255;
  }

 private:
  void Fill() {  // to at least 56 bits
    uint64_t eight = marker_ == kNoMarker && end_ - next_ >= 8 ? ReadU64BE(next_) : ~uint64_t(0);
    constexpr uint64_t kOnes = 0x0101010101010101;
    if ((~eight - kOnes) & eight & kOnes << 7) {  // a byte of 0xFF among them, which says more
      *this = FillByBytes(*this);
      return;
    }
    bits_ |= eight >> count_;  // what is more than whole bytes comes again
    next_ += (63 - count_) >> 3;
    count_ |= 56;
  }
  static JPEGInput FillByBytes(JPEGInput in);
  int SkipFill();

  const uint8_t *next_, *end_;
  uint64_t bits_ = 0;
  int count_ = 0, marker_ = kNoMarker;
};
