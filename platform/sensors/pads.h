// Game devices as sensors.library sees them: those of the machine, and those of tests. Any thread.
#pragma once
#include <control.h>
#include <proto/sensors.h>

#include <memory>
#include <mutex>
#include <string>
#include <vector>

inline namespace morphos {

class Pad;

// A battery, a game device, or one of its parts.
struct Sensor : Battery {
  std::shared_ptr<Pad> pad;
  int part = -1;
};

struct PadPart {
  SensorType type;
  double values[4] = {};  // a stick and a hat have x and y
  int limb = 0, motor = 0;
};

// One device. It lives on while somebody holds one of its sensors.
class Pad {
 public:
  virtual ~Pad() = default;
  std::string name, identifier;
  int vendor = 0, product = 0;
  std::vector<PadPart> parts;  // their number stays

  std::mutex lock;  // guards what follows, and the parts' values
  bool plugged = true;
  std::weak_ptr<Sensor> sensor;  // the same in all lists, so that equal devices can be told apart
  virtual void Refresh() {}      // brings the values up to date
  virtual bool Rumble(const PadPart &motor, double strength, int milliseconds) = 0;
};
using Pads = std::vector<std::shared_ptr<Pad>>;

// The machine's, from the kernel's event devices, in the order in which they came.
Pads FindKernelPads();
// Calls back whenever they may have changed, on a thread of its own. False when it can't: ask from time to time.
bool WatchKernelPads(void (*changed)());

}  // namespace morphos
