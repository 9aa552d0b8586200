// What the operations of a video driver do when it leaves them out. The video thread.
#pragma once
#include "base/errors.h"

inline constexpr auto kDoNothing = [](auto...) {};
inline constexpr auto kSucceed = [](auto...) { return true; };
inline constexpr auto kDecline = [](auto...) { return false; };  // the caller has another way
inline constexpr auto kUnsupported = [](auto...) { return NotSupported(); };
