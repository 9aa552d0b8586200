// Cameras with a driver, from the choice of a format to the end.
#include <vyr3/vyr3.h>

#include <cstdio>
#include <functional>
#include <iterator>

#include "tests/camera/camera_driver.h"
#include "tests/pixels/pictures.h"
#include "tests/sweep.h"

// Runs the camera subsystem against the driver in camera_driver.h, with one that can't start
// listed before it. The fixture puts the driver's settings back before each test and shuts
// everything down after it; in between, Open starts the subsystem and opens the camera, and
// NextFrame polls for pictures. Settings have to be made before Open, since the driver reads them
// when it starts and is opened. The painted brightness follows the frame's number, so a pixel and
// a timestamp can be checked against each other.
static constexpr VYR_CameraBootstrap kBroken = {"broken", "",
                                                [](VYR_CameraDriverImpl *) { return VYR_SetError("Broken today"); }};
// The broken one comes first, so a start without any wish has to get past it.
static constexpr const VYR_CameraBootstrap *kDrivers[] = {&kBroken, &cable::kDriver};
const CameraDrivers kCameraDrivers = {kDrivers, std::size(kDrivers)};

// Every frame is grey, and a little brighter than the one before.
static int Luma(int number) { return 16 + number * 5 % 200; }
// Stretches the video range, where 16 is black, to 0 to 255. Frame 5 has luma 16 + 25 = 41 and so
// grey 25 * 255 / 219 = 29. The series starts again after 40 frames.
static int Grey(int number) { return (Luma(number) - 16) * 255 / 219; }

static void PaintGrey(const VYR_CameraSpec &spec, int number, std::vector<uint8_t> *bytes) {
  const bool video = spec.format == VYR_PIXELFORMAT_YUY2;
  bytes->resize((size_t(spec.width) * (video ? 2 : 4) + 32) * size_t(spec.height));  // rows end with some padding
  // In YUY2 the even bytes are luma and the odd ones chroma, where 128 means no colour. In the
  // other format all four bytes of a pixel get the same grey.
  for (size_t i = 0; i < bytes->size(); ++i) (*bytes)[i] = uint8_t(!video ? Grey(number) : i % 2 ? 128 : Luma(number));
}

// Colours and grey take turns. Every fifth frame is damaged.
static void PaintJPEG(const VYR_CameraSpec &, int number, std::vector<uint8_t> *bytes) {
  FILE *file = fopen(number % 2 ? "pixels/files/grey.jpg" : "pixels/files/baseline.jpg", "rb");
  bytes->resize(2000);
  // Shrinks the buffer to what was really read, because its size is later passed on as the length
  // of the JPEG.
  bytes->resize(fread(bytes->data(), 1, 2000, file));
  fclose(file);
  if (number % 5 == 4) bytes->assign(500, 0xFF);
}

static VYR_CameraSpec Spec(VYR_PixelFormat format, int width, int height, int rate = 30, int per = 1) {
  return {format, VYR_COLORSPACE_UNKNOWN, width, height, rate, per};
}

struct Cameras : testing::Test {
  void SetUp() override {
    // The settings are globals that keep their values from one test to the next, so all of them
    // are set again here.
    cable::formats = {Spec(VYR_PIXELFORMAT_YUY2, 64, 48)};
    cable::paint = PaintGrey;
    cable::asks_user = cable::own_thread = cable::refuse_to_open = false;
    cable::waits_itself = true;
  }
  void TearDown() override {
    VYR_Quit();
    VYR_ResetHints();
  }
  // The only camera. Null with an error.
  static VYR_Camera *Open(const VYR_CameraSpec *spec = nullptr) {
    return VYR_Init(VYR_INIT_CAMERA) ? VYR_OpenCamera(TheID(), spec) : nullptr;
  }
  // Gives 0 when there is no camera, which the tests also use to see that it has gone.
  static VYR_CameraID TheID() {
    VYR_CameraID *ids = VYR_GetCameras(nullptr), id = ids ? ids[0] : 0;
    VYR_FreeMemory(ids);
    return id;
  }
  static VYR_Surface *NextFrame(VYR_Camera *camera, uint64_t *timestamp = nullptr) {
    VYR_Surface *frame = nullptr;
    // Gives up after 10000 tries with a millisecond between them, so a camera that stays silent
    // fails the test instead of hanging it.
    for (int i = 0; i < 10000 && !frame; ++i) {
      frame = VYR_AcquireCameraFrame(camera, timestamp);
      if (!frame) VYR_Delay(1);
    }
    return frame;
  }
  // The camera's next events, up to one of that kind: + added, - removed, Y approved, N denied.
  static std::string EventsUntil(char last) {
    // The space gives back() something to read before the first event, and is cut off at the end.
    std::string kinds = " ";
    VYR_Event event;
    // Other events are passed over. The letter is found by the distance from the first camera
    // event, so the string relies on the order of the four. After ten seconds without any event it
    // returns what it has, and the comparison fails.
    while (kinds.back() != last && VYR_WaitEventTimeout(&event, 10000))
      if (event.type >= VYR_EVENT_CAMERA_DEVICE_ADDED && event.type <= VYR_EVENT_CAMERA_DEVICE_DENIED)
        kinds += "+-YN"[event.type - VYR_EVENT_CAMERA_DEVICE_ADDED];
    return kinds.substr(1);
  }
  static int RedAt(VYR_Surface *frame, int x, int y) {
    uint8_t red = 0;
    EXPECT_TRUE(VYR_ReadSurfacePixel(frame, x, y, &red, nullptr, nullptr, nullptr)) << VYR_GetError();
    return red;
  }
  // Adds up two opposite corners. A sum below 4 leaves room for rounding when colours are
  // converted.
  static bool IsBlack(VYR_Surface *frame) { return RedAt(frame, 0, 0) + RedAt(frame, frame->w - 1, frame->h - 1) < 4; }
};

TEST_F(Cameras, StartWithADriver) {
  // Names given to the function win over the hint: 'broken,cable' starts although the hint says
  // 'none', and 'other,none' fails although the hint would do. The hint counts only without names,
  // and capitals don't matter in it.
  const struct {
    const char *names, *hint, *error;
  } cases[] = {
      {nullptr, nullptr, nullptr},
      {"broken,cable", "none", nullptr},
      {nullptr, "Cable", nullptr},
      {"broken", nullptr, "Broken today"},
      {"other,none", "cable", "Camera driver 'other,none' not available"},
  };
  for (auto &c : cases) {
    VYR_SetHint("VYR_CAMERA_DRIVER", c.hint);
    VYR_ClearError();
    EXPECT_EQ(VYR_InitCamera(c.names), !c.error);
    if (c.error) EXPECT_STREQ(VYR_GetError(), c.error);
    EXPECT_STREQ(VYR_GetCurrentCameraDriver(), c.error ? nullptr : "cable");
    VYR_QuitCamera();
  }
  EXPECT_EQ(VYR_GetNumCameraDrivers(), 2);
  EXPECT_STREQ(VYR_GetCameraDriver(1), "cable");
  EXPECT_FALSE(VYR_GetCameraDriver(2) || VYR_GetCameraDriver(-1) || VYR_GetCurrentCameraDriver());

  ASSERT_TRUE(VYR_Init(VYR_INIT_CAMERA));
  // Starting the cameras starts the events as well, which is how they are announced.
  EXPECT_EQ(VYR_WasInit(0), VYR_INIT_CAMERA | VYR_INIT_EVENTS);
  EXPECT_EQ(EventsUntil('+'), "+");
  int count = 0;
  VYR_FreeMemory(VYR_GetCameras(&count));
  EXPECT_EQ(count, 1);

  // A driver looks for its own.
  VYR_CameraID id = TheID();
  auto has_id = [](VYR_Camera *camera, void *id) { return camera->id == *static_cast<VYR_CameraID *>(id); };
  VYR_Camera *found = VYR_FindCameraByCallback(has_id, &id);
  ASSERT_TRUE(found) << VYR_GetError();
  // Raises the number after comparing it, so that the next search is for a camera that doesn't
  // exist.
  EXPECT_EQ(found->id, id++);
  EXPECT_FALSE(VYR_FindCameraByCallback(has_id, &id));
  EXPECT_STREQ(VYR_GetError(), "Device not found");
  EXPECT_STREQ(VYR_GetCameraName(TheID()), "Cable");
  EXPECT_EQ(VYR_GetCameraPosition(TheID()), VYR_CAMERA_POSITION_FRONT_FACING);
  EXPECT_FALSE(VYR_OpenCamera(TheID() + 1, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Invalid camera device instance ID");
}

TEST_F(Cameras, OpenWithTheFormatThatComesNearest) {
  const VYR_PixelFormat yuy2 = VYR_PIXELFORMAT_YUY2, rgb = VYR_PIXELFORMAT_XRGB8888, rgb565 = VYR_PIXELFORMAT_RGB565;
  // The order the library has to produce: within a format larger pictures first, and for equal
  // sizes the faster rate first. 30000/1001 is about 29.97 and so stands between 60 and 15.
  const VYR_CameraSpec sorted[] = {
      Spec(yuy2, 64, 48, 60), Spec(yuy2, 64, 48, 30000, 1001), Spec(yuy2, 64, 48, 15), Spec(yuy2, 32, 24),
      Spec(yuy2, 32, 18),     Spec(rgb, 64, 48, 30),           Spec(rgb, 64, 48, 10),  Spec(rgb565, 128, 96, 5)};
  cable::formats.clear();
  // Offers them out of order, with 3 and 1 twice. Of the ten only eight may remain.
  for (int i : {3, 7, 1, 5, 0, 3, 2, 6, 4, 1}) cable::formats.push_back(sorted[i]);
  ASSERT_TRUE(VYR_Init(VYR_INIT_CAMERA));
  int count = 0;
  VYR_CameraSpec **formats = VYR_GetCameraSupportedFormats(TheID(), &count);
  ASSERT_EQ(count, int(std::size(sorted)));
  for (int i = 0; i < count; ++i) EXPECT_FALSE(memcmp(formats[i], &sorted[i], sizeof sorted[i])) << i;
  EXPECT_FALSE(formats[count]);
  VYR_FreeMemory(formats);

  // Zeros in a wish leave the choice open. For 66 by 49 at 30 the nearest shape is 4:3, the
  // nearest width 64, and the nearest rate 29.97, so number 1 is taken. 1920 by 1080 has the shape
  // of 32 by 18, and gets it in spite of the size and the other format.
  const struct {
    VYR_CameraSpec wish;
    int chosen;
  } cases[] = {
      {{}, 0},
      {Spec(yuy2, 64, 48, 0, 0), 0},
      {Spec(rgb, 64, 48, 0, 0), 5},
      {Spec(rgb, 0, 0, 12, 1), 6},
      {Spec(yuy2, 66, 49, 30, 1), 1},
      {Spec(yuy2, 40, 30, 25, 1), 3},     // of equal shapes, the nearest width
      {Spec(rgb, 1920, 1080, 30, 1), 4},  // the shape counts more than the size
      {Spec(yuy2, 1000, 750, 30, 1), 7},  // other formats are converted
      {Spec(yuy2, 64, 48, 30, 1), 1},     // the nearest rate
      {Spec(yuy2, 64, 48, 15, 1), 2},
  };
  for (auto &c : cases) {
    VYR_Camera *camera = VYR_OpenCamera(TheID(), &c.wish);
    ASSERT_TRUE(camera) << VYR_GetError();
    const VYR_CameraSpec &chosen = sorted[c.chosen];
    // What the driver was opened with, as against what the application is told below.
    EXPECT_FALSE(memcmp(&cable::spec, &chosen, sizeof chosen)) << &c - cases;
    VYR_CameraSpec spec;
    ASSERT_TRUE(VYR_GetCameraFormat(camera, &spec));
    // The application sees its own wish where it had one, and the camera's value elsewhere, since
    // frames are converted and scaled on the way.
    EXPECT_EQ(spec.format, c.wish.format ? c.wish.format : chosen.format);
    EXPECT_EQ(spec.width, c.wish.width ? c.wish.width : chosen.width);
    // The rate isn't adapted: a wish for 25 still reports the camera's 30.
    EXPECT_EQ(spec.framerate_numerator, chosen.framerate_numerator);
    VYR_CloseCamera(camera);
  }
}

TEST_F(Cameras, ShowAMovingPicture) {
  const VYR_PixelFormat yuy2 = VYR_PIXELFORMAT_YUY2, rgb = VYR_PIXELFORMAT_XRGB8888;
  const struct {
    VYR_PixelFormat camera, application;
    int width, height;
  } cases[] = {
      {yuy2, yuy2, 64, 48},                     // without a copy
      {yuy2, yuy2, 32, 24},                     // only scaled
      {yuy2, rgb, 64, 48},                      // only converted
      {yuy2, VYR_PIXELFORMAT_RGB24, 40, 31},    // smaller
      {yuy2, VYR_PIXELFORMAT_RGBA32, 100, 90},  // larger
      {rgb, VYR_PIXELFORMAT_NV12, 30, 30},
      {rgb, VYR_PIXELFORMAT_RGB565, 100, 90},
  };
  for (bool own_thread : {false, true}) {
    for (auto &c : cases) {
      SCOPED_TRACE(std::string(VYR_GetPixelFormatName(c.camera)) + " " + VYR_GetPixelFormatName(c.application));
      // Both settings are made while the subsystem is down, because the driver hands them over
      // when it starts and plugs itself in.
      cable::own_thread = own_thread;
      cable::formats = {Spec(c.camera, 64, 48)};
      VYR_CameraSpec wish = Spec(c.application, c.width, c.height);
      VYR_Camera *camera = Open(&wish);
      ASSERT_TRUE(camera) << VYR_GetError();
      uint64_t first = 0, timestamp = 0;
      for (int i = 0; i < 30; ++i) {
        VYR_Surface *frame = NextFrame(camera, &timestamp);
        ASSERT_TRUE(frame) << VYR_GetError();
        EXPECT_EQ(frame->format, c.application);
        EXPECT_EQ(frame->w, c.width);
        EXPECT_EQ(frame->h, c.height);
        if (!i) {
          first = timestamp;
          EXPECT_LE(first, VYR_GetTicksNS());  // the camera's clock is far ahead
        }
        // The library may shift the camera's clock, but by the same amount for each frame. Lost
        // frames leave gaps of whole periods, so the remainder has to be zero.
        EXPECT_EQ((timestamp - first) % cable::kPeriod, 0u);
        // Frame 0 is dark in real cameras, and left out.
        const int number = 1 + int((timestamp - first) / cable::kPeriod);
        // One frame is about 6 brighter than the last, so a tolerance of 8 covers rounding and
        // scaling but not a picture two frames off. The last row is checked because a wrong pitch
        // or height does the most harm there.
        for (int x : {0, c.width / 2, c.width - 1})
          EXPECT_NEAR(RedAt(frame, x, c.height - 1), Grey(number), 8) << number;
        // The driver's value must still be there after a conversion has made a new surface.
        EXPECT_EQ(VYR_GetFloatProperty(VYR_GetSurfaceProperties(frame), VYR_PROP_SURFACE_ROTATION, 0), 90);
        VYR_ReleaseCameraFrame(camera, frame);
      }
      // Ends the subsystem, so that the next Open makes the driver announce the new formats.
      VYR_Quit();
    }
  }
}

TEST_F(Cameras, DecodeTheirFrames) {
  cable::formats = {Spec(VYR_PIXELFORMAT_MJPG, 35, 19)};
  cable::paint = PaintJPEG;
  // Without a format, another size needs one that can be scaled.
  for (VYR_PixelFormat format :
       {VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_YUY2, VYR_PIXELFORMAT_UNKNOWN, VYR_PIXELFORMAT_MJPG}) {
    SCOPED_TRACE(VYR_GetPixelFormatName(format));
    const bool compressed = format == VYR_PIXELFORMAT_MJPG;
    // An empty wish gets the camera's JPEGs as they are. The others ask for twice the width and
    // height, 70 by 38, so frames must be decoded and scaled.
    VYR_CameraSpec wish = compressed ? VYR_CameraSpec{} : Spec(format, 70, 38);
    VYR_Camera *camera = Open(&wish);
    ASSERT_TRUE(camera) << VYR_GetError();
    int grey = 0, colored = 0;
    for (int i = 0; i < 30; ++i) {
      VYR_Surface *frame = NextFrame(camera);
      ASSERT_TRUE(frame);
      VYR_Surface *picture = VYR_ConvertSurface(frame, VYR_PIXELFORMAT_XRGB8888);
      // Only with compressed frames does the application meet the damaged ones, because it decodes
      // them itself. In the other formats they must have been left out before.
      if (!picture) {
        EXPECT_TRUE(compressed) << "a damaged frame";
      } else {
        uint8_t r, g, b;
        VYR_ReadSurfacePixel(picture, 0, 0, &r, &g, &b, nullptr);
        // The corner of the coloured picture has much blue, which tells it from the grey one.
        ++(b > 200 ? colored : grey);
      }
      VYR_DestroySurface(picture);
      VYR_DestroySurface(frame);  // a mistake, but harmless
      VYR_ReleaseCameraFrame(camera, frame);
    }
    EXPECT_TRUE(grey && colored);
    // Nobody reports the loss, so the subsystem has to notice it while it asks for frames.
    cable::PullOut(false);
    for (int i = 0; i < 12; ++i) {
      VYR_Surface *frame = NextFrame(camera);
      ASSERT_TRUE(frame);
      VYR_Surface *picture = VYR_ConvertSurface(frame, VYR_PIXELFORMAT_XRGB8888);
      // Up to nine pictures may still be from before the loss. The last three have to be black,
      // and in the compressed format that means a JPEG that can be decoded.
      if (i > 8) EXPECT_TRUE(picture && IsBlack(picture)) << VYR_GetError();
      VYR_DestroySurface(picture);
      VYR_ReleaseCameraFrame(camera, frame);
    }
    VYR_Quit();
  }
}

TEST_F(Cameras, GoOnInBlackWhenTheyAreLost) {
  for (bool own_thread : {false, true}) {
    for (bool noticed : {false, true}) {
      for (VYR_PixelFormat format : {VYR_PIXELFORMAT_YUY2, VYR_PIXELFORMAT_XRGB8888}) {
        cable::own_thread = own_thread;
        // A size of zero keeps the camera's. YUY2 then comes without a conversion and XRGB8888
        // with one, so both ways meet the loss.
        VYR_CameraSpec wish = Spec(format, 0, 0);
        VYR_Camera *camera = Open(&wish);
        ASSERT_TRUE(camera) << VYR_GetError();
        const VYR_CameraID id = TheID();
        uint64_t before, timestamp;
        // Held while the cable is pulled, to see that a lent frame outlives the camera's
        // departure.
        VYR_Surface *kept = NextFrame(camera, &before);
        cable::PullOut(noticed);
        int black = 0;
        // Frames from before the loss may come first, so it takes as many as needed, up to 100, to
        // see ten black ones.
        for (int i = 0; i < 100 && black < 10; ++i) {
          VYR_Surface *frame = NextFrame(camera, &timestamp);
          ASSERT_TRUE(frame);
          black += IsBlack(frame);
          // Time has to go on without a step back where the black frames take over from the
          // camera's.
          EXPECT_GT(timestamp, before);
          before = timestamp;
          VYR_ReleaseCameraFrame(camera, frame);
        }
        EXPECT_EQ(black, 10);
        // Even frame 1, the darkest to arrive, has a grey of 5, so its two corners add up to about
        // 10, well above the limit of 4.
        EXPECT_FALSE(IsBlack(kept));
        EXPECT_EQ(EventsUntil('-'), "+Y-");
        EXPECT_FALSE(TheID());
        EXPECT_STREQ(VYR_GetCameraName(id), "Cable");
        // The lost camera has left the list, but while it is open its name and the driver's handle
        // have to stay. Closing it is what frees the handle.
        EXPECT_FALSE(cable::handle_freed);
        VYR_ReleaseCameraFrame(camera, kept);
        VYR_CloseCamera(camera);
        EXPECT_TRUE(cable::handle_freed);
        EXPECT_FALSE(VYR_OpenCamera(id, nullptr));
        cable::PlugIn();
        // A camera that comes back is a new one: the old number must not lead to it.
        EXPECT_TRUE(TheID() && TheID() != id);
        VYR_Quit();
      }
    }
  }
}

TEST_F(Cameras, ShowNothingWithoutPermission) {
  VYR_CameraSpec spec;
  for (int i = 0; i < 30; ++i) VYR_CloseCamera(Open());  // each once left a signal that woke the thread later
  VYR_PumpEvents();
  // Removes only the answers of the 30 rounds. The event of the camera's arrival stays in the
  // queue and is expected further down as the plus.
  VYR_FlushEvents(VYR_EVENT_CAMERA_DEVICE_APPROVED, VYR_EVENT_CAMERA_DEVICE_DENIED);
  cable::asks_user = true;
  const uint64_t start = VYR_GetTicks();
  VYR_Camera *camera = Open();
  ASSERT_TRUE(camera) << VYR_GetError();
  VYR_Delay(200);
  {
    std::lock_guard held(cable::lock);
    // Open sets the count to zero, so it covers the time since then. One wait in 30 ms is allowed;
    // a loop that doesn't really wait would count far more.
    EXPECT_LE(uint64_t(cable::waits), (VYR_GetTicks() - start) / 30 + 1) << "the thread runs in circles";
  }
  // Zero means that no answer has come yet, and -1 that it was no.
  EXPECT_EQ(VYR_GetCameraPermissionState(camera), 0);
  EXPECT_FALSE(VYR_AcquireCameraFrame(camera, nullptr) || VYR_GetCameraFormat(camera, &spec));
  EXPECT_STREQ(VYR_GetError(), "Camera permission has not been granted");
  VYR_ReportCameraPermission(camera, true);
  EXPECT_EQ(EventsUntil('Y'), "+Y");
  EXPECT_TRUE(NextFrame(camera));
  VYR_ReportCameraPermission(camera, false);  // taken back
  VYR_ReportCameraPermission(camera, true);
  // A refusal is final for as long as the camera is open; the approval after it changes nothing
  // and sends no event.
  EXPECT_EQ(VYR_GetCameraPermissionState(camera), -1);
  EXPECT_FALSE(VYR_AcquireCameraFrame(camera, nullptr));
  EXPECT_EQ(EventsUntil('N'), "N");
  VYR_CloseCamera(camera);
  VYR_ReportCameraPermission(camera, true);  // too late, and not for the next time

  // Nobody answers any more when the camera is gone.
  ASSERT_TRUE(camera = Open());
  // Opened again, the camera asks anew: neither the old refusal nor the late approval counts.
  EXPECT_EQ(VYR_GetCameraPermissionState(camera), 0);
  cable::PullOut(true);
  EXPECT_EQ(VYR_GetCameraPermissionState(camera), -1);
  // The loss answers the open question with no, and that event comes before the one for the
  // removal.
  EXPECT_EQ(EventsUntil('-'), "N-");
}

// It once took as long as a frame.
TEST_F(Cameras, CloseAtOnceBeforeAnAnswer) {
  cable::asks_user = true;
  // Without the driver's own wait the subsystem has to pass the time between frames itself, and
  // this is the wait that closing must cut short.
  cable::waits_itself = false;
  // One frame in 40 seconds. The limit of 30 seconds below lies under that, so waiting for a
  // single frame would already fail.
  cable::formats = {Spec(VYR_PIXELFORMAT_YUY2, 64, 48, 1, 40)};
  const uint64_t start = VYR_GetTicks();
  VYR_Camera *camera = Open();
  ASSERT_TRUE(camera) << VYR_GetError();
  VYR_CloseCamera(camera);
  EXPECT_LT(VYR_GetTicks() - start, 30000u);
}

TEST_F(Cameras, WaitForFramesToComeBack) {
  for (VYR_PixelFormat format : {VYR_PIXELFORMAT_YUY2, VYR_PIXELFORMAT_XRGB8888}) {
    VYR_CameraSpec wish = Spec(format, 0, 0);
    VYR_Camera *camera = Open(&wish);
    ASSERT_TRUE(camera) << VYR_GetError();
    // Without a conversion the application holds the camera's own buffers, and there are four.
    // Converted frames are copies, of which up to eight can be out at a time.
    const int all = format == VYR_PIXELFORMAT_YUY2 ? cable::kBuffers : 8;
    // Later rounds only get their frames if those of the round before really came back.
    for (int round = 0; round < 3; ++round) {
      std::vector<VYR_Surface *> frames;
      uint64_t before = 0, timestamp;
      for (int i = 0; i < all; ++i) {
        frames.push_back(NextFrame(camera, &timestamp));
        ASSERT_TRUE(frames.back());
        EXPECT_GT(timestamp, before);
        before = timestamp;
      }
      // Gives the camera's thread time to offer one more frame if it wrongly could.
      VYR_Delay(20);
      EXPECT_FALSE(VYR_AcquireCameraFrame(camera, &timestamp));
      EXPECT_EQ(timestamp, 0u);
      // Frames needn't come back in the order they were given out.
      std::swap(frames.front(), frames[size_t(all) / 2]);
      Picture page(VYR_CreateSurface(64, 48, VYR_PIXELFORMAT_XRGB8888));
      for (VYR_Surface *frame : frames) {  // a copy encodes them, and they are decoded again for the next picture
        VYR_SetSurfaceColorKey(frame, true, 0);
        VYR_SetSurfaceRLE(frame, true);
        VYR_BlitSurface(frame, nullptr, page.get(), nullptr);
      }
      for (VYR_Surface *frame : frames) VYR_ReleaseCameraFrame(camera, frame);
      // Must have no effect. If it freed something again, the next round could get one frame too
      // many, or the same one twice.
      VYR_ReleaseCameraFrame(camera, frames[0]);  // twice
    }
    VYR_Quit();
  }
}

TEST_F(Cameras, CloseInAnyOrder) {
  VYR_Camera *camera = Open();
  ASSERT_TRUE(camera) << VYR_GetError();
  EXPECT_FALSE(VYR_OpenCamera(TheID(), nullptr));
  EXPECT_STREQ(VYR_GetError(), "Camera already opened");
  EXPECT_EQ(VYR_GetCameraID(camera), TheID());
  EXPECT_TRUE(VYR_GetCameraProperties(camera));
  EXPECT_EQ(VYR_GetCameraProperties(camera), VYR_GetCameraProperties(camera));
  VYR_Surface *frame = NextFrame(camera);
  VYR_CloseCamera(camera);
  // Calls with a camera that is already closed. They hold references to camera and frame, so when
  // they run again after the shutdown they use the frame fetched last.
  const std::function<void()> calls[] = {
      [&] { VYR_CloseCamera(camera); }, [&] { VYR_ReleaseCameraFrame(camera, frame); },
      [&] { EXPECT_FALSE(VYR_AcquireCameraFrame(camera, nullptr)); },
      [&] { EXPECT_EQ(VYR_GetCameraPermissionState(camera), -1); }, [&] { EXPECT_FALSE(VYR_GetCameraID(camera)); }};
  for (auto &call : calls) call();
  // The same pointer is given out again, so an old one stays usable for calls after closing.
  ASSERT_EQ(Open(), camera);
  ASSERT_TRUE(frame = NextFrame(camera));
  VYR_Quit();
  for (auto &call : calls) call();

  cable::refuse_to_open = true;
  EXPECT_FALSE(Open());
  EXPECT_STREQ(VYR_GetError(), "The cable is broken");
  cable::refuse_to_open = false;
  VYR_CameraSpec wish = Spec(VYR_PIXELFORMAT_MJPG, 64, 48);
  // Frames can be decoded but not compressed, so a JPEG can't be had from a YUY2 camera. The
  // failure must leave the camera free for the Open that follows.
  EXPECT_FALSE(VYR_OpenCamera(TheID(), &wish));
  EXPECT_STREQ(VYR_GetError(), "The camera's frames can't become VYR_PIXELFORMAT_MJPG");
  EXPECT_TRUE(Open()) << VYR_GetError();
}

// Threads that open, read and close, while the camera is pulled out and put in again, and at last everything ends.
TEST_F(Cameras, EndWhileOthersUseThem) {
  for (int round = 0; round < 10; ++round) {
    ASSERT_TRUE(VYR_Init(VYR_INIT_CAMERA));
    // Static, so that the lambda needs no capture and can be passed as a plain thread function.
    static std::atomic<bool> ended;
    ended = false;
    auto use = [](void *) {
      while (!ended) {
        // Three threads want the one camera, so an open often fails, and the calls below then run
        // with null.
        VYR_Camera *camera = VYR_OpenCamera(TheID(), nullptr);
        for (int i = 0; i < 20; ++i) VYR_ReleaseCameraFrame(camera, VYR_AcquireCameraFrame(camera, nullptr));
        VYR_CloseCamera(camera);
      }
      return 0;
    };
    VYR_Thread *threads[3];
    for (VYR_Thread *&thread : threads) thread = VYR_CreateThread(use, "user", nullptr);
    for (int i = 0; i < 5; ++i) {
      VYR_Delay(uint32_t(round));
      // Odd rounds report the loss from this thread, even ones leave it to the camera's, so both
      // race with the users.
      cable::PullOut(round % 2);
      while (TheID()) VYR_Delay(1);
      VYR_PumpEvents();
      while (!cable::handle_freed) VYR_Delay(1);
      // Only after the old handle is freed: PlugIn resets that mark, and a late release of the old
      // one would be taken for the new one's.
      cable::PlugIn();
    }
    // Comes before the users are told to stop, so the subsystem goes down under threads that are
    // still opening and reading.
    VYR_QuitSubSystem(VYR_INIT_CAMERA);
    ended = true;
    for (VYR_Thread *thread : threads) VYR_WaitThread(thread, nullptr);
    VYR_Quit();
  }
}

TEST_F(Cameras, SurviveEveryLackOfMemory) {
  SweepAllocations([] {
    // Neither format nor size is the camera's, so what a conversion needs is part of the run.
    VYR_CameraSpec wish = Spec(VYR_PIXELFORMAT_RGB24, 10, 10);
    VYR_Camera *camera = Open(&wish);
    // Goes on only with a camera, so a false result stands for a failure in any of the steps.
    VYR_CameraSpec **formats = camera ? VYR_GetCameraSupportedFormats(VYR_GetCameraID(camera), nullptr) : nullptr;
    const bool good = formats;
    VYR_FreeMemory(formats);
    return good;
  });
}
