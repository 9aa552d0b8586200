// The opener's own base of vyr3.
#include "satellite.h"

#include <proto/exec.h>

#include "frame/opener.h"

static PerOpener<Library *> main_library;

extern "C" Library *VYR_Base();
Library *VYR_Base() { return *main_library; }

bool OpenMainLibrary(uint16_t revision) {
  Library *base = OpenLibrary("vyr3.library", 3);
  if (base && base->version == 3 && base->revision < revision) {
    CloseLibrary(base);
    base = nullptr;
  }
  *main_library = base;
  return base != nullptr;
}

void LeaveMainLibrary() { CloseLibrary(*main_library); }

void CloseMainLibrary() {
  LeaveMainLibrary();
  *main_library = nullptr;
}
