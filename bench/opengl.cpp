// What the renderer takes for each picture before OpenGL draws it, beside arrays written by hand for the same OpenGL.
// All lies outside of the window, so that the pixels cost nothing.
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>

#include <cstdlib>
#include <random>

#include "bench.h"

namespace {
// The window is 1280 wide, so whatever starts at x = 2000 lies to the right of it.
constexpr float kOutside = 2000;
// The standard values of OpenGL, written out as no OpenGL header is included.
enum : unsigned {
  GL_TRIANGLES = 0x0004,
  GL_TEXTURE_2D = 0x0DE1,
  GL_FLOAT = 0x1406,
  GL_VERTEX_ARRAY = 0x8074,
  GL_COLOR_ARRAY = 0x8076,
  GL_TEXTURE_COORD_ARRAY = 0x8078
};

template <class Function>
Function *Find(const char *name) {
  auto *function = reinterpret_cast<Function *>(VYR_GL_GetProcAddress(name));
  if (!function) std::exit(1);
  return function;
}

// One call draws what is in the arrays.
class Batch {
 public:
  // The caller fills in three for each triangle. Draw empties the vector, but its memory stays for
  // the next batch.
  std::vector<VYR_Vertex> vertices;

  // Needs at least one vertex, as the arrays are found from the first one. With texture 0 only the
  // colours are drawn.
  void Draw(int texture) {
    if (texture) bind_(GL_TEXTURE_2D, unsigned(texture)), enable_(GL_TEXTURE_2D);
    for (unsigned array : kArrays) enable_array_(array);
    // The three arrays lie interleaved in one: each begins at its own field and steps by a whole
    // VYR_Vertex. OpenGL reads this memory during the draw call, so the vector must not change
    // before that.
    position_(2, GL_FLOAT, sizeof(VYR_Vertex), &vertices[0].position);
    color_(4, GL_FLOAT, sizeof(VYR_Vertex), &vertices[0].color);
    texel_(2, GL_FLOAT, sizeof(VYR_Vertex), &vertices[0].tex_coord);
    draw_(GL_TRIANGLES, 0, int(vertices.size()));
    // What was enabled is disabled again, so that the next batch and the renderer do not start
    // with these arrays on.
    for (unsigned array : kArrays) disable_array_(array);
    if (texture) disable_(GL_TEXTURE_2D);
    vertices.clear();
  }

 private:
  using Pointer = void(int size, unsigned type, int stride, const void *pointer);
  static constexpr unsigned kArrays[] = {GL_VERTEX_ARRAY, GL_COLOR_ARRAY, GL_TEXTURE_COORD_ARRAY};
  void (*bind_)(unsigned, unsigned) = Find<void(unsigned, unsigned)>("glBindTexture");
  void (*enable_)(unsigned) = Find<void(unsigned)>("glEnable");
  void (*disable_)(unsigned) = Find<void(unsigned)>("glDisable");
  void (*enable_array_)(unsigned) = Find<void(unsigned)>("glEnableClientState");
  void (*disable_array_)(unsigned) = Find<void(unsigned)>("glDisableClientState");
  Pointer *position_ = Find<Pointer>("glVertexPointer"), *color_ = Find<Pointer>("glColorPointer"),
          *texel_ = Find<Pointer>("glTexCoordPointer");
  void (*draw_)(unsigned, int, int) = Find<void(unsigned, int, int)>("glDrawArrays");
};

void CompareSprites(VYR_Renderer *renderer, Batch &batch, int kinds) {
  constexpr int kCount = 10000;
  // The fixed seed gives the same places in each run. In the braces below x is drawn before y, as
  // such lists are evaluated from left to right.
  std::mt19937 random(1);
  std::vector<VYR_FRect> places;
  for (int i = 0; i < kCount; ++i) places.push_back({kOutside + float(random() % 1000), float(random() % 700), 32, 32});
  std::vector<VYR_Texture *> textures;
  std::vector<int> names;
  for (int i = 0; i < kinds; ++i) {
    textures.push_back(VYR_CreateTexture(renderer, VYR_PIXELFORMAT_ARGB8888, VYR_TEXTUREACCESS_STATIC, 32, 32));
    // Asks for OpenGL's own name of the texture, so that both sides draw with the same ones.
    names.push_back(int(VYR_GetNumberProperty(VYR_GetTextureProperties(textures[i]), "VYR.texture.opengl.texture", 0)));
  }
  // With 8 textures, 1250 sprites in a row share one. kinds must divide 10000 evenly: with 3, each
  // would be 3333 and the last sprite would ask for texture 9999 / 3333 = 3, past the end.
  const int each = kCount / kinds;
  auto ours = [&] {
    for (int i = 0; i < kCount; ++i) VYR_RenderTexture(renderer, textures[i / each], nullptr, &places[i]);
    // The renderer may only have queued the sprites so far. The flush brings their way to OpenGL
    // into the measured time.
    VYR_FlushRenderer(renderer);
  };
  auto by_hand = [&] {
    for (int i = 0; i < kCount; ++i) {
      const VYR_FRect &to = places[i];
      const float right = to.x + to.w, bottom = to.y + to.h;
      const VYR_Vertex corners[] = {{{to.x, to.y}, {1, 1, 1, 1}, {0, 0}},
                                    {{right, to.y}, {1, 1, 1, 1}, {1, 0}},
                                    {{right, bottom}, {1, 1, 1, 1}, {1, 1}},
                                    {{to.x, bottom}, {1, 1, 1, 1}, {0, 1}}};
      // Two triangles that share the diagonal from corner 0 to corner 2, so a sprite takes six
      // vertices.
      for (int corner : {0, 1, 2, 0, 2, 3}) batch.vertices.push_back(corners[corner]);
      // A batch can have only one texture, so it is drawn at the last sprite of each run: with 8
      // textures at i = 1249, 2499 and so on up to 9999.
      if (i % each == each - 1) batch.Draw(names[i / each]);
    }
  };
  Compare(kinds == 1 ? "10000 sprites" : "10000 sprites from 8 textures", ours, "OpenGL by hand", by_hand);
  for (VYR_Texture *texture : textures) VYR_DestroyTexture(texture);
}

void CompareTriangles(VYR_Renderer *renderer, Batch &batch) {
  constexpr int kCount = 100000, kAcross = 250;
  std::vector<VYR_Vertex> vertices;
  std::vector<int> indices;
  // A grid of 250 points across. The last cell, 49999, reaches up to point 49999 + 251 = 50250,
  // and the 50252 points made here cover that.
  for (int i = 0; i < kCount / 2 + kAcross + 2; ++i)
    vertices.push_back({{kOutside + float(i % kAcross), float(i / kAcross)}, {1, 0.5f, 0, 1}, {0, 0}});
  for (int i = 0; i < kCount / 2; ++i)
    indices.insert(indices.end(), {i, i + 1, i + kAcross, i + 1, i + kAcross, i + kAcross + 1});
  auto ours = [&] {
    VYR_RenderGeometry(renderer, nullptr, vertices.data(), int(vertices.size()), indices.data(), int(indices.size()));
    VYR_FlushRenderer(renderer);
  };
  auto by_hand = [&] {
    // glDrawArrays takes no indices, so each one is replaced by its vertex: 300000 copies for each
    // picture.
    for (int index : indices) batch.vertices.push_back(vertices[index]);
    batch.Draw(0);
  };
  Compare("100000 triangles", ours, "OpenGL by hand", by_hand);
}
}  // namespace

int main() {
  VYR_Init(VYR_INIT_VIDEO);
  VYR_Window *window = VYR_CreateWindow("OpenGL", 1280, 720, VYR_WINDOW_HIDDEN);
  VYR_Renderer *renderer = VYR_CreateRenderer(window, "opengl");
  // The comma prints the message first and then makes 1 the result of main.
  if (!renderer) return std::fprintf(stderr, "%s\n", VYR_GetError()), 1;
  // Looks up its functions as it is built, so it comes after the renderer, whose textures it draws
  // with.
  Batch batch;
  CompareSprites(renderer, batch, 1);
  CompareSprites(renderer, batch, 8);
  CompareTriangles(renderer, batch);
  VYR_Quit();
}
