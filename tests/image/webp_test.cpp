// WebP files, and the documents about a picture that they carry.
#include "animation_files.h"

// Writes pictures to WebP in memory, reads them back and compares, and also loads files that are
// damaged or put together by hand. Save and PushChunk make the bytes, the IMG_ loaders read them,
// and the Picture and Animation wrappers hold the results. Each test skips itself where WebP
// support is absent. Where bytes are changed or skipped by position, the code relies on a still
// file being a 12-byte head followed by a single chunk.
static FileBytes Save(const Picture &picture, float quality) {
  return Write([&](VYR_IOStream *stream) { return IMG_SaveWEBPToStream(picture.get(), stream, false, quality); });
}

TEST(WebP, QualityOf100KeepsEveryPixel) {
  if (!HasWebP()) GTEST_SKIP() << "without WebP";
  Picture clear = Drawing(1), solid = Noise(33, 17, VYR_PIXELFORMAT_BGR24),
          keyed = Noise(20, 10, VYR_PIXELFORMAT_INDEX8);
  // Pixels with index 3 now count as clear, so this picture needs alpha in the file although its
  // format has none.
  VYR_SetSurfaceColorKey(keyed.get(), true, 3);
  for (const Picture *picture : {&clear, &solid, &keyed}) {
    // A quality below the range is no error; it just has to give a smaller file than 100 does.
    const FileBytes exact = Save(*picture, 100), small = Save(*picture, -5);
    ExpectSeenAlike(Picture(IMG_LoadFromStream(Open(exact), true)).get(), picture->get());
    EXPECT_LT(small.size(), exact.size());
  }
  Picture hidden = Noise(30, 20, VYR_PIXELFORMAT_RGBA32);  // colours that nobody sees stay, too
  // Clears one pixel in each row along the diagonal, where x = y: four bytes a pixel, the fourth
  // being alpha. With 30 columns and 20 rows it stays inside the picture.
  for (int y = 0; y < 20; ++y) Row(hidden.get(), y)[4 * y + 3] = 0;
  ExpectSame(Picture(IMG_LoadFromStream(Open(Save(hidden, 100)), true)).get(), hidden.get());

  // Far too little for 600 pixels of noise, so the writing fails and not the encoding. The
  // encoder's own status is then still OK and would make a senseless reason.
  char room[100];
  EXPECT_FALSE(IMG_SaveWEBPToStream(hidden.get(), VYR_IOFromMem(room, sizeof room), true, 100));
  EXPECT_STRNE(VYR_GetError(), "Failed to encode WebP: OK");
}

TEST(WebP, AnAnimationCanBeAStillPicture) {
  if (!HasWebP()) GTEST_SKIP() << "without WebP";
  Picture first = Drawing(1), second = Drawing(2);
  VYR_Surface *frames[] = {first.get(), second.get()};
  int delays[] = {10, 10};
  // Width, height, count, frames, delays. It only points to the arrays above; the pictures stay
  // with first and second.
  IMG_Animation animation = {21, 13, 2, frames, delays};
  const FileBytes file =
      Write([&](VYR_IOStream *stream) { return IMG_SaveWEBPAnimationToStream(&animation, stream, false, 100); });
  ExpectSeenAlike(Picture(IMG_LoadFromStream(Open(file), true)).get(), first.get());
}

// What the file's frames don't cover once had a colour when they were opaque themselves.
TEST(WebP, OpaqueFramesMayLieOnNothing) {
  if (!HasWebP()) GTEST_SKIP() << "without WebP";
  Picture pictures[] = {Empty(32, 32, VYR_PIXELFORMAT_RGBA32), Empty(32, 32, VYR_PIXELFORMAT_RGBA32)};
  for (int i = 0; i < 2; ++i) {
    // The squares cover columns 4 to 13 and 12 to 21. In the second frame columns 4 to 11 must be
    // clear again, so what the first one drew there may not stay.
    const VYR_Rect square = {i * 8 + 4, 8, 10, 10};
    VYR_FillSurfaceRect(pictures[i].get(), &square, VYR_MapSurfaceRGBA(pictures[i].get(), 255, 0, 0, 255));
  }
  VYR_Surface *frames[] = {pictures[0].get(), pictures[1].get()};
  int delays[] = {100, 100};
  IMG_Animation animation = {32, 32, 2, frames, delays};
  const FileBytes file =
      Write([&](VYR_IOStream *stream) { return IMG_SaveWEBPAnimationToStream(&animation, stream, false, 100); });
  Animation loaded(IMG_LoadAnimationFromStream(Open(file), true));
  // Both are needed before the loop reads frames 0 and 1.
  ASSERT_TRUE(loaded && loaded->count == 2) << VYR_GetError();
  for (int i = 0; i < 2; ++i) ExpectSeenAlike(loaded->frames[i], frames[i]);
}

// Damaged files ask for gigabytes.
TEST(WebP, AFewBytesAreNoHugePicture) {
  if (!HasWebP()) GTEST_SKIP() << "without WebP";
  FileBytes file = Save(Drawing(1), 100);
  // Byte 20 is the lossless format's signature; the 28 bits after it hold width - 1 and height -
  // 1, 14 bits each. All set, they ask for 1 GB at four bytes a pixel.
  for (int i = 21; i < 24; ++i) file[i] = 0xFF;  // 16384 wide, and nearly as high
  // Only the low four bits belong to the height. The others hold the alpha flag and the version
  // and must stay, or the file would be refused for another reason.
  file[24] |= 0x0F;
  EXPECT_FALSE(Animation(IMG_LoadAnimationFromStream(Open(file), true)));
  EXPECT_STREQ(VYR_GetError(), "The animation's file is too small for its frames");
}

// Appends a RIFF chunk: type, size, data. The type must have four characters, hence the space in
// "XMP ".
static void PushChunk(FileBytes &file, const char *type, std::string data) {
  file.insert(file.end(), type, type + 4);
  // Lowest byte first, and taken before the padding, which the size doesn't count: three bytes of
  // data give 3, 0, 0, 0 and then four bytes.
  for (int shift = 0; shift < 32; shift += 8) file.push_back(uint8_t(data.size() >> shift));
  if (data.size() % 2) data += '\0';
  file.insert(file.end(), data.begin(), data.end());
}

// Other programs write the same texts in many ways.
TEST(WebP, ReadsTextsOfOtherWriters) {
  if (!HasWebP()) GTEST_SKIP() << "without WebP";
  const struct {
    std::string document;
    // "none" is the fallback given to the property call below, so it stands for no title found.
    const char *title;
  } kCases[] = {
      {"<dc:title>\n Plain &amp; &#65; simple </dc:title>", "Plain & &#65; simple"},
      {"<dc:titles>no</dc:titles><!-- <dc:title>no</dc:title> --><dc:title id='1'>yes</dc:title>", "yes"},
      {"<dc:title><rdf:Alt><rdf:li xml:lang=\"de\">Berg</rdf:li><rdf:li xml:lang='X-Default'> Hill </rdf:li></rdf:Alt>"
       "</dc:title>",
       "Hill"},
      {"<dc:title><rdf:Alt><rdf:li xml:lang=\"de\"> </rdf:li><rdf:li "
       "xml:lang=\"fr\">Mont</rdf:li></rdf:Alt></dc:title>",
       "Mont"},
      {"<dc:title><rdf:Seq><rdf:li>one</rdf:li><rdf:li>two</rdf:li></rdf:Seq></dc:title>", "one"},
      {"<dc:title><rdf:Alt><rdf:li xml:lang=>cut</rdf:li></rdf:Alt></dc:title>", "cut"},
      {"<dc:title>never closed", "none"},
      {"<!-- <dc:title>never closed</dc:title>", "none"},
  };
  const FileBytes still = Save(Drawing(1), 100);  // "RIFF", its size, "WEBP", then one chunk
  // Of several languages x-default wins, in either case of letters; without it, the first text
  // that isn't blank. Space around a title goes, &amp; is decoded, and &#65; stays as written.
  for (const auto &test : kCases) {
    // The size after "RIFF" counts "WEBP" too, so body begins with it.
    FileBytes body = {'W', 'E', 'B', 'P'}, file = {'R', 'I', 'F', 'F'};
    // The length is given because the text contains zeros. Width and height are stored less one in
    // three bytes each: 0x14 is 20, for 21, and 0x0C is 12, for 13.
    PushChunk(body, "VP8X", std::string("\x14\0\0\0\x14\0\0\x0C\0\0", 10));  // has texts, alpha; 21 x 13
    body.insert(body.end(), still.begin() + 12, still.end());
    PushChunk(body, "XMP ", test.document);
    // Written only now, when the body has all of its chunks.
    for (int shift = 0; shift < 32; shift += 8) file.push_back(uint8_t(body.size() >> shift));
    file.insert(file.end(), body.begin(), body.end());
    Animation loaded(IMG_LoadAnimationFromStream(Open(file), true));
    ASSERT_TRUE(loaded) << VYR_GetError();
    VYR_PropertiesID properties = VYR_GetSurfaceProperties(loaded->frames[0]);
    EXPECT_STREQ(VYR_GetStringProperty(properties, IMG_PROP_METADATA_TITLE, "none"), test.title) << test.document;
  }
}
