// clipboard.device: the clip in memory. What other programs of the desktop have copied comes as a text form.
#include <algorithm>
#include <cstring>
#include <functional>
#include <mutex>
#include <vector>

#include <proto/clipboard.h>
#include <proto/iffparse.h>

#include "base/bytes.h"
#include "clip.h"
#include "platform/exec/inside.h"
#include "platform/host/clipboard.h"

inline namespace morphos {
namespace {
std::mutex lock;
auto &clip = *new std::string;     // guarded by lock
auto &written = *new std::string;  // so far; guarded by lock
auto &read = *new std::string;     // as it was at offset 0; guarded by lock
int32_t newest = 0;                // the clip's number; guarded by lock

std::mutex hook_lock;
auto &hooks = *new std::vector<ClipHook *>;  // guarded by hook_lock, also while they run
const bool forks_hold = HoldInForks<hook_lock>(kBehindPixels) && HoldInForks<lock>(kBehindPixels);

void TellHooks(int32_t clip_id) {
  std::lock_guard guard(hook_lock);
  for (ClipHook *hook : hooks) hook->changed(hook, clip_id);
}

// Puts the clip in the place of the one with this number; kAny: of any. Returns the new one's number, 0 if it came too
// late.
constexpr int32_t kAny = -1;
int32_t Replace(int32_t former, std::string content) {
  int32_t number;
  {
    std::lock_guard guard(lock);
    if (former != kAny && former != newest) return 0;
    clip = std::move(content);
    number = newest = newest < INT32_MAX ? newest + 1 : 1;
  }
  TellHooks(number);
  return number;
}

// Called whenever another program of the desktop copies something after this clip.
std::function<void()> Replacer(int32_t number) {
  return [number]() mutable {
    if (int32_t next = Replace(number, "")) number = next;
  };
}

std::string Chunk(const char *id, const std::string &content) {
  char size[4];
  WriteU32BE(size, uint32_t(content.size()));
  return id + std::string(size, 4) + content + std::string(content.size() % 2, '\0');
}

// The clip's text in UTF-8, as far as it has one.
std::string TextOf(const std::string &content) {
  if (content.size() < 12 || memcmp(content.data(), "FORM", 4) || memcmp(content.data() + 8, "FTXT", 4)) return "";
  for (size_t place = 12; place + 8 <= content.size();) {
    size_t size = ReadU32BE(content.data() + place + 4), rest = content.size() - place - 8;
    if (size > rest) break;
    if (!memcmp(content.data() + place, "UTF8", 4)) return content.substr(place + 8, size);
    place += 8 + size + size % 2;
  }
  return "";
}

struct ClipboardDevice : Device {
  ClipboardDevice() : Device("clipboard.device") {}
  int8_t Open(IORequest *, uint32_t unit, uint32_t) override {
    return unit || Fails("OpenClipboard") ? IOERR_OPENFAIL : 0;
  }

  void Begin(IORequest *base) override {
    auto *request = static_cast<IOClipReq *>(base);
    request->actual = 0;
    switch (request->command) {
      case CMD_READ:
        return Read(request);
      case CMD_WRITE:
        return Write(request);
      case CMD_UPDATE: {
        std::string whole;
        {
          std::lock_guard guard(lock);
          whole.swap(written);
        }
        request->clip_id = WriteClip(std::move(whole));
        return FinishIO(request);
      }
      case CBD_CHANGEHOOK:
        SetHook(static_cast<ClipHook *>(request->data), request->length);
        return FinishIO(request);
      default:
        return FinishIO(request, IOERR_NOCMD);
    }
  }

 private:
  static void SetHook(ClipHook *hook, bool add) {
    std::lock_guard guard(hook_lock);
    std::erase(hooks, hook);
    if (add) hooks.push_back(hook);
    if (add) WatchDesktopClipboard(Replacer(0));
  }

  void Read(IOClipReq *request) {
    std::string content;
    if (!request->offset) content = ReadClip();
    std::lock_guard guard(lock);
    if (!request->offset) read.swap(content);
    size_t start = std::min<size_t>(request->offset, read.size());
    request->actual = uint32_t(std::min<size_t>(request->length, read.size() - start));
    if (request->data) memcpy(request->data, read.data() + start, request->actual);
    request->offset += request->actual;
    FinishIO(request);
  }

  void Write(IOClipReq *request) {
    if (Fails("WriteClipboard")) return FinishIO(request);
    {
      std::lock_guard guard(lock);
      if (!request->offset) written.clear();
      size_t end = size_t(request->offset) + request->length;
      if (written.size() < end) written.resize(end);
      memcpy(written.data() + request->offset, request->data, request->length);
    }
    request->actual = request->length;
    request->offset += request->length;
    FinishIO(request);
  }
};

ClipboardDevice &device = *new ClipboardDevice;  // never destroyed
}  // namespace

std::string ReadClip() {
  std::string text;
  if (AskDesktopForText(&text)) return Chunk("FORM", "FTXT" + Chunk("UTF8", text));
  std::lock_guard guard(lock);
  return clip;
}

int32_t WriteClip(std::string content) {
  std::string text = TextOf(content);
  int32_t number = Replace(kAny, std::move(content));
  OfferTextToDesktop(std::move(text), Replacer(number));
  return number;
}
}  // namespace morphos
