// The two halves of GIF: gif.cpp reads, gif_encoder.cpp writes.
#pragma once
#include "animation.h"

bool IMG_CreateGIFEncoder(IMG_AnimationEncoder *encoder, VYR_PropertiesID settings);
bool IMG_AddGIFEncoderFrame(IMG_AnimationEncoder *encoder, VYR_Surface *frame, uint64_t duration);
bool IMG_FinishGIFEncoder(IMG_AnimationEncoder *encoder);
void IMG_FreeGIFEncoder(void *state);
