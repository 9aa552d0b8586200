// Error messages. Each thread has its own record, so any thread may call.
#include <vyr3/error.h>
#include <vyr3/format.h>

#include "system/stream_news.h"
#include "system/thread_p.h"

enum MessageCode : uint32_t { kNoMessage, kText, kOutOfMemory };

static int Format(const ErrorMessage &message, const char *format, va_list arguments) {
  va_list copy;
  va_copy(copy, arguments);
  int length = VYR_FormatStringV(message.text, message.capacity, format, copy);
  va_end(copy);
  return length;
}

bool VYR_SetErrorV(const char *format, va_list arguments) {
  if (!format) return false;
  ErrorRecord *record = VYR_GetErrorBuffer(true);
  record->current = !record->current;
  ErrorMessage &message = record->messages[record->current];
  message.code = kText;
  stream_news->count.fetch_add(1);
  int length = Format(message, format, arguments);
  if (length < 0 || size_t(length) < message.capacity || !record->reallocate) return false;
  void *grown = record->reallocate(message.text, size_t(length) + 1);
  if (!grown) {  // the message stays cut
    if (!message.text) message.code = kOutOfMemory;
    return false;
  }
  message.text = static_cast<char *>(grown);
  message.capacity = size_t(length) + 1;
  Format(message, format, arguments);
  return false;
}

bool VYR_SetOutOfMemoryError() {
  ErrorRecord *record = VYR_GetErrorBuffer(true);
  record->messages[record->current].code = kOutOfMemory;
  stream_news->count.fetch_add(1);
  return false;
}

const char *VYR_GetError() {
  const ErrorRecord *record = VYR_GetErrorBuffer(false);
  if (!record) return "";
  const ErrorMessage &message = record->messages[record->current];
  if (message.code == kOutOfMemory) return "Out of memory";
  return message.code == kText && message.text ? message.text : "";
}

bool VYR_ClearError() {
  if (ErrorRecord *record = VYR_GetErrorBuffer(false)) record->messages[record->current].code = kNoMessage;
  return true;
}
