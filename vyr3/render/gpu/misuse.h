// How debug mode tells of misuse: as a failed assertion, with the public function's name. Any thread.
#pragma once
#include <vyr3/error.h>
#include <vyr3/gpu.h>

#include <cstddef>

// A message as the condition of an assertion: !"message".
template <size_t kSize>
struct Condition {
  char text[kSize + 3] = {};
  consteval Condition(const char (&message)[kSize]) {
    text[0] = '!';
    text[1] = text[kSize + 1] = '"';
    for (size_t i = 0; i + 1 < kSize; ++i) text[i + 2] = message[i];
  }
};

void ReportGPUMisuse(const char *condition, const char *function, const char *file, int line);

// Returns false, for functions that end with it.
template <Condition kCondition>
bool Misuse(const char *function = __builtin_FUNCTION(), int line = __builtin_LINE()) {
  ReportGPUMisuse(kCondition.text, function, "src/gpu/VYR_gpu", line);
  return false;
}

inline bool HasDevice(const VYR_GPUDevice *device) { return device || VYR_SetError("Invalid GPU device"); }
