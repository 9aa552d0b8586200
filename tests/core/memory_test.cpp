// Memory functions.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cstdint>
#include <cstring>

// Swaps the library's allocation functions for ones that note their last request or refuse it, and
// checks what then reaches them. The noting functions share the static last, which a test reads
// straight after the call it is about. The fixture keeps the original functions from before a test
// and puts them back after it, so a replacement doesn't outlive its test.
struct Request {
  size_t count, size;
};
static Request last;
// The request is noted before malloc runs. A count of 1 lets count times size be compared for
// plain and zeroed blocks alike.
static void *Allocate(size_t size) { return last = {1, size}, malloc(size); }
static void *AllocateZeroed(size_t count, size_t size) { return last = {count, size}, calloc(count, size); }
static void *Reallocate(void *memory, size_t size) { return last = {1, size}, realloc(memory, size); }
static void *Refuse(size_t) { return nullptr; }

struct Memory : testing::Test {
  void SetUp() override {
    VYR_Quit();
    VYR_GetOriginalMemoryFunctions(&allocate, &zeroed, &reallocate, &release);
  }
  void TearDown() override { VYR_SetMemoryFunctions(allocate, zeroed, reallocate, release); }
  VYR_AllocateFunction allocate;
  VYR_AllocateZeroedFunction zeroed;
  VYR_ReallocateFunction reallocate;
  VYR_FreeFunction release;
};

TEST_F(Memory, NeverAsksForNothing) {
  ASSERT_TRUE(VYR_SetMemoryFunctions(Allocate, AllocateZeroed, Reallocate, free));
  VYR_FreeMemory(VYR_AllocateMemory(0));
  EXPECT_EQ(last.size, 1u);
  // Both products are 0, yet the allocator must see a product of 1, whichever factor was 0.
  for (Request request : {Request{0, 10}, Request{10, 0}}) {
    VYR_FreeMemory(VYR_AllocateZeroedMemory(request.count, request.size));
    EXPECT_EQ(last.count * last.size, 1u);
  }
  void *block = VYR_ReallocateMemory(nullptr, 0);
  EXPECT_EQ(last.size, 1u);
  VYR_FreeMemory(block);
  VYR_FreeMemory(nullptr);
}

TEST_F(Memory, TakesAllFunctionsOrNone) {
  // Each row lacks something else. In the first, where nothing is given, the error names the first
  // parameter.
  const struct {
    VYR_AllocateFunction allocate;
    VYR_AllocateZeroedFunction zeroed;
    VYR_ReallocateFunction reallocate;
    VYR_FreeFunction release;
    const char *message;
  } cases[] = {
      {nullptr, nullptr, nullptr, nullptr, "Parameter 'malloc_func' is invalid"},
      {Allocate, nullptr, Reallocate, free, "Parameter 'calloc_func' is invalid"},
      {Allocate, AllocateZeroed, nullptr, free, "Parameter 'realloc_func' is invalid"},
      {Allocate, AllocateZeroed, Reallocate, nullptr, "Parameter 'free_func' is invalid"},
  };
  for (const auto &bad : cases) {
    EXPECT_FALSE(VYR_SetMemoryFunctions(bad.allocate, bad.zeroed, bad.reallocate, bad.release));
    EXPECT_STREQ(VYR_GetError(), bad.message);
  }
  VYR_AllocateFunction current;
  // A refused call must leave the old functions in place. Results that aren't wanted may be null.
  VYR_GetMemoryFunctions(&current, nullptr, nullptr, nullptr);
  EXPECT_EQ(current, allocate);
  EXPECT_EQ(VYR_GetNumAllocations(), -1);
}

TEST_F(Memory, SaysWhenThereIsNone) {
  // Cleared first, so that the message can't stem from an earlier failure.
  VYR_ClearError();
  ASSERT_TRUE(VYR_SetMemoryFunctions(Refuse, zeroed, reallocate, release));
  EXPECT_FALSE(VYR_AllocateMemory(1));
  EXPECT_STREQ(VYR_GetError(), "Out of memory");
}

TEST_F(Memory, AlignsBlocksAndPadsThemWithZeros) {
  const size_t word = sizeof(void *);
  for (size_t alignment : {size_t(1), word, size_t(16), size_t(24), size_t(64), size_t(4096)}) {
    for (size_t size = 0; size < 70; ++size) {
      auto *block = static_cast<unsigned char *>(VYR_AllocateAligned(alignment, size));
      ASSERT_TRUE(block);
      // Alignments below a pointer's size are raised to it.
      size_t unit = alignment < word ? word : alignment;
      EXPECT_EQ(uintptr_t(block) % unit, 0u);
      memset(block, 0xFF, size);
      // With unit 16 and size 20 the zeros are bytes 20 to 31. Size 16 leaves no rest, so a whole
      // further unit follows, bytes 16 to 31.
      for (size_t i = size; i < size + unit - size % unit; ++i) ASSERT_EQ(block[i], 0) << alignment << ' ' << size;
      VYR_FreeAligned(block);
    }
  }
  // Padding the first two sizes to 16 wraps round to 0. The third becomes SIZE_MAX - 15, which
  // fits but leaves hardly any room for more. Null must come back, not a small block.
  for (size_t size : {SIZE_MAX, SIZE_MAX - 15, SIZE_MAX - 31}) EXPECT_FALSE(VYR_AllocateAligned(16, size));
  VYR_FreeAligned(nullptr);
}
