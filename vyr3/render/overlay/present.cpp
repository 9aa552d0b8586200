// How a frame reaches the screen: as one texture in the layer, as one colour, as a picture in the layer, or without any
// layer. One thread a renderer.
#include <proto/cybergraphics.h>
#include <vyr3/format.h>
#include <vyr3/timer.h>

#include "overlay_p.h"

// Presents a finished frame by the cheapest way that works. ShowFrame tries a single texture in
// the layer, then a plain colour, then leaving the picture as it is, and last the composition,
// which goes into a layer or, failing that, into the window. Each way returns false to hand the
// frame on to the next. What the layer holds is remembered in direct_texture, direct_generation,
// direct_source and layer_filled, so an unchanged picture isn't written twice. OVL_PresentComposed
// clears the state of the frame afterwards, whatever the outcome.
static void WaitIfWanted(const VYR_OverlayData *data) {
  if (data->vsync) WaitTOF();
}

// Formats that the display refuses are followed by simpler ones.
static bool SetupForTexture(VYR_OverlayData *data, Window *win) {
  const PendingCopy &copy = data->pending;
  // Only a composed layer is given up slowly. A direct one changes at once, as when a film goes on
  // in another size.
  bool defer = data->layer && data->plan.mode == kComposed, filter = copy.scale_mode == VYR_SCALEMODE_LINEAR;
  uint32_t format = OVL_ChooseSourceFormat(data, win, copy.texture), former;
  // A refusal makes OVL_ChooseSourceFormat answer with a simpler format, which is tried next. The
  // same answer twice means that the change was put off, that the size can't be had now, or that
  // RGB16 failed too; the frame is then composed.
  while (!OVL_SetupOverlay(data, win, {kDirect, format, copy.source.w, copy.source.h, filter}, defer)) {
    former = format;
    format = OVL_ChooseSourceFormat(data, win, copy.texture);
    if (format == former) return false;
    defer = false;
  }
  return true;
}

// Stretches a strip of the picture to its size in the window. For a picture of 320x240 shown at
// 640x480, the right edge is column 319, 240 high, drawn as column 639, 480 high. Without memory
// for the strip, the background colour stays there.
static void PaintEdge(Window *win, VYR_Surface *picture, const VYR_Rect &from, const VYR_Rect &to) {
  VYR_Surface *edge = VYR_CreateSurface(to.w, to.h, VYR_PIXELFORMAT_ARGB8888);
  if (edge && VYR_BlitSurfaceScaled(picture, &from, edge, nullptr, VYR_SCALEMODE_NEAREST))
    WritePixelArray(edge->pixels, 0, 0, uint16_t(edge->pitch), win->RPort, uint16_t(to.x + win->BorderLeft),
                    uint16_t(to.y + win->BorderTop), uint16_t(to.w), uint16_t(to.h), RECTFMT_ARGB);
  VYR_DestroySurface(edge);
}

// The layer leaves out the last column and row of a window without borders: the window itself shows them.
static void PaintEdges(const VYR_OverlayData *data, Window *win, VYR_Surface *picture, const VYR_Rect &source,
                       const VYR_Rect &area) {
  if (!data->color_key_used || !win->RPort) return;
  const VYR_Rect inner = InnerBox(win);
  const int right = area.x + area.w - 1, bottom = area.y + area.h - 1;
  // Earlier drawing may have left a colour, an alpha or a blend mode on this surface, and the edge
  // has to match the plain pixels in the layer.
  VYR_SetSurfaceColorMod(picture, 255, 255, 255);
  VYR_SetSurfaceAlphaMod(picture, 255);
  VYR_SetSurfaceBlendMode(picture, VYR_BLEND_NONE);
  // Needed only where the picture reaches the window's last column; elsewhere the layer covers all
  // of it.
  if (!win->BorderRight && right == inner.w - 1)
    PaintEdge(win, picture, {source.x + source.w - 1, source.y, 1, source.h}, {right, area.y, 1, area.h});
  if (!win->BorderBottom && bottom == inner.h - 1)
    PaintEdge(win, picture, {source.x, source.y + source.h - 1, source.w, 1}, {area.x, bottom, area.w, 1});
}

// PaintEdges has to follow OVL_PlaceOverlay, which may have just painted the background over those
// pixels. On false, nothing is noted as shown and ShowFrame composes the texture instead.
static bool ShowTexture(VYR_OverlayData *data, Window *win) {
  if (!SetupForTexture(data, win)) return false;
  const PendingCopy &copy = data->pending;
  OVL_PlaceOverlay(data, win, copy.window_rect);
  // Those of a film aren't worth its conversion.
  if (!DataOf(copy.texture)->yuv) PaintEdges(data, win, DataOf(copy.texture)->surface, copy.source, copy.window_rect);
  uint32_t generation = DataOf(copy.texture)->generation;
  bool same_part = SameRect(copy.source, data->direct_source);
  // The layer already shows these very pixels. A new layer never passes this test, because
  // OVL_DestroyOverlay forgets the texture.
  if (copy.texture == data->direct_texture && generation == data->direct_generation && same_part &&
      !data->drawing_into_window) {
    WaitIfWanted(data);
    return true;
  }
  // The latest update was written straight into the layer, so it only has to be shown. Anything
  // that locked or swapped the layer since then has cleared direct_update_texture, and the texture
  // is uploaded.
  if (copy.texture == data->direct_update_texture && generation == data->direct_update_generation && same_part)
    OVL_SwapOverlay(data);
  else if (!OVL_UploadTexture(data, copy.texture, copy.source))
    return false;
  data->direct_texture = copy.texture;
  data->direct_generation = generation;
  data->direct_source = copy.source;
  data->layer_filled = false;
  return true;
}

// A cleared frame uses a direct layer if the window has one, so that a black frame in a film
// doesn't cost its layer. With no layer the window is simply filled; a composed layer or one of
// another window is left to ShowComposition.
static bool ShowColor(VYR_OverlayData *data, Window *win) {
  uint32_t color = Opaque(data->clear_color);
  if (!data->layer) {
    OVL_FillWindow(win, color);
    // The fill went over the whole window, so a layer made later needs its key painted.
    data->repaint = true;
    WaitIfWanted(data);
    return true;
  }
  if (data->plan.mode != kDirect || data->layer_window != win) return false;
  OVL_PlaceOverlay(data, win, data->layer_rect);
  if (data->layer_filled && color == data->layer_fill_color && !data->drawing_into_window) {
    WaitIfWanted(data);
    return true;
  }
  if (!OVL_FillOverlay(data, color)) return false;
  data->layer_fill_color = color;
  // The texture's pixels in the layer are gone; when it comes back, it has to be uploaded even if
  // it didn't change.
  data->direct_texture = nullptr;
  return data->layer_filled = true;
}

// Whether the layer smooths what it enlarges: as most copies of this frame want it. A change makes a new layer, so it
// has to be wanted for a while.
static void OVL_UpdateComposeFilter(VYR_OverlayData *data) {
  constexpr int kFramesToChange = 8;
  if (!data->linear_pixels && !data->nearest_pixels) return;
  // Counted in pixels, not in copies: one linear background of 300000 pixels outweighs fifty
  // nearest sprites of 1000 each. A tie means nearest.
  bool wanted = data->linear_pixels > data->nearest_pixels;
  if (wanted == data->compose_filter) {
    // The first frame with scaled copies decides at once. After that, the other filter must be
    // wanted in eight such frames in a row; frames without any neither add to the count nor end
    // it.
    data->compose_filter_count = 0;
  } else if (!data->compose_filter_set || ++data->compose_filter_count >= kFramesToChange) {
    MOS_TRACE("composed overlay filter %d", wanted);
    data->compose_filter = wanted;
    data->compose_filter_count = 0;
  }
  data->compose_filter_set = true;
}

static bool ShowComposition(VYR_OverlayData *data, Window *win) {
  VYR_Surface *composition = data->composition;
  const VYR_Rect &area = data->composition_area;
  // At its own size the picture isn't stretched, so no filter is asked for. The filter is part of
  // the layer's plan, and a change of it means a new layer.
  bool filter = data->compose_filter && (composition->w != area.w || composition->h != area.h);
  if (!OVL_SetupOverlay(data, win, {kComposed, VSRC_RGB16, composition->w, composition->h, filter}, false))
    return false;
  OVL_PlaceOverlay(data, win, area);
  const VYR_Rect whole = {0, 0, composition->w, composition->h};
  PaintEdges(data, win, composition, whole, area);
  if (!OVL_UploadRGB(data, composition, whole)) return false;
  data->direct_texture = nullptr;
  data->layer_filled = false;
  return true;
}

static void DrawIntoWindow(VYR_OverlayData *data, Window *win) {
  const VYR_Surface *from = data->composition;
  const VYR_Rect &area = data->composition_area;
  if (!data->drawing_into_window) {
    if (DebugTraceEnabled())
      VYR_SYS_DebugTrace("OVL_PresentComposed", "no overlay, drawing %dx%d into the window", from->w, from->h);
    // The window has so far held the key colour or an old picture, so its background is painted
    // anew once.
    data->drawing_into_window = data->repaint = true;
  }
  // Without a colour key, a layer that was left over would hide the window.
  if (data->layer && !data->color_key_used) OVL_DestroyOverlay(data);
  // Paints only around the area; its inside gets the picture below.
  OVL_PaintWindowBackground(data, win, area, false);
  auto x = uint16_t(area.x + win->BorderLeft), y = uint16_t(area.y + win->BorderTop);
  auto w = uint16_t(from->w), h = uint16_t(from->h), pitch = uint16_t(from->pitch);
  if (win->RPort && from->w == area.w && from->h == area.h)
    WritePixelArray(from->pixels, 0, 0, pitch, win->RPort, x, y, w, h, RECTFMT_ARGB);
  else if (win->RPort)
    ScalePixelArray(from->pixels, w, h, pitch, win->RPort, x, y, uint16_t(area.w), uint16_t(area.h), RECTFMT_ARGB);
  WaitIfWanted(data);
}

static bool ShowFrame(VYR_Renderer *renderer) {
  VYR_OverlayData *data = DataOf(renderer);
  Window *win = SystemWindow(renderer->window);
  if (!win) return false;
  // A waiting copy counts as direct only if nothing was composed, for otherwise it is just one
  // part of the picture.
  bool composed = data->composition_drawn, direct = data->pending.texture && !composed;
  if (direct && ShowTexture(data, win)) return true;
  if (!direct && !composed && data->clear_pending && ShowColor(data, win)) return true;
  // Nothing was drawn: what the layer shows stays.
  if (!direct && !composed && !data->clear_pending && data->layer && data->layer_window == win &&
      (data->direct_texture || data->layer_filled) && !data->drawing_into_window) {
    // The picture stays, but the window may have been resized or uncovered since the last frame.
    OVL_PlaceOverlay(data, win, data->layer_rect);
    WaitIfWanted(data);
    return true;
  }
  // The frames that want another layer must follow each other; one of a different kind starts the
  // count anew.
  if (!direct) data->retry_count = 0;
  if (!data->composition && !OVL_UpdateComposition(renderer)) return false;
  // The copy may still be waiting because ShowTexture failed, and it has to be in the composition
  // before that is shown.
  OVL_FlushPending(data);
  OVL_UpdateComposeFilter(data);
  if (!ShowComposition(data, win)) DrawIntoWindow(data, win);
  return true;
}

static const char *NameOf(ProfileKind kind) {
  switch (kind) {
    case kProfileClear:
      return "clear";
    case kProfilePoints:
      return "points";
    case kProfileLines:
      return "lines";
    case kProfileRects:
      return "rects";
    case kProfileCopy:
      return "copy";
    case kProfileCopyEx:
      return "copyex";
    case kProfileGeometry:
      return "geomfill";
    case kProfileTexturedGeometry:
      return "geomtex";
    default:
      return "present";
  }
}

// Adds up frames until a second has passed, then logs the averages and starts again. The very
// first call has no beginning to measure from and only sets last_log.
static void OVL_ProfileLog(Profile *profile) {
  uint64_t now = VYR_GetPerformanceCounter(), frequency = VYR_GetPerformanceFrequency();
  uint32_t frames = ++profile->frames;
  if (now - profile->last_log < frequency) return;
  if (profile->last_log) {
    char text[512];
    size_t length = 0;
    auto add = [&](const char *format, auto... arguments) {
      // Once the text is full, nothing more is added: the size left would wrap round to a huge
      // number.
      if (length < sizeof text)
        length += size_t(VYR_FormatString(text + length, sizeof text - length, format, arguments...));
    };
    for (int i = 0; i < kProfileKinds; ++i) {
      if (!profile->count[i]) continue;
      // Microseconds a frame: with 1000000 ticks a second, 250000 ticks over 50 frames give 5000.
      // The counts are divided as integers, so 30 commands in 50 frames show as 0.
      uint64_t time = profile->time[i] * 1000000 / (frequency * frames);
      add(" %s %ld us/%ld", NameOf(ProfileKind(i)), long(time), long(profile->count[i] / frames));
    }
    add(", triangles %ld (%ld slow)", long(profile->triangles / frames), long(profile->slow_triangles / frames));
    MOS_TRACE("per frame (time/commands):%s, %d frames", text, int(frames));
  }
  *profile = {};
  profile->last_log = now;
}

uint64_t StartProfile() { return DebugTraceEnabled() ? VYR_GetPerformanceCounter() : 0; }
void AddProfile(Profile *profile, ProfileKind kind, uint64_t start) {
  if (!start) return;
  profile->time[kind] += VYR_GetPerformanceCounter() - start;
  ++profile->count[kind];
}

// Also true when the picture went into the window for want of a layer; false only without a system
// window or a composition.
bool OVL_PresentComposed(VYR_Renderer *renderer) {
  VYR_OverlayData *data = DataOf(renderer);
  uint64_t start = StartProfile();
  bool shown = ShowFrame(renderer);
  data->pending.texture = nullptr;
  data->composition_drawn = data->clear_pending = false;
  // Has to be saved before the view is cleared.
  data->former_in_pixels = data->view.in_pixels;
  data->view = {};
  data->linear_pixels = data->nearest_pixels = 0;
  AddProfile(&data->profile, kProfilePresent, start);
  // Comes after AddProfile, so that this frame's own presenting is in the averages.
  if (start) OVL_ProfileLog(&data->profile);
  return shown;
}
