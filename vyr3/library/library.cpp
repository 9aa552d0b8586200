// vyr3.library: what the system loads, and what the library opens of the system. Called one at a time.
#include <proto/ahi.h>
#include <vyr3/frame.h>

#include "core/assert_p.h"
#include "core/init_p.h"
#include "system/resources_p.h"

extern const Vector kVectors[];

constexpr Wanted<MainBase> kAtLoad[] = {
    {"graphics.library", 39, true, &MainBase::graphics},
    {"dos.library", 36, true, &MainBase::dos},
    {"intuition.library", 39, true, &MainBase::intuition},
    {"utility.library", 36, true, &MainBase::utility},
};
constexpr Wanted<MainBase> kAtFirstOpen[] = {
    {"cybergraphics.library", 40, true, &MainBase::cybergraphics},
    {"keymap.library", 36, true, &MainBase::keymap},
    {"workbench.library", 0, true, &MainBase::workbench},
    {"icon.library", 0, true, &MainBase::icon},
    {"muimaster.library", 19, true, &MainBase::muimaster},
    {"commodities.library", 37, true, &MainBase::commodities},
    {"screennotify.library", 0, true, &MainBase::screennotify},
    {"locale.library", 0, true, &MainBase::locale},
    {"sensors.library", 53, true, &MainBase::sensors},
    {"iffparse.library", 0, true, &MainBase::iffparse},
    {"charsets.library", 53, true, &MainBase::charsets},
    {"gadtools.library", 0, true, &MainBase::gadtools},
};
constexpr Wanted<MainBase> kOptional[] = {
    {"openurl.library", 0, false, &MainBase::openurl},
    {"asl.library", 39, false, &MainBase::asl},
};

static bool Load(LibraryBase *shared) { return OpenLibraries(kAtLoad, static_cast<MainBase *>(shared)); }
static void Unload(LibraryBase *shared) { CloseLibraries(kAtLoad, static_cast<MainBase *>(shared)); }

template <class Request>
static Request *NewRequest() {
  return static_cast<Request *>(AllocVec(sizeof(Request), MEMF_CLEAR));
}

// Opens a device for its functions. It takes the request, which may be null; *kept stays null when there is no device.
static Device *OpenForFunctions(const char *name, uint32_t unit, IORequest *request, IORequest **kept) {
  if (request && !OpenDevice(name, unit, request, 0)) return (*kept = request)->device;
  FreeVec(request);
  return nullptr;
}

static void CloseForFunctions(Device **device, IORequest **request) {
  if (*request) CloseDevice(*request);
  FreeVec(*request);
  *request = nullptr;
  *device = nullptr;
}

static void LastClose(LibraryBase *shared) {
  auto *base = static_cast<MainBase *>(shared);
  CloseForFunctions(&base->input, &base->input_request);
  CloseForFunctions(&base->ahi, &base->ahi_request);
  CloseLibraries(kAtFirstOpen, base);
  CloseLibraries(kOptional, base);
}

static bool FirstOpen(LibraryBase *shared) {
  auto *base = static_cast<MainBase *>(shared);
  if (!OpenLibraries(kAtFirstOpen, base)) return false;
  base->input = OpenForFunctions("input.device", 0, NewRequest<IOStdReq>(), &base->input_request);
  if (!base->input) return LastClose(shared), false;
  auto *ahi = NewRequest<AHIRequest>();
  if (ahi) ahi->version = 4;
  base->ahi = OpenForFunctions("ahi.device", AHI_NO_UNIT, ahi, &base->ahi_request);
  return OpenLibraries(kOptional, base);
}

static bool OpenOpener(LibraryBase *base) {
  resources->base = static_cast<MainBase *>(base);
  VYR_OpenTimerDevice();
  return true;
}

static void CloseOpener(LibraryBase *) {
  VYR_Quit();
  if (kSubsystems.quit_shared_objects) kSubsystems.quit_shared_objects();
  VYR_CloseTimerDevice();
}

// The program's own objects have gone, so its property sets and thread-local values aren't cleaned up. But the cleanups
// in sets of windows still run, as the windows are closed.
static void StopOpener(LibraryBase *) {
  VYR_StopWork();
  VYR_GenerateAssertionReport();
}

const FrameHooks kFrameHooks = {Load, Unload, FirstOpen, LastClose, OpenOpener, CloseOpener, StopOpener};

static constinit const InitTable init = {sizeof(MainBase), kVectors, nullptr, FrameInit};
extern "C" __attribute__((visibility("default"))) constinit const Resident resident =
    MakeResident(&resident, "vyr3.library", "$VER: " LIBRARY_ID, 3, LIBRARY_REVISION, &init);
