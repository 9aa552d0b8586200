// What other parts of the platform layer may use of intuition. Any thread. The user's desktop: see viewer.h.
#pragma once
#include <string>
#include <vector>

#include <proto/intuition.h>

#include "platform/intuition/viewer.h"

inline namespace morphos {

// Moves the pointer as a program may (input.device); null: the screen where it is.
void MovePointer(Screen *screen, int x, int y);

// Shows a requester and waits for its answer: 1.. from the left, 0 for the rightmost button. The window may be null.
// keys: as in EasyStruct::es_Flags.
int ShowRequester(Window *window, const std::string &title, const std::string &text,
                  const std::vector<std::string> &buttons, uint32_t keys = 0);
// The text of a format with %s, %d, %ld, %lu, %lx, %c, %%, each argument a word.
std::string FormatText(const char *format, const uintptr_t *arguments);
std::vector<std::string> SplitButtons(const char *buttons);  // at each |

// The Workbench screen itself, when its clients have been asked. Closing answers false, and the screen stays, while
// somebody uses it.
bool CloseWorkbenchScreen();
bool OpenWorkbenchScreen();

}  // namespace morphos
