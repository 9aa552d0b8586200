// See compose.h. One thread a source surface.
#include "pixels/blit/compose.h"

#include <algorithm>

#include "pixels/blit/choose.h"
#include "pixels/blit/pixel.h"
#include "pixels/stretch_p.h"

namespace {

// Carries out a blit that a Recipe describes, between any formats that RowFunctions can widen,
// narrow or look up. Compose splits the work: scaled blits go through ComposeScaled, which calls
// Compose again on unscaled pieces, two sides of 32-bit words go straight to a combine routine,
// and the rest goes to Composer. Composer sets up two Sides in its constructor, and Run then takes
// pixels through expanding, combining and reducing with small buffers in between. RecipeFor turns
// the blit flags into a recipe for the general functions at the end.
constexpr bool kBig = std::endian::native == std::endian::big;
constexpr int kChunk = 256;  // pixels that are worked on at a time; a multiple of 8

// Which byte of a word has which channel. Byte i is the one at bits 8 * i.
struct Layout {
  uint8_t r, g, b, a;  // a: padding, when there is no alpha
};
constexpr Layout kARGB = {2, 1, 0, 3};
constexpr Layout kColor = kBig ? Layout{3, 2, 1, 0} : Layout{0, 1, 2, 3};  // VYR_Color, read as a word

uint32_t At(uint8_t byte, uint32_t value) { return value << 8 * byte; }

// Formats whose pixels are such words themselves.
bool HasWords(const VYR_PixelFormatDetails &f) { return f.bytes_per_pixel == 4 && LayoutOf(f.format) == 6; }
Layout LayoutFor(const VYR_PixelFormatDetails &f) {
  // The four byte numbers 0 to 3 add up to 6, so the one left over is alpha or padding. Red 2,
  // green 1 and blue 0 leave 3.
  uint8_t r = f.Rshift / 8, g = f.Gshift / 8, b = f.Bshift / 8;
  return {r, g, b, uint8_t(6 - r - g - b)};
}

// One side of the blit: pixels that become words and come back.
class Side {
 public:
  // The formats, palette and functions are kept by reference or pointer and must outlive the Side.
  // Packed pixels of other sizes start as kARGB, until PrepareToExpand gives them another layout.
  Side(const VYR_PixelFormatDetails &format, const VYR_Palette *palette, const RowFunctions &functions)
      : format_(format),
        palette_(palette),
        functions_(functions),
        words_(HasWords(format)),
        indexed_(IsIndexed(format.format)),
        layout_(words_     ? LayoutFor(format)
                : indexed_ ? kColor
                           : kARGB) {}

  bool words() const { return words_; }
  bool indexed() const { return indexed_; }
  bool has_alpha() const { return format_.Amask || indexed_; }
  int bytes() const { return format_.bytes_per_pixel; }
  Layout layout() const { return layout_; }

  // Readies Expand, which gives words of this layout. Without alpha, their fourth byte is `fourth` or is kept.
  void PrepareToExpand(Layout layout, bool alpha, uint8_t fourth, bool keep) {
    // Palette colours are copied as they are and keep the layout kColor, whatever was asked for.
    // Callers must read layout() afterwards and not count on their request.
    if (indexed_) return;
    layout_ = layout;
    expansion_ = {};
    Widen(layout.r, format_.Rmask, format_.Rbits, format_.Rshift);
    Widen(layout.g, format_.Gmask, format_.Gbits, format_.Gshift);
    Widen(layout.b, format_.Bmask, format_.Bbits, format_.Bshift);
    if (alpha && format_.Amask)
      Widen(layout.a, format_.Amask, format_.Abits, format_.Ashift);
    else
      expansion_.set = At(layout.a, fourth);
    if (keep) expansion_.keep = At(layout.a, 0xFF);
    expand_ = bytes() == 3 ? functions_.expand24 : bytes() == 2 ? functions_.expand16 : functions_.expand8;
  }
  void Expand(const Rows &rows) const {
    if (!indexed_) return expand_(rows, expansion_);
    const VYR_Color *colors = palette_->colors;
    for (int y = 0; y < rows.height; ++y) {
      const uint8_t *from = rows.from + y * rows.from_pitch;
      uint8_t *to = rows.to + y * rows.to_pitch;
#pragma GCC unroll 8
      for (int x = 0; x < rows.width; ++x) memcpy(to + x * 4, &colors[from[x]], 4);
    }
  }

  // Readies Reduce, which takes words of this layout.
  void PrepareToReduce(Layout layout, bool alpha) {
    reduction_ = {};
    Narrow(0, layout.r, format_.Rmask, format_.Rbits, format_.Rshift);
    Narrow(1, layout.g, format_.Gmask, format_.Gbits, format_.Gshift);
    Narrow(2, layout.b, format_.Bmask, format_.Bbits, format_.Bshift);
    if (alpha)
      Narrow(3, layout.a, format_.Amask, format_.Abits, format_.Ashift);
    else
      reduction_.set = format_.Amask;
    // One bit of alpha at bit 0 would need the factor 2 to the power of -1, which no integer
    // holds.
    if (format_.Ashift + format_.Abits == 1) reduction_.used = 0;  // half a factor
    reduce_ = bytes() == 3 ? functions_.reduce24 : bytes() == 2 ? functions_.reduce16 : functions_.reduce8;
  }
  void Reduce(const Rows &rows, IndexFinder &finder) const {
    if (!indexed_) return reduce_(rows, reduction_);
    // Each pixel searches the palette for its colour, through the finder that the Composer owns.
    for (int y = 0; y < rows.height; ++y)
      for (int x = 0; x < rows.width; ++x)
        rows.to[y * rows.to_pitch + x] = finder.Find(LoadWord<VYR_Color>(rows.from + y * rows.from_pitch + x * 4));
  }

 private:
  void Widen(int byte, uint32_t mask, int bits, int shift) {
    // 0xFF * 2^bits / (2^bits - 1) gives what repeating the bits gives.
    static constexpr uint16_t kScale[] = {0, 510, 340, 292, 272, 264, 260};
    // The channels of 24-bit pixels are whole bytes, so they need a byte number and no scaling:
    // shift 16 gives 0 and shift 0 gives 2.
    if (bytes() == 3) {
      expansion_.from[byte] = uint8_t(2 - shift / 8);
      expansion_.mask[byte] = 0xFF;
    } else if (mask) {
      // Moves the channel to the top of 16 bits, where one multiplication widens it. Green of
      // 5-6-5 has 6 bits at shift 5, so it moves left by 5 and its mask becomes 0xFC00. Full green
      // then gives 0xFC00 * 260 >> 16 = 255. The table ends at six bits, so wider channels mustn't
      // get here.
      expansion_.left[byte] = uint8_t(16 - bits - shift);
      expansion_.mask[byte] = uint16_t(mask << expansion_.left[byte]);
      expansion_.scale[byte] = kScale[bits];
    }
  }
  void Narrow(int field, int byte, uint32_t mask, int bits, int shift) {
    if (bytes() == 3) {
      // The reverse of what Widen does for 24-bit pixels. Field 3 is alpha, which they have no
      // room for.
      if (field < 3) reduction_.from[2 - shift / 8] = uint8_t(byte);
      return;
    }
    if (!bits) return;
    // How far the channel's top bits must move from the word to the pixel. Red of 5-6-5 has 5 bits
    // at shift 11: from byte 2 that is 24 - 16 = 8 to the right, from byte 0 it is -8, so 8 to the
    // left. One of the two shifts is always 0.
    const int right = 8 * byte + 8 - bits - shift;
    reduction_.right[field] = uint8_t(std::max(right, 0));
    reduction_.left[field] = uint8_t(std::max(-right, 0));
    reduction_.mask[field] = mask;
    // The bits of the byte that survive: five bits give 0xF8.
    reduction_.used |= At(uint8_t(byte), 0xFF00 >> bits & 0xFF);
    // Multiplying by this puts each channel's top bit six places above where it belongs, so one
    // shift by 6 suits them all. Red at shift 11 gets 1 << 14, which takes bit 7 to bit 21, and 21
    // - 6 = 15. The mask by 31 keeps the count valid when shift + bits is below 2.
    reduction_.factor[byte] = uint16_t(1 << ((shift + bits - 2) & 31));
  }

  const VYR_PixelFormatDetails &format_;
  const VYR_Palette *palette_;
  const RowFunctions &functions_;
  bool words_, indexed_;
  Layout layout_;
  ExpandRows expand_ = nullptr;
  ReduceRows reduce_ = nullptr;
  Expansion expansion_;
  Reduction reduction_;
};

// Turns a recipe into the constants for a combine routine, laid out as the destination's words.
Combination Prepare(const VYR_BlitInfo &info, const Recipe &recipe, Layout from, bool from_alpha, Layout to,
                    bool to_alpha) {
  Combination c = {};
  // Each byte of the order names the source byte that goes there. From kARGB to red, green, blue,
  // alpha in bytes 0 to 3, this is 0x03000102.
  c.order = At(to.r, from.r) | At(to.g, from.g) | At(to.b, from.b) | At(to.a, from.a);
  // An opacity in the recipe replaces the pixels' alpha. A negative one means that there is none,
  // and then sources without alpha count as 255.
  const bool own_alpha = from_alpha && recipe.opacity < 0;
  c.take = own_alpha ? ~0u : ~At(to.a, 0xFF);
  c.set = own_alpha ? 0 : At(to.a, recipe.opacity < 0 ? 255 : uint32_t(recipe.opacity));
  const bool color = info.flags & VYR_BLITFLAG_MODULATE_COLOR, alpha = info.flags & VYR_BLITFLAG_MODULATE_ALPHA;
  // 255 stands for a channel that isn't modulated, so one constant serves each mix of the two
  // flags.
  c.modulate = At(to.r, color ? info.r : 255) | At(to.g, color ? info.g : 255) | At(to.b, color ? info.b : 255) |
               At(to.a, alpha ? info.a : 255);
  c.key_mask = info.src_fmt->Rmask | info.src_fmt->Gmask | info.src_fmt->Bmask;
  c.key = info.colorkey & c.key_mask;
  c.alpha_shift = 8 * to.a;
  // A destination without alpha has its fourth byte cleared and filled with the padding, so no
  // result of blending ends up there.
  if (!to_alpha) c.clear = At(to.a, 0xFF), c.fill = At(to.a, recipe.padding);
  return c;
}

Rows WholeOf(const VYR_BlitInfo &info) {
  return {info.dst, info.src, info.dst_pitch, info.src_pitch, info.dst_w, info.dst_h};
}

// The common case: both sides are words, of one size.
void ComposeWords(const VYR_BlitInfo &info, const Recipe &recipe, const RowFunctions &functions) {
  const Combination c = Prepare(info, recipe, LayoutFor(*info.src_fmt), info.src_fmt->Amask, LayoutFor(*info.dst_fmt),
                                info.dst_fmt->Amask);
  functions.combine[recipe.mode][recipe.modulated][recipe.keyed](WholeOf(info), c);
}

// Everything else, in up to three steps: source pixels become words, are combined with the destination's, and are
// stored in its format. A step that has nothing to do is left out.
class Composer {
 public:
  Composer(const VYR_BlitInfo &info, const Recipe &recipe, const RowFunctions &functions)
      : info_(info),
        source_(*info.src_fmt, info.src_pal, functions),
        destination_(*info.dst_fmt, info.dst_pal, functions),
        finder_(info.palette_lookup, info.dst_pal),
        keyed_(recipe.keyed),
        key_mask_(source_.indexed() ? ~0u : info.src_fmt->Rmask | info.src_fmt->Gmask | info.src_fmt->Bmask),
        key_(info.colorkey & key_mask_) {
    const bool copies = (recipe.mode == kCopy || recipe.mode == kCopyColors) && !recipe.modulated && recipe.opacity < 0;
    // Equal formats with nothing to work out are copied as bytes, so no conversion has to be
    // readied. Indexed sources are left out, since two palettes may differ.
    same_ = copies && info.src_fmt == info.dst_fmt && !source_.indexed();
    if (same_) return;
    // A copy between packed formats needs no combining: it can expand, reduce or do both with one
    // layout.
    if (copies && !source_.indexed() && !destination_.indexed() && source_.words() + destination_.words() < 2)
      PrepareToConvert(recipe);
    else
      PrepareToCombine(recipe, functions);
  }

  void Run() {
    const int bits = info_.src_fmt->bits_per_pixel;
    // Adds up the steps that fall away. When two of the three do, the last one can take the whole
    // picture without a buffer, as in 5-6-5 to words with a plain copy: 0 + 1 + 1.
    const bool one_step = source_.words() + destination_.words() + !combine_ == 2;
    // The colour key needs former_ and small indices need indices_, and both hold no more than one
    // chunk.
    if (one_step && !keyed_ && bits >= 8) return Part(WholeOf(info_));
    const uint8_t *row = info_.src;
    uint8_t *to = info_.dst;
    for (int y = 0; y < info_.dst_h; ++y, row += info_.src_pitch, to += info_.dst_pitch) {
      for (int x = 0; x < info_.dst_w; x += kChunk) {
        const int count = std::min(kChunk, info_.dst_w - x);
        // x is a multiple of 256, so x * bits / 8 is exact: at one bit a pixel, x = 256 is byte
        // 32. The offset inside the first byte is the same for each chunk.
        const uint8_t *pixels = bits < 8 ? Unpack(row + x * bits / 8, count) : row + ptrdiff_t(x) * source_.bytes();
        uint8_t *part = to + ptrdiff_t(x) * destination_.bytes();
        if (keyed_)
          AroundKey(part, pixels, count);
        else
          Part({part, pixels, 0, 0, count, 1});
      }
    }
  }

 private:
  // Between packed pixels and words, or by way of words.
  void PrepareToConvert(const Recipe &recipe) {
    // The side that has words sets the layout, so the other side can read or write them directly.
    const Layout layout = destination_.words() ? destination_.layout() : source_.layout();
    bool alpha = source_.has_alpha();
    if (!source_.words()) {
      // When the destination is words without alpha, the fourth byte gets the padding. Otherwise
      // it carries alpha, with 255 for sources that have none.
      alpha = destination_.has_alpha() || !destination_.words();
      source_.PrepareToExpand(layout, alpha, alpha ? 255 : recipe.padding, recipe.mode == kCopyColors);
    }
    if (!destination_.words()) destination_.PrepareToReduce(layout, alpha);
  }

  void PrepareToCombine(const Recipe &recipe, const RowFunctions &functions) {
    const Layout layout = destination_.layout();
    if (!source_.words()) source_.PrepareToExpand(layout, true, 255, false);
    // The unkeyed routine is taken even for keyed blits, because AroundKey deals with the key
    // outside the steps.
    combine_ = functions.combine[recipe.mode][recipe.modulated][false];
    // Words in a buffer always have a byte for alpha, even if the packed format behind them has
    // none.
    combination_ = Prepare(info_, recipe, source_.layout(), source_.has_alpha() || !source_.words(), layout,
                           destination_.has_alpha() || !destination_.words());
    if (destination_.words()) return;
    // A copy overwrites what was there, so the destination needn't be expanded. The other modes
    // need its old pixels.
    reads_ = recipe.mode != kCopy;
    if (reads_) destination_.PrepareToExpand(layout, true, 255, false);
    destination_.PrepareToReduce(layout, true);
  }

  // Indices of fewer than eight bits as bytes.
  const uint8_t *Unpack(const uint8_t *row, int count) {
    // The result lies in indices_ and holds until the next call.
    UnpackIndices(indices_, row, info_.src_pixel_offset, count, info_.src_fmt->format);
    return indices_;
  }

  // Draws everything, then gives back what was under the pixels of the colour key. That takes no branches.
  void AroundKey(uint8_t *to, const uint8_t *pixels, int count) {
    // The old pixels must be saved before Part draws. GiveBack reads the source again after that,
    // so the two mustn't overlap, which VYR_DoSoftwareBlit sees to by copying the source.
    memcpy(former_, to, size_t(count) * size_t(destination_.bytes()));
    Part({to, pixels, 0, 0, count, 1});
    WithSize(source_.bytes(), [&]<int from_bytes>() {
      WithSize(destination_.bytes(),
               [&]<int to_bytes>() { GiveBack<from_bytes, to_bytes>(to, former_, pixels, count, key_mask_, key_); });
    });
  }
  template <int from_bytes, int to_bytes>
  static void GiveBack(uint8_t *__restrict to, const uint8_t *__restrict former, const uint8_t *__restrict pixels,
                       int count, uint32_t mask, uint32_t key) {
    for (int i = 0; i < count; ++i) {
      const bool is_key = (LoadPixel(pixels + i * from_bytes, from_bytes) & mask) == key;
      const uint32_t kept = LoadPixel(former + i * to_bytes, to_bytes), drawn = LoadPixel(to + i * to_bytes, to_bytes);
      // Key pixels are written too, with their old value, so each pixel goes through the same
      // loads and stores.
      StorePixel(to + i * to_bytes, to_bytes, is_key ? kept : drawn);
    }
  }

  // Up to kChunk pixels of one row, or everything if that takes one step.
  void Part(const Rows &pixels) {
    // This copies a single row. That is enough, because pictures with words on both sides don't
    // come to Composer, and for the others Run counts too many steps to pass everything at once.
    if (same_) return void(memcpy(pixels.to, pixels.from, size_t(pixels.width) * source_.bytes()));
    Rows step = pixels;
    if (!source_.words()) {
      // The only step left, so the words go straight to the destination.
      if (destination_.words() && !combine_) return source_.Expand(step);
      step.to = source_words_;
      source_.Expand(step);
      step.from = source_words_;
    }
    if (combine_) {
      step.to = destination_.words() ? pixels.to : destination_words_;
      // The destination's pixels are widened into the buffer that the combination then works on in
      // place.
      if (reads_) destination_.Expand({destination_words_, pixels.to, 0, 0, pixels.width, 1});
      combine_(step, combination_);
      if (destination_.words()) return;
      step.from = destination_words_;
    }
    step.to = pixels.to;
    destination_.Reduce(step, finder_);
  }

  // Calls work with the size of a pixel as a constant.
  static void WithSize(int bytes, auto work) {
    // The size becomes a template argument, so loads and stores in the inner loop have a fixed
    // width.
    if (bytes == 1) work.template operator()<1>();
    if (bytes == 2) work.template operator()<2>();
    if (bytes == 3) work.template operator()<3>();
    if (bytes == 4) work.template operator()<4>();
  }

  const VYR_BlitInfo &info_;
  Side source_, destination_;
  IndexFinder finder_;
  const bool keyed_;
  const uint32_t key_mask_, key_;
  bool same_ = false, reads_ = false;
  CombineRows combine_ = nullptr;
  Combination combination_;
  // Room for one chunk at the widest pixel of four bytes. Run must not hand more than kChunk
  // pixels to a path that uses these.
  uint8_t indices_[kChunk], source_words_[kChunk * 4], destination_words_[kChunk * 4], former_[kChunk * 4];
};

// Piece by piece: scales the source's pixels, and composes them while they are in the cache.
void ComposeScaled(const VYR_BlitInfo &info, const Recipe &recipe) {
  alignas(32) uint8_t pixels[8192];
  const int bytes = info.src_fmt->bytes_per_pixel;
  const StretchAxis columns = VYR_StretchSetupAxis(info.src_w, info.dst_w, false),
                    rows = VYR_StretchSetupAxis(info.src_h, info.dst_h, false);
  // A copy of info, so the caller's pointers and sizes stay as they were while the pieces change
  // theirs.
  VYR_BlitInfo piece = info;
  piece.src = pixels;
  for (int x = 0; x < info.dst_w; x += piece.dst_w) {
    piece.src_w = piece.dst_w = std::min(kChunk, info.dst_w - x);
    piece.src_pitch = piece.src_w * bytes;
    for (int y = 0; y < info.dst_h; y += piece.dst_h) {
      // As many rows as the buffer holds. 256 pixels of 4 bytes take 1024 bytes, which makes 8
      // rows, and 3 bytes a pixel make 10.
      piece.src_h = piece.dst_h = std::min(int(sizeof pixels) / piece.src_pitch, info.dst_h - y);
      piece.dst = info.dst + ptrdiff_t(y) * info.dst_pitch + ptrdiff_t(x) * info.dst_fmt->bytes_per_pixel;
      StretchRows({info.src, info.src_pitch, pixels, piece.src_pitch, PartOfAxis(rows, y, piece.dst_h)}, bytes,
                  PartOfAxis(columns, x, piece.dst_w), false);
      // Source and destination sizes are equal in a piece, so this call doesn't come back here.
      Compose(&piece, recipe);
    }
  }
}

}  // namespace

void Compose(const VYR_BlitInfo *info, const Recipe &recipe) {
  const RowFunctions &functions = BestRows();
  // Scaling is tested first, because the paths below walk both sides pixel by pixel with the
  // destination's size.
  if (info->src_w != info->dst_w || info->src_h != info->dst_h) return ComposeScaled(*info, recipe);
  if (HasWords(*info->src_fmt) && HasWords(*info->dst_fmt)) return ComposeWords(*info, recipe, functions);
  Composer(*info, recipe, functions).Run();
}

// Whether a pixel can have less than full alpha. The colours of indices can.
static bool MayBeClear(const VYR_BlitInfo &info) {
  return info.src_fmt->Amask || IsIndexed(info.src_fmt->format) || info.flags & VYR_BLITFLAG_MODULATE_ALPHA;
}

Recipe RecipeFor(const VYR_BlitInfo *info) {
  Recipe recipe;
  switch (info->flags & kBlendFlags) {
    case VYR_BLITFLAG_BLEND:
      // Blending opaque pixels would give the source itself, so the recipe keeps its default mode
      // and saves the work.
      if (MayBeClear(*info)) recipe.mode = kBlend;
      break;
    case VYR_BLITFLAG_BLEND_PREMULTIPLIED:
      recipe.mode = kBlendPremultiplied;
      break;
    case VYR_BLITFLAG_ADD:
      recipe.mode = kAdd;
      break;
    case VYR_BLITFLAG_ADD_PREMULTIPLIED:
      recipe.mode = kAddPremultiplied;
      break;
    case VYR_BLITFLAG_MOD:
      recipe.mode = kModulate;
      break;
    case VYR_BLITFLAG_MUL:
      recipe.mode = kMultiply;
      break;
  }
  recipe.modulated = info->flags & kModulateFlags;
  recipe.keyed = info->flags & VYR_BLITFLAG_COLORKEY;
  return recipe;
}

void VYR_Blit_Rows(VYR_BlitInfo *info) { Compose(info, RecipeFor(info)); }

void VYR_Blit_Common(VYR_BlitInfo *info) {
  Recipe recipe = RecipeFor(info);
  // Only plain multiplication is exchanged here. The other modes give the same recipe as in
  // VYR_Blit_Rows.
  if (recipe.mode == kMultiply) recipe.mode = kMultiplyApart;
  Compose(info, recipe);
}
