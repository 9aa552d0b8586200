// Formats of samples and orders of channels. Any thread.
#include <vyr3/memory.h>

#include <algorithm>
#include <cstring>

#include "convert_p.h"

namespace {

struct Format {
  VYR_AudioFormat format;
  const char *name;
  VYR_AudioFormat closest[9];  // itself first, 0 last
};

#define LE(kind) VYR_AUDIO_##kind##LE
#define BE(kind) VYR_AUDIO_##kind##BE
constexpr VYR_AudioFormat U8 = VYR_AUDIO_U8, S8 = VYR_AUDIO_S8;
constexpr Format kFormats[] = {
    {U8, "VYR_AUDIO_U8", {U8, BE(F32), LE(F32), S8, BE(S16), LE(S16), BE(S32), LE(S32)}},
    {S8, "VYR_AUDIO_S8", {S8, BE(F32), LE(F32), U8, BE(S16), LE(S16), BE(S32), LE(S32)}},
    {LE(S16), "VYR_AUDIO_S16LE", {LE(S16), BE(F32), LE(F32), BE(S16), LE(S32), BE(S32), U8, S8}},
    {BE(S16), "VYR_AUDIO_S16BE", {BE(S16), BE(F32), LE(F32), LE(S16), BE(S32), LE(S32), U8, S8}},
    {LE(S32), "VYR_AUDIO_S32LE", {LE(S32), BE(F32), LE(F32), BE(S32), LE(S16), BE(S16), U8, S8}},
    {BE(S32), "VYR_AUDIO_S32BE", {BE(S32), BE(F32), LE(F32), LE(S32), BE(S16), LE(S16), U8, S8}},
    {LE(F32), "VYR_AUDIO_F32LE", {LE(F32), BE(F32), LE(S32), BE(S32), LE(S16), BE(S16), U8, S8}},
    {BE(F32), "VYR_AUDIO_F32BE", {BE(F32), LE(F32), BE(S32), LE(S32), BE(S16), LE(S16), U8, S8}},
};
#undef LE
#undef BE

constexpr Format kUnknown = {VYR_AUDIO_UNKNOWN, "VYR_AUDIO_UNKNOWN", {}};

const Format &Find(VYR_AudioFormat format) {
  for (const Format &known : kFormats)
    if (known.format == format) return known;
  return kUnknown;
}

}  // namespace

bool VYR_IsValidAudioFormat(VYR_AudioFormat format) { return Find(format).format; }
const char *VYR_GetAudioFormatName(VYR_AudioFormat format) { return Find(format).name; }
const VYR_AudioFormat *VYR_GetClosestAudioFormats(VYR_AudioFormat format) { return Find(format).closest; }
int VYR_GetSilenceValueForFormat(VYR_AudioFormat format) { return format == VYR_AUDIO_U8 ? 0x80 : 0; }

bool operator==(const VYR_AudioSpec &a, const VYR_AudioSpec &b) {
  return a.format == b.format && a.channels == b.channels && a.freq == b.freq;
}

int *VYR_CopyChannelMap(const int *map, int count) {
  if (!map || count <= 0) return nullptr;
  size_t size = count * sizeof *map;
  void *copy = VYR_AllocateMemory(size);
  return copy ? static_cast<int *>(memcpy(copy, map, size)) : nullptr;
}

bool VYR_ChannelMapsMatch(int channels, const int *a, const int *b) {
  return a == b || (a && b && std::equal(a, a + channels, b));
}
