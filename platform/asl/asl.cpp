// asl.library: the file requester. Each task that waits has a window of its own.
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <mutex>

#include <control.h>
#include <control_intuition.h>
#include <proto/asl.h>
#include <proto/intuition.h>

#include "base/paths.h"
#include "pattern.h"
#include "platform/controls/controls.h"
#include "platform/exec/inside.h"
#include "platform/intuition/intuition_p.h"

// Lets the user choose files or drawers and hands the choice back in the public fields of a
// FileRequester. AllocAslRequest turns tags into wishes; AslRequest passes these to a handler if
// one is set, else to a RequesterWindow that lives for that one call. There Enter fills the list,
// Accept makes a FileAnswer of the selection and the typed text, and Ask returns it once the
// dialog has ended. Requester::Take then keeps the answer, since the public fields point into its
// strings. AbortAslRequest and the window meet in shown and aborted, under the requester's lock.
inline namespace morphos {
namespace {
namespace fs = std::filesystem;
using namespace controls;

constinit std::atomic<FileAnswer (*)(void *data, const ShownFileRequester &requester)> handler = nullptr;
void *handler_data = nullptr;

// What programs hold as a FileRequester. The strings and vectors here own what its fr_ fields
// point to, so those pointers last until the next Take or until the requester is freed.
struct Requester : FileRequester {
  ShownFileRequester wishes;
  Window *parent = nullptr;
  std::string file, drawer;
  std::vector<std::string> names;
  std::vector<WBArg> arguments;

  std::mutex lock;  // of both that follow
  Dialog *shown = nullptr;
  bool aborted = false;

  void Take(FileAnswer answer);
};

// The strings are moved in before pointers to them are taken; changing names afterwards would
// leave arguments dangling. Without multiple selection fr_NumArgs stays 0, and the name is in
// fr_File alone.
void Requester::Take(FileAnswer answer) {
  drawer = std::move(answer.drawer);
  names = std::move(answer.names);
  file = names.empty() ? "" : names.front();
  arguments.clear();
  for (const std::string &name : names) arguments.push_back({nullptr, name.c_str()});
  fr_Drawer = drawer.c_str();
  fr_File = file.c_str();
  fr_NumArgs = wishes.many ? int32_t(names.size()) : 0;
  fr_ArgList = arguments.data();
}

std::string Join(const std::string &drawer, const std::string &name) {
  return drawer + (NeedsSeparator(drawer.c_str()) ? "/" : "") + name;
}

// "" is above all: the list of volumes.
std::string ParentOf(std::string drawer) {
  while (drawer.size() > 1 && drawer.back() == '/') drawer.pop_back();
  // The root and a bare volume have no drawer above them, so from there the way up leads to the
  // list of volumes.
  if (drawer == "/" || drawer.size() == VolumeLength(drawer.c_str())) return "";
  return drawer.substr(0, LastNamePlace(drawer.c_str()));
}

// Groups digits by three from the right, so that an inserted space doesn't move the places still
// to come: 1234567 becomes "1234 567", then "1 234 567".
std::string SizeText(uintmax_t size) {
  std::string digits = std::to_string(size);
  for (int place = int(digits.size()) - 3; place > 0; place -= 3) digits.insert(size_t(place), " ");
  return digits;
}
// Year first and fixed widths, so that Sort can compare dates as plain text. Empty when the file
// can't be examined or its time can't be converted.
std::string DateText(const fs::directory_entry &entry) {
  struct stat file;
  char text[32] = "";
  tm date;
  if (!stat(entry.path().c_str(), &file) && localtime_r(&file.st_mtime, &date))  // no calendar has some dates
    strftime(text, sizeof text, "%Y-%m-%d %H:%M", &date);
  return text;
}

// Names may have bytes that are no text; they must not spoil the rest of the line.
std::string Readable(const std::string &name) {
  // Just control bytes are replaced; those from 0x80 up stay, as UTF-8 needs them. The result is
  // for display, while names_ keeps the real name for paths.
  std::string text = name;
  for (char &c : text) {
    if (uint8_t(c) < ' ') c = '?';
  }
  return text;
}

class RequesterWindow {
 public:
  explicit RequesterWindow(Requester &requester)
      : requester_(requester),
        wishes_(requester.wishes),
        drawer_text_("", 200),
        file_text_(wishes_.file, 300),
        pattern_text_(wishes_.pattern, 300),
        drawer_label_("Drawer"),
        file_label_("File"),
        pattern_label_("Pattern"),
        parent_("Parent"),
        volumes_("Volumes"),
        accept_(wishes_.accept),
        cancel_(wishes_.cancel),
        list_({{"Name", 0}, {"Size", 90, true}, {"Date", 130}}, wishes_.many, {500, 300}),
        top_({&drawer_label_, &drawer_text_, &parent_, &volumes_}),
        file_row_({&file_label_, &file_text_}),
        pattern_row_({&pattern_label_, &pattern_text_}),
        buttons_({&accept_, &cancel_}),
        page_(Parts()),
        dialog_(&page_) {
    drawer_text_.stretch = file_text_.stretch = pattern_text_.stretch = list_.stretch = 1;
    Connect();
    std::error_code error;
    std::string start = wishes_.drawer;
    // Without a drawer it begins in the current directory. If that can't be told, the path is
    // empty and the added slash makes it the root.
    if (start.empty()) start = fs::current_path(error).string() + "/";
    // Must come before MakeCurrent, which searches the names that this fills in.
    Enter(start);
    // Return takes the given file; typing replaces the name under which to save.
    bool is_listed = MakeCurrent(wishes_.file);
    if (wishes_.save) file_text_.Select(0, wishes_.file.size());
    // The file field gets the focus for saving, or when the given name isn't on the list. With
    // drawers only, that field isn't on the page, so the list gets it.
    bool types = wishes_.save || (!wishes_.file.empty() && !is_listed);
    dialog_.SetFocus(types && !wishes_.drawers_only ? static_cast<Control *>(&file_text_) : &list_);
  }

  // False: cancelled, there is no screen, or nobody could answer.
  bool Ask(FileAnswer *answer) {
    if (!dialog_.Open({.parent = requester_.parent, .title = wishes_.title, .resizable = true, .closable = true}))
      return false;
    if (Change change; !CanAnyoneAnswer()) return false;
    // The dialog is made known before it runs: an abort that came earlier makes Show false and Run
    // is skipped, a later one finds the dialog and closes it.
    bool accepted = Show(&dialog_) && dialog_.Run() == kAccepted;
    // Takes the pointer back before the dialog is destroyed with this window, so that a late abort
    // finds nothing to close.
    Show(nullptr);
    if (accepted) *answer = chosen_;
    return accepted;
  }

 private:
  static constexpr int kAccepted = 1, kCancelled = 0;

  // Says what AbortAslRequest has to close. False when it was called already.
  bool Show(Dialog *dialog) {
    std::lock_guard guard(requester_.lock);
    // Setting the pointer and reading the flag under one lock leaves no gap: either Show sees the
    // abort, or the abort sees the dialog.
    requester_.shown = dialog;
    return !requester_.aborted;
  }

  // Runs while page_ is being initialised, so it may use just wishes_ and the addresses of members
  // declared before page_.
  std::vector<Control *> Parts() {
    std::vector<Control *> parts = {&top_, &list_};
    if (!wishes_.drawers_only) parts.push_back(&file_row_);
    if (wishes_.patterns) parts.push_back(&pattern_row_);
    parts.push_back(&buttons_);
    return parts;
  }

  // The callbacks hold this, so the window must stay at its address while the dialog can call
  // them.
  void Connect() {
    parent_.on_press = [this] { GoUp(); };
    volumes_.on_press = [this] { Enter(""); };
    accept_.on_press = [this] { Accept(); };
    cancel_.on_press = [this] { dialog_.End(kCancelled); };
    drawer_text_.on_return = [this] { return Enter(drawer_text_.text()), true; };
    // Entering the same drawer again reads it anew, now with the changed pattern.
    pattern_text_.on_return = [this] { return Enter(drawer_), true; };
    list_.on_change = [this] { ShowSelection(); };
    list_.on_open = [this] {
      int line = list_.current();
      // When drawers are wanted, a current line that isn't selected doesn't count as chosen;
      // opening then accepts the drawer in the text field instead of going into that line.
      bool chosen = !wishes_.drawers_only || !list_.Selection().empty();  // else it is the one that is shown
      if (line >= 0 && IsDrawer(line) && chosen)
        Enter(PathOf(line));
      else
        Accept();
    };
    list_.on_heading = [this](int column) { Sort(column); };
    dialog_.on_key = [this](const KeyPress &key) {
      if (key.code != kBackspace && !key.IsCommand('p')) return false;
      return GoUp(), true;
    };
    dialog_.SetKeys(&accept_, &cancel_);
  }

  // The strong style doubles as the mark of a drawer, and the volumes carry it too. A line has the
  // same index here as in names_.
  bool IsDrawer(int line) const { return list_.lines()[size_t(line)].strong; }
  // In the list of volumes the names are paths already: "RAM:" stays as it is, while "src" in a
  // drawer gets that drawer before it and a slash behind.
  std::string PathOf(int line) const {
    const std::string &name = names_[size_t(line)];
    return drawer_.empty() ? name : Join(drawer_, name) + "/";
  }

  void GoUp() {
    std::string from = drawer_;
    while (from.size() > 1 && from.back() == '/') from.pop_back();
    // Keeps the last name of the drawer being left, so that it becomes the current line above:
    // "/home/me" leaves "me". With no separator find_last_of gives npos, and adding 1 wraps to 0,
    // which erases nothing.
    from.erase(0, from.find_last_of(":/") + 1);
    Enter(ParentOf(drawer_));
    MakeCurrent(from);
  }

  bool MakeCurrent(const std::string &name) {  // false when it isn't listed
    auto found = std::find(names_.begin(), names_.end(), name);
    if (found == names_.end()) return false;
    list_.SetCurrent(int(found - names_.begin()));
    return true;
  }

  // "" shows the volumes. A drawer that can't be read is shown as empty, and says so.
  void Enter(const std::string &drawer) {
    // Keeps a name and its line together, so that sorting can't part them.
    struct Found {
      std::string name;
      List::Line line;
    };
    std::vector<Found> found;
    // The argument may be drawer_ itself, as from the pattern field; the assignment then changes
    // nothing.
    drawer_ = drawer;
    if (drawer.empty()) {
      for (const char *volume : {"/", "PROGDIR:", "RAM:", "ENVARC:"})
        found.push_back({volume, {{volume, "", ""}, true}});
      if (const char *home = getenv("HOME")) found.insert(found.begin(), {home, {{home, "", "Home"}, true}});
    } else {
      std::error_code error;
      FilePattern pattern(wishes_.patterns ? pattern_text_.text() : wishes_.pattern);
      // The forms with an error code end the loop where others would throw; what was read up to
      // then stays listed.
      for (fs::directory_iterator entry(HostPath(drawer.c_str()), error), end; !error && entry != end;
           entry.increment(error)) {
        std::string name = entry->path().filename().string();
        std::error_code unknown;
        bool is_drawer = entry->is_directory(unknown);
        // Names with a leading dot are left out. The pattern applies to files alone, so that one
        // can still go through drawers that don't fit it.
        if (name[0] == '.' || (!is_drawer && (wishes_.drawers_only || !pattern.Fits(name)))) continue;
        uintmax_t size = is_drawer ? 0 : entry->file_size(unknown);
        found.push_back({name, {{Readable(name), is_drawer ? "Drawer" : SizeText(size), DateText(*entry)}, is_drawer}});
      }
      // The empty name marks a line that is no file: ShowSelection passes over it, and the file
      // field keeps its text.
      if (error) found.push_back({"", {{"This drawer can't be read: " + error.message(), "", ""}}});
    }
    // Drawers first; the volumes stay as they are.
    if (!drawer.empty()) {
      // Case doesn't count here, and names that differ in nothing else keep the order in which the
      // directory gave them.
      std::stable_sort(found.begin(), found.end(), [](const Found &a, const Found &b) {
        if (a.line.strong != b.line.strong) return a.line.strong;
        return strcasecmp(a.name.c_str(), b.name.c_str()) < 0;
      });
    }
    std::vector<List::Line> lines;
    names_.clear();
    for (Found &each : found) {
      names_.push_back(std::move(each.name));
      lines.push_back(std::move(each.line));
    }
    list_.SetLines(std::move(lines));
    drawer_text_.SetText(drawer);
  }

  // By a column; once more: the other way round.
  void Sort(int column) {
    // Enter has sorted by name already, so the first press on Name finds column 0 in use and turns
    // the order round; another column starts ascending.
    descending_ = column == sorted_by_ && !descending_;
    sorted_by_ = column;
    // Sorts indices instead of lines, so that names_ can be put into the same order afterwards.
    std::vector<int> order(names_.size());
    for (size_t i = 0; i < order.size(); ++i) order[i] = int(i);
    const auto lines = list_.lines();
    std::stable_sort(order.begin(), order.end(), [&](int a, int b) {
      const List::Line &first = lines[size_t(a)], &second = lines[size_t(b)];
      // Comes before the direction is looked at, so drawers stay on top in descending order too.
      if (first.strong != second.strong) return first.strong;
      const std::string &x = first.cells[size_t(column)], &y = second.cells[size_t(column)];
      // Sizes are texts, and of two with different lengths the shorter is the smaller number:
      // "999" comes before "1 000", which plain text order would turn round. Equal lengths compare
      // digit by digit.
      int difference =
          column == 1 && x.size() != y.size() ? (x.size() < y.size() ? -1 : 1) : strcasecmp(x.c_str(), y.c_str());
      return descending_ ? difference > 0 : difference < 0;
    });
    std::vector<List::Line> sorted;
    std::vector<std::string> names;
    for (int line : order) {
      sorted.push_back(lines[size_t(line)]);
      names.push_back(names_[size_t(line)]);
    }
    names_ = std::move(names);
    list_.SetLines(std::move(sorted));
  }

  void ShowSelection() {
    int line = list_.current();
    if (line < 0) return;
    // A selected drawer appears in the drawer field while drawer_ stays what the list shows;
    // Accept reads that field when drawers are wanted. Selecting a file puts the shown drawer
    // back.
    if (IsDrawer(line))
      drawer_text_.SetText(PathOf(line));
    else if (!names_[size_t(line)].empty())
      drawer_text_.SetText(drawer_), file_text_.SetText(names_[size_t(line)]);
  }

  bool MayReplace(const std::string &path) {
    std::error_code error;
    if (!wishes_.save || !fs::exists(HostPath(path.c_str()), error)) return true;
    EasyStruct question;
    question.es_Title = wishes_.title.c_str();
    question.es_TextFormat = "%s is already there.\nShall it be replaced?";
    question.es_GadgetFormat = "Replace|Cancel";
    const uintptr_t name = reinterpret_cast<uintptr_t>(path.c_str());
    // The leftmost gadget of several answers 1 and the last one 0, so 1 is Replace. With another
    // answer Accept returns and the requester stays open.
    return EasyRequestArgs(dialog_.window(), &question, nullptr, &name) == 1;
  }

  void Accept() {
    std::vector<std::string> names;
    for (int line : list_.Selection()) {
      if (wishes_.drawers_only || !IsDrawer(line)) names.push_back(names_[size_t(line)]);
    }
    const std::string &typed = file_text_.text();
    // Several selected drawers are returned as names within drawer_. For one or none the drawer
    // field is the whole answer; while it is empty, as over the volumes, the dialog goes on.
    if (wishes_.drawers_only) {
      // One is told by the drawer alone.
      chosen_ = {names.size() > 1 ? drawer_ : drawer_text_.text(),
                 names.size() > 1 ? names : std::vector<std::string>()};
      if (!chosen_.drawer.empty()) dialog_.End(kAccepted);
      return;
    }
    // A multiple selection counts while the field still holds one of its names. With a.txt and
    // b.txt selected and c.txt typed, the answer is c.txt alone.
    if (names.size() < 2 || std::find(names.begin(), names.end(), typed) == names.end()) names = {typed};
    if (typed.empty()) return;
    std::error_code error;
    // Names on the list may look like paths.
    bool listed = std::find(names_.begin(), names_.end(), typed) != names_.end();
    bool whole = !listed && (typed[0] == '/' || VolumeLength(typed.c_str()));
    std::string path = whole ? typed : Join(drawer_, typed);
    // A drawer's name in the file field leads into that drawer instead of ending the dialog. path
    // is complete before the field is emptied, and typed isn't read after that.
    if (fs::is_directory(HostPath(path.c_str()), error)) {
      file_text_.SetText("");
      return Enter(path);
    }
    if (!MayReplace(path)) return;
    // Splits the path again, so that a typed whole path returns its own drawer and not the one on
    // show.
    const size_t name = LastNamePlace(path.c_str());
    chosen_ = {names.size() > 1 ? drawer_ : path.substr(0, name),
               names.size() > 1 ? names : std::vector{path.substr(name)}};
    dialog_.End(kAccepted);
  }

  // Members are initialised in this order: wishes_ before the controls made from it, the controls
  // before the rows that point to them, then page_ and last dialog_.
  Requester &requester_;
  const ShownFileRequester &wishes_;
  TextField drawer_text_, file_text_, pattern_text_;
  Label drawer_label_, file_label_, pattern_label_;
  Button parent_, volumes_, accept_, cancel_;
  List list_;
  Row top_, file_row_, pattern_row_;
  ButtonRow buttons_;
  Column page_;
  Dialog dialog_;
  std::string drawer_;              // that is shown
  std::vector<std::string> names_;  // of its lines
  int sorted_by_ = 0;
  bool descending_ = false;
  FileAnswer chosen_;
};
}  // namespace

void *AllocAslRequest(uint32_t type, const TagItem *tags) {
  // The tables tie tags to members, so a new text or switch needs just a line here. A text tag
  // with null data gives an empty string, and tags in neither table, other than the window's, are
  // passed over.
  constexpr struct {
    uint32_t tag;
    std::string ShownFileRequester::*text;
  } kTexts[] = {
      {ASLFR_TitleText, &ShownFileRequester::title},      {ASLFR_PositiveText, &ShownFileRequester::accept},
      {ASLFR_NegativeText, &ShownFileRequester::cancel},  {ASLFR_InitialFile, &ShownFileRequester::file},
      {ASLFR_InitialDrawer, &ShownFileRequester::drawer}, {ASLFR_InitialPattern, &ShownFileRequester::pattern}};
  constexpr struct {
    uint32_t tag;
    bool ShownFileRequester::*wish;
  } kWishes[] = {{ASLFR_DoPatterns, &ShownFileRequester::patterns},
                 {ASLFR_DoMultiSelect, &ShownFileRequester::many},
                 {ASLFR_DoSaveMode, &ShownFileRequester::save},
                 {ASLFR_DrawersOnly, &ShownFileRequester::drawers_only}};
  if (type != ASL_FileRequest || Fails("AllocAslRequest")) return nullptr;
  auto *requester = new Requester;
  for (; tags && tags->tag; ++tags) {
    if (tags->tag == ASLFR_Window) requester->parent = reinterpret_cast<Window *>(tags->data);
    for (const auto &[tag, text] : kTexts)
      if (tag == tags->tag) requester->wishes.*text = tags->data ? reinterpret_cast<const char *>(tags->data) : "";
    for (const auto &[tag, wish] : kWishes)
      if (tag == tags->tag) requester->wishes.*wish = tags->data;
  }
  return requester;
}

bool AslRequest(void *request, const TagItem *) {
  auto *requester = static_cast<Requester *>(static_cast<FileRequester *>(request));
  FileAnswer answer;
  auto *function = handler.load();
  // A handler takes the place of the window and says in accepted whether there is an answer; Ask
  // says it by its result. On false Take isn't reached, so the fields keep what an earlier request
  // left there.
  if (function) {
    answer = function(handler_data, requester->wishes);
    if (!answer.accepted) return false;
  } else if (!RequesterWindow(*requester).Ask(&answer)) {
    return false;
  }
  requester->Take(std::move(answer));
  return true;
}

void AbortAslRequest(void *request) {
  auto *requester = static_cast<Requester *>(static_cast<FileRequester *>(request));
  // Held until Close has returned: Ask needs the same lock to withdraw the dialog, so it can't
  // destroy it in the meantime.
  std::lock_guard guard(requester->lock);
  requester->aborted = true;
  if (requester->shown) requester->shown->Close();
}

void FreeAslRequest(void *request) { delete static_cast<Requester *>(static_cast<FileRequester *>(request)); }

void OnFileRequester(FileAnswer (*function)(void *data, const ShownFileRequester &requester), void *data) {
  // The data goes first, so that a task which loads the newly set function finds its data in
  // place.
  handler_data = data;
  handler = function;
}
}  // namespace morphos
