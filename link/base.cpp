// Opens a library before the program's own code runs, and closes it after it. LIBRARY_NAME and LIBRARY_BASE say which.
#include <proto/exec.h>

#include <cstdio>
#include <cstdlib>

static Library *base;

extern "C" Library *LIBRARY_BASE();
Library *LIBRARY_BASE() { return base; }

__attribute__((constructor(101))) static void OpenAtStart() {
  base = OpenLibrary(LIBRARY_NAME, 3);
  if (base) return;
  fputs("This program needs " LIBRARY_NAME ", version 3.\n", stderr);
  exit(20);
}

__attribute__((destructor(101))) static void CloseAtEnd() { CloseLibrary(base); }
