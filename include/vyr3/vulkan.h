/* Vulkan: its loader, and surfaces to draw into windows with. No driver has it yet: the functions then fail with an
 * error, and an application can go on with another renderer. Handles are those of Vulkan's own headers. */
#ifndef VYR_VULKAN_H
#define VYR_VULKAN_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/thread.h>
#include <vyr3/window.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Loads the Vulkan loader (path NULL: the system's); false with an error. Loads are counted: each needs its unload.
 * Windows with VYR_WINDOW_VULKAN load it themselves. */
bool VYR_Vulkan_LoadLibrary(const char *path);
void VYR_Vulkan_UnloadLibrary(void);

/* The loaded library's vkGetInstanceProcAddr, to be cast to its type. NULL with an error. */
VYR_FunctionPointer VYR_Vulkan_GetVkGetInstanceProcAddr(void);

/* The names of the extensions that an instance needs to draw into windows; count may not be NULL. The list stays the
 * library's. NULL with an error. */
const char *const *VYR_Vulkan_GetInstanceExtensions(uint32_t *count);

/* Makes a surface (a VkSurfaceKHR) for the window from a VkInstance that has these extensions; allocator may be NULL. A
 * window of another kind becomes one for Vulkan. False with an error. Destroy the surface before its window. */
bool VYR_Vulkan_CreateSurface(VYR_Window *window, void *instance, const void *allocator, uint64_t *surface);
void VYR_Vulkan_DestroySurface(void *instance, uint64_t surface, const void *allocator);

/* Whether a queue family of a VkPhysicalDevice can show pictures in windows; false with an error for NULL handles. */
bool VYR_Vulkan_GetPresentationSupport(void *instance, void *physical_device, uint32_t queue_family);

#ifdef __cplusplus
}
#endif
#endif
