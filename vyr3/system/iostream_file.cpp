// Streams over files. One thread at a time for each stream.
//
// Small reads that follow each other are served from a buffer that is read ahead; writes go to the system at once.
// Nobody notices the buffer: it ends when the stream moves back, is flushed or written to, when a stream of this opener
// writes any file, and for good when others can reach the file's handle.
#include <proto/posix.h>
#include <vyr3/iostream.h>

#include <algorithm>
#include <atomic>
#include <cstring>

#include "base/errors.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "base/semaphore.h"
#include "core/debug_trace.h"
#include "frame/opener.h"
#include "system/iostream_p.h"
#include "system/lock_p.h"

struct FileWrites {
  std::atomic<uint32_t> count = 0;
  Semaphore appending;  // held from finding a file's end until something is written there
};
static PerOpener<FileWrites> file_writes;

constexpr size_t kAheadSize = 4096;
constexpr size_t kLargestTransfer = 0x7FFFFFFF;

enum class ReadAhead : uint8_t { kUnknown, kAllowed, kForbidden };

struct FileStream {
  VYR_IOStream *stream;  // its unread bytes lie between it and the handle's position
  FileHandle *handle;
  bool append, writable, readable, autoclose;
  ReadAhead read_ahead;
  uint32_t writes_seen;
  bool moved;      // since the last read
  uint8_t *ahead;  // the buffer, null until the first small read

  int64_t Unread() const { return int64_t(stream->unread); }
};

// The error of a dos call that has just failed.
static bool DosError(const char *what) { return VYR_SetError("%s (error %ld)", what, long(IoErr())); }

// Puts the handle where the stream is.
static bool DropAhead(FileStream *file) {
  if (file->Unread() && Seek64(file->handle, -file->Unread(), OFFSET_CURRENT) < 0) return false;
  file->stream->unread = 0;
  return true;
}

// What the system knows of the open file, as answer picks it; -1 with an error.
static int64_t AskSystem(void *userdata, int64_t (*answer)(const FileInfoBlock &info)) {
  auto *info = static_cast<FileInfoBlock *>(AllocDosObject(DOS_FIB));
  if (!info) return VYR_SetError("Couldn't allocate FileInfoBlock"), -1;
  int64_t result = -1;
  if (ExamineFH64(static_cast<FileStream *>(userdata)->handle, info))
    result = answer(*info);
  else
    DosError("Couldn't get file size");
  FreeDosObject(DOS_FIB, info);
  return result;
}

static int64_t FileSize(void *userdata) {
  return AskSystem(userdata, [](const FileInfoBlock &info) { return info.size; });
}

int64_t VYR_GetFileMode(VYR_IOStream *file) {
  return AskSystem(file->userdata, [](const FileInfoBlock &info) { return int64_t(info.mode); });
}

static int64_t Position(FileStream *file) {
  int64_t position = Seek64(file->handle, 0, OFFSET_CURRENT);
  if (position < 0) return DosError("Couldn't change file position"), -1;
  return position - file->Unread();
}

static int64_t FileSeek(void *userdata, int64_t offset, int whence) {
  auto *file = static_cast<FileStream *>(userdata);
  if (whence < VYR_IO_SEEK_START || whence > VYR_IO_SEEK_END) {
    if (DebugTraceEnabled()) VYR_SYS_DebugTrace(__func__, "Unknown value for 'whence'");
    return VYR_SetError("Unknown value for 'whence'"), -1;
  }
  int64_t target = offset;
  if (whence == VYR_IO_SEEK_CURRENT || file->Unread()) {
    int64_t here = Position(file);
    if (here < 0) return -1;
    if (whence == VYR_IO_SEEK_CURRENT && !CheckedAdd(here, offset, &target)) target = INT64_MAX;  // no file has that
    if (whence != VYR_IO_SEEK_END && target >= here && target - here <= file->Unread()) {
      file->stream->next += target - here;
      file->stream->unread -= size_t(target - here);
      return target;
    }
  }
  if (Seek64(file->handle, target, whence == VYR_IO_SEEK_END ? OFFSET_END : OFFSET_BEGINNING) < 0) {
    if (DebugTraceEnabled()) {
      VYR_SYS_DebugTrace(__func__, "Couldn't change file position newPos=%d (error %ld)", int(target), long(IoErr()));
    }
    return DosError("Couldn't change file position"), -1;
  }
  file->stream->unread = 0;
  file->moved = true;
  return Position(file);
}

// Only true files may be read ahead: others would wait for bytes that nobody has asked for.
static bool PrepareAhead(FileStream *file) {
  if (file->read_ahead != ReadAhead::kUnknown) return file->read_ahead == ReadAhead::kAllowed;
  file->read_ahead = ReadAhead::kForbidden;
  if (FileSize(file) > 0) file->ahead = static_cast<uint8_t *>(VYR_AllocateMemory(kAheadSize));
  if (file->ahead)
    file->read_ahead = ReadAhead::kAllowed;
  else
    VYR_ClearError();
  return file->ahead;
}

// False when the bytes must be read directly: after a failure ahead those that are wanted may still be fine.
static bool FillAhead(FileStream *file) {
  if (!PrepareAhead(file)) return false;
  int32_t got = Read(file->handle, file->ahead, kAheadSize);
  if (got < 0) return false;
  file->stream->next = file->ahead;
  file->stream->unread = size_t(got);
  return true;
}

static size_t TakeAhead(FileStream *file, void *buffer, size_t size) {
  VYR_IOStream *stream = file->stream;
  size = std::min(size, stream->unread);
  if (size) memcpy(buffer, stream->next, size);
  stream->next += size;
  stream->unread -= size;
  return size;
}

static bool ReadError(VYR_IOStatus *status) {
  *status = VYR_IO_STATUS_ERROR;
  return DosError("Error reading from datastream");
}

static size_t FileRead(void *userdata, void *buffer, size_t size, VYR_IOStatus *status) {
  auto *file = static_cast<FileStream *>(userdata);
  if (!file->readable) {
    *status = VYR_IO_STATUS_WRITEONLY;
    return VYR_SetError("Write-only file");
  }
  size = std::min(size, kLargestTransfer);
  uint32_t writes = file_writes->count.load(std::memory_order_acquire);
  bool steady = writes == file->writes_seen && !file->moved;
  if (writes != file->writes_seen && !DropAhead(file)) return ReadError(status);  // it may be old
  file->writes_seen = writes;
  file->moved = false;
  size_t done = TakeAhead(file, buffer, size);
  if (done == size) return done;
  char *rest = static_cast<char *>(buffer) + done;
  if (steady && size - done < kAheadSize / 2 && FillAhead(file)) {
    done += TakeAhead(file, rest, size - done);
  } else {
    int32_t got = Read(file->handle, rest, int32_t(size - done));
    if (got < 0) return ReadError(status), done;
    done += size_t(got);
  }
  if (done < size) *status = VYR_IO_STATUS_EOF;
  return done;
}

// Without an end to seek, such as in a pipe, it writes where the handle is.
static int32_t Append(FileStream *file, const void *buffer, int32_t size) {
  {
    SemaphoreLock lock(&file_writes->appending);
    if (Seek64(file->handle, 0, OFFSET_END) >= 0) return Write(file->handle, buffer, size);
  }
  return FileSize(file) ? -1 : Write(file->handle, buffer, size);
}

static size_t FileWrite(void *userdata, const void *buffer, size_t size, VYR_IOStatus *status) {
  auto *file = static_cast<FileStream *>(userdata);
  if (!file->writable) {
    *status = VYR_IO_STATUS_READONLY;
    return VYR_SetError("Read-only file");
  }
  size = std::min(size, kLargestTransfer);
  int32_t written = -1;
  if (DropAhead(file)) {
    written = file->append ? Append(file, buffer, int32_t(size)) : Write(file->handle, buffer, int32_t(size));
  }
  if (written < 0 || size_t(written) < size) {
    *status = VYR_IO_STATUS_ERROR;
    DosError("Error writing to datastream");
  }
  file_writes->count.fetch_add(1, std::memory_order_release);
  stream_news->count.fetch_add(1, std::memory_order_release);
  return size_t(std::max(written, 0));
}

static bool FileFlush(void *userdata, VYR_IOStatus *status) {
  auto *file = static_cast<FileStream *>(userdata);
  if (DropAhead(file) && Flush(file->handle)) return true;
  *status = VYR_IO_STATUS_ERROR;
  return DosError("Error flushing datastream");
}

bool VYR_FlushFileToDisk(VYR_IOStream *file) {
  return FlushDisk(static_cast<FileStream *>(file->userdata)->handle) || DosError("Error flushing datastream");
}

static bool FileClose(void *userdata) {
  auto *file = static_cast<FileStream *>(userdata);
  bool closed = !file->autoclose || Close(file->handle) || DosError("Error closing datastream");
  VYR_FreeMemory(file->ahead);
  VYR_FreeMemory(file);
  return closed;
}

// From now on the application may use the handle itself.
static bool DescribeFile(void *userdata, VYR_PropertiesID props) {
  auto *file = static_cast<FileStream *>(userdata);
  if (!DropAhead(file)) return DosError("Couldn't change file position");
  file->read_ahead = ReadAhead::kForbidden;
  if (VYR_SetPointerProperty(props, VYR_PROP_IOSTREAM_MORPHOS_POINTER, file->handle)) return true;
  if (DebugTraceEnabled()) VYR_SYS_DebugTrace(__func__, "Failed to get IO properties");
  return false;
}

VYR_IOStream *VYR_IOFromBPTR(FileHandle *handle, const char *mode, bool autoclose) {
  static constexpr VYR_IOStreamInterface iface = {sizeof iface, FileSize,  FileSeek, FileRead,
                                                  FileWrite,    FileFlush, FileClose};
  auto *file = AllocateRecord<FileStream>();
  VYR_IOStream *stream = file ? VYR_OpenIO(&iface, file) : nullptr;
  if (!stream) {
    VYR_FreeMemory(file);
    if (autoclose) Close(handle);
    return nullptr;
  }
  stream->describe = DescribeFile;
  file->stream = stream;
  file->handle = handle;
  file->append = strchr(mode, 'a');
  file->readable = strpbrk(mode, "r+");
  file->writable = strpbrk(mode, "wa+");
  file->autoclose = autoclose;
  file->read_ahead = autoclose ? ReadAhead::kUnknown : ReadAhead::kForbidden;
  return stream;
}

static bool AlreadyExists(const char *file) { return VYR_SetError("Failed to open file: '%s' already exists", file); }

// For a file that must not be there yet: makes it, unless it will only be read. Of several who try at once, one
// succeeds; the others never touch its file. Any other trouble is left to Open.
static bool CreateNew(const char *file, bool make) {
  if (make && !posix::mknod(file, 0666)) return true;
  if (make && errno == EEXIST) return AlreadyExists(file);
  if (FileLock *lock = Lock(file, ACCESS_READ)) {
    UnLock(lock);
    return AlreadyExists(file);
  }
  return IoErr() == ERROR_OBJECT_NOT_FOUND || DosError("Failed to open file");  // it may be there
}

VYR_IOStream *morphos_file_open(const char *file, const char *mode) {
  if (!file || !*file) return InvalidParameter("file"), nullptr;
  if (!mode || !strpbrk(mode, "rwa+")) return InvalidParameter("mode"), nullptr;
  int32_t access = strchr(mode, 'a') ? MODE_READWRITE : strchr(mode, 'r') ? MODE_OLDFILE : MODE_NEWFILE;
  if (DebugTraceEnabled()) {
    VYR_SYS_DebugTrace(__func__, "filename '%s' mode '%s' accessMode %ld", file, mode, long(access));
  }
  bool is_new = strchr(mode, 'x'), created = is_new && access != MODE_OLDFILE;
  if (is_new && !CreateNew(file, created)) return nullptr;
  FileHandle *handle = Open(file, access);
  if (!handle) {
    DosError("Failed to open file");
    if (created) posix::remove(file);
    return nullptr;
  }
  return VYR_IOFromBPTR(handle, mode, true);
}
