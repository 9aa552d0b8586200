// Comparison of texts without regard to case, for both widths of characters. Any thread.
#pragma once
#include <type_traits>

#include "base/characters.h"
#include "utf8_p.h"

// A text of at most limit units, read as folded characters.
template <class Unit>
class FoldedText {
 public:
  FoldedText(const Unit *text, size_t limit) : text_(text), limit_(limit) {}

  uint32_t Next() {
    if (next_ < count_) return folded_[next_++];
    if (limit_ && uint32_t(*text_) - 1 < 0x7F) {  // ASCII, and not the end
      --limit_;
      return ToLowerCase(int(*text_++));
    }
    const Unit *before = text_;
    uint32_t character = Decode();
    limit_ -= text_ - before;
    count_ = VYR_CaseFoldCodePoint(character, folded_);
    next_ = 1;
    return folded_[0];
  }
  bool IsWithinCharacter() const { return next_ < count_; }  // one may be folded into three

 private:
  uint32_t Decode() {
    if constexpr (sizeof(Unit) == 1)
      return VYR_DecodeUTF8(&text_, limit_);
    else
      return limit_ ? VYR_DecodeUTF32(&text_) : 0;
  }

  const Unit *text_;
  size_t limit_;
  uint32_t folded_[3];
  int count_ = 0, next_ = 0;
};

// The same characters may have other sizes in the text than in its start.
inline bool StartsCaseless(const char *text, const char *start) {
  FoldedText<char> left(text, SIZE_MAX), right(start, SIZE_MAX);
  while (uint32_t character = right.Next())
    if (left.Next() != character) return false;
  return !left.IsWithinCharacter();
}

template <class Unit>
int CompareCaseless(const Unit *a, const Unit *b, size_t limit) {
  // Plain ASCII, as far as it goes, needs no decoding.
  for (; limit; --limit, ++a, ++b) {
    auto x = std::make_unsigned_t<Unit>(*a), y = std::make_unsigned_t<Unit>(*b);
    if ((x | y) >= 0x80) break;
    if (x != y) {
      int order = ToLowerCase(int(x)) - ToLowerCase(int(y));
      if (order) return order < 0 ? -1 : 1;
    }
    if (!x) return 0;
  }
  FoldedText<Unit> left(a, limit), right(b, limit);
  for (;;) {
    uint32_t x = left.Next(), y = right.Next();
    if (x != y) return x < y ? -1 : 1;
    if (!x) return 0;
  }
}
