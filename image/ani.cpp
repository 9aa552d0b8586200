// ANI, animated mouse pointers: a RIFF file of whole CUR or ICO files. A decoder or an encoder belongs to one thread.
#include <vyr3/string.h>

#include <algorithm>

#include "animation.h"
#include "base/list.h"
#include "format.h"
#include "picture.h"

bool IMG_IsANI(VYR_IOStream *source) {
  return NextBytesAre<12>(
      source, [](const uint8_t *start) { return !memcmp(start, "RIFF", 4) && !memcmp(start + 8, "ACON", 4); });
}

constexpr uint32_t kTicksPerSecond = 60, kHeaderSize = 36;
enum HeaderFlag { kFilesInside = 1, kHasSequence = 2 };

constexpr uint32_t Name(const char (&name)[5]) {
  return uint32_t(name[3]) << 24 | uint32_t(name[2]) << 16 | uint32_t(name[1]) << 8 | uint32_t(name[0]);
}

// ---- Reading

namespace {
struct Chunk {
  uint32_t name, size;
  int64_t place;  // of its data
};

struct ANIDecoder {
  uint32_t next = 0, frame_count = 0, step_count = 0, rate = 0, flags = 0;
  List<int64_t> frames;            // where their files begin
  List<uint32_t> rates, sequence;  // for each step, if the file has them
  List<char> title, author;
};
}  // namespace

// Calls visit(chunk), which returns false with an error, for each chunk between two places.
template <class Visit>
static bool ForEachChunk(BlockReader &in, int64_t place, int64_t end, const char *problem, Visit visit) {
  while (place + 7 < end) {
    if (!in.MoveTo(place)) return VYR_SetError("%s", problem);
    Chunk chunk = {in.Get32LE(), in.Get32LE(), place + 8};
    if (in.Failed() || chunk.size > end - chunk.place) return VYR_SetError("%s", problem);
    if (!visit(chunk)) return false;
    place = chunk.place + chunk.size + chunk.size % 2;
  }
  return true;
}

static bool ReadHeader(BlockReader &in, const Chunk &chunk, int64_t file_size, ANIDecoder *ani) {
  if (ani->frame_count) return true;  // the first one counts
  if (chunk.size != kHeaderSize) return VYR_SetError("Invalid ANI header");
  uint32_t size = in.Get32LE();
  uint32_t frame_count = in.Get32LE();
  ani->step_count = in.Get32LE();
  in.Skip(16);  // the size and the depth of raw frames
  ani->rate = in.Get32LE();
  ani->flags = in.Get32LE();
  if (in.Failed()) return VYR_SetError("Couldn't read ANI header");
  // A step takes four bytes where its rate is told, so there can't be more of them.
  if (size != kHeaderSize || !frame_count || !ani->step_count || ani->step_count > file_size / 4) {
    return VYR_SetError("Invalid ANI header");
  }
  if (!(ani->flags & kFilesInside)) return VYR_SetError("Raw ANI frames are unsupported");
  ani->frame_count = frame_count;
  return true;
}

// A number for each step.
static bool ReadSteps(BlockReader &in, const Chunk &chunk, const ANIDecoder &ani, uint32_t most, const char *problem,
                      List<uint32_t> *steps) {
  if (!ani.frame_count) return VYR_SetError("Missing ANI header");
  if (chunk.size != uint64_t(ani.step_count) * 4) return VYR_SetError("%s", problem);
  steps->Clear();
  for (uint32_t i = 0; i < ani.step_count && !in.Failed(); ++i) {
    uint32_t value = in.Get32LE();
    if (value > most) return VYR_SetError("%s", problem);
    steps->Push(value);
  }
  if (in.Failed()) return VYR_SetError("%s", problem);
  return !steps->Failed();
}

static bool ReadFrameList(BlockReader &in, int64_t place, int64_t end, ANIDecoder *ani) {
  if (!ani->frame_count) return VYR_SetError("Missing ANI header");
  bool read = ForEachChunk(in, place, end, "Corrupt ANI data while reading frame list", [ani](const Chunk &chunk) {
    if (chunk.name == Name("icon") && ani->frames.Count() < ani->frame_count) ani->frames.Push(chunk.place);
    return !ani->frames.Failed();
  });
  return read && (ani->frames.Count() == ani->frame_count ||
                  VYR_SetError("Missing frames, read %d of %d", int(ani->frames.Count()), int(ani->frame_count)));
}

static bool ReadTexts(BlockReader &in, int64_t place, int64_t end, ANIDecoder *ani) {
  return ForEachChunk(in, place, end, "Corrupt ANI data while reading info list", [&in, ani](const Chunk &chunk) {
    List<char> *text = chunk.name == Name("INAM") ? &ani->title : chunk.name == Name("IART") ? &ani->author : nullptr;
    if (!text || !chunk.size) return true;
    text->Clear();
    for (uint32_t i = 0; i < chunk.size && !in.Failed(); ++i) text->Push(char(in.Get8()));
    text->Push(0);
    return !text->Failed() && (!in.Failed() || VYR_SetError("Corrupt ANI data while reading info list"));
  });
}

static bool ReadList(BlockReader &in, const Chunk &chunk, ANIDecoder *ani) {
  const int64_t place = chunk.place + 4, end = chunk.place + chunk.size;
  uint32_t type = chunk.size < 4 ? 0 : in.Get32LE();
  if (type == Name("fram")) return !ani->frames.Empty() || ReadFrameList(in, place, end, ani);
  return type != Name("INFO") || ReadTexts(in, place, end, ani);
}

static bool ReadChunks(BlockReader &in, int64_t start, ANIDecoder *ani) {
  uint32_t name = in.Get32LE(), size = in.Get32LE(), form = in.Get32LE();
  if (in.Failed()) return VYR_SetError("Couldn't read RIFF header");
  if (name != Name("RIFF") || form != Name("ACON")) return VYR_SetError("Invalid RIFF header");
  bool read = ForEachChunk(in, start + 12, start + 8 + size, "Truncated ANI data", [&](const Chunk &chunk) {
    if (chunk.name == Name("anih")) return ReadHeader(in, chunk, size, ani);
    if (chunk.name == Name("rate")) return ReadSteps(in, chunk, *ani, UINT32_MAX, "Invalid rate chunk", &ani->rates);
    if (chunk.name == Name("seq ")) {
      if (ani->frame_count && !(ani->flags & kHasSequence)) return true;
      return ReadSteps(in, chunk, *ani, ani->frame_count - 1, "Invalid sequence chunk", &ani->sequence);
    }
    return chunk.name != Name("LIST") || ReadList(in, chunk, ani);
  });
  if (!read) return false;
  if (!ani->frame_count) return VYR_SetError("Incomplete ANI data");
  return !ani->frames.Empty() || VYR_SetError("Missing frames, read %d of %d", 0, int(ani->frame_count));
}

static bool SetText(VYR_PropertiesID properties, const char *name, const List<char> &text) {
  return text.Empty() || !text[0] || VYR_SetStringProperty(properties, name, text.Data());
}

static bool IMG_CreateANIDecoder(IMG_AnimationDecoder *decoder, VYR_PropertiesID) {
  auto *ani = MakeState<ANIDecoder>(decoder);
  if (!ani) return false;
  BlockReader in(decoder->stream);
  return ReadChunks(in, decoder->start, ani) &&
         VYR_SetNumberProperty(decoder->properties, IMG_PROP_METADATA_FRAME_COUNT, ani->step_count) &&
         SetText(decoder->properties, IMG_PROP_METADATA_TITLE, ani->title) &&
         SetText(decoder->properties, IMG_PROP_METADATA_AUTHOR, ani->author);
}

// A frame that can't be read doesn't keep the next one from being shown.
static bool IMG_GetANIDecoderFrame(IMG_AnimationDecoder *decoder, AnimationFrame *frame) {
  auto *ani = static_cast<ANIDecoder *>(decoder->state);
  if (ani->next == ani->step_count) return true;
  const uint32_t step = ani->next++;
  frame->whole = true;
  frame->ticks = ani->rates.Empty() ? ani->rate : ani->rates[step];
  frame->ticks_per_second = kTicksPerSecond;
  const int64_t place = ani->frames[ani->sequence.Empty() ? step % ani->frame_count : ani->sequence[step]];
  if (VYR_SeekIO(decoder->stream, place, VYR_IO_SEEK_START) != place) {
    return VYR_SetError("Failed to seek to frame offset");
  }
  if (IMG_IsCUR(decoder->stream))
    frame->picture = IMG_LoadCURFromStream(decoder->stream);
  else if (IMG_IsICO(decoder->stream))
    frame->picture = IMG_LoadICOFromStream(decoder->stream);
  else
    return VYR_SetError("Unrecognized frame type");
  return frame->picture;
}

static bool IMG_ResetANIDecoder(IMG_AnimationDecoder *decoder) {
  static_cast<ANIDecoder *>(decoder->state)->next = 0;
  return true;
}

// ---- Writing

namespace {
struct ANIEncoder {
  List<VYR_IOStream *> frames;  // each a CUR file: the surface may be drawn on again
  List<uint32_t> rates;
  ~ANIEncoder() {
    for (VYR_IOStream *frame : frames) VYR_CloseIO(frame);
  }
};

// Writes a chunk's name, and at the end its size, which isn't known before. Ask Finish whether all was written.
class ChunkWriter {
 public:
  ChunkWriter(VYR_IOStream *stream, const char *name, const char *type = "") : stream_(stream) {
    written_ = Write(name, 4);
    place_ = VYR_TellIO(stream);
    written_ = written_ && place_ >= 0 && Write("\0\0\0", 4) && Write(type, strlen(type));
  }
  bool Write(const void *bytes, size_t size) { return VYR_WriteIO(stream_, bytes, size) == size; }
  bool Finish() {
    const int64_t end = VYR_TellIO(stream_), size = end - place_ - 4;
    if (!written_ || end < 0) return false;
    if (size > UINT32_MAX) return VYR_SetError("The animation is too large for an ANI file");
    return VYR_SeekIO(stream_, place_, VYR_IO_SEEK_START) == place_ && VYR_WriteU32LE(stream_, uint32_t(size)) &&
           VYR_SeekIO(stream_, end, VYR_IO_SEEK_START) == end && (size % 2 == 0 || Write("", 1));
  }

 private:
  VYR_IOStream *stream_;
  int64_t place_;
  bool written_;
};
}  // namespace

static bool IMG_CreateANIEncoder(IMG_AnimationEncoder *encoder, VYR_PropertiesID) {
  return MakeState<ANIEncoder>(encoder);
}

static bool IMG_AddANIEncoderFrame(IMG_AnimationEncoder *encoder, VYR_Surface *frame, uint64_t duration) {
  auto *ani = static_cast<ANIEncoder *>(encoder->state);
  if (!ani->frames.Reserve(ani->frames.Count() + 1) || !ani->rates.Reserve(ani->rates.Count() + 1)) return false;
  VYR_IOStream *file = VYR_IOFromDynamicMem();
  if (!file) return false;
  if (!IMG_SaveCURToStream(frame, file, false)) return VYR_CloseIO(file), false;
  ani->frames.Push(file);
  uint64_t ticks = IMG_ConvertEncoderDuration(encoder, duration, kTicksPerSecond);
  ani->rates.Push(uint32_t(std::min<uint64_t>(ticks, UINT32_MAX)));
  return true;
}

static bool WriteHeader(VYR_IOStream *stream, uint32_t count) {
  uint8_t header[kHeaderSize] = {kHeaderSize};
  WriteU32LE(header + 4, count);
  WriteU32LE(header + 8, count);
  header[28] = 1;  // the rate, for who doesn't read those of the steps
  header[32] = kFilesInside;
  ChunkWriter chunk(stream, "anih");
  return chunk.Write(header, kHeaderSize) && chunk.Finish();
}

static bool WriteText(VYR_IOStream *stream, const char *name, const char *text) {
  if (!*text) return true;
  ChunkWriter chunk(stream, name);
  return chunk.Write(text, strlen(text) + 1) && chunk.Finish();
}
static bool WriteTexts(IMG_AnimationEncoder *encoder) {
  const char *title = VYR_GetStringProperty(encoder->metadata, IMG_PROP_METADATA_TITLE, "");
  const char *author = VYR_GetStringProperty(encoder->metadata, IMG_PROP_METADATA_AUTHOR, "");
  if (!*title && !*author) return true;
  ChunkWriter list(encoder->stream, "LIST", "INFO");
  return WriteText(encoder->stream, "INAM", title) && WriteText(encoder->stream, "IART", author) && list.Finish();
}

static bool WriteRates(VYR_IOStream *stream, const List<uint32_t> &rates) {
  ChunkWriter chunk(stream, "rate");
  for (uint32_t rate : rates)
    if (!VYR_WriteU32LE(stream, rate)) return false;
  return chunk.Finish();
}

static bool WriteFrames(VYR_IOStream *stream, const List<VYR_IOStream *> &frames) {
  ChunkWriter list(stream, "LIST", "fram");
  for (VYR_IOStream *frame : frames) {
    const void *bytes =
        VYR_GetPointerProperty(VYR_GetIOProperties(frame), VYR_PROP_IOSTREAM_DYNAMIC_MEMORY_POINTER, nullptr);
    ChunkWriter icon(stream, "icon");
    if (!icon.Write(bytes, size_t(VYR_GetIOSize(frame))) || !icon.Finish()) return false;
  }
  return list.Finish();
}

static bool IMG_FinishANIEncoder(IMG_AnimationEncoder *encoder) {
  const auto *ani = static_cast<ANIEncoder *>(encoder->state);
  if (ani->frames.Empty()) return true;
  ChunkWriter file(encoder->stream, "RIFF", "ACON");
  return WriteHeader(encoder->stream, uint32_t(ani->frames.Count())) && WriteTexts(encoder) &&
         WriteRates(encoder->stream, ani->rates) && WriteFrames(encoder->stream, ani->frames) && file.Finish();
}

static constexpr AnimationFormat kANIAnimation = {.create_decoder = IMG_CreateANIDecoder,
                                                  .read_frame = IMG_GetANIDecoderFrame,
                                                  .reset_decoder = IMG_ResetANIDecoder,
                                                  .free_decoder_state = FreeState<ANIDecoder>,
                                                  .create_encoder = IMG_CreateANIEncoder,
                                                  .add_frame = IMG_AddANIEncoderFrame,
                                                  .finish_encoder = IMG_FinishANIEncoder,
                                                  .free_encoder_state = FreeState<ANIEncoder>,
                                                  .is_animated = IMG_IsANI};
const ImageFormat kANIFormat = {.type = "ANI", .detect = IMG_IsANI, .animation = &kANIAnimation};
