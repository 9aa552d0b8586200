// Texts go from program to program through properties of windows: whoever wants one asks its owner to put it there.
// Large ones go in parts; the next comes when the last was taken.
#include "platform/host/clipboard.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>

#include "platform/host/desktop.h"

inline namespace morphos {
namespace {
using namespace std::chrono_literals;
constexpr size_t kPart = 1 << 16;  // bytes at a time
constexpr int kBytes = 8, kWords = 32, kReplace = 0;
constexpr const char *kSelections[] = {"CLIPBOARD", "PRIMARY"};
constexpr const char *kTextTypes[] = {"UTF8_STRING", "text/plain;charset=utf-8", "TEXT", "STRING"};

// Someone who waits for a text. He may have given up when it comes.
struct Answer {
  std::mutex lock;
  std::condition_variable changed;
  std::string text;
  int parts = 0;
  bool done = false, ours = false;  // ours: nobody else has copied anything since
};

// All of it belongs to the viewer's thread.
class Clipboard {
 public:
  explicit Clipboard(HostDesktop *desktop) : x_(&desktop->x), display_(desktop->display) {
    window_ = x_->CreateSimpleWindow(display_, x_->DefaultRootWindow(display_), 0, 0, 1, 1, 0, 0, 0);
    x_->SelectInput(display_, window_, x11::kPropertyEvents);
    desktop->listeners.push_back([this](const x11::Event &event) { Take(event); });
  }

  void Offer(std::string text) {
    text_ = std::move(text);
    for (const char *selection : kSelections) {
      bool own = x_->GetSelectionOwner(display_, Name(selection)) == window_;
      if (!text_.empty() || own) x_->SetSelectionOwner(display_, Name(selection), text_.empty() ? 0 : window_, 0);
    }
  }

  void Ask(std::shared_ptr<Answer> answer) {
    Tell([](Answer &answer) { answer.text.clear(); });  // half a text is worse than none
    Finish();
    answer_ = answer;
    in_parts_ = false;
    for (const char *selection : kSelections) {
      x11::Id owner = x_->GetSelectionOwner(display_, Name(selection));
      if (owner == window_) return FinishWithOurs();
      if (!owner) continue;
      return void(x_->ConvertSelection(display_, Name(selection), Name(kTextTypes[0]), Name(kProperty), window_, 0));
    }
    // What this program once offered is gone with its successor.
    text_.empty() ? FinishWithOurs() : Finish();
  }

 private:
  static constexpr char kProperty[] = "MORPHOS_CLIP";
  struct Transfer {
    std::string text;
    size_t sent = 0;
  };

  x11::Id Name(const char *name) { return x_->InternAtom(display_, name, false); }

  template <class Change>
  void Tell(Change change) {
    if (!answer_) return;
    std::lock_guard guard(answer_->lock);
    change(*answer_);
    answer_->changed.notify_all();
  }
  void Finish() {
    Tell([](Answer &answer) { answer.done = true; });
    answer_.reset();
  }
  void FinishWithOurs() {
    Tell([](Answer &answer) { answer.ours = true; });
    Finish();
  }

  void Take(const x11::Event &event) {
    if (event.head.type == x11::kAnswer && event.head.window == window_) TakeAnswer(event.answer);
    if (event.head.type == x11::kSelectionRequest) Serve(event.request);
    if (event.head.type != x11::kPropertyChange) return;
    if (event.head.window == window_ && !event.property.state && answer_ && in_parts_) TakePart();
    if (event.property.state) SendPart({event.head.window, event.property.subject});
  }

  // Reads and deletes the property; false when it says that the text comes in parts.
  bool ReadProperty(std::string *text) {
    unsigned char *data = nullptr;
    x11::Id type = 0;
    int format;
    unsigned long count = 0, rest;
    constexpr long kMost = 1 << 28;  // words
    x_->GetWindowProperty(display_, window_, Name(kProperty), 0, kMost, true, 0, &type, &format, &count, &rest, &data);
    if (data && format == kBytes) text->assign(reinterpret_cast<char *>(data), count);
    if (data) x_->Free(data);
    return type != Name("INCR");
  }

  void TakeAnswer(const x11::AnswerEvent &event) {
    if (!answer_) return;
    std::string text;
    if (!event.property) return Finish();
    in_parts_ = !ReadProperty(&text);
    if (in_parts_) return;
    Tell([&](Answer &answer) { answer.text = std::move(text); });
    Finish();
  }

  void TakePart() {
    std::string part;
    ReadProperty(&part);
    if (part.empty()) {
      in_parts_ = false;
      return Finish();
    }
    Tell([&](Answer &answer) { answer.text += part, ++answer.parts; });
  }

  void Serve(const x11::RequestEvent &request) {
    x11::Id property = request.property ? request.property : request.target;
    bool known = request.target == Name("TARGETS");
    if (known) {
      x11::Id targets[std::size(kTextTypes) + 1] = {request.target};
      for (size_t i = 0; i < std::size(kTextTypes); ++i) targets[i + 1] = Name(kTextTypes[i]);
      x_->ChangeProperty(display_, request.requestor, property, Name("ATOM"), kWords, kReplace,
                         reinterpret_cast<unsigned char *>(targets), int(std::size(targets)));
    }
    for (const char *type : kTextTypes) {
      if (known || request.target != Name(type)) continue;
      known = true;
      StartSending(request.requestor, property, request.target);
    }
    x11::Event answer = {};
    answer.answer.type = x11::kAnswer;
    answer.answer.window = request.requestor;
    answer.answer.selection = request.selection;
    answer.answer.target = request.target;
    answer.answer.property = known ? property : 0;
    answer.answer.time = request.time;
    x_->SendEvent(display_, request.requestor, false, 0, &answer);
  }

  void StartSending(x11::Id to, x11::Id property, x11::Id type) {
    if (text_.size() <= kPart) {
      x_->ChangeProperty(display_, to, property, type, kBytes, kReplace,
                         reinterpret_cast<const unsigned char *>(text_.data()), int(text_.size()));
      return;
    }
    transfers_[{to, property}] = {text_};
    x_->SelectInput(display_, to, x11::kPropertyEvents);
    long size = long(text_.size());
    x_->ChangeProperty(display_, to, property, Name("INCR"), kWords, kReplace,
                       reinterpret_cast<const unsigned char *>(&size), 1);
  }

  // The last part is empty.
  void SendPart(std::pair<x11::Id, x11::Id> place) {
    auto found = transfers_.find(place);
    if (found == transfers_.end()) return;
    Transfer &transfer = found->second;
    size_t size = std::min(kPart, transfer.text.size() - transfer.sent);
    x_->ChangeProperty(display_, place.first, place.second, Name(kTextTypes[0]), kBytes, kReplace,
                       reinterpret_cast<const unsigned char *>(transfer.text.data() + transfer.sent), int(size));
    transfer.sent += size;
    if (!size) transfers_.erase(found);
  }

  const x11::Library *x_;
  x11::Display *display_;
  x11::Id window_;
  std::string text_;                                           // what is offered
  std::map<std::pair<x11::Id, x11::Id>, Transfer> transfers_;  // by window and property
  std::shared_ptr<Answer> answer_;
  bool in_parts_ = false;
};

Clipboard &Of(HostDesktop *desktop) {
  static Clipboard &clipboard = *new Clipboard(desktop);  // there is one connection in a process
  return clipboard;
}
}  // namespace

void OfferTextToDesktop(std::string text) {
  PostToDesktop([text = std::move(text)](HostDesktop *desktop) { Of(desktop).Offer(text); });
}

// Programs that don't answer, or die meanwhile, are given up after a while without any news of them.
bool AskDesktopForText(std::string *text) {
  auto answer = std::make_shared<Answer>();
  if (!CallDesktop([answer](HostDesktop *desktop) { Of(desktop).Ask(answer); })) return false;
  std::unique_lock guard(answer->lock);
  for (int parts = -1; !answer->done && parts != answer->parts;) {
    parts = answer->parts;
    answer->changed.wait_for(guard, 1s, [&] { return answer->done || answer->parts != parts; });
  }
  if (answer->done) *text = std::move(answer->text);
  return !answer->ours;
}
}  // namespace morphos
