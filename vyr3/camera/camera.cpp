// Cameras. There is no driver for any, so these are the answers of a subsystem that never starts. Any thread.
#include <vyr3/camera.h>

#include "base/errors.h"

static bool NotStarted() { return VYR_SetError("Camera subsystem is not initialized"); }
static bool NoCamera() { return InvalidParameter("camera"); }

int VYR_GetNumCameraDrivers() { return 0; }
const char *VYR_GetCameraDriver(int index) { return InvalidParameter("index"), nullptr; }
const char *VYR_GetCurrentCameraDriver() { return nullptr; }

VYR_CameraID *VYR_GetCameras(int *count) {
  if (count) *count = 0;
  return NotStarted(), nullptr;
}
VYR_CameraSpec **VYR_GetCameraSupportedFormats(VYR_CameraID camera, int *count) {
  if (count) *count = 0;
  return NotStarted(), nullptr;
}
const char *VYR_GetCameraName(VYR_CameraID camera) { return NotStarted(), nullptr; }
VYR_CameraPosition VYR_GetCameraPosition(VYR_CameraID camera) { return NotStarted(), VYR_CAMERA_POSITION_UNKNOWN; }
VYR_Camera *VYR_OpenCamera(VYR_CameraID camera, const VYR_CameraSpec *spec) { return NotStarted(), nullptr; }
void VYR_CloseCamera(VYR_Camera *camera) {}

int VYR_GetCameraPermissionState(VYR_Camera *camera) { return NoCamera(), -1; }
VYR_CameraID VYR_GetCameraID(VYR_Camera *camera) { return NoCamera(), 0; }
VYR_PropertiesID VYR_GetCameraProperties(VYR_Camera *camera) { return NoCamera(), 0; }
bool VYR_GetCameraFormat(VYR_Camera *camera, VYR_CameraSpec *spec) { return NoCamera(); }
VYR_Surface *VYR_AcquireCameraFrame(VYR_Camera *camera, uint64_t *timestamp) {
  if (timestamp) *timestamp = 0;
  return NoCamera(), nullptr;
}
void VYR_ReleaseCameraFrame(VYR_Camera *camera, VYR_Surface *frame) {}
