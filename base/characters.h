// The classes of ASCII characters. Any thread.
#pragma once

// One comparison does for both ends: below first, the unsigned difference wraps round to a huge
// number, as '@' - 'A' does.
constexpr bool IsBetween(int character, int first, int last) {
  return unsigned(character) - unsigned(first) <= unsigned(last - first);
}
constexpr bool IsUpperCase(int character) { return IsBetween(character, 'A', 'Z'); }
constexpr bool IsLowerCase(int character) { return IsBetween(character, 'a', 'z'); }
// Clearing 0x20 maps 'a' (0x61) to 'A' (0x41), so one range is enough.
constexpr bool IsLetter(int character) { return IsUpperCase(character & ~0x20); }
constexpr bool IsDigit(int character) { return IsBetween(character, '0', '9'); }
// The range is 9 to 13, which includes line feed, vertical tab and form feed.
constexpr bool IsSpace(int character) { return character == ' ' || IsBetween(character, '\t', '\r'); }
constexpr int ToUpperCase(int character) { return IsLowerCase(character) ? character - 0x20 : character; }
constexpr int ToLowerCase(int character) { return IsUpperCase(character) ? character + 0x20 : character; }
