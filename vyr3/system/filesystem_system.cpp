// Directories and whole files, by the calls of the system. Any thread.
#include <proto/dos.h>
#include <proto/posix.h>
#include <vyr3/format.h>
#include <vyr3/iostream.h>
#include <vyr3/string.h>

#include <cstring>

#include "base/errors.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "base/paths.h"
#include "base/save_file.h"
#include "system/filesystem_p.h"
#include "system/iostream_p.h"

// Carries out the directory and file calls through posix functions and turns their errno into an
// error message. A pattern search runs from VYR_GlobDirectory through VYR_GlobDirectoryCore, which
// calls EnumerateOnce for the top directory and again for those it descends into. The nested calls
// share a chain of Visit records on the stack, reached through userdata, which shows when a link
// leads back up. File copies go through SaveFile, with CopyContents filling the new file.
static bool SystemError(const char *what, int error) { return VYR_SetError("%s: %s", what, posix::strerror(error)); }

static bool IsOwnOrParent(const char *name) { return !strcmp(name, ".") || !strcmp(name, ".."); }

static bool Enumerate(const char *path, VYR_EnumerateDirectoryCallback callback, void *userdata, bool may_be_gone) {
  OwnedMemory<char> name(WithSeparator(path));
  if (!name) return false;
  posix::Directory *directory = posix::opendir(name.Get());
  // For a directory found during a walk, having vanished counts as being empty.
  if (!directory) return (may_be_gone && errno == ENOENT) || SystemError("Can't open directory", errno);
  VYR_EnumerationResult result = VYR_ENUM_CONTINUE;
  while (result == VYR_ENUM_CONTINUE) {
    // readdir returns null both at the end and on failure, and only errno tells them apart. It is
    // cleared each time because the callback may have changed it.
    errno = 0;
    posix::DirectoryEntry *entry = posix::readdir(directory);
    if (!entry) {
      result = errno ? VYR_ENUM_FAILURE : VYR_ENUM_SUCCESS;
      if (errno) SystemError("Can't read directory", errno);
    } else if (!IsOwnOrParent(entry->name)) {
      // The callback gets the directory with its separator, ready for JoinPath. Anything but
      // VYR_ENUM_CONTINUE ends the loop, and VYR_ENUM_SUCCESS makes an early stop count as
      // success.
      result = callback(userdata, name.Get(), entry->name);
    }
  }
  posix::closedir(directory);
  return result == VYR_ENUM_SUCCESS;
}

bool VYR_SYS_EnumerateDirectory(const char *path, VYR_EnumerateDirectoryCallback callback, void *userdata) {
  return Enumerate(path, callback, userdata, false);
}

// The directories that a walk is in, the innermost first.
struct Visit {
  FileLock *lock;
  const Visit *outer;
};

static bool LeadsBack(const Visit &here) {
  for (const Visit *outer = here.outer; outer; outer = outer->outer) {
    // SameLock returns 0 for two locks on the same object. Where a lock couldn't be had there is
    // nothing to compare, and the directory is not taken for a repeat.
    if (here.lock && outer->lock && !SameLock(here.lock, outer->lock)) return true;
  }
  return false;
}

// Passes over links that lead back up: below them is nothing new, and no end. What was found on the way may be gone by
// now.
static bool EnumerateOnce(const char *path, VYR_EnumerateDirectoryCallback callback, void *callback_userdata,
                          void *userdata) {
  auto **innermost = static_cast<const Visit **>(userdata);
  Visit here = {Lock(path, ACCESS_READ), *innermost};
  bool enumerated = true;
  if (!LeadsBack(here)) {
    *innermost = &here;
    // Only the top directory has no outer visit, so it alone must exist. Directories below are
    // entered by the callback during this call, and find this visit through *innermost.
    enumerated = Enumerate(path, callback, callback_userdata, here.outer);
    *innermost = here.outer;
  }
  // The lock is held until the levels below are done, since they compare theirs with it.
  UnLock(here.lock);
  return enumerated;
}

char **VYR_GlobDirectory(const char *path, const char *pattern, VYR_GlobFlags flags, int *count) {
  const Visit *innermost = nullptr;
  // An entry may be gone by now, or a link that leads nowhere. Any other failure would hide what is below it.
  auto get_info = [](const char *name, VYR_PathInfo *info, void *) {
    return VYR_GetPathInfo(name, info) || errno == ENOENT || errno == ELOOP;
  };
  return VYR_GlobDirectoryCore(path, pattern, flags, count, EnumerateOnce, get_info, &innermost);
}

// The nearest time that fits: a file's date may be any.
static VYR_Time TimeOf(int64_t seconds) {
  VYR_Time time;
  // 10,000,000,000 seconds would be 10^19 ns, beyond the 64-bit limit of about 9.22 * 10^18, and
  // become INT64_MAX; a date too far before 1970 becomes INT64_MIN.
  return CheckedMultiply<int64_t>(seconds, 1'000'000'000, &time) ? time : seconds < 0 ? INT64_MIN : INT64_MAX;
}

bool VYR_SYS_GetPathInfo(const char *path, VYR_PathInfo *info) {
  posix::FileStatus status;
  if (posix::stat(path, &status)) return SystemError("Can't stat", errno);
  bool directory = status.kind == posix::FileStatus::kDirectory, file = status.kind == posix::FileStatus::kRegular;
  info->type = directory ? VYR_PATHTYPE_DIRECTORY : file ? VYR_PATHTYPE_FILE : VYR_PATHTYPE_OTHER;
  info->size = directory ? 0 : uint64_t(status.size);
  info->create_time = TimeOf(status.changed);
  info->modify_time = TimeOf(status.modified);
  info->access_time = TimeOf(status.accessed);
  return true;
}

bool VYR_SYS_RemovePath(const char *path) {
  // A path that is already gone counts as removed.
  return !posix::remove(path) || errno == ENOENT || SystemError("Can't remove path", errno);
}

bool VYR_SYS_RenamePath(const char *oldpath, const char *newpath) {
  return !posix::rename(oldpath, newpath) || SystemError("Can't rename path", errno);
}

static bool CopyContents(VYR_IOStream *source, VYR_IOStream *destination) {
  constexpr size_t size = 4096;
  OwnedMemory<char> buffer(static_cast<char *>(VYR_AllocateMemory(size)));
  if (!buffer) return false;
  while (size_t got = VYR_ReadIO(source, buffer.Get(), size)) {
    if (VYR_WriteIO(destination, buffer.Get(), got) != got) return false;
  }
  // A read of 0 bytes ends the loop on an error as well as at the end of the file, so the status
  // decides. The flush must succeed too before the copy counts as complete.
  return VYR_GetIOStatus(source) == VYR_IO_STATUS_EOF && VYR_FlushIO(destination);
}

bool VYR_SYS_CopyFile(const char *oldpath, const char *newpath) {
  Owner<VYR_IOStream, VYR_CloseIO> source(morphos_file_open(oldpath, "rb"));
  const int64_t mode = source ? VYR_GetFileMode(source.Get()) : -1;
  if (mode < 0) return false;
  // Refused for the source itself. A private file's copy is private, but its owner may change it.
  return SaveFile(
      newpath, [&](VYR_IOStream *copy) { return CopyContents(source.Get(), copy); }, uint32_t(mode) | 0600);
}

static bool IsDirectory(const char *path) {
  posix::FileStatus status;
  return !posix::stat(path, &status) && status.kind == posix::FileStatus::kDirectory;
}

bool VYR_SYS_CreateDirectory(const char *path) {
  if (!posix::mkdir(path, 0770)) return true;
  // Kept because the stat in IsDirectory may overwrite errno before the message is made.
  int error = errno;
  // An existing directory counts as created, which CreateParents relies on for the parents that
  // are already there. An existing file of that name is an error.
  return (error == EEXIST && IsDirectory(path)) || SystemError("Can't create directory", error);
}

char *VYR_SYS_GetBasePath() { return VYR_DuplicateString("PROGDIR:"); }

char *VYR_SYS_GetUserFolder(int folder) {
  if (folder == 0 || folder == 2) return VYR_DuplicateString("PROGDIR:");
  return VYR_SetError("Unsupported user folder"), nullptr;
}

char *VYR_SYS_GetPrefPath(const char *organization, const char *application) {
  if (!application || !*application) return InvalidParameter("app"), nullptr;
  if (!organization) organization = "";
  char *path;
  // "Org" and "App" give "ENVARC:Org/App/"; without an organization it is "ENVARC:App/".
  if (VYR_FormatAllocString(&path, "ENVARC:%s%s%s/", organization, *organization ? "/" : "", application) < 0) {
    return nullptr;
  }
  // Not the VYR_SYS call, because the organization's directory may be missing too and the path
  // ends in a slash.
  if (VYR_CreateDirectory(path)) return path;
  VYR_FreeMemory(path);
  return nullptr;
}

char *VYR_SYS_GetCurrentDirectory() {
  OwnedMemory<char> path;
  for (size_t size = 64;; size *= 2) {
    void *larger = VYR_ReallocateMemory(path.Get(), size);
    if (!larger) return nullptr;
    // The reallocation has already dealt with the old block, so the owner must let go of it before
    // Reset, or it would be freed twice. If the reallocation fails, path still owns the old block
    // and frees it.
    path.Take();
    path.Reset(static_cast<char *>(larger));
    // One byte is held back for the slash added below. With 64 bytes the name has at most 62
    // characters, then come the slash and the NUL. A longer name gives ERANGE and a buffer twice
    // the size.
    if (posix::getcwd(path.Get(), size - 1)) break;
    if (errno != ERANGE) return SystemError("getcwd failed", errno), nullptr;
  }
  const size_t length = strlen(path.Get());
  if (!length || NeedsSeparator(path.Get())) strcpy(&path[length], "/");  // "RAM:/" would be another one
  return path.Take();
}
