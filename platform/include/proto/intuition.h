// intuition.library: monitors, screens, windows and their messages, menus, pointers and requesters. Any thread.
//
// The user works at the same time: what a field says may change between two looks at it.
#pragma once
#include <atomic>
#include <proto/exec.h>
#include <proto/graphics.h>
#include <proto/tags.h>

inline namespace morphos {

// What GetAttr, SetAttrsA and DoMethod take: windows, screens, messages, monitors, modes, pointers.
struct Object {
  enum Kind : uint8_t { kWindow, kScreen, kMessage, kMonitor, kMode, kPointer };
  const Kind kind;
};

// Screens

enum : uint16_t { SHOWTITLE = 0x0010 };

struct Screen : Object {
  std::atomic<int16_t> Width, Height;
  std::atomic<int16_t> MouseX, MouseY;
  int16_t BarHeight;  // the title bar is a row higher
  std::atomic<uint16_t> Flags;
  struct ViewPort ViewPort;
  struct RastPort RastPort;
  const char *Title;
};
enum : uint32_t {
  SA_Width = 0x80000023,
  SA_Height = 0x80000024,
  SA_Depth = 0x80000025,
  SA_Title = 0x80000028,
  SA_ErrorCode = 0x8000002A,  // leads to an int32_t
  SA_DisplayID = 0x80000032,
  SA_ShowTitle = 0x80000036,
  SA_Quiet = 0x80000038,
  SA_Monitor = 0x80000087,      // the monitor object
  SA_StopBlanker = 0x80000099,  // 1 keeps the screen blanker away, 0 allows it
  SA_Hardware3D = 0x8000009F,
  SA_AdaptSize = 0x800000A0,
};
enum : int32_t {
  OSERR_NOMONITOR = 1,
  OSERR_NOCHIPS,
  OSERR_NOMEM,
  OSERR_NOCHIPMEM,
  OSERR_PUBNOTUNIQUE,
  OSERR_UNKNOWNMODE,
  OSERR_TOODEEP,
  OSERR_ATTACHFAIL,
};

struct PubScreenNode : ExecNode {
  const char *name;
};

struct DrawInfo;
enum : uint32_t { SI_ScreenTitlebarHeight = 0x08000008 };

// Windows

enum : uint32_t {
  WFLG_SIZEGADGET = 0x1,
  WFLG_DRAGBAR = 0x2,
  WFLG_DEPTHGADGET = 0x4,
  WFLG_CLOSEGADGET = 0x8,
  WFLG_SIZEBRIGHT = 0x10,
  WFLG_SIZEBBOTTOM = 0x20,
  WFLG_SIMPLE_REFRESH = 0x40,
  WFLG_BACKDROP = 0x100,  // stays behind the others
  WFLG_REPORTMOUSE = 0x200,
  WFLG_BORDERLESS = 0x800,
  WFLG_ACTIVATE = 0x1000,
  WFLG_WINDOWACTIVE = 0x2000,
  WFLG_RMBTRAP = 0x10000,  // may be changed in Flags: the menu button goes to the program
};
enum : uint32_t {
  IDCMP_NEWSIZE = 0x2,
  IDCMP_REFRESHWINDOW = 0x4,
  IDCMP_MOUSEBUTTONS = 0x8,
  IDCMP_MOUSEMOVE = 0x10,
  IDCMP_GADGETUP = 0x40,
  IDCMP_MENUPICK = 0x100,
  IDCMP_CLOSEWINDOW = 0x200,
  IDCMP_RAWKEY = 0x400,
  IDCMP_ACTIVEWINDOW = 0x40000,
  IDCMP_INACTIVEWINDOW = 0x80000,
  IDCMP_DELTAMOVE = 0x100000,  // a MOUSEMOVE tells the way that the mouse went, also beyond the screen's edge
  IDCMP_CHANGEWINDOW = 0x2000000,
};

struct Window : Object {
  std::atomic<int16_t> LeftEdge, TopEdge, Width, Height;  // with the borders
  int8_t BorderLeft, BorderTop, BorderRight, BorderBottom;
  std::atomic<int16_t> MouseX, MouseY;  // from the outer left top
  std::atomic<uint32_t> Flags;
  std::atomic<uint32_t> IDCMPFlags;
  MsgPort *UserPort;
  std::atomic<void *> UserData;  // the program's
  Screen *screen;
  RastPort *RPort;
  const char *Title;  // null or -1: none
};
enum : uint32_t {
  WA_Left = 0x80000064,
  WA_Top = 0x80000065,
  WA_IDCMP = 0x8000006A,
  WA_Flags = 0x8000006B,
  WA_Title = 0x8000006E,
  WA_ScreenTitle = 0x8000006F,
  WA_CustomScreen = 0x80000070,
  WA_InnerWidth = 0x80000076,
  WA_InnerHeight = 0x80000077,
  WA_PubScreenName = 0x80000078,
  WA_PubScreen = 0x80000079,  // null: the default one
  WA_GimmeZeroZero = 0x80000090,
  WA_Pointer = 0x80000097,  // an object of the pointerclass
  WA_ExtraTitlebarGadgets = 0x800000FA,
  WA_UserPort = 0x80000105,  // the program's own port, shared by windows; it is not deleted with them
  WA_PointerType = 0x80000107,
  WA_StayTop = 0x80000108,
  WA_Opaqueness = 0x8000010B,  // 0 transparent .. 0xFFFFFFFF
};
enum : intptr_t { ETG_ICONIFY = 0x01, ETG_JUMP = 0x20 };  // of WA_ExtraTitlebarGadgets; ETG_JUMP: the next display
enum : intptr_t { POINTERTYPE_NORMAL = 0, POINTERTYPE_INVISIBLE = 2 };
// DoMethod on a window: all mouse events come to it, wherever the pointer is.
enum : uint32_t { WM_ObtainEvents = 0x80000065, WM_ReleaseEvents = 0x80000066 };

struct Gadget {
  uint16_t GadgetID;
};
enum : uint16_t { ETI_Iconify = 0xFFD0, ETI_Jump = 0xFFD5 };

struct IntuiMessage : Message, Object {
  uint32_t Class;      // IDCMP_...
  uint16_t Code;       // key, button or menu item
  uint16_t Qualifier;  // IEQUALIFIER_...
  void *IAddress;      // with GADGETUP the Gadget
  int16_t MouseX, MouseY;
  uint32_t Seconds, Micros;
  Window *IDCMPWindow;
};
enum : uint32_t { IMSGA_UCS4 = 0x8006000D };  // the character of a RAWKEY, 0 for none
enum : uint16_t { SELECTDOWN = 0x68, MENUDOWN, MIDDLEDOWN, SELECTUP = 0xE8, MENUUP, MIDDLEUP };

// Menus. gadtools.library makes them.

enum : uint16_t {
  CHECKIT = 0x1,
  MENUTOGGLE = 0x8,
  ITEMENABLED = 0x10,
  CHECKED = 0x100,  // changes while the user works
};
struct MenuItem {
  MenuItem *NextItem;
  std::atomic<uint16_t> Flags;
  int32_t MutualExclude;
  const char *Label;  // null: a line between items
  char Command;       // the letter that picks it with the right command key, or 0
  MenuItem *SubItem;
  void *UserData;
};
struct Menu {
  Menu *NextMenu;
  const char *MenuName;
  MenuItem *FirstItem;
};
enum : uint16_t { MENUNULL = 0xFFFF };  // the menu was left without a choice

// Pointers: NewObjectA(nullptr, "pointerclass", tags).
enum : uint32_t {
  POINTERA_BitMap = 0x80039001,  // stays the program's; must outlive the object
  POINTERA_XOffset,              // minus the hot spot
  POINTERA_YOffset,
  POINTERA_WordWidth,
  POINTERA_XResolution,
  POINTERA_YResolution,
};
enum : intptr_t { POINTERXRESN_SCREENRES = 4, POINTERYRESN_SCREENRESASPECT = 5 };

// Monitors and their modes
enum : uint32_t { MA_MonitorName = 0x80000001 };  // const char *
enum : uint32_t { MM_Query3DSupport = 0x402 };    // (pixel format, uint32_t *result)
enum : uint32_t { MSQ3D_HARDWARE = 3 };
enum : uint32_t { DMA_ModeID = 0x80000001, DMA_PixelFormat = 0x80000007 };

// For es_Flags: the buttons that Return and Escape press, counted from the left, from 1 on. 0 leaves it to the system:
// Return the leftmost, Escape the rightmost.
constexpr uint32_t EasyRequestKeys(int enter, int escape) {
  return (enter < 0x100 ? uint32_t(enter) : 0) | (escape < 0x100 ? uint32_t(escape) : 0) << 8;
}

struct EasyStruct {
  uint32_t es_StructSize = sizeof(EasyStruct), es_Flags = 0;
  const char *es_Title = nullptr;
  const char *es_TextFormat = nullptr;    // with %s, %ld, %lu, %lx, %c, %%
  const char *es_GadgetFormat = nullptr;  // buttons, separated by |
};

#pragma GCC visibility push(default)

Screen *LockPubScreen(const char *name);                 // null: the default one. Null when there is none
void UnlockPubScreen(const char *name, Screen *screen);  // the name only counts without a screen
ExecList *LockPubScreenList();                           // of PubScreenNode; null when there are none
void UnlockPubScreenList();                              // keep the list locked for a moment only
Screen *OpenScreenTagList(const void *, const TagItem *tags);
bool CloseScreen(Screen *screen);  // false, and it stays, while it has windows
void ScreenToFront(Screen *screen);
DrawInfo *GetScreenDrawInfo(Screen *screen);
void FreeScreenDrawInfo(Screen *screen, DrawInfo *info);
uintptr_t GetSkinInfoAttrA(DrawInfo *info, uint32_t attribute, const TagItem *tags);

// Null-terminated, to be released afterwards; null without memory.
Object **GetMonitorList(const TagItem *tags);
void FreeMonitorList(Object **monitors);
Object **GetDisplayModeList(Object *monitor, const TagItem *tags);
void FreeDisplayModeList(Object **modes);

Window *OpenWindowTagList(const void *, const TagItem *tags);  // may be granted another size than asked
void CloseWindow(Window *window);                              // its messages vanish from its port
bool ModifyIDCMP(Window *window, uint32_t flags);  // makes or deletes the port, unless it is the program's own
void SetWindowTitles(Window *window, const char *title, const char *screen_title);  // keeps the pointers; -1: no change
bool WindowLimits(Window *window, int min_width, int min_height, int max_width,
                  int max_height);  // 0 keeps, -1 no limit
void WindowToFront(Window *window);
void ActivateWindow(Window *window);  // soon: a message tells
void BeginRefresh(Window *window);
void EndRefresh(Window *window, bool complete);

bool SetMenuStrip(Window *window, Menu *menu);
void ClearMenuStrip(Window *window);
MenuItem *ItemAddress(Menu *menu, uint16_t code);  // null when there is none

void SetWindowPointerA(Window *window, const TagItem *tags);  // WA_Pointer or WA_PointerType
void ClearPointer(Window *window);

Object *NewObjectA(void *, const char *class_name, const TagItem *tags);
void DisposeObject(Object *object);
uint32_t GetAttr(uint32_t attribute, const Object *object, uintptr_t *storage);  // 0, and no change, when unknown
uintptr_t SetAttrsA(Object *object, const TagItem *tags);       // 0, or not all of it could be set. Boxes follow later
uintptr_t DoMethodA(Object *object, const uintptr_t *message);  // the method, then its arguments

// Waits for the user's answer: 1.. from the left, 0 for the rightmost button. The window may be null.
int32_t EasyRequestArgs(Window *window, const EasyStruct *request, uint32_t *idcmp, const uintptr_t *arguments);

#pragma GCC visibility pop

template <class... Arguments>
uintptr_t DoMethod(Object *object, uint32_t method, Arguments... arguments) {
  const uintptr_t message[] = {method, uintptr_t(arguments)...};
  return DoMethodA(object, message);
}

}  // namespace morphos
