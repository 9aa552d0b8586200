// Opens a library before the program's own code runs, and closes it after it. LIBRARY_NAME and LIBRARY_BASE say which.
#include <proto/exec.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "frame/library.h"

static Library *base;
static pid_t opener;  // a thread

extern "C" Library *LIBRARY_BASE();
Library *LIBRARY_BASE() { return base; }

__attribute__((constructor(101))) static void OpenAtStart() {
  opener = gettid();
  base = OpenLibrary(LIBRARY_NAME, 3);
  if (base) return;
  fputs("This program needs " LIBRARY_NAME ", version 3.\n", stderr);
  exit(20);
}

// When another thread ends the program, this one may still be at work in the library. And a process that was forked has
// none of the threads that closing would wait for.
__attribute__((destructor(101))) static void CloseAtEnd() {
  if (gettid() != opener || !base) return;
  base->flags |= kProgramEnds;
  CloseLibrary(base);
}
