/* Cursors: the picture of the pointer. On the thread that takes the events. */
#ifndef VYR_CURSOR_H
#define VYR_CURSOR_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/surface.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_Cursor VYR_Cursor;

typedef enum VYR_SystemCursor {
  VYR_SYSTEM_CURSOR_DEFAULT,
  VYR_SYSTEM_CURSOR_TEXT,
  VYR_SYSTEM_CURSOR_WAIT,
  VYR_SYSTEM_CURSOR_CROSSHAIR,
  VYR_SYSTEM_CURSOR_PROGRESS,
  VYR_SYSTEM_CURSOR_NWSE_RESIZE,
  VYR_SYSTEM_CURSOR_NESW_RESIZE,
  VYR_SYSTEM_CURSOR_EW_RESIZE,
  VYR_SYSTEM_CURSOR_NS_RESIZE,
  VYR_SYSTEM_CURSOR_MOVE,
  VYR_SYSTEM_CURSOR_NOT_ALLOWED,
  VYR_SYSTEM_CURSOR_POINTER,
  VYR_SYSTEM_CURSOR_NW_RESIZE,
  VYR_SYSTEM_CURSOR_N_RESIZE,
  VYR_SYSTEM_CURSOR_NE_RESIZE,
  VYR_SYSTEM_CURSOR_E_RESIZE,
  VYR_SYSTEM_CURSOR_SE_RESIZE,
  VYR_SYSTEM_CURSOR_S_RESIZE,
  VYR_SYSTEM_CURSOR_SW_RESIZE,
  VYR_SYSTEM_CURSOR_W_RESIZE
} VYR_SystemCursor;

/* One picture of an animated cursor; duration in milliseconds, 0: for ever. */
typedef struct VYR_CursorFrameInfo {
  VYR_Surface *surface;
  uint32_t duration;
} VYR_CursorFrameInfo;

/* A new cursor, or NULL with an error. The hot spot is the point that points. The surface's number properties
   "VYR.surface.hotspot.x" and ".y" win over it. The caller keeps the surface. */
VYR_Cursor *VYR_CreateColorCursor(VYR_Surface *surface, int hot_x, int hot_y);

/* From rows of bits, the first pixel highest: data 1 is black; data 0 is white where mask is 1, else transparent. */
VYR_Cursor *VYR_CreateCursor(const uint8_t *data, const uint8_t *mask, int w, int h, int hot_x, int hot_y);

/* All frames have the same size. */
VYR_Cursor *VYR_CreateAnimatedCursor(VYR_CursorFrameInfo *frames, int frame_count, int hot_x, int hot_y);
VYR_Cursor *VYR_CreateSystemCursor(VYR_SystemCursor id);

/* If it is shown, the default cursor takes its place. */
void VYR_DestroyCursor(VYR_Cursor *cursor);

/* NULL shows the current one again. */
bool VYR_SetCursor(VYR_Cursor *cursor);
VYR_Cursor *VYR_GetCursor(void);
VYR_Cursor *VYR_GetDefaultCursor(void);

bool VYR_ShowCursor(void);
bool VYR_HideCursor(void);
bool VYR_CursorVisible(void);

#ifdef __cplusplus
}
#endif
#endif
