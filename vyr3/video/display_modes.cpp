// The modes of displays: their order, the search for one, and the switch to it. The video thread.
#include <vyr3/memory.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/numbers.h"
#include "core/objects.h"
#include "displays_p.h"
#include "events/events_p.h"
#include "pixels/format_p.h"

// Keeps the fullscreen modes of each display sorted and without duplicates, searches them, and
// switches between modes. Modes are normalized before VYR_AddFullscreenDisplayMode lists them, and
// VYR_CompareDisplayModes decides both their place and whether two are equal. The driver is asked
// for the modes when the list is needed and still empty. A display's current_mode points to its
// desktop_mode or into the list, so code that moves or frees the list has to adjust that pointer
// as well.
void VYR_FinalizeDisplayMode(VYR_DisplayMode *mode) {
  if (!(mode->pixel_density > 0)) mode->pixel_density = 1;
  // A given fraction wins over the rate: 60000/1001 yields about 59.94006, which the last line
  // rounds to 59.94. Without one, the fraction is worked out from the rate.
  if (mode->refresh_rate_numerator > 0) {
    mode->refresh_rate_denominator = std::max(mode->refresh_rate_denominator, 1);
    mode->refresh_rate = float(mode->refresh_rate_numerator) / float(mode->refresh_rate_denominator);
  } else {
    VYR_CalculateFraction(mode->refresh_rate, &mode->refresh_rate_numerator, &mode->refresh_rate_denominator);
  }
  mode->refresh_rate = roundf(mode->refresh_rate * 100) / 100;
}

static int Hundredths(float value) { return SaturateToInt<int>(value * 100); }
static int DepthOf(uint32_t format) { return IsPacked(format) ? BitsOf(format) : 0; }

// Negative when a goes first. Larger sizes, depths, layouts and refresh rates lead, but among
// densities the lower one does. Widths of 1920 and 1280 give 0 - 1 = -1, so the wider mode
// precedes. A result of 0 makes VYR_AddFullscreenDisplayMode reject a mode, even if fields that
// aren't compared here differ.
int VYR_CompareDisplayModes(const VYR_DisplayMode *a, const VYR_DisplayMode *b) {
  auto larger_first = [](int a, int b) { return (a < b) - (a > b); };
  if (int order = larger_first(a->w, b->w)) return order;
  if (int order = larger_first(a->h, b->h)) return order;
  if (int order = larger_first(DepthOf(a->format), DepthOf(b->format))) return order;
  if (int order = larger_first(LayoutOf(a->format), LayoutOf(b->format))) return order;
  if (int order = larger_first(Hundredths(a->refresh_rate), Hundredths(b->refresh_rate))) return order;
  return -larger_first(Hundredths(a->pixel_density), Hundredths(b->pixel_density));
}

// Zero in a request matches anything.
bool VYR_DisplayModeDiffers(const VYR_DisplayMode *request, const VYR_DisplayMode *candidate) {
  auto differs = [](auto wanted, auto value) { return wanted != 0 && wanted != value; };
  // A size counts only when both sides are set; with one of them zero, neither is compared.
  bool has_size = request->w && request->h;
  return differs(request->displayID, candidate->displayID) || differs(request->format, candidate->format) ||
         (has_size && (request->w != candidate->w || request->h != candidate->h)) ||
         differs(request->pixel_density, candidate->pixel_density) ||
         differs(request->refresh_rate, candidate->refresh_rate);
}

static bool GrowModes(VYR_VideoDisplay *display) {
  int capacity = display->max_fullscreen_modes + 32;
  auto *modes = static_cast<VYR_DisplayMode *>(VYR_AllocateMemory(capacity * sizeof(VYR_DisplayMode)));
  if (!modes) return false;
  VYR_DisplayMode *old = display->fullscreen_modes;
  std::copy_n(old, display->num_fullscreen_modes, modes);
  // current_mode may point into the old block, so its index is carried over to the new one before
  // the old one is freed. The desktop mode lies outside the block and stays.
  if (display->current_mode != &display->desktop_mode && old)
    display->current_mode = modes + (display->current_mode - old);
  VYR_FreeMemory(old);
  display->fullscreen_modes = modes;
  display->max_fullscreen_modes = capacity;
  return true;
}

// The list keeps the mode's internal only when this returns true. After false, for a duplicate or
// for lack of memory, the list doesn't refer to it.
bool VYR_AddFullscreenDisplayMode(VYR_VideoDisplay *display, const VYR_DisplayMode *mode) {
  VYR_DisplayMode added = *mode;
  added.displayID = display->id;
  VYR_FinalizeDisplayMode(&added);
  int place = 0;
  for (; place < display->num_fullscreen_modes; ++place) {
    int order = VYR_CompareDisplayModes(&added, &display->fullscreen_modes[place]);
    if (!order) return false;
    if (order < 0) break;
  }
  if (display->num_fullscreen_modes == display->max_fullscreen_modes && !GrowModes(display)) return false;
  // end is where the list ended before the count went up, the free slot that the shift moves into.
  // With widths 1920 and 1280, a new 1600 gets place 1, and 1280 moves from 1 to 2.
  VYR_DisplayMode *modes = display->fullscreen_modes, *end = modes + display->num_fullscreen_modes++;
  std::copy_backward(modes + place, end, end + 1);
  modes[place] = added;
  // A current mode in the shifted part now lies one slot further, and the pointer has to follow it
  // to keep meaning the same mode.
  bool moved = display->current_mode >= modes + place && display->current_mode < end;
  if (moved && display->current_mode != &display->desktop_mode) ++display->current_mode;
  return true;
}

void VYR_ResetFullscreenDisplayModes(VYR_VideoDisplay *display) {
  for (int i = display->num_fullscreen_modes; i > 0; --i) VYR_FreeMemory(display->fullscreen_modes[i - 1].internal);
  VYR_FreeMemory(display->fullscreen_modes);
  display->fullscreen_modes = nullptr;
  display->num_fullscreen_modes = display->max_fullscreen_modes = 0;
  display->current_mode = &display->desktop_mode;
}

void VYR_RefreshDisplayModes(VYR_VideoDisplay *display) {
  display->device->get_display_modes(display->device, display);
}

// The display with its modes, which the driver gives when they are first asked for.
static VYR_VideoDisplay *DisplayWithModes(VYR_DisplayID id) {
  VYR_VideoDisplay *display = VYR_GetVideoDisplay(id);
  // A display that has no fullscreen modes is asked again at each call, since only the empty list
  // is remembered.
  if (display && !display->num_fullscreen_modes) VYR_RefreshDisplayModes(display);
  return display;
}

VYR_DisplayMode **VYR_GetFullscreenDisplayModes(VYR_DisplayID id, int *count) {
  if (count) *count = 0;
  VYR_VideoDisplay *display = DisplayWithModes(id);
  if (!display) return nullptr;
  int number = display->num_fullscreen_modes;
  // One block holds the pointers, a null that ends them, and the modes themselves, so a single
  // free releases it all. With 3 modes, the copies start after 4 pointers. What their internal
  // points to still belongs to the display.
  size_t list_size = (number + 1) * sizeof(VYR_DisplayMode *);
  auto **list = static_cast<VYR_DisplayMode **>(VYR_AllocateMemory(list_size + number * sizeof(VYR_DisplayMode)));
  if (!list) return nullptr;
  auto *copies = reinterpret_cast<VYR_DisplayMode *>(list + number + 1);
  std::copy_n(display->fullscreen_modes, number, copies);
  for (int i = 0; i < number; ++i) list[i] = copies + i;
  list[number] = nullptr;
  if (count) *count = number;
  return list;
}

// What an application asked for, to be compared with what there is.
struct WantedMode {
  float aspect, refresh_rate;

  static float Aspect(int w, int h) { return h > 0 ? float(w) / float(h) : 1; }
  // Whether a mode, at least as small as the best one so far, serves better.
  bool Prefers(const VYR_DisplayMode &mode, const VYR_DisplayMode &best) const {
    // The shape matters more than the size: for a wanted 1280x720, 1280x960 (1.33) doesn't replace
    // 1920x1080 (1.78), but 1280x720 then does.
    if (fabsf(Aspect(mode.w, mode.h) - aspect) > fabsf(Aspect(best.w, best.h) - aspect)) return false;
    if (mode.w != best.w || mode.h != best.h) return true;
    if (fabsf(mode.refresh_rate - refresh_rate) > fabsf(best.refresh_rate - refresh_rate)) return false;
    // At the same size and a rate no worse, a format with fewer bytes is refused. A tie goes to
    // the later mode, which may be the one of higher density.
    return BytesOf(best.format) <= BytesOf(mode.format);
  }
};

bool VYR_GetClosestFullscreenDisplayMode(VYR_DisplayID id, int w, int h, float refresh_rate,
                                         bool include_high_density_modes, VYR_DisplayMode *closest) {
  if (!closest) return InvalidParameter("closest");
  *closest = {};
  VYR_VideoDisplay *display = DisplayWithModes(id);
  if (!display) return false;
  WantedMode wanted = {WantedMode::Aspect(w, h), refresh_rate != 0 ? refresh_rate : display->desktop_mode.refresh_rate};
  const VYR_DisplayMode *best = nullptr;
  for (int i = 0; i < display->num_fullscreen_modes; ++i) {
    const VYR_DisplayMode &mode = display->fullscreen_modes[i];
    if (mode.w < w) break;  // and so are all that follow
    // This goes on instead of stopping, because heights are sorted only within one width, and a
    // narrower mode can still be tall enough.
    if (mode.h < h || (mode.pixel_density > 1 && !include_high_density_modes)) continue;
    if (!best || wanted.Prefers(mode, *best)) best = &mode;
  }
  if (!best) return VYR_SetError("Couldn't find any matching video modes");
  *closest = *best;
  return true;
}

const VYR_DisplayMode *VYR_GetDesktopDisplayMode(VYR_DisplayID id) {
  VYR_VideoDisplay *display = VYR_GetVideoDisplay(id);
  return display ? &display->desktop_mode : nullptr;
}
const VYR_DisplayMode *VYR_GetCurrentDisplayMode(VYR_DisplayID id) {
  VYR_VideoDisplay *display = VYR_GetVideoDisplay(id);
  return display ? display->current_mode : nullptr;
}

const VYR_DisplayMode *VYR_GetFullscreenModeMatch(const VYR_DisplayMode *mode) {
  VYR_DisplayMode wanted = *mode;
  if (!wanted.displayID) wanted.displayID = VYR_GetPrimaryDisplay();
  VYR_FinalizeDisplayMode(&wanted);
  VYR_VideoDisplay *display = DisplayWithModes(wanted.displayID);
  if (!display) return nullptr;
  const VYR_DisplayMode *modes = display->fullscreen_modes, *end = modes + display->num_fullscreen_modes;
  auto same = [&](const VYR_DisplayMode &mode) { return !memcmp(&mode, &wanted, sizeof mode); };
  auto equal = [&](const VYR_DisplayMode &mode) { return !VYR_CompareDisplayModes(&mode, &wanted); };
  // A copy taken from the list matches byte for byte. A mode that the application put together
  // itself, without the driver's internal, is found by the comparison.
  const VYR_DisplayMode *match = std::find_if(modes, end, same);
  if (match == end) match = std::find_if(modes, end, equal);
  return match == end ? nullptr : match;
}

void VYR_SetDesktopDisplayMode(VYR_VideoDisplay *display, const VYR_DisplayMode *mode) {
  if (display->fullscreen_active) return;
  VYR_DisplayMode &desktop = display->desktop_mode, old = desktop;
  desktop = *mode;
  desktop.displayID = display->id;
  VYR_FinalizeDisplayMode(&desktop);
  // The new mode may bring the same pointer back, and freeing it then would leave the stored mode
  // with a dangling one.
  if (old.internal != desktop.internal) VYR_FreeMemory(old.internal);
  if (!VYR_DisplayModeDiffers(&old, &desktop)) return;
  int w = desktop.w, h = desktop.h;
  bool is_current = display->current_mode == &desktop;
  VYR_SendDisplayEvent(display, VYR_EVENT_DISPLAY_DESKTOP_MODE_CHANGED, w, h);
  if (is_current) VYR_SendDisplayEvent(display, VYR_EVENT_DISPLAY_CURRENT_MODE_CHANGED, w, h);
}

// Keeps the pointer, not a copy, so mode must be the desktop mode or an entry of the list. Without
// an earlier mode, old is all zeros, which matches anything, and no event is sent.
void VYR_SetCurrentDisplayMode(VYR_VideoDisplay *display, const VYR_DisplayMode *mode) {
  VYR_DisplayMode old = display->current_mode ? *display->current_mode : VYR_DisplayMode();
  display->current_mode = mode;
  if (VYR_DisplayModeDiffers(&old, mode))
    VYR_SendDisplayEvent(display, VYR_EVENT_DISPLAY_CURRENT_MODE_CHANGED, mode->w, mode->h);
}

bool VYR_SetDisplayModeForDisplay(VYR_VideoDisplay *display, const VYR_DisplayMode *mode) {
  VYR_VideoDevice *device = display->device;
  if (device->quirks & kQuirkEmulatedModes) return true;
  if (!mode) mode = &display->desktop_mode;
  // The flag is up only during the driver's call and comes down before the result is looked at, so
  // a failure doesn't leave it set.
  device->setting_display_mode = true;
  bool set = device->set_display_mode(device, display, const_cast<VYR_DisplayMode *>(mode));
  device->setting_display_mode = false;
  if (!set) return false;
  VYR_SetCurrentDisplayMode(display, mode);
  return true;
}
