/* Message boxes. */
#ifndef VYR_MESSAGEBOX_H
#define VYR_MESSAGEBOX_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/window.h>
#ifdef __cplusplus
extern "C" {
#endif

#define VYR_MESSAGEBOX_ERROR 0x10u
#define VYR_MESSAGEBOX_WARNING 0x20u
#define VYR_MESSAGEBOX_INFORMATION 0x40u

/* The button for the return key, and the one for escape. */
#define VYR_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT 0x1u
#define VYR_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT 0x2u

typedef struct VYR_MessageBoxButtonData {
  uint32_t flags;
  int buttonID;
  const char *text;
} VYR_MessageBoxButtonData;

typedef struct VYR_MessageBoxData {
  uint32_t flags;
  VYR_Window *window; /* the parent, or NULL */
  const char *title;
  const char *message;
  int numbuttons;
  const VYR_MessageBoxButtonData *buttons;
  const void *color_scheme; /* not used */
} VYR_MessageBoxData;

/* Shows a box and waits for an answer: the id of the button, or -1. Works before video is started. False with an
   error, also when the desktop ends: then save what the user was asked about. Without a desktop the message goes to
   stderr, and the answer is the button for escape, or the last one, though nobody gave it. */
bool VYR_ShowMessageBox(const VYR_MessageBoxData *data, int *button);

/* The same with one button "OK". window may be NULL. */
bool VYR_ShowSimpleMessageBox(uint32_t flags, const char *title, const char *message, VYR_Window *window);

#ifdef __cplusplus
}
#endif
#endif
