// Whole pictures by two drivers of the renderer, beside pixman; triangles beside Mesa's software renderer.
// peer: pixman-1
// peer: osmesa
#include <GL/osmesa.h>
#include <pixman.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>

#include <cmath>
#include <random>
#include <string>

#include "bench.h"

namespace {
// Draws the same pictures once through the renderer and once through a peer, and hands both to
// Compare as lambdas. Screen gives each side a target of the same size, and Sprite holds one
// picture in the two forms that the sides expect. main runs sprites, rectangles, tiles and
// triangles on a software renderer, which needs no window, and then the sprites again on the
// overlay driver. Transform changes a pixman image in place, so its setting lasts until the next
// call.
constexpr int kWidth = 1280, kHeight = 720;

struct Screen {
  explicit Screen(VYR_Renderer *renderer) : renderer(renderer) {}
  VYR_Renderer *renderer;
  // Must stay before image: members are initialised in this order, and image takes pixels.data().
  // Pixman draws straight into this memory, so the vector must not be resized.
  std::vector<uint32_t> pixels = std::vector<uint32_t>(kWidth * kHeight);
  pixman_image_t *image = pixman_image_create_bits(PIXMAN_x8r8g8b8, kWidth, kHeight, pixels.data(), kWidth * 4);
};

// A round sprite with a soft edge; what lies around it is transparent.
struct Sprite {
  // Builds the picture twice: with straight alpha in a surface for the renderer, and with
  // premultiplied alpha in pixels, as pixman expects it.
  Sprite(Screen &screen, int size) : size(size), pixels(size_t(size) * size) {
    VYR_Surface *surface = VYR_CreateSurface(size, size, VYR_PIXELFORMAT_ARGB8888);
    for (int y = 0; y < size; ++y) {
      for (int x = 0; x < size; ++x) {
        // The 0.5 measures from the middle of a pixel. edge is the depth inside the circle: at 1.5
        // pixels alpha is 1.5 * 85 = 127, and from 3 pixels inwards it is 255.
        double distance = std::hypot(x + 0.5 - size / 2.0, y + 0.5 - size / 2.0), edge = size / 2.0 - distance;
        auto alpha = uint8_t(edge <= 0 ? 0 : edge >= 3 ? 255 : edge * 85);
        VYR_WriteSurfacePixel(surface, x, y, uint8_t(x * 5), uint8_t(y * 5), 200, alpha);
        // Red and green wrap at 256 as in the casts above, then alpha scales them: with alpha 127,
        // the blue of 200 becomes 200 * 127 / 255 = 99.
        pixels[size_t(y) * size + x] = uint32_t(alpha) << 24 | uint32_t(x * 5 & 255) * alpha / 255 << 16 |
                                       uint32_t(y * 5 & 255) * alpha / 255 << 8 | 200u * alpha / 255;
      }
    }
    texture = VYR_CreateTextureFromSurface(screen.renderer, surface);
    VYR_DestroySurface(surface);
    image = pixman_image_create_bits(PIXMAN_a8r8g8b8, size, size, pixels.data(), size * 4);
  }
  int size;
  std::vector<uint32_t> pixels;
  VYR_Texture *texture;
  pixman_image_t *image;
};

// Pixman's matrix leads from a target pixel back to the source, so the steps undo the drawing: the
// middle of the enlarged square goes to the origin, turn and scale are reversed, and the origin
// goes to the middle of the picture. Each step works on the result of the one before, so their
// order matters. With size 32 and scale 1.5, target point 24 becomes 0 and then source point 16.
void Transform(pixman_image_t *image, double angle, double scale, double size, bool smooth) {
  pixman_f_transform_t way;
  pixman_f_transform_init_identity(&way);
  pixman_f_transform_translate(&way, nullptr, -size * scale / 2, -size * scale / 2);
  pixman_f_transform_rotate(&way, nullptr, std::cos(-angle), std::sin(-angle));
  pixman_f_transform_scale(&way, nullptr, 1 / scale, 1 / scale);
  pixman_f_transform_translate(&way, nullptr, size / 2, size / 2);
  pixman_transform_t fixed;
  pixman_transform_from_pixman_f_transform(&fixed, &way);
  pixman_image_set_transform(image, &fixed);
  pixman_image_set_filter(image, smooth ? PIXMAN_FILTER_BILINEAR : PIXMAN_FILTER_NEAREST, nullptr, 0);
}

void CompareSprites(Screen &screen) {
  std::mt19937 random(1);
  std::vector<VYR_FRect> places;
  // The fixed seed repeats the same places in each run. x goes from -16 to 1263, so some sprites
  // hang over an edge and must be clipped.
  for (int i = 0; i < 10000; ++i)
    places.push_back({float(random() % kWidth) - 16, float(random() % kHeight) - 16, 32, 32});
  Sprite sprite(screen, 32);
  auto draw = [&](float size, double angle) {
    for (VYR_FRect place : places) {
      place.w = place.h = size;
      VYR_RenderTextureRotated(screen.renderer, sprite.texture, nullptr, &place, angle, nullptr, VYR_FLIP_NONE);
    }
    // Commands may still be queued, so the flush belongs to the measured work.
    VYR_FlushRenderer(screen.renderer);
  };
  auto peer = [&](int size) {
    for (const VYR_FRect &place : places) {
      pixman_image_composite32(PIXMAN_OP_OVER, sprite.image, nullptr, screen.image, 0, 0, 0, 0, int(place.x),
                               int(place.y), size, size);
    }
  };
  Compare(
      "10000 sprites", [&] { draw(32, 0); }, "pixman", [&] { peer(32); });
  for (bool smooth : {false, true}) {
    std::string kind = smooth ? ", smooth" : "";
    VYR_SetTextureScaleMode(sprite.texture, smooth ? VYR_SCALEMODE_LINEAR : VYR_SCALEMODE_NEAREST);
    Transform(sprite.image, 0, 1.5, 32, smooth);
    Compare(("10000 scaled sprites" + kind).c_str(), [&] { draw(48, 0); }, "pixman", [&] { peer(48); }, 11);
    // Radians here, degrees for the renderer: 0.5 is about 28.65 degrees. The box round a square
    // of 32 turned that far measures 32 * (0.878 + 0.479) = 43.4, hence the peer's 44.
    Transform(sprite.image, 0.5, 1, 32, smooth);
    Compare(("10000 turned sprites" + kind).c_str(), [&] { draw(32, 28.65); }, "pixman", [&] { peer(44); }, 11);
    VYR_SetTextureColorMod(sprite.texture, 255, 200, 100);
    Compare(("10000 turned, tinted sprites" + kind).c_str(), [&] { draw(32, 28.65); }, "untinted", [&] { peer(44); },
            11);
    // Back to no tint, or the smooth round would begin with one.
    VYR_SetTextureColorMod(sprite.texture, 255, 255, 255);
  }
  Transform(sprite.image, 0, 1, 32, false);
}

void CompareRectangles(Screen &screen) {
  std::mt19937 random(2);
  std::vector<VYR_FRect> rects;
  std::vector<pixman_box32_t> boxes;
  for (int i = 0; i < 1000; ++i) {
    int x = int(random() % kWidth), y = int(random() % kHeight), w = int(random() % 200), h = int(random() % 60);
    // Cuts off what passes the right or lower edge: x = 1200 with w = 150 leaves 80. A width or
    // height of 0 can occur.
    w = std::min(w, kWidth - x), h = std::min(h, kHeight - y);
    rects.push_back({float(x), float(y), float(w), float(h)});
    boxes.push_back({x, y, x + w, y + h});
  }
  VYR_SetRenderDrawBlendMode(screen.renderer, VYR_BLEND_ALPHA);
  VYR_SetRenderDrawColor(screen.renderer, 200, 100, 50, 128);
  // Premultiplied, with 16 bits a channel: 200 at alpha 128 is about 100, and 100 * 257 = 25700.
  // Alpha itself is 128 * 257 = 32896.
  const pixman_color_t color = {25700, 12850, 6425, 32896};
  Compare(
      "1000 blended rectangles",
      [&] {
        VYR_RenderFillRects(screen.renderer, rects.data(), int(rects.size()));
        VYR_FlushRenderer(screen.renderer);
      },
      "pixman",
      [&] { pixman_image_fill_boxes(PIXMAN_OP_OVER, screen.image, &color, int(boxes.size()), boxes.data()); });
}

void CompareTiles(Screen &screen) {
  Sprite tile(screen, 64);
  VYR_SetTextureBlendMode(tile.texture, VYR_BLEND_NONE);
  // Lets a single composite call cover the window with the 64 pixels of the tile.
  pixman_image_set_repeat(tile.image, PIXMAN_REPEAT_NORMAL);
  Compare(
      "window full of tiles",
      [&] {
        VYR_RenderTextureTiled(screen.renderer, tile.texture, nullptr, 1, nullptr);
        VYR_FlushRenderer(screen.renderer);
      },
      "pixman",
      [&] {
        pixman_image_composite32(PIXMAN_OP_SRC, tile.image, nullptr, screen.image, 0, 0, 0, 0, 0, 0, kWidth, kHeight);
      });
  VYR_FRect large = {-1000, -1000, 4000, 4000};
  VYR_SetTextureScaleMode(tile.texture, VYR_SCALEMODE_LINEAR);
  Transform(tile.image, 0, 4000 / 64.0, 64, true);
  Compare(
      "window full of a scaled picture",
      [&] {
        VYR_RenderTexture(screen.renderer, tile.texture, nullptr, &large);
        VYR_FlushRenderer(screen.renderer);
      },
      "pixman",
      [&] {
        // The enlarged picture begins at -1000, so the window's corner lies 1000 pixels inside it.
        // The transform leads that point to 1000 / 62.5 = 16 in the tile.
        pixman_image_composite32(PIXMAN_OP_SRC, tile.image, nullptr, screen.image, 1000, 1000, 0, 0, 0, 0, kWidth,
                                 kHeight);
      });
}

// A net of triangles over the whole window, bent so that they are no rectangles.
void CompareTriangles(Screen &screen, int cells) {
  std::vector<VYR_Vertex> vertices;
  std::vector<int> indices;
  for (int y = 0; y <= cells; ++y) {
    for (int x = 0; x <= cells; ++x) {
      float u = float(x) / float(cells), v = float(y) / float(cells), bend = 6 * std::sin(u * 9 + v * 5);
      vertices.push_back({{u * kWidth + bend, v * kHeight + bend}, {1, 1, 1, 1}, {u, v}});
      if (x == cells || y == cells) continue;
      // a and b are the upper corners, c and d the ones a row of cells + 1 vertices later. Both
      // triangles share the edge from a to d. With 8 cells, x = 2 and y = 1 give 11, 12, 20 and
      // 21.
      int a = y * (cells + 1) + x, b = a + 1, c = a + cells + 1, d = c + 1;
      indices.insert(indices.end(), {a, b, d, a, d, c});
    }
  }
  Sprite sprite(screen, 256);
  OSMesaContext context = OSMesaCreateContextExt(OSMESA_BGRA, 0, 0, 0, nullptr);
  std::vector<uint32_t> buffer(kWidth * kHeight);
  // Mesa draws into buffer, which must therefore outlive the context. Without a context there is
  // no comparison.
  if (!context || !OSMesaMakeCurrent(context, buffer.data(), GL_UNSIGNED_BYTE, kWidth, kHeight)) return;
  glOrtho(0, kWidth, kHeight, 0, -1, 1);
  glBindTexture(GL_TEXTURE_2D, 1);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, sprite.size, sprite.size, 0, GL_BGRA, GL_UNSIGNED_BYTE, sprite.pixels.data());
  // The default filter wants mipmaps; with this one level the texture would be incomplete and
  // would not be applied.
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
  glEnableClientState(GL_VERTEX_ARRAY);
  glEnableClientState(GL_COLOR_ARRAY);
  glEnableClientState(GL_TEXTURE_COORD_ARRAY);
  // GL keeps these pointers into the renderer's own vertices and reads them at each draw, so the
  // vector must not change from here on.
  glVertexPointer(2, GL_FLOAT, sizeof(VYR_Vertex), &vertices[0].position);
  glColorPointer(4, GL_FLOAT, sizeof(VYR_Vertex), &vertices[0].color);
  glTexCoordPointer(2, GL_FLOAT, sizeof(VYR_Vertex), &vertices[0].tex_coord);
  std::string count = std::to_string(2 * cells * cells);
  for (bool textured : {false, true}) {
    for (bool blended : {false, true}) {
      // The vertex colours are opaque, so blending would not change plain triangles.
      if (blended && !textured) continue;
      std::string name = count + (textured ? " textured" : " plain") + (blended ? ", blended" : "") + " triangles";
      VYR_SetTextureBlendMode(sprite.texture, blended ? VYR_BLEND_ALPHA : VYR_BLEND_NONE);
      VYR_SetRenderDrawBlendMode(screen.renderer, VYR_BLEND_NONE);
      (textured ? glEnable : glDisable)(GL_TEXTURE_2D);
      (blended ? glEnable : glDisable)(GL_BLEND);
      glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
      Compare(
          name.c_str(),
          [&] {
            VYR_RenderGeometry(screen.renderer, textured ? sprite.texture : nullptr, vertices.data(),
                               int(vertices.size()), indices.data(), int(indices.size()));
            VYR_FlushRenderer(screen.renderer);
          },
          "Mesa",
          [&] {
            glDrawElements(GL_TRIANGLES, GLsizei(indices.size()), GL_UNSIGNED_INT, indices.data());
            glFinish();
          },
          11);
    }
  }
  OSMesaDestroyContext(context);
}
}  // namespace

int main(int, char *[]) {
  Screen screen(VYR_CreateSoftwareRenderer(VYR_CreateSurface(kWidth, kHeight, VYR_PIXELFORMAT_XRGB8888)));
  CompareSprites(screen);
  CompareRectangles(screen);
  CompareTiles(screen);
  CompareTriangles(screen, 8);
  CompareTriangles(screen, 100);

  VYR_Window *window;
  VYR_Renderer *renderer;
  // Must come before the renderer is created, which is when a driver is chosen.
  VYR_SetHint("VYR_RENDER_DRIVER", "overlay");
  if (!VYR_Init(VYR_INIT_VIDEO) || !VYR_CreateWindowAndRenderer("", kWidth, kHeight, 0, &window, &renderer))
    return std::puts(VYR_GetError()), 1;
  std::puts("The overlay driver:");
  Screen layer(renderer);
  CompareSprites(layer);
  VYR_Quit();
}
