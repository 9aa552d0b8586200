// Text in a built-in font, for messages while an application is made. One thread a renderer.
#include <vyr3/utf8.h>

#include "base/owner.h"
#include "debug_font.h"
#include "render_p.h"

// All glyphs lie in one texture, with free pixels around each.
constexpr int kGlyph = 8, kCell = 10, kCellsARow = 14;
// The 1 steps over the free pixel at the edge of the cell: glyph 15 is in column 1 of row 1, so it
// starts at 11, 11.
static int GlyphX(int glyph) { return glyph % kCellsARow * kCell + 1; }
static int GlyphY(int glyph) { return glyph / kCellsARow * kCell + 1; }

// Characters 33 to 126 become glyphs 0 to 93, and 161 to 255 become 94 to 188. Glyph 189 stands
// for what lies above, and -1 means that nothing is drawn.
static int FindGlyph(uint32_t character) {
  if (character > 255) return 189;
  if (character >= 161) return int(character) - 67;
  return character >= 33 && character <= 126 ? int(character) - 33 : -1;
}

static VYR_Texture *CreateAtlas(VYR_Renderer *renderer) {
  constexpr int kSize = kCell * kCellsARow;
  Owner<VYR_Surface, VYR_DestroySurface> atlas(VYR_CreateSurface(kSize, kSize, VYR_PIXELFORMAT_RGBA8888));
  if (!atlas) return nullptr;
  for (int glyph = 0; glyph < 190; ++glyph) {
    for (int y = 0; y < kGlyph; ++y) {
      char *row = static_cast<char *>(atlas->pixels) + (GlyphY(glyph) + y) * atlas->pitch;
      auto *pixels = reinterpret_cast<uint32_t *>(row) + GlyphX(glyph);
      // The lowest bit is the leftmost pixel. Set pixels are opaque white, so the colour and alpha
      // modulation alone decide how the text looks.
      for (int x = 0; x < kGlyph; ++x) pixels[x] = kDebugFont[glyph][y] >> x & 1 ? ~0u : 0;
    }
  }
  VYR_Texture *texture = VYR_CreateTextureFromSurface(renderer, atlas.Get());
  if (texture) VYR_SetTextureScaleMode(texture, VYR_SCALEMODE_PIXELART);
  return texture;
}

bool VYR_RenderDebugText(VYR_Renderer *renderer, float x, float y, const char *text) {
  if (!CheckRenderer(renderer)) return false;
  if (!text) return InvalidParameter("text");
  VYR_Texture *&atlas = renderer->debug_char_texture_atlas;
  // Made at the first text and kept; after a failure it stays null and the next call tries again.
  if (!atlas) atlas = CreateAtlas(renderer);
  const VYR_FColor &color = renderer->color;
  if (!atlas || !VYR_SetTextureColorModFloat(atlas, color.r, color.g, color.b) ||
      !VYR_SetTextureAlphaModFloat(atlas, color.a)) {
    return false;
  }
  // The step is in the loop header so that a character without a glyph, such as a space, still
  // moves x on.
  for (uint32_t character; (character = VYR_StepUTF8(&text, nullptr)); x += kGlyph) {
    int glyph = FindGlyph(character);
    if (glyph < 0) continue;
    VYR_FRect source = {float(GlyphX(glyph)), float(GlyphY(glyph)), kGlyph, kGlyph}, place = {x, y, kGlyph, kGlyph};
    if (!VYR_RenderTexture(renderer, atlas, &source, &place)) return false;
  }
  return true;
}
