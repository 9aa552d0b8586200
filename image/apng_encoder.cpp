// Writes animated PNG files: the PNG codec packs each frame, and its data goes into the animation's own chunks. An
// encoder belongs to one thread at a time.
#include "apng_encoder.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "apng_chunks.h"
#include "base/errors.h"
#include "base/surface.h"
#include "codecs.h"
#include "png_library.h"

namespace {
// Builds an animated PNG in one stream: each frame is packed as a whole PNG file in memory, and
// the chunks wanted are picked out of it. The first frame brings the signature, the header, a
// provisional acTL, the palette and the texts; after that, each frame adds an fcTL and its image
// data. Header and palette serve all frames, so later ones must have the first one's size and are
// mapped to its colours. Finishing goes back to fill in the frame count, so the stream must be
// seekable.
struct APNGEncoder {
  int width = 0, height = 0;
  // The sequence number is the one that the next fcTL gets. The fdAT chunks count in the same row,
  // so it runs ahead of the frames: after three of them it is 5.
  uint32_t sequence = 0, frame_count = 0;
  int level = 1;
  int64_t control_place = 0;                       // of the acTL chunk, which tells how many frames there are
  Owner<VYR_Palette, VYR_DestroyPalette> palette;  // of all frames, when the first has one
};
}  // namespace

bool IMG_CreateAPNGEncoder(IMG_AnimationEncoder *encoder, VYR_PropertiesID) {
  auto *apng = MakeState<APNGEncoder>(encoder);
  if (!apng) return false;
  // Quality 0 gives level 1, 50 gives 5 and 100 gives 9; the clamp catches qualities outside that
  // range.
  apng->level = std::clamp(int(float(encoder->quality) / 100 * 8) + 1, 1, 9);
  return true;
}

// The palette of all frames. What the first frame's colour key hides becomes a colour that isn't seen.
static bool KeepPalette(VYR_Surface *frame, APNGEncoder *apng) {
  const VYR_Palette *own = VYR_GetSurfacePalette(frame);
  apng->palette.Reset(VYR_CreatePalette(own->ncolors));
  if (!apng->palette || !VYR_SetPaletteColors(apng->palette.Get(), own->colors, 0, own->ncolors)) return false;
  uint32_t key;
  // A key beyond the palette is passed over, since marking its entry would write past the colours.
  if (VYR_SurfaceHasColorKey(frame) && VYR_GetSurfaceColorKey(frame, &key) && key < uint32_t(own->ncolors))
    apng->palette->colors[key].a = 0;
  return true;
}

// The frame in the colours of the first one.
static VYR_Surface *MapToPalette(VYR_Surface *frame, VYR_Palette *palette) {
  OwnedSurface colored(VYR_ConvertSurface(frame, VYR_PIXELFORMAT_RGBA32));
  OwnedSurface mapped(VYR_CreateSurface(frame->w, frame->h, VYR_PIXELFORMAT_INDEX8));
  if (!colored || !mapped || !VYR_SetSurfacePalette(mapped.Get(), palette)) return nullptr;
  const VYR_Color *colors = palette->colors, *end = colors + palette->ncolors;
  // The first entry that isn't seen, or end when the palette has none.
  const VYR_Color *clear = std::find_if(colors, end, [](const VYR_Color &color) { return !color.a; });
  for (int y = 0; y < frame->h; ++y) {
    const uint8_t *from = RowOf(colored.Get(), y);
    uint8_t *to = RowOf(mapped.Get(), y);
    for (int x = 0; x < frame->w; ++x, from += 4) {
      // A run of equal pixels takes the index found for its first one, which spares a search for
      // each. The test of x comes first, since a row's first pixel has none before it.
      if (x && !memcmp(from, from - 4, 4))
        to[x] = to[x - 1];
      else if (!from[3] && clear < end)
        to[x] = uint8_t(clear - colors);
      else
        to[x] = uint8_t(VYR_MapSurfaceRGBA(mapped.Get(), from[0], from[1], from[2], from[3]));
    }
  }
  return mapped.Take();
}

// The frame as a PNG file in memory. Null with an error.
static uint8_t *Pack(VYR_Surface *frame, const APNGEncoder &apng, size_t *size) {
  OwnedSurface picture(apng.palette ? MapToPalette(frame, apng.palette.Get())
                                    : VYR_ConvertSurface(frame, VYR_PIXELFORMAT_RGBA32));
  Owner<VYR_IOStream, VYR_CloseIO> file(picture ? VYR_IOFromDynamicMem() : nullptr);
  if (!file) return nullptr;
  const PngFunctions *png = PngCodec();
  if (png ? !IMG_SavePNGWithLibrary(*png, picture.Get(), file.Get(), apng.level)
          : !VYR_SavePNGToStream(picture.Get(), file.Get(), false))
    return nullptr;
  // Writing left the place at the end, and loading starts from the current place.
  VYR_SeekIO(file.Get(), 0, VYR_IO_SEEK_START);
  return static_cast<uint8_t *>(VYR_LoadFileFromStream(file.Get(), size, false));
}

// Adds what the file's chunks of a type hold: their data, or the chunks themselves.
static void CopyChunks(const uint8_t *file, size_t size, const char *type, bool whole, Chunks *to) {
  for (size_t place = 8, next; place + 12 <= size; place = next) {
    // Around the data stand 12 bytes: size, type and sum. An IHDR with 13 bytes of data at 8 thus
    // ends at 33.
    next = place + 12 + ReadU32BE(file + place);
    if (memcmp(file + place + 4, type, 4)) continue;
    // A whole chunk keeps its own size and sum. Without them, the data of several IDAT chunks join
    // in order into one stream.
    whole ? to->Append(file + place, next - place) : to->Append(file + place + 8, next - place - 12);
  }
}

static void PushTexts(VYR_PropertiesID metadata, Chunks *chunks) {
  for (auto [name, property] : kPNGTexts) {
    const char *text = VYR_GetStringProperty(metadata, property, nullptr);
    if (!text) continue;
    chunks->Begin("tEXt");
    // The zero byte behind the name goes in too, as it parts the name from the text. The text
    // needs none: the chunk's size ends it.
    chunks->Append(reinterpret_cast<const uint8_t *>(name), strlen(name) + 1);
    chunks->Append(reinterpret_cast<const uint8_t *>(text), strlen(text));
    chunks->End();
  }
}

// A duration is a fraction of two 16-bit numbers: what doesn't fit loses its lowest bits, and more than 18 hours.
static void PushDuration(uint64_t numerator, uint64_t denominator, Chunks *chunks) {
  if (numerator > 0xFFFF || denominator > 0xFFFF) {
    // Reducing first loses nothing: 100000/1000000 becomes 1/10, and there is nothing left to
    // halve.
    const uint64_t common = std::gcd(numerator, denominator);
    numerator /= common, denominator /= common;
  }
  while (numerator > 0xFFFF || denominator > 0xFFFF) numerator /= 2, denominator /= 2;
  // Halving a long time can use up the denominator: 200000/1 becomes 50000/0, which is written as
  // 65535 seconds.
  if (!denominator) numerator = 0xFFFF, denominator = 1;
  chunks->PushU32(uint32_t(numerator << 16 | denominator));
}

static void PushControl(const APNGEncoder &apng, const AnimationClock &clock, uint64_t duration, Chunks *chunks) {
  chunks->Begin("fcTL");
  for (uint32_t value : {apng.sequence, uint32_t(apng.width), uint32_t(apng.height), 0u, 0u}) chunks->PushU32(value);
  PushDuration(clock.numerator * duration, clock.denominator, chunks);
  chunks->Push(0);  // the frame stays, and replaces the one before
  chunks->Push(0);
  chunks->End();
}

bool IMG_AddAPNGEncoderFrame(IMG_AnimationEncoder *encoder, VYR_Surface *frame, uint64_t duration) {
  auto *apng = static_cast<APNGEncoder *>(encoder->state);
  const bool first = !apng->frame_count;
  if (!first && (frame->w != apng->width || frame->h != apng->height))
    return VYR_SetError(
        "Frame %i doesn't match the first frame's width (current=%i | expected=%i) and height (current=%i | "
        "expected=%i)",
        int(apng->frame_count), frame->w, apng->width, frame->h, apng->height);
  if (first) apng->palette.Reset();  // there may be one from a first try that failed
  if (first && frame->format == VYR_PIXELFORMAT_INDEX8 && !KeepPalette(frame, apng)) return false;
  size_t size;
  OwnedMemory<uint8_t> file(Pack(frame, *apng, &size));
  if (!file) return false;

  Chunks chunks;
  // PushControl takes the size from here, so it is set first.
  apng->width = frame->w, apng->height = frame->h;
  if (first) {
    // The file may begin anywhere in the stream, so the acTL's place counts from here.
    const int64_t start = VYR_TellIO(encoder->stream);
    if (start < 0) return VYR_SetError("Can't seek in this data source");
    chunks.Append(reinterpret_cast<const uint8_t *>(kPNGSignature), 8);
    CopyChunks(file.Get(), size, "IHDR", true, &chunks);
    // Taken before the acTL goes in: 8 bytes of signature and 25 of IHDR put it 33 behind the
    // start.
    apng->control_place = start + int64_t(chunks.Count());
    // Seven written zeros and the string's own make 8 bytes, as many as the final data, so that
    // the finished chunk fits exactly over this one.
    chunks.PushChunk("acTL", "\0\0\0\0\0\0\0", 8);
    CopyChunks(file.Get(), size, "PLTE", true, &chunks);
    CopyChunks(file.Get(), size, "tRNS", true, &chunks);
    PushTexts(encoder->metadata, &chunks);
  }
  PushControl(*apng, encoder->clock, duration, &chunks);
  chunks.Begin(first ? "IDAT" : "fdAT");
  // The data of an fdAT begin with its own number, one above that of the fcTL just pushed: the
  // second frame has 1 and 2, the third 3 and 4.
  if (!first) chunks.PushU32(apng->sequence + 1);
  CopyChunks(file.Get(), size, "IDAT", false, &chunks);
  chunks.End();
  // Until here neither the stream nor the counters have changed, so a frame that failed can be
  // added again.
  if (chunks.Failed()) return VYR_SetOutOfMemoryError();
  apng->sequence += first ? 1 : 2;
  ++apng->frame_count;
  return VYR_WriteIO(encoder->stream, chunks.Data(), chunks.Count()) == chunks.Count();
}

static bool WriteAt(VYR_IOStream *stream, int64_t place, const Chunks &chunks) {
  return VYR_SeekIO(stream, place, VYR_IO_SEEK_START) == place &&
         VYR_WriteIO(stream, chunks.Data(), chunks.Count()) == chunks.Count();
}

bool IMG_FinishAPNGEncoder(IMG_AnimationEncoder *encoder) {
  const auto *apng = static_cast<APNGEncoder *>(encoder->state);
  if (!apng->frame_count) return VYR_SetError("No frames added to animation");
  const int64_t loops = VYR_GetNumberProperty(encoder->metadata, IMG_PROP_METADATA_LOOP_COUNT, 0);
  // Noted before the acTL is rewritten, because that moves the stream away from the end.
  const int64_t end = VYR_TellIO(encoder->stream);
  Chunks control, last;
  control.Begin("acTL");
  control.PushU32(apng->frame_count);
  // 0 stands for playing without end. PNG's numbers stay below 2^31, hence the upper limit.
  control.PushU32(uint32_t(std::clamp<int64_t>(loops, 0, INT32_MAX)));
  control.End();
  last.PushChunk("IEND", nullptr, 0);
  if (control.Failed() || last.Failed()) return VYR_SetOutOfMemoryError();
  // The IEND goes second, which leaves the stream at the end of the file.
  return WriteAt(encoder->stream, apng->control_place, control) && WriteAt(encoder->stream, end, last);
}

void IMG_FreeAPNGEncoder(void *state) { FreeState<APNGEncoder>(state); }
