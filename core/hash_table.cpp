// The general map: open addressing, where an item that is far from its home pushes a nearer one on (Robin Hood), and
// a removal moves the followers back. Threads: see thread_safe.
#include "hash_table.h"

#include <vyr3/hash.h>
#include <vyr3/memory.h>
#include <vyr3/mutex.h>

#include <bit>
#include <cstring>

#include "base/errors.h"
#include "base/owner.h"

// Stores key and value pointers in an array whose capacity is a power of two, so hash & mask gives
// an item's home. The public functions take the lock if there is one, mix the hash and search with
// Find. A new item then goes through MakeRoom and Place, and a removed one through TakeOut, which
// closes the gap so that later searches do not stop early. The hash, match and destroy callbacks
// run while that lock is held.
struct Bucket {
  const void *key, *value;
  uint32_t hash;          // mixed
  uint32_t occupied : 1;  // a free bucket is all zeros
  uint32_t distance : 31;  // from the item's home
};

// longest_distance is never below the distance of a stored item, and Find relies on that. Removing
// and clearing leave it as it is, which can only lengthen a search.
struct VYR_HashTable {
  VYR_RWLock *lock;  // null in a table that its owner guards
  Bucket *buckets;
  VYR_HashCallback hash;
  VYR_HashMatchCallback match;
  VYR_HashDestroyCallback destroy;
  void *userdata;
  uint32_t mask;              // capacity - 1
  uint32_t longest_distance;  // since the last growth
  uint32_t count;
};

constexpr uint32_t kDefaultCapacity = 4, kLargestCapacity = 0x4000000;

namespace {
// Holds the lock for reading until the scope ends, on each way out. A table without a lock passes
// through.
class ReadLock {
 public:
  explicit ReadLock(const VYR_HashTable *table) : lock_(table->lock) {
    if (lock_) VYR_LockRWLockForReading(lock_);
  }
  ~ReadLock() {
    if (lock_) VYR_UnlockRWLock(lock_);
  }

 private:
  VYR_RWLock *lock_;
};

class WriteLock {
 public:
  explicit WriteLock(const VYR_HashTable *table) : lock_(table->lock) {
    if (lock_) VYR_LockRWLockForWriting(lock_);
  }
  ~WriteLock() {
    if (lock_) VYR_UnlockRWLock(lock_);
  }

 private:
  VYR_RWLock *lock_;
};
}  // namespace

// capacity counts buckets, not items, and is rounded up to a power of two: 100 gives 128, which
// hold 108 items before the table grows. Zero or less gives 4.
VYR_HashTable *VYR_CreateHashTable(int capacity, bool thread_safe, VYR_HashCallback hash, VYR_HashMatchCallback match,
                                   VYR_HashDestroyCallback destroy, void *userdata) {
  uint32_t buckets = capacity <= 0 ? kDefaultCapacity : std::bit_ceil(uint32_t(capacity));
  if (buckets > kLargestCapacity) buckets = kLargestCapacity;
  // count and longest_distance are not set below, so the record has to arrive zeroed.
  auto *table = AllocateRecord<VYR_HashTable>();
  if (!table) return nullptr;
  table->buckets = static_cast<Bucket *>(VYR_AllocateZeroedMemory(buckets, sizeof(Bucket)));
  if (table->buckets && thread_safe) table->lock = VYR_CreateRWLock();
  if (!table->buckets || (thread_safe && !table->lock)) {
    VYR_FreeMemory(table->buckets);
    VYR_FreeMemory(table);
    return nullptr;
  }
  table->hash = hash;
  table->match = match;
  table->destroy = destroy;
  table->userdata = userdata;
  table->mask = buckets - 1;
  return table;
}

static void DestroyItems(VYR_HashTable *table) {
  if (!table->destroy) return;
  for (uint32_t i = 0; i <= table->mask; ++i) {
    const Bucket &bucket = table->buckets[i];
    if (bucket.occupied) table->destroy(table->userdata, bucket.key, bucket.value);
  }
}

// Takes no lock, so no other thread may still be using the table.
void VYR_DestroyHashTable(VYR_HashTable *table) {
  if (!table) return;
  DestroyItems(table);
  VYR_DestroyRWLock(table->lock);
  VYR_FreeMemory(table->buckets);
  VYR_FreeMemory(table);
}

void VYR_ClearHashTable(VYR_HashTable *table) {
  if (!table) return;
  WriteLock lock(table);
  DestroyItems(table);
  memset(table->buckets, 0, (size_t(table->mask) + 1) * sizeof(Bucket));
  table->count = 0;
}

// Multiplying by an odd number modulo 2^32 is reversible, so different hashes stay different.
// Buckets keep this mixed value, and Find must be given it too.
static uint32_t MixedHash(const VYR_HashTable *table, const void *key) {
  return table->hash(table->userdata, key) * 0x9E3779B1u;
}

// The caller holds the lock. The search starts at the home and wraps at the end: with 8 buckets
// and home 6 it looks at 6, 7, 0. The stored hashes are compared first, so match runs only where
// they are equal.
static Bucket *Find(const VYR_HashTable *table, const void *key, uint32_t hash) {
  uint32_t i = hash & table->mask;
  for (uint32_t distance = 0; distance <= table->longest_distance; ++distance, i = (i + 1) & table->mask) {
    Bucket *bucket = &table->buckets[i];
    if (!bucket->occupied) return nullptr;
    if (bucket->hash == hash && table->match(table->userdata, bucket->key, key)) return bucket;
    if (bucket->distance < distance) return nullptr;  // the key would have pushed this item on
  }
  return nullptr;
}

// There must be a free bucket.
static void Place(VYR_HashTable *table, Bucket item) {
  // Grow passes buckets that still carry their distance from the smaller table.
  item.distance = 0;
  for (uint32_t i = item.hash & table->mask;; i = (i + 1) & table->mask, ++item.distance) {
    Bucket *bucket = &table->buckets[i];
    // At equal distance the resident stays. An item at distance 2 that meets one at distance 1
    // takes its bucket, and the loop carries the other on to the next bucket at distance 2.
    if (bucket->occupied && bucket->distance >= item.distance) continue;
    if (item.distance > table->longest_distance) table->longest_distance = item.distance;
    Bucket resident = *bucket;
    *bucket = item;
    if (!resident.occupied) return;
    item = resident;
  }
}

static bool Grow(VYR_HashTable *table) {
  uint32_t old_capacity = table->mask + 1;
  Bucket *old = table->buckets;
  auto *grown = static_cast<Bucket *>(VYR_AllocateZeroedMemory(size_t(old_capacity) * 2, sizeof(Bucket)));
  // Nothing has changed yet, so the table stays usable when memory runs out.
  if (!grown) return false;
  table->buckets = grown;
  // Must be set before Place runs, as homes depend on it: hash 13 has home 5 under mask 7, but 13
  // under mask 15. The stored hashes serve again, without the callback.
  table->mask = old_capacity * 2 - 1;
  table->longest_distance = 0;
  for (uint32_t i = 0; i < old_capacity; ++i) {
    if (old[i].occupied) Place(table, old[i]);
  }
  VYR_FreeMemory(old);
  return true;
}

// Room for one more item, with at most 217/256 of the buckets in use.
static bool MakeRoom(VYR_HashTable *table) {
  // 64 bits, because capacity * 217 passes 2^32 in large tables. With 4 buckets the limit is 4 *
  // 217 / 256 = 3, so a fourth item makes the table grow.
  uint64_t capacity = uint64_t(table->mask) + 1;
  if (capacity >= kLargestCapacity) return false;
  return table->count + 1 <= capacity * 217 / 256 || Grow(table);
}

// The old item leaves before its destroy callback runs, which then finds the table whole.
static void ReplaceItem(VYR_HashTable *table, Bucket *bucket, const void *key, const void *value) {
  const void *old_key = bucket->key, *old_value = bucket->value;
  bucket->key = key;
  bucket->value = value;
  if (table->destroy) table->destroy(table->userdata, old_key, old_value);
}

bool VYR_InsertIntoHashTable(VYR_HashTable *table, const void *key, const void *value, bool replace) {
  if (!table) return InvalidParameter("table");
  WriteLock lock(table);
  uint32_t hash = MixedHash(table, key);
  // Place does not look for duplicates, so this search has to come first. If replace is false, the
  // old item stays and the new key and value are not stored.
  if (Bucket *bucket = Find(table, key, hash)) {
    if (!replace) return VYR_SetError("key already exists and replace is disabled");
    ReplaceItem(table, bucket, key, value);
    return true;
  }
  if (!MakeRoom(table)) return false;
  Place(table, {key, value, hash, 1, 0});
  ++table->count;
  return true;
}

// value becomes null first, so a miss leaves no stale pointer; the result tells a miss from a
// stored null. The lock covers the search, not the caller's later use of the value.
bool VYR_FindInHashTable(const VYR_HashTable *table, const void *key, const void **value) {
  if (value) *value = nullptr;
  if (!table) return InvalidParameter("table");
  ReadLock lock(table);
  const Bucket *bucket = Find(table, key, MixedHash(table, key));
  if (bucket && value) *value = bucket->value;
  return bucket;
}

// Moves the followers back by one until a free bucket or an item in its own home. If bucket 3 is
// emptied and 4 and 5 hold distances 1 and 2, these move to 3 and 4 with distances 0 and 1, and 5
// becomes free.
static void TakeOut(VYR_HashTable *table, Bucket *bucket) {
  uint32_t free = uint32_t(bucket - table->buckets);
  for (;;) {
    uint32_t next = (free + 1) & table->mask;
    const Bucket &follower = table->buckets[next];
    if (!follower.occupied || !follower.distance) break;
    table->buckets[free] = follower;
    --table->buckets[free].distance;
    free = next;
  }
  table->buckets[free] = {};
  --table->count;
}

bool VYR_RemoveFromHashTable(VYR_HashTable *table, const void *key) {
  if (!table) return InvalidParameter("table");
  WriteLock lock(table);
  Bucket *bucket = Find(table, key, MixedHash(table, key));
  if (!bucket) return false;
  // A copy, since TakeOut may put a follower into this bucket. The destroy callback then runs on a
  // table that is whole again.
  Bucket item = *bucket;
  TakeOut(table, bucket);
  if (table->destroy) table->destroy(table->userdata, item.key, item.value);
  return true;
}

bool VYR_HashTableEmpty(const VYR_HashTable *table) {
  if (!table) return InvalidParameter("table");
  ReadLock lock(table);
  return !table->count;
}

// A callback that removes its own item against the rule does no harm: the next one has moved into the same bucket.
bool VYR_IterateHashTable(const VYR_HashTable *table, VYR_HashIterateCallback callback, void *userdata) {
  if (!table) return InvalidParameter("table");
  if (!callback) return InvalidParameter("callback");
  ReadLock lock(table);
  for (uint32_t i = 0; i <= table->mask;) {
    const Bucket bucket = table->buckets[i];
    if (bucket.occupied && !callback(userdata, table, bucket.key, bucket.value)) break;
    // A changed key means that the bucket has something new, so it is visited again. If it was
    // emptied instead, the next round steps over it.
    if (!bucket.occupied || table->buckets[i].key == bucket.key) ++i;
  }
  return true;
}

// Hashes the bytes of the pointer itself, not what it points to.
uint32_t VYR_HashPointer(void *, const void *key) { return VYR_ComputeMurmur3(&key, sizeof key, 0); }
bool VYR_KeyMatchPointer(void *, const void *a, const void *b) { return a == b; }

// Needs a string that ends in zero, not null. Unsigned bytes give the same hash whether or not
// char is signed. "a" gives 5381 * 33 ^ 97 = 177604.
uint32_t VYR_HashString(void *, const void *key) {
  uint32_t hash = 5381;
  for (auto *byte = static_cast<const unsigned char *>(key); *byte; ++byte) hash = hash * 33 ^ *byte;
  return hash;
}
bool VYR_KeyMatchString(void *, const void *a, const void *b) {
  if (a == b) return true;
  return a && b && !strcmp(static_cast<const char *>(a), static_cast<const char *>(b));
}

uint32_t VYR_HashID(void *, const void *key) { return uint32_t(FromHash(key)); }
bool VYR_KeyMatchID(void *, const void *a, const void *b) { return a == b; }

void VYR_DestroyHashKeyAndValue(void *, const void *key, const void *value) {
  VYR_DestroyHashKey(nullptr, key, value);
  VYR_DestroyHashValue(nullptr, key, value);
}
void VYR_DestroyHashKey(void *, const void *key, const void *) { VYR_FreeMemory(const_cast<void *>(key)); }
void VYR_DestroyHashValue(void *, const void *, const void *value) { VYR_FreeMemory(const_cast<void *>(value)); }
