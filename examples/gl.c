/* A turning, lit model, drawn with OpenGL in a window that can be resized. The mouse turns it faster, Escape leaves. */
#include <math.h>
#include <stdio.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>

/* OpenGL's own names. Programs with its headers take them from there. */
enum {
  GL_TRIANGLE_STRIP = 5,
  GL_DEPTH_TEST = 0x0B71,
  GL_LIGHTING = 0x0B50,
  GL_LIGHT0 = 0x4000,
  GL_POSITION = 0x1203,
  GL_AMBIENT_AND_DIFFUSE = 0x1602,
  GL_FRONT_AND_BACK = 0x0408,
  GL_MODELVIEW = 0x1700,
  GL_PROJECTION = 0x1701,
  GL_COLOR_AND_DEPTH = 0x4100
};
#define FUNCTIONS(DO)                                                               \
  DO(void, glBegin, (unsigned mode))                                                \
  DO(void, glClear, (unsigned mask))                                                \
  DO(void, glClearColor, (float r, float g, float b, float a))                      \
  DO(void, glEnable, (unsigned feature))                                            \
  DO(void, glEnd, (void))                                                           \
  DO(void, glFrustum, (double l, double r, double b, double t, double n, double f)) \
  DO(void, glLightfv, (unsigned light, unsigned name, const float *values))         \
  DO(void, glLoadIdentity, (void))                                                  \
  DO(void, glMaterialfv, (unsigned face, unsigned name, const float *values))       \
  DO(void, glMatrixMode, (unsigned mode))                                           \
  DO(void, glNormal3f, (float x, float y, float z))                                 \
  DO(void, glRotatef, (float angle, float x, float y, float z))                     \
  DO(void, glTranslatef, (float x, float y, float z))                               \
  DO(void, glVertex3f, (float x, float y, float z))                                 \
  DO(void, glViewport, (int x, int y, int w, int h))
#define DECLARE(result, name, arguments) static result(*name) arguments;
FUNCTIONS(DECLARE)

static bool FindFunctions(void) {
#define FIND(result, name, arguments) \
  if (!(name = (result(*) arguments)VYR_GL_GetProcAddress(#name))) return false;
  FUNCTIONS(FIND)
  return true;
}

static void DrawPoint(int along, int around, int steps, int sides) {
  const float pi = 3.14159265f, a = 2 * pi * (float)along / (float)steps, b = 2 * pi * (float)around / (float)sides;
  const float x = cosf(b) * cosf(a), y = cosf(b) * sinf(a), z = sinf(b);
  glNormal3f(x, y, z);
  glVertex3f(1.5f * cosf(a) + 0.6f * x, 1.5f * sinf(a) + 0.6f * y, 0.6f * z);
}

static void DrawRing(void) {
  enum { kSteps = 64, kSides = 32 };
  int along, around;
  for (along = 0; along < kSteps; along++) {
    const float color[] = {along % 8 < 4 ? 0.9f : 0.2f, 0.5f, along % 8 < 4 ? 0.2f : 0.8f, 1};
    glMaterialfv(GL_FRONT_AND_BACK, GL_AMBIENT_AND_DIFFUSE, color);
    glBegin(GL_TRIANGLE_STRIP);
    for (around = 0; around <= kSides; around++) {
      DrawPoint(along, around, kSteps, kSides);
      DrawPoint(along + 1, around, kSteps, kSides);
    }
    glEnd();
  }
}

static void Draw(VYR_Window *window, float angle) {
  const float light[] = {2, 3, 5, 0};
  int w, h;
  VYR_GetWindowSizeInPixels(window, &w, &h);
  glViewport(0, 0, w, h);
  glMatrixMode(GL_PROJECTION);
  glLoadIdentity();
  glFrustum(-0.5 * w / h, 0.5 * w / h, -0.5, 0.5, 1, 20);
  glMatrixMode(GL_MODELVIEW);
  glLoadIdentity();
  glLightfv(GL_LIGHT0, GL_POSITION, light);
  glTranslatef(0, 0, -6);
  glRotatef(angle, 0.4f, 1, 0.2f);
  glClear(GL_COLOR_AND_DEPTH);
  DrawRing();
}

static bool Leaves(const VYR_Event *event) {
  return event->type == VYR_EVENT_QUIT || (event->type == VYR_EVENT_KEY_DOWN && event->key.keycode == VYR_KEY_ESCAPE);
}

int main(void) {
  VYR_Window *window;
  bool running = true;
  float angle = 30;
  if (!VYR_Init(VYR_INIT_VIDEO) ||
      !(window = VYR_CreateWindow("OpenGL", 640, 480, VYR_WINDOW_OPENGL | VYR_WINDOW_RESIZABLE)) ||
      !VYR_GL_CreateContext(window) || !FindFunctions()) {
    return fprintf(stderr, "%s\n", VYR_GetError()), 1;
  }
  VYR_GL_SetSwapInterval(1);
  glEnable(GL_DEPTH_TEST);
  glEnable(GL_LIGHTING);
  glEnable(GL_LIGHT0);
  glClearColor(0.1f, 0.12f, 0.18f, 1);
  while (running) {
    VYR_Event event;
    Draw(window, angle += 0.7f);
    VYR_GL_SwapWindow(window);
    /* As an icon, the window waits until it is seen again. */
    while (running && VYR_WaitEventTimeout(&event, VYR_GetWindowFlags(window) & VYR_WINDOW_MINIMIZED ? -1 : 0)) {
      running = !Leaves(&event);
      if (event.type == VYR_EVENT_MOUSE_MOTION) angle += event.motion.xrel * 0.5f;
    }
  }
  VYR_Quit();
  return 0;
}
