// What the parts of the dos library share: where a path leads, who holds which file, and failures on demand.
#pragma once
#include <control.h>
#include <proto/dos.h>
#include <sys/stat.h>

#include <cerrno>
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
  int obstacle = 0;       // the host's error if the volume isn't there and couldn't be made
  explicit operator bool() const { return !path.empty(); }
};

Place Find(const char *name);                     // in the system's words. The last part needn't exist.
std::string SystemName(const std::string &host);  // the way back: "/tmp/.../a" may be "RAM:a"
std::string ProgramFolder();                      // "" if the host doesn't tell

std::map<std::string, std::string> HostVariables();  // what programs see of them, by name
// While RAM: has no place, ENV: leads to this path, which no host has. Its folder VYR3 can still be listed, and GetVar
// knows what is in there: the host's variables.
constexpr char kEnvInMemory[] = "/dev/null/ENV", kVariablesInMemory[] = "/dev/null/ENV/VYR3";

// errno, after a call with this place. Where the whole volume is missing, what kept it from being made.
inline int ReasonFor(const Place &place) { return errno == ENOENT && place.obstacle ? place.obstacle : errno; }

int32_t ErrorFrom(int hostError);  // errno to IoErr
int HostErrorFrom(int32_t error);  // and back
// Both set IoErr and return the failure, so that they can stand in a return.
bool Fail(int32_t error);
bool FailFromHost();

// True if a test wants this call to fail; IoErr() is then set.
inline bool Fails(const char *function, int32_t error) { return morphos::Fails(function) && !Fail(error); }
// How much of a write still fits on the disk, and was now taken.
int64_t TakeSpace(int64_t wanted);

inline bool IsSame(const struct ::stat &a, const struct ::stat &b) {
  return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

// Who holds a file or folder: many who share it, or one alone.
bool Hold(const struct ::stat &object, bool alone);
void LetGo(const struct ::stat &object);
bool IsHeld(const struct ::stat &object);
bool IsHeld(const std::string &path);  // a link itself, not what it leads to

void Describe(const struct ::stat &object, const std::string &path, FileInfoBlock *info);

}  // namespace dos

struct FileLock {
  dos::Place place;
  struct ::stat object;
  bool alone;
};
}  // namespace morphos
