// sensors.library: the machine's batteries, from the kernel's list of power supplies, and its game devices. Any task; a
// list is used by one at a time.
#include <control.h>
#include <proto/sensors.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "kernel.h"
#include "pads.h"
#include "platform/exec/inside.h"
#include "supply.h"

inline namespace morphos {

struct SensorList {
  std::vector<std::shared_ptr<Sensor>> sensors;

  void Add(const Sensor &sensor) { sensors.push_back(std::make_shared<Sensor>(sensor)); }
  void AddPad(const std::shared_ptr<Pad> &pad) {
    std::lock_guard guard(pad->lock);
    if (!pad->plugged) return;
    auto sensor = pad->sensor.lock();
    if (!sensor) pad->sensor = sensor = std::make_shared<Sensor>(Sensor{{}, pad});
    sensors.push_back(sensor);
  }
};

namespace {
std::mutex lock;
const bool forks_hold = HoldInForks<lock>(kBehindPixels);
auto &answer = *new std::optional<std::vector<Sensor>>;  // a test's batteries; guarded by lock

// Charge and capacity in milliwatt-hours, so that batteries add up; in percent where the kernel knows no more.
Sensor ReadBattery(const Supply &supply, bool plugged, bool discharges) {
  Sensor battery{};
  battery.present = supply.Number("present", 1);
  // A plugged-in machine may rest at a limit of its user's, for which some kernels have no word. Or the battery rests
  // while another one is used.
  const std::string status = supply.Text("status");
  const bool rests = status == "Not charging" || (status == "Unknown" && plugged);
  battery.charging = status == "Charging" || (rests && !discharges);
  battery.seconds_left = -1;
  int64_t now = supply.Number("energy_now"), full = supply.Number("energy_full"), rate = supply.Number("power_now", 0);
  if (now < 0 || full <= 0) {
    int64_t volts = std::max<int64_t>(supply.Number("voltage_min_design", 1'000'000), 1) / 1000;
    now = supply.Number("charge_now") * volts / 1000, full = supply.Number("charge_full") * volts / 1000;
    rate = supply.Number("current_now", 0) * volts / 1000;
  }
  if (full > 0 && now >= 0) {
    battery.charge = now / 1000, battery.capacity = full / 1000;
    // What flows out is negative for some drivers.
    if (status == "Discharging" && rate) battery.seconds_left = now * 3600 / std::abs(rate);
  } else {
    battery.charge = std::max<int64_t>(supply.Number("capacity"), 0), battery.capacity = 100;
  }
  if (status == "Full") battery.charge = battery.capacity;  // the last percents may be missing
  return battery;
}

std::vector<Sensor> ReadBatteries() {
  std::vector<Supply> supplies;
  std::error_code error;
  bool plugged = false, discharges = false;
  for (auto &entry : std::filesystem::directory_iterator(std::string(kernel.root) + "/sys/class/power_supply", error)) {
    Supply supply{entry.path()};
    if (supply.Text("type") == "Mains") plugged |= supply.Number("online") == 1;
    // The batteries of mice and the like have the scope "Device".
    if (supply.Text("type") != "Battery" || supply.Text("scope") == "Device") continue;
    discharges |= supply.Text("status") == "Discharging";
    supplies.push_back(supply);
  }
  std::vector<Sensor> batteries;
  for (const Supply &supply : supplies) batteries.push_back(ReadBattery(supply, plugged, discharges));
  return batteries;
}
}  // namespace

// -- Game devices --

namespace {
auto &test_pads = *new std::optional<Pads>;              // guarded by lock
auto &notifications = *new std::vector<SensorNotify *>;  // guarded by lock; ended ones are used again
}  // namespace

struct SensorNotify {
  MsgPort *port;  // null: ended
  Message message;
};

static void TellOfChange() {
  std::lock_guard guard(lock);
  for (SensorNotify *notify : notifications) {
    if (notify->port && notify->message.type != NT_MESSAGE) PutMsg(notify->port, &notify->message);
  }
}

static Pads FindPads() {
  {
    std::lock_guard guard(lock);
    if (test_pads) return *test_pads;
  }
  return FindKernelPads();
}

// A filter's value, or what stands for a missing tag.
static intptr_t ValueOf(const TagItem *tags, uint32_t tag, intptr_t missing = 0) {
  for (; tags && tags->tag; ++tags) {
    if (tags->tag == tag) return tags->data;
  }
  return missing;
}

SensorList *ObtainSensorsList(const TagItem *filter) {
  if (Fails("ObtainSensorsList")) return nullptr;
  auto *list = new SensorList;
  if (auto *parent = reinterpret_cast<Sensor *>(ValueOf(filter, SENSORS_Parent))) {
    for (int i = 0; parent->pad && i < int(parent->pad->parts.size()); ++i) list->Add({{}, parent->pad, i});
  } else if (ValueOf(filter, SENSORS_HIDClass) == SENSORS_ClassGame) {
    for (auto &pad : FindPads()) list->AddPad(pad);
  } else if (ValueOf(filter, SENSORS_Class, SENSORS_ClassPower) == SENSORS_ClassPower) {
    std::lock_guard guard(lock);
    for (const Sensor &battery : answer ? *answer : ReadBatteries()) list->Add(battery);
  }
  return list;
}

Sensor *NextSensor(Sensor *previous, SensorList *list, const TagItem *) {
  if (!list) return nullptr;
  auto next = list->sensors.begin(), end = list->sensors.end();
  if (previous) next = std::find_if(next, end, [=](auto &sensor) { return sensor.get() == previous; }) + 1;
  return next == end ? nullptr : next->get();
}

static bool ReadBatteryAttr(const Battery &battery, uint32_t tag, int32_t *value) {
  switch (tag) {
    case SENSORS_BatteryCharge:
      return *value = battery.charge, true;
    case SENSORS_BatteryCapacity:
      return *value = battery.capacity, true;
    case SENSORS_BatteryCharging:
      return *value = battery.charging, true;
    case SENSORS_BatteryPresent:
      return *value = battery.present, true;
    case SENSORS_BatterySecondsLeft:
      return *value = battery.seconds_left, true;
  }
  return false;
}

static bool ReadPadAttr(const Pad &pad, uint32_t tag, void *value) {
  auto number = [value](int32_t known) { return *static_cast<int32_t *>(value) = known, true; };
  auto text = [value](const std::string &known) { return *static_cast<const char **>(value) = known.c_str(), true; };
  switch (tag) {
    case SENSORS_HID_Name:
      return text(pad.name);
    case SENSORS_HID_ID:
      return text(pad.identifier);
    case SENSORS_HID_VendorID:
      return number(pad.vendor);
    case SENSORS_HID_ProductID:
      return number(pad.product);
  }
  return false;
}

static bool ReadPartAttr(const PadPart &part, uint32_t tag, void *value) {
  if (part.type == SensorType_Battery && part.values[0] < 0 && tag == SENSORS_HIDInput_Value) return false;  // unknown
  auto number = [value](int32_t known) { return *static_cast<int32_t *>(value) = known, true; };
  auto reading = [&](int index) { return *static_cast<double *>(value) = part.values[index], true; };
  switch (tag) {
    case SENSORS_Type:
      return number(part.type);
    case SENSORS_Rumble_Limb:
      return number(part.limb);
    case SENSORS_Rumble_Motor:
      return number(part.motor);
    case SENSORS_HIDInput_Value:
    case SENSORS_HIDInput_X:
    case SENSORS_HIDInput_Value1:
      return reading(0);
    case SENSORS_HIDInput_Y:
    case SENSORS_HIDInput_Value2:
      return reading(1);
    case SENSORS_HIDInput_Value3:
      return reading(2);
    case SENSORS_HIDInput_Value4:
      return reading(3);
  }
  return false;
}

int32_t GetSensorAttr(Sensor *sensor, const TagItem *wanted) {
  if (Fails("GetSensorAttr")) return 0;
  int32_t known = 0;
  std::unique_lock<std::mutex> guard;
  if (Pad *pad = sensor->pad.get()) {
    guard = std::unique_lock(pad->lock);
    if (!pad->plugged) return 0;
    pad->Refresh();
    // Its file may stay, so that nobody else hears of its end.
    if (!pad->plugged) return guard.unlock(), TellOfChange(), 0;
  }
  for (; wanted && wanted->tag; ++wanted) {
    void *value = reinterpret_cast<void *>(wanted->data);
    known += !sensor->pad       ? ReadBatteryAttr(*sensor, wanted->tag, static_cast<int32_t *>(value))
             : sensor->part < 0 ? ReadPadAttr(*sensor->pad, wanted->tag, value)
                                : ReadPartAttr(sensor->pad->parts[sensor->part], wanted->tag, value);
  }
  return known;
}

int32_t SetSensorAttr(Sensor *sensor, const TagItem *values) {
  auto *power = reinterpret_cast<double *>(ValueOf(values, SENSORS_Rumble_Power));
  if (Fails("SetSensorAttr") || !power || !sensor->pad || sensor->part < 0) return 0;
  std::lock_guard guard(sensor->pad->lock);
  const PadPart &part = sensor->pad->parts[sensor->part];
  if (!sensor->pad->plugged || part.type != SensorType_Rumble) return 0;
  return sensor->pad->Rumble(part, *power, int(ValueOf(values, SENSORS_Rumble_Duration)));
}

void ReleaseSensorsList(SensorList *list, const TagItem *) { delete list; }

SensorNotify *StartSensorNotify(Sensor *, const TagItem *tags) {
  auto *port = reinterpret_cast<MsgPort *>(ValueOf(tags, SENSORS_Notification_Port));
  if (!port || Fails("StartSensorNotify")) return nullptr;
  if (!WatchKernelPads(TellOfChange)) return nullptr;
  std::lock_guard guard(lock);
  // The message of an ended one may still lie in its port.
  for (SensorNotify *notify : notifications) {
    if (!notify->port && notify->message.type != NT_MESSAGE) return notify->port = port, notify;
  }
  notifications.push_back(new SensorNotify);
  notifications.back()->port = port;
  return notifications.back();
}

void EndSensorNotify(SensorNotify *notify, const TagItem *) {
  std::lock_guard guard(lock);
  if (notify) notify->port = nullptr;
}

// -- Devices of tests --

namespace {
class TestPad : public Pad {
 public:
  using Clock = std::chrono::steady_clock;
  struct Motor {
    double strength = 0;
    Clock::time_point end;
  };
  bool Rumble(const PadPart &motor, double strength, int milliseconds) override {
    motors[motor.motor & 1][motor.limb & 1] = {strength, Clock::now() + std::chrono::milliseconds(milliseconds)};
    return true;
  }
  Motor motors[2][2];
};
}  // namespace

static std::shared_ptr<Pad> PadAt(int index) {
  std::lock_guard guard(lock);
  return (*test_pads)[size_t(index)];
}

int PlugPad(const PadDescription &description) {
  auto pad = std::make_shared<TestPad>();
  pad->name = description.name;
  pad->identifier = description.identifier;
  pad->vendor = description.vendor;
  pad->product = description.product;
  for (const char *part = description.parts; *part; ++part) {
    static constexpr char kParts[] = "bahsB_f";  // in the order of SensorType; motors have letters of their own
    if (const char *found = strchr(kParts, *part))
      pad->parts.push_back({SensorType(found - kParts)});
    else if (const char *motor = strchr("lrLR", *part))
      pad->parts.push_back({SensorType_Rumble, {}, *motor == 'r' || *motor == 'R', *motor == 'L' || *motor == 'R'});
  }
  int index;
  {
    std::lock_guard guard(lock);
    if (!test_pads) test_pads.emplace();
    index = int(test_pads->size());
    test_pads->push_back(pad);
  }
  TellOfChange();
  return index;
}

void UnplugPad(int pad) {
  {
    auto device = PadAt(pad);
    std::lock_guard guard(device->lock);
    device->plugged = false;
  }
  TellOfChange();
}

void UsePad(int pad, int part, double x, double y) {
  auto device = PadAt(pad);
  std::lock_guard guard(device->lock);
  device->parts[size_t(part)].values[0] = x;
  device->parts[size_t(part)].values[1] = y;
}

double PadRumble(int pad, int motor, int limb) {
  auto device = PadAt(pad);
  std::lock_guard guard(device->lock);
  const TestPad::Motor &asked = static_cast<TestPad &>(*device).motors[motor][limb];
  return TestPad::Clock::now() < asked.end ? asked.strength : 0;
}

void ForgetPads() {
  {
    std::lock_guard guard(lock);
    test_pads.reset();
  }
  TellOfChange();
}

void SetBatteries(const Battery *batteries, int count) {
  std::lock_guard guard(lock);
  answer.reset();
  if (!batteries) return;
  answer.emplace();
  for (int i = 0; i < count; ++i) answer->push_back({batteries[i]});
}
}  // namespace morphos
