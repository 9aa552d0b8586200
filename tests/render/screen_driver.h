// For tests that need a second render driver: it draws with the software driver's means, but into a surface that stands
// for the screen.
#pragma once
#include "render/software/software.h"

inline VYR_Surface *screen;

inline bool CreateScreenDriver(VYR_Renderer *renderer, VYR_PropertiesID properties) {
  if (!SW_CreateRendererForSurface(renderer, screen, properties)) return false;
  renderer->tiles_by_copies = renderer->prefers_rects = renderer->has_own_lines = renderer->output_remains = false;
  RenderOperations &ops = renderer->ops;
  ops.run_command_queue = [](VYR_Renderer *r, VYR_RenderCommand *first, void *vertices, size_t) {
    auto surface_of = [](RenderTexture *texture) { return static_cast<VYR_Surface *>(texture->internal); };
    return SW_DrawCommands(r->target ? surface_of(r->target) : screen, first, nullptr, vertices, surface_of);
  };
  ops.render_present = [](VYR_Renderer *) { return true; };
  ops.set_vsync = [](VYR_Renderer *, int) { return false; };
  ops.destroy_renderer = [](VYR_Renderer *r) { VYR_FreeMemory(r->internal); };
  return true;
}
