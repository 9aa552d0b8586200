// Lists, ports and their messages, requests to devices. Any thread.
#include <cstdlib>
#include <cstring>

#include "platform/exec/inside.h"

inline namespace morphos {

void AddTail(ExecList *list, ExecNode *node) {
  node->previous = list->last;
  node->next = reinterpret_cast<ExecNode *>(&list->tail);
  list->last->next = node;
  list->last = node;
}

void Remove(ExecNode *node) {
  node->previous->next = node->next;
  node->next->previous = node->previous;
  node->next = node->previous = nullptr;
}

ExecNode *RemHead(ExecList *list) {
  ExecNode *head = GetHead(list);
  if (head) Remove(head);
  return head;
}

MsgPort *CreateMsgPort() {
  if (Fails("CreateMsgPort")) return nullptr;
  int signal = AllocSignal(-1);
  if (signal < 0) return nullptr;
  auto *port = new MsgPort;
  port->signal = int8_t(signal);
  port->task = FindTask(nullptr);
  return port;
}

void DeleteMsgPort(MsgPort *port) {
  if (!port) return;
  if (port->task == FindTask(nullptr)) FreeSignal(port->signal);
  delete port;
}

// The port may be gone as soon as its lock is free: its task takes the message and returns. Task records stay.
static void Deliver(MsgPort *port, Message *message, uint8_t type) {
  Task *sleeper = nullptr;
  {
    ShortLock lock(port->guard);
    AddTail(&port->messages, message);
    port->has_some.store(true, std::memory_order_release);
    message->type = type;
    if (port->flags == PA_SIGNAL && port->task && port->signal >= 0) {
      uint32_t mask = 1u << port->signal;
      port->task->received.fetch_or(mask);
      if (port->task->sleeping.load() & mask) sleeper = port->task;
    }
  }
  if (sleeper) WakeSleepers(&sleeper->received);
}

void PutMsg(MsgPort *port, Message *message) { Deliver(port, message, NT_MESSAGE); }

void ReplyMsg(Message *message) {
  if (message->reply_port)
    Deliver(message->reply_port, message, NT_REPLYMSG);
  else
    message->type = NT_REPLYMSG;
}

Message *GetMsg(MsgPort *port) {
  if (!port->has_some.load(std::memory_order_acquire)) return nullptr;
  ShortLock lock(port->guard);
  auto *message = static_cast<Message *>(RemHead(&port->messages));
  if (!message) port->has_some.store(false, std::memory_order_relaxed);
  return message;
}

Message *WaitPort(MsgPort *port) {
  for (;;) {
    {
      ShortLock lock(port->guard);
      if (ExecNode *first = GetHead(&port->messages)) return static_cast<Message *>(first);
    }
    Wait(1u << port->signal);
  }
}

static constinit Device *all_devices = nullptr;  // filled while the program is loaded

Device::Device(const char *name) : name(name), next(all_devices) { all_devices = this; }

IORequest *CreateIORequest(MsgPort *reply_port, size_t size) {
  if (!reply_port || Fails("CreateIORequest")) return nullptr;
  auto *request = static_cast<IORequest *>(calloc(1, size));
  if (!request) return nullptr;
  request->type = NT_REPLYMSG;
  request->reply_port = reply_port;
  request->length = uint16_t(size);
  return request;
}

void DeleteIORequest(IORequest *request) { free(request); }

static Device *FindDevice(const char *name) {
  Device *device = all_devices;
  while (device && strcmp(device->name, name)) device = device->next;
  return device;
}

int CountDeviceOpens(const char *name) {
  Device *device = FindDevice(name);
  return device ? device->open_count.load() : -1;
}

int OpenDevice(const char *name, uint32_t unit, IORequest *request, uint32_t flags) {
  Device *device = FindDevice(name);
  request->device = nullptr;
  request->error = IOERR_OPENFAIL;
  if (!device || IsMissing(name) || Fails("OpenDevice")) return request->error;
  request->error = device->Open(request, unit, flags);
  if (request->error) return request->error;
  request->device = device;
  ++device->open_count;
  return 0;
}

void CloseDevice(IORequest *request) {
  if (!request->device) return;
  request->device->Close(request);
  --request->device->open_count;
  request->device = nullptr;
  request->unit = nullptr;
}

int DoIO(IORequest *request) {
  request->flags |= IOF_QUICK;
  request->type = NT_MESSAGE;
  request->error = 0;
  request->device->Begin(request);
  return WaitIO(request);
}

void SendIO(IORequest *request) {
  request->flags &= ~IOF_QUICK;
  request->type = NT_MESSAGE;
  request->error = 0;
  request->device->Begin(request);
}

void FinishIO(IORequest *request, int8_t error) {
  request->error = error;
  if (request->flags & IOF_QUICK)
    request->type = NT_REPLYMSG;
  else
    ReplyMsg(request);
}

IORequest *CheckIO(IORequest *request) { return request->type == NT_REPLYMSG ? request : nullptr; }

void AbortIO(IORequest *request) {
  if (!CheckIO(request)) request->device->Abort(request);
}

int WaitIO(IORequest *request) {
  if (request->flags & IOF_QUICK) return request->error;
  MsgPort *port = request->reply_port;
  while (!CheckIO(request)) Wait(1u << port->signal);
  if (port) {
    ShortLock lock(port->guard);  // also lets the one who replied leave the port
    if (request->next) Remove(request);
  }
  return request->error;
}
}  // namespace morphos
