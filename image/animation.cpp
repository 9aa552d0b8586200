// Whole animations. Any thread; an animation or a stream belongs to one at a time.
#include <vyr3/string.h>

#include <algorithm>
#include <cstring>

#include "animation_file.h"
#include "base/errors.h"
#include "base/list.h"
#include "base/surface.h"
#include "format.h"

// Loads whole animations by running a decoder to its end. The public loaders settle on a type
// name, then Load collects frames and delays in lists, copies the metadata to the first frame's
// surface and hands both arrays to the animation. The decoder is closed whether that worked or
// not, and after a failure the function below frees the frames read so far, which is why it copes
// with a null animation and with missing frames.
void IMG_FreeAnimation(IMG_Animation *animation) {
  if (!animation) return;
  for (int i = 0; animation->frames && i < animation->count; ++i) VYR_DestroySurface(animation->frames[i]);
  VYR_FreeMemory(animation->frames);
  VYR_FreeMemory(animation->delays);
  VYR_FreeMemory(animation);
}

// Small files can hold many large frames: all together they stay below what a program with 32-bit addresses could keep.
static bool ReadFrames(IMG_AnimationDecoder *decoder, List<VYR_Surface *> *frames, List<int> *delays) {
  // With 100 frames announced, the first may take 21474836 bytes, a hundredth of this, so a file
  // that is too large is refused after one frame. From the second on, the sum is held against the
  // whole limit.
  constexpr uint64_t kMost = uint64_t(2) << 30;
  const uint64_t count = decoder->format->count_frames ? decoder->format->count_frames(decoder) : 1;
  uint64_t bytes = 0;
  for (;;) {
    VYR_Surface *frame;
    uint64_t duration;
    if (!IMG_GetAnimationDecoderFrame(decoder, &frame, &duration)) break;
    frames->Push(frame);
    delays->Push(int(std::min<uint64_t>(duration, INT32_MAX)));
    bytes += uint64_t(frame->pitch) * uint64_t(frame->h);
    // The list didn't take this frame, so nobody else would free it. When only the delays fail,
    // the frame is in the list and Load frees it.
    if (frames->Failed()) VYR_DestroySurface(frame);
    if (frames->Failed() || delays->Failed()) return false;
    // The first one tells how large all will be.
    if (bytes > (frames->Count() == 1 ? kMost / std::max<uint64_t>(count, 1) : kMost))
      return VYR_SetError(
          "The animation is too large to be loaded at once: IMG_CreateAnimationDecoder gives its frames one at a time");
  }
  // The loop ends on an error just as on the last frame; only the status tells them apart.
  if (IMG_GetAnimationDecoderStatus(decoder) != IMG_DECODER_STATUS_COMPLETE) return false;
  return !frames->Empty() || VYR_SetError("Animation didn't contain any frames");
}

static IMG_Animation *Load(IMG_AnimationDecoder *decoder) {
  List<VYR_Surface *> frames;
  List<int> delays;
  auto *animation = decoder ? AllocateRecord<IMG_Animation>() : nullptr;
  bool loaded = animation && ReadFrames(decoder, &frames, &delays);
  if (loaded) {
    VYR_PropertiesID properties = VYR_GetSurfaceProperties(frames[0]);
    // This has to happen before the decoder is closed, as the properties are the decoder's.
    loaded = properties && VYR_CopyProperties(IMG_GetAnimationDecoderProperties(decoder), properties);
  }
  if (decoder) IMG_CloseAnimationDecoder(decoder);
  if (animation) {
    // The count and the size are taken while the lists still hold the frames; Take hands their
    // arrays over. IMG_FreeAnimation relies on this count after a failure, too.
    animation->count = int(frames.Count());
    if (loaded) animation->width = frames[0]->w, animation->height = frames[0]->h;
    animation->frames = frames.Take();
    animation->delays = delays.Take();
  }
  if (loaded) return animation;
  IMG_FreeAnimation(animation);
  return nullptr;
}

static IMG_Animation *Load(VYR_IOStream *source, const char *type) {
  return Load(IMG_CreateAnimationDecoderForStream(source, false, type));
}
IMG_Animation *IMG_LoadANIAnimationFromStream(VYR_IOStream *source) { return Load(source, "ani"); }
IMG_Animation *IMG_LoadAPNGAnimationFromStream(VYR_IOStream *source) { return Load(source, "png"); }
IMG_Animation *IMG_LoadAVIFAnimationFromStream(VYR_IOStream *source) { return Load(source, "avifs"); }
IMG_Animation *IMG_LoadGIFAnimationFromStream(VYR_IOStream *source) { return Load(source, "gif"); }
IMG_Animation *IMG_LoadWEBPAnimationFromStream(VYR_IOStream *source) { return Load(source, "webp"); }

// The content decides; the type only helps with still pictures that nobody can tell by it.
static const char *FindType(VYR_IOStream *source, const char *type) {
  if (const char *detected = DetectAnimationType(source)) return detected;
  return type && *type ? type : "?";
}

IMG_Animation *IMG_LoadTypedAnimationFromStream(VYR_IOStream *source, bool closeio, const char *type) {
  if (!source) return InvalidParameter("src"), nullptr;
  bool can_seek = VYR_SeekIO(source, 0, VYR_IO_SEEK_CURRENT) >= 0;
  IMG_Animation *animation = can_seek ? Load(source, FindType(source, type)) : nullptr;
  if (closeio) VYR_CloseIO(source);
  // Set after closing, so that closing can't replace this error with another.
  if (!can_seek) VYR_SetError("Can't seek in this data source");
  return animation;
}
IMG_Animation *IMG_LoadAnimationFromStream(VYR_IOStream *source, bool closeio) {
  return IMG_LoadTypedAnimationFromStream(source, closeio, nullptr);
}
IMG_Animation *IMG_LoadAnimation(const char *file) {
  VYR_IOStream *source = morphos_file_open(file, "rb");
  if (!source) return nullptr;
  // The ending is only a hint for FindType: "walk.gif" gives "gif", a name without a dot gives
  // null.
  const char *dot = strrchr(file, '.');
  return IMG_LoadTypedAnimationFromStream(source, true, dot ? dot + 1 : nullptr);
}

VYR_Cursor *IMG_CreateAnimatedCursor(IMG_Animation *animation, int hot_x, int hot_y) {
  if (!animation) return InvalidParameter("anim"), nullptr;
  List<VYR_CursorFrameInfo> frames;
  for (int i = 0; i < animation->count; ++i) {
    // A negative delay becomes 0; the cast alone would make 4294967295 of -1.
    frames.Push({animation->frames[i], uint32_t(std::max(animation->delays[i], 0))});
  }
  return frames.Failed() ? nullptr : VYR_CreateAnimatedCursor(frames.Data(), int(frames.Count()), hot_x, hot_y);
}
