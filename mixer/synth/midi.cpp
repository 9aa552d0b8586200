// Reads MIDI files: all tracks become one list, in frames instead of ticks, without what changes nothing.
#include "midi.h"

#include <vyr3/memory.h>

#include <algorithm>
#include <cstring>

#include "base/list.h"
#include "base/reader.h"

namespace {
// Turns a MIDI file into a score in two passes. A Reader walks through the tracks and pushes what
// it understands as TickEvents, then sorts them by time. A Groomer takes that list from front to
// back, since the tempo, banks and programs it keeps are those in force at the event in hand. It
// drops events without effect, turns ticks into frames and has the instruments looked up that the
// notes will need. The score's out_of_memory tells a shortage of memory from a bad file.
struct TickEvent {
  uint32_t ticks;
  uint32_t rank;  // among those of the same time
  uint8_t channel, type, a, b;
};

struct Parameter {
  uint8_t low, high;
  bool registered;
};

class Reader {
 public:
  explicit Reader(VYR_IOStream *io) : in_(io) {}
  bool ReadFile();

  List<TickEvent> events;
  double ticks_a_second = 0;  // for files that count in film frames
  int ticks_a_quarter = 0;    // for all others

 private:
  bool ReadHeader();
  bool ReadDivision();
  bool ReadTrack();
  bool ReadMeta(bool *end);
  void ReadMessage(int first);
  void ReadController(int controller, int value);
  uint32_t ReadLength();
  void Add(Synth_EventType type, int a, int b = 0) { AddFor(channel_, type, a, b); }
  void AddFor(int channel, Synth_EventType type, int a, int b);

  BlockReader in_;
  int format_ = 0, tracks_ = 0;
  uint64_t now_ = 0;
  uint32_t rank_ = 0;
  int status_ = 0, channel_ = 0;  // of the last message: the next one may leave them out
  Parameter parameters_[16] = {};
};
}  // namespace

// Seven bits a byte, highest first, and a set top bit says that another byte follows: 0x81 0x48
// gives 1 << 7 | 0x48, which is 200. Overlong numbers stick at UINT32_MAX instead of wrapping.
uint32_t Reader::ReadLength() {
  uint64_t length = 0;
  for (int byte = 0x80; byte & 0x80 && !in_.AtEnd();) {
    byte = in_.Get8();
    length = std::min<uint64_t>(length << 7 | (byte & 0x7F), UINT32_MAX);
  }
  return uint32_t(length);
}

// ReadTrack has checked that now_ is at most INT32_MAX, so the cast loses nothing. A failed push
// is noticed in the next round there; one follows, as a track has to finish with an end mark,
// which pushes nothing.
void Reader::AddFor(int channel, Synth_EventType type, int a, int b) {
  events.Push({uint32_t(now_), rank_++, uint8_t(channel), type, uint8_t(a), uint8_t(b)});
}

// ---- Messages ----

void Reader::ReadController(int controller, int value) {
  Parameter &parameter = parameters_[channel_];
  switch (controller) {
    case 0:
      return Add(kBank, value);
    case 6:
      if (!parameter.registered) return;
      if (!parameter.low && !parameter.high) return Add(kPitchBendRange, value);
      // 127 in both halves selects no parameter; data entry then sets the range to 2 semitones,
      // whatever the value.
      if (parameter.low == 127 && parameter.high == 127) return Add(kPitchBendRange, 2);
      return;
    case 7:
      return Add(kMainVolume, value);
    case 10:
      return Add(kPanning, value);
    case 11:
      return Add(kExpression, value);
    case 64:
      return Add(kPedal, value >= 64);
    case 98:
    case 100:
      // The halves may come in either order, as each controller keeps the other half. The last one
      // decides whether the number is a registered one.
      parameter = {uint8_t(value), parameter.high, controller == 100};
      return;
    case 99:
    case 101:
      parameter = {parameter.low, uint8_t(value), controller == 101};
      return;
    case 120:
      return Add(kAllSoundsOff, value);
    case 121:
      return Add(kResetControllers, value);
    case 123:
      return Add(kAllNotesOff, value);
  }
}

// With the top bit clear, first is already a data byte and the last status still holds. Data of
// messages that yield no event, such as channel pressure, is read too, or the next event would
// start in the wrong place.
void Reader::ReadMessage(int first) {
  if (first & 0x80) {
    status_ = first >> 4;
    channel_ = first & 15;
    first = in_.Get8();
  }
  const int a = first & 0x7F;
  const bool two = status_ == 8 || status_ == 9 || status_ == 10 || status_ == 11 || status_ == 14;
  const int b = two ? in_.Get8() & 0x7F : 0;
  switch (status_) {
    case 8:
      return Add(kNoteOff, a, b);
    case 9:
      return Add(kNoteOn, a, b);
    case 10:
      return Add(kKeyPressure, a, b);
    case 11:
      return ReadController(a, b);
    case 12:
      return Add(kProgram, a);
    case 14:
      return Add(kPitchWheel, a, b);
  }
}

bool Reader::ReadMeta(bool *end) {
  const int type = in_.Get8();
  const uint32_t length = ReadLength();
  *end = type == 0x2F;
  if (*end || in_.Failed()) return !in_.Failed();
  if (type != 0x51 || length < 3) return in_.Skip(length), !in_.Failed();
  uint8_t tempo[3];
  in_.Read(tempo, 3);
  in_.Skip(length - 3);
  // A tempo has three bytes but an event two values, so the lowest byte travels as the channel:
  // 500000 is 0x07A120, which gives a 0x07, b 0xA1 and channel 0x20.
  AddFor(tempo[2], kTempo, tempo[0], tempo[1]);
  return !in_.Failed();
}

// ---- Tracks ----

bool Reader::ReadTrack() {
  char id[4];
  if (in_.Read(id, 4) < 4 || memcmp(id, "MTrk", 4)) return false;
  const uint32_t length = in_.Get32BE();
  const int64_t chunk_end = in_.Place() + length;
  for (bool end = false; !end;) {
    now_ += ReadLength();
    const int first = in_.Get8();
    if (in_.Failed() || now_ > INT32_MAX || events.Failed()) return false;
    if (first == 0xFF) {
      if (!ReadMeta(&end)) return false;
    } else if (first == 0xF0 || first == 0xF7) {
      in_.Skip(ReadLength());
    } else {
      ReadMessage(first);
    }
  }
  // The end mark stops a track, not the chunk's length. What is left of the chunk is passed over,
  // so that the next track's id comes next.
  return in_.Place() >= chunk_end || in_.MoveTo(chunk_end);
}

// Film frames a second times ticks a frame, or ticks a quarter note.
bool Reader::ReadDivision() {
  // When negative, the high byte is minus the film frames a second and the low byte the ticks a
  // frame: 0xE728 gives 25 and 40, so 1000 ticks a second. Zero ticks fail either way, as SetTempo
  // divides by them.
  const int division = int16_t(in_.Get16BE());
  if (division >= 0) return (ticks_a_quarter = division) != 0;
  const int frames = -(division >> 8);
  ticks_a_second = (frames == 29 ? 30000 / 1001.0 : frames) * (division & 255);
  return ticks_a_second > 0;
}

bool Reader::ReadHeader() {
  char id[12];
  if (in_.Read(id, 4) < 4) return false;
  if (!memcmp(id, "RIFF", 4)) {
    in_.Skip(4);
    if (in_.Read(id, 12) < 12 || memcmp(id, "RMIDdata", 8) || in_.Read(id, 4) < 4) return false;
  }
  const uint32_t length = in_.Get32BE();
  if (memcmp(id, "MThd", 4) || length < 6) return false;
  format_ = in_.Get16BE();
  tracks_ = in_.Get16BE();
  if (!ReadDivision()) return false;
  in_.Skip(length - 6);
  return !in_.Failed() && format_ <= 2 && tracks_ && (format_ || tracks_ == 1);
}

bool Reader::ReadFile() {
  if (!ReadHeader()) return false;
  for (int track = 0; track < tracks_; ++track) {
    if (format_ != 2) now_ = 0;  // in format 2 they follow each other
    if (!ReadTrack()) return false;
  }
  // std::sort may swap equals, so the rank keeps the file's order at equal ticks: a program change
  // stays ahead of its note.
  std::sort(events.begin(), events.end(), [](const TickEvent &a, const TickEvent &b) {
    return a.ticks != b.ticks ? a.ticks < b.ticks : a.rank < b.rank;
  });
  return true;
}

// ---- From ticks to frames ----

namespace {
// What changes nothing is dropped, and so is the silence before the first note.
class Groomer {
 public:
  Groomer(const Reader &reader, Synth_Score *score) : reader_(reader), score_(score) { SetTempo(500000); }
  // False when the song is too long.
  bool Take(const TickEvent &event);

  List<Synth_Event> events;
  double time = 0;

 private:
  struct Channel {
    int program, bank;
  };
  void SetTempo(int tempo);
  bool HasBank(Synth_BankKind kind, int bank);
  bool Changes(Synth_Event *event);
  void Need(const Synth_Event &note);

  const Reader &reader_;
  Synth_Score *score_;
  Channel channels_[16] = {};
  int8_t known_banks_[2][128] = {};  // 0 not asked yet, 1 there, -1 not
  double frames_a_tick_ = 0;
  uint32_t last_ticks_ = 0;
  bool started_ = false;
};
}  // namespace

void Groomer::SetTempo(int tempo) {
  const double rate = score_->output.rate;
  frames_a_tick_ =
      reader_.ticks_a_quarter ? rate * tempo / 1e6 / reader_.ticks_a_quarter : rate / reader_.ticks_a_second;
}

bool Groomer::HasBank(Synth_BankKind kind, int bank) {
  int8_t &known = known_banks_[kind][bank];
  if (!known) known = Synth_HasBank(kind, bank) ? 1 : -1;
  return known > 0;
}

// Says whether the event alters its channel, and notes the new state. On the drum channel a
// program chooses the set, which is kept as the bank, and bank events are dropped. Channels start
// with program and bank 0, which must agree with Synth_Start. An unconfigured bank becomes 0 in
// the event itself, so playback sees the replaced number.
bool Groomer::Changes(Synth_Event *event) {
  Channel &channel = channels_[event->channel];
  const bool drums = event->channel == kDrumChannel;
  if (event->type != (drums ? kProgram : kBank)) {
    if (event->type == kBank) return false;
    if (event->type != kProgram) return true;
    if (channel.program == event->a) return false;
    channel.program = event->a;
    return true;
  }
  if (!HasBank(drums ? kDrumSet : kToneBank, event->a)) event->a = 0;
  if (channel.bank == event->a) return false;
  channel.bank = event->a;
  return true;
}

// Makes the bank's 128 slots when first needed. A miss is remembered too, so a missing file isn't
// tried again for the next note.
static Synth_Slot *Look(Synth_Score *score, Synth_BankKind kind, int bank, int number) {
  Synth_Slot *&slots = score->slots[kind][bank];
  if (!slots) slots = static_cast<Synth_Slot *>(VYR_AllocateZeroedMemory(128, sizeof(Synth_Slot)));
  if (!slots) return score->output.out_of_memory = true, nullptr;
  Synth_Slot *slot = &slots[number];
  if (!slot->looked_for) slot->instrument = Synth_TakeInstrument(&score->output, kind, bank, number);
  slot->looked_for = true;
  return slot->instrument ? slot : nullptr;
}

// Has to look in the same places as FindInstrument in song.cpp, which finds just what was loaded
// here.
void Groomer::Need(const Synth_Event &note) {
  const Channel &channel = channels_[note.channel];
  const bool drums = note.channel == kDrumChannel;
  const Synth_BankKind kind = drums ? kDrumSet : kToneBank;
  const int number = drums ? note.a : channel.program;
  // Bank 0 has what the others lack.
  if (!Look(score_, kind, channel.bank, number)) Look(score_, kind, 0, number);
}

bool Groomer::Take(const TickEvent &from) {
  Synth_Event event = {0, from.channel, from.type, from.a, from.b};
  // The tempo test must come first: a tempo's channel is a byte of its value and could index past
  // the 16 channels in Changes.
  const bool kept = from.type != kTempo && Changes(&event);
  if (from.type == kNoteOn) Need(event);
  // The time up to this event runs at the old tempo, so SetTempo comes later. started_ is set
  // later as well, which puts the first note at frame 0 together with what came before it. The sum
  // stays a double, so that rounding errors don't pile up.
  if (started_) time += (from.ticks - last_ticks_) * frames_a_tick_;
  started_ |= from.type == kNoteOn;
  last_ticks_ = from.ticks;
  if (from.type == kTempo) SetTempo(from.a << 16 | from.b << 8 | from.channel);
  if (time >= INT32_MAX - 1) return false;
  event.time = int(time + 0.5);
  if (kept) events.Push(event);
  return true;
}

bool Synth_ReadMidiFile(VYR_IOStream *io, Synth_Score *score) {
  Reader reader(io);
  if (!reader.ReadFile()) return score->output.out_of_memory |= reader.events.Failed(), false;
  Groomer groomer(reader, score);
  for (const TickEvent &event : reader.events) {
    if (!groomer.Take(event) || score->output.out_of_memory) return false;
  }
  // The time of the last event read, even if it was dropped. An end mark makes no event, so a
  // pause before it doesn't count.
  score->length = int(groomer.time + 0.5);
  groomer.events.Push({score->length, 0, kEndOfSong, 0, 0});
  if (groomer.events.Failed()) return score->output.out_of_memory = true, false;
  score->events = groomer.events.Take();
  return true;
}
