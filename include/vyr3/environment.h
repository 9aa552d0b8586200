/* Environment variables: the library's own, and sets of the application. */
#ifndef VYR_ENVIRONMENT_H
#define VYR_ENVIRONMENT_H
#include <stdbool.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_Environment VYR_Environment;

/* The library's environment, or NULL with an error. Don't destroy it. It begins with the settings in ENV:VYR3 and
   ENV:VYR3/<program>, not with all variables of the shell: getenv knows those. */
VYR_Environment *VYR_GetEnvironment(void);

/* A new environment, empty or filled from the system; NULL with an error. */
VYR_Environment *VYR_CreateEnvironment(bool populated);

/* Destroys an environment of VYR_CreateEnvironment; NULL is ignored. */
void VYR_DestroyEnvironment(VYR_Environment *environment);

/* A variable's value or NULL. It stays valid until this thread ends. */
const char *VYR_GetEnvironmentVariable(VYR_Environment *environment, const char *name);

/* The same in the library's environment. */
const char *VYR_LookupEnvironmentVariable(const char *name);

/* All variables as NAME=VALUE, then NULL, in one block to free with VYR_FreeMemory; NULL with an error. */
char **VYR_GetEnvironmentVariables(VYR_Environment *environment);

/* Sets a variable; without overwrite an existing one stays. False with an error. */
bool VYR_SetEnvironmentVariable(VYR_Environment *environment, const char *name, const char *value, bool overwrite);

/* Removes a variable; true also when there was none. */
bool VYR_UnsetEnvironmentVariable(VYR_Environment *environment, const char *name);

/* These work as getenv, setenv and unsetenv, on variables of their own: none at first. A new populated environment gets
   them, and so does the library's. Not for several threads at once. */
const char *VYR_GetProcessEnvironmentVariable(const char *name);
int VYR_SetProcessEnvironmentVariable(const char *name, const char *value, int overwrite);
int VYR_UnsetProcessEnvironmentVariable(const char *name);

#ifdef __cplusplus
}
#endif
#endif
