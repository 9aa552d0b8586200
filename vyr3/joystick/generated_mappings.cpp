// Mappings that are made for known kinds of devices. With the joysticks locked.
#include <vyr3/format.h>
#include <vyr3/hints.h>

#include <algorithm>
#include <cstring>

#include "base/owner.h"
#include "devices_p.h"
#include "gamepad_p.h"

// Builds the text of a mapping for a device from its GUID and hands it to the database with the
// generated priority. GenerateMapping starts the text and chooses by the GUID's letter; for 'h'
// VYR_CreateMappingForDevice picks a fixed body, lets AddToldParts derive one from the version, or
// joins a standard body with what ExtrasOf returns. The numbers in these texts are those under
// which the driver reports its buttons, axes and hats, so both must change together. Text to which
// more may be added has to end with a comma.
constexpr char kGameCubePad[] =
    "a:b0,b:b2,dpdown:b6,dpleft:b4,dpright:b5,dpup:b7,lefttrigger:a4,leftx:a0,lefty:a1~,rightshoulder:b9,righttrigger:"
    "a5,rightx:a2,righty:a3~,start:b8,x:b1,y:b3,misc3:b11,misc4:b10,hint:!VYR_GAMECONTROLLER_USE_GAMECUBE_LABELS:=1,";
// Takes the directions from hat 0, where kGameCubePad has them as buttons 4 to 7, so the two
// cannot stand in for each other.
constexpr char kNewGameCubePad[] =
    "a:b1,b:b3,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,dpup:h0.1,guide:b4,leftshoulder:b6,lefttrigger:a4,leftx:a0,lefty:"
    "a1,rightshoulder:b7,righttrigger:a5,rightx:a2,righty:a3,start:b5,x:b0,y:b2,misc1:b8,misc2:b9,misc3:b10,misc4:b11,"
    "hint:!VYR_GAMECONTROLLER_USE_GAMECUBE_LABELS:=1,";
constexpr char kPro[] =
    "a:b0,b:b1,back:b4,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,dpup:h0.1,guide:b5,leftshoulder:b9,leftstick:b7,"
    "lefttrigger:a4,leftx:a0,lefty:a1,rightshoulder:b10,rightstick:b8,righttrigger:a5,rightx:a2,righty:a3,start:b6,x:"
    "b2,y:b3,misc1:b11,misc2:b12,paddle1:b13,paddle2:b14,hint:!VYR_GAMECONTROLLER_USE_BUTTON_LABELS:=1,";
// Equals kPro but for the second pair of paddles, b15 and b16.
constexpr char kPair[] =
    "a:b0,b:b1,back:b4,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,dpup:h0.1,guide:b5,leftshoulder:b9,leftstick:b7,"
    "lefttrigger:a4,leftx:a0,lefty:a1,rightshoulder:b10,rightstick:b8,righttrigger:a5,rightx:a2,righty:a3,start:b6,x:"
    "b2,y:b3,misc1:b11,misc2:b12,paddle1:b13,paddle2:b14,paddle3:b15,paddle4:b16,hint:!VYR_GAMECONTROLLER_USE_BUTTON_"
    "LABELS:=1,";
// Half a pair names just the elements on its side; there is no a, b, x or y here.
constexpr char kLeftUpright[] =
    "back:b4,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,dpup:h0.1,leftshoulder:b9,leftstick:b7,lefttrigger:a4,leftx:a0,lefty:"
    "a1,misc1:b11,paddle2:b14,paddle4:b16,";
constexpr char kLeft[] =
    "a:b1,b:b2,guide:b5,leftshoulder:b9,leftstick:b7,leftx:a0,lefty:a1,rightshoulder:b10,start:b6,x:b3,y:b0,paddle2:"
    "b14,paddle4:b16,";
constexpr char kRightUpright[] =
    "a:b0,b:b1,guide:b5,rightshoulder:b10,rightstick:b8,righttrigger:a5,rightx:a2,righty:a3,start:b6,x:b2,y:b3,misc2:"
    "b12,paddle1:b13,paddle3:b15,hint:!VYR_GAMECONTROLLER_USE_BUTTON_LABELS:=1,";
// Held sideways, the stick is expected on a0 and a1 as the left one, while kRightUpright wants it
// on a2 and a3. The face buttons move by a quarter turn: b1, right when upright, becomes a at the
// bottom.
constexpr char kRight[] =
    "a:b1,b:b3,guide:b5,leftshoulder:b9,leftstick:b7,leftx:a0,lefty:a1,rightshoulder:b10,start:b6,x:b0,y:b2,misc2:b12,"
    "paddle1:b13,paddle3:b15,hint:!VYR_GAMECONTROLLER_USE_BUTTON_LABELS:=1,";
// The old halves have their paddles one button lower than the new ones: b13 and b15 here, against
// b14 and b16 in kLeftUpright.
constexpr char kOldLeftUpright[] =
    "back:b4,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,dpup:h0.1,leftshoulder:b9,leftstick:b7,lefttrigger:a4,leftx:a0,lefty:"
    "a1,misc1:b11,paddle2:b13,paddle4:b15,";
constexpr char kOldLeft[] =
    "a:b0,b:b1,guide:b5,leftshoulder:b9,leftstick:b7,leftx:a0,lefty:a1,rightshoulder:b10,start:b6,x:b2,y:b3,paddle2:"
    "b13,paddle4:b15,";
constexpr char kOldRightUpright[] =
    "a:b0,b:b1,guide:b5,rightshoulder:b10,rightstick:b8,righttrigger:a5,rightx:a2,righty:a3,start:b6,x:b2,y:b3,paddle1:"
    "b12,paddle3:b14,";
constexpr char kOldRight[] =
    "a:b0,b:b1,guide:b5,leftshoulder:b9,leftstick:b7,leftx:a0,lefty:a1,rightshoulder:b10,start:b6,x:b2,y:b3,paddle1:"
    "b12,paddle3:b14,";
constexpr char kEightButtons[] =
    "a:b0,b:b1,back:b4,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,dpup:h0.1,leftshoulder:b9,rightshoulder:b10,start:b6,";
constexpr char kFourButtons[] =
    "a:b0,b:b1,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,dpup:h0.1,leftshoulder:b9,rightshoulder:b10,";
constexpr char kNoSticks[] =
    "a:b0,b:b1,back:b4,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,dpup:h0.1,leftshoulder:b9,lefttrigger:a4,rightshoulder:b10,"
    "righttrigger:a5,start:b6,x:b2,y:b3,hint:!VYR_GAMECONTROLLER_USE_BUTTON_LABELS:=1,";
// Kinds may cross: x hangs on axis a5 and counts as pressed from the middle of its range, and
// righttrigger on button b7, which gives the axis its full value.
constexpr char kSixButtons[] =
    "a:b0,b:b1,back:b3,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,dpup:h0.1,guide:b5,leftshoulder:b9,lefttrigger:a4,leftx:a0,"
    "lefty:a1,misc1:b11,misc2:b4,rightshoulder:b10,righttrigger:b7,start:b6,x:a5,y:b2,";
constexpr char kArcade[] =
    "a:b0,b:b1,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,dpup:h0.1,guide:b5,leftshoulder:b9,rightshoulder:b10,righttrigger:"
    "a5,start:b6,x:b2,y:b3,misc1:b11,";
constexpr char kRemote[] =
    "a:b0,b:b1,back:b4,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,dpup:h0.1,guide:b5,start:b6,x:b2,y:b3,";
constexpr char kRemoteWithStick[] =
    "a:b0,b:b1,back:b4,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,dpup:h0.1,guide:b5,leftshoulder:b9,lefttrigger:a4,leftx:a0,"
    "lefty:a1,start:b6,x:b2,y:b3,";
// The same numbers as kStandard with a and b, and x and y, exchanged.
constexpr char kOtherWayRound[] =
    "a:b1,b:b0,back:b4,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,dpup:h0.1,guide:b5,leftshoulder:b9,leftstick:b7,"
    "lefttrigger:a4,leftx:a0,lefty:a1,rightshoulder:b10,rightstick:b8,righttrigger:a5,rightx:a2,righty:a3,start:b6,x:"
    "b3,y:b2,hint:!VYR_GAMECONTROLLER_USE_BUTTON_LABELS:=1,";
// Uses up b0 to b10, which is why the texts of ExtrasOf begin at b11.
constexpr char kStandard[] =
    "a:b0,b:b1,back:b4,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,dpup:h0.1,guide:b5,leftshoulder:b9,leftstick:b7,"
    "lefttrigger:a4,leftx:a0,lefty:a1,rightshoulder:b10,rightstick:b8,righttrigger:a5,rightx:a2,righty:a3,start:b6,x:"
    "b2,y:b3,";
constexpr char kStandardGameCube[] =
    "a:b0,b:b2,back:b4,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,dpup:h0.1,guide:b5,leftshoulder:b9,leftstick:b7,"
    "lefttrigger:a4,leftx:a0,lefty:a1,rightshoulder:b10,rightstick:b8,righttrigger:a5,rightx:a2,righty:a3,start:b6,x:"
    "b1,y:b3,hint:!VYR_GAMECONTROLLER_USE_GAMECUBE_LABELS:=1,";

// Text that grows up to a limit that none of these reaches.
struct Body {
  char text[1024] = "";

  Body &Add(const char *more) {
    // Appends at the end of the text and passes on just the room that is left. The "%s" keeps a
    // percent sign in the text from being read as a format.
    size_t used = strlen(text);
    VYR_FormatString(text + used, sizeof text - used, "%s", more);
    return *this;
  }
  Body &Bind(const char *element, char kind, int number) {
    char pair[40];
    // Bind("leftx", 'a', 0) gives "leftx:a0,", with the comma that lets the next pair follow.
    VYR_FormatString(pair, sizeof pair, "%s:%c%d,", element, kind, number);
    return Add(pair);
  }
  Body &BindMisc(int misc, int button) {
    char element[16];
    VYR_FormatString(element, sizeof element, "misc%d", misc);
    return Bind(element, 'b', button);
  }
};

static bool IsOneOf(uint16_t product, std::initializer_list<uint16_t> products) {
  return std::find(products.begin(), products.end(), product) != products.end();
}

// One maker's devices; null: none of these.
static const char *NintendoBody(uint16_t product, uint8_t data) {
  // The driver has to number a half's inputs by the same choice, since the sideways and upright
  // bodies expect them differently.
  bool upright = VYR_GetHintBoolean("VYR_JOYSTICK_HIDAPI_VERTICAL_JOY_CONS", false);
  switch (product) {
    case 0x0337:
      return kGameCubePad;
    case 0x2073:
      return kNewGameCubePad;
    case 0x2069:
      return kPro;
    case 0x2068:
      return kPair;
    case 0x2067:
      return upright ? kLeftUpright : kLeft;
    case 0x2066:
      return upright ? kRightUpright : kRight;
  }
  // Reached by products not named above: then the last byte of the GUID tells the kind. An unknown
  // one gives null, and the caller goes on with its other rules.
  switch (data) {
    case 1:
      return upright ? kOldLeftUpright : kOldLeft;
    case 2:
      return upright ? kOldRightUpright : kOldRight;
    case 7:
    case 9:
    case 10:
      return kEightButtons;
    case 8:
      return kFourButtons;
    case 11:
      return kNoSticks;
    case 12:
      return kSixButtons;
    case 13:
      return kArcade;
    case 0x80:
      return kRemote;
    case 0x81:
      return kRemoteWithStick;
  }
  return nullptr;
}

static bool TellsItsParts(uint16_t vendor, uint16_t product) {
  return (vendor == 0x2e8a && IsOneOf(product, {0x10c6, 0x10dd, 0x10df, 0x10e0, 0x10e5})) ||
         (vendor == 0x38d2 && product == 0x1014);
}

// A device whose version says what it has, digit by digit, each with a base of its own.
static void AddToldParts(Body &body, uint16_t version, uint8_t data) {
  // Each call takes the lowest digit and divides it away, so the order of the calls below is the
  // format itself. Version 8195 gives extras 0, touchpad 1, system 2, paddles 1, triggers 1,
  // shoulders 2 and sticks 3.
  auto digit = [rest = int(version)](int base) mutable {
    int value = rest % base;
    rest /= base;
    return value;
  };
  int extras = digit(5), touchpad = digit(3), system = digit(4), paddles = digit(3), triggers = digit(4);
  int shoulders = digit(3), sticks = digit(4);
  // Buttons start at 4 because a, b, x and y take b0 to b3. The extras get misc2 onwards, so
  // extras + 2 is the first number they leave free.
  int axis = 0, button = 4, misc = extras + 2;
  // Hands out the next button, so the order of the calls below is the order of the device's
  // buttons; moving one shifts those behind it. Version 8195 has the sticks on b4 and b5, the
  // shoulders on b6 and b7, paddle2 on b8, paddle1 on b9 and start on b10.
  auto bind = [&](const char *element) { body.Bind(element, 'b', button++); };
  auto bind_misc = [&](int number) { body.BindMisc(number, button++); };

  // The upper three bits of the byte: 0x60 / 32 is 3 and gives bayx. Values without a style of
  // their own fall back to abxy.
  int style = data / 32;
  body.Add(style == 2 ? "face:axby," : style == 3 ? "face:bayx," : style == 4 ? "face:sony," : "face:abxy,");
  bool left = sticks & 1, right = sticks & 2;
  if (left) body.Bind("leftx", 'a', axis).Bind("lefty", 'a', axis + 1), axis += 2;
  // A device with just the right stick has it on a0 and a1, as axis moves on only for parts that
  // exist.
  if (right) body.Bind("rightx", 'a', axis).Bind("righty", 'a', axis + 1), axis += 2;
  // Kinds 1 and 3 have triggers as axes, behind those of the sticks; kind 2 has them as buttons,
  // further down.
  if (triggers == 1 || triggers == 3) body.Bind("lefttrigger", 'a', axis).Bind("righttrigger", 'a', axis + 1);
  body.Add("a:b0,b:b1,x:b2,y:b3,dpup:h0.1,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,");
  if (left) bind("leftstick");
  if (right) bind("rightstick");
  if (shoulders) bind("leftshoulder");
  if (shoulders == 2) bind("rightshoulder");
  if (triggers == 2) bind("lefttrigger"), bind("righttrigger");
  if (triggers == 3) {
    // Without extras misc is 2, and the two buttons become misc3 and misc4; with two extras they
    // become misc4 and misc5. Afterwards misc is again the next free number.
    int first = misc == 2 ? 3 : misc;
    bind_misc(first);
    bind_misc(first + 1);
    misc = first + 2;
  }
  if (paddles) bind("paddle2"), bind("paddle1");
  bind("start");
  // The steps build on each other: 3 has back, guide and misc1, 0 has start alone.
  if (system >= 1) bind("back");
  if (system >= 2) bind("guide");
  if (system == 3) bind("misc1");
  // The second pair of paddles lies behind the system buttons, not next to the first pair.
  if (paddles == 2) bind("paddle4"), bind("paddle3");
  if (touchpad) bind("touchpad");
  if (touchpad == 2) bind_misc(misc);
  // The extras come last among the buttons, though they have the lowest of the misc numbers
  // counted here.
  for (int i = 0; i < extras; ++i) bind_misc(i + 2);
}

// What a device has besides the usual.
static const char *ExtrasOf(const VYR_GUID &guid, uint16_t vendor, uint16_t product) {
  int controller = VYR_GetControllerTypeFromVIDPID(vendor, product);
  uint8_t data = guid.data[15];
  // The first rule that fits decides, from the controller's type over single products to the
  // general type at the end. Some texts lack the last comma, so nothing may be added behind them.
  switch (controller) {
    case 2:
    case 3:
      return "paddle1:b11,paddle2:b12,";
    case 4:
      return "misc1:b11,paddle1:b12,paddle2:b13,paddle3:b14,paddle4:b15,touchpad:b17,misc2:b16,misc3:b19,misc4:b18";
    case 10:
      return "misc1:b11,paddle1:b12,paddle2:b13,paddle3:b14,paddle4:b15,touchpad:b17,misc2:b16,misc3:b19,misc4:b18,"
             "misc5:b21,misc6:b20";
    case 38:
    case 40:
    case 42:
      return "misc1:b11,";
  }
  if (vendor == 0x057e && IsOneOf(product, {0x2008, 0x2068}))
    return "misc1:b11,paddle1:b12,paddle2:b13,paddle3:b14,paddle4:b15,";
  if ((vendor == 0x1949 || vendor == 0x0171) && product == 0x0419) return "misc1:b11,";
  if (vendor == 0x18d1 && product == 0x9400) return "misc1:b11,misc2:b12,";
  if (vendor == 0x0955 && product == 0x7210) return "misc1:b11,touchpad:b12,misc2:b13,misc3:b14,";
  if (vendor == 0x0955 && product == 0x7214) return "misc1:b11,";
  if (controller == 49) return "paddle1:b13,paddle2:b12,paddle3:b15,paddle4:b14,misc1:b11,misc3:b16,misc4:b17";
  if ((vendor == 0x04b4 && product == 0x2412) || (vendor == 0x37d7 && IsOneOf(product, {0x2401, 0x2501, 0x2502}))) {
    // Has to stand before the next test, which 21 would pass too, and would then lose misc4 to
    // misc6.
    if (data == 21)
      return "paddle1:b11,paddle2:b12,paddle3:b13,paddle4:b14,misc2:b15,misc3:b16,misc4:b17,misc5:b18,misc6:b19";
    if (data > 15 || data == 4 || data == 5)
      return "paddle1:b11,paddle2:b12,paddle3:b13,paddle4:b14,misc2:b15,misc3:b16,";
    return "paddle1:b11,paddle2:b12,paddle3:b13,paddle4:b14,";
  }
  if (vendor == 0x2dc8 && product == 0x6012) return "paddle1:b12,paddle2:b11,paddle3:b14,paddle4:b13,";
  if (vendor == 0x2dc8 && IsOneOf(product, {0x301b, 0x301c, 0x301d})) return "paddle1:b12,paddle2:b11,";
  switch (VYR_GetGamepadTypeFromGUID(guid, nullptr)) {
    case VYR_GAMEPAD_TYPE_PS4:
      return "touchpad:b11,";
    case VYR_GAMEPAD_TYPE_PS5:
      return controller == 48 ? "touchpad:b11,misc1:b12,paddle1:b16,paddle2:b15,paddle3:b14,paddle4:b13,"
                              : "touchpad:b11,misc1:b12,";
    case VYR_GAMEPAD_TYPE_XBOXONE:
      if (controller == 46) return "paddle1:b11,paddle2:b13,paddle3:b12,paddle4:b14,";
      // The older models go on to the last line, which gives them nothing more, since they have a
      // vendor and a product.
      if (!Devices().old_xbox_one.Has(vendor, product)) return "misc1:b11,";
      break;
    default:
      break;
  }
  // A device that tells neither vendor nor product gets misc1; for others nothing is assumed.
  return vendor || product ? "" : "misc1:b11,";
}

static bool VYR_CreateMappingForDevice(Body &body, const VYR_GUID &guid) {
  auto [vendor, product, version, crc] = InfoOf(guid);
  uint8_t data = guid.data[15];
  // Without a mapping GenerateMapping returns false, and so wheels get no entry from here.
  if (Devices().wheels.Has(vendor, product)) return false;
  // The fixed bodies come before the general rules and are complete: ExtrasOf is not asked for
  // them.
  if (const char *fixed = vendor == 0x057e ? NintendoBody(product, data) : nullptr) return body.Add(fixed), true;
  if (vendor == 0x0079 && IsOneOf(product, {0x1843, 0x1844, 0x1846})) return body.Add(kGameCubePad), true;
  if (vendor == 0x2dc8 && IsOneOf(product, {0x6000, 0x6001, 0x6100, 0x6101, 0x6003, 0x6006, 0x6009, 0x6011})) {
    body.Add(kOtherWayRound);
    // Products in neither list keep the plain body. The paddles can follow directly because that
    // body ends with a comma.
    if (IsOneOf(product, {0x6003, 0x6006})) body.Add("paddle1:b14,paddle2:b13,");
    if (IsOneOf(product, {0x6009, 0x6011})) body.Add("paddle1:b12,paddle2:b11,paddle3:b14,paddle4:b13,");
    return true;
  }
  if (TellsItsParts(vendor, product)) return AddToldParts(body, version, data), true;
  // Whatever got this far gets a mapping, even a device that no rule names.
  body.Add(Devices().gamecube.Has(vendor, product) ? kStandardGameCube : kStandard);
  body.Add(ExtrasOf(guid, vendor, product));
  return true;
}

bool GenerateMapping(const VYR_GUID &guid) {
  Body text;
  // Fills the places of the GUID and the name: the GUID is passed separately below, and "*" stands
  // for the device's own name.
  text.Add("none,*,");
  switch (SignatureOf(guid)) {
    case 'h':
      if (!VYR_CreateMappingForDevice(text, guid)) return false;
      break;
    case 'r':
      text.Add(
          "a:b0,b:b1,x:b2,y:b3,back:b6,guide:b10,start:b7,leftstick:b8,rightstick:b9,leftshoulder:b4,"
          "rightshoulder:b5,dpup:h0.1,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,leftx:a0,lefty:a1,rightx:a2,righty:a3,"
          "lefttrigger:a4,righttrigger:a5,");
      break;
    case 'w':
      // Other values of this byte get no mapping, as the text below has one fixed layout, with the
      // directions on buttons b10 to b13 and not on a hat.
      if (guid.data[15] != 1) return false;
      text.Add(
          "a:b0,b:b1,x:b2,y:b3,back:b6,start:b7,leftstick:b8,rightstick:b9,leftshoulder:b4,rightshoulder:b5,"
          "dpup:b10,dpdown:b12,dpleft:b13,dpright:b11,leftx:a1,lefty:a0~,rightx:a3,righty:a2~,lefttrigger:a4,"
          "righttrigger:a5,");
      break;
    default:
      return false;
  }
  // A text that the database refuses counts as no mapping; an entry that was merely changed is a
  // success as well.
  return VYR_CreateMappingFromString(guid, text.text, kGeneratedMapping) != AddedMapping::kNone;
}
