// ID3v2 tags: frames with names of three or, since version 3, four letters. Any thread.
#include <vyr3/format.h>

#include <algorithm>
#include <cstring>

#include "base/bytes.h"
#include "base/owner.h"
#include "base/reader.h"
#include "metadata_p.h"

namespace {

constexpr int kHeader = 10;

// A number with seven bits in each byte.
int64_t ReadSevens(const uint8_t *bytes) {
  return (int64_t(bytes[0]) << 21) + (bytes[1] << 14) + (bytes[2] << 7) + bytes[3];
}

// Tags may hide what looks like sound, by a zero behind each FF. Takes these away and returns the new size.
size_t Unhide(uint8_t *bytes, size_t size) {
  size_t kept = 0;
  for (size_t i = 0; i < size; ++i) {
    const uint8_t byte = bytes[kept++] = bytes[i];
    if (byte == 0xFF && i + 1 < size && !bytes[i + 1]) ++i;
  }
  return kept;
}

void StoreText(VYR_PropertiesID props, const char *key, const uint8_t *content, size_t size) {
  if (size < 2) return;
  const uint8_t *text = content + 1;
  const bool little = size > 3 && text[0] == 0xFF && text[1] == 0xFE,
             big = size > 3 && text[0] == 0xFE && text[1] == 0xFF;
  switch (content[0]) {
    case 0:
      return MIX_SetField(props, key, text, size - 1);
    case 1:
      return little || big ? MIX_SetText(props, key, little ? "UTF-16LE" : "UTF-16BE", text + 2, size - 3) : void();
    case 2:
      return MIX_SetText(props, key, "UTF-16BE", text, size - 1);
    case 3:
      return MIX_SetText(props, key, "UTF-8", text, size - 1);
  }
}

struct Frame {
  char id[5];
  int64_t size;
  bool readable;  // neither compressed nor encrypted
  bool hidden;
  size_t extra;  // bytes before the content
};

Frame ParseFrame(const uint8_t *header, int version, bool hidden) {
  Frame frame = {{}, 0, true, false, 0};
  memcpy(frame.id, header, version == 2 ? 3 : 4);
  if (version == 2) {
    frame.size = header[3] << 16 | header[4] << 8 | header[5];
  } else if (version == 3) {
    frame.size = ReadU32BE(header + 4);
    frame.readable = !(header[9] & 0xC0);
    frame.extra = header[9] & 0x20 ? 1 : 0;
  } else {
    frame.size = ReadSevens(header + 4);
    frame.readable = !(header[9] & 0x0C);
    frame.hidden = hidden || header[9] & 0x02;
    frame.extra = (header[9] & 0x40 ? 1 : 0) + (header[9] & 0x01 ? 4 : 0);
  }
  return frame;
}

// Texts and addresses, but not those whose name the user chose.
bool IsWanted(const Frame &frame) {
  const bool named_by_user = !frame.id[1 + strspn(frame.id + 1, "X")];
  return (frame.id[0] == 'T' || frame.id[0] == 'W') && frame.readable && !named_by_user;
}

void StoreFrame(VYR_PropertiesID props, const Frame &frame, uint8_t *content, size_t size) {
  if (frame.hidden) size = Unhide(content, size);
  if (size <= frame.extra) return;
  content += frame.extra;
  size -= frame.extra;
  char key[40];
  VYR_FormatString(key, sizeof key, "VYR_mixer.metadata.id3v2.%s", frame.id);
  frame.id[0] == 'T' ? StoreText(props, key, content, size) : MIX_SetField(props, key, content, size);
}

// The next size bytes hold frames, and then perhaps zeros.
void ReadFrames(BlockReader *reader, MIX_Fields *fields, int version, bool hidden, int64_t size) {
  const int header_size = version == 2 ? 6 : 10;
  uint8_t header[10], content[1024];
  while (size >= header_size && fields->left > 0 && reader->Read(header, size_t(header_size)) == size_t(header_size)) {
    const Frame frame = ParseFrame(header, version, hidden);
    size -= header_size;
    if (!frame.id[0] || frame.size > size) return;
    size -= frame.size;
    size_t got = 0;
    if (IsWanted(frame)) {
      const size_t wanted = size_t(std::min<int64_t>(frame.size, sizeof content));
      got = reader->Read(content, wanted);
      if (got < wanted) return;
      StoreFrame(fields->props, frame, content, got);
      --fields->left;
    }
    reader->Skip(size_t(frame.size) - got);
  }
}

// The stream stands behind the tag's header, whose flags these are.
void ReadBody(VYR_IOStream *io, MIX_Fields *fields, int version, int flags, int64_t size) {
  BlockReader reader(io);
  if (version > 2 && flags & 0x40) {  // more about the tag; only version 4 counts these four bytes, too
    uint8_t bytes[4];
    if (reader.Read(bytes, 4) < 4) return;
    const int64_t more = version == 3 ? int64_t(ReadU32BE(bytes)) : std::max<int64_t>(ReadSevens(bytes) - 4, 0);
    if (more > size - 4) return;
    reader.Skip(size_t(more));
    size -= 4 + more;
  }
  ReadFrames(&reader, fields, version, flags & 0x80, size);
}

// Up to version 3 the whole tag is hidden, with the sizes in it.
void ReadHiddenBody(VYR_IOStream *io, MIX_Fields *fields, int version, int flags, int64_t size) {
  OwnedMemory<uint8_t> body(static_cast<uint8_t *>(VYR_AllocateMemory(size_t(size))));
  if (!body || ReadUpTo(io, body.Get(), size_t(size)) < size_t(size)) return;
  const size_t plain = Unhide(body.Get(), size_t(size));
  Owner<VYR_IOStream, VYR_CloseIO> memory(VYR_IOFromConstMem(body.Get(), plain));
  if (memory) ReadBody(memory.Get(), fields, version, flags, int64_t(plain));
}

}  // namespace

int64_t MIX_ReadID3v2(VYR_IOStream *io, MIX_Fields *fields, int64_t length) {
  uint8_t start[128];
  if (VYR_SeekIO(io, 0, VYR_IO_SEEK_START)) return 0;
  const int64_t got = int64_t(ReadUpTo(io, start, sizeof start));
  if (got < kHeader || memcmp(start, "ID3", 3) || start[3] == 0xFF || start[4] == 0xFF ||
      (start[6] | start[7] | start[8] | start[9]) & 0x80)
    return 0;
  const int version = start[3], flags = start[5];
  const int64_t size = ReadSevens(start + 6);
  int64_t total = kHeader + size + (flags & 0x10 ? kHeader : 0);
  if (total > length) return 0;
  while (total < got && !start[total]) ++total;
  if (version >= 2 && version <= 4 && size && VYR_SeekIO(io, kHeader, VYR_IO_SEEK_START) == kHeader)
    (version < 4 && flags & 0x80 ? ReadHiddenBody : ReadBody)(io, fields, version, flags, size);
  return total;
}
