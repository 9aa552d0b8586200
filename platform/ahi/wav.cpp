// WAV files, as sound cards of paper: what is played goes into one, what is recorded comes out of another.
#include <algorithm>
#include <cstring>

#include "platform/ahi/ahi_p.h"

// Writes and reads RIFF files with two helpers that store and load little-endian numbers. The
// writer sends a header with open lengths, then frames, and counts their bytes; WriteSizes later
// puts the true lengths in place where the output can seek. The reader loads a file whole and
// walks its chunks up to the samples, which Copy resamples and converts for a caller's position
// and format.
inline namespace morphos {

// Least significant byte first, whatever the host's order: 44100 in 4 bytes is 44 AC 00 00.
static void Put(uint8_t *to, uint32_t value, int bytes) {
  for (int i = 0; i < bytes; ++i) to[i] = uint8_t(value >> i * 8);
}
static uint32_t Get(const uint8_t *from, int bytes) {
  uint32_t value = 0;
  for (int i = 0; i < bytes; ++i) value |= uint32_t(from[i]) << i * 8;
  return value;
}

constexpr int kHeaderSize = 44;

WavWriter::WavWriter(const char *path, const SoundFormat &format) : format(format), file_(fopen(path, "wb")) {
  if (!file_) perror(path);
  uint8_t header[kHeaderSize] = {};
  memcpy(header, "RIFF\377\377\377\377WAVEfmt ", 16);  // a length that says "to the end"
  Put(header + 16, 16, 4);
  Put(header + 20, 1, 2);
  Put(header + 22, format.channels, 2);
  Put(header + 24, format.frequency, 4);
  Put(header + 28, format.frequency * uint32_t(format.FrameSize()), 4);
  Put(header + 32, uint32_t(format.FrameSize()), 2);
  Put(header + 34, format.bits, 2);
  memcpy(header + 36, "data\377\377\377\377", 8);
  if (file_) fwrite(header, 1, sizeof header, file_);
}

WavWriter::~WavWriter() {
  WriteSizes();
  if (file_) fclose(file_);
}

void WavWriter::Write(const uint8_t *frames, size_t count) {
  if (file_) fwrite(frames, format.FrameSize(), count, file_);
  bytes_ += count * format.FrameSize();
}

void WavWriter::WriteSilence(uint64_t frames) {
  // Samples of 8 bits are unsigned in WAV files, so their middle is 0x80; wider ones are signed
  // and rest at 0.
  std::vector<uint8_t> silence(4096 * format.FrameSize(), format.bits == 8 ? 0x80 : 0);
  for (; frames; frames -= std::min<uint64_t>(frames, 4096)) Write(silence.data(), std::min<uint64_t>(frames, 4096));
}

void WavWriter::WriteSizes() {
  if (!file_) return;
  fflush(file_);
  // Leaves room for the header, so that the RIFF length still fits into 32 bits: 1000 bytes of
  // samples give 1000 at 40 and 1036 at 4.
  constexpr uint64_t kMost = 0xFFFFFFFF - kHeaderSize;
  uint8_t size[4];
  auto write_at = [&](long place, uint32_t value) {
    Put(size, value, 4);
    return !fseek(file_, place, SEEK_SET) && fwrite(size, 4, 1, file_);  // not in a pipe
  };
  uint32_t bytes = uint32_t(std::min(bytes_, kMost));
  // In a pipe the first seek fails and the open lengths stay. Otherwise the place goes back to the
  // end, where the next Write has to append.
  if (write_at(40, bytes) && write_at(4, bytes + kHeaderSize - 8)) fseek(file_, 0, SEEK_END);
  fflush(file_);
}

bool WavSound::Read(const char *path) {
  std::vector<uint8_t> bytes;
  FILE *file = fopen(path, "rb");
  if (!file) return false;
  for (size_t got = 1, size = 0; got; bytes.resize(size += got)) {
    bytes.resize(size + 65536);
    got = fread(&bytes[size], 1, 65536, file);
  }
  fclose(file);
  if (bytes.size() < 12 || memcmp(&bytes[0], "RIFF", 4) || memcmp(&bytes[8], "WAVE", 4)) return false;
  for (size_t at = 12; bytes.size() - at >= 8;) {
    const uint8_t *chunk = &bytes[at + 8];
    // Clipping to what is left also makes an open length of 0xFFFFFFFF mean the rest of the file.
    size_t left = bytes.size() - at - 8, size = std::min<size_t>(Get(&bytes[at + 4], 4), left);
    if (!memcmp(&bytes[at], "fmt ", 4) && size >= 16) {
      format = {int(Get(chunk + 14, 2)), int(Get(chunk + 2, 2)), Get(chunk + 4, 4)};
    } else if (!memcmp(&bytes[at], "data", 4)) {
      samples.assign(chunk, chunk + size);
      // The samples end the walk, so a format counts only if its chunk came before them.
      return (format.bits == 16 || format.bits == 32) && format.channels && format.frequency;
    }
    // Chunks are padded to even sizes: one of 5 bytes takes 8 + 6. The step can't pass the end,
    // which keeps the loop's subtraction from wrapping.
    at += 8 + std::min(size + (size & 1), left);
  }
  return false;
}

// One channel gets the mean of all; of several, each gets its own or the last.
void WavSound::Copy(uint64_t position, size_t count, const SoundFormat &to, void *frames) const {
  size_t frame_size = format.FrameSize(), sample_size = format.bits / 8;
  uint64_t total = frame_size ? samples.size() / frame_size : 0;
  auto *out = static_cast<uint8_t *>(frames);
  auto put = [&](auto value) {
    memcpy(out, &value, sizeof value);
    out += sizeof value;
  };
  for (size_t i = 0; i < count; ++i) {
    uint64_t at = total ? (position + i) * format.frequency / to.frequency : 0;
    auto sample = [&](int channel) {
      const uint8_t *from = &samples[at * frame_size + std::min(channel, format.channels - 1) * sample_size];
      // Moves the sample to the top of 32 bits, so 0x1234 becomes 0x12340000 and narrower outputs
      // just take the upper bits.
      return int32_t(Get(from, int(sample_size)) << (32 - format.bits));
    };
    for (int channel = 0; channel < to.channels; ++channel) {
      // 64 bits hold the sum of the channels; past the end it stays 0, which is silence.
      int64_t value = 0;
      if (at < total && to.channels > 1) value = sample(channel);
      if (at < total && to.channels == 1) {
        for (int c = 0; c < format.channels; ++c) value += sample(c);
        value /= format.channels;
      }
      if (to.bits == 32)
        put(int32_t(value));
      else if (to.bits == 16)
        put(int16_t(value >> 16));
      else
        put(int8_t(value >> 24));
    }
  }
}
}  // namespace morphos
