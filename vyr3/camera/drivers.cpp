// The camera drivers of this library, in the order in which they are tried: none yet.
#include "camera_p.h"

extern const CameraDrivers kCameraDrivers __attribute__((weak));
const CameraDrivers kCameraDrivers = {};
