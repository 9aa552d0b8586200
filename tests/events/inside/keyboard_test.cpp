// Keys, keymaps and texts.
#include "screen.h"

// Sends keys, characters and texts straight into the library's keyboard functions and checks the
// resulting events, names and lookups. Keys collects the waiting key events as one string, so a
// test alternates between sending and reading. The static helpers send to keyboard 0 and look
// keycodes up without modifiers. Keymaps, options and focus are state of the library, so within a
// test the order of calls decides what a later lookup gives.
class Keyboard : public Screen {
 protected:
  // The keycodes and modifiers of all key events, as "+97/1 -97/0".
  static std::string Keys() {
    std::string keys;
    for (const VYR_Event &event : Take(VYR_EVENT_KEY_DOWN, VYR_EVENT_KEY_UP)) {
      if (!keys.empty()) keys += ' ';
      // A press is "+", a repeated press "=" and a release "-". The modifiers are written in
      // decimal.
      keys += (event.key.down ? event.key.repeat ? "=" : "+" : "-") + std::to_string(event.key.keycode) + "/" +
              std::to_string(event.key.mod);
    }
    return keys;
  }
  static void Press(uint32_t scancode, bool down = true) { VYR_SendKeyboardKey(0, 0, 0, scancode, down); }
  static uint32_t KeycodeFor(uint32_t scancode) { return VYR_GetKeyFromScancode(scancode, 0, true); }
};

TEST_F(Keyboard, KeysRepeatAndModify) {
  Press(VYR_SCANCODE_LEFT_SHIFT);
  Press(VYR_SCANCODE_A);
  Press(VYR_SCANCODE_A);
  Press(VYR_SCANCODE_A, false);
  Press(VYR_SCANCODE_A, false);
  Press(VYR_SCANCODE_LEFT_SHIFT, false);
  // The second press of A is a repeat and its second release gives nothing. Shift counts itself on
  // the way down but not on the way up. The keycode of A stays 97 despite Shift. Keys without a
  // character have 0x40000000 plus their scancode, so left Shift is 1073741824 + 225 = 1073742049.
  EXPECT_EQ(Keys(), "+1073742049/1 +97/1 =97/1 -97/1 -1073742049/0");
  Press(VYR_SCANCODE_CAPS_LOCK);
  Press(VYR_SCANCODE_CAPS_LOCK, false);
  // The lock's 8192 outlasts the release of its key.
  EXPECT_EQ(Keys(), "+1073741881/8192 -1073741881/8192");
}

TEST_F(Keyboard, KeysOfTheAutoReleaseKindGoUpWithTheNextPump) {
  VYR_SendKeyboardKeyAutoRelease(0, VYR_SCANCODE_A);
  VYR_SendKeyboardKeyAutoRelease(0, VYR_SCANCODE_B);
  Press(VYR_SCANCODE_B);  // also held down for real
  EXPECT_EQ(Keys(), "+97/0 +98/0");
  // The first pump lets go of A but not of B, which has a real press as well. The second pump must
  // not release anything twice.
  VYR_PumpEvents();
  VYR_PumpEvents();
  EXPECT_EQ(Keys(), "-97/0");
  EXPECT_TRUE(VYR_GetKeyboardState(nullptr)[VYR_SCANCODE_B]);
  // A reset releases whatever is still down, which here is B.
  VYR_ResetKeyboard();
  EXPECT_EQ(Keys(), "-98/0");
}

TEST_F(Keyboard, CharactersBecomeKeys) {
  VYR_SendKeyboardUnicodeKey(0, 'A');
  // A capital needs Shift, so its press and release are put around those of the letter.
  EXPECT_EQ(Keys(), "+1073742049/1 +97/1 -97/1 -1073742049/0");
  VYR_SendKeyboardUnicodeKey(0, '\n');
  // A line feed is typed with Return, whose keycode is 13.
  EXPECT_EQ(Keys(), "+13/0 -13/0");
  // No key has the euro sign, 0x20AC or 8364, so it gets a place of its own.
  VYR_SendKeyboardUnicodeKey(0, 0x20AC);
  EXPECT_EQ(Keys(), "+8364/0 -8364/0");
  // The hundred places for such characters are used again: the old one then has no key, and gets a new one.
  for (uint32_t character = 0x4E00; character < 0x4E00 + 100; ++character) VYR_SendKeyboardUnicodeKey(0, character);
  // Throws away the events of the hundred characters.
  Keys();
  VYR_SendKeyboardUnicodeKey(0, 0x20AC);
  EXPECT_EQ(Keys(), "+8364/0 -8364/0");
}

TEST_F(Keyboard, OptionsChangeTheKeypad) {
  EXPECT_EQ(KeycodeFor(VYR_SCANCODE_KEYPAD_7), uint32_t(VYR_KEY_KEYPAD_7));
  VYR_SetHint("VYR_KEYCODE_OPTIONS", "hide_numpad");
  EXPECT_EQ(KeycodeFor(VYR_SCANCODE_KEYPAD_7), uint32_t(VYR_KEY_HOME));
  // With the keypad hidden, Num Lock decides between Home and the digit.
  EXPECT_EQ(VYR_GetKeyFromScancode(VYR_SCANCODE_KEYPAD_7, VYR_MOD_NUM_LOCK, true), uint32_t('7'));
  // The word "none" switches off the options named beside it.
  VYR_SetHint("VYR_KEYCODE_OPTIONS", "none,hide_numpad");
  EXPECT_EQ(KeycodeFor(VYR_SCANCODE_KEYPAD_7), uint32_t(VYR_KEY_KEYPAD_7));
}

TEST_F(Keyboard, KeymapsFallBackToFewerModifiers) {
  VYR_Keymap *keymap = VYR_CreateKeymap(false);
  // Stored for the left Shift, the entry must serve the right one too. The level 5 bit has no
  // entry and is dropped in the search.
  VYR_SetKeymapEntry(keymap, 16, VYR_MOD_LEFT_SHIFT, 'M');
  VYR_SetKeymapEntry(keymap, 16, 0, 'm');
  EXPECT_EQ(VYR_GetKeymapKeycode(keymap, 16, VYR_MOD_RIGHT_SHIFT | VYR_MOD_LEVEL5_SHIFT), uint32_t('M'));
  // Nothing is stored for Caps Lock, so the plain entry answers, although another one gives a
  // capital.
  EXPECT_EQ(VYR_GetKeymapKeycode(keymap, 16, VYR_MOD_CAPS_LOCK), uint32_t('m'));
  EXPECT_EQ(VYR_GetKeymapKeycode(keymap, 17, VYR_MOD_CAPS_LOCK), uint32_t('N'));  // built in
  uint16_t modstate;
  // The way back also tells which modifiers are needed, and names both Shift keys.
  EXPECT_EQ(VYR_GetKeymapScancode(keymap, 'M', &modstate), 16u);
  EXPECT_EQ(modstate, VYR_MOD_SHIFT);
  // Two keys now give 'M', and the plain one set last is found.
  VYR_SetKeymapEntry(keymap, 17, 0, 'M');
  EXPECT_EQ(VYR_GetKeymapScancode(keymap, 'M', &modstate), 17u);
  VYR_SetKeymapEntry(keymap, 17, 0, 'n');  // leaves it to the other key again
  EXPECT_EQ(VYR_GetKeymapScancode(keymap, 'M', &modstate), 16u);
  VYR_DestroyKeymap(keymap);
}

TEST_F(Keyboard, FrenchDigitsAndForeignLetters) {
  VYR_Keymap *french = VYR_CreateKeymap(false), *russian = VYR_CreateKeymap(false);
  VYR_Keymap *greek = VYR_CreateKeymap(false);
  constexpr uint32_t row[] = {'&', 0xE9, '"', '\'', '(', '-', 0xE8, '_', 0xE7, 0xE0};
  for (uint32_t i = 0; i < 10; ++i) {
    VYR_SetKeymapEntry(french, VYR_SCANCODE_1 + i, 0, row[i]);
    // The digits run from 1 to 9 and end with 0: i = 0 gives '1', and i = 9 gives '0' + 10 % 10.
    VYR_SetKeymapEntry(french, VYR_SCANCODE_1 + i, VYR_MOD_SHIFT, '0' + (i + 1) % 10);
  }
  for (uint32_t i = 0; i < 26; ++i) VYR_SetKeymapEntry(russian, VYR_SCANCODE_A + i, 0, 0x430 + i);
  VYR_SetKeymap(french, true);
  EXPECT_EQ(TakeTypes(), Types({VYR_EVENT_KEYMAP_CHANGED}));
  // For key events the row counts as digits although this layout needs Shift for them. Passing
  // false asks for the plain keymap and shows the letter 0xE9.
  EXPECT_EQ(KeycodeFor(VYR_SCANCODE_2), uint32_t('2'));
  EXPECT_EQ(VYR_GetKeyFromScancode(VYR_SCANCODE_2, 0, false), 0xE9u);
  EXPECT_STREQ(VYR_GetKeyName(0xE9), "\u00E9");
  // The name "2" leads to the key that has this digit, and the answer is that key's plain keycode.
  EXPECT_EQ(VYR_GetKeyFromName("2"), 0xE9u);
  VYR_SetKeymap(russian, false);
  // A layout without Latin letters gives Latin keycodes by default, and its own ones with the
  // option "none".
  EXPECT_EQ(KeycodeFor(VYR_SCANCODE_A), uint32_t('a'));
  VYR_SetHint("VYR_KEYCODE_OPTIONS", "none");
  EXPECT_EQ(KeycodeFor(VYR_SCANCODE_A), 0x430u);
  // The system may have no code for such letters.
  for (uint32_t i = 0; i < 26; ++i) VYR_SetKeymapEntry(greek, VYR_SCANCODE_A + i, 0, 0);
  // Null takes the option back, so the Latin letters return.
  VYR_SetHint("VYR_KEYCODE_OPTIONS", nullptr);
  VYR_SetKeymap(greek, false);
  EXPECT_EQ(KeycodeFor(VYR_SCANCODE_S), uint32_t('s'));
  // The keymap in use is destroyed first, and lookups must still work when the others are gone
  // too.
  VYR_DestroyKeymap(greek);
  VYR_DestroyKeymap(russian);
  VYR_DestroyKeymap(french);
  EXPECT_EQ(KeycodeFor(VYR_SCANCODE_2), uint32_t('2'));
}

TEST_F(Keyboard, KeysHaveNames) {
  const std::pair<uint32_t, const char *> keys[] = {
      {'a', "A"},
      {'\r', "Return"},
      {VYR_KEY_LEFT, "Left"},
      {VYR_KEY_LEFT_META, "Left Meta"},
      {'1', "1"},
      {' ', "Space"},
      {VYR_KEY_FROM_SCANCODE(88u), "Keypad Enter"},
  };
  for (auto [keycode, name] : keys) {
    EXPECT_STREQ(VYR_GetKeyName(keycode), name);
    // Each name has to lead back to the keycode it came from.
    EXPECT_EQ(VYR_GetKeyFromName(name), keycode) << name;
  }
  // Letter case doesn't matter in names.
  EXPECT_EQ(VYR_GetKeyFromName("keypad enter"), VYR_KEY_FROM_SCANCODE(88u));
  // This character needs Shift, so the answer is the key it is typed with.
  EXPECT_EQ(VYR_GetKeyFromName("!"), uint32_t('1'));
  EXPECT_EQ(VYR_GetScancodeFromName("return"), uint32_t(VYR_SCANCODE_RETURN));
  // An unknown keycode gives an empty string and an error, not null.
  EXPECT_STREQ(VYR_GetKeyName(0x20000008), "");
  EXPECT_STREQ(VYR_GetError(), "Parameter 'key' is invalid");
  EXPECT_EQ(VYR_GetScancodeFromName(""), 0u);
  EXPECT_STREQ(VYR_GetError(), "Parameter 'name' is invalid");
  EXPECT_FALSE(VYR_SetScancodeName(512, "none"));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'scancode' is invalid");
}

TEST_F(Keyboard, TheFocusWindowGetsTexts) {
  VYR_Window *window = Open();
  VYR_SendKeyboardText("nobody");
  VYR_SetKeyboardFocus(window);
  VYR_SendKeyboardText("not asked for");
  // Set directly, without the function that starts text input. Until now there was first no focus
  // and then no active input, so both texts are dropped.
  window->text_input_active = true;
  // A text that starts with a control character isn't passed on.
  VYR_SendKeyboardText("\ttab");
  VYR_SendKeyboardText("text");
  const char *const candidates[] = {"one", "two"};
  VYR_SendEditingTextCandidates(candidates, 2, 1, true);
  // Four texts were sent, but just the last arrives, followed by the candidates.
  auto events = Take(VYR_EVENT_TEXT_EDITING, VYR_EVENT_TEXT_EDITING_CANDIDATES);
  ASSERT_EQ(events.size(), 2u);
  EXPECT_STREQ(events[0].text.text, "text");
  EXPECT_EQ(events[0].text.windowid, window->id);
  EXPECT_STREQ(events[1].candidates.candidates[1], "two");
  // The list ends with a null behind its two entries.
  EXPECT_EQ(events[1].candidates.candidates[2], nullptr);

  VYR_SetHint("VYR2_COMPAT", "1");
  // The euro sign takes three bytes, so the text has 30 + 3 + 31 = 64. It arrives in three pieces.
  // The first stops after the 30 letters, and joined together the pieces must give the whole text.
  std::string text = std::string(30, 'x') + "\u20AC" + std::string(31, 'y');  // the euro sign would be cut
  VYR_SendKeyboardText(text.c_str());
  events = Take(VYR_EVENT_TEXT_INPUT, VYR_EVENT_TEXT_INPUT);
  ASSERT_EQ(events.size(), 3u);
  EXPECT_EQ(events[0].text.text, std::string(30, 'x'));
  EXPECT_EQ(std::string(events[0].text.text) + events[1].text.text + events[2].text.text, text);
}

TEST_F(Keyboard, FocusMovesAndLetsGoOfKeys) {
  VYR_Window *first = Open(), *second = Open();
  EXPECT_TRUE(VYR_SetKeyboardFocus(first));
  Press(VYR_SCANCODE_A);
  // Going straight from one window to another releases no key: there is no key up among these
  // events.
  EXPECT_TRUE(VYR_SetKeyboardFocus(second));
  EXPECT_EQ(TakeTypes(), Types({VYR_EVENT_WINDOW_FOCUS_GAINED, VYR_EVENT_KEY_DOWN, VYR_EVENT_WINDOW_FOCUS_LOST,
                                VYR_EVENT_WINDOW_FOCUS_GAINED}));
  // With no window left, A is released before the loss of focus is told.
  EXPECT_TRUE(VYR_SetKeyboardFocus(nullptr));
  EXPECT_EQ(TakeTypes(), Types({VYR_EVENT_KEY_UP, VYR_EVENT_KEY_UP, VYR_EVENT_WINDOW_FOCUS_LOST}));  // for both
  // A window that is being destroyed must not get the focus any more.
  second->is_destroying = true;
  EXPECT_FALSE(VYR_SetKeyboardFocus(second));
  EXPECT_STREQ(VYR_GetError(), "Invalid window");
}

TEST_F(Keyboard, KeyboardsComeAndGo) {
  VYR_AddKeyboard(7, "Typewriter");
  // The ID is already known, so this brings no event and leaves the name as it was.
  VYR_AddKeyboard(7, "again");
  VYR_AddKeyboard(8, nullptr);
  VYR_RemoveKeyboard(7);
  EXPECT_EQ(TakeTypes(), Types({VYR_EVENT_KEYBOARD_ADDED, VYR_EVENT_KEYBOARD_ADDED, VYR_EVENT_KEYBOARD_REMOVED}));
  int count;
  VYR_KeyboardID *ids = VYR_GetKeyboards(&count);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(ids[0], 8u);
  // The list ends with a 0 that isn't counted, and the caller frees it.
  EXPECT_EQ(ids[1], 0u);
  VYR_FreeMemory(ids);
  // The name outlasts the removal of the keyboard.
  EXPECT_STREQ(VYR_GetKeyboardNameForID(7), "Typewriter");
  // A keyboard that came without a name gets a general one.
  EXPECT_STREQ(VYR_GetKeyboardNameForID(8), "Keyboard");
  EXPECT_EQ(VYR_GetKeyboardNameForID(9), nullptr);
  EXPECT_STREQ(VYR_GetError(), "Keyboard 9 not found");
}

// What no driver here reports yet.
TEST_F(Keyboard, DriversMayKnowMoreThanKeys) {
  VYR_Window *window = Open();
  EXPECT_FALSE(VYR_HardwareKeyboardKeyPressed());
  // The driver brings its own keycode, 0xE4 or 228. The release below names just the scancode and
  // must repeat 228 rather than look up 97.
  VYR_SendKeyboardKeyAndKeycode(0, 0, 0, VYR_SCANCODE_A, 0xE4, true);
  EXPECT_TRUE(VYR_HardwareKeyboardKeyPressed());
  Press(VYR_SCANCODE_A, false);
  EXPECT_EQ(Keys(), "+228/0 -228/0");
  VYR_SetKeyboardFocus(window);
  // The window has the focus, but text input starts with the next call, so this text is dropped.
  VYR_SendEditingText("no input is active", 0, 0);
  VYR_StartTextInput(window);
  VYR_SendEditingText("kana", 1, 2);
  auto events = Take(VYR_EVENT_TEXT_EDITING, VYR_EVENT_TEXT_EDITING);
  ASSERT_EQ(events.size(), 1u);
  EXPECT_STREQ(events[0].text_editing.text, "kana");
  EXPECT_EQ(events[0].text_editing.length, 2);
}
