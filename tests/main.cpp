// Starts the tests of a folder as an application.
#include <gtest/gtest.h>
#include <vyr3/VYR_main.h>

// The software OpenGL of this machine has threads of its own, and races in them.
#ifdef __SANITIZE_THREAD__
extern "C" [[gnu::visibility("default")]] const char *__tsan_default_suppressions();
const char *__tsan_default_suppressions() { return "race:libOSMesa"; }
#endif

int main(int argc, char *argv[]) {
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
