// Storage containers that are directories: each path is put behind the container's own. One thread at a time for each.
#include <vyr3/iostream.h>
#include <vyr3/storage.h>

#include <cstring>

#include "base/errors.h"
#include "base/owner.h"
#include "base/paths.h"
#include "base/save_file.h"
#include "system/filesystem_p.h"
#include "system/storage_p.h"

// The userdata of a container is its directory, with the separator that belongs behind it.
static OwnedMemory<char> Join(void *base, const char *path) {
  const auto *directory = static_cast<const char *>(base);
  // Behind a directory a ':' is a part of a name, such as "12:30.txt".
  const bool leads_out = !*directory && strchr(path, ':');
  if (leads_out) VYR_SetError("Absolute paths not permitted");
  return OwnedMemory<char>(leads_out ? nullptr : JoinPath(directory, path));
}

static bool GenericClose(void *base) {
  VYR_FreeMemory(base);
  return true;
}

// Takes the container's directory off the names that the application gets.
struct RelativeCallback {
  VYR_EnumerateDirectoryCallback callback;
  void *userdata;
  size_t base_length;
};

static VYR_EnumerationResult CallRelative(void *userdata, const char *directory, const char *name) {
  auto *relative = static_cast<RelativeCallback *>(userdata);
  return relative->callback(relative->userdata, directory + relative->base_length, name);
}

static bool GenericEnumerate(void *base, const char *path, VYR_EnumerateDirectoryCallback callback, void *userdata) {
  OwnedMemory<char> joined = Join(base, path);
  RelativeCallback relative = {callback, userdata, strlen(static_cast<const char *>(base))};
  return joined && VYR_EnumerateDirectory(joined.Get(), CallRelative, &relative);
}

static bool GenericInfo(void *base, const char *path, VYR_PathInfo *info) {
  OwnedMemory<char> joined = Join(base, path);
  return joined && VYR_GetPathInfo(joined.Get(), info);
}

// Moves all bytes in as many steps as the stream needs.
template <class Transfer, class Byte>
static bool TransferAll(Transfer transfer, VYR_IOStream *stream, Byte *data, uint64_t length) {
  while (length) {
    size_t done = transfer(stream, data, size_t(length));
    if (!done) return false;
    data += done;
    length -= done;
  }
  return true;
}

static bool GenericRead(void *base, const char *path, void *destination, uint64_t length) {
  if (length > UINT32_MAX) return VYR_SetError("Read size exceeds VYR_SIZE_MAX");
  OwnedMemory<char> joined = Join(base, path);
  VYR_IOStream *stream = joined ? morphos_file_open(joined.Get(), "rb") : nullptr;
  if (!stream) return false;
  bool whole = TransferAll(VYR_ReadIO, stream, static_cast<char *>(destination), length);
  if (!whole) VYR_SetError("File length did not exactly match the destination length");
  return VYR_CloseIO(stream) && whole;
}

static bool GenericWrite(void *base, const char *path, const void *source, uint64_t length) {
  if (length > UINT32_MAX) return VYR_SetError("Write size exceeds VYR_SIZE_MAX");
  OwnedMemory<char> joined = Join(base, path);
  return joined && SaveFile(joined.Get(), [=](VYR_IOStream *stream) {
           return TransferAll(VYR_WriteIO, stream, static_cast<const char *>(source), length) ||
                  VYR_SetError("Resulting file length did not exactly match the source length");
         });
}

template <bool (*Function)(const char *)>
static bool OnPath(void *base, const char *path) {
  OwnedMemory<char> joined = Join(base, path);
  return joined && Function(joined.Get());
}

template <bool (*Function)(const char *, const char *)>
static bool OnTwoPaths(void *base, const char *oldpath, const char *newpath) {
  OwnedMemory<char> joined_old = Join(base, oldpath), joined_new = Join(base, newpath);
  return joined_old && joined_new && Function(joined_old.Get(), joined_new.Get());
}

bool IsGenericStorage(const VYR_StorageInterface &iface) { return iface.enumerate == GenericEnumerate; }

char **GlobGenericStorage(void *base, const char *path, const char *pattern, VYR_GlobFlags flags, int *count) {
  OwnedMemory<char> joined = Join(base, path);
  return joined ? VYR_GlobDirectory(joined.Get(), pattern, flags, count) : nullptr;
}

static uint64_t GenericSpace(void *) { return UINT64_MAX; }

static constexpr VYR_StorageInterface kReadOnly = {sizeof kReadOnly, GenericClose, nullptr, GenericEnumerate,
                                                   GenericInfo,      GenericRead,  nullptr, nullptr,
                                                   nullptr,          nullptr,      nullptr, nullptr};
static constexpr VYR_StorageInterface kWritable = {sizeof kWritable,
                                                   GenericClose,
                                                   nullptr,
                                                   GenericEnumerate,
                                                   GenericInfo,
                                                   GenericRead,
                                                   GenericWrite,
                                                   OnPath<VYR_CreateDirectory>,
                                                   OnPath<VYR_RemovePath>,
                                                   OnTwoPaths<VYR_RenamePath>,
                                                   OnTwoPaths<VYR_CopyFile>,
                                                   GenericSpace};

// Null with an error, also when there is no path.
static VYR_Storage *OpenAt(const char *path, const VYR_StorageInterface &iface) {
  OwnedMemory<char> base(path ? WithSeparator(path) : nullptr);
  VYR_Storage *storage = base ? VYR_OpenStorage(&iface, base.Get()) : nullptr;
  if (storage) base.Take();
  return storage;
}

VYR_Storage *OpenGenericTitleStorage(const char *override) {
  return OpenAt(override ? override : VYR_GetBasePath(), kReadOnly);
}

VYR_Storage *OpenGenericUserStorage(const char *organization, const char *application) {
  return OpenAt(OwnedMemory<char>(VYR_GetPrefPath(organization, application)).Get(), kWritable);
}

VYR_Storage *VYR_OpenFileStorage(const char *path) {
  if (!path) path = "";
  if (*path == '/' || VolumeLength(path)) return OpenAt(path, kWritable);
  OwnedMemory<char> current(VYR_GetCurrentDirectory());
  return OpenAt(OwnedMemory<char>(current ? JoinPath(current.Get(), path) : nullptr).Get(), kWritable);
}
