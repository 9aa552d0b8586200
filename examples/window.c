/* Paper and a ball: the left button draws, the right one calls the ball. Each key has a colour of its own and tells its
   name in the title; F fills the screen and goes back, Escape ends. */
#include <stdio.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>

/* Runs a small paint program from one loop in main: move the ball, paint, then handle events.
   Strokes go into the paper surface, which lasts from frame to frame, while the ball is drawn on
   the window surface over a copy of the paper and so leaves no trail. App carries the state
   between the handlers: a key sets the hue, the mouse changes the paper or the goal. FitPaper must
   have succeeded once before an event may draw. */
typedef struct App {
  VYR_Window *window;
  VYR_Surface *paper; /* at least as large as the window */
  float hue;
  VYR_FPoint ball, goal;
} App;

/* The sines are 2.1 apart, about a third of a turn, so the channels peak at different hues.
   Results stay between 28 and 228 and fit a byte; hue 0 gives 128, 214, 40. */
static uint32_t Ink(const App *app, VYR_Surface *surface) {
  float wave[3];
  for (int i = 0; i < 3; i++) wave[i] = 128 + 100 * VYR_SineFloat(app->hue + 2.1f * (float)i);
  return VYR_MapSurfaceRGB(surface, (uint8_t)wave[0], (uint8_t)wave[1], (uint8_t)wave[2]);
}

static void FillDisc(VYR_Surface *surface, float x, float y, int radius, uint32_t color) {
  for (int row = -radius; row <= radius; row++) {
    /* Half the width of this row by Pythagoras: with radius 3, row 0 gives a line of 7 pixels, and
       row 2 the root of 5, cut to 2, so 5 pixels. */
    int half = (int)VYR_SquareRootFloat((float)(radius * radius - row * row));
    VYR_Rect line = {(int)x - half, (int)y + row, 2 * half + 1, 1};
    VYR_FillSurfaceRect(surface, &line, color);
  }
}

static void DrawStroke(App *app, const VYR_MouseMotionEvent *motion) {
  float x = motion->xrel < 0 ? -motion->xrel : motion->xrel, y = motion->yrel < 0 ? -motion->yrel : motion->yrel;
  /* One more than the longer way, so discs lie less than a pixel apart on each axis and the
     division below never meets zero. */
  int steps = (int)(x > y ? x : y) + 1;
  for (int i = 0; i <= steps; i++) {
    float back = (float)i / (float)steps;
    FillDisc(app->paper, motion->x - back * motion->xrel, motion->y - back * motion->yrel, 3, Ink(app, app->paper));
  }
}

/* The paper grows with the window and keeps what is drawn. */
static bool FitPaper(App *app) {
  int w, h;
  VYR_GetWindowSizeInPixels(app->window, &w, &h);
  VYR_Surface *former = app->paper;
  if (former && former->w >= w && former->h >= h) return true;
  /* Neither side shrinks: a paper of 640 by 480 becomes 800 by 480 for a window of 800 by 400. */
  if (former && former->w > w) w = former->w;
  if (former && former->h > h) h = former->h;
  VYR_Surface *paper = VYR_CreateSurface(w, h, VYR_PIXELFORMAT_XRGB8888);
  if (!paper) return false;
  VYR_ClearSurface(paper, 0.98f, 0.96f, 0.9f, 1);
  if (former) VYR_BlitSurface(former, NULL, paper, NULL);
  VYR_DestroySurface(former);
  app->paper = paper;
  return true;
}

static void Paint(App *app) {
  VYR_Surface *surface = VYR_GetWindowSurface(app->window);
  if (!surface || !FitPaper(app)) return;
  VYR_BlitSurface(app->paper, NULL, surface, NULL);
  FillDisc(surface, app->ball.x, app->ball.y, 16, VYR_MapSurfaceRGB(surface, 60, 60, 70));
  FillDisc(surface, app->ball.x, app->ball.y, 13, Ink(app, surface));
  VYR_UpdateWindowSurface(app->window);
}

/* True while the ball is on its way. */
static bool MoveBall(App *app) {
  float x = app->goal.x - app->ball.x, y = app->goal.y - app->ball.y;
  /* Each call covers 12% of what remains, so the ball would creep on without this limit. */
  if (x * x + y * y < 1) return false;
  app->ball.x += 0.12f * x;
  app->ball.y += 0.12f * y;
  return true;
}

/* False when the program shall end. */
static bool HandleKey(App *app, const VYR_KeyboardEvent *key) {
  if (key->keycode == VYR_KEY_ESCAPE) return false;
  if (key->keycode == 'f' && !key->repeat) {
    VYR_SetWindowFullscreen(app->window, !(VYR_GetWindowFlags(app->window) & VYR_WINDOW_FULLSCREEN));
  }
  char title[64];
  VYR_FormatString(title, sizeof title, "Paper - %s", VYR_GetKeyName(key->keycode));
  VYR_SetWindowTitle(app->window, title);
  app->hue = 2.4f * (float)key->scancode;
  return true;
}

static bool HandleEvent(App *app, const VYR_Event *event) {
  switch (event->type) {
    case VYR_EVENT_QUIT:
      return false;
    case VYR_EVENT_KEY_DOWN:
      return HandleKey(app, &event->key);
    case VYR_EVENT_MOUSE_MOTION:
      if (event->motion.state & 1) DrawStroke(app, &event->motion);
      return true;
    case VYR_EVENT_MOUSE_BUTTON_DOWN:
      if (event->button.button == 1) FillDisc(app->paper, event->button.x, event->button.y, 3, Ink(app, app->paper));
      if (event->button.button == 3) app->goal.x = event->button.x, app->goal.y = event->button.y;
      return true;
    default:
      return true;
  }
}

int main(void) {
  App app = {NULL, NULL, 0, {40, 40}, {320, 240}};
  if (!VYR_Init(VYR_INIT_VIDEO) || !(app.window = VYR_CreateWindow("Paper", 640, 480, VYR_WINDOW_RESIZABLE)) ||
      !FitPaper(&app)) {
    return fprintf(stderr, "%s\n", VYR_GetError()), 1;
  }
  for (bool running = true; running;) {
    VYR_Event event;
    bool moving = MoveBall(&app);
    Paint(&app);
    bool more = moving ? VYR_WaitEventTimeout(&event, 16) : VYR_WaitEvent(&event);
    /* Empties the queue before the next painting, so a burst of motions costs one frame. */
    for (; more && running; more = VYR_PollEvent(&event)) running = HandleEvent(&app, &event);
  }
  VYR_DestroySurface(app.paper);
  VYR_Quit(); /* ends the window, too */
  return 0;
}
