// PCX, for reading: one bit in up to four planes, one byte, or three planes of bytes a pixel. Any thread; a stream
// belongs to one at a time.
#include <algorithm>

#include "format.h"
#include "picture.h"

namespace {
// Decodes PCX pictures row by row. Load reads this header, refuses layouts and sizes that the
// later steps couldn't handle, and then fills one line buffer for each row, through a RunReader
// when the file is packed. StoreRow sorts the planes of that line into the pixels of the surface.
// Pictures with indices get their colours last, because with 8 bits these lie behind the pixels.
struct Header {
  uint8_t encoding, bits;
  int width, height;
  uint8_t colors[16][3];
  int planes, bytes_per_line;
};

// A run of equal bytes may go on in the next row.
class RunReader {
 public:
  explicit RunReader(BlockReader &in) : in_(in) {}
  void Read(uint8_t *to, size_t size) {
    for (size_t done = 0; done < size && !in_.Failed();) {
      // What is left of a run stays in left_ and value_ between calls, so one reader must serve
      // the whole picture.
      if (!left_) {
        value_ = in_.Get8();
        // Bytes from 0xC0 on are counts: C5 07 gives five bytes of 7, while 41 stands for itself.
        // C0 is a run of none, after which the loop just reads on.
        left_ = value_ < 0xC0 ? 1 : value_ - 0xC0;
        if (value_ >= 0xC0) value_ = in_.Get8();
      }
      size_t count = std::min(size - done, left_);
      if (count == 1)
        to[done] = value_;
      else
        memset(to + done, value_, count);
      done += count;
      left_ -= count;
    }
  }

 private:
  BlockReader &in_;
  size_t left_ = 0;
  uint8_t value_ = 0;
};
}  // namespace

bool IMG_IsPCX(VYR_IOStream *source) {
  return NextBytesAre<128>(source,
                           [](const uint8_t *header) { return header[0] == 10 && header[1] == 5 && header[2] <= 1; });
}

static Header ReadHeader(BlockReader &in) {
  Header header;
  in.Get16LE();  // the maker and the version
  header.encoding = in.Get8();
  header.bits = in.Get8();
  int left = in.Get16LE(), top = in.Get16LE();
  // Both edges belong to the picture: 0 to 319 is 320 wide. Edges in the wrong order give zero or
  // less, which Load refuses.
  header.width = in.Get16LE() - left + 1;
  header.height = in.Get16LE() - top + 1;
  in.Get32LE();  // the resolution
  in.Read(header.colors, sizeof header.colors);
  in.Get8();
  header.planes = in.Get8();
  header.bytes_per_line = in.Get16LE();
  // 68 bytes have been read so far, and the pixels start at 128.
  in.Skip(60);
  return header;
}

static void StoreRow(const Header &header, const uint8_t *line, uint8_t *row) {
  if (header.bits == 8 && header.planes == 1) {
    memcpy(row, line, size_t(std::min(header.bytes_per_line, header.width)));
  } else if (header.bits == 8) {
    // The planes follow each other within the line. Load has made sure that each is at least as
    // long as the width, so blue doesn't run past the buffer.
    const uint8_t *green = line + header.bytes_per_line, *blue = green + header.bytes_per_line;
    for (int x = 0; x < header.width; ++x) row[3 * x] = line[x], row[3 * x + 1] = green[x], row[3 * x + 2] = blue[x];
  } else {
    // Each plane gives one bit of the index, the first the lowest. Pixel 10 lies in byte 1 at bit
    // 5. The bits are added to what is there, so the row has to start as zeros.
    for (int plane = 0; plane < header.planes; ++plane, line += header.bytes_per_line)
      for (int x = 0, end = std::min(header.width, header.bytes_per_line * 8); x < end; ++x)
        row[x] |= uint8_t((line[x / 8] >> (7 - x % 8) & 1) << plane);
  }
}

// 256 colours lie behind the pixels and a mark; without the mark they are the end of the file.
static bool ReadColors(BlockReader &in, VYR_IOStream *source, const Header &header, VYR_Surface *surface) {
  uint8_t bytes[256][3];
  // Three planes make 8 colours, four make 16, which is what the header has room for.
  int count = header.bits == 8 ? 256 : 1 << header.planes;
  if (header.bits == 8) {
    while (!in.AtEnd() && in.Get8() != 0x0C) {
    }
    // Without a mark the search has run to the end, so the reader goes back by 768 bytes, three
    // for each of 256 colours.
    if (in.AtEnd() && !in.MoveTo(VYR_GetIOSize(source) - int64_t(sizeof bytes))) return false;
    if (in.Read(bytes, sizeof bytes) != sizeof bytes) return false;
  } else {
    memcpy(bytes, header.colors, sizeof header.colors);
  }
  VYR_Color colors[256];
  for (int i = 0; i < count; ++i) colors[i] = {bytes[i][0], bytes[i][1], bytes[i][2], 255};
  return SetColors(surface, colors, count);
}

static bool Load(VYR_IOStream *source, BlockReader &in, OwnedSurface &surface) {
  const Header header = ReadHeader(in);
  if (in.Failed()) return VYR_SetError("file truncated");
  const bool deep = header.bits == 8 && header.planes == 3;
  const bool indexed =
      (header.bits == 1 && header.planes >= 1 && header.planes <= 4) || (header.bits == 8 && header.planes == 1);
  if ((!deep && !indexed) || header.width <= 0 || header.height <= 0) return VYR_SetError("unsupported PCX format");
  if (deep && header.bytes_per_line < header.width) return VYR_SetError("decoding out of bounds (corrupt?)");
  const size_t size = size_t(header.planes) * size_t(header.bytes_per_line);
  // Two bytes make at most a run of 63, so 31.5 for each. The second check counts pixels, up to
  // eight to a byte, because the width isn't bound to the length of the rows.
  if (!CanHold(source, double(size) * header.height, header.encoding ? 63 / 2.0 : 1) ||
      !CanHold(source, double(header.width) * header.height, 63 / 2.0 * 8, kSparePixels)) {  // wider than its rows
    return VYR_SetError("file truncated");
  }
  surface.Reset(VYR_CreateSurface(header.width, header.height, deep ? VYR_PIXELFORMAT_RGB24 : VYR_PIXELFORMAT_INDEX8));
  if (!surface) return false;
  OwnedMemory<uint8_t> line(static_cast<uint8_t *>(VYR_AllocateMemory(size)));
  if (!line) return VYR_SetOutOfMemoryError();
  // Made outside the loop, or a run that crosses into the next row would be lost.
  RunReader runs(in);
  for (int y = 0; y < header.height; ++y) {
    header.encoding ? runs.Read(line.Get(), size) : void(in.Read(line.Get(), size));
    if (in.Failed()) return VYR_SetError("file truncated");
    StoreRow(header, line.Get(), RowOf(surface.Get(), y));
  }
  return deep || ReadColors(in, source, header, surface.Get()) || VYR_SetError("file truncated");
}

VYR_Surface *IMG_LoadPCXFromStream(VYR_IOStream *source) {
  return LoadPicture(source, [source](BlockReader &in, OwnedSurface &surface) { return Load(source, in, surface); });
}
const ImageFormat kPCXFormat = {"PCX", IMG_IsPCX, IMG_LoadPCXFromStream};
