// What the library keeps for each of its openers. Any thread.
#pragma once
#include "font.h"

// The list of open fonts, which TTF_Quit closes. RemoveFromList is false for what isn't in it.
void AddToList(TTF_Font *font);
bool RemoveFromList(TTF_Font *font);

uint32_t NewGeneration();  // never 0
uint32_t NewWalk();        // never 0; see links.h
