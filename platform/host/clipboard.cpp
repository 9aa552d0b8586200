// Texts go from program to program through properties of windows: whoever wants one asks its owner in which types there
// is one, then to put it there. Large ones go in parts; the next comes when the last was taken.
#include "platform/host/clipboard.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <utility>

#include "platform/charsets/inside.h"
#include "platform/host/desktop.h"

inline namespace morphos {
namespace {
using namespace std::chrono_literals;
constexpr size_t kPart = 1 << 16, kLongest = 1 << 26;  // bytes: at a time, and of a text that is taken
constexpr int kBytes = 8, kWords = 32, kReplace = 0;
constexpr const char *kUTF8 = "UTF8_STRING", *kLatin1 = "STRING", *kPlain = "text/plain";
constexpr const char *kTextTypes[] = {kUTF8, "text/plain;charset=utf-8", "TEXT", kLatin1, kPlain};  // the best first

std::string ToLatin1(std::string_view text) {
  std::string result;
  while (!text.empty()) {
    uint32_t character = NextUtf8(&text);
    result += char(character < 0x100 ? character : '?');
  }
  return result;
}
std::string FromLatin1(const std::string &text) {
  std::string result;
  for (char character : text) result += EncodeUtf8(uint8_t(character));
  return result;
}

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
    int error, event;
    if (x_->FixesQueryExtension && x_->FixesQueryExtension(display_, &event, &error)) {
      constexpr unsigned long kNewOwner = 1;
      x_->FixesSelectSelectionInput(display_, window_, Name("CLIPBOARD"), kNewOwner);
      owner_event_ = event;
    }
    desktop->listeners.push_back([this](const x11::Event &event) { Take(event); });
  }

  void Watch(std::function<void()> replaced) {
    if (!replaced_) replaced_ = std::move(replaced);
  }

  // What isn't a text takes the place of another program's text, too.
  void Offer(std::string text, std::function<void()> replaced) {
    text_ = std::move(text);
    replaced_ = std::move(replaced);
    x_->SetSelectionOwner(display_, Name("CLIPBOARD"), window_, 0);
    if (!text_.empty()) x_->SetSelectionOwner(display_, Name("PRIMARY"), window_, 0);
  }

  void Ask(std::shared_ptr<Answer> answer) {
    Finish("");  // half a text is worse than none
    answer_ = answer;
    x11::Id owner = x_->GetSelectionOwner(display_, Name("CLIPBOARD"));
    if (owner && owner != window_) return AskFor("TARGETS");
    Tell([](Answer &answer) { answer.ours = true; });
    Finish("");
  }

 private:
  struct Transfer {
    std::string text;
    x11::Id type;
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
  void Finish(std::string text) {
    Tell([&](Answer &answer) { answer.text = std::move(text), answer.done = true; });
    answer_.reset();
    property_ = 0;
    taken_ = std::string();
  }

  void Take(const x11::Event &event) {
    if (event.head.type == x11::kSelectionRequest) Serve(event.request);
    // Without word of others' owners, at least the end of the own offer tells of the first one.
    bool replaced = owner_event_ ? event.head.type == owner_event_ && event.owner.owner != window_
                                 : event.head.type == x11::kSelectionLost && event.loss.selection == Name("CLIPBOARD");
    if (replaced && replaced_) replaced_();
    if (event.head.type == x11::kAnswer && event.head.window == window_) TakeAnswer(event.answer);
    if (event.head.type != x11::kPropertyChange) return;
    if (event.property.state) return SendPart({event.head.window, event.property.subject});
    if (event.head.window == window_ && in_parts_ && event.property.subject == property_) TakePart();
  }

  // Each question has a property of its own: who was given up may still write to his.
  void AskFor(const char *type) {
    constexpr const char *kProperties[] = {"MORPHOS_CLIP_0", "MORPHOS_CLIP_1", "MORPHOS_CLIP_2", "MORPHOS_CLIP_3",
                                           "MORPHOS_CLIP_4", "MORPHOS_CLIP_5", "MORPHOS_CLIP_6", "MORPHOS_CLIP_7"};
    property_ = Name(kProperties[questions_++ % std::size(kProperties)]);
    in_parts_ = false;
    x_->ConvertSelection(display_, Name("CLIPBOARD"), Name(type), property_, window_, 0);
  }

  // Reads and deletes the property. What isn't of this format is as good as empty.
  std::string ReadProperty(int wanted_format, x11::Id *type) {
    unsigned char *data = nullptr;
    int format;
    unsigned long count = 0, rest;
    x_->GetWindowProperty(display_, window_, property_, 0, long(kLongest / 4), true, 0, type, &format, &count, &rest,
                          &data);
    std::string content;
    size_t size = format == kWords ? sizeof(long) : 1;
    if (data && format == wanted_format) content.assign(reinterpret_cast<char *>(data), count * size);
    if (data) x_->Free(data);
    return content;
  }

  void TakeAnswer(const x11::AnswerEvent &event) {
    if (!property_ || (event.property && event.property != property_)) return;  // too late
    x11::Id type = 0;
    if (event.target == Name("TARGETS")) return ChooseType(event.property ? ReadProperty(kWords, &type) : "");
    if (!event.property) return Finish("");
    std::string text = ReadProperty(kBytes, &type);
    in_parts_ = type == Name("INCR");
    if (!in_parts_) Finish(ToText(std::move(text), type));
  }

  // The types are numbers of names. Who doesn't tell them may still have a text.
  void ChooseType(const std::string &types) {
    if (types.empty()) return AskFor(kLatin1);
    for (const char *type : kTextTypes) {
      for (size_t place = 0; place < types.size(); place += sizeof(x11::Id)) {
        x11::Id offered;
        memcpy(&offered, &types[place], sizeof offered);
        if (offered == Name(type)) return AskFor(type);
      }
    }
    Finish("");
  }

  // Some programs answer with what they have, whatever they were asked for.
  std::string ToText(std::string content, x11::Id type) {
    if (type == Name(kLatin1)) return FromLatin1(content);
    bool is_utf8 = type == Name(kUTF8) || type == Name("text/plain;charset=utf-8") || type == Name(kPlain);
    return is_utf8 ? std::move(content) : "";
  }

  void TakePart() {
    x11::Id type = 0;
    bool wanted = false;
    Tell([&](Answer &answer) { wanted = !answer.done, ++answer.parts; });
    if (!wanted) return Finish("");
    std::string part = ReadProperty(kBytes, &type);
    if (part.empty()) return Finish(ToText(std::move(taken_), taken_type_));
    taken_type_ = type;
    taken_ += part;
    if (taken_.size() > kLongest) Finish("");
  }

  void Serve(const x11::RequestEvent &request) {
    x11::Id property = request.property ? request.property : request.target;
    bool known = request.target == Name("TARGETS");
    if (known) {
      x11::Id targets[std::size(kTextTypes) + 1] = {request.target};
      size_t count = 1;
      for (const char *type : kTextTypes)
        if (!text_.empty()) targets[count++] = Name(type);
      x_->ChangeProperty(display_, request.requestor, property, Name("ATOM"), kWords, kReplace,
                         reinterpret_cast<unsigned char *>(targets), int(count));
    }
    for (const char *type : kTextTypes) {
      if (known || text_.empty() || request.target != Name(type)) continue;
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

  void StartSending(x11::Id to, x11::Id property, x11::Id target) {
    Transfer transfer = {target == Name(kLatin1) ? ToLatin1(text_) : text_,
                         target == Name("TEXT") ? Name(kUTF8) : target};
    if (transfer.text.size() <= kPart) return Write(to, property, transfer, transfer.text.size());
    auto size = long(transfer.text.size());
    transfers_[{to, property}] = std::move(transfer);
    x_->SelectInput(display_, to, x11::kPropertyEvents);
    x_->ChangeProperty(display_, to, property, Name("INCR"), kWords, kReplace,
                       reinterpret_cast<const unsigned char *>(&size), 1);
  }

  void Write(x11::Id to, x11::Id property, const Transfer &transfer, size_t size) {
    x_->ChangeProperty(display_, to, property, transfer.type, kBytes, kReplace,
                       reinterpret_cast<const unsigned char *>(transfer.text.data() + transfer.sent), int(size));
  }

  // The last part is empty.
  void SendPart(std::pair<x11::Id, x11::Id> place) {
    auto found = transfers_.find(place);
    if (found == transfers_.end()) return;
    Transfer &transfer = found->second;
    size_t size = std::min(kPart, transfer.text.size() - transfer.sent);
    Write(place.first, place.second, transfer, size);
    transfer.sent += size;
    if (!size) transfers_.erase(found);
  }

  const x11::Library *x_;
  x11::Display *display_;
  x11::Id window_;
  std::string text_;                                           // what is offered
  std::function<void()> replaced_;                             // null: nobody wants to know
  int owner_event_ = 0;                                        // its type; 0: this desktop doesn't tell
  std::map<std::pair<x11::Id, x11::Id>, Transfer> transfers_;  // by window and property
  std::shared_ptr<Answer> answer_;
  unsigned questions_ = 0;
  x11::Id property_ = 0;  // where the answer will be; 0: none is awaited
  bool in_parts_ = false;
  std::string taken_;  // so far
  x11::Id taken_type_ = 0;
};

Clipboard &Of(HostDesktop *desktop) {
  static HostDesktop *owner;  // a process that was forked has a connection of its own
  static Clipboard *clipboard;
  if (std::exchange(owner, desktop) != desktop) clipboard = new Clipboard(desktop);
  return *clipboard;
}
}  // namespace

void OfferTextToDesktop(std::string text, std::function<void()> replaced) {
  PostToDesktop([text = std::move(text), replaced = std::move(replaced)](HostDesktop *desktop) {
    Of(desktop).Offer(text, replaced);
  });
}

void WatchDesktopClipboard(std::function<void()> replaced) {
  PostToDesktop([replaced = std::move(replaced)](HostDesktop *desktop) { Of(desktop).Watch(replaced); });
}

// Programs that don't answer, never come to an end, or die meanwhile, are given up.
bool AskDesktopForText(std::string *text) {
  constexpr auto kPatience = 5s, kSilence = 1s;
  auto answer = std::make_shared<Answer>();
  if (!CallDesktop([answer](HostDesktop *desktop) { Of(desktop).Ask(answer); })) return false;
  const auto end = std::chrono::steady_clock::now() + kPatience;
  std::unique_lock guard(answer->lock);
  for (int parts = -1; !answer->done && parts != answer->parts && std::chrono::steady_clock::now() < end;) {
    parts = answer->parts;
    answer->changed.wait_for(guard, kSilence, [&] { return answer->done || answer->parts != parts; });
  }
  answer->done = true;
  *text = std::move(answer->text);
  return !answer->ours;
}
}  // namespace morphos
