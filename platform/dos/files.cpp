// Open files. A handle is used by one task at a time.
#include "platform/dos/dos_p.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/uio.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <new>

inline namespace morphos {

struct FileHandle {
  int host;
  bool writable;  // a file opened to be read becomes so at its first write
  dos::Place place;
  struct ::stat object;
  bool at_end = false;  // by the last seek: what is written next comes behind all that others wrote meanwhile
};

using namespace dos;

namespace {
// A service may be started without stdin, stdout and stderr. Their numbers would go to the first files that it opens,
// and its messages into them.
__attribute__((constructor)) void OccupyStandardFiles() {
  for (int host = 0; host <= STDERR_FILENO; ++host)
    if (fcntl(host, F_GETFD) < 0 && open("/dev/null", O_RDWR) < 0) open("/", O_PATH);
}

bool IsRegular(const FileHandle *file) { return S_ISREG(file->object.st_mode); }

// A pipe waits for its other end, which a signal may interrupt.
int OpenPatiently(const char *path, int flags) {
  int host, number;
  char more;
  do host = open(path, flags | O_CLOEXEC, 0666);
  while (host < 0 && errno == EINTR);
  if (host >= 0 || sscanf(path, "/proc/self/fd/%d%c", &number, &more) != 1) return host;
  // It is open already, though /proc may be missing, or the file's mode keep its owner out.
  const int error = errno;
  host = fcntl(number, F_DUPFD_CLOEXEC, 0);
  if (host < 0) errno = error;
  return host;
}

int OpenHost(const char *path, int32_t mode, bool *writable) {
  *writable = mode != MODE_OLDFILE;
  if (mode == MODE_OLDFILE) return OpenPatiently(path, O_RDONLY);
  struct ::stat object;
  if (!stat(path, &object) && S_ISFIFO(object.st_mode)) {
    // A reader that leaves is an error of the next write, not the end of the program.
    struct sigaction former;
    if (!sigaction(SIGPIPE, nullptr, &former) && former.sa_handler == SIG_DFL) signal(SIGPIPE, SIG_IGN);
    return OpenPatiently(path, O_WRONLY);  // who could also read it would not even learn of that
  }
  int host = OpenPatiently(path, O_RDWR | O_CREAT);
  if (host >= 0 || errno != EACCES) return host;
  host = OpenPatiently(path, O_WRONLY);  // such as a pipe of the machine, or a file that others may only fill
  if (host < 0 && mode == MODE_READWRITE) {
    *writable = false;
    host = OpenPatiently(path, O_RDONLY);
  }
  if (host < 0) errno = EACCES;  // not that a file is missing which couldn't be made
  return host;
}

// Emptying comes last: a file that somebody has open stays as it is.
bool Claim(FileHandle *file, int32_t mode) {
  if (fstat(file->host, &file->object)) return FailFromHost();
  if (S_ISDIR(file->object.st_mode)) return Fail(ERROR_OBJECT_WRONG_TYPE);
  if (!IsRegular(file)) return true;
  if (!Hold(file->object, mode == MODE_NEWFILE)) return Fail(ERROR_OBJECT_IN_USE);
  if (mode != MODE_NEWFILE || !ftruncate(file->host, 0)) return true;
  FailFromHost();
  LetGo(file->object);
  return false;
}

// The same file once more. Without /proc only its name leads there, if that still does.
int OpenToWrite(const FileHandle *file) {
  std::string self = "/proc/self/fd/" + std::to_string(file->host);
  int host = open(self.c_str(), O_RDWR | O_CLOEXEC);
  if (host >= 0 || errno != ENOENT) return host;
  host = open(file->place.path.c_str(), O_RDWR | O_CLOEXEC);
  struct ::stat found;
  if (host < 0 || (!fstat(host, &found) && IsSame(found, file->object))) return host;
  close(host);
  errno = ENOENT;
  return -1;
}

bool MakeWritable(FileHandle *file) {
  if (file->writable) return true;
  int host = OpenToWrite(file);
  if (host < 0) return FailFromHost();
  off_t position = lseek(file->host, 0, SEEK_CUR);
  bool moved = position < 0 || lseek(host, position, SEEK_SET) == position;
  if (moved) moved = dup3(host, file->host, O_CLOEXEC) >= 0;
  if (!moved) FailFromHost();
  close(host);
  return file->writable = moved;
}

ssize_t WriteHost(FileHandle *file, const char *data, size_t size) {
  if (file->at_end && IsRegular(file)) {
    iovec part = {const_cast<char *>(data), size};
    ssize_t count = pwritev2(file->host, &part, 1, -1, RWF_APPEND);
    if (count >= 0 || (errno != ENOSYS && errno != EOPNOTSUPP)) return count;
    lseek(file->host, 0, SEEK_END);
  }
  return write(file->host, data, size);
}
}  // namespace

FileHandle *Open(const char *name, int32_t mode) {
  if (Fails("Open", ERROR_OBJECT_IN_USE)) return nullptr;
  if (mode < MODE_READWRITE || mode > MODE_NEWFILE) return Fail(ERROR_ACTION_NOT_KNOWN), nullptr;
  Place place = Find(name);
  if (!place) return nullptr;
  bool writable;
  int host = OpenHost(place.path.c_str(), mode, &writable);
  if (host < 0) return FailFromHost(), nullptr;
  auto *file = new (std::nothrow) FileHandle{host, writable, place, {}};
  if (file && Claim(file, mode)) return file;
  if (!file) Fail(ERROR_NO_FREE_STORE);
  delete file;
  close(host);
  return nullptr;
}

bool Close(FileHandle *file) {
  if (!file) return Fail(ERROR_INVALID_LOCK);
  if (IsRegular(file)) LetGo(file->object);
  bool closed = !close(file->host) || errno == EINTR || FailFromHost();
  delete file;
  return !Fails("Close", ERROR_DISK_FULL) && closed;
}

int32_t Read(FileHandle *file, void *buffer, int32_t size) {
  if (Fails("Read", ERROR_READ_PROTECTED)) return -1;
  // The host may give less than there is, for a pipe or almost 2 GiB: that must not look like the end of the file. Only
  // terminals and other devices end a read where they like.
  int64_t total = 0;
  for (;;) {
    ssize_t count = read(file->host, static_cast<char *>(buffer) + total, size - total);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return FailFromHost(), -1;
    total += count;
    if (total == size || !count || S_ISCHR(file->object.st_mode)) return total;
  }
}

int32_t Write(FileHandle *file, const void *buffer, int32_t size) {
  if (Fails("Write", ERROR_DISK_FULL) || !MakeWritable(file)) return -1;
  int64_t fits = TakeSpace(size), total = 0;
  while (total < fits) {
    ssize_t count = WriteHost(file, static_cast<const char *>(buffer) + total, fits - total);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return FailFromHost(), total ? total : -1;
    total += count;
  }
  file->at_end = false;
  if (fits < size) Fail(ERROR_DISK_FULL);
  return fits < size && !total ? -1 : total;
}

// Nothing waits here: writes have reached the host.
bool Flush(FileHandle *) { return !Fails("Flush", ERROR_DISK_FULL); }

bool FlushDisk(FileHandle *file) {
  if (Fails("FlushDisk", ERROR_DISK_FULL)) return false;
  return !fsync(file->host) || errno == EINVAL || FailFromHost();  // not everything lies on a disk
}

int64_t Seek64(FileHandle *file, int64_t offset, int32_t from) {
  if (Fails("Seek", ERROR_SEEK_ERROR)) return -1;
  off_t old = lseek(file->host, 0, SEEK_CUR);
  if (old < 0) return FailFromHost(), -1;
  if (from == OFFSET_CURRENT && !offset) return old;
  struct ::stat now;
  if (fstat(file->host, &now)) return FailFromHost(), -1;
  int64_t base = from == OFFSET_BEGINNING ? 0 : from == OFFSET_CURRENT ? old : now.st_size, target;
  if (from < OFFSET_BEGINNING || from > OFFSET_END || __builtin_add_overflow(base, offset, &target) || target < 0 ||
      (IsRegular(file) && target > now.st_size))
    return Fail(ERROR_SEEK_ERROR), -1;
  if (lseek(file->host, target, SEEK_SET) < 0) return FailFromHost(), -1;
  file->at_end = from == OFFSET_END && !offset;
  return old;
}

bool ExamineFH64(FileHandle *file, FileInfoBlock *info, const void *) {
  if (Fails("Examine", ERROR_OBJECT_NOT_FOUND)) return false;
  struct ::stat now;
  if (fstat(file->host, &now)) return FailFromHost();
  Describe(now, file->place.path, info);
  return true;
}
}  // namespace morphos
