// GIF files, compared with a plain reader, a plain search for colours, and files made by hand.
#include <algorithm>
#include <map>
#include <set>

#include "animation_files.h"

// GIF stores the low byte first, unlike PNG.
static void Push16(FileBytes &file, int value) { file.insert(file.end(), {uint8_t(value), uint8_t(value >> 8)}); }

struct Image {
  // The disposal says what happens to the frame's area before the next one: 1 keeps it, 2 clears
  // it and 3 brings back what was there. Delays are hundredths of a second, and a negative one
  // leaves out the whole control block, and with it transparency and disposal.
  int x, y, w, h, disposal, delay;
  // The rows stand in the order of the file, which for interlaced images isn't that of the screen.
  std::string pixels;  // digits; 3 is transparent
  bool interlaced = false;
};

// A file of four colours: black, red, green, and one that isn't seen. Each code stands for one pixel.
static FileBytes MakeFile(int width, int height, const std::vector<Image> &images, const std::string &extensions = "") {
  FileBytes file = {'G', 'I', 'F', '8', '9', 'a'};
  Push16(file, width), Push16(file, height);
  // The low bits of 0x81 announce 2 << 1 = 4 colours, which follow after two more bytes.
  file.insert(file.end(), {0x81, 0, 0, 0, 0, 0, 255, 0, 0, 0, 255, 0, 9, 9, 9});
  file.insert(file.end(), extensions.begin(), extensions.end());
  for (const Image &image : images) {
    if (image.delay >= 0) {
      // The lowest bit switches transparency on; the 3 behind the delay is the number that isn't
      // seen.
      file.insert(file.end(), {'!', 0xF9, 4, uint8_t(image.disposal << 2 | 1)});
      Push16(file, image.delay);
      file.insert(file.end(), {3, 0});
    }
    file.push_back(',');
    for (int value : {image.x, image.y, image.w, image.h}) Push16(file, value);
    // With literals of 2 bits, code 4 clears, 5 ends, and codes start out 3 bits wide.
    file.insert(file.end(), {uint8_t(image.interlaced ? 0x40 : 0), 2});
    std::vector<int> codes;
    // Clearing before each pixel keeps the table from growing, so all codes stay 3 bits wide. "12"
    // becomes 4, 1, 4, 2, 5.
    for (char pixel : image.pixels) codes.insert(codes.end(), {4, pixel - '0'});  // 4 forgets what was learnt
    codes.push_back(5);
    uint64_t bits = 0, have = 0;
    FileBytes data;
    for (int code : codes) {
      // Codes are packed from the lowest bit up: 4, 1, 4 make 4 + 8 + 256 = 268, so the first byte
      // is 12 and a 1 is carried over.
      bits |= uint64_t(code) << have;
      for (have += 3; have >= 8; have -= 8, bits >>= 8) data.push_back(uint8_t(bits));
    }
    data.push_back(uint8_t(bits));
    // All data goes into one block, whose length is a single byte. A pixel takes 6 bits, so an
    // image can have 339 pixels at most.
    file.push_back(uint8_t(data.size()));
    file.insert(file.end(), data.begin(), data.end());
    file.push_back(0);
  }
  file.push_back(';');
  return file;
}

// Turns a picture into digits like those of Image, row by row, with a dot where nothing is seen
// and a question mark for a colour that the file doesn't have.
static std::string Seen(VYR_Surface *surface) {
  static const std::map<Color, char> kNames = {
      {{0, 0, 0, 255}, '0'}, {{255, 0, 0, 255}, '1'}, {{0, 255, 0, 255}, '2'}, {{}, '.'}};
  std::string seen;
  for (int y = 0; y < surface->h; ++y)
    for (int x = 0; x < surface->w; ++x) seen += kNames.count(At(surface, x, y)) ? kNames.at(At(surface, x, y)) : '?';
  return seen;
}

TEST(GIF, FramesBuildOnEachOther) {
  // In "kept", the 2 replaces a pixel and the 3 lets the one below show: 1111 becomes 1211. In
  // "restored", the second and third frames are taken back, so the last one draws on 1111 again.
  // Pixels beyond the canvas are dropped, and a frame without area isn't counted.
  const struct {
    const char *what;
    std::vector<Image> images;
    std::vector<std::string> seen;
    std::vector<int> delays;
  } kCases[] = {
      {"kept", {{0, 0, 4, 1, 1, 5, "1111"}, {1, 0, 2, 1, 0, 1, "23"}}, {"1111", "1211"}, {50, 100}},
      {"cleared", {{1, 0, 2, 1, 2, 0, "11"}, {3, 0, 1, 1, 0, -1, "2"}}, {".11.", "...2"}, {100, 100}},
      {"restored",
       {{0, 0, 4, 1, 1, 7, "1111"}, {0, 0, 2, 1, 3, 7, "22"}, {3, 0, 1, 1, 3, 7, "0"}, {2, 0, 1, 1, 0, -1, "2"}},
       {"1111", "2211", "1110", "1121"},
       {70, 70, 70, 70}},
      {"beyond the canvas", {{2, 0, 4, 1, 2, 9, "1212"}, {0, 0, 1, 1, 0, 9, "1"}}, {"..12", "1..."}, {90, 90}},
      {"without area", {{0, 0, 0, 1, 0, 9, ""}, {0, 0, 1, 1, 0, 9, "2"}}, {"2..."}, {90}},
  };
  for (const auto &test : kCases) {
    SCOPED_TRACE(test.what);
    Animation loaded(IMG_LoadAnimationFromStream(Open(MakeFile(4, 1, test.images)), true));
    ASSERT_TRUE(loaded) << VYR_GetError();
    ASSERT_EQ(size_t(loaded->count), test.seen.size());
    for (int i = 0; i < loaded->count; ++i) EXPECT_EQ(Seen(loaded->frames[i]), test.seen[size_t(i)]);
    // Hundredths become milliseconds, but 0 and 1 become 100. A frame without a control block gets
    // the delay of the one before it: 70 in "restored".
    EXPECT_EQ(std::vector<int>(loaded->delays, loaded->delays + loaded->count), test.delays);
  }
}

TEST(GIF, StillPicturesKeepTheirFewColours) {
  Picture whole(IMG_LoadFromStream(Open(MakeFile(2, 5, {{0, 0, 2, 5, 0, 9, "0011223312", true}})), true));
  ASSERT_TRUE(whole) << VYR_GetError();
  EXPECT_EQ(whole->format, VYR_PIXELFORMAT_INDEX8);
  EXPECT_EQ(Seen(whole.get()), "00..221211") << "rows come as 0, 4, 2, 1, 3";
  // The image covers one corner of the canvas, and the rest must be transparent.
  Picture part(IMG_LoadFromStream(Open(MakeFile(2, 2, {{1, 1, 1, 1, 0, 9, "1"}})), true));
  ASSERT_TRUE(part) << VYR_GetError();
  EXPECT_EQ(Seen(part.get()), "...1");

  Picture without_size(IMG_LoadFromStream(Open(MakeFile(0, 0, {{0, 0, 2, 1, 0, 9, "12"}})), true));
  ASSERT_TRUE(without_size) << VYR_GetError();
  EXPECT_EQ(Seen(without_size.get()), "12") << "the first frame tells it";

  FileBytes cut = MakeFile(2, 2, {{0, 0, 2, 2, 0, 9, "1111"}});
  // Header and colours take 25 bytes, the control block 8 and the comma 1. Four more hold x and y,
  // so width and height are missing.
  cut.resize(38);  // in the middle of the image's place
  VYR_IOStream *stream = Open(cut);
  EXPECT_FALSE(IMG_LoadFromStream(stream, false));
  EXPECT_STREQ(VYR_GetError(), "GIF file contains no images");
  EXPECT_EQ(VYR_TellIO(stream), 0);
  VYR_CloseIO(stream);
}

TEST(GIF, ReadsWhatStandsBeforeTheFirstImage) {
  // The lengths are given because the texts contain zeros. Of the two comments the later one
  // counts, and its blocks "He" and "llo" are joined.
  const std::string comment("!\xFE\x03old\x00!\xFE\x02He\x03llo\x00", 17),
      loops("!\xFF\x0BNETSCAPE2.0\x03\x01\x02\x00\x00", 19);
  // The file tells how often to repeat, the property how often to play: 2 repeats are 3 plays, no
  // block means once, and 0 stays 0. The last case keeps 16 bytes of the block and puts zeros for
  // the count and the end.
  const struct {
    std::string extensions;
    int loops;
    const char *description;
  } kCases[] = {{"", 1, ""}, {comment + loops, 3, "Hello"}, {loops.substr(0, 16) + std::string(3, '\0'), 0, ""}};
  for (const auto &test : kCases) {
    Animation loaded(
        IMG_LoadAnimationFromStream(Open(MakeFile(1, 1, {{0, 0, 1, 1, 0, 9, "1"}}, test.extensions)), true));
    ASSERT_TRUE(loaded) << VYR_GetError();
    VYR_PropertiesID properties = VYR_GetSurfaceProperties(loaded->frames[0]);
    EXPECT_EQ(VYR_GetNumberProperty(properties, IMG_PROP_METADATA_LOOP_COUNT, -1), test.loops);
    EXPECT_STREQ(VYR_GetStringProperty(properties, IMG_PROP_METADATA_DESCRIPTION, ""), test.description);
  }
}

// What a file of one frame without transparency holds, read in the plainest way.
struct PlainFile {
  std::vector<Color> colors;
  std::string pixels;
  size_t longest = 0;  // how many codes it had learnt at most
};
// Unpacks the image without using the library, so that a mistake shared by its encoder and decoder
// would still be seen.
static PlainFile ReadPlainly(const FileBytes &file) {
  PlainFile plain;
  // The low three bits n of byte 10 stand for 2 << n colours of 3 bytes, which is 6 << n. The
  // table starts at 13.
  size_t at = 13 + (size_t(6) << (file[10] & 7));
  for (size_t i = 13; i < at; i += 3) plain.colors.push_back({file[i], file[i + 1], file[i + 2], 255});
  // The first comma behind the colours is taken for the start of the image, so nothing before it
  // may contain the byte 44. The comma, the place, the size and the flags are 10 bytes; a palette
  // of the image's own isn't expected behind them.
  at = size_t(std::find(file.begin() + long(at), file.end(), ',') - file.begin()) + 10;
  const int literal_bits = file[at++], clear = 1 << literal_bits;
  std::vector<bool> bits;
  // Blocks start with their length, and a length of zero ends them. All bits are laid out in one
  // row, the lowest of each byte first, as codes cross both bytes and blocks.
  for (; file[at]; at += file[at] + 1u)
    for (size_t i = 1; i <= file[at]; ++i)
      for (int bit = 0; bit < 8; ++bit) bits.push_back(file[at + i] >> bit & 1);
  std::vector<std::string> texts;
  std::string last;
  int width = literal_bits + 1;
  for (size_t place = 0;;) {
    int code = 0;
    if (place + size_t(width) > bits.size()) return ADD_FAILURE() << "no end code", plain;
    for (int bit = 0; bit < width; ++bit) code |= bits[place++] << bit;
    if (code == clear + 1) {
      // Only the padding of the last byte may be left behind the end code.
      EXPECT_LT(bits.size() - place, 8u);
      return plain;
    }
    if (code == clear) {
      // The two empty texts hold the places of the clear and end codes, so the first text learnt
      // gets the number clear + 2.
      texts.assign(size_t(clear) + 2, "");
      for (int i = 0; i < clear; ++i) texts[size_t(i)] = char(i);
      last = "", width = literal_bits + 1;
      continue;
    }
    // A new text is the last one and the first pixel of the current one. The code may be the very
    // text that is being added, which then begins like the last one: with 2-bit literals, 1, 6
    // gives "1" and "11". So it must be added before the code is looked up.
    if (!last.empty() && texts.size() < 4096)
      texts.push_back(last + (size_t(code) < texts.size() ? texts[size_t(code)][0] : last[0]));
    if (size_t(code) >= texts.size()) return ADD_FAILURE() << "code " << code, plain;
    last = texts[size_t(code)];
    plain.pixels += last;
    plain.longest = std::max(plain.longest, texts.size());
    // Codes get wider as soon as the table has filled the current width: with 8 texts, 3 bits
    // become 4. At 12 bits they stay.
    if (texts.size() == size_t(1) << width && width < 12) ++width;
  }
}

// The code for the end was once a bit too short after some pictures: 3 of 1000.
TEST(GIF, OthersReadEveryPacking) {
  std::mt19937 random(5);
  for (int round = 0; round < 400; ++round) {
    // This gives 2 to 256 colours, in powers of two.
    const int colors = 2 << random() % 8, quality = int(random() % 101);
    // Every tenth picture has 120 rows and so up to 24000 pixels, which can fill the table of 4096
    // codes. Small ones end at many different places within a byte.
    Picture picture = Empty(1 + int(random() % 200), round % 10 ? 1 + int(random() % 9) : 120, VYR_PIXELFORMAT_INDEX8);
    std::string pixels;
    for (int y = 0; y < picture->h; ++y)
      for (int x = 0; x < picture->w; ++x)
        pixels += char(Row(picture.get(), y)[x] = uint8_t(random() % unsigned(colors)));
    const FileBytes file = Write([&](VYR_IOStream *stream) {
      VYR_PropertiesID settings = VYR_CreateProperties();
      VYR_SetPointerProperty(settings, IMG_PROP_ENCODER_STREAM, stream);
      VYR_SetStringProperty(settings, IMG_PROP_ENCODER_TYPE, "gif");
      VYR_SetNumberProperty(settings, IMG_PROP_ENCODER_QUALITY, quality);
      IMG_AnimationEncoder *encoder = IMG_CreateAnimationEncoderWithProperties(settings);
      VYR_DestroyProperties(settings);
      return encoder && IMG_AddAnimationEncoderFrame(encoder, picture.get(), 0) && IMG_CloseAnimationEncoder(encoder);
    });
    const PlainFile plain = ReadPlainly(file);
    // The numbers themselves are compared, so the encoder has to keep the palette's order too.
    ASSERT_EQ(plain.pixels, pixels) << "round " << round;
    // A lower quality has to clear the table before it is full.
    EXPECT_LE(plain.longest, quality < 50 ? 3073u : quality < 75 ? 3585u : 4096u);
    ExpectSeenAlike(Picture(IMG_LoadFromStream(Open(file), true)).get(), picture.get());
  }
}

// The tree of colours without any tricks: all of it is searched for each branch that is closed.
struct PlainTree {
  struct Leaf {
    // The age is a running number: the smaller it is, the older the leaf.
    size_t pixels, age;
    std::array<size_t, 3> sums;
  };
  std::map<std::string, Leaf> leaves;  // by path, a digit for each level
  size_t age = 0;

  // A digit takes one bit of each channel, from the highest down: 200, 100, 50 gives 4631421. The
  // lowest bit is left out, so 201, 101, 51 lands in the same leaf.
  static std::string PathOf(const uint8_t *rgb) {
    std::string path;
    for (int bit = 7; bit > 0; --bit)
      path += char('0' + (rgb[0] >> bit & 1) * 4 + (rgb[1] >> bit & 1) * 2 + (rgb[2] >> bit & 1));
    return path;
  }
  void Add(const uint8_t *rgb) {
    // The age is counted up for each pixel, but a leaf that exists keeps its own, so it tells when
    // the colour was first seen.
    Leaf &leaf = leaves.try_emplace(PathOf(rgb), Leaf{0, ++age, {}}).first->second;
    ++leaf.pixels;
    for (size_t i = 0; i < 3; ++i) leaf.sums[i] += rgb[i];
  }
  // Replaces all leaves below one branch by a single leaf in its place. That removes up to 7
  // leaves at once, so the tree can end with fewer than were asked for.
  void CloseOne() {
    std::map<std::string, Leaf> branches;
    for (const auto &[path, leaf] : leaves) {
      Leaf &branch = branches.try_emplace(path.substr(0, path.size() - 1), Leaf{0, SIZE_MAX, {}}).first->second;
      branch.pixels += leaf.pixels;
      branch.age = std::min(branch.age, leaf.age);
      for (size_t i = 0; i < 3; ++i) branch.sums[i] += leaf.sums[i];
    }
    // The leaf 4631 rules out 46, 4 and the root, but not its own parent 463. What remains are
    // branches with nothing but leaves right below them.
    for (const auto &[path, leaf] : leaves)  // those with leaves further down must wait
      for (size_t length = 0; length + 1 < path.size(); ++length) branches.erase(path.substr(0, length));
    // The branch with the fewest pixels is closed first; among equals the deepest, and then the
    // oldest. The encoder has to settle ties in the same way, or the palettes differ.
    auto best = std::min_element(branches.begin(), branches.end(), [](const auto &a, const auto &b) {
      return std::tuple(a.second.pixels, 8 - a.first.size(), a.second.age) <
             std::tuple(b.second.pixels, 8 - b.first.size(), b.second.age);
    });
    std::erase_if(leaves, [&](const auto &leaf) { return leaf.first.starts_with(best->first); });
    // The new leaf counts as the youngest of all. The branch is read from the other map, so
    // erasing the leaves above didn't touch it.
    leaves[best->first] = {best->second.pixels, ++age, best->second.sums};
  }
};

TEST(GIF, ChoosesColoursLikeAPlainSearch) {
  for (unsigned seed = 0; seed < 6; ++seed) {
    Picture picture = Noise(20, 12, VYR_PIXELFORMAT_RGB24, seed);
    PlainTree tree;
    for (int y = 0; y < 12; ++y)
      for (int x = 0; x < 60; x += 3) {
        // Odd seeds keep only four bits of each byte, and the path sees three of them. The change
        // comes before Add, so the tree counts the same pixels that are saved.
        for (int i = 0; i < 3 && seed % 2; ++i) Row(picture.get(), y)[x + i] &= 0x71;  // many pixels a colour
        tree.Add(Row(picture.get(), y) + x);
      }
    while (tree.leaves.size() > 16) tree.CloseOne();
    // The map is sorted by path, so the encoder must write its colours in that order as well.
    std::vector<Color> expected;
    for (const auto &[path, leaf] : tree.leaves)
      expected.push_back({uint8_t(leaf.sums[0] / leaf.pixels), uint8_t(leaf.sums[1] / leaf.pixels),
                          uint8_t(leaf.sums[2] / leaf.pixels), 255});
    // The table in the file has a fixed size, and places that the tree didn't need are black.
    expected.resize(16, {0, 0, 0, 255});
    const FileBytes file = Write([&](VYR_IOStream *stream) {
      VYR_PropertiesID settings = VYR_CreateProperties();
      VYR_SetPointerProperty(settings, IMG_PROP_ENCODER_STREAM, stream);
      VYR_SetStringProperty(settings, IMG_PROP_ENCODER_TYPE, "gif");
      VYR_SetNumberProperty(settings, IMG_PROP_ENCODER_GIF_COLORS, 16);
      IMG_AnimationEncoder *encoder = IMG_CreateAnimationEncoderWithProperties(settings);
      VYR_DestroyProperties(settings);
      return encoder && IMG_AddAnimationEncoderFrame(encoder, picture.get(), 0) && IMG_CloseAnimationEncoder(encoder);
    });
    EXPECT_EQ(ReadPlainly(file).colors, expected) << "seed " << seed;
  }
}

// Other programs, and our own decoder, take delays below 2 for much longer ones.
TEST(GIF, FastAnimationsStayFast) {
  // 16 ms would need a delay of 1 now and then, so such frames get 20 ms: 60 * 20 = 1200. Frames
  // of 25 ms can keep their sum with delays of 2 and 3: 1500. Three of 5 ms become 60.
  for (auto [delay, count, whole] : {std::array{16, 60, 1200}, {25, 60, 1500}, {5, 3, 60}}) {
    std::vector<Picture> frames;
    std::vector<VYR_Surface *> surfaces;
    for (int i = 0; i < count; ++i) frames.push_back(Drawing(i % 4)), surfaces.push_back(frames.back().get());
    std::vector<int> delays(size_t(count), delay);
    IMG_Animation animation = {frames[0]->w, frames[0]->h, count, surfaces.data(), delays.data()};
    const FileBytes file =
        Write([&](VYR_IOStream *stream) { return IMG_SaveGIFAnimationToStream(&animation, stream, false); });
    Animation loaded(IMG_LoadAnimationFromStream(Open(file), true));
    ASSERT_TRUE(loaded) << VYR_GetError();
    EXPECT_EQ(std::accumulate(loaded->delays, loaded->delays + loaded->count, 0), whole) << delay;
  }
}

// A pause of a second behind fast frames once had 20 ms left.
TEST(GIF, PausesStayPauses) {
  struct Case {
    std::vector<int> pattern;
    // The sum of all delays that are read back, or 0 where it isn't compared.
    int times, pause, whole;
  };
  // In the second case 10, 10, 40 can become 20, 20, 20, so 30 rounds and the pause still take
  // 1800 + 300 = 2100. The third has 80 * 50 + 70 = 4070.
  const Case kCases[] = {{{1}, 100, 1000, 0},            // slower than it should be: a frame takes 20 ms at least
                         {{10, 10, 40}, 30, 300, 2100},  // what fast frames get too much, slower ones give back
                         {{15, 1, 39, 25}, 50, 70, 4070}};
  for (const Case &test : kCases) {
    std::vector<int> delays;
    for (int i = 0; i < test.times; ++i) delays.insert(delays.end(), test.pattern.begin(), test.pattern.end());
    delays.push_back(test.pause);
    Picture frame = Drawing(0);
    std::vector<VYR_Surface *> frames(delays.size(), frame.get());
    IMG_Animation animation = {frame->w, frame->h, int(delays.size()), frames.data(), delays.data()};
    const FileBytes file =
        Write([&](VYR_IOStream *stream) { return IMG_SaveGIFAnimationToStream(&animation, stream, false); });
    Animation loaded(IMG_LoadAnimationFromStream(Open(file), true));
    ASSERT_TRUE(loaded) << VYR_GetError();
    // The pause may give back 50 ms at most. In the first case the frames before it are 100 * 19 =
    // 1900 ms too long, which would swallow all of it.
    EXPECT_GE(loaded->delays[loaded->count - 1], test.pause - 50);
    if (test.whole) EXPECT_EQ(std::accumulate(loaded->delays, loaded->delays + loaded->count, 0), test.whole);
  }
}

// It once took 2 GB to find out.
TEST(GIF, TooManyFramesAreRefusedAtOnce) {
  // The images have one pixel, but each frame is a whole canvas: at four bytes a pixel that is 16
  // MB, and 3.2 GB for all 200.
  const std::vector<Image> images(200, {0, 0, 1, 1, 0, 9, "1"});
  const FileBytes file = MakeFile(2000, 2000, images);
  EXPECT_FALSE(Animation(IMG_LoadAnimationFromStream(Open(file), true)));
  EXPECT_STREQ(VYR_GetError(),
               "The animation is too large to be loaded at once: IMG_CreateAnimationDecoder gives its frames one at a "
               "time");
}

TEST(GIF, SaysWhyItCannotBeSaved) {
  VYR_IOStream *stream = VYR_IOFromDynamicMem();
  // Sizes in the file have 16 bits, so 65536 is the first that doesn't fit. A height of 1 keeps
  // the surface small.
  EXPECT_FALSE(IMG_SaveGIFToStream(Empty(65536, 1, VYR_PIXELFORMAT_INDEX8).get(), stream, true));
  EXPECT_STREQ(VYR_GetError(), "Surface dimensions too large for GIF encoding");
}

// What was loaded can be saved again: a picture with all 256 colours and one that isn't seen, or with clear ones.
TEST(GIF, TransparentColoursStayTransparent) {
  // There are two ways to be transparent: one picture has a colour key, the other a palette entry
  // whose alpha is 0. Both must look the same after saving and loading.
  Picture keyed = Noise(40, 30, VYR_PIXELFORMAT_INDEX8), clear = Noise(40, 30, VYR_PIXELFORMAT_INDEX8);
  VYR_SetSurfaceColorKey(keyed.get(), true, 7);
  VYR_Color none = {1, 2, 3, 0};
  VYR_SetPaletteColors(VYR_GetSurfacePalette(clear.get()), &none, 9, 1);
  for (const Picture *picture : {&keyed, &clear}) {
    const FileBytes file =
        Write([&](VYR_IOStream *stream) { return IMG_SaveGIFToStream(picture->get(), stream, false); });
    ExpectSeenAlike(Picture(IMG_LoadFromStream(Open(file), true)).get(), picture->get());
  }
}

// All frames in the colours of the first.
TEST(GIF, OnePaletteForAll) {
  VYR_PropertiesID settings = VYR_CreateProperties();
  const FileBytes file = Write([&](VYR_IOStream *stream) {
    VYR_SetPointerProperty(settings, IMG_PROP_ENCODER_STREAM, stream);
    VYR_SetStringProperty(settings, IMG_PROP_ENCODER_TYPE, "gif");
    VYR_SetBooleanProperty(settings, IMG_PROP_ENCODER_GIF_USE_TABLE, true);
    IMG_AnimationEncoder *encoder = IMG_CreateAnimationEncoderWithProperties(settings);
    // The drawings are temporaries that last until the whole expression is done, so they still
    // exist when the encoder is closed. Both frames are the same drawing, so the first palette has
    // all the colours that the second needs.
    return encoder && IMG_AddAnimationEncoderFrame(encoder, Drawing(1).get(), 0) &&
           IMG_AddAnimationEncoderFrame(encoder, Drawing(1).get(), 0) && IMG_CloseAnimationEncoder(encoder);
  });
  VYR_DestroyProperties(settings);
  Animation loaded(IMG_LoadAnimationFromStream(Open(file), true));
  ASSERT_TRUE(loaded && loaded->count == 2) << VYR_GetError();
  ExpectSeenAlike(loaded->frames[1], Drawing(1).get());
}
