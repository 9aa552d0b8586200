// The kinds of sound files that can be played.
#include "decoder.h"

const MIX_Decoder *const kDecoders[] = {nullptr};
