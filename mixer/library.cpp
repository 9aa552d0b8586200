// vyr3_mixer.library: what the system loads, and the libraries that it opens. Called one at a time.
#include <vyr3_mixer.h>

#include "codecs.h"
#include "link/satellite.h"
#include "room.h"

extern const Vector kVectors[];

namespace {
struct MixerBase : CodecBase {
  Library *dos;
};

constexpr Wanted<MixerBase> kSystem[] = {{"dos.library", 36, true, &MixerBase::dos}};

bool Load(LibraryBase *shared) { return OpenLibraries(kSystem, static_cast<MixerBase *>(shared)); }
void Unload(LibraryBase *shared) { CloseLibraries(kSystem, static_cast<MixerBase *>(shared)); }
bool FirstOpen(LibraryBase *) { return true; }
void LastClose(LibraryBase *) {}
bool OpenOpener(LibraryBase *base) {
  if (!OpenMainLibrary(400)) return false;
  OpenCodecs(static_cast<MixerBase *>(base));
  return true;
}
void CloseOpener(LibraryBase *base) {
  ForceQuit();  // of programs that don't
  CloseCodecs(static_cast<MixerBase *>(base));
  CloseMainLibrary();
}
void Stop(LibraryBase *) {
  LeaveForGood();
  StopMixers();
  LeaveMainLibrary();
}
}  // namespace

const FrameHooks kFrameHooks = {Load, Unload, FirstOpen, LastClose, OpenOpener, CloseOpener, Stop};

int MIX_Version() { return LIBRARY_NUMBER; }

static constinit const InitTable init = {sizeof(MixerBase), kVectors, nullptr, FrameInit};
extern "C" __attribute__((visibility("default"))) constinit const Resident resident =
    MakeResident(&resident, "vyr3_mixer.library", "$VER: " LIBRARY_ID, 3, LIBRARY_REVISION, &init);
