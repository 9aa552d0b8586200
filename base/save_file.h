// Saving files so that a failure costs nothing. Any thread.
#pragma once
#include <proto/dos.h>
#include <proto/posix.h>
#include <vyr3/error.h>
#include <vyr3/format.h>
#include <vyr3/iostream.h>
#include <vyr3/timer.h>

#include "owner.h"

// A file on its way: written beside its name, which gets it when it is whole. So the older one stays after a failure,
// and of two programs that save at once one wins.
struct FileToSave {
  const char *name;       // must last until the end
  char *beside;           // null: in place
  bool replaces;          // there is an older one
  posix::FileStatus old;  // that one's
  VYR_IOStream *stream;
};

// What is there can only be written in place if it is no ordinary file, or a link, or has other names too: all of them
// must go on showing the same file.
inline bool MayBeReplaced(FileToSave *file) {
  if (!file->name || !*file->name) return false;
  file->replaces = !posix::lstat(file->name, &file->old);
  return !file->replaces || (file->old.kind == posix::FileStatus::kRegular && file->old.links <= 1 &&
                             !posix::access(file->name, posix::kMayWrite));
}

// Whether the new file belongs to whom the older one does. Not everybody may give his files away.
inline bool HasSameOwner(const FileToSave &file) {
  posix::FileStatus made;
  return !file.replaces ||
         (!posix::lstat(file.beside, &made) && made.owner == file.old.owner && made.group == file.old.group) ||
         !posix::chown(file.beside, file.old.owner, file.old.group);
}

// False with an error. Without one, and without a stream, the file must be written in place.
inline bool OpenBeside(FileToSave *file, uint32_t mode) {
  do {
    VYR_FreeMemory(file->beside);
    if (VYR_FormatAllocString(&file->beside, "%s.%08x", file->name, uint32_t(VYR_GetPerformanceCounter())) < 0)
      return false;
    // The older one may be private, so nobody else reads this one before it has the same mode.
    if (!posix::mknod(file->beside, file->replaces ? 0600 : mode)) {
      const bool same = HasSameOwner(*file);
      if (same) file->stream = morphos_file_open(file->beside, "wb");
      if (!file->stream) posix::remove(file->beside);
      return file->stream || !same;
    }
  } while (errno == EEXIST);
  return errno != ENOSPC || VYR_SetError("Failed to open file (error %d)", ERROR_DISK_FULL);
}

// mode: who may do what with a new file, as far as the user's settings allow it. False with an error, and then there is
// nothing to end.
inline bool BeginFile(FileToSave *file, const char *name, uint32_t mode = 0666) {
  *file = {};
  file->name = name;
  const bool good = !MayBeReplaced(file) || OpenBeside(file, mode);
  if (file->stream) return true;
  VYR_FreeMemory(file->beside);
  file->beside = nullptr;
  if (good) file->stream = morphos_file_open(name, "wb");
  return file->stream;
}

// Closes the stream. False with an error, and for a file that isn't whole.
inline bool EndFile(const FileToSave &file, bool whole) {
  whole = VYR_CloseIO(file.stream) && whole;
  if (!file.beside) {
    if (!whole && !file.replaces) posix::remove(file.name);
    return whole;
  }
  OwnedMemory<char> beside(file.beside);
  if (whole && ((file.replaces && posix::chmod(file.beside, file.old.mode)) || posix::rename(file.beside, file.name)))
    whole = VYR_SetError("Couldn't replace '%s'", file.name);
  if (!whole) posix::remove(file.beside);
  return whole;
}

// All of it, with write(stream), which returns false with an error.
template <class Write>
bool SaveFile(const char *name, Write write, uint32_t mode = 0666) {
  FileToSave file;
  return BeginFile(&file, name, mode) && EndFile(file, write(file.stream));
}
