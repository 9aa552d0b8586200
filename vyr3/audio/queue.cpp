// A stream's queue: runs of equal data, each a list of blocks. Blocks are reused, so that a steady flow allocates
// nothing. The stream's lock guards it.
#include "queue_p.h"

#include <vyr3/memory.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/owner.h"

struct AudioBlock {
  AudioBlock *next;
  const uint8_t *data;                           // `own`, or the caller's
  size_t read, length;                           // bytes
  VYR_AudioStreamDataCompleteCallback complete;  // null for own data
  void *userdata;
  uint8_t own[];
};

namespace {

constexpr size_t kBlockSize = 8192;
constexpr int kMaxSpares = 4;

bool Fits(const AudioRun *run, const AudioLayout &layout, int freq) {
  return run && !run->flushed && run->freq == freq && run->layout.format == layout.format &&
         run->layout.channels == layout.channels && VYR_ChannelMapsMatch(layout.channels, run->layout.map, layout.map);
}

// The run that takes new data, or null without memory.
AudioRun *RunFor(AudioQueue *queue, const AudioLayout &layout, int freq) {
  if (Fits(queue->last, layout, freq)) return queue->last;
  auto *run = AllocateRecord<AudioRun>();
  if (!run) return nullptr;
  run->layout = layout;
  run->freq = freq;
  if (layout.map) {
    std::copy_n(layout.map, layout.channels, run->map_copy);
    run->layout.map = run->map_copy;
  }
  memset(run->history, VYR_GetSilenceValueForFormat(layout.format), sizeof run->history);

  VYR_FlushAudioQueue(queue);
  (queue->last ? queue->last->next : queue->first) = run;
  queue->last = run;
  return run;
}

void Append(AudioRun *run, AudioBlock *first, AudioBlock *last) {
  (run->last ? run->last->next : run->first) = first;
  run->last = last;
}

void ReleaseBlocks(AudioQueue *queue, AudioBlock *block) {
  while (block) {
    AudioBlock *next = block->next;
    if (block->complete) block->complete(block->userdata, block->data, int(block->length));
    SpareBlocks &spare = queue->spare[block->complete != nullptr];
    if (spare.count < kMaxSpares) {
      block->next = spare.first;
      spare.first = block;
      ++spare.count;
    } else {
      VYR_FreeMemory(block);
    }
    block = next;
  }
}

AudioBlock *NewBlock(AudioQueue *queue, bool for_callers_data) {
  SpareBlocks &spare = queue->spare[for_callers_data];
  AudioBlock *block = spare.first;
  if (block)
    spare.first = block->next, --spare.count;
  else
    block = static_cast<AudioBlock *>(VYR_AllocateMemory(sizeof(AudioBlock) + (for_callers_data ? 0 : kBlockSize)));
  if (block) *block = {.data = block->own};
  return block;
}

// The frames that follow the last one read.
struct Piece {
  const uint8_t *data;
  int frames;
};

// At most `frames` in a row.
Piece NextPiece(const AudioBlock *block, int frame_size, int64_t frames) {
  return {block->data + block->read, int(std::min<int64_t>(frames, (block->length - block->read) / frame_size))};
}

void Remember(AudioRun *run, Piece piece) {
  const int size = run->layout.FrameSize(), kept = kMarginFrames - std::min(piece.frames, kMarginFrames);
  memmove(run->history, run->history + (kMarginFrames - kept) * size, kept * size);
  memcpy(run->history + kept * size, piece.data + (piece.frames - (kMarginFrames - kept)) * size,
         (kMarginFrames - kept) * size);
}

// Calls use(piece) for each piece of the next frames, and takes them from the run.
template <class Use>
void TakeFrames(AudioQueue *queue, int64_t frames, Use use) {
  AudioRun *run = queue->first;
  const int frame_size = run->layout.FrameSize();
  run->frames -= frames;
  while (frames > 0) {
    AudioBlock *block = run->first;
    Piece piece = NextPiece(block, frame_size, frames);
    use(piece);
    Remember(run, piece);
    frames -= piece.frames;
    block->read += size_t(piece.frames) * frame_size;
    if (block->read < block->length) continue;

    if (!block->next && !block->complete && !run->flushed) {
      block->read = block->length = 0;  // more can go into it
      break;
    }
    run->first = block->next;
    if (!run->first) run->last = nullptr;
    block->next = nullptr;
    if (!block->complete) {
      ReleaseBlocks(queue, block);
    } else {
      (queue->finished ? queue->last_finished->next : queue->finished) = block;
      queue->last_finished = block;
    }
  }
}

}  // namespace

bool VYR_WriteToAudioQueue(AudioQueue *queue, const AudioLayout &layout, int freq, const void *data, size_t length) {
  if (!length) return true;
  const size_t capacity = kBlockSize - kBlockSize % layout.FrameSize();
  AudioBlock *tail = Fits(queue->last, layout, freq) ? queue->last->last : nullptr;
  const size_t room = tail && !tail->complete ? capacity - tail->length : 0;

  // All memory first: nothing is added when some is missing.
  AudioBlock *first = nullptr, *last = nullptr;
  bool failed = false;
  for (size_t ready = room; ready < length && !failed; ready += capacity) {
    AudioBlock *block = NewBlock(queue, false);
    if (block) last = (last ? last->next : first) = block;
    failed = !block;
  }
  AudioRun *run = failed ? nullptr : RunFor(queue, layout, freq);
  if (!run) {
    ReleaseBlocks(queue, first);
    return false;
  }

  run->frames += length / layout.FrameSize();
  auto *from = static_cast<const uint8_t *>(data);
  auto fill = [&](AudioBlock *block) {
    const size_t count = std::min(length, capacity - block->length);
    memcpy(block->own + block->length, from, count);
    block->length += count;
    from += count;
    length -= count;
  };
  if (room) fill(tail);
  for (AudioBlock *block = first; block; block = block->next) fill(block);
  if (first) Append(run, first, last);
  return true;
}

bool AddToAudioQueue(AudioQueue *queue, const AudioLayout &layout, int freq, const void *data, size_t length,
                     VYR_AudioStreamDataCompleteCallback complete, void *userdata) {
  OwnedMemory<AudioBlock> block(NewBlock(queue, true));
  AudioRun *run = block ? RunFor(queue, layout, freq) : nullptr;
  if (!run) return false;
  block->data = static_cast<const uint8_t *>(data);
  block->length = length;
  block->complete = complete;
  block->userdata = userdata;
  AudioBlock *added = block.Take();
  Append(run, added, added);
  run->frames += length / layout.FrameSize();
  return true;
}

void VYR_FlushAudioQueue(AudioQueue *queue) {
  if (queue->last) queue->last->flushed = true;
}

static void ReleaseRun(AudioQueue *queue, AudioRun *run) {
  ReleaseBlocks(queue, run->first);
  VYR_FreeMemory(run);
}

void PopAudioRun(AudioQueue *queue) {
  AudioRun *run = queue->first;
  SkipAudioFrames(queue, run->frames);  // the caller's memory goes back with the rest
  queue->first = run->next;
  if (!queue->first) queue->last = nullptr;
  ReleaseRun(queue, run);
}

void VYR_ClearAudioQueue(AudioQueue *queue) {
  AudioRun *run = queue->first;
  queue->first = queue->last = nullptr;  // the callbacks may add new data
  while (run) {
    AudioRun *next = run->next;
    ReleaseRun(queue, run);
    run = next;
  }
}

void VYR_DestroyAudioQueue(AudioQueue *queue) {
  VYR_ClearAudioQueue(queue);
  ReleaseFinishedBlocks(queue);
  for (SpareBlocks &spare : queue->spare)
    while (spare.first) VYR_FreeMemory(std::exchange(spare.first, spare.first->next));
}

int64_t VYR_GetAudioQueueQueued(const AudioQueue *queue) {
  int64_t bytes = 0;
  for (const AudioRun *run = queue->first; run; run = run->next) bytes += run->frames * run->layout.FrameSize();
  return bytes;
}

void VYR_ReadFromAudioQueue(AudioQueue *queue, int frames, void *output, const AudioLayout &layout, float gain) {
  const AudioLayout &from = queue->first->layout;
  auto *out = static_cast<uint8_t *>(output);
  TakeFrames(queue, frames, [&](Piece piece) {
    VYR_ConvertAudioChunk(piece.frames, piece.data, from, out, layout, gain);
    out += size_t(piece.frames) * layout.FrameSize();
  });
}

void ReadWithMargins(AudioQueue *queue, int frames, float *output, int channels, float gain) {
  AudioRun *run = queue->first;
  const AudioLayout floats = {VYR_AUDIO_F32, channels};
  VYR_ConvertAudioChunk(kMarginFrames, run->history, run->layout, output, floats, gain);
  output += kMarginFrames * channels;
  VYR_ReadFromAudioQueue(queue, frames, output, floats, gain);
  output += frames * channels;

  int missing = kMarginFrames;
  for (const AudioBlock *block = run->first; block && missing; block = block->next) {
    Piece piece = NextPiece(block, run->layout.FrameSize(), missing);
    VYR_ConvertAudioChunk(piece.frames, piece.data, run->layout, output, floats, gain);
    output += piece.frames * channels;
    missing -= piece.frames;
  }
  std::fill_n(output, missing * channels, 0.f);  // behind the end of a flushed run
}

void SkipAudioFrames(AudioQueue *queue, int64_t frames) {
  TakeFrames(queue, frames, [](Piece) {});
}

void ReleaseFinishedBlocks(AudioQueue *queue) {
  AudioBlock *blocks = queue->finished;
  queue->finished = nullptr;
  ReleaseBlocks(queue, blocks);
}
