/* Blend modes of your own, for renderers that can do them. */
#ifndef VYR_BLEND_MODE_H
#define VYR_BLEND_MODE_H
#include <stdint.h>
#include <vyr3/surface.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef enum VYR_BlendFactor {
  VYR_BLENDFACTOR_ZERO = 1,
  VYR_BLENDFACTOR_ONE,
  VYR_BLENDFACTOR_SRC_COLOR,
  VYR_BLENDFACTOR_ONE_MINUS_SRC_COLOR,
  VYR_BLENDFACTOR_SRC_ALPHA,
  VYR_BLENDFACTOR_ONE_MINUS_SRC_ALPHA,
  VYR_BLENDFACTOR_DST_COLOR,
  VYR_BLENDFACTOR_ONE_MINUS_DST_COLOR,
  VYR_BLENDFACTOR_DST_ALPHA,
  VYR_BLENDFACTOR_ONE_MINUS_DST_ALPHA
} VYR_BlendFactor;

typedef enum VYR_BlendOperation {
  VYR_BLENDOPERATION_ADD = 1,      /* source + destination */
  VYR_BLENDOPERATION_SUBTRACT,     /* source - destination */
  VYR_BLENDOPERATION_REV_SUBTRACT, /* destination - source */
  VYR_BLENDOPERATION_MINIMUM,
  VYR_BLENDOPERATION_MAXIMUM
} VYR_BlendOperation;

/* Other names of the modes in <vyr3/surface.h>. */
#define VYR_BLENDMODE_NONE VYR_BLEND_NONE
#define VYR_BLENDMODE_BLEND VYR_BLEND_ALPHA
#define VYR_BLENDMODE_ADD VYR_BLEND_ADD
#define VYR_BLENDMODE_MOD VYR_BLEND_MODULATE
#define VYR_BLENDMODE_MUL VYR_BLEND_MULTIPLY
#define VYR_BLENDMODE_BLEND_PREMULTIPLIED VYR_BLEND_ALPHA_PREMULTIPLIED
#define VYR_BLENDMODE_ADD_PREMULTIPLIED VYR_BLEND_ADD_PREMULTIPLIED
#define VYR_BLENDMODE_INVALID VYR_BLEND_INVALID

/* A mode from its parts; the named one, when there is one. */
VYR_BlendMode VYR_ComposeCustomBlendMode(VYR_BlendFactor source_color, VYR_BlendFactor destination_color,
                                         VYR_BlendOperation color_operation, VYR_BlendFactor source_alpha,
                                         VYR_BlendFactor destination_alpha, VYR_BlendOperation alpha_operation);

#ifdef __cplusplus
}
#endif
#endif
