// The kinds of sound files that can be played. The order: WAV, Vorbis, Opus, FLAC, FluidSynth, Timidity, XMP, VOC,
// AIFF, AU, MPG123, and those that are only chosen by name.
#include "decoder.h"

const MIX_Decoder *const kDecoders[] = {
    &kWAVDecoder,        &kVorbisDecoder,
#ifdef HAVE_OPUSFILE
    &kOpusDecoder,
#endif
#ifdef HAVE_FLAC
    &kFLACDecoder,
#endif
    &kFluidSynthDecoder, &kTimidityDecoder,
#ifdef HAVE_XMP
    &kXMPDecoder,
#endif
    &kVOCDecoder,        &kAIFFDecoder,     &kAUDecoder,
#ifdef HAVE_MPG123
    &kMPG123Decoder,
#endif
    &kSineWaveDecoder,   &kRawDecoder,      nullptr,
};
