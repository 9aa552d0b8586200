vyr_package(FREETYPE freetype2 REQUIRED)
vyr_package(HARFBUZZ harfbuzz REQUIRED)
vyr_package(FRIBIDI fribidi REQUIRED)
