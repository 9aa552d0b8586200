// Checksums and hashes beside zlib.
// peer: zlib
#include <vyr3/vyr3.h>
#include <zlib.h>

#include <string>
#include <vector>

#include "bench.h"

// Fills one buffer with a fixed pattern and times both CRC-32 functions over its first 16 bytes,
// then longer starts of it up to the whole 1 MiB.
int main() {
  std::vector<unsigned char> data(1 << 20);
  for (size_t i = 0; i < data.size(); ++i) data[i] = static_cast<unsigned char>(i * i >> 3);
  for (size_t size : {16, 256, 65536, 1 << 20}) {
    std::string name = "CRC-32 of " + std::to_string(size) + " bytes";
    Compare(
        name.c_str(), [&] { Use(VYR_ComputeCRC32(0, data.data(), size)); }, "zlib",
        [&] { Use(crc32(0, data.data(), static_cast<uInt>(size))); });
  }
}
