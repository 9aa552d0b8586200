// ahi.device: each open unit has a thread that does its requests in order, each for as long as its sound lasts.
#include <control_ahi.h>
#include <proto/ahi.h>
#include <proto/dos.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <mutex>
#include <string>
#include <thread>

#include "platform/ahi/ahi_p.h"
#include "platform/exec/inside.h"
#include "platform/timer/clock.h"

inline namespace morphos {

constexpr const char *kPreferences = "Sys/ahi.prefs";  // a global variable
constexpr uint32_t kFullVolume = 0x10000;
constexpr uint32_t kDefaultFrequency = 44100;

namespace {
struct Settings {
  uint32_t mode = 0, frequency = 0;
};

// What the whole program shares.
struct Output {
  std::mutex lock;  // guards what follows
  Settings settings;
  int open_units = 0;
  std::string play_to;  // empty: the sound system
  std::shared_ptr<const WavSound> recording;

  std::mutex file_lock;  // guards what follows; taken before the other, and held while a pipe is full
  std::unique_ptr<WavWriter> file;
  const void *player = nullptr;  // the unit that has the file
  uint64_t file_end = 0;         // when its last sound ended

  std::atomic<AudioPace> pace = AUDIO_REAL_TIME;
  std::atomic<uint64_t> gaps = 0;
  std::atomic<bool> told = false;  // that nothing is heard

  Output() {
    if (const char *path = secure_getenv("MORPHOS_SOUND")) play_to = path;
  }
  std::string PlaysTo() {
    std::lock_guard guard(lock);
    return play_to;
  }
};
Output &output = *new Output;  // never destroyed: libraries are closed while the program ends

uint32_t ReadNumber(const uint8_t *from) { return from[0] << 24 | from[1] << 16 | from[2] << 8 | from[3]; }

// The settings of unit 0: the mode at 4, the frequency at 8 in its chunk.
Settings ReadSettings() {
  uint8_t bytes[2048];
  const int32_t size = GetVar(kPreferences, reinterpret_cast<char *>(bytes), sizeof bytes,
                              GVF_GLOBAL_ONLY | GVF_BINARY_VAR | GVF_DONT_NULL_TERM);
  for (int32_t at = 12; size - at >= 20;) {
    uint32_t length = ReadNumber(bytes + at + 4), left = size - at - 8;
    if (length > left) break;
    if (!memcmp(bytes + at, "AHIU", 4) && length >= 12 && !bytes[at + 8])
      return {ReadNumber(bytes + at + 12), ReadNumber(bytes + at + 16)};
    at += 8 + length + (length & 1);
  }
  return {};
}

struct SampleType {
  uint32_t type;
  int bits, channels;
};
constexpr SampleType kSampleTypes[] = {
    {AHIST_M8S, 8, 1},   {AHIST_S8S, 8, 2},   {AHIST_M16S, 16, 1}, {AHIST_S16S, 16, 2},
    {AHIST_M32S, 32, 1}, {AHIST_S32S, 32, 2}, {AHIST_L7_1, 32, 8},
};

// Which channel of the request each channel of a file, and of the sound system, is.
constexpr uint8_t kFileOrder[] = {0, 1, 6, 7, 2, 3, 4, 5}, kHostOrder[] = {0, 1, 2, 3, 6, 7, 4, 5};
constexpr uint8_t kSameOrder[] = {0, 1};

template <class T>
void Render(const AHIRequest *request, size_t frames, int channels, const uint8_t *order, uint8_t *to) {
  auto *from = static_cast<const T *>(request->data);
  for (size_t i = 0; i < frames; ++i, from += channels)
    for (int channel = 0; channel < channels; ++channel) {
      T value = from[order[channel]];
      if (request->volume != kFullVolume) value = T(int64_t{value} * request->volume >> 16);
      for (size_t byte = 0; byte < sizeof(T); ++byte) *to++ = uint8_t(value >> byte * 8);
    }
}

class Unit {
 public:
  explicit Unit(uint16_t version) : version_(version) {}
  ~Unit();
  void Begin(AHIRequest *request);
  void Abort(AHIRequest *request);

 private:
  void Run();
  int8_t Do(AHIRequest *request);
  int8_t Play(AHIRequest *request, const SoundFormat &format);
  int8_t Record(AHIRequest *request, const SoundFormat &format);
  template <auto Transfer, class Byte>
  bool UseHost(Byte *samples, size_t frames);
  void PlayToFile(const uint8_t *samples, size_t frames, const SoundFormat &format, uint64_t begin);
  bool WaitUntil(uint64_t time, uint64_t length);
  bool Aborted() {
    std::lock_guard guard(lock_);
    return aborted_;
  }

  const uint16_t version_;
  std::mutex lock_;  // guards what follows
  std::condition_variable changed_;
  std::deque<AHIRequest *> requests_;  // the first is being done
  bool aborted_ = false;               // the first one
  bool closing_ = false;

  // The thread's own.
  std::thread thread_;
  std::unique_ptr<HostSound> host_;
  bool silent_ = true;                           // no sound came right after the last one
  uint64_t end_ = 0;                             // of the last sound
  uint64_t recording_since_ = 0, recorded_ = 0;  // recorded_ counts frames
  uint64_t recorded_at_ = 0;                     // when the last recording was complete
};

Unit::~Unit() {
  {
    std::lock_guard guard(lock_);
    closing_ = aborted_ = true;
  }
  changed_.notify_all();
  if (thread_.joinable()) thread_.join();
  std::lock_guard guard(output.file_lock);
  if (output.player != this) return;
  output.player = nullptr;
  if (output.file) output.file->WriteSizes();
}

void Unit::Begin(AHIRequest *request) {
  int8_t error = IOERR_NOCMD;
  {
    std::lock_guard guard(lock_);
    // A real device would mix the two.
    bool overlaps = request->command == CMD_WRITE && !request->link && !requests_.empty();
    if (!overlaps) requests_.push_back(request), request = nullptr;
    if (!thread_.joinable()) thread_ = MakeThread([this] { Run(); });
    if (!thread_.joinable()) request = requests_.front(), requests_.pop_front(), error = IOERR_OPENFAIL;
  }
  changed_.notify_all();
  if (request) FinishIO(request, error);
}

void Unit::Abort(AHIRequest *request) {
  {
    std::lock_guard guard(lock_);
    auto found = std::find(requests_.begin(), requests_.end(), request);
    if (found == requests_.end()) return;  // it is coming back just now
    if (found == requests_.begin())
      aborted_ = true, request = nullptr;
    else
      requests_.erase(found);
  }
  changed_.notify_all();
  if (request) FinishIO(request, IOERR_ABORTED);
}

void Unit::Run() {
  RunInRealTime();
  std::unique_lock guard(lock_);
  for (;;) {
    changed_.wait(guard, [this] { return closing_ || !requests_.empty(); });
    if (requests_.empty()) return;
    AHIRequest *request = requests_.front();
    guard.unlock();
    int8_t error = Do(request);
    guard.lock();
    requests_.pop_front();
    silent_ = requests_.empty();
    aborted_ = closing_;
    guard.unlock();
    FinishIO(request, error);
    guard.lock();
  }
}

int8_t Unit::Do(AHIRequest *request) {
  request->actual = 0;
  auto *type = std::find_if(std::begin(kSampleTypes), std::end(kSampleTypes),
                            [&](auto &known) { return known.type == request->type; });
  if (type == std::end(kSampleTypes) || (type->bits == 32 && version_ < 6) || !request->frequency) return IOERR_NOCMD;
  if (IsMissing("ahi.device")) return IOERR_OPENFAIL;
  SoundFormat format = {type->bits, type->channels, request->frequency};
  bool write = request->command == CMD_WRITE;
  if (!write && request->command != CMD_READ) return IOERR_NOCMD;
  if (Fails(write ? "CMD_WRITE" : "CMD_READ")) return IOERR_OPENFAIL;
  return write ? Play(request, format) : Record(request, format);
}

// length: of the sound that ends then; 0 for a recording. Simulated time waits for the next sound, and then moves on by
// at least this one's length, however late it is: who gets requests back at once takes the output for a broken one.
// False when this request is aborted.
bool Unit::WaitUntil(uint64_t time, uint64_t length) {
  std::unique_lock guard(lock_);
  if (output.pace == AUDIO_SIMULATED) {
    // Two seconds in small steps: a machine that stands still for a while takes one of them.
    auto goes_on = [&] { return aborted_ || !length || requests_.size() > 1; };
    for (int i = 0; i < 200 && !goes_on(); ++i) changed_.wait_for(guard, std::chrono::milliseconds(10), goes_on);
    uint64_t now = Now();
    if (!aborted_) SkipTime(std::max(length, time > now ? time - now : 0));
    return !aborted_;
  }
  for (uint64_t now; !aborted_ && (now = Now()) < time;) changed_.wait_for(guard, std::chrono::nanoseconds(time - now));
  return !aborted_;
}

// Once, to whoever started the program in a terminal; in the place of a line that tells how far the sound is.
void SayThatNothingIsHeard() {
  if (!output.told.exchange(true) && isatty(STDERR_FILENO))
    fputs("\r\033[KNo sound system answers: nothing is heard.\n", stderr);
}

int8_t Unit::Play(AHIRequest *request, const SoundFormat &format) {
  size_t frames = request->length / format.FrameSize();
  if (output.pace == AUDIO_AT_ONCE) return request->actual = request->length, 0;
  if (request->link && silent_) ++output.gaps;
  uint64_t begin = silent_ ? Now() : end_;
  const uint64_t length = frames * kSecond / format.frequency;
  end_ = begin + length;
  const bool to_file = !output.PlaysTo().empty();
  const uint8_t *order = format.channels <= 2 ? kSameOrder : to_file ? kFileOrder : kHostOrder;
  std::vector<uint8_t> samples(frames * format.FrameSize());
  auto render = format.bits == 32 ? Render<int32_t> : format.bits == 16 ? Render<int16_t> : Render<int8_t>;
  render(request, frames, format.channels, order, samples.data());
  if (!to_file && !(host_ && host_->format == format)) {
    host_.reset();
    host_ = HostSound::Open(format, false);
  }
  if (!to_file && UseHost<&HostSound::Play>(samples.data(), frames)) {
    end_ = Now();
    request->actual = request->length;
    return Aborted() ? IOERR_ABORTED : 0;
  }
  if (!to_file && output.pace == AUDIO_REAL_TIME) SayThatNothingIsHeard();
  bool whole = WaitUntil(end_, length);
  if (!whole) frames = std::min<uint64_t>(frames, (std::max(Now(), begin) - begin) * format.frequency / kSecond);
  if (to_file) PlayToFile(samples.data(), frames, format, begin);
  request->actual = uint32_t(frames * format.FrameSize());
  return whole ? 0 : IOERR_ABORTED;
}

// In short steps, so that an abort doesn't wait for long. False without a sound system.
template <auto Transfer, class Byte>
bool Unit::UseHost(Byte *samples, size_t frames) {
  if (!host_) return false;
  size_t step = host_->format.frequency / 100 + 1;
  for (size_t done = 0; done < frames && !Aborted(); done += step)
    if (!(*host_.*Transfer)(samples + done * host_->format.FrameSize(), std::min(step, frames - done))) return false;
  return true;
}

void Unit::PlayToFile(const uint8_t *samples, size_t frames, const SoundFormat &format, uint64_t begin) {
  std::lock_guard guard(output.file_lock);
  if (output.player && output.player != this) return;
  output.player = this;
  if (!output.file || output.file->format != format) {
    output.file.reset();
    output.file = std::make_unique<WavWriter>(output.PlaysTo().c_str(), format);
  } else if (begin > output.file_end) {
    output.file->WriteSilence((begin - output.file_end) * format.frequency / kSecond);
  }
  std::vector<uint8_t> unsigned_samples;
  if (format.bits == 8) {  // as WAV files have them
    for (size_t i = 0; i < frames * format.FrameSize(); ++i) unsigned_samples.push_back(samples[i] ^ 0x80);
    samples = unsigned_samples.data();
  }
  output.file->Write(samples, frames);
  output.file_end = begin + frames * kSecond / format.frequency;
}

// Sound comes in all the time, so a read that comes a little late misses nothing.
int8_t Unit::Record(AHIRequest *request, const SoundFormat &format) {
  std::shared_ptr<const WavSound> file;
  {
    std::lock_guard guard(output.lock);
    file = output.recording;
  }
  if (!request->offset) {
    recording_since_ = Now();
    recorded_ = 0;
    host_ = file ? nullptr : HostSound::Open(format, true);
  }
  size_t frames = request->length / format.FrameSize();
  bool whole;
  if (UseHost<&HostSound::Record>(static_cast<uint8_t *>(request->data), frames)) {
    // Sound servers deliver several buffers in one lump. A card can't, and who gets requests back at once takes it for
    // a broken one; but what came late must be caught up with.
    whole = WaitUntil(recorded_at_ + frames * kSecond / format.frequency / 2, 0);
    recorded_at_ = Now();
  } else {
    static const WavSound nothing;
    whole = output.pace == AUDIO_AT_ONCE ||
            WaitUntil(recording_since_ + (recorded_ + frames) * kSecond / format.frequency, 0);
    if (whole) (file ? *file : nothing).Copy(recorded_, frames, format, request->data);
  }
  if (!whole) return IOERR_ABORTED;
  recorded_ += frames;
  request->actual = uint32_t(frames * format.FrameSize());
  request->offset = std::max(request->offset + request->actual, 1u);
  return 0;
}

class AhiDevice : public Device {
 public:
  AhiDevice() : Device("ahi.device") {}

  int8_t Open(IORequest *base, uint32_t number, uint32_t) override {
    if (number == AHI_NO_UNIT) return 0;
    auto *request = static_cast<AHIRequest *>(base);
    if (request->version > 6 || Fails("OpenDevice ahi.device")) return IOERR_OPENFAIL;
    std::lock_guard guard(output.lock);
    if (!output.open_units++) output.settings = ReadSettings();
    request->unit = new Unit(request->version);
    return 0;
  }

  void Close(IORequest *request) override {
    if (!request->unit) return;
    delete static_cast<Unit *>(request->unit);
    std::lock_guard guard(output.lock);
    --output.open_units;
  }

  void Begin(IORequest *request) override {
    request->flags &= ~IOF_QUICK;
    if (!request->unit) return FinishIO(request, IOERR_NOCMD);
    static_cast<Unit *>(request->unit)->Begin(static_cast<AHIRequest *>(request));
  }

  void Abort(IORequest *request) override {
    if (request->unit) static_cast<Unit *>(request->unit)->Abort(static_cast<AHIRequest *>(request));
  }
};
AhiDevice &ahi = *new AhiDevice;
}  // namespace

bool AHI_GetAudioAttrsA(uint32_t mode, AHIAudioCtrl *, const TagItem *tags) {
  Settings preferred = ReadSettings();
  if (!mode) mode = preferred.mode;
  if (!mode) mode = AudioMode(16, 2);
  if (mode >> 16 != 1) return false;
  for (; tags && tags->tag != TAG_DONE; ++tags) {
    auto *value = reinterpret_cast<int32_t *>(tags->data);
    if (tags->tag == AHIDB_Bits) *value = mode & 0xFF;
    if (tags->tag == AHIDB_MaxChannels) *value = mode >> 8 & 0xFF;
    if (tags->tag == AHIDB_Frequency) *value = preferred.frequency ? preferred.frequency : kDefaultFrequency;
  }
  return true;
}

void PlayToFile(const char *path) {
  std::lock_guard file_guard(output.file_lock);
  output.file.reset();
  std::lock_guard guard(output.lock);
  output.play_to = path ? path : "";
}

bool RecordFromFile(const char *path) {
  auto sound = std::make_shared<WavSound>();
  bool good = !path || sound->Read(path);
  std::lock_guard guard(output.lock);
  output.recording = path && good ? sound : nullptr;
  return good;
}

void SetAudioPace(AudioPace pace) { output.pace = pace; }

bool SetAudioPreferences(uint32_t mode, uint32_t frequency) {
  uint8_t bytes[] = {'F', 'O', 'R', 'M', 0, 0, 0, 24, 'P', 'R', 'E', 'F', 'A', 'H', 'I', 'U',
                     0,   0,   0,   12,  0, 0, 0, 0,  0,   0,   0,   0,   0,   0,   0,   0};
  for (int i = 0; i < 4; ++i) {
    bytes[24 + i] = uint8_t(mode >> (24 - i * 8));
    bytes[28 + i] = uint8_t(frequency >> (24 - i * 8));
  }
  return SetVar(kPreferences, reinterpret_cast<const char *>(bytes), sizeof bytes, GVF_GLOBAL_ONLY);
}

AudioState GetAudioState() {
  std::lock_guard guard(output.lock);
  return {output.settings.mode, output.settings.frequency, output.open_units, output.gaps};
}
}  // namespace morphos
