// Sound through ahi.device, unit 0: one playback and one recording device. Each device's thread opens its unit, uses it
// and closes it, since the replies come to the task that made the port.
#include <vyr3/timer.h>

#include <proto/ahi.h>
#include <proto/dos.h>

#include <algorithm>
#include <cstring>

#include "ahi_p.h"
#include "audio/audio_p.h"
#include "base/bytes.h"
#include "base/owner.h"
#include "core/debug_trace.h"
#include "system/resources_p.h"

#define AHI_TRACE(...) (DebugTraceEnabled() ? VYR_SYS_DebugTrace(__func__, __VA_ARGS__) : void())

namespace {

constexpr char kDeviceName[] = "ahi.device", kPreferencesName[] = "ENV:Sys/ahi.prefs";
constexpr uint32_t kFullVolume = 0x10000, kCentre = 0x8000;

// What all devices of an opener share. The system keeps its output as long as any of them has a unit open, so a changed
// output takes effect when all have closed theirs. Each change begins a new generation.
struct AhiState {
  std::atomic<int> open_units = 0;
  std::atomic<uint32_t> generation = 0;  // of the output that the user wants
  std::atomic<uint32_t> all_closed = 0;  // the generation when the last unit was closed
  std::atomic<uint32_t> volume = kFullVolume;
  VYR_AudioSpec default_spec = {VYR_AUDIO_S16, 2, 44100};
};
PerOpener<AhiState> ahi;

struct AhiPreferences {
  bool valid;
  uint32_t mode, frequency;
};

struct AhiUnit {
  MsgPort *port;
  AHIRequest *requests[2];
  bool device_opened, open;  // open: with both requests
  uint32_t sample_type;

  int buffer_length;
  uint8_t *buffers[2];   // one for each request
  uint32_t buffer_time;  // milliseconds

  int current;                            // the buffer to fill and send next
  AHIRequest *last_sent, *previous_sent;  // not waited for yet
  int record_fill, record_ready;          // buffers: for the read under way, of the last complete one
  int recorded;                           // bytes in the latter

  uint64_t last_return;  // when the last wait ended; 0: none yet
  int quick_returns;     // waits in a row that took no time

  NotifyRequest notify;
  int notify_signal;     // -1: none
  uint32_t notify_mask;  // 0: none
  uint64_t read_preferences_at;
  AhiPreferences preferences;
  uint32_t generation;  // that the unit was opened in
  bool priority_raised;
  int8_t old_priority;
};
AhiUnit *UnitOf(VYR_AudioDevice *device) { return static_cast<AhiUnit *>(device->driver_data); }

// ---- The unit ----

void MOS_CloseAhiDevice(AhiUnit *unit) {
  if (unit->device_opened) {
    for (AHIRequest *sent : {unit->previous_sent, unit->last_sent}) {
      if (!sent) continue;
      AbortIO(sent);
      WaitIO(sent);
    }
    CloseDevice(unit->requests[0]);
    unit->device_opened = false;
    if (!--ahi->open_units) ahi->all_closed = ahi->generation.load();
  }
  unit->last_sent = unit->previous_sent = nullptr;
  for (AHIRequest *&request : unit->requests) {
    DeleteIORequest(request);
    request = nullptr;
  }
  DeleteMsgPort(unit->port);
  unit->port = nullptr;
  if (unit->open) AHI_TRACE("Device closed");
  unit->open = false;
}

AHIRequest *CreateRequest(AhiUnit *unit) {
  return static_cast<AHIRequest *>(CreateIORequest(unit->port, sizeof(AHIRequest)));
}

bool FailToOpen(AhiUnit *unit) {
  MOS_CloseAhiDevice(unit);
  return false;
}

bool MOS_OpenAhiDevice(AhiUnit *unit) {
  if (unit->open) return AHI_TRACE("Device already open"), true;
  unit->port = CreateMsgPort();
  if (!unit->port) return AHI_TRACE("Failed to create reply port"), FailToOpen(unit);
  AHIRequest *first = unit->requests[0] = CreateRequest(unit);
  if (!first) return AHI_TRACE("Failed to create IO request"), FailToOpen(unit);
  first->version = unit->sample_type >= AHIST_M32S ? 6 : 4;
  if (OpenDevice(kDeviceName, 0, first, 0)) return AHI_TRACE("Failed to open %s", kDeviceName), FailToOpen(unit);
  unit->device_opened = true;
  ++ahi->open_units;
  AHI_TRACE("%s opened", kDeviceName);
  AHIRequest *second = unit->requests[1] = CreateRequest(unit);
  if (!second) return AHI_TRACE("Failed to create 2nd IO request"), FailToOpen(unit);
  second->device = first->device;
  second->unit = first->unit;
  second->flags = first->flags;
  unit->open = true;
  unit->current = unit->record_fill = unit->recorded = 0;
  unit->record_ready = 1;
  unit->quick_returns = 0;
  unit->last_return = 0;
  return true;
}

// ---- The user's preferences ----

// An IFF file; the chunk of unit 0 counts.
AhiPreferences MOS_ReadAhiPrefs() {
  FileHandle *file = Open(kPreferencesName, MODE_OLDFILE);
  if (!file) return {};
  uint8_t bytes[2048];
  const int32_t size = Read(file, bytes, sizeof bytes);
  Close(file);
  if (size < 20 || memcmp(bytes, "FORM", 4) || memcmp(bytes + 8, "PREF", 4)) return {};
  for (uint32_t at = 12; size - at >= 8;) {
    const uint8_t *data = bytes + at + 8;
    const uint32_t length = ReadU32BE(bytes + at + 4), left = size - at - 8;
    if (length > left) break;
    if (!memcmp(bytes + at, "AHIU", 4) && length >= 12 && !data[0])
      return {true, ReadU32BE(data + 4), ReadU32BE(data + 8)};
    if (length == left) break;
    at += 8 + length + (length & 1);
  }
  return {};
}

void ReadLater(AhiUnit *unit) { unit->read_preferences_at = VYR_GetTicks() + 1000; }

bool MOS_OutputChanged(AhiUnit *unit) {
  constexpr int kWritingTime = 200;  // the file may not be complete yet
  const uint64_t now = VYR_GetTicks();
  if (SetSignal(0, unit->notify_mask) & unit->notify_mask) unit->read_preferences_at = now + kWritingTime;
  if (now >= unit->read_preferences_at) {
    const AhiPreferences old = unit->preferences, read = MOS_ReadAhiPrefs();
    ReadLater(unit);
    if (read.valid && (!old.valid || read.mode != old.mode || read.frequency != old.frequency)) {
      AHI_TRACE("Sound output changed: mode 0x%08lx %lu Hz -> 0x%08lx %lu Hz", long(old.mode), long(old.frequency),
                long(read.mode), long(read.frequency));
      unit->preferences = read;
      uint32_t generation = unit->generation;  // the other device may have seen it first
      ahi->generation.compare_exchange_strong(generation, generation + 1);
    }
  }
  return ahi->generation != unit->generation;
}

bool MOS_ReopenAhiDevice(VYR_AudioDevice *device) {
  constexpr int kPatience = 2000, kTries = 21;
  AhiUnit *unit = UnitOf(device);
  const uint64_t start = VYR_GetTicks();
  unit->generation = ahi->generation;
  MOS_CloseAhiDevice(unit);
  while (int32_t(ahi->all_closed - unit->generation) < 0) {
    if (device->shutdown) return false;
    if (VYR_GetTicks() - start >= kPatience) {
      AHI_TRACE("Unit %d still open elsewhere in the program: old output kept?", 0);
      break;
    }
    VYR_Delay(10);
  }
  if (unit->notify_mask) SetSignal(0, unit->notify_mask);
  unit->preferences = MOS_ReadAhiPrefs();
  ReadLater(unit);
  for (int tries = 0; tries < kTries; ++tries) {
    if (tries) VYR_Delay(500);
    if (MOS_OpenAhiDevice(unit)) return AHI_TRACE("Unit %d opened again", 0), true;
    if (device->shutdown) break;
  }
  AHI_TRACE("Unit %d couldn't be opened again", 0);
  return false;
}

// ---- The device's thread ----

void MOS_StartPrefsWatch(AhiUnit *unit) {
  unit->preferences = MOS_ReadAhiPrefs();
  unit->generation = ahi->generation;
  unit->notify_signal = AllocSignal(-1);
  if (unit->notify_signal >= 0) {
    unit->notify = {kPreferencesName, NRF_SEND_SIGNAL, FindTask(nullptr), uint8_t(unit->notify_signal), nullptr};
    if (StartNotify(&unit->notify)) unit->notify_mask = 1u << unit->notify_signal;
  }
  ReadLater(unit);
  AHI_TRACE("Watching %s: %s, unit %d mode 0x%08lx %lu Hz", kPreferencesName,
            unit->notify_mask ? "notification" : "polling", 0, long(unit->preferences.mode),
            long(unit->preferences.frequency));
}

void MOS_ThreadInit(VYR_AudioDevice *device) {
  AhiUnit *unit = UnitOf(device);
  MOS_StartPrefsWatch(unit);  // first: a change meanwhile counts as one
  if (!MOS_OpenAhiDevice(unit)) AHI_TRACE("Failed to open AHI");
  unit->old_priority = SetTaskPri(FindTask(nullptr), 25);
  unit->priority_raised = true;
}

void MOS_ThreadDeinit(VYR_AudioDevice *device) {
  AhiUnit *unit = UnitOf(device);
  MOS_CloseAhiDevice(unit);
  if (unit->notify_mask) EndNotify(&unit->notify);
  FreeSignal(unit->notify_signal);
  unit->notify_signal = -1;
  unit->notify_mask = 0;
  if (unit->priority_raised) SetTaskPri(FindTask(nullptr), unit->old_priority);
  unit->priority_raised = false;
}

// An output that leads nowhere returns requests at once; the thread must not spin then.
void MOS_PaceRequests(AhiUnit *unit) {
  constexpr int kTooMany = 3;
  const bool quick = unit->last_return && VYR_GetTicks() - unit->last_return < unit->buffer_time / 4;
  unit->quick_returns = quick ? std::min(unit->quick_returns + 1, kTooMany + 1) : 0;
  if (unit->quick_returns == kTooMany)
    AHI_TRACE("AHI requests come back at once: paced (%lu ms)", long(unit->buffer_time));
  if (unit->quick_returns >= kTooMany) VYR_Delay(unit->buffer_time);
  unit->last_return = VYR_GetTicks();
}

// False when the request failed. Its device may have trouble for longer, so this takes a buffer's time.
bool WaitForRequest(AhiUnit *unit, AHIRequest *request, const char *caller, const char *action) {
  const int error = WaitIO(request);
  if (!error) return true;
  if (DebugTraceEnabled()) VYR_SYS_DebugTrace(caller, "AHI %s error %d", action, error);
  if (error != IOERR_ABORTED) VYR_Delay(unit->buffer_time);
  return false;
}

void FillRequest(AHIRequest *request, const AhiUnit *unit, uint16_t command, int buffer, int frequency) {
  request->priority = 60;
  request->command = command;
  request->data = unit->buffers[buffer];
  request->length = unit->buffer_length;
  request->type = unit->sample_type;
  request->frequency = frequency;
  request->volume = kFullVolume;
  request->position = kCentre;
  request->link = nullptr;
}

// ---- Playback: two requests take turns, each linked to the one before ----

uint8_t *MOS_GetDeviceBuf(VYR_AudioDevice *device, int *length) {
  const AhiUnit *unit = UnitOf(device);
  *length = std::min(*length, unit->buffer_length);
  return unit->buffers[unit->current];
}

// From the library's order of channels to that of the system.
void ReorderSurround(uint8_t *buffer, int length) {
  constexpr int kChannels = 8, kFrom[kChannels] = {0, 1, 4, 5, 6, 7, 2, 3};
  auto *samples = reinterpret_cast<int32_t *>(buffer);
  for (int frame = 0; frame < length / int(kChannels * sizeof(int32_t)); ++frame, samples += kChannels) {
    int32_t old[kChannels];
    std::copy_n(samples, kChannels, old);
    for (int i = 0; i < kChannels; ++i) samples[i] = old[kFrom[i]];
  }
}

bool MOS_PlayDevice(VYR_AudioDevice *device, const uint8_t *data, int length) {
  AhiUnit *unit = UnitOf(device);
  if (!unit->open) return false;
  AHIRequest *request = unit->requests[unit->current];
  uint8_t *buffer = unit->buffers[unit->current];
  length = std::min(length, unit->buffer_length);
  if (data != buffer) memcpy(buffer, data, length);
  if (unit->sample_type == AHIST_L7_1) ReorderSurround(buffer, length);
  FillRequest(request, unit, CMD_WRITE, unit->current, device->spec.freq);
  request->length = length;
  request->offset = 0;
  request->volume = ahi->volume;
  request->link = unit->last_sent;
  SendIO(request);
  unit->previous_sent = unit->last_sent;
  unit->last_sent = request;
  unit->current = 1 - unit->current;
  return true;
}

bool MOS_WaitDevice(VYR_AudioDevice *device) {
  AhiUnit *unit = UnitOf(device);
  if (unit->previous_sent) {
    WaitForRequest(unit, unit->previous_sent, __func__, "write");
    unit->previous_sent = nullptr;
    MOS_PaceRequests(unit);
  }
  if (!MOS_OutputChanged(unit)) return true;
  if (unit->last_sent) WaitIO(unit->last_sent);  // nothing gets lost: the closing would cut it off
  unit->last_sent = nullptr;
  return MOS_ReopenAhiDevice(device);
}

// ---- Recording: one read at a time, into two buffers in turn ----

void MOS_SendReadRequest(int frequency, AhiUnit *unit, bool first) {
  AHIRequest *request = unit->requests[0];
  FillRequest(request, unit, CMD_READ, unit->record_fill, frequency);
  if (first) request->offset = 0;  // else it goes on where it was
  SendIO(request);
  unit->last_sent = request;
}

bool MOS_WaitRecordingDevice(VYR_AudioDevice *device) {
  AhiUnit *unit = UnitOf(device);
  if (MOS_OutputChanged(unit) && !MOS_ReopenAhiDevice(device)) return false;
  if (!unit->open) return AHI_TRACE("Device is not open"), false;
  if (!unit->last_sent) {
    AHI_TRACE("Start recording");
    MOS_SendReadRequest(device->spec.freq, unit, true);
  }
  AHIRequest *request = unit->last_sent;
  const bool good = WaitForRequest(unit, request, __func__, "read");
  unit->last_sent = nullptr;
  unit->record_ready = unit->record_fill;
  unit->recorded = good ? int(std::min(request->actual, uint32_t(unit->buffer_length))) : 0;
  MOS_PaceRequests(unit);
  unit->record_fill = 1 - unit->record_fill;
  MOS_SendReadRequest(device->spec.freq, unit, !good);
  return true;
}

int MOS_RecordDevice(VYR_AudioDevice *device, void *buffer, int length) {
  AhiUnit *unit = UnitOf(device);
  if (!unit->open) return 0;
  int taken = std::min(unit->recorded, length);
  taken -= taken % VYR_AUDIO_FRAMESIZE(device->spec);
  memcpy(buffer, unit->buffers[unit->record_ready], taken);
  unit->recorded = 0;
  return taken;
}

void MOS_FlushRecording(VYR_AudioDevice *device) {
  if (UnitOf(device)) UnitOf(device)->recorded = 0;
}

// ---- Opening and closing ----

uint32_t SampleType(const VYR_AudioSpec &spec) {
  if (spec.channels > 2) return AHIST_L7_1;
  const bool stereo = spec.channels == 2;
  if (spec.format == VYR_AUDIO_S8) return stereo ? AHIST_S8S : AHIST_M8S;
  if (spec.format == VYR_AUDIO_S32) return stereo ? AHIST_S32S : AHIST_M32S;
  return stereo ? AHIST_S16S : AHIST_M16S;
}

// The nearest that the system can do.
void AdaptFormat(VYR_AudioDevice *device) {
  VYR_AudioSpec *spec = &device->spec;
  const int bits = VYR_AUDIO_BITSIZE(spec->format);
  spec->format = bits == 8 ? VYR_AUDIO_S8 : bits == 32 ? VYR_AUDIO_S32 : VYR_AUDIO_S16;
  if (spec->channels > 2 && !device->recording) {
    spec->format = VYR_AUDIO_S32;
    spec->channels = 8;
  }
  if (device->recording) spec->channels = std::min(spec->channels, 2);
  constexpr int kLeastBuffer = 4096;
  const int frame_size = VYR_AUDIO_FRAMESIZE(*spec);
  device->sample_frames = std::max(device->sample_frames, (kLeastBuffer + frame_size - 1) / frame_size);
  VYR_UpdatedAudioDeviceFormat(device);
}

void MOS_CloseDevice(VYR_AudioDevice *device) {
  AHI_TRACE("Called for device %p", static_cast<void *>(device));
  AhiUnit *unit = UnitOf(device);
  if (!unit) return;
  MOS_CloseAhiDevice(unit);
  for (uint8_t *buffer : unit->buffers) VYR_FreeMemory(buffer);
  VYR_FreeMemory(unit);
  device->driver_data = nullptr;
}

// The unit itself is opened by the device's thread.
bool MOS_OpenDevice(VYR_AudioDevice *device) {
  AHI_TRACE("Called for device %p", static_cast<void *>(device));
  auto *unit = AllocateRecord<AhiUnit>();
  if (!unit) return AHI_TRACE("Failed to allocate private data"), false;
  device->driver_data = unit;
  unit->notify_signal = -1;
  AdaptFormat(device);
  unit->buffer_length = device->buffer_size;
  unit->buffer_time = uint32_t(std::max<int64_t>(int64_t{device->sample_frames} * 1000 / device->spec.freq, 1));
  for (uint8_t *&buffer : unit->buffers) {
    buffer = static_cast<uint8_t *>(VYR_AllocateMemory(unit->buffer_length));
    if (!buffer) return AHI_TRACE("No memory for audio buffer"), VYR_SetError("No memory for audio buffer");
    memset(buffer, device->silence_value, unit->buffer_length);
  }
  unit->sample_type = SampleType(device->spec);
  AHI_TRACE("AHI format 0x%lX", long(unit->sample_type));
  return true;
}

// ---- Start ----

void MOS_DetectDevices(VYR_AudioDevice **playback, VYR_AudioDevice **recording) {
  auto *handle = const_cast<char *>("default");
  *playback = VYR_AddAudioDevice(false, "AHI default output device", &ahi->default_spec, handle);
  *recording = VYR_AddAudioDevice(true, "AHI default capture device", &ahi->default_spec, handle);
}

bool MOS_AudioAvailable() {
  OwnedMemory<AhiUnit> unit(AllocateRecord<AhiUnit>());
  if (!unit) return AHI_TRACE("Failed to allocate temp data"), false;
  const bool opened = MOS_OpenAhiDevice(unit.Get());
  MOS_CloseAhiDevice(unit.Get());
  return opened;
}

void FindDefaultSpec() {
  ahi->default_spec = {VYR_AUDIO_S16, 2, 44100};
  int32_t frequency = 0, channels = 0, bits = 0;
  const TagItem tags[] = {{AHIDB_Frequency, reinterpret_cast<intptr_t>(&frequency)},
                          {AHIDB_MaxChannels, reinterpret_cast<intptr_t>(&channels)},
                          {AHIDB_Bits, reinterpret_cast<intptr_t>(&bits)},
                          {TAG_DONE, 0}};
  if (!resources->base->ahi || !AHI_GetAudioAttrsA(0, nullptr, tags)) return;
  if (frequency > 0) ahi->default_spec.freq = frequency;
  ahi->default_spec.format = bits == 8 ? VYR_AUDIO_S8 : bits == 32 ? VYR_AUDIO_S32 : VYR_AUDIO_S16;
  ahi->default_spec.channels = channels > 1 ? 2 : 1;
}

bool MOS_Init(VYR_AudioDriverImpl *driver) {
  if (!MOS_AudioAvailable()) return VYR_SetError("Failed to open AHI device");
  FindDefaultSpec();
  AHI_TRACE("Detected AHI default mode: %d Hz, %d ch, format 0x%X", ahi->default_spec.freq, ahi->default_spec.channels,
            ahi->default_spec.format);
  driver->detect_devices = MOS_DetectDevices;
  driver->open_device = MOS_OpenDevice;
  driver->thread_init = MOS_ThreadInit;
  driver->thread_deinit = MOS_ThreadDeinit;
  driver->wait_device = MOS_WaitDevice;
  driver->play_device = MOS_PlayDevice;
  driver->get_device_buf = MOS_GetDeviceBuf;
  driver->wait_recording_device = MOS_WaitRecordingDevice;
  driver->record_device = MOS_RecordDevice;
  driver->flush_recording = MOS_FlushRecording;
  driver->close_device = MOS_CloseDevice;
  driver->has_recording_support = true;
  return true;
}

}  // namespace

void MOS_SetAudioMuted(bool muted) { ahi->volume = muted ? 0 : kFullVolume; }

const VYR_AudioBootstrap kMorphosAudio = {"morphos", "MorphOS AHI audio", MOS_Init, false};
