// Reads JPEG pictures: baseline, extended and progressive with Huffman codes and 8-bit samples. All state is in the
// call. Any thread.
#include "base/errors.h"
#include "base/numbers.h"
#include "decode.h"
#include "jpeg_idct.h"
#include "jpeg_input.h"
#include "jpeg_picture.h"
#include "jpeg_tables.h"
#include "pixels/vectors.h"

namespace {

bool Corrupt() { return VYR_SetError("Corrupt JPEG"); }

// Rounds up, for a that is not negative: 17 samples need CeilDivide(17, 8) = 3 blocks.
constexpr int CeilDivide(int a, int b) { return (a + b - 1) / b; }

class JPEGDecoder {
 public:
  JPEGDecoder(const void *data, size_t size) : input_(data, size) {}

  // Up to the frame header: the size is known then, and nothing is allocated.
  bool ReadHeader() {
    if (input_.NextMarker() != 0xD8) return Corrupt();
    for (;;) {
      int marker = input_.NextMarker();
      progressive_ = marker == 0xC2;
      if (marker >= 0xC0 && marker <= 0xC2) return ReadFrame();
      // Passes over a place without a marker only while input is left; at the end it goes to
      // ReadSegment too, so that the loop doesn't run on for ever.
      if ((marker != kNoMarker || input_.AtEnd()) && !ReadSegment(marker)) return false;
    }
  }

  // What can be had of the picture; a part that is missing or damaged is grey or coarse, with an error set.
  bool Decode() {
    if (!AllocateComponents()) return false;
    // Tables in front of the frame header were read by ReadHeader. Those that come later are still
    // read in the loop below.
    if (!dc_tables_[0].Built() && !ac_tables_[0].Built()) UseStandardTables();
    for (int marker = input_.NextMarker(); marker != 0xD9; marker = input_.NextMarker()) {
      if (marker == 0xDA) {
        if (!ReadScanHeader() || !ReadScan()) return false;
        // ReadScan can stop early, at a restart marker that isn't there, so entropy-coded data may
        // be left before the next marker.
        input_.SkipToMarker();
      } else if (marker == 0xDC) {
        if (input_.Get16() != 4 || input_.Get16() != picture_.height) return Corrupt();
      } else if (!ReadSegment(marker)) {
        // An unknown segment or missing marker ends the loop but not the call, which keeps what
        // the scans before it gave.
        break;
      }
    }
    // Progressive scans only collect coefficients, and any later scan may change them, so the
    // samples are made after the last one.
    if (progressive_) FinishProgressive();
    return true;
  }

  const JPEGPicture &Picture() const { return picture_; }

 private:
  bool ReadSegment(int marker) {
    if (marker == 0xDD) {
      if (input_.Get16() != 4) return Corrupt();
      restart_interval_ = input_.Get16();
      return true;
    }
    if (marker == 0xDB) return ReadQuantisers();
    if (marker == 0xC4) return ReadHuffmanTables();
    if ((marker >= 0xE0 && marker <= 0xEF) || marker == 0xFE) return ReadApplicationData(marker);
    return Corrupt();
  }

  bool ReadQuantisers() {
    // The length in the file counts its own two bytes.
    int left = input_.Get16() - 2;
    while (left > 0) {
      int head = input_.Get8(), wide = head >> 4, index = head & 15;
      if (wide > 1 || index > 3) return Corrupt();
      // The file has the values in zigzag order, and kNaturalOrder gives the place of each in the
      // rows of the block.
      for (int i = 0; i < 64; ++i) quantisers_[index][kNaturalOrder[i]] = wide ? input_.Get16() : input_.Get8();
      left -= wide ? 129 : 65;
    }
    // A table that reaches behind the segment's length leaves a negative number and is refused.
    return left == 0 || Corrupt();
  }

  bool ReadHuffmanTables() {
    int left = input_.Get16() - 2;
    while (left > 0) {
      int head = input_.Get8(), sum = 0;
      uint8_t counts[16], symbols[256];
      for (uint8_t &count : counts) sum += count = input_.Get8();
      // Sixteen counts can add up to 4080, so the sum must be checked before the symbols are read
      // into their 256 places.
      if (head >> 4 > 1 || (head & 15) > 3 || sum > 256) return Corrupt();
      for (int i = 0; i < sum; ++i) symbols[i] = input_.Get8();
      if (!(head >> 4 ? ac_tables_ : dc_tables_)[head & 15].Build(counts, symbols)) return Corrupt();
      left -= 17 + sum;
    }
    return left == 0 || Corrupt();
  }

  // Cameras leave the tables out of their frames and mean these.
  void UseStandardTables() {
    for (int i = 0; i < 2; ++i) {
      dc_tables_[i].Build(kStandardDCCounts[i], kStandardDCSymbols);
      ac_tables_[i].Build(kStandardACCounts[i], kStandardACSymbols[i]);
    }
  }

  bool ReadApplicationData(int marker) {
    int length = input_.Get16() - 2;
    if (length < 0) return Corrupt();
    const uint8_t *data = input_.Skip(size_t(length));
    if (input_.AtEnd()) return true;  // cut off
    if (marker == 0xE0 && length >= 5 && !memcmp(data, "JFIF", 5)) picture_.jfif = true;
    // The transform flag is the twelfth byte, hence the least length of 12.
    if (marker == 0xEE && length >= 12 && !memcmp(data, "Adobe", 5)) picture_.adobe_transform = data[11];
    return true;
  }

  bool ReadFrame() {
    JPEGPicture &picture = picture_;
    int length = input_.Get16();
    if (length < 11) return Corrupt();
    if (input_.Get8() != 8) return VYR_SetError("JPEG format not supported: 8-bit only");
    picture.height = input_.Get16();
    if (!picture.height) return VYR_SetError("JPEG format not supported: delayed height");
    picture.width = input_.Get16();
    int count = picture.count = input_.Get8();
    // The length is checked again now that the count is known: three components need exactly 8 + 3
    // * 3 = 17.
    if (!picture.width || (count != 1 && count != 3 && count != 4) || length != 8 + 3 * count) return Corrupt();
    picture.named_rgb = count == 3;
    for (int i = 0; i < count; ++i) {
      JPEGComponent &component = picture.components[i];
      component.id = input_.Get8();
      int factors = input_.Get8();
      component.h = factors >> 4;
      component.v = factors & 15;
      component.quantiser = input_.Get8();
      if (component.h < 1 || component.h > 4 || component.v < 1 || component.v > 4 || component.quantiser > 3)
        return Corrupt();
      picture.h_max = std::max(picture.h_max, component.h);
      picture.v_max = std::max(picture.v_max, component.v);
      // Stays true only for three components with the ids R, G and B in this order; the first
      // mismatch settles it.
      picture.named_rgb = picture.named_rgb && component.id == "RGB"[i];
    }
    // The product is taken in 64 bits because 65535 * 65535 * 4 doesn't fit an int.
    if (int64_t(picture.width) * picture.height * count > INT32_MAX) return VYR_SetError("Image too large to decode");
    for (int i = 0; i < count; ++i) {
      // Each factor must divide the largest, so 2 beside 4 passes and 2 beside 3 does not.
      if (picture.h_max % picture.components[i].h || picture.v_max % picture.components[i].v) return Corrupt();
    }
    return true;
  }

  bool AllocateComponents() {
    mcus_across_ = CeilDivide(picture_.width, 8 * picture_.h_max);
    mcus_down_ = CeilDivide(picture_.height, 8 * picture_.v_max);
    for (int i = 0; i < picture_.count; ++i) {
      JPEGComponent &component = picture_.components[i];
      component.width = CeilDivide(picture_.width * component.h, picture_.h_max);
      component.height = CeilDivide(picture_.height * component.v, picture_.v_max);
      // Whole MCUs, so that blocks over the right edge have room. A picture 100 wide with h_max 2
      // has 7 MCUs; a component with h 1 is 50 wide and has a stride of 56.
      component.stride = mcus_across_ * component.h * 8;
      size_t size = size_t(component.stride) * mcus_down_ * component.v * 8;
      component.samples.Reset(static_cast<uint8_t *>(VYR_AllocateMemory(size)));
      if (!component.samples) return false;
      memset(component.samples.Get(), 128, size);  // grey, for parts that never come
      if (!progressive_) continue;
      // Zeroed because scans fill in only some of the coefficients, and refining takes zero to
      // mean not yet set.
      component.coefficients.Reset(static_cast<int16_t *>(VYR_AllocateZeroedMemory(size, 2)));
      if (!component.coefficients) return false;
    }
    return true;
  }

  bool ReadScanHeader() {
    int length = input_.Get16();
    scan_count_ = input_.Get8();
    if (scan_count_ < 1 || scan_count_ > picture_.count || length != 6 + 2 * scan_count_) return Corrupt();
    for (int i = 0; i < scan_count_; ++i) {
      int id = input_.Get8(), tables = input_.Get8(), which = 0;
      while (which < picture_.count && picture_.components[which].id != id) ++which;
      if (which == picture_.count || tables >> 4 > 3 || (tables & 15) > 3) return Corrupt();
      scan_[i] = &picture_.components[which];
      scan_[i]->dc_table = tables >> 4;
      scan_[i]->ac_table = tables & 15;
    }
    spectral_start_ = input_.Get8();
    spectral_end_ = input_.Get8();
    int approximation = input_.Get8();
    high_ = approximation >> 4;
    low_ = approximation & 15;
    if (!progressive_) {
      // The end that a sequential file gives is ignored, since ReadSequentialBlock reads all 64
      // coefficients.
      spectral_end_ = 63;
      return !(spectral_start_ || high_ || low_) || Corrupt();
    }
    if (spectral_start_ > 63 || spectral_end_ > 63 || spectral_start_ > spectral_end_ || high_ > 13 || low_ > 13)
      return Corrupt();
    // A progressive scan has either the DC coefficients alone or AC coefficients of a single
    // component. ReadBlock relies on this when it chooses by spectral_start_.
    return (!spectral_start_ ? !spectral_end_ : scan_count_ == 1) || Corrupt();
  }

  // At the start of a scan and after each restart.
  void ResetEntropy() {
    end_of_band_run_ = 0;
    for (JPEGComponent &component : picture_.components) component.predictor = 0;
  }

  bool ReadScan() {
    input_.ResetBits();
    ResetEntropy();
    int left = restart_interval_;
    bool single = scan_count_ == 1;
    // A scan of one component has only the blocks that its own size needs: 100 samples make 13
    // blocks, though 7 MCUs with h 2 hold 14.
    int across = single ? CeilDivide(scan_[0]->width, 8) : mcus_across_;
    int down = single ? CeilDivide(scan_[0]->height, 8) : mcus_down_;
    for (int y = 0; y < down; ++y) {
      for (int x = 0; x < across; ++x) {
        if (!(single ? ReadBlock(scan_[0], x, y) : ReadMCU(x, y))) return false;
        // left counts MCUs, or blocks in a scan of one component. An interval of 0 means no
        // restarts.
        if (!restart_interval_ || --left) continue;
        if (!input_.TakeRestart()) return true;
        ResetEntropy();
        left = restart_interval_;
      }
    }
    return true;
  }

  bool ReadMCU(int x, int y) {
    for (int i = 0; i < scan_count_; ++i) {
      JPEGComponent *component = scan_[i];
      for (int v = 0; v < component->v; ++v) {
        for (int h = 0; h < component->h; ++h) {
          // A component with h 2 has blocks 6 and 7 of a row in MCU 3.
          if (!ReadBlock(component, x * component->h + h, y * component->v + v)) return false;
        }
      }
    }
    return true;
  }

  bool ReadBlock(JPEGComponent *component, int x, int y) {
    JPEGInput input = input_;  // in registers
    bool read;
    if (progressive_) {
      int16_t *block = component->Block(x, y);
      if (!spectral_start_)
        read = ReadProgressiveDC(input, component, block);
      else if (high_)
        read = RefineAC(input, component, block);
      else
        read = ReadProgressiveAC(input, component, block);
    } else {
      alignas(32) int16_t block[64];
      for (int i = 0; i < 64; i += 16) StoreWord(block + i, Shorts16{});
      bool flat;
      read = ReadSequentialBlock(input, component, block, &flat);
      const uint16_t *quantiser = quantisers_[component->quantiser];
      // With nothing but the DC coefficient the whole block has one value. The product fits 16
      // bits because ReadDC has checked it with this same quantiser.
      if (flat)
        InverseDCTFlat(int16_t(block[0] * quantiser[0]), component->Samples(x, y), component->stride);
      else
        InverseDCT(block, quantiser, component->Samples(x, y), component->stride);
    }
    // The readers took their bits from the copy; without this the next block would start at the
    // same place again.
    input_ = input;
    return read || Corrupt();
  }

  // These read the coefficients of a block; false when the data is damaged. scale: the number must still fit then.
  INLINE bool ReadDC(JPEGInput &input, JPEGComponent *component, int scale) {
    int size = input.TakeSymbol(dc_tables_[component->dc_table]), value;
    return size >= 0 && size <= 15 &&
           CheckedAdd(component->predictor, ExtendSign(input.Take(size), size), &component->predictor) &&
           CheckedMultiply(component->predictor, scale, &value) && value == int16_t(value);
  }

  INLINE bool ReadSequentialBlock(JPEGInput &input, JPEGComponent *component, int16_t *block, bool *flat) {
    *flat = true;
    if (!ReadDC(input, component, quantisers_[component->quantiser][0])) return false;
    block[0] = int16_t(component->predictor);
    const HuffmanTable &table = ac_tables_[component->ac_table];
    for (int i = 1; i < 64; ++i) {
      // A code of up to 16 bits and a value of up to 15 come to 31.
      input.Need(32);
      int value = table.FindValue(input.Peek16());
      if (value) {
        // A value found at once is packed: bits to drop in the lowest four, the run of zeros in
        // the next four, the coefficient above. -730 means 6 bits, a run of 2 and -3. A
        // coefficient of 0 ends the block.
        input.Drop(value & 15);
        i += value >> 4 & 15;
        value >>= 8;
        if (!value) break;
      } else {
        int symbol = input.TakeSymbol(table), size = symbol & 15;
        if (symbol < 0) return false;
        // Size 0 ends the block, except in 0xF0, which stands for 16 zeros: 15 from the run and
        // one from the loop's step.
        if (!size && symbol != 0xF0) break;
        i += symbol >> 4;
        value = ExtendSign(input.Take(size), size);
      }
      // A run can carry i past 63, up to 63 + 15 = 78, so kNaturalOrder needs entries that far.
      block[kNaturalOrder[i]] = int16_t(value);
      *flat = false;
    }
    return true;
  }

  INLINE bool ReadProgressiveDC(JPEGInput &input, JPEGComponent *component, int16_t *block) {
    if (high_) {
      input.Need(1);
      // Adding is right for negative values too: with low_ 0, -4 becomes -3.
      if (input.Take(1)) block[0] = int16_t(block[0] + (1 << low_));
      return true;
    }
    if (!ReadDC(input, component, 1 << low_)) return false;
    block[0] = int16_t(component->predictor * (1 << low_));
    return true;
  }

  INLINE bool ReadProgressiveAC(JPEGInput &input, JPEGComponent *component, int16_t *block) {
    if (end_of_band_run_) {
      --end_of_band_run_;
      return true;
    }
    const HuffmanTable &table = ac_tables_[component->ac_table];
    for (int i = spectral_start_; i <= spectral_end_; ++i) {
      int symbol = input.TakeSymbol(table), run = symbol >> 4, size = symbol & 15;
      if (symbol < 0) return false;
      if (!size && run < 15) {
        // The run counts blocks with nothing more in this band, the present one included. Run 3
        // with extra bits of 5 means 8 + 5 = 13 blocks, so 12 are left.
        end_of_band_run_ = (1 << run) - 1 + input.Take(run);
        break;
      }
      i += run;
      if (size) block[kNaturalOrder[i]] = int16_t(ExtendSign(input.Take(size), size) * (1 << low_));
    }
    return true;
  }

  // One more bit for a coefficient that is not zero.
  INLINE void Refine(JPEGInput &input, int16_t *coefficient) {
    int bit = 1 << low_;
    input.Need(1);
    // Moves away from zero, with low_ 0 from -4 to -5. A bit that is already set is left alone, so
    // a repeated scan doesn't add it twice.
    if (input.Take(1) && !(*coefficient & bit)) *coefficient = int16_t(*coefficient + (*coefficient > 0 ? bit : -bit));
  }

  INLINE bool RefineAC(JPEGInput &input, JPEGComponent *component, int16_t *block) {
    int i = spectral_start_;
    const HuffmanTable &table = ac_tables_[component->ac_table];
    while (!end_of_band_run_ && i <= spectral_end_) {
      int symbol = input.TakeSymbol(table), run = symbol >> 4, size = symbol & 15, value = 0;
      if (symbol < 0 || size > 1) return false;
      if (size) {
        // The sign must be taken here, because it comes before the correction bits that the loop
        // below reads.
        value = input.Take(1) ? 1 << low_ : -(1 << low_);
      } else if (run < 15) {
        // One more than in ReadProgressiveAC: this block still has coefficients to refine below
        // and is counted off after that.
        end_of_band_run_ = (1 << run) + input.Take(run);
        break;
      }
      // The run counts only zeros, and coefficients already set are refined on the way. With run 1
      // and 0, 5, 0 in the block, the 5 gets its bit and the new value goes to the third place.
      for (; i <= spectral_end_; ++i) {
        int16_t *coefficient = &block[kNaturalOrder[i]];
        if (*coefficient) {
          Refine(input, coefficient);
        } else if (run-- == 0) {
          *coefficient = int16_t(value);
          ++i;
          break;
        }
      }
    }
    if (!end_of_band_run_) return true;
    for (; i <= spectral_end_; ++i) {
      int16_t *coefficient = &block[kNaturalOrder[i]];
      if (*coefficient) Refine(input, coefficient);
    }
    --end_of_band_run_;
    return true;
  }

  void FinishProgressive() {
    for (int i = 0; i < picture_.count; ++i) {
      JPEGComponent &component = picture_.components[i];
      // Covers the blocks of the component's own size; those that only fill up the last MCUs stay
      // grey.
      for (int y = 0; y < CeilDivide(component.height, 8); ++y) {
        for (int x = 0; x < CeilDivide(component.width, 8); ++x) {
          InverseDCT(component.Block(x, y), quantisers_[component.quantiser], component.Samples(x, y),
                     component.stride);
        }
      }
    }
  }

  JPEGInput input_;
  JPEGPicture picture_;
  int mcus_across_ = 0, mcus_down_ = 0, restart_interval_ = 0;
  bool progressive_ = false;
  HuffmanTable dc_tables_[4], ac_tables_[4];
  uint16_t quantisers_[4][64] = {};  // natural order

  // Points into picture_.components, in the order of the scan header.
  JPEGComponent *scan_[4] = {};
  int scan_count_ = 0, spectral_start_ = 0, spectral_end_ = 0, high_ = 0, low_ = 0, end_of_band_run_ = 0;
};

// Too large for a thread's stack.
class DecoderRecord {
 public:
  DecoderRecord(const void *data, size_t size) {
    if (memory_) new (memory_.Get()) JPEGDecoder(data, size);
  }
  ~DecoderRecord() {
    // The decoder was made in place, so its destructor is called by hand, before memory_ is
    // destroyed.
    if (memory_) memory_->~JPEGDecoder();
  }
  explicit operator bool() const { return bool(memory_); }
  JPEGDecoder *operator->() const { return memory_.Get(); }

 private:
  OwnedMemory<JPEGDecoder> memory_{static_cast<JPEGDecoder *>(VYR_AllocateMemory(sizeof(JPEGDecoder)))};
};

}  // namespace

bool VYR_DecodeJPEG(int width, int height, const void *data, size_t size, uint8_t *pixels, int pitch) {
  DecoderRecord decoder(data, size);
  if (!decoder || !decoder->ReadHeader()) return false;
  const JPEGPicture &picture = decoder->Picture();
  // Checked before Decode allocates anything, and before pixels, which the caller laid out for the
  // size it gave, is written.
  if (picture.width != width || picture.height != height) {
    return VYR_SetError("Expected image size %dx%d, actual size %dx%d", width, height, picture.width, picture.height);
  }
  return decoder->Decode() && picture.WriteRGBA(pixels, pitch);
}

bool VYR_DecodeJPEGToNV12(int width, int height, const void *data, size_t size, uint8_t *pixels, int pitch) {
  DecoderRecord decoder(data, size);
  if (!decoder || !decoder->ReadHeader()) return false;
  const JPEGPicture &picture = decoder->Picture();
  if (picture.width != width || picture.height != height) return VYR_SetError("Unexpected size");
  // Nothing is written to pixels unless Decode succeeds.
  return decoder->Decode() && picture.WriteNV12(pixels, pitch);
}
