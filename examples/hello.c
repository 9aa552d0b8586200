/* Says what the library found on this machine. */
#include <stdio.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>

int main(void) {
  if (!VYR_Init(0)) {
    fprintf(stderr, "The library did not start: %s\n", VYR_GetError());
    return 1;
  }
  printf("vyr3 %d on %s\n", VYR_GetVersion(), VYR_GetPlatform());
  VYR_Quit();
  return 0;
}
