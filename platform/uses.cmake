# Behind the system's own libraries.
vyr_package(LIBPNG libpng "no png.library")
vyr_package(LIBJPEG libjpeg "no jfif.library: JPEG files can't be written")
vyr_package(LIBTIFF libtiff-4>=4.5 "no TIFF files")
vyr_package(VORBISFILE vorbisfile "no Ogg files")
vyr_package(FREETYPE freetype2 REQUIRED)  # only its types
vyr_package(FRIBIDI fribidi REQUIRED)
target_link_options(morphos PRIVATE -Wl,--as-needed)
vyr_opened(librsvg-2.so.2 "some coloured glyphs in one colour")
vyr_opened(libOSMesa.so.8 "no OpenGL")
vyr_opened(libX11.so.6 "no windows on the desktop")
vyr_opened(libXext.so.6 "slower windows on the desktop")
vyr_opened(libxkbcommon.so.0 "no composed characters")
vyr_opened(libasound.so.2 "no sound")
vyr_opened(libfluidsynth.so.3 "")  # nobody misses it: the mixer has a synthesizer of its own
