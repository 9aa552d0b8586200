/* Shows a picture, and the others of its folder.

   Left and right: the one before or after. Wheel: closer or farther, at the pointer. F: full screen. Escape: leave. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>
#include <vyr3_image.h>

typedef struct Viewer {
  VYR_Window *window;
  VYR_Renderer *renderer;
  VYR_Texture *picture;
  char **files; /* names in the folder, sorted */
  int count, current;
  char folder[1024];
  float zoom, x, y; /* where the picture's middle lies, seen from the window's, in pixels */
} Viewer;

static int CompareNames(const void *a, const void *b) { return strcmp(*(char *const *)a, *(char *const *)b); }

/* The folder of the picture, and the picture's place in it. */
static bool ListFolder(Viewer *viewer, const char *file) {
  const char *slash = strrchr(file, '/'), *name = slash ? slash + 1 : file;
  int length = (int)(name - file), i;
  if (length >= (int)sizeof viewer->folder) return false;
  snprintf(viewer->folder, sizeof viewer->folder, "%.*s", length, file);
  viewer->files = VYR_GlobDirectory(length ? viewer->folder : ".", "*.*", 0, &viewer->count);
  if (!viewer->files) return false;
  qsort(viewer->files, (size_t)viewer->count, sizeof *viewer->files, CompareNames);
  for (i = 0; i < viewer->count; ++i) {
    if (!strcmp(viewer->files[i], name)) viewer->current = i;
  }
  return true;
}

static void ShowFile(Viewer *viewer, const char *file) {
  const char *slash = strrchr(file, '/');
  VYR_Texture *picture = IMG_LoadTexture(viewer->renderer, file);
  if (!picture) return;
  VYR_DestroyTexture(viewer->picture);
  viewer->picture = picture;
  viewer->zoom = 1, viewer->x = viewer->y = 0;
  VYR_SetWindowTitle(viewer->window, slash ? slash + 1 : file);
}

/* The next file that is a picture, in the direction of step. */
static void ShowNext(Viewer *viewer, int step) {
  VYR_Texture *before = viewer->picture;
  int tries;
  for (tries = 0; tries < viewer->count && viewer->picture == before; ++tries) {
    char file[2048];
    viewer->current = (viewer->current + step + viewer->count) % viewer->count;
    snprintf(file, sizeof file, "%s%s", viewer->folder, viewer->files[viewer->current]);
    ShowFile(viewer, file);
  }
}

static void Draw(Viewer *viewer) {
  VYR_SetRenderDrawColor(viewer->renderer, 32, 32, 36, 255);
  VYR_RenderClear(viewer->renderer);
  if (viewer->picture) {
    int w, h;
    float scale, picture_w = (float)viewer->picture->w, picture_h = (float)viewer->picture->h;
    VYR_FRect place;
    VYR_GetRenderOutputSize(viewer->renderer, &w, &h);
    scale = w / picture_w < h / picture_h ? w / picture_w : h / picture_h;
    place.w = picture_w * scale * viewer->zoom, place.h = picture_h * scale * viewer->zoom;
    place.x = w * 0.5f + viewer->x - place.w / 2, place.y = h * 0.5f + viewer->y - place.h / 2;
    VYR_RenderTexture(viewer->renderer, viewer->picture, NULL, &place);
  }
  VYR_RenderPresent(viewer->renderer);
}

/* What lies under the pointer stays there. */
static void Zoom(Viewer *viewer, const VYR_MouseWheelEvent *wheel) {
  float factor = wheel->y > 0 ? 1.25f : 0.8f, x, y;
  int w, h;
  if (wheel->y == 0 || viewer->zoom * factor < 0.1f || viewer->zoom * factor > 200) return;
  VYR_GetWindowSize(viewer->window, &w, &h);
  x = wheel->mouse_x - w * 0.5f, y = wheel->mouse_y - h * 0.5f;
  viewer->zoom *= factor;
  viewer->x = x + (viewer->x - x) * factor, viewer->y = y + (viewer->y - y) * factor;
}

/* False when the user wants to leave. */
static bool Answer(Viewer *viewer, const VYR_Event *event) {
  if (event->type == VYR_EVENT_QUIT) return false;
  if (event->type == VYR_EVENT_MOUSE_WHEEL) Zoom(viewer, &event->wheel);
  if (event->type != VYR_EVENT_KEY_DOWN) return true;
  switch (event->key.keycode) {
    case VYR_KEY_ESCAPE:
      return false;
    case VYR_KEY_RIGHT:
      ShowNext(viewer, 1);
      break;
    case VYR_KEY_LEFT:
      ShowNext(viewer, -1);
      break;
    case 'f':
      VYR_SetWindowFullscreen(viewer->window, !(VYR_GetWindowFlags(viewer->window) & VYR_WINDOW_FULLSCREEN));
      break;
    default:
      break;
  }
  return true;
}

int main(int argc, char *argv[]) {
  static Viewer viewer;
  bool running = true;
  if (argc != 2) return fprintf(stderr, "viewer PICTURE\n"), 1;
  if (!VYR_Init(VYR_INIT_VIDEO) || !ListFolder(&viewer, argv[1]) ||
      !VYR_CreateWindowAndRenderer("Viewer", 960, 640, VYR_WINDOW_RESIZABLE, &viewer.window, &viewer.renderer)) {
    return fprintf(stderr, "%s\n", VYR_GetError()), 1;
  }
  ShowFile(&viewer, argv[1]);
  if (!viewer.picture) fprintf(stderr, "%s: %s\n", argv[1], VYR_GetError());
  while (running) {
    VYR_Event event;
    Draw(&viewer);
    if (!VYR_WaitEvent(&event)) break; /* sleeps until something happens */
    do running = Answer(&viewer, &event) && running;
    while (VYR_PollEvent(&event));
  }
  VYR_FreeMemory(viewer.files);
  VYR_Quit();
  return 0;
}
