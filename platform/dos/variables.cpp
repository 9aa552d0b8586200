// Variables: a task's own, which begin as those of the host's environment, and the global ones, files in ENV:.
#include "platform/dos/dos_p.h"

#include <proto/replacement.h>

#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <optional>

inline namespace morphos {
using namespace dos;

namespace {
using OwnVariables = std::map<std::string, std::optional<std::string>>;  // none: deleted by this task
thread_local std::unique_ptr<OwnVariables> ownVariables;

std::optional<std::string> OwnVariable(const char *name) {
  if (ownVariables) {
    auto found = ownVariables->find(name);
    if (found != ownVariables->end()) return found->second;
  }
  const char *value = secure_getenv(name);
  return value ? std::optional<std::string>(value) : std::nullopt;
}

void SetOwnVariable(const char *name, std::optional<std::string> value) {
  if (!ownVariables) ownVariables = std::make_unique<OwnVariables>();
  (*ownVariables)[name] = std::move(value);
}

std::optional<std::string> VariableInMemory(const std::string &path) {
  const size_t slash = path.rfind('/');
  if (path.substr(0, slash) != kVariablesInMemory) return std::nullopt;
  const auto variables = HostVariables();
  const auto found = variables.find(path.substr(slash + 1));
  return found == variables.end() ? std::nullopt : std::optional(found->second);
}

std::optional<std::string> GlobalVariable(const char *name) {
  const std::string path = std::string("ENV:") + name;
  FileHandle *file = Open(path.c_str(), MODE_OLDFILE);
  if (!file) return VariableInMemory(HostPath(path.c_str()));
  std::string value;
  char part[4096];
  int32_t count;
  while ((count = Read(file, part, sizeof part)) > 0) value.append(part, count);
  int32_t error = IoErr();
  Close(file);
  if (!count) return value;
  Fail(error);
  return std::nullopt;
}

bool Save(const std::string &path, const std::string &value) {
  for (size_t slash = path.find('/'); slash != std::string::npos; slash = path.find('/', slash + 1))
    UnLock(CreateDir(path.substr(0, slash).c_str()));
  Replacement *replacement = BeginReplacement(path.c_str(), 0666);
  if (!replacement) return false;
  FileHandle *file = Open(replacement->path, MODE_NEWFILE);
  bool written = file && Write(file, value.data(), value.size()) == int32_t(value.size());
  int32_t error = IoErr();
  bool closed = !file || Close(file);
  return EndReplacement(replacement, written && closed) || (!written && Fail(error));
}

bool IsVariableName(const char *name) { return name && *name && !strchr(name, ':') && !strchr(name, '='); }
}  // namespace

int32_t GetVar(const char *name, char *buffer, int32_t size, uint32_t flags) {
  if (!IsVariableName(name)) return Fail(ERROR_INVALID_COMPONENT_NAME), -1;
  if (!buffer || size <= 0) return Fail(ERROR_BAD_NUMBER), -1;
  std::optional<std::string> value;
  if (!(flags & GVF_GLOBAL_ONLY)) value = OwnVariable(name);
  if (!value && !(flags & GVF_LOCAL_ONLY)) {
    value = GlobalVariable(name);
    if (value && !(flags & GVF_BINARY_VAR)) value->resize(std::min(value->find('\n'), value->size()));
    if (!value) return -1;
  }
  if (!value) return Fail(ERROR_OBJECT_NOT_FOUND), -1;
  bool bare = flags & GVF_DONT_NULL_TERM && flags & GVF_BINARY_VAR;
  int32_t count = std::min<int64_t>(value->size(), size - !bare);
  memcpy(buffer, value->data(), count);
  if (!bare) buffer[count] = 0;
  Fail(value->size());
  return count;
}

bool SetVar(const char *name, const char *value, int32_t size, uint32_t flags) {
  if (!IsVariableName(name)) return Fail(ERROR_INVALID_COMPONENT_NAME);
  if (!value) return DeleteVar(name, flags);
  std::string text(value, size < 0 ? strlen(value) : size);
  if (!(flags & GVF_GLOBAL_ONLY)) return SetOwnVariable(name, text), true;
  if (!Save(std::string("ENV:") + name, text)) return false;
  return !(flags & GVF_SAVE_VAR) || Save(std::string("ENVARC:") + name, text);
}

bool DeleteVar(const char *name, uint32_t flags) {
  if (!IsVariableName(name)) return Fail(ERROR_INVALID_COMPONENT_NAME);
  if (!(flags & GVF_GLOBAL_ONLY) && OwnVariable(name)) return SetOwnVariable(name, std::nullopt), true;
  if (flags & GVF_LOCAL_ONLY) return Fail(ERROR_OBJECT_NOT_FOUND);
  bool deleted = DeleteFile((std::string("ENV:") + name).c_str());
  if (flags & GVF_SAVE_VAR) deleted |= DeleteFile((std::string("ENVARC:") + name).c_str());
  return deleted;
}
}  // namespace morphos
