// TGA and JPEG files: what is written comes back, and what can't be written leaves everything as it is.
#include <control.h>
#include <proto/exec.h>
#include <vyr3_image.h>

#include "link/call.h"
#include "tests/pixels/pictures.h"

// Writes pictures as TGA, icons and JPEG, reads them back and compares pixels, alpha or the
// average error. For a round trip the saver leaves the stream open; the helper here rewinds it and
// has the loader close it, so each stream can be reloaded only once. The type is passed along
// because a TGA file has no signature at its start. Further tests provoke failures and check the
// message and what remains on disk. The last one runs in a child process, where the codec
// libraries are made unavailable.
static Picture Reload(VYR_IOStream *stream, const char *type) {
  VYR_SeekIO(stream, 0, VYR_IO_SEEK_START);
  return Picture(IMG_LoadTypedFromStream(stream, true, type));
}
// Brings both sides of a comparison to the same four bytes a pixel, since a file may load in
// another format than it was saved from. A failed conversion is reported, but the caller still
// goes on with null.
static Picture Plain(const Picture &picture) {
  Picture plain(VYR_ConvertSurface(picture.get(), VYR_PIXELFORMAT_RGBA32));
  EXPECT_TRUE(plain) << VYR_GetError();
  return plain;
}

TEST(Save, TGAKeepsEveryPixel) {
  for (VYR_PixelFormat format :
       {VYR_PIXELFORMAT_INDEX8, VYR_PIXELFORMAT_XRGB1555, VYR_PIXELFORMAT_RGB24, VYR_PIXELFORMAT_BGR24,
        VYR_PIXELFORMAT_RGBA8888, VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_BGRA8888, VYR_PIXELFORMAT_XRGB8888}) {
    SCOPED_TRACE(VYR_GetPixelFormatName(format));
    // A row of 19 pixels with 3 bytes each takes 57 bytes, no multiple of 4, so row padding
    // written by mistake would shift the pixels.
    Picture picture = Noise(19, 7, format);
    VYR_IOStream *stream = VYR_IOFromDynamicMem();
    ASSERT_TRUE(IMG_SaveTGAToStream(picture.get(), stream, false)) << VYR_GetError();
    Picture loaded = Reload(stream, "TGA");
    ASSERT_TRUE(loaded) << VYR_GetError();
    ExpectSame(Plain(loaded).get(), Plain(picture).get());
  }
}

TEST(Save, TGAKeepsWhatIsTransparent) {
  Picture indexed = Noise(19, 7, VYR_PIXELFORMAT_INDEX8);
  VYR_SetSurfaceColorKey(indexed.get(), true, 9);
  VYR_IOStream *stream = VYR_IOFromDynamicMem();
  ASSERT_TRUE(IMG_SaveTGAToStream(indexed.get(), stream, false)) << VYR_GetError();
  Picture loaded = Reload(stream, "TGA");
  ASSERT_TRUE(loaded) << VYR_GetError();
  ExpectSame(Plain(loaded).get(), Plain(indexed).get());

  // The file says that it has a bit of alpha, which was once 0 for all pixels.
  Picture deep = Empty(1, 1, VYR_PIXELFORMAT_ARGB1555);
  VYR_FillSurfaceRect(deep.get(), nullptr, 0x9234);
  uint8_t file[20] = {};
  // Room for exactly 18 bytes of header and one pixel of 2 bytes: anything more in the file would
  // make the save fail.
  stream = VYR_IOFromMem(file, sizeof file);
  EXPECT_TRUE(IMG_SaveTGAToStream(deep.get(), stream, true)) << VYR_GetError();
  // 0x21 stands for rows from the top (0x20) and one bit of alpha. The pixel 0x9234 is stored low
  // byte first, and its highest bit, the alpha, must still be set.
  EXPECT_TRUE(file[17] == 0x21 && file[18] == 0x34 && file[19] == 0x92);
}

// Programs that know no alpha leave it 0 in the colours that they set. Their pictures once became invisible.
TEST(Save, IndexedPicturesLookAsTheyAreDrawn) {
  constexpr VYR_Color kOpaque = {1, 2, 3, 255};
  for (const char *type : {"bmp", "tga"}) {
    for (VYR_BlendMode mode : {VYR_BLEND_NONE, VYR_BLEND_ALPHA}) {
      Picture picture = Empty(2, 1, VYR_PIXELFORMAT_INDEX8);
      const VYR_Color colors[] = {{200, 100, 50, 0}, {50, 100, 200, 128}};
      // Sets colour 0 alone, with alpha 0. Colour 1 follows in the later steps, as it decides
      // whether that 0 was meant.
      VYR_SetPaletteColors(VYR_GetSurfacePalette(picture.get()), colors, 0, 1);
      VYR_SetSurfaceBlendMode(picture.get(), mode);
      // Saves and reloads the picture as it is now and returns the alpha of its first pixel. Red
      // is checked only if the pixel is visible.
      auto alpha = [&] {
        uint8_t red = 0, alpha = 0;
        VYR_IOStream *stream = VYR_IOFromDynamicMem();
        EXPECT_TRUE(IMG_SaveTypedToStream(picture.get(), stream, false, type)) << VYR_GetError();
        VYR_ReadSurfacePixel(Plain(Reload(stream, type)).get(), 0, 0, &red, nullptr, nullptr, &alpha);
        EXPECT_TRUE(red == 200 || !alpha);
        return int(alpha);
      };
      // Without blending the alpha has no effect on drawing, so the 0 counts as not set and is
      // saved as 255. With blending the pixel is drawn invisible and stays so.
      EXPECT_EQ(alpha(), mode == VYR_BLEND_NONE ? 255 : 0) << type;
      // A colour between clear and opaque was meant.
      VYR_SetPaletteColors(VYR_GetSurfacePalette(picture.get()), colors + 1, 1, 1);
      // Alpha 128 in colour 1 shows that the palette uses alpha on purpose, so the 0 is kept in
      // both modes.
      EXPECT_EQ(alpha(), 0) << type;
      // So was one beside pixels that are seen: sprites are cut out without blending.
      VYR_SetPaletteColors(VYR_GetSurfacePalette(picture.get()), &kOpaque, 1, 1);
      // Colour 1 is now opaque, so no colour in between is left as a hint. What counts is that the
      // second pixel uses it and is seen beside the first.
      static_cast<uint8_t *>(picture->pixels)[1] = 1;
      EXPECT_EQ(alpha(), 0) << type;
    }
  }
}

TEST(Save, RefusesWhatAFileCannotHold) {
  struct Case {
    const char *file;
    int width;
    VYR_PixelFormat format;
    const char *error;
  };
  // 65536 is one more than the 16-bit sizes in TGA and JPEG files can hold. The icon's width needs
  // a format of 1 bit a pixel, which keeps its single row near 8 MB.
  const Case kCases[] = {
      {"T:old.tga", 4, VYR_PIXELFORMAT_RGB565,
       "Unsupported VYR_Surface format for TGA saving. Supported formats are INDEX8, BGR24, RGB24, BGRA32, RGBA32, "
       "XRGB8888, XRGB1555, ARGB1555."},
      {"T:old.tga", 65536, VYR_PIXELFORMAT_INDEX8, "The surface is too large for a TGA file"},  // once cut to 16 bits
      {"T:old.ico", (1 << 26) + 1, VYR_PIXELFORMAT_INDEX1MSB, "The images are too large for an icon"},
      {"T:old.jpg", 65536, VYR_PIXELFORMAT_RGB24, "Error saving JPEG with libjpeg"},
      {"T:old.pcx", 4, VYR_PIXELFORMAT_RGB24, "Unsupported image format"},
  };
  for (auto &test : kCases) {
    if (std::string(test.file) == "T:old.jpg" && CountOpens("jfif.library") < 1) continue;
    ASSERT_TRUE(VYR_SaveFile(test.file, "old", 3));
    Picture picture = Empty(test.width, 1, test.format);
    EXPECT_FALSE(IMG_Save(picture.get(), test.file));
    EXPECT_STREQ(VYR_GetError(), test.error);
    size_t size = 0;
    VYR_FreeMemory(VYR_LoadFile(test.file, &size));
    EXPECT_EQ(size, 3u) << test.error;
    VYR_RemovePath(test.file);
    // The second attempt has no old file to protect, so it must not leave a new one either.
    EXPECT_FALSE(IMG_Save(picture.get(), test.file));
    EXPECT_FALSE(VYR_GetPathInfo(test.file, nullptr)) << "left behind: " << test.error;
  }
}

// A full disk once gave half a file and success.
TEST(Save, TellsOfEveryFailedWrite) {
  using Save = bool (*)(VYR_Surface *, VYR_IOStream *, bool);
  Picture picture = Noise(90, 70, VYR_PIXELFORMAT_RGB24);
  std::vector<Save> savers = {IMG_SaveTGAToStream, IMG_SaveICOToStream, IMG_SaveCURToStream};
  if (CountOpens("jfif.library") > 0)
    savers.push_back([](VYR_Surface *surface, VYR_IOStream *stream, bool close) {
      return IMG_SaveJPGToStream(surface, stream, close, 90);
    });
  for (Save save : savers) {
    VYR_IOStream *whole = VYR_IOFromDynamicMem();
    ASSERT_TRUE(save(picture.get(), whole, false)) << VYR_GetError();
    // The first save only measures the length. The next must succeed in exactly that much room,
    // and then fail with one byte less, with about half, and with a single byte.
    std::vector<uint8_t> room(size_t(VYR_GetIOSize(whole)));
    VYR_CloseIO(whole);
    EXPECT_TRUE(save(picture.get(), VYR_IOFromMem(room.data(), room.size()), true));
    for (size_t less : {size_t(1), room.size() / 2, room.size() - 1}) {
      EXPECT_FALSE(save(picture.get(), VYR_IOFromMem(room.data(), room.size() - less), true)) << less;
    }
    EXPECT_FALSE(save(picture.get(), nullptr, true));
    EXPECT_STREQ(VYR_GetError(), "Parameter 'dst' is invalid");
    // With both arguments null the surface is the one reported.
    EXPECT_FALSE(save(nullptr, nullptr, true));
    EXPECT_STREQ(VYR_GetError(), "Parameter 'surface' is invalid");
  }
}

// How far two pictures are apart on average.
static double Difference(const Picture &a, const Picture &b) {
  // The comma expression records the failure and returns 255, the greatest possible difference, so
  // the caller's upper limits fail as well.
  if (!a || !b || a->w != b->w || a->h != b->h) return ADD_FAILURE() << VYR_GetError(), 255;
  Picture left = Plain(a), right = Plain(b);
  double sum = 0;
  for (int y = 0; y < a->h; ++y)
    for (size_t i = 0; i < RowBytes(left.get()); ++i) sum += abs(Row(left.get(), y)[i] - Row(right.get(), y)[i]);
  // Alpha counts as a fourth channel. In opaque pictures it adds nothing, so an error of 4 in each
  // colour gives an average of 3.
  return sum / (4.0 * a->w * a->h);
}

TEST(Save, JPEGComesCloserWithQuality) {
  if (CountOpens("jfif.library") < 1) GTEST_SKIP() << "without jfif.library";
  Picture picture(IMG_Load("pixels/files/full_chroma.jpg"));
  Picture clear(VYR_ConvertSurface(picture.get(), VYR_PIXELFORMAT_ARGB8888));
  double last = 255;
  // Each quality must come strictly closer than the one before; the first only has to beat 255.
  for (int quality : {5, 50, 100}) {
    VYR_IOStream *stream = VYR_IOFromDynamicMem();
    ASSERT_TRUE(IMG_SaveJPGToStream(clear.get(), stream, false, quality)) << VYR_GetError();
    double difference = Difference(Reload(stream, "jpg"), picture);
    EXPECT_LT(difference, last);
    last = difference;
  }
  EXPECT_LT(last, 3);
  EXPECT_TRUE(IMG_Save(picture.get(), "T:other.JPEG")) << VYR_GetError();
  // IMG_Save takes no quality, so the limit is wider than the one for quality 100.
  EXPECT_LT(Difference(Picture(IMG_Load("T:other.JPEG")), picture), 8);
}

// Without jfif.library the decoder of vyr3 reads the same files, and none are written. The codecs are opened with the
// first opener, so a copy of this process gives the library back first.
extern "C" Library *IMG_Base();
TEST(Save, WorksWithoutCodecLibraries) {
  std::vector<Picture> pictures;
  const char *const kFiles[] = {"baseline", "cmyk", "full_chroma", "grey", "progressive", "restarts", "wide_chroma"};
  auto path = [](const char *name) { return std::string("pixels/files/") + name + ".jpg"; };
  // Loaded before the child process starts, while the codec libraries may still be in use, to give
  // it something to compare with.
  for (const char *name : kFiles) pictures.emplace_back(IMG_Load(path(name).c_str()));
  auto load_without = [&] {
    CloseLibrary(IMG_Base());
    SetMissing("jfif.library", true);
    SetMissing("tiff.library", true);
    Library *base = OpenLibrary("vyr3_image.library", 3);
    for (size_t i = 0; i < pictures.size(); ++i) {
      Picture own(Slot<11, IMG_Load>::Call(base, path(kFiles[i]).c_str()));
      // Two JPEG decoders may round differently, so a small average error is allowed instead of
      // asking for equal pixels.
      EXPECT_LT(Difference(own, pictures[i]), 1.5) << kFiles[i];
    }
    // The extra parentheses keep the comma between the template arguments from splitting the
    // macro's argument in two.
    EXPECT_FALSE((Slot<77, IMG_Save>::Call(base, pictures[0].get(), "T:new.jpg")));
    EXPECT_STREQ(VYR_GetError(), "jfif.library is not available");
    EXPECT_FALSE((Slot<11, IMG_Load>::Call(base, "image/pictures/tiles.tif")));
    EXPECT_STREQ(VYR_GetError(), "tiff.library is not available");
    _exit(testing::Test::HasFailure());
  };
  EXPECT_EXIT(load_without(), testing::ExitedWithCode(0), "");
}
