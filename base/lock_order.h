// Finds locks that are taken in an order in which two threads could wait for each other for ever. Any thread.
//
// A library gives its kinds of locks numbers, from the outermost to the innermost. Who holds one may take those with
// higher numbers, and again what he has. Builds with a sanitizer, or with CHECK_LOCK_ORDER, end the program where
// somebody doesn't; in all others this does nothing.
#pragma once

#if defined CHECK_LOCK_ORDER || defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
#include <cstdint>
#include <cstdio>
#include <cstdlib>

constexpr int kMostLockRanks = 16;
inline constinit thread_local uint16_t locks_held[kMostLockRanks] = {};  // how often this thread has each kind

// Before the lock is taken.
inline void EnterLock(int rank) {
  for (int inner = rank + 1; inner < kMostLockRanks && !locks_held[rank]; ++inner) {
    if (!locks_held[inner]) continue;
    fprintf(stderr, "Lock order: %d is taken while %d is held.\n", rank, inner);
    abort();
  }
  ++locks_held[rank];
}
inline void LeaveLock(int rank) { --locks_held[rank]; }
// For a lock that was obtained without waiting: then any order is good.
inline void KeepLock(int rank) { ++locks_held[rank]; }
#else
inline void EnterLock(int) {}
inline void KeepLock(int) {}
inline void LeaveLock(int) {}
#endif
