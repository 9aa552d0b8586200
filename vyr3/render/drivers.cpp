// The render drivers of this library, each in a folder of its own, in the order in which they are tried.
#include <iterator>

#include "render_p.h"

extern const VYR_RenderDriver GL_RenderDriver, OVL_RenderDriver, SW_RenderDriver;
static const VYR_RenderDriver *const kDrivers[] = {&GL_RenderDriver, &OVL_RenderDriver, &SW_RenderDriver};

extern const RenderDrivers kRenderDrivers __attribute__((weak));
const RenderDrivers kRenderDrivers = {kDrivers, int(std::size(kDrivers))};
