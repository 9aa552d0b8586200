// What windows tell their programs. Under Forbid, since programs also take messages off their ports by hand.
//
// A program that is slow to read finds one message for a whole stroke of the mouse or a drag of the size gadget: the
// newest numbers go into the message that still waits.
#include <ctime>
#include <deque>

#include <proto/input.h>

#include "platform/intuition/intuition_p.h"

inline namespace morphos {
namespace {
struct MessageRecord : IntuiMessage {
  uint32_t character;
  bool ways;    // MouseX and MouseY are the way that the mouse went
  bool closed;  // nothing more goes into it
};
constexpr uint32_t kMergeable = IDCMP_MOUSEMOVE | IDCMP_CHANGEWINDOW | IDCMP_NEWSIZE | IDCMP_REFRESHWINDOW;

auto &sent = *new std::deque<MessageRecord *>;  // the oldest first; those that were replied are freed from there

// Under the guard of the window's port.
bool Waits(const MessageRecord *message) { return message->next; }

// Finds a message of this class that nothing but others of its kind follow. Under the port's guard.
MessageRecord *FindMergeable(const WindowRecord *window, uint32_t message_class) {
  for (auto i = sent.rbegin(); i != sent.rend(); ++i) {
    MessageRecord *message = *i;
    if (message->IDCMPWindow != window || !(message->Class & kMergeable)) return nullptr;
    if (!Waits(message) || message->closed) return nullptr;
    if (message->Class == message_class) return message;
  }
  return nullptr;
}

struct Point {
  int x, y;
};

bool Merge(WindowRecord *window, uint32_t message_class, bool ways, Point mouse) {
  if (!(message_class & kMergeable)) return false;
  ShortLock lock(window->UserPort->guard);
  MessageRecord *message = FindMergeable(window, message_class);
  if (!message || message->ways != ways) return false;
  if (ways) mouse.x += message->MouseX, mouse.y += message->MouseY;
  if (mouse.x != int16_t(mouse.x) || mouse.y != int16_t(mouse.y)) return false;
  message->MouseX = int16_t(mouse.x), message->MouseY = int16_t(mouse.y);
  return true;
}

void FreeReplied() {
  while (!sent.empty() && sent.front()->type == NT_REPLYMSG) {
    delete sent.front();
    sent.pop_front();
  }
}
}  // namespace

void Send(WindowRecord *window, uint32_t message_class, const MessageContent &content) {
  if (!window || !window->UserPort || !(window->IDCMPFlags & message_class)) return;
  bool ways = window->IDCMPFlags & IDCMP_DELTAMOVE;
  Point mouse = ways ? Point{content.way_x, content.way_y} : Point{window->MouseX, window->MouseY};
  if (Merge(window, message_class, ways, mouse)) return;
  FreeReplied();
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);  // double clicks are counted with it, also when somebody sets the clock
  auto *message = new MessageRecord{{{}, {Object::kMessage}}};
  message->length = sizeof(IntuiMessage);
  message->Class = message_class;
  message->Code = content.code;
  message->Qualifier = uint16_t(Qualifiers() | (content.repeats ? IEQUALIFIER_REPEAT : 0));
  message->IAddress = content.address;
  message->MouseX = int16_t(mouse.x), message->MouseY = int16_t(mouse.y);
  message->Seconds = uint32_t(now.tv_sec), message->Micros = uint32_t(now.tv_nsec / 1000);
  message->IDCMPWindow = window;
  message->character = content.character;
  message->ways = ways;
  sent.push_back(message);
  PutMsg(window->UserPort, message);
}

void CloseLastMessage() {
  if (!sent.empty()) sent.back()->closed = true;
}

static void DropMessages(WindowRecord *window) {
  if (!window->UserPort) return;
  for (MessageRecord *message : sent) {
    if (message->IDCMPWindow != window) continue;
    ShortLock lock(window->UserPort->guard);
    if (!Waits(message)) continue;
    Remove(message);
    message->type = NT_REPLYMSG;
  }
}

uint32_t MessageCharacter(const IntuiMessage *message) {
  return static_cast<const MessageRecord *>(message)->character;
}

static void DeletePort(WindowRecord *window) {
  DropMessages(window);
  if (window->own_port) DeleteMsgPort(window->UserPort);
  window->own_port = false;
  window->UserPort = nullptr;
}

bool SetWishes(WindowRecord *window, uint32_t classes) {
  if (!classes && window->UserPort) DeletePort(window);
  if (classes && !window->UserPort) {
    window->UserPort = CreateMsgPort();
    window->own_port = window->UserPort;
  }
  window->IDCMPFlags = window->UserPort ? classes : 0;
  return window->UserPort || !classes;
}

bool ModifyIDCMP(Window *window, uint32_t flags) {
  Change change;
  return SetWishes(Record(window), flags);
}
}  // namespace morphos
