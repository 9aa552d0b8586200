// Sorting and searching. Any thread.
#include <vyr3/sort.h>

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "base/owner.h"

// Ranges of up to this many elements are left to the insertion sort at the end.
static constexpr size_t kSmallRange = 12;

// Size is the size of an element when the compiler may know it, else 0. A compare that contradicts itself gives a wrong
// order but never leaves the array.
template <size_t Size, class Compare>
class Sorter {
 public:
  // last_ is the last element itself, not the place behind it, so count must be at least 1.
  // SortWith turns away anything below 2.
  Sorter(void *base, size_t count, size_t size, Compare compare)
      : size_(size), first_(static_cast<char *>(base)), last_(first_ + (count - 1) * size), compare_(compare) {}

  // Quicksort leaves every element inside its final small range, and insertion then moves each
  // only a short way. Steps counts distances, so 12 steps are 13 elements, the fewest that are
  // partitioned.
  void Sort() {
    if (Steps(first_, last_) >= kSmallRange) SortRoughly();
    PutSmallestFirst();
    for (char *element = first_ + ElementSize(); element <= last_; element += ElementSize()) Insert(element);
  }

 private:
  struct Range {
    char *first, *last;
  };

  size_t ElementSize() const { return Size ? Size : size_; }
  size_t Steps(const char *first, const char *last) const { return size_t(last - first) / ElementSize(); }

  // The two must be different elements, since neither memcpy nor swap_ranges allows overlap. All
  // callers see to that.
  void Swap(char *a, char *b) {
    if constexpr (Size) {
      char kept[Size];
      memcpy(kept, a, Size), memcpy(a, b, Size), memcpy(b, kept, Size);
    } else {
      std::swap_ranges(a, a + size_, b);
    }
  }

  // Quicksort, but for the small ranges. The smaller part goes first, so the stack stays small.
  void SortRoughly() {
    // The part that is sorted next is never the larger one, so the range at least halves with each
    // push. One entry for each bit of size_t is therefore enough.
    Range stack[8 * sizeof(size_t)], *top = stack, range = {first_, last_};
    for (;;) {
      auto [left, right] = Partition(range.first, range.last);
      // Partition can leave right before the beginning or left behind the end. The test must come
      // first, as Steps would turn the negative distance into a huge number.
      bool sort_left = right > range.first && Steps(range.first, right) >= kSmallRange;
      bool sort_right = range.last > left && Steps(left, range.last) >= kSmallRange;
      if (sort_left && sort_right) {
        bool left_is_larger = right - range.first > range.last - left;
        *top++ = left_is_larger ? Range{range.first, right} : Range{left, range.last};
        range = left_is_larger ? Range{left, range.last} : Range{range.first, right};
      } else if (sort_left) {
        range.last = right;
      } else if (sort_right) {
        range.first = left;
      } else if (top > stack) {
        range = *--top;
      } else {
        return;
      }
    }
  }

  // Afterwards nothing from right down is greater than anything from left up.
  struct Parts {
    char *left, *right;
  };
  Parts Partition(char *first, char *last) {
    const size_t size = ElementSize();
    // The pivot stays in the array and is known by its address, so the address has to follow when
    // a swap moves it. Both scans are stopped by the ends of the range, whatever compare answers,
    // and by elements equal to the pivot, which keeps the parts even when many are equal.
    char *pivot = ChoosePivot(first, last), *left = first, *right = last;
    do {
      while (left < last && compare_(left, pivot) < 0) left += size;
      while (right > first && compare_(pivot, right) < 0) right -= size;
      if (left > right) break;
      if (left < right) {
        Swap(left, right);
        if (pivot == left)
          pivot = right;
        else if (pivot == right)
          pivot = left;
      }
      // Also passes an element on which both have met: it is in its final place and belongs to
      // neither part.
      left += size;
      right -= size;
    } while (left <= right);
    return {left, right};
  }

  char *ChoosePivot(char *first, char *last) {
    size_t steps = Steps(first, last);
    char *middle = first + steps / 2 * ElementSize();
    // A long range takes the median of three medians and moves nothing. For 100 elements the
    // stride is 12, and the samples are 0, 12, 24, then 37, 49, 61, then 75, 87, 99.
    if (steps > 40) {
      size_t stride = steps / 8 * ElementSize();
      return Median(Median(first, first + stride, first + 2 * stride), Median(middle - stride, middle, middle + stride),
                    Median(last - 2 * stride, last - stride, last));
    }
    // A shorter range has its first, middle and last elements put in order on the spot.
    if (compare_(first, middle) > 0) Swap(first, middle);
    if (compare_(middle, last) > 0) {
      Swap(middle, last);
      // The swap before may have brought the smallest of the three to the middle.
      if (compare_(first, middle) > 0) Swap(first, middle);
    }
    return middle;
  }

  // Needs at most three comparisons and returns one of the addresses. For 3, 1, 2 the first branch
  // fails, b is not above c, a is, so the result is c.
  char *Median(char *a, char *b, char *c) {
    if (compare_(a, b) < 0) return compare_(b, c) < 0 ? b : compare_(a, c) < 0 ? c : a;
    return compare_(b, c) > 0 ? b : compare_(a, c) > 0 ? c : a;
  }

  void PutSmallestFirst() {
    char *smallest = first_;
    // Offsets up to 11 cover the first 12 elements. After the quicksort the smallest must be among
    // them, as the first range left over has no more; a shorter array is searched whole. With the
    // smallest in front, Insert finds its place before it reaches the beginning.
    for (size_t i = std::min(Steps(first_, last_), kSmallRange - 1); i; --i)
      if (char *element = first_ + i * ElementSize(); compare_(element, smallest) < 0) smallest = element;
    if (smallest != first_) Swap(first_, smallest);
  }

  // Moves an element down past the greater ones before it, which are in order.
  void Insert(char *element) {
    const size_t size = ElementSize();
    // The place is found before any byte moves, because compare must not see elements that are
    // only half moved.
    char *place = element;
    while (place > first_ && compare_(place - size, element) > 0) place -= size;
    if (place == element) return;
    // Elements of unknown size move in slices, so no buffer of their full size is needed: 100
    // bytes go as 64 and then 36.
    constexpr size_t kSlice = Size ? Size : 64;
    for (size_t done = 0; done < size; done += kSlice) {
      char kept[kSlice];
      size_t slice = Size ? Size : std::min(kSlice, size - done);
      memcpy(kept, element + done, slice);
      for (char *to = element + done; to > place + done; to -= size) memcpy(to, to - size, slice);
      memcpy(place + done, kept, slice);
    }
  }

  size_t size_;
  char *first_, *last_;
  Compare compare_;
};

// Large elements are moved once, when the order of pointers to them is known. False without memory for the pointers.
template <class Compare>
static bool SortByPointers(char *base, size_t count, size_t size, Compare compare) {
  alignas(char *) char small[1024];
  // The pointers come first and then space for one element. On a 64-bit platform, 100 elements of
  // 24 bytes need 824 bytes and fit into the array on the stack.
  const size_t pointers_size = count * sizeof(char *), room = pointers_size + size;
  OwnedMemory<char> large(room > sizeof small ? static_cast<char *>(VYR_AllocateMemory(room)) : nullptr);
  // Nothing has been moved yet, so the caller can still sort in place.
  if (room > sizeof small && !large) return false;
  char *memory = large ? large.Get() : small, *spare = memory + pointers_size;
  auto **pointers = reinterpret_cast<char **>(memory);
  for (size_t i = 0; i < count; ++i) pointers[i] = base + i * size;

  // The sorter passes addresses of pointers, and compare expects the elements behind them.
  auto compare_targets = [=](const void *a, const void *b) {
    return compare(*static_cast<char *const *>(a), *static_cast<char *const *>(b));
  };
  // Afterwards pointers[i] says where the element that belongs at place i still lies.
  Sorter<sizeof(char *), decltype(compare_targets)>(pointers, count, sizeof(char *), compare_targets).Sort();

  // Each element that has moved begins a circle of places, each of which takes its element from the next.
  for (size_t i = 0; i < count; ++i) {
    char *start = base + i * size, *place = start;
    if (pointers[i] == start) continue;
    // The first copy overwrites this place, so its element waits in the spare space until the
    // circle closes.
    memcpy(spare, start, size);
    for (size_t at = i;;) {
      char *from = pointers[at];
      // Marks the place as settled, so that the outer loop passes over it later. With C, A, B in
      // the array, C is kept, A goes to 0, B to 1, and C from the spare to 2.
      pointers[at] = place;
      if (from == start) break;
      memcpy(place, from, size);
      place = from;
      at = size_t(from - base) / size;
    }
    memcpy(place, spare, size);
  }
  return true;
}

template <class Compare>
static void SortWith(void *base, size_t count, size_t size, Compare compare) {
  // With count 0 the last element would lie before the array, and a size of 0 would be a divisor
  // in Steps.
  if (count < 2 || !size) return;
  // For these sizes the compiler knows the length of each copy.
  switch (size) {
    case 4:
      return Sorter<4, Compare>(base, count, size, compare).Sort();
    case 8:
      return Sorter<8, Compare>(base, count, size, compare).Sort();
    case 16:
      return Sorter<16, Compare>(base, count, size, compare).Sort();
  }
  // Small elements of other sizes are cheap to move and are sorted in place. Larger ones go by
  // pointers, or in place when there is no memory for these.
  if (size < 16 || !SortByPointers(static_cast<char *>(base), count, size, compare))
    Sorter<0, Compare>(base, count, size, compare).Sort();
}

void VYR_SortWithContext(void *base, size_t count, size_t size, VYR_CompareWithContextCallback compare,
                         void *userdata) {
  SortWith(base, count, size, [=](const void *a, const void *b) { return compare(userdata, a, b); });
}
void VYR_Sort(void *base, size_t count, size_t size, VYR_CompareCallback compare) {
  SortWith(base, count, size, compare);
}

template <class Compare>
static void *Search(const void *key, const void *base, size_t count, size_t size, Compare compare) {
  auto *first = static_cast<const char *>(base);
  while (count) {
    const char *middle = first + count / 2 * size;
    int order = compare(key, middle);
    // Among equal elements this is the first one met, not the first in the array.
    if (!order) return const_cast<char *>(middle);
    if (order > 0) {
      first = middle + size;
      // The middle is ruled out too. Of 4 elements, a key above the one at 2 leaves (4 - 1) / 2 =
      // 1, the last; a key below it leaves 2.
      --count;
    }
    count /= 2;
  }
  return nullptr;
}

void *VYR_BinarySearchWithContext(const void *key, const void *base, size_t count, size_t size,
                                  VYR_CompareWithContextCallback compare, void *userdata) {
  return Search(key, base, count, size, [=](const void *a, const void *b) { return compare(userdata, a, b); });
}
void *VYR_BinarySearch(const void *key, const void *base, size_t count, size_t size, VYR_CompareCallback compare) {
  return Search(key, base, count, size, compare);
}
