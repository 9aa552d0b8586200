// Memory: the replaceable functions, and the wrappers that all code calls. Any thread; replace the functions before
// others allocate.
#include <vyr3/error.h>
#include <vyr3/memory.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "base/bytes.h"
#include "base/errors.h"
#include "base/numbers.h"
#include "frame/opener.h"

// Sends allocations through a set of four functions, which are the C library's until
// VYR_SetMemoryFunctions replaces them. The wrappers never ask for 0 bytes, so a null from them
// means failure. A block must be released by the set that allocated it, which is why the set has
// to be chosen first. Aligned blocks start later than the memory they lie in and need their own
// function to free them.
static void *VYR_DefaultMalloc(size_t size) { return malloc(size); }
static void *VYR_DefaultCalloc(size_t count, size_t size) { return calloc(count, size); }
static void *VYR_DefaultRealloc(void *memory, size_t size) { return realloc(memory, size); }
static void VYR_DefaultFree(void *memory) { free(memory); }

// The initial values are the defaults, so a newly made object is the original set.
// VYR_GetOriginalMemoryFunctions relies on that.
struct MemoryFunctions {
  VYR_AllocateFunction allocate = VYR_DefaultMalloc;
  VYR_AllocateZeroedFunction allocate_zeroed = VYR_DefaultCalloc;
  VYR_ReallocateFunction reallocate = VYR_DefaultRealloc;
  VYR_FreeFunction release = VYR_DefaultFree;
};
static PerOpener<MemoryFunctions> functions;

// A null pointer means that the caller does not want that function.
static void Hand(const MemoryFunctions &from, VYR_AllocateFunction *allocate,
                 VYR_AllocateZeroedFunction *allocate_zeroed, VYR_ReallocateFunction *reallocate,
                 VYR_FreeFunction *release) {
  if (allocate) *allocate = from.allocate;
  if (allocate_zeroed) *allocate_zeroed = from.allocate_zeroed;
  if (reallocate) *reallocate = from.reallocate;
  if (release) *release = from.release;
}

void VYR_GetOriginalMemoryFunctions(VYR_AllocateFunction *allocate, VYR_AllocateZeroedFunction *allocate_zeroed,
                                    VYR_ReallocateFunction *reallocate, VYR_FreeFunction *release) {
  Hand(MemoryFunctions(), allocate, allocate_zeroed, reallocate, release);
}

void VYR_GetMemoryFunctions(VYR_AllocateFunction *allocate, VYR_AllocateZeroedFunction *allocate_zeroed,
                            VYR_ReallocateFunction *reallocate, VYR_FreeFunction *release) {
  Hand(*functions, allocate, allocate_zeroed, reallocate, release);
}

bool VYR_SetMemoryFunctions(VYR_AllocateFunction allocate, VYR_AllocateZeroedFunction allocate_zeroed,
                            VYR_ReallocateFunction reallocate, VYR_FreeFunction release) {
  // All four are checked before the set is written, so a refused call leaves the old one whole.
  if (!allocate) return InvalidParameter("malloc_func");
  if (!allocate_zeroed) return InvalidParameter("calloc_func");
  if (!reallocate) return InvalidParameter("realloc_func");
  if (!release) return InvalidParameter("free_func");
  *functions = {allocate, allocate_zeroed, reallocate, release};
  return true;
}

// No allocations are counted here, and -1 cannot be mistaken for a count.
int VYR_GetNumAllocations() { return -1; }

// A block, or null with the error.
static void *OrOutOfMemory(void *memory) {
  if (!memory) VYR_SetOutOfMemoryError();
  return memory;
}

// An allocator may answer a size of 0 with null, which would pass for a failure. One byte avoids
// that.
void *VYR_AllocateMemory(size_t size) { return OrOutOfMemory(functions->allocate(size ? size : 1)); }

void *VYR_AllocateZeroedMemory(size_t count, size_t size) {
  // One zero turns both into 1, so 0 elements of 16 bytes become a single byte.
  if (!count || !size) count = size = 1;
  return OrOutOfMemory(functions->allocate_zeroed(count, size));
}

// A size of 0 does not free the block but leaves one byte. When the default function fails, the
// old block is still valid and still the caller's, so keep its pointer until the result is known.
void *VYR_ReallocateMemory(void *memory, size_t size) {
  return OrOutOfMemory(functions->reallocate(memory, size ? size : 1));
}

void VYR_FreeMemory(void *memory) {
  if (memory) functions->release(memory);
}

// The block's beginning, as it was allocated, lies in the word before the aligned address.
void *VYR_AllocateAligned(size_t alignment, size_t size) {
  constexpr size_t word = sizeof(void *);
  // This also keeps a 0 out of the divisions below.
  if (alignment < word) alignment = word;
  // Fills up to the next multiple, with a whole alignment when size is one already: for 16, a size
  // of 20 gets 12 bytes and 32 gets 16.
  size_t padding = alignment - size % alignment, total;
  if (!CheckedAdd(size, alignment, &total) || !CheckedAdd(total, word + padding, &total)) return nullptr;
  void *block = VYR_AllocateMemory(total);
  if (!block) return nullptr;
  // Lies between word + 1 and word + alignment, so the word before always fits. With 8-byte words,
  // a block at 0x1008 and an alignment of 16 skip 24 bytes, to 0x1020.
  size_t skipped = word + alignment - (reinterpret_cast<uintptr_t>(block) + word) % alignment;
  char *aligned = static_cast<char *>(block) + skipped;
  StoreWord(aligned - word, block);
  // Whoever reads in whole steps of the alignment stays inside the block and finds zeros behind
  // the data.
  memset(aligned + size, 0, padding);
  return aligned;
}

void VYR_FreeAligned(void *memory) {
  // Takes only what VYR_AllocateAligned returned: before other memory there is no such word to
  // read.
  if (memory) VYR_FreeMemory(LoadWord<void *>(static_cast<char *>(memory) - sizeof(void *)));
}
