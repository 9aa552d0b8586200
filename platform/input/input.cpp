// input.device: moves the pointer and presses keys for programs. Any thread.
#include <proto/input.h>

#include "platform/intuition/inside.h"
#include "platform/keymap/inside.h"

inline namespace morphos {
namespace {
bool Feed(const InputEvent *event) {
  if (event->event_class == IECLASS_NEWPOINTERPOS && event->subclass == IESUBCLASS_PIXEL && event->address) {
    auto *place = static_cast<const IEPointerPixel *>(event->address);
    MovePointer(place->screen, place->x, place->y);
    return true;
  }
  if (event->event_class == IECLASS_RAWKEY) {
    auto raw = uint8_t(event->code);
    FeedKey(raw, raw < IECODE_UP_PREFIX ? KeyCharacter(raw, event->qualifier) : 0);
    return true;
  }
  return false;
}

struct InputDevice : Device {
  InputDevice() : Device("input.device") {}
  void Begin(IORequest *base) override {
    if (base->command != IND_WRITEEVENT) return FinishIO(base, IOERR_NOCMD);
    auto *request = static_cast<IOStdReq *>(base);
    bool known = true;
    for (auto *event = static_cast<const InputEvent *>(request->data); event; event = event->next)
      known = Feed(event) && known;
    FinishIO(request, known ? 0 : IOERR_NOCMD);
  }
};

InputDevice &input = *new InputDevice;  // never destroyed
}  // namespace

uint16_t PeekQualifier() { return Qualifiers(); }
}  // namespace morphos
