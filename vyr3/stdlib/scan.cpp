// Values out of text. Any thread.
#include <vyr3/scan.h>

#include <cstdarg>
#include <utility>

#include "number_p.h"

namespace {

// Reads values out of a text as a format tells, much as sscanf does. Scan walks through format and
// text together and gives each conversion to Convert, which reads the modifiers, takes the pointer
// from the arguments and calls the method for the letter. These methods move text_ on, store
// through the Conversion and count in assigned_. The order of the sizes matters, since they are
// compared with < and >=: Size and LongDouble, too, are read as 64-bit integers.
enum class Size { Char, Short, Int, Long, LongLong, Size, LongDouble };

// One conversion. Its argument is taken even when it finds nothing, or the next one would write there: so all that
// compilers accept are known, but %S and %C store nothing.
struct Conversion {
  void *to = nullptr;  // null when nothing is to be stored
  size_t width = 0;    // 0: no limit
  Size size = Size::Int;

  // Writes as many bytes as T has, so T must match the variable that the caller passed. Does not
  // look for null; that is up to the callers.
  template <class T>
  void Store(T value) const {
    *static_cast<T *>(to) = value;
  }
};

class Scanner {
 public:
  // Works on a copy of the arguments, which the destructor has to end.
  Scanner(const char *text, va_list arguments) : start_(text), text_(text) { va_copy(arguments_, arguments); }
  ~Scanner() { va_end(arguments_); }

  int Scan(const char *format) {
    while (format && *format) {
      // Only a space skips white space, any amount or none. A tab or a line break in the format
      // must match itself.
      if (*format == ' ') {
        SkipSpace();
        ++format;
      } else if (*format == '%' && format[1] != '%') {
        // Convert may return null, which ends the loop.
        format = Convert(format + 1);
      } else {
        if (*format == '%') ++format;
        // At the end of the text the terminator differs from any character of the format, so text_
        // never runs past it.
        if (*text_ != *format) break;
        ++text_, ++format;
      }
    }
    // A conversion that finds nothing does not end the scan, it is only not counted: "1 x" read
    // with "%d %d" gives 1.
    return assigned_;
  }

 private:
  void SkipSpace() {
    while (IsSpace(*text_)) ++text_;
  }

  // Returns the place behind the conversion, or null to end the scan.
  const char *Convert(const char *format) {
    Conversion conversion;
    // With a star the value is read and dropped: to stays null, and no argument is taken except
    // for %n.
    bool stored = *format != '*';
    format = ReadModifiers(stored ? format : format + 1, conversion);
    // The format ended within the conversion. Going one further, as below, would step over its
    // terminator.
    if (!*format) return format;
    // Only %c sees white space. A set skips it as well, unlike in the C library, so %[ ] never
    // gets leading spaces.
    if (*format != 'c') SkipSpace();
    // %n takes its argument even with a star, because it stores without a test for null.
    if (*format == 'n' || (stored && strchr("diuobxXpfFeEgGaAscSC[", *format)))
      conversion.to = va_arg(arguments_, void *);
    switch (*format) {
      case 'd':
        ScanSigned(conversion, 10);
        break;
      case 'i':
        ScanSigned(conversion, FindBase());
        break;
      case 'u':
        ScanUnsigned(conversion, 10);
        break;
      case 'o':
        ScanUnsigned(conversion, 8);
        break;
      case 'b':
        ScanUnsigned(conversion, 2);
        break;
      case 'x':
      case 'X':
        ScanUnsigned(conversion, 16);
        break;
      case 'p':
        ScanPointer(conversion);
        break;
      case 'f':
      case 'F':
      case 'e':
      case 'E':
      case 'g':
      case 'G':
      case 'a':
      case 'A':
        ScanFloat(conversion);
        break;
      case 's':
        ScanWord(conversion);
        break;
      case 'c':
        ScanCharacters(conversion);
        break;
      case 'n':
        // The characters read so far, skipped space included. This is not counted as a value.
        StoreInteger(conversion, uint64_t(text_ - start_));
        break;
      case '[': {
        // The first bracket closes the set, so a ] cannot be a member of it.
        const char *end = strchr(format, ']');
        if (!end) return nullptr;
        ScanSet(conversion, format + 1, size_t(end - format - 1));
        // The step behind the switch then goes past the bracket.
        format = end;
        break;
      }
      default:
        break;
    }
    return format + 1;
  }

  const char *ReadModifiers(const char *format, Conversion &conversion) {
    // ParseInteger would also take white space and a sign, so it is asked only when a digit stands
    // here.
    ParsedInteger width = IsDigit(*format) ? ParseInteger(format, SIZE_MAX, 10) : ParsedInteger();
    conversion.width = size_t(width.Signed<int32_t>());
    format += width.consumed;
    for (;; ++format) switch (*format) {
        case 'h':
          // The first h gives Short, a second one Char. In the same way l gives Long and ll
          // LongLong.
          conversion.size = conversion.size == Size::Short ? Size::Char : Size::Short;
          break;
        case 'l':
          conversion.size = conversion.size < Size::Long ? Size::Long : Size::LongLong;
          break;
        case 'j':
        case 'q':
          conversion.size = Size::LongLong;
          break;
        case 'L':
          conversion.size = Size::LongDouble;
          break;
        case 't':
        case 'z':
        case 'Z':
          conversion.size = Size::Size;
          break;
        case 'I':
          if (format[1] != '6' || format[2] != '4') return format;
          conversion.size = Size::LongLong;
          format += 2;
          break;
        default:
          return format;
      }
  }

  // Signed values come through here too: their low bytes are the same, so the unsigned types serve
  // for both.
  static void StoreInteger(const Conversion &conversion, uint64_t value) {
    switch (conversion.size) {
      case Size::Char:
        return conversion.Store(uint8_t(value));
      case Size::Short:
        return conversion.Store(uint16_t(value));
      case Size::Int:
        return conversion.Store(unsigned(value));
      case Size::Long:
        return conversion.Store((unsigned long)(value));
      case Size::LongLong:
      case Size::LongDouble:
        return conversion.Store((unsigned long long)(value));
      case Size::Size:
        return conversion.Store(size_t(value));
    }
  }

  ParsedInteger ReadInteger(const Conversion &conversion, int base) {
    // The width covers the sign and a prefix as well as the digits. When no number is found,
    // consumed is 0 and the text stays where it is.
    ParsedInteger number = ParseInteger(text_, conversion.width ? conversion.width : SIZE_MAX, base);
    text_ += number.consumed;
    return number;
  }

  // Chooses for %i by the prefix: 0x1F is hexadecimal, 017 octal, 17 decimal. White space must be
  // skipped before.
  int FindBase() const {
    const char *p = text_ + (*text_ == '-');
    return *p != '0' ? 10 : (p[1] | 0x20) == 'x' ? 16 : 8;
  }

  void ScanSigned(const Conversion &conversion, int base) {
    ParsedInteger number = ReadInteger(conversion, base);
    if (!number.consumed || !conversion.to) return;
    // Held to the limits of 32 bits first, then cut by StoreInteger for the shorter sizes: 70000
    // read with %hd stores 4464.
    int64_t value = number.Signed<int32_t>();
    if (conversion.size >= Size::LongLong)
      value = number.Signed<int64_t>();
    else if (conversion.size == Size::Long)
      value = number.Signed<long>();
    StoreInteger(conversion, uint64_t(value));
    ++assigned_;
  }

  void ScanUnsigned(const Conversion &conversion, int base) {
    ParsedInteger number = ReadInteger(conversion, base);
    if (!number.consumed || !conversion.to) return;
    uint64_t value = number.Unsigned<uint32_t>();
    if (conversion.size >= Size::LongLong)
      value = number.Unsigned<uint64_t>();
    else if (conversion.size == Size::Long)
      value = number.Unsigned<unsigned long>();
    StoreInteger(conversion, value);
    ++assigned_;
  }

  void ScanPointer(const Conversion &conversion) {
    // An empty conversion is passed, so a width has no effect on %p. Base 16 takes the digits with
    // or without 0x.
    ParsedInteger number = ReadInteger({}, 16);
    if (!number.consumed || !conversion.to) return;
    conversion.Store(reinterpret_cast<void *>(number.Unsigned<uintptr_t>()));
    ++assigned_;
  }

  // A sign, digits, a point and digits: no exponent.
  void ScanFloat(const Conversion &conversion) {
    const char *p = text_;
    bool negative = *p == '-';
    if (*p == '-' || *p == '+') ++p;
    // Leaves the text untouched, even a sign. A digit must come before the point, so .5 is not
    // read.
    if (!IsDigit(*p)) return;
    double value = 0, unit = 1;
    for (; IsDigit(*p); ++p) value = value * 10 + (*p - '0');
    if (*p == '.')
      for (++p; IsDigit(*p); ++p)
        if (value < 1e17) value = value * 10 + (*p - '0'), unit *= 10;  // a double holds no more digits
    value /= unit;  // one rounding only, so that 2.016 is the number that the compiler makes of it
    text_ = p;
    if (!conversion.to) return;
    if (negative) value = -value;
    // %f stores a float, %lf a double and %Lf a long double, though the value was worked out as a
    // double.
    if (conversion.size == Size::LongDouble)
      conversion.Store((long double)(value));
    else if (conversion.size == Size::Long)
      conversion.Store(value);
    else
      conversion.Store(float(value));
    ++assigned_;
  }

  // Copies the characters that accept takes, and a terminator; returns how many.
  template <class Accept>
  size_t CopyWhile(const Conversion &conversion, Accept accept) {
    // Without a width nothing limits the length. The buffer needs one character more than the
    // width, for the terminator.
    size_t limit = conversion.width ? conversion.width : SIZE_MAX, length = 0;
    while (length < limit && text_[length] && accept(text_[length])) ++length;
    if (auto *to = static_cast<char *>(conversion.to)) {
      memcpy(to, text_, length);
      to[length] = 0;
    }
    text_ += length;
    return length;
  }

  void ScanWord(const Conversion &conversion) {
    CopyWhile(conversion, [](char character) { return !IsSpace(character); });
    // Counted even when the text has ended and the word is empty, in contrast to a set, which must
    // take at least one character.
    assigned_ += conversion.to != nullptr;
  }

  void ScanSet(const Conversion &conversion, const char *set, size_t length) {
    size_t copied = CopyWhile(conversion, [=](char character) { return IsInSet(character, set, length); });
    assigned_ += copied && conversion.to;
  }

  // Exactly as many as the width says, without a terminator; fewer only at the end of the text.
  void ScanCharacters(const Conversion &conversion) {
    size_t length = strnlen(text_, conversion.width ? conversion.width : 1);
    if (length && conversion.to) {
      memcpy(conversion.to, text_, length);
      ++assigned_;
    }
    text_ += length;
  }

  // A set of characters and ranges; ^ before it takes all others.
  static bool IsInSet(char character, const char *set, size_t length) {
    bool inverted = length && *set == '^';
    if (inverted) ++set, --length;
    // Compared as unsigned, so that characters above 127 come after the others in a range.
    auto c = uint8_t(character);
    while (length) {
      auto first = uint8_t(set[0]), last = first;
      // A hyphen makes a range only between two characters. In 0-9a-f- the last one stands for
      // itself.
      size_t size = length >= 3 && set[1] == '-' ? 3 : 1;
      if (size == 3) last = uint8_t(set[2]);
      // A range written backwards, such as 9-0, means the same as 0-9.
      if (first > last) std::swap(first, last);
      if (c >= first && c <= last) return !inverted;
      set += size, length -= size;
    }
    return inverted;
  }

  const char *start_, *text_;
  va_list arguments_;
  int assigned_ = 0;
};

}  // namespace

int VYR_ScanStringV(const char *text, const char *format, va_list arguments) {
  // Nothing to read gives -1, which tells it from 0, a text in which no value was found.
  if (!text || !*text) return -1;
  return Scanner(text, arguments).Scan(format);
}
