// Textures of the OpenGL driver: one or more of GL's for each, and palettes.
#include <vyr3/hints.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "base/numbers.h"
#include "base/owner.h"
#include "core/debug_trace.h"
#include "opengl_p.h"

static constexpr GL_PixelKind kBytePairs = {GL_LUMINANCE_ALPHA, GL_LUMINANCE_ALPHA, GL_UNSIGNED_BYTE};

bool GL_ConvertFormat(VYR_PixelFormat format, GL_PixelKind *kind) {
  switch (format) {
    case VYR_PIXELFORMAT_INDEX8:
    case VYR_PIXELFORMAT_YV12:
    case VYR_PIXELFORMAT_IYUV:
    case VYR_PIXELFORMAT_NV12:
    case VYR_PIXELFORMAT_NV21:
      return *kind = {GL_LUMINANCE, GL_LUMINANCE, GL_UNSIGNED_BYTE}, true;
    case VYR_PIXELFORMAT_RGB565:
      return *kind = {GL_RGB, GL_RGB, GL_UNSIGNED_SHORT_5_6_5}, true;
    case VYR_PIXELFORMAT_XRGB8888:
    case VYR_PIXELFORMAT_ARGB8888:
      return *kind = {GL_RGBA8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV}, true;
    case VYR_PIXELFORMAT_RGBX8888:
    case VYR_PIXELFORMAT_RGBA8888:
      return *kind = {GL_RGBA8, GL_RGBA, GL_UNSIGNED_INT_8_8_8_8}, true;
    case VYR_PIXELFORMAT_XBGR8888:
    case VYR_PIXELFORMAT_ABGR8888:
      return *kind = {GL_RGBA8, GL_RGBA, GL_UNSIGNED_INT_8_8_8_8_REV}, true;
    case VYR_PIXELFORMAT_BGRX8888:
    case VYR_PIXELFORMAT_BGRA8888:
      return *kind = {GL_RGBA8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8}, true;
    default:
      return VYR_SetError("Texture format %s not supported by OpenGL", VYR_GetPixelFormatName(format));
  }
}

static bool IsPlanar(VYR_PixelFormat format) {
  return format == VYR_PIXELFORMAT_YV12 || format == VYR_PIXELFORMAT_IYUV;
}
static bool IsNV(VYR_PixelFormat format) { return format == VYR_PIXELFORMAT_NV12 || format == VYR_PIXELFORMAT_NV21; }
static int Half(int size) { return size / 2 + size % 2; }

static bool Begin(VYR_Renderer *renderer) {
  if (!GL_ActivateRenderer(renderer)) return false;
  GL_DataOf(renderer)->state.texture = nullptr;
  return true;
}

// -- How they are sampled --

bool GL_SetFilter(VYR_Renderer *renderer, VYR_PixelFormat format, VYR_ScaleMode mode) {
  GL_RenderData *data = GL_DataOf(renderer);
  if (mode < VYR_SCALEMODE_NEAREST || mode > VYR_SCALEMODE_PIXELART)
    return VYR_SetError("Unknown texture scale mode: %d", int(mode));
  const bool smooth = mode == VYR_SCALEMODE_LINEAR || (mode == VYR_SCALEMODE_PIXELART && data->pixelart_supported);
  const int filter = smooth && format != VYR_PIXELFORMAT_INDEX8 ? GL_LINEAR : GL_NEAREST;
  data->glTexParameteri(data->textype, GL_TEXTURE_MIN_FILTER, filter);
  data->glTexParameteri(data->textype, GL_TEXTURE_MAG_FILTER, filter);
  return true;
}

void GL_SetWrapping(GL_RenderData *data, VYR_TextureAddressMode u, VYR_TextureAddressMode v) {
  auto wrap = [](VYR_TextureAddressMode mode) {
    return mode == VYR_TEXTURE_ADDRESS_WRAP ? int(GL_REPEAT) : int(GL_CLAMP_TO_EDGE);
  };
  data->glTexParameteri(data->textype, GL_TEXTURE_WRAP_S, wrap(u));
  data->glTexParameteri(data->textype, GL_TEXTURE_WRAP_T, wrap(v));
}

// -- Creation --

// Whether the texture, which is bound, is the application's and has a picture already. A name may be in use without
// one.
static bool HasPicture(const GL_RenderData *data, const GL_Plane &plane) {
  void (*get_level)(unsigned target, int level, unsigned name, int *value);
  if (!plane.external || !FindGLFunction("glGetTexLevelParameteriv", get_level)) return false;
  int width = 0;
  get_level(data->textype, 0, GL_TEXTURE_WIDTH, &width);
  return width;
}

// One of GL's textures behind a texture: the application's, if the property names one, or a new one. It stays bound.
static bool MakePlane(VYR_Renderer *renderer, RenderTexture *texture, GL_Plane *plane, VYR_PropertiesID properties,
                      const char *wanted, const char *published, const GL_PixelKind &kind) {
  GL_RenderData *data = GL_DataOf(renderer);
  const GL_TextureData &made = *GL_DataOf(texture);
  auto size = [half = plane != made.planes](int whole) { return half ? Half(whole) : whole; };
  const int w = size(made.texture_w), h = size(made.texture_h);
  plane->end_x = size(texture->w) % w, plane->end_y = size(texture->h) % h;
  plane->name = unsigned(VYR_GetNumberProperty(properties, wanted, 0));
  plane->external = plane->name;
  if (!plane->external) data->glGenTextures(1, &plane->name);
  if (!GL_CHECK("glGenTextures()", renderer, "GL_CreateTexture")) return false;
  VYR_SetNumberProperty(VYR_GetTextureProperties(texture), published, plane->name);
  data->glBindTexture(data->textype, plane->name);
  const bool has_picture = HasPicture(data, *plane);
  if (!has_picture) data->glTexImage2D(data->textype, 0, kind.internal, w, h, 0, kind.format, kind.type, nullptr);
  if (!GL_CHECK("glTexImage2D()", renderer, "GL_CreateTexture")) return false;
  GL_SetWrapping(data, VYR_TEXTURE_ADDRESS_CLAMP, VYR_TEXTURE_ADDRESS_CLAMP);
  return GL_SetFilter(renderer, texture->format, texture->scaleMode);
}

// Coordinates go from 0 to 1, or to the size in rectangles; a part of that where sides must be powers of two.
static void ChooseSize(const GL_RenderData *data, const RenderTexture *texture, GL_TextureData *made) {
  made->texture_w = texture->w;
  made->texture_h = texture->h;
  made->texw = made->texh = 1;
  if (data->GL_ARB_texture_rectangle_supported) {
    made->texw = float(texture->w);
    made->texh = float(texture->h);
    std::fill_n(made->texel_size, 4, 1.0f);
    return;
  }
  if (!data->GL_ARB_texture_non_power_of_two_supported) {
    made->texture_w = int(std::bit_ceil(unsigned(texture->w)));
    made->texture_h = int(std::bit_ceil(unsigned(texture->h)));
    made->texw = float(texture->w) / float(made->texture_w);
    made->texh = float(texture->h) / float(made->texture_h);
  }
  const float w = float(made->texture_w), h = float(made->texture_h);
  const float size[] = {1 / w, 1 / h, w, h};
  std::copy_n(size, 4, made->texel_size);
}

static GL_Framebuffer *FindFramebuffer(GL_RenderData *data, int w, int h) {
  for (GL_Framebuffer *each = data->framebuffers; each; each = each->next) {
    if (each->width == w && each->height == h) return each;
  }
  auto *made = AllocateRecord<GL_Framebuffer>();
  if (!made) return nullptr;
  *made = {w, h, 0, data->framebuffers};
  data->glGenFramebuffersEXT(1, &made->name);
  return data->framebuffers = made;
}

static bool AllocateStaging(const RenderTexture *texture, GL_TextureData *made) {
  size_t size, chroma;
  const bool has_chroma = IsPlanar(texture->format) || IsNV(texture->format);
  if (!CheckedMultiply(texture->w, made->bytes, &made->pitch) ||
      !CheckedMultiply(size_t(made->pitch), size_t(texture->h), &size) ||
      !CheckedMultiply(size_t(Half(made->pitch)), size_t(Half(texture->h)) * (has_chroma ? 2 : 0), &chroma) ||
      !CheckedAdd(size, chroma, &size))
    return VYR_SetOutOfMemoryError();
  made->pixels = static_cast<uint8_t *>(VYR_AllocateZeroedMemory(1, size));
  return made->pixels;
}

static GLShader ChooseShader(VYR_PixelFormat format) {
  switch (format) {
    case VYR_PIXELFORMAT_INDEX8:
      return kPaletteShader;
    case VYR_PIXELFORMAT_YV12:
    case VYR_PIXELFORMAT_IYUV:
      return kYUVShader;
    case VYR_PIXELFORMAT_NV12:
      return kNV12Shader;
    case VYR_PIXELFORMAT_NV21:
      return kNV21Shader;
    case VYR_PIXELFORMAT_RGBA8888:
    case VYR_PIXELFORMAT_BGRA8888:
    case VYR_PIXELFORMAT_ARGB8888:
    case VYR_PIXELFORMAT_ABGR8888:
      return kRGBAShader;
    default:
      return kRGBShader;
  }
}

static bool MakePlanes(VYR_Renderer *renderer, RenderTexture *texture, GL_TextureData *made, const GL_PixelKind &kind,
                       VYR_PropertiesID properties) {
  made->plane_count = 1;
  if (!MakePlane(renderer, texture, &made->planes[0], properties, VYR_PROP_TEXTURE_CREATE_OPENGL_TEXTURE,
                 VYR_PROP_TEXTURE_OPENGL_TEXTURE, kind))
    return false;
  if (IsNV(texture->format)) {
    made->plane_count = 2;
    return MakePlane(renderer, texture, &made->planes[1], properties, VYR_PROP_TEXTURE_CREATE_OPENGL_TEXTURE_UV,
                     VYR_PROP_TEXTURE_OPENGL_TEXTURE_UV, kBytePairs);
  }
  if (!IsPlanar(texture->format)) return true;
  made->plane_count = 3;
  return MakePlane(renderer, texture, &made->planes[1], properties, VYR_PROP_TEXTURE_CREATE_OPENGL_TEXTURE_U,
                   VYR_PROP_TEXTURE_OPENGL_TEXTURE_U, kind) &&
         MakePlane(renderer, texture, &made->planes[2], properties, VYR_PROP_TEXTURE_CREATE_OPENGL_TEXTURE_V,
                   VYR_PROP_TEXTURE_OPENGL_TEXTURE_V, kind);
}

bool GL_CreateTexture(VYR_Renderer *renderer, RenderTexture *texture, VYR_PropertiesID properties) {
  GL_RenderData *data = GL_DataOf(renderer);
  GL_PixelKind kind;
  if (!Begin(renderer) || !GL_ConvertFormat(texture->format, &kind)) return false;
  auto *made = AllocateRecord<GL_TextureData>();
  if (!made) return false;
  texture->internal = made;
  data->state.texturing_dirty = true;
  made->format = kind.format;
  made->formattype = kind.type;
  made->bytes = IsPacked(texture->format) ? int(BytesOf(texture->format)) : 1;
  made->scale_mode = texture->scaleMode;
  made->address_mode_u = made->address_mode_v = VYR_TEXTURE_ADDRESS_CLAMP;
  made->shader = ChooseShader(texture->format);
  if (texture->access == VYR_TEXTUREACCESS_STREAMING && !AllocateStaging(texture, made)) return false;
  if (texture->access == VYR_TEXTUREACCESS_TARGET) {
    made->fbo = FindFramebuffer(data, texture->w, texture->h);
    if (!made->fbo) return false;
  }
  if (made->shader >= kYUVShader) {
    made->shader_params = VYR_GetYCbCRtoRGBConversionMatrix(texture->colorspace, texture->w, texture->h, 8);
    if (!made->shader_params) return VYR_SetError("Unsupported YUV colorspace");
  }
  ChooseSize(data, texture, made);
  VYR_PropertiesID published = VYR_GetTextureProperties(texture);
  VYR_SetNumberProperty(published, VYR_PROP_TEXTURE_OPENGL_TARGET, data->textype);
  VYR_SetFloatProperty(published, VYR_PROP_TEXTURE_OPENGL_TEX_W, made->texw);
  VYR_SetFloatProperty(published, VYR_PROP_TEXTURE_OPENGL_TEX_H, made->texh);
  data->glEnable(data->textype);
  const bool whole = MakePlanes(renderer, texture, made, kind, properties);
  data->glDisable(data->textype);
  return whole && GL_CHECK("", renderer, "GL_CreateTexture");
}

void GL_DestroyTexture(VYR_Renderer *renderer, RenderTexture *texture) {
  GL_RenderData *data = GL_DataOf(renderer);
  GL_TextureData *made = GL_DataOf(texture);
  if (!made) return;
  GL_ActivateRenderer(renderer);
  if (data->state.texture == texture) data->state.texture = nullptr;
  if (data->state.target == texture) data->state.target = nullptr;
  data->state.shader_params = nullptr;
  for (const GL_Plane &plane : made->planes) {
    if (plane.name && !plane.external) data->glDeleteTextures(1, &plane.name);
  }
  if (made->shadow_texture) data->glDeleteTextures(1, &made->shadow_texture);
  for (uint8_t *memory : {made->shadow_pixels, made->index_pixels, made->pixels}) VYR_FreeMemory(memory);
  VYR_FreeMemory(made);
  texture->internal = nullptr;
}

// -- Pixels --

static void Upload(GL_RenderData *data, const GL_Plane &plane, const VYR_Rect &place, const void *pixels, int pitch,
                   int bytes, unsigned format, unsigned type) {
  if (place.w < 1 || place.h < 1) return;
  data->glBindTexture(data->textype, plane.name);
  const bool whole = pitch % bytes == 0 && pitch >= 0;  // GL counts rows in pixels
  data->glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
  data->glPixelStorei(GL_UNPACK_ROW_LENGTH, whole ? pitch / bytes : 0);
  auto send = [&](int x, int y, int w, int h, const uint8_t *from) {
    const int rows = whole ? h : 1;
    for (int end = y + h; y < end; y += rows, from += pitch)
      data->glTexSubImage2D(data->textype, 0, x, y, w, rows, format, type, from);
  };
  auto *first = static_cast<const uint8_t *>(pixels);
  send(place.x, place.y, place.w, place.h, first);
  // Smooth scaling reads one texel behind the last column and row, where GL's texture has one.
  const int right = place.x + place.w, bottom = place.y + place.h;
  const uint8_t *last_column = first + ptrdiff_t(place.w - 1) * bytes;
  const ptrdiff_t last_row = ptrdiff_t(place.h - 1) * pitch;
  if (right == plane.end_x) send(right, place.y, 1, place.h, last_column);
  if (bottom == plane.end_y) send(place.x, bottom, place.w, 1, first + last_row);
  if (right == plane.end_x && bottom == plane.end_y) send(right, bottom, 1, 1, last_column + last_row);
}

static void UploadMain(GL_RenderData *data, const GL_TextureData &made, const VYR_Rect &rect, const void *pixels,
                       int pitch) {
  Upload(data, made.planes[0], rect, pixels, pitch, made.bytes, made.format, made.formattype);
}
static VYR_Rect HalfRect(const VYR_Rect &rect) { return {rect.x / 2, rect.y / 2, Half(rect.w), Half(rect.h)}; }
static void UploadChroma(GL_RenderData *data, const GL_Plane &plane, const VYR_Rect &rect, const void *pixels,
                         int pitch) {
  Upload(data, plane, HalfRect(rect), pixels, pitch, 1, GL_LUMINANCE, GL_UNSIGNED_BYTE);
}
static void UploadPairs(GL_RenderData *data, const GL_Plane &plane, const VYR_Rect &rect, const void *pixels,
                        int pitch) {
  Upload(data, plane, HalfRect(rect), pixels, pitch, 2, kBytePairs.format, kBytePairs.type);
}

static bool IsSmooth(const RenderTexture *texture) { return texture->scaleMode != VYR_SCALEMODE_NEAREST; }

// Kept from the first update on: the texture may be scaled smoothly later.
static void KeepIndices(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect &rect, const void *pixels,
                        int pitch) {
  GL_TextureData *made = GL_DataOf(texture);
  if (!made->index_pixels)
    made->index_pixels = static_cast<uint8_t *>(VYR_AllocateZeroedMemory(size_t(texture->w), size_t(texture->h)));
  if (!made->index_pixels) return;
  CopyPixelRows(pixels, pitch, made->index_pixels + size_t(rect.y) * size_t(texture->w) + rect.x, texture->w,
                size_t(rect.w), rect.h);
  if (!IsSmooth(texture) || !GL_MOS_RefreshLinearShadow(renderer, texture, &rect)) made->shadow_valid = false;
}

bool GL_UpdateTexture(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, const void *pixels,
                      int pitch) {
  GL_RenderData *data = GL_DataOf(renderer);
  const GL_TextureData &made = *GL_DataOf(texture);
  if (!Begin(renderer)) return false;
  UploadMain(data, made, *rect, pixels, pitch);
  if (texture->format == VYR_PIXELFORMAT_INDEX8) KeepIndices(renderer, texture, *rect, pixels, pitch);
  auto *chroma = static_cast<const uint8_t *>(pixels) + ptrdiff_t(pitch) * rect->h;
  if (made.plane_count == 3) {
    const bool v_first = texture->format == VYR_PIXELFORMAT_YV12;
    const int half = Half(pitch);
    UploadChroma(data, made.planes[v_first ? 2 : 1], *rect, chroma, half);
    UploadChroma(data, made.planes[v_first ? 1 : 2], *rect, chroma + ptrdiff_t(half) * Half(rect->h), half);
  } else if (made.plane_count == 2) {
    UploadPairs(data, made.planes[1], *rect, chroma, 2 * Half(pitch));
  }
  return GL_CHECK("glTexSubImage2D()", renderer, "GL_UpdateTexture");
}

bool GL_UpdateTextureYUV(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, const uint8_t *y,
                         int y_pitch, const uint8_t *u, int u_pitch, const uint8_t *v, int v_pitch) {
  GL_RenderData *data = GL_DataOf(renderer);
  const GL_TextureData &made = *GL_DataOf(texture);
  if (!Begin(renderer)) return false;
  UploadMain(data, made, *rect, y, y_pitch);
  UploadChroma(data, made.planes[1], *rect, u, u_pitch);
  UploadChroma(data, made.planes[2], *rect, v, v_pitch);
  return GL_CHECK("glTexSubImage2D()", renderer, "GL_UpdateTextureYUV");
}

bool GL_UpdateTextureNV(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect, const uint8_t *y,
                        int y_pitch, const uint8_t *uv, int uv_pitch) {
  GL_RenderData *data = GL_DataOf(renderer);
  const GL_TextureData &made = *GL_DataOf(texture);
  if (!Begin(renderer)) return false;
  UploadMain(data, made, *rect, y, y_pitch);
  UploadPairs(data, made.planes[1], *rect, uv, uv_pitch);
  return GL_CHECK("glTexSubImage2D()", renderer, "GL_UpdateTextureNV");
}

static uint8_t *Staged(const GL_TextureData &made, const VYR_Rect &rect) {
  return made.pixels + ptrdiff_t(rect.y) * made.pitch + ptrdiff_t(rect.x) * made.bytes;
}
bool GL_LockTexture(VYR_Renderer *, RenderTexture *texture, const VYR_Rect *rect, void **pixels, int *pitch) {
  GL_TextureData *made = GL_DataOf(texture);
  made->locked_rect = *rect;
  *pixels = Staged(*made, *rect);
  *pitch = made->pitch;
  return true;
}
void GL_UnlockTexture(VYR_Renderer *renderer, RenderTexture *texture) {
  const GL_TextureData &made = *GL_DataOf(texture);
  GL_UpdateTexture(renderer, texture, &made.locked_rect, Staged(made, made.locked_rect), made.pitch);
}

// -- Palettes --

bool GL_CreatePalette(VYR_Renderer *renderer, VYR_TexturePalette *palette) {
  GL_RenderData *data = GL_DataOf(renderer);
  if (!Begin(renderer)) return false;
  auto *made = AllocateRecord<GL_PaletteData>();
  if (!made) return false;
  palette->internal = made;
  data->glGenTextures(1, &made->name);
  data->glBindTexture(data->textype, made->name);
  data->glTexImage2D(data->textype, 0, GL_RGBA8, 256, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
  GL_SetWrapping(data, VYR_TEXTURE_ADDRESS_CLAMP, VYR_TEXTURE_ADDRESS_CLAMP);
  return GL_CHECK("glTexImage2D()", renderer, "GL_CreatePalette") &&
         GL_SetFilter(renderer, VYR_PIXELFORMAT_INDEX8, VYR_SCALEMODE_NEAREST);
}

bool GL_UpdatePalette(VYR_Renderer *renderer, VYR_TexturePalette *palette, int count, VYR_Color *colors) {
  GL_RenderData *data = GL_DataOf(renderer);
  GL_PaletteData *made = GL_DataOf(palette);
  if (!Begin(renderer)) return false;
  std::fill(std::copy_n(colors, count, made->colors), std::end(made->colors), VYR_Color{});
  made->version = ++data->palette_versions;
  Upload(data, {made->name, false, 0, 0}, {0, 0, count, 1}, colors, count * 4, 4, GL_RGBA, GL_UNSIGNED_BYTE);
  return GL_CHECK("glTexSubImage2D()", renderer, "GL_UpdatePalette");
}

void GL_DestroyPalette(VYR_Renderer *renderer, VYR_TexturePalette *palette) {
  GL_PaletteData *made = GL_DataOf(palette);
  if (made && Begin(renderer)) GL_DataOf(renderer)->glDeleteTextures(1, &made->name);
  VYR_FreeMemory(made);
  palette->internal = nullptr;
}

// Filtering an indexed texture would mix its indices. Drawn smoothly, it is one in colours.
static bool MakeShadow(VYR_Renderer *renderer, const RenderTexture *texture, GL_TextureData *made) {
  GL_RenderData *data = GL_DataOf(renderer);
  size_t count;
  if (!CheckedMultiply(size_t(texture->w), size_t(texture->h), &count)) return false;
  made->shadow_pixels = static_cast<uint8_t *>(VYR_AllocateZeroedMemory(count, 4));
  if (!made->shadow_pixels) return false;
  data->glGenTextures(1, &made->shadow_texture);
  data->glBindTexture(data->textype, made->shadow_texture);
  data->glTexImage2D(data->textype, 0, GL_RGBA8, made->texture_w, made->texture_h, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     nullptr);
  GL_SetFilter(renderer, VYR_PIXELFORMAT_RGBA8888, VYR_SCALEMODE_LINEAR);
  GL_SetWrapping(data, made->address_mode_u, made->address_mode_v);
  made->shadow_valid = false;
  if (DebugTraceEnabled())
    VYR_SYS_DebugTrace("GL_MOS_RefreshLinearShadow", "INDEX8 %dx%d: linear scaling via CPU RGBA shadow", texture->w,
                       texture->h);
  return true;
}

bool GL_MOS_RefreshLinearShadow(VYR_Renderer *renderer, RenderTexture *texture, const VYR_Rect *rect) {
  GL_RenderData *data = GL_DataOf(renderer);
  GL_TextureData *made = GL_DataOf(texture);
  const GL_PaletteData *palette = texture->palette ? GL_DataOf(texture->palette) : nullptr;
  if (!made->index_pixels || !palette || !palette->version) return false;
  if (!made->shadow_texture && !MakeShadow(renderer, texture, made)) return false;
  VYR_Rect area = {0, 0, texture->w, texture->h};
  if (made->shadow_valid && made->shadow_palette == palette->version) {
    if (!rect) return true;
    area = *rect;
  }
  for (int y = area.y; y < area.y + area.h; ++y) {
    const size_t row = size_t(y) * size_t(texture->w);
    for (size_t i = row + size_t(area.x); i < row + size_t(area.x + area.w); ++i)
      memcpy(made->shadow_pixels + i * 4, &palette->colors[made->index_pixels[i]], 4);
  }
  const uint8_t *first = made->shadow_pixels + (size_t(area.y) * size_t(texture->w) + size_t(area.x)) * 4;
  const GL_Plane &indexes = made->planes[0];
  Upload(data, {made->shadow_texture, false, indexes.end_x, indexes.end_y}, area, first, texture->w * 4, 4, GL_RGBA,
         GL_UNSIGNED_BYTE);
  data->glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
  data->state.texture = nullptr;  // the shadow is bound now
  made->shadow_valid = true;
  made->shadow_palette = palette->version;
  return true;
}
