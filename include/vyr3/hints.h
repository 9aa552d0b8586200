/* Hints: named settings, from the environment or from the application. Set those that pick a driver before VYR_Init.
   "0" and "1" switch the others, and "on" or "off" is what holds without them, unless values are named. In the
   environment VYR_VIDEODRIVER and VYR_AUDIODRIVER still do for VYR_VIDEO_DRIVER and VYR_AUDIO_DRIVER:

   Program
   VYR_APP_NAME, VYR_APP_ID             instead of what VYR_SetAppMetadata says
   VYR_ASSERT                           the answer to failed assertions: "retry", "break", "abort", "ignore" or
                                        "always_ignore"; without it the user is asked
   VYR2_COMPAT                          long texts arrive in pieces, and gamepads also count as haptic devices: off
   VYR_CPU_FEATURE_MASK                 what may be used of the processor: "-altivec"
   VYR_INVALID_PARAM_CHECKS             "2": refuse windows, textures and so on that are gone: to find faults
   VYR_LOGGING                          what is logged: "debug", or "app=debug,*=warn"
   VYR_MAIN_CALLBACK_RATE               pictures a second with VYR_MAIN_USE_CALLBACKS, or "waitevent"
   VYR_NO_SIGNAL_HANDLERS               CTRL-C doesn't send VYR_EVENT_QUIT: off
   VYR_PREFERRED_LOCALES                best first: "de_CH,fr"
   VYR_STORAGE_TITLE_DRIVER, VYR_STORAGE_USER_DRIVER   names: "generic"

   Events
   VYR_AUTO_UPDATE_JOYSTICKS, VYR_AUTO_UPDATE_SENSORS   ask the devices whenever events are fetched: on
   VYR_EVENT_LOGGING                    "1": log all events but motion, "2": that too, "3": also VYR_EVENT_POLL_SENTINEL
   VYR_EVENT_QUEUE_STATISTICS           log at the end how many events waited at most: off
   VYR_POLL_SENTINEL                    mark the end of what one look for events brought: on. Video switches it off when
                                        it starts: set it afterwards
   VYR_QUIT_ON_LAST_WINDOW_CLOSE        closing the last window also sends VYR_EVENT_QUIT: on

   Keyboard
   VYR_ALLOW_ALT_TAB_WHILE_GRABBED      Alt-Tab leaves a fullscreen window that holds the keyboard: on
   VYR_ENABLE_SCREEN_KEYBOARD           "auto": when there is no other
   VYR_KEYCODE_OPTIONS                  "none", or any of "hide_numpad,french_numbers,latin_letters"; the last two hold
                                        without it
   VYR_RETURN_KEY_HIDES_IME             Return ends the input of text: off

   Mouse, touch and pen
   VYR_MOUSE_AUTO_CAPTURE               a window hears of the mouse outside while a button is held: on
   VYR_MOUSE_DOUBLE_CLICK_RADIUS        pixels: "32"
   VYR_MOUSE_DOUBLE_CLICK_TIME          milliseconds: "500". The system's own value replaces it when video starts: set
                                        it afterwards
   VYR_MOUSE_EMULATE_WARP_WITH_RELATIVE setting a hidden pointer back again and again starts relative mode: on
   VYR_MOUSE_INTEGER_MODE               whole numbers for "1" motion, "2" the wheel, "3" both
   VYR_MOUSE_RELATIVE_SPEED_SCALE       a factor for motion in relative mode: "1.5". VYR_MOUSE_NORMAL_SPEED_SCALE is for
                                        steps outside it, which MorphOS doesn't report: it tells the pointer's place
   VYR_MOUSE_RELATIVE_CURSOR_VISIBLE    in relative mode: off
   VYR_MOUSE_RELATIVE_MODE_CENTER       relative mode keeps the pointer in the window's centre: on
   VYR_MOUSE_RELATIVE_SYSTEM_SCALE      relative motion follows the system's acceleration: off
   VYR_MOUSE_RELATIVE_WARP_MOTION       setting the pointer in relative mode sends motion: off
   VYR_MOUSE_TOUCH_EVENTS               the mouse also acts as a finger: off
   VYR_PEN_MOUSE_EVENTS, VYR_PEN_TOUCH_EVENTS, VYR_TOUCH_MOUSE_EVENTS   pens and fingers also act as the others: on

   Joysticks and gamepads. Lists of devices look like "0x045e/0x028e,0x054c/0x0ce6" (vendor/product), or "@file". They
   add to what the library knows; those with _EXCLUDED behind their names take away.
   VYR_GAMECONTROLLERCONFIG             more mappings, a line each
   VYR_GAMECONTROLLERCONFIG_FILE        the file of mappings: "ENV:gamecontrollerdb.txt"
   VYR_GAMECONTROLLERTYPE               what a device is taken for: "0x045e/0x028e=XboxOne", or Xbox360, PS3, PS4, PS5,
                                        SwitchPro, Steam
   VYR_GAMECONTROLLER_ALLOW_STEAM_VIRTUAL_GAMEPAD   0x28de/0x11ff counts too: off; only in the environment
   VYR_GAMECONTROLLER_IGNORE_DEVICES    list of what is no gamepad
   VYR_GAMECONTROLLER_IGNORE_DEVICES_EXCEPT   list of all that may be gamepads
   VYR_GAMECONTROLLER_SENSOR_FUSION     the machine's sensors move with a gamepad: "1", "0", or a list of those
   VYR_HAPTIC_GAIN_MAX                  the most that VYR_SetHapticGain sets, in percent; only in the environment
   VYR_JOYSTICK_ALLOW_BACKGROUND_EVENTS devices are also heard while no window of the program is active: off
   VYR_JOYSTICK_ARCADESTICK_DEVICES, VYR_JOYSTICK_FLIGHTSTICK_DEVICES, VYR_JOYSTICK_GAMECUBE_DEVICES,
   VYR_JOYSTICK_OLD_XBOXONE_CONTROLLERS, VYR_JOYSTICK_THROTTLE_DEVICES, VYR_JOYSTICK_WHEEL_DEVICES   lists of those
   VYR_JOYSTICK_BLACKLIST_DEVICES       list of what looks like a joystick, but is none
   VYR_JOYSTICK_HAPTIC_AXES             with how many axes a device pushes: "0x046d/0xc262/1"
   VYR_JOYSTICK_HIDAPI_VERTICAL_JOY_CONS   single halves of a pair are held upright: off
   VYR_JOYSTICK_ROG_CHAKRAM             the mice that VYR_ROG_GAMEPAD_MICE lists are joysticks, too: off
   VYR_JOYSTICK_ZERO_CENTERED_DEVICES   list of those whose axes all rest in the middle

   Displays, windows and drawing
   VYR_DISPLAY_USABLE_BOUNDS            of the first display: "x,y,width,height"
   VYR_FRAMEBUFFER_ACCELERATION         window surfaces are shown by a renderer: "0", "1" or its driver's name
   VYR_RENDER_DRIVER, VYR_VIDEO_DRIVER  names, best first: "dummy"
   VYR_OPENGL_FORCE_SRGB_FRAMEBUFFER    new contexts write sRGB colours: on or off; without it as the system does
   VYR_RENDER_LINE_METHOD               lines are drawn "2" by the driver, "3" as triangles
   VYR_RENDER_VSYNC                     new renderers wait for the display: off
   VYR_VIDEO_ALLOW_SCREENSAVER          off
   VYR_VIDEO_DUMMY_SAVE_FRAMES          the dummy driver saves each picture as VYR_window....bmp: off
   VYR_VIDEO_MATCH_EXCLUSIVE_MODE_ON_MOVE   a fullscreen mode is looked for on the new display too: on
   VYR_VIDEO_MINIMIZE_ON_FOCUS_LOSS     fullscreen windows make room, but not on MorphOS, where they can't be icons
   VYR_VIDEO_SYNC_WINDOW_OPERATIONS     changes of windows wait until they are done: off

   Pictures
   VYR_BMP_SAVE_LEGACY_FORMAT           pictures with alpha are saved as old programs read them: off
   VYR_CAMERA_DRIVER                    names, best first; this library has none yet
   VYR_SURFACE_MALLOC                   pixels come from VYR_AllocateMemory, without a special alignment: off

   Sound
   VYR_AUDIO_DRIVER                     names, best first: "dummy"
   VYR_AUDIO_CHANNELS, VYR_AUDIO_FREQUENCY   what devices open with when the application doesn't say: "2", "48000"
   VYR_AUDIO_FORMAT                     likewise: "U8", "S8", "S16", "S32", "F32", or in one order "S16LE", "S16BE"
   VYR_AUDIO_DEVICE_SAMPLE_FRAMES       size of a device's buffer: "1024"
   VYR_AUDIO_DUMMY_TIMESCALE            how long the dummy driver takes for a second of sound: "1"
   VYR_WAVE_CHUNK_LIMIT                 how many chunks of a WAV file are looked at: "10000"
   VYR_WAVE_FACT_CHUNK                  its count of frames: "truncate" the sound to it, "ignorezero": unless it is 0,
                                        "strict": a wrong one is an error; without a value it is ignored
   VYR_WAVE_RIFF_CHUNK_SIZE             the size in the file's header: "force" it even if 0, "ignorezero",
                                        "ignore" it, or read to the "maximum"
   VYR_WAVE_TRUNCATION                  files that end too soon: "verystrict" and "strict" refuse them, "dropframe" and
                                        "dropblock" leave out what isn't whole

   For all programs, only in the environment
   VYR3_HINT_DEBUG                      "1": what happens between the library and the system, on the debug output
   VYR3_HINT_RENDER_DRIVER, VYR3_HINT_RENDER_VSYNC   set VYR_RENDER_DRIVER and VYR_RENDER_VSYNC when video starts
   VYR3_THREAD_PRIORITY_POLICY          "-1": programs with windows run at low priority */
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

/* Called when a hint changes, by one thread at a time: what others set meanwhile comes on the thread that is in it.
   Both values may be NULL and are valid only during the call. */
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

/* Ends the calls of one VYR_AddHintCallback. Afterwards it no longer runs, unless it calls this itself. */
void VYR_RemoveHintCallback(const char *name, VYR_HintCallback callback, void *userdata);

#ifdef __cplusplus
}
#endif
#endif
