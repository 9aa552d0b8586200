// Failed assertions. Any thread: a second one waits until the first is answered.
#include <vyr3/format.h>
#include <vyr3/hints.h>
#include <vyr3/log.h>
#include <vyr3/memory.h>

#include <cstring>

#include "assert_p.h"
#include "base/owner.h"
#include "base/semaphore.h"
#include "frame/opener.h"
#include "system/lock_p.h"
#include "system/resources_p.h"
#include "init_p.h"

static VYR_AssertionAnswer VYR_DefaultAssertionHandler(const VYR_AssertionRecord *record, void *userdata);

struct AssertState {
  Semaphore lock;  // held while an assertion is counted and answered
  int nesting = 0;
  VYR_AssertionHandler handler = VYR_DefaultAssertionHandler;
  void *userdata = nullptr;
  VYR_AssertionRecord *failed = nullptr;
};
static PerOpener<AssertState> state;

constexpr int kAbortStatus = 20;

static void Count(VYR_AssertionRecord *record, const char *function, const char *file, int line) {
  if (record->trigger_count++) return;
  record->function = function;
  record->file = file;
  record->line = line;
  record->next = state->failed;
  state->failed = record;
}

// Only the main thread ends it: that waits for all other threads, this one among them. Should one of them fail an
// assertion meanwhile, it must not wait for its answer: it ends the program at once.
static void EndLibrary() {
  if (!VYR_IsMainThread()) return VYR_GenerateAssertionReport();
  if (state->nesting == 1) ReleaseSemaphore(&state->lock);
  VYR_Quit();
}

// An assertion that fails while another one is handled ends the program; one that fails during that end, at once.
static VYR_AssertionAnswer Decide(VYR_AssertionRecord *record) {
  VYR_AssertionAnswer answer = VYR_ASSERTION_ABORT;
  if (state->nesting == 1) {
    answer = record->always_ignore ? VYR_ASSERTION_IGNORE : state->handler(record, state->userdata);
  }
  if (answer == VYR_ASSERTION_ABORT) {
    if (state->nesting < 3) EndLibrary();
    VYR_LibExit(kAbortStatus);
  }
  if (answer != VYR_ASSERTION_ALWAYS_IGNORE) return answer;
  record->always_ignore = true;
  return VYR_ASSERTION_IGNORE;
}

VYR_AssertionAnswer VYR_ReportAssertion(VYR_AssertionRecord *record, const char *function, const char *file, int line) {
  SemaphoreLock lock(&state->lock);
  Count(record, function, file, line);
  ++state->nesting;
  VYR_AssertionAnswer answer = Decide(record);
  --state->nesting;
  return answer;
}

static VYR_AssertionAnswer HintedAnswer(const char *hint) {
  constexpr const char *names[] = {"retry", "break", "abort", "ignore", "always_ignore"};
  for (size_t i = 0; i < std::size(names); ++i) {
    if (!strcmp(hint, names[i])) return VYR_AssertionAnswer(i);
  }
  return VYR_ASSERTION_ABORT;
}

static VYR_AssertionAnswer ShowBox(VYR_Window *parent, const char *message) {
  constexpr VYR_MessageBoxButtonData buttons[] = {
      {0, VYR_ASSERTION_RETRY, "Retry"},
      {0, VYR_ASSERTION_BREAK, "Break"},
      {0, VYR_ASSERTION_ABORT, "Abort"},
      {VYR_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT, VYR_ASSERTION_IGNORE, "Ignore"},
      {VYR_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT, VYR_ASSERTION_ALWAYS_IGNORE, "Always Ignore"},
  };
  constexpr char title[] = "Assertion Failed";
  const VYR_MessageBoxData box = {VYR_MESSAGEBOX_WARNING,  parent,  title,  message,
                                  int(std::size(buttons)), buttons, nullptr};
  int chosen = -1;
  if (kSubsystems.show_message_box && kSubsystems.show_message_box(&box, &chosen)) {
    return chosen < 0 ? VYR_ASSERTION_IGNORE : VYR_AssertionAnswer(chosen);
  }
  if (auto *show = kSubsystems.show_simple_message_box) show(VYR_MESSAGEBOX_WARNING, title, message, parent);
  return VYR_ASSERTION_ABORT;
}

// A fullscreen window would hide the question.
static VYR_AssertionAnswer AskUser(const char *message) {
  VYR_Window *window = kSubsystems.fullscreen_focus ? kSubsystems.fullscreen_focus() : nullptr;
  if (window) kSubsystems.minimize_window(window);
  VYR_AssertionAnswer answer = ShowBox(window, message);
  if (window) kSubsystems.restore_window(window);
  return answer;
}

static int Describe(char *buffer, size_t size, const VYR_AssertionRecord *record) {
  return VYR_FormatString(buffer, size, "Assertion failure at %s (%s:%d), triggered %u %s:\n  '%s'", record->function,
                          record->file, record->line, record->trigger_count,
                          record->trigger_count == 1 ? "time" : "times", record->condition);
}

static VYR_AssertionAnswer VYR_DefaultAssertionHandler(const VYR_AssertionRecord *record, void *) {
  char buffer[256];
  int length = Describe(buffer, sizeof buffer, record);
  if (length < 0) return VYR_ASSERTION_ABORT;
  OwnedMemory<char> whole;
  if (size_t(length) >= sizeof buffer) {
    whole.Reset(static_cast<char *>(VYR_AllocateMemory(size_t(length) + 1)));
    if (whole) Describe(whole.Get(), size_t(length) + 1, record);
  }
  const char *message = whole ? whole.Get() : buffer;
  VYR_LogWarn(VYR_LOG_CATEGORY_ASSERT, "\n\n%s\n\n", message);
  const char *hint = VYR_GetHint("VYR_ASSERT");
  return hint ? HintedAnswer(hint) : AskUser(message);
}

void VYR_SetAssertionHandler(VYR_AssertionHandler handler, void *userdata) {
  state->handler = handler ? handler : VYR_DefaultAssertionHandler;
  state->userdata = handler ? userdata : nullptr;
}

VYR_AssertionHandler VYR_GetAssertionHandler(void **userdata) {
  if (userdata) *userdata = state->userdata;
  return state->handler;
}

VYR_AssertionHandler VYR_GetDefaultAssertionHandler() { return VYR_DefaultAssertionHandler; }

const VYR_AssertionRecord *VYR_GetAssertionReport() { return state->failed; }

void VYR_ResetAssertionReport() {
  while (VYR_AssertionRecord *record = state->failed) {
    state->failed = record->next;
    record->always_ignore = false;
    record->trigger_count = 0;
    record->next = nullptr;
  }
}

static void WriteReport() {
  VYR_LogWarn(VYR_LOG_CATEGORY_ASSERT, "\n\nVYR assertion report.\n");
  VYR_LogWarn(VYR_LOG_CATEGORY_ASSERT, "All VYR assertions between last init/quit:\n\n");
  for (const VYR_AssertionRecord *record = state->failed; record; record = record->next) {
    VYR_LogWarn(VYR_LOG_CATEGORY_ASSERT,
                "'%s'\n    * %s (%s:%d)\n    * triggered %u time%s.\n    * always ignore: %s.\n", record->condition,
                record->function, record->file, record->line, record->trigger_count,
                record->trigger_count == 1 ? "" : "s", record->always_ignore ? "yes" : "no");
  }
  VYR_LogWarn(VYR_LOG_CATEGORY_ASSERT, "\n");
}

void VYR_GenerateAssertionReport() {
  if (!state->failed || state->handler == VYR_DefaultAssertionHandler) return;
  WriteReport();
  VYR_ResetAssertionReport();
}
