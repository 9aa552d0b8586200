// The clipboard's part of VYR_VideoDevice, and what the event senders ask of its front end. The video thread.
#pragma once
#include <cstddef>
#include <cstdint>

#include "defaults_p.h"

struct VYR_VideoDevice;

struct VideoClipboard {
  // A driver that only knows texts leaves the first four out.
  char **(*get_text_mime_types)(VYR_VideoDevice *device, size_t *count);
  bool (*set_clipboard_data)(VYR_VideoDevice *device);
  void *(*get_clipboard_data)(VYR_VideoDevice *device, const char *mime_type, size_t *size);
  bool (*has_clipboard_data)(VYR_VideoDevice *device, const char *mime_type);
  bool (*set_clipboard_text)(VYR_VideoDevice *device, const char *text);
  char *(*get_clipboard_text)(VYR_VideoDevice *device);  // the caller's
  bool (*has_clipboard_text)(VYR_VideoDevice *device);
  void (*update_clipboard)(VYR_VideoDevice *device) = kDoNothing;  // reports what other programs have copied
  bool (*set_primary_selection_text)(VYR_VideoDevice *device, const char *text);
  char *(*get_primary_selection_text)(VYR_VideoDevice *device);
  bool (*has_primary_selection_text)(VYR_VideoDevice *device);

  // What the application offers.
  uint32_t clipboard_sequence;  // never 0 for an offer
  const void *(*clipboard_callback)(void *userdata, const char *mime_type, size_t *size);
  void (*clipboard_cleanup)(void *userdata);
  void *clipboard_userdata;
  char **clipboard_mime_types;
  int num_clipboard_mime_types;
  char *primary_selection_text;  // while the driver keeps none
};

void VYR_CancelClipboardData(uint32_t sequence);  // 0: whatever is offered
bool VYR_SaveClipboardMimeTypes(const char *const *types, size_t count);
