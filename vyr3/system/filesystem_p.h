// Inside vyr3 only: what storage containers share with the filesystem, and the calls to the system.
#pragma once
#include <vyr3/filesystem.h>

void VYR_QuitFilesystem();

// Both parts in one new string, or null with an error. Free it with VYR_FreeMemory.
char *JoinPath(const char *directory, const char *name);

// The same for a directory, ready to be joined: "" stays empty, "RAM:" too; "a", "a/" and "a//" become "a/".
char *WithSeparator(const char *path);

// How a walk looks at the tree that it searches.
using GlobEnumerate = bool (*)(const char *path, VYR_EnumerateDirectoryCallback callback, void *callback_userdata,
                               void *userdata);
// False ends the walk with an error; what can't be told is no directory.
using GlobPathInfo = bool (*)(const char *path, VYR_PathInfo *info, void *userdata);
char **VYR_GlobDirectoryCore(const char *path, const char *pattern, VYR_GlobFlags flags, int *count,
                             GlobEnumerate enumerate, GlobPathInfo get_info, void *userdata);

// True when the whole string matches. *may_contain: the string may be a directory with matches in it.
bool VYR_GlobMatchWildcard(const char *pattern, const char *string, bool *may_contain);

// All strings that these return are new ones, to be freed with VYR_FreeMemory; null with an error.
bool VYR_SYS_EnumerateDirectory(const char *path, VYR_EnumerateDirectoryCallback callback, void *userdata);
bool VYR_SYS_GetPathInfo(const char *path, VYR_PathInfo *info);
bool VYR_SYS_RemovePath(const char *path);
bool VYR_SYS_RenamePath(const char *oldpath, const char *newpath);
bool VYR_SYS_CopyFile(const char *oldpath, const char *newpath);
bool VYR_SYS_CreateDirectory(const char *path);
char *VYR_SYS_GetBasePath();
char *VYR_SYS_GetPrefPath(const char *organization, const char *application);
char *VYR_SYS_GetUserFolder(int folder);
char *VYR_SYS_GetCurrentDirectory();
