// Textures are surfaces in main memory; video frames keep their own format, too. One thread a renderer.
#include "base/owner.h"
#include "overlay_p.h"
#include "pixels/yuv/yuv.h"

static bool IsPending(VYR_Renderer *renderer, const RenderTexture *texture) {
  return DataOf(renderer)->pending.texture == texture;
}

// Before the pixels change: the frame still shows the old ones.
static VYR_OverlayTexture *BeginChange(VYR_Renderer *renderer, RenderTexture *texture) {
  if (IsPending(renderer, texture)) OVL_FlushPending(DataOf(renderer));
  // The number now differs from converted_generation, which makes OVL_GetTextureSurface convert a
  // video frame again.
  ++DataOf(texture)->generation;
  return DataOf(texture);
}

// On failure the record stays in texture->internal with what it has so far; nothing is freed here.
bool OVL_CreateTexture(VYR_Renderer *, RenderTexture *texture, VYR_PropertiesID) {
  auto *data = AllocateRecord<VYR_OverlayTexture>();
  texture->internal = data;
  if (!data) return false;
  bool video = IsFourCC(texture->format);
  if (video && !(data->yuv = VYR_SW_CreateYUVTexture(texture->format, texture->colorspace, texture->w, texture->h)))
    return false;
  // For video this surface only receives the converted frame, while for other formats it holds the
  // texture's own pixels.
  data->surface = VYR_CreateSurface(texture->w, texture->h, video ? VYR_PIXELFORMAT_RGB565 : texture->format);
  data->generation = 1;
  return data->surface && VYR_SetSurfaceBlendMode(data->surface, texture->blendMode);
}

void OVL_DestroyTexture(VYR_Renderer *renderer, RenderTexture *texture) {
  VYR_OverlayData *data = DataOf(renderer);
  VYR_OverlayTexture *record = DataOf(texture);
  // The flush comes first, while the surface that the pending drawing refers to still exists. The
  // pointers are cleared before the check for a record, so this also works for a texture that
  // never got one.
  if (IsPending(renderer, texture)) OVL_FlushPending(data);
  if (data->direct_texture == texture) data->direct_texture = nullptr;
  if (data->direct_update_texture == texture) data->direct_update_texture = nullptr;
  if (!record) return;
  if (data->target == record) data->target = nullptr;
  VYR_DestroySurface(record->surface);
  VYR_SW_DestroyYUVTexture(record->yuv);
  VYR_FreeMemory(record);
  texture->internal = nullptr;
}

// Converts video as late as possible, so several updates between two calls cost one conversion:
// from generation 1, two updates lead to 3, and a single conversion catches up. If both tries
// fail, converted_generation stays behind, the surface is returned all the same, and the next call
// tries again.
VYR_Surface *OVL_GetTextureSurface(RenderTexture *texture) {
  VYR_OverlayTexture *data = DataOf(texture);
  VYR_Surface *surface = data->surface;
  if (data->yuv && data->converted_generation != data->generation) {
    auto convert = [&](VYR_Colorspace colorspace) {
      // The colour space is changed in a copy of the record, so that the second try leaves the
      // texture's own as it was.
      VYR_SW_YUVTexture frame = *data->yuv;
      frame.colorspace = colorspace;
      return VYR_SW_CopyYUVToRGB(&frame, {0, 0, texture->w, texture->h}, surface->format, surface->w, surface->h,
                                 surface->pixels, surface->pitch);
    };
    // Colour spaces that can't be converted are taken for the one that layers show.
    if (convert(texture->colorspace) || convert(VYR_COLORSPACE_BT601_LIMITED))
      data->converted_generation = data->generation;
  }
  return surface;
}

// The rectangle's corner must not be negative, as the casts to size_t would wrap. They also keep
// the products from overflowing an int. With a pitch of 64 and 4 bytes a pixel, x = 3 and y = 2
// lie at 2 * 64 + 3 * 4 = 140.
static uint8_t *PixelsAt(VYR_Surface *surface, const VYR_Rect &rect) {
  return static_cast<uint8_t *>(surface->pixels) + size_t(rect.y) * size_t(surface->pitch) +
         size_t(rect.x) * size_t(BytesOf(surface->format));
}

// OVL_UpdateDirectYUV is given no rectangle, so only whole frames may go there.
static bool IsWhole(const RenderTexture *texture, const VYR_Rect &rect) {
  return SameRect(rect, {0, 0, texture->w, texture->h});
}

bool OVL_UpdateTexture(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, const void *pixels,
                       int pitch) {
  VYR_OverlayTexture *data = BeginChange(renderer, texture);
  if (!data->yuv) {
    CopyPixelRows(pixels, pitch, PixelsAt(data->surface, *rect), data->surface->pitch,
                  size_t(rect->w) * size_t(BytesOf(data->surface->format)), rect->h);
    return true;
  }
  const uint8_t *y, *u, *v;
  int y_pitch, uv_pitch;
  bool planes = texture->format == VYR_PIXELFORMAT_IYUV || texture->format == VYR_PIXELFORMAT_YV12;
  // The order matters: GetYUVPlanes fills in the plane pointers and pitches that
  // OVL_UpdateDirectYUV then reads. When a step says no, the frame goes to data->yuv below.
  if (planes && IsWhole(texture, *rect) &&
      GetYUVPlanes(rect->w, rect->h, texture->format, pixels, pitch, &y, &u, &v, &y_pitch, &uv_pitch) &&
      OVL_UpdateDirectYUV(DataOf(renderer), texture, y, y_pitch, u, uv_pitch, v, uv_pitch)) {
    return true;
  }
  return VYR_SW_UpdateYUVTexture(data->yuv, *rect, pixels, pitch);
}

bool OVL_UpdateTextureYUV(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, const uint8_t *y,
                          int y_pitch, const uint8_t *u, int u_pitch, const uint8_t *v, int v_pitch) {
  VYR_OverlayTexture *data = BeginChange(renderer, texture);
  if (!IsWhole(texture, *rect) || !OVL_UpdateDirectYUV(DataOf(renderer), texture, y, y_pitch, u, u_pitch, v, v_pitch)) {
    VYR_SW_UpdateYUVTexturePlanar(data->yuv, *rect, y, y_pitch, u, u_pitch, v, v_pitch);
  }
  return true;
}

bool OVL_UpdateTextureNV(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, const uint8_t *y,
                         int y_pitch, const uint8_t *uv, int uv_pitch) {
  VYR_SW_UpdateNVTexturePlanar(BeginChange(renderer, texture)->yuv, *rect, y, y_pitch, uv, uv_pitch);
  return true;
}

// The generation rises here, before the caller writes through the pointer. For video, rect plays
// no part and VYR_SW_LockYUVTexture sets both results.
bool OVL_LockTexture(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, void **pixels, int *pitch) {
  VYR_OverlayTexture *data = BeginChange(renderer, texture);
  if (data->yuv) return VYR_SW_LockYUVTexture(data->yuv, pixels, pitch);
  *pixels = PixelsAt(data->surface, *rect);
  *pitch = data->surface->pitch;
  return true;
}

bool OVL_SetRenderTarget(VYR_Renderer *renderer, RenderTexture *texture) {
  // A texture that is still waiting to be drawn must be flushed before new drawing changes its
  // pixels.
  if (texture && IsPending(renderer, texture)) OVL_FlushPending(DataOf(renderer));
  DataOf(renderer)->target = texture ? DataOf(texture) : nullptr;
  return true;
}

static VYR_Surface *ReadTarget(VYR_Surface *surface, const VYR_Rect &rect) {
  // Subtracting from the surface's size, once x and y are known not to be negative, avoids the
  // overflow that rect.x + rect.w could have. At x = 90 in a width of 100, up to 10 pixels fit.
  if (rect.x < 0 || rect.y < 0 || rect.w > surface->w - rect.x || rect.h > surface->h - rect.y)
    return VYR_SetError("Tried to read outside of surface bounds"), nullptr;
  return VYR_DuplicatePixels(rect.w, rect.h, surface->format, VYR_COLORSPACE_SRGB, PixelsAt(surface, rect),
                             surface->pitch);
}

// The window's pixels as they will be enlarged from the composition.
VYR_Surface *OVL_RenderReadPixels(VYR_Renderer *renderer, const VYR_Rect *rect) {
  VYR_OverlayData *data = DataOf(renderer);
  if (data->target) return ReadTarget(data->target->surface, *rect);
  const VYR_Surface *composition = OVL_UpdateComposition(renderer);
  if (!composition) return nullptr;
  // What is still pending has to be drawn before the pixels are read below.
  OVL_FlushPending(data);
  VYR_Surface *picture = VYR_CreateSurface(rect->w, rect->h, VYR_PIXELFORMAT_ARGB8888);
  if (!picture) return nullptr;
  const VYR_Rect &area = data->composition_area;
  // Scales the middle of a window pixel: with a start of 10 and a scale of 0.5, pixel 13 gives 3.5
  // * 0.5 = 1.75, so 1. Pixels before the start need their own case, because int() rounds towards
  // zero and would turn pixel 9, at -0.25, into column 0.
  auto place = [](int pixel, int start, float scale) {
    return pixel < start ? -1 : int((float(pixel - start) + 0.5f) * scale);
  };
  for (int y = 0; y < rect->h; ++y) {
    auto *to =
        reinterpret_cast<uint32_t *>(static_cast<uint8_t *>(picture->pixels) + size_t(y) * size_t(picture->pitch));
    int row = place(rect->y + y, area.y, data->composition_scale.y);
    bool outside = row < 0 || row >= composition->h;
    // Row 0 only keeps the pointer inside the composition when the row is outside; column is then
    // -1 and nothing is read from it.
    auto *from = reinterpret_cast<const uint32_t *>(static_cast<const uint8_t *>(composition->pixels) +
                                                    size_t(outside ? 0 : row) * size_t(composition->pitch));
    for (int x = 0; x < rect->w; ++x) {
      int column = outside ? -1 : place(rect->x + x, area.x, data->composition_scale.x);
      // Words are copied unchanged, so the composition must have the picture's 32-bit layout.
      // Around its area the window shows the clear colour.
      to[x] = column < 0 || column >= composition->w ? Opaque(data->clear_color) : from[column];
    }
  }
  return picture;
}
