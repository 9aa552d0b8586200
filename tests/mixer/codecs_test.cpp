// Files that other people's libraries decode: that all of their frames come out, in the right order and from the right
// speakers. ramp counts its frames, song is a sweep of 24000 with a loop, tones has a pitch for each channel.
#include <control_exec.h>

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <random>
#include <thread>

#include "mix_sounds.h"
#include "synth_files.h"
#include "tests/sweep.h"

namespace {

// SetUp asks for the codecs before each test of this fixture. A skip in SetUp also keeps the body
// of the test from running, so the bodies can count on the decoders.
struct CodecsTest : MixerTest {
  void SetUp() override {
    if (!HasAllCodecs()) GTEST_SKIP() << "without all codecs";
  }
};

// In Hz, by the way through zero.
int PitchOf(const Decoded &sound, int channel) {
  // Samples are interleaved, so a channel is read from its own offset in steps of a whole frame.
  // The window is 4800 frames from the middle, a tenth of a second at 48000 Hz: 40 ways up through
  // zero make 400 Hz.
  const size_t step = size_t(sound.spec.channels), from = 2400 * step + size_t(channel), to = 7200 * step;
  int ups = 0, loudest = 0;
  for (size_t i = from; i + step < to; i += step) {
    ups += sound.samples[i] < 0 && sound.samples[i + step] >= 0;
    loudest = std::max(loudest, std::abs(sound.samples[i]));
  }
  // A channel whose peak stays below 500 counts as silent, or the noise of a lossy codec would get
  // a pitch of its own.
  return loudest < 500 ? 0 : ups * 10;
}

}  // namespace

TEST_F(CodecsTest, FlacLoops) {
  // Duration is 20000 and the passes after the first: 3 passes of 3000 give 20000 + 2 * 3000 =
  // 26000. A length of 0 marks the cases that play straight through, since then no frame is the
  // last one of a loop. The huge pass counts just have to fill the 30000 frames that are compared.
  const struct {
    std::vector<Bytes> comments;
    int64_t duration;
    int start, length, passes;  // as they are heard
    bool ignored;
  } cases[] = {
      {{}, 20000, 0, 0, 1},
      {{"LOOPSTART=5000", "LOOPLENGTH=3000", "LOOPCOUNT=1"}, 20000, 0, 0, 1},
      {{"LOOPSTART=5000", "LOOPLENGTH=3000", "LOOPCOUNT=3"}, 26000, 5000, 3000, 3},
      {{"LOOPSTART=5000", "LOOPLENGTH=3000", "LOOPCOUNT=3"}, 20000, 0, 0, 1, true},
      {{"LOOPSTART=0", "LOOPLENGTH=20000", "LOOPCOUNT=2"}, 40000, 0, 20000, 2},
      {{"LOOPSTART=1020", "LOOPLENGTH=7"}, MIX_DURATION_INFINITE, 1020, 7, 9999},  // from one block to the next
      {{"LOOPSTART=1000", "LOOPLENGTH=3000", "LOOPCOUNT=4"}, 29000, 1000, 3000, 4},
      {{"LOOPSTART=5", "LOOPLENGTH=1"}, MIX_DURATION_INFINITE, 5, 1, 99999},
      {{"LOOPSTART=5", "LOOPLENGTH=9", "LOOPCOUNT=9223372036854775807"}, MIX_DURATION_INFINITE, 5, 9, 9999},
      {{"LOOPSTART=5000", "LOOPLENGTH=15001"}, 20000, 0, 0, 1},  // ends behind the file
      {{"LOOPSTART=5000", "LOOPLENGTH=0"}, 20000, 0, 0, 1},
  };
  for (const auto &c : cases) {
    SCOPED_TRACE(testing::PrintToString(c.comments));
    std::vector<int> expected;
    // When the last frame of the loop has been added, the remaining passes follow at once. For a
    // start of 5000, a length of 3000 and 3 passes, that is after frame 7999: 5000 to 7999 comes
    // twice more, then 8000. The limit is checked between passes, so the list may grow a little
    // beyond 30000 and is cut below.
    for (int i = 0; i < 20000 && expected.size() < 30000; ++i) {
      expected.push_back(i);
      for (int pass = 1; i == c.start + c.length - 1 && pass < c.passes && expected.size() < 30000; ++pass)
        for (int k = 0; k < c.length; ++k) expected.push_back(c.start + k);
    }
    Decoded sound = Decode(Ramp(c.comments), {.ignore_loops = c.ignored, .most = 30000});
    ASSERT_TRUE(sound.good) << sound.error;
    EXPECT_EQ(sound.duration, c.duration);
    // Endless sounds have a negative duration, which must not become a size_t, as it would be a
    // huge number there.
    const size_t most = std::min<size_t>(30000, c.duration < 0 ? 30000 : size_t(c.duration));
    expected.resize(std::min(expected.size(), most));
    // The minimum keeps resize from filling up a sound that is too short with zeros, so frames
    // that are lacking still fail the comparison.
    sound.samples.resize(std::min(sound.samples.size(), most));
    EXPECT_TRUE(sound.samples == expected);
  }
}

// A library delivers a frame in the middle of a seek, which once got lost.
TEST_F(CodecsTest, SeeksAreExact) {
  // Tolerances are in steps of 16-bit samples. FLAC has to be exact, while the lossy codecs may
  // differ a little after a seek. The Ogg songs have 38000 frames, as their loop is played here:
  // 24000 + 2 * 7000.
  const struct {
    const char *name;
    int frames, tolerance;
  } cases[] = {{"ramp.flac", 20000, 0},
               {"ramp.oga", 20000, 0},
               {"song.ogg", 38000, 1},
               {"song.opus", 38000, 40},
               {"song.mp3", 24000, 2}};
  for (const auto &c : cases) {
    SCOPED_TRACE(c.name);
    const Bytes file = c.name == Bytes("ramp.flac") ? Ramp({}) : ReadFile(c.name);
    const Decoded all = Decode(file);
    ASSERT_TRUE(all.good) << all.error;
    EXPECT_EQ(all.duration, c.frames);
    ASSERT_EQ(int(all.samples.size()), c.frames);
    // The mixer takes the rate of the file and one channel, so that no resampling comes between
    // the samples that are compared.
    const VYR_AudioSpec spec = {VYR_AUDIO_S16, 1, all.spec.freq};
    MIX_Mixer *mixer = MIX_CreateMixer(&spec);
    MIX_Track *track = MIX_CreateTrack(mixer);
    // The data is loaded without a copy, so file has to outlive the playback. It does, as it is
    // declared before the mixer and the mixer is destroyed in the same pass.
    MIX_Audio *audio = MIX_LoadAudioNoCopy(mixer, file.data(), file.size(), false);
    ASSERT_TRUE(MIX_SetTrackAudio(track, audio)) << VYR_GetError();
    // Just this handle is given up. The track has to go on playing the audio, in all the seeks
    // below.
    MIX_DestroyAudio(audio);
    // A fixed seed gives the same places in each run, so that a failure can be repeated.
    std::mt19937 random(1);
    for (int i = 0; i < 100; ++i) {
      // The last 1000 frames are left out as starts, or the comparison would read behind the end
      // of all.samples.
      const int frame = int(random() % unsigned(c.frames - 1000));
      int16_t heard[1000];
      ASSERT_TRUE(MIX_PlayTrack(track, 0) && MIX_SetTrackPlaybackPosition(track, frame)) << VYR_GetError();
      ASSERT_EQ(MIX_Generate(mixer, heard, sizeof heard), int(sizeof heard));
      int worst = 0;
      for (int k = 0; k < 1000; ++k) worst = std::max(worst, std::abs(heard[k] - all.samples[size_t(frame + k)]));
      ASSERT_LE(worst, c.tolerance) << "from frame " << frame << " on";
    }
    MIX_DestroyMixer(mixer);
  }
}

TEST_F(CodecsTest, LoopsOfOggFilesRepeatTheirFrames) {
  for (const char *name : {"song.ogg", "song.opus"}) {
    const Decoded plain = Decode(ReadFile(name), {.ignore_loops = true}), looped = Decode(ReadFile(name));
    ASSERT_EQ(plain.samples.size(), 24000u) << name;
    ASSERT_EQ(looped.samples.size(), 38000u) << name;
    int worst = 0;
    for (int i = 0; i < 38000; ++i) {
      // The loop is from 6000 to 12999 and is heard three times, up to 6000 + 3 * 7000 = 27000. So
      // frame 13000 is 6000 again, 26999 is 12999, and from 27000 on the rest follows, 14000
      // frames later than in the plain file.
      const int source = i < 6000 ? i : i < 27000 ? 6000 + (i - 6000) % 7000 : i - 14000;
      worst = std::max(worst, std::abs(looped.samples[size_t(i)] - plain.samples[size_t(source)]));
    }
    EXPECT_LE(worst, 40) << name;
  }
}

TEST_F(CodecsTest, ChannelsComeFromTheirSpeakers) {
  // Each list has one pitch for each channel that is asked for, which may be more than the file
  // has. 0 stands for silence: files of three and five channels have nothing for the fourth place,
  // and it must not get the sound of another speaker.
  const struct {
    const char *name;
    std::vector<int> pitches;
  } cases[] = {{"tones3.ogg", {400, 800, 1200, 0, 0, 0}},
               {"tones5.ogg", {400, 800, 1200, 0, 1600, 2000}},
               {"tones5.opus", {400, 800, 1200, 0, 1600, 2000}},
               {"tones6.ogg", {400, 800, 1200, 100, 2000, 2400}},
               {"tones6.opus", {400, 800, 1200, 100, 2000, 2400}},
               {"tones7.ogg", {400, 800, 1200, 100, 2000, 2400, 2800}},
               {"tones8.ogg", {400, 800, 1200, 100, 2000, 2400, 2800, 3200}}};
  for (const auto &c : cases) {
    const Decoded sound = Decode(ReadFile(c.name), {.channels = int(c.pitches.size())});
    ASSERT_EQ(sound.samples.size(), 9600 * c.pitches.size()) << c.name << sound.error;
    Decoded as_heard = sound;
    // The spec tells the channels of the file and not those that were asked for: 3 for tones3.ogg,
    // whose samples come in frames of 6. PitchOf steps by this number, so the copy gets the one
    // that fits the samples.
    as_heard.spec.channels = int(c.pitches.size());
    for (size_t i = 0; i < c.pitches.size(); ++i)
      EXPECT_NEAR(PitchOf(as_heard, int(i)), c.pitches[i], 20) << c.name << i;
  }
  for (int channels : {3, 5}) {
    const Decoded sound = Decode(ReadFile("steps" + std::to_string(channels) + ".flac"), {.channels = 6});
    EXPECT_EQ(sound.spec.channels, channels);
    ASSERT_EQ(sound.samples.size(), 3000u);
    // Files of three channels have nothing for the last two places. The factor of 0 turns the
    // expected values there into silence.
    const int back = channels == 5 ? 1 : 0;
    for (int i = 0; i < 500; ++i) {
      // Channel n starts at n * 1000 and counts up with the frames, so a value tells both its
      // channel and its frame. Frame 7 of the file with five is 1007, 2007, 3007, 0, 4007, 5007.
      const std::vector<int> frame(&sound.samples[size_t(i) * 6], &sound.samples[size_t(i) * 6] + 6);
      ASSERT_EQ(frame, (std::vector<int>{1000 + i, 2000 + i, 3000 + i, 0, back * (4000 + i), back * (5000 + i)}));
    }
  }
}

TEST_F(CodecsTest, OggFilesMayBeChainedAndHaveHoles) {
  for (const Bytes kind : {".ogg", ".opus"}) {
    const Bytes tones = ReadFile("tones6" + kind), song = ReadFile("song" + kind);
    // The song counts with 24000 frames here and not with 38000: behind another stream, its loop
    // is not to be played.
    EXPECT_EQ(Decode(tones + song, {.channels = 1}).samples.size(), 9600u + 24000u) << kind;
  }
  // The music once ended at the first damaged page.
  Bytes damaged = ReadFile("song.opus");
  // One flipped bit in the middle of the file is enough to damage a page. Up to 9600 frames may
  // get lost by it, but the music behind has to follow.
  damaged[damaged.size() / 2] ^= 1;
  EXPECT_GE(Decode(damaged, {.ignore_loops = true}).samples.size(), 24000u - 2 * 4800);
  // So many channels can't be played. They were once written over what lay behind the first eight.
  EXPECT_EQ(Decode(ReadFile("tones6.ogg") + ReadFile("channels16.ogg")).samples.size(), 6 * 9600u);
}

TEST_F(CodecsTest, Mp3FilesMayBeASingleFrame) {
  const Bytes song = ReadFile("song.mp3");
  // Layer II, 48000 Hz, 384 kbit/s: all silent.
  const Bytes frame = "\xFF\xFD\xE4" + Zeros(1149);
  // The header is part of the 1152 bytes of the frame, which is what 144 * 384000 / 48000 gives.
  // Each frame of Layer II holds 1152 samples for each of the two channels.
  EXPECT_EQ(Decode(frame).samples, std::vector<int>(2 * 1152, 0));
  EXPECT_EQ(Decode(frame + frame).samples.size(), 4u * 1152);
  // "TAG" and 125 bytes are the 128 of an ID3v1 tag, which must not add any sound.
  EXPECT_EQ(Decode(frame + "TAG" + Zeros(125), {.skip_tags = true}).samples.size(), 2u * 1152);
  EXPECT_FALSE(Decode("\xFF\xFEH" + Zeros(1) + Bytes("i\0!\0", 4)).good) << "a text is no music";
  EXPECT_FALSE(Decode("noise" + song).good);
  // The length is given because the string has zeros in it. Seven bytes complete the tag's header
  // of ten, and its last one, octal 17, announces the 15 bytes of the title that follow. The tag
  // is no noise: the song behind it has to keep all of its frames.
  EXPECT_EQ(Decode("ID3" + Bytes("\3\0\0\0\0\0\17TIT2\0\0\0\5\0\0\0Name", 22) + song).samples.size(), 24000u);
}

TEST_F(CodecsTest, Mp3FilesGoOnBehindDamage) {
  Bytes songs;
  for (int i = 0; i < 10; ++i) songs += ReadFile("song.mp3");
  // The damage replaces bytes and doesn't remove any. Of 240000 frames, less than 10000 may get
  // lost, so the decoder has to find its way back to the frames behind the gap, and the duration
  // has to count them too.
  songs.replace(songs.size() / 2, 3000, Bytes(3000, 'x'));
  const Decoded decoded = Decode(songs);
  EXPECT_GT(decoded.samples.size(), 230000u);
  EXPECT_GT(decoded.duration, 230000);
}

// Behind a damaged frame, which seems to have another rate, seeks once led to other places, or to silence.
TEST_F(CodecsTest, Mp3FilesAreSoughtFromBehindDamage) {
  // The file starts 384 bytes into the song and ends with a header and 188 zeros, so there is
  // damage at both ends.
  const Bytes file = ReadFile("song.mp3").substr(384) + "\xFF\xF3\x84\xC4" + Zeros(188);
  const Decoded all = Decode(file);
  ASSERT_TRUE(all.good) << all.error;
  const VYR_AudioSpec spec = {VYR_AUDIO_S16, 1, all.spec.freq};
  MIX_Mixer *mixer = MIX_CreateMixer(&spec);
  MIX_Track *track = MIX_CreateTrack(mixer);
  MIX_Audio *audio = MIX_LoadAudioNoCopy(mixer, file.data(), file.size(), false);
  ASSERT_TRUE(MIX_SetTrackAudio(track, audio)) << VYR_GetError();
  std::vector<int16_t> heard(30000);
  const VYR_PropertiesID options = VYR_CreateProperties();
  // The places go forwards and backwards. As each pass generates 30000 frames, more than the file
  // has, the next start comes when the decoder has reached the damaged end.
  for (int frame : {0, 8551, 5244, 18693, 1451}) {
    VYR_SetNumberProperty(options, MIX_PROP_PLAY_START_FRAME_NUMBER, frame);
    ASSERT_TRUE(MIX_PlayTrack(track, options)) << VYR_GetError();
    MIX_Generate(mixer, heard.data(), int(heard.size() * 2));  // to the end
    int worst = 0;
    for (int i = 0; i < 1000; ++i) worst = std::max(worst, std::abs(heard[size_t(i)] - all.samples[size_t(frame + i)]));
    EXPECT_LE(worst, 2) << "from frame " << frame << " on";
  }
  VYR_DestroyProperties(options);
  MIX_DestroyMixer(mixer);
}

// ---- Tracker modules ----

// A module of Fast Tracker: a note, and 64 rows to hear it.
static Bytes FastModule(int instruments = 1, const Bytes &second_row = "\x80") {
  // The module has one channel, so a row is one packed cell: 0x83 announces a note and an
  // instrument, and 0x80 alone is empty. A second_row has to be just one cell too, or there would
  // no longer be 1 + 1 + 62 = 64 rows.
  const Bytes rows = "\x83\x31\x01" + second_row + Bytes(62, '\x80');
  // The sizes in the headers count themselves: 276 is 4 + 8 * 2 + 256, the header of the pattern
  // is 9, and that of the instrument 263 = 4 + 23 + 2 + 4 + 230. Whoever adds a field has to
  // change them. With instruments = 0 just the count changes, and the instrument's bytes still
  // follow.
  return "Extended Module: " + Field("Tune", 20) + "\x1A" + Field("FastTracker v2.00", 20, ' ') + LE(0x104, 2) +
         LE(276, 4) + LE(1, 2) + LE(0, 2) + LE(1, 2) + LE(1, 2) + LE(instruments, 2) + LE(1, 2) + LE(6, 2) +
         LE(125, 2) + Zeros(256) + LE(9, 4) + Zeros(1) + LE(64, 2) + LE(rows.size(), 2) + rows + LE(263, 4) +
         Zeros(23) + LE(1, 2) + LE(40, 4) + Zeros(230) + LE(8000, 4) + LE(0, 4) + LE(32, 4) + "@" + Zeros(1) +
         "\1\x80" + Zeros(24) + Triangle(8000);
}

// A module of Impulse Tracker without instruments: in half of 32 channels, notes that are to sound on behind the next.
static Bytes ImpulseModule() {
  // 16 notes start in each row, 1024 in the pattern. As the older ones are to sound on, the player
  // soon needs far more voices than the module has channels.
  Bytes rows;
  for (int row = 0; row < 64; ++row) {
    for (int channel = 17; channel <= 32; ++channel)
      rows += char(0x80 | channel) + Bytes(row % 2 ? "\3<\1" : "\x0B<\1\x13\x74");
    // A zero ends the row. Without it, the next row's cells would be taken for this one's.
    rows += Zeros(1);
  }
  // The sample's header has 80 bytes and starts at 0xCA, so its data is at 0xCA + 80.
  const Bytes sample = "IMPS" + Zeros(13) + "\x40\x11\x40" + Zeros(26) + "\1\x20" + LE(32, 4) + LE(0, 4) + LE(32, 4) +
                       LE(8363, 4) + Zeros(8) + LE(0xCA + 80, 4) + Zeros(4) + Triangle(32);
  // 0xCA, or 202, is the length of all that comes before the sample: 192 bytes of fixed header, 2
  // orders, and one offset of 4 bytes each for the sample and the pattern. Another order, sample
  // or pattern would move it, here and in the sample's header.
  return "IMPM" + Field("Tune", 26) + LE(0x1004, 2) + LE(2, 2) + LE(0, 2) + LE(1, 2) + LE(1, 2) + LE(0x214, 2) +
         LE(0x200, 2) + LE(1, 2) + LE(0, 2) + Bytes("\x80\x30\6\x7D\x80\0", 6) + Zeros(10) + Bytes(64, ' ') +
         Bytes(64, '@') + Bytes("\0\xFF", 2) + LE(0xCA, 4) + LE(0xCA + sample.size(), 4) + sample + LE(rows.size(), 2) +
         LE(64, 2) + Zeros(4) + rows;
}

// Their library has limits of its own, and once no module played on a mixer beyond them.
TEST_F(CodecsTest, ModulesPlayAtEveryRate) {
  for (int rate : {2000, 96000, 192000}) {
    MIX_Mixer *mixer = CreateMixer(2, rate);
    const Bytes file = Module();
    MIX_Audio *audio = MIX_LoadAudioNoCopy(mixer, file.data(), file.size(), false);
    ASSERT_TRUE(audio) << rate << VYR_GetError();
    // The module has 128 rows of 120 ms each, which makes 15360 ms. The duration in frames depends
    // on the rate, but this one must not.
    EXPECT_NEAR(double(MIX_AudioFramesToMS(audio, MIX_GetAudioDuration(audio))), 15360, 1);
    EXPECT_TRUE(MIX_PlayAudio(mixer, audio));
    const Samples heard = Generate(mixer, rate / 10);
    EXPECT_GT(*std::max_element(heard.begin(), heard.end()), 0.02f);
    MIX_DestroyMixer(mixer);
    MIX_DestroyAudio(audio);
  }
}

TEST_F(CodecsTest, ModulesEndAfterOnePassAndSeekInsideOfPatterns) {
  const Bytes file = Module();
  // The limit is far above one pass, which has about 1.5 million samples at 48000 Hz. So a module
  // that started over would be seen by its length.
  const Decoded all = Decode(file, {.most = 1 << 22});
  ASSERT_TRUE(all.good) << all.error;
  EXPECT_EQ(all["title"], "Tune");
  EXPECT_EQ(all.duration, all.spec.freq * 128 * 12 / 100);
  EXPECT_NEAR(double(all.samples.size() / 2), double(all.duration), 100);

  const VYR_AudioSpec spec = {VYR_AUDIO_S16, 2, all.spec.freq};
  MIX_Mixer *mixer = MIX_CreateMixer(&spec);
  MIX_Track *track = MIX_CreateTrack(mixer);
  MIX_Audio *audio = MIX_LoadAudioNoCopy(mixer, file.data(), file.size(), false);
  ASSERT_TRUE(MIX_SetTrackAudio(track, audio)) << VYR_GetError();
  MIX_DestroyAudio(audio);
  // This compares 1000 stereo frames from where the track is now, and moves it on by as many. The
  // caller has to bring the track to the frame first.
  auto expect_from = [&](int frame) {
    int16_t heard[2000];
    MIX_Generate(mixer, heard, sizeof heard);
    int worst = 0;
    for (int i = 0; i < 2000; ++i) worst = std::max(worst, std::abs(heard[i] - all.samples[size_t(frame) * 2 + i]));
    EXPECT_LE(worst, 1) << "from frame " << frame << " on";
  };
  for (int frame : {0, 5, 100000, 369640, 500001, 20}) {
    ASSERT_TRUE(MIX_PlayTrack(track, 0) && MIX_SetTrackPlaybackPosition(track, frame)) << VYR_GetError();
    expect_from(frame);
  }
  const VYR_PropertiesID options = VYR_CreateProperties();
  VYR_SetNumberProperty(options, MIX_PROP_PLAY_START_ORDER_NUMBER, 1);
  ASSERT_TRUE(MIX_PlayTrack(track, options)) << VYR_GetError();
  // A start at the second pattern lacks the note that still fades from the first, so these 480
  // frames differ from the full pass. They are skipped, and the comparison starts 480 frames
  // behind the 64 rows of the first pattern.
  int16_t start[2 * 480];  // without the end of the note before it
  MIX_Generate(mixer, start, sizeof start);
  expect_from(kRate * 64 * 12 / 100 + 480);
  VYR_SetNumberProperty(options, MIX_PROP_PLAY_START_ORDER_NUMBER, 200);
  EXPECT_FALSE(MIX_PlayTrack(track, options));
  VYR_DestroyProperties(options);
  MIX_DestroyMixer(mixer);
}

// A loop of rows that the first pass left behind once changed the next.
TEST_F(CodecsTest, ModulesPlayEachPassAlike) {
  Bytes file = Module();
  auto set_effect = [&](int row, int effect, int value) {
    // The patterns start at byte 1084, and a row has 4 channels of 4 bytes. 6 is the second half
    // of the second channel's cell, where the effect is. Rows count on through the patterns, so 72
    // is row 8 of the second one.
    file.replace(1084 + size_t(row) * 16 + 6, 2, BE(uint32_t(effect << 8 | value), 2));
  };
  // Effect E6 marks a row with the value 0, and goes back to it as often as another value says:
  // rows 36 to 40 repeat twice. Row 72 goes back without a mark in its own pattern, so it depends
  // on what the player still remembers. Row 80 breaks off the pattern.
  set_effect(36, 0xE, 0x60);
  set_effect(40, 0xE, 0x62);
  set_effect(72, 0xE, 0x61);
  set_effect(80, 0xD, 0);
  MIX_Mixer *mixer = CreateMixer(2);
  MIX_Track *track = MIX_CreateTrack(mixer);
  MIX_Audio *audio = MIX_LoadAudioNoCopy(mixer, file.data(), file.size(), false);
  ASSERT_TRUE(MIX_SetTrackAudio(track, audio)) << VYR_GetError();
  const int frames = int(MIX_GetAudioDuration(audio));
  ASSERT_TRUE(MIX_PlayTrack(track, 0));
  const Samples first = Generate(mixer, frames);
  ASSERT_TRUE(MIX_PlayTrack(track, 0));
  // The samples have to be equal to the bit, as both passes start from the beginning and the same
  // state.
  EXPECT_TRUE(Generate(mixer, frames) == first);
  MIX_DestroyMixer(mixer);
  MIX_DestroyAudio(audio);
}

// Its clock goes back with it. Sought behind that place, it once ended at once.
TEST_F(CodecsTest, ModulesMayGoBackToWhatTheyHaveLeftOut) {
  Bytes file = Module();
  auto set_effect = [&](int row, int channel, int effect, int value) {
    file.replace(1084 + size_t(row) * 16 + size_t(channel) * 4 + 2, 2, BE(uint32_t(effect << 8 | value), 2));
  };
  set_effect(16, 1, 0xD, 0);  // to the second pattern, and from its midst to the rest of the first
  set_effect(96, 1, 0xB, 0);
  set_effect(96, 2, 0xD, 0x17);
  const Decoded all = Decode(file, {.most = 1 << 22});
  ASSERT_TRUE(all.good) << all.error;
  // Rows 0 to 16 are 17, then 64 to 96 are 33. Effect D reads its value as decimal digits, so 0x17
  // leads to row 17, and 17 to 63 are the last 47. That makes 97 rows of 0.12 s.
  ASSERT_NEAR(double(all.samples.size() / 2), (17 + 33 + 47) * .12 * all.spec.freq, 100);
  const VYR_AudioSpec spec = {VYR_AUDIO_S16, 2, all.spec.freq};
  MIX_Mixer *mixer = MIX_CreateMixer(&spec);
  MIX_Track *track = MIX_CreateTrack(mixer);
  MIX_Audio *audio = MIX_LoadAudioNoCopy(mixer, file.data(), file.size(), false);
  ASSERT_TRUE(MIX_SetTrackAudio(track, audio)) << VYR_GetError();
  // One row for each of the three parts: 20 is the fourth row of the second pattern, 54 is row 21
  // of the first, and 80 is its row 47, in the part that was left out before.
  for (int row : {20, 54, 80}) {  // as they are played
    const int frame = row * 12 * all.spec.freq / 100 + 5;
    ASSERT_TRUE(MIX_PlayTrack(track, 0) && MIX_SetTrackPlaybackPosition(track, frame)) << VYR_GetError();
    int16_t heard[2000] = {};
    EXPECT_EQ(MIX_Generate(mixer, heard, sizeof heard), int(sizeof heard)) << row;
    int worst = 0;
    for (int i = 0; i < 2000; ++i) worst = std::max(worst, std::abs(heard[i] - all.samples[size_t(frame) * 2 + i]));
    EXPECT_LE(worst, 1) << "from row " << row << " on";
  }
  MIX_DestroyMixer(mixer);
  MIX_DestroyAudio(audio);
}

// The library leaves the text of an empty message unset, which was once read.
TEST_F(CodecsTest, ModulesMayHaveAnEmptyMessage) {
  // The header says that there is a message, but gives 0 as its length and its offset. The one
  // pattern has no data either, so its offset is 0 too.
  const Bytes file = "IMPM" + Field("Tune", 26) + LE(0x1004, 2) + LE(2, 2) + LE(0, 2) + LE(0, 2) + LE(1, 2) +
                     LE(0x214, 2) + LE(0x200, 2) + LE(1, 2) + LE(1, 2) + Bytes("\x80\x30\6\x7D\x80\0", 6) + LE(0, 2) +
                     LE(0, 4) + Zeros(4) + Bytes(64, ' ') + Bytes(64, '@') + Bytes("\0\xFF", 2) + LE(0, 4);
  const Decoded tune = Decode(file);
  EXPECT_EQ(tune["title"], "Tune") << tune.error;
  EXPECT_EQ(tune["copyright"], "-");
}

// A file can't be moved behind its end, as the library asks for.
TEST_F(CodecsTest, ModulesMayLackTheirEnd) {
  // The cut goes through the sample at the end, while its header still announces the full length
  // of 8000. It goes through a real file here, because seeks in memory would not ask the file
  // system.
  const Bytes file = FastModule().substr(0, FastModule().size() - 5000), path = "T:cut.xm";
  ASSERT_TRUE(VYR_SaveFile(path.c_str(), file.data(), file.size())) << VYR_GetError();
  MIX_AudioDecoder *decoder = MIX_CreateAudioDecoder(path.c_str(), 0);
  ASSERT_TRUE(decoder) << VYR_GetError();
  const VYR_AudioSpec spec = {VYR_AUDIO_S16, 1, kRate};
  int16_t sound[1000];
  EXPECT_EQ(MIX_DecodeAudio(decoder, sound, sizeof sound, &spec), int(sizeof sound));
  EXPECT_GT(*std::max_element(sound, sound + 1000), 1000);
  MIX_DestroyAudioDecoder(decoder);
  VYR_RemovePath(path.c_str());
}

// Each once ended the program: the library uses samples and channels that aren't there.
TEST_F(CodecsTest, ModulesMayAskForWhatTheyLack) {
  Bytes inverted = Module();
  // The title has 20 bytes and the name of the first sample 22, so its length is at 42. Length and
  // loop are set to 0xFFFF words, far more than the file has.
  inverted.replace(42, 8, BE(0xFFFF, 2) + Bytes("\0\x40\0\0\xFF\xFF", 6));  // the sample lies behind the file's end
  // The 1 keeps the note's sample, and effect EF with the highest speed inverts bytes of its loop
  // while it plays. So the player wants to write to the sample and not just to read it.
  inverted.replace(1084 + 2, 2, "\x1E\xFF");
  inverted.resize(inverted.size() - 32);
  EXPECT_TRUE(Decode(inverted).good);
  EXPECT_TRUE(Decode(FastModule(0, "\x98\x15\x05")).good);  // moves the envelope of no instrument
  const Decoded notes = Decode(ImpulseModule());
  ASSERT_TRUE(notes.good) << notes.error;
  EXPECT_GT(*std::max_element(notes.samples.begin(), notes.samples.end()), 1000);
}

TEST_F(CodecsTest, DamagedFilesEnd) {
  std::mt19937 random(7);
  std::vector<Bytes> files = {Ramp({"LOOPSTART=5000", "LOOPLENGTH=3000"}), Module()};
  for (const char *name : {"ramp.oga", "song.ogg", "song.opus", "song.mp3", "tones6.opus"})
    files.push_back(ReadFile(name));
  int good = 0;
  for (int i = 0; i < 150; ++i) {
    Bytes file = files[random() % files.size()];
    // One to four bytes are changed. About half of the hits go to the first 200 bytes, so that
    // headers are damaged as often as the sound behind them.
    for (int hits = 1 + int(random() % 4); hits > 0; --hits)
      file[random() % std::min<size_t>(file.size(), random() % 2 ? 200 : file.size())] = char(random());
    if (random() % 8 == 0) file.resize(random() % file.size());
    good += Decode(file, {.most = 50000}).good;
  }
  // A file may well be refused, and the loop above mostly shows that Decode comes back. But if
  // nearly all were refused at the start, the decoders would hardly be tested, so some have to be
  // good.
  EXPECT_GT(good, 25);
}

// Another task opens the libraries for itself, and finds what is there then.
TEST(Codecs, AreLeftOutWithoutTheirLibrary) {
  if (!HasAllCodecs()) GTEST_SKIP() << "without all codecs";
  // This lasts until it is taken back, so that has to happen before other tests. A failed ASSERT
  // in the thread leaves just its lambda, and the line behind join() still runs.
  SetMissing("vorbisfile.library", true);
  Bytes names;
  std::thread([&] {
    Library *base = OpenLibrary("vyr3_mixer.library", 3);
    ASSERT_TRUE(base);
    // The numbers are places in the library's table of functions, so they have to follow its
    // order. Each function gets the base as its first argument.
    const auto init = reinterpret_cast<bool (*)(Library *)>(LibraryVector(base, 9));
    const auto count = reinterpret_cast<int (*)(Library *)>(LibraryVector(base, 15));
    const auto name = reinterpret_cast<const char *(*)(Library *, int)>(LibraryVector(base, 16));
    EXPECT_TRUE(init(base));
    for (int i = 0; i < count(base); ++i) names += Bytes(name(base, i)) + " ";
    CloseLibrary(base);
  }).join();
  SetMissing("vorbisfile.library", false);
  EXPECT_EQ(names.find("VORBIS"), Bytes::npos);
  // Opus has to be gone as well, although just the library for Vorbis is missing. FLAC shows that
  // the list isn't simply empty.
  EXPECT_EQ(names.find("OPUS"), Bytes::npos);
  EXPECT_NE(names.find("FLAC"), Bytes::npos) << names;
}

TEST(Codecs, SurviveEveryLackOfMemory) {
  if (!HasAllCodecs()) GTEST_SKIP() << "without all codecs";
  for (const Bytes &file : {Ramp({"LOOPSTART=5000", "LOOPLENGTH=300"}), ReadFile("song.ogg"), ReadFile("song.opus"),
                            ReadFile("song.mp3"), Module()}) {
    // Each run goes from MIX_Init to MIX_Quit, so that one which failed leaves nothing to the
    // next. It returns whether all steps worked, and each step is left out if the one before it
    // failed.
    SweepAllocations([&] {
      VYR_IOStream *io = MIX_Init() ? VYR_IOFromConstMem(file.data(), file.size()) : nullptr;
      // With true, the stream is handed over, so it isn't closed here, even if no decoder comes of
      // it.
      MIX_AudioDecoder *decoder = io ? MIX_CreateAudioDecoderFromStream(io, true, 0) : nullptr;
      const VYR_AudioSpec spec = {VYR_AUDIO_S16, 1, kRate};
      char sound[12000];
      const bool good = decoder && MIX_DecodeAudio(decoder, sound, sizeof sound, &spec) >= 0;
      if (decoder) MIX_DestroyAudioDecoder(decoder);
      MIX_Quit();
      return good;
    });
  }
}

// ---- MIDI files through FluidSynth, where there is one ----

static bool HasDecoder(const Bytes &name) {
  for (int i = 0; i < MIX_GetNumAudioDecoders(); ++i)
    if (name == MIX_GetAudioDecoder(i)) return true;
  return false;
}

// The library looks for it when the program starts. So this starts another one, with that of tools/get-fluidsynth.
static void TestWithFluidSynth(const Bytes &test) {
  constexpr char kFolder[] = "../build/fluidsynth/lib";
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "It has threads that the sanitizer doesn't understand.";
#endif
  std::error_code error;
  // With an error code, a missing link gives an empty path instead of an exception.
  const Bytes program = std::filesystem::read_symlink("/proc/self/exe", error).string();
  // The variable is set for the program that is started below. If that one doesn't find the
  // decoder either, it skips its test here instead of starting yet another.
  if (getenv("LOOKED_FOR_FLUIDSYNTH") || sizeof(void *) < 8 || !std::filesystem::exists(kFolder)) {
    GTEST_SKIP() << "There is no FluidSynth.";
  }
  setenv("PROGRAM", program.c_str(), 1);  // whatever its path has that a shell would take for its own
  // Both variables stand before the command, so they hold for the new program alone. The filter
  // makes it run just the test that called, which therefore has to pass its own name. A test that
  // is skipped there gives 0 as well.
  const Bytes command = Bytes("LOOKED_FOR_FLUIDSYNTH=1 LD_LIBRARY_PATH=") + kFolder +
                        " \"$PROGRAM\" --gtest_brief=1 --gtest_filter=CodecsTest." + test;
  EXPECT_EQ(system(command.c_str()), 0);
}

TEST_F(CodecsTest, FluidSynthPlaysSongs) {
  if (!HasDecoder("FLUIDSYNTH")) return TestWithFluidSynth("FluidSynthPlaysSongs");
  const Bytes font = SoundFont({{0, 0, {}, {{{54, 1}, {53, 0}}}}}, {Sine(4)});
  // A second of silence, then one of a tone of 440 Hz, at twice the usual speed.
  const Bytes song = Midi({Tempo(0, 250000), On(1920, 0, 69) + Off(1920, 0, 69)});

  const VYR_PropertiesID props = VYR_CreateProperties(), settings = VYR_CreateProperties();
  VYR_IOStream *font_stream = VYR_IOFromConstMem(font.data(), font.size());
  VYR_IOStream *song_stream = VYR_IOFromConstMem(song.data(), song.size());
  VYR_SetPointerProperty(props, MIX_PROP_AUDIO_LOAD_IOSTREAM_POINTER, song_stream);
  VYR_SetStringProperty(props, MIX_PROP_AUDIO_DECODER_STRING, "FLUIDSYNTH");
  // The same properties and the same stream are used again below, so the failed attempt must leave
  // the stream open.
  EXPECT_FALSE(MIX_LoadAudioWithProperties(props)) << "it would be silent without a SoundFont";
  VYR_SetPointerProperty(props, "VYR_mixer.decoder.fluidsynth.soundfont_iostream", font_stream);
  VYR_SetFloatProperty(settings, "synth.gain", 2);
  // Reverb and chorus are off, so that silence is silent and the tone has clean ways through zero
  // to count.
  VYR_SetNumberProperty(settings, "synth.reverb.active", 0);
  VYR_SetNumberProperty(settings, "synth.chorus.active", 0);
  VYR_SetNumberProperty(props, "VYR_mixer.decoder.fluidsynth.props", settings);
  MIX_Audio *audio = MIX_LoadAudioWithProperties(props);
  ASSERT_TRUE(audio) << VYR_GetError();
  // Both are closed before anything is played, so the audio must not need them any more.
  EXPECT_TRUE(VYR_CloseIO(song_stream) && VYR_CloseIO(font_stream)) << "they stay open without closeio";
  EXPECT_EQ(MIX_GetAudioDuration(audio), 2 * kRate);

  MIX_Mixer *mixer = CreateMixer();
  MIX_Track *track = MIX_CreateTrack(mixer);
  ASSERT_TRUE(MIX_SetTrackAudio(track, audio) && MIX_PlayTrack(track, 0)) << VYR_GetError();
  const Samples heard = Generate(mixer, 2 * kRate);
  int ups = 0;
  // Half a second from the middle of the tone, away from its start and end: 440 Hz go up through
  // zero 220 times in it.
  for (int i = kRate * 5 / 4; i < kRate * 7 / 4; ++i) ups += heard[size_t(i)] < 0 && heard[size_t(i + 1)] >= 0;
  EXPECT_NEAR(ups, 220, 2);
  EXPECT_LT(std::abs(*std::max_element(heard.begin(), heard.begin() + kRate * 9 / 10)), 0.001f);

  // Backwards, and behind the end.
  ASSERT_TRUE(MIX_SetTrackPlaybackPosition(track, kRate * 5 / 4)) << VYR_GetError();
  const Samples again = Generate(mixer, 1000);
  EXPECT_GT(*std::max_element(again.begin(), again.end()), 0.05f);
  EXPECT_FALSE(MIX_SetTrackPlaybackPosition(track, 100 * kRate));
  EXPECT_STREQ(VYR_GetError(), "Seek past end of MIDI file");
  MIX_DestroyAudio(audio);
  MIX_DestroyMixer(mixer);
  VYR_DestroyProperties(settings);
  VYR_DestroyProperties(props);
}

// Songs once went on with the instruments and the tempo of their end, seconds later, and too fast on such a mixer.
TEST_F(CodecsTest, FluidSynthRepeatsSongs) {
  if (!HasDecoder("FLUIDSYNTH")) return TestWithFluidSynth("FluidSynthRepeatsSongs");
  const Generators zone = {{54, 1}, {53, 0}};
  // Program 1 uses the same sample, but generator 51 raises it by 12 semitones. So the pitch tells
  // which instrument plays: 440 Hz or 880 Hz.
  const Bytes font = SoundFont({{0, 0, {}, {zone}}, {0, 1, {{51, 12}}, {zone}}}, {Sine(4)});
  // The first note lasts 960 ticks at the usual 500000 microseconds for a quarter, which is one
  // second. The second has the same ticks at twice the speed, half a second. Together they are the
  // 1500 ms expected below.
  const Bytes song =
      Midi({On(0, 0, 69) + Off(960, 0, 69) + Program(0, 0, 1) + Tempo(0, 250000) + On(0, 0, 69) + Off(960, 0, 69)});
  constexpr int kFast = 192000;
  MIX_Mixer *mixer = CreateMixer(1, kFast);
  VYR_IOStream *font_stream = VYR_IOFromConstMem(font.data(), font.size()), *empty = VYR_IOFromDynamicMem();
  // The song's stream is closed here after each attempt, but the one with the instruments stays
  // with the caller, who uses it for several loads.
  auto load = [&](VYR_IOStream *instruments) {
    const VYR_PropertiesID props = VYR_CreateProperties();
    VYR_IOStream *io = VYR_IOFromConstMem(song.data(), song.size());
    VYR_SetPointerProperty(props, MIX_PROP_AUDIO_LOAD_PREFERRED_MIXER_POINTER, mixer);
    VYR_SetPointerProperty(props, MIX_PROP_AUDIO_LOAD_IOSTREAM_POINTER, io);
    VYR_SetPointerProperty(props, MIX_PROP_DECODER_FLUIDSYNTH_SOUNDFONT_IOSTREAM_POINTER, instruments);
    VYR_SetStringProperty(props, MIX_PROP_AUDIO_DECODER_STRING, "FLUIDSYNTH");
    MIX_Audio *audio = MIX_LoadAudioWithProperties(props);
    VYR_DestroyProperties(props);
    VYR_CloseIO(io);
    return audio;
  };
  EXPECT_FALSE(load(empty));
  MIX_DestroyAudio(load(font_stream));
  MIX_Audio *audio = load(font_stream);  // a stream that has been read
  ASSERT_TRUE(audio) << VYR_GetError();
  EXPECT_EQ(MIX_AudioFramesToMS(audio, MIX_GetAudioDuration(audio)), 1500);

  MIX_Track *track = MIX_CreateTrack(mixer);
  const VYR_PropertiesID options = VYR_CreateProperties();
  VYR_SetNumberProperty(options, MIX_PROP_PLAY_LOOPS_NUMBER, 1);
  ASSERT_TRUE(MIX_SetTrackAudio(track, audio) && MIX_PlayTrack(track, options)) << VYR_GetError();
  // One repeat makes two passes, which end after 3 seconds. The half second behind them lets the
  // track stop, which is checked at the end.
  const Samples heard = Generate(mixer, kFast * 7 / 2);
  auto pitch = [&](double from) {
    // A fifth of a second is counted, so one way through zero more or less is 5 Hz, and a
    // tolerance of 6 allows for just that.
    int ups = 0;
    for (size_t i = size_t(from * kFast), end = i + kFast / 5; i < end; ++i) ups += heard[i] < 0 && heard[i + 1] >= 0;
    return ups * 5;
  };
  EXPECT_NEAR(pitch(0.7), 440, 6);
  EXPECT_NEAR(pitch(1.2), 880, 6);
  // The second pass starts at 1.5 s, so these places are 0.75 s and 1.25 s into it. With the tempo
  // of the end, its first note would be over at 2 s already, and with the instrument of the end it
  // would have 880 Hz.
  EXPECT_NEAR(pitch(2.25), 440, 6);
  EXPECT_NEAR(pitch(2.75), 880, 6);
  EXPECT_FALSE(MIX_TrackPlaying(track));
  VYR_DestroyProperties(options);
  MIX_DestroyMixer(mixer);
  MIX_DestroyAudio(audio);
  VYR_CloseIO(font_stream);
  VYR_CloseIO(empty);
}
