// muimaster.library: a question to the user that needs no window. Any task; returns with the answer.
#pragma once
#include <cstdint>

inline namespace morphos {
#pragma GCC visibility push(default)

// gadgets: the buttons' texts with '|' between them; '*' before one makes it the default. parameters: the words for
// format. 1 is the leftmost button, then 2, ...; the rightmost is 0. flags: 0, or the button for Escape as in es_Flags.
int32_t MUI_RequestA(void *application, void *window, uint32_t flags, const char *title, const char *gadgets,
                     const char *format, const void *parameters);

#pragma GCC visibility pop
}  // namespace morphos
