// Cursors: made from pictures, shown by the driver, animated here when the driver can't. The thread that pumps the
// video driver.
#include <vyr3/hints.h>
#include <vyr3/number.h>
#include <vyr3/properties.h>
#include <vyr3/timer.h>

#include <climits>
#include <iterator>

#include "base/errors.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "base/surface.h"
#include "mouse_p.h"
#include "video/video_p.h"

// Pictures and bit masks become cursors here, through the driver's functions where it has them.
// Each creator checks its input, brings pictures to ARGB8888 and puts the result at the head of
// one list that hangs on the mouse. VYR_RedrawCursor then chooses from the mouse's state what the
// driver shows. If the driver can't animate, an animated cursor holds one plain cursor for each
// frame, and VYR_UpdateCursorAnimation steps through them, so it has to be called again and again;
// TimeToNextCursorFrame tells how long that can wait. A cursor leaves the list before it is freed.
static constexpr char kHotSpotX[] = "VYR.surface.hotspot.x", kHotSpotY[] = "VYR.surface.hotspot.y";

// Only for cursors animated here. frame_count grows as frames are made, so a half-built animation
// can be freed too. A duration of 0 means that the frame stays for ever.
struct VYR_CursorAnimation {
  uint64_t last_change;  // milliseconds
  int frame_count, frame;
  VYR_Cursor **frames;
  uint32_t *durations;
};

// The list of all cursors.

static VYR_Cursor *Enlist(VYR_Cursor *cursor) {
  // Passes a failed creation through, so callers can wrap the driver's answer without a check of
  // their own.
  if (!cursor) return nullptr;
  VYR_Mouse *mouse = VYR_GetMouse();
  cursor->next = mouse->cursors;
  return mouse->cursors = cursor;
}

static bool TakeFromList(VYR_Cursor *cursor) {
  // link points at the pointer that leads to the cursor, be it the head or some next. So the first
  // in the list needs no case of its own.
  VYR_Cursor **link = &VYR_GetMouse()->cursors;
  while (*link && *link != cursor) link = &(*link)->next;
  if (!*link) return false;
  *link = cursor->next;
  return true;
}

// Compares addresses only: a pointer that isn't in the list is never followed.
static bool IsListed(const VYR_Cursor *cursor) {
  const VYR_Cursor *listed = VYR_GetMouse()->cursors;
  while (listed && listed != cursor) listed = listed->next;
  return listed;
}

static void VYR_FreeCursorAnimation(VYR_CursorAnimation *animation) {
  if (!animation) return;
  // The frames are cursors in the list themselves, so they have to go by way of VYR_DestroyCursor,
  // which takes them out of it.
  for (int i = 0; i < animation->frame_count; ++i) VYR_DestroyCursor(animation->frames[i]);
  VYR_FreeMemory(animation->frames);
  VYR_FreeMemory(animation->durations);
  VYR_FreeMemory(animation);
}

// The cursor has to be out of the list by now. The animation goes first, as the record that points
// to it is gone afterwards.
static void FreeCursor(VYR_Cursor *cursor) {
  VYR_FreeCursorAnimation(cursor->animation);
  cursor->animation = nullptr;
  const VYR_Mouse *mouse = VYR_GetMouse();
  if (mouse->free_cursor && cursor->driver_data)
    mouse->free_cursor(cursor);
  else
    VYR_FreeMemory(cursor);
}

// Making them.

static void ReadHotSpot(VYR_Surface *surface, int *x, int *y) {
  // The surface's properties win over the caller's numbers. Where one isn't set, the caller's
  // number comes back as the default.
  VYR_PropertiesID properties = VYR_GetSurfaceProperties(surface);
  *x = SaturateToInt<int>(VYR_GetNumberProperty(properties, kHotSpotX, *x));
  *y = SaturateToInt<int>(VYR_GetNumberProperty(properties, kHotSpotY, *y));
}

static bool CheckHotSpot(const VYR_Surface *surface, int x, int y) {
  // The last column and row still count: with a width of 32, x may be 0 to 31, and 32 fails.
  bool inside = x >= 0 && y >= 0 && x < surface->w && y < surface->h;
  return inside || VYR_SetError("Cursor hot spot doesn't lie within cursor");
}

// The surface itself or a copy, which converted then owns. Null with an error.
static VYR_Surface *ToARGB(VYR_Surface *surface, OwnedSurface *converted) {
  // converted stays empty here, so the caller's own surface isn't freed with it.
  if (surface->format == VYR_PIXELFORMAT_ARGB8888) return surface;
  converted->Reset(VYR_ConvertSurface(surface, VYR_PIXELFORMAT_ARGB8888));
  return converted->Get();
}

VYR_Cursor *VYR_CreateColorCursor(VYR_Surface *surface, int hot_x, int hot_y) {
  if (!surface) return InvalidParameter("surface"), nullptr;
  ReadHotSpot(surface, &hot_x, &hot_y);
  if (!CheckHotSpot(surface, hot_x, hot_y)) return nullptr;
  OwnedSurface converted;
  VYR_Surface *picture = ToARGB(surface, &converted);
  if (!picture) return nullptr;
  if (!picture->pixels && !(picture->flags & VYR_SURFACE_MUST_LOCK)) return InvalidParameter("surface"), nullptr;
  const VYR_Mouse *mouse = VYR_GetMouse();
  // Without create_cursor the program still gets a cursor, a bare record that is listed and
  // destroyed like the others.
  return Enlist(mouse->create_cursor ? mouse->create_cursor(picture, hot_x, hot_y) : AllocateRecord<VYR_Cursor>());
}

// One pixel from its two bits. To invert what lies below isn't possible: that gives black.
static uint32_t MonochromePixel(bool data, bool mask) { return data ? 0xFF000000 : mask ? 0xFFFFFFFF : 0; }

VYR_Cursor *VYR_CreateCursor(const uint8_t *data, const uint8_t *mask, int w, int h, int hot_x, int hot_y) {
  if (!data) return InvalidParameter("data"), nullptr;
  if (!mask) return InvalidParameter("mask"), nullptr;
  // Keeps w + 7 below from overflowing.
  if (w > INT_MAX - 7) return InvalidParameter("w"), nullptr;
  // Rounds up to whole bytes, eight pixels each: 17 gives 24, and 16 stays 16.
  int width = (w + 7) & ~7;
  OwnedSurface surface(VYR_CreateSurface(width, h, VYR_PIXELFORMAT_ARGB8888));
  if (!surface) return nullptr;
  for (int y = 0; y < h; ++y) {
    // pitch counts bytes, and a row may be longer than its pixels, so the step is made on a byte
    // pointer.
    auto *row = reinterpret_cast<uint32_t *>(static_cast<uint8_t *>(surface->pixels) + size_t(y) * surface->pitch);
    for (int x = 0; x < width; x += 8, ++data, ++mask) {
      // The highest bit is the leftmost pixel. Data 0x80 with mask 0xC0 gives one black pixel, one
      // white and six transparent ones.
      for (int i = 0; i < 8; ++i) row[x + i] = MonochromePixel(*data >> (7 - i) & 1, *mask >> (7 - i) & 1);
    }
  }
  // Has to be set before the cursor is made. The surface is ARGB8888 already, so ToARGB hands on
  // this very surface, with its property, and no copy.
  VYR_SetBooleanProperty(VYR_GetSurfaceProperties(surface.Get()), "VYR.internal.surface.monochrome_cursor", true);
  return VYR_CreateColorCursor(surface.Get(), hot_x, hot_y);
}

VYR_Cursor *VYR_CreateSystemCursor(VYR_SystemCursor id) {
  const VYR_Mouse *mouse = VYR_GetMouse();
  if (mouse->create_system_cursor) return Enlist(mouse->create_system_cursor(id));
  if (!VYR_GetVideoDevice()) return VideoNotStarted(), nullptr;
  return VYR_SetError("CreateSystemCursor is not currently supported"), nullptr;
}

// Animated ones.

// The frames as the driver wants them. It owns the pictures that had to be converted.
class ConvertedFrames {
 public:
  ~ConvertedFrames() {
    for (int i = 0; i < count_; ++i) {
      // Only a picture that differs from the original was made here; the others still belong to
      // the caller. So the originals must outlive this object.
      if (frames_[i].surface != originals_[i].surface) VYR_DestroySurface(frames_[i].surface);
    }
    if (frames_ != few_) VYR_FreeMemory(frames_);
  }

  bool Convert(const VYR_CursorFrameInfo *originals, int count) {
    originals_ = originals;
    size_t size;
    // Up to 15 frames fit into few_; from 16 on memory is allocated.
    if (count > int(std::size(few_))) {
      if (!CheckedMultiply(size_t(count), sizeof *frames_, &size)) return VYR_SetOutOfMemoryError();
      frames_ = static_cast<VYR_CursorFrameInfo *>(VYR_AllocateMemory(size));
    }
    while (frames_ && count_ < count && ConvertNext()) {
    }
    return frames_ && count_ == count;
  }
  VYR_CursorFrameInfo *Get() const { return frames_; }

 private:
  bool ConvertNext() {
    const VYR_CursorFrameInfo &original = originals_[count_];
    const VYR_Surface *first = originals_[0].surface;
    if (!original.surface) return VYR_SetError("Null surface in frame %i", count_);
    if (original.surface->w != first->w || original.surface->h != first->h)
      return VYR_SetError("All frames in an animated sequence must have the same dimensions");
    OwnedSurface converted;
    VYR_Surface *surface = ToARGB(original.surface, &converted);
    if (!surface) return false;
    // The copy now belongs to frames_ and goes in the destructor. Otherwise it would be freed at
    // the end of this call.
    converted.Take();
    frames_[count_++] = {surface, original.duration};
    return true;
  }

  VYR_CursorFrameInfo few_[15];
  VYR_CursorFrameInfo *frames_ = few_;
  const VYR_CursorFrameInfo *originals_ = nullptr;
  int count_ = 0;
};

static VYR_CursorAnimation *CreateAnimation(const VYR_CursorFrameInfo *frames, int count, int hot_x, int hot_y) {
  Owner<VYR_CursorAnimation, VYR_FreeCursorAnimation> animation(AllocateRecord<VYR_CursorAnimation>());
  if (!animation) return nullptr;
  animation->frames = static_cast<VYR_Cursor **>(VYR_AllocateZeroedMemory(count, sizeof(VYR_Cursor *)));
  animation->durations = static_cast<uint32_t *>(VYR_AllocateZeroedMemory(count, sizeof(uint32_t)));
  if (!animation->frames || !animation->durations) return nullptr;
  for (int i = 0; i < count; ++i) {
    // This puts each frame into the list as well, and reads the hot spot properties of the frame's
    // surface once more.
    VYR_Cursor *frame = VYR_CreateColorCursor(frames[i].surface, hot_x, hot_y);
    if (!frame) return nullptr;
    // Counted at once: if a later frame fails, the owner frees those made so far.
    animation->frames[animation->frame_count++] = frame;
    animation->durations[i] = frames[i].duration;
  }
  return animation.Take();
}

static VYR_Cursor *CreateAnimatedHere(const VYR_CursorFrameInfo *frames, int count, int hot_x, int hot_y) {
  VYR_CursorAnimation *animation = CreateAnimation(frames, count, hot_x, hot_y);
  auto *cursor = animation ? AllocateRecord<VYR_Cursor>() : nullptr;
  if (cursor)
    cursor->animation = animation;
  else
    VYR_FreeCursorAnimation(animation);
  return cursor;
}

VYR_Cursor *VYR_CreateAnimatedCursor(VYR_CursorFrameInfo *frames, int frame_count, int hot_x, int hot_y) {
  if (!frames) return InvalidParameter("frames"), nullptr;
  if (frame_count <= 0) return InvalidParameter("frame_count"), nullptr;
  if (!frames[0].surface) return VYR_SetError("NULL surface in frame 0"), nullptr;
  // A single frame is a plain cursor, and its duration plays no part.
  if (frame_count == 1) return VYR_CreateColorCursor(frames[0].surface, hot_x, hot_y);
  ReadHotSpot(frames[0].surface, &hot_x, &hot_y);
  if (!CheckHotSpot(frames[0].surface, hot_x, hot_y)) return nullptr;
  ConvertedFrames converted;
  if (!converted.Convert(frames, frame_count)) return nullptr;
  const VYR_Mouse *mouse = VYR_GetMouse();
  // The frames made here are enlisted first and the animated cursor after them, so it stands ahead
  // of them. VYR_DestroyAllCursors counts on that order.
  return Enlist(mouse->create_animated_cursor
                    ? mouse->create_animated_cursor(converted.Get(), frame_count, hot_x, hot_y)
                    : CreateAnimatedHere(converted.Get(), frame_count, hot_x, hot_y));
}

// Showing them.

static VYR_Cursor *CursorToShow() {
  const VYR_Mouse *mouse = VYR_GetMouse();
  // Without focus the default cursor shows, even if the program has hidden its own.
  if (!mouse->focus) return mouse->default_cursor;
  bool hidden = !mouse->cursor_visible || (mouse->relative_mode && mouse->relative_mode_hides_cursor);
  return hidden ? nullptr : mouse->current_cursor;
}

void VYR_RedrawCursor() {
  VYR_Cursor *cursor = CursorToShow();
  // The driver knows nothing of this animation; it gets the plain cursor of the present frame.
  if (cursor && cursor->animation) cursor = cursor->animation->frames[cursor->animation->frame];
  const VYR_Mouse *mouse = VYR_GetMouse();
  if (mouse->show_cursor) mouse->show_cursor(cursor);
}

// The animation that runs now, unless it rests on its frame for ever.
static VYR_CursorAnimation *RunningAnimation() {
  const VYR_Mouse *mouse = VYR_GetMouse();
  VYR_CursorAnimation *animation = mouse->focus && mouse->current_cursor ? mouse->current_cursor->animation : nullptr;
  return animation && animation->durations[animation->frame] ? animation : nullptr;
}

static uint64_t EndOfFrame(const VYR_CursorAnimation *animation) {
  return animation->last_change + animation->durations[animation->frame];
}

void VYR_UpdateCursorAnimation() {
  VYR_CursorAnimation *animation = RunningAnimation();
  uint64_t now = animation ? VYR_GetTicks() : 0;
  if (!animation || now < EndOfFrame(animation)) return;
  animation->frame = (animation->frame + 1) % animation->frame_count;
  // Counts from now and not from when the frame was due, so lost time isn't made up. A frame due
  // at 100 but changed at 130 gives the next one, if it lasts 50, until 180.
  animation->last_change = now;
  VYR_RedrawCursor();
}

// In nanoseconds, while the durations are in milliseconds: 30 left gives 30,000,000. 0 means due
// now, -1 that nothing runs.
int64_t TimeToNextCursorFrame() {
  const VYR_CursorAnimation *animation = RunningAnimation();
  if (!animation) return -1;
  uint64_t now = VYR_GetTicks(), end = EndOfFrame(animation);
  return end > now ? int64_t(end - now) * 1'000'000 : 0;
}

bool VYR_SetCursor(VYR_Cursor *cursor) {
  VYR_Mouse *mouse = VYR_GetMouse();
  // Setting the same cursor again doesn't start its animation anew.
  if (cursor && cursor == mouse->current_cursor) return true;
  if (cursor) {
    if (cursor != mouse->default_cursor && !IsListed(cursor))
      return VYR_SetError("Cursor not associated with the current mouse");
    if (cursor->animation) {
      cursor->animation->frame = 0;
      cursor->animation->last_change = VYR_GetTicks();
    }
    mouse->current_cursor = cursor;
  }
  // With null nothing is changed, only drawn again.
  VYR_RedrawCursor();
  return true;
}

VYR_Cursor *VYR_GetCursor() { return VYR_GetMouse()->current_cursor; }
VYR_Cursor *VYR_GetDefaultCursor() { return VYR_GetMouse()->default_cursor; }
bool VYR_CursorVisible() { return VYR_GetMouse()->cursor_visible; }

bool VYR_ShowCursor() {
  VYR_Mouse *mouse = VYR_GetMouse();
  if (mouse->warp_emulation_active) VYR_SetRelativeMouseMode(false);
  if (!mouse->cursor_visible) {
    mouse->cursor_visible = true;
    VYR_RedrawCursor();
  }
  return true;
}

bool VYR_HideCursor() {
  VYR_Mouse *mouse = VYR_GetMouse();
  if (mouse->cursor_visible) {
    mouse->cursor_visible = false;
    VYR_RedrawCursor();
  }
  return true;
}

// Ending them.

void VYR_DestroyCursor(VYR_Cursor *cursor) {
  VYR_Mouse *mouse = VYR_GetMouse();
  if (!cursor || cursor == mouse->default_cursor) return;
  if (cursor == mouse->current_cursor) {
    // Needed if there is no default cursor: VYR_SetCursor(nullptr) leaves current_cursor as it is,
    // and it would point to freed memory.
    mouse->current_cursor = nullptr;
    VYR_SetCursor(mouse->default_cursor);
  }
  if (TakeFromList(cursor)) FreeCursor(cursor);
}

void VYR_SetDefaultCursor(VYR_Cursor *cursor) {
  VYR_Mouse *mouse = VYR_GetMouse();
  VYR_Cursor *former = mouse->default_cursor;
  if (cursor == former) return;
  mouse->default_cursor = cursor;
  if (mouse->current_cursor == former) mouse->current_cursor = nullptr;
  // A program's own cursor stays, and null only redraws. If the former default was the current
  // one, the new default takes its place.
  VYR_SetCursor(mouse->current_cursor ? nullptr : cursor);
  if (!former) return;
  TakeFromList(former);  // nobody shows it any more
  FreeCursor(former);
}

void VYR_EnsureDefaultCursor() {
  if (VYR_GetDefaultCursor()) return;
  OwnedSurface blank(VYR_CreateSurface(1, 1, VYR_PIXELFORMAT_ARGB8888));
  if (!blank) return;
  *static_cast<uint32_t *>(blank->pixels) = 0;
  VYR_SetDefaultCursor(VYR_CreateColorCursor(blank.Get(), 0, 0));
}

// Always the first: the frames of an animated one stand in the same list, and go with it.
void VYR_DestroyAllCursors() {
  VYR_Mouse *mouse = VYR_GetMouse();
  // The default has to go first. VYR_DestroyCursor refuses it, so the loop below would never end
  // with it in the list.
  VYR_SetDefaultCursor(nullptr);
  while (mouse->cursors) VYR_DestroyCursor(mouse->cursors);
  mouse->current_cursor = nullptr;
}
