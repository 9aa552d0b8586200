// WAVE files in every encoding, with their loops, speakers and texts.
#include "mix_sounds.h"
#include "sound_files.h"

namespace {

using WAV = MixerTest;

Bytes Data(const Bytes &samples) { return ChunkLE("data", samples); }
Bytes DoubleLE(double value) { return LE(std::bit_cast<uint64_t>(value), 8); }
Bytes FloatLE(float value) { return LE(std::bit_cast<uint32_t>(value), 4); }

Bytes Extensible(int channels, uint32_t mask) {
  return WavFormat(0xFFFE, channels, 16, 2 * channels, LE(16, 2) + LE(mask, 4) + LE(1, 2) + Zeros(14));
}

struct Loop {
  int first, last, passes, type = 0;
};
Bytes Loops(const std::vector<Loop> &loops) {
  Bytes data = Zeros(28) + LE(loops.size(), 4) + Zeros(4);
  for (const Loop &loop : loops)
    data += Zeros(4) + LE(loop.type, 4) + LE(loop.first, 4) + LE(loop.last, 4) + Zeros(4) + LE(loop.passes, 4);
  return ChunkLE("smpl", data);
}

// Blocks of both kinds that say more in each sample than in the one before.
Bytes MSFile(int blocks, const Bytes &more = {}) {
  constexpr int kPresets[14] = {256, 0, 512, -256, 0, 0, 192, 64, 240, 0, 460, -208, 392, -232};
  Bytes extra = LE(8, 2) + LE(7, 2), data;
  for (int preset : kPresets) extra += LE(uint16_t(preset), 2);
  for (int i = 0; i < blocks; ++i)
    data += Zeros(2) + LE(16, 2) + LE(32, 2) + LE(100 * i + 1, 2) + LE(1000 * i, 2) + LE(100 * i, 2) + LE(900 * i, 2) +
            "\x12\x34\x56\x71\x23\x45";
  return Wav(WavFormat(2, 2, 4, 20, extra) + Data(data) + more);
}
Bytes IMAFile(int blocks, const Bytes &more = {}) {
  Bytes data;
  for (int i = 0; i < blocks; ++i) data += LE(100 * i, 2) + Bytes("\x20\0", 2) + "\x12\x34\x56\x71\x23\x45\x67\x12";
  return Wav(WavFormat(17, 1, 4, 12, LE(17, 2)) + Data(data) + more);
}

}  // namespace

TEST_F(WAV, IsReadInEveryEncoding) {
  const struct {
    int tag, bits, size;
    Bytes data;
    std::vector<int> samples;
  } cases[] = {
      {1, 8, 1, Bytes("\x00\x80\xFF", 3), {-32768, 0, 32512}},
      {1, 16, 2, LE(1, 2) + LE(0x8000, 2), {1, -32768}},
      {1, 24, 3, LE(0x123456, 3) + LE(0xFF0000, 3), {0x1234, -256}},
      {1, 32, 4, LE(0x12345678, 4) + LE(0xFF000000, 4), {0x1234, -256}},
      {3, 32, 4, FloatLE(.5f) + FloatLE(-.25f), {16384, -8192}},
      {3, 64, 8, DoubleLE(.5) + DoubleLE(-1e300), {16384, -32768}},
      {6, 8, 1, "\xD5\x2A", {8, -32256}},
      {7, 8, 1, Bytes("\xFF\x00", 2), {0, -32124}},
  };
  for (const auto &c : cases) {
    const Decoded decoded = Decode(Wav(WavFormat(c.tag, 1, c.bits, c.size) + Data(c.data)));
    ASSERT_EQ(decoded.samples.size(), c.samples.size()) << c.tag << " with " << c.bits << " bits " << decoded.error;
    for (size_t i = 0; i < c.samples.size(); ++i)
      EXPECT_NEAR(decoded.samples[i], c.samples[i], 1) << c.tag << " with " << c.bits << " bits";
    EXPECT_EQ(decoded.duration, int64_t(c.samples.size()));
  }
}

TEST_F(WAV, FindsEveryFrame) {
  ExpectSeeksToWork(Wav(WavFormat(1, 2, 16, 4) + Data(Count16(1, 200))), 100);
  ExpectSeeksToWork(Wav(WavFormat(1, 1, 24, 3) + Data(Count16(1, 150))), 100);
  ExpectSeeksToWork(MSFile(5), 40);
  ExpectSeeksToWork(IMAFile(5), 85);
}

TEST_F(WAV, PlaysItsLoops) {
  auto file = [](const std::vector<Loop> &loops) {
    return Wav(WavFormat(1, 1, 16, 2) + Loops(loops) + Data(Count16(0, 100)));
  };
  auto expect = [](const Decoded &decoded, const std::vector<std::pair<int, int>> &parts) {
    std::vector<int> samples;
    for (auto [first, end] : parts)
      for (int i = first; i < end; ++i) samples.push_back(i);
    EXPECT_EQ(decoded.samples, samples);
    EXPECT_EQ(decoded.duration, int64_t(samples.size()));
  };
  const Bytes twice = file({{70, 79, 2}, {10, 29, 3}});
  expect(Decode(twice), {{0, 30}, {10, 30}, {10, 80}, {70, 100}});
  expect(Decode(twice, {.ignore_loops = true}), {{0, 100}});
  // Others than forward ones, those that overlap, and those behind the end are left out.
  expect(Decode(file({{10, 19, 2}, {15, 29, 2}, {40, 50, 2, 1}, {90, 100, 2}})), {{0, 20}, {10, 100}});
  ExpectSeeksToWork(twice, 150);

  const Bytes endless = file({{50, 59, 0}});
  const Decoded decoded = Decode(endless, {.most = 1000});
  EXPECT_EQ(decoded.duration, MIX_DURATION_INFINITE);
  ASSERT_GE(decoded.samples.size(), 1000u);
  for (int i = 60; i < 1000; ++i) ASSERT_EQ(decoded.samples[i], 50 + i % 10);
  ExpectSeeksToWork(endless, 300, {.most = 300});

  // So many repetitions of so many frames that their number has no room.
  EXPECT_EQ(Decode(file({{1, 98, -1}, {0, 0, -1}}), {.most = 10}).duration, 1 + 98 * 0xFFFFFFFFll + 0xFFFFFFFFll);

  // Loops that begin inside a block once started with the block.
  for (const Bytes &compressed : {MSFile(5, Loops({{13, 18, 3}})), IMAFile(5, Loops({{13, 18, 3}}))}) {
    const std::vector<int> plain = Decode(compressed, {.ignore_loops = true}).samples;
    const Decoded looped = Decode(compressed);
    const int channels = looped.spec.channels;
    std::vector<int> expected(plain.begin(), plain.begin() + 19 * channels);
    for (int i = 0; i < 2; ++i)
      expected.insert(expected.end(), plain.begin() + 13 * channels, plain.begin() + 19 * channels);
    expected.insert(expected.end(), plain.begin() + 19 * channels, plain.end());
    EXPECT_EQ(looped.samples, expected);
    ExpectSeeksToWork(compressed, 50);
  }
}

TEST_F(WAV, KeepsTheSpeakers) {
  const struct {
    int channels;
    uint32_t mask;
    int out;                  // channels to look at
    std::vector<int> places;  // there, of the file's
  } cases[] = {
      {4, 0x33, 4, {0, 1, 2, 3}},   // the usual four
      {5, 0, 5, {0, 1, 2, 3, 4}},   // not told, which once was silence
      {4, 0x603, 4, {0, 1, 2, 3}},  // beside the listener in place of behind
      {4, 0x0F, 6, {0, 1, 2, 3}},   // with a centre, which needs wider frames
      {3, 0x07, 6, {0, 1, 2}},
      {5, 0x37, 6, {0, 1, 2, 4, 5}},
      {6, 0x60F, 6, {0, 1, 2, 3, 4, 5}},
      {3, 0x103, 7, {0, 1, 4}},
      {8, 0x63F, 8, {0, 1, 2, 3, 4, 5, 6, 7}},
      {8, 0xFF, 8, {0, 1, 2, 3, 4, 5, 6, 7}},  // of old programs. Those without a place were once silent,
      {2, 0x4, 2, {0, 1}},                     // as were those that aren't told.
      {2, 0x80000000, 2, {0, 1}},
      {4, 0x3, 4, {0, 1, 2, 3}},
      {4, 0x1003, 4, {0, 1, 2, 3}},
  };
  for (const auto &c : cases) {
    std::vector<int> expected(c.out);
    for (size_t i = 0; i < c.places.size(); ++i) expected[c.places[i]] = int(i + 1) * 1000;
    Bytes frame;
    for (int i = 1; i <= c.channels; ++i) frame += LE(i * 1000, 2);
    const Decoded decoded = Decode(Wav(Extensible(c.channels, c.mask) + Data(frame)), {.channels = c.out});
    EXPECT_EQ(decoded.spec.channels, c.channels);
    EXPECT_EQ(decoded.samples, expected) << std::hex << c.mask << decoded.error;
  }
}

TEST_F(WAV, TellsItsTexts) {
  const Bytes list = ChunkLE("LIST", "INFO" + ChunkLE("ISFT", "x") + ChunkLE("INAM", "Song") + ChunkLE("IART", "Band"));
  const Bytes id3 = ChunkLE("id3 ", "ID3" + Bytes("\3\0\0\0\0\0\17", 7) + "TALB" + BE(5, 4) + Zeros(3) + "Disc");
  const Decoded decoded = Decode(Wav(WavFormat(1, 1, 16, 2) + list + id3 + Data(Count16(1, 10))));
  EXPECT_EQ(decoded["title"], "Song");
  EXPECT_EQ(decoded["wavLIST.IART"], "Band");
  EXPECT_EQ(decoded["album"], "Disc");
  EXPECT_EQ(decoded.samples, CountSamples(1, 10));
}

TEST_F(WAV, MayComeFromAPipeOrOldPrograms) {
  const Bytes format = WavFormat(1, 1, 16, 2), samples = Count16(1, 10);
  for (uint32_t unknown : {0xFFFFFFFFu, 0x7FFFF000u})
    EXPECT_EQ(Decode("RIFF" + LE(unknown, 4) + "WAVE" + format + "data" + LE(unknown, 4) + samples).samples,
              CountSamples(1, 10));
  EXPECT_EQ(Decode("WAVE" + LE(52, 4) + format + Data(samples)).samples, CountSamples(1, 10));
  EXPECT_EQ(Decode(Wav(format + ChunkLE("junk", "") + Data(samples))).samples, CountSamples(1, 10));
  // An interrupted recording: the header is still that of no samples.
  for (int length : {0, 36}) {
    const Bytes start = "RIFF" + LE(length, 4) + "WAVE" + format + "data" + LE(0, 4);
    EXPECT_EQ(Decode(start + samples).samples, CountSamples(1, 10)) << length;
    EXPECT_EQ(Decode(start).duration, 0) << length;
  }
  EXPECT_EQ(Decode(Wav(format + Data("") + ChunkLE("LIST", "INFO" + ChunkLE("INAM", "Song"))))["title"], "Song");
  // An odd chunk that isn't filled up, and what follows is lost.
  EXPECT_EQ(Decode(Wav(WavFormat(1, 1, 8, 1) + "data" + LE(3, 4) + "\x80\x80\x80" + ChunkLE("LIST", "INFO"))).duration,
            3);
}

TEST_F(WAV, RefusesWhatItCannotPlay) {
  const Bytes data = Data(Count16(1, 30)), presets = LE(8, 2) + LE(7, 2) + Zeros(28);
  Bytes hasty = WavFormat(1, 1, 16, 2);
  hasty.replace(12, 4, LE(2000000000, 4));  // so many frames a second once kept the mixer busy for minutes
  const Bytes files[] = {
      Wav(hasty + data),
      Wav(data),                                      // no format
      Wav(WavFormat(1, 1, 16, 2)),                    // no data
      Wav(WavFormat(1, 0, 16, 0) + data),             // no channels
      Wav(WavFormat(1, 9, 16, 18) + data),            // too many
      Wav(WavFormat(1, 1, 12, 2) + data),             // odd bits
      Wav(WavFormat(85, 1, 16, 2) + data),            // MP3
      Wav(WavFormat(2, 1, 4, 14, presets) + data),    // coefficients that aren't Microsoft's
      Wav(WavFormat(17, 1, 4, 10, LE(9, 2)) + data),  // a block that isn't whole words
      Wav(WavFormat(17, 1, 4, 8, LE(99, 2)) + data),  // more samples than a block can hold
      Wav(WavFormat(1, 1, 16, 2) + Zeros(8) + data),
      "RIFF" + LE(1000, 4) + "WAVE" + WavFormat(1, 1, 16, 2) + data,
      "RIFF" + LE(36 + 60, 4) + "WAVE" + WavFormat(1, 1, 16, 2) + "data" + LE(1000, 4) + Count16(1, 30),
  };
  for (const Bytes &file : files) EXPECT_FALSE(Decode(file).good) << "file " << &file - files;
}
