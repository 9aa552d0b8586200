// What vyr3 keeps open of the system. Inside vyr3 only.
#pragma once
#include <proto/exec.h>
#include <proto/threadpool.h>
#include <proto/timer.h>
#include <vyr3/init.h>

#include "base/semaphore.h"
#include "frame/library.h"

// The bases of the system's libraries and devices. All openers share them; those marked optional may be null.
struct MainBase : LibraryBase {
  Library *graphics, *dos, *intuition, *utility;
  Library *cybergraphics, *keymap, *workbench, *icon, *muimaster, *commodities, *screennotify, *locale, *sensors;
  Library *iffparse, *charsets, *gadtools;
  Library *openurl, *asl;  // optional
  Device *input;
  Device *ahi;  // optional
  IORequest *input_request, *ahi_request;
};

// Variables of the application that follow the current OpenGL context. Each may be null.
struct GLLinkage {
  void **context, **tinygl;
  VYR_ContextSetup setup;  // called with the TinyGL base when a context was made
};

// One opener's own.
struct OpenerResources {
  MainBase *base = nullptr;
  GLLinkage gl = {};
  VYR_ExitHook exit_hook = nullptr;
  TimeRequest timer;    // requests of your own take over its device and unit; both are null when it couldn't be opened
  Semaphore pool_lock;  // of both that follow
  Library *pool_library = nullptr;
  ThreadPool *pool = nullptr;  // VYR_OpenThreadPool makes it
};
extern PerOpener<OpenerResources> resources;

void VYR_OpenTimerDevice();
void VYR_CloseTimerDevice();       // and the thread pool
ThreadPool *VYR_OpenThreadPool();  // null when threadpool.library is missing
void VYR_CloseThreadPool();        // waits for its threads

// Ends the program through the application's exit hook; without one the task waits for ever.
[[noreturn]] void VYR_LibExit(int status);
