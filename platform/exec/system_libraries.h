// The system's own libraries. Their functions are ordinary functions of this layer, so a base only has to be there.
// Guarded by Forbid.
#pragma once
#include <proto/exec.h>

inline namespace morphos {
bool HasFluidSynth();
bool HasTinyGL();

struct SystemLibrary : Library {
  SystemLibrary(const char *called, uint16_t its_version, uint16_t its_revision = 0, bool (*look)() = nullptr)
      : is_there(look) {
    name = id = called;
    version = its_version;
    revision = its_revision;
  }
  bool (*is_there)();  // on this machine; null: always
};

inline SystemLibrary system_libraries[] = {
    {"graphics.library", 51},
    {"dos.library", 51},
    {"intuition.library", 51},
    {"utility.library", 51},
    {"cybergraphics.library", 51},
    {"cgxvideo.library", 50},
    {"keymap.library", 51},
    {"workbench.library", 51},
    {"icon.library", 51},
    {"muimaster.library", 20},
    {"commodities.library", 51},
    {"screennotify.library", 1},
    {"locale.library", 53},
    {"sensors.library", 53},
    {"iffparse.library", 51},
    {"charsets.library", 53},
    {"gadtools.library", 51},
    {"openurl.library", 8},
    {"asl.library", 51},
    {"threadpool.library", 53},
    {"dynload.library", 51},
    {"freetype.library", 59},
    {"harfbuzz.library", 67},
#ifdef HAVE_LIBPNG
    {"png.library", 51},
#endif
#ifdef HAVE_VORBISFILE
    {"vorbisfile.library", 1},
#endif
#ifdef HAVE_LIBJPEG
    {"jfif.library", 51},
#endif
#ifdef HAVE_LIBTIFF
    {"tiff.library", 51},
#endif
    {"fluidsynth.library", 2, 602, HasFluidSynth},
    {"tinygl.library", 53, 11, HasTinyGL},
};
}  // namespace morphos
