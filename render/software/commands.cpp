// Draws the commands of the queue, one after the other. A command that fails ends alone. One thread a renderer.
#include <algorithm>

#include "base/numbers.h"
#include "base/owner.h"
#include "driver_p.h"
#include "pixels/format_p.h"
#include "rotate.h"

using OwnedSurface = Owner<VYR_Surface, VYR_DestroySurface>;

namespace {

// Carries viewport, clip and colour from one command to the next, since the commands that draw
// shapes and textures rely on what was set before them. The viewport starts empty and the colour
// as all zeros, so the queue has to set them ahead of the first drawing.
class CommandRunner {
 public:
  CommandRunner(VYR_Surface *surface, void *vertices) : surface_(surface), vertices_(static_cast<uint8_t *>(vertices)) {}

  void Run(VYR_RenderCommand &command) {
    auto &draw = command.data.draw;
    switch (command.command) {
      case VYR_RENDER_COMMAND_NONE: return;
      case VYR_RENDER_COMMAND_SET_VIEWPORT:
        viewport_ = command.data.viewport.rect;
        // The clip rectangle counts from the viewport's corner, so a new viewport moves the clip
        // too.
        clip_changed_ = true;
        return;
      case VYR_RENDER_COMMAND_SET_CLIP_RECT:
        clipping_ = command.data.cliprect.enabled;
        clip_ = command.data.cliprect.rect;
        clip_changed_ = true;
        return;
      case VYR_RENDER_COMMAND_SET_DRAW_COLOR:
        color_ = ToByteColor(command.data.color.color, command.data.color.color_scale);
        return;
      // Takes the colour from the command itself and leaves color_ alone, so later drawing keeps
      // its own.
      case VYR_RENDER_COMMAND_CLEAR: return Clear(ToByteColor(command.data.color.color, command.data.color.color_scale));
      case VYR_RENDER_COMMAND_POINTS:
        // Painter writes pixels itself and tests them against the surface's clip rectangle, so
        // that must be in place first.
        ApplyClip();
        return Painter(surface_, draw.blend, color_).Points(Moved<VYR_Point>(draw.first, draw.count), int(draw.count));
      case VYR_RENDER_COMMAND_LINES:
        ApplyClip();
        return Painter(surface_, draw.blend, color_).Lines(Moved<VYR_Point>(draw.first, draw.count), int(draw.count));
      case VYR_RENDER_COMMAND_FILL_RECTS: return FillRects(draw);
      case VYR_RENDER_COMMAND_COPY: return Copy(draw);
      case VYR_RENDER_COMMAND_COPY_EX: return CopyRotated(draw);
      case VYR_RENDER_COMMAND_GEOMETRY: return DrawTriangles(draw);
    }
  }

 private:
  using Draw = decltype(VYR_RenderCommand::data.draw);

  // With a viewport of {10, 20, 100, 50} and a clip of {5, 5, 200, 10}, the clip lies at {15, 25,
  // 200, 10} on the surface and is cut to {15, 25, 95, 10}.
  void ApplyClip() {
    if (!clip_changed_) return;
    clip_changed_ = false;
    VYR_Rect visible = viewport_;
    if (clipping_) {
      VYR_Rect clip = {clip_.x + viewport_.x, clip_.y + viewport_.y, clip_.w, clip_.h};
      VYR_GetRectIntersection(&viewport_, &clip, &visible);
    }
    VYR_SetSurfaceClipRect(surface_, &visible);
  }

  // Points and rectangles count from the viewport's corner; they are moved where they lie.
  template <class T>
  T *Moved(size_t first, size_t count) {
    // first counts bytes, not items. After the loop the items hold surface positions, so running
    // the same command twice would move them twice.
    T *items = reinterpret_cast<T *>(vertices_ + first);
    for (size_t i = 0; (viewport_.x || viewport_.y) && i < count; ++i) items[i].x += viewport_.x, items[i].y += viewport_.y;
    return items;
  }

  // Clears the whole surface, whatever the viewport and clip. That takes the clip off; marking it
  // changed makes the next drawing command put it back.
  void Clear(VYR_Color color) {
    VYR_SetSurfaceClipRect(surface_, nullptr);
    VYR_FillSurfaceRect(surface_, nullptr, VYR_MapSurfaceRGBA(surface_, color.r, color.g, color.b, color.a));
    clip_changed_ = true;
  }

  void FillRects(const Draw &draw) {
    ApplyClip();
    auto *rects = Moved<VYR_Rect>(draw.first, draw.count);
    if (draw.blend != VYR_BLEND_NONE) return Painter(surface_, draw.blend, color_).Rects(rects, int(draw.count));
    VYR_FillSurfaceRects(surface_, rects, int(draw.count), VYR_MapSurfaceRGBA(surface_, color_.r, color_.g, color_.b, color_.a));
  }

  // Writes colour, alpha and blend mode onto the texture's own surface, where they stay. Each use
  // sets all three again, so nothing of an earlier draw counts.
  VYR_Surface *PreparedTexture(const Draw &draw) const {
    VYR_Surface *source = SurfaceOf(draw.texture);
    VYR_SetSurfaceColorMod(source, color_.r, color_.g, color_.b);
    VYR_SetSurfaceAlphaMod(source, color_.a);
    VYR_SetSurfaceBlendMode(source, draw.blend);
    return source;
  }

  void Copy(const Draw &draw) {
    ApplyClip();
    auto *copy = reinterpret_cast<CopyData *>(vertices_ + draw.first);
    copy->destination.x += viewport_.x;
    copy->destination.y += viewport_.y;
    VYR_BlitSurfaceScaled(PreparedTexture(draw), &copy->source, surface_, &copy->destination, draw.texture_scale_mode);
  }

  void DrawTriangles(const Draw &draw) {
    ApplyClip();
    auto *vertices = reinterpret_cast<TriangleVertex *>(vertices_ + draw.first);
    // Positions count two units to a pixel, so a viewport at x = 10 adds 20.
    for (size_t i = 0; (viewport_.x || viewport_.y) && i < draw.count; ++i) {
      vertices[i].position.x += 2 * viewport_.x;
      vertices[i].position.y += 2 * viewport_.y;
    }
    VYR_Surface *texture = draw.texture ? PreparedTexture(draw) : nullptr;
    TriangleDrawer drawer(surface_, draw.blend, texture, draw.texture_address_mode_u, draw.texture_address_mode_v);
    // Fewer than three vertices at the end are left out: 7 make two triangles.
    for (size_t i = 0; i + 3 <= draw.count; i += 3) drawer.Draw(vertices + i);
  }

  void CopyRotated(const Draw &draw);
  // place is in units before the scale: {10, 20, 30, 40} at scales 2 and 1 becomes {20, 20, 60,
  // 40}. Values too large for an int stop at its limit.
  bool DrawTurned(VYR_Surface *picture, const VYR_Rect &place, const RotatedCopyData &copy, VYR_ScaleMode mode) {
    if (copy.scale_x == 1 && copy.scale_y == 1) return VYR_BlitSurface(picture, nullptr, surface_, &place);
    auto scaled = [](int value, float scale) { return SaturateToInt<int>(float(value) * scale); };
    VYR_Rect to = {scaled(place.x, copy.scale_x), scaled(place.y, copy.scale_y), scaled(place.w, copy.scale_x),
                   scaled(place.h, copy.scale_y)};
    return VYR_BlitSurfaceScaled(picture, nullptr, surface_, &to, mode);
  }

  VYR_Surface *surface_;
  uint8_t *vertices_;
  VYR_Rect viewport_ = {}, clip_ = {};
  bool clipping_ = false, clip_changed_ = true;
  VYR_Color color_ = {};
};

// The part of a texture that is to be turned, in the size in which it is shown and in ARGB, with its colours as they are.
VYR_Surface *MakeUpright(VYR_Surface *source, const RotatedCopyData &copy, VYR_ScaleMode mode, bool modulated) {
  VYR_Surface *upright = VYR_CreateSurface(copy.destination.w, copy.destination.h, VYR_PIXELFORMAT_ARGB8888);
  uint8_t r, g, b, a;
  VYR_BlendMode blend;
  // PreparedTexture has just set these on the texture's own surface, so they are kept here and put
  // back after the copy.
  VYR_GetSurfaceColorMod(source, &r, &g, &b);
  VYR_GetSurfaceAlphaMod(source, &a);
  VYR_GetSurfaceBlendMode(source, &blend);
  if (!modulated) VYR_SetSurfaceColorMod(source, 255, 255, 255), VYR_SetSurfaceAlphaMod(source, 255);
  VYR_SetSurfaceBlendMode(source, VYR_BLEND_NONE);
  bool made = upright && VYR_BlitSurfaceScaled(source, &copy.source, upright, nullptr, mode);
  VYR_SetSurfaceColorMod(source, r, g, b);
  VYR_SetSurfaceAlphaMod(source, a);
  VYR_SetSurfaceBlendMode(source, blend);
  if (made) return upright;
  VYR_DestroySurface(upright);
  return nullptr;
}

// Both calls must get the same box, cosine and sine. The box counts from the upright picture's
// corner, so the caller adds the destination to it.
VYR_Surface *Turned(VYR_Surface *surface, const RotatedCopyData &copy, bool smooth, VYR_FlipMode flip, VYR_Rect *around) {
  double cosine, sine;
  VYR_ComputeRotatedRect(copy.destination.w, copy.destination.h, copy.angle, &copy.center, around, &cosine, &sine);
  return VYR_CreateRotatedSurface(surface, smooth, flip & VYR_FLIP_HORIZONTAL, flip & VYR_FLIP_VERTICAL, around, copy.angle,
                                  &copy.center, cosine, sine);
}

void CommandRunner::CopyRotated(const Draw &draw) {
  ApplyClip();
  auto &copy = *reinterpret_cast<RotatedCopyData *>(vertices_ + draw.first);
  // The viewport is in surface pixels, the destination is not yet scaled: at scale 2 a viewport x
  // of 100 adds 50, which DrawTurned makes 100 again. The test also keeps zero from being the
  // divisor.
  if (copy.scale_x > 0 && copy.scale_y > 0) {
    copy.destination.x += SaturateToInt<int>(float(viewport_.x) / copy.scale_x);
    copy.destination.y += SaturateToInt<int>(float(viewport_.y) / copy.scale_y);
  }
  if (copy.destination.w <= 0 || copy.destination.h <= 0) return;
  VYR_Surface *source = PreparedTexture(draw);
  VYR_ScaleMode mode = draw.texture_scale_mode;
  bool smooth = mode == VYR_SCALEMODE_LINEAR, none = draw.blend == VYR_BLEND_NONE;
  // These modes look at the colours outside the picture too, so the picture's own are finished before it is turned.
  bool early = none || draw.blend == VYR_BLEND_MODULATE || draw.blend == VYR_BLEND_MULTIPLY;
  OwnedSurface upright(MakeUpright(source, copy, mode, early));
  // Set before the turn, because VYR_CreateRotatedSurface reads the mode to choose what surrounds
  // the picture.
  if (!upright || !VYR_SetSurfaceBlendMode(upright.Get(), draw.blend)) return;

  VYR_Rect around;
  OwnedSurface picture(Turned(upright.Get(), copy, smooth, copy.flip, &around));
  if (!picture) return;
  VYR_Rect place = {copy.destination.x + around.x, copy.destination.y + around.y, around.w, around.h};
  if (!none) {
    // In the early case MakeUpright has worked colour and alpha into the pixels already; setting
    // them here would apply them twice.
    if (!early) {
      VYR_SetSurfaceColorMod(picture.Get(), color_.r, color_.g, color_.b);
      VYR_SetSurfaceAlphaMod(picture.Get(), color_.a);
    }
    DrawTurned(picture.Get(), place, copy, mode);
    return;
  }
  // Without blending, the picture replaces what is under it and nothing beside it: clear its place, then write its alpha,
  // then add its colours.
  OwnedSurface mask(VYR_CreateSurface(copy.destination.w, copy.destination.h, VYR_PIXELFORMAT_ARGB8888));
  // This mode makes the turn mark all that lies outside the mask with a colour key, so the
  // clearing blit passes over it.
  if (!mask || !VYR_SetSurfaceBlendMode(mask.Get(), VYR_BLEND_MODULATE)) return;
  // Size, angle and centre are the same as before, so around comes out the same and place still
  // fits. Nearest sampling reaches the last column and row, which smooth sampling leaves out, so
  // the hole covers the whole picture.
  OwnedSurface hole(Turned(mask.Get(), copy, false, VYR_FLIP_NONE, &around));
  if (!hole || !VYR_SetSurfaceBlendMode(hole.Get(), VYR_BLEND_NONE) || !DrawTurned(hole.Get(), place, copy, mode)) return;
  // The picture carries VYR_BLEND_ALPHA here, which the turn puts in place of no blending. Drawn
  // in black over the cleared place, an opaque (200, 100, 50) leaves (0, 0, 0, 255); the adding
  // below then brings the colours and keeps that alpha.
  VYR_SetSurfaceColorMod(picture.Get(), 0, 0, 0);
  if (!DrawTurned(picture.Get(), place, copy, mode)) return;
  VYR_SetSurfaceColorMod(picture.Get(), 255, 255, 255);
  VYR_SetSurfaceBlendMode(picture.Get(), VYR_BLEND_ADD);
  DrawTurned(picture.Get(), place, copy, mode);
}

}  // namespace

// False means that there is no surface or that it can't be locked; a failed command doesn't show
// in the result. The buffer's size isn't used, so the offsets and counts in the commands must stay
// inside it.
bool SW_RunCommandQueue(VYR_Renderer *renderer, VYR_RenderCommand *first, void *vertices, size_t) {
  VYR_Surface *surface = SW_GetDrawSurface(renderer);
  if (!surface) return false;
  if (surface->flags & VYR_SURFACE_MUST_LOCK) {  // once, to have its pixels at hand
    if (!VYR_LockSurface(surface)) return false;
    VYR_UnlockSurface(surface);
  }
  CommandRunner runner(surface, vertices);
  for (VYR_RenderCommand *command = first; command; command = command->next) runner.Run(*command);
  VYR_SetSurfaceClipRect(surface, nullptr);
  return true;
}
