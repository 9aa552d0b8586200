// Inside vyr3 only.
#pragma once

// Writes the name of the locale's character set, and returns the buffer.
char *VYR_GetLocaleCharset(char buffer[64]);
