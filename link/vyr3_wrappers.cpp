// Functions of the headers that no slot answers. Part of the link library and of vyr3 itself.
#include <vyr3/vyr3.h>

bool VYR_SetError(const char *format, ...) {
  va_list arguments;
  va_start(arguments, format);
  VYR_SetErrorV(format, arguments);
  va_end(arguments);
  return false;
}

VYR_Thread *VYR_CreateThread(VYR_ThreadFunction function, const char *name, void *userdata) {
  return VYR_CreateThreadRuntime(function, name, userdata, nullptr, nullptr);
}

VYR_Thread *VYR_CreateThreadWithProperties(VYR_PropertiesID properties) {
  return VYR_CreateThreadWithPropertiesRuntime(properties, nullptr, nullptr);
}

// One line for each way to log.
#define LOG_WITH(category, priority)                      \
  va_list arguments;                                      \
  va_start(arguments, format);                            \
  VYR_LogMessageV(category, priority, format, arguments); \
  va_end(arguments)

void VYR_Log(const char *format, ...) { LOG_WITH(VYR_LOG_CATEGORY_APP, VYR_LOG_PRIORITY_INFO); }
void VYR_LogTrace(int category, const char *format, ...) { LOG_WITH(category, VYR_LOG_PRIORITY_TRACE); }
void VYR_LogVerbose(int category, const char *format, ...) { LOG_WITH(category, VYR_LOG_PRIORITY_VERBOSE); }
void VYR_LogDebug(int category, const char *format, ...) { LOG_WITH(category, VYR_LOG_PRIORITY_DEBUG); }
void VYR_LogInfo(int category, const char *format, ...) { LOG_WITH(category, VYR_LOG_PRIORITY_INFO); }
void VYR_LogWarn(int category, const char *format, ...) { LOG_WITH(category, VYR_LOG_PRIORITY_WARN); }
void VYR_LogError(int category, const char *format, ...) { LOG_WITH(category, VYR_LOG_PRIORITY_ERROR); }
void VYR_LogCritical(int category, const char *format, ...) { LOG_WITH(category, VYR_LOG_PRIORITY_CRITICAL); }
void VYR_LogMessage(int category, VYR_LogPriority priority, const char *format, ...) { LOG_WITH(category, priority); }

// One line for each variadic form of a function that takes an argument list.
#define PASS_TO(function, ...)                   \
  va_list arguments;                             \
  va_start(arguments, format);                   \
  int result = function(__VA_ARGS__, arguments); \
  va_end(arguments);                             \
  return result

int VYR_FormatString(char *destination, size_t size, const char *format, ...) {
  PASS_TO(VYR_FormatStringV, destination, size, format);
}
int VYR_FormatAllocString(char **string, const char *format, ...) { PASS_TO(VYR_FormatAllocStringV, string, format); }
int VYR_FormatWideString(wchar_t *destination, size_t size, const wchar_t *format, ...) {
  PASS_TO(VYR_FormatWideStringV, destination, size, format);
}
int VYR_ScanString(const char *text, const char *format, ...) { PASS_TO(VYR_ScanStringV, text, format); }
