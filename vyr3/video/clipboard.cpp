// The application's offers on the clipboard. The video thread.
#include "video_p.h"

// The library has no clipboard yet: nothing is offered, so there is nothing to take back or to remember.
void VYR_CancelClipboardData(uint32_t) {}
bool VYR_SaveClipboardMimeTypes(const char *const *, size_t) { return true; }
