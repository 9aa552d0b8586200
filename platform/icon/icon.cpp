// Icons of files. Their pictures are not read: the Workbench here draws its own. Any task.
#include <proto/dos.h>
#include <proto/icon.h>

#include <cstring>
#include <string>
#include <string_view>

#include "platform/exec/inside.h"

inline namespace morphos {
namespace {
constexpr size_t kHeadSize = 78;  // of the classic kind

uint32_t ReadWord(const char *place) {
  uint8_t b[4];
  memcpy(b, place, sizeof b);
  return uint32_t{b[0]} << 24 | b[1] << 16 | b[2] << 8 | b[3];
}

// Classic icons know their place; those that are pictures lie anywhere.
bool ReadIcon(const std::string &path, DiskObject *icon) {
  FileHandle *file = Open(path.c_str(), MODE_OLDFILE);
  if (!file) return false;
  char head[kHeadSize] = "";
  bool whole = Read(file, head, kHeadSize) == int32_t(kHeadSize);
  Close(file);
  if (!whole) return false;
  if (!memcmp(head, "\x89PNG", 4)) return true;
  if (memcmp(head, "\xE3\x10", 2)) return false;
  icon->type = uint8_t(head[48]);
  icon->current_x = int32_t(ReadWord(head + 58));
  icon->current_y = int32_t(ReadWord(head + 62));
  return true;
}
}  // namespace

DiskObject *GetDiskObject(const char *name) {
  if (!name || Fails("GetDiskObject")) return nullptr;
  DiskObject icon = {0, NO_ICON_POSITION, NO_ICON_POSITION};
  bool found = ReadIcon(std::string(name) + ".info", &icon) || std::string_view(name).starts_with("ENVARC:Sys/def_");
  return found ? new DiskObject(icon) : nullptr;
}

void FreeDiskObject(DiskObject *icon) { delete icon; }
}  // namespace morphos
