// icon.library: the icons of files, kept beside them as NAME.info. Any task.
#pragma once
#include <cstdint>

inline namespace morphos {

enum : int32_t { NO_ICON_POSITION = int32_t(0x80000000) };  // the Workbench finds a place

struct DiskObject {
  uint8_t type;                  // of the object: disk, drawer, tool, ...; 0 none of them
  int32_t current_x, current_y;  // or NO_ICON_POSITION
};

#pragma GCC visibility push(default)

DiskObject *GetDiskObject(const char *name);  // null if it has no icon. The system's own "ENVARC:Sys/def_..." all do.
void FreeDiskObject(DiskObject *icon);        // null is ignored

#pragma GCC visibility pop
}  // namespace morphos
