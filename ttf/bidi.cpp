/*
 * Computes an embedding level for each byte of a text, so that levels can be looked up by byte
 * offset. FindLevels skips the whole algorithm for text that can't turn; otherwise it runs FriBidi
 * over the decoded characters and spreads the results back over the bytes. TextParts::Get calls it
 * for the paragraph around a part and keeps the result for later parts of that paragraph.
 */
#include "bidi.h"

#include <fribidi.h>

#include <algorithm>

#include "base/errors.h"

// Whether a byte may belong to a character that turns the text round: from Hebrew on, and marks between others.
static bool MayTurn(char c) {
  auto byte = uint8_t(c);
  // Only lead bytes match, since the later bytes of a character lie below 0xC0. A needless match
  // merely costs time.
  return (byte >= 0xD6 && byte <= 0xE0) || byte == 0xE2 || byte == 0xEF || byte == 0xF0;
}

bool FindLevels(const char *text, int length, List<uint8_t> *levels) {
  levels->Restart();
  if (std::none_of(text, text + length, MayTurn)) return true;

  const auto most = size_t(length);
  List<FriBidiChar> characters;
  List<FriBidiCharType> types;
  List<FriBidiBracketType> brackets;
  List<FriBidiLevel> found;
  if (!levels->Reserve(most) || !characters.Reserve(most) || !types.Reserve(most) || !brackets.Reserve(most) ||
      !found.Reserve(most)) {
    return false;
  }
  const char *at = text;
  for (size_t left = most; left;) {
    characters.Push(StepCharacter(&at, &left));
    // Marks the first byte with 1 and the others with 0.
    for (bool first = true; levels->Count() < most - left; first = false) levels->Push(first);
  }
  const auto count = FriBidiStrIndex(characters.Count());
  FriBidiParType paragraph = FRIBIDI_PAR_ON;  // as its first letter
  fribidi_get_bidi_types(characters.Data(), count, types.Data());
  fribidi_get_bracket_types(characters.Data(), count, types.Data(), brackets.Data());
  const int highest =
      fribidi_get_par_embedding_levels_ex(types.Data(), brackets.Data(), count, &paragraph, found.Data());
  if (!highest) return VYR_SetOutOfMemoryError();
  if (highest == 1) return levels->Clear(), true;  // it is one more than the level

  const uint8_t side = FRIBIDI_IS_RTL(paragraph) ? kLeftwards : 0;
  const FriBidiLevel *next = found.Data() - 1;
  // Adding up the marks steps through found: 1, 1, 0 reads characters 0, 1, 1.
  for (uint8_t &level : *levels) {
    next += level;  // at the first byte of each character
    level = uint8_t(*next) | side;
  }
  return true;
}

bool TextParts::Get(int start, int length, TextRun *part) {
  *part = text_;
  part->text += start;
  part->length = length;
  if (text_.direction || !length) return true;
  if (start < start_ || start >= end_) {
    const char *text = text_.text, *end = text + text_.length, *from = text + start;
    while (from > text && from[-1] != '\n') --from;
    start_ = int(from - text);
    end_ = int(std::find(from, end, '\n') - text);
    // The empty range after a failure makes the next call try again.
    if (!FindLevels(from, end_ - start_, &levels_)) return end_ = 0, false;
  }
  if (!levels_.Empty()) part->levels = levels_.Data() + (start - start_);
  return true;
}
