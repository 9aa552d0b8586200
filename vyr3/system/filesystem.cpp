// Directories and whole files: what is the same on every system. Any thread.
#include <vyr3/atomic.h>
#include <vyr3/filesystem.h>
#include <vyr3/memory.h>
#include <vyr3/string.h>

#include <cstring>

#include "base/errors.h"
#include "base/owner.h"
#include "base/paths.h"
#include "frame/opener.h"
#include "system/filesystem_p.h"

// Checks the arguments of calls on paths and hands them to the VYR_SYS functions, which do the
// work. The base path and the user folders are made once by Remember and kept in locations;
// callers share those strings, which stay valid until VYR_QuitFilesystem frees them. JoinPath and
// WithSeparator build names in new memory that the caller must free.
constexpr int kUserFolders = 11;

struct Locations {
  void *base_path = nullptr, *user_folders[kUserFolders] = {};
};
static PerOpener<Locations> locations;

void VYR_QuitFilesystem() {
  VYR_FreeMemory(locations->base_path);
  for (void *folder : locations->user_folders) VYR_FreeMemory(folder);
  *locations = {};
}

// Makes a location at its first use. When two threads do so at once, both get the first one's.
template <class Make>
static const char *Remember(void **place, Make make) {
  void *known = VYR_GetAtomicPointer(place);
  if (known) return static_cast<char *>(known);
  char *made = make();
  // A failed make leaves the place null, so the next call tries again. A thread that loses the
  // exchange frees its own string and returns the stored one, which other callers may already
  // hold.
  if (!made || VYR_CompareAndSwapAtomicPointer(place, nullptr, made)) return made;
  VYR_FreeMemory(made);
  return static_cast<char *>(VYR_GetAtomicPointer(place));
}

const char *VYR_GetBasePath() { return Remember(&locations->base_path, VYR_SYS_GetBasePath); }

const char *VYR_GetUserFolder(int folder) {
  if (folder < 0 || folder >= kUserFolders) return InvalidParameter("folder"), nullptr;
  return Remember(&locations->user_folders[folder], [folder] { return VYR_SYS_GetUserFolder(folder); });
}

char *VYR_GetPrefPath(const char *organization, const char *application) {
  return VYR_SYS_GetPrefPath(organization, application);
}

char *VYR_GetCurrentDirectory() { return VYR_SYS_GetCurrentDirectory(); }

// Adds no separator: the directory must already end as WithSeparator leaves it. Here size counts
// the NUL, so the second copy also ends the string.
char *JoinPath(const char *directory, const char *name) {
  size_t length = strlen(directory), size = strlen(name) + 1;
  auto *path = static_cast<char *>(VYR_AllocateMemory(length + size));
  if (!path) return nullptr;
  memcpy(path, directory, length);
  memcpy(path + length, name, size);
  return path;
}

char *WithSeparator(const char *path) {
  size_t length = strlen(path);
  while (length && path[length - 1] == '/') --length;
  // path[length] is the first slash that was cut off, or the NUL if there was none. "a//" and "/"
  // thus get one slash back, and only a path without one at its end asks NeedsSeparator.
  bool separated = path[length] || NeedsSeparator(path);
  auto *whole = static_cast<char *>(VYR_AllocateMemory(length + 2));
  if (!whole) return nullptr;
  memcpy(whole, path, length);
  strcpy(whole + length, separated ? "/" : "");
  return whole;
}

bool VYR_EnumerateDirectory(const char *path, VYR_EnumerateDirectoryCallback callback, void *userdata) {
  if (!path) return InvalidParameter("path");
  if (!callback) return InvalidParameter("callback");
  return VYR_SYS_EnumerateDirectory(path, callback, userdata);
}

bool VYR_GetPathInfo(const char *path, VYR_PathInfo *info) {
  VYR_PathInfo unused;
  // A caller may pass null just to learn whether the path can be queried.
  if (!info) info = &unused;
  *info = {};
  return path ? VYR_SYS_GetPathInfo(path, info) : InvalidParameter("path");
}

bool VYR_RemovePath(const char *path) { return path ? VYR_SYS_RemovePath(path) : InvalidParameter("path"); }

bool VYR_RenamePath(const char *oldpath, const char *newpath) {
  if (!oldpath) return InvalidParameter("oldpath");
  if (!newpath) return InvalidParameter("newpath");
  return VYR_SYS_RenamePath(oldpath, newpath);
}

bool VYR_CopyFile(const char *oldpath, const char *newpath) {
  if (!oldpath) return InvalidParameter("oldpath");
  if (!newpath) return InvalidParameter("newpath");
  return VYR_SYS_CopyFile(oldpath, newpath);
}

// Makes the directories above a path, from the top.
static bool CreateParents(char *path) {
  // The search starts at the second character, so a leading slash never leaves an empty name to
  // create: "/a/b/c" makes "/a", then "/a/b". The path must not be empty.
  for (char *end = path; (end = strchr(end + 1, '/'));) {
    *end = 0;
    bool created = VYR_SYS_CreateDirectory(path);
    *end = '/';
    if (!created) return false;
  }
  return true;
}

bool VYR_CreateDirectory(const char *path) {
  if (!path) return InvalidParameter("path");
  // Tried first as it stands, so the parents are gone through only when this fails.
  if (VYR_SYS_CreateDirectory(path)) return true;
  // The code below needs at least one character, for the index of the last one and for the search
  // in CreateParents.
  if (!*path) return false;
  OwnedMemory<char> copy(VYR_DuplicateString(path));
  if (!copy) return false;
  char *last = &copy[strlen(path) - 1];
  if (*last == '/') {
    *last = 0;
    if (VYR_SYS_CreateDirectory(copy.Get())) return true;
    // The path was just "/", and cutting the slash left nothing to create.
    if (last == copy.Get()) return false;
  }
  return CreateParents(copy.Get()) && VYR_SYS_CreateDirectory(copy.Get());
}
