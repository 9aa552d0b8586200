// Draws texts with a renderer: a few calls with many triangles each. One thread, the renderer's.
#include <vyr3/format.h>

#include <algorithm>

#include "base/list.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "base/surface.h"
#include "engine_atlas.h"

// The renderer may end before the engine, with its window for example. Its textures go with it.
static void RendererEnded(void *engine, void *) { static_cast<AtlasEngine *>(engine)->owner = nullptr; }
// The owner turns null when the renderer ends while the engine lives on, so whatever is about to
// use the renderer asks here first.
static bool CheckRenderer(void *renderer) {
  return renderer || VYR_SetError("Renderer's window has been destroyed, can't use further");
}

static void *CreatePage(void *renderer, int width, int height) {
  if (!CheckRenderer(renderer)) return nullptr;
  VYR_Texture *texture = VYR_CreateTexture(static_cast<VYR_Renderer *>(renderer), VYR_PIXELFORMAT_ARGB8888,
                                           VYR_TEXTUREACCESS_STREAMING, width, height);
  // Nearest sampling never mixes in a neighbouring pixel, which is why kTextures gets by without
  // padding.
  if (texture) VYR_SetTextureScaleMode(texture, VYR_SCALEMODE_NEAREST);
  return texture;
}
// Without a renderer the textures are gone already, but pages and glyphs still have to be freed,
// so this must be callable and do nothing.
static void DestroyPage(void *renderer, void *page) {
  if (renderer) VYR_DestroyTexture(static_cast<VYR_Texture *>(page));
}
// Place has exactly the image's size, as there is no padding, and the image's own pitch leads from
// row to row.
static bool Upload(void *renderer, void *page, const VYR_Rect &place, VYR_Surface *image) {
  return CheckRenderer(renderer) &&
         VYR_UpdateTexture(static_cast<VYR_Texture *>(page), &place, image->pixels, image->pitch);
}
static constexpr AtlasTextures kTextures = {CreatePage, DestroyPage, Upload, 0, false};

static bool CreateText(void *userdata, TTF_Text *text) { return CreateAtlasText(userdata, text); }

namespace {
// Of the renderer's property that tells an engine of its end.
struct PropertyName {
  // The engine's address makes the name unique, so several engines can register with one renderer,
  // and Destroy can form the same name again.
  explicit PropertyName(const AtlasEngine *engine) {
    VYR_FormatString(text, sizeof text, "VYR_ttf.internal.engine.%p", static_cast<const void *>(engine));
  }
  char text[64];
};
}  // namespace

static void Destroy(AtlasEngine *engine) {
  // Comes first, while the renderer is still there to destroy the textures.
  EndAtlasEngine(engine);
  if (engine->owner) {
    VYR_PropertiesID renderer = VYR_GetRendererProperties(static_cast<VYR_Renderer *>(engine->owner));
    // Has to happen before the engine is freed; otherwise the renderer's end would call
    // RendererEnded with a pointer to freed memory.
    VYR_ClearProperty(renderer, PropertyName(engine).text);
  }
  VYR_FreeMemory(engine);
}

TTF_TextEngine *TTF_CreateRendererTextEngine(VYR_Renderer *renderer) {
  VYR_PropertiesID props = VYR_CreateProperties();
  if (!props) return VYR_SetError("Failed to create renderer text engine."), nullptr;
  VYR_SetPointerProperty(props, TTF_PROP_RENDERER_TEXT_ENGINE_RENDERER_POINTER, renderer);
  TTF_TextEngine *engine = TTF_CreateRendererTextEngineWithProperties(props);
  VYR_DestroyProperties(props);
  return engine;
}

TTF_TextEngine *TTF_CreateRendererTextEngineWithProperties(VYR_PropertiesID props) {
  auto *renderer = static_cast<VYR_Renderer *>(
      VYR_GetPointerProperty(props, TTF_PROP_RENDERER_TEXT_ENGINE_RENDERER_POINTER, nullptr));
  if (!renderer) return VYR_SetError("Failed to create renderer text engine: Invalid renderer."), nullptr;
  VYR_PropertiesID properties = VYR_GetRendererProperties(renderer);
  if (!properties) return nullptr;
  int64_t most = VYR_GetNumberProperty(properties, VYR_PROP_RENDERER_MAX_TEXTURE_SIZE, 0);
  int64_t size = VYR_GetNumberProperty(props, TTF_PROP_RENDERER_TEXT_ENGINE_ATLAS_TEXTURE_SIZE_NUMBER, 1024);
  // A limit of 0 means that none is known. Otherwise a wish for 8192 with a limit of 4096 quietly
  // becomes 4096.
  if (most) size = std::min(size, most);
  if (size < 4 || size > INT32_MAX) {
    return VYR_SetError("Failed to create renderer text engine: Invalid texture atlas size."), nullptr;
  }
  auto *engine = AllocateRecord<AtlasEngine>();
  if (!engine) return nullptr;
  // RendererEnded only clears the owner and frees nothing, so Destroy is right whether or not it
  // has run by the time registering fails.
  if (StartAtlasEngine(engine, CreateText, &kTextures, renderer, int(size)) &&
      VYR_SetPointerPropertyWithCleanup(properties, PropertyName(engine).text, engine, RendererEnded, engine)) {
    return &engine->engine;
  }
  return Destroy(engine), nullptr;
}

void TTF_DestroyRendererTextEngine(TTF_TextEngine *engine) {
  if (AtlasEngine *ours = AtlasEngineOf(engine, CreateText)) Destroy(ours);
}

namespace {
// What the renderer gets for a run of rectangles: four corners and two triangles each.
class Triangles {
 public:
  Triangles(const AtlasRun &run, const AtlasView &view, float x, float y) {
    // Pages are square, so the width serves for both directions. Rectangles without a page have an
    // empty source, and Draw passes no texels for them.
    const float size = run.page ? float(run.page->width) : 1;
    for (const AtlasQuad *quad = run.quads; quad != run.quads + run.count; ++quad) {
      if (!view.Shows(*quad)) continue;
      const VYR_Rect &place = quad->place, &source = quad->source;
      AddCorners(&positions_, x + float(place.x), y + float(place.y), float(place.w), float(place.h));
      AddCorners(&texels_, float(source.x) / size, float(source.y) / size, float(source.w) / size,
                 float(source.h) / size);
      // Counts the rectangles added so far, not those looked at, since some are skipped: 12
      // indices mean two rectangles, so the next corner is 8.
      const int first = int(indices_.Count()) / 6 * 4,
                indices[] = {first, first + 1, first + 2, first, first + 2, first + 3};
      indices_.Append(indices, 6);
    }
  }

  bool Draw(VYR_Renderer *renderer, const AtlasRun &run, const VYR_FColor &color) const {
    constexpr int kPair = 2 * sizeof(float);
    // Appending isn't checked in the constructor; a list that ran out of memory is noticed here,
    // before incomplete data is drawn.
    if (positions_.Failed() || texels_.Failed() || indices_.Failed()) return false;
    // A run that is wholly out of view succeeds without a call. The colour's stride of 0 lets all
    // corners share the one colour.
    return indices_.Empty() ||
           VYR_RenderGeometryRaw(renderer, run.page ? static_cast<VYR_Texture *>(run.page->texture) : nullptr,
                                 positions_.Data(), kPair, &color, 0, run.page ? texels_.Data() : nullptr, kPair,
                                 int(positions_.Count()) / 2, indices_.Data(), int(indices_.Count()), sizeof(int));
  }

 private:
  static void AddCorners(List<float> *list, float x, float y, float w, float h) {
    const float corners[] = {x, y, x + w, y, x + w, y + h, x, y + h};
    list->Append(corners, 8);
  }

  List<float> positions_, texels_;
  List<int> indices_;
};
}  // namespace

bool TTF_DrawRendererText(TTF_Text *text, float x, float y) {
  if (!UpdateAtlasText(text, CreateText)) return false;
  // Coloured glyphs are multiplied by white, which keeps their own colours, but they still fade
  // with the text's alpha.
  const VYR_FColor color = text->internal->color, white = {1, 1, 1, color.a};
  auto *renderer = static_cast<VYR_Renderer *>(AtlasEngineOf(text->internal->engine, CreateText)->owner);
  VYR_Rect shown;
  if (!CheckRenderer(renderer) || !VYR_GetRenderViewport(renderer, &shown)) return false;
  // The viewport as seen from the text's corner, with a pixel more on each side for the fraction
  // that the conversion to int loses. For x = 10.5 and a width of 800, a left edge of -11 gives a
  // right edge of 791, while 789.5 is needed. The sums are 64-bit, so saturated values can't
  // overflow.
  const AtlasView view(SaturateToInt<int>(-x) - int64_t(1), SaturateToInt<int>(-y) - int64_t(1), shown.w + int64_t(2),
                       shown.h + int64_t(2));
  // It is the renderer's own setting, so it is saved here and put back below.
  VYR_BlendMode mode;  // of lines under and through the text, which have no texture
  if (!VYR_GetRenderDrawBlendMode(renderer, &mode) || !VYR_SetRenderDrawBlendMode(renderer, VYR_BLEND_ALPHA))
    return false;
  const bool drawn = ForEachRun(text, [&](const AtlasRun &run) {
    return Triangles(run, view, x, y).Draw(renderer, run, run.type == TTF_IMAGE_COLOR ? white : color);
  });
  // Restoring comes first in the condition, so it also happens when drawing has failed.
  return VYR_SetRenderDrawBlendMode(renderer, mode) && drawn;
}
