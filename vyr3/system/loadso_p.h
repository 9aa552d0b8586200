// Inside vyr3 only.
#pragma once

void VYR_QuitLoadSO();  // closes what the application left open
