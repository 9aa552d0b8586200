// The pointer over our windows: its picture, and who gets the menu button. The thread that started video.
//
// Inside a window both are the application's, on its borders the system's.
#include "morphos_p.h"

static void SetPointer(Window *win, TagItem picture) {
  const TagItem tags[] = {picture, {TAG_DONE, 0}};
  SetWindowPointerA(win, tags);
}

static TagItem PictureOf(const VYR_Cursor *cursor) {
  if (!cursor) return Tag(WA_PointerType, POINTERTYPE_INVISIBLE);
  auto *data = static_cast<const VYR_CursorData *>(cursor->driver_data);
  if (!data) return Tag(WA_PointerType, POINTERTYPE_NORMAL);
  return data->pointer ? Tag(WA_Pointer, data->pointer) : Tag(WA_PointerType, data->type);
}

// The first line of the border on the far sides still counts.
static bool IsInside(const Window *win, int x, int y) {
  VYR_Rect inner = InnerBox(win);
  return x >= inner.x && x <= inner.x + inner.w && y >= inner.y && y <= inner.y + inner.h;
}

static void TrapMenuButton(Window *win, bool trap) {
  if (trap)
    win->Flags |= WFLG_RMBTRAP;
  else
    win->Flags &= ~WFLG_RMBTRAP;
}

void MOS_TrackPointer(MOS_VideoData *driver, MOS_WindowData *data) {
  Window *win = data ? data->win : nullptr;
  if (!win || !win->screen) return;
  PointerTracker &last = driver->tracker;
  const int x = win->screen->MouseX, y = win->screen->MouseY;
  const bool relative = VYR_MouseRelativeModeEnabled();
  if (win == last.win && x == last.x && y == last.y && relative == last.relative && driver->shown_cursor == last.cursor)
    return;
  const bool inside = IsInside(win, x, y);
  if (win != last.win || inside != last.inside) TrapMenuButton(win, inside);
  if (inside) {
    SetPointer(win, PictureOf(driver->shown_cursor));
  } else {
    if (!relative) ClearPointer(win);
    SetPointer(win, Tag(WA_PointerType, relative ? POINTERTYPE_INVISIBLE : POINTERTYPE_NORMAL));
  }
  last = {win, x, y, inside, relative, driver->shown_cursor};
}

void MOS_ReleasePointerWindow(MOS_VideoData *driver, Window *win) {
  if (!win) return;
  TrapMenuButton(win, false);
  ClearPointer(win);
  SetPointer(win, Tag(WA_PointerType, POINTERTYPE_NORMAL));
  if (win == driver->tracker.win) driver->tracker = {};
}

void MOS_ReleaseTrackedPointerWindow(MOS_VideoData *driver) { MOS_ReleasePointerWindow(driver, driver->tracker.win); }

void MOS_ActivatePendingWindow(MOS_VideoData *driver, MOS_WindowData *data) {
  if (!data || !data->win || !data->activate_pending || VYR_MouseRelativeModeEnabled()) return;
  data->activate_pending = false;
  ScreenToFront(data->win->screen);
  MOS_WindowToFront(data->win);
  VYR_Rect inner = InnerBox(data->win);
  MOS_MovePointer(driver, data->win->screen, float(inner.x + inner.w / 2), float(inner.y + inner.h / 2));
}
