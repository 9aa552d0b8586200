// vorbisfile.library over libvorbisfile, as far as this machine has it. Any task; a file belongs to one at a time.
#include <proto/vorbisfile.h>

#ifdef HAVE_VORBISFILE
#define OV_EXCLUDE_STATIC_CALLBACKS
#include <vorbis/vorbisfile.h>

namespace {
static_assert(sizeof(OggVorbis_File) <= sizeof(VorbisFile));
static_assert(offsetof(vorbis_info, channels) == offsetof(VorbisInfo, channels) &&
              offsetof(vorbis_info, rate) == offsetof(VorbisInfo, rate));
static_assert(offsetof(vorbis_comment, comments) == offsetof(VorbisComment, comments) &&
              offsetof(vorbis_comment, vendor) == offsetof(VorbisComment, vendor));

OggVorbis_File *Of(VorbisFile *file) { return reinterpret_cast<OggVorbis_File *>(file); }
ov_callbacks Of(VorbisCallbacks own) { return {own.read, own.seek, own.close, own.tell}; }

const VorbisFunctions functions = {
    .ov_test_callbacks =
        [](void *source, VorbisFile *file, const char *initial, long bytes, VorbisCallbacks callbacks) {
          return ov_test_callbacks(source, Of(file), initial, bytes, Of(callbacks));
        },
    .ov_open_callbacks =
        [](void *source, VorbisFile *file, const char *initial, long bytes, VorbisCallbacks callbacks) {
          return ov_open_callbacks(source, Of(file), initial, bytes, Of(callbacks));
        },
    .ov_clear = [](VorbisFile *file) { return ov_clear(Of(file)); },
    .ov_info = [](VorbisFile *file, int link) { return reinterpret_cast<const VorbisInfo *>(ov_info(Of(file), link)); },
    .ov_comment = [](VorbisFile *file,
                     int link) { return reinterpret_cast<const VorbisComment *>(ov_comment(Of(file), link)); },
    .ov_pcm_total = [](VorbisFile *file, int link) { return int64_t(ov_pcm_total(Of(file), link)); },
    .ov_raw_seek = [](VorbisFile *file, int64_t byte) { return ov_raw_seek(Of(file), byte); },
    .ov_pcm_seek = [](VorbisFile *file, int64_t frame) { return ov_pcm_seek(Of(file), frame); },
    .ov_read_float = [](VorbisFile *file, float ***channels, int count,
                        int *link) { return ov_read_float(Of(file), channels, count, link); },
};
}  // namespace
#endif

inline namespace morphos {
#ifdef HAVE_VORBISFILE
const VorbisFunctions *GetVorbisFunctions(const Library *) { return &functions; }
#else
const VorbisFunctions *GetVorbisFunctions(const Library *) { return nullptr; }
#endif
}  // namespace morphos
