// Tags around the sound in a file: what they tell becomes properties, and the sound is what lies between them. Any
// thread; a stream belongs to one at a time.
#include "metadata.h"

#include <vyr3/charset.h>
#include <vyr3/format.h>
#include <vyr3/number.h>
#include <vyr3/string.h>

#include <algorithm>
#include <cstring>

#include "base/bytes.h"
#include "base/characters.h"
#include "base/owner.h"
#include "metadata_p.h"

void MIX_SetText(VYR_PropertiesID props, const char *key, const char *charset, const void *text, size_t size) {
  OwnedMemory<char> converted(VYR_ConvertCharsetString("UTF-8", charset, static_cast<const char *>(text), size));
  if (converted && converted[0]) VYR_SetStringProperty(props, key, converted.Get());
}

void MIX_SetField(VYR_PropertiesID props, const char *key, const void *text, size_t size) {
  auto bytes = static_cast<const char *>(text);
  size = size_t(std::find(bytes, bytes + size, '\0') - bytes);
  while (size && bytes[size - 1] == ' ') --size;
  MIX_SetText(props, key, "ISO-8859-1", text, size);
}

bool MIX_ParseWholeNumber(const char *text, int64_t *number) {
  char *end;
  *number = VYR_ParseLongLong(text, &end, 10);
  return *text && !*end;
}

bool MIX_SetTrackNumbers(VYR_PropertiesID props, const char *text) {
  const char *slash = strchr(text, '/');
  OwnedMemory<char> first(slash ? VYR_DuplicateStringBounded(text, size_t(slash - text)) : VYR_DuplicateString(text));
  int64_t track, total;
  if (!first || !MIX_ParseWholeNumber(first.Get(), &track) || track <= 0) return false;
  VYR_SetNumberProperty(props, MIX_PROP_METADATA_TRACK_NUMBER, track);
  if (slash && MIX_ParseWholeNumber(slash + 1, &total) && total > 0)
    VYR_SetNumberProperty(props, MIX_PROP_METADATA_TOTAL_TRACKS_NUMBER, total);
  return true;
}

// ---- Behind the sound ----

static int64_t ReadID3v1(VYR_IOStream *io, MIX_Fields *fields, int64_t length) {
  static constexpr struct {
    const char *key;
    int start, size;
  } kFields[] = {{"VYR_mixer.metadata.id3v1.title", 3, 30},
                 {"VYR_mixer.metadata.id3v1.artist", 33, 30},
                 {"VYR_mixer.metadata.id3v1.album", 63, 30},
                 {"VYR_mixer.metadata.id3v1.year", 93, 4},
                 {"VYR_mixer.metadata.id3v1.comment", 97, 30}};
  uint8_t tag[128];
  if (!ReadAt(io, length - 128, tag, sizeof tag) || memcmp(tag, "TAG", 3)) return 0;
  const VYR_PropertiesID props = fields->props;
  for (const auto &field : kFields)
    if (!VYR_HasProperty(props, field.key)) MIX_SetField(props, field.key, tag + field.start, size_t(field.size));
  if (!tag[125] && tag[126] && !VYR_HasProperty(props, "VYR_mixer.metadata.id3v1.track")) {
    char number[4];
    VYR_FormatString(number, sizeof number, "%u", unsigned(tag[126]));
    VYR_SetStringProperty(props, "VYR_mixer.metadata.id3v1.track", number);
  }
  return sizeof tag;
}

// Lyrics3, in its two forms.
static int64_t FindLyrics(VYR_IOStream *io, MIX_Fields *, int64_t length) {
  static constexpr char kBegin[] = "LYRICSBEGIN";
  constexpr size_t kBeginSize = sizeof kBegin - 1;
  char end[16] = {};
  if (!ReadAt(io, length - 15, end, 15)) return 0;
  if (!memcmp(end + 6, "LYRICS200", 9)) {
    end[6] = 0;
    const int64_t size = VYR_StringToInt(end) + 15;
    char begin[kBeginSize];
    return size >= 15 && ReadAt(io, length - size, begin, kBeginSize) && !memcmp(begin, kBegin, kBeginSize) ? size : 0;
  }
  if (memcmp(end + 6, "LYRICSEND", 9)) return 0;
  char text[5120];
  const size_t size = size_t(std::min<int64_t>(length, sizeof text));
  if (!ReadAt(io, length - int64_t(size), text, size)) return 0;
  return text + size - std::find_end(text, text + size, kBegin, kBegin + kBeginSize);
}

static bool IsSpaces(const uint8_t *bytes, int count) {
  return std::all_of(bytes, bytes + count, [](uint8_t byte) { return byte == ' '; });
}

static bool IsMusicMatchSection(VYR_IOStream *io, int64_t place) {
  uint8_t section[256];
  return ReadAt(io, place, section, sizeof section) && !memcmp(section, "18273645\0", 10) &&
         IsSpaces(section + 30, sizeof section - 30);
}

// Tags of the MusicMatch Jukebox: an optional header, a picture, a section with the program's version, texts of four
// known sizes, the offsets of these parts, and a signature.
static int64_t FindMusicMatch(VYR_IOStream *io, MIX_Fields *, int64_t length) {
  constexpr int kSignature = 48, kOffsets = 20, kSection = 256;
  uint8_t signature[kSignature], offsets[kOffsets], picture[8], gap[4];
  if (!ReadAt(io, length - kSignature, signature, kSignature) || memcmp(signature, "Brava Software Inc.", 19) ||
      !IsSpaces(signature + 19, 13) || !IsDigit(signature[32]) || signature[33] != '.' || !IsDigit(signature[34]) ||
      !IsDigit(signature[35]) || !IsSpaces(signature + 36, 12) ||
      !ReadAt(io, length - kSignature - kOffsets, offsets, kOffsets))
    return 0;
  const int32_t picture_offset = int32_t(ReadU32LE(offsets)), version_offset = int32_t(ReadU32LE(offsets + 12));
  if (picture_offset <= 0 || version_offset <= picture_offset) return 0;
  const int64_t picture_size = version_offset - picture_offset;

  for (int texts : {7868, 7936, 8004, 8132}) {
    const int64_t version = length - kSignature - kOffsets - texts - kSection, start = version - picture_size;
    if (!IsMusicMatchSection(io, version)) continue;
    if (!ReadAt(io, version - 4, gap, 4) || LoadWord<uint32_t>(gap) || !ReadAt(io, start, picture, 8) ||
        int64_t(ReadU32LE(picture + 4)) != picture_size - 12)
      return 0;
    return length - start + (IsMusicMatchSection(io, start - kSection) ? kSection : 0);
  }
  return 0;
}

// ---- What all kinds of tags tell ----

static const char *GetTag(VYR_PropertiesID props, const char *name) {
  char key[64];
  VYR_FormatString(key, sizeof key, "VYR_mixer.metadata.%s", name);
  return VYR_GetStringProperty(props, key, nullptr);
}

static void SetCommonProperties(VYR_PropertiesID props) {
  static constexpr struct {
    const char *property;
    const char *tags[4];  // the first one counts
  } kCommon[] = {{MIX_PROP_METADATA_TITLE_STRING, {"id3v2.TIT2", "id3v2.TT2", "ape.title", "id3v1.title"}},
                 {MIX_PROP_METADATA_ARTIST_STRING, {"id3v2.TPE1", "id3v2.TP1", "ape.artist", "id3v1.artist"}},
                 {MIX_PROP_METADATA_ALBUM_STRING, {"id3v2.TALB", "id3v2.TAL", "ape.album", "id3v1.album"}},
                 {MIX_PROP_METADATA_COPYRIGHT_STRING, {"id3v2.TCOP", "id3v2.TCR", "ape.copyright", "id3v1.comment"}},
                 {MIX_PROP_METADATA_YEAR_NUMBER, {"id3v2.TYER", "id3v2.TYE", "ape.year", "id3v1.year"}}};
  for (const auto &common : kCommon) {
    if (VYR_HasProperty(props, common.property)) continue;
    const char *text = nullptr;
    for (const char *tag : common.tags)
      if (!text) text = GetTag(props, tag);
    int64_t year;
    if (!text) continue;
    if (strcmp(common.property, MIX_PROP_METADATA_YEAR_NUMBER))
      VYR_SetStringProperty(props, common.property, text);
    else if (MIX_ParseWholeNumber(text, &year))
      VYR_SetNumberProperty(props, common.property, year);
  }
  for (const char *tag : {"id3v2.TRCK", "id3v2.TRK", "ape.track", "id3v1.track"}) {
    const char *text = GetTag(props, tag);
    if (text && MIX_SetTrackNumbers(props, text)) break;
  }
}

bool MIX_ReadMetadataTags(VYR_IOStream *io, MIX_Fields *fields, MIX_StreamPart *part) {
  using Reader = int64_t (*)(VYR_IOStream *, MIX_Fields *, int64_t);
  constexpr Reader kLeading[] = {MIX_ReadID3v2, MIX_ReadLeadingAPE};
  constexpr Reader kTrailing[] = {FindMusicMatch, FindLyrics, MIX_ReadTrailingAPE, ReadID3v1};
  uint8_t first;
  if (!ReadAt(io, 0, &first, 1)) return false;

  // Tags are stacked in any order. A file with more of them than this was made to waste time.
  int most = 100;
  auto strip = [&](const auto &readers, bool leading) {
    int64_t size = 0;
    for (Reader read : readers)
      if (!size) size = read(io, fields, part->length);
    if (!size || size > part->length) return false;
    return MIX_MoveStreamPart(part, part->start + (leading ? size : 0), part->length - size);
  };
  while (strip(kLeading, true) && --most) continue;
  while (most && strip(kTrailing, false)) --most;
  SetCommonProperties(fields->props);
  return true;
}

bool MIX_ReadTagChunk(VYR_IOStream *io, MIX_Fields *fields, uint32_t length) {
  MIX_StreamPart part;
  Owner<VYR_IOStream, VYR_CloseIO> chunk(MIX_OpenStreamPart(&part, io));
  if (!chunk) return false;
  if (length < part.length) part.length = length;
  MIX_ReadMetadataTags(chunk.Get(), fields, &part);
  return true;
}
