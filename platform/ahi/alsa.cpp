// The machine's sound system: ALSA, if its library is there when the program runs.
#include <dlfcn.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <utility>

#include "base/bytes.h"
#include "platform/ahi/ahi_p.h"
#include "platform/exec/inside.h"

inline namespace morphos {
namespace {
// What we use of libasound.
enum { kPlayback = 0, kCapture = 1 };
enum { kInterleaved = 3 };
enum { kNoAutoChannels = 0x20000 };  // refuse more than there are, instead of leaving some out
enum { kSigned8 = 0, kSigned16LE = 2, kSigned16BE = 3, kSigned32LE = 10, kSigned32BE = 11 };
using ErrorHandler = void (*)(const char *file, int line, const char *function, int error, const char *format, ...);

void KeepQuiet(const char *, int, const char *, int, const char *, ...) {}

struct Alsa {
  int (*open)(void **stream, const char *name, int direction, int mode);
  int (*set_params)(void *stream, int format, int access, unsigned channels, unsigned rate, int resample,
                    unsigned latency);
  long (*write)(void *stream, void *frames, unsigned long count);
  long (*read)(void *stream, void *frames, unsigned long count);
  int (*recover)(void *stream, int error, int silent);
  int (*start)(void *stream);
  int (*drain)(void *stream);
  int (*close)(void *stream);
  bool ready = false;

  Alsa() {
    void *library = dlopen("libasound.so.2", RTLD_NOW | RTLD_LOCAL);
    if (!library) return;
    auto find = [&](auto &function, const char *name) {
      function = reinterpret_cast<std::decay_t<decltype(function)>>(dlsym(library, name));
      return function != nullptr;
    };
    void (*set_handler)(ErrorHandler);
    ready = find(open, "snd_pcm_open") && find(set_params, "snd_pcm_set_params") && find(write, "snd_pcm_writei") &&
            find(read, "snd_pcm_readi") && find(recover, "snd_pcm_recover") && find(start, "snd_pcm_start") &&
            find(drain, "snd_pcm_drain") && find(close, "snd_pcm_close");
    // A machine without sound is no error worth a message.
    if (find(set_handler, "snd_lib_error_set_handler")) set_handler(KeepQuiet);
  }
};

const Alsa &GetAlsa() {
  static const Alsa alsa;
  return alsa;
}

// Calls until all frames are through; a gap is repaired once for each call.
bool TransferAll(void *stream, decltype(Alsa::read) transfer, uint8_t *frames, size_t count, size_t frame_size) {
  while (count) {
    long done = transfer(stream, frames, count);
    if (done < 0 && !GetAlsa().recover(stream, int(done), 1)) done = transfer(stream, frames, count);
    if (done <= 0) return false;
    frames += done * frame_size;
    count -= done;
  }
  return true;
}

using Clock = std::chrono::steady_clock;
constexpr std::chrono::seconds kPatience(1);  // with a sound system that doesn't answer, and until the next try

void *Connect(const SoundFormat &format, bool recording, bool real_time) {
  const Alsa &alsa = GetAlsa();
  void *stream;
  const int mode = format.channels > 2 ? kNoAutoChannels : 0;
  if (alsa.open(&stream, "default", recording ? kCapture : kPlayback, mode) < 0) return nullptr;
  constexpr bool kBigEndian = __BYTE_ORDER__ == __ORDER_BIG_ENDIAN__;
  int wide = recording && kBigEndian ? kSigned32BE : kSigned32LE;
  int samples = format.bits == 8 ? kSigned8 : format.bits == 32 ? wide : wide - kSigned32LE + kSigned16LE;
  // Microseconds. A thread that may have to wait for the processor needs more, and so does a recording's reader.
  const unsigned latency = recording ? 320000 : real_time ? 40000 : 65000;
  if (alsa.set_params(stream, samples, kInterleaved, format.channels, format.frequency, 1, latency) < 0) {
    alsa.close(stream);
    return nullptr;
  }
  if (recording) alsa.start(stream);
  return stream;
}

// Frames for eight speakers become frames for two, in place.
void MixDown(uint8_t *frames, size_t count) {
  // What each of the two gets, in 64ths. Six channels fit in; with eight, the loudest places may be cut.
  constexpr int kLeft[] = {19, 0, 16, 10, 13, 6, 16, 10}, kRight[] = {0, 19, 10, 16, 13, 6, 10, 16};
  const uint8_t *from = frames;
  for (uint8_t *to = frames; count; --count, to += 8) {
    int64_t left = 0, right = 0;
    for (int channel = 0; channel < 8; ++channel, from += 4) {
      const int64_t sample = int32_t(ReadU32LE(from));
      left += sample * kLeft[channel];
      right += sample * kRight[channel];
    }
    WriteU32LE(to, uint32_t(std::clamp<int64_t>(left / 64, INT32_MIN, INT32_MAX)));
    WriteU32LE(to + 4, uint32_t(std::clamp<int64_t>(right / 64, INT32_MIN, INT32_MAX)));
  }
}
}  // namespace

// Belongs to both sides.
struct HostSound::Talk {
  const SoundFormat format;
  const bool recording;
  std::mutex lock;  // guards what follows; while frames are wanted, they are the thread's
  std::condition_variable changed;
  std::vector<uint8_t> frames;
  size_t wanted = 0;  // how many frames to play or record; 0 when that is done
  bool good = false;  // whether it worked
  bool closing = false, ended = false;

  void Run();
};

void HostSound::Talk::Run() {
  const bool real_time = RunInRealTime();
  SoundFormat opened = format;
  void *stream = nullptr;
  Clock::time_point next_try = {};
  std::unique_lock guard(lock);
  while (changed.wait(guard, [this] { return closing || wanted; }), wanted) {
    guard.unlock();
    if (!stream && Clock::now() >= next_try) {
      opened.channels = format.channels;
      stream = Connect(opened, recording, real_time);
      if (!stream && opened.channels > 2) {
        opened.channels = 2;
        stream = Connect(opened, recording, real_time);
      }
      next_try = Clock::now() + kPatience;
    }
    if (opened.channels < format.channels) MixDown(frames.data(), wanted);
    const bool done = stream && TransferAll(stream, recording ? GetAlsa().read : GetAlsa().write, frames.data(), wanted,
                                            opened.FrameSize());
    if (stream && !done) GetAlsa().close(std::exchange(stream, nullptr));
    guard.lock();
    good = done;
    wanted = 0;
    changed.notify_all();
  }
  guard.unlock();
  if (stream) GetAlsa().drain(stream), GetAlsa().close(stream);
  guard.lock();
  ended = true;
  changed.notify_all();
}

std::unique_ptr<HostSound> HostSound::Open(const SoundFormat &format, bool recording) try {
  return std::unique_ptr<HostSound>(GetAlsa().ready ? new HostSound(format, recording) : nullptr);
} catch (const std::system_error &) {
  return nullptr;  // no more threads
}

HostSound::HostSound(const SoundFormat &format, bool recording)
    : format(format), talk_(new Talk{format, recording}), thread_([talk = talk_] { talk->Run(); }) {}

HostSound::~HostSound() {
  std::unique_lock guard(talk_->lock);
  talk_->closing = true;
  talk_->changed.notify_all();
  const bool ended = talk_->changed.wait_for(guard, kPatience, [this] { return talk_->ended; });
  guard.unlock();
  ended ? thread_.join() : thread_.detach();
}

// Whoever didn't answer in time isn't waited for again before it has.
bool HostSound::Do(size_t count) {
  std::unique_lock guard(talk_->lock);
  talk_->wanted = count;
  talk_->changed.notify_all();
  return talk_->changed.wait_for(guard, kPatience, [this] { return !talk_->wanted; }) && talk_->good;
}

bool HostSound::IsBusy() const {
  std::lock_guard guard(talk_->lock);
  return talk_->wanted;
}

bool HostSound::Play(const uint8_t *frames, size_t count) {
  if (IsBusy()) return false;
  talk_->frames.assign(frames, frames + count * format.FrameSize());
  return Do(count);
}

bool HostSound::Record(uint8_t *frames, size_t count) {
  if (IsBusy()) return false;
  talk_->frames.resize(count * format.FrameSize());
  if (!Do(count)) return false;
  std::copy(talk_->frames.begin(), talk_->frames.end(), frames);
  return true;
}
}  // namespace morphos
