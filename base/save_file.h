// Saving files so that a failure costs nothing. Any thread.
#pragma once
#include <proto/dos.h>
#include <proto/posix.h>
#include <vyr3/error.h>
#include <vyr3/format.h>
#include <vyr3/iostream.h>
#include <vyr3/random.h>

#include "owner.h"

// A file on its way. When it is whole it replaces the one of its name; where none was, none stays after a failure.
struct FileToSave {
  const char *name;   // must last until the end
  char *beside;       // where it is written meanwhile; null: in place
  bool replaces;      // there is an older one
  uint32_t old_mode;  // who may do what with that
  VYR_IOStream *stream;
};

// Opens a new file beside an ordinary one. Without a name for it, what is there can only be written in place: a link,
// and whoever else uses a file under another name, must go on seeing the same file.
inline void OpenBeside(FileToSave *file, const posix::FileStatus &old) {
  if (old.kind != posix::FileStatus::kRegular || old.links != 1 || posix::access(file->name, posix::kMayWrite)) return;
  if (VYR_FormatAllocString(&file->beside, "%s.%08x", file->name, VYR_RandomBits()) < 0) return;
  file->old_mode = old.mode;
  file->stream = morphos_file_open(file->beside, "wxb");
}

// False with an error, and then there is nothing to end.
inline bool BeginFile(FileToSave *file, const char *name) {
  posix::FileStatus old;
  *file = {name, nullptr, name && *name && !posix::lstat(name, &old), 0, nullptr};
  if (file->replaces) OpenBeside(file, old);
  if (file->stream) return true;
  const bool full = file->beside && IoErr() == ERROR_DISK_FULL;
  VYR_FreeMemory(file->beside);
  file->beside = nullptr;
  if (!full) file->stream = morphos_file_open(name, "wb");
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
  if (whole && (posix::chmod(file.beside, file.old_mode) || posix::rename(file.beside, file.name)))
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
