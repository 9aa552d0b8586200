// Files of every kind. Those in pictures/ were written by other programs and all hold the same picture of 5 x 3 pixels.
#include <control.h>
#include <vyr3_image.h>

#include <cstdlib>
#include <filesystem>

#include "failing_stream.h"
#include "tests/pixels/pictures.h"
#include "tests/sweep.h"

namespace {
struct File {
  // The type is the file's extension without its dot, as the typed loader is given it.
  std::string name, type;
  std::vector<uint8_t> bytes;
  VYR_IOStream *Open() const { return VYR_IOFromConstMem(bytes.data(), bytes.size()); }
};
}  // namespace

// The path is relative, so the tests depend on the working directory. TIFF files are left out
// where their library can't be opened.
static std::vector<File> Files() {
  std::vector<File> files;
  for (auto &entry : std::filesystem::directory_iterator("image/pictures")) {
    if (entry.path().extension() == ".tif" && CountOpens("tiff.library") < 1) continue;
    size_t size = 0;
    void *data = VYR_LoadFile(entry.path().c_str(), &size);
    auto *bytes = static_cast<uint8_t *>(data);
    // The bytes are copied before the loaded block is freed. A file without an extension would
    // make substr(1) throw.
    files.push_back({entry.path().filename(), entry.path().extension().string().substr(1), {bytes, bytes + size}});
    VYR_FreeMemory(data);
  }
  // Tests that loop over too few files would pass without having tried much.
  EXPECT_GE(files.size(), 18u);
  return files;
}

using Color = std::array<uint8_t, 4>;
static Color At(VYR_Surface *surface, int x, int y) {
  Color color;
  EXPECT_TRUE(VYR_ReadSurfacePixel(surface, x, y, &color[0], &color[1], &color[2], &color[3])) << VYR_GetError();
  return color;
}
// The colours follow from the place alone: at 3, 1 the index is ((5 + 3) * 5 + 1) % 8 = 1, which
// is white. LoadAndDraw relies on that pixel.
static Color Expected(int x, int y) {
  static constexpr Color kColors[] = {{0, 0, 0, 255},   {255, 255, 255, 255}, {255, 0, 0, 255},   {0, 255, 0, 255},
                                      {0, 0, 255, 255}, {255, 255, 0, 255},   {255, 0, 255, 255}, {0, 255, 255, 255}};
  return kColors[((y * 5 + x) * 5 + y) % 8];
}

// Whatever its format, a loaded picture can be drawn, faded and tinted.
TEST(Formats, LoadAndDraw) {
  // It is as wide as the widest picture, the padded one of 16 pixels.
  Picture screen = Empty(16, 3, VYR_PIXELFORMAT_XRGB8888);
  VYR_Renderer *renderer = VYR_CreateSoftwareRenderer(screen.get());
  ASSERT_TRUE(renderer);
  for (const File &file : Files()) {
    SCOPED_TRACE(file.name);
    // A loader must count from where the stream stands when it is called. One that seeks to places
    // counted from the stream's start would read 7 bytes too early.
    std::vector<uint8_t> archive(7);  // in which the file lies
    archive.insert(archive.end(), file.bytes.begin(), file.bytes.end());
    VYR_IOStream *stream = VYR_IOFromConstMem(archive.data(), archive.size());
    VYR_SeekIO(stream, 7, VYR_IO_SEEK_START);
    Picture picture(IMG_LoadTypedFromStream(stream, true, file.type.c_str()));
    ASSERT_TRUE(picture) << VYR_GetError();
    ASSERT_EQ(picture->h, 3);
    ASSERT_EQ(picture->w, file.type == "lbm" ? 16 : 5);  // IFF rows are padded, and so are their surfaces
    // JPEG loses a little, so it may be off by 2; all others must match exactly.
    for (int y = 0; y < 3; ++y)
      for (int x = 0; x < 5; ++x)
        for (int i = 0; i < 4; ++i)
          ASSERT_NEAR(At(picture.get(), x, y)[i], Expected(x, y)[i], file.type == "jpg" ? 2 : 0) << x << "," << y;

    VYR_Texture *texture = VYR_CreateTextureFromSurface(renderer, picture.get());
    ASSERT_TRUE(texture) << VYR_GetError();
    VYR_SetTextureBlendMode(texture, VYR_BLEND_ALPHA);
    // The white pixel keeps 255 * 128 / 255 = 128 of red and blue over the black that the screen
    // is cleared to, and the colour modulation takes away its green.
    VYR_SetTextureAlphaMod(texture, 128);
    VYR_SetTextureColorMod(texture, 255, 0, 255);
    VYR_SetRenderDrawColor(renderer, 0, 0, 0, 255);
    VYR_RenderClear(renderer);
    VYR_FRect place = {0, 0, float(picture->w), 3};
    ASSERT_TRUE(VYR_RenderTexture(renderer, texture, nullptr, &place)) << VYR_GetError();
    // Drawing may still be queued, and the screen's pixels are read directly below.
    VYR_FlushRenderer(renderer);
    Color white = At(screen.get(), 3, 1);  // half of its red and blue
    EXPECT_NEAR(white[0], 128, 1);
    EXPECT_EQ(white[1], 0);
    EXPECT_NEAR(white[2], 128, 1);
    VYR_DestroyTexture(texture);
  }
  VYR_DestroyRenderer(renderer);
}

// What the files that other programs write don't show.
TEST(Formats, KeepTheirRules) {
  struct Case {
    const char *type;
    std::string bytes;
    // If set, it must be the whole message, and the fields behind it aren't used.
    const char *error;  // or null, and the colour of a pixel
    int x, y;
    Color color;
  };
  using namespace std::string_literals;
  // The s suffix keeps zero bytes; without it these strings would end at the first one.
  const std::string tga = "\0\1\1\0\0\2\0\40\0\0\0\0\3\0\1\0\10\40"s, palette = "\1\2\3\377\4\5\6\0"s;
  // This one stops inside the BMHD chunk. Each case adds the number of planes and the kind of
  // mask, and then rest, or a part of it, fills the chunk up.
  const std::string iff = "FORM\0\0\0\0ILBMBMHD\0\0\0\24\0\20\0\1\0\0\0\0"s, rest = "\0\0\0\0\0\0\0\0\0\0"s;
  const std::string xpm = "/* XPM */\n{\"2 1 2 1\",\n\"a c None\",\n\"b s name m #F00 c blue\",\n\"ba\"};\n";
  // Greys are stretched to 255: 7 of 15 gives 7 * 255 / 15 = 119. In P1 and P4 a 1 is black;
  // digits may touch, and the ninth pixel of a P4 row is the top bit of its second byte. An XV
  // byte holds three bits of red, three of green and two of blue, so E0 is pure red.
  const Case kCases[] = {
      {"pnm", "P2 # grey\n2 1 15\n15 7", nullptr, 1, 0, {119, 119, 119, 255}},  // no line end at the end
      {"pnm", "P1\n3 1\n01 0\n", nullptr, 1, 0, {0, 0, 0, 255}},
      {"pnm", "P4\n9 1\n\xFF\x80", nullptr, 8, 0, {0, 0, 0, 255}},
      {"pnm", "P5 1 1 65535\n\0\0"s, "unsupported PNM format"},
      {"pnm", "P6 1 1 255", "unsupported PNM format"},
      {"pnm", "P6 9 9 255\n123", "file truncated"},
      {"pnm", "P5 0 1 255\n1", "Unable to read image width and height"},
      {"tga", tga + palette + "\0\1\0"s, nullptr, 0, 0, {3, 2, 1, 255}},
      {"tga", tga + palette + "\0\1\0"s, nullptr, 1, 0, {6, 5, 4, 0}},  // the colour key
      {"tga", tga + palette + "\0\1"s, "Error reading TGA data"},
      {"tga", "\0\0\2\0\0\0\0\0\0\0\0\0\1\0\1\0\40\40abc\0"s, nullptr, 0, 0, {'c', 'b', 'a', 255}},  // no alpha at all
      {"tga", "\0\0\2\0\0\0\0\0\0\0\0\0\1\0\1\0\20\60ab"s, "Unsupported TGA format"},  // from right to left
      {"xpm", xpm, nullptr, 0, 0, {0, 0, 255, 255}},  // "m" is for screens without colours
      {"xpm", xpm, nullptr, 1, 0, {0, 0, 0, 0}},
      {"xpm", "/* XPM */ \"1 1 1 2\" \"a\" \"aa\"  ", "colour parse error"},  // once read behind the string
      {"xpm", "/* XPM */ \"1 1 1 1\" \"a c red\" \"a\"", "Premature end of data"},
      {"xpm", "/* XPM */ \"1 1 1 0\"", "Invalid format description"},
      {"xv", "P7 332\r\n#END_OF_COMMENTS\r\n1 1 255\r\n\xE0", nullptr, 0, 0, {255, 0, 0, 255}},
      {"xv", "P7 332\n#BUILTIN:UNKNOWN\n#END_OF_COMMENTS\n1 1\n1", "Unsupported image format"},
      {"qoi", "qoif\0\0\0\1\0\0\0\1\4\2\300\0\0\0\0\0\0\0\1"s, "Couldn't parse QOI image"},
      {"qoi", "qoif\0\0\0\3\0\0\0\1\4\0\376\1\2\3\0\0\0\0\0\0\0\1"s, nullptr, 2, 0, {1, 2, 3, 255}},  // cut short
      {"qoi", "qoif\0\0N\40\0\0N\40\4\0\300\0\0\0\0\0\0\0\1"s, "Couldn't parse QOI image"},           // too large
      {"xcf", "gimp xcf v007\0\0\0\0\1\0\0\0\1\0\0\0\1\0\0\0\372"s, "Unsupported Gimp precision (250)"},
      // A plane and its mask; bit 1 stays the colour whatever the mask says.
      {"lbm",
       iff + "\1\1" + rest + "CMAP\0\0\0\6\1\2\3\4\5\6BODY\0\0\0\4\200\0\377\377"s,
       nullptr,
       0,
       0,
       {4, 5, 6, 255}},
      {"lbm", iff + "\1\2" + rest + "CMAP\0\0\0\6\1\2\3\4\5\6BODY\0\0\0\2\200\0"s, nullptr, 1, 0, {1, 2, 3, 0}},
      {"lbm", iff + "\1\0"s + rest + "BODY\0\0\0\2\200\0"s, nullptr, 0, 0, {255, 255, 255, 255}},  // no colours: greys
      // Bytes of an odd width, packed: 128 means nothing, and rows end at even places.
      {"lbm",
       "FORM\0\0\0\0PBM BMHD\0\0\0\24\0\3\0\2\0\0\0\0\10\0\1"s + rest.substr(1) +
           "CMAP\0\0\0\6\1\2\3\4\5\6BODY\0\0\0\10\200\3\0\0\0\0\375\1"s,
       nullptr,
       0,
       1,
       {4, 5, 6, 255}},
      {"lbm", iff + "\11\0"s + rest + "BODY\0\0\0\2\200\0"s, "LBM: invalid number of bitplanes (9)"},
      {"lbm", iff + "\7\0"s + rest + "CAMG\0\0\0\4\0\0\10\0BODY\0\0\0\2"s, "invalid number of bitplanes for HAM"},
      {"lbm", iff + "\1\0"s + rest + "CMAP\0\0\3\1"s, "colormap size is too large"},
  };
  for (const Case &test : kCases) {
    SCOPED_TRACE(std::string(test.type) + " " + test.bytes.substr(0, 60));
    VYR_IOStream *stream = VYR_IOFromConstMem(test.bytes.data(), test.bytes.size());
    // The stream stays open, so that its place can be looked at after a failure.
    Picture picture(IMG_LoadTypedFromStream(stream, false, test.type));
    if (test.error) {
      EXPECT_FALSE(picture);
      EXPECT_STREQ(VYR_GetError(), test.error);
      // A refused stream must be back where it began, so that the caller can try something else
      // with it.
      EXPECT_EQ(VYR_TellIO(stream), 0);
    } else if (picture) {
      Color color = At(picture.get(), test.x, test.y);
      // A keyed pixel still has its colour's own alpha, so the key is compared by hand. The value
      // is a byte of the first row: cases that expect a colour key must have y = 0 and one byte a
      // pixel.
      uint32_t key, value = static_cast<uint8_t *>(picture->pixels)[test.x];
      if (VYR_SurfaceHasColorKey(picture.get()) && VYR_GetSurfaceColorKey(picture.get(), &key) && key == value)
        color[3] = 0;
      EXPECT_EQ(color, test.color);
    } else {
      ADD_FAILURE() << VYR_GetError();
    }
    VYR_CloseIO(stream);
  }
}

// A stream that fails isn't a file that ends early: JPEG files once gave what there was.
TEST(Formats, AFailingStreamGivesNoPicture) {
  for (const File &file : Files()) {
    // The stream still tells the full size, but reads that go beyond three quarters of it report
    // an error instead of an end.
    FailingFile failing = {file.bytes, file.bytes.size() * 3 / 4};
    VYR_IOStream *stream = Open(failing);
    EXPECT_FALSE(Picture(IMG_LoadTypedFromStream(stream, true, file.type.c_str()))) << file.name;
    EXPECT_STRNE(VYR_GetError(), "");
    FailingFile dead = {file.bytes, 0};
    // No type is given here, so the loader has to find it from bytes that it can't read.
    EXPECT_FALSE(Picture(IMG_LoadFromStream(Open(dead), true))) << file.name;
    EXPECT_STREQ(VYR_GetError(), "Error reading from datastream");  // and not "Unsupported image format"
  }
}

// A file of ten fields. Behind them come 4 bytes, and then the rest, from byte 134 on.
static std::string TIFFFile(const std::array<std::pair<uint16_t, uint16_t>, 10> &fields, const std::string &rest) {
  using namespace std::string_literals;
  // The header takes 8 bytes, the number of fields 2, the ten fields 120 and the 4 zeros end the
  // list: 134 in all. Numbers are stored with the low byte first, and fields must come in rising
  // order of their tags.
  std::string file = "II*\0\10\0\0\0\12\0"s;
  for (auto [tag, value] : fields) {
    // Tag 258 is the bits of a sample. A value above 32 can't be that, so it is taken as the
    // offset of four such numbers.
    const char count = tag == 258 && value > 32 ? 4 : 1;  // bits of four samples lie elsewhere
    file += {char(tag), char(tag >> 8), 3, 0, count, 0, 0, 0, char(value), char(value >> 8), 0, 0};
  }
  return file + "\0\0\0\0"s + rest;
}

// One pixel of four bytes; kind says what the fourth is.
static std::string TIFFPixel(uint8_t kind, const std::string &pixel) {
  using namespace std::string_literals;
  // The four sample sizes, 8 bits each, lie at 134 and take 8 bytes, so the pixel follows at 142,
  // the value of tag 273. Moving either one means changing its offset too.
  return TIFFFile(
      {{{256, 1}, {257, 1}, {258, 134}, {259, 1}, {262, 2}, {273, 142}, {277, 4}, {278, 1}, {279, 4}, {338, kind}}},
      "\10\0\10\0\10\0\10\0"s + pixel);
}

// Colours were once multiplied by alpha and divided again: little was left of them where alpha is low.
TEST(Formats, TIFFKeepsTransparentColors) {
  if (CountOpens("tiff.library") < 1) GTEST_SKIP() << "without tiff.library";
  constexpr uint8_t kUnspecified = 0, kAlphaInColors = 1, kAlpha = 2;
  const struct {
    uint8_t kind;
    std::string pixel;
    // Only colours that were stored multiplied by alpha are divided: with an alpha of 20, 10
    // becomes 10 * 255 / 20 = 128 and 5 becomes 64. The others must come out as they lie in the
    // file. At an alpha of 3, going there and back in whole bytes would turn 200 into 2 and then
    // into 170.
    Color color;
  } kCases[] = {{kUnspecified, "\310\144\62\3", {200, 100, 50, 3}},
                {kAlphaInColors, "\12\5\24\24", {128, 64, 255, 20}},
                {kAlpha, "\310\144\62\3", {200, 100, 50, 3}}};
  for (const auto &test : kCases) {
    const std::string file = TIFFPixel(test.kind, test.pixel);
    Picture picture(IMG_LoadFromStream(VYR_IOFromConstMem(file.data(), file.size()), true));
    ASSERT_TRUE(picture) << VYR_GetError();
    EXPECT_EQ(At(picture.get(), 0, 0), test.color) << int(test.kind);
  }
}

// Blank pages take few bytes, and large ones were once refused. None is really read here: there is no memory for it.
TEST(Formats, TIFFMayHoldLargeBlankPages) {
  if (CountOpens("tiff.library") < 1) GTEST_SKIP() << "without tiff.library";
  // All pages come from 8000 packed bytes. The first unpacks to 877 * 9921 bytes, about 1090 times
  // as many, and must get as far as asking for memory, which the message shows. The others would
  // need about 8700 and 14000 times as many and are refused with another message.
  const struct {
    uint16_t width, height, bits;
    const char *error;
  } kCases[] = {{7016, 9921, 1, "Out of memory"},  // A3, of 600 dots an inch
                {7016, 9921, 8, "TIFF loading error"},
                {30000, 30000, 1, "TIFF loading error"}};
  // Everything has to be given back before the memory functions change, so that no block is
  // released by a function that doesn't belong to the one that made it.
  VYR_Quit();
  VYR_AllocateFunction allocate;
  VYR_AllocateZeroedFunction allocate_zeroed;
  VYR_ReallocateFunction reallocate;
  VYR_FreeFunction release;
  VYR_GetOriginalMemoryFunctions(&allocate, &allocate_zeroed, &reallocate, &release);
  // That is 134 million bytes. The first page has 69.6 million pixels, so at four bytes a pixel it
  // would take 278 million.
  constexpr size_t kMost = 1 << 27;
  // The lambdas capture nothing, which lets them be passed as plain function pointers. They can
  // use kMost only because it is a constant.
  VYR_SetMemoryFunctions([](size_t size) { return size > kMost ? nullptr : malloc(size); },
                         [](size_t count, size_t size) { return count * size > kMost ? nullptr : calloc(count, size); },
                         realloc, free);
  for (const auto &test : kCases) {
    // The whole page is one strip: tag 278 gives it all rows, and its data starts at 134, right
    // behind the fields.
    const std::string file = TIFFFile({{{256, test.width},
                                        {257, test.height},
                                        {258, test.bits},
                                        {259, 8},
                                        {262, 1},
                                        {273, 134},
                                        {274, 1},
                                        {277, 1},
                                        {278, test.height},
                                        {279, 8000}}},
                                      std::string(8000, 0));
    EXPECT_FALSE(Picture(IMG_LoadFromStream(VYR_IOFromConstMem(file.data(), file.size()), true)));
    EXPECT_STREQ(VYR_GetError(), test.error) << test.width << " " << test.bits;
  }
  // Again everything goes before the functions are exchanged. Later tests need the old ones, so
  // the checks above are such that don't leave the test early.
  VYR_Quit();
  VYR_SetMemoryFunctions(allocate, allocate_zeroed, reallocate, release);
}

TEST(Formats, ReadXPMFromTheApplication) {
  // The first line gives the width, the height, the number of colours and the characters for a
  // pixel. The row has two whole pixels and half of a third, and the picture must load all the
  // same. Colours of 16 bits a channel keep the high byte, and "darkb" must give 0, 0, 139. The
  // lines are arrays because the functions take char pointers that aren't const.
  char lines[][20] = {"3 1 2 2", "aa c #FFFF0000FFFF", "bb c darkb", "bbaa?"};  // the last row is too short
  char *xpm[] = {lines[0], lines[1], lines[2], lines[3]};
  // Both readers must agree on the colours; one gives numbers into a palette and the other the
  // colours themselves.
  for (auto read : {IMG_ReadXPMFromArray, IMG_ReadXPMFromArrayToARGB}) {
    Picture picture(read(xpm));
    ASSERT_TRUE(picture) << VYR_GetError();
    EXPECT_EQ(picture->format, read == IMG_ReadXPMFromArray ? VYR_PIXELFORMAT_INDEX8 : VYR_PIXELFORMAT_ARGB8888);
    EXPECT_EQ(At(picture.get(), 0, 0), (Color{0, 0, 139, 255}));
    EXPECT_EQ(At(picture.get(), 1, 0), (Color{255, 0, 255, 255}));
  }
  EXPECT_FALSE(IMG_ReadXPMFromArray(nullptr));
  EXPECT_STREQ(VYR_GetError(), "array is NULL");
}

// VYR_FUZZ_SECONDS=60 makes a longer run of it.
TEST(Formats, DamageGivesAnErrorOrAPicture) {
  const std::vector<File> files = Files();
  const char *seconds = getenv("VYR_FUZZ_SECONDS");
  const uint64_t end = VYR_GetTicks() + (seconds ? atoi(seconds) * 1000 : 500);
  // Without the variable the seed is fixed, so an ordinary run does the same damage in the same
  // order, and only its length depends on the machine.
  std::mt19937 random(seconds ? std::random_device()() : 1);
  int loaded = 0, refused = 0;
  // Slow machines still do 50 rounds, so that the two counts at the end mean something.
  while (VYR_GetTicks() < end || loaded + refused < 50) {
    File file = files[random() % files.size()];
    // This makes one to four changes.
    for (int i = random() % 4; i >= 0; --i) {
      // Half of the places lie in the first 64 bytes, where headers are. Cutting leaves at + 1
      // bytes, so the file doesn't become empty and the remainder here has no zero divisor.
      size_t at = random() % std::min(file.bytes.size(), random() % 2 ? 64 : file.bytes.size());
      if (random() % 8 == 0)
        file.bytes.resize(at + 1);
      else
        file.bytes[at] = random() % 2 ? uint8_t(random()) : file.bytes[at] ^ uint8_t(1 << random() % 8);
    }
    // An old message would otherwise pass for one that this file caused.
    VYR_ClearError();
    VYR_IOStream *stream = file.Open();
    Picture picture(IMG_LoadTypedFromStream(stream, false, file.type.c_str()));
    // A refusal needs both a message and a stream that is back at its start.
    ASSERT_TRUE(picture || (*VYR_GetError() && VYR_TellIO(stream) == 0)) << file.name;
    VYR_CloseIO(stream);
    ++(picture ? loaded : refused);
  }
  // If either count were zero, the damage would be too heavy or too light to test both ways out.
  EXPECT_GT(loaded, 0);
  EXPECT_GT(refused, 0);
}

TEST(Formats, SurviveEveryLackOfMemory) {
  for (const File &file : Files()) {
    SCOPED_TRACE(file.name);
    // The function must leave nothing behind whichever allocation fails. The loader is told to
    // close the stream, so only the picture is destroyed here, and the result tells whether the
    // loading worked.
    SweepAllocations([&file] {
      VYR_IOStream *stream = file.Open();
      VYR_Surface *picture = stream ? IMG_LoadTypedFromStream(stream, true, file.type.c_str()) : nullptr;
      VYR_DestroySurface(picture);
      return picture != nullptr;
    });
  }
}
