// Monitors, their modes, and the display database. Any thread.
#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "platform/intuition/intuition_p.h"

// Keeps the monitors with their modes and answers the programs' questions about them. The first
// call of TheDesk builds everything: it settles the size of the first monitor, records it with the
// modes that fit, and adds the Workbench screen. Later calls look modes up by id or copy pointers
// to the records into lists that the caller gives back. A DisplayInfo handle is the mode's own
// record under another type.
inline namespace morphos {
namespace {
// The first monitor's ids start at 0x10000 and the second's at 0x20000, so no mode has the id 0.
constexpr uint32_t kModesOfMonitor = 0x10000;

struct Size {
  int width, height, depth;
};
constexpr Size kModes[] = {{640, 480, 32},  {800, 600, 32},   {1024, 768, 32}, {1280, 720, 32}, {1280, 1024, 32},
                           {1600, 900, 32}, {1920, 1080, 32}, {640, 480, 16},  {800, 600, 16},  {640, 480, 8}};

void AddMode(MonitorRecord *monitor, const Size &size) {
  uint32_t id = uint32_t(monitor->number + 1) * kModesOfMonitor + uint32_t(monitor->modes.size());
  monitor->modes.push_back(new ModeRecord{{Object::kMode}, monitor, id, size.width, size.height, size.depth});
}

bool (*find_size)(MonitorSize *size) = nullptr;  // under pixels_lock

// Of the first monitor. MORPHOS_SCREEN=1024x768 is for the viewer's window; without one, for the monitor.
MonitorSize FirstSize() {
  constexpr int kLeast = 160, kMost = 8192;
  auto is_valid = [](int width, int height) {
    return std::min(width, height) >= kLeast && std::max(width, height) <= kMost;
  };
  MonitorSize size;
  // Both the monitor's size and the room on it must be valid, or 1280x720 stands in for both.
  bool found =
      find_size && find_size(&size) && is_valid(size.width, size.height) && is_valid(size.room_width, size.room_height);
  if (!found) size = {1280, 720, 1280, 720};
  const char *text = getenv("MORPHOS_SCREEN");
  int width, height;
  if (!text || sscanf(text, "%dx%d", &width, &height) != 2 || !is_valid(width, height)) return size;
  // With a monitor of 1920x1080 found, "1024x768" changes only the room, and the desktop mode
  // stays 1920x1080.
  return found ? MonitorSize{size.width, size.height, width, height} : MonitorSize{width, height, width, height};
}

// The frequency in rows and clocks that comes nearest to 60 Hz.
MonitorInfo BeamOf(int height) {
  // Clocks of 280 ns in a sixtieth of a second, about 59524.
  constexpr double kClocksOfPicture = 1 / (60 * 280e-9);
  MonitorInfo best = {};
  double least = kClocksOfPicture;
  // Tries up to a fifth more rows than the picture has, each with its nearest whole number of
  // clocks. For 480 rows, 480 * 124 and 496 * 120 both make 59520; the strict comparison keeps the
  // first, with fewer rows.
  for (int rows = height; rows <= height + height / 5; ++rows) {
    int clocks = int(kClocksOfPicture / rows + 0.5);
    double distance = std::abs(rows * clocks - kClocksOfPicture);
    if (distance < least) least = distance, best = {uint16_t(rows), uint16_t(clocks)};
  }
  return best;
}

template <class Record>
Object **MakeList(const std::vector<Record *> &records) {
  // The extra entry stays null and ends the list. The array belongs to the caller, the records in
  // it don't.
  auto **list = new Object *[records.size() + 1]();
  std::copy(records.begin(), records.end(), list);
  return list;
}
}  // namespace

// Has an effect only before the first TheDesk, which is when the function is asked.
void OnFirstLook(bool (*function)(MonitorSize *size)) {
  std::lock_guard lock(pixels_lock);
  find_size = function;
}

Desk &TheDesk() {
  static constinit Desk *desk = nullptr;  // never destroyed: programs may end late
  if (!desk) {
    // The pointer is set before the desk is filled, because AddMonitorRecord calls TheDesk again
    // and must find it.
    desk = new Desk;
    MonitorSize size = FirstSize();
    MonitorRecord *monitor = AddMonitorRecord("Monitor", size.width, size.height);
    // The mode keeps the full size. Only the size for public screens shrinks to the room, and this
    // comes before the first of them is added.
    monitor->width = size.room_width, monitor->height = size.room_height;
    AddPublicScreen(monitor, "Workbench");
  }
  return *desk;
}

MonitorRecord *AddMonitorRecord(const char *name, int width, int height) {
  // The number is the place in the desk's list, taken before the monitor joins it.
  auto *monitor = new MonitorRecord{{Object::kMonitor}, name, int(TheDesk().monitors.size())};
  monitor->width = width, monitor->height = height;
  // Its own size goes first, as the first mode is the desktop's. A monitor of 1280x720 then gets
  // six from the table, among them 1280x720 again: ids 0x10000 to 0x10006.
  AddMode(monitor, {width, height, 32});
  for (const Size &size : kModes)
    if (size.width <= width && size.height <= height) AddMode(monitor, size);
  TheDesk().monitors.push_back(monitor);
  return monitor;
}

MonitorRecord *MonitorNumber(int number) {
  auto &monitors = TheDesk().monitors;
  // A negative number becomes a huge one as size_t, and so also leads to the first monitor.
  return monitors[size_t(number) < monitors.size() ? size_t(number) : 0];
}

ModeRecord *FindMode(uint32_t id) {
  for (auto *monitor : TheDesk().monitors)
    for (auto *mode : monitor->modes)
      if (mode->id == id && monitor->present) return mode;
  return nullptr;
}

Object **GetMonitorList(const TagItem *) {
  if (Fails("GetMonitorList")) return nullptr;
  Change change;
  std::vector<MonitorRecord *> present;
  for (auto *monitor : TheDesk().monitors)
    if (monitor->present) present.push_back(monitor);
  // The pointers stay good after the Change ends, since monitor records are never freed.
  return MakeList(present);
}
void FreeMonitorList(Object **monitors) { delete[] monitors; }

Object **GetDisplayModeList(Object *monitor, const TagItem *) {
  // The kind is checked before the cast, so another sort of object gives null. A monitor that is
  // no longer present still lists its modes, though FindMode doesn't find them.
  if (!monitor || monitor->kind != Object::kMonitor || Fails("GetDisplayModeList")) return nullptr;
  Change change;
  return MakeList(static_cast<MonitorRecord *>(monitor)->modes);
}
void FreeDisplayModeList(Object **modes) { delete[] modes; }

DisplayInfo *FindDisplayInfo(uint32_t mode_id) {
  Change change;
  return reinterpret_cast<DisplayInfo *>(FindMode(mode_id));
}

template <class Info>
static uint32_t Give(const Info &info, void *data, uint32_t size) {
  // A buffer that is too small is left untouched and gives 0; of a larger one only the first part
  // is written.
  if (size < sizeof info) return 0;
  *static_cast<Info *>(data) = info;
  return sizeof info;
}

uint32_t GetDisplayInfoData(DisplayInfo *handle, void *data, uint32_t size, uint32_t tag, uint32_t mode_id) {
  if (Fails("GetDisplayInfoData")) return 0;
  Change change;
  // A handle goes before the id, which is then ignored.
  auto *mode = handle ? reinterpret_cast<ModeRecord *>(handle) : FindMode(mode_id);
  if (!mode) return 0;
  // The right and bottom edges are inclusive: 640x480 gives 639 and 479.
  if (tag == DTAG_DIMS)
    return Give(DimensionInfo{{0, 0, int16_t(mode->width - 1), int16_t(mode->height - 1)}, uint16_t(mode->depth)}, data,
                size);
  if (tag != DTAG_MNTR) return 0;
  return Give(BeamOf(mode->height), data, size);
}
}  // namespace morphos
