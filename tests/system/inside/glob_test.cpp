// The matcher of wildcards alone.
#include <gtest/gtest.h>

#include "system/filesystem_p.h"

TEST(GlobMatchWildcard, KnowsStarsAndSeparators) {
  struct {
    const char *pattern, *string;
    bool matches, may_contain;
  } cases[] = {{"a*c", "abc", true, false},     {"a*c", "ab/c", true, false},
               {"a*c", "ab/d/c", false, false}, {"*.txt", "sub/a.txt", false, false},
               {"*/*.txt", "sub", false, true}, {"*/*.txt", "s/a.txt", true, false},
               {"a?c", "a/c", false, false},    {"**a**", "a", true, false},
               {"*aab", "aaaaab", true, false}, {"a*/b", "aaa", false, true},
               {"", "", true, false},           {"", "a", false, false},
               {"a", "", false, false},         {"a/*b", "a/bab", true, false}};
  for (auto &c : cases) {
    // It starts as the opposite of what is expected, so a matcher that leaves it unset fails the
    // case.
    bool may_contain = !c.may_contain;
    EXPECT_EQ(VYR_GlobMatchWildcard(c.pattern, c.string, &may_contain), c.matches) << c.pattern << " " << c.string;
    EXPECT_EQ(may_contain, c.may_contain) << c.pattern << " " << c.string;
  }
}
