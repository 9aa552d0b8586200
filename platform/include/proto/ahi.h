// ahi.device: plays and records samples. Version 6. Any thread.
//
// The output mode and frequency come from ENV:Sys/ahi.prefs. They hold for the whole program as long as it has any unit
// open, whatever is written there meanwhile.
#pragma once
#include <proto/exec.h>
#include <proto/tags.h>

inline namespace morphos {

enum : uint16_t { CMD_READ = 2, CMD_WRITE = 3 };
enum : uint32_t { AHI_NO_UNIT = 255 };  // opens the device for its functions only

// Samples in the machine's byte order.
enum : uint32_t {
  AHIST_M8S = 0,
  AHIST_M16S = 1,
  AHIST_S8S = 2,
  AHIST_S16S = 3,
  AHIST_M32S = 8,  // this and those that follow need version 6
  AHIST_S32S = 10,
  AHIST_L7_1 = 0x00C3000A,  // left, right, back left, back right, side left, side right, centre, low
};

struct AHIRequest : IORequest {
  int8_t priority;   // who is heard when there are too many sounds
  uint16_t version;  // set it before OpenDevice: the least version that will do
  void *data;
  uint32_t length, actual;  // bytes; whole frames
  uint32_t offset;          // for CMD_READ: 0 starts a recording, else it goes on where the last read ended
  uint32_t type, frequency;
  uint32_t volume;    // 0x10000 is full
  uint32_t position;  // 0x8000 is the centre, and all that this device knows
  AHIRequest *link;   // for CMD_WRITE: play it after that request, without a gap. Null: at once
};

enum : uint32_t {  // for AHI_GetAudioAttrsA; each tag's data points to an int32_t
  AHIDB_Bits = 0x8000006E,
  AHIDB_MaxChannels = 0x8000006F,
  AHIDB_Frequency = 0x80000075,
};
struct AHIAudioCtrl;

#pragma GCC visibility push(default)

// What an output mode can do; mode 0 is the one that the user prefers. False when there is no such mode.
bool AHI_GetAudioAttrsA(uint32_t mode, AHIAudioCtrl *control, const TagItem *tags);

#pragma GCC visibility pop
}  // namespace morphos
