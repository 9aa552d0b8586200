// Classes of ASCII characters. Any thread.
#include <vyr3/character.h>

#include "base/characters.h"

// Sorts character codes into ASCII classes and changes their case, mostly by range checks that
// keep no state and take no account of the locale.
int VYR_IsAlpha(int character) { return IsLetter(character); }
int VYR_IsAlnum(int character) { return IsLetter(character) || IsDigit(character); }
int VYR_IsDigit(int character) { return IsDigit(character); }
// Clearing bit 0x20 turns 'a' (0x61) into 'A' (0x41), so one range serves both cases. Digits are
// tested unchanged, since '0' (0x30) would become 0x10.
int VYR_IsHexDigit(int character) { return IsDigit(character) || IsBetween(character & ~0x20, 'A', 'F'); }
int VYR_IsPunct(int character) { return VYR_IsGraph(character) && !VYR_IsAlnum(character); }
int VYR_IsSpace(int character) { return IsSpace(character); }
int VYR_IsUpper(int character) { return IsUpperCase(character); }
int VYR_IsLower(int character) { return IsLowerCase(character); }
int VYR_IsPrint(int character) { return IsBetween(character, ' ', '~'); }
int VYR_IsGraph(int character) { return IsBetween(character, '!', '~'); }
int VYR_IsControl(int character) { return IsBetween(character, 0, 31) || character == 127; }
int VYR_IsBlank(int character) { return character == ' ' || character == '\t'; }
int VYR_ToUpper(int character) { return ToUpperCase(character); }
int VYR_ToLower(int character) { return ToLowerCase(character); }
