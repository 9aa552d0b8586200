// Reading from streams that may deliver in small pieces. One thread a stream.
#pragma once
#include <vyr3/error.h>
#include <vyr3/iostream.h>

#include <cstring>

#include "errors.h"

// Fills the buffer as far as the stream goes. How many bytes there were; when they are too few, VYR_GetIOStatus says
// why: VYR_IO_STATUS_READY and VYR_IO_STATUS_EOF are the end.
inline size_t ReadUpTo(VYR_IOStream *stream, void *to, size_t size) {
  size_t done = 0;
  while (done < size) {
    size_t got = VYR_ReadIO(stream, static_cast<char *>(to) + done, size - done);
    done += got;
    if (!got || VYR_GetIOStatus(stream) != VYR_IO_STATUS_READY) break;
  }
  return done;
}

// Fills the whole buffer; false with an error that says why not.
inline bool ReadAll(VYR_IOStream *stream, void *to, size_t size) {
  if (ReadUpTo(stream, to, size) == size) return true;
  VYR_IOStatus status = VYR_GetIOStatus(stream);
  if (status == VYR_IO_STATUS_READY || status == VYR_IO_STATUS_EOF) return VYR_SetError("Unexpected end of data");
  if (status == VYR_IO_STATUS_NOT_READY) return VYR_SetError("The stream has no data yet");
  return *VYR_GetError() ? false : VYR_SetError("Error reading from datastream");
}

// After a failure: the stream goes back to its place, and the error stays, even if it can't.
inline void ReturnTo(VYR_IOStream *stream, int64_t place) {
  ErrorKeeper error;
  VYR_SeekIO(stream, place, VYR_IO_SEEK_START);
}

// Whether the next bytes, at most 16, are these. The stream stays where it is, and no error is left behind.
inline bool StartsWith(VYR_IOStream *stream, const void *bytes, size_t size) {
  char start[16];
  int64_t place = stream && size <= sizeof start ? VYR_TellIO(stream) : -1;
  if (place < 0) return false;
  bool same = ReadUpTo(stream, start, size) == size && !memcmp(start, bytes, size);
  return VYR_SeekIO(stream, place, VYR_IO_SEEK_START) == place && same;
}

// Whether the stream doesn't work any more, and its error says why.
inline bool HasFailed(VYR_IOStream *stream) {
  return VYR_GetIOStatus(stream) == VYR_IO_STATUS_ERROR || VYR_TellIO(stream) < 0;
}
