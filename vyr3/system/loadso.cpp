// Shared objects. Those that the application forgets are closed with the library. Any thread.
#include <vyr3/loadso.h>

#include <proto/dynload.h>
#include <proto/exec.h>
#include <vyr3/format.h>
#include <vyr3/memory.h>

#include "base/errors.h"
#include "base/semaphore.h"
#include "frame/opener.h"
#include "loadso_p.h"
#include "lock_p.h"

struct OpenObjects {
  Semaphore lock;  // guards all that follows
  Library *dynload = nullptr;
  void **handles = nullptr;
  size_t count = 0, capacity = 0;
};
static PerOpener<OpenObjects> objects;

static bool OpenDynload() {
  SemaphoreLock lock(&objects->lock);
  if (!objects->dynload) objects->dynload = OpenLibrary("dynload.library", 0);
  return objects->dynload || VYR_SetError("dynload.library is not available");
}

// An object that can't be remembered stays usable.
static void Remember(void *handle) {
  SemaphoreLock lock(&objects->lock);
  if (objects->count == objects->capacity) {
    size_t capacity = objects->capacity ? objects->capacity * 2 : 8;
    void *grown = VYR_ReallocateMemory(objects->handles, capacity * sizeof(void *));
    if (!grown) return;
    objects->handles = static_cast<void **>(grown);
    objects->capacity = capacity;
  }
  objects->handles[objects->count++] = handle;
}

static void Forget(void *handle) {
  SemaphoreLock lock(&objects->lock);
  for (size_t i = objects->count; i--;) {
    if (objects->handles[i] != handle) continue;
    objects->handles[i] = objects->handles[--objects->count];
    return;
  }
}

static void *LoadingFailed(const char *what, const char *reason) {
  VYR_SetError("Failed loading %s: %s", what, reason ? reason : "unknown reason");
  return nullptr;
}

VYR_SharedObject *VYR_LoadObject(const char *file) {
  if (!file) return InvalidParameter("file"), nullptr;
  if (!OpenDynload()) return nullptr;
  void *handle = DynLoadOpen(file, DYNLOAD_NOW);
  const char *reason = DynLoadError();  // asked in any case: an old text would be taken for a later failure's
  if (handle)
    Remember(handle);
  else
    LoadingFailed(file, reason);
  return static_cast<VYR_SharedObject *>(handle);
}

VYR_FunctionPointer VYR_LoadFunction(VYR_SharedObject *handle, const char *name) {
  if (!handle) return InvalidParameter("handle"), nullptr;
  if (!name) return InvalidParameter("name"), nullptr;
  void *function = DynLoadSymbol(handle, name);
  if (!function) {  // some compilers put an underscore before every name
    char *prefixed;
    if (VYR_FormatAllocString(&prefixed, "_%s", name) < 0) return nullptr;
    function = DynLoadSymbol(handle, prefixed);
    VYR_FreeMemory(prefixed);
  }
  if (!function) LoadingFailed(name, DynLoadError());
  return reinterpret_cast<VYR_FunctionPointer>(function);
}

void VYR_UnloadObject(VYR_SharedObject *handle) {
  if (!handle) return;
  Forget(handle);
  DynLoadClose(handle);
}

void VYR_QuitLoadSO() {
  while (objects->count) DynLoadClose(objects->handles[--objects->count]);
  VYR_FreeMemory(objects->handles);
  objects->handles = nullptr;
  objects->capacity = 0;
  CloseLibrary(objects->dynload);
  objects->dynload = nullptr;
}
