// Storage containers: the checks that no path gets around, and the choice of a driver. One thread at a time for each.
#include <vyr3/hints.h>
#include <vyr3/storage.h>
#include <vyr3/string.h>

#include <cstring>

#include "base/errors.h"
#include "core/drivers.h"
#include "core/objects.h"
#include "system/filesystem_p.h"
#include "system/interface_p.h"
#include "system/storage_p.h"

struct VYR_Storage {
  VYR_StorageInterface iface;
  void *userdata;
};

VYR_Storage *VYR_OpenStorage(const VYR_StorageInterface *iface, void *userdata) {
  return OpenInterface<VYR_Storage>(iface, userdata);
}

static bool CheckStorage(const VYR_Storage *storage) { return storage || VYR_SetError("Invalid storage container"); }

bool VYR_CloseStorage(VYR_Storage *storage) {
  if (!CheckStorage(storage)) return false;
  bool closed = !storage->iface.close || storage->iface.close(storage->userdata);
  VYR_FreeMemory(storage);
  return closed;
}

bool VYR_StorageReady(VYR_Storage *storage) {
  return CheckStorage(storage) && (!storage->iface.ready || storage->iface.ready(storage->userdata));
}

// Refuses the parent directory by any of its names, for it leads out of a container. An empty part is one of them
// ("a//b"), but a single '/' at the end is not.
static bool VYR_CheckStoragePath(const char *path) {
  if (strchr(path, '\\')) {
    return VYR_SetError("Windows-style path separators ('\\') not permitted, use '/' instead.");
  }
  for (const char *part = path; *part;) {
    size_t length = strcspn(part, "/");
    if (!length || (length <= 2 && !strncmp(part, "..", length))) return VYR_SetError("Relative paths not permitted");
    part += length;
    if (*part) ++part;
  }
  return true;
}

static bool CheckPath(const VYR_Storage *storage, const char *path) {
  if (!CheckStorage(storage)) return false;
  return path ? VYR_CheckStoragePath(path) : InvalidParameter("path");
}

static bool CheckPaths(const VYR_Storage *storage, const char *oldpath, const char *newpath) {
  if (!CheckStorage(storage)) return false;
  if (!oldpath) return InvalidParameter("oldpath");
  if (!newpath) return InvalidParameter("newpath");
  return VYR_CheckStoragePath(oldpath) && VYR_CheckStoragePath(newpath);
}

// Calls one of the container's own functions.
template <class... A, class... B>
static bool Call(const VYR_Storage *storage, bool (*function)(void *, A...), B... arguments) {
  return function ? function(storage->userdata, arguments...) : NotSupported();
}

bool VYR_GetStoragePathInfo(VYR_Storage *storage, const char *path, VYR_PathInfo *info) {
  VYR_PathInfo unused;
  if (!info) info = &unused;
  *info = {};
  return CheckPath(storage, path) && Call(storage, storage->iface.info, path, info);
}

bool VYR_GetStorageFileSize(VYR_Storage *storage, const char *path, uint64_t *length) {
  VYR_PathInfo info;
  bool found = VYR_GetStoragePathInfo(storage, path, &info);
  if (length) *length = found ? info.size : 0;
  return found;
}

bool VYR_ReadStorageFile(VYR_Storage *storage, const char *path, void *destination, uint64_t length) {
  if (!CheckPath(storage, path)) return false;
  if (length && !destination) return InvalidParameter("destination");
  return Call(storage, storage->iface.read_file, path, destination, length);
}

bool VYR_WriteStorageFile(VYR_Storage *storage, const char *path, const void *source, uint64_t length) {
  if (!CheckPath(storage, path)) return false;
  if (length && !source) return InvalidParameter("source");
  return Call(storage, storage->iface.write_file, path, source, length);
}

bool VYR_CreateStorageDirectory(VYR_Storage *storage, const char *path) {
  return CheckPath(storage, path) && Call(storage, storage->iface.mkdir, path);
}

bool VYR_RemoveStoragePath(VYR_Storage *storage, const char *path) {
  return CheckPath(storage, path) && Call(storage, storage->iface.remove, path);
}

bool VYR_RenameStoragePath(VYR_Storage *storage, const char *oldpath, const char *newpath) {
  return CheckPaths(storage, oldpath, newpath) && Call(storage, storage->iface.rename, oldpath, newpath);
}

bool VYR_CopyStorageFile(VYR_Storage *storage, const char *oldpath, const char *newpath) {
  return CheckPaths(storage, oldpath, newpath) && Call(storage, storage->iface.copy, oldpath, newpath);
}

bool VYR_EnumerateStorageDirectory(VYR_Storage *storage, const char *path, VYR_EnumerateDirectoryCallback callback,
                                   void *userdata) {
  if (!path) path = "";
  if (!CheckPath(storage, path)) return false;
  if (!callback) return InvalidParameter("callback");
  return Call(storage, storage->iface.enumerate, path, callback, userdata);
}

char **VYR_GlobStorageDirectory(VYR_Storage *storage, const char *path, const char *pattern, VYR_GlobFlags flags,
                                int *count) {
  if (count) *count = 0;
  if (!path) path = "";
  if (!CheckPath(storage, path)) return nullptr;
  if (IsGenericStorage(storage->iface)) return GlobGenericStorage(storage->userdata, path, pattern, flags, count);
  auto enumerate = [](const char *directory, VYR_EnumerateDirectoryCallback callback, void *callback_userdata,
                      void *userdata) {
    return VYR_EnumerateStorageDirectory(static_cast<VYR_Storage *>(userdata), directory, callback, callback_userdata);
  };
  auto get_info = [](const char *name, VYR_PathInfo *info, void *userdata) {
    VYR_GetStoragePathInfo(static_cast<VYR_Storage *>(userdata), name, info);
    return true;
  };
  return VYR_GlobDirectoryCore(path, pattern, flags, count, enumerate, get_info, storage);
}

uint64_t VYR_GetStorageSpaceRemaining(VYR_Storage *storage) {
  if (!CheckStorage(storage)) return 0;
  if (!storage->iface.space_remaining) return NotSupported();
  return storage->iface.space_remaining(storage->userdata);
}

// The hint names the drivers that may be used; there is one for each kind of storage.
struct StorageBootstrap {
  const char *name, *hint, *kind, *unavailable;
};
static constexpr StorageBootstrap kTitle = {"generic", "VYR_STORAGE_TITLE_DRIVER", "title_storage",
                                            "No available title storage driver"};
static constexpr StorageBootstrap kUser = {"generic", "VYR_STORAGE_USER_DRIVER", "user_storage",
                                           "No available user storage driver"};

template <class Open>
static VYR_Storage *OpenWith(const StorageBootstrap &bootstrap, Open open) {
  const char *hint = VYR_GetHint(bootstrap.hint);
  VYR_Storage *storage = nullptr;
  const StorageBootstrap *drivers[] = {&bootstrap};
  if (TryDrivers(drivers, hint, [&](auto *, bool) { return (storage = open()) != nullptr; }))
    VYR_LogChosenBackend(bootstrap.kind, bootstrap.name);
  else if (hint)
    VYR_SetError("%s not available", hint);
  else
    VYR_SetError("%s", bootstrap.unavailable);
  return storage;
}

VYR_Storage *VYR_OpenTitleStorage(const char *override, VYR_PropertiesID properties) {
  return OpenWith(kTitle, [=] { return OpenGenericTitleStorage(override); });
}

VYR_Storage *VYR_OpenUserStorage(const char *organization, const char *application, VYR_PropertiesID properties) {
  return OpenWith(kUser, [=] { return OpenGenericUserStorage(organization, application); });
}
