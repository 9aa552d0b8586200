// Decompresses deflate data: codes of up to kFastBits bits with one look-up, longer ones by their canonical order.
#include "inflate.h"

#include <bit>
#include <cstring>

#include "base/bytes.h"

namespace {

// What a code stands for: the value, how many extra bits follow it, what it is, and how long the code is.
struct Entry {
  uint16_t value;
  uint8_t extra;
  uint8_t kind_and_length;  // 0: no such code
};
// The flags stay clear of the low four bits, where Build puts the code's length of 1 to 15: a
// literal with a code of 8 bits has 0x88.
enum Kind : uint8_t { kLiteral = 0x80, kEnd = 0x40, kNumber = 0x20, kLengthMask = 0x0F };

constexpr uint16_t kLengthBase[] = {3,  4,  5,  6,  7,  8,  9,  10, 11,  13,  15,  17,  19,  23, 27,
                                    31, 35, 43, 51, 59, 67, 83, 99, 115, 131, 163, 195, 227, 258};
constexpr uint8_t kLengthExtra[] = {0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2,
                                    2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 0};
constexpr uint16_t kDistanceBase[] = {1,    2,    3,    4,    5,    7,    9,    13,    17,    25,
                                      33,   49,   65,   97,   129,  193,  257,  385,   513,   769,
                                      1025, 1537, 2049, 3073, 4097, 6145, 8193, 12289, 16385, 24577};

constexpr Entry LengthSymbol(int symbol) {
  if (symbol < 256) return {uint16_t(symbol), 0, kLiteral};
  if (symbol == 256) return {0, 0, kEnd};
  // 286 and 287 have codes in the fixed table but no meaning. Their empty entry makes InflateBlock
  // return null.
  if (symbol > 285) return {0, 0, 0};
  return {kLengthBase[symbol - 257], kLengthExtra[symbol - 257], kNumber};
}
constexpr Entry DistanceSymbol(int symbol) {
  if (symbol > 29) return {0, 0, 0};
  // Symbol 10 has 10 / 2 - 1 = 4 extra bits on its base of 33, so it covers 33 to 48, and symbol
  // 11 goes on at 49.
  return {kDistanceBase[symbol], uint8_t(symbol < 4 ? 0 : symbol / 2 - 1), kNumber};
}
// The kNumber flag keeps symbol 0 from looking like a missing code.
constexpr Entry PlainSymbol(int symbol) { return {uint16_t(symbol), 0, kNumber}; }

// Codes are packed from their most significant bit, but BitInput hands out bits from the least
// significant end, so 110 arrives as 011.
constexpr uint32_t ReverseBits(uint32_t code, int length) {
  uint32_t reversed = 0;
  for (int i = 0; i < length; ++i) reversed |= (code >> i & 1) << (length - 1 - i);
  return reversed;
}

template <int kFastBits, int kSymbols>
class CodeTable {
 public:
  // False when the lengths ask for more codes than there are.
  bool Build(const uint8_t *lengths, int count, Entry (*symbol_entry)(int)) {
    uint32_t counts[16] = {};
    for (int i = 0; i < count; ++i) ++counts[lengths[i]];
    counts[0] = 0;
    uint32_t code = 0, first_index = 0, next[16];
    // Gives each length its first code. Lengths 2, 1, 3, 3 for symbols 0 to 3 lead to the codes
    // 10, 0, 110 and 111.
    for (int length = 1; length < 16; ++length) {
      next[length] = code;
      first_code_[length] = code;
      first_index_[length] = first_index;
      count_[length] = counts[length];
      code += counts[length];
      // Three codes of length 1 give 3 > 2 and are refused; going on would give out codes wider
      // than their length. Too few codes pass, and the unused patterns find an empty entry.
      if (code > 1u << length) return false;
      first_index += counts[length];
      code <<= 1;
    }
    memset(fast_, 0, sizeof fast_);
    for (int symbol = 0; symbol < count; ++symbol) {
      int length = lengths[symbol];
      if (!length) continue;
      Entry entry = symbol_entry(symbol);
      if (entry.kind_and_length) entry.kind_and_length |= uint8_t(length);
      uint32_t mine = next[length]++;
      sorted_[first_index_[length] + mine - first_code_[length]] = entry;
      if (length > kFastBits) continue;
      // The bits above a short code belong to whatever follows it, so each index that ends in the
      // code gets the entry: 3 bits in a table of 11 fill every eighth place, 256 in all.
      for (uint32_t i = ReverseBits(mine, length); i < 1u << kFastBits; i += 1u << length) fast_[i] = entry;
    }
    return true;
  }

  Entry Find(uint64_t bits) const {
    Entry entry = fast_[bits & ((1u << kFastBits) - 1)];
    // An empty fast entry means a longer code or none at all; FindLong tells which. It looks at 15
    // bits, so the caller must have refilled.
    return entry.kind_and_length ? entry : FindLong(bits);
  }

 private:
  __attribute__((noinline)) Entry FindLong(uint64_t bits) const {
    uint32_t code = ReverseBits(uint32_t(bits) & 0x7FFF, 15);
    for (int length = kFastBits + 1; length < 16; ++length) {
      // The codes of one length are consecutive. A code below the first wraps round to a huge
      // unsigned place, so one comparison checks both ends.
      uint32_t place = (code >> (15 - length)) - first_code_[length];
      if (place < count_[length]) return sorted_[first_index_[length] + place];
    }
    return {};
  }

  Entry fast_[1 << kFastBits];
  Entry sorted_[kSymbols];
  uint32_t first_code_[16], first_index_[16], count_[16];
};

// Bits from the least significant end. Behind the end of the input come zeros.
class BitInput {
 public:
  BitInput(const uint8_t *input, size_t size) : next_(input), start_(input), size_(size) {}

  void Refill() {  // at least 56 bits
    size_t position = next_ - start_;
    // Reads 8 bytes even when fewer are left, which is one reason for the slack behind the input.
    // Bits above count_ may be there already, and setting them again changes nothing.
    if (position < size_) bits_ |= ReadU64LE(next_) << count_;
    // Moves on by the whole bytes that fit, also behind the end, which is how Overrun notices.
    // With 13 bits held that is (63 - 13) >> 3 = 6 bytes, and 13 | 56 is the new count of 61.
    next_ += (63 - count_) >> 3;
    count_ |= 56;
  }
  uint64_t Peek() const { return bits_; }
  void Drop(int count) {
    bits_ >>= count;
    count_ -= count;
  }
  uint32_t Take(int count) {
    uint32_t taken = uint32_t(bits_ & ((uint64_t(1) << count) - 1));
    Drop(count);
    return taken;
  }
  // Where the first whole byte that was not taken lies; behind the input when it ended early.
  size_t Position() const { return size_t(next_ - start_) - count_ / 8; }
  bool Overrun() const { return Position() > size_; }
  void MoveTo(size_t position) {
    next_ = start_ + position;
    bits_ = 0;
    count_ = 0;
  }

 private:
  const uint8_t *next_, *start_;
  size_t size_;
  uint64_t bits_ = 0;
  int count_ = 0;
};

struct Tables {
  CodeTable<11, 288> lengths;
  CodeTable<9, 32> distances;
};

bool BuildFixed(Tables *tables) {
  uint8_t lengths[288];
  for (int i = 0; i < 288; ++i) lengths[i] = i < 144 ? 8 : i < 256 ? 9 : i < 280 ? 7 : 8;
  if (!tables->lengths.Build(lengths, 288, LengthSymbol)) return false;
  // All 32 codes of 5 bits are built, but DistanceSymbol leaves 30 and 31 empty, so a match that
  // uses them is refused.
  memset(lengths, 5, 32);
  return tables->distances.Build(lengths, 32, DistanceSymbol);
}

bool BuildDynamic(BitInput *in, Tables *tables) {
  in->Refill();
  int length_count = int(in->Take(5)) + 257, distance_count = int(in->Take(5)) + 1, meta_count = int(in->Take(4)) + 4;
  if (length_count > 288) return false;
  constexpr uint8_t kOrder[] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
  uint8_t meta_lengths[19] = {};
  for (int i = 0; i < meta_count; ++i) {
    in->Refill();
    meta_lengths[kOrder[i]] = uint8_t(in->Take(3));
  }
  CodeTable<7, 19> meta;
  if (!meta.Build(meta_lengths, 19, PlainSymbol)) return false;

  uint8_t lengths[288 + 32 + 138];
  int total = length_count + distance_count;
  // The lengths of both codes form one list, so a repeat may run from the first code into the
  // second. They are parted only when the tables are built.
  for (int i = 0; i < total;) {
    in->Refill();
    Entry entry = meta.Find(in->Peek());
    if (!entry.kind_and_length) return false;
    in->Drop(entry.kind_and_length & kLengthMask);
    if (entry.value < 16) {
      lengths[i++] = uint8_t(entry.value);
      continue;
    }
    // 16 repeats the length before it, and at the start there is none.
    if (entry.value == 16 && !i) return false;
    uint8_t repeated = entry.value == 16 ? lengths[i - 1] : 0;
    int times = entry.value == 16   ? 3 + int(in->Take(2))
                : entry.value == 17 ? 3 + int(in->Take(3))
                                    : 11 + int(in->Take(7));
    if (times > total - i) return false;
    memset(lengths + i, repeated, times);
    i += times;
  }
  return tables->lengths.Build(lengths, length_count, LengthSymbol) &&
         tables->distances.Build(lengths + length_count, distance_count, DistanceSymbol);
}

// Writes up to 7 bytes more than length.
inline void CopyMatch(uint8_t *out, size_t distance, size_t length) {
  const uint8_t *from = out - distance;
  // From a distance of 8 on, a step reads nothing that it writes itself. Nearer matches overlap:
  // distance 2 and length 5 behind "ab" must give "ababa", so they go byte by byte.
  if (distance >= 8) {
    uint8_t *end = out + length;
    do {
      memcpy(out, from, 8);
      out += 8;
      from += 8;
    } while (out < end);
  } else if (distance == 1) {
    memset(out, *from, length);
  } else {
    for (size_t i = 0; i < length; ++i) out[i] = from[i];
  }
}

// One block's symbols. Null when the data is damaged.
uint8_t *InflateBlock(BitInput *input, const Tables &tables, const uint8_t *start, uint8_t *out, uint8_t *end) {
  BitInput in = *input;  // in registers
  // The room is tested once a round. A literal into the last byte and a match of 258, copied in
  // steps of 8, reach 264 bytes behind end, which must stay within kInflateSlack.
  while (out < end) {
    in.Refill();
    Entry entry = tables.lengths.Find(in.Peek());
    in.Drop(entry.kind_and_length & kLengthMask);
    if (entry.kind_and_length & kLiteral) {
      *out++ = uint8_t(entry.value);
      entry = tables.lengths.Find(in.Peek());
      in.Drop(entry.kind_and_length & kLengthMask);
      if (entry.kind_and_length & kLiteral) {
        *out++ = uint8_t(entry.value);
        continue;
      }
      // After a literal and a second code, up to 30 bits are gone. The rest of a match takes up to
      // 5 + 15 + 13 = 33, more than the 26 that may be left of 56.
      in.Refill();
    }
    if (!(entry.kind_and_length & kNumber)) {
      *input = in;
      return entry.kind_and_length & kEnd ? out : nullptr;
    }
    size_t length = entry.value + in.Take(entry.extra);
    Entry far = tables.distances.Find(in.Peek());
    if (!far.kind_and_length) return nullptr;
    in.Drop(far.kind_and_length & kLengthMask);
    size_t distance = far.value + in.Take(far.extra);
    // start is the beginning of the whole output, not of the block, so a match may reach into
    // earlier blocks but not in front of the buffer.
    if (distance > size_t(out - start)) return nullptr;
    CopyMatch(out, distance, length);
    out += length;
  }
  *input = in;
  return out;
}

}  // namespace

bool Inflate(const uint8_t *input, size_t input_size, uint8_t *output, size_t size) {
  BitInput in(input, input_size);
  Tables tables;
  uint8_t *out = output, *end = output + size;
  for (bool last = false; !last && out < end;) {
    in.Refill();
    last = in.Take(1);
    int type = int(in.Take(2));
    if (type == 0) {
      // A stored block begins at the next whole byte: when its 3 header bits are the first of byte
      // 0, Position gives 1.
      size_t position = in.Position();
      if (input_size < 4 || position > input_size - 4) return false;
      size_t length = ReadU16LE(input + position);
      if (ReadU16LE(input + position + 2) != (length ^ 0xFFFF)) return false;
      position += 4;
      if (length > input_size - position) return false;
      size_t wanted = length < size_t(end - out) ? length : end - out;
      memcpy(out, input + position, wanted);
      out += wanted;
      // The bits held so far came from the stored bytes, so reading must start afresh behind them.
      in.MoveTo(position + length);
      continue;
    }
    if (type == 3 || !(type == 1 ? BuildFixed(&tables) : BuildDynamic(&in, &tables))) return false;
    out = InflateBlock(&in, tables, output, out, end);
    // InflateBlock doesn't watch for the end of the input. It still ends, since each round writes
    // output or returns, and codes taken from behind the input are found out here.
    if (!out || in.Overrun()) return false;
  }
  return out >= end;
}
