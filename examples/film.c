/* A film of I420 frames, with a subtitle now and then. It makes them itself, or reads them from a Y4M file:
 *   film [FILE.y4m]
 * Escape leaves.
 * Displays with video layers enlarge the frames by themselves; VYR_RENDER_DRIVER=software does without. */
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>

/* Plays a film by filling one buffer with a frame, sending it to a streaming texture and waiting
   until the frame's time is over. OpenFilm sets size and rate, from the file's header if there is
   one, and allocates the buffer. ReadFrame then fills it from the file or through DrawFrame, and
   its false at the end of the file ends the loop in main. */
typedef struct {
  FILE *file; /* NULL: a film of our own */
  int w, h, rate, scale, number;
  uint8_t *pixels;
  size_t size;
} Film;

/* "YUV4MPEG2 W640 H480 F25:1 C420jpeg ..." */
static bool ReadHeader(Film *film) {
  char line[256];
  if (!fgets(line, sizeof line, film->file) || strncmp(line, "YUV4MPEG2 ", 10)) return false;
  for (char *word = strtok(line + 10, " \n"); word; word = strtok(NULL, " \n")) {
    if (*word == 'W') film->w = atoi(word + 1);
    if (*word == 'H') film->h = atoi(word + 1);
    /* Two numbers, as 30000:1001 for 29.97 frames a second. If the word is missing, the 25:1 from
       OpenFilm stays. */
    if (*word == 'F') sscanf(word + 1, "%d:%d", &film->rate, &film->scale);
    /* Not other samples, nor more bits, as in C420p10. C420paldv is fine. */
    if (*word == 'C' && (strncmp(word, "C420", 4) || (word[4] == 'p' && word[5] != 'a'))) return false;
  }
  /* The limit keeps w * h within an int, and main divides by rate. */
  return film->w > 0 && film->h > 0 && film->w <= 8192 && film->h <= 8192 && film->rate > 0 && film->scale > 0;
}

static bool OpenFilm(Film *film, const char *path) {
  film->w = 640, film->h = 360, film->rate = 25, film->scale = 1;
  if (path && !(film->file = fopen(path, "rb"))) return VYR_SetError("%s: %s", path, strerror(errno));
  if (path && !ReadHeader(film)) return VYR_SetError("%s is no 4:2:0 film in a Y4M file", path);
  /* A full Y plane and two planes of half the width and height, rounded up for odd sizes: 640 x
     360 takes 230400 + 2 * 57600 = 345600 bytes. */
  film->size = (size_t)film->w * film->h + 2 * (size_t)((film->w + 1) / 2) * ((film->h + 1) / 2);
  film->pixels = malloc(film->size);
  return film->pixels || VYR_SetError("No memory for a frame");
}

/* Hills of light that wander, in colours that change. */
static void DrawFrame(Film *film) {
  int cw = (film->w + 1) / 2, ch = (film->h + 1) / 2, n = film->number;
  uint8_t *y = film->pixels, *u = y + film->w * film->h, *v = u + cw * ch;
  for (int row = 0; row < film->h; ++row) {
    for (int x = 0; x < film->w; ++x) {
      /* Both stay within 0 to 255, so the brightness is at most 40 + 256 * 3 / 4 = 232 and fits a
         byte. */
      int a = (x + 3 * n) % 256, b = (row + 2 * n) % 256;
      *y++ = (uint8_t)(40 + (abs(a - 128) + abs(b - 128)) * 3 / 4);
    }
  }
  for (int row = 0; row < ch; ++row) {
    for (int x = 0; x < cw; ++x) {
      *u++ = (uint8_t)(64 + abs((x + n) % 256 - 128));
      *v++ = (uint8_t)(64 + abs((row * 2 - n + 25600) % 256 - 128));
    }
  }
}

static bool ReadFrame(Film *film) {
  char line[256];
  ++film->number;
  if (!film->file) return DrawFrame(film), true;
  /* The line may carry parameters after FRAME, and fgets takes them along, so the samples come
     next. A frame that is cut short counts as the end. */
  return fgets(line, sizeof line, film->file) && !strncmp(line, "FRAME", 5) &&
         fread(film->pixels, 1, film->size, film->file) == film->size;
}

static void DrawSubtitle(VYR_Renderer *renderer, int w, int h, const char *text) {
  /* Positions are in units of two pixels, and a letter is 16 pixels wide. For 21 letters in 640
     pixels, x is (640 - 336) / 4 = 76, which leaves 152 pixels on each side. */
  float x = (float)(w - 16 * (int)strlen(text)) / 4, y = (float)h / 2 - 20;
  VYR_SetRenderScale(renderer, 2, 2);
  VYR_SetRenderDrawColor(renderer, 0, 0, 0, 255);
  /* The black shadow goes first, so that the white text covers it. */
  VYR_RenderDebugText(renderer, x + 1, y + 1, text);
  VYR_SetRenderDrawColor(renderer, 255, 255, 255, 255);
  VYR_RenderDebugText(renderer, x, y, text);
  /* Otherwise the next frame would be drawn at this scale too. */
  VYR_SetRenderScale(renderer, 1, 1);
}

static bool Leaves(const VYR_Event *event) {
  return event->type == VYR_EVENT_QUIT || (event->type == VYR_EVENT_KEY_DOWN && event->key.keycode == VYR_KEY_ESCAPE);
}

int main(int argc, char *argv[]) {
  Film film = {0};
  VYR_Window *window;
  VYR_Renderer *renderer;
  VYR_Texture *frame;
  bool running = true;
  VYR_SetHint("VYR_RENDER_DRIVER", "overlay,software"); /* some displays scale films by themselves */
  /* The film is opened first, because the window and the texture take their size from it. */
  if (!OpenFilm(&film, argc > 1 ? argv[1] : NULL) || !VYR_Init(VYR_INIT_VIDEO) ||
      !VYR_CreateWindowAndRenderer("Film", film.w, film.h, VYR_WINDOW_RESIZABLE, &window, &renderer) ||
      !(frame = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_IYUV, VYR_TEXTUREACCESS_STREAMING, film.w, film.h))) {
    return fprintf(stderr, "%s\n", VYR_GetError()), 1;
  }
  VYR_SetRenderLogicalPresentation(renderer, film.w, film.h, VYR_LOGICAL_PRESENTATION_LETTERBOX);
  uint64_t start = VYR_GetTicks();
  while (running && ReadFrame(&film)) {
    VYR_UpdateTexture(frame, NULL, film.pixels, film.w);
    VYR_SetRenderDrawColor(renderer, 0, 0, 0, 255);
    VYR_RenderClear(renderer);
    VYR_RenderTexture(renderer, frame, NULL, NULL);
    /* For our own film at 25 frames a second this holds in seconds 5 to 7 of every 8, first for
       frames 125 to 199. */
    if (!film.file && film.number / film.rate % 8 > 4) {
      DrawSubtitle(renderer, film.w, film.h, "A film without actors");
    }
    VYR_RenderPresent(renderer);
    /* Counted from the start rather than from the last frame, so delays and rounding do not add
       up. At 25:1, frame 1 ends after 40 ms and frame 2 after 80. */
    uint64_t next = start + (uint64_t)film.number * 1000 * (uint64_t)film.scale / (uint64_t)film.rate;
    for (uint64_t now; running && (now = VYR_GetTicks()) < next;) {
      VYR_Event event;
      /* An event ends the wait early, and the loop then works out the time that is left. */
      if (VYR_WaitEventTimeout(&event, next - now < 1000 ? (int32_t)(next - now) : 1000)) running = !Leaves(&event);
    }
  }
  VYR_Quit();
  if (film.file) fclose(film.file);
  free(film.pixels);
  return 0;
}
