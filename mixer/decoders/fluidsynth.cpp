// MIDI files through fluidsynth.library, with the instruments of a SoundFont. One thread a track.
#include <vyr3/format.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "../codecs.h"
#include "../decoder.h"
#include "base/errors.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "base/stream.h"
#include "midi_length.h"

namespace {
// Renders MIDI songs to stereo floats with FluidSynth. InitAudio loads the song and the SoundFont
// into memory, and each track builds its own settings, synthesizer and player on them, so the
// audio must outlive its tracks. FluidSynth reads the SoundFont through callbacks that know only a
// name: LoadFont puts the track's number into it, and OpenFont finds the track in a list of all
// openers. Decode renders small pieces until the song has faded away. A seek starts a new player a
// little earlier and renders unheard up to the place.
struct FluidAudio {
  void *font;
  size_t font_size;
  // Kept as a whole, since each start and each seek gives it to a new player.
  uint8_t *song;
  size_t song_size;
  int64_t frames;             // of the song; -1 unknown
  VYR_PropertiesID settings;  // the application's
};

// Start fills in settings, synth and player one after the other. What is still null was not made,
// and QuitTrack passes over it.
struct FluidTrack {
  const FluidAudio *audio;
  FluidSettings *settings;
  FluidSynth *synth;
  FluidPlayer *player;
  int rate;
  int64_t rendered;  // frames, since the start of the song
  // FluidSynth asks for the SoundFont by a name that holds this number.
  uint32_t number;
  // The opener that made the track, for callbacks that run on other threads.
  Opener *opener;
  FluidTrack *next;
};

// A SoundFont as FluidSynth reads it, also on threads of its own, which know no opener.
struct Font {
  // A copy, so that the callbacks after OpenFont don't have to look for the track.
  Opener *opener;
  VYR_IOStream *io;
};

// Of all openers, for the same reason; guarded by Forbid.
constinit struct {
  FluidTrack *first;
  // Raised before use, so the first track has number 1. Numbers of closed tracks aren't given out
  // again until the count wraps.
  uint32_t count;  // of all so far
} tracks = {};
}  // namespace

// Only a mark in front of the track's number; there is no such file.
constexpr char kFontName[] = "&FAKESFNAME&";

static bool Init() {
  if (!FluidCodec()) return VYR_SetError("fluidsynth.library 2.601 or newer is not installed");
  const char *no_drivers[] = {nullptr};
  BeginFluidLog();
  // With an empty list FluidSynth has no audio driver to open. Its sound is fetched by Render
  // alone.
  FluidCodec()->fluid_audio_driver_register(no_drivers);
  return true;
}

// ---- The SoundFont of a track, as FluidSynth reads it ----

static void AddTrack(FluidTrack *track) {
  // The number and the link are set without another task in between, so two tracks can't get the
  // same number.
  Forbid();
  track->number = ++tracks.count;
  track->next = tracks.first;
  tracks.first = track;
  Permit();
}

// The track must be in the list, as the search has no other end.
static void RemoveTrack(const FluidTrack *track) {
  Forbid();
  FluidTrack **link = &tracks.first;
  while (*link != track) link = &(*link)->next;
  *link = track->next;
  Permit();
}

static void *OpenFont(const char *name) {
  constexpr size_t kLength = sizeof kFontName - 1;
  if (strncmp(name, kFontName, kLength)) return nullptr;
  // Hexadecimal, as LoadFont writes it: track 26 asks for "&FAKESFNAME&1a".
  const auto number = uint32_t(strtoul(name + kLength, nullptr, 16));
  Forbid();
  const FluidTrack *track = tracks.first;
  while (track && track->number != number) track = track->next;
  Permit();
  // The track is used after Permit. It can't go away meanwhile, because QuitTrack deletes the
  // synthesizer, and with it the reader of the font, before the track.
  if (!track) return nullptr;
  OpenerScope scope(track->opener);
  OwnedMemory<Font> font(AllocateRecord<Font>());
  // The font's bytes aren't copied: each synthesizer gets a stream of its own over the audio's
  // memory.
  if (!font) return nullptr;
  *font = {track->opener, VYR_IOFromConstMem(track->audio->font, track->audio->font_size)};
  return font->io ? font.Take() : nullptr;
}
static int ReadFont(void *to, long long size, void *handle) {
  const Font &font = *static_cast<Font *>(handle);
  OpenerScope scope(font.opener);
  // A larger size would be cut where size_t has 32 bits.
  if (size < 0 || size > UINT32_MAX) return FLUID_FAILED;
  // FluidSynth wants all the bytes or a failure, so a short read is one.
  return ReadUpTo(font.io, to, size_t(size)) == size_t(size) ? FLUID_OK : FLUID_FAILED;
}
static int SeekFont(void *handle, long long offset, int whence) {
  const Font &font = *static_cast<Font *>(handle);
  OpenerScope scope(font.opener);
  if (whence < VYR_IO_SEEK_START || whence > VYR_IO_SEEK_END) return FLUID_FAILED;
  return VYR_SeekIO(font.io, offset, whence) < 0 ? FLUID_FAILED : FLUID_OK;
}
static long long TellFont(void *handle) {
  const Font &font = *static_cast<Font *>(handle);
  OpenerScope scope(font.opener);
  return VYR_TellIO(font.io);
}
static int CloseFont(void *handle) {
  auto *font = static_cast<Font *>(handle);
  OpenerScope scope(font->opener);
  // Ends the stream only. The bytes belong to the audio and are freed in QuitAudio.
  VYR_CloseIO(font->io);
  VYR_FreeMemory(font);
  return FLUID_OK;
}

// The track must be in the list already, since fluid_synth_sfload calls OpenFont before it
// returns.
static bool LoadFont(const FluidTrack &track) {
  const FluidFunctions &fluid = *FluidCodec();
  FluidLoader *loader = fluid.new_fluid_defsfloader(track.settings);
  if (!loader) return VYR_SetError("Failed to create FluidSynth sfloader");
  fluid.fluid_sfloader_set_callbacks(loader, OpenFont, ReadFont, SeekFont, TellFont, CloseFont);
  // From here on the loader is the synthesizer's, which deletes it.
  fluid.fluid_synth_add_sfloader(track.synth, loader);
  // Ample: 12 characters of the mark, up to 8 digits and the final zero.
  char name[64];
  VYR_FormatString(name, sizeof name, "%s%x", kFontName, track.number);
  // Success is the number of the SoundFont, not zero, so it is compared with FLUID_FAILED.
  return fluid.fluid_synth_sfload(track.synth, name, true) != FLUID_FAILED ||
         VYR_SetError("Failed to load FluidSynth soundfont");
}

// ---- The audio ----

// The stream of a SoundFont, which may be ours to close.
class FontFile {
 public:
  // Takes over the duty to close at once, so that the application's stream is also closed when the
  // song turns out not to be MIDI.
  explicit FontFile(VYR_PropertiesID props)
      : io_(static_cast<VYR_IOStream *>(
            VYR_GetPointerProperty(props, MIX_PROP_DECODER_FLUIDSYNTH_SOUNDFONT_IOSTREAM_POINTER, nullptr))),
        close_(VYR_GetBooleanProperty(props, MIX_PROP_AUDIO_LOAD_CLOSEIO_BOOLEAN, false)) {}
  // A copy would close the stream a second time.
  FontFile(const FontFile &) = delete;
  ~FontFile() {
    if (io_ && close_) VYR_CloseIO(io_);
  }

  // The one that the properties name, or else the usual one. Null when there is none.
  VYR_IOStream *Open(VYR_PropertiesID props) {
    if (io_) return io_;
    // What is opened below is ours, whatever the property says about the application's stream.
    close_ = true;
    const char *path = VYR_GetStringProperty(props, MIX_PROP_DECODER_FLUIDSYNTH_SOUNDFONT_PATH_STRING, nullptr);
    if (path) io_ = morphos_file_open(path, "rb");
    // Also tried when the named file can't be opened.
    if (!io_) io_ = morphos_file_open("LIBS:soundfonts/GeneralUser GS v1.471.sf2", "rb");
    return io_;
  }

 private:
  VYR_IOStream *io_;
  bool close_;
};

// Also for an audio that is only partly filled, after a failure in InitAudio.
static void QuitAudio(void *audio_state) {
  auto *audio = static_cast<FluidAudio *>(audio_state);
  VYR_DestroyProperties(audio->settings);
  VYR_FreeMemory(audio->font);
  VYR_FreeMemory(audio->song);
  VYR_FreeMemory(audio);
}

static bool LoadAudio(FluidAudio *audio, VYR_IOStream *font, VYR_PropertiesID props) {
  // Without instruments the music would be silent. Another decoder may have some.
  if (!font) return VYR_SetError("There is no SoundFont for FluidSynth");
  VYR_SeekIO(font, 0, VYR_IO_SEEK_START);  // another song may have read it
  // The false leaves the stream open: closing it is up to FontFile.
  audio->font = VYR_LoadFileFromStream(font, &audio->font_size, false);
  if (!audio->font) return false;
  if (!audio->font_size) return VYR_SetError("The SoundFont is empty");
  auto settings = VYR_PropertiesID(VYR_GetNumberProperty(props, MIX_PROP_DECODER_FLUIDSYNTH_PROPS_NUMBER, 0));
  if (!settings) return true;
  // A copy, since tracks may start long after the application has changed or destroyed its own.
  audio->settings = VYR_CreateProperties();
  return audio->settings && VYR_CopyProperties(settings, audio->settings);
}

static bool InitAudio(VYR_IOStream *io, VYR_AudioSpec *spec, VYR_PropertiesID props, int64_t *duration_frames,
                      void **audio_state) {
  constexpr int kLowestRate = 8000, kHighestRate = 96000;  // FluidSynth's
  FontFile font(props);
  if (!StartsWith(io, "MThd", 4)) return VYR_SetError("Not a MIDI audio stream");
  auto *audio = AllocateRecord<FluidAudio>();
  if (!audio) return false;
  if (!LoadAudio(audio, font.Open(props), props)) return QuitAudio(audio), false;
  audio->song = static_cast<uint8_t *>(VYR_LoadFileFromStream(io, &audio->song_size, false));
  if (!audio->song) return QuitAudio(audio), false;
  *spec = {VYR_AUDIO_F32, 2, std::clamp(spec->freq, kLowestRate, kHighestRate)};
  // The rate was clamped just before and counts here: a wish for 192000 becomes 96000, and 10
  // seconds are 960000 frames. A length of zero or less makes the duration unknown.
  const double seconds = MeasureMidi(audio->song, audio->song_size);
  *duration_frames = audio->frames =
      seconds > 0 ? SaturateToInt<int64_t>(seconds * spec->freq + 0.5) : MIX_DURATION_UNKNOWN;
  *audio_state = audio;
  return true;
}

// ---- Tracks ----

static void SetOneSetting(void *settings, VYR_PropertiesID props, const char *name) {
  const FluidFunctions &fluid = *FluidCodec();
  auto *of = static_cast<FluidSettings *>(settings);
  // The type of the property chooses the call. Properties of other types are passed over.
  switch (VYR_GetPropertyType(props, name)) {
    case VYR_PROPERTY_NUMBER:
      fluid.fluid_settings_setint(of, name, int(VYR_GetNumberProperty(props, name, 0)));
      break;
    case VYR_PROPERTY_FLOAT:
      fluid.fluid_settings_setnum(of, name, double(VYR_GetFloatProperty(props, name, 0)));
      break;
    case VYR_PROPERTY_STRING:
      fluid.fluid_settings_setstr(of, name, VYR_GetStringProperty(props, name, ""));
      break;
    default:
      break;
  }
}

namespace {
struct SettingsVisit {
  Opener *opener;  // first, for OwnCallback
  FluidSettings *settings;
};
}  // namespace
static void VisitSetting(void *visit, VYR_PropertiesID props, const char *name) {
  SetOneSetting(static_cast<SettingsVisit *>(visit)->settings, props, name);
}

// Later settings win: first the ones here, then the application's, at last the rate. All must be
// set before the synthesizer is made, which reads them then.
static void ChooseSettings(const FluidTrack &track) {
  static constexpr struct {
    const char *name;
    double value;
  } kNumbers[] = {{"synth.gain", 1},
                  {"synth.chorus.depth", 5},
                  {"synth.chorus.level", 0.35},
                  {"synth.reverb.damp", 0.4},
                  {"synth.reverb.level", 0.15},
                  {"synth.reverb.width", 4},
                  {"synth.reverb.room-size", 0.6}};
  const FluidFunctions &fluid = *FluidCodec();
  for (const auto &number : kNumbers) fluid.fluid_settings_setnum(track.settings, number.name, number.value);
  fluid.fluid_settings_setint(track.settings, "synth.polyphony", 128);
  fluid.fluid_settings_setint(track.settings, "audio.periods", 8);
  fluid.fluid_settings_setint(track.settings, "audio.period-size", 512);
  fluid.fluid_settings_setstr(track.settings, "synth.reverb.engine", "fdn");
  SettingsVisit visit = {current_opener, track.settings};
  if (track.audio->settings) VYR_EnumerateProperties(track.audio->settings, OwnCallback<VisitSetting>::Call, &visit);
  fluid.fluid_settings_setnum(track.settings, "synth.sample-rate", track.rate);  // with another one it is out of tune
}

// May be called twice. The null also makes Render refuse until there is a new player.
static void EndPlayer(FluidTrack *track) {
  if (!track->player) return;
  FluidCodec()->fluid_player_stop(track->player);
  FluidCodec()->delete_fluid_player(track->player);
  track->player = nullptr;
}

// Nothing is left of the programs, volumes and tempo of another place: a new player has the usual tempo.
static bool PlayFrom(FluidTrack *track, const MidiTick &tick) {
  const FluidFunctions &fluid = *FluidCodec();
  // The old player goes before the reset, or it could still send events to the synthesizer.
  EndPlayer(track);
  // Silences the notes and resets the channels; the SoundFont stays loaded.
  fluid.fluid_synth_system_reset(track->synth);
  track->player = fluid.new_fluid_player(track->synth);
  if (!track->player) return VYR_SetError("Failed to create FluidSynth player");
  if (fluid.fluid_player_add_mem(track->player, track->audio->song, track->audio->song_size))
    return VYR_SetError("FluidSynth failed to load in-memory song");
  // A new player stands at tick 0 anyway.
  if (tick.number && fluid.fluid_player_seek(track->player, tick.number))
    return VYR_SetError("Couldn't rewind MIDI track");
  // The time of the tick itself, which need not be the time that was asked for. SeekTrack renders
  // the difference.
  track->rendered = SaturateToInt<int64_t>(tick.seconds * track->rate + 0.5);
  // FLUID_OK is zero, hence the negation.
  return !fluid.fluid_player_play(track->player) || VYR_SetError("Failed to start FluidSynth player");
}

// Each step needs the one before. After a failure what was made stays in the track for QuitTrack.
static bool Start(FluidTrack *track) {
  const FluidFunctions &fluid = *FluidCodec();
  track->settings = fluid.new_fluid_settings();
  if (!track->settings) return VYR_SetError("Failed to create FluidSynth settings");
  ChooseSettings(*track);
  track->synth = fluid.new_fluid_synth(track->settings);
  if (!track->synth) return VYR_SetError("Failed to create FluidSynth synthesizer");
  return LoadFont(*track) && PlayFrom(track, {});
}

static void QuitTrack(void *track_state) {
  const FluidFunctions &fluid = *FluidCodec();
  auto *track = static_cast<FluidTrack *>(track_state);
  // In the reverse order of Start: the player uses the synthesizer, and the synthesizer uses the
  // settings.
  EndPlayer(track);
  if (track->synth) fluid.delete_fluid_synth(track->synth);
  if (track->settings) fluid.delete_fluid_settings(track->settings);
  RemoveTrack(track);
  VYR_FreeMemory(track);
}

static bool InitTrack(void *audio_state, VYR_IOStream *, const VYR_AudioSpec *spec, VYR_PropertiesID,
                      void **track_state) {
  auto *track = AllocateRecord<FluidTrack>();
  if (!track) return false;
  track->audio = static_cast<const FluidAudio *>(audio_state);
  track->opener = current_opener;
  track->rate = spec->freq;
  // Before Start, whose SoundFont is found through the list, and before QuitTrack, which takes the
  // track out of it.
  AddTrack(track);
  if (!Start(track)) return QuitTrack(track), false;
  *track_state = track;
  return true;
}

constexpr int kPiece = 64;  // FluidSynth renders so many frames at a time, and events wait for the next ones

// False at the end of the song, or when FluidSynth fails.
static bool Render(FluidTrack *track, float *samples, int frames) {
  const FluidFunctions &fluid = *FluidCodec();
  // Left and right go into one buffer: left from index 0, right from index 1, both in steps of 2.
  // Nonzero from the write is a failure.
  if (!track->player || fluid.fluid_player_get_status(track->player) != FLUID_PLAYER_PLAYING ||
      fluid.fluid_synth_write_float(track->synth, frames, samples, 0, 2, samples, 1, 2))
    return false;
  // Counted only when the frames are there, since HasEnded and SeekTrack rely on it.
  track->rendered += frames;
  return true;
}

// Behind the last event notes still fade away; FluidSynth then plays silence for seconds.
static bool HasEnded(const FluidTrack &track, const float *samples, int count) {
  // About 0.00012 of full scale.
  constexpr float kSilence = 0x1p-13f;
  // Silence within the song doesn't end it, only silence behind its measured length. With an
  // unknown length the player's own status ends the track.
  return track.audio->frames >= 0 && track.rendered > track.audio->frames &&
         std::all_of(samples, samples + count, [](float sample) { return std::abs(sample) < kSilence; });
}

static bool Decode(void *track_state, VYR_AudioStream *stream) {
  auto *track = static_cast<FluidTrack *>(track_state);
  // 128 frames of two channels, 256 floats. HasEnded gets the count of floats, not of frames.
  float samples[2 * 2 * kPiece];
  // The silent piece that shows the end is no longer put into the stream.
  return Render(track, samples, 2 * kPiece) && !HasEnded(*track, samples, 2 * 2 * kPiece) &&
         VYR_PutAudioStreamData(stream, samples, sizeof samples);
}

// Plays unheard for a moment, so that notes are there that began before.
static bool SeekTrack(void *track_state, int64_t frame) {
  constexpr double kMoment = 0.5;
  auto *track = static_cast<FluidTrack *>(track_state);
  const FluidAudio &audio = *track->audio;
  if (frame == track->rendered) return true;
  if (audio.frames >= 0 && frame > audio.frames) return VYR_SetError("Seek past end of MIDI file");
  // At a rate of 48000, frame 96000 is at 2 seconds, so playing starts near 1.5 and about 24000
  // frames go unheard.
  if (!PlayFrom(track, FindMidiTick(audio.song, audio.song_size, double(frame) / track->rate - kMoment))) return false;
  // Stops at the border of the pieces that is nearest to the frame: from 0 to frame 1000 it
  // renders 1024, as 960 would be farther away.
  while (track->rendered + kPiece / 2 <= frame) {
    float samples[2 * kPiece];
    if (!Render(track, samples, kPiece)) return VYR_SetError("Seek past end of MIDI file");
  }
  // The up to 32 frames of difference are dropped, so that the next seek to this frame finds
  // itself there already.
  track->rendered = frame;
  return true;
}

// quit_audio frees the song and the font that tracks read, so it has to come after quit_track for
// all of them. The log that Init begins is ended by quit.
const MIX_Decoder kFluidSynthDecoder = {
    .name = "FLUIDSYNTH",
    .init = Init,
    .init_audio = InitAudio,
    .init_track = InitTrack,
    .decode = Decode,
    .seek = SeekTrack,
    .quit_track = QuitTrack,
    .quit_audio = QuitAudio,
    .quit = EndFluidLog,
};
