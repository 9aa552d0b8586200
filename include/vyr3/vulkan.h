/* Vulkan: its loader. No driver has it yet. */
#ifndef VYR_VULKAN_H
#define VYR_VULKAN_H
#include <stdbool.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Loads the Vulkan loader (path NULL: the system's); false with an error. Loads are counted: each needs its unload. */
bool VYR_Vulkan_LoadLibrary(const char *path);
void VYR_Vulkan_UnloadLibrary(void);

#ifdef __cplusplus
}
#endif
#endif
