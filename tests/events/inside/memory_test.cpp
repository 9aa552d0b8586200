// Every lack of memory in the senders, the keymaps and the cursors.
#include "../../sweep.h"
#include "screen.h"

// Runs keyboard, mouse, pen, touch, drop and cursor calls inside SweepAllocations, on subsystems
// started by hand after VYR_INIT_EVENTS. UseEverything returns whether all the steps it checks
// worked, and the lambda passes that result on to the sweep.
static bool UseEverything() {
  VYR_Surface *surface = VYR_CreateSurface(2, 2, VYR_PIXELFORMAT_RGBA8888);
  VYR_CursorFrameInfo frames[] = {{surface, 1}, {surface, 1}};
  VYR_Keymap *keymap = VYR_CreateKeymap(false);
  VYR_AddKeyboard(1, "keyboard");
  VYR_AddMouse(1, "mouse");
  VYR_SendKeyboardUnicodeKey(0, 0x20AC);
  VYR_SendMouseButton(0, nullptr, 1, 1, true);
  // The chain stops at the first failure, so the clean-up below also runs when the surface or
  // keymap is null.
  bool worked = surface && keymap && VYR_SetCursor(VYR_CreateAnimatedCursor(frames, 2, 0, 0)) && VYR_GetCursor() &&
                VYR_SendDropfile(nullptr, "source", "file") && VYR_AddTouch(1, 0, "touch") >= 0 &&
                VYR_AddPenDevice(0, "pen", nullptr, nullptr, nullptr, true);
  VYR_Event event;
  while (VYR_PollEvent(&event)) {
  }
  VYR_DestroyKeymap(keymap);
  VYR_DestroySurface(surface);
  return worked;
}

TEST(EventMemory, SurvivesEveryLackOfIt) {
  SweepAllocations([] {
    if (!VYR_Init(VYR_INIT_EVENTS)) return false;
    bool worked = VYR_InitKeyboard();
    if (worked) {
      worked = VYR_InitMouse();
      if (worked) worked = VYR_InitPen();
      if (worked) worked = UseEverything();
      // Runs even if the mouse or pen failed to start.
      VYR_QuitTouch();
      VYR_QuitPen();
      VYR_QuitMouse();
    }
    VYR_QuitKeyboard();
    return worked;
  });
}
