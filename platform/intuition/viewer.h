// The seam between intuition and whoever shows its screens and brings it a real keyboard and mouse: the window on the
// user's desktop. Any thread. Plain types only, so that headers of a window system can be included beside it.
//
// The viewer keeps a picture of its own for each monitor, of the size that PictureSize tells. It registers with
// OnPictureChange, and when it was called, brings its picture up to date with UpdatePicture, which draws only what
// changed. The mouse pointer is part of the picture: hide the desktop's own.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

inline namespace morphos {

struct Area {
  int left, top, right, bottom;  // right and bottom are just outside

  bool IsEmpty() const { return left >= right || top >= bottom; }
  int Width() const { return right - left; }
  int Height() const { return bottom - top; }
};

// Showing

// Called on any thread when there is something new to see, and not again before the next UpdatePicture of that monitor.
// It must only wake the viewer, and call nothing of this layer. Null ends it.
void OnPictureChange(void (*changed)(void *data, int monitor), void *data);
struct MonitorSize {
  int width, height;            // what full screens get
  int room_width, room_height;  // for the viewer beside other things: the public screen's, until the user resizes it
};
// Asked once, when a program first looks at the desk, about the first monitor. False: unknown. Under intuition's locks,
// so it must call nothing of this layer.
void OnFirstLook(bool (*find_size)(MonitorSize *size));
// Called once, with the first window that a program opens. Under intuition's locks.
void OnFirstWindow(void (*opened)());
// The front screen's size; it changes when a program opens a screen of its own.
void PictureSize(int monitor, int *width, int *height);
// Draws what changed into pixels (0xFFRRGGBB, pitch in bytes) and returns where. With all, draws everything. When the
// size isn't that of PictureSize any more, draws nothing and returns false.
bool UpdatePicture(int monitor, uint32_t *pixels, size_t pitch, int width, int height, bool all,
                   std::vector<Area> *changed);

// Feeding. Raw keys are those of the system, with 0x80 when they go up; qualifiers follow from the keys.

void FeedKey(uint8_t raw_key, uint32_t character);  // its Unicode character on the user's keyboard, 0 for none
void FeedPointer(int monitor, int x, int y);        // in the picture
void FeedMotion(int x, int y);                      // the way that the mouse went, while the pointer is captured
void FeedButton(uint8_t code);                      // 0x68 left, 0x69 right, 0x6A middle; up with 0x80
void FeedWheel(int x, int y);                       // steps; y > 0: up
void FeedQualifiers(uint16_t qualifiers);           // those that hold already, when the viewer got the focus
void ReleaseKeys();                                 // the viewer lost the focus: all keys and buttons go up
void SetUserPresent(bool present);                  // false: works with another program, so no window is active
// The user resized the viewer. Nothing changes while a program relies on the size.
void ResizeMonitor(int monitor, int width, int height);
// The user closed the viewer: questions are cancelled, and who has a window gets CTRL-C. False when nobody has looked
// at the last one yet.
bool SwitchOff();
void LoseUser();  // within a Change: questions fail from now on

uint16_t Qualifiers();  // IEQUALIFIER_..., held down now

// A program hid the pointer and reads the mouse's way: keep the desktop's pointer inside and use FeedMotion.
bool IsPointerCaptured();
// A program keeps the pointer in its window: keep the desktop's in this part of the picture.
bool FindPointerCage(int monitor, Area *cage);
// Where programs moved the pointer by themselves; false when they didn't since the last call. The desktop's should
// follow.
bool TakeWarp(int monitor, int *x, int *y);

// A program wants to show something to the user, who works with another one. False when none did since the last call.
bool TakeCall();

}  // namespace morphos
