// Patterns of the system's: #?.(png|jpg) is all that ends so. Whatever the case of letters.
#pragma once
#include <regex>
#include <string>

inline namespace morphos {

class FilePattern {
 public:
  explicit FilePattern(const std::string &pattern);
  bool Fits(const std::string &name) const { return all_ || std::regex_match(name, expression_); }

 private:
  bool all_ = false;
  std::regex expression_;
};

}  // namespace morphos
