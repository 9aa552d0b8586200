// input.device: events that programs put into the system's input, and the qualifier keys. Any thread.
#pragma once
#include <proto/exec.h>

inline namespace morphos {

struct Screen;

struct InputEvent {
  InputEvent *next = nullptr;
  uint8_t event_class = 0, subclass = 0;
  uint16_t code = 0;       // a raw key with 0x80 when it goes up, or a button
  uint16_t qualifier = 0;  // IEQUALIFIER_...
  void *address = nullptr;
  uint32_t seconds = 0, microseconds = 0;
};
struct IEPointerPixel {
  Screen *screen;  // null: the front one
  int16_t x, y;
};

enum : uint8_t { IECLASS_RAWKEY = 0x01, IECLASS_NEWPOINTERPOS = 0x13 };
enum : uint8_t { IESUBCLASS_PIXEL = 0x01 };  // address leads to an IEPointerPixel
enum : uint16_t { IECODE_UP_PREFIX = 0x80, IECODE_NOBUTTON = 0xFF };

enum : uint16_t {
  IEQUALIFIER_LSHIFT = 0x0001,
  IEQUALIFIER_RSHIFT = 0x0002,
  IEQUALIFIER_CAPSLOCK = 0x0004,
  IEQUALIFIER_CONTROL = 0x0008,
  IEQUALIFIER_LALT = 0x0010,
  IEQUALIFIER_RALT = 0x0020,
  IEQUALIFIER_LCOMMAND = 0x0040,
  IEQUALIFIER_RCOMMAND = 0x0080,
  IEQUALIFIER_REPEAT = 0x0200,  // of a message: the key was down already
};

// An IOStdReq whose data is an InputEvent. It moves the pointer (IECLASS_NEWPOINTERPOS) or presses a key
// (IECLASS_RAWKEY) as if the user had.
enum : uint16_t { IND_WRITEEVENT = 11 };

#pragma GCC visibility push(default)

uint16_t PeekQualifier();  // the qualifier keys that are held down now

#pragma GCC visibility pop
}  // namespace morphos
