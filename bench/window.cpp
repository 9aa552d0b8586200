// A window's surface on its way to the screen: one copy, as memcpy makes it.
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>

#include <cstring>

#include "bench.h"

// Times VYR_UpdateWindowSurface against a memcpy of the same number of bytes, for one window size
// after another. Without a window or surface it logs the error and goes on to the next size.
static void ComparePresenting(int w, int h) {
  VYR_Window *window = VYR_CreateWindow("Bench", w, h, VYR_WINDOW_BORDERLESS);
  VYR_Surface *surface = window ? VYR_GetWindowSurface(window) : nullptr;
  if (!surface) return VYR_LogError(0, "No window: %s", VYR_GetError());
  // pitch * h also counts any padding at the end of the rows.
  std::vector<uint8_t> copy(size_t(surface->pitch) * size_t(h));
  char name[64];
  VYR_FormatString(name, sizeof name, "present %d x %d", w, h);
  Compare(
      name, [&] { VYR_UpdateWindowSurface(window); }, "memcpy",
      [&] { Use(memcpy(copy.data(), surface->pixels, copy.size())); });
  VYR_DestroyWindow(window);
}

int main() {
  for (int w : {64, 320, 640, 1280}) ComparePresenting(w, w * 9 / 16);
  VYR_Quit();
}
