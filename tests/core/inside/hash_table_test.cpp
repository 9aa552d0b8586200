// The general map, beside the standard library's.
#include "core/hash_table.h"
#include "frame/opener.h"

#include <gtest/gtest.h>
#include <vyr3/error.h>

#include <cstring>
#include <map>
#include <random>
#include <thread>
#include <vector>

using Model = std::map<uintptr_t, uintptr_t>;

// A destroy callback that checks that each item leaves once.
static void Leave(void *userdata, const void *key, const void *value) {
  auto *present = static_cast<std::multimap<uintptr_t, uintptr_t> *>(userdata);
  for (auto [item, end] = present->equal_range(FromHash(key)); item != end; ++item) {
    if (item->second == FromHash(value)) return void(present->erase(item));
  }
  ADD_FAILURE() << FromHash(key) << " left twice";
}

static uint32_t Collide(void *, const void *key) { return uint32_t(FromHash(key) % 3); }

static Model Contents(const VYR_HashTable *table) {
  Model contents;
  auto collect = [](void *userdata, const VYR_HashTable *, const void *key, const void *value) {
    return static_cast<Model *>(userdata)->emplace(FromHash(key), FromHash(value)).second;
  };
  VYR_IterateHashTable(table, collect, &contents);
  return contents;
}

TEST(HashTable, DoesWhatAMapDoes) {
  for (VYR_HashCallback hash : {VYR_HashID, VYR_HashPointer, Collide}) {
    std::minstd_rand random(7);
    std::multimap<uintptr_t, uintptr_t> present;
    VYR_HashTable *table = VYR_CreateHashTable(3, false, hash, VYR_KeyMatchID, Leave, &present);
    Model model;
    for (int step = 0; step < 20000; ++step) {
      uintptr_t key = random() % (step < 10000 ? 200 : 20), value = random();
      const void *found;
      switch (random() % 3) {
        case 0: {
          bool replace = random() & 1, fits = replace || !model.count(key);
          if (fits) present.emplace(key, value), model[key] = value;
          ASSERT_EQ(VYR_InsertIntoHashTable(table, HashNumber(key), HashNumber(value), replace), fits);
          ASSERT_TRUE(fits || !strcmp(VYR_GetError(), "key already exists and replace is disabled"));
          break;
        }
        case 1:
          ASSERT_EQ(VYR_RemoveFromHashTable(table, HashNumber(key)), model.erase(key));
          break;
        default:
          ASSERT_EQ(VYR_FindInHashTable(table, HashNumber(key), &found), model.count(key));
          ASSERT_EQ(FromHash(found), model.count(key) ? model[key] : 0);
      }
      ASSERT_EQ(present.size(), model.size());
      ASSERT_TRUE(step % 500 || Contents(table) == model);
    }
    EXPECT_FALSE(VYR_HashTableEmpty(table));
    VYR_ClearHashTable(table);
    EXPECT_TRUE(VYR_HashTableEmpty(table));
    present.emplace(1, 2);
    VYR_InsertIntoHashTable(table, HashNumber(1), HashNumber(2), false);
    VYR_DestroyHashTable(table);
    EXPECT_TRUE(present.empty());
  }
}

TEST(HashTable, HashesStringsAsStoredDataExpects) {
  EXPECT_EQ(VYR_HashString(nullptr, ""), 5381u);
  EXPECT_EQ(VYR_HashString(nullptr, "\xFF"), 5381u * 33 ^ 0xFF);
  EXPECT_TRUE(VYR_KeyMatchString(nullptr, "a", std::string("a").c_str()));
  EXPECT_FALSE(VYR_KeyMatchString(nullptr, "a", nullptr));
}

TEST(HashTable, ThreadsMayShareOne) {
  VYR_HashTable *table = VYR_CreateHashTable(0, true, VYR_HashID, VYR_KeyMatchID, nullptr, nullptr);
  std::vector<std::thread> threads;
  Opener *opener = current_opener;
  for (uintptr_t i = 0; i < 4; ++i) {
    threads.emplace_back([=] {
      OpenerScope scope(opener);
      const void *value;
      for (uintptr_t n = 0; n < 1000; ++n) {
        EXPECT_TRUE(VYR_InsertIntoHashTable(table, HashNumber(4 * n + i), HashNumber(n), false));
        EXPECT_TRUE(VYR_FindInHashTable(table, HashNumber(n + i), &value) || !value);
        EXPECT_TRUE(!(n & 1) || VYR_RemoveFromHashTable(table, HashNumber(4 * n + i)));
      }
    });
  }
  for (std::thread &thread : threads) thread.join();
  EXPECT_EQ(Contents(table).size(), 2000u);
  VYR_DestroyHashTable(table);
}
