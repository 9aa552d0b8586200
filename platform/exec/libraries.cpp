// Opening and closing libraries: those of the system, those in LIBS:, and those linked into the program. Any thread.
#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include <control_exec.h>

#include "platform/exec/inside.h"
#include "platform/exec/system_libraries.h"

inline namespace morphos {
int CountDeviceOpens(const char *name);

namespace {
class Forbidden {
 public:
  Forbidden() { Forbid(); }
  ~Forbidden() { Permit(); }
};

// All guarded by Forbid. Never destroyed: libraries are closed while the program ends.
auto &residents = *new std::vector<const Resident *>;
auto &libraries = *new std::vector<Library *>;
auto &handles = *new std::map<void *, void *>;  // segment list -> dlopen handle

bool IsValid(const Resident *tag) {
  return tag && tag->match == 0x4AFC && tag->self == tag && tag->type == NT_LIBRARY && tag->init;
}

uint32_t Mark(Vector entry) {
  auto value = reinterpret_cast<uintptr_t>(entry);
  return value >> 16 >= 0xFFF4 && value >> 16 <= 0xFFFF ? uint32_t(value) : 0;
}

// The functions of all blocks, in order; empty when the array is damaged.
std::vector<Vector> ReadFunctions(const Vector *array) {
  std::vector<Vector> functions;
  if (Mark(*array++) != FUNCARRAY_BEGIN) return {};
  while (Mark(*array) != FUNCARRAY_END) {
    uint32_t kind = Mark(*array++);
    if (kind != FUNCARRAY_NATIVE && kind != FUNCARRAY_SYSTEM_V) return {};
    for (; Mark(*array) != FUNCARRAY_BLOCK_END; ++array) functions.push_back(*array);
    ++array;
  }
  return functions;
}

Library *MakeLibrary(const Resident *tag, void *segments) {
  std::vector<Vector> functions = ReadFunctions(tag->init->functions);
  if (functions.size() < 4) return nullptr;
  size_t below = (functions.size() * kVectorSize + 15) & ~size_t{15};
  char *block = static_cast<char *>(AllocMem(below + tag->init->base_size, MEMF_CLEAR));
  if (!block) return nullptr;
  auto *base = new (block + below) Library;
  base->name = tag->name;
  base->id = tag->id;
  base->priority = tag->priority;
  base->version = tag->version;
  base->revision = tag->revision;
  base->negative_size = uint16_t(below);
  base->positive_size = uint16_t(tag->init->base_size);
  constexpr uint16_t kJump = 0x4EF9;
  char *entry = block + below;
  for (Vector function : functions) {
    entry -= kVectorSize;
    memcpy(entry, &kJump, sizeof kJump);
    memcpy(entry + sizeof kJump, &function, sizeof function);
  }
  return tag->init->init(base, segments);
}

template <class Result>
Result CallVector(Library *base, int slot) {
  return reinterpret_cast<Result (*)(Library *)>(LibraryVector(base, slot))(base);
}

Library *Load(const std::string &name) {
  for (auto *tag : residents)
    if (tag->name == name) return IsValid(tag) ? MakeLibrary(tag, const_cast<Resident *>(tag)) : nullptr;
  std::string path = LibsFolder() + "/" + name;
  void *handle = dlopen(path.c_str(), RTLD_LAZY | RTLD_LOCAL);
  if (!handle) {
    // One that is there but lacks something is worth a word.
    if (!access(path.c_str(), F_OK)) fprintf(stderr, "%s\n", dlerror());
    return nullptr;
  }
  auto *tag = static_cast<const Resident *>(dlsym(handle, "resident"));
  void *segments = const_cast<Resident *>(tag);
  Library *base = IsValid(tag) && tag->name == name ? MakeLibrary(tag, segments) : nullptr;
  if (base)
    handles[segments] = handle;
  else
    dlclose(handle);
  return base;
}

void Unload(Library *shared, void *segments) {
  std::erase(libraries, shared);
  auto found = handles.find(segments);
  if (found == handles.end()) return;
#if !defined __SANITIZE_ADDRESS__ && !defined __SANITIZE_THREAD__  // else reports lose the names of functions
  dlclose(found->second);
#endif
  handles.erase(found);
}

Library *FindLoaded(const char *name) {
  auto found = std::find_if(libraries.begin(), libraries.end(), [&](auto *l) { return !strcmp(l->name, name); });
  return found == libraries.end() ? nullptr : *found;
}

SystemLibrary *FindSystemLibrary(const char *name) {
  for (SystemLibrary &library : system_libraries)
    if (!strcmp(library.name, name)) return &library;
  return nullptr;
}
bool IsSystemLibrary(const Library *base) { return !base->negative_size; }
}  // namespace

std::string LibsFolder() {
  Dl_info self;
  dladdr(reinterpret_cast<void *>(&OpenLibrary), &self);
  std::error_code error;
  std::filesystem::path layer = std::filesystem::canonical(self.dli_fname, error);  // behind links to it
  return (error ? std::filesystem::path(self.dli_fname) : layer).replace_filename("LIBS").string();
}

void AddResident(const Resident *tag) {
  Forbidden forbidden;
  if (std::find(residents.begin(), residents.end(), tag) == residents.end()) residents.push_back(tag);
}

Library *OpenLibrary(const char *name, uint32_t version) {
  if (IsMissing(name) || Fails("OpenLibrary")) return nullptr;
  Forbidden forbidden;
  if (SystemLibrary *base = FindSystemLibrary(name)) {
    if (base->version < version || (base->is_there && !base->is_there())) return nullptr;
    ++base->open_count;
    return base;
  }
  Library *shared = FindLoaded(name);
  if (!shared) {
    if (!(shared = Load(name))) return nullptr;
    libraries.push_back(shared);
  }
  return shared->version < version ? nullptr : CallVector<Library *>(shared, 1);
}

void CloseLibrary(Library *base) {
  if (!base) return;
  Forbidden forbidden;
  if (IsSystemLibrary(base)) {
    if (base->open_count) --base->open_count;
    return;
  }
  Library *shared = FindLoaded(base->name);
  if (void *segments = CallVector<void *>(base, 2)) Unload(shared, segments);
}

void ExpungeLibraries() {
  Forbidden forbidden;
  for (Library *base : std::vector<Library *>(libraries.rbegin(), libraries.rend()))
    if (void *segments = CallVector<void *>(base, 3)) Unload(base, segments);
}

int CountOpens(const char *name) {
  Forbidden forbidden;
  if (Library *base = FindSystemLibrary(name)) return base->open_count;
  if (Library *base = FindLoaded(name)) return base->open_count;
  return CountDeviceOpens(name);
}
}  // namespace morphos
