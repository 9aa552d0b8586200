/* Says what the library found on this machine. */
#include <stdio.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>

int main(void) {
  if (!VYR_Init(0)) return fprintf(stderr, "%s\n", VYR_GetError()), 1;
  int version = VYR_GetVersion();
  printf("vyr3 %d.%d.%d on %s\n", version / 1000000, version / 1000 % 1000, version % 1000, VYR_GetPlatform());
  VYR_Quit();
  return 0;
}
