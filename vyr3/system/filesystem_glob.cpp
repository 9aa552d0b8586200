// The search for paths that match a pattern, in directories and in storage containers. Any thread.
#include <vyr3/filesystem.h>
#include <vyr3/string.h>
#include <vyr3/utf8.h>

#include <cstring>

#include "base/errors.h"
#include "base/list.h"
#include "base/owner.h"
#include "base/paths.h"
#include "stdlib/utf8_p.h"
#include "system/filesystem_p.h"

// A '*' stands for any characters, and for a '/' only when it has just begun. It first takes none and gives way later:
// one place to go back to is enough.
bool VYR_GlobMatchWildcard(const char *pattern, const char *string, bool *may_contain) {
  const char *after_star = nullptr, *star_start = nullptr;
  char failed_at = 0;  // what the string had where the match broke off last
  *may_contain = false;
  while (*string) {
    if (*pattern == '*') {
      after_star = ++pattern;
      star_start = string;
      failed_at = *string;
    } else if (*pattern == *string) {
      if (*string == '/') after_star = nullptr;
      ++pattern;
      ++string;
    } else if (*pattern == '?' && *string != '/') {
      ++pattern;
      ++string;
    } else if (!after_star || failed_at == '/') {
      return false;
    } else {
      failed_at = *string;
      string = ++star_start;
      pattern = after_star;
    }
  }
  while (*pattern == '*') ++pattern;
  *may_contain = *pattern == '/';
  return !*pattern;
}

static bool VYR_GlobMatchEverything(const char *, const char *, bool *may_contain) { return *may_contain = true; }

// Replaces the text in folded, with its NUL; false without memory.
static bool VYR_CaseFoldPathUTF8(const char *path, List<char> *folded) {
  folded->Clear();
  while (*path) {
    uint32_t characters[3];
    int count = VYR_CaseFoldCodePoint(VYR_StepUTF8(&path, nullptr), characters);
    for (int n = 0; n < count; ++n) {
      char bytes[4];
      folded->Append(bytes, size_t(VYR_EncodeUTF8(characters[n], bytes) - bytes));
    }
  }
  folded->Push(0);
  return !folded->Failed();
}

struct GlobWalk {
  bool (*matcher)(const char *pattern, const char *string, bool *may_contain);
  const char *pattern;
  bool caseless;
  GlobEnumerate enumerate;
  GlobPathInfo get_info;
  void *userdata;
  size_t base_length;  // of what comes before the relative paths
  int count = 0;
  List<char> found = {};   // relative paths, each with its NUL
  List<char> folded = {};  // the path that is being matched
};

static VYR_EnumerationResult VYR_GlobDirectoryCallback(void *userdata, const char *directory, const char *name) {
  auto *walk = static_cast<GlobWalk *>(userdata);
  OwnedMemory<char> path(JoinPath(directory, name));
  if (!path) return VYR_ENUM_FAILURE;
  const char *relative = path.Get() + walk->base_length, *compared = relative;
  if (walk->caseless) {
    if (!VYR_CaseFoldPathUTF8(relative, &walk->folded)) return VYR_ENUM_FAILURE;
    compared = walk->folded.Data();
  }
  bool may_contain;
  if (walk->matcher(walk->pattern, compared, &may_contain)) {
    walk->found.Append(relative, strlen(relative) + 1);
    ++walk->count;
  }
  if (walk->found.Failed()) return VYR_ENUM_FAILURE;
  if (!may_contain) return VYR_ENUM_CONTINUE;
  VYR_PathInfo info;
  if (!walk->get_info(path.Get(), &info, walk->userdata)) return VYR_ENUM_FAILURE;
  if (info.type != VYR_PATHTYPE_DIRECTORY) return VYR_ENUM_CONTINUE;
  bool entered = walk->enumerate(path.Get(), VYR_GlobDirectoryCallback, walk, walk->userdata);
  return entered ? VYR_ENUM_CONTINUE : VYR_ENUM_FAILURE;
}

// One block: the pointers, and behind them the strings.
static char **MakeArray(const GlobWalk &walk) {
  size_t pointers = (size_t(walk.count) + 1) * sizeof(char *);
  auto **array = static_cast<char **>(VYR_AllocateMemory(pointers + walk.found.Count()));
  if (!array) return nullptr;
  char *string = reinterpret_cast<char *>(array) + pointers;
  if (walk.count) memcpy(string, walk.found.Data(), walk.found.Count());
  for (int n = 0; n < walk.count; ++n) {
    array[n] = string;
    string += strlen(string) + 1;
  }
  array[walk.count] = nullptr;
  return array;
}

static bool IsSeparator(char character) { return character == '/' || character == '\\'; }

char **VYR_GlobDirectoryCore(const char *path, const char *pattern, VYR_GlobFlags flags, int *count,
                             GlobEnumerate enumerate, GlobPathInfo get_info, void *userdata) {
  if (count) *count = 0;
  if (!path) return InvalidParameter("path"), nullptr;
  size_t length = strlen(path);
  while (length > 1 && IsSeparator(path[length - 1])) --length;
  OwnedMemory<char> base(VYR_DuplicateStringBounded(path, length));
  if (!base) return nullptr;
  bool caseless = pattern && (flags & VYR_GLOB_CASEINSENSITIVE);
  List<char> folded_pattern;
  if (caseless && !VYR_CaseFoldPathUTF8(pattern, &folded_pattern)) return nullptr;

  GlobWalk walk = {pattern ? VYR_GlobMatchWildcard : VYR_GlobMatchEverything,
                   caseless ? folded_pattern.Data() : pattern,
                   caseless,
                   enumerate,
                   get_info,
                   userdata,
                   length + NeedsSeparator(base.Get())};
  if (!enumerate(base.Get(), VYR_GlobDirectoryCallback, &walk, userdata)) return nullptr;
  char **array = MakeArray(walk);
  if (array && count) *count = walk.count;
  return array;
}
