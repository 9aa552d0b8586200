// A WAVE file on its way into memory. One thread.
#pragma once
#include <vyr3/audio.h>
#include <vyr3/memory.h>

#include "base/owner.h"

// What happens to a file that ends too soon.
enum WaveTruncation { kDropBlock, kDropFrame, kStrict, kVeryStrict };
// Whether the file's own count of frames limits what is read.
enum WaveFactPolicy { kIgnoreFact, kIgnoreZeroFact, kTruncateToFact, kStrictFact };
enum WaveFactStatus { kNoFact, kInvalidFact, kFact, kFactInUse };

struct WaveChunk {
  uint32_t id, length;
  int64_t position;  // of its data
};

struct WaveEncoding;

struct WaveFile {
  VYR_IOStream *stream;
  int64_t stream_size;  // below 1: unknown
  WaveTruncation truncation;
  WaveFactPolicy fact_policy;

  bool interrupted;  // while it was recorded: the sizes are still 0
  int64_t riff_end;
  bool riff_size_used;
  WaveChunk chunk;  // being worked on
  WaveChunk format_chunk, data_chunk;

  uint8_t format[1046];
  size_t format_size;  // what was read of the chunk
  uint16_t tag, channels, block_align, bits, extension_size;
  int samples_per_block;
  uint32_t rate;
  const WaveEncoding *encoding;
  WaveFactStatus fact_status;
  uint32_t fact_frames;
  int64_t frames;

  OwnedMemory<uint8_t> data{};  // first as read, then decoded
  uint32_t size;

  bool Strict() const { return truncation >= kStrict; }
};

// What depends on the encoding; each is false with an error.
struct WaveEncoding {
  uint32_t tag;
  bool (*check)(WaveFile *file);                 // the format
  bool (*count)(WaveFile *file, uint32_t size);  // the frames in so many bytes
  bool (*decode)(WaveFile *file);                // file->data; there are frames
  VYR_AudioFormat (*output_format)(const WaveFile &file);
};
const WaveEncoding *FindWaveEncoding(uint32_t tag);  // or null
