// Questions to the user. Any task may ask; it waits for the answer while the user goes on working.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "platform/intuition/intuition_p.h"

inline namespace morphos {

struct Requester {
  ShownRequester shown;
  std::vector<Area> places;  // of the buttons, in the window
  std::atomic<uint32_t> answer;
};

namespace {
constexpr int kLine = 14, kMargin = 16, kButtonHeight = 20;
constexpr uint32_t kPaper = 0xFFE6E9EC, kInk = 0xFF20262C, kLight = 0xFFFFFFFF, kDark = 0xFF7C868F;
constexpr uint32_t kNoAnswer = UINT32_MAX;

// Under Forbid.
struct Handler {
  int (*function)(void *data, const ShownRequester &requester) = nullptr;
  void *data = nullptr;
};
constinit Handler handler;
auto &waiting = *new std::vector<Requester *>;

std::vector<std::string> Split(std::string_view text, char at) {
  std::vector<std::string> parts;
  for (size_t start = 0; start <= text.size();) {
    size_t end = std::min(text.find(at, start), text.size());
    parts.emplace_back(text.substr(start, end - start));
    start = end + 1;
  }
  return parts;
}

int NumberOf(const Requester *requester, size_t place) { return int((place + 1) % requester->places.size()); }

// Places the buttons side by side; returns how wide the window must be inside.
int PlaceButtons(Requester *requester, int top) {
  int x = kMargin;
  for (const std::string &button : requester->shown.buttons) {
    int width = std::max(StringWidth(button) + 24, 64);
    requester->places.push_back({x, top, x + width, top + kButtonHeight});
    x += width + kMargin;
  }
  return x;
}

void Draw(const Requester *requester, WindowRecord *window, const std::vector<std::string> &lines) {
  Area inner = window->Inner();
  Canvas canvas = {window->port.BitMap, inner};
  FillArea(canvas, inner, kPaper);
  int y = inner.top + kMargin;
  for (const std::string &line : lines) DrawString(canvas, inner.left + kMargin, y, line, kInk), y += kLine;
  for (size_t i = 0; i < requester->places.size(); ++i) {
    const Area &place = requester->places[i];
    const std::string &text = requester->shown.buttons[i];
    DrawFrame(canvas, place, kLight, kDark);
    DrawString(canvas, (place.left + place.right - StringWidth(text)) / 2, place.top + 6, text, kInk);
  }
  Damage(window->home, window->Box());
}

// Within a Change. Null when there is no screen or memory; the question can be answered all the same.
WindowRecord *Show(Requester *requester, ScreenRecord *screen) {
  std::vector<std::string> lines = Split(requester->shown.text, '\n');
  int height = 2 * kMargin + int(lines.size()) * kLine;
  int width = PlaceButtons(requester, height);
  for (const std::string &line : lines) width = std::max(width, StringWidth(line) + 2 * kMargin);
  height += kButtonHeight + kMargin;
  if (!screen) return nullptr;
  int x = std::max((screen->Width - width) / 2, 0), y = std::max((screen->Height - height) / 2, 0);
  WindowRecord *window = AddWindow({.screen = screen,
                                    .inner = {x, y, x + width, y + height},
                                    .flags = WFLG_DRAGBAR | WFLG_DEPTHGADGET,
                                    .title = requester->shown.title.c_str(),
                                    .on_top = true});
  if (!window) return nullptr;
  for (Area &place : requester->places) place = Move(place, window->BorderLeft, window->BorderTop);
  window->requester = requester;
  Draw(requester, window, lines);
  Activate(window);
  return window;
}

ScreenRecord *ScreenFor(Window *window) {
  if (window) return Record(window)->home;
  const auto &screens = MonitorNumber(0)->screens;
  return screens.empty() ? nullptr : screens.front();
}

void Answer(Requester *requester, int button) {
  requester->answer = uint32_t(button);
  WakeSleepers(&requester->answer);
}

// Nobody can answer. At least the terminal tells what it was.
void Cancel(Requester *requester) {
  fprintf(stderr, "%s: %s\n", requester->shown.title.c_str(), requester->shown.text.c_str());
  Answer(requester, 0);
}
}  // namespace

bool ClickRequester(WindowRecord *window, int x, int y) {
  Requester *requester = window->requester;
  if (!requester || y < window->BorderTop) return false;
  for (size_t i = 0; i < requester->places.size(); ++i) {
    const Area &place = requester->places[i];
    if (x >= place.left && x < place.right && y >= place.top && y < place.bottom)
      Answer(requester, NumberOf(requester, i));
  }
  return true;
}

bool TypeIntoRequester(WindowRecord *window, uint8_t key) {
  constexpr uint8_t kEnter = 0x43, kReturn = 0x44, kEscape = 0x45;
  Requester *requester = window->requester;
  if (!requester) return false;
  if (key == kEnter || key == kReturn) Answer(requester, NumberOf(requester, 0));
  if (key == kEscape) Answer(requester, 0);
  return true;
}

int ShowRequester(Window *parent, const std::string &title, const std::string &text,
                  const std::vector<std::string> &buttons) {
  Requester requester = {{title, text, buttons}, {}, kNoAnswer};
  if (buttons.empty()) requester.shown.buttons = {"OK"};
  WindowRecord *window;
  Handler asked;
  bool seen;
  {
    Change change;
    window = Show(&requester, ScreenFor(parent));
    waiting.push_back(&requester);
    asked = handler;
    seen = asked.function || IsPictureShown();
  }
  int answer = asked.function ? asked.function(asked.data, requester.shown) : -1;
  if (answer >= 0) requester.answer = uint32_t(answer);
  if (!seen) Cancel(&requester);
  {
    LetOthersIn others;
    while (requester.answer == kNoAnswer) SleepOn(&requester.answer, kNoAnswer);
  }
  Change change;
  std::erase(waiting, &requester);
  if (window) RemoveWindow(window);
  return int(requester.answer);
}

void OnRequester(int (*function)(void *data, const ShownRequester &requester), void *data) {
  Change change;
  handler = {function, data};
}

void CancelRequesters() {
  for (Requester *requester : waiting)
    if (requester->answer == kNoAnswer) Cancel(requester);
}

std::vector<std::string> SplitButtons(const char *buttons) { return Split(buttons ? buttons : "OK", '|'); }

std::string FormatText(const char *format, const uintptr_t *arguments) {
  std::string text;
  for (const char *at = format ? format : ""; *at; ++at) {
    if (*at != '%' || !at[1]) {
      text += *at;
      continue;
    }
    std::string directive = "%";
    for (++at; *at && strchr("-+ #0123456789.", *at); ++at) directive += *at;
    while (*at == 'l' || *at == 'h') ++at;
    char number[64] = "";
    switch (*at) {
      case '%':
        text += '%';
        break;
      case 'c':
        text += char(*arguments++);
        break;
      case 's':
        text += *arguments ? reinterpret_cast<const char *>(*arguments) : "", ++arguments;
        break;
      case 'd':
      case 'i':
        snprintf(number, sizeof number, (directive + "ld").c_str(), long(int32_t(*arguments++)));
        break;
      case 'u':
      case 'x':
      case 'X':
        snprintf(number, sizeof number, (directive + "l" + *at).c_str(), ulong(uint32_t(*arguments++)));
        break;
      case 0:
        return text;
    }
    text += number;
  }
  return text;
}

int32_t EasyRequestArgs(Window *window, const EasyStruct *request, uint32_t *, const uintptr_t *arguments) {
  if (!request || Fails("EasyRequestArgs")) return 0;
  // The button texts take their arguments behind those of the text.
  std::string title = request->es_Title ? request->es_Title : "System Request";
  return ShowRequester(window, title, FormatText(request->es_TextFormat, arguments),
                       SplitButtons(FormatText(request->es_GadgetFormat, arguments).c_str()));
}
}  // namespace morphos
