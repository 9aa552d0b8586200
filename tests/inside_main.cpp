// Starts the tests that call the inside of vyr3: it is linked into this program, and opened by it.
#include <gtest/gtest.h>
#include <proto/exec.h>
#include <vyr3/init.h>

#include "frame/library.h"

extern const Resident resident;

int main(int argc, char *argv[]) {
  testing::InitGoogleTest(&argc, argv);
  AddResident(&resident);
  auto *base = static_cast<LibraryBase *>(OpenLibrary("vyr3.library", 3));
  if (!base) return 20;
  int result;
  {
    OpenerScope scope(base->opener);
    VYR_SetMainReady();
    result = RUN_ALL_TESTS();
  }
  CloseLibrary(base);
  return result;
}
