// Animations of every kind through the same functions.
#include <control.h>
#include <vyr3_image.h>

#include <cstdlib>
#include <filesystem>

#include "animation_files.h"
#include "failing_stream.h"
#include "tests/sweep.h"
#include "tests/system/temporary_folder.h"

static const std::vector<const char *> kTypes =
    HasWebP() ? std::vector{"gif", "png", "webp"} : std::vector{"gif", "png"};
static const char *const kTexts[] = {IMG_PROP_METADATA_TITLE, IMG_PROP_METADATA_AUTHOR, IMG_PROP_METADATA_DESCRIPTION,
                                     IMG_PROP_METADATA_COPYRIGHT, IMG_PROP_METADATA_CREATION_TIME};

struct Settings {
  VYR_PropertiesID id = VYR_CreateProperties();
  ~Settings() { VYR_DestroyProperties(id); }
};

static bool WriteFrames(VYR_IOStream *stream, const char *type, VYR_PropertiesID settings,
                        const std::vector<uint64_t> &durations, int width = 21, int height = 13) {
  VYR_SetPointerProperty(settings, IMG_PROP_ENCODER_STREAM, stream);
  VYR_SetStringProperty(settings, IMG_PROP_ENCODER_TYPE, type);
  IMG_AnimationEncoder *encoder = IMG_CreateAnimationEncoderWithProperties(settings);
  bool written = encoder;
  for (size_t i = 0; written && i < durations.size(); ++i)
    written = IMG_AddAnimationEncoderFrame(encoder, Drawing(int(i) % 4, width, height).get(), durations[i]);
  return encoder && IMG_CloseAnimationEncoder(encoder) && written;
}

static FileBytes Sample(const char *type, const std::vector<uint64_t> &durations = {100, 70, 250}) {
  Settings settings;
  VYR_SetNumberProperty(settings.id, IMG_PROP_ENCODER_QUALITY, 100);
  VYR_SetNumberProperty(settings.id, IMG_PROP_METADATA_LOOP_COUNT, 3);
  for (const char *text : kTexts) VYR_SetStringProperty(settings.id, text, (text + std::string(" <&\"'>")).c_str());
  return Write([&](VYR_IOStream *stream) { return WriteFrames(stream, type, settings.id, durations); });
}

TEST(Animation, KeepsFramesTimesAndTexts) {
  for (const char *type : kTypes) {
    SCOPED_TRACE(type);
    const FileBytes file = Sample(type);
    Animation loaded(IMG_LoadAnimationFromStream(Open(file), true));
    ASSERT_TRUE(loaded) << VYR_GetError();
    ASSERT_EQ(loaded->count, 3);
    EXPECT_EQ(std::vector<int>(loaded->delays, loaded->delays + 3), (std::vector<int>{100, 70, 250}));
    VYR_PropertiesID properties = VYR_GetSurfaceProperties(loaded->frames[0]);
    EXPECT_EQ(VYR_GetNumberProperty(properties, IMG_PROP_METADATA_LOOP_COUNT, 0), 3);
    for (const char *text : kTexts) {
      if (type == std::string("gif") && text != kTexts[2]) continue;  // it has no place for them
      EXPECT_EQ(VYR_GetStringProperty(properties, text, ""), text + std::string(" <&\"'>"));
    }

    // One by one they are the same, also the second time, and when some are skipped.
    IMG_AnimationDecoder *decoder = IMG_CreateAnimationDecoderForStream(Open(file), true, type);
    ASSERT_TRUE(decoder) << VYR_GetError();
    for (int round = 0; round < 2; ++round) {
      uint64_t duration;
      EXPECT_TRUE(IMG_GetAnimationDecoderFrame(decoder, nullptr, &duration));
      EXPECT_EQ(duration, 100u);
      for (int i = 1; i < 3; ++i) {
        VYR_Surface *frame;
        ASSERT_TRUE(IMG_GetAnimationDecoderFrame(decoder, &frame, nullptr));
        ExpectSeenAlike(frame, Drawing(i).get());
        ExpectSeenAlike(frame, loaded->frames[i]);
        VYR_DestroySurface(frame);
      }
      EXPECT_FALSE(IMG_GetAnimationDecoderFrame(decoder, nullptr, &duration));
      EXPECT_EQ(IMG_GetAnimationDecoderStatus(decoder), IMG_DECODER_STATUS_COMPLETE);
      EXPECT_STREQ(VYR_GetError(), "");
      EXPECT_TRUE(IMG_ResetAnimationDecoder(decoder));
    }
    EXPECT_TRUE(IMG_CloseAnimationDecoder(decoder));
  }
}

// A GIF once became one of fewer frames.
TEST(Animation, AFailingStreamGivesNone) {
  for (const char *type : kTypes) {
    const FileBytes bytes = Sample(type);
    FailingFile file = {bytes, bytes.size() * 3 / 4};
    EXPECT_FALSE(Animation(IMG_LoadAnimationFromStream(Open(file), true))) << type;
    EXPECT_STRNE(VYR_GetError(), "");

    const int count = Animation(IMG_LoadAnimationFromStream(Open(bytes), true))->count;
    for (int call = 0; call < 60; ++call) {
      FailingFile once = {bytes, bytes.size(), 0, call};
      Animation animation(IMG_LoadAnimationFromStream(Open(once), true));
      if (animation) EXPECT_EQ(animation->count, count) << type << ", call " << call;
    }
  }
}

// Single frames are rounded, but all together they last as long as they should.
TEST(Animation, TimeDoesNotDrift) {
  for (const char *type : kTypes) {
    SCOPED_TRACE(type);
    Settings thirds;
    VYR_SetNumberProperty(thirds.id, IMG_PROP_TIME_DENOMINATOR, 30);
    const FileBytes file =
        Write([&](VYR_IOStream *stream) { return WriteFrames(stream, type, thirds.id, std::vector<uint64_t>(30, 1)); });
    VYR_SetPointerProperty(thirds.id, IMG_PROP_DECODER_STREAM, Open(file));
    VYR_SetBooleanProperty(thirds.id, IMG_PROP_DECODER_CLOSE_STREAM, true);
    VYR_SetStringProperty(thirds.id, IMG_PROP_DECODER_TYPE, type);
    IMG_AnimationDecoder *decoder = IMG_CreateAnimationDecoderWithProperties(thirds.id);
    uint64_t duration, whole = 0;
    while (IMG_GetAnimationDecoderFrame(decoder, nullptr, &duration)) whole += duration;
    EXPECT_EQ(whole, 30u);
    IMG_CloseAnimationDecoder(decoder);
  }
}

TEST(Animation, AnyPictureIsOneOfOneFrame) {
  if (!HasWebP()) GTEST_SKIP() << "without WebP";
  Picture picture = Noise(9, 5, VYR_PIXELFORMAT_RGB24);
  for (const char *type : {"bmp", "png", "webp"}) {
    const FileBytes file =
        Write([&](VYR_IOStream *stream) { return IMG_SaveTypedToStream(picture.get(), stream, false, type); });
    for (const char *named : {"gif", "apng", "webp", "avif", "xyz"}) {  // a wrong name does no harm
      Animation loaded(IMG_LoadTypedAnimationFromStream(Open(file), true, named));
      ASSERT_TRUE(loaded) << type << " as " << named << ": " << VYR_GetError();
      EXPECT_TRUE(loaded->count == 1 && loaded->width == 9 && loaded->delays[0] == 0);
    }
  }
}

static void ExpectError(bool failed, const char *text) {
  EXPECT_TRUE(failed) << text;
  EXPECT_STREQ(VYR_GetError(), text);
}

// The wrong arguments once emptied the file that was to be replaced, and a full disk went unnoticed.
TEST(Animation, SavesTheWholeOrNothing) {
  if (!HasWebP()) GTEST_SKIP() << "without WebP";
  TemporaryFolder folder;
  Animation animation(IMG_LoadAnimationFromStream(Open(Sample("gif")), true));
  ASSERT_TRUE(animation);
  const auto save_whole = [&](const char *file) { return IMG_SaveAnimation(animation.get(), file); };
  const auto save_frames = [&](const char *file) {
    IMG_AnimationEncoder *encoder = IMG_CreateAnimationEncoder(file);
    if (!encoder) return false;
    for (int i = 0; i < animation->count; ++i) IMG_AddAnimationEncoderFrame(encoder, animation->frames[i], 10);
    return IMG_CloseAnimationEncoder(encoder);
  };
  const auto save = [&](const char *name, int failures = 0) {
    const std::string file = folder / name;
    bool saved[2];
    for (bool frames : {true, false}) {
      EXPECT_TRUE(VYR_SaveFile(file.c_str(), "old", 3));
      FailCalls("Write", failures);
      saved[frames] = frames ? save_frames(file.c_str()) : save_whole(file.c_str());
      FailCalls("Write", 0);
      EXPECT_EQ(saved[frames], std::filesystem::file_size(file) != 3) << name;
    }
    EXPECT_EQ(saved[0], saved[1]) << name;
    return saved[0];
  };
  ExpectError(!save("a.xyz"), "Unsupported image format");
  ExpectError(!save("a.avif"), "VYR_image built without AVIF animation save support");
  ExpectError(!save("a"), "Couldn't determine file type");
  for (const char *name : {"a.gif", "a.png", "a.webp"}) {
    EXPECT_TRUE(save(name)) << VYR_GetError();
    EXPECT_FALSE(save(name, 1000));
    EXPECT_FALSE(save(name, 1)) << "what follows the failure is still written";
  }
  Picture wrong = Drawing(0, 20, 13);
  std::swap(animation->frames[1], *reinterpret_cast<VYR_Surface **>(&wrong));
  for (const char *name : {"a.gif", "a.png", "a.webp"}) {
    EXPECT_FALSE(save_whole((folder / name).c_str())) << name;
    EXPECT_EQ(std::filesystem::file_size(folder / name), 3u);
  }
}

// An APNG that was closed without frames once wrote over the start of the stream.
TEST(Animation, WithoutFramesNothingIsWritten) {
  std::vector<const char *> types = kTypes;
  types.push_back("ani");
  for (const char *type : types) {
    char bytes[64] = "what stands here already";
    VYR_IOStream *stream = VYR_IOFromMem(bytes, sizeof bytes);
    VYR_SeekIO(stream, 30, VYR_IO_SEEK_START);
    IMG_AnimationEncoder *encoder = IMG_CreateAnimationEncoderForStream(stream, false, type);
    ExpectError(!IMG_AddAnimationEncoderFrame(encoder, nullptr, 0), "Parameter 'surface' is invalid");
    ExpectError(!IMG_CloseAnimationEncoder(encoder), "No frames added to animation");
    EXPECT_EQ(VYR_TellIO(stream), 30);
    EXPECT_STREQ(bytes, "what stands here already");
    VYR_CloseIO(stream);
  }
}

TEST(Animation, ChecksWhatItIsGiven) {
  Settings settings;
  ExpectError(!IMG_CreateAnimationDecoderWithProperties(0), "Parameter 'props' is invalid");
  ExpectError(!IMG_CreateAnimationDecoderWithProperties(settings.id), "Couldn't determine file type");
  VYR_SetStringProperty(settings.id, IMG_PROP_ENCODER_TYPE, "gif");
  ExpectError(!IMG_CreateAnimationEncoderWithProperties(settings.id), "No output properties set");
  VYR_SetNumberProperty(settings.id, IMG_PROP_TIME_NUMERATOR, 0);
  ExpectError(!IMG_CreateAnimationEncoderWithProperties(settings.id), "Time base numerator must be > 0");
  ExpectError(!IMG_CreateAnimationEncoder("T:a.xyz"), "Unrecognized output type");
  ExpectError(!IMG_GetAnimationDecoderFrame(nullptr, nullptr, nullptr), "Parameter 'decoder' is invalid");
  EXPECT_EQ(IMG_GetAnimationDecoderStatus(nullptr), -1);
}

TEST(Animation, BecomesAMousePointer) {
  ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
  Animation animation(IMG_LoadAnimationFromStream(Open(Sample("png")), true));
  VYR_Cursor *cursor = IMG_CreateAnimatedCursor(animation.get(), 3, 4);
  EXPECT_TRUE(cursor) << VYR_GetError();
  VYR_DestroyCursor(cursor);
  ExpectError(!IMG_CreateAnimatedCursor(nullptr, 0, 0), "Parameter 'anim' is invalid");
  VYR_Quit();
}

TEST(Animation, SurvivesEveryLackOfMemory) {
  for (const char *type : {"gif", "png", "webp", "ani"}) {
    SCOPED_TRACE(type);
    Settings settings;
    const FileBytes file = Write([&](VYR_IOStream *stream) {
      return WriteFrames(stream, type, settings.id, {10, 10}, 3, 2);
    });
    SweepAllocations([&] {
      Animation loaded(IMG_LoadAnimationFromStream(Open(file), true));
      VYR_IOStream *stream = loaded ? VYR_IOFromDynamicMem() : nullptr;
      return stream && IMG_SaveTypedAnimationToStream(loaded.get(), stream, true, type);
    });
  }
}

// Frames that were refused once left files without a header, or with gaps.
TEST(Animation, IsWholeWithoutTheFramesThatFoundNoMemory) {
  const Picture frames[] = {Drawing(0, 10, 10), Drawing(1, 10, 10), Drawing(2, 10, 10)};
  for (const char *type : kTypes) {
    SCOPED_TRACE(type);
    std::vector<std::pair<FileBytes, int>> files;  // and how many frames they have
    SweepAllocations([&] {
      FileBytes file(10000);
      VYR_IOStream *stream = VYR_IOFromMem(file.data(), file.size());
      IMG_AnimationEncoder *encoder = stream ? IMG_CreateAnimationEncoderForStream(stream, true, type) : nullptr;
      if (!encoder) return false;
      int added = 0;
      for (const Picture &frame : frames) added += IMG_AddAnimationEncoderFrame(encoder, frame.get(), 10);
      if (!IMG_CloseAnimationEncoder(encoder)) return false;
      files.push_back({file, added});
      return true;
    });
    for (auto &[file, added] : files) {
      Animation loaded(IMG_LoadAnimationFromStream(Open(file), true));
      ASSERT_TRUE(loaded) << VYR_GetError() << " with " << added;
      EXPECT_EQ(loaded->count, added);
    }
  }
}

// WebP files once showed the frame before a refused one twice as long.
TEST(Animation, RefusedFramesTakeNoTime) {
  const Picture frame = Drawing(0, 10, 10), other = Drawing(1, 10, 10), wide = Drawing(1, 11, 10);
  for (const char *type : kTypes) {
    if (type == std::string("ani")) continue;  // takes frames of any size
    SCOPED_TRACE(type);
    const FileBytes file = Write([&](VYR_IOStream *stream) {
      IMG_AnimationEncoder *encoder = IMG_CreateAnimationEncoderForStream(stream, false, type);
      EXPECT_TRUE(IMG_AddAnimationEncoderFrame(encoder, frame.get(), 100));
      EXPECT_FALSE(IMG_AddAnimationEncoderFrame(encoder, wide.get(), 50));
      EXPECT_TRUE(IMG_AddAnimationEncoderFrame(encoder, other.get(), 200));
      return IMG_CloseAnimationEncoder(encoder);
    });
    Animation loaded(IMG_LoadAnimationFromStream(Open(file), true));
    ASSERT_TRUE(loaded && loaded->count == 2) << VYR_GetError();
    EXPECT_EQ(loaded->delays[0], 100);
    EXPECT_EQ(loaded->delays[1], 200);
  }
}

// VYR_FUZZ_SECONDS=60 makes a longer run of it.
TEST(Animation, DamageGivesAnErrorOrWhatIsLeft) {
  std::vector<FileBytes> files;
  for (const char *type : kTypes) files.push_back(Sample(type));
  const char *seconds = getenv("VYR_FUZZ_SECONDS");
  const uint64_t end = VYR_GetTicks() + (seconds ? atoi(seconds) * 1000 : 300);
  std::mt19937 random(seconds ? std::random_device()() : 1);
  int loaded = 0, refused = 0;
  while (VYR_GetTicks() < end || loaded + refused < 50) {
    FileBytes file = files[random() % files.size()];
    for (int i = random() % 4; i >= 0; --i) {
      const size_t place = random() % file.size();
      if (random() % 4 == 0)
        file.resize(place + 1);
      else
        file[place] = uint8_t(random());
    }
    VYR_ClearError();
    Animation animation(IMG_LoadAnimationFromStream(Open(file), true));
    ASSERT_TRUE(animation || *VYR_GetError());
    ++(animation ? loaded : refused);
  }
  EXPECT_GT(loaded, 0);
  EXPECT_GT(refused, 0);
}
