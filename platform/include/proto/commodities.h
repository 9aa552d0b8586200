// commodities.library: a program's entry in the Exchange, where the user shows, hides and ends programs. Any task.
#pragma once
#include <proto/exec.h>

inline namespace morphos {

struct CxObj;
struct CxMsg : Message {};  // see CxMsgType and CxMsgID

enum : int8_t { NB_VERSION = 5 };
enum : int16_t { COF_SHOW_HIDE = 4 };

struct NewBroker {
  int8_t version = NB_VERSION;
  const char *name = nullptr, *title = nullptr, *description = nullptr;
  int16_t unique = 0;  // 0: others of this name may be there
  int16_t flags = 0;   // COF_SHOW_HIDE: it has windows to show and hide
  int8_t priority = 0;
  MsgPort *port = nullptr;  // where the messages go
  int16_t reserved_channel = 0;
};

enum : uint32_t { CXM_COMMAND = 0x40 };                                        // CxMsgType
enum : uint32_t { CXCMD_APPEAR = 19, CXCMD_DISAPPEAR = 21, CXCMD_KILL = 23 };  // CxMsgID

#pragma GCC visibility push(default)

CxObj *CxBroker(const NewBroker *broker, int32_t *error);  // inactive at first; null on failure. error may be null.
int32_t ActivateCxObj(CxObj *object, int32_t active);      // the former state
void DeleteCxObjAll(CxObj *object);                        // null is ignored. Messages already sent want their reply.
uint32_t CxMsgID(const CxMsg *message);
uint32_t CxMsgType(const CxMsg *message);

#pragma GCC visibility pop
}  // namespace morphos
