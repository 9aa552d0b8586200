// Sound files, most of them made byte by byte, and what comes out of them.
#pragma once
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>
#include <vyr3_mixer.h>

#include <algorithm>
#include <string>
#include <vector>

// Strings hold any bytes here. Each number names its size and order.
using Bytes = std::string;
inline Bytes BE(uint64_t value, int size) {
  Bytes bytes;
  while (size--) bytes += char(value >> 8 * size);
  return bytes;
}
inline Bytes LE(uint64_t value, int size) {
  Bytes bytes = BE(value, size);
  return {bytes.rbegin(), bytes.rend()};
}
inline Bytes Zeros(size_t size) { return Bytes(size, 0); }
// Cut, or filled up with spaces or zeros.
inline Bytes Field(Bytes text, size_t size, char filler = 0) { return text.resize(size, filler), text; }

// RIFF and its relatives: an odd chunk is filled up.
inline Bytes ChunkLE(const char *id, const Bytes &data) {
  return id + LE(data.size(), 4) + data + Zeros(data.size() & 1);
}
inline Bytes ChunkBE(const char *id, const Bytes &data) {
  return id + BE(data.size(), 4) + data + Zeros(data.size() & 1);
}

inline Bytes WavFormat(int tag, int channels, int bits, int block_align, const Bytes &extra = {}) {
  Bytes format = LE(tag, 2) + LE(channels, 2) + LE(8000, 4) + LE(0, 4) + LE(block_align, 2) + LE(bits, 2);
  return ChunkLE("fmt ", extra.empty() ? format : format + LE(extra.size(), 2) + extra);
}
inline Bytes Wav(const Bytes &chunks) { return ChunkLE("RIFF", "WAVE" + chunks); }

// Samples from the first one on, each as 16 bits.
inline Bytes Count16(int first, int count, bool big_endian = false) {
  Bytes bytes;
  for (int i = 0; i < count; ++i) bytes += big_endian ? BE(first + i, 2) : LE(first + i, 2);
  return bytes;
}

// Whether the library was built with all packages behind its decoders.
inline bool HasAllCodecs() {
  Bytes names;
  MIX_Init();
  for (int i = 0; i < MIX_GetNumAudioDecoders(); ++i) names += MIX_GetAudioDecoder(i) + Bytes(" ");
  MIX_Quit();
  const auto has = [&](const char *name) { return names.find(name) != Bytes::npos; };
  return has("FLAC") && has("VORBIS") && has("OPUS") && has("MPG123") && has("XMP");
}

// One of those in files/.
inline Bytes ReadFile(const Bytes &name) {
  size_t size = 0;
  void *data = VYR_LoadFile(("mixer/files/" + name).c_str(), &size);
  EXPECT_TRUE(data) << name << ": " << VYR_GetError();
  Bytes file(static_cast<char *>(data), size);
  VYR_FreeMemory(data);
  return file;
}

// ramp.flac, a file of 20000 frames, with other comments.
inline Bytes Ramp(const std::vector<Bytes> &comments) {
  const Bytes file = ReadFile("ramp.flac");
  const size_t info = 4 + 4 + 34;
  size_t frames = 4;
  for (bool last = false; !last;) {  // behind the blocks it has
    last = file[frames] & 0x80;
    frames += 4 + size_t(uint8_t(file[frames + 2]) << 8 | uint8_t(file[frames + 3]));
  }
  Bytes block = LE(2, 4) + "me" + LE(comments.size(), 4);
  for (const Bytes &comment : comments) block += LE(comment.size(), 4) + comment;
  return "fLaC" + BE(0, 1) + file.substr(5, info - 5) + "\x84" + BE(block.size(), 3) + block + file.substr(frames);
}

// 8-bit samples that go up and down.
inline Bytes Triangle(int size) {
  Bytes samples;
  for (int i = 0; i < size; ++i) samples += char(i % 32 < 16 ? i % 32 * 6 : -(i % 32) * 3);
  return samples;
}

// A tracker module: two patterns of 64 rows, 7.68 seconds each, of one tone that gets higher with each beat.
inline Bytes Module() {
  Bytes file = Field("Tune", 20) + Field("Tone", 22) + BE(16, 2) + BE(0, 1) + BE(64, 1) + BE(0, 2) + BE(16, 2);
  for (int i = 1; i < 31; ++i) file += Zeros(28) + BE(1, 2);
  file += BE(2, 1) + BE(127, 1) + BE(0, 1) + BE(1, 1) + Zeros(126) + "M.K.";
  for (int row = 0; row < 128; ++row)
    file += (row % 4 ? Zeros(4) : BE(uint32_t(856 - row * 4) << 16 | 0x1000, 4)) + Zeros(12);
  return file + Triangle(32);
}

// What a file gives to who decodes it alone.
struct Decoded {
  bool good = false;
  std::string error;
  VYR_AudioSpec spec = {};
  int64_t duration = -1;
  std::vector<int> samples;                    // as 16 bits
  std::vector<std::pair<Bytes, Bytes>> texts;  // all other properties, without VYR_mixer.metadata.

  Bytes operator[](const char *name) const {
    for (const auto &[key, value] : texts)
      if (key == name) return value;
    return "-";
  }
};

struct DecodeOptions {
  const char *path = nullptr;
  bool ignore_loops = false, skip_tags = false;
  int channels = 0;    // to come out; 0: those of the file
  int most = 1 << 20;  // samples
};

inline Decoded Decode(const Bytes &file, const DecodeOptions &options = {}) {
  Decoded result;
  const VYR_PropertiesID props = VYR_CreateProperties();
  VYR_SetStringProperty(props, MIX_PROP_AUDIO_LOAD_PATH_STRING, options.path);
  VYR_SetBooleanProperty(props, MIX_PROP_AUDIO_LOAD_IGNORE_LOOPS_BOOLEAN, options.ignore_loops);
  VYR_SetBooleanProperty(props, MIX_PROP_AUDIO_LOAD_SKIP_METADATA_TAGS_BOOLEAN, options.skip_tags);
  MIX_AudioDecoder *decoder =
      MIX_CreateAudioDecoderFromStream(VYR_IOFromConstMem(file.data(), file.size()), true, props);
  VYR_DestroyProperties(props);
  if (!decoder) return result.error = VYR_GetError(), result;

  result.good = MIX_GetAudioDecoderFormat(decoder, &result.spec);
  const VYR_AudioSpec wanted = {VYR_AUDIO_S16, options.channels ? options.channels : result.spec.channels,
                                result.spec.freq};
  int16_t buffer[500];
  for (int got; int(result.samples.size()) < options.most &&
                (got = MIX_DecodeAudio(decoder, buffer, int(sizeof buffer), &wanted)) > 0;)
    result.samples.insert(result.samples.end(), buffer, buffer + got / 2);

  const VYR_PropertiesID about = MIX_GetAudioDecoderProperties(decoder);
  result.duration = VYR_GetBooleanProperty(about, MIX_PROP_METADATA_DURATION_INFINITE_BOOLEAN, false)
                        ? MIX_DURATION_INFINITE
                        : VYR_GetNumberProperty(about, MIX_PROP_METADATA_DURATION_FRAMES_NUMBER, -1);
  auto collect = [](void *userdata, VYR_PropertiesID properties, const char *name) {
    const Bytes key = name, prefix = "VYR_mixer.metadata.";
    if (!key.starts_with(prefix)) return;
    const VYR_PropertyType type = VYR_GetPropertyType(properties, name);
    static_cast<Decoded *>(userdata)->texts.emplace_back(
        key.substr(prefix.size()), type == VYR_PROPERTY_STRING
                                       ? VYR_GetStringProperty(properties, name, "")
                                       : std::to_string(VYR_GetNumberProperty(properties, name, 0)));
  };
  VYR_EnumerateProperties(about, collect, &result);
  MIX_DestroyAudioDecoder(decoder);
  return result;
}

inline std::vector<int> CountSamples(int first, int count) {
  std::vector<int> samples;
  for (int i = 0; i < count; ++i) samples.push_back(first + i);
  return samples;
}

// Plays the file on a track from every frame on, and compares with decoding it in one go.
inline void ExpectSeeksToWork(const Bytes &file, int frames, const DecodeOptions &options = {}) {
  const Decoded all = Decode(file, options);
  ASSERT_TRUE(all.good) << all.error;
  const int channels = all.spec.channels;
  ASSERT_GE(int(all.samples.size()), frames * channels);
  const VYR_AudioSpec spec = {VYR_AUDIO_S16, channels, all.spec.freq};
  MIX_Mixer *mixer = MIX_CreateMixer(&spec);
  MIX_Track *track = MIX_CreateTrack(mixer);
  MIX_Audio *audio = MIX_LoadAudioNoCopy(mixer, file.data(), file.size(), false);
  ASSERT_TRUE(MIX_SetTrackAudio(track, audio)) << VYR_GetError();
  MIX_DestroyAudio(audio);
  for (int frame = frames - 1; frame >= 0; --frame) {
    const int count = std::min(frames - frame, 11);
    std::vector<int16_t> heard(size_t(count) * channels, -1);
    if (!MIX_TrackPlaying(track)) {
      ASSERT_TRUE(MIX_PlayTrack(track, 0));
    }
    ASSERT_TRUE(MIX_SetTrackPlaybackPosition(track, frame)) << frame << VYR_GetError();
    MIX_Generate(mixer, heard.data(), int(heard.size() * 2));
    for (size_t i = 0; i < heard.size(); ++i)
      ASSERT_NEAR(heard[i], all.samples[size_t(frame) * channels + i], 1) << "frame " << frame << " sample " << i;
  }
  MIX_DestroyMixer(mixer);
}
