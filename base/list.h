// A growing array that remembers a failed allocation: append freely, ask once. One thread at a time.
#pragma once
#include <vyr3/memory.h>

#include <cstring>
#include <type_traits>
#include <utility>

#include "numbers.h"

template <class T>
class List {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  List() = default;
  List(const List &) = delete;
  ~List() { VYR_FreeMemory(items_); }

  void Push(const T &item) {
    T copy = item;  // it may lie in this list
    if (Reserve(count_ + 1)) items_[count_++] = copy;
  }
  void Append(const T *items, size_t count) {
    if (count && Reserve(count_ + count)) memcpy(items_ + count_, items, count * sizeof(T)), count_ += count;
  }
  // Puts all of another list in the place of the items from `from` up to `to`. It may lose its memory for that.
  void Replace(size_t from, size_t to, List *other) {
    if (!from && to == count_) return Swap(other);
    const size_t added = other->count_, rest = count_ - to;
    failed_ |= other->failed_;
    if (!Reserve(from + added + rest)) return;
    if (rest) memmove(items_ + from + added, items_ + to, rest * sizeof(T));
    if (added) memcpy(items_ + from, other->items_, added * sizeof(T));
    count_ = from + added + rest;
  }
  void Swap(List *other) {
    std::swap(items_, other->items_);
    std::swap(count_, other->count_);
    std::swap(capacity_, other->capacity_);
    std::swap(failed_, other->failed_);
  }
  // Makes room for capacity items; false, and failed() from then on, without memory.
  bool Reserve(size_t capacity) {
    if (failed_) return false;
    if (capacity <= capacity_) return true;
    size_t wanted = capacity_ < 8 ? 8 : capacity_ * 2, bytes;
    if (wanted < capacity) wanted = capacity;
    void *grown = CheckedMultiply(wanted, sizeof(T), &bytes) ? VYR_ReallocateMemory(items_, bytes) : nullptr;
    if (!grown) return !(failed_ = true);
    items_ = static_cast<T *>(grown);
    capacity_ = wanted;
    return true;
  }
  // A failure outlasts all of these but Restart: so one question at the end is enough.
  void Pop() { --count_; }
  void Shorten(size_t count) { count_ = count; }  // to the first ones
  void Clear() { Shorten(0); }
  void Restart() { Clear(), failed_ = false; }

  bool Failed() const { return failed_; }
  bool Empty() const { return !count_; }
  size_t Count() const { return count_; }
  T *Data() const { return items_; }
  T *begin() const { return items_; }
  T *end() const { return items_ + count_; }
  T &operator[](size_t index) const { return items_[index]; }

  // Gives the memory away, and begins anew; free it with VYR_FreeMemory.
  T *Take() {
    T *items = items_;
    items_ = nullptr;
    count_ = capacity_ = 0;
    failed_ = false;
    return items;
  }

 private:
  T *items_ = nullptr;
  size_t count_ = 0, capacity_ = 0;
  bool failed_ = false;
};
