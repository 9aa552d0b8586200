// Writes GIF files, a frame at a time. An encoder belongs to one thread at a time.
#include <algorithm>
#include <bit>
#include <cstring>

#include "base/bytes.h"
#include "base/errors.h"
#include "base/list.h"
#include "base/pixel_format.h"
#include "base/surface.h"
#include "gif.h"
#include "quantise.h"

namespace {
class Bytes : public List<uint8_t> {
 public:
  void PushU16(uint64_t value) {
    Push(uint8_t(value));
    Push(uint8_t(value >> 8));
  }
  void PushText(const char *text) { Append(reinterpret_cast<const uint8_t *>(text), strlen(text)); }
  void PushColors(const VYR_Color *colors, int count) {
    for (int i = 0; i < count; ++i) {
      const uint8_t rgb[] = {colors[i].r, colors[i].g, colors[i].b};
      Append(rgb, 3);
    }
  }
  // In blocks of at most 255 bytes, and an empty one.
  void PushBlocks(const uint8_t *bytes, size_t size) {
    for (size_t done = 0; done < size; done += 255) {
      const size_t part = std::min<size_t>(size - done, 255);
      Push(uint8_t(part));
      Append(bytes + done, part);
    }
    Push(0);
  }
};

// Codes of growing width, the lowest bit first.
class CodeWriter {
 public:
  explicit CodeWriter(Bytes *bytes) : bytes_(bytes) {}
  void Put(uint32_t code, int width) {
    bits_ |= code << have_;
    for (have_ += width; have_ >= 8; have_ -= 8, bits_ >>= 8) bytes_->Push(uint8_t(bits_));
  }
  void Finish() {
    if (have_) bytes_->Push(uint8_t(bits_));
  }

 private:
  Bytes *bytes_;
  uint32_t bits_ = 0;
  int have_ = 0;
};

// Which code stands for the pixels of another one and one pixel more. An entry holds all three: 12, 8 and 12 bits.
class Dictionary {
 public:
  void Clear() { memset(entries_, 0, sizeof entries_); }
  // The place of the entry, or of the empty one that it would take.
  uint32_t *Find(uint32_t code, uint8_t pixel) {
    const uint32_t text = code << 8 | pixel;
    uint32_t place = text * 0x9E3779B1u >> (32 - kBits);
    while (entries_[place] && entries_[place] >> 12 != text) place = (place + 1) & ((1u << kBits) - 1);
    return &entries_[place];
  }

 private:
  static constexpr int kBits = 14;
  uint32_t entries_[1 << kBits];
};

struct GIFEncoder {
  int width = 0, height = 0;  // 0: there is no frame yet
  int color_count = 0;
  int transparent = 0;  // the index that is free for it
  int most_codes = 0;
  uint64_t ahead = 0;      // how many ticks later frames may get less, as former ones got more
  VYR_Color palette[256];  // the first frame's
  Dictionary dictionary;
  OwnedMemory<uint8_t> nearest;  // for the other frames, if they have to do with it
};
}  // namespace

static void Compress(const uint8_t *pixels, size_t count, int literal_bits, uint32_t most_codes, Dictionary &dictionary,
                     Bytes *bytes) {
  const uint32_t clear = 1u << literal_bits, end = clear + 1;
  CodeWriter codes(bytes);
  uint32_t next = end + 1, code = pixels[0];
  int width = literal_bits + 1;
  dictionary.Clear();
  codes.Put(clear, width);
  for (size_t i = 1; i < count; ++i) {
    uint32_t *entry = dictionary.Find(code, pixels[i]);
    if (*entry) {
      code = *entry & 0xFFF;
      continue;
    }
    codes.Put(code, width);
    if (next < most_codes) {
      *entry = code << 20 | uint32_t(pixels[i]) << 12 | next;
      if (next++ == 1u << width && width < 12) ++width;
    } else {
      codes.Put(clear, width);
      dictionary.Clear();
      next = end + 1, width = literal_bits + 1;
    }
    code = pixels[i];
  }
  codes.Put(code, width);
  if (next == 1u << width && width < 12) ++width;  // the reader has one entry more by now
  codes.Put(end, width);
  codes.Finish();
}

static void WriteHeader(const IMG_AnimationEncoder *encoder, const GIFEncoder &gif, const VYR_Surface &frame,
                        int size_bits, Bytes *bytes) {
  bytes->PushText("GIF89a");
  bytes->PushU16(uint64_t(frame.w));
  bytes->PushU16(uint64_t(frame.h));
  bytes->Push(uint8_t(0xF0 | size_bits));
  bytes->PushU16(0);
  bytes->PushColors(gif.palette, gif.color_count);

  const int64_t loops = VYR_GetNumberProperty(encoder->metadata, IMG_PROP_METADATA_LOOP_COUNT, 0);
  if (loops != 1) {
    bytes->PushText("!\xFF\x0BNETSCAPE2.0\x03\x01");
    bytes->PushU16(uint64_t(std::clamp<int64_t>(loops - 1, 0, 0xFFFF)));  // repeats; 0: for ever
    bytes->Push(0);
  }
  const char *description = VYR_GetStringProperty(encoder->metadata, IMG_PROP_METADATA_DESCRIPTION, "");
  if (!*description) return;
  bytes->PushText("!\xFE");
  bytes->PushBlocks(reinterpret_cast<const uint8_t *>(description), strlen(description));
}

static bool HasClearPixels(VYR_Surface *frame) {
  if (HasAlpha(frame->format) || VYR_SurfaceHasColorKey(frame)) return true;
  const VYR_Palette *palette = VYR_GetSurfacePalette(frame);
  return palette && std::any_of(palette->colors, palette->colors + palette->ncolors,
                                [](const VYR_Color &color) { return color.a < 128; });
}

bool IMG_CreateGIFEncoder(IMG_AnimationEncoder *encoder, VYR_PropertiesID settings) {
  const int64_t colors = VYR_GetNumberProperty(settings, IMG_PROP_ENCODER_GIF_COLORS, 256);
  const int64_t transparent = VYR_GetNumberProperty(settings, IMG_PROP_ENCODER_GIF_TRANSPARENT_INDEX, -1);
  if (colors < 2 || colors > 256 || !std::has_single_bit(uint64_t(colors)))
    return VYR_SetError("GIF stream property 'num_colors' must be a power of 2 (starting from 2, up to 256).");
  if (transparent >= colors)
    return VYR_SetError("Transparent color index %d exceeds palette size %d", int(transparent), int(colors));
  auto *gif = MakeState<GIFEncoder>(encoder);
  if (!gif) return false;
  gif->color_count = int(colors);
  gif->transparent = int(transparent < 0 ? colors - 1 : transparent);
  const int quality = encoder->quality < 0 ? 75 : encoder->quality;
  gif->most_codes = quality < 50 ? 3072 : quality < 75 ? 3584 : 4096;
  if (!VYR_GetBooleanProperty(settings, IMG_PROP_ENCODER_GIF_USE_TABLE, false)) return true;
  gif->nearest.Reset(static_cast<uint8_t *>(VYR_AllocateMemory(kColorTableSize)));
  return bool(gif->nearest);
}

// The frame's pixels, and its palette if it has one of its own. False with an error.
static bool Quantise(GIFEncoder *gif, VYR_Surface *frame, int transparent, VYR_Color *palette, uint8_t *pixels) {
  const bool first = !gif->width;
  if (!first && gif->nearest) return IMG_MapSurface(frame, gif->nearest.Get(), transparent, pixels);
  if (!IMG_QuantiseSurface(frame, gif->color_count, transparent, palette, pixels)) return false;
  if (!first) return true;
  memcpy(gif->palette, palette, sizeof gif->palette);
  if (gif->nearest) IMG_MakeColorTable(palette, gif->color_count, transparent, gif->nearest.Get());
  return true;
}

// Programs that show such files take delays of 1 for much longer ones. What a frame gets more than it should have, the
// next ones get less, but a pause behind many fast frames stays one.
static uint64_t ChooseDelay(IMG_AnimationEncoder *encoder, uint64_t duration) {
  constexpr uint64_t kLeast = 2, kMostAhead = 5;
  uint64_t &ahead = static_cast<GIFEncoder *>(encoder->state)->ahead;
  const uint64_t ticks = IMG_ConvertEncoderDuration(encoder, duration, 100), spared = std::min(ahead, ticks / 2);
  const uint64_t delay = duration ? std::max(ticks - spared, kLeast) : 0;
  ahead = std::min(ahead + delay - std::min(ticks, ahead + delay), kMostAhead);
  return delay;
}

bool IMG_AddGIFEncoderFrame(IMG_AnimationEncoder *encoder, VYR_Surface *frame, uint64_t duration) {
  auto *gif = static_cast<GIFEncoder *>(encoder->state);
  const bool first = !gif->width;
  if (frame->w > 0xFFFF || frame->h > 0xFFFF) return VYR_SetError("Surface dimensions too large for GIF encoding");
  if (!first && (frame->w != gif->width || frame->h != gif->height))
    return VYR_SetError("Frame dimensions (%dx%d) do not match GIF canvas dimensions (%dx%d).", frame->w, frame->h,
                        gif->width, gif->height);
  const size_t count = size_t(frame->w) * size_t(frame->h);
  OwnedMemory<uint8_t> pixels(static_cast<uint8_t *>(VYR_AllocateMemory(count)));
  if (!pixels) return VYR_SetError("Failed to allocate indexed pixel buffer.");
  const int transparent = gif->nearest || HasClearPixels(frame) ? gif->transparent : -1;
  VYR_Color palette[256];
  if (!Quantise(gif, frame, transparent, palette, pixels.Get())) return false;

  Bytes bytes, data;
  const int bits = std::countr_zero(unsigned(gif->color_count)), literal_bits = std::max(bits, 2);
  if (first) WriteHeader(encoder, *gif, *frame, bits - 1, &bytes);
  bytes.PushText(transparent >= 0 ? "!\xF9\x04\x09" : "!\xF9\x04\x08");  // the next frame begins on a clear canvas
  bytes.PushU16(std::min<uint64_t>(ChooseDelay(encoder, duration), 0xFFFF));
  bytes.Push(uint8_t(std::max(transparent, 0)));
  bytes.Push(0);
  bytes.Push(',');
  for (int side : {0, 0, frame->w, frame->h}) bytes.PushU16(uint64_t(side));
  const bool own_palette = !first && !gif->nearest;
  bytes.Push(uint8_t(own_palette ? 0x80 | (bits - 1) : 0));
  if (own_palette) bytes.PushColors(palette, gif->color_count);
  bytes.Push(uint8_t(literal_bits));
  Compress(pixels.Get(), count, literal_bits, uint32_t(gif->most_codes), gif->dictionary, &data);
  bytes.PushBlocks(data.Data(), data.Count());
  if (data.Failed() || bytes.Failed()) return VYR_SetOutOfMemoryError();
  gif->width = frame->w, gif->height = frame->h;
  return VYR_WriteIO(encoder->stream, bytes.Data(), bytes.Count()) == bytes.Count();
}

bool IMG_FinishGIFEncoder(IMG_AnimationEncoder *encoder) {
  if (!static_cast<GIFEncoder *>(encoder->state)->width) return VYR_SetError("No frames added to animation");
  return VYR_WriteIO(encoder->stream, ";", 1) == 1 || VYR_SetError("Failed to write GIF trailer.");
}

void IMG_FreeGIFEncoder(void *state) { FreeState<GIFEncoder>(state); }
