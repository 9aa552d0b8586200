// Damaged sound files of every kind.
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <random>

#include "mix_sounds.h"
#include "sound_files.h"

namespace {

// No block may be larger, so that a small file can't take the machine's memory.
constexpr size_t kMost = 64 << 20;
void *Limited(size_t size) { return size > kMost ? nullptr : malloc(size); }
// Dividing instead of multiplying keeps a huge count from wrapping round, and a size of 0 skips
// the division.
void *LimitedZeroed(size_t count, size_t size) { return size && count > kMost / size ? nullptr : calloc(count, size); }
// Null leaves the old block as it was, as with a realloc that fails, so its owner still has to
// release it.
void *LimitedAgain(void *memory, size_t size) { return size > kMost ? nullptr : realloc(memory, size); }

// Keeps the limits in place for as long as it lives. The old functions must be read before they
// are replaced, or the destructor would have nothing to put back.
struct MemoryLimit {
  MemoryLimit() {
    VYR_GetMemoryFunctions(&allocate, &zeroed, &again, &release);
    VYR_SetMemoryFunctions(Limited, LimitedZeroed, LimitedAgain, free);
  }
  ~MemoryLimit() { VYR_SetMemoryFunctions(allocate, zeroed, again, release); }
  VYR_AllocateFunction allocate;
  VYR_AllocateZeroedFunction zeroed;
  VYR_ReallocateFunction again;
  VYR_FreeFunction release;
};

std::vector<Bytes> MakeFiles() {
  // Both tags state their own length. The ID3 one says 15 (octal 17): a frame header of 10, a zero
  // byte and the 4 of the name. The APE one says 50: an item of 18 and a footer of 32. The literal
  // holds zero bytes, so its length of 22 is given as well.
  const Bytes tags = "ID3" + Bytes("\3\0\0\0\0\0\17TIT2\0\0\0\5\0\0\0Name", 22),
              ape = LE(4, 4) + Zeros(4) + "Title" + Zeros(1) + "Name" + "APETAGEX" + LE(2000, 4) + LE(50, 4) +
                    LE(1, 4) + Zeros(12);
  const Bytes smpl = Zeros(28) + LE(1, 4) + Zeros(4) + Zeros(8) + LE(2, 4) + LE(30, 4) + Zeros(4) + LE(2, 4);
  Bytes ms = LE(12, 2) + LE(7, 2);
  // The cast turns negative values into two's complement, so -256 is written as 0xFF00.
  for (int preset : {256, 0, 512, -256, 0, 0, 192, 64, 240, 0, 460, -208, 392, -232}) ms += LE(uint16_t(preset), 2);
  const Bytes data = ChunkLE("smpl", smpl) + ChunkLE("data", Count16(1, 500)),
              list = ChunkLE("LIST", "INFO" + ChunkLE("INAM", "Song"));
  return {Wav(WavFormat(1, 2, 16, 4) + list + data),
          Wav(WavFormat(0xFFFE, 4, 24, 12, LE(24, 2) + LE(0xF, 4) + LE(1, 2) + Zeros(14)) + data),
          Wav(WavFormat(2, 1, 4, 12, ms) + data),
          Wav(WavFormat(17, 2, 4, 24, LE(17, 2)) + data),
          tags + ".snd" + BE(24, 4) + BE(400, 4) + BE(3, 4) + BE(8000, 4) + BE(1, 4) + Count16(1, 200) + ape,
          ChunkBE("FORM", "AIFF" + ChunkBE("NAME", "Song") + ChunkBE("ID3 ", tags) +
                              ChunkBE("COMM", BE(1, 2) + BE(200, 4) + BE(16, 2) + "\x40\x0E\xAC\x44" + Zeros(6)) +
                              ChunkBE("SSND", Zeros(8) + Count16(1, 200))),
          "Creative Voice File\x1A" + LE(26, 2) + LE(0x010A, 2) + LE(0x1129, 2) + Bytes("\6\2\0\0\2\0", 6) +
              Bytes("\1\x12\0\0\xD3\0", 6) + Bytes(16, 'x') + Bytes("\3\3\0\0\5\0\xD3\7\0\0\0", 11) + Zeros(1)};
}

// Makes one to four changes. The file must not be empty, as places are found modulo its size. A
// cut keeps at least one byte, so that the next change still finds one.
void Damage(Bytes *file, std::mt19937 &random) {
  for (int i = random() % 4; i >= 0; --i) {
    // About half of the changes are kept to the first 100 bytes, where the headers are. In a
    // larger file they would otherwise hit little but samples.
    const size_t at = random() % std::min<size_t>(file->size(), random() % 2 ? 100 : file->size());
    if (random() % 8 == 0)
      file->resize(at + 1);
    else if (random() % 2)
      (*file)[at] = char(random() % 3 ? random() : 255 * (random() % 2));
    else
      (*file)[at] ^= char(1 << random() % 8);
  }
}

// Loads, plays and seeks; false when it can't be played.
bool Use(const Bytes &file, MIX_Mixer *mixer, MIX_Track *track, std::mt19937 &random) {
  // An older message would otherwise pass for the reason of this refusal.
  VYR_ClearError();
  MIX_Audio *audio =
      MIX_LoadAudioFromStream(mixer, VYR_IOFromConstMem(file.data(), file.size()), random() % 8 == 0, true);
  const bool good = audio && MIX_SetTrackAudio(track, audio) && MIX_PlayTrack(track, 0);
  EXPECT_TRUE(good || *VYR_GetError());
  float sound[4000];
  for (int i = 0; good && i < 4; ++i) {
    MIX_Generate(mixer, sound, sizeof sound);
    // Half of the seeks stay below frame 1000, the others go anywhere up to 2^32 - 1. They may
    // fail, so the result isn't looked at.
    MIX_SetTrackPlaybackPosition(track, random() % 2 ? random() % 1000 : random());
  }
  // The track serves the next file too, so it lets go of this sound first.
  MIX_SetTrackAudio(track, nullptr);
  if (audio) MIX_DestroyAudio(audio);
  return good;
}

}  // namespace

// VYR_FUZZ_SECONDS=60 makes a longer run of it, and VYR_FUZZ_SOUNDS names a folder with more files.
TEST(SoundFiles, DamageGivesAnErrorOrSound) {
  // Stands first, so that it is set before MIX_Init and put back last, after MIX_Quit.
  MemoryLimit limit;
  ASSERT_TRUE(MIX_Init());
  std::vector<Bytes> files = MakeFiles();
  // The cast gives both entries one type, as getenv returns a char *, which is null when the
  // variable isn't set. Empty files are left out below because Damage takes a remainder by the
  // size.
  for (const char *folder : {"mixer/files", static_cast<const char *>(getenv("VYR_FUZZ_SOUNDS"))})
    if (folder && std::filesystem::is_directory(folder))
      for (const auto &entry : std::filesystem::recursive_directory_iterator(folder))
        if (entry.is_regular_file() && entry.file_size() && entry.file_size() < 200000) {
          size_t size;
          char *bytes = static_cast<char *>(VYR_LoadFile(entry.path().c_str(), &size));
          files.emplace_back(bytes, size);
          VYR_FreeMemory(bytes);
        }
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 2, kRate};
  MIX_Mixer *mixer = MIX_CreateMixer(&spec);
  MIX_Track *track = MIX_CreateTrack(mixer);
  const char *seconds = getenv("VYR_FUZZ_SECONDS");
  // Without the variable each run draws the same numbers, and only the clock decides how far it
  // gets.
  std::mt19937 random(seconds ? std::random_device()() : 1);
  const uint64_t end = VYR_GetTicks() + (seconds ? atoi(seconds) * 1000 : 300);
  int played = 0, refused = 0;
  uint64_t longest = 0;
  // A slow machine may not have seen both outcomes after the usual time, so up to a minute is
  // added until there is one of each.
  const auto lasts = [&](uint64_t now) { return now < end + (played && refused ? 0 : 60000); };  // a busy machine
  for (uint64_t start; lasts(start = VYR_GetTicks()); longest = std::max(longest, VYR_GetTicks() - start)) {
    Bytes file = files[random() % files.size()];
    Damage(&file, random);
    ++(Use(file, mixer, track, random) ? played : refused);
  }
  MIX_Quit();
  EXPECT_GT(played, 0);
  EXPECT_GT(refused, 0);
  EXPECT_LT(longest, 30000u) << "ms for one file";
  if (seconds) printf("%d played, %d refused, %d ms for the slowest\n", played, refused, int(longest));
}
