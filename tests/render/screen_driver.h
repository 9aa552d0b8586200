// For tests that need a second render driver: it draws with the software driver's means, but into a surface that stands
// for the screen.
#pragma once
#include <utility>

#include "render/render_p.h"

inline VYR_Surface *screen;
inline RenderOperations software;

// The software driver would draw into the window's own surface.
template <class Function>
auto WithoutWindow(VYR_Renderer *renderer, Function function) {
  VYR_Window *window = std::exchange(renderer->window, nullptr);
  auto result = function();
  renderer->window = window;
  return result;
}

inline bool CreateScreenDriver(VYR_Renderer *renderer, VYR_PropertiesID properties, const char *name) {
  if (!SW_CreateRendererForSurface(renderer, screen, properties)) return false;
  software = renderer->ops;
  renderer->software = false;
  renderer->name = name;
  RenderOperations &ops = renderer->ops;
  ops.run_command_queue = [](VYR_Renderer *r, VYR_RenderCommand *first, void *vertices, size_t size) {
    return WithoutWindow(r, [&] { return software.run_command_queue(r, first, vertices, size); });
  };
  ops.render_read_pixels = [](VYR_Renderer *r, const VYR_Rect *rect) {
    return WithoutWindow(r, [&] { return software.render_read_pixels(r, rect); });
  };
  ops.render_present = [](VYR_Renderer *) { return true; };
  ops.destroy_renderer = [](VYR_Renderer *r) { WithoutWindow(r, [&] { return software.destroy_renderer(r), 0; }); };
  return true;
}
