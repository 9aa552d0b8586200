/* Lanterns over the sea: sprites, triangles, tiles and text, drawn with the 2D renderer.

   Click to let lanterns rise, F for the full screen, Escape to leave.
   showcase SECONDS PICTURE   ends by itself and saves the last picture */
#include <math.h>
#include <stdio.h>
#include <stdlib.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>

/* Runs an animated scene in one loop: main handles the waiting events, works out the time and
   draws the frame from back to front, sky, crystal, lanterns, sea and text. The functions share
   one Show, which Prepare must fill with window and textures before anything is drawn. The sky is
   painted into a texture and again only when the output size changes, while crystal and sea are
   computed from the time in each frame. Lanterns keep their positions between frames, in an array
   that Release fills and DrawLanterns moves. */
enum { kMostLanterns = 2000, kLanternSizes = 4 };

typedef struct Lantern {
  /* The middle of the lantern in pixels, its rise in pixels a second, and an offset that keeps the
     lanterns from swaying in step. */
  float x, y, speed, phase;
  int size;
} Lantern;

typedef struct Show {
  VYR_Window *window;
  VYR_Renderer *renderer;
  VYR_Texture *sky; /* as large as the window; drawn anew when that changes */
  VYR_Texture *wave, *lanterns[kLanternSizes];
  Lantern flying[kMostLanterns];
  /* The first count entries of flying are in use. The size starts at 0 by 0, so the first frame
     finds it changed and draws the sky. */
  int count, w, h;
} Show;

static float Random(float low, float high) { return low + VYR_RandomFloat() * (high - low); }
/* The limits come before the cast, because C leaves converting a float outside the byte's range
   undefined. MakeWave needs them: 70 - depth * 2 goes below 0 once depth passes 35. */
static uint8_t ToByte(float value) { return (uint8_t)(value < 0 ? 0 : value > 255 ? 255 : value); }

/* A glowing paper lantern. */
static VYR_Texture *MakeLantern(VYR_Renderer *renderer, int size) {
  VYR_Surface *picture = VYR_CreateSurface(size, size, VYR_PIXELFORMAT_ARGB8888);
  VYR_Texture *texture;
  int x, y;
  if (!picture) return NULL;
  for (y = 0; y < size; ++y) {
    for (x = 0; x < size; ++x) {
      float u = (x + 0.5f) / size * 2 - 1, v = (y + 0.5f) / size * 2 - 1;
      float glow = 1 - sqrtf(u * u + v * v), paper = fabsf(u) < 0.34f - 0.1f * v && fabsf(v) < 0.5f;
      /* The paper is nearly opaque and brightest at v = 0.3, below the middle; at its top edge, v
         = -0.5, the light is 0.6. Around it the glow fades with the square: alpha 37 halfway out,
         0 at the rim. */
      float alpha = paper ? 235 : glow > 0 ? 150 * glow * glow : 0, light = paper ? 1 - 0.5f * fabsf(v - 0.3f) : 1;
      VYR_WriteSurfacePixel(picture, x, y, ToByte(255 * light), ToByte((paper ? 178 : 150) * light),
                            ToByte((paper ? 84 : 60) * light), ToByte(alpha));
    }
  }
  texture = VYR_CreateTextureFromSurface(renderer, picture);
  VYR_DestroySurface(picture);
  return texture;
}

/* One crest, to be repeated along the water. */
static VYR_Texture *MakeWave(VYR_Renderer *renderer) {
  VYR_Surface *picture = VYR_CreateSurface(128, 64, VYR_PIXELFORMAT_ARGB8888);
  VYR_Texture *texture;
  int x, y;
  if (!picture) return NULL;
  for (x = 0; x < 128; ++x) {
    /* One whole sine over 128 columns, so the right edge runs on into the left one when the wave
       is tiled. The crest lies between 3 and 17; pixels above it stay transparent, as a new
       surface is zeroed. */
    float crest = 10 + 7 * sinf(x * 6.2831853f / 128);
    for (y = 0; y < 64; ++y) {
      float depth = y - crest;
      if (depth >= 0)
        VYR_WriteSurfacePixel(picture, x, y, ToByte(70 - depth * 2), ToByte(120 - depth * 2), ToByte(160 - depth), 255);
    }
  }
  texture = VYR_CreateTextureFromSurface(renderer, picture);
  VYR_DestroySurface(picture);
  return texture;
}

static void DrawSky(Show *show) {
  VYR_Vertex corners[4] = {{{0, 0}, {0.02f, 0.03f, 0.10f, 1}, {0, 0}},
                           {{0, 0}, {0.05f, 0.04f, 0.16f, 1}, {0, 0}},
                           {{0, 0}, {0.45f, 0.20f, 0.30f, 1}, {0, 0}},
                           {{0, 0}, {0.30f, 0.16f, 0.32f, 1}, {0, 0}}};
  const int indices[] = {0, 1, 2, 0, 2, 3};
  int i;
  corners[1].position.x = corners[2].position.x = (float)show->w;
  corners[2].position.y = corners[3].position.y = (float)show->h;
  VYR_DestroyTexture(show->sky);
  show->sky = VYR_CreateTexture(show->renderer, VYR_PIXELFORMAT_XRGB8888, VYR_TEXTUREACCESS_TARGET, show->w, show->h);
  VYR_SetRenderTarget(show->renderer, show->sky);
  VYR_RenderGeometry(show->renderer, NULL, corners, 4, indices, 6);
  for (i = 0; i < show->w * show->h / 4000; ++i) {
    float light = Random(0.3f, 1);
    VYR_SetRenderDrawColorFloat(show->renderer, light, light, light * 0.9f, 1);
    VYR_RenderPoint(show->renderer, Random(0, (float)show->w), Random(0, show->h * 0.7f));
  }
  /* Back to the window; otherwise the rest of the frame would be drawn into the sky. */
  VYR_SetRenderTarget(show->renderer, NULL);
}

/* A crystal that turns: an octahedron, its faces lit from the left. */
static void DrawCrystal(Show *show, float time) {
  static const float points[6][3] = {{0, -1.4f, 0}, {1, 0, 0}, {0, 0, 1}, {-1, 0, 0}, {0, 0, -1}, {0, 1.4f, 0}};
  float size = show->h * 0.13f, x = show->w * 0.82f, y = show->h * 0.28f, c = cosf(time * 0.7f), s = sinf(time * 0.7f);
  VYR_Vertex faces[24];
  int count = 0, i, j;
  for (i = 0; i < 8; ++i) {
    int corner[3] = {i < 4 ? 0 : 5, 1 + i % 4, 1 + (i + 1) % 4};
    /* The angle a points out of the middle of the face, 45 degrees for i = 0. Turned with the
       crystal, its depth part tells whether the face is seen, and its sideways part how far it
       looks to the right, away from the light. The body is convex, so the faces that remain need
       no sorting. */
    float a = (i % 4 + 0.5f) * 1.5707963f, facing = sinf(a) * c + cosf(a) * s, light = cosf(a) * c - sinf(a) * s;
    if (facing <= 0) continue; /* it looks away */
    for (j = 0; j < 3; ++j) {
      const float *p = points[corner[j]];
      float shade = 0.55f - 0.35f * light + (i < 4 ? 0.1f : -0.1f);
      VYR_Vertex vertex = {{x + size * (p[0] * c - p[2] * s), y + size * p[1]}, {0, 0, 0, 1}, {0, 0}};
      vertex.color.r = shade * 0.7f, vertex.color.g = shade * (j ? 0.9f : 1.1f), vertex.color.b = shade * 1.2f;
      faces[count++] = vertex;
    }
  }
  VYR_RenderGeometry(show->renderer, NULL, faces, count, NULL, 0);
}

static void Release(Show *show, float x, float y, int count) {
  for (; count > 0 && show->count < kMostLanterns; --count) {
    Lantern *lantern = &show->flying[show->count++];
    lantern->size = (int)Random(0, kLanternSizes - 0.01f);
    lantern->x = x + Random(-30, 30), lantern->y = y + Random(-30, 30);
    lantern->speed = Random(12, 26) * (1 + lantern->size * 0.5f), lantern->phase = Random(0, 6);
  }
}

static void DrawLanterns(Show *show, float time, float step) {
  int i;
  for (i = 0; i < show->count; ++i) {
    Lantern *lantern = &show->flying[i];
    VYR_Texture *texture = show->lanterns[lantern->size];
    VYR_FRect place = {0, 0, (float)texture->w, (float)texture->h};
    lantern->y -= lantern->speed * step;
    /* Once it is wholly above the top, it starts again at the height of the sea's first row, which
       is drawn later and so lies in front of it. */
    if (lantern->y < -place.h) lantern->y = show->h * 0.8f, lantern->x = Random(0, (float)show->w);
    place.x = lantern->x + 8 * sinf(time + lantern->phase) - place.w / 2;
    place.y = lantern->y - place.h / 2;
    VYR_RenderTexture(show->renderer, texture, NULL, &place);
  }
}

static void DrawSea(Show *show, float time) {
  float scale = show->h / 640.0f; /* each row reaches the next one in windows of any height */
  int row;
  for (row = 0; row < 4; ++row) {
    /* The row drifts to the right, then jumps back by 128, exactly one tile, which can't be seen.
       Since shift is above 0 and at most 128, the extra 256 in the width below covers the right
       edge at any moment. */
    float shift = 128 - fmodf(time * (12 + 9 * row) + 40 * row, 128), rise = 4 * sinf(time + row);
    VYR_FRect place = {-shift * scale, show->h * (0.80f + 0.055f * row) + rise * scale, show->w + 256 * scale,
                       64 * scale};
    /* The nearest row, 3, is the brightest with 250 and 240; a fifth row would give 290 and wrap
       around in the byte. */
    VYR_SetTextureColorMod(show->wave, (uint8_t)(130 + 40 * row), (uint8_t)(130 + 40 * row), (uint8_t)(150 + 30 * row));
    VYR_RenderTextureTiled(show->renderer, show->wave, NULL, scale, &place);
  }
}

static void DrawText(Show *show, int rate) {
  char text[80];
  snprintf(text, sizeof text, "%d lanterns, %d pictures a second", show->count, rate);
  VYR_SetRenderScale(show->renderer, 2, 2);
  VYR_SetRenderDrawColor(show->renderer, 255, 236, 200, 255);
  VYR_RenderDebugText(show->renderer, 12, 12, text);
  /* The scale holds for everything drawn later, the next frame too, so it has to go back to 1. */
  VYR_SetRenderScale(show->renderer, 1, 1);
  VYR_SetRenderDrawColor(show->renderer, 190, 180, 200, 255);
  VYR_RenderDebugText(show->renderer, 24, 48, "Click: more lanterns   F: full screen   Escape: leave");
}

/* False when the user wants to leave. */
static bool Answer(Show *show, const VYR_Event *event) {
  if (event->type == VYR_EVENT_QUIT) return false;
  if (event->type == VYR_EVENT_MOUSE_BUTTON_DOWN) Release(show, event->button.x, event->button.y, 20);
  if (event->type == VYR_EVENT_KEY_DOWN && event->key.keycode == VYR_KEY_ESCAPE) return false;
  if (event->type == VYR_EVENT_KEY_DOWN && event->key.keycode == 'f' && !event->key.repeat) {
    VYR_SetWindowFullscreen(show->window, !(VYR_GetWindowFlags(show->window) & VYR_WINDOW_FULLSCREEN));
  }
  return true;
}

static bool Prepare(Show *show) {
  int i;
  if (!VYR_Init(VYR_INIT_VIDEO) ||
      !VYR_CreateWindowAndRenderer("vyr3", 1024, 640, VYR_WINDOW_RESIZABLE, &show->window, &show->renderer)) {
    return false;
  }
  VYR_SetRenderVSync(show->renderer, 1);
  show->wave = MakeWave(show->renderer);
  for (i = 0; i < kLanternSizes; ++i) {
    show->lanterns[i] = MakeLantern(show->renderer, 28 + 14 * i);
    if (!show->lanterns[i]) return false;
  }
  return show->wave != NULL;
}

static bool SavePicture(Show *show, const char *file) {
  VYR_Surface *picture = VYR_RenderReadPixels(show->renderer, NULL);
  bool saved = picture && VYR_SavePNG(picture, file);
  VYR_DestroySurface(picture);
  if (saved) printf("%s\n", file);
  return saved;
}

int main(int argc, char *argv[]) {
  /* Static, so that it starts zeroed and its 2000 lanterns stay off the stack. */
  static Show show;
  float seconds = argc > 1 ? (float)atof(argv[1]) : 0, time = 0, former = 0, counted = 0;
  int frames = 0, rate = 0;
  bool running = Prepare(&show), good = running;
  uint64_t start = VYR_GetTicksNS();
  while (running) {
    VYR_Event event;
    int w, h;
    /* As an icon, the window waits until it is seen again. */
    while (running && VYR_WaitEventTimeout(&event, VYR_GetWindowFlags(show.window) & VYR_WINDOW_MINIMIZED ? -1 : 0)) {
      running = Answer(&show, &event);
    }
    time = (VYR_GetTicksNS() - start) / 1e9f;
    VYR_GetRenderOutputSize(show.renderer, &w, &h);
    if (w != show.w || h != show.h) {
      show.w = w, show.h = h;
      DrawSky(&show);
    }
    while (show.count < 60) Release(&show, Random(0, (float)w), Random(0, h * 0.8f), 1);
    VYR_RenderTexture(show.renderer, show.sky, NULL, NULL);
    DrawCrystal(&show, time);
    /* A step counts for at most 0.1 seconds: after minutes as an icon, the lanterns move on by a
       few pixels and don't leap. */
    DrawLanterns(&show, time, fminf(time - former, 0.1f));
    DrawSea(&show, time);
    DrawText(&show, rate);
    if (seconds > 0 && time >= seconds) {
      running = false;
      /* Read before the frame is presented, as the renderer need not keep the pixels afterwards. */
      if (argc > 2) good = SavePicture(&show, argv[2]);
    }
    VYR_RenderPresent(show.renderer);
    former = time;
    ++frames;
    if (time - counted >= 1) rate = frames, frames = 0, counted = time;
  }
  if (!good) fprintf(stderr, "%s\n", VYR_GetError());
  VYR_Quit();
  return good ? 0 : 1;
}
