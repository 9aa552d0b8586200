// Openers.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

TEST(Opener, AnswersThroughItsJumpTable) { VYR_GetVersion(); }
