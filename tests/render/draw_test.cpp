// Drawing with the software driver: the whole scene, and what must hold for every line and triangle.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

#include "scene.h"

namespace {
struct Canvas {
  Canvas(int w, int h, VYR_PixelFormat format = VYR_PIXELFORMAT_XRGB8888)
      : surface(VYR_CreateSurface(w, h, format)), renderer(VYR_CreateSoftwareRenderer(surface)) {
    EXPECT_TRUE(renderer) << VYR_GetError();
  }
  ~Canvas() {
    VYR_DestroyRenderer(renderer);
    VYR_DestroySurface(surface);
  }
  void Clear() {
    VYR_SetRenderDrawColor(renderer, 0, 0, 0, 255);
    VYR_RenderClear(renderer);
  }
  uint32_t Pixel(int x, int y) {
    uint8_t r = 0, g = 0, b = 0, a = 0;
    VYR_ReadSurfacePixel(surface, x, y, &r, &g, &b, &a);
    return uint32_t(r) << 16 | g << 8 | b;
  }
  VYR_Surface *surface;
  VYR_Renderer *renderer;
};
}  // namespace

TEST(Drawing, SceneLooksAsItDid) {
  Canvas canvas(320, 200);
  DrawScene(canvas.renderer);
  const char *file = "render/files/scene.png";
  std::unique_ptr<VYR_Surface, void (*)(VYR_Surface *)> expected(VYR_LoadPNG(file), VYR_DestroySurface);
  ASSERT_TRUE(expected) << VYR_GetError();
  int different = 0;
  for (int y = 0; y < 200; ++y) {
    for (int x = 0; x < 320; ++x) {
      uint8_t r, g, b, a;
      VYR_ReadSurfacePixel(expected.get(), x, y, &r, &g, &b, &a);
      different += canvas.Pixel(x, y) != (uint32_t(r) << 16 | g << 8 | b);
    }
  }
  EXPECT_EQ(different, 0);
  if (different) VYR_SavePNG(canvas.surface, "T:scene.png");
}

// A fan of triangles around a point, added up: a gap would stay dark, a pixel drawn twice would be too bright.
TEST(Drawing, TrianglesShareTheirEdges) {
  Canvas canvas(64, 64);
  std::mt19937 random(1);
  for (bool textured : {false, true}) {
    VYR_Surface *white = VYR_CreateSurface(2, 2, VYR_PIXELFORMAT_ARGB8888);
    VYR_ClearSurface(white, 1, 1, 1, 1);
    VYR_Texture *texture = textured ? VYR_CreateTextureFromSurface(canvas.renderer, white) : nullptr;
    VYR_DestroySurface(white);
    if (texture) VYR_SetTextureBlendMode(texture, VYR_BLEND_ADD);
    for (int round = 0; round < 40; ++round) {
      canvas.Clear();
      VYR_SetRenderDrawBlendMode(canvas.renderer, VYR_BLEND_ADD);
      auto place = [&] { return float(random() % 630) / 10; };
      VYR_FColor color = {16 / 255.f, 16 / 255.f, 16 / 255.f, 1};
      VYR_Vertex corners[] = {{{place(), place()}, color, {}}, {{-1, -1}, color, {}}, {{65, -1}, color, {}},
                              {{65, 65}, color, {}}, {{-1, 65}, color, {}}};
      const int fan[] = {0, 1, 2, 0, 2, 3, 0, 3, 4, 0, 4, 1};
      ASSERT_TRUE(VYR_RenderGeometry(canvas.renderer, texture, corners, 5, fan, 12)) << VYR_GetError();
      VYR_FlushRenderer(canvas.renderer);
      for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 64; ++x) ASSERT_EQ(canvas.Pixel(x, y), 0x101010u) << x << "," << y << " round " << round;
    }
    VYR_DestroyTexture(texture);
  }
}

// Flat lines have one pixel a column, upright frames none twice.
TEST(Drawing, LinesDrawTheirCornersOnce) {
  Canvas canvas(64, 64);
  std::mt19937 random(2);
  for (int scale : {1, 2}) {
    VYR_SetRenderScale(canvas.renderer, float(scale), float(scale));
    for (int round = 0; round < 60; ++round) {
      canvas.Clear();
      VYR_SetRenderDrawColor(canvas.renderer, 16, 16, 16, 255);
      VYR_SetRenderDrawBlendMode(canvas.renderer, VYR_BLEND_ADD);
      std::vector<VYR_FPoint> line = {{0, 10}};
      while (line.back().x < 31) {
        float step = std::min(float(1 + random() % 6), 31 - line.back().x), rise = float(int(random() % 13) - 6);
        line.push_back({line.back().x + step, std::clamp(line.back().y + std::clamp(rise, -step, step), 0.0f, 20.0f)});
      }
      if (round % 2) std::reverse(line.begin(), line.end());
      ASSERT_TRUE(VYR_RenderLines(canvas.renderer, line.data(), int(line.size())));
      VYR_FRect frame = {3, 22, float(2 + round % 20), float(2 + round % 7)};
      ASSERT_TRUE(VYR_RenderRect(canvas.renderer, &frame));
      VYR_FlushRenderer(canvas.renderer);
      for (int x = 0; x < 32 * scale; ++x) {
        uint32_t sum = 0;
        for (int y = 0; y < 21 * scale; ++y) sum += canvas.Pixel(x, y);
        ASSERT_EQ(sum, 0x101010u * uint32_t(scale)) << "column " << x << " round " << round;
      }
      int lit = 0;
      for (int y = 21 * scale; y < 64; ++y) {
        for (int x = 0; x < 64; ++x) {
          ASSERT_LE(canvas.Pixel(x, y), 0x101010u) << x << "," << y << " round " << round;
          lit += canvas.Pixel(x, y) != 0;
        }
      }
      EXPECT_EQ(lit, 2 * int(frame.w + frame.h - 2) * scale * scale);
    }
  }
}

TEST(Drawing, LogicalSizeFillsTheOutputAsAsked) {
  Canvas canvas(800, 600);
  struct {
    int w, h, mode;
    VYR_FRect rect;
  } cases[] = {{320, 200, VYR_LOGICAL_PRESENTATION_LETTERBOX, {0, 50, 800, 500}},
               {320, 200, VYR_LOGICAL_PRESENTATION_OVERSCAN, {-80, 0, 960, 600}},
               {320, 200, VYR_LOGICAL_PRESENTATION_INTEGER_SCALE, {80, 100, 640, 400}},
               {1000, 700, VYR_LOGICAL_PRESENTATION_INTEGER_SCALE, {-100, -50, 1000, 700}},
               {400, 300, VYR_LOGICAL_PRESENTATION_LETTERBOX, {0, 0, 800, 600}},
               {320, 200, VYR_LOGICAL_PRESENTATION_STRETCH, {0, 0, 800, 600}},
               {0, 0, VYR_LOGICAL_PRESENTATION_LETTERBOX, {0, 0, 800, 600}},
               {7, 7, VYR_LOGICAL_PRESENTATION_DISABLED, {0, 0, 800, 600}}};
  for (auto &c : cases) {
    ASSERT_TRUE(VYR_SetRenderLogicalPresentation(canvas.renderer, c.w, c.h, VYR_LogicalPresentation(c.mode)));
    VYR_FRect rect;
    VYR_GetRenderLogicalPresentationRect(canvas.renderer, &rect);
    EXPECT_TRUE(rect.x == c.rect.x && rect.y == c.rect.y && rect.w == c.rect.w && rect.h == c.rect.h)
        << c.w << "x" << c.h << " mode " << c.mode << ": " << rect.x << " " << rect.y << " " << rect.w << " " << rect.h;
    // There and back.
    float x, y, back_x, back_y;
    VYR_RenderCoordinatesToWindow(canvas.renderer, 3, 5, &x, &y);
    VYR_RenderCoordinatesFromWindow(canvas.renderer, x, y, &back_x, &back_y);
    if (c.w) EXPECT_TRUE(std::fabs(back_x - 3) < 0.01 && std::fabs(back_y - 5) < 0.01) << back_x << " " << back_y;
  }
}

// What waits in the queue is drawn as the texture was when it was asked for.
TEST(Drawing, WaitingCommandsSeeTheOldTexture) {
  Canvas canvas(8, 2);
  VYR_Texture *texture = VYR_CreateTexture(canvas.renderer, VYR_PIXELFORMAT_XRGB8888, VYR_TEXTUREACCESS_STREAMING, 2, 2);
  for (int i = 0; i < 4; ++i) {
    uint32_t pixels[4];
    std::fill_n(pixels, 4, 0x10u << i);
    ASSERT_TRUE(VYR_UpdateTexture(texture, nullptr, pixels, 8));
    VYR_FRect place = {float(2 * i), 0, 2, 2};
    ASSERT_TRUE(VYR_RenderTexture(canvas.renderer, texture, nullptr, &place));
  }
  VYR_DestroyTexture(texture);
  VYR_FlushRenderer(canvas.renderer);
  for (int x = 0; x < 8; ++x) EXPECT_EQ(canvas.Pixel(x, 1), 0x10u << (x / 2));
}

// Scales of zero, infinite places and sizes beyond all surfaces once became numbers out of range.
TEST(Drawing, SurvivesStrangeNumbers) {
  Canvas canvas(32, 32);
  VYR_Texture *sprite = CreateSprite(canvas.renderer);
  const float values[] = {0, -1, 0.3f, 1e9f, -1e9f, 3e38f, INFINITY, -INFINITY, NAN, 40};
  std::mt19937 random(3);
  for (int i = 0; i < 3000; ++i) {
    auto value = [&] { return values[random() % std::size(values)]; };
    VYR_FRect rect = {value(), value(), value(), value()}, source = {value(), value(), value(), value()};
    if (i % 50 == 0) VYR_SetRenderScale(canvas.renderer, value(), value());
    VYR_RenderLine(canvas.renderer, rect.x, rect.y, rect.w, rect.h);
    VYR_RenderRect(canvas.renderer, &rect);
    VYR_RenderFillRect(canvas.renderer, &rect);
    VYR_RenderTexture(canvas.renderer, sprite, i % 2 ? &source : nullptr, &rect);
    VYR_RenderTextureRotated(canvas.renderer, sprite, &source, &rect, value(), nullptr, VYR_FLIP_HORIZONTAL);
    VYR_RenderTextureTiled(canvas.renderer, sprite, nullptr, 1, &rect);
    VYR_Vertex triangle[] = {{{rect.x, rect.y}, {1, 1, 1, 1}, {source.x, source.y}},
                             {{rect.w, rect.y}, {1, 0, 1, 1}, {source.w, source.y}},
                             {{rect.x, rect.h}, {value(), 1, 1, 1}, {source.x, source.h}}};
    VYR_RenderGeometry(canvas.renderer, i % 3 ? sprite : nullptr, triangle, 3, nullptr, 0);
    VYR_FlushRenderer(canvas.renderer);
  }
  VYR_SetRenderScale(canvas.renderer, 1, 1);
  canvas.Clear();
  VYR_SetRenderDrawColor(canvas.renderer, 9, 9, 9, 255);
  VYR_SetRenderDrawBlendMode(canvas.renderer, VYR_BLEND_NONE);
  VYR_RenderPoint(canvas.renderer, 31, 31);
  VYR_FlushRenderer(canvas.renderer);
  EXPECT_EQ(canvas.Pixel(31, 31), 0x090909u);
}
