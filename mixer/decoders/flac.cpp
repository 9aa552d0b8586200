// FLAC files, plain and in Ogg. One thread a track.
#ifdef HAVE_FLAC
#include <FLAC/stream_decoder.h>

#include <cstring>

#include "../codecs.h"
#include "base/errors.h"
#include "base/owner.h"
#include "base/stream.h"
#include "looped.h"
#include "samples.h"

namespace {
using Decoder = Owner<FLAC__StreamDecoder, FLAC__stream_decoder_delete>;

// Decodes FLAC with libFLAC, which works through callbacks. InitAudio opens a decoder only for the
// metadata and keeps whether the file is Ogg and where it loops. A track then opens a decoder of
// its own: ReadPiece drives it until TakeFrame has left a frame in the track's buffer, from where
// MIX_Looped_Decode gets its samples. SeekPlace moves the decoder for seeks. The callbacks get a
// pointer to Client, the base that Prober and FlacTrack share.
struct FlacAudio {
  bool ogg;
  MIX_LoopInfo loop;
};

// Behind each callback.
struct Client {
  // Borrowed: nothing here closes it.
  VYR_IOStream *io;
};
// Collects what the metadata tells. Both pointers are borrowed from InitAudio, whose decoder is
// declared later and so goes before what they point to.
struct Prober : Client {
  VYR_AudioSpec spec;
  MIX_Fields *fields;
  MIX_LoopInfo *loop;
};
// The Client part lies behind the LoopedTrack part, so the two have different addresses. What
// libFLAC hands back must be cast to Client first, and a track state to LoopedTrack first.
struct FlacTrack : LoopedTrack, Client {
  FLAC__StreamDecoder *decoder;
  void *buffer;  // the piece
  // In bytes, of the buffer. It only grows, so frames of the usual size need no new memory.
  size_t size;
};
}  // namespace

static VYR_IOStream *StreamOf(void *client) { return static_cast<Client *>(client)->io; }

// A short read is fine, as libFLAC asks again for the rest. Only a read of nothing has to be told
// apart, as an error or as the end, by the stream's status.
static FLAC__StreamDecoderReadStatus Read(const FLAC__StreamDecoder *, FLAC__byte *to, size_t *size, void *client) {
  if (!*size) return FLAC__STREAM_DECODER_READ_STATUS_ABORT;
  VYR_IOStream *io = StreamOf(client);
  *size = VYR_ReadIO(io, to, *size);
  if (*size) return FLAC__STREAM_DECODER_READ_STATUS_CONTINUE;
  return VYR_GetIOStatus(io) == VYR_IO_STATUS_ERROR ? FLAC__STREAM_DECODER_READ_STATUS_ABORT
                                                    : FLAC__STREAM_DECODER_READ_STATUS_END_OF_STREAM;
}
static FLAC__StreamDecoderSeekStatus Seek(const FLAC__StreamDecoder *, FLAC__uint64 offset, void *client) {
  return VYR_SeekIO(StreamOf(client), int64_t(offset), VYR_IO_SEEK_START) < 0 ? FLAC__STREAM_DECODER_SEEK_STATUS_ERROR
                                                                              : FLAC__STREAM_DECODER_SEEK_STATUS_OK;
}
static FLAC__StreamDecoderTellStatus Tell(const FLAC__StreamDecoder *, FLAC__uint64 *offset, void *client) {
  const int64_t place = VYR_TellIO(StreamOf(client));
  *offset = FLAC__uint64(place);
  return place < 0 ? FLAC__STREAM_DECODER_TELL_STATUS_ERROR : FLAC__STREAM_DECODER_TELL_STATUS_OK;
}
static FLAC__StreamDecoderLengthStatus Length(const FLAC__StreamDecoder *, FLAC__uint64 *length, void *client) {
  const int64_t size = VYR_GetIOSize(StreamOf(client));
  *length = FLAC__uint64(size);
  return size < 0 ? FLAC__STREAM_DECODER_LENGTH_STATUS_ERROR : FLAC__STREAM_DECODER_LENGTH_STATUS_OK;
}
static FLAC__bool IsAtEnd(const FLAC__StreamDecoder *, void *client) {
  return VYR_GetIOSize(StreamOf(client)) <= VYR_TellIO(StreamOf(client));
}
// libFLAC reports damage such as a lost sync here and then looks for the next frame by itself, so
// a damaged spot doesn't end the track.
static void IgnoreError(const FLAC__StreamDecoder *, FLAC__StreamDecoderErrorStatus, void *) {}

// A new decoder that stands behind the metadata. Null with an error.
static FLAC__StreamDecoder *Open(bool ogg, FLAC__StreamDecoderWriteCallback write,
                                 FLAC__StreamDecoderMetadataCallback metadata, Client *client) {
  Decoder decoder(FLAC__stream_decoder_new());
  if (!decoder) return VYR_SetError("FLAC__stream_decoder_new() failed"), nullptr;
  // Of the metadata libFLAC passes on only STREAMINFO unasked; comments must be asked for before
  // the init.
  if (metadata) FLAC__stream_decoder_set_metadata_respond(decoder.Get(), FLAC__METADATA_TYPE_VORBIS_COMMENT);
  auto *init = ogg ? FLAC__stream_decoder_init_ogg_stream : FLAC__stream_decoder_init_stream;
  // Success is zero for both init functions.
  if (init(decoder.Get(), Read, Seek, Tell, Length, IsAtEnd, write, metadata, IgnoreError, client))
    return VYR_SetError("FLAC__stream_decoder_init_stream() failed"), nullptr;
  // The metadata callback runs within this call, so a Prober is filled when Open returns. The next
  // thing to be decoded is the first frame.
  if (!FLAC__stream_decoder_process_until_end_of_metadata(decoder.Get()))
    return VYR_SetError("FLAC__stream_decoder_process_until_end_of_metadata() failed"), nullptr;
  return decoder.Take();
}

// ---- The audio ----

static VYR_AudioFormat FormatOf(unsigned bits) {
  // Odd widths go into the next larger format: 12 bits into 16, 20 and 24 bits into 32. Convert
  // then moves them up.
  return bits <= 8 ? VYR_AUDIO_S8 : bits <= 16 ? VYR_AUDIO_S16 : VYR_AUDIO_S32;
}

static void ReadComments(const FLAC__StreamMetadata_VorbisComment &block, const Prober &prober) {
  // One more than the count, so that a block without comments doesn't ask for zero bytes.
  OwnedMemory<const char *> texts(
      static_cast<const char **>(VYR_AllocateMemory((block.num_comments + size_t{1}) * sizeof(char *))));
  // Without memory only the comments are lost; the sound can still be played.
  if (!texts) return;
  auto text_of = [](const FLAC__StreamMetadata_VorbisComment_Entry &entry) {
    return entry.entry ? reinterpret_cast<const char *>(entry.entry) : "";
  };
  for (unsigned i = 0; i < block.num_comments; ++i) texts[i] = text_of(block.comments[i]);
  // The rate is known by now, since STREAMINFO is the first block of a FLAC stream.
  MIX_ReadVorbisComments(prober.fields, prober.spec.freq, text_of(block.vendor_string), texts.Get(),
                         int(block.num_comments), prober.loop);
}

static void TakeMetadata(const FLAC__StreamDecoder *, const FLAC__StreamMetadata *block, void *client) {
  auto *prober = static_cast<Prober *>(static_cast<Client *>(client));
  if (block->type == FLAC__METADATA_TYPE_VORBIS_COMMENT) ReadComments(block->data.vorbis_comment, *prober);
  if (block->type != FLAC__METADATA_TYPE_STREAMINFO) return;
  const FLAC__StreamMetadata_StreamInfo &info = block->data.stream_info;
  prober->spec = {FormatOf(info.bits_per_sample), int(info.channels), int(info.sample_rate)};
}

// libFLAC's init fails without a write callback, even where only metadata is read.
static FLAC__StreamDecoderWriteStatus IgnoreFrame(const FLAC__StreamDecoder *, const FLAC__Frame *,
                                                  const FLAC__int32 *const *, void *) {
  return FLAC__STREAM_DECODER_WRITE_STATUS_CONTINUE;
}

static bool InitAudio(VYR_IOStream *io, VYR_AudioSpec *spec, VYR_PropertiesID props, int64_t *duration_frames,
                      void **audio_state) {
  char start[4];
  if (ReadUpTo(io, start, sizeof start) != sizeof start) return false;
  const bool ogg = !memcmp(start, "OggS", 4);
  if (!ogg && memcmp(start, "fLaC", 4)) return VYR_SetError("Not a FLAC audio stream");
  if (ogg && !VorbisCodec()) return VYR_SetError("Ogg FLAC needs vorbisfile.library");
  // libFLAC has to see the four bytes of the check too.
  if (VYR_SeekIO(io, 0, VYR_IO_SEEK_START) != 0) return false;
  OwnedMemory<FlacAudio> audio(AllocateRecord<FlacAudio>());
  if (!audio) return false;
  audio->ogg = ogg;
  MIX_Fields fields = {props};
  Prober prober = {{io}, {}, &fields, &audio->loop};
  // TakeMetadata fills prober.spec and audio->loop during this call, so both may be read only
  // after it.
  Decoder decoder(Open(ogg, IgnoreFrame, TakeMetadata, &prober));
  if (!decoder || !CheckSoundSpec(prober.spec)) return false;
  *spec = prober.spec;
  *duration_frames = SettleLoop(&audio->loop, props, int64_t(FLAC__stream_decoder_get_total_samples(decoder.Get())));
  *audio_state = audio.Take();
  return true;
}

// ---- Tracks ----

// Samples fill the upper bits of what holds them.
template <class Sample>
static void Convert(Sample *to, const FLAC__int32 *from, unsigned count, unsigned bits) {
  // 12 bits in an int16_t give a shift of 4: 100 becomes 1600 and -1 becomes -16. FormatOf chose a
  // type with at least that many bits, so the shift isn't negative. It is done unsigned, where the
  // sign bit may be shifted out.
  const unsigned shift = sizeof(Sample) * 8 - bits;
  for (unsigned i = 0; i < count; ++i) to[i] = Sample(uint32_t(from[i]) << shift);
}

// Also called in the middle of a seek, with the frame that it was for.
static FLAC__StreamDecoderWriteStatus TakeFrame(const FLAC__StreamDecoder *, const FLAC__Frame *frame,
                                                const FLAC__int32 *const *samples, void *client) {
  auto *track = static_cast<FlacTrack *>(static_cast<Client *>(client));
  const FLAC__FrameHeader &header = frame->header;
  // Taken anew from each frame, as rate, channels and width may change within a stream.
  track->spec = {FormatOf(header.bits_per_sample), int(header.channels), int(header.sample_rate)};
  // The channels lie one behind the other, not interleaved. A stereo frame of 4096 samples with 16
  // bits has 8192 bytes a channel and 16384 in all.
  const size_t one = size_t(VYR_AUDIO_BYTESIZE(track->spec.format)) * header.blocksize, size = one * header.channels;
  if (size > track->size) {
    void *grown = VYR_ReallocateMemory(track->buffer, size);
    // The old buffer is still the track's and is freed in QuitTrack.
    if (!grown) return FLAC__STREAM_DECODER_WRITE_STATUS_ABORT;
    track->buffer = grown;
    track->size = size;
  }
  for (unsigned i = 0; i < header.channels; ++i) {
    char *to = static_cast<char *>(track->buffer) + i * one;
    // Set for each frame, since the buffer may have moved and the distance between channels
    // changes with the block size.
    track->channels[i] = to;
    if (track->spec.format == VYR_AUDIO_S8)
      Convert(reinterpret_cast<int8_t *>(to), samples[i], header.blocksize, header.bits_per_sample);
    else if (track->spec.format == VYR_AUDIO_S16)
      Convert(reinterpret_cast<int16_t *>(to), samples[i], header.blocksize, header.bits_per_sample);
    else
      Convert(reinterpret_cast<int32_t *>(to), samples[i], header.blocksize, header.bits_per_sample);
  }
  // This is what ReadPiece waits for.
  track->frames = int(header.blocksize);
  return FLAC__STREAM_DECODER_WRITE_STATUS_CONTINUE;
}

// Does nothing while frames are left, such as those that a seek has delivered. One step of libFLAC
// may read just a metadata block, hence the loop. A last frame that comes together with the end
// still counts.
static bool ReadPiece(LoopedTrack *looped) {
  auto *track = static_cast<FlacTrack *>(looped);
  while (!track->frames) {  // the states behind the end's are errors: only a seek helps
    if (!FLAC__stream_decoder_process_single(track->decoder) ||
        FLAC__stream_decoder_get_state(track->decoder) >= FLAC__STREAM_DECODER_END_OF_STREAM)
      break;
  }
  return track->frames > 0;
}

// Where the library finds no way, as in the last pages of some Ogg files, all frames before the place are decoded.
static bool SeekPlace(LoopedTrack *looped, int64_t place) {
  FLAC__StreamDecoder *decoder = static_cast<FlacTrack *>(looped)->decoder;
  // On success TakeFrame has already been called with the samples from the place on, so the piece
  // is there.
  if (FLAC__stream_decoder_seek_absolute(decoder, FLAC__uint64(place))) return true;
  // Read before the reset, after which libFLAC has to read the metadata again. It is 0 when the
  // file doesn't tell; then only place 0 can be reached below.
  const int64_t total = int64_t(FLAC__stream_decoder_get_total_samples(decoder));
  // Counts the frames passed over. For place 10000 and blocks of 4096 it goes to 4096 and 8192,
  // and of the third block 1808 frames are trimmed.
  int64_t next = 0;
  // A piece left from before the seek would be counted as the start of the file.
  looped->frames = 0;
  // A failed seek leaves the decoder in an error state. The reset ends that and goes back to the
  // start of the stream.
  const bool good = FLAC__stream_decoder_reset(decoder);
  while (good && next < place && place < total && ReadPiece(looped)) next += TrimPiece(looped, place - next);
  return (good && next == place) || VYR_SetError("Seeking of FLAC stream failed: libFLAC seek failed.");
}

static void QuitTrack(void *track_state) {
  auto *track = static_cast<FlacTrack *>(static_cast<LoopedTrack *>(track_state));
  // Null when Open failed, as InitTrack comes here too.
  if (track->decoder) FLAC__stream_decoder_delete(track->decoder);
  VYR_FreeMemory(track->buffer);
  QuitLooped(track);
  VYR_FreeMemory(track);
}

static bool InitTrack(void *audio_state, VYR_IOStream *io, const VYR_AudioSpec *spec, VYR_PropertiesID,
                      void **track_state) {
  auto *audio = static_cast<FlacAudio *>(audio_state);
  auto *track = AllocateRecord<FlacTrack>();
  if (!track) return false;
  // Before anything that can fail, since QuitTrack calls QuitLooped. The track keeps a pointer to
  // the audio's loop, so the audio must outlive it.
  InitLooped(track, ReadPiece, SeekPlace, ChannelOrder::kFlac, &audio->loop, *spec);
  // Open already reads through this stream.
  track->io = io;
  // No metadata callback: the format and the loop are known from InitAudio.
  track->decoder = Open(audio->ogg, TakeFrame, nullptr, track);
  if (!track->decoder) return QuitTrack(track), false;
  *track_state = static_cast<LoopedTrack *>(track);
  return true;
}

// The two MIX_Looped functions reach this file through the ReadPiece and SeekPlace that InitTrack
// gave to InitLooped.
const MIX_Decoder kFLACDecoder = {
    .name = "FLAC",
    .init_audio = InitAudio,
    .init_track = InitTrack,
    .decode = MIX_Looped_Decode,
    .seek = MIX_Looped_Seek,
    .quit_track = QuitTrack,
    .quit_audio = VYR_FreeMemory,
};
#endif
