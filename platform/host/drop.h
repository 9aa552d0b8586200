// Files that the user drags from the desktop into the window. One thread.
#pragma once
#include <string>
#include <vector>

#include "platform/host/x11.h"

inline namespace morphos {

struct HostDrop {
  int x, y;  // in the window
  std::vector<std::string> paths;
};

class HostDropTarget {
 public:
  void Open(const x11::Library *x, x11::Display *display, x11::Id window);
  void TakeMessage(const x11::MessageEvent &event);                // others than the target's are ignored
  bool TakeAnswer(const x11::AnswerEvent &event, HostDrop *drop);  // true when something was dropped

 private:
  x11::Id Name(const char *name) const { return x_->InternAtom(display_, name, false); }
  bool OffersFiles(const x11::MessageEvent &event) const;
  void Reply(const char *type, bool accepted) const;

  const x11::Library *x_ = nullptr;
  x11::Display *display_ = nullptr;
  x11::Id window_ = 0, source_ = 0;
  bool offers_files_ = false;
  int root_x_ = 0, root_y_ = 0;
};

}  // namespace morphos
