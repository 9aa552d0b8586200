// The machine's sound system: ALSA, if its library is there when the program runs.
#include <dlfcn.h>

#include "platform/ahi/ahi_p.h"

inline namespace morphos {
namespace {
// What we use of libasound.
enum { kPlayback = 0, kCapture = 1 };
enum { kInterleaved = 3 };
enum { kSigned8 = 0, kSigned16LE = 2, kSigned16BE = 3, kSigned32LE = 10, kSigned32BE = 11 };
using ErrorHandler = void (*)(const char *file, int line, const char *function, int error, const char *format, ...);

void KeepQuiet(const char *, int, const char *, int, const char *, ...) {}

struct Alsa {
  int (*open)(void **stream, const char *name, int direction, int mode);
  int (*set_params)(void *stream, int format, int access, unsigned channels, unsigned rate, int resample,
                    unsigned latency);
  long (*write)(void *stream, const void *frames, unsigned long count);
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
template <class Transfer, class Byte>
bool TransferAll(void *stream, Transfer transfer, Byte *frames, size_t count, size_t frame_size) {
  while (count) {
    long done = transfer(stream, frames, count);
    if (done < 0 && !GetAlsa().recover(stream, int(done), 1)) done = transfer(stream, frames, count);
    if (done <= 0) return false;
    frames += done * frame_size;
    count -= done;
  }
  return true;
}
}  // namespace

std::unique_ptr<HostSound> HostSound::Open(const SoundFormat &format, bool recording) {
  const Alsa &alsa = GetAlsa();
  void *stream;
  if (!alsa.ready || alsa.open(&stream, "default", recording ? kCapture : kPlayback, 0) < 0) return nullptr;
  constexpr bool kBigEndian = __BYTE_ORDER__ == __ORDER_BIG_ENDIAN__;
  int wide = recording && kBigEndian ? kSigned32BE : kSigned32LE;
  int samples = format.bits == 8 ? kSigned8 : format.bits == 32 ? wide : wide - kSigned32LE + kSigned16LE;
  constexpr unsigned kLatency = 40000;  // microseconds; a recording may wait longer for its reader
  if (alsa.set_params(stream, samples, kInterleaved, format.channels, format.frequency, 1,
                      recording ? kLatency * 8 : kLatency) < 0) {
    alsa.close(stream);
    return nullptr;
  }
  if (recording) alsa.start(stream);
  return std::unique_ptr<HostSound>(new HostSound(format, stream));
}

HostSound::~HostSound() {
  GetAlsa().drain(stream_);
  GetAlsa().close(stream_);
}

bool HostSound::Play(const uint8_t *frames, size_t count) {
  return TransferAll(stream_, GetAlsa().write, frames, count, format.FrameSize());
}
bool HostSound::Record(uint8_t *frames, size_t count) {
  return TransferAll(stream_, GetAlsa().read, frames, count, format.FrameSize());
}
}  // namespace morphos
