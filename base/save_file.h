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
  const char *name;   // must last until the end
  char *beside;       // null: in place
  bool replaces;      // there is an older one
  uint32_t old_mode;  // who may do what with that
  VYR_IOStream *stream;
};

// What is there can only be written in place if it is no ordinary file, or a link, or has other names too: all of them
// must go on showing the same file.
inline bool MayBeReplaced(FileToSave *file) {
  posix::FileStatus old;
  if (!file->name || !*file->name) return false;
  file->replaces = !posix::lstat(file->name, &old);
  if (!file->replaces) return true;
  file->old_mode = old.mode;
  return old.kind == posix::FileStatus::kRegular && old.links == 1 && !posix::access(file->name, posix::kMayWrite);
}

// False with an error. Without one, and without a stream, the folder takes no new files.
inline bool OpenBeside(FileToSave *file) {
  do {
    VYR_FreeMemory(file->beside);
    if (VYR_FormatAllocString(&file->beside, "%s.%08x", file->name, uint32_t(VYR_GetPerformanceCounter())) < 0)
      return false;
    // The older one may be private, so nobody else reads this one before it has the same mode.
    if (!posix::mknod(file->beside, file->replaces ? 0600 : 0666)) {
      file->stream = morphos_file_open(file->beside, "wb");
      return file->stream || (posix::remove(file->beside), false);
    }
  } while (errno == EEXIST);
  return errno != ENOSPC || VYR_SetError("Failed to open file (error %d)", ERROR_DISK_FULL);
}

// False with an error, and then there is nothing to end.
inline bool BeginFile(FileToSave *file, const char *name) {
  *file = {name, nullptr, false, 0, nullptr};
  const bool good = !MayBeReplaced(file) || OpenBeside(file);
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
  if (whole && ((file.replaces && posix::chmod(file.beside, file.old_mode)) || posix::rename(file.beside, file.name)))
    whole = VYR_SetError("Couldn't replace '%s'", file.name);
  if (!whole) posix::remove(file.beside);
  return whole;
}

// All of it, with write(stream), which returns false with an error.
template <class Write>
bool SaveFile(const char *name, Write write) {
  FileToSave file;
  return BeginFile(&file, name) && EndFile(file, write(file.stream));
}
