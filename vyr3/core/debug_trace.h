// Developer traces of the code that talks to the system: on with VYR3_HINT_DEBUG=1. Any thread.
#pragma once

//   if (DebugTraceEnabled()) VYR_SYS_DebugTrace(__func__, "%d windows", count);
int VYR_SYS_IsDebugTraceEnabled();
bool DebugTraceEnabled();  // asks the system only once
void VYR_SYS_DebugTrace(const char *function, const char *format, ...) __attribute__((format(printf, 2, 3)));
