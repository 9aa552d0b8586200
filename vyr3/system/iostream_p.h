// Inside vyr3 only: what a stream consists of, and files that are open already.
#pragma once
#include <proto/dos.h>
#include <vyr3/iostream.h>

#include <atomic>
#include <cstring>

#include "frame/opener.h"
#include "system/stream_news.h"

struct VYR_IOStream {
  VYR_IOStreamInterface iface;
  void *userdata;
  VYR_IOStatus status;
  VYR_PropertiesID props;
  // Bytes that reads take at once. Only for more than these, the read function is called.
  const uint8_t *next;
  size_t unread;
  // When the error of this thread was last known to be clear.
  uint32_t news_seen;
  const void *thread;
  // Puts the stream's own properties into a new set, before anyone sees it; false with an error. May be null.
  bool (*describe)(void *userdata, VYR_PropertiesID props);
};

// Reads without any call, if all is at hand and nothing has happened since the last read; size must not be 0.
inline bool ReadAtOnce(VYR_IOStream *stream, void *buffer, size_t size) {
  if (!stream || size > stream->unread || stream->thread != &current_opener) return false;
  if (stream->news_seen != stream_news->count.load(std::memory_order_acquire)) return false;
  memcpy(buffer, stream->next, size);
  stream->next += size;
  stream->unread -= size;
  stream->status = VYR_IO_STATUS_READY;
  return true;
}

// A stream over an open file, or null with an error. With autoclose it takes the handle, on failure too; without,
// others may move the handle's position between two calls.
VYR_IOStream *VYR_IOFromBPTR(FileHandle *handle, const char *mode, bool autoclose);

// Who may do what with the file of a stream; -1 with an error.
int64_t VYR_GetFileMode(VYR_IOStream *file);

// Waits until all that was written to a file's stream has reached the disk; false with an error.
bool VYR_FlushFileToDisk(VYR_IOStream *file);
