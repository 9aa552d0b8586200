// The brokers of all programs, and the commands that the user's Exchange sends them. Any task.
#include <control_workbench.h>
#include <proto/commodities.h>

#include <algorithm>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "platform/exec/inside.h"
#include "platform/workbench/outbox.h"

// Keeps a list of brokers, each a name with a port, and posts commands to those ports. CxBroker
// adds to the list, DeleteCxObjAll takes away, and SendBrokerCommand goes through it; one lock
// covers them all, so no broker disappears while a command is being sent to it.
inline namespace morphos {
struct CxObj {
  std::string name;
  MsgPort *port;
  bool active;
};

namespace {
struct Command : CxMsg {
  uint32_t id;
};

// Never destroyed: programs may still reply while the process ends.
std::mutex lock;  // guards both
auto &brokers = *new std::vector<CxObj *>;
auto &outbox = *new Outbox<Command>;
const bool forks_hold = HoldInForks<lock>(kBehindPixels);
}  // namespace

CxObj *CxBroker(const NewBroker *wanted, int32_t *error) {
  constexpr int32_t kNoMemory = 1, kNotUnique = 3, kWrongVersion = 4;
  auto fail = [&](int32_t why) {
    if (error) *error = why;
    return nullptr;
  };
  if (Fails("CxBroker")) return fail(kNoMemory);
  if (wanted->version > NB_VERSION || !wanted->name) return fail(kWrongVersion);
  std::lock_guard guard(lock);
  // The check and the insertion share one lock, so two unique brokers can't both take a name. A
  // broker that doesn't ask to be unique may share one.
  bool taken = std::any_of(brokers.begin(), brokers.end(), [&](CxObj *other) { return other->name == wanted->name; });
  if (wanted->unique && taken) return fail(kNotUnique);
  if (error) *error = 0;
  brokers.push_back(new CxObj{wanted->name, wanted->port, false});
  return brokers.back();
}

int32_t ActivateCxObj(CxObj *object, int32_t active) {
  std::lock_guard guard(lock);
  // Returns the former state as 0 or 1.
  return std::exchange(object->active, active != 0);
}

void DeleteCxObjAll(CxObj *object) {
  std::lock_guard guard(lock);
  std::erase(brokers, object);
  delete object;
  outbox.Collect();
}

// The cast holds just for messages made as a Command, as SendBrokerCommand does.
uint32_t CxMsgID(const CxMsg *message) { return static_cast<const Command *>(message)->id; }
uint32_t CxMsgType(const CxMsg *) { return CXM_COMMAND; }

int SendBrokerCommand(const char *name, uint32_t command) {
  std::lock_guard guard(lock);
  int count = 0;
  for (CxObj *broker : brokers) {
    // A null name means all brokers. Those without a port are neither sent to nor counted;
    // inactive ones are.
    if (!broker->port || (name && broker->name != name)) continue;
    auto *message = new Command;
    message->id = command;
    outbox.Send(broker->port, message);
    ++count;
  }
  return count;
}
}  // namespace morphos
