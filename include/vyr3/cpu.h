/* What the processor and the machine offer. */
#ifndef VYR_CPU_H
#define VYR_CPU_H
#include <stdbool.h>
#include <stddef.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Vector units that may be used. The hint VYR_CPU_FEATURE_MASK can take some away: "-altivec", "-all,+sse2". */
bool VYR_HasAltiVec(void);
bool VYR_HasMMX(void);
bool VYR_HasSSE(void);
bool VYR_HasSSE2(void);
bool VYR_HasSSE3(void);
bool VYR_HasSSE41(void);
bool VYR_HasSSE42(void);
bool VYR_HasAVX(void);
bool VYR_HasAVX2(void);
bool VYR_HasAVX512F(void);
bool VYR_HasARMSIMD(void);
bool VYR_HasNEON(void);
bool VYR_HasLSX(void);
bool VYR_HasLASX(void);

/* Processors that run threads, at least 1. */
int VYR_GetNumLogicalCPUCores(void);

/* Bytes in a line of the processor's cache. */
int VYR_GetCPUCacheLineSize(void);

/* The machine's memory in MiB. */
int VYR_GetSystemRAM(void);

/* Bytes in a page of memory. */
int VYR_GetSystemPageSize(void);

/* The alignment for buffers that vector code works on, for VYR_AllocateAligned. */
size_t VYR_GetSIMDAlignment(void);

#ifdef __cplusplus
}
#endif
#endif
