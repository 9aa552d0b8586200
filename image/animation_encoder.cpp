// Writing animations, frame by frame or whole. An encoder belongs to one thread at a time.
#include <vyr3/string.h>

#include "animation_file.h"
#include "base/errors.h"
#include "base/save_file.h"
#include "base/surface.h"
#include "format.h"

// Whether all of it has become a file, or gone into the application's stream.
static bool FreeEncoder(IMG_AnimationEncoder *encoder, bool whole) {
  if (encoder->state) encoder->format->free_encoder_state(encoder->state);
  VYR_DestroyProperties(encoder->metadata);
  // The stream is set only once BeginFile has succeeded, so a file that was never begun isn't
  // ended.
  if (encoder->file && encoder->stream) whole = EndFile(*encoder->file, whole);
  // The call stands first so that the stream is closed even if the animation isn't whole.
  if (encoder->close_stream) whole = VYR_CloseIO(encoder->stream) && whole;
  VYR_FreeMemory(encoder->file);
  VYR_FreeMemory(encoder);
  return whole;
}

static bool CopyMetadata(IMG_AnimationEncoder *encoder, VYR_PropertiesID settings) {
  // Having nothing to copy is a success, and metadata then stays 0.
  if (!settings || VYR_GetBooleanProperty(settings, IMG_PROP_METADATA_IGNORE, false)) return true;
  encoder->metadata = VYR_CreateProperties();
  // A copy, so the application may change or destroy its own properties while frames are still
  // being added.
  return encoder->metadata && VYR_CopyProperties(settings, encoder->metadata);
}

static bool OpenFile(IMG_AnimationEncoder *encoder, const char *name) {
  encoder->file = AllocateRecord<FileToSave>();
  if (!encoder->file || !BeginFile(encoder->file, name)) return false;
  // Set last: FreeEncoder takes a stream as the sign that the file was begun.
  encoder->stream = encoder->file->stream;
  return true;
}

static bool Start(IMG_AnimationEncoder *encoder, const AnimationRequest &request) {
  // A format may be known for reading and yet have no encoder.
  if (!encoder->format || !encoder->format->create_encoder) return VYR_SetError("Unrecognized output type");
  if (!request.stream && !request.file) return VYR_SetError("No output properties set");
  // For a file the stream is still null here, so create_encoder can't write anything yet.
  if (!CopyMetadata(encoder, request.settings) || !encoder->format->create_encoder(encoder, request.settings))
    return false;
  // The file comes last, so an unknown type or refused settings leave the disk untouched.
  return request.stream || OpenFile(encoder, request.file);
}

static IMG_AnimationEncoder *CreateEncoder(AnimationRequest request, int quality) {
  AnimationClock clock;
  auto *encoder = CheckRequest(&request, &clock) ? AllocateRecord<IMG_AnimationEncoder>() : nullptr;
  // Up to here Refuse deals with the application's stream; from here on FreeEncoder does.
  if (!encoder) return Refuse(request);
  encoder->format = FindAnimationFormat(request.type);
  encoder->stream = request.stream;
  // Only the application's stream is closed this way. That of a file belongs to FileToSave and is
  // ended by EndFile.
  encoder->close_stream = request.stream && request.close_stream;
  encoder->clock = clock;
  encoder->quality = quality;
  if (Start(encoder, request)) return encoder;
  FreeEncoder(encoder, false);
  return nullptr;
}

IMG_AnimationEncoder *IMG_CreateAnimationEncoder(const char *file) {
  if (!file || !*file) return InvalidParameter("file"), nullptr;
  // A quality of -1 stands for none given.
  return CreateEncoder({.file = file}, -1);
}
IMG_AnimationEncoder *IMG_CreateAnimationEncoderForStream(VYR_IOStream *destination, bool closeio, const char *type) {
  if (!destination) return InvalidParameter("dst"), nullptr;
  const AnimationRequest request = {.type = type, .stream = destination, .close_stream = closeio};
  // Even without a usable type the stream is closed if the caller handed it over.
  return type && *type ? CreateEncoder(request, -1) : (InvalidParameter("type"), Refuse(request));
}
IMG_AnimationEncoder *IMG_CreateAnimationEncoderWithProperties(VYR_PropertiesID properties) {
  if (!properties) return InvalidParameter("props"), nullptr;
  // In the order of AnimationRequest's fields. A stream takes precedence over a file, whose name
  // can then still supply the type.
  return CreateEncoder(
      {VYR_GetStringProperty(properties, IMG_PROP_ENCODER_FILE, nullptr),
       VYR_GetStringProperty(properties, IMG_PROP_ENCODER_TYPE, nullptr),
       static_cast<VYR_IOStream *>(VYR_GetPointerProperty(properties, IMG_PROP_ENCODER_STREAM, nullptr)),
       VYR_GetBooleanProperty(properties, IMG_PROP_ENCODER_CLOSE_STREAM, false), properties},
      int(VYR_GetNumberProperty(properties, IMG_PROP_ENCODER_QUALITY, -1)));
}

uint64_t IMG_ConvertEncoderDuration(IMG_AnimationEncoder *encoder, uint64_t duration, uint64_t ticks_per_second) {
  AnimationClock &clock = encoder->clock;
  // The application's unit is numerator/denominator seconds. With 1/1000 and a format of 100 ticks
  // a second, frames of 25 become 2, 3, 2, 3 ticks, together 10. Each call advances the clock, so
  // there must be one per frame, in order.
  return IMG_RescaleDuration(&clock, duration, clock.numerator * ticks_per_second, clock.denominator);
}

bool IMG_AddAnimationEncoderFrame(IMG_AnimationEncoder *encoder, VYR_Surface *frame, uint64_t duration) {
  if (!encoder) return InvalidParameter("encoder");
  if (!frame || frame->w <= 0 || frame->h <= 0) return InvalidParameter("surface");
  if (!IMG_CheckSurfaceForSave(frame)) return false;
  // Frees the converted copy once the frame has been added; the caller's surface is left as it
  // was.
  OwnedSurface converted;
  if (VYR_GetSurfaceColorspace(frame) != VYR_COLORSPACE_SRGB) {
    converted.Reset(frame = IMG_ConvertForSave(frame));
    if (!frame) return false;
  }
  if (encoder->format->add_frame(encoder, frame, duration)) return true;
  // After a stream error, part of a frame may already be written, so the encoder stays spoiled for
  // good. A frame refused for another reason leaves it usable.
  encoder->spoiled |= VYR_GetIOStatus(encoder->stream) == VYR_IO_STATUS_ERROR;
  return false;
}

bool IMG_CloseAnimationEncoder(IMG_AnimationEncoder *encoder) {
  if (!encoder) return InvalidParameter("encoder");
  // Finishing comes before FreeEncoder, which frees the state and the stream it needs. A spoiled
  // animation isn't finished, so it can't pass for whole.
  const bool whole =
      encoder->spoiled ? VYR_SetError("A frame couldn't be written") : encoder->format->finish_encoder(encoder);
  return FreeEncoder(encoder, whole);
}

static bool IsWhole(const IMG_Animation *animation) {
  // Looks at the arrays only; a null or empty frame among them is refused when it is added.
  return (animation && animation->count > 0 && animation->frames && animation->delays) || InvalidParameter("anim");
}

static bool Write(const IMG_Animation *animation, VYR_IOStream *destination, const char *type, int quality) {
  // The encoder isn't told to close the stream, as that is left to Save or SaveFile.
  IMG_AnimationEncoder *encoder = CreateEncoder({.type = type, .stream = destination}, quality);
  if (!encoder) return false;
  bool written = true;
  for (int i = 0; i < animation->count && written; ++i) {
    // A negative delay would turn into an enormous unsigned number, so it counts as 0.
    uint64_t delay = animation->delays[i] > 0 ? uint64_t(animation->delays[i]) : 0;
    written = IMG_AddAnimationEncoderFrame(encoder, animation->frames[i], delay);
  }
  if (written) return IMG_CloseAnimationEncoder(encoder);
  // The caller should learn why the frame failed, not what closing the encoder reports afterwards.
  ErrorKeeper keeper;
  IMG_CloseAnimationEncoder(encoder);
  return false;
}

static bool Save(const IMG_Animation *animation, VYR_IOStream *destination, bool closeio, const char *type,
                 int quality = -1) {
  bool saved =
      IsWhole(animation) && (destination || InvalidParameter("dst")) && Write(animation, destination, type, quality);
  // Closing is tried whether or not the saving worked, and its failure makes the whole result
  // false.
  return (!closeio || !destination || VYR_CloseIO(destination)) && saved;
}
bool IMG_SaveANIAnimationToStream(IMG_Animation *animation, VYR_IOStream *destination, bool closeio) {
  return Save(animation, destination, closeio, "ani");
}
bool IMG_SaveAPNGAnimationToStream(IMG_Animation *animation, VYR_IOStream *destination, bool closeio) {
  return Save(animation, destination, closeio, "png");
}
bool IMG_SaveAVIFAnimationToStream(IMG_Animation *animation, VYR_IOStream *destination, bool closeio, int quality) {
  return Save(animation, destination, closeio, "avifs", quality);
}
bool IMG_SaveGIFAnimationToStream(IMG_Animation *animation, VYR_IOStream *destination, bool closeio) {
  return Save(animation, destination, closeio, "gif");
}
bool IMG_SaveWEBPAnimationToStream(IMG_Animation *animation, VYR_IOStream *destination, bool closeio, int quality) {
  return Save(animation, destination, closeio, "webp", quality);
}

// Files have no ending "avifs". The others that have a quality get a good one.
static bool CanSave(const char *type) {
  if (!type || !*type) return InvalidParameter("type");
  // The comparison gives 0 for equal strings, so "avifs" itself is refused here although the
  // format is known. Whether the format can write is checked later, in Start.
  return (FindAnimationFormat(type) && VYR_CompareStringsCaseless(type, "avifs")) ||
         VYR_SetError("Unsupported image format");
}
static int QualityOf(const char *type) { return VYR_CompareStringsCaseless(type, "webp") ? -1 : 90; }

bool IMG_SaveTypedAnimationToStream(IMG_Animation *animation, VYR_IOStream *destination, bool closeio,
                                    const char *type) {
  // From here on Save closes the stream. If CanSave refuses the type, it has set the error itself,
  // and neither message below applies.
  if (animation && destination && CanSave(type)) return Save(animation, destination, closeio, type, QualityOf(type));
  if (!animation)
    InvalidParameter("anim");
  else if (!destination)
    InvalidParameter("dst");
  // Reached when Save wasn't called, so that closeio holds on this way out too.
  if (destination && closeio) VYR_CloseIO(destination);
  return false;
}

bool IMG_SaveAnimation(IMG_Animation *animation, const char *file) {
  if (!IsWhole(animation)) return false;
  if (!file || !*file) return InvalidParameter("file");
  // The last dot counts: "a.b.webp" gives "webp". A name that ends in a dot gives an empty type,
  // which CanSave refuses.
  const char *dot = strrchr(file, '.');
  if (!dot) return VYR_SetError("Couldn't determine file type");
  // The type is checked before SaveFile is called, so an unsupported ending touches no file.
  return CanSave(dot + 1) && SaveFile(file, [&](VYR_IOStream *destination) {
           return Write(animation, destination, dot + 1, QualityOf(dot + 1));
         });
}
