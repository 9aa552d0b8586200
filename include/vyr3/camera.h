/* Cameras. This system has no driver for any, so none is ever found and the subsystem can't be started. */
#ifndef VYR_CAMERA_H
#define VYR_CAMERA_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/pixels.h>
#include <vyr3/properties.h>
#include <vyr3/surface.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef uint32_t VYR_CameraID; /* 0 is none */
typedef struct VYR_Camera VYR_Camera;

typedef struct VYR_CameraSpec {
  VYR_PixelFormat format;
  VYR_Colorspace colorspace;
  int width, height;
  int framerate_numerator, framerate_denominator; /* frames a second */
} VYR_CameraSpec;

typedef enum VYR_CameraPosition {
  VYR_CAMERA_POSITION_UNKNOWN,
  VYR_CAMERA_POSITION_FRONT_FACING,
  VYR_CAMERA_POSITION_BACK_FACING
} VYR_CameraPosition;

int VYR_GetNumCameraDrivers(void);
const char *VYR_GetCameraDriver(int index);   /* NULL with an error */
const char *VYR_GetCurrentCameraDriver(void); /* NULL: not started */

/* The cameras, then 0; free the array with VYR_FreeMemory. NULL with an error. count may be NULL, here and below. */
VYR_CameraID *VYR_GetCameras(int *count);

/* What a camera can deliver, then NULL; free the array, all in one, with VYR_FreeMemory. NULL with an error. */
VYR_CameraSpec **VYR_GetCameraSupportedFormats(VYR_CameraID camera, int *count);
const char *VYR_GetCameraName(VYR_CameraID camera); /* NULL with an error */
VYR_CameraPosition VYR_GetCameraPosition(VYR_CameraID camera);

/* Opens a camera; spec (may be NULL) is a wish. NULL with an error. Close it with VYR_CloseCamera. */
VYR_Camera *VYR_OpenCamera(VYR_CameraID camera, const VYR_CameraSpec *spec);
void VYR_CloseCamera(VYR_Camera *camera);

/* Whether the user lets the application see: 1 yes, 0 not decided yet, -1 no. */
int VYR_GetCameraPermissionState(VYR_Camera *camera);
VYR_CameraID VYR_GetCameraID(VYR_Camera *camera);                   /* 0 with an error */
VYR_PropertiesID VYR_GetCameraProperties(VYR_Camera *camera);       /* 0 with an error */
bool VYR_GetCameraFormat(VYR_Camera *camera, VYR_CameraSpec *spec); /* what the frames have; false with an error */

/* The oldest frame that waits, or NULL. Give it back soon. timestamp (may be NULL) takes its time in nanoseconds. */
VYR_Surface *VYR_AcquireCameraFrame(VYR_Camera *camera, uint64_t *timestamp);
void VYR_ReleaseCameraFrame(VYR_Camera *camera, VYR_Surface *frame);

#ifdef __cplusplus
}
#endif
#endif
