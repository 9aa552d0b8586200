// Start and end of the library. The main thread, but for VYR_InitMainThread.
#include <vyr3/error.h>
#include <vyr3/hints.h>
#include <vyr3/log.h>
#include <vyr3/thread.h>

#include <atomic>
#include <bit>
#include <cstring>

#include "assert_p.h"
#include "base/errors.h"
#include "base/semaphore.h"
#include "environment_p.h"
#include "frame/opener.h"
#include "system/resources_p.h"
#include "hints_p.h"
#include "init_p.h"
#include "log_p.h"
#include "objects.h"
#include "properties_p.h"
#include "system/cpu_p.h"
#include "system/lock_p.h"
#include "system/thread_p.h"
#include "system/timer_p.h"

struct InitState {
  Semaphore lock;                             // held while subsystems start and stop; guards every change of references
  std::atomic<uint32_t> references[32] = {};  // of each flag's bit
  // Any thread may ask for these. Those from main_thread on outlive VYR_Quit.
  std::atomic<VYR_ThreadID> video_thread = 0, events_thread = 0, main_thread = 0;
  std::atomic<bool> main_ready = false, app_logged = false;
  std::atomic<bool> quitting = false;
};
static PerOpener<InitState> state;

struct SubsystemRule {
  uint32_t flag, needs;
  Subsystem SubsystemTable::*part;
  std::atomic<VYR_ThreadID> InitState::*thread;  // who started it, where that matters
};
constexpr SubsystemRule kEvents = {VYR_INIT_EVENTS, 0, &SubsystemTable::events, &InitState::events_thread};
constexpr SubsystemRule kVideo = {VYR_INIT_VIDEO, VYR_INIT_EVENTS, &SubsystemTable::video, &InitState::video_thread};
constexpr SubsystemRule kAudio = {VYR_INIT_AUDIO, VYR_INIT_EVENTS, &SubsystemTable::audio, nullptr};
constexpr SubsystemRule kJoystick = {VYR_INIT_JOYSTICK, VYR_INIT_EVENTS, &SubsystemTable::joystick, nullptr};
constexpr SubsystemRule kGamepad = {VYR_INIT_GAMEPAD, VYR_INIT_JOYSTICK, &SubsystemTable::gamepad, nullptr};
constexpr SubsystemRule kHaptic = {VYR_INIT_HAPTIC, 0, &SubsystemTable::haptic, nullptr};
constexpr SubsystemRule kSensor = {VYR_INIT_SENSOR, 0, &SubsystemTable::sensor, nullptr};
constexpr SubsystemRule kCamera = {VYR_INIT_CAMERA, VYR_INIT_EVENTS, &SubsystemTable::camera, nullptr};

constexpr const SubsystemRule *kStartOrder[] = {&kEvents,  &kVideo,  &kAudio,  &kJoystick,
                                                &kGamepad, &kHaptic, &kSensor, &kCamera};
constexpr const SubsystemRule *kStopOrder[] = {&kCamera, &kSensor, &kGamepad, &kJoystick,
                                               &kHaptic, &kAudio,  &kVideo,   &kEvents};

static std::atomic<uint32_t> &References(uint32_t flag) { return state->references[std::bit_width(flag) - 1]; }

static void DropReference(uint32_t flag) {
  std::atomic<uint32_t> &references = References(flag);
  if (references) references = state->quitting ? 0 : references - 1;
}

static void LogApp() {
  if (state->app_logged.exchange(true)) return;
  auto value = [](const char *key) {
    const char *text = VYR_GetAppMetadataProperty(key);
    return text ? text : "<unspecified>";
  };
  VYR_LogInfo(VYR_LOG_CATEGORY_SYSTEM, "App name: %s", value(VYR_PROP_APP_METADATA_NAME));
  VYR_LogInfo(VYR_LOG_CATEGORY_SYSTEM, "App version: %s", value(VYR_PROP_APP_METADATA_VERSION));
  VYR_LogInfo(VYR_LOG_CATEGORY_SYSTEM, "App ID: %s", value(VYR_PROP_APP_METADATA_IDENTIFIER));
  VYR_LogInfo(VYR_LOG_CATEGORY_SYSTEM, "VYR revision: %s", VYR_GetRevision());
}

static void KnowMainThread() {
  VYR_ThreadID unknown = 0;
  state->main_thread.compare_exchange_strong(unknown, VYR_GetCurrentThreadID());
}

void VYR_InitMainThread() {
  VYR_OpenThreadPool();
  KnowMainThread();
  VYR_InitEnvironment();
  VYR_EnsureTicksInitialized();
  LogApp();
}

static bool StartSubsystem(const SubsystemRule &rule) {
  std::atomic<uint32_t> &references = References(rule.flag);
  if (references) {
    ++references;
    return true;
  }
  if (rule.needs && !VYR_InitSubSystemRef(rule.needs)) return false;
  references = 1;
  if (rule.thread) (*state).*rule.thread = VYR_GetCurrentThreadID();
  const Subsystem &part = kSubsystems.*rule.part;
  if (part.start ? part.start() : NotSupported()) return true;
  if (rule.thread) (*state).*rule.thread = 0;
  DropReference(rule.flag);
  if (rule.needs) VYR_QuitSubSystem(rule.needs);
  return false;
}

// Adds to started what has to be released when a later one fails.
static bool StartSubsystems(uint32_t flags, uint32_t *started) {
  for (const SubsystemRule *rule : kStartOrder) {
    if (!(flags & rule->flag)) continue;
    if (!StartSubsystem(*rule)) return false;
    *started |= rule->flag;
  }
  return true;
}

bool NoCameraSupport() { return VYR_SetError("VYR not built with camera support"); }

bool VYR_InitSubSystem(uint32_t flags) {
  if (!state->main_ready) {
    return VYR_SetError(
        "Application didn't initialize properly, did you include VYR_main.h in the file containing your main() "
        "function?");
  }
  VYR_InitMainThread();
  SemaphoreLock lock(&state->lock);
  if (state->quitting) return VYR_SetError("The library is ending");  // nobody would stop it again
  uint32_t started = 0;
  if (StartSubsystems(flags, &started)) return VYR_ClearError();
  ErrorKeeper error;  // the ends of the others may set errors of their own
  VYR_QuitSubSystem(started);
  return false;
}

bool VYR_Init(uint32_t flags) { return VYR_InitSubSystem(flags); }

bool VYR_InitSubSystemRef(uint32_t flag) {
  SemaphoreLock lock(&state->lock);
  if (!References(flag)) return VYR_InitSubSystem(flag);
  ++References(flag);
  return true;
}

static void StopSubsystem(const SubsystemRule &rule) {
  if (!References(rule.flag)) return;
  if (References(rule.flag) == 1 || state->quitting) {
    if (auto *stop = (kSubsystems.*rule.part).stop) stop();
    if (rule.thread) (*state).*rule.thread = 0;
    if (rule.needs) VYR_QuitSubSystem(rule.needs);
  }
  DropReference(rule.flag);
}

static bool Answer(bool (*question)()) { return question && question(); }

void VYR_QuitSubSystem(uint32_t flags) {
  const bool last = state->quitting || References(VYR_INIT_AUDIO) == 1;
  if (flags & VYR_INIT_AUDIO && last && Answer(kSubsystems.audio_calls_back)) {
    VYR_SetError("Audio can't end in a callback of a device");
    flags &= ~VYR_INIT_AUDIO;
    if (!flags) return;  // another thread may be ending it, and wait for this one
  }
  // At the library's end the events stop last, not when one who needs them lets go.
  if (state->quitting && flags == VYR_INIT_EVENTS) return;
  SemaphoreLock lock(&state->lock);
  for (const SubsystemRule *rule : kStopOrder) {
    if (flags & rule->flag) StopSubsystem(*rule);
  }
}

uint32_t VYR_WasInit(uint32_t flags) {
  uint32_t running = 0;
  for (const SubsystemRule *rule : kStartOrder) {
    if (References(rule->flag)) running |= rule->flag;
  }
  return flags ? running & flags : running;
}

static void Call(void (*function)()) {
  if (function) function();
}

void VYR_StopWork() {
  state->quitting = true;
  VYR_QuitSubSystem(~0u);
  Call(kSubsystems.clean_up_joysticks);
  Call(kSubsystems.clean_up_trays);
  VYR_QuitTimers();
  Call(kSubsystems.quit_async_io);
  VYR_CloseThreadPool();  // waits for the application's threads, which may still use all that ends later
}

// Each module ends before those that it needs.
void VYR_Quit() {
  if (Answer(kSubsystems.joysticks_call_back) || Answer(kSubsystems.audio_calls_back))
    return void(VYR_SetError("The library can't end in a callback of joysticks or audio devices"));
  VYR_StopWork();
  Call(kSubsystems.destroy_all_renderers);  // those of windows have ended with them
  VYR_SetObjectsInvalid();
  VYR_GenerateAssertionReport();
  Call(kSubsystems.quit_pixels);
  VYR_QuitCPUInfo();
  for (std::atomic<uint32_t> &references : state->references) references = 0;
  VYR_QuitLog();
  VYR_QuitHints();
  VYR_QuitProperties();
  Call(kSubsystems.quit_filesystem);
  VYR_QuitTicks();
  VYR_QuitEnvironment();
  VYR_QuitTLSData();
  state->quitting = false;
}

bool VYR_IsQuitting() { return state->quitting; }

void VYR_SetMainReady() {
  state->main_ready = true;
  KnowMainThread();
}

bool VYR_IsMainThread() {
  VYR_ThreadID main = state->video_thread;
  if (!main) main = state->events_thread;
  if (!main) main = state->main_thread;
  return !main || main == VYR_GetCurrentThreadID();
}

static bool VYR_IsAppMetadataProperty(const char *key) {
  constexpr const char *keys[] = {VYR_PROP_APP_METADATA_NAME,       VYR_PROP_APP_METADATA_VERSION,
                                  VYR_PROP_APP_METADATA_IDENTIFIER, VYR_PROP_APP_METADATA_CREATOR,
                                  VYR_PROP_APP_METADATA_COPYRIGHT,  VYR_PROP_APP_METADATA_URL,
                                  VYR_PROP_APP_METADATA_TYPE};
  for (const char *known : keys) {
    if (key && !strcmp(key, known)) return true;
  }
  return false;
}

bool VYR_SetAppMetadataProperty(const char *key, const char *value) {
  if (!VYR_IsAppMetadataProperty(key)) return InvalidParameter("name");
  return VYR_SetStringProperty(VYR_GetGlobalProperties(), key, value);
}

bool VYR_SetAppMetadata(const char *name, const char *version, const char *identifier) {
  VYR_SetAppMetadataProperty(VYR_PROP_APP_METADATA_NAME, name);
  VYR_SetAppMetadataProperty(VYR_PROP_APP_METADATA_VERSION, version);
  VYR_SetAppMetadataProperty(VYR_PROP_APP_METADATA_IDENTIFIER, identifier);
  return true;
}

const char *VYR_GetAppMetadataProperty(const char *key) {
  if (!VYR_IsAppMetadataProperty(key)) return InvalidParameter("name"), nullptr;
  bool name = !strcmp(key, VYR_PROP_APP_METADATA_NAME), identifier = !strcmp(key, VYR_PROP_APP_METADATA_IDENTIFIER);
  const char *value = name ? VYR_GetHint("VYR_APP_NAME") : identifier ? VYR_GetHint("VYR_APP_ID") : nullptr;
  if (value && *value) return value;
  VYR_PropertiesID properties = VYR_GetGlobalProperties();
  VYR_LockProperties(properties);  // another thread may be setting it anew
  value = VYR_GetPersistentString(VYR_GetStringProperty(properties, key, nullptr));
  VYR_UnlockProperties(properties);
  if (value && *value) return value;
  if (name) return "VYR Application";
  return strcmp(key, VYR_PROP_APP_METADATA_TYPE) ? value : "application";
}

int VYR_GetVersion() { return LIBRARY_NUMBER; }
const char *VYR_GetRevision() { return ""; }
const char *VYR_GetPlatform() { return "MorphOS"; }
int VYR_GetHostEnvironmentKind() { return 0; }
