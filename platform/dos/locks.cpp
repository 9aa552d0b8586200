// Locks, folders and their entries. Any task; a lock or information block is used by one task at a time.
#include "platform/dos/dos_p.h"

#include <dirent.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

inline namespace morphos {
namespace dos {
namespace {
using Identity = std::pair<dev_t, ino_t>;
struct Holders {
  std::mutex lock;
  std::map<Identity, int> counts;  // guarded by lock. -1: one alone
};
Holders &holders = *new Holders;
const bool forks_hold = HoldInForks(
    kFiles, [] { holders.lock.lock(); }, [] { holders.lock.unlock(); });

Identity IdentityOf(const struct ::stat &object) { return {object.st_dev, object.st_ino}; }

// What AllocDosObject gives out: the entries of the folder that was examined last.
struct Listing : FileInfoBlock {
  std::vector<std::string> names;
  size_t next = 0;
  bool read = false;
};

// As the host's stat, which doesn't know what is only in memory.
bool Look(const std::string &path, struct ::stat *object) {
  if (!path.starts_with(kVariablesInMemory)) return !::stat(path.c_str(), object);
  *object = {};
  object->st_mode = path == kVariablesInMemory ? S_IFDIR : S_IFREG;
  object->st_size = HostVariables()[path.substr(path.rfind('/') + 1)].size();
  return true;
}

bool ReadNames(const std::string &folder, Listing *listing) {
  if (folder == kVariablesInMemory) {
    for (auto &[name, value] : HostVariables()) listing->names.push_back(name);
    return listing->read = true;
  }
  DIR *entries = opendir(folder.c_str());
  if (!entries) return FailFromHost();
  dirent *entry;
  while (errno = 0, entry = morphos::Fails("readdir") ? errno = EIO, nullptr : readdir(entries))
    if (strcmp(entry->d_name, ".") && strcmp(entry->d_name, "..")) listing->names.push_back(entry->d_name);
  listing->read = !errno || FailFromHost();
  if (!listing->read) listing->names.clear();
  closedir(entries);
  return listing->read;
}

}  // namespace

bool Hold(const struct ::stat &object, bool alone) {
  std::lock_guard guard(holders.lock);
  int &count = holders.counts[IdentityOf(object)];
  if (count < 0 || (alone && count)) return false;
  count = alone ? -1 : count + 1;
  return true;
}

void LetGo(const struct ::stat &object) {
  std::lock_guard guard(holders.lock);
  auto found = holders.counts.find(IdentityOf(object));
  if (found != holders.counts.end() && --found->second <= 0) holders.counts.erase(found);
}

bool IsHeld(const struct ::stat &object) {
  std::lock_guard guard(holders.lock);
  return holders.counts.count(IdentityOf(object));
}

bool IsHeld(const std::string &path) {
  struct ::stat object;
  return !lstat(path.c_str(), &object) && IsHeld(object);
}

void Describe(const struct ::stat &object, const std::string &path, FileInfoBlock *info) {
  info->entry_type = S_ISDIR(object.st_mode) ? 2 : -3;
  info->size = S_ISDIR(object.st_mode) ? 0 : object.st_size;
  info->mode = object.st_mode & 0777;
  snprintf(info->name, sizeof info->name, "%s", path.c_str() + path.rfind('/') + 1);
}
}  // namespace dos

using namespace dos;

FileLock *Lock(const char *name, int32_t mode) {
  if (Fails("Lock", ERROR_OBJECT_NOT_FOUND)) return nullptr;
  Place place = Find(name);
  if (!place) return nullptr;
  const bool in_memory = place.path == kVariablesInMemory;
  std::unique_ptr<char, void (*)(void *)> real(
      in_memory ? strdup(kVariablesInMemory) : realpath(place.path.c_str(), nullptr), free);
  auto lock = std::unique_ptr<FileLock>(new (std::nothrow) FileLock{});
  if (!real) return FailFromHost(), nullptr;
  if (!lock) return Fail(ERROR_NO_FREE_STORE), nullptr;
  lock->place = {real.get(), place.assigned};
  lock->alone = mode == ACCESS_WRITE;
  if (!Look(real.get(), &lock->object)) return FailFromHost(), nullptr;
  if (!Hold(lock->object, lock->alone)) return Fail(ERROR_OBJECT_IN_USE), nullptr;
  return lock.release();
}

void UnLock(FileLock *lock) {
  if (!lock) return;
  LetGo(lock->object);
  delete lock;
}

FileLock *DupLock(FileLock *lock) {
  if (!lock || Fails("Lock", ERROR_OBJECT_NOT_FOUND)) return nullptr;
  if (lock->alone) return Fail(ERROR_OBJECT_IN_USE), nullptr;
  auto *copy = new (std::nothrow) FileLock(*lock);
  if (!copy) return Fail(ERROR_NO_FREE_STORE), nullptr;
  Hold(copy->object, false);
  return copy;
}

int32_t SameLock(FileLock *a, FileLock *b) {
  if (a == b) return 0;
  if (!a || !b || a->object.st_dev != b->object.st_dev) return -1;
  return a->object.st_ino == b->object.st_ino ? 0 : 1;
}

FileLock *ParentDir(FileLock *lock) {
  char here[4096];
  if (!lock && !getcwd(here, sizeof here)) return FailFromHost(), nullptr;
  if (!lock) return Lock((std::string(here) + "/..").c_str(), ACCESS_READ);
  const std::string &path = lock->place.path;
  if (path == "/" || SystemName(path) == "RAM:") return Fail(0), nullptr;
  FileLock *parent = Lock(path.substr(0, std::max<size_t>(path.rfind('/'), 1)).c_str(), ACCESS_READ);
  if (parent) parent->place.assigned = lock->place.assigned;
  return parent;
}

bool NameFromLock(FileLock *lock, char *buffer, int32_t size) {
  char here[4096];
  if (!lock && !getcwd(here, sizeof here)) return FailFromHost();
  std::string name = SystemName(lock ? lock->place.path : here);
  if (int64_t(name.size()) >= size) return Fail(ERROR_OBJECT_TOO_LARGE);
  memcpy(buffer, name.c_str(), name.size() + 1);
  return true;
}

void *AllocDosObject(uint32_t type, const void *) {
  if (Fails("AllocDosObject", ERROR_NO_FREE_STORE)) return nullptr;
  FileInfoBlock *info = type == DOS_FIB ? new (std::nothrow) Listing : nullptr;
  if (!info) Fail(type == DOS_FIB ? ERROR_NO_FREE_STORE : ERROR_BAD_NUMBER);
  return info;
}

void FreeDosObject(uint32_t, void *object) { delete static_cast<Listing *>(static_cast<FileInfoBlock *>(object)); }

bool Examine(FileLock *lock, FileInfoBlock *info) {
  if (Fails("Examine", ERROR_OBJECT_NOT_FOUND)) return false;
  struct ::stat object;
  std::string path = lock ? lock->place.path : ".";
  if (!Look(path, &object)) return FailFromHost();
  Describe(object, path, info);
  auto *listing = static_cast<Listing *>(info);
  listing->names.clear();
  listing->next = 0;
  listing->read = false;
  return true;
}

bool ExNext(FileLock *directory, FileInfoBlock *info) {
  if (Fails("ExNext", ERROR_OBJECT_NOT_FOUND)) return false;
  auto *listing = static_cast<Listing *>(info);
  std::string folder = directory ? directory->place.path : ".";
  if (!listing->read && !ReadNames(folder, listing)) return false;
  while (listing->next < listing->names.size()) {
    std::string name = listing->names[listing->next++], path = folder + "/" + name;
    struct ::stat object;
    // An entry that is gone meanwhile is passed over; a link that leads nowhere counts as a file.
    if (!Look(path, &object) && lstat(path.c_str(), &object)) continue;
    Describe(object, name, info);
    return true;
  }
  return Fail(ERROR_NO_MORE_ENTRIES);
}

FileLock *CreateDir(const char *name) {
  if (Fails("CreateDir", ERROR_DISK_FULL)) return nullptr;
  Place place = Find(name);
  if (!place) return nullptr;
  if (mkdir(place.path.c_str(), 0777)) return FailFromHost(), nullptr;
  return Lock(name, ACCESS_READ);
}

bool DeleteFile(const char *name) {
  if (Fails("DeleteFile", ERROR_DELETE_PROTECTED)) return false;
  Place place = Find(name);
  if (!place) return false;
  if (IsHeld(place.path)) return Fail(ERROR_OBJECT_IN_USE);
  return !::remove(place.path.c_str()) || FailFromHost();
}

bool GetCurrentDirName(char *buffer, int32_t size) {
  FileLock *here = CurrentDir(nullptr);
  CurrentDir(here);
  return NameFromLock(here, buffer, size);
}
}  // namespace morphos
