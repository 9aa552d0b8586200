/*
 * Keeps entries in one array of buckets with open addressing, where an entry that finds its bucket
 * taken moves on to the next. Searches, insertions and removals start from the mixed hash of
 * HashOf, and Find gives the bucket that the public functions then read, replace or empty.
 * Insertion makes room before it places an entry, since Place and Delete run on until they meet a
 * bucket that ends them. The table owns its buckets, while keys and values are only handed to
 * destroy when they leave.
 */
#include "hash_table.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "base/errors.h"
#include "base/owner.h"

// A power of two, as all counts of buckets are, so doubling meets it exactly and MakeRoom can test
// for equality.
constexpr uint32_t kMostBuckets = 0x4000000;

struct TTF_HashItem {
  const void *key, *value;
  uint32_t hash;
  // Tells an empty bucket from an entry whose key and value are both null or 0.
  uint32_t occupied : 1;
  uint32_t probe_len : 31;  // how far from the bucket that its hash names
};

// Entries lie as near to their own bucket as those before them let them: who is further from home takes the place of
// who is nearer (Robin Hood). So a search may end where it would have taken the place.
struct TTF_HashTable {
  TTF_HashItem *buckets;
  TTF_HashFunction hash;
  TTF_KeyMatchFunction match;
  TTF_EntryFunction destroy;
  void *userdata;
  // The number of buckets less one; as that number is a power of two, masking wraps an index
  // around.
  uint32_t hash_mask;
  // No entry is further from home than this. Removals don't lower it, so it may be more than the
  // longest distance now.
  uint32_t max_probe_len;
  uint32_t num_occupied_slots;
};

// Numbers above 32 bits can share a hash, but TTF_MatchInteger compares them whole.
uint32_t TTF_HashInteger(void *, const void *key) { return uint32_t(reinterpret_cast<uintptr_t>(key)); }
bool TTF_MatchInteger(void *, const void *a, const void *b) { return a == b; }

TTF_HashTable *TTF_CreateHashTable(int buckets, TTF_HashFunction hash, TTF_KeyMatchFunction match,
                                   TTF_EntryFunction destroy, void *userdata) {
  // The count is one of buckets, not of entries: 5 is rounded up to 8, which take 6 entries before
  // the table grows.
  uint32_t count = buckets <= 0 ? 4 : std::bit_ceil(std::min(uint32_t(buckets), kMostBuckets));
  OwnedMemory<TTF_HashTable> table(AllocateRecord<TTF_HashTable>());
  OwnedMemory<TTF_HashItem> items(static_cast<TTF_HashItem *>(VYR_AllocateZeroedMemory(count, sizeof(TTF_HashItem))));
  if (!table || !items) return nullptr;
  *table = {items.Take(), hash, match, destroy, userdata, count - 1, 0, 0};
  return table.Take();
}

static uint32_t HashOf(const TTF_HashTable *table, const void *key) {
  // The factor is odd, so different hashes stay different, and consecutive numbers still get
  // different buckets while there are enough.
  return table->hash(table->userdata, key) * 0x9e3779b1;
}

static TTF_HashItem *Find(const TTF_HashTable *table, const void *key, uint32_t hash) {
  for (uint32_t i = hash, distance = 0; distance <= table->max_probe_len; ++i, ++distance) {
    TTF_HashItem *item = &table->buckets[i & table->hash_mask];
    if (!item->occupied || distance > item->probe_len) return nullptr;
    // Comparing the stored hashes first spares most calls of match.
    if (item->hash == hash && table->match(table->userdata, item->key, key)) return item;
  }
  return nullptr;
}

static void Place(TTF_HashTable *table, TTF_HashItem item) {
  item.probe_len = 0;
  for (uint32_t i = item.hash;; ++i, ++item.probe_len) {
    TTF_HashItem *there = &table->buckets[i & table->hash_mask];
    // On a tie the entry that is there stays. If a newcomer at distance 2 meets one at distance 1,
    // they swap, and the loop carries the other one on to distance 2.
    if (there->occupied && there->probe_len >= item.probe_len) continue;
    table->max_probe_len = std::max<uint32_t>(table->max_probe_len, item.probe_len);
    std::swap(*there, item);
    // What came out of the bucket was empty, so nobody is left to place. Counting the entry is up
    // to the caller, as MakeRoom places old ones again.
    if (!item.occupied) return;
  }
}

static bool MakeRoom(TTF_HashTable *table) {
  uint32_t count = table->hash_mask + 1;
  // About 85% may be filled, which leaves at least one bucket empty. The product needs 64 bits:
  // with the most buckets it is over 14 billion.
  if (table->num_occupied_slots + 1 <= uint64_t(count) * 217 / 256) return true;
  if (count == kMostBuckets) return VYR_SetError("The hash table is full");
  auto *grown = static_cast<TTF_HashItem *>(VYR_AllocateZeroedMemory(count * 2, sizeof(TTF_HashItem)));
  if (!grown) return false;
  OwnedMemory<TTF_HashItem> old(std::exchange(table->buckets, grown));
  table->hash_mask = count * 2 - 1;
  // Each entry gets a new distance under the wider mask, so the longest one is found anew by
  // Place.
  table->max_probe_len = 0;
  for (uint32_t i = 0; i < count; ++i) {
    if (old[i].occupied) Place(table, old[i]);
  }
  return true;
}

// Those behind it, which are not at home, move up.
static void Delete(TTF_HashTable *table, TTF_HashItem *item) {
  // The entry is still in its bucket here, so destroy must not change the table.
  if (table->destroy) table->destroy(table->userdata, item->key, item->value);
  --table->num_occupied_slots;
  for (uint32_t i = uint32_t(item - table->buckets);;) {
    TTF_HashItem *hole = &table->buckets[i & table->hash_mask], *next = &table->buckets[++i & table->hash_mask];
    if (!next->occupied || !next->probe_len) {
      *hole = {};
      return;
    }
    *hole = *next;
    --hole->probe_len;
  }
}

bool TTF_InsertIntoHashTable(TTF_HashTable *table, const void *key, const void *value, bool replace) {
  if (!table) return InvalidParameter("table");
  uint32_t hash = HashOf(table, key);
  if (TTF_HashItem *old = Find(table, key, hash)) {
    if (!replace) return VYR_SetError("key already exists and replace is disabled");
    // This frees one place, so MakeRoom has nothing to do after it and a replacement can't fail
    // for lack of memory.
    Delete(table, old);
  }
  if (!MakeRoom(table)) return false;
  Place(table, {key, value, hash, 1, 0});
  ++table->num_occupied_slots;
  return true;
}

bool TTF_FindInHashTable(const TTF_HashTable *table, const void *key, const void **value) {
  if (!table) {
    if (value) *value = nullptr;
    return InvalidParameter("table");
  }
  const TTF_HashItem *item = Find(table, key, HashOf(table, key));
  if (item && value) *value = item->value;
  return item != nullptr;
}

bool TTF_RemoveFromHashTable(TTF_HashTable *table, const void *key) {
  if (!table) return InvalidParameter("table");
  TTF_HashItem *item = Find(table, key, HashOf(table, key));
  if (item) Delete(table, item);
  return item != nullptr;
}

void TTF_ClearHashTable(TTF_HashTable *table) {
  if (!table) return;
  for (uint32_t i = 0; i <= table->hash_mask; ++i) {
    // The bucket is emptied before destroy sees the entry. The array keeps its size for new
    // entries.
    TTF_HashItem item = std::exchange(table->buckets[i], {});
    if (item.occupied && table->destroy) table->destroy(table->userdata, item.key, item.value);
  }
  table->num_occupied_slots = 0;
}

void TTF_DestroyHashTable(TTF_HashTable *table) {
  if (!table) return;
  TTF_ClearHashTable(table);
  VYR_FreeMemory(table->buckets);
  VYR_FreeMemory(table);
}
