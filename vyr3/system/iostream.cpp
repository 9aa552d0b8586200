// Streams of bytes: the calls that all kinds share, and whole files at once. One thread at a time for each stream.
#include <vyr3/format.h>
#include <vyr3/iostream.h>
#include <vyr3/timer.h>

#include <algorithm>

#include "base/errors.h"
#include "base/owner.h"
#include "base/save_file.h"
#include "system/interface_p.h"
#include "system/iostream_p.h"

// An application's own stream may fail without a message.
static bool Failed(const char *message) { return *VYR_GetError() ? false : VYR_SetError("%s", message); }

// The interface is copied into the new stream, so the caller's record may go away after the call,
// while userdata must last as long as the stream uses it.
VYR_IOStream *VYR_OpenIO(const VYR_IOStreamInterface *iface, void *userdata) {
  return OpenInterface<VYR_IOStream>(iface, userdata);
}

// The stream is gone after this even when it returns false, so a failed close can't be tried
// again. Null counts as closed.
bool VYR_CloseIO(VYR_IOStream *context) {
  if (!context) return true;
  // The close function runs while the properties still exist: MemoryClose and DynamicClose look
  // there for what they have to free.
  bool closed = !context->iface.close || context->iface.close(context->userdata) || Failed("Error closing datastream");
  VYR_DestroyProperties(context->props);
  VYR_FreeMemory(context);
  return closed;
}

// The set is made on the first call, and describe fills it then. If describe fails, 0 is stored,
// so that the next call starts afresh.
VYR_PropertiesID VYR_GetIOProperties(VYR_IOStream *context) {
  if (!context) return InvalidParameter("context");
  if (context->props) return context->props;
  VYR_PropertiesID props = VYR_CreateProperties();
  if (props && context->describe && !context->describe(context->userdata, props)) {
    VYR_DestroyProperties(props);
    props = 0;
  }
  return context->props = props;
}

VYR_IOStatus VYR_GetIOStatus(VYR_IOStream *context) {
  if (!context) return InvalidParameter("context"), VYR_IO_STATUS_ERROR;
  return context->status;
}

int64_t VYR_SeekIO(VYR_IOStream *context, int64_t offset, int whence) {
  if (!context) return InvalidParameter("context"), -1;
  if (!context->iface.seek) return NotSupported(), -1;
  int64_t position = context->iface.seek(context->userdata, offset, whence);
  if (position < 0) Failed("Error seeking in datastream");
  return position;
}

int64_t VYR_TellIO(VYR_IOStream *context) { return VYR_SeekIO(context, 0, VYR_IO_SEEK_CURRENT); }

// Without a size function it seeks to the end and back: at position 10 of 50 bytes it goes to 50,
// returns to 10 and gives 50. A stream that can't seek gives -1.
int64_t VYR_GetIOSize(VYR_IOStream *context) {
  if (!context) return InvalidParameter("context"), -1;
  if (context->iface.size) return context->iface.size(context->userdata);
  int64_t position = VYR_TellIO(context);
  if (position < 0) return -1;
  int64_t size = VYR_SeekIO(context, 0, VYR_IO_SEEK_END);
  VYR_SeekIO(context, position, VYR_IO_SEEK_START);
  return size;
}

// FileWrite raises this count. A stream whose news_seen differs gets no more reads from ReadAtOnce
// until Begin has noted the new count, so FileRead has the chance to drop old bytes.
PerOpener<StreamNews> stream_news;

// Each read, write and flush begins with a clean slate. Finding the thread's error takes a while: only after news.
static void Begin(VYR_IOStream *stream) {
  stream->status = VYR_IO_STATUS_READY;
  // Read before the error is cleared: news that comes in between leaves news_seen behind, and the
  // next call clears again.
  uint32_t news = stream_news->count.load(std::memory_order_acquire);
  if (stream->news_seen == news && stream->thread == &current_opener) return;
  VYR_ClearError();
  stream->news_seen = news;
  stream->thread = &current_opener;
}

size_t VYR_ReadIO(VYR_IOStream *context, void *buffer, size_t size) {
  // ReadAtOnce refuses a null stream itself, so the check for null can wait until the quick way
  // has failed.
  if (size && ReadAtOnce(context, buffer, size)) return size;
  if (!context) return InvalidParameter("context");
  if (!context->iface.read) {
    context->status = VYR_IO_STATUS_WRITEONLY;
    return NotSupported();
  }
  if (!size) return 0;
  Begin(context);
  size_t got = context->iface.read(context->userdata, buffer, size, &context->status);
  // Fewer bytes than asked for are no error by themselves: at the end of the data, or when the
  // stream isn't ready, the status tells why and no message is set.
  if (got < size && context->status == VYR_IO_STATUS_ERROR) Failed("Error reading from datastream");
  return got;
}

size_t VYR_WriteIO(VYR_IOStream *context, const void *buffer, size_t size) {
  if (!context) return InvalidParameter("context");
  if (!context->iface.write) {
    context->status = VYR_IO_STATUS_READONLY;
    return NotSupported();
  }
  if (!size) return 0;
  Begin(context);
  size_t written = context->iface.write(context->userdata, buffer, size, &context->status);
  // Unlike a read, a write has no end of data to meet, so a short one gets a message unless the
  // stream just isn't ready.
  if (written < size && context->status != VYR_IO_STATUS_NOT_READY) Failed("Error writing to datastream");
  return written;
}

bool VYR_FlushIO(VYR_IOStream *context) {
  if (!context) return InvalidParameter("context");
  Begin(context);
  // A stream without a flush function, such as one over memory, has nothing to flush and succeeds.
  if (!context->iface.flush || context->iface.flush(context->userdata, &context->status)) return true;
  // A flush function may fail and leave the status alone. READY would then contradict the result.
  if (context->status == VYR_IO_STATUS_READY) context->status = VYR_IO_STATUS_ERROR;
  return Failed("Error flushing datastream");
}

size_t VYR_IOvprintf(VYR_IOStream *context, const char *format, va_list arguments) {
  char *text;
  int length = VYR_FormatAllocStringV(&text, format, arguments);
  if (length < 0) return 0;
  size_t written = VYR_WriteIO(context, text, size_t(length));
  VYR_FreeMemory(text);
  return written;
}

static constexpr size_t kStep = 1024;  // how a stream of unknown size is read

// A stream being read to its end.
struct Contents {
  OwnedMemory<char> data;  // with one byte more than capacity, for the NUL
  // total never exceeds capacity, so that data[total] is within the block once Resize has
  // succeeded.
  size_t total = 0, capacity = 0;
};

constexpr uint64_t kTooLarge = 0xFFFFFFFE;  // a 32-bit system couldn't hold that and the NUL

static bool Resize(Contents &contents, uint64_t capacity) {
  if (capacity >= kTooLarge) return VYR_SetError("File is too large to be loaded");
  void *data = VYR_ReallocateMemory(contents.data.Get(), size_t(capacity) + 1);
  if (!data) return false;
  // The old block went with the reallocation. The owner has to forget it before Reset, which would
  // otherwise free it again. After a failed reallocation the owner still has the old block.
  contents.data.Take();
  contents.data.Reset(static_cast<char *>(data));
  contents.capacity = size_t(capacity);
  return true;
}

// One read, repeated while the stream isn't ready. False at the end, and after an error.
static bool ReadMore(VYR_IOStream *source, Contents &contents, size_t size) {
  for (;;) {
    size_t got = VYR_ReadIO(source, &contents.data[contents.total], size);
    // Counted before the status is looked at, so that bytes which came along with an error are in
    // the total too.
    contents.total += got;
    if (source->status == VYR_IO_STATUS_ERROR) return false;
    if (got) return true;
    if (source->status != VYR_IO_STATUS_NOT_READY) return false;
    VYR_Delay(1);
  }
}

static bool EndedWell(const VYR_IOStream *source) {
  if (source->status != VYR_IO_STATUS_ERROR && source->status != VYR_IO_STATUS_WRITEONLY) return true;
  return Failed("Error reading from datastream");
}

// Both are false when the contents are not whole.
static bool ReadKnownSize(VYR_IOStream *source, Contents &contents, uint64_t size) {
  if (!Resize(contents, size)) return false;
  while (contents.total < contents.capacity) {
    // A stream that ends before its stated size is still whole, only shorter; total tells how much
    // there is. Bytes beyond the stated size are not read.
    if (!ReadMore(source, contents, contents.capacity - contents.total)) return EndedWell(source);
  }
  return true;
}

static bool ReadUnknownSize(VYR_IOStream *source, Contents &contents) {
  do {
    // In a do loop, continue goes to the condition, so this skips the growing and reads on.
    if (contents.capacity - contents.total >= kStep) continue;
    // Grows by half, but by at least one step: from 0 to 1024, from 10240 to 15360. Near the limit
    // it falls back to single steps, until Resize refuses.
    uint64_t total = contents.total, grown = total + std::max<uint64_t>(kStep, total / 2);
    if (!Resize(contents, grown < kTooLarge ? grown : total + kStep)) return false;
  } while (ReadMore(source, contents, kStep));
  if (!EndedWell(source)) return false;
  Resize(contents, contents.total);  // a larger block will do as well
  return true;
}

void *VYR_LoadFileFromStream(VYR_IOStream *source, size_t *size, bool closeio) {
  if (size) *size = 0;
  if (!source) return InvalidParameter("src"), nullptr;
  Contents contents;
  int64_t known = VYR_GetIOSize(source);  // 0 also for pipes and what a device makes up as it is read
  bool whole = known <= 0 ? ReadUnknownSize(source, contents) : ReadKnownSize(source, contents, uint64_t(known));
  if (closeio && !VYR_CloseIO(source)) whole = false;
  // Set even when the load fails: it then tells how many bytes had been read.
  if (size) *size = contents.total;
  if (!whole) return nullptr;
  // The NUL isn't counted in size. Resize has left a byte for it, for an empty stream as well.
  contents.data[contents.total] = 0;
  return contents.data.Take();
}

void *VYR_LoadFile(const char *file, size_t *size) {
  if (size) *size = 0;
  VYR_IOStream *stream = morphos_file_open(file, "rb");
  return stream ? VYR_LoadFileFromStream(stream, size, true) : nullptr;
}

static bool WriteAll(VYR_IOStream *stream, const char *data, size_t size) {
  if (!data && size) return InvalidParameter("data");
  while (size) {
    size_t written = VYR_WriteIO(stream, data, size);
    data += written;
    size -= written;
    // After a partial write the rest is tried at once: of 5000 bytes with 4096 taken, 904 remain.
    // Only a write that takes nothing has its status examined.
    if (written) continue;
    if (stream->status != VYR_IO_STATUS_NOT_READY) return false;
    VYR_Delay(1);
  }
  return true;
}

bool VYR_SaveFileToStream(VYR_IOStream *source, const void *data, size_t size, bool closeio) {
  if (!source) return InvalidParameter("src");
  bool whole = WriteAll(source, static_cast<const char *>(data), size);
  // Closes after a failed write too, and a failed close makes the whole save fail.
  if (closeio && !VYR_CloseIO(source)) whole = false;
  return whole;
}

bool VYR_SaveFile(const char *file, const void *data, size_t size) {
  // Checked before SaveFile is called, so that a wrong call doesn't get as far as the file.
  if (!data && size) return InvalidParameter("data");
  return SaveFile(file, [=](VYR_IOStream *stream) { return VYR_SaveFileToStream(stream, data, size, false); });
}
