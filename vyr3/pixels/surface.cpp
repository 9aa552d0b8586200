// Surfaces: their life, their locks, and how they want to be copied. One thread a surface.
#include <vyr3/hints.h>
#include <vyr3/memory.h>
#include <vyr3/mutex.h>

#include <atomic>

#include "base/numbers.h"
#include "core/hints_p.h"
#include "frame/opener.h"
#include "pixels/format_p.h"
#include "pixels/surface_p.h"
#include "pixels/yuv/yuv.h"

// Each opener's surfaces hold its address, so that any other pointer is recognised.
struct SurfaceMarker {
  // The byte's value is not used, only its address: a static object with one member gives an
  // address that no other object shares.
  char byte = 0;
};
static PerOpener<SurfaceMarker> surface_marker;

// A cache line: fit for every vector unit.
constexpr size_t kPixelAlignment = 64;

constexpr char kMallocHint[] = "VYR_SURFACE_MALLOC";
// What the hint decides about newly allocated pixels. WantsUnalignedPixels fills it on first use
// and VYR_QuitSurfaces takes the watch down again.
struct PixelMemory {
  VYR_InitState watches = {};  // the hint
  std::atomic<bool> unaligned = false;
};
static PerOpener<PixelMemory> pixel_memory;

// A hint that is unset or not readable as a boolean counts as false, so aligned pixels are the
// default. Surfaces that exist already keep their memory; each one's flags tell how to free it.
static void MallocHintChanged(void *, const char *, const char *, const char *value) {
  pixel_memory->unaligned = VYR_GetStringBoolean(value, false);
}

static bool WantsUnalignedPixels() {
  // The hint is watched from the first allocation on, so no separate start-up call is needed.
  // Later calls only read the atomic.
  if (VYR_ShouldInit(&pixel_memory->watches))
    VYR_SetInitialized(&pixel_memory->watches, VYR_AddHintCallback(kMallocHint, MallocHintChanged, nullptr));
  return pixel_memory->unaligned;
}

void VYR_QuitSurfaces() {
  // Marking the watch as not initialized afterwards lets a later WantsUnalignedPixels register the
  // callback again.
  if (!VYR_ShouldQuit(&pixel_memory->watches)) return;
  VYR_RemoveHintCallback(kMallocHint, MallocHintChanged, nullptr);
  VYR_SetInitialized(&pixel_memory->watches, false);
}

// VYR_InitializeSurface stores the marker's address in reserved and VYR_DestroySurface clears it.
// The surface is still dereferenced here, so the pointer must be null or readable.
bool VYR_SurfaceValid(const VYR_Surface *surface) { return surface && surface->reserved == &*surface_marker; }
bool VYR_InvalidSurfaceError() { return InvalidParameter("surface"); }

// The bytes of one row. Below 8 bits a pixel, width times bits is rounded up to whole bytes: 10
// pixels of 1 bit make (10 + 7) / 8 = 2 bytes. Unless minimal is set, the row is then padded to a
// multiple of 4: those 2 bytes become 4, and 5 pixels of 3 bytes become 16 instead of 15.
static bool PackedPitch(VYR_PixelFormat format, uint32_t width, bool minimal, uint32_t *pitch) {
  int bits = BitsOf(format);
  if (!CheckedMultiply(width, uint32_t(bits < 8 ? bits : BytesOf(format)), pitch))
    return VYR_SetError("width * bpp would overflow");
  if (bits < 8) {
    // The largest value to which 7 can be added within 32 bits.
    if (*pitch > 0xFFFFFFF8) return VYR_SetError("aligning pitch would overflow");
    *pitch = (*pitch + 7) / 8;
  }
  if (minimal) return true;
  // Likewise for adding 3: 0xFFFFFFFC + 3 is 0xFFFFFFFF, which just fits.
  if (*pitch > 0xFFFFFFFC) return VYR_SetError("aligning pitch would overflow");
  *pitch = (*pitch + 3) & ~3u;
  return true;
}

// Either output may be null. Both are zeroed first, so a failing call leaves 0 in them and not an
// old value. Widths and heights are converted to unsigned, which is why CheckShape refuses
// negative ones before the creating functions get here.
bool VYR_CalculateSurfaceSize(VYR_PixelFormat format, int width, int height, size_t *size, size_t *pitch,
                              bool minimal) {
  if (size) *size = 0;
  if (pitch) *pitch = 0;
  // Neither has a size that follows from width and height. That is no error: the caller gets true
  // and zeros.
  if (!format || format == VYR_PIXELFORMAT_MJPG) return true;
  if (IsFourCC(format)) {
    size_t frame, row;
    if (!VYR_CalculateYUVSize(format, width, height, &frame, &row)) return false;
    if (size) *size = frame;
    if (pitch) *pitch = row;
    return true;
  }
  uint32_t row, whole;
  if (!PackedPitch(format, uint32_t(width), minimal, &row)) return false;
  if (row > INT32_MAX) return VYR_SetError("width * bpp would overflow");  // a pitch is an int
  // The product is checked in 32 bits, so pixels in packed formats stay below 4 GiB even where
  // size_t is wider.
  if (!CheckedMultiply(uint32_t(height), row, &whole)) return VYR_SetError("height * pitch would overflow");
  if (size) *size = whole;
  if (pitch) *pitch = row;
  return true;
}

// Fills a record over pixels that it neither allocates nor copies. On failure the record has
// already been destroyed, and freed too unless on_stack is set, so the caller must not touch or
// free it again.
bool VYR_InitializeSurface(SurfaceRecord *record, int width, int height, VYR_PixelFormat format,
                           VYR_Colorspace colorspace, VYR_PropertiesID properties, void *pixels, int pitch,
                           bool on_stack) {
  *record = {};
  // Pixels belong to the caller until CreateSurface clears this flag. A failure below therefore
  // can't free them.
  record->flags = VYR_SURFACE_CALLER_PIXELS;
  record->format = format;
  record->w = width, record->h = height;
  record->pitch = pitch;
  record->pixels = pixels;
  record->refcount = 1;
  // This has to come before the properties are copied and before any failure:
  // VYR_GetSurfaceProperties and VYR_DestroySurface both ignore a record without the marker.
  record->reserved = &*surface_marker;
  if (on_stack) record->internal_flags = kSurfaceOnStack;
  record->clip_rect = {0, 0, width, height};
  record->colorspace = colorspace ? colorspace : VYR_GetDefaultColorspaceForFormat(format);
  VYR_BlitInfo &info = record->map.info;
  // 255 means unchanged, so the modulate flags can stay off.
  info.r = info.g = info.b = info.a = 255;
  if (HasAlpha(format)) info.flags = VYR_BLITFLAG_BLEND;

  record->fmt = VYR_GetPixelFormatDetails(format);
  // Without given properties none are created here; VYR_GetSurfaceProperties makes them when they
  // are first asked for.
  if (record->fmt && (!properties || VYR_CopyProperties(properties, VYR_GetSurfaceProperties(record)))) return true;
  VYR_DestroySurface(record);
  return false;
}

// The base is zeroed first, so the view starts without blend, key or modulate flags, without locks
// and with an empty map. The palette and properties are shared without adding a holder, so the
// surface must outlive the view.
SurfaceView::SurfaceView(const SurfaceRecord *surface) : SurfaceRecord(), borrowed_(surface->props) {
  static_cast<VYR_Surface &>(*this) = *surface;
  flags = VYR_SURFACE_CALLER_PIXELS;
  // An encoded surface may have its pixels in saved_pixels only, so copying the plain pointer is
  // not enough.
  pixels = PixelsOf(surface);
  internal_flags = kSurfaceOnStack;
  props = surface->props;
  fmt = surface->fmt;
  colorspace = surface->colorspace;
  palette = surface->palette;
  clip_rect = {0, 0, w, h};
  map.info.r = map.info.g = map.info.b = map.info.a = 255;
}

// VYR_DestroySurface is not used here: it would let go of a palette on which the view has no hold.
SurfaceView::~SurfaceView() {
  VYR_InvalidateMap(&map);
  // If the surface had no properties, VYR_GetSurfaceProperties may have created some for the view
  // alone. Those differ from the borrowed ones and belong to the view.
  if (props != borrowed_) VYR_DestroyProperties(props);
}

static VYR_Surface *NewSurface(int width, int height, VYR_PixelFormat format, void *pixels, int pitch) {
  auto *surface = static_cast<SurfaceRecord *>(VYR_AllocateMemory(sizeof(SurfaceRecord)));
  if (!surface) return nullptr;
  // No memory is lost on failure, as VYR_InitializeSurface has then freed the record itself.
  return VYR_InitializeSurface(surface, width, height, format, VYR_COLORSPACE_UNKNOWN, 0, pixels, pitch, false)
             ? surface
             : nullptr;
}

static bool CheckShape(int width, int height, VYR_PixelFormat format) {
  if (width < 0) return InvalidParameter("width");
  if (height < 0) return InvalidParameter("height");
  return format || InvalidParameter("format");
}

// Pixels are attached only after the record is complete, so every failure from there on can go
// through VYR_DestroySurface.
VYR_Surface *CreateSurface(int width, int height, VYR_PixelFormat format, bool cleared) {
  size_t size, pitch;
  if (!CheckShape(width, height, format) || !VYR_CalculateSurfaceSize(format, width, height, &size, &pitch, false))
    return nullptr;
  VYR_Surface *surface = NewSurface(width, height, format, nullptr, int(pitch));
  // An empty surface and an MJPG one succeed with null pixels and keep VYR_SURFACE_CALLER_PIXELS.
  // Code that uses pixels has to allow for null.
  if (!surface || !width || !height || format == VYR_PIXELFORMAT_MJPG) return surface;

  surface->flags &= ~VYR_SURFACE_CALLER_PIXELS;
  if (WantsUnalignedPixels()) {
    surface->pixels = VYR_AllocateMemory(size);
  } else {
    // Remembers the allocator, because VYR_DestroySurface must pick the matching way to free,
    // whatever the hint says by then.
    surface->flags |= VYR_SURFACE_ALIGNED;
    surface->pixels = VYR_AllocateAligned(kPixelAlignment, size);
  }
  if (!surface->pixels) {
    VYR_DestroySurface(surface);
    return nullptr;
  }
  if (cleared) memset(surface->pixels, 0, size);
  return surface;
}

VYR_Surface *VYR_CreateSurface(int width, int height, VYR_PixelFormat format) {
  return CreateSurface(width, height, format, true);
}

VYR_Surface *VYR_CreateSurfaceFrom(int width, int height, VYR_PixelFormat format, void *pixels, int pitch) {
  if (!CheckShape(width, height, format)) return nullptr;
  // A null pointer with pitch 0 is allowed and gives a surface without pixels. With either one
  // present, the pitch is checked.
  if (pitch || pixels) {
    size_t least;
    // The minimal pitch is asked for, so tightly packed rows pass: 5 pixels of 3 bytes may have a
    // pitch of 15, though CreateSurface would use 16.
    if (!VYR_CalculateSurfaceSize(format, width, height, nullptr, &least, true)) return nullptr;
    if (pitch < 0 || size_t(pitch) < least) return InvalidParameter("pitch"), nullptr;
  }
  return NewSurface(width, height, format, pixels, pitch);
}

// Without pixels the result has the size and format but null pixels and pitch 0.
VYR_Surface *VYR_DuplicatePixels(int width, int height, VYR_PixelFormat format, VYR_Colorspace colorspace,
                                 const void *pixels, int pitch) {
  VYR_Surface *surface =
      pixels ? VYR_CreateSurface(width, height, format) : VYR_CreateSurfaceFrom(width, height, format, nullptr, 0);
  if (!surface) return nullptr;
  VYR_SetSurfaceColorspace(surface, colorspace);
  // The pixels can be null for an empty or MJPG surface. Rows are copied one by one since the two
  // pitches may differ, and only the bytes that hold pixels are taken.
  if (surface->pixels)
    CopyPixelRows(pixels, pitch, surface->pixels, surface->pitch, RowBytes(format, size_t(width)), height);
  return surface;
}

void VYR_DestroySurface(VYR_Surface *surface) {
  if (!VYR_SurfaceValid(surface)) return;
  SurfaceRecord *record = Inside(surface);
  // The flag is tested first, so a system surface does not even lose a holder. For others, only
  // the call that removes the last holder goes on.
  if (record->internal_flags & kSurfaceOfSystem || !RemoveHolder(surface)) return;
  record->internal_flags |= kSurfaceOfSystem;  // clean-ups may still look at it, and destroy it, too
  VYR_RemoveSurfaceAlternateImages(surface);
  VYR_DestroyProperties(record->props);
  VYR_InvalidateMap(&record->map);
  while (record->locked > 0) VYR_UnlockSurface(surface);
  // Comes before the pixels are freed, since an encoded surface may hold them in saved_pixels.
  VYR_UnRLESurface(surface);
  VYR_DestroyPalette(record->palette);
  record->palette = nullptr;
  if (!(record->flags & VYR_SURFACE_CALLER_PIXELS)) {
    if (record->flags & VYR_SURFACE_ALIGNED)
      VYR_FreeAligned(record->pixels);
    else
      VYR_FreeMemory(record->pixels);
  }
  // A record on the stack is still there after this, and VYR_SurfaceValid refuses it from now on.
  record->reserved = nullptr;
  if (!(record->internal_flags & kSurfaceOnStack)) VYR_FreeMemory(record);
}

// Creates the properties on first use and keeps them in the record, so later calls return the same
// ones. Returns 0 for an invalid surface.
VYR_PropertiesID VYR_GetSurfaceProperties(VYR_Surface *surface) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError(), 0;
  VYR_PropertiesID &properties = Inside(surface)->props;
  if (!properties) properties = VYR_CreateProperties();
  return properties;
}

bool VYR_LockSurface(VYR_Surface *surface) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError();
  // The encoding would no longer match once the holder of the lock writes pixels. Nested locks
  // find it dropped already.
  if (!Inside(surface)->locked) VYR_UnRLESurface(surface);
  Inside(surface)->locked++;
  surface->flags |= VYR_SURFACE_MUST_LOCK | VYR_SURFACE_LOCKED;
  return true;
}

void VYR_UnlockSurface(VYR_Surface *surface) {
  // Locks are counted: after two locks the first unlock only lowers the count to 1 and returns. An
  // unlock without a lock does nothing.
  if (!VYR_SurfaceValid(surface) || !Inside(surface)->locked || --Inside(surface)->locked) return;
  surface->flags &= ~VYR_SURFACE_LOCKED;
  VYR_UpdateSurfaceLockFlag(surface);
}

void VYR_UpdateSurfaceLockFlag(VYR_Surface *surface) {
  // An encoded surface needs a lock before its pixels are touched, even when nobody holds one at
  // the moment.
  bool needed = Inside(surface)->locked || Inside(surface)->internal_flags & kSurfaceRLEEncoded;
  surface->flags = needed ? surface->flags | VYR_SURFACE_MUST_LOCK : surface->flags & ~VYR_SURFACE_MUST_LOCK;
}

// Takes a hold of its own on the palette, so the caller keeps and later destroys its own. Null
// detaches the current palette, which works for any format.
bool VYR_SetSurfacePalette(VYR_Surface *surface, VYR_Palette *palette) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError();
  SurfaceRecord *record = Inside(surface);
  if (palette && !IsIndexed(record->format)) return VYR_SetError("Surface doesn't use a palette");
  // Fewer colours than the format can address are accepted: with 4 bits a pixel, anything up to 1
  // << 4 = 16.
  if (palette && palette->ncolors > 1 << record->fmt->bits_per_pixel)
    return VYR_SetError("Palette doesn't match surface format");
  if (palette != record->palette) {
    VYR_DestroyPalette(record->palette);
    record->palette = palette;
    if (palette) AddHolder(palette);
  }
  // Also done when the same palette is set again.
  VYR_InvalidateMap(&record->map);
  return true;
}

// The returned palette is borrowed: the surface has the only hold on it, so it goes when the
// surface is destroyed or gets another palette.
VYR_Palette *VYR_CreateSurfacePalette(VYR_Surface *surface) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError(), nullptr;
  if (!IsIndexed(surface->format)) return VYR_SetError("The surface is not indexed format"), nullptr;
  VYR_Palette *palette = VYR_CreatePalette(1 << Inside(surface)->fmt->bits_per_pixel);
  if (!palette) return nullptr;
  // With 1 bit a pixel, index 1 becomes opaque black; index 0 stays as VYR_CreatePalette left it.
  if (palette->ncolors == 2) palette->colors[1] = {0, 0, 0, 255};
  bool attached = VYR_SetSurfacePalette(surface, palette);
  // Gives up the hold from creation. After a successful attach the surface's hold remains;
  // otherwise this frees the palette.
  VYR_DestroyPalette(palette);
  return attached ? palette : nullptr;
}

VYR_Palette *VYR_GetSurfacePalette(VYR_Surface *surface) {
  return VYR_SurfaceValid(surface) ? Inside(surface)->palette : nullptr;
}

// A new set of copy flags. The map was made for the old one.
static void SetCopyFlags(VYR_Surface *surface, uint32_t flags) {
  VYR_BlitMap &map = Inside(surface)->map;
  // Setting what is already set keeps the map, so repeated calls with the same settings don't
  // force a new choice of blit.
  if (map.info.flags == flags) return;
  map.info.flags = flags;
  VYR_InvalidateMap(&map);
}
static void SetCopyFlag(VYR_Surface *surface, uint32_t flag, bool set) {
  uint32_t flags = Inside(surface)->map.info.flags;
  SetCopyFlags(surface, set ? flags | flag : flags & ~flag);
}
static bool HasCopyFlag(VYR_Surface *surface, uint32_t flag) {
  return VYR_SurfaceValid(surface) && Inside(surface)->map.info.flags & flag;
}

bool VYR_SetSurfaceRLE(VYR_Surface *surface, bool enabled) {
  if (!VYR_SurfaceValid(surface) || IsFourCC(surface->format)) return VYR_InvalidSurfaceError();
  // Only notes the wish; nothing is encoded here.
  SetCopyFlag(surface, VYR_BLITFLAG_RLE_WANTED, enabled);
  return true;
}

bool VYR_SurfaceHasRLE(VYR_Surface *surface) { return HasCopyFlag(surface, VYR_BLITFLAG_RLE_WANTED); }

bool VYR_SetSurfaceColorKey(VYR_Surface *surface, bool enabled, uint32_t key) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError();
  SurfaceRecord *record = Inside(surface);
  // With a palette the key is an index into it: 16 colours allow 0 to 15. Without one, any value
  // is taken.
  if (record->palette && key >= uint32_t(record->palette->ncolors)) return InvalidParameter("key");
  VYR_BlitInfo &info = record->map.info;
  // Disabling ignores the key argument and leaves the stored key. Enabling the same key again
  // changes nothing and keeps the map.
  if (enabled && info.colorkey != key) {
    info.colorkey = key;
    VYR_InvalidateMap(&record->map);  // an encoded picture leaves out the old key
  }
  SetCopyFlag(surface, VYR_BLITFLAG_COLORKEY, enabled);
  return true;
}

bool VYR_SurfaceHasColorKey(VYR_Surface *surface) { return HasCopyFlag(surface, VYR_BLITFLAG_COLORKEY); }

bool VYR_GetSurfaceColorKey(VYR_Surface *surface, uint32_t *key) {
  if (key) *key = 0;
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError();
  if (!VYR_SurfaceHasColorKey(surface)) return VYR_SetError("Surface doesn't have a colorkey");
  if (key) *key = Inside(surface)->map.info.colorkey;
  return true;
}

// The table of an indexed surface's colours holds them modulated.
static void ForgetModulatedColors(VYR_Surface *surface) {
  // Other formats keep their map when a modulation value changes, say from 200 to 100: the blit
  // function finds the value in the VYR_BlitInfo it is given.
  if (IsIndexed(surface->format)) VYR_InvalidateMap(&Inside(surface)->map);
}

bool VYR_SetSurfaceColorMod(VYR_Surface *surface, uint8_t r, uint8_t g, uint8_t b) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError();
  VYR_BlitInfo &info = Inside(surface)->map.info;
  // Has to compare before the new values overwrite the old ones.
  if (info.r != r || info.g != g || info.b != b) ForgetModulatedColors(surface);
  info.r = r, info.g = g, info.b = b;
  // The AND is 255 only if all three are: 255, 255, 254 gives 254 and turns modulation on.
  SetCopyFlag(surface, VYR_BLITFLAG_MODULATE_COLOR, (r & g & b) != 255);
  return true;
}

// Each output may be null. An invalid surface reports 255, the neutral value, along with the
// error.
bool VYR_GetSurfaceColorMod(VYR_Surface *surface, uint8_t *r, uint8_t *g, uint8_t *b) {
  bool valid = VYR_SurfaceValid(surface);
  if (r) *r = valid ? Inside(surface)->map.info.r : 255;
  if (g) *g = valid ? Inside(surface)->map.info.g : 255;
  if (b) *b = valid ? Inside(surface)->map.info.b : 255;
  return valid || VYR_InvalidSurfaceError();
}

bool VYR_SetSurfaceAlphaMod(VYR_Surface *surface, uint8_t alpha) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError();
  VYR_BlitInfo &info = Inside(surface)->map.info;
  if (info.a != alpha) ForgetModulatedColors(surface);
  info.a = alpha;
  SetCopyFlag(surface, VYR_BLITFLAG_MODULATE_ALPHA, alpha != 255);
  return true;
}

bool VYR_GetSurfaceAlphaMod(VYR_Surface *surface, uint8_t *alpha) {
  bool valid = VYR_SurfaceValid(surface);
  if (alpha) *alpha = valid ? Inside(surface)->map.info.a : 255;
  return valid || VYR_InvalidSurfaceError();
}

struct BlendFlag {
  VYR_BlendMode mode;
  uint32_t flag;
};
// Read in both directions, by mode when setting and by flag when getting, so each mode and each
// flag value must appear once.
static constexpr BlendFlag kBlendModes[] = {
    {VYR_BLEND_NONE, 0},
    {VYR_BLEND_ALPHA, VYR_BLITFLAG_BLEND},
    {VYR_BLEND_ADD, VYR_BLITFLAG_ADD},
    {VYR_BLEND_MODULATE, VYR_BLITFLAG_MOD},
    {VYR_BLEND_MULTIPLY, VYR_BLITFLAG_MUL},
    {VYR_BLEND_ALPHA_PREMULTIPLIED, VYR_BLITFLAG_BLEND_PREMULTIPLIED},
    {VYR_BLEND_ADD_PREMULTIPLIED, VYR_BLITFLAG_ADD_PREMULTIPLIED},
};

bool VYR_SetSurfaceBlendMode(VYR_Surface *surface, VYR_BlendMode mode) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError();
  if (mode == VYR_BLEND_INVALID) return InvalidParameter("blendMode");
  // Everything but the blend bits is kept, such as the colour key, modulation and the RLE wish.
  uint32_t others = Inside(surface)->map.info.flags & ~kBlendFlags;
  for (const BlendFlag &known : kBlendModes) {
    if (known.mode != mode) continue;
    SetCopyFlags(surface, others | known.flag);
    return true;
  }
  // An unknown mode is refused, yet the old blend mode is gone: the surface now copies as with
  // VYR_BLEND_NONE. VYR_BLEND_INVALID, by contrast, changes nothing.
  SetCopyFlags(surface, others);
  return NotSupported();
}

bool VYR_GetSurfaceBlendMode(VYR_Surface *surface, VYR_BlendMode *mode) {
  if (mode) *mode = VYR_BLEND_INVALID;
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError();
  uint32_t flag = Inside(surface)->map.info.flags & kBlendFlags;
  // No blend bits match the entry for VYR_BLEND_NONE. A mixture that equals no entry leaves
  // VYR_BLEND_INVALID in place.
  for (const BlendFlag &known : kBlendModes)
    if (mode && known.flag == flag) *mode = known.mode;
  return true;
}

bool VYR_SetSurfaceClipRect(VYR_Surface *surface, const VYR_Rect *rect) {
  if (!VYR_SurfaceValid(surface)) return false;
  VYR_Rect whole = {0, 0, surface->w, surface->h};
  // The stored rectangle is the part inside the surface, and the return value is that of the
  // intersection. For a surface of 100 by 100, a rectangle at 90, 90 of 20 by 20 is kept as 10 by
  // 10. A null rect restores the whole surface.
  if (rect) return VYR_GetRectIntersection(rect, &whole, &Inside(surface)->clip_rect);
  Inside(surface)->clip_rect = whole;
  return true;
}

bool VYR_GetSurfaceClipRect(VYR_Surface *surface, VYR_Rect *rect) {
  bool valid = VYR_SurfaceValid(surface);
  // An invalid surface yields an empty rectangle, so the caller doesn't go on with an
  // uninitialised one.
  if (rect) *rect = valid ? Inside(surface)->clip_rect : VYR_Rect{};
  if (!valid) return VYR_InvalidSurfaceError();
  return rect || InvalidParameter("rect");
}

// Drops one hold only: a surface that others hold too survives its property.
static void VYR_DestroySurfacePropertyValue(void *, void *value) {
  VYR_DestroySurface(static_cast<VYR_Surface *>(value));
}

bool VYR_SetSurfaceProperty(VYR_PropertiesID properties, const char *name, VYR_Surface *surface) {
  return VYR_SetPointerPropertyWithCleanup(properties, name, surface, VYR_DestroySurfacePropertyValue, nullptr);
}
