// Inside vyr3 only.
#pragma once
bool VYR_GetStringBoolean(const char *text, bool fallback);
void VYR_QuitHints();
