// Drawing with the software driver: the whole scene, and what must hold for every line, triangle and copy.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <random>
#include <thread>
#include <vector>

#include "scene.h"

// Draws with a software renderer onto small canvases in memory and compares the resulting pixels
// with colours worked out beforehand or with the same picture drawn another way. Drawing calls may
// wait in a queue, so most tests flush the renderer before they look at pixels; a few leave that
// out on purpose. Many shapes are added onto black, where a missed pixel stays 0 and one drawn
// twice shows twice the colour. Random shapes come from generators with fixed seeds, so the round
// printed with a failure can be reached again. State set on a renderer or texture, such as scale,
// blend mode or clip rectangle, lasts until it is set anew, so the order of calls inside a test
// matters.
TEST(Drawing, SceneLooksAsItDid) {
  Canvas canvas(320, 200);
  DrawScene(canvas.renderer);
  EXPECT_EQ(CountWrongPixels(canvas.surface), 0);
}

// A fan of triangles around a point, added up: a gap would stay dark, a pixel drawn twice would be too bright.
TEST(Drawing, TrianglesShareTheirEdges) {
  Canvas canvas(64, 64);
  std::mt19937 random(1);
  for (bool textured : {false, true}) {
    VYR_Surface *white = VYR_CreateSurface(2, 2, VYR_PIXELFORMAT_ARGB8888);
    VYR_ClearSurface(white, 1, 1, 1, 1);
    // The texture must hold its own copy of the white pixels, since the surface goes away before
    // anything is drawn. White leaves the vertex colour as it is, so both passes expect the same
    // result.
    VYR_Texture *texture = textured ? VYR_CreateTextureFromSurface(canvas.renderer, white) : nullptr;
    VYR_DestroySurface(white);
    // Textured triangles blend by the mode of the texture, plain ones by the draw blend mode set
    // in each round; both have to add for the sum to tell anything.
    if (texture) VYR_SetTextureBlendMode(texture, VYR_BLEND_ADD);
    for (int round = 0; round < 40; ++round) {
      canvas.Clear();
      VYR_SetRenderDrawBlendMode(canvas.renderer, VYR_BLEND_ADD);
      // Gives 0 to 62.9 in steps of a tenth, so the shared point falls between pixel centres as
      // well, yet stays inside the square of the other four corners. Outside it the triangles
      // would overlap and the sums would be wrong.
      auto place = [&] { return float(random() % 630) / 10; };
      VYR_FColor color = {16 / 255.f, 16 / 255.f, 16 / 255.f, 1};
      // Corner 0 is the random middle; the other four lie one pixel outside the canvas, so the
      // outline of the fan never crosses a pixel that is checked.
      VYR_Vertex corners[] = {{{place(), place()}, color, {}},
                              {{-1, -1}, color, {}},
                              {{65, -1}, color, {}},
                              {{65, 65}, color, {}},
                              {{-1, 65}, color, {}}};
      // Four triangles around corner 0, the last leading back from corner 4 to corner 1. Together
      // they cover the square once, each inner edge belonging to two of them.
      const int fan[] = {0, 1, 2, 0, 2, 3, 0, 3, 4, 0, 4, 1};
      ASSERT_TRUE(VYR_RenderGeometry(canvas.renderer, texture, corners, 5, fan, 12)) << VYR_GetError();
      VYR_FlushRenderer(canvas.renderer);
      // 16 / 255 comes out as 0x10 per channel: 0 would mean a gap along an edge, 0x202020 a pixel
      // drawn by two triangles.
      for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 64; ++x) ASSERT_EQ(canvas.Pixel(x, y), 0x101010u) << x << "," << y << " round " << round;
    }
    VYR_DestroyTexture(texture);
  }
}

// Two triangles may make up a rectangle, and are then drawn as one. They must look as they do one by one. Pairs that
// share another side than the diagonal, and textures turned by a quarter, once became rectangles too.
TEST(Drawing, PairsOfTrianglesLookAsSingleOnes) {
  Canvas together(16, 16), apart(16, 16);
  std::mt19937 random(4);
  // Set before the sprites are made, since it is the default that new textures take over.
  for (Canvas *canvas : {&together, &apart}) VYR_SetDefaultTextureScaleMode(canvas->renderer, VYR_SCALEMODE_NEAREST);
  VYR_Texture *sprites[] = {CreateSprite(together.renderer), CreateSprite(apart.renderer)};
  // Counts the rounds that covered as many pixels as the full square, to prove at the end that
  // such pairs came up at all.
  int rectangles = 0;
  for (int round = 0; round < 4000; ++round) {
    // Corners of a square, seldom another point; each with its place in the texture, which may be turned and mirrored.
    VYR_Vertex vertices[6];
    // Three bits, kept for the whole round so that all six corners agree: 1 mirrors across, 2
    // mirrors down, 4 swaps both directions, which is a turn by a quarter together with one
    // mirroring.
    unsigned turn = random() % 8;
    bool textured = random() % 2;
    for (VYR_Vertex &vertex : vertices) {
      // Each coordinate is 4 or 12, so the corners are those of a square of 8 by 8 pixels. Corners
      // repeat often, which also gives triangles without any area.
      int x = random() % 2 * 8 + 4, y = random() % 2 * 8 + 4;
      // One corner in eight moves to x 0 or 16, so that some pairs come close to a rectangle
      // without being one.
      if (random() % 8 == 0) x = random() % 2 * 16;
      int u = turn & 1 ? 16 - x : x, v = turn & 2 ? 16 - y : y;
      if (turn & 4) std::swap(u, v);
      // u and v stay within 0 to 16, so the texture coordinates run from 4/24 to 20/24 and never
      // leave the texture, even for corners moved aside.
      vertex = {{float(x), float(y)}, {1, 1, 1, 1}, {float(u + 4) / 24, float(v + 4) / 24}};
    }
    together.Clear(), apart.Clear();
    // Without indices, corners 0 to 2 and 3 to 5 are the two triangles. Given in one call they may
    // be joined; the loop below passes the same corners in two calls as the reference.
    ASSERT_TRUE(VYR_RenderGeometry(together.renderer, textured ? sprites[0] : nullptr, vertices, 6, nullptr, 0));
    for (int i : {0, 3})
      VYR_RenderGeometry(apart.renderer, textured ? sprites[1] : nullptr, vertices + i, 3, nullptr, 0);
    VYR_FlushRenderer(together.renderer), VYR_FlushRenderer(apart.renderer);
    int drawn = 0;
    for (int y = 0; y < 16; ++y) {
      for (int x = 0; x < 16; ++x) {
        ASSERT_EQ(together.Pixel(x, y), apart.Pixel(x, y)) << x << "," << y << " round " << round;
        drawn += together.Pixel(x, y) != 0;
      }
    }
    // 64 is the area of the square from 4 to 12 in both directions.
    rectangles += drawn == 64;
  }
  // Random corners seldom make a whole square. Without this bound the test would still pass if the
  // corners were chosen so that no rectangle ever came up.
  EXPECT_GT(rectangles, 100);
}

// Flat lines have one pixel a column.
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
      // Goes right in steps of 1 to 6 units, the last one cut so that the line ends exactly at x
      // 31. No column is visited by two segments except where they meet.
      while (line.back().x < 31) {
        // The cast to int comes before the subtraction: the generator yields unsigned numbers, and
        // taking 6 from a smaller one would wrap around to a huge value.
        float step = std::min(float(1 + random() % 6), 31 - line.back().x), rise = float(int(random() % 13) - 6);
        // The rise is held to the length of the step, so no segment is steeper than 45 degrees and
        // each column gets one pixel. With a step of 2, a rise of 5 becomes 2.
        line.push_back({line.back().x + step, std::clamp(line.back().y + std::clamp(rise, -step, step), 0.0f, 20.0f)});
      }
      // Odd rounds run from right to left, since the rule for who draws a shared corner must hold
      // in both directions.
      if (round % 2) std::reverse(line.begin(), line.end());
      ASSERT_TRUE(VYR_RenderLines(canvas.renderer, line.data(), int(line.size())));
      VYR_FlushRenderer(canvas.renderer);
      // Adds up a whole column. At scale 1 a single pixel gives 0x101010; at scale 2 a unit is two
      // pixels high, so 0x202020 is right. A corner drawn by both of its segments would exceed
      // that, a skipped one would leave less.
      for (int x = 0; x < 32 * scale; ++x) {
        uint32_t sum = 0;
        for (int y = 0; y < 21 * scale; ++y) sum += canvas.Pixel(x, y);
        ASSERT_EQ(sum, 0x101010u * uint32_t(scale)) << "column " << x << " round " << round;
      }
    }
  }
}

// Each way of drawing lines has its own: as they are, as rectangles, as triangles.
TEST(Drawing, FramesAreDrawnOnce) {
  Canvas canvas(64, 64);
  for (int way = 0; way < 3; ++way) {
    float scale = way ? 2 : 1;
    if (way == 1) VYR_SetRenderScale(canvas.renderer, scale, scale);
    // Puts the scale of the second way back to 1, so that the factor of 2 now comes from the
    // logical size alone: 32 units on 64 pixels.
    if (way == 2) VYR_SetRenderScale(canvas.renderer, 1, 1);
    if (way == 2) VYR_SetRenderLogicalPresentation(canvas.renderer, 32, 32, VYR_LOGICAL_PRESENTATION_LETTERBOX);
    for (int i = 0; i < 30; ++i) {
      // Widths of 2 to 7 and heights of 2 to 6 in all combinations, except that the first, 2 by 2,
      // is replaced by a single unit, where all four sides fall together.
      VYR_FRect frame = {3, 4, float(2 + i % 6), float(2 + i / 6)};
      if (!i) frame.w = frame.h = 1;
      canvas.Clear();
      VYR_SetRenderDrawColor(canvas.renderer, 16, 16, 16, 255);
      VYR_SetRenderDrawBlendMode(canvas.renderer, VYR_BLEND_ADD);
      ASSERT_TRUE(VYR_RenderRect(canvas.renderer, &frame));
      VYR_FlushRenderer(canvas.renderer);
      for (int y = 0; y < 64; ++y) {
        for (int x = 0; x < 64; ++x) {
          // A cast to int cuts towards zero, so 8 is added before and taken off after to round
          // down instead. At scale 2, pixel 5 lies at 2.5 - 3 = -0.5, which becomes column -1; a
          // plain cast would make it 0 and count it as inside the frame.
          int column = int(float(x) / scale - frame.x + 8) - 8, row = int(float(y) / scale - frame.y + 8) - 8;
          int last_column = int(frame.w) - 1, last_row = int(frame.h) - 1;
          bool inside = column >= 0 && row >= 0 && column <= last_column && row <= last_row;
          // Corners belong to two sides but are still expected with a single 0x10, so the sides
          // must not both draw them.
          bool edge = inside && (!column || !row || column == last_column || row == last_row);
          ASSERT_EQ(canvas.Pixel(x, y), edge ? 0x101010u : 0u) << x << "," << y << " way " << way << " frame " << i;
        }
      }
    }
  }
}

// Covers both ends of the range: a line given in half pixels must still reach the last pixel, and
// one that needs too many rectangles is refused with an error instead of being drawn in part.
TEST(Drawing, LinesOfAnyScaleReachTheEdges) {
  Canvas canvas(64, 48);
  VYR_SetRenderScale(canvas.renderer, 0.5f, 0.5f);
  canvas.Clear();
  VYR_SetRenderDrawColor(canvas.renderer, 255, 255, 255, 255);
  // 127 and 95 halve to 63.5 and 47.5, which lie in the last column and the last row.
  ASSERT_TRUE(VYR_RenderLine(canvas.renderer, 0, 0, 127, 95));
  VYR_FlushRenderer(canvas.renderer);
  EXPECT_TRUE(canvas.Pixel(63, 47));
  VYR_Rect huge = {0, 0, 10000, 10000};
  VYR_SetRenderScale(canvas.renderer, 1, 1);
  VYR_SetRenderViewport(canvas.renderer, &huge);
  VYR_SetRenderScale(canvas.renderer, 1, 2);  // lines as rectangles
  // Counted along the longer side with both ends, 0 to 9000 makes the 9001 pixels of the message.
  // The viewport is large enough that the line lies within it.
  EXPECT_FALSE(VYR_RenderLine(canvas.renderer, 0, 0, 9000, 8000));
  EXPECT_STREQ(VYR_GetError(), "Line too long (tried to draw 9001 pixels, max 256)");
}

// With a logical size larger than the output, lines and points were as thin as their unit: most vanished. They must
// look as if they had been given in pixels.
TEST(Drawing, NothingIsThinnerThanAPixel) {
  Canvas large(64, 48), plain(64, 48);
  // Draws the same picture at any scale: each place is chosen in pixels and divided by the scale,
  // which the renderer multiplies in again. A failed check in here only leaves the lambda, not the
  // test.
  auto draw = [](Canvas &canvas, float scale_x, float scale_y) {
    canvas.Clear();
    VYR_SetRenderDrawColor(canvas.renderer, 16, 16, 16, 255);
    VYR_SetRenderDrawBlendMode(canvas.renderer, VYR_BLEND_ADD);
    VYR_FPoint points[12];
    for (int i = 0; i < 12; ++i) points[i] = {float(i * 29 % 64) / scale_x, float(i * 17 % 48) / scale_y};
    // Makes one segment exactly upright and one exactly level, which the scattered places would
    // not give by themselves.
    points[4].x = points[3].x, points[6].y = points[5].y;
    ASSERT_TRUE(VYR_RenderLines(canvas.renderer, points, 12));
    // The points lie on the corners of the lines and are added to them, so a point that is lost or
    // lands one pixel aside shows up.
    ASSERT_TRUE(VYR_RenderPoints(canvas.renderer, points, 12));
    VYR_FlushRenderer(canvas.renderer);
  };
  // The reference, drawn once at one unit a pixel; each scale below is compared with it.
  draw(plain, 1, 1);
  const struct {
    float x, y;
    bool logical;
  } scales[] = {{0.5f, 0.5f, true}, {0.25f, 0.5f, true}, {0.5f, 0.5f, false}, {0.3f, 0.1f, false}, {1e-6f, 1, false}};
  // The entries with a logical size come first, because the render scale is set just for the
  // others and not put back in between. Keep that order when adding entries.
  for (auto &scale : scales) {
    // A logical size of 64 / 0.25 = 256 units on 64 pixels makes a unit a quarter of a pixel.
    // Entries without one pass 0 and switch the logical size off.
    int w = scale.logical ? int(64 / scale.x) : 0, h = scale.logical ? int(48 / scale.y) : 0;
    VYR_SetRenderLogicalPresentation(
        large.renderer, w, h, scale.logical ? VYR_LOGICAL_PRESENTATION_STRETCH : VYR_LOGICAL_PRESENTATION_DISABLED);
    if (!scale.logical) VYR_SetRenderScale(large.renderer, scale.x, scale.y);
    draw(large, scale.x, scale.y);
    for (int y = 0; y < 48; ++y)
      for (int x = 0; x < 64; ++x) ASSERT_EQ(large.Pixel(x, y), plain.Pixel(x, y)) << x << "," << y << " " << scale.x;
  }
  // Larger in one direction, smaller in the other.
  VYR_SetRenderScale(large.renderer, 4, 0.25f);
  large.Clear();
  VYR_SetRenderDrawColor(large.renderer, 255, 255, 255, 255);
  // In pixels the line runs from the upper left to column 60 and row 47, as 15 * 4 = 60 and 191 /
  // 4 = 47.75. One unit is four pixels wide, so each of the 48 rows must show four pixels, however
  // many units fall into it.
  VYR_RenderLine(large.renderer, 0, 0, 15, 191);
  VYR_FlushRenderer(large.renderer);
  for (int y = 0; y < 48; ++y) {
    int count = 0;
    for (int x = 0; x < 64; ++x) count += large.Pixel(x, y) != 0;
    EXPECT_EQ(count, 4) << "row " << y;
  }
}

// What goes far beyond all edges once ended at the upper left one, since place and size were bounded apart.
TEST(Drawing, EverythingIsEverywhere) {
  // Runs from minus to plus a billion in both directions. The size of 2000000000 still fits a
  // 32-bit int, but three times the start does not.
  const VYR_Rect everything = {-1000000000, -1000000000, 2000000000, 2000000000};
  const VYR_FRect all = {-1e9f, -1e9f, 2e9f, 2e9f};
  enum { kViewport, kClipRect, kBoth, kFill, kCopy };
  for (int what : {kViewport, kClipRect, kBoth, kFill, kCopy}) {
    Canvas canvas(32, 20);
    VYR_Texture *dot = VYR_CreateTexture(canvas.renderer, VYR_PIXELFORMAT_XRGB8888, VYR_TEXTUREACCESS_STATIC, 1, 1);
    // The same colour as the draw colour below, so the copy and the fills share one expected
    // value.
    const uint32_t color = 0xFF010203;
    VYR_UpdateTexture(dot, nullptr, &color, 4);
    VYR_SetRenderScale(canvas.renderer, 3, 3);  // beyond what an int holds
    VYR_SetRenderDrawColor(canvas.renderer, 1, 2, 3, 255);
    if (what == kViewport || what == kBoth) VYR_SetRenderViewport(canvas.renderer, &everything);
    if (what == kClipRect || what == kBoth) VYR_SetRenderClipRect(canvas.renderer, &everything);
    if (what == kCopy)
      VYR_RenderTexture(canvas.renderer, dot, nullptr, &all);
    else
      VYR_RenderFillRect(canvas.renderer, what == kFill ? &all : nullptr);
    // Reading back is asked for the same huge area and has to cut it down to the 32 by 20 pixels
    // that exist.
    VYR_Surface *picture = VYR_RenderReadPixels(canvas.renderer, &everything);
    ASSERT_TRUE(picture && picture->w == 32 && picture->h == 20) << VYR_GetError();
    for (int i = 0; i < 32 * 20; ++i)
      ASSERT_EQ(Canvas::ColorAt(picture, i % 32, i / 32), 0x010203u) << what << " " << i;
    VYR_DestroySurface(picture);
  }
}

// Copies of a negative size were once drawn as they were, or not at all.
TEST(Drawing, NegativeSizesMirror) {
  Canvas mirrored(100, 100), flipped(100, 100);
  VYR_Texture *sprites[] = {CreateSprite(mirrored.renderer), CreateSprite(flipped.renderer)};
  // The two flip flags are bits, so 0 to 3 are none, either one, and both.
  for (int flip = 0; flip < 4; ++flip) {
    for (double angle : {0, 30, 90}) {
      const float w = flip & VYR_FLIP_HORIZONTAL ? -48 : 48, h = flip & VYR_FLIP_VERTICAL ? -48 : 48;
      // A negative width starts at the right edge, 26 + 48 = 74, and reaches back to 26, so both
      // rectangles cover the same pixels and differ just in direction.
      const VYR_FRect place = {26, 26, 48, 48}, negative = {w < 0 ? 74.f : 26.f, h < 0 ? 74.f : 26.f, w, h};
      mirrored.Clear(), flipped.Clear();
      VYR_RenderTextureRotated(mirrored.renderer, sprites[0], nullptr, &negative, angle, nullptr, VYR_FLIP_NONE);
      VYR_RenderTextureRotated(flipped.renderer, sprites[1], nullptr, &place, angle, nullptr, VYR_FlipMode(flip));
      VYR_FlushRenderer(mirrored.renderer), VYR_FlushRenderer(flipped.renderer);
      EXPECT_EQ(CountDifferentPixels(mirrored.surface, flipped.surface, 0), 0) << flip << " " << angle;
    }
  }
}

// A part just left of a texture was drawn as its stretched edge.
TEST(Drawing, NothingIsShownOfPartsBesideATexture) {
  Canvas canvas(8, 8);
  VYR_Texture *sprite = CreateSprite(canvas.renderer);
  canvas.Clear();
  // Parts that touch the texture on its left, upper, right and lower side without sharing a texel
  // with it.
  const VYR_FRect sources[] = {{-8, 8, 8, 8}, {8, -8, 8, 8}, {24, 8, 8, 8}, {8, 24, 8, 8}};
  for (const VYR_FRect &source : sources) {
    // A copy with nothing to show counts as done, not as an error. The canvas is cleared just
    // once, since none of the four may leave a trace.
    EXPECT_TRUE(VYR_RenderTexture(canvas.renderer, sprite, &source, nullptr));
    VYR_FlushRenderer(canvas.renderer);
    EXPECT_EQ(canvas.Pixel(4, 4), 0u) << source.x;
  }
}

// Renderers of several threads shared a list, which broke.
TEST(Drawing, RunsOnSeveralThreadsAtOnce) {
  std::vector<std::thread> threads;
  std::atomic<int> waiting = 4, wrong = 0;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      // Each thread counts itself in and then waits until the count is 0, so that all four start
      // drawing together and really overlap.
      for (--waiting; waiting;) std::this_thread::yield();
      for (int round = 0; round < 100; ++round) {
        // Four renderers live at once in each thread, sixteen in all, and they are made and
        // destroyed again in each round, so creation and cleanup overlap with drawing too.
        Canvas canvases[] = {{4, 4}, {4, 4}, {4, 4}, {4, 4}};
        for (Canvas &canvas : canvases) {
          VYR_SetRenderDrawColor(canvas.renderer, 1, 2, 3, 255);
          VYR_RenderFillRect(canvas.renderer, nullptr);
          VYR_FlushRenderer(canvas.renderer);
          // Errors are added to an atomic counter and checked after the threads have ended, which
          // keeps the assertions on the main thread.
          wrong += canvas.Pixel(3, 3) != 0x010203;
        }
      }
    });
  }
  // Has to come before the result is read, and before the counters that the threads hold by
  // reference go out of scope.
  for (std::thread &thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

// Cells side by side at scales that are no whole number: each pixel belongs to one. Those that began a fraction left of
// the edge lay over the next.
TEST(Drawing, NeighboursLeaveNoGaps) {
  Canvas canvas(120, 90);
  VYR_Texture *sprite = CreateSprite(canvas.renderer, VYR_PIXELFORMAT_XRGB8888);
  VYR_SetTextureBlendMode(sprite, VYR_BLEND_ADD);
  for (float scale : {1.25f, 1.5f, 2.3f, 0.7f, 1.0f}) {
    // At scale 1 cells of 7 units would begin on whole pixels and prove nothing, so the grid is
    // moved left and up by 3.4 units.
    float shift = scale == 1 ? 3.4f : 0;
    for (int kind = 0; kind < 7; ++kind) {  // from 3 on flipped and turned
      canvas.Clear();
      // The slightly different scale downwards makes cells of unequal sides in pixels, so that a
      // quarter turn which mixes up width and height is noticed.
      VYR_SetRenderScale(canvas.renderer, scale, scale * 1.01f);
      VYR_SetRenderDrawColor(canvas.renderer, 16, 16, 16, 255);
      VYR_SetRenderDrawBlendMode(canvas.renderer, VYR_BLEND_ADD);
      // At the smallest scale, 0.7, 26 cells still reach 127 pixels across and 20 cells 98 pixels
      // down, enough for the 120 by 90 canvas. Kind 2 fills it by a single tiled copy instead.
      for (int y = 0; kind != 2 && y < 20; ++y) {
        for (int x = 0; x < 26; ++x) {
          VYR_FRect cell = {float(7 * x) - shift, float(7 * y) - shift, 7, 7}, texel = {1, 10, 1, 1};
          if (!kind)
            VYR_RenderFillRect(canvas.renderer, &cell);
          else if (kind == 1)
            VYR_RenderTexture(canvas.renderer, sprite, &texel, &cell);
          else
            VYR_RenderTextureRotated(canvas.renderer, sprite, &texel, &cell, 90 * kind, nullptr, VYR_FLIP_HORIZONTAL);
        }
      }
      VYR_FRect texel = {1, 10, 1, 1};
      // Repeats a single texel in tiles of 3.7 units, so tile edges fall between pixels at these
      // scales.
      if (kind == 2) VYR_RenderTextureTiled(canvas.renderer, sprite, &texel, 3.7f, nullptr);
      VYR_FlushRenderer(canvas.renderer);
      for (int y = 0; y < 90; ++y)
        for (int x = 0; x < 120; ++x)
          ASSERT_EQ(canvas.Pixel(x, y), kind ? 0xFAC828u : 0x101010u)
              << x << "," << y << " kind " << kind << " x " << scale;
    }
  }
}

// In a whole and in a clipped picture, and where it is: the middle of each texel tells.
TEST(Drawing, TurnedCopiesShowTheSameWhereverTheyAreCut) {
  Canvas whole(160, 160), cut(160, 160);
  VYR_Texture *sprites[] = {CreateSprite(whole.renderer), CreateSprite(cut.renderer)};
  std::mt19937 random(5);
  for (int round = 0; round < 400; ++round) {
    auto scale_mode = VYR_ScaleMode(random() % 2);
    const VYR_BlendMode modes[] = {VYR_BLEND_NONE, VYR_BLEND_ALPHA, VYR_BLEND_ADD, VYR_BLEND_MODULATE,
                                   VYR_BLEND_MULTIPLY};
    VYR_BlendMode mode = modes[random() % 5];
    auto flip = VYR_FlipMode(random() % 4);
    // One size equals the sprite's 24 texels, the other enlarges it; half of the copies are one
    // unit less high than wide.
    float size = random() % 2 ? 24 : 60;
    VYR_FRect place = {float(random() % 60 + 20), float(random() % 60 + 20), size, size - float(random() % 2)};
    // Half of the rounds use quarter turns, the others any whole degree, so that both kinds of
    // turning are cut.
    double angle = random() % 2 ? random() % 4 * 90. : random() % 360;
    VYR_Rect clip = {int(random() % 100), int(random() % 100), int(random() % 50 + 1), int(random() % 50 + 1)};
    for (Canvas *canvas : {&whole, &cut}) {
      // A texture belongs to the renderer it was made with, so each canvas needs its own sprite
      // with the same settings.
      VYR_Texture *sprite = sprites[canvas == &cut];
      VYR_SetTextureScaleMode(sprite, scale_mode);
      VYR_SetTextureBlendMode(sprite, mode);
      VYR_SetRenderDrawColor(canvas->renderer, 90, 120, 150, 255);
      VYR_RenderClear(canvas->renderer);
      VYR_SetRenderClipRect(canvas->renderer, canvas == &cut ? &clip : nullptr);
      ASSERT_TRUE(VYR_RenderTextureRotated(canvas->renderer, sprite, nullptr, &place, angle, nullptr, flip));
      VYR_FlushRenderer(canvas->renderer);
    }
    for (int y = 0; y < 160; ++y) {
      for (int x = 0; x < 160; ++x) {
        // Inside the clip rectangle the cut picture must equal the whole one exactly; outside it
        // must keep the cleared 0x5A7896, which is 90, 120, 150.
        bool inside = x >= clip.x && y >= clip.y && x < clip.x + clip.w && y < clip.y + clip.h;
        ASSERT_EQ(cut.Pixel(x, y), inside ? whole.Pixel(x, y) : 0x5A7896u) << x << "," << y << " round " << round;
      }
    }
  }
}

// A quarter turn moves texels; every way of blending treats them as in an upright copy, and what lies around not at
// all.
TEST(Drawing, QuarterTurnsBlendAsUprightCopiesDo) {
  Canvas upright(40, 40), turned(40, 40);
  VYR_Texture *sprites[] = {CreateSprite(upright.renderer), CreateSprite(turned.renderer)};
  for (VYR_BlendMode mode : {VYR_BLEND_NONE, VYR_BLEND_ALPHA, VYR_BLEND_ADD, VYR_BLEND_MODULATE, VYR_BLEND_MULTIPLY,
                             VYR_BLEND_ALPHA_PREMULTIPLIED, VYR_BLEND_ADD_PREMULTIPLIED}) {
    for (int scale : {1, 2}) {
      for (Canvas *canvas : {&upright, &turned}) {
        VYR_Texture *sprite = sprites[canvas == &turned];
        VYR_SetTextureScaleMode(sprite, VYR_SCALEMODE_NEAREST);
        VYR_SetTextureBlendMode(sprite, mode);
        VYR_SetTextureColorMod(sprite, 200, 255, 100);
        VYR_SetTextureAlphaMod(sprite, 128);  // once turned copies were darker by that without blending
        VYR_SetRenderDrawColor(canvas->renderer, 90, 120, 150, 255);
        VYR_RenderClear(canvas->renderer);
        VYR_SetRenderScale(canvas->renderer, float(scale), float(scale));
        // Takes a square part of the sprite, so that a quarter turn covers the same area as the
        // upright copy. At scale 2 it ends at pixel 32, which leaves untouched background inside
        // the canvas to check.
        VYR_FRect place = {2, 2, 14, 14}, opaque = {8, 8, 14, 14};
        VYR_RenderTextureRotated(canvas->renderer, sprite, &opaque, &place, canvas == &turned ? 90 : 0, nullptr,
                                 VYR_FLIP_NONE);
        VYR_FlushRenderer(canvas->renderer);
      }
      int left = 2 * scale, size = 14 * scale;
      for (int y = 0; y < 40; ++y) {
        for (int x = 0; x < 40; ++x) {
          bool inside = x >= left && y >= left && x < left + size && y < left + size;
          // Finds where a turned pixel was before turning clockwise. At scale 1, left is 2 and
          // size 14, so pixel 2, 2 must equal upright pixel 2, 4 + 14 - 1 - 2 = 15: the lower left
          // corner has moved to the upper left.
          uint32_t expected = inside ? upright.Pixel(y, 2 * left + size - 1 - x) : 0x5A7896u;
          ASSERT_EQ(turned.Pixel(x, y), expected) << x << "," << y << " mode " << mode << " scale " << scale;
        }
      }
    }
  }
}

// Checks the area that a logical size takes up on an output of 800 by 600, then that places
// survive the way to the window and back, and that reading back returns just the part of the area
// that is on the output.
TEST(Drawing, LogicalSizeFillsTheOutputAsAsked) {
  Canvas canvas(800, 600);
  VYR_FRect first;
  EXPECT_TRUE(VYR_GetRenderLogicalPresentationRect(canvas.renderer, &first) && first.w == 800 && first.h == 600);
  // 320 by 200 could grow 2.5 times across and 3 times down. Letterbox takes the smaller factor
  // and centres 800 by 500, overscan the larger, which hangs over by 80 on both sides, and integer
  // scale rounds down to 2. That factor doesn't fall below 1, so 1000 by 700 also hangs over. A
  // size of 0 or the disabled mode gives the whole output.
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
    // Without a logical width the way back is not compared.
    if (c.w) EXPECT_TRUE(std::fabs(back_x - 3) < 0.01 && std::fabs(back_y - 5) < 0.01) << back_x << " " << back_y;
    // What is seen can be read back.
    VYR_Surface *seen = VYR_RenderReadPixels(canvas.renderer, nullptr);
    ASSERT_TRUE(seen) << VYR_GetError();
    // Cuts the area at the edges of the output: for overscan, from -80 to 880 becomes 0 to 800.
    EXPECT_EQ(seen->w, int(std::min(c.rect.x + c.rect.w, 800.f) - std::max(c.rect.x, 0.f)));
    VYR_DestroySurface(seen);
  }
}

// Onto 128, 96, 64, in areas of every width up to two vectors.
TEST(Drawing, FillsBlendExactly) {
  // Each product is divided by 255 and rounded down before adding. For the second case red is 64 *
  // 128 / 255 = 32 plus 128 * 127 / 255 = 63, together 95 or 0x5F. Sums stop at 255, as the
  // premultiplied case with alpha 0 shows: 200 + 128 gives 0xFF. Premultiplied colours are added
  // as given, without their alpha.
  const struct {
    VYR_BlendMode mode;
    uint8_t color[4];
    uint32_t result;
  } cases[] = {{VYR_BLEND_NONE, {32, 64, 128, 128}, 0x204080},
               {VYR_BLEND_ALPHA, {64, 128, 255, 128}, 0x5F6F9F},
               {VYR_BLEND_ALPHA, {1, 2, 3, 255}, 0x010203},
               {VYR_BLEND_ADD, {64, 128, 255, 128}, 0xA0A0C0},
               {VYR_BLEND_MODULATE, {32, 64, 128, 128}, 0x101820},
               {VYR_BLEND_MULTIPLY, {32, 64, 128, 128}, 0x4F473F},
               {VYR_BLEND_ALPHA_PREMULTIPLIED, {32, 64, 128, 128}, 0x5F6F9F},
               {VYR_BLEND_ALPHA_PREMULTIPLIED, {200, 200, 200, 0}, 0xFFFFFF},
               {VYR_BLEND_ADD_PREMULTIPLIED, {32, 64, 192, 0}, 0xA0A0FF}};
  for (VYR_PixelFormat format : {VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_BGRA8888, VYR_PIXELFORMAT_RGB24}) {
    Canvas canvas(24, 3, format);
    for (auto &c : cases) {
      for (int w = 1; w <= 17; ++w) {
        VYR_SetRenderDrawColor(canvas.renderer, 128, 96, 64, 255);
        VYR_RenderClear(canvas.renderer);
        VYR_SetRenderDrawColor(canvas.renderer, c.color[0], c.color[1], c.color[2], c.color[3]);
        VYR_SetRenderDrawBlendMode(canvas.renderer, c.mode);
        // Starts at column 3 of the middle row, so that pixels on all four sides of the area can
        // be seen to stay as they were.
        VYR_FRect area = {3, 1, float(w), 1};
        VYR_RenderFillRect(canvas.renderer, &area);
        VYR_FlushRenderer(canvas.renderer);
        // Goes through all 72 pixels, 24 in a row, since a fill that works on several at once
        // might write past its end.
        for (int i = 0; i < 72; ++i) {
          bool inside = i / 24 == 1 && i % 24 >= 3 && i % 24 < 3 + w;
          ASSERT_EQ(canvas.Pixel(i % 24, i / 24), inside ? c.result : 0x806040u)
              << "case " << &c - cases << " width " << w;
        }
      }
    }
  }
}

// Large areas take another way than single rows.
TEST(Drawing, AreasOfEverySizeBlendAlike) {
  for (VYR_PixelFormat format : {VYR_PIXELFORMAT_RGB565, VYR_PIXELFORMAT_XRGB1555, VYR_PIXELFORMAT_ARGB4444}) {
    Canvas whole(40, 40, format), rows(40, 40, format);
    for (VYR_BlendMode mode : {VYR_BLEND_ALPHA, VYR_BLEND_ADD, VYR_BLEND_MODULATE, VYR_BLEND_MULTIPLY}) {
      for (Canvas *canvas : {&whole, &rows}) {
        // Seeded anew for each canvas, so that both begin with the same noise.
        std::mt19937 random(7);
        for (int i = 0; i < 1600; ++i) {
          // Rows are found by the pitch, as they may be longer than their 40 pixels. Writing past
          // the renderer is fine at this point, since the flush at the end of each pass leaves
          // nothing waiting that could cover the noise.
          uint8_t *row = static_cast<uint8_t *>(canvas->surface->pixels) + i / 40 * canvas->surface->pitch;
          reinterpret_cast<uint16_t *>(row)[i % 40] = uint16_t(random());
        }
        VYR_SetRenderDrawColor(canvas->renderer, 200, 120, 40, 90);
        VYR_SetRenderDrawBlendMode(canvas->renderer, mode);
        // One canvas gets a single fill of everything, the other forty fills of one row each;
        // blending must give the same colours down to the last bit.
        for (int y = 0; y < (canvas == &rows ? 40 : 1); ++y) {
          VYR_FRect row = {0, float(y), 40, 1};
          VYR_RenderFillRect(canvas->renderer, canvas == &rows ? &row : nullptr);
        }
        VYR_FlushRenderer(canvas->renderer);
      }
      for (int i = 0; i < 1600; ++i)
        ASSERT_EQ(whole.Pixel(i % 40, i / 40), rows.Pixel(i % 40, i / 40)) << i << " mode " << mode;
    }
  }
}

// Before the start of the texture, its first column was once drawn twice, and all others lay beside their places.
TEST(Drawing, RepeatedTexturesHaveNoSeam) {
  Canvas canvas(16, 1);
  const uint32_t columns[] = {1, 2, 3, 4};
  VYR_Texture *texture = VYR_CreateTexture(canvas.renderer, VYR_PIXELFORMAT_XRGB8888, VYR_TEXTUREACCESS_STATIC, 4, 1);
  ASSERT_TRUE(VYR_UpdateTexture(texture, nullptr, columns, 16)) << VYR_GetError();
  // u runs from -1 to 1 over 16 pixels, so the four texels appear twice, two pixels each, the
  // first time before the start of the texture.
  const VYR_Vertex corners[] = {
      {{0, 0}, {1, 1, 1, 1}, {-1, 0}}, {{16, 0}, {1, 1, 1, 1}, {1, 0}}, {{0, 2}, {1, 1, 1, 1}, {-1, 2}}};
  ASSERT_TRUE(VYR_RenderGeometry(canvas.renderer, texture, corners, 3, nullptr, 0)) << VYR_GetError();
  VYR_DestroyTexture(texture);
  // Ends at 12, because the slanted side from 16, 0 to 0, 2 crosses the middle of the first row
  // there. Pixel 5 shows texel 5 / 2 = 2, which is 3.
  for (int x = 0; x < 12; ++x) EXPECT_EQ(canvas.Pixel(x, 0), columns[x / 2 % 4]) << x;
}

// What waits in the queue is drawn as the texture was when it was asked for.
TEST(Drawing, WaitingCommandsSeeTheOldTexture) {
  Canvas canvas(8, 2);
  VYR_Texture *texture =
      VYR_CreateTexture(canvas.renderer, VYR_PIXELFORMAT_XRGB8888, VYR_TEXTUREACCESS_STREAMING, 2, 2);
  for (int i = 0; i < 4; ++i) {
    uint32_t pixels[4];
    // The rounds fill the texture with 0x10, 0x20, 0x40 and 0x80, so each pair of columns tells
    // which state of the texture it was drawn from.
    std::fill_n(pixels, 4, 0x10u << i);
    ASSERT_TRUE(VYR_UpdateTexture(texture, nullptr, pixels, 8));
    VYR_FRect place = {float(2 * i), 0, 2, 2};
    ASSERT_TRUE(VYR_RenderTexture(canvas.renderer, texture, nullptr, &place));
  }
  // Nothing has been flushed by the test so far, and the queue must not depend on the texture any
  // longer. Were the copies drawn from its last content, all columns would show 0x80.
  VYR_DestroyTexture(texture);
  VYR_FlushRenderer(canvas.renderer);
  for (int x = 0; x < 8; ++x) EXPECT_EQ(canvas.Pixel(x, 1), 0x10u << (x / 2));
}

// An update of the texture that is drawn into once came before the drawing that waited.
TEST(Drawing, UpdatesOfATargetCoverWhatWasDrawn) {
  Canvas canvas(2, 1);
  for (VYR_PixelFormat format : {VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_BGRX8888}) {  // itself, by a companion
    VYR_Texture *target = VYR_CreateTexture(canvas.renderer, format, VYR_TEXTUREACCESS_TARGET, 2, 1);
    ASSERT_TRUE(VYR_SetRenderTarget(canvas.renderer, target)) << VYR_GetError();
    VYR_SetRenderDrawColor(canvas.renderer, 1, 2, 3, 255);
    VYR_RenderClear(canvas.renderer);
    // All bits set is white in either byte order, so one value serves both formats.
    const uint32_t white = UINT32_MAX;
    const VYR_Rect right = {1, 0, 1, 1};
    // The clear may still be waiting when this arrives. It has to be drawn first, or it would
    // cover the white pixel; the left pixel shows that the clear wasn't lost either.
    ASSERT_TRUE(VYR_UpdateTexture(target, &right, &white, 4)) << VYR_GetError();
    VYR_SetRenderTarget(canvas.renderer, nullptr);
    VYR_RenderTexture(canvas.renderer, target, nullptr, nullptr);
    VYR_DestroyTexture(target);
    EXPECT_EQ(canvas.Pixel(0, 0), 0x010203u);
    EXPECT_EQ(canvas.Pixel(1, 0), 0xFFFFFFu);
  }
}

// Turned pictures of another colour space were once darker than upright ones.
TEST(Drawing, TurnedPicturesKeepTheirBrightness) {
  Canvas canvas(24, 8);
  VYR_PropertiesID properties = VYR_CreateProperties();
  VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_CREATE_FORMAT, VYR_PIXELFORMAT_XRGB8888);
  VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_CREATE_COLORSPACE, VYR_COLORSPACE_SRGB_LINEAR);
  VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_CREATE_WIDTH, 8);
  VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_CREATE_HEIGHT, 8);
  VYR_Texture *texture = VYR_CreateTextureWithProperties(canvas.renderer, properties);
  VYR_DestroyProperties(properties);
  // A single colour throughout, so neither turning nor shrinking may change it, and the places can
  // be compared by one pixel each.
  const std::vector<uint32_t> pixels(64, 0x406080);
  ASSERT_TRUE(VYR_UpdateTexture(texture, nullptr, pixels.data(), 32)) << VYR_GetError();
  const VYR_FRect places[] = {{0, 0, 8, 8}, {8, 0, 8, 8}, {16, 1, 6, 6}};  // upright, turned, and made smaller first
  VYR_RenderTexture(canvas.renderer, texture, nullptr, &places[0]);
  for (int i : {1, 2})
    VYR_RenderTextureRotated(canvas.renderer, texture, nullptr, &places[i], 90, nullptr, VYR_FLIP_NONE);
  VYR_FlushRenderer(canvas.renderer);
  // Red of 0x40 in linear light is about 0x89 in sRGB. A value above 0x80 shows that the upright
  // copy was converted, so the comparison below isn't made with an unconverted one.
  EXPECT_GT(canvas.Pixel(4, 4), 0x800000u);
  for (int x : {12, 19}) EXPECT_EQ(canvas.Pixel(x, 4), canvas.Pixel(4, 4)) << x;
}

// Fills, lines, textures and triangles of one colour are one colour, also on surfaces whose format is meant for another
// colour space, and with brightness changed in between.
TEST(Drawing, EverythingHasTheSameColor) {
  for (VYR_PixelFormat format : {VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_XRGB2101010, VYR_PIXELFORMAT_ARGB2101010,
                                 VYR_PIXELFORMAT_RGB24, VYR_PIXELFORMAT_RGB565}) {
    Canvas canvas(10, 10, format);
    VYR_Texture *target = VYR_CreateTexture(canvas.renderer, format, VYR_TEXTUREACCESS_TARGET, 2, 2);
    VYR_SetRenderTarget(canvas.renderer, target);
    VYR_SetRenderDrawColor(canvas.renderer, 132, 64, 32, 255);
    VYR_RenderClear(canvas.renderer);
    VYR_SetRenderTarget(canvas.renderer, nullptr);
    VYR_Surface *surface = VYR_CreateSurface(2, 2, VYR_PIXELFORMAT_RGBA8888);
    // 0x84, 0x40, 0x20 is 132, 64, 32, the draw colour above, written in the order of this format.
    VYR_FillSurfaceRect(surface, nullptr, 0x844020FF);
    VYR_Texture *picture = VYR_CreateTextureFromSurface(canvas.renderer, surface);
    VYR_DestroySurface(surface);
    VYR_SetRenderDrawBlendMode(canvas.renderer, VYR_BLEND_ALPHA);
    // Rows 0 and 1 are a fill, 2 and 3 a copy of the target, 4 and 5 the same turned by half, and
    // 9 a copy of the picture. Lines go into rows 6 to 8.
    VYR_FRect rows[] = {{0, 0, 10, 2}, {0, 2, 10, 2}, {0, 4, 10, 2}, {0, 9, 10, 1}};
    VYR_RenderTexture(canvas.renderer, picture, nullptr, &rows[3]);
    VYR_RenderFillRect(canvas.renderer, &rows[0]);
    VYR_RenderTexture(canvas.renderer, target, nullptr, &rows[1]);
    VYR_RenderTextureRotated(canvas.renderer, target, nullptr, &rows[2], 180, nullptr, VYR_FLIP_NONE);
    VYR_RenderLine(canvas.renderer, 0, 6, 9, 6);
    VYR_SetRenderDrawColor(canvas.renderer, 66, 32, 16, 255);
    VYR_RenderLine(canvas.renderer, 0, 8, 9, 8);
    // Doubles 66, 32, 16 to the common colour for the line in row 7. The line in row 8 was asked
    // for before and must stay dark, so the scale may not reach back to commands that wait.
    VYR_SetRenderColorScale(canvas.renderer, 2);
    VYR_RenderLine(canvas.renderer, 0, 7, 9, 7);
    VYR_FlushRenderer(canvas.renderer);
    for (int y : {1, 2, 3, 4, 5, 6, 7, 9})
      EXPECT_EQ(canvas.Pixel(5, y), canvas.Pixel(5, 0)) << VYR_GetPixelFormatName(format) << " row " << y;
    EXPECT_NE(canvas.Pixel(5, 8), canvas.Pixel(5, 0));
  }
}

// The point goes through the palette twice: drawing has to find the entry for its colour, and
// reading back has to turn the index into that colour again. Reading must include the point
// although nothing was flushed.
TEST(Drawing, IndexedSurfacesAreReadWithTheirColors) {
  Canvas canvas(4, 4, VYR_PIXELFORMAT_INDEX8);
  const VYR_Color colors[] = {{0, 0, 0, 255}, {200, 100, 50, 255}};
  VYR_SetPaletteColors(VYR_CreateSurfacePalette(canvas.surface), colors, 0, 2);
  VYR_SetRenderDrawColor(canvas.renderer, 200, 100, 50, 255);
  VYR_RenderPoint(canvas.renderer, 2, 1);
  VYR_Surface *picture = VYR_RenderReadPixels(canvas.renderer, nullptr);
  EXPECT_EQ(Canvas::ColorAt(picture, 2, 1), 0xC86432u);
  VYR_DestroySurface(picture);
}

// Scales of zero, infinite places and sizes beyond all surfaces once became numbers out of range.
// The surfaces themselves can't be blended, tinted or turned.
TEST(Drawing, TexturesOfFewBitsDoWhatOthersDo) {
  for (VYR_PixelFormat format : {VYR_PIXELFORMAT_INDEX1LSB, VYR_PIXELFORMAT_INDEX1MSB, VYR_PIXELFORMAT_INDEX2LSB,
                                 VYR_PIXELFORMAT_INDEX2MSB, VYR_PIXELFORMAT_INDEX4LSB, VYR_PIXELFORMAT_INDEX4MSB}) {
    VYR_Surface *picture = VYR_CreateSurface(8, 8, format);
    const VYR_Color colors[] = {{200, 100, 60, 255}, {0, 0, 0, 255}};
    VYR_SetPaletteColors(VYR_CreateSurfacePalette(picture), colors, 0, 2);
    // Index 0, the bright colour, everywhere, then 0x11 in the first byte. Read as pixels of 1, 2
    // or 4 bits from either end, it gives at least one index of 1 and none above, so the palette
    // of two colours is enough.
    memset(picture->pixels, 0, size_t(picture->pitch) * 8);
    *static_cast<uint8_t *>(picture->pixels) = 0x11;  // something black in the upper left corner
    Canvas canvas(8, 8);
    canvas.Clear();
    VYR_Texture *texture = VYR_CreateTextureFromSurface(canvas.renderer, picture);
    VYR_DestroySurface(picture);
    ASSERT_TRUE(texture) << VYR_GetError();
    EXPECT_TRUE(VYR_SetTextureBlendMode(texture, VYR_BLEND_ADD));
    EXPECT_TRUE(VYR_SetTextureColorMod(texture, 255, 0, 255));
    EXPECT_TRUE(VYR_RenderTextureRotated(canvas.renderer, texture, nullptr, nullptr, 180, nullptr, VYR_FLIP_NONE));
    VYR_FlushRenderer(canvas.renderer);
    // The tint takes away green, so 200, 100, 60 becomes 200, 0, 60. After the half turn this
    // corner shows the lower right one of the picture, which has index 0.
    EXPECT_EQ(canvas.Pixel(0, 0), 0xC8003Cu) << VYR_GetPixelFormatName(format);
    int black = 0;
    // The row with the black pixels was the upper one and is now the lowest. Where exactly they
    // lie depends on the format, so one is enough.
    for (int x = 0; x < 8; ++x) black += !canvas.Pixel(x, 7);
    EXPECT_GT(black, 0) << VYR_GetPixelFormatName(format);
  }
}

// A surface may have a size but no memory behind it. Drawing on it has to be skipped and still
// reported as done. The renderer is destroyed before the surface it draws on.
TEST(Drawing, SurvivesSurfacesWithoutPixels) {
  VYR_Surface *hollow = VYR_CreateSurfaceFrom(8, 8, VYR_PIXELFORMAT_XRGB8888, nullptr, 0);
  VYR_Renderer *renderer = VYR_CreateSoftwareRenderer(hollow);
  VYR_RenderLine(renderer, 0, 0, 7, 5);
  EXPECT_TRUE(VYR_FlushRenderer(renderer));
  VYR_DestroyRenderer(renderer);
  VYR_DestroySurface(hollow);
}

// Feeds extreme places, sizes, scales and angles to each way of drawing; results are ignored, as
// many calls may rightly fail. What counts is that nothing crashes and that the renderer still
// draws properly afterwards.
TEST(Drawing, SurvivesStrangeNumbers) {
  Canvas canvas(32, 32);
  VYR_Texture *sprite = CreateSprite(canvas.renderer);
  const float values[] = {0, -1, 0.3f, 1e9f, -1e9f, 3e38f, INFINITY, -INFINITY, NAN, 40};
  const int numbers[] = {0, 5, 1 << 30, INT32_MAX, -(1 << 30), INT32_MIN};
  std::mt19937 random(3);
  for (int i = 0; i < 3000; ++i) {
    auto value = [&] { return values[random() % std::size(values)]; };
    auto number = [&] { return numbers[random() % std::size(numbers)]; };
    VYR_FRect rect = {value(), value(), value(), value()}, source = {value(), value(), value(), value()};
    // Scale, clip rectangle and viewport change just now and then, so that many shapes meet each
    // odd combination, and the three change in different rounds or together.
    if (i % 50 == 0) VYR_SetRenderScale(canvas.renderer, value(), value());
    VYR_Rect area = {number(), number(), number(), number()};
    if (i % 20 == 0) VYR_SetRenderClipRect(canvas.renderer, &area);
    if (i % 20 == 10) VYR_SetRenderViewport(canvas.renderer, i % 3 ? &area : nullptr);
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
    // Flushed in each round, so that the numbers reach the drawing itself and not just the queue.
    VYR_FlushRenderer(canvas.renderer);
  }
  // Back to plain settings, or the leftover scale, viewport or clip rectangle could hide the last
  // two drawings.
  VYR_SetRenderScale(canvas.renderer, 1, 1);
  VYR_SetRenderViewport(canvas.renderer, nullptr);
  VYR_SetRenderClipRect(canvas.renderer, nullptr);
  canvas.Clear();
  VYR_SetRenderDrawColor(canvas.renderer, 9, 9, 9, 255);
  VYR_SetRenderDrawBlendMode(canvas.renderer, VYR_BLEND_NONE);
  VYR_RenderPoint(canvas.renderer, 31, 31);
  // Deep inside a texture: one texel alone fills the surface.
  VYR_FRect deep = {-105000, -105000, 240000, 240000};
  // A texel is 240000 / 24 = 10000 pixels wide here. The surface starts at 105000, the middle of
  // texel 10, which spans -5000 to 5000 on it. The copy must cover the point of colour 9 drawn
  // before, and its blue shows that the right texel was found.
  VYR_RenderTexture(canvas.renderer, sprite, nullptr, &deep);
  VYR_FlushRenderer(canvas.renderer);
  EXPECT_NE(canvas.Pixel(31, 31), 0x090909u);
  EXPECT_EQ(canvas.Pixel(31, 31) & 0xFF, 160u);
}
