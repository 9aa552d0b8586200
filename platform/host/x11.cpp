// Finds the functions of the desktop's window system.
#include "platform/host/x11.h"

#include <dlfcn.h>
#include <unistd.h>

#include <atomic>
#include <string>

inline namespace morphos {
namespace x11 {
namespace {
struct Finder {
  void *handle;
  bool all = true;

  template <class Function>
  void Find(const char *name, Function *&function) {
    function = handle ? reinterpret_cast<Function *>(dlsym(handle, (std::string("X") + name).c_str())) : nullptr;
    all = all && function;
  }
};

bool FindCore(Library *x) {
  Finder finder = {dlopen("libX11.so.6", RTLD_NOW)};
  finder.Find("InitThreads", x->InitThreads);
  finder.Find("OpenDisplay", x->OpenDisplay);
  finder.Find("ConnectionNumber", x->ConnectionNumber);
  finder.Find("Pending", x->Pending);
  finder.Find("NextEvent", x->NextEvent);
  finder.Find("Flush", x->Flush);
  finder.Find("NextRequest", x->NextRequest);
  finder.Find("Sync", x->Sync);
  finder.Find("Free", x->Free);
  finder.Find("SetErrorHandler", x->SetErrorHandler);
  finder.Find("SetIOErrorHandler", x->SetIOErrorHandler);
  finder.Find("DefaultScreen", x->DefaultScreen);
  finder.Find("DefaultDepth", x->DefaultDepth);
  finder.Find("DisplayWidth", x->DisplayWidth);
  finder.Find("DisplayHeight", x->DisplayHeight);
  finder.Find("ImageByteOrder", x->ImageByteOrder);
  finder.Find("DefaultVisual", x->DefaultVisual);
  finder.Find("DefaultGC", x->DefaultGC);
  finder.Find("DefaultRootWindow", x->DefaultRootWindow);
  finder.Find("CreateSimpleWindow", x->CreateSimpleWindow);
  finder.Find("SelectInput", x->SelectInput);
  finder.Find("MapRaised", x->MapRaised);
  finder.Find("DestroyWindow", x->DestroyWindow);
  finder.Find("MoveResizeWindow", x->MoveResizeWindow);
  finder.Find("GetWindowAttributes", x->GetWindowAttributes);
  finder.Find("ChangeWindowAttributes", x->ChangeWindowAttributes);
  finder.Find("InternAtom", x->InternAtom);
  finder.Find("SetWMProtocols", x->SetWMProtocols);
  finder.Find("ChangeProperty", x->ChangeProperty);
  finder.Find("GetWindowProperty", x->GetWindowProperty);
  finder.Find("ConvertSelection", x->ConvertSelection);
  finder.Find("SetSelectionOwner", x->SetSelectionOwner);
  finder.Find("GetSelectionOwner", x->GetSelectionOwner);
  finder.Find("SendEvent", x->SendEvent);
  finder.Find("TranslateCoordinates", x->TranslateCoordinates);
  finder.Find("CreateBitmapFromData", x->CreateBitmapFromData);
  finder.Find("CreatePixmapCursor", x->CreatePixmapCursor);
  finder.Find("DefineCursor", x->DefineCursor);
  finder.Find("WarpPointer", x->WarpPointer);
  finder.Find("GrabPointer", x->GrabPointer);
  finder.Find("UngrabPointer", x->UngrabPointer);
  finder.Find("QueryPointer", x->QueryPointer);
  finder.Find("LookupString", x->LookupString);
  finder.Find("RefreshKeyboardMapping", x->RefreshKeyboardMapping);
  finder.Find("kbSetDetectableAutoRepeat", x->kbSetDetectableAutoRepeat);
  finder.Find("kbLookupKeySym", x->kbLookupKeySym);
  finder.Find("CreateImage", x->CreateImage);
  finder.Find("PutImage", x->PutImage);
  return finder.all;
}

void FindMonitors(Library *x) {
  Finder finder = {dlopen("libXrandr.so.2", RTLD_NOW)};
  finder.Find("RRGetMonitors", x->RRGetMonitors);
  finder.Find("RRFreeMonitors", x->RRFreeMonitors);
  if (!finder.all) x->RRGetMonitors = nullptr;
}

void FindScreenSaver(Library *x) {
  Finder finder = {dlopen("libXss.so.1", RTLD_NOW)};
  finder.Find("ScreenSaverQueryExtension", x->ScreenSaverQueryExtension);
  finder.Find("ScreenSaverSuspend", x->ScreenSaverSuspend);
  if (!finder.all) x->ScreenSaverQueryExtension = nullptr;
}

void FindSelectionOwners(Library *x) {
  Finder finder = {dlopen("libXfixes.so.3", RTLD_NOW)};
  finder.Find("FixesQueryExtension", x->FixesQueryExtension);
  finder.Find("FixesSelectSelectionInput", x->FixesSelectSelectionInput);
  if (!finder.all) x->FixesQueryExtension = nullptr;
}

void FindSharedMemory(Library *x) {
  Finder finder = {dlopen("libXext.so.6", RTLD_NOW)};
  finder.Find("ShmGetEventBase", x->ShmGetEventBase);
  finder.Find("ShmCreateImage", x->ShmCreateImage);
  finder.Find("ShmAttach", x->ShmAttach);
  finder.Find("ShmDetach", x->ShmDetach);
  finder.Find("ShmPutImage", x->ShmPutImage);
  finder.Find("ShmQueryExtension", x->ShmQueryExtension);
  if (!finder.all) x->ShmQueryExtension = nullptr;
}
}  // namespace

bool Load(Library *library) {
  *library = {};
  if (!FindCore(library)) return false;
  FindMonitors(library);
  FindScreenSaver(library);
  FindSelectionOwners(library);
  FindSharedMemory(library);
  return true;
}

// The program may have connections of its own, whose errors stay its own.
static std::atomic<Display *> own;
static std::atomic<ErrorHandler> others;
static std::atomic<int> errors;

static int TakeError(Display *display, ErrorEvent *error) {
  if (display == own) return ++errors, 0;
  return others ? others.load()(display, error) : 0;
}

static std::atomic<LossHandler> others_loss;
static std::atomic<void (*)()> own_loss;

static int TakeLoss(Display *display) {
  if (display != own) return others_loss ? others_loss.load()(display) : 0;
  own_loss.load()();
  for (;;) pause();
}

Display *Connect(const Library *library, void (*lost)()) {
  library->InitThreads();
  Display *display = library->OpenDisplay(nullptr);
  own = display;
  if (!display) return nullptr;
  own_loss = lost;
  // Where they are ours already, this process is the child of one that had a desktop.
  if (ErrorHandler former = library->SetErrorHandler(TakeError); former != TakeError) others = former;
  if (LossHandler former = library->SetIOErrorHandler(TakeLoss); former != TakeLoss) others_loss = former;
  return display;
}

int CountErrors() { return errors; }
}  // namespace x11
}  // namespace morphos
