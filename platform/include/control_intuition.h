// The hand from outside on intuition: the user's keyboard, mouse, monitors and eyes. The libraries never use it.
//
// When a function returns, its messages are in the programs' ports. The Workbench opens and closes in
// control_workbench.h. FailCalls (control_exec.h) knows
// OpenWindowTagList, OpenScreenTagList, LockPubScreen, LockPubScreenList, GetMonitorList, AllocBitMap, NewObjectA, ...
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include <proto/intuition.h>

inline namespace morphos {
#pragma GCC visibility push(default)

// Monitors have numbers from 0 on, and the first is always there. A monitor is only a display for programs if a public
// screen is on it. Returns the new one's number, or -1.
int AddMonitor(const char *name, int width, int height, const char *public_screen);  // null: without a screen
bool RemoveMonitor(const char *name);                     // false while a program uses a screen on it
void SetMonitorSize(int monitor, int width, int height);  // of its desktop mode and public screen; 0: the first one
// Monitors say that they have hardware for OpenGL, so that programs let it draw straight on a screen of their own.
void OfferHardware3D(bool offered);

// Keys by their raw codes; qualifier keys count while they are down.
void PressKey(uint8_t raw_key);
void ReleaseKey(uint8_t raw_key);
void TypeText(const char *utf8);

// The mouse. Positions on a screen are its pixels.
void MoveMouse(Screen *screen, int x, int y);          // null: the front screen of the first monitor
void MoveMouseInWindow(Window *window, int x, int y);  // from the left top inside the borders
void MoveMouseBy(int x, int y);
void PressButton(uint16_t button);  // SELECTDOWN, MENUDOWN, MIDDLEDOWN
void ReleaseButton(uint16_t button);
void TurnWheel(int x, int y);  // y > 0: up, away from the user

// Windows, as the user handles them with the mouse.
Window *FindWindow(const char *title);  // the frontmost with this title, or null
Window *ActiveWindow();                 // or null
enum class WindowPart { kClose, kIconify, kNextDisplay, kDepth, kTitleBar, kSizeGadget };
bool ClickWindow(Window *window, WindowPart part);               // false when it has none
bool DragWindow(Window *window, WindowPart part, int x, int y);  // kTitleBar moves it, kSizeGadget sizes it
bool ChooseMenuItem(Window *window, const char *label);          // false when there is none

// Requesters. Each new one asks the handler for the number of the pressed button, as EasyRequestArgs returns it; -1
// leaves it on the screen. Without a handler the user answers; where no desktop shows the screen, that is the rightmost
// button at once, and the text goes to the terminal.
struct ShownRequester {
  std::string title, text;
  std::vector<std::string> buttons;
};
void OnRequester(int (*handler)(void *data, const ShownRequester &requester), void *data);

// The same for file requesters.
struct ShownFileRequester {
  std::string title, accept = "OK", cancel = "Cancel", drawer, file, pattern;
  bool patterns = false, many = false, save = false, drawers_only = false;
};
struct FileAnswer {
  std::string drawer;
  std::vector<std::string> names;
  bool accepted = true;
};
void OnFileRequester(FileAnswer (*handler)(void *data, const ShownFileRequester &requester), void *data);

// How the system grants what programs ask for. Zeros: at once and exactly.
void DelayWindowChanges(int milliseconds);      // boxes that programs set by SetAttrsA come so much later
void AdjustWindowSizes(int width, int height);  // inner sizes become the next lower multiple

// What the monitor shows. Pixels are 0xFFRRGGBB.
struct Picture {
  int width, height;
  std::vector<uint32_t> pixels;
  uint32_t At(int x, int y) const { return pixels[size_t(y) * size_t(width) + size_t(x)]; }
};
Picture TakePicture(int monitor = 0);
// Draws what changed since the last call into a picture that was up to date then, and returns how many pixels that
// were. Only for monitors that no window of the desktop shows.
size_t RefreshPicture(Picture *picture, int monitor);
bool SavePicture(const char *path, int monitor = 0);  // a BMP file of the host

#pragma GCC visibility pop
}  // namespace morphos
