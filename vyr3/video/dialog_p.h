// The system's file dialog, behind the checks of dialog.cpp, and what it needs of the filters. The video thread.
#pragma once
#include <vyr3/dialog.h>

// Copies what it needs of the properties. Every failure reaches the callback, too.
void VYR_SYS_ShowFileDialog(VYR_FileDialogType type, VYR_DialogFileCallback callback, void *userdata,
                            VYR_PropertiesID props);

// What is wrong; null when nothing is.
const char *VYR_ValidateFilters(const VYR_DialogFileFilter *filters, int count);
const char *VYR_ValidateFilterPattern(const char *pattern);

// How a system writes filters: what stands before, between and behind them and their parts.
struct FilterSyntax {
  const char *list_prefix, *filter_separator, *list_suffix;
  const char *filter_prefix, *name_suffix, *filter_suffix;  // a filter is a name, then a pattern
  const char *pattern_prefix, *pattern_separator, *pattern_suffix;
  bool ignore_case;  // each letter becomes a choice: [aA]
};
// Gives a new text, which will be freed, or null with an error. Without one, names stay as they are.
using FilterNameTransform = char *(*)(const char *name);

// One text for a whole list, a filter, or a pattern. The caller's; null with an error.
char *convert_filters(const VYR_DialogFileFilter *filters, int count, FilterNameTransform transform,
                      const FilterSyntax &syntax);
char *VYR_ConvertFilter(const VYR_DialogFileFilter &filter, FilterNameTransform transform, const FilterSyntax &syntax);
char *VYR_ConvertFilterPattern(const char *pattern, const FilterSyntax &syntax);
