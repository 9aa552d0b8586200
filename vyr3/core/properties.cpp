// Property sets. Any thread. Each set has a recursive lock, but callbacks run without it, unless the application has
// taken it.
#include <vyr3/format.h>
#include <vyr3/hints.h>
#include <vyr3/log.h>
#include <vyr3/math.h>
#include <vyr3/memory.h>
#include <vyr3/mutex.h>
#include <vyr3/number.h>
#include <vyr3/string.h>

#include <cstring>

#include "base/errors.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "frame/opener.h"
#include "hash_table.h"
#include "hints_p.h"
#include "properties_p.h"
#include "system/lock_p.h"

// The property's name follows the record.
struct VYR_Property {
  VYR_PropertyType type;
  uint32_t replacement;  // the one that brought it, or 0
  union {
    void *pointer;
    char *string;  // owned
    int64_t number;
    float real;
    bool boolean;
  };
  char *as_text;  // a number or float that was read as a string
  VYR_PropertyCleanup cleanup;
  void *userdata;
  VYR_Property *next;  // in a PropertyList

  char *Name() { return reinterpret_cast<char *>(this + 1); }
};

struct PropertySet {
  VYR_HashTable *properties;  // from name to VYR_Property
  VYR_Mutex *mutex;
  LockRank rank;
};

struct PropertiesState {
  VYR_InitState init = {};
  VYR_HashTable *sets = nullptr;  // from id to PropertySet
  VYR_AtomicU32 last_id = {};
  VYR_AtomicU32 global = {};
  VYR_AtomicU32 last_replacement = {};
};
static PerOpener<PropertiesState> state;

static void VYR_FreePointerPropertyValue(void *, void *value) { VYR_FreeMemory(value); }

static void ReleaseValue(const VYR_Property &property) {
  if (property.cleanup) property.cleanup(property.userdata, property.pointer);
  if (property.type == VYR_PROPERTY_STRING) VYR_FreeMemory(property.string);
  VYR_FreeMemory(property.as_text);
}

static VYR_Property *FromTable(const void *value) { return static_cast<VYR_Property *>(const_cast<void *>(value)); }

static void FreeProperty(VYR_Property *property) {
  ReleaseValue(*property);
  VYR_FreeMemory(property);
}

namespace {
// Properties that are in no set, or not yet. It frees them; where they come out of a set it outlives the set's lock.
class PropertyList {
 public:
  PropertyList() = default;
  ~PropertyList() {
    while (VYR_Property *property = Take()) FreeProperty(property);
  }
  PropertyList(const PropertyList &) = delete;

  VYR_Property *First() const { return first_; }
  uint32_t Count() const { return count_; }
  void Add(VYR_Property *property) {  // null is ignored
    if (!property) return;
    property->next = first_;
    first_ = property;
    ++count_;
  }
  VYR_Property *Take() {
    VYR_Property *property = first_;
    if (property) first_ = property->next, --count_;
    return property;
  }

 private:
  VYR_Property *first_ = nullptr;
  uint32_t count_ = 0;
};
}  // namespace

static bool FreeFromTable(void *, const VYR_HashTable *, const void *, const void *value) {
  FreeProperty(FromTable(value));
  return true;
}

static void DestroySet(PropertySet *set) {
  if (!set) return;
  if (set->properties) VYR_IterateHashTable(set->properties, FreeFromTable, nullptr);
  VYR_DestroyHashTable(set->properties);
  VYR_DestroyMutex(set->mutex);
  VYR_FreeMemory(set);
}

static PropertySet *CreateSet() {
  auto *set = AllocateRecord<PropertySet>();
  if (!set) return nullptr;
  set->rank = kPropertyLock;
  set->mutex = VYR_CreateMutex();
  if (set->mutex) set->properties = VYR_CreateHashTable(0, false, VYR_HashString, VYR_KeyMatchString, nullptr, nullptr);
  if (set->properties) return set;
  DestroySet(set);
  return nullptr;
}

static void LockSet(PropertySet *set) {
  EnterLock(set->rank);
  VYR_LockMutex(set->mutex);
}
static void UnlockSet(PropertySet *set) {
  const LockRank rank = set->rank;
  VYR_UnlockMutex(set->mutex);
  LeaveLock(rank);
}

static PropertySet *FindSet(VYR_PropertiesID id) {
  const void *set = nullptr;
  if (id && state->sets) VYR_FindInHashTable(state->sets, HashNumber(id), &set);
  return static_cast<PropertySet *>(const_cast<void *>(set));
}

namespace {
// A set that is locked while this lives; false when there is none with that id.
class LockedSet {
 public:
  explicit LockedSet(VYR_PropertiesID id) : set_(FindSet(id)) {
    if (set_) LockSet(set_);
  }
  ~LockedSet() {
    if (set_) UnlockSet(set_);
  }
  LockedSet(const LockedSet &) = delete;

  explicit operator bool() const { return set_; }
  VYR_HashTable *Table() const { return set_->properties; }

 private:
  PropertySet *set_;
};
}  // namespace

static bool VYR_InitProperties() {
  if (!VYR_ShouldInit(&state->init)) return true;
  state->sets = VYR_CreateHashTable(0, true, VYR_HashID, VYR_KeyMatchID, nullptr, nullptr);
  bool made = state->sets;
  VYR_SetInitialized(&state->init, made);
  return made;
}

static bool DestroyRemainingSet(void *, const VYR_HashTable *, const void *, const void *set) {
  DestroySet(static_cast<PropertySet *>(const_cast<void *>(set)));
  return true;
}

// The module has ended before the last values are released: their cleanups may use it.
void VYR_QuitProperties() {
  if (!VYR_ShouldQuit(&state->init)) return;
  VYR_SetAtomicU32(&state->global, 0);
  VYR_HashTable *sets = state->sets;
  state->sets = nullptr;
  VYR_SetInitialized(&state->init, false);
  VYR_IterateHashTable(sets, DestroyRemainingSet, nullptr);
  VYR_DestroyHashTable(sets);
}

static VYR_PropertiesID NextID() {
  for (;;) {
    uint32_t last = VYR_GetAtomicU32(&state->last_id), next = last + 1 ? last + 1 : 1;
    if (VYR_CompareAndSwapAtomicU32(&state->last_id, last, next)) return next;
  }
}

VYR_PropertiesID VYR_CreateProperties() {
  PropertySet *set = VYR_InitProperties() ? CreateSet() : nullptr;
  if (!set) return 0;
  VYR_PropertiesID id = NextID();
  if (VYR_InsertIntoHashTable(state->sets, HashNumber(id), set, false)) return id;
  DestroySet(set);
  return 0;
}

void SetPropertiesLockRank(VYR_PropertiesID properties, LockRank rank) { FindSet(properties)->rank = rank; }

// The id goes first, so that nobody finds a set that is half gone.
void VYR_DestroyProperties(VYR_PropertiesID properties) {
  PropertySet *set = FindSet(properties);
  if (!set) return;
  VYR_RemoveFromHashTable(state->sets, HashNumber(properties));
  DestroySet(set);
}

VYR_PropertiesID VYR_GetGlobalProperties() {
  if (VYR_PropertiesID global = VYR_GetAtomicU32(&state->global)) return global;
  VYR_PropertiesID made = VYR_CreateProperties();
  if (!made || VYR_CompareAndSwapAtomicU32(&state->global, 0, made)) return made;
  VYR_DestroyProperties(made);
  return VYR_GetAtomicU32(&state->global);
}

bool VYR_LockProperties(VYR_PropertiesID properties) {
  PropertySet *set = FindSet(properties);
  if (!set) return InvalidParameter("props");
  LockSet(set);
  return true;
}

void VYR_UnlockProperties(VYR_PropertiesID properties) {
  if (PropertySet *set = FindSet(properties)) UnlockSet(set);
}

static const char *InvalidArgument(VYR_PropertiesID properties, const char *name) {
  if (!properties) return "props";
  return name && *name ? nullptr : "name";
}

static VYR_Property *CreateProperty(const char *name, const VYR_Property &value) {
  size_t length = strlen(name);
  auto *property = static_cast<VYR_Property *>(VYR_AllocateMemory(sizeof(VYR_Property) + length + 1));
  if (!property) return nullptr;
  *property = value;
  memcpy(property->Name(), name, length + 1);
  return property;
}

static VYR_Property *Find(VYR_HashTable *table, const char *name) {
  const void *found;
  return VYR_FindInHashTable(table, name, &found) ? FromTable(found) : nullptr;
}

static VYR_Property *TakeOut(VYR_HashTable *table, const char *name) {
  VYR_Property *property = Find(table, name);
  if (property) VYR_RemoveFromHashTable(table, name);
  return property;
}

// Those that had their names go to old. Without memory all stays as it was.
static bool InsertAll(VYR_HashTable *table, PropertyList *added, uint32_t replacement, PropertyList *old) {
  if (!VYR_MakeRoomInHashTable(table, added->Count())) return false;
  while (VYR_Property *property = added->Take()) {
    property->replacement = replacement;
    old->Add(TakeOut(table, property->Name()));
    VYR_InsertIntoHashTable(table, property->Name(), property, false);
  }
  return true;
}

// New values are in their places, and this thread cleans up the old ones.
struct Replacement {
  const PropertiesState *state;  // a cleanup may call others, say a plugin, who count their own
  uint32_t number;
  Replacement *outer;
};
static constinit thread_local Replacement *innermost = nullptr;

// Whether the calling cleanup belongs to what came before this property, so that it can't change it. Null is none.
static bool IsSuccessor(const VYR_Property *property) {
  if (!property || !property->replacement) return false;
  const Replacement *each = innermost;
  while (each && (each->state != &*state || each->number != property->replacement)) each = each->outer;
  return each;
}

// Puts properties into a set. Others find the old values, then the new ones.
static bool PutAll(VYR_PropertiesID properties, PropertyList *added, const char *parameter) {
  Replacement replacement = {&*state, VYR_AddAtomicU32(&state->last_replacement, 1) + 1, innermost};
  PropertyList old;
  {
    LockedSet set(properties);
    if (!set) return InvalidParameter(parameter);
    if (!InsertAll(set.Table(), added, replacement.number, &old)) return false;
  }
  innermost = &replacement;
  while (VYR_Property *property = old.Take()) FreeProperty(property);
  innermost = replacement.outer;
  return FindSet(properties) || InvalidParameter(parameter);  // a cleanup may have destroyed it
}

// Takes the value, also when the set or the name is none, or when there is no memory; then an old one stays.
static bool Store(VYR_PropertiesID properties, const char *name, const VYR_Property &value) {
  const char *invalid = InvalidArgument(properties, name);
  bool outdated = false;
  PropertyList added;
  if (LockedSet set(invalid ? 0 : properties); set) {
    VYR_Property *found = Find(set.Table(), name);
    outdated = IsSuccessor(found);
    if (found && !found->cleanup && !outdated) {  // nobody notices that it keeps its record
      const VYR_Property old = *found;
      *found = value;
      ReleaseValue(old);
      return true;
    }
    VYR_Property *property = outdated ? nullptr : CreateProperty(name, value);
    added.Add(property);
    if (property && !found)
      return VYR_InsertIntoHashTable(set.Table(), property->Name(), property, false) && added.Take();
  } else if (!invalid) {
    invalid = "props";
  }
  if (added.First()) return PutAll(properties, &added, "props");
  ReleaseValue(value);
  return outdated || (invalid && InvalidParameter(invalid));
}

bool VYR_ClearProperty(VYR_PropertiesID properties, const char *name) {
  if (const char *invalid = InvalidArgument(properties, name)) return InvalidParameter(invalid);
  PropertyList old;
  LockedSet set(properties);
  if (!set) return InvalidParameter("props");
  if (!IsSuccessor(Find(set.Table(), name))) old.Add(TakeOut(set.Table(), name));
  return true;
}

static VYR_Property Value(VYR_PropertyType type) {
  VYR_Property value = {};
  value.type = type;
  return value;
}

bool VYR_SetPointerPropertyWithCleanup(VYR_PropertiesID properties, const char *name, void *value,
                                       VYR_PropertyCleanup cleanup, void *userdata) {
  if (!value) {
    if (cleanup) cleanup(userdata, nullptr);
    return VYR_ClearProperty(properties, name);
  }
  VYR_Property property = Value(VYR_PROPERTY_POINTER);
  property.pointer = value;
  property.cleanup = cleanup;
  property.userdata = userdata;
  return Store(properties, name, property);
}

bool VYR_SetPointerProperty(VYR_PropertiesID properties, const char *name, void *value) {
  return VYR_SetPointerPropertyWithCleanup(properties, name, value, nullptr, nullptr);
}

bool VYR_SetFreeablePointerProperty(VYR_PropertiesID properties, const char *name, void *value) {
  return VYR_SetPointerPropertyWithCleanup(properties, name, value, VYR_FreePointerPropertyValue, nullptr);
}

bool VYR_SetStringProperty(VYR_PropertiesID properties, const char *name, const char *value) {
  if (!value) return VYR_ClearProperty(properties, name);
  VYR_Property property = Value(VYR_PROPERTY_STRING);
  property.string = VYR_DuplicateString(value);
  return property.string && Store(properties, name, property);
}

bool VYR_SetNumberProperty(VYR_PropertiesID properties, const char *name, int64_t value) {
  VYR_Property property = Value(VYR_PROPERTY_NUMBER);
  property.number = value;
  return Store(properties, name, property);
}

bool VYR_SetFloatProperty(VYR_PropertiesID properties, const char *name, float value) {
  VYR_Property property = Value(VYR_PROPERTY_FLOAT);
  property.real = value;
  return Store(properties, name, property);
}

bool VYR_SetBooleanProperty(VYR_PropertiesID properties, const char *name, bool value) {
  VYR_Property property = Value(VYR_PROPERTY_BOOLEAN);
  property.boolean = value;
  return Store(properties, name, property);
}

// Reads a property under the set's lock: convert(property), or fallback when there is none.
template <class T, class Convert>
static T Read(VYR_PropertiesID properties, const char *name, T fallback, Convert convert) {
  if (InvalidArgument(properties, name)) return fallback;
  LockedSet set(properties);
  VYR_Property *found = set ? Find(set.Table(), name) : nullptr;
  return found ? convert(found) : fallback;
}

void *VYR_GetPointerProperty(VYR_PropertiesID properties, const char *name, void *fallback) {
  return Read(properties, name, fallback, [=](const VYR_Property *property) {
    return property->type == VYR_PROPERTY_POINTER ? property->pointer : fallback;
  });
}

static const char *AsText(VYR_Property *property, const char *fallback) {
  switch (property->type) {
    case VYR_PROPERTY_STRING:
      return property->string;
    case VYR_PROPERTY_BOOLEAN:
      return property->boolean ? "true" : "false";
    case VYR_PROPERTY_NUMBER:
      if (!property->as_text)
        VYR_FormatAllocString(&property->as_text, "%lld", static_cast<long long>(property->number));
      break;
    case VYR_PROPERTY_FLOAT:
      if (!property->as_text) VYR_FormatAllocString(&property->as_text, "%f", double(property->real));
      break;
    default:
      break;
  }
  return property->as_text ? property->as_text : fallback;
}

const char *VYR_GetStringProperty(VYR_PropertiesID properties, const char *name, const char *fallback) {
  return Read(properties, name, fallback, [=](VYR_Property *property) { return AsText(property, fallback); });
}

int64_t VYR_GetNumberProperty(VYR_PropertiesID properties, const char *name, int64_t fallback) {
  return Read(properties, name, fallback, [=](const VYR_Property *property) -> int64_t {
    switch (property->type) {
      case VYR_PROPERTY_STRING:
        return VYR_ParseLongLong(property->string, nullptr, 0);
      case VYR_PROPERTY_NUMBER:
        return property->number;
      case VYR_PROPERTY_FLOAT:
        return SaturateToInt<int64_t>(VYR_RoundFloat(property->real));
      case VYR_PROPERTY_BOOLEAN:
        return property->boolean;
      default:
        return fallback;
    }
  });
}

float VYR_GetFloatProperty(VYR_PropertiesID properties, const char *name, float fallback) {
  return Read(properties, name, fallback, [=](const VYR_Property *property) -> float {
    switch (property->type) {
      case VYR_PROPERTY_STRING:
        return float(VYR_StringToDouble(property->string));
      case VYR_PROPERTY_NUMBER:
        return float(property->number);
      case VYR_PROPERTY_FLOAT:
        return property->real;
      case VYR_PROPERTY_BOOLEAN:
        return property->boolean;
      default:
        return fallback;
    }
  });
}

bool VYR_GetBooleanProperty(VYR_PropertiesID properties, const char *name, bool fallback) {
  return Read(properties, name, fallback, [=](const VYR_Property *property) -> bool {
    switch (property->type) {
      case VYR_PROPERTY_STRING:
        return VYR_GetStringBoolean(property->string, fallback);
      case VYR_PROPERTY_NUMBER:
        return property->number != 0;
      case VYR_PROPERTY_FLOAT:
        return property->real != 0;
      case VYR_PROPERTY_BOOLEAN:
        return property->boolean;
      default:
        return fallback;
    }
  });
}

VYR_PropertyType VYR_GetPropertyType(VYR_PropertiesID properties, const char *name) {
  return Read(properties, name, VYR_PROPERTY_INVALID, [](const VYR_Property *property) { return property->type; });
}

bool VYR_HasProperty(VYR_PropertiesID properties, const char *name) {
  return VYR_GetPropertyType(properties, name) != VYR_PROPERTY_INVALID;
}

struct PropertyCopies {
  PropertyList list;
  bool complete;
};

static VYR_Property *CopyProperty(const char *name, const VYR_Property &original) {
  VYR_Property value = original;
  value.as_text = nullptr;
  if (value.type == VYR_PROPERTY_STRING && !(value.string = VYR_DuplicateString(original.string))) return nullptr;
  VYR_Property *copy = CreateProperty(name, value);
  if (!copy) ReleaseValue(value);
  return copy;
}

static bool CopyUnlessOwned(void *userdata, const VYR_HashTable *, const void *name, const void *value) {
  auto *copies = static_cast<PropertyCopies *>(userdata);
  if (FromTable(value)->cleanup) return true;
  VYR_Property *copy = CopyProperty(static_cast<const char *>(name), *FromTable(value));
  copies->list.Add(copy);
  copies->complete &= copy != nullptr;
  return true;
}

// One set after the other is locked, so that two copies in opposite directions don't wait for each other.
bool VYR_CopyProperties(VYR_PropertiesID source, VYR_PropertiesID destination) {
  if (!source) return InvalidParameter("src");
  if (!destination) return InvalidParameter("dst");
  if (!FindSet(source)) return InvalidParameter("src");
  if (!FindSet(destination)) return InvalidParameter("dst");
  if (source == destination) return true;
  PropertyCopies copies = {{}, true};
  {
    LockedSet from(source);
    if (!from) return InvalidParameter("src");
    VYR_IterateHashTable(from.Table(), CopyUnlessOwned, &copies);
  }
  return PutAll(destination, &copies.list, "dst") && copies.complete;
}

// Names that follow each other, each with its NUL.
struct NameList {
  size_t size;
  char *text;  // null while only counting
};

static bool ListName(void *userdata, const VYR_HashTable *, const void *name, const void *) {
  auto *list = static_cast<NameList *>(userdata);
  size_t size = strlen(static_cast<const char *>(name)) + 1;
  if (list->text) memcpy(list->text + list->size, name, size);
  list->size += size;
  return true;
}

static bool ListNames(VYR_PropertiesID properties, OwnedMemory<char> *names, NameList *list) {
  LockedSet set(properties);
  if (!set) return InvalidParameter("props");
  VYR_IterateHashTable(set.Table(), ListName, list);
  if (!list->size) return true;
  names->Reset(static_cast<char *>(VYR_AllocateMemory(list->size)));
  *list = {0, names->Get()};
  if (list->text) VYR_IterateHashTable(set.Table(), ListName, list);
  return list->text;
}

// The callback may change the set: it hears of all names that were there at first and are not gone by their turn.
bool VYR_EnumerateProperties(VYR_PropertiesID properties, VYR_PropertyCallback callback, void *userdata) {
  OwnedMemory<char> names;
  NameList list = {};
  if (!FindSet(properties)) return InvalidParameter("props");
  if (!callback) return InvalidParameter("callback");
  if (!ListNames(properties, &names, &list)) return false;
  for (const char *name = list.text, *end = name + list.size; name < end; name += strlen(name) + 1) {
    if (VYR_HasProperty(properties, name)) callback(userdata, properties, name);
  }
  return true;
}

static void DumpProperty(void *, VYR_PropertiesID properties, const char *name) {
  long long number;
  switch (VYR_GetPropertyType(properties, name)) {
    case VYR_PROPERTY_POINTER:
      VYR_Log("%s: %p", name, VYR_GetPointerProperty(properties, name, nullptr));
      break;
    case VYR_PROPERTY_STRING:
      VYR_Log("%s: \"%s\"", name, VYR_GetStringProperty(properties, name, ""));
      break;
    case VYR_PROPERTY_NUMBER:
      number = VYR_GetNumberProperty(properties, name, 0);
      VYR_Log("%s: %lld (%llx)", name, number, static_cast<unsigned long long>(number));
      break;
    case VYR_PROPERTY_FLOAT:
      VYR_Log("%s: %g", name, double(VYR_GetFloatProperty(properties, name, 0)));
      break;
    case VYR_PROPERTY_BOOLEAN:
      VYR_Log("%s: %s", name, VYR_GetBooleanProperty(properties, name, false) ? "true" : "false");
      break;
    default:
      VYR_Log("%s UNKNOWN TYPE", name);
  }
}

void VYR_DumpProperties(VYR_PropertiesID properties) { VYR_EnumerateProperties(properties, DumpProperty, nullptr); }
