// cybergraphics.library: arrays of pixels into a rastport. Any thread.
//
// Numbers are taken as 16 bits without a sign, rows are source_modulo bytes apart, and what lies outside of the
// rastport is left out.
#pragma once
#include <proto/graphics.h>

inline namespace morphos {

enum : uint8_t { RECTFMT_ARGB = 2 };  // host words 0xAARRGGBB

#pragma GCC visibility push(default)

// Both return the number of pixels written.
uint32_t WritePixelArray(const void *source, uint16_t source_x, uint16_t source_y, uint16_t source_modulo,
                         RastPort *port, uint16_t x, uint16_t y, uint16_t width, uint16_t height, uint8_t format);
uint32_t ScalePixelArray(const void *source, uint16_t source_width, uint16_t source_height, uint16_t source_modulo,
                         RastPort *port, uint16_t x, uint16_t y, uint16_t width, uint16_t height, uint8_t format);
uint32_t FillPixelArray(RastPort *port, uint16_t x, uint16_t y, uint16_t width, uint16_t height, uint32_t argb);

#pragma GCC visibility pop
}  // namespace morphos
