// Reads JPEG pictures: baseline, extended and progressive with Huffman codes and 8-bit samples. All state is in the
// call. Any thread.
#include <algorithm>

#include "base/errors.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "decode.h"
#include "jpeg_idct.h"
#include "jpeg_tables.h"

namespace {

// Decodes a JPEG in three stages: the header gives the size, the scans fill sample planes for each
// component, and the planes are then scaled up and joined to pixels or NV12. Sequential blocks are
// transformed as they are read, while progressive ones gather coefficients over several scans and
// are transformed at the end. The marker parser and the bit reader share the byte reader and
// pending_, which holds a marker that was met too early. ReadHeader must succeed before Decode,
// and Decode before either of the output methods.
constexpr int kNoMarker = 0xFF;

bool Corrupt() { return VYR_SetError("Corrupt JPEG"); }

constexpr int CeilDivide(int a, int b) { return (a + b - 1) / b; }

class HuffmanTable {
 public:
  // Find looks up 16 bits, which are below this limit, so its loop stops at 17 at the latest.
  HuffmanTable() { limit_[17] = ~0u; }  // ends the search
  // counts: how many codes of each length from 1 to 16; symbols: what they stand for, in the order of the codes.
  bool Build(const uint8_t *counts, const uint8_t *symbols) {
    memset(fast_, 0, sizeof fast_);
    uint32_t code = 0;
    int index = 0;
    for (int length = 1; length <= 16; ++length, code <<= 1) {
      // Added to a code, this gives the index of its symbol. With two codes of length 2 and one of
      // length 3, the latter is 100 (4) with index 2, so its offset is -2.
      offset_[length] = index - int(code);
      for (int i = 0; i < counts[length - 1]; ++i, ++code, ++index) {
        // More codes than a length has room for would run into the next length and write outside
        // fast_.
        if (code >> length || index >= 256) return false;
        symbols_[index] = symbols[index];
        if (length > 9) continue;
        // A short code fills each entry that begins with it: 01 has length 2 and takes entries 128
        // to 255. Longer codes leave their entries 0, which sends Find to the limits.
        for (uint32_t j = 0; j < 512u >> length; ++j) fast_[(code << (9 - length)) + j] = uint16_t(length << 8 | symbols[index]);
      }
      // The first 16-bit value behind the codes of this length. It can be 0x10000, which is why
      // the limits have 32 bits.
      limit_[length] = code << (16 - length);
    }
    built_ = true;
    return true;
  }
  bool Built() const { return built_; }

  // The next 16 bits to length << 8 | symbol; 0 when they are no code.
  int Find(uint32_t bits) const {
    if (int entry = fast_[bits >> 7]) return entry;
    // Codes of up to 9 bits were all found in fast_, so the search begins at 10.
    int length = 10;
    while (bits >= limit_[length]) ++length;
    if (length > 16) return 0;
    int index = int(bits >> (16 - length)) + offset_[length];
    return index >= 0 && index < 256 ? length << 8 | symbols_[index] : 0;
  }

 private:
  uint16_t fast_[512] = {};
  uint8_t symbols_[256];
  uint32_t limit_[18] = {};
  int offset_[17] = {};
  bool built_ = false;
};

struct Component {
  int id = 0, h = 1, v = 1, quantiser = 0, dc_table = 0, ac_table = 0, predictor = 0;
  int width = 0, height = 0;  // in samples
  int stride = 0, rows = 0;   // padded to whole MCUs
  OwnedMemory<uint8_t> samples;
  OwnedMemory<int16_t> coefficients;  // progressive only
  // x and y count blocks, not samples; the blocks lie row by row with 64 coefficients each.
  int16_t *Block(int x, int y) const { return coefficients.Get() + 64 * (size_t(y) * (stride / 8) + x); }
  uint8_t *Samples(int x, int y) const { return samples.Get() + size_t(y) * 8 * stride + 8 * x; }
};

class JPEGDecoder {
 public:
  explicit JPEGDecoder(VYR_ImageReader *reader) : reader_(*reader) {}

  // Up to the frame header: the size is known then, and nothing is allocated.
  bool ReadHeader() {
    if (NextMarker() != 0xD8) return Corrupt();
    for (int marker = NextMarker(); marker < 0xC0 || marker > 0xC2; marker = NextMarker()) {
      if (marker == kNoMarker) {
        // Stray bytes between segments are passed over one at a time until the data ends.
        if (reader_.AtEnd()) return Corrupt();
      } else if (!ReadSegment(marker)) {
        return false;
      } else {
        continue;
      }
    }
    // NextMarker left the marker that ended the loop in last_marker_; 0xC2 is the progressive
    // frame.
    progressive_ = last_marker_ == 0xC2;
    return ReadFrame();
  }

  // What can be had of the picture; a part that is missing or damaged is grey or coarse, with an error set.
  bool Decode() {
    if (!AllocateComponents()) return false;
    // Tables that come behind the frame header are read in the loop below and replace these before
    // their scan.
    if (!dc_tables_[0].Built() && !ac_tables_[0].Built()) UseStandardTables();
    for (int marker = NextMarker(); marker != 0xD9; marker = NextMarker()) {
      if (marker == 0xDA) {
        // A scan that fails gives no picture at all, whereas a bad segment or an early end only
        // leaves the loop and keeps the scans read so far.
        if (!ReadScanHeader() || !ReadScan()) return false;
        // The bit reader may have stopped short of the next marker, so the rest of the scan's data
        // is passed over.
        if (pending_ == kNoMarker) SkipToMarker();
        if (pending_ >= 0xD0 && pending_ <= 0xD7) pending_ = kNoMarker;
      } else if (marker == 0xDC) {
        // This segment may only repeat the height, as the planes are allocated by now.
        if (reader_.Get16BE() != 4 || reader_.Get16BE() != height_) return Corrupt();
      } else if (marker == kNoMarker && reader_.AtEnd()) {
        Corrupt();
        break;
      } else if (!ReadSegment(marker)) {
        break;
      }
    }
    // Has to wait for the last scan, since each one can still refine the coefficients.
    if (progressive_) FinishProgressive();
    return true;
  }

  int Width() const { return width_; }
  int Height() const { return height_; }
  // Four components come out as RGB too, so 4 is never reported.
  int FileComponents() const { return count_ >= 3 ? 3 : 1; }

  uint8_t *MakePixels(int requested) const;
  bool MakeNV12(uint8_t *pixels, int pitch) const;

 private:
  int NextMarker() {
    // A marker that Fill or SkipToMarker ran into is handed out first; its bytes are already gone
    // from the reader.
    last_marker_ = pending_;
    pending_ = kNoMarker;
    if (last_marker_ != kNoMarker) return last_marker_;
    if (reader_.Get8() != 0xFF) return kNoMarker;
    do last_marker_ = reader_.Get8();
    while (last_marker_ == 0xFF && !reader_.AtEnd());
    return last_marker_;
  }

  void SkipToMarker() {
    while (!reader_.AtEnd()) {
      if (reader_.Get8() != 0xFF) continue;
      int marker;
      do marker = reader_.Get8();
      while (marker == 0xFF && !reader_.AtEnd());
      // 0xFF followed by 0 is a data byte of the scan, not a marker.
      if (!marker) continue;
      pending_ = marker;
      return;
    }
  }

  bool ReadSegment(int marker) {
    if (marker == 0xDD) {
      if (reader_.Get16BE() != 4) return Corrupt();
      restart_interval_ = reader_.Get16BE();
      return true;
    }
    if (marker == 0xDB) return ReadQuantisers();
    if (marker == 0xC4) return ReadHuffmanTables();
    if ((marker >= 0xE0 && marker <= 0xEF) || marker == 0xFE) return ReadApplicationData(marker);
    return Corrupt();
  }

  bool ReadQuantisers() {
    // The length in the file counts its own two bytes.
    int left = reader_.Get16BE() - 2;
    while (left > 0) {
      int head = reader_.Get8(), wide = head >> 4, index = head & 15;
      if (wide > 1 || index > 3) return Corrupt();
      // The file has zigzag order. Stored in natural order, an entry has the same index as the
      // coefficient it belongs to.
      for (int i = 0; i < 64; ++i) quantisers_[index][kNaturalOrder[i]] = wide ? reader_.Get16BE() : reader_.Get8();
      left -= wide ? 129 : 65;
    }
    // Tables that run over the length of the segment make left negative, which is an error as
    // well.
    return left == 0 || Corrupt();
  }

  bool ReadHuffmanTables() {
    int left = reader_.Get16BE() - 2;
    while (left > 0) {
      int head = reader_.Get8(), sum = 0;
      uint8_t counts[16], symbols[256];
      for (uint8_t &count : counts) sum += count = reader_.Get8();
      // The sum is checked before the symbols are read, as there is room for 256.
      if (head >> 4 > 1 || (head & 15) > 3 || sum > 256) return Corrupt();
      for (int i = 0; i < sum; ++i) symbols[i] = reader_.Get8();
      if (!(head >> 4 ? ac_tables_ : dc_tables_)[head & 15].Build(counts, symbols)) return Corrupt();
      // One byte of head and 16 counts, then the symbols.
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
    // Twelve bytes reach as far as the Adobe transform, the last one needed; the rest is skipped.
    int length = reader_.Get16BE() - 2, taken = std::min(length, 12);
    if (length < 0) return Corrupt();
    uint8_t start[12] = {};
    reader_.Read(start, taken);
    // Five bytes take in the zero behind the four letters.
    if (marker == 0xE0 && length >= 5 && !memcmp(start, "JFIF", 5)) jfif_ = true;
    if (marker == 0xEE && length >= 12 && !memcmp(start, "Adobe", 5)) adobe_transform_ = start[11];
    reader_.Skip(size_t(length - taken));
    return true;
  }

  bool ReadFrame() {
    int length = reader_.Get16BE();
    // The shortest frame has 8 bytes and one component of 3.
    if (length < 11) return Corrupt();
    if (reader_.Get8() != 8) return VYR_SetError("JPEG format not supported: 8-bit only");
    height_ = reader_.Get16BE();
    if (!height_) return VYR_SetError("JPEG format not supported: delayed height");
    width_ = reader_.Get16BE();
    count_ = reader_.Get8();
    if (!width_ || (count_ != 1 && count_ != 3 && count_ != 4) || length != 8 + 3 * count_) return Corrupt();
    int rgb = 0;
    for (int i = 0; i < count_; ++i) {
      Component &component = components_[i];
      component.id = reader_.Get8();
      int factors = reader_.Get8();
      component.h = factors >> 4;
      component.v = factors & 15;
      component.quantiser = reader_.Get8();
      if (component.h < 1 || component.h > 4 || component.v < 1 || component.v > 4 || component.quantiser > 3) return Corrupt();
      h_max_ = std::max(h_max_, component.h);
      v_max_ = std::max(v_max_, component.v);
      // Counts the ids that match their letter. The fourth component compares with the zero that
      // ends the string, and the sum only matters when there are three.
      rgb += component.id == "RGB"[std::min(i, 3)];
    }
    // Keeps width times height times components within an int.
    if (int64_t(width_) * height_ * count_ > INT32_MAX) return VYR_SetError("Image too large to decode");
    for (int i = 0; i < count_; ++i) {
      // Scaling up works with whole factors, so 3 beside 2 is refused while 4 beside 2 is fine.
      if (h_max_ % components_[i].h || v_max_ % components_[i].v) return Corrupt();
    }
    is_rgb_ = count_ == 3 && rgb == 3;
    return true;
  }

  bool AllocateComponents() {
    mcus_across_ = CeilDivide(width_, 8 * h_max_);
    mcus_down_ = CeilDivide(height_, 8 * v_max_);
    // Three components are also RGB when an Adobe segment says there is no transform and no JFIF
    // segment speaks against it.
    is_rgb_ = is_rgb_ || (count_ == 3 && adobe_transform_ == 0 && !jfif_);
    for (int i = 0; i < count_; ++i) {
      Component &component = components_[i];
      // For a width of 100 with h_max_ 2 there are 7 MCUs of 16 pixels. A component with h 1 is
      // then 50 samples wide, with a stride of 56.
      component.width = CeilDivide(width_ * component.h, h_max_);
      component.height = CeilDivide(height_ * component.v, v_max_);
      component.stride = mcus_across_ * component.h * 8;
      component.rows = mcus_down_ * component.v * 8;
      size_t size = size_t(component.stride) * component.rows;
      component.samples.Reset(static_cast<uint8_t *>(VYR_AllocateZeroedMemory(size + 16, 1)));
      if (!component.samples) return false;
      if (!progressive_) continue;
      component.coefficients.Reset(static_cast<int16_t *>(VYR_AllocateZeroedMemory(size, 2)));
      if (!component.coefficients) return false;
    }
    return true;
  }

  bool ReadScanHeader() {
    int length = reader_.Get16BE();
    scan_count_ = reader_.Get8();
    if (scan_count_ < 1 || scan_count_ > count_ || length != 6 + 2 * scan_count_) return Corrupt();
    for (int i = 0; i < scan_count_; ++i) {
      int id = reader_.Get8(), tables = reader_.Get8(), which = 0;
      while (which < count_ && components_[which].id != id) ++which;
      if (which == count_ || tables >> 4 > 3 || (tables & 15) > 3) return Corrupt();
      // Points into components_, so the table numbers set here hold until another scan names the
      // component.
      scan_[i] = &components_[which];
      scan_[i]->dc_table = tables >> 4;
      scan_[i]->ac_table = tables & 15;
    }
    spectral_start_ = reader_.Get8();
    spectral_end_ = reader_.Get8();
    int approximation = reader_.Get8();
    high_ = approximation >> 4;
    low_ = approximation & 15;
    if (!progressive_) {
      // Sequential scans cover the whole block, whatever end the file gives.
      spectral_end_ = 63;
      return !(spectral_start_ || high_ || low_) || Corrupt();
    }
    if (spectral_start_ > 63 || spectral_end_ > 63 || spectral_start_ > spectral_end_ || high_ > 13 || low_ > 13) return Corrupt();
    // A progressive scan has either DC alone or AC of a single component, because end_of_band_run_
    // counts the blocks of one component.
    return (!spectral_start_ ? !spectral_end_ : scan_count_ == 1) || Corrupt();
  }

  // Drops the bits that pad an interval and starts the DC sums anew. pending_ stays, as it belongs
  // to the marker parser.
  void ResetEntropy() {
    bits_ = 0;
    bit_count_ = 0;
    end_of_band_run_ = 0;
    for (Component &component : components_) component.predictor = 0;
  }

  // At the end of an interval. False: the scan ends here.
  bool Restart() {
    // Reads past the padding bits, so that the marker behind them ends up in pending_.
    Fill();
    if (pending_ < 0xD0 || pending_ > 0xD7) return false;
    pending_ = kNoMarker;
    ResetEntropy();
    return true;
  }

  bool ReadScan() {
    ResetEntropy();
    int left = restart_interval_;
    bool single = scan_count_ == 1;
    // A scan of one component has only the blocks its samples need. At a width of 100, one with
    // full resolution has 13 blocks across, where 7 MCUs would hold 14.
    int across = single ? CeilDivide(scan_[0]->width, 8) : mcus_across_;
    int down = single ? CeilDivide(scan_[0]->height, 8) : mcus_down_;
    for (int y = 0; y < down; ++y) {
      for (int x = 0; x < across; ++x) {
        if (!(single ? ReadBlock(scan_[0], x, y) : ReadMCU(x, y))) return false;
        if (restart_interval_ && --left == 0) {
          // Not an error: an interval that ends with the last block has no restart marker behind
          // it, and Decode goes on with whatever comes.
          if (!Restart()) return true;
          left = restart_interval_;
        }
      }
    }
    return true;
  }

  bool ReadMCU(int x, int y) {
    for (int i = 0; i < scan_count_; ++i) {
      Component *component = scan_[i];
      for (int v = 0; v < component->v; ++v) {
        for (int h = 0; h < component->h; ++h) {
          // With h 2, MCU 3 holds the blocks 6 and 7 of each row.
          if (!ReadBlock(component, x * component->h + h, y * component->v + v)) return false;
        }
      }
    }
    return true;
  }

  bool ReadBlock(Component *component, int x, int y) {
    if (progressive_) {
      int16_t *block = component->Block(x, y);
      if (!spectral_start_) return ReadProgressiveDC(component, block);
      // high_ is 0 in the first pass over a band; later passes add one bit to what is there.
      return high_ ? RefineAC(component, block) : ReadProgressiveAC(component, block);
    }
    alignas(32) int16_t block[64];
    memset(block, 0, sizeof block);
    // Stays true when the block has DC alone, which allows the short transform.
    bool flat = true;
    if (!ReadSequentialBlock(component, block, &flat)) return false;
    if (flat) InverseDCTFlat(block[0], component->Samples(x, y), component->stride);
    else InverseDCT(block, component->Samples(x, y), component->stride);
    return true;
  }

  // Bits come from the most significant end. Behind a marker or the end of the data there are only zeros.
  void Fill() {
    if (bit_count_ > 56) return;
    const uint8_t *ahead = pending_ == kNoMarker ? reader_.Ahead(8) : nullptr;
    // Without eight bytes ahead, or with a marker pending, all ones force the slow way below.
    uint64_t eight = ahead ? ReadU64BE(ahead) : ~uint64_t(0);
    constexpr uint64_t kOnes = 0x0101010101010101;
    // Sets the top bit of a byte that is 0xFF. Such a byte may start a marker and has to be looked
    // at singly.
    if (!((~eight - kOnes) & eight & kOnes << 7)) {  // no 0xFF among them
      int bytes = (64 - bit_count_) / 8;
      // Keeps only whole bytes that fit: with 20 bits in hand, 5 bytes are taken and 60 bits are
      // there. At least one always fits here, so no shift reaches 64.
      uint64_t taken = eight >> (64 - 8 * bytes) << (64 - 8 * bytes);
      bits_ |= taken >> bit_count_;
      bit_count_ += 8 * bytes;
      reader_.Skip(size_t(bytes));
      return;
    }
    while (bit_count_ <= 56) {
      uint64_t byte = 0;
      if (pending_ == kNoMarker) {
        byte = reader_.Get8();
        if (byte == 0xFF) {
          // Fill bytes of 0xFF may stand before a marker. A 0 behind them makes the 0xFF data;
          // other values are a marker, and from then on the loop adds zeros.
          int next = reader_.Get8();
          while (next == 0xFF && !reader_.AtEnd()) next = reader_.Get8();
          if (next) {
            pending_ = next;
            byte = 0;
          }
        }
      }
      bits_ |= byte << (56 - bit_count_);
      bit_count_ += 8;
    }
  }
  void Need(int count) {
    if (bit_count_ < count) Fill();
  }
  void Drop(int count) {
    bits_ <<= count;
    bit_count_ -= count;
  }
  int Take(int count) {
    // A shift by 64 would be undefined, so no bits are handled apart.
    if (!count) return 0;
    int taken = int(bits_ >> (64 - count));
    Drop(count);
    return taken;
  }
  // A number of that many bits; those that begin with 0 are negative.
  int TakeSigned(int count) {
    int taken = Take(count);
    // With 3 bits, 101 stays 5, while 010 is 2 and becomes 2 - 8 + 1 = -5.
    return count && taken < 1 << (count - 1) ? taken - (1 << count) + 1 : taken;
  }
  // -1: no symbol has these bits. Leaves at least 16 bits for what follows.
  int TakeSymbol(const HuffmanTable &table) {
    Need(32);
    int entry = table.Find(uint32_t(bits_ >> 48));
    if (!entry) return -1;
    Drop(entry >> 8);
    return entry & 255;
  }

  bool ReadDC(Component *component, int scale, int16_t *dc) {
    // The symbol is the number of bits in the difference to the component's previous block.
    int size = TakeSymbol(dc_tables_[component->dc_table]);
    if (size < 0 || size > 15) return Corrupt();
    if (!CheckedAdd(component->predictor, TakeSigned(size), &component->predictor)) return Corrupt();
    int value;
    // The sum stays unscaled in predictor, and only the block gets the scaled value, which must
    // fit 16 bits.
    if (!CheckedMultiply(component->predictor, scale, &value) || value != int16_t(value)) return Corrupt();
    *dc = int16_t(value);
    return true;
  }

  bool ReadSequentialBlock(Component *component, int16_t *block, bool *flat) {
    const uint16_t *quantiser = quantisers_[component->quantiser];
    if (!ReadDC(component, quantiser[0], block)) return false;
    const HuffmanTable &table = ac_tables_[component->ac_table];
    for (int i = 1; i < 64; ++i) {
      int symbol = TakeSymbol(table), size = symbol & 15;
      if (symbol < 0) return Corrupt();
      // The high half of the symbol counts zeros to pass. 0x23 at i = 1 passes two and puts a
      // value of 3 bits at 3.
      i += symbol >> 4;
      if (!size) {
        // 0xF0 stands for 16 zeros: 15 were added above and the loop adds one. Any other symbol
        // without a size ends the block.
        if (symbol != 0xF0) break;
        continue;
      }
      int at = kNaturalOrder[i];
      // Scaled here already, so the transform needs no table.
      block[at] = int16_t(TakeSigned(size) * quantiser[at]);
      *flat = false;
    }
    return true;
  }

  bool ReadProgressiveDC(Component *component, int16_t *block) {
    if (!high_) return ReadDC(component, 1 << low_, block);
    Need(1);
    // Adding is right for negative values too: -3 read with low_ 1 is stored as -6, and a set bit
    // with low_ 0 makes it -5.
    if (Take(1)) block[0] = int16_t(block[0] + (1 << low_));
    return true;
  }

  bool ReadProgressiveAC(Component *component, int16_t *block) {
    // An earlier block announced that this one has nothing in the band, so no bits are read for
    // it.
    if (end_of_band_run_) {
      --end_of_band_run_;
      return true;
    }
    const HuffmanTable &table = ac_tables_[component->ac_table];
    for (int i = spectral_start_; i <= spectral_end_; ++i) {
      int symbol = TakeSymbol(table), run = symbol >> 4, size = symbol & 15;
      if (symbol < 0) return Corrupt();
      if (!size && run < 15) {
        // Counts the blocks after this one: a run of 2 with the bits 11 gives 3 + 3 = 6.
        end_of_band_run_ = (1 << run) - 1 + Take(run);
        break;
      }
      i += run;
      if (size) block[kNaturalOrder[i]] = int16_t(TakeSigned(size) * (1 << low_));
    }
    return true;
  }

  // One more bit for a coefficient that is not zero.
  void Refine(int16_t *coefficient) {
    int bit = 1 << low_;
    Need(1);
    // Moves away from zero: with bit 1, 6 becomes 7 and -6 becomes -7. A bit that is set already
    // is not added again.
    if (Take(1) && !(*coefficient & bit)) *coefficient = int16_t(*coefficient + (*coefficient > 0 ? bit : -bit));
  }

  bool RefineAC(Component *component, int16_t *block) {
    int i = spectral_start_;
    const HuffmanTable &table = ac_tables_[component->ac_table];
    while (!end_of_band_run_ && i <= spectral_end_) {
      int symbol = TakeSymbol(table), run = symbol >> 4, size = symbol & 15, value = 0;
      if (symbol < 0 || size > 1) return Corrupt();
      if (size) {
        // The sign comes straight after the symbol, before the bits for the coefficients passed on
        // the way, so it must be read first.
        value = Take(1) ? 1 << low_ : -(1 << low_);
      } else if (run < 15) {
        // Includes this block, unlike in ReadProgressiveAC, because the end of this method refines
        // its remaining coefficients and counts it off.
        end_of_band_run_ = (1 << run) + Take(run);
        break;
      }
      for (; i <= spectral_end_; ++i) {
        int16_t *coefficient = &block[kNaturalOrder[i]];
        if (*coefficient) {
          // Coefficients that are not zero take a bit each and do not count towards the run.
          Refine(coefficient);
        } else if (run-- == 0) {
          *coefficient = int16_t(value);
          // The break leaves out the loop's own step, and the next symbol must begin behind this
          // place.
          ++i;
          break;
        }
      }
    }
    if (!end_of_band_run_) return true;
    // Even a block inside a run has a bit for each coefficient that is not zero; leaving them
    // unread would shift all that follows.
    for (; i <= spectral_end_; ++i) {
      int16_t *coefficient = &block[kNaturalOrder[i]];
      if (*coefficient) Refine(coefficient);
    }
    --end_of_band_run_;
    return true;
  }

  void FinishProgressive() {
    for (int i = 0; i < count_; ++i) {
      Component &component = components_[i];
      const uint16_t *quantiser = quantisers_[component.quantiser];
      for (int y = 0; y < CeilDivide(component.height, 8); ++y) {
        for (int x = 0; x < CeilDivide(component.width, 8); ++x) {
          int16_t *block = component.Block(x, y);
          // Changes the stored coefficients themselves, so this may run only once.
          for (int j = 0; j < 64; ++j) block[j] = int16_t(block[j] * quantiser[j]);
          InverseDCT(block, component.Samples(x, y), component.stride);
        }
      }
    }
  }

  VYR_ImageReader &reader_;
  int last_marker_ = kNoMarker, pending_ = kNoMarker;
  int width_ = 0, height_ = 0, count_ = 0, h_max_ = 1, v_max_ = 1, mcus_across_ = 0, mcus_down_ = 0;
  bool progressive_ = false, jfif_ = false, is_rgb_ = false;
  // -1 means that no Adobe segment was seen, which is not the same as its transform 0.
  int adobe_transform_ = -1, restart_interval_ = 0;
  HuffmanTable dc_tables_[4], ac_tables_[4];
  uint16_t quantisers_[4][64] = {};  // natural order
  Component components_[4];

  Component *scan_[4] = {};
  int scan_count_ = 0, spectral_start_ = 0, spectral_end_ = 0, high_ = 0, low_ = 0;
  uint64_t bits_ = 0;
  int bit_count_ = 0, end_of_band_run_ = 0;
};

// Gives a component's rows one after the other at the size of the picture.
class RowSource {
 public:
  RowSource(const Component &component, int h_max, int v_max)
      : component_(component), h_(h_max / component.h), v_(v_max / component.v), step_(v_ / 2),
        first_(component.samples.Get()), second_(first_) {}

  // In line (large enough for all of a component's samples h_ times), or straight from the component.
  const uint8_t *Next(uint8_t *line) {
    bool upper = step_ < v_ / 2;
    const uint8_t *near = upper ? first_ : second_, *far = upper ? second_ : first_;
    if (++step_ == v_) {
      step_ = 0;
      first_ = second_;
      // Behind the last row second_ stays where it is, so the bottom lines mix that row with
      // itself.
      if (++row_ < component_.height) second_ += component_.stride;
    }
    return Upsample(near, far, line);
  }

 private:
  const uint8_t *Upsample(const uint8_t *near, const uint8_t *far, uint8_t *line) const {
    int width = component_.width;
    // Nothing to scale: the caller gets the component's own row, and line stays unused.
    if (h_ == 1 && v_ == 1) return near;
    if (h_ == 1 && v_ == 2) {
      for (int i = 0; i < width; ++i) line[i] = uint8_t((3 * near[i] + far[i] + 2) >> 2);
    } else if (h_ == 2 && v_ == 1) {
      Double(near, line, width);
    } else if (h_ == 2 && v_ == 2) {
      UpsampleRow2x2(near, far, line, width);
    } else {
      // Other factors repeat the nearer sample and leave the far row out.
      for (int i = 0; i < width; ++i) memset(line + i * h_, near[i], h_);
    }
    return line;
  }

  static void Double(const uint8_t *in, uint8_t *out, int width) {
    // The outer samples have no neighbour and are copied. 10 and 20 become 10, 13, 18, 20.
    out[0] = in[0];
    for (int i = 1; i < width; ++i) {
      out[2 * i - 1] = uint8_t((3 * in[i - 1] + in[i] + 2) >> 2);
      out[2 * i] = uint8_t((3 * in[i] + in[i - 1] + 2) >> 2);
    }
    out[2 * width - 1] = in[width - 1];
  }

  const Component &component_;
  int h_, v_, step_, row_ = 0;
  const uint8_t *first_, *second_;
};

uint8_t Scale(int a, int b) {
  // a * b / 255, rounded, without a division: 200 and 128 give 100.
  int t = a * b + 128;
  return uint8_t((t + (t >> 8)) >> 8);
}

uint8_t *JPEGDecoder::MakePixels(int requested) const {
  int channels = requested ? requested : FileComponents();
  // The first component of a YCbCr picture is its grey form, so the other two need no scaling up.
  // RGB goes through colour and is made grey at the end.
  bool grey = count_ == 1 || (channels < 3 && count_ == 3 && !is_rgb_);
  // A scaled row can be wider than the picture: 101 pixels at half resolution are 51 samples and
  // fill 102. Whole MCUs have room for that.
  size_t line_size = size_t(mcus_across_) * h_max_ * 8 + 16;
  OwnedMemory<uint8_t> pixels(static_cast<uint8_t *>(VYR_AllocateMemory(size_t(width_) * height_ * 4 + 64)));
  OwnedMemory<uint8_t> lines(static_cast<uint8_t *>(VYR_AllocateMemory(4 * line_size)));
  if (!pixels || !lines) return nullptr;
  // Components the picture lacks are filled in with the first, only to build the array; their rows
  // are not asked for.
  RowSource sources[] = {{components_[0], h_max_, v_max_},
                         {components_[count_ > 1 ? 1 : 0], h_max_, v_max_},
                         {components_[count_ > 2 ? 2 : 0], h_max_, v_max_},
                         {components_[count_ > 3 ? 3 : 0], h_max_, v_max_}};
  const uint8_t *rows[4];
  for (int y = 0; y < height_; ++y) {
    for (int i = 0; i < (grey ? 1 : count_); ++i) rows[i] = sources[i].Next(lines.Get() + i * line_size);
    uint8_t *out = pixels.Get() + size_t(y) * width_ * 4;
    // The samples can be copied as they are: grey, RGB, or four components without a transform.
    bool plain = grey || is_rgb_ || (count_ == 4 && adobe_transform_ == 0);
    if (!plain) YCbCrRowToRGBA(rows[0], rows[1], rows[2], out, width_);
    for (int x = 0; plain && x < width_; ++x) {
      for (int i = 0; i < 3; ++i) out[x * 4 + i] = rows[grey ? 0 : i][x];
      out[x * 4 + 3] = 255;
    }
    // Only with these Adobe transforms does the fourth component darken the others; for 2 the
    // converted colours are inverted first.
    if (count_ != 4 || (adobe_transform_ != 0 && adobe_transform_ != 2)) continue;
    for (int x = 0; x < width_; ++x) {
      for (int i = 0; i < 3; ++i) {
        uint8_t *value = out + x * 4 + i;
        *value = Scale(adobe_transform_ == 2 ? 255 - *value : *value, rows[3][x]);
      }
    }
  }
  // Rows were made with 4 bytes a pixel whatever was asked for. With 4 channels this same buffer
  // goes back.
  return ConvertComponents(pixels.Take(), width_, height_, 4, channels);
}

bool JPEGDecoder::MakeNV12(uint8_t *pixels, int pitch) const {
  if (is_rgb_) return VYR_SetError("Can't convert RGB to NV12");
  // One line is enough, as only the first component is scaled up here.
  OwnedMemory<uint8_t> line(static_cast<uint8_t *>(VYR_AllocateMemory(size_t(mcus_across_) * h_max_ * 8 + 8)));
  if (!line) return false;
  RowSource luma(components_[0], h_max_, v_max_);
  for (int y = 0; y < height_; ++y) memcpy(pixels + size_t(y) * pitch, luma.Next(line.Get()), width_);
  uint8_t *chroma = pixels + size_t(height_) * pitch;
  // Odd sizes round up: 101 rows have 51 rows of chroma.
  for (int y = 0; y < (height_ + 1) / 2; ++y, chroma += pitch) {
    if (count_ != 3) {
      // 128 is chroma without colour.
      memset(chroma, 128, size_t(width_ + 1) / 2 * 2);
      continue;
    }
    for (int i = 1; i < 3; ++i) {
      const Component &component = components_[i];
      // Takes the nearest sample without mixing. At half height, y = 5 reads row 5; at full height
      // it reads row 10.
      const uint8_t *row = component.samples.Get() + size_t(2 * y * component.v / v_max_) * component.stride;
      // Component 1 goes to the even bytes and component 2 to the odd ones.
      for (int x = 0; x < (width_ + 1) / 2; ++x) chroma[2 * x + i - 1] = row[2 * x * component.h / h_max_];
    }
  }
  return true;
}

// Too large for a thread's stack.
struct DecoderRecord {
  OwnedMemory<JPEGDecoder> memory{static_cast<JPEGDecoder *>(VYR_AllocateMemory(sizeof(JPEGDecoder)))};
  explicit DecoderRecord(VYR_ImageReader *reader) {
    // The allocation can fail, so both users test memory before they call the decoder.
    if (memory) new (memory.Get()) JPEGDecoder(reader);
  }
  ~DecoderRecord() {
    // An object made in place needs its destructor called by hand. This runs before the member
    // gives up the memory, so the planes are released first.
    if (memory) memory->~JPEGDecoder();
  }
};

}  // namespace

uint8_t *VYR_DecodeJPEG(VYR_ImageReader *reader, int *width, int *height, int *components, int requested) {
  DecoderRecord decoder(reader);
  if (!decoder.memory || !decoder.memory->ReadHeader()) return nullptr;
  // Saved first, because the file's values overwrite them, even when the sizes turn out to differ.
  int expected_width = *width, expected_height = *height;
  *width = decoder.memory->Width();
  *height = decoder.memory->Height();
  *components = decoder.memory->FileComponents();
  if (expected_width && (expected_width != *width || expected_height != *height)) {
    VYR_SetError("Expected image size %dx%d, actual size %dx%d", expected_width, expected_height, *width, *height);
    return nullptr;
  }
  return decoder.memory->Decode() ? decoder.memory->MakePixels(requested) : nullptr;
}

bool VYR_DecodeJPEGToNV12(int width, int height, const void *data, size_t size, uint8_t *pixels, int pitch) {
  VYR_ImageReader reader(data, size);
  DecoderRecord decoder(&reader);
  if (!decoder.memory || !decoder.memory->ReadHeader()) return false;
  // Compared before anything is written, since the caller's buffer is laid out for the size it
  // gave.
  if (decoder.memory->Width() != width || decoder.memory->Height() != height) return VYR_SetError("Unexpected size");
  return decoder.memory->Decode() && decoder.memory->MakeNV12(pixels, pitch);
}
