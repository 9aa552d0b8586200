// Other sample rates. Positions and steps are frames of the source with 32 fractional bits. Any thread.
#pragma once
#include <cstdint>

// How far one frame of the destination moves on in the source.
uint64_t VYR_GetResampleRate(int source_rate, int destination_rate);

// How many frames of the source the next `frames` of the destination need, from position on.
int64_t VYR_GetResamplerInputFrameCount(int64_t frames, uint64_t step, int64_t position);

// How many frames can be made from `frames` of the source. Moves position past them and makes it relative to what
// follows the source's frames.
int64_t VYR_GetResamplerOutputFrameCount(int64_t frames, uint64_t step, int64_t *position);

// Makes `frames` frames from position on. kMarginFrames frames before input and after the last one needed are read too.
void VYR_ResampleAudio(int channels, const float *input, float *output, int frames, uint64_t step, int64_t position);
