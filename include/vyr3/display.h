/* Displays and their modes. */
#ifndef VYR_DISPLAY_H
#define VYR_DISPLAY_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/pixels.h>
#include <vyr3/properties.h>
#include <vyr3/rect.h>
#ifdef __cplusplus
extern "C" {
#endif

/* A display; 0 is none. */
typedef uint32_t VYR_DisplayID;

typedef enum VYR_DisplayOrientation {
  VYR_ORIENTATION_UNKNOWN,
  VYR_ORIENTATION_LANDSCAPE,
  VYR_ORIENTATION_LANDSCAPE_FLIPPED,
  VYR_ORIENTATION_PORTRAIT,
  VYR_ORIENTATION_PORTRAIT_FLIPPED
} VYR_DisplayOrientation;

typedef struct VYR_DisplayMode {
  VYR_DisplayID displayID;
  VYR_PixelFormat format;
  int w, h;
  float pixel_density;
  float refresh_rate;
  int refresh_rate_numerator, refresh_rate_denominator; /* the same, exactly; 0 when unknown */
  void *internal;
} VYR_DisplayMode;

/* All displays, then 0, in an array to free with VYR_FreeMemory; count may be NULL. NULL with an error. */
VYR_DisplayID *VYR_GetDisplays(int *count);
VYR_DisplayID VYR_GetPrimaryDisplay(void);
VYR_DisplayID VYR_GetDisplayForPoint(const VYR_Point *point);
VYR_DisplayID VYR_GetDisplayForRect(const VYR_Rect *rect);

VYR_PropertiesID VYR_GetDisplayProperties(VYR_DisplayID display);
const char *VYR_GetDisplayName(VYR_DisplayID display);

/* Its place on the desktop, and the part that bars and docks leave free. */
bool VYR_GetDisplayBounds(VYR_DisplayID display, VYR_Rect *rect);
bool VYR_GetDisplayUsableBounds(VYR_DisplayID display, VYR_Rect *rect);
VYR_DisplayOrientation VYR_GetNaturalDisplayOrientation(VYR_DisplayID display);
VYR_DisplayOrientation VYR_GetCurrentDisplayOrientation(VYR_DisplayID display);
float VYR_GetDisplayContentScale(VYR_DisplayID display);

/* The modes for full screen, best first, then NULL, in one block to free with VYR_FreeMemory. */
VYR_DisplayMode **VYR_GetFullscreenDisplayModes(VYR_DisplayID display, int *count);
bool VYR_GetClosestFullscreenDisplayMode(VYR_DisplayID display, int w, int h, float refresh_rate,
                                         bool include_high_density_modes, VYR_DisplayMode *closest);
const VYR_DisplayMode *VYR_GetDesktopDisplayMode(VYR_DisplayID display);
const VYR_DisplayMode *VYR_GetCurrentDisplayMode(VYR_DisplayID display);

#ifdef __cplusplus
}
#endif
#endif
