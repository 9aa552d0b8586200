// Adds up the times between the events of a MIDI file.
#include "midi_length.h"

#include <algorithm>

#include "base/bytes.h"

namespace {
// In ticks and microseconds a quarter note, in order of time.
class TempoMap {
 public:
  // Inserted from the back, because each track starts again at tick 0 and its changes may belong
  // before those of earlier tracks. Of changes at the same tick the one added last comes last, and
  // Measure goes on with it.
  void Add(uint64_t tick, uint32_t tempo) {
    if (count_ == kMost) return;
    int place = count_++;
    for (; place > 0 && changes_[place - 1].tick > tick; --place) changes_[place] = changes_[place - 1];
    changes_[place] = {tick, tempo};
  }
  // With 480 ticks a quarter and a change to 250000 at tick 960, tick 1440 is at (960 * 500000 +
  // 480 * 250000) / 480 / 1e6 = 1.25 seconds.
  double Measure(uint64_t ticks) const {
    uint64_t last = 0;
    // Until the first change MIDI's default holds, 120 quarter notes a minute.
    double tempo = 500000, sum = 0;
    for (int i = 0; i < count_ && changes_[i].tick <= ticks; ++i) {
      sum += double(changes_[i].tick - last) * tempo;
      last = changes_[i].tick;
      tempo = changes_[i].tempo;
    }
    return (sum + double(ticks - last) * tempo) / ticks_a_quarter / 1e6;
  }
  // Up to the song's last tick.
  uint64_t Find(double seconds) const {
    // Halves the range while first has begun by then and end has not. Tick 0 isn't measured, so it
    // is the answer for negative times.
    uint64_t first = 0, end = ticks + 1;
    while (end - first > 1) {
      const uint64_t middle = first + (end - first) / 2;
      (Measure(middle) <= seconds ? first : end) = middle;
    }
    return first;
  }

  uint64_t ticks = 0;  // of the whole song
  int ticks_a_quarter = 0;

 private:
  static constexpr int kMost = 2048;
  struct Change {
    uint64_t tick;
    uint32_t tempo;
  } changes_[kMost];
  int count_ = 0;
};

struct Events {
  const uint8_t *next, *end;

  size_t Left() const { return size_t(end - next); }
  bool ReadNumber(uint32_t *number) {
    *number = 0;
    // Seven bits a byte, and the high bit says that more follow: 0x81 0x48 is 1 * 128 + 72 = 200.
    // A fourth byte that still has it makes the number invalid.
    for (int i = 0; i < 4 && next < end; ++i) {
      *number = *number << 7 | (*next & 0x7F);
      if (!(*next++ & 0x80)) return true;
    }
    return false;
  }
  // Its data lies there; false when it goes on behind the end.
  bool ReadBlock(const uint8_t **data, uint32_t *size) {
    if (!ReadNumber(size) || *size > Left()) return false;
    *data = next;
    next += *size;
    return true;
  }
};
}  // namespace

// One event. False at the track's end.
static bool ReadEvent(Events *events, uint8_t *running, uint64_t tick, TempoMap *tempos) {
  if (!events->Left()) return false;
  const uint8_t *data;
  uint32_t size;
  // A byte without the high bit is already data, and the status of the event before holds on.
  if (*events->next & 0x80) *running = *events->next++;
  if (*running < 0x80) return false;
  if (*running == 0xFF) {
    if (!events->Left()) return false;
    const uint8_t type = *events->next++;
    if (!events->ReadBlock(&data, &size) || type == 0x2F) return false;
    // Three bytes, the highest first: 07 A1 20 is 500000.
    if (type == 0x51 && size == 3) tempos->Add(tick, uint32_t(data[0]) << 16 | uint32_t(data[1]) << 8 | data[2]);
    return true;
  }
  if (*running == 0xF0 || *running == 0xF7) return events->ReadBlock(&data, &size);
  // Program changes and channel pressure have one byte of data.
  size = *running >= 0xC0 && *running < 0xE0 ? 1 : 2;
  if (size > events->Left()) return false;
  events->next += size;
  return true;
}

// False when its times can't be told.
static bool ReadSong(const uint8_t *file, size_t size, TempoMap *tempos) {
  if (size < 14 || ReadU32BE(file) != 0x4D546864) return false;  // "MThd"
  const uint32_t header = ReadU32BE(file + 4);
  // The sign matters: a negative value means time code instead of ticks a quarter, and is refused
  // below.
  tempos->ticks_a_quarter = int16_t(ReadU16BE(file + 12));
  if (header < 6 || header > size - 8 || tempos->ticks_a_quarter <= 0) return false;
  const uint8_t *chunk = file + 8 + header, *const end = file + size;
  for (int track = ReadU16BE(file + 10); track > 0 && end - chunk >= 8; --track) {
    const uint32_t length = ReadU32BE(chunk + 4);
    // Damage ends the reading, but what the tracks before it gave still counts.
    if (ReadU32BE(chunk) != 0x4D54726B || length > size_t(end - chunk) - 8) break;  // "MTrk"
    Events events = {chunk + 8, chunk + 8 + length};
    chunk = events.end;
    uint64_t tick = 0;
    uint8_t running = 0;
    uint32_t delta;
    while (events.ReadNumber(&delta)) {
      // Added before the event is read, so the wait before the end mark is part of the song.
      tick += delta;
      if (!ReadEvent(&events, &running, tick, tempos)) break;
    }
    // The tracks play side by side, so the longest one decides.
    tempos->ticks = std::max(tempos->ticks, tick);
  }
  return true;
}

double MeasureMidi(const uint8_t *file, size_t size) {
  TempoMap tempos;
  return ReadSong(file, size, &tempos) ? tempos.Measure(tempos.ticks) : 0;
}

MidiTick FindMidiTick(const uint8_t *file, size_t size, double seconds) {
  TempoMap tempos;
  if (!ReadSong(file, size, &tempos)) return {};
  // Capped to fit an int; the seconds returned are those of the capped tick.
  const uint64_t tick = std::min<uint64_t>(tempos.Find(seconds), INT32_MAX);
  return {int(tick), tempos.Measure(tick)};
}
