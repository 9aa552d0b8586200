// Writing animated PNG files: the other half of apng.cpp.
#pragma once
#include "animation.h"

bool IMG_CreateAPNGEncoder(IMG_AnimationEncoder *encoder, VYR_PropertiesID settings);
bool IMG_AddAPNGEncoderFrame(IMG_AnimationEncoder *encoder, VYR_Surface *frame, uint64_t duration);
bool IMG_FinishAPNGEncoder(IMG_AnimationEncoder *encoder);
void IMG_FreeAPNGEncoder(void *state);
