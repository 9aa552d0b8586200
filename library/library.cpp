// vyr3.library: what the frame needs to know of it. Called by the system, one call at a time.
#include "frame/library.h"
#include <vyr3/frame.h>

extern const Vector kVectors[];

struct LinkageState {
  void **context = nullptr;
  VYR_ExitHook exit_hook = nullptr;
};
static PerOpener<LinkageState> linkage;

static bool OpenOpener(LibraryBase *) { return true; }
static void CloseOpener(LibraryBase *) { VYR_Quit(); }
const FrameHooks kFrameHooks = {OpenOpener, CloseOpener};

void VYR_LibSetGLLinkage(void **context, void **tinygl, VYR_ContextSetup setup) {
  (void)tinygl, (void)setup;
  if (!linkage->context) linkage->context = context;
}

void VYR_LibSetExitHook(VYR_ExitHook hook) { linkage->exit_hook = hook; }

extern "C" __attribute__((visibility("default"))) constinit const Resident resident = {
    0x4AFC, 3, 422, "vyr3.library", sizeof(LibraryBase), kVectors, FrameInit};
