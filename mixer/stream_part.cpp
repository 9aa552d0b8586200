// Streams that show a part of another one, and the bytes behind streams. One thread a stream.
#include "stream_part.h"

#include <vyr3/timer.h>

#include <algorithm>

#include "base/errors.h"
#include "base/numbers.h"
#include "frame/library.h"

static int64_t PartSize(void *userdata) {
  auto part = static_cast<MIX_StreamPart *>(userdata);
  return part->length < 0 ? VYR_GetIOSize(part->parent) : part->length;
}

// Also moves the parent when the part is there already: others may have read from it meanwhile.
static int64_t SeekPart(void *userdata, int64_t offset, int whence) {
  auto part = static_cast<MIX_StreamPart *>(userdata);
  if (part->length < 0) return VYR_SeekIO(part->parent, offset, whence);
  if (whence == VYR_IO_SEEK_CURRENT && !offset) return part->position;  // only asks
  int64_t target = whence == VYR_IO_SEEK_CURRENT ? part->position : whence == VYR_IO_SEEK_END ? part->length : 0;
  if (!CheckedAdd(target, offset, &target)) target = offset < 0 ? -1 : part->length;
  if (target < 0) return VYR_SetError("Seek before start of data"), -1;
  target = std::min(target, part->length);
  const int64_t place = VYR_SeekIO(part->parent, part->start + target, VYR_IO_SEEK_START);
  part->failed |= place != part->start + target;
  if (place < 0) return place;
  if (place != part->start + target) return VYR_SetError("Error seeking in datastream"), -1;
  return part->position = target;
}

// Goes on until the buffer is full or the parent has ended, unless it hurries.
static size_t ReadParent(const MIX_StreamPart *part, void *buffer, size_t size) {
  size_t done = 0;
  while (done < size) {
    const size_t got = VYR_ReadIO(part->parent, static_cast<char *>(buffer) + done, size - done);
    const VYR_IOStatus status = VYR_GetIOStatus(part->parent);
    done += got;
    if (part->hurries || (status != VYR_IO_STATUS_NOT_READY && !(got && status == VYR_IO_STATUS_READY))) break;
    if (!got) VYR_Delay(1);
  }
  return done;
}

static size_t ReadPart(void *userdata, void *buffer, size_t size, VYR_IOStatus *status) {
  auto part = static_cast<MIX_StreamPart *>(userdata);
  const uint64_t left = part->length < 0 ? UINT64_MAX : uint64_t(std::max<int64_t>(part->length - part->position, 0));
  const size_t wanted = size_t(std::min<uint64_t>(size, left));
  const size_t got = ReadParent(part, buffer, wanted);
  part->position += int64_t(got);
  if (got < size) *status = got == left ? VYR_IO_STATUS_EOF : VYR_GetIOStatus(part->parent);
  part->failed |= *status == VYR_IO_STATUS_ERROR;
  return got;
}

VYR_IOStream *MIX_OpenStreamPart(MIX_StreamPart *part, VYR_IOStream *parent) {
  const int64_t start = VYR_TellIO(parent);
  const int64_t end = start < 0 ? -1 : VYR_SeekIO(parent, 0, VYR_IO_SEEK_END);
  if (end < start || end < 0 || VYR_SeekIO(parent, start, VYR_IO_SEEK_START) != start)
    return VYR_SetError("Error seeking in datastream"), nullptr;
  return MIX_OpenKnownPart(part, parent, start, end - start);
}

VYR_IOStream *MIX_OpenKnownPart(MIX_StreamPart *part, VYR_IOStream *parent, int64_t start, int64_t length) {
  *part = {current_opener, parent, start, length};
  if (length >= 0 && SeekPart(part, 0, VYR_IO_SEEK_START) < 0) return nullptr;
  VYR_IOStreamInterface functions;
  VYR_INIT_INTERFACE(&functions);
  functions.size = OwnCallback<PartSize>::Call;
  functions.seek = OwnCallback<SeekPart>::Call;
  functions.read = OwnCallback<ReadPart>::Call;
  return VYR_OpenIO(&functions, part);
}

bool MIX_MoveStreamPart(MIX_StreamPart *part, int64_t start, int64_t length) {
  part->start = start;
  part->length = length;
  return SeekPart(part, 0, VYR_IO_SEEK_START) == 0;
}

void *MIX_GetIOStreamMemory(VYR_IOStream *io, size_t *size) {
  const VYR_PropertiesID props = VYR_GetIOProperties(io);
  void *memory = VYR_GetPointerProperty(props, VYR_PROP_IOSTREAM_MEMORY_BASE_POINTER, nullptr);
  if (!memory) memory = VYR_GetPointerProperty(props, VYR_PROP_IOSTREAM_DYNAMIC_MEMORY_POINTER, nullptr);
  const int64_t known = memory ? VYR_GetIOSize(io) : -1;
  if (known < 0) return nullptr;
  *size = size_t(known);
  return memory;
}
