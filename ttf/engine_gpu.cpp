// Prepares texts for graphics hardware: textures full of glyphs, and triangles for the application's own pipeline. One
// thread at a time.
#include <cstring>

#include "base/numbers.h"
#include "base/owner.h"
#include "base/surface.h"
#include "engine_atlas.h"

namespace {
// The winding is read when a text's triangles are made; anything but clockwise gives the opposite
// order.
struct GPUEngine : AtlasEngine {
  TTF_Winding winding;
};

// Keeps the neighbour's pixels away when a sampler blends across a glyph's right or lower edge.
constexpr int kPadding = 1;

// A render pass that draws nothing is enough, as its load operation clears the texture, here to
// the zeroed and so transparent clear colour. Without it, the areas that no glyph has filled yet
// would be undefined.
bool Clear(VYR_GPUDevice *device, VYR_GPUTexture *texture) {
  VYR_GPUColorTargetInfo target = {};
  target.texture = texture;
  target.load_op = VYR_GPU_LOADOP_CLEAR;
  target.store_op = VYR_GPU_STOREOP_STORE;
  VYR_GPUCommandBuffer *commands = VYR_AcquireGPUCommandBuffer(device);
  VYR_GPURenderPass *pass = commands ? VYR_BeginGPURenderPass(commands, &target, 1, nullptr) : nullptr;
  if (pass) VYR_EndGPURenderPass(pass);
  // Once acquired, the command buffer is submitted even if there was no pass; the pass is tested
  // last so that this isn't skipped.
  return commands && VYR_SubmitGPUCommandBuffer(commands) && pass;
}

void *CreatePage(void *owner, int width, int height) {
  auto *device = static_cast<VYR_GPUDevice *>(owner);
  VYR_GPUTextureCreateInfo info = {};
  info.format = VYR_GPU_TEXTUREFORMAT_BGRA8;
  // Drawing texts needs only the sampler; the colour target is for Clear.
  info.usage = VYR_GPU_TEXTUREUSAGE_SAMPLER | VYR_GPU_TEXTUREUSAGE_COLOR_TARGET;
  info.width = uint32_t(width);
  info.height = uint32_t(height);
  info.layer_count_or_depth = info.num_levels = 1;
  VYR_GPUTexture *texture = VYR_CreateGPUTexture(device, &info);
  // Returns either null, with the error of the failed creation, or a cleared texture.
  if (!texture || Clear(device, texture)) return texture;
  VYR_ReleaseGPUTexture(device, texture);
  return nullptr;
}
void DestroyPage(void *device, void *page) {
  VYR_ReleaseGPUTexture(static_cast<VYR_GPUDevice *>(device), static_cast<VYR_GPUTexture *>(page));
}

// The pixels as bytes B, G, R, A, and the padding, where an older glyph may have been.
void FillUpload(uint8_t *to, const VYR_Surface &image) {
  for (int y = 0; y < image.h; ++y) {
    for (int x = 0; x < image.w; ++x, to += 4) {
      uint32_t pixel;
      memcpy(&pixel, RowOf(&image, y) + x * 4, 4);
      // Shifting gives the same bytes on any processor: 0x80FF2010 becomes 10, 20, FF, 80, which
      // is the order of the page's BGRA8 format.
      for (int i = 0; i < 4; ++i) to[i] = uint8_t(pixel >> (8 * i));
    }
    memset(to, 0, 4 * kPadding);
    to += 4 * kPadding;
  }
  // The rows below the image, as wide as the image and its right padding together. The buffer has
  // no gaps between rows, whatever the surface's pitch.
  memset(to, 0, size_t(image.w + kPadding) * 4 * kPadding);
}

// Place is the image alone, and the copy adds the padding: an image of 10x12 is sent as 11x13
// pixels, 572 bytes. FindRoom reserved that much, so no other glyph is touched.
bool Upload(void *owner, void *page, const VYR_Rect &place, VYR_Surface *image) {
  auto *device = static_cast<VYR_GPUDevice *>(owner);
  const uint32_t w = uint32_t(place.w + kPadding), h = uint32_t(place.h + kPadding);
  VYR_GPUTransferBufferCreateInfo info = {};
  if (!CheckedMultiply(w * 4, h, &info.size)) return VYR_SetError("update size overflow");
  VYR_GPUTransferBuffer *buffer = VYR_CreateGPUTransferBuffer(device, &info);
  if (!buffer) return false;
  auto *to = static_cast<uint8_t *>(VYR_MapGPUTransferBuffer(device, buffer, false));
  if (to) {
    SurfaceLock lock(image);
    FillUpload(to, *image);
    VYR_UnmapGPUTransferBuffer(device, buffer);
  }
  // After a failed step the later ones are skipped by null checks, so that the transfer buffer is
  // released on a single path.
  VYR_GPUCommandBuffer *commands = to ? VYR_AcquireGPUCommandBuffer(device) : nullptr;
  VYR_GPUCopyPass *pass = commands ? VYR_BeginGPUCopyPass(commands) : nullptr;
  if (pass) {
    const VYR_GPUTextureTransferInfo source = {buffer, 0, w, h};
    const VYR_GPUTextureRegion destination = {
        static_cast<VYR_GPUTexture *>(page), 0, 0, uint32_t(place.x), uint32_t(place.y), 0, w, h, 1};
    VYR_UploadToGPUTexture(pass, &source, &destination, false);
    VYR_EndGPUCopyPass(pass);
  }
  VYR_ReleaseGPUTransferBuffer(device, buffer);  // it stays until the upload is done
  // As in Clear, the command buffer is submitted before the missing pass counts as a failure.
  return commands && VYR_SubmitGPUCommandBuffer(commands) && pass;
}
// No larger images: MakeSequences divides by the engine's size for all pages, so each has to be a
// square of that size.
constexpr AtlasTextures kTextures = {CreatePage, DestroyPage, Upload, kPadding, false};

// Goes round the rectangle, so that corners 0 and 2 are opposite. MakeSequences relies on this for
// its two triangles.
void SetCorners(VYR_FPoint *corners, float x, float y, float w, float h) {
  corners[0] = {x, y};
  corners[1] = {x + w, y};
  corners[2] = {x + w, y + h};
  corners[3] = {x, y + h};
}

void SetQuad(const AtlasQuad &quad, float size, VYR_FPoint *xy, VYR_FPoint *uv) {
  const VYR_Rect &place = quad.place, &source = quad.source;
  // Positions are given with y pointing up, so y and height are negated at the end. A line at y =
  // 10 with height 1 first becomes 9 and 3, centred as before, and then reaches from -9 to -12.
  float y = float(place.y), h = float(place.h);
  if (quad.glyph) {
    SetCorners(uv, float(source.x) / size, float(source.y) / size, float(source.w) / size, float(source.h) / size);
  } else {
    SetCorners(uv, 0, 0, 1, 1);
    if (h < 3) y -= (3 - h) / 2, h = 3;  // thinner lines can fall between the pixels of a scaled text
  }
  SetCorners(xy, float(place.x), -y, float(place.w), -h);
}

// All sequences and what they point to, in one block.
bool MakeSequences(const GPUEngine &engine, const TTF_Text *text) {
  auto *made = static_cast<AtlasText *>(text->internal->engine_text);
  size_t runs = 0, corners = size_t(made->count) * 4, size, more;
  // The count is also the answer to ForEachRun; it is never zero after the increment, so the walk
  // goes on to the end.
  ForEachRun(text, [&](const AtlasRun &) { return ++runs; });
  // Drawing stays null for a text with nothing to show, and that is a success.
  if (!runs) return true;
  // Per corner there are two points and a quarter of the rectangle's six indices. With 4-byte
  // floats and ints that is 22 bytes, or 88 for a rectangle.
  if (!CheckedMultiply(runs, sizeof(TTF_GPUDrawSequence), &size) ||
      !CheckedMultiply(corners, 2 * sizeof(VYR_FPoint) + 6 * sizeof(int) / 4, &more) ||
      !CheckedAdd(size, more, &size)) {
    return VYR_SetOutOfMemoryError();
  }
  auto *sequence = static_cast<TTF_GPUDrawSequence *>(made->drawing = VYR_AllocateMemory(size));
  if (!sequence) return false;
  // The sequences lie in front because their pointers need the strictest alignment; floats and
  // ints can follow without gaps. The block belongs to the text's record, and FreeText frees it.
  auto *xy = reinterpret_cast<VYR_FPoint *>(sequence + runs), *uv = xy + corners;
  auto *indices = reinterpret_cast<int *>(uv + corners);
  return ForEachRun(text, [&](const AtlasRun &run) {
    *sequence = {run.page ? static_cast<VYR_GPUTexture *>(run.page->texture) : nullptr,
                 xy,
                 uv,
                 run.count * 4,
                 indices,
                 run.count * 6,
                 run.type,
                 --runs ? sequence + 1 : nullptr};
    // Indices start at 0 again in each run, since its sequence points to its own first corner. The
    // second rectangle gets 4, 5, 6, 4, 6, 7 clockwise and 4, 6, 5, 4, 7, 6 otherwise.
    for (int i = 0; i < run.count; ++i, xy += 4, uv += 4) {
      SetQuad(run.quads[i], float(engine.size), xy, uv);
      const bool clockwise = engine.winding == TTF_WINDING_CLOCKWISE;
      for (int corner : {0, clockwise ? 1 : 2, clockwise ? 2 : 1, 0, clockwise ? 2 : 3, clockwise ? 3 : 2})
        *indices++ = i * 4 + corner;
    }
    ++sequence;
    return true;
  });
}

bool CreateText(void *userdata, TTF_Text *text) {
  // Userdata was stored as an AtlasEngine pointer, so it has to become one again before the cast
  // to the derived type.
  auto *engine = static_cast<GPUEngine *>(static_cast<AtlasEngine *>(userdata));
  if (!CreateAtlasText(engine, text)) return false;
  if (MakeSequences(*engine, text)) return true;
  // Gives the glyphs back and takes the text out of the engine's list. Then engine_text is
  // cleared, as it would point to freed memory.
  DestroyAtlasText(engine, text);
  text->internal->engine_text = nullptr;
  return false;
}

// Also for an engine whose start failed. The textures go while the device is still known, and the
// memory last.
void Destroy(GPUEngine *engine) {
  EndAtlasEngine(engine);
  VYR_FreeMemory(engine);
}

GPUEngine *EngineOf(const TTF_TextEngine *engine) {
  return static_cast<GPUEngine *>(AtlasEngineOf(const_cast<TTF_TextEngine *>(engine), CreateText));
}
}  // namespace

TTF_TextEngine *TTF_CreateGPUTextEngine(VYR_GPUDevice *device) {
  VYR_PropertiesID props = VYR_CreateProperties();
  if (!props) return VYR_SetError("Failed to create GPU text engine."), nullptr;
  VYR_SetPointerProperty(props, TTF_PROP_GPU_TEXT_ENGINE_DEVICE_POINTER, device);
  TTF_TextEngine *engine = TTF_CreateGPUTextEngineWithProperties(props);
  VYR_DestroyProperties(props);
  return engine;
}

TTF_TextEngine *TTF_CreateGPUTextEngineWithProperties(VYR_PropertiesID props) {
  void *device = VYR_GetPointerProperty(props, TTF_PROP_GPU_TEXT_ENGINE_DEVICE_POINTER, nullptr);
  if (!device) return VYR_SetError("Failed to create GPU text engine: Invalid device."), nullptr;
  int64_t size = VYR_GetNumberProperty(props, TTF_PROP_GPU_TEXT_ENGINE_ATLAS_TEXTURE_SIZE_NUMBER, 1024);
  // The upper limit keeps the conversion to int below from changing the value.
  if (size < 4 || size > INT32_MAX)
    return VYR_SetError("Failed to create GPU text engine: Invalid texture atlas size."), nullptr;
  auto *engine = AllocateRecord<GPUEngine>();
  if (!engine) return nullptr;
  if (!StartAtlasEngine(engine, CreateText, &kTextures, device, int(size))) return Destroy(engine), nullptr;
  return &engine->engine;
}

// Null means an error or a text with nothing to draw. The sequences belong to the text and are
// gone once it is updated after a change or destroyed.
TTF_GPUDrawSequence *TTF_GetGPUTextDrawData(TTF_Text *text) {
  if (!UpdateAtlasText(text, CreateText)) return nullptr;
  auto *made = static_cast<AtlasText *>(text->internal->engine_text);
  return made ? static_cast<TTF_GPUDrawSequence *>(made->drawing) : nullptr;
}

void TTF_DestroyGPUTextEngine(TTF_TextEngine *engine) {
  if (GPUEngine *ours = EngineOf(engine)) Destroy(ours);
}

// Holds for texts prepared from now on; finished sequences keep the order they were made with.
void TTF_SetGPUTextEngineWinding(TTF_TextEngine *engine, TTF_Winding winding) {
  GPUEngine *ours = EngineOf(engine);
  if (!ours)
    InvalidParameter("engine");
  else if (winding == TTF_WINDING_INVALID)
    InvalidParameter("winding");
  else
    ours->winding = winding;
}
TTF_Winding TTF_GetGPUTextEngineWinding(const TTF_TextEngine *engine) {
  const GPUEngine *ours = EngineOf(engine);
  return ours ? ours->winding : (InvalidParameter("engine"), TTF_WINDING_INVALID);
}
