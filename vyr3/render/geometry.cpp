// Triangles from the application. Drivers that prefer rectangles get those that make up upright ones as copies and
// fills: that is faster, and leaves no seams. One thread a renderer.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/list.h"
#include "base/numbers.h"
#include "render_p.h"

namespace {

// Takes triangles in the order given and looks at two neighbours at a time. A pair that makes up a
// rectangle is drawn at once as a copy or a fill. A triangle without a partner goes to a waiting
// list, which is queued as indexed geometry before the next rectangle and at the end, so that the
// drawing order stays. The entry points below check the arguments, choose how the texture is
// addressed, and then either run the finder or queue the geometry whole.
class RectFinder {
 public:
  RectFinder(VYR_Renderer *renderer, RenderTexture *texture, const GeometryData &geometry)
      : renderer_(renderer), texture_(texture), geometry_(geometry) {}

  bool Run() {
    for (int i = 0; i + 2 < geometry_.Count(); i += 3) {
      Triangle next = {geometry_.Vertex(i), geometry_.Vertex(i + 1), geometry_.Vertex(i + 2)};
      // Without indices a shared corner appears as two vertices. Giving it the number of the
      // earlier one lets the pair be compared by number: after 0, 1, 2 a triangle 3, 4, 5 that
      // repeats corners 0 and 2 becomes 0, 2, 5.
      if (has_previous_ && !geometry_.indices) {
        for (int &vertex : next.corners) vertex = FindDuplicate(vertex);
      }
      if (has_previous_ && DrawAsRect(next)) {
        // Both triangles are used up, so the next one starts a new pair.
        has_previous_ = false;
        continue;
      }
      // The older triangle has no partner and waits in the list. The newer one may still pair with
      // its successor.
      if (has_previous_) triangles_.Append(previous_.corners, 3);
      previous_ = next;
      has_previous_ = true;
    }
    if (has_previous_) triangles_.Append(previous_.corners, 3);
    // The queueing stands first so that the last triangles are still queued when an earlier draw
    // has failed.
    return QueueTriangles() && result_;
  }

 private:
  struct Triangle {
    int corners[3];
    bool Has(int vertex) const { return std::find(corners, corners + 3, vertex) != corners + 3; }
    // The corner that is neither a nor b. The third is returned untested when the first two are
    // ruled out: for corners 4, 7, 9, Other(4, 7) gives 9.
    int Other(int a, int b) const {
      return *std::find_if(corners, corners + 2, [=](int vertex) { return vertex != a && vertex != b; });
    }
  };

  VYR_FPoint At(int vertex) const { return {geometry_.Position(vertex)[0], geometry_.Position(vertex)[1]}; }
  // Compares bytes, so 0 and -0 count as different colours, while SamePair takes them for equal.
  bool SameColor(int a, int b) const { return !memcmp(&geometry_.Color(a), &geometry_.Color(b), sizeof(VYR_FColor)); }
  bool SamePair(const float *a, const float *b) const { return a[0] == b[0] && a[1] == b[1]; }

  // A vertex of the triangle before that says the same.
  int FindDuplicate(int vertex) const {
    for (int old : previous_.corners) {
      if (SamePair(geometry_.Position(old), geometry_.Position(vertex)) && SameColor(old, vertex) &&
          (!texture_ || SamePair(geometry_.Texel(old), geometry_.Texel(vertex)))) {
        return old;
      }
    }
    return vertex;
  }

  template <class Before>
  static int Outermost(const Triangle &t, Before before) {
    // Finds the corner that comes before both others. When there is none, some corner is still
    // returned, and the tests in DrawAsRect have to turn it down.
    auto [a, b, c] = t.corners;
    if (before(a, b)) return before(a, c) ? a : c;
    return before(b, c) ? b : c;
  }

  // False when the last triangle and this one are no rectangle: the halves on both sides of a diagonal, with the
  // texture neither turned nor sheared.
  bool DrawAsRect(const Triangle &next) {
    // The top left and bottom right corners of this triangle. Both must belong to the last one
    // too, so only pairs split along that diagonal are found.
    int first = Outermost(next, [this](int a, int b) { return At(a).x <= At(b).x && At(a).y <= At(b).y; });
    int last = Outermost(next, [this](int a, int b) { return At(a).x >= At(b).x && At(a).y >= At(b).y; });
    if (!previous_.Has(first) || !previous_.Has(last) || !SameColor(first, last)) return false;
    VYR_FPoint start = At(first), end = At(last);
    VYR_FRect area = {start.x, start.y, end.x - start.x, end.y - start.y};
    // The two corners off the diagonal. After the swap, a is the one on the left, below first, and
    // b the one on the right, above last. For a rectangle from (0, 0) to (10, 10) a is (0, 10) and
    // b is (10, 0).
    int a = next.Other(first, last), b = previous_.Other(first, last);
    if (At(a).x != start.x) std::swap(a, b);
    // An empty area is no rectangle. A coordinate that is not a number fails these comparisons
    // too.
    bool halves = area.w > 0 && area.h > 0 && IsCorner(a, first, last) && IsCorner(b, last, first);
    // Testing two corners is enough, since IsCorner has shown that the others take their texture
    // coordinates from these.
    if (!halves || (texture_ && !(InTexture(first) && InTexture(last)))) return false;
    // Triangles that came earlier must be drawn beneath the rectangle. The last triangle is not in
    // the list yet, so it is not drawn twice.
    result_ &= QueueTriangles();
    result_ &= texture_ ? DrawCopy(first, last, area) : DrawFill(first, area);
    // True means that the pair is used up, even if drawing failed. The failure is kept in result_
    // for Run.
    return true;
  }
  // Whether a vertex lies below or above one and beside the other, in the texture too, and has their colour.
  bool IsCorner(int vertex, int x_from, int y_from) const {
    auto fits = [](const float *p, const float *x, const float *y) { return p[0] == x[0] && p[1] == y[1]; };
    // The colour has to match as well, because a copy or a fill has a single colour for the whole
    // area.
    return fits(geometry_.Position(vertex), geometry_.Position(x_from), geometry_.Position(y_from)) &&
           (!texture_ || fits(geometry_.Texel(vertex), geometry_.Texel(x_from), geometry_.Texel(y_from))) &&
           SameColor(vertex, x_from);
  }
  bool InTexture(int vertex) const {
    const float *uv = geometry_.Texel(vertex);
    return uv[0] >= 0 && uv[0] <= 1 && uv[1] >= 0 && uv[1] <= 1;
  }

  // Where the texture is read on one axis; true when backwards. A rectangle may take all of its colour from one texel.
  static bool FindTexels(float from, float to, int size, float *start, float *length) {
    *start = std::min(from, to) * float(size);
    *length = std::fabs(to - from) * float(size);
    // No extent on this axis means one texel for the whole side. With 64 texels, 0.5 gives texel
    // 32, and 1 gives 64, which is brought back to 63, the last.
    if (*length == 0) {
      *start = std::min(std::floor(*start), float(size - 1));
      *length = 1;
    }
    // The length stays positive and the direction is told apart: from 0.75 to 0.25 of 64 texels
    // gives start 16, length 32 and true.
    return to < from;
  }

  bool DrawCopy(int first, int last, const VYR_FRect &area) {
    const float *from = geometry_.Texel(first), *to = geometry_.Texel(last);
    VYR_FRect source;
    bool mirrored = FindTexels(from[0], to[0], texture_->w, &source.x, &source.w);
    bool upside_down = FindTexels(from[1], to[1], texture_->h, &source.y, &source.h);
    VYR_FColor color = texture_->color;
    // The vertex colour stands in for the texture's own during this one call, and the old one is
    // put back whether or not drawing succeeds.
    texture_->color = geometry_.Color(first);
    bool drawn;
    if (!mirrored && !upside_down) {
      drawn = VYR_QueueCopy(renderer_, texture_, &source, &area);
    } else {
      auto flip = VYR_FlipMode((mirrored ? VYR_FLIP_HORIZONTAL : VYR_FLIP_NONE) |
                               (upside_down ? VYR_FLIP_VERTICAL : VYR_FLIP_NONE));
      // The angle is 0: this way is taken for the flip alone.
      drawn = QueueRotated(renderer_, texture_, source, area, 0, {area.w / 2, area.h / 2}, flip);
    }
    texture_->color = color;
    return drawn;
  }

  bool DrawFill(int vertex, const VYR_FRect &area) {
    VYR_FColor color = renderer_->color;
    VYR_BlendMode mode = renderer_->blendMode;
    // Colour and blend mode are lent to the fill and restored below, so the application's settings
    // survive a failure too.
    renderer_->color = geometry_.Color(vertex);
    renderer_->blendMode = VYR_BLEND_ALPHA;
    bool drawn = VYR_RenderFillRect(renderer_, &area);
    renderer_->color = color;
    renderer_->blendMode = mode;
    return drawn;
  }

  bool QueueTriangles() {
    // A list that failed may lack triangles, so nothing of it is drawn.
    if (triangles_.Failed()) return false;
    if (triangles_.Empty()) return true;
    // Still the application's vertices; only the indices are replaced. This also turns geometry
    // without indices into indexed geometry, of 4 byte int values.
    GeometryData rest = geometry_;
    rest.indices = triangles_.Data();
    rest.num_indices = int(triangles_.Count());
    rest.size_indices = 4;
    // Clamping is right for both axes, as the finder is run only when both modes are that.
    bool queued = VYR_QueueGeometry(renderer_, texture_, rest, VYR_TEXTURE_ADDRESS_CLAMP, VYR_TEXTURE_ADDRESS_CLAMP);
    // Emptied after a failure as well, so that no triangle is queued a second time.
    triangles_.Clear();
    return queued;
  }

  VYR_Renderer *renderer_;
  RenderTexture *texture_;
  const GeometryData &geometry_;
  // Holds no valid corners until has_previous_ is true.
  Triangle previous_;
  bool has_previous_ = false, result_ = true;
  List<int> triangles_;  // those that wait to be drawn as such
};

}  // namespace

// An automatic mode wraps if a vertex lies outside the texture.
static VYR_TextureAddressMode ChooseMode(const VYR_Renderer *renderer, VYR_TextureAddressMode mode, int size,
                                         const GeometryData &geometry, int axis) {
  // Where the texture cannot repeat, a mode that was asked for explicitly gives way as well.
  if (!CanRepeat(renderer, size)) return VYR_TEXTURE_ADDRESS_CLAMP;
  if (mode != VYR_TEXTURE_ADDRESS_AUTO) return mode;
  // Looks at the whole vertex array, including vertices that no index names. Exactly 0 and 1 still
  // count as inside.
  for (int i = 0; i < geometry.num_vertices; ++i) {
    float place = geometry.Texel(i)[axis];
    if (place < 0 || place > 1) return VYR_TEXTURE_ADDRESS_WRAP;
  }
  return VYR_TEXTURE_ADDRESS_CLAMP;
}

static bool CheckGeometry(const VYR_Renderer *renderer, bool textured, const GeometryData &geometry) {
  if (!geometry.xy) return InvalidParameter("xy");
  if (!geometry.color) return InvalidParameter("color");
  if (textured && !geometry.uv) return InvalidParameter("uv");
  // Only whole triangles are accepted. The error names the count that was used.
  if (geometry.Count() % 3) return InvalidParameter(geometry.indices ? "num_indices" : "num_vertices");
  if (geometry.indices && geometry.size_indices != 1 && geometry.size_indices != 2 && geometry.size_indices != 4) {
    return InvalidParameter("size_indices");
  }
  return renderer->ops.queue_geometry || NotSupported();
}

bool VYR_RenderGeometryRaw(VYR_Renderer *renderer, VYR_Texture *texture, const float *xy, int xy_stride,
                           const VYR_FColor *color, int color_stride, const float *uv, int uv_stride, int num_vertices,
                           const void *indices, int num_indices, int size_indices) {
  // Comes first, since the scale is read through the renderer just below.
  if (texture ? !CheckTextureOf(renderer, texture) : !CheckRenderer(renderer)) return false;
  GeometryData geometry = {xy,
                           xy_stride,
                           color,
                           color_stride,
                           uv,
                           uv_stride,
                           num_vertices,
                           indices,
                           num_indices,
                           indices ? size_indices : 0,
                           renderer->view->current_scale.x,
                           renderer->view->current_scale.y};
  if (!CheckGeometry(renderer, texture, geometry)) return false;
  // Too few vertices for a triangle is a success that draws nothing. The indices are not looked at
  // then.
  if (num_vertices < 3) return true;
  // Checked before anything is queued, so a bad index does not leave half of the geometry drawn.
  for (int i = 0; indices && i < num_indices; ++i) {
    int vertex = geometry.Vertex(i);
    if (vertex < 0 || vertex >= num_vertices) return VYR_SetError("Values of 'indices' out of bounds");
  }
  RenderTexture *drawn = texture ? PrepareTexture(renderer, texture) : nullptr;
  if (texture && !drawn) return false;
  VYR_TextureAddressMode u_mode = VYR_TEXTURE_ADDRESS_CLAMP, v_mode = u_mode;
  if (drawn) {
    // The size is taken from the prepared texture, the one that is drawn.
    u_mode = ChooseMode(renderer, renderer->texture_address_mode_u, drawn->w, geometry, 0);
    v_mode = ChooseMode(renderer, renderer->texture_address_mode_v, drawn->h, geometry, 1);
  }
  // Copies and fills do not repeat a texture, so geometry that wraps on either axis goes to the
  // driver as triangles.
  if (renderer->prefers_rects && u_mode == VYR_TEXTURE_ADDRESS_CLAMP && v_mode == VYR_TEXTURE_ADDRESS_CLAMP) {
    return RectFinder(renderer, drawn, geometry).Run();
  }
  return VYR_QueueGeometry(renderer, drawn, geometry, u_mode, v_mode);
}

bool VYR_RenderGeometry(VYR_Renderer *renderer, VYR_Texture *texture, const VYR_Vertex *vertices, int num_vertices,
                        const int *indices, int num_indices) {
  if (!vertices) return InvalidParameter("vertices");
  constexpr int kStride = sizeof(VYR_Vertex);
  // Position, colour and texture coordinate lie in one struct, so the three arrays share its size
  // as their stride. The index size 4 is dropped when there are no indices.
  return VYR_RenderGeometryRaw(renderer, texture, &vertices->position.x, kStride, &vertices->color, kStride,
                               &vertices->tex_coord.x, kStride, num_vertices, indices, num_indices, 4);
}
