// What a ':' means in a path: the first one ends the name of a volume, unless a '/' comes before it. All others belong
// to names, such as "/notes/12:30.txt". Any thread.
#pragma once
#include <cstring>

// Up to the ':', and with it; 0 when the path has no volume.
inline size_t VolumeLength(const char *path) {
  const size_t length = strcspn(path, ":/");
  return path[length] == ':' ? length + 1 : 0;
}

// Where the last name of the path begins.
inline size_t LastNamePlace(const char *path) {
  const char *slash = strrchr(path, '/');
  return slash ? size_t(slash - path) + 1 : VolumeLength(path);
}

// Whether a '/' belongs between a directory and what lies in it.
inline bool NeedsSeparator(const char *directory) {
  const size_t length = strlen(directory);
  return length && directory[length - 1] != '/' && length != VolumeLength(directory);
}
