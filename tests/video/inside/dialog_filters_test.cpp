// How the filters of file dialogs are written for a system.
#include <gtest/gtest.h>
#include <vyr3/error.h>
#include <vyr3/memory.h>
#include <vyr3/string.h>

#include <string>

#include "video/dialog_p.h"

// Checks how filters are written as one text, with the marks and the rule for upper and lower case
// taken from a FilterSyntax. A conversion gives an allocated text, or null and an error. Take
// turns either into a std::string and frees the text, so that tests compare results and errors in
// the same way.
static std::string Take(char *text) {
  std::string copy = text ? text : VYR_GetError();
  VYR_FreeMemory(text);
  return copy;
}

// Different marks show where each part lands: "<", " + " and ">" around the list, "{", ": " and
// "}" around a filter, and "*.", ";*." and "!" around its patterns.
constexpr FilterSyntax kSyntax = {"<", " + ", ">", "{", ": ", "}", "*.", ";*.", "!", false};

TEST(DialogFilters, PatternsAreWrittenAsTheSystemWantsThem) {
  FilterSyntax syntax = {"", "", "", "", "", "", "*.", ";*.", "", true};
  const struct {
    const char *pattern, *plain, *any_case;
  } kCases[] = {
      {"png;JPG", "*.png;*.JPG", "*.[pP][nN][gG];*.[Jj][Pp][Gg]"},
      {"tar.7z", "*.tar.7z", "*.[tT][aA][rR].7[zZ]"},
      {"*", "*.*", "*.*"},
      {"", "Empty pattern not allowed", "Empty pattern not allowed"},
      {"png;;jpg", "Empty pattern not allowed", "Empty pattern not allowed"},
      {"png;", "Empty pattern not allowed", "Empty pattern not allowed"},
      {"a b", "Invalid character ' ' in pattern (Only [a-zA-Z0-9_.-] allowed, or a single *)",
       "Invalid character ' ' in pattern (Only [a-zA-Z0-9_.-] allowed, or a single *)"},
  };
  for (const auto &each : kCases) {
    for (bool ignore_case : {false, true}) {
      // Each letter then becomes a pair with the given case first: "p" gives [pP] and "J" gives
      // [Jj]. Digits, dots and the single star stay as they are.
      syntax.ignore_case = ignore_case;
      EXPECT_EQ(Take(VYR_ConvertFilterPattern(each.pattern, syntax)), ignore_case ? each.any_case : each.plain);
    }
  }
}

TEST(DialogFilters, ListsAreWrittenAsTheSystemWantsThem) {
  // The last pattern is invalid and matters when the count is 3.
  const VYR_DialogFileFilter filters[] = {{"Pictures", "png;jpg"}, {"All", "*"}, {"None", "?"}};
  EXPECT_EQ(Take(convert_filters(filters, 2, nullptr, kSyntax)), "<{Pictures: *.png;*.jpg!} + {All: *.*!}>");
  EXPECT_EQ(Take(convert_filters(filters, 0, nullptr, kSyntax)), "<>");
  // One bad filter fails the whole list, even after two good ones.
  EXPECT_FALSE(convert_filters(filters, 3, nullptr, kSyntax));
  EXPECT_EQ(Take(convert_filters(nullptr, 2, nullptr, kSyntax)),
            "Called convert_filters() with NULL filters (VYR bug)");
  // Stands for a system that changes names: it drops the first letter, and fails for a name that
  // begins with "A".
  auto refuse = [](const char *name) { return *name == 'A' ? nullptr : VYR_DuplicateString(name + 1); };
  EXPECT_EQ(Take(convert_filters(filters, 1, refuse, kSyntax)), "<{ictures: *.png;*.jpg!}>");
  EXPECT_FALSE(convert_filters(filters, 2, refuse, kSyntax));
}
