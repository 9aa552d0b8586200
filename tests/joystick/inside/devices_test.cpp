// What is known of devices by their ids, as drivers ask for it.
#include "joystick/devices_p.h"

#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <algorithm>
#include <iterator>
#include <numeric>

#include "joystick/sensor_p.h"

// Checks what the joystick code derives from vendor and product ids: names, controller and gamepad
// types, and GUIDs, and also how a sensor's report reaches the event queue. Most tests run a table
// of inputs through one function. The functions that make names return memory that the test frees
// with VYR_FreeMemory. Hints and the event system are shared by the whole program, so the tests
// that use them reset them at the end.
TEST(Devices, NamesOfKnownOnesSayMore) {
  constexpr struct {
    uint16_t vendor, product;
    const char *vendor_name, *product_name, *expected;
  } kCases[] = {{0x045E, 0x028E, "Acme", "Pad", "Xbox 360 Controller"},
                {0x2DC8, 0x6003, nullptr, nullptr, "8Bitdo Pro 2 Controller"},
                {0x045E, 0x028F, "Acme", "Pad", "Acme Pad"},  // known, but not by a name
                {0, 0, nullptr, nullptr, "Controller"}};
  for (auto &c : kCases) {
    // A name from the table beats the ones that are passed in; otherwise these are joined, "Acme"
    // and "Pad" to "Acme Pad". With no ids and no names "Controller" is left.
    char *name = VYR_CreateJoystickName(c.vendor, c.product, c.vendor_name, c.product_name);
    EXPECT_STREQ(name, c.expected);
    VYR_FreeMemory(name);
  }
}

// As a driver for sensors of the machine does.
TEST(Devices, SensorsReport) {
  ASSERT_TRUE(VYR_Init(VYR_INIT_EVENTS));
  // Only the id is set. The sensor was never opened; the report goes straight through the function
  // that drivers call.
  VYR_Sensor sensor = {};
  sensor.instance_id = 7;
  float data[20];
  // 1 to 20: no value is zero and no two are equal, so values that are missing or out of place are
  // noticed.
  std::iota(std::begin(data), std::end(data), 1.f);
  // The joysticks' lock is held around the report, and released before the queue is read.
  VYR_LockJoysticks();
  VYR_SendSensorUpdate(11, &sensor, 22, data, 20);
  VYR_UnlockJoysticks();
  VYR_Event event;
  // Asks for this one type, so other events that may be waiting don't disturb the test.
  ASSERT_EQ(VYR_PeepEvents(&event, 1, VYR_GET_EVENTS, VYR_EVENT_SENSOR_UPDATE, VYR_EVENT_SENSOR_UPDATE), 1);
  EXPECT_EQ(event.sensor.which, 7u);
  EXPECT_EQ(event.sensor.timestamp, 11u);
  EXPECT_EQ(event.sensor.sensor_timestamp, 22u);
  // The field's own length sets how many values are compared; those of the 20 that go beyond it
  // are not looked at.
  EXPECT_TRUE(std::equal(std::begin(event.sensor.data), std::end(event.sensor.data), data));
  EXPECT_TRUE(std::equal(std::begin(sensor.data), std::end(sensor.data), data));
  VYR_Quit();
}

TEST(Devices, AHintForcesTheirType) {
  constexpr struct {
    const char *hint;
    int type;
  } kCases[] = {{nullptr, kXbox360Controller},
                {"0x1234/0x5678=PS3,0x045e/0x028e=k_eControllerType_XboxOne", kXboxOneController},
                {"0x045E/0x028E=ps4", kPS4Controller},
                {"0x045e/0x028e=PS4Controller,", kPS4Controller},
                {"0x045e/0x028e=Teapot", kUnknownController},
                {"0x045e/0x028E=PS4", kXbox360Controller}};  // ids have one case
  // The type may be written short or long and in any case. An unknown word like "Teapot" makes the
  // type unknown and doesn't fall back to the table, whereas ids that mix cases match no entry, so
  // the table's answer stands.
  for (auto &c : kCases) {
    VYR_SetHint("VYR_GAMECONTROLLERTYPE", c.hint);
    EXPECT_EQ(VYR_GetControllerTypeFromVIDPID(0x045E, 0x028E), c.type) << c.hint;
  }
  // Without this the last hint would stay for whatever asks next.
  VYR_ResetHint("VYR_GAMECONTROLLERTYPE");
  EXPECT_EQ(VYR_GetControllerTypeFromVIDPID(0x0F0D, 0x00ED), 47) << "the first of two entries counts";
}

TEST(Devices, OneMakersIdsStandForSeveralPads) {
  constexpr struct {
    uint16_t vendor, product;
    const char *name;
    // The same ids can give two answers: the last two cases differ in nothing but this.
    bool for_ui;
    VYR_GamepadType type;
  } kCases[] = {{0, 0, "Wireless Gamepad", true, VYR_GAMEPAD_TYPE_SWITCHPRO},
                {0, 0, "Gamepad", true, VYR_GAMEPAD_TYPE_STANDARD},
                {0x057E, 0x200E, "Pads (L)", true, VYR_GAMEPAD_TYPE_JOYCONLEFT},
                {0x057E, 0x200E, "Pads L+R", true, VYR_GAMEPAD_TYPE_JOYCONPAIR},
                {0x057E, 0x200E, nullptr, true, VYR_GAMEPAD_TYPE_JOYCONRIGHT},
                {0x057E, 0x2007, "NES Controller (R)", true, VYR_GAMEPAD_TYPE_STANDARD},
                {0x057E, 0x0337, nullptr, true, VYR_GAMEPAD_TYPE_GAMECUBE},
                {0x0F0D, 0x00DC, nullptr, true, VYR_GAMEPAD_TYPE_SWITCHPRO},
                {0x0F0D, 0x00DC, nullptr, false, VYR_GAMEPAD_TYPE_XBOX360}};
  // Ids of 0 leave the decision to the name. For 0x200E the name tells the half: "(L)" is the left
  // one, "L+R" the pair, and no name gives the right one.
  for (auto &c : kCases)
    EXPECT_EQ(VYR_GetGamepadTypeFromVIDPID(c.vendor, c.product, c.name, c.for_ui), c.type) << c.product;
}

// A name of eleven letters once reached the place of the driver's letter.
TEST(Devices, GUIDsTellWhatTheyWereMadeOf) {
  VYR_GUID guid = VYR_CreateJoystickGUID(kBusUSB, 0x045E, 0x028E, 0x0114, nullptr, nullptr, 0, 0);
  char text[33];
  VYR_GUIDToString(guid, text, sizeof text);
  // Words of 16 bits, low byte first: 0x045E reads "5e04", 0x028E "8e02" and 0x0114 "1401". The
  // second word is for the name's checksum, 0 here as no name is given.
  EXPECT_STREQ(text, "030000005e0400008e02000014010000");
  // Without a vendor the GUID carries the start of the name in place of the ids, so the 5 and 6
  // are lost. The name is longer than its room and must be cut before the driver's letter.
  guid = VYR_CreateJoystickGUID(kBusUSB, 0, 5, 6, nullptr, "Steering wheel", 0, 0);
  EXPECT_EQ(SignatureOf(guid), 0);
  // Each starts with a value that the checks below refuse, so one that isn't written is noticed.
  uint16_t vendor = 1, product = 1, version = 1, crc = 0;
  VYR_GetJoystickGUIDInfo(guid, &vendor, &product, &version, &crc);
  EXPECT_EQ(vendor | product | version, 0);
  EXPECT_NE(crc, 0) << "of the name";
}

TEST(Devices, HaveTidyNames) {
  const struct {
    uint16_t vendor, product;
    const char *vendor_name, *product_name, *default_name, *expected;
  } cases[] = {
      {1, 1, "  Nintendo Co., Ltd.", "Pro  Controller ", nullptr, "Nintendo Pro Controller"},
      {1, 1, "Acme", "Acme Pad", nullptr, "Acme Pad"},
      {1, 1, "Acme", nullptr, nullptr, "Acme"},
      {1, 1, "", "unknown Pad", nullptr, "Pad"},
      {1, 1, "HORI CO.,LTD.", "HORl Stick", nullptr, "HORl Stick"},
      {1, 1, "Bensussen Deutsch & Associates,Inc.(BDA)", "BDA-Pad", nullptr, "BDA-Pad"},
      {0x045E, 0x1234, nullptr, "  ", "Pad", "0x045e/0x1234"},
      {0, 0, nullptr, nullptr, "Default", "Default"},
      {0, 0, nullptr, nullptr, nullptr, nullptr},
  };
  // A maker's name loses its company form and isn't repeated if the product begins with it: "Acme"
  // and "Acme Pad" give "Acme Pad". A product name of spaces counts as none. Known ids then come
  // before the default name, which serves only where both are 0.
  for (const auto &known : cases) {
    char *name =
        VYR_CreateDeviceName(known.vendor, known.product, known.vendor_name, known.product_name, known.default_name);
    // Two null pointers count as equal here, which the last case needs: no ids, names or default
    // give no name at all.
    EXPECT_STREQ(name, known.expected);
    VYR_FreeMemory(name);
  }
}
