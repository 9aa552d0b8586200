// The whole core under a lack of memory.
#include "tests/sweep.h"

#include <vyr3/vyr3.h>

// Runs once through properties, hints, a thread, a timer, metadata, the environment and the log,
// and tells with one bool whether the steps it tracks worked. The Use functions chain their steps
// with &&, so the first failure skips the rest, and they give back what they made either way.
// UseProperties has to come before UseThread, since the thread looks for the 42 stored there.
static int Work(void *userdata) {
  VYR_SetError("from the thread: %s", VYR_GetHint("SWEEP"));
  return VYR_GetNumberProperty(*static_cast<VYR_PropertiesID *>(userdata), "number", 0) == 42 ? 0 : 1;
}

static uint32_t Once(void *userdata, VYR_TimerID, uint32_t) {
  VYR_SignalSemaphore(static_cast<VYR_Semaphore *>(userdata));
  // Zero asks for no further call. A later one would signal a semaphore that UseTimer has
  // destroyed.
  return 0;
}

static void Ignore(void *, const char *, const char *, const char *) {}

static bool UseProperties(VYR_PropertiesID properties) {
  VYR_PropertiesID copy = VYR_CreateProperties();
  // The last step needs memory too: it turns the number 42 into text, and null means that this
  // failed.
  bool done = copy && VYR_SetNumberProperty(properties, "number", 42) &&
              VYR_SetStringProperty(properties, "text", "a text") && VYR_SetFloatProperty(properties, "real", 0.5f) &&
              VYR_SetBooleanProperty(properties, "truth", true) &&
              VYR_SetPointerProperty(properties, "pointer", &copy) && VYR_CopyProperties(properties, copy) &&
              VYR_GetStringProperty(copy, "number", nullptr);
  VYR_DestroyProperties(copy);
  return done;
}

static bool UseThread(VYR_PropertiesID properties) {
  // The thread gets the address of a parameter, which holds because this function waits for it
  // before it returns.
  VYR_Thread *thread = VYR_CreateThread(Work, "worker", &properties);
  if (!thread) return false;
  int status;
  VYR_WaitThread(thread, &status);
  // A missing thread is an expected failure, but one that ran must have found the number.
  EXPECT_EQ(status, 0);
  return true;
}

static bool UseTimer() {
  VYR_Semaphore *rang = VYR_CreateSemaphore(0);
  bool added = rang && VYR_AddTimer(1, Once, rang);
  // Without a timer nobody would signal, and the wait would not end.
  if (added) VYR_WaitSemaphore(rang);
  VYR_DestroySemaphore(rang);
  return added;
}

static bool UseHints() {
  return VYR_AddHintCallback("SWEEP", Ignore, nullptr) && VYR_SetHint("SWEEP", "one") && VYR_SetHint("SWEEP", "two") &&
         VYR_GetHint("SWEEP") && VYR_ResetHint("SWEEP");
}

TEST(Sweep, TheCoreSurvivesEveryLackOfMemory) {
  VYR_SetLogOutputFunction([](void *, int, VYR_LogPriority, const char *) {}, nullptr);
  SweepAllocations([] {
    if (!VYR_Init(0)) return false;
    VYR_PropertiesID properties = VYR_CreateProperties();
    bool done = properties && UseHints() && UseProperties(properties) && UseThread(properties) && UseTimer() &&
                VYR_SetAppMetadataProperty(VYR_PROP_APP_METADATA_CREATOR, "me") &&
                VYR_SetEnvironmentVariable(VYR_GetEnvironment(), "SWEEP", "x", true);
    // Padding to 300 characters makes the message long. Its success isn't part of the result.
    VYR_Log("%300s", "a message that needs a block of its own");
    VYR_DestroyProperties(properties);
    return done;
  });
  VYR_SetLogOutputFunction(VYR_GetDefaultLogOutputFunction(), nullptr);
}
