vyr_package(FREETYPE freetype2 REQUIRED)
vyr_package(HARFBUZZ harfbuzz REQUIRED)
