// Text between UTF-8 and ISO 8859-1, the two sets that the system's texts may have. Any task.
#include <proto/charsets.h>
#include <proto/locale.h>

#include <cstring>
#include <string_view>

#include "platform/charsets/inside.h"

// Converts text by taking one character at a time off the source and encoding it for the
// destination. ConvertTagList chooses the decoder and the encoder, and Convert runs them without
// knowing either set. What can't be decoded or has no place in the destination set becomes a
// question mark, so damaged text still converts.
inline namespace morphos {
namespace {
constexpr uint32_t kWrong = '?';
}  // namespace

uint32_t NextUtf8(std::string_view *text) {
  auto lead = uint8_t(text->front());
  text->remove_prefix(1);
  if (lead < 0x80) return lead;
  size_t more = lead >= 0xF0 ? 3 : lead >= 0xE0 ? 2 : 1;
  // The lead byte is gone already, so damage costs one byte and reading resumes at the next one.
  if (lead < 0xC2 || lead > 0xF4 || text->size() < more) return kWrong;
  // Keeps the lead's payload: 5, 4 or 3 bits for 1, 2 or 3 more bytes.
  uint32_t character = lead & (0x3F >> more);
  for (size_t i = 0; i < more; ++i) {
    auto byte = uint8_t((*text)[i]);
    if ((byte & 0xC0) != 0x80) return kWrong;
    character = character << 6 | (byte & 0x3F);
  }
  constexpr uint32_t kSmallest[] = {0, 0x80, 0x800, 0x10000};
  // Refuses forms longer than needed, and the surrogates 0xD800 to 0xDFFF, which all give 0x1B
  // when shifted by 11.
  if (character < kSmallest[more] || character > 0x10FFFF || character >> 11 == 0x1B) return kWrong;
  text->remove_prefix(more);
  return character;
}

std::string EncodeUtf8(uint32_t character) {
  char bytes[4];
  return {bytes, size_t(UTF8_Encode(character, bytes))};
}

namespace {
uint32_t NextLatin1(std::string_view *text) {
  auto character = uint8_t(text->front());
  text->remove_prefix(1);
  return character;
}

int32_t EncodeLatin1(uint32_t character, char *bytes) {
  *bytes = char(character < 0x100 ? character : kWrong);
  return 1;
}

// Writes whole characters while they and a NUL fit; returns the size of all.
uint32_t Convert(std::string_view source, char *destination, size_t size, uint32_t (*next)(std::string_view *),
                 int32_t (*encode)(uint32_t, char *)) {
  size_t written = 0, needed = 0;
  while (!source.empty()) {
    char bytes[4];
    size_t count = encode(next(&source), bytes);
    // Once a character doesn't fit, needed runs ahead of written, so no shorter one behind it
    // slips in. With size 4, two characters of 2 bytes give one written and 4 returned.
    if (destination && needed == written && size - written > count) {
      memcpy(destination + written, bytes, count);
      written += count;
    }
    needed += count;
  }
  if (destination && size) destination[written] = 0;
  return uint32_t(needed);
}

int32_t Resolve(int32_t mib) { return mib == MIBENUM_SYSTEM ? int32_t{MIBENUM_UTF8} : mib; }
bool IsKnown(int32_t mib) { return mib == MIBENUM_UTF8 || mib == MIBENUM_LATIN1; }
}  // namespace

bool ConvertTagList(const char *source, int32_t length, char *destination, int32_t size, int32_t from, int32_t to,
                    const TagItem *tags) {
  from = Resolve(from);
  to = Resolve(to);
  if (!IsKnown(from) || !IsKnown(to)) return false;
  std::string_view text(source, length < 0 ? strlen(source) : size_t(length));
  // A negative size means no limit. The count excludes the NUL.
  uint32_t needed =
      Convert(text, destination, size < 0 ? SIZE_MAX : size_t(size), from == MIBENUM_UTF8 ? NextUtf8 : NextLatin1,
              to == MIBENUM_UTF8 ? UTF8_Encode : EncodeLatin1);
  for (; tags && tags->tag != TAG_DONE; ++tags)
    if (tags->tag == CST_DestinationBytes) *reinterpret_cast<uint32_t *>(tags->data) = needed;
  return true;
}
}  // namespace morphos
