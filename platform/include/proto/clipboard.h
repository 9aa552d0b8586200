// clipboard.device, unit 0: the clip that programs share. It is written in pieces and counts once CMD_UPDATE ends it;
// reading begins at offset 0 and ends with a piece of no length.
#pragma once
#include <proto/exec.h>

inline namespace morphos {

enum : uint16_t { CMD_READ = 2, CMD_WRITE = 3, CMD_UPDATE = 4, CBD_CHANGEHOOK = 12 };
struct IOClipReq : IOStdReq {
  int32_t clip_id = 0;  // 0 for a new clip, or for the first piece; CMD_UPDATE tells the number that the clip got
};

// Hears of each new clip: CBD_CHANGEHOOK with it as the data adds it, or with a length of 0 takes it off. It is called
// on any thread, and must only note what it hears and signal a task.
struct ClipHook {
  void (*changed)(ClipHook *hook, int32_t clip_id) = nullptr;
};

}  // namespace morphos
