// Textures: how they are made, how they want to be drawn, and their end. One thread a renderer.
#include <vyr3/math.h>

#include <algorithm>
#include <climits>

#include "base/owner.h"
#include "core/objects.h"
#include "pixels/format_p.h"
#include "pixels/surface_p.h"
#include "render_p.h"
#include "yuv_texture.h"

// Makes the textures of a renderer, keeps their drawing settings and takes them down again. Both
// public ways of creation end in MakeTexture, which links a record into the renderer's list and
// lets Fill choose: either the driver holds the texture itself, or a companion in one of the
// driver's formats, kept in native, is what gets drawn. Setters change a texture and its companion
// alike, while getters read the texture alone. The same function that ends a finished texture also
// clears away one that failed half-way, so a texture has to be linked before Fill runs.
bool CheckTexture(VYR_Texture *texture) { return CheckObject(texture, VYR_OBJECT_TEXTURE, "texture"); }

// ---- Formats

template <class Test>
static VYR_PixelFormat FindFormat(const VYR_Renderer *renderer, Test fits) {
  // The list is searched from the front, so where several formats fit, the driver's order decides.
  const VYR_PixelFormat *formats = renderer->texture_formats, *end = formats + renderer->num_texture_formats;
  const VYR_PixelFormat *found = std::find_if(formats, end, fits);
  return found == end ? VYR_PIXELFORMAT_UNKNOWN : *found;
}

bool HasTextureFormat(const VYR_Renderer *renderer, VYR_PixelFormat format) {
  // The format found turns into the answer, which works because UNKNOWN is 0.
  return FindFormat(renderer, [=](VYR_PixelFormat listed) { return listed == format; });
}

// The driver's favourite for pictures of any colours.
static VYR_PixelFormat FavouriteFormat(const VYR_Renderer *renderer) {
  return FindFormat(renderer, [](VYR_PixelFormat listed) { return !IsIndexed(listed); });
}

// Formats with as many bits a pixel may have one or two for alpha, of which little is left then.
static int AlphaBits(VYR_PixelFormat format) {
  if (!HasAlpha(format)) return 0;
  const VYR_PixelFormatDetails *details = VYR_GetPixelFormatDetails(format);
  // More than 8 bits count as 8, so that a format with 16 bits of alpha can still be replaced by
  // one with 8. Where the details name no alpha bits, 8 are assumed.
  return details && details->Abits ? std::min<int>(details->Abits, 8) : 8;
}

// Goes from the nearest match to the loosest: ten bits for ten bits, float for either deep kind,
// then a packed format of the same size and kind, then one with enough alpha, and at last the
// favourite. Only the favourite may have less alpha than was asked for; it is UNKNOWN if the
// driver lists nothing suitable.
VYR_PixelFormat ClosestTextureFormat(const VYR_Renderer *renderer, VYR_PixelFormat format, int bytes, bool alpha,
                                     bool indexed) {
  // A palette's colours can have full alpha, so indexed formats ask for 8 bits. If alpha is wanted
  // for a format that has none itself, one bit will do.
  int alpha_bits = !alpha ? 0 : HasAlpha(format) ? AlphaBits(format) : IsIndexed(format) ? 8 : 1;
  auto find = [=](auto fits) {
    // Each search also asks for enough alpha. A texture in ARGB4444 doesn't become ARGB1555,
    // though both have two bytes: 1 bit is less than 4.
    return FindFormat(renderer,
                      [=](VYR_PixelFormat listed) { return fits(listed) && AlphaBits(listed) >= alpha_bits; });
  };
  VYR_PixelFormat found = VYR_PIXELFORMAT_UNKNOWN;
  if (IsTenBit(format)) found = find(IsTenBit);
  // Ten-bit pictures come here too when no ten-bit format is listed, as float keeps their depth.
  if (!found && (IsTenBit(format) || IsFloat(format))) found = find(IsFloat);
  if (!found) {
    found = find([=](VYR_PixelFormat listed) {
      return IsPacked(listed) && BytesOf(listed) == bytes && HasAlpha(listed) == alpha && IsIndexed(listed) == indexed;
    });
  }
  if (!found && alpha) found = find(HasAlpha);
  return found ? found : FavouriteFormat(renderer);
}

// The result comes from the driver's list, or is UNKNOWN, which CheckRequest refuses when the
// companion is made.
static VYR_PixelFormat FormatOfCompanion(const RenderTexture *texture) {
  const VYR_Renderer *renderer = texture->renderer;
  VYR_PixelFormat format = texture->format, favourite = FavouriteFormat(renderer);
  if (format == VYR_PIXELFORMAT_MJPG && texture->access != VYR_TEXTUREACCESS_TARGET) {
    // The order of the two is the order of preference. If neither is listed, the choice goes on
    // below as for other formats.
    for (VYR_PixelFormat wanted : {VYR_PIXELFORMAT_NV12, VYR_PIXELFORMAT_RGBA8888}) {
      if (HasTextureFormat(renderer, wanted)) return wanted;
    }
  }
  if (IsFourCC(format)) return favourite;
  // Deep formats get here only after the driver's list failed them, or as a companion's last
  // resort, so the size to look for is that of the favourite and not their own.
  bool deep = IsTenBit(format) || IsFloat(format);
  return ClosestTextureFormat(renderer, format, BytesOf(deep ? favourite : format), HasAlpha(format),
                              IsIndexed(format));
}

// ---- Creation

static void Link(RenderTexture *texture) {
  // A reference to the head of the list, so that the last line changes the renderer.
  RenderTexture *&first = texture->renderer->textures;
  texture->prev = nullptr;
  texture->next = first;
  if (first) first->prev = texture;
  first = texture;
}
// A texture without a predecessor is the head, and then the renderer's pointer moves on. The
// texture's own prev and next keep their old values until Link or the list of ended textures sets
// them.
static void Unlink(RenderTexture *texture) {
  if (texture->next) texture->next->prev = texture->prev;
  (texture->prev ? texture->prev->next : texture->renderer->textures) = texture->next;
}

// Where the application's own pixels are kept.
static bool CreateStaging(RenderTexture *texture) {
  VYR_PixelFormat format = texture->format;
  if (format == VYR_PIXELFORMAT_MJPG) return true;
  if (IsFourCC(format)) {
    // A null pointer, here and below, is returned as false. What was made until then stays in the
    // record, and MakeTexture has it destroyed.
    texture->yuv = VYR_SW_CreateYUVTexture(format, texture->colorspace, texture->w, texture->h);
    return texture->yuv;
  }
  if (IsIndexed(format)) {
    texture->palette_surface = VYR_CreateSurface(texture->w, texture->h, format);
    return texture->palette_surface;
  }
  // Static textures and targets of the remaining formats need no memory of their own beside the
  // companion.
  if (texture->access != VYR_TEXTUREACCESS_STREAMING) return true;
  size_t size, pitch;
  if (!VYR_CalculateSurfaceSize(format, texture->w, texture->h, &size, &pitch, false)) return false;
  texture->pitch = int(pitch);
  texture->pixels = VYR_AllocateZeroedMemory(size, 1);
  return texture->pixels;
}

// Keeps the texture's own colorspace if its type and transfer are those usual for the companion's
// format. Otherwise the pixels are to be converted, and the companion gets the one that suits its
// format: a YUV colorspace, for instance, can't describe RGB pixels.
static VYR_Colorspace ColorspaceOfCompanion(const RenderTexture *texture, VYR_PixelFormat format) {
  if (texture->format == VYR_PIXELFORMAT_MJPG && format == VYR_PIXELFORMAT_NV12) return VYR_COLORSPACE_JPEG;
  VYR_Colorspace usual = VYR_GetDefaultColorspaceForFormat(format), own = texture->colorspace;
  bool fits = ColorspaceType(usual) == ColorspaceType(own) && ColorspaceTransfer(usual) == ColorspaceTransfer(own);
  if (fits) return own;
  return IsTenBit(format) ? VYR_COLORSPACE_SRGB : usual;  // their usual one is for pictures that are made for it
}

// Makes a second texture through MakeTexture, which links and registers it like any other, and
// then the staging memory. On failure nothing is undone here: the caller destroys the texture, and
// the companion goes with it through native.
static bool CreateCompanion(RenderTexture *texture) {
  VYR_PixelFormat format = FormatOfCompanion(texture);
  VYR_TextureAccess access = IsIndexed(texture->format) ? VYR_TEXTUREACCESS_STREAMING : texture->access;
  TextureRequest request(format, access, texture->w, texture->h, ColorspaceOfCompanion(texture, format));
  // The application's creation properties are not handed on: they belong to the outer texture.
  texture->native = MakeTexture(texture->renderer, request, 0);
  if (!texture->native) return false;
  // MakeTexture chose the mode by the companion's format. If that has alpha and the texture's
  // format has none, the two would differ.
  texture->native->blendMode = texture->blendMode;
  Unlink(texture);  // back to the front, before its companion
  Link(texture);
  return VYR_SetPointerProperty(VYR_GetTextureProperties(texture->native), "VYR.internal.texture.parent", texture) &&
         CreateStaging(texture);
}

// Sets the error itself, so callers only pass the failure on. It runs before anything is
// allocated, for companions too.
static bool CheckRequest(const VYR_Renderer *renderer, const TextureRequest &request) {
  if (!request.format || (IsPacked(request.format) && !BytesOf(request.format)))
    return VYR_SetError("Invalid texture format");
  if (IsIndexed(request.format) && request.access == VYR_TEXTUREACCESS_TARGET) {
    return VYR_SetError("Palettized textures can't be render targets");
  }
  if (request.w < 1 || request.h < 1) return VYR_SetError("Texture dimensions can't be 0");
  // A renderer without this property, or with 0, has no limit. A texture of exactly the limit is
  // allowed.
  int limit = int(VYR_GetNumberProperty(renderer->props, VYR_PROP_RENDERER_MAX_TEXTURE_SIZE, 0));
  if (!limit || (request.w <= limit && request.h <= limit)) return true;
  return VYR_SetError("Texture dimensions are limited to %dx%d", limit, limit);
}

// Textures of each access get a view, not just targets. The two updates at the end are given
// nothing but the view, so sizes and scales have to be set before them.
static void PrepareView(RenderTexture *texture) {
  VYR_RenderView &view = texture->view;
  view.pixel_w = texture->w;
  view.pixel_h = texture->h;
  view.logical_dst_rect = {0, 0, float(texture->w), float(texture->h)};
  view.viewport.w = view.viewport.h = view.clip_rect.w = view.clip_rect.h = -1;
  view.scale = view.logical_scale = view.current_scale = {1, 1};
  VYR_UpdatePixelViewport(&view);
  VYR_UpdatePixelClipRect(&view);
}

// Stops at the first property that can't be set, and the texture then counts as failed.
// VYR_GetTextureProperties checks the texture, so it must be marked valid before this runs.
static bool Publish(RenderTexture *texture) {
  VYR_PropertiesID properties = VYR_GetTextureProperties(texture);
  return properties && VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_COLORSPACE, texture->colorspace) &&
         VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_FORMAT, texture->format) &&
         VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_ACCESS, texture->access) &&
         VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_WIDTH, texture->w) &&
         VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_HEIGHT, texture->h) &&
         VYR_SetFloatProperty(properties, VYR_PROP_TEXTURE_SDR_WHITE_POINT, texture->SDR_white_point) &&
         (texture->HDR_headroom <= 0 ||
          VYR_SetFloatProperty(properties, VYR_PROP_TEXTURE_HDR_HEADROOM, texture->HDR_headroom));
}

// A YUV target gets a companion even if the driver lists its format, since HasTextureFormat is
// asked only about textures that can be drawn to or needn't be.
static bool Fill(RenderTexture *texture, VYR_PropertiesID properties) {
  VYR_Renderer *renderer = texture->renderer;
  bool drawable = texture->access != VYR_TEXTUREACCESS_TARGET || !IsFourCC(texture->format);
  bool native = drawable && HasTextureFormat(renderer, texture->format);
  return (native ? renderer->ops.create_texture(renderer, texture, properties) : CreateCompanion(texture)) &&
         Publish(texture);
}

// Gives a texture with one reference, or null with nothing left behind. CreateCompanion calls it
// again for the inner texture, while the outer one is already linked but not finished.
RenderTexture *MakeTexture(VYR_Renderer *renderer, const TextureRequest &request, VYR_PropertiesID properties) {
  if (!CheckRequest(renderer, request)) return nullptr;
  auto *texture = AllocateRecord<RenderTexture>();
  if (!texture) return nullptr;
  texture->format = request.format;
  texture->w = request.w;
  texture->h = request.h;
  texture->refcount = 1;
  texture->renderer = renderer;
  texture->colorspace = request.colorspace;
  texture->SDR_white_point = request.SDR_white_point;
  texture->HDR_headroom = request.HDR_headroom;
  texture->access = request.access;
  // Formats with alpha blend from the start, others are copied. CreateCompanion carries this over
  // to the companion.
  texture->blendMode = HasAlpha(request.format) ? VYR_BLEND_ALPHA : VYR_BLEND_NONE;
  texture->scaleMode = renderer->scale_mode;
  texture->color = {1, 1, 1, 1};
  // Must come before the first step that can fail, because the destruction below unlinks the
  // texture.
  Link(texture);
  PrepareView(texture);
  if (VYR_SetObjectValid(texture, VYR_OBJECT_TEXTURE, true) && Fill(texture, properties)) return texture;
  VYR_DestroyTextureInternal(texture, false);
  return nullptr;
}

// White point and headroom follow from the colorspace given here. Whoever changes the colorspace
// afterwards has to set them as well.
TextureRequest::TextureRequest(VYR_PixelFormat format, VYR_TextureAccess access, int w, int h,
                               VYR_Colorspace colorspace)
    : format(format),
      access(access),
      w(w),
      h(h),
      colorspace(colorspace),
      SDR_white_point(VYR_GetDefaultSDRWhitePoint(colorspace)),
      HDR_headroom(VYR_GetDefaultHDRHeadroom(colorspace)) {}

// Format 0 leaves the choice to the driver, whose first entry is taken; there has to be one.
static VYR_PixelFormat ChosenFormat(const VYR_Renderer *renderer, VYR_PixelFormat format) {
  return format ? format : renderer->texture_formats[0];
}

VYR_Texture *VYR_CreateTexture(VYR_Renderer *renderer, VYR_PixelFormat format, VYR_TextureAccess access, int w, int h) {
  if (!CheckRenderer(renderer)) return nullptr;
  // Settled first, as the default colorspace depends on the format really used.
  format = ChosenFormat(renderer, format);
  return MakeTexture(renderer, {format, access, w, h, VYR_GetDefaultColorspaceForFormat(format)}, 0);
}

VYR_Texture *VYR_CreateTextureWithProperties(VYR_Renderer *renderer, VYR_PropertiesID properties) {
  if (!CheckRenderer(renderer)) return nullptr;
  auto number = [=](const char *name, int64_t fallback) {
    // Clamped, not cut: a width of 4294967360 would otherwise turn into 64 and pass, while now it
    // becomes 2147483647 and meets the size limit, if there is one.
    return int(std::clamp<int64_t>(VYR_GetNumberProperty(properties, name, fallback), INT_MIN, INT_MAX));
  };
  VYR_PixelFormat format = ChosenFormat(renderer, VYR_PixelFormat(number(VYR_PROP_TEXTURE_CREATE_FORMAT, 0)));
  VYR_Colorspace usual = VYR_GetDefaultColorspaceForFormat(format);
  TextureRequest request(format, VYR_TextureAccess(number(VYR_PROP_TEXTURE_CREATE_ACCESS, VYR_TEXTUREACCESS_STATIC)),
                         number(VYR_PROP_TEXTURE_CREATE_WIDTH, 0), number(VYR_PROP_TEXTURE_CREATE_HEIGHT, 0),
                         VYR_Colorspace(number(VYR_PROP_TEXTURE_CREATE_COLORSPACE, usual)));
  // The constructor has filled in what the colorspace suggests, and that is the fallback for
  // properties that aren't set.
  for (auto [name, value] : {std::pair{VYR_PROP_TEXTURE_CREATE_SDR_WHITE_POINT, &request.SDR_white_point},
                             std::pair{VYR_PROP_TEXTURE_CREATE_HDR_HEADROOM, &request.HDR_headroom}}) {
    *value = VYR_GetFloatProperty(properties, name, *value);
  }
  RenderTexture *texture = MakeTexture(renderer, request, properties);
  auto *palette =
      static_cast<VYR_Palette *>(VYR_GetPointerProperty(properties, VYR_PROP_TEXTURE_CREATE_PALETTE, nullptr));
  // A palette for a format that isn't indexed is passed over without an error. If an indexed
  // texture can't take its palette, there is no texture at all.
  if (!texture || !palette || !IsIndexed(format) || VYR_SetTexturePalette(texture, palette)) return texture;
  VYR_DestroyTexture(texture);
  return nullptr;
}

// The properties are made when first asked for and live in the record until FreeTextureRecord. If
// making them fails, 0 is stored and the next call tries again.
VYR_PropertiesID VYR_GetTextureProperties(VYR_Texture *texture) {
  if (!CheckTexture(texture)) return 0;
  VYR_PropertiesID &properties = Inside(texture)->props;
  if (!properties) properties = VYR_CreateProperties();
  return properties;
}

VYR_Renderer *VYR_GetRendererFromTexture(VYR_Texture *texture) {
  return CheckTexture(texture) ? Inside(texture)->renderer : nullptr;
}

// Either pointer may be null. For an invalid texture the sizes are set to 0, so that callers who
// ignore the result don't read old values.
bool VYR_GetTextureSize(VYR_Texture *texture, float *w, float *h) {
  bool valid = CheckTexture(texture);
  if (w) *w = valid ? float(texture->w) : 0;
  if (h) *h = valid ? float(texture->h) : 0;
  return valid;
}

// ---- How textures are drawn

// A setting counts for the companion too: that is what is drawn.
template <class Set>
static bool SetOnAll(VYR_Texture *texture, Set set) {
  if (!CheckTexture(texture)) return false;
  // Without a companion the loop runs once.
  for (RenderTexture *each = Inside(texture); each; each = each->native) set(each);
  return true;
}

bool VYR_SetTextureColorModFloat(VYR_Texture *texture, float r, float g, float b) {
  // Alpha is read from each texture and put back, as colour and alpha share one field but have
  // separate setters.
  return SetOnAll(texture, [=](RenderTexture *each) { each->color = {r, g, b, each->color.a}; });
}
bool VYR_SetTextureColorMod(VYR_Texture *texture, uint8_t r, uint8_t g, uint8_t b) {
  return VYR_SetTextureColorModFloat(texture, r / 255.f, g / 255.f, b / 255.f);
}
bool VYR_SetTextureAlphaModFloat(VYR_Texture *texture, float alpha) {
  return SetOnAll(texture, [=](RenderTexture *each) { each->color.a = alpha; });
}
bool VYR_SetTextureAlphaMod(VYR_Texture *texture, uint8_t alpha) {
  return VYR_SetTextureAlphaModFloat(texture, alpha / 255.f);
}

static void Store(float value, float *to) {
  if (to) *to = value;
}
// Floats may lie outside 0 to 1, bytes can't: 2.5 gives 255, and negative numbers and NaN give 0.
// Rounding brings back what the byte setters stored: 128 / 255 * 255 is 128 again.
static void Store(float value, uint8_t *to) {
  if (to) *to = value > 0 ? uint8_t(VYR_RoundFloat(std::min(value, 1.f) * 255)) : 0;
}
// Serves all four getters; the type of the pointers chooses the Store. An invalid texture gives
// opaque white, and false.
template <class Number>
static bool GetColor(VYR_Texture *texture, Number *r, Number *g, Number *b, Number *a) {
  bool valid = CheckTexture(texture);
  VYR_FColor color = valid ? Inside(texture)->color : VYR_FColor{1, 1, 1, 1};
  Store(color.r, r);
  Store(color.g, g);
  Store(color.b, b);
  Store(color.a, a);
  return valid;
}
bool VYR_GetTextureColorModFloat(VYR_Texture *texture, float *r, float *g, float *b) {
  // The type is written out because it can't be deduced from nullptr.
  return GetColor<float>(texture, r, g, b, nullptr);
}
bool VYR_GetTextureColorMod(VYR_Texture *texture, uint8_t *r, uint8_t *g, uint8_t *b) {
  return GetColor<uint8_t>(texture, r, g, b, nullptr);
}
bool VYR_GetTextureAlphaModFloat(VYR_Texture *texture, float *alpha) {
  return GetColor<float>(texture, nullptr, nullptr, nullptr, alpha);
}
bool VYR_GetTextureAlphaMod(VYR_Texture *texture, uint8_t *alpha) {
  return GetColor<uint8_t>(texture, nullptr, nullptr, nullptr, alpha);
}

// All checks come before the first change, so a refused mode leaves texture and companion as they
// were. Both belong to the same renderer, so one question to it is enough.
bool VYR_SetTextureBlendMode(VYR_Texture *texture, VYR_BlendMode mode) {
  if (!CheckTexture(texture)) return false;
  if (mode == VYR_BLEND_INVALID) return InvalidParameter("blendMode");
  if (!VYR_IsSupportedBlendMode(Inside(texture)->renderer, mode)) return NotSupported();
  return SetOnAll(texture, [=](RenderTexture *each) { each->blendMode = mode; });
}
bool VYR_GetTextureBlendMode(VYR_Texture *texture, VYR_BlendMode *mode) {
  bool valid = CheckTexture(texture);
  if (mode) *mode = valid ? Inside(texture)->blendMode : VYR_BLEND_INVALID;
  return valid;
}

bool VYR_SetTextureScaleMode(VYR_Texture *texture, VYR_ScaleMode mode) {
  if (!CheckTexture(texture)) return false;
  // Compares by order, so the modes between these two have to stay in one unbroken range.
  if (mode < VYR_SCALEMODE_NEAREST || mode > VYR_SCALEMODE_PIXELART) return InvalidParameter("scaleMode");
  return SetOnAll(texture, [=](RenderTexture *each) { each->scaleMode = mode; });
}
bool VYR_GetTextureScaleMode(VYR_Texture *texture, VYR_ScaleMode *mode) {
  bool valid = CheckTexture(texture);
  if (mode) *mode = valid ? Inside(texture)->scaleMode : VYR_SCALEMODE_INVALID;
  return valid;
}

// ---- The end

// The texture may have gone with its window: whatever the hint asks, that is checked here.
void VYR_DestroyTexture(VYR_Texture *texture) {
  if (!VYR_ObjectValid(texture, VYR_OBJECT_TEXTURE)) return void(InvalidParameter("texture"));
  // Other holders of a reference keep the texture alive; only the last one ends it.
  if (--texture->refcount <= 0) VYR_DestroyTextureInternal(Inside(texture), false);
}

// Takes the texture down whatever its refcount says. With is_destroying the target and the waiting
// commands are left alone, and the record is kept in the renderer's list of ended textures instead
// of being freed.
void VYR_DestroyTextureInternal(RenderTexture *texture, bool is_destroying) {
  VYR_Renderer *renderer = texture->renderer;
  // Comes first, while the texture is still a valid object for the public function.
  if (texture->public_palette) VYR_SetTexturePalette(texture, nullptr);
  VYR_SetObjectValid(texture, VYR_OBJECT_TEXTURE, false);
  if (!is_destroying) {
    // Otherwise the renderer would go on pointing to a target that is gone.
    if (texture == renderer->target) VYR_SetRenderTarget(renderer, nullptr);
    FinishCommandsOf(renderer, texture->last_command_generation);
  }
  Unlink(texture);
  // The companion goes through all the same steps, its own commands included.
  if (texture->native) VYR_DestroyTextureInternal(texture->native, is_destroying);
  // Which of these exist depends on format and access, so the functions have to take null. The
  // driver's destroy_texture is also called for textures that have a companion or whose creation
  // failed.
  VYR_SW_DestroyYUVTexture(texture->yuv);
  VYR_FreeMemory(texture->pixels);
  renderer->ops.destroy_texture(renderer, texture);
  VYR_DestroySurface(texture->palette_surface);
  VYR_DestroySurface(texture->locked_surface);
  if (!is_destroying) return FreeTextureRecord(texture);
  // next is used again for this list, which is possible only because Unlink has run.
  texture->next = renderer->ended_textures;
  renderer->ended_textures = texture;
}

// The clean-ups of its properties may still look at it, and destroy anything else, the renderer too.
void FreeTextureRecord(RenderTexture *texture) {
  // The record is freed after the clean-ups, as they may read it, and nothing of the renderer is
  // used here.
  VYR_DestroyProperties(texture->props);
  VYR_FreeMemory(texture);
}
