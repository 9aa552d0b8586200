// Stands in for what the renderer has not got yet; the file goes when all is there.
#include "render_p.h"
#include "video/video_p.h"

// Gives each of the renderer's open calls a weak definition, so the program links, and a strong
// definition elsewhere takes its place without a clash. Checks and format or palette calls fail
// through NotSupported(), void ones do nothing, and WholeViewport gives an empty rectangle.
// VYR_AddWindowRenderer alone reports success, though it records nothing.
#define MISSING __attribute__((weak))
MISSING bool CheckRenderer(VYR_Renderer *) { return NotSupported(); }
MISSING bool CheckTexture(VYR_Texture *) { return NotSupported(); }
MISSING void VYR_SetupRendererColorspace(VYR_Renderer *, VYR_PropertiesID) {}
MISSING bool VYR_AddSupportedTextureFormat(VYR_Renderer *, VYR_PixelFormat) { return NotSupported(); }
MISSING VYR_FRect WholeViewport(const VYR_Renderer *) { return {}; }
MISSING void VYR_UpdatePixelViewport(VYR_Renderer *, VYR_RenderView *) {}
MISSING void VYR_UpdatePixelClipRect(VYR_Renderer *, VYR_RenderView *) {}
MISSING void VYR_UpdateMainViewDimensions(VYR_Renderer *) {}
MISSING void VYR_UpdateLogicalPresentation(VYR_Renderer *) {}
MISSING bool VYR_UpdateTexturePalette(RenderTexture *) { return NotSupported(); }
MISSING void VYR_DestroyTextureInternal(RenderTexture *, bool) {}
MISSING void VYR_DestroyAllRenderers() {}
MISSING void VYR_DestroyRendererWithoutFreeing(VYR_Renderer *) {}
MISSING bool VYR_AddWindowRenderer(VYR_Window *, VYR_Renderer *) { return true; }
MISSING void VYR_RemoveWindowRenderer(VYR_Window *, VYR_Renderer *) {}
