// The render drivers of this library.
#include <iterator>

#include "render_p.h"

static const VYR_RenderDriver *const kDrivers[] = {&SW_RenderDriver};
const RenderDrivers kRenderDrivers = {kDrivers, int(std::size(kDrivers))};
