// Wider vectors where the machine has them.
#pragma once

// Before a function with hot loops: on x86-64 it is compiled a second time for AVX2, and the program takes what the
// processor can. Sanitizers don't know the mechanism, and Clang not for templates.
//
// WIDE_FUSED is for loops that call fmaf, which is one instruction there and very slow without it. Clang takes it too,
// so it stands before ordinary functions that are only called in their own file.
#if !defined(__x86_64__) || defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
#define WIDE_VECTORS
#define WIDE_FUSED
#elif defined(__clang__)
#define WIDE_VECTORS
#define WIDE_FUSED __attribute__((target_clones("fma", "default")))
#else
#define WIDE_VECTORS __attribute__((target_clones("avx2", "default")))
#define WIDE_FUSED __attribute__((target_clones("arch=x86-64-v3", "default")))
#endif
