// WebP files: webp.cpp has the single pictures, webp_animation.cpp the others.
#pragma once
#include <webp/encode.h>

#include "animation.h"

extern const AnimationFormat kWEBPAnimation;

// Whether a file starts here, and whether it says that it has several frames.
bool IsWEBP(VYR_IOStream *source, bool *animated);

// Settings and a picture for the encoder; both false with an error. A quality of 100 is lossless.
bool SetUpWEBP(float quality, WebPConfig *config);
// The picture must be freed even then.
bool ImportToWEBP(VYR_Surface *surface, const WebPConfig &config, WebPPicture *picture);
bool FailToEncodeWEBP(const WebPPicture &picture);  // says why; false
