// tinygl.library over the software OpenGL that is installed on this machine, found when the library is opened. Its
// contexts have a bitmap of one pixel for life; what a program sees as the window is a framebuffer object of ours.
#include <control_tinygl.h>

#include "platform/exec/system_libraries.h"

#if __has_include(<GL/osmesa.h>)
#define GL_GLEXT_PROTOTYPES
#include <GL/osmesa.h>
#include <GL/glext.h>
#include <dlfcn.h>
#include <malloc.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>
#include <mutex>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "platform/intuition/intuition_p.h"

#ifdef __SANITIZE_ADDRESS__  // what that OpenGL does is not ours to mend
extern "C" {
[[gnu::visibility("default")]] const char *__lsan_default_suppressions();
const char *__lsan_default_suppressions() { return "leak:libOSMesa\nleak:libLLVM"; }
}
#endif

inline namespace morphos {

struct GLPicture : PixelSource {
  GLContext *context;
};
struct GLContext {
  OSMesaContext mesa;
  GLPicture picture;
  uint32_t pixel = 0;  // the bitmap that Mesa wants
  std::string version, extensions;
  int texture_units;
  BitMap *bitmap = nullptr;
  ScreenRecord *screen = nullptr;
  int width = 0, height = 0;
  bool is_sized = false, synchronised = false;
  std::atomic<bool> used = false;  // by a task
  std::atomic<bool> closed = false;
};

namespace {
#define FOR_EACH_FUNCTION(DO)      \
  DO(OSMesaCreateContextAttribs)   \
  DO(OSMesaDestroyContext)         \
  DO(OSMesaMakeCurrent)            \
  DO(glBindBuffer)                 \
  DO(glBindFramebuffer)            \
  DO(glBindRenderbufferEXT)        \
  DO(glBindTexture)                \
  DO(glCheckFramebufferStatusEXT)  \
  DO(glClear)                      \
  DO(glClearColor)                 \
  DO(glDeleteFramebuffers)         \
  DO(glDrawArrays)                 \
  DO(glDrawBuffer)                 \
  DO(glEnable)                     \
  DO(glFinish)                     \
  DO(glFramebufferRenderbufferEXT) \
  DO(glFramebufferTexture2DEXT)    \
  DO(glGetFloatv)                  \
  DO(glGetIntegerv)                \
  DO(glGetPointerv)                \
  DO(glGetString)                  \
  DO(glIsEnabled)                  \
  DO(glPixelStoref)                \
  DO(glPixelTransferf)             \
  DO(glReadBuffer)                 \
  DO(glReadPixels)                 \
  DO(glRenderbufferStorageEXT)     \
  DO(glScissor)                    \
  DO(glTexImage2D)                 \
  DO(glVertexPointer)              \
  DO(glViewport)

struct Mesa {
#define DECLARE(name) decltype(&::name) name;
  FOR_EACH_FUNCTION(DECLARE)
#undef DECLARE
};

// Written under Forbid, by the first successful open.
Mesa mesa;
void *object;
pid_t loader;

// It stays loaded: it has threads of its own.
bool Load() {
  void *found = dlopen("libOSMesa.so.8", RTLD_NOW | RTLD_LOCAL);
  bool whole = found;
#define FIND(name) whole = whole && (mesa.name = reinterpret_cast<decltype(&::name)>(dlsym(found, #name)));
  FOR_EACH_FUNCTION(FIND)
#undef FIND
  if (!whole) return false;
  object = found;
  loader = getpid();
  // Mesa takes and frees memory for every drawing. If Linux got it back each time, that would be ten times slower.
  mallopt(M_MMAP_THRESHOLD, 32 << 20);
  mallopt(M_TRIM_THRESHOLD, 64 << 20);
  return true;
}

std::mutex limits_lock;
struct Limits {  // guarded by it
  std::string version, hidden_extensions;
  int texture_units = 0;
} limits;
std::atomic<int> draws, screen_swaps;

// Names that programs don't use themselves.
constexpr GLuint kFramebuffer = 0x7FFFFF01, kColors = 0x7FFFFF02, kDepths = 0x7FFFFF03;

// ---- The context of a task

void Delete(GLContext *context) {
  mesa.OSMesaDestroyContext(context->mesa);
  delete context;
}

struct Current {
  GLContext *context = nullptr;
  ~Current() {  // the task ends; perhaps the program, too, and then Mesa waits for its own threads
    if (context && getpid() == loader) mesa.glFinish();  // processes that were forked don't have them
    Set(nullptr);
  }

  bool Set(GLContext *next) {
    if (next == context) return true;
    if (next && next->used.exchange(true)) return false;
    if (!mesa.OSMesaMakeCurrent(next ? next->mesa : nullptr, next ? &next->pixel : nullptr, next ? GL_UNSIGNED_BYTE : 0,
                                next != nullptr, next != nullptr)) {
      if (next) next->used = false;
      return false;
    }
    GLContext *former = std::exchange(context, next);
    if (!former) return true;
    former->used = false;
    if (former->closed.exchange(false)) Delete(former);
    return true;
  }
};
thread_local Current current;

// A context for as long as a function works on it.
class Use {
 public:
  explicit Use(GLContext *context) : former_(current.context), valid_(current.Set(context)) {}
  ~Use() { current.Set(former_); }
  Use(const Use &) = delete;
  explicit operator bool() const { return valid_; }

 private:
  GLContext *former_;
  bool valid_;
};

int GetInteger(GLenum name) {
  GLint value = 0;
  mesa.glGetIntegerv(name, &value);
  return value;
}

// ---- Functions that programs get in place of Mesa's

void BindFramebuffer(GLenum target, GLuint name) { mesa.glBindFramebuffer(target, name ? name : kFramebuffer); }

void DeleteFramebuffers(GLsizei count, const GLuint *names) {
  mesa.glDeleteFramebuffers(count, names);
  for (GLenum target : {GL_DRAW_FRAMEBUFFER, GL_READ_FRAMEBUFFER}) {
    bool draws_there = target == GL_DRAW_FRAMEBUFFER;
    if (!GetInteger(draws_there ? GL_DRAW_FRAMEBUFFER_BINDING : GL_READ_FRAMEBUFFER_BINDING))
      mesa.glBindFramebuffer(target, kFramebuffer);
  }
}

// The buffers of a window have other names in a framebuffer object.
GLenum ToAttachment(GLenum buffer, GLenum binding) {
  constexpr GLenum kOfWindow[] = {GL_BACK, GL_FRONT, GL_FRONT_AND_BACK, GL_BACK_LEFT, GL_FRONT_LEFT, GL_LEFT};
  bool named = std::find(std::begin(kOfWindow), std::end(kOfWindow), buffer) != std::end(kOfWindow);
  return named && GLuint(GetInteger(binding)) == kFramebuffer ? GL_COLOR_ATTACHMENT0 : buffer;
}
void ReadBuffer(GLenum buffer) { mesa.glReadBuffer(ToAttachment(buffer, GL_READ_FRAMEBUFFER_BINDING)); }
void DrawBuffer(GLenum buffer) { mesa.glDrawBuffer(ToAttachment(buffer, GL_DRAW_FRAMEBUFFER_BINDING)); }

const GLubyte *GetString(GLenum name) {
  auto bytes = [](const char *text) { return reinterpret_cast<const GLubyte *>(text); };
  if (!current.context) return nullptr;
  switch (name) {
    case GL_VERSION:
      return bytes(current.context->version.c_str());
    case GL_EXTENSIONS:
      return bytes(current.context->extensions.c_str());
    case GL_SHADING_LANGUAGE_VERSION:
      return bytes("1.20");
    default:
      return mesa.glGetString(name);
  }
}

void GetIntegerv(GLenum name, GLint *values) {
  mesa.glGetIntegerv(name, values);
  switch (name) {
    case GL_DOUBLEBUFFER:
      *values = 1;
      break;
    case GL_DRAW_FRAMEBUFFER_BINDING:
    case GL_READ_FRAMEBUFFER_BINDING:
      if (GLuint(*values) == kFramebuffer) *values = 0;
      break;
    case GL_DRAW_BUFFER:
      if (GLuint(GetInteger(GL_DRAW_FRAMEBUFFER_BINDING)) == kFramebuffer && *values) *values = GL_BACK;
      break;
    case GL_READ_BUFFER:
      if (GLuint(GetInteger(GL_READ_FRAMEBUFFER_BINDING)) == kFramebuffer && *values) *values = GL_BACK;
      break;
    case GL_MAX_TEXTURE_UNITS:
      if (current.context && current.context->texture_units) *values = current.context->texture_units;
      break;
  }
}

// Whether lines are given as plain positions in pixels.
bool AreFlatLines(GLenum mode) {
  if (mode != GL_LINES && mode != GL_LINE_STRIP) return false;
  if (GetInteger(GL_VERTEX_ARRAY_SIZE) != 2 || GetInteger(GL_VERTEX_ARRAY_TYPE) != GL_FLOAT ||
      GetInteger(GL_VERTEX_ARRAY_BUFFER_BINDING) || !mesa.glIsEnabled(GL_VERTEX_ARRAY) ||
      mesa.glIsEnabled(GL_COLOR_ARRAY) || mesa.glIsEnabled(GL_TEXTURE_COORD_ARRAY))
    return false;
  float projection[16], view[16];
  int viewport[4];
  mesa.glGetFloatv(GL_PROJECTION_MATRIX, projection);
  mesa.glGetFloatv(GL_MODELVIEW_MATRIX, view);
  mesa.glGetIntegerv(GL_VIEWPORT, viewport);
  for (int i = 0; i < 16; ++i)
    if (view[i] != (i % 5 == 0)) return false;
  auto is_pixel = [](float scale, int size) { return std::fabs(std::fabs(scale) * float(size) - 2) < 0.001f; };
  return is_pixel(projection[0], viewport[2]) && is_pixel(projection[5], viewport[3]);
}

// Graphics hardware draws both ends of such lines; Mesa leaves out pixels at their ends and corners.
void DrawWholeLines(GLenum mode, GLint first, GLsizei count) {
  void *pointer;
  mesa.glGetPointerv(GL_VERTEX_ARRAY_POINTER, &pointer);
  int stride = GetInteger(GL_VERTEX_ARRAY_STRIDE);
  size_t step = stride ? size_t(stride) : 2 * sizeof(float);
  struct Point {
    float x, y;
  };
  auto at = [&](GLsizei i) {
    Point point;
    memcpy(&point, static_cast<const char *>(pointer) + size_t(first + i) * step, sizeof point);
    return point;
  };
  std::vector<Point> lines;
  const bool strip = mode == GL_LINE_STRIP;
  for (GLsizei i = 0; i + 1 < count; i += strip ? 1 : 2) {
    Point a = at(i), b = at(i + 1);
    float x = b.x - a.x, y = b.y - a.y, length = std::hypot(x, y);
    if (length > 0) x /= length, y /= length;
    float beyond = !strip || i + 2 == count ? 0.26f : 0;
    lines.push_back({a.x - 0.1f * x, a.y - 0.1f * y});
    lines.push_back({b.x + beyond * x, b.y + beyond * y});
  }
  mesa.glVertexPointer(2, GL_FLOAT, 0, lines.data());
  mesa.glDrawArrays(GL_LINES, 0, GLsizei(lines.size()));
  mesa.glVertexPointer(2, GL_FLOAT, stride, pointer);
}

void DrawArrays(GLenum mode, GLint first, GLsizei count) {
  draws.fetch_add(1, std::memory_order_relaxed);
  AreFlatLines(mode) ? DrawWholeLines(mode, first, count) : mesa.glDrawArrays(mode, first, count);
}

template <class Function>
GLFunction *Plain(Function *function) {
  return reinterpret_cast<GLFunction *>(function);
}
const struct {
  const char *name;
  GLFunction *function;
} replaced[] = {
    {"glBindFramebuffer", Plain(BindFramebuffer)},
    {"glBindFramebufferEXT", Plain(BindFramebuffer)},
    {"glDeleteFramebuffers", Plain(DeleteFramebuffers)},
    {"glDeleteFramebuffersEXT", Plain(DeleteFramebuffers)},
    {"glReadBuffer", Plain(ReadBuffer)},
    {"glDrawBuffer", Plain(DrawBuffer)},
    {"glGetString", Plain(GetString)},
    {"glGetIntegerv", Plain(GetIntegerv)},
    {"glDrawArrays", Plain(DrawArrays)},
};

// ---- Creation

void Describe(GLContext *context) {
  auto text = [](GLenum name) { return reinterpret_cast<const char *>(mesa.glGetString(name)); };
  std::lock_guard lock(limits_lock);
  const char *maker = strstr(text(GL_VERSION), "Mesa");
  context->version = limits.version.empty() ? std::string("2.1 ") + (maker ? maker : "") : limits.version;
  context->texture_units = limits.texture_units;
  std::istringstream all(text(GL_EXTENSIONS));
  const std::string hidden = " " + limits.hidden_extensions + " ";
  for (std::string name; all >> name;) {
    if (hidden.find(" " + name + " ") == std::string::npos) context->extensions += name + " ";
  }
}

// Gives the framebuffer the size of what it is shown in.
bool Resize(GLContext *context, int width, int height) {
  int most = std::min(GetInteger(GL_MAX_RENDERBUFFER_SIZE), GetInteger(GL_MAX_TEXTURE_SIZE));
  if (width < 1 || height < 1 || width > most || height > most) return false;
  // A texture, because Mesa gives it the bitmaps' order of colours, so that pictures are only copied.
  int former = GetInteger(GL_TEXTURE_BINDING_2D), buffer = GetInteger(GL_PIXEL_UNPACK_BUFFER_BINDING);
  mesa.glBindBuffer(GL_PIXEL_UNPACK_BUFFER, 0);
  mesa.glBindTexture(GL_TEXTURE_2D, kColors);
  mesa.glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, width, height, 0, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, nullptr);
  mesa.glBindTexture(GL_TEXTURE_2D, GLuint(former));
  mesa.glBindBuffer(GL_PIXEL_UNPACK_BUFFER, GLuint(buffer));
  former = GetInteger(GL_RENDERBUFFER_BINDING);
  mesa.glBindRenderbufferEXT(GL_RENDERBUFFER, kDepths);
  mesa.glRenderbufferStorageEXT(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, width, height);
  mesa.glBindRenderbufferEXT(GL_RENDERBUFFER, GLuint(former));
  context->width = width, context->height = height;
  return true;
}

void MakeFramebuffer(GLContext *context) {
  Resize(context, 1, 1);
  mesa.glBindFramebuffer(GL_FRAMEBUFFER, kFramebuffer);
  mesa.glFramebufferTexture2DEXT(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, kColors, 0);
  for (GLenum place : {GL_DEPTH_ATTACHMENT, GL_STENCIL_ATTACHMENT})
    mesa.glFramebufferRenderbufferEXT(GL_FRAMEBUFFER, place, GL_RENDERBUFFER, kDepths);
}

// How pixels are copied. What the application set for its own ones is back at the end.
class PixelModes {
 public:
  PixelModes() = default;
  ~PixelModes() {
    while (count_--) former_[count_].set(former_[count_].name, former_[count_].value);
  }
  PixelModes(const PixelModes &) = delete;

  void Set(void (*set)(GLenum, GLfloat), GLenum name, float value) {
    float former;
    mesa.glGetFloatv(name, &former);
    if (former == value) return;
    former_[count_++] = {set, name, former};
    set(name, value);
  }

 private:
  struct {
    void (*set)(GLenum, GLfloat);
    GLenum name;
    float value;
  } former_[16];
  int count_ = 0;
};

// Copies a part of the picture: its top row first, in host words.
void Read(const GLContext *context, const Area &area, uint32_t *pixels, size_t pitch) {
  PixelModes modes;
  for (GLenum zero : {GL_PACK_SKIP_ROWS, GL_PACK_SKIP_PIXELS, GL_PACK_SWAP_BYTES})
    modes.Set(mesa.glPixelStoref, zero, 0);
  modes.Set(mesa.glPixelStoref, GL_PACK_ALIGNMENT, 4);
  modes.Set(mesa.glPixelStoref, GL_PACK_ROW_LENGTH, float(pitch / 4));
  modes.Set(mesa.glPixelStoref, GL_PACK_INVERT_MESA, 1);
  for (GLenum scale : {GL_RED_SCALE, GL_GREEN_SCALE, GL_BLUE_SCALE, GL_ALPHA_SCALE})
    modes.Set(mesa.glPixelTransferf, scale, 1);
  for (GLenum zero : {GL_RED_BIAS, GL_GREEN_BIAS, GL_BLUE_BIAS, GL_ALPHA_BIAS, GL_MAP_COLOR})
    modes.Set(mesa.glPixelTransferf, zero, 0);
  int framebuffer = GetInteger(GL_READ_FRAMEBUFFER_BINDING), buffer = GetInteger(GL_PIXEL_PACK_BUFFER_BINDING);
  mesa.glBindFramebuffer(GL_READ_FRAMEBUFFER, kFramebuffer);
  mesa.glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);
  int source = GetInteger(GL_READ_BUFFER);
  mesa.glReadBuffer(GL_COLOR_ATTACHMENT0);
  mesa.glReadPixels(area.left, context->height - area.bottom, area.Width(), area.Height(), GL_BGRA,
                    GL_UNSIGNED_INT_8_8_8_8_REV, pixels);
  mesa.glReadBuffer(GLenum(source));
  mesa.glBindBuffer(GL_PIXEL_PACK_BUFFER, GLuint(buffer));
  mesa.glBindFramebuffer(GL_READ_FRAMEBUFFER, GLuint(framebuffer));
}

void CopyPicture(PixelSource *source, const Area &area, uint32_t *pixels, size_t pitch) {
  GLContext *context = static_cast<GLPicture *>(source)->context;
  if (Use use(context); use) Read(context, area, pixels, pitch);
}

// The window that fills the screen hides it: the picture goes there.
RastPort *FrontPort(ScreenRecord *screen) {
  for (WindowRecord *window : screen->windows) {
    const Area inner = window->Inner();
    if (!window->system && inner.Width() >= screen->Width && inner.Height() >= screen->Height) return window->RPort;
  }
  return &screen->RastPort;
}

void ShowOnScreen(GLContext *context) {
  if (context->synchronised) WaitTOF();
  Change change;
  const RastPort *port = FrontPort(context->screen);
  const Area area = Intersect(Whole(port->BitMap), {0, 0, context->width, context->height});
  Read(context, area, port->BitMap->Pixels, port->BitMap->BytesPerRow);
  auto *surface = static_cast<Surface *>(port->Layer);
  surface->changed(surface, area);
  ++screen_swaps;
}
}  // namespace

bool HasTinyGL() { return object || Load(); }

GLContext *GLInit() {
  if (!object || Fails("GLInit")) return nullptr;
  const int attributes[] = {OSMESA_FORMAT,
                            OSMESA_BGRA,
                            OSMESA_PROFILE,
                            OSMESA_COMPAT_PROFILE,
                            OSMESA_CONTEXT_MAJOR_VERSION,
                            2,
                            OSMESA_CONTEXT_MINOR_VERSION,
                            1,
                            0};
  OSMesaContext made = mesa.OSMesaCreateContextAttribs(attributes, nullptr);
  if (!made) return nullptr;
  auto *context = new GLContext{.mesa = made};
  context->picture = {{CopyPicture}, context};
  bool usable = false;
  if (Use use(context); use) {
    Describe(context);
    MakeFramebuffer(context);
    mesa.glEnable(GL_DEBUG_OUTPUT);  // it says nothing before somebody listens
    usable = mesa.glCheckFramebufferStatusEXT(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
  }
  if (usable) return context;
  Delete(context);
  return nullptr;
}

void GLClose(GLContext *context) {
  if (!context) return;
  if (current.context == context) current.Set(nullptr);
  context->closed = true;  // a task that still uses it deletes it afterwards
  if (!context->used && context->closed.exchange(false)) Delete(context);
}

bool GLAInitializeContext(GLContext *context, const TagItem *tags) {
  Use use(context);
  if (!use || Fails("GLAInitializeContext")) return false;
  GLADestroyContext(context);
  for (; tags->tag != TAG_DONE; ++tags) {
    if (tags->tag == GLA_BitMap) context->bitmap = reinterpret_cast<BitMap *>(tags->data);
    if (tags->tag == GLA_Screen) context->screen = Record(reinterpret_cast<Screen *>(tags->data));
  }
  int width = context->bitmap ? context->bitmap->Width : context->screen ? int(context->screen->Width) : 0;
  int height = context->bitmap ? context->bitmap->Rows : context->screen ? int(context->screen->Height) : 0;
  if ((width != context->width || height != context->height) && !Resize(context, width, height))
    return GLADestroyContext(context), false;
  if (!std::exchange(context->is_sized, true))
    mesa.glViewport(0, 0, width, height), mesa.glScissor(0, 0, width, height);
  return true;
}

void GLADestroyContext(GLContext *context) {
  if (context->bitmap) context->bitmap->Source = nullptr;
  context->bitmap = nullptr;
  context->screen = nullptr;
}

void GLASetSync(GLContext *context, bool on) { context->synchronised = on; }

void GLASwapBuffers(GLContext *context) {
  Use use(context);
  if (!use) return;
  mesa.glFinish();  // so that nobody waits for it while pixels are copied
  if (context->bitmap) context->bitmap->Source = &context->picture;
  if (context->screen) ShowOnScreen(context);
}

void GLClearColor(GLContext *context, float red, float green, float blue, float alpha) {
  if (Use use(context); use) mesa.glClearColor(red, green, blue, alpha);
}
void GLClear(GLContext *context, uint32_t mask) {
  if (Use use(context); use) mesa.glClear(mask);
}

void GLSetFirstInterface(GLContext *, int) {}
void GLSetInterface(GLContext *, int) {}

GLFunction *GLGetProcAddress(GLContext **, const char *name) {
  if (!object || !name || strncmp(name, "gl", 2)) return nullptr;
  for (const auto &each : replaced) {
    if (!strcmp(each.name, name)) return each.function;
  }
  return reinterpret_cast<GLFunction *>(dlsym(object, name));
}

bool GLUse(GLContext *context) { return object ? current.Set(context) : !context; }

void LimitOpenGL(const OpenGLLimits &wanted) {
  std::lock_guard lock(limits_lock);
  limits = {wanted.version ? wanted.version : "", wanted.hidden_extensions, wanted.texture_units};
}
int CountDraws() { return draws; }
int CountScreenSwaps() { return screen_swaps; }
}  // namespace morphos

#else  // no OpenGL to stand on
inline namespace morphos {
bool HasTinyGL() { return false; }
GLContext *GLInit() { return nullptr; }
void GLClose(GLContext *) {}
bool GLAInitializeContext(GLContext *, const TagItem *) { return false; }
void GLADestroyContext(GLContext *) {}
void GLASetSync(GLContext *, bool) {}
void GLASwapBuffers(GLContext *) {}
void GLClearColor(GLContext *, float, float, float, float) {}
void GLClear(GLContext *, uint32_t) {}
void GLSetFirstInterface(GLContext *, int) {}
void GLSetInterface(GLContext *, int) {}
GLFunction *GLGetProcAddress(GLContext **, const char *) { return nullptr; }
bool GLUse(GLContext *context) { return !context; }
void LimitOpenGL(const OpenGLLimits &) {}
int CountDraws() { return 0; }
int CountScreenSwaps() { return 0; }
}  // namespace morphos
#endif
