// Devices on the driver without sound: what they open as, and what their streams hear and say.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <atomic>
#include <functional>
#include <thread>
#include <utility>
#include <vector>

#include "frame/library.h"
#include "frame/opener.cpp"  // this program has openers of its own
#include "tests/sweep.h"

namespace {

// Opens devices on the "dummy" driver and watches them from outside, through public calls and
// callbacks. The devices run on threads of their own, so the tests change something and then poll
// with WaitFor until its effect shows. Tone feeds a stream with a constant frame, Listener catches
// what the device mixed from such streams, and OwnPlayer checks that callbacks count for the right
// opener. The fixture starts audio before each of its tests and quits after it, while the tests
// without it start and end audio themselves.
constexpr VYR_AudioSpec kStereo = {VYR_AUDIO_S16, 2, 44100}, kFloats = {VYR_AUDIO_F32, 2, 44100};
constexpr auto kPlayback = VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, kRecording = VYR_AUDIO_DEVICE_DEFAULT_RECORDING;

void SetHint(const char *name, const char *value) { VYR_SetHintWithPriority(name, value, VYR_HINT_OVERRIDE); }

// Polls for at least 20 seconds, 10000 times 2 ms, so that something that never happens fails a
// test instead of hanging it. The condition runs on the calling thread while devices work on
// others, so what it reads must be atomic or guarded by the library.
bool WaitFor(const std::function<bool()> &condition) {
  for (int i = 0; i < 10000; ++i) {
    if (condition()) return true;
    VYR_Delay(2);
  }
  return false;
}

// The hints must be set before VYR_Init, which picks the driver. The locals of a test are gone
// before this destructor quits audio, so a test has to pause, unbind or close whatever would still
// call into them.
struct AudioDevice : testing::Test {
  AudioDevice() {
    SetHint("VYR_AUDIO_DRIVER", "dummy");
    SetHint("VYR_AUDIO_DUMMY_TIMESCALE", "0.1");
    EXPECT_TRUE(VYR_Init(VYR_INIT_AUDIO)) << VYR_GetError();
  }
  ~AudioDevice() override { VYR_Quit(); }
};

// Keeps the last buffer that a device mixed or recorded.
struct Listener {
  // Written on the device's thread and read on the test's, hence atomic.
  std::atomic<int> buffers = 0;
  std::atomic<float> left = 0, right = 0;

  static void Hear(void *data, const VYR_AudioSpec *spec, float *buffer, int length) {
    auto *self = static_cast<Listener *>(data);
    EXPECT_EQ(spec->format, VYR_AUDIO_F32);
    // The length is in bytes, and a stereo frame of floats has 8: 8192 bytes are 1024 frames,
    // whose last samples are at 2046 and 2047. The count goes up after both values are stored, so
    // whoever sees the new count sees values at least as new.
    self->left = buffer[length / 8 * 2 - 2];  // the last frame
    self->right = buffer[length / 8 * 2 - 1];
    ++self->buffers;
  }
  // Two buffers later, all that was changed before the call shows.
  void HearMore() {
    // One more buffer wouldn't do: it may have been under way, already mixed the old way, when the
    // change was made. The second one began after the first was counted.
    int now = buffers;
    EXPECT_TRUE(WaitFor([&] { return buffers >= now + 2; }));
  }
};

// Always has another frame {left, right}.
struct Tone {
  float frame[2];
  VYR_AudioStream *stream;

  // The callback keeps a pointer to this object, so a Tone must stay where it was made until its
  // stream is destroyed.
  Tone(float left, float right) : frame{left, right}, stream(VYR_CreateAudioStream(&kFloats, &kFloats)) {
    VYR_SetAudioStreamGetCallback(stream, Play, this);
  }
  ~Tone() { VYR_DestroyAudioStream(stream); }
  static void Play(void *data, VYR_AudioStream *stream, int missing, int) {
    // Missing is in bytes and may end within a frame: for 12 bytes it puts two frames, 16 bytes,
    // since too much does no harm and too little would leave a gap.
    for (; missing > 0; missing -= 8) VYR_PutAudioStreamData(stream, static_cast<Tone *>(data)->frame, 8);
  }
};

const PerOpener<std::atomic<int>> heard;

// What a library that builds on vyr3 hands over with its callbacks.
struct OwnPlayer {
  Opener *opener;  // first, where OwnCallback looks for it
  VYR_AudioStream *stream;
  std::vector<char> state;

  // Adds the result of the call, true or false, so this counts successful puts and not bytes.
  static void Play(void *, VYR_AudioStream *stream, int missing, int) {
    const std::vector<uint8_t> silence(missing);
    *heard += VYR_PutAudioStreamData(stream, silence.data(), missing);
  }
  // Turning the sign tells in one number how often Play ran and that the cleanup ran: after 5 puts
  // it is -5, and a second cleanup would make it positive again.
  static void Clean(void *, void *) { *heard = -*heard; }
  OwnPlayer() : state(OpenerPlace::BlockSize() + 16) {
    // Rounds up to a multiple of 16, for which the vector has 16 bytes to spare. At most 15 are
    // skipped, so a whole block still fits behind the rounded address.
    opener = reinterpret_cast<Opener *>((reinterpret_cast<uintptr_t>(state.data()) + 15) & ~uintptr_t{15});
    OpenerPlace::ConstructAll(opener);
    // Both callbacks get this object as their data, and OwnCallback finds the opener in it. So the
    // opener has to be complete before the stream is opened.
    stream = VYR_OpenAudioDeviceStream(kPlayback, &kStereo, OwnCallback<Play>::Call, this);
    VYR_SetPointerPropertyWithCleanup(VYR_GetAudioStreamProperties(stream), "player", this, OwnCallback<Clean>::Call,
                                      this);
  }
  ~OwnPlayer() { VYR_DestroyAudioStream(stream); }
  // The test's own thread is in no opener's scope, so it must enter this one to read the number
  // that the callbacks counted there.
  int Heard() const {
    OpenerScope scope(opener);
    return *heard;
  }
};

}  // namespace

TEST(AudioDrivers, AreChosenByName) {
  // Names are tried from left to right without regard to case, and empty ones between commas are
  // skipped. The start of a name isn't enough: "dumm," finds nothing, and the error repeats the
  // hint as a whole.
  constexpr struct {
    const char *hint, *driver, *error;
  } kCases[] = {
      {"dummy", "dummy", ""},
      {"DUMMY", "dummy", ""},
      {"pulse,dummy", "dummy", ""},
      {"nothing,,dummy", "dummy", ""},
      {"nothing", nullptr, "Audio target 'nothing' not available"},
      {"dumm,", nullptr, "Audio target 'dumm,' not available"},
  };
  for (auto &c : kCases) {
    SetHint("VYR_AUDIO_DRIVER", c.hint);
    VYR_ClearError();
    EXPECT_EQ(VYR_Init(VYR_INIT_AUDIO), c.driver != nullptr) << c.hint;
    // For hints that fit no driver both sides are null, which EXPECT_STREQ takes as equal.
    EXPECT_STREQ(VYR_GetCurrentAudioDriver(), c.driver) << c.hint;
    EXPECT_STREQ(c.driver ? "" : VYR_GetError(), c.error);
    VYR_Quit();
  }
  ASSERT_EQ(VYR_GetNumAudioDrivers(), 2);
  EXPECT_STREQ(VYR_GetAudioDriver(0), "dummy");
  EXPECT_STREQ(VYR_GetAudioDriver(1), "morphos");
  EXPECT_FALSE(VYR_GetAudioDriver(2));
  EXPECT_FALSE(VYR_OpenAudioDevice(kPlayback, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Audio subsystem is not initialized");
}

TEST_F(AudioDevice, AreListedAndAnnounced) {
  int count;
  VYR_AudioDeviceID *playback = VYR_GetAudioPlaybackDevices(&count);
  ASSERT_EQ(count, 1);
  // The list ends with a 0 behind its last device, so it can also be walked without the count, as
  // a caller must who passes null for it.
  EXPECT_EQ(playback[1], 0u);
  VYR_AudioDeviceID *recording = VYR_GetAudioRecordingDevices(nullptr);
  EXPECT_EQ(playback[0] & 3, 3u);
  EXPECT_EQ(recording[0] & 3, 2u);
  EXPECT_STREQ(VYR_GetAudioDeviceName(playback[0]), "System audio playback device");
  EXPECT_STREQ(VYR_GetAudioDeviceName(kRecording), "System audio recording device");

  // Starting audio in the fixture has queued these, the playback device first.
  std::vector<VYR_AudioDeviceEvent> added;
  for (VYR_Event event; VYR_PollEvent(&event);)
    if (event.type == VYR_EVENT_AUDIO_DEVICE_ADDED) added.push_back(event.audio_device);
  ASSERT_EQ(added.size(), 2u);
  EXPECT_EQ(added[0].which, playback[0]);
  EXPECT_FALSE(added[0].recording);
  EXPECT_EQ(added[1].which, recording[0]);
  EXPECT_TRUE(added[1].recording);
  VYR_FreeMemory(playback);
  VYR_FreeMemory(recording);
}

TEST_F(AudioDevice, OpensAsTheNearestFormat) {
  // A wish goes before the hints, as the second row shows, and hints count where the wish is
  // empty. The first row gets kStereo although it asked for less. Values that make no sense fall
  // back, such as "f32" in small letters or "-5", and too large ones are cut: 1000 channels to 8,
  // 2000000000 Hz to 384000. The number of frames grows with the frequency: 96000 Hz gets 2048,
  // 96001 gets 4096.
  const struct {
    VYR_AudioSpec wish, opened;
    const char *format, *channels, *frequency, *frames;
    int sample_frames;
  } kCases[] = {
      {{VYR_AUDIO_U8, 1, 8000}, kStereo, nullptr, nullptr, nullptr, nullptr, 1024},
      {{VYR_AUDIO_F32, 6, 96000}, {VYR_AUDIO_F32, 6, 96000}, "S16", "2", "48000", nullptr, 2048},
      {{}, {VYR_AUDIO_F32, 4, 48001}, "F32", "4", "48001", nullptr, 2048},
      {{}, {VYR_AUDIO_S16, 8, 96001}, "f32", "1000", "96001", nullptr, 4096},
      {{}, kStereo, "S8", "none", "-5", "256", 256},
      {{VYR_AUDIO_S16, 2, 2000000000}, {VYR_AUDIO_S16, 2, 384000}, nullptr, nullptr, nullptr, nullptr, 4096},
      {{}, kStereo, nullptr, nullptr, nullptr, "2000000000", 1 << 20},
  };
  SetHint("VYR_AUDIO_DUMMY_TIMESCALE", "0.001");
  for (auto &c : kCases) {
    SetHint("VYR_AUDIO_FORMAT", c.format);
    SetHint("VYR_AUDIO_CHANNELS", c.channels);
    SetHint("VYR_AUDIO_FREQUENCY", c.frequency);
    SetHint("VYR_AUDIO_DEVICE_SAMPLE_FRAMES", c.frames);
    VYR_AudioSpec spec, same;
    // Rows with an empty wish are opened with null here and with a zeroed spec below, and both
    // must lead to the same format.
    VYR_AudioDeviceID device = VYR_OpenAudioDevice(kPlayback, c.wish.format ? &c.wish : nullptr);
    EXPECT_TRUE(VYR_GetAudioDeviceFormat(device, &same, nullptr));
    EXPECT_EQ(same.format, c.opened.format) << "no wish once meant no hint either";
    VYR_CloseAudioDevice(device);
    device = VYR_OpenAudioDevice(kPlayback, &c.wish);
    ASSERT_TRUE(device) << VYR_GetError();
    int frames;
    EXPECT_TRUE(VYR_GetAudioDeviceFormat(device, &spec, &frames));
    EXPECT_EQ(spec.format, c.opened.format);
    EXPECT_EQ(spec.channels, c.opened.channels);
    EXPECT_EQ(spec.freq, c.opened.freq);
    EXPECT_EQ(frames, c.sample_frames);

    constexpr VYR_AudioSpec kOther = {VYR_AUDIO_S32, 2, 192000};
    // Opening an id that came from an open gives a second user of the same physical device, which
    // keeps its format whatever this one asks for. The device closes with its last user, so the
    // next row can open it in another format.
    VYR_AudioDeviceID second = VYR_OpenAudioDevice(device, &kOther);
    VYR_CloseAudioDevice(device);
    EXPECT_TRUE(VYR_GetAudioDeviceFormat(second, &same, nullptr)) << "closed with its first user";
    EXPECT_EQ(same.freq, spec.freq);
    VYR_CloseAudioDevice(second);
    EXPECT_FALSE(VYR_GetAudioDeviceFormat(second, &same, nullptr));
  }
  for (VYR_AudioSpec bad : {VYR_AudioSpec{VYR_AUDIO_S16, 9, 44100}, {0x8018, 2, 44100}})
    EXPECT_FALSE(VYR_OpenAudioDevice(kPlayback, &bad));
}

TEST_F(AudioDevice, BindsStreamsAllOrNone) {
  VYR_AudioDeviceID device = VYR_OpenAudioDevice(kPlayback, nullptr);
  VYR_AudioStream *pair = VYR_OpenAudioDeviceStream(kPlayback, nullptr, nullptr, nullptr);
  ASSERT_TRUE(device && pair);
  VYR_AudioDeviceID pair_device = VYR_GetAudioStreamDevice(pair);
  Tone a(0, 0), b(0, 0);
  int count;
  VYR_AudioDeviceID *physical = VYR_GetAudioPlaybackDevices(&count);
  const struct {
    VYR_AudioDeviceID device;
    std::vector<VYR_AudioStream *> streams;
    const char *error;
  } kCases[] = {
      {device, {a.stream, nullptr}, "Stream #1 is NULL"},
      {device, {a.stream, b.stream, a.stream}, "Stream #2 is already bound to a device"},
      {device, {a.stream, pair}, "Stream #1 is already bound to a device"},
      {pair_device, {a.stream}, "Cannot change stream bindings on device opened with VYR_OpenAudioDeviceStream"},
      {physical[0],
       {a.stream},
       "Audio streams are bound to device ids from VYR_OpenAudioDevice, not raw physical devices"},
      {0, {a.stream}, "Invalid audio device instance ID"},
  };
  for (auto &c : kCases) {
    // Each failing list starts with a stream that could have been bound. It must be free again
    // afterwards, also where it is in the list twice and is itself the reason for the failure.
    EXPECT_FALSE(VYR_BindAudioStreams(c.device, c.streams.data(), int(c.streams.size())));
    EXPECT_STREQ(VYR_GetError(), c.error);
    EXPECT_EQ(VYR_GetAudioStreamDevice(a.stream), 0u);
  }
  VYR_FreeMemory(physical);
  EXPECT_TRUE(VYR_BindAudioStream(device, a.stream));
  EXPECT_EQ(VYR_GetAudioStreamDevice(a.stream), device);
  // Closing a device lets go of its streams but doesn't destroy them, which is still up to Tone.
  VYR_CloseAudioDevice(device);
  EXPECT_EQ(VYR_GetAudioStreamDevice(a.stream), 0u);

  VYR_UnbindAudioStream(pair);
  EXPECT_EQ(VYR_GetAudioStreamDevice(pair), pair_device) << "only its end ends this binding";
  // A stream opened together with its device starts paused, and resuming the stream resumes the
  // device. Destroying the stream also closes the device, so its id is refused afterwards.
  EXPECT_TRUE(VYR_AudioStreamDevicePaused(pair));
  EXPECT_TRUE(VYR_ResumeAudioStreamDevice(pair));
  EXPECT_FALSE(VYR_AudioDevicePaused(pair_device));
  VYR_DestroyAudioStream(pair);
  EXPECT_FALSE(VYR_PauseAudioDevice(pair_device));
}

TEST_F(AudioDevice, MixesWhatItsStreamsPlay) {
  VYR_AudioDeviceID device = VYR_OpenAudioDevice(kPlayback, nullptr);
  Listener listener;
  EXPECT_TRUE(VYR_SetAudioPostmixCallback(device, Listener::Hear, &listener));
  listener.HearMore();  // also without any stream
  EXPECT_EQ(listener.left, 0);

  Tone a(.25f, .5f), b(.125f, -.25f);
  VYR_AudioStream *both[] = {a.stream, b.stream};
  EXPECT_TRUE(VYR_BindAudioStreams(device, both, 2));
  listener.HearMore();
  // .25 + .125 on the left and .5 - .25 on the right. All values here are sums of powers of two,
  // which floats add and halve without rounding, so they can be compared exactly.
  EXPECT_EQ(listener.left, .375f);
  EXPECT_EQ(listener.right, .25f);
  constexpr int kRight[] = {1, 1};
  EXPECT_TRUE(VYR_SetAudioStreamOutputChannelMap(a.stream, kRight, 2)) << "ignored: this side is the device's";
  EXPECT_FALSE(VYR_SetAudioStreamOutputChannelMap(a.stream, kRight, 1));
  listener.HearMore();
  EXPECT_EQ(listener.left, .375f);
  EXPECT_FALSE(VYR_SetAudioDeviceGain(device, -.5f));
  EXPECT_TRUE(VYR_SetAudioDeviceGain(device, .5f));
  listener.HearMore();
  EXPECT_EQ(listener.left, .1875f);
  VYR_UnbindAudioStream(a.stream);
  listener.HearMore();
  // Only b is left: .125 at a gain of .5.
  EXPECT_EQ(listener.left, .0625f);
  VYR_PauseAudioDevice(device);
  // Read after the pause has returned, so no buffer may follow. That also keeps the device from
  // calling a listener that is gone when the test ends.
  int buffers = listener.buffers;
  VYR_Delay(20);
  EXPECT_EQ(listener.buffers, buffers);
}

// What is recorded once went into buffers that nobody had made, with a gain, or with an order of channels.
TEST_F(AudioDevice, RecordsWithGainPostmixAndChannelOrder) {
  constexpr VYR_AudioSpec kWide = {VYR_AUDIO_F32, 2, 44100};
  VYR_AudioDeviceID device = VYR_OpenAudioDevice(kRecording, &kWide), other = VYR_OpenAudioDevice(device, nullptr);
  VYR_AudioStream *quiet = VYR_CreateAudioStream(nullptr, &kFloats), *mapped = VYR_CreateAudioStream(nullptr, &kFloats);
  ASSERT_TRUE(VYR_BindAudioStream(device, quiet)) << VYR_GetError();
  ASSERT_TRUE(VYR_BindAudioStream(other, mapped));
  EXPECT_TRUE(VYR_SetAudioDeviceGain(device, .5f));
  constexpr int kSwapped[] = {1, 0};
  EXPECT_TRUE(VYR_SetAudioStreamInputChannelMap(mapped, kSwapped, 2));
  // Overwrites whatever was recorded with .5 on the left and -.5 on the right. That it arrives
  // with these values shows that the callback comes after the device's gain of .5.
  auto sing = [](void *, const VYR_AudioSpec *, float *buffer, int length) {
    for (int i = 0; i < length / 4; ++i) buffer[i] = i % 2 ? -.5f : .5f;
  };
  EXPECT_TRUE(VYR_SetAudioPostmixCallback(device, sing, nullptr));
  // Drops what was recorded before the callback was set, which would otherwise come out first.
  VYR_ClearAudioStream(quiet);
  for (VYR_AudioStream *stream : {quiet, mapped}) {
    // 8192 bytes are 2048 floats or 1024 frames, so 2000 is a left sample and 2001 a right one.
    // The second stream hangs on another opening of the same device, which the gain and callback
    // of the first don't touch, so it gets the driver's silence.
    EXPECT_TRUE(WaitFor([&] { return VYR_GetAudioStreamAvailable(stream) >= 8192; }));
    std::vector<float> got(2048);
    EXPECT_EQ(VYR_GetAudioStreamData(stream, got.data(), 8192), 8192);
    EXPECT_EQ(got[2000], stream == quiet ? .5f : 0);
    EXPECT_EQ(got[2001], stream == quiet ? -.5f : 0);
  }
  VYR_DestroyAudioStream(quiet);
  VYR_DestroyAudioStream(mapped);
}

// A thread can't wait for its own end: all of this once would have hung, or freed what was in use.
TEST_F(AudioDevice, MayBeClosedInItsOwnCallbacks) {
  struct Suicide {
    std::atomic<VYR_AudioStream *> stream = nullptr;
    std::atomic<int> calls = 0;
  } suicide;
  // After destroying its stream the callback touches only its own data. The call is counted last,
  // so the test goes on only when the destruction has returned.
  auto destroy = [](void *data, VYR_AudioStream *stream, int, int) {
    VYR_DestroyAudioStream(stream);
    ++static_cast<Suicide *>(data)->calls;
  };
  VYR_AudioStream *pair = VYR_OpenAudioDeviceStream(kPlayback, nullptr, destroy, &suicide);
  VYR_AudioDeviceID pair_device = VYR_GetAudioStreamDevice(pair);
  VYR_ResumeAudioDevice(pair_device);
  EXPECT_TRUE(WaitFor([&] { return suicide.calls == 1; }));

  VYR_AudioDeviceID device = VYR_OpenAudioDevice(kPlayback, nullptr);
  VYR_AudioStream *bound = VYR_CreateAudioStream(&kStereo, nullptr);
  VYR_SetAudioStreamGetCallback(bound, destroy, &suicide);
  Tone tone(.5f, .5f);
  VYR_AudioStream *both[] = {tone.stream, bound};
  EXPECT_TRUE(VYR_BindAudioStreams(device, both, 2));
  EXPECT_TRUE(WaitFor([&] { return suicide.calls == 2; }));

  // Static, because a lambda that is passed as a plain function can't capture anything. Both are
  // set before the callback is, as the device may call it at once.
  static VYR_AudioDeviceID closing;
  static std::atomic<int> closed;
  closing = device;
  closed = 0;
  auto close = [](void *, const VYR_AudioSpec *, float *, int) { VYR_CloseAudioDevice(closing), ++closed; };
  VYR_SetAudioPostmixCallback(device, close, nullptr);
  EXPECT_TRUE(WaitFor([&] { return closed > 0; }));
  EXPECT_EQ(VYR_GetAudioStreamDevice(tone.stream), 0u);
  // The ids must be refused right after the close, before the events are pumped.
  for (VYR_AudioDeviceID id : {device, pair_device}) EXPECT_FALSE(VYR_PauseAudioDevice(id)) << "once open till a pump";
  VYR_PumpEvents();
  EXPECT_EQ(closed, 1);
  VYR_AudioSpec spec;
  int frames;
  EXPECT_TRUE(VYR_GetAudioDeviceFormat(kPlayback, &spec, &frames));
  EXPECT_EQ(frames, 1024);
  EXPECT_TRUE(VYR_GetAudioDeviceFormat(VYR_OpenAudioDevice(kPlayback, &kFloats), &spec, nullptr));
  EXPECT_EQ(spec.format, VYR_AUDIO_F32) << "the machine's device was still open";
}

// A callback that keeps its state there once found nothing while its stream was being destroyed.
TEST_F(AudioDevice, CallbacksKeepTheirStreamsProperties) {
  struct State {
    std::atomic<int> calls = 0, lost = 0;
    void Look(VYR_AudioStream *stream) {
      ++calls;
      // Counts each call that finds the property missing, so a single one during the destruction
      // fails the test.
      lost += !VYR_GetPointerProperty(VYR_GetAudioStreamProperties(stream), "state", nullptr);
    }
  } state;
  static VYR_AudioStream *stream;
  stream = VYR_OpenAudioDeviceStream(kPlayback, &kStereo, nullptr, nullptr);
  // Holds up the cleanup of the property for 30 ms, in the middle of the destruction, which gives
  // the device's thread time to call back just then.
  auto wait_for_calls = [](void *, void *) { VYR_Delay(30); };
  VYR_SetPointerPropertyWithCleanup(VYR_GetAudioStreamProperties(stream), "state", &state, wait_for_calls, nullptr);
  auto look = [](void *state, VYR_AudioStream *stream, int, int) { static_cast<State *>(state)->Look(stream); };
  auto look_at_end = [](void *state, const void *, int) { static_cast<State *>(state)->Look(stream); };
  VYR_SetAudioStreamGetCallback(stream, look, &state);
  VYR_ResumeAudioStreamDevice(stream);
  EXPECT_TRUE(WaitFor([&] { return state.calls > 2; }));
  VYR_PauseAudioStreamDevice(stream);
  // The library keeps the pointer instead of a copy and calls look_at_end when it is done with the
  // sound. The device is paused here so that this doesn't happen before the destruction is near.
  // That callback isn't told the stream, so it takes the static one.
  EXPECT_TRUE(VYR_PutAudioStreamDataNoCopy(stream, "beep", 4, look_at_end, &state));
  VYR_ResumeAudioStreamDevice(stream);
  VYR_DestroyAudioStream(stream);
  EXPECT_EQ(state.lost, 0);
}

// An end that waits for its own callback once never came, nor did that of another thread at the same time.
TEST_F(AudioDevice, RefusesToEndInItsOwnCallbacks) {
  static std::atomic<int> refused;
  refused = 0;
  auto end = [](void *, VYR_AudioStream *, int, int) {
    // Tries both ways to end audio for 10 ms. The count below is only reached if neither of them
    // waits for this callback, and a second round shows that the device goes on.
    for (const uint64_t start = VYR_GetTicks(); VYR_GetTicks() < start + 10;) {
      VYR_QuitSubSystem(VYR_INIT_AUDIO);
      VYR_Quit();
    }
    ++refused;
  };
  VYR_AudioStream *stream = VYR_OpenAudioDeviceStream(kPlayback, &kStereo, end, nullptr);
  ASSERT_TRUE(stream && VYR_ResumeAudioStreamDevice(stream)) << VYR_GetError();
  EXPECT_TRUE(WaitFor([&] { return refused > 1; }));
  EXPECT_EQ(VYR_WasInit(VYR_INIT_AUDIO), VYR_INIT_AUDIO);
}

TEST_F(AudioDevice, CallsBackIntoTheRightOpener) {
  OwnPlayer loud, paused;
  VYR_ResumeAudioStreamDevice(loud.stream);
  EXPECT_TRUE(WaitFor([&] { return loud.Heard() > 2; }));
  // Leaves null behind, so that the destructor of the player doesn't destroy the stream again.
  VYR_DestroyAudioStream(std::exchange(loud.stream, nullptr));
  // More than two puts, then one change of sign by the cleanup. The other player, which was never
  // resumed, must still have 0 in its own opener.
  EXPECT_LT(loud.Heard(), -2);
  EXPECT_EQ(paused.Heard(), 0);
  EXPECT_FALSE(current_opener);
}

TEST_F(AudioDevice, EndsWithoutItsStreamsBeingDestroyed) {
  VYR_AudioStream *pair = VYR_OpenAudioDeviceStream(kPlayback, nullptr, nullptr, nullptr);
  VYR_ResumeAudioStreamDevice(pair);
  VYR_AudioStream *kept = VYR_CreateAudioStream(&kStereo, &kStereo), *other = VYR_CreateAudioStream(&kStereo, nullptr);
  // Without this property, the end of audio would take the stream along. Now it is only unbound,
  // still takes data, and has to be destroyed by the test.
  VYR_SetBooleanProperty(VYR_GetAudioStreamProperties(kept), VYR_PROP_AUDIOSTREAM_AUTO_CLEANUP_BOOLEAN, false);
  VYR_AudioDeviceID device = VYR_OpenAudioDevice(kPlayback, nullptr);
  EXPECT_TRUE(VYR_BindAudioStream(device, kept) && VYR_BindAudioStream(device, other));
  VYR_QuitSubSystem(VYR_INIT_AUDIO);
  EXPECT_EQ(VYR_GetAudioStreamDevice(kept), 0u);
  int16_t frame[2] = {1, 2};
  EXPECT_TRUE(VYR_PutAudioStreamData(kept, frame, 4));
  VYR_DestroyAudioStream(kept);
}

// Whatever ended them: programs destroy what they made, and a last sound may still be under way elsewhere.
TEST(AudioDevices, LeaveNoDangerousStreamsBehind) {
  // Four ends times three kinds of streams make twelve rounds, each with its own start and
  // VYR_Quit. Afterwards the pointer is stale, and every call that gets it must turn it down
  // instead of following it.
  void (*const kEnds[])(VYR_AudioStream *) = {
      [](VYR_AudioStream *) { VYR_QuitSubSystem(VYR_INIT_AUDIO); },
      [](VYR_AudioStream *) { VYR_Quit(); },
      [](VYR_AudioStream *stream) { VYR_DestroyAudioStream(stream); },
      [](VYR_AudioStream *stream) { VYR_LockAudioStream(stream), VYR_DestroyAudioStream(stream); },
  };
  SetHint("VYR_AUDIO_DRIVER", "dummy");
  for (auto *end : kEnds)
    for (const char *kind : {"plain", "bound", "device's"}) {
      SCOPED_TRACE(kind);
      ASSERT_TRUE(VYR_Init(VYR_INIT_AUDIO));
      // The first letter of the kind decides: 'd' opens a stream with its device, 'b' binds one to
      // a device below, and 'p' leaves it alone.
      VYR_AudioStream *stream = *kind == 'd' ? VYR_OpenAudioDeviceStream(kPlayback, &kStereo, nullptr, nullptr)
                                             : VYR_CreateAudioStream(&kStereo, &kStereo);
      if (*kind == 'b') {
        EXPECT_TRUE(VYR_BindAudioStream(VYR_OpenAudioDevice(kPlayback, nullptr), stream));
      }
      VYR_ResumeAudioStreamDevice(stream);
      end(stream);
      uint8_t sound[8] = {};
      EXPECT_FALSE(VYR_PutAudioStreamData(stream, sound, 8));
      EXPECT_STREQ(VYR_GetError(), "Parameter 'stream' is invalid");
      EXPECT_EQ(VYR_GetAudioStreamData(stream, sound, 8), -1);
      EXPECT_FALSE(VYR_SetAudioStreamFormat(stream, &kStereo, nullptr));
      EXPECT_FALSE(VYR_GetAudioStreamProperties(stream));
      EXPECT_FALSE(VYR_BindAudioStream(1, stream));
      EXPECT_FALSE(VYR_UnlockAudioStream(stream));
      VYR_UnbindAudioStream(stream);
      VYR_DestroyAudioStream(stream);
      VYR_Quit();
    }
}

// The device's thread waits for the stream then, and once was waited for.
TEST_F(AudioDevice, EndsWhileItsStreamIsLocked) {
  VYR_AudioStream *stream = VYR_OpenAudioDeviceStream(kPlayback, &kStereo, nullptr, nullptr);
  VYR_ResumeAudioStreamDevice(stream);
  for (int i = 0; i < 20; ++i) {
    VYR_LockAudioStream(stream);
    VYR_Delay(5);
    // The device's thread may be waiting for the locked stream now. Asking for a name must not
    // wait for that thread in turn.
    EXPECT_STREQ(VYR_GetAudioDeviceName(kPlayback), "System audio playback device");
    // The last round leaves the stream locked, so VYR_Quit has to cope with that.
    if (i < 19) VYR_UnlockAudioStream(stream);
  }
  VYR_Quit();
}

// Threads that convert sounds or open devices know nothing of each other's end.
TEST(AudioDevices, EndBesideTheirUsers) {
  SetHint("VYR_AUDIO_DRIVER", "dummy");
  SetHint("VYR_AUDIO_DUMMY_TIMESCALE", "0.01");
  SetHint("VYR_AUDIO_DEVICE_SAMPLE_FRAMES", "64");  // so that closing takes no time
  std::atomic<bool> done = false;
  std::atomic<int> converted = 0, opened = 0;
  std::thread converter([&] {
    const std::vector<uint8_t> sound(4000);
    while (!done) {
      uint8_t *floats;
      int length;
      EXPECT_TRUE(VYR_ConvertAudioSamples(&kStereo, sound.data(), 4000, &kFloats, &floats, &length));
      VYR_FreeMemory(floats);
      ++converted;
    }
  });
  std::thread player([&] {
    while (!done) {
      // Gives null whenever audio is down at the moment, which is expected here. The calls below
      // are made with null then too, and only real streams are counted.
      VYR_AudioStream *stream = VYR_OpenAudioDeviceStream(kPlayback, &kStereo, nullptr, nullptr);
      VYR_ResumeAudioStreamDevice(stream);
      opened += stream != nullptr;
      VYR_DestroyAudioStream(stream);
    }
  });
  // At least 60 rounds, and more until both threads have got through once. The pause of 0 to 3 ms
  // lets the end come at different moments of an opening.
  for (int i = 0; i < 60 || !converted || !opened; ++i) {
    EXPECT_TRUE(VYR_InitSubSystem(VYR_INIT_AUDIO));
    VYR_Delay(i % 4);
    VYR_QuitSubSystem(VYR_INIT_AUDIO);
  }
  done = true;
  converter.join();
  player.join();
  VYR_ResetHint("VYR_AUDIO_DEVICE_SAMPLE_FRAMES");
  VYR_Quit();
}

// They once went on for up to a buffer after each other.
TEST_F(AudioDevice, StopsStreamsTogether) {
  SetHint("VYR_AUDIO_DUMMY_TIMESCALE", "0");
  const VYR_AudioDeviceID device = VYR_OpenAudioDevice(kPlayback, nullptr);
  struct {
    VYR_AudioStream *stream = VYR_CreateAudioStream(&kStereo, nullptr);
    std::atomic<int> buffers = 0;
  } sounds[8];
  VYR_AudioStream *streams[8];
  for (int i = 0; i < 8; ++i) {
    // Gets the counter of its own stream and puts no data, so the device asks each bound stream
    // again for every buffer.
    auto count = [](void *buffers, VYR_AudioStream *, int, int) { ++*static_cast<std::atomic<int> *>(buffers); };
    VYR_SetAudioStreamGetCallback(streams[i] = sounds[i].stream, count, &sounds[i].buffers);
  }
  for (int i = 0; i < 50; ++i) {
    const int before = sounds[0].buffers;
    EXPECT_TRUE(VYR_BindAudioStreams(device, streams, 8));
    EXPECT_TRUE(WaitFor([&] { return sounds[0].buffers > before; }));
    VYR_UnbindAudioStreams(streams, 8);
    // Binding and unbinding eight streams at once must fall between two buffers. If the first was
    // asked three times in a round, so were the other seven.
    for (auto &sound : sounds) ASSERT_EQ(sound.buffers, sounds[0].buffers);
  }
}

TEST(AudioDevices, SurviveEveryLackOfMemory) {
  SetHint("VYR_AUDIO_DUMMY_TIMESCALE", "0.1");
  SweepAllocations([] {
    SetHint("VYR_AUDIO_DRIVER", "dummy");
    if (!VYR_Init(VYR_INIT_AUDIO)) return false;
    // Each step is taken only if the one before succeeded, and the result is true only when all of
    // them did. So a failure anywhere ends the run early and shows in what it returns.
    VYR_AudioStream *pair = VYR_OpenAudioDeviceStream(kPlayback, &kFloats, nullptr, nullptr);
    VYR_AudioDeviceID device = pair ? VYR_OpenAudioDevice(kRecording, nullptr) : 0;
    VYR_AudioStream *stream = device ? VYR_CreateAudioStream(nullptr, nullptr) : nullptr;
    return stream && VYR_BindAudioStream(device, stream);
  });
}
