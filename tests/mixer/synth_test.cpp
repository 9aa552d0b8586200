// MIDI files played by the library's own synthesizer, with patches and SoundFonts made here.
#include <vyr3/environment.h>

#include <cmath>

#include "../sweep.h"
#include "mix_sounds.h"
#include "synth_files.h"

namespace {

void Save(const char *name, const Bytes &bytes) { ASSERT_TRUE(VYR_SaveFile(name, bytes.data(), bytes.size())); }

// The library, started with one of its two settings.
class Synth {
 public:
  Synth(const char *setting, const char *file) : setting_(setting) {
    VYR_SetEnvironmentVariable(VYR_GetEnvironment(), setting, file, true);
    EXPECT_TRUE(MIX_Init()) << VYR_GetError();
  }
  ~Synth() {
    MIX_Quit();
    VYR_UnsetEnvironmentVariable(VYR_GetEnvironment(), setting_);
  }
  Synth(const Synth &) = delete;

  static bool IsOffered() {
    for (int i = 0; i < MIX_GetNumAudioDecoders(); ++i) {
      if (!strcmp(MIX_GetAudioDecoder(i), "TIMIDITY")) return true;
    }
    return false;
  }

 private:
  const char *setting_;
};

struct Patches : Synth {
  explicit Patches(const Bytes &patch = Patch({{}}), const Bytes &config = "bank 0\n0 synth.pat amp=100 pan=center\n")
      : Synth("TIMIDITY_CFG", (Save("T:synth.pat", patch), Save("T:synth.cfg", config), "T:synth.cfg")) {}
};
struct Font : Synth {
  explicit Font(const Bytes &font) : Synth("TIMIDITY_SOUNDFONT", (Save("T:synth.sf2", font), "T:synth.sf2")) {}
};

MIX_Audio *Load(const Bytes &file) {
  const VYR_PropertiesID props = VYR_CreateProperties();
  VYR_SetStringProperty(props, MIX_PROP_AUDIO_DECODER_STRING, "TIMIDITY");
  VYR_SetBooleanProperty(props, MIX_PROP_AUDIO_LOAD_CLOSEIO_BOOLEAN, true);
  VYR_SetPointerProperty(props, MIX_PROP_AUDIO_LOAD_IOSTREAM_POINTER, VYR_IOFromConstMem(file.data(), file.size()));
  MIX_Audio *audio = MIX_LoadAudioWithProperties(props);
  VYR_DestroyProperties(props);
  return audio;
}

// What is heard from that frame on: left and right in turn.
Samples Play(const Bytes &file, int64_t from = 0) {
  MIX_Audio *audio = Load(file);
  if (!audio) return {};
  MIX_Mixer *mixer = MixerTest::CreateMixer(2);
  MIX_Track *track = MIX_CreateTrack(mixer);
  MIX_SetTrackAudio(track, audio);
  const VYR_PropertiesID options = VYR_CreateProperties();
  VYR_SetNumberProperty(options, MIX_PROP_PLAY_START_FRAME_NUMBER, from);
  EXPECT_TRUE(MIX_PlayTrack(track, options)) << VYR_GetError();
  VYR_DestroyProperties(options);
  const int frames = int(MIX_GetAudioDuration(audio) - from);
  int heard;
  Samples samples = Generate(mixer, frames + 100, &heard);
  EXPECT_EQ(heard, frames);
  samples.resize(size_t(heard) * 2);
  MIX_DestroyMixer(mixer);
  MIX_DestroyAudio(audio);
  return samples;
}

// Of the left side, from one second to another.
double Frequency(const Samples &samples, double from, double to) {
  double first = 0, last = 0;
  int waves = -1;
  for (size_t i = size_t(from * kRate); i + 1 < std::min(size_t(to * kRate), samples.size() / 2); ++i) {
    const float a = samples[i * 2], b = samples[i * 2 + 2];
    if (a > 0 || b <= 0) continue;
    last = double(i) + a / (a - b);
    if (++waves == 0) first = last;
  }
  return waves > 0 ? waves * kRate / (last - first) : 0;
}
float Loudest(const Samples &samples, double from, double to, int side = 0) {
  float most = 0;
  for (size_t i = size_t(from * kRate); i < std::min(size_t(to * kRate), samples.size() / 2); ++i) {
    most = std::max(most, std::abs(samples[i * 2 + side]));
  }
  return most;
}
// The largest change from one frame to the next.
float Steepest(const Samples &samples) {
  float most = 0;
  for (size_t i = 2; i < samples.size(); ++i) most = std::max(most, std::abs(samples[i] - samples[i - 2]));
  return most;
}

double Hertz(double note) { return 440 * std::exp2((note - 69) / 12); }

// ---- Songs ----

TEST(Synth, PlaysNotesAtTheirPitchAndTime) {
  Patches patches;
  const Bytes a = On(0, 0, 69) + Off(960, 0, 69), range = Controller(0, 0, 101, 0) + Controller(0, 0, 100, 0);
  const Bytes two = On(0, 0, 69) + Off(480, 0, 69) + On(0, 0, 57) + Off(480, 0, 57);
  struct {
    const char *what;
    Bytes file;
    double seconds, first, last;  // the notes at its start and its end
  } cases[] = {
      {"a note", Midi({a}), 1, 69, 69},
      {"two notes", Midi({two}), 1, 69, 57},
      {"silence in front", Midi({On(5000, 0, 69) + Off(960, 0, 69)}), 1, 69, 69},
      {"another tempo from the middle on", Midi({Tempo(0, 500000) + Tempo(480, 1000000), two}), 1.5, 69, 57},
      {"running status", Midi({On(0, 0, 69) + Delta(960) + BE(69, 1) + BE(0, 1)}), 1, 69, 69},
      {"tracks behind each other", Midi({a, On(0, 0, 57) + Off(960, 0, 57)}, 480, 2), 2, 69, 57},
      {"25 pictures of 40 ticks a second", Midi({On(0, 0, 69) + Off(1000, 0, 69)}, 0xE728), 1, 69, 69},
      {"wheel", Midi({On(0, 0, 69) + Wheel(480, 0, 16383) + Off(480, 0, 69)}), 1, 69, 71},
      {"wheel with a range",
       Midi({range + Controller(0, 0, 6, 12) + On(0, 0, 69) + Wheel(480, 0, 0) + Off(480, 0, 69)}), 1, 69, 57},
      {"pedal", Midi({Controller(0, 0, 64, 127) + On(0, 0, 69) + Off(240, 0, 69) + Controller(720, 0, 64, 0)}), 1, 69,
       69},
      {"long pause", Midi({two + On(48000, 0, 81) + Off(960, 0, 81)}), 52, 69, 81},
      {"RIFF", "RIFF" + LE(0, 4) + "RMIDdata" + LE(0, 4) + Midi({a}), 0, 0, 0},  // only known by its first bytes
  };
  for (const auto &song : cases) {
    SCOPED_TRACE(song.what);
    const Samples heard = Play(song.file);
    ASSERT_EQ(heard.size() / 2, size_t(song.seconds * kRate));
    if (heard.empty()) continue;
    EXPECT_NEAR(Frequency(heard, 0.05, 0.45), Hertz(song.first), 0.3);
    EXPECT_NEAR(Frequency(heard, song.seconds - 0.4, song.seconds - 0.05), Hertz(song.last), 0.3);
  }
}

TEST(Synth, GoesOnAsIfAllBeforeHadBeenPlayed) {
  PatchSample sample;
  sample.envelope = Bytes("\x3F\x7E\x80\x3F\x84\x84\xFF\xF0\xE0\x10\0\0", 12);
  sample.waves = Bytes("\5\40\20\5\40\20", 6);
  sample.modes |= 0x40;
  Patches patches(Patch({sample}), "bank 0\n0 synth keep=env\n1 synth amp=30\n");
  const Bytes file = Midi({Controller(0, 0, 7, 60) + Controller(0, 0, 10, 20) + On(0, 0, 60) + Wheel(100, 0, 9000) +
                           Program(10, 0, 1) + Controller(10, 0, 11, 90) + Off(100, 0, 60) + Off(900, 0, 1) +
                           On(101, 0, 64) + On(333, 0, 69) + Off(300, 0, 64) + Off(500, 0, 69)});
  const Samples whole = Play(file);
  const size_t from = 48001, note = size_t((1120 + 101) * 50);  // nothing sounds in between
  const Samples rest = Play(file, from);
  ASSERT_EQ(rest.size(), whole.size() - from * 2);
  EXPECT_GT(Loudest(rest, 0.3, 1), 0.01f);
  for (size_t i = (note - from) * 2; i < rest.size(); ++i) ASSERT_EQ(rest[i], whole[from * 2 + i]) << i;
}

TEST(Synth, ManyVoicesNeitherClickNorWrap) {
  Patches patches(Patch({{}}), "bank 0\n0 synth amp=5 pan=center\n1 synth amp=800 pan=center\n");
  // Pedals hold 360 deep notes: late ones take the places of others.
  Bytes notes, chord = Program(0, 0, 1);
  for (int i = 0; i < 360; ++i) {
    const int channel = i % 9, note = 10 + i / 9;
    if (i < 9) notes += Controller(0, channel, 64, 127) + Controller(0, channel, 7, 127);
    notes += On(i ? 3 : 0, channel, note, 127) + Off(0, channel, note);
  }
  const float one = Loudest(Play(Midi({Controller(0, 0, 7, 127) + On(0, 0, 69, 127) + Off(960, 0, 69)})), 0, 1);
  const Samples many = Play(Midi({notes + Controller(960, 5, 7, 1)}));
  EXPECT_GT(Loudest(many, 0.5, 1), one * 4);
  EXPECT_LT(Steepest(many), one * 0.5f);
  for (int i = 0; i < 40; ++i) chord += On(0, 0, 30 + i, 127);
  const Samples loud = Play(Midi({chord + Controller(960, 5, 7, 1)}));
  EXPECT_GT(Loudest(loud, 0, 1), 0.99f);
  EXPECT_LT(Steepest(loud), 1.0f);
}

// ---- Instruments ----

TEST(Synth, ReadsPatchesOfEveryKind) {
  PatchSample wide, bytes, backwards;
  wide.data = bytes.data = "";
  for (int sample : Sine(4)) {
    wide.data += LE(uint16_t(sample & 0xFF00), 2);
    bytes.data += char((sample >> 8) + 128);
  }
  bytes.modes = 0x26;  // 8 bits without sign
  bytes.loop_to = 400;
  backwards = wide;
  backwards.modes |= 0x10;
  for (size_t i = 0; i < wide.data.size(); i += 2) {
    backwards.data.replace(i, 2, wide.data.substr(wide.data.size() - 2 - i, 2));
  }
  const Bytes file = Midi({On(0, 0, 69) + Off(480, 0, 69)});
  const auto hear = [&](const PatchSample &sample) {
    Patches patches(Patch({sample}));
    return Play(file);
  };
  const Samples expected = hear(wide);
  EXPECT_NEAR(Frequency(expected, 0, 0.5), 440, 0.2);
  EXPECT_EQ(hear(bytes), expected);
  EXPECT_EQ(hear(backwards), expected);
  PatchSample empty;
  empty.data = "";
  for (int modes : {0x01, 0x25}) {
    empty.modes = modes;
    EXPECT_EQ(Loudest(hear(empty), 0, 1), 0);
  }
}

TEST(Synth, ChoosesTheRecordingsOfASoundFont) {
  // Which recording sounds is heard from its pitch: they have one wave, two and four in 100 samples.
  const auto waves = [](int count) {
    std::vector<int16_t> pcm = Sine(4), faster;
    for (size_t i = 0; i < pcm.size(); ++i) faster.push_back(pcm[i * count % pcm.size()]);
    return faster;
  };
  const auto range = [](int low, int high) { return high << 8 | low; };
  const Bytes font =
      SoundFont({{0, 0, {}, {{{43, range(0, 69)}, {54, 1}, {53, 0}}, {{43, range(70, 127)}, {54, 1}, {53, 1}}}},
                 {0, 1, {{51, 12}}, {{{44, range(0, 64)}, {54, 1}, {53, 0}}, {{44, range(65, 127)}, {54, 1}, {53, 1}}}},
                 {8, 1, {}, {{{54, 1}, {53, 2}}}},
                 {128, 0, {}, {{{43, range(40, 42)}, {58, 41}, {54, 1}, {53, 2}}}}},
                {waves(1), waves(2), waves(4)});
  Font loaded(font);
  const auto hear = [](const Bytes &before, int channel, int note, int velocity = 100) {
    return Frequency(Play(Midi({before + On(0, channel, note, velocity) + Off(960, channel, note)})), 0.1, 0.9);
  };
  EXPECT_NEAR(hear("", 0, 69), 440, 0.2);
  EXPECT_NEAR(hear("", 0, 81), 1760, 0.5);
  EXPECT_NEAR(hear(Program(0, 0, 1), 0, 69, 64), 880, 0.3) << "the preset tunes it up";
  EXPECT_NEAR(hear(Program(0, 0, 1), 0, 69, 65), 1760, 0.5);
  EXPECT_NEAR(hear(Controller(0, 0, 0, 8) + Program(0, 0, 1), 0, 69), 1760, 0.5);
  EXPECT_NEAR(hear(Controller(0, 0, 0, 8), 0, 69), 440, 0.2) << "what a bank lacks comes from bank 0";
  EXPECT_NEAR(hear("", 9, 41), 1760, 0.5) << "a drum sounds on each key of its range";
  EXPECT_EQ(hear("", 9, 43), 0);
}

TEST(Synth, EndsNotesOfRecordingsWithoutALoop) {
  const Bytes song = Midi({On(0, 0, 69) + Off(240, 0, 69) + On(480, 1, 1, 1)});
  Font font(SoundFont({{0, 0, {}, {{{53, 0}}}}}, {Sine(880)}));
  const Samples heard = Play(song);
  EXPECT_GT(Loudest(heard, 0.1, 0.25), 0.02f);
  EXPECT_EQ(Loudest(heard, 0.4, 0.75), 0);  // pianos once sounded on to the end of their recordings
}

TEST(Synth, KeepsTheSidesAndVelocitiesOfASoundFont) {
  Font font(SoundFont({{0, 0, {}, {{{17, -500}, {44, 64 << 8}, {54, 1}, {53, 0}}}}}, {Sine(4)}));
  const Bytes centre = Controller(0, 0, 10, 64);  // it once made stereo instruments mono
  const Samples soft = Play(Midi({centre + On(0, 0, 69, 64) + Off(960, 0, 69)}));
  EXPECT_GT(Loudest(soft, 0.1, 0.9), 0.01f);
  EXPECT_EQ(Loudest(soft, 0.1, 0.9, 1), 0);
  EXPECT_EQ(Loudest(Play(Midi({centre + On(0, 0, 69, 65) + Off(960, 0, 69)})), 0, 1), 0);
}

// Their place was once in front of the recording.
TEST(Synth, ReleasesNotesOnTheirWayBack) {
  PatchSample sample;
  sample.modes |= 0x08;  // to and fro
  sample.loop_to = 40;
  sample.root = 30000;
  Patches patches(Patch({sample}));
  Bytes notes;
  for (int i = 0; i < 200; ++i) notes += On(0, 0, 60 + i % 60) + Off(1 + i % 5, 0, 60 + i % 60);
  EXPECT_GT(Loudest(Play(Midi({notes})), 0, 1), 0.01f);
}

// ---- Configuration ----

TEST(Synth, UnderstandsItsConfiguration) {
  Save("T:synth.pat", Patch({{}}));
  Save("T:synth.more", "drumset 0\n40 synth\n");
  Save("T:synth.round", "source synth.round");
  struct {
    const char *lines;
    bool good;
  } cases[] = {
      {"", true},
      {"# words\n\r\n  \t#extension comm words\nmap x\n", true},
      {"bank 0\n0 synth amp=800 note=127 pan=-100 keep=env keep=loop strip=tail # words", true},
      {"#extension bank 0\n5 'synth' pan=100", true},
      {"bank 0\n5 synth pan=+20", true},
      {"bank 0\n0 \"syn th\"", true},
      {"source synth.more\nbank 0\n0 synth", true},
      {"dir T: T:nowhere\ndefault synth", true},
      {"0 synth", false},
      {"source synth.more\n0 synth", false},
      {"bank 0\n128 synth", false},
      {"bank 128", false},
      {"bank -1", false},
      {"drumset", false},
      {"bank 0\n0", false},
      {"bank 0\n0 synth amp=801", false},
      {"bank 0\n0 synth pan=101", false},
      {"bank 0\n0 synth pan=middle", false},
      {"bank 0\n0 synth keep=tail", false},
      {"bank 0\n0 synth loud", false},
      {"bank 0\n0 \"synth\"x", false},
      {"bank 0\n0 \"syn'th\"", false},
      {"bank 0\n0 syn\"th", false},
      {"source T:nowhere", false},
      {"source synth.round", false},
      {"default", false},
      {"dir", false},
      {"soundfont synth.pat", false},
      {"unknown", false},
  };
  for (const auto &config : cases) {
    Save("T:synth.cfg", config.lines);
    Synth synth("TIMIDITY_CFG", "T:synth.cfg");
    EXPECT_EQ(Synth::IsOffered(), config.good) << config.lines;
  }
  Synth synth("TIMIDITY_CFG", "T:nowhere");
  EXPECT_FALSE(Synth::IsOffered());
}

TEST(Synth, PlaysTheDefaultForProgramsThatHaveNone) {
  PatchSample low;
  low.root = 880000;  // so it sounds an octave lower
  Save("T:low.pat", Patch({low}));
  Patches patches(Patch({{}}), "default low\nbank 0\n0 synth\n");
  for (int program : {0, 1}) {
    const Samples heard = Play(Midi({Program(0, 0, program) + On(0, 0, 69) + Off(960, 0, 69)}));
    EXPECT_NEAR(Frequency(heard, 0.1, 0.9), program ? 220 : 440, 0.3);
  }
}

TEST(Synth, PrefersPatchesWhereToldTo) {
  Save("T:synth.pat", Patch({{}}));
  Save("T:synth.sf2", SoundFont({{0, 0, {{51, 12}}, {{{54, 1}, {53, 0}}}}}, {Sine(4)}));
  const struct {
    const char *lines;
    double frequency;
  } cases[] = {{"soundfont synth.sf2", 880},
               {"soundfont synth.sf2 order=1", 440},
               {"soundfont synth.sf2\nfont order 1 0 0", 440},
               {"soundfont synth.sf2\nfont order 1 0 3", 880},
               {"soundfont synth.sf2\nfont exclude 0", 440}};
  for (const auto &config : cases) {
    Save("T:synth.cfg", Bytes("bank 0\n0 synth\n") + config.lines);
    Synth synth("TIMIDITY_CFG", "T:synth.cfg");
    EXPECT_NEAR(Frequency(Play(Midi({On(0, 0, 69) + Off(960, 0, 69)})), 0.1, 0.9), config.frequency, 0.3)
        << config.lines;
  }
}

TEST(Synth, SharesInstrumentsBetweenSongs) {
  Patches patches;
  const Bytes song = Midi({On(0, 0, 69) + Off(96, 0, 69)});
  MIX_Audio *audio = Load(song);
  Save("T:synth.pat", "no longer needed");
  EXPECT_GT(Loudest(Play(song), 0, 1), 0);
  MIX_DestroyAudio(audio);
  EXPECT_EQ(Loudest(Play(song), 0, 1), 0);
}

// ---- Damage and want ----

// Each byte in turn is as wrong as can be, and each file ends early.
template <class Use>
void Damage(const Bytes &file, Use use) {
  for (size_t i = 0; i < file.size(); i += i < 400 || i + 900 > file.size() ? 7 : 101) {
    Bytes damaged = file;
    damaged[i] = char(i % 2 ? 0xFF : file[i] ^ 0x80);
    use(damaged);
    if (i % 4 == 0) use(file.substr(0, i));
  }
}

TEST(Synth, SurvivesDamagedFiles) {
  const Bytes song = Midi({Tempo(0, 400000) + Program(0, 1, 1), On(0, 0, 60) + Off(50, 0, 60) + Wheel(0, 1, 9000) +
                                                                    On(0, 1, 69) + On(0, 9, 40) + On(9, 2, 1)});
  PatchSample sample;
  sample.modes = 0x7D;
  const Bytes patch = Patch({{}, sample});
  const Bytes font = SoundFont({{0, 0, {{48, 10}}, {{{54, 1}, {6, 20}, {53, 0}}, {{43, 0x7F3C}, {54, 3}, {53, 0}}}},
                                {128, 0, {}, {{{43, 0x2A23}, {53, 0}}}}},
                               {Sine(1)});
  int heard = 0;
  Damage(patch, [&](const Bytes &damaged) {
    Patches patches(damaged, "bank 0\n0 synth keep=env\ndrumset 0\n40 synth");
    heard += !Play(song).empty();
  });
  EXPECT_GT(heard, 10) << "a patch may be missing";
  Damage(font, [&](const Bytes &damaged) {
    Font loaded(damaged);
    if (Synth::IsOffered()) Play(song);
  });
  Patches patches;
  Damage(song, [](const Bytes &damaged) { MIX_DestroyAudio(Load(damaged)); });
}

TEST(Synth, SurvivesEveryLackOfMemory) {
  Save("T:synth.pat", Patch({{}}));
  Save("T:synth.cfg", "bank 0\n0 synth\ndrumset 0\n40 synth");
  const Bytes song = Midi({On(0, 0, 69) + On(0, 9, 40) + Off(96, 0, 69)});
  SweepAllocations([&] {
    if (!VYR_SetEnvironmentVariable(VYR_GetEnvironment(), "TIMIDITY_CFG", "T:synth.cfg", true)) return false;
    VYR_IOStream *io = MIX_Init() ? VYR_IOFromConstMem(song.data(), song.size()) : nullptr;
    MIX_Audio *audio = io ? MIX_LoadAudioFromStream(nullptr, io, true, true) : nullptr;
    const bool loaded = audio;
    if (audio) MIX_DestroyAudio(audio);
    MIX_Quit();
    return loaded;
  });
}

}  // namespace
