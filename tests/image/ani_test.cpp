// Animated mouse pointers.
#include <vyr3_image.h>

#include <cstdlib>

#include "tests/pixels/pictures.h"

static std::string Chunk(const std::string &name, std::string data) {
  std::string size(4, 0);
  for (int i = 0; i < 4; ++i) size[size_t(i)] = char(data.size() >> 8 * i);
  if (data.size() % 2) data += '\0';
  return name + size + data;
}
static std::string Numbers(std::initializer_list<uint32_t> numbers) {
  std::string bytes;
  for (uint32_t number : numbers)
    for (int i = 0; i < 4; ++i) bytes += char(number >> 8 * i);
  return bytes;
}
static std::string Header(uint32_t frames, uint32_t steps, uint32_t flags) {
  return Chunk("anih", Numbers({36, frames, steps, 0, 0, 0, 0, 6, flags}));
}

// An icon whose width tells which one it is.
static std::string Icon(int width) {
  Picture picture = Empty(width, 1, VYR_PIXELFORMAT_RGB24);
  std::string file(1000, 0);
  VYR_IOStream *stream = VYR_IOFromMem(file.data(), file.size());
  EXPECT_TRUE(IMG_SaveICOToStream(picture.get(), stream, false));
  file.resize(size_t(VYR_TellIO(stream)));
  VYR_CloseIO(stream);
  return Chunk("icon", file);
}

static IMG_AnimationDecoder *Open(const std::string &chunks, size_t missing = 0) {
  std::string file = Chunk("RIFF", "ACON" + chunks);
  file.resize(file.size() - missing);
  VYR_IOStream *stream = VYR_IOFromDynamicMem();
  VYR_WriteIO(stream, file.data(), file.size());
  VYR_SeekIO(stream, 0, VYR_IO_SEEK_START);
  return IMG_CreateAnimationDecoderForStream(stream, true, "ani");
}

TEST(AnimatedPointer, PlaysItsSteps) {
  const std::string frames = Chunk("LIST", "fram" + Icon(1) + Icon(2) + Icon(3));
  const std::string sequence = Chunk("seq ", Numbers({2, 2, 0, 1, 0})),
                    rates = Chunk("rate", Numbers({6, 60, 3, 1, 1}));
  struct Case {
    std::string chunks;
    std::vector<int> widths, durations;
  };
  const Case kCases[] = {{Header(3, 5, 1) + sequence + frames, {1, 2, 3, 1, 2}, {100, 100, 100, 100, 100}},
                         {Header(3, 5, 3) + rates + sequence + frames, {3, 3, 1, 2, 1}, {100, 1000, 50, 17, 16}}};
  for (const Case &test : kCases) {
    IMG_AnimationDecoder *decoder = Open(test.chunks + Chunk("LIST", "INFO" + Chunk("INAM", {"Odd\0", 4})));
    ASSERT_TRUE(decoder) << VYR_GetError();
    VYR_PropertiesID properties = IMG_GetAnimationDecoderProperties(decoder);
    EXPECT_STREQ(VYR_GetStringProperty(properties, IMG_PROP_METADATA_TITLE, ""), "Odd");
    EXPECT_EQ(VYR_GetNumberProperty(properties, IMG_PROP_METADATA_FRAME_COUNT, 0), 5);
    for (size_t i = 0; i < 5; ++i) {
      VYR_Surface *frame = nullptr;
      uint64_t duration = 0;
      ASSERT_TRUE(IMG_GetAnimationDecoderFrame(decoder, &frame, &duration)) << VYR_GetError();
      EXPECT_EQ(frame->w, test.widths[i]);
      EXPECT_NEAR(int(duration), test.durations[i], 1);
      VYR_DestroySurface(frame);
    }
    EXPECT_FALSE(IMG_GetAnimationDecoderFrame(decoder, nullptr, nullptr));
    EXPECT_EQ(IMG_GetAnimationDecoderStatus(decoder), IMG_DECODER_STATUS_COMPLETE);
    EXPECT_TRUE(IMG_CloseAnimationDecoder(decoder));
  }
}

TEST(AnimatedPointer, RefusesDamage) {
  const std::string frames = Chunk("LIST", "fram" + Icon(1) + Icon(2));
  const std::pair<std::string, const char *> kCases[] = {
      {Chunk("rate", Numbers({1})) + Header(1, 1, 1), "Missing ANI header"},
      {Header(2, 2, 3) + Chunk("seq ", Numbers({0, 2})) + frames, "Invalid sequence chunk"},
      {Header(2, 2, 1) + Chunk("rate", Numbers({0})) + frames, "Invalid rate chunk"},
      {Header(3, 3, 1) + frames, "Missing frames, read 2 of 3"},
      {Header(2, 1 << 30, 1) + frames, "Invalid ANI header"},  // would play for a year, and fill the memory
      {Header(2, 2, 0) + frames, "Raw ANI frames are unsupported"},
      {Header(2, 2, 1) + "LIST\xFF\xFF\xFF\xFF", "Truncated ANI data"},
      {Chunk("LIST", "INFO"), "Incomplete ANI data"}};
  for (auto &[chunks, error] : kCases) {
    EXPECT_FALSE(Open(chunks));
    EXPECT_STREQ(VYR_GetError(), error);
  }
  EXPECT_FALSE(Open(Header(2, 2, 1) + frames, Icon(2).size() + 1));  // once without any error
  EXPECT_STREQ(VYR_GetError(), "Corrupt ANI data while reading frame list");
}

// VYR_FUZZ_SECONDS=60 makes a longer run of it.
TEST(AnimatedPointer, DamageGivesAnErrorOrFrames) {
  const std::string whole = Header(2, 3, 3) + Chunk("rate", Numbers({1, 2, 3})) + Chunk("seq ", Numbers({0, 1, 0})) +
                            Chunk("LIST", "fram" + Icon(1) + Icon(2)) +
                            Chunk("LIST", "INFO" + Chunk("INAM", "name") + Chunk("IART", "author"));
  const char *seconds = getenv("VYR_FUZZ_SECONDS");
  const uint64_t end = VYR_GetTicks() + (seconds ? atoi(seconds) * 1000 : 200);
  std::mt19937 random(seconds ? std::random_device()() : 1);
  while (VYR_GetTicks() < end) {
    std::string chunks = whole;
    for (int i = random() % 4; i >= 0; --i) chunks[random() % chunks.size()] = char(random());
    if (random() % 4 == 0) chunks.resize(random() % chunks.size());
    VYR_ClearError();
    IMG_AnimationDecoder *decoder = Open(chunks);
    ASSERT_TRUE(decoder || *VYR_GetError());
    int frames = 0;
    while (decoder && frames < 1000 && IMG_GetAnimationDecoderFrame(decoder, nullptr, nullptr)) ++frames;
    if (decoder) IMG_CloseAnimationDecoder(decoder);
  }
}

TEST(AnimatedPointer, SavesWhatItLoads) {
  Picture first = Noise(32, 32, VYR_PIXELFORMAT_ARGB8888, 1), second = Noise(32, 32, VYR_PIXELFORMAT_ARGB8888, 2);
  VYR_SetNumberProperty(VYR_GetSurfaceProperties(second.get()), "VYR.surface.hotspot.x", 9);
  VYR_PropertiesID settings = VYR_CreateProperties();
  VYR_SetStringProperty(settings, IMG_PROP_ENCODER_FILE, "T:pointer.ani");
  VYR_SetStringProperty(settings, IMG_PROP_METADATA_AUTHOR, "Ann");
  IMG_AnimationEncoder *encoder = IMG_CreateAnimationEncoderWithProperties(settings);
  ASSERT_TRUE(encoder) << VYR_GetError();
  Picture drawn(VYR_DuplicateSurface(first.get()));
  EXPECT_TRUE(IMG_AddAnimationEncoderFrame(encoder, drawn.get(), 100));
  VYR_FillSurfaceRect(drawn.get(), nullptr, 0);  // a program may use one surface for all frames
  EXPECT_TRUE(IMG_AddAnimationEncoderFrame(encoder, second.get(), 50));
  ASSERT_TRUE(IMG_CloseAnimationEncoder(encoder)) << VYR_GetError();
  VYR_DestroyProperties(settings);

  IMG_Animation *animation = IMG_LoadAnimation("T:pointer.ani");
  ASSERT_TRUE(animation) << VYR_GetError();
  ASSERT_EQ(animation->count, 2);
  EXPECT_EQ(animation->delays[0], 100);
  EXPECT_EQ(animation->delays[1], 50);
  VYR_PropertiesID properties = VYR_GetSurfaceProperties(animation->frames[0]);
  EXPECT_STREQ(VYR_GetStringProperty(properties, IMG_PROP_METADATA_AUTHOR, ""), "Ann");
  properties = VYR_GetSurfaceProperties(animation->frames[1]);
  EXPECT_EQ(VYR_GetNumberProperty(properties, "VYR.surface.hotspot.x", 0), 9);
  for (int i : {0, 1}) {
    Picture plain(VYR_ConvertSurface(animation->frames[i], VYR_PIXELFORMAT_ARGB8888));
    ExpectSame(plain.get(), i ? second.get() : first.get());
  }
  IMG_FreeAnimation(animation);
}
