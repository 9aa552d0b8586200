// What the creation of decoders and that of encoders have in common.
#pragma once
#include <cstddef>

#include "animation.h"

struct AnimationRequest {
  const char *file, *type;  // without a type the file's ending names it
  VYR_IOStream *stream;     // null: the file is opened
  bool close_stream;
  VYR_PropertiesID settings;
};

// Finds the type and the unit of time, before any file is touched. False with an error.
bool CheckRequest(AnimationRequest *request, AnimationClock *clock);

// Closes the request's stream, if that is wanted: the way out of those who can't fulfil it.
std::nullptr_t Refuse(const AnimationRequest &request);

// Null: nothing animated is called like that.
const AnimationFormat *FindAnimationFormat(const char *type);
// What the stream begins with; null: no animated format knows it.
const char *DetectAnimationType(VYR_IOStream *source);

// The duration that follows those so far, in other units: "to" of them are as long as "from" of the old ones. Rounds
// the moments at which it begins and ends, so that the results add up to the whole.
uint64_t IMG_RescaleDuration(AnimationClock *clock, uint64_t duration, uint64_t to, uint64_t from);
