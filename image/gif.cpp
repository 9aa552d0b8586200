// GIF files, still and moving. Any thread; a stream belongs to one at a time.
#include "gif.h"

#include <algorithm>
#include <cstring>

#include "base/list.h"
#include "format.h"
#include "picture.h"

// Reads GIF files block by block and makes an indexed surface of each image, with its place,
// duration and disposal. Creating a decoder reads the header and what stands before the first
// image, then goes back to first_block, from where ReadFrame takes up the blocks again. What a
// control extension says waits in GIFDecoder until the next image uses it up. ReadImage feeds the
// codes through CodeReader to DecodePixels, and MakePicture adds the colours. Still pictures take
// the same way: LoadFirstFrame opens a decoder and asks it for one frame.
enum : uint8_t { kExtension = '!', kImage = ',', kTrailer = ';' };
enum : uint8_t { kControl = 0xF9, kComment = 0xFE, kApplication = 0xFF };
// GIF counts time in hundredths of a second, so the usual delay is a tenth of a second.
constexpr uint64_t kCentiseconds = 100, kUsualDelay = 10;

namespace {
// A count of 0 means that the file brought no table here; the 256 colours are filled in all the
// same.
struct ColorTable {
  VYR_Color colors[256];
  int count;
};

// Where pixels that a code stands for have been before.
struct Text {
  uint32_t start, length;
};

struct GIFDecoder {
  // One entry for each code of 12 bits. DecodePixels writes an entry before it reads it, so what
  // an earlier image left here doesn't matter.
  Text texts[4096];
  ColorTable colors = {};
  // Where the blocks begin, right behind the global colours. Resetting and counting return to it.
  int64_t first_block = 0;
  bool single = false, done = false;
  // Goes on for images that have no control extension of their own.
  uint64_t last_delay = kUsualDelay;
  // What an extension says of the next image.
  int transparent = -1, delay = -1;
  FrameDisposal disposal = FrameDisposal::kKeep;
};

struct ImageHeader {
  int x, y, w, h;
  bool interlaced;
};

// The codes of an image come in blocks of up to 255 bytes; a block of 0 bytes ends them.
class CodeReader {
 public:
  explicit CodeReader(BlockReader &reader) : reader_(reader) {}

  // The next code of so many bits; -1 behind the last one.
  int Get(int width) {
    // Codes fill bytes from the lowest bit up, so a new byte goes above the bits still held. With
    // 3 bits left and a width of 9, one byte makes 11, and 2 remain. Widths reach 12 at most, so
    // 32 bits are plenty.
    while (have_ < width) {
      if (next_ == size_ && !NextBlock()) return -1;
      bits_ |= uint32_t(block_[next_++]) << have_;
      have_ += 8;
    }
    int code = int(bits_ & ((1u << width) - 1));
    bits_ >>= width;
    have_ -= width;
    return code;
  }
  // Reads on to the empty block, so that the stream stands at the file's next block even if the
  // image needed fewer codes than there were.
  void SkipRest() {
    while (NextBlock()) {
    }
  }

 private:
  bool NextBlock() {
    next_ = size_ = 0;
    if (!reader_.Failed() && !ended_) size_ = reader_.Read(block_, reader_.Get8());
    // The end is remembered: bytes behind the empty block belong to the next part of the file and
    // mustn't be read as a size.
    ended_ = !size_;
    return !ended_;
  }

  BlockReader &reader_;
  uint8_t block_[255];
  size_t next_ = 0, size_ = 0;
  uint32_t bits_ = 0;
  int have_ = 0;
  bool ended_ = false;
};
}  // namespace

// A code above the literal ones stands for pixels that have been there already: the table notes where. Damaged data
// gives fewer pixels than asked for, and an error.
static uint32_t DecodePixels(CodeReader &codes, int literal_bits, Text *texts, uint8_t *pixels, uint32_t count) {
  // A length of 0 means that no code came before, as at the start and after a clear code.
  Text last = {};
  const int clear = 1 << literal_bits, end = clear + 1;
  // With 8 literal bits, clear is 256, end is 257, the first free code is 258 and codes start 9
  // bits wide.
  int next = clear + 2, width = literal_bits + 1;
  uint32_t done = 0;
  while (done < count) {
    const int code = codes.Get(width);
    if (code == end) break;
    if (code < 0) {
      VYR_SetError("ran off the end of my bits");
      break;
    }
    if (code == clear) {
      next = clear + 2, width = literal_bits + 1, last = {};
      continue;
    }
    // The entry is made before the code is looked up, because the code may be this very entry.
    // After a pixel A at 0, code 258 finds {0, 2}: copying two pixels from 0 to 1 gives A A A. A
    // full table stays as it is until a clear code.
    if (last.length && next < 4096) {  // the last text and the pixel behind it, which comes now
      texts[next++] = {last.start, last.length + 1};
      // When the next free code no longer fits, codes get one bit wider: at 512 they go from 9
      // bits to 10.
      if (next >= 1 << width && width < 12) ++width;
    }
    // Such a code has no entry yet. This also catches a code above the end code that comes right
    // after a clear code.
    if (code >= next) {
      VYR_SetError("invalid LWZ data");
      break;
    }
    last = {done, 1};
    if (code < clear) {
      pixels[done++] = uint8_t(code);
      continue;
    }
    // Cut to the room that is left, so that a text can't run past the last pixel.
    last.length = std::min(texts[code].length, count - done);
    const uint8_t *from = pixels + texts[code].start;
    for (uint32_t i = 0; i < last.length; ++i) pixels[done + i] = from[i];  // in this order: they may overlap
    done += last.length;
  }
  return done;
}

static void ReadColors(BlockReader &reader, int flags, ColorTable *table) {
  // Entries that the file doesn't fill stay opaque black.
  std::fill_n(table->colors, 256, VYR_Color{0, 0, 0, 255});
  table->count = 0;
  if (!(flags & 0x80)) return;
  // The lowest three bits give the size: 1 stands for 4 colours, 7 for 256, which is the most the
  // table holds.
  table->count = 2 << (flags & 7);
  for (int i = 0; i < table->count; ++i) {
    uint8_t rgb[3] = {};
    reader.Read(rgb, 3);
    table->colors[i] = {rgb[0], rgb[1], rgb[2], 255};
  }
}

// Rows of interlaced images come in four passes.
static void CopyRows(const uint8_t *pixels, bool interlaced, VYR_Surface *to) {
  // Of 10 rows, the passes bring 0 and 8, then 4, then 2 and 6, then the odd ones.
  static constexpr int kFirst[] = {0, 4, 2, 1}, kStep[] = {8, 8, 4, 2};
  for (int pass = 0; pass < (interlaced ? 4 : 1); ++pass) {
    for (int y = interlaced ? kFirst[pass] : 0; y < to->h; y += interlaced ? kStep[pass] : 1) {
      // Copied row by row, since a surface's rows may be longer than its width, while the pixels
      // follow each other without gaps.
      memcpy(RowOf(to, y), pixels, size_t(to->w));
      pixels += to->w;
    }
  }
}

static VYR_Surface *MakePicture(const ImageHeader &image, const uint8_t *pixels, const ColorTable &table,
                                int transparent) {
  OwnedSurface picture(VYR_CreateSurface(image.w, image.h, VYR_PIXELFORMAT_INDEX8));
  // If neither the image nor the file has a table, all 256 entries are used, and they are black.
  const int colors = table.count ? table.count : 256;
  if (!picture || !SetColors(picture.Get(), table.colors, colors)) return nullptr;
  CopyRows(pixels, image.interlaced, picture.Get());
  // A transparent index outside the table is ignored, and the picture stays opaque.
  if (transparent >= 0 && transparent < colors && !VYR_SetSurfaceColorKey(picture.Get(), true, uint32_t(transparent)))
    return nullptr;
  return picture.Take();
}

// What is left of a damaged image is shown, with the error set.
static VYR_Surface *ReadPicture(BlockReader &reader, const ImageHeader &image, const ColorTable &table, GIFDecoder *gif,
                                int literal_bits) {
  // With 12 literal bits the clear code alone would be 4096, outside the table and too wide for a
  // code of 12 bits.
  if (literal_bits > 11) return VYR_SetError("error reading image"), nullptr;
  // Sides have 16 bits, so the largest product, 65535 * 65535 = 4294836225, still fits.
  const uint32_t count = uint32_t(image.w) * uint32_t(image.h);
  OwnedMemory<uint8_t> pixels(static_cast<uint8_t *>(VYR_AllocateMemory(count)));
  if (!pixels) return nullptr;
  CodeReader codes(reader);
  const uint32_t done = DecodePixels(codes, literal_bits, gif->texts, pixels.Get(), count);
  // Pixels that the codes didn't reach get colour 0 instead of whatever the memory held.
  memset(pixels.Get() + done, 0, count - done);
  codes.SkipRest();
  return MakePicture(image, pixels.Get(), table, gif->transparent);
}

static void SkipBlocks(BlockReader &reader) {
  while (int size = reader.Get8()) reader.Skip(size_t(size));
}

static void ReadControl(BlockReader &reader, GIFDecoder *gif) {
  // Big enough for any size byte, and zeroed so that a short block reads as if the rest were 0.
  uint8_t control[255] = {};
  // An empty block already ends the extension; going on to skip would eat into what follows.
  if (reader.Read(control, reader.Get8())) SkipBlocks(reader);
  // The disposal stands in bits 2 to 4: a first byte of 9 gives 2, so the image is cleared, and
  // its lowest bit makes control[3] the transparent index.
  const int disposal = control[0] >> 2 & 7;
  gif->disposal = disposal == 2   ? FrameDisposal::kClear
                  : disposal == 3 ? FrameDisposal::kRestore
                                  : FrameDisposal::kKeep;
  gif->delay = ReadU16LE(control + 1);
  gif->transparent = control[0] & 1 ? control[3] : -1;
}

// Shorter delays than 2 are taken for "no matter".
static uint64_t TakeDelay(GIFDecoder *gif) {
  // A delay of 0 or 1 becomes 10, while 5 stays 5. With -1, no extension came, and the last delay
  // holds.
  if (gif->delay >= 0) gif->last_delay = gif->delay < 2 ? kUsualDelay : uint64_t(gif->delay);
  gif->delay = -1;
  return gif->last_delay;
}

// False with an error; true without a picture when the image has no area.
static bool ReadImage(BlockReader &reader, IMG_AnimationDecoder *decoder, AnimationFrame *frame) {
  auto *gif = static_cast<GIFDecoder *>(decoder->state);
  // Declarators are evaluated from left to right, so these are read in the file's order.
  const int x = reader.Get16LE(), y = reader.Get16LE(), w = reader.Get16LE(), h = reader.Get16LE();
  const int flags = reader.Get8();
  const ImageHeader image = {x, y, w, h, (flags & 0x40) != 0};
  ColorTable own;
  ReadColors(reader, flags, &own);
  const int literal_bits = reader.Get8();
  // The file ends within the header. ReadFrame sees the failed reader and finishes without a
  // picture.
  if (reader.Failed()) return true;
  if (!image.w || !image.h) {
    // Its codes still have to be passed over to reach the next block.
    SkipBlocks(reader);
  } else {
    // A file that gives no size of its own takes that of the first image, offset included: an
    // image 20 wide at x 10 makes it 30.
    if (!decoder->width || !decoder->height) decoder->width = image.x + image.w, decoder->height = image.y + image.h;
    if (!IMG_CheckFrameSize(decoder, image.w, image.h)) return false;
    frame->picture = ReadPicture(reader, image, own.count ? own : gif->colors, gif, literal_bits);
    if (!frame->picture) return false;
    frame->x = image.x, frame->y = image.y;
    frame->whole = gif->single && !image.x && !image.y && image.w == decoder->width && image.h == decoder->height;
    frame->disposal = gif->disposal;
    frame->ticks = TakeDelay(gif), frame->ticks_per_second = kCentiseconds;
  }
  // A control extension counts for one image only, even if that one had no area.
  gif->transparent = gif->delay = -1;
  gif->disposal = FrameDisposal::kKeep;
  return true;
}

// A file that is cut off ends there. A stream that fails doesn't.
static bool ReadFrame(IMG_AnimationDecoder *decoder, AnimationFrame *frame) {
  auto *gif = static_cast<GIFDecoder *>(decoder->state);
  if (gif->done) return true;
  BlockReader reader(decoder->stream);
  bool read = true;
  while (read && !frame->picture && !gif->done) {
    const uint8_t block = reader.Get8();
    // The test for kControl reads the label, so the branch for other extensions starts at their
    // blocks. A byte that begins no known block is passed over by itself.
    if (block == kImage)
      read = ReadImage(reader, decoder, frame);
    else if (block == kExtension && reader.Get8() == kControl)
      ReadControl(reader, gif);
    else if (block == kExtension)
      SkipBlocks(reader);
    // Being cut off sets this too, so a picture rescued from the last image is still handed out,
    // and the next call reports the end.
    gif->done = block == kTrailer || reader.Failed();
  }
  if (!read || reader.GiveBack()) return read;
  VYR_DestroySurface(frame->picture);
  return VYR_SetError("Error reading from datastream");
}

static bool ReadComment(BlockReader &reader, List<char> *comment) {
  // Each comment replaces the one before, so the last one ahead of the first image is kept.
  comment->Clear();
  char block[255];
  while (int size = reader.Get8()) comment->Append(block, reader.Read(block, size_t(size)));
  if (comment->Failed()) return VYR_SetError("Failed to allocate memory for GIF comment");
  return !reader.Failed() || VYR_SetError("Error reading GIF comment data");
}

// How often the animation plays stands in an extension that an old browser brought up.
static bool ReadApplication(BlockReader &reader, int64_t *loops) {
  char name[255];
  size_t length = reader.Read(name, reader.Get8());
  if (reader.Failed()) return VYR_SetError("Error reading GIF application extension block");
  const bool known = length == 11 && !memcmp(name, "NETSCAPE2.0", 11);
  while (int size = reader.Get8()) {
    uint8_t block[255] = {};
    reader.Read(block, size_t(size));
    // The count stands in a block of three bytes: a 1, then 16 bits with the low byte first.
    if (!known || size != 3 || block[0] != 1) continue;
    // The file counts repeats after the first run, the property counts runs: 3 becomes 4. 0 means
    // without end in both.
    const int repeats = ReadU16LE(block + 1);
    *loops = repeats ? repeats + 1 : 0;
  }
  return !reader.Failed() || VYR_SetError(known ? "Netscape extension block not terminated correctly"
                                                : "Extension block not terminated correctly");
}

// Looks at what stands before the first image.
static bool ReadMetadata(BlockReader &reader, VYR_PropertiesID properties) {
  List<char> comment;
  // Without the extension, the animation plays once.
  int64_t loops = 1;
  uint8_t block;
  while ((block = reader.Get8()) != kImage) {
    if (reader.Failed()) return VYR_SetError("Error reading GIF block type");
    if (block == kTrailer) return VYR_SetError("GIF file contains no images");
    if (block != kExtension) return VYR_SetError("Unknown GIF block type: 0x%02X", block);
    const uint8_t label = reader.Get8();
    if (label == kComment ? !ReadComment(reader, &comment) : label == kApplication && !ReadApplication(reader, &loops))
      return false;
    // Control extensions are skipped here as well; ReadFrame meets them again, since the header's
    // reader goes back to the first block.
    if (label != kComment && label != kApplication) SkipBlocks(reader);
  }
  VYR_SetNumberProperty(properties, IMG_PROP_METADATA_LOOP_COUNT, loops);
  if (comment.Empty()) return true;
  // The blocks carry no closing zero, which the property's string needs.
  comment.Push('\0');
  return !comment.Failed() && VYR_SetStringProperty(properties, IMG_PROP_METADATA_DESCRIPTION, comment.Data());
}

static bool ReadHeader(IMG_AnimationDecoder *decoder, GIFDecoder *gif) {
  BlockReader reader(decoder->stream);
  char signature[6];
  if (reader.Read(signature, 6) != 6) return VYR_SetError("Error reading GIF magic number");
  if (memcmp(signature, "GIF", 3)) return VYR_SetError("Not a GIF file");
  if (memcmp(signature + 3, "87a", 3) && memcmp(signature + 3, "89a", 3))
    return VYR_SetError("Bad version number, not '87a' or '89a'");
  decoder->width = reader.Get16LE();
  decoder->height = reader.Get16LE();
  const int flags = reader.Get8();
  reader.Get16LE();  // the background's colour, which nobody shows, and the shape of a pixel
  if (reader.Failed()) return VYR_SetError("Failed to read screen descriptor");
  ReadColors(reader, flags, &gif->colors);
  if (reader.Failed()) return VYR_SetError("Error reading global colormap");
  // Must be noted before ReadMetadata moves on, which reads past the first image's mark.
  gif->first_block = reader.Place();
  return ReadMetadata(reader, decoder->properties) && reader.MoveTo(gif->first_block);
}

static bool IMG_CreateGIFDecoder(IMG_AnimationDecoder *decoder, VYR_PropertiesID settings) {
  auto *gif = MakeState<GIFDecoder>(decoder);
  if (!gif) return VYR_SetError("Out of memory for GIF decoder context");
  gif->single = VYR_GetBooleanProperty(settings, IMG_PROP_DECODER_GIF_SINGLE_IMAGE, false);
  return ReadHeader(decoder, gif);
}

static bool IMG_ResetGIFDecoder(IMG_AnimationDecoder *decoder) {
  auto *gif = static_cast<GIFDecoder *>(decoder->state);
  gif->done = false;
  // Back to the values of a new decoder, so that the first frame doesn't inherit anything from the
  // last one read. The colours stay, because the header isn't read again.
  gif->last_delay = kUsualDelay;
  gif->transparent = gif->delay = -1;
  gif->disposal = FrameDisposal::kKeep;
  return VYR_SeekIO(decoder->stream, gif->first_block, VYR_IO_SEEK_START) == gif->first_block ||
         VYR_SetError("Failed to seek to beginning of GIF file");
}

static uint64_t CountFrames(IMG_AnimationDecoder *decoder) {
  BlockReader reader(decoder->stream);
  uint64_t count = 0;
  for (uint8_t block; (block = reader.Get8()) != kTrailer && !reader.Failed();) {
    if (block == kImage) {
      reader.Get32LE();  // its place
      const int width = reader.Get16LE(), height = reader.Get16LE(), flags = reader.Get8();
      // Three bytes for each of 2 << n colours make 6 << n: 768 bytes for n = 7.
      if (flags & 0x80) reader.Skip(size_t(6) << (flags & 7));
      // Adds 1 only for images with an area, since ReadImage makes no frame of the others.
      count += width && height;
    }
    if (block != kImage && block != kExtension) continue;
    // For an image this is the number of literal bits, for an extension its label; blocks follow
    // both.
    reader.Get8();
    SkipBlocks(reader);
  }
  reader.MoveTo(static_cast<GIFDecoder *>(decoder->state)->first_block);
  return count;
}

static constexpr AnimationFormat kAnimation = {.create_decoder = IMG_CreateGIFDecoder,
                                               .read_frame = ReadFrame,
                                               .reset_decoder = IMG_ResetGIFDecoder,
                                               .count_frames = CountFrames,
                                               .free_decoder_state = FreeState<GIFDecoder>,
                                               .create_encoder = IMG_CreateGIFEncoder,
                                               .add_frame = IMG_AddGIFEncoderFrame,
                                               .finish_encoder = IMG_FinishGIFEncoder,
                                               .free_encoder_state = IMG_FreeGIFEncoder,
                                               .is_animated = IMG_IsGIF};

bool IMG_IsGIF(VYR_IOStream *source) { return StartsWith(source, "GIF87a", 6) || StartsWith(source, "GIF89a", 6); }

static VYR_Surface *LoadFirstFrame(VYR_IOStream *source) {
  Owner<IMG_AnimationDecoder, IMG_CloseAnimationDecoder> decoder;
  VYR_PropertiesID settings = VYR_CreateProperties();
  if (settings && VYR_SetPointerProperty(settings, IMG_PROP_DECODER_STREAM, source) &&
      VYR_SetStringProperty(settings, IMG_PROP_DECODER_TYPE, "gif") &&
      VYR_SetBooleanProperty(settings, IMG_PROP_DECODER_GIF_SINGLE_IMAGE, true))
    decoder.Reset(IMG_CreateAnimationDecoderWithProperties(settings));
  VYR_DestroyProperties(settings);
  VYR_Surface *picture = nullptr;
  // No picture without an error means that the decoder came to the end, which needs an error of
  // its own here. After a real failure, the decoder's error stands.
  if (decoder && !IMG_GetAnimationDecoderFrame(decoder.Get(), &picture, nullptr) &&
      IMG_GetAnimationDecoderStatus(decoder.Get()) == IMG_DECODER_STATUS_COMPLETE)
    VYR_SetError("GIF file contains no images");  // it is cut off before one
  return picture;
}
VYR_Surface *IMG_LoadGIFFromStream(VYR_IOStream *source) {
  return LoadPicture(source, [source](BlockReader &, OwnedSurface &surface) {
    surface.Reset(LoadFirstFrame(source));
    return bool(surface);
  });
}

static bool Save(VYR_Surface *surface, VYR_IOStream *destination) {
  int delay = 0;
  // The animation only borrows the surface and the delay, which is enough for the length of this
  // call.
  IMG_Animation animation = {surface->w, surface->h, 1, &surface, &delay};
  return IMG_SaveGIFAnimationToStream(&animation, destination, false);
}
const ImageFormat kGIFFormat = {"GIF", IMG_IsGIF, IMG_LoadGIFFromStream, Save, nullptr, &kAnimation};

bool IMG_SaveGIF(VYR_Surface *surface, const char *file) { return SaveToFile(surface, file, kGIFFormat); }
bool IMG_SaveGIFToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio) {
  return SaveToStream(surface, destination, closeio, kGIFFormat);
}
