// Sorting beside qsort.
#include <vyr3/vyr3.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "bench.h"

// Sorts the same random elements with VYR_Sort and qsort, for several counts and element sizes.
// CompareSorts writes a key at the start of each element, and both sides sort through the same
// CompareNumbers.
template <class T>
struct Record {
  T key;
  char rest[32 - sizeof(T)];
};

template <class T>
static int CompareNumbers(const void *a, const void *b) {
  T x = *static_cast<const T *>(a), y = *static_cast<const T *>(b);
  // Gives -1, 0 or 1, as 5 and 7 give 0 - 1. A plain difference could overflow or not fit an int.
  return (x > y) - (x < y);
}

template <class T>
static void CompareSorts(const char *kind, size_t size, size_t count) {
  std::mt19937 random(1);
  std::vector<char> elements(size * count), work;
  for (size_t i = 0; i < count; ++i) {
    T key = T(random());
    memcpy(&elements[i * size], &key, sizeof key);
  }
  work = elements;
  std::string name = std::to_string(count) + ' ' + kind;
  // Without this, each run after the first would sort sorted data. Both sides pay for the copy.
  auto restore = [&] { memcpy(work.data(), elements.data(), work.size()); };
  Compare(
      name.c_str(), [&] { restore(), VYR_Sort(work.data(), count, size, CompareNumbers<T>); }, "qsort",
      [&] { restore(), qsort(work.data(), count, size, CompareNumbers<T>); });
}

int main() {
  for (size_t count : {10, 1000, 100000}) {
    CompareSorts<int32_t>("integers", 4, count);
    CompareSorts<uint64_t>("addresses", 8, count);
    CompareSorts<int32_t>("records of 32 bytes", 32, count);
    CompareSorts<int32_t>("records of 100 bytes", 100, count);
  }
}
