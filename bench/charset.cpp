// Character sets beside iconv.
#include <iconv.h>
#include <vyr3/vyr3.h>

#include <string>

#include "bench.h"

// Times VYR_ConvertCharset beside iconv on English, Greek and Chinese text of at least 20000 bytes
// of UTF-8. main builds the texts, Convert brings each into the source character set, and
// CompareConverters runs both converters over the same bytes into the same output. Each converter
// is opened once and used for all calls, so opening isn't timed.
static std::string Convert(const char *to, const char *from, const std::string &text) {
  std::string result(4 * text.size(), 0);
  const char *in = text.data();
  char *out = result.data();
  size_t in_left = text.size(), out_left = result.size();
  VYR_CharsetConverter *converter = VYR_OpenCharsetConverter(to, from);
  VYR_ConvertCharset(converter, &in, &in_left, &out, &out_left);
  VYR_CloseCharsetConverter(converter);
  result.resize(result.size() - out_left);
  return result;
}

static void CompareConverters(const char *kind, const char *to, const char *from, const std::string &utf8) {
  // Four bytes for each byte of text are enough even for ASCII to WCHAR_T, where one byte becomes
  // four.
  std::string text = Convert(from, "UTF-8", utf8), output(4 * text.size(), 0);
  VYR_CharsetConverter *ours = VYR_OpenCharsetConverter(to, from);
  iconv_t theirs = iconv_open(to, from);
  std::string name = std::string(kind) + ", " + from + " to " + to;
  Compare(
      name.c_str(),
      [&] {
        // A conversion moves the pointers and counts down what is left, so every call starts with
        // fresh ones.
        const char *in = text.data();
        char *out = output.data();
        size_t in_left = text.size(), out_left = output.size();
        Use(VYR_ConvertCharset(ours, &in, &in_left, &out, &out_left));
      },
      "iconv",
      [&] {
        char *in = text.data(), *out = output.data();
        size_t in_left = text.size(), out_left = output.size();
        Use(iconv(theirs, &in, &in_left, &out, &out_left));
      });
  VYR_CloseCharsetConverter(ours);
  iconv_close(theirs);
}

int main() {
  std::string english, greek, chinese;
  while (english.size() < 20000) english += "The quick brown fox jumps over the lazy dog. ";
  while (greek.size() < 20000) greek += "Ξεσκεπάζω την ψυχοφθόρα βδελυγμία. ";
  while (chinese.size() < 20000) chinese += "視野無限廣，窗外有藍天。";
  for (auto [kind, text] : {std::pair("English", &english), {"Greek", &greek}, {"Chinese", &chinese}}) {
    CompareConverters(kind, "UTF-16LE", "UTF-8", *text);
    CompareConverters(kind, "UTF-8", "UTF-16LE", *text);
    CompareConverters(kind, "WCHAR_T", "UTF-8", *text);
  }
  // Only the English text, since ISO-8859-1 has no Greek or Chinese letters.
  CompareConverters("English", "UTF-8", "ISO-8859-1", english);
}
