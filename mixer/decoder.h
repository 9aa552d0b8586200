// What a kind of sound file offers. A kind is one file in decoders/ that fills in one record, and a line in
// decoders.cpp.
#pragma once
#include <vyr3_mixer.h>

struct MIX_Decoder {
  const char *name;  // what MIX_GetAudioDecoder tells
  // At the start of the library; false leaves the decoder out, null: nothing to do.
  bool (*init)();
  // Looks at the stream, which stands at 0 of the audio's data (null for sounds that are made, not read). If the data
  // is of this kind: fills in the spec that decode will deliver, the duration (-1 unknown, as preset; -2 endless) and
  // the audio's state, which may stay null. If not: false, and everything made here is freed; an error is only set for
  // data that is of this kind but can't be played. The stream may be left anywhere.
  bool (*init_audio)(VYR_IOStream *io, VYR_AudioSpec *spec, VYR_PropertiesID props, int64_t *duration_frames,
                     void **audio_state);
  // One for each listener, with a stream of its own over the same data, which stays open until quit_track. seek comes
  // before the first decode.
  bool (*init_track)(void *audio_state, VYR_IOStream *io, const VYR_AudioSpec *spec, VYR_PropertiesID props,
                     void **track_state);
  // Puts the next piece into the stream; false when there is nothing left.
  bool (*decode)(void *track_state, VYR_AudioStream *stream);
  bool (*seek)(void *track_state, int64_t frame);           // false with an error
  bool (*jump_to_order)(void *track_state, int32_t order);  // tracker modules; else null
  void (*quit_track)(void *track_state);
  void (*quit_audio)(void *audio_state);
  void (*quit)();  // null with init
};

extern const MIX_Decoder kAIFFDecoder, kAUDecoder, kFLACDecoder, kFluidSynthDecoder, kMPG123Decoder, kOpusDecoder,
    kRawDecoder, kSineWaveDecoder, kTimidityDecoder, kVOCDecoder, kVorbisDecoder, kWAVDecoder, kXMPDecoder;

// In the order in which they are tried; the list ends with null.
extern const MIX_Decoder *const kDecoders[];
