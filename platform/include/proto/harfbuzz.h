// harfbuzz.library: HarfBuzz, with its own names.
#pragma once
#include <hb-ft.h>
#include <hb.h>
#include <proto/exec.h>
