// The compressor behind PNG files.
#include "compress.h"

#include <algorithm>

#include "base/bytes.h"

#ifdef VYR_HAS_ZLIB

static void *Allocate(void *, unsigned count, unsigned size) { return VYR_AllocateZeroedMemory(count, size); }
static void Free(void *, void *memory) { VYR_FreeMemory(memory); }

Compressor::Compressor(List<uint8_t> *output) : output_(output) {
  stream_.zalloc = Allocate;
  stream_.zfree = Free;
  failed_ = deflateInit(&stream_, Z_DEFAULT_COMPRESSION) != Z_OK;
}

Compressor::~Compressor() { deflateEnd(&stream_); }

void Compressor::Run(int flush) {
  int result = Z_OK;
  while (!failed_ && result == Z_OK) {
    uint8_t part[16384];
    stream_.next_out = part;
    stream_.avail_out = sizeof part;
    result = deflate(&stream_, flush);
    output_->Append(part, sizeof part - stream_.avail_out);
    if (flush == Z_NO_FLUSH && stream_.avail_out) return;
  }
  failed_ = failed_ || (result != Z_STREAM_END && result != Z_BUF_ERROR);
}

void Compressor::Add(const void *data, size_t size) {
  stream_.next_in = static_cast<Bytef *>(const_cast<void *>(data));
  stream_.avail_in = unsigned(size);
  Run(Z_NO_FLUSH);
}

bool Compressor::Finish() {
  Run(Z_FINISH);
  return !failed_;
}

#else

Compressor::Compressor(List<uint8_t> *output) : output_(output) {
  output_->Push(0x78);
  output_->Push(0x01);
}
Compressor::~Compressor() = default;

void Compressor::Store(bool last) {
  uint8_t header[5] = {last};
  WriteU16LE(header + 1, uint16_t(filled_));
  WriteU16LE(header + 3, uint16_t(~filled_));
  output_->Append(header, 5);
  output_->Append(block_, filled_);
  filled_ = 0;
}

void Compressor::AddToSum(const uint8_t *data, size_t size) {
  constexpr size_t kMost = 5552;  // before the sums outgrow their 32 bits
  uint32_t low = sum_ & 0xFFFF, high = sum_ >> 16;
  while (size) {
    size_t part = std::min(size, kMost);
    for (size_t i = 0; i < part; ++i) high += low += data[i];
    low %= 65521;
    high %= 65521;
    data += part;
    size -= part;
  }
  sum_ = high << 16 | low;
}

void Compressor::Add(const void *data, size_t size) {
  auto *from = static_cast<const uint8_t *>(data);
  AddToSum(from, size);
  while (size) {
    if (filled_ == sizeof block_) Store(false);
    size_t part = std::min(size, sizeof block_ - filled_);
    memcpy(block_ + filled_, from, part);
    filled_ += part;
    from += part;
    size -= part;
  }
}

bool Compressor::Finish() {
  Store(true);
  uint8_t sum[4];
  WriteU32BE(sum, sum_);
  output_->Append(sum, 4);
  return !failed_;
}

#endif
