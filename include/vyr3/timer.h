/* The clock, delays and timers. */
#ifndef VYR_TIMER_H
#define VYR_TIMER_H
#include <stdbool.h>
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef uint32_t VYR_TimerID;

/* Called on the timer thread. Returns the next interval, 0 to end the timer. */
typedef uint32_t (*VYR_TimerCallback)(void *userdata, VYR_TimerID timer, uint32_t interval);
typedef uint64_t (*VYR_NSTimerCallback)(void *userdata, VYR_TimerID timer, uint64_t interval);

/* Milliseconds and nanoseconds since the library started. */
uint64_t VYR_GetTicks(void);
uint64_t VYR_GetTicksNS(void);

/* The finest clock of the machine, and its steps a second. */
uint64_t VYR_GetPerformanceCounter(void);
uint64_t VYR_GetPerformanceFrequency(void);

/* Wait at least that long. The precise one ends as close to it as it can. */
void VYR_Delay(uint32_t milliseconds);
void VYR_DelayNS(uint64_t nanoseconds);
void VYR_DelayPrecise(uint64_t nanoseconds);

/* Calls back after an interval; 0 with an error. */
VYR_TimerID VYR_AddTimer(uint32_t interval, VYR_TimerCallback callback, void *userdata);
VYR_TimerID VYR_AddTimerNS(uint64_t interval, VYR_NSTimerCallback callback, void *userdata);

/* Ends a timer; false with an error when it has ended already. It doesn't wait for a callback that runs just now. */
bool VYR_RemoveTimer(VYR_TimerID timer);

#ifdef __cplusplus
}
#endif
#endif
