// The video drivers in the order in which they are tried. Any thread.
#pragma once
#include "core/drivers.h"
#include "video/video_p.h"

constexpr const VYR_VideoBootstrap *kVideoDrivers[] = {&kMorphOSVideo, &kDummyVideo};

// Calls attempt(driver) until one succeeds; see TryDrivers. Hidden drivers can't be asked for by name.
template <class Attempt>
bool TryVideoDrivers(const char *names, Attempt attempt) {
  return TryDrivers(kVideoDrivers, names, [&](const VYR_VideoBootstrap *driver, bool by_name) {
    return !(by_name && driver->is_hidden) && attempt(driver);
  });
}
