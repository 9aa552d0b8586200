// A JPEG picture between its two halves: the decoder fills a plane of samples for each component, the picture puts them
// together. Any thread.
#pragma once
#include <cstdint>

#include "base/owner.h"

struct JPEGComponent {
  int id = 0, h = 1, v = 1, quantiser = 0, dc_table = 0, ac_table = 0, predictor = 0;
  int width = 0, height = 0;  // in samples
  int stride = 0;             // padded to whole blocks
  OwnedMemory<uint8_t> samples;
  OwnedMemory<int16_t> coefficients;  // progressive only

  int16_t *Block(int x, int y) const { return coefficients.Get() + 64 * (size_t(y) * (stride / 8) + x); }
  uint8_t *Samples(int x, int y) const { return samples.Get() + size_t(y) * 8 * stride + 8 * x; }
};

struct JPEGPicture {
  int width = 0, height = 0, count = 0;  // of components: 1, 3 or 4
  int h_max = 1, v_max = 1, adobe_transform = -1;
  bool jfif = false, named_rgb = false;
  JPEGComponent components[4];

  bool IsRGB() const { return named_rgb || (count == 3 && adobe_transform == 0 && !jfif); }

  bool WriteRGBA(uint8_t *pixels, int pitch) const;
  bool WriteNV12(uint8_t *pixels, int pitch) const;
};
