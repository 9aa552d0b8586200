// Compresses bytes into a zlib stream at the end of a list. Without zlib, into stored blocks, which are valid
// everywhere.
#pragma once
#include <cstddef>
#include <cstdint>

#include "base/list.h"

#ifdef VYR_HAS_ZLIB  // the build says so
#include <zlib.h>
#endif

class Compressor {
 public:
  explicit Compressor(List<uint8_t> *output);
  ~Compressor();
  Compressor(const Compressor &) = delete;

  void Add(const void *data, size_t size);
  // False when something went wrong on the way.
  bool Finish();

 private:
  List<uint8_t> *output_;
  bool failed_ = false;
#ifdef VYR_HAS_ZLIB
  void Run(int flush);
  z_stream stream_ = {};
#else
  void Store(bool last);
  void AddToSum(const uint8_t *data, size_t size);
  uint8_t block_[65535];
  size_t filled_ = 0;
  uint32_t sum_ = 1;
#endif
};
