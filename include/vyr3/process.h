/* Other programs. This system can't start any so far: creation fails with "That operation is not supported". */
#ifndef VYR_PROCESS_H
#define VYR_PROCESS_H
#include <stdbool.h>
#include <stddef.h>
#include <vyr3/iostream.h>
#include <vyr3/properties.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_Process VYR_Process;

/* Where a process reads from or writes to. */
#define VYR_PROCESS_STDIO_APP 2 /* a stream of this application */

/* Keys for VYR_CreateProcessWithProperties. The arguments end with NULL; the first one names the program. */
#define VYR_PROP_PROCESS_CREATE_ARGS_POINTER "VYR.process.create.args"
#define VYR_PROP_PROCESS_CREATE_BACKGROUND_BOOLEAN "VYR.process.create.background"
#define VYR_PROP_PROCESS_CREATE_STDIN_NUMBER "VYR.process.create.stdin_option"
#define VYR_PROP_PROCESS_CREATE_STDOUT_NUMBER "VYR.process.create.stdout_option"

/* A process's own properties. */
#define VYR_PROP_PROCESS_BACKGROUND_BOOLEAN "VYR.process.background"
#define VYR_PROP_PROCESS_STDIN_POINTER "VYR.process.stdin"
#define VYR_PROP_PROCESS_STDOUT_POINTER "VYR.process.stdout"

/* Starts a program; pipe_stdio connects its input and output to streams. NULL with an error. */
VYR_Process *VYR_CreateProcess(const char *const *args, bool pipe_stdio);
VYR_Process *VYR_CreateProcessWithProperties(VYR_PropertiesID properties);

/* Frees the record; the program may go on. */
void VYR_DestroyProcess(VYR_Process *process);

VYR_PropertiesID VYR_GetProcessProperties(VYR_Process *process);

/* The streams that lead to the program and from it; NULL with an error without pipe_stdio. */
VYR_IOStream *VYR_GetProcessInput(VYR_Process *process);
VYR_IOStream *VYR_GetProcessOutput(VYR_Process *process);

/* All its output, up to its end; free it with VYR_FreeMemory. NULL with an error. size and exit_code may be NULL. */
void *VYR_ReadProcess(VYR_Process *process, size_t *size, int *exit_code);

/* True when the program has ended; with block it waits for that. exit_code may be NULL. */
bool VYR_WaitProcess(VYR_Process *process, bool block, int *exit_code);

/* Asks the program to end, or with force ends it. False with an error. */
bool VYR_KillProcess(VYR_Process *process, bool force);

#ifdef __cplusplus
}
#endif
#endif
