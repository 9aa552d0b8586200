// Inside vyr3 only.
#pragma once
#include <cstddef>

// The user's languages as the system knows them, as a text: "de_CH,en_GB".
void VYR_SYS_GetPreferredLocales(char *buffer, size_t size);

// The row of a language name of locale.library ("deutsch"), or -1.
int VYR_SYS_MatchLanguageName(const char *name);
