// Shared objects by way of the host's loader. Any task.
#include <control.h>
#include <dlfcn.h>
#include <proto/dynload.h>

#include <string>
#include <utility>

inline namespace morphos {
namespace {
thread_local std::string lastText;
thread_local bool hasText;

void *Check(void *result) {
  const char *text = dlerror();
  hasText = !result;
  if (hasText) lastText = text ? text : "Not found";
  return result;
}
}  // namespace

void *DynLoadOpen(const char *name, int) {
  std::string path = name ? name : "";
  if (path.find_first_of("/:") != std::string::npos) path = HostPath(name);
  if (path.empty()) return lastText = "File not found", hasText = true, nullptr;
  return Check(dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL));
}

void *DynLoadSymbol(void *object, const char *name) { return Check(dlsym(object, name)); }

void DynLoadClose(void *object) {
  if (object) dlclose(object);
}

const char *DynLoadError() { return std::exchange(hasText, false) ? lastText.c_str() : nullptr; }
}  // namespace morphos
