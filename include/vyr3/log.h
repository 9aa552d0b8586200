/* The log: messages by category and priority. */
#ifndef VYR_LOG_H
#define VYR_LOG_H
#include <stdarg.h>
#include <stdbool.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Larger numbers are categories of the application. */
typedef enum VYR_LogCategory {
  VYR_LOG_CATEGORY_APP,
  VYR_LOG_CATEGORY_ERROR,
  VYR_LOG_CATEGORY_ASSERT,
  VYR_LOG_CATEGORY_SYSTEM,
  VYR_LOG_CATEGORY_AUDIO,
  VYR_LOG_CATEGORY_VIDEO,
  VYR_LOG_CATEGORY_RENDER,
  VYR_LOG_CATEGORY_INPUT,
  VYR_LOG_CATEGORY_TEST,
  VYR_LOG_CATEGORY_GPU,
  VYR_LOG_CATEGORY_CUSTOM = 19
} VYR_LogCategory;

typedef enum VYR_LogPriority {
  VYR_LOG_PRIORITY_INVALID,
  VYR_LOG_PRIORITY_TRACE,
  VYR_LOG_PRIORITY_VERBOSE,
  VYR_LOG_PRIORITY_DEBUG,
  VYR_LOG_PRIORITY_INFO,
  VYR_LOG_PRIORITY_WARN,
  VYR_LOG_PRIORITY_ERROR,
  VYR_LOG_PRIORITY_CRITICAL,
  VYR_LOG_PRIORITY_QUIET /* as a category's priority: nothing is logged */
} VYR_LogPriority;

/* Takes the finished messages, one at a time: other threads that log wait for their turn. Should it take long, as when
   it waits for one of them itself, they go on, and their messages come on the thread that is in it. */
typedef void (*VYR_LogOutputFunction)(void *userdata, int category, VYR_LogPriority priority, const char *message);

/* Logs for the application (VYR_LOG_CATEGORY_APP) at INFO, by default to stderr. All formats are those of format.h. */
void VYR_Log(const char *format, ...) __attribute__((format(printf, 1, 2)));

/* Logs in a category, at the priority in the name. */
void VYR_LogTrace(int category, const char *format, ...) __attribute__((format(printf, 2, 3)));
void VYR_LogVerbose(int category, const char *format, ...) __attribute__((format(printf, 2, 3)));
void VYR_LogDebug(int category, const char *format, ...) __attribute__((format(printf, 2, 3)));
void VYR_LogInfo(int category, const char *format, ...) __attribute__((format(printf, 2, 3)));
void VYR_LogWarn(int category, const char *format, ...) __attribute__((format(printf, 2, 3)));
void VYR_LogError(int category, const char *format, ...) __attribute__((format(printf, 2, 3)));
void VYR_LogCritical(int category, const char *format, ...) __attribute__((format(printf, 2, 3)));

/* Logs in a category at a priority. */
void VYR_LogMessage(int category, VYR_LogPriority priority, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
void VYR_LogMessageV(int category, VYR_LogPriority priority, const char *format, va_list arguments)
    __attribute__((format(printf, 3, 0)));

/* The least priority that is logged, for all categories or for one. At first INFO for APP, WARN for ASSERT, VERBOSE for
   TEST, and ERROR for all others, your own too. */
void VYR_SetLogPriorities(VYR_LogPriority priority);
void VYR_SetLogPriority(int category, VYR_LogPriority priority);
VYR_LogPriority VYR_GetLogPriority(int category);

/* Back to the defaults and the hint VYR_LOGGING. */
void VYR_ResetLogPriorities(void);

/* The text before messages of a priority (NULL or empty: none); false with an error. */
bool VYR_SetLogPriorityPrefix(VYR_LogPriority priority, const char *prefix);

/* Where messages go. NULL silences the log. When it is set, the former function no longer runs, unless it does that
   itself. */
VYR_LogOutputFunction VYR_GetDefaultLogOutputFunction(void);
void VYR_GetLogOutputFunction(VYR_LogOutputFunction *function, void **userdata);
void VYR_SetLogOutputFunction(VYR_LogOutputFunction function, void *userdata);

#ifdef __cplusplus
}
#endif
#endif
