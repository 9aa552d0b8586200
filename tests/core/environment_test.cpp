// Environments, and what they take from the system.
#include <control.h>
#include <gtest/gtest.h>
#include <proto/dos.h>
#include <vyr3/vyr3.h>

#include <algorithm>
#include <string>
#include <vector>

// Checks environments of three kinds: an empty one made for each test, the one that the library
// shares with the process, and one filled from the system's global variables. Set() and Get() work
// on the empty one only.
struct Environment : testing::Test {
  void SetUp() override { ASSERT_TRUE(environment = VYR_CreateEnvironment(false)); }
  void TearDown() override { VYR_DestroyEnvironment(environment); }
  bool Set(const char *name, const char *value, bool overwrite) {
    return VYR_SetEnvironmentVariable(environment, name, value, overwrite);
  }
  const char *Get(const char *name) { return VYR_GetEnvironmentVariable(environment, name); }
  VYR_Environment *environment;
};

TEST_F(Environment, KeepsVariables) {
  EXPECT_TRUE(Set("X", "1", true));
  // Without overwriting, an existing value stays, and the call still succeeds.
  EXPECT_TRUE(Set("X", "2", false));
  EXPECT_STREQ(Get("X"), "1");
  // Only names may not contain "=". In the list, the first one separates name and value: "X=a=b".
  EXPECT_TRUE(Set("X", "a=b", true));
  EXPECT_TRUE(Set("EMPTY", "", false));
  EXPECT_STREQ(Get("EMPTY"), "");
  EXPECT_FALSE(Get("Y"));
  // The list ends with a null pointer and is freed as a whole by one call, so the strings are
  // copied first.
  char **list = VYR_GetEnvironmentVariables(environment);
  std::vector<std::string> variables;
  for (char **entry = list; *entry; ++entry) variables.push_back(*entry);
  VYR_FreeMemory(list);
  // Sorted, so that the test does not depend on the order of the list.
  std::sort(variables.begin(), variables.end());
  EXPECT_EQ(variables, (std::vector<std::string>{"EMPTY=", "X=a=b"}));
  EXPECT_TRUE(VYR_UnsetEnvironmentVariable(environment, "X"));
  // Removing a variable that is not there is a success too.
  EXPECT_TRUE(VYR_UnsetEnvironmentVariable(environment, "X"));
  EXPECT_FALSE(Get("X"));
}

TEST_F(Environment, RefusesBadParameters) {
  // The name is checked before the value: "A=B" with a null value is reported as a bad name.
  const struct {
    VYR_Environment *environment;
    const char *name, *value, *message;
  } cases[] = {{nullptr, "A", "1", "Parameter 'env' is invalid"},
               {environment, "", "1", "Parameter 'name' is invalid"},
               {environment, "A=B", nullptr, "Parameter 'name' is invalid"},
               {environment, "A", nullptr, "Parameter 'value' is invalid"}};
  for (const auto &bad : cases) {
    EXPECT_FALSE(VYR_SetEnvironmentVariable(bad.environment, bad.name, bad.value, true));
    EXPECT_STREQ(VYR_GetError(), bad.message);
  }
}

TEST_F(Environment, FollowsTheProcess) {
  VYR_Environment *library = VYR_GetEnvironment();
  EXPECT_FALSE(VYR_GetProcessEnvironmentVariable("VAR"));
  // These functions return 0 for success and -1 for failure, unlike those that return a bool.
  EXPECT_EQ(VYR_SetProcessEnvironmentVariable("VAR", "1", 0), 0);
  // "VAR" is the start of this name, so a lookup that compared only the beginning could mix them
  // up.
  EXPECT_EQ(VYR_SetProcessEnvironmentVariable("VARIABLE", "2", 0), 0);
  EXPECT_EQ(VYR_SetProcessEnvironmentVariable("VAR", "3", 0), 0);
  EXPECT_STREQ(VYR_GetProcessEnvironmentVariable("VAR"), "1");
  EXPECT_STREQ(VYR_GetEnvironmentVariable(library, "VAR"), "1");
  EXPECT_EQ(VYR_SetProcessEnvironmentVariable("VAR", "3", 1), 0);
  EXPECT_EQ(VYR_UnsetProcessEnvironmentVariable("VARIABLE"), 0);
  EXPECT_EQ(VYR_UnsetProcessEnvironmentVariable("VARIABLE"), 0);
  EXPECT_FALSE(VYR_GetProcessEnvironmentVariable("VARIABLE"));
  EXPECT_EQ(VYR_SetProcessEnvironmentVariable("A=B", "3", 1), -1);
  VYR_DestroyEnvironment(library);  // does nothing
  VYR_Quit();
  // The change made to the process is still found after the library has ended.
  EXPECT_STREQ(VYR_LookupEnvironmentVariable("VAR"), "3");
  EXPECT_FALSE(VYR_LookupEnvironmentVariable("VARIABLE"));
  // The test expects VAR to be missing at its start, so it must not leave it behind for a repeated
  // run.
  VYR_UnsetProcessEnvironmentVariable("VAR");
}

// Global variables reach every program, and those of its own folder win.
TEST_F(Environment, ImportsTheSystemsVariables) {
  char program[108] = "";
  ASSERT_TRUE(GetProgramName(program, sizeof program));
  // FilePart() drops the path, as the program's own folder is named after its file only.
  std::string own = std::string("VYR3/") + FilePart(program) + "/", large(4097, 'x');
  // TEST_B exists in both places, and both rows expect the program's own value. A value of 4096
  // characters is taken whole (TEST_D), but one of 4097 is left out (TEST_C).
  const struct {
    std::string path, value;
    const char *name, *expected;
  } files[] = {{"VYR3/TEST_A", "general", "TEST_A", "general"},
               {"VYR3/TEST_B", "general", "TEST_B", "own"},
               {own + "TEST_B", "own", "TEST_B", "own"},
               {"VYR3/TEST_C", large, "TEST_C", nullptr},
               {"VYR3/TEST_D", large.substr(1), "TEST_D", large.c_str() + 1}};
  for (const auto &file : files) {
    // The length -1 stands for a string that ends with a zero. All files must exist before the
    // environment is created, as it reads them then.
    ASSERT_TRUE(SetVar(file.path.c_str(), file.value.c_str(), -1, GVF_GLOBAL_ONLY)) << file.path;
  }
  VYR_Environment *populated = VYR_CreateEnvironment(true);
  for (const auto &file : files) {
    EXPECT_STREQ(VYR_GetEnvironmentVariable(populated, file.name), file.expected);
    // Deleted while the loop still looks up others, which works because the environment has its
    // own values.
    DeleteVar(file.path.c_str(), GVF_GLOBAL_ONLY);
  }
  VYR_DestroyEnvironment(populated);
}
