// Inside vyr3 only.
#pragma once
void VYR_QuitLog();
