// What the processor offers. Any thread: values are asked for once, and two threads that ask at once get the same.
#include <vyr3/hints.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <proto/exec.h>

#include "cpu_p.h"
#include "frame/opener.h"

// Reports vector units, cores, memory and page size, and keeps these answers in the atomics of
// state. The VYR_Has functions test one bit each of VYR_GetCPUFeatures, which combines the
// system's AltiVec answer with a mask from a hint and sets the SIMD alignment on the way. All ones
// marks features and alignment as not worked out yet; 0 does so for the other values.
constexpr uint32_t kUnknown = ~0u;

struct CPUState {
  std::atomic<uint32_t> features = kUnknown;
  std::atomic<uint32_t> alignment = kUnknown;
  std::atomic<int> cores = 0, ram = 0, page = 0;
};
static PerOpener<CPUState> state;

// A name's place is its bit.
constexpr const char *kFeatures[] = {"altivec", "mmx",  "sse",  "sse2",    "sse3",     "sse41", "sse42",
                                     "avx",     "avx2", "neon", "avx512f", "arm-simd", "lsx",   "lasx"};

// 0 when the system doesn't know.
static uint32_t SystemAttribute(uint32_t attribute) {
  uint32_t value = 0;
  return NewGetSystemAttrs(&value, sizeof value, attribute) ? value : 0;
}

static bool VYR_CPUFeatureNameMatches(const char *name, const char *start, const char *end) {
  // The name between start and end has no NUL of its own, so the lengths must agree before the
  // bytes are compared.
  return strlen(name) == size_t(end - start) && !memcmp(name, start, size_t(end - start));
}

static uint32_t NamedFeatures(const char *start, const char *end) {
  if (VYR_CPUFeatureNameMatches("all", start, end)) return ~0u;
  for (size_t i = 0; i < std::size(kFeatures); ++i) {
    if (VYR_CPUFeatureNameMatches(kFeatures[i], start, end)) return 1u << i;
  }
  return 0;
}

static uint32_t FeatureMask(const char *hint) {
  uint32_t mask = ~0u;
  while (hint && *hint) {
    const char *end = hint + strcspn(hint, ",");
    bool remove = *hint == '-', sign = remove || *hint == '+';
    uint32_t named = NamedFeatures(hint + sign, end);
    // Entries apply from left to right to a mask that starts with all bits set. "-all,+altivec"
    // first gives 0, then 1; "altivec" alone changes nothing. An unknown name yields 0 and has no
    // effect.
    mask = remove ? mask & ~named : mask | named;
    hint = *end ? end + 1 : end;
  }
  return mask;
}

uint32_t VYR_GetCPUFeatures() {
  if (uint32_t known = state->features; known != kUnknown) return known;
  bool altivec = SystemAttribute(SYSTEMINFOTYPE_ALTIVEC);
  // Stored before features, because VYR_GetSIMDAlignment relies on it: once features are known,
  // the call it makes returns early and sets nothing.
  state->alignment = altivec ? 16 : 4;
  // The mask can only take away: a unit that the system doesn't report stays off, whatever the
  // hint adds.
  uint32_t features = FeatureMask(VYR_GetHint("VYR_CPU_FEATURE_MASK")) & (altivec ? kHasAltiVec : uint32_t(0));
  state->features = features;
  return features;
}

void VYR_QuitCPUInfo() { state->features = kUnknown; }

static bool Has(int bit) { return VYR_GetCPUFeatures() >> bit & 1; }
bool VYR_HasAltiVec() { return Has(0); }
bool VYR_HasMMX() { return Has(1); }
bool VYR_HasSSE() { return Has(2); }
bool VYR_HasSSE2() { return Has(3); }
bool VYR_HasSSE3() { return Has(4); }
bool VYR_HasSSE41() { return Has(5); }
bool VYR_HasSSE42() { return Has(6); }
bool VYR_HasAVX() { return Has(7); }
bool VYR_HasAVX2() { return Has(8); }
bool VYR_HasNEON() { return Has(9); }
bool VYR_HasAVX512F() { return Has(10); }
bool VYR_HasARMSIMD() { return Has(11); }
bool VYR_HasLSX() { return Has(12); }
bool VYR_HasLASX() { return Has(13); }

int VYR_GetNumLogicalCPUCores() {
  // At least 1, so that an unknown count isn't taken for "not asked yet" at the next call.
  if (!state->cores) state->cores = std::max(1, int(SystemAttribute(SYSTEMINFOTYPE_CPU_COUNT)));
  return state->cores;
}

int VYR_GetCPUCacheLineSize() { return std::max(32, int(SystemAttribute(SYSTEMINFOTYPE_CACHE_LINE))); }

int VYR_GetSystemRAM() {
  // Bytes to mebibytes: 536,870,912 >> 20 is 512.
  if (!state->ram) state->ram = int(AvailMem(MEMF_TOTAL) >> 20);
  return state->ram;
}

int VYR_GetSystemPageSize() {
  if (state->page <= 0) {
    int size = int(SystemAttribute(SYSTEMINFOTYPE_PAGE_SIZE));
    state->page = size > 0 ? size : 4096;
  }
  return state->page;
}

size_t VYR_GetSIMDAlignment() {
  if (state->alignment == kUnknown) VYR_GetCPUFeatures();
  return state->alignment;
}
