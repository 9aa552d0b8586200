// Controls for the layer's own windows: buttons, texts, text fields and lists, and a dialog that shows them.
//
//   using namespace controls;
//   TextField name("Untitled");
//   Button save("Save"), cancel("Cancel");
//   ButtonRow buttons({&save, &cancel});
//   Column page({&name, &buttons});
//   Dialog dialog(&page);
//   save.on_press = [&] { dialog.End(1); };
//   cancel.on_press = [&] { dialog.End(0); };
//   dialog.SetKeys(&save, &cancel);  // for Return and Escape
//   if (dialog.Open({.title = "Save as"})) answer = dialog.Run();
//
// Controls belong to whoever declares them and outlive their dialog. All of it happens on the thread that calls Run,
// without locks: the functions that controls call (on_...) may read files, change any control, end the dialog, or open
// another one and wait for it. What they changed is drawn when they return. Texts are UTF-8, positions count from the
// window's left top, with its borders.
//
// The keyboard does everything: Tab and Shift-Tab go through the controls, Return presses the marked button.
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include <proto/intuition.h>

#include "platform/graphics/drawing.h"

inline namespace morphos {
namespace controls {

// Raw keys.
enum : uint8_t {
  kBackspace = 0x41,
  kTab = 0x42,
  kEnter = 0x43,
  kReturn = 0x44,
  kEscape = 0x45,
  kDelete = 0x46,
  kPageUp = 0x48,
  kPageDown = 0x49,
  kUp = 0x4C,
  kDown = 0x4D,
  kRight = 0x4E,
  kLeft = 0x4F,
  kHome = 0x70,
  kEnd = 0x71,
};

struct KeyPress {
  uint8_t code;
  uint32_t character;    // that it types, 0 for none
  bool shift, command;   // command: Control or a command key is held
  bool repeats = false;  // it is held down

  // Such a key with this letter, of which Control may have made a code.
  bool IsCommand(char letter) const {
    return command && (character == uint32_t(letter) || character == uint32_t(letter & 0x1F));
  }
};
struct Click {
  int x, y;
  int count;  // 2 for the second of a double click
  bool shift, command;
};
struct Size {
  int width, height;
};

#pragma GCC visibility push(default)  // tests use them too

class Control {
 public:
  Control() = default;
  Control(const Control &) = delete;
  virtual ~Control() = default;

  // What a dialog asks of a control. Those here are complete; a new kind overrides what it needs.
  virtual Size Wish(int width) = 0;  // how large it would like to be, if it may be at most so wide
  virtual void Place(const Area &area) { area_ = area; }
  virtual void Draw(const Canvas &canvas) = 0;
  virtual std::vector<Control *> Parts() { return {}; }
  virtual bool TakesFocus() const { return false; }
  virtual bool Key(const KeyPress &) { return false; }  // false: it has no use for it
  virtual void Press(const Click &) {}
  virtual void Drag(int, int) {}  // until the button goes up
  virtual void Release(int, int) {}
  virtual bool Wheel(int) { return false; }  // steps; above 0: up

  const Area &area() const { return area_; }
  bool Contains(int x, int y) const { return x >= area_.left && x < area_.right && y >= area_.top && y < area_.bottom; }

  int stretch = 0;     // its share of the room that a Row or Column has left, or lacks
  bool focus = false;  // the dialog's to set

 protected:
  Area area_ = {};
};

// Layout: parts side by side or below each other. Those with a stretch share what is left.
class Box : public Control {
 public:
  Box(bool across, std::vector<Control *> parts, int gap) : across_(across), parts_(std::move(parts)), gap_(gap) {}
  Size Wish(int width) override;
  void Place(const Area &area) override;
  void Draw(const Canvas &canvas) override;
  std::vector<Control *> Parts() override { return parts_; }

 private:
  std::vector<int> Lengths(int width, int length);

  bool across_;
  std::vector<Control *> parts_;
  int gap_;
};
struct Row : Box {
  explicit Row(std::vector<Control *> parts, int gap = 8) : Box(true, std::move(parts), gap) {}
};
struct Column : Box {
  explicit Column(std::vector<Control *> parts, int gap = 8) : Box(false, std::move(parts), gap) {}
};

// Parts of one height, in the middle, on as many lines as they need.
class ButtonRow : public Control {
 public:
  explicit ButtonRow(std::vector<Control *> parts) : parts_(std::move(parts)) {}
  Size Wish(int width) override;
  void Place(const Area &area) override;
  void Draw(const Canvas &canvas) override;
  std::vector<Control *> Parts() override { return parts_; }

 private:
  struct Line {
    size_t end;
    int width;
  };
  std::vector<Line> Lines(int width);

  std::vector<Control *> parts_;
};

class Button : public Control {
 public:
  explicit Button(std::string text) : text(std::move(text)) {}
  Size Wish(int width) override;
  void Draw(const Canvas &canvas) override;
  bool TakesFocus() const override { return true; }
  bool Key(const KeyPress &key) override;  // the space bar
  void Press(const Click &) override { is_down_ = true; }
  void Drag(int x, int y) override { is_down_ = Contains(x, y); }
  void Release(int x, int y) override;

  std::string text;
  std::function<void()> on_press;
  bool marked = false;  // Return presses it; the dialog's to set

 private:
  bool is_down_ = false;
};

// Where a long text or list stands, with the bar at its right.
class Scroller {
 public:
  static constexpr int kWidth = 14;
  void Set(const Area &area, int all, int seen);  // in lines
  int first() const { return first_; }
  int seen() const { return seen_; }
  bool IsNeeded() const { return all_ > seen_; }
  bool MoveTo(int first);  // false when it stood there
  void Reveal(int line);
  void Draw(const Canvas &canvas) const;
  bool Press(int x, int y);  // false when the bar isn't there
  void Drag(int y);

 private:
  Area Thumb() const;

  Area area_ = {};
  int all_ = 0, seen_ = 0, first_ = 0;
  int grip_ = 0;  // where the thumb is held
};

// Text that wraps, and scrolls when it has less room than it needs.
class Label : public Control {
 public:
  explicit Label(std::string text) : text_(std::move(text)) {}
  void SetText(std::string text);
  const std::string &text() const { return text_; }

  Size Wish(int width) override;
  void Place(const Area &area) override;
  void Draw(const Canvas &canvas) override;
  bool TakesFocus() const override { return scroller_.IsNeeded(); }
  bool Key(const KeyPress &key) override;
  void Press(const Click &click) override { is_scrolling_ = scroller_.Press(click.x, click.y); }
  void Drag(int, int y) override;
  bool Wheel(int steps) override { return scroller_.MoveTo(scroller_.first() - 3 * steps); }

 private:
  void Wrap(int width);
  int LeftOf(std::string_view line) const;

  std::string text_;
  int wrapped_ = -1;  // the width that the lines are for
  std::vector<std::string> lines_;
  Scroller scroller_;
  bool is_scrolling_ = false;
};

// One line to write in. Control-C, X and V go on to the dialog's on_key, which has Selection and Insert for them.
class TextField : public Control {
 public:
  explicit TextField(std::string text = "", int width = 240) : text_(std::move(text)), width_(width) {}
  void SetText(std::string text);  // with the cursor at its end
  const std::string &text() const { return text_; }
  void Select(size_t from, size_t to);  // in bytes; the cursor is at `to`
  std::string Selection() const;
  void Insert(std::string_view text);  // instead of the selection; what is no text of one line is left out

  Size Wish(int) override { return {width_, kTextHeight + 8}; }
  void Draw(const Canvas &canvas) override;
  bool TakesFocus() const override { return true; }
  bool Key(const KeyPress &key) override;
  void Press(const Click &click) override;
  void Drag(int x, int) override { Move(At(x), true); }

  std::function<void()> on_change;  // by the user
  std::function<bool()> on_return;  // false: Return goes on to the marked button

 private:
  size_t Before(size_t place) const;  // the place one character to the left
  size_t After(size_t place) const;
  size_t WordBefore(size_t place) const;
  size_t WordAfter(size_t place) const;
  size_t At(int x) const;
  void Move(size_t place, bool selecting);
  void Remove(size_t from, size_t to);
  void Changed();

  std::string text_;
  int width_;
  size_t cursor_ = text_.size(), anchor_ = cursor_;  // the selection lies between them
  int scroll_ = 0;                                   // pixels that are left of the field
};

// Lines of several columns. One of them is the current line; with `multiple` any number can be selected, else just
// that.
class List : public Control {
 public:
  struct Heading {
    std::string text;
    int width;  // 0: what the others leave
    bool to_the_right = false;
  };
  struct Line {
    std::vector<std::string> cells;
    bool strong = false;  // stands out, as drawers do
    bool selected = false;
  };
  List(std::vector<Heading> headings, bool multiple, Size wish = {480, 260})
      : headings_(std::move(headings)), multiple_(multiple), wish_(wish) {}

  void SetLines(std::vector<Line> lines);  // the first one becomes current, and nothing is selected
  void Add(Line line) { lines_.push_back(std::move(line)); }
  const std::vector<Line> &lines() const { return lines_; }
  int current() const { return current_; }  // -1: none
  void SetCurrent(int line);                // selects only this one, and scrolls to it
  void Select(int line, bool selected);
  std::vector<int> Selection() const;

  Size Wish(int) override { return wish_; }
  void Place(const Area &area) override;
  void Draw(const Canvas &canvas) override;
  bool TakesFocus() const override { return true; }
  bool Key(const KeyPress &key) override;
  void Press(const Click &click) override;
  void Drag(int x, int y) override;
  void Release(int, int) override { grip_ = Grip::kNothing; }
  bool Wheel(int steps) override;

  std::function<void()> on_change;             // the user moved or selected
  std::function<void()> on_open;               // Return or a double click on the current line
  std::function<void(int column)> on_heading;  // clicked, to sort by it
  // What was typed within a second, to find a line: returns it, or -1. Without this, it is the next one whose first
  // cell begins so.
  std::function<int(const std::string &typed)> on_type;

 private:
  enum class Grip { kNothing, kLines, kScroller };
  int HeadingHeight() const;
  Area LinesArea() const;
  std::vector<Area> ColumnAreas() const;
  void Measure();
  void DrawLine(const Canvas &canvas, int line, int y, const std::vector<Area> &columns);
  void MoveTo(int line, bool extend, bool keep);
  bool Type(uint32_t character);
  int FindTyped() const;

  std::vector<Heading> headings_;
  bool multiple_;
  Size wish_;
  std::vector<Line> lines_;
  int current_ = -1, anchor_ = 0;
  Scroller scroller_;
  Grip grip_ = Grip::kNothing;
  std::string typed_;
  int64_t typed_at_ = 0;
};

// A window with controls, in front of the others.
class Dialog {
 public:
  static constexpr int kClosed = -1;  // the answer when the window was closed, by the user or by Close

  struct Options {
    Window *parent = nullptr;  // the dialog opens on its screen; it may be gone already
    std::string title;
    bool resizable = false;
    bool closable = false;      // has a close gadget
    int width = 0, height = 0;  // inside; 0: as the controls wish
  };

  explicit Dialog(Control *content) : content_(content) {}
  Dialog(const Dialog &) = delete;
  ~Dialog();

  void SetKeys(Button *enter, Button *escape) { enter_ = enter, escape_ = escape; }  // null: none
  void SetFocus(Control *control) { focus_ = control; }
  Control *focus() const { return focus_; }

  bool Open(const Options &options);  // false when there is no screen or memory
  int Run();                          // until End; returns the answer
  void End(int answer) { answer_ = answer, ended_ = true; }
  void Redraw();  // at once, during long work
  Window *window() const { return window_; }

  std::function<bool(const KeyPress &)> on_key;  // what no control has a use for; true when it was for the function
  std::function<bool()> on_idle;                 // a piece of work while the user does nothing; false when all is done

  // As if the user closed it, and the questions that it asks. Any thread, while the dialog exists.
  void Close();
  static void CloseAll();  // within a Change

 private:
  std::vector<Control *> Chain();
  Control *Under(int x, int y);
  void Focus(int step);
  Button *MarkedButton() const;
  void Draw();
  void Take(const IntuiMessage &message);
  void TakeKey(const KeyPress &key);
  void TakeButton(const IntuiMessage &message);
  void DropInput();

  Control *content_;
  Button *enter_ = nullptr, *escape_ = nullptr;
  Control *focus_ = nullptr, *held_ = nullptr;
  Window *window_ = nullptr;
  const Task *task_ = nullptr;  // that opened it
  std::string title_;
  Area placed_ = {};
  int answer_ = kClosed;
  bool ended_ = false;
  int64_t clicked_at_ = 0;  // microseconds
  int clicks_ = 0, click_x_ = 0, click_y_ = 0;
};

#pragma GCC visibility pop
}  // namespace controls
}  // namespace morphos
