// The part of the desktop's window system that the viewer uses, found at run time: neither building nor running needs
// its packages. Records lie in memory as its libraries expect them.
#pragma once

inline namespace morphos {
namespace x11 {

struct Display;
struct Visual;
struct Context;
using Id = unsigned long;  // windows, atoms, pointers, symbols of keys

struct Image {
  int width, height, x_offset, format;
  char *data;
  int byte_order, unit, bit_order, pad, depth, pitch, bits_per_pixel;
  unsigned long red_mask, green_mask, blue_mask;  // more follows
};
struct WindowSettings {
  Id back_picture;
  unsigned long back_color;
  Id border_picture;
  unsigned long border_color;
  int bit_gravity;  // more follows
};
struct WindowFacts {
  int x, y, width, height, border, depth;
  Visual *visual;
  Id root;
  int kind, bit_gravity, window_gravity, backing;
  unsigned long backing_planes, backing_pixel;
  int saves_under;
  Id colors;
  int has_colors, map_state;
  long all_events;  // that anyone wants to hear of
  long own_events, kept_events;
  int is_unmanaged;
  void *screen;
};
enum : unsigned long { kSetBitGravity = 0x10 };
enum : int { kLeftTop = 1 };  // WindowSettings::bit_gravity
struct SharedMemory {
  Id segment;
  int number;
  char *address;
  int read_only;
};

enum EventType : int {
  kKeyPress = 2,
  kKeyRelease,
  kButtonPress,
  kButtonRelease,
  kMotion,
  kEnter,
  kFocusIn = 9,
  kFocusOut,
  kKeys,
  kExpose = 12,
  kDestroy = 17,
  kConfigure = 22,
  kPropertyChange = 28,
  kSelectionLost,
  kSelectionRequest,
  kAnswer,
  kClientMessage = 33,
  kMapping,
};
struct EventHead {
  int type;
  unsigned long serial;
  int sent;
  Display *display;
  Id window;
};
struct InputEvent : EventHead {  // keys, buttons, the pointer; kEnter: up to root_y
  Id root, child;
  unsigned long time;
  int x, y, root_x, root_y;
  unsigned state;
  unsigned detail;  // key or button
  int same_screen;
};
struct AreaEvent : EventHead {  // kExpose
  int x, y, width, height, count;
};
struct BoxEvent : EventHead {  // kConfigure
  Id changed;
  int x, y, width, height;
};
struct AnswerEvent : EventHead {  // what another program was asked for is in a property of the window; 0: refused
  Id selection, target, property;
  unsigned long time;
};
struct RequestEvent : EventHead {  // another program wants what this one offers; window: the offer's
  Id requestor, selection, target, property;
  unsigned long time;
};
struct LossEvent : EventHead {  // another program offers something now
  Id selection;
  unsigned long time;
};
struct OwnerEvent : EventHead {  // somebody offers something now, perhaps again; owner 0: nobody
  int kind;
  Id owner, selection;
  unsigned long time, since;
};
struct PropertyEvent : EventHead {
  Id subject;
  unsigned long time;
  int state;  // 1: deleted
};
struct MessageEvent : EventHead {
  Id subject;
  int format;
  long words[5];
};
struct FocusEvent : EventHead {
  int mode, detail;
};
struct KeysEvent : EventHead {  // follows kFocusIn and kEnter: a bit for each key that is down
  unsigned char keys[32];
};
enum : int { kGrabMode = 1, kUngrabMode = 2 };  // FocusEvent::mode: somebody has the keyboard for a moment, or had it
union Event {
  EventHead head;
  InputEvent input;
  AreaEvent area;
  BoxEvent box;
  AnswerEvent answer;
  RequestEvent request;
  LossEvent loss;
  OwnerEvent owner;
  PropertyEvent property;
  MessageEvent message;
  FocusEvent focus;
  KeysEvent keys;
  long space[24];
};
struct Monitor {
  Id name;
  int is_primary, is_automatic, output_count, x, y, width, height;
  int width_mm, height_mm;
  Id *outputs;
};
struct ErrorEvent {
  int type;
  Display *display;  // more follows
};

enum : unsigned { kShift = 1, kLock = 2, kControl = 4, kAlt = 8, kGroups = 0x6000 };  // InputEvent::state
enum : long {                                                                         // what a window wants to hear of
  kKeyEvents = 0x3,
  kButtonEvents = 0xC,
  kEnterEvents = 0x10,
  kMotionEvents = 0x40,
  kKeysEvents = 0x4000,
  kExposeEvents = 0x8000,
  kBoxEvents = 0x20000,
  kFocusEvents = 0x200000,
  kPropertyEvents = 0x400000,
  kManagerEvents = 0x100000,  // only one may have them on the whole desktop
  kWindowManager = 0x180000,  // for SendEvent: who manages the windows
};
enum : int { kPixels = 2 };  // Image::format

using ErrorHandler = int (*)(Display *, ErrorEvent *);
using LossHandler = int (*)(Display *);  // must not return

// The functions of the same names after an X; those of the last four groups may be null.
struct Library {
  int (*InitThreads)();
  Display *(*OpenDisplay)(const char *);
  int (*ConnectionNumber)(Display *);
  int (*Pending)(Display *);
  int (*NextEvent)(Display *, Event *);
  int (*Flush)(Display *);
  unsigned long (*NextRequest)(Display *);
  int (*Sync)(Display *, int);
  int (*Free)(void *);
  ErrorHandler (*SetErrorHandler)(ErrorHandler);
  LossHandler (*SetIOErrorHandler)(LossHandler);

  int (*DefaultScreen)(Display *);
  int (*DefaultDepth)(Display *, int);
  int (*DisplayWidth)(Display *, int);
  int (*DisplayHeight)(Display *, int);
  int (*ImageByteOrder)(Display *);
  Visual *(*DefaultVisual)(Display *, int);
  Context *(*DefaultGC)(Display *, int);
  Id (*DefaultRootWindow)(Display *);

  Id (*CreateSimpleWindow)(Display *, Id, int, int, unsigned, unsigned, unsigned, Id, Id);
  int (*SelectInput)(Display *, Id, long);
  int (*MapRaised)(Display *, Id);
  int (*DestroyWindow)(Display *, Id);
  int (*MoveResizeWindow)(Display *, Id, int, int, unsigned, unsigned);
  int (*GetWindowAttributes)(Display *, Id, WindowFacts *);
  int (*ChangeWindowAttributes)(Display *, Id, unsigned long, WindowSettings *);
  Id (*InternAtom)(Display *, const char *, int);
  int (*SetWMProtocols)(Display *, Id, Id *, int);
  int (*ChangeProperty)(Display *, Id, Id, Id, int, int, const unsigned char *, int);
  int (*GetWindowProperty)(Display *, Id, Id, long, long, int, Id, Id *, int *, unsigned long *, unsigned long *,
                           unsigned char **);
  int (*ConvertSelection)(Display *, Id, Id, Id, Id, unsigned long);
  int (*SetSelectionOwner)(Display *, Id, Id, unsigned long);
  Id (*GetSelectionOwner)(Display *, Id);
  int (*SendEvent)(Display *, Id, int, long, Event *);
  int (*TranslateCoordinates)(Display *, Id, Id, int, int, int *, int *, Id *);

  Id (*CreateBitmapFromData)(Display *, Id, const char *, unsigned, unsigned);
  Id (*CreatePixmapCursor)(Display *, Id, Id, void *, void *, unsigned, unsigned);
  int (*DefineCursor)(Display *, Id, Id);
  int (*WarpPointer)(Display *, Id, Id, int, int, unsigned, unsigned, int, int);
  int (*GrabPointer)(Display *, Id, int, unsigned, int, int, Id, Id, unsigned long);
  int (*UngrabPointer)(Display *, unsigned long);
  int (*QueryPointer)(Display *, Id, Id *, Id *, int *, int *, int *, int *, unsigned *);

  int (*LookupString)(InputEvent *, char *, int, Id *, void *);
  int (*RefreshKeyboardMapping)(Event *);
  int (*kbSetDetectableAutoRepeat)(Display *, int, int *);
  int (*kbLookupKeySym)(Display *, unsigned char, unsigned, unsigned *, Id *);

  Image *(*CreateImage)(Display *, Visual *, unsigned, int, int, char *, unsigned, unsigned, int, int);
  int (*PutImage)(Display *, Id, Context *, Image *, int, int, int, int, unsigned, unsigned);

  // Monitors: both or none of them.
  Monitor *(*RRGetMonitors)(Display *, Id, int, int *);
  void (*RRFreeMonitors)(Monitor *);

  // The screen saver: both or none of them.
  int (*ScreenSaverQueryExtension)(Display *, int *first_event, int *first_error);
  void (*ScreenSaverSuspend)(Display *, int);

  // Who owns a selection: both or none of them.
  int (*FixesQueryExtension)(Display *, int *first_event, int *first_error);
  void (*FixesSelectSelectionInput)(Display *, Id window, Id selection, unsigned long changes);

  // Pictures in shared memory: all or none of them.
  int (*ShmQueryExtension)(Display *);
  int (*ShmGetEventBase)(Display *);
  Image *(*ShmCreateImage)(Display *, Visual *, unsigned, int, char *, SharedMemory *, unsigned, unsigned);
  int (*ShmAttach)(Display *, SharedMemory *);
  int (*ShmDetach)(Display *, SharedMemory *);
  int (*ShmPutImage)(Display *, Id, Context *, Image *, int, int, int, int, unsigned, unsigned, int);
};

bool Load(Library *library);  // false: this machine has none

// Opens the user's desktop; null when there is none. Its errors no longer end the program, but are counted. When it is
// lost, calls that once, on a thread that then sleeps for ever.
Display *Connect(const Library *library, void (*lost)());
int CountErrors();

}  // namespace x11
}  // namespace morphos
