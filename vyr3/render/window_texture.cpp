// A window framebuffer made of a renderer with one texture: what is drawn in memory goes to the graphics hardware in
// one copy. And what else video asks renderers for. The video thread.
#include <vyr3/hints.h>
#include <vyr3/memory.h>
#include <vyr3/string.h>

#include <algorithm>
#include <initializer_list>

#include "base/numbers.h"
#include "base/owner.h"
#include "core/objects.h"
#include "pixels/format_p.h"
#include "pixels/surface_p.h"
#include "render_p.h"
#include "video/window_p.h"

// Gives a window a block of memory to draw in and shows it through a hardware renderer. One
// record, kept as a property of the window, ties together the renderer, its streaming texture and
// the pixels. Creating the framebuffer builds or reuses that record, an update uploads the changed
// rows, draws the texture and presents it, and destruction takes everything down. The record also
// hangs on the renderer's own properties, so that its pointers can be cleared when the renderer
// ends first. Callers come in through the table at the end, and an update fails unless creation
// has come before it.
constexpr char kProperty[] = "VYR.internal.window.texturedata";

// The texture goes with its renderer, while the pixels belong to this record. After the
// application destroys the renderer, the record and its pixels live on until the framebuffer is
// created anew or destroyed.
struct VYR_WindowTextureData {
  VYR_Renderer *renderer;  // null: the application has destroyed it
  VYR_Texture *texture;
  uint8_t *pixels;
  int pitch;
};

static VYR_WindowTextureData *DataOf(VYR_Window *window) {
  return static_cast<VYR_WindowTextureData *>(VYR_GetPointerProperty(window->props, kProperty, nullptr));
}

// A word must match the whole text: "Software" matches "software", but the list "opengl,software"
// does not and is passed on as driver names.
static bool IsAny(const char *text, std::initializer_list<const char *> words) {
  return std::any_of(words.begin(), words.end(), [=](auto word) { return !VYR_CompareStringsCaseless(text, word); });
}

// The hint for framebuffers is a plain yes or no, or the names of drivers.
static const char *AccelerationHint() { return VYR_GetHint("VYR_FRAMEBUFFER_ACCELERATION"); }
// For digits the first character decides. A hint that is not set is no refusal, so a texture is
// wanted by default.
static bool IsNo(const char *hint) { return hint && (*hint == '0' || IsAny(hint, {"false", "software"})); }
static bool IsYes(const char *hint) { return !hint || !*hint || *hint == '1' || IsAny(hint, {"true"}); }

static bool TextureWanted() { return !IsNo(AccelerationHint()); }

// The drivers that the user asked for; empty: any.
static const char *WantedDrivers() {
  const char *names = AccelerationHint();
  // A hint such as "opengl" is neither yes nor no, so it is itself the list of drivers. With "1",
  // or no hint at all, the choice falls to the second hint, which may be null too.
  if (IsYes(names) || IsNo(names)) names = VYR_GetHint("VYR_RENDER_DRIVER");
  return names && !IsAny(names, {"software"}) ? names : "";
}

static VYR_Renderer *CreateHardwareRenderer(VYR_Window *window) {
  const char *names = WantedDrivers();
  VYR_Renderer *renderer = CreateRendererForWindowSurface(window, names);
  // If drivers were named, the error from the attempt to create them stays, as it tells more.
  if (!renderer && !*names) VYR_SetError("No hardware accelerated renderers available");
  return renderer;
}

// When the window ends first, the renderer's record is still ours to free.
static void RendererEnded(void *, void *value) {
  auto *data = static_cast<VYR_WindowTextureData *>(value);
  data->texture = nullptr;
  // A renderer destroyed by the application is no longer a valid object, and keeping the pointer
  // would make VYR_DestroyWindowTexture destroy it a second time.
  if (!VYR_ObjectValid(data->renderer, VYR_OBJECT_RENDERER)) data->renderer = nullptr;
}

static VYR_WindowTextureData *CreateData(VYR_Window *window) {
  OwnedMemory<VYR_WindowTextureData> data(AllocateRecord<VYR_WindowTextureData>());
  // Declared after data, so on failure it is destroyed first: its cleanup still writes to the
  // record, which must be alive then. Without a record no renderer is made.
  Owner<VYR_Renderer, VYR_DestroyRenderer> renderer(data ? CreateHardwareRenderer(window) : nullptr);
  // The window gets its property last, so DataOf never finds a record whose setup failed.
  if (!renderer ||
      !VYR_SetPointerPropertyWithCleanup(VYR_GetRendererProperties(renderer.Get()), kProperty, data.Get(),
                                         RendererEnded, nullptr) ||
      !VYR_SetPointerProperty(VYR_GetWindowProperties(window), kProperty, data.Get())) {
    return nullptr;
  }
  data->renderer = renderer.Take();
  return data.Take();
}

// The first format that can be drawn in with ease, and with alpha if the window is transparent.
static VYR_PixelFormat ChooseFormat(const VYR_PixelFormat *formats, bool transparent) {
  // The list ends with a zero format. For a transparent window and the list XRGB8888, ARGB8888,
  // the first passes the type checks but lacks alpha, so the second is returned. If nothing suits,
  // the list's first entry is used, whatever its kind.
  for (const VYR_PixelFormat *format = formats; *format; format++) {
    if (IsFourCC(*format) || IsIndexed(*format) || IsFloat(*format) || IsTenBit(*format)) continue;
    if (!transparent || HasAlpha(*format)) return *format;
  }
  return *formats;
}

// Keeps the renderer for the next texture. The pointers are cleared because creation may fail
// right afterwards, and the record stays with the window.
static void DropTexture(VYR_WindowTextureData *data) {
  if (data->texture) VYR_DestroyTexture(data->texture);
  VYR_FreeMemory(data->pixels);
  data->texture = nullptr;
  data->pixels = nullptr;
}

static bool CreatePixels(VYR_WindowTextureData *data, VYR_PixelFormat format, int w, int h) {
  int row;
  size_t size;
  if (!CheckedMultiply(BytesOf(format), w, &row) || !CheckedAdd(row, 3, &row)) return VYR_SetOutOfMemoryError();
  // Rounds the row up to a multiple of four bytes: 5 pixels of 3 bytes give 15, plus 3 is 18, and
  // clearing the low two bits leaves 16.
  data->pitch = row & ~3;
  if (!CheckedMultiply(size_t(data->pitch), size_t(h), &size)) return VYR_SetOutOfMemoryError();
  // An empty window still gets one byte, so that null means failure and nothing else.
  data->pixels = static_cast<uint8_t *>(VYR_AllocateMemory(size ? size : 1));
  return data->pixels;
}

static void VYR_DestroyWindowTexture(VYR_VideoDevice *, VYR_Window *window) {
  VYR_WindowTextureData *data = DataOf(window);
  if (!data) return;
  VYR_ClearProperty(window->props, kProperty);
  // This runs RendererEnded, which writes to data, so the record has to be freed after it.
  VYR_DestroyRenderer(data->renderer);  // and its texture
  VYR_FreeMemory(data->pixels);
  VYR_FreeMemory(data);
}

static bool VYR_CreateWindowTexture(VYR_VideoDevice *, VYR_Window *window, VYR_PixelFormat *format, void **pixels,
                                    int *pitch) {
  VYR_WindowTextureData *data = DataOf(window);
  // A record without a renderer can't be revived. It is freed here, and data is reset so that the
  // next line builds a new one.
  if (data && !data->renderer) VYR_DestroyWindowTexture(nullptr, window), data = nullptr;
  if (!data && !(data = CreateData(window))) return false;
  int w, h;
  if (!VYR_GetWindowSizeInPixels(window, &w, &h)) return false;
  auto *formats = static_cast<const VYR_PixelFormat *>(
      VYR_GetPointerProperty(VYR_GetRendererProperties(data->renderer), "VYR.renderer.texture_formats", nullptr));
  if (!formats) return false;

  // Up to here a failure leaves the former texture and pixels in place; from here on they are
  // gone, and pointers handed out earlier are no longer valid.
  DropTexture(data);
  *format = ChooseFormat(formats, window->flags & VYR_WINDOW_TRANSPARENT);
  data->texture = VYR_CreateTexture(data->renderer, *format, VYR_TEXTUREACCESS_STREAMING, w, h);
  if (!data->texture || !CreatePixels(data, *format, w, h)) return false;
  // The texture replaces what is in the window, alpha included, instead of being blended over the
  // last frame.
  VYR_SetTextureBlendMode(data->texture, VYR_BLEND_NONE);
  VYR_SetRenderViewport(data->renderer, nullptr);
  *pixels = data->pixels;
  *pitch = data->pitch;
  return true;
}

static bool VYR_SetWindowTextureVSync(VYR_VideoDevice *, VYR_Window *window, int vsync) {
  VYR_WindowTextureData *data = DataOf(window);
  return data && VYR_SetRenderVSync(data->renderer, vsync);
}

static bool VYR_GetWindowTextureVSync(VYR_VideoDevice *, VYR_Window *window, int *vsync) {
  VYR_WindowTextureData *data = DataOf(window);
  return data && VYR_GetRenderVSync(data->renderer, vsync);
}

static bool VYR_UpdateWindowTexture(VYR_VideoDevice *, VYR_Window *window, const VYR_Rect *rects, int count) {
  VYR_WindowTextureData *data = DataOf(window);
  if (!data || !data->texture) return VYR_SetError("No window texture data");
  // Its size, not the window's, which may have changed since.
  VYR_Rect rows;
  // No rows to show counts as success, and nothing is presented.
  if (!VYR_GetSpanEnclosingRect(data->texture->w, data->texture->h, count, rects, &rows)) return true;
  // The offset counts whole rows and no columns: with y = 10 and a pitch of 2560 the upload starts
  // at byte 25600.
  const uint8_t *first = data->pixels + size_t(rows.y) * size_t(data->pitch);
  // Only the changed rows are uploaded, but the whole texture is drawn, as it still holds the
  // other rows from earlier updates. The first step that fails ends the chain.
  return VYR_UpdateTexture(data->texture, &rows, first, data->pitch) &&
         VYR_RenderTexture(data->renderer, data->texture, nullptr, nullptr) && VYR_RenderPresent(data->renderer);
}

// Null also stands for a renderer whose driver draws to the window's surface itself, as that one
// does not compete for the window.
static const char *NameOfOtherRenderer(VYR_Window *window) {
  const VYR_Renderer *renderer = VYR_GetWindowRenderer(window);
  return renderer && !renderer->driver->draws_window_surface ? renderer->name : nullptr;
}

static void Flush(VYR_Window *window) {
  if (VYR_Renderer *renderer = VYR_GetWindowRenderer(window)) VYR_FlushRenderer(renderer);
}

const WindowRendering kWindowRendering = {
    .texture = {VYR_CreateWindowTexture, VYR_UpdateWindowTexture, VYR_DestroyWindowTexture, VYR_SetWindowTextureVSync,
                VYR_GetWindowTextureVSync},
    .texture_wanted = TextureWanted,
    .name_of_other_renderer = NameOfOtherRenderer,
    .end_renderer = VYR_DestroyRendererWithoutFreeing,
    .flush = Flush,
};
