/* Entries of the jump table that give the same answer whatever is asked. Applications have no use for them, so vyr3.h
   leaves them out. */
#ifndef VYR_FIXED_ANSWERS_H
#define VYR_FIXED_ANSWERS_H
#include <stdbool.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Always false. */
bool VYR_AnswerFalseA(void);
bool VYR_AnswerFalseB(void);

/* Not supported: an error, and false or -1. */
bool VYR_ReportUnsupportedA(void);
bool VYR_ReportUnsupportedB(void);
bool VYR_ReportUnsupportedC(void);
bool VYR_ReportUnsupportedD(void);
bool VYR_ReportUnsupportedE(void);
int VYR_ReportUnsupportedIndex(void);

#ifdef __cplusplus
}
#endif
#endif
