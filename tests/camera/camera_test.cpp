// Cameras: there are none, and every function says so.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

// Calls the public camera functions where no driver exists and checks that each one fails with its
// proper value and error text.
TEST(Camera, SaysThatThereIsNone) {
  // Five is neither result, so the zeros expected below prove that the failing calls wrote to
  // count and timestamp.
  int count = 5;
  uint64_t timestamp = 5;
  VYR_CameraSpec spec;
  EXPECT_EQ(VYR_GetNumCameraDrivers(), 0);
  EXPECT_FALSE(VYR_GetCurrentCameraDriver());
  EXPECT_FALSE(VYR_InitSubSystem(VYR_INIT_CAMERA));
  EXPECT_FALSE(VYR_GetCameras(&count));
  EXPECT_EQ(count, 0);
  EXPECT_STREQ(VYR_GetError(), "Camera subsystem is not initialized");
  VYR_ClearError();
  EXPECT_FALSE(VYR_OpenCamera(1, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Camera subsystem is not initialized");
  EXPECT_FALSE(VYR_GetCameraDriver(0));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'index' is invalid");
  EXPECT_EQ(VYR_GetCameraPermissionState(nullptr), -1);
  EXPECT_FALSE(VYR_GetCameraFormat(nullptr, &spec));
  EXPECT_FALSE(VYR_AcquireCameraFrame(nullptr, &timestamp));
  EXPECT_EQ(timestamp, 0u);
  EXPECT_STREQ(VYR_GetError(), "Parameter 'camera' is invalid");
}
