// screennotify.library: tells programs that the Workbench screen closes and opens, so that they let it go. Any task.
#pragma once
#include <proto/exec.h>

inline namespace morphos {

struct WorkbenchClient;

// Reply it when nothing of yours is left on the screen: the Workbench waits for that.
struct ScreenNotifyMessage : Message {
  uint32_t kind = 0;
  uintptr_t value = 0;  // 0 it is about to close, 1 it has opened
};

#pragma GCC visibility push(default)

WorkbenchClient *AddWorkbenchClient(MsgPort *port, int8_t priority);  // higher ones are told first
bool RemWorkbenchClient(WorkbenchClient *client);  // false while a message to it is on its way: reply it and try again

#pragma GCC visibility pop
}  // namespace morphos
