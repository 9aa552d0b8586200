// Atomic numbers and spin locks.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <thread>
#include <vector>

// Checks that setting and adding return the value from before, that a swap takes place only if the
// expected value is found, and that a spin lock admits one thread at a time. The calls on a number
// form a chain, each relying on what the last one left.
TEST(Atomic, ReturnsTheValueBefore) {
  VYR_AtomicInt number = {5};
  EXPECT_FALSE(VYR_CompareAndSwapAtomicInt(&number, 4, 9));
  EXPECT_TRUE(VYR_CompareAndSwapAtomicInt(&number, 5, 6));
  EXPECT_EQ(VYR_SetAtomicInt(&number, 7), 6);
  EXPECT_EQ(VYR_AddAtomicInt(&number, -8), 7);
  EXPECT_EQ(VYR_GetAtomicInt(&number), -1);
  VYR_AtomicU32 bits = {0};
  // Adding -1 to 0 wraps around to 0xFFFFFFFF, which the next swap expects.
  EXPECT_EQ(VYR_AddAtomicU32(&bits, -1), 0u);
  EXPECT_TRUE(VYR_CompareAndSwapAtomicU32(&bits, 0xFFFFFFFF, 3));
  EXPECT_EQ(VYR_SetAtomicU32(&bits, 4), 3u);
  void *pointer = nullptr;
  EXPECT_FALSE(VYR_CompareAndSwapAtomicPointer(&pointer, &bits, &number));
  EXPECT_TRUE(VYR_CompareAndSwapAtomicPointer(&pointer, nullptr, &number));
  EXPECT_EQ(VYR_SetAtomicPointer(&pointer, &bits), &number);
  EXPECT_EQ(VYR_GetAtomicPointer(&pointer), &bits);
}

// The holder sleeps now and then, so that the others come to their naps.
TEST(Atomic, ASpinLockLetsOneIn) {
  constexpr int threads = 4, rounds = 2000;
  VYR_SpinLock lock = 0;
  int entered = 0;
  std::vector<std::thread> all;
  for (int i = 0; i < threads; ++i) {
    all.emplace_back([&] {
      for (int n = 0; n < rounds; ++n) {
        VYR_LockSpinlock(&lock);
        // A plain int, so only the lock keeps increments from getting lost: 4 * 2000 must give
        // 8000.
        ++entered;
        if (n % 500 == 0) VYR_Delay(1);
        VYR_UnlockSpinlock(&lock);
      }
    });
  }
  for (std::thread &thread : all) thread.join();
  EXPECT_EQ(entered, threads * rounds);
  EXPECT_TRUE(VYR_TryLockSpinlock(&lock));
  // The lock does not nest: even the thread that holds it is refused.
  EXPECT_FALSE(VYR_TryLockSpinlock(&lock));
}
