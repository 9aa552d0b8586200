// The registry of live handles, object ids, and each thread's persistent strings. Any thread.
#include "objects.h"

#include <vyr3/hints.h>
#include <vyr3/log.h>
#include <vyr3/memory.h>
#include <vyr3/mutex.h>
#include <vyr3/string.h>
#include <vyr3/thread.h>

#include <atomic>

#include "frame/opener.h"
#include "hash_table.h"
#include "system/thread_p.h"

struct RegistryState {
  VYR_InitState init = {};
  std::atomic<VYR_HashTable *> types = nullptr;  // from object to type
  std::atomic<bool> full_checks = true;
  std::atomic<uint32_t> last_id = 0;
  VYR_TLSID strings = {};
};
static PerOpener<RegistryState> registry;

constexpr char kChecksHint[] = "VYR_INVALID_PARAM_CHECKS";

static void VYR_InvalidParamChecksChanged(void *, const char *, const char *, const char *value) {
  registry->full_checks = !value || (*value != '0' && *value != '1');
}

// Objects are aligned: the low bits of their addresses tell nothing.
static uint32_t HashObject(void *, const void *object) { return uint32_t(FromHash(object) >> 4); }

static void MakeRegistry() {
  if (!VYR_ShouldInit(&registry->init)) return;
  registry->types = VYR_CreateHashTable(0, true, HashObject, VYR_KeyMatchPointer, nullptr, nullptr);
  bool made = registry->types != nullptr;
  VYR_SetInitialized(&registry->init, made);
  if (made) VYR_AddHintCallback(kChecksHint, VYR_InvalidParamChecksChanged, nullptr);
}

bool VYR_SetObjectValid(const void *object, VYR_ObjectType type, bool valid) {
  MakeRegistry();
  if (!registry->types) return false;
  return valid ? VYR_InsertIntoHashTable(registry->types, object, HashNumber(type), true)
               : VYR_RemoveFromHashTable(registry->types, object);
}

bool VYR_ObjectValid(const void *object, VYR_ObjectType type) {
  const void *found;
  return VYR_FindInHashTable(registry->types, object, &found) && FromHash(found) == type;
}

bool AcceptsObject(const void *object, VYR_ObjectType type) {
  return object && (!registry->full_checks || VYR_ObjectValid(object, type));
}

struct ObjectSearch {
  VYR_ObjectType type;
  void **objects;
  int capacity, count;
};

int VYR_GetObjects(VYR_ObjectType type, void **objects, int capacity) {
  if (!registry->types) return 0;
  ObjectSearch search = {type, objects, capacity, 0};
  auto collect = [](void *userdata, const VYR_HashTable *, const void *object, const void *found) {
    auto *search = static_cast<ObjectSearch *>(userdata);
    if (FromHash(found) != search->type) return true;
    if (search->count < search->capacity) search->objects[search->count] = const_cast<void *>(object);
    ++search->count;
    return true;
  };
  VYR_IterateHashTable(registry->types, collect, &search);
  return search.count;
}

static const char *TypeName(uintptr_t type) {
  constexpr const char *names[] = {"VYR_Window",      "VYR_Renderer", "VYR_Texture", "VYR_Joystick",
                                   "VYR_Gamepad",     "VYR_Haptic",   "VYR_Sensor",  "hidapi device",
                                   "hidapi joystick", "thread",       "VYR_Tray",    "VYR_GLContext"};
  return type - 1 < std::size(names) ? names[type - 1] : "unknown object";
}

static bool LogLeak(void *, const VYR_HashTable *, const void *object, const void *type) {
  VYR_LogDebug(VYR_LOG_CATEGORY_SYSTEM, "Leaked %s (%p)", TypeName(FromHash(type)), object);
  return true;
}

void VYR_SetObjectsInvalid() {
  if (!VYR_ShouldQuit(&registry->init)) return;
  VYR_HashTable *types = registry->types.exchange(nullptr);
  VYR_IterateHashTable(types, LogLeak, nullptr);
  VYR_DestroyHashTable(types);
  VYR_SetInitialized(&registry->init, false);
  VYR_RemoveHintCallback(kChecksHint, VYR_InvalidParamChecksChanged, nullptr);
}

uint32_t VYR_GetNextObjectID() {
  uint32_t id = ++registry->last_id;
  return id ? id : ++registry->last_id;
}

static void DestroyStrings(void *strings) { VYR_DestroyHashTable(static_cast<VYR_HashTable *>(strings)); }

// The calling thread's table of its own copies, each both key and value; null without memory.
static VYR_HashTable *PersistentStrings() {
  if (void *strings = VYR_GetTLS(&registry->strings)) return static_cast<VYR_HashTable *>(strings);
  VYR_HashTable *strings =
      VYR_CreateHashTable(0, false, VYR_HashString, VYR_KeyMatchString, VYR_DestroyHashValue, nullptr);
  if (strings && SetOwnTLS(&registry->strings, strings, DestroyStrings)) return strings;
  VYR_DestroyHashTable(strings);
  return nullptr;
}

const char *VYR_GetPersistentString(const char *text) {
  if (!text) return nullptr;
  if (!*text) return "";
  VYR_HashTable *strings = PersistentStrings();
  const void *found;
  if (!strings) return nullptr;
  if (VYR_FindInHashTable(strings, text, &found)) return static_cast<const char *>(found);
  char *copy = VYR_DuplicateString(text);
  if (copy && VYR_InsertIntoHashTable(strings, copy, copy, false)) return copy;
  VYR_FreeMemory(copy);
  return nullptr;
}

void VYR_LogChosenBackend(const char *kind, const char *name) {
  VYR_LogDebug(VYR_LOG_CATEGORY_SYSTEM, "VYR chose %s backend '%s'", kind, name);
}
