// Starts the tests of a folder as an application.
#include <gtest/gtest.h>
#include <vyr3/VYR_main.h>

int main(int argc, char *argv[]) {
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
