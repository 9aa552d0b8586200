// Compresses bytes into a zlib stream at the end of a list.
#pragma once
#include <zlib.h>

#include <cstddef>
#include <cstdint>

#include "base/list.h"

class Compressor {
 public:
  explicit Compressor(List<uint8_t> *output);
  ~Compressor();
  Compressor(const Compressor &) = delete;

  void Add(const void *data, size_t size);
  // False when something went wrong on the way.
  bool Finish();

 private:
  void Run(int flush);

  List<uint8_t> *output_;
  bool failed_ = false;
  z_stream stream_ = {};
};
