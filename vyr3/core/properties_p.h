// Inside vyr3 only.
#pragma once
#include <vyr3/properties.h>

struct VYR_Surface;

// The property owns its value: freed with VYR_FreeMemory, or destroyed as a surface.
bool VYR_SetFreeablePointerProperty(VYR_PropertiesID properties, const char *name, void *value);
bool VYR_SetSurfaceProperty(VYR_PropertiesID properties, const char *name, VYR_Surface *surface);
void VYR_DumpProperties(VYR_PropertiesID properties);  // to the log
void VYR_QuitProperties();
