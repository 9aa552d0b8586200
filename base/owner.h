// Owners that release what they hold when they go out of scope. One thread at a time.
#pragma once
#include <vyr3/memory.h>

// Holds one pointer and releases it with Release:
//   Owner<VYR_Surface, VYR_DestroySurface> copy(VYR_DuplicateSurface(surface));
template <class T, auto Release>
class Owner {
 public:
  explicit Owner(T *held = nullptr) : held_(held) {}
  Owner(Owner &&other) : held_(other.Take()) {}
  Owner &operator=(Owner &&other) {
    Reset(other.Take());
    return *this;
  }
  ~Owner() { Reset(); }

  T *Get() const { return held_; }
  T *operator->() const { return held_; }
  T &operator*() const { return *held_; }
  T &operator[](size_t index) const { return held_[index]; }
  explicit operator bool() const { return held_ != nullptr; }

  // Gives the pointer away.
  T *Take() {
    T *held = held_;
    held_ = nullptr;
    return held;
  }
  void Reset(T *held = nullptr) {
    if (held_) Release(held_);
    held_ = held;
  }

 private:
  T *held_;
};

// Memory from VYR_AllocateMemory and its kin.
template <class T>
using OwnedMemory = Owner<T, VYR_FreeMemory>;

// One zeroed record, or NULL with an error.
template <class T>
T *AllocateRecord() {
  return static_cast<T *>(VYR_AllocateZeroedMemory(1, sizeof(T)));
}
