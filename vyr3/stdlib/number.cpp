// Numbers to text and back. Any thread.
#include <vyr3/number.h>

#include <charconv>
#include <cmath>
#include <type_traits>

#include "number_p.h"

// Turns integers into text and text into integers or doubles. Going out, WriteDigits fills a local
// buffer from its end, and the digits are copied behind the sign. Coming in, ParseInteger reads
// one unsigned magnitude, and each function brings it into its own type. The caller's buffer must
// hold the sign, the digits and the terminator, up to 66 characters for 64 bits in base 2. The
// radix has to lie between 2 and 36.
template <class Int>
static char *ToText(Int value, char *text, int radix) {
  using Unsigned = std::make_unsigned_t<Int>;
  // Enough for the longest case, 64 bits in base 2. The sign and the terminator go straight into
  // text.
  char digits[64], *end = digits + sizeof digits, *to = text;
  auto magnitude = Unsigned(value);
  // Negated as unsigned, since the least value has no positive counterpart: -2147483648 gives the
  // magnitude 2147483648.
  if (value < 0) *to++ = '-', magnitude = 0 - magnitude;
  char *start = WriteDigits(magnitude, unsigned(radix), end);
  memcpy(to, start, end - start);
  to[end - start] = 0;
  return text;
}

char *VYR_IntToString(int value, char *text, int radix) { return ToText(value, text, radix); }
char *VYR_UIntToString(unsigned value, char *text, int radix) { return ToText(value, text, radix); }
char *VYR_LongToString(int32_t value, char *text, int radix) { return ToText(value, text, radix); }
char *VYR_ULongToString(uint32_t value, char *text, int radix) { return ToText(value, text, radix); }
char *VYR_LongLongToString(int64_t value, char *text, int radix) { return ToText(value, text, radix); }
char *VYR_ULongLongToString(uint64_t value, char *text, int radix) { return ToText(value, text, radix); }

static ParsedInteger Parse(const char *string, char **end, int base) {
  ParsedInteger parsed = ParseInteger(string, SIZE_MAX, base);
  // With no number found, consumed is 0 and end is the beginning of the string, before any white
  // space.
  if (end) *end = const_cast<char *>(string) + parsed.consumed;
  return parsed;
}
// What is beyond the type becomes its nearest limit: 99999999999 gives 2147483647.
int32_t VYR_ParseLong(const char *string, char **end, int base) { return Parse(string, end, base).Signed<int32_t>(); }
// A minus sign is accepted and wraps around: -2 gives 4294967294.
uint32_t VYR_ParseULong(const char *string, char **end, int base) {
  return Parse(string, end, base).Unsigned<uint32_t>();
}
int64_t VYR_ParseLongLong(const char *string, char **end, int base) {
  return Parse(string, end, base).Signed<int64_t>();
}
uint64_t VYR_ParseULongLong(const char *string, char **end, int base) {
  return Parse(string, end, base).Unsigned<uint64_t>();
}
int VYR_StringToInt(const char *string) { return VYR_ParseLong(string, nullptr, 10); }

double VYR_StringToDouble(const char *string) { return VYR_ParseDouble(string, nullptr); }

// Whether a number that no double can hold is too large, not too small: by the place of its first digit.
static bool IsHuge(const char *first, const char *last, char exponent_mark) {
  // Counts digits from the first that is not 0 up to the point, or goes below 0 for zeros behind
  // the point. Then 12e999 gives 2 + 999, which is huge, and 0.01e-400 gives -2 - 400, which is
  // not.
  int64_t place = 0;
  bool digits = false, fraction = false;
  for (; first < last && (*first | 0x20) != exponent_mark; ++first) {
    if (*first == '.')
      fraction = true;
    else if (*first != '0')
      digits = true;
    if (digits && !fraction) ++place;
    if (fraction && !digits) --place;
  }
  if (exponent_mark == 'p') place *= 4;  // bits in a hexadecimal digit
  // An exponent beyond 32 bits is held at the limit, which keeps its sign, and here only the sign
  // of the sum counts.
  return place + (first < last ? VYR_ParseLong(first + 1, nullptr, 10) : 0) > 0;
}

// Not by strtod, which asks the locale for the decimal point.
double VYR_ParseDouble(const char *string, char **end) {
  const char *start = string;
  while (IsSpace(*start)) ++start;
  // The sign is taken off here because from_chars accepts no plus. It is put back at the end, so
  // -0 gives a negative zero.
  bool negative = *start == '-';
  if (*start == '-' || *start == '+') ++start;
  const char *limit = start;  // of all that may belong to a number
  while (IsLetter(*limit) || IsDigit(*limit) || strchr("+-._()", *limit ? *limit : ' ')) ++limit;

  double value = 0;
  auto read = [&](const char *first, std::chars_format format, char exponent_mark) -> const char * {
    if (*first == '-') return nullptr;  // a second sign
    auto [last, error] = std::from_chars(first, limit, value, format);
    // from_chars leaves value alone when the number is out of range, so the result must be chosen
    // here.
    if (error == std::errc::result_out_of_range) value = IsHuge(first, last, exponent_mark) ? HUGE_VAL : 0;
    return error == std::errc::invalid_argument ? nullptr : last;
  };
  const char *last = nullptr;
  // A text that ends right after 0x fails too, because strchr finds the terminator of its set.
  const bool hexadecimal = start[0] == '0' && (start[1] | 0x20) == 'x' && !strchr("iInN", start[2]);  // "0xinf" is 0
  if (hexadecimal) last = read(start + 2, std::chars_format::hex, 'p');
  // Also the second try for 0x without hexadecimal digits: it reads the 0 and stops at the x.
  if (!last) last = read(start, std::chars_format::general, 'e');
  if (end) *end = const_cast<char *>(last ? last : string);
  return last && negative ? -value : value;
}
