// Saving files so that a failure costs nothing: an older file stays until the new one is whole. Any thread.
#pragma once
#include <proto/dos.h>
#include <proto/replacement.h>
#include <vyr3/iostream.h>

#include "errors.h"

struct FileToSave {
  Replacement *replacement;
  VYR_IOStream *stream;
};

// mode: who may do what with a new file, as far as the user's settings allow it. False with an error, and then there is
// nothing to end.
inline bool BeginFile(FileToSave *file, const char *name, uint32_t mode = 0666) {
  *file = {};
  if (!name || !*name) return InvalidParameter("file");
  file->replacement = BeginReplacement(name, mode);
  if (!file->replacement) return VYR_SetError("Failed to open file (error %d)", int(IoErr()));
  file->stream = morphos_file_open(file->replacement->path, "wb");
  if (!file->stream) EndReplacement(file->replacement, false);
  return file->stream;
}

// Closes the stream. False with an error, and for a file that isn't whole.
inline bool EndFile(const FileToSave &file, bool whole) {
  whole = VYR_CloseIO(file.stream) && whole;
  return EndReplacement(file.replacement, whole) ||
         (whole && VYR_SetError("Couldn't replace the file (error %d)", int(IoErr())));
}

// All of it, with write(stream), which returns false with an error.
template <class Write>
bool SaveFile(const char *name, Write write, uint32_t mode = 0666) {
  FileToSave file;
  return BeginFile(&file, name, mode) && EndFile(file, write(file.stream));
}
