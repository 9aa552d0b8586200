// The fast loops between video samples and RGB, compared with the plain ones, which do what is too short for them.
#include "pixels/yuv/rgb_rows.h"

#include <gtest/gtest.h>

#include <vector>

static const YUVConversionType kTypes[] = {kBT601Full, kBT601Limited, kBT709Full, kBT709Limited, kBT2020Full};

// Whole numbers stand in for floats, except where a sum ends in exactly a half.
TEST(YUVRows, WeighColoursAsFloatsDo) {
  std::vector<uint32_t> pixels;
  // The multiplication repeats the lowest byte in the top one, so 0x010203 becomes 0x03010203, and
  // the byte that is no colour varies too. Steps of 37 give about 450000 colours.
  for (uint32_t color = 0; color < 1 << 24; color += 37) pixels.push_back(color * 0x01000001u);
  std::vector<uint8_t> fast(pixels.size()), plain(pixels.size());
  for (YUVConversionType type : kTypes) {
    for (Sample sample : {Sample::kY, Sample::kU, Sample::kV}) {
      RGBRowToSamples(pixels.data(), fast.data(), int(pixels.size()), sample, type);
      for (size_t i = 0; i < pixels.size(); ++i) RGBRowToSamples(&pixels[i], &plain[i], 1, sample, type);
      EXPECT_EQ(fast, plain) << type << " " << int(sample);
    }
  }
}

TEST(YUVRows, BecomePixelsFromLinesAndFromPairs) {
  // The odd width leaves a tail behind 256 pixels and a last pixel without a partner, for which
  // kHalf has one sample more: 132 for 263.
  constexpr int kWidth = 256 + 7, kHalf = kWidth / 2 + 1;
  uint8_t y[kWidth], u[kHalf], v[kHalf], pairs[2 * kHalf], swapped[2 * kHalf];
  for (int round = 0; round < 64; ++round) {
    for (int i = 0; i < kWidth; ++i) y[i] = uint8_t(i + round);
    for (int i = 0; i < kHalf; ++i) {
      // Every third u and every fifth v is an extreme, 0 or 255, to reach the clamping. The others
      // drift with the round.
      pairs[2 * i] = swapped[2 * i + 1] = u[i] = uint8_t(i % 3 ? round * 4 + i : 255 * (i & 1));
      pairs[2 * i + 1] = swapped[2 * i] = v[i] = uint8_t(i % 5 ? round * 11 - i : 255 * (i & 1));
    }
    for (YUVConversionType type : kTypes) {
      for (PixelOrder order : {PixelOrder::kARGB, PixelOrder::kABGR, PixelOrder::kRGBA, PixelOrder::kBGRA}) {
        std::vector<uint32_t> plain(kWidth), lines(kWidth), uv(kWidth), vu(kWidth);
        // Neighbours share their chroma: pixels 4 and 5 both use sample 2.
        for (int i = 0; i < kWidth; ++i) YUVRowToRGB(y + i, u + i / 2, v + i / 2, 1, &plain[size_t(i)], 1, order, type);
        YUVRowToRGB(y, u, v, 1, lines.data(), kWidth, order, type);
        YUVRowToRGB(y, pairs, pairs + 1, 2, uv.data(), kWidth, order, type);
        // With v stored first, only the two start pointers change places; the step stays 2.
        YUVRowToRGB(y, swapped + 1, swapped, 2, vu.data(), kWidth, order, type);
        ASSERT_EQ(lines, plain);
        ASSERT_EQ(uv, plain);
        ASSERT_EQ(vu, plain);
      }
    }
  }
}

TEST(YUVRows, ShareTheMeanOfFourPixels) {
  uint32_t first[67], second[67], fast[34], plain[34];
  for (uint32_t i = 0; i < 67; ++i) first[i] = i * 0x9E3779B1u, second[i] = ~(i * 0x85EBCA6Bu);
  HalveRGBRows(first, second, fast, 67);
  // The 67th column has no neighbour, so the last call gets a width of 1.
  for (int i = 0; i < 34; ++i) HalveRGBRows(first + 2 * i, second + 2 * i, plain + i, i == 33 ? 1 : 2);
  // The top byte is left out, and only the colours have to agree.
  for (int i = 0; i < 34; ++i) EXPECT_EQ(fast[i] & 0xFFFFFF, plain[i] & 0xFFFFFF) << i;
}
