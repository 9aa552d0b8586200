/* What a program's start-up code hands to the library. VYR_main.h and the link library call these. */
#ifndef VYR_FRAME_H
#define VYR_FRAME_H
#include <vyr3/init.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Where to keep the current OpenGL context and the TinyGL base up to date; the first call wins. */
void VYR_LibSetGLLinkage(void **context, void **tinygl, VYR_ContextSetup setup);

/* Called when the library wants to end the program. */
void VYR_LibSetExitHook(VYR_ExitHook hook);

#ifdef __cplusplus
}
#endif
#endif
