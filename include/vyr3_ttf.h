/* vyr3_ttf: draws text in TrueType, OpenType and other fonts. Opened like vyr3 itself; link with vyr3_ttf.

   Strings are UTF-8; where a length in bytes is asked for, 0 means up to the terminating zero. Sizes are in pixels. A
   font, the fonts that it falls back on, their texts and engines belong to one thread at a time; another thread takes
   copies. */
#ifndef VYR3_TTF_H
#define VYR3_TTF_H
#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <vyr3/gpu.h>
#include <vyr3/iostream.h>
#include <vyr3/properties.h>
#include <vyr3/render.h>
#include <vyr3/surface.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct TTF_Font TTF_Font;

/* -- The library -- */

int TTF_Version(void); /* 3003000 is 3.3.0 */
void TTF_GetFreeTypeVersion(int *major, int *minor, int *patch);
void TTF_GetHarfBuzzVersion(int *major, int *minor, int *patch);

/* Call it first. Calls count: the last TTF_Quit closes all fonts. Wait for threads that open or use fonts before it. */
bool TTF_Init(void);
void TTF_Quit(void);
int TTF_WasInit(void); /* how many TTF_Init have no TTF_Quit yet */

/* -- Fonts -- */

/* A font in a size of so many points, or NULL with an error. With closeio the stream is closed with the last font that
   reads it, or at once when this fails. The numbers in errors of files stand in vyr3/iostream.h. */
TTF_Font *TTF_OpenFont(const char *file, float ptsize);
TTF_Font *TTF_OpenFontFromStream(VYR_IOStream *source, bool closeio, float ptsize);

#define TTF_PROP_FONT_CREATE_FILENAME_STRING "VYR_ttf.font.create.filename"
#define TTF_PROP_FONT_CREATE_IOSTREAM_POINTER "VYR_ttf.font.create.iostream"
#define TTF_PROP_FONT_CREATE_IOSTREAM_OFFSET_NUMBER "VYR_ttf.font.create.iostream.offset"
#define TTF_PROP_FONT_CREATE_IOSTREAM_AUTOCLOSE_BOOLEAN "VYR_ttf.font.create.iostream.autoclose"
#define TTF_PROP_FONT_CREATE_SIZE_FLOAT "VYR_ttf.font.create.size"
#define TTF_PROP_FONT_CREATE_FACE_NUMBER "VYR_ttf.font.create.face"           /* which one of a collection */
#define TTF_PROP_FONT_CREATE_HORIZONTAL_DPI_NUMBER "VYR_ttf.font.create.hdpi" /* 72 unless set */
#define TTF_PROP_FONT_CREATE_VERTICAL_DPI_NUMBER "VYR_ttf.font.create.vdpi"
#define TTF_PROP_FONT_CREATE_EXISTING_FONT_POINTER "VYR_ttf.font.create.existing_font" /* as TTF_CopyFont */
TTF_Font *TTF_OpenFontWithProperties(VYR_PropertiesID props);

/* The same file once more, with the same size, style, outline, hinting and kerning. */
TTF_Font *TTF_CopyFont(TTF_Font *existing_font);

/* Its texts stay, without a font. NULL is ignored. */
void TTF_CloseFont(TTF_Font *font);

/* Set these before TTF_SetFontOutline; FreeType's numbers. */
#define TTF_PROP_FONT_OUTLINE_LINE_CAP_NUMBER "VYR_ttf.font.outline.line_cap"
#define TTF_PROP_FONT_OUTLINE_LINE_JOIN_NUMBER "VYR_ttf.font.outline.line_join"
#define TTF_PROP_FONT_OUTLINE_MITER_LIMIT_NUMBER "VYR_ttf.font.outline.miter_limit"
VYR_PropertiesID TTF_GetFontProperties(TTF_Font *font);

/* Changes whenever images of the font's glyphs become invalid; never 0 but with an error. */
uint32_t TTF_GetFontGeneration(TTF_Font *font);

/* Fonts to ask, in this order, for characters that a font doesn't have. Each keeps its own settings: size, style and
   outline must be set for all of them. Closing one takes it away. */
bool TTF_AddFallbackFont(TTF_Font *font, TTF_Font *fallback);
void TTF_RemoveFallbackFont(TTF_Font *font, TTF_Font *fallback);
void TTF_ClearFallbackFonts(TTF_Font *font);

/* In points. In fonts made of pixels it picks one of their sizes instead: 1 is the second, and so on to the last.
   Larger numbers are the last one's, too, but points if the pixels are in colour, as in emoji: these are scaled. */
bool TTF_SetFontSize(TTF_Font *font, float ptsize);
bool TTF_SetFontSizeDPI(TTF_Font *font, float ptsize, int hdpi, int vdpi);
float TTF_GetFontSize(TTF_Font *font);
bool TTF_GetFontDPI(TTF_Font *font, int *hdpi, int *vdpi);

#define TTF_STYLE_NORMAL 0x00u
#define TTF_STYLE_BOLD 0x01u
#define TTF_STYLE_ITALIC 0x02u
#define TTF_STYLE_UNDERLINE 0x04u
#define TTF_STYLE_STRIKETHROUGH 0x08u
typedef uint32_t TTF_FontStyleFlags;
void TTF_SetFontStyle(TTF_Font *font, TTF_FontStyleFlags style);
TTF_FontStyleFlags TTF_GetFontStyle(const TTF_Font *font);

/* Draws the edges of glyphs alone, as lines that reach so many pixels to each side: a backdrop for the same text
   without. 0: not. */
bool TTF_SetFontOutline(TTF_Font *font, int outline);
int TTF_GetFontOutline(const TTF_Font *font);

typedef enum TTF_HintingFlags {
  TTF_HINTING_INVALID = -1,
  TTF_HINTING_NORMAL,
  TTF_HINTING_LIGHT,
  TTF_HINTING_MONO,
  TTF_HINTING_NONE,
  TTF_HINTING_LIGHT_SUBPIXEL
} TTF_HintingFlags;
void TTF_SetFontHinting(TTF_Font *font, TTF_HintingFlags hinting);
TTF_HintingFlags TTF_GetFontHinting(const TTF_Font *font);

/* Glyph images that hold distances from the edge instead of coverage, for shaders that scale them. */
bool TTF_SetFontSDF(TTF_Font *font, bool enabled);
bool TTF_GetFontSDF(const TTF_Font *font);

/* 100 thin, 400 normal, 700 bold, 900 black. */
int TTF_GetFontWeight(const TTF_Font *font);

typedef enum TTF_HorizontalAlignment {
  TTF_HORIZONTAL_ALIGN_INVALID = -1,
  TTF_HORIZONTAL_ALIGN_LEFT,
  TTF_HORIZONTAL_ALIGN_CENTER,
  TTF_HORIZONTAL_ALIGN_RIGHT
} TTF_HorizontalAlignment;
void TTF_SetFontWrapAlignment(TTF_Font *font, TTF_HorizontalAlignment align);
TTF_HorizontalAlignment TTF_GetFontWrapAlignment(const TTF_Font *font);

int TTF_GetFontHeight(const TTF_Font *font);
int TTF_GetFontAscent(const TTF_Font *font);            /* from the baseline up */
int TTF_GetFontDescent(const TTF_Font *font);           /* from the baseline down, negative */
void TTF_SetFontLineSkip(TTF_Font *font, int lineskip); /* from line to line; until the size changes */
int TTF_GetFontLineSkip(const TTF_Font *font);
void TTF_SetFontKerning(TTF_Font *font, bool enabled);
bool TTF_GetFontKerning(const TTF_Font *font);
bool TTF_SetFontCharSpacing(TTF_Font *font, int spacing); /* added after every glyph */
int TTF_GetFontCharSpacing(TTF_Font *font);

bool TTF_FontIsFixedWidth(const TTF_Font *font);
bool TTF_FontIsScalable(const TTF_Font *font);
int TTF_GetNumFontFaces(const TTF_Font *font);
const char *TTF_GetFontFamilyName(const TTF_Font *font); /* both as long as the font is open */
const char *TTF_GetFontStyleName(const TTF_Font *font);

typedef enum TTF_Direction {
  TTF_DIRECTION_INVALID = 0, /* as the text itself suggests */
  TTF_DIRECTION_LTR = 4,
  TTF_DIRECTION_RTL,
  TTF_DIRECTION_TTB,
  TTF_DIRECTION_BTT
} TTF_Direction;
/* A direction that is set holds for the whole text, also for numbers and Latin names in it: leave it unset for texts of
   several directions. The lines of vertical text are columns, the first one at the right. */
bool TTF_SetFontDirection(TTF_Font *font, TTF_Direction direction);
TTF_Direction TTF_GetFontDirection(TTF_Font *font);

/* A script is four letters of ISO 15924 in a word: TTF_StringToTag("Arab"). 0: as the text itself suggests. */
uint32_t TTF_StringToTag(const char *string);
void TTF_TagToString(uint32_t tag, char *string, size_t size);
bool TTF_SetFontScript(TTF_Font *font, uint32_t script);
uint32_t TTF_GetFontScript(TTF_Font *font);
uint32_t TTF_GetGlyphScript(uint32_t ch);

/* "tr" or "zh-Hant", say. NULL: none. */
bool TTF_SetFontLanguage(TTF_Font *font, const char *language_bcp47);

/* -- Single characters -- */

typedef enum TTF_ImageType {
  TTF_IMAGE_INVALID,
  TTF_IMAGE_ALPHA, /* white, with the glyph as alpha */
  TTF_IMAGE_COLOR,
  TTF_IMAGE_SDF
} TTF_ImageType;

/* In the font or one that it falls back on. */
bool TTF_FontHasGlyph(TTF_Font *font, uint32_t ch);

/* A new surface, or NULL with an error. */
VYR_Surface *TTF_GetGlyphImage(TTF_Font *font, uint32_t ch, TTF_ImageType *image_type);
VYR_Surface *TTF_GetGlyphImageForIndex(TTF_Font *font, uint32_t glyph_index, TTF_ImageType *image_type);

/* The glyph's box around its origin on the baseline, y upwards, and the way to the next glyph. */
bool TTF_GetGlyphMetrics(TTF_Font *font, uint32_t ch, int *minx, int *maxx, int *miny, int *maxy, int *advance);
bool TTF_GetGlyphKerning(TTF_Font *font, uint32_t previous_ch, uint32_t ch, int *kerning);

/* -- Measuring -- */

bool TTF_GetStringSize(TTF_Font *font, const char *text, size_t length, int *w, int *h);
bool TTF_GetStringSizeWrapped(TTF_Font *font, const char *text, size_t length, int wrap_width, int *w, int *h);

/* How much of a string fits into max_width; 0 is no limit. */
bool TTF_MeasureString(TTF_Font *font, const char *text, size_t length, int max_width, int *measured_width,
                       size_t *measured_length);

/* -- Drawing into new surfaces, which are yours; NULL with an error. Wrapped text breaks at line feeds, and between
   words where it would pass wrap_width; 0 is no limit. -- */

/* Quick and rough: one colour on a transparent ground. */
VYR_Surface *TTF_RenderTextSolid(TTF_Font *font, const char *text, size_t length, VYR_Color fg);
VYR_Surface *TTF_RenderTextSolidWrapped(TTF_Font *font, const char *text, size_t length, VYR_Color fg, int wrap_width);
VYR_Surface *TTF_RenderGlyphSolid(TTF_Font *font, uint32_t ch, VYR_Color fg);

/* Smooth, on a coloured ground, with a palette. */
VYR_Surface *TTF_RenderTextShaded(TTF_Font *font, const char *text, size_t length, VYR_Color fg, VYR_Color bg);
VYR_Surface *TTF_RenderTextShadedWrapped(TTF_Font *font, const char *text, size_t length, VYR_Color fg, VYR_Color bg,
                                         int wrap_width);
VYR_Surface *TTF_RenderGlyphShaded(TTF_Font *font, uint32_t ch, VYR_Color fg, VYR_Color bg);

/* Smooth, to lay over anything: suits most. Coloured glyphs keep their colours. */
VYR_Surface *TTF_RenderTextBlended(TTF_Font *font, const char *text, size_t length, VYR_Color fg);
VYR_Surface *TTF_RenderTextBlendedWrapped(TTF_Font *font, const char *text, size_t length, VYR_Color fg,
                                          int wrap_width);
VYR_Surface *TTF_RenderGlyphBlended(TTF_Font *font, uint32_t ch, VYR_Color fg);

/* Sharper on screens whose pixels are red, green and blue stripes. */
VYR_Surface *TTF_RenderTextLCD(TTF_Font *font, const char *text, size_t length, VYR_Color fg, VYR_Color bg);
VYR_Surface *TTF_RenderTextLCDWrapped(TTF_Font *font, const char *text, size_t length, VYR_Color fg, VYR_Color bg,
                                      int wrap_width);
VYR_Surface *TTF_RenderGlyphLCD(TTF_Font *font, uint32_t ch, VYR_Color fg, VYR_Color bg);

/* -- Texts: strings that are drawn again and again, changed and pointed at. What changes is laid out anew when it is
   next needed. -- */

typedef struct TTF_TextState TTF_TextState;
typedef struct TTF_Text {
  char *text;    /* read only; NULL when empty */
  int num_lines; /* as it was laid out last */
  int refcount;  /* the application's own; 0 at first */
  TTF_TextState *internal;
} TTF_Text;

/* What draws texts. Applications may fill in one of their own, with VYR_INIT_INTERFACE() first: see
   <vyr3_ttf/engine.h>. */
typedef struct TTF_TextEngine {
  uint32_t version;
  void *userdata;
  bool (*CreateText)(void *userdata, TTF_Text *text);
  void (*DestroyText)(void *userdata, TTF_Text *text);
} TTF_TextEngine;

/* Onto surfaces. Destroy an engine after its texts. */
TTF_TextEngine *TTF_CreateSurfaceTextEngine(void);
bool TTF_DrawSurfaceText(TTF_Text *text, int x, int y, VYR_Surface *surface);
void TTF_DestroySurfaceTextEngine(TTF_TextEngine *engine);

/* With a renderer: all glyphs lie in a few textures. */
#define TTF_PROP_RENDERER_TEXT_ENGINE_RENDERER_POINTER "VYR_ttf.renderer_text_engine.create.renderer"
#define TTF_PROP_RENDERER_TEXT_ENGINE_ATLAS_TEXTURE_SIZE_NUMBER \
  "VYR_ttf.renderer_text_engine.create.atlas_texture_size" /* 1024 unless set */
TTF_TextEngine *TTF_CreateRendererTextEngine(VYR_Renderer *renderer);
TTF_TextEngine *TTF_CreateRendererTextEngineWithProperties(VYR_PropertiesID props);
bool TTF_DrawRendererText(TTF_Text *text, float x, float y);
void TTF_DestroyRendererTextEngine(TTF_TextEngine *engine);

/* Which way round triangles go. */
typedef enum TTF_Winding { TTF_WINDING_INVALID = -1, TTF_WINDING_CLOCKWISE, TTF_WINDING_COUNTER_CLOCKWISE } TTF_Winding;

/* For graphics hardware. It keeps the glyphs in textures, and tells what to draw; the application does that with its
   own pipeline, in the text's colour. Corners count from the text's left top, upwards. */
#define TTF_PROP_GPU_TEXT_ENGINE_DEVICE_POINTER "VYR_ttf.gpu_text_engine.create.device"
#define TTF_PROP_GPU_TEXT_ENGINE_ATLAS_TEXTURE_SIZE_NUMBER \
  "VYR_ttf.gpu_text_engine.create.atlas_texture_size" /* 1024 unless set */
typedef struct TTF_GPUDrawSequence {
  VYR_GPUTexture *atlas_texture; /* NULL for rectangles in the text's colour */
  VYR_FPoint *xy, *uv;           /* corners, four for each glyph, and where they lie in the texture */
  int num_vertices;
  int *indices; /* of the corners; three make a triangle */
  int num_indices;
  TTF_ImageType image_type;
  struct TTF_GPUDrawSequence *next; /* or NULL */
} TTF_GPUDrawSequence;
TTF_TextEngine *TTF_CreateGPUTextEngine(VYR_GPUDevice *device);
TTF_TextEngine *TTF_CreateGPUTextEngineWithProperties(VYR_PropertiesID props);
/* Valid until the text changes. NULL when there is nothing to draw, or with an error. */
TTF_GPUDrawSequence *TTF_GetGPUTextDrawData(TTF_Text *text);
void TTF_DestroyGPUTextEngine(TTF_TextEngine *engine);
/* For texts that are laid out from now on; clockwise at first. */
void TTF_SetGPUTextEngineWinding(TTF_TextEngine *engine, TTF_Winding winding);
TTF_Winding TTF_GetGPUTextEngineWinding(const TTF_TextEngine *engine);

/* For OpenGL. There is no such engine: creating one fails, and the others refuse whatever they get. */
typedef struct TTF_GLDrawSequence TTF_GLDrawSequence;
TTF_TextEngine *TTF_CreateGLTextEngine(void);
TTF_TextEngine *TTF_CreateGLTextEngineWithProperties(VYR_PropertiesID props);
TTF_GLDrawSequence *TTF_GetGLTextDrawData(TTF_Text *text);
void TTF_DestroyGLTextEngine(TTF_TextEngine *engine);
void TTF_SetGLTextEngineWinding(TTF_TextEngine *engine, TTF_Winding winding);
TTF_Winding TTF_GetGLTextEngineWinding(const TTF_TextEngine *engine);

/* A new text, or NULL with an error. engine and font may be NULL, and follow later. */
TTF_Text *TTF_CreateText(TTF_TextEngine *engine, TTF_Font *font, const char *text, size_t length);
void TTF_DestroyText(TTF_Text *text);
VYR_PropertiesID TTF_GetTextProperties(TTF_Text *text);

bool TTF_SetTextEngine(TTF_Text *text, TTF_TextEngine *engine);
TTF_TextEngine *TTF_GetTextEngine(TTF_Text *text);
bool TTF_SetTextFont(TTF_Text *text, TTF_Font *font);
TTF_Font *TTF_GetTextFont(TTF_Text *text);
/* TTF_DIRECTION_INVALID: the font's. Another one holds for the whole text, as with TTF_SetFontDirection. */
bool TTF_SetTextDirection(TTF_Text *text, TTF_Direction direction);
TTF_Direction TTF_GetTextDirection(TTF_Text *text);
bool TTF_SetTextScript(TTF_Text *text, uint32_t script); /* 0: the font's */
uint32_t TTF_GetTextScript(TTF_Text *text);
/* White at first. */
bool TTF_SetTextColor(TTF_Text *text, uint8_t r, uint8_t g, uint8_t b, uint8_t a);
bool TTF_SetTextColorFloat(TTF_Text *text, float r, float g, float b, float a);
bool TTF_GetTextColor(TTF_Text *text, uint8_t *r, uint8_t *g, uint8_t *b, uint8_t *a);
bool TTF_GetTextColorFloat(TTF_Text *text, float *r, float *g, float *b, float *a);

/* Where the first line begins, for texts that go on behind others. */
bool TTF_SetTextPosition(TTF_Text *text, int x, int y);
bool TTF_GetTextPosition(TTF_Text *text, int *x, int *y);
bool TTF_SetTextWrapWidth(TTF_Text *text, int wrap_width); /* 0: lines end at line feeds only */
bool TTF_GetTextWrapWidth(TTF_Text *text, int *wrap_width);
bool TTF_SetTextWrapWhitespaceVisible(TTF_Text *text, bool visible); /* keeps the blanks where lines were broken */
bool TTF_GetTextWrapWhitespaceVisible(TTF_Text *text);

/* Offsets count bytes; negative ones from the end, -1 being the end itself. */
bool TTF_SetTextString(TTF_Text *text, const char *string, size_t length);
bool TTF_InsertTextString(TTF_Text *text, int offset, const char *string, size_t length);
bool TTF_AppendTextString(TTF_Text *text, const char *string, size_t length);
bool TTF_DeleteTextString(TTF_Text *text, int offset, int length); /* a negative length: to the end */

/* A line feed at the end adds no line to it; TTF_GetTextSubString tells where a cursor behind it stands. */
bool TTF_GetTextSize(TTF_Text *text, int *w, int *h);

/* A piece of a text: the bytes of one cluster (what a cursor steps over), or of a line, and where they are. */
typedef uint32_t TTF_SubStringFlags;
#define TTF_SUBSTR_DIRECTION_MASK 0x000000FFu /* a TTF_Direction */
#define TTF_SUBSTR_TEXT_FIRST 0x00000100u
#define TTF_SUBSTR_LINE_FIRST 0x00000200u
#define TTF_SUBSTR_LINE_LAST 0x00000400u
#define TTF_SUBSTR_TEXT_LAST 0x00000800u
typedef struct TTF_SubString {
  TTF_SubStringFlags flags;
  int offset;
  int length;
  int line_index;
  int cluster_index;
  VYR_Rect rect; /* from the text's corner */
} TTF_SubString;

/* Offsets, lines and points outside of the text find its nearest end. */
bool TTF_GetTextSubString(TTF_Text *text, int offset, TTF_SubString *substring);
bool TTF_GetTextSubStringForLine(TTF_Text *text, int line, TTF_SubString *substring);
bool TTF_GetTextSubStringForPoint(TTF_Text *text, int x, int y, TTF_SubString *substring);
bool TTF_GetPreviousTextSubString(TTF_Text *text, const TTF_SubString *substring, TTF_SubString *previous);
bool TTF_GetNextTextSubString(TTF_Text *text, const TTF_SubString *substring, TTF_SubString *next);

/* The pieces of a range, one or more for each line: what a selection covers. Ends with NULL; free it with
   VYR_FreeMemory. A negative length: to the end. A length of 0 gives the place of a cursor, without a width. */
TTF_SubString **TTF_GetTextSubStringsForRange(TTF_Text *text, int offset, int length, int *count);

/* Lays the text out now if anything has changed. */
bool TTF_UpdateText(TTF_Text *text);

#ifdef __cplusplus
}
#endif
#endif
