// Tracker modules. One thread a track.
#ifdef HAVE_XMP
#include <xmp.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "../decoder.h"
#include "../stream_part.h"
#include "base/bytes.h"
#include "base/errors.h"
#include "base/owner.h"
#include "base/stream.h"

namespace {
// A module that is being played.
struct Player {
  xmp_context context;
  bool loaded, started;

  ~Player() {
    if (started) xmp_end_player(context);
    if (loaded) xmp_release_module(context);
    if (context) xmp_free_context(context);
  }
};

struct ModuleTrack {
  Player player;
  int rate;
  int64_t wanted;  // by a seek, which only reaches the start of a pattern: frames up to there are dropped; else 0
  int64_t next;    // where the next piece begins, meanwhile; -1: its own time tells
};
}  // namespace

static bool SetModuleError(const char *function, int code) {
  static constexpr const char *kNames[] = {"XMP_ERROR_INTERNAL", "XMP_ERROR_FORMAT", "XMP_ERROR_LOAD",
                                           "XMP_ERROR_DEPACK",   "XMP_ERROR_SYSTEM", "XMP_ERROR_INVALID",
                                           "XMP_ERROR_STATE"};
  if (code <= -2 && code >= -8) return VYR_SetError("%s: %s", function, kNames[-2 - code]);
  return VYR_SetError("%s: unknown error %d", function, code);
}

static unsigned long Read(void *to, unsigned long size, unsigned long count, void *io) {
  return size && count ? ReadUpTo(static_cast<VYR_IOStream *>(io), to, size * count) / size : 0;
}
static int Seek(void *io, long offset, int whence) {
  return VYR_SeekIO(static_cast<VYR_IOStream *>(io), offset, whence) < 0 ? -1 : 0;
}
static long Tell(void *io) { return long(VYR_TellIO(static_cast<VYR_IOStream *>(io))); }
static constexpr xmp_callbacks kCallbacks = {Read, Seek, Tell, nullptr};

static bool Load(Player *player, VYR_IOStream *io) {
  MIX_StreamPart part;  // unlike a file, it can be moved behind its end, as damaged modules ask for
  Owner<VYR_IOStream, VYR_CloseIO> whole(MIX_OpenStreamPart(&part, io));
  if (!whole) return false;
  const int code = xmp_load_module_from_callbacks(player->context, whole.Get(), kCallbacks);
  player->loaded = !code;
  if (part.failed) return VYR_SetError("Error reading from datastream");  // the library takes it for the end
  return player->loaded || SetModuleError("xmp_load_module_from_memory", code);
}

// Damaged modules make the library go where nothing is: when the loop of a sample without data is to be inverted, when
// the envelope of an instrument is to be moved though there are none, and when notes are to sound on in the background,
// for which only some modules have channels.
static void Disarm(xmp_context context) {
  constexpr int kNoteAction = 0x83;
  xmp_module_info info;
  xmp_frame_info state;
  xmp_get_module_info(context, &info);
  xmp_get_frame_info(context, &state);
  const xmp_module &module = *info.mod;
  for (int i = 0; i < module.smp; ++i)
    if (!module.xxs[i].data) module.xxs[i].flg &= ~XMP_SAMPLE_LOOP;
  if (module.ins && state.virt_channels > module.chn) return;
  for (int i = 0; i < module.trk; ++i)
    for (xmp_event *event = module.xxt[i]->event, *end = event + module.xxt[i]->rows; event < end; ++event) {
      if (!module.ins) *event = {};
      if (event->fxt == kNoteAction) event->fxt = event->fxp = 0;
      if (event->f2t == kNoteAction) event->f2t = event->f2p = 0;
    }
}

// From the start of the module, with nothing left of what was played before.
static bool Start(Player *player, int rate) {
  if (std::exchange(player->started, false)) xmp_end_player(player->context);
  if (int code = xmp_start_player(player->context, rate, 0)) return SetModuleError("xmp_start_player", code);
  Disarm(player->context);
  return player->started = true;
}

// The player is to be ended in any case.
static bool Open(Player *player, VYR_IOStream *io, int rate) {
  player->context = xmp_create_context();
  if (!player->context) return VYR_SetOutOfMemoryError();
  return Load(player, io) && Start(player, rate);
}

// ---- The audio ----

// The second key is the one that all formats share.
static void SetText(VYR_PropertiesID props, const char *key, const char *common_key, const char *text) {
  if (!text || !*text) return;
  VYR_SetStringProperty(props, key, text);
  if (common_key && !VYR_HasProperty(props, common_key)) VYR_SetStringProperty(props, common_key, text);
}

// The library leaves the text of an empty message of an Impulse Tracker module as it finds the memory, without an end.
static bool HasEmptyMessage(VYR_IOStream *io) {
  constexpr int kFlags = 0x2E, kMessageSize = 0x36;
  uint8_t header[kMessageSize + 2];
  return ReadUpTo(io, header, sizeof header) == sizeof header && !memcmp(header, "IMPM", 4) && header[kFlags] & 1 &&
         !ReadU16LE(header + kMessageSize);
}

static bool InitAudio(VYR_IOStream *io, VYR_AudioSpec *spec, VYR_PropertiesID props, int64_t *duration_frames,
                      void **) {
  if (xmp_test_module_from_callbacks(io, kCallbacks, nullptr) < 0) return VYR_SetError("Not a libxmp-supported format");
  if (VYR_SeekIO(io, 0, VYR_IO_SEEK_START) != 0) return false;
  const bool has_empty_message = HasEmptyMessage(io);
  if (VYR_SeekIO(io, 0, VYR_IO_SEEK_START) != 0) return false;
  Player player = {};
  *spec = {VYR_AUDIO_S16, 2, std::clamp(spec->freq, XMP_MIN_SRATE, XMP_MAX_SRATE)};
  if (!Open(&player, io, spec->freq)) return false;
  xmp_module_info module;
  xmp_get_module_info(player.context, &module);
  if (!has_empty_message)
    SetText(props, "VYR_mixer.metadata.xmp.comment", MIX_PROP_METADATA_COPYRIGHT_STRING, module.comment);
  if (module.mod) {
    SetText(props, "VYR_mixer.metadata.xmp.name", MIX_PROP_METADATA_TITLE_STRING, module.mod->name);
    SetText(props, "VYR_mixer.metadata.xmp.type", nullptr, module.mod->type);
  }
  xmp_frame_info frame;
  xmp_get_frame_info(player.context, &frame);
  *duration_frames = std::max<int64_t>(MIX_MSToFrames(spec->freq, frame.total_time), 0);
  return true;
}

// ---- Tracks ----

static void QuitTrack(void *track_state) {
  auto *track = static_cast<ModuleTrack *>(track_state);
  track->~ModuleTrack();
  VYR_FreeMemory(track);
}

static bool InitTrack(void *, VYR_IOStream *io, const VYR_AudioSpec *spec, VYR_PropertiesID, void **track_state) {
  auto *track = AllocateRecord<ModuleTrack>();
  if (!track) return false;
  track->rate = spec->freq;
  if (!Open(&track->player, io, track->rate)) return QuitTrack(track), false;
  *track_state = track;
  return true;
}

static bool Decode(void *track_state, VYR_AudioStream *stream) {
  auto *track = static_cast<ModuleTrack *>(track_state);
  xmp_frame_info piece;
  if (xmp_play_frame(track->player.context) < 0) return false;
  xmp_get_frame_info(track->player.context, &piece);
  if (piece.loop_count > 0 || !piece.buffer_size) return false;  // it has begun again, or doesn't begin
  constexpr int kFrameSize = 4;
  const int frames = piece.buffer_size / kFrameSize;
  int first = 0;
  if (track->wanted > 0) {
    // Only the first time is taken: it goes back with a module that does, to rows that were left out.
    if (track->next < 0) track->next = MIX_MSToFrames(track->rate, piece.time) - frames;
    first = int(std::clamp<int64_t>(track->wanted - track->next, 0, frames));
    track->next += frames;
    if (first == frames) return true;
  }
  track->wanted = 0;
  const char *samples = static_cast<const char *>(piece.buffer);
  return VYR_PutAudioStreamData(stream, samples + first * kFrameSize, (frames - first) * kFrameSize);
}

static bool SeekTrack(void *track_state, int64_t frame) {
  auto *track = static_cast<ModuleTrack *>(track_state);
  const int64_t time = std::clamp<int64_t>(MIX_FramesToMS(track->rate, frame), 0, INT32_MAX);
  if (!Start(&track->player, track->rate)) return false;
  const int code = xmp_seek_time(track->player.context, int(time));  // also to 0: the first order may be none
  if (code < 0) return SetModuleError("xmp_seek_time", code);
  // One that never comes to its end would be searched for very long.
  xmp_frame_info state;
  xmp_get_frame_info(track->player.context, &state);
  track->wanted = std::min(frame, MIX_MSToFrames(track->rate, int64_t{std::max(state.total_time, 0)} + 1000));
  track->next = -1;
  return true;
}

static bool JumpToOrder(void *track_state, int32_t order) {
  auto *track = static_cast<ModuleTrack *>(track_state);
  if (!Start(&track->player, track->rate)) return false;
  const int code = xmp_set_position(track->player.context, order);
  if (code == -XMP_ERROR_INVALID || code == -XMP_ERROR_STATE) return SetModuleError("xmp_set_position", code);
  track->wanted = 0;
  return true;
}

const MIX_Decoder kXMPDecoder = {
    .name = "XMP",
    .init_audio = InitAudio,
    .init_track = InitTrack,
    .decode = Decode,
    .seek = SeekTrack,
    .jump_to_order = JumpToOrder,
    .quit_track = QuitTrack,
    .quit_audio = VYR_FreeMemory,
};
#endif
