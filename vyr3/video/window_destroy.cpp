// The end of a window. Event watchers run in the middle of it, and may destroy the same window, its parent or all of
// video; whoever finds the window gone then has nothing left to do. The video thread.
#include <vyr3/atomic.h>
#include <vyr3/memory.h>
#include <vyr3/opengl.h>

#include "core/objects.h"
#include "events/events_p.h"
#include "events/keyboard_p.h"
#include "events/mouse_p.h"
#include "events/window_ref_p.h"
#include "window_graphics_p.h"
#include "window_p.h"

// Renderers first: they may still draw into the surface. Clean-ups of their properties may destroy the window.
static void DestroyContents(const WindowRef &ref) {
  VYR_Window *window = ref.Get();
  while (window->renderer_count) {
    VYR_Renderer *renderer = window->renderers[window->renderer_count - 1];
    kWindowRendering.end_renderer(renderer);
    if (ref.Gone()) return;
    VYR_RemoveWindowRenderer(window, renderer);
  }
  VYR_DestroyWindowSurface(window);
  if (ref.Gone()) return;
  kWindowRendering.texture.destroy(VYR_GetVideoDevice(), window);
}

static void LoseFocus(const WindowRef &ref) {
  VYR_Window *window = ref.Get();
  if (window && VYR_GetKeyboardFocus() == window) VYR_SetKeyboardFocus(nullptr);
  window = ref.Get();
  if (window && window->flags & VYR_WINDOW_MOUSE_CAPTURE) VYR_UpdateMouseCapture(true);
  window = ref.Get();
  if (window && VYR_GetMouseFocus() == window) VYR_SetMouseFocus(nullptr);
}

static void DestroyInDriver(VYR_VideoDevice *device, VYR_Window *window) {
  if (device->set_window_modal && window->flags & VYR_WINDOW_MODAL) device->set_window_modal(device, window, false);
  if (window->flags & VYR_WINDOW_OPENGL && VYR_GL_GetCurrentWindow() == window) VYR_GL_MakeCurrent(window, nullptr);
  device->destroy_window(device, window);
  UnloadGraphics(window->flags);
}

static void Unlink(VYR_VideoDevice *device, VYR_Window *window) {
  if (device->grabbed_window == window) device->grabbed_window = nullptr;
  if (device->current_gl_window == window) device->current_gl_window = nullptr;
  VYR_CompareAndSwapAtomicPointer(reinterpret_cast<void **>(&device->wakeup_window), window, nullptr);
  VYR_SetObjectValid(window, VYR_OBJECT_WINDOW, false);
  VYR_LinkWindowToParent(window, nullptr);
  (window->prev ? window->prev->next : device->windows) = window->next;
  if (window->next) window->next->prev = window->prev;
  CountWindow(-1);
}

void VYR_DestroyWindow(VYR_Window *window) {
  if (!CheckWindow(window)) return;
  // Whatever the hint asks: its parent may have taken it along.
  if (!VYR_ObjectValid(window, VYR_OBJECT_WINDOW)) return void(VYR_SetError("Invalid window"));
  const WindowRef ref(window);
  bool announced = window->is_destroying;
  window->is_destroying = true;
  while (!ref.Gone() && window->first_child) VYR_DestroyWindow(window->first_child);
  if (!announced) VYR_SendWindowEvent(ref.Get(), VYR_EVENT_WINDOW_DESTROYED, 0, 0);
  if (ref.Gone()) return;
  if (!(window->flags & VYR_WINDOW_EXTERNAL)) VYR_HideWindow(window);
  LoseFocus(ref);
  if (ref.Gone()) return;

  // No watcher runs from here on, which could give it contents again.
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  DestroyContents(ref);
  if (ref.Gone()) return;
  DestroyInDriver(device, window);
  Unlink(device, window);
  ReleaseDisplays(window, 0);
  VYR_DestroyProperties(window->text_input_props);
  VYR_DestroyProperties(window->props);
  VYR_FreeMemory(window->title);
  VYR_DestroySurface(window->icon);
  VYR_FreeMemory(window->renderers);
  VYR_FreeMemory(window);
}
