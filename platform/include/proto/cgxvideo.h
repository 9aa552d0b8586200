// cgxvideo.library: video layers, pictures that the display itself stretches over a part of a window. Any thread, but
// one at a time for each layer.
#pragma once
#include <proto/intuition.h>

inline namespace morphos {

struct VLayer;

enum : uint32_t {
  VSRC_YCbCr16 = 1,   // 4:2:2, the bytes Y0 Cb Y1 Cr for two pixels
  VSRC_RGB16 = 3,     // 5, 6 and 5 bits, the low byte first
  VSRC_YCbCr420 = 4,  // the rows of Y are VOA_Modulo / 2 apart; Cb follows, then Cr, both VOA_Modulo / 4 apart
};

enum : uint32_t {
  // When a layer is attached, and later: how far it stays from the borders of the window. The right and the bottom ones
  // lead to its last pixel, so there is -1 for one that ends at a border.
  VOA_LeftIndent = 0x88000001,
  VOA_RightIndent = 0x88000002,
  VOA_TopIndent = 0x88000003,
  VOA_BottomIndent = 0x88000004,
  // When it is made.
  VOA_SourceFormat = 0x88000005,
  VOA_SourceWidth = 0x88000006,
  VOA_SourceHeight = 0x88000007,
  VOA_Error = 0x88000008,         // where to put a reason, uint32_t
  VOA_UseColorKey = 0x88000009,   // it is seen only where the window has that colour
  VOA_Filter = 0x8800000C,        // smooth when stretched
  VOA_DoubleBuffer = 0x8800000D,  // what is written is seen after SwapVLayerBuffers; else when it is unlocked
  // To read.
  VOA_BaseAddress = 0x88000030,  // these two while it is locked
  VOA_ColorKey = 0x88000032,     // 0x00RRGGBB
  VOA_Width = 0x88000036,
  VOA_Height = 0x88000037,
  VOA_Modulo = 0x88000038,
};

enum : uint32_t { VERR_NO_VIDEO = 1, VERR_NO_FORMAT, VERR_TOO_LARGE, VERR_NO_MEMORY, VERR_FAILED };

// What a screen's display can do; 0 is not known.
enum : uint32_t {
  VSCR_Features = 0x800A5001,
  VSCR_Formats = 0x800A5002,   // bit 0 YCbCr16, bit 2 RGB16, bit 3 YCbCr420
  VSCR_MaxWidth = 0x800A5003,  // of a source
};
enum : uint32_t { VFEATURE_LAYERS = 0x1, VFEATURE_DOUBLE_BUFFER = 0x2, VFEATURE_COLOR_KEY = 0x8 };

#pragma GCC visibility push(default)

VLayer *CreateVLayerHandleTagList(Screen *screen, const TagItem *tags);  // or null
void DeleteVLayerHandle(VLayer *layer);
// 0 when the layer now lies over the window. Detach it before the window closes.
uint32_t AttachVLayerTagList(VLayer *layer, Window *window, const TagItem *tags);
void DetachVLayer(VLayer *layer);
bool LockVLayer(VLayer *layer);
void UnlockVLayer(VLayer *layer);
uintptr_t GetVLayerAttr(VLayer *layer, uint32_t attribute);
void SetVLayerAttrTagList(VLayer *layer, const TagItem *tags);
void SwapVLayerBuffers(VLayer *layer);                            // vector -96
uint32_t GetVideoScreenAttr(Screen *screen, uint32_t attribute);  // vector -108, from version 50 on

#pragma GCC visibility pop
}  // namespace morphos
