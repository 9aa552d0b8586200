// What the creation of decoders and that of encoders have in common. Any thread; a stream belongs to one at a time.
#include "animation_file.h"

#include <vyr3/string.h>

#include <cstring>

#include "base/errors.h"
#include "format.h"

static bool SetUnit(int64_t value, const char *name, uint64_t *unit) {
  *unit = uint64_t(value);
  return (value > 0 && value <= INT32_MAX) || VYR_SetError("Time base %s must be > 0", name);
}

bool CheckRequest(AnimationRequest *request, AnimationClock *clock) {
  *clock = {};
  if (!request->type || !*request->type) {
    const char *dot = request->file ? strrchr(request->file, '.') : nullptr;
    if (!dot || !dot[1]) return VYR_SetError("Couldn't determine file type");
    request->type = dot + 1;
  }
  return SetUnit(VYR_GetNumberProperty(request->settings, IMG_PROP_TIME_NUMERATOR, 1), "numerator",
                 &clock->numerator) &&
         SetUnit(VYR_GetNumberProperty(request->settings, IMG_PROP_TIME_DENOMINATOR, 1000), "denominator",
                 &clock->denominator);
}

std::nullptr_t Refuse(const AnimationRequest &request) {
  if (request.stream && request.close_stream) VYR_CloseIO(request.stream);
  return nullptr;
}

const AnimationFormat *FindAnimationFormat(const char *type) {
  for (auto format = kImageFormats; *format; ++format) {
    const AnimationFormat *animation = (*format)->animation;
    if (animation && (!VYR_CompareStringsCaseless((*format)->type, type) ||
                      (animation->other_type && !VYR_CompareStringsCaseless(animation->other_type, type))))
      return animation;
  }
  return nullptr;
}

const char *DetectAnimationType(VYR_IOStream *source) {
  for (auto format = kImageFormats; *format; ++format)
    if ((*format)->animation && (*format)->detect && (*format)->detect(source)) return (*format)->type;
  return nullptr;
}

// Rounded at the middle of a new unit. The parts are multiplied one by one, so that nothing is lost in 64 bits.
static uint64_t ConvertMoment(uint64_t moment, uint64_t to, uint64_t from) {
  const uint64_t halves = 2 * moment + 1, whole = 2 * from;
  return halves / whole * to + halves % whole * to / whole;
}

uint64_t IMG_RescaleDuration(AnimationClock *clock, uint64_t duration, uint64_t to, uint64_t from) {
  const uint64_t start = clock->elapsed;
  clock->elapsed += duration;
  return ConvertMoment(clock->elapsed, to, from) - ConvertMoment(start, to, from);
}
