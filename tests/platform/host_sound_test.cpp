// The machine's sound system, as cards and servers behave: they take and give sound in lumps, refuse formats, stop, and
// never get to the end of a recording.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

// The code under test finds these in place of ALSA's functions.
static void *FindStandIn(const char *name);
#define dlopen(...) reinterpret_cast<void *>(1)
#define dlsym(library, name) FindStandIn(name)
#include "platform/ahi/alsa.cpp"
#undef dlopen
#undef dlsym

inline namespace morphos {
bool RunInRealTime() { return false; }
}  // namespace morphos

namespace {

// Its time goes on whenever somebody waits for it.
struct Card {
  std::mutex lock;  // guards all but what a test sets before
  int lump = 480;   // frames that it takes or gives at once
  std::string refuses;
  std::atomic<bool> stands = false;
  std::chrono::milliseconds gap{0};  // how long one lasts

  bool recording, running;
  int size, filled;                 // frames
  std::vector<unsigned> latencies;  // as it was opened
  std::vector<uint8_t> heard;
  std::atomic<int> gaps, drains, closes;
} card;

constexpr SoundFormat kStereo = {16, 2, 48000};

int OpenCard(void **stream, const char *name, int direction, int) {
  std::lock_guard guard(card.lock);
  card.recording = direction;
  card.running = false;
  card.filled = 0;
  *stream = const_cast<char *>(name);
  return 0;
}
int SetUpCard(void *stream, int, int, unsigned, unsigned rate, int, unsigned latency) {
  std::lock_guard guard(card.lock);
  if (card.refuses == static_cast<char *>(stream)) return -EINVAL;
  card.size = int(uint64_t{latency} * rate / 1000000);
  card.latencies.push_back(latency);
  return 0;
}
long WriteToCard(void *, void *frames, unsigned long count) {
  std::lock_guard guard(card.lock);
  const int done = std::min(int(count), card.size - card.filled);
  if (!done) return -EAGAIN;
  auto *bytes = static_cast<uint8_t *>(frames);
  card.heard.insert(card.heard.end(), bytes, bytes + done * 4);
  card.filled += done;
  card.running |= card.filled == card.size;
  return done;
}
long ReadFromCard(void *, void *frames, unsigned long count) {
  std::lock_guard guard(card.lock);
  const int done = std::min(int(count), card.filled);
  if (!done) return -EAGAIN;
  memset(frames, 1, done * 4);
  card.filled -= done;
  return done;
}
int WaitForCard(void *, int milliseconds) {
  if (card.stands) return std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds)), 0;
  std::lock_guard guard(card.lock);
  if (!card.running) return 0;
  card.filled += card.recording ? card.lump : -card.lump;
  if (card.filled >= 0 && card.filled <= card.size) return 1;
  ++card.gaps;
  std::this_thread::sleep_for(card.gap);
  return -EPIPE;
}
int RecoverCard(void *, int error, int) {
  std::lock_guard guard(card.lock);
  card.filled = 0;
  card.running = false;
  return error == -EPIPE ? 0 : error;
}
int StartCard(void *) {
  std::lock_guard guard(card.lock);
  card.running = true;
  return 0;
}
int DrainCard(void *) {
  std::lock_guard guard(card.lock);
  return ++card.drains, 0;
}
int CloseCard(void *) {
  std::lock_guard guard(card.lock);
  return ++card.closes, 0;
}

struct HostSoundTest : testing::Test {
  HostSoundTest() {
    card.lump = 480;
    card.gap = {};
    card.refuses = "";
    card.latencies.clear();
    card.heard.clear();
    card.gaps = card.drains = card.closes = 0;
  }
  // One request after the other, in steps as the device makes them. Returns how many went through.
  static int Play(HostSound *host, int steps) {
    int good = 0;
    const std::vector<uint8_t> sound(481 * 4, 1);
    for (int i = 0; i < steps; ++i) good += host->Play(sound.data(), 481);
    return good;
  }
};

}  // namespace

static void *FindStandIn(const char *name) {
  const struct {
    const char *name;
    void *function;
  } kFunctions[] = {
      {"open", reinterpret_cast<void *>(OpenCard)},
      {"set_params", reinterpret_cast<void *>(SetUpCard)},
      {"writei", reinterpret_cast<void *>(WriteToCard)},
      {"readi", reinterpret_cast<void *>(ReadFromCard)},
      {"wait", reinterpret_cast<void *>(WaitForCard)},
      {"recover", reinterpret_cast<void *>(RecoverCard)},
      {"start", reinterpret_cast<void *>(StartCard)},
      {"drain", reinterpret_cast<void *>(DrainCard)},
      {"close", reinterpret_cast<void *>(CloseCard)},
      {"nonblock", reinterpret_cast<void *>(+[](void *, int) { return 0; })},
      {"strerror", reinterpret_cast<void *>(+[](int error) -> const char * { return strerror(-error); })},
      {"handler", reinterpret_cast<void *>(+[](ErrorHandler) { return 0; })},
  };
  for (auto &function : kFunctions)
    if (std::string(name).ends_with(function.name)) return function.function;
  return nullptr;
}

// Each once left a gap, as the buffer was smaller than what the server took at once.
TEST_F(HostSoundTest, KeepsUpWithServersThatTakeLumps) {
  const struct {
    int lump;
    std::vector<unsigned> latencies;
  } kCases[] = {
      {2048, {65000}},
      {4096, {65000, 130000}},
      {8192, {65000, 130000, 260000}},
      {16384, {65000, 130000, 260000, 320000}},  // it has to stay so
  };
  for (auto &c : kCases) {
    card.lump = c.lump;
    card.latencies.clear();
    card.gaps = 0;
    auto host = HostSound::Open(kStereo, false);
    EXPECT_EQ(Play(host.get(), 1000), 1000);
    EXPECT_EQ(card.latencies, c.latencies);
    if (c.lump < 16384) {
      EXPECT_EQ(card.gaps, 4 * (int(c.latencies.size()) - 1));
    }
  }
}

// Lumps take their time, so few gaps come in a second. They once went on for ever.
TEST_F(HostSoundTest, KeepsUpWithSlowLumps) {
  card.lump = 8192;
  card.gap = std::chrono::milliseconds(400);
  auto host = HostSound::Open(kStereo, false);
  while (card.gaps < 4) Play(host.get(), 1);
  host.reset();
  EXPECT_EQ(card.latencies, (std::vector<unsigned>{65000, 130000}));
}

TEST_F(HostSoundTest, PlaysOnACardThatConvertsNothing) {
  card.refuses = "default";
  auto host = HostSound::Open(kStereo, false);
  EXPECT_EQ(Play(host.get(), 10), 10);
  host.reset();
  EXPECT_EQ(card.heard, std::vector<uint8_t>(4810 * 4, 1));
  EXPECT_EQ(card.drains, 1);
}

// A closed one once kept the microphone, and a processor busy.
TEST_F(HostSoundTest, EndsRecordingsAtOnce) {
  card.lump = 4000;
  auto host = HostSound::Open(kStereo, true);
  std::vector<uint8_t> sound(481 * 4);
  for (int i = 0; i < 100; ++i) EXPECT_TRUE(host->Record(sound.data(), 481));
  EXPECT_EQ(sound, std::vector<uint8_t>(481 * 4, 1));
  host.reset();
  EXPECT_EQ(card.gaps, 0);
  EXPECT_EQ(card.drains, 0);
  EXPECT_EQ(card.closes, 1);
}

// The sound once never came back.
TEST_F(HostSoundTest, GivesUpAStreamThatStandsStill) {
  auto host = HostSound::Open(kStereo, false);
  EXPECT_EQ(Play(host.get(), 10), 10);
  card.stands = true;
  EXPECT_LT(Play(host.get(), 10), 10);
  for (int i = 0; i < 3000 && !card.closes; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  card.stands = false;
  int played = 0;
  for (int i = 0; i < 3000 && !played; ++i, std::this_thread::sleep_for(std::chrono::milliseconds(10)))
    played = Play(host.get(), 1);
  EXPECT_TRUE(played);
}
