// The general map: open addressing, where an item that is far from its home pushes a nearer one on (Robin Hood), and
// a removal moves the followers back. Threads: see thread_safe.
#include "hash_table.h"

#include <vyr3/hash.h>
#include <vyr3/memory.h>
#include <vyr3/mutex.h>

#include <atomic>
#include <bit>
#include <cstring>

#include "base/errors.h"
#include "base/owner.h"
#include "system/lock_p.h"

struct Item {
  const void *key, *value;
  uint32_t hash;    // mixed
  uint32_t probes;  // 0: a free bucket, else 1 + the distance from the item's home
};

// One item's place. Readers without a lock may see it change.
class Bucket {
 public:
  Item Get() const {
    constexpr auto relaxed = std::memory_order_relaxed;
    return {key_.load(relaxed), value_.load(relaxed), hash_.load(relaxed), probes_.load(relaxed)};
  }
  void Set(const Item &item) {
    constexpr auto relaxed = std::memory_order_relaxed;
    key_.store(item.key, relaxed);
    value_.store(item.value, relaxed);
    hash_.store(item.hash, relaxed);
    probes_.store(item.probes, relaxed);
  }
  uint32_t Hash() const { return hash_.load(std::memory_order_relaxed); }
  uint32_t Probes() const { return probes_.load(std::memory_order_relaxed); }
  const void *Key() const { return key_.load(std::memory_order_relaxed); }

 private:
  std::atomic<const void *> key_, value_;
  std::atomic<uint32_t> hash_, probes_;
};

struct BucketArray {
  BucketArray *older;  // a shared table keeps outgrown arrays, since somebody may still read them
  uint32_t mask;       // capacity - 1
  Bucket buckets[];
};

struct VYR_HashTable {
  VYR_RWLock *lock;  // null in a table that its owner guards
  std::atomic<BucketArray *> array;
  VYR_HashCallback hash;
  VYR_HashMatchCallback match;
  VYR_HashDestroyCallback destroy;
  void *userdata;
  uint32_t longest;  // the most probes since the last growth
  uint32_t count;
  std::atomic<uint32_t> changes;  // odd while a shared table is being changed
};

constexpr uint32_t kDefaultCapacity = 4, kLargestCapacity = 0x4000000;

static BucketArray *Array(const VYR_HashTable *table) { return table->array.load(std::memory_order_relaxed); }

namespace {
// Around each change of the buckets, so that readers without a lock notice it. Not around callbacks.
class Change {
 public:
  explicit Change(VYR_HashTable *table) : changes_(table->changes) {
    changes_.store(changes_.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
    std::atomic_thread_fence(std::memory_order_release);
  }
  ~Change() { changes_.store(changes_.load(std::memory_order_relaxed) + 1, std::memory_order_release); }
  Change(const Change &) = delete;

 private:
  std::atomic<uint32_t> &changes_;
};
}  // namespace

static BucketArray *CreateArray(uint32_t capacity) {
  size_t size = sizeof(BucketArray) + size_t(capacity) * sizeof(Bucket);
  auto *array = static_cast<BucketArray *>(VYR_AllocateZeroedMemory(1, size));
  if (array) array->mask = capacity - 1;
  return array;
}

VYR_HashTable *VYR_CreateHashTable(int capacity, bool thread_safe, VYR_HashCallback hash, VYR_HashMatchCallback match,
                                   VYR_HashDestroyCallback destroy, void *userdata) {
  uint32_t buckets = capacity <= 0 ? kDefaultCapacity : std::bit_ceil(uint32_t(capacity));
  if (buckets > kLargestCapacity) buckets = kLargestCapacity;
  auto *table = AllocateRecord<VYR_HashTable>();
  if (!table) return nullptr;
  BucketArray *array = CreateArray(buckets);
  if (array && thread_safe) table->lock = VYR_CreateRWLock();
  if (!array || (thread_safe && !table->lock)) {
    VYR_FreeMemory(array);
    VYR_FreeMemory(table);
    return nullptr;
  }
  table->array.store(array, std::memory_order_relaxed);
  table->hash = hash;
  table->match = match;
  table->destroy = destroy;
  table->userdata = userdata;
  return table;
}

static void DestroyItems(VYR_HashTable *table) {
  if (!table->destroy) return;
  BucketArray *array = Array(table);
  for (uint32_t i = 0; i <= array->mask; ++i) {
    Item item = array->buckets[i].Get();
    if (item.probes) table->destroy(table->userdata, item.key, item.value);
  }
}

void VYR_DestroyHashTable(VYR_HashTable *table) {
  if (!table) return;
  DestroyItems(table);
  VYR_DestroyRWLock(table->lock);
  for (BucketArray *array = Array(table); array;) {
    BucketArray *older = array->older;
    VYR_FreeMemory(array);
    array = older;
  }
  VYR_FreeMemory(table);
}

void VYR_ClearHashTable(VYR_HashTable *table) {
  if (!table) return;
  WriteLock lock(table->lock);
  DestroyItems(table);
  Change change(table);
  BucketArray *array = Array(table);
  for (uint32_t i = 0; i <= array->mask; ++i) array->buckets[i].Set({});
  table->count = 0;
}

static uint32_t MixedHash(const VYR_HashTable *table, const void *key) {
  uint32_t hash = table->hash(table->userdata, key) * 0x9E3779B1u;
  return hash ^ hash >> 16;  // buckets are chosen by the low bits
}

static Bucket *Find(const VYR_HashTable *table, const void *key, uint32_t hash) {
  BucketArray *array = Array(table);
  uint32_t i = hash & array->mask;
  for (uint32_t probes = 1; probes <= table->longest; ++probes, i = (i + 1) & array->mask) {
    Bucket *bucket = &array->buckets[i];
    if (!bucket->Probes()) return nullptr;
    if (bucket->Hash() == hash && table->match(table->userdata, bucket->Key(), key)) return bucket;
    if (bucket->Probes() < probes) return nullptr;  // the key would have pushed this item on
  }
  return nullptr;
}

// There must be a free bucket.
static void Place(VYR_HashTable *table, BucketArray *array, Item item) {
  item.probes = 1;
  for (uint32_t i = item.hash & array->mask;; i = (i + 1) & array->mask, ++item.probes) {
    Item resident = array->buckets[i].Get();
    if (resident.probes >= item.probes) continue;
    if (item.probes > table->longest) table->longest = item.probes;
    array->buckets[i].Set(item);
    if (!resident.probes) return;
    item = resident;
  }
}

static bool Grow(VYR_HashTable *table, uint32_t capacity) {
  BucketArray *old = Array(table), *grown = CreateArray(capacity);
  if (!grown) return false;
  table->longest = 0;
  for (uint32_t i = 0; i <= old->mask; ++i) {
    Item item = old->buckets[i].Get();
    if (item.probes) Place(table, grown, item);
  }
  if (table->lock) grown->older = old;
  table->array.store(grown, std::memory_order_release);
  if (!table->lock) VYR_FreeMemory(old);
  return true;
}

// Room for so many more items, with at most 217/256 of the buckets in use.
static bool MakeRoom(VYR_HashTable *table, uint32_t more) {
  const uint32_t old_capacity = Array(table)->mask + 1;
  uint64_t capacity = old_capacity;
  while (capacity < kLargestCapacity && uint64_t(table->count) + more > capacity * 217 / 256) capacity *= 2;
  if (old_capacity >= kLargestCapacity) return false;
  return capacity == old_capacity || Grow(table, uint32_t(capacity));
}

// Its followers move one bucket back, up to one that is at home.
static void TakeOut(BucketArray *array, Bucket *bucket) {
  for (uint32_t free = uint32_t(bucket - array->buckets);;) {
    uint32_t next = (free + 1) & array->mask;
    Item follower = array->buckets[next].Get();
    if (follower.probes < 2) return array->buckets[free].Set({});
    --follower.probes;
    array->buckets[free].Set(follower);
    free = next;
  }
}

// Removes an item; with another one, that takes its place. The destroy callback finds the table whole.
static void Remove(VYR_HashTable *table, Bucket *bucket, const Item *replacement) {
  Item old = bucket->Get();
  {
    Change change(table);
    TakeOut(Array(table), bucket);
    if (replacement)
      Place(table, Array(table), *replacement);
    else
      --table->count;
  }
  if (table->destroy) table->destroy(table->userdata, old.key, old.value);
}

bool VYR_InsertIntoHashTable(VYR_HashTable *table, const void *key, const void *value, bool replace) {
  if (!table) return InvalidParameter("table");
  WriteLock lock(table->lock);
  Item item = {key, value, MixedHash(table, key), 1};
  if (Bucket *bucket = Find(table, key, item.hash)) {
    if (!replace) return VYR_SetError("key already exists and replace is disabled");
    Remove(table, bucket, &item);
    return true;
  }
  if (!MakeRoom(table, 1)) return false;
  Change change(table);
  Place(table, Array(table), item);
  ++table->count;
  return true;
}

bool VYR_MakeRoomInHashTable(VYR_HashTable *table, uint32_t count) {
  WriteLock lock(table->lock);
  return MakeRoom(table, count);
}

bool VYR_RemoveFromHashTable(VYR_HashTable *table, const void *key) {
  if (!table) return InvalidParameter("table");
  WriteLock lock(table->lock);
  Bucket *bucket = Find(table, key, MixedHash(table, key));
  if (bucket) Remove(table, bucket, nullptr);
  return bucket;
}

// Looks without a lock for a key that only its own value matches. False when a change came in between.
static bool Glance(const VYR_HashTable *table, const void *key, uint32_t hash, Item *found) {
  uint32_t before = table->changes.load(std::memory_order_acquire);
  if (before & 1) return false;
  *found = {};
  BucketArray *array = table->array.load(std::memory_order_acquire);
  for (uint32_t probes = 1, i = hash & array->mask; probes <= array->mask + 1; ++probes, i = (i + 1) & array->mask) {
    const Bucket &bucket = array->buckets[i];
    if (bucket.Key() == key && bucket.Probes()) {
      *found = bucket.Get();
      break;
    }
    if (bucket.Probes() < probes) break;
  }
  std::atomic_thread_fence(std::memory_order_acquire);
  return table->changes.load(std::memory_order_relaxed) == before;
}

static bool MatchesValuesOnly(const VYR_HashTable *table) {
  return table->match == VYR_KeyMatchPointer || table->match == VYR_KeyMatchID;
}

bool VYR_FindInHashTable(const VYR_HashTable *table, const void *key, const void **value) {
  if (value) *value = nullptr;
  if (!table) return InvalidParameter("table");
  uint32_t hash = MixedHash(table, key);
  Item item = {};
  if (!table->lock || !MatchesValuesOnly(table) || !Glance(table, key, hash, &item)) {
    ReadLock lock(table->lock);
    const Bucket *bucket = Find(table, key, hash);
    item = bucket ? bucket->Get() : Item();
  }
  if (value) *value = item.value;
  return item.probes;
}

bool VYR_HashTableEmpty(const VYR_HashTable *table) {
  if (!table) return InvalidParameter("table");
  ReadLock lock(table->lock);
  return !table->count;
}

bool VYR_IterateHashTable(const VYR_HashTable *table, VYR_HashIterateCallback callback, void *userdata) {
  if (!table) return InvalidParameter("table");
  if (!callback) return InvalidParameter("callback");
  ReadLock lock(table->lock);
  const BucketArray *array = Array(table);
  for (uint32_t i = 0; i <= array->mask; ++i) {
    Item item = array->buckets[i].Get();
    if (item.probes && !callback(userdata, table, item.key, item.value)) break;
  }
  return true;
}

uint32_t VYR_HashPointer(void *, const void *key) { return VYR_ComputeMurmur3(&key, sizeof key, 0); }
bool VYR_KeyMatchPointer(void *, const void *a, const void *b) { return a == b; }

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

void VYR_DestroyHashKey(void *, const void *key, const void *) { VYR_FreeMemory(const_cast<void *>(key)); }
void VYR_DestroyHashValue(void *, const void *, const void *value) { VYR_FreeMemory(const_cast<void *>(value)); }
