// graphics.library: bitmaps, drawing into them, the display's modes and its beat. Any thread.
#pragma once
#include <cstdint>
#include <proto/tags.h>

inline namespace morphos {

struct Rectangle {
  int16_t MinX, MinY, MaxX, MaxY;  // all inside
};

// Pixels are host words 0xAARRGGBB, whatever depth was asked for.
struct BitMap {
  uint32_t BytesPerRow;
  uint16_t Width, Rows;
  uint8_t Depth;
  uint32_t *Pixels;
  void *Source;  // the system's; null for a bitmap that has its pixels itself
};
enum : uint32_t {
  BMF_CLEAR = 0x01,
  BMF_DISPLAYABLE = 0x02,
  BMF_MINPLANES = 0x10,
  BMF_SPECIALFMT = 0x80,  // the pixel format is in the top byte
};
enum : uint32_t { PIXFMT_ARGB32 = 11 };
enum : uint32_t { BMA_HEIGHT = 0, BMA_DEPTH = 4, BMA_WIDTH = 8 };

// Where one draws. That of a window begins at the window's outer left top, so its borders are inside.
struct RastPort {
  struct BitMap *BitMap;
  uint32_t Foreground;  // RPTAG_FgColor
  void *Layer;          // the system's; null for a bitmap of one's own
};
enum : uint32_t {
  RPTAG_PenMode = 0x80000080,  // 0: colours instead of pens
  RPTAG_FgColor = 0x80000081,  // 0xAARRGGBB
};

struct ViewPort {
  int16_t DWidth, DHeight;
};

struct DisplayInfo;  // of one mode
struct DimensionInfo {
  Rectangle Nominal;
  uint16_t MaxDepth;
};
struct MonitorInfo {
  uint16_t TotalRows, TotalColorClocks;  // of one picture, with what the eye doesn't see; 280 ns a clock
};
enum : uint32_t { DTAG_DIMS = 0x80001000, DTAG_MNTR = 0x80002000 };
enum : uint32_t { INVALID_ID = 0xFFFFFFFF };

#pragma GCC visibility push(default)

// Null without memory. The friend may be null.
BitMap *AllocBitMap(uint32_t width, uint32_t height, uint32_t depth, uint32_t flags, const BitMap *friend_bitmap);
void FreeBitMap(BitMap *bitmap);  // null is ignored
uint32_t GetBitMapAttr(const BitMap *bitmap, uint32_t attribute);

void InitRastPort(RastPort *port);
void SetRPAttrsA(RastPort *port, const TagItem *tags);
void RectFill(RastPort *port, int left, int top, int right, int bottom);  // both corners inside
// Only minterm 0xC0, a plain copy.
void BltBitMapRastPort(const BitMap *source, int source_x, int source_y, RastPort *port, int x, int y, int width,
                       int height, uint32_t minterm);

DisplayInfo *FindDisplayInfo(uint32_t mode_id);  // null for an unknown mode
// Fills data with the record that the tag names, of the handle or else of the mode. Returns its size, or 0.
uint32_t GetDisplayInfoData(DisplayInfo *handle, void *data, uint32_t size, uint32_t tag, uint32_t mode_id);

void WaitTOF();                       // until the next picture begins
void WaitBOVP(const ViewPort *port);  // until the beam has passed the port

#pragma GCC visibility pop
}  // namespace morphos
