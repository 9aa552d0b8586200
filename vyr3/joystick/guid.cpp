// GUIDs of joysticks. Any thread.
#include <vyr3/hash.h>

#include <algorithm>
#include <cstring>

#include "base/bytes.h"
#include "devices_p.h"

// Packs a joystick's bus, ids, version and name checksum into the bytes of a GUID and reads them
// back. With a vendor id, the numbers stand as little-endian words at fixed places, and the words
// at 6 and 10 stay zero; without one, the start of the product name fills that space. Reading
// turns on those two words: HasNumbers decides whether InfoOf returns the ids and whether
// SignatureOf can take byte 14 as it is.
void SetGUIDField(VYR_GUID *guid, int place, uint16_t value) { WriteU16LE(guid->data + place, value); }

static bool HasText(const char *text) { return text && *text; }

// The checksum runs on from part to part, so vendor "A" and product "B" are summed as "A B". A
// vendor name alone gives 0.
static uint16_t NameCRC(const char *vendor_name, const char *product_name) {
  if (!HasText(product_name)) return 0;
  uint16_t crc = 0;
  if (HasText(vendor_name)) {
    crc = VYR_ComputeCRC16(crc, vendor_name, strlen(vendor_name));
    crc = VYR_ComputeCRC16(crc, " ", 1);
  }
  return VYR_ComputeCRC16(crc, product_name, strlen(product_name));
}

VYR_GUID VYR_CreateJoystickGUID(uint16_t bus, uint16_t vendor, uint16_t product, uint16_t version,
                                const char *vendor_name, const char *product_name, uint8_t signature, uint8_t data) {
  VYR_GUID guid = {};
  SetGUIDField(&guid, 0, bus);
  SetGUIDField(&guid, kGUIDCrc, NameCRC(vendor_name, product_name));
  if (vendor) {
    SetGUIDField(&guid, 4, vendor);
    SetGUIDField(&guid, 8, product);
    SetGUIDField(&guid, kGUIDVersion, version);
  } else if (product_name) {
    // With a signature the name ends at byte 12 at the latest, so byte 13 stays zero, which is how
    // SignatureOf knows that byte 14 isn't part of a name.
    memcpy(guid.data + 4, product_name, std::min(strlen(product_name), size_t(signature ? 9 : 11)));
  }
  if (vendor || signature) guid.data[14] = signature, guid.data[15] = data;
  return guid;
}

static bool HasKnownBus(const VYR_GUID &guid) {
  uint16_t bus = ReadU16LE(guid.data);
  return bus < 0x20 || bus == kBusVirtual;
}
static bool HasNumbers(const VYR_GUID &guid) {
  return HasKnownBus(guid) && !ReadU16LE(guid.data + 6) && !ReadU16LE(guid.data + 10);
}

GUIDInfo InfoOf(const VYR_GUID &guid) {
  auto field = [&](int place) { return ReadU16LE(guid.data + place); };
  if (!HasKnownBus(guid)) return {};
  if (!HasNumbers(guid)) return {0, 0, 0, field(kGUIDCrc)};
  return {field(4), field(8), field(kGUIDVersion), field(kGUIDCrc)};
}

void VYR_GetJoystickGUIDInfo(VYR_GUID guid, uint16_t *vendor, uint16_t *product, uint16_t *version, uint16_t *crc16) {
  GUIDInfo info = InfoOf(guid);
  if (vendor) *vendor = info.vendor;
  if (product) *product = info.product;
  if (version) *version = info.version;
  if (crc16) *crc16 = info.crc;
}

// A long name can reach the place of the driver's letter.
uint8_t SignatureOf(const VYR_GUID &guid) { return HasNumbers(guid) || !guid.data[13] ? guid.data[14] : 0; }

bool VYR_JoystickGUIDUsesVIDPID(const VYR_GUID &guid) {
  GUIDInfo info = InfoOf(guid);
  return SignatureOf(guid) != 'm' && info.vendor && info.product;
}
