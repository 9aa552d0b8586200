// Reads BMP files: both generations of headers, 1 to 32 bits, with and without runs. One thread a stream.
#include <vyr3/surface.h>

#include <algorithm>

#include "base/owner.h"
#include "decode.h"
#include "pixels/format_p.h"
#include "pixels/surface_p.h"

namespace {

// The numbers are those in the file, which is why the last one jumps to 6.
enum Compression : uint32_t { kPlain, kRuns8, kRuns4, kBitFields, kAlphaBitFields = 6 };

// Decodes one picture and is then used up. The steps of Decode run in a fixed order, each relying
// on fields that the one before has set: the headers give size, depth and masks, these choose the
// surface, and the surface tells how palette and pixels are read.
class BMPDecoder {
 public:
  // Offsets in the file count from here, so a picture may also start in the middle of a stream.
  explicit BMPDecoder(VYR_IOStream *stream) : stream_(stream), start_(VYR_TellIO(stream)) {}

  VYR_Surface *Decode() {
    if (start_ < 0) return nullptr;
    VYR_ClearError();
    if (!VYR_IsBMP(stream_)) return VYR_SetError("File is not a Windows BMP file"), nullptr;
    if (ReadHeaders() && CheckHeaders() && MakeSurface() && ReadPalette() && ReadPixels()) return surface_.Take();
    // After a failure the stream stands where it began, so that another reader can try it.
    VYR_SeekIO(stream_, start_, VYR_IO_SEEK_START);
    return nullptr;
  }

 private:
  static bool ReadError() { return VYR_SetError("Error reading from datastream"); }
  bool Read(void *to, size_t size) { return ReadUpTo(stream_, to, size) == size || ReadError(); }
  bool SeekTo(int64_t offset) {
    return VYR_SeekIO(stream_, start_ + offset, VYR_IO_SEEK_START) >= 0 || VYR_SetError("Error seeking in datastream");
  }

  bool ReadHeaders() {
    // The 14 bytes of the file header and the first 4 of the next one, which hold its size.
    // Offsets into info are therefore 4 less than in the header itself.
    uint8_t file[18], info[40];
    if (!Read(file, sizeof file)) return false;
    pixel_offset_ = ReadU32LE(file + 10);
    header_size_ = ReadU32LE(file + 14);
    // The old header has unsigned 16-bit sizes, so its pictures can't be top-down.
    if (header_size_ == 12) {
      if (!Read(info, 8)) return false;
      width_ = ReadU16LE(info);
      height_ = ReadU16LE(info + 2);
      bits_ = ReadU16LE(info + 6);
      return true;
    }
    if (header_size_ < 40) return true;  // without a size, refused next
    if (!Read(info, 36)) return false;
    width_ = int32_t(ReadU32LE(info));
    height_ = int32_t(ReadU32LE(info + 4));
    bits_ = ReadU16LE(info + 10);
    compression_ = ReadU32LE(info + 12);
    colors_used_ = ReadU32LE(info + 28);
    if (header_size_ == 64 || (compression_ != kBitFields && compression_ != kAlphaBitFields)) return true;
    // The masks stand at the same place whether they belong to a long header or follow a short one
    // of 40 bytes, so one read serves both.
    bool has_alpha = header_size_ >= 56 || compression_ == kAlphaBitFields;
    if (!Read(info, has_alpha ? 16 : 12)) return false;
    for (int i = 0; i < 3 + has_alpha; ++i) masks_[i] = ReadU32LE(info + 4 * i);
    return true;
  }

  bool CheckHeaders() {
    // INT32_MIN has no positive counterpart, so it must be refused before the sign is turned
    // below.
    if (width_ <= 0 || !height_ || height_ == INT32_MIN) {
      return VYR_SetError("BMP file with bad dimensions (%dx%d)", width_, height_);
    }
    top_down_ = height_ < 0;
    if (top_down_) height_ = -height_;
    if (bits_ == 0 || bits_ == 3 || (bits_ >= 5 && bits_ <= 7)) {
      return VYR_SetError("%u bpp BMP images are not supported", bits_);
    }
    if (compression_ != kPlain) return true;
    if (bits_ == 15 || bits_ == 16) SetMasks(0x7C00, 0x03E0, 0x001F, 0);
    if (bits_ == 24) SetMasks(0xFF, 0xFF00, 0xFF0000, 0);
    // The alpha mask is provisional: RepairAlpha looks later whether the file really uses that
    // byte.
    if (bits_ == 32) SetMasks(0xFF0000, 0xFF00, 0xFF, 0xFF000000);
    return true;
  }
  void SetMasks(uint32_t r, uint32_t g, uint32_t b, uint32_t a) {
    masks_[0] = r, masks_[1] = g, masks_[2] = b, masks_[3] = a;
  }

  // A few bytes must not ask for gigabytes. Runs may say much with little, but not everything.
  bool HoldsPixels() {
    int64_t size = VYR_GetIOSize(stream_);
    // A stream that can't tell its size gets the benefit of the doubt.
    if (size < 0) return true;
    uint64_t pixels = uint64_t(width_) * uint64_t(height_);
    // Below 2^26 pixels runs pass unchecked. From there on each byte may stand for 1024 pixels at
    // most: 8192 by 8192 needs 65536 bytes.
    if (compression_ == kRuns8 || compression_ == kRuns4)
      return pixels >> 26 == 0 || pixels / 1024 <= uint64_t(size) || ReadError();
    // Dividing first keeps the product within 64 bits for depths up to 32. 100 by 100 pixels at 24
    // bits need 30000 bytes.
    return pixels / 8 * bits_ <= uint64_t(size) || ReadError();
  }

  bool MakeSurface() {
    VYR_PixelFormat format = VYR_GetPixelFormatForMasks(bits_, masks_[0], masks_[1], masks_[2], masks_[3]);
    if (!HoldsPixels()) return false;
    odd_masks_ = !format && (masks_[0] | masks_[1] | masks_[2]) && (bits_ == 16 || bits_ == 32);
    // ReadMaskedRows will widen the pixels to this format.
    if (odd_masks_) format = masks_[3] ? VYR_PIXELFORMAT_ARGB8888 : VYR_PIXELFORMAT_XRGB8888;
    surface_.Reset(VYR_CreateSurface(width_, height_, format));
    return bool(surface_);
  }

  bool ReadPalette() {
    if (!IsIndexed(surface_->format)) return true;
    VYR_Palette *palette = VYR_CreateSurfacePalette(surface_.Get());
    if (!palette || !SeekTo(14 + int64_t(header_size_))) return false;
    uint32_t most = 1u << bits_;
    if (!colors_used_ || colors_used_ > uint32_t(palette->ncolors)) colors_used_ = most;
    if (uint32_t(palette->ncolors) < colors_used_) return VYR_SetError("Unsupported or incorrect biClrUsed field");
    // Old headers store blue, green and red, newer ones a fourth byte that is skipped, so all
    // colours start opaque.
    size_t entry = header_size_ == 12 ? 3 : 4;
    uint8_t file[256 * 4];
    VYR_Color colors[256];
    if (!Read(file, colors_used_ * entry)) return false;
    for (uint32_t i = 0; i < colors_used_; ++i) {
      const uint8_t *from = file + i * entry;
      colors[i] = {from[2], from[1], from[0], 255};
    }
    memset(palette->colors, 0, sizeof colors);  // damaged runs may ask for those behind the last one
    palette->ncolors = int(colors_used_);
    return VYR_SetPaletteColors(palette, colors, 0, palette->ncolors);
  }

  uint8_t *Row(int y) { return RowOf(surface_.Get(), y); }

  bool ReadPixels() {
    if (!SeekTo(pixel_offset_)) return false;
    if (compression_ == kRuns8 || compression_ == kRuns4) return ReadRuns();
    if (odd_masks_) return ReadMaskedRows();
    // Up to 256 KiB in one read, but at least one row: a pitch of 2560 gives 102 rows.
    const int at_once = std::max(1, (256 << 10) / surface_->pitch);
    for (int done = 0, count; done < height_; done += count) {
      count = std::min(at_once, height_ - done);
      // The first rows of a bottom-up file belong at the lower end: with 480 rows and 102 at once,
      // the first block starts at row 378.
      if (!ReadRows(top_down_ ? done : height_ - done - count, count)) return false;
    }
    // Files with bit fields name their alpha mask themselves, so they are left alone.
    if (compression_ == kPlain && bits_ == 32) RepairAlpha();
    return true;
  }

  // Pixels as no format has them: each channel becomes a byte.
  bool ReadMaskedRows() {
    // Rows in the file are padded to four bytes: 3 pixels of 16 bits take 8 bytes.
    const size_t bytes = bits_ / 8, size = (size_t(width_) * bytes + 3) & ~size_t(3);
    for (int i = 0; i < height_; ++i) {
      uint8_t *row = Row(top_down_ ? i : height_ - 1 - i);
      const uint8_t *from = row + surface_->pitch - size;  // at its end, where it isn't overwritten too early
      if (!Read(row + surface_->pitch - size, size)) return false;
      for (int x = 0; x < width_; ++x, from += bytes) {
        uint32_t pixel = bytes == 2 ? ReadU16LE(from) : ReadU32LE(from);
        StoreWord(row + 4 * x, (masks_[3] ? Level(pixel, masks_[3]) : 255) << 24 | Level(pixel, masks_[0]) << 16 |
                                   Level(pixel, masks_[1]) << 8 | Level(pixel, masks_[2]));
      }
    }
    return true;
  }
  static uint32_t Level(uint32_t pixel, uint32_t mask) {
    // Without a set bit the shift would be 32, which is undefined for this type.
    if (!mask) return 0;
    const int shift = std::countr_zero(mask);
    const uint64_t most = mask >> shift;
    // Rounds to the nearest step. With five bits, 16 becomes (16 * 255 + 15) / 31 = 132, and a
    // full channel gives exactly 255.
    return uint32_t((((pixel & mask) >> shift) * uint64_t(255) + most / 2) / most);
  }

  // Rows that follow each other in the file. Those from the bottom up are turned over in place.
  bool ReadRows(int first, int count) {
    // Relies on the surface's pitch being the padded row length of the file, since whole blocks
    // are read straight into it.
    const size_t pitch = size_t(surface_->pitch);
    if (!Read(Row(first), pitch * size_t(count))) return false;
    for (int top = first, bottom = first + count - 1; !top_down_ && top < bottom; ++top, --bottom)
      std::swap_ranges(Row(top), Row(top) + pitch, Row(bottom));
    for (int y = first; y < first + count; ++y) {
      if (!FinishRow(Row(y))) return false;
    }
    return true;
  }

  bool FinishRow(uint8_t *row) {
    // With fewer than 256 colours an index may point behind the last one. Such a file is refused.
    if (bits_ == 8 && IsIndexed(surface_->format) && colors_used_ < 256) {
      for (int x = 0; x < width_; ++x) {
        if (row[x] >= colors_used_) return VYR_SetError("A BMP image contains a pixel with a color out of the palette");
      }
    }
    // The file is little-endian, so only other machines have to turn the words round.
    if (std::endian::native == std::endian::little) return true;
    for (int x = 0; x < width_ && (bits_ == 15 || bits_ == 16); ++x) StoreWord(row + 2 * x, ReadU16LE(row + 2 * x));
    for (int x = 0; x < width_ && bits_ == 32; ++x) StoreWord(row + 4 * x, ReadU32LE(row + 4 * x));
    return true;
  }

  // Many writers leave the fourth byte 0 and mean an opaque picture.
  void RepairAlpha() {
    uint32_t seen = 0;
    for (int y = 0; y < height_; ++y) {
      for (int x = 0; x < width_; ++x) seen |= LoadWord<uint32_t>(Row(y) + 4 * x);
    }
    // One pixel with some alpha is enough to believe them all. A picture that is transparent
    // throughout becomes opaque.
    if (seen >> 24) return;
    for (int y = 0; y < height_; ++y) {
      for (int x = 0; x < width_; ++x) StoreWord(Row(y) + 4 * x, LoadWord<uint32_t>(Row(y) + 4 * x) | 0xFF000000);
    }
  }

  // Pixels follow each other from the last row upwards. What falls outside the picture is dropped.
  bool ReadRuns() {
    const bool halves = compression_ == kRuns4;  // two pixels in a byte, the first in its upper half
    // Positions count pixels, so with two to a byte the pitch doubles, and half of a position is
    // the byte.
    const int64_t pitch = int64_t(surface_->pitch) << halves, size = pitch * height_;
    auto *pixels = static_cast<uint8_t *>(surface_->pixels);
    int64_t row = height_ - 1, x = 0;
    auto put = [&](uint8_t value, bool odd) {
      // The column moves on even if the pixel is dropped, so that later ones keep their place.
      int64_t at = row * pitch + x++;
      if (at < 0 || at >= size) return;
      if (!halves)
        pixels[at] = value;
      else
        SetNibble(pixels + at / 2, at % 2, odd ? value & 15 : value >> 4);
    };
    BlockReader reader(stream_);
    for (;;) {
      if (reader.AtEnd()) return ReadError();
      uint8_t count = reader.Get8(), value = reader.Get8();
      if (count) {
        // Half bytes alternate: a count of 5 with 0x12 gives 1, 2, 1, 2, 1.
        for (int i = 0; i < count; ++i) put(value, i % 2);
      } else if (value == 0) {
        --row;
        x = 0;
      } else if (value == 1) {
        // The reader takes the stream in blocks, so it has to return what lies behind the picture.
        reader.GiveBack();
        return true;
      } else if (value == 2) {
        // Moves right and up without drawing; the pixels passed over keep what the new surface
        // had.
        x += reader.Get8();
        row -= reader.Get8();
      } else {
        // Literal pixels are padded to an even number of bytes: 5 half bytes take 3, so one more
        // is skipped.
        int bytes = (value + halves) >> halves;
        for (int i = 0, two = 0; i < value; ++i) {
          if (!halves || i % 2 == 0) two = reader.Get8();
          put(uint8_t(two), i % 2);
        }
        if (bytes % 2) reader.Get8();
      }
    }
  }
  static void SetNibble(uint8_t *byte, bool lower, int value) {
    *byte = uint8_t(lower ? (*byte & 0xF0) | value : (*byte & 15) | value << 4);
  }

  VYR_IOStream *stream_;
  int64_t start_;
  uint32_t pixel_offset_ = 0, header_size_ = 0, compression_ = kPlain, colors_used_ = 0;
  int32_t width_ = 0, height_ = 0;
  unsigned bits_ = 0;
  bool top_down_ = false, odd_masks_ = false;
  // Red, green, blue, alpha; 0 means that the channel isn't there.
  uint32_t masks_[4] = {};
  // Frees a half-read picture, unless Decode has handed it out.
  Owner<VYR_Surface, VYR_DestroySurface> surface_;
};

}  // namespace

VYR_Surface *VYR_LoadBMPFromStream(VYR_IOStream *stream, bool close_stream) {
  if (!stream) return InvalidParameter("src"), nullptr;
  VYR_Surface *surface = BMPDecoder(stream).Decode();
  // Happens after a failed load too, but by then the decoder is gone and no longer uses the
  // stream.
  if (close_stream) VYR_CloseIO(stream);
  return surface;
}
