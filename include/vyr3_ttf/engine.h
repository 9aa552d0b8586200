/* For text engines of your own: what a text object consists of. All of it is for reading, but for engine_text and the
   reserved fields, which belong to the engine.

   CreateText gets a text that was just laid out and has something to draw. It copies what it needs from ops, keeps that
   in text->internal->engine_text, and returns true; or false with an error and nothing kept. The colour may change at
   any time: read it when you draw. DestroyText frees engine_text before the text is laid out anew or goes away; fonts
   that ops name may be closed by then. Call TTF_UpdateText before you draw. */
#ifndef VYR3_TTF_ENGINE_H
#define VYR3_TTF_ENGINE_H
#include <vyr3_ttf.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Lines under the text and through it, and glyphs. */
typedef enum TTF_DrawOpKind { TTF_DRAWOP_FILL = 1, TTF_DRAWOP_GLYPH } TTF_DrawOpKind;

/* A rectangle in the text's colour: a line under or through the text. */
typedef struct TTF_FillOperation {
  TTF_DrawOpKind kind;
  VYR_Rect rect;
} TTF_FillOperation;

/* A part of a glyph's image, as TTF_GetGlyphImageForIndex(glyph_font, glyph_index) makes it. */
typedef struct TTF_GlyphOperation {
  TTF_DrawOpKind kind;
  int text_offset;      /* in bytes, from the start of the line */
  TTF_Font *glyph_font; /* the text's font, or one that it falls back on */
  uint32_t glyph_index;
  VYR_Rect src;   /* in the image */
  VYR_Rect dst;   /* from the text's corner */
  void *reserved; /* NULL; for an engine's notes in its copy */
} TTF_GlyphOperation;

typedef union TTF_TextDrawOp {
  TTF_DrawOpKind kind;
  TTF_FillOperation fill;
  TTF_GlyphOperation glyph;
} TTF_TextDrawOp;

typedef struct TTF_TextLayoutSettings TTF_TextLayoutSettings;

struct TTF_TextState {
  TTF_Font *font;
  VYR_FColor color;
  bool layout_dirty; /* something changed: what follows is old until the next TTF_UpdateText */
  TTF_TextLayoutSettings *layout;
  int x, y;
  int w, h;
  int num_ops;
  TTF_TextDrawOp *ops;
  int num_clusters;
  TTF_SubString *clusters; /* sorted by offset */
  VYR_PropertiesID props;
  bool engine_dirty;
  TTF_TextEngine *engine;
  void *engine_text;
};

#ifdef __cplusplus
}
#endif
#endif
