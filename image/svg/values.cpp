// Numbers, lengths, colours and transforms as documents write them. Any thread.
#include "values.h"

#include <algorithm>

std::string_view Trim(std::string_view text) {
  size_t start = text.find_first_not_of(kSpace);
  if (start == text.npos) return {};
  return text.substr(start, text.find_last_not_of(kSpace) + 1 - start);
}

std::string_view TakeUntil(std::string_view &text, std::string_view ends) {
  size_t end = std::min(text.find_first_of(ends), text.size());
  std::string_view taken = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  return taken;
}

std::string_view TakeWord(std::string_view &list, std::string_view separators) {
  list.remove_prefix(std::min(list.find_first_not_of(separators), list.size()));
  return TakeUntil(list, separators);
}

static int TakeExponent(std::string_view &text) {
  if (text.empty() || (text[0] | 0x20) != 'e') return 0;
  size_t place = 1;
  bool negative = text.size() > 1 && text[1] == '-';
  if (text.size() > 1 && (text[1] == '-' || text[1] == '+')) ++place;
  if (place >= text.size() || !IsDigit(text[place])) return 0;  // "em" and "ex" are units
  int exponent = 0;
  for (; place < text.size() && IsDigit(text[place]); ++place)
    exponent = std::min(exponent * 10 + text[place] - '0', 999);
  text.remove_prefix(place);
  return negative ? -exponent : exponent;
}

float IMG_SVGParseNumber(std::string_view &text) {
  const char *p = text.data(), *end = p + text.size();
  bool negative = p < end && *p == '-';
  if (p < end && (*p == '-' || *p == '+')) ++p;
  double value = 0;
  int exponent = 0;
  for (; p < end && IsDigit(*p); ++p) value = value * 10 + (*p - '0');
  if (p < end && *p == '.') {
    for (++p; p < end && IsDigit(*p); ++p) {
      if (exponent > -30) value = value * 10 + (*p - '0'), --exponent;
    }
  }
  text.remove_prefix(p - text.data());
  exponent += TakeExponent(text);
  static constexpr double kPowers[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9};
  if (exponent < -9 || exponent > 9)
    value *= pow(10, exponent);
  else
    value = exponent < 0 ? value / kPowers[-exponent] : value * kPowers[exponent];
  return float(negative ? -value : value);
}

float IMG_SVGParseCoordinate(std::string_view text, float font_size, float origin, float length) {
  constexpr float kDPI = 96;
  text = Trim(text);
  float value = IMG_SVGParseNumber(text);
  std::string_view unit = text.substr(0, 2);
  if (unit.substr(0, 1) == "%") return origin + value / 100 * length;
  if (unit == "pt") return value / 72 * kDPI;
  if (unit == "pc") return value / 6 * kDPI;
  if (unit == "mm") return value / 25.4f * kDPI;
  if (unit == "cm") return value / 2.54f * kDPI;
  if (unit == "in") return value * kDPI;
  if (unit == "em") return value * font_size;
  if (unit == "ex") return value * font_size * 0.52f;
  return value;
}

static constexpr Color Rgb(uint32_t red, uint32_t green, uint32_t blue) { return red | green << 8 | blue << 16; }
static constexpr Color kUnknownColor = Rgb(128, 128, 128);

// Takes three fields of up to this many digits.
static bool TakeHex(std::string_view text, size_t digits, uint32_t factor, Color *color) {
  uint32_t parts[3] = {};
  for (uint32_t &part : parts) {
    size_t taken = 0;
    for (; taken < digits && taken < text.size(); ++taken) {
      char c = text[taken], letter = c | 0x20;
      if (!IsDigit(c) && !(letter >= 'a' && letter <= 'f')) break;
      part = part * 16 + (IsDigit(c) ? c - '0' : letter - 'a' + 10);
    }
    if (!taken) return false;
    text.remove_prefix(taken);
  }
  *color = Rgb(parts[0] * factor, parts[1] * factor, parts[2] * factor);
  return true;
}

// The numbers of "rgb(1, 2, 3)" or of "rgb(10%, 20%, 30%)".
static Color ParseRgb(std::string_view text) {
  uint32_t parts[3];
  int percents = 0;
  for (int i = 0; i < 3; ++i) {
    std::string_view part = Trim(TakeUntil(text, i < 2 ? "," : ")"));
    if (!part.empty() && part[0] == '+') part.remove_prefix(1);
    if (part.empty() || !IsDigit(part[0])) return kUnknownColor;
    bool whole = part.find('.') == part.npos;
    float value = IMG_SVGParseNumber(part);
    bool percent = part == "%";
    if (!percent && (!part.empty() || !whole)) return kUnknownColor;
    percents += percent;
    parts[i] = SaturateToInt<uint32_t>(std::min(percent ? roundf(value * 2.55f) : value, 255.0f));
  }
  return percents == 0 || percents == 3 ? Rgb(parts[0], parts[1], parts[2]) : kUnknownColor;
}

Color IMG_SVGParseColor(std::string_view text) {
  static constexpr struct {
    std::string_view name;
    Color color;
  } kNames[] = {{"red", Rgb(255, 0, 0)},      {"green", Rgb(0, 128, 0)},    {"blue", Rgb(0, 0, 255)},
                {"yellow", Rgb(255, 255, 0)}, {"cyan", Rgb(0, 255, 255)},   {"magenta", Rgb(255, 0, 255)},
                {"black", Rgb(0, 0, 0)},      {"grey", Rgb(128, 128, 128)}, {"gray", Rgb(128, 128, 128)},
                {"white", Rgb(255, 255, 255)}};
  text = Trim(text);
  Color color = kUnknownColor;
  if (text.substr(0, 1) == "#") {
    if (!TakeHex(text.substr(1), 2, 1, &color)) TakeHex(text.substr(1), 1, 17, &color);
    return color;
  }
  if (text.substr(0, 4) == "rgb(") return ParseRgb(text.substr(4));
  for (auto &entry : kNames) {
    if (entry.name == text) return entry.color;
  }
  return kUnknownColor;
}

// Takes up to count numbers in parentheses. How many there were.
static int TakeArguments(std::string_view &text, float *arguments, int count) {
  std::string_view list = TakeUntil(text, ")");
  TakeUntil(list, "(");
  int taken = 0;
  while (taken < count) {
    list.remove_prefix(std::min(list.find_first_of("+-.0123456789"), list.size()));
    if (list.empty()) break;
    size_t before = list.size();
    arguments[taken] = IMG_SVGParseNumber(list);
    taken += list.size() < before;
  }
  return taken;
}

Transform IMG_SVGParseTransform(std::string_view text) {
  Transform result = kIdentity;
  auto starts = [&](std::string_view name) { return text.substr(0, name.size()) == name; };
  while (!text.empty()) {
    float n[6] = {};
    Transform item = kIdentity;
    if (starts("matrix")) {
      if (TakeArguments(text, n, 6) == 6) item = {n[0], n[1], n[2], n[3], n[4], n[5]};
    } else if (starts("translate")) {
      TakeArguments(text, n, 2);
      item.e = n[0], item.f = n[1];
    } else if (starts("scale")) {
      int count = TakeArguments(text, n, 2);
      item.a = n[0], item.d = count == 1 ? n[0] : n[1];
    } else if (starts("rotate")) {
      TakeArguments(text, n, 3);
      float angle = n[0] / 180 * float(M_PI), s = sinf(angle), c = cosf(angle);
      item = Then(Then({1, 0, 0, 1, -n[1], -n[2]}, {c, s, -s, c, 0, 0}), {1, 0, 0, 1, n[1], n[2]});
    } else if (starts("skewX")) {
      TakeArguments(text, n, 1);
      item.c = tanf(n[0] / 180 * float(M_PI));
    } else if (starts("skewY")) {
      TakeArguments(text, n, 1);
      item.b = tanf(n[0] / 180 * float(M_PI));
    } else {
      text.remove_prefix(1);
      continue;
    }
    result = Then(item, result);
  }
  return result;
}
