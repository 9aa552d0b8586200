// Files that are saved whole or not at all.
//
// A new file is written where it has no name. Then it gets all that the older one has beside its contents, and takes
// its place. Where it can't be made alike (the older one is somebody else's), or must not take the place (of a link, of
// a file with more names, of one that is mounted by itself), the older one stays, and is given the finished contents.
//
// The owner of the folder may exchange any name in it meanwhile: rights are only given through open files.
#include "platform/dos/dos_p.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <proto/replacement.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <climits>
#include <cstring>
#include <memory>
#include <utility>

inline namespace morphos {
using namespace dos;

namespace {
class HostFile {
 public:
  explicit HostFile(int number = -1) : number_(number) {}
  HostFile(HostFile &&other) : number_(std::exchange(other.number_, -1)) {}
  HostFile &operator=(HostFile &&other) {
    std::swap(number_, other.number_);
    return *this;
  }
  ~HostFile() {
    if (number_ >= 0) close(number_);
  }
  explicit operator bool() const { return number_ >= 0; }
  operator int() const { return number_; }

 private:
  int number_;
};

struct NewFile : Replacement {
  std::string text;  // of the path
  HostFile folder, file;
  std::string name;    // in the folder
  std::string beside;  // the new file's own name there, while it has one
  mode_t mode;
};

// Finds a name in the folder that make(name) doesn't refuse because it is taken.
template <class Make>
bool NameBeside(NewFile *made, Make make) {
  bool named;
  do {
    char end[20];
    snprintf(end, sizeof end, ".%08x", unsigned(std::chrono::steady_clock::now().time_since_epoch().count()));
    made->beside = (made->name.size() < 200 ? made->name : "new") + end;  // a long one leaves no room
    named = make(made->beside.c_str());
  } while (!named && errno == EEXIST);
  if (!named) made->beside.clear();
  return named;
}

// Without a name nothing is left of it if the program is killed. Not all file systems have that, and only /proc leads
// from there to a name.
bool MakeInFolder(NewFile *made, mode_t mode) {
  if (!made->folder) return false;
  if (!access("/proc/self/fd", X_OK))
    made->file = HostFile(openat(made->folder, ".", O_TMPFILE | O_RDWR | O_CLOEXEC, mode));
  return made->file || NameBeside(made, [=](const char *name) {
           made->file = HostFile(openat(made->folder, name, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode));
           return bool(made->file);
         });
}

// A folder that takes no new files may have older ones that can be written to.
bool MakeElsewhere(NewFile *made) {
  for (const std::string &folder : {std::string("/var/tmp"), HostPath("T:")}) {
    std::string path = folder + "/new-XXXXXX";
    if (!folder.empty()) made->file = HostFile(mkostemp(path.data(), O_CLOEXEC));
    if (made->file) return !unlink(path.c_str());
  }
  made->file = HostFile(memfd_create("new", MFD_CLOEXEC));
  return bool(made->file);
}

using Attributes = std::map<std::string, std::string>;

// Also the access list. Not what gives a program its rights: new contents don't inherit them.
bool ReadAttributes(int file, Attributes *attributes) {
  ssize_t size = flistxattr(file, nullptr, 0);
  if (size <= 0) return !size || errno == ENOTSUP;
  std::string names(size, 0);
  size = flistxattr(file, names.data(), size);
  if (size < 0) return false;
  for (const char *name = names.data(); name < names.data() + size; name += strlen(name) + 1) {
    if (!strncmp(name, "security.", 9)) continue;
    std::string value(XATTR_SIZE_MAX, 0);
    const ssize_t length = fgetxattr(file, name, value.data(), value.size());
    if (length < 0) return false;
    (*attributes)[name] = value.substr(0, length);
  }
  return true;
}

bool CopyAttributes(int from, int to) {
  Attributes wanted, present;  // the new file may have got some from its folder
  if (!ReadAttributes(from, &wanted) || !ReadAttributes(to, &present)) return false;
  if (wanted == present) return true;
  for (auto &[name, value] : present)
    if (!wanted.count(name) && fremovexattr(to, name.c_str())) return false;
  for (auto &[name, value] : wanted)
    if (fsetxattr(to, name.c_str(), value.data(), value.size(), 0)) return false;
  return true;
}

// The mode comes last: before the access list, it would let in for a moment whom that keeps out.
bool MakeAlike(int made, int old, const struct ::stat &wanted) {
  struct ::stat now;
  if (fstat(made, &now)) return false;
  if ((now.st_uid != wanted.st_uid || now.st_gid != wanted.st_gid) && fchown(made, wanted.st_uid, wanted.st_gid))
    return false;
  const mode_t mode = wanted.st_mode & 0777;  // without a program's rights
  return CopyAttributes(old, made) && !fstat(made, &now) && ((now.st_mode & 07777) == mode || !fchmod(made, mode));
}

// Network drives tell only then that they are full. Not everything lies on a disk.
bool ReachesDisk(int file) { return !fdatasync(file) || errno == EINVAL || errno == EROFS; }

// Only a file with a name can take another one's place.
bool TakePlace(NewFile *made) {
  const bool named = !made->beside.empty() || NameBeside(made, [=](const char *name) {
    return !linkat(AT_FDCWD, made->path, made->folder, name, AT_SYMLINK_FOLLOW);
  });
  if (!named || renameat(made->folder, made->beside.c_str(), made->folder, made->name.c_str())) return false;
  made->beside.clear();
  return true;
}

// Two programs that save at once take turns; one that never ends isn't waited for.
void LockForAWhile(int file) {
  for (int i = 0; i < 250 && flock(file, LOCK_EX | LOCK_NB) && errno == EWOULDBLOCK; ++i) usleep(20'000);
}

bool CopyPart(int from, int to, off_t start, off_t end) {
  char buffer[65536];
  if (start < end && lseek(to, start, SEEK_SET) < 0) return false;
  while (start < end) {
    const ssize_t got = pread(from, buffer, std::min<off_t>(sizeof buffer, end - start), start);
    if (got <= 0) return false;
    for (ssize_t done = 0, count; done < got; done += count, start += count) {
      count = write(to, buffer + done, got - done);  // pwrite doesn't know the files in /proc
      if (count < 0) return false;
    }
  }
  return true;
}

// First what goes beyond the older one's end: so a full disk shows before anything is overwritten.
bool Overwrite(int from, off_t size, int to, off_t old_size) {
  const off_t common = std::min(size, old_size);
  if (!CopyPart(from, to, common, size) || (size > old_size && !ReachesDisk(to))) {
    FailFromHost();
    return ftruncate(to, old_size), false;
  }
  const bool copied = CopyPart(from, to, 0, common) && (size >= old_size || !ftruncate(to, size)) && ReachesDisk(to);
  return copied || FailFromHost();
}

// Nobody in this program reads a mixture meanwhile: the file is in use.
bool CopyContents(int from, int to) {
  LockForAWhile(to);
  struct ::stat made, old;
  if (fstat(from, &made) || fstat(to, &old)) return FailFromHost();
  if (!Hold(old, true)) return Fail(ERROR_OBJECT_IN_USE);
  const bool copied = Overwrite(from, made.st_size, to, old.st_size);
  LetGo(old);
  return copied;
}

HostFile OpenName(const NewFile &made, int flags) {
  return HostFile(openat(made.folder, made.name.c_str(), flags | O_NONBLOCK | O_CLOEXEC, made.mode));
}

// With flags 0 also what a link of that name leads to.
bool HasName(const struct ::stat &file, const NewFile &made, int flags) {
  struct ::stat named;
  return !fstatat(made.folder, made.name.c_str(), &named, flags) && IsSame(named, file);
}

bool Install(NewFile *made, int tries = 10) {
  HostFile file = OpenName(*made, O_WRONLY);
  if (!file && errno == ETXTBSY) file = OpenName(*made, O_RDONLY);  // a program that runs can still be replaced
  if (!file && errno != ENOENT) return FailFromHost();
  struct ::stat old;
  const bool is_free = !file && fstatat(made->folder, made->name.c_str(), &old, AT_SYMLINK_NOFOLLOW) && errno == ENOENT;
  if (is_free && TakePlace(made)) return true;
  if (!file) file = OpenName(*made, O_WRONLY | O_CREAT);  // where a link leads, or where no name can be given
  if (!file || fstat(file, &old)) return FailFromHost();
  const bool replaceable = old.st_nlink <= 1 && HasName(old, *made, AT_SYMLINK_NOFOLLOW);
  // If another program has just replaced or removed it, others may still read it, and nobody would find what is written
  // there.
  if (!replaceable && !HasName(old, *made, 0) && tries) return Install(made, tries - 1);
  if (IsHeld(old)) {
    LockForAWhile(file);                                        // perhaps another thread only copies into it
    for (int i = 0; i < 100 && IsHeld(old); ++i) usleep(1000);  // or reads it
    if (IsHeld(old)) return Fail(ERROR_OBJECT_IN_USE);
  }
  if (replaceable && MakeAlike(made->file, file, old)) {
    if (!ReachesDisk(made->file)) return FailFromHost();  // or after a power failure neither of them would be there
    if (TakePlace(made)) return true;
  }
  if (CopyContents(made->file, file)) return true;
  if (is_free) unlinkat(made->folder, made->name.c_str(), 0);
  return false;
}

// Whoever may not write to the older file should know before the work is done.
bool IsRefused(const char *path) {
  return faccessat(AT_FDCWD, path, W_OK, AT_EACCESS) && (errno == EACCES || errno == EROFS);
}

// The file that a link leads to is replaced in its own folder. Links in /proc lead to open files, whatever their names.
// old is what the host found behind the name: it doesn't follow every link that somebody may lay there meanwhile.
std::string BehindLinks(const std::string &name, const struct ::stat &old) {
  std::string path = name;
  char text[PATH_MAX];
  for (int links = 0; links < 40; ++links) {
    const ssize_t length = readlink(path.c_str(), text, sizeof text);
    if (length <= 0) break;
    const std::string folder = path.substr(0, path.rfind('/') + 1);
    struct statfs volume;
    if (statfs(folder.empty() ? "." : folder.c_str(), &volume) || volume.f_type == PROC_SUPER_MAGIC) return name;
    path = (*text == '/' ? "" : folder) + std::string(text, length);
  }
  struct ::stat found;
  return !lstat(path.c_str(), &found) && IsSame(found, old) ? path : name;
}

// old: the file of that name, or null.
bool Make(NewFile *made, const std::string &name, const struct ::stat *old) {
  const bool exists = old;
  const std::string path = exists ? BehindLinks(name, *old) : name;
  if (exists && IsRefused(path.c_str())) return false;
  const size_t start = path.rfind('/') + 1;
  made->folder = HostFile(open(start ? path.substr(0, start).c_str() : ".", O_PATH | O_DIRECTORY | O_CLOEXEC));
  made->name = path.substr(start);
  // The older one may be private, so nobody else reads the new one before it is like it.
  if (!MakeInFolder(made, exists ? 0600 : made->mode) && !(exists && MakeElsewhere(made))) return false;
  made->text = "/proc/self/fd/" + std::to_string(int(made->file));
  return true;
}
}  // namespace

Replacement *BeginReplacement(const char *name, uint32_t mode) {
  const Place place = Find(name);
  if (!place) return nullptr;
  auto made = std::make_unique<NewFile>();
  made->text = name;  // devices and pipes are written as they are, and Open refuses folders
  made->mode = mode;
  struct ::stat old;
  const bool exists = !::stat(place.path.c_str(), &old);
  const bool possible = exists || errno == ENOENT, special = exists && !S_ISREG(old.st_mode);
  if (!possible || (!special && !Make(made.get(), place.path, exists ? &old : nullptr)))
    return Fail(ErrorFrom(ReasonFor(place))), nullptr;
  made->path = made->text.c_str();
  return made.release();
}

bool EndReplacement(Replacement *replacement, bool whole) {
  const std::unique_ptr<NewFile> made(static_cast<NewFile *>(replacement));
  if (!made->file) return whole;
  const bool installed = whole && Install(made.get());
  if (!made->beside.empty()) unlinkat(made->folder, made->beside.c_str(), 0);
  return installed;
}
}  // namespace morphos
