/* Hints: named settings, from the environment or from the application. Set those that pick a driver before VYR_Init.
   "0" and "1" switch the others, unless a value is named:

   VYR_AUDIO_DRIVER, VYR_VIDEO_DRIVER, VYR_RENDER_DRIVER   names, best first: "dummy"
   VYR_INVALID_PARAM_CHECKS             "2": refuse windows, textures and so on that are gone: to find faults
   VYR_LOGGING                          what is logged: "debug", or "app=debug,*=warn"
   VYR_MAIN_CALLBACK_RATE               pictures a second with VYR_MAIN_USE_CALLBACKS, or "waitevent"
   VYR_MOUSE_DOUBLE_CLICK_TIME          milliseconds: "500"
   VYR_QUIT_ON_LAST_WINDOW_CLOSE        closing the last window also sends VYR_EVENT_QUIT: on
   VYR_RENDER_VSYNC                     new renderers wait for the display: off
   VYR_VIDEO_ALLOW_SCREENSAVER          off */
#ifndef VYR_HINTS_H
#define VYR_HINTS_H
#include <stdbool.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef enum VYR_HintPriority {
  VYR_HINT_DEFAULT, /* loses against everything */
  VYR_HINT_NORMAL,  /* loses against an environment variable of the same name */
  VYR_HINT_OVERRIDE /* wins over everything */
} VYR_HintPriority;

/* Called when a hint changes. Both values may be NULL and are valid only during the call. */
typedef void (*VYR_HintCallback)(void *userdata, const char *name, const char *old_value, const char *new_value);

/* Sets a hint at normal priority (value may be NULL); false when the environment or a higher priority wins. */
bool VYR_SetHint(const char *name, const char *value);

/* The same at a priority of your own. */
bool VYR_SetHintWithPriority(const char *name, const char *value, VYR_HintPriority priority);

/* The hint's value or NULL. It stays valid until this thread ends. */
const char *VYR_GetHint(const char *name);

/* False for 0... and false, fallback when the hint is unset or empty, else true. */
bool VYR_GetHintBoolean(const char *name, bool fallback);

/* Back to the environment's value; false when the hint was never set. */
bool VYR_ResetHint(const char *name);

/* The same for all hints. */
void VYR_ResetHints(void);

/* Calls back at once, and then at every change; false with an error. */
bool VYR_AddHintCallback(const char *name, VYR_HintCallback callback, void *userdata);

/* Ends the calls of one VYR_AddHintCallback. */
void VYR_RemoveHintCallback(const char *name, VYR_HintCallback callback, void *userdata);

#ifdef __cplusplus
}
#endif
#endif
