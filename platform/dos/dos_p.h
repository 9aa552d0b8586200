// What the parts of the dos library share: where a path leads, who holds which file, and failures on demand.
#pragma once
#include <control.h>
#include <proto/dos.h>
#include <sys/stat.h>

#include <map>
#include <string>

#include "platform/exec/inside.h"

static_assert(sizeof(off_t) == 8 && sizeof(time_t) == 8, "files and dates of any size");

inline namespace morphos {
namespace dos {

// A file or folder by the host's own path. An empty path: nowhere, and IoErr() says why.
struct Place {
  std::string path;
  bool assigned = false;  // reached through an assign: names in it match whatever their case
  explicit operator bool() const { return !path.empty(); }
};

Place Find(const char *name);                     // in the system's words. The last part needn't exist.
std::string SystemName(const std::string &host);  // the way back: "/tmp/.../a" may be "RAM:a"
std::string ProgramFolder();                      // "" if the host doesn't tell

std::map<std::string, std::string> HostVariables();  // what programs see of them, by name
// While RAM: has no place, ENV: leads to this path, which no host has. Its folder VYR3 can still be listed, and GetVar
// knows what is in there: the host's variables.
constexpr char kEnvInMemory[] = "/dev/null/ENV", kVariablesInMemory[] = "/dev/null/ENV/VYR3";

int32_t ErrorFrom(int hostError);  // errno to IoErr
int HostErrorFrom(int32_t error);  // and back
// Both set IoErr and return the failure, so that they can stand in a return.
bool Fail(int32_t error);
bool FailFromHost();

// True if a test wants this call to fail; IoErr() is then set.
inline bool Fails(const char *function, int32_t error) { return morphos::Fails(function) && !Fail(error); }
// How much of a write still fits on the disk, and was now taken.
int64_t TakeSpace(int64_t wanted);

// Who holds a file or folder: many who share it, or one alone.
bool Hold(const struct ::stat &object, bool alone);
void LetGo(const struct ::stat &object);
bool IsHeld(const std::string &path);

void Describe(const struct ::stat &object, const std::string &path, FileInfoBlock *info);

}  // namespace dos

struct FileLock {
  dos::Place place;
  struct ::stat object;
  bool alone;
};
}  // namespace morphos
