// Scaled copies of pixels, in parts: where each sample lies, and the loops that fetch them. Any thread.
#pragma once
#include "pixels/format_p.h"
#include "pixels/stretch_rows.h"
#include "pixels/surface_p.h"

StretchAxis VYR_StretchSetupAxis(int source_size, int destination_size, bool linear);
// Only the samples from first on.
StretchAxis PartOfAxis(const StretchAxis &axis, int first, int count);
// Leaves out the source pixels that no sample needs; returns how many before the first.
int TrimAxis(StretchAxis *axis, bool linear);

// Linear scaling works on bytes, so it takes four of them a pixel.
constexpr bool CanFilter(uint32_t format) { return IsPacked(format) && BytesOf(format) == 4 && !IsTenBit(format); }

// Scales rows of pixels. `rows.from` is where the whole area begins, `rows.to` where the first sample goes.
void StretchRows(const StretchedRows &rows, int bytes_per_pixel, const StretchAxis &columns, bool linear);

// True when a copy of the bytes is a copy of the picture.
bool SamePixels(const SurfaceRecord *a, const SurfaceRecord *b);

// Copies the samples of the source area that begins at (from_x, from_y) to (to_x, to_y). Both surfaces have one format;
// also, indexes below 8 bits may go to an 8-bit surface. The destination must not need a lock.
void StretchPixels(const SurfaceRecord *source, int from_x, int from_y, const StretchAxis &x, const StretchAxis &y,
                   SurfaceRecord *destination, int to_x, int to_y, bool linear);

// Scales source_rect to rect and draws the visible part, with all the settings of the source.
bool DrawScaled(VYR_Surface *source, const VYR_Rect &source_rect, VYR_Surface *destination, const VYR_Rect &rect,
                const VYR_Rect &visible, VYR_ScaleMode mode);
