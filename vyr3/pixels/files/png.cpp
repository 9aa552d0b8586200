// Reads PNG files of every kind. All state is in the call. Any thread.
#include <algorithm>

#include "base/errors.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "decode.h"
#include "inflate.h"
#include "png_filter.h"

namespace {

// Decodes a PNG in two stages. ReadChunks walks the chunks up to IEND, notes the header, palette
// and transparent key, and gathers all compressed data in data_. Unpack then inflates it into
// filtered rows and undoes the filters, either in place or pass by pass through a few spare lines,
// into pixels_. The fields set by ReadHeader steer everything later, so the header must come
// first, and the palette before the data. Every failure sets an error and ends in a null pointer.
constexpr uint32_t Tag(const char (&name)[5]) {
  return uint32_t(name[0]) << 24 | uint32_t(name[1]) << 16 | uint32_t(name[2]) << 8 | uint32_t(name[3]);
}
constexpr uint32_t kLargestSide = 1 << 24, kLargestData = 1 << 30;
constexpr size_t kMostFromOneByte = 4 * 258;  // four repeats, the longest there are

bool Corrupt() { return VYR_SetError("Corrupt PNG"); }

// Where a pass has its first pixel, and how far apart its pixels are in the whole picture.
struct Pass {
  uint32_t x, y, step_x, step_y;
};
constexpr Pass kWhole[] = {{0, 0, 1, 1}};
constexpr Pass kAdam7[] = {{0, 0, 8, 8}, {4, 0, 8, 8}, {0, 4, 4, 8}, {2, 0, 4, 4},
                           {0, 2, 2, 4}, {1, 0, 2, 2}, {0, 1, 1, 2}};

class PNGDecoder {
 public:
  PNGDecoder(BlockReader *reader, VYR_Color *palette) : reader_(*reader), palette_(palette) {}

  uint8_t *Decode(int *width, int *height, int *components) {
    if (!ReadChunks() || !Unpack()) return nullptr;
    // ReadChunks stops as soon as it has seen the type IEND, so its check sum is still to be read.
    reader_.Get32BE();  // the last check sum
    reader_.GiveBack();
    *width = int(width_);
    *height = int(height_);
    *components = color_type_ == 3 ? 0 : output_;
    return pixels_.Take();
  }

 private:
  bool ReadChunks() {
    if (reader_.Get32BE() != 0x89504E47 || reader_.Get32BE() != 0x0D0A1A0A) {
      return VYR_SetError("Image not of any known type, or corrupt");
    }
    for (;;) {
      uint32_t length = reader_.Get32BE(), type = reader_.Get32BE();
      if (type == Tag("IEND")) return have_data_ || Corrupt();
      if (!ReadChunk(type, length)) return false;
      reader_.Get32BE();  // a check sum; damage shows in the data
      if (reader_.AtEnd()) return Corrupt();
    }
  }

  bool ReadChunk(uint32_t type, uint32_t length) {
    if (type == Tag("CgBI")) {
      // Data in such files comes without the two bytes of zlib header, which Decompress then
      // doesn't expect.
      raw_deflate_ = true;
      return Skip(length);
    }
    if (type == Tag("IHDR")) return ReadHeader(length);
    // ReadHeader refuses a width of 0, so width_ also tells whether the header has been read.
    if (!width_) return Corrupt();
    if (type == Tag("PLTE")) return ReadPalette(length);
    if (type == Tag("tRNS")) return ReadTransparency(length);
    if (type == Tag("IDAT")) return ReadData(length);
    // Bit 29 is what makes the first letter of the type lower case, as in gAMA: PNG marks chunks
    // that way which a reader may skip.
    if (type & 1u << 29) return Skip(length);
    return VYR_SetError("PNG not supported: unknown PNG chunk type");
  }

  bool Skip(uint32_t length) {
    if (length >> 31) return Corrupt();
    reader_.Skip(length);
    return true;
  }

  bool ReadHeader(uint32_t length) {
    if (width_ || length != 13) return Corrupt();
    uint32_t width = reader_.Get32BE(), height = reader_.Get32BE();
    if (width > kLargestSide || height > kLargestSide) return VYR_SetError("Very large image (corrupt?)");
    depth_ = reader_.Get8();
    color_type_ = reader_.Get8();
    int compression = reader_.Get8(), filter = reader_.Get8(), interlace = reader_.Get8();
    if (depth_ != 1 && depth_ != 2 && depth_ != 4 && depth_ != 8 && depth_ != 16) {
      return VYR_SetError("PNG not supported: 1/2/4/8/16-bit only");
    }
    bool paletted = color_type_ == 3;
    // Must come before kComponents is used: the table ends at 6, and types 1 and 5 don't exist.
    if (color_type_ > 6 || color_type_ == 1 || color_type_ == 5 || (paletted && depth_ == 16)) return Corrupt();
    if (depth_ < 8 && color_type_ && !paletted) return Corrupt();
    if (compression || filter || interlace > 1 || !width || !height) return Corrupt();
    interlaced_ = interlace;
    constexpr int kComponents[] = {1, 0, 3, 1, 2, 0, 4};
    components_ = kComponents[color_type_];
    // Divides so that nothing can overflow: with a width of 32768 and 4 components, 2^30 / 32768 /
    // 4 allows 8192 rows. Paletted pictures count as 4 bytes a pixel.
    if (height > kLargestData / width / (paletted ? 4 : components_)) return VYR_SetError("Image too large to decode");
    width_ = width;
    height_ = height;
    return true;
  }

  bool ReadPalette(uint32_t length) {
    // At most 256 colours of three bytes, which is all that the caller's palette has to hold.
    if (length > 768 || length % 3) return Corrupt();
    colors_ = int(length / 3);
    for (int i = 0; i < colors_; ++i) {
      uint8_t r = reader_.Get8(), g = reader_.Get8(), b = reader_.Get8();
      palette_[i] = {r, g, b, 255};
    }
    return true;
  }

  bool ReadTransparency(uint32_t length) {
    if (have_data_) return Corrupt();
    if (color_type_ == 3) {
      // There may be fewer alphas than colours; the others keep the 255 from ReadPalette.
      if (!colors_ || length > uint32_t(colors_)) return Corrupt();
      for (uint32_t i = 0; i < length; ++i) palette_[i].a = reader_.Get8();
      return true;
    }
    // Only grey and RGB can have a key. Kinds with an alpha channel have 2 or 4 components and are
    // refused by the even number.
    if (components_ % 2 == 0 || length != 2u * components_) return Corrupt();
    for (int i = 0; i < components_; ++i) key_[i] = reader_.Get16BE();
    has_key_ = true;
    return true;
  }

  // Grows with what has really arrived, not with what the file promises.
  bool ReadData(uint32_t length) {
    if (color_type_ == 3 && !colors_) return Corrupt();
    if (length > kLargestData) return VYR_SetError("IDAT section larger than 2^30 bytes");
    have_data_ = true;
    while (length) {
      // Reads 64 KB, or as much as is there already if that is more. A chunk that promises 2^30
      // bytes but ends early thus costs little memory.
      size_t part = std::min<size_t>(length, std::max<size_t>(size_t(1) << 16, data_size_));
      if (!ReserveData(part)) return false;
      if (reader_.Read(data_.Get() + data_size_, part) != part) return Corrupt();
      data_size_ += part;
      length -= uint32_t(part);
    }
    return true;
  }

  bool ReserveData(size_t more) {
    if (data_size_ > SIZE_MAX / 4 || data_size_ + more > 2 * size_t(kLargestData)) return VYR_SetOutOfMemoryError();
    // The slack is always part of the capacity, because Decompress writes zeros behind the data.
    size_t needed = data_size_ + more + kInflateSlack;
    if (needed <= data_capacity_) return true;
    needed = std::max(needed, 2 * data_capacity_);
    auto *grown = static_cast<uint8_t *>(VYR_ReallocateMemory(data_.Get(), needed));
    if (!grown) return false;
    // The old block is gone after growing, so its pointer is let go before Reset, which would free
    // it otherwise. When growing fails, data_ still owns the old block.
    data_.Take();
    data_.Reset(grown);
    data_capacity_ = needed;
    return true;
  }

  bool Unpack() {
    const Pass *passes = interlaced_ ? kAdam7 : kWhole;
    int pass_count = interlaced_ ? 7 : 1;
    size_t raw_size = 0;
    for (int i = 0; i < pass_count; ++i) raw_size += PassSize(passes[i]);
    // Refuses sizes that the data can't possibly yield before memory is taken for them: 10 bytes
    // give at most 10 * 1032 = 10320.
    if (raw_size / kMostFromOneByte > data_size_) return Corrupt();
    OwnedMemory<uint8_t> raw(static_cast<uint8_t *>(VYR_AllocateMemory(raw_size + kInflateSlack)));
    if (!raw || !Decompress(raw.Get(), raw_size)) return false;
    data_.Reset();

    // A transparent key adds an alpha channel to the output.
    output_ = components_ + has_key_;
    // A line holds either a filtered row or an expanded one, so it takes the larger of the two.
    size_t row_size = size_t(width_) * output_, line_size = std::max(RowBytes(width_) + kFilterSlack, row_size);
    OwnedMemory<uint8_t> lines(static_cast<uint8_t *>(VYR_AllocateZeroedMemory(4, line_size)));
    if (!lines) return false;
    // Eight bits without a key are already in their final form, so the inflated memory itself
    // becomes the result.
    if (!interlaced_ && depth_ == 8 && !has_key_) {
      if (!UnpackInPlace(raw.Get(), lines.Get())) return Corrupt();
      pixels_.Reset(raw.Take());
      return true;
    }
    pixels_.Reset(static_cast<uint8_t *>(VYR_AllocateMemory(row_size * height_ + kFilterSlack)));
    if (!pixels_) return false;

    const uint8_t *next = raw.Get();
    for (int i = 0; i < pass_count; ++i) {
      if (!PassSize(passes[i])) continue;
      if (!UnpackPass(passes[i], next, lines.Get(), line_size)) return Corrupt();
      next += PassSize(passes[i]);
    }
    return true;
  }

  bool Decompress(uint8_t *raw, size_t raw_size) {
    size_t header = raw_deflate_ ? 0 : 2;
    // Also catches data chunks that were all empty, for which data_ was never allocated.
    if (data_size_ <= header) return Corrupt();
    const uint8_t *data = data_.Get();
    memset(data_.Get() + data_size_, 0, kInflateSlack);
    // The zlib header: both bytes as one number divide by 31, no preset dictionary, method 8. 0x78
    // 0x9C passes, as 30876 = 31 * 996.
    if (header && (ReadU16BE(data) % 31 || data[1] & 0x20 || (data[0] & 15) != 8)) return Corrupt();
    return Inflate(data + header, data_size_ - header, raw, raw_size) || Corrupt();
  }

  size_t RowBytes(uint32_t pixels) const { return (size_t(pixels) * components_ * depth_ + 7) / 8; }
  // Rounded up. In the second pass, which starts at 4 with steps of 8, a width of 10 gives 5 / 8 +
  // 1 = 1 pixel. A width of 4 gives none, and without the comparison the subtraction would wrap
  // around.
  uint32_t PassWidth(const Pass &pass) const { return width_ > pass.x ? (width_ - pass.x - 1) / pass.step_x + 1 : 0; }
  uint32_t PassHeight(const Pass &pass) const {
    return height_ > pass.y ? (height_ - pass.y - 1) / pass.step_y + 1 : 0;
  }
  size_t PassSize(const Pass &pass) const {
    uint32_t width = PassWidth(pass);
    // A pass without pixels has no rows in the data either, not even their filter bytes.
    return width ? (RowBytes(width) + 1) * PassHeight(pass) : 0;
  }

  // Rows that are stored as they are needed only move up by the bytes that name their filters.
  bool UnpackInPlace(uint8_t *raw, const uint8_t *zeros) const {
    size_t bytes = RowBytes(width_);
    const uint8_t *prior = zeros, *next = raw;
    // Writing never overtakes reading, as each row is read one byte further ahead than the last.
    // prior is the row just finished, already unfiltered, as the next one needs it.
    for (uint32_t y = 0; y < height_; ++y, prior = raw, raw += bytes, next += bytes + 1) {
      if (!UnfilterPNG(next[0], next + 1, prior, raw, bytes, components_)) return false;
    }
    return true;
  }

  // lines: four lines; the first stays zero, as the row above the first one.
  bool UnpackPass(const Pass &pass, const uint8_t *raw, uint8_t *lines, size_t line_size) {
    uint32_t width = PassWidth(pass), height = PassHeight(pass);
    size_t bytes = RowBytes(width), row_size = size_t(width_) * output_;
    // The distance to the byte that the filters look back to: 6 for RGB with 16 bits, and 1 where
    // several pixels share a byte.
    int unit = std::max(1, components_ * depth_ / 8);
    const uint8_t *prior = lines;
    for (uint32_t y = 0; y < height; ++y, raw += bytes + 1) {
      uint8_t *row = pixels_.Get() + (size_t(pass.y) + size_t(y) * pass.step_y) * row_size;
      uint8_t *line = lines + line_size * (1 + y % 2);
      if (!UnfilterPNG(raw[0], raw + 1, prior, line, bytes, unit)) return false;
      prior = line;
      if (!interlaced_) {
        Expand(line, row, width);
        continue;
      }
      uint8_t *expanded = lines + line_size * 3;
      Expand(line, expanded, width);
      for (uint32_t x = 0; x < width; ++x) {
        // The pass has its pixels side by side; here they are spread to their places in the whole
        // picture.
        memcpy(row + (size_t(pass.x) + size_t(x) * pass.step_x) * output_, expanded + size_t(x) * output_, output_);
      }
    }
    return true;
  }

  void Expand(const uint8_t *line, uint8_t *out, uint32_t width) const {
    if (depth_ < 8) return ExpandBits(line, out, width);
    int bytes = depth_ / 8;
    for (uint32_t x = 0; x < width; ++x) {
      bool is_key = has_key_;
      for (int i = 0; i < components_; ++i, line += bytes) {
        *out++ = line[0];  // of 16 bits the high ones
        // With 16 bits the whole sample is compared, although only its high byte is kept: colours
        // that look the same afterwards needn't all be clear.
        is_key = is_key && (bytes == 2 ? ReadU16BE(line) == key_[i] : line[0] == uint8_t(key_[i]));
      }
      if (has_key_) *out++ = is_key ? 0 : 255;
    }
  }

  // Greys fill the range of a byte; indices stay as they are.
  void ExpandBits(const uint8_t *line, uint8_t *out, uint32_t width) const {
    // With 4 bits most is 15 and scale 17, so 9 becomes 153 and 15 becomes 255.
    int most = (1 << depth_) - 1, scale = color_type_ == 3 ? 1 : 255 / most, key = key_[0] & most;
    for (uint32_t x = 0, bit = 0; x < width; ++x, bit += depth_) {
      // The first pixel sits in the highest bits. With 2 bits a sample, the third begins at bit 4
      // and is shifted down by 8 - 2 - 4 = 2.
      int sample = line[bit / 8] >> (8 - depth_ - bit % 8) & most;
      *out++ = uint8_t(sample * scale);
      // Compared before scaling, as the key is given in the file's own depth.
      if (has_key_) *out++ = sample == key ? 0 : 255;
    }
  }

  BlockReader &reader_;
  VYR_Color *palette_;
  int colors_ = 0;
  bool has_key_ = false, raw_deflate_ = false, interlaced_ = false, have_data_ = false;
  uint16_t key_[3] = {};
  uint32_t width_ = 0, height_ = 0;
  int depth_ = 0, color_type_ = 0, components_ = 0, output_ = 0;
  OwnedMemory<uint8_t> data_, pixels_;
  size_t data_size_ = 0, data_capacity_ = 0;
};

}  // namespace

uint8_t *VYR_DecodePNG(BlockReader *reader, int *width, int *height, int *components, VYR_Color *palette) {
  // The decoder lives for this call only; what it still owns after a failure is freed with it.
  return PNGDecoder(reader, palette).Decode(width, height, components);
}
