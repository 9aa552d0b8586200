// One picture with everything that a renderer draws: 320 x 200, the same on every driver.
#pragma once
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cmath>
#include <cstdlib>
#include <iterator>
#include <random>
#include <vector>

// A surface with a renderer.
struct Canvas {
  // The members are initialised in the order in which they are declared, so surface, declared
  // first, exists before renderer is created on it. Swapping the two declarations would pass an
  // unset pointer.
  Canvas(int w, int h, VYR_PixelFormat format = VYR_PIXELFORMAT_XRGB8888)
      : surface(VYR_CreateSurface(w, h, format)), renderer(VYR_CreateSoftwareRenderer(surface)) {
    EXPECT_TRUE(renderer) << VYR_GetError();
  }
  // A copy would hold the same two pointers, and both destructors would destroy them.
  Canvas(const Canvas &) = delete;
  ~Canvas() {
    VYR_DestroyRenderer(renderer);
    VYR_DestroySurface(surface);
  }
  // Leaves the draw colour black, so set a colour before drawing anything afterwards.
  void Clear() {
    VYR_SetRenderDrawColor(renderer, 0, 0, 0, 255);
    VYR_RenderClear(renderer);
  }
  // Doesn't flush the renderer: commands that still wait in its queue aren't in the surface yet,
  // so call VYR_FlushRenderer first.
  uint32_t Pixel(int x, int y) { return ColorAt(surface, x, y); }

  // Packs a pixel as 0xRRGGBB and drops its alpha: 250, 200, 40 becomes 0xFAC828.
  static uint32_t ColorAt(VYR_Surface *surface, int x, int y) {
    uint8_t r = 0, g = 0, b = 0, a = 0;
    VYR_ReadSurfacePixel(surface, x, y, &r, &g, &b, &a);
    return uint32_t(r) << 16 | g << 8 | b;
  }
  VYR_Surface *surface;
  VYR_Renderer *renderer;
};

// A sprite with a border, a gradient and a transparent corner.
inline VYR_Texture *CreateSprite(VYR_Renderer *renderer, VYR_PixelFormat format = VYR_PIXELFORMAT_ARGB8888) {
  VYR_Surface *surface = VYR_CreateSurface(24, 24, format);
  for (int y = 0; y < 24; ++y) {
    for (int x = 0; x < 24; ++x) {
      // The border is 4 wide, as are the edges that DrawSprites passes to VYR_RenderTexture9Grid.
      // The 21 clear pixels all lie within it, for x + y < 6 can't hold when both are at least 4.
      bool border = x < 4 || y < 4 || x >= 20 || y >= 20, clear = x + y < 6;
      if (border)
        VYR_WriteSurfacePixel(surface, x, y, 250, 200, 40, clear ? 0 : 255);
      else
        VYR_WriteSurfacePixel(surface, x, y, uint8_t(x * 10), uint8_t(y * 10), 160, 255);
    }
  }
  VYR_Texture *texture = VYR_CreateTextureFromSurface(renderer, surface);
  VYR_DestroySurface(surface);
  return texture;
}

inline void DrawLinesAndShapes(VYR_Renderer *renderer) {
  // Nine lines from one point, from upright at i = 0 to the exact diagonal, which ends at 60, 60,
  // at i = 8.
  for (int i = 0; i <= 8; ++i) {
    VYR_SetRenderDrawColor(renderer, 255, uint8_t(28 * i), 60, 255);
    VYR_RenderLine(renderer, 4, 4, float(4 + 7 * i), 60);
  }
  VYR_FPoint star[11];
  // Corners lie 36 degrees apart, in turn 27 and 11 from the centre: 98, 5 and then 104, 23. i %
  // 10 makes the eleventh point the first again, which closes the outline, and rounding keeps them
  // all on whole pixels.
  for (int i = 0; i <= 10; ++i) {
    double angle = i % 10 * 0.6283185307179586, radius = i % 2 ? 11 : 27;
    star[i] = {float(std::round(98 + radius * std::sin(angle))), float(std::round(32 - radius * std::cos(angle)))};
  }
  VYR_SetRenderDrawColor(renderer, 255, 255, 255, 255);
  VYR_RenderLines(renderer, star, 11);
  VYR_SetRenderDrawBlendMode(renderer, VYR_BLEND_ALPHA);
  const uint8_t colors[][3] = {{230, 60, 60}, {60, 230, 60}, {60, 60, 230}};
  // Each square is 10 further right and down than the last and half covers what is there, so their
  // order shows in the overlaps.
  for (int i = 0; i < 3; ++i) {
    VYR_SetRenderDrawColor(renderer, colors[i][0], colors[i][1], colors[i][2], 128);
    VYR_FRect rect = {float(134 + 10 * i), float(8 + 10 * i), 30, 30};
    VYR_RenderFillRect(renderer, &rect);
  }
  VYR_SetRenderDrawBlendMode(renderer, VYR_BLEND_ADD);
  VYR_SetRenderDrawColor(renderer, 80, 80, 80, 255);
  // Crosses the first two squares and ends at y = 28, where the third begins.
  VYR_FRect light = {128, 20, 60, 8};
  VYR_RenderFillRect(renderer, &light);
  // The blend mode stays with the renderer, so without this the later fills would be added to the
  // picture too.
  VYR_SetRenderDrawBlendMode(renderer, VYR_BLEND_NONE);
  VYR_SetRenderDrawColor(renderer, 120, 220, 255, 255);
  VYR_FRect frames[] = {{196, 6, 50, 24}, {200, 10, 42, 16}};
  VYR_RenderRects(renderer, frames, 2);
  VYR_FPoint points[40];
  // 37 and 50 have no common factor, so the 40 points have 40 different x, from 196 to 245. The
  // first are 196, 36 and 233, 59.
  for (int i = 0; i < 40; ++i) points[i] = {float(196 + i * 37 % 50), float(36 + i * 23 % 26)};
  VYR_RenderPoints(renderer, points, 40);
}

inline void DrawSprites(VYR_Renderer *renderer, VYR_Texture *sprite) {
  VYR_FRect place = {8, 72, 24, 24};
  VYR_RenderTexture(renderer, sprite, nullptr, &place);
  place = {40, 68, 48, 32};
  VYR_RenderTexture(renderer, sprite, nullptr, &place);
  place = {100, 74, 24, 24};
  VYR_RenderTextureRotated(renderer, sprite, nullptr, &place, 30, nullptr, VYR_FLIP_NONE);
  place.x = 136;
  VYR_RenderTextureRotated(renderer, sprite, nullptr, &place, 90, nullptr, VYR_FLIP_HORIZONTAL);
  place = {166, 68, 62, 40};
  // At half size a tile is 12 x 12, so 62 x 40 holds five across and three down, with cut ones at
  // the right and the bottom.
  VYR_RenderTextureTiled(renderer, sprite, nullptr, 0.5f, &place);
  place = {236, 68, 76, 40};
  VYR_RenderTexture9Grid(renderer, sprite, nullptr, 4, 4, 4, 4, 1, &place);
  VYR_SetTextureColorMod(sprite, 90, 255, 120);
  VYR_SetTextureAlphaMod(sprite, 140);
  place = {20, 84, 40, 30};
  VYR_RenderTexture(renderer, sprite, nullptr, &place);
  // The modulation belongs to the texture, and the same sprite is drawn again below and by the
  // functions that follow.
  VYR_SetTextureColorMod(sprite, 255, 255, 255);
  VYR_SetTextureAlphaMod(sprite, 255);
  // Three corners of a slanted picture; the fourth follows from them: 104 + 58 - 66 = 96 and 122 +
  // 134 - 112 = 144.
  VYR_FPoint origin = {66, 112}, right = {104, 122}, down = {58, 134};
  VYR_RenderTextureAffine(renderer, sprite, nullptr, &origin, &right, &down);
}

inline void DrawGeometry(VYR_Renderer *renderer, VYR_Texture *sprite) {
  VYR_Vertex fan[] = {{{40, 156}, {1, 1, 1, 1}, {0.5f, 0.5f}},
                      {{10, 126}, {1, 0, 0, 1}, {0, 0}},
                      {{70, 136}, {0, 1, 0, 1}, {1, 0}},
                      {{76, 176}, {0, 0, 1, 1}, {1, 1}},
                      {{20, 192}, {1, 1, 0, 1}, {0, 1}}};
  // Four triangles around vertex 0, the centre. The last goes from vertex 4 back to 1 and closes
  // the fan.
  const int indices[] = {0, 1, 2, 0, 2, 3, 0, 3, 4, 0, 4, 1};
  VYR_RenderGeometry(renderer, nullptr, fan, 5, indices, int(std::size(indices)));
  // The same shape 84 further right, in white so that the sprite keeps its own colours.
  for (VYR_Vertex &vertex : fan) vertex.position.x += 84, vertex.color = {1, 1, 1, 1};
  VYR_RenderGeometry(renderer, sprite, fan, 5, indices, int(std::size(indices)));
}

inline void DrawClipped(VYR_Renderer *renderer, VYR_Texture *sprite) {
  VYR_Rect viewport = {176, 118, 60, 74}, clip = {6, 6, 40, 50};
  VYR_SetRenderViewport(renderer, &viewport);
  VYR_SetRenderDrawColor(renderer, 40, 40, 90, 255);
  // Fills the viewport before the clip is set, so that a rim of this colour remains around the
  // tiles.
  VYR_RenderFillRect(renderer, nullptr);
  VYR_SetRenderClipRect(renderer, &clip);
  VYR_RenderTextureTiled(renderer, sprite, nullptr, 1, nullptr);
  VYR_SetRenderClipRect(renderer, nullptr);
  VYR_SetRenderScale(renderer, 2, 2);
  // In units of two pixels this is the same area as before: 88, 59, 30, 37 doubled is 176, 118,
  // 60, 74.
  viewport = {88, 59, 30, 37};
  VYR_SetRenderViewport(renderer, &viewport);
  VYR_SetRenderDrawColor(renderer, 255, 255, 255, 255);
  VYR_RenderLine(renderer, 2, 34, 27, 29);
  VYR_SetRenderScale(renderer, 1, 1);
  VYR_SetRenderViewport(renderer, nullptr);
}

// A picture within the picture, drawn on a texture of its own with a logical size.
inline void DrawTarget(VYR_Renderer *renderer, VYR_Texture *sprite) {
  VYR_Texture *target = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_ARGB8888, VYR_TEXTUREACCESS_TARGET, 70, 74);
  VYR_SetRenderTarget(renderer, target);
  VYR_SetRenderDrawColor(renderer, 90, 30, 30, 255);
  VYR_RenderClear(renderer);
  // 35 x 20 fits into 70 x 74 at twice the size, as 70 x 40, with bars of 17 above and below. They
  // keep the colour of the clear, while the fill that follows covers the logical picture only.
  VYR_SetRenderLogicalPresentation(renderer, 35, 20, VYR_LOGICAL_PRESENTATION_LETTERBOX);
  VYR_SetRenderDrawColor(renderer, 30, 90, 30, 255);
  VYR_RenderFillRect(renderer, nullptr);
  VYR_FRect place = {2, 2, 12, 12};
  VYR_RenderTexture(renderer, sprite, nullptr, &place);
  VYR_SetRenderDrawColor(renderer, 255, 255, 0, 255);
  VYR_RenderDebugText(renderer, 17, 4, "Hi");
  VYR_RenderLine(renderer, 1, 18, 33, 15);
  VYR_SetRenderTarget(renderer, nullptr);
  // In units of the outer picture again; 242 + 70 and 118 + 74 leave 8 free at the right and at
  // the bottom.
  place = {242, 118, 70, 74};
  VYR_RenderTexture(renderer, target, nullptr, &place);
  VYR_DestroyTexture(target);
}

// Expects a renderer in its default state with room for 320 x 200. The parts put back the modes,
// scale and viewport that they change, since the next one relies on them. CountWrongPixels
// compares the result with a stored picture, so a change in any part needs a new one.
inline void DrawScene(VYR_Renderer *renderer) {
  VYR_Texture *sprite = CreateSprite(renderer);
  VYR_SetRenderDrawColor(renderer, 24, 28, 36, 255);
  VYR_RenderClear(renderer);
  DrawLinesAndShapes(renderer);
  DrawSprites(renderer, sprite);
  DrawGeometry(renderer, sprite);
  DrawClipped(renderer, sprite);
  DrawTarget(renderer, sprite);
  VYR_SetRenderDrawColor(renderer, 255, 255, 255, 255);
  // The two escaped bytes are one letter in UTF-8, beyond ASCII. The n after them isn't a hex
  // digit, so it doesn't get drawn into the escape.
  VYR_RenderDebugText(renderer, 252, 20, "R\xC3\xA4nder!");
  VYR_FlushRenderer(renderer);
  VYR_DestroyTexture(sprite);
}

// A film's frame, in which brightness grows to the right and colours change downwards.
inline VYR_Texture *CreateFrame(VYR_Renderer *renderer, VYR_PixelFormat format, int w, int h) {
  VYR_Texture *texture = VYR_CreateTexture(renderer, format, VYR_TEXTUREACCESS_STREAMING, w, h);
  // Colour has half the resolution, rounded up: 71 x 49 pixels have 36 x 25 colour samples.
  // Rounding down would leave the last column and row without any.
  int cw = (w + 1) / 2, ch = (h + 1) / 2;
  std::vector<uint8_t> y(size_t(w * h)), u(size_t(cw * ch)), v(u.size()), uv;
  for (int i = 0; i < w * h; ++i) y[size_t(i)] = uint8_t(40 + 160 * (i % w) / w);
  for (int i = 0; i < cw * ch; ++i) {
    u[size_t(i)] = uint8_t(80 + 100 * (i / cw) / ch);
    v[size_t(i)] = uint8_t(190 - 130 * (i / cw) / ch);
    // NV12 stores each pair as u, v and NV21 as v, u.
    uv.push_back(format == VYR_PIXELFORMAT_NV12 ? u[size_t(i)] : v[size_t(i)]);
    uv.push_back(format == VYR_PIXELFORMAT_NV12 ? v[size_t(i)] : u[size_t(i)]);
  }
  bool pairs = format == VYR_PIXELFORMAT_NV12 || format == VYR_PIXELFORMAT_NV21;
  EXPECT_TRUE(pairs ? VYR_UpdateNVTexture(texture, nullptr, y.data(), w, uv.data(), 2 * cw)
                    : VYR_UpdateYUVTexture(texture, nullptr, y.data(), w, u.data(), cw, v.data(), cw))
      << VYR_GetError();
  return texture;
}

// Rings in 16 colours, one of them transparent.
inline VYR_Texture *CreateRings(VYR_Renderer *renderer, VYR_Palette *palette) {
  VYR_Texture *rings = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_INDEX8, VYR_TEXTUREACCESS_STATIC, 24, 20);
  uint8_t indexes[24 * 20];
  // The distance from the centre, cut to a whole number, is the colour's index. It runs from 0 to
  // 14 in the corners, so 16 colours are enough.
  for (int i = 0; i < 24 * 20; ++i) indexes[i] = uint8_t(std::hypot(i % 24 - 11.5, i / 24 - 9.5));
  EXPECT_TRUE(VYR_SetTexturePalette(rings, palette)) << VYR_GetError();
  EXPECT_TRUE(VYR_UpdateTexture(rings, nullptr, indexes, 24)) << VYR_GetError();
  return rings;
}
// As they are, and enlarged in each way.
inline void DrawRings(VYR_Renderer *renderer, VYR_Texture *rings, float y) {
  VYR_FRect place = {4, y, 24, 20};
  VYR_SetTextureScaleMode(rings, VYR_SCALEMODE_NEAREST);
  VYR_RenderTexture(renderer, rings, nullptr, &place);
  // Three times the size, first with hard edges and then with smooth ones.
  place = {40, y, 72, 60};
  VYR_RenderTexture(renderer, rings, nullptr, &place);
  VYR_SetTextureScaleMode(rings, VYR_SCALEMODE_LINEAR);
  place.x = 120;
  VYR_RenderTexture(renderer, rings, nullptr, &place);
}

// A second picture, for drivers with formats of their own: video in planes and in pairs, and indexed textures.
inline void DrawVideoAndPalettes(VYR_Renderer *renderer) {
  VYR_SetRenderDrawColor(renderer, 24, 28, 36, 255);
  VYR_RenderClear(renderer);
  // Four frames of 71 with gaps of 8 begin at 4, 83, 162 and 241, and the last ends at 312.
  float x = 4;
  for (VYR_PixelFormat format :
       {VYR_PIXELFORMAT_IYUV, VYR_PIXELFORMAT_YV12, VYR_PIXELFORMAT_NV12, VYR_PIXELFORMAT_NV21}) {
    VYR_Texture *frame = CreateFrame(renderer, format, 71, 49);
    VYR_FRect place = {x, 4, 71, 49};
    VYR_RenderTexture(renderer, frame, nullptr, &place);
    VYR_DestroyTexture(frame);
    x += 79;
  }
  VYR_Palette *palette = VYR_CreatePalette(16);
  VYR_Texture *rings = CreateRings(renderer, palette);
  VYR_Color colors[16];
  for (int round = 0; round < 2; ++round) {  // the second time in other colours, which the first keeps its own from
    for (int i = 0; i < 16; ++i)
      colors[i] = {uint8_t(i * 16), uint8_t(round ? 40 : 240 - i * 16), uint8_t(round * 200),
                   uint8_t(i == 3 ? 0 : 255)};
    VYR_SetPaletteColors(palette, colors, 0, 16);
    DrawRings(renderer, rings, float(60 + 70 * round));
  }
  VYR_DestroyTexture(rings);
  VYR_FlushRenderer(renderer);
  VYR_DestroyPalette(palette);
}

// What any driver draws to the pixel: whole units that are whole pixels, in scales, viewports and logical pictures that
// follow one another.
inline void DrawAtRandom(VYR_Renderer *renderer, VYR_Texture *sprite, unsigned seed) {
  // The standard fixes the numbers of mt19937 for a seed, so two renderers get the same commands.
  // The remainder is taken by hand because the results of the library's distributions differ
  // between implementations.
  std::mt19937 random(seed);
  auto number = [&](int low, int high) { return low + int(random() % unsigned(high - low + 1)); };
  VYR_SetRenderDrawColor(renderer, 10, 20, 30, 255);
  VYR_RenderClear(renderer);
  bool logical = false;
  for (int i = number(1, 9); i; --i) {
    // The width is -24, 0 or 24, so that reversed and empty places occur too.
    const VYR_FRect place = {float(number(-5, 60)), float(number(-5, 60)), float(number(-1, 1) * 24), 24};
    const VYR_Rect area = {number(-10, 40), number(-10, 40), number(0, 80), number(0, 80)};
    // Sizes near the limits of int: the far edge, -1000000000 + 2000000000, still fits, but four
    // times that doesn't.
    const VYR_Rect everything = {-1000000000, -1000000000, 2000000000, 2000000000}, nothing = {1000000000, 0, 9, 9},
                   *areas[] = {nullptr, &area, &area, &everything, &nothing};
    const VYR_FRect all = {-1e9f, -1e9f, 2e9f, 2e9f}, *places[] = {nullptr, &place, &place, &all};
    // A logical unit is two pixels, as 80 x 100 fits into 320 x 200 twice. Halving the scale then
    // gives 0.5 to 2, which is again 1 to 4 whole pixels for a unit.
    const float scale = float(number(1, 4)) / (logical ? 2 : 1);
    VYR_SetRenderDrawColor(renderer, uint8_t(number(50, 255)), 90, 200, 255);
    switch (number(0, 9)) {
      case 0:
      case 1:
        logical = !logical;
        VYR_SetRenderLogicalPresentation(
            renderer, 80, 100,  // half the size
            logical ? VYR_LOGICAL_PRESENTATION_LETTERBOX : VYR_LOGICAL_PRESENTATION_DISABLED);
        // A scale of 0.5 from the logical picture would mean half pixels once that is switched
        // off.
        VYR_SetRenderScale(renderer, 1, 1);
        break;
      case 2:
        VYR_SetRenderScale(renderer, scale, scale);
        break;
      case 3:
        VYR_SetRenderViewport(renderer, areas[number(0, 4)]);
        break;
      case 4:
        VYR_SetRenderClipRect(renderer, areas[number(0, 4)]);
        break;
      case 5:
        VYR_FlushRenderer(renderer);
        break;
      case 6:
        VYR_RenderFillRect(renderer, places[number(0, 3)]);
        break;
      case 7:
        VYR_RenderDebugText(renderer, place.x, place.y, "Text");
        break;
      case 8:
        VYR_RenderTexture(renderer, sprite, nullptr, &place);
        break;
      default:
        VYR_RenderTextureRotated(renderer, sprite, nullptr, &place, 90 * number(0, 3), nullptr,
                                 VYR_FlipMode(number(0, 3)));
    }
  }
  VYR_FlushRenderer(renderer);
  // State outlives the picture, so it is put back for the next seed to start from the same one on
  // both renderers.
  VYR_SetRenderScale(renderer, 1, 1);
  VYR_SetRenderClipRect(renderer, nullptr);
  VYR_SetRenderViewport(renderer, nullptr);
  VYR_SetRenderLogicalPresentation(renderer, 0, 0, VYR_LOGICAL_PRESENTATION_DISABLED);
}

// How many pixels differ between two pictures by more than tolerance.
inline int CountDifferentPixels(VYR_Surface *picture, VYR_Surface *expected, int tolerance) {
  // A missing picture fails here and is counted as 0, so the result alone doesn't tell that two
  // pictures match.
  EXPECT_TRUE(expected && picture && picture->w == expected->w && picture->h == expected->h) << VYR_GetError();
  int wrong = 0;
  for (int y = 0; expected && picture && y < expected->h; ++y) {
    for (int x = 0; x < expected->w; ++x) {
      uint32_t a = Canvas::ColorAt(picture, x, y), b = Canvas::ColorAt(expected, x, y);
      bool right = true;
      // Compares channel by channel: with a tolerance of 2, 0x102030 and 0x122030 match, but
      // 0x132030 doesn't.
      for (int shift : {0, 8, 16}) right &= std::abs(int(a >> shift & 255) - int(b >> shift & 255)) <= tolerance;
      wrong += !right;
    }
  }
  return wrong;
}

// Draws pictures of 320 x 200 at random with renderer, too; the number of the first that differs from the software
// driver's, or 0.
inline int FindDifferentPicture(VYR_Renderer *renderer) {
  Canvas canvas(320, 200);
  VYR_Texture *sprites[] = {CreateSprite(canvas.renderer), CreateSprite(renderer)};
  for (VYR_Texture *sprite : sprites) VYR_SetTextureScaleMode(sprite, VYR_SCALEMODE_NEAREST);
  int found = 0;
  // Seeds begin at 1, as 0 means that no picture differed. The seed returned draws the same
  // picture again.
  for (int seed = 1; !found && seed <= 100; ++seed) {
    DrawAtRandom(canvas.renderer, sprites[0], unsigned(seed));
    DrawAtRandom(renderer, sprites[1], unsigned(seed));
    // Read before presenting, after which the content of a back buffer can't be relied on.
    // DrawAtRandom has flushed, so canvas.surface can be read directly.
    VYR_Surface *picture = VYR_RenderReadPixels(renderer, nullptr);
    if (CountDifferentPixels(picture, canvas.surface, 2)) found = seed;
    VYR_DestroySurface(picture);
    VYR_RenderPresent(renderer);
  }
  // This renderer outlives the function, so its sprite must be destroyed here; canvas.renderer
  // goes with canvas.
  VYR_DestroyTexture(sprites[1]);
  return found;
}

// The same for a picture of DrawScene.
inline int CountWrongPixels(VYR_Surface *picture, int tolerance = 0) {
  // The path is relative, so the tests have to run in the directory that holds render.
  VYR_Surface *expected = VYR_LoadPNG("render/files/scene.png");
  int wrong = CountDifferentPixels(picture, expected, tolerance);
  VYR_DestroySurface(expected);
  return wrong;
}
