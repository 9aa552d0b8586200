// The hand from outside: tests and tools make the system fail, answer or lie in another place. The libraries never
// include this. Any thread; everything here holds for the whole process.
//
// FailCalls (control_exec.h) also knows Open, Read, Write, Seek, Flush, FlushDisk, Close, Lock, Examine, ExNext,
// AllocDosObject, CreateDir, DeleteFile, and of the runtime library opendir, readdir, stat, mkdir, remove, rename,
// getcwd.
#pragma once
#include <control_exec.h>

#include <cstdint>
#include <string>

inline namespace morphos {

struct Locale;

struct Battery {
  int32_t charge, capacity;
  bool charging;
  int32_t seconds_left;  // -1 unknown
  bool present = true;
};

#pragma GCC visibility push(default)

void SetFreeSpace(int64_t bytes);  // writes fit until so many bytes are written, then the disk is full; -1: no limit
// Lets "ENVARC", "PROGDIR", ... be a folder of the host; null restores it. After ENVARC, ENV: starts anew.
void SetAssign(const char *name, const char *folder);
std::string HostPath(const char *path);  // where the host keeps a file of the system; "" if that leads nowhere

void SetLocale(const Locale *locale);                    // stays the caller's; null: from the environment again
void SetBatteries(const Battery *batteries, int count);  // copied; null: the machine's own again

// Game devices for tests; from the first on the machine's own are out of sight.
struct PadDescription {
  const char *name;
  int vendor = 0, product = 0;
  const char *identifier = "";
  // b button, a one analog value, h hat, s stick, f four values, B battery; motors: l and r in the body, L and R in the
  // triggers.
  const char *parts = "";
};
int PlugPad(const PadDescription &pad);  // its number
void UnplugPad(int pad);
void UsePad(int pad, int part, double x, double y = 0);  // a part's new values
double PadRumble(int pad, int motor, int limb);          // a motor's strength
void ForgetPads();

void OnOpenUrl(bool (*handler)(void *data, const char *url), void *data);  // instead of the desktop; null: the desktop

#pragma GCC visibility pop
}  // namespace morphos
