// The text of mappings: its names, its fields and its bindings. With the joysticks locked.
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "base/characters.h"
#include "core/objects.h"
#include "devices_p.h"
#include "gamepad_p.h"

// Turns the text of a mapping into a gamepad's bindings, and translates between names and numbers
// of buttons, axes and types. VYR_ParseGamepadMapping is the way in for a whole mapping: it makes
// the gamepad a user of the entry, reads type and face style from fields of the body, then cuts
// the body at commas, and ParseOutput and ParseInput make a binding of each pair that they
// understand. The hat correction and the resting values of the axes come last, since they are
// worked out from the finished bindings. Nothing is kept here between calls: results go into the
// gamepad and its joystick.
static constexpr const char *kButtonNames[] = {"a",
                                               "b",
                                               "x",
                                               "y",
                                               "back",
                                               "guide",
                                               "start",
                                               "leftstick",
                                               "rightstick",
                                               "leftshoulder",
                                               "rightshoulder",
                                               "dpup",
                                               "dpdown",
                                               "dpleft",
                                               "dpright",
                                               "misc1",
                                               "paddle1",
                                               "paddle2",
                                               "paddle3",
                                               "paddle4",
                                               "touchpad",
                                               "misc2",
                                               "misc3",
                                               "misc4",
                                               "misc5",
                                               "misc6"};
// A name's index is its enum value. The triggers have to stay last, as ParseOutput and
// VYR_ParseGamepadMapping take everything from the left trigger on for a trigger.
static constexpr const char *kAxisNames[] = {"leftx", "lefty", "rightx", "righty", "lefttrigger", "righttrigger"};
static constexpr const char *kTypeNames[] = {"unknown",    "standard", "xbox360",   "xboxone",    "ps3",
                                             "ps4",        "ps5",      "switchpro", "joyconleft", "joyconright",
                                             "joyconpair", "gamecube", "steam"};
// Indexed by FaceStyle. The empty name would equal a field that is missing, so ParseFaceStyle
// starts its search at kABXY.
static constexpr const char *kStyleNames[] = {"", "abxy", "axby", "bayx", "sony"};
// This catches a missing name, not a wrong order. The names of types and styles have no such
// check.
static_assert(std::size(kButtonNames) == VYR_GAMEPAD_BUTTON_COUNT && std::size(kAxisNames) == VYR_GAMEPAD_AXIS_COUNT);

// The index of a name, without regard to case; -1 when it isn't there.
template <size_t kCount>
static int Find(const char *const (&names)[kCount], const char *text) {
  for (int i = 0; text && *text && i < int(kCount); ++i) {
    if (!VYR_CompareStringsCaseless(names[i], text)) return i;
  }
  return -1;
}
template <size_t kCount>
static const char *NameAt(const char *const (&names)[kCount], int index, int first = 0) {
  // An index out of range, such as the -1 of a failed search, gives null. A first of 1 hides the
  // entry for "unknown" as well.
  return index >= first && index < int(kCount) ? names[index] : nullptr;
}
static const char *SkipSign(const char *text) { return text && (*text == '+' || *text == '-') ? text + 1 : text; }

VYR_GamepadType VYR_GetGamepadTypeFromString(const char *text) {
  // The -1 for no match becomes 0, the index of "unknown".
  return VYR_GamepadType(std::max(Find(kTypeNames, SkipSign(text)), 0));
}
const char *VYR_GetGamepadStringForType(VYR_GamepadType type) { return NameAt(kTypeNames, type, 1); }
VYR_GamepadAxis VYR_GetGamepadAxisFromString(const char *text) {
  return VYR_GamepadAxis(Find(kAxisNames, SkipSign(text)));
}
const char *VYR_GetGamepadStringForAxis(VYR_GamepadAxis axis) { return NameAt(kAxisNames, axis); }
VYR_GamepadButton VYR_GetGamepadButtonFromString(const char *text) {
  return VYR_GamepadButton(Find(kButtonNames, text));
}
const char *VYR_GetGamepadStringForButton(VYR_GamepadButton button) { return NameAt(kButtonNames, button); }

// Finds the first place where the name stands and returns the text up to the next comma: "crc:" in
// "a:b0,crc:1a2b,x:b2" gives "1a2b". The result points into the body and doesn't end with a zero.
// A missing field has null data, while an empty one has not; CrcOf tells them apart by that.
std::string_view FieldOf(std::string_view body, std::string_view name) {
  size_t start = body.find(name);
  if (start == body.npos) return {};
  body.remove_prefix(start + name.size());
  return body.substr(0, body.find(','));
}

FaceStyle FaceStyleOf(VYR_GamepadType type) {
  switch (type) {
    case VYR_GAMEPAD_TYPE_PS3:
    case VYR_GAMEPAD_TYPE_PS4:
    case VYR_GAMEPAD_TYPE_PS5:
      return kSony;
    case VYR_GAMEPAD_TYPE_SWITCHPRO:
    case VYR_GAMEPAD_TYPE_JOYCONLEFT:
    case VYR_GAMEPAD_TYPE_JOYCONRIGHT:
    case VYR_GAMEPAD_TYPE_JOYCONPAIR:
      return kBAYX;
    case VYR_GAMEPAD_TYPE_GAMECUBE:
      return kAXBY;
    default:
      return kABXY;
  }
}

// -- Bindings --

// Copies a piece of text to where it can end with a zero.
struct ShortText {
  char text[132];
  // Copies at most 131 characters and puts the zero behind the last. That is more than the 128
  // that ParseBindings allows, so a text that was cut here still counts as too long there.
  explicit ShortText(std::string_view from) { text[from.copy(text, sizeof text - 1)] = 0; }
};

// Moves the caller's pointer past the sign. Without one it returns 0 and the pointer stays.
static char TakeSign(const char *&text) { return *text == '+' || *text == '-' ? *text++ : 0; }

// No sign means the whole way, -32768 to 32767; '+' means 0 to 32767 and '-' means 0 to -32768. So
// low is where the movement starts and may be the greater number.
static void SetRange(char sign, int32_t *low, int32_t *high) {
  *low = sign ? 0 : -32768;
  *high = sign == '-' ? -32768 : 32767;
}

// Where the first four buttons are, for mappings that name them by what is printed on them.
static const uint8_t *PlacesOfFaceButtons(std::string_view body) {
  // Indexed by the named button: with kLabels "a" goes to place 1 and "b" to place 0, with
  // kGameCube "b" and "x" change places. A hint that ExchangeLabels has marked reads "hint:!" and
  // isn't found here, which keeps the buttons from being exchanged twice.
  static constexpr uint8_t kAsNamed[] = {0, 1, 2, 3}, kGameCube[] = {0, 2, 1, 3}, kLabels[] = {1, 0, 3, 2};
  if (body.find(",hint:VYR_GAMECONTROLLER_USE_GAMECUBE_LABELS:=1") != body.npos) return kGameCube;
  return body.find(",hint:VYR_GAMECONTROLLER_USE_BUTTON_LABELS:=1") != body.npos ? kLabels : kAsNamed;
}

static bool ParseOutput(const uint8_t *places, const char *element, VYR_GamepadBinding *binding) {
  char sign = TakeSign(element);
  // The sign is off by now, so a button is found with one too, and there it has no effect. A name
  // that is neither button nor axis makes the whole pair count for nothing.
  int button = VYR_GetGamepadButtonFromString(element), axis = VYR_GetGamepadAxisFromString(element);
  if (button >= 0) {
    binding->output_type = VYR_GAMEPAD_BINDTYPE_BUTTON;
    binding->output = button < 4 ? places[button] : button;
    return true;
  }
  if (axis < 0) return false;
  binding->output_type = VYR_GAMEPAD_BINDTYPE_AXIS;
  binding->output = axis;
  bool trigger = axis >= VYR_GAMEPAD_AXIS_LEFT_TRIGGER;
  // A trigger goes from 0 to 32767, whatever sign the text gives it.
  SetRange(trigger ? '+' : sign, &binding->output_min, &binding->output_max);
  return true;
}

// Large ones stay large: no device has them.
static int32_t ParseNumber(const char *text) {
  // Reading stops at the first character that is no digit, so "3~" gives 3.
  return int32_t(std::min<unsigned long>(strtoul(text, nullptr, 10), INT32_MAX));
}

// Understands axes such as "a2", "+a2" or "a2~", buttons such as "b5" and hats such as "h0.4". The
// digit is checked before the number is read, so that a word starting with one of these letters
// isn't taken for an input.
static bool ParseInput(const char *text, VYR_GamepadBinding *binding) {
  char sign = TakeSign(text);
  if (*text == 'a' && IsDigit(text[1])) {
    binding->input_type = VYR_GAMEPAD_BINDTYPE_AXIS;
    binding->input = ParseNumber(text + 1);
    SetRange(sign, &binding->input_min, &binding->input_max);
    // Inverted: "a2~" goes from 32767 to -32768, and "+a2~" from 32767 to 0.
    if (text[strlen(text) - 1] == '~') std::swap(binding->input_min, binding->input_max);
    return true;
  }
  if (*text == 'b' && IsDigit(text[1])) {
    binding->input_type = VYR_GAMEPAD_BINDTYPE_BUTTON;
    binding->input = ParseNumber(text + 1);
    return true;
  }
  // A hat's number has one digit: "h0.4" is hat 0 with mask 4, while "h10.1" is refused. The mask
  // is kept in input_min, where UseHat puts it too.
  if (*text != 'h' || !IsDigit(text[1]) || text[2] != '.' || !IsDigit(text[3])) return false;
  binding->input_type = VYR_GAMEPAD_BINDTYPE_HAT;
  binding->input = text[1] - '0';
  binding->input_min = ParseNumber(text + 3);
  return true;
}

static void VYR_AddGamepadBinding(VYR_Gamepad *gamepad, const uint8_t *places, const char *element, const char *input) {
  // Starts as zeros, so that fields which a kind of binding leaves alone are equal when memcmp
  // looks for duplicates.
  VYR_GamepadBinding binding = {};
  if (!ParseOutput(places, element, &binding) || !ParseInput(input, &binding)) return;
  for (const VYR_GamepadBinding &known : gamepad->bindings) {
    if (!memcmp(&known, &binding, sizeof binding)) return;
  }
  gamepad->bindings.Push(binding);
}

// What is no element, such as "platform:", binds nothing. Only damaged texts have more than the most bindings.
static void ParseBindings(VYR_Gamepad *gamepad, std::string_view body) {
  constexpr size_t kLongestElement = 20, kLongestInput = 128, kMostBindings = 1024;
  const uint8_t *places = PlacesOfFaceButtons(body);
  char cleaned[160];
  while (!body.empty() && gamepad->bindings.Count() < kMostBindings) {
    std::string_view pair = body.substr(0, body.find(','));
    // The comma goes with its pair. The last pair may have none, and then only what is left is
    // removed.
    body.remove_prefix(std::min(pair.size() + 1, body.size()));
    // A field's last colon counts, as in "hint:NAME:=1".
    size_t first = pair.find(':'), last = pair.rfind(':');
    // Without a colon the whole pair is the element and the input is empty, which ParseInput
    // refuses.
    std::string_view element = pair.substr(0, first),
                     input = last == pair.npos ? std::string_view() : pair.substr(last + 1);
    // The result lies in cleaned, which the next call overwrites. Each one is therefore copied
    // into a ShortText before the other is made.
    auto without_spaces = [&](std::string_view text) {
      char *end = cleaned;
      for (char c : text) {
        if (c != ' ' && end < cleaned + sizeof cleaned - 1) *end++ = c;
      }
      return std::string_view(cleaned, end - cleaned);
    };
    ShortText name(without_spaces(element));
    // Ends the parsing, but the bindings found before stay.
    if (strlen(name.text) > kLongestElement) return void(VYR_SetError("Button name too large: %.19s", name.text));
    ShortText from(without_spaces(input));
    if (strlen(from.text) > kLongestInput)
      return void(VYR_SetError("Joystick button name too large: %.127s", from.text));
    VYR_AddGamepadBinding(gamepad, places, name.text, from.text);
  }
}

// A driver that tells hats as buttons, or as a hat: the mapping was written for the other way.
static void UseHat(VYR_Gamepad *gamepad) {
  auto &bindings = gamepad->bindings;
  auto is_button = [](const VYR_GamepadBinding &b) { return b.output_type == VYR_GAMEPAD_BINDTYPE_BUTTON; };
  // The first button binding beyond the shoulders serves as the sample. Only if its input has the
  // same number as its output, as in "dpup:b11", is the mapping taken to count the directions as
  // buttons.
  auto high = std::find_if(bindings.begin(), bindings.end(),
                           [&](auto &b) { return is_button(b) && b.output > VYR_GAMEPAD_BUTTON_RIGHT_SHOULDER; });
  if (high == bindings.end() || high->input_type != VYR_GAMEPAD_BINDTYPE_BUTTON || high->input != high->output) return;
  for (VYR_GamepadBinding &binding : bindings) {
    if (!is_button(binding) || binding.input_type != VYR_GAMEPAD_BINDTYPE_BUTTON) continue;
    static constexpr uint8_t kMasks[] = {VYR_HAT_UP, VYR_HAT_DOWN, VYR_HAT_LEFT, VYR_HAT_RIGHT};
    // By the order of the names, "dpup" gives 0, "dpright" 3 and "misc1" 4; what comes before the
    // directions is negative and stays as it is.
    int direction = binding.output - VYR_GAMEPAD_BUTTON_DPAD_UP;
    if (direction >= 0 && direction < 4) {
      binding.input_type = VYR_GAMEPAD_BINDTYPE_HAT;
      binding.input = 0;
      binding.input_min = kMasks[direction];
    } else if (direction >= 4 && binding.input >= 4) {
      // The four directions no longer count as buttons, so what follows them moves down:
      // "misc1:b15" becomes b11.
      binding.input -= 4;
    }
  }
}

static FaceStyle ParseFaceStyle(std::string_view body, VYR_GamepadType type) {
  std::string_view named = FieldOf(body, "face:");
  for (int style = kABXY; style <= kSony; ++style) {
    if (named == kStyleNames[style]) return FaceStyle(style);
  }
  // The name alone is enough here, so a hint that ExchangeLabels has marked as done still decides
  // the style. A "face:" field that names a style goes before it, and the type comes last.
  if (body.find("VYR_GAMECONTROLLER_USE_GAMECUBE_LABELS") != body.npos) return kAXBY;
  if (body.find("VYR_GAMECONTROLLER_USE_BUTTON_LABELS") != body.npos) return kBAYX;
  return FaceStyleOf(type);
}

void VYR_ParseGamepadMapping(VYR_Gamepad *gamepad, VYR_GamepadMappingEntry *entry) {
  // Counted before the old one is released: when both are the same entry, releasing first could
  // free it.
  ++entry->users;
  Release(gamepad->mapping);
  gamepad->mapping = entry;
  VYR_Joystick *joystick = gamepad->joystick;
  if (gamepad->last_match) memset(gamepad->last_match, 0, size_t(joystick->naxes) * sizeof *gamepad->last_match);

  std::string_view body = entry->body;
  gamepad->type = VYR_GetGamepadTypeFromString(ShortText(FieldOf(body, "type:")).text);
  // For a mapping without a type, or with one that isn't known, the device itself decides. The
  // face style needs the result, so it follows.
  if (!gamepad->type) gamepad->type = VYR_GetRealGamepadTypeForID(joystick->instance_id);
  gamepad->face_style = ParseFaceStyle(body, gamepad->type);

  gamepad->bindings.Clear();
  ParseBindings(gamepad, body);
  // After a failed allocation the partial list is given up as a whole.
  if (gamepad->bindings.Failed()) VYR_FreeMemory(gamepad->bindings.Take());
  if (SignatureOf(entry->guid) == 'h') UseHat(gamepad);
  auto rest_at = [](JoystickAxis &axis, int value) {
    axis.zero = int16_t(value);
    if (!axis.sent_initial_value) axis.value = axis.zero;  // else events have told where it is
  };
  // A trigger rests at its end, and what is none any more where it began.
  for (int i = 0; i < joystick->naxes; ++i) rest_at(joystick->axes[i], joystick->axes[i].initial_value);
  // Comes after the reset of all axes, or that would undo it. With "lefttrigger:a2" axis 2 rests
  // at -32768, with "+a2" at 0 and with "a2~" at 32767. A mapping may name axes that the device
  // doesn't have, hence the check against naxes.
  for (const VYR_GamepadBinding &binding : gamepad->bindings) {
    if (binding.input_type != VYR_GAMEPAD_BINDTYPE_AXIS || binding.output_type != VYR_GAMEPAD_BINDTYPE_AXIS ||
        binding.output < VYR_GAMEPAD_AXIS_LEFT_TRIGGER || binding.input >= joystick->naxes)
      continue;
    JoystickAxis &axis = joystick->axes[binding.input];
    rest_at(axis, binding.input_min);
    axis.has_second_value = true;  // nothing that it tells on its way is its rest
  }
}
