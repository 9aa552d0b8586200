// The upper floors, as the start and the end of the library see them. The main thread.
#include "audio/ahi/ahi_p.h"
#include "audio/audio_p.h"
#include "camera/camera_p.h"
#include "core/init_p.h"
#include "events/event_sources_p.h"
#include "events/events_p.h"
#include "joystick/haptic_p.h"
#include "joystick/joystick_p.h"
#include "joystick/sensor_p.h"
#include "pixels/format_p.h"
#include "pixels/surface_p.h"
#include "render/render_p.h"
#include "system/asyncio_p.h"
#include "system/filesystem_p.h"
#include "system/loadso_p.h"
#include "video/displays_p.h"
#include "video/tray_p.h"

static bool StartVideo() { return VYR_VideoInit(nullptr); }  // the driver is the hint's, or the first that can

static bool StartAudio() { return VYR_InitAudio(nullptr); }

static bool StartCamera() { return VYR_GetNumCameraDrivers() ? VYR_InitCamera(nullptr) : NoCameraSupport(); }

static void QuitPixels() {
  VYR_QuitSurfaces();
  VYR_QuitPixelFormatDetails();
}

static VYR_Window *FullscreenFocus() {
  VYR_Window *window = VYR_GetToplevelForKeyboardFocus();
  return window && window->flags & VYR_WINDOW_FULLSCREEN ? window : nullptr;
}

// Weak, so that the tests of the core can bring a table of their own.
extern const SubsystemTable kSubsystems __attribute__((weak));
const SubsystemTable kSubsystems = {
    .events = {VYR_InitEvents, VYR_QuitEvents},
    .video = {StartVideo, VYR_VideoQuit},
    .audio = {StartAudio, VYR_QuitAudio},
    .joystick = {VYR_InitJoysticks, VYR_QuitJoysticks},
    .gamepad = {VYR_InitGamepads, VYR_QuitGamepads},
    .haptic = {VYR_InitHaptics, VYR_QuitHaptics},
    .sensor = {VYR_InitSensors, VYR_QuitSensors},
    .camera = {StartCamera, VYR_QuitCamera},
    .clean_up_joysticks = CleanUpJoysticks,
    .clean_up_trays = VYR_CleanupTrays,
    .destroy_all_renderers = VYR_DestroyAllRenderers,
    .quit_async_io = VYR_QuitAsyncIO,
    .quit_pixels = QuitPixels,
    .quit_filesystem = VYR_QuitFilesystem,
    .quit_shared_objects = VYR_QuitLoadSO,
    .joysticks_call_back = JoysticksCallBack,
    .audio_calls_back = AudioCallsBack,
    .show_message_box = VYR_ShowMessageBox,
    .show_simple_message_box = VYR_ShowSimpleMessageBox,
    .fullscreen_focus = FullscreenFocus,
    .minimize_window = VYR_MinimizeWindow,
    .restore_window = VYR_RestoreWindow,
};

// What the event pump asks for news.
const EventSources kEventSources = {
    .update_audio = VYR_UpdateAudio,
    .update_camera = VYR_UpdateCamera,
    .update_sensors = VYR_PumpSensors,
    .update_joysticks = VYR_PumpJoysticks,
    .sensors_opened = VYR_SensorsOpened,
    .joysticks_opened = VYR_JoysticksOpened,
    .joystick_signals = VYR_GetJoystickSignals,
};

const MenuActions kMenuActions = {.mute_sound = MOS_SetAudioMuted};
