/* Cameras. This library has no driver for any yet, so VYR_Init(VYR_INIT_CAMERA) fails, and none is ever found. Any
   thread may call these.

   Once the user lets the application see, frames arrive at the camera's rate:

     VYR_Camera *camera = VYR_OpenCamera(id, NULL);
     ... wait for VYR_EVENT_CAMERA_DEVICE_APPROVED or VYR_EVENT_CAMERA_DEVICE_DENIED; its device.which is the id ...
     VYR_Surface *frame = VYR_AcquireCameraFrame(camera, NULL);
     if (frame) {
       ... draw or copy it ...
       VYR_ReleaseCameraFrame(camera, frame);
     }

   A camera that is pulled out sends VYR_EVENT_CAMERA_DEVICE_REMOVED. While it is open it goes on with black frames. */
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
  int framerate_numerator, framerate_denominator; /* frames a second: 30000 / 1001 */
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

/* What a camera can deliver, the best first, then NULL; free the array, all in one, with VYR_FreeMemory. NULL with an
   error. */
VYR_CameraSpec **VYR_GetCameraSupportedFormats(VYR_CameraID camera, int *count);
const char *VYR_GetCameraName(VYR_CameraID camera); /* NULL with an error */
VYR_CameraPosition VYR_GetCameraPosition(VYR_CameraID camera);

/* Opens a camera, once at a time. spec says what the frames shall be like: they are converted to its format and size,
   but come at the nearest rate that the camera has. What is 0 in it, or all when it is NULL, is as the camera delivers
   it: mostly video, which textures take but surfaces don't, so ask for VYR_PIXELFORMAT_XRGB8888 to draw with those.
   VYR_PIXELFORMAT_MJPG has only the camera's sizes: in another one the frames become VYR_PIXELFORMAT_XRGB8888.
   NULL with an error. Close it with VYR_CloseCamera. */
VYR_Camera *VYR_OpenCamera(VYR_CameraID camera, const VYR_CameraSpec *spec);

/* Takes the frames along that weren't released. NULL, or a camera that is closed, is ignored. */
void VYR_CloseCamera(VYR_Camera *camera);

/* Whether the user lets the application see: 1 yes, 0 not decided yet, -1 no. */
int VYR_GetCameraPermissionState(VYR_Camera *camera);
VYR_CameraID VYR_GetCameraID(VYR_Camera *camera);             /* 0 with an error */
VYR_PropertiesID VYR_GetCameraProperties(VYR_Camera *camera); /* 0 with an error */

/* What the frames are like; false with an error, also before the user has agreed. */
bool VYR_GetCameraFormat(VYR_Camera *camera, VYR_CameraSpec *spec);

/* The oldest frame that waits, or NULL: there is none yet, or the user hasn't agreed. It never waits for one. Read the
   frame only, and release it soon: eight are all there are, and while they are in use or waiting, new ones are lost.
   timestamp (may be NULL) takes its time, as VYR_GetTicksNS counts it. VYR_PROP_SURFACE_ROTATION among the frame's
   properties says by how many degrees it has to be turned clockwise. */
VYR_Surface *VYR_AcquireCameraFrame(VYR_Camera *camera, uint64_t *timestamp);

/* Gives a frame back. Don't destroy it: it belongs to the camera. */
void VYR_ReleaseCameraFrame(VYR_Camera *camera, VYR_Surface *frame);

#ifdef __cplusplus
}
#endif
#endif
