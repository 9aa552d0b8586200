// Inside vyr3 only.
#pragma once
#include <vyr3/environment.h>

bool VYR_InitEnvironment();
void VYR_QuitEnvironment();
void VYR_ImportEnvironment(VYR_Environment *environment);  // from ENV:VYR3 and ENV:VYR3/<program>
