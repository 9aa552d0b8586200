// ANI, animated mouse pointers: a RIFF file of whole CUR or ICO files. A decoder or an encoder belongs to one thread.
#include <vyr3/string.h>

#include <algorithm>

#include "animation.h"
#include "base/list.h"
#include "format.h"
#include "picture.h"

// Reads and writes animated pointers through the function table at the end. Reading walks the RIFF
// chunks once, when the decoder is made, and notes where each frame's file begins, along with
// rates, sequence and texts; a picture is decoded only when its step is asked for. Writing turns
// each added frame into a CUR file in memory at once, and finishing puts the whole RIFF file
// together there before one single write. The header chunk has to come before the rates, the
// sequence and the frame list, whose checks depend on its counts.
bool IMG_IsANI(VYR_IOStream *source) {
  return NextBytesAre<12>(
      source, [](const uint8_t *start) { return !memcmp(start, "RIFF", 4) && !memcmp(start + 8, "ACON", 4); });
}

// The 36 appears twice in a file, as the size of the header chunk and as the header's own first
// field; ReadHeader insists on both.
constexpr uint32_t kTicksPerSecond = 60, kHeaderSize = 36;
enum HeaderFlag { kFilesInside = 1, kHasSequence = 2 };

// The first letter goes into the lowest byte, as Get32LE gets it from the file, so that names
// compare as plain numbers: "RIFF" is 0x46464952.
static constexpr uint32_t Name(const char (&name)[5]) {
  return uint32_t(name[3]) << 24 | uint32_t(name[2]) << 16 | uint32_t(name[1]) << 8 | uint32_t(name[0]);
}

// ---- Reading

namespace {
struct Chunk {
  uint32_t name, size;
  int64_t place;  // of its data
};

// A frame_count of 0 means that no valid header has been read yet; ReadHeader sets it last, after
// all its checks. The field next counts steps, not frames, as one frame may serve several steps.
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
  // A chunk's name and size take eight bytes; fewer than that at the end are ignored.
  while (place + 7 < end) {
    // Needed each time, because visit may have read any part of the chunk or nothing of it.
    if (!in.MoveTo(place)) return VYR_SetError("%s", problem);
    // Values in braces are evaluated from left to right, so the name is read before the size.
    Chunk chunk = {in.Get32LE(), in.Get32LE(), place + 8};
    // This compares in 64 bits, and at least eight bytes were left, so the difference can't be
    // negative and a huge size can't wrap around.
    if (in.Failed() || chunk.size > end - chunk.place) return VYR_SetError("%s", problem);
    if (!visit(chunk)) return false;
    // Odd data is followed by a padding byte that the size doesn't count: with 5 bytes of data the
    // next chunk begins 14 bytes after this one.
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
  // The chunk must fit the header exactly: 5 steps take 20 bytes. As there is at least one step, a
  // list that is empty later means that the file had no such chunk.
  if (chunk.size != uint64_t(ani.step_count) * 4) return VYR_SetError("%s", problem);
  // A later chunk of the same kind replaces the earlier one.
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
    // Icons beyond the promised number are passed over, so the count below can only match or fall
    // short.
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
    // The text in the file may lack its final zero, but SetText passes the list on as a C string.
    text->Push(0);
    return !text->Failed() && (!in.Failed() || VYR_SetError("Corrupt ANI data while reading info list"));
  });
}

static bool ReadList(BlockReader &in, const Chunk &chunk, ANIDecoder *ani) {
  const int64_t place = chunk.place + 4, end = chunk.place + chunk.size;
  // A list too short to have a type gets 0, which matches neither name, and is skipped.
  uint32_t type = chunk.size < 4 ? 0 : in.Get32LE();
  // Only the first frame list is read. Once that has succeeded, frames holds exactly frame_count
  // places.
  if (type == Name("fram")) return !ani->frames.Empty() || ReadFrameList(in, place, end, ani);
  return type != Name("INFO") || ReadTexts(in, place, end, ani);
}

static bool ReadChunks(BlockReader &in, int64_t start, ANIDecoder *ani) {
  uint32_t name = in.Get32LE(), size = in.Get32LE(), form = in.Get32LE();
  if (in.Failed()) return VYR_SetError("Couldn't read RIFF header");
  if (name != Name("RIFF") || form != Name("ACON")) return VYR_SetError("Invalid RIFF header");
  // The RIFF size counts from behind itself and includes the form name. With a size of 100, the
  // chunks lie between start + 12 and start + 108.
  bool read = ForEachChunk(in, start + 12, start + 8 + size, "Truncated ANI data", [&](const Chunk &chunk) {
    if (chunk.name == Name("anih")) return ReadHeader(in, chunk, size, ani);
    if (chunk.name == Name("rate")) return ReadSteps(in, chunk, *ani, UINT32_MAX, "Invalid rate chunk", &ani->rates);
    if (chunk.name == Name("seq ")) {
      // A sequence that the header doesn't announce is ignored. Without a header ReadSteps is
      // still called, to report that; it does so before it looks at the limit, which has wrapped
      // around from 0 then.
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
  // A missing or empty text counts as success and sets no property.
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
  // The frame came zeroed, so returning true here leaves the picture null, which means the end.
  if (ani->next == ani->step_count) return true;
  const uint32_t step = ani->next++;
  frame->whole = true;
  frame->ticks = ani->rates.Empty() ? ani->rate : ani->rates[step];
  frame->ticks_per_second = kTicksPerSecond;
  // Without a sequence the steps go round the frames: of 3 frames, step 4 shows number 1. Entries
  // of a sequence were checked against frame_count when read, so both ways stay within the list.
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
  // A null picture from a loader becomes false here; returned as true it would pass for the end of
  // the animation.
  return frame->picture;
}

static bool IMG_ResetANIDecoder(IMG_AnimationDecoder *decoder) {
  // Going back to the first step is enough: the tables stay valid, and each frame seeks its own
  // place.
  static_cast<ANIDecoder *>(decoder->state)->next = 0;
  return true;
}

// ---- Writing

namespace {
// A byte buffer that grows. Appending reports nothing here; whoever fills one asks Failed()
// afterwards.
class Chunks : public List<char> {
 public:
  void PushU32(uint32_t value) {
    char bytes[4];
    WriteU32LE(bytes, value);
    Append(bytes, 4);
  }
  void PushChunk(const char *name, const char *data, size_t size) {
    Append(name, 4);
    // A size beyond 32 bits would be cut, but IMG_FinishANIEncoder refuses a file that large
    // before it writes.
    PushU32(uint32_t(size));
    Append(data, size);
    // The padding byte isn't part of the size written above.
    if (size % 2) Push(0);
  }
  void PushChunk(const char *name, const Chunks &data) { PushChunk(name, data.Data(), data.Count()); }
};

// The frames are complete "icon" chunks already, while the rates still lack their name and size.
// Both grow together, so four bytes of rates stand for one frame.
struct ANIEncoder {
  Chunks frames;  // each a CUR file: the surface may be drawn on again
  Chunks rates;   // four bytes each
};
}  // namespace

static bool IMG_CreateANIEncoder(IMG_AnimationEncoder *encoder, VYR_PropertiesID) {
  return MakeState<ANIEncoder>(encoder);
}

static bool IMG_AddANIEncoderFrame(IMG_AnimationEncoder *encoder, VYR_Surface *frame, uint64_t duration) {
  auto *ani = static_cast<ANIEncoder *>(encoder->state);
  Owner<VYR_IOStream, VYR_CloseIO> stream(VYR_IOFromDynamicMem());
  if (!stream || !IMG_SaveCURToStream(frame, stream.Get(), false)) return false;
  // Saving has moved the position, and the file is to be read from its beginning.
  VYR_SeekIO(stream.Get(), 0, VYR_IO_SEEK_START);
  size_t size;
  OwnedMemory<char> file(static_cast<char *>(VYR_LoadFileFromStream(stream.Get(), &size, false)));
  // Eight bytes of name and size and at most one of padding fit in here.
  constexpr size_t kAround = 16;  // its name, its size, and what else a chunk may need
  // Room in both buffers is made before either grows, so a failure can't leave a frame without its
  // rate.
  if (!file || !ani->rates.Reserve(ani->rates.Count() + 4) ||
      !ani->frames.Reserve(ani->frames.Count() + size + kAround))
    return false;
  ani->frames.PushChunk("icon", file.Get(), size);
  uint64_t ticks = IMG_ConvertEncoderDuration(encoder, duration, kTicksPerSecond);
  // A duration too long for the field is held at the largest value instead of wrapping around to a
  // short one.
  ani->rates.PushU32(uint32_t(std::min<uint64_t>(ticks, UINT32_MAX)));
  return true;
}

static void PushHeader(uint32_t count, Chunks *to) {
  // Small numbers need only their lowest byte, which comes first in little-endian order; the rest
  // stays zero, the fields for raw frames included.
  char header[kHeaderSize] = {kHeaderSize};
  WriteU32LE(header + 4, count);
  // There are as many steps as frames, since each added frame is shown once, in order, and no
  // sequence is written.
  WriteU32LE(header + 8, count);
  header[28] = 1;  // the rate, for who doesn't read those of the steps
  header[32] = kFilesInside;
  to->PushChunk("anih", header, kHeaderSize);
}

static bool PushTexts(VYR_PropertiesID metadata, Chunks *to) {
  Chunks texts;
  texts.Append("INFO", 4);
  for (auto [name, property] : {std::pair{"INAM", IMG_PROP_METADATA_TITLE}, {"IART", IMG_PROP_METADATA_AUTHOR}}) {
    const char *text = VYR_GetStringProperty(metadata, property, "");
    // The final zero is stored with the text and counted in its size.
    if (*text) texts.PushChunk(name, text, strlen(text) + 1);
  }
  // More than the four bytes of "INFO" means that there is a text; an empty list isn't written.
  if (texts.Count() > 4) to->PushChunk("LIST", texts);
  return !texts.Failed();
}

static bool IMG_FinishANIEncoder(IMG_AnimationEncoder *encoder) {
  const auto *ani = static_cast<ANIEncoder *>(encoder->state);
  if (ani->frames.Empty()) return VYR_SetError("No frames added to animation");
  Chunks frames, all, file;
  frames.Append("fram", 4);
  frames.Append(ani->frames.Data(), ani->frames.Count());
  all.Append("ACON", 4);
  PushHeader(uint32_t(ani->rates.Count() / 4), &all);
  const bool told = PushTexts(encoder->metadata, &all);
  all.PushChunk("rate", ani->rates);
  all.PushChunk("LIST", frames);
  file.PushChunk("RIFF", all);
  // One check covers all the appending above; texts has its own result, as that buffer is gone by
  // now.
  if (!told || frames.Failed() || all.Failed() || file.Failed()) return VYR_SetOutOfMemoryError();
  if (file.Count() > UINT32_MAX) return VYR_SetError("The animation is too large for an ANI file");
  return VYR_WriteIO(encoder->stream, file.Data(), file.Count()) == file.Count();
}

static constexpr AnimationFormat kANIAnimation = {.create_decoder = IMG_CreateANIDecoder,
                                                  .read_frame = IMG_GetANIDecoderFrame,
                                                  .reset_decoder = IMG_ResetANIDecoder,
                                                  .count_frames = [](IMG_AnimationDecoder *decoder) -> uint64_t {
                                                    // Steps, not stored files, as read_frame gives one
                                                    // picture for each step: 3 files shown in 8 steps
                                                    // count as 8.
                                                    return static_cast<ANIDecoder *>(decoder->state)->step_count;
                                                  },
                                                  .free_decoder_state = FreeState<ANIDecoder>,
                                                  .create_encoder = IMG_CreateANIEncoder,
                                                  .add_frame = IMG_AddANIEncoderFrame,
                                                  .finish_encoder = IMG_FinishANIEncoder,
                                                  .free_encoder_state = FreeState<ANIEncoder>,
                                                  .is_animated = IMG_IsANI};
const ImageFormat kANIFormat = {.type = "ANI", .detect = IMG_IsANI, .animation = &kANIAnimation};
