/* OpenGL: its library, and contexts to draw into windows with. */
#ifndef VYR_OPENGL_H
#define VYR_OPENGL_H
#include <stdbool.h>
#include <vyr3/window.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef void *VYR_GLContext;

/* Loads the OpenGL library (path NULL: the system's); false with an error. Loads are counted: each needs its unload. */
bool VYR_GL_LoadLibrary(const char *path);
void VYR_GL_UnloadLibrary(void);

/* Draws into the window from now on, on this thread. A NULL context: into none. False with an error. */
bool VYR_GL_MakeCurrent(VYR_Window *window, VYR_GLContext context);

#ifdef __cplusplus
}
#endif
#endif
