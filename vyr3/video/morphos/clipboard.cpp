// The system's clipboard: texts as a form with two chunks, one in the system's character set and one in UTF-8. The
// video thread.
#include <proto/iffparse.h>

#include <cstring>

#include "base/bytes.h"
#include "base/owner.h"
#include "morphos_p.h"

constexpr int kUTF8 = 106, kSystemSet = -1;

// One clip that is being written. A failure is remembered; the end comes in any case.
class ClipWriter {
 public:
  ClipWriter() : port_(CreateMsgPort()), request_(static_cast<IOClipReq *>(CreateIORequest(port_, sizeof(IOClipReq)))) {
    open_ = request_ && !OpenDevice("clipboard.device", 0, request_, 0);
  }
  ~ClipWriter() {
    if (open_) CloseDevice(request_);
    DeleteIORequest(request_);
    DeleteMsgPort(port_);
  }
  ClipWriter(const ClipWriter &) = delete;

  bool open() const { return open_; }

  void Write(const void *data, size_t size) {
    if (failed_ || !size) return;
    request_->command = CMD_WRITE;
    request_->data = const_cast<void *>(data);
    request_->length = uint32_t(size);
    failed_ = DoIO(request_) || request_->actual != size;
  }
  void WriteChunk(const char *id, const char *text, size_t size) {
    char head[8];
    memcpy(head, id, 4);
    WriteU32BE(head + 4, uint32_t(size));
    Write(head, sizeof head);
    Write(text, size);
    Write("", size % 2);
  }
  // Lets go of the clipboard, also after a failure.
  bool End() {
    request_->command = CMD_UPDATE;
    return !DoIO(request_) && !failed_;
  }
  int32_t number() const { return request_->clip_id; }  // of the clip, once it has ended

 private:
  MsgPort *port_;
  IOClipReq *request_;
  bool open_ = false, failed_ = false;
};

bool MOS_SetClipboardText(VYR_VideoDevice *device, const char *text) {
  ClipWriter writer;
  if (!writer.open()) return false;
  OwnedMemory<char> system_text(MOS_ConvertFromUTF8(text, kUTF8, kSystemSet));
  if (!system_text) return false;
  size_t system_size = strlen(system_text.Get()), size = strlen(text);
  char head[12];
  memcpy(head, "FORM", 4);
  WriteU32BE(head + 4, uint32_t(20 + system_size + system_size % 2 + size + size % 2));
  memcpy(head + 8, "FTXT", 4);
  writer.Write(head, sizeof head);
  writer.WriteChunk("CHRS", system_text.Get(), system_size);
  writer.WriteChunk("UTF8", text, size);
  const bool written = writer.End();
  DriverData(device)->clip_watch.known = writer.number();
  return written;
}

// The current chunk, with a zero behind. Null without memory, or when it can't be read.
static char *ReadChunk(IFFHandle *iff, int32_t size) {
  auto *text = static_cast<char *>(VYR_AllocateMemory(size_t(size) + 1));
  if (!text) return nullptr;
  int32_t count = ReadChunkBytes(iff, text, size);
  text[count > 0 ? count : 0] = 0;
  if (count > 0) return text;
  VYR_FreeMemory(text);
  return nullptr;
}

// UTF-8 is better than the system's set, wherever it stands.
static char *FindText(IFFHandle *iff) {
  if (StopChunk(iff, MakeID("FTXT"), MakeID("CHRS")) || StopChunk(iff, MakeID("FTXT"), MakeID("UTF8"))) return nullptr;
  char *text = nullptr;
  while (!ParseIFF(iff, IFFPARSE_SCAN)) {
    const ContextNode *chunk = CurrentChunk(iff);
    if (!chunk || chunk->type != MakeID("FTXT") || chunk->size <= 0) continue;
    if (chunk->id == MakeID("CHRS") && !text) {
      OwnedMemory<char> system_text(ReadChunk(iff, chunk->size));
      if (system_text) text = MOS_ConvertFromUTF8(system_text.Get(), kSystemSet, kUTF8);
    } else if (chunk->id == MakeID("UTF8")) {
      char *better = ReadChunk(iff, chunk->size);
      if (!better) continue;
      VYR_FreeMemory(text);
      return better;
    }
  }
  return text;
}

char *MOS_GetClipboardText(VYR_VideoDevice *) {
  char *text = nullptr;
  if (IFFHandle *iff = AllocIFF()) {
    if (ClipboardHandle *clipboard = OpenClipboard(0)) {
      iff->stream = reinterpret_cast<intptr_t>(clipboard);
      InitIFFasClip(iff);
      if (!OpenIFF(iff, IFFF_READ)) {
        text = FindText(iff);
        CloseIFF(iff);
      }
      CloseClipboard(clipboard);
    }
    FreeIFF(iff);
  }
  return text ? text : VYR_DuplicateString("");
}

bool MOS_HasClipboardText(VYR_VideoDevice *device) {
  OwnedMemory<char> text(MOS_GetClipboardText(device));
  return text && text[0];
}

// What other programs copy.

static void NoteClip(ClipHook *hook, int32_t clip_id) {
  auto *watch = static_cast<ClipWatch *>(hook);
  watch->newest = clip_id;
  Signal(watch->task, watch->signals);
}

static void SetHook(ClipWatch *watch, bool on) {
  watch->request->command = CBD_CHANGEHOOK;
  watch->request->data = static_cast<ClipHook *>(watch);
  watch->request->length = on;
  DoIO(watch->request);
}

void MOS_WatchClipboard(MOS_VideoData *driver) {
  ClipWatch &watch = driver->clip_watch;
  watch.changed = NoteClip;
  watch.task = driver->owner_task;
  watch.signals = driver->wakeup_signal < 0 ? 0 : 1u << driver->wakeup_signal;
  watch.request = static_cast<IOClipReq *>(CreateIORequest(driver->input_port, sizeof(IOClipReq)));
  if (!watch.request) return;
  if (!OpenDevice("clipboard.device", 0, watch.request, 0)) return SetHook(&watch, true);
  DeleteIORequest(watch.request);
  watch.request = nullptr;
}

void MOS_LeaveClipboard(MOS_VideoData *driver) {
  ClipWatch &watch = driver->clip_watch;
  if (!watch.request) return;
  SetHook(&watch, false);
  CloseDevice(watch.request);
  DeleteIORequest(watch.request);
  watch.request = nullptr;
}

void MOS_ReportClipboard(VYR_VideoDevice *device) {
  ClipWatch &watch = DriverData(device)->clip_watch;
  const int32_t newest = watch.newest;
  if (!watch.request || newest == watch.known) return;
  watch.known = newest;
  static const char *types[] = {"text/plain;charset=utf-8", nullptr};
  const bool has_text = MOS_HasClipboardText(device);
  VYR_SendClipboardUpdate(false, has_text ? types : types + 1, has_text);
}
