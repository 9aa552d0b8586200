#include "source.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "base/errors.h"
#include "base/semaphore.h"
#include "base/stream.h"

// FreeType reads a few bytes at a time, again and again from the same places. So the source keeps what it has read, in
// blocks, each of which has one place in the table.
constexpr int64_t kBlockSize = 4096;
constexpr int kBlocks = 16;
struct Block {
  int64_t number = -1;
  int64_t size;
  uint8_t bytes[kBlockSize];
};

struct FontSource {
  VYR_IOStream *stream;
  int64_t offset;
  bool close;
  int users = 1;  // guarded by the lock, as the stream and the blocks
  Semaphore lock;
  Block blocks[kBlocks] = {};
};

FontSource *CreateSource(VYR_IOStream *stream, int64_t offset, bool close) {
  void *memory = nullptr;
  if (VYR_TellIO(stream) < 0) {
    VYR_SetError("Can't seek in stream");
  } else {
    memory = VYR_AllocateMemory(sizeof(FontSource));
  }
  if (memory) return new (memory) FontSource{stream, offset, close};
  ErrorKeeper error;
  if (close) VYR_CloseIO(stream);
  return nullptr;
}

FontSource *ShareSource(FontSource *source) {
  ObtainSemaphore(&source->lock);
  ++source->users;
  ReleaseSemaphore(&source->lock);
  return source;
}

void ReleaseSource(FontSource *source) {
  if (!source) return;
  ObtainSemaphore(&source->lock);
  bool last = --source->users == 0;
  ReleaseSemaphore(&source->lock);
  if (!last) return;
  if (source->close) VYR_CloseIO(source->stream);
  VYR_FreeMemory(source);
}

static int64_t ReadAt(FontSource *source, int64_t place, void *to, int64_t size) {
  if (VYR_SeekIO(source->stream, source->offset + place, VYR_IO_SEEK_START) < 0) return 0;
  return int64_t(ReadUpTo(source->stream, to, size_t(size)));
}

static const Block &BlockAt(FontSource *source, int64_t number) {
  Block &block = source->blocks[number % kBlocks];
  if (block.number != number) {
    block.size = ReadAt(source, number * kBlockSize, block.bytes, kBlockSize);
    block.number = block.size ? number : -1;
  }
  return block;
}

static int64_t Read(FontSource *source, int64_t place, uint8_t *to, int64_t count) {
  if (count >= kBlockSize) return ReadAt(source, place, to, count);
  int64_t done = 0;
  while (done < count) {
    const Block &block = BlockAt(source, (place + done) / kBlockSize);
    int64_t start = (place + done) % kBlockSize, size = std::min(count - done, block.size - start);
    if (size <= 0) break;
    memcpy(to + done, block.bytes + start, size_t(size));
    done += size;
  }
  return done;
}

// A count of 0 asks whether the place can be reached: 0 if so. It can: FreeType knows the size.
static unsigned long TTF_FTStreamRead(FT_Stream stream, unsigned long offset, unsigned char *buffer,
                                      unsigned long count) {
  auto *source = static_cast<FontSource *>(stream->descriptor.pointer);
  ObtainSemaphore(&source->lock);
  int64_t done = Read(source, int64_t(offset), buffer, int64_t(count));
  ReleaseSemaphore(&source->lock);
  return static_cast<unsigned long>(done);
}

void DescribeSource(FontSource *source, FT_StreamRec *stream) {
  int64_t size = VYR_GetIOSize(source->stream) - source->offset;
  *stream = {};
  stream->size = static_cast<unsigned long>(std::clamp<int64_t>(size, 0, INT32_MAX));
  stream->descriptor.pointer = source;
  stream->read = TTF_FTStreamRead;
}
