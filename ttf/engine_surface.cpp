// Draws texts onto surfaces. The textures are surfaces, too. One thread at a time.
#include "base/owner.h"
#include "base/surface.h"
#include "engine_atlas.h"

// Pages blend, so that glyphs copied from them mix with what lies beneath. Null if there is no
// surface.
static void *CreatePage(void *, int width, int height) {
  VYR_Surface *page = VYR_CreateSurface(width, height, VYR_PIXELFORMAT_ARGB8888);
  if (page) VYR_SetSurfaceBlendMode(page, VYR_BLEND_ALPHA);
  return page;
}
static void DestroyPage(void *, void *page) { VYR_DestroySurface(static_cast<VYR_Surface *>(page)); }
// Four bytes a pixel: a place at x = 10 begins 40 bytes into the page's row. Nothing is clipped or
// converted, so the place has to lie on the page and the image needs the page's format.
static bool Upload(void *, void *page, const VYR_Rect &place, VYR_Surface *image) {
  for (int y = 0; y < place.h; ++y) {
    memcpy(RowOf(static_cast<VYR_Surface *>(page), place.y + y) + place.x * 4, RowOf(image, y), size_t(place.w) * 4);
  }
  return true;
}
static constexpr AtlasTextures kSurfaces = {CreatePage, DestroyPage, Upload, 0, true};

// Also the mark by which AtlasEngineOf tells these engines from others; the casts to SurfaceEngine
// below rely on it.
static bool CreateText(void *userdata, TTF_Text *text) { return CreateAtlasText(userdata, text); }

namespace {
struct SurfaceEngine : AtlasEngine {
  VYR_Surface *ink;  // white, to draw translucent rectangles with
};
}  // namespace

// Also takes an engine whose creation stopped halfway, when the ink may still be null.
static void Destroy(SurfaceEngine *engine) {
  EndAtlasEngine(engine);
  VYR_DestroySurface(engine->ink);
  VYR_FreeMemory(engine);
}

TTF_TextEngine *TTF_CreateSurfaceTextEngine() {
  constexpr int kPageSize = 256;
  auto *engine = AllocateRecord<SurfaceEngine>();
  if (!engine) return nullptr;
  engine->ink = VYR_CreateSurface(64, 8, VYR_PIXELFORMAT_ARGB8888);
  if (!engine->ink || !VYR_ClearSurface(engine->ink, 1, 1, 1, 1) ||
      !VYR_SetSurfaceBlendMode(engine->ink, VYR_BLEND_ALPHA) ||
      !StartAtlasEngine(engine, CreateText, &kSurfaces, nullptr, kPageSize)) {
    return Destroy(engine), nullptr;
  }
  return &engine->engine;
}

void TTF_DestroySurfaceTextEngine(TTF_TextEngine *engine) {
  if (AtlasEngine *ours = AtlasEngineOf(engine, CreateText)) Destroy(static_cast<SurfaceEngine *>(ours));
}

// Pictures in colour keep their own, as 255 leaves a channel unchanged; only the alpha applies.
// The setting stays on the surface, so each run sets it anew.
static bool Tint(VYR_Surface *picture, bool colored, VYR_Color color) {
  if (colored) color.r = color.g = color.b = 255;
  return VYR_SetSurfaceColorMod(picture, color.r, color.g, color.b) && VYR_SetSurfaceAlphaMod(picture, color.a);
}

bool TTF_DrawSurfaceText(TTF_Text *text, int x, int y, VYR_Surface *surface) {
  auto *engine = static_cast<SurfaceEngine *>(text ? AtlasEngineOf(text->internal->engine, CreateText) : nullptr);
  if (!engine) return InvalidParameter("text");
  if (!surface) return InvalidParameter("surface");
  if (!TTF_UpdateText(text)) return false;
  const VYR_Color color = ToBytes(text->internal->color);
  const uint32_t pixel = VYR_MapSurfaceRGBA(surface, color.r, color.g, color.b, color.a);
  VYR_Rect clip;
  VYR_GetSurfaceClipRect(surface, &clip);
  // The clip rectangle as the text sees it: with clip.x = 100 and x = 120 it begins at -20. In 64
  // bits the difference can't overflow.
  const AtlasView view(int64_t(clip.x) - x, int64_t(clip.y) - y, clip.w, clip.h);
  return ForEachRun(text, [=](const AtlasRun &run) {
    VYR_Surface *picture = run.page ? static_cast<VYR_Surface *>(run.page->texture) : engine->ink;
    if (!Tint(picture, run.type == TTF_IMAGE_COLOR, color)) return false;
    for (const AtlasQuad *quad = run.quads; quad != run.quads + run.count; ++quad) {
      if (!view.Shows(*quad)) continue;
      VYR_Rect place = {quad->place.x + x, quad->place.y + y, quad->place.w, quad->place.h};
      // Runs without a page are plain rectangles. Filling overwrites without blending, which only
      // suits opaque colours; translucent ones are tiled with the tinted ink.
      bool drawn = run.page         ? VYR_BlitSurface(picture, &quad->source, surface, &place)
                   : color.a == 255 ? VYR_FillSurfaceRect(surface, &place, pixel)
                                    : VYR_BlitSurfaceTiled(picture, nullptr, surface, &place);
      if (!drawn) return false;
    }
    return true;
  });
}
