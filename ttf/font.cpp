// Opens and closes fonts, and holds their settings.
#include "font.h"

#include <vyr3/string.h>
#include <vyr3_ttf/engine.h>

#include <algorithm>
#include <cmath>
#include <new>

#include "base/bytes.h"
#include "base/errors.h"
#include "base/numbers.h"
#include "glyph.h"
#include "library.h"
#include "links.h"
#include "source.h"

// The table comes from FreeType's own header: with these macros each of its error definitions
// expands to one entry, and the guard is undefined first so that the header can be included again.
// A code that isn't in the table gets a general text.
bool TTF_SetFreeTypeError(const char *message, FT_Error error) {
  struct Entry {
    int code;
    const char *text;
  };
  static constexpr Entry kErrors[] = {
#undef FTERRORS_H_
#define FT_ERRORDEF(name, code, text) {code, text},
#define FT_ERROR_START_LIST
#define FT_ERROR_END_LIST
#include FT_ERRORS_H
  };
  auto *found =
      std::find_if(std::begin(kErrors), std::end(kErrors), [=](const Entry &entry) { return entry.code == error; });
  return VYR_SetError("%s: %s", message, found == std::end(kErrors) ? "unknown FreeType error" : found->text);
}

// Opening

static FontSource *ChooseSource(VYR_PropertiesID props, TTF_Font *existing) {
  // A stream goes before an existing font, and that before a file name. The library is asked for
  // only behind the stream, so that a stream is handed to a source in any case, which
  // TTF_OpenFontWithProperties releases if the library isn't there.
  auto *stream =
      static_cast<VYR_IOStream *>(VYR_GetPointerProperty(props, TTF_PROP_FONT_CREATE_IOSTREAM_POINTER, nullptr));
  if (stream) {
    return CreateSource(stream, VYR_GetNumberProperty(props, TTF_PROP_FONT_CREATE_IOSTREAM_OFFSET_NUMBER, 0),
                        VYR_GetBooleanProperty(props, TTF_PROP_FONT_CREATE_IOSTREAM_AUTOCLOSE_BOOLEAN, false));
  }
  if (!RequireLibrary()) return nullptr;
  if (existing) return ShareSource(existing->source);
  const char *file = VYR_GetStringProperty(props, TTF_PROP_FONT_CREATE_FILENAME_STRING, nullptr);
  if (!file) {
    VYR_SetError("You must set either TTF_PROP_FONT_CREATE_FILENAME_STRING or TTF_PROP_FONT_CREATE_IOSTREAM_POINTER");
    return nullptr;
  }
  stream = morphos_file_open(file, "rb");
  return stream ? CreateSource(stream, 0, true) : nullptr;
}

// The map for all of Unicode, or else the first one for a part of it.
static void ChooseCharacters(FT_Face face) {
  // Takes the first map in the face's order that suits, and tells whether there was one. The
  // second search runs only after the first has found nothing; if both fail, the face keeps the
  // map that FreeType chose.
  auto select = [&](auto suits) {
    for (int i = 0; i < face->num_charmaps; ++i) {
      FT_CharMap map = face->charmaps[i];
      if (suits(map->platform_id, map->encoding_id)) return FT_Set_Charmap(face, map), true;
    }
    return false;
  };
  if (select([](int platform, int encoding) { return platform == 3 && encoding == 10; })) return;
  select([](int platform, int encoding) {
    return (platform == 3 && encoding <= 1) || (platform == 2 && encoding == 1) || platform == 0;
  });
}

static int WeightOf(FT_Face face) {
  auto *os2 = static_cast<const TT_OS2 *>(FT_Get_Sfnt_Table(face, FT_SFNT_OS2));
  if (os2 && os2->usWeightClass) return os2->usWeightClass;
  return face->style_flags & FT_STYLE_FLAG_BOLD ? 700 : 400;
}

// Whether all documents lie inside the table of them: FreeType doesn't ask, and reads whatever the entries point to.
static bool HasWholeDocuments(FT_Face face) {
  uint8_t bytes[12];
  auto read = [&](FT_ULong place, FT_ULong size) {
    return !FT_Load_Sfnt_Table(face, FT_MAKE_TAG('S', 'V', 'G', ' '), FT_Long(place), bytes, &size);
  };
  FT_ULong size = 0;
  if (FT_Load_Sfnt_Table(face, FT_MAKE_TAG('S', 'V', 'G', ' '), 0, nullptr, &size) || !read(0, 10)) return false;
  const uint32_t list = ReadU32BE(bytes + 2);
  if (list > size || size - list < 2 || !read(list, 2)) return false;
  // Offsets count from the list on. With a table of 200 bytes and the list at 10, room is 190,
  // which holds at most (190 - 2) / 12 = 15 entries of 12 bytes behind the count. The limits are
  // checked by subtracting from what is known to be larger, so that no sum can wrap around.
  const uint32_t room = uint32_t(size - list), count = ReadU16BE(bytes);
  if (count > (room - 2) / 12) return false;
  for (uint32_t i = 0; i < count; ++i) {
    if (!read(list + 2 + 12 * i, 12)) return false;
    const uint32_t start = ReadU32BE(bytes + 4), length = ReadU32BE(bytes + 8);
    if (start > room || length > room - start || length < 4) return false;  // it looks at both ends of each
  }
  return true;
}

// Whatever fails here, TTF_CloseFont clears up what is already there. The face reads through
// font->stream as long as it is open, so that record has to stay where it is.
static bool OpenFace(TTF_Font *font, int index) {
  FT_Error error = FT_Init_FreeType(&font->freetype);
  if (error) return TTF_SetFreeTypeError("Couldn't init FreeType engine", error);
  DescribeSource(font->source, &font->stream);
  FT_Open_Args arguments = {};
  arguments.flags = FT_OPEN_STREAM;
  arguments.stream = &font->stream;
  error = FT_Open_Face(font->freetype, &arguments, std::max(index, 0), &font->face);
  if (error) return TTF_SetFreeTypeError("Couldn't load font file", error);
  font->face_index = std::max(index, 0);
  // The hooks reach FreeType before any glyph is loaded, and only if the documents are whole;
  // otherwise glyphs are loaded without them.
  const SVG_RendererHooks *hooks = FT_HAS_SVG(font->face) ? GetSVGGlyphHooks() : nullptr;
  font->documents = hooks && HasWholeDocuments(font->face);
  if (font->documents) FT_Property_Set(font->freetype, "ot-svg", "svg-hooks", hooks);
  ChooseCharacters(font->face);
  font->shaper = hb_ft_font_create(font->face, nullptr);
  // HarfBuzz returns an empty object instead of null when it runs out of memory, hence the
  // comparison here and the question to the buffer below.
  if (!font->shaper || font->shaper == hb_font_get_empty()) return VYR_SetError("Cannot create harfbuzz font");
  font->shaped = hb_buffer_create();
  return hb_buffer_allocation_successful(font->shaped) || VYR_SetError("Cannot create harfbuzz buffer");
}

static bool SetUp(TTF_Font *font, VYR_PropertiesID props, const TTF_Font *existing) {
  auto number = [&](const char *name, int unset) { return int(VYR_GetNumberProperty(props, name, unset)); };
  float size = VYR_GetFloatProperty(props, TTF_PROP_FONT_CREATE_SIZE_FLOAT, 0);
  int index = number(TTF_PROP_FONT_CREATE_FACE_NUMBER, -1);
  int hdpi = number(TTF_PROP_FONT_CREATE_HORIZONTAL_DPI_NUMBER, 0);
  int vdpi = number(TTF_PROP_FONT_CREATE_VERTICAL_DPI_NUMBER, 0);
  // An index of -1 and a size of 0 mean not given, so a copy takes them from the existing font. An
  // index of 0 asks for the first face even in a copy.
  if (existing) {
    if (index == -1) index = existing->face_index;
    if (size == 0) size = existing->size;
  }
  if (hdpi < 1 && vdpi < 1) {  // else one stands for both
    hdpi = existing ? existing->hdpi : 72;
    vdpi = existing ? existing->vdpi : 72;
  }
  font->generation = NewGeneration();
  font->glyphs = TTF_CreateHashTable(128, TTF_HashInteger, TTF_MatchInteger, DestroyCachedGlyph, nullptr);
  font->characters = TTF_CreateHashTable(128, TTF_HashInteger, TTF_MatchInteger, nullptr, nullptr);
  if (!font->glyphs || !font->characters || !OpenFace(font, index)) return false;
  font->weight = existing ? existing->weight : WeightOf(font->face);
  // The style comes before the size, because TTF_UpdateFontMetrics reads it for the height. The
  // font's own size is still 0 at this point, so the call below can't take the new one for
  // unchanged.
  if (existing) {
    font->style = existing->style;
    font->kerning = existing->kerning;
    font->load_flags = existing->load_flags;
    font->subpixel = existing->subpixel;
  }
  hb_ft_font_set_load_flags(font->shaper, font->load_flags);
  if (!TTF_SetFontSizeDPI(font, size, hdpi, vdpi)) {
    return TTF_SetFreeTypeError("Couldn't set font size", 0);
  }
  return !existing || TTF_SetFontOutline(font, existing->outline);
}

TTF_Font *TTF_OpenFontWithProperties(VYR_PropertiesID props) {
  auto *existing =
      static_cast<TTF_Font *>(VYR_GetPointerProperty(props, TTF_PROP_FONT_CREATE_EXISTING_FONT_POINTER, nullptr));
  FontSource *source = ChooseSource(props, existing);
  if (!source) return nullptr;
  void *memory = RequireLibrary() ? VYR_AllocateMemory(sizeof(TTF_Font)) : nullptr;
  if (!memory) {
    ErrorKeeper error;
    ReleaseSource(source);
    return nullptr;
  }
  auto *font = new (memory) TTF_Font;
  font->source = source;
  // From here on TTF_CloseFont can release everything, however far SetUp gets: it needs the font
  // in the list, and what hasn't been made yet is null.
  AddToList(font);
  if (SetUp(font, props, existing)) return font;
  ErrorKeeper error;
  TTF_CloseFont(font);
  return nullptr;
}

namespace {
// Properties that live as long as a call.
struct Properties {
  VYR_PropertiesID id = VYR_CreateProperties();
  ~Properties() { VYR_DestroyProperties(id); }
};
}  // namespace

TTF_Font *TTF_OpenFont(const char *file, float ptsize) {
  Properties props;
  bool set = props.id && VYR_SetStringProperty(props.id, TTF_PROP_FONT_CREATE_FILENAME_STRING, file) &&
             VYR_SetFloatProperty(props.id, TTF_PROP_FONT_CREATE_SIZE_FLOAT, ptsize);
  return set ? TTF_OpenFontWithProperties(props.id) : nullptr;
}

TTF_Font *TTF_OpenFontFromStream(VYR_IOStream *source, bool closeio, float ptsize) {
  Properties props;
  bool set = props.id && VYR_SetPointerProperty(props.id, TTF_PROP_FONT_CREATE_IOSTREAM_POINTER, source) &&
             VYR_SetBooleanProperty(props.id, TTF_PROP_FONT_CREATE_IOSTREAM_AUTOCLOSE_BOOLEAN, closeio) &&
             VYR_SetFloatProperty(props.id, TTF_PROP_FONT_CREATE_SIZE_FLOAT, ptsize);
  if (set) return TTF_OpenFontWithProperties(props.id);
  ErrorKeeper error;
  if (closeio && source) VYR_CloseIO(source);
  return nullptr;
}

TTF_Font *TTF_CopyFont(TTF_Font *existing_font) {
  Properties props;
  bool set = props.id && VYR_SetPointerProperty(props.id, TTF_PROP_FONT_CREATE_EXISTING_FONT_POINTER, existing_font);
  return set ? TTF_OpenFontWithProperties(props.id) : nullptr;
}

static void LeaveTexts(TTF_Font *font) {
  while (FontText *text = font->texts) {
    font->texts = text->next;
    text->next = text->previous = nullptr;
    text->text->internal->font = nullptr;
  }
}

// The order matters. Texts are marked while the links still lead to the fonts that fall back on
// this one, and only then are lists and links undone. The shaper goes before the face it uses,
// stroker and face before their FreeType library, and the source last, since the face reads from
// it until it is closed. A font that RemoveFromList refuses is left untouched.
void TTF_CloseFont(TTF_Font *font) {
  if (!font || !RemoveFromList(font)) return;
  FontChanged(font, Stale::kLayouts);
  LeaveTexts(font);
  Unlink(font);
  TTF_DestroyHashTable(font->glyphs);
  TTF_DestroyHashTable(font->characters);
  VYR_DestroyProperties(font->properties);
  hb_buffer_destroy(font->shaped);
  hb_font_destroy(font->shaper);
  FT_Stroker_Done(font->stroker);
  FT_Done_Face(font->face);
  FT_Done_FreeType(font->freetype);
  ReleaseSource(font->source);
  font->~TTF_Font();
  VYR_FreeMemory(font);
}

// Size

void TTF_UpdateFontMetrics(TTF_Font *font) {
  FT_Face face = font->face;
  const FT_Size_Metrics &size = face->size->metrics;
  int underline;  // upwards from the baseline
  if (FT_IS_SCALABLE(face)) {
    auto scaled = [&](int units) { return FT_MulFix(units, size.y_scale); };
    font->ascent = Ceil(scaled(face->ascender));
    font->descent = Ceil(scaled(face->descender));
    font->height = Ceil(scaled(face->ascender - face->descender));
    font->line_thickness = std::max(Floor(scaled(face->underline_thickness)), 1);
    underline = Floor(scaled(face->underline_position));
  } else {
    font->ascent = Ceil(Scaled(font, int(size.ascender)));
    font->descent = Ceil(Scaled(font, int(size.descender)));
    font->height = Ceil(Scaled(font, int(size.height)));
    font->line_thickness = 1;
    underline = font->descent / 2;
  }
  // An outline widens the lines on both sides, so they begin that much higher. With ascent 20,
  // underline -3, thickness 2 and no outline, the underline takes rows 22 and 23, and the height
  // is at least 24; an outline of 1 makes it rows 21 to 24.
  font->line_thickness += 2 * font->outline;
  font->underline_top = std::max(font->ascent - underline - 1 - font->outline, 0);
  font->strikethrough_top = std::max(font->height / 2 - font->outline, 0);
  if (font->style & TTF_STYLE_UNDERLINE)
    font->height = std::max(font->height, font->underline_top + font->line_thickness);
  if (font->style & TTF_STYLE_STRIKETHROUGH) {
    font->height = std::max(font->height, font->strikethrough_top + font->line_thickness);
  }
  font->em = Scaled(font, size.y_ppem);
  font->overhang = font->em / 10;
}

// The font's own, which holds until the application sets another, and again from the next size on.
static int LineSkipOf(const TTF_Font *font) {
  const FT_Face face = font->face;
  const FT_Size_Metrics &size = face->size->metrics;
  return Ceil(FT_IS_SCALABLE(face) ? FT_MulFix(face->height, size.y_scale) : Scaled(font, int(size.height)));
}

// The smallest one that is large enough, or else the largest.
static int FindPictures(FT_Face face, double height) {
  int best = 0;
  for (int i = 1; i < face->num_fixed_sizes; ++i) {
    const FT_Pos known = face->available_sizes[best].y_ppem, other = face->available_sizes[i].y_ppem;
    if (known < height ? other > known : other >= height && other < known) best = i;
  }
  return best;
}

// Fonts of pictures have a few sizes, which are known by their numbers. Pictures in colour are scaled to any other.
static bool SelectPictures(TTF_Font *font, float size, int vdpi) {
  FT_Face face = font->face;
  if (face->num_fixed_sizes <= 0) return VYR_SetError("Couldn't select size : no num_fixed_sizes");
  // Without colour the size is the number itself: 3 picks the fourth of five sizes, and 9 the
  // last.
  int index = std::min(SaturateToInt<int>(size), face->num_fixed_sizes - 1);
  double scale = 1;
  // Colour fonts read a size beyond their numbers as points. With a single size of 109 pixels, 24
  // points at 72 dpi are 24 * 64 = 1536 against 109 * 64 = 6976, a scale of about 0.22. The
  // divisor is at least one pixel, so that a size of 0 in the face can't divide by zero.
  if (FT_HAS_COLOR(face) && size >= float(face->num_fixed_sizes)) {
    const double height = double(size) * vdpi / 72 * 64;
    if (height > 0x7FFF * 64) return TTF_SetFreeTypeError("Couldn't select size", FT_Err_Invalid_Pixel_Size);
    index = FindPictures(face, height);
    scale = height / double(std::max<FT_Pos>(face->available_sizes[index].y_ppem, 64));
  }
  FT_Error error = FT_Select_Size(face, index);
  if (error) return TTF_SetFreeTypeError("Couldn't select size", error);
  font->scale = scale;
  return true;
}

static bool SelectSize(TTF_Font *font, float size, int hdpi, int vdpi) {
  if (!FT_IS_SCALABLE(font->face)) return SelectPictures(font, size, vdpi);
  // To the nearest 1/64 point: 12.3 becomes 787. A width of 0 in the call below means the same as
  // the height.
  auto wanted = SaturateToInt<int32_t>(std::floor(size * 64 + 0.5f));
  FT_Error error = FT_Set_Char_Size(font->face, 0, wanted, FT_UInt(hdpi), FT_UInt(vdpi));
  return !error || TTF_SetFreeTypeError("Couldn't set font size", error);
}

bool TTF_SetFontSize(TTF_Font *font, float ptsize) { return TTF_SetFontSizeDPI(font, ptsize, 0, 0); }

bool TTF_SetFontSizeDPI(TTF_Font *font, float ptsize, int hdpi, int vdpi) {
  if (!font) return InvalidParameter("font");
  // Written this way round to refuse NaN as well.
  if (!(ptsize > 0)) return InvalidParameter("ptsize");
  // A single resolution counts for both directions: 0 and 96 become 96 and 96, and so do 96 and 0.
  // With neither, those of the font stay.
  bool given = hdpi > 0;  // then it stands for both
  if (hdpi < 1) hdpi = vdpi < 1 ? font->hdpi : vdpi;
  if (vdpi < 1) vdpi = given ? hdpi : font->vdpi;
  if (font->size == ptsize && font->hdpi == hdpi && font->vdpi == vdpi) return true;
  // The size is selected first: if that fails, the font keeps its old settings, and what follows
  // reads the new metrics of the face. HarfBuzz keeps scales of its own and has to be told.
  if (!SelectSize(font, ptsize, hdpi, vdpi)) return false;
  font->size = ptsize;
  font->hdpi = hdpi;
  font->vdpi = vdpi;
  font->line_skip = LineSkipOf(font);
  TTF_UpdateFontMetrics(font);
  hb_ft_font_changed(font->shaper);
  FontChanged(font, Stale::kImages);
  return true;
}

float TTF_GetFontSize(TTF_Font *font) { return font ? font->size : InvalidParameter("font"); }

// Without a font the results are set to 0 before the error is returned.
bool TTF_GetFontDPI(TTF_Font *font, int *hdpi, int *vdpi) {
  if (hdpi) *hdpi = font ? font->hdpi : 0;
  if (vdpi) *vdpi = font ? font->vdpi : 0;
  return font || InvalidParameter("font");
}
