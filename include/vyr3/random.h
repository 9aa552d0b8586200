/* Random numbers for games and noise, not for secrets. */
#ifndef VYR_RANDOM_H
#define VYR_RANDOM_H
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

/* The same seed gives the same numbers. 0 takes the clock, as the first draw does without a seed. */
void VYR_SeedRandom(uint64_t seed);

/* 32 random bits; a number from 0 to limit - 1; a number from 0 to below 1. */
uint32_t VYR_RandomBits(void);
int32_t VYR_RandomInRange(int32_t limit);
float VYR_RandomFloat(void);

/* The same from the caller's own state, for instance one a thread. */
uint32_t VYR_RandomBitsWithState(uint64_t *state);
int32_t VYR_RandomInRangeWithState(uint64_t *state, int32_t limit);
float VYR_RandomFloatWithState(uint64_t *state);

#ifdef __cplusplus
}
#endif
#endif
