// Animations frame by frame: formats decode, and here their frames become whole pictures and their ticks time. A
// decoder belongs to one thread at a time.
#include <vyr3/string.h>

#include <algorithm>
#include <cstring>

#include "animation_file.h"
#include "base/pixel_format.h"
#include "format.h"
#include "picture.h"

// A file that holds one picture: an animation of one frame.
namespace {
// Turns a stream or file into a run of pictures with durations. CreateDecoder checks the request
// and opens the stream, and Start picks the format's table of functions or falls back to
// kOnePicture. IMG_GetAnimationDecoderFrame then takes a frame from the format, draws it on the
// shared canvas unless it is already whole, and converts its ticks with the decoder's clock. The
// canvas, the saved copy and the last disposal carry over from frame to frame, so frames must be
// read in order. A reset starts again from an empty canvas.
struct OnePicture {
  explicit OnePicture(const char *type) : type(VYR_DuplicateString(type)) {}
  OwnedMemory<char> type;
  bool shown = false;
};
bool ReadOnePicture(IMG_AnimationDecoder *decoder, AnimationFrame *frame) {
  auto *one = static_cast<OnePicture *>(decoder->state);
  // True without a picture is how a format reports the end.
  if (one->shown) return true;
  frame->picture = IMG_LoadTypedFromStream(decoder->stream, false, one->type.Get());
  // Marked as shown even if loading failed, so a further call reports the end instead of loading
  // from wherever the stream now stands.
  frame->whole = one->shown = true;
  return frame->picture;
}
bool ResetOnePicture(IMG_AnimationDecoder *decoder) {
  static_cast<OnePicture *>(decoder->state)->shown = false;
  return VYR_SeekIO(decoder->stream, decoder->start, VYR_IO_SEEK_START) == decoder->start;
}
constexpr AnimationFormat kOnePicture = {
    .read_frame = ReadOnePicture, .reset_decoder = ResetOnePicture, .free_decoder_state = FreeState<OnePicture>};
}  // namespace

static void FreeFormatState(IMG_AnimationDecoder *decoder) {
  // The state can be freed only by the format that made it, so this has to run before
  // decoder->format is changed.
  if (decoder->state) decoder->format->free_decoder_state(decoder->state);
  decoder->state = nullptr;
}

static bool FreeDecoder(IMG_AnimationDecoder *decoder) {
  FreeFormatState(decoder);
  VYR_DestroySurface(decoder->canvas);
  VYR_DestroySurface(decoder->saved);
  VYR_DestroyProperties(decoder->properties);
  // A stream that stays with the application counts as closed; otherwise the result of closing it
  // is the caller's.
  bool closed = !decoder->close_stream || VYR_CloseIO(decoder->stream);
  VYR_FreeMemory(decoder);
  return closed;
}

static bool ForgetMetadata(IMG_AnimationDecoder *decoder) {
  VYR_DestroyProperties(decoder->properties);
  decoder->properties = VYR_CreateProperties();
  return decoder->properties || VYR_SetError("Failed to create properties for animation decoder");
}

static bool CanBeOnePicture(IMG_AnimationDecoder *decoder) {
  // The refused attempt has moved the stream, and both the check below and the later loading begin
  // at the picture's start.
  if (VYR_SeekIO(decoder->stream, decoder->start, VYR_IO_SEEK_START) != decoder->start) return false;
  ErrorKeeper keeper;  // why the format refused it
  return !decoder->format || !decoder->format->is_animated || !decoder->format->is_animated(decoder->stream);
}

// A type that says nothing leaves it to the content. A file that the format refuses may still be a single picture, of
// whatever format.
static bool Start(IMG_AnimationDecoder *decoder, const AnimationRequest &request) {
  if (!ForgetMetadata(decoder)) return false;
  decoder->format = FindAnimationFormat(request.type);
  // The content is looked at only if the type names no animated format.
  if (const char *type = decoder->format ? nullptr : DetectAnimationType(decoder->stream))
    decoder->format = FindAnimationFormat(type);
  // Formats may store metadata while they are created, so ignoring it means replacing the whole
  // set afterwards.
  if (decoder->format && decoder->format->create_decoder(decoder, request.settings))
    return !VYR_GetBooleanProperty(request.settings, IMG_PROP_METADATA_IGNORE, false) || ForgetMetadata(decoder);
  // Whatever the refused attempt left behind goes while decoder->format still points to its owner.
  FreeFormatState(decoder);
  if (!HasEnded(decoder->stream) || !CanBeOnePicture(decoder)) return false;
  decoder->format = &kOnePicture;
  // Metadata from the refused attempt is dropped too. The picture is loaded by the type that was
  // asked for, not by a detected one.
  return ForgetMetadata(decoder) && MakeState<OnePicture>(decoder, request.type);
}

static IMG_AnimationDecoder *CreateDecoder(AnimationRequest request) {
  AnimationClock clock;
  // Until a decoder exists, Refuse closes the stream if that was wanted; afterwards FreeDecoder
  // does, so it is closed once.
  if (!CheckRequest(&request, &clock)) return Refuse(request);
  if (!request.stream) {
    if (!request.file) return VYR_SetError("No input properties set"), nullptr;
    request.stream = morphos_file_open(request.file, "rb");
    // A stream opened here has no other owner, so it goes with the decoder or with Refuse.
    request.close_stream = true;
  }
  auto *decoder = request.stream ? AllocateRecord<IMG_AnimationDecoder>() : nullptr;
  if (!decoder) return Refuse(request);
  decoder->stream = request.stream;
  decoder->close_stream = request.close_stream;
  // The animation may begin in the middle of the application's stream; resets return to this
  // place.
  decoder->start = VYR_TellIO(request.stream);
  decoder->clock = clock;
  if (Start(decoder, request)) return decoder;
  // Comes before FreeDecoder, which frees the start position along with the decoder.
  if (!request.close_stream && decoder->start >= 0) ReturnTo(request.stream, decoder->start);
  FreeDecoder(decoder);
  return nullptr;
}

IMG_AnimationDecoder *IMG_CreateAnimationDecoder(const char *file) {
  if (!file || !*file) return InvalidParameter("file"), nullptr;
  return CreateDecoder({.file = file});
}
IMG_AnimationDecoder *IMG_CreateAnimationDecoderForStream(VYR_IOStream *source, bool closeio, const char *type) {
  if (!source) return InvalidParameter("src"), nullptr;
  const AnimationRequest request = {.type = type, .stream = source, .close_stream = closeio};
  // A stream has no name whose ending could tell the type, so one must be given. The refusal still
  // closes the stream if asked to.
  return type && *type ? CreateDecoder(request) : (InvalidParameter("type"), Refuse(request));
}
IMG_AnimationDecoder *IMG_CreateAnimationDecoderWithProperties(VYR_PropertiesID properties) {
  if (!properties) return InvalidParameter("props"), nullptr;
  // The values stand in the order of AnimationRequest's fields. If both a stream and a file are
  // set, the stream is read and the file's name serves at most to tell the type.
  return CreateDecoder(
      {VYR_GetStringProperty(properties, IMG_PROP_DECODER_FILE, nullptr),
       VYR_GetStringProperty(properties, IMG_PROP_DECODER_TYPE, nullptr),
       static_cast<VYR_IOStream *>(VYR_GetPointerProperty(properties, IMG_PROP_DECODER_STREAM, nullptr)),
       VYR_GetBooleanProperty(properties, IMG_PROP_DECODER_CLOSE_STREAM, false), properties});
}

// No file makes more than so many pixels of a byte, but for small pictures.
bool IMG_CheckFrameSize(IMG_AnimationDecoder *decoder, int width, int height) {
  // Up to 16777216 pixels, such as 4096 x 4096, pass whatever the file's size. Beyond that each
  // byte allows 32768 pixels: 20000 x 20000 needs at least 12208 bytes.
  constexpr double kSmall = 1 << 24, kPixelsOfAByte = 1 << 15;
  const double pixels = double(width) * height;
  const int64_t size = VYR_GetIOSize(decoder->stream);
  // A negative size means that it is unknown, and then nothing is refused.
  return pixels <= kSmall || size < 0 || pixels <= double(size) * kPixelsOfAByte ||
         VYR_SetError("The animation's file is too small for its frames");
}

static bool MakeCanvas(IMG_AnimationDecoder *decoder) {
  if (decoder->canvas) return true;
  if (!IMG_CheckFrameSize(decoder, decoder->width, decoder->height)) return false;
  decoder->canvas = VYR_CreateSurface(decoder->width, decoder->height, VYR_PIXELFORMAT_RGBA32);
  // A new canvas has no last frame, so a disposal left over from before a reset must not be
  // applied to it.
  decoder->last_disposal = FrameDisposal::kKeep;
  return decoder->canvas;
}

static void CopyPixels(VYR_Surface *from, VYR_Surface *to) {
  // Copies rows and their padding in one go, which needs two surfaces of the same size, format and
  // pitch.
  memcpy(to->pixels, from->pixels, size_t(from->pitch) * size_t(from->h));
}

// Prepares the canvas for a frame: takes the last one back, if that is wanted, and keeps what will be wanted back.
static bool Dispose(IMG_AnimationDecoder *decoder, const AnimationFrame &next) {
  if (decoder->last_disposal == FrameDisposal::kClear) VYR_FillSurfaceRect(decoder->canvas, &decoder->last_area, 0);
  if (decoder->last_disposal == FrameDisposal::kRestore) CopyPixels(decoder->saved, decoder->canvas);
  // Set before anything below can fail, so that a disposal already carried out isn't repeated by
  // the next call.
  decoder->last_disposal = FrameDisposal::kKeep;
  if (next.disposal == FrameDisposal::kRestore) {
    if (!decoder->saved) decoder->saved = VYR_CreateSurface(decoder->width, decoder->height, decoder->canvas->format);
    if (!decoder->saved) return false;
    // Taken after the last frame's disposal and before the new frame is drawn. If A is kept and B
    // is to be restored, this saves A's canvas, and the frame after B gets it back.
    CopyPixels(decoder->canvas, decoder->saved);
  }
  // Only noted here: it is carried out when the next frame comes, since this one has to be seen
  // first.
  decoder->last_disposal = next.disposal;
  decoder->last_area = {next.x, next.y, next.picture->w, next.picture->h};
  return true;
}

// One colour over another, neither multiplied by its alpha. Blits know only opaque pixels below.
static void BlendPixel(const uint8_t *from, uint8_t *to) {
  // The weights are scaled by 255. Alpha 128 over 255 gives 32640 and 32385, together 65025, so a
  // red of 200 over 100 becomes 150. The upper alpha must not be 0, or two transparent pixels
  // would divide by zero; Blend skips those.
  const uint32_t above = from[3] * 255u, below = (255u - from[3]) * to[3], all = above + below;
  for (int i = 0; i < 3; ++i) to[i] = uint8_t((from[i] * above + to[i] * below + all / 2) / all);
  to[3] = uint8_t((all + 127) / 255);
}

static void Blend(const VYR_Surface *picture, int x, int y, VYR_Surface *canvas) {
  // Columns of the picture that fall on the canvas. With x = -3, a picture 10 wide and a canvas 5
  // wide, columns 3 to 7 land on 0 to 4.
  const int left = std::max(0, -x), right = std::min(picture->w, canvas->w - x);
  for (int row = std::max(0, -y); row < std::min(picture->h, canvas->h - y); ++row) {
    const uint8_t *from = RowOf(picture, row);
    uint8_t *to = RowOf(canvas, y + row);
    for (int i = left; i < right; ++i) {
      const uint8_t alpha = from[4 * i + 3];
      if (alpha == 255)
        memcpy(to + 4 * (x + i), from + 4 * i, 4);
      else if (alpha)
        BlendPixel(from + 4 * i, to + 4 * (x + i));
    }
  }
}

static bool Draw(IMG_AnimationDecoder *decoder, const AnimationFrame &frame) {
  const VYR_Rect place = {frame.x, frame.y, 0, 0};
  // The canvas comes first, because making it resets the disposal that Dispose acts on.
  if (!MakeCanvas(decoder) || !Dispose(decoder, frame)) return false;
  // Without blending the blit overwrites alpha as well. What goes on to Blend must have four bytes
  // a pixel with alpha last, like the canvas.
  if (frame.replace || !HasAlpha(frame.picture->format))
    return VYR_SetSurfaceBlendMode(frame.picture, VYR_BLEND_NONE) &&
           VYR_BlitSurface(frame.picture, nullptr, decoder->canvas, &place);
  Blend(frame.picture, frame.x, frame.y, decoder->canvas);
  return true;
}

static uint64_t ConvertDuration(IMG_AnimationDecoder *decoder, const AnimationFrame &frame) {
  AnimationClock &clock = decoder->clock;
  if (!frame.ticks_per_second) return 0;
  // When the unit changes, the time so far is restated in the new one: 30 ticks at 100 a second
  // become 300 at 1000.
  if (clock.ticks_per_second && clock.ticks_per_second != frame.ticks_per_second)
    clock.elapsed = clock.elapsed * frame.ticks_per_second / clock.ticks_per_second;
  clock.ticks_per_second = frame.ticks_per_second;
  // With the default unit of 1/1000 second, three frames of one tick at 30 a second last 34, 33
  // and 33, together 100.
  return IMG_RescaleDuration(&clock, frame.ticks, clock.denominator, clock.ticks_per_second * clock.numerator);
}

bool IMG_GetAnimationDecoderFrame(IMG_AnimationDecoder *decoder, VYR_Surface **frame, uint64_t *duration) {
  if (frame) *frame = nullptr;
  if (duration) *duration = 0;
  if (!decoder) return InvalidParameter("decoder");
  AnimationFrame next = {};
  // Every early return below leaves this status, except the one at the end of the animation.
  decoder->status = IMG_DECODER_STATUS_FAILED;
  if (!decoder->format->read_frame(decoder, &next)) return false;
  OwnedSurface picture(next.picture);
  // The end also returns false; the status and the cleared error tell it from a failure.
  if (!picture) {
    decoder->status = IMG_DECODER_STATUS_COMPLETE;
    VYR_ClearError();
    return false;
  }
  // Drawn even if the caller wants no picture, because later frames build on the canvas.
  if (!next.whole && !Draw(decoder, next)) return false;
  // The caller owns the result. The canvas is copied since the next frame changes it.
  if (frame) *frame = next.whole ? picture.Take() : VYR_DuplicateSurface(decoder->canvas);
  if (frame && !*frame) return false;
  // Converted even if nobody asks, as the clock must advance with each frame for the rounding to
  // add up.
  uint64_t shown = ConvertDuration(decoder, next);
  if (duration) *duration = shown;
  decoder->status = IMG_DECODER_STATUS_OK;
  return true;
}

IMG_AnimationDecoderStatus IMG_GetAnimationDecoderStatus(IMG_AnimationDecoder *decoder) {
  return decoder ? decoder->status : IMG_DECODER_STATUS_INVALID;
}

bool IMG_ResetAnimationDecoder(IMG_AnimationDecoder *decoder) {
  if (!decoder) return InvalidParameter("decoder");
  // Without a canvas, MakeCanvas starts afresh and forgets the last disposal. The saved copy may
  // stay: its size still fits, and it is rewritten before it is used again.
  VYR_DestroySurface(decoder->canvas);
  decoder->canvas = nullptr;
  return decoder->format->reset_decoder(decoder);
}

VYR_PropertiesID IMG_GetAnimationDecoderProperties(IMG_AnimationDecoder *decoder) {
  // The properties stay the decoder's and are destroyed with it.
  return decoder ? decoder->properties : (InvalidParameter("decoder"), 0);
}

bool IMG_CloseAnimationDecoder(IMG_AnimationDecoder *decoder) {
  return decoder ? FreeDecoder(decoder) : InvalidParameter("decoder");
}
