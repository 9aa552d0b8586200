# Behind the decoders. Ogg Vorbis comes from the system's vorbisfile.library.
vyr_package(FLAC flac "no FLAC files")
vyr_package(OPUSFILE opusfile "no Opus files")
vyr_package(MPG123 libmpg123 "no MP3 files")
vyr_package(XMP libxmp "no tracker modules")
