// Picture files: every kind gives the picture that was put in, and damaged ones give an error and cost nothing else.
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "pictures.h"

using FileBytes = std::vector<uint8_t>;

// A file that can't be opened gives an empty vector, not an error.
static FileBytes ReadBytes(const std::filesystem::path &path) {
  std::ifstream file(path, std::ios::binary);
  return FileBytes(std::istreambuf_iterator<char>(file), {});
}
static std::vector<std::filesystem::path> Files(const char *ending) {
  std::vector<std::filesystem::path> files;
  // The path is relative, so the tests must run from the directory that holds pixels. The order of
  // the files is unspecified.
  for (auto &entry : std::filesystem::directory_iterator("pixels/files"))
    if (entry.path().extension() == ending) files.push_back(entry.path());
  return files;
}
static VYR_Color Pixel(VYR_Surface *surface, int x, int y) {
  VYR_Color color = {};
  VYR_ReadSurfacePixel(surface, x, y, &color.r, &color.g, &color.b, &color.a);
  return color;
}
// Packs a colour as RRGGBBAA, so a failed comparison shows all four channels at once.
static uint32_t Number(VYR_Color c) { return uint32_t(c.r) << 24 | c.g << 16 | c.b << 8 | c.a; }

// The small pictures hold this pattern, whose levels every depth can tell apart.
static VYR_Color Pattern(const std::string &name, int x, int y) {
  // The levels are 0, 85, 170 and 255. The pixel at 2,3 of a colour picture has red 85, as 5 % 4
  // is 1, green 170 and blue 255. The name of the file decides which variant applies, so new files
  // have to follow these names.
  auto level = [](int i) { return uint8_t(85 * (i % 4)); };
  uint8_t alpha = name.find("alpha") != std::string::npos || name.find("rgba") == 0 ? 170 : 255;
  uint8_t odd = (x + y) % 2 ? 255 : 0;
  if (name.find("palette1") == 0) return {odd, 0, 85, 255};
  // The dot and the underscore keep names such as grey16 out of this case; they belong to the next
  // one.
  if (name.find("grey1.") == 0 || name.find("grey1_") == 0 || name.find("bits1") == 0) return {odd, odd, odd, 255};
  if (name.find("grey") == 0) return {level(x + y), level(x + y), level(x + y), alpha};
  return {level(x + y), level(x), level(y), alpha};
}

TEST(PictureFile, GivesThePictureThatWasPutIn) {
  int files = 0;
  for (const char *ending : {".png", ".bmp"}) {
    for (auto &path : Files(ending)) {
      FileBytes file = ReadBytes(path);
      // Three bytes follow the picture. After a PNG the stream must stand right before them, so
      // that a reader can go on with whatever comes next.
      file.insert(file.end(), {'e', 'n', 'd'});
      VYR_IOStream *stream = VYR_IOFromConstMem(file.data(), file.size());
      // With false the stream stays open, as its position is still needed.
      Picture picture(VYR_LoadSurfaceFromStream(stream, false));
      ASSERT_TRUE(picture) << path << ": " << VYR_GetError();
      if (path.extension() == ".png") {
        EXPECT_EQ(VYR_TellIO(stream), int64_t(file.size() - 3)) << path;
      }
      VYR_CloseIO(stream);
      ASSERT_EQ(picture->w, 9);
      ASSERT_EQ(picture->h, 7);
      for (int y = 0; y < 7; ++y)
        for (int x = 0; x < 9; ++x)
          ASSERT_EQ(Number(Pixel(picture.get(), x, y)), Number(Pattern(path.filename(), x, y)))
              << path << " " << x << "," << y;
      ++files;
    }
  }
  // Guards against files that are missing or not found, which the loops would pass over in
  // silence. The number changes whenever a file is added.
  EXPECT_EQ(files, 35);
}

// Saves to a stream in memory, rewinds it and loads the picture again. Saving leaves the stream
// open for that, and loading closes it. The checks are EXPECTs because ASSERT can't be used in a
// function that returns a value, so the result may be null.
static Picture Reload(VYR_Surface *picture, bool png) {
  VYR_IOStream *stream = VYR_IOFromDynamicMem();
  EXPECT_TRUE(png ? VYR_SavePNGToStream(picture, stream, false) : VYR_SaveBMPToStream(picture, stream, false))
      << VYR_GetError();
  VYR_SeekIO(stream, 0, VYR_IO_SEEK_START);
  Picture loaded(VYR_LoadSurfaceFromStream(stream, true));
  EXPECT_TRUE(loaded) << VYR_GetError();
  return loaded;
}

TEST(PictureFile, ComesBackAsItWasSaved) {
  for (VYR_PixelFormat format :
       {VYR_PIXELFORMAT_RGBA32, VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_RGB24,
        VYR_PIXELFORMAT_RGB565, VYR_PIXELFORMAT_INDEX8, VYR_PIXELFORMAT_INDEX4MSB,
        VYR_PIXELFORMAT_RGBA128_FLOAT}) {  // which once came out too dark
    for (bool png : {true, false}) {
      // BMP files of four bits are refused, as SaysWhatItCannotSaveOrLoad checks.
      if (!png && format == VYR_PIXELFORMAT_INDEX4MSB) continue;
      Picture picture = Noise(19, 5, format);
      Picture loaded = Reload(picture.get(), png);
      ASSERT_TRUE(loaded);
      for (int y = 0; y < 5; ++y)
        for (int x = 0; x < 19; ++x)
          ASSERT_EQ(Number(Pixel(loaded.get(), x, y)), Number(Pixel(picture.get(), x, y)))
              << VYR_GetPixelFormatName(format) << png;
    }
  }
}

TEST(PictureFile, KeepsTransparentColours) {
  Picture picture = Noise(8, 8, VYR_PIXELFORMAT_INDEX8);
  VYR_SetSurfaceColorKey(picture.get(), true, 5);
  uint32_t key = 0;
  // The reloaded picture is a temporary, which lives until the end of the full expression and thus
  // through the call.
  EXPECT_TRUE(VYR_GetSurfaceColorKey(Reload(picture.get(), true).get(), &key));
  EXPECT_EQ(key, 5u);
  VYR_Color half = {1, 2, 3, 128};
  // One translucent entry is enough for the loaded picture to be set to blending.
  VYR_SetPaletteColors(VYR_GetSurfacePalette(picture.get()), &half, 7, 1);
  VYR_BlendMode mode;
  VYR_GetSurfaceBlendMode(Reload(picture.get(), true).get(), &mode);
  EXPECT_EQ(mode, VYR_BLEND_ALPHA);
  VYR_ClearSurface(picture.get(), 0, 0, 0, 0);
  // The top row, eight pixels of one byte, now uses entry 7, whose alpha of 128 must also come
  // through a BMP.
  memset(picture->pixels, 7, 8);
  uint8_t alpha;
  VYR_ReadSurfacePixel(Reload(picture.get(), false).get(), 0, 0, nullptr, nullptr, nullptr, &alpha);
  EXPECT_EQ(alpha, 128);

  // A surface in the file's own format once lost its key.
  for (VYR_PixelFormat format : {VYR_PIXELFORMAT_RGBA32, VYR_PIXELFORMAT_BGRA32, VYR_PIXELFORMAT_RGB565})
    for (bool png : {false, true}) {
      Picture keyed = Empty(2, 1, format);
      VYR_FillSurfaceRect(keyed.get(), nullptr, VYR_MapSurfaceRGB(keyed.get(), 255, 0, 255));
      // The left pixel keeps the key colour and the right one does not, so after loading only the
      // left may be transparent.
      VYR_WriteSurfacePixel(keyed.get(), 1, 0, 0, 255, 0, 255);
      VYR_SetSurfaceColorKey(keyed.get(), true, VYR_MapSurfaceRGB(keyed.get(), 255, 0, 255));
      Picture loaded = Reload(keyed.get(), png);
      uint8_t alphas[2];
      for (int x : {0, 1}) VYR_ReadSurfacePixel(loaded.get(), x, 0, nullptr, nullptr, nullptr, &alphas[x]);
      EXPECT_TRUE(alphas[0] == 0 && alphas[1] == 255) << VYR_GetPixelFormatName(format) << " " << png;
    }
}

// The same grey once came out as 128 or 188, depending on the format.
TEST(PictureFile, HoldsTheColoursThatScreensShow) {
  for (VYR_PixelFormat format :
       {VYR_PIXELFORMAT_RGBA32, VYR_PIXELFORMAT_BGR24, VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_INDEX8})
    for (bool png : {false, true}) {
      Picture linear = Empty(1, 1, format);
      VYR_Color grey = {128, 128, 128, 255};
      if (Indexed(format)) VYR_SetPaletteColors(VYR_GetSurfacePalette(linear.get()), &grey, 0, 1);
      if (!Indexed(format)) VYR_WriteSurfacePixel(linear.get(), 0, 0, 128, 128, 128, 255);
      VYR_SetSurfaceColorspace(linear.get(), VYR_COLORSPACE_SRGB_LINEAR);
      // Linear light of 128 / 255 is about 0.502, which the sRGB curve turns into about 0.737, or
      // 188, which is 0xBC.
      EXPECT_EQ(Number(Pixel(Reload(linear.get(), png).get(), 0, 0)), 0xBCBCBCFF)
          << VYR_GetPixelFormatName(format) << png;
    }
}

// A source that gives a few bytes at a time, as a network does.
TEST(PictureFile, ComesInSmallPieces) {
  struct Trickle {
    FileBytes bytes;
    size_t place;
  };
  // Lambdas without captures become plain function pointers, so their state travels through the
  // data pointer.
  VYR_IOStreamInterface iface;
  VYR_INIT_INTERFACE(&iface);
  iface.size = [](void *data) { return int64_t(static_cast<Trickle *>(data)->bytes.size()); };
  iface.seek = [](void *data, int64_t offset, int whence) {
    auto *source = static_cast<Trickle *>(data);
    // A negative offset works through unsigned wrapping: -4 from place 10 gives 6.
    return int64_t(source->place = size_t(offset) + (whence == VYR_IO_SEEK_CURRENT ? source->place : 0));
  };
  iface.read = [](void *data, void *to, size_t size, VYR_IOStatus *) {
    auto *source = static_cast<Trickle *>(data);
    // Seven bytes at most, so even a small header field can be split between two reads. At the end
    // the count is 0.
    size_t count = std::min({size, size_t(7), source->bytes.size() - source->place});
    memcpy(to, source->bytes.data() + source->place, count);
    source->place += count;
    return count;
  };
  for (const char *file : {"rgba16.png", "core8.bmp", "runs4.bmp"}) {
    Trickle source = {ReadBytes(std::filesystem::path("pixels/files") / file), 0};
    // The stream keeps a pointer to source, which therefore has to outlive the load. The loader
    // closes the stream.
    Picture picture(VYR_LoadSurfaceFromStream(VYR_OpenIO(&iface, &source), true));
    ASSERT_TRUE(picture) << file << ": " << VYR_GetError();
    EXPECT_EQ(Number(Pixel(picture.get(), 8, 6)), Number(Pattern(file, 8, 6))) << file;
  }
}

TEST(PictureFile, SaysWhatItCannotSaveOrLoad) {
  Picture indexed(VYR_CreateSurface(4, 4, VYR_PIXELFORMAT_INDEX8)), four = Empty(4, 4, VYR_PIXELFORMAT_INDEX4MSB);
  EXPECT_FALSE(VYR_SavePNG(indexed.get(), "/tmp/never.png"));
  EXPECT_STREQ(VYR_GetError(), "Indexed surfaces must have a palette");
  EXPECT_FALSE(VYR_SaveBMP(four.get(), "/tmp/never.bmp"));
  EXPECT_STREQ(VYR_GetError(), "4 bpp BMP files not supported");
  // This surface has a size but no pixels.
  Picture hollow(VYR_CreateSurfaceFrom(4, 4, VYR_PIXELFORMAT_RGBA32, nullptr, 0));  // once read all the same
  EXPECT_FALSE(VYR_SavePNG(hollow.get(), "/tmp/never.png") || VYR_SaveBMP(hollow.get(), "/tmp/never.bmp"));
  // A refused picture must not leave a file behind, not even an empty one.
  EXPECT_FALSE(std::filesystem::exists("/tmp/never.png") || std::filesystem::exists("/tmp/never.bmp"));
  EXPECT_FALSE(VYR_LoadSurfaceFromStream(VYR_IOFromConstMem("GIF89a", 6), true));
  EXPECT_STREQ(VYR_GetError(), "Unsupported image format");
}

// Gives the greatest difference of a colour channel from the picture that was encoded, or 999 if
// decoding fails, which is more than any real difference and so exceeds every limit. The format
// must store red, green and blue in its first three bytes.
static int FrameDifference(const FileBytes &file, VYR_PixelFormat format, bool grey) {
  std::vector<uint8_t> pixels(35 * 19 * 4);
  if (!VYR_ConvertPixels(35, 19, VYR_PIXELFORMAT_MJPG, file.data(), int(file.size()), format, pixels.data(), 35 * 4))
    return 999;
  int most = 0;
  for (int y = 0; y < 19; ++y) {
    for (int x = 0; x < 35; ++x) {
      // The ramps stay within a byte: 34 * 7 is 238 and 18 * 13 is 234. A grey file holds their
      // weighted sum: at 10,5 the colours 70, 65 and 185 give 80.
      int wanted[] = {x * 7, y * 13, 255 - x * 7}, luma = int(.299 * wanted[0] + .587 * wanted[1] + .114 * wanted[2]);
      for (int i = 0; i < 3; ++i) most = std::max(most, abs(pixels[(y * 35 + x) * 4 + i] - (grey ? luma : wanted[i])));
    }
  }
  return most;
}

TEST(PictureFile, CameraFramesOfEveryKindDecode) {
  for (auto &path : Files(".jpg")) {
    std::string name = path.filename();
    int allowed = name == "full_chroma.jpg" || name == "grey.jpg" ? 6 : 16;  // halved chroma blurs the edges
    EXPECT_LE(FrameDifference(ReadBytes(path), VYR_PIXELFORMAT_RGBA32, name == "grey.jpg"), allowed) << path;
  }
  FileBytes frame = ReadBytes("pixels/files/baseline.jpg");
  // Frames of cameras come without Huffman tables.
  FileBytes bare;
  for (size_t i = 0; i < frame.size();) {
    // Drops each segment that holds Huffman tables. Its length counts its own two bytes but not
    // the marker, so a length of 31 skips 33 bytes. In compressed data 0xFF is followed by 0 or a
    // restart marker, so nothing there is taken for a table.
    if (frame[i] == 0xFF && frame[i + 1] == 0xC4)
      i += 2 + (frame[i + 2] << 8 | frame[i + 3]);
    else
      bare.push_back(frame[i++]);
  }
  // Makes sure that tables were really removed, or the next check would prove nothing.
  ASSERT_LT(bare.size() + 400, frame.size());
  EXPECT_LE(FrameDifference(bare, VYR_PIXELFORMAT_RGBA32, false), 16);
  // Of an odd width, the colours of video once slid sideways from row to row. Ten bits could not be had at all.
  for (VYR_PixelFormat video :
       {VYR_PIXELFORMAT_NV12, VYR_PIXELFORMAT_IYUV, VYR_PIXELFORMAT_YUY2, VYR_PIXELFORMAT_P010}) {
    bool two_bytes = video == VYR_PIXELFORMAT_YUY2 || video == VYR_PIXELFORMAT_P010;
    // YUY2 holds two pixels in four bytes, so 35 pixels need 18 pairs, or 72 bytes. P010 has two
    // bytes a sample and 36 samples of chroma, also 72.
    int pitch = two_bytes ? 72 : 35, worst = 0;
    std::vector<uint8_t> direct(35 * 19 * 4), planes(72 * 40), through(35 * 19 * 4);
    ASSERT_TRUE(VYR_ConvertPixels(35, 19, VYR_PIXELFORMAT_MJPG, frame.data(), int(frame.size()), VYR_PIXELFORMAT_RGBA32,
                                  direct.data(), 140));
    ASSERT_TRUE(
        VYR_ConvertPixels(35, 19, VYR_PIXELFORMAT_MJPG, frame.data(), int(frame.size()), video, planes.data(), pitch))
        << VYR_GetError();
    ASSERT_TRUE(VYR_ConvertPixels(35, 19, video, planes.data(), pitch, VYR_PIXELFORMAT_RGBA32, through.data(), 140))
        << VYR_GetError();
    // Compares the detour through video with decoding straight to RGB, so the losses of the JPEG
    // itself do not count.
    for (size_t i = 0; i < direct.size(); ++i) worst = std::max(worst, abs(direct[i] - through[i]));
    EXPECT_LE(worst, video == VYR_PIXELFORMAT_P010 ? 32 : 14) << VYR_GetPixelFormatName(video);
  }
  // A frame that breaks off at a restart marker: what is missing is grey.
  FileBytes cut = ReadBytes("pixels/files/restarts.jpg");
  // Resizing ends the loop as well, so the cut is at the first restart marker.
  for (size_t i = 2; i + 1 < cut.size(); ++i)
    if (cut[i] == 0xFF && cut[i + 1] >= 0xD0 && cut[i + 1] <= 0xD7) cut.resize(i);
  std::vector<uint8_t> grey(35 * 19 * 4);
  ASSERT_TRUE(VYR_ConvertPixels(35, 19, VYR_PIXELFORMAT_MJPG, cut.data(), int(cut.size()), VYR_PIXELFORMAT_RGBA32,
                                grey.data(), 140));
  EXPECT_EQ(std::vector<uint8_t>(grey.end() - 4, grey.end()), (std::vector<uint8_t>{128, 128, 128, 255}));
  uint8_t pixels[64];
  // The size asked for must be that of the frame. This one is refused with both sizes in the
  // message.
  EXPECT_FALSE(VYR_ConvertPixels(4, 4, VYR_PIXELFORMAT_MJPG, frame.data(), int(frame.size()), VYR_PIXELFORMAT_RGBA32,
                                 pixels, 16));
  EXPECT_STREQ(VYR_GetError(), "Expected image size 4x4, actual size 35x19");
}

// Every allocation counts against a budget, so that a small file can't take the machine's memory.
static size_t budget;
// The budget is compared with each request and not reduced by it, so it bounds the size of a
// single allocation.
static void *Limited(size_t size) { return size > budget ? nullptr : malloc(size); }
static void *LimitedZeroed(size_t count, size_t size) {
  // Divides instead of multiplying, because count * size could overflow and look small. A size of
  // 0 skips the division.
  return size && count > budget / size ? nullptr : calloc(count, size);
}
static void *LimitedAgain(void *memory, size_t size) { return size > budget ? nullptr : realloc(memory, size); }

// VYR_FUZZ_SECONDS=60 makes a longer run of it.
TEST(PictureFile, DamageGivesAnErrorOrAPicture) {
  VYR_AllocateFunction allocate;
  VYR_AllocateZeroedFunction zeroed;
  VYR_ReallocateFunction again;
  VYR_FreeFunction release;
  // Keeps the functions in use, which are put back at the end for the tests that follow.
  VYR_GetMemoryFunctions(&allocate, &zeroed, &again, &release);
  budget = 64 << 20;
  VYR_SetMemoryFunctions(Limited, LimitedZeroed, LimitedAgain, free);
  std::vector<FileBytes> files;
  for (const char *ending : {".png", ".bmp", ".jpg"})
    for (auto &path : Files(ending)) files.push_back(ReadBytes(path));
  const char *seconds = getenv("VYR_FUZZ_SECONDS");
  uint64_t end = VYR_GetTicks() + (seconds ? atoi(seconds) * 1000 : 300);
  // An ordinary run repeats the same sequence of damage, though the clock decides how far it gets.
  // A long one starts anew each time.
  std::mt19937 random(seconds ? std::random_device()() : 1);
  int loaded = 0, refused = 0;
  std::vector<uint8_t> pixels(35 * 19 * 4);
  // At least 50 files are tried, even if the time is over sooner.
  while (VYR_GetTicks() < end || loaded + refused < 50) {
    FileBytes file = files[random() % files.size()];
    // One to four injuries: a cut, a random byte or a flipped bit. A cut leaves at least one byte,
    // so the remainder by the size and the look at file[0] stay valid.
    for (int i = random() % 4; i >= 0; --i) {
      size_t at = random() % file.size();
      if (random() % 4 == 0)
        file.resize(at + 1);
      else if (random() % 2)
        file[at] = uint8_t(random());
      else
        file[at] ^= uint8_t(1 << random() % 8);
    }
    VYR_ClearError();
    bool good;
    // JPEG data starts with 0xFF and is decoded as a camera frame; the rest goes through a stream.
    // Damage to the first byte can send a file the other way, which is welcome here.
    if (file[0] == 0xFF) {
      good = VYR_ConvertPixels(35, 19, VYR_PIXELFORMAT_MJPG, file.data(), int(file.size()),
                               random() % 2 ? VYR_PIXELFORMAT_RGBA32 : VYR_PIXELFORMAT_NV12, pixels.data(), 36);
    } else {
      VYR_IOStream *stream = VYR_IOFromConstMem(file.data(), file.size());
      VYR_Surface *picture = VYR_LoadSurfaceFromStream(stream, false);
      good = picture;
      // A loader that fails must put the stream back where it was.
      ASSERT_TRUE(good || VYR_TellIO(stream) == 0);
      VYR_DestroySurface(picture);
      VYR_CloseIO(stream);
    }
    // The error was cleared before the attempt, so any text found here comes from this failure.
    ASSERT_TRUE(good || *VYR_GetError());
    ++(good ? loaded : refused);
  }
  VYR_SetMemoryFunctions(allocate, zeroed, again, release);
  // Both outcomes have to occur, or the damage was too heavy or too light to test anything.
  EXPECT_GT(loaded, 0);
  EXPECT_GT(refused, 0);
}
