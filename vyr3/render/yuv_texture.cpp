// Video frames in memory: where their planes lie, and how new samples get there. One thread a texture.
#include "yuv_texture.h"

#include <vyr3/cpu.h>

#include <algorithm>
#include <cstring>

#include "base/errors.h"
#include "base/surface.h"
#include "pixels/surface_p.h"
#include "pixels/yuv/yuv.h"

// Keeps a video frame in one block of memory, copies new samples into its planes and converts it
// to RGB. Creation checks the format, allocates the block and lets SetPlanes work out where each
// plane starts; the update functions turn a rectangle of pixels into bytes and rows for each plane
// and leave the copying to CopyPart. Conversion is handed only the first plane and its pitch, so
// it depends on the layout that SetPlanes made. The chroma planes have half the width and height,
// rounded up.
static bool IsUnsupported() { return VYR_SetError("Unsupported YUV format"); }

static void SetPlanes(VYR_SW_YUVTexture *texture, uint8_t *pixels, int pitch) {
  texture->planes[0] = pixels;
  texture->pitches[0] = pitch;
  if (!HasPlanes(texture->format)) return;
  // For 5 x 3 pixels with a pitch of 5, chroma has 3 columns and 2 rows. The second plane starts
  // at byte 15; its pitch is 6 for NV12, which stores pairs, and 3 for IYUV, whose third plane
  // starts at 15 + 6 = 21.
  int columns = (texture->w + 1) / 2, rows = (texture->h + 1) / 2;
  bool pairs = texture->format == VYR_PIXELFORMAT_NV12 || texture->format == VYR_PIXELFORMAT_NV21;
  texture->planes[1] = pixels + size_t(pitch) * size_t(texture->h);
  texture->pitches[1] = pairs ? 2 * columns : columns;
  if (pairs) return;
  texture->planes[2] = texture->planes[1] + size_t(columns) * size_t(rows);
  texture->pitches[2] = columns;
}

VYR_SW_YUVTexture *VYR_SW_CreateYUVTexture(VYR_PixelFormat format, VYR_Colorspace colorspace, int w, int h) {
  bool packed = format == VYR_PIXELFORMAT_YUY2 || format == VYR_PIXELFORMAT_UYVY || format == VYR_PIXELFORMAT_YVYU;
  // P010 has planes but two bytes a sample, while the layout and the copies here count one, so it
  // is refused.
  if (!packed && (!HasPlanes(format) || format == VYR_PIXELFORMAT_P010)) return IsUnsupported(), nullptr;
  size_t size, pitch;
  if (!VYR_CalculateYUVSize(format, w, h, &size, &pitch)) return nullptr;
  auto *texture = AllocateRecord<VYR_SW_YUVTexture>();
  if (!texture) return nullptr;
  *texture = {format, colorspace, w, h};
  // The planes share this one block, and planes[0] is its start, which is why destruction frees
  // that pointer alone.
  void *pixels = VYR_AllocateAligned(VYR_GetSIMDAlignment(), size);
  if (!pixels) {
    VYR_FreeMemory(texture);
    return nullptr;
  }
  SetPlanes(texture, static_cast<uint8_t *>(memset(pixels, 0, size)), int(pitch));
  return texture;
}

void VYR_SW_DestroyYUVTexture(VYR_SW_YUVTexture *texture) {
  if (!texture) return;
  VYR_FreeAligned(texture->planes[0]);
  VYR_FreeMemory(texture);
}

// part counts in bytes across and in rows down.
static void CopyPart(VYR_SW_YUVTexture *texture, int plane, const VYR_Rect &part, const uint8_t *from, int from_pitch) {
  int pitch = texture->pitches[plane], rows = part.h;
  size_t bytes = size_t(part.w);
  uint8_t *to = texture->planes[plane] + ptrdiff_t(part.y) * pitch + part.x;
  // If the rows fill the pitch on both sides, they lie without gaps and one copy does: 480 rows of
  // 640 bytes become a single copy of 307200.
  if (part.w == pitch && from_pitch == pitch) bytes *= size_t(rows), rows = 1;
  for (; rows > 0; --rows, from += from_pitch, to += pitch) memcpy(to, from, bytes);
}

void VYR_SW_UpdateYUVTexturePlanar(VYR_SW_YUVTexture *texture, const VYR_Rect &rect, const uint8_t *y, int y_pitch,
                                   const uint8_t *u, int u_pitch, const uint8_t *v, int v_pitch) {
  // Chroma is halved both ways, with sizes rounded up: {4, 2, 5, 3} becomes {2, 1, 3, 2}.
  VYR_Rect chroma = {rect.x / 2, rect.y / 2, (rect.w + 1) / 2, (rect.h + 1) / 2};
  // IYUV stores U before V and YV12 the other way round; 3 - plane_u is then the plane of V.
  int plane_u = texture->format == VYR_PIXELFORMAT_IYUV ? 1 : 2;
  CopyPart(texture, 0, rect, y, y_pitch);
  CopyPart(texture, plane_u, chroma, u, u_pitch);
  CopyPart(texture, 3 - plane_u, chroma, v, v_pitch);
}

void VYR_SW_UpdateNVTexturePlanar(VYR_SW_YUVTexture *texture, const VYR_Rect &rect, const uint8_t *y, int y_pitch,
                                  const uint8_t *uv, int uv_pitch) {
  CopyPart(texture, 0, rect, y, y_pitch);
  // A pair takes two bytes for two pixels across, so x = 6 and w = 5 give byte 6 and 6 bytes.
  // Pairs are copied as they are, in either order.
  CopyPart(texture, 1, {rect.x / 2 * 2, rect.y / 2, (rect.w + 1) / 2 * 2, (rect.h + 1) / 2}, uv, uv_pitch);
}

bool VYR_SW_UpdateYUVTexture(VYR_SW_YUVTexture *texture, const VYR_Rect &rect, const void *pixels, int pitch) {
  if (!HasPlanes(texture->format)) {  // four bytes hold two pixels
    // Whole groups are copied: x = 6 and w = 5 give byte 12 and 12 bytes.
    CopyPart(texture, 0, {rect.x / 2 * 4, rect.y, (rect.w + 1) / 2 * 4, rect.h}, static_cast<const uint8_t *>(pixels),
             pitch);
    return true;
  }
  const uint8_t *y, *u, *v;
  int y_pitch, uv_pitch;
  if (!GetYUVPlanes(rect.w, rect.h, texture->format, pixels, pitch, &y, &u, &v, &y_pitch, &uv_pitch)) return false;
  // The third plane is null for NV12 and NV21, as creation cleared it and SetPlanes left it so.
  if (texture->planes[2])
    VYR_SW_UpdateYUVTexturePlanar(texture, rect, y, y_pitch, u, uv_pitch, v, uv_pitch);
  else
    VYR_SW_UpdateNVTexturePlanar(texture, rect, y, y_pitch, std::min(u, v), uv_pitch);
  return true;
}

bool VYR_SW_LockYUVTexture(VYR_SW_YUVTexture *texture, void **pixels, int *pitch) {
  if (!HasPlanes(texture->format)) return IsUnsupported();
  *pixels = texture->planes[0];
  *pitch = texture->pitches[0];
  return true;
}

bool VYR_SW_CopyYUVToRGB(const VYR_SW_YUVTexture *texture, const VYR_Rect &rect, VYR_PixelFormat format, int w, int h,
                         void *pixels, int pitch) {
  auto convert = [=](void *to, int to_pitch) {
    return VYR_ConvertPixelsAndColorspace(texture->w, texture->h, texture->format, texture->colorspace, 0,
                                          texture->planes[0], texture->pitches[0], format, VYR_COLORSPACE_SRGB, 0, to,
                                          to_pitch);
  };
  // The whole frame at its own size needs no scaling and is converted straight into the caller's
  // memory.
  if (!rect.x && !rect.y && rect.w == texture->w && rect.h == texture->h && w == rect.w && h == rect.h) {
    return convert(pixels, pitch);
  }
  // Otherwise the whole frame is converted first, however small the part, and the part is then
  // scaled from that copy. The second surface wraps the caller's pixels, so the result lands
  // there.
  OwnedSurface whole(CreateSurface(texture->w, texture->h, format, false));
  OwnedSurface shown(VYR_CreateSurfaceFrom(w, h, format, pixels, pitch));
  return whole && shown && convert(whole->pixels, whole->pitch) &&
         VYR_StretchSurface(whole.Get(), &rect, shown.Get(), nullptr, VYR_SCALEMODE_NEAREST);
}
