// The parts of a path, and the program's name. Any task.
#include "platform/dos/dos_p.h"

#include <cerrno>
#include <cstring>

#include "base/paths.h"

inline namespace morphos {
using namespace dos;

char *FilePart(const char *path) { return const_cast<char *>(path + LastNamePlace(path)); }

bool AddPart(char *path, const char *name, uint32_t size) {
  size_t length = strlen(path), added = strlen(name);
  bool separator = NeedsSeparator(path);
  if (length + separator + added >= size) return Fail(ERROR_OBJECT_TOO_LARGE);
  if (separator) path[length++] = '/';
  memcpy(path + length, name, added + 1);
  return true;
}

bool GetProgramName(char *buffer, int32_t size) {
  size_t length = strlen(program_invocation_short_name);
  if (int64_t(length) >= size) return Fail(ERROR_OBJECT_TOO_LARGE);
  memcpy(buffer, program_invocation_short_name, length + 1);
  return true;
}
}  // namespace morphos
