// Memory, the attributes of the machine, the debug output, and failures on demand. Any thread.
#include <sys/auxv.h>
#include <sys/mman.h>
#include <sys/sysinfo.h>
#include <unistd.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <thread>

#include <control_exec.h>

#include "platform/exec/inside.h"

inline namespace morphos {

void *AllocVec(size_t size, uint32_t flags) {
  if (Fails("AllocVec")) return nullptr;
  return flags & MEMF_CLEAR ? calloc(1, size) : malloc(size);
}

void *AllocVecAligned(size_t size, uint32_t flags, size_t alignment) {
  if (Fails("AllocVecAligned")) return nullptr;
  // Pictures and the like: touching fresh memory takes less time in large pages.
  constexpr size_t kLargePage = 2 << 20;
  bool large = size >= kLargePage;
  void *memory;
  if (posix_memalign(&memory, std::max({alignment, sizeof(void *), large ? kLargePage : 0}), size)) return nullptr;
  if (large) madvise(memory, size & ~(kLargePage - 1), MADV_HUGEPAGE);
  return flags & MEMF_CLEAR ? memset(memory, 0, size) : memory;
}

void FreeVec(void *memory) { free(memory); }

void *AllocMem(size_t size, uint32_t flags) {
  if (Fails("AllocMem")) return nullptr;
  return flags & MEMF_CLEAR ? calloc(1, size) : malloc(size);
}

void FreeMem(void *memory, size_t) { free(memory); }
void CopyMem(const void *source, void *destination, size_t size) { memcpy(destination, source, size); }
uint32_t TypeOfMem(const void *address) { return address != nullptr; }

uint64_t AvailMem(uint32_t flags) {
  struct sysinfo info;
  if (sysinfo(&info)) return 0;
  return uint64_t(flags & MEMF_TOTAL ? info.totalram : info.freeram) * info.mem_unit;
}

// Never destroyed: libraries are closed while the program ends.
static std::mutex control;
static const bool forks_hold = HoldInForks<control>(kInnermost);
static auto &attributes = *new std::map<uint32_t, int64_t>;
static auto &missing = *new std::set<std::string>;

struct WantedFailure {
  int after, times;
};
static auto &failures = *new std::map<std::string, WantedFailure>;
constinit std::atomic<int> failures_wanted = 0;

void FailCalls(const char *function, int times, int after) {
  std::lock_guard lock(control);
  failures[function] = {after, times};
  failures_wanted = 1;
}

void StopFailures() {
  std::lock_guard lock(control);
  failures.clear();
  failures_wanted = 0;
}

bool TakeFailure(const char *function) {
  std::lock_guard lock(control);
  auto found = failures.find(function);
  if (found == failures.end()) return false;
  WantedFailure &wanted = found->second;
  if (wanted.after) return --wanted.after, false;
  if (!wanted.times) return false;
  --wanted.times;
  return true;
}

void SetMissing(const char *name, bool is_missing) {
  std::lock_guard lock(control);
  if (is_missing)
    missing.insert(name);
  else
    missing.erase(name);
}

bool IsMissing(const char *name) {
  std::lock_guard lock(control);
  return missing.count(name);
}

void SetSystemAttribute(uint32_t attribute, int64_t value) {
  std::lock_guard lock(control);
  if (value < 0)
    attributes.erase(attribute);
  else
    attributes[attribute] = value;
}

static std::string ProcessorName() {
  std::ifstream info("/proc/cpuinfo");
  for (std::string line; std::getline(info, line);) {
    size_t colon = line.find(':');
    if (colon == line.npos || colon + 2 > line.size()) continue;
    if (!line.compare(0, 10, "model name") || !line.compare(0, 4, "cpu\t") || !line.compare(0, 4, "cpu "))
      return line.substr(colon + 2);
  }
  return "Unknown";
}

static bool HasAltiVec() {
#if defined __powerpc__
  return getauxval(AT_HWCAP) & 0x10000000;
#else
  return false;
#endif
}

// Below 0 when there is no such number.
static int64_t NumberAttribute(uint32_t attribute) {
  {
    std::lock_guard lock(control);
    auto found = attributes.find(attribute);
    if (found != attributes.end()) return found->second;
  }
  switch (attribute) {
    case SYSTEMINFOTYPE_CACHE_LINE: {
      long size = sysconf(_SC_LEVEL1_DCACHE_LINESIZE);
      return size > 0 ? size : 64;
    }
    case SYSTEMINFOTYPE_ALTIVEC:
      return HasAltiVec();
    case SYSTEMINFOTYPE_PAGE_SIZE:
      return sysconf(_SC_PAGESIZE);
    case SYSTEMINFOTYPE_CPU_COUNT:
      return std::thread::hardware_concurrency();
  }
  return -1;
}

uint32_t NewGetSystemAttrs(void *data, uint32_t size, uint32_t attribute) {
  if (!size) return 0;
  if (attribute == SYSTEMINFOTYPE_CPU_NAME) {
    static const std::string name = ProcessorName();
    if (size != sizeof(const char *)) return 0;
    return *static_cast<const char **>(data) = name.c_str(), size;
  }
  int64_t value = NumberAttribute(attribute);
  if (value < 0) return 0;
  if (size == sizeof(uint64_t)) return *static_cast<uint64_t *>(data) = value, size;
  if (size < sizeof(uint32_t)) return 0;
  *static_cast<uint32_t *>(data) = uint32_t(value);
  return sizeof(uint32_t);
}

static void (*debug_sink)(void *, const char *);  // guarded by control
static void *debug_data;

void OnDebugOutput(void (*sink)(void *, const char *), void *data) {
  std::lock_guard lock(control);
  debug_sink = sink;
  debug_data = data;
}

// Each task collects a line of its own, so that lines don't mix.
namespace {
struct DebugLine {
  char text[1024];
  size_t length = 0;

  void Put(char character) {
    text[length++] = character;
    if (character == '\n' || length == sizeof text - 1) Flush();
  }
  void Flush() {
    if (!length) return;
    text[length] = 0;
    length = 0;
    std::lock_guard lock(control);
    if (debug_sink)
      debug_sink(debug_data, text);
    else
      fputs(text, stderr);
  }
  ~DebugLine() { Flush(); }
};
}  // namespace
static thread_local DebugLine debug_line;

void RawPutChar(uint8_t character) { debug_line.Put(char(character)); }

void DebugPrint(const char *format, ...) {
  va_list arguments;
  va_start(arguments, format);
  char *text = nullptr;
  int length = vasprintf(&text, format, arguments);
  va_end(arguments);
  for (int i = 0; i < length; ++i) debug_line.Put(text[i]);
  if (length >= 0) free(text);
}
}  // namespace morphos
