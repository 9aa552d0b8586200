// vorbisfile.library: reads Ogg Vorbis files. The library's base leads to its functions.
#pragma once
#include <proto/exec.h>

#include <cstddef>
#include <cstdint>

inline namespace morphos {
#pragma GCC visibility push(default)

// An open file, in memory of the caller.
struct VorbisFile {
  alignas(16) char inside[1024];
};
struct VorbisInfo {
  int version, channels;
  long rate;
};
struct VorbisComment {
  char **user_comments;
  int *comment_lengths;
  int comments;
  char *vendor;
};
// Each gets the source that the file was opened with.
struct VorbisCallbacks {
  size_t (*read)(void *to, size_t size, size_t count, void *source);  // how many, of that size
  int (*seek)(void *source, int64_t offset, int whence);              // 0, or -1
  int (*close)(void *source);
  long (*tell)(void *source);
};

// Results below 0 are errors, -3 (a hole in the data) among them: there one may read on. link counts the files that
// were put together into this one; -1 is the current one.
struct VorbisFunctions {
  int (*ov_test_callbacks)(void *source, VorbisFile *file, const char *initial, long bytes, VorbisCallbacks callbacks);
  int (*ov_open_callbacks)(void *source, VorbisFile *file, const char *initial, long bytes, VorbisCallbacks callbacks);
  int (*ov_clear)(VorbisFile *file);  // also after a failed open
  const VorbisInfo *(*ov_info)(VorbisFile *file, int link);
  const VorbisComment *(*ov_comment)(VorbisFile *file, int link);
  int64_t (*ov_pcm_total)(VorbisFile *file, int link);
  int (*ov_raw_seek)(VorbisFile *file, int64_t byte);
  int (*ov_pcm_seek)(VorbisFile *file, int64_t frame);
  // Up to count frames, one buffer a channel, which stay the file's; 0 at the end.
  long (*ov_read_float)(VorbisFile *file, float ***channels, int count, int *link);
};
const VorbisFunctions *GetVorbisFunctions(const Library *vorbisfile_library);

#pragma GCC visibility pop
}  // namespace morphos
