// The small helpers of the MorphOS driver.
#include <gtest/gtest.h>
#include <vyr3/memory.h>

#include <string>

#include "video/morphos/morphos_p.h"

// Checks environment variables, paths and text conversion; Take copies the text that a helper
// returned, frees it, as it belongs to the caller, and turns null into "(none)" so that results
// compare as strings.
static std::string Take(char *text) {
  std::string copy = text ? text : "(none)";
  VYR_FreeMemory(text);
  return copy;
}

TEST(MorphOSHelpers, ReadVariablesOfAnyLength) {
  EXPECT_EQ(Take(MOS_GetEnv("Missing")), "(none)");
  for (size_t length : {1, 31, 32, 200, 65535, 100000}) {
    std::string value(length, 'x');
    ASSERT_EQ(MOS_SetEnv("VYR3_TEST", value.c_str(), 1), 0);
    // Of 100000 characters, 65535 come back.
    EXPECT_EQ(Take(MOS_GetEnv("VYR3_TEST")).size(), std::min<size_t>(length, 65535));
  }
  EXPECT_EQ(MOS_SetEnv("VYR3_TEST", "new", 0), 0);
  EXPECT_EQ(Take(MOS_GetEnv("VYR3_TEST")).size(), 65535u) << "it was there already";
  EXPECT_EQ(MOS_SetEnv("VYR3_TEST", "", 1), 0);
  EXPECT_EQ(Take(MOS_GetEnv("VYR3_TEST")), "(none)");
  for (const char *name : {"", "a=b"}) EXPECT_EQ(MOS_SetEnv(name, "x", 1), -1);
}

TEST(MorphOSHelpers, ConvertPathsAndTexts) {
  const std::pair<const char *, const char *> cases[] = {
      {"a/./b//c/../d", "a/b/c//d"}, {"/Work/a", "Work:a"}, {"/Work", "Work:"}, {"", ""}, {"a", "a"}};
  // A ".." becomes an empty part, the Amiga's way to the parent: c/../d gives c//d.
  for (const auto &[path, expected] : cases) EXPECT_EQ(Take(MOS_UnixToAmigaPath(path)), expected) << path;
  EXPECT_EQ(Take(MOS_ConvertFromUTF8(nullptr, 106, -1)), "");
  EXPECT_EQ(Take(MOS_ConvertFromUTF8("\xC3\xA9t\xC3\xA9", 106, 4)), "\xE9t\xE9");
}
