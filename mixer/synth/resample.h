// Reads recordings at any speed, by drawing lines between their samples. Any thread.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstring>

enum Synth_Way { kOnce, kRound, kToAndFro };

// Where a voice is in its recording. Places have 12 fraction bits.
struct Synth_Cursor {
  const int16_t *pcm;                  // two more stand behind the last one
  int64_t length, loop_from, loop_to;  // 0 <= loop_from < loop_to <= length
  int64_t place;
  int32_t step;  // not 0, at most kSynthMostStep either way; below 0 on the way back
};
constexpr int32_t kSynthMostStep = 1 << 22;
constexpr int kSynthMostFrames = 256;  // at a time: that many steps fit into 32 bits

// Brings a place behind the loop's end back into it. Past the end of what has no loop: false.
inline bool Synth_Turn(Synth_Cursor *cursor, Synth_Way way) {
  const int64_t loop = cursor->loop_to - cursor->loop_from;
  if (way == kOnce) return cursor->place <= cursor->length;
  if (cursor->step > 0 ? cursor->place < cursor->loop_to : cursor->place > cursor->loop_from) return true;
  if (way == kRound) return cursor->place = cursor->loop_from + (cursor->place - cursor->loop_from) % loop, true;
  // How far it is on the whole way, to and fro.
  const int64_t from_start = cursor->place - cursor->loop_from;
  const int64_t gone = (cursor->step > 0 ? from_start : 2 * loop - from_start) % (2 * loop);
  const int32_t speed = std::abs(cursor->step);
  cursor->place = cursor->loop_from + (gone < loop ? gone : 2 * loop - gone);
  cursor->step = gone < loop ? speed : -speed;
  return true;
}

inline int16_t Synth_Between(const int16_t *pcm, int fraction) {
  return int16_t(pcm[0] + ((pcm[1] - pcm[0]) * fraction >> 12));
}

// What is heard at the end of a recording.
inline int16_t Synth_LastSample(const Synth_Cursor &cursor) { return cursor.pcm[(cursor.length >> 12) - 1] / 2; }

// The next frames. How many: fewer when the recording ends. This one is the judge of the other.
inline int Synth_ResamplePlain(Synth_Cursor *cursor, Synth_Way way, int16_t *to, int count) {
  for (int i = 0; i < count; ++i) {
    if (!Synth_Turn(cursor, way)) return i;
    const bool last = way == kOnce && cursor->place == cursor->length;
    to[i] = last ? Synth_LastSample(*cursor) : Synth_Between(cursor->pcm + (cursor->place >> 12), cursor->place & 4095);
    cursor->place += cursor->step;
  }
  return count;
}

// How many steps there are before the place where something else happens.
inline int Synth_CountSteps(const Synth_Cursor &cursor, Synth_Way way, int most) {
  const int64_t to = way == kOnce ? cursor.length : cursor.step > 0 ? cursor.loop_to : cursor.loop_from;
  const int64_t way_left = cursor.step > 0 ? to - cursor.place : cursor.place - to;
  const int32_t speed = std::abs(cursor.step);
  if (way_left > int64_t(speed) * (most - 1)) return most;
  return (int32_t(way_left) + speed - 1) / speed;
}

inline void Synth_ResampleRun(const Synth_Cursor &cursor, int16_t *to, int count) {
  const int16_t *pcm = cursor.pcm + (cursor.place >> 12);
  int32_t place = cursor.place & 4095;
  if (!place && cursor.step == 4096) {
    memcpy(to, pcm, count * sizeof *to);
    return;
  }
  for (int i = 0; i < count; ++i, place += cursor.step) to[i] = Synth_Between(pcm + (place >> 12), place & 4095);
}

// The same, a run at a time.
inline int Synth_Resample(Synth_Cursor *cursor, Synth_Way way, int16_t *to, int count) {
  int done = 0;
  while (done < count && Synth_Turn(cursor, way)) {
    if (way == kOnce && cursor->place == cursor->length) {
      to[done++] = Synth_LastSample(*cursor);
      cursor->place += cursor->step;
      continue;
    }
    const int run = Synth_CountSteps(*cursor, way, count - done);
    Synth_ResampleRun(*cursor, to + done, run);
    cursor->place += int64_t(cursor->step) * run;
    done += run;
  }
  return done;
}
