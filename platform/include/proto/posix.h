// The runtime library's POSIX-style calls on the system's paths: assigns and the task's own current directory hold here
// too, and an empty path is that directory. Any task. Results and errno as the host's own functions of these names give
// them.
#pragma once
#include <cerrno>
#include <cstddef>
#include <cstdint>

inline namespace morphos {
namespace posix {

struct FileStatus {
  enum Kind : uint32_t { kOther, kRegular, kDirectory } kind;
  int64_t size;
  int64_t changed, modified, accessed;  // seconds since 1970 UTC; changed: of the status
};
struct Directory;
struct DirectoryEntry {
  const char *name;  // until the next readdir or closedir
};

struct TimeSpec {
  int64_t seconds;  // since 1970 UTC
  int32_t nanoseconds;
};
struct CalendarTime {
  int32_t second, minute, hour;
  int32_t day;         // 1..31
  int32_t month;       // 0..11
  int32_t year;        // since 1900
  int32_t weekday;     // 0 Sunday
  int32_t year_day;    // 0..365
  int32_t summer;      // above 0: summer time
  int32_t utc_offset;  // seconds east of UTC
};

#pragma GCC visibility push(default)

Directory *opendir(const char *path);
DirectoryEntry *readdir(Directory *directory);  // also "." and ".."
int closedir(Directory *directory);
int stat(const char *path, FileStatus *status);
int mkdir(const char *path, uint32_t mode);
int mknod(const char *path, uint32_t mode);  // a new, empty file; never one that is there
int remove(const char *path);                // a file or an empty directory
int rename(const char *from, const char *to);
char *getcwd(char *buffer, size_t size);
const char *strerror(int error);  // text for good, any thread

int clock_gettime(TimeSpec *now);  // the real-time clock
CalendarTime *localtime_r(const int64_t *seconds, CalendarTime *result);
CalendarTime *gmtime_r(const int64_t *seconds, CalendarTime *result);

#pragma GCC visibility pop
}  // namespace posix
}  // namespace morphos
