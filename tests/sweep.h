// A net for every module: each allocation of a scene fails in turn, once and from then on.
//
//   TEST(Surfaces, SurviveEveryLackOfMemory) {
//     SweepAllocations([] {
//       VYR_Surface *surface = VYR_CreateSurface(4, 4, VYR_PIXELFORMAT_ARGB8888);
//       bool filled = surface && VYR_ClearSurface(surface, 0, 0, 0, 0);
//       VYR_DestroySurface(surface);
//       return filled;
//     });
//   }
//
// The scene cleans up after itself and returns false when a call of the library failed. Then there must be an error
// message. After each run the whole library quits, and every block must be back.
#pragma once
#include <gtest/gtest.h>
#include <vyr3/error.h>
#include <vyr3/init.h>
#include <vyr3/memory.h>

#include <atomic>
#include <cstdlib>

namespace sweep {
struct Allocator {
  std::atomic<long> requests = 0, live = 0;
  std::atomic<long> first = -1, last = -1;  // the requests that fail

  bool Refuses() {
    long request = requests++;
    return request >= first && request <= last;
  }
  void *Count(void *memory) {
    if (memory) ++live;
    return memory;
  }
};
inline Allocator allocator;

inline void *Allocate(size_t size) { return allocator.Refuses() ? nullptr : allocator.Count(malloc(size)); }
inline void *AllocateZeroed(size_t count, size_t size) {
  return allocator.Refuses() ? nullptr : allocator.Count(calloc(count, size));
}
inline void *Reallocate(void *memory, size_t size) {
  if (!memory) return Allocate(size);
  return allocator.Refuses() ? nullptr : realloc(memory, size);
}
inline void Release(void *memory) {
  if (memory) --allocator.live;
  free(memory);
}

// False when the scene made fewer requests than that.
template <class Scene>
bool Run(Scene scene, long first, long last) {
  allocator.requests = allocator.live = 0;
  allocator.first = first;
  allocator.last = last;
  if (!scene()) {
    EXPECT_GT(allocator.requests, first) << "the scene fails without any lack of memory: " << VYR_GetError();
    EXPECT_STRNE(VYR_GetError(), "") << "no message after request " << first << (first == last ? "" : " and on");
  }
  bool reached = allocator.requests > first;
  VYR_Quit();
  EXPECT_EQ(allocator.live, 0) << "blocks lost after request " << first << (first == last ? "" : " and on");
  allocator.first = allocator.last = -1;
  return reached;
}
}  // namespace sweep

template <class Scene>
void SweepAllocations(Scene scene) {
  VYR_Quit();
  ASSERT_TRUE(VYR_SetMemoryFunctions(sweep::Allocate, sweep::AllocateZeroed, sweep::Reallocate, sweep::Release));
  for (long end : {0L, 1000000000L}) {
    long request = 0;
    while (sweep::Run(scene, request, request + end) && !testing::Test::HasFailure()) ++request;
    EXPECT_GT(request, 0) << "the scene allocates nothing";
  }
  VYR_AllocateFunction allocate;
  VYR_AllocateZeroedFunction allocate_zeroed;
  VYR_ReallocateFunction reallocate;
  VYR_FreeFunction release;
  VYR_GetOriginalMemoryFunctions(&allocate, &allocate_zeroed, &reallocate, &release);
  VYR_SetMemoryFunctions(allocate, allocate_zeroed, reallocate, release);
}
