// What the operations of a video driver do when it leaves them out. The video thread.
#pragma once
#include "base/errors.h"

constexpr auto kDoNothing = [](auto...) {};
constexpr auto kSucceed = [](auto...) { return true; };
constexpr auto kDecline = [](auto...) { return false; };  // the caller has another way
constexpr auto kUnsupported = [](auto...) { return NotSupported(); };
