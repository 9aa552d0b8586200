// Conversions of whole buffers: types of samples, numbers and orders of channels, and mixing.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cmath>
#include <cstring>
#include <vector>

#include "base/bytes.h"

namespace {

// Feeds small buffers with known contents through the conversion, channel map and mixing calls and
// compares what comes out with values worked out by hand. Most tests go through Convert, which
// turns one vector into another by a pair of specs, so a case is just samples, two specs and an
// expected result. The channel map test pushes one frame through a stream instead, and the mixing
// test works in place on raw bytes that it lays out and reads back itself.
constexpr VYR_AudioFormat kFormats[] = {VYR_AUDIO_U8,    VYR_AUDIO_S8,    VYR_AUDIO_S16LE, VYR_AUDIO_S16BE,
                                        VYR_AUDIO_S32LE, VYR_AUDIO_S32BE, VYR_AUDIO_F32LE, VYR_AUDIO_F32BE};

// Out only says how the resulting bytes are viewed and has to fit the format in the second spec,
// while uint8_t gives the bare bytes: 37 samples of 16 bits come back as 74 elements. The length
// must be a multiple of sizeof(Out), since all its bytes are copied into length / sizeof(Out)
// elements. A failed conversion is reported and gives an empty vector, so the caller's comparison
// fails as well.
template <class Out, class In>
std::vector<Out> Convert(const std::vector<In> &in, VYR_AudioSpec from, VYR_AudioSpec to) {
  uint8_t *bytes;
  int length;
  if (!VYR_ConvertAudioSamples(&from, reinterpret_cast<const uint8_t *>(in.data()), int(in.size() * sizeof(In)), &to,
                               &bytes, &length)) {
    ADD_FAILURE() << VYR_GetError();
    return {};
  }
  std::vector<Out> out(length / sizeof(Out));
  memcpy(out.data(), bytes, length);
  VYR_FreeMemory(bytes);
  return out;
}

// What is stored for a sample of the machine's order.
template <class T>
T Stored(T sample, bool big_endian) {
  // Swapping bytes twice restores them, so the same call serves to store a sample and to read it
  // back.
  return big_endian ? FromBE(sample) : FromLE(sample);
}

}  // namespace

TEST(AudioFormats, HaveNamesAndSilence) {
  EXPECT_STREQ(VYR_GetAudioFormatName(VYR_AUDIO_S16BE), "VYR_AUDIO_S16BE");
  EXPECT_STREQ(VYR_GetAudioFormatName(VYR_AUDIO_F32LE), "VYR_AUDIO_F32LE");
  for (VYR_AudioFormat invalid : {0x0000u, 0x0010u, 0x8018u, 0x9008u, 0x0120u}) {
    EXPECT_STREQ(VYR_GetAudioFormatName(invalid), "VYR_AUDIO_UNKNOWN");
    VYR_AudioSpec spec = {invalid, 2, 44100};
    EXPECT_EQ(VYR_CreateAudioStream(&spec, nullptr), nullptr);
  }
  EXPECT_EQ(VYR_GetSilenceValueForFormat(VYR_AUDIO_U8), 0x80);
  EXPECT_EQ(VYR_GetSilenceValueForFormat(VYR_AUDIO_S8), 0);
}

TEST(Samples, AreRoundedToEvenAndClipped) {
  // The scale is 128 for 8 bits, 32768 for 16 and 2^31 for 32. So 0.5f / 128 is half a step of S8
  // and goes to the even 0, 1.5f / 128 goes to 2, and 1 would be 128 and is clipped to 127. U8 is
  // the same plus 128. In S32, .99999994f is 2^31 - 128 = 2147483520, which still fits and must
  // not be clipped.
  const std::vector<float> in = {1,     -1,         0.5f / 128,   1.5f / 128,   -0.5f / 128,  -500, 1e9f,
                                 0.25f, .99999994f, 0.5f / 32768, 1.5f / 32768, 2.5f / 32768, 0,    -1.5f / 128};
  const struct {
    VYR_AudioFormat format;
    std::vector<int> expected;
  } cases[] = {
      {VYR_AUDIO_S8, {127, -128, 0, 2, 0, -128, 127, 32, 127, 0, 0, 0, 0, -2}},
      {VYR_AUDIO_U8, {255, 0, 128, 130, 128, 0, 255, 160, 255, 128, 128, 128, 128, 126}},
      {VYR_AUDIO_S16, {32767, -32768, 128, 384, -128, -32768, 32767, 8192, 32767, 0, 2, 2, 0, -384}},
      {VYR_AUDIO_S32,
       {INT32_MAX, INT32_MIN, 1 << 23, 3 << 23, -(1 << 23), INT32_MIN, INT32_MAX, 1 << 29, 2147483520, 1 << 15, 3 << 15,
        5 << 15, 0, -(3 << 23)}},
  };
  for (const auto &c : cases)
    for (size_t i = 0; i < in.size(); ++i) {
      // At every place of a vector.
      std::vector<float> many(37, in[i]);
      VYR_AudioSpec from = {VYR_AUDIO_F32, 1, 8000}, to = {c.format, 1, 8000};
      std::vector<uint8_t> out = Convert<uint8_t>(many, from, to);
      // 37 is no multiple of 4, 8 or 16, so code that handles samples in such groups has a rest to
      // deal with, and each place must give the same result.
      for (size_t at = 0; at < 37; ++at) {
        // The output is bare bytes, so each format needs its own width and sign: the byte 0x80 is
        // -128 in S8 but 128 in U8.
        int got = c.format == VYR_AUDIO_S8    ? int8_t(out[at])
                  : c.format == VYR_AUDIO_U8  ? out[at]
                  : c.format == VYR_AUDIO_S16 ? LoadWord<int16_t>(&out[2 * at])
                                              : LoadWord<int32_t>(&out[4 * at]);
        ASSERT_EQ(got, c.expected[i]) << VYR_GetAudioFormatName(c.format) << " of " << in[i] << " at " << at;
      }
    }
}

TEST(Samples, SurviveTheWayThroughAnyWiderFormat) {
  std::vector<int16_t> all(65536);
  for (int i = 0; i < 65536; ++i) all[i] = int16_t(i);
  const VYR_AudioSpec shorts = {VYR_AUDIO_S16, 1, 8000};
  for (VYR_AudioFormat format : kFormats) {
    // Eight bits can't hold 65536 different samples. All other formats can, floats too, as their
    // 24 significant bits hold any 16-bit integer exactly.
    if (VYR_AUDIO_BITSIZE(format) < 16) continue;
    VYR_AudioSpec other = {format, 1, 8000};
    EXPECT_EQ(Convert<int16_t>(Convert<uint8_t>(all, shorts, other), other, shorts), all)
        << VYR_GetAudioFormatName(format);
  }
}

TEST(Samples, KeepAllBitsWhenOnlyTheirOrderChanges) {
  // Whichever order the machine has, at least one of these samples needs more than 24 significant
  // bits, so a detour through floats would change its lowest ones.
  const std::vector<uint32_t> in = {0x01020304, 0x7FFFFFFF, 0x80000001};
  const VYR_AudioSpec little = {VYR_AUDIO_S32LE, 1, 8000}, big = {VYR_AUDIO_S32BE, 1, 8000};
  EXPECT_EQ(Convert<uint32_t>(in, little, big), (std::vector<uint32_t>{0x04030201, 0xFFFFFF7F, 0x01000080}));
}

// The expected values come from the meaning of the channels, the loops from a table.
TEST(Channels, AreMixedByTheirMeaning) {
  // The sizes of the two vectors are the numbers of channels. A single 1 among zeros shows one
  // factor of the mix by itself, and different values show where each channel goes: from 5 to 6
  // channels the third moves to the fourth place and leaves the third silent.
  const struct {
    std::vector<float> in, out;
  } cases[] = {
      {{.5f}, {.5f, .5f}},
      {{1, 0}, {.5f}},
      {{.25f, .5f}, {.25f, .5f, 0, 0, 0, 0, 0, 0}},
      {{0, 0, 1, 0, 0, 0}, {.20818181f, .20818181f}},
      {{0, 0, 0, 1, 0, 0}, {.09090909f, .09090909f}},
      {{0, 0, 1, 0}, {0, 0, 0, 0, .5f, .796f, 0}},
      {{0, 0, 0, 0, 1, 0, 0, 0}, {0, 0, 0, 0, .288f, .459f, 0}},
      {{.1f, .2f, .3f, .4f, .5f}, {.1f, .2f, 0, .3f, .4f, .5f}},
  };
  for (const auto &c : cases) {
    // Many frames: over the end of vectors and pieces.
    std::vector<float> in, expected;
    for (int i = 0; i < 1111; ++i) {
      in.insert(in.end(), c.in.begin(), c.in.end());
      expected.insert(expected.end(), c.out.begin(), c.out.end());
    }
    VYR_AudioSpec from = {VYR_AUDIO_F32, int(c.in.size()), 8000}, to = {VYR_AUDIO_F32, int(c.out.size()), 8000};
    EXPECT_EQ(Convert<float>(in, from, to), expected) << c.in.size() << " to " << c.out.size();
  }
}

// Full scale in all channels must not become louder when channels are folded together.
TEST(Channels, NeverClipWhenFolded) {
  // With all inputs at 1, each output is the sum of the factors that lead to it. The limit leaves
  // 0.2% for factors that don't add up to exactly 1.
  for (int from = 2; from <= 8; ++from)
    for (int to = 1; to < from; ++to)
      for (float sample :
           Convert<float>(std::vector<float>(from, 1), {VYR_AUDIO_F32, from, 8000}, {VYR_AUDIO_F32, to, 8000}))
        EXPECT_LE(sample, 1.002f) << from << " to " << to;
}

TEST(ChannelMaps, ApplyOnBothSides) {
  struct Case {
    std::vector<int> input, output;
    std::vector<uint8_t> expected;
  };
  const std::vector<uint8_t> frame = {10, 20, 30};
  // Entry i of a map names the channel that is moved to place i, and -1 makes it silent, which is
  // 0x80 in U8. An empty map here is passed as null. With {1, 2, 0} on both sides, 10 20 30
  // becomes 20 30 10 and then 30 10 20.
  const Case cases[] = {
      {{}, {}, {10, 20, 30}},
      {{1, 0, 2}, {}, {20, 10, 30}},
      {{}, {2, 1, -1}, {30, 20, 0x80}},
      // Equal maps don't cancel each other: two turns by one channel are a turn by two.
      {{1, 2, 0}, {1, 2, 0}, {30, 10, 20}},
      {{-1, 1, 2}, {-1, 1, 2}, {0x80, 20, 30}},
      {{1, 0, 2}, {1, 0, 2}, {10, 20, 30}},
  };
  const VYR_AudioSpec spec = {VYR_AUDIO_U8, 3, 8000};
  for (const Case &c : cases) {
    VYR_AudioStream *stream = VYR_CreateAudioStream(&spec, &spec);
    ASSERT_TRUE(VYR_SetAudioStreamInputChannelMap(stream, c.input.empty() ? nullptr : c.input.data(), 3));
    ASSERT_TRUE(VYR_SetAudioStreamOutputChannelMap(stream, c.output.empty() ? nullptr : c.output.data(), 3));
    ASSERT_TRUE(VYR_PutAudioStreamData(stream, frame.data(), 3));
    std::vector<uint8_t> got(3);
    ASSERT_EQ(VYR_GetAudioStreamData(stream, got.data(), 3), 3);
    EXPECT_EQ(got, c.expected);
    VYR_DestroyAudioStream(stream);
  }
}

TEST(Mixing, AddsAndClips) {
  // Mixes 41 equal samples, checks that all came out alike and returns the first as a double,
  // which holds any 32-bit integer or float exactly.
  auto mix = [](VYR_AudioFormat format, double to, double from, float volume) {
    const int size = VYR_AUDIO_BYTESIZE(format), count = 41;
    const bool big = format & VYR_AUDIO_MASK_BIG_ENDIAN;
    std::vector<uint8_t> destination(count * size + 1, 0xAA), source(count * size + 1, 0x55);
    auto store = [&](uint8_t *at, double value) {
      // By way of int, because a negative double can't be converted to an unsigned type directly:
      // -100 becomes the byte 0x9C.
      if (size == 1)
        *at = uint8_t(int(value));
      else if (size == 2)
        StoreWord(at, Stored(int16_t(value), big));
      else if (format & VYR_AUDIO_MASK_FLOAT)
        StoreWord(at, Stored(std::bit_cast<uint32_t>(float(value)), big));
      else
        StoreWord(at, Stored(int32_t(value), big));
    };
    for (int i = 0; i < count; ++i) store(&destination[i * size], to), store(&source[i * size], from);
    // A partial sample at the end is left alone.
    EXPECT_TRUE(VYR_MixAudio(destination.data(), source.data(), format, uint32_t(count * size + (size > 1)), volume));
    EXPECT_EQ(destination.back(), 0xAA);
    for (int i = 1; i < count; ++i) EXPECT_EQ(memcmp(&destination[i * size], &destination[0], size), 0);
    const uint8_t *at = destination.data();
    if (size == 1) return format == VYR_AUDIO_U8 ? double(*at) : double(int8_t(*at));
    if (size == 2) return double(Stored(LoadWord<int16_t>(at), big));
    if (format & VYR_AUDIO_MASK_FLOAT) return double(std::bit_cast<float>(Stored(LoadWord<uint32_t>(at), big)));
    return double(Stored(LoadWord<int32_t>(at), big));
  };
  // U8 is mixed around 128: 200 and 250 are 72 and 122, their sum 194 is over 127 and gives 255.
  // With the volume 1e9f, -5 becomes 506, so a sample of 1 adds 511 at most. Half of -1 adds
  // nothing to 5.
  const struct {
    VYR_AudioFormat format;
    double to, from;
    float volume;
    double expected;
  } cases[] = {
      {VYR_AUDIO_U8, 200, 250, 1, 255},
      {VYR_AUDIO_U8, 10, 0, 1, 0},
      {VYR_AUDIO_U8, 128, 228, 2, 255},  // louder than full scale clips, it once wrapped
      {VYR_AUDIO_S8, 0, -100, 3, -128},
      {VYR_AUDIO_S8, 100, 100, 1, 127},
      {VYR_AUDIO_S16LE, 30000, 10000, 1, 32767},
      {VYR_AUDIO_S16BE, 5, -1, .5f, 5},
      {VYR_AUDIO_S16BE, 0, 30000, 2, 32767},
      {VYR_AUDIO_S16LE, -5, 1, 1e9f, 506},
      {VYR_AUDIO_S32LE, 2147483647, 1, 1, 2147483647},
      {VYR_AUDIO_S32BE, -2147483648., -1, 1, -2147483648.},
      {VYR_AUDIO_S32BE, 100, 1000, .25f, 350},
      {VYR_AUDIO_F32LE, .75, .5, 1, 1},
      {VYR_AUDIO_F32BE, .75, .25, .5, .875},
      {VYR_AUDIO_F32BE, -.9f, -.5, 1, -1},
      {VYR_AUDIO_F32LE, .25, 1, .003f, .25},  // too soft to count
  };
  for (const auto &c : cases)
    EXPECT_EQ(mix(c.format, c.to, c.from, c.volume), c.expected)
        << VYR_GetAudioFormatName(c.format) << " " << c.from << " x " << c.volume << " + " << c.to;
  uint8_t byte = 0;
  EXPECT_FALSE(VYR_MixAudio(&byte, &byte, 0x8018, 1, 1));
  EXPECT_STREQ(VYR_GetError(), "VYR_MixAudio(): unknown audio format");
}
