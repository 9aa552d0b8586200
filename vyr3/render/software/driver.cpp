// The software driver: textures are surfaces, and drawing is done by the processor. One thread a renderer.
#include <vyr3/hints.h>

#include <cmath>
#include <utility>

#include "base/numbers.h"
#include "base/owner.h"
#include "driver_p.h"
#include "pixels/format_p.h"
#include "pixels/surface_p.h"

namespace {
// The renderer's own record, reached through DataOf. target is borrowed from a texture; output is
// a counted hold that DestroyRenderer gives back.
struct SoftwareData {
  VYR_Surface *target;  // of the texture that is drawn into; null: the output
  VYR_Surface *output;  // held; null: the window's, which may change and is asked for each time
};
}  // namespace

static SoftwareData *DataOf(VYR_Renderer *renderer) { return static_cast<SoftwareData *>(renderer->internal); }

// Rounds to the nearest: 0.5 gives 128. Values above 1 end at 255; negative ones and NaN fail the
// comparison and give 0.
static uint8_t ToByte(float value) { return uint8_t((value > 0 ? std::min(value, 1.0f) : 0.0f) * 255 + 0.5f); }
// Alpha is left unscaled. The product is limited after scaling, so 0.5 times 4 gives 255.
VYR_Color ToByteColor(const VYR_FColor &color, float scale) {
  return {ToByte(color.r * scale), ToByte(color.g * scale), ToByte(color.b * scale), ToByte(color.a)};
}

// Also handed to SW_DrawCommands, which gets from a command's texture to its pixels this way.
static VYR_Surface *SurfaceOf(RenderTexture *texture) { return static_cast<VYR_Surface *>(texture->internal); }

// What to draw into now. Null with an error.
static VYR_Surface *GetDrawSurface(VYR_Renderer *renderer) {
  SoftwareData *data = DataOf(renderer);
  if (data->target) return data->target;
  return renderer->window ? VYR_GetWindowSurface(renderer->window) : data->output;
}

// The size of the output, even while a texture is the target. Without a window, output is set, as
// SW_CreateRendererForSurface stores it then.
static bool GetOutputSize(VYR_Renderer *renderer, int *w, int *h) {
  if (renderer->window) return VYR_GetWindowSizeInPixels(renderer->window, w, h);
  const VYR_Surface *output = DataOf(renderer)->output;
  *w = output->w;
  *h = output->h;
  return true;
}

static bool CreateTexture(VYR_Renderer *, RenderTexture *texture, VYR_PropertiesID) {
  VYR_Surface *surface = VYR_CreateSurface(texture->w, texture->h, texture->format);
  // Stored before the steps that may still fail, so that DestroyTexture finds the surface whatever
  // happens after.
  texture->internal = surface;
  if (!surface) return VYR_SetError("Can't create surface");
  bool target = texture->access == VYR_TEXTUREACCESS_TARGET;  // what is drawn is sRGB
  VYR_SetSurfaceColorspace(surface, target ? VYR_COLORSPACE_SRGB : texture->colorspace);
  // An indexed surface gets a palette of its own at once; ChangeTexturePalette may replace it
  // later.
  if (IsIndexed(texture->format) && !VYR_CreateSurfacePalette(surface)) return VYR_SetError("Can't create palette");
  return VYR_SetSurfaceBlendMode(surface, texture->blendMode);
}

static void DestroyTexture(VYR_Renderer *, RenderTexture *texture) { VYR_DestroySurface(SurfaceOf(texture)); }

// The rectangle is not checked here and must lie within the texture.
static bool UpdateTexture(VYR_Renderer *, RenderTexture *texture, const VYR_Rect *rect, const void *pixels, int pitch) {
  VYR_Surface *surface = SurfaceOf(texture);
  size_t bytes = BytesOf(surface->format);
  auto *from = static_cast<const uint8_t *>(pixels);
  // With 4 bytes a pixel and a pitch of 400, a rectangle at 10, 2 starts at byte 840.
  uint8_t *to = static_cast<uint8_t *>(surface->pixels) + ptrdiff_t(rect->y) * surface->pitch + rect->x * bytes;
  // Row by row, as the two pitches may differ; what lies beyond the rectangle's width in a row is
  // left alone.
  for (int y = 0; y < rect->h; ++y, from += pitch, to += surface->pitch) memcpy(to, from, rect->w * bytes);
  return true;
}

// Hands out the surface's own pixels, so what is written there is in the texture at once and needs
// no copying back. The pitch is that of the whole surface, not of the rectangle.
static bool LockTexture(VYR_Renderer *, RenderTexture *texture, const VYR_Rect *rect, void **pixels, int *pitch) {
  VYR_Surface *surface = SurfaceOf(texture);
  *pixels = static_cast<uint8_t *>(surface->pixels) + ptrdiff_t(rect->y) * surface->pitch +
            rect->x * BytesOf(surface->format);
  *pitch = surface->pitch;
  return true;
}

static bool SetRenderTarget(VYR_Renderer *renderer, RenderTexture *texture) {
  // The surface is not held: the texture has to outlive its time as the target.
  DataOf(renderer)->target = texture ? SurfaceOf(texture) : nullptr;
  return true;
}

// Copies from whatever is drawn into now, target or output. The caller gets a new surface, or null
// with an error.
static VYR_Surface *ReadPixels(VYR_Renderer *renderer, const VYR_Rect *rect) {
  VYR_Surface *surface = GetDrawSurface(renderer);
  if (!surface) return nullptr;
  // Written as subtractions, so that a huge width can't overflow a sum. In a surface 100 wide, a
  // rectangle at 40 may be up to 60 wide.
  if (rect->x < 0 || rect->y < 0 || rect->w > surface->w - rect->x || rect->h > surface->h - rect->y) {
    return VYR_SetError("Tried to read outside of surface bounds"), nullptr;
  }
  auto *pixels = static_cast<uint8_t *>(surface->pixels) + ptrdiff_t(rect->y) * surface->pitch +
                 rect->x * BytesOf(surface->format);
  VYR_Surface *copy =
      VYR_DuplicatePixels(rect->w, rect->h, surface->format, VYR_COLORSPACE_SRGB, pixels, surface->pitch);
  // The copied pixels of an indexed surface are numbers into its palette, and mean nothing without
  // it.
  if (copy && Inside(surface)->palette) VYR_SetSurfacePalette(copy, Inside(surface)->palette);
  return copy;
}

static bool RunCommandQueue(VYR_Renderer *renderer, VYR_RenderCommand *first, void *vertices, size_t) {
  const VYR_Surface *output = DataOf(renderer)->output;
  // Nobody will see what is left to draw, and the application may have freed the pixels.
  if (renderer->destroyed && output && output->refcount == 1) return true;
  VYR_Surface *surface = GetDrawSurface(renderer);
  // The null end makes SW_DrawCommands run the list to its last command.
  return surface && SW_DrawCommands(surface, first, nullptr, vertices, SurfaceOf);
}

// Without a window there is nothing to show, and the result is false.
static bool Present(VYR_Renderer *renderer) { return renderer->window && VYR_UpdateWindowSurface(renderer->window); }

static bool SetVSync(VYR_Renderer *renderer, int vsync) { return VYR_SetWindowSurfaceVSync(renderer->window, vsync); }

static void DestroyRenderer(VYR_Renderer *renderer) {
  // Null for a renderer with a window, whose surface is given back by the window call instead.
  VYR_Surface *output = DataOf(renderer)->output;
  if (renderer->window) VYR_DestroyWindowSurface(renderer->window);
  if (output && Inside(output)->internal_flags & kSurfaceOfSystem)
    RemoveHolder(output);  // VYR_DestroySurface ignores that of a window
  else
    VYR_DestroySurface(output);
  VYR_FreeMemory(renderer->internal);
}

// Serves lines as well: both store whole pixels and differ only in how the command is drawn. If
// there is no room, stored is null, the loop is skipped and the result is false.
static bool QueuePoints(VYR_Renderer *renderer, VYR_RenderCommand *command, const VYR_FPoint *points, int count) {
  auto *stored = AddVertices<VYR_Point>(renderer, command, count);
  for (int i = 0; stored && i < count; ++i) stored[i] = {Floored(points[i].x), Floored(points[i].y)};
  return stored;
}

// What begins where something else ends leaves no gap, and covers nothing of it. What covers everything still does, as
// each edge is bounded by itself.
static void ToPixels(float start, float length, int *first, int *count) {
  *first = Floored(start);
  *count = Floored(double(start) + length) - *first;
  // A negative length reaches back from its start: start 10 and length -4 give first 10 and count
  // -4, which turn into 6 and 4.
  if (*count < 0) *first += *count, *count = -*count;
}
// Start and end are rounded, not the size. A rectangle from 0.4 with a width of 10.3 covers pixels
// 0 to 9, and its neighbour from 10.7 begins at 10.
static VYR_Rect ToRect(const VYR_FRect &rect) {
  VYR_Rect pixels;
  ToPixels(rect.x, rect.w, &pixels.x, &pixels.w);
  ToPixels(rect.y, rect.h, &pixels.y, &pixels.h);
  return pixels;
}

static bool QueueFillRects(VYR_Renderer *renderer, VYR_RenderCommand *command, const VYR_FRect *rects, int count) {
  auto *stored = AddVertices<VYR_Rect>(renderer, command, count);
  for (int i = 0; stored && i < count; ++i) stored[i] = ToRect(rects[i]);
  return stored;
}

static bool QueueCopy(VYR_Renderer *renderer, VYR_RenderCommand *command, RenderTexture *, const VYR_FRect *source,
                      const VYR_FRect *destination) {
  auto *stored = AddVertices<CopyData>(renderer, command, 1);
  // The source is cut toward zero to whole texels, while the destination is rounded by its edges,
  // as filled rectangles are.
  if (stored) *stored = {Truncated(*source), ToRect(*destination)};
  return stored;
}

// Quarter turns move whole pixels. What they lead to is rounded like any other rectangle, so that neighbours stay
// neighbours; this is the upright rectangle that gets there by turning about its middle.
static VYR_Rect BeforeQuarterTurns(int turns, const VYR_FRect &rect, const VYR_FPoint &center, float scale_x,
                                   float scale_y) {
  float w = rect.w, h = rect.h, x = w / 2 - center.x, y = h / 2 - center.y;  // the middle, seen from the centre
  for (int i = 0; i < turns; ++i) {
    std::swap(w, h);
    // A quarter turn takes x, y to -y, x: the exchange puts the old x into y and returns the old
    // y. So 3, 1 becomes -1, 3.
    x = -std::exchange(y, x);
  }
  // From the middle back to the left upper corner of the turned rectangle, with the sizes as
  // swapped.
  x += rect.x + center.x - w / 2, y += rect.y + center.y - h / 2;
  // Scaled after turning, as the scales belong to the axes of the target and not to those of the
  // picture.
  VYR_Rect turned = ToRect({x * scale_x, y * scale_y, w * scale_x, h * scale_y}), upright = turned;
  if (turns & 1) std::swap(upright.w, upright.h);
  // Gives both rectangles the same middle. If 20 by 50 at 100, 100 was turned from 50 by 20, the
  // upright one lies at 85, 115. An odd difference moves the middle half a pixel to the left or
  // up. The shift rounds down for negative differences too; a division would give 114 here.
  upright.x -= (upright.w - turned.w + 1) >> 1, upright.y -= (upright.h - turned.h + 1) >> 1;
  return Bounded(upright);
}

// Stores one record that CopyTurned reads later. Quarter turns and other angles differ in how the
// place is rounded and in which centre they turn about.
static bool QueueRotatedCopy(VYR_Renderer *renderer, VYR_RenderCommand *command, RenderTexture *,
                             const VYR_FRect *source, const VYR_FRect *destination, double angle,
                             const VYR_FPoint *center, VYR_FlipMode flip, float scale_x, float scale_y) {
  auto *stored = AddVertices<TurnedCopyData>(renderer, command, 1);
  if (!stored) return false;
  Turn turn = {angle,
               {center->x * scale_x, center->y * scale_y},
               command->data.draw.texture_scale_mode == VYR_SCALEMODE_LINEAR,
               bool(flip & VYR_FLIP_HORIZONTAL),
               bool(flip & VYR_FLIP_VERTICAL)};
  VYR_Rect place;
  // A negative result means that the angle is no whole number of quarter turns.
  if (int turns = QuarterTurns(angle); turns >= 0) {
    place = BeforeQuarterTurns(turns, *destination, *center, scale_x, scale_y);
    // BeforeQuarterTurns has already worked the given centre into the place, so what remains is a
    // turn about the middle.
    turn.centre = {float(place.w) / 2, float(place.h) / 2};
  } else {
    place = ToRect(
        {destination->x * scale_x, destination->y * scale_y, destination->w * scale_x, destination->h * scale_y});
    // With unequal scales a turned rectangle is no longer a rectangle on the target; the ratio
    // lets the drawing allow for that. Scales of 2 and 1 give 2. If either is zero or negative,
    // stretch keeps its initial value.
    if (scale_x > 0 && scale_y > 0) turn.stretch = std::clamp(double(scale_x) / scale_y, 1.0 / 4096, 4096.0);
  }
  *stored = {Truncated(*source), place, turn};
  return true;
}

// Writes out the vertices one by one in drawing order, so that DrawTriangles can take them in
// threes without an index list.
static bool QueueGeometry(VYR_Renderer *renderer, VYR_RenderCommand *command, RenderTexture *texture,
                          const GeometryData &geometry) {
  int count = geometry.Count();
  auto *stored = AddVertices<TriangleVertex>(renderer, command, count);
  float scale = command->data.draw.color_scale;
  for (int i = 0; stored && i < count; ++i) {
    // i counts the vertices to draw, j is the one it stands for; the same j may come up several
    // times.
    int j = geometry.Vertex(i);
    const float *xy = geometry.Position(j);
    TriangleVertex &vertex = stored[i];
    // Rounded to a whole pixel first and doubled after, so the stored value is even: 10.6 becomes
    // 20. DrawTriangles relies on the doubling when it adds the viewport.
    vertex.position = {2 * Floored(xy[0] * geometry.scale_x), 2 * Floored(xy[1] * geometry.scale_y)};
    // The scale is worked into the vertex here, as DrawTriangles does not pass on the command's
    // own colour.
    vertex.color = ToByteColor(geometry.Color(j), scale);
    vertex.texel = {};
    if (!texture) continue;
    const float *uv = geometry.Texel(j);
    // From fractions of the texture to texels: 0.5 of a width of 64 is 32. Values outside 0 to 1
    // are kept, and the address modes given to TriangleDrawer apply to them.
    vertex.texel = {Truncated(uv[0] * float(texture->w)), Truncated(uv[1] * float(texture->h))};
  }
  return stored;
}

static bool CreatePalette(VYR_Renderer *, VYR_TexturePalette *palette) {
  // Has 256 entries, as many as a pixel of 8 bits can name. UpdatePalette fills them from entry 0.
  palette->internal = VYR_CreatePalette(256);
  return palette->internal;
}
static bool UpdatePalette(VYR_Renderer *, VYR_TexturePalette *palette, int count, VYR_Color *colors) {
  return VYR_SetPaletteColors(static_cast<VYR_Palette *>(palette->internal), colors, 0, count);
}
static void DestroyPalette(VYR_Renderer *, VYR_TexturePalette *palette) {
  VYR_DestroyPalette(static_cast<VYR_Palette *>(palette->internal));
}
// Null takes the palette off the surface again.
static bool ChangeTexturePalette(VYR_Renderer *, RenderTexture *texture) {
  return VYR_SetSurfacePalette(SurfaceOf(texture),
                               texture->palette ? static_cast<VYR_Palette *>(texture->palette->internal) : nullptr);
}

static constexpr RenderOperations kSoftwareOperations = {
    .get_output_size = GetOutputSize,
    .queue_draw_points = QueuePoints,
    .queue_draw_lines = QueuePoints,
    .queue_fill_rects = QueueFillRects,
    .queue_copy = QueueCopy,
    .queue_copy_ex = QueueRotatedCopy,
    .queue_geometry = QueueGeometry,
    .run_command_queue = RunCommandQueue,
    .create_texture = CreateTexture,
    .destroy_texture = DestroyTexture,
    .update_texture = UpdateTexture,
    .lock_texture = LockTexture,
    .create_palette = CreatePalette,
    .update_palette = UpdatePalette,
    .destroy_palette = DestroyPalette,
    .change_texture_palette = ChangeTexturePalette,
    .set_render_target = SetRenderTarget,
    .render_read_pixels = ReadPixels,
    .render_present = Present,
    .set_vsync = SetVSync,
    .destroy_renderer = DestroyRenderer,
};

// Formats with and without alpha, side by side.
static constexpr VYR_PixelFormat kPairs[][2] = {
    {VYR_PIXELFORMAT_XRGB4444, VYR_PIXELFORMAT_ARGB4444}, {VYR_PIXELFORMAT_XBGR4444, VYR_PIXELFORMAT_ABGR4444},
    {VYR_PIXELFORMAT_XRGB1555, VYR_PIXELFORMAT_ARGB1555}, {VYR_PIXELFORMAT_XBGR1555, VYR_PIXELFORMAT_ABGR1555},
    {VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_ARGB8888}, {VYR_PIXELFORMAT_XBGR8888, VYR_PIXELFORMAT_ABGR8888},
    {VYR_PIXELFORMAT_RGBX8888, VYR_PIXELFORMAT_RGBA8888}, {VYR_PIXELFORMAT_BGRX8888, VYR_PIXELFORMAT_BGRA8888}};

// The target's own format first: textures in it are the fastest. Then those of the same order with 8 bits a channel.
static bool AddTextureFormats(VYR_Renderer *renderer, VYR_PixelFormat format) {
  // After a failure the later calls are skipped, as added stays false, and the result tells of it.
  bool added = VYR_AddSupportedTextureFormat(renderer, format);
  for (auto &pair : kPairs) {
    for (int i = 0; i < 2; ++i) {
      // For a format in the table its partner follows, the one with alpha for the one without and
      // the other way round.
      if (pair[i] == format) added = added && VYR_AddSupportedTextureFormat(renderer, pair[1 - i]);
    }
  }
  int type = TypeOf(format);
  bool packed = type == kPacked8 || type == kPacked16 || type == kPacked32;
  if (!packed || LayoutOf(format) != 6) {
    constexpr int kFamilies[] = {4, 4, 6, 4, 6, 5, 7, 5, 7};  // by order: the pair in kPairs
    // Other orders, and formats that are not packed, use entry 0, which keeps the index within the
    // table. Order 2, for example, leads to pair 6, RGBX8888 and RGBA8888.
    int order = packed && OrderOf(format) <= 8 ? OrderOf(format) : 0;
    for (VYR_PixelFormat wide : kPairs[kFamilies[order]])
      added = added && VYR_AddSupportedTextureFormat(renderer, wide);
  }
  return added && VYR_AddSupportedTextureFormat(renderer, VYR_PIXELFORMAT_INDEX8);
}

// Used for a plain surface and, through SW_CreateRenderer, for that of a window. The checks come
// before anything is allocated or held, so a refusal there leaves nothing to undo.
bool SW_CreateRendererForSurface(VYR_Renderer *renderer, VYR_Surface *surface, VYR_PropertiesID properties) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError();
  // Lets through packed formats of one to four whole bytes a pixel, as pixels are reached by
  // counting bytes.
  if (!IsPacked(surface->format) || BitsOf(surface->format) < 8 || BytesOf(surface->format) > 4) {
    return VYR_SetError("Unsupported surface format");
  }
  VYR_SetupRendererColorspace(renderer, properties);
  if (renderer->output_colorspace != VYR_COLORSPACE_SRGB) return VYR_SetError("Unsupported output colorspace");
  auto *data = AllocateRecord<SoftwareData>();
  if (!data) return false;
  // The surface of a window is not held, as GetDrawSurface asks the window for it each time.
  if (!renderer->window) AddHolder(surface), data->output = surface;
  // From here on DestroyRenderer can find the record and the hold on the surface, also if adding
  // the formats fails.
  renderer->internal = data;
  renderer->tiles_by_copies = renderer->prefers_rects = renderer->has_own_lines = renderer->output_remains = true;
  renderer->ops = kSoftwareOperations;
  return AddTextureFormats(renderer, surface->format);
}

// The window's own picture must not wait for the display as well: that is the renderer's to decide.
static VYR_Surface *FetchWindowSurface(VYR_Window *window, VYR_PropertiesID properties) {
  const char *vsync = VYR_GetHint("VYR_RENDER_VSYNC");
  // A hint with a text in it is a choice already made, and is left as it is.
  if (vsync && *vsync) return VYR_GetWindowSurface(window);
  bool wanted = VYR_GetBooleanProperty(properties, VYR_PROP_RENDERER_CREATE_PRESENT_VSYNC, false);
  // VYR_GetWindowSurface takes no such argument, so the wish is passed on through the hint, for
  // the length of that call.
  VYR_SetHint("VYR_RENDER_VSYNC", wanted ? "1" : "0");
  VYR_Surface *surface = VYR_GetWindowSurface(window);
  VYR_SetHint("VYR_RENDER_VSYNC", "");
  return surface;
}

static bool SW_CreateRenderer(VYR_Renderer *renderer, VYR_Window *window, VYR_PropertiesID properties) {
  VYR_Surface *surface = FetchWindowSurface(window, properties);
  if (!surface) return false;
  if (SW_CreateRendererForSurface(renderer, surface, properties)) return true;
  // The surface was fetched for this renderer, so a failure gives it back to the window.
  VYR_DestroyWindowSurface(window);
  return false;
}

const VYR_RenderDriver SW_RenderDriver = {SW_CreateRenderer, "software", true};
