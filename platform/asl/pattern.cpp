// ? is any character, #x any number of x, (a|b) one of them, % nothing, ' makes the next character an ordinary one.
#include "pattern.h"

#include <cstring>

inline namespace morphos {
namespace {
std::string Translate(const char *&c);

// One character, or a group.
std::string TakeItem(const char *&c) {
  if (*c == '(') {
    std::string group = Translate(++c);
    if (*c == ')') ++c;
    return "(" + group + ")";
  }
  if (*c == '\'' && c[1])
    ++c;
  else if (*c == '?')
    return ++c, ".";
  else if (*c == '%')
    return ++c, "";
  std::string item(1, *c++);
  return strchr(".[]{}()*+?^$|\\", item[0]) ? "\\" + item : item;
}

std::string Translate(const char *&c) {
  std::string expression;
  while (*c && *c != ')') {
    if (*c == '|') {
      expression += *c++;
    } else if (*c == '#' && c[1]) {
      expression += "(" + TakeItem(++c) + ")*";
    } else {
      expression += TakeItem(c);
    }
  }
  return expression;
}
}  // namespace

FilePattern::FilePattern(const std::string &pattern) : all_(pattern.empty() || pattern == "#?") {
  const char *c = pattern.c_str();
  try {
    if (!all_) expression_ = std::regex(Translate(c), std::regex::icase | std::regex::nosubs);
  } catch (const std::regex_error &) {
    all_ = true;  // shows too much rather than nothing
  }
}
}  // namespace morphos
