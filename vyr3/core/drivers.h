// How a driver is chosen, from the names in a hint such as "ahi,dummy". Any thread.
//
// A driver fills in a table of operations that starts from full defaults: each entry can be called, and those that a
// driver leaves out do nothing or say that they are not supported. Only where an empty entry has a meaning of its own
// may it be null; the table then says so.
#pragma once
#include <vyr3/string.h>

#include <cstring>

// Calls attempt(name, length) for each name of a list with commas, until one succeeds. Null is an empty list.
template <class Attempt>
bool TryNames(const char *names, Attempt attempt) {
  while (names && *names) {
    size_t length = strcspn(names, ",");
    if (attempt(names, length)) return true;
    names += length + (names[length] == ',');
  }
  return false;
}

// Whether a name of such a list means this driver, in any case.
inline bool IsNamed(const char *driver, const char *name, size_t length) {
  return strlen(driver) == length && !VYR_CompareStringsCaselessBounded(driver, name, length);
}

// Calls attempt(driver, by_name) until one succeeds: for the drivers that names lists, in its order, or for all when it
// is null or empty. drivers is an array or span of pointers to records with a name.
template <class Drivers, class Attempt>
bool TryDrivers(const Drivers &drivers, const char *names, Attempt attempt) {
  if (!names || !*names) {
    for (auto *driver : drivers) {
      if (attempt(driver, false)) return true;
    }
    return false;
  }
  return TryNames(names, [&](const char *name, size_t length) {
    for (auto *driver : drivers) {
      if (IsNamed(driver->name, name, length) && attempt(driver, true)) return true;
    }
    return false;
  });
}
