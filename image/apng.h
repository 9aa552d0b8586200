// Animated PNG files.
#pragma once
#include "animation.h"

extern const AnimationFormat kAPNGAnimation;
