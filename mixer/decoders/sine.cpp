// Tones. Only for who asks for them by name.
#include <vyr3/string.h>

#include <algorithm>
#include <cmath>

#include "../decoder.h"
#include "base/errors.h"
#include "base/owner.h"

namespace {

// Plays a sine tone that is computed from properties rather than read from a file. Loading turns
// the wanted pitch, loudness and length into one Tone, which tracks only read; a track adds
// nothing but the number of its next frame. Decoding computes mono float samples from that number
// and moves it on, so a seek only has to set it.
struct Tone {
  int hz, rate;
  float amplitude;
  int64_t frames;  // -2: endless
};
struct ToneTrack {
  const Tone *tone;
  int64_t next;
};

bool MIX_SINEWAVE_InitAudio(VYR_IOStream *, VYR_AudioSpec *spec, VYR_PropertiesID props, int64_t *duration_frames,
                            void **audio_state) {
  if (VYR_CompareStringsCaseless(VYR_GetStringProperty(props, MIX_PROP_AUDIO_DECODER_STRING, ""), "sinewave"))
    return false;
  // A missing length stays -1 and, like other negative ones, makes the tone endless; a missing
  // pitch fails the check below.
  const int64_t hz = VYR_GetNumberProperty(props, MIX_PROP_DECODER_SINEWAVE_HZ_NUMBER, -1),
                ms = VYR_GetNumberProperty(props, MIX_PROP_DECODER_SINEWAVE_MS_NUMBER, -1);
  const float amplitude = VYR_GetFloatProperty(props, MIX_PROP_DECODER_SINEWAVE_AMPLITUDE_FLOAT, -1);
  // Written as a negation so that an amplitude that is not a number is refused too.
  if (hz <= 0 || hz > INT32_MAX || !(amplitude > 0)) return false;
  Tone *tone = AllocateRecord<Tone>();
  if (!tone) return false;
  *tone = {int(hz), spec->freq, amplitude, ms < 0 ? MIX_DURATION_INFINITE : MIX_MSToFrames(spec->freq, ms)};
  *spec = {VYR_AUDIO_F32, 1, spec->freq};
  *duration_frames = tone->frames;
  *audio_state = tone;
  return true;
}

bool MIX_SINEWAVE_InitTrack(void *audio_state, VYR_IOStream *, const VYR_AudioSpec *, VYR_PropertiesID,
                            void **track_state) {
  ToneTrack *track = AllocateRecord<ToneTrack>();
  if (!track) return false;
  track->tone = static_cast<const Tone *>(audio_state);
  *track_state = track;
  return true;
}

bool MIX_SINEWAVE_Decode(void *track_state, VYR_AudioStream *stream) {
  constexpr int kMost = 256;
  auto track = static_cast<ToneTrack *>(track_state);
  const Tone &tone = *track->tone;
  // A tone of 1000 frames comes as 256, 256, 256 and 232; then the count is 0 and the track ends.
  const int count = tone.frames < 0 ? kMost : int(std::min<int64_t>(kMost, tone.frames - track->next));
  if (count <= 0) return false;
  float samples[kMost];
  // Whole turns are left out before the number becomes a float, which couldn't hold them exactly.
  const int64_t start = track->next % tone.rate;
  for (int i = 0; i < count; ++i) {
    // The product fits into 64 bits, since hz has 31 and the other factor is less than rate + 256.
    // With 440 Hz at a rate of 44100, frame 100 is at 44000 parts of a turn and frame 101 at 340.
    const int64_t turned = tone.hz * (start + i) % tone.rate;
    samples[i] = tone.amplitude * sinf(float(turned) / float(tone.rate) * 6.2831855f);
  }
  track->next += count;
  return VYR_PutAudioStreamData(stream, samples, count * int(sizeof(float)));
}

bool MIX_SINEWAVE_Seek(void *track_state, int64_t frame) {
  auto track = static_cast<ToneTrack *>(track_state);
  // The end itself is allowed: the next decode delivers nothing there.
  if (track->tone->frames >= 0 && frame > track->tone->frames) return VYR_SetError("Past end of sinewave");
  track->next = frame;
  return true;
}

}  // namespace

const MIX_Decoder kSineWaveDecoder = {
    "SINEWAVE",        nullptr, MIX_SINEWAVE_InitAudio, MIX_SINEWAVE_InitTrack, MIX_SINEWAVE_Decode,
    MIX_SINEWAVE_Seek, nullptr, VYR_FreeMemory,         VYR_FreeMemory,         nullptr};
