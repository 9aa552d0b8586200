// Names of devices for people to read. Any thread.
#include <vyr3/character.h>
#include <vyr3/format.h>
#include <vyr3/memory.h>
#include <vyr3/string.h>

#include <cstring>

#include "devices_p.h"
#include "joystick_p.h"

// The first prefix that fits is replaced; no replacement is longer than its prefix.
struct VendorName {
  const char *prefix, *replacement;
};
// The order matters where one prefix begins another: "HORI CO.,LTD." stands before "HORI CO.,LTD",
// or the full stop would be left behind in the name.
constexpr VendorName kVendors[] = {
    {"(Standard system devices) ", ""},
    {"8BitDo Tech Ltd", "8BitDo"},
    {"ASTRO Gaming", "ASTRO"},
    {"Bensussen Deutsch & Associates,Inc.(BDA)", "BDA"},
    {"Guangzhou Chicken Run Network Technology Co., Ltd.", "GameSir"},
    {"HORI CO.,LTD.", "HORI"},
    {"HORI CO.,LTD", "HORI"},
    {"Mad Catz Inc.", "Mad Catz"},
    {"Nintendo Co., Ltd.", "Nintendo"},
    {"NVIDIA Corporation ", ""},
    {"Performance Designed Products", "PDP"},
    {"QANBA USA, LLC", "Qanba"},
    {"QANBA USA,LLC", "Qanba"},
    {"Unknown ", ""},
};

// Null for types without a name here, which makes RawName write the ids instead. The lock is for
// the device lists that the type lookup reads.
static const char *GamepadName(uint16_t vendor, uint16_t product) {
  JoystickLock lock;
  switch (VYR_GetGamepadTypeFromVIDPID(vendor, product, nullptr, true)) {
    case VYR_GAMEPAD_TYPE_XBOX360:
      return "Xbox 360 Controller";
    case VYR_GAMEPAD_TYPE_XBOXONE:
      return "Xbox One Controller";
    case VYR_GAMEPAD_TYPE_PS3:
      return "PS3 Controller";
    case VYR_GAMEPAD_TYPE_PS4:
      return "PS4 Controller";
    case VYR_GAMEPAD_TYPE_PS5:
      return "DualSense Wireless Controller";
    case VYR_GAMEPAD_TYPE_SWITCHPRO:
      return "Nintendo Switch Pro Controller";
    case VYR_GAMEPAD_TYPE_STEAM:
      return "Steam Controller";
    default:
      return nullptr;
  }
}

// Null becomes an empty text, so that RawName can test just the first character.
static const char *SkipBlanks(const char *text) { return text ? text + strspn(text, " ") : ""; }

static char *RawName(uint16_t vendor, uint16_t product, const char *vendor_name, const char *product_name,
                     const char *default_name) {
  vendor_name = SkipBlanks(vendor_name);
  product_name = SkipBlanks(product_name);
  char *name = nullptr;
  if (*vendor_name && *product_name) {
    VYR_FormatAllocString(&name, "%s %s", vendor_name, product_name);
    return name;
  }
  if (*vendor_name || *product_name) return VYR_DuplicateString(*vendor_name ? vendor_name : product_name);
  // Without names and ids only the default is left, and a null default means no name at all.
  if (!vendor && !product) return default_name ? VYR_DuplicateString(default_name) : nullptr;
  if (const char *known = GamepadName(vendor, product)) return VYR_DuplicateString(known);
  // The last resort is the ids themselves, as in "0x1234/0x00ab".
  VYR_FormatAllocString(&name, "0x%.4x/0x%.4x", vendor, product);
  return name;
}

// Without blanks at the end, and with one between words.
static void TidyBlanks(char *name) {
  char *to = name;
  for (const char *from = name; *from; ++from) {
    // A blank stays only if another character than a blank follows, so the last of a run is kept
    // and those at the end go: "A  B " becomes "A B".
    if (*from != ' ' || (from[1] && from[1] != ' ')) *to++ = *from;
  }
  *to = 0;
}

static void ShortenVendor(char *name) {
  for (const VendorName &vendor : kVendors) {
    size_t length = strlen(vendor.prefix), kept = strlen(vendor.replacement);
    if (VYR_CompareStringsCaselessBounded(name, vendor.prefix, length)) continue;
    memcpy(name, vendor.replacement, kept);
    // As the replacement is no longer than the prefix, the copy above hasn't touched the rest,
    // which now closes up with its terminator. For "Mad Catz Inc. Pad" 8 characters are kept, and
    // the text from 13 on moves to 8.
    memmove(name + kept, name + length, strlen(name + length) + 1);
    return;
  }
}

// How many characters at the place are those at the name's start.
static size_t CountRepeated(const char *name, const char *place) {
  // The second spelling has a small L in place of the capital I, which the comparison below would
  // take for a different word.
  if (!strncmp(name, "HORI ", 5) && !strncmp(place, "HORl ", 5)) return 5;
  size_t count = 0;
  while (place[count] && VYR_ToLower(place[count]) == VYR_ToLower(name[count])) ++count;
  return count;
}

// "Acme Acme Pad" becomes "Acme Pad".
static void DropRepeatedWord(char *name) {
  size_t length = strlen(name);
  for (size_t place = 1; place + 2 <= length; ++place) {
    // Goes back from the end of the match to a blank or hyphen, so that only whole words are
    // dropped. In "Acme Acme Pad" the match at place 5 is 5 long; name[4] is the blank, and the 9
    // bytes from 5 on, terminator included, move to the front.
    for (size_t i = CountRepeated(name, name + place); i > 0; --i) {
      if (name[i] != ' ' && name[i] != '-') continue;
      memmove(name, name + i + 1, length - i);
      return;
    }
  }
}

char *VYR_CreateDeviceName(uint16_t vendor, uint16_t product, const char *vendor_name, const char *product_name,
                           const char *default_name) {
  char *name = RawName(vendor, product, vendor_name, product_name, default_name);
  if (!name) return nullptr;
  // Each step works in place and never lengthens the text, so the pointer stays the one to free.
  // The vendor is shortened before repeats are sought, as that can bring them out: "Mad Catz Inc.
  // Mad Catz Pad" becomes "Mad Catz Mad Catz Pad", then "Mad Catz Pad".
  TidyBlanks(name);
  ShortenVendor(name);
  if (strlen(name) > 2) DropRepeatedWord(name);
  return name;
}
