/* Metal: views to draw into windows with. No driver has it yet: the functions then fail with an error. */
#ifndef VYR_METAL_H
#define VYR_METAL_H
#include <vyr3/window.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef void *VYR_MetalView;

/* Adds a view to the window; one of another kind becomes a window for Metal. NULL with an error. Destroy the view
 * before its window. */
VYR_MetalView VYR_Metal_CreateView(VYR_Window *window);
void VYR_Metal_DestroyView(VYR_MetalView view);

/* The view's layer, which belongs to the view. NULL with an error. */
void *VYR_Metal_GetLayer(VYR_MetalView view);

#ifdef __cplusplus
}
#endif
#endif
