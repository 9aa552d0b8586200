/* Shows a picture, and the others of its folder. Animations play, again and again.

     viewer [PICTURE or FOLDER]

   Left and right: the one before or after. Wheel: closer or farther, at the pointer. Mouse button: move it. O: another
   file. F: full screen. Escape: leave. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>
#include <vyr3_image.h>

enum { kSizes = 6 };

typedef struct Viewer {
  VYR_Window *window;
  VYR_Renderer *renderer;
  VYR_Texture *sizes[kSizes];    /* the picture, then copies, each half as large as the one before; the last ones may be
                                    missing */
  VYR_Surface *smallest;         /* the last of these copies, of which the next is made */
  IMG_AnimationDecoder *decoder; /* has the frames to come; NULL: the picture stands still */
  uint64_t next_frame;           /* when it is due, in milliseconds */
  int frames;                    /* shown so far */
  char **files;                  /* names in the folder, sorted */
  int count, current;
  int steps; /* how far the user wants to go from there */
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

/* The folder of the picture, and the picture's place in it; before the first one if it isn't there. */
static bool ListFolder(Viewer *viewer, const char *file) {
  const char *name = NameOf(file);
  int length = (int)(name - file);
  if (length >= (int)sizeof viewer->folder) return VYR_SetError("The path is too long");
  snprintf(viewer->folder, sizeof viewer->folder, "%.*s", length, file);
  VYR_FreeMemory(viewer->files);
  viewer->files = VYR_GlobDirectory(length ? viewer->folder : ".", "*.*", 0, &viewer->count);
  if (!viewer->files) return false;
  qsort(viewer->files, (size_t)viewer->count, sizeof *viewer->files, CompareNames);
  viewer->current = -1;
  for (int i = 0; i < viewer->count; ++i) {
    if (!strcmp(viewer->files[i], name)) viewer->current = i;
  }
  return true;
}

/* Takes the copy. */
static bool AddSize(Viewer *viewer, int size, VYR_Surface *copy) {
  VYR_DestroySurface(viewer->smallest);
  viewer->smallest = copy;
  viewer->sizes[size] = copy ? VYR_CreateTextureFromSurface(viewer->renderer, copy) : NULL;
  return viewer->sizes[size];
}

static bool ShowSurface(Viewer *viewer, VYR_Surface *surface) {
  VYR_Surface *copy = VYR_ConvertSurface(surface, VYR_PIXELFORMAT_ARGB8888);
  VYR_DestroySurface(surface);
  for (int i = 0; i < kSizes; ++i) {
    VYR_DestroyTexture(viewer->sizes[i]);
    viewer->sizes[i] = NULL;
  }
  return AddSize(viewer, 0, copy);
}

/* Each pixel that is drawn mixes four of a texture. Smaller copies keep large pictures from losing all others. They are
   made when they are needed: animations have no time to lose. */
static VYR_Texture *ChooseSize(Viewer *viewer, float width) {
  int size = 0;
  for (; size + 1 < kSizes && (float)((viewer->sizes[size]->w + 1) / 2) >= width; ++size) {
    VYR_Surface *last = viewer->smallest;
    if (viewer->sizes[size + 1]) continue;
    if (!last ||
        !AddSize(viewer, size + 1, VYR_ScaleSurface(last, (last->w + 1) / 2, (last->h + 1) / 2, VYR_SCALEMODE_LINEAR)))
      break;
  }
  return viewer->sizes[size];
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

/* Drawings have no size of their own: twice the window's keeps them sharp when it grows. NULL: the file is none. */
static VYR_Surface *LoadDrawing(Viewer *viewer, const char *file) {
  VYR_IOStream *source = morphos_file_open(file, "rb");
  VYR_Surface *drawing = NULL;
  int w, h;
  VYR_GetRenderOutputSize(viewer->renderer, &w, &h);
  if (source && IMG_IsSVG(source)) drawing = IMG_LoadSizedSVGFromStream(source, 2 * w, 2 * h);
  if (source) VYR_CloseIO(source);
  return drawing;
}

static bool ShowFile(Viewer *viewer, const char *file) {
  VYR_Surface *frame = LoadDrawing(viewer, file);
  IMG_AnimationDecoder *decoder = frame ? NULL : IMG_CreateAnimationDecoder(file);
  uint64_t duration = 0;
  if (!frame && !decoder) return false;
  if ((decoder && !IMG_GetAnimationDecoderFrame(decoder, &frame, &duration)) || !ShowSurface(viewer, frame)) {
    if (decoder) IMG_CloseAnimationDecoder(decoder);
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

/* Goes on by that many files, and over those that are no pictures. */
static bool ShowNext(Viewer *viewer, int steps) {
  for (int tries = 0; tries < viewer->count; ++tries, steps = steps < 0 ? -1 : 1) {
    char file[2048];
    viewer->current = (viewer->current + steps % viewer->count + viewer->count) % viewer->count;
    snprintf(file, sizeof file, "%s%s", viewer->folder, viewer->files[viewer->current]);
    if (ShowFile(viewer, file)) return true;
  }
  return VYR_SetError("There is no picture in this folder");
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

static void Open(Viewer *viewer, const char *path) {
  VYR_PathInfo info;
  bool is_folder = VYR_GetPathInfo(path, &info) && info.type == VYR_PATHTYPE_DIRECTORY;
  char file[1024];
  snprintf(file, sizeof file, "%s%s", path, is_folder && *NameOf(path) ? "/" : "");
  if (!ListFolder(viewer, file) || !(is_folder ? ShowNext(viewer, 1) : ShowFile(viewer, path)))
    VYR_ShowSimpleMessageBox(VYR_MESSAGEBOX_ERROR, path, VYR_GetError(), viewer->window);
}

static void DrawPicture(Viewer *viewer, int w, int h) {
  float picture_w = (float)viewer->sizes[0]->w, picture_h = (float)viewer->sizes[0]->h;
  float scale = viewer->zoom * (w / picture_w < h / picture_h ? w / picture_w : h / picture_h);
  VYR_FRect place = {0, 0, picture_w * scale, picture_h * scale};
  place.x = w * 0.5f + viewer->x - place.w / 2, place.y = h * 0.5f + viewer->y - place.h / 2;
  VYR_RenderTexture(viewer->renderer, ChooseSize(viewer, place.w), NULL, &place);
}

static void Draw(Viewer *viewer) {
  int w, h;
  VYR_GetRenderOutputSize(viewer->renderer, &w, &h);
  VYR_SetRenderDrawColor(viewer->renderer, 118, 118, 122, 255); /* black and white drawings are seen alike */
  VYR_RenderClear(viewer->renderer);
  VYR_SetRenderDrawColor(viewer->renderer, 255, 255, 255, 255);
  if (viewer->sizes[0])
    DrawPicture(viewer, w, h);
  else
    VYR_RenderDebugText(viewer->renderer, 20, 20, "O: open a picture   Escape: leave");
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

/* A key that is held goes on by one picture whenever one has been shown, however long that takes. */
static void Step(Viewer *viewer, int step, bool is_held) {
  if (!is_held || !viewer->steps) viewer->steps += step;
}

/* False when the user wants to leave. */
static bool HandleKey(Viewer *viewer, const VYR_KeyboardEvent *key) {
  switch (key->keycode) {
    case VYR_KEY_ESCAPE:
      return false;
    case VYR_KEY_RIGHT:
      Step(viewer, 1, key->repeat);
      break;
    case VYR_KEY_LEFT:
      Step(viewer, -1, key->repeat);
      break;
    case 'o':
      AskForFile(viewer);
      break;
    case 'f':
      if (!key->repeat)
        VYR_SetWindowFullscreen(viewer->window, !(VYR_GetWindowFlags(viewer->window) & VYR_WINDOW_FULLSCREEN));
      break;
    default:
      break;
  }
  return true;
}

static bool HandleEvent(Viewer *viewer, const VYR_Event *event) {
  if (event->type == VYR_EVENT_QUIT) return false;
  if (event->type == VYR_EVENT_KEY_DOWN) return HandleKey(viewer, &event->key);
  if (event->type == VYR_EVENT_MOUSE_WHEEL) Zoom(viewer, &event->wheel);
  if (event->type == VYR_EVENT_MOUSE_MOTION && event->motion.state)
    viewer->x += event->motion.xrel, viewer->y += event->motion.yrel;
  if (event->type == viewer->opened) {
    Open(viewer, event->user.data1);
    VYR_FreeMemory(event->user.data1);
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
    /* Sleeps until something happens. */
    for (bool more = VYR_WaitEventTimeout(&event, wait); more && running; more = VYR_PollEvent(&event)) {
      running = HandleEvent(&viewer, &event);
    }
    if (viewer.steps) ShowNext(&viewer, viewer.steps);
    viewer.steps = 0;
    if (viewer.decoder && VYR_GetTicks() >= viewer.next_frame) ShowNextFrame(&viewer);
  }
  StopPlaying(&viewer);
  VYR_DestroySurface(viewer.smallest);
  VYR_FreeMemory(viewer.files);
  VYR_Quit(); /* ends the window, its renderer and its textures, too */
  return 0;
}
