/* Shows a picture, and the others of its folder. Animations play, again and again.

   Left and right: the one before or after. Wheel: closer or farther, at the pointer. O: another file. F: full screen.
   Escape: leave. */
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
  IMG_AnimationDecoder *decoder; /* has the frames to come; NULL: the picture stands still */
  uint64_t next_frame;           /* when it is due, in milliseconds */
  int frames;                    /* shown so far */
  char **files;                  /* names in the folder, sorted */
  int count, current;
  char folder[1024];
  VYR_EventType opened; /* the user chose another file */
  float zoom, x, y;     /* where the picture's middle lies, seen from the window's, in pixels */
} Viewer;

static int CompareNames(const void *a, const void *b) { return strcmp(*(char *const *)a, *(char *const *)b); }

/* Behind the last folder, or a volume such as RAM: */
static const char *NameOf(const char *file) {
  const char *end = strrchr(file, '/');
  if (!end) end = strrchr(file, ':');
  return end ? end + 1 : file;
}

/* The folder of the picture, and the picture's place in it. */
static bool ListFolder(Viewer *viewer, const char *file) {
  const char *name = NameOf(file);
  int length = (int)(name - file), i;
  if (length >= (int)sizeof viewer->folder) return false;
  snprintf(viewer->folder, sizeof viewer->folder, "%.*s", length, file);
  VYR_FreeMemory(viewer->files);
  viewer->files = VYR_GlobDirectory(length ? viewer->folder : ".", "*.*", 0, &viewer->count);
  if (!viewer->files) return false;
  qsort(viewer->files, (size_t)viewer->count, sizeof *viewer->files, CompareNames);
  for (i = 0; i < viewer->count; ++i) {
    if (!strcmp(viewer->files[i], name)) viewer->current = i;
  }
  return true;
}

static bool ShowSurface(Viewer *viewer, VYR_Surface *surface) {
  VYR_Texture *picture = VYR_CreateTextureFromSurface(viewer->renderer, surface);
  VYR_DestroySurface(surface);
  if (!picture) return false;
  VYR_DestroyTexture(viewer->picture);
  viewer->picture = picture;
  return true;
}

static void StopPlaying(Viewer *viewer) {
  if (viewer->decoder) IMG_CloseAnimationDecoder(viewer->decoder);
  viewer->decoder = NULL;
}

/* After the last frame comes the first, if there are several. */
static bool TakeFrame(Viewer *viewer, VYR_Surface **frame, uint64_t *duration) {
  if (IMG_GetAnimationDecoderFrame(viewer->decoder, frame, duration)) return ++viewer->frames;
  return viewer->frames > 1 && IMG_GetAnimationDecoderStatus(viewer->decoder) == IMG_DECODER_STATUS_COMPLETE &&
         IMG_ResetAnimationDecoder(viewer->decoder) && IMG_GetAnimationDecoderFrame(viewer->decoder, frame, duration);
}

static void ShowNextFrame(Viewer *viewer) {
  VYR_Surface *frame;
  uint64_t duration, now = VYR_GetTicks();
  if (!TakeFrame(viewer, &frame, &duration) || !ShowSurface(viewer, frame)) {
    StopPlaying(viewer);
    return;
  }
  viewer->next_frame += duration ? duration : 100;        /* the file doesn't say */
  if (viewer->next_frame < now) viewer->next_frame = now; /* too late for this one: don't hurry after it */
}

static bool ShowFile(Viewer *viewer, const char *file) {
  IMG_AnimationDecoder *decoder = IMG_CreateAnimationDecoder(file);
  VYR_Surface *frame;
  uint64_t duration;
  if (!decoder) return false;
  if (!IMG_GetAnimationDecoderFrame(decoder, &frame, &duration) || !ShowSurface(viewer, frame)) {
    IMG_CloseAnimationDecoder(decoder);
    return false;
  }
  StopPlaying(viewer);
  viewer->decoder = decoder;
  viewer->next_frame = VYR_GetTicks() + (duration ? duration : 100);
  viewer->frames = 1;
  viewer->zoom = 1, viewer->x = viewer->y = 0;
  VYR_SetWindowTitle(viewer->window, NameOf(file));
  return true;
}

/* The next file that is a picture, in the direction of step. */
static void ShowNext(Viewer *viewer, int step) {
  int tries;
  for (tries = 0; tries < viewer->count; ++tries) {
    char file[2048];
    viewer->current = (viewer->current + step + viewer->count) % viewer->count;
    snprintf(file, sizeof file, "%s%s", viewer->folder, viewer->files[viewer->current]);
    if (ShowFile(viewer, file)) return;
  }
}

/* The dialog answers on a thread of its own: the path comes as an event. */
static void TakeAnswer(void *viewer, const char *const *files, int filter) {
  VYR_Event event = {0};
  (void)filter;
  if (!files || !*files) return; /* no dialog, or cancelled */
  event.type = ((Viewer *)viewer)->opened;
  event.user.data1 = VYR_DuplicateString(*files);
  if (event.user.data1 && !VYR_PushEvent(&event)) VYR_FreeMemory(event.user.data1);
}
static void AskForFile(Viewer *viewer) {
  static const VYR_DialogFileFilter pictures = {
      "Pictures", "png;jpg;jpeg;gif;webp;svg;bmp;tif;tiff;ico;tga;pcx;pnm;ppm;xpm;xcf;qoi"};
  VYR_ShowOpenFileDialog(TakeAnswer, viewer, viewer->window, &pictures, 1, viewer->folder, false);
}

static void Open(Viewer *viewer, const char *file) {
  if (!ListFolder(viewer, file) || !ShowFile(viewer, file))
    VYR_ShowSimpleMessageBox(VYR_MESSAGEBOX_ERROR, file, VYR_GetError(), viewer->window);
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
  if (event->type == viewer->opened) {
    Open(viewer, event->user.data1);
    VYR_FreeMemory(event->user.data1);
  }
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
    case 'o':
      AskForFile(viewer);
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
  if (!VYR_Init(VYR_INIT_VIDEO) ||
      !VYR_CreateWindowAndRenderer("Viewer", 960, 640, VYR_WINDOW_RESIZABLE, &viewer.window, &viewer.renderer)) {
    return fprintf(stderr, "%s\n", VYR_GetError()), 1;
  }
  viewer.opened = VYR_RegisterEvents(1);
  if (argc > 1)
    Open(&viewer, argv[1]);
  else
    AskForFile(&viewer);
  while (running) {
    VYR_Event event;
    uint64_t now = VYR_GetTicks();
    int wait = !viewer.decoder ? -1 : viewer.next_frame > now ? (int)(viewer.next_frame - now) : 0;
    Draw(&viewer);
    if (VYR_WaitEventTimeout(&event, wait)) { /* sleeps until something happens */
      do running = Answer(&viewer, &event) && running;
      while (VYR_PollEvent(&event));
    } else if (!viewer.decoder) {
      break;
    }
    if (viewer.decoder && VYR_GetTicks() >= viewer.next_frame) ShowNextFrame(&viewer);
  }
  StopPlaying(&viewer);
  VYR_FreeMemory(viewer.files);
  VYR_Quit();
  return 0;
}
