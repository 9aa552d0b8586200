// The render drivers of this library.
#include <iterator>

#include "render_p.h"

static const VYR_RenderDriver *const kDrivers[] = {&SW_RenderDriver};
extern const RenderDrivers kRenderDrivers __attribute__((weak));
const RenderDrivers kRenderDrivers = {kDrivers, int(std::size(kDrivers))};
