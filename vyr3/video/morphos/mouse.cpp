// Cursors, and what the mouse core asks of the real pointer. The thread that started video.
#include <proto/cybergraphics.h>
#include <proto/dos.h>
#include <vyr3/format.h>
#include <vyr3/hints.h>
#include <vyr3/iostream.h>

#include <algorithm>
#include <iterator>

#include "base/numbers.h"
#include "base/owner.h"
#include "morphos_p.h"

static MOS_VideoData *FindDriver() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device ? DriverData(device) : nullptr;
}

// Cursors.

static VYR_CursorData *DataOf(const VYR_Cursor *cursor) { return static_cast<VYR_CursorData *>(cursor->driver_data); }

static void MOS_FreeCursor(VYR_Cursor *cursor) {
  MOS_VideoData *driver = FindDriver();
  VYR_CursorData *data = DataOf(cursor);
  if (driver && driver->shown_cursor == cursor) driver->shown_cursor = nullptr;
  if (data && data->pointer) {
    if (driver) {  // no window may still show it
      ForEachWindow([driver](VYR_Window *window) { MOS_ReleasePointerWindow(driver, SystemWindow(window)); });
    }
    DisposeObject(data->pointer);
  }
  if (data) FreeBitMap(data->bitmap);
  VYR_FreeMemory(data);
  VYR_FreeMemory(cursor);
}

using OwnedCursor = Owner<VYR_Cursor, MOS_FreeCursor>;

static VYR_Cursor *MOS_CreateCursorInternal(int type) {
  OwnedCursor cursor(AllocateRecord<VYR_Cursor>());
  if (!cursor) return MOS_TRACE("error cursor"), nullptr;
  auto *data = AllocateRecord<VYR_CursorData>();
  if (!data) return MOS_TRACE("error VYR_CursorData"), nullptr;
  data->type = type;
  cursor->driver_data = data;
  return cursor.Take();
}

static BitMap *CopyToBitMap(VYR_Surface *surface) {
  const uint32_t width = (uint32_t(surface->w) + 15) & ~15u;
  BitMap *bitmap = AllocBitMap(width, uint32_t(surface->h), 32,
                               PIXFMT_ARGB32 << 24 | BMF_SPECIALFMT | BMF_MINPLANES | BMF_CLEAR, nullptr);
  if (!bitmap) return MOS_TRACE("AllocBitMap failed!"), nullptr;
  RastPort port;
  InitRastPort(&port);
  port.BitMap = bitmap;
  bool locked = VYR_LockSurface(surface);
  WritePixelArray(surface->pixels, 0, 0, uint16_t(surface->pitch), &port, 0, 0, uint16_t(surface->w),
                  uint16_t(surface->h), RECTFMT_ARGB);
  if (locked) VYR_UnlockSurface(surface);
  return bitmap;
}

static VYR_Cursor *MOS_CreateCursor(VYR_Surface *surface, int hot_x, int hot_y) {
  OwnedCursor cursor(MOS_CreateCursorInternal(POINTERTYPE_NORMAL));
  if (!cursor) return MOS_TRACE("cursor NULL"), nullptr;
  VYR_CursorData *data = DataOf(cursor.Get());
  data->bitmap = CopyToBitMap(surface);
  if (data->bitmap) {
    const TagItem tags[] = {Tag(POINTERA_BitMap, data->bitmap),
                            Tag(POINTERA_XOffset, -hot_x),
                            Tag(POINTERA_YOffset, -hot_y),
                            Tag(POINTERA_WordWidth, data->bitmap->BytesPerRow / 2),
                            Tag(POINTERA_XResolution, POINTERXRESN_SCREENRES),
                            Tag(POINTERA_YResolution, POINTERYRESN_SCREENRESASPECT),
                            {TAG_DONE, 0}};
    data->pointer = NewObjectA(nullptr, "pointerclass", tags);
  }
  if (data->pointer) return cursor.Take();
  VYR_SetError("Couldn't create the pointer object");
  return nullptr;
}

static VYR_Cursor *MOS_CreateSystemCursor(VYR_SystemCursor id) {
  constexpr uint8_t kTypes[] = {0, 7, 1, 6, 4, 13, 12, 11, 10, 14, 9, 16, 13, 10, 12, 11, 13, 10, 12, 11};
  return MOS_CreateCursorInternal(size_t(id) < std::size(kTypes) ? kTypes[id] : 0);
}

static bool MOS_ShowCursor(VYR_Cursor *cursor) {
  MOS_VideoData *driver = FindDriver();
  if (!driver) return false;
  if (driver->shown_cursor == cursor) return true;
  driver->shown_cursor = cursor;
  MOS_ReleaseTrackedPointerWindow(driver);
  MOS_TrackPointer(driver, DriverData(VYR_GetMouseFocus()));
  return true;
}

// The pointer.

bool MOS_MovePointer(MOS_VideoData *driver, Screen *screen, float x, float y) {
  if (!driver || !driver->input_request) return false;
  IEPointerPixel place = {screen ? screen : driver->custom_screen, SaturateToInt<int16_t>(x),
                          SaturateToInt<int16_t>(y)};
  InputEvent event;
  event.event_class = IECLASS_NEWPOINTERPOS;
  event.subclass = IESUBCLASS_PIXEL;
  event.code = IECODE_NOBUTTON;
  event.address = &place;
  IOStdReq *request = driver->input_request;
  request->command = IND_WRITEEVENT;
  request->data = &event;
  request->length = sizeof event;
  DoIO(request);
  return true;
}

// The place counts from the desktop's corner, as those of windows do.
static bool MOS_WarpMouseGlobal(float x, float y) {
  const VYR_Point place = {SaturateToInt<int>(x), SaturateToInt<int>(y)};
  const MOS_DisplayData *display = DriverData(VYR_GetVideoDisplay(VYR_GetDisplayForPoint(&place)));
  if (!display) return MOS_MovePointer(FindDriver(), nullptr, x, y);
  const bool is_public = !display->custom_screen && *display->pubscreen_name;
  Screen *locked = is_public ? LockPubScreen(display->pubscreen_name) : nullptr;
  const bool moved = MOS_MovePointer(FindDriver(), locked ? locked : display->custom_screen, x - float(display->x), y);
  if (locked) UnlockPubScreen(nullptr, locked);
  return moved;
}

// No message comes when the pointer is there already, but the next step of the mouse counts from there.
static void KeepPosition(const Window *win) {
  VYR_Mouse *mouse = VYR_GetMouse();
  const float x = float(win->MouseX - win->BorderLeft), y = float(win->MouseY - win->BorderTop);
  if (x != mouse->x || y != mouse->y) return;  // a message of that waits
  mouse->last_x = x;
  mouse->last_y = y;
  mouse->has_position = true;
}

static bool MOS_WarpMouse(VYR_Window *window, float x, float y) {
  const Window *win = SystemWindow(window);
  const bool relative = VYR_MouseRelativeModeEnabled(), has_pointer = window == VYR_GetMouseFocus();
  if (win && !relative) {
    const VYR_Rect inner = InnerBox(win);
    const int former_x = win->MouseX, former_y = win->MouseY;
    MOS_MovePointer(FindDriver(), win->screen, float(inner.x) + x, float(inner.y) + y);
    if (has_pointer && win->MouseX == former_x && win->MouseY == former_y) KeepPosition(win);
  }
  if (relative || !has_pointer) VYR_SendMouseMotion(0, window, 0, relative, x, y);
  return true;
}

// Messages tell places or, in relative mode, steps. Those that wait were made in the other mode: their motion goes, and
// their buttons are where the pointer will be.
static void TranslateWaitingMessages(const MsgPort &port) {
  const VYR_Mouse *mouse = VYR_GetMouse();
  for (ExecNode *node = GetHead(&port.messages), *next; node; node = next) {
    next = GetSucc(node);
    auto *message = static_cast<IntuiMessage *>(node);
    message->MouseX = SaturateToInt<int16_t>(mouse->x + float(message->IDCMPWindow->BorderLeft));
    message->MouseY = SaturateToInt<int16_t>(mouse->y + float(message->IDCMPWindow->BorderTop));
    if (message->Class != IDCMP_MOUSEMOVE) continue;
    Remove(message);
    ReplyMsg(message);
  }
}

static bool MOS_SetRelativeMouseMode(bool enabled) {
  MOS_TRACE("enabled=%d", enabled);
  Forbid();  // no message comes meanwhile
  ForEachWindow([enabled](VYR_Window *window) {
    Window *win = SystemWindow(window);
    if (!win || window->flags & VYR_WINDOW_EXTERNAL) return;
    ModifyIDCMP(win, enabled ? win->IDCMPFlags | IDCMP_DELTAMOVE : win->IDCMPFlags & ~IDCMP_DELTAMOVE);
  });
  if (const MsgPort *port = MOS_GetUserPort()) TranslateWaitingMessages(*port);
  Permit();
  return true;
}

static bool MOS_CaptureMouse(VYR_Window *) { return true; }

static uint32_t MOS_GetGlobalMouseState(float *x, float *y) {
  const MOS_VideoData *driver = FindDriver();
  if (!driver) return 0;
  if (x) *x = driver->mouse_x;
  if (y) *y = driver->mouse_y;
  uint32_t buttons = 0;
  for (int i = 1; i < 5; ++i) buttons |= uint32_t(driver->buttons[i].down) << (i - 1);
  return buttons;
}

// Start and end.

static int MOS_GetDoubleClickTimeInMillis() {
  constexpr int kUsual = 500, kLongest = 60'000;
  size_t size;
  OwnedMemory<char> settings(static_cast<char *>(VYR_LoadFile("ENV:sys/mouse.conf", &size)));
  if (!settings) return kUsual;
  enum { kPointer, kEmulation, kSeconds, kMicroseconds, kRest, kCount };
  intptr_t words[kCount] = {};
  ReadArguments source = {settings.Get(), int32_t(std::min(size, size_t{INT32_MAX})), 0, nullptr};
  ReadArguments *arguments =
      ReadArgs("Pointer/K,RMBEmulationQualifier/K,DoubleClickS/N/K,DoubleClickM/N/K,/F", words, &source);
  if (!arguments) return kUsual;
  int64_t time = kUsual;
  auto number = [&words](int item) { return int64_t(*reinterpret_cast<const int32_t *>(words[item])); };
  if (words[kSeconds] && words[kMicroseconds]) time = number(kSeconds) * 1000 + number(kMicroseconds) / 1000;
  FreeArgs(arguments);
  return int(std::clamp<int64_t>(time, 0, kLongest));
}

void MOS_InitMouse() {
  MOS_TRACE_ENTRY();
  VYR_Mouse *mouse = VYR_GetMouse();
  mouse->create_cursor = MOS_CreateCursor;
  mouse->create_system_cursor = MOS_CreateSystemCursor;
  mouse->show_cursor = MOS_ShowCursor;
  mouse->free_cursor = MOS_FreeCursor;
  mouse->warp_mouse = MOS_WarpMouse;
  mouse->warp_mouse_global = MOS_WarpMouseGlobal;
  mouse->set_relative_mouse_mode = MOS_SetRelativeMouseMode;
  mouse->capture_mouse = MOS_CaptureMouse;
  mouse->get_global_mouse_state = MOS_GetGlobalMouseState;
  VYR_SetDefaultCursor(MOS_CreateCursorInternal(POINTERTYPE_NORMAL));
  int interval = MOS_GetDoubleClickTimeInMillis();
  MOS_TRACE("interval=%d", interval);
  char text[16];
  VYR_FormatString(text, sizeof text, "%d", interval);
  VYR_SetHint("VYR_MOUSE_DOUBLE_CLICK_TIME", text);
}

void MOS_QuitMouse() {
  MOS_TRACE_ENTRY();
  VYR_SetDefaultCursor(nullptr);
  VYR_GetMouse()->current_cursor = nullptr;
}
