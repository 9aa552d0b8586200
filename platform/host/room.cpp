// The desktop's window manager tells its panels and its frames, if there is one.
#include "platform/host/room.h"

#include <unistd.h>

#include <algorithm>
#include <iterator>

#include "platform/graphics/graphics_p.h"

inline namespace morphos {
namespace {
class Room {
 public:
  Room(const x11::Library &x, x11::Display *display)
      : x_(x), display_(display), root_(x.DefaultRootWindow(display)), screen_(x.DefaultScreen(display)) {}

  Area Monitor() const {
    Area all = {0, 0, x_.DisplayWidth(display_, screen_), x_.DisplayHeight(display_, screen_)};
    int count = 0;
    x11::Monitor *monitors = x_.RRGetMonitors ? x_.RRGetMonitors(display_, root_, true, &count) : nullptr;
    if (!monitors) return all;
    const x11::Monitor *first =
        std::find_if(monitors, monitors + count, [](const x11::Monitor &monitor) { return monitor.is_primary; });
    if (first == monitors + count) first = monitors;
    if (count > 0) all = {first->x, first->y, first->x + first->width, first->y + first->height};
    x_.RRFreeMonitors(monitors);
    return all;
  }

  // For windows on the whole desktop, all monitors together. False when nobody tells.
  bool RemovePanels(Area *monitor) const {
    long box[4];
    if (!Read(root_, "_NET_WORKAREA", box, 4)) return false;
    Area free = {int(box[0]), int(box[1]), int(box[0] + box[2]), int(box[1] + box[3])};
    free = Intersect(free, *monitor);
    if (!free.IsEmpty()) *monitor = free;
    return true;
  }

  // Asks how large the frame of a window will be, which is answered in a property of that. False when nobody tells.
  bool RemoveFrame(int *width, int *height) const {
    long manager, sides[4];  // left, right, top, bottom
    if (!Read(root_, "_NET_SUPPORTING_WM_CHECK", &manager, 1)) return false;
    x11::Id window = x_.CreateSimpleWindow(display_, root_, 0, 0, unsigned(*width), unsigned(*height), 0, 0, 0);
    x11::Event event = {};
    event.message.type = x11::kClientMessage;
    event.message.window = window;
    event.message.subject = x_.InternAtom(display_, "_NET_REQUEST_FRAME_EXTENTS", false);
    event.message.format = 32;
    x_.SendEvent(display_, root_, false, x11::kWindowManager, &event);
    x_.Sync(display_, false);
    constexpr int kTries = 50, kPause = 2000;  // microseconds
    bool told = false;
    for (int tries = 0; !told && tries < kTries; ++tries) {
      if (tries) usleep(kPause);
      told = Read(window, "_NET_FRAME_EXTENTS", sides, 4);
    }
    if (told) *width -= int(sides[0] + sides[1]), *height -= int(sides[2] + sides[3]);
    x_.DestroyWindow(display_, window);
    return told;
  }

  bool IsManaged() const {
    x11::WindowFacts root = {};
    return x_.GetWindowAttributes(display_, root_, &root) && root.all_events & x11::kManagerEvents;
  }

  bool Knows(const char *name) const {
    long manager, known[1024] = {};
    if (!IsManaged() || !Read(root_, "_NET_SUPPORTING_WM_CHECK", &manager, 1)) return false;
    Read(root_, "_NET_SUPPORTED", known, std::size(known));
    return std::find(std::begin(known), std::end(known), long(x_.InternAtom(display_, name, false))) != std::end(known);
  }

 private:
  // False when there are fewer; then those that there are.
  bool Read(x11::Id window, const char *property, long *values, unsigned long count) const {
    unsigned char *found = nullptr;
    x11::Id type;
    int format = 0;
    unsigned long length = 0, rest;
    constexpr int kAnyType = 0;
    x_.GetWindowProperty(display_, window, x_.InternAtom(display_, property, false), 0, long(count), false, kAnyType,
                         &type, &format, &length, &rest, &found);
    bool valid = found && format == 32;
    if (valid) std::copy_n(reinterpret_cast<long *>(found), std::min(length, count), values);
    if (found) x_.Free(found);
    return valid && length >= count;
  }

  const x11::Library &x_;
  x11::Display *display_;
  x11::Id root_;
  int screen_;
};
}  // namespace

MonitorSize FindRoom(const x11::Library &x, x11::Display *display) {
  const Room room(x, display);
  const Area monitor = room.Monitor();
  Area free = monitor;
  const bool knows_panels = room.RemovePanels(&free);
  MonitorSize size = {monitor.Width(), monitor.Height(), free.Width(), free.Height()};
  const bool knows_frame = room.RemoveFrame(&size.room_width, &size.room_height);
  if (!knows_panels && !knows_frame && room.IsManaged())  // there will be a frame of some kind
    size.room_width -= size.room_width / 10, size.room_height -= size.room_height / 10;
  return size;
}

Area FindMonitor(const x11::Library &x, x11::Display *display) { return Room(x, display).Monitor(); }

bool ManagerKnows(const x11::Library &x, x11::Display *display, const char *name) {
  return Room(x, display).Knows(name);
}
}  // namespace morphos
