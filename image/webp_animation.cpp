// Animated WebP files. A decoder or an encoder belongs to one thread at a time.
#include <webp/decode.h>
#include <webp/demux.h>
#include <webp/mux.h>

#include <algorithm>
#include <cstring>

#include "base/errors.h"
#include "base/stream.h"
#include "base/surface.h"
#include "webp.h"
#include "xmp.h"

namespace {
// Reads and writes animated WebP files through the table at the end. The decoder keeps the whole
// file in memory and steps through it with libwebp's demuxer; frames come out as they are stored,
// with their offset, blending and disposal, and are not put together here. The encoder is created
// in two steps, since the canvas takes its size from the first frame. Frames are added by the time
// at which they begin, and finishing gives the last one its end, adds metadata and writes the file
// in one go.
struct WEBPDecoder {
  ~WEBPDecoder() {
    WebPDemuxReleaseIterator(&frame);
    WebPDemuxDelete(file);
  }
  // The demuxer points into these bytes without copying them. The destructor's body deletes it
  // before the members go, and that order has to stay.
  OwnedMemory<uint8_t> data;
  WebPDemuxer *file = nullptr;
  // A frame_num of 0 means that no frame has been read yet; libwebp counts frames from 1.
  WebPIterator frame = {};
};
}  // namespace

static void ReadMetadata(const WebPDemuxer *file, VYR_PropertiesID properties) {
  VYR_SetNumberProperty(properties, IMG_PROP_METADATA_FRAME_COUNT, WebPDemuxGetI(file, WEBP_FF_FRAME_COUNT));
  VYR_SetNumberProperty(properties, IMG_PROP_METADATA_LOOP_COUNT, WebPDemuxGetI(file, WEBP_FF_LOOP_COUNT));
  WebPChunkIterator chunk = {};
  // The chunk's bytes lie in the file's own memory, so they are parsed before the iterator is
  // released.
  if (WebPDemuxGetChunk(file, "XMP ", 1, &chunk))
    IMG_ReadXMPPacket(reinterpret_cast<const char *>(chunk.chunk.bytes), chunk.chunk.size, properties);
  WebPDemuxReleaseChunkIterator(&chunk);
}

static bool IMG_CreateWEBPDecoder(IMG_AnimationDecoder *decoder, VYR_PropertiesID) {
  auto *webp = MakeState<WEBPDecoder>(decoder);
  bool animated;
  size_t size;
  if (!webp) return false;
  // Still files pass as well, and the demuxer shows them as one frame. The check goes back to the
  // start, so the load below gets the header, too.
  if (!IsWEBP(decoder->stream, &animated)) return VYR_SetError("Not a valid WebP file");
  webp->data.Reset(static_cast<uint8_t *>(VYR_LoadFileFromStream(decoder->stream, &size, false)));
  if (!webp->data) return false;
  const WebPData data = {webp->data.Get(), size};
  webp->file = WebPDemux(&data);
  if (!webp->file)
    return VYR_SetError("WebPDemux failed to initialize demuxer (not a valid WebP file or corrupted data)");
  decoder->width = int(WebPDemuxGetI(webp->file, WEBP_FF_CANVAS_WIDTH));
  decoder->height = int(WebPDemuxGetI(webp->file, WEBP_FF_CANVAS_HEIGHT));
  ReadMetadata(webp->file, decoder->properties);
  return true;
}

static bool ReadFrame(IMG_AnimationDecoder *decoder, AnimationFrame *next) {
  auto *webp = static_cast<WEBPDecoder *>(decoder->state);
  WebPIterator &frame = webp->frame;
  // The iterator is the only record of progress. After the last frame the result is true with next
  // left untouched, so the end is not an error.
  if (!frame.frame_num) {
    if (!WebPDemuxGetFrame(webp->file, 1, &frame)) return VYR_SetError("Failed to get first frame from WEBP demuxer");
  } else if (!WebPDemuxNextFrame(&frame)) {
    return true;
  }
  // A frame can be smaller than the canvas and has its own size, which is checked before memory is
  // taken for it.
  if (!IMG_CheckFrameSize(decoder, frame.width, frame.height)) return false;
  OwnedSurface picture(
      VYR_CreateSurface(frame.width, frame.height, frame.has_alpha ? VYR_PIXELFORMAT_RGBA32 : VYR_PIXELFORMAT_RGB24));
  if (!picture) return false;
  const auto decode = frame.has_alpha ? WebPDecodeRGBAInto : WebPDecodeRGBInto;
  if (!decode(frame.fragment.bytes, frame.fragment.size, RowOf(picture.Get(), 0),
              size_t(picture->pitch) * size_t(picture->h), picture->pitch))
    return VYR_SetError("Failed to decode frame");
  // True only for a single frame that covers the canvas: one of 80x80 on a canvas of 100x100 is
  // not whole.
  next->whole = frame.num_frames == 1 && frame.width == decoder->width && frame.height == decoder->height;
  next->picture = picture.Take();
  next->x = frame.x_offset, next->y = frame.y_offset;
  next->replace = frame.blend_method == WEBP_MUX_NO_BLEND;
  next->disposal = frame.dispose_method == WEBP_MUX_DISPOSE_BACKGROUND ? FrameDisposal::kClear : FrameDisposal::kKeep;
  // WebP counts in milliseconds, hence 1000 ticks a second. A negative duration becomes 0 before
  // the cast, which would make it huge.
  next->ticks = uint64_t(std::max(frame.duration, 0)), next->ticks_per_second = 1000;
  return true;
}

static bool IMG_ResetWEBPDecoder(IMG_AnimationDecoder *decoder) {
  auto *webp = static_cast<WEBPDecoder *>(decoder->state);
  WebPDemuxReleaseIterator(&webp->frame);
  // Zeroing frame_num makes the next ReadFrame start with frame 1 again; the file and its demuxer
  // stay as they are.
  webp->frame = {};
  return true;
}

namespace {
struct WEBPEncoder {
  ~WEBPEncoder() { WebPAnimEncoderDelete(file); }
  // Null until the first frame arrives. Finishing takes null as a sign that there were no frames.
  WebPAnimEncoder *file = nullptr;
  int width = 0, height = 0;  // of the first frame
  WebPConfig config;
  uint64_t time = 0;  // when the next frame begins, in milliseconds
};
}  // namespace

static bool IMG_CreateWEBPEncoder(IMG_AnimationEncoder *encoder, VYR_PropertiesID) {
  auto *webp = MakeState<WEBPEncoder>(encoder);
  // A negative quality stands for 75, while 0 is kept as the lowest. SetUpWEBP limits the upper
  // end.
  return webp && SetUpWEBP(encoder->quality < 0 ? 75 : float(encoder->quality), &webp->config);
}

// libwebp takes times as int, so they stop at 2147483647 ms, nearly 25 days, instead of wrapping
// to negative ones.
static int TimeOf(const WEBPEncoder &webp) { return int(std::min<uint64_t>(webp.time, INT32_MAX)); }

static bool IMG_AddWEBPEncoderFrame(IMG_AnimationEncoder *encoder, VYR_Surface *frame, uint64_t duration) {
  auto *webp = static_cast<WEBPEncoder *>(encoder->state);
  WebPPicture picture = {};
  if (!webp->file) {
    webp->file = WebPAnimEncoderNew(frame->w, frame->h, nullptr);
    webp->width = frame->w, webp->height = frame->h;
  }
  if (!webp->file) return VYR_SetError("WebPAnimEncoderNew() failed");
  // libwebp would refuse it, too, but first lengthen the frame before it.
  if (frame->w != webp->width || frame->h != webp->height)
    return VYR_SetError("Frame dimensions (%dx%d) do not match the first frame's (%dx%d)", frame->w, frame->h,
                        webp->width, webp->height);
  bool added = ImportToWEBP(frame, webp->config, &picture);
  // The time passed is the frame's beginning; its length follows from the next call. Frames of 100
  // and 50 ms are added at 0 and 100, and finishing passes 150.
  if (added && !WebPAnimEncoderAdd(webp->file, &picture, TimeOf(*webp), &webp->config))
    added = FailToEncodeWEBP(picture);
  WebPPictureFree(&picture);
  // Moves on only after success, so a refused frame leaves no gap.
  if (added) webp->time += IMG_ConvertEncoderDuration(encoder, duration, 1000);
  return added;
}

// Adds what there is: a file of one frame has no loops.
static bool AddMetadata(VYR_PropertiesID metadata, WebPData *file) {
  char *document;
  size_t size;
  if (!IMG_WriteXMPPacket(metadata, &document, &size)) return false;
  OwnedMemory<char> owned(document);
  const int64_t loops = VYR_GetNumberProperty(metadata, IMG_PROP_METADATA_LOOP_COUNT, 0);
  if (!document && loops <= 0) return true;
  // With true the mux copies the file, which is why the old bytes can be cleared before the new
  // ones are assembled into the same struct.
  Owner<WebPMux, WebPMuxDelete> mux(WebPMuxCreate(file, true));
  if (!mux) return VYR_SetError("WebPMuxCreateInternal() failed.");
  WebPMuxAnimParams params;
  // Fails for a file without animation, and the loop count is then passed over. Reading the
  // parameters first keeps the background colour as it is.
  if (WebPMuxGetAnimationParams(mux.Get(), &params) == WEBP_MUX_OK) {
    // The file has 16 bits for the count, where 0 means endless: 70000 becomes 65535, and a
    // negative count becomes 0.
    params.loop_count = int(std::clamp<int64_t>(loops, 0, 0xFFFF));
    if (WebPMuxSetAnimationParams(mux.Get(), &params) != WEBP_MUX_OK)
      return VYR_SetError("WebPMuxSetAnimationParams() failed");
  }
  const WebPData xmp = {reinterpret_cast<const uint8_t *>(document), size};
  if (document && WebPMuxSetChunk(mux.Get(), "XMP ", &xmp, true) != WEBP_MUX_OK)
    return VYR_SetError("WebPMuxSetChunk() failed for XMP data");
  WebPDataClear(file);
  return WebPMuxAssemble(mux.Get(), file) == WEBP_MUX_OK || VYR_SetError("WebPMuxAssemble() failed");
}

static bool IMG_FinishWEBPEncoder(IMG_AnimationEncoder *encoder) {
  auto *webp = static_cast<WEBPEncoder *>(encoder->state);
  if (!webp->file) return VYR_SetError("No frames added to animation");
  // A null picture ends the animation: its time is the end of the last frame.
  if (!WebPAnimEncoderAdd(webp->file, nullptr, TimeOf(*webp), &webp->config))
    return VYR_SetError("WebPAnimEncoderAdd() failed");
  WebPData file = {};
  bool written = WebPAnimEncoderAssemble(webp->file, &file) || VYR_SetError("WebPAnimEncoderAssemble() failed");
  // A failed step skips those after it, so nothing reaches the stream unless encoding and metadata
  // succeeded. The data is cleared in either case.
  written = written && AddMetadata(encoder->metadata, &file) &&
            VYR_WriteIO(encoder->stream, file.bytes, file.size) == file.size;
  WebPDataClear(&file);
  return written;
}

const AnimationFormat kWEBPAnimation = {.create_decoder = IMG_CreateWEBPDecoder,
                                        .read_frame = ReadFrame,
                                        .reset_decoder = IMG_ResetWEBPDecoder,
                                        .count_frames = [](IMG_AnimationDecoder *decoder) -> uint64_t {
                                          return WebPDemuxGetI(static_cast<WEBPDecoder *>(decoder->state)->file,
                                                               WEBP_FF_FRAME_COUNT);
                                        },
                                        .free_decoder_state = FreeState<WEBPDecoder>,
                                        .create_encoder = IMG_CreateWEBPEncoder,
                                        .add_frame = IMG_AddWEBPEncoderFrame,
                                        .finish_encoder = IMG_FinishWEBPEncoder,
                                        .free_encoder_state = FreeState<WEBPEncoder>,
                                        .is_animated =
                                            [](VYR_IOStream *source) {
                                              bool animated;
                                              // The order matters: animated may be unset when
                                              // IsWEBP returns false.
                                              return IsWEBP(source, &animated) && animated;
                                            }};
