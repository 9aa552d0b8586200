// Texts in the system's character set, variables and paths. Any thread.
#include <proto/charsets.h>
#include <proto/dos.h>
#include <proto/intuition.h>
#include <vyr3/memory.h>
#include <vyr3/string.h>

#include <algorithm>
#include <cstring>

#include "base/owner.h"
#include "morphos_p.h"

char *MOS_ConvertFromUTF8(const char *text, int from, int to) {
  if (!text) return VYR_DuplicateString("");
  uint32_t length = 0;
  const TagItem measure[] = {{CST_DestinationBytes, reinterpret_cast<intptr_t>(&length)}, {TAG_DONE, 0}};
  if (!ConvertTagList(text, -1, nullptr, -1, from, to, measure)) return nullptr;
  auto *converted = static_cast<char *>(VYR_AllocateZeroedMemory(size_t(length) + 1, 1));
  if (converted) ConvertTagList(text, -1, converted, int32_t(length) + 1, from, to, nullptr);
  return converted;
}

char *MOS_GetEnv(const char *name) {
  constexpr int32_t kLongest = 0x10000;  // with the NUL
  char start[32];
  int32_t length = GetVar(name, start, sizeof start, GVF_GLOBAL_ONLY | GVF_BINARY_VAR);
  if (length < 0) return nullptr;
  int32_t size = std::min(std::max(length, IoErr()), kLongest - 1) + 1;
  OwnedMemory<char> value(static_cast<char *>(VYR_AllocateZeroedMemory(size_t(size), 1)));
  if (!value || GetVar(name, value.Get(), size, GVF_GLOBAL_ONLY) < 0) return nullptr;
  return value.Take();
}

int MOS_SetEnv(const char *name, const char *value, int overwrite) {
  if (!name || !*name || strchr(name, '=') || !value) return -1;
  char start[2];
  if (!overwrite && GetVar(name, start, sizeof start, GVF_GLOBAL_ONLY) >= 0) return 0;
  constexpr uint32_t kWhere = GVF_GLOBAL_ONLY | GVF_SAVE_VAR;
  if (*value) return SetVar(name, value, -1, kWhere) ? 0 : -1;
  DeleteVar(name, kWhere);
  return 0;
}

char *MOS_UnixToAmigaPath(const char *path) {
  auto *converted = static_cast<char *>(VYR_AllocateMemory(strlen(path) + 2));
  if (!converted) return nullptr;
  char *end = converted;
  bool volume = *path == '/';  // the next name is the volume's
  while (*path) {
    size_t length = strcspn(path, "/");
    std::string_view name(path, length);
    path += length;
    if (!name.empty() && name != ".") {
      if (name != "..") end = std::copy(name.begin(), name.end(), end);
      if (volume)
        *end++ = ':';
      else if (*path)
        *end++ = '/';
      volume = false;
    }
    if (*path) ++path;
  }
  *end = 0;
  return converted;
}

uintptr_t MOS_GetAttr(const Object *object, uint32_t attribute) {
  uintptr_t value = 0;
  GetAttr(attribute, object, &value);
  return value;
}
