// Saving files so that a failure costs nothing. Any thread.
#pragma once
#include <proto/dos.h>
#include <proto/posix.h>
#include <vyr3/error.h>
#include <vyr3/format.h>
#include <vyr3/iostream.h>
#include <vyr3/random.h>

#include "owner.h"

// The stream of a new file beside an ordinary one, and its name. Null: what is there can only be written in place, or
// nothing is there. A link and whoever else uses a file under another name must go on seeing the same file.
inline VYR_IOStream *OpenBeside(const char *file, const posix::FileStatus &old, OwnedMemory<char> *name) {
  if (old.kind != posix::FileStatus::kRegular || old.links != 1 || posix::access(file, posix::kMayWrite))
    return nullptr;
  char *beside;
  if (VYR_FormatAllocString(&beside, "%s.%08x", file, VYR_RandomBits()) < 0) return nullptr;
  name->Reset(beside);
  return morphos_file_open(beside, "wxb");
}

// Makes a file with write(stream), which returns false with an error. The file that it replaces stays as it is until
// the new one is whole; where none was, none stays after a failure.
template <class Write>
bool SaveFile(const char *file, Write write) {
  posix::FileStatus old;
  OwnedMemory<char> beside;
  const bool exists = file && *file && !posix::lstat(file, &old);
  VYR_IOStream *stream = exists ? OpenBeside(file, old, &beside) : nullptr;
  if (!stream) {
    if (beside && IoErr() == ERROR_DISK_FULL) return false;
    beside.Reset();
    stream = morphos_file_open(file, "wb");
    if (!stream) return false;
  }
  bool saved = write(stream);
  saved = VYR_CloseIO(stream) && saved;
  if (!beside) {
    if (!saved && !exists) posix::remove(file);
    return saved;
  }
  if (saved && (posix::chmod(beside.Get(), old.mode) || posix::rename(beside.Get(), file)))
    saved = VYR_SetError("Couldn't replace '%s'", file);
  if (!saved) posix::remove(beside.Get());
  return saved;
}
