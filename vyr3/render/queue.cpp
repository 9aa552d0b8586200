// The queue of render commands, with the vertices that they refer to. One thread a renderer.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

#include "base/list.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "gpu_state.h"
#include "render_p.h"

// Collects drawing as a linked list of commands, with their vertices in one growing buffer, until
// VYR_RunRenderCommandQueue hands both to the driver. Drawing functions go through
// VYR_PrepareDrawCommand, which puts colour, viewport and clip rectangle ahead of the drawing
// where the batch needs them; then an operation of the driver stores the vertices. What the driver
// can't draw itself is turned into triangles. After a run the records return to a pool, the buffer
// counts as empty, and a new generation number tells that nothing marked with the old one still
// waits.
VYR_RenderCommand *VYR_AllocateRenderCommand(VYR_Renderer *renderer) {
  // A record from the pool still has its old command and data: the caller must set both.
  VYR_RenderCommand *command = renderer->render_commands_pool;
  if (command)
    renderer->render_commands_pool = command->next;
  else
    command = AllocateRecord<VYR_RenderCommand>();
  if (!command) return nullptr;
  // A record from the pool still points to the next free one, which must not become part of the
  // queue.
  command->next = nullptr;
  (renderer->render_commands_tail ? renderer->render_commands_tail->next : renderer->render_commands) = command;
  renderer->render_commands_tail = command;
  // Marks the target as in use, so that FinishCommandsOf knows that a waiting command draws into
  // it.
  if (renderer->target) renderer->target->last_command_generation = renderer->render_command_generation;
  return command;
}

// alignment is 0 or a power of two. With 10 bytes used and an alignment of 8, start is 16; 24
// bytes then end at 40.
void *VYR_AllocateRenderVertices(VYR_Renderer *renderer, size_t size, size_t alignment, size_t *offset) {
  size_t used = renderer->vertex_data_used, start = alignment ? (used + alignment - 1) & ~(alignment - 1) : used, end;
  if (!CheckedAdd(start, size, &end)) return VYR_SetOutOfMemoryError(), nullptr;
  if (end > renderer->vertex_data_allocation) {
    // Doubling keeps moves rare: a full buffer of 2048 that needs 2100 grows to 4096, but one that
    // needs 5000 gets just that.
    size_t wanted = std::max({end, renderer->vertex_data_allocation * 2, size_t(2048)});
    void *grown = VYR_ReallocateMemory(renderer->vertex_data, wanted);
    if (!grown) return nullptr;
    // Only now may the old address be forgotten: after a failure the waiting commands still need
    // the old buffer.
    renderer->vertex_data = grown;
    renderer->vertex_data_allocation = wanted;
  }
  renderer->vertex_data_used = end;
  *offset = start;
  return static_cast<char *>(renderer->vertex_data) + start;
}

// Empties the queue even when the driver fails, so the same commands are never tried twice.
bool VYR_RunRenderCommandQueue(VYR_Renderer *renderer) {
  // With nothing queued the driver isn't called, and the generation stays.
  if (!renderer->render_commands) return true;
  bool result = renderer->ops.run_command_queue(renderer, renderer->render_commands, renderer->vertex_data,
                                                renderer->vertex_data_used);
  // The tail links the whole list in front of the pool without a walk through it.
  renderer->render_commands_tail->next = renderer->render_commands_pool;
  renderer->render_commands_pool = renderer->render_commands;
  renderer->render_commands = renderer->render_commands_tail = nullptr;
  renderer->vertex_data_used = 0;
  // The next batch states its colour, viewport and clip rectangle anew, even if they haven't
  // changed.
  renderer->color_queued = renderer->viewport_queued = renderer->cliprect_queued = false;
  // From here on, textures and states marked with the old number no longer count as waiting.
  ++renderer->render_command_generation;
  return result;
}

// With generation 7, a texture marked 7 makes the queue run, which raises the number to 8; a
// second call finds 7 and 8 different and returns at once.
bool FinishCommandsOf(VYR_Renderer *renderer, uint32_t last_command_generation) {
  return last_command_generation != renderer->render_command_generation || VYR_RunRenderCommandQueue(renderer);
}

// The queue runs first, while the driver's idea of its state still holds; only then is that state
// forgotten.
bool VYR_FlushRenderer(VYR_Renderer *renderer) {
  if (!CheckRenderer(renderer) || !VYR_RunRenderCommandQueue(renderer)) return false;
  renderer->ops.invalidate_cached_state(renderer);
  return true;
}

// The driver's word on a command; one that it refuses stays in the queue and is skipped.
static bool Accepted(VYR_RenderCommand *command, bool accepted) {
  // Taking it out of the list would need the command before it, which isn't known here.
  if (!accepted) command->command = VYR_RENDER_COMMAND_NONE;
  return accepted;
}

static bool SameRect(const VYR_Rect &a, const VYR_Rect &b) { return !memcmp(&a, &b, sizeof a); }

// Queues the viewport of the current view, unless this batch already ends with the same one.
bool VYR_QueueCmdSetViewport(VYR_Renderer *renderer) {
  const VYR_Rect &viewport = renderer->view->pixel_viewport;
  if (renderer->viewport_queued && SameRect(viewport, renderer->last_queued_viewport)) return true;
  VYR_RenderCommand *command = VYR_AllocateRenderCommand(renderer);
  if (!command) return false;
  command->command = VYR_RENDER_COMMAND_SET_VIEWPORT;
  command->data.viewport = {0, viewport};
  if (!Accepted(command, renderer->ops.queue_set_viewport(renderer, command))) return false;
  // Remembered only after the driver has accepted it; otherwise the next call would skip a
  // viewport that was never set.
  renderer->last_queued_viewport = viewport;
  return renderer->viewport_queued = true;
}

// The driver has no say here: it meets the clip rectangle only when the queue runs. So it is
// remembered at once.
bool VYR_QueueCmdSetClipRect(VYR_Renderer *renderer) {
  const VYR_RenderView &view = *renderer->view;
  if (renderer->cliprect_queued && view.clipping_enabled == renderer->last_queued_cliprect_enabled &&
      SameRect(view.pixel_clip_rect, renderer->last_queued_cliprect)) {
    return true;
  }
  VYR_RenderCommand *command = VYR_AllocateRenderCommand(renderer);
  if (!command) return false;
  command->command = VYR_RENDER_COMMAND_SET_CLIP_RECT;
  command->data.cliprect = {view.clipping_enabled, view.pixel_clip_rect};
  renderer->last_queued_cliprect = view.pixel_clip_rect;
  renderer->last_queued_cliprect_enabled = view.clipping_enabled;
  return renderer->cliprect_queued = true;
}

static bool QueueDrawColor(VYR_Renderer *renderer, const VYR_FColor &color) {
  // Compared by bytes, not as numbers: 0 and -0 differ, which costs no more than another command.
  if (renderer->color_queued && !memcmp(&color, &renderer->last_queued_color, sizeof color)) return true;
  VYR_RenderCommand *command = VYR_AllocateRenderCommand(renderer);
  if (!command) return false;
  command->command = VYR_RENDER_COMMAND_SET_DRAW_COLOR;
  command->data.color = {0, renderer->color_scale, color};
  if (!Accepted(command, renderer->ops.queue_set_draw_color(renderer, command))) return false;
  renderer->last_queued_color = color;
  return renderer->color_queued = true;
}

// Commands run in the order of the list, so the state has to be queued before the record for the
// drawing is taken. The caller still has to let the driver fill in the vertices.
VYR_RenderCommand *VYR_PrepareDrawCommand(VYR_Renderer *renderer, VYR_RenderCommandKind kind, RenderTexture *texture) {
  VYR_FColor color = texture ? texture->color : renderer->color;
  // Geometry brings its own colours.
  if (kind != VYR_RENDER_COMMAND_GEOMETRY && !QueueDrawColor(renderer, color)) return nullptr;
  // Asks only whether the batch has a viewport at all, not whether it is the current one. Whoever
  // changes the view in the middle of a batch must queue the change; the same goes for the clip
  // rectangle.
  if (!renderer->viewport_queued && !VYR_QueueCmdSetViewport(renderer)) return nullptr;
  if (!renderer->cliprect_queued && !VYR_QueueCmdSetClipRect(renderer)) return nullptr;
  VYR_RenderCommand *command = VYR_AllocateRenderCommand(renderer);
  if (!command) return nullptr;
  // Lets FinishCommandsOf see that a waiting command uses this state.
  if (renderer->gpu_render_state)
    renderer->gpu_render_state->last_command_generation = renderer->render_command_generation;
  command->command = kind;
  // The two zeros are first and count, left for the driver. Without a texture, colour and blend
  // mode are the renderer's. VYR_QueueGeometry replaces the address modes afterwards.
  command->data.draw = {0,
                        0,
                        renderer->color_scale,
                        color,
                        texture ? texture->blendMode : renderer->blendMode,
                        texture,
                        texture ? texture->scaleMode : VYR_SCALEMODE_NEAREST,
                        VYR_TEXTURE_ADDRESS_CLAMP,
                        VYR_TEXTURE_ADDRESS_CLAMP,
                        renderer->gpu_render_state};
  return command;
}

// False when there was no memory or the driver refused; in the second case the state commands
// queued before it remain in force.
bool VYR_QueueDrawPoints(VYR_Renderer *renderer, const VYR_FPoint *points, int count) {
  VYR_RenderCommand *command = VYR_PrepareDrawCommand(renderer, VYR_RENDER_COMMAND_POINTS, nullptr);
  return command && Accepted(command, renderer->ops.queue_draw_points(renderer, command, points, count));
}

bool QueueLines(VYR_Renderer *renderer, const VYR_FPoint *points, int count) {
  VYR_RenderCommand *command = VYR_PrepareDrawCommand(renderer, VYR_RENDER_COMMAND_LINES, nullptr);
  return command && Accepted(command, renderer->ops.queue_draw_lines(renderer, command, points, count));
}

bool VYR_QueueGeometry(VYR_Renderer *renderer, RenderTexture *texture, const GeometryData &geometry,
                       VYR_TextureAddressMode u_mode, VYR_TextureAddressMode v_mode) {
  // Checked before anything is queued, so that no empty command is left behind.
  if (!renderer->ops.queue_geometry) return NotSupported();
  VYR_RenderCommand *command = VYR_PrepareDrawCommand(renderer, VYR_RENDER_COMMAND_GEOMETRY, texture);
  if (!command) return false;
  // Set before the driver gets the command, which may already look at them.
  command->data.draw.texture_address_mode_u = u_mode;
  command->data.draw.texture_address_mode_v = v_mode;
  return Accepted(command, renderer->ops.queue_geometry(renderer, command, texture, geometry));
}

// Turns a negative length into a positive one with the same edges. From start 100, length -40 and
// center 10 come start 60, length 40 and center 50: the pivot stays at 110. The flip is toggled,
// so a picture that was already flipped is upright again.
static void Mirror(float *start, float *length, float *center, VYR_FlipMode *flip, VYR_FlipMode direction) {
  if (!(*length < 0)) return;
  *start += *length;
  *center -= *length;
  *length = -*length;
  *flip = VYR_FlipMode(*flip ^ direction);
}

// By the driver, which gets no negative sizes.
static bool QueueCopyEx(VYR_Renderer *renderer, RenderTexture *texture, const VYR_FRect &source, VYR_FRect destination,
                        double angle, VYR_FPoint center, VYR_FlipMode flip, const VYR_FPoint &scale) {
  // Each axis for itself: with both sizes negative, both flips are toggled.
  Mirror(&destination.x, &destination.w, &center.x, &flip, VYR_FLIP_HORIZONTAL);
  Mirror(&destination.y, &destination.h, &center.y, &flip, VYR_FLIP_VERTICAL);
  VYR_RenderCommand *command = VYR_PrepareDrawCommand(renderer, VYR_RENDER_COMMAND_COPY_EX, texture);
  return command && Accepted(command, renderer->ops.queue_copy_ex(renderer, command, texture, &source, &destination,
                                                                  angle, &center, flip, scale.x, scale.y));
}

// Tries the driver's own copies first and falls back to triangles. source and destination must not
// be null: both are read here.
bool VYR_QueueCopy(VYR_Renderer *renderer, RenderTexture *texture, const VYR_FRect *source,
                   const VYR_FRect *destination) {
  const VYR_FPoint &scale = renderer->view->current_scale;
  VYR_FRect scaled = {destination->x * scale.x, destination->y * scale.y, destination->w * scale.x,
                      destination->h * scale.y};
  bool mirrored = scaled.w < 0 || scaled.h < 0;
  // scaled is in pixels already, hence the scale of 1; the view's would count twice.
  if (mirrored && renderer->ops.queue_copy_ex)
    return QueueCopyEx(renderer, texture, *source, scaled, 0, {}, VYR_FLIP_NONE, {1, 1});
  if (!mirrored && renderer->ops.queue_copy) {
    VYR_RenderCommand *command = VYR_PrepareDrawCommand(renderer, VYR_RENDER_COMMAND_COPY, texture);
    return command && Accepted(command, renderer->ops.queue_copy(renderer, command, texture, source, &scaled));
  }
  // The unscaled rectangle, because QueueQuad passes the view's scale along. A negative width
  // needs no care: from x 100 and w -40, left is 100 and right 60, which mirrors the picture by
  // itself.
  float left = destination->x, top = destination->y, right = left + destination->w, bottom = top + destination->h;
  VYR_FPoint corners[] = {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
  return QueueQuad(renderer, texture, *source, corners);
}

// Turns texels into fractions of the texture: of 64 texels, a source with x 16 and w 32 covers
// 0.25 to 0.75.
bool QueueQuad(VYR_Renderer *renderer, RenderTexture *texture, const VYR_FRect &source, const VYR_FPoint *corners) {
  float w = float(texture->w), h = float(texture->h);
  float left = source.x / w, top = source.y / h, right = (source.x + source.w) / w, bottom = (source.y + source.h) / h;
  VYR_FPoint uv[] = {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
  return QueueQuad(renderer, texture, uv, corners, VYR_TEXTURE_ADDRESS_CLAMP);
}

bool QueueQuad(VYR_Renderer *renderer, RenderTexture *texture, const VYR_FPoint *uv, const VYR_FPoint *corners,
               VYR_TextureAddressMode mode) {
  // Two triangles that share the diagonal from the first corner to the third.
  static constexpr uint32_t kIndices[] = {0, 1, 2, 0, 2, 3};
  const VYR_FPoint &scale = renderer->view->current_scale;
  // A colour stride of 0 gives all four corners the same colour. The corners may lie on the
  // caller's stack, so the driver has to take what it needs during the call.
  GeometryData quad = {&corners->x, sizeof *corners, &texture->color, 0, &uv->x, sizeof *uv, 4, kIndices, 6,
                       4,           scale.x,         scale.y};
  return VYR_QueueGeometry(renderer, texture, quad, mode, mode);
}

bool QueueRotated(VYR_Renderer *renderer, RenderTexture *texture, const VYR_FRect &source, const VYR_FRect &destination,
                  double angle, const VYR_FPoint &center, VYR_FlipMode flip) {
  // The driver gets the rectangle in units of the view, with the scale beside it.
  if (renderer->ops.queue_copy_ex) {
    return QueueCopyEx(renderer, texture, source, destination, angle, center, flip, renderer->view->current_scale);
  }
  float left = destination.x, top = destination.y, right = left + destination.w, bottom = top + destination.h;
  float center_x = left + center.x, center_y = top + center.y;
  // Swapped only after the centre was calculated: the picture flips within its rectangle, and the
  // pivot stays.
  if (flip & VYR_FLIP_HORIZONTAL) std::swap(left, right);
  if (flip & VYR_FLIP_VERTICAL) std::swap(top, bottom);
  // With y pointing down, positive angles turn clockwise: at 90 degrees a point 10 to the right of
  // the centre lands 10 below it.
  float radians = float(angle * std::numbers::pi / 180), sine = std::sin(radians), cosine = std::cos(radians);
  auto turned = [&](float x, float y) {
    x -= center_x, y -= center_y;
    return VYR_FPoint{center_x + cosine * x - sine * y, center_y + sine * x + cosine * y};
  };
  // Turned before the view's scale is applied, so unequal scales slant the turned rectangle.
  VYR_FPoint corners[] = {turned(left, top), turned(right, top), turned(right, bottom), turned(left, bottom)};
  return QueueQuad(renderer, texture, source, corners);
}

// For drivers without rectangles of their own.
static bool QueueRectsAsGeometry(VYR_Renderer *renderer, const VYR_FRect *rects, int count) {
  List<VYR_FPoint> corners;
  List<uint32_t> indices;
  // Of rectangles that mean everything, some drivers lose a half.
  auto near = [](float edge) { return std::clamp(edge, -0x1p24f, 0x1p24f); };
  for (uint32_t i = 0; i < uint32_t(count); ++i) {
    const VYR_FRect &rect = rects[i];
    // The edges are limited, not the width: from x -1e9 and w 2e9 come edges at -16777216 and
    // 16777216, which still cover any output.
    float left = near(rect.x), top = near(rect.y), right = near(rect.x + rect.w), bottom = near(rect.y + rect.h);
    VYR_FPoint square[] = {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
    // Each rectangle has four corners of its own: the second one uses 4, 5, 6 and 4, 6, 7.
    uint32_t first = 4 * i, order[] = {first, first + 1, first + 2, first, first + 2, first + 3};
    corners.Append(square, 4);
    indices.Append(order, 6);
  }
  // The lists remember a failed Append, so one check after the loop is enough, before their data
  // is used.
  if (corners.Failed() || indices.Failed()) return false;
  // One colour for all, by a stride of 0. The scale is 1, so the view's scale must already be in
  // the rectangles, as it must for the driver's own operation.
  GeometryData data = {&corners[0].x, sizeof(VYR_FPoint), &renderer->color, 0, nullptr, 0,
                       4 * count,     indices.Data(),     6 * count,        4, 1,       1};
  return VYR_QueueGeometry(renderer, nullptr, data, VYR_TEXTURE_ADDRESS_CLAMP, VYR_TEXTURE_ADDRESS_CLAMP);
}

bool VYR_QueueFillRects(VYR_Renderer *renderer, const VYR_FRect *rects, int count) {
  // Nothing to draw is a success. It also spares QueueRectsAsGeometry an empty list, whose first
  // corner it would read.
  if (count <= 0) return true;
  if (!renderer->ops.queue_fill_rects) return QueueRectsAsGeometry(renderer, rects, count);
  VYR_RenderCommand *command = VYR_PrepareDrawCommand(renderer, VYR_RENDER_COMMAND_FILL_RECTS, nullptr);
  return command && Accepted(command, renderer->ops.queue_fill_rects(renderer, command, rects, count));
}
