// The one general map of the library: from a pointer or a number to another. See the table's lock for threads.
#pragma once
#include <cstddef>
#include <cstdint>

struct VYR_HashTable;

using VYR_HashCallback = uint32_t (*)(void *userdata, const void *key);
using VYR_HashMatchCallback = bool (*)(void *userdata, const void *a, const void *b);
using VYR_HashDestroyCallback = void (*)(void *userdata, const void *key, const void *value);
using VYR_HashIterateCallback = bool (*)(void *userdata, const VYR_HashTable *table, const void *key,
                                         const void *value);

// A new table, or null with an error. destroy (may be null) runs once for each item that leaves the table.
VYR_HashTable *VYR_CreateHashTable(int capacity, bool thread_safe, VYR_HashCallback hash, VYR_HashMatchCallback match,
                                   VYR_HashDestroyCallback destroy, void *userdata);
void VYR_DestroyHashTable(VYR_HashTable *table);  // null is ignored

// False with an error; the caller then still owns key and value.
bool VYR_InsertIntoHashTable(VYR_HashTable *table, const void *key, const void *value, bool replace);
// For who inserts so many at once: in the order of another table they would fill a smaller one unevenly, and slowly.
// False without memory.
bool VYR_MakeRoomInHashTable(VYR_HashTable *table, uint32_t count);
bool VYR_FindInHashTable(const VYR_HashTable *table, const void *key, const void **value);  // value may be null
bool VYR_RemoveFromHashTable(VYR_HashTable *table, const void *key);
void VYR_ClearHashTable(VYR_HashTable *table);
bool VYR_HashTableEmpty(const VYR_HashTable *table);

// Until the callback returns false. It must not change the table.
bool VYR_IterateHashTable(const VYR_HashTable *table, VYR_HashIterateCallback callback, void *userdata);

// Ready-made callbacks.
uint32_t VYR_HashPointer(void *, const void *key);
bool VYR_KeyMatchPointer(void *, const void *a, const void *b);
uint32_t VYR_HashString(void *, const void *key);
bool VYR_KeyMatchString(void *, const void *a, const void *b);
uint32_t VYR_HashID(void *, const void *key);
bool VYR_KeyMatchID(void *, const void *a, const void *b);
void VYR_DestroyHashKey(void *, const void *key, const void *value);
void VYR_DestroyHashValue(void *, const void *key, const void *value);

// Numbers as keys and values.
inline const void *HashNumber(uintptr_t number) { return reinterpret_cast<const void *>(number); }
inline uintptr_t FromHash(const void *stored) { return reinterpret_cast<uintptr_t>(stored); }
