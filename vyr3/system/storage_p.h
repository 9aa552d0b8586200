// Inside vyr3 only: containers that are directories. Null with an error.
#pragma once
#include <vyr3/storage.h>

VYR_Storage *OpenGenericTitleStorage(const char *override);  // null: the program's directory
VYR_Storage *OpenGenericUserStorage(const char *organization, const char *application);

// Their searches, which pass over links that lead back up. The others' containers search with their own functions.
bool IsGenericStorage(const VYR_StorageInterface &iface);
char **GlobGenericStorage(void *base, const char *path, const char *pattern, VYR_GlobFlags flags, int *count);
