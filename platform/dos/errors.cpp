// Why calls fail: IoErr and the host's errno, and the space on the disk. Any task.
#include "platform/dos/dos_p.h"

#include <algorithm>
#include <atomic>
#include <cerrno>

inline namespace morphos {
namespace dos {
namespace {
thread_local int32_t last_error;

struct Pair {
  int host;
  int32_t error;
};
// The first line of an error is the way there and back.
constexpr Pair kErrors[] = {
    {ENOENT, ERROR_OBJECT_NOT_FOUND},
    {ENOENT, ERROR_DIR_NOT_FOUND},
    {ENOENT, ERROR_DEVICE_NOT_MOUNTED},
    {ENOTDIR, ERROR_OBJECT_WRONG_TYPE},
    {EISDIR, ERROR_OBJECT_WRONG_TYPE},
    {EEXIST, ERROR_OBJECT_EXISTS},
    {ENOTEMPTY, ERROR_DIRECTORY_NOT_EMPTY},
    {EBUSY, ERROR_OBJECT_IN_USE},
    {ETXTBSY, ERROR_OBJECT_IN_USE},
    {EACCES, ERROR_WRITE_PROTECTED},
    {EACCES, ERROR_READ_PROTECTED},
    {EACCES, ERROR_DELETE_PROTECTED},
    {EPERM, ERROR_WRITE_PROTECTED},
    {EROFS, ERROR_DISK_WRITE_PROTECTED},
    {EXDEV, ERROR_RENAME_ACROSS_DEVICES},
    {ENOSPC, ERROR_DISK_FULL},
    {EDQUOT, ERROR_DISK_FULL},
    {EFBIG, ERROR_OBJECT_TOO_LARGE},
    {ENOMEM, ERROR_NO_FREE_STORE},
    {EMFILE, ERROR_TASK_TABLE_FULL},
    {ENFILE, ERROR_TASK_TABLE_FULL},
    {ELOOP, ERROR_TOO_MANY_LEVELS},
    {ENAMETOOLONG, ERROR_INVALID_COMPONENT_NAME},
    {ESPIPE, ERROR_SEEK_ERROR},
};

std::atomic<int64_t> free_space{-1};
}  // namespace

int32_t ErrorFrom(int hostError) {
  for (Pair pair : kErrors)
    if (pair.host == hostError) return pair.error;
  return ERROR_ACTION_NOT_KNOWN;
}

int HostErrorFrom(int32_t error) {
  for (Pair pair : kErrors)
    if (pair.error == error) return pair.host;
  return EIO;
}

bool Fail(int32_t error) {
  last_error = error;
  return false;
}

bool FailFromHost() { return Fail(ErrorFrom(errno)); }

int64_t TakeSpace(int64_t wanted) {
  int64_t left = free_space.load(std::memory_order_relaxed), taken;
  do {
    if (left < 0) return wanted;
    taken = std::min(left, wanted);
  } while (!free_space.compare_exchange_weak(left, left - taken));
  return taken;
}
}  // namespace dos

using namespace dos;

int32_t IoErr() { return last_error; }

void SetFreeSpace(int64_t bytes) { free_space = bytes; }
}  // namespace morphos
