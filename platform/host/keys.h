// The user's real keyboard: which raw key of the system each key is, and what it types. One thread at a time.
#pragma once
#include <cstdint>

#include "platform/host/x11.h"

inline namespace morphos {

enum : uint8_t { kLetterKey = 0x2C };  // stands for keys that the system doesn't have

// What each raw key types: alone, with shift, with caps lock, with both. 0 for nothing.
struct KeyLayout {
  uint32_t characters[128][4];
};

class HostKeyboard {
 public:
  void Open(const x11::Library *x, x11::Display *display);

  uint8_t RawKey(unsigned code) const;
  uint8_t PressedKey(unsigned code, unsigned state) const;  // the number block is another without Num Lock
  uint32_t Type(x11::InputEvent *press);                    // the character, composed with those before; 0 for none
  KeyLayout ReadLayout(unsigned group) const;               // as in InputEvent::state

 private:
  x11::Id Symbol(unsigned code, unsigned state) const;
  uint32_t Character(x11::Id symbol) const;
  void OpenComposer();
  x11::Id Compose(x11::Id symbol);

  const x11::Library *x_ = nullptr;
  x11::Display *display_ = nullptr;
  void *library_ = nullptr;  // with the tables for composing, until they are read
  uint32_t (*to_character_)(uint32_t) = nullptr;
  struct Composer {
    void *state = nullptr;
    int (*Feed)(void *, uint32_t);
    int (*Status)(void *);
    uint32_t (*Result)(void *);
    void (*Reset)(void *);
  } composer_;
};

// The keys that are down, by the codes of the desktop.
class HeldKeys {
 public:
  void Press(unsigned code, uint8_t raw);
  uint8_t Release(unsigned code);  // what to send; 0 for nothing: several keys may be one, as both Control keys are
  void Forget();
  // Qualifiers may have gone down elsewhere, and go up here. pressed has a bit for each code; the result one for each
  // key from the left shift on.
  unsigned TakeQualifiers(const unsigned char *pressed, const HostKeyboard &keyboard);

 private:
  uint8_t ups_[256] = {};  // what each one sends when it goes up
};

void SetLayout(const KeyLayout &layout);  // of the user's keyboard, now

}  // namespace morphos
