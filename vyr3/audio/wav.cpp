// Loads WAVE files: the chunks of the container, their format, and the data. wav_decode.cpp knows the encodings. Four
// hints choose between strict and tolerant reading. One thread a stream.
#include <vyr3/hints.h>
#include <vyr3/scan.h>

#include <algorithm>
#include <cstring>
#include <iterator>

#include "base/bytes.h"
#include "base/errors.h"
#include "base/stream.h"
#include "wav_p.h"

namespace {

// The first letter lands in the lowest byte, as ReadU32LE puts it when reading a file, so the two
// can be compared directly: "RIFF" is 0x46464952. The array size admits only four letters and the
// terminator.
constexpr uint32_t Id(const char (&name)[5]) {
  return uint32_t(name[0]) | uint32_t(name[1]) << 8 | uint32_t(name[2]) << 16 | uint32_t(name[3]) << 24;
}

// The value that belongs to the hint's word; that of the last entry when the hint is unset or says something else.
struct Choice {
  const char *word;
  int value;
};
template <size_t count>
int Choose(const char *hint, const Choice (&choices)[count]) {
  const char *set = VYR_GetHint(hint);
  // The list must end with an entry whose word is null, as nothing else stops the search. Words
  // are compared exactly, including case.
  const Choice *choice = choices;
  while (choice->word && !(set && !strcmp(set, choice->word))) ++choice;
  return choice->value;
}

bool SeekTo(WaveFile *file, int64_t position) {
  return VYR_SeekIO(file->stream, position, VYR_IO_SEEK_START) == position;
}

// After a read that brought too little: false with an error unless the stream just ended.
bool EndedWell(VYR_IOStream *stream) {
  const VYR_IOStatus status = VYR_GetIOStatus(stream);
  if (status == VYR_IO_STATUS_READY || status == VYR_IO_STATUS_EOF) return true;
  // An error text that is already set says more than the general one, so it is kept.
  return *VYR_GetError() ? false : VYR_SetError("Error reading from datastream");
}

// ---- The container ----

bool ReadChunkHeader(WaveFile *file, int64_t position, WaveChunk *chunk) {
  uint8_t header[8];
  // Seeks only when the stream is elsewhere, so chunks that follow directly are read without a
  // seek.
  if (VYR_TellIO(file->stream) != position && !SeekTo(file, position)) return false;
  // Fails without setting an error, since running out of chunks can be a normal end; the callers
  // decide. The chunk is left as it was, so file->chunk still describes the last one that was
  // found.
  if (ReadUpTo(file->stream, header, sizeof header) != sizeof header) return false;
  *chunk = {ReadU32LE(header), ReadU32LE(header + 4), position + 8};
  return true;
}

// Finds where the first chunk lies, and where the last one ends.
bool ReadRiffHeader(WaveFile *file, int64_t start, int64_t *first_chunk) {
  enum { kForce, kIgnoreZero, kIgnore, kMaximum };
  const int policy = Choose("VYR_WAVE_RIFF_CHUNK_SIZE",
                            {{"force", kForce}, {"ignore", kIgnore}, {"maximum", kMaximum}, {nullptr, kIgnoreZero}});
  WaveChunk riff;
  if (!ReadChunkHeader(file, start, &riff)) return VYR_SetError("Could not read RIFF header");
  if (riff.id == Id("RIFF")) {
    uint8_t form[4];
    if (!ReadAll(file->stream, form, sizeof form)) return VYR_SetError("Could not read RIFF form type");
    if (ReadU32LE(form) != Id("WAVE")) return VYR_SetError("RIFF form type is not WAVE (not a Waveform file)");
    // A zero RIFF size is taken as a sign of a file whose writer never came back to fill in the
    // sizes. LookAtChunk then accepts a zero data length as unknown too.
    file->interrupted = policy == kIgnoreZero && !riff.length;
  } else if (riff.id == Id("WAVE")) {
    // A file may also begin with WAVE, without the RIFF header. Setting the position to the start
    // makes the sum below fit both: with start 0 the first chunk is at 8 + 4 = 12 after RIFF and
    // at 0 + 4 = 4 here.
    riff = {riff.id, 0, start};
  } else {
    return VYR_SetError("Could not find RIFF or WAVE identifiers (not a Waveform file)");
  }
  *first_chunk = riff.position + 4;
  file->riff_size_used = policy == kForce || (policy == kIgnoreZero && riff.length);
  // The RIFF length counts from behind the 8 byte header: length 36 at start 0 ends at 44. An
  // ignored size is replaced by the largest one the field could hold.
  file->riff_end = policy == kMaximum ? INT64_MAX : riff.position + (file->riff_size_used ? riff.length : UINT32_MAX);
  return true;
}

void ReadFact(WaveFile *file) {
  const WaveChunk &chunk = file->chunk;
  uint8_t frames[4];
  // A failure here does not stop the loading; it is only recorded, and CheckFact rejects it under
  // the strict policy.
  const bool read = chunk.length >= 4 && SeekTo(file, chunk.position) &&
                    ReadUpTo(file->stream, frames, sizeof frames) == sizeof frames;
  if (read) file->fact_frames = ReadU32LE(frames);
  file->fact_status = read ? kFact : kInvalidFact;
}

// Remembers what the chunk says; false with an error.
bool LookAtChunk(WaveFile *file) {
  WaveChunk &chunk = file->chunk;
  if (chunk.id == Id("fmt ")) {
    // The data chunk alone raises no error when it comes first, only the fmt chunk found after it.
    // Of several fmt or data chunks the first one counts.
    if (!file->format_chunk.id && file->data_chunk.id) return VYR_SetError("fmt chunk after data chunk in WAVE file");
    if (!file->format_chunk.id) file->format_chunk = chunk;
  } else if (chunk.id == Id("data")) {
    // The real length is unknown, so the largest is assumed; the next step cuts it down if the
    // stream's size is known.
    if (file->interrupted && !chunk.length) chunk.length = UINT32_MAX;
    // Limits the data to what the stream holds: with a size of 1000 and data at 44, a claimed 5000
    // becomes 956. `chunk` refers to file->chunk, so the walk goes on from the shortened length as
    // well.
    if (file->stream_size > 0)
      chunk.length = uint32_t(std::clamp<int64_t>(file->stream_size - chunk.position, 0, chunk.length));
    if (!file->data_chunk.id) file->data_chunk = chunk;
  } else if (chunk.id == Id("fact") && file->fact_status == kNoFact) {
    ReadFact(file);
  }
  // Comes after the data length was cut to the stream, so for data it is the shortened chunk that
  // must fit.
  if (file->truncation == kVeryStrict && chunk.position + chunk.length > file->riff_end)
    return VYR_SetError("RIFF size truncates chunk");
  return true;
}

bool WalkChunks(WaveFile *file, int64_t position) {
  unsigned limit = 10000;
  if (const char *hint = VYR_GetHint("VYR_WAVE_CHUNK_LIMIT")) {
    unsigned given;
    if (VYR_ScanString(hint, "%u", &given) == 1) limit = given;
  }
  if (position >= file->riff_end) return VYR_SetError("Missing fmt chunk in WAVE file");
  for (unsigned count = 0; position < file->riff_end; ++count) {
    // Tested before the next header is read: a limit of 3 lets three chunks pass and fails if a
    // fourth is needed.
    if (count == limit) return VYR_SetError("Chunk count in WAVE file exceeds limit of %u", limit);
    if (!ReadChunkHeader(file, position, &file->chunk)) {
      // Otherwise the end of the stream just ends the walk, as it must when the RIFF size is
      // ignored and riff_end lies far beyond the file.
      if (file->truncation == kVeryStrict) return VYR_SetError("Unexpected end of WAVE file");
      break;
    }
    if (!LookAtChunk(file)) return false;
    // Once nothing more is needed the rest stays unread. Under the default policy that is as soon
    // as fmt and data are known; the others go on past the data in search of a fact chunk.
    if (file->format_chunk.id && file->data_chunk.id &&
        (file->fact_status == kFact || file->fact_policy == kIgnoreFact))
      break;
    // Chunks start at even distances, so an odd length is followed by a padding byte: 5 bytes at
    // 20 put the next header at 26.
    position = file->chunk.position + file->chunk.length + file->chunk.length % 2;
  }
  if (!file->format_chunk.id) return VYR_SetError("Missing fmt chunk in WAVE file");
  return file->data_chunk.id || VYR_SetError("Missing data chunk in WAVE file");
}

// The data is read anyway; of another chunk at the end, the last byte must be there.
bool CheckLastChunk(WaveFile *file) {
  const WaveChunk &last = file->chunk;
  if (file->truncation != kVeryStrict || last.id == Id("data") || !last.length) return true;
  // A seek beyond the end may succeed, so only reading the last byte proves that it exists.
  if (!SeekTo(file, last.position + last.length - 1)) return VYR_SetError("Could not seek to WAVE chunk data");
  return VYR_ReadU8(file->stream, nullptr) || VYR_SetError("RIFF size truncates chunk");
}

// ---- The format ----

bool ReadFormat(WaveFile *file) {
  file->chunk = file->format_chunk;
  // 14 bytes reach up to and including the block alignment. The bits per sample and the extension
  // size come after it and are read only if present.
  if (file->chunk.length < 14) return VYR_SetError("Invalid WAVE fmt chunk length (too small)");
  const size_t length = std::min<size_t>(file->chunk.length, sizeof file->format);
  if (SeekTo(file, file->chunk.position)) file->format_size = ReadUpTo(file->stream, file->format, length);
  if (file->format_size < 14) return VYR_SetError("Could not read data of WAVE fmt chunk");

  const uint8_t *format = file->format;
  file->tag = ReadU16LE(format);
  file->channels = ReadU16LE(format + 2);
  file->rate = ReadU32LE(format + 4);
  // Raised to at least 1, so a zero in the file never gets further.
  file->block_align = std::max<uint16_t>(ReadU16LE(format + 12), 1);
  if (file->format_size >= 16) file->bits = ReadU16LE(format + 14);
  if (file->format_size >= 18) file->extension_size = ReadU16LE(format + 16);
  return true;
}

// The tag, or for the extensible format the one inside its GUID; 0 for an unknown GUID.
bool FindTag(WaveFile *file, uint32_t *tag) {
  constexpr uint8_t kGuidEnd[12] = {0, 0, 0x10, 0, 0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71};
  *tag = file->tag;
  // For tag 1 the missing field is reported at once. For other tags CheckFormat does so later,
  // after an unknown encoding has had its own message.
  if (file->format_size < 16 && *tag == 1) return VYR_SetError("Missing wBitsPerSample field in WAVE fmt chunk");
  if (*tag != 0xFFFE) return true;
  // The GUID takes the 16 bytes from 24 on, so 40 are needed; the extension itself has 22 bytes
  // after its size field at 16.
  if (file->format_size < 40 || file->extension_size < 22) return VYR_SetError("Extensible WAVE header too small");
  // In the extensible header these two bytes hold either the valid bits or the samples per block,
  // depending on the encoding.
  file->samples_per_block = ReadU16LE(file->format + 18);
  const uint8_t *guid = file->format + 24;
  *tag = memcmp(guid + 4, kGuidEnd, sizeof kGuidEnd) ? 0 : ReadU32LE(guid);
  // A tag without an encoding becomes 0, so that UnknownEncoding reports the whole GUID and not
  // just its first part.
  if (!FindWaveEncoding(*tag)) *tag = 0;
  return true;
}

bool UnknownEncoding(const WaveFile *file, uint32_t tag) {
  if (tag == 0x50 || tag == 0x55) return VYR_SetError("MPEG formats not supported");
  if (file->tag != 0xFFFE) return VYR_SetError("Unknown WAVE format tag: 0x%04x", tag);
  // Reading up to byte 40 is fine here, since FindTag has refused shorter extensible headers.
  const uint8_t *g = file->format + 24;
  return VYR_SetError("Unknown WAVE format GUID: %08x-%04x-%04x-%02x%02x%02x%02x%02x%02x%02x%02x", ReadU32LE(g),
                      ReadU16LE(g + 4), ReadU16LE(g + 6), g[8], g[9], g[10], g[11], g[12], g[13], g[14], g[15]);
}

bool CheckFact(WaveFile *file, uint32_t tag) {
  if (file->fact_policy != kStrictFact) return true;
  if (file->fact_status == kInvalidFact) return VYR_SetError("Invalid fact chunk in WAVE file");
  // Tag 1 needs no fact chunk. An unknown tag passes as well, so that the caller can report the
  // encoding instead of a missing chunk.
  const bool needed = tag != 1 && FindWaveEncoding(tag);
  return !needed || file->fact_status == kFact || VYR_SetError("Missing fact chunk in WAVE file");
}

bool CheckFormat(WaveFile *file) {
  uint32_t tag;
  if (!FindTag(file, &tag)) return false;
  if (!file->channels) return VYR_SetError("Invalid number of channels");
  if (!file->rate) return VYR_SetError("Invalid sample rate");
  // The rate is handed out as an int in the spec, so it must fit one.
  if (file->rate > INT32_MAX) return VYR_SetError("Sample rate exceeds limit of %d", INT32_MAX);
  if (!CheckFact(file, tag)) return false;
  file->encoding = FindWaveEncoding(tag);
  if (!file->encoding) return UnknownEncoding(file, tag);
  if (file->format_size < 16) return VYR_SetError("Missing wBitsPerSample field in WAVE fmt chunk");
  if (!file->bits) return VYR_SetError("Invalid bits per sample");

  // Decides whether the fact chunk's frame count applies: under kIgnoreZeroFact only if it is not
  // 0, otherwise under each policy but kIgnoreFact. A fact chunk that could not be read stays out
  // of use.
  const bool limits = file->fact_policy == kIgnoreZeroFact ? file->fact_frames != 0 : file->fact_policy != kIgnoreFact;
  if (file->fact_status == kFact && limits) file->fact_status = kFactInUse;
  // Counts with the length from the header for now; ReadData repeats this if fewer bytes arrive.
  return file->encoding->check(file) && file->encoding->count(file, file->data_chunk.length);
}

// ---- The data ----

// Fills file->data with at most length bytes. Where the stream's size is unknown, the length may be anything: then the
// memory grows with what comes.
bool ReadBytes(WaveFile *file, uint32_t length) {
  constexpr uint32_t kFirstStep = 1 << 20;
  // With a known stream size LookAtChunk has already limited the length, so one allocation does.
  // Otherwise a false length could ask for up to 4 GiB at once.
  uint32_t capacity = file->stream_size > 0 ? length : std::min(length, kFirstStep);
  for (;;) {
    void *grown = VYR_ReallocateMemory(file->data.Get(), capacity);
    if (!grown) return false;
    // The old block now belongs to the reallocation, so its pointer is let go without freeing
    // before the new one is stored. If the reallocation failed, file->data still owns the old
    // block.
    file->data.Take();
    file->data.Reset(static_cast<uint8_t *>(grown));
    file->size += uint32_t(ReadUpTo(file->stream, &file->data[file->size], capacity - file->size));
    // A buffer that was not filled means the stream has ended or failed.
    if (file->size < capacity) return EndedWell(file->stream);
    if (capacity == length) return true;
    // Doubles up to the length: 5 MiB are read with 1, 2, 4 and then 5 MiB. Comparing with half
    // the length keeps the doubling from overflowing 32 bits.
    capacity = capacity < length / 2 ? capacity * 2 : length;
  }
}

bool ReadData(WaveFile *file) {
  file->chunk = file->data_chunk;
  const uint32_t length = file->chunk.length;
  if (!length) return true;
  if (!SeekTo(file, file->chunk.position)) return VYR_SetError("Could not seek to WAVE chunk data");
  if (!ReadBytes(file, length)) return false;
  if (file->size == length) return true;
  if (file->Strict()) return VYR_SetError("Could not read data of WAVE data chunk");
  // Less data came than announced, so the frames are counted again from the bytes that are there,
  // before anything is decoded.
  return file->encoding->count(file, file->size);
}

bool Decode(WaveFile *file) {
  // Without any frames the loading still succeeds, with a null buffer and length 0.
  if (file->frames) return file->encoding->decode(file);
  file->data.Reset();
  file->size = 0;
  return true;
}

bool Load(WaveFile *file) {
  file->truncation = WaveTruncation(
      Choose("VYR_WAVE_TRUNCATION",
             {{"verystrict", kVeryStrict}, {"strict", kStrict}, {"dropframe", kDropFrame}, {nullptr, kDropBlock}}));
  file->fact_policy = WaveFactPolicy(Choose("VYR_WAVE_FACT_CHUNK", {{"truncate", kTruncateToFact},
                                                                    {"strict", kStrictFact},
                                                                    {"ignorezero", kIgnoreZeroFact},
                                                                    {nullptr, kIgnoreFact}}));
  file->stream_size = VYR_GetIOSize(file->stream);
  // The WAVE data may begin in the middle of a stream, so positions count from wherever it stands
  // now.
  const int64_t start = VYR_TellIO(file->stream);
  int64_t first_chunk = 0;
  if (start < 0) {
    // The caller seeks to this position at the end; -1 keeps that from rewinding the stream to 0.
    file->chunk.position = -1;
    return VYR_SetError("Could not seek in file");
  }
  if (!ReadRiffHeader(file, start, &first_chunk) || !WalkChunks(file, first_chunk) || !CheckLastChunk(file))
    return false;
  // Must be worked out here, because ReadFormat and ReadData both overwrite file->chunk.
  const int64_t end = file->riff_size_used ? file->riff_end : file->chunk.position + file->chunk.length;
  if (!ReadFormat(file) || !CheckFormat(file) || !ReadData(file) || !Decode(file)) return false;
  // Leaves the stream behind the WAVE data, so that a caller who keeps it open can read what
  // follows.
  file->chunk.position = end;
  return true;
}

}  // namespace

static void ClearOutputs(VYR_AudioSpec *spec, uint8_t **audio_buffer, uint32_t *audio_length) {
  if (spec) *spec = {};
  if (audio_buffer) *audio_buffer = nullptr;
  if (audio_length) *audio_length = 0;
}

bool VYR_LoadWAVFromStream(VYR_IOStream *stream, bool close_stream, VYR_AudioSpec *spec, uint8_t **audio_buffer,
                           uint32_t *audio_length) {
  // Done before any check, so the outputs that were given are empty after each failure.
  ClearOutputs(spec, audio_buffer, audio_length);
  if (!stream) return InvalidParameter("src");

  WaveFile file = {.stream = stream};
  // The arguments are checked within one expression and not by early returns, so that a stream to
  // be closed is closed even when one of them is null.
  const bool loaded = !spec           ? InvalidParameter("spec")
                      : !audio_buffer ? InvalidParameter("audio_buf")
                      : !audio_length ? InvalidParameter("audio_len")
                                      : Load(&file);
  // Only success fills the outputs. Taking the data out of the file hands the buffer to the
  // caller.
  if (loaded) {
    *spec = {file.encoding->output_format(file), file.channels, int(file.rate)};
    *audio_buffer = file.data.Take();
    *audio_length = file.size;
  }
  // An open stream is left at the end of the WAVE data or, after a failure, at the chunk last
  // looked at. With a null argument nothing was read, so the stream stays where it was.
  if (close_stream)
    VYR_CloseIO(stream);
  else if (spec && audio_buffer && audio_length)
    SeekTo(&file, file.chunk.position);
  return loaded;
}

bool VYR_LoadWAV(const char *path, VYR_AudioSpec *spec, uint8_t **audio_buffer, uint32_t *audio_length) {
  // The stream is handed over to be closed there, whether loading succeeds or not. That call also
  // clears the outputs, so only a failed opening has to do it here.
  if (VYR_IOStream *stream = morphos_file_open(path, "rb"))
    return VYR_LoadWAVFromStream(stream, true, spec, audio_buffer, audio_length);
  ClearOutputs(spec, audio_buffer, audio_length);
  return false;
}
