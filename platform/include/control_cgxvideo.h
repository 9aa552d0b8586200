// The hand from outside on cgxvideo.library: the display that shows its layers. Any thread; everything holds for the
// whole process. The libraries never use it.
//
// FailCalls (control_exec.h) knows CreateVLayerHandleTagList, AttachVLayerTagList and LockVLayer. Pictures of a monitor
// show the layers, too.
#pragma once
#include <cstdint>
#include <string>

inline namespace morphos {
#pragma GCC visibility push(default)

// Screens answer with these numbers, and layers that ask for more aren't made. 0 is not known, and then no limit.
struct VideoHardware {
  uint16_t version = 50;    // of the library
  uint32_t features = 0xB;  // VFEATURE_...
  uint32_t formats = 0xD;   // as VSCR_Formats
  uint32_t max_width = 4096;
};
void SetVideoHardware(const VideoHardware &hardware = {});

// What programs did with layers since the last call, as "create YCbCr420 320x200, attach, lock, swap, delete". It is
// written down from the first call on.
std::string TakeVideoCalls();

#pragma GCC visibility pop
}  // namespace morphos
