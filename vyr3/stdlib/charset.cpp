// Text from one character set to another. A converter serves one thread at a time, the functions any.
#include <vyr3/charset.h>
#include <vyr3/environment.h>
#include <vyr3/memory.h>
#include <vyr3/string.h>

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <iterator>

#include "base/bytes.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "charset_p.h"

#pragma GCC optimize("O3")  // for vectors in the loops over plain units

namespace {

// Converts text between character sets by way of 32-bit characters. Names are looked up once, when
// a converter is opened, and the Charset values found then pick a decoder and an encoder from a
// table. VYR_ConvertCharset decodes a small block, encodes it into the caller's room and repeats,
// moving the caller's pointers past what is done. A converter keeps state between calls: a byte
// order that its names left open is settled before any text is converted. VYR_ConvertCharsetString
// runs a converter over a whole text and grows the result as needed.
enum Charset : uint32_t {
  kAscii = 1,
  kLatin1,
  kUtf8,
  kUtf16,  // the order of its bytes is found in the text
  kUtf16BE,
  kUtf16LE,
  kUtf32,  // the same
  kUtf32BE,
  kUtf32LE,
  kUcs2BE,
  kUcs2LE,
  kUcs4BE,
  kUcs4LE,
  kUcs2 = std::endian::native == std::endian::big ? kUcs2BE : kUcs2LE,  // the machine's own order
  kUcs4 = std::endian::native == std::endian::big ? kUcs4BE : kUcs4LE,
};

// Plain "UCS2" and "UCS4" put the most significant byte first, while "WCHAR_T" and the INTERNAL
// names follow the machine's order.
constexpr struct {
  const char *name;
  Charset charset;
} kNames[] = {
    {"ASCII", kAscii},         {"US-ASCII", kAscii},  {"8859-1", kLatin1},    {"ISO-8859-1", kLatin1},
    {"WCHAR_T", kUcs4},        {"UTF8", kUtf8},       {"UTF-8", kUtf8},       {"UTF16", kUtf16},
    {"UTF-16", kUtf16},        {"UTF16BE", kUtf16BE}, {"UTF-16BE", kUtf16BE}, {"UTF16LE", kUtf16LE},
    {"UTF-16LE", kUtf16LE},    {"UTF32", kUtf32},     {"UTF-32", kUtf32},     {"UTF32BE", kUtf32BE},
    {"UTF-32BE", kUtf32BE},    {"UTF32LE", kUtf32LE}, {"UTF-32LE", kUtf32LE}, {"UCS2", kUcs2BE},
    {"UCS-2", kUcs2BE},        {"UCS-2LE", kUcs2LE},  {"UCS-2BE", kUcs2BE},   {"UCS-2-INTERNAL", kUcs2},
    {"UCS4", kUcs4BE},         {"UCS-4", kUcs4BE},    {"UCS-4LE", kUcs4LE},   {"UCS-4BE", kUcs4BE},
    {"UCS-4-INTERNAL", kUcs4},
};

const Charset *FindCharset(const char *name) {
  for (auto &entry : kNames)
    if (!VYR_CompareStringsCaseless(name, entry.name)) return &entry.charset;
  return nullptr;
}

constexpr uint32_t kReplacement = 0xFFFD, kByteOrderMark = 0xFEFF;

// The text that is still to be read.
struct Input {
  const uint8_t *at;
  size_t left;

  void Skip(size_t bytes) { at += bytes, left -= bytes; }
};

// A decoder reads up to count characters, and fewer when the text ends, or ends inside a character.
using Decoder = size_t (*)(Input &input, uint32_t *characters, size_t count);

template <uint32_t Mask>
size_t DecodeBytes(Input &input, uint32_t *characters, size_t count) {
  count = std::min(count, input.left);
  for (size_t i = 0; i < count; ++i) characters[i] = input.at[i] & Mask;
  input.Skip(count);
  return count;
}

// The character after a lead byte, of the size that it announces; sets size to what has been read.
uint32_t DecodeSequence(const uint8_t *p, size_t &size) {
  uint32_t character = p[0] & (0x7F >> size);
  for (size_t i = 1; i < size; ++i) {
    if ((p[i] & 0xC0) != 0x80) {
      // The offending byte isn't counted as read, since it may begin a character itself: E2 82 41
      // gives one replacement and then an A.
      size = i;
      return kReplacement;
    }
    character = character << 6 | (p[i] & 0x3F);
  }
  // The smallest character that needs each size. C0 80 decodes to 0, below the 0x80 for two bytes,
  // so it becomes a replacement; all the announced bytes still count as read.
  constexpr uint32_t kLeast[] = {0, 0, 0x80, 0x800, 0x10000};
  bool valid = character >= kLeast[size] && character <= 0x10FFFF && (character < 0xD800 || character > 0xDFFF) &&
               character != 0xFFFE && character != 0xFFFF;
  return valid ? character : kReplacement;
}

size_t DecodeUtf8(Input &input, uint32_t *characters, size_t count) {
  const uint8_t *p = input.at, *end = p + input.left;
  size_t done = 0;
  while (done < count && p < end) {
    if (*p < 0x80) {
      // Sixteen bytes at a time, while both the text and the room for characters have as many. A
      // high bit among them leaves the rest to the bytewise loop.
      for (; end - p >= 16 && count - done >= 16; p += 16, done += 16) {
        if ((LoadWord<uint64_t>(p) | LoadWord<uint64_t>(p + 8)) & 0x8080808080808080) break;
        for (int i = 0; i < 16; ++i) characters[done + i] = p[i];
      }
      while (done < count && p < end && *p < 0x80) characters[done++] = *p++;
      continue;
    }
    size_t size = *p < 0xC0 || *p >= 0xF8 ? 1 : *p < 0xE0 ? 2 : *p < 0xF0 ? 3 : 4;
    // The character isn't complete yet. Its lead byte stays unread, so that the caller can offer
    // it again with more text behind it.
    if (size > size_t(end - p)) break;
    // C0 and C1 could only spell characters below 0x80, so they go to DecodeSequence, as do E0 and
    // ED upwards, which need its range checks. C3 A9 gives 3 << 6 | 0x29, which is 0xE9.
    if (size == 2 && *p >= 0xC2 && (p[1] & 0xC0) == 0x80) {  // the usual ones without detours
      characters[done++] = (p[0] & 0x1Fu) << 6 | (p[1] & 0x3F);
    } else if (size == 3 && *p > 0xE0 && *p < 0xED && (p[1] & 0xC0) == 0x80 && (p[2] & 0xC0) == 0x80) {
      characters[done++] = (p[0] & 0x0Fu) << 12 | (p[1] & 0x3Fu) << 6 | (p[2] & 0x3F);
    } else {
      characters[done++] = size > 1 ? DecodeSequence(p, size) : kReplacement;
    }
    p += size;
  }
  input.Skip(size_t(p - input.at));
  return done;
}

template <class Unit, std::endian Order>
Unit ReadUnit(const uint8_t *p) {
  auto unit = LoadWord<Unit>(p);
  return Order == std::endian::native ? unit : SwapBytes(unit);
}

// Bytes that don't fill a unit stay in the input, such as the last of five in UCS-2. Values aren't
// checked here; the encoder replaces what is too great for its set.
template <class Unit, std::endian Order>
size_t DecodeUnits(Input &input, uint32_t *characters, size_t count) {
  count = std::min(count, input.left / sizeof(Unit));
  for (size_t i = 0; i < count; ++i) characters[i] = ReadUnit<Unit, Order>(input.at + i * sizeof(Unit));
  input.Skip(count * sizeof(Unit));
  return count;
}

template <std::endian Order>
size_t DecodeUtf16(Input &input, uint32_t *characters, size_t count) {
  // Most text has no surrogates, so it is read as plain units first.
  const Input before = input;
  size_t done = DecodeUnits<uint16_t, Order>(input, characters, count);
  uint32_t surrogates = 0;
  // The unsigned subtraction wraps for units below 0xD800, so one comparison covers both ends of
  // the range. Without an early exit the loop suits vectors.
  for (size_t i = 0; i < done; ++i) surrogates |= characters[i] - 0xD800 < 0x800;
  if (!surrogates) return done;

  // The quick pass is thrown away and the text read again from its start, since a pair makes one
  // character out of two units.
  input = before;
  for (done = 0; done < count && input.left >= 2; ++done) {
    uint32_t unit = ReadUnit<uint16_t, Order>(input.at);
    size_t size = 2;
    if (unit >= 0xD800 && unit < 0xDC00) {
      size = 4;
      if (input.left < size) break;
      uint32_t low = ReadUnit<uint16_t, Order>(input.at + 2) - 0xDC00u;
      // D83D DE00 gives 0x10000 + (0x3D << 10 | 0x200), which is 0x1F600. If the second unit is no
      // low surrogate, low is at least 0x400, wrapped or not, and both units become one
      // replacement.
      unit = low < 0x400 ? 0x10000 + ((unit - 0xD800) << 10 | low) : kReplacement;
    } else if (unit >= 0xDC00 && unit < 0xE000) {
      unit = kReplacement;
    }
    characters[done] = unit;
    input.Skip(size);
  }
  return done;
}

// An encoder writes characters and returns the place behind them. The room must do for them.
using Encoder = uint8_t *(*)(const uint32_t *characters, size_t count, uint8_t *to);
constexpr size_t kMostBytes = 4;  // that a character takes, in any set

template <uint32_t Limit>
uint8_t *EncodeBytes(const uint32_t *characters, size_t count, uint8_t *to) {
  for (size_t i = 0; i < count; ++i) to[i] = uint8_t(characters[i] < Limit ? characters[i] : '?');
  return to + count;
}

// Whether no character is above greatest.
bool AreAll(const uint32_t *characters, size_t count, uint32_t greatest) {
  uint32_t above = 0;
  for (size_t i = 0; i < count; ++i) above |= characters[i] > greatest;
  return !above;
}

uint8_t *EncodeUtf8(const uint32_t *characters, size_t count, uint8_t *to) {
  if (AreAll(characters, count, 0x7F)) return EncodeBytes<0x80>(characters, count, to);
  for (size_t i = 0; i < count; ++i) {
    uint32_t character = characters[i];
    if (character < 0x80) {
      *to++ = uint8_t(character);
    } else if (character < 0x800) {
      to[0] = uint8_t(0xC0 | character >> 6);
      to[1] = uint8_t(0x80 | (character & 0x3F));
      to += 2;
    } else {
      // This must come before the size is chosen, because the replacement takes three bytes and
      // not four.
      if (character > 0x10FFFF) character = kReplacement;
      if (character > 0xFFFF) {
        *to++ = uint8_t(0xF0 | character >> 18);
        *to++ = uint8_t(0x80 | (character >> 12 & 0x3F));
      } else {
        *to++ = uint8_t(0xE0 | character >> 12);
      }
      // Both longer forms end alike: 0x20AC becomes E2 82 AC, and 0x1F600 becomes F0 9F 98 80.
      to[0] = uint8_t(0x80 | (character >> 6 & 0x3F));
      to[1] = uint8_t(0x80 | (character & 0x3F));
      to += 2;
    }
  }
  return to;
}

template <class Unit, std::endian Order>
void WriteUnit(uint8_t *to, uint32_t value) {
  StoreWord(to, Order == std::endian::native ? Unit(value) : SwapBytes(Unit(value)));
}

// Greatest is the last character that the set can hold. UCS-2 has no pairs, so anything above
// 0xFFFF is replaced there.
template <class Unit, std::endian Order, uint32_t Greatest>
uint8_t *EncodeUnits(const uint32_t *characters, size_t count, uint8_t *to) {
  for (size_t i = 0; i < count; ++i)
    WriteUnit<Unit, Order>(to + i * sizeof(Unit), characters[i] > Greatest ? kReplacement : characters[i]);
  return to + count * sizeof(Unit);
}

template <std::endian Order>
uint8_t *EncodeUtf16(const uint32_t *characters, size_t count, uint8_t *to) {
  if (AreAll(characters, count, 0xFFFF)) return EncodeUnits<uint16_t, Order, 0xFFFF>(characters, count, to);
  for (size_t i = 0; i < count; ++i) {
    uint32_t character = characters[i];
    if (character > 0x10FFFF) character = kReplacement;
    if (character > 0xFFFF) {
      // 0xD7C0 is 0xD800 less 0x10000 >> 10, which takes off the offset of the pairs in the same
      // addition. 0x1F600 gives 0xD7C0 + 0x7D, which is 0xD83D, and then 0xDE00.
      WriteUnit<uint16_t, Order>(to, 0xD7C0 + (character >> 10));
      to += 2;
      character = 0xDC00 | (character & 0x3FF);
    }
    WriteUnit<uint16_t, Order>(to, character);
    to += 2;
  }
  return to;
}

constexpr auto BE = std::endian::big, LE = std::endian::little;

// Indexed by Charset, so the rows must keep the order of the enumeration. The empty rows are 0,
// which no set has, and the two sets of open byte order, which ChooseByteOrders replaces before a
// row is looked up.
constexpr struct {
  Decoder decode;
  Encoder encode;
} kCodecs[] = {
    {},
    {DecodeBytes<0x7F>, EncodeBytes<0x80>},
    {DecodeBytes<0xFF>, EncodeBytes<0x100>},
    {DecodeUtf8, EncodeUtf8},
    {},
    {DecodeUtf16<BE>, EncodeUtf16<BE>},
    {DecodeUtf16<LE>, EncodeUtf16<LE>},
    {},
    {DecodeUnits<uint32_t, BE>, EncodeUnits<uint32_t, BE, 0x10FFFF>},
    {DecodeUnits<uint32_t, LE>, EncodeUnits<uint32_t, LE, 0x10FFFF>},
    {DecodeUnits<uint16_t, BE>, EncodeUnits<uint16_t, BE, 0xFFFF>},
    {DecodeUnits<uint16_t, LE>, EncodeUnits<uint16_t, LE, 0xFFFF>},
    {DecodeUnits<uint32_t, BE>, EncodeUnits<uint32_t, BE, 0x7FFFFFFF>},
    {DecodeUnits<uint32_t, LE>, EncodeUnits<uint32_t, LE, 0x7FFFFFFF>},
};

// The first byte order mark anywhere in the text tells the order; without one it is the most significant byte first.
template <class Unit>
bool IsLittleEndian(const char *text, size_t size) {
  for (; size >= sizeof(Unit); text += sizeof(Unit), size -= sizeof(Unit)) {
    // FF FE read with the first byte highest is 0xFFFE, the swapped mark, hence little endian. The
    // mark stays in the text and is decoded like other characters.
    auto unit = FromBE(LoadWord<Unit>(text));
    if (unit == Unit(kByteOrderMark)) return false;
    if (unit == SwapBytes(Unit(kByteOrderMark))) return true;
  }
  return false;
}

}  // namespace

struct VYR_CharsetConverter {
  Charset from, to;
};

char *VYR_GetLocaleCharset(char buffer[64]) {
  const char *locale = nullptr;
  // The first variable that is found decides, even with an empty value, which then means ASCII.
  for (const char *name : {"LC_ALL", "LC_CTYPE", "LC_MESSAGES", "LANG"})
    if ((locale = VYR_LookupEnvironmentVariable(name))) break;
  if (!locale || !*locale || !strcmp(locale, "C")) locale = "ASCII";
  const char *point = strchr(locale, '.');
  VYR_CopyStringBounded(buffer, point ? point + 1 : locale, 64);
  buffer[strcspn(buffer, "@")] = 0;
  // A name after a point stays even when kNames lacks it, and opening a converter with it then
  // fails.
  if (!point && !FindCharset(buffer)) strcpy(buffer, "ASCII");  // a language without a character set, or "POSIX"
  return buffer;
}

VYR_CharsetConverter *VYR_OpenCharsetConverter(const char *to, const char *from) {
  char locale[64];
  if (!to || !*to || !from || !*from) VYR_GetLocaleCharset(locale);
  const Charset *target = FindCharset(to && *to ? to : locale), *source = FindCharset(from && *from ? from : locale);
  if (!target || !source) return VYR_NO_CHARSET_CONVERTER;
  auto *converter = static_cast<VYR_CharsetConverter *>(VYR_AllocateMemory(sizeof(VYR_CharsetConverter)));
  if (!converter) return VYR_NO_CHARSET_CONVERTER;
  *converter = {*source, *target};
  return converter;
}

int VYR_CloseCharsetConverter(VYR_CharsetConverter *converter) {
  if (converter == VYR_NO_CHARSET_CONVERTER) return -1;
  VYR_FreeMemory(converter);
  return 0;
}

// Settles the byte orders that the converter's names left open. False when there is no room for the mark.
static bool ChooseByteOrders(VYR_CharsetConverter *converter, const char *input, size_t size, char **output,
                             size_t *output_left) {
  // The text of the first call decides for the converter's whole life. If that holds no mark, or
  // is empty, the order is big endian, even when a mark follows in a later call.
  if (converter->from == kUtf16) converter->from = IsLittleEndian<uint16_t>(input, size) ? kUtf16LE : kUtf16BE;
  if (converter->from == kUtf32) converter->from = IsLittleEndian<uint32_t>(input, size) ? kUtf32LE : kUtf32BE;
  // Later calls leave here too, because the definite order set below keeps the mark from being
  // written twice.
  if (converter->to != kUtf16 && converter->to != kUtf32) return true;

  size_t mark_size = converter->to == kUtf16 ? 2 : 4;
  if (*output_left < mark_size) return false;
  if (mark_size == 2)
    WriteU16BE(*output, kByteOrderMark);
  else
    WriteU32BE(*output, kByteOrderMark);
  *output += mark_size;
  *output_left -= mark_size;
  converter->to = mark_size == 2 ? kUtf16BE : kUtf32BE;
  return true;
}

// Returns the number of characters converted, or a code when it had to stop. The loop's progress
// is stored in the caller's pointers and sizes either way, so the caller can go on from there.
ptrdiff_t VYR_ConvertCharset(VYR_CharsetConverter *converter, const char **input, size_t *input_left, char **output,
                             size_t *output_left) {
  if (converter == VYR_NO_CHARSET_CONVERTER) return VYR_CHARSET_NO_CONVERTER;
  if (!input || !*input) return 0;
  if (!output || !*output || !output_left || !*output_left) return VYR_CHARSET_NO_ROOM;
  if (!ChooseByteOrders(converter, *input, input_left ? *input_left : 0, output, output_left))
    return VYR_CHARSET_NO_ROOM;
  // Tested after the byte orders, so that an empty text still gets its mark in UTF-16 or UTF-32.
  if (!input_left || !*input_left) return 0;

  const Decoder decode = kCodecs[converter->from].decode;
  const Encoder encode = kCodecs[converter->to].encode;
  Input text = {reinterpret_cast<const uint8_t *>(*input), *input_left};
  auto *to = reinterpret_cast<uint8_t *>(*output), *end = to + *output_left;
  ptrdiff_t converted = 0, stopped = 0;
  while (text.left && !stopped) {
    uint32_t characters[128];
    const Input before = text;
    auto room = size_t(end - to);
    // As many characters as fit at four bytes each: room for 10 bytes allows 2, room for 1000 the
    // whole block of 128. Below four bytes it is still one.
    size_t count = decode(text, characters, std::clamp<size_t>(room / kMostBytes, 1, std::size(characters)));
    if (room >= kMostBytes) {
      to = encode(characters, count, to);
    } else if (count) {  // the last few bytes: one character, if it fits
      // Encoders don't check their room, so a character that may not fit is written here first.
      uint8_t bytes[kMostBytes];
      auto size = size_t(encode(characters, 1, bytes) - bytes);
      if (size > room) {
        // The character is put back, or it would be lost to a caller that goes on with a larger
        // output.
        text = before;
        stopped = VYR_CHARSET_NO_ROOM;
        break;
      }
      memcpy(to, bytes, size);
      to += size;
    }
    // Text is left but held no whole character, so it ends inside one. Without this the loop would
    // never end.
    if (!count) stopped = VYR_CHARSET_INCOMPLETE;
    converted += ptrdiff_t(count);
  }
  *input = reinterpret_cast<const char *>(text.at);
  *input_left = text.left;
  *output = reinterpret_cast<char *>(to);
  *output_left = size_t(end - to);
  return stopped ? stopped : converted;
}

char *VYR_ConvertCharsetString(const char *to, const char *from, const char *input, size_t size) {
  // Enough zero bytes to end a string of 8-, 16- or 32-bit units.
  constexpr size_t kTerminator = 4;
  VYR_CharsetConverter *converter = VYR_OpenCharsetConverter(to && *to ? to : "UTF-8", from && *from ? from : "UTF-8");
  if (converter == VYR_NO_CHARSET_CONVERTER) return nullptr;
  OwnedMemory<VYR_CharsetConverter> closer(converter);

  size_t room = size, used = 0, bytes;
  if (!CheckedAdd(room, kTerminator, &bytes)) return nullptr;
  OwnedMemory<char> text(static_cast<char *>(VYR_AllocateMemory(bytes)));
  while (text && size) {
    size_t before = size, left = room - used;
    char *end = text.Get() + used;
    ptrdiff_t result = VYR_ConvertCharset(converter, &input, &size, &end, &left);
    used = size_t(end - text.Get());
    // A single letter from UTF-8 to UTF-16 shows the growth: room 1 can't take the mark, room 2
    // takes just the mark, room 4 the letter too. Finished output is kept, as input, size and used
    // have moved on.
    if (result == VYR_CHARSET_NO_ROOM) {
      if (!CheckedMultiply<size_t>(room, 2, &room) || !CheckedAdd(room, kTerminator, &bytes)) return nullptr;
      auto *grown = static_cast<char *>(VYR_ReallocateMemory(text.Get(), bytes));
      if (!grown) return nullptr;
      // Reallocation has dealt with the old block, so text must let go of it without freeing it.
      text.Take();
      text.Reset(grown);
    } else if (result < 0 || size == before) {
      // A text that ends inside a character gives what came before it, not null. The test for
      // progress also ends the loop when input is null.
      break;
    }
  }
  if (text) memset(text.Get() + used, 0, kTerminator);
  return text.Take();
}
