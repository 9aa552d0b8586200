// Sorting and searching.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

// The order that the documented partition gives, written down plainly: equal elements end where it puts them.
struct PlainSort {
  std::vector<uint32_t> &a;
  static int Key(uint32_t x) { return int(x >> 16); }  // the rest tells equal elements apart
  // Keys have 16 bits, so the difference fits an int and its sign is right.
  int Compare(long i, long j) const { return Key(a[i]) - Key(a[j]); }

  // Returns an index and moves nothing. For keys 5, 9, 7 it finds i below j, j above k and i below
  // k, so k is the median.
  long Median(long i, long j, long k) const {
    if (Compare(i, j) < 0) return Compare(j, k) < 0 ? j : Compare(i, k) < 0 ? k : i;
    return Compare(j, k) > 0 ? j : Compare(i, k) > 0 ? k : i;
  }
  // Leaves ranges of up to 12 elements for Sort to finish. Up to 41 elements, the ends and the
  // middle are put in order and the middle is the pivot; from 42 on it is the median of three
  // medians, found without moving anything.
  void Quick(long first, long last) {
    if (last - first < 12) return;
    long span = last - first, middle = first + span / 2, d = span / 8, pivot = middle;
    if (span > 40) {
      pivot = Median(Median(first, first + d, first + 2 * d), Median(middle - d, middle, middle + d),
                     Median(last - 2 * d, last - d, last));
    } else {
      if (Compare(first, middle) > 0) std::swap(a[first], a[middle]);
      if (Compare(middle, last) > 0) {
        std::swap(a[middle], a[last]);
        if (Compare(first, middle) > 0) std::swap(a[first], a[middle]);
      }
    }
    // Copied, since the swaps below can move the pivot element.
    int key = Key(a[pivot]);
    long left = first, right = last;
    // Both scans also stop at keys equal to the pivot's, and these are swapped too, which decides
    // where equal elements end. The pivot, and later the swapped elements, keep the scans inside
    // the range.
    while (left <= right) {
      while (Key(a[left]) < key) ++left;
      while (key < Key(a[right])) --right;
      if (left <= right) std::swap(a[left++], a[right--]);
    }
    Quick(first, right);
    Quick(left, last);
  }
  void Sort() {
    Quick(0, long(a.size()) - 1);
    // After Quick the smallest key lies within the first 12 places. The downward search takes the
    // last of several equal ones unless a[0] is as small: keys 2, 1, 1 choose index 2, and the
    // swap reverses the two ones.
    long smallest = 0;
    for (long i = std::min<long>(long(a.size()) - 1, 11); i > 0; --i)
      if (Compare(i, smallest) < 0) smallest = i;
    std::swap(a[0], a[smallest]);
    std::stable_sort(a.begin(), a.end(), [](uint32_t x, uint32_t y) { return Key(x) < Key(y); });
  }
};

static int calls;

// Elements of any size begin with the 32 bits that are compared.
static int CompareKeys(const void *a, const void *b) {
  ++calls;
  uint32_t x, y;
  // Copied as bytes, since the elements can lie at odd addresses.
  memcpy(&x, a, 4), memcpy(&y, b, 4);
  return PlainSort::Key(x) - PlainSort::Key(y);
}
static int CompareWithContext(void *userdata, const void *a, const void *b) {
  return *static_cast<int *>(userdata) * CompareKeys(a, b);
}

TEST(Sort, PutsEqualElementsWhereThePartitionDoes) {
  std::mt19937 random(3);
  // 12 elements are not partitioned and 13 are; 41 use the median of three and 42 that of nine.
  for (size_t count : {0, 1, 2, 5, 12, 13, 14, 40, 41, 42, 100, 1000, 5000})
    for (uint32_t kinds : {1u, 3u, 50u, 30000u})
      for (size_t size : {4, 6, 8, 12, 16, 20, 100, 200}) {
        std::vector<uint32_t> keys(count);
        // The index in the low half makes equal keys distinguishable: remainder 2 at index 5 gives
        // 0x20005.
        for (size_t i = 0; i < count; ++i) keys[i] = random() % kinds << 16 | uint32_t(i);
        std::vector<uint8_t> elements(count * size + 1, 7);
        // Elements of size 6 start one byte off, for which the vector has its extra byte.
        uint8_t *base = elements.data() + (size % 4 ? 1 : 0);
        for (size_t i = 0; i < count; ++i) {
          // The bytes after the key repeat its lowest byte, so the check below sees whether the
          // whole element moved with its key.
          memset(base + i * size, int(keys[i] & 0xFF), size);
          memcpy(base + i * size, &keys[i], 4);
        }
        if (count) PlainSort{keys}.Sort();
        VYR_Sort(base, count, size, CompareKeys);
        for (size_t i = 0; i < count; ++i) {
          uint32_t key;
          memcpy(&key, base + i * size, 4);
          ASSERT_EQ(key, keys[i]) << count << " of size " << size << " at " << i;
          ASSERT_EQ(base[i * size + size - 1], size == 4 ? base[i * size + 3] : key & 0xFF);
        }
      }
}

TEST(Sort, TakesOrderedInputInItsStride) {
  for (int direction : {1, -1}) {
    std::vector<uint32_t> keys(30000);
    for (size_t i = 0; i < keys.size(); ++i) keys[i] = uint32_t(i) << 16;
    calls = 0;
    VYR_SortWithContext(keys.data(), keys.size(), 4, CompareWithContext, &direction);
    // Allows 900,000 calls, where quadratic behaviour would take hundreds of millions.
    EXPECT_LT(calls, 30000 * 30);
    for (size_t i = 0; i < keys.size(); ++i) ASSERT_EQ(keys[i] >> 16, direction > 0 ? i : 29999 - i);
  }
}

TEST(Sort, NeedsNoMemory) {
  VYR_AllocateFunction allocate;
  VYR_AllocateZeroedFunction allocate_zeroed;
  VYR_ReallocateFunction reallocate;
  VYR_FreeFunction release;
  struct Record {
    uint32_t key;
    char rest[76];
  };
  std::vector<Record> records(500);
  // 7 and 500 share no factor, so each key from 0 to 499 occurs once; i = 72 gives 4.
  for (uint32_t i = 0; i < 500; ++i) records[i].key = i * 7 % 500 << 16;
  VYR_GetMemoryFunctions(&allocate, &allocate_zeroed, &reallocate, &release);
  VYR_SetMemoryFunctions([](size_t) -> void * { return nullptr; }, allocate_zeroed, reallocate, release);
  VYR_Sort(records.data(), records.size(), sizeof(Record), CompareKeys);
  // Restored before the assertions, which can leave the test early.
  VYR_SetMemoryFunctions(allocate, allocate_zeroed, reallocate, release);
  for (uint32_t i = 0; i < 500; ++i) ASSERT_EQ(records[i].key, i << 16);
}

// Comparisons of careless callers, with which a plain partition runs off the array.
TEST(Sort, StaysInsideWithAnyCompare) {
  const VYR_CompareCallback careless[] = {
      [](const void *, const void *) { return -1; }, [](const void *, const void *) { return 1; },
      [](const void *, const void *) { return rand() % 3 - 1; },
      [](const void *a, const void *b) { return *(const int *)a < *(const int *)b ? -1 : 1; }};
  for (auto compare : careless)
    for (int count = 1; count < 400; count += 13) {
      // One spare element at each end lies outside the range that is sorted.
      std::vector<int> numbers(count + 2);
      for (int i = 0; i < count + 2; ++i) numbers[i] = i % 5;
      std::vector<int> expected = numbers;
      VYR_Sort(&numbers[1], count, sizeof(int), compare);
      EXPECT_EQ(numbers.front(), expected.front());
      EXPECT_EQ(numbers.back(), expected.back());
      // Such comparisons promise no order, so the check is that the same numbers are still there.
      std::sort(numbers.begin(), numbers.end());
      std::sort(expected.begin(), expected.end());
      EXPECT_EQ(numbers, expected);
    }
}

TEST(Sort, BinarySearch) {
  for (uint32_t count = 0; count < 40; ++count) {
    std::vector<uint32_t> keys(count);
    for (uint32_t i = 0; i < count; ++i) keys[i] = (2 * i + 1) << 16;
    // Odd values are present, 5 at index 2; even ones fall before, between and after the keys.
    for (uint32_t i = 0; i <= 2 * count; ++i) {
      uint32_t key = i << 16;
      void *expected = i % 2 ? &keys[i / 2] : nullptr;
      ASSERT_EQ(VYR_BinarySearch(&key, keys.data(), count, 4, CompareKeys), expected);
      int direction = 1;
      ASSERT_EQ(VYR_BinarySearchWithContext(&key, keys.data(), count, 4, CompareWithContext, &direction), expected);
    }
  }
}
