// Which way the characters of a text run, where the application hasn't said it. One thread at a time.
#pragma once
#include <vyr3/utf8.h>

#include "layout.h"

// Moves to the next character, also over zeros, which end other strings.
inline uint32_t StepCharacter(const char **text, size_t *left) {
  const auto byte = uint8_t(**text);
  if (byte >= 0x80) return VYR_StepUTF8(text, left);
  ++*text, --*left;
  return byte;
}

// Each byte of a paragraph has a level: those of odd levels run leftwards, inside what has the level below. The highest
// bit tells whether the paragraph itself begins at the right.
constexpr uint8_t kLevel = 0x7F, kLeftwards = 0x80;

// Leaves the list empty if all runs rightwards. False with an error.
bool FindLevels(const char *text, int length, List<uint8_t> *levels);

// Parts of a text. Their levels follow from the whole paragraph, which FindLevels sees once while its parts are asked
// for.
class TextParts {
 public:
  explicit TextParts(const TextRun &text) : text_(text) {}
  // A part of one paragraph, which is valid until the next call. False with an error.
  bool Get(int start, int length, TextRun *part);

 private:
  const TextRun text_;
  int start_ = 0, end_ = 0;  // of the paragraph
  List<uint8_t> levels_;
};
