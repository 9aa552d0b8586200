// Error messages.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <string>
#include <thread>

// Checks that the last error message stays until it is replaced or cleared, at any length tried
// here, and that each thread has its own.
TEST(Error, KeepsTheLastMessage) {
  VYR_ClearError();
  EXPECT_STREQ(VYR_GetError(), "");
  EXPECT_FALSE(VYR_SetError("%s %d", "number", 1));
  EXPECT_STREQ(VYR_GetError(), "number 1");
  // The old message is an argument of the new one, so it must be read before it is overwritten.
  VYR_SetError("again: %s", VYR_GetError());
  EXPECT_STREQ(VYR_GetError(), "again: number 1");
  const char *none = nullptr;
  // A null format returns false as usual but keeps the old message.
  EXPECT_FALSE(VYR_SetError(none, 0));
  EXPECT_STREQ(VYR_GetError(), "again: number 1");
  std::string text(5000, 'x');
  VYR_SetError("%s", text.c_str());
  EXPECT_EQ(VYR_GetError(), text);
}

TEST(Error, OutOfMemoryIsAMarkOnly) {
  VYR_SetError("before");
  EXPECT_FALSE(VYR_SetOutOfMemoryError());
  EXPECT_STREQ(VYR_GetError(), "Out of memory");
  EXPECT_TRUE(VYR_ClearError());
  EXPECT_STREQ(VYR_GetError(), "");
}

TEST(Error, EachThreadHasItsOwn) {
  VYR_SetError("mine");
  // A new thread starts without a message, and what it sets does not reach the first one.
  std::thread([] {
    EXPECT_STREQ(VYR_GetError(), "");
    VYR_SetError("theirs");
    VYR_CleanupTLS();
  }).join();
  EXPECT_STREQ(VYR_GetError(), "mine");
}
