// A folder of the host for one test, gone after it.
#pragma once
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

// Makes a fresh directory in the system's temporary place and deletes it with all its contents
// when the object goes. Names given to the methods are relative to that directory.
class TemporaryFolder {
 public:
  TemporaryFolder() {
    std::string name = std::filesystem::temp_directory_path() / "vyr3-test-XXXXXX";
    // mkdtemp writes the final name over the six X, so it needs a buffer that it may change.
    path_ = mkdtemp(name.data());
  }
  ~TemporaryFolder() {
    std::error_code ignored;
    // With an error code remove_all doesn't throw, which would be fatal in a destructor.
    std::filesystem::remove_all(path_, ignored);
  }
  TemporaryFolder(const TemporaryFolder &) = delete;

  std::string operator/(const std::string &name) const { return path_ + "/" + name; }
  const std::string &Path() const { return path_; }

  void Write(const std::string &name, const std::string &text) const {
    std::filesystem::create_directories(std::filesystem::path(*this / name).parent_path());
    std::ofstream(*this / name, std::ios::binary) << text;
  }
  std::string Read(const std::string &name) const {
    std::ifstream file(*this / name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  bool Has(const std::string &name) const { return std::filesystem::exists(*this / name); }

 private:
  std::string path_;
};
