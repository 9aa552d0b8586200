/* Failed assertions: the application's macro keeps a record for each place and reports it here. */
#ifndef VYR_ASSERT_H
#define VYR_ASSERT_H
#include <stdbool.h>
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

/* What the macro is to do. */
typedef enum VYR_AssertionAnswer {
  VYR_ASSERTION_RETRY,
  VYR_ASSERTION_BREAK,
  VYR_ASSERTION_ABORT,
  VYR_ASSERTION_IGNORE,
  VYR_ASSERTION_ALWAYS_IGNORE
} VYR_AssertionAnswer;

/* One for each assertion, static: the library keeps a list of those that failed. Only the condition is set at first. */
typedef struct VYR_AssertionRecord {
  bool always_ignore;
  uint32_t trigger_count;
  const char *condition;
  const char *file;
  int line;
  const char *function;
  struct VYR_AssertionRecord *next;
} VYR_AssertionRecord;

/* Answers one assertion at a time: don't wait in it for a thread that may fail one. */
typedef VYR_AssertionAnswer (*VYR_AssertionHandler)(const VYR_AssertionRecord *record, void *userdata);

/* Reports a failed assertion and returns what to do: retry, break or ignore. An abort ends the program. */
VYR_AssertionAnswer VYR_ReportAssertion(VYR_AssertionRecord *record, const char *function, const char *file, int line);

/* Who decides; NULL goes back to the default, which follows the hint VYR_ASSERT or asks the user. */
void VYR_SetAssertionHandler(VYR_AssertionHandler handler, void *userdata);
VYR_AssertionHandler VYR_GetAssertionHandler(void **userdata);
VYR_AssertionHandler VYR_GetDefaultAssertionHandler(void);

/* The assertions that failed, the latest first, or NULL. */
const VYR_AssertionRecord *VYR_GetAssertionReport(void);

/* Forgets them, and what was to be ignored. */
void VYR_ResetAssertionReport(void);

#ifdef __cplusplus
}
#endif
#endif
