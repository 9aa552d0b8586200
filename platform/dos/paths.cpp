// Where paths lead: assigns, the volume RAM: and each task's own directories. Any task.
#include "platform/dos/dos_p.h"

#include <dirent.h>
#include <fcntl.h>
#include <pwd.h>
#include <sys/auxv.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/statvfs.h>
#include <unistd.h>
#include <strings.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <map>
#include <mutex>
#include <new>
#include <set>
#include <utility>

extern char **environ;

inline namespace morphos {
namespace dos {
namespace {
namespace fs = std::filesystem;

struct CaselessOrder {
  bool operator()(const std::string &a, const std::string &b) const { return strcasecmp(a.c_str(), b.c_str()) < 0; }
};

struct Paths {
  std::recursive_mutex lock;  // guards all of this
  std::map<std::string, std::string, CaselessOrder> assigns;
  std::string ram;  // the folder of RAM:, made when first asked for; "" if there is no place for it
  bool asked_for_ram = false;
  int ram_handle = -1;           // locked while this process and those that it forked live
  std::set<std::string> filled;  // folders of ENV: that have their variables
};
Paths &paths = *new Paths;  // libraries are closed while the program ends

// The host knows the owner of a recursive lock by its thread's number, which is another one in the new process.
pid_t forking;  // guarded by the lock
const bool forks_hold = HoldInForks(
    kPaths, [] { paths.lock.lock(), forking = getpid(); },
    [] {
      const bool is_forked = forking != getpid();
      paths.lock.unlock();
      if (is_forked) new (&paths.lock) std::recursive_mutex;
    });

// The host's variables that programs see, beside all that begin with "VYR".
constexpr const char *kForPrograms[] = {
    "DEBUG_INVOCATION", "LANG", "LC_ALL", "LC_CTYPE", "LC_MESSAGES", "TIMIDITY_CFG", "TIMIDITY_SOUNDFONT"};

bool IsForPrograms(const std::string &name) {
  return name.find('/') == name.npos &&
         (!name.compare(0, 3, "VYR") ||
          std::find(std::begin(kForPrograms), std::end(kForPrograms), name) != std::end(kForPrograms));
}

FileLock *Current() { return static_cast<FileLock *>(FindTask(nullptr)->current_directory); }

// Nothing from a caller whose rights are not the program's.
std::string Getenv(const char *name) {
  const char *value = secure_getenv(name);
  return value ? value : "";
}

constexpr char kRamName[] = "morphos-XXXXXX";
// Tells a folder that was made for RAM: from the user's own of such a name, until the last of it is removed.
constexpr mode_t kRamMode = S_ISVTX | S_IRWXU;

// Folders of programs that were killed, or couldn't remove all, are still there, but nobody locks them.
void RemoveAbandoned(const std::string &parent) {
  std::error_code error, ignored;
  for (fs::directory_iterator place(parent, error), end; !error && place != end; place.increment(error)) {
    const fs::directory_entry &entry = *place;
    std::string name = entry.path().filename().string();
    if (name.size() != strlen(kRamName) || name.compare(0, 8, kRamName, 8)) continue;
    int handle = open(entry.path().c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    struct ::stat folder;
    if (handle < 0) continue;
    if (!fstat(handle, &folder) && (folder.st_mode & 07777) == kRamMode && folder.st_uid == getuid() &&
        !flock(handle, LOCK_EX | LOCK_NB))
      fs::remove_all(entry.path(), ignored);
    close(handle);
  }
}

// For the variables, and some more. A process that goes beyond its own limit is killed.
bool HasRoom(const std::string &folder) {
  constexpr uint64_t kEnough = 1 << 20;
  struct ::statvfs volume;
  rlimit largest_file;
  return !statvfs(folder.c_str(), &volume) &&
         (!volume.f_blocks || uint64_t(volume.f_bavail) * volume.f_frsize >= kEnough) &&
         !getrlimit(RLIMIT_FSIZE, &largest_file) && largest_file.rlim_cur >= kEnough;
}

bool MakeRam(const std::string &parent) {
  RemoveAbandoned(parent);
  if (!HasRoom(parent)) return false;
  std::string folder = parent + "/" + kRamName;
  if (!mkdtemp(folder.data())) return false;
  int handle = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (handle < 0 || flock(handle, LOCK_EX)) {
    if (handle >= 0) close(handle);
    rmdir(folder.c_str());
    return false;
  }
  fchmod(handle, kRamMode);  // now that it is locked, no other program takes it for an abandoned one
  std::error_code error;
  paths.ram = fs::canonical(folder, error).string(), paths.ram_handle = handle;
  mkdir((folder + "/ENV").c_str(), 0700);
  mkdir((folder + "/T").c_str(), 0700);
  return true;
}

std::string RamFolder() {
  std::lock_guard guard(paths.lock);
  if (!std::exchange(paths.asked_for_ram, true))
    for (const std::string &parent : {Getenv("TMPDIR"), std::string("/tmp"), std::string("/dev/shm"),
                                      Getenv("XDG_RUNTIME_DIR"), std::string("/var/tmp"), Getenv("HOME") + "/.cache"})
      if (!parent.empty() && MakeRam(parent)) break;
  return paths.ram;
}

// Forked programs share the folder, and its lock: the last one removes it. Threads may still be looking for files; one
// that was stopped meanwhile keeps nobody from the end.
__attribute__((destructor)) void RemoveRam() {
  std::unique_lock guard(paths.lock, std::defer_lock);
  for (int tries = 0; !guard.try_lock() && tries < 100; ++tries) usleep(1000);
  if (paths.ram.empty()) return;
  close(paths.ram_handle);
  int handle = open(paths.ram.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  std::error_code error;
  if (handle >= 0 && !flock(handle, LOCK_EX | LOCK_NB)) fs::remove_all(paths.ram, error);
  if (handle >= 0) close(handle);
}

// What outlives the program lies in the user's folder for settings, wherever the program runs. A user without a home
// has none: "".
std::string SettingsFolder() {
  std::string parent = Getenv("XDG_CONFIG_HOME");
  if (parent[0] != '/') {
    std::string home = Getenv("HOME");
    if (home[0] != '/') {
      passwd *user = getpwuid(geteuid());
      if (!user || !user->pw_dir) return "";
      home = user->pw_dir;
    }
    parent = home + "/.config";
  }
  return parent + "/morphos";
}

// The folder that an assign stands for, or "" if there is no such assign.
std::string Assigned(const std::string &name) {
  std::lock_guard guard(paths.lock);
  auto found = paths.assigns.find(name);
  if (found != paths.assigns.end()) return found->second;
  auto is = [&](const char *other) { return !strcasecmp(name.c_str(), other); };
  if (is("PROGDIR")) return GetProgramDir() ? GetProgramDir()->place.path : ProgramFolder();
  if (is("RAM")) return RamFolder();
  if (is("ENV") || is("T")) {
    std::string ram = RamFolder();
    return !ram.empty() ? ram + (is("T") ? "/T" : "/ENV") : is("T") ? "" : kEnvInMemory;
  }
  if (is("ENVARC")) return SettingsFolder();
  if (is("LIBS")) return LibsFolder();
  return "";
}

// ENV: starts as a copy of ENVARC:, a folder at a time, when a path first leads there. The host's variables for
// programs appear in ENV:VYR3 and its folders, where the library looks for settings: so "VYR_NAME=value program" sets
// one for a single run.
void FillVariables(const std::string &folder) {
  std::lock_guard guard(paths.lock);
  std::string env = paths.ram + "/ENV", below;
  if (paths.ram.empty() || folder.compare(0, env.size(), env)) return;
  below = folder.substr(env.size());
  if (!below.empty() && below[0] != '/') return;
  std::error_code error;
  if (!fs::is_directory(folder, error) || !paths.filled.insert(folder).second) return;
  const std::string settings = Assigned("ENVARC");
  const std::string stored = settings.empty() ? settings : settings + below;
  for (fs::directory_iterator place(stored, error), end; !error && place != end; place.increment(error)) {
    const fs::directory_entry &entry = *place;
    std::error_code ignored;
    fs::path copy = folder + "/" + entry.path().filename().string();
    if (entry.is_directory(ignored)) {
      fs::create_directories(copy, ignored);
    } else if (entry.is_regular_file(ignored) && entry.file_size(ignored) <= 4 << 20) {  // settings, no treasures
      fs::copy_file(entry.path(), copy, fs::copy_options::skip_existing, ignored);
    }
  }
  if (below.empty()) fs::create_directories(env + "/VYR3", error);
  if (strcasecmp((below + "/").substr(0, 6).c_str(), "/VYR3/")) return;
  for (auto &[name, value] : HostVariables())
    if (FILE *file = fopen((folder + "/" + name).c_str(), "w")) {
      fputs(value.c_str(), file);
      fclose(file);
    }
}

bool Exists(const std::string &path) {
  struct ::stat object;
  return !lstat(path.c_str(), &object);
}

// The entry of this name in whatever case, the exact one first; the name itself if there is none.
std::string Match(const std::string &folder, const std::string &name) {
  if (Exists(folder + "/" + name)) return name;
  std::string found = name;
  if (DIR *entries = opendir(folder.c_str())) {
    while (dirent *entry = readdir(entries))
      if (!strcasecmp(entry->d_name, name.c_str())) {
        found = entry->d_name;
        break;
      }
    closedir(entries);
  }
  return found;
}

Place Nowhere(int32_t error) {
  Fail(error);
  return {};
}

// Follows the rest of a path, part by part. After an assign, an empty part leads to the parent.
Place Follow(std::string path, const std::string &rest, bool afterAssign) {
  FillVariables(path);
  for (size_t start = 0, end; start < rest.size(); start = end + 1) {
    end = std::min(rest.find('/', start), rest.size());
    if (end > start) {
      path += "/" + Match(path, rest.substr(start, end - start));
      FillVariables(path);
    } else if (afterAssign) {
      if (SystemName(path) == "RAM:") return Nowhere(ERROR_OBJECT_NOT_FOUND);  // a volume has no parent
      path = path.substr(0, std::max<size_t>(path.rfind('/'), 1));
    }
  }
  return {path, true};
}
}  // namespace

// Without /proc, the path that the program was started by; found at once, before the working directory changes.
static const std::string &program_folder = *new std::string([] {
  std::error_code error;
  fs::path program = fs::read_symlink("/proc/self/exe", error);
  auto *name = reinterpret_cast<const char *>(getauxval(AT_EXECFN));
  if (error && name) program = fs::canonical(name, error);
  return error ? std::string() : program.parent_path().string();
}());
std::string ProgramFolder() { return program_folder; }

std::map<std::string, std::string> HostVariables() {
  std::map<std::string, std::string> variables;
  for (char **variable = environ; variable && *variable && !getauxval(AT_SECURE); ++variable) {
    const char *equals = strchr(*variable, '=');
    if (!equals) continue;
    std::string name(*variable, equals - *variable);
    if (IsForPrograms(name)) variables[name] = equals + 1;
  }
  return variables;
}

Place Find(const char *name) {
  if (!name) return Nowhere(ERROR_INVALID_COMPONENT_NAME);
  std::string path = name;
  if (path[0] == '/') return {path, false};
  FileLock *current = Current();
  if (path.empty()) return current ? current->place : Place{".", false};
  std::string here = current ? current->place.path + "/" + path : path;
  size_t colon = path.find(':');
  if (colon < path.find('/')) {
    std::string root = Assigned(path.substr(0, colon));
    std::error_code error;
    // It is made when something may come to lie in it, not by programs that only look for their icon.
    bool direct = path.find('/') == path.npos;
    if (direct && colon == 6 && !strncasecmp(name, "ENVARC", 6)) fs::create_directories(root, error);
    if (!root.empty()) {
      Place place = Follow(root, path.substr(colon + 1), true);
      place.obstacle = error.value();
      return place;
    }
    if (!Exists(here)) return Nowhere(ERROR_DEVICE_NOT_MOUNTED);
  }
  if (!current || !current->place.assigned) return {here, false};
  return Follow(current->place.path, path, false);
}

std::string SystemName(const std::string &host) {
  std::lock_guard guard(paths.lock);
  size_t length = paths.ram.size();
  if (!length || host.compare(0, length, paths.ram) || (host.size() > length && host[length] != '/')) return host;
  return "RAM:" + (host.size() > length ? host.substr(length + 1) : "");
}
}  // namespace dos

using namespace dos;

FileLock *CurrentDir(FileLock *lock) {
  return static_cast<FileLock *>(std::exchange(FindTask(nullptr)->current_directory, lock));
}
FileLock *SetProgramDir(FileLock *lock) {
  return static_cast<FileLock *>(std::exchange(FindTask(nullptr)->program_directory, lock));
}
FileLock *GetProgramDir() { return static_cast<FileLock *>(FindTask(nullptr)->program_directory); }

void SetAssign(const char *name, const char *folder) {
  std::lock_guard guard(paths.lock);
  if (folder) {
    paths.assigns[name] = fs::absolute(folder).string();
  } else {
    paths.assigns.erase(name);
  }
  if (strcasecmp(name, "ENVARC") || paths.ram.empty()) return;
  std::error_code error;  // other settings: ENV: starts anew
  fs::remove_all(paths.ram + "/ENV", error);
  fs::create_directories(paths.ram + "/ENV", error);
  paths.filled.clear();
}

std::string HostPath(const char *path) { return Find(path).path; }
}  // namespace morphos
