/* Storage containers: files below a root that no path leaves, but for links that lie there and lead out. Paths in them
   are relative, with '/' between their parts. One thread at a time. */
#ifndef VYR_STORAGE_H
#define VYR_STORAGE_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/filesystem.h>
#include <vyr3/interface.h>
#include <vyr3/properties.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_Storage VYR_Storage;

/* Releases userdata, also when it returns false. */
typedef bool (*VYR_StorageCloseFunction)(void *userdata);
typedef bool (*VYR_StorageReadyFunction)(void *userdata);
typedef bool (*VYR_StorageEnumerateFunction)(void *userdata, const char *path, VYR_EnumerateDirectoryCallback callback,
                                             void *callback_userdata);
typedef bool (*VYR_StorageInfoFunction)(void *userdata, const char *path, VYR_PathInfo *info);
typedef bool (*VYR_StorageReadFunction)(void *userdata, const char *path, void *destination, uint64_t length);
typedef bool (*VYR_StorageWriteFunction)(void *userdata, const char *path, const void *source, uint64_t length);
typedef bool (*VYR_StoragePathFunction)(void *userdata, const char *path);
typedef bool (*VYR_StorageTwoPathsFunction)(void *userdata, const char *oldpath, const char *newpath);
typedef uint64_t (*VYR_StorageSpaceFunction)(void *userdata);

/* A container of your own. Start with VYR_INIT_INTERFACE; what you can't do stays NULL. */
typedef struct VYR_StorageInterface {
  uint32_t version;
  VYR_StorageCloseFunction close;
  VYR_StorageReadyFunction ready; /* NULL: always */
  VYR_StorageEnumerateFunction enumerate;
  VYR_StorageInfoFunction info;
  VYR_StorageReadFunction read_file;
  VYR_StorageWriteFunction write_file;
  VYR_StoragePathFunction mkdir;
  VYR_StoragePathFunction remove;
  VYR_StorageTwoPathsFunction rename;
  VYR_StorageTwoPathsFunction copy;
  VYR_StorageSpaceFunction space_remaining;
} VYR_StorageInterface;

/* Each of these gives a container, or NULL with an error. Close it with VYR_CloseStorage. */

/* The application's own data, read-only: in the program's directory, or in override (may be NULL). */
VYR_Storage *VYR_OpenTitleStorage(const char *override, VYR_PropertiesID properties);
/* What the application stores for its user. */
VYR_Storage *VYR_OpenUserStorage(const char *organization, const char *application, VYR_PropertiesID properties);
/* Any directory; NULL: the current one. */
VYR_Storage *VYR_OpenFileStorage(const char *path);
/* Your own functions; the record is copied. On failure userdata still belongs to you. */
VYR_Storage *VYR_OpenStorage(const VYR_StorageInterface *iface, void *userdata);

/* Closes and frees the container, on failure too. */
bool VYR_CloseStorage(VYR_Storage *storage);

/* Whether the container can be used now. */
bool VYR_StorageReady(VYR_Storage *storage);

/* All that follow return false with an error. */

bool VYR_GetStorageFileSize(VYR_Storage *storage, const char *path, uint64_t *length);
/* Reads the first length bytes; a shorter file is an error. */
bool VYR_ReadStorageFile(VYR_Storage *storage, const char *path, void *destination, uint64_t length);
/* Writes a new file, or replaces one once all is written: after a failure the older one is still there. */
bool VYR_WriteStorageFile(VYR_Storage *storage, const char *path, const void *source, uint64_t length);

bool VYR_CreateStorageDirectory(VYR_Storage *storage, const char *path);
bool VYR_RemoveStoragePath(VYR_Storage *storage, const char *path);
bool VYR_RenameStoragePath(VYR_Storage *storage, const char *oldpath, const char *newpath);
bool VYR_CopyStorageFile(VYR_Storage *storage, const char *oldpath, const char *newpath);
bool VYR_GetStoragePathInfo(VYR_Storage *storage, const char *path, VYR_PathInfo *info);

/* path may be NULL: the root. The callback gets directories relative to the root. */
bool VYR_EnumerateStorageDirectory(VYR_Storage *storage, const char *path, VYR_EnumerateDirectoryCallback callback,
                                   void *userdata);
/* As VYR_GlobDirectory. */
char **VYR_GlobStorageDirectory(VYR_Storage *storage, const char *path, const char *pattern, VYR_GlobFlags flags,
                                int *count);

/* The bytes that can still be written; all bits set: no limit is known. 0 with an error. */
uint64_t VYR_GetStorageSpaceRemaining(VYR_Storage *storage);

#ifdef __cplusplus
}
#endif
#endif
