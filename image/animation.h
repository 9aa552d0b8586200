// What an animated picture format offers beyond single pictures, and what it works with. A decoder or an encoder
// belongs to one thread at a time.
#pragma once
#include <vyr3/memory.h>
#include <vyr3_image.h>

#include <new>

struct AnimationFormat;

// What becomes of a frame's area before the next frame is drawn.
enum class FrameDisposal { kKeep, kClear, kRestore };

// A frame as the file holds it. Formats only decode: the one frame walker (animation_decoder.cpp) keeps the canvas,
// disposes, blends, and turns ticks into time.
struct AnimationFrame {
  VYR_Surface *picture;  // handed over: RGBA32, or a format without alpha
  bool whole;            // the picture, of any format, is the frame: there is no canvas (a cursor's)
  int x, y;              // its place on the canvas
  bool replace;          // its transparent parts replace what lies below, too
  FrameDisposal disposal;
  uint64_t ticks, ticks_per_second;  // how long it is shown; no ticks per second: no time at all
};

// The sum of all durations so far, so that rounding them doesn't add up. In the unit that they come in: a decoder's in
// the file's ticks, an encoder's in the application's unit.
struct AnimationClock {
  uint64_t numerator, denominator;  // the application's unit, in seconds
  uint64_t elapsed, ticks_per_second;
};

// What decoders and encoders have in common.
struct AnimationFile {
  const AnimationFormat *format;
  VYR_IOStream *stream;
  int64_t start;  // where the file begins in it
  bool close_stream;
  AnimationClock clock;
  void *state;  // the format's own, from MakeState
};

struct IMG_AnimationDecoder : AnimationFile {
  // Set by create_decoder.
  VYR_PropertiesID properties;  // for the metadata
  int width, height;            // the canvas, unless all frames are whole

  // The frame walker's.
  IMG_AnimationDecoderStatus status;
  VYR_Surface *canvas, *saved;  // saved: as it was before a frame that will be taken back
  VYR_Rect last_area;
  FrameDisposal last_disposal;
};

struct IMG_AnimationEncoder : AnimationFile {
  struct FileToSave *file;    // that the stream belongs to; null: it is the application's
  bool spoiled;               // a frame was only written in part
  VYR_PropertiesID metadata;  // 0: none wanted. Reading from it is safe all the same.
  int quality;                // 0 to 100; negative: the format's default
};

// All functions that return a bool return false with an error. The stream stays open.
struct AnimationFormat {
  const char *other_type;  // a second name, beside that of the ImageFormat ("APNG"); may be null

  // Makes the state, and reads what comes before the first frame: the canvas and the metadata.
  bool (*create_decoder)(IMG_AnimationDecoder *decoder, VYR_PropertiesID settings);
  // The frame comes zeroed. True with no picture is the end.
  bool (*read_frame)(IMG_AnimationDecoder *decoder, AnimationFrame *frame);
  bool (*reset_decoder)(IMG_AnimationDecoder *decoder);     // the first frame comes next
  uint64_t (*count_frames)(IMG_AnimationDecoder *decoder);  // before the first one is read; null: there is one
  void (*free_decoder_state)(void *state);                  // FreeState<...>; also after a failed create_decoder

  // Makes the state; nothing is written yet. Null: animations can't be written.
  bool (*create_encoder)(IMG_AnimationEncoder *encoder, VYR_PropertiesID settings);
  // The frame stays the caller's, who may draw on it again afterwards. The duration is in the application's unit.
  bool (*add_frame)(IMG_AnimationEncoder *encoder, VYR_Surface *frame, uint64_t duration);
  bool (*finish_encoder)(IMG_AnimationEncoder *encoder);  // writes what remains
  void (*free_encoder_state)(void *state);                // FreeState<...>; also after a failed create_encoder

  // Whether a file that create_decoder refused can't be a single picture either. Null: it can.
  bool (*is_animated)(VYR_IOStream *source);
};

// Refuses frames that can't come from a file of this size, before gigabytes are allocated. False with an error.
bool IMG_CheckFrameSize(IMG_AnimationDecoder *decoder, int width, int height);

// In ticks of the format's own. Call it once for each frame, in order.
uint64_t IMG_ConvertEncoderDuration(IMG_AnimationEncoder *encoder, uint64_t duration, uint64_t ticks_per_second);

// A new T as the state of a decoder or an encoder; null with an error.
template <class T, class... Values>
T *MakeState(AnimationFile *file, Values... values) {
  void *memory = VYR_AllocateMemory(sizeof(T));
  if (!memory) return nullptr;
  file->state = memory;
  return new (memory) T(values...);
}
template <class T>
void FreeState(void *state) {
  static_cast<T *>(state)->~T();
  VYR_FreeMemory(state);
}
