// What OpenGL, Vulkan and Metal need of a video driver, and what their front ends remember: parts of VYR_VideoDevice.
// The video thread.
#pragma once
#include <vyr3/loadso.h>
#include <vyr3/opengl.h>

#include "defaults_p.h"

struct VYR_VideoDevice;

struct VideoOpenGL {
  bool (*gl_load_library)(VYR_VideoDevice *device, const char *path);
  VYR_FunctionPointer (*gl_get_proc_address)(VYR_VideoDevice *device, const char *name);
  void (*gl_unload_library)(VYR_VideoDevice *device) = kDoNothing;
  VYR_GLContext (*gl_create_context)(VYR_VideoDevice *device, VYR_Window *window);
  bool (*gl_make_current)(VYR_VideoDevice *device, VYR_Window *window, VYR_GLContext context);
  bool (*gl_set_swap_interval)(VYR_VideoDevice *device, int interval);
  bool (*gl_get_swap_interval)(VYR_VideoDevice *device, int *interval);
  bool (*gl_swap_window)(VYR_VideoDevice *device, VYR_Window *window);
  bool (*gl_destroy_context)(VYR_VideoDevice *device, VYR_GLContext context) = kUnsupported;
  void (*gl_default_profile_config)(VYR_VideoDevice *device, int *profile, int *major, int *minor) = kDoNothing;

  int gl_config[28];  // the attributes for the next context, by number
  int gl_library_refcount;
  void *gl_library_handle;
  char gl_library_path[256];  // the driver stores it
  void *egl_platform_attrib_callback, *egl_surface_attrib_callback, *egl_context_attrib_callback;
  void *egl_attrib_callback_userdata;
  VYR_Window *current_gl_window;  // the last that any thread made current
  VYR_GLContext current_gl_context;
  VYR_TLSID current_gl_window_tls, current_gl_context_tls;  // each thread's own
  bool gl_allow_no_window;                                  // a context needs none to be current
};

struct VideoVulkan {
  bool (*vulkan_load_library)(VYR_VideoDevice *device, const char *path);
  void (*vulkan_unload_library)(VYR_VideoDevice *device) = kDoNothing;
  const char *const *(*vulkan_get_instance_extensions)(VYR_VideoDevice *device, uint32_t *count);
  bool (*vulkan_create_surface)(VYR_VideoDevice *device, VYR_Window *window, void *instance, const void *allocator,
                                uint64_t *surface);
  void (*vulkan_destroy_surface)(VYR_VideoDevice *device, void *instance, uint64_t surface,
                                 const void *allocator) = kDoNothing;
  bool (*vulkan_get_presentation_support)(VYR_VideoDevice *device, void *instance, void *physical_device,
                                          uint32_t queue_family) = kSucceed;

  VYR_FunctionPointer vulkan_get_instance_proc_addr;  // the driver stores both
  char vulkan_library_path[256];
  int vulkan_library_refcount;
};

struct VideoMetal {
  void *(*metal_create_view)(VYR_VideoDevice *device, VYR_Window *window);
  void (*metal_destroy_view)(VYR_VideoDevice *device, void *view) = kDoNothing;
  void *(*metal_get_layer)(VYR_VideoDevice *device, void *view);
};
