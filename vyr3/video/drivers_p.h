// The video drivers in the order in which they are tried. Any thread.
#pragma once
#include <vyr3/string.h>

#include <cstring>

#include "video/video_p.h"

constexpr const VYR_VideoBootstrap *kVideoDrivers[] = {&kMorphOSVideo, &kDummyVideo};

// Calls attempt(driver) until one succeeds: for the drivers that a list like "MorphOS,dummy" names, in any case, or for
// all when names is null or empty.
template <class Attempt>
bool TryVideoDrivers(const char *names, Attempt attempt) {
  if (!names || !*names) {
    for (const VYR_VideoBootstrap *driver : kVideoDrivers) {
      if (attempt(driver)) return true;
    }
    return false;
  }
  for (size_t length; *names; names += length + (names[length] == ',')) {
    length = strcspn(names, ",");
    for (const VYR_VideoBootstrap *driver : kVideoDrivers) {
      bool named = strlen(driver->name) == length && !VYR_CompareStringsCaselessBounded(driver->name, names, length);
      if (named && !driver->is_hidden && attempt(driver)) return true;
    }
  }
  return false;
}
