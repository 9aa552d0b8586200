// Functions that always give the same answer. Any thread.
#include <vyr3/fixed_answers.h>

#include "base/errors.h"

bool VYR_AnswerFalseA() { return false; }
bool VYR_AnswerFalseB() { return false; }

bool VYR_ReportUnsupportedA() { return NotSupported(); }
bool VYR_ReportUnsupportedB() { return NotSupported(); }
bool VYR_ReportUnsupportedC() { return NotSupported(); }
bool VYR_ReportUnsupportedD() { return NotSupported(); }
bool VYR_ReportUnsupportedE() { return NotSupported(); }
int VYR_ReportUnsupportedIndex() { return NotSupported(), -1; }
