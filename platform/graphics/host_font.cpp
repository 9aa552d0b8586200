// Letters that the layer itself doesn't have, from the fonts of the machine: fontconfig knows which has one, FreeType
// draws it. Both are opened when the first such letter is needed, and may be missing.
#include <dlfcn.h>

#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "platform/graphics/drawing.h"

// Keeps one cache of pictures by character and size, and fills an entry the first time it is asked
// for. A miss goes from Find through Open, which fills the table of library functions, to Draw,
// which has FaceWith choose a font and then stores the rendered picture as text, one hex digit a
// pixel. One lock is held all the way, because the cache, the faces and the slot that each face
// renders into are shared by all callers.
inline namespace morphos {
namespace {
// What of FreeType's records is read here; its interface has kept them since version 2.0.
struct Picture {
  unsigned rows, width;
  int pitch;
  const uint8_t *bytes;
  uint16_t grays;
  uint8_t mode, palette_mode;
  void *palette;
};
struct Slot {
  void *owners[3];
  unsigned index;
  void *generic[2];
  long metrics[8], linear[2], advance[2];
  int format;
  Picture picture;
  int left, top;
};
struct Face {
  long numbers[5];
  void *names[2];
  int sizes;
  void *size_list;
  int maps;
  void *map_list, *generic[2];
  long box[4];
  int16_t measures[8];
  const Slot *slot;
};

// The variable that receives the address also gives its type. False for a missing library or name,
// which ends the chain in Open.
template <class Function>
bool Find(void *library, const char *name, Function *&function) {
  return library && (function = reinterpret_cast<Function *>(dlsym(library, name)));
}

// The glyph's pixels are a view of the string beside it, so an entry must stay where it is once
// drawn. A std::map never moves its nodes, and none are erased, so pointers handed out stay valid
// too.
struct Owned {
  Glyph glyph;
  std::string pixels;
};

class HostFonts {
 public:
  const Glyph *Find(uint32_t character, int size) {
    std::lock_guard lock(lock_);
    auto [place, fresh] = glyphs_.try_emplace({character, size});
    Owned &owned = place->second;
    if (fresh && Open()) Draw(character, size, &owned);
    // A space has an advance but no pixels and still counts as found. An entry that Draw left
    // empty gives null, now and on later calls, without another search.
    return owned.glyph.advance || owned.glyph.width ? &owned.glyph : nullptr;
  }

 private:
  bool Open() {
    if (tried_) return library_;
    // Set before the attempt, so that a failure isn't repeated for each new character; library_
    // then stays null.
    tried_ = true;
    void *fonts = dlopen("libfontconfig.so.1", RTLD_NOW), *letters = dlopen("libfreetype.so.6", RTLD_NOW);
    int (*start)(void **);
    bool complete =
        morphos::Find(fonts, "FcPatternCreate", NewPattern) && morphos::Find(fonts, "FcPatternDestroy", FreePattern) &&
        morphos::Find(fonts, "FcCharSetCreate", NewCharacters) &&
        morphos::Find(fonts, "FcCharSetDestroy", FreeCharacters) &&
        morphos::Find(fonts, "FcCharSetAddChar", AddCharacter) &&
        morphos::Find(fonts, "FcPatternAddCharSet", AddCharacters) &&
        morphos::Find(fonts, "FcPatternAddString", AddString) &&
        morphos::Find(fonts, "FcConfigSubstitute", Substitute) &&
        morphos::Find(fonts, "FcDefaultSubstitute", SubstituteDefaults) && morphos::Find(fonts, "FcFontMatch", Match) &&
        morphos::Find(fonts, "FcPatternGetString", GetString) &&
        morphos::Find(fonts, "FcPatternGetInteger", GetInteger) && morphos::Find(letters, "FT_Init_FreeType", start) &&
        morphos::Find(letters, "FT_New_Face", NewFace) && morphos::Find(letters, "FT_Set_Pixel_Sizes", SetSize) &&
        morphos::Find(letters, "FT_Get_Char_Index", GetIndex) && morphos::Find(letters, "FT_Load_Char", LoadCharacter);
    return complete && !start(&library_) && library_;
  }

  // The font that suits the user's settings best among those that have the character.
  Face *FaceWith(uint32_t character, int size) {
    void *pattern = NewPattern(), *characters = NewCharacters();
    AddCharacter(characters, character);
    AddCharacters(pattern, "charset", characters);
    AddString(pattern, "family", "sans-serif");
    Substitute(nullptr, pattern, 0);
    SubstituteDefaults(pattern);
    int result = 0, index = 0;
    void *match = Match(nullptr, pattern, &result);
    const char *file = nullptr;
    Face *face = nullptr;
    if (match && !GetString(match, "file", 0, &file)) {
      GetInteger(match, "index", 0, &index);
      // The index belongs in the key because one file can hold several faces. A face that can't be
      // opened is kept as null and not tried again.
      auto [place, fresh] = faces_.try_emplace(std::string(file) + '/' + std::to_string(index));
      if (fresh && NewFace(library_, file, index, &place->second)) place->second = nullptr;
      face = place->second;
      // Sizes share a face, so this is set anew before each drawing.
      if (face) SetSize(face, 0, unsigned(size));  // fails for fonts of fixed pictures, which have one size
    }
    // The file name belongs to this pattern, so it is freed only after the face was opened.
    if (match) FreePattern(match);
    FreeCharacters(characters);
    FreePattern(pattern);
    return face;
  }

  void Draw(uint32_t character, int size, Owned *owned) {
    constexpr int kRender = 4;
    constexpr uint8_t kMono = 1, kGray = 2;
    Face *face = FaceWith(character, size);
    // Fontconfig returns its nearest match even if that lacks the character; index 0 says so, and
    // without this test the font's box for missing letters would be drawn.
    if (!face || !GetIndex(face, character) || LoadCharacter(face, character, kRender)) return;
    const Slot &slot = *face->slot;
    const Picture &picture = slot.picture;
    if (picture.width > unsigned(4 * size) || picture.rows > unsigned(4 * size)) return;
    if (picture.mode != kMono && picture.mode != kGray) return;
    for (int y = 0; y < int(picture.rows); ++y)
      for (int x = 0; x < int(picture.width); ++x) {
        const uint8_t *row = picture.bytes + ptrdiff_t{y} * picture.pitch;
        // Rounds 0 .. 255 to 0 .. 15: 128 gives 2047 / 255 = 8. With one bit a pixel the highest
        // bit is leftmost: x = 10 tests 0x20 of byte 1.
        int alpha = picture.mode == kGray ? (row[x] * 15 + 127) / 255 : row[x / 8] << x % 8 & 0x80 ? 15 : 0;
        owned->pixels += "0123456789ABCDEF"[alpha];
      }
    // The advance comes in 64ths of a pixel, so 640 is 10.
    owned->glyph = {int(slot.advance[0] / 64), slot.left,         slot.top,
                    int(picture.width),        int(picture.rows), owned->pixels};
  }

  std::mutex lock_;
  bool tried_ = false;
  void *library_ = nullptr;
  // By character and size; also those that no font has, which are empty.
  std::map<std::pair<uint32_t, int>, Owned> glyphs_;
  std::map<std::string, Face *> faces_;

  void *(*NewPattern)();
  void (*FreePattern)(void *);
  void *(*NewCharacters)();
  void (*FreeCharacters)(void *);
  int (*AddCharacter)(void *, uint32_t);
  int (*AddCharacters)(void *, const char *, void *);
  int (*AddString)(void *, const char *, const char *);
  int (*Substitute)(void *, void *, int);
  void (*SubstituteDefaults)(void *);
  void *(*Match)(void *, void *, int *);
  int (*GetString)(void *, const char *, int, const char **);
  int (*GetInteger)(void *, const char *, int, int *);
  int (*NewFace)(void *, const char *, long, Face **);
  int (*SetSize)(void *, unsigned, unsigned);
  unsigned (*GetIndex)(void *, unsigned long);
  int (*LoadCharacter)(void *, unsigned long, int);
};
}  // namespace

const Glyph *FindHostGlyph(uint32_t character, int size) {
  static HostFonts &fonts = *new HostFonts;  // letters are drawn until the process is gone
  return fonts.Find(character, size);
}
}  // namespace morphos
