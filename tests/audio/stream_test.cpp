// Streams without any device: settings, callbacks, buffers of the caller, and data in pieces of any size.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cmath>
#include <cstring>
#include <numbers>
#include <random>
#include <vector>

#include "tests/sweep.h"

namespace {

// A stereo frame is 4 bytes and a mono frame 2; the byte counts in the tests below rest on these
// sizes.
constexpr VYR_AudioSpec kStereo = {VYR_AUDIO_S16, 2, 44100}, kMono = {VYR_AUDIO_S16, 1, 44100};

// Owns one stream for a scope, so a test that leaves early through an ASSERT still destroys it.
// Copying is deleted because two owners would destroy the same stream twice. The conversion lets
// it stand wherever the API wants the raw pointer.
struct Stream {
  VYR_AudioStream *stream;
  Stream(VYR_AudioSpec from, VYR_AudioSpec to) : stream(VYR_CreateAudioStream(&from, &to)) { EXPECT_TRUE(stream); }
  Stream(const Stream &) = delete;
  ~Stream() { VYR_DestroyAudioStream(stream); }
  operator VYR_AudioStream *() const { return stream; }
};

// Drains the stream and checks that the read gives exactly what was announced. The 64 spare bytes
// leave room for a read that gives more than the announced amount, which a buffer of the exact
// size would hide.
std::vector<uint8_t> GetAll(VYR_AudioStream *stream) {
  std::vector<uint8_t> got(VYR_GetAudioStreamAvailable(stream) + 64);
  int length = VYR_GetAudioStreamData(stream, got.data(), int(got.size()));
  EXPECT_EQ(length, int(got.size()) - 64);
  got.resize(length);
  return got;
}

}  // namespace

TEST(AudioStream, ChecksItsSettings) {
  VYR_AudioStream *stream = VYR_CreateAudioStream(nullptr, nullptr);
  ASSERT_TRUE(stream);
  int16_t frame[3] = {};
  VYR_AudioSpec spec;
  // The stream has neither format yet, so even 4 bytes, which would be one whole stereo frame,
  // must be refused.
  EXPECT_FALSE(VYR_PutAudioStreamData(stream, frame, 4));
  EXPECT_STREQ(VYR_GetError(), "Stream has no source format");
  EXPECT_EQ(VYR_GetAudioStreamAvailable(stream), 0);
  EXPECT_FALSE(VYR_GetAudioStreamFormat(stream, nullptr, &spec));
  EXPECT_STREQ(VYR_GetError(), "Stream has no destination format");

  // Each entry is wrong in a single field, so the field named in the error message is certain.
  const struct {
    VYR_AudioSpec spec;
    const char *name;
  } specs[] = {{{0x8018, 2, 44100}, "format"},
               {{VYR_AUDIO_S16, 0, 44100}, "channels"},
               {{VYR_AUDIO_S16, 9, 44100}, "channels"},
               {{VYR_AUDIO_S16, 2, 0}, "freq"}};
  for (const auto &c : specs) {
    EXPECT_FALSE(VYR_SetAudioStreamFormat(stream, &c.spec, nullptr));
    EXPECT_EQ(VYR_GetError(), "Parameter 'src_spec->" + std::string(c.name) + "' is invalid");
    // The source is valid here and only the destination is wrong. The call must refuse both
    // together, which the check after the loop relies on: the stream still has no source format.
    EXPECT_FALSE(VYR_SetAudioStreamFormat(stream, &kStereo, &c.spec));
    EXPECT_EQ(VYR_GetError(), "Parameter 'dst_spec->" + std::string(c.name) + "' is invalid");
  }
  EXPECT_FALSE(VYR_GetAudioStreamFormat(stream, &spec, nullptr)) << "a refused call changed a side";
  ASSERT_TRUE(VYR_SetAudioStreamFormat(stream, &kStereo, &kStereo));
  // Three bytes are less than one 4-byte stereo frame.
  EXPECT_FALSE(VYR_PutAudioStreamData(stream, frame, 3));
  EXPECT_STREQ(VYR_GetError(), "Can't add partial sample frames");

  const float infinity = INFINITY;
  // The first two values lie just outside the accepted range of .01 to 100. NAN needs its own case
  // because every ordered comparison with it is false, so a plain range test may let it through.
  for (float ratio : {.009f, 100.5f, 0.f, -1.f, NAN, infinity})
    EXPECT_FALSE(VYR_SetAudioStreamFrequencyRatio(stream, ratio)) << ratio;
  // Both ends of the range are accepted. The 1 comes last so that the stream is back at the ratio
  // read below.
  for (float ratio : {.01f, 100.f, 1.f}) EXPECT_TRUE(VYR_SetAudioStreamFrequencyRatio(stream, ratio)) << ratio;
  for (float gain : {-.5f, NAN, infinity}) EXPECT_FALSE(VYR_SetAudioStreamGain(stream, gain)) << gain;
  EXPECT_EQ(VYR_GetAudioStreamFrequencyRatio(stream), 1);
  // No gain was accepted above, so this is still the gain the stream was created with.
  EXPECT_EQ(VYR_GetAudioStreamGain(stream), 1);

  EXPECT_FALSE(VYR_LockAudioStream(nullptr));
  // Failure is -1 and not 0, since 0 is a proper answer for an empty stream.
  EXPECT_EQ(VYR_GetAudioStreamQueued(nullptr), -1);
  EXPECT_EQ(VYR_GetAudioStreamAvailable(nullptr), -1);
  EXPECT_EQ(VYR_GetAudioStreamData(stream, nullptr, 4), -1);
  EXPECT_EQ(VYR_GetAudioStreamData(stream, frame, -4), -1);
  VYR_DestroyAudioStream(stream);
}

TEST(AudioStream, KeepsChannelMapsThatMeanSomething) {
  Stream stream(kStereo, kMono);
  const int identity[] = {0, 1}, swapped[] = {1, 0, 2}, wrong[] = {2, 0};
  int count;
  EXPECT_TRUE(VYR_SetAudioStreamInputChannelMap(stream, identity, 2));
  // A map that changes nothing reads back as null, yet the count is still filled in with the
  // number of channels.
  EXPECT_EQ(VYR_GetAudioStreamInputChannelMap(stream, &count), nullptr);
  EXPECT_EQ(count, 2);
  // Only the first two entries, {1, 0}, are used here. The next call passes the same array with a
  // count of 3, which doesn't fit a stereo source.
  EXPECT_TRUE(VYR_SetAudioStreamInputChannelMap(stream, swapped, 2));
  EXPECT_FALSE(VYR_SetAudioStreamInputChannelMap(stream, swapped, 3));
  EXPECT_STREQ(VYR_GetError(), "Wrong number of channels");
  // The entry 2 is out of range: a stereo source has channels 0 and 1 only.
  EXPECT_FALSE(VYR_SetAudioStreamInputChannelMap(stream, wrong, 2));
  EXPECT_STREQ(VYR_GetError(), "Invalid channel mapping");
  // The two refused calls must have left {1, 0} in place. The returned array belongs to the
  // caller, who frees it.
  int *map = VYR_GetAudioStreamInputChannelMap(stream, nullptr);
  ASSERT_TRUE(map);
  EXPECT_EQ(map[0], 1);
  VYR_FreeMemory(map);
  EXPECT_TRUE(VYR_SetAudioStreamFormat(stream, &kMono, nullptr));
  EXPECT_EQ(VYR_GetAudioStreamInputChannelMap(stream, &count), nullptr) << "a map for two channels outlived them";
  EXPECT_EQ(count, 1);
}

TEST(AudioStream, HandsBuffersBackOnce) {
  // Declared outside the inner scope, like the buffers, because the stream's destructor still
  // reports into it.
  std::vector<std::pair<const void *, int>> returned;
  auto complete = [](void *list, const void *buffer, int length) {
    static_cast<decltype(returned) *>(list)->emplace_back(buffer, length);
  };
  int16_t a[100] = {}, b[50] = {}, got[120];
  {
    Stream stream(kMono, kMono);
    // An empty put has nothing to wait for, so its buffer comes back before the call returns.
    EXPECT_TRUE(VYR_PutAudioStreamDataNoCopy(stream, a, 0, complete, &returned));
    ASSERT_EQ(returned.size(), 1u);
    // Three bytes are one and a half mono frames. A refused put must not call back: the count of
    // returned buffers is still 1 further down.
    EXPECT_FALSE(VYR_PutAudioStreamDataNoCopy(stream, a, 3, complete, &returned));
    EXPECT_TRUE(VYR_PutAudioStreamDataNoCopy(stream, a, sizeof a, complete, &returned));
    EXPECT_TRUE(VYR_PutAudioStreamDataNoCopy(stream, b, sizeof b, complete, &returned));
    EXPECT_TRUE(VYR_PutAudioStreamDataNoCopy(stream, b, sizeof b, nullptr, nullptr));
    // 200 bytes of a and twice 100 bytes of b.
    EXPECT_EQ(VYR_GetAudioStreamQueued(stream), 400);
    EXPECT_EQ(returned.size(), 1u);
    // 240 bytes use up the 200 of a and 40 of the first b. So a comes back, while b stays with the
    // stream because 60 of its bytes are unread.
    EXPECT_EQ(VYR_GetAudioStreamData(stream, got, sizeof got), 240);
    ASSERT_EQ(returned.size(), 2u);
    EXPECT_EQ(returned[1], std::make_pair(static_cast<const void *>(a), 200));
    // Clearing returns the half-read b. The second put of b had no callback, so the list grows by
    // one, not two.
    VYR_ClearAudioStream(stream);
    EXPECT_EQ(returned.size(), 3u);
    EXPECT_EQ(VYR_GetAudioStreamQueued(stream), 0);
    // Left in the queue on purpose: destroying the stream at the end of the scope must hand it
    // back as the fourth entry.
    EXPECT_TRUE(VYR_PutAudioStreamDataNoCopy(stream, a, sizeof a, complete, &returned));
  }
  EXPECT_EQ(returned.size(), 4u);
}

// A callback that puts the same buffer again, as a loop does, while the stream is read, cleared and destroyed.
TEST(AudioStream, SurvivesCallbacksThatPutAgain) {
  static VYR_AudioStream *stream;
  static int16_t buffer[10];
  static bool taken;
  // A lambda without captures turns into a plain function pointer, so all it touches is static.
  // That also lets it name itself when it puts the buffer again.
  static VYR_AudioStreamDataCompleteCallback again = [](void *, const void *, int) {
    taken = VYR_PutAudioStreamDataNoCopy(stream, buffer, sizeof buffer, again, nullptr);
  };
  stream = VYR_CreateAudioStream(&kMono, &kMono);
  ASSERT_TRUE(VYR_PutAudioStreamDataNoCopy(stream, buffer, sizeof buffer, again, nullptr));
  int16_t got[64];
  // There is room for 128 bytes, but each read gives the 20 that were queued when it began. If it
  // also took what the callback puts meanwhile, the loop would feed itself until the room was
  // full.
  for (int i = 0; i < 5; ++i) EXPECT_EQ(VYR_GetAudioStreamData(stream, got, sizeof got), 20);
  VYR_ClearAudioStream(stream);
  // Clearing drops the old buffer, whose callback queues it anew, so 20 bytes remain. A clear that
  // went on until the queue was empty would never end.
  EXPECT_EQ(VYR_GetAudioStreamQueued(stream), 20);
  EXPECT_TRUE(taken);
  // The callback runs once more during destruction, and this time its put must be refused.
  VYR_DestroyAudioStream(stream);
  EXPECT_FALSE(taken) << "nobody would hand that buffer back";
}

// When a buffer comes back, the stream is still being read or cleared.
TEST(AudioStream, MayBeChangedOrDestroyedWhenABufferComesBack) {
  // A bare pointer and not a Stream, because the last callback destroys it and a second
  // destruction would follow at the end of the scope.
  static VYR_AudioStream *stream;
  constexpr VYR_AudioSpec kHalf = {VYR_AUDIO_S16, 2, 22050};
  constexpr int kSwapped[] = {1, 0};
  const int16_t frames[] = {1, 2, 3, 4, 5, 6, 7, 8};
  int16_t got[64];
  stream = VYR_CreateAudioStream(&kStereo, &kHalf);
  EXPECT_TRUE(VYR_SetAudioStreamOutputChannelMap(stream, kSwapped, 2));
  // Drops the output map while the read that triggered the callback may still have frames to
  // convert with it.
  auto change = [](void *, const void *, int) { VYR_SetAudioStreamOutputChannelMap(stream, nullptr, 2); };
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(VYR_PutAudioStreamDataNoCopy(stream, frames, sizeof frames, change, nullptr));
    VYR_FlushAudioStream(stream);
  }
  // Two puts of 4 frames make 8 at 44100 Hz, which become 4 at 22050 Hz, or 16 bytes.
  EXPECT_EQ(VYR_GetAudioStreamData(stream, got, sizeof got), 16);
  auto destroy = [](void *, const void *, int) { VYR_DestroyAudioStream(stream); };
  EXPECT_TRUE(VYR_PutAudioStreamDataNoCopy(stream, frames, sizeof frames, destroy, nullptr));
  // The stream is destroyed inside this call, which must still return true without touching it
  // again. Nothing may use the pointer afterwards.
  EXPECT_TRUE(VYR_ClearAudioStream(stream));
}

TEST(AudioStream, TellsCallbacksWhatIsMissing) {
  struct Amounts {
    int additional = 0, total = 0, calls = 0;
  } get, put;
  auto remember = [](void *userdata, VYR_AudioStream *, int additional, int total) {
    auto &amounts = *static_cast<Amounts *>(userdata);
    amounts = {additional, total, amounts.calls + 1};
  };
  int16_t data[2000] = {};
  {
    Stream stream(kStereo, kStereo);
    VYR_SetAudioStreamGetCallback(stream, remember, &get);
    VYR_SetAudioStreamPutCallback(stream, remember, &put);
    // 403 bytes hold only 100 whole frames, so the callback hears of 400. With an empty queue, all
    // of them are missing.
    EXPECT_EQ(VYR_GetAudioStreamData(stream, data, 403), 0);
    EXPECT_EQ(get.additional, 400);
    EXPECT_EQ(get.total, 400);
    VYR_PutAudioStreamData(stream, data, 120);
    EXPECT_EQ(put.total, 120);
    EXPECT_EQ(VYR_GetAudioStreamData(stream, data, 400), 120);
    // 120 of the 400 bytes were queued, which leaves 280 to ask for.
    EXPECT_EQ(get.additional, 280);
    EXPECT_EQ(get.total, 400);
  }
  // What the callback is asked for is enough, at any rate.
  auto supply = [](void *userdata, VYR_AudioStream *stream, int additional, int) {
    // The amount is counted in bytes of the source format, so it can be put back as it is.
    std::vector<uint8_t> silence(additional);
    VYR_PutAudioStreamData(stream, silence.data(), additional);
    *static_cast<int *>(userdata) += additional;
  };
  for (int rate : {8000, 44100, 48000, 96000, 192000}) {
    int supplied = 0;
    Stream stream({VYR_AUDIO_S16, 2, rate}, kStereo);
    VYR_SetAudioStreamGetCallback(stream, supply, &supplied);
    // No read may come up short, even one of a single frame. The reads grow from 1 to 200 frames,
    // 20100 in all.
    for (int i = 1; i <= 200; ++i) ASSERT_EQ(VYR_GetAudioStreamData(stream, data, i * 4), i * 4) << rate;
    // At 8000 Hz, 20100 output frames need about 3646 input frames. The narrow tolerance shows
    // that the requests don't pile up a surplus: one frame too many in each of the 200 calls would
    // miss it by far.
    EXPECT_NEAR(supplied / 4, 20100. * rate / 44100, 8) << rate;
  }
}

TEST(AudioStream, TakesPlanarData) {
  const int16_t a[] = {1, 2, 3}, b[] = {4, 5, 6};
  // Three pointers for a stream of four channels: the null one and the fourth, which is not given
  // at all, must both come out silent.
  const void *channels[] = {a, nullptr, b};
  Stream stream({VYR_AUDIO_S16, 4, 8000}, {VYR_AUDIO_S16, 4, 8000});
  ASSERT_TRUE(VYR_PutAudioStreamPlanarData(stream, channels, 3, 3));
  int16_t got[12];
  ASSERT_EQ(VYR_GetAudioStreamData(stream, got, sizeof got), 24);
  const int16_t expected[] = {1, 0, 4, 0, 2, 0, 5, 0, 3, 0, 6, 0};
  EXPECT_EQ(memcmp(got, expected, sizeof got), 0);

  // Silence is 0x80 in unsigned 8-bit audio, so filling a missing channel with zero bytes would be
  // wrong here.
  Stream bytes({VYR_AUDIO_U8, 2, 8000}, {VYR_AUDIO_U8, 2, 8000});
  std::vector<uint8_t> left(5000, 7);
  const void *one[] = {left.data()};
  ASSERT_TRUE(VYR_PutAudioStreamPlanarData(bytes, one, 1, 5000));
  std::vector<uint8_t> all = GetAll(bytes);
  ASSERT_EQ(all.size(), 10000u);
  for (size_t i = 0; i < all.size(); ++i) ASSERT_EQ(all[i], i % 2 ? 0x80 : 7);
  // Sizes that once wrapped and wrote over the stack.
  EXPECT_FALSE(VYR_PutAudioStreamPlanarData(stream, channels, 3, 0x20000001));

  // The only channel is null, so there is no data to take, and three frames of silence must be
  // queued all the same.
  Stream mono(kMono, kMono);
  const void *nothing[] = {nullptr};
  EXPECT_TRUE(VYR_PutAudioStreamPlanarData(mono, nothing, 1, 3)) << VYR_GetError();
  EXPECT_EQ(VYR_GetAudioStreamAvailable(mono), 3 * int(VYR_AUDIO_FRAMESIZE(kMono)));
}

TEST(AudioStream, HoldsFramesBackUntilItIsFlushed) {
  Stream stream({VYR_AUDIO_F32, 1, 22050}, {VYR_AUDIO_F32, 1, 44100});
  std::vector<float> ones(100, 1);
  // 24 bytes are 6 frames, all held back because the resampler needs the frames that follow them.
  VYR_PutAudioStreamData(stream, ones.data(), 24);
  EXPECT_EQ(VYR_GetAudioStreamAvailable(stream), 0);
  VYR_PutAudioStreamData(stream, ones.data(), 376);
  // Of 100 frames in, the last 6 are held, and the other 94 give two output frames each of 4
  // bytes. Flushing says that nothing follows, and releases the rest.
  EXPECT_EQ(VYR_GetAudioStreamAvailable(stream), 94 * 2 * 4);
  VYR_FlushAudioStream(stream);
  EXPECT_EQ(VYR_GetAudioStreamAvailable(stream), 100 * 2 * 4);
  EXPECT_EQ(GetAll(stream).size(), 800u);
}

TEST(AudioStream, ReproducesASineAtAnotherRate) {
  const struct {
    int from, to;
    double error;
  } cases[] = {
      {44100, 48000, 2e-4}, {48000, 44100, 2e-4}, {22050, 44100, 2e-4}, {44100, 44100, 1e-7}, {96000, 8000, 2e-4}};
  for (const auto &c : cases) {
    // The product starts with a double, so the large values of i can't overflow an int.
    auto sine = [](int i, int rate) { return float(.5 * sin(2 * std::numbers::pi * 997 * i / rate)); };
    // One second of sound, so the output must be exactly as many frames as its rate.
    std::vector<float> in(c.from);
    for (int i = 0; i < c.from; ++i) in[i] = sine(i, c.from);
    VYR_AudioSpec from = {VYR_AUDIO_F32, 1, c.from}, to = {VYR_AUDIO_F32, 1, c.to};
    uint8_t *out;
    int length;
    ASSERT_TRUE(VYR_ConvertAudioSamples(&from, reinterpret_cast<uint8_t *>(in.data()), c.from * 4, &to, &out, &length));
    ASSERT_EQ(length, c.to * 4);
    auto *samples = reinterpret_cast<float *>(out);
    // The ends are left out: the input stops there while the ideal sine goes on, so the samples
    // next to them may differ.
    for (int i = 10; i < c.to - 10; ++i)
      ASSERT_NEAR(samples[i], sine(i, c.to), c.error) << c.from << " " << c.to << " " << i;
    VYR_FreeMemory(out);
  }
}

// The same bits from every processor and build: the sums are made in one order, with the same roundings.
TEST(AudioStream, GivesTheSameSamplesEverywhere) {
  std::vector<uint8_t> in(6000);
  // A fixed pattern made by integer arithmetic, the same on every machine. 6000 bytes are whole
  // frames for 1, 2 and 6 channels.
  for (size_t i = 0; i < in.size(); ++i) in[i] = uint8_t(i * i >> 3);
  uint32_t crc = 0;
  for (int channels : {1, 2, 6}) {
    // The byte order is spelled out on both sides, so the checksum doesn't depend on that of the
    // machine. The three channel counts cover widening to stereo, keeping it and mixing down to
    // it.
    const VYR_AudioSpec from = {VYR_AUDIO_S16LE, channels, 44100}, to = {VYR_AUDIO_S32LE, 2, 48000};
    uint8_t *out;
    int length;
    ASSERT_TRUE(VYR_ConvertAudioSamples(&from, in.data(), int(in.size()), &to, &out, &length));
    crc = VYR_ComputeCRC32(crc, out, length);
    VYR_FreeMemory(out);
  }
  // One checksum runs over all three results, so a single differing bit changes it. A deliberate
  // change to the conversion changes it too.
  EXPECT_EQ(crc, 0x7d3119eau);
}

// One stream gets segments of different kinds in pieces of any size, and is read in others. What comes out must be what
// each segment gives in one go.
TEST(AudioStream, GivesTheSameInPiecesAsAtOnce) {
  constexpr VYR_AudioFormat kFormats[] = {VYR_AUDIO_U8,    VYR_AUDIO_S8,    VYR_AUDIO_S16LE, VYR_AUDIO_S16BE,
                                          VYR_AUDIO_S32LE, VYR_AUDIO_S32BE, VYR_AUDIO_F32LE, VYR_AUDIO_F32BE};
  // 44100 is listed twice to make segments that need no resampling more frequent.
  constexpr int kRates[] = {8000, 22050, 44100, 44100, 48000, 96000};
  for (unsigned seed = 0; seed < 60; ++seed) {
    std::mt19937 random(seed);
    // The standard fixes the output of mt19937 but not that of its distributions, so a plain
    // remainder lets a failing seed replay with any library.
    auto pick = [&](int limit) { return int(random() % limit); };
    auto pick_spec = [&] { return VYR_AudioSpec{kFormats[pick(8)], 1 + pick(8), kRates[pick(6)]}; };
    // Gives both streams the same random map or none, with entries from -1 to channels - 1. The
    // setter is a parameter, so this serves input and output maps.
    auto set_map = [&](VYR_AudioStream *a, VYR_AudioStream *b, auto set, int channels) {
      int map[8];
      for (int &entry : map) entry = pick(channels + 1) - 1;
      bool none = pick(2);
      ASSERT_TRUE(set(a, none ? nullptr : map, channels) && set(b, none ? nullptr : map, channels)) << VYR_GetError();
    };
    const VYR_AudioSpec to = pick_spec();
    Stream pieces(to, to);
    std::vector<uint8_t> expected, got;
    auto get = [&](int length) {
      std::vector<uint8_t> part(length + 1);  // at any alignment
      int count = VYR_GetAudioStreamData(pieces, &part[length % 2], length);
      ASSERT_GE(count, 0);
      got.insert(got.end(), part.begin() + length % 2, part.begin() + length % 2 + count);
    };
    for (int segment = 0; segment < 6; ++segment) {
      const VYR_AudioSpec from = pick_spec();
      // A fresh stream for each segment is the reference: same settings, but all the data in one
      // put, one flush and one read.
      Stream whole(from, to);
      // Earlier data may still be queued in the old format. A new source format must end that
      // segment as a flush does, since every reference stream is flushed.
      ASSERT_TRUE(VYR_SetAudioStreamFormat(pieces, &from, nullptr));
      set_map(pieces, whole, VYR_SetAudioStreamInputChannelMap, from.channels);
      if (pick(2)) {  // these count when data is read
        // All earlier output has to be read before the settings change. Otherwise it would come
        // out with the new ratio, gain or map, while the expected bytes were made with the old
        // ones.
        VYR_FlushAudioStream(pieces);
        while (VYR_GetAudioStreamAvailable(pieces)) get(1 + pick(100000));
        const float ratio = pick(2) ? 1 : .25f + float(pick(1000)) / 300, gain = pick(2) ? 1 : .5f;
        VYR_SetAudioStreamFrequencyRatio(pieces, ratio);
        VYR_SetAudioStreamGain(pieces, gain);
        // Passes the same stream twice, because the reference takes its output map from this one
        // just below.
        set_map(pieces, pieces, VYR_SetAudioStreamOutputChannelMap, to.channels);
      }
      // Copied for every segment, not only after a change, because settings made for an earlier
      // segment still apply to this one.
      int *map = VYR_GetAudioStreamOutputChannelMap(pieces, nullptr);
      VYR_SetAudioStreamOutputChannelMap(whole, map, to.channels);
      VYR_FreeMemory(map);
      VYR_SetAudioStreamFrequencyRatio(whole, VYR_GetAudioStreamFrequencyRatio(pieces));
      VYR_SetAudioStreamGain(whole, VYR_GetAudioStreamGain(pieces));

      const int frame = VYR_AUDIO_FRAMESIZE(from);
      std::vector<uint8_t> data((1 + pick(12000)) * frame);
      for (size_t i = 0; i < data.size(); ++i) data[i] = uint8_t(random());
      // Random bytes will do for integers, but as floats they could be NaN or huge. They are
      // replaced by samples from -1000 / 1100 to 999 / 1100, about -.91 to .91.
      if (from.format & VYR_AUDIO_MASK_FLOAT)
        for (size_t i = 0; i < data.size(); i += 4) {
          float sample = float(int(random() % 2000) - 1000) / 1100;
          uint32_t bits;
          memcpy(&bits, &sample, 4);
          // VYR_AUDIO_F32 is the machine's own byte order, so the other float format needs its
          // bytes swapped.
          if (from.format != VYR_AUDIO_F32) bits = __builtin_bswap32(bits);
          memcpy(&data[i], &bits, 4);
        }
      // No callback is needed: the stream is read to its end while the data is still alive.
      ASSERT_TRUE(VYR_PutAudioStreamDataNoCopy(whole, data.data(), int(data.size()), nullptr, nullptr));
      VYR_FlushAudioStream(whole);
      std::vector<uint8_t> all = GetAll(whole);
      expected.insert(expected.end(), all.begin(), all.end());

      const int most = pick(3) ? 300 : 5000;
      for (size_t done = 0; done < data.size();) {
        // Always whole frames: the data is a multiple of the frame size, and so is what remains
        // after each piece.
        const int length = int(std::min<size_t>((1 + pick(most)) * frame, data.size() - done));
        if (pick(5)) {
          ASSERT_TRUE(VYR_PutAudioStreamData(pieces, &data[done], length));
        } else {
          const int offset = pick(2);  // at any alignment
          // The stream borrows these bytes for an unknown time, so they live on the heap, and the
          // callback deletes the vector when the stream hands them back.
          auto *copy = new std::vector<uint8_t>(data.begin() + done, data.begin() + done + length);
          copy->insert(copy->begin(), offset, 0);
          auto release = [](void *copy, const void *, int) { delete static_cast<std::vector<uint8_t> *>(copy); };
          ASSERT_TRUE(VYR_PutAudioStreamDataNoCopy(pieces, copy->data() + offset, length, release, copy));
        }
        done += length;
        if (pick(2)) get(pick(most * 8));
      }
    }
    VYR_FlushAudioStream(pieces);
    while (VYR_GetAudioStreamAvailable(pieces)) get(1 + pick(100000));
    // Must come first, since the comparison below walks both vectors by the length of one.
    ASSERT_EQ(got.size(), expected.size()) << "seed " << seed;
    // Comparing positions rather than contents makes a failure print the index of the first wrong
    // byte.
    ASSERT_EQ(std::mismatch(got.begin(), got.end(), expected.begin()).first - got.begin(), ptrdiff_t(got.size()))
        << "seed " << seed;
  }
}

// The widest steps that the settings allow: what can be got is got, in little memory.
TEST(AudioStream, StaysSaneAtExtremeRates) {
  const int rates[] = {1, 7, 8000, 192000, INT32_MAX};
  std::vector<uint8_t> data(70000, 0x90), out(1 << 20);
  for (int from : rates)
    for (int to : rates)
      for (float ratio : {.01f, 1.f, 100.f}) {
        Stream stream({VYR_AUDIO_U8, 1, from}, {VYR_AUDIO_F32, 8, to});
        VYR_SetAudioStreamFrequencyRatio(stream, ratio);
        for (int i = 0; i < 3; ++i) ASSERT_TRUE(VYR_PutAudioStreamData(stream, data.data(), int(data.size())));
        VYR_FlushAudioStream(stream);
        const int available = VYR_GetAudioStreamAvailable(stream);
        // From 1 Hz to INT32_MAX Hz the true size is far beyond an int and must not wrap to a
        // negative one. The other way round, 210000 frames are less than one output frame, and
        // still something must come out.
        EXPECT_GT(available, 0);
        // The buffer holds 32768 whole frames of 32 bytes, so a read from a longer stream can fill
        // it to the last byte.
        EXPECT_EQ(VYR_GetAudioStreamData(stream, out.data(), int(out.size())), std::min(available, int(out.size())));
      }
}

TEST(AudioStream, SurvivesEveryLackOfMemory) {
  SweepAllocations([] {
    const VYR_AudioSpec to = {VYR_AUDIO_F32, 2, 48000};
    VYR_AudioStream *stream = VYR_CreateAudioStream(&kStereo, &to);
    if (!stream) return false;
    static int16_t data[20000];
    const void *planes[] = {data, data};
    const int map[] = {1, 0};
    // Starts as null because the chain below stops at its first failure, perhaps before the
    // conversion, and the pointer is freed in either case.
    uint8_t *converted = nullptr;
    int length;
    bool good = VYR_SetAudioStreamInputChannelMap(stream, map, 2) && VYR_PutAudioStreamData(stream, data, 40000) &&
                VYR_PutAudioStreamPlanarData(stream, planes, 2, 20000) && VYR_GetAudioStreamProperties(stream) &&
                VYR_ConvertAudioSamples(&kStereo, reinterpret_cast<uint8_t *>(data), 4000, &to, &converted, &length);
    // A put that fails leaves nothing behind.
    const int queued = VYR_GetAudioStreamQueued(stream);
    // Nothing was put, the first put alone (40000 bytes), or also the planar one with 20000 frames
    // of 4 bytes. Any other count would mean that part of a failed put stayed queued.
    EXPECT_TRUE(queued == 0 || queued == 40000 || queued == 120000) << queued;
    // A steady flow soon needs no more memory.
    static float got[4096];
    long requests = 0;
    for (int i = 0; i < 6 && good; ++i) {
      // The first three rounds may still allocate while the stream grows to what it needs. From
      // here on, the request count must stand still.
      if (i == 3) requests = sweep::allocator.requests;
      good = VYR_PutAudioStreamData(stream, data, 20000) &&
             VYR_PutAudioStreamDataNoCopy(stream, data, 20000, nullptr, nullptr);
      while (VYR_GetAudioStreamData(stream, got, sizeof got) > 0) continue;
    }
    // Checked only after a full run, because a failure may end the loop before the count is taken.
    if (good) EXPECT_EQ(sweep::allocator.requests, requests);
    VYR_FreeMemory(converted);
    VYR_DestroyAudioStream(stream);
    return good;
  });
}
