// For threads that spin until something changes.
#pragma once

// Tells the processor that this thread only waits.
inline void PauseProcessor() {
#if defined __x86_64__
  __builtin_ia32_pause();
#elif defined __powerpc__
  asm volatile("or 27,27,27" ::: "memory");
#endif
}
