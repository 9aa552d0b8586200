// The hand from outside on tinygl.library: a poorer OpenGL, and what programs make of it. The libraries never use it.
#pragma once
#include <proto/tinygl.h>

inline namespace morphos {
#pragma GCC visibility push(default)

// What contexts say of themselves, from the next one on. {} restores it.
struct OpenGLLimits {
  const char *version = nullptr;       // "1.5 Old"
  const char *hidden_extensions = "";  // "GL_ARB_fragment_shader GL_EXT_bgra"
  int texture_units = 0;               // 0: all
};
void LimitOpenGL(const OpenGLLimits &limits);

int CountDraws();        // how often arrays have been drawn so far
int CountScreenSwaps();  // and how often contexts have shown a picture straight on a screen: see OfferHardware3D

#pragma GCC visibility pop
}  // namespace morphos
