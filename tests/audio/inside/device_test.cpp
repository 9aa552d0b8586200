// Devices as drivers see them: buffers one by one, losses, changes of the default device and of formats, and many
// threads that do all of it at once.
#include <control_ahi.h>
#include <gtest/gtest.h>
#include <unistd.h>
#include <vyr3/events.h>
#include <vyr3/hints.h>
#include <vyr3/init.h>
#include <vyr3/memory.h>
#include <vyr3/properties.h>
#include <vyr3/timer.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <memory>
#include <random>
#include <sstream>
#include <vector>

#include "audio/ahi/ahi_p.h"
#include "audio/audio_p.h"

namespace {

// Reaches behind the public calls, into the driver's table of operations and the physical devices,
// to play the part of a driver. Some tests replace operations and run the steps of the playback
// thread by hand, one buffer after the other. Others report losses, new default devices and
// changed formats, then compare the queued events and check with Grows that the device still runs.
// Work supplies further threads where calls must overlap, up to the last test, where several
// threads do everything at random.
constexpr auto kPlayback = VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, kRecording = VYR_AUDIO_DEVICE_DEFAULT_RECORDING;
constexpr VYR_AudioSpec kStereo = {VYR_AUDIO_S16, 2, 44100};

// The thread gets a pointer to this object, so a Work can't be moved, and lists of them hold
// pointers. The destructor waits for the thread, so what the function uses must be declared before
// the Work and thereby outlive it.
struct Work {
  std::function<void()> function;
  VYR_Thread *thread;

  explicit Work(std::function<void()> function) : function(std::move(function)) {
    auto run = [](void *self) { return static_cast<Work *>(self)->function(), 0; };
    thread = VYR_CreateThread(run, "work", this);
  }
  ~Work() { VYR_WaitThread(thread, nullptr); }
};

struct DeviceCore : testing::Test {
  DeviceCore() {
    VYR_SetHintWithPriority("VYR_AUDIO_DRIVER", "dummy", VYR_HINT_OVERRIDE);
    VYR_SetHintWithPriority("VYR_AUDIO_DUMMY_TIMESCALE", "0.05", VYR_HINT_OVERRIDE);
    EXPECT_TRUE(VYR_InitSubSystem(VYR_INIT_AUDIO));
    // Throws away the events that starting audio has queued, so that a test sees only its own.
    Events();
  }
  ~DeviceCore() override { VYR_QuitSubSystem(VYR_INIT_AUDIO); }

  using Event = std::pair<uint32_t, VYR_AudioDeviceID>;
  // Empties the whole queue, returns the events about audio devices and drops all others. It is
  // also called just to get rid of old events.
  static std::vector<Event> Events() {
    std::vector<Event> events;
    for (VYR_Event event; VYR_PollEvent(&event);)
      if (event.type >= VYR_EVENT_AUDIO_DEVICE_ADDED && event.type <= VYR_EVENT_AUDIO_DEVICE_FORMAT_CHANGED)
        events.push_back({event.type, event.audio_device.which});
    return events;
  }
  // Gives the device back at once, so the caller has a bare pointer that nothing holds. That is
  // enough while the device stays in the tables, as it does in the tests that use this.
  static VYR_AudioDevice *Default(VYR_AudioDeviceID id = kPlayback) {
    VYR_AudioDevice *device = VYR_GetDefaultAudioDevice(id);
    VYR_ReleaseAudioDevice(device);
    return device;
  }
};

void Count(void *calls, const VYR_AudioSpec *, float *, int) { ++*static_cast<std::atomic<int> *>(calls); }
// True after at least three more calls, false if they don't come within some 20 seconds. The first
// may have been under way before the change that the test made.
bool Grows(const std::atomic<int> &calls) {
  for (int i = 0, before = calls; i < 10000; ++i, VYR_Delay(2))
    if (calls > before + 2) return true;
  return false;
}

// A driver without threads, for one buffer at a time.
std::vector<int16_t> played;
// Each buffer replaces the one before, so a test looks at what its last step played. The length is
// in bytes, two for each sample.
bool Keep(VYR_AudioDevice *, const uint8_t *buffer, int length) {
  auto *samples = reinterpret_cast<const int16_t *>(buffer);
  return played.assign(samples, samples + length / 2), true;
}

}  // namespace

TEST_F(DeviceCore, TellsDriversOfDevicesAndFormats) {
  VYR_AudioDevice *device = Default();
  EXPECT_EQ(VYR_FindPhysicalAudioDeviceByHandle(device->handle), device);
  EXPECT_FALSE(VYR_FindPhysicalAudioDeviceByHandle(&device));
  EXPECT_STREQ(VYR_GetError(), "Device not found");
  // The format itself comes first and all eight are in the list, which ends with 0. A format that
  // doesn't exist gets a list with nothing but that end.
  const VYR_AudioFormat expected[] = {VYR_AUDIO_S16BE, VYR_AUDIO_F32BE, VYR_AUDIO_F32LE, VYR_AUDIO_S16LE,
                                      VYR_AUDIO_S32BE, VYR_AUDIO_S32LE, VYR_AUDIO_U8,    VYR_AUDIO_S8};
  const VYR_AudioFormat *closest = VYR_GetClosestAudioFormats(VYR_AUDIO_S16BE);
  for (VYR_AudioFormat format : expected) EXPECT_EQ(*closest++, format);
  EXPECT_FALSE(*closest);
  EXPECT_FALSE(*VYR_GetClosestAudioFormats(VYR_AudioFormat(1)));
}

TEST_F(DeviceCore, FillsBuffersStraightOrMixed) {
  // Must be set before the device is opened, as no thread is started for it then. The test itself
  // calls the setup, each step and the shutdown in the thread's place.
  audio_driver->operations.provides_own_thread = true;
  audio_driver->operations.play_device = Keep;
  VYR_AudioDeviceID id = VYR_OpenAudioDevice(kPlayback, nullptr);
  VYR_AudioDevice *device = Default();
  VYR_PlaybackAudioThreadSetup(device);
  VYR_AudioStream *a = VYR_CreateAudioStream(&kStereo, nullptr), *b = VYR_CreateAudioStream(&kStereo, nullptr);
  const std::vector<int16_t> loud(400, 30000), quiet(1000, -1000);
  auto put = [](VYR_AudioStream *stream, const std::vector<int16_t> &samples) {
    EXPECT_TRUE(VYR_PutAudioStreamData(stream, samples.data(), int(samples.size() * 2)));
    VYR_FlushAudioStream(stream);
  };
  EXPECT_TRUE(VYR_BindAudioStream(id, a));
  EXPECT_TRUE(device->simple_copy);
  put(a, loud);
  EXPECT_TRUE(VYR_PlaybackAudioThreadIterate(device));
  // 1024 frames of two channels. The stream had only 400 samples, so silence follows from 400 on.
  ASSERT_EQ(played.size(), 2048u);
  EXPECT_EQ(played[399], 30000);
  EXPECT_EQ(played[400], 0);

  EXPECT_TRUE(VYR_BindAudioStream(id, b));
  // A second stream has to be added to the first, so the plain copy is over.
  EXPECT_FALSE(device->simple_copy);
  put(a, loud);
  put(b, quiet);
  EXPECT_TRUE(VYR_PlaybackAudioThreadIterate(device));
  // 30000 - 1000 while both last. From 400 on only the quiet one is left, and from 1000 on
  // neither.
  EXPECT_EQ(played[399], 29000);
  EXPECT_EQ(played[400], -1000);
  EXPECT_EQ(played[1000], 0);

  put(b, quiet);
  VYR_PauseAudioDevice(id);
  EXPECT_TRUE(VYR_PlaybackAudioThreadIterate(device));
  EXPECT_EQ(played[0], 0);
  // A paused device plays silence and takes nothing from its streams: all 1000 samples, 2000
  // bytes, are still there.
  EXPECT_EQ(VYR_GetAudioStreamQueued(b), 2000);
  VYR_PlaybackAudioThreadShutdown(device);
  VYR_DestroyAudioStream(a);
  VYR_DestroyAudioStream(b);
  VYR_CloseAudioDevice(id);
}

// All calls on streams once took turns with those on any other.
TEST_F(DeviceCore, LetsStreamsBeUsedWhileTheTablesAreLocked) {
  VYR_AudioStream *stream = VYR_CreateAudioStream(&kStereo, &kStereo);
  std::atomic<bool> used = false;
  {
    // Declared before the lock, so the lock is released first at the end of the block. Were the
    // flush to need the tables, the thread could still finish then, and the test would fail
    // instead of hanging.
    Work work([&] { used = VYR_FlushAudioStream(stream); });
    CoreLock lock;
    for (int i = 0; i < 30000 && !used; ++i) VYR_Delay(1);
    EXPECT_TRUE(used);
  }
  VYR_DestroyAudioStream(stream);
}

TEST_F(DeviceCore, LosesADeviceOnce) {
  VYR_AudioDevice *device = Default();
  const VYR_AudioDeviceID physical = device->id;
  VYR_AudioDeviceID by_default = VYR_OpenAudioDevice(kPlayback, nullptr),
                    by_id = VYR_OpenAudioDevice(physical, nullptr);
  std::atomic<int> calls = 0;
  VYR_SetAudioPostmixCallback(by_default, Count, &calls);
  {
    // Two threads report the same loss, and the end of the block waits for both. Still each event
    // may come only once.
    Work first([&] { VYR_AudioDeviceDisconnected(device); }), second([&] { VYR_AudioDeviceDisconnected(device); });
  }
  // The user who opened the default device gets no event, because he can move on to the next
  // default one. Only the physical device and the one opened by its id are gone.
  const std::vector<Event> expected = {{VYR_EVENT_AUDIO_DEVICE_REMOVED, by_id},
                                       {VYR_EVENT_AUDIO_DEVICE_REMOVED, physical}};
  std::vector<Event> events = Events();
  if (events.empty()) events = Events();  // what callbacks queue may come with the next pump
  EXPECT_EQ(events, expected);
  EXPECT_TRUE(Grows(calls)) << "a lost device goes on in silence";
  int count;
  VYR_FreeMemory(VYR_GetAudioPlaybackDevices(&count));
  EXPECT_EQ(count, 0);
  EXPECT_FALSE(VYR_OpenAudioDevice(physical, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Device was already lost and can't accept new opens");
  VYR_AudioDeviceID late = VYR_OpenAudioDevice(kPlayback, nullptr);
  EXPECT_TRUE(late);
  for (VYR_AudioDeviceID id : {by_default, by_id, late}) VYR_CloseAudioDevice(id);
  EXPECT_TRUE(Events().empty());
}

// Whoever opened it later once found no thread there, and waited for the end of his sound for good.
TEST_F(DeviceCore, TriesALostDeviceAgain) {
  VYR_AudioDevice *device = Default();
  const std::vector<Event> removed = {{VYR_EVENT_AUDIO_DEVICE_REMOVED, device->id}},
                           added = {{VYR_EVENT_AUDIO_DEVICE_ADDED, device->id}};
  VYR_AudioDeviceDisconnected(device);
  EXPECT_EQ(Events(), removed);
  // The first opening finds the device still broken: its sound is used up all the same, and no
  // event comes. The second finds it working, which announces the device as added.
  for (bool works : {false, true}) {
    audio_driver->operations.play_device = [](VYR_AudioDevice *, const uint8_t *, int) { return false; };
    if (works) audio_driver->operations.play_device = [](VYR_AudioDevice *, const uint8_t *, int) { return true; };
    VYR_AudioStream *stream = VYR_OpenAudioDeviceStream(kPlayback, &kStereo, nullptr, nullptr);
    const std::vector<uint8_t> sound(100000);
    VYR_PutAudioStreamData(stream, sound.data(), 100000);
    VYR_ResumeAudioStreamDevice(stream);
    for (int i = 0; i < 10000 && VYR_GetAudioStreamQueued(stream); ++i) VYR_Delay(2);
    EXPECT_EQ(VYR_GetAudioStreamQueued(stream), 0);
    EXPECT_EQ(Events(), works ? added : std::vector<Event>());
    // Also closes the device, so that the next opening tries it afresh.
    VYR_DestroyAudioStream(stream);
  }
  // Having come back, it can be lost and announced again.
  VYR_AudioDeviceDisconnected(device);
  EXPECT_EQ(Events(), removed);
}

TEST_F(DeviceCore, MovesToANewDefaultDevice) {
  VYR_AudioDevice *old = Default();
  VYR_AudioDeviceID moving = VYR_OpenAudioDevice(kPlayback, nullptr);
  std::atomic<int> calls = 0;
  VYR_SetAudioPostmixCallback(moving, Count, &calls);
  constexpr VYR_AudioSpec kWide = {VYR_AUDIO_S32, 4, 48000};
  VYR_AudioStream *stream = VYR_CreateAudioStream(&kWide, nullptr);
  EXPECT_TRUE(VYR_BindAudioStream(moving, stream));
  VYR_AudioDevice *device = VYR_AddAudioDevice(false, "headphones", nullptr, nullptr);
  Events();

  VYR_DefaultAudioDeviceChanged(device);
  EXPECT_STREQ(VYR_GetAudioDeviceName(moving), "headphones");
  // Nobody asked for this format when opening, it comes from the stream that moves along.
  EXPECT_TRUE(device->spec == kWide) << "as good as the stream needs";
  // Its only user has moved away, so it is closed.
  EXPECT_FALSE(old->currently_opened);
  EXPECT_EQ(Events(), std::vector<Event>({{VYR_EVENT_AUDIO_DEVICE_FORMAT_CHANGED, moving}}));
  EXPECT_TRUE(Grows(calls));
  VYR_AudioSpec spec;
  EXPECT_TRUE(VYR_GetAudioStreamFormat(stream, nullptr, &spec));
  EXPECT_EQ(spec.channels, 4);
  // Naming the device that is already the default must change nothing.
  VYR_DefaultAudioDeviceChanged(device);
  EXPECT_TRUE(Events().empty());
  VYR_DestroyAudioStream(stream);
  VYR_CloseAudioDevice(moving);
}

// From floats to integers of the same size: the buffer for mixing was once missing then.
TEST_F(DeviceCore, ChangesItsFormatWhilePlaying) {
  constexpr VYR_AudioSpec kFloats = {VYR_AUDIO_F32, 2, 44100}, kWords = {VYR_AUDIO_S32, 2, 44100},
                          kWide = {VYR_AUDIO_S16, 8, 96000};
  VYR_AudioDeviceID id = VYR_OpenAudioDevice(kPlayback, &kFloats);
  std::atomic<int> calls = 0;
  VYR_SetAudioPostmixCallback(id, Count, &calls);
  VYR_AudioDevice *device = Default();
  // The format and size it already has, so there is nothing to announce.
  EXPECT_TRUE(VYR_AudioDeviceFormatChanged(device, &kFloats, device->sample_frames));
  EXPECT_TRUE(Events().empty());
  for (auto &spec : {kWords, kWide}) {
    EXPECT_TRUE(VYR_AudioDeviceFormatChanged(device, &spec, 4096));
    // The physical device is announced before those who opened it.
    const std::vector<Event> expected = {{VYR_EVENT_AUDIO_DEVICE_FORMAT_CHANGED, device->id},
                                         {VYR_EVENT_AUDIO_DEVICE_FORMAT_CHANGED, id}};
    EXPECT_EQ(Events(), expected);
    EXPECT_TRUE(Grows(calls));
  }
  VYR_CloseAudioDevice(id);
}

// A callback that was running when audio ended once met streams that were gone, or kept the program from ending.
TEST_F(DeviceCore, EndsAfterItsLastCallback) {
  struct Sound {
    VYR_AudioStream *stream, *other;
    std::atomic<bool> playing = false;
  } sound = {VYR_CreateAudioStream(&kStereo, nullptr), VYR_CreateAudioStream(&kStereo, &kStereo)};
  // Keeps the end of audio from destroying this stream, which the test still looks at afterwards.
  VYR_SetBooleanProperty(VYR_GetAudioStreamProperties(sound.stream), VYR_PROP_AUDIOSTREAM_AUTO_CLEANUP_BOOLEAN, false);
  auto play = [](void *data, VYR_AudioStream *stream, int, int) {
    auto *sound = static_cast<Sound *>(data);
    // Takes the lock only for the look at the flag. If it were held through the pause as well, the
    // end could hardly get on with its own work.
    auto ending = [] {
      CoreLock lock;
      return audio_driver->shutting_down;
    };
    // Stays in the callback until the end of audio has begun, so that the two surely overlap. What
    // follows therefore runs during the shutdown, on a stream without a device and on the one that
    // is playing.
    for (sound->playing = true; !ending();) VYR_Delay(1);
    EXPECT_TRUE(VYR_PutAudioStreamData(sound->other, "beep", 4));
    VYR_UnbindAudioStream(stream);
  };
  VYR_SetAudioStreamGetCallback(sound.stream, play, &sound);
  EXPECT_TRUE(VYR_BindAudioStream(VYR_OpenAudioDevice(kPlayback, nullptr), sound.stream));
  while (!sound.playing) VYR_Delay(1);
  VYR_QuitSubSystem(VYR_INIT_AUDIO);
  EXPECT_EQ(VYR_GetAudioStreamDevice(sound.stream), 0u);
  VYR_DestroyAudioStream(sound.stream);
}

TEST(AhiDriver, FallsSilentWhenTheWindowMenuSaysSo) {
  // The process id keeps runs that go on at the same time from writing the same file.
  const std::string file = testing::TempDir() + "muted" + std::to_string(getpid()) + ".wav";
  PlayToFile(file.c_str());
  VYR_SetHintWithPriority("VYR_AUDIO_DRIVER", nullptr, VYR_HINT_OVERRIDE);
  ASSERT_TRUE(VYR_InitSubSystem(VYR_INIT_AUDIO));
  // As before an opening above: no thread starts, and the three buffers below are played one by
  // one.
  audio_driver->operations.provides_own_thread = true;
  VYR_AudioDeviceID id = VYR_OpenAudioDevice(kPlayback, nullptr);
  auto sing = [](void *, const VYR_AudioSpec *, float *buffer, int length) { std::fill_n(buffer, length / 4, .5f); };
  VYR_SetAudioPostmixCallback(id, sing, nullptr);
  VYR_AudioDevice *device = VYR_GetPhysicalAudioDevice(id);
  VYR_ReleaseAudioDevice(device);
  VYR_PlaybackAudioThreadSetup(device);
  for (bool muted : {true, false, false}) {  // the end cuts off the last one
    MOS_SetAudioMuted(muted);
    EXPECT_TRUE(VYR_PlaybackAudioThreadIterate(device));
    EXPECT_TRUE(device->operations.load()->wait_device(device));
  }
  VYR_PlaybackAudioThreadShutdown(device);
  VYR_QuitSubSystem(VYR_INIT_AUDIO);
  PlayToFile("/dev/null");
  std::stringstream bytes;
  bytes << std::ifstream(file, std::ios::binary).rdbuf();
  // A plain WAV header has 44 bytes, and a buffer of 1024 frames with 4 bytes each has 4096. The
  // first buffer was muted, so the first byte that isn't 0 must come after both.
  const size_t loud = bytes.str().find_first_not_of('\0', 44);
  EXPECT_NE(loud, std::string::npos);
  EXPECT_GT(loud, 44u + 4096) << "more when the second one came too late";
  unlink(file.c_str());
}

// Some threads open, bind, pause, unbind, close and destroy as they like, while devices get lost and others take their
// place. STORM_SECONDS makes it last longer.
TEST_F(DeviceCore, StandsAStorm) {
  // So that closing takes no time, but the devices sleep: they may have a processor for themselves, the only one.
  VYR_SetHintWithPriority("VYR_AUDIO_DEVICE_SAMPLE_FRAMES", "64", VYR_HINT_OVERRIDE);
  VYR_SetHintWithPriority("VYR_AUDIO_DUMMY_TIMESCALE", "1", VYR_HINT_OVERRIDE);
  std::atomic<int> opened = 0, bound = 0, mixed = 0, losses = 0;
  const char *seconds = getenv("STORM_SECONDS");
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? atoi(seconds) : 1);
  // Before the end the difference is negative, so this holds in any case. After it, the storm goes
  // on for up to 60 seconds more while one of the counts is still too low for the checks at the
  // end.
  auto lasts = [&] {  // longer on a busy machine
    const auto late = std::chrono::steady_clock::now() - end;
    const bool idle = opened <= 10 || bound <= 10 || mixed <= 10 || losses <= 5;
    return late < std::chrono::seconds(idle ? 60 : 0);
  };
  constexpr int kStreams = 6, kDevices = 4, kThreads = 4;
  VYR_AudioStream *streams[kStreams];
  auto fill = [](void *, VYR_AudioStream *stream, int missing, int) {
    const std::vector<uint8_t> sound(missing, 1);
    VYR_PutAudioStreamData(stream, sound.data(), missing);
  };
  for (auto &stream : streams) {
    stream = VYR_CreateAudioStream(&kStereo, &kStereo);
    VYR_SetAudioStreamGetCallback(stream, fill, nullptr);
  }
  std::atomic<VYR_AudioDeviceID> devices[kDevices] = {};

  auto work = [&](int seed) {
    // Each thread has its own generator, as sharing one would be a race, and its own seed, so that
    // they don't all do the same.
    std::minstd_rand random(seed);
    while (lasts()) {
      auto &device = devices[random() % kDevices];
      VYR_AudioStream *stream = streams[random() % kStreams], *several[3];
      // May pick a stream twice, or one that is bound already. Such a list is refused, and only
      // successes are counted.
      for (auto &one : several) one = streams[random() % kStreams];
      const auto which = random() % 3 ? kPlayback : kRecording;
      switch (random() % 12) {
        case 0: {
          VYR_AudioDeviceID id = VYR_OpenAudioDevice(which, nullptr);
          opened += id != 0;
          // Swapping the id in one step means that each is taken out, and so closed here, by one
          // thread only. Others may have read it just before and then call with an id that is
          // closed, which is part of the storm.
          VYR_CloseAudioDevice(device.exchange(id));
          break;
        }
        case 1:
          VYR_CloseAudioDevice(device.exchange(0));
          break;
        case 2:
        case 3:
          bound += VYR_BindAudioStreams(device, several, 3);
          break;
        case 4:
        case 5:
          bound += VYR_BindAudioStream(device, stream);
          break;
        case 6:
          VYR_UnbindAudioStreams(several, 3);
          break;
        case 7:
          VYR_SetAudioDeviceGain(device, random() % 2 ? 1 : .5f);
          break;
        case 8:
          VYR_PauseAudioStreamDevice(stream);
          break;
        case 9:
          VYR_ResumeAudioStreamDevice(stream);
          break;
        case 10:
          VYR_SetAudioPostmixCallback(device, random() % 4 ? Count : nullptr, &mixed);
          break;
        case 11: {
          // Known to this thread alone, unlike the streams above, so it can be destroyed while the
          // others go on.
          VYR_AudioStream *pair = VYR_OpenAudioDeviceStream(which, &kStereo, nullptr, nullptr);
          VYR_ResumeAudioStreamDevice(pair);
          VYR_DestroyAudioStream(pair);
        }
      }
    }
  };
  {
    // The end of this block waits for all threads, so the ids and streams are cleaned up below
    // when nobody uses them any more.
    std::vector<std::unique_ptr<Work>> threads;
    for (int i = 1; i <= kThreads; ++i) threads.push_back(std::make_unique<Work>([&, i] { work(i); }));
    for (int turn = 0; lasts(); ++turn, VYR_Delay(3)) {
      Events();
      const bool recording = turn % 3 == 0;
      VYR_AudioDevice *current = VYR_GetDefaultAudioDevice(recording ? kRecording : kPlayback);
      // Every second turn loses the current default device, which is still held during the call
      // and given back after it. Each turn then adds another and makes it the default, so that
      // those who opened the default have somewhere to go.
      if (turn % 2) VYR_AudioDeviceDisconnected(current), ++losses;
      if (current) VYR_ReleaseAudioDevice(current);
      VYR_DefaultAudioDeviceChanged(VYR_AddAudioDevice(recording, "another", nullptr, nullptr));
    }
  }
  for (auto &device : devices) VYR_CloseAudioDevice(device);
  for (auto *stream : streams) {
    // Closing the last devices has unbound whatever was still bound to them.
    EXPECT_EQ(VYR_GetAudioStreamDevice(stream), 0u);
    VYR_DestroyAudioStream(stream);
  }
  for (const std::atomic<int> *count : {&opened, &bound, &mixed})
    EXPECT_GT(*count, 10) << opened << " opened, " << bound << " bound, " << mixed << " mixed";
  EXPECT_GT(losses, 5);
  VYR_ResetHint("VYR_AUDIO_DEVICE_SAMPLE_FRAMES");
}
