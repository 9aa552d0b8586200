// Messages that the system sends to programs. They come back when the program likes; those that did are deleted with
// the next one. Any thread.
#pragma once
#include <proto/exec.h>

inline namespace morphos {

template <class Letter>
class Outbox {
 public:
  void Send(MsgPort *port, Letter *letter) {  // takes it
    Collect();
    letter->reply_port = &back_;
    PutMsg(port, letter);
  }
  void Collect() {
    while (Message *letter = GetMsg(&back_)) delete static_cast<Letter *>(letter);
  }

 private:
  MsgPort back_;  // signals nobody
};

}  // namespace morphos
