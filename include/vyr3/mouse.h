/* The mouse. On the thread that takes the events. */
#ifndef VYR_MOUSE_H
#define VYR_MOUSE_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/window.h>
#ifdef __cplusplus
extern "C" {
#endif

/* A mouse. Outside relative mode, events name the system's pointer instead. */
typedef uint32_t VYR_MouseID;
#define VYR_MOUSEID_GLOBAL ((VYR_MouseID)0)
#define VYR_MOUSEID_TOUCH ((VYR_MouseID)0xFFFFFFFFu) /* fingers that act as a mouse */
#define VYR_MOUSEID_PEN ((VYR_MouseID)0xFFFFFFFEu)

/* Buttons, and their bits in the state. */
#define VYR_BUTTON_LEFT 1
#define VYR_BUTTON_MIDDLE 2
#define VYR_BUTTON_RIGHT 3
#define VYR_BUTTON_X1 4
#define VYR_BUTTON_X2 5
#define VYR_BUTTON_MASK(button) (1u << ((button)-1))

/* Changes how far the mouse moved, in relative mode. */
typedef void (*VYR_MouseTransform)(void *userdata, uint64_t timestamp, VYR_Window *window, VYR_MouseID mouse, float *x,
                                   float *y);

/* The mice that the system tells apart, then 0, in an array to free with VYR_FreeMemory. NULL with an error. */
bool VYR_HasMouse(void);
VYR_MouseID *VYR_GetMice(int *count);
const char *VYR_GetMouseNameForID(VYR_MouseID id);

/* The window under the pointer, or NULL. */
VYR_Window *VYR_GetMouseFocus(void);

/* The pressed buttons, and the place in the window under the pointer, or on the desktop. x and y may be NULL. */
uint32_t VYR_GetMouseState(float *x, float *y);
uint32_t VYR_GetGlobalMouseState(float *x, float *y);

/* The same with how far the mouse moved since the last call. */
uint32_t VYR_GetRelativeMouseState(float *x, float *y);

/* Move the pointer; window NULL: the one under it. */
void VYR_WarpMouseInWindow(VYR_Window *window, float x, float y);
bool VYR_WarpMouseGlobal(float x, float y);

/* Lets the focus window see the mouse everywhere. It does so by itself while a button is down. */
bool VYR_CaptureMouse(bool enabled);

/* callback NULL: none. Not while relative mode is on. */
bool VYR_SetMouseTransform(VYR_MouseTransform callback, void *userdata);

#ifdef __cplusplus
}
#endif
#endif
