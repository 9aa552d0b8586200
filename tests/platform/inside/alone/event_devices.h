// Event devices of a kernel, as its input core and its drivers treat them: queues of a fixed length, effects that
// forget that they play, files that end with their device. Their clock stands still until the test turns it on. One
// thread.
#pragma once
#include <linux/input.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>

#include "platform/sensors/kernel.h"

// Move changes value, and Control hands it out. input_absinfo begins with the value, so the fields
// can't be copied over in one piece.
struct AxisRange {
  int low, high, value;
};

struct EventFile;

// A motor with the kernel's part of its driver: most devices play one mixture of all effects, which the kernel makes.
class Motors {
 public:
  int strong = 0, weak = 0;  // as the device was last told

  // Returns 0 or a positive error, which Control turns into errno. A negative id asks for a new
  // slot: the smallest free one from 0 to 15 is written back into the caller's effect, so with 0
  // and 2 in use the next is 1. Other ids have to name a slot of the same file.
  int Upload(ff_effect *effect, const EventFile *owner) {
    constexpr int kSlots = 16;
    if (effect->type != FF_RUMBLE) return EINVAL;
    if (effect->id < 0) {
      for (effect->id = 0; slots_.count(effect->id); ++effect->id) continue;
      if (effect->id == kSlots) return ENOSPC;
      slots_[effect->id].owner = owner;
    }
    auto found = slots_.find(effect->id);
    if (found == slots_.end()) return EINVAL;
    Slot &slot = found->second;
    if (slot.owner != owner) return EACCES;
    // A started effect counts as not playing until the next Mix, and none is called here, so the
    // motors keep their old strengths. If Play(id, 0) follows at once, it finds playing false and
    // clears started; Mix then has nothing to mix, and the motors go on. The effect has to be
    // played again, or a millisecond has to pass, before a stop reaches the device.
    if (slot.started) slot.playing = false, slot.begin = now_, slot.end = now_ + slot.effect.replay.length;
    slot.effect = *effect;
    return 0;
  }
  void Play(int id, int times) {
    auto found = slots_.find(id);
    if (found == slots_.end()) return;
    Slot &slot = found->second;
    if (times > 0) {
      slot.started = true, slot.count = times;
      slot.begin = now_, slot.end = now_ + slot.effect.replay.length;
    } else if (slot.playing) {
      // The slot stays started until Mix has seen it. Were it cleared here, Mix might find no
      // effect at all and leave the motors on.
      slot.aborting = true;
    } else {
      slot.started = false;
    }
    Mix();
  }
  // Stops before it removes, since it is Mix that lowers the strengths: a slot erased while it
  // plays would leave the motors on. Play neither adds nor removes slots, so the loop may call it.
  void Forget(const EventFile *owner) {
    for (auto &[id, slot] : slots_) {
      if (slot.owner == owner) Play(id, 0);
    }
    std::erase_if(slots_, [owner](auto &entry) { return entry.second.owner == owner; });
  }
  // Goes on by single milliseconds, so that ends and repeats fall on their exact time. A length of
  // 0 has no end.
  void Pass(int milliseconds) {
    while (milliseconds-- > 0) {
      ++now_;
      const bool due = std::any_of(slots_.begin(), slots_.end(), [this](auto &entry) {
        const Slot &slot = entry.second;
        return slot.started && (!slot.playing || (slot.effect.replay.length && now_ >= slot.end));
      });
      if (due) Mix();
    }
  }

 private:
  // started: somebody wants the effect. playing: the last Mix put it into the sum, and no upload
  // has changed it since. aborting: the next Mix has to take it out. count: how often it still has
  // to play.
  struct Slot {
    const EventFile *owner = nullptr;
    ff_effect effect = {};
    bool started = false, playing = false, aborting = false;
    int count = 0;
    int64_t begin = 0, end = 0;
  };

  // The device hears of it only when some effect plays, or has just ended.
  void Mix() {
    int sum_strong = 0, sum_weak = 0;
    bool any = false;
    for (auto &[id, slot] : slots_) {
      if (!slot.started || now_ < slot.begin) continue;
      any = true;
      if (slot.aborting) {
        slot.aborting = slot.playing = slot.started = false;
      } else if (slot.effect.replay.length && now_ >= slot.end) {
        slot.playing = false;
        // A millisecond of silence lies between repeats. An effect of 100 ms that is played twice
        // from 0 ends at 100, sounds again from 101 and ends for good at 200.
        slot.started = --slot.count > 0;
        slot.begin = now_, slot.end = now_ + slot.effect.replay.length;
      } else {
        slot.playing = true;
        sum_strong += slot.effect.u.rumble.strong_magnitude;
        sum_weak += slot.effect.u.rumble.weak_magnitude;
      }
    }
    // The sums are cut to 16 bits: two effects of 0xC000 give 0x18000, which becomes 0xFFFF. When
    // no effect is started, both motors stay as they are.
    if (any) strong = std::min(sum_strong, 0xFFFF), weak = std::min(sum_weak, 0xFFFF);
  }

  std::map<int, Slot> slots_;
  int64_t now_ = 0;
};

struct EventDevice {
  std::string name;
  int vendor = 0, product = 0;
  std::set<int> keys;
  std::map<int, AxisRange> axes;
  bool rumbles = false;

  // Open looks at the rights, so a file that is already open keeps what it was granted. Without
  // alive, all calls but Close fail with ENODEV.
  bool readable = true, writable = true, alive = true;
  int opens = 0;  // each takes time
  std::set<int> down = {};
  Motors motors = {};
};

// What one open file has not read yet.
struct EventFile {
  std::shared_ptr<EventDevice> device;
  bool writable;
  std::deque<input_event> queue = {};
  size_t complete = 0;  // events up to the last report; the others can't be read yet

  void Add(int type, int code, int value) {
    constexpr size_t kLongest = 64;
    input_event event = {};
    event.type = uint16_t(type), event.code = uint16_t(code), event.value = value;
    queue.push_back(event);
    // The 64th unread event replaces all before it. A change and its report are two events, so
    // this happens at the report of the 32nd change: SYN_DROPPED and that report are left, and the
    // reader has to ask for the state to learn the rest.
    if (queue.size() == kLongest) {
      input_event dropped = {};
      dropped.type = EV_SYN, dropped.code = SYN_DROPPED;
      queue = {dropped, event};
      complete = 0;
    }
    if (type == EV_SYN && code == SYN_REPORT) complete = queue.size();
  }
  // Who asks for the state of all keys needs no news of them any more; nor reports without content.
  void DropKeys() {
    std::deque<input_event> kept;
    // Starts at 1, as if there had been content, because an earlier Read may have taken the first
    // events of this report and its end is still needed. Axis, report, key, report becomes axis,
    // report, with complete at 2.
    size_t in_report = 1;
    complete = 0;
    for (const input_event &event : queue) {
      bool report = event.type == EV_SYN && event.code == SYN_REPORT;
      if (event.type == EV_KEY || (report && !in_report)) continue;
      kept.push_back(event);
      ++in_report;
      if (report) in_report = 0, complete = kept.size();
    }
    queue = std::move(kept);
  }
};

class EventDevices {
 public:
  // The functions capture nothing and find their object through current_, so the object made last
  // gets all calls. calls.root points into root_, so the path must not change.
  explicit EventDevices(const std::filesystem::path &root) : root_(root) {
    std::filesystem::create_directories(root_ / "dev");
    current_ = this;
    morphos::KernelCalls calls;
    calls.root = root_.c_str();
    calls.open = [](const char *path, int flags) { return current_->Open(path, flags); };
    calls.close = [](int file) { return current_->Close(file); };
    calls.read = [](int file, void *buffer, size_t size) { return current_->Read(file, buffer, size); };
    calls.write = [](int file, const void *buffer, size_t size) { return current_->Write(file, buffer, size); };
    calls.ioctl = [](int file, unsigned long request, void *argument) {
      return current_->Control(file, request, argument);
    };
    morphos::UseKernel(calls);
  }

  size_t CountOpenFiles() const { return files_.size(); }
  // Runs at the start of Read and Control, before they look at the file, so that very call already
  // sees what it changes.
  std::function<void()> meanwhile;  // what happens between two calls

  // The smallest free number is the next device's. listed: in /sys.
  std::shared_ptr<EventDevice> Plug(EventDevice device, bool listed = true) {
    int number = 0;
    while (devices_.count(number)) ++number;
    auto &added = devices_[number] = std::make_shared<EventDevice>(std::move(device));
    std::filesystem::create_directories(root_ / "dev/input");
    // Without this folder the streams in List fail to open and write nothing, which keeps an
    // unlisted device out of /sys.
    if (listed) std::filesystem::create_directories(Capabilities(number));
    List(number, "key", added->keys);
    List(number, "abs", NumbersOf(added->axes));
    // The node comes last, so whoever notices it finds the capabilities complete.
    std::ofstream(Node(number));
    return added;
  }
  // With node_stays the dead device keeps its number and node, so opening it gives ENODEV and not
  // ENOENT. Another call can remove the rest later.
  void Unplug(const std::shared_ptr<EventDevice> &device, bool node_stays = false) {
    int number = NumberOf(device);
    device->alive = false;
    if (node_stays) return;
    devices_.erase(number);
    std::filesystem::remove(Node(number));
    std::filesystem::remove_all(Capabilities(number));
  }
  void SetRights(const std::shared_ptr<EventDevice> &device, bool readable, bool writable) {
    device->readable = readable, device->writable = writable;
    std::filesystem::permissions(Node(NumberOf(device)), std::filesystem::perms(writable ? 0660 : 0640));
  }

  void Press(const std::shared_ptr<EventDevice> &device, int key, bool is_down) {
    if (is_down == bool(device->down.count(key))) return;
    is_down ? void(device->down.insert(key)) : void(device->down.erase(key));
    Tell(device, EV_KEY, key, is_down);
  }
  void Move(const std::shared_ptr<EventDevice> &device, int axis, int value) {
    if (std::exchange(device->axes.at(axis).value, value) != value) Tell(device, EV_ABS, axis, value);
  }

  int NumberOf(const std::shared_ptr<EventDevice> &device) const {
    // The device has to be plugged: for others the search yields end(), which has no number.
    return std::find_if(devices_.begin(), devices_.end(), [&](auto &entry) { return entry.second == device; })->first;
  }

 private:
  std::filesystem::path Node(int number) const { return root_ / ("dev/input/event" + std::to_string(number)); }
  std::filesystem::path Capabilities(int number) const {
    return root_ / ("sys/class/input/event" + std::to_string(number)) / "device/capabilities";
  }
  // In words that are as long as the reader's.
  void List(int number, const char *kind, const std::set<int> &bits) const {
    // The highest word comes first. BTN_SOUTH alone is bit 304; with words of 64 bits that is bit
    // 48 of word 4, written as 1000000000000 0 0 0 0. An empty set gives a single 0.
    constexpr int kWidth = 8 * sizeof(long);
    std::ofstream file(Capabilities(number) / kind);
    for (int word = bits.empty() ? 0 : *bits.rbegin() / kWidth; word >= 0; --word) {
      unsigned long value = 0;
      for (int bit : bits) value |= bit / kWidth == word ? 1ul << bit % kWidth : 0;
      file << std::hex << value << (word ? " " : "\n");
    }
  }
  static std::set<int> NumbersOf(const std::map<int, AxisRange> &axes) {
    std::set<int> numbers;
    for (auto &[axis, range] : axes) numbers.insert(axis);
    return numbers;
  }

  void Tell(const std::shared_ptr<EventDevice> &device, int type, int code, int value) {
    for (auto &[number, file] : files_) {
      if (file.device == device) file.Add(type, code, value), file.Add(EV_SYN, SYN_REPORT, 0);
    }
  }

  static int Fail(int error) { return errno = error, -1; }
  void Pause() {
    if (meanwhile) meanwhile();
  }

  int Open(const char *path, int flags) {
    int number = -1;
    sscanf(std::filesystem::path(path).filename().c_str(), "event%d", &number);
    auto found = devices_.find(number);
    if (found == devices_.end()) return Fail(ENOENT);
    const bool writes = (flags & O_ACCMODE) == O_RDWR;
    if (!found->second->readable || (writes && !found->second->writable)) return Fail(EACCES);
    if (!found->second->alive) return Fail(ENODEV);
    ++found->second->opens;
    // Numbers start at 1001 and aren't used again, so a second Close of the same one gives EBADF
    // and can't hit a newer file.
    files_[++last_file_] = {found->second, writes};
    return last_file_;
  }
  int Close(int number) {
    auto found = files_.find(number);
    if (found == files_.end()) return Fail(EBADF);
    // Before the file goes, since its address is what marks its effects, and a later file may get
    // the same address.
    found->second.device->motors.Forget(&found->second);
    files_.erase(found);
    return 0;
  }
  // Gives as many whole events as fit, even if that splits a report, but none beyond the last
  // finished one. An unfinished report alone gives EAGAIN.
  ssize_t Read(int number, void *buffer, size_t size) {
    Pause();
    EventFile &file = files_.at(number);
    if (!file.device->alive) return Fail(ENODEV);
    if (!file.complete) return Fail(EAGAIN);
    const size_t count = std::min(file.complete, size / sizeof(input_event));
    std::copy_n(file.queue.begin(), count, static_cast<input_event *>(buffer));
    file.queue.erase(file.queue.begin(), file.queue.begin() + ptrdiff_t(count));
    file.complete -= count;
    return ssize_t(count * sizeof(input_event));
  }
  ssize_t Write(int number, const void *buffer, size_t size) {
    EventFile &file = files_.at(number);
    if (!file.writable) return Fail(EBADF);
    if (!file.device->alive) return Fail(ENODEV);
    auto *event = static_cast<const input_event *>(buffer);
    if (event->type == EV_FF) file.device->motors.Play(event->code, event->value);
    return ssize_t(size);
  }

  template <class Numbers>
  static int GiveBits(const Numbers &numbers, void *buffer, size_t size) {
    memset(buffer, 0, size);
    for (int number : numbers) {
      if (size_t(number) / 8 < size) static_cast<unsigned char *>(buffer)[number / 8] |= uint8_t(1 << number % 8);
    }
    return int(size);
  }
  static int GiveText(const std::string &text, void *buffer, size_t size) {
    if (text.empty()) return Fail(ENOENT);
    size = std::min(size, text.size() + 1);
    memcpy(buffer, text.c_str(), size);
    return int(size);
  }
  int Control(int number, unsigned long request, void *argument) {
    Pause();
    EventFile &file = files_.at(number);
    EventDevice &device = *file.device;
    // Requests for names and bits carry the size of the caller's buffer, so the same question
    // comes with different values. Those are compared by number below.
    const size_t size = _IOC_SIZE(request);
    const unsigned code = _IOC_NR(request);
    if (!device.alive) return Fail(ENODEV);
    if (request == EVIOCSFF) {
      const int error = device.rumbles ? device.motors.Upload(static_cast<ff_effect *>(argument), &file) : ENOSYS;
      return error ? Fail(error) : 0;
    }
    if (request == EVIOCGID) {
      *static_cast<input_id *>(argument) = {BUS_USB, uint16_t(device.vendor), uint16_t(device.product), 1};
      return 0;
    }
    if (code == _IOC_NR(EVIOCGNAME(0))) return GiveText(device.name, argument, size);
    if (code == _IOC_NR(EVIOCGUNIQ(0))) return GiveText("", argument, size);
    if (code == _IOC_NR(EVIOCGKEY(0))) {
      // The answer already holds these changes. If they stayed in the queue, the reader would
      // apply them after the newer state and end with an old one.
      file.DropKeys();
      return GiveBits(device.down, argument, size);
    }
    if (code == _IOC_NR(EVIOCGBIT(EV_KEY, 0))) return GiveBits(device.keys, argument, size);
    if (code == _IOC_NR(EVIOCGBIT(EV_FF, 0)))
      return GiveBits(device.rumbles ? std::set<int>{FF_RUMBLE} : std::set<int>{}, argument, size);
    if (code == _IOC_NR(EVIOCGBIT(EV_ABS, 0))) return GiveBits(NumbersOf(device.axes), argument, size);
    if (code >= _IOC_NR(EVIOCGABS(0)) && code <= _IOC_NR(EVIOCGABS(ABS_MAX))) {
      auto found = device.axes.find(int(code - _IOC_NR(EVIOCGABS(0))));
      // All axes have room as soon as there is one.
      if (device.axes.empty()) return Fail(EINVAL);
      // An axis that the device lacks still succeeds, with zeros for limits and value. Callers
      // have to look at the bits to know which axes exist.
      const AxisRange range = found == device.axes.end() ? AxisRange{} : found->second;
      *static_cast<input_absinfo *>(argument) = {range.value, range.low, range.high, 0, 0, 0};
      return 0;
    }
    return Fail(EINVAL);
  }

  static inline EventDevices *current_ = nullptr;
  std::filesystem::path root_;
  std::map<int, std::shared_ptr<EventDevice>> devices_;
  // Entries keep their addresses while others come and go. Motors relies on that to tell owners
  // apart.
  std::map<int, EventFile> files_;
  int last_file_ = 1000;
};
