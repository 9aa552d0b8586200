// Animated PNG files: their frames are the compressed data of small PNG files, which is how they are decoded. A decoder
// belongs to one thread at a time.
#include "apng.h"

#include <vyr3/string.h>

#include <algorithm>
#include <cstring>

#include "apng_chunks.h"
#include "apng_encoder.h"
#include "base/errors.h"
#include "base/reader.h"
#include "base/surface.h"
#include "format.h"
#include "picture.h"

namespace {
// Reads an animated PNG's chunks into memory once, when the decoder is created, and later decodes
// its frames one at a time. ReadChunks sorts the chunks: small ones set up the header, frames,
// colours and metadata, while the compressed data of all frames goes into one list, in which each
// Frame marks its stretch. ReadFrame has DecodeFrame wrap such a stretch as a PNG file of its own,
// and passes on place, disposal and ticks for the caller to draw. The order of the chunks matters,
// because data belongs to the frame announced last.
struct Frame {
  uint32_t sequence, width, height, x, y;
  uint16_t ticks, ticks_per_second;
  uint8_t disposal, blending;
  size_t start, size;  // of its data
  bool is_picture;     // which everyone shows: no frame data belongs to it
};

struct APNGDecoder {
  uint8_t header[13] = {};  // of the picture; a frame has its own size
  // As the file announces it; creation makes sure that at least so many frames were found.
  uint32_t frame_count = 0;
  bool animated = false;
  Chunks colors;       // the chunks that each frame needs
  List<uint8_t> data;  // of all frames
  List<Frame> frames;
  // The frame to decode next; equal to frame_count at the end.
  size_t next = 0;
};

struct ChunkHeader {
  uint32_t size;
  // Four letters and a zero. The zero comes from the initialization in ReadChunks, and Is needs it
  // to compare.
  char type[5];
  bool Is(const char *wanted) const { return !strcmp(type, wanted); }
};
}  // namespace

// As far as it is there: what a damaged file announces is never allocated before it has been seen.
static bool ReadData(BlockReader &reader, size_t size, List<uint8_t> *to) {
  uint8_t block[4096];
  // Memory grows with what was really read, at most 4096 bytes at a time, whatever size the chunk
  // claims.
  while (size && !reader.Failed() && !to->Failed()) {
    const size_t part = reader.Read(block, std::min(size, sizeof block));
    to->Append(block, part);
    size -= part;
  }
  return !reader.Failed() ? !to->Failed() : VYR_SetError("Unexpected end of data");
}

static void ReadText(const uint8_t *data, size_t size, VYR_PropertiesID properties) {
  const auto *name = reinterpret_cast<const char *>(data);
  const size_t length = size ? strnlen(name, size) : 0;  // without data there is no name to look at
  // No zero byte ends the name, so there is no text to store.
  if (length == size) return;
  List<char> text;
  // For "Title", a zero and "Sun", the size is 9 and the length 5, which leaves 3 bytes of text.
  // They have no zero of their own, hence the one added below.
  text.Append(name + length + 1, size - length - 1);
  text.Push('\0');
  for (auto [known, property] : kPNGTexts) {
    if (!text.Failed() && !VYR_CompareStringsCaseless(name, known))
      VYR_SetStringProperty(properties, property, text.Data());
  }
}

static bool AddFrame(const uint8_t *data, APNGDecoder *apng) {
  // Reads 26 bytes, which the caller has checked. The frame's data will begin where the list ends
  // now, and as later data goes to the last frame only, each stretch stays in one piece.
  apng->frames.Push({ReadU32BE(data), ReadU32BE(data + 4), ReadU32BE(data + 8), ReadU32BE(data + 12),
                     ReadU32BE(data + 16), ReadU16BE(data + 20), ReadU16BE(data + 22), data[24], data[25],
                     apng->data.Count(), 0});
  return !apng->frames.Failed() || VYR_SetError("Out of memory for fcTL chunks");
}

// The data of a picture that stands before the first frame isn't part of the animation.
static bool ReadFrameData(BlockReader &reader, const ChunkHeader &chunk, APNGDecoder *apng) {
  Frame *frame = apng->frames.Empty() ? nullptr : apng->frames.end() - 1;
  size_t size = chunk.size;
  // IDAT is part of the animation only if the last fcTL has the sequence number 0.
  bool wanted = frame && !frame->sequence;
  if (chunk.Is("fdAT")) {
    if (size < 4) return VYR_SetError("Invalid fdAT chunk size");
    const uint32_t sequence = reader.Get32BE();
    // With fcTL 1 followed by fdAT 2, the data belongs to that frame. A number that isn't higher
    // than the frame's own, or a frame already filled from IDAT, has it skipped.
    wanted = frame && sequence > frame->sequence && !frame->is_picture;
    // The sequence number isn't compressed data, so it counts neither for reading nor for the
    // frame's size.
    size -= 4;
  }
  if (!wanted) return reader.Skip(size), true;
  frame->is_picture = chunk.Is("IDAT");
  frame->size += size;
  return ReadData(reader, size, &apng->data);
}

static bool HasSize(const ChunkHeader &chunk, uint32_t size) {
  return chunk.size == size || VYR_SetError("Invalid %s chunk size", chunk.type);
}

// A chunk of few bytes.
static bool ReadSmallChunk(BlockReader &reader, const ChunkHeader &chunk, IMG_AnimationDecoder *decoder) {
  auto *apng = static_cast<APNGDecoder *>(decoder->state);
  List<uint8_t> data;
  if (!ReadData(reader, chunk.size, &data)) return false;
  if (chunk.Is("IHDR")) {
    // The size must match exactly before the bytes are copied or read at fixed places; the same
    // goes for acTL and fcTL.
    if (!HasSize(chunk, sizeof apng->header)) return false;
    memcpy(apng->header, data.Data(), sizeof apng->header);
  } else if (chunk.Is("acTL")) {
    if (!HasSize(chunk, 8)) return false;
    apng->animated = true;
    apng->frame_count = ReadU32BE(data.Data());
    VYR_SetNumberProperty(decoder->properties, IMG_PROP_METADATA_FRAME_COUNT, apng->frame_count);
    VYR_SetNumberProperty(decoder->properties, IMG_PROP_METADATA_LOOP_COUNT, ReadU32BE(data.Data() + 4));
  } else if (chunk.Is("fcTL")) {
    return HasSize(chunk, 26) && AddFrame(data.Data(), apng);
  } else if (chunk.Is("tEXt")) {
    ReadText(data.Data(), data.Count(), decoder->properties);
  } else {
    // What remains is PLTE and tRNS. They are kept as complete chunks in the file's order, ready
    // to be put into each frame's PNG.
    apng->colors.PushChunk(chunk.type, data.Data(), data.Count());
  }
  return !apng->colors.Failed();
}

static bool IsOneOf(const ChunkHeader &chunk, std::initializer_list<const char *> types) {
  return std::any_of(types.begin(), types.end(), [&](const char *type) { return chunk.Is(type); });
}

static bool ReadChunks(BlockReader &reader, IMG_AnimationDecoder *decoder) {
  auto *apng = static_cast<APNGDecoder *>(decoder->state);
  for (;;) {
    ChunkHeader chunk = {reader.Get32BE()};
    if (reader.Read(chunk.type, 4) != 4) return VYR_SetError("Unexpected end of data");
    if (chunk.size > INT32_MAX) return VYR_SetError("APNG chunk too large to process");
    const bool has_data = IsOneOf(chunk, {"IDAT", "fdAT"});
    // Picture data before any acTL means an ordinary PNG. True only says that reading may stop;
    // the caller finds out that there is no animation.
    if (chunk.Is("IEND") || (has_data && !apng->animated)) return true;
    if (has_data) {
      if (!ReadFrameData(reader, chunk, apng)) return false;
    } else if (IsOneOf(chunk, {"IHDR", "acTL", "fcTL", "PLTE", "tRNS", "tEXt"})) {
      if (!ReadSmallChunk(reader, chunk, decoder)) return false;
    } else {
      reader.Skip(chunk.size);
    }
    // These four bytes follow the data of a chunk whether it was used or skipped; without this
    // step the next header would be read from the wrong place.
    reader.Get32BE();  // the sum
  }
}

static bool IMG_CreateAPNGDecoder(IMG_AnimationDecoder *decoder, VYR_PropertiesID) {
  // The state hangs on the decoder at once, so the failures below needn't free it.
  auto *apng = MakeState<APNGDecoder>(decoder);
  if (!apng) return VYR_SetError("Out of memory for APNG decoder context");
  BlockReader reader(decoder->stream);
  char signature[8];
  if (reader.Read(signature, 8) != 8) return VYR_SetError("Failed to read PNG header");
  if (memcmp(signature, kPNGSignature, 8)) return VYR_SetError("Not a valid PNG file signature");
  if (!ReadChunks(reader, decoder)) return false;
  reader.GiveBack();
  // Surplus fcTL chunks are accepted, missing ones aren't: ReadFrame indexes the frames up to
  // frame_count.
  if (!apng->animated || !apng->frame_count || apng->frame_count > apng->frames.Count())
    return VYR_SetError("Not an APNG file or not enough frame control chunks found");
  // Without an IHDR the header is still all zeros, and the size check below refuses it.
  const uint32_t width = ReadU32BE(apng->header), height = ReadU32BE(apng->header + 4);
  // Bits per channel. At depth 8 a byte of the file may stand for 1032 pixels, at depth 1 for
  // 8256; a depth of 0 is refused before the division.
  const int depth = apng->header[8];
  // The file has a picture as large as the canvas, and compression makes at most 1032 bytes of one.
  if (!width || !height || width > INT32_MAX || height > INT32_MAX || !depth ||
      !CanHold(decoder->stream, double(width) * height, 1032 * 8.0 / depth))
    return VYR_SetError(
        "Received invalid APNG with either corrupt or unspecified bit depth, color type, width or height");
  decoder->width = int(width), decoder->height = int(height);
  return true;
}

// A PNG file of the frame alone.
static VYR_Surface *DecodeFrame(const APNGDecoder &apng, const Frame &frame) {
  Chunks file;
  file.Append(reinterpret_cast<const uint8_t *>(kPNGSignature), 8);
  file.Begin("IHDR");
  file.PushU32(frame.width);
  file.PushU32(frame.height);
  // The last 5 of the header's 13 bytes, beginning with the depth, are the same for all frames;
  // only width and height differ.
  file.Append(apng.header + 8, 5);
  file.End();
  file.Append(apng.colors.Data(), apng.colors.Count());
  // However many chunks the frame's data came in, it goes out as one.
  file.PushChunk("IDAT", apng.data.Data() + frame.start, frame.size);
  file.PushChunk("IEND", nullptr, 0);
  if (file.Failed()) return nullptr;
  VYR_IOStream *stream = VYR_IOFromConstMem(file.Data(), file.Count());
  OwnedSurface picture(stream ? IMG_LoadPNGFromStream(stream) : nullptr);
  if (stream) VYR_CloseIO(stream);
  // Blending reads four bytes a pixel with alpha last, so any other format is converted.
  if (!picture || picture->format == VYR_PIXELFORMAT_RGBA32) return picture.Take();
  return VYR_ConvertSurface(picture.Get(), VYR_PIXELFORMAT_RGBA32);
}

static bool ReadFrame(IMG_AnimationDecoder *decoder, AnimationFrame *next) {
  auto *apng = static_cast<APNGDecoder *>(decoder->state);
  // True with no picture set tells the caller that the animation is over.
  if (apng->next == apng->frame_count) return true;
  const Frame &frame = apng->frames[apng->next];
  next->picture = DecodeFrame(*apng, frame);
  // The position hasn't moved, so another call tries the same frame again.
  if (!next->picture) return VYR_SetError("Failed to decompress PNG frame data: %s", VYR_GetError());
  // Offsets are unsigned 32-bit numbers; 4000000000 would turn negative as an int and might land
  // on the canvas.
  next->x = int(std::min(frame.x, uint32_t(decoder->width)));  // beyond it, nothing is seen anyway
  next->y = int(std::min(frame.y, uint32_t(decoder->height)));
  // Any blending other than 0 draws the frame over the canvas by its alpha.
  next->replace = frame.blending == 0;
  next->disposal = frame.disposal == 1   ? FrameDisposal::kClear
                   : frame.disposal == 2 ? FrameDisposal::kRestore
                                         : FrameDisposal::kKeep;
  // A unit of 0 stands for hundredths of a second: 3 ticks are then 30 ms.
  next->ticks = frame.ticks, next->ticks_per_second = frame.ticks_per_second ? frame.ticks_per_second : 100;
  ++apng->next;
  return true;
}

static bool IMG_ResetAPNGDecoder(IMG_AnimationDecoder *decoder) {
  // All the data is in memory, so the stream needn't be moved. The canvas is dropped by
  // IMG_ResetAnimationDecoder.
  static_cast<APNGDecoder *>(decoder->state)->next = 0;
  return true;
}

// The second name lets files ending in ".apng" find this format. There is no is_animated here, so
// a PNG that creation refuses may still be tried as a single picture.
const AnimationFormat kAPNGAnimation = {.other_type = "APNG",
                                        .create_decoder = IMG_CreateAPNGDecoder,
                                        .read_frame = ReadFrame,
                                        .reset_decoder = IMG_ResetAPNGDecoder,
                                        .count_frames = [](IMG_AnimationDecoder *decoder) -> uint64_t {
                                          return static_cast<APNGDecoder *>(decoder->state)->frame_count;
                                        },
                                        .free_decoder_state = FreeState<APNGDecoder>,
                                        .create_encoder = IMG_CreateAPNGEncoder,
                                        .add_frame = IMG_AddAPNGEncoderFrame,
                                        .finish_encoder = IMG_FinishAPNGEncoder,
                                        .free_encoder_state = IMG_FreeAPNGEncoder};
