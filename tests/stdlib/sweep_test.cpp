// Texts that need memory, without it.
#include "tests/sweep.h"

#include <vyr3/vyr3.h>

// Formats, converts and duplicates texts under SweepAllocations; a failure skips the later steps
// but not the three frees, so the sweep can count every block back after each run.
TEST(Text, SurvivesEveryLackOfMemory) {
  SweepAllocations([] {
    char *text = nullptr, *converted = nullptr;
    wchar_t wide[300];
    bool done = VYR_FormatAllocString(&text, "%200d", 5) == 200;
    done = done && (converted = VYR_ConvertCharsetString("UTF-32", "UTF-8", text, 200));
    done = done && VYR_FormatWideString(wide, 300, L"%200s", "x") == 200;
    char *copy = done ? VYR_DuplicateString(text) : nullptr;
    VYR_FreeMemory(copy);
    VYR_FreeMemory(converted);
    VYR_FreeMemory(text);
    return copy != nullptr;
  });
}
