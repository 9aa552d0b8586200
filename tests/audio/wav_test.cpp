// WAVE files: every encoding as an independent library wrote and read it, the hints, and damaged files.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "tests/sweep.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Builds WAVE files in memory chunk by chunk, loads them through the library and compares samples,
// lengths, error texts and stream positions with fixed expectations. Format and Chunk make the
// pieces, Wav joins them, and Loaded does one load and keeps what came of it. Hint changes a
// setting for one scope only, because hints outlive a single load and would leak into the next
// case. The files listed here are opened by a relative path, so the tests need the right working
// directory. They serve twice: to be decoded exactly, and as raw material for random damage.
const struct {
  const char *name;
  int channels, frames;
  uint32_t crc;  // of the samples, little-endian
} kFiles[] = {
    {"u8_mono", 1, 101, 0x9ea7ad53},    {"s16_stereo", 2, 60, 0xfcdcd2f6},   {"s24_5.1", 6, 20, 0xe3c07ae5},
    {"s32_7.1", 8, 12, 0x1a31d820},     {"f32_stereo", 2, 30, 0x027efedc},   {"alaw_stereo", 2, 100, 0xede0a56e},
    {"mulaw_mono", 1, 201, 0x3b5d85f2}, {"ima_stereo", 2, 2041, 0x79f369cc}, {"ms_stereo", 2, 2036, 0xba0570d5},
};

std::string Path(const char *name) { return std::string("audio/files/") + name + ".wav"; }

// Does the whole load in its constructor and keeps a copy of the samples, so nothing has to be
// freed later and the file's bytes are needed only during construction.
struct Loaded {
  bool good;
  VYR_AudioSpec spec = {};
  Bytes data;
  int64_t position;  // of the stream afterwards

  explicit Loaded(const Bytes &file) {
    VYR_IOStream *stream = VYR_IOFromConstMem(file.data(), file.size());
    uint8_t *buffer;
    uint32_t length;
    // The false keeps the stream open after the load, so that its position can still be asked
    // below. Buffer and length start without values: the loader has to set both even when it
    // fails, and the check below wants null and zero then.
    good = VYR_LoadWAVFromStream(stream, false, &spec, &buffer, &length);
    if (length) data.assign(buffer, buffer + length);
    if (!good) EXPECT_TRUE(!buffer && !length);
    VYR_FreeMemory(buffer);
    position = VYR_TellIO(stream);
    VYR_CloseIO(stream);
  }
};

// Writes each number as 16 bits, low byte first. Negative numbers come out in two's complement:
// -256 becomes 00 FF. Larger fields take two entries, low half first.
Bytes Words(std::initializer_list<int> words) {
  Bytes bytes;
  for (int word : words) bytes.push_back(uint8_t(word)), bytes.push_back(uint8_t(word >> 8));
  return bytes;
}

Bytes &operator+=(Bytes &to, const Bytes &more) {
  to.insert(to.end(), more.begin(), more.end());
  return to;
}

// The left side is taken by value, so the shared constants of the tests stay as they are.
Bytes operator+(Bytes bytes, const Bytes &more) { return bytes += more; }

// Puts the four letters and a 32-bit size in front of the data. A length of zero or more is
// written instead of the true size, so a header can lie; a negative one means the true size.
Bytes Chunk(const char *id, const Bytes &data, int64_t length = -1) {
  Bytes chunk(id, id + 4);
  chunk.resize(8);
  WriteU32LE(&chunk[4], length < 0 ? uint32_t(data.size()) : uint32_t(length));
  chunk += data;
  // RIFF chunks begin at even offsets. The extra byte isn't counted in the size: three bytes of
  // data say 3 in the header but take 8 + 3 + 1 = 12 bytes. It depends on the data really there,
  // not on a false length.
  if (data.size() % 2) chunk.push_back(0);
  return chunk;
}

// A file of these chunks.
Bytes Wav(std::initializer_list<Bytes> chunks, int64_t riff_size = -1) {
  // The form type belongs to the data of the RIFF chunk, so it counts in the size. A 24-byte fmt
  // chunk and a data chunk of 8 + 4000 bytes give 4 + 24 + 4008 = 4036.
  Bytes data = {'W', 'A', 'V', 'E'};
  for (const Bytes &chunk : chunks) data += chunk;
  return Chunk("RIFF", data, riff_size);
}

Bytes Format(int tag, int channels, int bits, int align, const Bytes &extension = {}) {
  // Sixteen bytes: the rate of 8000 takes two words, and the two after it, the bytes per second,
  // stay zero. An extension has to begin with its own size, as in Words({2, 5}).
  Bytes format = Words({tag, channels, 8000, 0, 0, 0, align, bits});
  return Chunk("fmt ", format + extension);
}

Bytes MSExtension(int samples_per_block) {
  // The 32 counts what follows it: two bytes for the samples per block, two for the number of
  // coefficient pairs, and 7 pairs of 4 bytes.
  return Words({32, samples_per_block, 7, 256, 0, 512, -256, 0, 0, 192, 64, 240, 0, 460, -208, 392, -232});
}

// Sets a hint for as long as the object lives. A null name means that the case needs none, and
// then both ends do nothing.
struct Hint {
  const char *name;
  Hint(const char *name, const char *value) : name(name) {
    if (name) VYR_SetHint(name, value);
  }
  ~Hint() {
    if (name) VYR_ResetHint(name);
  }
};

constexpr const char *kRiff = "VYR_WAVE_RIFF_CHUNK_SIZE", *kTruncation = "VYR_WAVE_TRUNCATION",
                     *kFact = "VYR_WAVE_FACT_CHUNK", *kLimit = "VYR_WAVE_CHUNK_LIMIT";

}  // namespace

TEST(WaveFiles, DecodeInEveryEncoding) {
  for (const auto &file : kFiles) {
    VYR_AudioSpec spec;
    uint8_t *buffer;
    uint32_t length;
    ASSERT_TRUE(VYR_LoadWAV(Path(file.name).c_str(), &spec, &buffer, &length)) << file.name << VYR_GetError();
    EXPECT_EQ(spec.channels, file.channels);
    EXPECT_EQ(spec.freq, 22050);
    // The size of a frame comes from the format that was loaded, not the one in the file. For
    // s16_stereo it is 60 frames of 2 * 2 bytes, 240 in all.
    EXPECT_EQ(length, uint32_t(file.frames * VYR_AUDIO_FRAMESIZE(spec)));
    // The checksums are of little-endian samples, so big-endian ones are turned round first. This
    // has to come before the checksum.
    if (spec.format == VYR_AUDIO_S16BE)
      for (uint32_t i = 0; i < length; i += 2) std::swap(buffer[i], buffer[i + 1]);
    EXPECT_EQ(VYR_ComputeCRC32(0, buffer, length), file.crc) << file.name;
    VYR_FreeMemory(buffer);
  }
}

TEST(WaveFiles, ExpandSamples) {
  // Bytes that go in and the exact bytes that must come out. 24-bit samples become 32-bit ones
  // with a zero as the lowest byte: 1, 2, 3 turns into 0, 1, 2, 3. In the case with nine bytes a
  // stereo frame takes six, so one frame comes out and 7, 8, 9 are dropped. In the IMA case the
  // two block headers hold the first samples, 5 and 6, and that frame is all both channels have.
  const struct {
    Bytes format, in, out;
  } cases[] = {
      {Format(7, 1, 8, 1), {0xFF, 0x00}, Words({0, -32124})},
      {Format(6, 1, 8, 1), {0xD5, 0x55}, Words({8, -8})},
      {Format(1, 1, 24, 3), {1, 2, 3, 4, 5, 0x86}, {0, 1, 2, 3, 0, 4, 5, 0x86}},
      // A block that is only part of a frame: it was once taken for the frame, and memory behind the data for sound.
      {Format(1, 2, 24, 3), {1, 2, 3, 4, 5, 6, 7, 8, 9}, {0, 1, 2, 3, 0, 4, 5, 6}},
      {Format(1, 2, 16, 0), {1, 2, 3, 4, 5}, {1, 2, 3, 4}},
      // Stereo with data for the left channel only.
      {Format(0x11, 2, 4, 12, Words({2, 5})), {5, 0, 0, 0, 6, 0, 0, 0, 1, 2, 3, 4}, Words({5, 6})},
  };
  for (const auto &c : cases) {
    Loaded loaded(Wav({c.format, Chunk("data", c.in)}));
    ASSERT_TRUE(loaded.good) << VYR_GetError();
    // Words wrote the expected samples with the low byte first, so the loaded ones are brought
    // into that order.
    if (loaded.spec.format == VYR_AUDIO_S16BE)
      for (size_t i = 0; i < loaded.data.size(); i += 2) std::swap(loaded.data[i], loaded.data[i + 1]);
    EXPECT_EQ(loaded.data, c.out);
  }
}

TEST(WaveFiles, AreReadAsTheHintsSay) {
  // With 4 bytes to a frame, 4000 bytes are 1000 frames, and 4003 leave three bytes that don't
  // fill one.
  const Bytes pcm = Format(1, 2, 16, 4), data = Chunk("data", Bytes(4000)), odd = Chunk("data", Bytes(4003));
  const Bytes fmt14 = Chunk("fmt ", Words({1, 2, 8000, 0, 0, 0, 4})), junk = Chunk("junk", Bytes(3));
  // Zero samples per block leaves the count to the loader: of 1024 bytes 14 are headers, the other
  // 1010 hold one stereo frame each, and the headers give two more, 1012 together.
  const Bytes ms = Format(2, 2, 4, 1024, MSExtension(0)), ms_data = Chunk("data", Bytes(1024));
  // A mono block has a 4-byte header with one sample and two samples in each further byte: 252 * 2
  // + 1 = 505. The half block gives 124 * 2 + 1 = 249.
  const Bytes ima = Format(0x11, 1, 4, 256, Words({2, 0})), ima_data = Chunk("data", Bytes(256 + 128));
  const Bytes guid = {0, 0, 0x10, 0, 0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71};
  // The tag takes the first four bytes of the GUID and the twelve above are the rest. The 22
  // counts the valid bits, the channel mask and the 16 bytes of the GUID.
  auto extensible = [&](int tag) { return Format(0xFFFE, 2, 16, 4, Words({22, 16, 3, 0, tag, 0}) + guid); };
  // The count is stored low byte first: 0x1388 is 5000, more than the 1012 frames of the block.
  Bytes fact10 = Chunk("fact", {10, 0, 0, 0}), fact5000 = Chunk("fact", {0x88, 0x13, 0, 0});
  Bytes fast = Format(1, 1, 8, 1);
  // Behind the 8-byte chunk header, byte 7 is the highest of the sample rate. Setting its top bit
  // adds 2147483648 to 8000, which no longer fits a signed 32-bit number.
  fast[8 + 7] = 0x80;
  const Bytes good = Wav({pcm, data});

  // Each case is a file, at most one hint, and either the frames or the exact error text. The same
  // file often stands here twice, so that only the hint can make the difference. A RIFF size of 20
  // ends inside the fmt chunk, 4 + 24 bytes long with the form type, so the data chunk lies beyond
  // it and is found only if the size is ignored or taken as the maximum. The chunk limit doesn't
  // count the RIFF chunk itself: fmt, junk and data pass with a limit of 3.
  const struct {
    Bytes file;
    const char *hint, *value;
    int frames;  // or the error
    const char *error;
  } cases[] = {
      {good, nullptr, nullptr, 1000, nullptr},
      {Bytes(good.begin() + 8, good.end()), nullptr, nullptr, 1000, nullptr},  // no RIFF around it
      {Wav({pcm, data}, 0), nullptr, nullptr, 1000, nullptr},
      {Wav({pcm, Chunk("data", Bytes(4000), 0)}, 0), nullptr, nullptr, 1000, nullptr},  // an interrupted recording
      {Wav({pcm, data}, 0), kRiff, "force", 0, "Missing fmt chunk in WAVE file"},
      {Wav({pcm, data}, 20), nullptr, nullptr, 0, "Missing data chunk in WAVE file"},
      {Wav({pcm, data}, 20), kRiff, "ignore", 1000, nullptr},
      {Wav({pcm, data}, 20), kRiff, "maximum", 1000, nullptr},
      {Chunk("RIFX", {}), nullptr, nullptr, 0, "Could not find RIFF or WAVE identifiers (not a Waveform file)"},
      {Chunk("RIFF", {'A', 'V', 'I', ' '}), nullptr, nullptr, 0, "RIFF form type is not WAVE (not a Waveform file)"},
      {Wav({data, pcm}), nullptr, nullptr, 0, "fmt chunk after data chunk in WAVE file"},
      {Wav({pcm, Format(3, 1, 32, 4), data}), nullptr, nullptr, 1000, nullptr},  // the first counts
      {Wav({fmt14, data}), nullptr, nullptr, 0, "Missing wBitsPerSample field in WAVE fmt chunk"},
      {Wav({pcm, junk, data}), kLimit, "2", 0, "Chunk count in WAVE file exceeds limit of 2"},
      {Wav({pcm, junk, data}), kLimit, "3", 1000, nullptr},
      {Wav({fast, data}), nullptr, nullptr, 0, "Sample rate exceeds limit of 2147483647"},
      {Wav({extensible(1), data}), nullptr, nullptr, 1000, nullptr},
      {Wav({extensible(9), data}), nullptr, nullptr, 0,
       "Unknown WAVE format GUID: 00000009-0000-0010-800000aa00389b71"},
      {Wav({Format(0x55, 2, 16, 4), data}), nullptr, nullptr, 0, "MPEG formats not supported"},
      {Wav({Format(9, 2, 16, 4), data}), nullptr, nullptr, 0, "Unknown WAVE format tag: 0x0009"},
      {Wav({Format(1, 2, 24, 8), data}), nullptr, nullptr, 0, "Unsupported block alignment"},
      {Wav({Format(1, 2, 12, 3), data}), nullptr, nullptr, 0, "12-bit PCM format not supported"},
      // Data that ends too soon.
      {Wav({pcm, odd}), nullptr, nullptr, 1000, nullptr},
      {Wav({pcm, odd}), kTruncation, "strict", 0, "Truncated data chunk in WAVE file"},
      {Wav({pcm, Chunk("data", Bytes(4000), 8000)}), kTruncation, "strict", 1000, nullptr},
      {Wav({pcm, Chunk("data", Bytes(4000), 8000)}), kTruncation, "verystrict", 1000, nullptr},
      {Wav({pcm, data}, 2000), kTruncation, "verystrict", 0, "RIFF size truncates chunk"},
      // Microsoft ADPCM: 1012 frames a block.
      {Wav({ms, ms_data}), nullptr, nullptr, 1012, nullptr},
      {Wav({Format(2, 2, 4, 1024, MSExtension(1013)), ms_data}), nullptr, nullptr, 0,
       "Invalid number of samples per MS ADPCM block (wSamplesPerBlock)"},
      {Wav({ms, Chunk("data", Bytes(1024, 7))}), nullptr, nullptr, 0,
       "Invalid MS ADPCM coefficient index in block header"},
      {Wav({fact10, ms, ms_data}), nullptr, nullptr, 1012, nullptr},
      {Wav({fact10, ms, ms_data}), kFact, "truncate", 10, nullptr},
      {Wav({Chunk("fact", {1, 0, 0, 0}), ms, ms_data}), kFact, "strict", 1, nullptr},
      {Wav({fact5000, ms, ms_data}), kFact, "strict", 0,
       "Invalid number of sample frames in WAVE fact chunk (too many)"},
      {Wav({ms, ms_data}), kFact, "strict", 0, "Missing fact chunk in WAVE file"},
      // IMA ADPCM: 505 frames a block, and half a block behind it.
      {Wav({ima, ima_data}), nullptr, nullptr, 505, nullptr},
      {Wav({ima, ima_data}), kTruncation, "dropframe", 505 + 249, nullptr},
      {Wav({ima, ima_data}), kTruncation, "strict", 0, "Truncated IMA ADPCM block"},
  };
  for (const auto &c : cases) {
    SCOPED_TRACE(&c - cases);
    // Must come before the load and live until the end of the round, when it resets the hint for
    // the next case.
    Hint hint(c.hint, c.value);
    Loaded loaded(c.file);
    EXPECT_EQ(loaded.good, !c.error) << VYR_GetError();
    if (c.error)
      EXPECT_STREQ(VYR_GetError(), c.error);
    else
      EXPECT_EQ(loaded.data.size(), size_t(c.frames * VYR_AUDIO_FRAMESIZE(loaded.spec)));
  }
}

TEST(WaveFiles, LeaveTheStreamBehindThem) {
  Bytes file = Wav({Format(1, 1, 8, 1), Chunk("data", Bytes(10)), Chunk("junk", Bytes(4))});
  const int64_t end = int64_t(file.size());
  // Bytes that belong to something else. The loader may not stop among them, but has to skip the
  // junk chunk it had no use for.
  file += Bytes(100);
  EXPECT_EQ(Loaded(file).position, end);
  WriteU32LE(&file[4], 0);  // no size: what was read last counts
  // The junk chunk takes 8 + 4 bytes, and without a RIFF size nothing says that it belongs to the
  // file, so the stream stays right behind the data.
  EXPECT_EQ(Loaded(file).position, end - 12);
}

// Live sources that don't know their size, small pieces, and errors in the middle, which were once taken for the end.
TEST(WaveFiles, ComeFromStreamsOfAllKinds) {
  // Each row is both the description of a stream and its state while it is read, handed to the
  // callbacks as userdata. SIZE_MAX stands for no limit and no error.
  struct Source {
    size_t most, fails_at;  // bytes in one read; where an error comes
    bool known_size;
    uint32_t loaded;  // 0: not at all
    Bytes bytes = {};
    size_t position = 0;
  } sources[] = {{SIZE_MAX, SIZE_MAX, false, 3000000},
                 {1001, SIZE_MAX, false, 3000000},
                 {7, SIZE_MAX, true, 3000000},
                 {SIZE_MAX, 2000000, true, 0},
                 {1000, 2000000, false, 0}};
  VYR_IOStreamInterface functions;
  VYR_INIT_INTERFACE(&functions);
  functions.size = [](void *userdata) {
    auto &source = *static_cast<Source *>(userdata);
    return source.known_size ? int64_t(source.bytes.size()) : -1;
  };
  functions.seek = [](void *userdata, int64_t offset, int whence) {
    auto &source = *static_cast<Source *>(userdata);
    return int64_t(source.position = whence == VYR_IO_SEEK_START ? offset : source.position + offset);
  };
  functions.read = [](void *userdata, void *buffer, size_t size, VYR_IOStatus *status) {
    auto &source = *static_cast<Source *>(userdata);
    const size_t end = std::min(source.bytes.size(), source.fails_at);
    // The inner minimum keeps the subtraction from wrapping round when a seek went past the end;
    // the count is zero then.
    const size_t count = std::min({size, source.most, end - std::min(source.position, end)});
    memcpy(buffer, source.bytes.data() + source.position, count);
    source.position += count;
    // A status is given only when there is nothing left to deliver. A short read alone means
    // neither the end nor an error.
    if (count) return count;
    *status = end == source.fails_at ? VYR_IO_STATUS_ERROR : VYR_IO_STATUS_EOF;
    if (end == source.fails_at) VYR_SetError("The disk is scratched");
    return count;
  };
  for (Source &source : sources) {
    SCOPED_TRACE(&source - sources);
    // The header claims nearly 4 GB, as a source does that can't know its length, but only 3000000
    // bytes follow. The loader has to accept the real end and still tell it from an error.
    source.bytes = Wav({Format(1, 1, 8, 1), Chunk("data", Bytes(3000000, 3), 0xFFFFFFF0)});
    VYR_AudioSpec spec;
    uint8_t *buffer;
    uint32_t length;
    // The true leaves closing the stream to the loader, on failure too.
    const bool good = VYR_LoadWAVFromStream(VYR_OpenIO(&functions, &source), true, &spec, &buffer, &length);
    EXPECT_EQ(good, source.loaded != 0);
    EXPECT_EQ(length, source.loaded);
    EXPECT_STREQ(good ? "" : VYR_GetError(), good ? "" : "The disk is scratched");
    if (good) EXPECT_EQ(buffer[2999999], 3);
    VYR_FreeMemory(buffer);
  }
}

// Bytes changed and lost at random: any result will do that is whole, and nothing may be read that isn't there.
TEST(WaveFiles, MayBeDamaged) {
  // A fixed seed gives the same damage in each run, so a failure can be repeated.
  std::mt19937 random(1);
  int good = 0, bad = 0;
  for (const auto &file : kFiles) {
    size_t size;
    auto *bytes = static_cast<uint8_t *>(VYR_LoadFile(Path(file.name).c_str(), &size));
    ASSERT_TRUE(bytes);
    const Bytes original(bytes, bytes + size);
    VYR_FreeMemory(bytes);
    for (int round = 0; round < 3000; ++round) {
      Hint hint(kTruncation, round % 3 ? "dropframe" : "dropblock");
      Bytes damaged = original;
      // Between one and four bytes are changed, since the loop counts down to zero inclusive.
      for (int i = round % 4; i >= 0; --i) {
        // Mostly the header, and values that mean something there.
        const size_t at = random() % std::min<size_t>(round % 5 ? 80 : size, size);
        const uint8_t values[] = {0, 1, 2, 4, 7, 0x7F, 0x80, 0xFF, uint8_t(random())};
        damaged[at] = values[random() % std::size(values)];
      }
      // The remainder is below the size, so the file gets shorter by at least one byte and may
      // become empty.
      if (round % 7 == 0) damaged.resize(random() % size);
      Loaded loaded(damaged);
      ++(loaded.good ? good : bad);
      if (loaded.good) ASSERT_EQ(loaded.data.size() % VYR_AUDIO_FRAMESIZE(loaded.spec), 0u);
    }
  }
  // If nearly all files loaded or nearly all failed, the damage would be too weak or too strong to
  // test both ways.
  EXPECT_GT(good, 1000);
  EXPECT_GT(bad, 1000);
}

TEST(WaveFiles, SurviveEveryLackOfMemory) {
  // Each buffer is freed before the next load, so the early return on a failed one leaves nothing
  // behind.
  SweepAllocations([] {
    for (const char *name : {"s24_5.1", "mulaw_mono", "ima_stereo"}) {
      VYR_AudioSpec spec;
      uint8_t *buffer;
      uint32_t length;
      if (!VYR_LoadWAV(Path(name).c_str(), &spec, &buffer, &length)) return false;
      VYR_FreeMemory(buffer);
    }
    return true;
  });
}
