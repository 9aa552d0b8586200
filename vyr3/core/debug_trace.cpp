// Developer traces on the debug output. Any thread; lines of several may mix.
#include "debug_trace.h"

#include <vyr3/format.h>

#include <atomic>
#include <cstdarg>
#include <cstring>
#include <proto/dos.h>

#include "frame/opener.h"

struct TraceState {
  std::atomic<int> level = -1;  // not asked yet
  std::atomic<bool> busy = false;
};
static PerOpener<TraceState> state;

int VYR_SYS_IsDebugTraceEnabled() {
  char value[4];
  state->level = GetVar("VYR3_HINT_DEBUG", value, sizeof value, 0) == 1 && *value == '1';
  return state->level;
}

bool DebugTraceEnabled() {
  int level = state->level;
  return (level < 0 ? VYR_SYS_IsDebugTraceEnabled() : level) > 0;
}

void VYR_SYS_DebugTrace(const char *function, const char *format, ...) {
  if (state->busy.exchange(true)) return;  // a trace from within this one
  char text[1024];
  size_t start = size_t(VYR_FormatString(text, sizeof text, "[%s] ", function ? function : "?"));
  if (start >= sizeof text) start = 0;
  va_list arguments;
  va_start(arguments, format);
  VYR_FormatStringV(text + start, sizeof text - start, format ? format : "", arguments);
  va_end(arguments);
  size_t length = strlen(text);
  if (length + 1 < sizeof text && (!length || text[length - 1] != '\n')) {
    text[length] = '\n';
    text[length + 1] = 0;
  }
  for (const char *character = text; *character; ++character) RawPutChar(uint8_t(*character));
  state->busy = false;
}
