// Stands in for what the video core has not got yet. The real functions replace these; the file goes when all are
// there.
#include "video/video_p.h"

// Gives the video functions weak definitions that do nothing or return a neutral value, so that
// code which calls them links. Where a link also holds an ordinary definition of the same name,
// the linker takes that one without a conflict.
#define MISSING __attribute__((weak))
extern VYR_VideoDevice *stand_in_device;  // for tests
VYR_VideoDevice *stand_in_device = nullptr;
// Null until something sets stand_in_device, so callers must cope with having no device.
MISSING VYR_VideoDevice *VYR_GetVideoDevice() { return stand_in_device; }
MISSING void VYR_OnWindowShown(VYR_Window *) {}
MISSING void VYR_OnWindowHidden(VYR_Window *) {}
MISSING void VYR_OnWindowMoved(VYR_Window *) {}
MISSING void VYR_OnWindowResized(VYR_Window *) {}
MISSING void VYR_OnWindowPixelSizeChanged(VYR_Window *) {}
MISSING void VYR_OnWindowDisplayChanged(VYR_Window *) {}
MISSING void VYR_OnWindowMinimized(VYR_Window *) {}
MISSING void VYR_OnWindowMaximized(VYR_Window *) {}
MISSING void VYR_OnWindowRestored(VYR_Window *) {}
MISSING void VYR_OnWindowEnter(VYR_Window *) {}
MISSING void VYR_OnWindowLeave(VYR_Window *) {}
MISSING void VYR_OnWindowFocusGained(VYR_Window *) {}
MISSING void VYR_OnWindowFocusLost(VYR_Window *) {}
MISSING void VYR_OnDisplayAdded() {}
MISSING void VYR_OnDisplayMoved() {}
MISSING void VYR_CheckWindowPixelSizeChanged(VYR_Window *) {}
MISSING void VYR_UpdateWindowGrab(VYR_Window *) {}
MISSING int VYR_IsShowingMessageBox() { return 0; }
MISSING bool VYR_HasActiveTrays() { return false; }
MISSING void VYR_CancelClipboardData(uint32_t) {}
// Reports success although nothing is saved, so a caller carries on as if the types had been
// stored.
MISSING bool VYR_SaveClipboardMimeTypes(const char *const *, size_t) { return true; }
