// Which font falls back on which. One thread for all fonts that are linked.
#pragma once
#include "font.h"

enum class Way { kFallbacks, kUsers };

// All fonts that can be reached from one: itself, then the others, each once, depth first. They are linked by
// next_reached, until a next walk.
TTF_Font *Reach(TTF_Font *font, Way way);

// Ends all links of a font, in both directions.
void Unlink(TTF_Font *font);
