// The way of a call from the jump table to its function, and whose state it sees.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <thread>

#include <control_exec.h>

#include "system/resources_p.h"
#include "frame/vectors.h"
#include "link/call.h"

namespace {
// Too large for registers on common platforms, so as a result it travels through memory that the
// caller provides.
struct Big {
  double numbers[4];
  int whole;
};
struct Small {
  float x, y;
};

Big Mix(int a, double b, Small small, float c, long long d, Big big, int e, int f, int g, int h, int i, double j,
        float k, Small last, long long l, short m) {
  // The arguments missing from the sum come back in fields of their own, so each one influences
  // the result.
  double sum = a + b + small.x + c + d + big.whole + e + f + g + h + i + j + k + last.y + l + m;
  return {{sum, big.numbers[3], last.x, small.y}, a};
}
float Half(float x) { return x / 2; }

// One table of a single slot, as the loader makes it.
template <auto Function>
struct Table {
  // Room for one slot, rounded up to a multiple of 16 so that the base behind it stays aligned: a
  // slot of 6 bytes would get 6 + 16 - 6 = 16.
  alignas(16) char below[kVectorSize + 16 - kVectorSize % 16];
  LibraryBase base;
  Table() {
    Vector entry = reinterpret_cast<Vector>(Entry<Function>::Call);
    // The entry's address lies two bytes into the slot, where it may be unaligned; hence memcpy
    // instead of an assignment.
    memcpy(reinterpret_cast<char *>(&base) - kVectorSize + 2, &entry, sizeof entry);
    base.opener = current_opener;
  }
};
}  // namespace

// Arguments in all kinds of registers and on the stack, and a result in memory.
TEST(Entry, PassesEveryArgumentAndResult) {
  Table<Mix> table;
  Big big = {{0, 0, 0, 77}, 64};
  // The low halves of 1 << 40 and 1 << 41 are zero, so losing a high half changes the sum; -1
  // shows that the sign of a short survives.
  Big result = Slot<1, Mix>::Call(&table.base, 1, 0.5, Small{2, 3}, 0.25f, 1ll << 40, big, 4, 8, 16, 32, 128, 0.125,
                                  256.f, Small{9, 512}, 1ll << 41, short{-1});
  EXPECT_EQ(result.numbers[0],
            1 + 0.5 + 2 + 0.25 + (1ll << 40) + 64 + 4 + 8 + 16 + 32 + 128 + 0.125 + 256 + 512 + (1ll << 41) - 1);
  EXPECT_EQ(result.numbers[1], 77);
  EXPECT_EQ(result.numbers[2], 9);
  EXPECT_EQ(result.numbers[3], 3);
  EXPECT_EQ(result.whole, 1);
  Table<Half> half;
  // The extra parentheses keep the macro from splitting at the comma between the template
  // arguments.
  EXPECT_EQ((Slot<1, Half>::Call(&half.base, 3.f)), 1.5f);
}

TEST(Opener, SharesItsStateWithItsThreads) {
  VYR_SetHint("VYR_TEST", "inherited");
  auto read = [](void *) { return VYR_GetHint("VYR_TEST") ? 7 : 0; };
  VYR_Thread *thread = VYR_CreateThread(read, "reader", nullptr);
  ASSERT_NE(thread, nullptr) << VYR_GetError();
  int status = 0;
  VYR_WaitThread(thread, &status);
  EXPECT_EQ(status, 7);
}

TEST(Linkage, KeepsTheFirstOne) {
  void *context, *tinygl, *other;
  VYR_LibSetGLLinkage(&context, &tinygl, nullptr);
  VYR_LibSetGLLinkage(&other, &other, nullptr);
  EXPECT_EQ(resources->gl.context, &context);
  EXPECT_EQ(resources->gl.tinygl, &tinygl);
  // The stored addresses belong to this function's stack and must not outlive it.
  resources->gl = {};
}

TEST(Exit, CallsTheHookThenWaitsForEver) {
  static std::atomic<int> status, waits;
  status = waits = 0;
  VYR_LibSetExitHook([](int value) { status = value; });
  OnWaitForever([](void *) { ++waits; }, nullptr);
  // Detached, since the exit never returns and a join would hang. The new thread takes on the
  // test's opener before it calls.
  std::thread([opener = current_opener] {
    OpenerScope scope(opener);
    VYR_LibExit(5);
  }).detach();
  while (!waits) VYR_Delay(1);
  // The hook runs before the waiting begins, so a nonzero count means that the status is already
  // set.
  EXPECT_EQ(status, 5);
  OnWaitForever(nullptr, nullptr);
  VYR_LibSetExitHook(nullptr);
}

TEST(Slots, WithoutAFunctionAnswerZero) {
  VYR_ClearError();
  auto nothing = reinterpret_cast<long long (*)(Library *)>(LibraryVector(resources->base, 1250));
  EXPECT_EQ(nothing(resources->base), 0);  // unsupported for good: nothing changes
  EXPECT_STREQ(VYR_GetError(), "");
  // Unlike the empty slot above, this answers zero and also sets an error.
  EXPECT_EQ(NotBuilt<double>(), 0.0);
  EXPECT_STREQ(VYR_GetError(), "That operation is not supported");
}
