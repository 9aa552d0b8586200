// A file in memory whose stream fails behind some of its bytes, as a disk or a network does.
#pragma once
#include <vyr3/iostream.h>

#include <algorithm>
#include <cstring>
#include <vector>

struct FailingFile {
  const std::vector<uint8_t> &bytes;
  size_t good;  // that many can be read
  size_t place = 0;
  int bad_call = -1;  // the number of a call that fails, though others go on

  bool Fails() { return bad_call >= 0 && bad_call-- == 0; }
};

// The file must live as long as the stream.
inline VYR_IOStream *Open(FailingFile &file) {
  VYR_IOStreamInterface interface = {sizeof interface};
  interface.size = [](void *file) { return int64_t(static_cast<FailingFile *>(file)->bytes.size()); };
  interface.seek = [](void *data, int64_t offset, int whence) {
    auto *file = static_cast<FailingFile *>(data);
    if (file->Fails()) return int64_t(-1);
    const size_t from[] = {0, file->place, file->bytes.size()};
    return int64_t(file->place = from[whence] + size_t(offset));
  };
  interface.read = [](void *data, void *to, size_t size, VYR_IOStatus *status) {
    auto *file = static_cast<FailingFile *>(data);
    const size_t left = file->Fails() ? 0 : file->good - std::min(file->good, file->place);
    const size_t read = std::min(size, left);
    if (read < size) *status = VYR_IO_STATUS_ERROR;
    if (read) memcpy(to, file->bytes.data() + file->place, read);
    file->place += read;
    return read;
  };
  return VYR_OpenIO(&interface, &file);
}
