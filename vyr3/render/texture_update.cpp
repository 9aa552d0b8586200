// New pixels for textures. Those that the driver can't hold as they are go to a staging area, and from there or
// straight to the companion. One thread a renderer.
#include <algorithm>

#include "base/owner.h"
#include "pixels/format_p.h"
#include "pixels/surface_p.h"
#include "pixels/yuv/yuv.h"
#include "render_p.h"
#include "yuv_texture.h"

// Brings new pixels into textures, by copying a caller's block or by lending memory through a
// lock. A texture without a companion goes to the driver. Otherwise the pixels pass through yuv
// planes, an indexed palette_surface or plain staging memory, or are converted directly from the
// caller's block into the native companion. Updates clip their rectangle and move the source
// pointer to match, while VYR_LockTexture refuses one that reaches outside. With a companion, what
// was written under a lock takes effect in VYR_UnlockTexture, which follows the same choice of
// staging area as the lock.
static VYR_Rect WholeOf(const RenderTexture *texture) { return {0, 0, texture->w, texture->h}; }

// The part of rect that the texture has; false when there is none.
static bool Clip(const RenderTexture *texture, const VYR_Rect &rect, VYR_Rect *area) {
  auto clip = [](int start, int size, int limit, int *clipped_start, int *clipped_size) {
    // 64 bits, because start + size may exceed an int. With a limit of 100, start -3 and size 10
    // become 0 and 7; start 120 ends at 100, which gives a size of 0 and false.
    int64_t end = std::min<int64_t>(int64_t(start) + size, limit);
    *clipped_start = std::max(start, 0);
    *clipped_size = int(std::max<int64_t>(end - *clipped_start, 0));
    return *clipped_size > 0;
  };
  bool columns = clip(rect.x, rect.w, texture->w, &area->x, &area->w);
  // The rows are clipped even when no column is left, so area is always filled in:
  // VYR_LockTextureToSurface uses it without looking at the result.
  return clip(rect.y, rect.h, texture->h, &area->y, &area->h) && columns;
}

// The planes of video follow one another, so that a part of them has no place of its own.
static bool CanLock(const RenderTexture *texture, const VYR_Rect &area) {
  return !HasPlanes(texture->format) || (area.w == texture->w && area.h == texture->h);
}

// Where the pixel (x, y) lies. Two of packed video share four bytes; a compressed frame can only be taken whole.
static ptrdiff_t OffsetOf(VYR_PixelFormat format, int x, int y, int pitch) {
  if (format == VYR_PIXELFORMAT_MJPG) return 0;
  ptrdiff_t row = ptrdiff_t(y) * pitch, bytes = BytesOf(format);
  // An odd x goes back to the start of its pair: in packed video x = 5 becomes 4, which is 8 bytes
  // into the row.
  return row + (IsFourCC(format) ? x / 2 * 2 : x) * bytes;
}

// ---- To the companion

// fill(pixels, pitch) writes the area: straight into the companion if it can be locked, else into a block that the
// companion is updated from. Bytes that mean nothing may stay as they were.
template <class Fill>
static bool FillCompanion(RenderTexture *texture, const VYR_Rect &area, Fill fill) {
  // The memory that fill gets begins with the area's first pixel, not with the texture's.
  RenderTexture *native = texture->native;
  if (native->access == VYR_TEXTUREACCESS_STREAMING && CanLock(native, area)) {
    void *pixels;
    int pitch;
    if (!VYR_LockTexture(native, &area, &pixels, &pitch)) return false;
    bool filled = fill(pixels, pitch);
    // The lock must end even when fill failed, or the companion would stay locked.
    VYR_UnlockTexture(native);
    return filled;
  }
  size_t size, pitch;
  // Size and pitch follow the companion's format, since fill writes pixels that are already
  // converted.
  if (!VYR_CalculateSurfaceSize(native->format, area.w, area.h, &size, &pitch, false)) return false;
  OwnedMemory<uint8_t> block(static_cast<uint8_t *>(VYR_AllocateZeroedMemory(1, size)));
  return block && fill(block.Get(), int(pitch)) && VYR_UpdateTexture(native, &area, block.Get(), int(pitch));
}

// from points to the first pixel of the area, and the caller has already added any offset.
static bool ConvertToCompanion(RenderTexture *texture, const VYR_Rect &area, const void *from, int from_pitch) {
  return FillCompanion(texture, area, [&](void *to, int to_pitch) {
    return VYR_ConvertPixelsAndColorspace(area.w, area.h, texture->format, texture->colorspace, 0, from, from_pitch,
                                          texture->native->format, texture->native->colorspace, 0, to, to_pitch);
  });
}

// Converts the whole frame from the yuv planes, however small the part that changed.
static bool ShowFrame(RenderTexture *texture) {
  VYR_Rect whole = WholeOf(texture);
  return FillCompanion(texture, whole, [&](void *to, int pitch) {
    return VYR_SW_CopyYUVToRGB(texture->yuv, whole, texture->native->format, whole.w, whole.h, to, pitch);
  });
}

// ---- Updates

// Their colours are looked up when the texture is drawn.
static void AddNewIndexes(RenderTexture *texture, const VYR_Rect &area) {
  // One rectangle gathers all changes until the next drawing, so it may cover more than was
  // written: 10 x 10 at (0, 0) and 10 x 10 at (50, 50) become 60 x 60.
  VYR_GetRectUnion(&texture->new_indexes, &area, &texture->new_indexes);
}

// Where the planes of a block begin depends on its height: they are found before it is clipped.
static bool UpdateByPlanes(RenderTexture *texture, const VYR_Rect &rect, const void *pixels, int pitch) {
  const uint8_t *y, *u, *v;
  int y_pitch, uv_pitch;
  if (!GetYUVPlanes(rect.w, rect.h, texture->format, pixels, pitch, &y, &u, &v, &y_pitch, &uv_pitch)) return false;
  if (texture->format == VYR_PIXELFORMAT_YV12 || texture->format == VYR_PIXELFORMAT_IYUV) {
    // The unclipped rect goes on, and the called function clips it again, this time moving each
    // plane by itself.
    return VYR_UpdateYUVTexture(texture, &rect, y, y_pitch, u, uv_pitch, v, uv_pitch);
  }
  // The two kinds of colour samples alternate in one plane, which begins at whichever comes first:
  // u or v, depending on the format.
  return VYR_UpdateNVTexture(texture, &rect, y, y_pitch, std::min(u, v), uv_pitch);
}

bool VYR_UpdateTexture(VYR_Texture *handle, const VYR_Rect *rect, const void *pixels, int pitch) {
  if (!CheckTexture(handle)) return false;
  if (!pixels) return InvalidParameter("pixels");
  if (!pitch) return InvalidParameter("pitch");
  RenderTexture *texture = Inside(handle);
  VYR_Rect given = rect ? *rect : WholeOf(texture), area;
  // A rectangle wholly outside the texture is no error: there is nothing to do.
  if (!Clip(texture, given, &area)) return true;
  // One pointer is enough for planes only while nothing is cut off. A clipped block needs an
  // offset for each plane.
  if (HasPlanes(texture->format) && (area.w != given.w || area.h != given.h)) {
    return UpdateByPlanes(texture, given, pixels, pitch);
  }
  // Skips what was clipped at the left and top: with given.x = -3 the area starts at 0, and the
  // source three pixels further on.
  auto *from =
      static_cast<const uint8_t *>(pixels) + OffsetOf(texture->format, area.x - given.x, area.y - given.y, pitch);
  if (texture->yuv) return VYR_SW_UpdateYUVTexture(texture->yuv, area, from, pitch) && ShowFrame(texture);
  if (VYR_Surface *indexes = texture->palette_surface) {
    // Only indexes are stored here. VYR_UpdateTexturePalette gives them their colours and empties
    // new_indexes.
    AddNewIndexes(texture, area);
    auto *to = static_cast<uint8_t *>(indexes->pixels) + OffsetOf(texture->format, area.x, area.y, indexes->pitch);
    return VYR_ConvertPixels(area.w, area.h, texture->format, from, pitch, texture->format, to, indexes->pitch);
  }
  if (texture->native) return ConvertToCompanion(texture, area, from, pitch);
  VYR_Renderer *renderer = texture->renderer;
  // Drawings that are still queued must show the old pixels, so they are finished before the
  // driver overwrites them.
  return FinishCommandsOf(renderer, texture->last_command_generation) &&
         renderer->ops.update_texture(renderer, texture, &area, from, pitch);
}

static bool CheckPlane(const uint8_t *plane, int pitch, const char *plane_name, const char *pitch_name) {
  // Only a zero pitch is refused; a negative one passes.
  return plane ? pitch || InvalidParameter(pitch_name) : InvalidParameter(plane_name);
}

bool VYR_UpdateYUVTexture(VYR_Texture *handle, const VYR_Rect *rect, const uint8_t *y_plane, int y_pitch,
                          const uint8_t *u_plane, int u_pitch, const uint8_t *v_plane, int v_pitch) {
  if (!CheckTexture(handle) || !CheckPlane(y_plane, y_pitch, "Yplane", "Ypitch") ||
      !CheckPlane(u_plane, u_pitch, "Uplane", "Upitch") || !CheckPlane(v_plane, v_pitch, "Vplane", "Vpitch")) {
    return false;
  }
  RenderTexture *texture = Inside(handle);
  if (texture->format != VYR_PIXELFORMAT_YV12 && texture->format != VYR_PIXELFORMAT_IYUV) {
    return VYR_SetError("Texture format must be YV12 or IYUV");
  }
  VYR_Rect given = rect ? *rect : WholeOf(texture), area;
  if (!Clip(texture, given, &area)) return true;
  int x = area.x - given.x, y = area.y - given.y;
  // The colour planes have half the columns and rows. If 5 columns and 3 rows were cut off, y
  // moves by 3 rows and 5 bytes, u and v by 1 row and 2 bytes.
  y_plane += ptrdiff_t(y) * y_pitch + x;
  u_plane += ptrdiff_t(y / 2) * u_pitch + x / 2;
  v_plane += ptrdiff_t(y / 2) * v_pitch + x / 2;
  if (texture->yuv) {
    VYR_SW_UpdateYUVTexturePlanar(texture->yuv, area, y_plane, y_pitch, u_plane, u_pitch, v_plane, v_pitch);
    // The planes alone aren't drawn: the companion has to be made anew from them.
    return ShowFrame(texture);
  }
  VYR_Renderer *renderer = texture->renderer;
  return FinishCommandsOf(renderer, texture->last_command_generation) &&
         renderer->ops.update_texture_yuv(renderer, texture, &area, y_plane, y_pitch, u_plane, u_pitch, v_plane,
                                          v_pitch);
}

bool VYR_UpdateNVTexture(VYR_Texture *handle, const VYR_Rect *rect, const uint8_t *y_plane, int y_pitch,
                         const uint8_t *uv_plane, int uv_pitch) {
  if (!CheckTexture(handle) || !CheckPlane(y_plane, y_pitch, "Yplane", "Ypitch") ||
      !CheckPlane(uv_plane, uv_pitch, "UVplane", "UVpitch")) {
    return false;
  }
  RenderTexture *texture = Inside(handle);
  bool wide = texture->format == VYR_PIXELFORMAT_P010;  // two bytes a sample
  if (!wide && texture->format != VYR_PIXELFORMAT_NV12 && texture->format != VYR_PIXELFORMAT_NV21) {
    return VYR_SetError("Texture format must be NV12, NV21, or P010");
  }
  VYR_Rect given = rect ? *rect : WholeOf(texture), area;
  if (!Clip(texture, given, &area)) return true;
  int x = area.x - given.x, y = area.y - given.y;
  // Pitches count bytes, but x counts samples, so P010 doubles the step. For x = 5 the y plane
  // moves by 5 bytes, or 10 in P010; the colour plane moves by whole pairs, 4 bytes or 8.
  y_plane += ptrdiff_t(y) * y_pitch + (x << wide);
  uv_plane += ptrdiff_t(y / 2) * uv_pitch + (x / 2 * 2 << wide);
  if (texture->yuv) {
    VYR_SW_UpdateNVTexturePlanar(texture->yuv, area, y_plane, y_pitch, uv_plane, uv_pitch);
    return ShowFrame(texture);
  }
  VYR_Renderer *renderer = texture->renderer;
  return FinishCommandsOf(renderer, texture->last_command_generation) &&
         renderer->ops.update_texture_nv(renderer, texture, &area, y_plane, y_pitch, uv_plane, uv_pitch);
}

// ---- Locks

bool VYR_LockTexture(VYR_Texture *handle, const VYR_Rect *rect, void **pixels, int *pitch) {
  if (!CheckTexture(handle)) return false;
  RenderTexture *texture = Inside(handle);
  if (texture->access != VYR_TEXTUREACCESS_STREAMING)
    return VYR_SetError("VYR_LockTexture(): texture must be streaming");
  VYR_Rect area = rect ? *rect : WholeOf(texture);
  // Comparing with what is left beside x avoids a sum that could overflow, and is sound because x
  // is known not to be negative by then. In a texture 100 wide, x = 90 leaves room for 10, so a
  // width of 20 is refused.
  if (area.x < 0 || area.y < 0 || area.w < 0 || area.h < 0 || area.w > texture->w - area.x ||
      area.h > texture->h - area.y) {
    return InvalidParameter("rect");
  }
  if (!CanLock(texture, area)) {
    return VYR_SetError("YV12, IYUV, NV12, NV21 textures only support full surface locks");
  }
  // locked_rect isn't needed on this way: unlocking converts the whole frame.
  if (texture->yuv) return VYR_SW_LockYUVTexture(texture->yuv, pixels, pitch);
  VYR_Renderer *renderer = texture->renderer;
  if (!texture->native) {
    // The caller will write into memory of the driver's choosing, so queued drawings have to be
    // done with it first.
    return FinishCommandsOf(renderer, texture->last_command_generation) &&
           renderer->ops.lock_texture(renderer, texture, &area, pixels, pitch);
  }
  // An indexed texture lends its palette_surface, others with a companion their plain staging
  // memory.
  VYR_Surface *indexes = texture->palette_surface;
  void *staging = indexes ? indexes->pixels : texture->pixels;
  if (!staging) return NotSupported();  // a compressed frame has no size that could be given
  *pitch = indexes ? indexes->pitch : texture->pitch;
  *pixels = static_cast<uint8_t *>(staging) + OffsetOf(texture->format, area.x, area.y, *pitch);
  // Unlocking has no rectangle of its own and relies on this one to know what changed.
  texture->locked_rect = area;
  return true;
}

void VYR_UnlockTexture(VYR_Texture *handle) {
  if (!CheckTexture(handle)) return;
  RenderTexture *texture = Inside(handle);
  if (texture->access != VYR_TEXTUREACCESS_STREAMING) return;
  const VYR_Rect &area = texture->locked_rect;
  // The order of these cases has to match VYR_LockTexture, or the wrong memory would be passed on.
  if (!texture->native) {
    texture->renderer->ops.unlock_texture(texture->renderer, texture);
  } else if (texture->yuv) {
    ShowFrame(texture);
  } else if (texture->palette_surface) {
    AddNewIndexes(texture, area);
  } else if (texture->pixels) {
    // The same address that the lock handed out.
    auto *from = static_cast<uint8_t *>(texture->pixels) + OffsetOf(texture->format, area.x, area.y, texture->pitch);
    ConvertToCompanion(texture, area, from, texture->pitch);
  }
  // The surface wraps the lent memory, so it can't outlive the lock.
  VYR_DestroySurface(texture->locked_surface);
  texture->locked_surface = nullptr;
}

bool VYR_LockTextureToSurface(VYR_Texture *handle, const VYR_Rect *rect, VYR_Surface **surface) {
  if (!CheckTexture(handle)) return false;
  if (!surface) return InvalidParameter("surface");
  *surface = nullptr;
  RenderTexture *texture = Inside(handle);
  if (texture->locked_surface) VYR_UnlockTexture(texture);  // or that surface would be lost
  VYR_Rect area = WholeOf(texture);
  void *pixels;
  int pitch;
  // Unlike VYR_LockTexture, this clips a rectangle that reaches outside. If nothing is left, the
  // area has no size.
  if (rect) Clip(texture, *rect, &area);
  if (!VYR_LockTexture(texture, &area, &pixels, &pitch)) return false;
  // The surface has no pixels of its own: what is drawn into it lands in the locked memory.
  texture->locked_surface = VYR_CreateSurfaceFrom(area.w, area.h, texture->format, pixels, pitch);
  if (!texture->locked_surface) {
    // The caller gets no surface to unlock through, so the lock is taken back.
    VYR_UnlockTexture(texture);
    return false;
  }
  // Drawing into or from an indexed surface needs the colours as well.
  if (texture->public_palette) VYR_SetSurfacePalette(texture->locked_surface, texture->public_palette);
  *surface = texture->locked_surface;
  return true;
}
