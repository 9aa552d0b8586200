// XPM, for reading: the strings of a C source, from a file or compiled into the application. Any thread; a stream
// belongs to one at a time.
#include <vyr3/scan.h>
#include <vyr3/string.h>

#include <algorithm>

#include "base/characters.h"
#include "base/list.h"
#include "format.h"
#include "picture.h"
#include "xpm_colors.h"

namespace {
// Points into the array's strings or into the line buffer of Strings. In the second case the next
// call of Next or NextRow overwrites it.
struct Text {
  const char *start;  // null: there is none
  size_t length;
};

// The strings, one after the other.
class Strings {
 public:
  explicit Strings(char **array) : array_(array) {}
  explicit Strings(BlockReader *file) : file_(file) {}

  // A string up to its closing quote, with a 0 behind it.
  Text Next() {
    if (!file_) return NextOfArray();
    // Skips whatever stands between two strings, such as commas and line ends.
    if (!FindQuote()) return {};
    line_.Clear();
    for (char character; (character = char(file_->Get8())) != '"' && !file_->Failed();) line_.Push(character);
    line_.Push(0);
    return Line();
  }
  // A row of pixels, which may be made of any characters.
  Text NextRow(size_t length) {
    if (!file_) return NextOfArray();
    line_.Clear();
    if (!FindQuote() || !line_.Reserve(length + 1)) return {};
    // Counts characters instead of looking for a quote, as a key may contain one. The one read
    // beyond length is the closing quote; it takes the place of the 0, so a row from a file has no
    // 0 behind it.
    for (size_t i = 0; i <= length; ++i) line_.Push(char(file_->Get8()));
    return Line();
  }
  bool FromFile() const { return file_; }
  // Tells the two reasons for a missing string of a file apart: no memory, or no more data.
  bool OutOfMemory() const { return line_.Failed(); }

 private:
  bool FindQuote() {
    while (!file_->AtEnd())
      if (file_->Get8() == '"') return true;
    return false;
  }
  // The last character is the 0 from Next or the quote from NextRow, and isn't counted.
  Text Line() const { return line_.Failed() || file_->Failed() ? Text{} : Text{line_.Data(), line_.Count() - 1}; }
  Text NextOfArray() {
    const char *string = *array_;
    // The null at the end isn't stepped over, so later calls find it again. Strings of an array
    // may have any length, also in NextRow; the caller has to check.
    if (!string) return {};
    ++array_;
    return {string, strlen(string)};
  }

  char **array_ = nullptr;
  BlockReader *file_ = nullptr;
  List<char> line_;
};

// From the characters that stand for a pixel to its value.
class Keys {
 public:
  // False with an error.
  bool Create(int count, size_t length) {
    // The buckets double from 256 until there are at least as many as keys, 512 for 300 colours.
    // Hash relies on their being a power of two.
    length_ = length;
    while (buckets_ < size_t(count)) buckets_ *= 2;
    size_t size;
    // More than 2^29 keys would need 2^30 buckets and are refused.
    if (buckets_ >> 30 || !CheckedMultiply(length, size_t(count), &size)) {
      return VYR_SetError("memory allocation overflow");
    }
    // Zeroed, because a null ends a chain. The other two blocks are filled by Add before Find can
    // reach them.
    first_.Reset(static_cast<Key **>(VYR_AllocateZeroedMemory(buckets_, sizeof(Key *))));
    keys_.Reset(static_cast<Key *>(VYR_AllocateMemory(size_t(count) * sizeof(Key))));
    names_.Reset(static_cast<char *>(VYR_AllocateMemory(size)));
    return (first_ && keys_ && names_) || VYR_SetOutOfMemoryError();
  }
  // May be called at most as often as the count given to Create; nothing here checks it. The name
  // is copied, since the caller's line is soon overwritten. A new key goes to the front of its
  // chain, so of equal names the last one added is found.
  void Add(const char *name, uint32_t value) {
    Key **first = &first_[Hash(name)], *key = &keys_[count_];
    *key = {value, &names_[count_ * length_], *first};
    memcpy(key->name, name, length_);
    *first = key;
    ++count_;
  }
  // 0 when nobody added it.
  uint32_t Find(const char *name) const {
    // Names are compared by length_ alone and have no 0, so the caller's must have that many
    // characters.
    const Key *key = first_[Hash(name)];
    while (key && memcmp(key->name, name, length_)) key = key->next;
    return key ? key->value : 0;
  }

 private:
  struct Key {
    uint32_t value;
    char *name;
    Key *next;
  };
  size_t Hash(const char *name) const {
    uint32_t hash = 0;
    // For "ab" this is 97 * 33 + 98 = 3299, which 256 buckets cut to 227. The cast gives the same
    // hash whether char is signed or not.
    for (size_t i = 0; i < length_; ++i) hash = hash * 33 + uint8_t(name[i]);
    return hash & (buckets_ - 1);
  }

  size_t length_ = 0, buckets_ = 256, count_ = 0;
  OwnedMemory<Key *> first_;
  OwnedMemory<Key> keys_;
  OwnedMemory<char> names_;
};

struct Description {
  int width, height, colors, key_length;
};
}  // namespace

// The word has no 0 of its own. At the end of the line its length is 0, and so it stays for
// further calls.
static Text NextWord(const char **line) {
  while (IsSpace(**line)) ++*line;
  const char *start = *line;
  while (**line && !IsSpace(**line)) ++*line;
  return {start, size_t(*line - start)};
}

static int HexDigit(char digit) {
  // The bit 32 turns capitals into small letters: 'F' becomes 'f' and gives 15. Other characters
  // raise no error.
  return digit >= '0' && digit <= '9' ? digit - '0' : digit >= 'A' && (digit | 32) <= 'f' ? (digit | 32) - 'a' + 10 : 0;
}

// "#" and one to four digits a channel, of which two count, or a name, which may be cut short.
static bool ParseColor(Text text, uint32_t *argb) {
  if (!text.length) return false;
  if (*text.start != '#') {
    auto found = std::find_if(kXPMColors, kXPMColors + kXPMColorCount, [text](const NamedColor &color) {
      // Compares only as many characters as the word has, which is how a shortened name finds its
      // colour.
      return !VYR_CompareStringsCaselessBounded(color.name, text.start, text.length);
    });
    if (found < kXPMColors + kXPMColorCount) *argb = found->argb;
    return found < kXPMColors + kXPMColorCount;
  }
  // "#F80" has 1 digit a channel and "#FF8000" has 2. Any length that three channels can't share
  // evenly is refused before *argb changes.
  size_t digits = (text.length - 1) / 3;
  if (digits * 3 + 1 != text.length || digits < 1 || digits > 4) return false;
  *argb = 0xFF;
  for (const char *channel = text.start + 1; channel < text.start + text.length; channel += digits) {
    *argb = *argb << 8 | uint32_t(HexDigit(channel[0]) << 4 | HexDigit(channel[digits > 1]));
  }
  return true;
}

// A line's colour for colour screens ("c"), or the first one for others. Names of the application's own ("s") are
// skipped.
static bool FindColor(const char *line, uint32_t *argb) {
  bool found = false;
  for (;;) {
    Text context = NextWord(&line), color = NextWord(&line);
    if (!context.length) return found || VYR_SetError("colour parse error");
    const bool best = context.length == 1 && *context.start == 'c';
    // Once a colour is found, only a "c" gets as far as ParseColor, which leaves *argb alone when
    // it fails. So a bad "c" colour doesn't spoil the earlier one.
    if (*context.start == 's' || (found && !best) || !ParseColor(color, argb)) continue;
    if (best) return true;
    found = true;
  }
}

// False with an error. *missing: an array has ended, which leaves the rest of the picture empty.
static bool ReadColors(Strings &strings, const Description &picture, VYR_Surface *surface, Keys &keys, bool *missing) {
  const bool indexed = surface->format == VYR_PIXELFORMAT_INDEX8;
  VYR_Color palette[256];
  int key = -1;
  // Entries that a short array never reaches stay opaque white.
  for (auto &color : palette) color = {255, 255, 255, 255};
  for (int i = 0; i < picture.colors && !*missing; ++i) {
    Text line = strings.Next();
    *missing = !line.start;
    if (*missing && strings.FromFile()) {
      return strings.OutOfMemory() ? VYR_SetOutOfMemoryError() : VYR_SetError("Premature end of data");
    }
    if (*missing) break;
    uint32_t argb = 0;
    // The key is cut off by its length, as it may contain spaces. In "ab c #FF0000" with a key of
    // 2 the words start at character 3.
    if (line.length <= size_t(picture.key_length)) return VYR_SetError("colour parse error");
    if (!FindColor(line.start + picture.key_length + 1, &argb)) return false;
    // A pixel's value is the palette index or the colour itself. Load picks the indexed format
    // only up to 256 colours, so palette[i] stays in range.
    keys.Add(line.start, indexed ? uint32_t(i) : argb);
    if (indexed) palette[i] = {uint8_t(argb >> 16), uint8_t(argb >> 8), uint8_t(argb), uint8_t(argb >> 24)};
    // Colours written with "#" have full alpha, so only a name can give 0. The last such entry
    // becomes the colour key; in an ARGB picture the 0 is transparent by itself.
    if (!argb) key = i;
  }
  return !indexed || (SetColors(surface, palette, picture.colors) &&
                      (key < 0 || VYR_SetSurfaceColorKey(surface, true, uint32_t(key))));
}

static bool ReadRows(Strings &strings, const Description &picture, VYR_Surface *surface, const Keys &keys) {
  const size_t step = size_t(picture.key_length), whole = step * size_t(picture.width);
  for (int y = 0; y < picture.height; ++y) {
    Text line = strings.NextRow(whole);
    if (!line.start && strings.FromFile()) {
      return strings.OutOfMemory() ? VYR_SetOutOfMemoryError() : VYR_SetError("Premature end of data");
    }
    if (!line.start) break;
    const char *key = line.start;
    uint8_t *row = RowOf(surface, y);
    // A string of an array may be shorter or longer than the row. 5 characters with keys of 2 make
    // 2 pixels, and the odd one is dropped.
    const int width = int(std::min(line.length, whole) / step);
    if (surface->format == VYR_PIXELFORMAT_INDEX8)
      for (int x = 0; x < width; ++x, key += step) row[x] = uint8_t(keys.Find(key));
    else
      for (int x = 0; x < width; ++x, key += step) StoreWord(row + 4 * x, keys.Find(key));
  }
  return true;
}

static bool Load(Strings &strings, VYR_IOStream *source, bool deep, OwnedSurface &surface) {
  Description picture;
  Text values = strings.Next();
  if (!values.start) return VYR_SetError("Premature end of data");
  // Further values behind these four are ignored. The width is limited so that a row's characters
  // fit an int.
  if (VYR_ScanString(values.start, "%d %d %d %d", &picture.width, &picture.height, &picture.colors,
                     &picture.key_length) != 4 ||
      std::min({picture.width, picture.height, picture.colors, picture.key_length}) < 1 ||
      picture.width > INT32_MAX / picture.key_length) {
    return VYR_SetError("Invalid format description");
  }
  int names;
  if (!CheckedMultiply(picture.colors, picture.key_length, &names)) {
    return VYR_SetError("Invalid color specification");
  }
  // A double, because the product can go far beyond an int.
  double characters = double(picture.width) * picture.height * picture.key_length;
  // Comes before the allocations, so a short file that claims a huge picture fails early. An array
  // has no known size to check.
  if (source && !CanHold(source, characters + names, 1)) return VYR_SetError("Premature end of data");

  Keys keys;
  if (!keys.Create(picture.colors, size_t(picture.key_length))) return false;
  surface.Reset(VYR_CreateSurface(picture.width, picture.height,
                                  deep || picture.colors > 256 ? VYR_PIXELFORMAT_ARGB8888 : VYR_PIXELFORMAT_INDEX8));
  bool missing = false;
  // The colours must be read before the rows, both because the strings come in that order and
  // because the rows look up the keys.
  return surface && ReadColors(strings, picture, surface.Get(), keys, &missing) &&
         (missing || ReadRows(strings, picture, surface.Get(), keys));
}

bool IMG_IsXPM(VYR_IOStream *source) { return StartsWith(source, "/* XPM */", 9); }

VYR_Surface *IMG_LoadXPMFromStream(VYR_IOStream *source) {
  return LoadPicture(source, [source](BlockReader &in, OwnedSurface &surface) {
    Strings strings(&in);
    if (!Load(strings, source, false, surface)) return false;
    in.Get16BE();  // the source goes on at least to the end of the array
    return !in.Failed() || VYR_SetError("Premature end of data");
  });
}
const ImageFormat kXPMFormat = {"XPM", IMG_IsXPM, IMG_LoadXPMFromStream};

static VYR_Surface *ReadArray(char **xpm, bool deep) {
  if (!xpm) return VYR_SetError("array is NULL"), nullptr;
  OwnedSurface surface;
  Strings strings(xpm);
  return Load(strings, nullptr, deep, surface) ? surface.Take() : nullptr;
}
VYR_Surface *IMG_ReadXPMFromArray(char **xpm) { return ReadArray(xpm, false); }
VYR_Surface *IMG_ReadXPMFromArrayToARGB(char **xpm) { return ReadArray(xpm, true); }
