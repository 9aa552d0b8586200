// Huffman tables, and the rarer steps of reading a JPEG picture.
#include "jpeg_input.h"

// Builds the lookup tables of a Huffman code, and does for JPEGInput what its quick Fill can't:
// filling byte by byte near a 0xFF or the end, and finding markers. A marker met among the bits is
// kept in marker_, and zeros are fed from then on, until NextMarker or TakeRestart takes it.
bool HuffmanTable::Build(const uint8_t *counts, const uint8_t *symbols) {
  memset(fast_, 0, sizeof fast_);
  memset(values_, 0, sizeof values_);
  uint32_t code = 0;
  int index = 0;
  for (int length = 1; length <= 16; ++length, code <<= 1) {
    offset_[length] = index - int(code);
    for (int i = 0; i < counts[length - 1]; ++i, ++code, ++index) {
      if (code >> length || index >= 256) return false;
      symbols_[index] = symbols[index];
      if (length > kFastBits) continue;
      std::fill_n(fast_ + (code << (kFastBits - length)), 1 << (kFastBits - length),
                  uint16_t(length << 8 | symbols[index]));
    }
    limit_[length] = code << (16 - length);
  }
  for (int i = 0; i < 1 << kFastBits; ++i) {
    int length = fast_[i] >> 8, run = fast_[i] >> 4 & 15, size = fast_[i] & 15;
    if (!length || length + size > kFastBits || (run == 15 && !size)) continue;
    int value = ExtendSign(i >> (kFastBits - length - size) & ((1 << size) - 1), size);
    if (value == int8_t(value)) values_[i] = int16_t(value * 256 + (size ? run * 16 : 0) + length + size);
  }
  return built_ = true;
}

// The byte behind 0xFF and those that only fill.
int JPEGInput::SkipFill() {
  int marker;
  do marker = Get8();
  while (marker == 0xFF && !AtEnd());
  return marker;
}

JPEGInput JPEGInput::FillByBytes(JPEGInput in) {
  while (in.count_ <= 56) {
    uint64_t byte = in.marker_ == kNoMarker ? in.Get8() : 0;
    if (byte == 0xFF) {
      int next = in.SkipFill();
      // A zero behind 0xFF makes it an ordinary byte of data; anything else is a marker and adds
      // no bits of its own.
      if (next) in.marker_ = next, byte = 0;
    }
    in.bits_ |= byte << (56 - in.count_);
    in.count_ += 8;
  }
  return in;
}

int JPEGInput::NextMarker() {
  int marker = marker_;
  marker_ = kNoMarker;
  if (marker != kNoMarker) return marker;
  return Get8() == 0xFF ? SkipFill() : kNoMarker;
}

void JPEGInput::SkipToMarker() {
  while (marker_ == kNoMarker && !AtEnd()) {
    if (Get8() != 0xFF) continue;
    if (int marker = SkipFill()) marker_ = marker;
  }
  if (marker_ >= 0xD0 && marker_ <= 0xD7) marker_ = kNoMarker;
}

bool JPEGInput::TakeRestart() {
  // Up to 56 bits may still be waiting, so asking for 57 reads on until a marker right behind them
  // has been seen.
  Need(57);
  if (marker_ < 0xD0 || marker_ > 0xD7) return false;
  marker_ = kNoMarker;
  // Drops the padding and the zeros that were fed, so that the next interval starts at a fresh
  // byte.
  ResetBits();
  return true;
}
