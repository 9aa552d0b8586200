// dynload.library: shared objects, loaded while the program runs. Any task.
#pragma once

inline namespace morphos {
#pragma GCC visibility push(default)

enum { DYNLOAD_NOW = 2 };  // mode: resolve everything at once

void *DynLoadOpen(const char *name, int mode);  // a name without a folder is searched for where the system keeps them
void *DynLoadSymbol(void *object, const char *name);  // null if there is none
void DynLoadClose(void *object);
const char *
DynLoadError();  // why this task's last call failed, or null. Asking clears it; the text lasts until the next call.

#pragma GCC visibility pop
}  // namespace morphos
