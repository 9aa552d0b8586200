// What the kernel tells of a battery: a folder with a file for each value. Any thread; wireless devices may take
// seconds to answer.
#pragma once
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

inline namespace morphos {

struct Supply {
  std::filesystem::path folder;
  std::string Text(const char *name) const {
    std::ifstream file(folder / name);
    std::string text;
    std::getline(file, text);
    return text;
  }
  int64_t Number(const char *name, int64_t missing = -1) const {
    std::string text = Text(name);
    return text.empty() ? missing : strtoll(text.c_str(), nullptr, 10);
  }
};

}  // namespace morphos
