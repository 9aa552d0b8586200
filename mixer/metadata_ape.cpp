// APE tags: named values between a header and a footer that look the same. Old ones have no header. Any thread.
#include <vyr3/format.h>
#include <vyr3/string.h>

#include <algorithm>
#include <cstring>

#include "base/bytes.h"
#include "metadata_p.h"

namespace {

constexpr int kEdge = 32;  // the size of header and footer

struct Edge {
  uint32_t version, count;
  int64_t size;  // of the values and the footer
  bool has_header;
};

bool ReadEdge(VYR_IOStream *io, int64_t place, Edge *edge) {
  uint8_t bytes[kEdge];
  if (!ReadAt(io, place, bytes, kEdge) || memcmp(bytes, "APETAGEX", 8) || ReadU64LE(bytes + 24)) return false;
  *edge = {ReadU32LE(bytes + 8), ReadU32LE(bytes + 16), ReadU32LE(bytes + 12), ReadU32LE(bytes + 20) >> 31 != 0};
  return (edge->version == 1000 || edge->version == 2000) && edge->size >= kEdge;
}

// Several values under one name are separated by zeros; they become lines.
void ReadValues(VYR_IOStream *io, MIX_Fields *fields, int64_t place, int64_t end, uint32_t count) {
  constexpr int kStart = 8, kMost = kStart + 252;  // where the name begins; what lies behind isn't read
  char item[kMost], key[256];
  for (; count && fields->left > 0 && end - place > kStart; --count, --fields->left) {
    char *const stop = item + std::min<int64_t>(end - place, kMost), *const name = item + kStart;
    if (!ReadAt(io, place, item, size_t(stop - item))) return;
    char *value = std::find(name, stop, '\0');
    if (value++ == stop) return;
    const uint32_t size = ReadU32LE(item);
    char *const value_end = value + std::min<int64_t>(size, stop - value);
    std::replace(value, value_end, '\0', '\n');
    const int length = VYR_FormatString(key, sizeof key, "VYR_mixer.metadata.ape.%s", VYR_LowerCaseString(name));
    if (length < int(sizeof key) && !VYR_HasProperty(fields->props, key))
      MIX_SetText(fields->props, key, "UTF-8", value, size_t(value_end - value));
    place += value - item + int64_t(size);
  }
}

}  // namespace

int64_t MIX_ReadLeadingAPE(VYR_IOStream *io, MIX_Fields *fields, int64_t length) {
  Edge header;
  if (!ReadEdge(io, 0, &header) || header.version == 1000 || header.size > length - kEdge) return 0;
  ReadValues(io, fields, kEdge, header.size, header.count);
  return kEdge + header.size;
}

int64_t MIX_ReadTrailingAPE(VYR_IOStream *io, MIX_Fields *fields, int64_t length) {
  Edge footer, header;
  if (!ReadEdge(io, length - kEdge, &footer) || footer.size > length) return 0;
  const int64_t start = length - footer.size;
  ReadValues(io, fields, start, length - kEdge, footer.count);
  return footer.size + (footer.has_header && ReadEdge(io, start - kEdge, &header) ? kEdge : 0);
}
