// The runtime library's POSIX-style calls, by way of the system's paths. Any task.
#include "platform/dos/dos_p.h"

#include <dirent.h>
#include <fcntl.h>
#include <proto/posix.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <ctime>
#include <new>

inline namespace morphos {
namespace posix {
using namespace dos;

struct Directory {
  DIR *host;
  DirectoryEntry entry;
};

namespace {
int Failed(int error) {
  errno = error;
  return -1;
}

// The host's path, or nowhere with errno set, also if a test wants the call to fail.
Place Reach(const char *path, const char *function, int32_t error) {
  Place place;
  if (!Fails(function, error)) place = Find(path);
  if (!place) errno = HostErrorFrom(IoErr());
  return place;
}

int64_t Seconds(const timespec &time) { return time.tv_sec; }

CalendarTime *Show(const tm &from, CalendarTime *to) {
  *to = {from.tm_sec,  from.tm_min,  from.tm_hour, from.tm_mday,  from.tm_mon,
         from.tm_year, from.tm_wday, from.tm_yday, from.tm_isdst, int32_t(from.tm_gmtoff)};
  return to;
}
}  // namespace

Directory *opendir(const char *path) {
  Place place = Reach(path, "opendir", ERROR_READ_PROTECTED);
  DIR *host = place ? ::opendir(place.path.c_str()) : nullptr;
  if (!host) return nullptr;
  auto *directory = new (std::nothrow) Directory{host, {}};
  if (!directory) ::closedir(host), errno = ENOMEM;
  return directory;
}

DirectoryEntry *readdir(Directory *directory) {
  if (Fails("readdir", ERROR_READ_PROTECTED)) return errno = EIO, nullptr;
  dirent *entry = ::readdir(directory->host);
  if (!entry) return nullptr;
  directory->entry.name = entry->d_name;
  return &directory->entry;
}

int closedir(Directory *directory) {
  int result = ::closedir(directory->host);
  delete directory;
  return result;
}

int stat(const char *path, FileStatus *status) {
  Place place = Reach(path, "stat", ERROR_READ_PROTECTED);
  struct ::stat object;
  if (!place || ::stat(place.path.c_str(), &object)) return -1;
  auto kind = S_ISREG(object.st_mode)   ? FileStatus::kRegular
              : S_ISDIR(object.st_mode) ? FileStatus::kDirectory
                                        : FileStatus::kOther;
  *status = {kind, object.st_size, Seconds(object.st_ctim), Seconds(object.st_mtim), Seconds(object.st_atim)};
  return 0;
}

int mkdir(const char *path, uint32_t mode) {
  if (!*path) return Failed(ENOENT);
  Place place = Reach(path, "mkdir", ERROR_DISK_FULL);
  if (!place || !::mkdir(place.path.c_str(), mode)) return place ? 0 : -1;
  return Failed(ReasonFor(place));
}

// Also for file systems on which the host's own mknod makes nothing.
int mknod(const char *path, uint32_t mode) {
  Place place = Reach(path, "mknod", ERROR_DISK_FULL);
  int file = place ? ::open(place.path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode) : -1;
  return file < 0 ? -1 : ::close(file);
}

int remove(const char *path) {
  Place place = Reach(path, "remove", ERROR_DELETE_PROTECTED);
  if (!place) return -1;
  return IsHeld(place.path) ? Failed(EBUSY) : ::remove(place.path.c_str());
}

int rename(const char *from, const char *to) {
  Place source = Reach(from, "rename", ERROR_DISK_FULL);
  Place target = source ? Reach(to, "", 0) : source;
  if (!target) return -1;
  // "Save.dat" leads to "save.dat" itself, if that is there: then it gets the new name as it is spelt.
  if (const char *name = FilePart(to); target.path == source.path && *name)
    target.path.replace(target.path.rfind('/') + 1, std::string::npos, name);
  return IsHeld(target.path) ? Failed(EBUSY) : ::rename(source.path.c_str(), target.path.c_str());
}

char *getcwd(char *buffer, size_t size) {
  char name[4096];
  if (Fails("getcwd", ERROR_READ_PROTECTED) || !GetCurrentDirName(name, sizeof name))
    return errno = HostErrorFrom(IoErr()), nullptr;
  if (strlen(name) >= size) return errno = ERANGE, nullptr;
  return strcpy(buffer, name);
}

const char *strerror(int error) {
  const char *text = strerrordesc_np(error);
  return text ? text : "Unknown error";
}

int clock_gettime(TimeSpec *now) {
  timespec time;
  if (::clock_gettime(CLOCK_REALTIME, &time)) return -1;
  *now = {time.tv_sec, int32_t(time.tv_nsec)};
  return 0;
}

CalendarTime *localtime_r(const int64_t *seconds, CalendarTime *result) {
  time_t time = *seconds;
  tm shown;
  return ::localtime_r(&time, &shown) ? Show(shown, result) : nullptr;
}

CalendarTime *gmtime_r(const int64_t *seconds, CalendarTime *result) {
  time_t time = *seconds;
  tm shown;
  return ::gmtime_r(&time, &shown) ? Show(shown, result) : nullptr;
}
}  // namespace posix
}  // namespace morphos
