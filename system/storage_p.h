// Inside vyr3 only: containers that are directories. Null with an error.
#pragma once
#include <vyr3/storage.h>

VYR_Storage *OpenGenericTitleStorage(const char *override);  // null: the program's directory
VYR_Storage *OpenGenericUserStorage(const char *organization, const char *application);
