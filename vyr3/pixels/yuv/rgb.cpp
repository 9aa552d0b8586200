// Video frames to RGB and back. Formats that have no loop of their own go through one that has. Any thread.
#include "base/errors.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "pixels/format_p.h"
#include "rgb_rows.h"

// Converts whole video frames to RGB and RGB pictures to video frames. Both entry points find the
// samples with DescribeYUV and choose the factors with VYR_GetYUVConversionType. Pixels that a
// loop can take as they lie are converted at once. Otherwise a temporary picture of 4 bytes a
// pixel stands between, XBGR2101010 for P010 and ARGB8888 or XRGB8888 for the rest, and
// VYR_ConvertPixelsAndColorspace does the other half of the work. Calls share no state: scratch
// lines and pictures belong to OwnedMemory objects local to the call.
bool VYR_GetYUVConversionType(VYR_PixelFormat format, VYR_Colorspace colorspace, int height, YUVConversionType *type) {
  int matrix = ColorspaceMatrix(colorspace);
  bool full = ColorspaceRange(colorspace) == 2;
  // Must come before the tests below. There are only full range factors for matrix 9, so a P010
  // frame of limited range that names no matrix ends in the error.
  if (matrix == 0 && format == VYR_PIXELFORMAT_P010) matrix = 9;  // what such frames mean when they don't say
  // An unspecified matrix goes by the height: 576 rows still give BT.601, 577 give BT.709.
  if (matrix == 2) matrix = height <= 576 ? 6 : 1;
  if (matrix == 5 || matrix == 6)
    *type = full ? kBT601Full : kBT601Limited;
  else if (matrix == 1)
    *type = full ? kBT709Full : kBT709Limited;
  else if (matrix == 9 && full)
    *type = kBT2020Full;
  else
    return VYR_SetError("Unsupported YUV colorspace");
  return true;
}

uint8_t *AllocateFrame(int width, int height) {
  size_t pixels, size;
  // A negative width or height becomes a huge size_t, and unless the other one is 0 the products
  // then overflow and are refused here.
  if (!CheckedMultiply(size_t(width), size_t(height), &pixels) || !CheckedMultiply(pixels, size_t(4), &size)) {
    return VYR_SetOutOfMemoryError(), nullptr;
  }
  return static_cast<uint8_t *>(VYR_AllocateMemory(size));
}

namespace {

// The samples side by side: as they lie, or gathered in line.
const uint8_t *OneLine(const uint8_t *from, int step, uint8_t *line, int count) {
  // The result may point into the frame itself, with line left unfilled, so callers must read from
  // the returned pointer and not from line.
  if (step == 1) return from;
  GatherSamples(from, step, line, count);
  return line;
}

// False sends the caller through a temporary picture. RGB565 and RGB24 count as ARGB because
// ConvertToRGB makes a line of ARGB pixels first and packs that.
bool FindOrder(VYR_PixelFormat format, PixelOrder *order) {
  switch (format) {
    case VYR_PIXELFORMAT_ARGB8888:
    case VYR_PIXELFORMAT_XRGB8888:
    case VYR_PIXELFORMAT_RGB565:
    case VYR_PIXELFORMAT_RGB24:
      *order = PixelOrder::kARGB;
      return true;
    case VYR_PIXELFORMAT_ABGR8888:
    case VYR_PIXELFORMAT_XBGR8888:
      *order = PixelOrder::kABGR;
      return true;
    case VYR_PIXELFORMAT_RGBA8888:
    case VYR_PIXELFORMAT_RGBX8888:
      *order = PixelOrder::kRGBA;
      return true;
    case VYR_PIXELFORMAT_BGRA8888:
    case VYR_PIXELFORMAT_BGRX8888:
      *order = PixelOrder::kBGRA;
      return true;
    default:
      return false;
  }
}

bool ConvertToRGB(const YUVPlanes &from, int width, int height, VYR_PixelFormat format, PixelOrder order, uint8_t *to,
                  int pitch, YUVConversionType type) {
  // A line of pixels, one of luma and two of chroma.
  OwnedMemory<uint8_t> lines(static_cast<uint8_t *>(VYR_AllocateMemory(size_t(width) * 6 + 2)));
  // For a width of 5 the block has 32 bytes: pixels at 0, luma at 20, u at 25 and v at 28, with 3
  // bytes for each chroma line. The pixels come first, so they start where the allocation does.
  if (!lines) return false;
  auto *pixels = reinterpret_cast<uint32_t *>(lines.Get());
  uint8_t *luma_line = lines.Get() + size_t(width) * 4, *u_line = luma_line + width, *v_line = u_line + (width + 1) / 2;
  // Formats of 32 bits are written straight into the destination; the other two pass through the
  // line of pixels.
  bool direct = format != VYR_PIXELFORMAT_RGB565 && format != VYR_PIXELFORMAT_RGB24;
  // These outlive a turn of the loop: an odd row of a planar frame uses the chroma pointers that
  // the even row above it has set.
  const uint8_t *u = nullptr, *v = nullptr;
  for (int y = 0; y < height; ++y, to += pitch) {
    const uint8_t *luma = OneLine(from.y + ptrdiff_t(y) * from.y_stride, from.y_step, luma_line, width);
    if (from.packed || y % 2 == 0) {
      ptrdiff_t offset = ptrdiff_t(from.ChromaRow(y)) * from.uv_stride;
      u = from.u + offset, v = from.v + offset;
      // Packed chroma lies 4 bytes apart, a distance the wide loop of YUVRowToRGB can't take, so
      // it is gathered and passed with step 1. Planar chroma has step 1 or 2 here and is read
      // where it lies.
      if (from.packed) {
        u = OneLine(u, from.uv_step, u_line, (width + 1) / 2);
        v = OneLine(v, from.uv_step, v_line, (width + 1) / 2);
      }
    }
    YUVRowToRGB(luma, u, v, from.packed ? 1 : from.uv_step, direct ? reinterpret_cast<uint32_t *>(to) : pixels, width,
                order, type);
    if (format == VYR_PIXELFORMAT_RGB565) PackRGB565(pixels, reinterpret_cast<uint16_t *>(to), width);
    if (format == VYR_PIXELFORMAT_RGB24) PackRGB24(pixels, to, width);
  }
  return true;
}

// Whether all pixels lie where the loops may take them as words.
bool AreWords(VYR_PixelFormat format, const void *pixels, int pitch) {
  // The lowest set bit of the pixel size is the alignment needed: 4 bytes give 4, 2 give 2, and
  // the 3 of RGB24 give 1, which suits any address.
  const uintptr_t bytes = BytesOf(format), word = bytes & -bytes;
  // Joining address and pitch by OR tests both at once. If neither has a bit below the word size,
  // the start of each row is aligned too.
  return (reinterpret_cast<uintptr_t>(pixels) | uintptr_t(pitch)) % word == 0;
}

// Whether red, green and blue mean the same light in both.
bool SameColors(VYR_Colorspace a, VYR_Colorspace b) {
  // Matrix and range are left out, since the YUV factors have already dealt with them.
  return ColorspaceTransfer(a) == ColorspaceTransfer(b) && ColorspacePrimaries(a) == ColorspacePrimaries(b);
}

}  // namespace

bool VYR_ConvertPixels_YUV_to_RGB(int width, int height, VYR_PixelFormat source_format,
                                  VYR_Colorspace source_colorspace, VYR_PropertiesID, const void *source,
                                  int source_pitch, VYR_PixelFormat format, VYR_Colorspace colorspace,
                                  VYR_PropertiesID properties, void *destination, int pitch) {
  YUVPlanes from;
  YUVConversionType type;
  if (!DescribeYUV(width, height, source_format, source, source_pitch, &from) ||
      !VYR_GetYUVConversionType(source_format, source_colorspace, height, &type)) {
    return false;
  }
  auto *to = static_cast<uint8_t *>(destination);
  bool deep = source_format == VYR_PIXELFORMAT_P010;
  PixelOrder order;
  // The loop for P010 doesn't touch transfer or primaries, so it may write to the destination only
  // if they agree.
  if (deep && format == VYR_PIXELFORMAT_XBGR2101010 && SameColors(source_colorspace, colorspace))
    return ConvertP010ToRGB(from, to, pitch, width, height, type), true;
  if (!deep && FindOrder(format, &order) && AreWords(format, to, pitch))
    return ConvertToRGB(from, width, height, format, order, to, pitch, type);

  // The temporary picture has no gaps between rows, hence the pitch of 4 * width in the calls
  // below.
  OwnedMemory<uint8_t> frame(AllocateFrame(width, height));
  if (!frame) return false;
  if (deep)
    ConvertP010ToRGB(from, frame.Get(), 4 * width, width, height, type);
  else if (!ConvertToRGB(from, width, height, VYR_PIXELFORMAT_ARGB8888, PixelOrder::kARGB, frame.Get(), 4 * width,
                         type))
    return false;
  // The picture from P010 still has the light of the source and is passed on with that colour
  // space; the 8-bit one is passed on as sRGB.
  return VYR_ConvertPixelsAndColorspace(width, height, deep ? VYR_PIXELFORMAT_XBGR2101010 : VYR_PIXELFORMAT_ARGB8888,
                                        deep ? source_colorspace : VYR_COLORSPACE_SRGB, 0, frame.Get(), 4 * width,
                                        format, colorspace, properties, destination, pitch);
}

// Needs 32-bit pixels with red in bits 16 to 23, aligned as words. Luma is made for each row;
// chroma comes from the means of 2 x 2 pixels in planar frames and of two neighbours in packed
// ones.
static bool ConvertFromRGB(int width, int height, const uint8_t *from, int from_pitch, VYR_PixelFormat format,
                           void *pixels, int pitch, YUVConversionType type) {
  YUVPlanes to;
  if (!DescribeYUV(width, height, format, pixels, pitch, &to)) {
    return VYR_SetError("Unsupported YUV destination format: %s", VYR_GetPixelFormatName(format));
  }
  int groups = (width + 1) / 2;
  // Two pixels take 4 bytes, and an odd last pixel takes a whole group: a width of 5 needs 12
  // bytes. With a smaller pitch one row would run into the next.
  if (to.packed && pitch < 4 * groups) {
    return VYR_SetError("Destination pitch is too small, expected at least %d", 4 * groups);
  }
  // The means of 2 x 2 pixels, luma, and chroma.
  OwnedMemory<uint8_t> lines(static_cast<uint8_t *>(VYR_AllocateMemory(size_t(groups) * 8)));
  if (!lines) return false;
  auto *means = reinterpret_cast<uint32_t *>(lines.Get());
  // The parts fill the block exactly. With 3 groups the means take bytes 0 to 11, luma 12 to 17, u
  // 18 to 20 and v 21 to 23.
  uint8_t *luma_line = lines.Get() + 4 * size_t(groups), *u = luma_line + 2 * size_t(groups), *v = u + groups;
  auto row = [&](int y) { return reinterpret_cast<const uint32_t *>(from + ptrdiff_t(y) * from_pitch); };
  for (int y = 0; y < height; ++y) {
    uint8_t *luma = to.y + ptrdiff_t(y) * to.y_stride;
    RGBRowToSamples(row(y), to.packed ? luma_line : luma, width, Sample::kY, type);
    // The last group of an odd width has a second luma sample, which repeats the last pixel. There
    // is room, as the line holds 2 * groups samples.
    if (to.packed && width % 2) luma_line[width] = luma_line[width - 1];
    if (to.packed) ScatterSamples(luma_line, luma, to.y_step, 2 * groups);
    // The even row above has already written the chroma for this one.
    if (!to.packed && y % 2) continue;
    // The same row is given twice where there is no partner: in packed frames, whose rows have
    // their own chroma, and for the last row of an odd height.
    HalveRGBRows(row(y), row(to.packed || y + 1 == height ? y : y + 1), means, width);
    RGBRowToSamples(means, u, groups, Sample::kU, type);
    RGBRowToSamples(means, v, groups, Sample::kV, type);
    WriteChroma(to, y, u, v, groups);
  }
  return true;
}

bool VYR_ConvertPixels_RGB_to_YUV(int width, int height, VYR_PixelFormat source_format,
                                  VYR_Colorspace source_colorspace, VYR_PropertiesID source_properties,
                                  const void *source, int source_pitch, VYR_PixelFormat format,
                                  VYR_Colorspace colorspace, VYR_PropertiesID, void *destination, int pitch) {
  YUVConversionType type;
  if (!VYR_GetYUVConversionType(format, colorspace, height, &type)) return false;
  bool deep = format == VYR_PIXELFORMAT_P010;
  // The 8-bit loop ignores the top byte, so ARGB and XRGB are equally good as they are.
  bool ready = deep ? source_format == VYR_PIXELFORMAT_XBGR2101010 && SameColors(source_colorspace, colorspace)
                    : source_format == VYR_PIXELFORMAT_ARGB8888 || source_format == VYR_PIXELFORMAT_XRGB8888;
  ready = ready && AreWords(source_format, source, source_pitch);
  // Declared outside the branch because source may point into it until the conversion is done.
  OwnedMemory<uint8_t> frame;
  if (!ready) {
    frame.Reset(AllocateFrame(width, height));
    if (!frame ||
        !VYR_ConvertPixelsAndColorspace(width, height, source_format, source_colorspace, source_properties, source,
                                        source_pitch, deep ? VYR_PIXELFORMAT_XBGR2101010 : VYR_PIXELFORMAT_XRGB8888,
                                        deep ? colorspace : VYR_COLORSPACE_SRGB, 0, frame.Get(), 4 * width)) {
      return false;
    }
    source = frame.Get();
    source_pitch = 4 * width;
  }
  auto *from = static_cast<const uint8_t *>(source);
  if (!deep) return ConvertFromRGB(width, height, from, source_pitch, format, destination, pitch, type);
  YUVPlanes to;
  if (!DescribeYUV(width, height, format, destination, pitch, &to)) return false;
  ConvertRGBToP010(from, source_pitch, to, width, height, type);
  return true;
}
