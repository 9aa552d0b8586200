// The machine's sound system: ALSA, if its library is there when the program runs.
#include <dlfcn.h>
#include <proto/dos.h>

#include <algorithm>
#include <cerrno>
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
  int (*nonblock)(void *stream, int on);
  int (*wait)(void *stream, int milliseconds);
  int (*start)(void *stream);
  int (*drain)(void *stream);
  int (*close)(void *stream);
  const char *(*describe)(int error);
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
            find(read, "snd_pcm_readi") && find(recover, "snd_pcm_recover") && find(nonblock, "snd_pcm_nonblock") &&
            find(wait, "snd_pcm_wait") && find(start, "snd_pcm_start") && find(drain, "snd_pcm_drain") &&
            find(close, "snd_pcm_close") && find(describe, "snd_strerror");
    // A machine without sound is no error worth a message.
    if (find(set_handler, "snd_lib_error_set_handler")) set_handler(KeepQuiet);
  }
};

const Alsa &GetAlsa() {
  static const Alsa alsa;
  return alsa;
}

using Clock = std::chrono::steady_clock;
constexpr std::chrono::seconds kPatience(1);  // with a sound system that doesn't answer, and until the next try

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

// One stream of the sound system, for the thread that talks to it.
class HostStream {
 public:
  HostStream(const SoundFormat &format, bool recording) : wanted_(format), recording_(recording) {}
  ~HostStream() {
    if (stream_ && !recording_) alsa_.nonblock(stream_, 0), alsa_.drain(stream_);  // a recording would go on for ever
    Close();
  }
  HostStream(const HostStream &) = delete;
  bool Transfer(uint8_t *frames, size_t count);  // false while there is no sound system

 private:
  int Open(const char *name);
  bool Connect();
  void Close() {
    if (stream_) alsa_.close(std::exchange(stream_, nullptr));
  }
  int Move(uint8_t *frames, size_t count);
  bool Repair(int error);
  bool IsTooTight();

  const Alsa &alsa_ = GetAlsa();
  const SoundFormat wanted_;
  const bool recording_;
  const bool real_time_ = RunInRealTime();
  // Microseconds. A thread that may have to wait for the processor needs more, and so does a recording's reader.
  static constexpr unsigned kMostLatency = 320000;
  unsigned latency_ = recording_ ? kMostLatency : real_time_ ? 40000 : 65000;
  int channels_ = wanted_.channels;
  void *stream_ = nullptr;
  Clock::time_point next_try_ = {};
  int gaps_ = 0;
  uint64_t since_first_gap_ = 0;  // frames
  int last_error_ = 0;            // of connecting, so that each is told once
};

// An error of ALSA, or 0.
int HostStream::Open(const char *name) {
  const int mode = channels_ > 2 ? kNoAutoChannels : 0;
  if (const int error = alsa_.open(&stream_, name, recording_ ? kCapture : kPlayback, mode); error < 0)
    return stream_ = nullptr, error;
  constexpr bool kBigEndian = __BYTE_ORDER__ == __ORDER_BIG_ENDIAN__;
  const int wide = recording_ && kBigEndian ? kSigned32BE : kSigned32LE;
  const int samples = wanted_.bits == 8 ? kSigned8 : wanted_.bits == 32 ? wide : wide - kSigned32LE + kSigned16LE;
  const int error = alsa_.set_params(stream_, samples, kInterleaved, channels_, wanted_.frequency, 1, latency_);
  if (error < 0) return Close(), error;
  alsa_.nonblock(stream_, 1);
  if (recording_) alsa_.start(stream_);
  return 0;
}

// Says why there is no sound, among the debug traces of the libraries.
void Tell(const char *what) {
  char on[4];
  if (GetVar("VYR3_HINT_DEBUG", on, sizeof on, 0) == 1 && *on == '1') fprintf(stderr, "[ALSA] %s\n", what);
}

// With as many channels as wanted, else with two. A user's default may be the bare card, which converts nothing.
bool HostStream::Connect() {
  int error = 0;
  for (const char *name : {"default", "plug:default"}) {
    channels_ = wanted_.channels;
    error = Open(name);
    if (error && channels_ > 2) channels_ = 2, error = Open(name);
    if (!error) return last_error_ = 0, true;
  }
  if (error != std::exchange(last_error_, error)) Tell(alsa_.describe(error));
  return false;
}

// A server that works in large lumps leaves gaps in a small buffer: one each time that much was played, however long
// the lumps take.
bool HostStream::IsTooTight() {
  constexpr int kTooMany = 4;
  if (recording_ || latency_ >= kMostLatency) return false;
  if (since_first_gap_ > 2 * uint64_t{wanted_.frequency}) gaps_ = 0;
  if (!gaps_) since_first_gap_ = 0;
  if (++gaps_ < kTooMany) return false;
  gaps_ = 0;
  latency_ = std::min(latency_ * 2, kMostLatency);
  return true;
}

bool HostStream::Repair(int error) {
  if (error == -EPIPE && IsTooTight()) {
    const int channels = channels_;
    Close();
    return Connect() && channels_ == channels;
  }
  if (alsa_.recover(stream_, error, 1)) return false;
  if (recording_) alsa_.start(stream_);
  return true;
}

// Returns how many frames went through, or an error. One that stands still for long is given up.
int HostStream::Move(uint8_t *frames, size_t count) {
  for (const auto start = Clock::now(); Clock::now() - start < kPatience;) {
    const long done = (recording_ ? alsa_.read : alsa_.write)(stream_, frames, count);
    if (done && done != -EAGAIN) return int(done);
    if (const int ready = alsa_.wait(stream_, 100); ready < 0) return ready;
  }
  return -ETIMEDOUT;
}

bool HostStream::Transfer(uint8_t *frames, size_t count) {
  if (!stream_) {
    if (Clock::now() < next_try_) return false;
    next_try_ = Clock::now() + kPatience;
    if (!Connect()) return false;
  }
  if (channels_ < wanted_.channels) MixDown(frames, count);
  const size_t frame_size = wanted_.bits / 8 * channels_;
  for (bool repaired = false; count;) {
    const int done = Move(frames, count);
    if (done > 0) {
      frames += done * frame_size;
      count -= done;
      since_first_gap_ += done;
      repaired = false;
    } else if (std::exchange(repaired, true) || !Repair(done)) {
      Tell(alsa_.describe(done));
      return Close(), false;
    }
  }
  return true;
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
  {
    HostStream stream(format, recording);
    std::unique_lock guard(lock);
    while (changed.wait(guard, [this] { return closing || wanted; }), wanted) {
      guard.unlock();
      const bool done = stream.Transfer(frames.data(), wanted);
      guard.lock();
      good = done;
      wanted = 0;
      changed.notify_all();
    }
  }
  std::lock_guard guard(lock);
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
