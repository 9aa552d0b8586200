/* Directories, and files as a whole. Paths have '/' between their parts; nothing stands behind the ':' of a volume
   ("ENVARC:game/levels"). A name with a ':' of its own needs a directory before it: "T: shopping.txt" is a file in T:,
   "./T: shopping.txt" one in the current directory. Any thread. */
#ifndef VYR_FILESYSTEM_H
#define VYR_FILESYSTEM_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/time.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef enum VYR_PathType {
  VYR_PATHTYPE_NONE,
  VYR_PATHTYPE_FILE,
  VYR_PATHTYPE_DIRECTORY,
  VYR_PATHTYPE_OTHER
} VYR_PathType;

typedef struct VYR_PathInfo {
  VYR_PathType type;
  uint64_t size; /* bytes; 0 for a directory */
  VYR_Time create_time, modify_time, access_time;
} VYR_PathInfo;

typedef enum VYR_EnumerationResult {
  VYR_ENUM_CONTINUE,
  VYR_ENUM_SUCCESS, /* stop, and report success */
  VYR_ENUM_FAILURE  /* stop, and report failure */
} VYR_EnumerationResult;

/* Called for each entry; directory ends in a separator, so that both names together make the path. */
typedef VYR_EnumerationResult (*VYR_EnumerateDirectoryCallback)(void *userdata, const char *directory,
                                                                const char *name);

typedef uint32_t VYR_GlobFlags;
#define VYR_GLOB_CASEINSENSITIVE 1u

/* Calls back for each entry of a directory, in no order; false with an error. */
bool VYR_EnumerateDirectory(const char *path, VYR_EnumerateDirectoryCallback callback, void *userdata);

/* The paths below a directory that match a pattern ("*.txt", "levels/?.map"; NULL: all), relative to it, then NULL.
   '*' and '?' match no '/'. Free the array with one VYR_FreeMemory. NULL with an error; count may be NULL. */
char **VYR_GlobDirectory(const char *path, const char *pattern, VYR_GlobFlags flags, int *count);

/* What is at a path; false with an error when nothing is there. info may be NULL. */
bool VYR_GetPathInfo(const char *path, VYR_PathInfo *info);

/* Each returns false with an error. */

/* Removes a file or an empty directory; true also when there is none. */
bool VYR_RemovePath(const char *path);
bool VYR_RenamePath(const char *oldpath, const char *newpath);
/* Replaces a file that is there already, but only once the copy is whole. */
bool VYR_CopyFile(const char *oldpath, const char *newpath);
/* Also makes the directories above it; true when it is there already. */
bool VYR_CreateDirectory(const char *path);

/* Where the program and its data are: "PROGDIR:". It belongs to the library. */
const char *VYR_GetBasePath(void);

/* A directory for what the application stores for its user; made if need be. organization may be NULL. It ends in '/';
   free it with VYR_FreeMemory. NULL with an error.
   fopen and other libraries don't know such paths ("ENVARC:org/app/"): open files with morphos_file_open. On Linux,
   ENVARC: is $XDG_CONFIG_HOME/morphos, or ~/.config/morphos, and PROGDIR: the program's folder. */
char *VYR_GetPrefPath(const char *organization, const char *application);

/* The user's folders have the numbers 0 to 10. Here 0 and 2 are the program's directory, and the others give NULL with
   an error. It belongs to the library. */
const char *VYR_GetUserFolder(int folder);

/* It ends in '/'; free it with VYR_FreeMemory. NULL with an error. */
char *VYR_GetCurrentDirectory(void);

#ifdef __cplusplus
}
#endif
#endif
