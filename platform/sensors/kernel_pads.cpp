// Game devices of the machine: those of the kernel's event devices that have a gamepad's buttons. Any thread.
#include <dirent.h>
#include <fcntl.h>
#include <linux/input.h>
#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <map>
#include <set>

#include "platform/exec/inside.h"
#include "pads.h"

inline namespace morphos {
namespace {
constexpr char kFolder[] = "/dev/input";

struct Bits {
  unsigned char bytes[KEY_MAX / 8 + 1] = {};
  bool Has(int bit) const { return bytes[bit / 8] >> bit % 8 & 1; }
  bool Read(int file, int type) { return ioctl(file, EVIOCGBIT(type, sizeof bytes), bytes) >= 0; }
};

struct Axis {
  int part, value;  // where it goes
  int low, high;
};

class KernelPad : public Pad {
 public:
  KernelPad(int number, int file) : number(number), file_(file) {}
  ~KernelPad() override { close(file_); }

  const int number;  // of its event device

  bool Describe();
  void Refresh() override;
  bool Rumble(const PadPart &motor, double strength, int milliseconds) override;

 private:
  void AddAxes(SensorType type, std::initializer_list<int> codes);
  void SetAxis(int code, int value);
  void ReadAll();

  int file_;
  Bits axes_;
  std::map<int, int> buttons_;  // from the kernel's numbers to parts
  std::map<int, Axis> places_;
  int effect_ = -1;
  double strengths_[2] = {};
};

void KernelPad::AddAxes(SensorType type, std::initializer_list<int> codes) {
  if (!std::all_of(codes.begin(), codes.end(), [&](int code) { return axes_.Has(code); })) return;
  int value = 0;
  for (int code : codes) {
    input_absinfo info = {};
    ioctl(file_, EVIOCGABS(code), &info);
    places_[code] = {int(parts.size()), value++, info.minimum, info.maximum};
  }
  parts.push_back({type});
}

bool KernelPad::Describe() {
  Bits keys, effects;
  char text[256] = "";
  input_id id = {};
  if (!keys.Read(file_, EV_KEY) || !axes_.Read(file_, EV_ABS)) return false;
  if (!axes_.Has(ABS_X) || !(keys.Has(BTN_GAMEPAD) || keys.Has(BTN_JOYSTICK) || keys.Has(BTN_1))) return false;
  if (ioctl(file_, EVIOCGNAME(sizeof text - 1), text) >= 0) name = text;
  if (ioctl(file_, EVIOCGID, &id) >= 0) vendor = id.vendor, product = id.product;
  memset(text, 0, sizeof text);
  if (ioctl(file_, EVIOCGUNIQ(sizeof text - 1), text) >= 0) identifier = text;
  for (int key = BTN_MISC; key < KEY_MAX; ++key) {
    if (!keys.Has(key)) continue;
    buttons_[key] = int(parts.size());
    parts.push_back({SensorType_Button});
  }
  AddAxes(SensorType_Hat, {ABS_HAT0X, ABS_HAT0Y});
  AddAxes(SensorType_Stick, {ABS_X, ABS_Y});
  AddAxes(SensorType_Stick, {ABS_RX, ABS_RY});
  for (int code : {ABS_Z, ABS_RZ, ABS_THROTTLE, ABS_RUDDER, ABS_WHEEL, ABS_GAS, ABS_BRAKE})
    AddAxes(SensorType_Analog, {code});
  if (effects.Read(file_, EV_FF) && effects.Has(FF_RUMBLE)) {
    parts.push_back({SensorType_Rumble, {}, 0, 0});
    parts.push_back({SensorType_Rumble, {}, 1, 0});
  }
  ReadAll();
  return true;
}

// From -1 to 1.
void KernelPad::SetAxis(int code, int value) {
  auto found = places_.find(code);
  if (found == places_.end()) return;
  const Axis &axis = found->second;
  double range = double(axis.high) - axis.low;
  parts[axis.part].values[axis.value] = range > 0 ? std::clamp((value - axis.low) / range * 2 - 1, -1.0, 1.0) : value;
}

void KernelPad::ReadAll() {
  Bits down;
  if (ioctl(file_, EVIOCGKEY(sizeof down.bytes), down.bytes) >= 0) {
    for (auto [key, part] : buttons_) parts[part].values[0] = down.Has(key);
  }
  for (auto &[code, place] : places_) {
    input_absinfo info = {};
    if (ioctl(file_, EVIOCGABS(code), &info) >= 0) SetAxis(code, info.value);
  }
}

void KernelPad::Refresh() {
  input_event events[32];
  ssize_t size;
  while ((size = read(file_, events, sizeof events)) > 0) {
    for (size_t i = 0; i < size_t(size) / sizeof *events; ++i) {
      const input_event &event = events[i];
      if (event.type == EV_KEY && buttons_.count(event.code)) parts[buttons_[event.code]].values[0] = event.value != 0;
      if (event.type == EV_ABS) SetAxis(event.code, event.value);
      if (event.type == EV_SYN && event.code == SYN_DROPPED) ReadAll();
    }
  }
  if (size < 0 && errno == ENODEV) plugged = false;
}

// The kernel knows both motors as one effect.
bool KernelPad::Rumble(const PadPart &motor, double strength, int milliseconds) {
  strengths_[motor.limb & 1] = milliseconds ? strength : 0;
  ff_effect effect = {};
  effect.type = FF_RUMBLE;
  effect.id = int16_t(effect_);
  effect.replay.length = uint16_t(std::min(milliseconds, 0x7FFF));
  effect.u.rumble.strong_magnitude = uint16_t(strengths_[0] * 0xFFFF);
  effect.u.rumble.weak_magnitude = uint16_t(strengths_[1] * 0xFFFF);
  if (ioctl(file_, EVIOCSFF, &effect) < 0) return false;
  effect_ = effect.id;
  input_event play = {};
  play.type = EV_FF;
  play.code = uint16_t(effect_);
  play.value = milliseconds != 0;
  return write(file_, &play, sizeof play) == sizeof play;
}

std::mutex pads_lock;
auto &known = *new std::vector<std::shared_ptr<KernelPad>>;  // in the order in which they came; guarded by pads_lock

std::set<int> FindEventDevices() {
  std::set<int> numbers;
  DIR *folder = opendir(kFolder);
  while (dirent *entry = folder ? readdir(folder) : nullptr) {
    int number;
    if (sscanf(entry->d_name, "event%d", &number) == 1) numbers.insert(number);
  }
  if (folder) closedir(folder);
  return numbers;
}

std::shared_ptr<KernelPad> OpenPad(int number) {
  std::string path = std::string(kFolder) + "/event" + std::to_string(number);
  int file = open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
  if (file < 0) file = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  if (file < 0) return nullptr;
  auto pad = std::make_shared<KernelPad>(number, file);
  return pad->Describe() ? pad : nullptr;
}
}  // namespace

// A device keeps its record and its place for as long as it is plugged; its number may soon be another's.
Pads FindKernelPads() {
  std::lock_guard guard(pads_lock);
  std::set<int> numbers = FindEventDevices();
  auto gone = [&numbers](const std::shared_ptr<KernelPad> &pad) {
    std::lock_guard guard(pad->lock);
    pad->Refresh();
    return !pad->plugged || !numbers.erase(pad->number);
  };
  known.erase(std::remove_if(known.begin(), known.end(), gone), known.end());
  for (int number : numbers) {
    if (auto pad = OpenPad(number)) known.push_back(pad);
  }
  return Pads(known.begin(), known.end());
}

// New files come first, and the right to open them a moment later. Their folder comes with the first device, and may go
// with the last.
void WatchKernelPads(void (*changed)()) {
  static std::once_flag once;
  std::call_once(once, [changed] {
    int watch = inotify_init1(IN_CLOEXEC);
    if (watch < 0) return;
    auto follow = [watch] { inotify_add_watch(watch, kFolder, IN_CREATE | IN_DELETE | IN_ATTRIB); };
    inotify_add_watch(watch, "/dev", IN_CREATE);
    follow();
    StartThread([=] {
      char events[4096];
      while (read(watch, events, sizeof events) > 0) follow(), changed();
    });
  });
}

}  // namespace morphos
