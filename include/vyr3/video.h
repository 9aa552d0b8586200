/* The video system as a whole: its driver, the system's theme and the screen saver. VYR_Init(VYR_INIT_VIDEO) starts it;
   the hint VYR_VIDEO_DRIVER names the drivers to try. */
#ifndef VYR_VIDEO_H
#define VYR_VIDEO_H
#include <stdbool.h>
#ifdef __cplusplus
extern "C" {
#endif

/* The drivers that this library has, and their names; NULL with an error for an index beyond them. */
int VYR_GetNumVideoDrivers(void);
const char *VYR_GetVideoDriver(int index);

/* The name of the running driver, or NULL with an error. */
const char *VYR_GetCurrentVideoDriver(void);

typedef enum VYR_SystemTheme {
  VYR_SYSTEM_THEME_UNKNOWN,
  VYR_SYSTEM_THEME_LIGHT,
  VYR_SYSTEM_THEME_DARK
} VYR_SystemTheme;
VYR_SystemTheme VYR_GetSystemTheme(void);

/* While video runs, the screen saver is off unless the hint VYR_VIDEO_ALLOW_SCREENSAVER is 1. False with an error. */
bool VYR_ScreenSaverEnabled(void);
bool VYR_EnableScreenSaver(void);
bool VYR_DisableScreenSaver(void);

#ifdef __cplusplus
}
#endif
#endif
