// Draws commands, one after the other. One thread a renderer.
#include <algorithm>

#include "base/numbers.h"
#include "driver_p.h"
#include "pixels/format_p.h"

namespace {

// Scaled copies take sizes below 65536. Of larger ones, leaves about what is seen; texels keep their places.
void CutAxis(int *source, int *source_size, int *destination, int *destination_size, int clip, int clip_size) {
  // Smaller sizes pass unchanged, and an empty source must stop here because the next line divides
  // by its size. For example, 100 texels shown 100000 wide from 0, with a clip from 5000 to 5800:
  // a texel is 1000 wide, texels 4 to 6 are kept, and the destination becomes 4000 with a size of
  // 3000.
  if (*destination_size < 65536 || *source_size < 1) return;
  double texel = double(*destination_size) / *source_size;
  auto at = [&](int place) {
    // Clamped while still a double, as the quotient for a distant place may not fit an int.
    return int(std::clamp((double(place) - *destination) / texel, 0.0, double(*source_size)));
  };
  // The margin leaves neighbours for a filtering mode; one of the two texels at the end makes up
  // for the truncation in at. A clip beside the picture still keeps one texel, so the size never
  // gets to 0 here.
  int first = std::max(at(clip) - 1, 0), end = std::min(at(clip + clip_size) + 2, *source_size);
  *source += first;
  *source_size = end - first;
  *destination += int(first * texel);
  *destination_size = int(*source_size * texel);
}

// Cuts both axes to the clip and blits once both sizes are below 65536. Otherwise it enlarges what
// is left and calls itself with the same destination. For example, one texel shown 200000 wide
// can't be cut; as 64 texels of 3125 each, a clip from 0 to 800 keeps two of them, 6250 wide.
bool CopyScaled(VYR_Surface *source, VYR_Rect from, VYR_Surface *surface, VYR_Rect to, VYR_ScaleMode mode) {
  const VYR_Rect &clip = Inside(surface)->clip_rect;
  CutAxis(&from.x, &from.w, &to.x, &to.w, clip.x, clip.w);
  CutAxis(&from.y, &from.h, &to.y, &to.h, clip.y, clip.h);
  const bool wide = to.w >= 65536, high = to.h >= 65536;
  // An empty source goes to the blit too: there is nothing to enlarge, and the recursion would not
  // end.
  if ((!wide && !high) || from.w < 1 || from.h < 1) return VYR_BlitSurfaceScaled(source, &from, surface, &to, mode);

  // A few huge texels are left. Divided into smaller ones, they can be cut again.
  SurfaceView part(Inside(source));
  // The view starts at the first texel left but keeps the pitch of the whole source, so its rows
  // still line up.
  part.pixels = PixelsOf(&part) + ptrdiff_t(from.y) * part.pitch + ptrdiff_t(from.x) * BytesOf(part.format);
  part.w = from.w, part.h = from.h;
  // The flags and colour factors are carried over by hand, so that the enlarging starts from the
  // settings of the source.
  const VYR_BlitInfo &settings = Inside(source)->map.info;
  VYR_BlitInfo &own = part.map.info;
  own.flags = settings.flags, own.r = settings.r, own.g = settings.g, own.b = settings.b, own.a = settings.a;
  OwnedSurface larger(VYR_ScaleSurface(&part, wide ? from.w * 64 : from.w, high ? from.h * 64 : from.h, mode));
  // All of the larger picture now stands for what from was, which is why the destination stays the
  // same.
  return larger && CopyScaled(larger.Get(), {0, 0, larger->w, larger->h}, surface, to, mode);
}

// Carries the state that commands hand on to later ones: viewport, clip rectangle and draw colour.
// The clip is worked out at the next drawing command, so several changes in a row cost one update.
class CommandRunner {
 public:
  CommandRunner(VYR_Surface *surface, void *vertices, VYR_Surface *(*surface_of)(RenderTexture *))
      : surface_(Inside(surface)),
        vertices_(static_cast<uint8_t *>(vertices)),
        surface_of_(surface_of),
        viewport_{0, 0, surface->w, surface->h} {}

  // The first switch deals with commands that set state or clear, and returns. What gets past it
  // draws, and finds the clip and color_ up to date in the second switch.
  void Run(VYR_RenderCommand &command) {
    auto &draw = command.data.draw;
    switch (command.command) {
      case VYR_RENDER_COMMAND_NONE:
      case VYR_RENDER_COMMAND_SET_DRAW_COLOR:  // every command has its own
        return;
      case VYR_RENDER_COMMAND_SET_VIEWPORT:
        viewport_ = command.data.viewport.rect;
        // The clip rectangle counts from the viewport's corner and is cut by it, so a new viewport
        // changes the clip as well.
        clip_changed_ = true;
        return;
      case VYR_RENDER_COMMAND_SET_CLIP_RECT:
        clipping_ = command.data.cliprect.enabled;
        clip_ = command.data.cliprect.rect;
        clip_changed_ = true;
        return;
      case VYR_RENDER_COMMAND_CLEAR:
        // Leaves before ApplyClip: clearing disregards the clip, and a pending change stays
        // pending for the next drawing.
        return Clear(ToByteColor(command.data.color.color, command.data.color.color_scale));
      default:
        ApplyClip();
        color_ = ToByteColor(draw.color, draw.color_scale);
    }
    switch (command.command) {
      case VYR_RENDER_COMMAND_POINTS:
        return Painter(surface_, draw.blend, color_).Points(Moved<VYR_Point>(draw), int(draw.count));
      case VYR_RENDER_COMMAND_LINES:
        return Painter(surface_, draw.blend, color_).Lines(Moved<VYR_Point>(draw), int(draw.count));
      case VYR_RENDER_COMMAND_FILL_RECTS:
        return FillRects(draw);
      case VYR_RENDER_COMMAND_COPY:
        return Copy(draw);
      case VYR_RENDER_COMMAND_COPY_EX:
        return CopyTurned(draw);
      case VYR_RENDER_COMMAND_GEOMETRY:
        return DrawTriangles(draw);
      default:
        return;
    }
  }

 private:
  using Draw = decltype(VYR_RenderCommand::data.draw);

  void ApplyClip() {
    if (!clip_changed_) return;
    clip_changed_ = false;
    VYR_Rect visible = viewport_, clip = InView(clip_);
    // Without an overlap the clip must be empty, not the viewport, or everything in the viewport
    // would be drawn. With a viewport at 100, 50 and a clip rectangle at 10, 10, the clip starts
    // at 110, 60.
    if (clipping_ && !VYR_GetRectIntersection(&viewport_, &clip, &visible)) visible = {};
    VYR_SetSurfaceClipRect(surface_, &visible);
  }

  VYR_Rect InView(const VYR_Rect &rect) const { return {rect.x + viewport_.x, rect.y + viewport_.y, rect.w, rect.h}; }

  template <class T>
  T *Data(const Draw &draw) const {
    // first is an offset in bytes, set when AddVertices took the room.
    return reinterpret_cast<T *>(vertices_ + draw.first);
  }

  // Points and rectangles count from the viewport's corner; they are moved where they lie.
  template <class T>
  T *Moved(const Draw &draw) {
    // The stored data itself is changed, so call this once for a command; a second call would move
    // the items twice.
    T *items = Data<T>(draw);
    for (size_t i = 0; (viewport_.x || viewport_.y) && i < draw.count; ++i)
      items[i].x += viewport_.x, items[i].y += viewport_.y;
    return items;
  }

  void Clear(VYR_Color color) {
    // The clip is lifted for the fill and then put back as it was, since ApplyClip sets it again
    // only after a change.
    VYR_Rect clip = surface_->clip_rect;
    VYR_SetSurfaceClipRect(surface_, nullptr);
    VYR_FillSurfaceRect(surface_, nullptr, VYR_MapSurfaceRGBA(surface_, color.r, color.g, color.b, color.a));
    surface_->clip_rect = clip;
  }

  void FillRects(const Draw &draw) {
    auto *rects = Moved<VYR_Rect>(draw);
    // Without blending the colour, alpha included, is mapped to a pixel value once and written as
    // it is.
    if (draw.blend != VYR_BLEND_NONE) return Painter(surface_, draw.blend, color_).Rects(rects, int(draw.count));
    VYR_FillSurfaceRects(surface_, rects, int(draw.count),
                         VYR_MapSurfaceRGBA(surface_, color_.r, color_.g, color_.b, color_.a));
  }

  // These settings stay on the picture after the copy, so all of them are set anew for the next
  // one, whatever it needs.
  void Prepare(VYR_Surface *picture, VYR_BlendMode mode) const {
    VYR_SetSurfaceColorMod(picture, color_.r, color_.g, color_.b);
    VYR_SetSurfaceAlphaMod(picture, color_.a);
    VYR_SetSurfaceBlendMode(picture, mode);
  }

  void Copy(const Draw &draw) {
    const auto &copy = *Data<CopyData>(draw);
    VYR_Surface *texture = surface_of_(draw.texture);
    Prepare(texture, draw.blend);
    CopyScaled(texture, copy.source, surface_, InView(copy.destination), draw.texture_scale_mode);
  }

  void DrawTriangles(const Draw &draw) {
    auto *vertices = Data<TriangleVertex>(draw);
    for (size_t i = 0; (viewport_.x || viewport_.y) && i < draw.count; ++i) {
      // QueueGeometry stores positions doubled, so the viewport's offset is doubled too: a
      // viewport at 100 adds 200.
      vertices[i].position.x += 2 * viewport_.x;
      vertices[i].position.y += 2 * viewport_.y;
    }
    TriangleDrawer drawer(surface_, draw.blend, draw.texture ? surface_of_(draw.texture) : nullptr,
                          draw.texture_address_mode_u, draw.texture_address_mode_v);
    // Vertices that don't make up a triangle are left out: of 7, the first 6 are drawn.
    for (size_t i = 0; i + 3 <= draw.count; i += 3) drawer.Draw(vertices + i);
  }

  void CopyTurned(const Draw &draw);
  void DrawTurned(const Draw &draw, const SurfaceRecord *picture, const VYR_Rect &part, const Turn &turn,
                  const VYR_Rect &seen, const VYR_Point &place);

  SurfaceRecord *surface_;
  uint8_t *vertices_;
  VYR_Surface *(*surface_of_)(RenderTexture *texture);
  VYR_Rect viewport_, clip_ = {};
  // Starts as false: until a viewport or clip command comes, the clip that the surface brought
  // along stays in force.
  bool clipping_ = false, clip_changed_ = false;
  VYR_Color color_ = {};
};

// Finds the part of the turned rectangle that the clip lets through, then has DrawTurned read it
// from the texture itself or from an upright copy in the size shown.
void CommandRunner::CopyTurned(const Draw &draw) {
  const auto &copy = *Data<TurnedCopyData>(draw);
  Turn turn = copy.turn;
  VYR_Rect place = InView(copy.destination), whole = {0, 0, place.w, place.h}, around, seen, clip = surface_->clip_rect;
  // From here on positions count from the corner of the unturned destination, the clip's too.
  clip.x -= place.x, clip.y -= place.y;
  double cosine, sine;
  VYR_ComputeRotatedRect(place.w, place.h, turn.angle, &turn.centre, &around, &cosine, &sine, turn.stretch);
  if (place.w <= 0 || place.h <= 0 || !VYR_GetRectIntersection(&around, &clip, &seen)) return;

  SurfaceRecord *texture = Inside(surface_of_(draw.texture));
  bool four_channels = TypeOf(texture->format) == kPacked32 && LayoutOf(texture->format) == 6;
  // DrawTurned steps through pixels of four bytes and does not scale, so the texture is read
  // directly only if both suit it.
  if (four_channels && copy.source.w == place.w && copy.source.h == place.h) {
    return DrawTurned(draw, texture, copy.source, turn, seen, {place.x, place.y});
  }
  // Any other picture is made as it is shown, but upright: what will be seen of it, with some neighbours.
  VYR_Rect part;
  // Turning the visible box back by the opposite angle tells which upright pixels it needs. The
  // centre is given from the corner of seen, and so is the resulting box. A box of 0, 0, 100, 50
  // with seen at 10, 20 becomes 8, 18, 104, 54.
  VYR_FPoint centre = {turn.centre.x - float(seen.x), turn.centre.y - float(seen.y)};
  VYR_ComputeRotatedRect(seen.w, seen.h, -turn.angle, &centre, &part, &cosine, &sine, turn.stretch);
  part = Bounded(part);
  part = {part.x + seen.x - 2, part.y + seen.y - 2, part.w + 4, part.h + 4};
  if (!VYR_GetRectIntersection(&part, &whole, &part)) return;
  // DrawTurned mirrors the part as a whole, so a flipped picture needs the part from the opposite
  // side. With a width of 100 and a part from 10 to 40, columns 60 to 90 are wanted and whole.x is
  // -60; unflipped it is -10.
  whole.x = turn.flip_x ? part.x + part.w - place.w : -part.x;
  whole.y = turn.flip_y ? part.y + part.h - place.h : -part.y;
  SurfaceView plain(texture);
  OwnedSurface upright(VYR_CreateSurface(part.w, part.h, VYR_PIXELFORMAT_ARGB8888));
  if (!upright || !CopyScaled(&plain, copy.source, upright.Get(), whole, draw.texture_scale_mode)) return;
  // Centre and seen now count from the corner of the upright copy; place moves by the same amount
  // the other way, so the target pixels stay the same.
  turn.centre.x -= float(part.x), turn.centre.y -= float(part.y);
  seen.x -= part.x, seen.y -= part.y;
  DrawTurned(draw, Inside(upright.Get()), {0, 0, part.w, part.h}, turn, seen, {place.x + part.x, place.y + part.y});
}

// Positions count from place.
void CommandRunner::DrawTurned(const Draw &draw, const SurfaceRecord *picture, const VYR_Rect &part, const Turn &turn,
                               const VYR_Rect &seen, const VYR_Point &place) {
  constexpr int kPieceBytes = 1 << 16;  // stays in the cache
  // As many rows as fit the piece: a width of 400 gives 40. At least one, also if a single row is
  // larger than that. seen is not empty, so there is no division by zero.
  int height = std::clamp(kPieceBytes / (4 * seen.w), 1, seen.h);
  OwnedSurface piece(VYR_CreateSurface(seen.w, height, picture->format));
  if (!piece) return;
  VYR_SetSurfaceColorspace(piece.Get(), picture->colorspace);
  Prepare(piece.Get(), draw.blend);
  // What lies around the picture is empty, which not every mode passes over.
  bool alone = draw.blend == VYR_BLEND_NONE || draw.blend == VYR_BLEND_MODULATE || draw.blend == VYR_BLEND_MULTIPLY ||
               !HasAlpha(picture->format);

  const uint8_t *pixels = PixelsOf(picture) + ptrdiff_t(part.y) * picture->pitch + ptrdiff_t(part.x) * 4;
  TurnedPicture turned({pixels, picture->pitch, part.w, part.h, 4}, turn, seen);
  for (int top = 0; top < seen.h; top += height) {
    VYR_Rect from = {0, 0, seen.w, std::min(height, seen.h - top)},
             to = {place.x + seen.x, place.y + seen.y + top, seen.w, from.h};
    // Rows of the piece before would otherwise show around the new runs. The first piece is new
    // and needs no clearing.
    if (top) memset(piece->pixels, 0, size_t(height) * size_t(piece->pitch));
    for (int y = 0; y < to.h; ++y) {
      TurnedPicture::Run run = turned.Row(top + y);
      turned.Read(run, static_cast<uint8_t *>(piece->pixels) + ptrdiff_t(y) * piece->pitch + ptrdiff_t(run.first) * 4);
      // In these modes empty pixels would change the target, so the covered columns of the row are
      // blitted by themselves.
      if (!alone || run.first == run.end) continue;
      from = {run.first, y, run.end - run.first, 1};
      VYR_Rect row = {to.x + run.first, to.y + y, from.w, 1};
      VYR_BlitSurfaceUnchecked(piece.Get(), &from, surface_, &row);
    }
    // seen was cut to the clip in CopyTurned, which lets both blits go without checking.
    if (!alone) VYR_BlitSurfaceUnchecked(piece.Get(), &from, surface_, &to);
  }
}

}  // namespace

// Draws from first up to, but not including, end; a null end means the whole list. The vertex data
// is changed on the way, so a list can't be run again with the same data.
bool SW_DrawCommands(VYR_Surface *surface, VYR_RenderCommand *first, const VYR_RenderCommand *end, void *vertices,
                     VYR_Surface *(*surface_of)(RenderTexture *texture)) {
  if (surface->flags & VYR_SURFACE_MUST_LOCK) {  // once, to have its pixels at hand
    if (!VYR_LockSurface(surface)) return false;
    VYR_UnlockSurface(surface);
  }
  if (!surface->pixels) return true;  // an application's surface may have none
  // This driver draws sRGB colours, also where the format usually holds others.
  SurfaceRecord *record = Inside(surface);
  // Colorspace and clip belong to the surface's owner. The runner changes both, so they are kept
  // here and put back after the last command.
  VYR_Colorspace colorspace = record->colorspace;
  VYR_Rect clip = record->clip_rect;
  record->colorspace = VYR_COLORSPACE_SRGB;
  CommandRunner runner(surface, vertices, surface_of);
  for (VYR_RenderCommand *command = first; command && command != end; command = command->next) runner.Run(*command);
  record->colorspace = colorspace;
  record->clip_rect = clip;
  return true;
}
