// Inside vyr3 only.
#pragma once
#include <vyr3/properties.h>

#include "system/lock_p.h"

// The property owns its value, which is freed with VYR_FreeMemory.
bool VYR_SetFreeablePointerProperty(VYR_PropertiesID properties, const char *name, void *value);
void VYR_DumpProperties(VYR_PropertiesID properties);                    // to the log
void SetPropertiesLockRank(VYR_PropertiesID properties, LockRank rank);  // of a new set that no one else knows
void VYR_QuitProperties();
