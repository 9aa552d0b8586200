/* Start and end of the library, and what it says of itself. */
#ifndef VYR_INIT_H
#define VYR_INIT_H
#include <stdbool.h>
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

#define VYR_INIT_AUDIO 0x10u
#define VYR_INIT_VIDEO 0x20u
#define VYR_INIT_JOYSTICK 0x200u
#define VYR_INIT_HAPTIC 0x1000u
#define VYR_INIT_GAMEPAD 0x2000u
#define VYR_INIT_EVENTS 0x4000u
#define VYR_INIT_SENSOR 0x8000u
#define VYR_INIT_CAMERA 0x10000u

#define VYR_PROP_APP_METADATA_NAME "VYR.app.metadata.name"
#define VYR_PROP_APP_METADATA_VERSION "VYR.app.metadata.version"
#define VYR_PROP_APP_METADATA_IDENTIFIER "VYR.app.metadata.identifier"
#define VYR_PROP_APP_METADATA_CREATOR "VYR.app.metadata.creator"
#define VYR_PROP_APP_METADATA_COPYRIGHT "VYR.app.metadata.copyright"
#define VYR_PROP_APP_METADATA_URL "VYR.app.metadata.url"
#define VYR_PROP_APP_METADATA_TYPE "VYR.app.metadata.type"

typedef void (*VYR_ExitHook)(int status);
typedef int (*VYR_ContextSetup)(void *tinygl); /* returns the level of the interface */

/* Starts subsystems, or adds one reference to each that runs; false with an error and nothing started. */
bool VYR_Init(uint32_t flags);
bool VYR_InitSubSystem(uint32_t flags);

/* Takes the references back; the last one ends the subsystem. In callbacks of audio devices, audio can't end. */
void VYR_QuitSubSystem(uint32_t flags);

/* Those of the flags whose subsystem runs; 0 asks for all. */
uint32_t VYR_WasInit(uint32_t flags);

/* Ends everything. Call it once, at the end. It waits for threads of VYR_CreateThread; all others must have stopped
   using the library. A program that just ends needn't care for them; a plugin calls it before it is unloaded. Where
   the program uses the library on the same thread, it ends for both: then the plugin only takes back its own. While
   joysticks are locked, as in their callbacks and in watchers of their events, and in callbacks of audio devices it
   does nothing but set an error.

   A program that ends without it leaves nothing of the library's behind. But one with cleanups of properties or of
   thread-local values has to call it: else they don't run, or, as those of open windows, only when the program's own
   objects have gone.

   Fork before the first use of the library, or after VYR_Quit: the new process has none of the threads that serve it,
   nor those that may hold its locks. */
void VYR_Quit(void);

/* Tells the library that the program's main thread is ready. VYR_main.h does it. */
void VYR_SetMainReady(void);
bool VYR_IsMainThread(void);

/* What the application is; the name is shown where the system names applications. */
bool VYR_SetAppMetadata(const char *name, const char *version, const char *identifier);
bool VYR_SetAppMetadataProperty(const char *key, const char *value);
const char *VYR_GetAppMetadataProperty(const char *key);

/* 3004022 for version 3.4.22. */
int VYR_GetVersion(void);
const char *VYR_GetRevision(void);
const char *VYR_GetPlatform(void);
int VYR_GetHostEnvironmentKind(void);

#ifdef __cplusplus
}
#endif
#endif
