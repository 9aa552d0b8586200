// Sound through the system's device, down to the files that it plays into and records from.
#include <control.h>
#include <control_ahi.h>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vyr3/vyr3.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <limits>
#include <string>
#include <thread>
#include <vector>

#include "base/bytes.h"

namespace {

constexpr VYR_AudioSpec kStereo = {VYR_AUDIO_S16, 2, 44100};

bool WaitFor(const std::function<bool()> &condition) {
  for (int i = 0; i < 5000; ++i) {
    if (condition()) return true;
    VYR_Delay(2);
  }
  return false;
}

// Frame n of the endless sound: no value is 0, and no two parts of it are alike for a long time.
int16_t Sample(uint64_t n) { return int16_t((n * n * 7 + n * 3) >> 3 | 1); }

void WriteWav(const std::string &path, int samples) {
  std::string bytes;
  auto put = [&](uint32_t value, int size) {
    for (; size--; value >>= 8) bytes += char(value);
  };
  bytes += "RIFF", put(0, 4), bytes += "WAVEfmt ";
  put(16, 4), put(1, 2), put(2, 2), put(44100, 4), put(44100 * 4, 4), put(4, 2), put(16, 2);
  bytes += "data", put(samples * 2, 4);
  for (int i = 0; i < samples; ++i) put(Sample(i), 2);
  std::ofstream(path, std::ios::binary) << bytes;
}

// Supplies the endless sound as a device asks for it.
struct Source {
  std::atomic<uint64_t> next = 0;
  static void Play(void *data, VYR_AudioStream *stream, int missing, int) {
    auto *self = static_cast<Source *>(data);
    std::vector<int16_t> samples(missing / 2);
    for (auto &sample : samples) sample = Sample(self->next++);
    VYR_PutAudioStreamData(stream, samples.data(), missing);
  }
  // False when it stops before.
  bool Reaches(uint64_t count) const {
    for (uint64_t before; (before = next) <= count;)
      if (!WaitFor([&] { return next > before; })) return false;
    return true;
  }
};

struct Ahi : testing::Test {
  std::string folder, file;
  Source source;  // lasts longer than the device that asks it

  Ahi() {
    char name[] = "/tmp/ahi-XXXXXX";
    folder = mkdtemp(name);
    file = folder + "/played.wav";
    PlayToFile(file.c_str());
    SetAudioPreferences(0, 0);
    VYR_SetHintWithPriority("VYR_AUDIO_DRIVER", nullptr, VYR_HINT_OVERRIDE);
  }
  ~Ahi() override {
    VYR_Quit();
    StopFailures();
    SetMissing("ahi.device", false);
    SetAudioPace(AUDIO_REAL_TIME);
    PlayToFile("/dev/null");
    RecordFromFile(nullptr);
    std::filesystem::remove_all(folder);
  }
  void Start() { ASSERT_TRUE(VYR_Init(VYR_INIT_AUDIO)) << VYR_GetError(); }
};

}  // namespace

// Reads what is played from a pipe, and counts the silences between the sounds.
struct Judge {
  uint64_t heard = 0;  // samples; all those before were right
  int silences = 0;

  void Listen(const std::string &pipe) {
    std::ifstream file(pipe, std::ios::binary);
    char header[44];
    file.read(header, sizeof header);
    bool silent = false;
    std::vector<char> bytes(1 << 17);
    while (file.read(bytes.data(), bytes.size()), file.gcount())
      for (int i = 0; i < file.gcount(); i += 2) {
        const auto sample = int16_t(ReadU16LE(&bytes[i]));
        if (sample && sample != Sample(heard)) return ADD_FAILURE() << "after " << heard << " samples";
        if (sample) silences += silent && heard, ++heard;
        silent = !sample;
      }
  }
};

// The whole road, for ten minutes of the device's time. The file must hold every sample that was put, and silence only
// where a change of the preferences closed the unit. PLAY_MINUTES makes it last longer.
TEST_F(Ahi, PlaysEverySampleAcrossChangedPreferences) {
  const char *minutes = getenv("PLAY_MINUTES");
  const uint64_t total = (minutes ? atoi(minutes) : 10) * uint64_t{60 * 44100 * 2};
  ASSERT_EQ(mkfifo(file.c_str(), 0600), 0);
  Judge judge;
  std::thread listener([&] { judge.Listen(file); });
  SetAudioPace(AUDIO_SIMULATED);
  Start();
  const uint64_t gaps = GetAudioState().gaps;
  VYR_AudioStream *stream =
      VYR_OpenAudioDeviceStream(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, &kStereo, Source::Play, &source);
  VYR_ResumeAudioStreamDevice(stream);
  constexpr uint32_t kFrequencies[] = {48000, 48000, 96000};  // the second is no change
  for (int i = 0; i < 3; ++i) {
    EXPECT_TRUE(source.Reaches(total / 4 * (i + 1)));
    SetAudioPreferences(AudioMode(16, 2), kFrequencies[i]);
    EXPECT_TRUE(WaitFor([&] { return GetAudioState().frequency == kFrequencies[i]; }));
  }
  EXPECT_TRUE(source.Reaches(total));
  VYR_DestroyAudioStream(stream);
  EXPECT_EQ(GetAudioState().gaps, gaps);
  PlayToFile("/dev/null");
  listener.join();
  EXPECT_EQ(judge.heard, source.next);
  EXPECT_EQ(judge.silences, 2);
}

// The machine's sound system as its settings describe it: the file that "default" writes into.
struct SoundSystem {
  std::string settings;
  explicit SoundSystem(const std::string &folder) : settings(folder + "/settings") {
    Change("");
    setenv("ALSA_CONFIG_PATH", settings.c_str(), 1);
    PlayToFile(nullptr);
  }
  ~SoundSystem() { unsetenv("ALSA_CONFIG_PATH"); }
  void Change(const std::string &file, const std::string &more = "pcm.default card") {
    std::ofstream(settings + ".new") << (file.empty() ? ""
                                                      : "pcm.nothing.type null\npcm.card { type file; format raw; "
                                                        "slave.pcm nothing; file \"" +
                                                            file + "\" }\n" + more + "\n");
    std::filesystem::rename(settings + ".new", settings);
  }
  static bool Missing() { return !dlopen("libasound.so.2", RTLD_NOW); }
};

// A program once stayed silent after the sound system had been started anew.
TEST_F(Ahi, FindsASoundSystemThatComesLater) {
  if (SoundSystem::Missing()) GTEST_SKIP() << "no libasound";
  SoundSystem system(folder);
  Start();
  VYR_AudioStream *stream =
      VYR_OpenAudioDeviceStream(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, &kStereo, Source::Play, &source);
  VYR_ResumeAudioStreamDevice(stream);
  EXPECT_TRUE(source.Reaches(20000)) << "silence takes its time too";
  system.Change(file);
  EXPECT_TRUE(WaitFor([&] { return std::filesystem::exists(file) && std::filesystem::file_size(file) > 10000; }));
}

// One that never answers once kept programs from ending.
TEST_F(Ahi, LeavesASoundSystemBehindThatHangs) {
  if (SoundSystem::Missing()) GTEST_SKIP() << "no libasound";
  SoundSystem system(folder);
  ASSERT_EQ(mkfifo(file.c_str(), 0600), 0);
  system.Change(file);
  Start();
  VYR_ResumeAudioStreamDevice(
      VYR_OpenAudioDeviceStream(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, &kStereo, Source::Play, &source));
  EXPECT_TRUE(source.Reaches(100000));
  std::atomic<bool> ended = false;
  std::thread reader([&] {
    EXPECT_TRUE(WaitFor([&] { return ended.load(); }));
    std::ifstream(file).ignore(std::numeric_limits<std::streamsize>::max());  // lets it go on to its end
  });
  VYR_Quit();
  ended = true;
  reader.join();
}

// All but the front ones were once left out.
TEST_F(Ahi, PlaysAllChannelsOnAStereoCard) {
  if (SoundSystem::Missing()) GTEST_SKIP() << "no libasound";
  SoundSystem system(folder);
  system.Change(file,
                "pcm.two { type multi; slaves.a { pcm card; channels 2 }\n"
                "bindings { 0 { slave a; channel 0 } 1 { slave a; channel 1 } } }\n"
                "pcm.default { type plug; slave.pcm two }");
  Start();
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 6, 44100};
  // One channel after the other, then none, and so on: the file begins anew whenever the card is opened again.
  auto play = [](void *, VYR_AudioStream *stream, int missing, int) {
    for (; missing > 0; missing -= 7 * 500 * 6 * 4) {
      std::vector<float> frames(7 * 500 * 6);
      for (int i = 0; i < 6 * 500; ++i) frames[i * 6 + i / 500] = 1;
      VYR_PutAudioStreamData(stream, frames.data(), int(frames.size() * 4));
    }
  };
  VYR_ResumeAudioStreamDevice(VYR_OpenAudioDeviceStream(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, &spec, play, nullptr));
  std::string sides;  // where each is louder
  auto all_heard = [&] {
    std::ifstream played(file, std::ios::binary);
    std::pair<uint32_t, uint32_t> last = {};
    sides.clear();
    for (char frame[8]; played.read(frame, sizeof frame);) {
      const std::pair now = {ReadU32LE(frame), ReadU32LE(frame + 4)};
      if (now != last) sides += now.first > now.second ? 'L' : now.first < now.second ? 'R' : now.first ? 'C' : '.';
      last = now;
    }
    return sides.find(".LRCCLR.") != sides.npos;
  };
  EXPECT_TRUE(WaitFor(all_heard)) << sides;
}

// Servers hand over much at once when the reader was late. He once took that for a broken device, read no faster than
// the sound came in, and so stayed late for good.
TEST_F(Ahi, CatchesUpWithARecording) {
  if (SoundSystem::Missing()) GTEST_SKIP() << "no libasound";
  SoundSystem system(folder);
  system.Change(file, "pcm.default nothing");  // has sound at any time
  Start();
  VYR_AudioStream *stream = VYR_OpenAudioDeviceStream(VYR_AUDIO_DEVICE_DEFAULT_RECORDING, &kStereo, nullptr, nullptr);
  VYR_ResumeAudioStreamDevice(stream);
  constexpr int kSecond = 44100 * 4;
  uint64_t best = 1000;
  for (int i = 0; i < 30 && best > 800; ++i) {  // the machine may be busy
    const uint64_t start = VYR_GetTicks();
    VYR_ClearAudioStream(stream);
    ASSERT_TRUE(WaitFor([&] { return VYR_GetAudioStreamAvailable(stream) >= kSecond; }));
    best = std::min(best, VYR_GetTicks() - start);
  }
  EXPECT_LE(best, 800u) << "a second of sound";
}

TEST_F(Ahi, HearsWhatTheExamplePlays) {
  const std::string program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../examples/play";
  const std::string input = folder + "/input.wav";
  if (access(program.c_str(), X_OK)) GTEST_SKIP() << "not built";
  WriteWav(input, 20000);
  setenv("PROGRAM", program.c_str(), 1);  // whatever its path has that a shell would take for its own
  const int result = system(("MORPHOS_SOUND=" + file + " \"$PROGRAM\" " + input).c_str());
  if (WEXITSTATUS(result) == 126) GTEST_SKIP() << "made for another machine";
  ASSERT_EQ(result, 0);
  auto read = [](const std::string &path) {  // without the silence: there is more of it on a busy machine
    std::ifstream file(path, std::ios::binary);
    file.ignore(44);
    std::vector<uint16_t> sound;
    for (char sample[2]; file.read(sample, sizeof sample);)
      if (ReadU16LE(sample)) sound.push_back(ReadU16LE(sample));
    return sound;
  };
  EXPECT_EQ(read(input).size(), 20000u);
  EXPECT_TRUE(read(file) == read(input));
}

TEST_F(Ahi, PlaysInTheNearestFormatThatTheSystemHas) {
  const struct {
    VYR_AudioSpec wish, opened;
  } kCases[] = {
      {{VYR_AUDIO_U8, 1, 44100}, {VYR_AUDIO_S16, 2, 44100}},
      {{VYR_AUDIO_F32, 2, 48000}, {VYR_AUDIO_S32, 2, 48000}},
      {{VYR_AUDIO_S16, 8, 96000}, {VYR_AUDIO_S32, 8, 96000}},
  };
  SetAudioPace(AUDIO_SIMULATED);
  for (auto &c : kCases) {
    Start();
    VYR_AudioStream *stream = VYR_OpenAudioDeviceStream(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, &c.wish, nullptr, nullptr);
    VYR_AudioSpec spec;
    ASSERT_TRUE(VYR_GetAudioDeviceFormat(VYR_GetAudioStreamDevice(stream), &spec, nullptr));
    EXPECT_EQ(spec.format, c.opened.format);
    EXPECT_EQ(spec.channels, c.opened.channels);
    // Every channel has a value of its own; the file must have them in the same order.
    std::vector<float> frame, played;
    for (int channel = 0; channel < c.wish.channels; ++channel) frame.push_back((channel + 1) / 16.f);
    const VYR_AudioSpec floats = {VYR_AUDIO_F32, c.wish.channels, c.wish.freq};
    ASSERT_TRUE(VYR_SetAudioStreamFormat(stream, &floats, nullptr));
    VYR_PutAudioStreamData(stream, frame.data(), int(frame.size() * 4));
    VYR_FlushAudioStream(stream);
    VYR_ResumeAudioStreamDevice(stream);
    EXPECT_TRUE(WaitFor([&] { return !VYR_GetAudioStreamAvailable(stream); }));
    VYR_Quit();

    uint8_t *sound;
    uint32_t length;
    ASSERT_TRUE(VYR_LoadWAV(file.c_str(), &spec, &sound, &length)) << VYR_GetError();
    EXPECT_EQ(spec.channels, c.opened.channels);
    EXPECT_EQ(spec.freq, c.opened.freq);
    for (uint32_t i = 0; i < length; i += VYR_AUDIO_BYTESIZE(spec.format)) {
      const bool wide = VYR_AUDIO_BITSIZE(spec.format) == 32;
      const auto sample = int32_t(wide ? ReadU32LE(sound + i) : uint32_t{ReadU16LE(sound + i)} << 16);
      if (sample) played.push_back(sample / 2147483648.f);
    }
    if (frame.size() == 1) frame.push_back(frame[0]);
    EXPECT_EQ(played, frame);
    VYR_FreeMemory(sound);
  }
}

TEST_F(Ahi, RecordsWithoutAGap) {
  constexpr int kSamples = 44100 * 2 * 3;
  WriteWav(file, kSamples);
  EXPECT_FALSE(RecordFromFile(folder.c_str()));
  ASSERT_TRUE(RecordFromFile(file.c_str()));
  Start();
  VYR_AudioStream *stream = VYR_OpenAudioDeviceStream(VYR_AUDIO_DEVICE_DEFAULT_RECORDING, &kStereo, nullptr, nullptr);
  ASSERT_TRUE(stream);
  VYR_ResumeAudioStreamDevice(stream);
  std::vector<int16_t> got(16 * 1024);
  const int length = int(got.size() * 2);
  EXPECT_TRUE(WaitFor([&] { return VYR_GetAudioStreamAvailable(stream) >= length; }));
  ASSERT_EQ(VYR_GetAudioStreamData(stream, got.data(), length), length);
  // Some of it was recorded before anybody listened.
  int start = 0;
  auto fits = [&] { return Sample(start) == got[0] && Sample(start + 1) == got[1] && Sample(start + 2) == got[2]; };
  while (start < kSamples && !fits()) start += 2;
  for (size_t i = 0; i < got.size(); ++i) ASSERT_EQ(got[i], Sample(start + i)) << i;
}

TEST_F(Ahi, FailsWithoutTheSystemsDevice) {
  SetMissing("ahi.device", true);
  EXPECT_FALSE(VYR_Init(VYR_INIT_AUDIO));
  EXPECT_STREQ(VYR_GetError(), "Failed to open AHI device");
}

TEST_F(Ahi, LosesADeviceThatCantBeOpened) {
  Start();
  FailCalls("OpenDevice ahi.device");
  VYR_AudioDeviceID device = VYR_OpenAudioDevice(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, nullptr);
  int count;
  EXPECT_TRUE(WaitFor([&] {
    VYR_PumpEvents();
    VYR_FreeMemory(VYR_GetAudioPlaybackDevices(&count));
    return !count;
  }));
  VYR_CloseAudioDevice(device);
}

// Closing in the middle of a reopening once lost the device for the rest of the session.
TEST_F(Ahi, KeepsADeviceThatIsClosedWhileItReopens) {
  Start();
  VYR_AudioDeviceID device = VYR_OpenAudioDevice(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, nullptr);
  EXPECT_TRUE(WaitFor([] { return GetAudioState().open_units == 1; }));
  SetAudioPreferences(AudioMode(16, 2), 32000);
  FailCalls("OpenDevice ahi.device", 1000);
  EXPECT_TRUE(WaitFor([] { return GetAudioState().open_units == 0; }));
  VYR_CloseAudioDevice(device);
  StopFailures();
  VYR_PumpEvents();
  int count;
  VYR_FreeMemory(VYR_GetAudioPlaybackDevices(&count));
  EXPECT_EQ(count, 1);
}

// Neither errors nor an output that returns everything at once make the thread spin, or end the sound.
TEST_F(Ahi, PacesItselfWhenTheSystemDoesNot) {
  Start();
  SetAudioPace(AUDIO_AT_ONCE);
  FailCalls("CMD_WRITE", 3);
  VYR_AudioStream *stream =
      VYR_OpenAudioDeviceStream(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, &kStereo, Source::Play, &source);
  VYR_ResumeAudioStreamDevice(stream);
  const uint64_t start = VYR_GetTicks();
  EXPECT_TRUE(source.Reaches(44100));
  EXPECT_GT(VYR_GetTicks() - start, 250u) << "half a second of sound";
}
