// What an animated picture format offers beyond single pictures.
#pragma once
#include <vyr3_image.h>

// Defined with the functions that applications call. Both know their stream, their settings, and the unit of time, and
// keep a format's own state.
struct IMG_AnimationDecoder;
struct IMG_AnimationEncoder;

// What becomes of a frame's area before the next frame is drawn.
enum class FrameDisposal { kKeep, kClear, kRestore };

// A frame as the file holds it. Formats only decode: the one frame walker keeps the canvas, disposes, blends, and turns
// ticks into time.
struct AnimationFrame {
  VYR_Surface *picture;  // handed over
  bool whole;            // the picture is the frame, without a canvas (a cursor's)
  int x, y;              // its place on the canvas
  bool blend;            // false: it replaces what lies below, transparent parts too
  FrameDisposal disposal;
  uint64_t ticks, ticks_per_second;  // how long it is shown
};

// All functions return false with an error, and leave the stream open.
struct AnimationFormat {
  const char *other_type;  // a second name, beside that of the ImageFormat ("APNG"); may be null

  // Reads what comes before the first frame: the canvas and the metadata. A decoder that can't be created needs no
  // closing.
  bool (*create_decoder)(IMG_AnimationDecoder *decoder, VYR_PropertiesID settings);
  // Leaves frame->picture null at the end.
  bool (*read_frame)(IMG_AnimationDecoder *decoder, AnimationFrame *frame);
  bool (*reset_decoder)(IMG_AnimationDecoder *decoder);
  bool (*close_decoder)(IMG_AnimationDecoder *decoder);

  // Null: animations can't be written.
  bool (*create_encoder)(IMG_AnimationEncoder *encoder, VYR_PropertiesID settings);
  bool (*add_frame)(IMG_AnimationEncoder *encoder, VYR_Surface *frame, uint64_t duration);
  bool (*close_encoder)(IMG_AnimationEncoder *encoder);  // writes what remains
};
