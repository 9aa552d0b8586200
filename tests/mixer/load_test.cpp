// Loading: where the data stays, who closes what, and decoding without a mixer.
#include <cmath>

#include "mix_sounds.h"
#include "sound_files.h"
#include "tests/sweep.h"

namespace {

using Loading = MixerTest;

// A sound of 100 frames between two tags.
Bytes Tagged() {
  // A frame of 15 bytes: 4 for the name, 4 for the size, 3 zeros and 4 of text. The size in the
  // tag's header has 7 bits to a byte, so a single char is enough below 128. The 200 in the
  // sound's header are 100 frames of 2 bytes, which keeps the 128 bytes of the last tag from being
  // heard.
  const Bytes frames = "TIT2" + BE(5, 4) + Zeros(3) + "Name";
  return "ID3" + Bytes("\3\0\0\0\0\0", 6) + char(frames.size()) + frames + ".snd" + BE(24, 4) + BE(200, 4) + BE(3, 4) +
         BE(kRate, 4) + BE(1, 4) + Count16(1, 100, true) + "TAG" + Zeros(125);
}

// Asks for 20 frames more than there are, so that a tag played as sound would show. Whole numbers
// divided by 32768 are exact in a float, so they can be compared without a tolerance.
void ExpectCount(MIX_Mixer *mixer, const char *how) {
  int heard;
  const Samples samples = Generate(mixer, 120, &heard);
  EXPECT_EQ(heard, 100) << how;
  for (int i = 0; i < 100; ++i) ASSERT_EQ(samples[i] * 32768, i + 1) << how;
}

// Takes the sound over and destroys it, so callers can pass the result of a load directly. The
// second round shows that it can be played again from its start.
void ExpectSound(MIX_Mixer *mixer, MIX_Audio *audio, const char *how) {
  ASSERT_TRUE(audio) << how << ": " << VYR_GetError();
  EXPECT_EQ(MIX_GetAudioDuration(audio), 100) << how;
  MIX_Track *track = MIX_CreateTrack(mixer);
  ASSERT_TRUE(MIX_SetTrackAudio(track, audio)) << how << ": " << VYR_GetError();
  for (int round = 0; round < 2; ++round) {
    ASSERT_TRUE(MIX_PlayTrack(track, 0)) << how << ": " << VYR_GetError();
    ExpectCount(mixer, how);
  }
  MIX_DestroyTrack(track);
  MIX_DestroyAudio(audio);
}

// For streams that read the memory of a `Source` in their own way.
template <typename Source>
VYR_IOStreamInterface OverMemory() {
  // Leaves reading and closing to the caller. Any Source will do that has a stream called memory,
  // which also keeps the place.
  VYR_IOStreamInterface functions;
  VYR_INIT_INTERFACE(&functions);
  functions.size = [](void *source) { return VYR_GetIOSize(static_cast<Source *>(source)->memory); };
  functions.seek = [](void *source, int64_t offset, int whence) {
    return VYR_SeekIO(static_cast<Source *>(source)->memory, offset, whence);
  };
  return functions;
}

// A stream that counts how often it is closed, and that can't be read at a place, which others may lie behind. It gives
// little at a time, and sometimes nothing yet.
VYR_IOStream *OpenCounted(const Bytes &bytes, int *closed, const int64_t *broken = nullptr) {
  // The functions can't capture anything, so all they need comes along in here. It is made with
  // new and belongs to the stream.
  struct Source {
    VYR_IOStream *memory;
    int *closed;
    const int64_t *broken;
    int reads = 0;
  };
  VYR_IOStreamInterface functions = OverMemory<Source>();
  functions.read = [](void *userdata, void *buffer, size_t size, VYR_IOStatus *status) {
    auto source = static_cast<Source *>(userdata);
    const int64_t place = VYR_TellIO(source->memory);
    // With 50, reads that begin at 50 to 149 fail and those from 150 on work again, so a decoder
    // that skips the gap would be caught. INT64_MAX means never: no place gets there, and the sum
    // isn't worked out then.
    if (source->broken && place >= *source->broken && place < *source->broken + 100)
      return *status = VYR_IO_STATUS_ERROR, size_t{0};
    // Gives 7 bytes at most, and nothing at each hundredth call.
    const size_t got = ++source->reads % 100 ? VYR_ReadIO(source->memory, buffer, std::min<size_t>(size, 7)) : 0;
    // Few bytes or none are not the end. Only the status tells the two apart, and who goes by the
    // count alone would cut the sound short.
    if (got < size && VYR_GetIOStatus(source->memory) != VYR_IO_STATUS_EOF) *status = VYR_IO_STATUS_NOT_READY;
    return got;
  };
  functions.close = [](void *userdata) {
    auto source = static_cast<Source *>(userdata);
    // Counts in the caller's variable, as the Source itself is gone after this.
    ++*source->closed;
    VYR_CloseIO(source->memory);
    delete source;
    return true;
  };
  return VYR_OpenIO(&functions, new Source{VYR_IOFromConstMem(bytes.data(), bytes.size()), closed, broken});
}

}  // namespace

TEST_F(Loading, GivesTheSameSoundWhereverItLies) {
  MIX_Mixer *mixer = CreateMixer();
  // The text in front has 14 bytes, which is where the seeks below go.
  const Bytes file = Tagged(), behind = "something else" + file;
  int closed = 0;
  ExpectSound(mixer, MIX_LoadAudioFromStream(mixer, OpenCounted(file, &closed), false, true), "in memory");
  ExpectSound(mixer, MIX_LoadAudioFromStream(mixer, OpenCounted(file, &closed), true, true), "predecoded");
  // Each stream was given away with the last argument, so each must have been closed once,
  // predecoded or not.
  EXPECT_EQ(closed, 2);
  ExpectSound(mixer, MIX_LoadAudioNoCopy(mixer, file.data(), file.size(), false), "in place");
  // Given away, so it has to come from the library's own allocator, which will also release it.
  void *copy = VYR_AllocateMemory(file.size());
  ExpectSound(mixer, MIX_LoadAudioNoCopy(mixer, memcpy(copy, file.data(), file.size()), file.size(), true),
              "given away");

  // From where the stream stands.
  VYR_IOStream *io = VYR_IOFromConstMem(behind.data(), behind.size());
  VYR_SeekIO(io, 14, VYR_IO_SEEK_START);
  // The stream isn't given away here, so it is still open and can be set back to 14 for the track,
  // which then gets it for good.
  ExpectSound(mixer, MIX_LoadAudioFromStream(mixer, io, false, false), "from the middle");
  VYR_SeekIO(io, 14, VYR_IO_SEEK_START);
  MIX_Track *track = MIX_CreateTrack(mixer);
  ASSERT_TRUE(MIX_SetTrackIOStream(track, io, true)) << VYR_GetError();
  ASSERT_TRUE(MIX_PlayTrack(track, 0));
  ExpectCount(mixer, "from a stream");

  const Bytes samples = Count16(1, 100);
  const VYR_AudioSpec spec = {VYR_AUDIO_S16LE, 1, kRate};
  // These are the 200 bytes of 100 frames. Raw data has no header, so the format comes from the
  // spec alone.
  ExpectSound(mixer, MIX_LoadRawAudio(mixer, samples.data(), 201 - 1, &spec), "raw");
  ExpectSound(mixer, MIX_LoadRawAudioNoCopy(mixer, samples.data(), samples.size(), &spec, false), "raw in place");
  ExpectSound(mixer, MIX_LoadRawAudioFromStream(mixer, OpenCounted(samples, &closed), &spec, true),
              "raw from a stream");
  EXPECT_EQ(closed, 3);
}

TEST_F(Loading, FailsCleanly) {
  // Four streams are given away below to calls that fail. They must be closed all the same, or the
  // caller would lose them.
  int closed = 0;
  EXPECT_FALSE(MIX_LoadAudioFromStream(nullptr, OpenCounted("no sound at all", &closed), false, true));
  EXPECT_STREQ(VYR_GetError(), "Audio data is in unknown/unsupported/corrupt format");
  EXPECT_FALSE(MIX_LoadRawAudioFromStream(nullptr, OpenCounted("ab", &closed), nullptr, true));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'spec' is invalid");
  EXPECT_FALSE(MIX_CreateAudioDecoderFromStream(OpenCounted("no sound at all", &closed), true, 0));
  const Bytes sound = Tagged();
  const VYR_AudioSpec spec = {VYR_AUDIO_S16LE, 1, kRate};
  // Raw data has nothing in it that could look wrong, so only the failed read itself can make this
  // load fail.
  const int64_t broken = 50;
  EXPECT_FALSE(MIX_LoadRawAudioFromStream(nullptr, OpenCounted(sound, &closed, &broken), &spec, true));
  EXPECT_STREQ(VYR_GetError(), "Error reading from datastream");
  EXPECT_EQ(closed, 4);
  // The message speaks of 'io' although the caller passed memory.
  EXPECT_FALSE(MIX_LoadRawAudio(nullptr, nullptr, 0, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'io' is invalid");
  EXPECT_FALSE(MIX_LoadAudio(nullptr, "there is no such file", false));

  VYR_PropertiesID props = VYR_CreateProperties();
  const Bytes file = Tagged();
  // The name of a decoder is matched without regard to case. One that exists but doesn't fit the
  // file must fail just like one that doesn't exist, with no other decoder tried instead.
  for (auto [name, good] : {std::pair("au", true), {"WAV", false}, {"none", false}}) {
    // Each round needs a new stream, as the load before has closed the last one.
    VYR_SetPointerProperty(props, MIX_PROP_AUDIO_LOAD_IOSTREAM_POINTER, VYR_IOFromConstMem(file.data(), file.size()));
    VYR_SetBooleanProperty(props, MIX_PROP_AUDIO_LOAD_CLOSEIO_BOOLEAN, true);
    VYR_SetStringProperty(props, MIX_PROP_AUDIO_DECODER_STRING, name);
    MIX_Audio *audio = MIX_LoadAudioWithProperties(props);
    EXPECT_EQ(audio != nullptr, good) << name;
    if (audio) {
      EXPECT_STREQ(VYR_GetStringProperty(MIX_GetAudioProperties(audio), MIX_PROP_AUDIO_DECODER_STRING, ""), "AU");
      // The stream is closed by now, so a pointer to it must not stay among the properties of the
      // sound.
      EXPECT_FALSE(VYR_HasProperty(MIX_GetAudioProperties(audio), MIX_PROP_AUDIO_LOAD_IOSTREAM_POINTER));
    }
  }
  VYR_DestroyProperties(props);
}

// Loops make a file of 200 bytes last for years. Predecoding it once took all memory.
TEST_F(Loading, DecodesLongSoundsWhileTheyPlay) {
  // The end of a loop belongs to it, so 0 to 9 are all 10 frames, and the last number is how often
  // they are played.
  const Bytes loop = Zeros(28) + LE(1, 4) + Zeros(4) + Zeros(8) + LE(0, 4) + LE(9, 4) + Zeros(4) + LE(0x7FFFFFFF, 4);
  const Bytes file =
      ChunkLE("RIFF", "WAVE" + WavFormat(1, 1, 16, 2) + ChunkLE("smpl", loop) + ChunkLE("data", Count16(0, 10)));
  // Predecoding is asked for, but 21474836470 frames would take over 40 GB even at 2 bytes each.
  // The load has to succeed without it.
  MIX_Audio *audio = MIX_LoadAudioFromStream(nullptr, VYR_IOFromConstMem(file.data(), file.size()), true, true);
  ASSERT_TRUE(audio) << VYR_GetError();
  // The ll makes the product 64 bits wide.
  EXPECT_EQ(MIX_GetAudioDuration(audio), 10ll * 0x7FFFFFFF);
}

TEST_F(Loading, MakesTones) {
  const struct { int rate, hz; } cases[] = {{48000, 440}, {192000, 15000}};  // the second was once too much for 32 bits
  for (const auto &c : cases) {
    MIX_Mixer *mixer = CreateMixer(1, c.rate);
    MIX_Track *track = MIX_CreateTrack(mixer);
    MIX_Audio *audio = MIX_CreateSineWaveAudio(mixer, c.hz, .5f, 1000);
    // 1000 ms are as many frames as the rate has in a second.
    EXPECT_EQ(MIX_GetAudioDuration(audio), c.rate);
    ASSERT_TRUE(MIX_SetTrackAudio(track, audio) && MIX_PlayTrack(track, 0)) << VYR_GetError();
    int heard;
    const Samples samples = Generate(mixer, c.rate + 100, &heard);
    EXPECT_EQ(heard, c.rate);
    // Worked out from the left, so in doubles from the start. As an int, c.hz * i would reach
    // 15000 * 191999, which is more than 2^31.
    for (int i = 0; i < c.rate; ++i) ASSERT_NEAR(samples[i], .5 * sin(2 * M_PI * c.hz * i / c.rate), 1e-6) << i;
  }
  // A negative length means without end.
  EXPECT_EQ(MIX_GetAudioDuration(MIX_CreateSineWaveAudio(nullptr, 1, 1, -1)), MIX_DURATION_INFINITE);
  EXPECT_FALSE(MIX_CreateSineWaveAudio(nullptr, 0, 1, 1));
  // Comparisons with NaN are false, so a simple check of the range could let it through.
  EXPECT_FALSE(MIX_CreateSineWaveAudio(nullptr, 1, NAN, 1));
}

TEST_F(Loading, DecodesWithoutAMixer) {
  const Bytes file = Tagged();
  MIX_AudioDecoder *decoder = MIX_CreateAudioDecoderFromStream(VYR_IOFromConstMem(file.data(), file.size()), true, 0);
  ASSERT_TRUE(decoder) << VYR_GetError();
  EXPECT_STREQ(VYR_GetStringProperty(MIX_GetAudioDecoderProperties(decoder), MIX_PROP_METADATA_TITLE_STRING, ""),
               "Name");
  const VYR_AudioSpec mono = {VYR_AUDIO_S16, 1, kRate}, stereo = {VYR_AUDIO_F32, 2, kRate};
  int16_t first[10];
  float rest[200];
  // 10 frames of one 16 bit channel make 20 bytes.
  EXPECT_EQ(MIX_DecodeAudio(decoder, first, sizeof first, &mono), 20);
  EXPECT_EQ(first[9], 10);
  // A refused call must not use up any sound: the next one has to go on with frame 11.
  EXPECT_EQ(MIX_DecodeAudio(decoder, nullptr, 10, &mono), -1);
  // 90 of the 100 frames are left, each of two floats. The buffer has room for 100, so the sound's
  // end sets the size here.
  EXPECT_EQ(MIX_DecodeAudio(decoder, rest, sizeof rest, &stereo), 90 * 8);  // another format in between
  // The right side of the first frame, which shows that the one channel went to both.
  EXPECT_EQ(rest[1] * 32768, 11);
  EXPECT_EQ(MIX_DecodeAudio(decoder, rest, sizeof rest, nullptr), 0);
  MIX_DestroyAudioDecoder(decoder);
  EXPECT_FALSE(MIX_GetAudioDecoderFormat(nullptr, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'audiodecoder' is invalid");
  MIX_CreateAudioDecoderFromStream(VYR_IOFromConstMem(file.data(), file.size()), true, 0);  // for MIX_Quit to end
}

// Some decoders once went on for ever, or repeated what they had.
TEST_F(Loading, EndsWhereAFileCannotBeReadOn) {
  if (!HasAllCodecs()) GTEST_SKIP() << "without all codecs";
  Bytes blocks;
  // Each block starts from another value, so one that is repeated or left out shows in the
  // samples. Its 56 bytes hold two frames each, which with the one in the header makes the 113 of
  // the format.
  for (int i = 0; i < 40; ++i) blocks += LE(1000 * i, 2) + Zeros(2) + Field("", 56, 'a');
  const Bytes files[] = {Ramp({}), Wav(WavFormat(17, 1, 4, 60, LE(113, 2)) + ChunkLE("data", blocks))};
  for (const Bytes &file : files) {
    // Read without a fault, for comparison. Its spec is used again below, so that nothing is
    // converted.
    const Decoded whole = Decode(file);
    int closed = 0;
    const int64_t broken = int64_t(file.size() * 2 / 3);
    MIX_AudioDecoder *decoder = MIX_CreateAudioDecoderFromStream(OpenCounted(file, &closed, &broken), true, 0);
    ASSERT_TRUE(decoder) << VYR_GetError();
    std::vector<int> heard;
    int16_t buffer[100];
    for (int i = 0, got; i < 1000; ++i) {  // also behind the end
      // A fault in the middle of the sound ends it with 0 and is not an error. The many calls
      // would show a decoder that starts to give sound again.
      ASSERT_GE(got = MIX_DecodeAudio(decoder, buffer, int(sizeof buffer), &whole.spec), 0);
      // got counts bytes, and a sample has 2.
      heard.insert(heard.end(), buffer, buffer + got / 2);
    }
    MIX_DestroyAudioDecoder(decoder);
    // Fewer samples prove that the fault was met, and the comparison below that all those before
    // it were right.
    ASSERT_LT(heard.size(), whole.samples.size()) << "file " << &file - files;
    EXPECT_TRUE(std::equal(heard.begin(), heard.end(), whole.samples.begin())) << "file " << &file - files;
  }
}

// Half of a sound was once taken for all of it.
TEST_F(Loading, FailsWhereADriveDoes) {
  if (!HasAllCodecs()) GTEST_SKIP() << "without all codecs";
  // Each file is long enough for its middle to lie in the sound, behind the headers. In the VOC
  // file of 10034 bytes, the fault from 5017 to 5116 also hides the header of the second block at
  // 5032, which must not pass for the end.
  const std::pair<const char *, Bytes> files[] = {
      {"WAV", Wav(WavFormat(1, 1, 16, 2) + ChunkLE("data", Count16(1, 5000)))},
      {"ADPCM", Wav(WavFormat(17, 1, 4, 60, LE(113, 2)) + ChunkLE("data", Zeros(6000)))},
      {"AU", ".snd" + BE(24, 4) + BE(10000, 4) + BE(3, 4) + BE(kRate, 4) + BE(1, 4) + Count16(1, 5000)},
      {"AIFF",
       ChunkBE("FORM", "AIFF" + ChunkBE("COMM", BE(1, 2) + BE(5000, 4) + BE(16, 2) + "\x40\x0E\xAC\x44" + Zeros(6)) +
                           ChunkBE("SSND", Zeros(8) + Count16(1, 5000)))},
      {"VOC", "Creative Voice File\x1A" + LE(26, 2) + Zeros(4) + "\1" + LE(5002, 3) + "\xD3" + Zeros(5001) + "\2" +
                  LE(4998, 3) + Zeros(4998)},
      {"FLAC", Ramp({})},
      {"Ogg FLAC", ReadFile("ramp.oga")},
      {"VORBIS", ReadFile("song.ogg")},
      {"OPUS", ReadFile("song.opus")},
      {"MPG123", ReadFile("song.mp3")},
      {"XMP", Module()}};
  for (const auto &[name, file] : files)
    for (bool predecode : {false, true}) {
      int closed = 0;
      int64_t broken = INT64_MAX;
      // First without a fault, so that a later failure can't come from the small and empty reads.
      EXPECT_TRUE(MIX_LoadAudioFromStream(nullptr, OpenCounted(file, &closed, &broken), predecode, true)) << name;
      // The streams read this through a pointer, but the one before is closed already, so only the
      // next is affected.
      broken = int64_t(file.size() / 2);
      EXPECT_FALSE(MIX_LoadAudioFromStream(nullptr, OpenCounted(file, &closed, &broken), predecode, true)) << name;
      EXPECT_STREQ(VYR_GetError(), "Error reading from datastream") << name;
      EXPECT_EQ(closed, 2) << name;
    }
  // Others play up to there, but a module is read at once.
  int closed = 0;
  const int64_t broken = 1500;
  const Bytes module = Module();
  EXPECT_FALSE(MIX_CreateAudioDecoderFromStream(OpenCounted(module, &closed, &broken), true, 0));
}

// With one read missing, a decoder once took what was left for a sound of another kind or length. With a drive that was
// gone, another one read for ever.
TEST_F(Loading, FailsWithAnyRead) {
  if (!HasAllCodecs()) GTEST_SKIP() << "without all codecs";
  struct Source {
    VYR_IOStream *memory;
    // How many reads still work. It goes on below zero, which tells the test that a read has
    // failed.
    int reads_left;
    bool comes_back;
  };
  VYR_IOStreamInterface functions = OverMemory<Source>();
  functions.read = [](void *userdata, void *buffer, size_t size, VYR_IOStatus *status) {
    auto source = static_cast<Source *>(userdata);
    const int left = source->reads_left--;
    // A drive that comes back fails just once, when the count is 0. One that is gone fails from
    // there on.
    if (source->comes_back ? !left : left <= 0) return *status = VYR_IO_STATUS_ERROR, size_t{0};
    const size_t got = VYR_ReadIO(source->memory, buffer, size);
    if (got < size) *status = VYR_GetIOStatus(source->memory);
    return got;
  };
  for (const char *name : {"song.ogg", "song.opus", "ramp.oga", "song.mp3"})
    for (bool comes_back : {true, false}) {
      const Bytes file = ReadFile(name);
      bool loaded = false;
      // Allows one read more each time, so that each read in turn is the one to fail, until a load
      // succeeds.
      for (int reads = 0; !loaded; ++reads) {
        Source source = {VYR_IOFromConstMem(file.data(), file.size()), reads, comes_back};
        VYR_IOStream *io = VYR_OpenIO(&functions, &source);
        loaded = MIX_LoadAudioFromStream(nullptr, io, false, true);
        // With 5 reads allowed, the fifth leaves 0 and a sixth fails and leaves -1. A sound that
        // was loaded with a negative count has therefore ignored a failed read.
        EXPECT_TRUE(!loaded || source.reads_left >= 0) << name << " without read " << reads;
        // The functions here have no close, as the Source lies on the stack, so the memory stream
        // is closed by hand.
        VYR_CloseIO(source.memory);
      }
    }
}

// Sounds once became endless, as the number of their loops was lost.
TEST(LoadingSounds, KeepsLoopsInEveryLackOfMemory) {
  if (!HasAllCodecs()) GTEST_SKIP() << "without all codecs";
  const std::pair<Bytes, int> files[] = {{Ramp({"LOOPSTART=5000", "LOOPLENGTH=3000", "LOOPCOUNT=3"}), 26000},
                                         {ReadFile("song.ogg"), 38000},
                                         {ReadFile("song.opus"), 38000}};
  // Names from a structured binding can't be captured directly before C++20, hence the copies of
  // them in the lambda.
  for (const auto &[file, duration] : files)
    SweepAllocations([&file = file, duration = duration] {
      MIX_Audio *audio =
          MIX_Init() ? MIX_LoadAudioFromStream(nullptr, VYR_IOFromConstMem(file.data(), file.size()), false, true)
                     : nullptr;
      // Either no sound or the right one: a load that can't store the loops has to fail.
      EXPECT_TRUE(!audio || MIX_GetAudioDuration(audio) == duration) << MIX_GetAudioDuration(audio);
      // Nothing else destroys the sound, so this also has to release it, whether the load went
      // well or not.
      MIX_Quit();
      return audio != nullptr;
    });
}

TEST(LoadingSounds, SurvivesEveryLackOfMemory) {
  // The loop goes from frame 2 to 3 and is played twice, so the 10 frames last for 12.
  const Bytes smpl = Zeros(28) + LE(1, 4) + Zeros(4) + Zeros(8) + LE(2, 4) + LE(3, 4) + Zeros(4) + LE(2, 4);
  const Bytes file =
      ChunkLE("RIFF", "WAVE" + WavFormat(1, 1, 16, 2) + ChunkLE("LIST", "INFO" + ChunkLE("INAM", "Song")) +
                          ChunkLE("smpl", smpl) + ChunkLE("data", Count16(1, 10)));
  SweepAllocations([&] {
    // Each step runs only if the one before succeeded, so the result at the end stands for all of
    // them.
    bool good = MIX_Init();
    for (bool predecode : {false, true}) {
      MIX_Audio *audio =
          good ? MIX_LoadAudioFromStream(nullptr, VYR_IOFromConstMem(file.data(), file.size()), predecode, true)
               : nullptr;
      // 10 would mean that the loop was dropped for lack of memory without a word.
      EXPECT_TRUE(!audio || MIX_GetAudioDuration(audio) == 12) << "the sound got shorter";
      if (audio) MIX_DestroyAudio(audio);
      good = audio;
    }
    // Left for MIX_Quit to end. After that the pointer is only compared with null.
    MIX_AudioDecoder *decoder =
        good ? MIX_CreateAudioDecoderFromStream(VYR_IOFromConstMem(file.data(), file.size()), true, 0) : nullptr;
    MIX_Quit();
    return decoder != nullptr;
  });
}
