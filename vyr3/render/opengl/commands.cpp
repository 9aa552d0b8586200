// Runs the renderer's commands: only changes reach GL, and what follows each other alike is drawn at once.
#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "opengl_p.h"

// Everything is drawn this little to the upper left. At half a pixel the centres of pixels would lie on borders of
// texels, and each could show either neighbour.
static constexpr float kMove = 1.0f / 256;

// But smooth textures at whole pixels stay there: they would be mixed with their neighbours.
static float Placed(float position, bool smooth) {
  // Within 1/1024 of a whole number a position is moved: 10 becomes 10 + 1/256, while 10.3 stays.
  // This cancels the shift that SetViewport puts into the projection.
  return smooth && std::abs(position - std::rint(position)) < kMove / 4 ? position + kMove : position;
}

// -- Into the vertex buffer --

static float *AddVertices(VYR_Renderer *renderer, VYR_RenderCommand *command, int count, size_t floats) {
  // The size in bytes, with floats as the number for one vertex: 3 vertices of 8 floats take 96. A
  // negative count ends like an overflow, as out of memory.
  size_t size;
  if (count < 0 || !CheckedMultiply(size_t(count), floats * sizeof(float), &size))
    return VYR_SetOutOfMemoryError(), nullptr;
  command->data.draw.count = size_t(count);
  // The allocator fills in first, the byte offset that Merge and Draw calculate with.
  return static_cast<float *>(VYR_AllocateRenderVertices(renderer, size, alignof(float), &command->data.draw.first));
}

bool GL_QueueDrawPoints(VYR_Renderer *renderer, VYR_RenderCommand *command, const VYR_FPoint *points, int count) {
  float *to = AddVertices(renderer, command, count, 2);
  // The centre of a pixel lies half a pixel on, so 3 is written as 3.5.
  for (int i = 0; to && i < count; ++i) *to++ = points[i].x + 0.5f, *to++ = points[i].y + 0.5f;
  // The pointer has moved on by now, but it is null only if there was no memory.
  return to;
}

// Each end lies a little further on, since GL leaves out the last pixel of a line.
bool GL_QueueDrawLines(VYR_Renderer *renderer, VYR_RenderCommand *command, const VYR_FPoint *points, int count) {
  float *to = AddVertices(renderer, command, count, 2);
  if (!to || !count) return to;
  float last_x = *to++ = points[0].x + 0.5f, last_y = *to++ = points[0].y + 0.5f;
  for (int i = 1; i < count; ++i) {
    // The direction is taken from the previous end as it was written. From (0, 0) to (10, 0) the
    // start is (0.5, 0.5), the angle 0 and the end (10.75, 0.5).
    const float x = points[i].x + 0.5f, y = points[i].y + 0.5f, angle = std::atan2(y - last_y, x - last_x);
    last_x = *to++ = x + 0.25f * std::cos(angle);
    last_y = *to++ = y + 0.25f * std::sin(angle);
  }
  return true;
}

// Writes out one vertex for each index, so that glDrawArrays can draw plain triangles. A vertex is
// x, y, r, g, b, a and, with a texture, u and v. SizeOfVertex and the offsets in Draw must agree
// with this order.
bool GL_QueueGeometry(VYR_Renderer *renderer, VYR_RenderCommand *command, RenderTexture *texture,
                      const GeometryData &geometry) {
  const int count = geometry.Count();
  // Applied to red, green and blue while writing, so Merge needn't compare it.
  const float scale = command->data.draw.color_scale;
  const GL_TextureData *made = texture ? GL_DataOf(texture) : nullptr;
  const bool smooth = texture && command->data.draw.texture_scale_mode == VYR_SCALEMODE_LINEAR;
  float *to = AddVertices(renderer, command, count, made ? 8 : 6);
  for (int i = 0; to && i < count; ++i) {
    const int vertex = geometry.Vertex(i);
    const float *xy = geometry.Position(vertex);
    const VYR_FColor &color = geometry.Color(vertex);
    *to++ = Placed(xy[0] * geometry.scale_x, smooth), *to++ = Placed(xy[1] * geometry.scale_y, smooth);
    *to++ = color.r * scale, *to++ = color.g * scale, *to++ = color.b * scale, *to++ = color.a;
    if (!made) continue;
    const float *uv = geometry.Texel(vertex);
    *to++ = uv[0] * made->texw, *to++ = uv[1] * made->texh;
  }
  return to;
}

// -- Blending --

static constexpr unsigned kFactors[] = {GL_ZERO,      GL_ONE,
                                        GL_SRC_COLOR, GL_ONE_MINUS_SRC_COLOR,
                                        GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA,
                                        GL_DST_COLOR, GL_ONE_MINUS_DST_COLOR,
                                        GL_DST_ALPHA, GL_ONE_MINUS_DST_ALPHA};
// Both tables begin with part 1: here 1 is GL_FUNC_ADD and 5 is GL_MAX.
static constexpr unsigned kOperations[] = {GL_FUNC_ADD, GL_FUNC_SUBTRACT, GL_FUNC_REVERSE_SUBTRACT, GL_MIN, GL_MAX};

namespace {
// An expanded mode has four bits for each part, colour in the lower half and alpha in the upper. A
// lower half of 0x651 is operation 1, source 5 and destination 6, which gives GL_FUNC_ADD,
// GL_SRC_ALPHA and GL_ONE_MINUS_SRC_ALPHA.
struct BlendParts {
  unsigned operation, source, destination, alpha_operation, source_alpha, destination_alpha;
  explicit BlendParts(VYR_BlendMode mode) {
    const uint32_t parts = VYR_ExpandBlendMode(mode);
    operation = parts & 15, source = parts >> 4 & 15, destination = parts >> 8 & 15;
    alpha_operation = parts >> 16 & 15, source_alpha = parts >> 20 & 15, destination_alpha = parts >> 24 & 15;
  }
};
// For part 0 the subtraction wraps round to the largest unsigned number, so one comparison turns
// down both 0 and what lies past the table.
unsigned Factor(unsigned part) { return part - 1 < std::size(kFactors) ? kFactors[part - 1] : GL_INVALID_ENUM; }
unsigned Operation(unsigned part) {
  return part - 1 < std::size(kOperations) ? kOperations[part - 1] : GL_INVALID_ENUM;
}
}  // namespace

bool GL_SupportsBlendMode(VYR_Renderer *, VYR_BlendMode mode) {
  const BlendParts parts(mode);
  for (unsigned factor : {parts.source, parts.destination, parts.source_alpha, parts.destination_alpha})
    if (Factor(factor) == GL_INVALID_ENUM) return false;
  // SetBlending sets one equation for colour and alpha together, so a mode with two different ones
  // can't be drawn.
  return Operation(parts.operation) != GL_INVALID_ENUM && parts.operation == parts.alpha_operation;
}

// -- The state --

void GL_InvalidateCachedState(VYR_Renderer *renderer) {
  // Forgets what GL was last told, so that the next draws tell it again. The palette can stay:
  // without a cached texture PrepareTextures binds anew in any case.
  GL_DrawState &state = GL_DataOf(renderer)->state;
  state.blend = 0x7FFFFFFF;
  state.shader = -1;
  state.shader_params = nullptr;
  // Taken as switched off, which is how GL_RunCommandQueue leaves the arrays at its end.
  state.vertex_array = state.color_array = state.texture_array = false;
  state.texturing_dirty = state.viewport_dirty = state.cliprect_enabled_dirty = state.cliprect_dirty = true;
  state.color_dirty = state.clear_color_dirty = true;
  state.texture = nullptr;
  // The window's real size then looks like a change to FollowTarget, which marks the viewport and
  // the clip rectangle.
  state.drawable_w = state.drawable_h = 0;
}

// The flag behind enabled is the cached one and changes together with GL, so a repeated wish costs
// no call.
static void SetArray(GL_RenderData *data, unsigned array, bool wanted, bool *enabled) {
  if (wanted == *enabled) return;
  wanted ? data->glEnableClientState(array) : data->glDisableClientState(array);
  *enabled = wanted;
}

static void SetViewport(VYR_Renderer *renderer) {
  GL_RenderData *data = GL_DataOf(renderer);
  GL_DrawState &state = data->state;
  const VYR_Rect &view = state.viewport;
  VYR_Rect seen;  // all of it may be more than GL allows
  if (!GetVisibleViewport(renderer, view, &seen)) seen = {};
  // The projection covers only the part that is seen, yet places still count from the viewport's
  // corner. If the viewport begins at -100 and is seen from 0 on, left is 100, and what is drawn
  // at 100 lands in the first column. kMove shifts everything by its small step.
  const double left = seen.x - view.x + kMove, top = seen.y - view.y + kMove, bottom = top + seen.h;
  data->glMatrixMode(GL_PROJECTION);
  data->glLoadIdentity();
  // Windows begin at their top, textures at their first row.
  data->glViewport(seen.x, state.target ? seen.y : state.drawable_h - seen.y - seen.h, seen.w, seen.h);
  // In a window y grows downwards, so bottom is the larger number; for a texture the two change
  // places. With nothing to be seen the call is left out, since glOrtho fails if left equals
  // right.
  if (seen.w) data->glOrtho(left, left + seen.w, state.target ? top : bottom, state.target ? bottom : top, 0, 1);
  data->glMatrixMode(GL_MODELVIEW);
  state.viewport_dirty = false;
}

static void SetClip(VYR_Renderer *renderer) {
  GL_RenderData *data = GL_DataOf(renderer);
  GL_DrawState &state = data->state;
  if (state.cliprect_enabled_dirty)
    state.cliprect_enabled ? data->glEnable(GL_SCISSOR_TEST) : data->glDisable(GL_SCISSOR_TEST);
  state.cliprect_enabled_dirty = false;
  // While clipping is off a changed rectangle stays dirty, and it is set once clipping is on
  // again.
  if (!state.cliprect_enabled || !state.cliprect_dirty) return;
  const VYR_Rect &view = state.viewport, &clip = state.cliprect;
  VYR_Rect seen;  // far outside, GL loses its way
  // The clip rectangle counts from the viewport's corner, so it has to be set again when the
  // viewport moves; ChangeState sees to that.
  if (!GetVisibleViewport(renderer, {view.x + clip.x, view.y + clip.y, clip.w, clip.h}, &seen)) seen = {};
  // GL counts rows from the lower edge of a window: at a height of 600, a rectangle at 10 that is
  // 100 high begins at 490.
  data->glScissor(seen.x, state.target ? seen.y : state.drawable_h - seen.y - seen.h, seen.w, seen.h);
  state.cliprect_dirty = false;
}

static void SetBlending(GL_RenderData *data, VYR_BlendMode mode) {
  if (uint32_t(mode) == data->state.blend) return;
  data->state.blend = uint32_t(mode);
  // The factors in GL stay as they were. The next other mode differs from the cached one and sets
  // them all.
  if (mode == VYR_BLEND_NONE) return data->glDisable(GL_BLEND);
  const BlendParts parts(mode);
  data->glEnable(GL_BLEND);
  data->glBlendFuncSeparate(Factor(parts.source), Factor(parts.destination), Factor(parts.source_alpha),
                            Factor(parts.destination_alpha));
  data->glBlendEquation(Operation(parts.operation));
}

static void SetDrawState(VYR_Renderer *renderer, const VYR_RenderCommand *command, GLShader shader,
                         const float *params) {
  GL_RenderData *data = GL_DataOf(renderer);
  GL_DrawState &state = data->state;
  const bool textured = command->data.draw.texture;
  if (state.viewport_dirty) SetViewport(renderer);
  SetClip(renderer);
  SetBlending(data, command->data.draw.blend);
  // Parameters are compared by address. Two textures drawn as pixel art share a shader but have
  // texel sizes of their own, so the shader alone wouldn't show the change.
  if (data->shaders && (state.shader != shader || state.shader_params != params)) {
    GL_SelectShader(data->shaders, shader, params);
    state.shader = shader;
    state.shader_params = params;
  }
  if (state.texturing_dirty || state.texturing != textured) {
    textured ? data->glEnable(data->textype) : data->glDisable(data->textype);
    state.texturing = textured;
    state.texturing_dirty = false;
  }
  SetArray(data, GL_VERTEX_ARRAY, true, &state.vertex_array);
  // Only geometry has a colour for each vertex. Points and lines take the current one, which
  // ChangeState has set.
  SetArray(data, GL_COLOR_ARRAY, command->command == VYR_RENDER_COMMAND_GEOMETRY, &state.color_array);
  SetArray(data, GL_TEXTURE_COORD_ARRAY, textured, &state.texture_array);
}

// -- Textures --

namespace {
// How a texture is drawn by one command.
struct Look {
  GLShader shader;
  // Borrowed from the texture's data, or null if the shader takes none.
  const float *params;
  bool shadow;  // its colours instead of its indices
};
}  // namespace

static Look ChooseLook(VYR_Renderer *renderer, const VYR_RenderCommand *command) {
  GL_RenderData *data = GL_DataOf(renderer);
  RenderTexture *texture = command->data.draw.texture;
  const GL_TextureData &made = *GL_DataOf(texture);
  const VYR_ScaleMode mode = command->data.draw.texture_scale_mode;
  const bool pixel_art = mode == VYR_SCALEMODE_PIXELART && data->pixelart_supported;
  // The pixel art shaders need the size of a texel, the plain ones no parameters. Without support
  // for pixel art the plain one is taken.
  auto look = [&](GLShader plain, GLShader art, bool shadow) {
    return pixel_art ? Look{art, made.texel_size, shadow} : Look{plain, nullptr, shadow};
  };
  switch (made.shader) {
    case kPaletteShader:
      // Filtering would mix indices, and the number between two of them is an unrelated colour. So
      // unless the nearest texel is asked for, the shadow is drawn, which holds colours. If it
      // can't be refreshed, the palette shader still draws the indices.
      if (mode != VYR_SCALEMODE_NEAREST && GL_MOS_RefreshLinearShadow(renderer, texture, nullptr)) {
        return GL_HasShader(data->shaders, kRGBAShader) ? look(kRGBAShader, kRGBAPixelArtShader, true)
                                                        : look(kRGBShader, kRGBPixelArtShader, true);
      }
      return look(kPaletteShader, kPalettePixelArtShader, false);
    case kRGBShader:
      return look(kRGBShader, kRGBPixelArtShader, false);
    case kRGBAShader:
      return look(kRGBAShader, kRGBAPixelArtShader, false);
    default:
      // Other shaders bring parameters of their own and have no form for pixel art here.
      return {made.shader, made.shader_params, false};
  }
}

// The main one last, on the first unit.
static void BindPlanes(GL_RenderData *data, const GL_TextureData &made, unsigned palette, bool shadow) {
  // Counts down so that the first unit comes last: three planes go to units 2, 1 and 0.
  // ForEachPlane binds without choosing a unit and relies on this.
  for (int i = made.plane_count - 1; i > 0; --i) {
    data->glActiveTextureARB(GL_TEXTURE0 + unsigned(i));
    data->glBindTexture(data->textype, made.planes[i].name);
  }
  // The palette shares the picture's draw as a second texture, on unit 1.
  if (palette) {
    data->glActiveTextureARB(GL_TEXTURE0 + 1);
    data->glBindTexture(data->textype, palette);
  }
  // The pointer may be null; then there is no unit to choose and the texture is simply bound.
  if (data->glActiveTextureARB) data->glActiveTextureARB(GL_TEXTURE0);
  data->glBindTexture(data->textype, shadow ? made.shadow_texture : made.planes[0].name);
}

// Calls set for each of the texture's planes while it is bound; the first stays so.
template <class Set>
static bool ForEachPlane(GL_RenderData *data, const GL_TextureData &made, bool shadow, Set set) {
  bool whole = true;
  for (int i = made.plane_count - 1; i >= 0; --i) {
    if (i) data->glBindTexture(data->textype, made.planes[i].name);
    if (!i) data->glBindTexture(data->textype, shadow ? made.shadow_texture : made.planes[0].name);
    // set() stands before whole, so the other planes get their setting even after one has failed.
    whole = set() && whole;
  }
  return whole;
}

static bool PrepareTextures(VYR_Renderer *renderer, const VYR_RenderCommand *command, const Look &look) {
  GL_RenderData *data = GL_DataOf(renderer);
  GL_DrawState &state = data->state;
  const auto &draw = command->data.draw;
  RenderTexture *texture = draw.texture;
  GL_TextureData *made = GL_DataOf(texture);
  // 0 when the shadow is drawn. As the palette is compared too, a change between the indices and
  // the shadow of one texture binds again, although the texture is the same.
  const unsigned palette = made->shader == kPaletteShader && !look.shadow ? GL_DataOf(texture->palette)->name : 0;
  if (state.texture != texture || state.palette != palette) {
    BindPlanes(data, *made, palette, look.shadow);
    state.texture = texture;
    state.palette = palette;
  }
  if (draw.texture_scale_mode != made->scale_mode) {
    // The shadow holds colours whatever the texture's own format is, so the filter is chosen for
    // those.
    const VYR_PixelFormat format = look.shadow ? VYR_PIXELFORMAT_RGBA8888 : texture->format;
    if (!ForEachPlane(data, *made, look.shadow,
                      [&] { return GL_SetFilter(renderer, format, draw.texture_scale_mode); }))
      return false;
    // Noted only after success, so a failed change is tried again at the next draw.
    made->scale_mode = draw.texture_scale_mode;
  }
  if (draw.texture_address_mode_u != made->address_mode_u || draw.texture_address_mode_v != made->address_mode_v) {
    // The comma makes the result true, since ForEachPlane wants one.
    auto wrap = [&] { return GL_SetWrapping(data, draw.texture_address_mode_u, draw.texture_address_mode_v), true; };
    ForEachPlane(data, *made, look.shadow, wrap);
    if (made->shadow_texture) {  // the other one of the two, for when it is drawn
      ForEachPlane(data, *made, !look.shadow, wrap);
      // The round before left the other one bound, but this one is about to be drawn. Both had to
      // be set because they share the noted modes.
      data->glBindTexture(data->textype, look.shadow ? made->shadow_texture : made->planes[0].name);
    }
    made->address_mode_u = draw.texture_address_mode_u;
    made->address_mode_v = draw.texture_address_mode_v;
  }
  return true;
}

// -- Commands --

static size_t SizeOfVertex(const VYR_RenderCommand *command) {
  // Points and lines take 8 bytes a vertex, geometry 24, or 32 with a texture.
  if (command->command != VYR_RENDER_COMMAND_GEOMETRY) return 2 * sizeof(float);
  return (command->data.draw.texture ? 8 : 6) * sizeof(float);
}

// Returns the last command that can be drawn with the first, and how many vertices they have together.
static const VYR_RenderCommand *Merge(const VYR_RenderCommand *first, size_t *count) {
  const auto &draw = first->data.draw;
  // Lines of two points can be joined as GL_LINES. A longer one is a strip, and joined strips
  // would be connected with each other.
  const bool pairs = first->command == VYR_RENDER_COMMAND_LINES;
  const VYR_RenderCommand *last = first;
  for (*count = draw.count; const VYR_RenderCommand *next = last->next; last = next) {
    const auto &other = next->data.draw;
    // The vertices must lie end to end: after 6 of geometry without a texture at offset 0, the
    // next must begin at 144. The sum has to fit the int that glDrawArrays takes. A new colour,
    // viewport or clip rectangle is a command of its own and so ends the run.
    if (next->command != first->command || other.texture != draw.texture || other.blend != draw.blend ||
        other.texture_scale_mode != draw.texture_scale_mode ||
        other.texture_address_mode_u != draw.texture_address_mode_u ||
        other.texture_address_mode_v != draw.texture_address_mode_v || (pairs && other.count != 2) ||
        other.first != draw.first + *count * SizeOfVertex(first) || *count + other.count > INT32_MAX)
      break;
    *count += other.count;
  }
  return last;
}

// Returns the last command it has drawn, from which GL_RunCommandQueue goes on, or null if the
// textures couldn't be prepared.
static const VYR_RenderCommand *Draw(VYR_Renderer *renderer, const VYR_RenderCommand *command, const char *vertices) {
  GL_RenderData *data = GL_DataOf(renderer);
  const bool geometry = command->command == VYR_RENDER_COMMAND_GEOMETRY;
  const bool strip = command->command == VYR_RENDER_COMMAND_LINES && command->data.draw.count != 2;
  size_t count = command->data.draw.count;
  const VYR_RenderCommand *last = strip ? command : Merge(command, &count);
  if (command->data.draw.texture) {
    // Chosen before any state is set, since it decides on the shader, its parameters and which
    // texture gets bound.
    const Look look = ChooseLook(renderer, command);
    SetDrawState(renderer, command, look.shader, look.params);
    if (!PrepareTextures(renderer, command, look)) return nullptr;
  } else {
    SetDrawState(renderer, command, kSolidShader, nullptr);
  }
  const char *first = vertices + command->data.draw.first;
  const int stride = int(SizeOfVertex(command));
  data->glVertexPointer(2, GL_FLOAT, stride, first);
  // The colour follows two floats of position, so it begins at byte 8; the texture coordinates
  // follow four more, at byte 24.
  if (geometry) data->glColorPointer(4, GL_FLOAT, stride, first + 8);
  if (geometry && command->data.draw.texture) data->glTexCoordPointer(2, GL_FLOAT, stride, first + 24);
  const unsigned kind = geometry                                        ? GL_TRIANGLES
                        : command->command == VYR_RENDER_COMMAND_POINTS ? GL_POINTS
                        : strip                                         ? GL_LINE_STRIP
                                                                        : GL_LINES;
  data->glDrawArrays(kind, 0, int(count));
  const VYR_FColor &color = data->state.color;
  if (geometry) data->glColor4f(color.r, color.g, color.b, color.a);  // the array leaves another one
  return last;
}

// Alpha isn't scaled, so a brighter colour covers no more than before.
static VYR_FColor Scaled(const VYR_FColor &color, float scale) {
  return {color.r * scale, color.g * scale, color.b * scale, color.a};
}
static bool Differs(const VYR_FColor &a, const VYR_FColor &b) {
  return a.r != b.r || a.g != b.g || a.b != b.b || a.a != b.a;
}
static bool Differs(const VYR_Rect &a, const VYR_Rect &b) {
  return a.x != b.x || a.y != b.y || a.w != b.w || a.h != b.h;
}

// All of the target, whatever the clip rectangle.
static void Clear(GL_RenderData *data, const VYR_FColor &color) {
  GL_DrawState &state = data->state;
  if (state.clear_color_dirty || Differs(color, state.clear_color)) {
    data->glClearColor(color.r, color.g, color.b, color.a);
    state.clear_color = color;
    state.clear_color_dirty = false;
  }
  // glClear keeps to the scissor rectangle, so the test has to be off. If clipping is wanted, the
  // flag makes SetClip switch it on again before the next draw; if not, GL and the cache now
  // agree.
  if (state.cliprect_enabled || state.cliprect_enabled_dirty) {
    data->glDisable(GL_SCISSOR_TEST);
    state.cliprect_enabled_dirty = state.cliprect_enabled;
  }
  data->glClear(GL_COLOR_BUFFER_BIT);
}

// Viewport and clip rectangle are only noted and reach GL with the next draw, so several changes
// in a row cost one call. The colour is set at once.
static void ChangeState(GL_RenderData *data, const VYR_RenderCommand *command) {
  GL_DrawState &state = data->state;
  if (command->command == VYR_RENDER_COMMAND_SET_VIEWPORT) {
    const VYR_Rect &view = command->data.viewport.rect;
    // The clip rectangle is placed within the viewport and has to move along.
    if (Differs(view, state.viewport)) state.viewport_dirty = state.cliprect_dirty = true;
    state.viewport = view;
  }
  if (command->command == VYR_RENDER_COMMAND_SET_CLIP_RECT) {
    const VYR_Rect &clip = command->data.cliprect.rect;
    if (command->data.cliprect.enabled != state.cliprect_enabled) state.cliprect_enabled_dirty = true;
    if (Differs(clip, state.cliprect)) state.cliprect_dirty = true;
    state.cliprect_enabled = command->data.cliprect.enabled;
    state.cliprect = clip;
  }
  if (command->command == VYR_RENDER_COMMAND_SET_DRAW_COLOR) {
    const VYR_FColor color = Scaled(command->data.color.color, command->data.color.color_scale);
    // After GL_InvalidateCachedState the cached colour may be equal while GL has another, so
    // color_dirty counts as well.
    if (!state.color_dirty && !Differs(color, state.color)) return;
    data->glColor4f(color.r, color.g, color.b, color.a);
    state.color = color;
    state.color_dirty = false;
  }
}

static void FollowTarget(VYR_Renderer *renderer) {
  GL_DrawState &state = GL_DataOf(renderer)->state;
  state.target = renderer->target;
  int w = 0, h = 0;
  // Only a window's height is needed, for turning rows over in SetViewport and SetClip. If the
  // size can't be had, the old one stays.
  if (state.target || !VYR_GetWindowSizeInPixels(renderer->window, &w, &h)) return;
  if (w == state.drawable_w && h == state.drawable_h) return;
  state.drawable_w = w;
  state.drawable_h = h;
  state.viewport_dirty = state.cliprect_dirty = true;
}

bool GL_RunCommandQueue(VYR_Renderer *renderer, VYR_RenderCommand *first, void *vertices, size_t) {
  GL_RenderData *data = GL_DataOf(renderer);
  // The context must be current before the first call to GL; if that fails, no command runs.
  if (!GL_ActivateRenderer(renderer)) return false;
  FollowTarget(renderer);
  for (const VYR_RenderCommand *command = first; command; command = command->next) {
    switch (command->command) {
      case VYR_RENDER_COMMAND_CLEAR:
        Clear(data, Scaled(command->data.color.color, command->data.color.color_scale));
        break;
      case VYR_RENDER_COMMAND_POINTS:
      case VYR_RENDER_COMMAND_LINES:
      case VYR_RENDER_COMMAND_GEOMETRY:
        // Jumps to the last command that was merged, so the loop's own step goes on behind the
        // whole run.
        command = Draw(renderer, command, static_cast<const char *>(vertices));
        if (!command) return false;
        break;
      default:
        // Commands that ChangeState doesn't know pass without effect.
        ChangeState(data, command);
    }
  }
  GL_DrawState &state = data->state;
  // Switched off through the cached flags, so that these are right for the next run. The pointers
  // refer to this run's vertices only.
  SetArray(data, GL_VERTEX_ARRAY, false, &state.vertex_array);
  SetArray(data, GL_COLOR_ARRAY, false, &state.color_array);
  SetArray(data, GL_TEXTURE_COORD_ARRAY, false, &state.texture_array);
  return GL_CHECK("", renderer, "GL_RunCommandQueue");
}
