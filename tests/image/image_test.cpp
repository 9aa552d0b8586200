// The image library as applications use it, with png.library and without.
#include <control.h>
#include <gtest/gtest.h>
#include <proto/exec.h>
#include <vyr3/vyr3.h>
#include <vyr3_image.h>

#include <cstring>
#include <filesystem>
#include <memory>
#include <thread>

#include "link/call.h"
#include "tests/system/temporary_folder.h"

using Picture = std::unique_ptr<VYR_Surface, void (*)(VYR_Surface *)>;
static Picture Own(VYR_Surface *surface) { return {surface, VYR_DestroySurface}; }

// Packs a pixel as 0xRRGGBBAA whatever the format of the surface, so that pictures of different
// formats can be compared: opaque red gives 0xFF0000FF, and "& 255" picks out the alpha.
static uint32_t Pixel(VYR_Surface *surface, int x, int y) {
  uint8_t r = 0, g = 0, b = 0, a = 0;
  EXPECT_TRUE(VYR_ReadSurfacePixel(surface, x, y, &r, &g, &b, &a));
  return uint32_t(r) << 24 | g << 16 | b << 8 | a;
}
// Compares sizes and colours, not formats, so an indexed picture can equal one in true colour. The
// ASSERT macros return from this function alone: after a mismatch the calling test goes on.
static void ExpectSame(VYR_Surface *a, VYR_Surface *b, const std::string &what) {
  ASSERT_TRUE(a && b) << what << ": " << VYR_GetError();
  ASSERT_TRUE(a->w == b->w && a->h == b->h) << what;
  for (int y = 0; y < a->h; ++y)
    for (int x = 0; x < a->w; ++x) ASSERT_EQ(Pixel(a, x, y), Pixel(b, x, y)) << what << " " << x << "," << y;
}

// Both codecs read every kind of file alike, but for what only one of them keeps: 16 bits of grey.
TEST(Image, ReadsPngFilesLikeTheMainLibrary) {
  int files = 0;
  for (auto &entry : std::filesystem::directory_iterator("pixels/files")) {
    std::string file = entry.path();
    if (entry.path().extension() != ".png") continue;
    ExpectSame(Own(IMG_Load(file.c_str())).get(), Own(VYR_LoadPNG(file.c_str())).get(), file);
    ++files;
  }
  // Without a lower bound the test would also pass on a folder with no PNG files, having compared
  // nothing.
  EXPECT_GT(files, 20);
}

// The colours follow from the position, so shifted or swapped pixels show up. The odd width
// matters for 4-bit formats: 19 pixels take 9.5 bytes, so each row ends in the middle of a byte.
static Picture Sample(VYR_PixelFormat format) {
  Picture picture = Own(VYR_CreateSurface(19, 7, format));
  bool indexed =
      format == VYR_PIXELFORMAT_INDEX8 || format == VYR_PIXELFORMAT_INDEX4LSB || format == VYR_PIXELFORMAT_INDEX4MSB;
  if (indexed) {
    VYR_Palette *palette = VYR_CreateSurfacePalette(picture.get());
    for (int i = 0; i < palette->ncolors; ++i) {
      // Every third colour, beginning with 0, is partly transparent, so the alpha of the palette
      // has to survive as well. With 256 colours the products wrap around in 8 bits: colour 17
      // gets red 272 - 256 = 16.
      VYR_Color color = {uint8_t(i * 16), uint8_t(255 - i * 16), uint8_t(i * 40), uint8_t(i % 3 ? 255 : 90)};
      VYR_SetPaletteColors(palette, &color, i, 1);
    }
    // Fills whole rows with their padding. As 31 is odd, the values modulo 256 don't repeat within
    // 256 bytes.
    for (int i = 0; i < picture->h * picture->pitch; ++i) static_cast<uint8_t *>(picture->pixels)[i] = uint8_t(i * 31);
    return picture;
  }
  // The greatest values are 18 * 13 = 234 and 6 * 36 = 216, so nothing wraps. Alpha equals red,
  // which gives the formats with alpha a range from clear to nearly opaque.
  for (int y = 0; y < 7; ++y)
    for (int x = 0; x < 19; ++x)
      VYR_WriteSurfacePixel(picture.get(), x, y, uint8_t(x * 13), uint8_t(y * 36), 77, uint8_t(x * 13));
  return picture;
}

TEST(Image, SavesWhatItLoads) {
  for (VYR_PixelFormat format : {VYR_PIXELFORMAT_RGB24, VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_INDEX8,
                                 VYR_PIXELFORMAT_INDEX4LSB, VYR_PIXELFORMAT_INDEX4MSB}) {
    Picture picture = Sample(format);
    // The ending in capitals must select the PNG writer too.
    ASSERT_TRUE(IMG_Save(picture.get(), "T:sample.PNG")) << VYR_GetError();
    ExpectSame(Own(IMG_Load("T:sample.PNG")).get(), picture.get(), VYR_GetPixelFormatName(format));
  }
  Picture picture = Sample(VYR_PIXELFORMAT_RGB24);
  ASSERT_TRUE(IMG_Save(picture.get(), "T:sample.bmp"));
  ExpectSame(Own(IMG_Load("T:sample.bmp")).get(), picture.get(), "BMP");
  // The key is the colour of pixel 1,1, as 1 * 13 = 13 and 1 * 36 = 36. That pixel must come back
  // with alpha 0, while its neighbour 2,1 with red 26 stays as it was.
  VYR_SetSurfaceColorKey(picture.get(), true, VYR_MapSurfaceRGB(picture.get(), 13, 36, 77));
  ASSERT_TRUE(IMG_SavePNG(picture.get(), "T:key.png")) << VYR_GetError();
  Picture loaded = Own(IMG_Load("T:key.png"));
  EXPECT_EQ(Pixel(loaded.get(), 1, 1) & 255, 0u);
  EXPECT_EQ(Pixel(loaded.get(), 2, 1), Pixel(picture.get(), 2, 1));

  // A surface that draws from its runs has no pixels at hand until it is locked.
  Picture sprite = Sample(VYR_PIXELFORMAT_INDEX8), target = Sample(VYR_PIXELFORMAT_INDEX8);
  // Index 255 does occur in the sample: byte 33 holds 33 * 31 = 1023, which is 255 modulo 256.
  VYR_SetSurfaceColorKey(sprite.get(), true, 255);
  VYR_SetSurfaceRLE(sprite.get(), true);
  // Asking for runs is not enough, the surface has to be drawn once. The flag checked next proves
  // that the save below really starts from a surface that must be locked.
  VYR_BlitSurface(sprite.get(), nullptr, target.get(), nullptr);
  ASSERT_TRUE(sprite->flags & VYR_SURFACE_MUST_LOCK);
  ASSERT_TRUE(IMG_SavePNG(sprite.get(), "T:sprite.png")) << VYR_GetError();
  EXPECT_EQ(Pixel(Own(IMG_Load("T:sprite.png")).get(), 18, 6), Pixel(sprite.get(), 18, 6));
}

// An argument error once emptied the file that was to be replaced.
TEST(Image, KeepsAFileThatItCannotReplace) {
  Picture picture = Sample(VYR_PIXELFORMAT_RGB24);
  const char *cases[][2] = {{"T:notes.xyz", "Unsupported image format"},
                            {"T:notes.avif", "VYR_image built without AVIF save support"}};
  for (auto [file, error] : cases) {
    ASSERT_TRUE(VYR_SaveFile(file, "notes", 5));
    EXPECT_FALSE(IMG_Save(picture.get(), file));
    EXPECT_STREQ(VYR_GetError(), error);
    size_t size = 0;
    VYR_FreeMemory(VYR_LoadFile(file, &size));
    EXPECT_EQ(size, 5u) << file;
  }
  // This surface has a size but no pixels. The error must speak of that and not of the unknown
  // ending in the file name.
  Picture hollow = Own(VYR_CreateSurfaceFrom(4, 4, VYR_PIXELFORMAT_RGB24, nullptr, 0));
  EXPECT_FALSE(IMG_SavePNG(hollow.get(), "T:notes.xyz"));
  EXPECT_STREQ(VYR_GetError(), "An empty surface can't be saved");
  // A name without any ending gets a message of its own, unlike one with an ending that is
  // unknown.
  EXPECT_FALSE(IMG_Save(picture.get(), "T:notes"));
  EXPECT_STREQ(VYR_GetError(), "Couldn't determine file type");
  EXPECT_FALSE(IMG_LoadFromStream(VYR_IOFromConstMem("no picture", 10), true));
  EXPECT_STREQ(VYR_GetError(), "Unsupported image format");
}

// A full disk once took the old picture too.
TEST(Image, KeepsTheOldFileWhenTheDiskIsFull) {
  TemporaryFolder folder;
  Picture picture = Sample(VYR_PIXELFORMAT_RGB24);
  // The savers of both libraries share one signature, so all go through the same steps. The file
  // name stays the same even for those that write BMP, since only sizes and permissions are
  // checked.
  bool (*const kSavers[])(VYR_Surface *, const char *) = {VYR_SaveBMP, VYR_SavePNG, IMG_SaveBMP, IMG_SavePNG, IMG_Save};
  const std::string file = folder / "old.png", link = folder / "link.png";
  std::filesystem::create_symlink("old.png", link);
  for (auto save : kSavers) {
    ASSERT_TRUE(VYR_SaveFile(file.c_str(), "old", 3));
    // A newly made file would usually get other permissions, so the check for 0600 below fails if
    // a saver replaces the file without carrying them over.
    std::filesystem::permissions(file, std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
    // While writes fail, the save must report it and the 3 old bytes must remain. The same save
    // must then work once writes do, so a failure may leave nothing behind that blocks the next
    // attempt.
    FailCalls("Write", 1000);
    EXPECT_FALSE(save(picture.get(), file.c_str()));
    FailCalls("Write", 0);
    EXPECT_EQ(std::filesystem::file_size(file), 3u);
    EXPECT_TRUE(save(picture.get(), file.c_str())) << VYR_GetError();
    EXPECT_GT(std::filesystem::file_size(file), 3u);
    EXPECT_EQ(int(std::filesystem::status(file).permissions()), 0600);

    // Back to 3 bytes, or the size left by the save before would already satisfy the check on the
    // link's target.
    ASSERT_TRUE(VYR_SaveFile(file.c_str(), "old", 3));
    EXPECT_TRUE(save(picture.get(), link.c_str())) << VYR_GetError();  // what others see under the file's own name
    EXPECT_GT(std::filesystem::file_size(file), 3u);
  }
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.Path()), {}), 2);  // nothing else is left behind
}

// A failed load leaves the stream where it was, so that something else can try.
TEST(Image, DamagedFilesGiveAnError) {
  size_t size;
  std::unique_ptr<uint8_t, void (*)(void *)> file(static_cast<uint8_t *>(VYR_LoadFile("pixels/files/rgba8.png", &size)),
                                                  VYR_FreeMemory);
  ASSERT_TRUE(file);
  int loaded = 0;
  // Starts after the 8 bytes of the PNG signature, so that the file is still taken for a PNG. At
  // odd i one byte is damaged in a file of full length. At even i the stream ends just before the
  // damaged byte, so these rounds test files that are cut short.
  for (size_t i = 8; i < size; ++i) {
    file.get()[i] ^= 0x5A;
    VYR_IOStream *stream = VYR_IOFromConstMem(file.get(), i % 2 ? size : i);
    Picture picture = Own(IMG_LoadFromStream(stream, false));
    loaded += picture != nullptr;
    if (!picture) {
      EXPECT_EQ(VYR_TellIO(stream), 0);
    }
    VYR_CloseIO(stream);
    // The same XOR a second time restores the byte. Only one byte is ever wrong, and the part
    // below starts from an intact file.
    file.get()[i] ^= 0x5A;
  }
  EXPECT_LT(loaded, int(size) / 4);

  // A small file that tells of a huge picture once took gigabytes to be found out.
  uint8_t *header = file.get() + 12;  // type, width, height and more, then the sum
  // Width and height are 4 bytes each, highest first, at header[4] and header[8]. Setting the
  // third byte of each to 0x70 makes both sides at least 0x7000 = 28672 pixels.
  header[6] = header[10] = 0x70;
  // The sum covers the 4 bytes of type and 13 of data. It has to be right, or a decoder could
  // refuse the file for its sum before it looks at the size.
  uint32_t sum = VYR_ComputeCRC32(0, header, 17);
  for (int i = 0; i < 4; ++i) header[17 + i] = uint8_t(sum >> (24 - 8 * i));
  EXPECT_FALSE(IMG_LoadFromStream(VYR_IOFromConstMem(file.get(), size), true));
  EXPECT_STREQ(VYR_GetError(), CountOpens("png.library") > 0 ? "Corrupt PNG" : "Image too large to decode");
}

// A PNG of 2 x 1 pixels, red and blue, with the orientation in an XMP note.
static VYR_IOStream *MakeTurned(VYR_PixelFormat format) {
  Picture picture = Own(VYR_CreateSurface(2, 1, format));
  VYR_Color colors[2] = {{255, 0, 0, 255}, {0, 0, 255, 255}};
  if (format == VYR_PIXELFORMAT_RGB24)
    for (int x : {0, 1}) VYR_WriteSurfacePixel(picture.get(), x, 0, colors[x].r, 0, colors[x].b, 255);
  else
    VYR_SetPaletteColors(VYR_CreateSurfacePalette(picture.get()), colors, 0, 2);
  // Bits 8 to 15 of the format hold the bits per pixel, and the first pixel lies in the highest
  // bits. One bit gives 1 << 6 = 0x40, two give 0x10 and four give 0x01: index 0, then index 1.
  if (format != VYR_PIXELFORMAT_RGB24)  // index 1 for the second pixel
    *static_cast<uint8_t *>(picture->pixels) = uint8_t(1 << (8 - 2 * (format >> 8 & 255)));
  VYR_IOStream *plain = VYR_IOFromDynamicMem();
  EXPECT_TRUE(IMG_SavePNGToStream(picture.get(), plain, false));
  VYR_SeekIO(plain, 0, VYR_IO_SEEK_START);
  size_t size;
  auto *bytes = static_cast<char *>(VYR_LoadFileFromStream(plain, &size, true));
  // The zero byte that ends the keyword is added as a character, because a string literal would be
  // cut off there.
  std::string body = std::string("tEXt") + "XML:com.adobe.xmp" + '\0' + "<x tiff:Orientation=\"6\"/>";
  VYR_IOStream *made = VYR_IOFromDynamicMem();
  // The signature takes 8 bytes and the header chunk 4 + 4 + 13 + 4 = 25, so the note goes in
  // right behind byte 33, ahead of the pixels.
  VYR_WriteIO(made, bytes, 33);
  // The length of a chunk leaves out its 4 bytes of type, but the sum written after the body
  // includes them.
  VYR_WriteU32BE(made, uint32_t(body.size() - 4));
  VYR_WriteIO(made, body.data(), body.size());
  VYR_WriteU32BE(made, VYR_ComputeCRC32(0, body.data(), body.size()));
  VYR_WriteIO(made, bytes + 33, size - 33);
  VYR_FreeMemory(bytes);
  VYR_SeekIO(made, 0, VYR_IO_SEEK_START);
  return made;
}

TEST(Image, TurnsPicturesTheWayTheCameraWasHeld) {
  if (CountOpens("png.library") < 1) GTEST_SKIP() << "only png.library reads notes";
  // Those of less than a byte a pixel once didn't load at all.
  for (VYR_PixelFormat format :
       {VYR_PIXELFORMAT_RGB24, VYR_PIXELFORMAT_INDEX1MSB, VYR_PIXELFORMAT_INDEX2MSB, VYR_PIXELFORMAT_INDEX4MSB}) {
    // Orientation 6 asks for a quarter turn clockwise: 2 x 1 becomes 1 x 2, and the left pixel,
    // red, ends up on top.
    Picture loaded = Own(IMG_LoadFromStream(MakeTurned(format), true));
    ASSERT_TRUE(loaded) << VYR_GetError();
    ASSERT_TRUE(loaded->w == 1 && loaded->h == 2);
    EXPECT_EQ(Pixel(loaded.get(), 0, 0), 0xFF0000FFu);
    EXPECT_EQ(Pixel(loaded.get(), 0, 1), 0x0000FFFFu);
  }
}

// Every task has both libraries for itself, and the last close gives everything back.
TEST(Image, OpensForEveryTask) {
  // This program may hold the libraries open itself, so the counts are compared with those from
  // before and not with 0.
  int before = CountOpens("vyr3_image.library"), main_before = CountOpens("vyr3.library");
  auto work = [] {
    Library *main = OpenLibrary("vyr3.library", 3);
    Library *first = OpenLibrary("vyr3_image.library", 3), *second = OpenLibrary("vyr3_image.library", 3);
    ASSERT_TRUE(main && first && first == second);
    for (int i = 0; i < 50; ++i) {
      // Calls go through the base that this task opened. Every even round asks for a missing file
      // and so hands null to the destroy call.
      VYR_Surface *picture =
          Slot<11, IMG_Load>::Call(first, i % 2 ? "pixels/files/rgba8.png" : "pixels/files/missing.png");
      EXPECT_EQ(picture != nullptr, i % 2 == 1);
      Slot<142, VYR_DestroySurface>::Call(main, picture);
    }
    CloseLibrary(second);
    CloseLibrary(first);
    CloseLibrary(main);
  };
  std::thread other(work);
  work();
  other.join();
  EXPECT_EQ(CountOpens("vyr3_image.library"), before);
  EXPECT_EQ(CountOpens("vyr3.library"), main_before);
  EXPECT_EQ(IMG_Version(), 3004010);
}

// When png.library can't be had, the codec of vyr3 does the work. The codecs are opened with the first opener, so a
// copy of this process gives the library back first.
extern "C" Library *IMG_Base();
TEST(Image, WorksWithoutPngLibrary) {
  auto load_without = [] {
    CloseLibrary(IMG_Base());
    SetMissing("png.library", true);
    Library *base = OpenLibrary("vyr3_image.library", 3);
    // Decoded by vyr3 itself, which is the codec that the image library has to fall back on.
    Picture expected = Own(VYR_LoadPNG("pixels/files/rgba8.png"));
    Picture loaded = Own(Slot<11, IMG_Load>::Call(base, "pixels/files/rgba8.png"));
    ExpectSame(loaded.get(), expected.get(), "without png.library");
    bool saved = Slot<77, IMG_Save>::Call(base, loaded.get(), "T:own.png");
    // Failed checks in the child process don't reach the parent, so the exit status has to carry
    // them along with the other two conditions.
    _exit(CountOpens("png.library") < 1 && saved && !testing::Test::HasFailure() ? 0 : 1);
  };
  EXPECT_EXIT(load_without(), testing::ExitedWithCode(0), "");
}
