// The upper floors, as the start and the end of the library see them. The main thread.
#include "core/init_p.h"

const SubsystemTable kSubsystems = {};
