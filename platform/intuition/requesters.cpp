// Questions to the user. Any task may ask; it waits for the answer while the user goes on working.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>

#include "platform/controls/controls.h"
#include "platform/intuition/intuition_p.h"

inline namespace morphos {

namespace {
struct Handler {
  int (*function)(void *data, const ShownRequester &requester) = nullptr;
  void *data = nullptr;
};
constinit Handler handler;                                 // within a Change
auto &waiting = *new std::vector<const ShownRequester *>;  // within a Change
bool user_left = false;                                    // within a Change

std::vector<std::string> Split(std::string_view text, char at) {
  std::vector<std::string> parts;
  for (size_t start = 0; start <= text.size();) {
    size_t end = std::min(text.find(at, start), text.size());
    parts.emplace_back(text.substr(start, end - start));
    start = end + 1;
  }
  return parts;
}

// Nobody can answer. At least the terminal tells what it was.
void Print(const ShownRequester &requester) {
  fprintf(stderr, "%s: %s\n", requester.title.c_str(), requester.text.c_str());
}

// Who doesn't answer leaves it at what the escape key does.
int Unanswered(uint32_t keys, size_t buttons) {
  const size_t escape = keys >> 8 & 0xFF;
  return escape && escape < buttons ? int(escape) : 0;
}

// The window with the question. The rightmost button is number 0.
class Question {
 public:
  explicit Question(const ShownRequester &shown, uint32_t keys)
      : text_(shown.text), buttons_(MakeButtons(shown.buttons)), row_(Pointers()), page_({&text_, &row_}, 18) {
    size_t count = buttons_.size(), enter = keys & 0xFF, escape = keys >> 8 & 0xFF;
    for (size_t i = 0; i < count; ++i)
      buttons_[i]->on_press = [this, answer = int((i + 1) % count)] { dialog_.End(answer); };
    text_.stretch = 1;
    Button *entered = buttons_[enter && enter <= count ? enter - 1 : 0].get();
    dialog_.SetKeys(entered, buttons_[escape && escape <= count ? escape - 1 : count - 1].get());
    dialog_.SetFocus(entered);
  }
  bool Open(Window *parent, const std::string &title) { return dialog_.Open({.parent = parent, .title = title}); }
  int Ask() { return dialog_.Run(); }  // below 0: cancelled

 private:
  using Button = controls::Button;
  using Buttons = std::vector<std::unique_ptr<Button>>;
  static Buttons MakeButtons(const std::vector<std::string> &texts) {
    Buttons buttons;
    for (const std::string &text : texts) buttons.push_back(std::make_unique<Button>(text));
    return buttons;
  }
  std::vector<controls::Control *> Pointers() const {
    std::vector<controls::Control *> pointers;
    for (const auto &button : buttons_) pointers.push_back(button.get());
    return pointers;
  }

  controls::Label text_;
  Buttons buttons_;
  controls::ButtonRow row_;
  controls::Column page_;
  controls::Dialog dialog_{&page_};
};
}  // namespace

int ShowRequester(Window *parent, const std::string &title, const std::string &text,
                  const std::vector<std::string> &buttons, uint32_t keys) {
  ShownRequester shown = {title, text, buttons};
  if (buttons.empty()) shown.buttons = {"OK"};
  Question question(shown, keys);
  bool seen = question.Open(parent, title);
  Handler asked;
  {
    Change change;
    asked = handler;
    seen &= CanAnyoneAnswer();
    if (seen) waiting.push_back(&shown);
  }
  int answer = asked.function ? asked.function(asked.data, shown) : -1;
  if (!seen && answer < 0) Print(shown);
  if (seen && answer < 0) answer = question.Ask();
  Change change;
  std::erase(waiting, &shown);
  if (answer < 0 && user_left) return -1;
  return answer < 0 ? Unanswered(keys, shown.buttons.size()) : answer;
}

void OnRequester(int (*function)(void *data, const ShownRequester &requester), void *data) {
  Change change;
  handler = {function, data};
}

bool CanAnyoneAnswer() { return handler.function || IsPictureShown(); }

void LoseUser() { user_left = true; }

void CancelRequesters() {
  for (const ShownRequester *shown : waiting) Print(*shown);
  controls::Dialog::CloseAll();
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
                       SplitButtons(FormatText(request->es_GadgetFormat, arguments).c_str()), request->es_Flags);
}
}  // namespace morphos
