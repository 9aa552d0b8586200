// Where the sounds of ahi.device go and come from: files and the machine's sound system. Samples are little-endian, in
// the order of channels of WAV files.
#pragma once
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <thread>
#include <vector>

inline namespace morphos {

constexpr uint64_t kSecond = 1000000000;

struct SoundFormat {
  int bits, channels;
  uint32_t frequency;
  bool operator==(const SoundFormat &) const = default;
  size_t FrameSize() const { return bits / 8 * channels; }
};

// A WAV file that grows. One thread at a time.
class WavWriter {
 public:
  WavWriter(const char *path, const SoundFormat &format);
  ~WavWriter();
  void Write(const uint8_t *frames, size_t count);
  void WriteSilence(uint64_t frames);
  void WriteSizes();  // makes the file complete for now
  const SoundFormat format;

 private:
  FILE *file_;
  uint64_t bytes_ = 0;
};

struct WavSound {
  SoundFormat format = {};
  std::vector<uint8_t> samples;

  bool Read(const char *path);  // 16 and 32 bits
  // Copies frames in another format, silence beyond the end.
  void Copy(uint64_t position, size_t count, const SoundFormat &to, void *frames) const;
};

// The machine's sound system, with one sound to play or one recording. It may go, come back, or never answer: so a
// thread talks to it that can be left behind. One thread at a time.
class HostSound {
 public:
  static std::unique_ptr<HostSound> Open(const SoundFormat &format, bool recording);  // null without its library
  ~HostSound();                                                                       // lets the sound end
  // Both wait as long as the sound takes. False while there is no sound system.
  bool Play(const uint8_t *frames, size_t count);
  bool Record(uint8_t *frames, size_t count);  // in the machine's byte order
  const SoundFormat format;

 private:
  struct Talk;
  HostSound(const SoundFormat &format, bool recording);
  bool IsBusy() const;  // still with what it was given long ago
  bool Do(size_t count);
  std::shared_ptr<Talk> talk_;
  std::thread thread_;
};
}  // namespace morphos
