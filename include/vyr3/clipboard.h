/* The clipboard, and the primary selection (what the middle mouse button pastes). The clipboard's texts go to and from
   other programs; all else stays in this one. The thread that started video. */
#ifndef VYR_CLIPBOARD_H
#define VYR_CLIPBOARD_H
#include <stdbool.h>
#include <stddef.h>
#ifdef __cplusplus
extern "C" {
#endif

/* UTF-8. NULL or "" clears it; false with an error. */
bool VYR_SetClipboardText(const char *text);
/* Free it with VYR_FreeMemory; "" when there is none. */
char *VYR_GetClipboardText(void);
bool VYR_HasClipboardText(void);

/* The same for the primary selection. */
bool VYR_SetPrimarySelectionText(const char *text);
char *VYR_GetPrimarySelectionText(void);
bool VYR_HasPrimarySelectionText(void);

/* Gives the bytes of one type when somebody wants them, or NULL; they stay the application's. */
typedef const void *(*VYR_ClipboardDataCallback)(void *userdata, const char *mime_type, size_t *size);
/* Called once, when the offer ends: something else was copied, here or in another program. */
typedef void (*VYR_ClipboardCleanupCallback)(void *userdata);

/* Offers data of several types ("image/png", "text/plain;charset=utf-8"). Other programs get the plain text only.
   cleanup may be NULL. False with an error. */
bool VYR_SetClipboardData(VYR_ClipboardDataCallback callback, VYR_ClipboardCleanupCallback cleanup, void *userdata,
                          const char **mime_types, size_t count);
bool VYR_ClearClipboardData(void);

/* Free it with VYR_FreeMemory. Zeros follow behind size, which may be NULL. NULL when there is no such data. */
void *VYR_GetClipboardData(const char *mime_type, size_t *size);
bool VYR_HasClipboardData(const char *mime_type);
/* What is offered, then NULL, in one block to free with VYR_FreeMemory; count may be NULL. NULL with an error. */
char **VYR_GetClipboardMimeTypes(size_t *count);

#ifdef __cplusplus
}
#endif
#endif
