// What the library keeps for each of its openers. Any thread.
#pragma once
#include "font.h"

// The list of open fonts, which TTF_Quit closes. RemoveFromList is false for what isn't in it.
void AddToList(TTF_Font *font);
bool RemoveFromList(TTF_Font *font);

// The language that a BCP 47 tag or a locale names, or null with an error. HarfBuzz's own ones go when main returns,
// while threads and callbacks may still draw; these stay until the library is closed.
hb_language_t FindLanguage(const char *tag);

uint32_t NewGeneration();  // never 0
uint32_t NewWalk();        // never 0; see links.h
