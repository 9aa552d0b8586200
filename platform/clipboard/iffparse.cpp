// iffparse.library, for clips: a form with its chunks in a row.
#include <algorithm>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include <proto/iffparse.h>

#include "base/bytes.h"
#include "clip.h"
#include "platform/exec/inside.h"

// Reads the clip as an IFF form. OpenIFF takes a copy of the clip and checks its head, StopChunk
// notes which chunks the caller wants, and each ParseIFF walks on to the next of those, whose
// bytes ReadChunkBytes then hands out. The Parser behind the handle holds the position, so these
// calls depend on their order.
inline namespace morphos {
struct ClipboardHandle {
  int32_t unit;
};

namespace {
struct Parser : IFFHandle {
  std::string content;
  size_t next = 0, place = 0, end = 0;  // of the next chunk's head; in this chunk, and its end
  int32_t form = 0;
  ContextNode chunk = {};
  std::vector<std::pair<int32_t, int32_t>> stops;

  int32_t Word(size_t at) const { return int32_t(ReadU32BE(content.data() + at)); }
};
Parser *Of(IFFHandle *iff) { return static_cast<Parser *>(iff); }
}  // namespace

IFFHandle *AllocIFF() { return Fails("AllocIFF") ? nullptr : new Parser; }
void FreeIFF(IFFHandle *iff) { delete Of(iff); }
ClipboardHandle *OpenClipboard(int32_t unit) {
  return unit || Fails("OpenClipboard") ? nullptr : new ClipboardHandle{unit};
}
void CloseClipboard(ClipboardHandle *clipboard) { delete clipboard; }
void InitIFFasClip(IFFHandle *) {}

int32_t OpenIFF(IFFHandle *iff, int32_t) {
  Parser *parser = Of(iff);
  // A copy, so a clip that changes meanwhile doesn't disturb the parsing.
  parser->content = ReadClip();
  if (parser->content.size() < 12 || parser->Word(0) != MakeID("FORM")) return IFFERR_NOTIFF;
  parser->form = parser->Word(8);
  // Skips FORM, its size and its type, 4 bytes each. The form's own size isn't consulted; the
  // content's end is what stops the walk.
  parser->next = 12;
  return 0;
}
void CloseIFF(IFFHandle *iff) { Of(iff)->content.clear(); }

int32_t StopChunk(IFFHandle *iff, int32_t type, int32_t id) {
  Of(iff)->stops.emplace_back(type, id);
  return 0;
}

int32_t ParseIFF(IFFHandle *iff, int32_t) {
  Parser *parser = Of(iff);
  while (parser->next + 8 <= parser->content.size()) {
    size_t head = parser->next, size = uint32_t(parser->Word(head + 4));
    if (size > INT32_MAX) return IFFERR_MANGLED;
    // Chunks are padded to even sizes: 5 bytes with the head at 12 end at 25, and the next head is
    // at 26. It is set before the stop is looked up, so the next call goes on from there however
    // much was read.
    parser->next = head + 8 + size + size % 2;
    parser->place = head + 8;
    parser->end = std::min(head + 8 + size, parser->content.size());  // reading tells when a chunk is cut short
    parser->chunk = {parser->Word(head), parser->form, int32_t(size)};
    auto stop = std::pair(parser->form, parser->chunk.id);
    if (std::find(parser->stops.begin(), parser->stops.end(), stop) != parser->stops.end()) return 0;
  }
  return IFFERR_EOF;
}

const ContextNode *CurrentChunk(IFFHandle *iff) { return &Of(iff)->chunk; }

int32_t ReadChunkBytes(IFFHandle *iff, void *buffer, int32_t size) {
  Parser *parser = Of(iff);
  // ParseIFF keeps place <= end, so the difference can't wrap around. At the chunk's end this
  // gives 0, as it does for a negative size.
  size_t count = std::min(size_t(std::max(size, 0)), parser->end - parser->place);
  memcpy(buffer, parser->content.data() + parser->place, count);
  parser->place += count;
  return int32_t(count);
}
}  // namespace morphos
