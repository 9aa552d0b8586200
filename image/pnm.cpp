// PBM, PGM and PPM, as text and as bytes, for reading. Any thread; a stream belongs to one at a time.
#include <algorithm>

#include "base/characters.h"
#include "format.h"
#include "picture.h"

// Reads the six PNM kinds, told apart by the digit behind the P. Load takes the header number by
// number, makes a surface and fills it row by row through one of four readers, which share the
// BlockReader's place in the stream. Bits and greys become palette indices, colours RGB24. Each
// row is read whole before its samples are stretched to 0 to 255.
bool IMG_IsPNM(VYR_IOStream *source) {
  return NextBytesAre<2>(source,
                         [](const uint8_t *start) { return start[0] == 'P' && start[1] >= '1' && start[1] <= '6'; });
}

// The character read last goes in, and the first one that is neither space nor comment comes out,
// or 0 at the end of the stream.
static void SkipSpace(BlockReader &in, int *character) {
  while (IsSpace(*character) || *character == '#') {
    bool comment = *character == '#';
    while (comment && !in.AtEnd() && *character != '\n' && *character != '\r') *character = in.Get8();
    *character = in.AtEnd() ? 0 : in.Get8();
  }
}

// The next number, and the character behind it; -1 when there is none, or when it is too large.
static int ReadNumber(BlockReader &in) {
  // Starting from a space makes SkipSpace read the first real character.
  int character = ' ';
  SkipSpace(in, &character);
  if (!IsDigit(character)) return -1;
  int value = 0;
  for (; IsDigit(character); character = in.AtEnd() ? 0 : in.Get8()) {
    // The largest value let through gives 214748363 * 10 + 9 = 2147483639, which still fits an
    // int.
    if (value > 214748363) return -1;
    value = value * 10 + character - '0';
  }
  return value;
}

static bool ReadText(BlockReader &in, uint8_t *row, int count, int most) {
  for (int i = 0; i < count; ++i) {
    int value = ReadNumber(in);
    if (value < 0) return false;
    row[i] = uint8_t(std::min(value, most));
  }
  return true;
}
static bool ReadTextBits(BlockReader &in, uint8_t *row, int width) {
  for (int x = 0; x < width;) {
    // Digits need no space between them: "0110" is four pixels. Anything else is passed over.
    int character = in.Get8();
    if (in.Failed()) return false;
    if (character == '0' || character == '1') row[x++] = uint8_t(character - '0');
  }
  return true;
}
static bool ReadBits(BlockReader &in, uint8_t *row, int width) {
  for (int x = 0, bits = 0; x < width; ++x, bits <<= 1) {
    // Each row starts on a new byte, so a width of 10 takes two bytes and drops the last six bits.
    if (x % 8 == 0) bits = in.Get8();
    row[x] = bits >> 7 & 1;
  }
  return !in.Failed();
}

static bool Load(VYR_IOStream *source, BlockReader &in, OwnedSurface &surface) {
  in.Get8();
  const int digit = in.Get8() - '0', kind = digit > 3 ? digit - 3 : digit;  // 1: bits, 2: grey, 3: colours
  const bool text = digit <= 3;
  if (digit < 1 || digit > 6) return VYR_SetError("unsupported PNM format");
  int width = ReadNumber(in), height = ReadNumber(in);
  if (width < 1 || height < 1) return VYR_SetError("Unable to read image width and height");
  // Bit pictures have no maximum in their header. 255 keeps the scaling below away from their
  // indices 0 and 1.
  int most = kind == 1 ? 255 : ReadNumber(in);
  if (most < 1 || most > 255 || in.AtEnd()) return VYR_SetError("unsupported PNM format");
  const int samples = kind == 3 ? 3 : 1;
  // Multiplied as double, since the product may not fit an int. Digit 4 packs 8 samples into a
  // byte.
  if (!CanHold(source, double(width) * height * samples, digit == 4 ? 8 : 1)) return VYR_SetError("file truncated");

  surface.Reset(VYR_CreateSurface(width, height, kind == 3 ? VYR_PIXELFORMAT_RGB24 : VYR_PIXELFORMAT_INDEX8));
  if (!surface) return VYR_SetOutOfMemoryError();
  static constexpr VYR_Color kPaperAndInk[] = {{255, 255, 255, 255}, {0, 0, 0, 255}};
  if (kind == 1 && !SetColors(surface.Get(), kPaperAndInk, 2)) return false;
  if (kind == 2 && !SetGrays(surface.Get())) return false;

  uint8_t scaled[256];
  // With a maximum of 15, a sample of 7 becomes 7 * 255 / 15 = 119. Larger samples count as the
  // maximum.
  for (int i = 0; i < 256; ++i) scaled[i] = uint8_t(std::min(i, most) * 255 / most);
  const int count = width * samples;
  for (int y = 0; y < height; ++y) {
    uint8_t *row = RowOf(surface.Get(), y);
    bool whole = digit == 1   ? ReadTextBits(in, row, width)
                 : digit == 4 ? ReadBits(in, row, width)
                 : text       ? ReadText(in, row, count, most)
                              : in.Read(row, size_t(count)) == size_t(count);
    if (!whole) return VYR_SetError("file truncated");
    for (int i = 0; most != 255 && i < count; ++i) row[i] = scaled[row[i]];
  }
  return true;
}

VYR_Surface *IMG_LoadPNMFromStream(VYR_IOStream *source) {
  return LoadPicture(source, [source](BlockReader &in, OwnedSurface &surface) { return Load(source, in, surface); });
}
const ImageFormat kPNMFormat = {"PNM", IMG_IsPNM, IMG_LoadPNMFromStream};
