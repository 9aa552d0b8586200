// Applications that ask for an engine for OpenGL are told that there is none, and can draw with another.
#include "base/errors.h"
#include <vyr3_ttf.h>

static constexpr char kMissing[] = "TTF_CreateGLTextEngine() isn't available in vyr3_ttf.library";

TTF_TextEngine *TTF_CreateGLTextEngine() { return VYR_SetError(kMissing), nullptr; }
TTF_TextEngine *TTF_CreateGLTextEngineWithProperties(VYR_PropertiesID) { return VYR_SetError(kMissing), nullptr; }

TTF_GLDrawSequence *TTF_GetGLTextDrawData(TTF_Text *) { return InvalidParameter("text"), nullptr; }
void TTF_DestroyGLTextEngine(TTF_TextEngine *) {}
void TTF_SetGLTextEngineWinding(TTF_TextEngine *, TTF_Winding) { InvalidParameter("engine"); }
TTF_Winding TTF_GetGLTextEngineWinding(const TTF_TextEngine *) {
  return InvalidParameter("engine"), TTF_WINDING_INVALID;
}
