// A hash table of pointers and numbers that stays compact and answers misses quickly. One thread at a time.
#pragma once
#include <cstdint>

struct TTF_HashTable;

using TTF_HashFunction = uint32_t (*)(void *userdata, const void *key);
using TTF_KeyMatchFunction = bool (*)(void *userdata, const void *a, const void *b);
using TTF_EntryFunction = void (*)(void *userdata, const void *key, const void *value);

// For numbers in the place of pointers.
uint32_t TTF_HashInteger(void *userdata, const void *key);
bool TTF_MatchInteger(void *userdata, const void *a, const void *b);

// Null without memory. destroy (may be null) gets each entry that leaves the table.
TTF_HashTable *TTF_CreateHashTable(int buckets, TTF_HashFunction hash, TTF_KeyMatchFunction match,
                                   TTF_EntryFunction destroy, void *userdata);
void TTF_DestroyHashTable(TTF_HashTable *table);  // null is ignored, here and in TTF_ClearHashTable
void TTF_ClearHashTable(TTF_HashTable *table);

// A key that is there already: with replace the old entry is destroyed, without it this fails.
bool TTF_InsertIntoHashTable(TTF_HashTable *table, const void *key, const void *value, bool replace);
bool TTF_FindInHashTable(const TTF_HashTable *table, const void *key, const void **value);  // value may be null
bool TTF_RemoveFromHashTable(TTF_HashTable *table, const void *key);                        // false: it wasn't there
