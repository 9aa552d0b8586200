// The queue: what commands keep, and how they are drawn. Positions stay as the application gave them until it is known
// what they are drawn into; then they are changed where they lie, and the software driver draws them. One thread a
// renderer.
#include <vyr3/timer.h>

#include <algorithm>
#include <cmath>

#include "base/bytes.h"
#include "base/numbers.h"
#include "overlay_p.h"
#include "render/software/driver_p.h"
#include "turned.h"

namespace {
// Each becomes what the software driver draws, of the same size.
struct QueuedCopy {
  VYR_Rect source;
  VYR_FRect destination;
};
static_assert(sizeof(QueuedCopy) == sizeof(CopyData));
struct QueuedVertex {
  VYR_FPoint position;
  VYR_Point texel;
  VYR_Color color;
};
static_assert(sizeof(QueuedVertex) == sizeof(TriangleVertex));
struct QueuedTurn {
  VYR_Rect source;
  VYR_FRect destination;
  double angle;
  VYR_FPoint center;
  VYR_FlipMode flip;
  float scale_x, scale_y;
};

template <class T>
T *Store(VYR_Renderer *renderer, VYR_RenderCommand *command, int count) {
  OVL_NoteView(renderer);
  return AddVertices<T>(renderer, command, count);
}
}  // namespace

bool OVL_QueueDrawPoints(VYR_Renderer *renderer, VYR_RenderCommand *command, const VYR_FPoint *points, int count) {
  auto *stored = Store<VYR_FPoint>(renderer, command, count);
  if (stored) std::copy_n(points, count, stored);
  // Where the layer makes a logical picture smaller, it would leave out some of what is one pixel wide.
  FrameView &view = DataOf(renderer)->view;
  if (!renderer->target && (view.unit.x < 1 || view.unit.y < 1)) view.in_pixels = true;
  return stored;
}

bool OVL_QueueFillRects(VYR_Renderer *renderer, VYR_RenderCommand *command, const VYR_FRect *rects, int count) {
  auto *stored = Store<VYR_FRect>(renderer, command, count);
  for (int i = 0; stored && i < count; ++i) {
    VYR_FRect rect = rects[i];
    if (rect.w < 0) rect.x += rect.w, rect.w = -rect.w;
    if (rect.h < 0) rect.y += rect.h, rect.h = -rect.h;
    stored[i] = rect;
  }
  return stored;
}

bool OVL_QueueCopy(VYR_Renderer *renderer, VYR_RenderCommand *command, RenderTexture *, const VYR_FRect *source,
                   const VYR_FRect *destination) {
  auto *stored = Store<QueuedCopy>(renderer, command, 1);
  if (stored) *stored = {Truncated(*source), *destination};
  return stored;
}

bool OVL_QueueCopyEx(VYR_Renderer *renderer, VYR_RenderCommand *command, RenderTexture *, const VYR_FRect *source,
                     const VYR_FRect *destination, double angle, const VYR_FPoint *center, VYR_FlipMode flip,
                     float scale_x, float scale_y) {
  auto *stored = Store<QueuedTurn>(renderer, command, 1);
  if (stored) *stored = {Truncated(*source), *destination, angle, *center, flip, scale_x, scale_y};
  return stored;
}

bool OVL_QueueGeometry(VYR_Renderer *renderer, VYR_RenderCommand *command, RenderTexture *texture,
                       const GeometryData &geometry) {
  int count = geometry.Count();
  auto *stored = Store<QueuedVertex>(renderer, command, count);
  for (int i = 0; stored && i < count; ++i) {
    int vertex = geometry.Vertex(i);
    const float *xy = geometry.Position(vertex), *uv = texture ? geometry.Texel(vertex) : nullptr;
    VYR_Point texel = {};
    if (uv) texel = {Truncated(uv[0] * float(texture->w)), Truncated(uv[1] * float(texture->h))};
    stored[i] = {{xy[0] * geometry.scale_x, xy[1] * geometry.scale_y},
                 texel,
                 ToByteColor(geometry.Color(vertex), command->data.draw.color_scale)};
  }
  return stored;
}

namespace {
using Draw = decltype(VYR_RenderCommand::data.draw);

bool IsDraw(VYR_RenderCommandKind kind) { return kind >= VYR_RENDER_COMMAND_POINTS; }
// What needs no more than to be passed on.
bool IsShared(VYR_RenderCommandKind kind) {
  return (IsDraw(kind) && kind != VYR_RENDER_COMMAND_COPY_EX) || kind == VYR_RENDER_COMMAND_NONE ||
         kind == VYR_RENDER_COMMAND_SET_DRAW_COLOR;
}

ProfileKind KindOf(const VYR_RenderCommand &command) {
  switch (command.command) {
    case VYR_RENDER_COMMAND_POINTS:
      return kProfilePoints;
    case VYR_RENDER_COMMAND_LINES:
      return kProfileLines;
    case VYR_RENDER_COMMAND_FILL_RECTS:
      return kProfileRects;
    case VYR_RENDER_COMMAND_COPY:
      return kProfileCopy;
    case VYR_RENDER_COMMAND_COPY_EX:
      return kProfileCopyEx;
    default:
      return command.data.draw.texture ? kProfileTexturedGeometry : kProfileGeometry;
  }
}

class Run {
 public:
  Run(VYR_OverlayData *data, VYR_Surface *surface, void *vertices)
      : data_(data), surface_(surface), vertices_(static_cast<uint8_t *>(vertices)), on_window_(!data->target) {
    viewport_ = on_window_ ? data->composition_area : VYR_Rect{0, 0, surface->w, surface->h};
  }

  // Returns the command that comes after those that are done.
  VYR_RenderCommand *Next(VYR_RenderCommand *command) {
    switch (command->command) {
      case VYR_RENDER_COMMAND_SET_VIEWPORT:
        viewport_ = command->data.viewport.rect;
        viewport_set_ = changed_ = true;
        break;
      case VYR_RENDER_COMMAND_SET_CLIP_RECT:
        clipping_ = command->data.cliprect.enabled;
        clip_ = command->data.cliprect.rect;
        changed_ = true;
        break;
      case VYR_RENDER_COMMAND_CLEAR:
        Clear(ToByteColor(command->data.color.color, command->data.color.color_scale));
        break;
      default:
        if (IsDraw(command->command)) return DrawFrom(command);
    }
    return command->next;
  }

 private:
  void Clear(VYR_Color color) {
    if (!on_window_) {
      VYR_SetSurfaceClipRect(surface_, nullptr);
      VYR_FillSurfaceRect(surface_, nullptr, VYR_MapSurfaceRGBA(surface_, color.r, color.g, color.b, color.a));
      changed_ = true;
      return;
    }
    // Not drawn yet: what follows may cover all of it. What came before doesn't matter any more.
    data_->pending.texture = nullptr;
    data_->composition_drawn = false;
    data_->clear_pending = true;
    data_->clear_color = uint32_t(color.a) << 24 | uint32_t(color.r << 16 | color.g << 8 | color.b);
  }

  void UpdatePlace() {
    if (!changed_) return;
    VYR_Rect seen = viewport_, clip = {viewport_.x + clip_.x, viewport_.y + clip_.y, clip_.w, clip_.h};
    if (clipping_ && !VYR_GetRectIntersection(&viewport_, &clip, &seen)) seen = {};
    transform_ = {{float(viewport_.x), float(viewport_.y)}, {1, 1}};
    if (on_window_) {
      const VYR_Rect &area = data_->composition_area;
      const Transform from_window = OVL_FromWindow(data_);
      transform_ = from_window;
      const VYR_FPoint &scale = from_window.scale;
      transform_.offset = {float(viewport_.x - area.x) * scale.x, float(viewport_.y - area.y) * scale.y};
      seen = OVL_TransformRect(from_window, {float(seen.x), float(seen.y), float(seen.w), float(seen.h)});
    }
    VYR_Rect all = {0, 0, surface_->w, surface_->h};
    if (!VYR_GetRectIntersection(&seen, &all, &visible_)) visible_ = {};
    changed_ = false;
  }

  VYR_RenderCommand *DrawFrom(VYR_RenderCommand *command) {
    UpdatePlace();
    if (on_window_ && !data_->composition_drawn) {
      if (command->command == VYR_RENDER_COMMAND_COPY && CanWait(command->data.draw)) return command->next;
      uint64_t start = StartProfile();
      OVL_FlushPending(data_);
      AddProfile(&data_->profile, kProfileClear, start);
    }
    VYR_SetSurfaceClipRect(surface_, &visible_);
    uint64_t start = StartProfile();
    VYR_RenderCommand *end = command;
    if (command->command == VYR_RENDER_COMMAND_COPY_EX) {
      DrawTurned(command->data.draw);
      end = command->next;
    } else {
      do {
        if (IsDraw(end->command)) Place(end);
        end = end->next;
      } while (!start && end && IsShared(end->command));
      SW_DrawCommands(surface_, command, end, vertices_, OVL_GetTextureSurface);
    }
    AddProfile(&data_->profile, KindOf(*command), start);
    return end;
  }

  template <class T>
  T *At(const Draw &draw) const {
    return reinterpret_cast<T *>(vertices_ + draw.first);
  }

  // Changes each of the command's records into another one in its place.
  template <class From, class Convert>
  void Change(const Draw &draw, Convert convert) {
    uint8_t *record = vertices_ + draw.first;
    for (size_t i = 0; i < draw.count; ++i, record += sizeof(From)) {
      auto converted = convert(LoadWord<From>(record));
      static_assert(sizeof converted == sizeof(From));
      StoreWord(record, converted);
    }
  }

  void Count(const Draw &draw, float w, float h) {
    if (on_window_) OVL_CountScaledPixels(data_, draw.texture_scale_mode, w, h);
  }

  void Place(VYR_RenderCommand *command) {
    const Draw &draw = command->data.draw;
    switch (command->command) {
      case VYR_RENDER_COMMAND_POINTS:
      case VYR_RENDER_COMMAND_LINES:
        return Change<VYR_FPoint>(draw, [this](const VYR_FPoint &point) {
          return VYR_Point{Floored(transform_.X(point.x)), Floored(transform_.Y(point.y))};
        });
      case VYR_RENDER_COMMAND_FILL_RECTS:
        return Change<VYR_FRect>(draw, [this](const VYR_FRect &rect) {
          VYR_Rect placed = OVL_TransformRect(transform_, rect);
          // What is there at all stays visible.
          if (rect.w > 0) placed.w = std::max(placed.w, 1);
          if (rect.h > 0) placed.h = std::max(placed.h, 1);
          return placed;
        });
      case VYR_RENDER_COMMAND_COPY:
        return Change<QueuedCopy>(draw, [&](const QueuedCopy &copy) {
          VYR_Rect placed = OVL_TransformRect(transform_, copy.destination);
          Count(draw, float(placed.w), float(placed.h));
          return CopyData{copy.source, placed};
        });
      default:
        return PlaceTriangles(draw);
    }
  }

  void PlaceTriangles(const Draw &draw) {
    int left = INT_MAX, top = INT_MAX, right = INT_MIN, bottom = INT_MIN;
    Change<QueuedVertex>(draw, [&](const QueuedVertex &vertex) {
      int x = Truncated(transform_.EdgeX(vertex.position.x)), y = Truncated(transform_.EdgeY(vertex.position.y));
      left = std::min(left, x), right = std::max(right, x), top = std::min(top, y), bottom = std::max(bottom, y);
      return TriangleVertex{{2 * x, 2 * y}, vertex.texel, vertex.color};
    });
    if (draw.texture) return Count(draw, float(right) - float(left), float(bottom) - float(top));
    const auto *vertices = At<TriangleVertex>(draw);
    for (size_t i = 0; i + 3 <= draw.count; i += 3) {
      auto color = [&](size_t corner) { return LoadWord<uint32_t>(&vertices[i + corner].color); };
      ++data_->profile.triangles;
      data_->profile.slow_triangles += color(0) != color(1) || color(0) != color(2);
    }
  }

  void DrawTurned(const Draw &draw) {
    auto turn = LoadWord<QueuedTurn>(vertices_ + draw.first);
    float x = turn.scale_x * transform_.scale.x, y = turn.scale_y * transform_.scale.y;
    if (!(x > 0 && y > 0)) return;
    const VYR_FRect &place = turn.destination;
    TurnedCopy copy = {turn.source,
                       place.x * x + transform_.offset.x,
                       place.y * y + transform_.offset.y,
                       place.w * x,
                       place.h * y,
                       {turn.center.x * x, turn.center.y * y},
                       turn.angle,
                       turn.flip,
                       draw.texture_scale_mode,
                       draw.blend,
                       ToByteColor(draw.color, draw.color_scale),
                       std::clamp(double(x) / y, 1.0 / 4096, 4096.0)};
    Count(draw, copy.w, copy.h);
    OVL_DrawTurned(OVL_GetTextureSurface(draw.texture), surface_, copy);
  }

  bool CanWait(const Draw &draw);

  VYR_OverlayData *data_;
  VYR_Surface *surface_;
  uint8_t *vertices_;
  bool on_window_;
  VYR_Rect viewport_, clip_ = {};  // as in the commands
  bool viewport_set_ = false, clipping_ = false, changed_ = true;
  Transform transform_ = {};
  VYR_Rect visible_ = {};  // on the surface
};

// Keeps a copy that may turn out to be the whole frame. The layer then shows it without any drawing: it must be opaque,
// unchanged and wholly visible, and begin and end where a video frame has samples of colour.
bool Run::CanWait(const Draw &draw) {
  if (data_->pending.texture || clipping_ || !viewport_set_) return false;
  RenderTexture *texture = draw.texture;
  VYR_Color color = ToByteColor(draw.color, draw.color_scale);
  bool opaque = draw.blend == VYR_BLEND_NONE || (draw.blend == VYR_BLEND_ALPHA && !HasAlpha(texture->format));
  if ((color.r & color.g & color.b & color.a) != 255 || !opaque) return false;

  auto copy = LoadWord<QueuedCopy>(vertices_ + draw.first);
  const VYR_Rect &source = copy.source;
  if (source.w <= 0 || source.h <= 0) return false;
  if (IsFourCC(texture->format) && ((source.x | source.w) & 1)) return false;
  if (HasPlanes(texture->format) && ((source.y | source.h) & 1)) return false;

  VYR_FRect exact = copy.destination;
  exact.x += float(viewport_.x), exact.y += float(viewport_.y);
  VYR_Rect place = OVL_TransformRect({{0, 0}, {1, 1}}, exact), seen;
  int w, h;
  VYR_GetWindowSizeInPixels(data_->window, &w, &h);
  VYR_Rect window = {0, 0, w, h};
  if (place.w <= 0 || place.h <= 0 || !VYR_GetRectIntersection(&viewport_, &window, &seen) ||
      !VYR_GetRectIntersection(&seen, &place, &seen) || !SameRect(seen, place))
    return false;
  data_->pending = {texture, draw.texture_scale_mode, source, place, exact};
  return true;
}
}  // namespace

bool OVL_RunCommandQueue(VYR_Renderer *renderer, VYR_RenderCommand *first, void *vertices, size_t) {
  VYR_OverlayData *data = DataOf(renderer);
  VYR_Surface *surface = data->target ? data->target->surface : OVL_UpdateComposition(renderer);
  if (!surface) return false;
  if (data->target) ++data->target->generation;
  Run run(data, surface, vertices);
  for (VYR_RenderCommand *command = first; command;) command = run.Next(command);
  return true;
}
