// Streams that show a part of another one, and the bytes behind streams. One thread a stream.
#include "window.h"

#include <algorithm>

#include "base/errors.h"
#include "base/numbers.h"
#include "frame/library.h"

// Gives a stream that shows only a range of a parent stream, and gets at the bytes behind a
// stream. The callbacks share one window record with the parent, start, length and position, so
// that record must outlive the stream opened on it. Reads go on from wherever the parent stands,
// so a seek has to bring it to start + position first.
static int64_t WindowSize(void *userdata) { return static_cast<MIX_Window *>(userdata)->length; }

// Also moves the parent when the window is there already: others may have read from it meanwhile.
static int64_t SeekWindow(void *userdata, int64_t offset, int whence) {
  auto window = static_cast<MIX_Window *>(userdata);
  if (whence == VYR_IO_SEEK_CURRENT && !offset) return window->position;  // only asks
  int64_t target = whence == VYR_IO_SEEK_CURRENT ? window->position : whence == VYR_IO_SEEK_END ? window->length : 0;
  // A sum that overflows goes to the side it ran off: below the start, which fails next, or to the
  // end.
  if (!CheckedAdd(target, offset, &target)) target = offset < 0 ? -1 : window->length;
  if (target < 0) return VYR_SetError("Seek before start of data"), -1;
  // Targets behind the end stop there: with a length of 100, a seek to 150 gives 100.
  target = std::min(target, window->length);
  const int64_t place = VYR_SeekIO(window->parent, window->start + target, VYR_IO_SEEK_START);
  if (place < 0) return place;
  if (place != window->start + target) return VYR_SetError("Error seeking in datastream"), -1;
  return window->position = target;
}

static size_t ReadWindow(void *userdata, void *buffer, size_t size, VYR_IOStatus *status) {
  auto window = static_cast<MIX_Window *>(userdata);
  // The position can lie behind the length when MIX_MoveWindow made the window shorter and its
  // seek failed.
  const uint64_t left = uint64_t(std::max<int64_t>(window->length - window->position, 0));
  const size_t wanted = size_t(std::min<uint64_t>(size, left));
  const size_t got = wanted ? VYR_ReadIO(window->parent, buffer, wanted) : 0;
  window->position += int64_t(got);
  // With 10 bytes left, a read of 20 that gets 10 is the end; one that gets 6 passes on the
  // parent's status.
  if (got < size) *status = got == left ? VYR_IO_STATUS_EOF : VYR_GetIOStatus(window->parent);
  return got;
}

VYR_IOStream *MIX_OpenWindowStream(MIX_Window *window, VYR_IOStream *parent) {
  const int64_t start = VYR_TellIO(parent);
  const int64_t end = start < 0 ? -1 : VYR_SeekIO(parent, 0, VYR_IO_SEEK_END);
  // Finding the end moved the parent, so it goes back to where it stood, which becomes offset 0 of
  // the window.
  if (end < start || end < 0 || VYR_SeekIO(parent, start, VYR_IO_SEEK_START) != start)
    return VYR_SetError("Error seeking in datastream"), nullptr;
  *window = {current_opener, parent, start, end - start, 0};
  VYR_IOStreamInterface functions;
  VYR_INIT_INTERFACE(&functions);
  functions.size = OwnCallback<WindowSize>::Call;
  functions.seek = OwnCallback<SeekWindow>::Call;
  functions.read = OwnCallback<ReadWindow>::Call;
  return VYR_OpenIO(&functions, window);
}

bool MIX_MoveWindow(MIX_Window *window, int64_t start, int64_t length) {
  window->start = start;
  window->length = length;
  // Needs the new start and length in place, as the seek works from them.
  return SeekWindow(window, 0, VYR_IO_SEEK_START) == 0;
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

void *MIX_LoadIOStreamMemory(VYR_IOStream *io, size_t *size, bool *owned) {
  *owned = false;
  void *memory = MIX_GetIOStreamMemory(io, size);
  if (memory) return memory;
  // Loading begins at the front, wherever the stream stood before.
  if (VYR_SeekIO(io, 0, VYR_IO_SEEK_START) < 0) return nullptr;
  memory = VYR_LoadFileFromStream(io, size, false);
  *owned = memory != nullptr;
  return memory;
}
