// Numbers, lengths, colours and transforms as documents write them.
#pragma once
#include <string_view>

#include "base/characters.h"
#include "drawing.h"

constexpr std::string_view kSpace = " \t\n\v\f\r";

std::string_view Trim(std::string_view text);
// Takes what lies before the next of these characters off the text, and that character.
std::string_view TakeUntil(std::string_view &text, std::string_view ends);
// Takes the next word off a list; empty at its end.
std::string_view TakeWord(std::string_view &list, std::string_view separators);

// Takes a number off the text; 0 where there is none.
float IMG_SVGParseNumber(std::string_view &text);

// A length in pixels. A percentage is a part of length, beginning at origin.
float IMG_SVGParseCoordinate(std::string_view text, float font_size, float origin, float length);

// Without alpha.
Color IMG_SVGParseColor(std::string_view text);
Transform IMG_SVGParseTransform(std::string_view text);
