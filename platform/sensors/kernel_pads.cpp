// Game devices of the machine: the kernel's event devices that have the buttons of a pad or a joystick. Any thread.
#include <dirent.h>
#include <linux/input.h>
#include <poll.h>
#include <sys/inotify.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <map>
#include <set>

#include "kernel.h"
#include "pads.h"
#include "platform/exec/inside.h"
#include "supply.h"

inline namespace morphos {
constinit KernelCalls kernel;
void UseKernel(const KernelCalls &calls) { kernel = calls; }

namespace {
using Clock = std::chrono::steady_clock;

std::string Folder() { return std::string(kernel.root) + "/dev/input"; }
std::string PathOf(int number) { return Folder() + "/event" + std::to_string(number); }
std::string ClassFolder(int number) {
  return std::string(kernel.root) + "/sys/class/input/event" + std::to_string(number);
}

struct Bits {
  unsigned char bytes[KEY_MAX / 8 + 1] = {};
  bool Has(int bit) const { return bytes[bit / 8] >> bit % 8 & 1; }
  bool HasAny(int first, int last) const {
    while (first <= last && !Has(first)) ++first;
    return first <= last;
  }
  void Set(int bit, bool on) {
    const int mask = 1 << bit % 8;
    bytes[bit / 8] = uint8_t(on ? bytes[bit / 8] | mask : bytes[bit / 8] & ~mask);
  }
  bool Read(int file, int type) { return kernel.ioctl(file, EVIOCGBIT(type, sizeof bytes), bytes) >= 0; }
};

// The same from the kernel's list of devices: hexadecimal words, the highest first, of 64 bits unless this program is
// smaller. False without a list.
bool ReadListed(int number, const char *kind, Bits *bits) {
  std::ifstream file(ClassFolder(number) + "/device/capabilities/" + kind);
  std::vector<uint64_t> words;
  for (uint64_t word; file >> std::hex >> word;) words.insert(words.begin(), word);
  const bool large = sizeof(long) == 8 || std::any_of(words.begin(), words.end(), [](auto w) { return w >> 32; });
  const int width = large ? 64 : 32;
  for (int bit = 0; bit < int(words.size()) * width && bit < KEY_CNT; ++bit)
    bits->Set(bit, words[size_t(bit / width)] >> bit % width & 1);
  return !words.empty();
}

struct Axis {
  int part, value;  // where it goes
  int low, high;
};

class KernelPad : public Pad {
 public:
  KernelPad(int number, int file, bool writable) : number(number), file_(file), writable_(writable) {}
  ~KernelPad() override { kernel.close(file_); }

  const int number;  // of its event device

  bool Describe();
  void Refresh() override;
  bool Rumble(const PadPart &motor, double strength, int milliseconds) override;

 private:
  input_absinfo Ask(int axis);
  void AddCross(const Bits &keys);
  void AddButtons(const Bits &keys);
  void AddAxes(SensorType type, std::initializer_list<int> codes);
  void AddSingles(std::initializer_list<int> codes);
  void AddPair(SensorType type, int x, int y);
  void AddHat(int x, int y);
  void SetAxis(int code, int value);
  void ShowKeys();
  void ReadAll();
  void OpenForWriting();
  void AskForCharge();

  int file_;
  bool writable_;
  Bits axes_, down_;
  std::map<int, int> buttons_;  // from the kernel's numbers to parts
  std::map<int, Axis> places_;
  int cross_ = -1;  // the hat that four keys make
  int battery_ = -1;
  Clock::time_point next_question_;
  std::shared_ptr<std::atomic<double>> charge_ = std::make_shared<std::atomic<double>>(-1);
  int effect_ = -1, length_ = 1;
  double strengths_[2] = {};
};

// -- What a device has --

// Drawing tablets list such buttons beside their pen. Some mice and keyboards do, too, but have no stick. Rudder pedals
// have no button at all; nor have sensors of motion, but those turn about each axis, or about none.
bool IsGameDevice(const Bits &keys, const Bits &axes) {
  if (keys.Has(BTN_STYLUS) || (keys.Has(BTN_LEFT) && keys.Has(KEY_A))) return false;
  if (!keys.HasAny(0, KEY_MAX) && axes.Has(ABS_RZ) && !axes.Has(ABS_RX)) return true;
  int buttons = 0;
  for (int key = BTN_JOYSTICK; key <= BTN_TRIGGER_HAPPY40; ++key)
    buttons +=
        keys.Has(key) && (key < BTN_DIGI || key >= BTN_TRIGGER_HAPPY || (key >= BTN_DPAD_UP && key <= BTN_DPAD_RIGHT));
  if (axes.Has(ABS_X)) return buttons || keys.Has(BTN_1);
  if (buttons == 1 && keys.HasAny(KEY_ESC, BTN_MISC - 1)) buttons = 0;  // a laptop's special keys may list one
  return (buttons && !keys.Has(BTN_LEFT) && !keys.Has(KEY_A)) || axes.Has(ABS_GAS) || axes.Has(ABS_BRAKE);
}

// Some wireless pads list "select" and "mode", and tell of them by keys of a keyboard.
int UsualButton(const Bits &keys, int key) {
  if (key == KEY_BACK && keys.Has(BTN_SELECT)) return BTN_SELECT;
  return key == KEY_HOMEPAGE && keys.Has(BTN_MODE) ? BTN_MODE : key;
}

// The keyboard's keys come last, so that the others keep their numbers.
void KernelPad::AddButtons(const Bits &keys) {
  auto add = [&](int first, int end) {
    for (int key = first; key < end; ++key) {
      if (!keys.Has(key) || (cross_ >= 0 && key >= BTN_DPAD_UP && key <= BTN_DPAD_RIGHT)) continue;
      auto [place, is_new] = buttons_.try_emplace(UsualButton(keys, key), int(parts.size()));
      if (is_new) parts.push_back({SensorType_Button});
      buttons_[key] = place->second;
    }
  };
  add(BTN_MISC, KEY_CNT);
  add(0, BTN_MISC);
}

input_absinfo KernelPad::Ask(int axis) {
  input_absinfo info = {};
  kernel.ioctl(file_, EVIOCGABS(axis), &info);
  return info;
}

void KernelPad::AddAxes(SensorType type, std::initializer_list<int> codes) {
  int value = 0;
  for (int code : codes) {
    input_absinfo info = Ask(code);
    places_[code] = {int(parts.size()), value++, info.minimum, info.maximum};
  }
  parts.push_back({type});
}

// Those that there are, each for itself.
void KernelPad::AddSingles(std::initializer_list<int> codes) {
  for (int code : codes) {
    if (axes_.Has(code)) AddAxes(SensorType_Analog, {code});
  }
}

// A stick or a hat; or what there is of it, as of a wheel.
void KernelPad::AddPair(SensorType type, int x, int y) {
  axes_.Has(x) && axes_.Has(y) ? AddAxes(type, {x, y}) : AddSingles({x, y});
}

// In the place of hats some pads have sticks, and triggers.
void KernelPad::AddHat(int x, int y) {
  const input_absinfo range = Ask(axes_.Has(x) ? x : y);
  if (range.minimum >= 0) return AddSingles({x, y});
  AddPair(range.maximum > 1 ? SensorType_Stick : SensorType_Hat, x, y);
}

void KernelPad::AddCross(const Bits &keys) {
  for (int key = BTN_DPAD_UP; key <= BTN_DPAD_RIGHT; ++key) {
    if (!keys.Has(key)) return;
  }
  cross_ = int(parts.size());
  parts.push_back({SensorType_Hat});
}

bool KernelPad::Describe() {
  Bits keys, effects;
  char text[256] = "";
  input_id id = {};
  if (!keys.Read(file_, EV_KEY) || !axes_.Read(file_, EV_ABS) || !IsGameDevice(keys, axes_)) return false;
  if (kernel.ioctl(file_, EVIOCGNAME(sizeof text - 1), text) >= 0) name = text;
  if (kernel.ioctl(file_, EVIOCGID, &id) >= 0) vendor = id.vendor, product = id.product;
  memset(text, 0, sizeof text);
  if (kernel.ioctl(file_, EVIOCGUNIQ(sizeof text - 1), text) >= 0) identifier = text;
  AddCross(keys);
  AddButtons(keys);
  AddPair(SensorType_Stick, ABS_X, ABS_Y);
  AddPair(SensorType_Stick, ABS_RX, ABS_RY);
  AddSingles({ABS_Z, ABS_RZ, ABS_THROTTLE, ABS_RUDDER, ABS_WHEEL, ABS_GAS, ABS_BRAKE});
  for (int hat : {ABS_HAT0X, ABS_HAT1X, ABS_HAT2X, ABS_HAT3X}) AddHat(hat, hat + 1);
  if (effects.Read(file_, EV_FF) && effects.Has(FF_RUMBLE)) {
    parts.push_back({SensorType_Rumble, {}, 0, 0});
    parts.push_back({SensorType_Rumble, {}, 1, 0});
  }
  battery_ = int(parts.size());
  parts.push_back({SensorType_Battery, {-1}});
  ReadAll();
  return true;
}

// -- What it tells --

// From -1 to 1. What can't move rests.
void KernelPad::SetAxis(int code, int value) {
  auto found = places_.find(code);
  if (found == places_.end()) return;
  const Axis &axis = found->second;
  double range = double(axis.high) - axis.low;
  parts[axis.part].values[axis.value] = range > 0 ? std::clamp((value - axis.low) / range * 2 - 1, -1.0, 1.0) : 0;
}

void KernelPad::ShowKeys() {
  for (auto [key, part] : buttons_) parts[part].values[0] = 0;
  for (auto [key, part] : buttons_) {
    if (down_.Has(key)) parts[part].values[0] = 1;
  }
  if (cross_ < 0) return;
  parts[cross_].values[0] = down_.Has(BTN_DPAD_RIGHT) - down_.Has(BTN_DPAD_LEFT);
  parts[cross_].values[1] = down_.Has(BTN_DPAD_DOWN) - down_.Has(BTN_DPAD_UP);
}

void KernelPad::ReadAll() {
  kernel.ioctl(file_, EVIOCGKEY(sizeof down_.bytes), down_.bytes);
  ShowKeys();
  for (auto &[code, place] : places_) {
    input_absinfo info = {};
    if (kernel.ioctl(file_, EVIOCGABS(code), &info) >= 0) SetAxis(code, info.value);
  }
}

// When too much came since the last time, the kernel has thrown it away: what is still there ends behind a gap, and the
// device has to be asked how it stands now.
void KernelPad::Refresh() {
  input_event events[32];
  bool dropped = false, keys = false;
  ssize_t size;
  while ((size = kernel.read(file_, events, sizeof events)) > 0) {
    for (size_t i = 0; i < size_t(size) / sizeof *events; ++i) {
      const input_event &event = events[i];
      if (event.type == EV_KEY && event.code < KEY_CNT) down_.Set(event.code, event.value), keys = true;
      if (event.type == EV_ABS) SetAxis(event.code, event.value);
      if (event.type == EV_SYN && event.code == SYN_DROPPED) dropped = true;
    }
  }
  if (size < 0 && errno == ENODEV) plugged = false;
  if (dropped) ReadAll();
  if (keys) ShowKeys();
  AskForCharge();
}

double ReadCharge(const std::string &folder) {
  std::error_code error;
  for (auto &entry : std::filesystem::directory_iterator(folder, error)) {
    const Supply supply{entry.path()};
    const int64_t percent = supply.Number("capacity");
    if (percent >= 0) return double(percent) / 100;
    constexpr std::pair<const char *, double> kLevels[] = {
        {"Critical", 0.05}, {"Low", 0.2}, {"Normal", 0.6}, {"High", 0.8}, {"Full", 1}};
    const std::string level = supply.Text("capacity_level");
    for (auto [name, charge] : kLevels) {
      if (level == name) return charge;
    }
  }
  return -1;
}

// On a thread of its own, as a wireless device that doesn't answer takes seconds.
void KernelPad::AskForCharge() {
  parts[battery_].values[0] = *charge_;
  const auto now = Clock::now();
  if (now < next_question_) return;
  next_question_ = now + std::chrono::seconds(30);
  StartThread([charge = charge_, folder = ClassFolder(number) + "/device/device/power_supply"] {
    *charge = ReadCharge(folder);
  });
}

// -- Rumble --

// The right to write may have come later than the one to read. While the old file lives, the number is still its own.
void KernelPad::OpenForWriting() {
  int file = kernel.open(PathOf(number).c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
  if (file < 0) return;
  Refresh();
  if (plugged) std::swap(file_, file), writable_ = true, effect_ = -1;
  kernel.close(file);
  ReadAll();
}

// The kernel knows both motors as one effect. Many of its drivers forget that an effect plays when it changes: a stop
// then does nothing, and only another start reaches the device, also one without any strength.
bool KernelPad::Rumble(const PadPart &motor, double strength, int milliseconds) {
  if (effect_ < 0 && !milliseconds) return true;
  if (!writable_) OpenForWriting();
  strengths_[motor.limb & 1] = milliseconds ? std::clamp(strength, 0.0, 1.0) : 0;
  if (milliseconds) length_ = std::min(milliseconds, 0x7FFF);
  ff_effect effect = {};
  effect.type = FF_RUMBLE;
  effect.id = int16_t(effect_);
  effect.replay.length = uint16_t(length_);
  effect.u.rumble.strong_magnitude = uint16_t(strengths_[0] * 0xFFFF);
  effect.u.rumble.weak_magnitude = uint16_t(strengths_[1] * 0xFFFF);
  if (kernel.ioctl(file_, EVIOCSFF, &effect) < 0) return false;
  effect_ = effect.id;
  input_event play = {};
  play.type = EV_FF;
  play.code = uint16_t(effect_);
  play.value = 1;
  return kernel.write(file_, &play, sizeof play) == sizeof play;
}

// -- Which devices there are --

std::mutex pads_lock;
auto &known = *new std::vector<std::weak_ptr<KernelPad>>;  // in the order in which they came; guarded by pads_lock

std::set<int> FindEventDevices() {
  std::set<int> numbers;
  DIR *folder = opendir(Folder().c_str());
  while (dirent *entry = folder ? readdir(folder) : nullptr) {
    int number;
    if (sscanf(entry->d_name, "event%d", &number) == 1) numbers.insert(number);
  }
  if (folder) closedir(folder);
  return numbers;
}

// Opening and closing an event device may take a twentieth of a second, so that those of other kinds are left alone.
std::shared_ptr<KernelPad> OpenPad(int number) {
  Bits keys, axes;
  if (ReadListed(number, "key", &keys) && ReadListed(number, "abs", &axes) && !IsGameDevice(keys, axes)) return nullptr;
  const std::string path = PathOf(number);
  int file = kernel.open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
  const bool writable = file >= 0;
  if (!writable) file = kernel.open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  if (file < 0) return nullptr;
  auto pad = std::make_shared<KernelPad>(number, file, writable);
  return pad->Describe() ? pad : nullptr;
}
}  // namespace

// While somebody holds a device, it keeps its record and its place for as long as it is plugged; its number may soon be
// another's.
Pads FindKernelPads() {
  std::lock_guard guard(pads_lock);
  std::set<int> numbers = FindEventDevices();
  std::vector<std::shared_ptr<KernelPad>> pads;
  for (auto &each : known) {
    auto pad = each.lock();
    if (!pad) continue;
    std::lock_guard guard(pad->lock);
    pad->Refresh();
    if (pad->plugged && numbers.erase(pad->number)) pads.push_back(pad);
  }
  for (int number : numbers) {
    if (auto pad = OpenPad(number)) pads.push_back(pad);
  }
  known.assign(pads.begin(), pads.end());
  return Pads(pads.begin(), pads.end());
}

// -- News --

namespace {
// False when the kernel has no watch left for this user. The folder comes with the first device, and may go with the
// last; new files come first, and the right to open them a moment later.
bool Follow(int watch) {
  auto follow = [watch](const std::string &folder, uint32_t changes) {
    return !Fails("inotify_add_watch") && inotify_add_watch(watch, folder.c_str(), changes) >= 0;
  };
  return follow(std::string(kernel.root) + "/dev", IN_CREATE) &&
         (follow(Folder(), IN_CREATE | IN_DELETE | IN_ATTRIB) || errno == ENOENT);
}

std::set<int> FindReadableDevices() {
  std::set<int> numbers = FindEventDevices();
  for (auto number = numbers.begin(); number != numbers.end();)
    number = access(PathOf(*number).c_str(), R_OK) ? numbers.erase(number) : std::next(number);
  return numbers;
}

// Without a watch it looks each second.
[[noreturn]] void TellOfChanges(int watch, bool follows, std::set<int> before, void (*changed)()) {
  for (;;) {
    pollfd news = {watch, POLLIN, 0};
    const bool told = poll(&news, 1, follows ? -1 : 1000) > 0;
    char events[4096];
    while (told && read(watch, events, sizeof events) > 0) continue;
    follows = Follow(watch);
    std::set<int> now = FindReadableDevices();
    if (told || now != before) changed();
    before = std::move(now);
  }
}
}  // namespace

bool WatchKernelPads(void (*changed)()) {
  static std::mutex lock;
  static pid_t watching = 0;  // the process: others that it becomes by fork have no such thread
  std::lock_guard guard(lock);
  if (watching == getpid()) return true;
  const int watch = inotify_init1(IN_CLOEXEC | IN_NONBLOCK);
  const bool follows = Follow(watch);
  if (!StartThread([=, before = FindReadableDevices()] { TellOfChanges(watch, follows, before, changed); }))
    return close(watch), false;
  watching = getpid();
  return true;
}

}  // namespace morphos
