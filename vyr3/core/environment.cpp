// Environment objects, and the process's own variables. Any thread for the objects, one at a time for the process.
#include <vyr3/atomic.h>
#include <vyr3/format.h>
#include <vyr3/memory.h>
#include <vyr3/mutex.h>
#include <vyr3/string.h>

#include <cstring>

#include "base/errors.h"
#include "base/owner.h"
#include "environment_p.h"
#include "frame/opener.h"
#include "hash_table.h"
#include "objects.h"
#include "system/lock_p.h"

struct VYR_Environment {
  VYR_Mutex *lock;
  VYR_HashTable *variables;  // name and value lie in one block: "NAME\0VALUE\0"
};

struct ProcessVariables {
  char **entries = nullptr;  // NAME=VALUE, ends with null; an empty text is a free place
  ~ProcessVariables();
};

struct EnvironmentState {
  void *library = nullptr;  // the library's own VYR_Environment
  ProcessVariables process;
};
static PerOpener<EnvironmentState> state;

static bool IsName(const char *name) { return name && *name && !strchr(name, '='); }

static void Destroy(VYR_Environment *environment) {
  if (!environment) return;
  VYR_DestroyHashTable(environment->variables);
  VYR_DestroyMutex(environment->lock);
  VYR_FreeMemory(environment);
}

// Takes "NAME=VALUE".
static bool InsertVariable(VYR_Environment *environment, char *variable, bool overwrite) {
  char *equals = variable ? strchr(variable, '=') : nullptr;
  if (equals && equals != variable) {
    *equals = 0;
    if (VYR_InsertIntoHashTable(environment->variables, variable, equals + 1, overwrite)) return true;
  }
  VYR_FreeMemory(variable);
  return false;
}

VYR_Environment *VYR_CreateEnvironment(bool populated) {
  Owner<VYR_Environment, Destroy> environment(AllocateRecord<VYR_Environment>());
  if (!environment) return nullptr;
  environment->variables =
      VYR_CreateHashTable(0, false, VYR_HashString, VYR_KeyMatchString, VYR_DestroyHashKey, nullptr);
  if (!environment->variables || !(environment->lock = VYR_CreateMutex())) return nullptr;
  if (populated) {
    for (char **entry = state->process.entries; entry && *entry; ++entry) {
      InsertVariable(environment.Get(), VYR_DuplicateString(*entry), true);
    }
    VYR_ImportEnvironment(environment.Get());
  }
  return environment.Take();
}

static VYR_Environment *LibraryEnvironment() {
  return static_cast<VYR_Environment *>(VYR_GetAtomicPointer(&state->library));
}

VYR_Environment *VYR_GetEnvironment() {
  if (VYR_Environment *environment = LibraryEnvironment()) return environment;
  VYR_Environment *made = VYR_CreateEnvironment(true);
  if (!made || VYR_CompareAndSwapAtomicPointer(&state->library, nullptr, made)) return made;
  Destroy(made);
  return LibraryEnvironment();
}

bool VYR_InitEnvironment() { return VYR_GetEnvironment(); }

void VYR_DestroyEnvironment(VYR_Environment *environment) {
  if (environment != LibraryEnvironment()) Destroy(environment);
}

void VYR_QuitEnvironment() { Destroy(static_cast<VYR_Environment *>(VYR_SetAtomicPointer(&state->library, nullptr))); }

const char *VYR_GetEnvironmentVariable(VYR_Environment *environment, const char *name) {
  if (!environment || !name || !*name) return nullptr;
  MutexLock lock(environment->lock);
  const void *value;
  VYR_FindInHashTable(environment->variables, name, &value);
  return VYR_GetPersistentString(static_cast<const char *>(value));
}

const char *VYR_LookupEnvironmentVariable(const char *name) {
  return name && *name ? VYR_GetEnvironmentVariable(VYR_GetEnvironment(), name) : nullptr;
}

struct VariableList {
  size_t count, bytes;
  char **pointers;  // null while only counting
  char *text;
};

static bool ListVariable(void *userdata, const VYR_HashTable *, const void *name, const void *value) {
  auto *list = static_cast<VariableList *>(userdata);
  size_t name_length = strlen(static_cast<const char *>(name)), value_length = strlen(static_cast<const char *>(value));
  if (list->pointers) {
    char *text = list->pointers[list->count] = list->text + list->bytes;
    memcpy(text, name, name_length);
    text[name_length] = '=';
    memcpy(text + name_length + 1, value, value_length + 1);
  }
  ++list->count;
  list->bytes += name_length + value_length + 2;
  return true;
}

char **VYR_GetEnvironmentVariables(VYR_Environment *environment) {
  if (!environment) return InvalidParameter("env"), nullptr;
  MutexLock lock(environment->lock);
  VariableList list = {};
  VYR_IterateHashTable(environment->variables, ListVariable, &list);
  size_t pointers = (list.count + 1) * sizeof(char *);
  auto *block = static_cast<char **>(VYR_AllocateMemory(pointers + list.bytes));
  if (!block) return nullptr;
  list = {0, 0, block, reinterpret_cast<char *>(block) + pointers};
  VYR_IterateHashTable(environment->variables, ListVariable, &list);
  block[list.count] = nullptr;
  return block;
}

bool VYR_SetEnvironmentVariable(VYR_Environment *environment, const char *name, const char *value, bool overwrite) {
  if (!environment) return InvalidParameter("env");
  if (!IsName(name)) return InvalidParameter("name");
  if (!value) return InvalidParameter("value");
  MutexLock lock(environment->lock);
  char *variable;
  if (VYR_FormatAllocString(&variable, "%s=%s", name, value) < 0) return false;
  if (InsertVariable(environment, variable, overwrite)) return true;
  return !overwrite && VYR_FindInHashTable(environment->variables, name, nullptr);
}

bool VYR_UnsetEnvironmentVariable(VYR_Environment *environment, const char *name) {
  if (!environment) return InvalidParameter("env");
  if (!IsName(name)) return InvalidParameter("name");
  MutexLock lock(environment->lock);
  VYR_RemoveFromHashTable(environment->variables, name);
  return true;
}

ProcessVariables::~ProcessVariables() {
  for (char **entry = entries; entry && *entry; ++entry) VYR_FreeMemory(*entry);
  VYR_FreeMemory(entries);
}

// The entry of a name, or null.
static char **FindEntry(const char *name) {
  size_t length = strlen(name);
  for (char **entry = state->process.entries; entry && *entry; ++entry) {
    if (!strncmp(*entry, name, length) && (*entry)[length] == '=') return entry;
  }
  return nullptr;
}

// A place for a new entry: one that was unset, or a new one at the end; null without memory.
static char **FreeEntry() {
  char **&entries = state->process.entries;
  size_t count = 0;
  for (; entries && entries[count]; ++count) {
    if (!*entries[count]) return &entries[count];
  }
  void *grown = VYR_ReallocateMemory(entries, (count + 2) * sizeof(char *));
  if (!grown) return nullptr;
  entries = static_cast<char **>(grown);
  entries[count] = entries[count + 1] = nullptr;
  return &entries[count];
}

const char *VYR_GetProcessEnvironmentVariable(const char *name) {
  char **entry = name && *name ? FindEntry(name) : nullptr;
  return entry ? *entry + strlen(name) + 1 : nullptr;
}

// Nothing changes when it fails.
int VYR_SetProcessEnvironmentVariable(const char *name, const char *value, int overwrite) {
  if (!IsName(name) || !value) return -1;
  char **entry = FindEntry(name);
  if (entry && !overwrite) return 0;
  char *variable;
  if (VYR_FormatAllocString(&variable, "%s=%s", name, value) < 0) return -1;
  if (!entry) entry = FreeEntry();
  VYR_Environment *library = LibraryEnvironment();
  if (!entry || (library && !VYR_SetEnvironmentVariable(library, name, value, overwrite))) {
    VYR_FreeMemory(variable);
    return -1;
  }
  VYR_FreeMemory(*entry);
  *entry = variable;
  return 0;
}

int VYR_UnsetProcessEnvironmentVariable(const char *name) {
  if (!IsName(name)) return -1;
  if (VYR_Environment *library = LibraryEnvironment()) VYR_UnsetEnvironmentVariable(library, name);
  if (char **entry = FindEntry(name)) **entry = 0;
  return 0;
}
