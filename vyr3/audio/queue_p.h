// What was put into a stream and not yet got. The stream's lock guards it.
#pragma once
#include "convert_p.h"

constexpr int kMarginFrames = 6;  // on each side of the frames that are resampled

struct AudioBlock;

// Consecutive data of one kind.
struct AudioRun {
  AudioRun *next;
  AudioLayout layout;  // its map is map_copy or null
  int freq;
  int map_copy[kMaxAudioChannels];
  bool flushed;    // complete: nothing will be added
  int64_t frames;  // unread
  AudioBlock *first, *last;
  uint8_t history[kMarginFrames * kMaxAudioChannels * 4];  // the last frames that were read, silence at first
};

struct SpareBlocks {
  AudioBlock *first;
  int count;
};

struct AudioQueue {
  AudioRun *first, *last;
  SpareBlocks spare[2];                  // for reuse: with memory of their own, and for the caller's
  AudioBlock *finished, *last_finished;  // the caller's, read to their end
};

// Adds whole frames. False with an error: then nothing was added, and complete won't be called.
bool VYR_WriteToAudioQueue(AudioQueue *queue, const AudioLayout &layout, int freq, const void *data, size_t length);
bool AddToAudioQueue(AudioQueue *queue, const AudioLayout &layout, int freq, const void *data, size_t length,
                     VYR_AudioStreamDataCompleteCallback complete, void *userdata);

void VYR_FlushAudioQueue(AudioQueue *queue);
void VYR_ClearAudioQueue(AudioQueue *queue);
void VYR_DestroyAudioQueue(AudioQueue *queue);
int64_t VYR_GetAudioQueueQueued(const AudioQueue *queue);  // bytes

// Of the first run. There must be that many frames.
void VYR_ReadFromAudioQueue(AudioQueue *queue, int frames, void *output, const AudioLayout &layout, float gain);
void ReadWithMargins(AudioQueue *queue, int frames, float *output, int channels, float gain);
void SkipAudioFrames(AudioQueue *queue, int64_t frames);
void PopAudioRun(AudioQueue *queue);

// Hands the caller's memory back that was read to its end. The callbacks may use the stream.
void ReleaseFinishedBlocks(AudioQueue *queue);
