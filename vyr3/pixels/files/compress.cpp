// The compressor behind PNG files.
#include "compress.h"

// Feeds bytes through zlib's deflate and appends what comes out to the list; a failure stays set,
// so later calls compress nothing and Finish, which comes after the last Add, reports it.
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
    // Room left in part means that deflate has used up the input; a full part may have more behind
    // it, so another round follows.
    if (flush == Z_NO_FLUSH && stream_.avail_out) return;
  }
  // Z_BUF_ERROR only means that no progress was possible, as when Add gets no bytes.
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
