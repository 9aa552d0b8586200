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

// What the monitor shows in place of a part of a window's pixels: a layer of video. Under pixels_lock.
struct WindowCover {
  virtual ~WindowCover() = default;
  virtual Area Place(const Area &inner) const = 0;  // in the window, whose borders leave this free
  // Changes a row of the window's pixels, from left to right, into what is seen there. All of it lies in the place.
  virtual void Draw(const Area &place, uint32_t *row, int left, int right, int y) = 0;
  Window *window = nullptr;  // set by CoverWindow; null when it has closed
};
bool CoverWindow(Window *window, WindowCover *cover);  // null: takes it off. False when the window has another one
void DamageCover(const WindowCover *cover);            // it looks different now; with pixels_lock

// The Workbench screen itself, when its clients have been asked. Closing answers false, and the screen stays, while
// somebody uses it.
bool CloseWorkbenchScreen();
bool OpenWorkbenchScreen();

}  // namespace morphos
