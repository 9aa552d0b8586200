// Opens a library before the program's own code runs, and closes it after it. LIBRARY_NAME and LIBRARY_BASE say which,
// LIBRARY_REVISION what the program was built with, and LIBRARY_ORDER when: those that others need come first.
#include <proto/exec.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "frame/library.h"

static Library *base;
static pid_t opener;  // a thread

extern "C" Library *LIBRARY_BASE();
Library *LIBRARY_BASE() { return base; }

// An older library's jump table may end before the functions that the program calls.
__attribute__((constructor(LIBRARY_ORDER))) static void OpenAtStart() {
  opener = gettid();
  base = OpenLibrary(LIBRARY_NAME, 3);
  if (base && (base->version > 3 || base->revision >= LIBRARY_REVISION)) return;
  fprintf(stderr, "This program needs " LIBRARY_NAME " 3.%d, but ", LIBRARY_REVISION);
  if (base) {
    fprintf(stderr, "finds 3.%d.\n", base->revision);
  } else {
    fputs("can't open it.\n", stderr);
  }
  exit(20);
}

// When another thread ends the program, this one may still be at work in the library. And a process that was forked has
// none of the threads that closing would wait for.
__attribute__((destructor(LIBRARY_ORDER))) static void CloseAtEnd() {
  if (gettid() != opener || !base) return;
  base->flags |= kCodeEnds;
  CloseLibrary(base);
}
