/* Tells what it hears, for host_test: G keeps the mouse in the window, F fills the screen, C copies, Escape ends. */
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>

#include <stdio.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

/* Goes on in a process that was forked after its parent had used the desktop: their connections are two. */
static void Fork(void) {
#if !defined __SANITIZE_THREAD__ && !defined __SANITIZE_ADDRESS__ /* they miss the parent's threads */
  int status = 1;
  char *text = VYR_Init(VYR_INIT_VIDEO) ? VYR_GetClipboardText() : NULL;
  VYR_FreeMemory(text);
  VYR_Quit();
  if (fork()) wait(&status), exit(status != 0);
#endif
}

int main(void) {
  VYR_Window *window;
  VYR_Event event;
  VYR_Rect bounds = {0, 0, 0, 0};
  setvbuf(stdout, NULL, _IOLBF, 0);
  Fork();
  if (!VYR_Init(VYR_INIT_VIDEO) || !(window = VYR_CreateWindow("Probe", 300, 200, 0))) {
    return fprintf(stderr, "%s\n", VYR_GetError()), 1;
  }
  VYR_WarpMouseInWindow(window, 20, 30);
  VYR_GetDisplayBounds(VYR_GetPrimaryDisplay(), &bounds);
  printf("screen %dx%d\n", bounds.w, bounds.h);
  while (VYR_WaitEvent(&event) && event.type != VYR_EVENT_QUIT) {
    if (event.type == VYR_EVENT_WINDOW_FOCUS_GAINED) puts("focus gained");
    if (event.type == VYR_EVENT_WINDOW_FOCUS_LOST) puts("focus lost");
    if (event.type == VYR_EVENT_MOUSE_MOTION) printf("mouse %g %g\n", event.motion.x, event.motion.y);
    if (event.type == VYR_EVENT_CLIPBOARD_UPDATE && !event.clipboard.owner) {
      char *text = VYR_GetClipboardText();
      printf("clip %s\n", text);
      VYR_FreeMemory(text);
    }
    if (event.type != VYR_EVENT_KEY_DOWN && event.type != VYR_EVENT_KEY_UP) continue;
    printf("%s %s\n", VYR_GetKeyName(event.key.keycode), event.key.down ? "down" : "up");
    if (event.key.keycode == 'g' && event.key.down) printf("grab %d\n", VYR_SetWindowMouseGrab(window, true));
    if (event.key.keycode == 'f' && event.key.down) {
      int width, height;
      VYR_SetWindowFullscreen(window, true);
      VYR_GetWindowSize(window, &width, &height);
      printf("full %dx%d\n", width, height);
    }
    if (event.key.keycode == 'c' && event.key.down)
      VYR_SetClipboardText(
          "Gr\xC3\xBC\xC3\x9F"
          "e");
    if (event.key.keycode == VYR_KEY_ESCAPE) break;
  }
  VYR_Quit();
  return 0;
}
