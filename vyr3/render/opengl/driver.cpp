// The OpenGL driver: its start on a window, what GL there can do, targets, reading back and errors.
#include <vyr3/hints.h>
#include <vyr3/log.h>
#include <vyr3/string.h>

#include <cstdlib>
#include <cstring>

#include "base/numbers.h"
#include "base/owner.h"
#include "core/debug_trace.h"
#include "core/objects.h"
#include "opengl_p.h"
#include "video/window_p.h"

// -- Errors --

static void FreeMessages(GL_RenderData *data) {
  for (int i = 0; i < data->num_errors; ++i) VYR_FreeMemory(data->error_messages[i]);
  VYR_FreeMemory(data->error_messages);
  // Pointer and count are reset together, because HandleMessage grows the array from exactly these
  // two. After this the next message starts a new array.
  data->error_messages = nullptr;
  data->num_errors = 0;
}

// Drops whatever was left by earlier calls, so that the next GL_CheckAllErrors reports only what
// came after. With the debug callback the errors lie in the gathered messages; without it GL holds
// them as flags, and glGetError gives back and clears one at a time, hence the loop.
static void ClearErrors(GL_RenderData *data) {
  if (!data->debug_enabled) return;
  if (data->GL_ARB_debug_output_supported) return FreeMessages(data);
  while (data->glGetError()) {
  }
}

static const char *NameOfError(unsigned code) {
  // Ordered by code, starting at GL_INVALID_ENUM (0x0500), since the code's distance from it is
  // the index: GL_INVALID_OPERATION, 0x0502, gives 2 and so the third name.
  constexpr const char *kNames[] = {"GL_INVALID_ENUM",   "GL_INVALID_VALUE",   "GL_INVALID_OPERATION",
                                    "GL_STACK_OVERFLOW", "GL_STACK_UNDERFLOW", "GL_OUT_OF_MEMORY"};
  // The subtraction is unsigned, so a code below GL_INVALID_ENUM wraps to a huge number and fails
  // this one test too.
  if (code - GL_INVALID_ENUM < std::size(kNames)) return kNames[code - GL_INVALID_ENUM];
  return code == 0x8031 ? "GL_TABLE_TOO_LARGE" : "UNKNOWN";
}

// Turns all waiting errors into VYR errors and empties the source they came from, either the
// messages gathered by HandleMessage or GL's own flags. The result is false if there was at least
// one. Without a debug context nothing is asked of GL and the result is true.
bool GL_CheckAllErrors(const char *prefix, VYR_Renderer *renderer, int line, const char *function) {
  GL_RenderData *data = GL_DataOf(renderer);
  constexpr char kFile[] = "VYR_render_gl";
  if (!data->debug_enabled) return true;
  bool well = true;
  if (data->GL_ARB_debug_output_supported) {
    for (int i = 0; i < data->num_errors; ++i)
      well = VYR_SetError("%s: %s (%d): %s %s", prefix, kFile, line, function, data->error_messages[i]);
    FreeMessages(data);
    return well;
  }
  while (unsigned code = data->glGetError())
    well = VYR_SetError("%s: %s (%d): %s %s (0x%X)", *prefix ? prefix : "generic", kFile, line, function,
                        NameOfError(code), code);
  return well;
}

// Called by GL itself, with the renderer that ListenForMessages registered as userdata. Only
// errors are stored for GL_CheckAllErrors, but messages of all types go on to the callback that
// was there before, with its own parameter, or to the log if there was none.
static void HandleMessage(unsigned source, unsigned type, unsigned id, unsigned severity, int length,
                          const char *message, const void *userdata) {
  GL_RenderData *data = GL_DataOf(static_cast<VYR_Renderer *>(const_cast<void *>(userdata)));
  const bool is_error = type == GL_DEBUG_TYPE_ERROR;
  if (is_error) {
    // If growing fails, the old array is still valid and stays in place; the message is then not
    // stored, only passed on. The count rises only once the copy exists, so a failed copy leaves a
    // spare slot at the end that the next message takes.
    void *grown = VYR_ReallocateMemory(data->error_messages, size_t(data->num_errors + 1) * sizeof(char *));
    if (grown) data->error_messages = static_cast<char **>(grown);
    char *copy = grown ? VYR_DuplicateString(message) : nullptr;
    if (copy) data->error_messages[data->num_errors++] = copy;
  }
  if (auto *next = reinterpret_cast<decltype(&HandleMessage)>(data->next_error_callback))
    return next(source, type, id, severity, length, message, data->next_error_userparam);
  is_error ? VYR_LogError(VYR_LOG_CATEGORY_RENDER, "%s", message)
           : VYR_LogDebug(VYR_LOG_CATEGORY_RENDER, "%s", message);
}

// Needs the context to be current and the functions found. A debug context without the extension
// still has debug_enabled set, and its errors are then fetched with glGetError.
static void ListenForMessages(VYR_Renderer *renderer) {
  GL_RenderData *data = GL_DataOf(renderer);
  int flags;
  data->debug_enabled = VYR_GL_GetAttribute(VYR_GL_CONTEXT_FLAGS, &flags) && flags & 1;
  if (!data->debug_enabled || !VYR_GL_ExtensionSupported("GL_ARB_debug_output") ||
      !FindGLFunction("glDebugMessageCallbackARB", data->glDebugMessageCallbackARB))
    return;
  data->GL_ARB_debug_output_supported = true;
  // Read before our own callback replaces them: HandleMessage forwards to this pair, and
  // DestroyRenderer puts it back.
  data->glGetPointerv(GL_DEBUG_CALLBACK_FUNCTION, &data->next_error_callback);
  data->glGetPointerv(GL_DEBUG_CALLBACK_USER_PARAM, &data->next_error_userparam);
  data->glDebugMessageCallbackARB(reinterpret_cast<void *>(HandleMessage), renderer);
  // Makes GL call HandleMessage on this thread, before the GL call at fault returns. Otherwise
  // GL_CHECK right after a call could miss its message, and the array could be changed from
  // another thread.
  data->glEnable(GL_DEBUG_OUTPUT_SYNCHRONOUS);
}

bool GL_ActivateRenderer(VYR_Renderer *renderer) {
  GL_RenderData *data = GL_DataOf(renderer);
  // Switching contexts is costly, so it is done only when another one is current. Errors are
  // cleared afterwards, because glGetError speaks for the current context.
  if (VYR_GL_GetCurrentContext() != data->context && !VYR_GL_MakeCurrent(renderer->window, data->context)) return false;
  ClearErrors(data);
  return true;
}

// -- Operations --

static void HandleWindowEvent(VYR_Renderer *renderer, const VYR_WindowEvent *event) {
  // Only a mark is set; no GL call is made, so the context need not be current here.
  if (event->type == VYR_EVENT_WINDOW_MOVED || event->type == VYR_EVENT_WINDOW_RESIZED)
    GL_DataOf(renderer)->state.viewport_dirty = true;
}

static bool SetRenderTarget(VYR_Renderer *renderer, RenderTexture *texture) {
  GL_RenderData *data = GL_DataOf(renderer);
  if (!GL_ActivateRenderer(renderer)) return false;
  // GL keeps its viewport and scissor box when another framebuffer is bound, so the values for the
  // former target have to be sent again for the new one. They are marked even if attaching the
  // texture fails below.
  data->state.viewport_dirty = data->state.cliprect_dirty = true;
  if (!texture) {
    data->glBindFramebufferEXT(GL_FRAMEBUFFER, 0);
    // The read buffer follows the target, so that ReadPixels reads from what is being drawn into.
    data->glReadBuffer(GL_BACK);
    return true;
  }
  const GL_TextureData &made = *GL_DataOf(texture);
  data->glBindFramebufferEXT(GL_FRAMEBUFFER, made.fbo->name);
  // Textures of one size share a framebuffer, so another one may be attached from last time. The
  // texture is therefore attached anew on each switch, and only then is completeness checked.
  data->glFramebufferTexture2DEXT(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, data->textype, made.planes[0].name, 0);
  data->glReadBuffer(GL_COLOR_ATTACHMENT0);
  return data->glCheckFramebufferStatusEXT(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE ||
         VYR_SetError("glFramebufferTexture2DEXT() failed");
}

static bool Present(VYR_Renderer *renderer) {
  return GL_ActivateRenderer(renderer) && VYR_GL_SwapWindow(renderer->window);
}

static bool SetVSync(VYR_Renderer *renderer, int vsync) {
  int interval;
  if (!GL_ActivateRenderer(renderer) || !VYR_GL_SetSwapInterval(vsync) || !VYR_GL_GetSwapInterval(&interval))
    return false;
  // The interval is read back because a request can be accepted and yet lead to another value:
  // asking for 2 and reading 1 counts as not supported.
  return interval == vsync || NotSupported();
}

static VYR_Surface *ReadPixels(VYR_Renderer *renderer, const VYR_Rect *rect) {
  GL_RenderData *data = GL_DataOf(renderer);
  const VYR_PixelFormat format = renderer->target ? renderer->target->format : VYR_PIXELFORMAT_RGBA8888;
  GL_PixelKind kind;
  // The conversion serves only as a test that the format is known, before anything is allocated;
  // the kind it fills in is not used for reading.
  if (!GL_ConvertFormat(format, &kind) || !GL_ActivateRenderer(renderer)) return nullptr;
  // GL gives four channels in any case; the surface's format may have fewer.
  Owner<VYR_Surface, VYR_DestroySurface> read(VYR_CreateSurface(rect->w, rect->h, VYR_PIXELFORMAT_RGBA8888));
  if (!read) return nullptr;
  int w, h, y = rect->y;
  if (!renderer->target) {
    if (!VYR_GetRenderOutputSize(renderer, &w, &h)) return nullptr;
    // GL counts the window's rows from the bottom. In an output 600 high, a rectangle at y 10 with
    // height 50 starts at 600 - 10 - 50 = 540. The rows then arrive bottom first, which is why the
    // surface is flipped below. Texture targets need neither step.
    y = h - rect->y - rect->h;
  }
  data->glPixelStorei(GL_PACK_ALIGNMENT, 1);
  // GL wants the row length in pixels and the pitch is in bytes, four to a pixel: a pitch of 128
  // gives 32. Together with an alignment of 1, GL's rows fall exactly on the surface's rows,
  // padding included.
  data->glPixelStorei(GL_PACK_ROW_LENGTH, read->pitch / 4);
  data->glReadPixels(rect->x, y, rect->w, rect->h, GL_RGBA, GL_UNSIGNED_INT_8_8_8_8, read->pixels);
  if (!GL_CHECK("glReadPixels()", renderer, "GL_RenderReadPixels")) return nullptr;
  if (!renderer->target && !VYR_FlipSurface(read.Get(), VYR_FLIP_VERTICAL)) return nullptr;
  // Take hands the surface itself to the caller. In the other case the caller gets the converted
  // one, and the surface read here is destroyed on return.
  return format == VYR_PIXELFORMAT_RGBA8888 ? read.Take() : VYR_ConvertSurface(read.Get(), format);
}

// Also cleans up after a StartOnWindow that failed halfway, so the parts may be missing: there may
// be no context, or no functions yet.
static void DestroyRenderer(VYR_Renderer *renderer) {
  GL_RenderData *data = GL_DataOf(renderer);
  if (!data) return;
  // GL objects can be deleted only while their context is current. If it can't be made current,
  // this part is skipped and only memory and context are released.
  if (data->context && data->glGetError && GL_ActivateRenderer(renderer)) {
    // Our callback refers to the renderer, so the former one is put back before the data it uses
    // is freed.
    if (data->GL_ARB_debug_output_supported)
      data->glDebugMessageCallbackARB(data->next_error_callback, data->next_error_userparam);
    GL_DestroyShaderContext(data->shaders);
    for (const GL_Framebuffer *each = data->framebuffers; each; each = each->next)
      data->glDeleteFramebuffersEXT(1, &each->name);
  }
  while (GL_Framebuffer *each = data->framebuffers) {
    // The head moves on before the entry is freed, as its next pointer can't be read afterwards.
    data->framebuffers = each->next;
    VYR_FreeMemory(each);
  }
  if (data->context) VYR_GL_DestroyContext(data->context);
  // Comes after the context is gone, because until then HandleMessage may still add messages.
  FreeMessages(data);
  VYR_FreeMemory(data);
  renderer->internal = nullptr;
}

static constexpr RenderOperations kOperations = {
    .window_event = HandleWindowEvent,
    .supports_blend_mode = GL_SupportsBlendMode,
    .queue_draw_points = GL_QueueDrawPoints,
    .queue_draw_lines = GL_QueueDrawLines,
    .queue_geometry = GL_QueueGeometry,
    .run_command_queue = GL_RunCommandQueue,
    .invalidate_cached_state = GL_InvalidateCachedState,
    .create_texture = GL_CreateTexture,
    .destroy_texture = GL_DestroyTexture,
    .update_texture = GL_UpdateTexture,
    .update_texture_yuv = GL_UpdateTextureYUV,
    .update_texture_nv = GL_UpdateTextureNV,
    .lock_texture = GL_LockTexture,
    .unlock_texture = GL_UnlockTexture,
    .create_palette = GL_CreatePalette,
    .update_palette = GL_UpdatePalette,
    .destroy_palette = GL_DestroyPalette,
    .set_render_target = SetRenderTarget,
    .render_read_pixels = ReadPixels,
    .render_present = Present,
    .set_vsync = SetVSync,
    .destroy_renderer = DestroyRenderer,
};

// -- What GL can do --

static bool CannotFind(const char *function) {
  // Copied first, because VYR_SetError replaces the very text that VYR_GetError refers to. If the
  // copy fails, the reason is left blank.
  const OwnedMemory<char> reason(VYR_DuplicateString(VYR_GetError()));
  return VYR_SetError("Couldn't load GL function %s: %s", function, reason ? reason.Get() : "");
}

static bool FindFunctions(GL_RenderData *data) {
  // Never called, but an OpenGL without them is none.
  constexpr const char *kOthers[] = {"glBegin",    "glColor3fv",  "glColor4ub",   "glDepthFunc",  "glDrawPixels",
                                     "glEnd",      "glGetFloatv", "glLineWidth",  "glPointSize",  "glRasterPos2i",
                                     "glRectf",    "glRotatef",   "glShadeModel", "glTexCoord2f", "glTexEnvf",
                                     "glVertex2f", "glVertex3fv"};
  // The search goes on after a failure, so this ends up as the last name not found, and the error
  // tells only that one.
  const char *missing = nullptr;
// Relies on locals called data and missing where it is expanded; FindFramebufferFunctions uses it
// again and declares both for that reason. The field and the looked-up string come from one name,
// so they can't differ.
#define FIND(result, name, ...) \
  if (!FindGLFunction(#name, data->name)) missing = #name;
  FOR_EACH_GL_FUNCTION(FIND)
  for (const char *name : kOthers)
    if (!VYR_GL_GetProcAddress(name)) missing = name;
  return !missing || CannotFind(missing);
}

static bool HasExtension(const char *name) { return VYR_GL_ExtensionSupported(name); }
static bool IsHidden(const char *name) {
  // Only a hint that begins with 0 hides an extension; one that is unset, empty or anything else
  // leaves it in use.
  const char *hint = VYR_GetHint(name);
  return hint && *hint == '0';
}

namespace {
struct Version {
  int major = 0, minor = 0;
  // Reads the leading numbers of GL's version text: "3.10.2 build" gives major 3 and minor 10, as
  // atoi stops at the first character that is no digit. Null, a text without a point, or one that
  // begins with letters gives major 0, which counts as older than any version asked for here.
  explicit Version(const char *text) {
    const char *point = text ? strchr(text, '.') : nullptr;
    if (point) major = atoi(text), minor = atoi(point + 1);
  }
  bool IsAtLeast(int a, int b) const { return major > a || (major == a && minor >= b); }
};
}  // namespace

static void ChooseTextureKind(VYR_Renderer *renderer, const Version &version) {
  GL_RenderData *data = GL_DataOf(renderer);
  constexpr char kAnySize[] = "GL_ARB_texture_non_power_of_two";
  unsigned limit = GL_MAX_TEXTURE_SIZE;
  data->textype = GL_TEXTURE_2D;
  // Textures of any size are part of OpenGL from 2.0 on, and an extension before that. The hint
  // overrules both, which makes the paths below reachable on newer versions too.
  data->GL_ARB_texture_non_power_of_two_supported =
      !IsHidden(kAnySize) && (version.major >= 2 || HasExtension(kAnySize));
  renderer->npot_texture_wrap_unsupported = !data->GL_ARB_texture_non_power_of_two_supported;
  if (renderer->npot_texture_wrap_unsupported &&
      (HasExtension("GL_ARB_texture_rectangle") || HasExtension("GL_EXT_texture_rectangle"))) {
    // Rectangle textures take any size but can't repeat, so wrapping is ruled out altogether and
    // not just for odd sizes. They also have a size limit of their own. Without this extension the
    // kind stays GL_TEXTURE_2D.
    data->textype = GL_TEXTURE_RECTANGLE;
    data->GL_ARB_texture_rectangle_supported = renderer->texture_wrap_unsupported = true;
    limit = GL_MAX_RECTANGLE_TEXTURE_SIZE;
  }
  int size = 0;
  data->glGetIntegerv(limit, &size);
  VYR_SetNumberProperty(VYR_GetRendererProperties(renderer), VYR_PROP_RENDERER_MAX_TEXTURE_SIZE, size);
  // AddTextureFormats depends on this count: palettes and NV12/NV21 need two units, YUV needs
  // three.
  if (HasExtension("GL_ARB_multitexture") && FindGLFunction("glActiveTextureARB", data->glActiveTextureARB))
    data->glGetIntegerv(GL_MAX_TEXTURE_UNITS, &data->num_texture_units);
}

static void Tell(const char *missing) {
  VYR_LogInfo(VYR_LOG_CATEGORY_RENDER, "%s", missing);
  if (DebugTraceEnabled()) VYR_SYS_DebugTrace("GL_CreateRenderer", "%s", missing);
}

template <size_t count>
static bool AddFormats(VYR_Renderer *renderer, const VYR_PixelFormat (&formats)[count]) {
  // Stops at the first format that can't be added; those before it stay added.
  for (VYR_PixelFormat format : formats)
    if (!VYR_AddSupportedTextureFormat(renderer, format)) return false;
  return true;
}

// A missing shader or too few texture units is only logged, and the renderer goes on without those
// formats. False means that adding a format failed, and that ends the start of the renderer.
static bool AddTextureFormats(VYR_Renderer *renderer, bool bgra) {
  GL_RenderData *data = GL_DataOf(renderer);
  const GL_ShaderContext *shaders = data->shaders;
  auto has = [shaders](GLShader shader) { return GL_HasShader(shaders, shader); };
  if (bgra && !VYR_AddSupportedTextureFormat(renderer, VYR_PIXELFORMAT_BGRA8888)) return false;
  if (!VYR_AddSupportedTextureFormat(renderer, VYR_PIXELFORMAT_RGBA8888)) return false;
  if (bgra && !VYR_AddSupportedTextureFormat(renderer, VYR_PIXELFORMAT_ARGB8888)) return false;
  if (!AddFormats(renderer, {VYR_PIXELFORMAT_ABGR8888, VYR_PIXELFORMAT_RGB565})) return false;
  if (!has(kRGBShader)) {
    Tell("OpenGL RGB shaders not supported");
  } else if (bgra ? !AddFormats(renderer, {VYR_PIXELFORMAT_BGRX8888, VYR_PIXELFORMAT_RGBX8888, VYR_PIXELFORMAT_XRGB8888,
                                           VYR_PIXELFORMAT_XBGR8888})
                  : !AddFormats(renderer, {VYR_PIXELFORMAT_RGBX8888, VYR_PIXELFORMAT_XBGR8888})) {
    return false;
  }
  // No format hangs on this, only a scale mode, and it takes both programs, with and without
  // alpha.
  data->pixelart_supported = has(kRGBPixelArtShader) && has(kRGBAPixelArtShader);
  if (!data->pixelart_supported) Tell("OpenGL PIXELART shaders not supported");
  if (!has(kPaletteShader) || data->num_texture_units < 2)
    Tell("OpenGL palette shaders not supported");
  else if (!VYR_AddSupportedTextureFormat(renderer, VYR_PIXELFORMAT_INDEX8))
    return false;
  // Y, U and V are three separate planes, one texture unit for each. NV12 and NV21 keep U and V
  // together in one plane, so two units do for them.
  if (!has(kYUVShader) || data->num_texture_units < 3)
    Tell("OpenGL YUV not supported");
  else if (!AddFormats(renderer, {VYR_PIXELFORMAT_YV12, VYR_PIXELFORMAT_IYUV}))
    return false;
  if (has(kNV12Shader) && has(kNV21Shader) && data->num_texture_units >= 2)
    return AddFormats(renderer, {VYR_PIXELFORMAT_NV12, VYR_PIXELFORMAT_NV21});
  VYR_LogInfo(VYR_LOG_CATEGORY_RENDER, "OpenGL NV12/NV21 not supported");
  return true;
}

static bool FindFramebufferFunctions(GL_RenderData *data) {
  // Render targets are not optional here: if this fails, StartOnWindow fails and no renderer is
  // made.
  if (!HasExtension("GL_EXT_framebuffer_object"))
    return VYR_SetError("Can't create render targets, GL_EXT_framebuffer_object not available");
  const char *missing = nullptr;
  FOR_EACH_GL_FRAMEBUFFER_FUNCTION(FIND)
  return !missing || CannotFind(missing);
}

static void SetFirstState(GL_RenderData *data, const Version &version) {
  // GL knows this switch only from 3.0 on or with one of the extensions; elsewhere disabling it
  // would itself raise GL_INVALID_ENUM. It is turned off so that colours are written without
  // conversion to sRGB.
  if (version.major >= 3 || HasExtension("GL_EXT_framebuffer_sRGB") || HasExtension("GL_ARB_framebuffer_sRGB"))
    data->glDisable(GL_FRAMEBUFFER_SRGB);
  data->glMatrixMode(GL_MODELVIEW);
  data->glLoadIdentity();
  // The casts give the list one element type, since textype is unsigned. Disabling textype starts
  // the renderer with texturing off.
  for (unsigned feature : {unsigned(GL_DEPTH_TEST), unsigned(GL_CULL_FACE), unsigned(GL_SCISSOR_TEST), data->textype})
    data->glDisable(feature);
  data->glClearColor(1, 1, 1, 1);
  data->glColor4f(1, 1, 1, 1);
  // Must match the two calls above: the driver compares with this record and sends GL only
  // changes.
  data->state.color = data->state.clear_color = {1, 1, 1, 1};
}

// On failure it leaves everything where it is; GL_CreateRenderer then calls DestroyRenderer, which
// finds the data through renderer->internal. That is why it is set right after the allocation.
static bool StartOnWindow(VYR_Renderer *renderer) {
  auto *data = AllocateRecord<GL_RenderData>();
  if (!data) return false;
  renderer->internal = data;
  renderer->ops = kOperations;
  GL_InvalidateCachedState(renderer);
  VYR_GL_SetAttribute(VYR_GL_ATTRIBUTE_22, 0);
  data->context = VYR_GL_CreateContext(renderer->window);
  // The order matters: functions are looked up in the current context, and the steps below call GL
  // through them.
  if (!data->context || !VYR_GL_MakeCurrent(renderer->window, data->context) || !FindFunctions(data)) return false;
  ListenForMessages(renderer);
  const Version version(data->glGetString(GL_VERSION));
  ChooseTextureKind(renderer, version);
  const bool bgra = !IsHidden("GL_EXT_bgra") && (version.IsAtLeast(1, 2) || HasExtension("GL_EXT_bgra"));
  if (bgra && DebugTraceEnabled()) VYR_SYS_DebugTrace("GL_CreateRenderer", "OpenGL VYR_PIXELFORMAT_BGRA32 supported");
  // Has to follow ChooseTextureKind, which decides whether the programs sample rectangle textures,
  // and come before AddTextureFormats, which asks what programs there are.
  data->shaders = GL_CreateShaderContext(data->GL_ARB_texture_rectangle_supported);
  VYR_LogInfo(VYR_LOG_CATEGORY_RENDER, "OpenGL shaders: %s", data->shaders ? "ENABLED" : "DISABLED");
  if (!AddTextureFormats(renderer, bgra) || !FindFramebufferFunctions(data)) return false;
  SetFirstState(data, version);
  return true;
}

namespace {
// The window as it was, unless all goes well: it is made anew for OpenGL 2.1 if it isn't already.
class WindowChange {
 public:
  explicit WindowChange(VYR_Window *window) : window_(window), flags_(VYR_GetWindowFlags(window)) {}

  bool Apply() {
    for (size_t i = 0; i < std::size(kAttributes); ++i)
      if (!VYR_GL_GetAttribute(kAttributes[i], &former_[i])) return false;
    // The values lie in the order of kAttributes: profile, major, minor. A window that already
    // fits is left alone, and changed_ stays false so that Undo does nothing.
    if (flags_ & VYR_WINDOW_OPENGL && former_[0] != 4 && former_[1] == 2 && former_[2] == 1) return true;
    // Set before the first change, so that Undo also restores the attributes and the window when
    // reconfiguring fails.
    changed_ = true;
    constexpr int kWanted[] = {0, 2, 1};
    SetAttributes(kWanted);
    constexpr VYR_WindowFlags kOthers = VYR_WINDOW_OPENGL | VYR_WINDOW_VULKAN | VYR_WINDOW_METAL;
    return VYR_ReconfigureWindow(window_, (flags_ & ~kOthers) | VYR_WINDOW_OPENGL);
  }
  void Undo() {
    // The window may have been destroyed since Apply, and then there is nothing to restore.
    if (!changed_ || !VYR_ObjectValid(window_, VYR_OBJECT_WINDOW)) return;
    ErrorKeeper error;
    // Attributes come first, as in Apply, because the window is made anew under those in force.
    SetAttributes(former_);
    VYR_RecreateWindow(window_, flags_);
  }

 private:
  static constexpr VYR_GLAttr kAttributes[] = {VYR_GL_CONTEXT_PROFILE_MASK, VYR_GL_CONTEXT_MAJOR_VERSION,
                                               VYR_GL_CONTEXT_MINOR_VERSION};
  static void SetAttributes(const int *values) {
    for (size_t i = 0; i < std::size(kAttributes); ++i) VYR_GL_SetAttribute(kAttributes[i], values[i]);
  }

  VYR_Window *window_;
  VYR_WindowFlags flags_;
  int former_[3] = {};
  bool changed_ = false;
};
}  // namespace

static bool GL_CreateRenderer(VYR_Renderer *renderer, VYR_Window *window, VYR_PropertiesID properties) {
  VYR_SetupRendererColorspace(renderer, properties);
  // Checked before the window is touched, so this failure needs no undoing.
  if (renderer->output_colorspace != VYR_COLORSPACE_SRGB) return VYR_SetError("Unsupported output colorspace");
  VYR_SyncWindow(window);
  if (!VYR_ObjectValid(window, VYR_OBJECT_WINDOW)) return VYR_SetError("Invalid window");  // a watcher destroyed it
  WindowChange change(window);
  // StartOnWindow runs only if the window could be prepared; a failure of either leads to the same
  // clean-up.
  if (change.Apply() && StartOnWindow(renderer)) return true;
  {
    ErrorKeeper error;
    DestroyRenderer(renderer);  // before its window changes again
  }
  change.Undo();
  return false;
}

const VYR_RenderDriver GL_RenderDriver = {GL_CreateRenderer, "opengl"};
