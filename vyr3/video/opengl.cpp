// The OpenGL front end: what drivers can do, with the checks, the attributes and the current context around it.
#include <vyr3/hints.h>
#include <vyr3/string.h>

#include <cstdlib>
#include <cstring>
#include <initializer_list>

#include "gl_names.h"
#include "window_graphics_p.h"

// Puts checks and bookkeeping in front of the OpenGL functions that a video driver sets in
// VYR_VideoDevice. GL functions are looked up by name through the driver, which works only while
// the library's load count is above zero. Attribute requests wait in the device's gl_config;
// reading one back asks the current context where kQueries has an entry and otherwise returns the
// stored value. The current window and context are recorded both in the device and per thread, and
// the checks here go by the calling thread's record.
static bool CheckGLWindow(VYR_Window *window) {
  if (!CheckWindow(window)) return false;
  return window->flags & VYR_WINDOW_OPENGL || VYR_SetError("The specified window isn't an OpenGL window");
}

// -- The library --

bool VYR_GL_LoadLibrary(const char *path) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted();
  // Once loaded, a null or identical path just adds a reference; a different one fails.
  if (device->gl_library_refcount) {
    if (path && strcmp(path, device->gl_library_path)) return VYR_SetError("OpenGL library already loaded");
  } else if (!device->gl_load_library) {
    return VYR_SetError("No dynamic %s support in current VYR video driver (%s)", "OpenGL", device->name);
  } else if (!device->gl_load_library(device, path)) {
    // A failed load may have got part of the way, so the driver's unload still runs, and the count
    // stays 0.
    ErrorKeeper error;
    device->gl_unload_library(device);
    return false;
  }
  return ++device->gl_library_refcount;
}

void VYR_GL_UnloadLibrary() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return void(VideoNotStarted());
  // After two loads, the first call goes from 2 to 1 and returns, the second reaches 0 and
  // unloads. A further call returns before the decrement.
  if (!device->gl_library_refcount || --device->gl_library_refcount) return;
  device->gl_unload_library(device);
}

VYR_FunctionPointer VYR_GL_GetProcAddress(const char *name) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted(), nullptr;
  if (!device->gl_get_proc_address)
    return VYR_SetError("No dynamic GL support in current VYR video driver (%s)", device->name), nullptr;
  if (!device->gl_library_refcount) return VYR_SetError("No GL driver has been loaded"), nullptr;
  return device->gl_get_proc_address(device, name);
}

template <class Function>
static bool Find(const char *name, Function *&function) {
  function = reinterpret_cast<Function *>(VYR_GL_GetProcAddress(name));
  return function;
}

static int MajorVersion(GLGetString *glGetString) {
  const char *version = glGetString(GL_VERSION);
  // atoi stops at the first character that isn't a digit, so "4.6.0" gives 4. A null version
  // counts as 0, which callers handle like a version before 3.
  return version ? atoi(version) : 0;
}

// Only whole words count. Looking for GL_EXT_texture in "GL_EXT_texture3D GL_EXT_texture", the hit
// at 0 is followed by 3 and refused, the search resumes at 14, and the hit at 17 fits. The name
// must not be empty, or the search might never advance, nor contain a space; the caller rejects
// both.
static bool IsInList(const char *list, const char *name) {
  const size_t length = strlen(name);
  for (const char *at = list; (at = strstr(at, name)); at += length) {
    if ((at == list || at[-1] == ' ') && (!at[length] || at[length] == ' ')) return true;
  }
  return false;
}

bool VYR_GL_ExtensionSupported(const char *name) {
  if (!name || !*name || strchr(name, ' ')) return false;
  // A hint named after the extension can hide it: a value starting with 0 answers no without
  // asking the driver. It can't force a yes.
  const char *hint = VYR_GetHint(name);
  if (hint && *hint == '0') return false;
  GLGetString *glGetString;
  if (!Find("glGetString", glGetString)) return false;
  // Up to version 2 all names come in one string. Core profiles refuse that query, so from version
  // 3 on they are fetched one by one.
  if (MajorVersion(glGetString) <= 2) {
    const char *all = glGetString(GL_EXTENSIONS);
    return all && IsInList(all, name);
  }
  GLGetStringi *glGetStringi;
  GLGetIntegerv *glGetIntegerv;
  if (!Find("glGetStringi", glGetStringi) || !Find("glGetIntegerv", glGetIntegerv)) return false;
  int count = 0;
  glGetIntegerv(GL_NUM_EXTENSIONS, &count);
  for (int i = 0; i < count; ++i) {
    const char *each = glGetStringi(GL_EXTENSIONS, unsigned(i));
    if (each && !strcmp(each, name)) return true;
  }
  return false;
}

// -- Attributes --

void VYR_GL_ResetAttributes() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return;
  VYR_EGL_SetAttributeCallbacks(nullptr, nullptr, nullptr, nullptr);
  // The position of each number is the attribute's value, as gl_config is indexed by VYR_GLAttr.
  // The assertion notices a changed size but not a changed order.
  constexpr int kDefaults[] = {8, 8, 8, 8, 0, 1, 16, 0, 0, 0, 0, 0, 0, 0, 0, -1, 1, 2, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0};
  static_assert(sizeof kDefaults == sizeof device->gl_config);
  memcpy(device->gl_config, kDefaults, sizeof kDefaults);
  int *config = device->gl_config;
  // Has to follow the copy, because the driver may replace the profile and version defaults in
  // place.
  device->gl_default_profile_config(device, &config[VYR_GL_CONTEXT_PROFILE_MASK], &config[VYR_GL_CONTEXT_MAJOR_VERSION],
                                    &config[VYR_GL_CONTEXT_MINOR_VERSION]);
}

// The cast turns a negative value into a huge one, so a single comparison guards both ends of the
// gl_config index.
static bool IsAttribute(VYR_GLAttr attribute) { return unsigned(attribute) <= VYR_GL_ATTRIBUTE_27; }

bool VYR_GL_SetAttribute(VYR_GLAttr attribute, int value) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted();
  if (!IsAttribute(attribute)) return VYR_SetError("Unknown OpenGL attribute");
  // Flags may combine the four lowest bits: 0x5 is stored, 0x10 is refused. A profile is 0 or
  // exactly one of three bits, so 3 is refused.
  if (attribute == VYR_GL_CONTEXT_FLAGS && value & ~0xF) return VYR_SetError("Unknown OpenGL context flag %d", value);
  if (attribute == VYR_GL_CONTEXT_PROFILE_MASK && value != 0 && value != 1 && value != 2 && value != 4)
    return VYR_SetError("Unknown OpenGL context profile %d", value);
  device->gl_config[attribute] = value;
  return true;
}

namespace {
// How the current context is asked for an attribute.
struct Query {
  VYR_GLAttr attribute;
  unsigned name;
  // An attachment of 0 sends the query to glGetIntegerv whatever the version.
  unsigned attachment = 0, size = 0;  // since version 3, for what a framebuffer has
};
constexpr Query kQueries[] = {
    {VYR_GL_RED_SIZE, GL_RED_BITS, GL_BACK_LEFT, GL_FRAMEBUFFER_ATTACHMENT_RED_SIZE},
    {VYR_GL_GREEN_SIZE, GL_GREEN_BITS, GL_BACK_LEFT, GL_FRAMEBUFFER_ATTACHMENT_GREEN_SIZE},
    {VYR_GL_BLUE_SIZE, GL_BLUE_BITS, GL_BACK_LEFT, GL_FRAMEBUFFER_ATTACHMENT_BLUE_SIZE},
    {VYR_GL_ALPHA_SIZE, GL_ALPHA_BITS, GL_BACK_LEFT, GL_FRAMEBUFFER_ATTACHMENT_ALPHA_SIZE},
    {VYR_GL_DOUBLEBUFFER, GL_DOUBLEBUFFER},
    {VYR_GL_DEPTH_SIZE, GL_DEPTH_BITS, GL_DEPTH, GL_FRAMEBUFFER_ATTACHMENT_DEPTH_SIZE},
    {VYR_GL_STENCIL_SIZE, GL_STENCIL_BITS, GL_STENCIL, GL_FRAMEBUFFER_ATTACHMENT_STENCIL_SIZE},
    {VYR_GL_ACCUM_RED_SIZE, GL_ACCUM_RED_BITS},
    {VYR_GL_ACCUM_GREEN_SIZE, GL_ACCUM_GREEN_BITS},
    {VYR_GL_ACCUM_BLUE_SIZE, GL_ACCUM_BLUE_BITS},
    {VYR_GL_ACCUM_ALPHA_SIZE, GL_ACCUM_ALPHA_BITS},
    {VYR_GL_STEREO, GL_STEREO},
    {VYR_GL_MULTISAMPLEBUFFERS, GL_SAMPLE_BUFFERS},
    {VYR_GL_MULTISAMPLESAMPLES, GL_SAMPLES},
    {VYR_GL_CONTEXT_RELEASE_BEHAVIOR, GL_CONTEXT_RELEASE_BEHAVIOR},
    {VYR_GL_FLOATBUFFERS, GL_RGBA_FLOAT_MODE},
};
}  // namespace

// The window's own buffers are asked, whatever the application draws into.
static bool AskFramebuffer(const Query &query, GLGetIntegerv *glGetIntegerv, int *value) {
  GLBindFramebuffer *glBindFramebuffer;
  GLGetFramebufferAttachmentParameteriv *glGetAttachment;
  if (!Find("glBindFramebuffer", glBindFramebuffer) || !Find("glGetFramebufferAttachmentParameteriv", glGetAttachment))
    return false;
  // The type starts at 1 so that colour queries, which skip the check for existence, still reach
  // the size query.
  int bound = 0, type = 1;
  glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &bound);
  // The attachment names in kQueries belong to the default framebuffer and would be errors on
  // another one. With framebuffer 5 bound, 0 is bound for the questions and 5 again afterwards;
  // the read binding stays as it is.
  if (bound) glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
  // Depth and stencil may be absent. Their type is then 0, and the size query, which would raise a
  // GL error, is skipped.
  if (query.attachment != GL_BACK_LEFT)
    glGetAttachment(GL_FRAMEBUFFER, query.attachment, GL_FRAMEBUFFER_ATTACHMENT_OBJECT_TYPE, &type);
  if (type) glGetAttachment(GL_FRAMEBUFFER, query.attachment, query.size, value);
  if (bound) glBindFramebuffer(GL_DRAW_FRAMEBUFFER, unsigned(bound));
  return true;
}

static bool AskContext(const Query &query, int *value) {
  GLGetString *glGetString;
  GLGetIntegerv *glGetIntegerv;
  GLGetError *glGetError;
  if (!Find("glGetString", glGetString) || !Find("glGetIntegerv", glGetIntegerv) || !Find("glGetError", glGetError))
    return false;
  if (!VYR_GL_GetCurrentContext()) return VYR_SetError("No OpenGL context has been made current");
  // Core profiles dropped queries such as GL_RED_BITS, so from version 3 on these sizes come from
  // the framebuffer.
  if (query.attachment && MajorVersion(glGetString) > 2) {
    if (!AskFramebuffer(query, glGetIntegerv, value)) return false;
  } else {
    glGetIntegerv(query.name, value);
  }
  const unsigned error = glGetError();
  if (!error) return true;
  if (error == GL_INVALID_ENUM) return VYR_SetError("OpenGL error: GL_INVALID_ENUM");
  if (error == GL_INVALID_VALUE) return VYR_SetError("OpenGL error: GL_INVALID_VALUE");
  return VYR_SetError("OpenGL error: %08X", error);
}

// Each part goes back through VYR_GL_GetAttribute, so the sizes come from the current context: 8,
// 8, 8 and 8 give 32. The sum is written only after all four succeed, which leaves the caller's 0
// on failure.
static bool AddUpColors(int *value) {
  int sum = 0;
  for (VYR_GLAttr each : {VYR_GL_RED_SIZE, VYR_GL_GREEN_SIZE, VYR_GL_BLUE_SIZE, VYR_GL_ALPHA_SIZE}) {
    int size;
    if (!VYR_GL_GetAttribute(each, &size)) return false;
    sum += size;
  }
  *value = sum;
  return true;
}

bool VYR_GL_GetAttribute(VYR_GLAttr attribute, int *value) {
  const VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted();
  if (!value) return InvalidParameter("value");
  *value = 0;
  if (!IsAttribute(attribute) || attribute == VYR_GL_ATTRIBUTE_24) return VYR_SetError("Unknown OpenGL attribute");
  if (attribute == VYR_GL_BUFFER_SIZE) return AddUpColors(value);
  if (attribute == VYR_GL_FLOATBUFFERS && !device->gl_library_handle) return false;
  for (const Query &query : kQueries) {
    if (query.attribute != attribute) continue;
    // A separate variable keeps *value at 0 when the query fails. The release behaviour arrives as
    // a GL constant and is reduced to 1 for flushing and 0 for anything else.
    int answer = 0;
    if (!AskContext(query, &answer)) return false;
    *value = attribute == VYR_GL_CONTEXT_RELEASE_BEHAVIOR ? answer == GL_CONTEXT_RELEASE_BEHAVIOR_FLUSH : answer;
    return true;
  }
  *value = device->gl_config[attribute];
  // Reads as a yes or no: a stored -1 comes back as 1.
  if (attribute == VYR_GL_ATTRIBUTE_15) *value = *value != 0;
  return true;
}

// -- Contexts --

// A thread that ends gives its context back, so that another one can use it. The end of video takes them all.
static void LetGoOf(void *context) {
  // The thread may outlive the video device, hence the null check.
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (context && device && !device->quitting && device->gl_make_current)
    device->gl_make_current(device, nullptr, nullptr);
}

// The device fields are shared and hold the latest change from whichever thread made it; the
// getters below read the thread-local ones. Only the context gets a destructor, as it is what must
// be released.
static void Remember(VYR_VideoDevice *device, VYR_Window *window, VYR_GLContext context) {
  device->current_gl_window = window;
  device->current_gl_context = context;
  VYR_SetTLS(&device->current_gl_window_tls, window, nullptr);
  VYR_SetTLS(&device->current_gl_context_tls, context, LetGoOf);
}

VYR_Window *VYR_GL_GetCurrentWindow() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted(), nullptr;
  return static_cast<VYR_Window *>(VYR_GetTLS(&device->current_gl_window_tls));
}
VYR_GLContext VYR_GL_GetCurrentContext() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted(), nullptr;
  return VYR_GetTLS(&device->current_gl_context_tls);
}

static bool HasSRGBFramebuffers(const VYR_VideoDevice *device) {
  GLGetString *glGetString;
  if (!Find("glGetString", glGetString)) return false;
  // Goes by the requested profile: with bit 4 set, only this extension counts. Otherwise version 3
  // has the switch built in, and older ones need either extension.
  if (device->gl_config[VYR_GL_CONTEXT_PROFILE_MASK] & 4) return VYR_GL_ExtensionSupported("GL_EXT_sRGB_write_control");
  return MajorVersion(glGetString) > 2 || VYR_GL_ExtensionSupported("GL_EXT_framebuffer_sRGB") ||
         VYR_GL_ExtensionSupported("GL_ARB_framebuffer_sRGB");
}

static void ApplySRGBHint(const VYR_VideoDevice *device) {
  const char *hint = VYR_GetHint("VYR_OPENGL_FORCE_SRGB_FRAMEBUFFER");
  // An unset or empty hint leaves the context's own setting alone, unlike a hint that says no.
  if (!hint || !*hint) return;
  GLSwitch *glSwitch;
  const bool on = VYR_GetHintBoolean("VYR_OPENGL_FORCE_SRGB_FRAMEBUFFER", false);
  if (Find(on ? "glEnable" : "glDisable", glSwitch) && HasSRGBFramebuffers(device)) glSwitch(GL_FRAMEBUFFER_SRGB);
}

VYR_GLContext VYR_GL_CreateContext(VYR_Window *window) {
  if (!CheckGLWindow(window)) return nullptr;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device->gl_create_context) return NotSupported(), nullptr;
  VYR_GLContext context = device->gl_create_context(device, window);
  if (!context) return nullptr;
  // No gl_make_current call happens here, so the driver must return with the new context already
  // current on this thread. ApplySRGBHint relies on that, as it calls GL.
  Remember(device, window, context);
  ApplySRGBHint(device);
  return context;
}

bool VYR_GL_MakeCurrent(VYR_Window *window, VYR_GLContext context) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted();
  if (VYR_GL_GetCurrentWindow() == window && VYR_GL_GetCurrentContext() == context) return true;
  // Without a context the window means nothing, so it is dropped and both records become null.
  if (!context) {
    window = nullptr;
  } else if (!window) {
    if (!device->gl_allow_no_window)
      return VYR_SetError("Use of OpenGL without a window is not supported on this platform");
  } else if (!CheckGLWindow(window)) {
    return false;
  }
  if (!device->gl_make_current) return !context || NotSupported();
  if (!device->gl_make_current(device, window, context)) return false;
  // Recorded only after the driver agreed, so a failure keeps the previous pair.
  Remember(device, window, context);
  return true;
}

bool VYR_GL_SetSwapInterval(int interval) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted();
  if (!VYR_GL_GetCurrentContext()) return VYR_SetError("No OpenGL context has been made current");
  if (!device->gl_set_swap_interval) return VYR_SetError("Setting the swap interval is not supported");
  return device->gl_set_swap_interval(device, interval);
}

bool VYR_GL_GetSwapInterval(int *interval) {
  if (!interval) return InvalidParameter("interval");
  *interval = 0;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VYR_SetError("no video driver");
  if (!VYR_GL_GetCurrentContext()) return VYR_SetError("no current context");
  if (!device->gl_get_swap_interval) return VYR_SetError("not implemented");
  return device->gl_get_swap_interval(device, interval);
}

bool VYR_GL_SwapWindow(VYR_Window *window) {
  if (!CheckGLWindow(window)) return false;
  // Compares with this thread's window, so a window current only on another thread is refused.
  if (VYR_GL_GetCurrentWindow() != window) return VYR_SetError("The specified window has not been made current");
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device->gl_swap_window(device, window);
}

bool VYR_GL_DestroyContext(VYR_GLContext context) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted();
  if (!context) return InvalidParameter("context");
  // Released first so that this thread's record doesn't go on naming a destroyed context.
  if (VYR_GL_GetCurrentContext() == context) VYR_GL_MakeCurrent(nullptr, nullptr);
  return device->gl_destroy_context(device, context);
}

// -- EGL --

void VYR_EGL_SetAttributeCallbacks(VYR_EGLAttribArrayCallback platform, VYR_EGLIntArrayCallback surface,
                                   VYR_EGLIntArrayCallback context, void *userdata) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return;
  // Kept as untyped pointers, so each has to be cast back to its own type before a call. Passing
  // nulls, as VYR_GL_ResetAttributes does, clears them.
  device->egl_platform_attrib_callback = reinterpret_cast<void *>(platform);
  device->egl_surface_attrib_callback = reinterpret_cast<void *>(surface);
  device->egl_context_attrib_callback = reinterpret_cast<void *>(context);
  device->egl_attrib_callback_userdata = userdata;
}

static void *NoEGL() { return VYR_SetError("VYR was not built with EGL support"), nullptr; }
void *VYR_EGL_GetConfig() { return NoEGL(); }
void *VYR_EGL_GetContext() { return NoEGL(); }
void *VYR_EGL_GetDisplay() { return NoEGL(); }
void *VYR_EGL_GetSurface(VYR_Window *) { return NoEGL(); }
