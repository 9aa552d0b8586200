// freetype.library: FreeType, with its own names. Faces of one FT_Library belong to one thread at a time.
#pragma once
#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_GLYPH_H
#include FT_MODULE_H
#include FT_OTSVG_H
#include FT_STROKER_H
#include FT_SYSTEM_H
#include FT_TRUETYPE_TABLES_H
#include <proto/exec.h>

inline namespace morphos {
#pragma GCC visibility push(default)

// Draws glyphs that a font holds as SVG documents; for the property "svg-hooks" of "ot-svg". Null where nothing can.
const SVG_RendererHooks *GetSVGGlyphHooks();

#pragma GCC visibility pop
}  // namespace morphos
