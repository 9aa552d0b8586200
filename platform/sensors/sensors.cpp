// The machine's batteries, from the kernel's list of power supplies. Any task; a list is used by one at a time.
#include <control.h>
#include <proto/sensors.h>

#include <filesystem>
#include <fstream>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

inline namespace morphos {

struct Sensor : Battery {};
struct SensorList {
  std::vector<Sensor> sensors;
};

namespace {
std::mutex lock;
auto &answer = *new std::optional<std::vector<Sensor>>;  // a test's batteries; guarded by lock

struct Supply {
  std::filesystem::path folder;
  std::string Text(const char *name) const {
    std::ifstream file(folder / name);
    std::string text;
    std::getline(file, text);
    return text;
  }
  int64_t Number(const char *name, int64_t missing = -1) const {
    std::string text = Text(name);
    return text.empty() ? missing : strtoll(text.c_str(), nullptr, 10);
  }
};

// Charge and capacity in milliwatt-hours, so that batteries add up; in percent where the kernel knows no more.
Sensor ReadBattery(const Supply &supply) {
  Sensor battery{};
  battery.present = supply.Number("present", 1);
  battery.charging = supply.Text("status") == "Charging";
  battery.seconds_left = -1;
  int64_t now = supply.Number("energy_now"), full = supply.Number("energy_full"), rate = supply.Number("power_now");
  if (now < 0 || full <= 0) {
    int64_t volts = std::max<int64_t>(supply.Number("voltage_min_design", 1'000'000), 1) / 1000;
    now = supply.Number("charge_now") * volts / 1000, full = supply.Number("charge_full") * volts / 1000;
    rate = supply.Number("current_now") * volts / 1000;
  }
  if (full > 0 && now >= 0) {
    battery.charge = now / 1000, battery.capacity = full / 1000;
    if (supply.Text("status") == "Discharging" && rate > 0) battery.seconds_left = now * 3600 / rate;
  } else {
    battery.charge = std::max<int64_t>(supply.Number("capacity"), 0), battery.capacity = 100;
  }
  return battery;
}

std::vector<Sensor> ReadBatteries() {
  std::vector<Sensor> batteries;
  std::error_code error;
  for (auto &entry : std::filesystem::directory_iterator("/sys/class/power_supply", error)) {
    Supply supply{entry.path()};
    // The batteries of mice and the like have the scope "Device".
    if (supply.Text("type") == "Battery" && supply.Text("scope") != "Device") batteries.push_back(ReadBattery(supply));
  }
  return batteries;
}
}  // namespace

SensorList *ObtainSensorsList(const TagItem *filter) {
  for (; filter && filter->tag; ++filter)
    if (filter->tag == SENSORS_Class && filter->data != SENSORS_ClassPower) return new SensorList;
  std::lock_guard guard(lock);
  return new SensorList{answer ? *answer : ReadBatteries()};
}

Sensor *NextSensor(Sensor *previous, SensorList *list, const TagItem *) {
  if (!list) return nullptr;
  Sensor *next = previous ? previous + 1 : list->sensors.data();
  return next == list->sensors.data() + list->sensors.size() ? nullptr : next;
}

int32_t GetSensorAttr(Sensor *sensor, const TagItem *wanted) {
  int32_t known = 0;
  for (; wanted && wanted->tag; ++wanted) {
    auto *value = reinterpret_cast<int32_t *>(wanted->data);
    ++known;
    switch (wanted->tag) {
      case SENSORS_BatteryCharge:
        *value = sensor->charge;
        break;
      case SENSORS_BatteryCapacity:
        *value = sensor->capacity;
        break;
      case SENSORS_BatteryCharging:
        *value = sensor->charging;
        break;
      case SENSORS_BatteryPresent:
        *value = sensor->present;
        break;
      case SENSORS_BatterySecondsLeft:
        *value = sensor->seconds_left;
        break;
      default:
        --known;
    }
  }
  return known;
}

void ReleaseSensorsList(SensorList *list, const TagItem *) { delete list; }

void SetBatteries(const Battery *batteries, int count) {
  std::lock_guard guard(lock);
  answer.reset();
  if (!batteries) return;
  answer.emplace();
  for (int i = 0; i < count; ++i) answer->push_back(Sensor{batteries[i]});
}
}  // namespace morphos
