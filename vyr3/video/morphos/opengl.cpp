// OpenGL contexts of tinygl.library. In a window they draw into a bitmap that each swap copies; a full screen of one's
// own, with hardware that draws, they fill themselves. The thread that started video, but for the current context and
// the swaps.
#include <proto/tinygl.h>
#include <vyr3/opengl.h>

#include <algorithm>

#include "base/errors.h"
#include "core/objects.h"
#include "frame/opener.h"
#include "morphos_p.h"
#include "system/lock_p.h"
#include "system/resources_p.h"

namespace {
struct GLState {
  Library *base = nullptr;
  GLContext *current = nullptr;  // made current last, by any thread
  int interval = 0;
};
PerOpener<GLState> state;

// For the application's own calls.
void Publish() {
  const GLLinkage &linkage = resources->gl;
  if (linkage.tinygl) *linkage.tinygl = state->base;
  if (linkage.context) *linkage.context = state->current;
}

// On the calling thread; false when another one uses the context.
bool Use(GLContext *context) {
  if (!GLUse(context)) return false;
  state->current = context;
  Publish();
  return true;
}

void CloseLibraryAndPublish() {
  Use(nullptr);
  CloseLibrary(state->base);
  state->base = nullptr;
  Publish();
}

bool Exists(const void *context) {
  return VYR_ObjectValid(context, VYR_OBJECT_GL_CONTEXT) || VYR_SetError("The OpenGL context doesn't exist any more");
}

// The interface that the program was made for.
int ChooseLevel() {
  const Library *base = state->base;
  if (VYR_ContextSetup setup = resources->gl.setup) return setup(state->base);
  if (base->version > 53 || (base->version == 53 && base->revision >= 11)) return 3;
  if (base->version < 53 || !base->revision) return 0;
  return base->revision >= 9 ? 2 : 1;
}

Screen *MOS_GL_ContextFitsWindow(const MOS_VideoData *driver, const VYR_Window *window) {
  const Window *win = SystemWindow(window);
  Screen *screen = driver->custom_screen;
  const bool fits = win && screen && driver->custom_screen_3d && win->screen == screen &&
                    window->flags & VYR_WINDOW_FULLSCREEN && !DriverData(window)->gl_direct_refused &&
                    win->Width == screen->Width && win->Height == screen->Height;
  return fits ? screen : nullptr;
}

void MOS_GL_FreeBitMap(MOS_WindowData *data) {
  FreeBitMap(data->gl_bitmap);
  data->gl_bitmap = nullptr;
}

void MOS_GL_DetachWindowContext(VYR_Window *window) {
  MOS_WindowData *data = DriverData(window);
  if (!data->gl_bitmap && !data->gl_screen) return;
  GLADestroyContext(data->glcontext);
  data->gl_screen = nullptr;
  MOS_GL_FreeBitMap(data);
}

bool Bind(GLContext *context, uint32_t kind, const void *target) {
  const TagItem tags[] = {Tag(kind, target), Tag(GLA_Stencil, true), {TAG_DONE, 0}};
  return GLAInitializeContext(context, tags);
}

bool BindToScreen(VYR_VideoDevice *device, VYR_Window *window) {
  Screen *screen = MOS_GL_ContextFitsWindow(DriverData(device), window);
  if (!screen) return false;
  MOS_WindowData *data = DriverData(window);
  if (!Bind(data->glcontext, GLA_Screen, screen)) {
    MOS_TRACE("GLAInitializeContext on screen %p Failed, using a bitmap", static_cast<void *>(screen));
    data->gl_direct_refused = true;
    return false;
  }
  MOS_TRACE("GLAInitializeContext on screen %p Success", static_cast<void *>(screen));
  data->gl_screen = screen;
  GLASetSync(data->glcontext, state->interval > 0);
  return true;
}

bool BindToBitMap(VYR_VideoDevice *device, VYR_Window *window) {
  MOS_WindowData *data = DriverData(window);
  const Screen *screen = DriverData(device)->public_screen;
  const BitMap *like = data->win ? data->win->RPort->BitMap : screen ? screen->RastPort.BitMap : nullptr;
  const VYR_Rect size = data->win ? InnerBox(data->win) : VYR_Rect{0, 0, window->w, window->h};
  const int w = std::max(size.w, 1), h = std::max(size.h, 1);
  const uint32_t depth = like ? GetBitMapAttr(like, BMA_DEPTH) : 32;
  MOS_TRACE("AllocBitMap w=%d h=%d depth=%d", w, h, int(depth));
  MOS_GL_FreeBitMap(data);
  data->gl_bitmap = AllocBitMap(uint32_t(w), uint32_t(h), depth, BMF_DISPLAYABLE | BMF_MINPLANES | 0x100, like);
  if (!data->gl_bitmap) return MOS_TRACE("Failed to AllocBitmap !"), false;
  if (Bind(data->glcontext, GLA_BitMap, data->gl_bitmap)) return MOS_TRACE("GLAInitializeContext Success"), true;
  MOS_TRACE("GLAInitializeContext Failed");
  MOS_GL_FreeBitMap(data);
  return false;
}

void ReleaseWindowOf(const VYR_VideoDevice *device, const GLContext *context) {
  for (VYR_Window *window = device->windows; window; window = window->next) {
    MOS_WindowData *data = DriverData(window);
    if (!data || data->glcontext != context) continue;
    MOS_TRACE("Found TinyGL context 0x%08lx, clearing window binding", long(context));
    MOS_GL_DetachWindowContext(window);
    data->glcontext = nullptr;
  }
}

bool BindAgain(VYR_VideoDevice *device, VYR_Window *window) {
  MOS_GL_DetachWindowContext(window);
  return BindToScreen(device, window) || BindToBitMap(device, window);
}

// Shows in the window, and in no other one, what the context draws. While another thread draws with it, only that one
// can do so, with its next swap.
bool MOS_GL_InitContext(VYR_VideoDevice *device, VYR_Window *window, GLContext *context) {
  MOS_TRACE("context 0x%08lx", long(context));
  SemaphoreLock lock(&DriverData(device)->swap_lock);
  if (DriverData(window)->glcontext) MOS_GL_DetachWindowContext(window);
  ReleaseWindowOf(device, context);
  DriverData(window)->glcontext = context;
  return BindToScreen(device, window) || BindToBitMap(device, window);
}
}  // namespace

bool MOS_GL_LoadLibrary(VYR_VideoDevice *, const char *) {
  MOS_TRACE_ENTRY();
  if (state->base) return true;
  state->base = OpenLibrary("tinygl.library", 53);
  Publish();
  if (!state->base) return VYR_SetError("Failed to open tinygl.library 53+");
  if (state->base->version > 53 || state->base->revision >= 10) return true;
  CloseLibraryAndPublish();
  return VYR_SetError("Failed to open tinygl.library 53.10+");
}

void MOS_GL_UnloadLibrary(VYR_VideoDevice *device) {
  MOS_TRACE_ENTRY();
  if (!state->base) return;
  for (void *left; VYR_GetObjects(VYR_OBJECT_GL_CONTEXT, &left, 1);) MOS_GL_DestroyContext(device, left);
  CloseLibraryAndPublish();
}

VYR_FunctionPointer MOS_GL_GetProcAddress(VYR_VideoDevice *, const char *name) {
  VYR_FunctionPointer function = state->base ? GLGetProcAddress(&state->current, name) : nullptr;
  if (!function) VYR_SetError("Couldn't find OpenGL symbol");
  return function;
}

VYR_GLContext MOS_GL_CreateContext(VYR_VideoDevice *device, VYR_Window *window) {
  MOS_TRACE_ENTRY();
  MOS_WindowData *data = DriverData(window);
  GLContext *context = state->base && data ? GLInit() : nullptr;
  if (!context) return VYR_SetError("Couldn't create TinyGL context"), nullptr;
  GLContext *former = data->glcontext;
  Use(context);
  const int level = ChooseLevel();
  if (level == 1) GLSetFirstInterface(context, 0);
  if (level > 1) GLSetInterface(context, level);
  if (!VYR_SetObjectValid(context, VYR_OBJECT_GL_CONTEXT, true) || !MOS_GL_InitContext(device, window, context)) {
    MOS_TRACE("FAILED 0x%08lx, data->__tglContext=0x%08lx", long(context), long(data->glcontext));
    data->glcontext = former;  // the next swap binds it again
    Use(static_cast<GLContext *>(VYR_GL_GetCurrentContext()));
    VYR_SetObjectValid(context, VYR_OBJECT_GL_CONTEXT, false);
    GLClose(context);
    return VYR_SetError("Couldn't initialize TinyGL context"), nullptr;
  }
  if (!(window->flags & VYR_WINDOW_FULLSCREEN)) {
    constexpr uint32_t kColorAndDepth = 0x4100;
    GLClearColor(context, 0, 0, 0, 1);
    GLClear(context, kColorAndDepth);
  }
  MOS_TRACE("SUCCES 0x%08lx, data->__tglContext=0x%08lx", long(context), long(data->glcontext));
  return context;
}

// Other threads, which prepare something, don't take a window from the one that draws it.
bool MOS_GL_MakeCurrent(VYR_VideoDevice *device, VYR_Window *window, VYR_GLContext wanted) {
  auto *context = static_cast<GLContext *>(wanted);
  if (context && !Exists(context)) return false;
  if (!Use(context)) return VYR_SetError("The OpenGL context is current on another thread");
  const MOS_WindowData *data = context ? DriverData(window) : nullptr;
  if (data && data->glcontext != context && FindTask(nullptr) == DriverData(device)->owner_task)
    MOS_GL_InitContext(device, window, context);
  return true;
}

bool MOS_GL_SetSwapInterval(VYR_VideoDevice *device, int interval) {
  if (interval < 0) return VYR_SetError("Late swap tearing currently unsupported");
  state->interval = interval;
  MOS_TRACE("swap interval %d", interval);
  for (VYR_Window *window = device->windows; window; window = window->next) {
    const MOS_WindowData *data = DriverData(window);
    if (data && data->gl_screen) GLASetSync(data->glcontext, interval > 0);
  }
  return true;
}

bool MOS_GL_GetSwapInterval(VYR_VideoDevice *, int *interval) {
  *interval = state->interval;
  return true;
}

// Waits until as many pictures were shown as the application wants, so that nothing tears. On a full screen of its own,
// without a port, the swap itself waits for the last one.
static void WaitForPictures(const ViewPort *port) {
  for (int i = 0; i < state->interval; ++i) {
    if (i) WaitTOF();  // the next picture begins
    if (port) WaitBOVP(port);
  }
}

static void CopyToWindow(const MOS_WindowData *data, const VYR_Window *window) {
  const VYR_Rect inner = InnerBox(data->win);
  const int w = std::min({window->w, inner.w, int(data->gl_bitmap->Width)});
  const int h = std::min({window->h, inner.h, int(data->gl_bitmap->Rows)});
  BltBitMapRastPort(data->gl_bitmap, 0, 0, data->win->RPort, data->win->BorderLeft, data->win->BorderTop, w, h, 0xC0);
}

// The window may close and open anew while another thread draws it, but not during a copy.
bool MOS_GL_SwapWindow(VYR_VideoDevice *device, VYR_Window *window) {
  const MOS_WindowData *data = DriverData(window);
  MOS_VideoData *driver = DriverData(device);
  const ViewPort *port = nullptr;
  {
    SemaphoreLock lock(&driver->swap_lock);
    if (!data || !data->win) return VYR_SetError("The window isn't open");
    if (!data->glcontext || data->glcontext != VYR_GL_GetCurrentContext())
      return VYR_SetError("The window shows another OpenGL context");
    if (!data->gl_screen && !data->gl_bitmap) return BindAgain(device, window);
    if (data->gl_bitmap) {
      GLASwapBuffers(data->glcontext);
      port = &data->win->screen->ViewPort;
    }
  }
  WaitForPictures(port);
  SemaphoreLock lock(&driver->swap_lock);
  if (!data->win || data->glcontext != VYR_GL_GetCurrentContext()) return true;  // it changed meanwhile
  if (data->gl_screen) GLASwapBuffers(data->glcontext);
  if (data->gl_bitmap) CopyToWindow(data, window);
  return MOS_GL_ContextFitsWindow(driver, window) == data->gl_screen || BindAgain(device, window);
}

bool MOS_GL_DestroyContext(VYR_VideoDevice *device, VYR_GLContext doomed) {
  auto *context = static_cast<GLContext *>(doomed);
  MOS_TRACE("context 0x%08lx", long(context));
  if (!Exists(context)) return false;
  VYR_SetObjectValid(context, VYR_OBJECT_GL_CONTEXT, false);
  {
    SemaphoreLock lock(&DriverData(device)->swap_lock);
    ReleaseWindowOf(device, context);
  }
  if (state->current == context) state->current = nullptr;
  Publish();
  GLClose(context);
  return true;
}

void MOS_GL_DetachScreenContexts(VYR_VideoDevice *device, const Screen *screen) {
  for (VYR_Window *window = device->windows; window; window = window->next) {
    const MOS_WindowData *data = DriverData(window);
    if (!data || !data->glcontext || data->gl_screen != screen) continue;
    MOS_TRACE("Context 0x%08lx leaves screen %p", long(data->glcontext), static_cast<const void *>(screen));
    MOS_GL_InitContext(device, window, data->glcontext);
  }
}

bool MOS_GL_ResizeContext(VYR_VideoDevice *device, VYR_Window *window) {
  const MOS_WindowData *data = DriverData(window);
  if (!data || !data->glcontext || !data->win) return false;
  MOS_TRACE("Context=0x%08lx data->__tglContext=0x%08lx data->win=0x%08lx", long(state->current), long(data->glcontext),
            long(data->win));
  if (!MOS_GL_InitContext(device, window, data->glcontext)) return false;
  kWindowRendering.flush(window);
  return true;
}
