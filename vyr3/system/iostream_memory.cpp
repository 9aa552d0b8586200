// Streams over memory: a caller's block, or a buffer that grows. One thread at a time for each stream.
#include <vyr3/iostream.h>

#include <algorithm>
#include <cstring>

#include "base/errors.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "system/iostream_p.h"

// The stream itself knows where it is: its unread bytes are those up to the end.
struct MemoryStream {
  // Holds the position in next and unread, which ReadAtOnce moves without calling anything here.
  // OpenMemory must set it before the first MoveTo.
  VYR_IOStream *stream;
  uint8_t *base;
  size_t size;
  size_t capacity;  // of a buffer that grows

  // With 100 bytes of which 30 are unread, the position is 70.
  size_t Position() const { return size - stream->unread; }
  // The position must not exceed size, or unread would wrap around. Whoever changes base or size
  // has to call this afterwards, since next and unread are derived from both.
  void MoveTo(size_t position) {
    stream->next = base + position;
    stream->unread = size - position;
  }
};

// For a buffer that grows, these are the bytes written so far, not its capacity.
static int64_t MemorySize(void *userdata) { return int64_t(static_cast<MemoryStream *>(userdata)->size); }

static int64_t MemorySeek(void *userdata, int64_t offset, int whence) {
  auto *memory = static_cast<MemoryStream *>(userdata);
  int64_t from = 0, size = int64_t(memory->size);
  if (whence == VYR_IO_SEEK_CURRENT)
    from = int64_t(memory->Position());
  else if (whence == VYR_IO_SEEK_END)
    from = size;
  else if (whence != VYR_IO_SEEK_START)
    return VYR_SetError("Unknown value for 'whence'"), -1;
  // A target outside the data ends at its nearest edge instead of failing. At 70 of 100 bytes, 50
  // forward is cut to 30 and gives 100; 200 back from the end gives 0. Cutting the offset before
  // adding it also keeps the sum from overflowing.
  int64_t target = from + std::clamp(offset, -from, size - from);
  memory->MoveTo(size_t(target));
  return target;
}

static size_t MemoryRead(void *userdata, void *buffer, size_t size, VYR_IOStatus *status) {
  auto *memory = static_cast<MemoryStream *>(userdata);
  // Only asking for more than is left reports the end. A read that takes exactly the last byte
  // leaves the status as it is.
  if (size > memory->stream->unread) {
    size = memory->stream->unread;
    *status = VYR_IO_STATUS_EOF;
  }
  // An empty stream may have a null base, which memcpy must not be given.
  if (size) memcpy(buffer, memory->stream->next, size);
  memory->MoveTo(memory->Position() + size);
  return size;
}

static size_t MemoryWrite(void *userdata, const void *buffer, size_t size, VYR_IOStatus *status) {
  auto *memory = static_cast<MemoryStream *>(userdata);
  size_t position = memory->Position(), room = memory->size - position;
  // A caller's block never grows. At 90 of 100 bytes, a write of 20 stores 10, reports an error
  // and returns 10.
  if (size > room) {
    size = room;
    *status = VYR_IO_STATUS_ERROR;
    VYR_SetError("Memory buffer is full");
  }
  if (size) memcpy(memory->base + position, buffer, size);
  memory->MoveTo(position + size);
  return size;
}

static bool MemoryClose(void *userdata) {
  auto *memory = static_cast<MemoryStream *>(userdata);
  // The block belongs to the caller, and is freed only if the application has put a function for
  // that into the properties.
  void *release = VYR_GetPointerProperty(memory->stream->props, VYR_PROP_IOSTREAM_MEMORY_FREE_POINTER, nullptr);
  if (release) reinterpret_cast<VYR_FreeFunction>(release)(memory->base);
  VYR_FreeMemory(memory);
  return true;
}

static bool DescribeMemory(void *userdata, VYR_PropertiesID props) {
  auto *memory = static_cast<MemoryStream *>(userdata);
  return VYR_SetPointerProperty(props, VYR_PROP_IOSTREAM_MEMORY_BASE_POINTER, memory->base) &&
         VYR_SetNumberProperty(props, VYR_PROP_IOSTREAM_MEMORY_SIZE_NUMBER, int64_t(memory->size));
}

static VYR_IOStream *OpenMemory(const VYR_IOStreamInterface &iface, uint8_t *base, size_t size,
                                bool (*describe)(void *, VYR_PropertiesID)) {
  // Frees the record if the stream can't be opened. Once it is open, the record belongs to the
  // stream, and the close function frees it.
  OwnedMemory<MemoryStream> memory(AllocateRecord<MemoryStream>());
  if (!memory) return nullptr;
  memory->base = base;
  memory->size = size;
  VYR_IOStream *stream = VYR_OpenIO(&iface, memory.Get());
  if (!stream) return nullptr;
  stream->describe = describe;
  memory->stream = stream;
  memory.Take()->MoveTo(0);
  return stream;
}

// The block is used in place, not copied, so it must outlive the stream. Null is accepted for a
// size of 0.
VYR_IOStream *VYR_IOFromMem(void *memory, size_t size) {
  if (!memory && size) return InvalidParameter("mem"), nullptr;
  static constexpr VYR_IOStreamInterface iface = {sizeof iface, MemorySize, MemorySeek, MemoryRead,
                                                  MemoryWrite,  nullptr,    MemoryClose};
  return OpenMemory(iface, static_cast<uint8_t *>(memory), size, DescribeMemory);
}

VYR_IOStream *VYR_IOFromConstMem(const void *memory, size_t size) {
  if (!memory && size) return InvalidParameter("mem"), nullptr;
  static constexpr VYR_IOStreamInterface iface = {sizeof iface, MemorySize, MemorySeek, MemoryRead,
                                                  nullptr,      nullptr,    MemoryClose};
  // Casting const away does no harm here: this interface has no write function, so VYR_WriteIO
  // refuses with the status READONLY.
  return OpenMemory(iface, static_cast<uint8_t *>(const_cast<void *>(memory)), size, DescribeMemory);
}

// The application sees the buffer in a property, and may take it from there.
static bool DescribeDynamic(void *userdata, VYR_PropertiesID props) {
  auto *memory = static_cast<MemoryStream *>(userdata);
  return VYR_SetPointerProperty(props, VYR_PROP_IOSTREAM_DYNAMIC_MEMORY_POINTER, memory->base);
}

// A larger buffer in place of the one in the property, which the application may have taken. Null leaves all as it was.
static void *MoveShared(MemoryStream *memory, VYR_PropertiesID props, size_t capacity) {
  void *old = VYR_GetPointerProperty(props, VYR_PROP_IOSTREAM_DYNAMIC_MEMORY_POINTER, nullptr);
  OwnedMemory<uint8_t> grown(static_cast<uint8_t *>(VYR_AllocateMemory(capacity)));
  // If the property can't be set, the new block is freed on return, and the stream goes on with
  // the old one.
  if (!grown || !VYR_SetPointerProperty(props, VYR_PROP_IOSTREAM_DYNAMIC_MEMORY_POINTER, grown.Get())) return nullptr;
  // Copied before old is freed, because base and old are the same block unless the application has
  // changed the property.
  if (memory->size) memcpy(grown.Get(), memory->base, memory->size);
  VYR_FreeMemory(old);
  return grown.Take();
}

// Makes room for count more bytes behind the capacity: in whole chunks, and by half as soon as that is more.
static bool Grow(MemoryStream *memory, size_t count) {
  VYR_PropertiesID props = memory->stream->props;
  int64_t wish = VYR_GetNumberProperty(props, VYR_PROP_IOSTREAM_DYNAMIC_CHUNKSIZE_NUMBER, 0);
  // With chunks of 1024, a capacity of 8192 and 100 more bytes need 9216, but half as much again
  // is 12288, which wins. From 1024, 2000 more give 3072. A chunk size that is missing, negative
  // or too large for size_t becomes 1024, so the division is never by 0.
  size_t chunk = wish > 0 && uint64_t(wish) <= SIZE_MAX ? size_t(wish) : 1024, capacity, half;
  if (!CheckedAdd(memory->capacity, count, &capacity) || !CheckedMultiply(capacity / chunk + 1, chunk, &capacity)) {
    return VYR_SetOutOfMemoryError();
  }
  // Growth by half is only a wish: if it overflows, the capacity that is needed stands.
  if (CheckedAdd(memory->capacity, memory->capacity / 2, &half)) capacity = std::max(capacity, half / chunk * chunk);
  // Without properties nobody else has been shown the buffer, so it may simply be reallocated.
  void *grown = props ? MoveShared(memory, props, capacity) : VYR_ReallocateMemory(memory->base, capacity);
  if (!grown) return false;
  memory->base = static_cast<uint8_t *>(grown);
  memory->capacity = capacity;
  return true;
}

static size_t DynamicWrite(void *userdata, const void *buffer, size_t size, VYR_IOStatus *status) {
  auto *memory = static_cast<MemoryStream *>(userdata);
  size_t position = memory->Position();
  // The position is at most size, and size at most capacity, so the subtraction can't wrap. Grow
  // adds the full count behind the capacity, which is enough wherever the position is.
  if (size > memory->capacity - position && !Grow(memory, size)) {
    *status = VYR_IO_STATUS_ERROR;
    // All or nothing, unlike MemoryWrite: the old contents and the position stay as they were.
    return 0;
  }
  memcpy(memory->base + position, buffer, size);
  // Must come before MoveTo, which counts the unread bytes from size. Writing 20 bytes at 40 of
  // 100 leaves the size at 100 and the position at 60.
  memory->size = std::max(memory->size, position + size);
  memory->MoveTo(position + size);
  return size;
}

static bool DynamicClose(void *userdata) {
  auto *memory = static_cast<MemoryStream *>(userdata);
  VYR_PropertiesID props = memory->stream->props;
  // Once there are properties, the pointer in them decides what is freed. An application that has
  // taken the buffer and set null there keeps it.
  VYR_FreeMemory(props ? VYR_GetPointerProperty(props, VYR_PROP_IOSTREAM_DYNAMIC_MEMORY_POINTER, nullptr)
                       : memory->base);
  VYR_FreeMemory(memory);
  return true;
}

// Starts with no buffer at all; the first write gets one through Grow.
VYR_IOStream *VYR_IOFromDynamicMem() {
  static constexpr VYR_IOStreamInterface iface = {sizeof iface, MemorySize, MemorySeek,  MemoryRead,
                                                  DynamicWrite, nullptr,    DynamicClose};
  return OpenMemory(iface, nullptr, 0, DescribeDynamic);
}
