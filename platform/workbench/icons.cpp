// Each icon is a small window at the bottom of the Workbench screen, and one task waits for clicks on them.
#include "platform/workbench/icons.h"

#include <proto/intuition.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <vector>

#include "platform/intuition/intuition_p.h"

inline namespace morphos {
namespace {
constexpr int kWidth = 84, kHeight = 56, kGap = 6;
constexpr uint64_t kDoubleClick = 500'000;  // microseconds

// All under Forbid.
MsgPort *clicks;                            // of all icons; its task runs as long as the program
pid_t clicks_process;                       // where it runs: others that this one becomes by fork have no such task
auto &places = *new std::vector<Window *>;  // from the left; null: free

void WaitForClicks(std::atomic<MsgPort *> *ready) {
  MsgPort *port = CreateMsgPort();
  FindTask(nullptr)->name = "Workbench";
  *ready = port;
  ready->notify_one();
  const Window *last = nullptr;
  uint64_t last_time = 0;
  for (;;) {
    WaitPort(port);
    while (auto *message = static_cast<IntuiMessage *>(GetMsg(port))) {
      const Window *window = message->IDCMPWindow;
      bool pressed = message->Class == IDCMP_MOUSEBUTTONS && message->Code == SELECTDOWN;
      uint64_t time = message->Seconds * uint64_t{1'000'000} + message->Micros;
      ReplyMsg(message);
      if (!pressed) continue;
      bool twice = window == last && time - last_time < kDoubleClick;
      last = twice ? nullptr : window;
      last_time = time;
      if (twice) UseIcon(window);
    }
  }
}

MsgPort *Clicks() {
  if (clicks_process == getpid()) return clicks;
  std::atomic<MsgPort *> ready = nullptr;
  if (!StartThread([&] { WaitForClicks(&ready); })) return nullptr;
  ready.wait(nullptr);
  clicks_process = getpid();
  return clicks = ready;
}

void Draw(Window *window, std::string_view text) {
  BitMap *bitmap = AllocBitMap(kWidth, kHeight, 32, BMF_CLEAR, nullptr);
  if (!bitmap) return;
  constexpr uint32_t kPaper = 0xFFB8B8B8, kLight = 0xFFFFFFFF, kDark = 0xFF505050, kTitle = 0xFF6688BB,
                     kInk = 0xFF000000;
  constexpr Area kPicture = {26, 6, 58, 32};  // a little window
  {
    std::lock_guard guard(pixels_lock);
    Canvas canvas = {bitmap, {0, 0, kWidth, kHeight}};
    FillArea(canvas, canvas.clip, kPaper);
    DrawFrame(canvas, canvas.clip, kLight, kDark);
    FillArea(canvas, kPicture, kLight);
    FillArea(canvas, {kPicture.left, kPicture.top, kPicture.right, kPicture.top + 7}, kTitle);
    DrawFrame(canvas, kPicture, kDark, kDark);
    std::string label = ShortenString(text, kWidth - 8);
    DrawString(canvas, (kWidth - StringWidth(label)) / 2, kHeight - kTextHeight - 4, label, kInk);
  }
  BltBitMapRastPort(bitmap, 0, 0, window->RPort, 0, 0, kWidth, kHeight, 0xC0);
  FreeBitMap(bitmap);
}
}  // namespace

Window *ShowIcon(const char *text) {
  Screen *screen = LockPubScreen(nullptr);
  if (!screen) return nullptr;
  Forbid();
  MsgPort *port = Clicks();
  if (!port) return Permit(), UnlockPubScreen(nullptr, screen), nullptr;
  auto place = std::find(places.begin(), places.end(), nullptr);
  if (place == places.end()) place = places.insert(place, nullptr);
  auto column = int(place - places.begin());
  const TagItem tags[] = {
      {WA_Left, kGap + column * (kWidth + kGap)},
      {WA_Top, screen->Height - kHeight - kGap},
      {WA_InnerWidth, kWidth},
      {WA_InnerHeight, kHeight},
      {WA_Flags, WFLG_BORDERLESS | WFLG_BACKDROP | WFLG_RMBTRAP | WFLG_SIMPLE_REFRESH},
      {WA_PubScreen, reinterpret_cast<intptr_t>(screen)},
      {WA_UserPort, reinterpret_cast<intptr_t>(port)},
      {WA_IDCMP, IDCMP_MOUSEBUTTONS},
      {TAG_DONE, 0},
  };
  Window *window = *place = OpenWindowTagList(nullptr, tags);
  if (window) Draw(window, text);
  Permit();
  UnlockPubScreen(nullptr, screen);
  return window;
}

void HideIcon(Window *picture) {
  if (!picture) return;
  Forbid();
  std::replace(places.begin(), places.end(), picture, static_cast<Window *>(nullptr));
  CloseWindow(picture);
  Permit();
}
}  // namespace morphos
