// The core of audio: its start and end, the choice of a driver, the tables of devices, and the events about them.
// Audio starts, ends and is pumped on the main thread; the rest is for any thread.
#include <vyr3/events.h>
#include <vyr3/hints.h>
#include <vyr3/number.h>
#include <vyr3/properties.h>
#include <vyr3/string.h>
#include <vyr3/timer.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "audio_p.h"
#include "base/owner.h"
#include "core/drivers.h"
#include "core/hash_table.h"
#include "core/objects.h"
#include "events/pending_p.h"

struct DeviceNumbers {
  std::atomic<uint32_t> last{2};  // audio may end and start again, but no id returns
};
static PerOpener<DeviceNumbers> numbers;
static PerOpener<PendingEvents> pending;

VYR_AudioDeviceID VYR_AssignAudioDeviceID(bool physical, bool recording) {
  return ++numbers->last << 2 | physical << 1 | !recording;
}
bool VYR_IsAudioDevicePhysical(VYR_AudioDeviceID device) { return device & 2; }
bool VYR_IsAudioDevicePlayback(VYR_AudioDeviceID device) { return device & 1; }

const char *VYR_GetCurrentAudioDriver() {
  CoreLock lock;
  return audio_driver->name;
}
bool AudioStarted() { return VYR_GetCurrentAudioDriver() || VYR_SetError("Audio subsystem is not initialized"); }
bool AudioLasts() {
  CoreLock lock;
  return !audio_driver->shutting_down || VYR_SetError("Audio subsystem is not initialized");
}

int GetAudioHint(const char *name, int fallback) {
  const char *hint = VYR_GetHint(name);
  int value = hint ? VYR_StringToInt(hint) : 0;
  return value > 0 ? value : fallback;
}

// ---- Drivers ----

static constexpr const VYR_AudioBootstrap *kDrivers[] = {&kDummyAudio, &kMorphosAudio};

int VYR_GetNumAudioDrivers() { return std::size(kDrivers); }
const char *VYR_GetAudioDriver(int index) {
  if (index < 0 || index >= VYR_GetNumAudioDrivers()) return InvalidParameter("index"), nullptr;
  return kDrivers[index]->name;
}

static void DetectOneOfEach(VYR_AudioDevice **playback, VYR_AudioDevice **recording) {
  *playback = VYR_AddAudioDevice(false, "System audio playback device", nullptr, reinterpret_cast<void *>(1));
  if (audio_driver->operations.has_recording_support)
    *recording = VYR_AddAudioDevice(true, "System audio recording device", nullptr, reinterpret_cast<void *>(2));
}

// What a driver needn't do itself.
static constexpr VYR_AudioDriverImpl kDefaultOperations = {
    .detect_devices = DetectOneOfEach,
    .open_device = [](VYR_AudioDevice *) { return NotSupported(); },
    .post_open = [](VYR_AudioDevice *) { return true; },
    .thread_init =
        [](VYR_AudioDevice *device) {
          VYR_SetCurrentThreadPriority(device->recording ? VYR_THREAD_PRIORITY_HIGH
                                                         : VYR_THREAD_PRIORITY_TIME_CRITICAL);
        },
    .thread_deinit = [](VYR_AudioDevice *) {},
    .wait_device = [](VYR_AudioDevice *) { return true; },
    .wake_before_close = [](VYR_AudioDevice *) {},
    .play_device = [](VYR_AudioDevice *, const uint8_t *, int) { return true; },
    .get_device_buf = [](VYR_AudioDevice *, int *length) -> uint8_t * { return *length = 0, nullptr; },
    .wait_recording_device = [](VYR_AudioDevice *) { return true; },
    .record_device = [](VYR_AudioDevice *, void *, int) { return NotSupported(), -1; },
    .flush_recording = [](VYR_AudioDevice *) {},
    .close_device = [](VYR_AudioDevice *) {},
    .free_device_handle = [](VYR_AudioDevice *) {},
    .deinitialize_start = [] {},
    .deinitialize = [] {},
};

static bool StartDriver(const VYR_AudioBootstrap *driver) {
  audio_driver->operations = kDefaultOperations;
  if (!driver->init(&audio_driver->operations)) return false;
  CoreLock lock;
  audio_driver->name = driver->name;
  audio_driver->description = driver->description;
  return true;
}

// wanted lists names, with commas between them; without it the drivers that need no asking are tried.
static bool ChooseDriver(const char *wanted) {
  bool tried = false;
  auto start = [&](const VYR_AudioBootstrap *driver, bool by_name) {
    if (driver->demand_only && !by_name) return false;
    tried = true;
    return StartDriver(driver);
  };
  if (TryDrivers(kDrivers, wanted, start)) return true;
  if (tried) return false;  // the driver has said why
  return wanted ? VYR_SetError("Audio target '%s' not available", wanted) : VYR_SetError("No available audio device");
}

// ---- Start and end ----

static uint32_t HashDevice(void *, const void *key) { return uint32_t(FromHash(key) >> 2); }

static bool CreateCore() {
  auto create_table = [] { return VYR_CreateHashTable(0, false, HashDevice, VYR_KeyMatchID, nullptr, nullptr); };
  CoreLock lock;
  return (audio_driver->physical_devices = create_table()) && (audio_driver->logical_devices = create_table());
}

static void DestroyCore() {
  pending->Take([](const PendingEvent &) {});
  CoreLock lock;
  VYR_DestroyHashTable(audio_driver->physical_devices);
  VYR_DestroyHashTable(audio_driver->logical_devices);
  *audio_driver = {};
}

// Calls function(device) for each device of a table until it returns false. Nobody changes the table meanwhile.
template <class Function>
static void ForEachDeviceOf(const VYR_HashTable *devices, Function function) {
  auto call = [](void *data, const VYR_HashTable *, const void *, const void *device) {
    return (*static_cast<Function *>(data))(static_cast<VYR_AudioDevice *>(const_cast<void *>(device)));
  };
  if (devices) VYR_IterateHashTable(devices, call, &function);
}

template <class Function>
static void ForEachDevice(Function function) {
  CoreLock lock;
  ForEachDeviceOf(audio_driver->physical_devices, function);
}

static VYR_AudioDevice *GetFirstAddedDevice(bool recording) {
  VYR_AudioDevice *first = nullptr;
  ForEachDevice([&](VYR_AudioDevice *device) {
    if (device->recording == recording && (!first || device->id < first->id)) first = device;
    return true;
  });
  return first;
}

bool VYR_InitAudio(const char *driver_name) {
  if (audio_driver->name) VYR_QuitAudio();
  if (!driver_name) driver_name = VYR_GetHint("VYR_AUDIO_DRIVER");
  if (!CreateCore() || !ChooseDriver(driver_name)) return DestroyCore(), false;
  VYR_LogChosenBackend("audio", audio_driver->name);

  VYR_AudioDevice *playback = nullptr, *recording = nullptr;
  audio_driver->operations.detect_devices(&playback, &recording);
  if (!playback) playback = GetFirstAddedDevice(false);
  if (!recording) recording = GetFirstAddedDevice(true);
  for (VYR_AudioDevice *device : {playback, recording})
    if (device) VYR_RefPhysicalAudioDevice(device);
  CoreLock lock;
  if (playback) audio_driver->default_playback = playback->id;
  if (recording) audio_driver->default_recording = recording->id;
  return true;
}

// Afterwards no callback of the device runs any more.
static void StopDevice(VYR_AudioDevice *device) {
  LockDevice(device);
  while (device->logical_devices) VYR_DestroyLogicalAudioDevice(device->logical_devices);
  VYR_ClosePhysicalAudioDevice(device);
  UnlockDevice(device);
}

static void DestroyDevice(VYR_AudioDevice *device) {
  StopDevice(device);
  audio_driver->operations.free_device_handle(device);
  VYR_DestroyCondition(device->close_condition);
  VYR_DestroyMutex(device->lock);
  VYR_FreeMemory(device->channel_map);
  VYR_FreeMemory(device->name);
  VYR_FreeMemory(device);
}

void VYR_QuitAudio() {
  if (!audio_driver->name) return;
  audio_driver->operations.deinitialize_start();
  VYR_HashTable *devices;
  {
    CoreLock lock;
    audio_driver->shutting_down = true;
    devices = std::exchange(audio_driver->physical_devices, nullptr);
    // None goes before its turn.
    ForEachDeviceOf(devices, [](VYR_AudioDevice *device) { return VYR_RefPhysicalAudioDevice(device), true; });
  }
  EndOwnStreamLocks();  // the devices' threads may be waiting for them
  // All devices stop before anything else goes: their callbacks may be using any stream.
  ForEachDeviceOf(devices, [](VYR_AudioDevice *device) { return StopDevice(device), true; });
  DestroyStreamsOfAudio();
  while (audio_core->visitors) VYR_Delay(1);  // other threads, which learn now that there are no devices
  ForEachDeviceOf(devices, [](VYR_AudioDevice *device) { return DestroyDevice(device), true; });
  VYR_DestroyHashTable(devices);
  audio_driver->operations.deinitialize();
  DestroyCore();
}

// ---- Devices of the driver ----

void VYR_UpdatedAudioDeviceFormat(VYR_AudioDevice *device) {
  device->buffer_size = device->sample_frames * VYR_AUDIO_FRAMESIZE(device->spec);
  device->silence_value = VYR_GetSilenceValueForFormat(device->spec.format);
  int as_floats = device->sample_frames * device->spec.channels * int(sizeof(float));
  device->work_buffer_size = std::max(device->buffer_size, as_floats);
}

int VYR_GetDefaultSampleFrames(int frequency) {
  constexpr int kMost = 1 << 20;
  int usual = frequency <= 22050 ? 512 : frequency <= 48000 ? 1024 : frequency <= 96000 ? 2048 : 4096;
  return std::min(GetAudioHint("VYR_AUDIO_DEVICE_SAMPLE_FRAMES", usual), kMost);
}

static bool EnterDevice(VYR_AudioDevice *device) {
  CoreLock lock;
  if (audio_driver->shutting_down ||
      !VYR_InsertIntoHashTable(audio_driver->physical_devices, HashNumber(device->id), device, false))
    return false;
  ++(device->recording ? audio_driver->recording_count : audio_driver->playback_count);
  return true;
}

VYR_AudioDevice *VYR_AddAudioDevice(bool recording, const char *name, const VYR_AudioSpec *spec, void *handle) {
  OwnedMemory<VYR_AudioDevice> made(AllocateRecord<VYR_AudioDevice>());
  if (!made) return nullptr;
  VYR_AudioDevice *device = made.Get();
  if (spec) device->spec = *spec;
  if (!device->spec.format) device->spec.format = VYR_AUDIO_S16;
  if (!device->spec.channels) device->spec.channels = recording ? 1 : 2;
  if (!device->spec.freq) device->spec.freq = 44100;
  device->default_spec = device->spec;
  device->sample_frames = VYR_GetDefaultSampleFrames(device->spec.freq);
  device->silence_value = VYR_GetSilenceValueForFormat(device->spec.format);
  device->operations = &audio_driver->operations;
  device->recording = recording;
  device->handle = handle;
  device->references = 1;
  device->id = VYR_AssignAudioDeviceID(true, recording);

  OwnedMemory<char> copy(VYR_DuplicateString(name));
  Owner<VYR_Mutex, VYR_DestroyMutex> lock(VYR_CreateMutex());
  Owner<VYR_Condition, VYR_DestroyCondition> condition(VYR_CreateCondition());
  device->name = copy.Get();
  device->lock = lock.Get();
  device->close_condition = condition.Get();
  if (!copy || !lock || !condition || !EnterDevice(device)) return nullptr;
  copy.Take(), lock.Take(), condition.Take();
  QueueAudioEvent(VYR_EVENT_AUDIO_DEVICE_ADDED, device->id);
  return made.Take();
}

VYR_AudioDevice *VYR_FindPhysicalAudioDeviceByCallback(bool (*callback)(VYR_AudioDevice *device, void *userdata),
                                                       void *userdata) {
  if (!AudioStarted()) return nullptr;
  VYR_AudioDevice *found = nullptr;
  ForEachDevice([&](VYR_AudioDevice *device) {
    if (callback(device, userdata)) found = device;
    return !found;
  });
  if (!found) VYR_SetError("Device not found");
  return found;
}

VYR_AudioDevice *VYR_FindPhysicalAudioDeviceByHandle(void *handle) {
  auto has_handle = [](VYR_AudioDevice *device, void *handle) { return device->handle == handle; };
  return VYR_FindPhysicalAudioDeviceByCallback(has_handle, handle);
}

// ---- References and lookups ----

void VYR_RefPhysicalAudioDevice(VYR_AudioDevice *device) { ++device->references; }

void VYR_UnrefPhysicalAudioDevice(VYR_AudioDevice *device) {
  if (--device->references) return;
  {
    CoreLock lock;
    if (audio_driver->physical_devices &&
        VYR_RemoveFromHashTable(audio_driver->physical_devices, HashNumber(device->id)))
      --(device->recording ? audio_driver->recording_count : audio_driver->playback_count);
  }
  DestroyDevice(device);
}

void VYR_ObtainPhysicalAudioDevice(VYR_AudioDevice *device) {
  ++audio_core->visitors;
  VYR_RefPhysicalAudioDevice(device);
  LockDevice(device);
}

void VYR_ReleaseAudioDevice(VYR_AudioDevice *device) {
  UnlockDevice(device);
  VYR_UnrefPhysicalAudioDevice(device);
  --audio_core->visitors;
}

// The core is locked for all three.
template <class Device>
static Device *Find(const VYR_HashTable *table, VYR_AudioDeviceID id) {
  const void *found = nullptr;
  if (table) VYR_FindInHashTable(table, HashNumber(id), &found);
  return static_cast<Device *>(const_cast<void *>(found));
}
static VYR_LogicalAudioDevice *FindLogical(VYR_AudioDeviceID id) {
  return Find<VYR_LogicalAudioDevice>(audio_driver->logical_devices, id);
}
// A device whose last reference has gone is as good as destroyed.
static VYR_AudioDevice *TakeReference(VYR_AudioDevice *device) {
  int references = device ? device->references.load() : 0;
  while (references && !device->references.compare_exchange_weak(references, references + 1)) {
  }
  if (!references) return nullptr;
  ++audio_core->visitors;
  return device;
}

static VYR_AudioDevice *NoSuchDevice() {
  VYR_SetError("Invalid audio device instance ID");
  return nullptr;
}

// A logical device goes, or moves to another physical one, only while its physical one is locked.
VYR_LogicalAudioDevice *VYR_GetAudioDevice(VYR_AudioDeviceID id, VYR_AudioDevice **physical_device) {
  *physical_device = nullptr;
  if (!AudioStarted()) return nullptr;
  for (;;) {
    VYR_AudioDevice *device;
    {
      CoreLock lock;
      VYR_LogicalAudioDevice *logical = VYR_IsAudioDevicePhysical(id) ? nullptr : FindLogical(id);
      device = TakeReference(logical ? logical->physical_device.load() : nullptr);
    }
    if (!device) return NoSuchDevice(), nullptr;
    LockDevice(device);
    {
      CoreLock lock;
      VYR_LogicalAudioDevice *logical = FindLogical(id);
      if (logical && logical->physical_device == device) return *physical_device = device, logical;
    }
    VYR_ReleaseAudioDevice(device);
  }
}

VYR_AudioDevice *VYR_GetPhysicalAudioDevice(VYR_AudioDeviceID id) {
  VYR_AudioDevice *device;
  if (!VYR_IsAudioDevicePhysical(id)) return VYR_GetAudioDevice(id, &device), device;
  if (!AudioStarted()) return nullptr;
  {
    CoreLock lock;
    device = TakeReference(Find<VYR_AudioDevice>(audio_driver->physical_devices, id));
  }
  if (!device) return NoSuchDevice();
  LockDevice(device);
  return device;
}

VYR_AudioDeviceID ResolveAudioDeviceID(VYR_AudioDeviceID id) {
  CoreLock lock;
  if (id == VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK) return audio_driver->default_playback;
  return id == VYR_AUDIO_DEVICE_DEFAULT_RECORDING ? audio_driver->default_recording : id;
}

VYR_AudioDevice *VYR_GetDefaultAudioDevice(VYR_AudioDeviceID id) {
  if (!AudioStarted()) return nullptr;
  for (;;) {
    VYR_AudioDeviceID current = ResolveAudioDeviceID(id);
    if (!current && id) return VYR_SetError("No default audio device available"), nullptr;
    VYR_AudioDevice *device = VYR_GetPhysicalAudioDevice(current);
    if (current == ResolveAudioDeviceID(id)) return device;
    if (device) VYR_ReleaseAudioDevice(device);
  }
}

const char *VYR_GetAudioDeviceName(VYR_AudioDeviceID id) {
  if (!AudioStarted()) return nullptr;
  CoreLock lock;  // and not the device's: its thread may be waiting for a stream that the caller has locked
  id = ResolveAudioDeviceID(id);
  const VYR_AudioDevice *device = Find<VYR_AudioDevice>(audio_driver->physical_devices, id);
  if (const VYR_LogicalAudioDevice *logical = FindLogical(id)) device = logical->physical_device;
  return device ? VYR_GetPersistentString(device->name) : (NoSuchDevice(), nullptr);
}

static VYR_AudioDeviceID *GetDevices(bool recording, int *count) {
  if (count) *count = 0;
  if (!AudioStarted()) return nullptr;
  CoreLock lock;
  int room = recording ? audio_driver->recording_count : audio_driver->playback_count, found = 0;
  auto *ids = static_cast<VYR_AudioDeviceID *>(VYR_AllocateMemory((room + 1) * sizeof(VYR_AudioDeviceID)));
  if (!ids) return nullptr;
  ForEachDevice([&](VYR_AudioDevice *device) {
    if (device->recording == recording && device->zombie == kDevicePresent && found < room) ids[found++] = device->id;
    return true;
  });
  ids[found] = 0;
  if (count) *count = found;
  return ids;
}
VYR_AudioDeviceID *VYR_GetAudioPlaybackDevices(int *count) { return GetDevices(false, count); }
VYR_AudioDeviceID *VYR_GetAudioRecordingDevices(int *count) { return GetDevices(true, count); }

// ---- Events ----

void QueueAudioEvent(uint32_t type, VYR_AudioDeviceID device) { pending->Add(type, device); }

void VYR_UpdateAudio() {
  pending->Take([](const PendingEvent &news) {
    if (news.type == kCloseAudioDevice) return CloseUnusedAudioDevice(news.device);
    if (!VYR_EventEnabled(news.type)) return;
    VYR_Event event = {};
    event.type = VYR_EventType(news.type);
    event.audio_device.which = news.device;
    event.audio_device.recording = !VYR_IsAudioDevicePlayback(news.device);
    VYR_PushEvent(&event);
  });
}
