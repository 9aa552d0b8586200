// The system's own libraries. Their functions are ordinary functions of this layer, so a base only has to be there.
// Guarded by Forbid.
#pragma once
#include <proto/exec.h>

inline namespace morphos {
inline Library SystemLibrary(const char *name, uint16_t version) {
  Library library;
  library.name = library.id = name;
  library.version = version;
  return library;
}

inline Library system_libraries[] = {
    SystemLibrary("graphics.library", 51),      SystemLibrary("dos.library", 51),
    SystemLibrary("intuition.library", 51),     SystemLibrary("utility.library", 51),
    SystemLibrary("cybergraphics.library", 51), SystemLibrary("keymap.library", 51),
    SystemLibrary("workbench.library", 51),     SystemLibrary("icon.library", 51),
    SystemLibrary("muimaster.library", 20),     SystemLibrary("commodities.library", 51),
    SystemLibrary("screennotify.library", 1),   SystemLibrary("locale.library", 53),
    SystemLibrary("sensors.library", 53),       SystemLibrary("iffparse.library", 51),
    SystemLibrary("charsets.library", 53),      SystemLibrary("gadtools.library", 51),
    SystemLibrary("openurl.library", 8),        SystemLibrary("asl.library", 51),
    SystemLibrary("threadpool.library", 53),    SystemLibrary("dynload.library", 51),
#ifdef HAVE_LIBPNG
    SystemLibrary("png.library", 51),
#endif
#ifdef HAVE_LIBJPEG
    SystemLibrary("jfif.library", 51),
#endif
#ifdef HAVE_LIBTIFF
    SystemLibrary("tiff.library", 51),
#endif
};
}  // namespace morphos
