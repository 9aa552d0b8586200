// Animated PNG files.
#include "animation_files.h"

// PNG stores its numbers with the highest byte first: 0, 1, 17, 112 is 70000. Nothing checks the
// bounds, so four bytes must follow at.
static uint32_t Get32(const FileBytes &file, size_t at) {
  return uint32_t(file[at] << 24 | file[at + 1] << 16 | file[at + 2] << 8 | file[at + 3]);
}

struct Chunk {
  // The offsets count from the start of the file, so they also fit a copy of it whose bytes were
  // changed but not moved.
  std::string type;
  size_t data, size;  // in the file
};
// Starts behind the signature of 8 bytes. Around its data a chunk has 4 bytes each of length, type
// and checksum, hence the 12. Lengths are taken as they stand, so the file must be whole.
static std::vector<Chunk> Chunks(const FileBytes &file) {
  std::vector<Chunk> chunks;
  for (size_t at = 8; at + 12 <= file.size(); at += Get32(file, at) + 12) {
    const size_t size = Get32(file, at);
    chunks.push_back({std::string(file.begin() + long(at) + 4, file.begin() + long(at) + 8), at + 8, size});
    // The checksum covers type and data but not the length, so it starts at at + 4 and takes size
    // + 4 bytes.
    EXPECT_EQ(Get32(file, at + 8 + size), VYR_ComputeCRC32(0, file.data() + at + 4, size + 4)) << chunks.back().type;
  }
  return chunks;
}

// The canvas gets the size of the first frame, so there must be one. The pictures stay owned here
// until the file is written, as the animation holds bare pointers to them.
static FileBytes Save(std::vector<Picture> frames, std::vector<int> delays) {
  std::vector<VYR_Surface *> surfaces;
  for (Picture &frame : frames) surfaces.push_back(frame.get());
  IMG_Animation animation = {frames[0]->w, frames[0]->h, int(frames.size()), surfaces.data(), delays.data()};
  return Write([&](VYR_IOStream *stream) { return IMG_SaveAPNGAnimationToStream(&animation, stream, false); });
}
// An initializer list could only copy its elements; pushing them one by one lets them be moved.
template <class... Frames>
static std::vector<Picture> List(Frames... frames) {
  std::vector<Picture> list;
  (list.push_back(std::move(frames)), ...);
  return list;
}

TEST(APNG, HasTheChunksThatOthersExpect) {
  const FileBytes file = Save(List(Drawing(0), Drawing(1), Drawing(2)), {40, 70000, 2000000000});
  std::string types;
  std::vector<uint32_t> sequence;
  std::vector<double> seconds;
  for (const Chunk &chunk : Chunks(file)) {
    types += chunk.type + " ";
    if (chunk.type == "acTL") {
      EXPECT_EQ(Get32(file, chunk.data), 3u);
    }
    // Both kinds start with a number from one shared counter. IDAT has none, so three fcTL and two
    // fdAT give 0 to 4.
    if (chunk.type == "fcTL" || chunk.type == "fdAT") sequence.push_back(Get32(file, chunk.data));
    // The delay is a fraction of two 16-bit numbers at offset 20, read here as one: 70000 ms is 70
    // seconds. The numerator can't exceed 65535, which is what 2000000 seconds become.
    if (chunk.type == "fcTL")
      seconds.push_back(double(Get32(file, chunk.data + 20) >> 16) / (Get32(file, chunk.data + 20) & 0xFFFF));
  }
  EXPECT_EQ(types, "IHDR acTL fcTL IDAT fcTL fdAT fcTL fdAT IEND ");
  EXPECT_EQ(sequence, (std::vector<uint32_t>{0, 1, 2, 3, 4}));
  EXPECT_EQ(seconds, (std::vector<double>{0.04, 70, 65535})) << "long ones once wrapped";
}

// Half-transparent colours once got darker where nothing lay below them.
TEST(APNG, BlendsOverWhatIsThere) {
  const Color kBelow[] = {{200, 0, 0, 255}, {0, 0, 0, 0}, {200, 0, 0, 102}}, above = {0, 100, 0, 153};
  // An alpha of 153 is 0.6. Over opaque red that leaves 200 * 0.4 = 80 and adds 100 * 0.6 = 60.
  // Over an alpha of 0.4 the sum is 0.6 + 0.4 * 0.4 = 0.76, or 194, and the colours are divided by
  // it: 200 * 0.16 / 0.76 = 42.
  const Color kSeen[] = {{80, 60, 0, 255}, {0, 100, 0, 153}, {42, 79, 0, 194}};
  Picture first = Empty(3, 1, VYR_PIXELFORMAT_RGBA32), second = Empty(3, 1, VYR_PIXELFORMAT_RGBA32);
  for (int x = 0; x < 3; ++x) {
    memcpy(Row(first.get(), 0) + 4 * x, kBelow[x].data(), 4);
    memcpy(Row(second.get(), 0) + 4 * x, above.data(), 4);
  }
  FileBytes file = Save(List(std::move(first), std::move(second)), {10, 10});
  // Chunks runs once, before a byte is changed, so its checksum test sees the file as it was
  // saved.
  for (const Chunk &chunk : Chunks(file))
    if (chunk.type == "fcTL") file[chunk.data + 25] = 1;  // over
  Animation loaded(IMG_LoadAnimationFromStream(Open(file), true));
  ASSERT_TRUE(loaded && loaded->count == 2) << VYR_GetError();
  for (int x = 0; x < 3; ++x) EXPECT_EQ(At(loaded->frames[1], x, 0), kSeen[x]) << x;
}

// There is one palette in the file. Later frames once kept numbers that meant something in their own.
TEST(APNG, FramesShareTheFirstPalette) {
  Picture first = Noise(30, 20, VYR_PIXELFORMAT_INDEX8), second = Noise(30, 20, VYR_PIXELFORMAT_INDEX8, 2);
  VYR_SetSurfaceColorKey(first.get(), true, 5);
  VYR_SetSurfaceColorKey(second.get(), true, 250);
  Picture beyond = Noise(30, 20, VYR_PIXELFORMAT_INDEX8);
  VYR_SetSurfaceColorKey(beyond.get(), true, 0x1234567);  // none of its colours
  EXPECT_FALSE(Save(List(std::move(beyond)), {10}).empty());
  VYR_Palette *palette = VYR_GetSurfacePalette(second.get());
  std::vector<VYR_Color> colors(palette->colors, palette->colors + 256);
  // Entry i now holds what 255 - i held, so equal numbers in the two frames mean different
  // colours.
  std::reverse(colors.begin(), colors.end());
  VYR_SetPaletteColors(palette, colors.data(), 0, 256);  // what is 250 here is 5 there
  Animation loaded(IMG_LoadAnimationFromStream(Open(Save(List(Copy(first), Copy(second)), {10, 10})), true));
  ASSERT_TRUE(loaded && loaded->count == 2) << VYR_GetError();
  ExpectSeenAlike(loaded->frames[0], first.get());
  ExpectSeenAlike(loaded->frames[1], second.get());
}

// Canvases of gigabytes were once made, and copied for each frame, before anyone looked at the file's size.
TEST(APNG, AFewBytesAreNoHugeCanvas) {
  FileBytes file = Save(List(Drawing(0), Drawing(1)), {10, 10});
  // The first chunk is IHDR, which begins with the width. The byte changed below counts 65536s: 8
  // * 65536 + 21 = 524309.
  const size_t width = Chunks(file)[0].data;
  file[width + 1] = 8;  // 524309 x 13
  EXPECT_FALSE(Animation(IMG_LoadAnimationFromStream(Open(file), true)));
}

TEST(APNG, DamagedAnimationsAreStillPictures) {
  const FileBytes good = Save(List(Drawing(0), Drawing(1)), {10, 10});
  for (int frames : {0, 3, 255}) {
    FileBytes file = good;
    // The second chunk is acTL, and this is the lowest byte of its frame count. The file holds two
    // frames, so all three values are wrong.
    file[Chunks(good)[1].data + 3] = uint8_t(frames);
    Animation loaded(IMG_LoadAnimationFromStream(Open(file), true));
    // The sum of that chunk is wrong now, which not every codec takes.
    if (loaded) ExpectSeenAlike(loaded->frames[0], Drawing(0).get());
    EXPECT_TRUE(!loaded || loaded->count == 1);
  }
}
