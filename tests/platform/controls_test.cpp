// Dialogs and their controls, used by hand.
#include <control.h>
#include <control_intuition.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

#include "platform/controls/controls.h"

// fontconfig keeps its fonts behind coded pointers, which look lost.
extern "C" [[gnu::visibility("default")]] const char *__lsan_default_suppressions();
// LeakSanitizer finds this hook by its name, hence the C linkage and the visibility; leaks whose
// stack passes through a module matching libfontconfig are then not reported.
const char *__lsan_default_suppressions() { return "leak:libfontconfig"; }

namespace {
using namespace morphos::controls;
constexpr uint8_t kSpace = 0x40, kLeftShift = 0x60, kControl = 0x63;

// Does nothing unless SAVE_PICTURES names a folder: with /tmp there, "list" is saved as
// /tmp/list.bmp.
void SavePictureFor(const char *name) {
  if (const char *folder = getenv("SAVE_PICTURES")) SavePicture((std::string(folder) + "/" + name + ".bmp").c_str());
}

// Runs a dialog on a thread of its own while the test is the user.
class Shown {
 public:
  // The key hook has to be in place before the thread starts, and the constructor returns only
  // when Open() has come back, since Left() and Top() need the dialog's window. Keys other than
  // the marker are passed on by returning false.
  Shown(Dialog *dialog, const Dialog::Options &options) : dialog_(dialog) {
    dialog->on_key = [this](const KeyPress &key) {
      if (key.code != kMarker) return false;
      if (work_) work_();
      // Cleared before the count goes up: as soon as Settle() sees the new count, the test may
      // hand over other work, which must not be wiped here.
      work_ = nullptr;
      return ++seen_ > 0;
    };
    thread_ = std::thread([=, this] {
      // 0 means still opening. A failure is noted as -1, so that it ends the wait below as well;
      // Run() is then left out and answer_ stays -2.
      opened_ = dialog->Open(options) ? 1 : -1;
      if (opened_ > 0) answer_ = dialog->Run();
    });
    while (!opened_) std::this_thread::yield();
    EXPECT_EQ(opened_, 1);
  }
  ~Shown() {
    // After Answer() there is nothing left to join. Otherwise the dialog may still be running and
    // must be closed first, or the join would wait for Run() without end.
    if (thread_.joinable()) dialog_->Close(), thread_.join();
  }

  // Until the dialog has dealt with all that the user did: a key without a meaning comes last.
  void Settle() {
    // Read before the marker is sent: the dialog's thread might count it at once, and the wait
    // would then be for a marker that nobody sends.
    int wanted = seen_ + 1;
    PressKey(kMarker), ReleaseKey(kMarker);
    while (seen_ < wanted) std::this_thread::yield();
  }
  // On the dialog's thread, to which its controls belong.
  void Do(std::function<void()> work) { work_ = std::move(work), Settle(); }
  // After a question, while the dialog may still throw away what the user did meanwhile.
  void SettleAgain() {
    // One marker isn't enough here, as it may be thrown away with the rest, and Settle() would
    // then wait for ever. One is sent every 10 ms until one is counted; others may still be on
    // their way afterwards.
    for (int before = seen_; seen_ == before; std::this_thread::sleep_for(std::chrono::milliseconds(10)))
      PressKey(kMarker), ReleaseKey(kMarker);
  }
  void Press(uint8_t key, std::initializer_list<uint8_t> with = {}) {
    for (uint8_t each : with) PressKey(each);
    PressKey(key), ReleaseKey(key);
    for (uint8_t each : with) ReleaseKey(each);
    Settle();
  }
  void Type(const char *text) { TypeText(text), Settle(); }
  void Point(int x, int y) { MoveMouse(dialog_->window()->screen, Left() + x, Top() + y); }
  // x and y count from the control's corner, and Point() adds the window's place on the screen. It
  // doesn't settle: a test must do so, or type something, before it looks at the result.
  void Click(const Control &control, int x, int y) {
    Point(control.area().left + x, control.area().top + y);
    PressButton(SELECTDOWN), ReleaseButton(SELECTDOWN);
  }
  // Waits for the dialog to end by itself and can be called once only, since the thread can't be
  // joined twice.
  int Answer() {
    thread_.join();
    return answer_;
  }

 private:
  static constexpr uint8_t kMarker = 0x5F;
  int Left() const { return dialog_->window()->LeftEdge; }
  int Top() const { return dialog_->window()->TopEdge; }

  Dialog *dialog_;
  std::atomic<int> opened_ = 0, seen_ = 0;
  std::function<void()> work_;  // handed over with the next marker
  int answer_ = -2;
  std::thread thread_;
};

TEST(Controls, TextFieldsAreEditedByKeys) {
  TextField name("Maße.txt"), second;
  Column page({&name, &second});
  Dialog dialog(&page);
  Shown shown(&dialog, {.title = "Name"});
  shown.Type("!");
  EXPECT_EQ(name.text(), "Maße.txt!");
  // The caret starts behind the 9 letters of Maße.txt!, so six steps back leave it behind the ß.
  for (int i = 0; i < 6; ++i) shown.Press(kLeft);
  shown.Press(kBackspace);  // a letter of two bytes
  EXPECT_EQ(name.text(), "Mae.txt!");
  shown.Type("€я");
  EXPECT_EQ(name.text(), "Ma€яe.txt!");
  shown.Press(kHome, {kLeftShift});
  EXPECT_EQ(name.Selection(), "Ma€я");
  shown.Type("x");
  EXPECT_EQ(name.text(), "xe.txt!");
  // Delete at the very end changes nothing; after one step to the left, it takes the exclamation
  // mark.
  shown.Press(kEnd), shown.Press(kDelete), shown.Press(kLeft), shown.Press(kDelete);
  EXPECT_EQ(name.text(), "xe.txt");
  shown.Press(0x20, {kControl});  // all
  shown.Press(kDelete);
  EXPECT_EQ(name.text(), "");
  shown.Press(kTab), shown.Type("two words");
  EXPECT_EQ(second.text(), "two words");
  shown.Press(kLeft, {kControl}), shown.Press(kBackspace, {kControl});
  EXPECT_EQ(second.text(), "words");
  shown.Press(kTab, {kLeftShift}), shown.Type("first");
  EXPECT_EQ(name.text(), "first");
  shown.Click(name, 10, 10), shown.Type("-");  // behind the narrow f
  EXPECT_EQ(name.text(), "f-irst");
  // An accent of its own goes with its letter.
  shown.Do([&] { name.SetText("ae\u0301"); });
  shown.Press(kBackspace);
  EXPECT_EQ(name.text(), "a");
  // Hebrew ends on the left.
  shown.Do([&] { name.SetText("אבג"), name.Press({.x = name.area().left + 6, .y = name.area().top + 10}); });
  shown.Type("ד");
  EXPECT_EQ(name.text(), "אבגד");
}

TEST(Controls, ListsScrollAndSelect) {
  List list({{"Name", 0}, {"Size", 90, true}}, true);
  std::vector<List::Line> lines;
  for (int i = 0; i < 10000; ++i)
    lines.push_back({{(i == 700 ? "Überall " : "file ") + std::to_string(i), std::to_string(i * 7)}, i < 3});
  int opened = 0, heading = -1;
  list.on_open = [&] { ++opened; };
  list.on_heading = [&](int column) { heading = column; };
  list.stretch = 1;
  Button open("Open");
  Column page({&list, &open});
  Dialog dialog(&page);
  list.SetLines(std::move(lines));
  Shown shown(&dialog, {.title = "Files", .resizable = true});
  using Lines = std::vector<int>;

  shown.Press(kDown), shown.Press(kDown);
  EXPECT_EQ(list.Selection(), Lines{2});
  shown.Press(kDown, {kLeftShift});
  EXPECT_EQ(list.Selection(), (Lines{2, 3}));
  shown.Press(kDown, {kControl}), shown.Press(kDown, {kControl}), shown.Press(kSpace);
  EXPECT_EQ(list.Selection(), (Lines{2, 3, 5}));
  shown.Press(kReturn);
  EXPECT_EQ(opened, 1);
  SavePictureFor("list");
  shown.Type("üb");
  EXPECT_EQ(list.Selection(), Lines{700});
  shown.Press(kEnd);
  EXPECT_EQ(list.current(), 9999);
  shown.Press(kHome);

  // Three lines a step of the wheel, over the list.
  shown.Point(list.area().left + 20, list.area().top + 30);
  TurnWheel(0, -2), shown.Settle();
  shown.Click(list, 20, 30), shown.Settle();  // the first one below the heading
  EXPECT_EQ(list.Selection(), Lines{6});
  PressKey(kControl), shown.Click(list, 20, 30 + 2 * 18), ReleaseKey(kControl), shown.Settle();
  EXPECT_EQ(list.Selection(), (Lines{6, 8}));
  PressKey(kLeftShift), shown.Click(list, 20, 30), ReleaseKey(kLeftShift), shown.Settle();
  EXPECT_EQ(list.Selection(), (Lines{6, 7, 8}));
  shown.Click(list, 20, 30 + 18), shown.Click(list, 20, 30 + 18), shown.Settle();
  EXPECT_EQ(opened, 2);
  shown.Click(list, list.area().Width() - 30, 5), shown.Settle();
  EXPECT_EQ(heading, 1);

  // The bar, dragged to its end.
  shown.Point(list.area().right - 5, list.area().top + 26);
  PressButton(SELECTDOWN), shown.Point(list.area().right - 5, list.area().bottom + 50), ReleaseButton(SELECTDOWN);
  shown.Settle();
  shown.Click(list, 20, 30), shown.Settle();
  EXPECT_GT(list.current(), 9900);

  const int former = list.area().Height();
  // The list stretches and the button doesn't, so the list gets all 70 of the added height. Its
  // area is asked for on the dialog's thread, at most 100 times.
  int height = former;
  DragWindow(dialog.window(), WindowPart::kSizeGadget, 60, 70);
  // The dialog is laid out anew once it has nothing else to do.
  for (int i = 0; i < 100 && height == former; ++i) shown.Do([&] { height = list.area().Height(); });
  EXPECT_EQ(height, former + 70);
}

// A dialog's function asks something: what the user did to the dialog meanwhile is none of its business afterwards.
TEST(Controls, DialogsAskInFrontOfEachOther) {
  OnRequester([](void *, const ShownRequester &) { return -1; }, nullptr);
  Button save("Save"), other("Other");
  ButtonRow buttons({&save, &other});
  Dialog dialog(&buttons);
  int presses = 0;
  save.on_press = [&] {
    EasyStruct request;
    request.es_Title = "Replace?", request.es_TextFormat = "There is one.", request.es_GadgetFormat = "Replace|Cancel";
    // The last button answers 0, so Cancel and Escape leave the outer dialog open; Replace answers
    // 1 and ends it with 5.
    if (!EasyRequestArgs(dialog.window(), &request, nullptr, nullptr)) return;
    dialog.End(5);
  };
  other.on_press = [&] { ++presses; };
  Shown shown(&dialog, {.title = "Outer"});
  auto ask = [] {
    PressKey(kReturn);
    while (!FindWindow("Replace?")) std::this_thread::yield();
    PressKey(kReturn);  // still held: it once answered, too
    ReleaseKey(kReturn);
  };
  ask();
  shown.Click(other, 5, 5);
  ActivateWindow(FindWindow("Replace?"));
  PressKey(kEscape), ReleaseKey(kEscape);
  while (FindWindow("Replace?")) std::this_thread::yield();
  ActivateWindow(dialog.window());
  shown.SettleAgain();
  EXPECT_EQ(presses, 0);
  ask();
  PressKey(kReturn), ReleaseKey(kReturn);
  EXPECT_EQ(shown.Answer(), 5);
  OnRequester(nullptr, nullptr);
}

// The box that a program shows, and what the user does to it.
int Ask(const char *text, const char *buttons, uint32_t keys, const std::function<void(Window *)> &use) {
  OnRequester([](void *, const ShownRequester &) { return -1; }, nullptr);
  EasyStruct request;
  request.es_Flags = keys;
  request.es_Title = "Ερώτηση – Вопрос 質問 €";
  // The text goes in as an argument, so that a percent sign in it isn't read as a format.
  request.es_TextFormat = "%s";
  request.es_GadgetFormat = buttons;
  const uintptr_t arguments[] = {uintptr_t(text)};
  int answer = -1;
  // EasyRequestArgs() returns only when the box is answered, hence the thread; use must answer it,
  // or the join never ends.
  std::thread asker([&] { answer = EasyRequestArgs(nullptr, &request, nullptr, arguments); });
  Window *window;
  while (!(window = FindWindow(request.es_Title))) std::this_thread::yield();
  use(window);
  asker.join();
  OnRequester(nullptr, nullptr);
  return answer;
}

TEST(Requesters, HonourTheMarkedButtons) {
  struct Case {
    uint32_t keys;
    std::vector<uint8_t> pressed;
    int answer;
  };
  // Buttons count from 1 at the left, but the last one is 0: Delete 1, Keep 2, Cancel 0. The first
  // number of EasyRequestKeys() is the button that Return takes, the second the one for Escape.
  // With (2, 0), one Tab moves from Keep to Cancel, so Return gives 0; a second goes round to
  // Delete, so Space gives 1.
  const Case cases[] = {
      {0, {kReturn}, 1},
      {0, {kEscape}, 0},
      {EasyRequestKeys(2, 1), {kReturn}, 2},  // "Delete" was once pressed by Return
      {EasyRequestKeys(2, 1), {kEnter}, 2},
      {EasyRequestKeys(2, 1), {kEscape}, 1},
      {EasyRequestKeys(2, 0), {kTab, kReturn}, 0},
      {EasyRequestKeys(2, 0), {kTab, kTab, kSpace}, 1},
      {EasyRequestKeys(2, 0), {kLeft, kReturn}, 1},
      {EasyRequestKeys(9, 9), {kReturn}, 1},  // there are only three
  };
  for (const Case &each : cases)
    EXPECT_EQ(Ask("Delete the file?", "Delete|Keep|Cancel", each.keys,
                  [&](Window *) {
                    for (uint8_t key : each.pressed) PressKey(key), ReleaseKey(key);
                  }),
              each.answer);
}

TEST(Requesters, WrapScrollAndKeepTheirButtonsOnTheScreen) {
  std::string text;
  for (int i = 0; i < 400; ++i) text += "Слова, λέξεις, and words number " + std::to_string(i) + (i % 9 ? " " : ".\n");
  std::string buttons = "One";
  for (int i = 0; i < 20; ++i) buttons += "|Button " + std::to_string(i);
  int answer = Ask(text.c_str(), buttons.c_str(), 0, [](Window *window) {
    const Screen *screen = window->screen;
    EXPECT_GE(window->LeftEdge, 0);
    EXPECT_GE(window->TopEdge, 0);
    EXPECT_LE(window->LeftEdge + window->Width, screen->Width);
    EXPECT_LE(window->TopEdge + window->Height, screen->Height);
    // The loop below compares with this picture and goes on only when the screen has changed, so a
    // text that didn't scroll would hold the test up here.
    Picture before = TakePicture();
    SavePictureFor("long");
    PressKey(kPageDown), ReleaseKey(kPageDown);
    while (TakePicture().pixels == before.pixels) std::this_thread::yield();
    // The last button is in the last line, in the middle.
    MoveMouse(window->screen, window->LeftEdge + window->Width / 2 - 15, window->TopEdge + window->Height - 25);
    PressButton(SELECTDOWN), ReleaseButton(SELECTDOWN);
    MoveMouse(nullptr, 0, 0);
    SavePictureFor("scrolled");
    // Ends the box if the click hit no button; otherwise Ask() would never return.
    PressKey(kEscape), ReleaseKey(kEscape);
  });
  EXPECT_GE(answer, 0);
  Ask("Ein kurzer Text, der nicht „umbricht“.\n\nΕλληνικά, Русский, 日本語, → 5 €", "Löschen|Nein|Abbrechen",
      EasyRequestKeys(2, 3), [](Window *) {
        SavePictureFor("short");
        PressKey(kEscape), ReleaseKey(kEscape);
      });
}
}  // namespace
