// Formatted text. Any thread.
#include <vyr3/charset.h>
#include <vyr3/error.h>
#include <vyr3/format.h>
#include <vyr3/memory.h>
#include <vyr3/string.h>
#include <vyr3/utf8.h>
#include <vyr3/wide_string.h>

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdarg>
#include <cwchar>

#include "base/owner.h"
#include "number_p.h"

namespace {

// Formats arguments in the manner of printf into narrow, allocated or wide strings. Format copies
// plain text and hands what follows a % to Convert, which reads flags, width, precision and size
// into a VYR_FormatSpec, takes the argument and prints it. Numbers and strings go through
// PutField, which adds sign, zeros and padding. The Output behind it counts all characters but
// stores just those that fit, so one run also tells how much room is needed. The allocating and
// wide functions use that count to run again with a larger buffer.
enum LetterCase : uint32_t { kKeepCase, kLowerCase, kUpperCase };

// One conversion.
struct VYR_FormatSpec {
  bool left = false, alternate = false, zero = false;
  char plus = 0;  // what stands before numbers that aren't negative
  LetterCase letter_case = kKeepCase;
  int32_t width = 0;
  uint32_t radix = 10;
  // Stays -1 when the format has no point, which the printing functions take as no limit or as
  // their usual number of digits.
  int32_t precision = -1;
};

// The caller's buffer. It takes all that is written, counts it, and keeps what fits.
class Output {
 public:
  // One place is set aside for the terminator. With a size of 0 there is no room and no
  // terminator, so the buffer is never touched and may be null.
  Output(char *buffer, size_t size) : buffer_(buffer), room_(size ? size - 1 : 0), terminated_(size) {}

  void Put(char character) {
    if (count_ < room_) buffer_[count_] = character;
    ++count_;
  }
  void Put(const char *text, size_t length) {
    // Once count_ has passed room_, the subtraction would wrap to a huge length, so the test has
    // to come first.
    if (count_ < room_) memcpy(buffer_ + count_, text, std::min(length, room_ - count_));
    count_ += length;
  }
  void Fill(char character, size_t length) {
    if (count_ < room_) memset(buffer_ + count_, character, std::min(length, room_ - count_));
    count_ += length;
  }
  // Changes the letters from a place on.
  void ChangeCase(size_t from, LetterCase letter_case) {
    for (size_t i = from; i < std::min(count_, room_); ++i)
      buffer_[i] = char(letter_case == kLowerCase ? ToLowerCase(buffer_[i]) : ToUpperCase(buffer_[i]));
  }
  size_t Count() const { return count_; }
  void Terminate() {
    if (terminated_) buffer_[std::min(count_, room_)] = 0;
  }

 private:
  char *buffer_;
  size_t room_, count_ = 0;
  bool terminated_;
};

// A text in its field, with the sign and zeros that come before it.
void PutField(Output &output, const VYR_FormatSpec &spec, char sign, size_t zeros, const char *text, size_t length) {
  size_t whole = (sign ? 1 : 0) + zeros + length;
  size_t padding = spec.width > 0 && size_t(spec.width) > whole ? size_t(spec.width) - whole : 0;
  // Zeros from here would stand before the sign. PutNumber and VYR_PrintFloat therefore turn a
  // zero-padded width into zeros of their own, which PutField writes after the sign.
  char filler = spec.zero ? '0' : ' ';
  if (padding && !spec.left) output.Fill(filler, padding);
  if (sign) output.Put(sign);
  if (zeros) output.Fill('0', zeros);
  output.Put(text, length);
  if (padding && spec.left) output.Fill(filler, padding);
}

void VYR_PrintString(Output &output, const VYR_FormatSpec &spec, const char *text) {
  if (!text) text = "(null)";
  size_t start = output.Count();
  // With a precision, no more than that many bytes are looked at, so the text needs no terminator
  // within them.
  PutField(output, spec, 0, 0, text, spec.precision < 0 ? strlen(text) : strnlen(text, size_t(spec.precision)));
  if (spec.letter_case) output.ChangeCase(start, spec.letter_case);
}

void VYR_PrintWideString(Output &output, const VYR_FormatSpec &spec, const wchar_t *text) {
  OwnedMemory<char> converted;
  if (text) {
    // A character takes at least a byte, so no more of them than the precision are wanted.
    size_t length = spec.precision < 0 ? wcslen(text) : wcsnlen(text, size_t(spec.precision));
    converted.Reset(
        VYR_ConvertCharsetString("UTF-8", "WCHAR_T", reinterpret_cast<const char *>(text), length * sizeof(wchar_t)));
  }
  // The precision applies again, now to the bytes of the UTF-8 text. A null text or a failed
  // conversion prints as "(null)".
  VYR_PrintString(output, spec, converted.Get());
}

// A number is built as if in a buffer of this size: what would not fit there is not padded.
constexpr size_t kNumberRoom = 130;

void PutNumber(Output &output, VYR_FormatSpec spec, char sign, const char *digits, size_t length) {
  size_t zeros = 0, signs = sign ? 1 : 0;
  // The precision is the least number of digits: 42 with a precision of 5 gets three zeros and
  // prints as 00042.
  if (spec.precision > 0 && size_t(spec.precision) > length && size_t(spec.precision) < kNumberRoom - signs)
    zeros = size_t(spec.precision) - length;
  // -42 with a width of 5 has one sign and two digits, so it gets two zeros: -0042. The width is
  // then cleared, or PutField would pad as well; from kNumberRoom on, neither zeros nor padding
  // appear.
  if (spec.zero && spec.width > 0 && size_t(spec.width) > signs + length) {
    if (size_t(spec.width) < kNumberRoom) zeros = size_t(spec.width) - signs - length;
    spec.width = 0;
  }
  PutField(output, spec, sign, zeros, digits, length);
}

template <class Unsigned>
void PrintUnsigned(Output &output, const VYR_FormatSpec &spec, Unsigned value, char sign = 0) {
  // Radix 2 needs the most places, 64 for a 64-bit value. The digits are written backwards from
  // end.
  char digits[64], *end = digits + sizeof digits;
  char *start = WriteDigits(value, spec.radix, end, spec.letter_case == kLowerCase ? kLowerDigits : kUpperDigits);
  PutNumber(output, spec, sign, start, size_t(end - start));
}

template <class Int>
void PrintSigned(Output &output, const VYR_FormatSpec &spec, Int value) {
  using Unsigned = std::make_unsigned_t<Int>;
  // The negation is done unsigned, because the lowest number has no positive counterpart: for a
  // 32-bit int it gives 2147483648.
  if (value < 0)
    PrintUnsigned(output, spec, Unsigned(0 - Unsigned(value)), '-');
  else
    PrintUnsigned(output, spec, Unsigned(value), spec.plus);
}

// The digits of a whole number of 2^64 or more, before end.
char *WriteHugeInteger(double value, char *end) {
  int exponent;
  // Splits the value into a whole mantissa of 53 bits and a power of two. From 2^64 on, the
  // remaining exponent is at least 12, so the division and the shifts below never see a negative
  // one.
  auto mantissa = uint64_t(std::ldexp(std::frexp(value, &exponent), 53));
  exponent -= 53;
  uint32_t words[34] = {};  // the lowest first
  // The mantissa can straddle three words. 2^64 is 2^52 << 12, so place is 0, shift is 12 and its
  // one bit lands in words[2]. The greatest double has an exponent of 971 and ends in words[32].
  int place = exponent / 32, shift = exponent % 32, count = place + 3;
  words[place] = uint32_t(mantissa << shift);
  words[place + 1] = uint32_t(mantissa >> (32 - shift));
  // With no shift this would move by all 64 bits, which is undefined.
  words[place + 2] = uint32_t(shift ? mantissa >> (64 - shift) : 0);
  while (count) {
    uint64_t rest = 0;
    for (int i = count; i--;) {
      // Long division from the highest word down. The rest stays below 10^9, so the quotient fits
      // into 32 bits.
      rest = rest << 32 | words[i];
      words[i] = uint32_t(rest / 1000000000);
      rest %= 1000000000;
    }
    while (count && !words[count - 1]) --count;
    char *start = WriteDecimal(uint32_t(rest), end);
    // While higher groups follow, a group must fill nine places: a rest of 42 becomes 000000042.
    // The last group written goes without leading zeros.
    if (count) memset(end - 9, '0', size_t(start - (end - 9)));
    end = count ? end - 9 : start;
  }
  return end;
}

// The text of a float, without its sign: as much as 309 digits, a point and the digits of the usual precisions.
class FloatText {
 public:
  size_t Length() const { return size_t(end_ - first_); }
  const char *First() const { return first_; }
  size_t Room() const { return kRoom - 3 - Length(); }  // a sign, a point and a terminator belong there too
  void PutPoint() { *end_++ = '.'; }

  // The digits before the point; returns the rest of the value.
  double PutWhole(double value) {
    char digits[kRoom], *digits_end = digits + sizeof digits;
    bool huge = value >= 0x1p64;
    uint64_t whole = huge ? 0 : uint64_t(value);
    const char *start = huge ? WriteHugeInteger(value, digits_end) : WriteDecimal(whole, digits_end);
    end_ = std::copy(start, static_cast<const char *>(digits_end), first_);
    // Doubles of this size are whole numbers, so a huge value has no rest.
    return huge ? 0 : value - double(whole);
  }

  // Digits after the point, of which only the last one is rounded.
  void PutFraction(double fraction, size_t count) {
    for (; count > 1; --count) {
      fraction *= 10;
      int digit = int(fraction);
      fraction -= digit;
      *end_++ = char('0' + digit);
    }
    if (!count) return;
    int last = int(std::round(fraction * 10));
    *end_++ = char('0' + last % 10);
    // 9.96 with one digit rounds 9.6 up to 10. A 0 is written, and the carry passes the point,
    // turns the 9 into 0 and puts a 1 in front: 10.0.
    if (last == 10) Carry(end_ - 2);
  }

  // Without zeros at the end, nor a point that nothing follows. There must be a point.
  void Trim() {
    while (end_[-1] == '0') --end_;
    if (end_[-1] == '.') --end_;
  }

 private:
  void Carry(char *digit) {
    for (; digit >= first_ && (*digit == '9' || *digit == '.'); --digit)
      if (*digit == '9') *digit = '0';
    if (digit < first_)
      *--first_ = '1';
    else
      ++*digit;
  }

  static constexpr size_t kRoom = 328;
  // The pointers refer to the object's own array, so a FloatText must not be copied.
  char text_[kRoom + 1], *first_ = text_ + 1, *end_ = first_;  // one place is left for a carry
};

void VYR_PrintFloat(Output &output, VYR_FormatSpec spec, double value, bool trimmed) {
  // The sign bit is asked rather than compared with zero, so that negative zero keeps its sign.
  char sign = std::signbit(value) ? '-' : spec.plus;
  if (!std::isfinite(value)) {
    // Zeros in front of "inf" or "nan" would make no sense, so these are padded with spaces.
    spec.zero = false;
    return PutField(output, spec, sign, 0, std::isnan(value) ? "nan" : "inf", 3);
  }
  FloatText text;
  double fraction = text.PutWhole(std::fabs(value));
  size_t wanted = spec.precision < 0 ? 6 : size_t(spec.precision);
  // In this form the precision counts the digits before the point too: 123.456 with 6 leaves three
  // for the fraction. The minimum keeps the subtraction from wrapping when the whole part is
  // longer.
  if (trimmed) wanted -= std::min(wanted, text.Length());
  wanted = std::min(wanted, text.Room());
  bool point = wanted || spec.alternate;
  if (point) text.PutPoint();
  text.PutFraction(fraction, wanted);
  // Without a point, Trim would eat the zeros of the whole number and turn 100 into 1.
  if (point && trimmed) text.Trim();

  size_t length = text.Length() + (sign ? 1 : 0);
  // -3.14159 with a width of 8 and a precision of 2 has a length of 5, so three zeros follow the
  // sign: -0003.14.
  size_t zeros = spec.zero && spec.width > 0 && size_t(spec.width) > length ? size_t(spec.width) - length : 0;
  PutField(output, spec, sign, zeros, text.First(), text.Length());
}

// The arguments, in a form that can be handed on by reference.
struct Arguments {
  // The list is copied so that the caller's own stays unread. FormatToMemory and
  // VYR_FormatWideStringV depend on this when they format the same arguments twice.
  explicit Arguments(va_list from) { va_copy(list, from); }
  ~Arguments() { va_end(list); }
  va_list list;
};

// The order matters: sizes up to Int are compared as a range, to tell narrow text from wide.
enum class Size { Char, Short, Int, Long, LongLong, Size, LongDouble };

template <class Int>
void PrintInteger(Output &output, const VYR_FormatSpec &spec, Int value, bool is_signed) {
  if (is_signed)
    PrintSigned(output, spec, std::make_signed_t<Int>(value));
  else
    PrintUnsigned(output, spec, value);
}

void PrintIntegerArgument(Output &output, VYR_FormatSpec &spec, Size size, Arguments &arguments, bool is_signed) {
  if (spec.precision >= 0) spec.zero = false;
  switch (size) {
    case Size::Char:
    case Size::Short:
    case Size::Int: {
      const unsigned value = va_arg(arguments.list, unsigned);
      // Negative ones have come as a negative int.
      const unsigned bits = size == Size::Char ? 0xFF : size == Size::Short ? 0xFFFF : ~0u;
      // Char and short arguments arrive widened to int. An unsigned char conversion of -1 is cut
      // back to 255 here.
      return PrintInteger(output, spec, is_signed ? value : value & bits, is_signed);
    }
    case Size::Long:
      return PrintInteger(output, spec, va_arg(arguments.list, unsigned long), is_signed);
    case Size::LongLong:
    case Size::LongDouble:
      return PrintInteger(output, spec, va_arg(arguments.list, unsigned long long), is_signed);
    case Size::Size:
      return PrintInteger(output, spec, uint64_t(va_arg(arguments.list, size_t)), is_signed);
  }
}

void PrintPointer(Output &output, VYR_FormatSpec &spec, void *pointer) {
  spec.letter_case = kLowerCase;
  if (!pointer) return VYR_PrintString(output, spec, nullptr);
  // Sixteen digits hold a 64-bit address, and one more place the terminator.
  char digits[17], *end = digits + 16;
  *end = 0;
  VYR_PrintString(output, spec, "0x");
  VYR_PrintString(output, spec, WriteDigits(reinterpret_cast<uintptr_t>(pointer), 16, end));
}

// Digits, or * for an argument.
const char *ReadCount(const char *format, Arguments &arguments, int32_t *count) {
  if (*format == '*') {
    *count = va_arg(arguments.list, int);
    return format + 1;
  }
  // Without digits the count is 0, as after a lone point. One that grows too large sticks at
  // INT32_MAX, while its remaining digits are still skipped.
  for (*count = 0; IsDigit(*format); ++format)
    *count = *count > (INT32_MAX - 9) / 10 ? INT32_MAX : *count * 10 + (*format - '0');
  return format;
}

const char *ReadFlags(const char *format, VYR_FormatSpec &spec) {
  for (;; ++format) switch (*format) {
      case '-':
        spec.left = true;
        break;
      case '+':
        spec.plus = '+';
        break;
      case ' ':
        if (!spec.plus) spec.plus = ' ';
        break;
      case '\'':
        break;
      case '#':
        spec.alternate = true;
        break;
      // Flags are read before the width, so the 0 in %08d is taken here and the width is 8.
      case '0':
        spec.zero = true;
        break;
      default:
        return format;
    }
}

const char *ReadSize(const char *format, Size &size) {
  for (;; ++format) switch (*format) {
      case 'h':
        size = size == Size::Short ? Size::Char : Size::Short;
        break;
      case 'l':
        size = size <= Size::Int ? Size::Long : Size::LongLong;
        break;
      case 'j':
      case 'q':
        size = Size::LongLong;
        break;
      case 't':
        size = sizeof(ptrdiff_t) == sizeof(int) ? Size::Int : Size::LongLong;
        break;
      case 'L':
        size = Size::LongDouble;
        break;
      case 'z':
      case 'Z':
        size = Size::Size;
        break;
      case 'I':
        // Two characters are skipped here and the third by the loop itself.
        if (format[1] == '6' && format[2] == '4') size = Size::LongLong, format += 2;
        break;
      default:
        return format;
    }
}

// A long double must be taken from the list as its own type, or the arguments after it would be
// misread. Its value is then printed as a double.
double FloatArgument(Size size, Arguments &arguments) {
  return size == Size::LongDouble ? double(va_arg(arguments.list, long double)) : va_arg(arguments.list, double);
}

// The conversion after a %; returns the place behind it. All that compilers accept take their argument, or the next one
// would be read as something else.
const char *Convert(Output &output, const char *format, Arguments &arguments) {
  VYR_FormatSpec spec;
  Size size = Size::Int;
  format = ReadCount(ReadFlags(format, spec), arguments, &spec.width);
  if (*format == '.') {
    format = ReadCount(format + 1, arguments, &spec.precision);
    spec.precision = std::max(spec.precision, 0);
  }
  format = ReadSize(format, size);

  switch (*format) {
    case 'd':
    case 'i':
      PrintIntegerArgument(output, spec, size, arguments, true);
      break;
    case 'u':
      PrintIntegerArgument(output, spec, size, arguments, false);
      break;
    case 'o':
      spec.radix = 8;
      PrintIntegerArgument(output, spec, size, arguments, false);
      break;
    case 'b':
    case 'B':
      spec.radix = 2;
      PrintIntegerArgument(output, spec, size, arguments, false);
      break;
    case 'x':
    case 'X':
      spec.radix = 16;
      spec.letter_case = *format == 'x' ? kLowerCase : kUpperCase;
      PrintIntegerArgument(output, spec, size, arguments, false);
      break;
    case 'f':
    case 'F':
      VYR_PrintFloat(output, spec, FloatArgument(size, arguments), false);
      break;
    case 'g':
    case 'G':
    case 'e':
    case 'E':
    case 'a':
    case 'A':
      VYR_PrintFloat(output, spec, FloatArgument(size, arguments), true);
      break;
    case 'n':
      va_arg(arguments.list, void *);  // nothing is stored
      break;
    case 's':
      spec.zero = false;
      if (size <= Size::Int)
        VYR_PrintString(output, spec, va_arg(arguments.list, const char *));
      else
        VYR_PrintWideString(output, spec, va_arg(arguments.list, const wchar_t *));
      break;
    case 'S':
      spec.zero = false;
      VYR_PrintWideString(output, spec, va_arg(arguments.list, const wchar_t *));
      break;
    case 'c':
    case 'C': {
      const int character = va_arg(arguments.list, int);
      char text[4] = {char(character)};
      const bool wide = *format == 'C' || size > Size::Int;
      // VYR_EncodeUTF8 fills text while the arguments are evaluated, so Put finds the encoded
      // bytes there. The explicit length lets a zero character be written and counted as well.
      output.Put(text, wide ? size_t(VYR_EncodeUTF8(uint32_t(character), text) - text) : 1);
      break;
    }
    case 'p':
      PrintPointer(output, spec, va_arg(arguments.list, void *));
      break;
    case '%':
      output.Put('%');
      break;
    case 0:
      // The format ended after the %, so the terminator is not stepped over and Format's loop
      // stops at it.
      return format;
    // An unknown letter prints nothing and takes no argument.
    default:
      break;
  }
  return format + 1;
}

size_t Format(char *destination, size_t size, const char *format, va_list list) {
  Arguments arguments(list);
  // A null destination counts as size 0, which makes the run a mere measurement.
  Output output(destination, destination ? size : 0);
  while (format && *format) {
    const char *plain = format;
    while (*format && *format != '%') ++format;
    if (format > plain) output.Put(plain, size_t(format - plain));
    if (*format) format = Convert(output, format + 1, arguments);
  }
  output.Terminate();
  return output.Count();
}

// Formats into a block that grows until the text fits: null and *length undefined without memory.
char *FormatToMemory(const char *format, va_list arguments, size_t size, size_t *length) {
  OwnedMemory<char> text(static_cast<char *>(VYR_AllocateMemory(size)));
  while (text) {
    *length = Format(text.Get(), size, format, arguments);
    // The terminator needs a place too, so a length of 100 doesn't fit into 100 bytes and asks for
    // 101. The loop tests again because text behind the arguments may have grown since.
    if (*length < size) return text.Take();
    size = *length + 1;
    auto *grown = static_cast<char *>(VYR_ReallocateMemory(text.Get(), size));
    if (!grown) return nullptr;
    text.Take();
    text.Reset(grown);
  }
  return nullptr;
}

// Lengths beyond the range of int are reported as INT_MAX.
int ToResult(size_t length) { return int(std::min(length, size_t(INT_MAX))); }

}  // namespace

int VYR_FormatStringV(char *destination, size_t size, const char *format, va_list arguments) {
  return ToResult(Format(destination, size, format, arguments));
}

int VYR_FormatAllocStringV(char **string, const char *format, va_list arguments) {
  size_t length;
  *string = FormatToMemory(format, arguments, 100, &length);
  // The length is read just when there is a block, as it may be unset otherwise.
  return *string ? ToResult(length) : -1;
}

int VYR_FormatWideStringV(wchar_t *destination, size_t size, const wchar_t *format, va_list arguments) {
  // Leaves an empty string behind if one of the steps below fails.
  if (destination && size) *destination = 0;
  if (!format) return 0;
  OwnedMemory<char> narrow_format(VYR_ConvertCharsetString("UTF-8", "WCHAR_T", reinterpret_cast<const char *>(format),
                                                           wcslen(format) * sizeof(wchar_t)));
  if (!narrow_format) return -1;

  char small[128], *text = small;
  OwnedMemory<char> large;
  size_t length = Format(small, sizeof small, narrow_format.Get(), arguments);
  if (length >= sizeof small) {
    large.Reset(static_cast<char *>(VYR_AllocateMemory(length + 1)));
    if (!large) return -1;
    text = large.Get();
    // The second run reads the arguments afresh. If they have become longer meanwhile, the text is
    // cut short, and that is reported as an error.
    if (Format(text, length + 1, narrow_format.Get(), arguments) > length) {
      VYR_SetError("Formatted output changed between two runs");
      return -1;
    }
  }
  // The length comes from strlen, not from the count, so the wide text ends at the first zero
  // character that was printed.
  OwnedMemory<char> wide(VYR_ConvertCharsetString("WCHAR_T", "UTF-8", text, strlen(text)));
  if (!wide) return -1;
  // VYR_ConvertCharsetString ends its result with four zero bytes, which makes a whole terminator
  // for a 32-bit wchar_t.
  auto *result = reinterpret_cast<const wchar_t *>(wide.Get());
  return ToResult(destination ? VYR_CopyWideStringBounded(destination, result, size) : wcslen(result));
}
