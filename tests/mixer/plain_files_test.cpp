// AIFF, AU and VOC files.
#include "mix_sounds.h"
#include "sound_files.h"

namespace {

using AIFF = MixerTest;
using AU = MixerTest;
using VOC = MixerTest;

// The ten bytes after the bits are the rate as an 80-bit float: exponent 0x400E is 15 above the
// bias and the fraction starts with 0xAC44, which makes 44100. A plain AIFF ends there; the packed
// form needs the four letters of its compression.
Bytes Common(int channels, int frames, int bits, const char *compression = "") {
  return ChunkBE("COMM", BE(channels, 2) + BE(frames, 4) + BE(bits, 2) + "\x40\x0E\xAC\x44" + Zeros(6) + compression);
}
// The eight zeros are the offset and the block size that stand before the samples.
Bytes SoundData(const Bytes &samples) { return ChunkBE("SSND", Zeros(8) + samples); }
Bytes Plain(const Bytes &chunks) { return ChunkBE("FORM", "AIFF" + chunks); }
Bytes Packed(const Bytes &chunks) { return ChunkBE("FORM", "AIFC" + ChunkBE("FVER", BE(0xA2805140, 4)) + chunks); }

// The samples start at 28, behind 24 bytes of header and the four of "note". The size is given
// apart from them so that a test can make it untrue.
Bytes Snd(int encoding, int channels, uint32_t size, const Bytes &samples) {
  return ".snd" + BE(28, 4) + BE(size, 4) + BE(encoding, 4) + BE(11025, 4) + BE(channels, 4) + "note" + samples;
}

Bytes Block(int type, const Bytes &data) { return char(type) + LE(data.size(), 3) + data; }
// The blocks start at byte 26. The last number checks the version before it: ~0x010A + 0x1234 is
// 0x1129 in 16 bits.
Bytes Voc(const Bytes &blocks) {
  return "Creative Voice File\x1A" + LE(26, 2) + LE(0x010A, 2) + LE(0x1129, 2) + blocks;
}
// Twelve bytes of format come before the samples: rate, bits, channels, the encoding and four
// unused.
Bytes New16(const Bytes &samples, int channels = 1) {
  return Block(9, LE(8000, 4) + char(16) + char(channels) + LE(4, 2) + Zeros(4) + samples);
}

}  // namespace

TEST_F(AIFF, IsReadInEveryEncoding) {
  // Samples are expected in 16 bits, so wider ones keep their upper part: 0x123456 becomes 0x1234.
  // "raw " has no sign, so 0x80 is silence and 0xFF is 127 * 256 = 32512. With A-law and µ-law a
  // sample takes one byte, even where the header says 16 bits.
  const struct {
    int bits;
    const char *compression;  // null: a plain AIFF
    Bytes data;
    std::vector<int> samples;
  } cases[] = {
      {8, nullptr, "\x80\x01", {-32768, 256}},
      {8, "NONE", "\x80\x01", {-32768, 256}},
      {8, "raw ", "\x80\xFF", {0, 32512}},
      {8, "sowt", "\x80\x01", {-32768, 256}},
      {8, "alaw", "\xD5\x2A", {8, -32256}},
      {8, "ALAW", "\xD5\x2A", {8, -32256}},
      {8, "ulaw", Bytes("\xFF\x00", 2), {0, -32124}},
      {16, nullptr, "\x12\x34\xFF\xFE", {0x1234, -2}},
      {16, "NONE", "\x12\x34\xFF\xFE", {0x1234, -2}},
      {16, "sowt", "\x34\x12\xFE\xFF", {0x1234, -2}},
      {16, "alaw", "\xD5\x2A", {8, -32256}},
      {16, "ULAW", Bytes("\xFF\x00", 2), {0, -32124}},
      {24, nullptr, "\x12\x34\x56\xFF\xFE\x01", {0x1234, -2}},
      {24, "sowt", "\x56\x34\x12\x01\xFE\xFF", {0x1234, -2}},
      {32, "NONE", "\x12\x34\x56\x78\xFF\xFE\x01\x01", {0x1234, -2}},
      {32, "fl32", BE(std::bit_cast<uint32_t>(.5f), 4) + BE(std::bit_cast<uint32_t>(-1.f), 4), {16384, -32768}},
      {64, "fl64", BE(std::bit_cast<uint64_t>(.5), 8) + BE(std::bit_cast<uint64_t>(-1.), 8), {16384, -32768}},
  };
  for (const auto &c : cases) {
    const Bytes sound = SoundData(c.data);
    const Decoded decoded = Decode(c.compression ? Packed(Common(1, 2, c.bits, c.compression) + sound)
                                                 : Plain(Common(1, 2, c.bits) + sound));
    const Bytes name = (c.compression ? c.compression : "plain") + std::to_string(c.bits);
    // Stops here if the count is wrong, as the lines below index both samples.
    ASSERT_EQ(decoded.samples.size(), 2u) << name << decoded.error;
    EXPECT_NEAR(decoded.samples[0], c.samples[0], 1) << name;
    EXPECT_NEAR(decoded.samples[1], c.samples[1], 1) << name;
    EXPECT_EQ(decoded.spec.freq, 44100);
  }
}

TEST_F(AIFF, TellsItsTextsAndFindsEveryFrame) {
  const Bytes texts = ChunkBE("NAME", "Song") + ChunkBE("(c) ", "Me!") + ChunkBE("ANNO", "a") + ChunkBE("ANNO", "b");
  // The header tells 50 frames of two channels, but 101 samples follow. The odd one must not be
  // heard.
  const Bytes file = Plain(texts + Common(2, 50, 16) + SoundData(Count16(1, 101, true)));
  const Decoded decoded = Decode(file);
  EXPECT_EQ(decoded.samples, CountSamples(1, 100));  // and nothing behind the last frame
  EXPECT_EQ(decoded.duration, 50);
  EXPECT_EQ(decoded["title"], "Song");
  EXPECT_EQ(decoded["copyright"], "Me!");
  EXPECT_EQ(decoded["aiff.ANNO1"], "b");
  ExpectSeeksToWork(file, 50);
  // Three bytes are too few for the start of a chunk; twenty look like one that claims far more
  // than there is.
  for (const Bytes &rest : {Zeros(3), Bytes(20, 'x')}) EXPECT_EQ(Decode(file + rest).duration, 50);
}

// On 32 bits it was once written over what lay behind it.
TEST_F(AIFF, MayHaveATextOfFourGigabytes) {
  struct Sparse {
    Bytes start;
    int64_t place, taken;
    // The file seems to go on for 4294967295 bytes behind its start. The sum is made in 64 bits,
    // so it doesn't wrap.
    int64_t Size() const { return int64_t(start.size()) + ~0u; }
  } file = {"FORM" + BE(1 << 30, 4) + "AIFF" + Common(1, 10, 16) + SoundData(Count16(1, 10, true)) + "NAME" +
            BE(~0u, 4)};
  VYR_IOStreamInterface functions;
  VYR_INIT_INTERFACE(&functions);
  functions.size = [](void *userdata) { return static_cast<Sparse *>(userdata)->Size(); };
  functions.seek = [](void *userdata, int64_t offset, int whence) {
    auto sparse = static_cast<Sparse *>(userdata);
    // In the order of whence: from the start, from here, from the end.
    const int64_t from[] = {0, sparse->place, sparse->Size()};
    return sparse->place = from[whence] + offset;
  };
  functions.read = [](void *userdata, void *buffer, size_t size, VYR_IOStatus *) {
    auto sparse = static_cast<Sparse *>(userdata);
    // Only the start is in memory, and all behind it reads as zeros.
    for (size_t i = 0; i < size; ++i, ++sparse->place)
      static_cast<char *>(buffer)[i] = sparse->place < int64_t(sparse->start.size()) ? sparse->start[sparse->place] : 0;
    sparse->taken += int64_t(size);
    return size;
  };
  MIX_AudioDecoder *decoder = MIX_CreateAudioDecoderFromStream(VYR_OpenIO(&functions, &file), true, 0);
  EXPECT_TRUE(decoder) << VYR_GetError();
  // The text may be skipped or cut, but not read whole: less than 4 MiB may be asked for in all.
  EXPECT_LT(file.taken, 4 << 20);
  MIX_DestroyAudioDecoder(decoder);
}

TEST_F(AIFF, RefusesWhatItCannotPlay) {
  const Bytes sound = SoundData(Count16(1, 10, true)), common = Common(1, 10, 16, "NONE");
  EXPECT_TRUE(Decode(Packed(common + sound)).good);
  // The file above plays, and each of these spoils one thing: no version chunk, no format, no
  // samples, no channels, an unknown compression, the end right where the samples would begin, too
  // many channels.
  for (const Bytes &file : {ChunkBE("FORM", "AIFC" + common + sound), Packed(sound), Packed(common),
                            Packed(Common(0, 10, 16, "NONE") + sound), Packed(Common(1, 10, 16, "MAC6") + sound),
                            Packed(common + sound).substr(0, 70), Plain(Common(200, 10, 16) + sound)})
    EXPECT_FALSE(Decode(file).good);
}

TEST_F(AU, IsReadInEveryEncoding) {
  EXPECT_EQ(Decode(Snd(3, 2, 40, Count16(1, 20, true))).samples, CountSamples(1, 20));
  EXPECT_EQ(Decode(Snd(2, 1, 2, "\x80\x01")).samples, (std::vector<int>{-32768, 256}));
  const Decoded law = Decode(Snd(1, 1, 2, Bytes("\xFF\x00", 2)));
  ASSERT_EQ(law.samples.size(), 2u);
  EXPECT_NEAR(law.samples[1], -32124, 1);
  EXPECT_FALSE(Decode(Snd(27, 1, 2, "ab")).good);
  EXPECT_FALSE(Decode(Snd(3, 0x80000000, 2, "ab")).good);  // a frame of 0 bytes, as 32 bits count
  // The length comes from the header alone: 40000 bytes in frames of four are 10000, though no
  // sample follows.
  EXPECT_EQ(Decode(Snd(3, 2, 40000, "")).duration, 10000);
  EXPECT_EQ(Decode(Snd(3, 2, 0xFFFFFFFF, Count16(1, 20, true))).duration, 10);  // from a pipe
  ExpectSeeksToWork(Snd(3, 2, 200, Count16(1, 100, true)), 50);
}

TEST_F(AU, MayHaveNoHeaderWhenItsNameSaysSo) {
  const Bytes bytes(30, '\xFF');
  EXPECT_FALSE(Decode(bytes).good);
  EXPECT_FALSE(Decode(bytes, {.path = "old.snd"}).good);
  // Only the ending of the name counts, in capitals too, and a dot in the folder doesn't confuse
  // it. Each byte is then a µ-law sample, and 0xFF is silence.
  const Decoded decoded = Decode(bytes, {.path = "folder.x/OLD.AU"});
  EXPECT_EQ(decoded.duration, 30);
  EXPECT_EQ(decoded.spec.freq, 8000);
  EXPECT_EQ(decoded.samples, std::vector<int>(30));

  // A name right behind a colon, without a slash, must have its ending found too. This one goes
  // through a real file, which is removed once the decoder has let go of it.
  const Bytes path = "T:old.au";
  ASSERT_TRUE(VYR_SaveFile(path.c_str(), bytes.data(), bytes.size())) << VYR_GetError();
  MIX_AudioDecoder *decoder = MIX_CreateAudioDecoder(path.c_str(), 0);
  EXPECT_TRUE(decoder) << VYR_GetError();
  MIX_DestroyAudioDecoder(decoder);
  VYR_RemovePath(path.c_str());
}

TEST_F(VOC, PlaysBlocksAndLoops) {
  // The second block has no format of its own and goes on with that of the first. A silence is
  // stored as one less than its length, so 4 means five frames.
  const Bytes sound = New16(Count16(1, 10)), more = Block(2, Count16(11, 10)), silence = Block(3, LE(4, 2) + Zeros(1)),
              end = Block(7, "") + New16(Count16(21, 5)) + Zeros(1);
  auto loop = [](int count) { return Block(6, LE(count, 2)); };
  const Bytes file = Voc(sound + loop(2) + more + silence + end);
  std::vector<int> expected = CountSamples(1, 10);
  // A count of 2 means two repeats, so the loop is heard three times: 10 + 3 * (10 + 5) + 5 = 60
  // frames, or 30 when loops are ignored.
  for (int i = 0; i < 3; ++i) {
    for (int sample : CountSamples(11, 10)) expected.push_back(sample);
    expected.resize(expected.size() + 5);
  }
  for (int sample : CountSamples(21, 5)) expected.push_back(sample);
  const Decoded decoded = Decode(file);
  EXPECT_EQ(decoded.samples, expected);
  EXPECT_EQ(decoded.duration, 60);
  EXPECT_EQ(Decode(file, {.ignore_loops = true}).duration, 30);
  ExpectSeeksToWork(file, 60);

  // 0xFFFF repeats for ever, so decoding needs a limit of its own.
  const Bytes endless = Voc(sound + loop(0xFFFF) + more + end);
  EXPECT_EQ(Decode(endless, {.most = 500}).duration, MIX_DURATION_INFINITE);
  ExpectSeeksToWork(endless, 100, {.most = 500});
}

TEST_F(VOC, KnowsOldFormatsAndTexts) {
  // Block 8 goes before the rate in block 1. Its number is 65536 - 256000000 / (rate * channels),
  // and 256000000 / 5805 is 44100, which two channels share as 22050 each.
  const Decoded stereo = Decode(Voc(Block(5, "Caf\xE9") + Block(8, LE(65536 - 5805, 2) + Bytes("\0\1", 2)) +
                                    Block(1, Bytes("\xD3\0\x80\x81\x82\x83", 6)) + Zeros(1)));
  EXPECT_EQ(stereo.spec.freq, 22050);
  EXPECT_EQ(stereo.spec.channels, 2);
  EXPECT_EQ(stereo.samples, (std::vector<int>{0, 256, 512, 768}));
  EXPECT_EQ(stereo["voc.text0"], "Café");
  const Decoded mono = Decode(Voc(Block(1, Bytes("\xD3\0\x80\x81", 4))));  // no end, as some programs leave it
  // The rate byte is 0xD3 = 211, and 1000000 / (256 - 211) is 22222.
  EXPECT_EQ(mono.spec.freq, 22222);
  EXPECT_EQ(mono.samples, (std::vector<int>{0, 256}));
}

TEST_F(VOC, RefusesWhatItCannotPlay) {
  const Bytes sound = New16(Count16(1, 10)), loop = Block(6, LE(1, 2)), end = Block(7, "");
  // In turn: more samples before any format, a loop within a loop, a loop without an end, an end
  // without a loop, two blocks too short for their format, no channels, and too many.
  for (const Bytes &blocks : {Block(2, "ab"), loop + loop + sound + end + end, loop + sound, sound + end, Block(1, "a"),
                              Block(9, "short"), New16("ab", 0), New16("ab", 200)})
    EXPECT_FALSE(Decode(Voc(blocks + Zeros(1))).good) << "blocks of " << blocks.size() << " bytes";
}
