// Developer traces.
#include "core/debug_trace.h"

#include <control.h>
#include <gtest/gtest.h>
#include <proto/dos.h>

#include <string>

TEST(DebugTrace, IsOnForOneOnly) {
  for (const char *value : {"", "0", "10", "yes", "1"}) {
    SetVar("VYR3_HINT_DEBUG", value, -1, GVF_LOCAL_ONLY);
    EXPECT_EQ(VYR_SYS_IsDebugTraceEnabled(), value == std::string("1")) << value;
  }
  EXPECT_TRUE(DebugTraceEnabled());
  DeleteVar("VYR3_HINT_DEBUG", GVF_LOCAL_ONLY);
  EXPECT_EQ(VYR_SYS_IsDebugTraceEnabled(), 0);
}

TEST(DebugTrace, WritesOneLineEach) {
  std::string lines, large(2000, 'x');
  OnDebugOutput([](void *data, const char *line) { *static_cast<std::string *>(data) += line; }, &lines);
  VYR_SYS_DebugTrace("Draw", "%d windows", 3);
  VYR_SYS_DebugTrace(nullptr, "ends itself\n");
  VYR_SYS_DebugTrace("Draw", nullptr);
  VYR_SYS_DebugTrace("Draw", "%s", large.c_str());
  RawPutChar('\n');
  OnDebugOutput(nullptr, nullptr);
  EXPECT_EQ(lines, "[Draw] 3 windows\n[?] ends itself\n[Draw] \n[Draw] " + large.substr(0, 1023 - 7) + "\n");
}
