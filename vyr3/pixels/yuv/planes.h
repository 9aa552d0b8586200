// How a video frame lies in memory: where its samples are, and how far apart. Any thread.
#pragma once
#include <cstring>

#include "yuv.h"

struct YUVPlanes {
  uint8_t *y, *u, *v;
  int y_stride, uv_stride;
  int y_step, uv_step;  // bytes from one sample to the next
  bool packed;          // each row has chroma of its own; else two rows share it

  int ChromaRow(int row) const { return packed ? row : row / 2; }
};

// False with an error for other formats.
bool DescribeYUV(int width, int height, VYR_PixelFormat format, const void *pixels, int pitch, YUVPlanes *planes);

// A picture of 4 bytes a pixel; free it with VYR_FreeMemory. Null with an error.
uint8_t *AllocateFrame(int width, int height);

// Samples that lie step bytes apart to a line of their own, and back.
inline void GatherSamples(const uint8_t *from, int step, uint8_t *line, int count) {
  if (step == 1)
    memcpy(line, from, size_t(count));
  else if (step == 2)
    for (int i = 0; i < count; ++i) line[i] = from[2 * i];
  else
    for (int i = 0; i < count; ++i) line[i] = from[4 * i];
}
inline void ScatterSamples(const uint8_t *line, uint8_t *to, int step, int count) {
  if (step == 1)
    memcpy(to, line, size_t(count));
  else
    for (int i = 0; i < count; ++i) to[step * i] = line[i];
}

// Writes the chroma that goes with a row.
inline void WriteChroma(const YUVPlanes &to, int row, const uint8_t *__restrict u, const uint8_t *__restrict v,
                        int count) {
  ptrdiff_t offset = ptrdiff_t(to.ChromaRow(row)) * to.uv_stride;
  if (to.uv_step != 2) {
    ScatterSamples(u, to.u + offset, to.uv_step, count);
    ScatterSamples(v, to.v + offset, to.uv_step, count);
    return;
  }
  bool u_first = to.u < to.v;
  const uint8_t *first = u_first ? u : v, *second = u_first ? v : u;
  uint8_t *__restrict pairs = (u_first ? to.u : to.v) + offset;
  for (int i = 0; i < count; ++i) pairs[2 * i] = first[i], pairs[2 * i + 1] = second[i];
}

// Which factors a colour space asks for. False with an error when there are none.
enum YUVConversionType { kBT601Full, kBT601Limited, kBT709Full, kBT709Limited, kBT2020Full };
bool VYR_GetYUVConversionType(VYR_PixelFormat format, VYR_Colorspace colorspace, int height, YUVConversionType *type);
