// tinygl.library: OpenGL contexts that draw into a bitmap or on a screen. A context belongs to one task at a time.
#pragma once
#include <proto/exec.h>
#include <proto/intuition.h>

inline namespace morphos {

struct GLContext;
using GLFunction = void();

// What a context draws into: one of these two.
enum : uint32_t {
  GLA_Screen = 0x80000001,  // over all windows on it
  GLA_BitMap = 0x80000003,
  GLA_Stencil = 0x80000004,  // TRUE: with stencil bits beside the depth
};

#pragma GCC visibility push(default)

GLContext *GLInit();  // null without memory
void GLClose(GLContext *context);
bool GLAInitializeContext(GLContext *context, const TagItem *tags);  // false: it can't draw there
void GLADestroyContext(GLContext *context);    // lets go of where it draws; the context itself stays
void GLASetSync(GLContext *context, bool on);  // on a screen: each swap waits for the display
// What is drawn so far appears on the screen, or can be copied from the bitmap until the context draws again.
void GLASwapBuffers(GLContext *context);

// Calls of OpenGL on this context, current or not.
void GLClearColor(GLContext *context, float red, float green, float blue, float alpha);
void GLClear(GLContext *context, uint32_t mask);

// For programs made for an older interface: level 1, and those from 2 on.
void GLSetFirstInterface(GLContext *context, int reserved);
void GLSetInterface(GLContext *context, int level);

// A function of OpenGL, or null. It works on the context that the variable holds: programs that change the variable
// tell the calling task so with GLUse, which is false when another task still uses the context.
GLFunction *GLGetProcAddress(GLContext **current, const char *name);
bool GLUse(GLContext *context);  // null: none

#pragma GCC visibility pop
}  // namespace morphos
