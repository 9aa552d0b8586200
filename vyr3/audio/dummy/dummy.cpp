// A driver without sound: its devices take what is played, or record silence, at the pace of real ones.
#include <vyr3/hints.h>
#include <vyr3/math.h>
#include <vyr3/number.h>
#include <vyr3/timer.h>

#include <cstring>

#include "audio/audio_p.h"
#include "base/numbers.h"

// The driver's data of a device is the time in milliseconds that one buffer takes.
static bool DUMMYAUDIO_OpenDevice(VYR_AudioDevice *device) {
  double delay = double(int64_t{device->sample_frames} * 1000 / device->spec.freq);
  const char *hint = VYR_GetHint("VYR_AUDIO_DUMMY_TIMESCALE");
  double scale = hint ? VYR_StringToDouble(hint) : 1;
  if (scale >= 0) delay = VYR_Round(delay * scale);
  device->driver_data = reinterpret_cast<void *>(uintptr_t{SaturateToInt<uint32_t>(delay)});
  return true;
}

static bool DUMMYAUDIO_WaitDevice(VYR_AudioDevice *device) {
  VYR_Delay(uint32_t(reinterpret_cast<uintptr_t>(device->driver_data)));
  return true;
}

static uint8_t *DUMMYAUDIO_GetDeviceBuf(VYR_AudioDevice *device, int *) { return device->mix_buffer; }

static int DUMMYAUDIO_RecordDevice(VYR_AudioDevice *device, void *buffer, int length) {
  memset(buffer, device->silence_value, length);
  return length;
}

static bool DUMMYAUDIO_Init(VYR_AudioDriverImpl *driver) {
  driver->open_device = DUMMYAUDIO_OpenDevice;
  driver->wait_device = driver->wait_recording_device = DUMMYAUDIO_WaitDevice;
  driver->get_device_buf = DUMMYAUDIO_GetDeviceBuf;
  driver->record_device = DUMMYAUDIO_RecordDevice;
  driver->has_recording_support = true;
  return true;
}

const VYR_AudioBootstrap kDummyAudio = {"dummy", "VYR dummy audio driver", DUMMYAUDIO_Init, true};
