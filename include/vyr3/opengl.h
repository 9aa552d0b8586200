/* OpenGL: its library, and contexts to draw into windows with. The functions of OpenGL itself are looked up by name.
   Call these on the thread that started video. Each other thread may make a context current, draw with it and swap the
   window.

     VYR_Window *window = VYR_CreateWindow("Model", 640, 480, VYR_WINDOW_OPENGL | VYR_WINDOW_RESIZABLE);
     VYR_GLContext context = VYR_GL_CreateContext(window);
     void (*glClear)(unsigned) = (void (*)(unsigned))VYR_GL_GetProcAddress("glClear");
     ...
     VYR_GL_SwapWindow(window); */
#ifndef VYR_OPENGL_H
#define VYR_OPENGL_H
#include <stdbool.h>
#include <vyr3/thread.h>
#include <vyr3/window.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef void *VYR_GLContext;

/* Loads the OpenGL library (path NULL: the system's); false with an error. Loads are counted: each needs its unload.
   Windows made with VYR_WINDOW_OPENGL do so by themselves. */
bool VYR_GL_LoadLibrary(const char *path);
void VYR_GL_UnloadLibrary(void);

/* A function of OpenGL, or NULL with an error. Ask for those of extensions once a context is current. */
VYR_FunctionPointer VYR_GL_GetProcAddress(const char *name);

/* "GL_ARB_texture_rectangle". A hint of that name that begins with "0" hides the extension. */
bool VYR_GL_ExtensionSupported(const char *name);

/* Wishes for the next context. MorphOS makes all of them alike: ask afterwards what it has. */
typedef enum VYR_GLAttr {
  VYR_GL_RED_SIZE,
  VYR_GL_GREEN_SIZE,
  VYR_GL_BLUE_SIZE,
  VYR_GL_ALPHA_SIZE,
  VYR_GL_BUFFER_SIZE, /* all four together */
  VYR_GL_DOUBLEBUFFER,
  VYR_GL_DEPTH_SIZE,
  VYR_GL_STENCIL_SIZE,
  VYR_GL_ACCUM_RED_SIZE,
  VYR_GL_ACCUM_GREEN_SIZE,
  VYR_GL_ACCUM_BLUE_SIZE,
  VYR_GL_ACCUM_ALPHA_SIZE,
  VYR_GL_STEREO,
  VYR_GL_MULTISAMPLEBUFFERS,
  VYR_GL_MULTISAMPLESAMPLES,
  VYR_GL_ATTRIBUTE_15,
  VYR_GL_ATTRIBUTE_16,
  VYR_GL_CONTEXT_MAJOR_VERSION,
  VYR_GL_CONTEXT_MINOR_VERSION,
  VYR_GL_CONTEXT_FLAGS, /* 1: with messages for debugging */
  VYR_GL_CONTEXT_PROFILE_MASK,
  VYR_GL_ATTRIBUTE_21,
  VYR_GL_ATTRIBUTE_22,
  VYR_GL_CONTEXT_RELEASE_BEHAVIOR,
  VYR_GL_ATTRIBUTE_24,
  VYR_GL_ATTRIBUTE_25,
  VYR_GL_FLOATBUFFERS,
  VYR_GL_ATTRIBUTE_27
} VYR_GLAttr;
bool VYR_GL_SetAttribute(VYR_GLAttr attribute, int value);
void VYR_GL_ResetAttributes(void);
/* What the current context has, where it can be asked, else what was set. False with an error, and value is 0. */
bool VYR_GL_GetAttribute(VYR_GLAttr attribute, int *value);

/* A new context for a window made with VYR_WINDOW_OPENGL, current at once; NULL with an error. Contexts share no
   textures. A window takes the context that it shows along when it is destroyed. */
VYR_GLContext VYR_GL_CreateContext(VYR_Window *window);
bool VYR_GL_DestroyContext(VYR_GLContext context); /* false with an error when it is gone already */

/* Draws with the context on this thread from now on; NULL: with none. On the thread that started video, this also
   chooses which context the window shows. False with an error. */
bool VYR_GL_MakeCurrent(VYR_Window *window, VYR_GLContext context);
VYR_Window *VYR_GL_GetCurrentWindow(void);
VYR_GLContext VYR_GL_GetCurrentContext(void);

/* How many pictures of the display each swap waits for; 0: it doesn't wait. */
bool VYR_GL_SetSwapInterval(int interval);
bool VYR_GL_GetSwapInterval(int *interval);
/* Shows what was drawn; false with an error. The window must be current. */
bool VYR_GL_SwapWindow(VYR_Window *window);

/* There is no EGL here: the callbacks are never called, and the others return NULL with an error. */
typedef void *(*VYR_EGLAttribArrayCallback)(void *userdata);
typedef void *(*VYR_EGLIntArrayCallback)(void *userdata, void *display, void *config);
void VYR_EGL_SetAttributeCallbacks(VYR_EGLAttribArrayCallback platform, VYR_EGLIntArrayCallback surface,
                                   VYR_EGLIntArrayCallback context, void *userdata);
void *VYR_EGL_GetConfig(void);
void *VYR_EGL_GetContext(void);
void *VYR_EGL_GetDisplay(void);
void *VYR_EGL_GetSurface(VYR_Window *window);

#ifdef __cplusplus
}
#endif
#endif
