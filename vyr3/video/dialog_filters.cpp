// Filters of file dialogs: whether they are valid, and how systems write them. Any thread.
#include <vyr3/string.h>

#include <cstring>

#include "base/characters.h"
#include "base/errors.h"
#include "base/list.h"
#include "base/owner.h"
#include "dialog_p.h"

// Checks the patterns of file filters and turns filters into the text that a system's dialog
// expects. A pattern is a single * or a list of extensions with semicolons between them, such as
// "png;jpg". The converters build on one another: convert_filters joins the results of
// VYR_ConvertFilter, which puts a name before the result of VYR_ConvertFilterPattern. They check
// characters and empty parts again as they go, but expect a pattern that isn't null.
static constexpr char kEmpty[] = "Empty pattern not allowed";

// strchr also finds the terminating 0 of its text, so c is tested first.
static bool IsNameCharacter(char c) { return IsDigit(c) || IsLetter(c) || (c && strchr("-._", c)); }

const char *VYR_ValidateFilterPattern(const char *pattern) {
  if (!pattern || !*pattern) return kEmpty;
  if (!strcmp(pattern, "*")) return nullptr;
  // Starting as if after a semicolon makes a leading one end an empty part: ";png" fails at once,
  // "png;;jpg" at the second semicolon, and "png;" after the loop.
  char last = ';';
  for (const char *c = pattern; *c; last = *c++) {
    if (*c == ';' && last == ';') return kEmpty;
    if (*c != ';' && !IsNameCharacter(*c))
      return "Invalid character in pattern (Only [a-zA-Z0-9_.-] allowed, or a single *)";
  }
  return last == ';' ? kEmpty : nullptr;
}

const char *VYR_ValidateFilters(const VYR_DialogFileFilter *filters, int count) {
  const char *fault = nullptr;
  // Null filters, or a count of 0 or less, have no fault.
  for (int i = 0; filters && i < count && !fault; ++i) fault = VYR_ValidateFilterPattern(filters[i].pattern);
  return fault;
}

namespace {
class Text : public List<char> {
 public:
  Text &operator<<(const char *part) { return Append(part, strlen(part)), *this; }
  // The terminator goes in before Failed is asked, so that a failure to add it gives null, too,
  // and not an unterminated text.
  char *Finish() { return Push(0), Failed() ? nullptr : Take(); }
};
}  // namespace

// The extensions of a pattern; false with an error for one that isn't valid.
static bool AppendExtensions(Text &text, const char *pattern, const FilterSyntax &syntax) {
  char last = ';';
  for (const char *c = pattern; *c; last = *c++) {
    if (*c == ';') {
      if (last == ';') return VYR_SetError(kEmpty);
      text << syntax.pattern_separator;
    } else if (!IsNameCharacter(*c)) {
      return VYR_SetError("Invalid character '%c' in pattern (Only [a-zA-Z0-9_.-] allowed, or a single *)", *c);
    } else if (syntax.ignore_case && IsLetter(*c)) {
      // Flipping bit 0x20 swaps the case of an ASCII letter: 'g' (0x67) becomes 'G' (0x47), and
      // the part written is [gG].
      const char both[] = {'[', *c, char(*c ^ 0x20), ']', 0};
      text << both;
    } else {
      text.Push(*c);
    }
  }
  return last != ';' || VYR_SetError(kEmpty);
}

char *VYR_ConvertFilterPattern(const char *pattern, const FilterSyntax &syntax) {
  Text text;
  text << syntax.pattern_prefix;
  if (!strcmp(pattern, "*"))
    text << "*";
  else if (!AppendExtensions(text, pattern, syntax))
    return nullptr;
  text << syntax.pattern_suffix;
  return text.Finish();
}

char *VYR_ConvertFilter(const VYR_DialogFileFilter &filter, FilterNameTransform transform, const FilterSyntax &syntax) {
  const OwnedMemory<char> pattern(VYR_ConvertFilterPattern(filter.pattern, syntax));
  if (!pattern) return nullptr;
  const OwnedMemory<char> name(transform ? transform(filter.name) : VYR_DuplicateString(filter.name));
  if (!name) return nullptr;
  Text text;
  text << syntax.filter_prefix << name.Get() << syntax.name_suffix << pattern.Get() << syntax.filter_suffix;
  return text.Finish();
}

char *convert_filters(const VYR_DialogFileFilter *filters, int count, FilterNameTransform transform,
                      const FilterSyntax &syntax) {
  if (!filters) return VYR_SetError("Called convert_filters() with NULL filters (VYR bug)"), nullptr;
  Text text;
  text << syntax.list_prefix;
  for (int i = 0; i < count; ++i) {
    const OwnedMemory<char> filter(VYR_ConvertFilter(filters[i], transform, syntax));
    // One filter that can't be converted fails the whole list.
    if (!filter) return nullptr;
    text << (i ? syntax.filter_separator : "") << filter.Get();
  }
  text << syntax.list_suffix;
  return text.Finish();
}
