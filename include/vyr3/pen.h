/* Pens. Any thread. */
#ifndef VYR_PEN_H
#define VYR_PEN_H
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

/* A pen; 0 is none. */
typedef uint32_t VYR_PenID;

/* Bits of pen_state in the events of pens. */
#define VYR_PEN_INPUT_DOWN 0x1u
#define VYR_PEN_INPUT_BUTTON(button) (1u << (button)) /* 1 to 5 */
#define VYR_PEN_INPUT_ERASER_TIP 0x40000000u
#define VYR_PEN_INPUT_IN_PROXIMITY 0x80000000u

/* What VYR_EVENT_PEN_AXIS tells of. */
typedef enum VYR_PenAxis {
  VYR_PEN_AXIS_PRESSURE,
  VYR_PEN_AXIS_XTILT,
  VYR_PEN_AXIS_YTILT,
  VYR_PEN_AXIS_DISTANCE,
  VYR_PEN_AXIS_ROTATION,
  VYR_PEN_AXIS_SLIDER,
  VYR_PEN_AXIS_TANGENTIAL_PRESSURE,
  VYR_PEN_AXIS_COUNT
} VYR_PenAxis;

/* What kind of pen it is, in the driver's numbers; -1 with an error. */
int VYR_GetPenDeviceType(VYR_PenID pen);

#ifdef __cplusplus
}
#endif
#endif
