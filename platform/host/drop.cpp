// The desktop's programs agree on messages for this: the source asks at each step, and the files come as a list of
// addresses when the user lets go.
#include "platform/host/drop.h"

#include <algorithm>
#include <string_view>

// Takes the receiving side when files are dragged between programs. Open marks the window as
// willing. TakeMessage then follows the source: it notes whether files are on offer, answers each
// position, and at the drop merely asks for the list. That arrives later as an event for
// TakeAnswer, which fills the HostDrop and tells the source that all is over. Offer, source and
// last position stay in members for the steps that follow.
inline namespace morphos {
namespace {
// A long, because Xlib takes data of 32-bit format as an array of longs, even where these have 64
// bits.
constexpr long kVersion = 5;
constexpr char kList[] = "text/uri-list";

int HexDigit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  c |= 0x20;
  return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

std::string Decode(std::string_view text) {
  std::string decoded;
  for (size_t i = 0; i < text.size(); ++i) {
    // A percent sign needs two hex digits after it: %20 becomes 2 << 4 | 0, a space, while the
    // sign in "100%" stays as it is.
    bool coded = text[i] == '%' && i + 2 < text.size() && HexDigit(text[i + 1]) >= 0 && HexDigit(text[i + 2]) >= 0;
    decoded += coded ? char(HexDigit(text[i + 1]) << 4 | HexDigit(text[i + 2])) : text[i];
    if (coded) i += 2;
  }
  return decoded;
}

// Those of files, one a line: file://host/path.
std::vector<std::string> ReadPaths(std::string_view list) {
  std::vector<std::string> paths;
  while (!list.empty()) {
    std::string_view line = list.substr(0, list.find_first_of("\r\n"));
    list.remove_prefix(std::min(line.size() + 1, list.size()));
    constexpr std::string_view kFile = "file://";
    if (!line.starts_with(kFile)) continue;
    size_t path = line.find('/', kFile.size());
    if (path != line.npos) paths.push_back(Decode(line.substr(path)));
  }
  return paths;
}
}  // namespace

void HostDropTarget::Open(const x11::Library *x, x11::Display *display, x11::Id window) {
  x_ = x;
  display_ = display;
  window_ = window;
  constexpr int kWords = 32, kReplace = 0;
  x->ChangeProperty(display, window, Name("XdndAware"), Name("ATOM"), kWords, kReplace,
                    reinterpret_cast<const unsigned char *>(&kVersion), 1);
}

void HostDropTarget::Reply(const char *type, bool accepted) const {
  x11::Event event = {};
  event.message.type = x11::kClientMessage;
  event.message.window = source_;
  event.message.subject = Name(type);
  event.message.format = 32;
  event.message.words[0] = long(window_);
  event.message.words[1] = accepted;
  bool is_status = type == std::string_view("XdndStatus");
  // The replies hold the action in different places: XdndStatus in the fifth word, XdndFinished in
  // the third.
  event.message.words[is_status ? 4 : 2] = accepted ? long(Name("XdndActionCopy")) : 0;
  x_->SendEvent(display_, source_, false, 0, &event);
}

// The first three types are in the message; if there are more, all are in a property of the source.
bool HostDropTarget::OffersFiles(const x11::MessageEvent &event) const {
  const long list = long(Name(kList));
  if (!(event.words[1] & 1)) return std::count(event.words + 2, event.words + 5, list);
  unsigned char *found = nullptr;
  x11::Id type;
  int format = 0;
  unsigned long count = 0, rest;
  constexpr long kMost = 1000;
  x_->GetWindowProperty(display_, x11::Id(event.words[0]), Name("XdndTypeList"), 0, kMost, false, Name("ATOM"), &type,
                        &format, &count, &rest, &found);
  auto *types = reinterpret_cast<long *>(found);
  const bool offers = found && format == 32 && std::count(types, types + count, list);
  if (found) x_->Free(found);
  return offers;
}

void HostDropTarget::TakeMessage(const x11::MessageEvent &event) {
  if (event.subject == Name("XdndEnter")) {
    offers_files_ = OffersFiles(event);
  } else if (event.subject == Name("XdndPosition")) {
    source_ = x11::Id(event.words[0]);
    // XdndDrop brings no position, so the last is kept for TakeAnswer. One word holds both halves:
    // 0x012C00C8 is 300, 200.
    root_x_ = event.words[2] >> 16 & 0xFFFF, root_y_ = event.words[2] & 0xFFFF;
    Reply("XdndStatus", offers_files_);
  } else if (event.subject == Name("XdndDrop")) {
    source_ = x11::Id(event.words[0]);
    x_->ConvertSelection(display_, Name("XdndSelection"), Name(kList), Name("XdndSelection"), window_,
                         static_cast<unsigned long>(event.words[2]));
  }
}

bool HostDropTarget::TakeAnswer(const x11::AnswerEvent &event, HostDrop *drop) {
  if (event.selection != Name("XdndSelection")) return false;
  unsigned char *list = nullptr;
  x11::Id type, child;
  int format;
  unsigned long count = 0, rest;
  constexpr long kMost = 1 << 20;  // words
  // Without a property the source couldn't deliver. No paths are read then, but XdndFinished still
  // goes out, so that the source can end.
  if (event.property)
    x_->GetWindowProperty(display_, window_, event.property, 0, kMost, true, 0, &type, &format, &count, &rest, &list);
  if (list) drop->paths = ReadPaths({reinterpret_cast<char *>(list), count});
  if (list) x_->Free(list);
  x_->TranslateCoordinates(display_, x_->DefaultRootWindow(display_), window_, root_x_, root_y_, &drop->x, &drop->y,
                           &child);
  Reply("XdndFinished", !drop->paths.empty());
  return !drop->paths.empty();
}
}  // namespace morphos
